#include "nyxfilesdk/animation/filters/curve_utilities.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curves/sample_times.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"
#include "nyxfilesdk/animation/filters/key_edits.h"

#include <cfloat>
#include <cmath>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kErrors[] = {"No key", "Multiple interpolation or tangeants types",
                                   "Multiple key count", "Unsynched keys", "Left unchanged"};

bool Differ(double a, double b) { return std::abs(a - b) > DBL_EPSILON; }

bool Differ(const KFCurveKey& a, const KFCurveKey& b)
{
    if (a.GetTime() != b.GetTime() || Differ(a.GetValue(), b.GetValue()) ||
        a.GetInterpolation() != b.GetInterpolation() ||
        (a.IsCubic() && a.GetTangeantMode() != b.GetTangeantMode()))
        return true;
    const int words = a.IsTCB() ? 3 : a.IsUser() ? 2 : 0;
    return !std::equal(a.GetDataPtr(), a.GetDataPtr() + words, b.GetDataPtr(),
                       [](float x, float y) { return !Differ(x, y); });
}

template <class GetBits>
bool GatherBits(unsigned& all, const KFCurve& curve, const char* whenMixed, GetBits getBits)
{
    all = 0;
    if (curve.KeyGetCount() == 0) {
        KFCurveUtils::GetError().SetLastError(KFCurveUtils::eNoKey, "KFCurveFilter, No key to be filtered.");
        return false;
    }
    bool isMixed = false;
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        all |= getBits(i);
        isMixed = isMixed || getBits(i) != getBits(0);
    }
    if (isMixed)
        KFCurveUtils::GetError().SetLastError(KFCurveUtils::eMultipleKinds, whenMixed);
    return true;
}

struct KKeyKind
{
    unsigned mInterpolation = eInterpolationCubic;
    unsigned mTangentMode = eTangentAuto;
};

/// Appends a key with the source's value at each time, of the kind that the function names.
template <class GetKind>
void AppendSamples(KFCurve& result, const KFCurve& source, const KSampleTimes& times, int count,
                   GetKind getKind)
{
    int hint = 0;
    for (int i = 0; i < count; ++i) {
        const KKeyKind kind = getKind(times[i]);
        result.KeySet(result.KeyGetCount(), times[i], source.Evaluate(times[i], &hint), kind.mInterpolation,
                      kind.mTangentMode);
    }
}

/// Gives the result, which has no keys, the target's settings and the samples. False when there are none.
template <class GetKind>
bool Sample(KFCurve& result, const KFCurve& source, const KFCurve& target, KTime start, KTime stop,
            KTime period, bool includeStop, GetKind getKind)
{
    if (stop <= start || period < 1)
        return false;
    const KSampleTimes times(start, stop, period,
                             includeStop ? KSampleTimes::eAtStop : KSampleTimes::eUpToStop);
    result.CopyFrom(target, false);
    if (!times.Reserve(result))
        return false;
    AppendSamples(result, source, times, times.GetCount(), getKind);
    return true;
}

KKeyKind GetKindAt(const KFCurve& curve, KTime time)
{
    const KFCurvePosition position = curve.Locate(time);
    if (position.mKey < 0 || (!position.mExact && position.mKey == curve.KeyGetCount() - 1))
        return {};
    const KFCurveKey key = curve.KeyGet(position.mKey);
    return {key.GetInterpolation(), key.IsTCB() ? unsigned(eTangentAuto) : key.GetTangeantMode()};
}

/// Gives the samples' tangents that are the user's the slopes of the source.
void TakeSlopes(KFCurve& samples, const KFCurve& source)
{
    for (int i = 0; i < samples.KeyGetCount(); ++i) {
        const KFCurveKey key = samples.KeyGet(i), previous = i > 0 ? samples.KeyGet(i - 1) : KFCurveKey();
        if (previous.IsUser() || (previous.IsCubic() && key.IsUser()))
            samples.KeySetLeftDerivative(i, source.EvaluateLeftDerivative(key.GetTime()));
        if (key.IsUser())
            samples.KeySetDataFloat(i, eDataRightSlope, source.EvaluateRightDerivative(key.GetTime()));
    }
}

