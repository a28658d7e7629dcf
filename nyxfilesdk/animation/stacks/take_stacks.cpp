#include "nyxfilesdk/animation/stacks/take_stacks.h"

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/scene/scene.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{
namespace
{

int CountKeys(const KFCurveNode* channel) { return channel ? channel->KeyGetCount(true) : 0; }

bool HasTimeWarp(const KFCurveNode& channel)
{
    for (int i = 0; i < channel.GetCount(); ++i) {
        if (HasTimeWarp(*channel.Get(i)))
            return true;
    }
    return channel.TimeWarpGet();
}

// These return how many keys they have copied.

/// Files leave out curves without keys, so a constant one gets a key.
int CopyCurve(const KFCurve* source, KNyxAnimCurveNode& node)
{
    auto* curve =
        KNyxCast<KNyxAnimCurveKFCurve>(node.CreateCurve(KNyxAnimCurveKFCurve::ClassId, node.GetName()));
    if (!curve || !source)
        return 0;
    curve->CopyFrom(*source);
    if (curve->KeyGetCount() == 0)
        curve->KeySetValue(curve->KeyInsert(0), source->GetValue());
    return source->KeyGetCount();
}

int CopyChannel(const KFCurveNode& channel, KNyxProperty& property, KNyxAnimLayer& layer)
{
    KNyxAnimCurveNode* node = layer.CreateCurveNode(&property);
    const auto components = GetComponentNames(property.GetPropertyHandle().GetType());
    int count = components.empty() ? CopyCurve(channel.FCurveGet(), *node) : 0;
    for (size_t i = 0; i < components.size(); ++i) {
        const KFCurveNode* component = channel.FindRecursive(components[i]);
        count += CopyCurve(component ? component->FCurveGet() : nullptr,
                           *node->GetSrcObject<KNyxAnimCurveNode>(int(i)));
    }
    return count;
}

int CopyTake(const KNyxTakeNode& take, const KNyxObject& owner, KNyxAnimLayer& layer)
{
    int count = 0;
    for (KNyxProperty property = owner.GetFirstProperty(); property.IsValid();
         property = owner.GetNextProperty(property)) {
        const KFCurveNode* channel = property.GetFlag(eFlagAnimatable) ? take.FindChannel(property) : nullptr;
        if (CountKeys(channel) > 0)
            count += CopyChannel(*channel, property, layer);
    }
    return count;
}

/// Null when there is a stack of that name.
KNyxAnimLayer* MakeLayer(KNyxScene& scene, const char* takeName)
{
    if (scene.FindSrcObject(KNyxAnimStack::ClassId, takeName))
        return nullptr;
    KNyxAnimStack* stack = KNyxAnimStack::Create(&scene, takeName);
    if (const KNyxTakeInfo* info = scene.GetTakeInfo(takeName)) {
        stack->Reset(info);
        stack->Description.Set(info->mDescription);
    }
    return KNyxAnimLayer::Create(stack, "Base");
}

} // namespace

KTakeStacks::KTakeStacks(KNyxScene& scene)
{
    const int firstNew = scene.GetMemberCount();
    std::unordered_map<KString, KNyxAnimLayer*> layers;
    for (int i = 0; i < firstNew; ++i) {
        auto* container = KNyxCast<KNyxTakeNodeContainer>(scene.GetMember(i));
        for (int j = 0; container && j < container->GetTakeNodeCount(); ++j) {
            const KNyxTakeNode& take = *container->GetTakeNode(j);
            const KFCurveNode* root = take.FindKFCurveNode();
            const int keyCount = CountKeys(root);
            if (keyCount == 0)
                continue;
            if (std::string_view(take.GetName()) == "Default") {
                mHasDefaultKeys = true;
                continue;
            }
            auto [layer, isNew] = layers.try_emplace(take.GetName());
            if (isNew)
                layer->second = MakeLayer(scene, take.GetName());
            const int copied = layer->second ? CopyTake(take, *container, *layer->second) : 0;
            if (copied < keyCount || HasTimeWarp(*root))
                mIncompleteTakes.insert(take.GetName());
        }
    }
    for (int i = firstNew; KNyxObject* object = scene.GetMember(i); ++i)
        mObjects.emplace_back(object);
}

KTakeStacks::~KTakeStacks()
{
    // The last one first: no list of members has to close a gap then.
    while (!mObjects.empty())
        mObjects.pop_back();
}

} // namespace nyxsdk_cm_infra
