#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <algorithm>

// Values that a host proposes for a channel before it keys them. They show in evaluations at their time,
// wait in the node until a layer takes them, and become keys there.

namespace nyxsdk_cm_infra
{

void KFCurveNode::CopyCandidates(const KFCurveNode& other)
{
    mCandidateSpecificMethod = other.mCandidateSpecificMethod;
    mCandidateTotalMethod = other.mCandidateTotalMethod;
    std::copy_n(other.mCandidateTotalValue, 4, mCandidateTotalValue);
    SetCandidateTotalTime(other.mCandidateTotalTime);
}

void KFCurveNode::SetCandidateTotalValue(const double* values)
{
    std::copy_n(values, 4, mCandidateTotalValue);
    RaiseEditStamp();
}

void KFCurveNode::CandidateGetTotalCandidate(double* values, KTime& time) const
{
    std::copy_n(mCandidateTotalValue, 4, values);
    time = mCandidateTotalTime;
}

// ---- Proposing values

double* KFCurveNode::CandidateSet(KTime time, const double* proposed, int layerId, int)
{
    auto* values = const_cast<double*>(proposed);
    if (mLayerId != 0)
        return values;
    time = WarpTime(time, true);
    layerId = GetCorrectLayerID(layerId);
    int count = GetShownCount();
    mCandidateSpecificMethod = mCandidateTotalMethod = eCandidateSet;
    SetCandidateTotalTime(time);
    std::copy_n(values, std::min(count, 4), mCandidateTotalValue);

    // The angles of a quaternion node stand for its four channels.
    KChannelValues total(*this);
    if (IsQuaternion())
        KgeEulerXYZToQuaternion(total, values);
    else
        std::copy_n(values, count, static_cast<double*>(total));
    SetValuesWithoutKeys(time, total, layerId);

    if (IsQuaternion()) {
        for (int i = 0; i < 4; ++i)
            Get(i)->CandidateSet(time, total + i);
        return values + 3;
    }
    if (mCurve)
        ++values;
    for (KFCurveNode* child : mChildren)
        values = std::max(values + 1, child->CandidateSet(time, values));
    return values;
}

/// Curves without keys show the value that they have then: there, a proposal goes into a layer at once.
void KFCurveNode::SetValuesWithoutKeys(KTime time, const double* values, int layerId)
{
    auto hasKeys = [&](int channel) {
        return channel < 0 ? KeyGetCount(true) > 0 : KeyGetCountOnChild(channel) > 0;
    };
    bool setsOwn = mCurve && !mParent && !hasKeys(-1);
    bool setsAny = setsOwn;
    for (int i = 0; i < GetCount(); ++i)
        setsAny = setsAny || !hasKeys(i);
    if (!setsAny)
        return;

    KChannelValues layerValues(*this);
    ComputeCandidateForLayer(layerValues, values, time, layerId);
    KFCurveNode* layer = GetCorrectLayer(layerId, true);
    auto set = [](KFCurve* curve, double value) {
        if (!curve)
            return;
        curve->SetValue(float(value));
        curve->CandidateClear();
    };
    double* value = layerValues;
    if (mCurve) {
        if (setsOwn && layer)
            set(layer->FCurveGet(), *value);
        ++value;
    }
    for (int i = 0; i < GetCount(); ++i) {
        if (layer && layer->Get(i) && !hasKeys(i))
            set(layer->Get(i)->FCurveGet(), *value);
        value += std::max(Get(i)->GetValueCount(), 1);
    }
}

double* KFCurveNode::CandidateSetSpecificLayer(KTime time, const double* values, int layerId)
{
    return SetLayerCandidate(WarpTime(time, true), values, GetCorrectLayerID(layerId));
}

/// Takes the time as it is at this node.
double* KFCurveNode::SetLayerCandidate(KTime time, const double* proposed, int layerId)
{
    auto* values = const_cast<double*>(proposed);
    mCandidateSpecificMethod = mCandidateTotalMethod = eCandidateNone;
    RaiseEditStamp();
    if (mLayerId != layerId) {
        CreateLayerAt(layerId);
        KFCurveNode* layer = LayerGet(layerId);
        return layer ? layer->CandidateSetSpecificLayer(time, values, layerId) : values;
    }
    if (mCurve) {
        mCurve->CandidateSet(time, *values);
        if (mCurve->KeyGetCount() == 0)
            mCurve->SetValue(float(*values));
        ++values;
    }
    for (KFCurveNode* child : mChildren)
        values = std::max(values + 1, child->CandidateSetSpecificLayer(time, values, layerId));
    return values;
}

// ---- Reading proposals

bool KFCurveNode::HasProposalAt(KTime time)
{
    return IsProposed() && WarpTime(time, false) == mCandidateTotalTime;
}

double* KFCurveNode::CandidateGet(double* values, int) const
{
    if (!IsCandidate())
        return values;
    return std::copy_n(mCandidateTotalValue, std::min(GetShownCount(), 4), values);
}

double* KFCurveNode::CandidateGetWithTime(double* values, KTime& time) const
{
    return ForEachValue(*this, values, [&](const KFCurve& curve, double& value) {
        value = curve.CandidateGet();
        time = curve.CandidateGetTime();
    });
}

double* KFCurveNode::CandidateGetSpecificLayer(double* values, KTime& time, int layerId)
{
    layerId = GetCorrectLayerID(layerId);
    KFCurveNode* layer = LayerGet(layerId);
    if (!layer && IsCandidate() && mCandidateSpecificMethod == eCandidateSet) {
        time = mCandidateTotalTime;
        ComputeCandidateForLayer(values, GetTotalCandidate(), time, layerId);
        return values + GetValueCount();
    }
    if (!layer) {
        GetZeroValues(values);
        return nullptr;
    }
    FromTotalCandidateToSpecificCandidate(layerId);
    return layer->CandidateGetWithTime(values, time);
}

/// Gives the waiting proposal to a layer.
void KFCurveNode::FromTotalCandidateToSpecificCandidate(int layerId)
{
    if (mLayerId != 0 || !IsCandidate() || mCandidateSpecificMethod != eCandidateSet)
        return;
    KChannelValues values(*this);
    ComputeCandidateForLayer(values, GetTotalCandidate(), mCandidateTotalTime, layerId);
    SetLayerCandidate(mCandidateTotalTime, values, layerId);
    mCandidateSpecificMethod = eCandidateDistributed;
    mCandidateTotalMethod = eCandidateSet;
}

/// The total candidate in the form in which layers are combined.
KChannelValues KFCurveNode::GetTotalCandidate() const
{
    KChannelValues values(*this);
    if (IsQuaternion())
        KgeEulerXYZToQuaternion(values, mCandidateTotalValue);
    else
        GatherTotalCandidate(values);
    return values;
}

/// A node has room for four values; where there are more, its children have them.
double* KFCurveNode::GatherTotalCandidate(double* values) const
{
    if (int count = GetShownCount(); count <= 4)
        return std::copy_n(mCandidateTotalValue, count, values);
    if (mCurve)
        *values++ = mCandidateTotalValue[0];
    for (const KFCurveNode* child : mChildren)
        values = std::max(values + 1, child->GatherTotalCandidate(values));
    return values;
}

void KFCurveNode::ComputeCandidateForLayer(double* result, const double* total, KTime time, int layerId,
                                           int* last)
{
    int count = GetValueCount();
    KChannelValues others(*this); // begins with the values that change nothing
    switch (GetUsedLayerType()) {
    case eLayerUntyped:
    case eLayerAdditive:
        EvaluateCurvesExceptLayerRecursiveAdd(others, time, layerId, last);
        for (int i = 0; i < count; ++i)
            result[i] = total[i] - others[i];
        break;
    case eLayerMultiplicative:
        EvaluateCurvesExceptLayerRecursiveMult(others, time, layerId, last);
        for (int i = 0; i < count; ++i)
            result[i] = others[i] == 0 ? 1 : total[i] / others[i];
        break;
    case eLayerEuler: {
        KgeRMatrix before, after, rotation;
        EvaluateCurvesBeforeLayerRecursiveEulerXYZ(before, time, layerId, last);
        EvaluateCurvesAfterLayerRecursiveEulerXYZ(after, time, layerId, last);
        KQZRotationOrder order(mRotationOrder);
        order.V2M(rotation, total);
        // The total is after x layer x before.
        KgeRMatrixTranspose(after, after);
        KgeRMatrixMult(rotation, rotation, after);
        KgeRMatrixDiv(rotation, before, rotation);
        KgeRVector angles;
        order.M2V(angles, rotation);
        std::copy_n(&angles.x, 3, result);
        break;
    }
    case eLayerQuaternion: {
        // The total is before x layer x after.
        KgeQuaternion rotation(total), before, after;
        Evaluate(others, time, last);
        if (KgeQuaternionDot(rotation, others) < 0)
            KgeQuaternionScale(rotation, rotation, -1);
        EvaluateCurvesBeforeLayerRecursiveQuat(before, time, layerId, last);
        EvaluateCurvesAfterLayerRecursiveQuat(after, time, layerId, last);
        KgeQuaternionMult(rotation, KgeQuaternion(-before.x, -before.y, -before.z, before.w), rotation);
        KgeQuaternionMult(rotation, rotation, KgeQuaternion(-after.x, -after.y, -after.z, after.w));
        std::copy_n(static_cast<double*>(rotation), 4, result);
        break;
    }
    default:
        std::copy_n(total, count, result);
    }
}

// ---- Keys

bool KFCurveNode::CandidateKey(int* last, int layerId, const bool* channels, bool neutralKey,
                               int interpolation, int tangentMode, int continuity, bool tangentOverride,
                               KTime time, double tolerance)
{
    layerId = GetCorrectLayerID(layerId);
    bool isProposed = IsProposed();
    if (time != KTIME_PLUS_INFINITY)
        time = WarpTime(time, true);
    else if (IsCandidate())
        time = mCandidateTotalTime; // is that of this node already

    if (time != KTIME_PLUS_INFINITY) {
        KChannelValues values(*this);
        if (!neutralKey && isProposed)
            ComputeCandidateForLayer(values, GetTotalCandidate(), time, layerId, last);
        else if (!neutralKey)
            EvaluateLayer(values, time, layerId, last, true);

        // A rotation has many angles: those that are closest to the curve make no turns between the keys.
        if (isProposed && GetUsedLayerType() == eLayerEuler && LayerGet(layerId)) {
            KChannelValues current(*this);
            EvaluateLayer(current, time, layerId, nullptr, false);
            KgeRVector angles;
            KQZRotationOrder(mRotationOrder).V2VRef(angles, KgeRVector(values), KgeRVector(current));
            std::copy_n(&angles.x, 3, static_cast<double*>(values));
        }
        SetLayerCandidate(time, values, layerId);
        // Each curve has the time at which it is keyed.
        CandidateKeySpecificLayer(last, layerId, channels, interpolation, tangentMode, continuity,
                                  tangentOverride, KTIME_PLUS_INFINITY, tolerance);
    }
    return mObjectLayer->CandidateClear(0, true);
}

bool KFCurveNode::CandidateKeySpecificLayer(int* last, int layerId, const bool* channels, int interpolation,
                                            int tangentMode, int continuity, bool tangentOverride, KTime time,
                                            double tolerance)
{
    KFCurveNode* layer = GetLayerNode(layerId);
    if (!layer)
        return true;
    ForEachCurve(*layer, channels, false, [&](KFCurve& curve) {
        curve.CandidateKey(last, interpolation, tangentMode, continuity, tangentOverride, time, tolerance);
    });
    return true;
}

bool KFCurveNode::CandidateClear(int layerId, bool withLayers)
{
    KFCurveNode* layer = GetLayerNode(layerId);
    if (!layer)
        return true;
    if (layer->mCurve)
        layer->mCurve->CandidateClear();
    layer->SetCandidateTotalTime(KTIME_PLUS_INFINITY);
    layer->mCandidateSpecificMethod = layer->mCandidateTotalMethod = eCandidateNone;
    for (KFCurveNode* child : layer->mChildren)
        child->CandidateClear(layerId, withLayers);
    if (withLayers)
        layer->CandidateClearSubLayers();
    return true;
}

void KFCurveNode::CandidateClearSubLayers()
{
    for (KFCurveNode* layer = mLayer; layer; layer = layer->mLayer)
        layer->CandidateClear(layer->mLayerId, false);
}

// ---- States

void KFCurveNode::GetCandidateState(KFCurveNodeCandidateState& state) const
{
    state = KFCurveNodeCandidateState();
    GetOwnCandidateState(state);
    for (const KFCurveNode* layer = mLayer; layer; layer = layer->mLayer)
        layer->GetOwnCandidateState(state.mLayers.emplace_back());
}

void KFCurveNode::GetOwnCandidateState(KFCurveNodeCandidateState& state) const
{
    state.mLayerId = mLayerId;
    state.mSpecificMethod = mCandidateSpecificMethod;
    state.mTotalMethod = mCandidateTotalMethod;
    std::copy_n(mCandidateTotalValue, 4, state.mTotalValue);
    state.mTotalTime = mCandidateTotalTime;
    if (mCurve) {
        state.mCurveTime = mCurve->CandidateGetTime();
        state.mCurveCandidate = mCurve->CandidateGet();
        state.mCurveValue = mCurve->GetValue();
    }
    for (const KFCurveNode* child : mChildren)
        child->GetCandidateState(state.mChildren.emplace_back());
}

void KFCurveNode::SetCandidateState(const KFCurveNodeCandidateState& state, bool removeLayers)
{
    auto knows = [&](const KFCurveNode* layer) {
        return std::any_of(
            state.mLayers.begin(), state.mLayers.end(),
            [&](const KFCurveNodeCandidateState& known) { return known.mLayerId == layer->mLayerId; });
    };
    for (KFCurveNode* node = this; removeLayers && mLayerId == 0 && node->mLayer;) {
        if (knows(node->mLayer))
            node = node->mLayer;
        else
            delete node->UnlinkLayer();
    }

    SetOwnCandidateState(state);
    KFCurveNode* layer = mLayer;
    for (const KFCurveNodeCandidateState& layerState : state.mLayers) {
        if (!layer)
            break;
        layer->SetOwnCandidateState(layerState);
        layer = layer->mLayer;
    }
}

void KFCurveNode::SetOwnCandidateState(const KFCurveNodeCandidateState& state)
{
    mCandidateSpecificMethod = state.mSpecificMethod;
    mCandidateTotalMethod = state.mTotalMethod;
    std::copy_n(state.mTotalValue, 4, mCandidateTotalValue);
    SetCandidateTotalTime(state.mTotalTime);
    if (mCurve) {
        mCurve->SetValue(float(state.mCurveValue));
        mCurve->CandidateSet(state.mCurveTime, state.mCurveCandidate);
    }
    for (int i = 0; i < std::min(GetCount(), int(state.mChildren.size())); ++i)
        Get(i)->SetCandidateState(state.mChildren[size_t(i)], false);
}

} // namespace nyxsdk_cm_infra
