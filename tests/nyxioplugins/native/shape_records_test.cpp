/*
 * Checks that the shapes of a mesh survive a trip through a file, including their normals, names
 * and default weights, and that a cloned mesh keeps what differs from its source. These tests
 * build meshes in mScene and examine the scene from ThereAndBack(). The last test writes an old
 * geometry record by hand and passes it to the mesh reader directly, without a scene.
 */
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/record_fixture.h"

class ShapeFiles : public Nyx7Test
{};
INSTANTIATE_TEST_SUITE_P(Forms, ShapeFiles, testing::ValuesIn(kNyx7Formats));

TEST_P(ShapeFiles, BringBackShapesWithTheirNormals)
{
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    mesh->InitControlPoints(4);
    for (int i = 0; i < 4; ++i)
        mesh->GetControlPoints()[i].Set(i, 0, 0, 0);
    // A polygon ends with the bitwise complement of its last index, so ~2 closes the triangle 3,
    // 1, 2. Point 0 belongs to no corner.
    const int corners[] = {3, 1, ~2};
    mesh->SetPolygons(corners);
    KNyxLayer* layer = mesh->GetLayer(mesh->CreateLayer());
    layer->SetNormals(KNyxLayerElementNormal::Create(mesh, ""));
    // The normals go by corner, not by point: the second corner, which is point 1, has (0, 1, 1).
    // The shape below stores its normals by point instead.
    layer->GetNormals()->SetMappingMode(KNyxLayerElement::eByPolygonVertex);
    for (int i = 0; i < 3; ++i)
        layer->GetNormals()->GetDirectArray().Add({0, double(i), 1, 0});
    KNyxXMatrix pivot;
    pivot.SetTRS({10, 0, 0}, {0, 0, 90}, {1, 1, 1}); // turns x into y and y into -x
    mesh->SetPivot(pivot);

    KNyxShape* smile = KNyxShape::Create(mManager, "");
    smile->InitControlPoints(4);
    std::copy_n(mesh->GetControlPoints(), 4, smile->GetControlPoints());
    smile->GetControlPoints()[2][1] = 0.5;
    smile->InitNormals();
    // Equal to what the mesh has at this point's corner, so the shape changes nothing here. The
    // normal still has to come back.
    smile->GetNormals()->SetAt(1, {0, 1, 1, 0});
    smile->GetNormals()->SetAt(2, {1, 2, 1, 0});
    smile->GetNormals()->SetAt(3, {0, 3, 0, 0}); // of a point that stays
    KNyxShape* rest = KNyxShape::Create(mManager, "");
    // The fourth point is missing in this shape, so it has to come back where the mesh has it.
    rest->InitControlPoints(3); // the mesh has gained a point since
    std::copy_n(mesh->GetControlPoints(), 3, rest->GetControlPoints());
    rest->GetControlPoints()[1][1] = 2;
    KNyxNode* node = KNyxNode::Create(mManager, "node");
    mScene->GetRootNode()->AddChild(node);
    node->SetNodeAttribute(mesh);
    // The name contains "::", which the files also use between a class and a name, as in
    // "Model::lamp". It must not be cut there.
    mesh->AddShape(smile, "face::smile");
    mesh->AddShape(rest, "rest");
    mesh->SetDefaultShape("rest", 25);

    const KNyxScene* scene = ThereAndBack();
    KNyxMesh* copy = scene->GetRootNode()->GetChild(0)->GetMesh();
    ASSERT_TRUE(copy);
    // The mesh and its two shapes, with no geometry doubled.
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxGeometryBase>(), 3);
    ASSERT_EQ(copy->GetShapeCount(), 2);
    EXPECT_STREQ(copy->GetShapeName(0), "face::smile");
    EXPECT_EQ(copy->GetDefaultShape("rest"), 25);
    KNyxShape* shape = copy->GetShape(0);
    ASSERT_EQ(shape->GetControlPointsCount(), 4);
    ASSERT_TRUE(shape->GetNormals());
    // The pivot is applied to what comes back, so (x, y) becomes (10 - y, x). Point 2 of the
    // smile, (2, 0.5), gives (9.5, 2), and point 1 of the other shape, (1, 2), gives (8, 1).
    // Normals are turned but not moved: (1, 2, 1) gives (-2, 1, 1).
    const std::pair<KNyxVector4, KNyxVector4> vectors[] = {
        {shape->GetControlPoints()[2], {9.5, 2, 0, 0}},
        {shape->GetControlPoints()[3], {10, 3, 0, 0}},
        {shape->GetNormals()->GetAt(1), {-1, 0, 1, 0}}, // that of the second corner
        {shape->GetNormals()->GetAt(2), {-2, 1, 1, 0}},
        {shape->GetNormals()->GetAt(3), {-3, 0, 0, 0}},
        {copy->GetShape(1)->GetControlPoints()[1], {8, 1, 0, 0}},
        {copy->GetShape(1)->GetControlPoints()[3], {10, 3, 0, 0}},
    };
    // A tolerance is needed because the turn by 90 degrees is computed in floating point.
    for (const auto& [vector, expected] : vectors)
        EXPECT_LT((vector - expected).Length(), 1e-9) << vector[0] << ' ' << vector[1] << ' ' << vector[2];
}

