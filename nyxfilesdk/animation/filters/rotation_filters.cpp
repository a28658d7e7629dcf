/*
 * Rewrites the keys of three rotation curves so that their angles pass from key to key without
 * needless turns. The gimbal killer walks the shortest way between keys and adds keys along it;
 * the unroll filter rewrites each key in place with the equivalent angles closest to a reference.
 * Both first give the three curves keys at common times, then go through the key times in rising
 * order, since each step depends on the one before. KClosestAngles remembers the step of the last
 * key, which is finally passed on to the keys behind the span.
 */
#include "nyxfilesdk/animation/filters/rotation_filters.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/animation/curves/far_slopes.h"
#include "nyxfilesdk/animation/curves/sample_times.h"
#include "nyxfilesdk/animation/filters/curve_utilities.h"
#include "nyxfilesdk/animation/filters/key_edits.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <cfloat>
#include <optional>

namespace nyxsdk_cm_infra
{

namespace
{

// Texts by error code. Those at index 2 and 3 stand for the values of EError, so enum and list
// have to change together.
constexpr const char* kGimbalErrors[] = {"No key", "Left unchanged", "Not 3 curve", "Not rotation node"};
constexpr const char* kUnrollErrors[] = {"No key", "Left unchanged", "Need rotation curvenode",
                                         "Unexepected"};
constexpr const char* kNoGimbalRotation = "Gimble Killer. Not a Rotation node!";
constexpr const char* kNoUnrollRotation = "Unroll Filter, Works only on rotation CurveNodes.";

KgeRVector Evaluate(KFCurve** curves, KTime time)
{
    return {curves[0]->Evaluate(time), curves[1]->Evaluate(time), curves[2]->Evaluate(time)};
}

/// False for what is not finite, or so large that a key can't tell one turn from the next.
bool AreAngles(const KgeRVector& angles) { return KgeVectorLength2(angles) < 1e18; }

double GetSquaredDistance(const KgeRVector& a, const KgeRVector& b)
{
    KgeRVector difference;
    KgeVectorSub(difference, a, b);
    return KgeVectorLength2(difference);
}

/// The turn that leads from one rotation to another.
KgeQuaternion GetTurn(const KgeRMatrix& from, const KgeRMatrix& to)
{
    // The quotient is the turn that leads to the target when it is multiplied to the right of the
    // first matrix, which is how StepTowards uses it.
    KgeRMatrix turn;
    KgeRMatrixDiv(turn, from, to);
    return KgeQuaternion(turn);
}

/// 1 where the angles change as little as the rotation does, less where they take a longer way.
double GetQuality(const KgeRVector& from, const KgeRVector& to)
{
    const double distance = GetSquaredDistance(from, to);
    // Rounding can carry w slightly past 1, where acos has no result, hence the clamp.
    const double cosine = std::clamp(GetTurn(KgeRMatrix(from), KgeRMatrix(to)).w, -1.0, 1.0);
    const double angle = std::acos(cosine) * 2 * kRadToDeg;
    // Both sides are squared degrees: a turn of 10 for angles that moved by 20 gives 100 / 400 =
    // 0.25. Angles that stay put would divide by zero, so they get 100, far above the 1 of a
    // direct way.
    return distance > DBL_EPSILON ? angle * angle / distance : 100;
}

/// The time of the curves' last key before a time, and that of their first key after one.
std::optional<KTime> FindKeyBefore(KFCurve** curves, KTime time)
{
    std::optional<KTime> found;
    for (const KFCurve* curve : std::span(curves, 3)) {
        // FirstNotBefore leads to the first key at or after the time, so a key at the time itself
        // doesn't count. If no curve has an earlier key, the result stays empty.
        if (const int key = curve->Locate(time).FirstNotBefore() - 1; key >= 0)
            found = std::max(found.value_or(KTIME_MINUS_INFINITY), curve->KeyGetTime(key));
    }
    return found;
}

std::optional<KTime> FindKeyAfter(KFCurve** curves, KTime time)
{
    std::optional<KTime> found;
    for (const KFCurve* curve : std::span(curves, 3)) {
        if (const int key = curve->Locate(time).mKey + 1; key < curve->KeyGetCount())
            found = std::min(found.value_or(KTIME_PLUS_INFINITY), curve->KeyGetTime(key));
    }
    return found;
}

// True also where the keys already match. Afterwards the curves have their keys in the span at the
// same times, which code that writes keys by index relies on.
bool SyncKeys(KFCurve** curves, KTime start, KTime stop)
{
    std::for_each_n(curves, 3, [](KFCurve* curve) { SeparateJumps(*curve); });
    KFCurveFilterKeySync sync;
    sync.SetStartTime(start);
    sync.SetStopTime(stop);
    return !sync.NeedApply(curves, 3) || sync.Apply(curves, 3);
}

/// Angles in the form that is closest to a reference, and the step that led there.
struct KClosestAngles
{
    KClosestAngles() = default;
    // The same rotation has a second form, with the outer angles turned by 180 and the middle one
    // mirrored: in degrees, (10, 100, 20) is also (190, 80, 200). The flag tells whether that form
    // was taken, and the mirrored axis is -1 if not.
    KClosestAngles(const KQZRotationOrder& order, const KgeRVector& angles, const KgeRVector& reference)
        : mGiven(angles), mIsFlipped(order.V2VRef(mAngles, angles, reference)),
          mMirroredAxis(mIsFlipped ? KgeRotationAxes(order.GetOrder())[1] : -1)
    {}

