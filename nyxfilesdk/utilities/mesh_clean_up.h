#pragma once

#include "nyxfilesdk/base/containers/array.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxScene;

/// Removes polygons that pass twice through one control point from all meshes below the scene's root node.
/// Returns the nodes whose mesh had any.
NYXSDK_API KArrayTemplate<KNyxNode*> RemoveBadPolygonsFromMeshes(KNyxScene* scene);

} // namespace nyxsdk_cm_infra
