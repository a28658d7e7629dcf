#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/curves/curve_tangents.h"
#include "nyxfilesdk/animation/curves/far_slopes.h"
#include "nyxfilesdk/animation/curves/segment_slopes.h"
#include "nyxfilesdk/base/time/nearest_time.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <algorithm>
#include <cmath>

// What a channel shows at a time: its time warp gives the time for its curves, and each of its layers is
// combined with what is there by then. Rotations that take the shortest way go from key to key as a whole
// (KRotationSegment), all others angle by angle.

namespace nyxsdk_cm_infra
{

// ---- A rotation between two keys

namespace
{

KgeQuaternion Mix(const KgeQuaternion& a, const KgeQuaternion& b, double part)
{
    KgeQuaternion result;
    for (int i = 0; i < 4; ++i)
        result[i] = (1 - part) * a[i] + part * b[i];
    return result;
}

/// A quaternion and its negative are one rotation: picks the one on the side of the other quaternion.
void TurnTowards(KgeQuaternion& q, const KgeQuaternion& other)
{
    if (KgeQuaternionDot(q, other) < 0)
        KgeQuaternionScale(q, q, -1);
}

bool BeginsJump(const KFCurve& curve, int key)
{
    return key >= 0 && key + 1 < curve.KeyGetCount() &&
           IsJump(curve.KeyGetTime(key), curve.KeyGetTime(key + 1));
}

/// The way of a rotation from a key of its X channel to the next one, in quaternions relative to the first
/// key.
class KRotationSegment
{
public:
    /// False when the time lies outside the keys or within a jump. On a key, the way has no length. The node
    /// must have curves for X, Y and Z.
    bool Find(const KFCurveNode& node, KTime time, int* last);
    /// Gives the Bezier points of the way and returns the interpolation, 0 without points.
    unsigned GetPoints(KgeQuaternion (&points)[4], bool applyClamp) const;
    double GetFraction() const { return mFraction; }
    /// The rotation at the start, to which the points are relative.
    const KgeRMatrix& GetReference() const { return mReference; }

private:
    /// The point behind the start, or before the end.
    KgeQuaternion GetControlPoint(bool isStart, bool applyClamp) const;
    KgeQuaternion GetUserPoint(bool isStart) const;
    KgeQuaternion GetTCBSlope(bool isStart) const;
    /// False where an angle's slope lies far from those around its key: between quaternions, its parameter
    /// would mean a wild turn.
    bool GetAutoSlope(bool isStart, bool applyClamp, KgeQuaternion& slope) const;

    /// A channel's key at one of the four times; -1 where it has none. The keys of a jump may lie a tick
    /// apart, and those of other channels at either of them. The way arrives at the first key of a jump and
    /// goes on from the last.
    int FindKeyAt(int channel, int place) const
    {
        const KFCurve& curve = *mCurves[channel];
        const KTime time = mTimes[place];
        int key = curve.Locate(time).mKey;
        if (key + 1 < curve.KeyGetCount() && IsJump(time, curve.KeyGetTime(key + 1)))
            ++key;
        if (key < 0 || !IsJump(curve.KeyGetTime(key), time))
            return -1;
        while (place > 1 && BeginsJump(curve, key - 1))
            --key;
        while (place < 2 && BeginsJump(curve, key))
            ++key;
        return key;
    }
    /// Whether any channel jumps at one of the four times.
    bool HasJumpAt(int place) const
    {
        return std::ranges::any_of(mCurves, [&](const KFCurve* curve) {
            const KFCurvePosition position = curve->Locate(mTimes[place]);
            return BeginsJump(*curve, position.mKey) ||
                   (position.mExact && BeginsJump(*curve, position.mKey - 1));
        });
    }
    double GetAngle(int channel, int place) const
    {
        const int key = FindKeyAt(channel, place);
        return key < 0 ? mCurves[channel]->Evaluate(mTimes[place]) : mCurves[channel]->KeyGetValue(key);
    }
    int FindKey(int channel, bool isStart) const
    {
        return channel == 0 ? mKeys[isStart ? 0 : 1] : FindKeyAt(channel, isStart ? 1 : 2);
    }
    KgeQuaternion GetSlope(int from, double seconds) const
    {
        KgeQuaternion slope;
        for (int i = 0; i < 4; ++i)
            slope[i] = (mRotations[from + 1][i] - mRotations[from][i]) / (seconds > 0 ? seconds : 1);
        return slope;
    }
    KgeQuaternion GetOwnSlope() const { return GetSlope(1, GetSecondsBetween(mTimes[1], mTimes[2])); }
    /// Of the neighbouring segment.
    KgeQuaternion GetOtherSlope(bool isStart) const
    {
        return isStart ? GetSlope(0, GetSecondsBetween(mTimes[0], mTimes[1]))
                       : GetSlope(2, GetSecondsBetween(mTimes[2], mTimes[3]));
    }