TEST_P(ShapeFiles, BringBackWhatAnInstanceHasOfItsOwn)
{
    KNyxDocument* shop = KNyxDocument::Create(mManager, "shop");
    KNyxMesh* face = KNyxMesh::Create(shop, "face");
    face->InitControlPoints(3);
    face->GetLayer(face->CreateLayer())->SetVertexColors(KNyxLayerElementVertexColor::Create(face, ""));
    face->AddShape(KNyxShape::Create(mManager, ""), "smile");
    // The source mesh lives in another document. The clone drops its layers and moves a point and
    // a shape point, and it is these changes that must return, not the state of the source.
    KNyxMesh* own = face->TypedClone(mScene);
    own->SetName("own");
    own->ClearLayers();
    own->GetControlPoints()[1][0] = 5;
    // The shape of the source has no points, so they have to be created before one can be set.
    own->GetShape(0)->InitControlPoints(3);
    own->GetShape(0)->GetControlPoints()[1][0] = 7;

    KNyxScene* scene = ThereAndBack();
    auto* copy = KNyxCast<KNyxMesh>(scene->FindSrcObject(KNyxMesh::ClassId, "own"));
    ASSERT_TRUE(copy);
    // The layers were cleared on purpose; the colors of the source must not fill the gap.
    EXPECT_EQ(copy->GetLayerCount(KNyxLayerElement::eVertexColors), 0);
    ASSERT_EQ(copy->GetShapeCount(), 1);
    EXPECT_EQ(copy->GetControlPoints()[1][0], 5);
    EXPECT_EQ(copy->GetShape(0)->GetControlPoints()[1][0], 7);
}

class ShapeRecords : public RecordTest
{};

// The mesh points are (1, 1, 1), (2, 2, 2) and (3, 3, 3). Of the shape's indices, -1 and 7 name no
// point and are skipped together with their offsets. Index 1 takes the third offset, so 2 + 3 = 5.
// Index 0 has no offset left and stays at 1.
TEST_F(ShapeRecords, ReadOldSkinsAndPassOverIndicesWithoutPoints)
{
    const int points[] = {-1, 7, 1, 0};
    const double offsets[] = {1, 1, 1, 2, 2, 2, 3, 3, 3};
    auto write = [&](KRecordWriter& out) {
        out.PutNumbers("Vertices", offsets, 9);
        // Two blocks with the same name have to give one shape.
        for (const char* name : {"one", "one"}) {
            auto shape = out.OpenBlock("Shape", name);
            out.PutNumbers("Indexes", points, 4);
            out.PutNumbers("Vertices", offsets, 9);
        }
        // Both links become clusters of a single skin, in the order of the file, so "hand" is
        // cluster 1.
        for (const char* node : {"arm", "hand"}) {
            auto link = out.OpenBlock("Link", node);
            out.Put("Indexes", 2, 0); // lists, not arrays
            out.Put("Weights", 0.5, 0.25);
        }
    };
    WithFile(false, write, [&](KRecordReader& in) {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
        FindObjectKind("Geometry", "Mesh", eVersion7)->body->read(in, *mesh);
        ASSERT_EQ(mesh->GetShapeCount(), 1);
        EXPECT_EQ(mesh->GetShape(0)->GetControlPoints()[0][0], 1);
        EXPECT_EQ(mesh->GetShape(0)->GetControlPoints()[1][0], 5);
        ASSERT_EQ(mesh->GetDeformerCount(KNyxDeformer::eSkin), 1);
        // The cast is unchecked. It relies on the assertion before it and on the skin being the
        // first deformer of the mesh.
        auto* skin = static_cast<KNyxSkin*>(mesh->GetDeformer(0));
        ASSERT_EQ(skin->GetClusterCount(), 2);
        EXPECT_STREQ(skin->GetCluster(1)->mLinkName, "hand");
        ASSERT_EQ(skin->GetCluster(1)->GetControlPointIndicesCount(), 2);
        EXPECT_EQ(skin->GetCluster(1)->GetControlPointWeights()[1], 0.25);
    });
}
