/*
 * Lets curve filters be used as objects of the manager. A common base declares the calls of a
 * filter with answers that do nothing; a template derived from it holds one real filter by value
 * and hands the calls on to it. The concrete classes derive from that template, name the filter
 * they hold, and add options of that filter. Options and errors live in the held filter, so the
 * wrappers keep no copy that could get out of step.
 */
#pragma once

#include "nyxfilesdk/animation/filters/key_reducers.h"
#include "nyxfilesdk/animation/filters/matrix_converter.h"
#include "nyxfilesdk/animation/filters/rotation_filters.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

// The filters hide two functions of their base. GCC 12 warns where they do, GCC 14 where the base has them.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Woverloaded-virtual"

/// A curve filter as an object of the manager. This class itself has none and does nothing.
class NYXSDK_API KNyxKFCurveFilters : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxKFCurveFilters, KNyxObject)

public:
    /// The name of the filter; KNyxObject::GetName tells that of the object.
    virtual const char* GetName() { return nullptr; }
    // Start and stop share one time here, so a value written through either reference shows in
    // both, while the setters change nothing.
    virtual KTime& GetStartTime() { return mTime; }
    virtual void SetStartTime(const KTime&) {}
    virtual KTime& GetStopTime() { return mTime; }
    virtual void SetStopTime(const KTime&) {}
    virtual int GetStartKey(KFCurve&) { return 0; }
    virtual int GetStopKey(KFCurve&) { return 0; }
    virtual bool NeedApply(KFCurve&) { return false; }
    virtual bool NeedApply(KFCurve**, int) { return false; }
    // A default argument is taken from the static type of the call, so the overrides in the
    // template must repeat the same true, or calls through the base and through the template would
    // differ.
    virtual bool NeedApply(KFCurveNode&, bool /*recursive*/ = true) { return false; }
    virtual bool Apply(KFCurve&) { return false; }
    virtual bool Apply(KFCurve**, int) { return false; }
    virtual bool Apply(KFCurveNode&, bool /*recursive*/ = true) { return false; }
    virtual void Reset() {}
    virtual KError& GetError() { return mNoError; }
    // Called through this class, these two never tell of an error: GetError does.
    virtual int GetLastErrorID() { return -1; }
    virtual char* GetLastErrorString() { return nullptr; }

private:
    KTime mTime;
    KError mNoError{nullptr, 0};
};

/// Passes everything on to a filter of its own. Clones start with a new one.
template <class Filter>
class NYXSDK_API KNyxKFCurveFilterOf : public KNyxKFCurveFilters
{
public:
    // These overrides make calls through KNyxKFCurveFilters reach the held filter. The references
    // that some return come from that filter, so they should not be kept longer than this object.
    const char* GetName() override { return mFilter.GetName(); }
    KTime& GetStartTime() override { return mFilter.GetStartTime(); }
    void SetStartTime(const KTime& time) override { mFilter.SetStartTime(time); }
    KTime& GetStopTime() override { return mFilter.GetStopTime(); }
    void SetStopTime(const KTime& time) override { mFilter.SetStopTime(time); }
    int GetStartKey(KFCurve& curve) override { return mFilter.GetStartKey(curve); }
    int GetStopKey(KFCurve& curve) override { return mFilter.GetStopKey(curve); }
    bool NeedApply(KFCurve& curve) override { return mFilter.NeedApply(curve); }
    bool NeedApply(KFCurve** curves, int count) override { return mFilter.NeedApply(curves, count); }
    bool NeedApply(KFCurveNode& node, bool recursive = true) override
    {
        return mFilter.NeedApply(node, recursive);
    }
    bool Apply(KFCurve& curve) override { return mFilter.Apply(curve); }
    bool Apply(KFCurve** curves, int count) override { return mFilter.Apply(curves, count); }
    bool Apply(KFCurveNode& node, bool recursive = true) override { return mFilter.Apply(node, recursive); }
    void Reset() override { mFilter.Reset(); }
    KError& GetError() override { return mFilter.GetError(); }
    // Being const, this is another function than the virtual one of the base and hides it instead
    // of overriding it. After a failed Apply, a call on the concrete type asks the held filter,
    // while a call through KNyxKFCurveFilters still gives -1.
    int GetLastErrorID() const { return mFilter.GetLastErrorID(); }
    // Must stay const: without it the signature would match the virtual function, whose return
    // type char* doesn't allow const char* in an override.
    const char* GetLastErrorString() const { return mFilter.GetLastErrorString(); }

protected:
    using FilterObject = KNyxKFCurveFilterOf;
    using KNyxKFCurveFilters::KNyxKFCurveFilters;

