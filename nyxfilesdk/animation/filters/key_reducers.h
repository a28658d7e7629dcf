#pragma once

#include "nyxfilesdk/animation/filters/curve_filter.h"

namespace nyxsdk_cm_infra
{

/// Deletes the keys whose two neighbours on each side have their value. A curve that is flat as a whole keeps
/// that value and no key.
class NYXSDK_API KFCurveFilterConstantKeyReducer : public KFCurveFilter
{
public:
    KFCurveFilterConstantKeyReducer() : KFCurveFilter("Constant Key Reducer") { Reset(); }
    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// Takes the threshold of each channel for the tolerance. False, without an error, for a rotation that
    /// takes the shortest way, and where all keys are constant.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override { KFCurveFilter::Reset(), mOptions = {}; }

    /// Is only stored.
    double GetDerivativeTolerance() const { return mOptions.mDerivativeTolerance; }
    void SetDerivativeTolerance(double tolerance) { mOptions.mDerivativeTolerance = tolerance; }
    double GetValueTolerance() const { return mOptions.mValueTolerance; }
    void SetValueTolerance(double tolerance) { mOptions.mValueTolerance = tolerance; }
    double GetTranslationThreshold() const { return mOptions.mTranslationThreshold; }
    void SetTranslationThreshold(double threshold) { mOptions.mTranslationThreshold = threshold; }
    double GetRotationThreshold() const { return mOptions.mRotationThreshold; }
    void SetRotationThreshold(double threshold) { mOptions.mRotationThreshold = threshold; }
    double GetScalingThreshold() const { return mOptions.mScalingThreshold; }
    void SetScalingThreshold(double threshold) { mOptions.mScalingThreshold = threshold; }
    double GetDefaultThreshold() const { return mOptions.mDefaultThreshold; }
    void SetDefaultThreshold(double threshold) { mOptions.mDefaultThreshold = threshold; }
    bool GetKeepFirstAndLastKeys() const { return mOptions.mKeepFirstAndLastKeys; }
    void SetKeepFirstAndLastKeys(bool keep) { mOptions.mKeepFirstAndLastKeys = keep; }
    bool GetKeepOneKey() const { return mOptions.mKeepOneKey; }
    void SetKeepOneKey(bool keep) { mOptions.mKeepOneKey = keep; }
    /// Whether cubic keys that are not automatic stay, also where their tangents are what those would be.
    void SetKeepNotPureAutoKeys(bool keep) { mOptions.mKeepNotPureAutoKeys = keep; }

private:
    struct KOptions
    {
        double mDerivativeTolerance = 0.009;
        double mValueTolerance = 0.009;
        double mTranslationThreshold = 9e-5;
        double mRotationThreshold = 0.009;
        double mScalingThreshold = 0.004;
        double mDefaultThreshold = 0.009;
        bool mKeepFirstAndLastKeys = false;
        bool mKeepOneKey = false;
        bool mKeepNotPureAutoKeys = true;
    };

    double GetThreshold(const KFCurveNode& node) const;
    bool HasPlainTangents(const KFCurve& curve, int index) const;

    KOptions mOptions;
};

/// Replaces the keys of the span by few cubic ones, which pass all former keys within the precision. The
/// curve may change between these: where tangents were set by hand, apply KFCurveFilterResample first.
class NYXSDK_API KFCurveFilterKeyReducer : public KFCurveFilter
{
public:
    KFCurveFilterKeyReducer() : KFCurveFilter("Bezier Fit/Key Reducer") { Reset(); }
    bool Apply(KFCurve& curve) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override { KFCurveFilter::Reset(), mPrecision = 1, mKeySync = false; }

    double GetPrecision() const { return mPrecision; }
    void SetPrecision(double precision) { mPrecision = precision; }
    /// Whether the curves of an array, or of a node's children, end up with keys at the same times. Those of
    /// a rotation that takes the shortest way always do.
    bool GetKeySync() const { return mKeySync; }
    void SetKeySync(bool sync) { mKeySync = sync; }

private:
    bool Fit(const KFCurve& source, int first, int last, KFCurve& result);
    template <class Group, class Argument>
    bool ApplyToGroup(Group& group, Argument argument, int count);

    double mPrecision;
    bool mKeySync;
};

} // namespace nyxsdk_cm_infra
