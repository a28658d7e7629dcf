#include "nyxfilesdk/animation/stacks/take_stacks.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/scene/scene_fixture.h"

using TakeStacks = SceneTest;

TEST_F(TakeStacks, HoldTheKeysOfTakesWhileTheyLive)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxNode* node = Make("node", scene->GetRootNode());
    KNyxProperty weight = KNyxProperty::Create(node, "weight", DTDouble);
    weight.ModifyFlag(eFlagAnimatable, true);
    for (const char* take : {"Default", "walk", "still", "known"}) {
        node->LclTranslation.GetKFCurveNode(true, take);
        weight.GetKFCurveNode(true, take);
    }
    for (const char* take : {"Default", "walk", "known"})
        node->LclTranslation.GetKFCurve("Y", take)->KeyAppendFast(7, 3);
    node->LclTranslation.GetKFCurve("Z", "walk")->SetValue(5);
    weight.GetKFCurve(nullptr, "walk")->KeyAppendFast(8, 4);
    KNyxAnimStack::Create(scene, "known");
    KNyxTakeInfo info;
    info.mName = "walk";
    info.mDescription = "on foot";
    info.mLocalTimeSpan = {3, 9};
    scene->SetTakeInfo(info);

    const int count = scene->GetMemberCount();
    {
        KTakeStacks stacks(*scene);
        EXPECT_EQ(scene->GetSrcObjectCount<KNyxAnimStack>(), 2);
        auto* walk = KNyxCast<KNyxAnimStack>(scene->FindSrcObject(KNyxAnimStack::ClassId, "walk"));
        ASSERT_NE(walk, nullptr);
        EXPECT_STREQ(walk->Description.Get(), "on foot");
        EXPECT_EQ(walk->GetLocalTimeSpan(), KTimeSpan(3, 9));
        auto* layer = walk->GetSrcObject<KNyxAnimLayer>();
        const struct
        {
            KNyxProperty property;
            const char* channel;
            KTime time;
            float value;
        } cases[] = {
            {node->LclTranslation, "Y", 7, 3}, {node->LclTranslation, "Z", 0, 5}, {weight, nullptr, 8, 4}};
        for (auto [property, channel, time, value] : cases) {
            auto* curve = property.GetCurve<KNyxAnimCurveKFCurve>(layer, channel);
            ASSERT_NE(curve, nullptr) << value;
            EXPECT_EQ(curve->KeyGetCount(), 1);
            EXPECT_EQ(curve->KeyGetTime(0), time);
            EXPECT_EQ(curve->KeyGetValue(0), value);
        }
    }
    EXPECT_EQ(scene->GetMemberCount(), count);
    EXPECT_EQ(weight.GetSrcCount(), 0);
}

TEST_F(TakeStacks, NameTheTakesThatTheyHoldInPart)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxNode* node = Make("node", scene->GetRootNode());
    const double values[] = {1, 2, 3};
    auto keyed = [&](const char* take) {
        KFCurveNode* channel = node->LclTranslation.GetKFCurveNode(true, take);
        channel->KeyAdd(0, values);
        return channel;
    };
    keyed("whole")->CreateLayerAt(1);
    keyed("layer")->GetCorrectLayer(1, true)->KeyAdd(0, values);
    keyed("warp")->TimeWarpSet(KFCurveNodeCreate("Warp", nullptr, 0, 0));
    keyed("stray")->GetParent()->FindOrCreate("No property", true)->KeyAdd(0, values);
    keyed("known");
    KNyxAnimStack::Create(scene, "known");
    EXPECT_EQ(KTakeStacks(*scene).GetIncompleteTakes(),
              (std::set<std::string>{"known", "layer", "stray", "warp"}));
}