/// Whether tangents of the wanted mode can have the slopes of the key.
bool CanHoldSlopes(unsigned tangentMode, const KFCurveKey& key)
{
    return tangentMode == eTangentUser ? key.IsAuto()
                                       : tangentMode == eTangentUserBreak && (key.IsAuto() || key.IsUser());
}

} // namespace

KError& KFCurveUtils::GetError()
{
    static KError* const error = new KError(kErrors, int(std::size(kErrors))); // outlives every manager
    return *error;
}

bool KFCurveUtils::CompareCurve(const KFCurve* a, const KFCurve* b)
{
    if (Differ(a->GetValue(), b->GetValue()) || a->KeyGetCount() != b->KeyGetCount())
        return false;
    for (int i = 0; i < a->KeyGetCount(); ++i) {
        if (Differ(a->KeyGet(i), b->KeyGet(i)))
            return false;
    }
    return true;
}

bool KFCurveUtils::GetGlobalInterpolation(unsigned& interpolation, const KFCurve& curve)
{
    return GatherBits(interpolation, curve, "KFCurveFilter, No single interpolation type.",
                      [&](int index) { return curve.KeyGetInterpolation(index); });
}

bool KFCurveUtils::GetGlobalTangeant(unsigned& tangentMode, const KFCurve& curve)
{
    return GatherBits(tangentMode, curve, "KFCurveFilter, No single tangeant mode.",
                      [&](int index) { return curve.KeyGetTangeantMode(index); });
}

bool KFCurveUtils::GetInterpolationAndTangeantCount(const KFCurve& curve, int* const counts)
{
    constexpr unsigned kKinds[] = {
        eInterpolationConstant, eInterpolationLinear, eTangentAuto, eTangentAutoBreak,
        eTangentUser,           eTangentUserBreak,    eTangentTCB};
    std::fill_n(counts, std::size(kKinds), 0);
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        const KFCurveKey key = curve.KeyGet(i);
        const unsigned* kind =
            std::ranges::find(kKinds, key.IsCubic() ? key.GetTangeantMode() : key.GetInterpolation());
        if (kind != std::end(kKinds))
            ++counts[kind - kKinds];
    }
    return true;
}

KFCurveNode& KFCurveUtils::ConvertCurveInterpolationRecursive(unsigned interpolation, unsigned tangentMode,
                                                              KFCurveNode& node)
{
    ForEachCurve(node, nullptr, false, [&](KFCurve& curve) {
        for (int i = 0; i < curve.KeyGetCount(); ++i) {
            curve.KeySetInterpolation(i, interpolation);
            curve.KeySetTangeantMode(i, tangentMode);
        }
    });
    return node;
}

KFCurve& KFCurveUtils::ConvertCurve(const KFCurve& source, KFCurve& target, unsigned interpolation,
                                    unsigned tangentMode, KTime period)
{
    if (period < 1) {
        target.CopyFrom(source);
        return target;
    }
    KFCurve result;
    result.CopyFrom(source, false);
    for (int i = 0, last = source.KeyGetCount() - 1; i <= last; ++i) {
        const KFCurveKey key = source.KeyGet(i);
        const bool isAlike = key.GetInterpolation() == interpolation;
        const KSampleTimes times(key.GetTime(), source.KeyGetTime(std::min(i + 1, last)), period,
                                 KSampleTimes::eAtStop);
        const bool isSame = !key.IsCubic() || key.GetTangeantMode() == tangentMode;
        if (isAlike && (isSame || CanHoldSlopes(tangentMode, key))) {
            const int index = result.KeyAppend(key.GetTime(), &source, i);
            if (index < 0)
                return target;
            if (!isSame) {
                result.KeySetTangeantMode(index, tangentMode);
                result.KeySetDataFloat(index, eDataRightSlope,
                                       i < last ? source.KeyGetRightDerivative(i) : 0);
                result.KeySetDataFloat(index, eDataNextLeftSlope, 0);
            }
            // The next key may have held another number than a slope there.
            if (result.KeyGet(index).IsUser() && i < last)
                result.KeySetDataFloat(index, eDataNextLeftSlope, source.KeyGetLeftDerivative(i + 1));
        } else {
            if (!times.Reserve(result))
                return target;
            const int first = result.KeyGetCount();
            AppendSamples(result, source, times, std::max(times.GetCount() - 1, 1), [&](KTime) {
                return KKeyKind{interpolation, tangentMode};
            });
            result.KeySetValue(first, key.GetValue()); // another key may have the same time
        }
    }
    target.CopyFrom(result);
    return target;
}

