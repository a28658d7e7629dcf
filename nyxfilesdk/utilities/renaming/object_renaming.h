#pragma once

#include <functional>

namespace nyxsdk_cm_infra
{

class KName;
class KNyxScene;

/// Hands over the name of each node, attribute, pose, settings object, material, texture, video, deformer,
/// sub-deformer and constraint of the scene, in this order and without a namespace, and gives the object the
/// name and namespace that come back. True when a call answered so.
bool RenameObjects(KNyxScene& scene, const std::function<bool(KName&)>& rename,
                   const std::function<void()>& beginClass = {});

} // namespace nyxsdk_cm_infra
