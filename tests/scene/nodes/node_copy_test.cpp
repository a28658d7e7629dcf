/*
 * Checks what a node keeps when it is cloned or assigned, and what its animation takes along.
 * Clones are made both as instances and as copies, and they must match the original in transform,
 * settings, curves and properties without sharing limits or receiving attributes. Assignment, in
 * contrast, gives the target attributes of its own. Generic nodes, lights, materials and textures
 * go through the same cloning calls.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node_finder.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

using NodeCopy = SceneTest;

/// Assignment is for derived classes.
class Prop : public KNyxNode
{
    NYX_OBJECT_CLASS(Prop, KNyxNode)

public:
    Prop& operator=(const Prop& other)
    {
        KNyxNode::operator=(other);
        return *this;
    }
};
NYX_REGISTER_CLASS(Prop)

static void AddKeys(KNyxTakeNodeContainer& object, KNyxProperty& property, const char* channel,
                    std::initializer_list<KTime> times)
{
    // The take has to exist before it is made current, and the property needs a curve node for it
    // before a curve can be fetched. The object is left with Walk as its current take.
    object.CreateTakeNode("Walk");
    object.SetCurrentTakeNode("Walk");
    property.CreateKFCurveNode("Walk");
    for (KTime time : times)
        property.GetKFCurve(channel, "Walk")->KeyAdd(time);
}

TEST_F(NodeCopy, StandsWhereTheOriginalStands)
{
    KNyxNode* node = Make("node");
    node->LclTranslation.Set({1, 2, 3});
    node->LclRotation.Set({10, 20, 30});
    node->LclScaling.Set({2, 3, 4});
    node->InheritType.Set(eRrs);
    // Both pivot sets get the same values, so that a clone which carries over just one of them is
    // noticed below.
    for (auto set : {KNyxNode::eSourceSet, KNyxNode::eDestinationSet}) {
        node->SetRotationOrder(set, eEulerZYX);
        node->SetPreRotation(set, {40, 50, 60});
        node->SetScalingOffset(set, {7, 8, 9});
        node->SetGeometricTranslation(set, {4, 5, 6});
    }
    node->SetRotationActive(true);
    // The lower bound of 5 is active for Y alone and lies above the Y translation of 2, so the
    // limit takes part in the node's transform.
    node->GetLimits().mTranslationLimits.SetLimitMin({0, 5, 0});
    node->GetLimits().mTranslationLimits.SetLimitMinActive(false, true, false);
    node->SetTarget(Make("target"));
    node->SetShadingMode(KNyxNode::eShadingT);
    node->AddNodeAttribute(KNyxMarker::Create(mManager, "marker"));
    AddKeys(*node, node->LclTranslation, "X", {1});

    // The container stays at its defaults, so the global transforms of node and clone can be
    // compared directly.
    KNyxNode* container = Make("container");
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxNode* copy = node->TypedClone(container, type);
        ASSERT_NE(copy, nullptr);
        EXPECT_EQ(copy->GetParent(), container);
        for (auto set : {KNyxNode::eSourceSet, KNyxNode::eDestinationSet})
            EXPECT_EQ(copy->GetGlobalFromDefaultTake(set), node->GetGlobalFromDefaultTake(set))
                << type << set;
        EXPECT_EQ(copy->GetGeometricTranslation(KNyxNode::eDestinationSet), KNyxVector4(4, 5, 6));
        EXPECT_EQ(copy->GetTarget(), node->GetTarget());
        EXPECT_EQ(copy->GetShadingMode(), KNyxNode::eShadingT);
        EXPECT_EQ(copy->LclTranslation.GetKFCurve("X", "Walk")->KeyGetCount(), 1);
        // The marker stays with the original, and a node without attributes reports the type Null.
        EXPECT_EQ(copy->GetNodeAttributeCount(), 0);
        EXPECT_EQ(copy->GetTypeName(), "Null");

        const KNyxXMatrix before = node->GetGlobalFromDefaultTake();
        // Raising the bound from 5 to 50 moves the copy. If the limits were shared, the original
        // would move as well.
        copy->GetLimits().mTranslationLimits.SetLimitMin({0, 50, 0});
        EXPECT_EQ(node->GetGlobalFromDefaultTake(), before) << "the copy has limits of its own";
        EXPECT_NE(copy->GetGlobalFromDefaultTake(), before);
    }
    int count = container->GetChildCount();
    // An unknown clone type has to fail before anything is put into the container.
    EXPECT_EQ(node->Clone(container, KNyxObject::ECloneType(3)), nullptr);
    EXPECT_EQ(container->GetChildCount(), count);
}

TEST_F(NodeCopy, TakesNoTargetIntoAnotherScene)
{
    auto *scene = KNyxScene::Create(mManager, "scene"), *other = KNyxScene::Create(mManager, "other");
    KNyxNode *node = KNyxNode::Create(scene, "node"), *target = KNyxNode::Create(scene, "target");
    node->SetTarget(target);
    KNyxNode* copy = node->TypedClone(other, KNyxObject::eCloneCopy);
    // The copy points at the same target as the original, and that reference must not draw the
    // target into the copy's scene.
    EXPECT_EQ(copy->GetTarget(), target);
    EXPECT_EQ(copy->GetScene(), other);
    EXPECT_EQ(target->GetScene(), scene);
}

TEST_F(NodeCopy, TakesOverAttributesByAssignment)
{
    // The class has to be registered with the manager before objects of it can be created.
    mManager->RegisterNyxClass<Prop>("Prop", KNyxNode::ClassId);
    Prop* from = Prop::Create(mManager, "from");
    Prop* to = Prop::Create(mManager, "to");
    KNyxNode* other = Make("other");
    KNyxMarker* marker = KNyxMarker::Create(mManager, "marker");
    KNyxNull* shared = KNyxNull::Create(mManager, "shared");
    from->AddNodeAttribute(marker);
    from->AddNodeAttribute(KNyxNull::Create(mManager, "null"));
    from->SetDefaultNodeAttributeIndex(1);
    from->LclTranslation.Set({1, 2, 3});
    other->AddNodeAttribute(shared);
    // This attribute also hangs on another node. The assignment takes it from this one, hence two
    // attributes afterwards and not three, but must not destroy it.
    to->AddNodeAttribute(shared);

    *to = *from;
    ASSERT_EQ(to->GetNodeAttributeCount(), 2);
    EXPECT_EQ(to->GetNodeAttributeByIndex(0)->GetNode(), to);
    // The attributes are copies: the first is not the marker itself, and its node is the target of
    // the assignment. The default index of 1 is carried over too.
    EXPECT_NE(to->GetNodeAttributeByIndex(0), marker);
    EXPECT_EQ(to->GetNodeAttribute(), to->GetNodeAttributeByIndex(1));
    EXPECT_EQ(to->GetGlobalFromDefaultTake().GetT(), KNyxVector4(1, 2, 3));
    EXPECT_EQ(other->GetNodeAttribute(), shared);

    // If the old attributes were dropped before the source is read, assigning a node to itself
    // would lose them.
    const Prop& self = *to;
    *to = self;
    EXPECT_EQ(to->GetNodeAttributeCount(), 2);
}

TEST_F(NodeCopy, HasTheAnimationIntervalOfAllBelow)
{
    KNyxNode* node = Make("node");
    KNyxNode* child = Make("child", Make("between", node));
    KNyxLight* light = KNyxLight::Create(mManager, "light");
    child->SetNodeAttribute(light);
    KTime start = 5;
    KTime stop = 5;
    // Without keys the call reports failure and leaves the caller's values alone.
    EXPECT_FALSE(node->GetAnimationInterval(start, stop));
    EXPECT_TRUE(start == 5 && stop == 5);

    AddKeys(*child, child->LclTranslation, "X", {10, 20});
    AddKeys(*light, light->Intensity, nullptr, {15, 30});
    EXPECT_TRUE(node->GetAnimationInterval(start, stop));
    // The interval passed in is widened, not replaced: start stays at 5 because the first key is
    // at 10, and stop becomes 30 from the light, two levels below the node.
    EXPECT_TRUE(start == 5 && stop == 30);
}

TEST_F(NodeCopy, IsAsStillInEachTakeAsItsOriginal)
{
    const std::pair<KNyxTakeNodeContainer*, const char*> originals[] = {
        {Make("node"), "Visibility"},
        {KNyxLight::Create(mManager, "light"), "Intensity"},
        {KNyxSurfacePhong::Create(mManager, "paint"), "ShininessExponent"},
        {KNyxTexture::Create(mManager, "picture"), "Texture alpha"}};
    for (const auto& [original, name] : originals) {
        KNyxProperty property = original->FindProperty(name);
        // The flag is set for all four kinds before their curve nodes are made, so the loop need
        // not depend on how a property starts out.
        property.ModifyFlag(eFlagAnimatable, true);
        for (const auto& [take, value] : {std::pair("off", 0.), std::pair("on", 0.5)}) {
            original->CreateTakeNode(take);
            original->SetCurrentTakeNode(take);
            property.CreateKFCurveNode(take);
            // No key is added, so the two takes differ just in the plain value of their curves, 0
            // or 0.5.
            property.Set(value);
        }
        // With off as the current take, the 0.5 of the other take must come from its own curve and
        // not from the property's current value.
        original->SetCurrentTakeNode("off");
        for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
            KNyxProperty copied = original->Clone(nullptr, type)->FindProperty(name);
            for (const auto& [take, value] : {std::pair("off", 0.), std::pair("on", 0.5)}) {
                const KFCurve* curve = copied.GetKFCurve(nullptr, take);
                EXPECT_TRUE(curve && curve->GetValue() == value) << name << ", " << take << ", " << type;
            }
        }
    }
}

TEST_F(NodeCopy, KeepsWhatGenericNodesHold)
{
    KNyxGenericNode* generic = KNyxGenericNode::Create(mManager, "generic");
    EXPECT_STREQ(generic->GetCurrentTakeNodeName(), "Default");
    EXPECT_EQ(generic->GetTypeName(), "GenericNode");
    EXPECT_EQ(generic->GetLastErrorID(), KNyxGenericNode::eNoError);
    // This property is added to the one object and is not part of the class, so a clone has it
    // only if added properties are copied as well.
    KNyxProperty::Create(generic->GetRootProperty(), "Size", DTDouble).Set(2.5);
    KNyxNode* container = Make("container");
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxGenericNode* clone = generic->TypedClone(container, type);
        EXPECT_TRUE(container->IsConnectedSrcObject(clone));
        EXPECT_EQ(clone->FindProperty("Size").Get<double>(), 2.5) << type;
    }
    EXPECT_EQ(generic->TypedClone(container, KNyxObject::ECloneType(0)), nullptr);
}
