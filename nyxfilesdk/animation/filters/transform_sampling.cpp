/*
 * Replaces the keys of a transform's nine curves with keys at sampled times, whose values come
 * from a function of the caller. The new keys are built in separate curves, while the old ones
 * still serve as models for interpolation and tangents, and are copied over at the end. Angles are
 * followed from sample to sample in the form closest to the last finite ones, so the times have to
 * rise.
 */
#include "nyxfilesdk/animation/filters/transform_sampling.h"

#include "nyxfilesdk/animation/curves/segment_slopes.h"

#include <algorithm>
#include <optional>

namespace nyxsdk_cm_infra
{

namespace
{

/// Appends a key of the kind that the model has at its time. The slope is for tangents of the user's.
void AppendKey(KFCurve& curve, const KFCurve& model, KTime time, double value, double slope)
{
    // A curve without keys gets cubic keys with automatic tangents. Before the first key, the
    // first one is the model.
    unsigned interpolation = eInterpolationCubic, mode = eTangentAuto;
    if (model.KeyGetCount() > 0) {
        const KFCurveKey key = model.KeyGet(std::max(model.Locate(time).mKey, 0));
        interpolation = key.GetInterpolation();
        if (interpolation == eInterpolationConstant)
            mode = key.GetConstantMode();
        else if (key.IsAuto() || key.IsUser() || key.IsTCB())
            mode = key.GetTangeantMode();
    }
    const int index = curve.KeyGetCount();
    curve.KeySet(index, time, float(value), interpolation, mode);
    // Both ends of the segment get the slope of the straight line between its keys, so the first
    // key has none to set.
    if (index > 0 && (mode & eTangentUser)) {
        curve.KeySetRightDerivative(index - 1, float(slope));
        curve.KeySetLeftDerivative(index, float(slope));
    }
}

/// Whether the curve glides or stands on a way, and does not step, from the time on.
bool Glides(const KFCurve& curve, KTime time)
{
    const int key = curve.Locate(time).mKey;
    return key >= 0 && key + 1 < curve.KeyGetCount() &&
           curve.KeyGetInterpolation(key) != eInterpolationConstant;
}

} // namespace

bool KTransformSampler::GetKeySpan(KTime& start, KTime& stop) const
{
    start = KTIME_PLUS_INFINITY;
    stop = KTIME_MINUS_INFINITY;
    for (const KFCurve* curve : mCurves) {
        if (const int count = curve->KeyGetCount(); count > 0) {
            start = std::min(start, curve->KeyGetTime(0));
            stop = std::max(stop, curve->KeyGetTime(count - 1));
        }
    }
    // Without keys the two infinities stay in place, and the start lies after the stop.
    return start <= stop;
}

bool KTransformSampler::Sample(const KSampleTimes& times,
                               const std::function<KTransformValues(KTime)>& getValues,
                               std::span<const KTime> furtherTimes) const
{
    const int64_t keyCount = int64_t(times.GetCount()) + std::ssize(furtherTimes);
    KFCurve results[9];
    for (int i = 0; i < 9; ++i) {
        results[i].CopyFrom(*mCurves[i], false);
        // All room is made before a key is replaced, including that in the target curves for the
        // final copy.
        if (mIsChosen[i / 3] && !(times.Reserve(results[i]) && results[i].InitBuffers(int(keyCount)) &&
                                  mCurves[i]->InitBuffers(int(keyCount))))
            return false;
    }
    KTransformValues previous, slopes;
    KgeRVector reference;
    std::optional<KTime> last;
    auto add = [&](KTime time) {
        KTransformValues values = getValues(time), closest = values;
        mOrder.V2VRef(closest.mR, values.mR, reference);
        if (std::isfinite(KgeVectorLength2(closest.mR)))
            reference = closest.mR;
        const double seconds = last ? GetSecondsBetween(*last, time) : 1;
        // A stepped channel glides as soon as it follows another one. Further times keep its own steps.
        const auto gliding = std::ranges::find_if(
            mCurves, [&](const KFCurve* curve) { return !furtherTimes.empty() && Glides(*curve, time); });
        for (int i = 0; i < 9; ++i) {
            // Slopes use the closest angles even if the plain ones are stored: from 179 to -179 in
            // 0.1 s is 2 degrees, so 20 per second. Across a jump the slope before it stays.
            if (!last || !IsJump(*last, time))
                slopes[i] = (closest[i] - previous[i]) / seconds;
            if (mIsChosen[i / 3])
                AppendKey(results[i],
                          gliding == mCurves.end() || Glides(*mCurves[i], time) ? *mCurves[i] : **gliding,
                          time, mIsContinuous ? closest[i] : values[i], slopes[i]);
        }
        previous = closest;
        last = time;
    };
    // With a period of 40 ticks the margin is 1: a further time at 79 or 81 gets the key, and the
    // sample at 80 is left out.
    const KTime margin = furtherTimes.empty() ? KTime() : times.GetPeriod() / 40;
    auto further = furtherTimes.begin();
    for (int sample = 0; sample < times.GetCount(); ++sample) {
        const KTime time = times[sample];
        for (; further != furtherTimes.end() && *further <= AddTimes(time, margin); ++further) {
            if (!last || *further > *last)
                add(*further);
        }
        if (!last || time > AddTimes(*last, margin))
            add(time);
    }
    // Only now do the old keys go, since AppendKey and Glides read them for each sample.
    for (int i = 0; i < 9; ++i) {
        if (mIsChosen[i / 3])
            mCurves[i]->CopyFrom(results[i]);
    }
    return true;
}

// Takes a copy because the index operator of the values is not const.
void KTransformSampler::SetDefaults(KTransformValues values) const
{
    for (int i = 0; i < 9; ++i) {
        if (mIsChosen[i / 3])
            mCurves[i]->SetValue(float(values[i]));
    }
}

} // namespace nyxsdk_cm_infra
