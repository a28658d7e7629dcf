/*
 * Counts, finds, edits, copies and replaces the keys of the curves under a node. Queries and edits
 * largely hand a callback to ForEachCurve or ForEachValue and gather the result in captured
 * locals. Copying follows two layer chains ordered by mLayerId and makes the target's chain match
 * the source's. Replacement goes one of three ways, for quaternions, for angles or channel by
 * channel; the first two evaluate the node before its keys change, since their corrections depend
 * on the old motion.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace nyxsdk_cm_infra
{

namespace
{

/// The key at a time, or close to it by a part of the way to the next one; -1 for none.
int FindKey(const KFCurve& curve, KTime time, int* last, double tolerance)
{
    KFCurvePosition position = curve.Locate(time, last);
    if (position.mExact)
        return position.mKey;
    // A fraction of 0 without an exact hit would otherwise count as distance 0 and pass any
    // tolerance.
    if (tolerance <= 0 || position.mFraction == 0)
        return -1;
    // With a tolerance of 0.15, a time 0.9 of the way from key 4 to key 5 is 0.1 short of the
    // latter, so the result is 4 + 1 = 5.
    bool isNext = position.mFraction >= 0.5;
    double distance = isNext ? 1 - position.mFraction : position.mFraction;
    return distance <= tolerance ? position.mKey + isNext : -1;
}

} // namespace

// ---- Counting and finding

void KFCurveNode::KeyGetCount(int& curves, int& keys, int& fewest, int& most) const
{
    curves = keys = 0;
    // The extremes start swapped so that the first curve sets both. Without a curve they stay that
    // way, so look at curves before using them.
    fewest = INT_MAX;
    most = INT_MIN;
    ForEachCurve(*this, nullptr, false, [&](const KFCurve& curve) {
        int count = curve.KeyGetCount();
        ++curves;
        keys += count;
        fewest = std::min(fewest, count);
        most = std::max(most, count);
    });
}

int KFCurveNode::KeyGetCount(bool withLayers) const
{
    int count = 0;
    ForEachCurve(*this, nullptr, withLayers, [&](const KFCurve& curve) { count += curve.KeyGetCount(); });
    return count;
}

int KFCurveNode::KeyGetCountOnChild(int index) const
{
    int count = 0;
    for (const KFCurveNode* layer = this; layer; layer = layer->mLayer) {
        if (const KFCurveNode* child = layer->Get(index))
            count += child->KeyGetCount();
    }
    return count;
}

void KFCurveNode::GetCurveWithFirstKey(KFCurve*& curve, const bool* channels, bool withLayers) const
{
    ForEachCurve(*this, channels, withLayers, [&](KFCurve& other) {
        if (other.KeyGetCount() == 0)
            return;
        // curve is input as well as output: one with keys that the caller passes in stays unless
        // an earlier key turns up. On a tie the curve met first is kept. If no curve has keys, the
        // argument is left as it came, even null.
        if (!curve || curve->KeyGetCount() == 0 || other.KeyGetTime(0) < curve->KeyGetTime(0))
            curve = &other;
    });
}

void KFCurveNode::GetCurveWithLastKey(KFCurve*& curve, const bool* channels, bool withLayers) const
{
    auto lastTime = [](const KFCurve& curve) { return curve.KeyGetTime(curve.KeyGetCount() - 1); };
    ForEachCurve(*this, channels, withLayers, [&](KFCurve& other) {
        if (other.KeyGetCount() == 0)
            return;
        if (!curve || curve->KeyGetCount() == 0 || lastTime(other) > lastTime(*curve))
            curve = &other;
    });
}

KTime KFCurveNode::GetFirstKeyTime(const bool* channels, bool withLayers) const
{
    KFCurve* curve = nullptr;
    GetCurveWithFirstKey(curve, channels, withLayers);
    return curve ? curve->KeyGetTime(0) : KTime(KTIME_MINUS_INFINITY);
}

KTime KFCurveNode::GetLastKeyTime(const bool* channels, bool withLayers) const
{
    KFCurve* curve = nullptr;
    GetCurveWithLastKey(curve, channels, withLayers);
    // Without keys this gives plus infinity and GetFirstKeyTime minus infinity, whereas
    // GetTimeSpan then gives the opposite ends.
    return curve ? curve->KeyGetTime(curve->KeyGetCount() - 1) : KTime(KTIME_PLUS_INFINITY);
}

KTime KFCurveNode::GetPrevKeyTime(KTime time, const bool* channels) const
{
    KTime found = KTIME_MINUS_INFINITY;
    bool isFound = false;
    ForEachCurve(*this, channels, false, [&](const KFCurve& curve) {
        // A key at the time itself does not count. With keys at 10, 20 and 30 and a time of 20,
        // the first key not before it is 1, so the index is 0 and the curve offers 10.
        int index = curve.Locate(time).FirstNotBefore() - 1;
        if (index < 0)
            return;
        isFound = true;
        found = std::max(found, curve.KeyGetTime(index));
    });
    return isFound ? found : time;
}

KTime KFCurveNode::GetNextKeyTime(KTime time, const bool* channels, bool withLayers) const
{
    KTime found = KTIME_PLUS_INFINITY;
    bool isFound = false;
    for (const KFCurveNode* layer = this; layer; layer = withLayers ? layer->mLayer : nullptr) {
        ForEachCurve(*layer, channels, false, [&](const KFCurve& curve) {
            // On an exact hit mKey is the key at the time, so adding 1 moves past it. The smallest
            // of the times offered wins.
            int index = curve.Locate(time).mKey + 1;
            if (index >= curve.KeyGetCount())
                return;
            isFound = true;
            found = std::min(found, curve.KeyGetTime(index));
        });
    }
    return isFound ? found : time;
}

bool KFCurveNode::GetAnimationInterval(KTime& start, KTime& stop) const
{
    KTime first, last;
    GetTimeSpan(first, last);
    // GetTimeSpan leaves first above last when there is no key, and the arguments then stay
    // untouched. Otherwise the interval can only grow: 10 to 20 with keys from 5 to 15 becomes 5
    // to 20. The caller must therefore set both beforehand.
    if (first > last)
        return false;
    start = std::min(start, first);
    stop = std::max(stop, last);
    return true;
}

void KFCurveNode::GetTimeSpan(KTime& start, KTime& stop) const
{
    start = KTIME_PLUS_INFINITY;
    stop = KTIME_MINUS_INFINITY;
    ForEachCurve(*this, nullptr, true, [&](const KFCurve& curve) {
        if (int count = curve.KeyGetCount(); count > 0) {
            start = std::min(start, curve.KeyGetTime(0));
            stop = std::max(stop, curve.KeyGetTime(count - 1));
        }
    });
}

int KFCurveNode::IsKey(KTime& time, int* last, const bool* channels, double tolerance, double lowest,
                       double highest) const
{
    int curves = 0, keyed = 0;
    ForEachCurve(*this, channels, false, [&](const KFCurve& curve) {
        ++curves;
        int index = FindKey(curve, time, last, tolerance);
        keyed += index >= 0 && curve.KeyGetValue(index) >= lowest && curve.KeyGetValue(index) <= highest;
    });
    // 2 means that each visited curve has a key with a value in range, 1 that some have, 0 that
    // none has. Without any curve both counts are 0, which gives 2.
    return keyed == curves ? 2 : keyed > 0 ? 1 : 0;
}

bool KFCurveNode::LookLikeSampledData(KTime period) const
{
    bool isSampled = false;
    ForEachCurve(*this, nullptr, false, [&](const KFCurve& curve) {
        if (isSampled)
            return;
        KTime average, smallest, largest;
        curve.KeyGetPeriods(average, smallest, largest);
        // One longer gap would lift the average above the smallest period, so equality means
        // evenly spaced keys. A single such curve decides for the whole node.
        isSampled = average == smallest && smallest <= period && curve.NormalsSeemsToComeFromAPlot();
    });
    return isSampled;
}

// ---- Changing keys

double* KFCurveNode::KeyAdd(KTime time, const double* values)
{
    // The const is cast away because GetValue writes through the same walk; this callback takes
    // each value by copy and leaves the caller's array as it is.
    return ForEachValue(*this, const_cast<double*>(values), [&](KFCurve& curve, double value) {
        KFCurveModification modification(curve);
        int index = curve.KeyAdd(time);
        if (index >= 0)
            curve.KeySetValue(index, float(value));
    });
}

double* KFCurveNode::KeyAppend(KTime time, const double* values, bool continuousRotation)
{
    auto* place = const_cast<double*>(values);
    auto append = [&](KFCurve& curve, double value) { curve.KeyAppendFast(time, float(value)); };
    if (!continuousRotation || GetCount() != 3 || GetShownCount() != 3)
        return ForEachValue(*this, place, append);
    double angles[3];
    GetContinuousRotation(angles, values, time);
    ForEachValue(*this, angles, append);
    // The walk ran over the local angles, so its own result would point into that array; the
    // caller's pointer is moved by the three values instead.
    return place + 3;
}

bool KFCurveNode::DeleteKey(KTime& time, const bool* channels, double tolerance)
{
    bool isDeleted = false;
    ForEachCurve(*this, channels, false, [&](KFCurve& curve) {
        isDeleted |= curve.KeyRemove(FindKey(curve, time, nullptr, tolerance));
    });
    return isDeleted;
}

void KFCurveNode::Delete(KTime start, KTime stop)
{
    ForEachCurve(*this, nullptr, false, [&](KFCurve& curve) { curve.Delete(start, stop); });
}

double* KFCurveNode::GetValue(double* values) const
{
    return ForEachValue(*this, values, [](const KFCurve& curve, double& value) { value = curve.GetValue(); });
}

double* KFCurveNode::SetValue(const double* values)
{
    return ForEachValue(*this, const_cast<double*>(values),
                        [](KFCurve& curve, double value) { curve.SetValue(float(value)); });
}

// ---- Copies

void KFCurveNode::SingleLayerCopyFrom(KFCurveNode* source, bool transfer)
{
    if (source == this)
        return;
    CopyCandidates(*source);
    if (source->mCurve && transfer) {
        // With transfer the source gives its curve away and is left without one.
        FCurveReplace(source->FCurveSet(nullptr));
    } else if (source->mCurve) {
        if (!mCurve)
            mCurve = std::make_unique<KFCurve>();
        mCurve->CopyFrom(*source->mCurve);
    }
    // This has to come before the channels: a change to the quaternion type gives a target with
    // three channels a fourth, and one from there to Euler removes it. Only then does the loop
    // below reach all four channels of a quaternion source.
    SetLayerType(source->mLayerType, nullptr);
    for (int i = 0; i < std::min(GetCount(), source->GetCount()); ++i)
        Get(i)->CopyFrom(source->Get(i), transfer);
}

void KFCurveNode::CopyFrom(KFCurveNode* source, bool transfer)
{
    SingleLayerCopyFrom(source, transfer);
    LayerCopyFromRecursive(source, transfer);
}

void KFCurveNode::LayerCopyFromRecursive(KFCurveNode* source, bool transfer)
{
    if (source == this)
        return;
    KFCurveNode* node = this;
    // Both chains have rising ids, so one pass lines them up. With layers 1 and 3 here and 2 and 3
    // in the source, 1 is deleted, 2 inserted, and 3 kept and overwritten.
    for (KFCurveNode* layer = source->mLayer; layer; layer = layer->mLayer) {
        while (node->mLayer && node->mLayer->mLayerId < layer->mLayerId)
            node->DeleteLayer();
        bool exists = node->mLayer && node->mLayer->mLayerId == layer->mLayerId;
        // A node that is not multi-layer refuses the new layer; copying then ends, and layers not
        // reached yet stay as they are.
        if (!exists && !node->InsertLayer(layer->mLayerId))
            return;
        node = node->mLayer;
        node->SingleLayerCopyFrom(layer, transfer);
    }
    while (node->mLayer)
        node->DeleteLayer();
}

KFCurveNode* KFCurveNode::SingleLayerCopy(KTime start, KTime stop) const
{
    auto* copy = new KFCurveNode(GetName(), GetTimeWarpName(), GetDataType(), mLayerType, mLayerId);
    copy->CopyCandidates(*this);
    copy->mUseQuaternion = mUseQuaternion;
    copy->mRotationOrder = mRotationOrder;
    if (mCurve)
        copy->mCurve.reset(mCurve->Copy(start, stop));
    for (const KFCurveNode* child : mChildren)
        copy->Add(child->Copy(start, stop));
    return copy;
}

KFCurveNode* KFCurveNode::Copy(KTime start, KTime stop) const
{
    KFCurveNode* copy = SingleLayerCopy(start, stop);
    // start and stop limit only the base copied above; the layers are copied without a span. The
    // cast is needed because a source can also give its curves away, which transfer = false rules
    // out here.
    copy->LayerCopyFromRecursive(const_cast<KFCurveNode*>(this), false);
    if (copy->mLayer)
        copy->mLayer->mFlags = mLayer->mFlags;
    return copy;
}

// ---- Replacement

void KFCurveNode::Replace(KFCurveNode* source, KTime start, KTime stop, bool exactSpan, bool keysAtBounds,
                          KTime offset)
{
    bool isAlike = GetCount() == source->GetCount();
    if (GetUsedLayerType() == eLayerQuaternion) {
        // The lengths of this node's own quaternions at both ends of the target span are passed on
        // as scales, so they must be measured before the keys change. Channel values 0, 0, 0, 2
        // give a length of 2.
        KChannelValues first(*this), last(*this);
        Evaluate(first, AddTimes(start, offset));
        Evaluate(last, AddTimes(stop, offset));
        auto length = [](const double* q) {
            return std::sqrt(q[0] * q[0] + q[1] * q[1] + q[2] * q[2] + q[3] * q[3]);
        };
        if (isAlike)
            ReplaceForQuaternion(source, start, stop, length(first), length(last), exactSpan, keysAtBounds,
                                 offset);
        return;
    }
    if (HasRotationCurves() && source->HasRotationCurves()) {
        ReplaceAngles(source, start, stop, exactSpan, keysAtBounds, offset);
        return;
    }
    if (mCurve && source->mCurve)
        mCurve->Replace(source->mCurve.get(), start, stop, exactSpan, keysAtBounds, offset);
    for (int i = 0; isAlike && i < GetCount(); ++i)
        Get(i)->Replace(source->Get(i), start, stop, exactSpan, keysAtBounds, offset);
}

/// Turns the new angles, and those after them, so that the rotation goes on without a jump.
void KFCurveNode::ReplaceAngles(KFCurveNode* source, KTime start, KTime stop, bool exactSpan,
                                bool keysAtBounds, KTime offset)
{
    // start and stop are times in the source; shifted by offset they are times in this node.
    KTime first = AddTimes(start, offset), last = AddTimes(stop, offset);
    bool hasKeyBefore = false;
    // An index above 0 means that a key lies before the span. Without one there is no motion to
    // continue, so inSpan stays 0 and the new angles go in unturned.
    for (int i = 0; i < 3; ++i)
        hasKeyBefore = hasKeyBefore || Get(i)->FCurveGet()->KeyFind(first) > 0;

    KChannelValues before(*this), after(*this), newFirst(*source), newLast(*source);
    Evaluate(before, first);
    Evaluate(after, last);
    source->Evaluate(newFirst, start);
    source->Evaluate(newLast, stop);
    const int middle = KgeRotationAxes(mRotationOrder)[1];
    double inSpan[3] = {}, behind[3];
    bool mirrorsInSpan = hasKeyBefore && GetContinuousOffset(inSpan, newFirst, before);
    // newLast becomes the corrected end of the new span, so that the keys behind it are joined to
    // what will stand there. A mirrored middle angle of 30 with an inSpan of 180 becomes 180 - 30
    // = 150.
    for (int i = 0; i < 3; ++i)
        newLast[i] = inSpan[i] + (i == middle && mirrorsInSpan ? -newLast[i] : newLast[i]);
    bool mirrorsBehind = GetContinuousOffset(behind, after, newLast);

    for (int i = 0; i < 3; ++i)
        Get(i)->FCurveGet()->ReplaceForEulerXYZ(
            source->Get(i)->FCurveGet(), start, stop, float(inSpan[i]), float(behind[i]),
            i == middle && mirrorsInSpan, i == middle && mirrorsBehind, exactSpan, keysAtBounds, offset);
}

void KFCurveNode::ReplaceForQuaternion(KFCurveNode* source, KTime start, KTime stop, double scaleStart,
                                       double scaleStop, bool exactSpan, bool keysAtBounds, KTime offset)
{
    for (int i = 0; i < std::min({4, GetCount(), source->GetCount()}); ++i) {
        KFCurve *curve = Get(i)->FCurveGet(), *newCurve = source->Get(i)->FCurveGet();
        if (curve && newCurve)
            curve->ReplaceForQuaternion(newCurve, start, stop, float(scaleStart), float(scaleStop), exactSpan,
                                        keysAtBounds, offset);
    }
}

bool KFCurveNode::GetContinuousOffset(double offset[3], const double values[3],
                                      const double reference[3]) const
{
    KgeRVector closest;
    // Only the flag is used, not closest: the curves need an offset that suits a whole run of
    // keys, not one corrected value.
    bool isFlipped = KQZRotationOrder(mRotationOrder).V2VRef(closest, values, reference);
    const int middle = KgeRotationAxes(mRotationOrder)[1];
    for (int i = 0; i < 3; ++i) {
        // The same rotation can be written with the outer angles turned by 180 and the middle one
        // taken from 180. The middle offset is therefore to be added to the negated angle, as
        // ReplaceAngles does when this returns true.
        double used = !isFlipped ? values[i] : i == middle ? 180 - values[i] : values[i] + 180;
        double whole;
        // modf cuts toward zero, so part keeps the sign of the difference. For a reference of 350
        // and a value of 10, 340 / 360 gives whole 0 and part 0.94; past half, whole becomes 1,
        // and the offset 360 leads to 370, only 20 away from the reference.
        double part = std::modf((reference[i] - used) / 360, &whole);
        // Half a turn, but for rounding, is not worth another one.
        constexpr double kHalf = 0.5000000000000002;
        whole += part > kHalf ? 1 : part < -kHalf ? -1 : 0;
        offset[i] = whole * 360 + (isFlipped ? 180 : 0);
    }
    return isFlipped;
}

void KFCurveNode::GetContinuousRotation(double result[3], const double values[3], KTime time) const
{
    KgeRVector angles(values);
    if (!mCurve && GetCount() == 3) {
        KChannelValues reference(*this);
        // The pose at the previous key is the reference, so the angles stay close from key to key.
        // Without an earlier key GetPrevKeyTime returns time itself, and the pose there is used.
        Evaluate(reference, GetPrevKeyTime(time));
        KQZRotationOrder(mRotationOrder).V2VRef(angles, KgeRVector(values), KgeRVector(reference));
    }
    std::copy_n(&angles.x, 3, result);
}

} // namespace nyxsdk_cm_infra
