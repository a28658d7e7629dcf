/*
 * Edits and searches on animation curves for the filters. A curve stores the left slope of a key
 * in the record of the key before it, so scaling slopes or deleting keys must reach into the
 * neighbour's record as well. Nothing is kept between calls.
 */
#include "nyxfilesdk/animation/filters/key_edits.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/sample_times.h"

namespace nyxsdk_cm_infra
{

/// Whether a key is automatic, and holds neither weights, velocities nor a number for the next one.
static bool LeadsToPlainKey(const KFCurveKey& key)
{
    return key.IsAuto() && key.GetDataFloat(eDataNextLeftSlope) == 0 && !key.GetTangeantWeightMode() &&
           !key.GetTangeantVelocityMode();
}

KTime SnapToPeriod(KTime time, KTime period)
{
    // Whole division cuts to a multiple: with period 10, 25 gives 20 and moves to 30, 20 stays,
    // and 7 gives 0 and stays. The period must not be zero.
    const KTime below = time / period * period;
    return below != time && below > 0 ? AddTimes(below, period) : time;
}

void ScaleUserSlopes(KFCurve& curve, int index, float factor)
{
    auto scale = [&](int holder, EKFCurveDataIndex slope) {
        curve.KeySetDataFloat(holder, slope, factor * curve.KeyGetDataFloat(holder, slope));
    };
    const KFCurveKey key = curve.KeyGet(index);
    if (key.IsUser())
        scale(index, eDataRightSlope);
    if (index == 0)
        return;
    const KFCurveKey previous = curve.KeyGet(index - 1);
    // The left slope is in the record of the previous key, so that key's mode counts too. An
    // automatic cubic key is left out.
    if (key.IsUser() ? previous.IsUser() || previous.IsAuto() : !key.IsCubic() && previous.IsUser())
        scale(index - 1, eDataNextLeftSlope);
}

void SeparateJumps(KFCurve& curve)
{
    std::vector<KTime> times;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        times.push_back(curve.KeyGetTime(i));
    SeparateTimes(times);
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        if (curve.KeyGetTime(i) != times[size_t(i)])
            curve.KeySetTime(i, times[size_t(i)]);
    }
}

void KeepKeys(KFCurve& curve, const std::vector<int>& indexes)
{
    const int count = int(indexes.size());
    if (count == curve.KeyGetCount())
        return;
    KFCurve result;
    result.CopyFrom(curve, false);
    if (!result.InitBuffers(count))
        return;
    for (int index : indexes)
        result.KeyAppend(curve.KeyGetTime(index), &curve, index);
    // The left tangent of a key behind a gap stood in a record that is gone.
    for (int i = 1; i < count; ++i) {
        // With indexes {0, 1, 4}, key 1 still follows its old neighbour, but key 4 lost record 3
        // and now follows record 1.
        if (indexes[i - 1] == indexes[i] - 1)
            continue;
        const KFCurveKey holder = result.KeyGet(i - 1);
        if (!holder.IsCubic() || (LeadsToPlainKey(holder) && LeadsToPlainKey(curve.KeyGet(indexes[i] - 1))))
            continue;
        // Setting the left side may move the right one as well, so that is saved and put back.
        const float right = result.KeyGetDataFloat(i, eDataRightSlope);
        result.KeySetLeftDerivativeInfo(i, curve.KeyGetLeftDerivativeInfo(indexes[i]));
        result.KeySetDataFloat(i, eDataRightSlope, right);
    }
    curve.CopyFrom(result);
}

bool GetAxisCurves(const KFCurveNode& node, KFCurve** curves)
{
    for (const char* name : {"X", "Y", "Z"}) {
        const KFCurveNode* channel = node.FindRecursive(name);
        // On false, the entries before the missing channel are already written.
        if (!channel || !channel->FCurveGet())
            return false;
        *curves++ = channel->FCurveGet();
    }
    return true;
}

} // namespace nyxsdk_cm_infra
