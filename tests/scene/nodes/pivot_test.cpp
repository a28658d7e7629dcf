/*
 * Checks that the pivots and limits of a node and the properties that describe them stay in step.
 * UpdatePivotsAndLimitsFromProperties carries values one way and
 * UpdatePropertiesFromPivotsAndLimits the other; setting a property does not by itself change the
 * pivot set, so the first call has to follow. Instances take part in this, as they follow the
 * originals they were made from. The last two tests cover resetting pivots on a whole tree and
 * turning rotation pivots into node centres without moving what hangs on the nodes.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

using Pivots = SceneTest;

static constexpr auto kSource = KNyxNode::eSourceSet;
static constexpr auto kDestination = KNyxNode::eDestinationSet;

// clang-format off
static KVectorProperty KNyxNode::*const kVectors[] = {
    &KNyxNode::RotationOffset,       &KNyxNode::RotationPivot,    &KNyxNode::PreRotation,
    &KNyxNode::PostRotation,         &KNyxNode::ScalingOffset,    &KNyxNode::ScalingPivot,
    &KNyxNode::GeometricTranslation, &KNyxNode::GeometricRotation, &KNyxNode::GeometricScaling,
    &KNyxNode::TranslationMin,       &KNyxNode::TranslationMax,   &KNyxNode::RotationMin,
    &KNyxNode::RotationMax,          &KNyxNode::ScalingMin,       &KNyxNode::ScalingMax,
};
// For each kind of limit one axis of the minimum and another of the maximum is listed. The axes
// left out have to stay off, so a mix-up of axes or of minimum and maximum shows.
static KBoolProperty KNyxNode::*const kSwitches[] = {
    &KNyxNode::RotationSpaceForLimitOnly, &KNyxNode::QuaternionInterpolate,
    &KNyxNode::TranslationActive, &KNyxNode::TranslationMinY, &KNyxNode::TranslationMaxX,
    &KNyxNode::RotationActive,    &KNyxNode::RotationMinZ,    &KNyxNode::RotationMaxY,
    &KNyxNode::ScalingActive,     &KNyxNode::ScalingMinX,     &KNyxNode::ScalingMaxZ,
};
// clang-format on

TEST_F(Pivots, AreCarriedFromPropertiesAndBack)
{
    KNyxNode* node = Make("node");
    // Each property gets numbers made from its index, so two that were swapped would be noticed.
    // ScalingOffset has index 4 and gets (4.25, 4.5, -5).
    for (int i = 0; i < int(std::size(kVectors)); ++i)
        (node->*kVectors[i]).Set({i + 0.25, i + 0.5, -i - 1.0});
    for (auto property : kSwitches)
        (node->*property).Set(true);
    node->RotationOrder.Set(eEulerZYX);
    // Set on the destination set to show that carrying the properties over also clears what was
    // there: it reads as zero afterwards.
    node->SetRotationPivot(kDestination, {1, 2, 3});
    // Made before the update, since the switch for quaternion interpolation is handed on to the
    // curve node of the rotation.
    KFCurveNode* rotation = node->LclRotation.CreateKFCurveNode("Default");
    node->UpdatePivotsAndLimitsFromProperties();

    EXPECT_EQ(node->GetScalingOffset(kSource), KNyxVector4(4.25, 4.5, -5));
    EXPECT_EQ(node->GetRotationPivot(kDestination), KNyxVector4(0, 0, 0));
    EXPECT_TRUE(node->GetLimits().GetScalingLimitActive());
    EXPECT_TRUE(rotation->GetUseQuaternion());

    // All of it comes back once the properties are lost.
    for (auto property : kVectors)
        (node->*property).Set({});
    for (auto property : kSwitches)
        (node->*property).Set(false);
    node->RotationOrder.Set(eEulerXYZ);
    // The properties now hold nothing of the earlier values, so whatever they show after this
    // comes from the pivots and limits.
    node->UpdatePropertiesFromPivotsAndLimits();
    for (int i = 0; i < int(std::size(kVectors)); ++i)
        EXPECT_EQ((node->*kVectors[i]).Get(), nyxVectorTemplate3<double>({i + 0.25, i + 0.5, -i - 1.0})) << i;
    for (auto property : kSwitches)
        EXPECT_TRUE((node->*property).Get());
    EXPECT_EQ(node->RotationOrder.Get(), eEulerZYX);
    // Switches that were not set on the way in must not come back as set.
    EXPECT_FALSE(node->TranslationMinX.Get() || node->RotationMaxZ.Get() || node->ScalingMaxY.Get());
}

// An update on the original reaches its instances, and instances of those, without a call on them.
// What an instance has set itself takes precedence.
TEST_F(Pivots, OfInstancesFollowTheirOriginals)
{
    KNyxNode* original = Make("original");
    auto instantiate = [](KNyxNode* node) { return node->TypedClone(nullptr, KNyxObject::eCloneInstance); };
    KNyxNode* instance = instantiate(original);
    // An instance of an instance, so the change has to travel two steps.
    KNyxNode* next = instantiate(instance);
    KNyxNode* free = instantiate(original); // the host has turned it by itself
    free->SetPreRotation(kSource, {5, 0, 0});
    KNyxNode* partly = instantiate(original);
    // Gives this instance a pivot of its own through the property, in contrast to the one before,
    // which was changed through the setter. Here only the pivot stays apart and the rest still
    // follows the original.
    partly->RotationPivot.Set({1, 2, 3});
    partly->UpdatePivotsAndLimitsFromProperties();

    original->PreRotation.Set({90, 0, 0});
    original->RotationPivot.Set({7, 7, 7});
    original->RotationOrder.Set(eEulerZYX);
    original->ScalingMaxX.Set(true);
    original->UpdatePivotsAndLimitsFromProperties();
    const struct
    {
        KNyxNode* node;
        KNyxVector4 rotation, pivot;
    } cases[] = {
        {instance, {90, 0, 0}, {7, 7, 7}},
        {next, {90, 0, 0}, {7, 7, 7}},
        {partly, {90, 0, 0}, {1, 2, 3}},
    };
    for (const auto& [node, rotation, pivot] : cases) {
        SCOPED_TRACE(node->GetUniqueID());
        EXPECT_EQ(node->GetPreRotation(kSource), rotation);
        EXPECT_EQ(node->GetRotationPivot(kSource), pivot);
        // Filled in by the call below, which hands the order back through its argument.
        ERotationOrder order;
        node->GetRotationOrder(kSource, order);
        EXPECT_EQ(order, eEulerZYX);
        bool isOn[3];
        // The original has the switch for x alone, so x has to arrive as on while y stays off.
        node->GetLimits().mScalingLimits.GetLimitMaxActive(isOn[0], isOn[1], isOn[2]);
        EXPECT_TRUE(isOn[0] && !isOn[1]);

        // As a save does it. Only what the host has set itself becomes the node's own.
        node->UpdatePropertiesFromPivotsAndLimits();
        // Writing the inherited values as the node's own would cut it off from later changes of
        // the original. The property therefore has to remain inherited although the node has a
        // pre-rotation of 90 degrees.
        EXPECT_EQ(node->PreRotation.GetValueInheritType(), eInherit);
        EXPECT_EQ(node->RotationPivot.GetValueInheritType(), node == partly ? eOverride : eInherit);
        for (KNyxInheritType type :
             {node->RotationOrder.GetValueInheritType(), node->ScalingMaxX.GetValueInheritType(),
              node->ScalingMin.GetValueInheritType(), node->ScalingMax.GetValueInheritType()})
            EXPECT_EQ(type, eInherit);
    }
    EXPECT_EQ(free->GetPreRotation(kSource), KNyxVector4(5, 0, 0));
    EXPECT_EQ(free->GetRotationPivot(kSource), KNyxVector4(0, 0, 0)) << "it keeps all its own";
}

// Properties that are all at their defaults do not overwrite pivots given through the setters.
TEST_F(Pivots, StayWhenThePropertiesSayNothing)
{
    KNyxNode* node = Make("node");
    node->SetRotationPivot(kSource, {1, 2, 3});
    node->SetRotationOrder(kSource, eEulerZYX);
    node->UpdatePivotsAndLimitsFromProperties();
    EXPECT_EQ(node->GetRotationPivot(kSource), KNyxVector4(1, 2, 3));

    // One property with a value is enough for the whole set to be taken from the properties,
    // including those still at their defaults. The order and the pivot from the setters are thus
    // lost.
    node->RotationSpaceForLimitOnly.Set(true); // says something
    node->UpdatePivotsAndLimitsFromProperties();
    ERotationOrder order;
    node->GetRotationOrder(kSource, order);
    EXPECT_EQ(order, eEulerXYZ);
    EXPECT_EQ(node->GetRotationPivot(kSource), KNyxVector4(0, 0, 0));
    EXPECT_TRUE(node->GetUseRotationSpaceForLimitOnly(kSource));
}

// Here the pivot itself came from its property. Going back to zero therefore has to clear it,
// although the properties then say as little as those of a node whose pivots were given through
// setters.
TEST_F(Pivots, GoWhenTheirPropertiesAreSetBack)
{
    KNyxNode* node = Make("node");
    node->RotationPivot.Set({1, 2, 3});
    node->UpdatePivotsAndLimitsFromProperties();
    node->RotationPivot.Set({});
    node->UpdatePivotsAndLimitsFromProperties();
    EXPECT_EQ(node->GetRotationPivot(kSource), KNyxVector4(0, 0, 0));
}

TEST_F(Pivots, AreResetOnAllNodesBelow)
{
    KNyxNode* top = Make("top");
    KNyxNode* node = Make("node", top);
    node->SetRotationActive(true);
    // With two angles of 90 degrees the order of rotation matters, so the change to eEulerZYX also
    // has an effect on the matrix.
    node->LclRotation.Set({90, 0, 90});
    const KNyxXMatrix before = node->GetGlobalFromDefaultTake();
    for (auto set : {kSource, kDestination}) {
        node->SetRotationOrder(set, eEulerZYX);
        node->SetPreRotation(set, {10, 20, 30});
        node->SetRotationPivot(set, {1, 2, 3});
    }
    // Makes sure that the pivots do move the node, or the comparison after the reset would prove
    // nothing.
    EXPECT_NE(node->GetGlobalFromDefaultTake(), before);
    // Called on the parent, it has to reach the node below. The destination set was not named and
    // keeps its pivot.
    top->ResetPivotSet(kSource);
    EXPECT_EQ(node->GetGlobalFromDefaultTake(), before);
    EXPECT_EQ(node->GetRotationPivot(kDestination), KNyxVector4(1, 2, 3));
}

// Moves the centre of each node below the root to its rotation pivot. Contents, children, clusters
// and the bind pose have to be shifted in return, so that nothing changes its place in the world.
TEST_F(Pivots, OfRotationBecomeTheCentresOfTheirNodes)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxNode* root = scene->GetRootNode();
    KNyxNode* node = Make("node", root);
    KNyxNode* child = Make("child", node);
    root->SetRotationPivot(kSource, {5, 5, 5});
    node->SetRotationPivot(kSource, {1, 2, 3});
    node->SetScalingPivot(kSource, {7, 0, 0});
    node->LclRotation.Set({30, 40, 50});
    node->LclScaling.Set({2, 3, 4});
    child->LclTranslation.Set({1, 1, 1});
    child->SetRotationPivot(kSource, {0, 1, 0});
    child->LclRotation.Set({0, 90, 0});

    KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
    KNyxSkin* skin = KNyxSkin::Create(mManager, "skin");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "cluster");
    KNyxPose* pose = KNyxPose::Create(mManager, "pose");
    node->SetNodeAttribute(mesh);
    mesh->AddDeformer(skin);
    skin->AddCluster(cluster);
    // The node carries the skinned mesh and the child is the link, so each of the two matrices of
    // the cluster has to follow the pivot of a different node.
    cluster->SetLink(child);
    pose->SetIsBindPose(true);
    pose->Add(node, KNyxMatrix());
    scene->AddPose(pose);

    // The node's contents move within it by as much as its centre moves.
    const KNyxVector4 point(1, -2, 4);
    // Taken before the call, because afterwards the same place is reached from shifted local
    // coordinates.
    const KNyxVector4 nodePoint = node->GetGlobalFromDefaultTake().MultT(point);
    const KNyxVector4 childPoint = child->GetGlobalFromDefaultTake().MultT(point);
    root->SetRotationPivotAsCenterRecursive({0, 0, 0, 0});
    // The centre moved by (1, 2, 3), so the same point now has coordinates smaller by that much.
    // The fourth component of the shift is 0 to leave that of the point alone.
    EXPECT_EQ(node->GetGlobalFromDefaultTake().MultT(point - KNyxVector4(1, 2, 3, 0)), nodePoint);
    EXPECT_EQ(child->GetGlobalFromDefaultTake().MultT(point - KNyxVector4(0, 1, 0, 0)), childPoint);

    EXPECT_EQ(root->GetRotationPivot(kSource), KNyxVector4(5, 5, 5)) << "has no parent";
    EXPECT_EQ(node->GetRotationOffset(kSource), KNyxVector4(1, 2, 3));
    EXPECT_EQ(node->GetGeometricTranslation(kSource), KNyxVector4(-1, -2, -3));
    // The child's pivot (0, 1, 0) less the shift (1, 2, 3) of its parent's centre gives (-1, -1,
    // -3).
    EXPECT_EQ(child->GetRotationOffset(kSource), KNyxVector4(-1, -1, -3));
    KNyxXMatrix bound;
    // The matrix of the geometry takes over the node's pivot, and that of the link the child's.
    EXPECT_EQ(cluster->GetTransformMatrix(bound).GetT(), KNyxVector4(1, 2, 3, 0));
    EXPECT_EQ(cluster->GetTransformLinkMatrix(bound).GetT(), KNyxVector4(0, 1, 0, 0));
    // The pose holds the node, so its matrix moves with the node's centre as well.
    EXPECT_EQ(pose->GetMatrix(0).GetRow(3), KNyxVector4(1, 2, 3));
}
