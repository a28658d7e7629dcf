#pragma once

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include <functional>
#include <memory>

// Baking gives plain curves that show what a channel shows with its layers and time warps. The order that
// these functions take is the code of that in which the channel's user reads angles.

namespace nyxsdk_cm_infra
{

/// False when the bare curves show the same: there is no time warp, here or above, no quaternion of four
/// channels, and no layer that changes anything.
bool NeedsBaking(const KFCurveNode& channel);

/// A channel without layers and time warps, with three angles for a quaternion. Without a time warp of its
/// own the nearest one above it counts. It has keys a plot period apart from the first to the last key, of
/// the time warp if there is one, and else at the times of all keys too; constant keys stay steps.
std::unique_ptr<KFCurveNode> BakeChannel(KFCurveNode& channel, int order);

/// Leaves the tree without layers and time warps: the channel of a property or all of a take. The function is
/// called with each channel that had to be baked for this.
void BakeInPlace(KFCurveNode& tree, int order, const std::function<void(KFCurveNode&)>& whenBaked = {});

} // namespace nyxsdk_cm_infra
