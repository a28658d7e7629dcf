/*
 * Keeps the layers of a node as a singly linked chain through mLayer, in which lookups rely on
 * rising mLayerId. FindPlaceForLayer yields the node in front of an id, and inserting or unlinking
 * then acts on that node's successor. Changes to the chain or to a type raise the edit stamp or
 * send an event to mObjectLayer. The type also governs the channel count and the neutral values of
 * a layer.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/data_type.h"

#include <algorithm>
#include <utility>

namespace nyxsdk_cm_infra
{

/// The last node of the chain, from this one on, whose successor is missing or has at least the id.
KFCurveNode* KFCurveNode::FindPlaceForLayer(int id)
{
    // In a chain 0, 1, 3 both id 2 and id 3 lead to node 1, so callers still have to compare the
    // successor's id.
    KFCurveNode* node = this;
    while (node->mLayer && node->mLayer->mLayerId < id)
        node = node->mLayer;
    return node;
}

/// Makes a layer that changes nothing right behind this node.
KFCurveNode* KFCurveNode::InsertLayer(int id)
{
    if (!IsMultiLayer())
        return nullptr;
    KFCurveNode* layer = CloneTemplate(false, false, true, id);
    // The id is not checked against the neighbours; the caller must pick the right node, or the
    // chain loses its order.
    layer->mLayer = std::exchange(mLayer, layer);

    auto adopt = [](KFCurve* curve, const KFCurve* original, double value) {
        if (!curve || !original)
            return;
        curve->SetValue(float(value));
        curve->SetColor(original->GetColor());
    };
    // Neutral is a factor of 1 for multiplicative layers and 0 for others, except that a
    // quaternion gets 0, 0, 0, 1.
    double neutral = mLayerType == eLayerMultiplicative ? 1 : 0;
    adopt(layer->FCurveGet(), FCurveGet(), neutral);
    for (int i = 0; i < GetCount(); ++i)
        adopt(layer->Get(i)->FCurveGet(), Get(i)->FCurveGet(),
              mLayerType == eLayerQuaternion && i == 3 ? 1 : neutral);
    mObjectLayer->CallbackAddEvent(eLayersChanged);
    return layer;
}

/// Takes the layer right behind this node out of the chain.
KFCurveNode* KFCurveNode::UnlinkLayer()
{
    // There must be a successor, as it is used without a test. Its own link is cleared, so it no
    // longer leads to the rest of the chain.
    KFCurveNode* layer = mLayer;
    mLayer = std::exchange(layer->mLayer, nullptr);
    RaiseEditStamp();
    return layer;
}

/// Deletes the layer right behind this node, and no other.
void KFCurveNode::DeleteLayer()
{
    delete UnlinkLayer();
    mObjectLayer->CallbackAddEvent(eLayersChanged);
}

void KFCurveNode::LayerSet(KFCurveNode* node, bool destroyOld)
{
    if (node == mLayer)
        return;
    // If this node stood in the new chain, linking it would close a ring and walks along the
    // layers would not end. The call then changes nothing.
    for (KFCurveNode* next = node; next; next = next->mLayer) {
        if (next == this)
            return;
    }
    // The node may stand further down the old chain.
    while (destroyOld && mLayer && mLayer != node)
        delete UnlinkLayer();
    mLayer = node;
    mObjectLayer->CallbackAddEvent(eLayersChanged);
}

KFCurveNode* KFCurveNode::LayerGet(int id)
{
    // The search includes this node but none in front of it.
    KFCurveNode* node = this;
    while (node && node->mLayerId < id)
        node = node->mLayer;
    return node && node->mLayerId == id ? node : nullptr;
}

KFCurveNode* KFCurveNode::GetLayerNode(int id) { return LayerGet(GetCorrectLayerID(id)); }

KFCurveNode* KFCurveNode::GetCorrectLayer(int id, bool create)
{
    KFCurveNode* node = GetLayerNode(id);
    if (node || !create)
        return node;
    // Nothing is created for an id not above this node's own or on a node that is not multi-layer,
    // so the result can still be null.
    CreateLayerAt(id);
    return GetLayerNode(id);
}

KFCurveNode* KFCurveNode::GetPreviousLayer(int id) { return id == 0 ? nullptr : FindPlaceForLayer(id); }

void KFCurveNode::CreateLayerAt(int id)
{
    if (id > mLayerId && !LayerGet(id))
        FindPlaceForLayer(id)->InsertLayer(id);
}

KFCurveNode* KFCurveNode::RemoveLayer(int id, bool destroy)
{
    KFCurveNode* place = FindPlaceForLayer(id);
    if (id == 0 || !place->mLayer || place->mLayer->mLayerId != id)
        return nullptr;
    // Without destroy the unlinked layer passes to the caller. Null comes back both for a deleted
    // layer and for one not found.
    KFCurveNode* layer = place->UnlinkLayer();
    layer->mObjectLayer = this;
    if (!destroy)
        return layer;
    delete layer;
    return nullptr;
}

KFCurveNode* KFCurveNode::InsertOrCopyLayer(int id, KFCurveNode* source)
{
    CreateLayerAt(id);
    KFCurveNode* layer = LayerGet(id);
    if (layer)
        layer->SingleLayerCopyFrom(source, false);
    return layer;
}

void KFCurveNode::SetMultiLayer(bool on)
{
    SetFlag(eMultiLayer, on);
    for (KFCurveNode* child : mChildren)
        child->SetMultiLayer(on);
}

void KFCurveNode::SetLayerType(int type, KFCurveNode* objectLayer)
{
    if (type == mLayerType)
        return;
    // Only a real change of type gets here, so a repeated call adds no second W channel.
    if (type == eLayerQuaternion && GetCount() == 3) {
        auto* channel = new KFCurveNode("W", "W", KDataTypeNumber::DataType, eLayerUntyped, mLayerId);
        channel->mCurve = std::make_unique<KFCurve>();
        if (objectLayer)
            channel->mObjectLayer = objectLayer;
        Add(channel);
    } else if (type == eLayerEuler && mLayerType == eLayerQuaternion && GetCount() == 4) {
        Delete(3);
    }
    mLayerType = type;
    RaiseEditStamp();
}

void KFCurveNode::GetZeroValues(double* values) const
{
    if (mLayerType < eLayerUntyped || mLayerType > eLayerQuaternion)
        return;
    // A node without channels but with a curve takes one value; values must have room for the
    // larger count.
    int count = std::max(GetCount(), int(mCurve != nullptr));
    std::fill_n(values, count, mLayerType == eLayerMultiplicative ? 1 : 0);
    if (mLayerType == eLayerQuaternion && count > 3)
        values[3] = 1;
}

void KFCurveNode::SetRotationOrder(int order)
{
    for (KFCurveNode* layer = this; layer; layer = layer->mLayer)
        layer->mRotationOrder = order;
    RaiseEditStamp();
}

void KFCurveNode::SetUseQuaternion(bool use)
{
    for (KFCurveNode* layer = this; layer; layer = layer->mLayer)
        layer->mUseQuaternion = use;
    mObjectLayer->CandidateClear(0, true);
    mObjectLayer->CallbackAddEvent(eLayersChanged);
}

} // namespace nyxsdk_cm_infra
