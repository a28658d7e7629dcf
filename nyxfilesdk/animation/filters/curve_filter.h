#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/time/time_value.h"

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveNode;

/// A tool that rewrites the keys of curves within a span of time.
///
/// Unless a filter says otherwise, the forms for arrays and nodes treat each curve alone, children first, and
/// answer true whatever became of it. The error record keeps the last failure; nothing clears it.
class NYXSDK_API KFCurveFilter
{
public:
    /// The ids that most filters begin with.
    enum EError : int { eNoKey, eLeftUnchanged };

    virtual ~KFCurveFilter() = default;

    virtual bool NeedApply(KFCurve&) { return true; }
    virtual bool NeedApply(KFCurve** curves, int count);
    virtual bool NeedApply(KFCurveNode& node, bool recursive = true);
    virtual bool Apply(KFCurve& curve) = 0;
    virtual bool Apply(KFCurve** curves, int count);
    virtual bool Apply(KFCurveNode& node, bool recursive = true);
    /// Back to the default options, and to a span without ends.
    virtual void Reset() { mStart = KTIME_MINUS_INFINITY, mStop = KTIME_PLUS_INFINITY; }

    const char* GetName() const { return mName; }
    KTime& GetStartTime() { return mStart; }
    void SetStartTime(const KTime& time) { mStart = time; }
    KTime& GetStopTime() { return mStop; }
    void SetStopTime(const KTime& time) { mStop = time; }
    // The last key that is not after that end of the span, else the first one; -1 without keys.
    int GetStartKey(const KFCurve& curve) const;
    int GetStopKey(const KFCurve& curve) const;

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    /// The span is 0 to 0. Name and table must outlive the filter.
    KFCurveFilter(const char* name, const char* const* errorTable, int errorCount)
        : mName(name), mError(errorTable, errorCount)
    {}
    /// With the two errors of EError.
    explicit KFCurveFilter(const char* name);
    KFCurveFilter(const KFCurveFilter&) = default;
    KFCurveFilter& operator=(const KFCurveFilter&) = default;

    virtual void UpdateProgressInformation(KTime /*start*/, KTime /*stop*/) {}
    /// Returns false. Without a message, that is the text of the table.
    bool Fail(int id, const char* message = nullptr);

    const char* mName;
    KTime mStart;
    KTime mStop;
    KError mError;
};

/// Replaces the keys of the span by keys a period apart, and one at its end.
class NYXSDK_API KFCurveFilterResample : public KFCurveFilter
{
public:
    enum EError : int { eBadPeriod, eBadInterval };

    KFCurveFilterResample();
    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// A rotation that takes the shortest way gets the angles that it shows.
    bool Apply(KFCurveNode& node, bool recursive = true) override;
    void Reset() override;

    /// Whether the keys begin at a multiple of the period.
    virtual void SetKeysOnFrame(bool on) { mKeysOnFrame = on; }
    virtual bool GetKeysOnFrame() const { return mKeysOnFrame; }
    /// At first a frame of the global time mode.
    virtual KTime GetPeriodTime() const { return mPeriod; }
    virtual void SetPeriodTime(const KTime& period) { mPeriod = period; }
    /// Whether the keys are of the kinds that they replace, and not all automatic.
    void SetIntelligentMode(bool on) { mIntelligentMode = on; }
    bool GetIntelligentMode() const { return mIntelligentMode; }

private:
    bool mKeysOnFrame;
    KTime mPeriod;
    bool mIntelligentMode;
};

/// Multiplies values. Slopes set by the user keep their size. It refuses the scales 0, its default, and 1.
class NYXSDK_API KFCurveFilterScale : public KFCurveFilter
{
public:
    KFCurveFilterScale() : KFCurveFilter("Filter Scale") { Reset(); }
    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    void Reset() override { KFCurveFilter::Reset(), mScale = 0; }

    double GetScale() const { return mScale; }
    void SetScale(double scale) { mScale = scale; }

private:
    double mScale;
};

/// Shifts the times of all keys, whatever the span, and then scales them by a factor above 0. Of keys that
/// come to lie on one tick the first stays.
class NYXSDK_API KFCurveFilterTimeShiftAndScale : public KFCurveFilter
{
public:
    KFCurveFilterTimeShiftAndScale() : KFCurveFilter("TimeShiftAndScaleFilter") {}
    using KFCurveFilter::Apply;
    bool Apply(KFCurve& curve) override;
    /// The layers move as well.
    bool Apply(KFCurveNode& node, bool recursive = true) override;

    virtual KTime& GetShift() { return mShift; }
    virtual void SetShift(const KTime& shift) { mShift = shift; }
    virtual double GetScale() const { return mScale; }
    virtual void SetScale(double scale) { mScale = scale; }

private:
    KTime mShift;
    double mScale = 1;
};

/// Gives each curve of a group, or of a node's children, a key wherever another one has a key in the span.
class NYXSDK_API KFCurveFilterKeySync : public KFCurveFilter
{
public:
    enum EError : int { eMultipleKeyCount = 2, eUnsynchedKeys, eTooManyCurves };

    KFCurveFilterKeySync();
    // True leaves the reason in the error record.
    bool NeedApply(KFCurve& curve) override { return Apply(curve); }
    bool NeedApply(KFCurve** curves, int count) override;
    bool NeedApply(KFCurveNode& node, bool recursive = true) override;
    bool Apply(KFCurve& curve) override;
    bool Apply(KFCurve** curves, int count) override;
    bool Apply(KFCurveNode& node, bool recursive = true) override;

private:
    bool CallWithChildren(KFCurveNode& node, bool (KFCurveFilterKeySync::*function)(KFCurve**, int));
};

} // namespace nyxsdk_cm_infra