    const KFCurve* mCurves[3];
    KQZRotationOrder mOrder;
    KgeRMatrix mReference;       // the rotation at the start
    KgeQuaternion mRotations[4]; // at the key before the segment, at its ends and at the key behind it
    KTime mTimes[4];
    int mKeys[2]; // of the X channel, at the ends
    bool mBesideJump[2];
    double mFraction;
};

bool KRotationSegment::Find(const KFCurveNode& node, KTime time, int* last)
{
    for (int i = 0; i < 3; ++i)
        mCurves[i] = node.Get(i)->FCurveGet();
    const KFCurve& x = *mCurves[0];
    double place = x.KeyFindAll(time, last);
    mKeys[0] = int(std::floor(place));
    mKeys[1] = int(std::ceil(place));
    mFraction = place - mKeys[0];
    if (mKeys[0] < 0 || mKeys[1] >= x.KeyGetCount())
        return false;

    mTimes[1] = x.KeyGetTime(mKeys[0]);
    mTimes[2] = x.KeyGetTime(mKeys[1]);
    if (mKeys[0] != mKeys[1] && BeginsJump(x, mKeys[0]))
        return false;
    mBesideJump[0] = HasJumpAt(1);
    mBesideJump[1] = HasJumpAt(2);
    const bool hasBefore = mKeys[0] > 0 && !mBesideJump[0];
    const bool hasAfter = mKeys[1] + 1 < x.KeyGetCount() && !mBesideJump[1];
    mTimes[0] = hasBefore ? x.KeyGetTime(mKeys[0] - 1) : mTimes[1] * 2 - mTimes[2];
    mTimes[3] = hasAfter ? x.KeyGetTime(mKeys[1] + 1) : mTimes[2] * 2 - mTimes[1];

    KgeRMatrix rotations[4];
    mOrder.SetOrder(node.GetRotationOrder());
    for (int i = 0; i < 4; ++i) {
        mOrder.V2M(rotations[i], KgeRVector(GetAngle(0, i), GetAngle(1, i), GetAngle(2, i)));
    }
    mReference = rotations[1];
    for (KgeRMatrix& rotation : rotations)
        KgeRMatrixDiv(rotation, mReference, rotation);
    // Where there is no further key, or a jump, the rotation goes on in the same way.
    if (!hasBefore)
        KgeRMatrixTranspose(rotations[0], rotations[2]);
    if (!hasAfter)
        KgeRMatrixMult(rotations[3], rotations[2], rotations[2]);
    for (int i = 0; i < 4; ++i)
        mRotations[i] = KgeQuaternion(rotations[i]);
    TurnTowards(mRotations[1], mRotations[0]);
    TurnTowards(mRotations[2], mRotations[1]);
    TurnTowards(mRotations[3], mRotations[2]);
    return true;
}

unsigned KRotationSegment::GetPoints(KgeQuaternion (&points)[4], bool applyClamp) const
{
    const KgeQuaternion &start = mRotations[1], &end = mRotations[2];
    unsigned interpolation = mCurves[0]->KeyGetInterpolation(mKeys[0]);
    switch (interpolation) {
    case eInterpolationConstant:
        points[1] = end;
        points[2] = start;
        break;
    case eInterpolationLinear:
        points[1] = Mix(start, end, 1.0 / 3);
        points[2] = Mix(start, end, 2.0 / 3);
        break;
    case eInterpolationCubic:
        points[1] = GetControlPoint(true, applyClamp);
        points[2] = GetControlPoint(false, applyClamp);
        break;
    default:
        return 0;
    }
    points[0] = start;
    points[3] = end;
    for (int i = 1; i < 4; ++i)
        TurnTowards(points[i], points[i - 1]);
    return interpolation;
}

KgeQuaternion KRotationSegment::GetControlPoint(bool isStart, bool applyClamp) const
{
    // A key that is not cubic has no mode: its bits mean another thing, and files don't hold them all.
    const KFCurveKey key = mCurves[0]->KeyGet(mKeys[isStart ? 0 : 1]);
    const unsigned mode = key.IsCubic() ? key.GetTangeantMode() : 0;
    KgeQuaternion slope;
    if (mode == eTangentTCB)
        slope = GetTCBSlope(isStart);
    else if (!(mode & eTangentAuto) || !GetAutoSlope(isStart, applyClamp, slope))
        return GetUserPoint(isStart);
    const double seconds = GetSecondsBetween(mTimes[1], mTimes[2]);
    KgeQuaternion point;
    for (int i = 0; i < 4; ++i)
        point[i] =
            isStart ? mRotations[1][i] + slope[i] * seconds / 3 : mRotations[2][i] - slope[i] * seconds / 3;
    return point;
}

KgeQuaternion KRotationSegment::GetUserPoint(bool isStart) const
{
    const KTime third = (mTimes[2] - mTimes[1]) / 3;
    KgeRVector angles;
    for (int i = 0; i < 3; ++i) {
        const int key = FindKey(i, isStart);
        if (key < 0)
            angles[i] = mCurves[i]->Evaluate(isStart ? mTimes[1] + third : mTimes[2] - third);
        else if (isStart)
            angles[i] = mCurves[i]->KeyGetRightBezierTangeant(key);
        else
            angles[i] = mCurves[i]->KeyGetLeftBezierTangeant(key);
    }
    KgeRMatrix rotation;
    mOrder.V2M(rotation, angles);
    KgeRMatrixDiv(rotation, mReference, rotation);
    return KgeQuaternion(rotation);
}

KgeQuaternion KRotationSegment::GetTCBSlope(bool isStart) const
{
    const KFCurve& x = *mCurves[0];
    const int key = mKeys[isStart ? 0 : 1];
    const KgeQuaternion other = GetOtherSlope(isStart), own = GetOwnSlope();
    const double tension = x.KeyGetDataFloat(key, eDataTCBTension);
    const double continuity = x.KeyGetDataFloat(key, eDataTCBContinuity);
    const double bias =
        isStart ? x.KeyGetDataFloat(key, eDataTCBBias) : -x.KeyGetDataFloat(key, eDataTCBBias);
    KgeQuaternion slope;
    for (int i = 0; i < 4; ++i)
        slope[i] = (1 - tension) / 2 *
                   ((1 - continuity) * (1 - bias) * own[i] + (1 + continuity) * (1 + bias) * other[i]);
    return slope;
}

bool KRotationSegment::GetAutoSlope(bool isStart, bool applyClamp, KgeQuaternion& slope) const
{
    const KFCurve& x = *mCurves[0];
    const int key = mKeys[isStart ? 0 : 1];
    double autos[4] = {};
    autos[0] = isStart ? x.KeyGetRightAuto(key, applyClamp) : x.KeyGetLeftAuto(key, applyClamp);
    for (int i = 1; i < 3; ++i) {
        const int ownKey = FindKey(i, isStart);
        if (isStart)
            autos[i] = ownKey > 0 ? mCurves[i]->KeyGetRightAuto(ownKey, applyClamp) : 0;
        else
            autos[i] = ownKey >= 0 && ownKey < mCurves[i]->KeyGetCount() - 1
                           ? mCurves[i]->KeyGetLeftAuto(ownKey, applyClamp)
                           : autos[0];
    }
    if (std::ranges::any_of(autos, [](double parameter) { return std::abs(parameter) > KFarSlopes::kFar; }))
        return false;
    // Beside a jump all parameters lead along the own segment: those that files tell as well as 0.
    if (mBesideJump[isStart ? 0 : 1])
        std::ranges::fill(autos, 0);
    autos[3] = (autos[0] + autos[1] + autos[2]) / 3;
    const KgeQuaternion other = GetOtherSlope(isStart), own = GetOwnSlope();
    for (int i = 0; i < 4; ++i) {
        if (isStart)
            KFCURVE_ComputeRightBezierFromAuto(slope[i], autos[i], other[i], own[i]);
        else
            KFCURVE_ComputeLeftBezierFromAuto(slope[i], autos[i], own[i], other[i]);
    }
    return true;
}

} // namespace

void CombineLayerValues(int layerType, int rotationOrder, double* values, const double* layer, int count)
{
    switch (layerType) {
    case KFCurveNode::eLayerUntyped:
    case KFCurveNode::eLayerAdditive:
        for (int i = 0; i < count; ++i)
            values[i] += layer[i];
        break;
    case KFCurveNode::eLayerMultiplicative:
        for (int i = 0; i < count; ++i)
            values[i] *= layer[i];
        break;
    case KFCurveNode::eLayerEuler: {
        // Limits act on angles: a layer that changes nothing leaves them as they are, and others change them
        // no more than they have to.
        if (layer[0] == 0 && layer[1] == 0 && layer[2] == 0)
            break;
        const KQZRotationOrder order(rotationOrder);
        KgeRMatrix rotation, layerRotation;
        order.V2M(rotation, values);
        order.V2M(layerRotation, layer);
        KgeRMatrixMult(rotation, rotation, layerRotation);
        KgeRVector angles;
        order.M2V(angles, rotation);
        KgeRVector sum;
        KgeVectorAdd(sum, values, layer);
        order.V2VRef(angles, KgeRVector(angles), sum);
        std::copy_n(&angles.x, 3, values);
        break;
    }
    case KFCurveNode::eLayerQuaternion:
        KgeQuaternionMult(values, KgeQuaternion(values), layer);
        break;
    }
}

// ---- Values

int KFCurveNode::GetValueCount() const
{
    int most = 0;
    for (const KFCurveNode* layer = this; layer; layer = layer->mLayer) {
        int count = layer->mCurve != nullptr;
        for (const KFCurveNode* child : layer->mChildren)
            count += std::max(child->GetValueCount(), 1);
        most = std::max(most, count);
    }
    return most;
}

int KFCurveNode::GetShownCount() const
{
    if (IsQuaternion())
        return 3;
    int count = mCurve != nullptr;
    for (const KFCurveNode* child : mChildren)
        count += std::max(child->GetShownCount(), 1);
    return count;
}

int KFCurveNode::GetUsedLayerType() const
{
    int channels = mLayerType == eLayerEuler ? 3 : mLayerType == eLayerQuaternion ? 4 : 0;
    bool isRotation = !mCurve && GetCount() == channels &&
                      std::all_of(mChildren.begin(), mChildren.end(),
                                  [](KFCurveNode* child) { return child->GetCount() == 0; });
    return channels == 0 || isRotation ? mLayerType : eLayerUntyped;
}

double* KFCurveNode::Evaluate(double* values, KTime time, int* last) const
{
    return ForEachValue(*this, values,
                        [&](const KFCurve& curve, double& value) { value = curve.Evaluate(time, last); });
}

KTime KFCurveNode::WarpTime(KTime time, bool candidate)
{
    // A warp that is under way already depends on itself.
    if (!mTimeWarp || mTimeWarp->mIsWarping || mTimeWarp->GetValueCount() == 0)
        return time;
    mTimeWarp->mIsWarping = true;
    KChannelValues values(*mTimeWarp);
    mTimeWarp->GeneralEvaluate(values, time, nullptr, candidate);
    mTimeWarp->mIsWarping = false;
    // Curves have floats, which may miss a key by so little that it would not count yet.
    constexpr double kPrecision = 1.2e-7;
    KTime warped = GetNearestTime(values[0]);
    const KTime latest = GetNearestTime(values[0] + kPrecision * std::abs(values[0]));
    ForEachCurve(*this, nullptr, true, [&](const KFCurve& curve) {
        if (const int key = curve.Locate(latest).mKey; key >= 0)
            warped = std::max(warped, curve.KeyGetTime(key));
    });
    return warped;
}

/// The count of the values that the total candidate keeps while it is evaluated; 0 when it has no room for
/// them.
int KFCurveNode::GetTotalCount() const
{
    bool isFull = std::none_of(mChildren.begin(), mChildren.end(),
                               [](KFCurveNode* child) { return IsEmptyChannel(*child); });
    int count = GetShownCount();
    return mLayerId != 0 || !isFull || count > 4 ? 0 : count;
}

double* KFCurveNode::GeneralEvaluate(double* values, KTime time, int* last, bool candidate)
{
    int ownLast = 0;
    last = last ? last : &ownLast;
    time = WarpTime(time, candidate);
    int totalCount = candidate ? GetTotalCount() : 0;
    if (totalCount > 0 && IsCandidate() && mCandidateTotalTime == time)
        return std::copy_n(mCandidateTotalValue, totalCount, values);

    double* first = values;
    if (mCurve)
        *values++ = candidate ? mCurve->CandidateEvaluate(time, last) : mCurve->Evaluate(time, last);

    if (IsQuaternion()) {
        KChannelValues rotation(*this);
        EvaluateChildren(rotation, time, last, candidate);
        CombineWithLayers(rotation, time, candidate);
        KgeQuaternionToEulerXYZ(values, rotation);
        values += 3;
    } else {
        double* channels = values;
        values = GetUsedLayerType() == eLayerEuler ? RotationNodeEvaluate(values, time, last, candidate)
                                                   : EvaluateChildren(values, time, last, candidate);
        CombineWithLayers(mCurve ? first : channels, time, candidate);
    }

    if (totalCount > 0) {
        mCandidateTotalMethod = eCandidateSet;
        mCandidateTotalTime = time;
        std::copy_n(first, totalCount, mCandidateTotalValue);
    }
    return values;
}

double* KFCurveNode::EvaluateChildren(double* values, KTime time, int* last, bool candidate)
{
    for (KFCurveNode* child : mChildren)
        values = std::max(values + 1, child->GeneralEvaluate(values, time, last, candidate));
    return values;
}

void KFCurveNode::CombineWithLayers(double* values, KTime time, bool candidate)
{
    if (!mLayer)
        return;
    KChannelValues layer(*mLayer);
    mLayer->GeneralEvaluate(layer, time, nullptr, candidate);
    // Where a node has a curve, layers act on that alone.
    int count = mCurve ? 1 : std::min(GetShownCount(), mLayer->GetShownCount());
    CombineLayerValues(GetUsedLayerType(), mRotationOrder, values, layer, count);
}

/// Whether the node is a rotation whose three angles have curves.
bool KFCurveNode::HasRotationCurves() const
{
    return GetUsedLayerType() == eLayerEuler &&
           std::all_of(mChildren.begin(), mChildren.end(),
                       [](KFCurveNode* child) { return child->FCurveGet(); });
}

double* KFCurveNode::RotationNodeEvaluate(double* values, KTime time, int* last, bool candidate)
{
    KRotationSegment segment;
    KgeQuaternion points[4];
    if (!mUseQuaternion || !HasRotationCurves() || !segment.Find(*this, time, last) ||
        segment.GetFraction() == 0 || segment.GetPoints(points, true) < eInterpolationLinear)
        return EvaluateChildren(values, time, last, candidate);

    // The quaternions are not made unit ones on the way; the matrix does not need that.
    for (int count = 3; count > 0; --count) {
        for (int i = 0; i < count; ++i)
            points[i] = Mix(points[i], points[i + 1], segment.GetFraction());
    }
    KgeRMatrix rotation(points[0]);
    KgeRMatrixMult(rotation, segment.GetReference(), rotation);
    KgeRVector angles;
    KQZRotationOrder(mRotationOrder).M2V(angles, rotation);
    for (int i = 0; i < 3; ++i) {
        values[i] = angles[i];
        if (!candidate)
            continue;
        Get(i)->FCurveGet()->CandidateClear();
        if (mLayerId == 0) {
            Get(i)->mCandidateTotalMethod = eCandidateSet;
            Get(i)->mCandidateTotalTime = time;
            Get(i)->mCandidateTotalValue[0] = angles[i];
        }
    }
    return values + 3;
}

void KFCurveNode::GetQuaternionInterpolationBezierPoints(KTime time, KgeQuaternion& q0, KgeQuaternion& q1,
                                                         KgeQuaternion& q2, KgeQuaternion& q3)
{
    KRotationSegment segment;
    KgeQuaternion points[4];
    if (!mUseQuaternion || !HasRotationCurves() || !segment.Find(*this, time, nullptr) ||
        !segment.GetPoints(points, false))
        return;
    KgeQuaternion reference(segment.GetReference());
    for (KgeQuaternion& point : points)
        KgeQuaternionMult(point, reference, point);
    q0 = points[0];
    q1 = points[1];
    q2 = points[2];
    q3 = points[3];
}

// ---- Single layers

double* KFCurveNode::EvaluateLayer(double* values, KTime time, int layerId, int* last, bool candidate)
{
    layerId = GetCorrectLayerID(layerId);
    KFCurveNode* layer = LayerGet(layerId);
    if (layer != this)
        return layer ? layer->EvaluateLayer(values, time, layerId, last, candidate) : values;
    if (mCurve)
        *values++ = candidate ? mCurve->CandidateEvaluate(time, last) : mCurve->Evaluate(time, last);
    if (GetUsedLayerType() == eLayerEuler)
        return RotationNodeEvaluate(values, time, last, candidate);
    for (KFCurveNode* child : mChildren)
        values = std::max(values + 1, child->EvaluateLayer(values, time, layerId, last, candidate));
    return values;
}

/// Calls the function with the own values of the layers whose ids the test picks.
template <class Test, class Function>
void KFCurveNode::ForLayers(KTime time, int* last, Test test, Function function)
{
    for (KFCurveNode* layer = this; layer; layer = layer->mLayer) {
        if (!test(layer->mLayerId))
            continue;
        KChannelValues values(*layer);
        layer->EvaluateLayer(values, time, layer->mLayerId, last, false);
        function(*layer, static_cast<double*>(values));
    }
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveAdd(double* values, KTime time, int layerId, int* last)
{
    ForLayers(
        time, last, [&](int id) { return id != layerId; },
        [&](const KFCurveNode& layer, const double* added) {
            for (int i = 0; i < std::min(GetValueCount(), layer.GetValueCount()); ++i)
                values[i] += added[i];
        });
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveMult(double* values, KTime time, int layerId, int* last)
{
    ForLayers(
        time, last, [&](int id) { return id != layerId; },
        [&](const KFCurveNode& layer, const double* factors) {
            for (int i = 0; i < std::min(GetValueCount(), layer.GetValueCount()); ++i)
                values[i] *= factors[i];
        });
}

template <class Test>
void KFCurveNode::MultiplyAngles(KgeRMatrix& rotation, KTime time, int* last, Test test)
{
    ForLayers(time, last, test, [&](const KFCurveNode& layer, const double* angles) {
        KgeRMatrix layerRotation;
        KQZRotationOrder(layer.mRotationOrder).V2M(layerRotation, angles);
        KgeRMatrixMult(rotation, rotation, layerRotation);
    });
}

template <class Test>
void KFCurveNode::MultiplyQuaternions(KgeQuaternion& rotation, KTime time, int* last, Test test)
{
    ForLayers(time, last, test, [&](const KFCurveNode&, const double* layerRotation) {
        KgeQuaternionMult(rotation, rotation, layerRotation);
    });
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                             int* last)
{
    MultiplyAngles(rotation, time, last, [&](int id) { return id < layerId; });
}

void KFCurveNode::EvaluateCurvesAfterLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                            int* last)
{
    MultiplyAngles(rotation, time, last, [&](int id) { return id > layerId; });
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                         int* last)
{
    MultiplyQuaternions(rotation, time, last, [&](int id) { return id < layerId; });
}

void KFCurveNode::EvaluateCurvesAfterLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                        int* last)
{
    MultiplyQuaternions(rotation, time, last, [&](int id) { return id > layerId; });
}

} // namespace nyxsdk_cm_infra
