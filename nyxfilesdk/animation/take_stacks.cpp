#include "nyxfilesdk/animation/take_stacks.h"

#include "nyxfilesdk/animation/anim_curve.h"
#include "nyxfilesdk/animation/anim_curve_node.h"
#include "nyxfilesdk/animation/anim_layer.h"
#include "nyxfilesdk/animation/anim_stack.h"
#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_node.h"
#include "nyxfilesdk/animation/take_info.h"
#include "nyxfilesdk/animation/take_node.h"
#include "nyxfilesdk/scene/scene.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{
namespace
{

bool HasKeys(const KFCurveNode* channel)
{
    KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
    return channel && channel->GetAnimationInterval(start, stop);
}

/// Files leave out curves without keys, so a constant one gets a key.
void CopyCurve(const KFCurve* source, KNyxAnimCurveNode& node)
{
    auto* curve =
        KNyxCast<KNyxAnimCurveKFCurve>(node.CreateCurve(KNyxAnimCurveKFCurve::ClassId, node.GetName()));
    if (!curve || !source)
        return;
    curve->CopyFrom(*source);
    if (curve->KeyGetCount() == 0)
        curve->KeySetValue(curve->KeyInsert(0), source->GetValue());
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

void CopyChannel(const KFCurveNode& channel, KNyxProperty& property, KNyxAnimLayer& layer)
{
    KNyxAnimCurveNode* node = layer.CreateCurveNode(&property);
    const auto components = GetComponentNames(property.GetPropertyHandle().GetType());
    if (components.empty())
        CopyCurve(channel.FCurveGet(), *node);
    for (size_t i = 0; i < components.size(); ++i) {
        const KFCurveNode* component = channel.FindRecursive(components[i]);
        CopyCurve(component ? component->FCurveGet() : nullptr,
                  *node->GetSrcObject<KNyxAnimCurveNode>(int(i)));
    }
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
            if (!HasKeys(take.FindKFCurveNode()))
                continue;
            if (std::string_view(take.GetName()) == "Default") {
                mHasDefaultKeys = true;
                continue;
            }
            auto [layer, isNew] = layers.try_emplace(take.GetName());
            if (isNew)
                layer->second = MakeLayer(scene, take.GetName());
            for (KNyxProperty property = container->GetFirstProperty(); layer->second && property.IsValid();
                 property = container->GetNextProperty(property)) {
                const KFCurveNode* channel =
                    property.GetFlag(eFlagAnimatable) ? take.FindChannel(property.GetName()) : nullptr;
                if (HasKeys(channel))
                    CopyChannel(*channel, property, *layer->second);
            }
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
