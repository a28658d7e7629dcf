/*
 * Checks the bind poses that the manager makes for skinned nodes not yet in one. MakeSkin builds a
 * node with a mesh, a skin and one cluster per link, whose matrices say where link and geometry
 * were when bound. CreateMissingBindPoses then gathers such nodes and their links into a new pose
 * of the given scene. Print turns a pose into one line of names and x positions, so order,
 * membership and places are compared together.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

#include "tests/scene/scene_fixture.h"

namespace
{

KNyxXMatrix At(double x) { return KNyxXMatrix({x, 0, 0}, {0, 0, 0}, {1, 1, 1}); }

class BindPose : public SceneTest
{
protected:
    /// A cluster's link, with the matrices of the link and the geometry.
    struct Link
    {
        KNyxNode* node;
        double link, geometry;
    };
    // The order of the links is the order of the clusters, and it is the order in which the links
    // appear in the pose.
    KNyxNode* MakeSkin(const char* name, KNyxNode* parent, std::initializer_list<Link> links)
    {
        KNyxNode* node = Make(name, parent);
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
        KNyxSkin* skin = KNyxSkin::Create(mManager, "");
        node->SetNodeAttribute(mesh);
        mesh->AddDeformer(skin);
        for (const auto& [linkNode, link, geometry] : links) {
            KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
            cluster->SetLink(linkNode);
            cluster->SetTransformLinkMatrix(At(link));
            cluster->SetTransformMatrix(At(geometry));
            skin->AddCluster(cluster);
        }
        return node;
    }

    /// The nodes of a pose and where they are on the x axis: "skin 1, arm 2".
    static KString Print(const KNyxPose* pose)
    {
        KString text;
        // A null pose gives an empty text, so a missing pose fails the comparison instead of
        // crashing the test.
        for (int i = 0; pose && i < pose->GetCount(); ++i)
            text += KString(i ? ", " : "") + pose->GetNode(i)->GetName() + " " +
                    KNumberText::General(pose->GetMatrix(i).Get(3, 0) + 0.0, 6).Buffer();
        return text;
    }

    // These are initialized in the order of their declaration and after the base class, so the
    // scene has to stay above the root and the root above the nodes made below it.
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mRoot = mScene->GetRootNode();
    KNyxNode* mArm = Make("arm", mRoot);
    KNyxNode* mLeg = Make("leg", mRoot);
};

} // namespace

TEST_F(BindPose, IsMadeForAllThatHaveNone)
{
    // A null scene is accepted, and a scene without skins gets no empty pose.
    mManager->CreateMissingBindPoses(nullptr);
    mManager->CreateMissingBindPoses(mScene);
    EXPECT_EQ(mManager->GetBindPoseCount(mScene), 0);

    // Already in a bind pose, so this skin is left out of the new one. The arm is not in that pose
    // and takes its place from the next skin, at 1 rather than 5.
    KNyxNode* known = MakeSkin("known", mRoot, {{mArm, 5, 5}});
    KNyxPose* pose = KNyxPose::Create(mManager, "");
    pose->SetIsBindPose(true);
    pose->Add(known, At(5));
    mScene->AddPose(pose);

    KNyxNode* moved = Make("moved", mRoot);
    moved->LclTranslation.Set({10, 0, 0});
    MakeSkin("plain", mRoot, {{mArm, 1, 2}, {mLeg, 3, 2}});
    MakeSkin("child", moved, {{mArm, 1, 2}, {Make("hand"), 3, 2}}); // the arm keeps its first place
    MakeSkin("relative", mRoot,
             {{Make("a"), 0, 0}, {Make("b"), 0, -4}}); // the links are where the mesh is not
    // Two geometry matrices as close as 0.1 and 0.5 count as the same, so both links keep their
    // place at 0.
    MakeSkin("close", mRoot, {{Make("c"), 0, 0.1}, {Make("d"), 0, 0.5}});
    MakeSkin("unlinked", mRoot, {{nullptr, 0, 0}, {Make("e"), 7, 0}});
    KNyxNode* small = Make("small", moved);
    // The link lies 1 below the geometry, which this scaling turns into 0.0001: 10 becomes 9.9999.
    small->LclScaling.Set({1e-4, 1e-4, 1e-4});
    MakeSkin("tiny", small, {{Make("f"), 1, 2}});

    mManager->CreateMissingBindPoses(mScene);
    EXPECT_EQ(mManager->GetBindPoseCount(mScene), 2);
    EXPECT_STREQ(mScene->GetPose(1)->GetName(), "NyxSDKBindPose");
    // A link is placed by its distance from the geometry where the mesh stands elsewhere: the hand
    // is at 10 + (3 - 2) = 11, and b at 0 - (-4) = 4. The arm appears once although several skins
    // use it.
    EXPECT_STREQ(Print(mScene->GetPose(1)), "plain 2, arm 1, leg 3, child 10, hand 11, relative 0, a 0, b 4, "
                                            "close 0.1, c 0, d 0, e 7, tiny 10, f 9.9999");

    // Another scene has poses of its own.
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    MakeSkin("elsewhere", other->GetRootNode(), {{Make("hand", other->GetRootNode()), 1, 2}});

    // The one without a link is in no pose, so it asks for another one.
    mManager->CreateMissingBindPoses(mScene);
    // Nodes already posed are not repeated, and the skin in the other scene does not get in here.
    EXPECT_STREQ(Print(mScene->GetPose(2)), "e 7");
    mManager->CreateMissingBindPoses(other);
    EXPECT_STREQ(Print(other->GetPose(0)), "elsewhere 2, hand 1");
    EXPECT_EQ(mManager->GetBindPoseCount(nullptr), 0);
}
