/*
 * Checks how a pose keeps a list of nodes with one matrix apiece, and what happens to it as nodes
 * are added, removed, renamed or destroyed. MakePose puts a pose into the fixture's scene, which
 * is what makes bind poses answer to one another. The last test builds a small skinned mesh and
 * completes a pose step by step, so its checks rely on the state that earlier lines left.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/messages/user_notification.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

class Pose : public SceneTest
{
protected:
    KNyxPose* MakePose(bool isBindPose)
    {
        KNyxPose* pose = KNyxPose::Create(mManager, "pose");
        pose->SetIsBindPose(isBindPose);
        mScene->AddPose(pose);
        return pose;
    }

    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mRoot = mScene->GetRootNode();
    const KNyxMatrix mHere;
    const KNyxMatrix mThere = KNyxXMatrix({1, 2, 3}, {0, 0, 90}, {1, 1, 1});
};

TEST_F(Pose, HoldsEachNodeOnce)
{
    KNyxNode* a = Make("a");
    KNyxNode* b = Make("b");
    KNyxPose* pose = KNyxPose::Create(mManager, "pose");
    EXPECT_EQ(pose->GetTypeName(), "RestPose");
    EXPECT_EQ(pose->Add(a, mThere, true), 0);
    EXPECT_EQ(pose->Add(b, mHere), 1);
    // Adding a node again with the matrix it has returns its old index. Another matrix gives -1,
    // unless the fourth argument is true: then the index comes back, but the entry keeps its first
    // matrix and its local flag.
    EXPECT_EQ(pose->Add(a, mThere), 0);
    EXPECT_EQ(pose->Add(a, mHere), -1) << "another matrix";
    EXPECT_EQ(pose->Add(a, mHere, false, true), 0);
    EXPECT_EQ(pose->Add(nullptr, mHere), -1);
    EXPECT_TRUE(pose->IsLocalMatrix(0));
    EXPECT_EQ(pose->GetMatrix(0), mThere);

    // The entries are 0 and 1, so index 2 yields a matrix that belongs to no entry. Writing to it
    // must not show in the next read out of range.
    pose->GetMatrix(2) = mThere;
    EXPECT_EQ(pose->GetMatrix(-1), mHere);
    EXPECT_EQ(pose->GetNode(2), nullptr);
    EXPECT_EQ(pose->GetNodeName(2).GetCurrentName(), KString());

    pose->SetIsBindPose(true);
    KNyxPose* clone = pose->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_EQ(clone->GetTypeName(), "BindPose");
    EXPECT_EQ(clone->GetCount(), 0);
    pose->Remove(0);
    EXPECT_EQ(pose->Find(b), 0);
    EXPECT_EQ(pose->Find(a), -1);
}

TEST_F(Pose, LetsNodesAndPosesEndInAnyOrder)
{
    KNyxNode* a = Make("a");
    KNyxNode* b = Make("b");
    KNyxPose* first = MakePose(true);
    KNyxPose* second = KNyxPose::Create(mManager, "outside any scene");
    for (KNyxPose* pose : {first, second}) {
        pose->Add(a, mHere);
        pose->Add(b, mHere);
    }
    // Both poses drop the entry of a node that ends, so b moves from index 1 to 0. Later first
    // ends before b, whose end must then reach second alone.
    a->Destroy();
    EXPECT_EQ(first->GetNode(0), b);
    EXPECT_EQ(second->GetCount(), 1);
    first->Destroy();
    b->Destroy();
    EXPECT_EQ(second->GetCount(), 0);
}

TEST_F(Pose, FindsNodesByTheirNames)
{
    KNyxPose* pose = MakePose(false);
    KNyxNode* arm = Make("Model::Arm");
    arm->SetName("Other::Hand");
    pose->Add(Make("Leg"), mHere);
    pose->Add(arm, mHere);
    // Namespaces are left out and case counts: "X::Hand" finds the node now called "Other::Hand",
    // "hand" doesn't. An empty name matches nothing. With eAllNames one matching name is enough,
    // so the last row fits both entries and gives the lower index.
    const struct
    {
        const char *initial, *current;
        char components;
        int index;
    } cases[] = {
        {"Arm", "", KNyxPose::eInitialName, 1},  {"Arm", "", KNyxPose::eCurrentName, -1},
        {"", "X::Hand", KNyxPose::eAllNames, 1}, {"arm", "hand", KNyxPose::eAllNames, -1},
        {"Leg", "Hand", KNyxPose::eAllNames, 0},
    };
    for (const auto& [initial, current, components, index] : cases) {
        KName name(initial);
        name.SetCurrentName(current);
        EXPECT_EQ(pose->Find(name, components), index) << initial << ' ' << current;
    }
}

TEST_F(Pose, KeepsBindMatricesOfASceneAlike)
{
    KNyxNode* node = Make("node", mRoot);
    KNyxPose* bind = MakePose(true);
    KNyxPose* rest = MakePose(false);
    bind->Add(node, mThere);
    EXPECT_EQ(rest->Add(node, mHere), 0);
    KNyxPose* other = MakePose(true);
    // bind already holds mThere for the node, and bind poses of one scene must agree, so mHere is
    // refused until the check is switched off. The rest pose was free to differ.
    EXPECT_EQ(other->Add(node, mHere), -1);
    EXPECT_EQ(other->Add(node, mHere, false, true), 0);

    KNyxPose::KPoses poses;
    KNyxPose::KIndices indices;
    // The searches append to the arrays: three poses from the first and one from the second make
    // four, with rest at 1 and 3.
    EXPECT_TRUE(KNyxPose::GetPosesContaining(mScene, node, poses, indices));
    EXPECT_TRUE(KNyxPose::GetRestPoseContaining(*mManager, node, poses, indices));
    ASSERT_EQ(poses.GetCount(), 4);
    EXPECT_EQ(poses[1], rest);
    EXPECT_EQ(poses[3], rest);
    EXPECT_FALSE(KNyxPose::GetBindPoseContaining(mScene, mRoot, poses, indices));
    EXPECT_FALSE(KNyxPose::GetBindPoseContaining((KNyxScene*)nullptr, node, poses, indices));
}

TEST_F(Pose, IsCheckedAgainstTheSkinsOfItsNodes)
{
    KNyxNode* group = Make("group", mRoot);
    KNyxNode* body = Make("body", group);
    KNyxNode* hip = Make("hip", mRoot);
    KNyxNode* knee = Make("knee", hip);
    knee->LclTranslation.Set({0, -5, 0});
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
    body->SetNodeAttribute(mesh);
    mesh->AddDeformer(skin);
    skin->AddCluster(cluster);
    cluster->SetLink(knee);
    cluster->SetTransformMatrix(body->GetGlobalFromDefaultTake());
    cluster->SetTransformLinkMatrix(knee->GetGlobalFromDefaultTake());

    KNyxPose* pose = MakePose(false);
    auto check = [&](KNyxNode* root) { return pose->IsValidBindPose(root) ? -1 : pose->GetLastErrorID(); };
    auto add = [&](KNyxNode* node) { pose->Add(node, node->GetGlobalFromDefaultTake()); };
    EXPECT_EQ(check(mRoot), KNyxPose::eNotABindPose);
    pose->SetIsBindPose(true);
    EXPECT_EQ(check(nullptr), KNyxPose::eNoRoot);

    // A missing node is reported ahead of a wrong matrix: body has a wrong one from here on, yet
    // eMatricesDiffer appears only once knee has its entry.
    pose->Add(body, mThere);
    EXPECT_EQ(check(body), KNyxPose::eParentsMissing);
    EXPECT_EQ(check(mRoot), KNyxPose::eDeformersMissing) << "a group right below the root may be missing";
    pose->Add(knee, knee->GetGlobalFromDefaultTake());
    KNyxPose::KNodes lists[4];
    EXPECT_FALSE(pose->IsValidBindPoseVerbose(mRoot, lists[0], lists[1], lists[2], lists[3]));
    EXPECT_EQ(lists[0].GetCount() + lists[1].GetCount() + lists[2].GetCount(), 0);
    // It's body that has the odd matrix, but the mismatch is listed under the cluster's link.
    ASSERT_EQ(lists[3].GetCount(), 1);
    EXPECT_EQ(lists[3][0], knee);
    EXPECT_EQ(check(mRoot), KNyxPose::eMatricesDiffer);
    KNyxUserNotification* notification = KNyxUserNotification::Create(mManager, "", "");
    // The first call returns false, so || goes on to the second: one detail for the mismatch, one
    // for the null root.
    EXPECT_FALSE(pose->IsValidBindPoseVerbose(mRoot, notification) ||
                 pose->IsValidBindPoseVerbose(nullptr, notification));
    ASSERT_EQ(notification->GetNbDetails(), 2);
    EXPECT_STREQ(*notification->GetEntry(KNyxUserNotification::eBindPoseMismatchedMatrices)->GetDetail(0),
                 "knee (pose)");
    EXPECT_FALSE(notification->GetEntry(KNyxUserNotification::eBindPoseInvalidArgument)->IsMuted());

    // Add would refuse a second matrix for body, so the old entry has to go first.
    pose->Remove(pose->Find(body));
    add(body);
    EXPECT_EQ(check(mRoot), -1);

    // A link's ancestors must be there, if they aren't above another node of the pose.
    KNyxNode* thigh = Make("thigh", hip);
    thigh->AddChild(knee);
    pose->Remove(pose->Find(knee));
    EXPECT_FALSE(pose->IsValidBindPoseVerbose(mRoot, lists[0], lists[1], lists[2], lists[3]));
    // Missing links and their missing ancestors are listed apart: knee in the second list, thigh
    // and then hip in the third, nearest first.
    EXPECT_EQ(lists[1].GetCount(), 1);
    ASSERT_EQ(lists[2].GetCount(), 2);
    EXPECT_EQ(lists[2][0], thigh);
    add(thigh);
    add(hip);
    add(knee);
    EXPECT_EQ(check(mRoot), -1);
}