    /// Lets the keys after a time take the same step.
    void TurnKeysAfter(KFCurve** curves, KTime time) const
    {
        for (int axis = 0; axis < 3; ++axis) {
            // Rounding leaves out what the outer angles gave each other at a gimbal lock.
            const bool mirrors = axis == mMirroredAxis;
            const double half = mIsFlipped ? 180 : 0;
            // Outer angles move by whole turns, plus a half turn after a flip. Given 170 and
            // closest -10 with a flip, (-180 - 180) / 360 is -1, so the offset is 180 - 360 =
            // -180. On the mirrored axis, 100 that became 80 gives 180, and a later key of 120
            // becomes 180 - 120 = 60.
            const double offset = mirrors
                                      ? 180 * std::round((mAngles[axis] + mGiven[axis]) / 180)
                                      : half + 360 * std::round((mAngles[axis] - mGiven[axis] - half) / 360);
            KFCurve& curve = *curves[axis];
            const int first = curve.Locate(time).mKey + 1;
            // Set up before the loop changes the keys, and put back after it with the factor -1
            // that mirroring gives to slopes.
            const KFarSlopes farSlopes(curve, [=](int key) { return mirrors && key >= first; });
            for (int i = first; (mirrors || offset != 0) && i < curve.KeyGetCount(); ++i) {
                // A negated value needs negated slopes too, or the curve would leave the key in
                // the old direction. A plain offset leaves the slopes as they are.
                curve.KeySetValue(i, float(offset + (mirrors ? -1 : 1) * curve.KeyGetValue(i)));
                if (mirrors)
                    ScaleUserSlopes(curve, i, -1);
            }
            farSlopes.PutBack(curve, -1);
        }
    }

    // The order of these members matters: V2VRef fills mAngles while mIsFlipped is initialized,
    // and mMirroredAxis then reads mIsFlipped.
    KgeRVector mGiven, mAngles;
    bool mIsFlipped = false;
    int mMirroredAxis = -1;
};

/// Leads from key to key in small steps, and keeps those within a span as new keys.
class KRotationPath
{
public:
    KRotationPath(KFCurve** curves, int orderCode, KTime start, KTime stop, KTime firstKey)
        : mCurves(curves), mOrder(orderCode), mStart(start), mStop(stop), mTime(firstKey),
          mAngles(Evaluate(curves, firstKey))
    {
        for (int i = 0; i < 3; ++i) {
            mKeys[i].CopyFrom(*curves[i], false);
            // A first key before the span is only the place where the way begins, and is not kept.
            if (firstKey >= start &&
                mKeys[i].KeyAppend(firstKey, curves[i], curves[i]->Locate(firstKey).mKey) < 0)
                mIsWhole = false;
        }
    }

    void GoToKey(KTime time)
    {
        const KgeRVector angles = Evaluate(mCurves, time);
        // Without usable angles at both ends there is no way to divide, so the key's angles are
        // taken over as they are.
        if (!AreAngles(angles) || !AreAngles(mAngles))
            return StepTo(time, angles);
        // The closest form is sought anew after each partial step, because mAngles has moved. The
        // loop ends with the step onto the key, or when a key could not be stored.
        while (mIsWhole) {
            mLastKey = KClosestAngles(mOrder, angles, mAngles);
            if (IsSmallStep(time, mLastKey.mAngles))
                return StepTo(time, mLastKey.mAngles);
            StepTowards(time, angles);
        }
    }

