#pragma once

#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/objects/object_internal.h"

#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Visits a node and those below it, depth first, until the function returns true. Nodes may be connected in
/// a circle: each has one visit.
template <class Function>
void WalkNodes(KNyxAnimCurveNode* start, Function function)
{
    std::vector<KNyxAnimCurveNode*> pending = {start};
    std::unordered_set<KNyxAnimCurveNode*> seen;
    while (!pending.empty()) {
        KNyxAnimCurveNode* node = pending.back();
        pending.pop_back();
        if (!seen.insert(node).second)
            continue;
        if (function(*node))
            return;
        for (int i = node->GetSrcObjectCount<KNyxAnimCurveNode>() - 1; i >= 0; --i)
            pending.push_back(node->GetSrcObject<KNyxAnimCurveNode>(i));
    }
}

/// Whether all that the node animated has ended. It lives on for the host to use again, but no file holds it.
inline bool IsLeftBehind(KNyxAnimCurveNode& node)
{
    return KNyxObjectInternal::Of(node).mHasOutlivedUser && node.GetDstPropertyCount() == 0 &&
           !node.GetDstObject<KNyxAnimCurveNode>();
}

/// Whether a curve of the node, or of one below it, has keys.
inline bool HasKeys(KNyxAnimCurveNode& top)
{
    bool hasKeys = false;
    WalkNodes(&top, [&](KNyxAnimCurveNode& node) {
        for (int i = 0; auto* curve = node.GetSrcObject<KNyxAnimCurve>(i); ++i)
            hasKeys |= curve->KeyGetCount() > 0;
        return hasKeys;
    });
    return hasKeys;
}

} // namespace nyxsdk_cm_infra
