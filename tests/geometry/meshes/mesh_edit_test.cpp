/*
 * Edits a mesh and checks that what hangs on its corners, polygons, edges and points moves along.
 * The fixture builds four polygons whose values tell the place they were written for. ReadAll
 * turns them into Corner records that don't depend on mapping or reference modes, so a test reads
 * them first, makes the expected change to the records and compares after the edit. Shapes and
 * clusters are added where points are split or merged, because they refer to points by number. The
 * last tests use broken and very large content, which has to be survived in reasonable time.
 */
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/peripheral.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>

#include <numeric>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;
using Element = KNyxLayerElement;

namespace
{

/// What a corner looks like to somebody who reads the mesh. Each value tells where it belongs.
struct Corner
{
    double point, normal, uv, group, color, userData, vertexCrease, sideCrease;
    int material;
    friend bool operator==(const Corner&, const Corner&) = default;
    // GoogleTest finds this through the argument's type and uses it for messages; otherwise it
    // would print the raw bytes of the record.
    friend void PrintTo(const Corner& c, std::ostream* out)
    {
        for (double value :
             {c.point, c.normal, c.uv, c.group, c.color, c.userData, c.vertexCrease, c.sideCrease})
            *out << value << ' ';
        *out << c.material;
    }
};

} // namespace

class MeshEditTest : public ManagerTest
{
protected:
    /// Polygons over eight points with a value of every kind, each mapped in another way.
    MeshEditTest()
    {
        // The x coordinate tells the number of the point. With its square as y, no three points
        // lie on a line.
        for (int i = 0; i < 8; ++i)
            mMesh->SetControlPointAt({double(i), double(i * i), 0}, i);
        // Both elements have to be there before the polygons, whose materials and texture indices
        // go into them.
        mMesh->InitMaterialIndices(Element::eByPolygon);
        mMesh->InitTextureUVIndices(Element::eByPolygonVertex);
        // Four, five, three and seven corners, 19 in all. Neighbours share sides, which gives 13
        // edges.
        const std::vector<int> polygons[] = {{0, 1, 5, 4}, {1, 2, 6, 7, 5}, {2, 3, 7}, {3, 7, 4, 0, 1, 2, 6}};
        int corner = 0;
        for (int i = 0; i < 4; ++i) {
            mMesh->BeginPolygon(10 + i);
            for (int point : polygons[i]) {
                mMesh->AddTextureUV({double(corner), 0});
                mMesh->AddPolygon(point, corner++);
            }
        }
        // Has to come before the creases, which get one value for each edge.
        mMesh->BuildMeshEdgeArray();

        KNyxLayer& layer = *mMesh->GetLayer(0);
        Fill(MakeElement<KNyxLayerElementNormal>(&KNyxLayer::SetNormals, Element::eByPolygonVertex), corner);
        Fill(MakeElement<KNyxLayerElementPolygonGroup>(&KNyxLayer::SetPolygonGroups, Element::eByPolygon), 4);
        Fill(MakeElement<KNyxLayerElementVertexColor>(&KNyxLayer::SetVertexColors, Element::eByControlPoint),
             8);
        Fill(MakeElement<KNyxLayerElementCrease>(&KNyxLayer::SetVertexCrease, Element::eByControlPoint), 8);
        Fill(MakeElement<KNyxLayerElementCrease>(&KNyxLayer::SetEdgeCrease, Element::eByEdge),
             mMesh->GetMeshEdgeCount());
        KArrayTemplate<KNyxDataType> types;
        KArrayTemplate<const char*> names;
        types.Add(DTDouble);
        names.Add("number");
        auto* userData = KNyxLayerElementUserData::Create(mMesh, "", 1, types, names);
        userData->SetMappingMode(Element::eByPolygon);
        for (int i = 0; i < 4; ++i) {
            // Add takes the address of a value, so the number needs a variable of the column's
            // type.
            double value = i;
            userData->GetDirectArrayVoid(0)->Add(&value, eNumber);
        }
        layer.SetUserData(userData);
    }
    // Puts a new element of mMesh into its first layer. T follows from the setter and can be left
    // out.
    template <class T>
    T& MakeElement(void (KNyxLayer::*set)(T*), Element::EMappingMode mapping)
    {
        T* element = T::Create(mMesh, "");
        element->SetMappingMode(mapping);
        (mMesh->GetLayer(0)->*set)(element);
        return *element;
    }
    template <class T>
    static T MakeValue(int number)
    {
        // Vectors and colours carry the number in their first component, which is the one Read
        // looks at.
        if constexpr (std::is_arithmetic_v<T>)
            return T(number);
        else
            return {double(number), 0, 0, 0};
    }
    template <class T>
    static void Fill(KNyxLayerElementTemplate<T>& element, int count)
    {
        for (int i = 0; i < count; ++i)
            element.GetDirectArray().Add(MakeValue<T>(i));
    }

