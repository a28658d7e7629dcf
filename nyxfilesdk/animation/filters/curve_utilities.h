#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/base/time/time_value.h"

namespace nyxsdk_cm_infra
{

class KFCurve;
class KFCurveNode;

/// Compares, converts, resamples and merges curves. A target may be the source. Where the samples asked for
/// do not fit into memory, nothing changes.
class NYXSDK_API KFCurveUtils
{
public:
    enum EError : int {
        eNoKey,
        eMultipleKinds,
        eMultipleKeyCount,
        eUnsynchedKeys,
        eLeftUnchanged
    }; // -1: none

    static bool CompareCurve(const KFCurve* a, const KFCurve* b);
    // The bits of all keys together. False without keys; keys that differ leave eMultipleKinds.
    static bool GetGlobalInterpolation(unsigned& interpolation, const KFCurve& curve);
    static bool GetGlobalTangeant(unsigned& tangentMode, const KFCurve& curve);
    /// Seven counts of keys: constant, linear, automatic, automatic broken, user, user broken and TCB.
    static bool GetInterpolationAndTangeantCount(const KFCurve& curve, int* const counts);

    /// Changes the flags of all keys below the node, whatever becomes of the shapes.
    static KFCurveNode& ConvertCurveInterpolationRecursive(unsigned interpolation, unsigned tangentMode,
                                                           KFCurveNode& node);
    /// Keeps the shape: segments that the new kind can't hold are sampled. Without a period it only copies.
    static KFCurve& ConvertCurve(const KFCurve& source, KFCurve& target, unsigned interpolation,
                                 unsigned tangentMode, KTime period);

    // An empty span or a period below one tick changes nothing.
    /// The samples become the only keys of the target.
    static void Resample(const KFCurve& source, KFCurve& target, const KTime& start, const KTime& stop,
                         const KTime& period, unsigned interpolation, unsigned tangentMode,
                         bool includeStop = false);
    /// Each sample is of the kind of the segment that it lies in.
    static void Resample(const KFCurve& source, KFCurve& target, const KTime& start, const KTime& stop,
                         const KTime& period, bool includeStop = false);
    /// The samples take the place of the span's keys. The end of the curve stays where it was.
    static void Resample(KFCurve& curve, KTime period, KTime start = KTIME_MINUS_INFINITY,
                         KTime stop = KTIME_PLUS_INFINITY, bool snapToPeriod = false);

    /// The keys of b, and those of a before and after them. The result may be either of the two.
    static void Merge(const KFCurve& a, const KFCurve& b, KFCurve& result);

    // The way from a time outside the keys to the first or the last of them; else 0.
    static KTime FindTimeOffsetBefore(const KFCurve& curve, const KTime& time);
    static KTime FindTimeOffsetAfter(const KFCurve& curve, const KTime& time);

    /// One record for the whole process, which nothing clears.
    static KError& GetError();
    static EError GetLastErrorID() { return EError(GetError().GetLastErrorID()); }
    static const char* GetLastErrorString() { return GetError().GetLastErrorString(); }
};

} // namespace nyxsdk_cm_infra
