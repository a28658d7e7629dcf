#pragma once

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/math/kge.h"

#include <functional>
#include <memory>

// Baking gives plain curves that show what a channel shows with its layers and time warps.

namespace nyxsdk_cm_infra
{

/// How the user of a channel reads the angles of its rotation.
struct KAngleRules
{
    KAngleRules(int order = 0, std::function<void(KgeRVector&)> limit = {})
        : mOrder(order), mLimit(std::move(limit))
    {}

    int mOrder;                              // the code of the rotation order
    std::function<void(KgeRVector&)> mLimit; // null for none
};

/// The time that the nearest time warp above a channel makes of a time, if the warp counts for the channel.
KTime WarpFromAbove(const KFCurveNode& channel, KTime time);

/// False when the bare curves show the same: there is no time warp, here or above, no quaternion of four
/// channels, and no layer that changes anything.
bool NeedsBaking(const KFCurveNode& channel);

/// A channel without layers and time warps, with three angles for a quaternion. Without a time warp of its
/// own the nearest one above it counts. It has keys a plot period apart from the first to the last key, of
/// the time warp if there is one, and else at the times of all keys too; constant keys stay steps.
///
/// The keys are within the limits, which then leave them as they are.
std::unique_ptr<KFCurveNode> BakeChannel(KFCurveNode& channel, const KAngleRules& angles);

/// Leaves the tree without layers and time warps: the channel of a property or all of a take. The function is
/// called with each channel that had to be baked for this.
void BakeInPlace(KFCurveNode& tree, const KAngleRules& angles,
                 const std::function<void(KFCurveNode&)>& whenBaked = {});

} // namespace nyxsdk_cm_infra