    /// The value of a corner, whatever the element's modes are.
    static double Read(const KNyxMesh& mesh, const Element* element, const KNyxLayerElementArray& values,
                       int polygon, int corner)
    {
        // The mapping gives the place, which the index array may then redirect. For corner 4 of
        // polygon 1 it is 1 by polygon, 4 + 4 = 8 by corner and 5 by control point. Values by edge
        // are not handled here and would be read by polygon.
        int place = polygon;
        if (element->GetMappingMode() == Element::eByPolygonVertex)
            place = mesh.GetPolygonIndex(polygon) + corner;
        else if (element->GetMappingMode() == Element::eByControlPoint)
            place = mesh.GetPolygonVertex(polygon, corner);
        if (element->UsesIndexArray())
            place = element->GetIndexArray().GetAt(place);
        // Starts with -1, which no value of the fixture has, so a missing value can't be taken for
        // the 0 of the first place.
        KNyxVector4 value(-1, 0, 0);
        void* out = &value;
        return values.GetAt(place, &out, eUndefined) ? value[0] : -1;
    }
    static std::vector<Corner> Read(const KNyxMesh& mesh, int polygon)
    {
        const KNyxLayer& layer = *mesh.GetLayer(0);
        std::vector<Corner> corners;
        for (int i = 0; i < mesh.GetPolygonSize(polygon); ++i) {
            auto read = [&](const Element* element) {
                return Read(mesh, element, element->GetDirectArray(), polygon, i);
            };
            int point = mesh.GetPolygonVertex(polygon, i);
            // The order has to be that of the fields of Corner. The point is told by its x
            // coordinate instead of its number, because splitting and merging give points new
            // numbers. A crease belongs to the side that starts at this corner.
            corners.push_back(
                {mesh.GetControlPoints()[point][0], read(layer.GetNormals()), read(layer.GetUVs()),
                 double(layer.GetPolygonGroups()->GetDirectArray().GetAt(polygon)),
                 read(layer.GetVertexColors()),
                 Read(mesh, layer.GetUserData(), *layer.GetUserData()->GetDirectArrayVoid(0), polygon, i),
                 mesh.GetVertexCreaseInfo(point),
                 mesh.GetEdgeCreaseInfo(mesh.GetMeshEdgeIndexForPolygon(polygon, i)),
                 layer.GetMaterials()->GetIndexArray().GetAt(polygon)});
        }
        return corners;
    }
    std::vector<std::vector<Corner>> ReadAll() const
    {
        std::vector<std::vector<Corner>> polygons;
        for (int i = 0; i < mMesh->GetPolygonCount(); ++i)
            polygons.push_back(Read(*mMesh, i));
        return polygons;
    }

    void AddPolygon(const std::vector<int>& points)
    {
        mMesh->BeginPolygon();
        for (int point : points)
            mMesh->AddPolygon(point);
    }

    // Stands below the constructor but is set before its body runs. A test may put another mesh
    // here, which MakeElement and ReadAll then use.
    KNyxMesh* mMesh = KNyxMesh::Create(mManager, "mesh");
};

TEST_F(MeshEditTest, RemovesPolygonsWithAllThatBelongsToThem)
{
    auto polygons = ReadAll();
    // Makes sure that the edge count checked after the removal starts from a known number.
    ASSERT_EQ(mMesh->GetMeshEdgeCount(), 13);
    auto* shape = KNyxShape::Create(mManager, "");
    shape->InitNormals(mMesh);
    mMesh->AddShape(shape, "shape");
    // The shape is in the mesh twice but must lose the corners of the polygon once.
    mMesh->AddShape(shape, "the same again");
    EXPECT_EQ(mMesh->RemovePolygon(4), -1);
    EXPECT_EQ(mMesh->RemovePolygon(-1), -1);
    EXPECT_EQ(mMesh->RemovePolygon(1), 1);
    polygons.erase(polygons.begin() + 1);
    EXPECT_EQ(ReadAll(), polygons);
    EXPECT_TRUE(shape->GetNormals()->IsEqual(*mMesh->GetNormals()));
    // Two edges had no other side.
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), 11);
    EXPECT_EQ(mMesh->GetLayer(0)->GetEdgeCrease()->GetDirectArray().GetCount(), 11);

    // An element in two layers is changed once, one without values not at all.
    mMesh->GetLayer(mMesh->CreateLayer())->SetNormals(mMesh->GetLayer(0)->GetNormals());
    auto& empty = MakeElement(&KNyxLayer::SetVisibility, Element::eByPolygon);
    EXPECT_FALSE(mMesh->CheckSamePointTwice());
    // A hundred different points are fine, however many there are. The second large polygon names
    // point 50 again and is bad, like the one with two zeros.
    std::vector<int> large(100);
    std::iota(large.begin(), large.end(), 0);
    AddPolygon({0, 1, 0, 2});
    AddPolygon(large);
    large.push_back(50);
    AddPolygon(large);
    EXPECT_TRUE(mMesh->CheckSamePointTwice());
    EXPECT_EQ(mMesh->RemoveBadPolygons(), 2);
    // The good one moved from place 4 to 3, because the bad one before it is gone.
    EXPECT_EQ(mMesh->GetPolygonSize(3), 100);
    mMesh->RemovePolygon(3);
    EXPECT_EQ(ReadAll(), polygons);
    EXPECT_EQ(empty.GetDirectArray().GetCount(), 0);
}

