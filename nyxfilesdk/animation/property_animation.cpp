/*
 * Finds, creates and evaluates the curves that animate a property, which live in two separate
 * places. The takes of the property's object hold trees of KFCurveNode channels, while animation
 * layers hold KNyxAnimCurveNode objects that are connected into the property. On both sides the
 * getters look first, and create something only if nothing is found and the caller asks for it.
 * Evaluate uses the take side alone and writes the channel's values at one time into the property;
 * UpdateChannelFromProperties goes the other way.
 */
#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/evaluation_info.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/documents/document.h"

namespace nyxsdk_cm_infra
{

// ---- Takes

KFCurveNode* KNyxProperty::CreateKFCurveNode(const char* takeName)
{
    auto* container = KNyxCast<KNyxTakeNodeContainer>(GetNyxObject());
    // Without a take name, the one that the scene gives is used. If there is none either, nothing
    // is created.
    const char* name = container && !takeName ? container->GetSceneTakeName() : takeName;
    if (!container || !name)
        return nullptr;
    if (!container->FindTakeNode(name)) {
        container->CreateTakeNode(name);
        // An object falls back on its default take while it lacks that of its scene or library. Its new keys
        // are to show.
        const KNyxDocument* document = container->GetDocument();
        const char* current = container->GetSceneTakeName();
        if (!current && document)
            current = document->GetCurrentTakeName();
        // Index 0 is the default take. The switch is made only from there, so an object that
        // already uses another take keeps it.
        if (container->GetCurrentTakeNodeIndex() == 0 && KString::ViewOf(name) == KString::ViewOf(current))
            container->SetCurrentTakeNode(name);
    }
    container->CreateKFCurveNodeProperty(this, name);
    // False ends the mutual recursion: GetKFCurveNode calls this function when it finds no
    // channel, and must not do so again if none was made.
    return GetKFCurveNode(false, name);
}

KFCurveNode* KNyxProperty::GetKFCurveNode(bool createAsNeeded, const char* takeName)
{
    const auto* container = KNyxCast<KNyxTakeNodeContainer>(GetNyxObject());
    const KNyxTakeNode* take = container ? container->FindTakeNode(takeName) : nullptr;
    KFCurveNode* node = take ? take->FindChannel(*this) : nullptr;
    return node || !createAsNeeded ? node : CreateKFCurveNode(takeName);
}

KFCurve* KNyxProperty::GetKFCurve(const char* channel) { return GetKFCurve(channel, nullptr); }

// A lookup that creates nothing. Without a channel name it yields the curve of the property's top
// node, which may be null.
KFCurve* KNyxProperty::GetKFCurve(const char* channel, const char* takeName)
{
    KFCurveNode* node = GetKFCurveNode(false, takeName);
    if (node && channel)
        node = node->FindRecursive(channel);
    return node ? node->FCurveGet() : nullptr;
}

bool KNyxObject::Evaluate(KNyxProperty& property, const KNyxEvaluationInfo* info)
{
    const KFCurveNode* node = property.GetKFCurveNode();
    if (!node || !info)
        return false;
    KChannelValues values(*node);
    node->Evaluate(values, info->GetTime());

    ENyxType type = property.GetPropertyHandle().GetType();
    switch (type) {
    case eBool:
    case eInteger:
    case eFloat:
    case eNumber:
    case eEnum:
        property.Set(float(values[0]));
        return true;
    case eVector:
    case eVector4:
    case eMatrix:
        property.Set(values, type);
        return true;
    default:
        // Other numbers keep their values, which is no failure.
        return (type > eUndefined && type < eBool) || type == eVector2 || type == eBlob;
    }
}

void KNyxObject::UpdateChannelFromProperties(KNyxTakeNode* takeNode)
{
    KNyxTakeNodeContainer* container = GetTakeNodeContainer();
    for (KNyxProperty property = GetFirstProperty(); container && property.IsValid();
         property = GetNextProperty(property))
        container->UpdateFCurveFromProperty(property, takeNode);
}

// ---- Layers

KNyxAnimCurveNode* KNyxProperty::CreateCurveNode(KNyxAnimLayer* layer)
{
    return layer ? layer->CreateCurveNode(this) : nullptr;
}

/// The first of the property's curve nodes in the layer that the function accepts.
template <class Function>
static KNyxAnimCurveNode* FindInLayer(const KNyxProperty& property, const KNyxAnimLayer& layer,
                                      Function accepts)
{
    // Nodes of several layers can be connected into the same property, so membership tells them
    // apart. It is tested first, so the function sees, and may count, only nodes of this layer.
    for (int i = 0; i < property.GetSrcObjectCount<KNyxAnimCurveNode>(); ++i) {
        auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i);
        if (layer.IsMember(node) && accepts(*node))
            return node;
    }
    return nullptr;
}

KNyxAnimCurveNode* KNyxProperty::GetCurveNode(KNyxAnimLayer* layer, bool createAsNeeded, unsigned int index)
{
    if (!layer || !GetFlag(eFlagAnimatable))
        return nullptr;
    // The index counts down over the layer's nodes. With index 1 and two nodes in the layer, the
    // first turns 1 into 0 and is refused, then the second meets 0 and is returned.
    KNyxAnimCurveNode* node = FindInLayer(*this, *layer, [&](KNyxAnimCurveNode&) { return index-- == 0; });
    return node || !createAsNeeded ? node : CreateCurveNode(layer);
}

KNyxAnimCurve* KNyxProperty::GetCurve(const kNyxClassId& curveClass, KNyxAnimLayer* layer,
                                      const char* channel, bool createAsNeeded)
{
    if (!layer || !GetFlag(eFlagAnimatable))
        return nullptr;
    if (!channel)
        channel = PropertyNameToChannelName(GetName());
    // The node is picked by Find beforehand, since KNyxAnimCurveNode::GetCurve falls back on the
    // node's own curves when it does not know the name.
    KNyxAnimCurveNode* node =
        FindInLayer(*this, *layer, [&](KNyxAnimCurveNode& node) { return node.Find(channel) != nullptr; });
    if (!node && createAsNeeded)
        node = CreateCurveNode(layer);
    KNyxAnimCurve* curve = node ? node->GetCurve(channel) : nullptr;
    return curve || !node || !createAsNeeded ? curve : node->CreateCurve(curveClass, channel);
}

} // namespace nyxsdk_cm_infra
