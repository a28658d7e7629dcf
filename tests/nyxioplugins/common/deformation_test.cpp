/*
 * Tests for mesh deformation: shapes blended by percentage, normals turned along with their
 * polygons, skinning by weighted clusters, and the global positions the VTS writer computes. Each
 * test builds a small scene through the fixture, runs one calculation and compares the result with
 * values that can be worked out by hand. The points to deform are passed in separately, while the
 * mesh supplies the shapes, clusters or polygons.
 */
#include "nyxfilesdk/nyxioplugins/common/deformation.h"

#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/vts/vts_writer.h"
#include "tests/scene/scene_fixture.h"

namespace
{

// Provides a mesh with two control points, attached to a node. Most tests influence only point 0,
// so point 1 can show that uninfluenced points stay put.
class Deformation : public SceneTest
{
protected:
    KNyxMesh* MakeMesh()
    {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        mesh->InitControlPoints(2);
        Make("mesh")->SetNodeAttribute(mesh);
        return mesh;
    }
};

TEST_F(Deformation, ShapesAddUpByTheirPercentages)
{
    KNyxMesh* mesh = MakeMesh();
    for (auto [name, target] : {std::pair("x", KNyxVector4(2, 0, 0)), {"y", {0, 2, 0}}}) {
        KNyxShape* shape = KNyxShape::Create(mManager, "");
        shape->SetControlPointAt(target, 0); // and lacks the second point
        mesh->AddShape(shape, name);
    }
    // Percentages act as independent factors and need not total 100: half of (2, 0, 0) plus all of
    // (0, 2, 0) gives (1, 2, 0).
    mesh->SetDefaultShape("x", 50);
    mesh->SetDefaultShape("y", 100);
    KNyxVector4 points[] = {{0, 0, 0}, {5, 5, 5}};
    ComputeShapeDeformation(*mesh, points);
    EXPECT_EQ(points[0], KNyxVector4(1, 2, 0));
    EXPECT_EQ(points[1], KNyxVector4(5, 5, 5));
}

TEST_F(Deformation, SmoothPlacesStaySmooth)
{
    // The last two are doubles of the first and the third.
    const KNyxVector4 flat[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 0}, {0, 1, 0}};
    // Only point 1 moves, from (1, 0, 0) to (0, 0, -1). This turns the first triangle's normal
    // from +z to +x, while the left triangle keeps +z.
    const KNyxVector4 folded[] = {{0, 0, 0}, {0, 0, -1}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 0}, {0, 1, 0}};
    // The left triangle meets the first along an edge, either by sharing points 0 and 2 or through
    // their doubles 4 and 5. Both must give the same result, so smoothness depends on position,
    // not on point index.
    for (const std::array left : {std::array{0, 2, 3}, {4, 5, 3}}) {
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        for (int i = 0; i < 6; ++i)
            mesh->SetControlPointAt(flat[i], i);
        for (const auto& corners : {std::array{0, 1, 2}, left}) {
            mesh->BeginPolygon();
            for (const int point : corners)
                mesh->AddPolygon(point);
        }
        KNyxVector4 normals[6]; // differ in their last digits
        for (int corner = 0; corner < 6; ++corner)
            normals[corner] = {corner < 3 ? 1e-9 : -1e-9, 0, corner < 3 ? 1 : 0.99999994};
        TurnWithPolygons(*mesh, folded, normals);
        // Corners 0 and 3 lie at one end of the common edge, 2 and 4 at the other. Their normals
        // must end up halfway between +x and +z, and the second of each pair is compared at its
        // own length, since only the first is normalized here.
        for (const auto& [a, b] : {std::pair(0, 3), {2, 4}}) {
            normals[a].Normalize();
            EXPECT_EQ(normals[a], KNyxVector4(std::sqrt(0.5), 0, std::sqrt(0.5))) << a;
            EXPECT_EQ(normals[b], normals[a] * normals[b].Length()) << b;
        }
    }
}