TEST_F(MeshEditTest, RemovesManyPolygonsAtOnce)
{
    const auto polygons = ReadAll();
    EXPECT_EQ(mMesh->RemovePolygons({}), 0);
    // The list may be unsorted, repeat itself and name polygons that don't exist. Just 3 and 0
    // count, and both numbers mean the mesh as it was before the call.
    EXPECT_EQ(mMesh->RemovePolygons({4, 3, -1, 0, 3, 0}), 2);
    EXPECT_THAT(ReadAll(), ElementsAre(polygons[1], polygons[2]));
}

TEST_F(MeshEditTest, KeepsTheGroupsOfPolygonsThatCameLater)
{
    auto getLastGroup = [](KNyxMesh& mesh) {
        return mesh.GetLayer(0)->GetPolygonGroups()->GetDirectArray().GetAt(mesh.GetPolygonCount() - 1);
    };
    for (int group : {7, 8}) { // The element has none for them yet.
        mMesh->BeginPolygon(-1, -1, group);
        for (int point : {0, 1, 2})
            mMesh->AddPolygon(point);
        // The first round removes a polygon, which moves those behind it. The second makes
        // triangles, of which the last comes from the last polygon.
        if (group == 7)
            mMesh->RemovePolygon(0);
        EXPECT_EQ(getLastGroup(group == 7 ? *mMesh : *KNyxGeometryConverter(mManager).TriangulateMesh(mMesh)),
                  group);
    }
}

TEST_F(MeshEditTest, ShowsItsFrontWhereAPivotMirrorsIt)
{
    std::vector<std::vector<Corner>> expected = ReadAll();
    // Turning a polygon over keeps its first corner and reverses the rest: 0, 1, 5, 4 becomes 0,
    // 4, 5, 1. The sides are reversed completely, since the new first side, 0-4, was the last one.
    // Creases are therefore put in order apart from the corners.
    for (std::vector<Corner>& corners : expected) {
        std::vector<double> creases;
        for (const Corner& corner : corners)
            creases.insert(creases.begin(), corner.sideCrease);
        std::reverse(corners.begin() + 1, corners.end());
        for (size_t i = 0; i < corners.size(); ++i)
            corners[i].sideCrease = creases[i];
    }
    // Mirrors y and leaves x alone, which is what tells the points apart in ReadAll.
    mMesh->SetPivot(KNyxXMatrix({}, {}, {1, -1, 1}));
    mMesh->ApplyPivot();
    EXPECT_EQ(ReadAll(), expected);
}

