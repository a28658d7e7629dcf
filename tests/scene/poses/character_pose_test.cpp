/*
 * Checks the pose of a character, which keeps a node tree and a character of its own in a scene of
 * its own. The character links parts of the body to nodes; offsets are answered from the link,
 * positions from the node behind it. Copying a pose therefore means copying the tree and then
 * pointing the links at the copied nodes. The last test takes the scene away and expects the calls
 * to cope with that.
 */
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/scene/scene_fixture.h"

namespace
{

class CharacterPoseTest : public SceneTest
{
protected:
    static void Link(KNyxCharacterPose* pose, ECharacterNodeId id, KNyxNode* node,
                     const char* templateName = "")
    {
        KNyxCharacterLink link;
        link.mNode = node;
        link.mTemplateName = templateName;
        // The offsets differ from any node position used in the tests, so an offset taken for a
        // position, or the reverse, would show.
        link.mTranslationOffset = {1, 2, 3};
        link.mScalingOffset = {2, 3, 4};
        pose->GetCharacter()->SetCharacterLink(id, link);
    }

    static KNyxNode* GetNode(const KNyxCharacterPose* pose, ECharacterNodeId id)
    {
        KNyxCharacterLink link;
        // Null stands both for a part without a link and for a link without a node.
        return pose->GetCharacter()->GetCharacterLink(id, &link) ? link.mNode : nullptr;
    }