    // Built by default, since the inherited constructors don't set it. Protected, as the derived
    // classes reach their options through it.
    Filter mFilter;

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile
};

// Offers the thresholds for writing only. The option for cubic keys that are not automatic can't
// be reached from outside, so it keeps the filter's default, which lets such keys stay.
class NYXSDK_API KNyxKFCurveFilterConstantKeyReducer
    : public KNyxKFCurveFilterOf<KFCurveFilterConstantKeyReducer>
{
    NYX_OBJECT_CLASS(KNyxKFCurveFilterConstantKeyReducer, FilterObject)

public:
    double GetDerivativeTolerance() const { return mFilter.GetDerivativeTolerance(); }
    void SetDerivativeTolerance(double tolerance) { mFilter.SetDerivativeTolerance(tolerance); }
    double GetValueTolerance() const { return mFilter.GetValueTolerance(); }
    // Counts for a single curve. Apply on a node puts the threshold of the channel in its place
    // while it runs, so for nodes use the four threshold setters below.
    void SetValueTolerance(double tolerance) { mFilter.SetValueTolerance(tolerance); }
    bool GetKeepFirstAndLastKeys() const { return mFilter.GetKeepFirstAndLastKeys(); }
    void SetKeepFirstAndLastKeys(bool keep) { mFilter.SetKeepFirstAndLastKeys(keep); }
    bool GetKeepOneKey() const { return mFilter.GetKeepOneKey(); }
    void SetKeepOneKey(bool keep) { mFilter.SetKeepOneKey(keep); }
    void SetTranslationThreshold(double threshold) { mFilter.SetTranslationThreshold(threshold); }
    void SetRotationThreshold(double threshold) { mFilter.SetRotationThreshold(threshold); }
    void SetScalingThreshold(double threshold) { mFilter.SetScalingThreshold(threshold); }
    void SetDefaultThreshold(double threshold) { mFilter.SetDefaultThreshold(threshold); }
};

// Converts whole transforms, so Apply wants a node with the translation, rotation and scaling
// channels, or an array of exactly nine curves. A single curve gives an error.
class NYXSDK_API KNyxKFCurveFilterMatrixConverter : public KNyxKFCurveFilterOf<KFCurveFilterMatrixConverter>
{
    NYX_OBJECT_CLASS(KNyxKFCurveFilterMatrixConverter, FilterObject)

public:
    using EMatrixID = KFCurveFilterMatrixConverter::EMatrixID;
    using enum KFCurveFilterMatrixConverter::EMatrixID;

