/*
 * Checks a mesh that keeps its polygons as runs in one flat array of corners, along with what
 * hangs on it: layer elements, normals, edges, creases and clones. A test fills mMesh through the
 * fixture's helpers or by direct calls, runs a step such as BuildMeshEdgeArray or
 * ComputeVertexNormals, and compares what the getters return. Order matters: elements are sized
 * from the points and polygons present when they are prepared, and edges are stored as positions
 * in the corner array, so polygons come first. Indices out of range are expected to give -1, 0,
 * false or an untouched output.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;
using Element = KNyxLayerElement;

class MeshTest : public ManagerTest
{
protected:
    // No call closes a polygon; the getters count the last one as it stands. An empty list leaves
    // a polygon without corners.
    void AddPolygon(std::initializer_list<int> points)
    {
        mMesh->BeginPolygon();
        for (int point : points)
            mMesh->AddPolygon(point);
    }
    void AddPoints(std::initializer_list<KNyxVector4> points)
    {
        // The current count serves as the index, so each point lands just behind the last one.
        for (const KNyxVector4& point : points)
            mMesh->SetControlPointAt(point, mMesh->GetControlPointsCount());
    }
    void MakeCube()
    {
        mMesh->InitControlPoints(8);
        // A polygon's last corner is stored as its complement, so ~2, which is -3, means point 2
        // and ends the polygon. The six quads share 12 edges, and the numbers expected in the edge
        // tests depend on this exact order of corners.
        mMesh->SetPolygons(
            std::array{0, 1, 3, ~2, 2, 3, 5, ~4, 4, 5, 7, ~6, 6, 7, 1, ~0, 1, 7, 5, ~3, 6, 0, 2, ~4});
    }
    static std::vector<int> Values(const KNyxLayerElementArrayTemplate<int>& array)
    {
        KNyxLockedArray<const int> values(array);
        // The values are copied out, so the result stays valid after the local view of the array
        // is gone.
        return {values.begin(), values.end()};
    }

    // This initializer runs after the base constructor but before SetUp, so mManager has to be
    // ready by the time the base is constructed.
    KNyxMesh* mMesh = KNyxMesh::Create(mManager, "mesh");
};

TEST_F(MeshTest, IsBuiltPolygonByPolygon)
{
    // A mesh without polygons counts as a triangle mesh, since nothing in it contradicts that.
    EXPECT_TRUE(mMesh->IsTriangleMesh());
    EXPECT_EQ(mMesh->GetPolygonVertices(), nullptr);
    mMesh->AddPolygon(5); // no polygon yet
    AddPolygon({0, 1, 2});
    EXPECT_TRUE(mMesh->IsTriangleMesh());
    mMesh->BeginPolygon(-1, -1, 7);
    for (int point : {2, 1, 3, 4})
        mMesh->AddPolygon(point);
    EXPECT_FALSE(mMesh->IsTriangleMesh());

    // Elements only come with values.
    ASSERT_EQ(mMesh->GetLayerCount(), 1);
    EXPECT_EQ(mMesh->GetLayer(0)->GetElements().GetCount(), 0);

    EXPECT_EQ(mMesh->GetPolygonCount(), 2);
    // 3 + 4 corners: the point 5 that was added before a polygon began has left no trace.
    EXPECT_EQ(mMesh->GetPolygonVertexCount(), 7);
    struct Case
    {
        int polygon, size, group, index, vertexIndex, lastVertex;
    };
    // The second polygon starts at corner 3, right behind the triangle. For the missing polygons 2
    // and -1, GetPolygonIndex gives -1 but GetPolygonVertexIndex gives 0, so 0 alone does not
    // prove that a polygon exists. Their size of -1 also makes the corner lookups below ask for
    // corners -2 and -1.
    for (auto [polygon, size, group, index, vertexIndex, lastVertex] :
         {Case{0, 3, -1, 0, 0, 2}, {1, 4, 7, 3, 3, 4}, {2, -1, -1, -1, 0, -1}, {-1, -1, -1, -1, 0, -1}}) {
        SCOPED_TRACE(polygon);
        EXPECT_EQ(mMesh->GetPolygonSize(polygon), size);
        EXPECT_EQ(mMesh->GetPolygonGroup(polygon), group);
        EXPECT_EQ(mMesh->GetPolygonIndex(polygon), index);
        EXPECT_EQ(mMesh->GetPolygonVertexIndex(polygon), vertexIndex);
        EXPECT_EQ(mMesh->GetPolygonVertex(polygon, size - 1), lastVertex);
        EXPECT_EQ(mMesh->GetPolygonVertex(polygon, size), -1);
    }
}

TEST_F(MeshTest, TakesAllPolygonsFromTheArrayOfAFile)
{
    AddPolygon({9, 9});
    mMesh->BuildMeshEdgeArray();
    // ~2 and ~3 close polygons of 3 and 1 corners, and the open rest 4, 5 still becomes a polygon
    // of 2. The earlier polygon {9, 9} is replaced, not extended.
    mMesh->SetPolygons(std::array{0, 1, ~2, ~3, 4, 5}); // the last one has no end
    // Edges name positions in the corner array, so a list built for the old polygons must not
    // survive the new ones.
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), 0);
    std::vector<int> sizes;
    for (const KNyxMesh::KNyxPolygonRecord& polygon : mMesh->GetPolygons())
        sizes.push_back(polygon.mSize);
    EXPECT_THAT(sizes, ElementsAre(3, 1, 2));
    // The stored corners are plain point indices; the complements that marked the ends are
    // decoded. The third polygon therefore starts at 3 + 1 = 4.
    EXPECT_THAT(std::span(mMesh->GetPolygonVertices(), 6), ElementsAre(0, 1, 2, 3, 4, 5));
    EXPECT_EQ(mMesh->GetPolygonIndex(2), 4);
    mMesh->SetPolygons({});
    EXPECT_EQ(mMesh->GetPolygonCount(), 0);
}

TEST_F(MeshTest, KeepsAnIndexForEachPolygonAndCorner)
{
    mMesh->BeginPolygon(2); // makes the element; it has no mapping yet
    KNyxMesh::KIndexArray* materials = nullptr;
    EXPECT_FALSE(mMesh->GetMaterialIndices(&materials));
    ASSERT_NE(mMesh->GetLayer(0)->GetMaterials(), nullptr);

    mMesh->Reset();
    // The mappings are set before the polygons begin, so that BeginPolygon and AddPolygon have
    // somewhere to record the indices they are given.
    mMesh->InitMaterialIndices(Element::eByPolygon);
    mMesh->InitTextureIndices(Element::eByPolygon, Element::eDiffuseTextures);
    mMesh->InitTextureUVIndices(Element::eByPolygonVertex);
    for (int polygon = 0; polygon < 3; ++polygon) {
        mMesh->BeginPolygon(10 + polygon, 20 + polygon);
        // The second argument is the UV index, which runs on over the polygons: corner 1 of
        // polygon 2 gets 3 * 2 + 1 = 7.
        for (int corner = 0; corner < 3; ++corner)
            mMesh->AddPolygon(corner, 3 * polygon + corner);
    }
    ASSERT_TRUE(mMesh->GetMaterialIndices(&materials));
    EXPECT_THAT(Values(*materials), ElementsAre(10, 11, 12));
    KNyxMesh::KIndexArray* textures = nullptr;
    ASSERT_TRUE(mMesh->GetTextureIndices(&textures, Element::eDiffuseTextures));
    EXPECT_THAT(Values(*textures), ElementsAre(20, 21, 22));
    EXPECT_FALSE(mMesh->GetTextureIndices(&textures, Element::eBumpTextures));
    EXPECT_EQ(mMesh->GetTextureUVIndex(2, 1), 7);
    EXPECT_EQ(mMesh->GetTextureUVIndex(2, 3), -1);
    mMesh->SetTextureUVIndex(2, 1, 5);
    EXPECT_EQ(mMesh->GetTextureUVIndex(2, 1), 5);

    // The first polygon makes the textures of the channels that it has.
    mMesh->Reset();
    // The array is indexed by element type and needs an entry for each of them; -1 means that the
    // polygon has no texture in that channel.
    std::vector<int> channels(Element::eElementTypeCount, -1);
    channels[Element::eNormalMapTextures] = 0;
    mMesh->BeginPolygonExt(-1, channels.data());
    ASSERT_EQ(mMesh->GetLayer(0)->GetElements().GetCount(), 1);
    EXPECT_NE(mMesh->GetLayer(0)->GetNormalMapTextures(), nullptr);
}

TEST_F(MeshTest, PreparesElementsForAMapping)
{
    mMesh->InitMaterialIndices(Element::eByControlPoint); // no points yet
    // The pointer is kept through the later InitMaterialIndices calls, which have to reuse this
    // element instead of making a new one.
    const KNyxLayerElementMaterial* materials = mMesh->GetLayer(0)->GetMaterials();
    EXPECT_EQ(materials->GetMappingMode(), Element::eNoMapping);
    EXPECT_EQ(materials->GetReferenceMode(), Element::eIndexToDirect);
    mMesh->InitControlPoints(4);
    AddPolygon({0, 1, 2});
    AddPolygon({0, 2, 3});
    struct Case
    {
        Element::EMappingMode asked, materials;
        int materialCount;
        Element::EMappingMode uvs;
        Element::EReferenceMode uvReference;
    };
    // Materials and UVs accept different mappings. Asked for eByPolygonVertex, materials fall back
    // to one index for the whole mesh; asked for eByPolygon, UVs end up without a mapping.
    // Material counts follow the mesh: 4 points, 2 polygons or a single entry.
    for (const Case& c : {
             Case{Element::eByControlPoint, Element::eByControlPoint, 4, Element::eByControlPoint,
                  Element::eDirect},
             {Element::eByPolygon, Element::eByPolygon, 2, Element::eNoMapping, Element::eDirect},
             {Element::eByPolygonVertex, Element::eAllSame, 1, Element::eByPolygonVertex,
              Element::eIndexToDirect},
             {Element::eAllSame, Element::eAllSame, 1, Element::eAllSame, Element::eDirect},
         }) {
        SCOPED_TRACE(c.asked);
        mMesh->InitMaterialIndices(c.asked);
        EXPECT_EQ(materials->GetMappingMode(), c.materials);
        EXPECT_EQ(materials->GetIndexArray().GetCount(), c.materialCount);
        mMesh->InitTextureUVIndices(c.asked, Element::eBumpTextures);
        EXPECT_EQ(mMesh->GetLayer(0)->GetBumpUV()->GetMappingMode(), c.uvs);
        EXPECT_EQ(mMesh->GetLayer(0)->GetBumpUV()->GetReferenceMode(), c.uvReference);
    }

    EXPECT_EQ(mMesh->GetTextureUVCount(), 0);
    mMesh->AddTextureUV({1, 2}); // there is no element
    mMesh->InitTextureUV(2);
    mMesh->AddTextureUV({1, 2});
    // Two come from InitTextureUV and one from the second AddTextureUV; the call made before the
    // element existed added nothing.
    EXPECT_EQ(mMesh->GetTextureUVCount(), 3);
    mMesh->InitTextureUV(1, Element::eNormals); // no channel
    // Diffuse is listed first although the bump UVs were made earlier, so the order is not that of
    // creation.
    KArrayTemplate<Element::ELayerElementType> channels = mMesh->GetAllChannelUV(0);
    EXPECT_THAT(std::span(channels.begin(), channels.end()),
                ElementsAre(Element::eDiffuseTextures, Element::eBumpTextures));
    EXPECT_EQ(mMesh->GetAllChannelUV(1).GetCount(), 0);
    EXPECT_EQ(mMesh->GetUVLayerCount(), 1);
}

TEST_F(MeshTest, ComputesNormalsThatWeighWithTheCorners)
{
    // A square of side 2 in the floor, with a triangle that stands up from its edge 0-1; point 5 is unused.
    AddPoints({{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {0, 0, 1}, {9, 9, 9}});
    AddPolygon({0, 1, 2, 3});
    // It runs along the shared edge from 1 to 0, against the square's 0 to 1, so both polygons
    // show the same side.
    AddPolygon({1, 0, 4});
    // A polygon with no area, one with bad point indices and one without corners must add nothing
    // to the sums, not even at the valid points 0, 1 and 3.
    AddPolygon({3, 3, 3});
    AddPolygon({0, 77, -1, 1}); // as damaged files have it
    AddPolygon({});
    mMesh->ComputeVertexNormals();
    const KNyxLayerElementNormal& normals = *mMesh->GetLayer(0)->GetNormals();
    EXPECT_EQ(normals.GetMappingMode(), Element::eByControlPoint);
    // At point 0 the square's corner spans 4, the triangle's 2.
    const KNyxVector4 expected[] = {{0, 2 / std::sqrt(20.0), 4 / std::sqrt(20.0)},
                                    {0, 2 / std::sqrt(20.0), 4 / std::sqrt(20.0)},
                                    {0, 0, 1},
                                    {0, 0, 1},
                                    {0, 1, 0},
                                    {0, 0, 0}};
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(normals.GetDirectArray().GetAt(i), expected[i]) << i;
        EXPECT_EQ(normals.GetDirectArray().GetAt(i)[3], 1) << i;
    }
    EXPECT_TRUE(mMesh->CheckIfVertexNormalsCCW());

    // The flag turns the normals over. They are recomputed in the same element, so the reference
    // taken above still shows the new values.
    mMesh->ComputeVertexNormals(true);
    EXPECT_EQ(normals.GetDirectArray().GetAt(2), KNyxVector4(0, 0, -1));
    // That of the unused point is the same either way.
    mMesh->SetControlPointNormalAt({1, 1, 1}, 5);
    EXPECT_FALSE(mMesh->CheckIfVertexNormalsCCW());
}

TEST_F(MeshTest, ComputesNormalsOfOneSideForConcaveAndStraightCorners)
{
    // An L-shaped floor; corners 1 and 5 lie on straight sides, the latter not quite.
    AddPoints({{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {4, 2, 0}, {2, 2, 0}, {2, 3, 0.01}, {2, 4, 0}, {0, 4, 0}});
    // Corner products alone would fail here. At corner 4 the outline turns inward, so its product
    // points down; at corner 1 it is zero; at corner 5 the slight lift makes it point sideways
    // along x. Each corner still has to get the upward side of the whole polygon.
    AddPolygon({0, 1, 2, 3, 4, 5, 6, 7});
    mMesh->ComputeVertexNormals();
    for (int i = 0; i < 8; ++i)
        EXPECT_NEAR(mMesh->GetNormals()->GetAt(i)[2], 1, 1e-3) << i;
}

TEST_F(MeshTest, FindsTheNormalOfACorner)
{
    AddPolygon({2, 1, 0});
    AddPolygon({0, 1, 3});
    mMesh->InitControlPoints(4);
    mMesh->InitNormals(6);
    KNyxLayerElementNormal& normals = *mMesh->GetLayer(0)->GetNormals();
    for (int i = 0; i < 6; ++i) {
        normals.GetDirectArray().SetAt(i, KNyxVector4(i, 0, 0));
        // The indices run backwards, so a direct and an indexed lookup of the same place give
        // different numbers.
        normals.GetIndexArray().Add(5 - i);
    }
    struct Case
    {
        Element::EMappingMode mapping;
        double direct, indexed; // of the last corner
    };
    // The last corner is corner 5 of the mesh, point 3 and part of polygon 1, which gives the
    // direct values; the indexed ones are 5 minus that. With eAllSame the output keeps its initial
    // -1.
    for (auto [mapping, direct, indexed] : {Case{Element::eByPolygonVertex, 5, 0},
                                            {Element::eByControlPoint, 3, 2},
                                            {Element::eByPolygon, 1, 4},
                                            {Element::eAllSame, -1, -1}}) {
        SCOPED_TRACE(mapping);
        normals.SetMappingMode(mapping);
        KNyxVector4 normal(-1, 0, 0);
        normals.SetReferenceMode(Element::eDirect);
        mMesh->GetPolygonVertexNormal(1, 2, normal);
        EXPECT_EQ(normal[0], direct);
        normals.SetReferenceMode(Element::eIndexToDirect);
        mMesh->GetPolygonVertexNormal(1, 2, normal);
        EXPECT_EQ(normal[0], indexed);
        // There is no polygon 2, so the normal from the call before has to remain.
        mMesh->GetPolygonVertexNormal(2, 0, normal);
        EXPECT_EQ(normal[0], indexed);
    }
}

TEST_F(MeshTest, ListsItsEdges)
{
    MakeCube();
    mMesh->BuildMeshEdgeArray();
    // Each entry is the corner where an edge's first side starts. Corner 4 is missing because its
    // side 2-3 was already listed from corner 2 as 3-2.
    EXPECT_THAT(mMesh->GetMeshEdges(), ElementsAre(0, 1, 2, 3, 5, 6, 7, 9, 10, 11, 13, 15));
    bool isReversed = true;
    EXPECT_EQ(mMesh->GetMeshEdgeIndex(1, 3, isReversed), 1);
    EXPECT_FALSE(isReversed);
    EXPECT_EQ(mMesh->GetMeshEdgeIndex(3, 1, isReversed), 1);
    EXPECT_TRUE(isReversed);
    EXPECT_EQ(mMesh->GetMeshEdgeIndex(0, 7, isReversed), -1);
    // Side 0 of polygon 5 runs from 6 to 0, the reverse of corner 15, which is entry 11.
    EXPECT_EQ(mMesh->GetMeshEdgeIndexForPolygon(5, 0), 11);
    int a, b;
    mMesh->GetMeshEdgeVertices(3, a, b); // the last side of the first polygon
    EXPECT_EQ(std::pair(a, b), std::pair(2, 0));
    mMesh->GetMeshEdgeVertices(12, a, b);
    EXPECT_EQ(std::pair(a, b), std::pair(-1, -1));

    KNyxMesh::KNyxComponentMap polygonsOfEdges, edgesOfPolygons;
    mMesh->ReservePolygonCount(100'000); // moves the polygons
    mMesh->ComputeComponentMaps(polygonsOfEdges, edgesOfPolygons);
    // The last offset is the total: 12 edges with 2 polygons each, and below 6 polygons with 4
    // edges each.
    EXPECT_EQ(polygonsOfEdges.mOffsets[12], 24);
    EXPECT_EQ(edgesOfPolygons.mOffsets[6], 24);

    // A list made by hand follows changes, also those of the polygons.
    mMesh->BeginAddMeshEdgeIndex();
    mMesh->SetMeshEdgeCount(0);
    mMesh->SetMeshEdgeCount(2);
    EXPECT_EQ(mMesh->GetMeshEdgeIndex(0, 1, isReversed), 0); // new entries name the first side
    EXPECT_EQ(mMesh->GetMeshEdgeIndex(1, 3, isReversed), -1);
    mMesh->SetMeshEdgeCount(0);
    // Entry 0 becomes corner 5, the side from 3 to 5, although 5 to 3 was asked for: the first
    // side in polygon order is stored. The next calls fail because the edge is already listed or,
    // for 0-7, because no polygon has it yet.
    EXPECT_EQ(mMesh->AddMeshEdgeIndex(5, 3, true), 0);
    EXPECT_EQ(mMesh->AddMeshEdgeIndex(3, 5, true), -1);
    EXPECT_EQ(mMesh->AddMeshEdgeIndex(0, 7, false), -1);
    EXPECT_EQ(mMesh->AddMeshEdgeIndexForPolygon(1, 1), -1);
    EXPECT_EQ(mMesh->AddMeshEdgeIndexForPolygon(1, 0), 1);
    EXPECT_THAT(mMesh->GetMeshEdges(), ElementsAre(5, 2));
    // Side 2 of polygon 0 is already entry 1, and an edge may not be listed twice.
    EXPECT_FALSE(mMesh->SetMeshEdgeIndex(0, 0, 2));
    EXPECT_TRUE(mMesh->SetMeshEdgeIndex(0, 0, 0));
    EXPECT_EQ(mMesh->SetMeshEdgeIndex(1, 5, 3, true), 1);
    EXPECT_THAT(mMesh->GetMeshEdges(), ElementsAre(0, 5));
    AddPolygon({0, 7});
    EXPECT_EQ(mMesh->AddMeshEdgeIndex(0, 7, true), 2);
    mMesh->SetMeshEdge(2, 99); // as damaged files have it
    mMesh->GetMeshEdgeVertices(2, a, b);
    EXPECT_EQ(std::pair(a, b), std::pair(-1, -1));
}

TEST_F(MeshTest, ListsEdgesOfCornersThatWereWrittenDirectly)
{
    mMesh->InitControlPoints(6);
    AddPolygon({0, 1, 2, 3});
    AddPolygon({1, 4, 5, 2});
    mMesh->BuildMeshEdgeArray();
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), 7);
    // Overwrites the second quad with the first through the raw pointer, which tells the mesh
    // nothing. The rebuild has to read the corners again: 8 sides with one shared give 7 edges
    // before, and two equal quads give 4 after.
    std::copy_n(mMesh->GetPolygonVertices(), 4, mMesh->GetPolygonVertices() + 4);
    mMesh->BuildMeshEdgeArray();
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), 4);
}

TEST_F(MeshTest, KeepsCreases)
{
    MakeCube();
    mMesh->BuildMeshEdgeArray();
    // An edge exists, but there is no crease element to hold its value.
    EXPECT_FALSE(mMesh->SetEdgeCreaseInfo(0, 1));
    KNyxLayer& layer = *mMesh->GetLayer(0);
    layer.SetEdgeCrease(KNyxLayerElementCrease::Create(mMesh, ""));
    layer.SetVertexCrease(KNyxLayerElementCrease::Create(mMesh, ""));
    layer.GetEdgeCrease()->SetMappingMode(Element::eByEdge);
    layer.GetVertexCrease()->SetMappingMode(Element::eByControlPoint);
    EXPECT_FALSE(mMesh->SetVertexCreaseInfo(0, 1)); // no values yet
    layer.GetEdgeCrease()->GetDirectArray().SetCount(12);
    layer.GetVertexCrease()->GetDirectArray().SetCount(20); // more than points
    struct Case
    {
        int index;
        bool hasEdge, hasPoint;
    };
    // Index 11 is a valid edge but not a point: the cube has 8 points, and the 20 values in the
    // array do not widen that range.
    for (auto [index, hasEdge, hasPoint] :
         {Case{0, true, true}, {11, true, false}, {12, false, false}, {-1, false, false}}) {
        SCOPED_TRACE(index);
        EXPECT_EQ(mMesh->SetEdgeCreaseInfo(index, 0.5), hasEdge);
        EXPECT_EQ(mMesh->GetEdgeCreaseInfo(index), hasEdge ? 0.5 : 0);
        EXPECT_EQ(mMesh->SetVertexCreaseInfo(index, 0.25), hasPoint);
        EXPECT_EQ(mMesh->GetVertexCreaseInfo(index), hasPoint ? 0.25 : 0);
    }
    // The value 0.5 is still stored, but it is not read as an edge's crease under another mapping.
    layer.GetEdgeCrease()->SetMappingMode(Element::eByPolygon);
    EXPECT_EQ(mMesh->GetEdgeCreaseInfo(0), 0);
}

TEST_F(MeshTest, IsCopied)
{
    MakeCube();
    mMesh->BuildMeshEdgeArray();
    mMesh->ComputeVertexNormals();
    mMesh->SetMeshSmoothness(KNyxMesh::MeshSmoothness(2));
    mMesh->SetMeshPreviewDivisionLevels(3);
    // Both kinds of clone have to carry the polygons, edges, normals and display settings.
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxMesh* clone = mMesh->TypedClone(nullptr, type);
        ASSERT_NE(clone, nullptr);
        EXPECT_EQ(clone->GetPolygonVertex(5, 3), 4);
        EXPECT_EQ(clone->GetMeshEdgeCount(), 12);
        EXPECT_EQ(clone->GetNormals()->GetCount(), 8);
        EXPECT_EQ(clone->GetMeshSmoothness(), 2);
        EXPECT_EQ(clone->GetMeshPreviewDivisionLevels(), 3);
    }
    // A value that names no kind of clone yields null instead of a default copy.
    EXPECT_EQ(mMesh->Clone(nullptr, KNyxObject::ECloneType(0)), nullptr);

    auto* node = KNyxNode::Create(mManager, "");
    node->SetNodeAttribute(mMesh);
    // The mesh stays the default attribute. GetNurb also finds an added attribute, whereas
    // GetCamera looks at the default one alone.
    node->AddNodeAttribute(KNyxNurb::Create(mManager, ""));
    node->AddNodeAttribute(KNyxCamera::Create(mManager, ""));
    EXPECT_EQ(node->GetMesh(), mMesh);
    EXPECT_EQ(node->GetGeometry(), mMesh);
    EXPECT_NE(node->GetNurb(), nullptr);
    EXPECT_EQ(node->GetPatch(), nullptr);
    EXPECT_EQ(node->GetCamera(), nullptr); // it is not the default attribute
    EXPECT_STREQ(node->GetTypeName(), "Mesh");
}
