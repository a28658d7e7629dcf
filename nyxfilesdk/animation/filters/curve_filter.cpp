#include "nyxfilesdk/animation/filters/curve_filter.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curves/far_slopes.h"
#include "nyxfilesdk/animation/curves/sample_times.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"
#include "nyxfilesdk/animation/filters/curve_utilities.h"
#include "nyxfilesdk/animation/filters/key_edits.h"
#include "nyxfilesdk/base/time/nearest_time.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <memory>
#include <optional>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr const char* kErrors[] = {"No key", "Left unchanged", "Multiple key count", "Unsynched keys",
                                   "Too many curves"};
constexpr const char* kResampleErrors[] = {"Bad Period", "Bad Interval"};
constexpr const char* kNothingToSync = "KeySyncFilter, No key were changed by filter.";

/// Whether neither the segment nor its neighbours have tangents, so that a new key leaves the records there.
bool IsPlainSegment(const KFCurve& curve, int index)
{
    return index >= 0 && index < curve.KeyGetCount() - 1 && !curve.KeyGet(index).IsCubic() &&
           !curve.KeyGet(index + 1).IsCubic() && (index == 0 || !curve.KeyGet(index - 1).IsCubic());
}

/// The curve keeps its shape.
void InsertKey(KFCurve& curve, KTime time, float value)
{
    const int last = curve.KeyGetCount() - 1, before = curve.Locate(time).mKey;
    const int nearest = std::max(before, 0);
    const KFCurveKey key = curve.KeyGet(nearest);
    const unsigned outside = before < 0       ? curve.GetPreExtrapolation()
                             : before == last ? curve.GetPostExtrapolation()
                                              : 0;
    if (outside == eExtrapolationConstant && key.IsCubic()) {
        FixSlopes(curve, nearest, eTangentUserBreak);
        if (before == last) {
            curve.KeySetDataFloat(last, eDataRightSlope, 0);
            curve.KeySetDataFloat(last, eDataNextLeftSlope, 0);
        }
        KFCurveKey flat;
        flat.Set(time, value, eInterpolationCubic, eTangentUser);
        curve.KeyAdd(time, flat);
        return;
    }
    // A TCB key has no room for the slope that another kind of key has on its left.
    const bool endsTCB = key.IsTCB() && before < last && !curve.KeyGet(nearest + 1).IsTCB();
    curve.CandidateSet(time, value);
    curve.CandidateKey(nullptr, int(key.GetInterpolation()),
                       endsTCB ? int(eTangentUser) : int(curve.KeyGetTangeantMode(nearest)),
                       eContinuityInsert);
}

/// Gives the curve a key at each of the rising times. The result grows from left to right, so that a new key
/// moves only the few behind it that its tangents depend on.
bool InsertKeys(KFCurve& curve, const std::vector<KTime>& times)
{
    constexpr int kKeysAhead = 3;
    const int count = curve.KeyGetCount();
    KFCurve result;
    result.CopyFrom(curve, false);
    if (!result.InitBuffers(std::max(count, int(times.size()))))
        return false;
    int copied = 0, added = 0;
    auto copyUpTo = [&](int end) {
        for (; copied < std::min(end, count); ++copied)
            result.KeyAppend(curve.KeyGetTime(copied), &curve, copied);
    };
    int before = -1;
    for (KTime time : times) {
        while (before + 1 < count && curve.KeyGetTime(before + 1) <= time)
            ++before;
        if (before >= 0 && curve.KeyGetTime(before) == time)
            continue;
        const float value = curve.Evaluate(time);
        // Keys that were copied ahead may have got other tangents since.
        if (copied <= before + 1 ? IsPlainSegment(curve, before) : IsPlainSegment(result, before + added)) {
            copyUpTo(before + 1);
            KFCurveKey key;
            key.Set(time, value, result.KeyGetInterpolation(before + added),
                    result.KeyGetTangeantMode(before + added));
            result.KeyAdd(time, key);
        } else {
            copyUpTo(before + 1 + kKeysAhead);
            if (result.KeyGetCount() > 0)
                InsertKey(result, time, value);
            else
                result.KeyAdd(time);
        }
        ++added;
    }
    if (added == 0)
        return true;
    copyUpTo(count);
    if (result.KeyGetCount() != count + added || !curve.InitBuffers(count + added))
        return false;
    curve.CopyFrom(result);
    return true;
}

/// Gives the keys the angles that the rotation showed before, each in the form closest to the one before.
void TakeShownAngles(KFCurve* const (&curves)[3], KFCurveNode& before, KTime start, KTime stop)
{
    const KQZRotationOrder order(before.GetRotationOrder());
    std::optional<KgeRVector> previous;
    for (const KTime time : GetKeyTimes(curves, start, stop)) {
        KChannelValues shown(before);
        before.GeneralEvaluate(shown, time);
        KgeRVector angles(shown);
        order.V2VRef(angles, KgeRVector(shown), previous.value_or(angles));
        for (int i = 0; i < 3; ++i) {
            if (const KFCurvePosition position = curves[i]->Locate(time); position.mExact)
                curves[i]->KeySetValue(position.mKey, float(angles[i]));
        }
        previous = angles;
    }
}

} // namespace

