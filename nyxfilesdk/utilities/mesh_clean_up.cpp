/*
 * Goes through the nodes that the walk yields from the scene's root and has each mesh remove its
 * bad polygons in place; a null scene or one without a root node gives an empty array.
 */
#include "nyxfilesdk/utilities/mesh_clean_up.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

KArrayTemplate<KNyxNode*> RemoveBadPolygonsFromMeshes(KNyxScene* scene)
{
    KArrayTemplate<KNyxNode*> changed;
    if (!scene || !scene->GetRootNode())
        return changed;
    for (KNyxNodeWalk walk(*scene->GetRootNode()); KNyxNode* node = walk.Next();) {
        if (node->GetMesh() && node->GetMesh()->RemoveBadPolygons() > 0)
            changed.Add(node);
    }
    return changed;
}

} // namespace nyxsdk_cm_infra