    void GetSourceMatrix(EMatrixID id, KNyxXMatrix& matrix) const { mFilter.GetSourceMatrix(id, matrix); }
    // An id out of range is ignored here, and the getters then leave the matrix as it was.
    void SetSourceMatrix(EMatrixID id, const KNyxXMatrix& matrix) { mFilter.SetSourceMatrix(id, matrix); }
    void GetDestMatrix(EMatrixID id, KNyxXMatrix& matrix) const { mFilter.GetDestMatrix(id, matrix); }
    void SetDestMatrix(EMatrixID id, const KNyxXMatrix& matrix) { mFilter.SetDestMatrix(id, matrix); }
    KTime GetResamplingPeriod() const { return mFilter.GetResamplingPeriod(); }
    void SetResamplingPeriod(const KTime& period) { mFilter.SetResamplingPeriod(period); }
    bool GetGenerateLastKeyExactlyAtEndTime() const { return mFilter.GetGenerateLastKeyExactlyAtEndTime(); }
    void SetGenerateLastKeyExactlyAtEndTime(bool on) { mFilter.SetGenerateLastKeyExactlyAtEndTime(on); }
    bool GetResamplingOnFrameRateMultiple() const { return mFilter.GetResamplingOnFrameRateMultiple(); }
    void SetResamplingOnFrameRateMultiple(bool on) { mFilter.SetResamplingOnFrameRateMultiple(on); }
    bool GetApplyUnroll() const { return mFilter.GetApplyUnroll(); }
    void SetApplyUnroll(bool on) { mFilter.SetApplyUnroll(on); }
    bool GetApplyConstantKeyReducer() const { return mFilter.GetApplyConstantKeyReducer(); }
    void SetApplyConstantKeyReducer(bool on) { mFilter.SetApplyConstantKeyReducer(on); }
    bool GetResampleTranslation() const { return mFilter.GetResampleTranslation(); }
    // Apply turns this on by itself when a setup has a rotation pivot, scaling pivot or scaling
    // offset, and leaves it on. So the getter can give true after false was set.
    void SetResampleTranslation(bool on) { mFilter.SetResampleTranslation(on); }
    bool GetForceApply() const { return mFilter.GetForceApply(); }
    void SetForceApply(bool on) { mFilter.SetForceApply(on); }
    void SetSrcRotateOrder(int code) { mFilter.SetSrcRotateOrder(code); }
    void SetDestRotateOrder(int code) { mFilter.SetDestRotateOrder(code); }
};

class NYXSDK_API KNyxKFCurveFilterResample : public KNyxKFCurveFilterOf<KFCurveFilterResample>
{
    NYX_OBJECT_CLASS(KNyxKFCurveFilterResample, FilterObject)

public:
    bool GetKeysOnFrame() const { return mFilter.GetKeysOnFrame(); }
    KTime GetPeriodTime() const { return mFilter.GetPeriodTime(); }
    void SetPeriodTime(const KTime& period) { mFilter.SetPeriodTime(period); }
    bool GetIntelligentMode() const { return mFilter.GetIntelligentMode(); }
    void SetIntelligentMode(bool on) { mFilter.SetIntelligentMode(on); }
};

class NYXSDK_API KNyxKFCurveFilterUnroll : public KNyxKFCurveFilterOf<KFCurveFilterUnroll>
{
    NYX_OBJECT_CLASS(KNyxKFCurveFilterUnroll, FilterObject)

public:
    double GetQualityTolerance() const { return mFilter.GetQualityTolerance(); }
    void SetQualityTolerance(double tolerance) { mFilter.SetQualityTolerance(tolerance); }
    bool GetTestForPath() const { return mFilter.GetTestForPath(); }
    void SetTestForPath(bool test) { mFilter.SetTestForPath(test); }
};

class NYXSDK_API KNyxKFCurveFilterTSS : public KNyxKFCurveFilterOf<KFCurveFilterTimeShiftAndScale>
{
    NYX_OBJECT_CLASS(KNyxKFCurveFilterTSS, FilterObject)

public:
    // Passes on the reference that the filter hands out, while GetScale gives a copy.
    KTime& GetShift() { return mFilter.GetShift(); }
    void SetShift(const KTime& shift) { mFilter.SetShift(shift); }
    double GetScale() const { return mFilter.GetScale(); }
    void SetScale(double scale) { mFilter.SetScale(scale); }
};

#pragma GCC diagnostic pop

} // namespace nyxsdk_cm_infra
