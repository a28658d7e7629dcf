#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/math/vector.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxCluster;
class KNyxGeometry;
class KNyxMesh;
class KNyxNode;
class KNyxNurb;
class KNyxNurbsGrid;
class KNyxNurbsSurface;
class KNyxPatch;
class KNyxScene;
class KNyxSdkManager;
class KNYXSurfaceEvaluator;
class KNyxWeightedMapping;

/// Makes geometries from others, and takes along what belongs to them: layers, shapes, skins and animation.
/// The manager owns what is made.
class NYXSDK_API KNyxGeometryConverter
{
public:
    explicit KNyxGeometryConverter(KNyxSdkManager* manager) : mManager(manager) {}

    // ---- Triangles

    /// Makes a mesh with each polygon cut into triangles: a convex one zigzagging from its first side to the
    /// far end, a concave one by clipping ears.
    KNyxMesh* TriangulateMesh(const KNyxMesh* mesh);
    /// The same, but by ears wherever the polygon's first corner has a normal that sides with it. The status
    /// becomes false when a polygon could not be cut soundly, and is never set to true.
    KNyxMesh* TriangulateMesh2(const KNyxMesh* mesh, bool& status);
    /// Clips the ears of the polygon whose size corners begin at vertices[start], as long as it has any about
    /// the normal. Adds the triangles to the mesh, writes their control points and returns their count.
    int TriangulatePolygon(KNyxMesh* mesh, const KNyxVector4* points, const int* vertices, int* triangles,
                           int start, const KNyxVector4& normal, int material, int size, int polygon);
    /// Replaces the node's mesh, patch or NURBS, which is destroyed unless another node uses it. False, with
    /// the node as it was, for other attributes and for a surface that can't be sampled.
    bool TriangulateInPlace(KNyxNode* node);

    // ---- Meshes from surfaces: two triangles for each cell of a grid of samples, with normals and texture
    // coordinates. Null or false for a surface that can't be sampled.

    KNyxMesh* TriangulatePatch(const KNyxPatch* patch);
    KNyxMesh* TriangulateNurb(const KNyxNurb* nurb);
    /// Adds a mesh of the node's patch or KNyxNurb, with its steps times the factor, as an alternate
    /// geometry.
    bool AddTriangulatedMeshGeometry(KNyxNode* node, int stepFactor);
    /// Adds the destination to a node that has the source. A weighted map takes the mapping over, which may
    /// be null, and joins the two.
    bool AddAlternateGeometry(KNyxNode* node, KNyxGeometry* source, KNyxGeometry* destination,
                              KNyxWeightedMapping* mapping, bool convertAnimation);
    /// Carries skin, shapes and their animation along the weighted map that joins two geometries of the node.
    bool ConvertGeometryAnimation(KNyxNode* node, KNyxGeometry* source, KNyxGeometry* destination);

    // ---- NURBS from other surfaces. In place, the former geometry goes as with CopyAnimationCurves.

    // Null for a patch with a Cardinal or quadratic direction.
    KNyxNurb* ConvertPatchToNurb(const KNyxPatch* patch);
    KNyxNurbsSurface* ConvertPatchToNurbsSurface(const KNyxPatch* patch); // one that flips its normals
    // These exchange U and V, unless the surface flips its normals.
    KNyxNurbsSurface* ConvertNurbToNurbsSurface(const KNyxNurb* nurb);
    KNyxNurb* ConvertNurbsSurfaceToNurb(const KNyxNurbsSurface* surface);
    bool ConvertPatchToNurbInPlace(KNyxNode* node);
    bool ConvertPatchToNurbsSurfaceInPlace(KNyxNode* node);
    bool ConvertNurbToNurbsSurfaceInPlace(KNyxNode* node);
    bool ConvertNurbsSurfaceToNurbInPlace(KNyxNode* node);
    /// Makes a copy with U and V exchanged: in its points and shapes, in the indices of its clusters, or in
    /// both.
    KNyxNurb* FlipNurb(const KNyxNurb* nurb, bool swapUV, bool swapLinks);
    /// Curves on the surface follow the points. GetNode of the copy names the node of the surface, which
    /// doesn't carry it.
    KNyxNurbsSurface* FlipNurbsSurface(const KNyxNurbsSurface* surface, bool swapUV, bool swapLinks);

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
    /// The normal of each corner of a mesh that has smoothing and no normals of its own, with its points
    /// there. Empty without smoothing.
    static std::vector<KNyxVector4> ComputeNormalsFromSmoothing(const KNyxMesh& mesh,
                                                                const KNyxVector4* points);
    /// Also false when 32 groups were too few; the groups are stored all the same.
    bool ComputePolygonSmoothingFromEdgeSmoothing(KNyxMesh* mesh, int index = 0) const;

