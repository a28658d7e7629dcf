#include "nyxfilesdk/animation/anim_curve.h"
#include "nyxfilesdk/animation/anim_curve_node.h"
#include "nyxfilesdk/animation/anim_layer.h"
#include "nyxfilesdk/animation/channel_names.h"

namespace nyxsdk_cm_infra
{

KNyxAnimCurveNode* KNyxProperty::CreateCurveNode(KNyxAnimLayer* layer)
{
    return layer ? layer->CreateCurveNode(this) : nullptr;
}

/// The first of the property's curve nodes in the layer that the function accepts.
template <class Function>
static KNyxAnimCurveNode* FindInLayer(const KNyxProperty& property, const KNyxAnimLayer& layer,
                                      Function accepts)
{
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
    KNyxAnimCurveNode* node =
        FindInLayer(*this, *layer, [&](KNyxAnimCurveNode& node) { return node.Find(channel) != nullptr; });
    if (!node && createAsNeeded)
        node = CreateCurveNode(layer);
    KNyxAnimCurve* curve = node ? node->GetCurve(channel) : nullptr;
    return curve || !node || !createAsNeeded ? curve : node->CreateCurve(curveClass, channel);
}

} // namespace nyxsdk_cm_infra