TEST_F(MeshEditTest, ChangesContentThatIsStoredAway)
{
    auto polygons = ReadAll();
    TempFilePeripheral peripheral;
    KNyxDocument* document = KNyxDocument::Create(mManager, "");
    document->SetPeripheral(&peripheral);
    document->ConnectSrcObject(mMesh);
    auto* shape = KNyxShape::Create(mManager, "");
    // The shape is the mesh moved by 100 along x, so after each change a point and its partner can
    // still be recognised.
    for (int i = 0; i < 8; ++i)
        shape->SetControlPointAt({100.0 + i, 0, 0}, i);
    mMesh->AddShape(shape, "shape");
    // Runs a change on content that is not in memory. The function has to load what it needs,
    // store the result and unload again; otherwise the check after it fails or the loaded content
    // is the old one. The ASSERT macros leave just this lambda, not the test.
    auto change = [&](auto function) {
        // Both calls have to report success, or the change would run on loaded content and prove
        // nothing.
        ASSERT_EQ(mMesh->ContentUnload() + shape->ContentUnload(), 2);
        function();
        EXPECT_FALSE(mMesh->ContentIsLoaded() || shape->ContentIsLoaded());
        mMesh->ContentLoad();
        shape->ContentLoad();
        ASSERT_EQ(shape->GetControlPointsCount(), mMesh->GetControlPointsCount());
        for (int i = 0; i < mMesh->GetControlPointsCount(); ++i)
            EXPECT_EQ(shape->GetControlPoints()[i][0], mMesh->GetControlPoints()[i][0] + 100);
    };
    change([&] { mMesh->RemovePolygon(1); });
    polygons.erase(polygons.begin() + 1);
    EXPECT_EQ(ReadAll(), polygons);
    change([&] {
        mMesh->BuildMeshEdgeArray();
        // Looking something up works on unloaded content too, and must not leave it loaded.
        EXPECT_EQ(mMesh->GetMeshEdgeIndexForPolygon(0, 1), 1);
        mMesh->ComputeBBox();
    });
    EXPECT_EQ(ReadAll(), polygons);
    // The largest x is that of point 7, which the remaining polygons still use.
    EXPECT_EQ(mMesh->BBoxMax.Get()[0], 7);
    change([&] { mMesh->SplitPoints(); });
    // Each corner has a point of its own now.
    EXPECT_EQ(mMesh->GetControlPointsCount(), mMesh->GetPolygonVertexCount());
    change([&] { mMesh->ComputeVertexNormals(); });
    EXPECT_TRUE(mMesh->CheckIfVertexNormalsCCW());
    const int count = mMesh->GetControlPointsCount();
    shape->GetControlPoints()[count - 1][1] = 1; // away from the others that stand there
    change([&] {
        KArrayTemplate<int> list;
        EXPECT_TRUE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
        mMesh->MergePointsForPolygonVerteNormals(list);
    });
    EXPECT_LT(mMesh->GetControlPointsCount(), count);
    // The point that was moved in the shape differs from its neighbours there, so it is kept, and
    // being the last it stays last.
    EXPECT_EQ(shape->GetControlPoints()[mMesh->GetControlPointsCount() - 1][1], 1);
    // The document refers to the peripheral, a local variable, so it has to go first.
    document->Destroy();
}

TEST_F(MeshEditTest, CutsPolygonsIntoTriangles)
{
    for (int i = 0; i < 8; ++i)
        mMesh->SetControlPointAt({double(i), 0, 0}, i); // in a row, where no polygon is concave
    auto polygons = ReadAll();
    AddPolygon({0, 1}); // leaves nothing
    KNyxMesh* mesh = KNyxGeometryConverter(mManager).TriangulateMesh(mMesh);
    // The converter makes a new mesh and leaves this one as it was.
    EXPECT_EQ(mMesh->GetPolygonCount(), 5);
    // Cutting adds one side to the quad, two to the five-sided polygon and four to the one with
    // seven corners.
    EXPECT_EQ(mesh->GetMeshEdgeCount(), 13 + 7);

    // Corner numbers within each polygon, in the order the converter makes the triangles. A
    // polygon of n corners gives n - 2 of them: 2, 3, 1 and 5.
    const std::vector<std::array<int, 3>> triangles[] = {
        {{0, 1, 2}, {2, 3, 0}},
        {{0, 1, 2}, {2, 3, 0}, {0, 3, 4}},
        {{0, 1, 2}},
        {{0, 1, 2}, {2, 3, 0}, {0, 3, 6}, {3, 4, 6}, {6, 4, 5}}};
    int triangle = 0;
    for (size_t i = 0; i < polygons.size(); ++i) {
        for (auto corners : triangles[i]) {
            std::vector<Corner> expected;
            for (int j = 0; j < 3; ++j) {
                expected.push_back(polygons[i][corners[j]]);
                // A side is an old one if it leads to the next corner of the polygon. In the
                // triangle 2, 3, 0 of the quad, 2-3 and 3-0 are old, and 0-2 is a cut without a
                // crease.
                if (corners[(j + 1) % 3] != (corners[j] + 1) % int(polygons[i].size()))
                    expected.back().sideCrease = 0; // a new side
            }
            EXPECT_EQ(Read(*mesh, triangle++), expected);
        }
    }
    EXPECT_EQ(mesh->GetPolygonCount(), triangle);
}

