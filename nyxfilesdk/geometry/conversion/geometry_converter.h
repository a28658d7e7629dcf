#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/math/vector.h"

namespace nyxsdk_cm_infra
{

class KNyxCluster;
class KNyxGeometry;
class KNyxMesh;
class KNyxNode;
class KNyxSdkManager;
class KNyxWeightedMapping;

/// Makes geometries from others, and takes along what belongs to them: layers, shapes, skins and animation.
/// The manager owns what is made.
class NYXSDK_API KNyxGeometryConverter
{
public:
    explicit KNyxGeometryConverter(KNyxSdkManager* manager) : mManager(manager) {}

    // ---- Triangles

    /// Makes a mesh with each polygon cut into triangles, zigzagging from its first side to the far end.
    KNyxMesh* TriangulateMesh(const KNyxMesh* mesh);
    /// Replaces the node's mesh, which is destroyed unless another node uses it. False for other attributes.
    bool TriangulateInPlace(KNyxNode* node);

    // ---- From one geometry to another. The mapping tells how the control points of the source, its source
    // side, make up those of the destination.

    void ConvertShapes(const KNyxGeometry* source, KNyxGeometry* destination, KNyxWeightedMapping* mapping);
    /// Replaces the destination's skins by a copy of the source's first one, if it has any.
    void ConvertClusters(const KNyxGeometry* source, KNyxGeometry* destination, KNyxWeightedMapping* mapping);
    /// Adds a new cluster for each source cluster. The counts are those of the control points.
    void ConvertClusters(const KArrayTemplate<KNyxCluster*>& sourceClusters, int sourceCount,
                         KArrayTemplate<KNyxCluster*>& destinationClusters, int destinationCount,
                         KNyxWeightedMapping* mapping);
    /// The mapping goes from the clusters to the control points.
    void BuildClusterToSourceMapping(const KArrayTemplate<KNyxCluster*>& clusters,
                                     KNyxWeightedMapping* clusterMapping);
    /// Accepts every mapping.
    void CheckClusterToSourceMapping(KNyxWeightedMapping*) {}
    void ConvertCluster(int cluster, KNyxWeightedMapping* clusterMapping, KNyxWeightedMapping* mapping,
                        KNyxCluster* newCluster);
    /// Point i becomes the former point indices[i], or zero when there was none.
    void DuplicateControlPoints(KArrayTemplate<KNyxVector4>& points, const KArrayTemplate<int>& indices);
    /// Gives the node the new geometry and the animation of its shapes in all layers, and in all takes but
    /// the first. The old geometry is destroyed, unless it is still in use. False when the node had none.
    bool CopyAnimationCurves(KNyxNode* node, KNyxGeometry* newGeometry);

private:
    KNyxSdkManager* mManager;
};

} // namespace nyxsdk_cm_infra
