/*
 * Checks mesh conversions whose results can be written down exactly: the order and area of
 * triangles, smoothing by edge and by polygon, one point for each corner, and parts split by
 * material. Outlines are laid in the plane z = 0 and turned into meshes by the fixture, then
 * converted and read back as flat lists of corners or smoothing values. Several tests feed the
 * outcome of one conversion to the next on the same mesh, so the order of their calls matters.
 */
#include "nyxfilesdk/geometry/conversion/ear_clipping.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>
#include <numeric>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;
using Element = KNyxLayerElement;
using Outline = std::vector<std::pair<double, double>>;

class MeshConversionTest : public ManagerTest
{
protected:
    KNyxMesh* MakeMesh(const Outline& points, const std::vector<int>& polygons)
    {
        auto* mesh = KNyxMesh::Create(mManager, "");
        for (auto [x, y] : points)
            mesh->SetControlPointAt({x, y, 0}, mesh->GetControlPointsCount());
        mesh->SetPolygons(polygons);
        return mesh;
    }
    KNyxMesh* MakePolygon(const Outline& points, double normalZ)
    {
        // The polygon takes the points in order, and the end of the list closes it without a
        // complemented corner. Only the normal at index 0 is set. Its z tells which side is the
        // front and may contradict the direction of the outline.
        std::vector<int> corners(points.size());
        std::iota(corners.begin(), corners.end(), 0);
        KNyxMesh* mesh = MakeMesh(points, corners);
        mesh->InitNormals();
        mesh->GetNormals()->SetAt(0, {0, 0, normalZ});
        return mesh;
    }
    /// Four quads in a row. Edges 1, 5 and 8 lie between them.
    KNyxMesh* MakeStrip()
    {
        // Even points lie at y = 0, odd ones at y = 1. Edges are numbered as the polygons first
        // meet them: the first quad has 0 to 3, and each further quad shares one and adds three,
        // so there are 4 + 3 * 3 = 13.
        return MakeMesh({{0, 0}, {0, 1}, {1, 0}, {1, 1}, {2, 0}, {2, 1}, {3, 0}, {3, 1}, {4, 0}, {4, 1}},
                        {0, 2, 3, ~1, 2, 4, 5, ~3, 4, 6, 7, ~5, 6, 8, 9, ~7});
    }
    static std::vector<int> GetVertices(const KNyxMesh* mesh)
    {
        return {mesh->GetPolygonVertices(), mesh->GetPolygonVertices() + mesh->GetPolygonVertexCount()};
    }
    static std::vector<int> GetSmoothing(const KNyxMesh* mesh)
    {
        // Serves for values by edge and by polygon alike, but layer 0 must have a smoothing
        // element. The values are copied out before the lock ends.
        KNyxLockedArray<const int> values(mesh->GetLayer(0)->GetSmoothing()->GetDirectArray());
        return {values.begin(), values.end()};
    }

    KNyxGeometryConverter mConverter{mManager};
};

TEST_F(MeshConversionTest, ClipsEarsInAFixedOrder)
{
    const Outline square = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    // Corner 0 is dented inwards, since (1, 0.5) lies above the line from (0, 0) to (2, 0). It
    // cannot be cut off as an ear, so all three triangles contain it.
    const Outline pentagon = {{1, 0.5}, {2, 0}, {2, 2}, {0, 2}, {0, 0}};
    // The outlines run anticlockwise, which agrees with normal 1. For 0 and -1 the square is cut
    // from another corner, yet its triangles keep the direction of the outline.
    const std::tuple<Outline, double, std::vector<int>> cases[] = {
        {square, 1, {3, 0, 1, 3, 1, 2}},
        {square, 0, {0, 1, 2, 2, 3, 0}},
        {square, -1, {0, 1, 2, 2, 3, 0}},
        {pentagon, 1, {3, 4, 0, 2, 3, 0, 2, 0, 1}},
    };
    for (const auto& [outline, normal, expected] : cases) {
        bool status = true;
        EXPECT_EQ(GetVertices(mConverter.TriangulateMesh2(MakePolygon(outline, normal), status)), expected);
        EXPECT_TRUE(status);
    }
    KNyxMesh* source = MakePolygon(square, 0);
    KNyxMesh* mesh = MakeMesh({}, {});
    int triangles[6];
    // Here the normal is an argument. The one against the outline comes first: it must yield no
    // triangles and add none to the mesh, because the comparison after the loop allows only the
    // six corners of the second call.
    for (auto [normal, count] : {std::pair{-1.0, 0}, {1.0, 2}}) {
        EXPECT_EQ(mConverter.TriangulatePolygon(mesh, source->GetControlPoints(),
                                                source->GetPolygonVertices(), triangles, 0, {0, 0, normal},
                                                -1, 4, 0),
                  count);
    }
    EXPECT_THAT(triangles, testing::ElementsAreArray(GetVertices(mesh)));
}