TEST_F(MeshEditTest, KeepsValuesByEdgeWhereTheyAre)
{
    // Each function returns the mesh to look at, which is the one it was given or a new one.
    const std::pair<const char*, std::function<KNyxMesh*(KNyxMesh*)>> changes[] = {
        {"new list", [](auto* mesh) { return mesh; }},
        {"removed polygon",
         [](auto* mesh) {
             mesh->RemovePolygon(0);
             return mesh;
         }},
        {"triangles", [&](auto* mesh) { return KNyxGeometryConverter(mManager).TriangulateMesh(mesh); }},
    };
    for (const auto& [name, change] : changes) {
        // A sheet of 3 x 3 squares. Each crease tells its ends.
        mMesh = KNyxMesh::Create(mManager, "");
        mMesh->InitControlPoints(16);
        for (int i = 0; i < 9; ++i) {
            // The sheet has four points in a row, so square 4 starts at 1 * 4 + 1 = 5 and has the
            // corners 5, 6, 10 and 9.
            const int corner = i / 3 * 4 + i % 3;
            mMesh->BeginPolygon();
            for (int point : {corner, corner + 1, corner + 5, corner + 4})
                mMesh->AddPolygon(point);
        }
        mMesh->BuildMeshEdgeArray();
        auto& creases = MakeElement(&KNyxLayer::SetEdgeCrease, Element::eByEdge);
        auto& smoothing = MakeElement(&KNyxLayer::SetSmoothing, Element::eByEdge);
        auto& shown = MakeElement(&KNyxLayer::SetVisibility, Element::eByEdge);
        // Visibility goes through indices, so that moving indices is checked as well as moving
        // values.
        shown.SetReferenceMode(Element::eIndexToDirect);
        shown.GetDirectArray().Add(true);
        for (int edge = 0, a, b; edge < mMesh->GetMeshEdgeCount(); ++edge) {
            mMesh->GetMeshEdgeVertices(edge, a, b);
            // The smaller end comes first, so the direction of the edge makes no difference: 5-6
            // and 6-5 both give 506.
            creases.GetDirectArray().Add(std::min(a, b) * 100 + std::max(a, b));
            smoothing.GetDirectArray().Add(1);
            shown.GetIndexArray().Add(0);
        }

        KNyxMesh* mesh = change(mMesh);
        // The first pass looks at what the change left, the second at a rebuilt edge list. Values
        // have to follow their edge both times, even if it gets another number.
        for (bool isRebuilt : {false, true}) {
            SCOPED_TRACE(testing::Message() << name << isRebuilt);
            if (isRebuilt)
                mesh->BuildMeshEdgeArray();
            const int count = mesh->GetMeshEdgeCount();
            const KNyxLayer& layer = *mesh->GetLayer(0);
            ASSERT_EQ(layer.GetEdgeCrease()->GetDirectArray().GetCount(), count);
            ASSERT_EQ(layer.GetSmoothing()->GetDirectArray().GetCount(), count);
            for (int edge = 0, a, b; edge < count; ++edge) {
                mesh->GetMeshEdgeVertices(edge, a, b);
                // Sides of the squares join points that differ by 1 or 4. A cut across a square
                // differs by 3 or 5. It has no crease and no visibility index, but it is smooth.
                const bool isCut = std::abs(a - b) != 1 && std::abs(a - b) != 4;
                EXPECT_EQ(mesh->GetEdgeCreaseInfo(edge), isCut ? 0 : std::min(a, b) * 100 + std::max(a, b));
                EXPECT_EQ(layer.GetSmoothing()->GetDirectArray().GetAt(edge), 1);
                EXPECT_EQ(layer.GetVisibility()->GetIndexArray().GetAt(edge), isCut ? -1 : 0);
            }
        }
    }
}

