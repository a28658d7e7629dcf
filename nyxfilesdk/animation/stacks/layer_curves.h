#pragma once

#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/animation/curve_nodes/curve_node_walk.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node_walk.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"

#include <array>
#include <unordered_map>

// What takes_as_stacks.cpp and stacks_as_takes.cpp share: the curves of one property in a take and in a
// layer, and the times of all keys of a take.

namespace nyxsdk_cm_infra
{

/// The curves of a property, one for each component. A single number has its curve at index 0.
using KCurves = std::array<KFCurve*, 16>;

inline int CountKeys(const KFCurve* curve) { return curve ? curve->KeyGetCount() : 0; }
inline int CountKeys(const KFCurveNode* channel) { return channel ? channel->KeyGetCount(true) : 0; }
inline bool HasKeys(const KCurves& curves) { return curves != KCurves{}; }

inline std::span<const char* const> GetComponents(const KNyxProperty& property)
{
    return GetComponentNames(property.GetPropertyHandle().GetType());
}

inline KCurves GetCurves(const KFCurveNode& channel, const KNyxProperty& property)
{
    const auto components = GetComponents(property);
    KCurves curves = {components.empty() ? channel.FCurveGet() : nullptr};
    for (size_t i = 0; i < components.size(); ++i) {
        const KFCurveNode* component = channel.FindRecursive(components[i]);
        curves[i] = component ? component->FCurveGet() : nullptr;
    }
    return curves;
}

/// Whether the channel of a take has keys, or had some that were removed. Then the property moves as the take
/// says, and not as the stack of the same name.
inline bool HasOrHadKeys(const KFCurveNode* channel)
{
    bool isKeyed = false;
    if (channel)
        ForEachCurve(*channel, nullptr, true, [&](const KFCurve& curve) {
            isKeyed |= curve.KeyGetCount() > 0 || curve.HasLostKeys();
        });
    return isKeyed;
}

/// The curves with keys that a layer has for a property.
struct KLayerCurves
{
    KLayerCurves(const KNyxAnimLayer& layer, const KNyxProperty& property)
    {
        const auto components = GetComponents(property);
        for (int i = 0; auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
            if (!layer.IsMember(node))
                continue;
            mFirstNode = mFirstNode ? mFirstNode : node;
            Add(*node, components.empty() ? &mCurves[0] : nullptr, components);
        }
    }

    /// Puts the node's own curve into the place, and those of the nodes below it into the places of their
    /// components.
    void Add(const KNyxAnimCurveNode& node, KFCurve** place, std::span<const char* const> components)
    {
        for (int i = 0; KNyxObject* source = node.GetSrcObject(i); ++i) {
            if (auto* curve = KNyxCast<KNyxAnimCurve>(source); curve && curve->KeyGetCount() > 0) {
                auto* standard = KNyxCast<KNyxAnimCurveKFCurve>(curve);
                if (standard && place && !*place)
                    *place = &standard->GetKFCurve();
                else
                    mHasFurtherKeys = true;
            } else if (auto* below = KNyxCast<KNyxAnimCurveNode>(source)) {
                const auto component = std::ranges::find(components, std::string_view(below->GetName()));
                if (component != components.end())
                    Add(*below, &mCurves[size_t(component - components.begin())], {});
                else
                    mHasFurtherKeys |= HasKeys(*below);
            }
        }
    }

    KCurves mCurves = {};
    KNyxAnimCurveNode* mFirstNode = nullptr;
    bool mHasFurtherKeys = false; // in a second curve of a component, or in a curve class of the host
};

inline std::vector<KNyxProperty> ListProperties(const KNyxObject& object, eNyxPropertyFlags flag)
{
    std::vector<KNyxProperty> properties;
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage();
    for (int id = 0; (id = page->GetMinimumPropertyId(id, false)) != -1;) {
        if (page->GetFlags(id) & flag)
            properties.push_back(KNyxPropertyHandle(page, id));
    }
    return properties;
}

/// From the first to the last key of a take.
struct KKeySpan : KTimeSpan
{
    KKeySpan() : KTimeSpan(KTIME_PLUS_INFINITY, KTIME_MINUS_INFINITY) {}
    bool HasKeys() const { return GetStart() <= GetStop(); }
    /// The time at which a pose gets its key.
    KTime GetStartOfPoses() const { return HasKeys() ? GetStart() : KTime(); }
};
using KKeySpans = std::unordered_map<KString, KKeySpan>; // by take

inline void AddKeys(KKeySpans& spans, const KNyxTakeNodeContainer& object)
{
    for (int i = 0; !object.HasOnlyNewTake() && i < object.GetTakeNodeCount(); ++i) {
        KKeySpan& span = spans[object.GetTakeNodeName(i)];
        object.GetTakeNode(i)->GetAnimationInterval(span.GetStart(), span.GetStop());
    }
}

/// Spans that were never set become those of the keys.
inline void FillSpans(KNyxTakeInfo& info, const KKeySpan& keys)
{
    for (KTimeSpan* span : {&info.mLocalTimeSpan, &info.mReferenceTimeSpan}) {
        if (*span == KTimeSpan() && keys.HasKeys())
            *span = keys;
    }
}

} // namespace nyxsdk_cm_infra