TEST_F(MeshConversionTest, TrianglesCoverConcavePolygons)
{
    Outline comb = {{0, 0}, {2000, 0}}; // of a thousand teeth
    for (int x = 2000; x > 0; x -= 2)
        comb.insert(comb.end(), {{x, 3}, {x - 1, 1}});
    // The comb has a mean height of 2 over a width of 2000. Only over the last unit does it fall
    // from 1 to 0 instead of rising to 3, an area of 0.5 in place of 2, hence the 1.5 taken off.
    // The hole is joined to its square by a bridge walked both ways: 16 - 4 = 12.
    const std::pair<Outline, double> cases[] = {
        {comb, 2000 * 2 - 0.5 * 3},
        {{{0, 0}, {5, 0}, {5, 3}, {4, 3}, {4, 1}, {3, 1}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}},
         11},
        {{{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}, {1, 1}, {1, 3}, {3, 3}, {3, 1}, {1, 1}}, 12}, // a hole
        {{{0, 0}, {2, 1}, {2, 1}, {4, 0}, {2, 3}}, 4},
        {{{0, 0}, {6, 0}, {6, 4}, {3, 4}, {3, 1}, {3, 4}, {0, 4}}, 24}, // a slit
        {{{0, 0}, {1, 0}, {1, 0}, {0, 0}}, 0},
    };
    for (const auto& [outline, area] : cases) {
        // The normal may agree, be zero or point the other way; the area and direction of the
        // triangles must be the same.
        for (double normal : {1, 0, -1}) {
            KNyxMesh* source = MakePolygon(outline, normal);
            source->BuildMeshEdgeArray();
            bool status = true;
            for (KNyxMesh* mesh :
                 {mConverter.TriangulateMesh2(source, status), mConverter.TriangulateMesh(source)}) {
                EXPECT_TRUE(status);
                ASSERT_EQ(mesh->GetPolygonCount(), int(outline.size()) - 2);
                double sum = 0;
                for (int i = 0; i < mesh->GetPolygonCount(); ++i) {
                    auto at = [&](int corner) {
                        return mesh->GetControlPoints()[mesh->GetPolygonVertex(i, corner)];
                    };
                    // The z of the cross product is twice the signed area. As no triangle may be
                    // negative, a sum equal to the area of the outline leaves no room for overlaps
                    // or triangles outside it.
                    double twice = (at(1) - at(0)).CrossProduct(at(2) - at(0))[2];
                    EXPECT_GE(twice, 0);
                    sum += twice / 2;
                    for (int corner = 0; corner < 3; ++corner)
                        EXPECT_GE(mesh->GetMeshEdgeIndexForPolygon(i, corner), 0);
                }
                // Coordinates are whole numbers, so the halves add up without rounding and can be
                // compared exactly.
                EXPECT_EQ(sum, area);
                // An outline of n corners has n sides and is cut by n - 3 diagonals: 2n - 3 edges.
                EXPECT_EQ(mesh->GetMeshEdgeCount(), 2 * int(outline.size()) - 3);
                // The first n edges must still be the sides in their old order, edge i starting at
                // point i. Diagonals come after them, so data stored by edge would keep its place.
                for (int edge = 0, a, b; edge < int(outline.size()); ++edge) {
                    mesh->GetMeshEdgeVertices(edge, a, b);
                    EXPECT_EQ(a, edge);
                }
            }
        }
    }
}