    /// Puts the new keys into the curves. False when memory ran out for them.
    bool Finish()
    {
        // Until here the new keys are held in mKeys alone, so a failure on the way doesn't leave
        // the curves with half a path.
        if (!mIsWhole)
            return false;
        for (int i = 0; i < 3; ++i)
            KFCurveUtils::Merge(*mCurves[i], mKeys[i], *mCurves[i]);
        // The last key walked to is the first one behind the span, if there is one. It and the
        // keys after it take the same step, so that they fit the end of the new path.
        mLastKey.TurnKeysAfter(mCurves, mStop);
        return true;
    }

private:
    bool IsSmallStep(KTime time, const KgeRVector& angles) const
    {
        // The 75 is a squared distance, so a step is small below about 8.66 degrees. The limit in
        // time ends the halving where the angles stay far apart however close the times get.
        return GetSquaredDistance(angles, mAngles) < 75 || GetSecondsBetween(mTime, time) < 1.0 / 1200;
    }

    /// Halves the way until it is a small step.
    void StepTowards(KTime time, const KgeRVector& angles)
    {
        KgeRMatrix from, to;
        mOrder.V2M(from, mAngles);
        mOrder.V2M(to, angles);
        const KgeQuaternion turn = GetTurn(from, to);
        // Unsigned, because the difference of two times that are far apart could overflow a signed
        // one.
        uint64_t ticks = uint64_t(time.Get()) - uint64_t(mTime.Get());
        // Part and ticks shrink together. For 40 degrees on one axis over 1 s, it tries about 20
        // at 0.5 s and 10 at 0.25 s, and takes 5 at 0.125 s, as 25 is below 75. GoToKey then goes
        // on from there.
        for (double part = 0.5;; part /= 2) {
            const KTime between = mTime + KTime(int64_t(ticks /= 2));
            // A blend of the identity (0, 0, 0, 1) and the whole turn: w runs from 1 at part 0 to
            // turn.w at part 1.
            const KgeQuaternion partTurn(part * turn.x, part * turn.y, part * turn.z,
                                         part * turn.w + 1 - part);
            KgeRMatrixMult(to, from, KgeRMatrix(partTurn));
            KgeRVector plain, closest;
            mOrder.M2V(plain, to);
            mOrder.V2VRef(closest, plain, mAngles);
            if (IsSmallStep(between, closest))
                return StepTo(between, closest);
        }
    }

    void StepTo(KTime time, const KgeRVector& angles)
    {
        // Time and angles move on outside the span too, so that the path enters it with the right
        // reference. Keys are stored only inside, and after one failure no more are.
        mTime = time;
        mAngles = angles;
        for (int i = 0; i < 3 && time >= mStart && time <= mStop; ++i)
            mIsWhole = mIsWhole && mKeys[i].KeyAppendFast(time, float(angles[i])) >= 0;
    }

