/*
 * Runs the geometry converter on small meshes built by hand and checks that what hangs on a mesh
 * reaches the one that takes its place: its slot in the node, shapes and their animation, skins,
 * weighted maps and materials. The fixture supplies a converter and one node. A test hangs its own
 * objects on them, converts, and reads the outcome through the node, the returned mesh or the
 * destination it passed in. A mesh that no other node uses is destroyed when it is replaced, so
 * tests that check this hold it by a weak pointer.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/mesh_clean_up.h"
#include "tests/geometry/memory_stream.h"
#include "tests/objects/manager_test.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;

class GeometryConverterTest : public ManagerTest
{
protected:
    // Polygons come as one flat list in which the last corner of a polygon is stored as its
    // complement, so {0, 1, 2, ~3} is one quad. The points are given no positions here; only their
    // number is set.
    KNyxMesh* MakeMesh(std::vector<int> polygons, int pointCount = 4)
    {
        auto* mesh = KNyxMesh::Create(mManager, "mesh");
        mesh->InitControlPoints(pointCount);
        mesh->SetPolygons(polygons);
        return mesh;
    }
    KNyxShape* MakeShape(std::initializer_list<KNyxVector4> points)
    {
        auto* shape = KNyxShape::Create(mManager, "");
        // The index equals the current count, so each point makes the shape one longer.
        for (const KNyxVector4& point : points)
            shape->SetControlPointAt(point, shape->GetControlPointsCount());
        return shape;
    }

    // Both members are set while the fixture is constructed, before SetUp runs, so the base class
    // must have mManager ready by the end of its own constructor.
    KNyxGeometryConverter mConverter{mManager};
    KNyxNode* mNode = KNyxNode::Create(mManager, "node");
};

TEST_F(GeometryConverterTest, TriangulatesTheMeshOfANode)
{
    auto* camera = KNyxCamera::Create(mManager, "");
    // A node without an attribute and a node whose attribute is no mesh are both refused, and the
    // camera has to stay in place.
    EXPECT_FALSE(mConverter.TriangulateInPlace(mNode));
    mNode->SetNodeAttribute(camera);
    EXPECT_FALSE(mConverter.TriangulateInPlace(mNode));
    EXPECT_EQ(mNode->GetNodeAttribute(), camera);

    KNyxMesh* mesh = MakeMesh({0, 1, 2, ~3});
    mNode->SetNodeAttribute(mesh);
    // The second user keeps the mesh alive. The first node must therefore get a new mesh, and the
    // shared one must not be swapped under the other node.
    auto* other = KNyxNode::Create(mManager, "other");
    other->SetNodeAttribute(mesh);
    mNode->CreateTakeNode("Walk");
    mesh->CreateTakeNode("Walk");
    mesh->AddShape(MakeShape({{1, 0, 0}}), "smile");
    mesh->GetShapeChannel(0, true, "Walk")->SetValue(30);
    EXPECT_TRUE(mConverter.TriangulateInPlace(mNode));
    // A polygon of n corners gives n - 2 triangles, here 4 - 2 = 2.
    EXPECT_EQ(mNode->GetMesh()->GetPolygonCount(), 2);
    EXPECT_EQ(other->GetMesh(), mesh); // still in use
    // With false the channel is only looked up, so one that was not carried over shows as null.
    KFCurve* channel = mNode->GetMesh()->GetShapeChannel(0, false, "Walk");
    ASSERT_NE(channel, nullptr);
    EXPECT_EQ(channel->GetValue(), 30);
}

TEST_F(GeometryConverterTest, LeavesTheTrianglesAllThatTheMeshHad)
{
    KNyxMesh* mesh = MakeMesh({0, 1, 2, ~3});
    // The camera pushes the mesh to slot 1, which is also made the default. A replacement that was
    // appended, or put in front, would change the count, the slot or the default attribute checked
    // below.
    mNode->AddNodeAttribute(KNyxCamera::Create(mManager, "camera"));
    mNode->AddNodeAttribute(mesh);
    mNode->SetDefaultNodeAttributeIndex(1);
    mesh->AddShape(MakeShape({{1, 0, 0}}), "smile");
    mesh->FindProperty("smile").ConnectSrcObject(KNyxAnimCurveNode::Create(mManager, "layered"));
    // Create with an object as its first argument also connects the new object to it, so no
    // AddDeformer or AddCluster is needed. The mesh thus has the sources "skin" and "from", in the
    // order the test expects later.
    KNyxSkin* skin = KNyxSkin::Create(mesh, "skin");
    KNyxCluster::Create(skin, "cluster");
    KNyxGeometryWeightedMap::Create(mesh, "from");
    auto* to = KNyxGeometryWeightedMap::Create(mManager, "to");
    // Here the mesh is the source of another object. Connections that lead out of the mesh must
    // move to the triangles as well as those that lead in.
    to->ConnectSrcObject(mesh);

    // This node is the only user, so the mesh is destroyed by the conversion. A plain pointer
    // would dangle; the weak one turns null.
    KNyxWeakPointer<KNyxMesh> former = mesh;
    ASSERT_TRUE(mConverter.TriangulateInPlace(mNode));
    EXPECT_EQ(former, nullptr);
    ASSERT_EQ(mNode->GetNodeAttributeCount(), 2);
    const auto* triangles = KNyxCast<KNyxMesh>(mNode->GetNodeAttributeByIndex(1));
    ASSERT_TRUE(triangles && triangles == mNode->GetNodeAttribute());
    EXPECT_EQ(SourceNames(triangles->FindProperty("smile")), "layered");
    ASSERT_EQ(SourceNames(*triangles), "skin from");
    EXPECT_EQ(SourceNames(*triangles->GetDeformer(0)), "cluster");
    EXPECT_EQ(to->GetSourceGeometry(), triangles);
}

TEST_F(GeometryConverterTest, GivesANodeItsOwnMeshThatTakesNoMoreWhereManySharedIt)
{
    // Two operations that must part a node from a mesh it shares with others.
    const std::function<void(KNyxNode&)> cases[] = {
        [&](KNyxNode& node) { mConverter.TriangulateInPlace(&node); },
        [](KNyxNode& node) { node.ResetPivotSetAndConvertAnimation(); },
    };
    for (const auto& convert : cases) {
        std::vector<size_t> sizes; // thousands of nodes that share one would else take gigabytes
        for (const int nodeCount : {2, 50}) {
            KNyxMesh* mesh = MakeMesh({0, 1, 2, ~3});
            mesh->InitMaterialIndices(KNyxLayerElement::eByPolygon);
            std::vector<KNyxNode*> nodes;
            for (int i = 0; i < nodeCount; ++i) {
                nodes.push_back(KNyxNode::Create(mManager, ""));
                // Each node has a material object of its own. Had the new mesh gathered the
                // materials of all nodes that shared the old one, its stored form would be longer
                // for 50 nodes than for 2.
                nodes[i]->AddMaterial(KNyxSurfaceMaterial::Create(mManager, "red"));
                nodes[i]->SetNodeAttribute(mesh);
                nodes[i]->SetGeometricTranslation(KNyxNode::eSourceSet, {1, 2, 3});
            }
            convert(*nodes[0]);
            ASSERT_NE(nodes[0]->GetMesh(), mesh);
            MemoryStream stored;
            ASSERT_TRUE(nodes[0]->GetMesh()->ContentWriteTo(stored));
            sizes.push_back(stored.mBytes.size());
        }
        EXPECT_EQ(sizes[0], sizes[1]);
    }
}

TEST_F(GeometryConverterTest, RepeatsTheMaterialsOfPolygonsByTheirIndices)
{
    KNyxMesh* mesh = MakeMesh({0, 1, 2, ~3, 0, 1, ~2, 1, 2, ~3}); // the last one without a material
    auto* materials = KNyxLayerElementMaterial::Create(mesh, "");
    // In direct mode polygon i takes entry i of the array: red for the quad, blue for the first
    // triangle, and no entry for the last polygon.
    materials->SetMappingMode(KNyxLayerElement::eByPolygon);
    mesh->GetLayer(0)->SetMaterials(materials);
    for (const char* name : {"red", "blue"})
        materials->GetDirectArray().Add(KNyxSurfaceMaterial::Create(mManager, name));
    KNyxMesh* triangles = mConverter.TriangulateMesh(mesh);
    // The source must stay as it was, direct and without indices. Only the result changes to
    // indices.
    EXPECT_EQ(materials->GetReferenceMode(), KNyxLayerElement::eDirect);
    EXPECT_EQ(materials->GetIndexArray().GetCount(), 0);
    KNyxMesh::KIndexArray* indices = nullptr;
    ASSERT_TRUE(triangles->GetMaterialIndices(&indices));
    // The span refers to the values held by the lock, so the lock must live as long as the span is
    // read.
    KNyxLockedArray<const int> values(*indices);
    // The quad becomes two triangles with index 0; the other polygons keep 1 and 2. Index 2 lies
    // past the two materials, so the polygon without a material does not borrow one.
    EXPECT_THAT(std::span(values), ElementsAre(0, 0, 1, 2));
    EXPECT_EQ(triangles->GetLayer(0)->GetMaterials()->GetDirectArray().GetCount(), 2);
}

TEST_F(GeometryConverterTest, CarriesShapesThroughAMapping)
{
    KNyxMesh* source = MakeMesh({});
    source->AddShape(MakeShape({{1, 0, 0}, {0, 2, 0}, {0, 0, 3}, {4, 4, 4}}), "smile");
    KNyxMesh* destination = MakeMesh({}, 3);
    // Four source points and three destination points. Add takes the source index, the destination
    // index and the weight, in that order.
    KNyxWeightedMapping mapping(4, 3);
    mapping.Add(2, 1, 0.25);
    mapping.Add(3, 1, 0.75);
    mConverter.ConvertShapes(source, destination, &mapping);
    ASSERT_EQ(destination->GetShapeCount(), 1);
    EXPECT_STREQ(destination->GetShapeName(0), "smile");
    const KNyxShape* shape = destination->GetShape(0);
    EXPECT_EQ(shape->GetControlPointsCount(), 3);
    // No relation leads to point 0, so it is left at the origin.
    EXPECT_EQ(shape->GetControlPoints()[0], KNyxVector4(0, 0, 0));
    // 0.25 * (0, 0, 3) + 0.75 * (4, 4, 4) = (3, 3, 3.75).
    EXPECT_EQ(shape->GetControlPoints()[1], KNyxVector4(3, 3, 3.75));
    EXPECT_EQ(shape->GetControlPoints()[1][3], 1);
    EXPECT_EQ(shape->GetNormals()->GetAt(2)[3], 1);
}

TEST_F(GeometryConverterTest, CarriesClustersThroughAMapping)
{
    for (auto [mode, newMode] : {std::pair(KNyxCluster::eNormalize, KNyxCluster::eTotal1),
                                 {KNyxCluster::eAdditive, KNyxCluster::eAdditive}}) {
        KNyxMesh* source = MakeMesh({});
        auto* skin = KNyxSkin::Create(mManager, "skin");
        auto* cluster = KNyxCluster::Create(mManager, "");
        skin->AddCluster(cluster);
        source->AddDeformer(skin);
        cluster->SetLink(mNode);
        cluster->SetLinkMode(mode);
        // Even a default matrix has to count as set in the converted cluster.
        cluster->SetTransformParentMatrix({});
        for (int point : {0, 1, 99}) // the last one as damaged files have it
            cluster->AddControlPointIndex(point, 0.5);

        KNyxMesh* destination = MakeMesh({}, 6);
        // Two skins, so that a conversion which removes only the first, or adds to them, fails the
        // count of 1.
        for (int i = 0; i < 2; ++i)
            destination->AddDeformer(KNyxSkin::Create(mManager, "old"));
        KNyxWeightedMapping mapping(4, 6);
        // Points 0 and 1 both lead to point 5 with weight 2. The additive result is their weighted
        // mean, (0.5 * 2 + 0.5 * 2) / (2 + 2) = 0.5. Point 2 is not in the cluster, so point 3
        // gets no entry, and index 99 has no place in the mapping and is dropped.
        mapping.Add(0, 5, 2);
        mapping.Add(1, 5, 2);
        mapping.Add(2, 3, 1);
        mConverter.ConvertClusters(source, destination, &mapping);
        ASSERT_EQ(destination->GetDeformerCount(), 1);
        auto* newSkin = KNyxCast<KNyxSkin>(destination->GetDeformer(0));
        ASSERT_EQ(newSkin->GetClusterCount(), 1);
        const KNyxCluster& newCluster = *newSkin->GetCluster(0);
        EXPECT_EQ(newCluster.GetLink(), mNode);
        EXPECT_EQ(newCluster.GetLinkMode(), newMode);
        EXPECT_TRUE(newCluster.IsTransformParentSet());
        ASSERT_EQ(newCluster.GetControlPointIndicesCount(), 1);
        EXPECT_EQ(newCluster.GetControlPointIndices()[0], 5);
        // The one cluster has all of the points' weights when they are normalised.
        EXPECT_EQ(newCluster.GetControlPointWeights()[0], mode == KNyxCluster::eNormalize ? 1 : 0.5);

        // A mesh may be its own destination. Its skin must be read before the old deformers are
        // removed, or there would be nothing left to convert.
        mConverter.ConvertClusters(source, source, &mapping);
        ASSERT_EQ(source->GetDeformerCount(), 1);
        EXPECT_EQ(source->GetSrcObject<KNyxSkin>()->GetClusterCount(), 1);
        // A source without skins still clears the deformers of the destination.
        mConverter.ConvertClusters(MakeMesh({}), destination, &mapping);
        EXPECT_EQ(destination->GetDeformerCount(), 0);
    }
}

TEST_F(GeometryConverterTest, CarriesTheAnimationOfShapes)
{
    // The node has no geometry yet, so there is nothing to copy from.
    EXPECT_FALSE(mConverter.CopyAnimationCurves(mNode, MakeMesh({})));
    KNyxMesh* geometries[2];
    for (KNyxMesh*& mesh : geometries) {
        mesh = MakeMesh({});
        mesh->AddShape(MakeShape({{1, 0, 0}}), "smile");
        mesh->AddShape(MakeShape({{1, 0, 0}}), "frown");
        mesh->CreateTakeNode("Walk");
    }
    mNode->CreateTakeNode("Walk");
    mNode->SetNodeAttribute(geometries[0]);
    geometries[0]->GetShapeChannel(0, true, "Walk")->SetValue(30);
    geometries[0]->GetShapeChannel(0, true, "Default")->SetValue(20);
    geometries[0]->GetShapeChannel(0, true, "Talk")->SetValue(50); // not a take of the node
    // Shape 1 gets a default value but no channel value in "Walk". After the copy its "Walk"
    // channel must hold that default, 40.
    geometries[0]->SetDefaultShape(1, 40);
    KNyxWeakPointer<KNyxMesh> old = geometries[0];
    // The call also puts the second mesh into the node, which destroys the first one as it has no
    // other user.
    EXPECT_TRUE(mConverter.CopyAnimationCurves(mNode, geometries[1]));
    EXPECT_EQ(mNode->GetMesh(), geometries[1]);
    EXPECT_EQ(old, nullptr);
    EXPECT_EQ(geometries[1]->GetShapeChannel(0, false, "Walk")->GetValue(), 30);
    EXPECT_EQ(geometries[1]->GetShapeChannel(1, false, "Walk")->GetValue(), 40);
    const KFCurve* talk = geometries[1]->GetShapeChannel(0, false, "Talk");
    EXPECT_TRUE(talk && talk->GetValue() == 50);
    // The 20 set in the take "Default" must not arrive: the channel is either absent or holds 0.
    KFCurve* inDefaultTake = geometries[1]->GetShapeChannel(0, false, "Default");
    EXPECT_TRUE(!inDefaultTake || inDefaultTake->GetValue() == 0);
}

TEST_F(GeometryConverterTest, RepeatsControlPoints)
{
    KArrayTemplate<KNyxVector4> points;
    KArrayTemplate<int> indices;
    for (int i = 0; i < 3; ++i)
        points.Add({double(i), 0, 0});
    for (int i : {2, 0, 0, 1, -1, 1 << 30})
        indices.Add(i);
    // The array is replaced in place by one point for each index, so three points become six. The
    // negative index and the one far past the end yield x = 0 instead of a read outside the array.
    mConverter.DuplicateControlPoints(points, indices);
    std::vector<double> xs;
    for (const KNyxVector4& point : points)
        xs.push_back(point[0]);
    EXPECT_THAT(xs, ElementsAre(2, 0, 0, 1, 0, 0));
}

TEST_F(GeometryConverterTest, CleansAllMeshesOfAScene)
{
    EXPECT_EQ(RemoveBadPolygonsFromMeshes(nullptr).GetCount(), 0);
    auto* scene = KNyxScene::Create(mManager, "");
    auto* child = KNyxNode::Create(mManager, "child");
    scene->GetRootNode()->AddChild(mNode);
    mNode->AddChild(child);
    mNode->SetNodeAttribute(MakeMesh({0, 1, ~2}));
    // The second polygon uses point 0 twice and is removed. The first is kept although its points
    // were given no positions, so the repeated index is what counts.
    child->SetNodeAttribute(MakeMesh({0, 1, ~2, 0, 1, 0, ~2}));
    KArrayTemplate<KNyxNode*> changed = RemoveBadPolygonsFromMeshes(scene);
    // A node is returned only if its mesh changed. The child lies two levels below the root, which
    // shows that the search goes down the tree.
    ASSERT_EQ(changed.GetCount(), 1);
    EXPECT_EQ(changed[0], child);
    EXPECT_EQ(child->GetMesh()->GetPolygonCount(), 1);
}