TEST_F(MeshConversionTest, CutsWhatHasNoEarsInZigZag)
{
    bool status = true;
    // After the square the outline returns to (0, 0) and runs round a second loop that crosses the
    // first. The status turns false, but there are still 9 - 2 = 7 triangles.
    const Outline crossed = {{0, 0}, {9, 0}, {9, 9}, {0, 9}, {0, 0}, {-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
    EXPECT_EQ(mConverter.TriangulateMesh2(MakePolygon(crossed, 1), status)->GetPolygonCount(), 7);
    EXPECT_FALSE(status);
    // There is one point, so the indices 7, 8 and 9 of the first polygon lead nowhere. The second
    // polygon has only two corners.
    KNyxMesh* damaged = MakeMesh({{0, 0}}, {0, 7, 8, ~9, 0, ~0});
    KEarClipper clipper;
    // Cut returns corner numbers within the polygon, not point indices, so even this polygon gets
    // a usable answer.
    EXPECT_THAT(clipper.Cut(*damaged, 0), ElementsAre(0, 1, 2, 2, 3, 0));
    EXPECT_TRUE(clipper.Cut(*damaged, 1).empty());
}

TEST_F(MeshConversionTest, ConvertsNormalsEdgesAndGroups)
{
    KNyxMesh* mesh = MakeStrip();
    EXPECT_FALSE(mConverter.ComputeEdgeSmoothingFromNormals(mesh));
    mesh->InitNormals(16);
    // Normal 6 belongs to point 5 in the second quad and differs from its neighbour across edge 5
    // by 2e-6, enough to make that edge hard. Normal 1 belongs to point 2 at edge 1, and its
    // difference of 5e-7 still counts as equal.
    mesh->GetNormals()->SetAt(6, {2e-6, 0, 0});
    mesh->GetNormals()->SetAt(1, {5e-7, 0, 0});
    ASSERT_TRUE(mConverter.ComputeEdgeSmoothingFromNormals(mesh));
    // Only the inner edges 1 and 8 are smooth. Edges with a polygon on one side alone are hard
    // here.
    EXPECT_THAT(GetSmoothing(mesh), ElementsAre(0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0));
    // The smoothing is by edge at this point, so there are no polygon groups to start from.
    EXPECT_FALSE(mConverter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh));
    ASSERT_TRUE(mConverter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
    // Edge 1 joins the first two quads and edge 8 the last two. The hard edge 5 keeps the pairs in
    // different groups, with the bits 1 and 2.
    EXPECT_THAT(GetSmoothing(mesh), ElementsAre(1, 1, 2, 2));

    mesh->SetMeshEdgeCount(0);
    KArrayTemplate<int> edges, values;
    // Works out the 13 edges for the caller but must not store them in the mesh.
    ASSERT_TRUE(KNyxGeometryConverter::ListEdgeSmoothing(*mesh, 0, edges, values));
    EXPECT_EQ(edges.GetCount(), 13);
    EXPECT_EQ(mesh->GetMeshEdgeCount(), 0);
    ASSERT_TRUE(mConverter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh));
    // Edge 5 is hard because the groups 1 and 2 have no bit in common. Outer edges come out
    // smooth, unlike those computed from normals.
    EXPECT_THAT(GetSmoothing(mesh), ElementsAre(1, 1, 1, 1, 1, 0, 1, 1, 1, 1, 1, 1, 1));
}

TEST_F(MeshConversionTest, FindsNoMoreThan32Groups)
{
    // Pairs of triangles, each joined by a smooth edge. One hard edge is shared by all.
    std::vector<int> polygons, groups;
    for (int i = 0; i < 40; ++i) {
        // Both triangles of pair i contain the edge from 1 to 2 + 2i, and the first also contains
        // the edge from 0 to 1, which becomes edge 0.
        polygons.insert(polygons.end(), {0, 1, ~(2 + 2 * i), 1, 2 + 2 * i, ~(3 + 2 * i)});
        // The pairs meet at the hard edge, so no two may share a bit. An int has 32 of them, which
        // leaves the pairs from 32 on with 0 and makes the call return false.
        groups.insert(groups.end(), 2, i < 32 ? int(1u << i) : 0);
    }
    KNyxMesh* mesh = MakeMesh(Outline(82), polygons);
    mesh->BuildMeshEdgeArray();
    auto* smoothing = KNyxLayerElementSmoothing::Create(mesh, "");
    mesh->GetLayer(0)->SetSmoothing(smoothing);
    smoothing->SetMappingMode(Element::eByEdge);
    for (int edge = 0; edge < mesh->GetMeshEdgeCount(); ++edge)
        smoothing->GetDirectArray().Add(edge > 0);
    EXPECT_FALSE(mConverter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
    EXPECT_EQ(GetSmoothing(mesh), groups);
    // With that edge smooth, one group serves.
    smoothing->SetMappingMode(Element::eByEdge);
    // The conversion replaced the values by one for each of the 80 triangles. There are 1 + 4 * 40
    // = 161 edges, so the array must grow before it is filled by edge again.
    smoothing->GetDirectArray().Resize(mesh->GetMeshEdgeCount());
    for (int edge = 0; edge < mesh->GetMeshEdgeCount(); ++edge)
        smoothing->GetDirectArray().SetAt(edge, 1);
    EXPECT_TRUE(mConverter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
    EXPECT_EQ(GetSmoothing(mesh), std::vector<int>(80, 1));
}

TEST_F(MeshConversionTest, GivesEachCornerAPoint)
{
    KNyxMesh* mesh = MakeStrip();
    mesh->BuildMeshEdgeArray();
    auto* skin = KNyxSkin::Create(mManager, "");
    auto* cluster = KNyxCluster::Create(mManager, "");
    cluster->AddControlPointIndex(2, 0.5);
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    mesh->InitNormals();
    // InitNormals without a count does not give normals by corner, so the call is refused. With
    // 16, one for each corner, it works.
    EXPECT_FALSE(mConverter.EmulateNormalsByPolygonVertex(mesh));
    mesh->InitNormals(16);
    ASSERT_TRUE(mConverter.EmulateNormalsByPolygonVertex(mesh));
    EXPECT_EQ(mesh->GetLayer(0)->GetNormals()->GetMappingMode(), Element::eByControlPoint);
    // Points are now numbered like corners. Corner 0 of the second quad is the fifth corner, and
    // its point 4 has the position of the old point 2.
    EXPECT_EQ(mesh->GetPolygonVertex(1, 0), 4);
    EXPECT_EQ(mesh->GetControlPoints()[4], KNyxVector4(1, 0, 0));
    // The quads no longer share points, so they share no edges either: 4 * 4.
    EXPECT_EQ(mesh->GetMeshEdgeCount(), 16);
    ASSERT_EQ(cluster->GetControlPointIndicesCount(), 2);
    // The old point 2 was used by corners 1 and 4. Both new points stay in the cluster, each with
    // the full weight and not a part of it.
    EXPECT_THAT(std::span(cluster->GetControlPointIndices(), 2), ElementsAre(1, 4));
    EXPECT_EQ(cluster->GetControlPointWeights()[1], 0.5);
}

TEST_F(MeshConversionTest, SplitsByMaterial)
{
    KNyxMesh* mesh = MakeStrip();
    EXPECT_FALSE(mConverter.SplitMeshPerMaterial(mesh));
    auto* other = KNyxNode::Create(mManager, "other");
    auto* node = KNyxNode::Create(mManager, "Body");
    other->SetNodeAttribute(mesh);
    node->SetNodeAttribute(mesh);
    for (const char* name : {"former", "a", "b"})
        node->AddMaterial(KNyxSurfaceMaterial::Create(mManager, name));
    mesh->InitMaterialIndices(Element::eByPolygon);
    mesh->InitNormals();
    // The last polygon names a material that does not exist. It still gets a part of its own.
    for (int i = 0; int material : {1, 2, 2, 9})
        mesh->GetLayer(0)->GetMaterials()->GetIndexArray().SetAt(i++, material);
    node->GetMaterial(0)->Destroy(); // the others have other numbers from now on
    mesh->GetNormals()->SetAt(4, {0, 0, 4});
    mesh->InitTextureUVIndices(Element::eAllSame);
    mesh->AddTextureUV({1, 2});
    Element* colors = mesh->GetLayer(0)->CreateLayerElementOfType(Element::eVertexColors);
    colors->SetMappingMode(Element::eByPolygonVertex);
    colors->SetReferenceMode(Element::eIndexToDirect);
    for (int i = 0; i < 16; ++i) {
        mesh->GetLayer(0)->GetVertexColors()->GetDirectArray().Add(KNyxColor(i / 16.0, 0, 0, 1));
        // The indices run backwards so that a copy which confuses corner numbers with color
        // numbers is found out.
        colors->GetIndexArray().Add(15 - i);
    }

    ASSERT_TRUE(mConverter.SplitMeshPerMaterial(mesh));
    EXPECT_EQ(node->GetMesh(), mesh);
    // The original stays, and three parts join it on both nodes: polygon 0, polygons 1 and 2, and
    // polygon 3.
    ASSERT_EQ(other->GetSrcObjectCount<KNyxMesh>(), 4);
    auto* part = node->GetSrcObject<KNyxMesh>(2);
    EXPECT_STREQ(part->GetName(), "Body_1");
    // Points are renumbered as the part first meets them: 2, 4, 5, 3 become 0 to 3, then 6 and 7
    // become 4 and 5. So point 1 of the part is the old point 4, with its normal.
    EXPECT_THAT(GetVertices(part), ElementsAre(0, 1, 2, 3, 1, 4, 5, 2));
    EXPECT_EQ(part->GetControlPoints()[1], KNyxVector4(2, 0, 0));
    EXPECT_EQ(part->GetNormals()->GetAt(1)[2], 4);
    EXPECT_EQ(part->GetTextureUVCount(), 1);
    const KNyxLayerElementVertexColor& partColors = *part->GetLayer(0)->GetVertexColors();
    for (int i = 0; i < 8; ++i) // those of the polygons 1 and 2
        EXPECT_EQ(partColors.GetDirectArray().GetAt(partColors.GetIndexArray().GetAt(i)).mRed,
                  (11 - i) / 16.0);

    KNyxMesh* byHand = MakeMesh({}, {});
    ASSERT_TRUE(mConverter.CreateAndCopyLayerElement(byHand, mesh));
    // Polygon 1, corner 1 is corner 5 of the mesh and uses point 4. The second call says that the
    // point is already there, so its normal must not be added twice.
    for (bool isCopied : {false, true})
        mConverter.SetLayerElements(byHand, mesh, 1, 1, 5, isCopied, false);
    ASSERT_EQ(byHand->GetNormals()->GetCount(), 1);
    EXPECT_EQ(byHand->GetNormals()->GetAt(0)[2], 4);
}