TEST_F(Deformation, TheFirstClusterDecidesHowWeightsCount)
{
    // Point 0 has weight 0.25 in both clusters, whose bones move by (4, 0, 0) and (0, 8, 0).
    // Normalizing raises each weight to 0.5, so (1, 1, 1) goes to (3, 5, 1). The other modes use
    // 0.25 as it is, adding (1, 2, 0) to reach (2, 3, 1).
    const std::pair<KNyxCluster::ELinkMode, KNyxVector4> cases[] = {{KNyxCluster::eNormalize, {3, 5, 1}},
                                                                    {KNyxCluster::eTotal1, {2, 3, 1}},
                                                                    {KNyxCluster::eAdditive, {2, 3, 1}}};
    for (const auto& [mode, expected] : cases) {
        KNyxMesh* mesh = MakeMesh();
        KNyxSkin* skin = KNyxSkin::Create(mManager, "");
        mesh->AddDeformer(skin);
        for (const KNyxVector4& move : {KNyxVector4(4, 0, 0), KNyxVector4(0, 8, 0)}) {
            // Bound with a rotation that its plain values don't show.
            KNyxNode* bone = Make("bone");
            bone->SetRotationActive(true);
            bone->SetPreRotation(KNyxNode::eSourceSet, {0, 0, 90});
            KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
            cluster->SetLink(bone);
            // The same 90 degrees as the pre-rotation, so the two cancel and only the later
            // translation moves the point.
            cluster->SetTransformLinkMatrix({{0, 0, 0}, {0, 0, 90}, {1, 1, 1}});
            cluster->AddControlPointIndex(0, 0.25);
            // Index 7 lies beyond the mesh's two points and must not disturb the result.
            cluster->AddControlPointIndex(7, 1);
            skin->AddCluster(cluster);
            bone->SetDefaultT(move);
        }
        // Only the first cluster gets the mode; the second keeps its default.
        skin->GetCluster(0)->SetLinkMode(mode);
        const KSkinDeformation deformation({}, *mesh);
        EXPECT_EQ(deformation.Move(0, {1, 1, 1}), expected) << mode;
        EXPECT_EQ(deformation.Move(1, {5, 5, 5}), KNyxVector4(5, 5, 5));
    }
}

TEST_F(Deformation, NormalsStayAtRightAnglesToAStretchedSkin)
{
    for (const auto mode : {KNyxCluster::eNormalize, KNyxCluster::eTotal1, KNyxCluster::eAdditive}) {
        KNyxMesh* mesh = MakeMesh();
        KNyxSkin* skin = KNyxSkin::Create(mManager, "");
        mesh->AddDeformer(skin);
        KNyxNode* bone = Make("bone");
        // The uneven scale means a normal can't be transformed like a position, and the negative x
        // mirrors the skin. At full weight, the tangent (1, -1, 0) becomes (-5, -3, 0), which is
        // perpendicular to (-1/5, 1/3, 0).
        bone->SetDefaultS({-5, 3, 1});
        KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
        cluster->SetLinkMode(mode);
        cluster->SetLink(bone);
        cluster->AddControlPointIndex(0, 0.5);
        skin->AddCluster(cluster);
        const KSkinDeformation deformation({}, *mesh);
        const KNyxVector4 normal = deformation.Turn(0, {1, 1, 0});
        EXPECT_NEAR(normal.DotProduct(deformation.Move(0, {1, -1, 0})), 0, 1e-9) << mode;
        // A normal pointing the opposite way would also pass the right-angle check, so the sign of
        // x is tested separately.
        EXPECT_LT(normal[0], 0) << mode;
    }
}

TEST_F(Deformation, PlainPositionsFollowTheParents)
{
    KNyxNode* parent = Make("parent");
    parent->SetDefaultT({0, 10, 0});
    parent->SetDefaultR({0, 0, 90});
    KNyxNode* child = Make("child", parent);
    child->SetDefaultT({1, 0, 0});
    // The parent's rotation turns the child's offset (1, 0, 0) into (0, 1, 0) before the parent's
    // translation adds 10 to y.
    EXPECT_EQ(KNyxWriterVTS(*mManager, 0).GetGlobalPosition(child).GetT(), KNyxVector4(0, 11, 0));
}

} // namespace