KFCurveFilter::KFCurveFilter(const char* name) : KFCurveFilter(name, kErrors, eLeftUnchanged + 1) {}

bool KFCurveFilter::NeedApply(KFCurve** curves, int count)
{
    for (int i = 0; i < count; ++i)
        NeedApply(*curves[i]);
    return true;
}

bool KFCurveFilter::NeedApply(KFCurveNode& node, bool recursive)
{
    for (int i = 0; recursive && i < node.GetCount(); ++i)
        NeedApply(*node.Get(i), true);
    if (KFCurve* curve = node.FCurveGet())
        NeedApply(&curve, 1);
    return true;
}

bool KFCurveFilter::Apply(KFCurve** curves, int count)
{
    for (int i = 0; i < count; ++i)
        Apply(*curves[i]);
    return true;
}

bool KFCurveFilter::Apply(KFCurveNode& node, bool recursive)
{
    for (int i = 0; recursive && i < node.GetCount(); ++i)
        Apply(*node.Get(i), true);
    if (KFCurve* curve = node.FCurveGet())
        Apply(*curve);
    return true;
}

int KFCurveFilter::GetStartKey(const KFCurve& curve) const
{
    return curve.KeyGetCount() == 0 ? -1 : std::max(curve.Locate(mStart).mKey, 0);
}

int KFCurveFilter::GetStopKey(const KFCurve& curve) const
{
    return curve.KeyGetCount() == 0 ? -1 : std::max(curve.Locate(mStop).mKey, 0);
}

bool KFCurveFilter::Fail(int id, const char* message)
{
    mError.SetLastError(id, message ? message : mError.GetErrorString(id));
    return false;
}

// ---- Resample

KFCurveFilterResample::KFCurveFilterResample()
    : KFCurveFilter("FCurve Resample", kResampleErrors, int(std::size(kResampleErrors)))
{
    Reset();
}

void KFCurveFilterResample::Reset()
{
    KFCurveFilter::Reset();
    mKeysOnFrame = mIntelligentMode = false;
    mPeriod.SetTime(0, 0, 0, 1);
}

bool KFCurveFilterResample::Apply(KFCurve& curve)
{
    if (mPeriod <= 0)
        return Fail(eBadPeriod);
    const int count = curve.KeyGetCount();
    KTime start = mStart <= KTIME_MINUS_INFINITY && count > 0 ? curve.KeyGetTime(0) : mStart;
    const KTime stop = mStop == KTIME_PLUS_INFINITY && count > 0 ? curve.KeyGetTime(count - 1) : mStop;
    if (start <= KTIME_MINUS_INFINITY || stop == KTIME_PLUS_INFINITY)
        return Fail(eBadInterval);
    if (mKeysOnFrame)
        start = SnapToPeriod(start, mPeriod);

    KFCurve samples;
    samples.CopyFrom(curve, false);
    if (mIntelligentMode)
        KFCurveUtils::Resample(curve, samples, start, stop, mPeriod, true);
    else
        KFCurveUtils::Resample(curve, samples, start, stop, mPeriod, eInterpolationCubic, eTangentAuto, true);
    if (samples.KeyGetCount() == 0)
        return Fail(eBadInterval);
    KFCurveUtils::Merge(curve, samples, curve);
    return true;
}

bool KFCurveFilterResample::Apply(KFCurveNode& node, bool recursive)
{
    KFCurve* curves[3];
    const KTime start = std::max(mStart, node.GetFirstKeyTime()),
                stop = std::min(mStop, node.GetLastKeyTime());
    const bool takesShortestWay = node.GetUseQuaternion() &&
                                  node.GetUsedLayerType() == KFCurveNode::eLayerEuler &&
                                  GetAxisCurves(node, curves);
    if (!takesShortestWay || !recursive || mPeriod <= 0 || node.KeyGetCount() == 0 || start >= stop)
        return KFCurveFilter::Apply(node, recursive);

    const std::unique_ptr<KFCurveNode> before(
        node.SingleLayerCopy(KTIME_MINUS_INFINITY, KTIME_PLUS_INFINITY));
    KFCurveFilterResample filter(*this); // with the same times for all angles
    filter.SetStartTime(start);
    filter.SetStopTime(stop);
    filter.Apply(curves, 3);
    TakeShownAngles(curves, *before, start, stop);
    return true;
}

// ---- Scale