TEST_F(MeshEditTest, SplitsAndMergesControlPoints)
{
    auto* shape = KNyxShape::Create(mManager, "");
    for (int i = 0; i < 8; ++i)
        shape->SetControlPointAt({100.0 + i, 0, 0}, i);
    mMesh->AddShape(shape, "shape");
    auto* early = KNyxShape::Create(mManager, ""); // of before the mesh had its last points
    for (int i = 0; i < 5; ++i)
        early->SetControlPointAt({100.0 + i, 0, 0}, i);
    early->InitNormals();
    mMesh->AddShape(early, "early");
    auto* skin = KNyxSkin::Create(mManager, "");
    auto* cluster = KNyxCluster::Create(mManager, "");
    cluster->AddControlPointIndex(1, 0.1);
    cluster->AddControlPointIndex(3, 0.3);
    // Has to get through the split untouched.
    cluster->AddControlPointIndex(99, 1); // as damaged files have it
    skin->AddCluster(cluster);
    mMesh->AddDeformer(skin);
    // Smoothing by edge goes with the split, because afterwards no two polygons share an edge.
    MakeElement(&KNyxLayer::SetSmoothing, Element::eByEdge);
    auto polygons = ReadAll();

    mMesh->SplitPoints();
    EXPECT_EQ(ReadAll(), polygons);
    // One point for each of the 19 corners. No side is shared any more, so there are as many
    // edges.
    EXPECT_EQ(mMesh->GetControlPointsCount(), 19);
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), 19);
    // With one point for each corner, values by corner can be kept by point without loss.
    EXPECT_EQ(mMesh->GetLayer(0)->GetNormals()->GetMappingMode(), Element::eByControlPoint);
    EXPECT_EQ(mMesh->GetLayer(0)->GetUVs()->GetMappingMode(), Element::eByControlPoint);
    EXPECT_EQ(mMesh->GetLayer(0)->GetUVs()->GetReferenceMode(), Element::eDirect);
    EXPECT_EQ(mMesh->GetLayer(0)->GetSmoothing(), nullptr);
    ASSERT_EQ(shape->GetControlPointsCount(), 19);
    ASSERT_EQ(early->GetControlPointsCount(), 19);
    for (int i = 0; i < 19; ++i) {
        const double x = mMesh->GetControlPoints()[i][0];
        EXPECT_EQ(shape->GetControlPoints()[i][0], 100 + x);
        // Points that the early shape lacked come from the mesh and aren't moved by 100. They also
        // get a normal that isn't zero, while its own points keep theirs of zero.
        EXPECT_EQ(early->GetControlPoints()[i][0], x < 5 ? 100 + x : x);
        EXPECT_EQ(early->GetNormals()->GetAt(i) == KNyxVector4(0, 0, 0, 0), x < 5);
    }
    // The sixth entry is the 99, which the split passed over.
    ASSERT_EQ(cluster->GetControlPointIndicesCount(), 6); // three corners at point 1, two at point 3
    for (int i = 0; i < 6; ++i) {
        int point = cluster->GetControlPointIndices()[i];
        if (point != 99) {
            // Each copy of a point has the weight of the original: 0.1 at x = 1 and 0.3 at x = 3.
            EXPECT_EQ(cluster->GetControlPointWeights()[i], mMesh->GetControlPoints()[point][0] / 10);
        }
    }

    // Gives one corner a colour and a shape normal that the others at its point don't have.
    // Merging must not lose them, although the corners come together in one point.
    mMesh->GetLayer(0)->GetVertexColors()->GetDirectArray().SetAt(18, {0.5, 0, 0, 1});
    shape->InitNormals();
    shape->SetControlPointNormalAt({0, 1, 0}, 18);
    const int* corners = mMesh->GetPolygonVertices();
    // Looked up before the merge, which gives the points other numbers.
    const int hardCorner = int(std::find(corners, corners + 19, 18) - corners);
    polygons = ReadAll();

    KArrayTemplate<int> list;
    EXPECT_TRUE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
    mMesh->MergePointsForPolygonVerteNormals(list);
    EXPECT_EQ(ReadAll(), polygons);
    // Merging goes back to the points and edges there were before the split.
    EXPECT_EQ(mMesh->GetControlPointsCount(), 8);
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), 13);
    EXPECT_EQ(shape->GetControlPointsCount(), 8);
    const KNyxLayerElementNormal& normals = *shape->GetLayer(0)->GetNormals();
    // The shape's normals are read by corner through their indices, and just the corner noted
    // above may have y = 1.
    for (int i = 0; i < 19; ++i)
        EXPECT_EQ(normals.GetDirectArray().GetAt(normals.GetIndexArray().GetAt(i))[1], i == hardCorner) << i;
    // The copies fell together into one entry each, and the 99 that names no point is gone.
    EXPECT_THAT(std::span(cluster->GetControlPointIndices(), cluster->GetControlPointIndicesCount()),
                ElementsAre(1, 3));
    // False means that no two points are left to merge.
    EXPECT_FALSE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
}

TEST_F(MeshEditTest, SplitsByAListThatTheCallerChanges)
{
    mMesh->Reset();
    mMesh->InitControlPoints(4);
    // The last corner of a polygon is written as its complement, so these are the triangles 0, 1,
    // 2 and 2, 1, 3, which share the side 1-2.
    mMesh->SetPolygons(std::array{0, 1, ~2, 2, 1, ~3});
    mMesh->BuildMeshEdgeArray();
    KNyxMesh::KSplitList list;
    // This mode yields an empty list, not one with an empty entry for each point.
    mMesh->BuildSplitList(list, KNyxMesh::ESplitObject(1));
    EXPECT_EQ(list.GetCount(), 0);
    mMesh->BuildSplitList(list, KNyxMesh::eSplitByNormal);
    ASSERT_EQ(list.GetCount(), 4);
    // There is one entry for each point, listing its corners: point 0 has one, the points 1 and 2
    // have two.
    EXPECT_EQ(list[0]->GetCount(), 1);
    ASSERT_EQ(list[1]->GetCount(), 2);
    ASSERT_EQ(list[2]->GetCount(), 2);
    // The first corner keeps the old point, and later ones get new numbers in the order of the
    // corners: the second triangle begins with point 2, which becomes 4, and goes on with point 1,
    // which becomes 5.
    EXPECT_EQ((*list[2])[1].mControlPoint, 4);
    EXPECT_EQ((*list[1])[1].mControlPoint, 5);
    EXPECT_EQ((*list[1])[1].mPolygonVertex, 4);
    // The edge is the one that starts at corner 4, the side 1-3.
    EXPECT_EQ((*list[1])[1].mEdge, 3);

    (*list[1])[1].mControlPoint = 1; // stays together
    mMesh->SplitPointsForHardEdge(list);
    // The entries belong to the caller, who has to delete them once the split is done.
    list.DeleteAndClear();
    EXPECT_THAT(std::span(mMesh->GetPolygonVertices(), 6), ElementsAre(0, 1, 2, 4, 1, 3));
    EXPECT_EQ(mMesh->GetControlPointsCount(), 5);
    // An edge is named by a corner it starts at. Point 2 was split, so 4-1 is no longer the same
    // edge as 1-2. It is added at the end as corner 3.
    EXPECT_THAT(mMesh->GetMeshEdges(), ElementsAre(0, 1, 2, 4, 5, 3));
}

