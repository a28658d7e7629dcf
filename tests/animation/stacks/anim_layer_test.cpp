/*
 * Tests how layers, stacks and curve nodes tie curves to properties. The fixture makes a manager,
 * a scene and a layer that starts outside the scene; the tests put animatable properties on that
 * layer, ask for their curve nodes and reach curves through channel names. A property gets a curve
 * node for a layer only once the layer belongs to a scene, so the order of these steps is itself
 * under test.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "tests/animation/animated_scene.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace nyxsdk_cm_infra
{
NYX_REGISTER_CLASS(AnimatedScene)
}

namespace
{

KTime Seconds(int seconds) { return KTime(KTime::kTicksPerSecond * seconds); }

class AnimationLayers : public testing::Test
{
protected:
    // Runs after each test and ends the manager with which the scene, the layer and the nodes were
    // created, so no test destroys them itself.
    ~AnimationLayers() override { mManager->Destroy(); }

    KNyxProperty AddProperty(const char* name, const KNyxDataType& type)
    {
        // The property sits on the layer itself, which thus serves both as its owner and as the
        // layer that animates it.
        KNyxProperty property = KNyxProperty::Create(mLayer, name, type);
        property.ModifyFlag(eFlagAnimatable, true);
        return property;
    }
    KNyxAnimCurveNode* MakeNode(const char* name) { return KNyxAnimCurveNode::Create(mManager, name); }
    KNyxAnimCurveKFCurve* AddCurve(KNyxAnimCurveNode* node, std::initializer_list<int> seconds)
    {
        // Giving the node's own name as the channel puts the curve on that node and not on a
        // child. Each call adds another curve, even if the node has one already.
        auto* curve =
            KNyxCast<KNyxAnimCurveKFCurve>(node->CreateCurve(KNyxAnimCurveKFCurve::ClassId, node->GetName()));
        for (int second : seconds)
            curve->KeyAdd(Seconds(second), KNyxAnimCurveKFCurveKey());
        return curve;
    }

    // Members are initialised in the order of their declaration, so the manager must stay ahead of
    // the scene and the layer that are made from it.
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    AnimatedScene* mScene = AnimatedScene::Make(mManager);
    KNyxAnimLayer* mLayer = KNyxAnimLayer::Create(mManager, "layer");
};

} // namespace

TEST_F(AnimationLayers, HaveTheirDefaults)
{
    EXPECT_EQ(mLayer->Label.Get(), "Layer");
    mLayer->Label.Set("Upper body");
    mLayer->Weight.Set(0.5);
    mLayer->Color.Set({1, 0, 0});
    // Cloned before the reset, so the copy must keep 0.5 and its label while the original goes
    // back to its defaults.
    auto* copy = mLayer->TypedClone(nullptr, KNyxObject::eCloneCopy);
    mLayer->Reset();
    EXPECT_EQ(mLayer->Label.Get(), "Layer");
    EXPECT_EQ(mLayer->Weight.Get(), 1);
    EXPECT_EQ(mLayer->Color.Get()[2], 0.8);
    EXPECT_EQ(copy->Label.Get(), "Upper body");
    EXPECT_EQ(copy->Weight.Get(), 0.5);
}

TEST_F(AnimationLayers, StacksTakeTheSpansOfATake)
{
    auto* stack = KNyxAnimStack::Create(mManager, "Walk");
    stack->Description.Set("old");
    KNyxTakeInfo take;
    take.mLocalTimeSpan.Set(Seconds(1), Seconds(5));
    // Set beforehand to show that Reset also clears what the take does not supply: the take has
    // only a local span, so the reference span must end up as a default KTimeSpan.
    stack->SetReferenceTimeSpan({Seconds(7), Seconds(8)});
    stack->Reset(&take);
    EXPECT_EQ(stack->Description.Get(), "");
    EXPECT_EQ(stack->GetLocalTimeSpan(), take.mLocalTimeSpan);
    EXPECT_EQ(stack->GetReferenceTimeSpan(), KTimeSpan());
}

TEST_F(AnimationLayers, HoldTheCurveNodesOfProperties)
{
    KNyxProperty size = AddProperty("Size", DTDouble);
    EXPECT_EQ(size.CreateCurveNode(mLayer), nullptr) << "the layer is in no scene";
    EXPECT_FALSE(size.GetFlag(eFlagAnimated));
    mScene->AddMember(mLayer);
    EXPECT_EQ(mLayer->Weight.CreateCurveNode(mLayer), nullptr) << "not animatable";

    // Property name, type, expected node name and number of child channels. A rotation has 3
    // children and is renamed to R, a 4 by 4 matrix has 16, and a plain double has none, as its
    // curve sits on the node itself.
    const std::tuple<const char*, const KNyxDataType*, const char*, int> cases[] = {
        {"Lcl Rotation", &DTLocalRotation, "R", 3},
        {"Tint", &DTColor4, "Tint", 4},
        {"Bind", &DTDouble44, "Bind", 16},
        {"Speed", &DTDouble, "Speed", 0},
    };
    for (auto [name, type, nodeName, count] : cases) {
        KNyxProperty property = AddProperty(name, *type);
        KNyxAnimCurveNode* node = property.GetCurveNode(mLayer, true);
        ASSERT_NE(node, nullptr) << name;
        EXPECT_STREQ(node->GetName(), nodeName);
        EXPECT_EQ(node->GetSrcObjectCount<KNyxAnimCurveNode>(), count) << name;
        EXPECT_TRUE(mLayer->IsMember(node) && property.GetFlag(eFlagAnimated)) << name;
        EXPECT_EQ(property.GetCurveNode(mLayer, true), node) << name;
        EXPECT_EQ(property.GetCurveNode(mLayer, false, 1), nullptr) << name;
        EXPECT_EQ(property.GetCurveNode(KNyxAnimLayer::Create(mManager, "other")), nullptr) << name;

        EXPECT_EQ(property.GetCurve<KNyxAnimCurveKFCurve>(mLayer), nullptr) << name;
        // Picks the second child as the channel; with no children, a null channel stands for the
        // node itself.
        const char* channel = count > 0 ? node->GetSrcObject<KNyxAnimCurveNode>(1)->GetName() : nullptr;
        auto* curve = property.GetCurve<KNyxAnimCurveKFCurve>(mLayer, channel, true);
        ASSERT_NE(curve, nullptr) << name;
        EXPECT_EQ(property.GetCurve<KNyxAnimCurveKFCurve>(mLayer, channel, true), curve) << name;
        EXPECT_EQ(node->GetCurve(channel), curve) << name;
    }
}

TEST_F(AnimationLayers, FindCurvesByTheirChannels)
{
    KNyxAnimCurveNode* translation = MakeNode("T");
    KNyxAnimCurveNode* x = KNyxAnimCurveNode::Create(translation, "X");
    EXPECT_TRUE(translation->IsCompound());
    EXPECT_EQ(translation->Find("X"), x);
    EXPECT_EQ(translation->Find("Translation"), translation) << "begins with the node's name";
    EXPECT_EQ(translation->Find("x"), nullptr);
    EXPECT_EQ(translation->CreateCurve(KNyxAnimCurveKFCurve::ClassId, ""), nullptr);
    EXPECT_EQ(translation->CreateCurve(KNyxAnimLayer::ClassId, "X"), nullptr) << "no curve";

    KTime start = 1, stop = 2;
    // One key spans no time, so there is no interval yet. The key at 9 seconds must not widen the
    // later result either: 3 to 5 and 4 to 7 join to 3 to 7.
    AddCurve(x, {9});
    EXPECT_FALSE(translation->GetAnimationInterval(start, stop));
    KNyxAnimCurve* second = AddCurve(x, {3, 5});
    AddCurve(translation, {4, 7});
    x->ConnectSrcObject(translation); // a circle
    EXPECT_EQ(translation->GetCurve("X", 1), second);
    EXPECT_EQ(translation->GetCurve("X", 2), nullptr);
    // A name that does not exist makes the search visit everything reachable, so it must also come
    // to an end in the circle made above.
    EXPECT_EQ(translation->Find("Y"), nullptr);
    EXPECT_FALSE(translation->IsCompound());
    EXPECT_TRUE(translation->GetAnimationInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(3), Seconds(7)));
}
