#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/math/vector.h"

namespace nyxsdk_cm_infra
{

class KNyxCluster;
class KNyxGeometry;
class KNyxMesh;
class KNyxNode;
class KNyxNurb;
class KNyxNurbsSurface;
class KNyxPatch;
class KNyxScene;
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
    /// The same by clipping ears, which is right for concave polygons too. The status becomes false when a
    /// polygon could not be cut soundly, and is never set to true.
    KNyxMesh* TriangulateMesh2(const KNyxMesh* mesh, bool& status);
    /// Clips the ears of the polygon whose size corners begin at vertices[start], as long as it has any about
    /// the normal. Adds the triangles to the mesh, writes their control points and returns their count.
    int TriangulatePolygon(KNyxMesh* mesh, const KNyxVector4* points, const int* vertices, int* triangles,
                           int start, const KNyxVector4& normal, int material, int size, int polygon);
    /// Replaces the node's mesh, patch or NURBS, which is destroyed unless another node uses it. False, with
    /// the node as it was, for other attributes and for a surface that can't be sampled.
    bool TriangulateInPlace(KNyxNode* node);

    // ---- Normals and smoothing. An index counts only the layers that have smoothing.

    /// Gives each corner a control point of its own, and maps the normals by these. False unless the mesh and
    /// its shapes have as many normals as there are corners.
    bool EmulateNormalsByPolygonVertex(KNyxMesh* mesh);
    /// An edge is smooth where exactly two polygons meet with equal normals.
    bool ComputeEdgeSmoothingFromNormals(KNyxMesh* mesh) const;
    /// An edge is smooth where all its polygons share a smoothing group.
    bool ComputeEdgeSmoothingFromPolygonSmoothing(KNyxMesh* mesh, int index = 0) const;
    /// Tells the edge list and the values that the mesh would have after that, and changes nothing.
    static bool ListEdgeSmoothing(const KNyxMesh& mesh, int index, KArrayTemplate<int>& edges,
                                  KArrayTemplate<int>& values);
    /// Also false when 32 groups were too few; the groups are stored all the same.
    bool ComputePolygonSmoothingFromEdgeSmoothing(KNyxMesh* mesh, int index = 0) const;

    // ---- One mesh for each material. The parts have the normals, colours and UVs of the first layer.

    /// Adds the parts to all nodes of the mesh, which stays. Part i is named after the node, with "_i";
    /// polygons without a material make a last one. False without a node, and with materials in several
    /// layers.
    bool SplitMeshPerMaterial(KNyxMesh* mesh);
    bool SplitMeshesPerMaterial(KNyxScene* scene);
    /// Gives a part the elements of the reference, with no values but those that are the same for all.
    bool CreateAndCopyLayerElement(KNyxMesh* part, KNyxMesh* reference);
    /// Appends the values of one of the source's corners or, at the end of a polygon, those of the polygon.
    bool SetLayerElements(KNyxMesh* part, KNyxMesh* source, int polygon, int corner, int polygonVertex,
                          bool isPointCopied, bool isPolygonEnd);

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