    KFCurve** mCurves;
    KQZRotationOrder mOrder;
    KTime mStart, mStop;
    KTime mTime; // of the last step
    KgeRVector mAngles;
    KClosestAngles mLastKey;
    KFCurve mKeys[3];
    bool mIsWhole = true;
};

} // namespace

// ---- Gimbal killer

KFCurveFilterGimbleKiller::KFCurveFilterGimbleKiller()
    : KFCurveFilter("Gimble Killer", kGimbalErrors, int(std::size(kGimbalErrors)))
{
    Reset();
}

bool KFCurveFilterGimbleKiller::Apply(KFCurve** curves, int count)
{
    return count == 3 ? Filter(curves, GetRotationOrderCode(eEulerXYZ))
                      : Fail(eNotThreeCurves, "Need 3 KFCurve to apply a gimble killer filter.");
}

bool KFCurveFilterGimbleKiller::Apply(KFCurveNode& node, bool)
{
    if (node.GetCount() != 3)
        return Fail(eNotThreeCurves, "Gimble Killer. ioCurveNode does not have 3 childs.");
    KFCurve* curves[3];
    if (node.GetLayerType() != KFCurveNode::eLayerEuler || !GetAxisCurves(node, curves))
        return Fail(eNotRotationNode, kNoGimbalRotation);
    return Filter(curves, node.GetRotationOrder());
}

bool KFCurveFilterGimbleKiller::Filter(KFCurve** curves, int orderCode)
{
    if (curves[0]->KeyGetCount() == 0)
        return Fail(eNoKey);
    // The test uses a fresh filter, which doesn't know the span of this one.
    if (!mApplyKeySync && KFCurveFilterKeySync().NeedApply(curves, 3))
        return Fail(eNotRotationNode, kNoGimbalRotation);
    if (mStart > mStop)
        return true;
    if (!SyncKeys(curves, mStart, mStop))
        return Fail(eLeftUnchanged);

    // The way leads from the key before the span to the one after it.
    const std::vector<KTime> times = GetKeyTimes({curves, 3}, FindKeyBefore(curves, mStart).value_or(mStart),
                                                 FindKeyAfter(curves, mStop).value_or(mStop));
    if (times.size() < 2)
        return true;
    // A key exactly at the start keeps its angles and begins the path, and the key before it is
    // skipped. With keys at 0, 10, 20 and 30 and a span from 10 to 20, times[1] is 10, and the
    // path leads from 10 over 20 to 30.
    const bool beginsAtStart = times[1] == mStart;
    KRotationPath path(curves, orderCode, mStart, mStop, times[beginsAtStart]);
    for (size_t i = beginsAtStart + 1; i < times.size(); ++i)
        path.GoToKey(times[i]);
    return path.Finish() || Fail(eLeftUnchanged);
}

// ---- Unroll

KFCurveFilterUnroll::KFCurveFilterUnroll()
    : KFCurveFilter("Unroll Filter", kUnrollErrors, int(std::size(kUnrollErrors)))
{
    Reset();
}

void KFCurveFilterUnroll::Reset()
{
    KFCurveFilter::Reset();
    mQualityTolerance = KFCURVE_GetRotationFilterUnrollQuality();
    mTestForPath = KFCURVE_GetRotationFilterUnrollTestForPath();
    // Whoever filters an array in another order has to set it again after a reset.
    mRotationOrder = 0;
}

bool KFCurveFilterUnroll::Apply(KFCurve&) { return Fail(eNotRotationNode, kNoUnrollRotation); }

bool KFCurveFilterUnroll::Apply(KFCurveNode& node, bool)
{
    KFCurve* curves[3];
    if (node.GetLayerType() != KFCurveNode::eLayerEuler || node.GetCount() != 3 ||
        !GetAxisCurves(node, curves))
        return Fail(eNotRotationNode, kNoUnrollRotation);
    mRotationOrder = node.GetRotationOrder();
    return Apply(curves, 3);
}

bool KFCurveFilterUnroll::Apply(KFCurve** curves, int count)
{
    if (count != 3)
        return Fail(eNotRotationNode, kNoUnrollRotation);
    if (std::all_of(curves, curves + 3, [](const KFCurve* curve) { return curve->KeyGetCount() == 0; }))
        return Fail(eNoKey, "Unroll Filter, No key to be filtered.");

    // A span behind other keys goes on from the last key that is not after its start.
    const std::vector<KTime> times = GetKeyTimes({curves, 3}, mStart, mStop);
    std::optional<KTime> before = FindKeyBefore(curves, mStart);
    if (before && !times.empty() && times[0] == mStart)
        before = mStart;
    // A single key has nothing to be compared with if no key comes before it, or if it lies at the
    // start and is its own reference.
    if (times.empty() || (times.size() == 1 && before.value_or(times[0]) == times[0]))
        return true;
    KgeRVector reference = before ? Evaluate(curves, *before) : KgeRVector();
    // A reference that is not finite would spoil the comparisons that follow.
    if (!AreAngles(reference))
        reference.Init();
    if (!SyncKeys(curves, mStart, mStop))
        return Fail(eLeftUnchanged);

    const KFCurveModification x(*curves[0]), y(*curves[1]), z(*curves[2]);
    const KQZRotationOrder order(mRotationOrder);
    KClosestAngles closest;
    for (KTime time : times) {
        const KgeRVector angles = Evaluate(curves, time);
        if (!AreAngles(angles))
            continue;
        // With a reference of 350, a key at 10 becomes 370, and the next key is then compared with
        // 370.
        closest = KClosestAngles(order, angles, reference);
        for (int axis = 0; axis < 3; ++axis) {
            const int key = curves[axis]->Locate(time).mKey;
            curves[axis]->KeySetValue(key, float(closest.mAngles[axis]));
            if (axis == closest.mMirroredAxis)
                ScaleUserSlopes(*curves[axis], key, -1);
        }
        // A key that fails the test still keeps its new angles, but the next one is compared with
        // the older reference.
        if (!mTestForPath || GetQuality(reference, closest.mAngles) >= mQualityTolerance)
            reference = closest.mAngles;
    }
    // If the last key went from 10 to 370 without a flip, the keys behind the span rise by 360 as
    // well.
    closest.TurnKeysAfter(curves, mStop);
    return true;
}

// The process setting picks the filter: 1 is the gimbal killer, 2 is unroll, and other values or a
// null node change nothing. A failure of the filter is not reported.
void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start, KTime stop)
{
    auto apply = [&](KFCurveFilter&& filter) {
        filter.SetStartTime(start);
        filter.SetStopTime(stop);
        filter.Apply(*node);
    };
    if (node && KFCURVE_GetRotationFilterToApply() == 1)
        apply(KFCurveFilterGimbleKiller());
    else if (node && KFCURVE_GetRotationFilterToApply() == 2)
        apply(KFCurveFilterUnroll());
}

} // namespace nyxsdk_cm_infra
