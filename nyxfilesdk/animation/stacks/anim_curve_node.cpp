/*
 * Implements the nodes that link curves to a property within a layer. CreateTypedCurveNode builds
 * a node named after the property's channel and one more for each component, and Find resolves
 * names among a node and those below it for GetCurve and CreateCurve. Find and
 * GetAnimationInterval go through WalkNodes, which visits a node once even if nodes are connected
 * in a circle.
 */
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node_walk.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxAnimCurveNode)

KNyxAnimCurveNode* KNyxAnimCurveNode::CreateTypedCurveNode(const KNyxProperty& property, KNyxScene* scene)
{
    if (!scene || !property.IsValid())
        return nullptr;
    KNyxAnimCurveNode* node =
        Create(scene->GetNyxSdkManager(), PropertyNameToChannelName(property.GetName()));
    if (node) {
        for (const char* name : GetComponentNames(property.GetPropertyHandle().GetType()))
            Create(node, name);
    }
    return node;
}

KNyxAnimCurveNode* KNyxAnimCurveNode::Find(const char* name)
{
    std::string_view wanted = KString::ViewOf(name);
    if (wanted.empty())
        return nullptr;
    // The node's own name is tested as a prefix and before the nodes below. A longer name that
    // begins with it therefore ends here, even if a node below has exactly that name.
    if (wanted.starts_with(GetName()))
        return this;

    KNyxAnimCurveNode* found = nullptr;
    WalkNodes(this, [&](KNyxAnimCurveNode& node) {
        if (wanted == node.GetName())
            found = &node;
        return found != nullptr;
    });
    return found;
}

KNyxAnimCurve* KNyxAnimCurveNode::GetCurve(const char* channelName, int index)
{
    const KNyxAnimCurveNode* node = Find(channelName);
    // An unknown name falls back on this node, whereas CreateCurve refuses it. A curve returned
    // here does not prove that the name exists.
    return (node ? node : this)->GetSrcObject<KNyxAnimCurve>(index);
}

KNyxAnimCurve* KNyxAnimCurveNode::CreateCurve(const kNyxClassId& curveClass, const char* channelName)
{
    KNyxAnimCurveNode* node = Find(channelName);
    if (!node)
        return nullptr;
    auto* curve = KNyxCastOrDestroy<KNyxAnimCurve>(GetNyxSdkManager()->CreateClass(curveClass, ""));
    // Each successful call adds a curve, even beside an existing one; GetCurve reaches the further
    // ones by its index.
    if (curve)
        node->ConnectSrcObject(curve);
    return curve;
}

bool KNyxAnimCurveNode::IsCompound() const
{
    return GetSrcObjectCount<KNyxAnimCurveNode>() > 0 && GetSrcObjectCount<KNyxAnimCurve>() == 0;
}

bool KNyxAnimCurveNode::GetAnimationInterval(KTime& start, KTime& stop)
{
    // The bounds start reversed, so the first interval found replaces both. Curves from 1 to 3 and
    // from 2 to 5 give 1 to 5.
    KTime first = KTIME_PLUS_INFINITY;
    KTime last = KTIME_MINUS_INFINITY;
    bool isAnimated = false;
    WalkNodes(this, [&](KNyxAnimCurveNode& node) {
        for (int i = 0; i < node.GetSrcObjectCount<KNyxAnimCurve>(); ++i) {
            KTime curveStart;
            KTime curveStop;
            if (node.GetSrcObject<KNyxAnimCurve>(i)->GetTimeInterval(curveStart, curveStop)) {
                isAnimated = true;
                first = std::min(first, curveStart);
                last = std::max(last, curveStop);
            }
        }
        return false;
    });
    if (isAnimated) {
        start = first;
        stop = last;
    }
    return isAnimated;
}

KNyxObject* KNyxAnimCurveNode::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxAnimCurveNode* clone = CloneObject(*this, container, type);
    if (clone && type == eCloneCopy)
        clone->CopyPropertiesFrom(*this);
    return clone;
}

} // namespace nyxsdk_cm_infra
