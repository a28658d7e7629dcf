/*
 * Checks the helper that presents a node's limits as automatic and enabled flags, defaults and a
 * rotation type, and that sets up a joint from its place in the skeleton. A Utilities object works
 * on the limits it is given, so changes made through it show on the node and the other way round.
 * The geometric tests build small chains of joints and compare the end of the bone, its length and
 * the angle between the bones with values that can be worked out by hand.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/conversion/limits_utilities.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"

using Utilities = KNyxLimitsUtilities;

class LimitsUtilities : public SceneTest
{
protected:
    // Gives the node a skeleton attribute, because the search for the end of a bone compares the
    // types of joints. The translation is relative to the parent.
    KNyxNode* MakeJoint(KNyxNode* parent, KNyxSkeleton::ESkeletonType type,
                        const nyxVectorTemplate3<double>& translation)
    {
        KNyxNode* joint = Make("joint", parent);
        KNyxSkeleton* skeleton = KNyxSkeleton::Create(mManager, "skeleton");
        skeleton->SetSkeletonType(type);
        joint->SetNodeAttribute(skeleton);
        joint->LclTranslation.Set(translation);
        return joint;
    }
};

TEST_F(LimitsUtilities, SpeakTheTermsOfOlderFiles)
{
    KNyxNode* node = Make("node");
    Utilities utilities(&node->GetLimits());
    // The last value lies beyond eS. Setting anything for it has no effect, and the getters answer
    // with automatic, not enabled and zero.
    for (Utilities::ELimitType type :
         {Utilities::eT, Utilities::eR, Utilities::eS, Utilities::ELimitType(3)}) {
        EXPECT_TRUE(utilities.GetAuto(type)) << type;
        EXPECT_FALSE(utilities.GetEnable(type)) << type;
        utilities.SetAuto(type, false);
        utilities.SetEnable(type, true);
        utilities.SetDefault(type, {1, 2, 3});
        bool isKnown = type <= Utilities::eS;
        EXPECT_EQ(utilities.GetAuto(type), !isKnown) << type;
        EXPECT_EQ(utilities.GetEnable(type), isKnown) << type;
        EXPECT_EQ(utilities.GetDefault(type), isKnown ? KNyxVector4(1, 2, 3) : KNyxVector4(0, 0, 0, 0))
            << type;
    }
    // For translations the default is also what the maximum returns. For rotations it went to the
    // node's pre-rotation, and the maximum stayed zero.
    EXPECT_EQ(utilities.GetMax(Utilities::eT), KNyxVector4(1, 2, 3));
    EXPECT_EQ(utilities.GetMax(Utilities::eR), KNyxVector4(0, 0, 0)) << "its default is the pre-rotation";
    EXPECT_EQ(node->GetPreRotation(KNyxNode::eSourceSet), KNyxVector4(1, 2, 3));
    EXPECT_TRUE(node->GetUseRotationSpaceForLimitOnly(KNyxNode::eSourceSet));

    bool x, y, z;
    KNyxLimits& translation = node->GetLimits().mTranslationLimits;
    utilities.SetEnable(Utilities::eT, false);
    EXPECT_FALSE(translation.GetLimitSomethingActive());
    // Only the minimum of x is active when the limit is enabled again. Enabling leaves it at that
    // and doesn't switch y and z on.
    translation.SetLimitMinActive(true, false, false);
    utilities.SetEnable(Utilities::eT, true);
    translation.GetLimitMinActive(x, y, z);
    EXPECT_TRUE(x && !y && !z) << "one is enough";

    EXPECT_EQ(utilities.GetRotationClampType(), Utilities::eRectangular);
    utilities.SetRotationType(Utilities::eSpherical);
    EXPECT_EQ(utilities.GetRotationType(), Utilities::eSpherical);
    // The clamp type has no setter here: it goes with the rotation type, rectangular at first and
    // ellipsoid for spherical.
    EXPECT_EQ(utilities.GetRotationClampType(), Utilities::eEllipsoid);
    utilities.SetRotationType(Utilities::eEuler);
    EXPECT_EQ(utilities.GetRotationType(), Utilities::eEuler);
}

TEST_F(LimitsUtilities, FindWhereABoneEnds)
{
    KNyxNode* joint = MakeJoint(nullptr, KNyxSkeleton::eRoot, {});
    Utilities utilities(&joint->GetLimits());
    EXPECT_EQ(utilities.GetEndPointTranslation(joint), KNyxVector4(0, 0, 0));

    KNyxNode* body = Make("body", joint);
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    mesh->InitControlPoints(3);
    // Both points are 3 away from the origin, as the root of 1 + 4 + 4 is 3. The tie goes to the
    // one with the lower index.
    mesh->SetControlPointAt({1, 2, 2}, 1);
    mesh->SetControlPointAt({0, 0, -3}, 2);
    body->SetNodeAttribute(mesh);
    EXPECT_EQ(utilities.GetEndPointTranslation(body), KNyxVector4(1, 2, 2)) << "the first of the farthest";

    body->LclTranslation.Set({0, 2, 0});
    EXPECT_EQ(utilities.GetEndPointTranslation(joint), KNyxVector4(0, 2, 0));
    MakeJoint(joint, KNyxSkeleton::eLimbNode, {0, 1, 0});
    // The new child is a limb node below a root, so it has no precedence over the body that came
    // first. The next one is a root like the joint itself and wins, although it is the last child.
    EXPECT_EQ(utilities.GetEndPointTranslation(joint), KNyxVector4(0, 2, 0));
    MakeJoint(joint, KNyxSkeleton::eRoot, {0, 0, 1});
    EXPECT_EQ(utilities.GetEndPointTranslation(joint), KNyxVector4(0, 0, 1)) << "a joint like the first one";
}

TEST_F(LimitsUtilities, SetJointsUpFromWhereTheyAre)
{
    KNyxNode* top = MakeJoint(nullptr, KNyxSkeleton::eLimbNode, {});
    KNyxNode* joint = MakeJoint(top, KNyxSkeleton::eLimbNode, {2, 0, 0});
    MakeJoint(joint, KNyxSkeleton::eLimbNode, {0, 3, 0});
    Utilities utilities(&joint->GetLimits());
    utilities.SetAuto(Utilities::eS, false);
    // Neither call may change anything: the top joint has no parent, and null is no joint at all.
    // The length is still 1.
    utilities.UpdateAutomatic(top);
    utilities.UpdateAutomatic(nullptr);
    EXPECT_EQ(utilities.GetAxisLength(), 1) << "there is no parent to start from";

    // The bone goes up from a way to the right: the frame is that turned by 90 degrees about z, with an axis
    // across that is at right angles to both.
    utilities.UpdateAutomatic(joint);
    // The length of the way to the child, (0, 3, 0). The translation limits below close on the
    // joint's own place, (2, 0, 0), from both sides.
    EXPECT_EQ(utilities.GetAxisLength(), 3);
    EXPECT_EQ(utilities.GetMin(Utilities::eT), KNyxVector4(2, 0, 0));
    EXPECT_EQ(utilities.GetMax(Utilities::eT), KNyxVector4(2, 0, 0));
    EXPECT_EQ(utilities.GetMin(Utilities::eS), KNyxVector4(1, 1, 1));
    EXPECT_EQ(utilities.GetDefault(Utilities::eR), KNyxVector4(0, 0, 90));
    EXPECT_EQ(utilities.GetRotationAxis(), KNyxVector4(0, 0, 90));
    EXPECT_EQ(utilities.GetRotationType(), Utilities::eEuler);

    joint->LclTranslation.Set({0, 0, 0}); // on its parent
    // With the joint on its parent, no direction leads into it from which a bend could be
    // measured. The type becomes spherical, and the rotation reads 90 degrees as before.
    utilities.UpdateAutomatic(joint);
    EXPECT_EQ(utilities.GetRotationType(), Utilities::eSpherical);
    EXPECT_EQ(utilities.GetDefault(Utilities::eR), KNyxVector4(0, 0, 90));
}