    KNyxCharacterPose* mPose = KNyxCharacterPose::Create(mManager, "pose");
};

TEST_F(CharacterPoseTest, KnowsWherePartsAre)
{
    EXPECT_STREQ(mPose->GetCharacter()->GetName(), "PoseCharacter");
    EXPECT_EQ(mPose->GetRootNode()->GetChildCount(), 0);
    KNyxXMatrix matrix;
    KNyxVector4 t, r, s;
    // A part that was never linked has no offset, and false says so.
    EXPECT_FALSE(mPose->GetOffset(eCharacterHips, matrix));

    KNyxNode* hips = Make("hips", Make("above", mPose->GetRootNode()));
    hips->GetParent()->LclTranslation.Set({10, 0, 0});
    hips->LclTranslation.Set({0, 5, 0});
    Link(mPose, eCharacterHips, hips);
    EXPECT_TRUE(mPose->GetOffset(eCharacterHips, matrix));
    // Built from the link alone: the y scaling of 3 and the translation (1, 2, 3) come from its
    // offsets, not from the node.
    EXPECT_EQ(matrix.GetRow(1), KNyxVector4(0, 3, 0));
    EXPECT_EQ(matrix.GetT(), KNyxVector4(1, 2, 3));
    EXPECT_TRUE(mPose->GetLocalPosition(eCharacterHips, t, r, s));
    // The node's own values, without the offsets of the link. The scaling is thus 1, not (2, 3,
    // 4).
    EXPECT_EQ(t, KNyxVector4(0, 5, 0));
    EXPECT_EQ(s, KNyxVector4(1, 1, 1));
    EXPECT_TRUE(mPose->GetGlobalPosition(eCharacterHips, matrix));
    // The parent's (10, 0, 0) is added to the node's (0, 5, 0).
    EXPECT_EQ(matrix.GetT(), KNyxVector4(10, 5, 0));

    Link(mPose, eCharacterHead, nullptr, "head");
    // The offset needs no node, just the link. Both positions need one and fail.
    EXPECT_TRUE(mPose->GetOffset(eCharacterHead, matrix));
    EXPECT_FALSE(mPose->GetLocalPosition(eCharacterHead, t, r, s));
    EXPECT_FALSE(mPose->GetGlobalPosition(eCharacterHead, matrix));

    mPose->Reset();
    // Reset removes the nodes as well as the links to them.
    EXPECT_EQ(mPose->GetRootNode()->GetChildCount(), 0);
    EXPECT_FALSE(mPose->GetOffset(eCharacterHips, matrix));
}

// A copy must refer to its own nodes throughout. Both hands have the same name, so that finding
// them by name alone would give the wrong one for one of the sides.
TEST_F(CharacterPoseTest, CopiesKeepApart)
{
    KNyxNode* root = mPose->GetRootNode();
    KNyxNode *left = Make("left", root), *right = Make("right", root);
    KNyxNode *leftHand = Make("hand", left), *rightHand = Make("hand", right);
    // These two hang below no node of the pose. One shares its name with a node in the tree and
    // the other does not.
    KNyxNode *outside = Make("right"), *unknown = Make("unknown");
    // A connection between two nodes of the tree, which copying must not use to draw the originals
    // into the new scene.
    leftHand->SetTarget(right);
    Link(mPose, eCharacterLeftHand, leftHand);
    Link(mPose, eCharacterRightHand, rightHand, "template");
    Link(mPose, eCharacterRightArm, outside);
    Link(mPose, eCharacterHead, unknown);
    mPose->GetCharacter()->GetControlSet().SetEffectorAux(eHipsEffector, rightHand, EEffectorSetId(9));
    mPose->GetCharacter()->CtrlEnforceGravity.Set(0.9);

    // A pose can be copied but not instanced.
    EXPECT_FALSE(mPose->Clone(nullptr, KNyxObject::eCloneInstance));
    KNyxCharacterPose* clone = mPose->TypedClone(nullptr, KNyxObject::eCloneCopy);
    // Stops here on failure, since everything after it goes through the pointer.
    ASSERT_TRUE(clone);
    EXPECT_STREQ(clone->GetName(), "pose");
    KNyxNode* copiedRight = clone->GetRootNode()->GetChild(1);
    EXPECT_EQ(GetNode(clone, eCharacterLeftHand), clone->GetRootNode()->GetChild(0)->GetChild(0));
    EXPECT_EQ(GetNode(clone, eCharacterRightHand), copiedRight->GetChild(0)) << "not its namesake";
    EXPECT_EQ(GetNode(clone, eCharacterRightArm), copiedRight) << "the namesake of a node outside";
    // Neither a node of the tree nor the namesake of one, so the copied link is left without a
    // node.
    EXPECT_EQ(GetNode(clone, eCharacterHead), nullptr);
    KNyxCharacterLink link;
    EXPECT_TRUE(clone->GetCharacter()->GetCharacterLink(eCharacterRightHand, &link));
    // The name of the template is not taken along, while the offsets are.
    EXPECT_STREQ(link.mTemplateName, "");
    EXPECT_EQ(link.mScalingOffset, KNyxVector4(2, 3, 4));
    KNyxNode* aux = nullptr;
    EXPECT_TRUE(
        clone->GetCharacter()->GetControlSet().GetEffectorAux(eHipsEffector, &aux, EEffectorSetId(9)));
    // Nodes that effectors refer to are exchanged for their copies too, just like those of the
    // links.
    EXPECT_EQ(aux, copiedRight->GetChild(0));
    EXPECT_EQ(clone->GetCharacter()->CtrlEnforceGravity.Get(), 0.9);

    // Each pose takes its own nodes along.
    EXPECT_EQ(right->GetScene(), root->GetScene());
    clone->Destroy();
    // The two sides and their two hands are still there, counted at all depths, after the copy and
    // its nodes are gone.
    EXPECT_EQ(root->GetChildCount(true), 4);
}

TEST_F(CharacterPoseTest, LivesWithoutItsScene)
{
    // Takes the root node and the character away with it, and the pose has to answer with null
    // instead of handing out old pointers.
    mPose->GetRootNode()->GetScene()->Destroy();
    KNyxXMatrix matrix;
    EXPECT_EQ(mPose->GetRootNode(), nullptr);
    EXPECT_EQ(mPose->GetCharacter(), nullptr);
    EXPECT_FALSE(mPose->GetOffset(eCharacterHips, matrix));
    // Neither this nor copying may rely on the scene, and the copy still has to come out as an
    // object.
    mPose->Reset();
    EXPECT_TRUE(mPose->TypedClone(nullptr, KNyxObject::eCloneCopy));
}

} // namespace
