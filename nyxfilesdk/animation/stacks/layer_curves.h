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

// What takes_as_stacks.cpp and stacks_as_takes.cpp share: the curves of one property in both forms.

namespace nyxsdk_cm_infra
{

/// By component; a single number has place 0.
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

/// Whether the channel of a take counts for its property, and not what the stack of the take's name has: it
/// has keys, or has lost them.
inline bool ComesBeforeStack(const KFCurveNode* channel)
{
    bool comesFirst = false;
    if (channel)
        ForEachCurve(*channel, nullptr, true, [&](const KFCurve& curve) {
            comesFirst |= curve.KeyGetCount() > 0 || curve.HasLostKeys();
        });
    return comesFirst;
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

    void Add(const KNyxAnimCurveNode& node, KFCurve** place, std::span<const char* const> components)
    {
        for (int i = 0; KNyxObject* source = node.GetSrcObject(i); ++i) {
            if (auto* curve = KNyxCast<KNyxAnimCurve>(source); curve && curve->KeyGetCount() > 0) {
                auto* known = KNyxCast<KNyxAnimCurveKFCurve>(curve);
                if (known && place && !*place)
                    *place = &known->GetKFCurve();
                else
                    mHasOthers = true;
            } else if (auto* below = KNyxCast<KNyxAnimCurveNode>(source)) {
                const auto component = std::ranges::find(components, std::string_view(below->GetName()));
                if (component != components.end())
                    Add(*below, &mCurves[size_t(component - components.begin())], {});
                else
                    mHasOthers |= HasKeys(*below);
            }
        }
    }

    KCurves mCurves = {};
    KNyxAnimCurveNode* mFirstNode = nullptr;
    bool mHasOthers = false; // keys that have no place among the curves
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

struct KKeySpan : KTimeSpan
{
    KKeySpan() : KTimeSpan(KTIME_PLUS_INFINITY, KTIME_MINUS_INFINITY) {}
    bool HasKeys() const { return GetStart() <= GetStop(); }
    /// Where a pose gets its key.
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

/// Where nobody has set a span, it is that of the keys.
inline KTimeSpan OrKeys(const KTimeSpan& span, const KKeySpan& keys)
{
    return span == KTimeSpan() && keys.HasKeys() ? keys : span;
}

inline void FillSpans(KNyxTakeInfo& info, const KKeySpan& keys)
{
    info.mLocalTimeSpan = OrKeys(info.mLocalTimeSpan, keys);
    info.mReferenceTimeSpan = OrKeys(info.mReferenceTimeSpan, keys);
}

} // namespace nyxsdk_cm_infra
