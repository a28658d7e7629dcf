#include "nyxfilesdk/nyxioplugins/common/scratch_geometries.h"

#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

namespace nyxsdk_cm_infra
{

template <class T>
T* KScratchGeometries::Keep(T* geometry)
{
    if (!geometry)
        return nullptr;
    mObjects.emplace_back(geometry);
    for (int i = 0; i < geometry->GetShapeCount(); ++i)
        mObjects.emplace_back(geometry->GetShape(i));
    for (KNyxDeformer* deformer : GetConnected<KNyxDeformer>(*geometry))
        mObjects.emplace_back(deformer);
    for (KNyxCluster* cluster : GetClusters(*geometry))
        mObjects.emplace_back(cluster);
    return geometry;
}

const KNyxMesh* KScratchGeometries::GetMesh(KNyxGeometry& geometry)
{
    KNyxGeometryConverter converter(geometry.GetNyxSdkManager());
    if (auto* patch = KNyxCast<KNyxPatch>(&geometry))
        return Keep(converter.TriangulatePatch(patch));
    KNyxNurb* nurb = KNyxCast<KNyxNurb>(&geometry);
    if (auto* surface = KNyxCast<KNyxNurbsSurface>(&geometry))
        nurb = Keep(converter.ConvertNurbsSurfaceToNurb(surface));
    return nurb ? Keep(converter.TriangulateNurb(nurb)) : KNyxCast<KNyxMesh>(&geometry);
}

} // namespace nyxsdk_cm_infra