bool KFCurveFilterScale::Apply(KFCurve& curve)
{
    if (mScale == 0 || mScale == 1)
        return Fail(eLeftUnchanged, "FilterScale, No key were changed by filter.");
    curve.SetValue(float(curve.GetValue() * mScale));
    const int first = std::max(GetStartKey(curve), 0), last = GetStopKey(curve);
    const KFarSlopes farSlopes(curve, [=](int key) { return key >= first && key <= last; });
    for (int i = first; i <= last; ++i) {
        curve.KeyMultValue(i, float(mScale));
        ScaleUserSlopes(curve, i, float(mScale));
    }
    farSlopes.PutBack(curve, mScale);
    return true;
}

// ---- Time shift and scale

bool KFCurveFilterTimeShiftAndScale::Apply(KFCurve& curve)
{
    const bool scales = mScale > 0 && mScale != 1;
    if (!scales && mShift == 0)
        return Fail(eLeftUnchanged, "TimeShiftAndScaleFilter, No key were changed by filter.");
    if (curve.KeyGetCount() == 0)
        return Fail(eNoKey, "TimeShiftAndScaleFilter, No key to be filtered.");

    std::vector<int> kept;
    std::vector<KTime> times;
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        KTime time = std::max(AddTimes(curve.KeyGetTime(i), mShift), KTime(KTIME_MINUS_INFINITY));
        if (scales)
            time = GetNearestTime(time.GetSecondDouble() * mScale);
        const bool isFinite = time > KTIME_MINUS_INFINITY && time < KTIME_PLUS_INFINITY;
        if (times.empty() || time > times.back() || (isFinite && time == times.back())) {
            kept.push_back(i);
            times.push_back(time);
        }
    }
    SeparateTimes(times);
    KFCurveModification modification(curve);
    KeepKeys(curve, kept);
    if (curve.KeyGetCount() != int(times.size()))
        return Fail(eLeftUnchanged);
    const KFarSlopes farSlopes(curve, [=](int) { return scales; });
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        curve.KeySetTime(i, times[i]);
        if (scales)
            ScaleUserSlopes(curve, i, float(1 / mScale));
    }
    farSlopes.PutBack(curve, 1 / mScale);
    return true;
}

bool KFCurveFilterTimeShiftAndScale::Apply(KFCurveNode& node, bool recursive)
{
    for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet())
        KFCurveFilter::Apply(*layer, recursive);
    return true;
}

// ---- Key sync

KFCurveFilterKeySync::KFCurveFilterKeySync()
    : KFCurveFilter("FCurve Key Synchronizer", kErrors, int(std::size(kErrors)))
{
    Reset();
}

bool KFCurveFilterKeySync::NeedApply(KFCurve** curves, int count)
{
    for (int i = 1; i < count; ++i) {
        if (curves[i]->KeyGetCount() != curves[0]->KeyGetCount())
            return !Fail(eMultipleKeyCount,
                         "KeySyncFilter, Key count is different in the Curves to be filtered.");
    }
    for (int i = 1; i < count; ++i) {
        for (int key = 0; key < curves[0]->KeyGetCount(); ++key) {
            if (curves[i]->KeyGetTime(key) != curves[0]->KeyGetTime(key))
                return !Fail(eUnsynchedKeys, "KeySyncFilter, keys are not synchronized.");
        }
    }
    return false;
}

bool KFCurveFilterKeySync::NeedApply(KFCurveNode& node, bool)
{
    return CallWithChildren(node, &KFCurveFilterKeySync::NeedApply);
}

bool KFCurveFilterKeySync::Apply(KFCurve&) { return Fail(eLeftUnchanged, kNothingToSync); }

bool KFCurveFilterKeySync::Apply(KFCurve** curves, int count)
{
    if (count < 2)
        return Fail(eLeftUnchanged, kNothingToSync);
    std::for_each_n(curves, count, [](KFCurve* curve) { SeparateJumps(*curve); });
    const std::vector<KTime> times = GetKeyTimes({curves, size_t(count)}, mStart, mStop);
    for (int i = 0; i < count; ++i) {
        if (!InsertKeys(*curves[i], times))
            return Fail(eLeftUnchanged, kNothingToSync);
    }
    return true;
}

bool KFCurveFilterKeySync::Apply(KFCurveNode& node, bool)
{
    return CallWithChildren(node, &KFCurveFilterKeySync::Apply);
}

bool KFCurveFilterKeySync::CallWithChildren(KFCurveNode& node,
                                            bool (KFCurveFilterKeySync::*function)(KFCurve**, int))
{
    KFCurve* curves[20];
    if (node.GetCount() > int(std::size(curves)))
        return Fail(eTooManyCurves, "KeySyncFilter, Curve count is too mush. No support above 20 curves..");
    int count = 0;
    for (int i = 0; i < node.GetCount(); ++i) {
        if (KFCurve* curve = node.Get(i)->FCurveGet())
            curves[count++] = curve;
    }
    return (this->*function)(curves, count);
}

} // namespace nyxsdk_cm_infra