TEST_F(MeshEditTest, KeepsTheValuesOfPointsThatASplitLeavesAlone)
{
    auto first = Read(*mMesh, 0); // has the first corner of each of its points
    // An empty list splits nothing. Each point then has the values of its first corner, which for
    // the first polygon is its own.
    mMesh->SplitPointsForHardEdge({});
    EXPECT_EQ(Read(*mMesh, 0), first);

    // No corner can bring a value for this point, so its normal has to be carried over by itself.
    mMesh->SetControlPointAt({}, {0, 1, 0}, 8); // no polygon uses it
    mMesh->SplitPoints();
    EXPECT_EQ(mMesh->GetNormals()->GetAt(8), KNyxVector4(0, 1, 0));
}

TEST_F(MeshEditTest, FindsPointsAtTheSamePlace)
{
    // A chain of points that touch their neighbours, over several cells and in no order, and odd ones
    std::vector<KNyxVector4> points;
    // Steps of 0.00009 along x are just below the 0.0001 within which points touch, so long chains
    // form. Odd points are at z = 1e300, where the number of a cell wouldn't fit into an integer.
    for (int i = 0; i < 1000; ++i)
        points.emplace_back((i * 7 % 100 - 50) * 0.00009, (i * 3 % 10) * 0.00007, i % 2 * 1e300);
    // No distance to these is a number, so they touch nothing, not even each other.
    points.emplace_back(std::nan(""), 0, 0);
    points.emplace_back(std::nan(""), 0, 0);
    mMesh->InitControlPoints(int(points.size()));
    std::ranges::copy(points, mMesh->GetControlPoints());
    std::vector<int> expected;
    for (int i = 0; i < int(points.size()); ++i) {
        // The slow way, to compare with: look back for the last earlier point that touches and
        // take over its target. If 5 touches 3 and 3 went to 0, then 5 goes to 0 as well, though
        // it may be far from it. The negated comparison also skips distances that aren't numbers.
        int last = i - 1;
        while (last >= 0 && !(points[i].Distance(points[last]) <= 0.0001))
            --last;
        expected.push_back(last < 0 ? i : expected[last]);
    }
    KArrayTemplate<int> list;
    EXPECT_TRUE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
    EXPECT_TRUE(std::ranges::equal(list, expected));
    EXPECT_FALSE(mMesh->BuildMergeList(list, KNyxMesh::ESplitObject(1)));
}

TEST_F(MeshEditTest, MergesOnlyPointsThatMoveTogether)
{
    // All five points are at the same place in the mesh, so position is no reason to keep them
    // apart.
    mMesh->Reset();
    mMesh->InitControlPoints(5);
    auto* shape = KNyxShape::Create(mManager, "");
    shape->InitControlPoints(5);
    // Point 1 moves away when the shape is applied.
    shape->GetControlPoints()[1][1] = 1;
    mMesh->AddShape(shape, "open");
    auto* skin = KNyxSkin::Create(mManager, "");
    for (int bone : {0, 1}) {
        skin->AddCluster(KNyxCluster::Create(mManager, ""));
        // Point 2 follows the first bone and point 3 the second. Point 4 joins point 2 below, so
        // these two alone move together, while point 0 follows no bone.
        skin->GetCluster(bone)->AddControlPointIndex(2 + bone, 1);
    }
    skin->GetCluster(0)->AddControlPointIndex(4, 1);
    mMesh->AddDeformer(skin);
    KArrayTemplate<int> list;
    EXPECT_TRUE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
    EXPECT_THAT(std::span(list.GetArray(), 5), ElementsAre(0, 1, 2, 3, 2));
}

