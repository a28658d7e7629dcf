#pragma once

#include "nyxfilesdk/base/containers/sorted_pairs.h"

#include <memory>

namespace nyxsdk_cm_infra
{

/// The set that KNyxScene::AddTakeTimeWarpSet makes. Clones of the scene share it, and may outlive the scene.
/// So each time warp, which leaves the set when it ends, holds the set itself.
struct KTakeTimeWarps : KSet, std::enable_shared_from_this<KTakeTimeWarps>
{};

} // namespace nyxsdk_cm_infra
