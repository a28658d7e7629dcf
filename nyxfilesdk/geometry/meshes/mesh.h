#pragma once

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/meshes/mesh_topology.h"

#include <functional>

namespace nyxsdk_cm_infra
{

/// A surface of polygons. A polygon is a ring of corners, and each corner refers to a control point. All that
/// varies over the surface (normals, texture coordinates, materials and so on) is in the layers; functions
/// that don't ask for a layer work on the first one and make it, and the element that they need, when it is
/// missing.
///
/// Polygons, and the corners within a polygon, have numbers from 0. A polygon vertex is the number of a
/// corner among those of all polygons. Control points that the mesh doesn't have may appear in damaged files:
/// they are kept, and no function reads behind the last point because of them.
class NYXSDK_API KNyxMesh : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxMesh, KNyxGeometry)

public:
    using KNyxPolygonRecord = nyxsdk_cm_infra::KNyxPolygonRecord;
    using KNyxComponentMap = nyxsdk_cm_infra::KNyxComponentMap;
    using EMappingMode = KNyxLayerElement::EMappingMode;

    /// Removes points, polygons, edges and layers.
    void Reset();

    // ---- Making polygons: BeginPolygon, then AddPolygon for each corner. -1 stands for no material, texture
    // and so on. Indices of materials and textures are only kept in elements that are mapped by polygon and
    // use indices, those of texture coordinates in elements mapped by polygon vertex: call the Init functions
    // below first.

    /// With isLegacy the texture counts; it is one of the diffuse channel.
    void BeginPolygon(int material = -1, int texture = -1, int group = -1, bool isLegacy = true);
    /// Takes a texture for each channel, by its ELayerElementType.
    void BeginPolygonExt(int material, const int* textures);
    /// Adds a corner to the polygon begun last.
    void AddPolygon(int controlPoint, int textureUVIndex = -1);
    /// Not needed: a polygon ends where the next one begins.
    void EndPolygon() {}
    void ReservePolygonCount(int count);
    void ReservePolygonVertexCount(int count);
    /// Replaces all polygons, and drops the edges. The vertices are the control points of all corners as
    /// files hold them: the one that ends a polygon as its bitwise complement. By far the fastest way.
    void SetPolygons(std::span<const int> vertices);
    /// The same without a copy. False, with no polygons, when there is no memory.
    bool TakePolygons(KArrayTemplate<int> vertices);

    // ---- Reading polygons. Whatever isn't there is -1.

    int GetPolygonCount() const { return mPolygons.GetCount(); }
    int GetPolygonSize(int polygon) const { return HasPolygon(polygon) ? mPolygons[polygon].mSize : -1; }
    /// -1 for none. Files tell no difference between that and 0 when it is the same for all polygons.
    int GetPolygonGroup(int polygon) const { return HasPolygon(polygon) ? mPolygons[polygon].mGroup : -1; }
    void SetPolygonGroup(int polygon, int group) const;
    /// The polygon vertex of the first corner.
    int GetPolygonIndex(int polygon) const { return HasPolygon(polygon) ? mPolygons[polygon].mIndex : -1; }
    /// The same, but 0 for a polygon that isn't there.
    int GetPolygonVertexIndex(int polygon) const
    {
        return HasPolygon(polygon) ? mPolygons[polygon].mIndex : 0;
    }
    /// The control point of a corner.
    int GetPolygonVertex(int polygon, int corner) const
    {
        return HasCorner(polygon, corner) ? mPolygonVertices[mPolygons[polygon].mIndex + corner] : -1;
    }
    /// The control points of all corners; null when there are none. Who writes them calls EndAddMeshEdgeIndex
    /// before the next search for an edge.
    int* GetPolygonVertices() { return mPolygonVertices.GetArray(); }
    const int* GetPolygonVertices() const { return mPolygonVertices.GetArray(); }
    int GetPolygonVertexCount() const { return mPolygonVertices.GetCount(); }
    std::span<const KNyxPolygonRecord> GetPolygons() const { return {mPolygons.begin(), mPolygons.end()}; }
    bool IsTriangleMesh() const;

    // Numbers that files carry; the mesh makes no use of them.
    enum MeshSmoothness : int {};
    MeshSmoothness GetMeshSmoothness() const { return mSmoothness; }
    void SetMeshSmoothness(MeshSmoothness smoothness) { mSmoothness = smoothness; }
    int GetMeshPreviewDivisionLevels() const { return mPreviewDivisionLevels; }
    void SetMeshPreviewDivisionLevels(int levels) { mPreviewDivisionLevels = levels; }

    // ---- Materials, textures and texture coordinates of the first layer

    // These set the modes of the element and give it indices of 0. Materials can be mapped by control point
    // or by polygon, textures by polygon; any other mapping becomes that of one index for all.
    void InitMaterialIndices(EMappingMode mapping);
    void InitTextureIndices(EMappingMode mapping, ELayerElementType type);
    // False, with a null array, unless there is such an element and it uses indices. They are the places of
    // the materials in the node. A polygon without a material has -1, or a place behind them. Where
    // the element is mapped all same, one index counts for all polygons.
    bool GetMaterialIndices(KIndexArray** array) const;
    bool GetTextureIndices(KIndexArray** array, ELayerElementType type) const;

    using KUVArray = KNyxLayerElementArrayTemplate<KNyxVector2>;
    static constexpr ELayerElementType kDiffuse = KNyxLayerElement::eDiffuseTextures;
    /// Makes that many coordinates of 0.
    void InitTextureUV(int count, ELayerElementType type = kDiffuse);
    void AddTextureUV(KNyxVector2 uv, ELayerElementType type = kDiffuse);
    int GetTextureUVCount(ELayerElementType type = kDiffuse) const;
    bool GetTextureUV(KUVArray** array, ELayerElementType type = kDiffuse) const;
    /// Removes the coordinates and sets the modes. By control point or all same, they are direct; by polygon
    /// vertex there are indices. Any other mapping becomes none.
    void InitTextureUVIndices(EMappingMode mapping, ELayerElementType type = kDiffuse);
    /// -1 where the coordinates are mapped in another way than by corner with indices. By point, the corner's
    /// point is the index.
    int GetTextureUVIndex(int polygon, int corner, ELayerElementType type = kDiffuse) const;
    /// Does nothing with coordinates that are mapped in another way.
    void SetTextureUVIndex(int polygon, int corner, int uvIndex, ELayerElementType type = kDiffuse);

    /// The texture channels that have coordinates in a layer.
    KArrayTemplate<ELayerElementType> GetAllChannelUV(int layer) const;
    /// The count of layers with any.
    int GetUVLayerCount() const;

    // ---- Normals of the first layer

    /// Gives each control point the mean normal of its corners; larger corners weigh more. They point to
    /// where the polygons run counter-clockwise, or clockwise.
    void ComputeVertexNormals(bool clockwise = false);
    /// Whether any stored normal agrees with the counter-clockwise one.
    bool CheckIfVertexNormalsCCW() const;
    /// Leaves the normal as it is when the corner has none.
    void GetPolygonVertexNormal(int polygon, int corner, KNyxVector4& normal) const;

    // ---- Edges. An edge joins two control points that follow each other in a polygon, and is listed by the
    // polygon vertex where one such side begins. Elements mapped by edge have one value for each list entry.

    /// Lists each edge once, in the order of the polygons.
    void BuildMeshEdgeArray();
    int GetMeshEdgeCount() const { return mEdges.GetCount(); }
    void SetMeshEdgeCount(int count);
    void SetMeshEdge(int edge, int polygonVertex);
    /// Replaces the list without a copy.
    void TakeMeshEdges(KArrayTemplate<int> edges);
    /// The list itself
    std::span<const int> GetMeshEdges() const { return {mEdges.begin(), mEdges.end()}; }
    /// Both control points are -1 when there is no such edge.
    void GetMeshEdgeVertices(int edge, int& a, int& b) const;
    /// The flag tells whether the edge runs from b to a.
    int GetMeshEdgeIndex(int a, int b, bool& isReversed) const;
    int GetMeshEdgeIndexForPolygon(int polygon, int corner) const;

    // These find a side and return the edge, -1 or false when there is no such side. With checkExisting they
    // refuse an edge that is listed already, as those for polygons always do.
    int AddMeshEdgeIndex(int a, int b, bool checkExisting);
    int SetMeshEdgeIndex(int edge, int a, int b, bool checkExisting);
    int AddMeshEdgeIndexForPolygon(int polygon, int corner);
    bool SetMeshEdgeIndex(int edge, int polygon, int corner);

    // The first search for a side or an edge takes as long as going over the whole mesh, and what it finds
    // out is kept until polygons change. The End functions free that memory earlier.
    void BeginGetMeshEdgeVertices() {}
    void EndGetMeshEdgeVertices() {}
    void BeginAddMeshEdgeIndex() { GetTopology(); }
    void EndAddMeshEdgeIndex() { mTopology.reset(); }

    /// Gives the polygons at each edge and the edges of each polygon.
    void ComputeComponentMaps(KNyxComponentMap& edgeToPolygons, KNyxComponentMap& polygonToEdges);

    // Creases of the first layer that has them. Whatever isn't there is 0, and can't be set.
    double GetEdgeCreaseInfo(int edge) const;
    bool SetEdgeCreaseInfo(int edge, double value);
    double GetVertexCreaseInfo(int controlPoint) const;
    bool SetVertexCreaseInfo(int controlPoint, double value);

    // ---- Removing polygons, with all that the layers hold for them

    /// Returns the polygon, -1 when there is none. Goes over the whole mesh: for many there is
    /// RemovePolygons.
    int RemovePolygon(int polygon);
    /// Removes all of these in the time of one, in whatever order they are listed, and returns their count.
    int RemovePolygons(std::vector<int> polygons);
    /// Whether a polygon passes twice through one control point.
    bool CheckSamePointTwice() const;
    /// Removes those polygons and returns their count.
    int RemoveBadPolygons();

    // ---- Splitting control points, for programs that know one normal and one texture coordinate a point

    /// A corner of a control point, and what it is to get.
    struct KDuplicateVertex
    {
        int mPolygonVertex;
        int mControlPoint; // its own one after the split
        KNyxVector4 mNormal;
        KNyxVector2 mUV;
        int mEdge; // of the side that begins here
    };
    using KSplitList = KArrayTemplate<KArrayTemplate<KDuplicateVertex>*>;
    /// Lists are only made for the first.
    enum ESplitObject : int { eSplitByNormal };

    /// Lists the corners of each control point: the first one keeps the point, the others are promised new
    /// ones. The caller deletes the lists.
    void BuildSplitList(KSplitList& list, ESplitObject what) const;
    /// Gives each corner a control point of its own, in skins and shapes too. The normals, and the texture
    /// coordinates of the channel, are then mapped by control point; the coordinates are those of the diffuse
    /// channel. Smoothing by edge is removed.
    void SplitPoints(ELayerElementType type = kDiffuse);
    /// The same by a list that the caller has changed.
    void SplitPointsForHardEdge(const KSplitList& list, ELayerElementType type = kDiffuse);
    /// Lists for each control point the one that it can merge into, or itself: both stand at the same place,
    /// and skins and shapes move them alike. Returns whether there is any to merge.
    bool BuildMergeList(KArrayTemplate<int>& list, ESplitObject what, bool unused = false) const;
    /// Undoes a split, but for the normals, which are then mapped by polygon vertex.
    void MergePointsForPolygonVerteNormals(const KArrayTemplate<int>& list);

    // ---- The object

    EAttributeType GetAttributeType() const override { return eMesh; }
    KString GetTypeName() const override { return "Mesh"; }
    KStringList GetTypeFlags() const override { return {}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KNyxMesh& operator=(const KNyxMesh& other);

protected:
    friend class KNyxGeometryConverter;

    void Destruct(bool recursive, bool dependents) override;
    /// The polygon where an edge begins.
    int FindPolygonIndex(int edge) const;
    bool IsBadPoly(int polygon) const;

private:
    bool HasPolygon(int polygon) const { return unsigned(polygon) < unsigned(mPolygons.GetCount()); }
    bool HasCorner(int polygon, int corner) const
    {
        return HasPolygon(polygon) && unsigned(corner) < unsigned(mPolygons[polygon].mSize);
    }
    void ClearPolygons();
    /// Adds up the normals of the corners with one place, as they are with the points there. The list must be
    /// zero before.
    void ComputeNormals(const KNyxVector4* points, std::span<KNyxVector4> normals,
                        std::span<const int> placesOfCorners) const;
    /// The place of a corner's value in the element's direct array; -1 when there is none.
    int FindValue(const KNyxLayerElement& element, int polygon, int corner) const;

    /// The shapes, each once.
    std::vector<KNyxShape*> ListShapes();
    /// As RearrangeElements, for the shapes as well.
    void RearrangeWithShapes(EMappingMode mapping, std::span<const int> sources);
    /// Control point i takes over all that the former point sources[i] had, in the shapes as well.
    void RearrangePoints(std::span<const int> sources);

    struct KLostEdge;
    std::vector<KLostEdge> MoveEdges(std::span<const int> corners);
    void FindLostEdges(std::vector<KLostEdge>& lostEdges);

    /// Cuts all polygons into triangles. The function gives the corners of a polygon's triangles, three for
    /// each; every triangle must be an ear of what those before it have left.
    void Triangulate(const std::function<std::span<const int>(int polygon)>& listTriangles);

    struct KSplit;
    template <class Function>
    void ForEachSplitCorner(Function function) const;
    void Apply(const KSplit& split, ELayerElementType type);
    /// Rearranges the points and gives the corners these new ones. Clusters and edges follow.
    void MoveCorners(std::span<const int> vertices, std::span<const int> sources);

    bool HasEdge(int edge) const { return unsigned(edge) < unsigned(mEdges.GetCount()); }
    KMeshTopology& GetTopology() const;
    using KCreaseArray = KNyxLayerElementArrayTemplate<double>;
    KCreaseArray* FindCreases(ELayerElementType type, EMappingMode mapping) const;

    // The first layer and its elements, made when they are missing. A type that is no channel has none.
    KNyxLayer& NeedLayer();
    KNyxLayerElementMaterial* NeedMaterials();
    KNyxLayerElementTexture* NeedTextures(ELayerElementType type);
    KNyxLayerElementUV* NeedUVs(ELayerElementType type);
    void SetLastTexture(ELayerElementType type, int texture);
    /// Null unless texture coordinates are mapped by polygon vertex and use indices.
    KIndexArray* GetUVIndices(ELayerElementType type) const;

    KArrayTemplate<KNyxPolygonRecord> mPolygons;
    KArrayTemplate<int> mPolygonVertices;
    KArrayTemplate<int> mEdges;
    MeshSmoothness mSmoothness{};
    int mPreviewDivisionLevels = 0;
    mutable std::unique_ptr<KMeshTopology> mTopology; // null when polygons have changed since
    mutable int mTopologyPointCount = 0;
};

} // namespace nyxsdk_cm_infra