    // ---- One mesh for each material, with the normals, colours and UVs of layer 0 but no skin or shapes.

    /// Adds the parts to all nodes of the mesh, which stays. Part i is named after the node, with "_i", and
    /// needs material i of the node; polygons without a material make a last one. False without a node, and
    /// with materials in several layers.
    bool SplitMeshPerMaterial(KNyxMesh* mesh);
    bool SplitMeshesPerMaterial(KNyxScene* scene);
    /// Gives a part the elements of the reference, with no values but those that are the same for all.
    bool CreateAndCopyLayerElement(KNyxMesh* part, KNyxMesh* reference);
    /// Appends the values of one of the source's corners or, at the end of a polygon, those of the polygon.
    bool SetLayerElements(KNyxMesh* part, KNyxMesh* source, int polygon, int corner, int polygonVertex,
                          bool isPointCopied, bool isPolygonEnd);

    // ---- From one geometry to another. The mapping tells how the control points of the source, its source
    // side, make up those of the destination.

    /// Fills a mapping that has the sizes of both, and carries skin and shapes over. The destination is a
    /// mesh. Its points are projected along their normals onto a source of triangles; on a surface they are
    /// found by their texture coordinates, which with rescaleUV run from 0 to 1 and else are the surface's
    /// parameters.
    bool ComputeGeometryControlPointsWeightedMapping(KNyxGeometry* source, KNyxGeometry* destination,
                                                     KNyxWeightedMapping* mapping, bool rescaleUV = false);
    // These only fill the mapping.
    bool ComputeNurbToMeshControlPointsWeightedMapping(const KNyxNurbsGrid* source,
                                                       const KNyxMesh* destination,
                                                       KNyxWeightedMapping* mapping, bool rescaleUV = false,
                                                       bool swapUV = false);
    bool ComputePatchToMeshControlPointsWeightedMapping(const KNyxPatch* source, const KNyxMesh* destination,
                                                        KNyxWeightedMapping* mapping, bool rescaleUV = false);
    bool ComputeMeshToMeshControlPointsWeightedMapping(const KNyxMesh* source, const KNyxMesh* destination,
                                                       KNyxWeightedMapping* mapping);

    void ConvertShapes(const KNyxGeometry* source, KNyxGeometry* destination, KNyxWeightedMapping* mapping);
    /// Samples each shape with an evaluator that is set up for the source, which is left without buffers.
    void ConvertShapes(const KNyxGeometry* source, KNyxGeometry* destination, KNYXSurfaceEvaluator* evaluator,
                       int uCount, int vCount);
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
    /// With a mapping to fill, shapes and skin are left to the caller. Null for anything but a patch or
    /// KNyxNurb.
    KNyxMesh* Tessellate(const KNyxGeometry* surface, int stepFactor = 1,
                         KNyxWeightedMapping* keptMapping = nullptr);
    /// Through a copy of the mapping in which the weights of each new point add up to 1.
    void ConvertShapesAndClusters(const KNyxGeometry& source, KNyxGeometry& destination,
                                  KNyxWeightedMapping mapping);
    /// Replaces the node's geometry by one that was made from it. False for null.
    bool PutInPlace(KNyxNode* node, KNyxGeometry* converted);
    /// Destroys a copy that only served on the way, with its shapes. It may be null.
    static void Discard(KNyxGeometry* copy);

    KNyxSdkManager* mManager;
};

} // namespace nyxsdk_cm_infra