void KFCurveUtils::Resample(const KFCurve& source, KFCurve& target, const KTime& start, const KTime& stop,
                            const KTime& period, unsigned interpolation, unsigned tangentMode,
                            bool includeStop)
{
    KFCurve samples;
    if (Sample(samples, source, target, start, stop, period, includeStop, [&](KTime) {
            return KKeyKind{interpolation, tangentMode};
        }))
        target.CopyFrom(samples);
}

void KFCurveUtils::Resample(const KFCurve& source, KFCurve& target, const KTime& start, const KTime& stop,
                            const KTime& period, bool includeStop)
{
    KFCurve samples;
    if (!Sample(samples, source, target, start, stop, period, includeStop,
                [&](KTime time) { return GetKindAt(source, time); }))
        return;
    TakeSlopes(samples, source);
    target.CopyFrom(samples);
}

void KFCurveUtils::Resample(KFCurve& curve, KTime period, KTime start, KTime stop, bool snapToPeriod)
{
    if (start >= stop || period < 1)
        return;
    const int count = curve.KeyGetCount();
    if (start <= KTIME_MINUS_INFINITY)
        start = count > 0 ? curve.KeyGetTime(0) : 0;
    const bool reachesEnd = stop == KTIME_PLUS_INFINITY; // whose value holds from there on
    if (reachesEnd)
        stop = count > 0 ? curve.KeyGetTime(count - 1) : start;
    KFCurve samples;
    if (Sample(samples, curve, curve, snapToPeriod ? SnapToPeriod(start, period) : start, stop, period,
               reachesEnd, [](KTime) { return KKeyKind(); }))
        curve.Replace(&samples, start, stop, true);
}

void KFCurveUtils::Merge(const KFCurve& a, const KFCurve& b, KFCurve& result)
{
    const int count = a.KeyGetCount(), newCount = b.KeyGetCount();
    if (newCount == 0) {
        if (count > 0)
            result.CopyFrom(a);
        return;
    }
    const KTime start = b.KeyGetTime(0), stop = b.KeyGetTime(newCount - 1);
    const int first = a.Locate(start).FirstNotBefore(), last = a.Locate(stop).mKey;
    if (first == 0 && last == count - 1)
        return result.CopyFrom(b);

    // Where the user set the tangents of a segment that b cuts, what is left of it keeps its slope there.
    const bool hasSeamBefore =
        first > 0 && first < count && (a.KeyGet(first - 1).IsUser() || b.KeyGet(0).IsUser());
    const bool hasSeamAfter = last >= 0 && last < count - 1 && a.KeyGet(last).IsUser();
    KFCurve merged;
    merged.CopyFrom(a);
    if (merged.KeyGetCount() != count)
        return;
    merged.Replace(&b, hasSeamBefore ? start : KTime(KTIME_MINUS_INFINITY),
                   hasSeamAfter ? stop : KTime(KTIME_PLUS_INFINITY), true);
    if (const int seam = merged.Locate(stop).mKey; hasSeamAfter) {
        FixSlopes(merged, seam, eTangentUserBreak);
        merged.KeySetDataFloat(seam, eDataRightSlope, a.EvaluateRightDerivative(stop));
        merged.KeySetDataFloat(seam, eDataNextLeftSlope, a.KeyGetDataFloat(last, eDataNextLeftSlope));
    }
    result.CopyFrom(merged);
}

KTime KFCurveUtils::FindTimeOffsetBefore(const KFCurve& curve, const KTime& time)
{
    return curve.KeyGetCount() > 0 && curve.KeyGetTime(0) > time ? curve.KeyGetTime(0) - time : 0;
}

KTime KFCurveUtils::FindTimeOffsetAfter(const KFCurve& curve, const KTime& time)
{
    const int last = curve.KeyGetCount() - 1;
    return last >= 0 && curve.KeyGetTime(last) < time ? curve.KeyGetTime(last) - time : 0;
}

} // namespace nyxsdk_cm_infra