TEST_F(MeshEditTest, MergesNoPointsOfTheShapeOfASmallMesh)
{
    KArrayTemplate<int> list;
    // What counts as the same place depends on the size of the mesh. With a fixed distance of
    // 0.0001, all points of the smallest would fall into one. The gap from 0.05 to 0.050001 is
    // closed at each size and the one to 0.1 at none.
    for (const double size : {1e-9, 1e-3, 1.0}) {
        mMesh->Reset();
        for (const double x : {0.0, 0.05, 0.050001, 0.1, 0.05, 1.0})
            mMesh->SetControlPointAt({x * size, 0, 0}, mMesh->GetControlPointsCount());
        EXPECT_TRUE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
        EXPECT_THAT(std::span(list.GetArray(), 6), ElementsAre(0, 1, 1, 3, 1, 5)) << size;
    }
}

TEST_F(MeshEditTest, WorksOnWhatDamagedFilesLeave)
{
    // Points that are missing, edges without a side, elements with too few or no values
    mMesh->SetPolygons(std::array{0, 99, ~1, ~2, 3, 4, -100, 5, 6, 7, 8, ~1'000'000'000, 1, 2, 3});
    mMesh->SetMeshEdgeCount(5);
    // Corners -5 and 999 don't exist. Two more edges are left without being set.
    for (int edge = 0; edge < 3; ++edge)
        mMesh->SetMeshEdge(edge, std::array{-5, 3, 999}[edge]);
    mMesh->GetLayer(0)->GetNormals()->GetDirectArray().SetCount(2);
    mMesh->GetLayer(0)->GetUVs()->GetIndexArray().Clear();
    auto* skin = KNyxSkin::Create(mManager, "");
    skin->AddCluster(KNyxCluster::Create(mManager, ""));
    for (int point : {-7, 1, 12345})
        skin->GetCluster(0)->AddControlPointIndex(point, 1);
    mMesh->AddDeformer(skin);
    mMesh->AddShape(KNyxShape::Create(mManager, ""), "without points");

    // Much of this test is that each call returns at all. They build on each other, so each gets
    // what the one before made of the damage.
    KNyxMesh* triangles = KNyxGeometryConverter(mManager).TriangulateMesh(mMesh);
    EXPECT_TRUE(triangles->IsTriangleMesh());
    mMesh->RemovePolygon(1);
    KNyxMesh::KNyxComponentMap edges, polygons;
    mMesh->ComputeComponentMaps(edges, polygons);
    mMesh->SplitPoints();
    KArrayTemplate<int> list;
    mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal);
    mMesh->MergePointsForPolygonVerteNormals(list);
    EXPECT_EQ(mMesh->GetControlPointsCount(), 8);
    for (int point : {7, 3, -4, 900}) // no list that BuildMergeList makes
        list.Add(point);
    // The list has more entries than there are points, some out of range, and 1 and 2 now name
    // each other. Following it from entry to entry would never end.
    list[1] = 2;
    list[2] = 1;
    mMesh->MergePointsForPolygonVerteNormals(list);
    mMesh->BuildMeshEdgeArray();
    mMesh->ComputeVertexNormals();
    EXPECT_EQ(mMesh->GetNormals()->GetCount(), 8);
}

TEST_F(MeshEditTest, BearsFilesThatRepeatOneThingVeryOften)
{
    constexpr int kCount = 100'000; // its square is too much, in time and in memory
    mMesh->Reset();
    mMesh->InitControlPoints(kCount);
    // Points that aren't numbers touch nothing, so a search that gathers them in one place would
    // compare each with all the others.
    std::fill_n(mMesh->GetControlPoints(), kCount, KNyxVector4(std::nan(""), 0, 0));
    for (int i = 0; i < kCount; ++i) {
        AddPolygon({0, 1, 2});
        // Each polygon brings a layer with normals of its own, so going through all layers for
        // each polygon would be too slow as well.
        mMesh->GetLayer(mMesh->CreateLayer())->CreateLayerElementOfType(Element::eNormals);
    }
    mMesh->SetMeshEdgeCount(kCount); // all name the first side

    KNyxMesh::KNyxComponentMap edges, polygons;
    mMesh->ComputeComponentMaps(edges, polygons);
    // The first edge has an entry for each polygon, and the ranges of the others are empty.
    // Repeating the list for each of them would take 100,000 times 100,000 entries.
    EXPECT_EQ(edges.mOffsets[1], kCount);
    EXPECT_EQ(edges.mOffsets[kCount], kCount);
    mMesh->RemovePolygon(0);
    EXPECT_EQ(mMesh->GetMeshEdgeCount(), kCount);
    KArrayTemplate<int> list;
    // No point touches another, so there is nothing to merge.
    EXPECT_FALSE(mMesh->BuildMergeList(list, KNyxMesh::eSplitByNormal));
}
