/*
 * Tests two scope guards that convert between the takes of nodes and animation stacks.
 * KTakesAsStacks adds stacks for takes, KStacksAsTakes adds takes for stacks, and both put the
 * scene back when they are destroyed. Tests therefore check the converted motion inside a block
 * and the old state after it, and they read the lists of incompletely converted takes or stacks
 * while the guard lives. Where a take and a stack share a name, the tests fix which of the two
 * wins.
 */
#include "nyxfilesdk/animation/stacks/take_stacks.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/fault_injection.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/scene/scene_fixture.h"

using TakeStacks = SceneTest;

// Returns the layer and not the stack, because keys are added per layer; GetDstObject leads from
// the layer back to its stack.
static KNyxAnimLayer* MakeStack(KNyxScene& scene, const char* name)
{
    return KNyxAnimLayer::Create(KNyxAnimStack::Create(&scene, name), "layer");
}

// Creates the curve if it is missing, and with it the curve node. This needs an animatable
// property and a layer whose stack is in the scene. A null channel is for properties with one
// component.
static void AddKey(KNyxProperty property, KNyxAnimLayer* layer, const char* channel, KTime time, float value)
{
    property.GetCurve<KNyxAnimCurveKFCurve>(layer, channel, true)->GetKFCurve().KeyAppendFast(time, value);
}

TEST_F(TakeStacks, HoldTheKeysOfTakesWhileTheyLive)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxNode* node = Make("node", scene->GetRootNode());
    KNyxProperty weight = KNyxProperty::Create(node, "weight", DTDouble);
    weight.ModifyFlag(eFlagAnimatable, true);
    for (const char* take : {"Default", "walk", "still", "hold", "known"}) {
        node->LclTranslation.GetKFCurveNode(true, take);
        weight.GetKFCurveNode(true, take);
    }
    for (const char* take : {"Default", "walk", "known"})
        node->LclTranslation.GetKFCurve("Y", take)->KeyAppendFast(7, 3);
    // Gives Z a constant value without a key. The stack must still hold it, so Z is expected to
    // get one key of value 5 at time 7, where the key of Y lies.
    node->LclTranslation.GetKFCurve("Z", "walk")->SetValue(5);
    weight.GetKFCurve(nullptr, "walk")->KeyAppendFast(8, 4);
    KNyxAnimStack::Create(scene, "known");
    KNyxTakeInfo info;
    info.mName = "walk";
    info.mDescription = "on foot";
    info.mLocalTimeSpan = {3, 9};
    scene->SetTakeInfo(info);
    info.mName = "hold"; // without keys, as "still"
    scene->SetTakeInfo(info);

    const int count = scene->GetMemberCount();
    {
        KTakesAsStacks stacks(*scene);
        // The stack "known" exists already and gets no twin; "Default", "walk" and "hold" are
        // added. "still" has neither keys nor take info and gets no stack, whereas "hold" gets one
        // for its info alone.
        EXPECT_EQ(scene->GetSrcObjectCount<KNyxAnimStack>(), 4);
        auto* hold = KNyxCast<KNyxAnimStack>(scene->FindSrcObject(KNyxAnimStack::ClassId, "hold"));
        EXPECT_TRUE(hold && hold->GetLocalTimeSpan() == KTimeSpan(3, 9));
        auto* walk = KNyxCast<KNyxAnimStack>(scene->FindSrcObject(KNyxAnimStack::ClassId, "walk"));
        ASSERT_NE(walk, nullptr);
        EXPECT_STREQ(walk->Description.Get(), "on foot");
        EXPECT_EQ(walk->GetLocalTimeSpan(), KTimeSpan(3, 9));
        EXPECT_EQ(walk->GetReferenceTimeSpan(), KTimeSpan(7, 8)) << "that of the keys";
        auto* layer = walk->GetSrcObject<KNyxAnimLayer>();
        const struct
        {
            KNyxProperty property;
            const char* channel;
            KTime time;
            float value;
        } cases[] = {
            {node->LclTranslation, "Y", 7, 3}, {node->LclTranslation, "Z", 7, 5}, {weight, nullptr, 8, 4}};
        for (auto [property, channel, time, value] : cases) {
            auto* curve = property.GetCurve<KNyxAnimCurveKFCurve>(layer, channel);
            ASSERT_NE(curve, nullptr) << value;
            EXPECT_EQ(curve->KeyGetCount(), 1);
            EXPECT_EQ(curve->KeyGetTime(0), time);
            EXPECT_EQ(curve->KeyGetValue(0), value);
        }
    }
    EXPECT_EQ(scene->GetMemberCount(), count);
    // The curve nodes made for the takes must be disconnected from the property too, not just
    // removed from the scene.
    EXPECT_EQ(weight.GetSrcCount(), 0);
}

TEST_F(TakeStacks, NameTheTakesThatTheyHoldInPart)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxNode* node = Make("node", scene->GetRootNode());
    const double values[] = {1, 2, 3};
    // Each take starts from the same key on the translation, so that a report can only come from
    // what is added to it below.
    auto keyed = [&](const char* take) {
        KFCurveNode* channel = node->LclTranslation.GetKFCurveNode(true, take);
        channel->KeyAdd(0, values);
        return channel;
    };
    keyed("whole")->CreateLayerAt(1);
    keyed("layer")->GetCorrectLayer(1, true)->KeyAdd(0, values);
    keyed("warp")->TimeWarpSet(KFCurveNodeCreate("Warp", nullptr, 0, 0));
    // Keys on a channel that matches no property of the node have nowhere to go in a stack, which
    // makes this the one take reported.
    keyed("stray")->GetParent()->FindOrCreate("No property", true)->KeyAdd(0, values);
    keyed("known");
    KNyxAnimStack::Create(scene, "known");
    keyed("other");
    AddKey(node->LclTranslation, MakeStack(*scene, "other"), "X", 0, 9);
    // The temporary guard lives until the end of this full expression, so its set is compared
    // before the guard is destroyed. "other" is not reported although its stack holds 9 where the
    // take holds 1.
    EXPECT_EQ(KTakesAsStacks(*scene).GetIncompleteTakes(), (std::set<std::string>{"stray"}));
}

class StackTakes : public SceneTest
{
protected:
    // Copies the names while its own guard is alive, as the list belongs to that guard. Each call
    // converts the stacks anew.
    std::vector<std::string> GetIncomplete()
    {
        const KStacksAsTakes takes(*mScene);
        std::vector<std::string> names;
        for (const KNyxAnimStack* stack : takes.GetIncompleteStacks())
            names.push_back(stack->GetName());
        return names;
    }

    // Must stay ahead of mNode, whose initialiser hangs the node below the root of this scene.
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mNode = Make("node", mScene->GetRootNode());
};

TEST_F(StackTakes, ShowTheMotionOfStacksWhileTheyLive)
{
    KNyxNode* still = Make("still", mScene->GetRootNode());
    KNyxProperty weight = KNyxProperty::Create(mNode, "weight", DTDouble);
    weight.ModifyFlag(eFlagAnimatable, true);
    mNode->LclTranslation.Set({1, 2, 3});
    mNode->SetRotationActive(true);
    mNode->SetRotationOrder(KNyxNode::eSourceSet, eEulerZXY);
    mNode->SetUseQuaternionForInterpolation(KNyxNode::eSourceSet, true);
    KNyxAnimLayer* walk = MakeStack(*mScene, "walk");
    AddKey(mNode->LclTranslation, walk, "Y", 10, 7);
    AddKey(mNode->LclRotation, walk, "X", 30, 8);
    AddKey(weight, walk, nullptr, 20, 4);
    // Clears the flag although the curve stays connected. The guard must go by the curve, show its
    // value 4, and leave the flag cleared at the end.
    weight.ModifyFlag(eFlagAnimated, false);
    AddKey(mNode->LclTranslation, MakeStack(*mScene, "walk"), "Y", 0, 11);
    AddKey(mNode->LclTranslation, MakeStack(*mScene, "Default"), "Y", 0, 12);
    // No node has such a take, so the call leaves an error text behind. Both the name and the text
    // must survive the guard.
    mScene->SetCurrentTake("missing");

    const KDescription before = Describe(*mScene);
    {
        const KStacksAsTakes takes(*mScene);
        EXPECT_TRUE(takes.GetIncompleteStacks().empty());
        // As the current take does not exist, the take of the first stack becomes current for as
        // long as the guard lives.
        EXPECT_STREQ(mScene->GetCurrentTakeName(), "walk");
        // Only Y has a key, with value 7 at time 10; X and Z come from the property's 1 and 3.
        EXPECT_EQ(mNode->GetLocalTFromCurrentTake(10), KNyxVector4(1, 7, 3));
        EXPECT_EQ(mNode->LclTranslation.GetKFCurve("Y")->GetValue(), 2) << "for when its keys go";
        EXPECT_EQ(weight.GetKFCurve()->KeyGetValue(0), 4);
        // The channel keeps the order as twice the value of the node's enumerator, so the two must
        // not be compared directly.
        EXPECT_EQ(mNode->LclRotation.GetKFCurveNode()->GetRotationOrder(), 2 * eEulerZXY);
        EXPECT_TRUE(mNode->LclRotation.GetKFCurveNode()->GetUseQuaternion());
        // The span covers the keys of all properties in the stack: 10 from the translation, 20
        // from the weight and 30 from the rotation.
        EXPECT_EQ(mScene->GetTakeInfo("walk")->mLocalTimeSpan, KTimeSpan(10, 30));
        // Without curves of its own, this node gets no take nodes for the three stacks.
        EXPECT_EQ(still->GetTakeNodeCount(), 1);
        // Takes are found by name, so names must be unique: the second "walk" gets a number, and
        // so does the stack "Default".
        for (auto [take, value] : {std::pair{"walk 2", 11}, {"Default 2", 12}}) {
            mScene->SetCurrentTake(take);
            EXPECT_EQ(mNode->GetLocalTFromCurrentTake(0)[1], value);
        }
    }
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
    EXPECT_STREQ(mScene->GetCurrentTakeName(), "missing");
    EXPECT_STREQ(mScene->GetLastErrorString(), "Not all nodes have a take node called missing");
    EXPECT_EQ(mScene->GetTakeInfo("walk"), nullptr);
    EXPECT_EQ(mNode->GetCurrentTakeNodeIndex(), 0);
    EXPECT_FALSE(weight.GetFlag(eFlagAnimated));
}

TEST_F(StackTakes, FillACopyOfTheTakeOfTheirName)
{
    const double values[] = {1, 2, 3};
    mNode->LclTranslation.GetKFCurveNode(true, "walk")->KeyAdd(0, values);
    mNode->LclScaling.GetKFCurveNode(true, "run")->KeyAdd(0, values);
    // Remembered to show that the guard fills a copy of the take node and then puts this very
    // object back, without a rotation channel.
    const KNyxTakeNode* own = mNode->FindTakeNode("walk");
    KNyxAnimLayer* walk = MakeStack(*mScene, "walk");
    AddKey(mNode->LclTranslation, walk, "X", 0, 5);
    AddKey(mNode->LclRotation, walk, "X", 0, 6);
    mScene->SetCurrentTake("run");
    {
        const KStacksAsTakes takes(*mScene);
        EXPECT_TRUE(takes.GetIncompleteStacks().empty());
        EXPECT_STREQ(mScene->GetCurrentTakeName(), "run");
        mScene->SetCurrentTake("walk");
        // Where the take has keys, they win over those of the stack, 1 over 5. The rotation has
        // none in the take, so the stack supplies its 6.
        EXPECT_EQ(mNode->GetLocalTFromCurrentTake(0)[0], 1);
        EXPECT_EQ(mNode->GetLocalRFromCurrentTake(0)[0], 6);
    }
    EXPECT_EQ(mNode->FindTakeNode("walk"), own);
    EXPECT_EQ(own->FindChannel(mNode->LclRotation), nullptr);
    EXPECT_STREQ(mNode->GetCurrentTakeNodeName(), "run");
}

TEST_F(StackTakes, BringNoKeysBackThatTheTakeHasLost)
{
    KNyxAnimLayer* walk = MakeStack(*mScene, "walk");
    KVectorProperty* const properties[] = {&mNode->LclTranslation, &mNode->LclRotation, &mNode->LclScaling};
    for (KVectorProperty* property : properties)
        AddKey(*property, walk, "X", 0, 5);
    mScene->SetCurrentTake("walk");
    // Works on the current take, "walk", as no take is named. The key is added so that the callers
    // can remove it again and leave a curve that has lost its keys.
    auto makeCurve = [&](KVectorProperty& property) {
        KFCurve* curve = property.GetKFCurveNode(true)->Get(0)->FCurveGet();
        curve->KeyAppendFast(0, float(property.Get()[0]));
        return curve;
    };
    KFCurve* still = makeCurve(mNode->LclTranslation);
    still->KeyClear();
    still->SetValue(1);
    makeCurve(mNode->LclRotation)->KeyRemove(0);
    mNode->LclTranslation.Set({1, 2, 3});

    // The take has emptied curves for translation and rotation, which supersede those of the
    // stack. It has no channel for scaling, so there the stack's value 5 stays in force.
    const bool isReplaced[] = {true, true, false};
    // Built first and destroyed last, so the stacks and the list of replaced curves are in place
    // while the other guard converts.
    const KTakesAsStacks stacks(*mScene);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(stacks.GetReplacedCurves().Has(*properties[i]->GetCurveNode(walk)), isReplaced[i]) << i;
    const KStacksAsTakes takes(*mScene);
    EXPECT_EQ(mNode->GetLocalTFromCurrentTake(0)[0], 1);
    EXPECT_EQ(mNode->GetLocalRFromCurrentTake(0)[0], 0);
    EXPECT_EQ(mNode->GetLocalSFromCurrentTake(0)[0], 5);
}

TEST_F(StackTakes, HoldAllComponentsWhenTheLastKeysGo)
{
    mScene->SetCurrentTake("walk");
    mNode->LclTranslation.Set({1, 2, 3});
    mNode->LclTranslation.GetKFCurveNode(true);
    mNode->LclTranslation.GetKFCurve("Y")->KeyAppendFast(0, 7);
    // Leaving "walk" before the next Set keeps the change out of that take: it still holds 1, 2, 3
    // while the node moves to 5, 2, 3.
    mScene->SetCurrentTake("Default");
    mNode->LclTranslation.Set({5, 2, 3});
    // Removes the only key of the take. Its pose still differs from the node's, so the guard has
    // to write one key for every component, even for X, which never had any.
    mNode->LclTranslation.GetKFCurve("Y", "walk")->KeyClear();
    const KStacksAsTakes takes(*mScene);
    EXPECT_EQ(mNode->LclTranslation.GetKFCurveNode(false, "walk")->KeyGetCount(), 1);
    EXPECT_EQ(mNode->LclTranslation.GetKFCurve("X", "walk")->KeyGetCount(), 1) << "not where the node is now";
}

TEST_F(StackTakes, HoldThePosesThatWereSetForTakes)
{
    mNode->LclTranslation.GetKFCurveNode(true, "elsewhere"); // follows the node
    for (auto [take, x] : {std::pair("open", 9), {"closed", 0}}) {
        // The take must be current when the value is set, or the value would not be kept for it.
        // "open" thus holds 9 and "closed" 0, and the node ends at 0.
        mScene->SetCurrentTake(take);
        mNode->LclTranslation.GetKFCurveNode(true);
        mNode->LclTranslation.Set({double(x), 2, 3});
    }
    // The only key in "open", at time 7 and on another node. It determines where the key for the
    // held pose is placed.
    Make("other", mNode)->LclScaling.GetKFCurveNode(true, "open")->Get(0)->FCurveGet()->KeyAppendFast(7, 1);
    {
        const KTakesAsStacks stacks(*mScene);
        auto* open = KNyxCast<KNyxAnimStack>(mScene->FindSrcObject(KNyxAnimStack::ClassId, "open"));
        auto* x =
            mNode->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(open->GetSrcObject<KNyxAnimLayer>(), "X");
        EXPECT_TRUE(x && x->Evaluate(0) == 9);
    }
    const KStacksAsTakes takes(*mScene);
    const KFCurve& x = *mNode->LclTranslation.GetKFCurve("X", "open");
    ASSERT_EQ(x.KeyGetCount(), 1);
    EXPECT_EQ(x.KeyGetValue(0), 9);
    EXPECT_EQ(x.KeyGetTime(0), 7) << "no longer than the take was";
    // This channel was created while its take was not current and no pose was set for it, so it
    // needs no key.
    EXPECT_EQ(mNode->LclTranslation.GetKFCurve("X", "elsewhere")->KeyGetCount(), 0);
}

TEST_F(StackTakes, HoldPosesThatDifferLittleFarFromTheOrigin)
{
    // The two poses, 3,000,025 and 3,000,000, differ by about 0.0000083 of their size, so a
    // relative tolerance of 0.00001 would take them for equal and lose the pose of "left". Floats
    // of this size are 0.25 apart, so the key can hold the value exactly.
    constexpr double kFar = 3'000'000;
    for (double x : {25, 0}) {
        mScene->SetCurrentTake(x > 0 ? "left" : "right");
        mNode->LclTranslation.GetKFCurveNode(true);
        mNode->LclTranslation.Set({kFar + x, 0, 0});
    }
    const KStacksAsTakes takes(*mScene);
    const KFCurve& x = *mNode->LclTranslation.GetKFCurve("X", "left");
    ASSERT_EQ(x.KeyGetCount(), 1);
    EXPECT_EQ(x.KeyGetValue(0), kFar + 25);
}

TEST_F(StackTakes, GiveTheTakeWithoutANameOne)
{
    // No take has been made current here, so the key goes to the take without a name, which the
    // guard must name for a while.
    mNode->LclTranslation.GetKFCurveNode(true)->Get(0)->FCurveGet()->KeyAppendFast(0, 4);
    {
        const KStacksAsTakes takes(*mScene);
        EXPECT_STREQ(mScene->GetCurrentTakeName(), "Unnamed");
        EXPECT_EQ(mNode->LclTranslation.GetKFCurve("X")->KeyGetValue(0), 4);
    }
    EXPECT_STREQ(mNode->GetCurrentTakeNodeName(), "");
}

TEST_F(StackTakes, LeaveStacksTheirNames)
{
    AddKey(mNode->LclTranslation, MakeStack(*mScene, ""), "X", 0, 4);
    AddKey(mNode->LclTranslation, MakeStack(*mScene, "Unnamed"), "X", 0, 5);
    const KStacksAsTakes takes(*mScene);
    // The first stack takes the name "Unnamed", so the second, which bears it already, shows up
    // with a number. The values tell which stack is behind which take.
    for (auto [name, value] : {std::pair("Unnamed", 4), {"Unnamed 2", 5}}) {
        const KFCurve* curve = mNode->LclTranslation.GetKFCurve("X", name);
        EXPECT_TRUE(curve && curve->KeyGetValue(0) == value) << name;
    }
}

TEST_F(StackTakes, KeyWhatCurvesHoldInDocumentsInside)
{
    // The node belongs to a document within the scene, so the guard has to look further than the
    // scene's own nodes.
    KNyxNode* lamp = KNyxNode::Create(KNyxDocument::Create(mScene, "props"), "lamp");
    KFCurve* curve = lamp->LclTranslation.GetKFCurveNode(true, "walk")->Get(1)->FCurveGet();
    curve->KeyAppendFast(0, 8);
    // The curve stays behind without keys, and the guard must write its value as one key.
    curve->KeyRemove(0);
    const KStacksAsTakes takes(*mScene);
    EXPECT_EQ(lamp->LclTranslation.GetKFCurve("Y", "walk")->KeyGetCount(), 1);
}

TEST_F(StackTakes, NameTheStacksThatTheyHoldInPart)
{
    KNyxAnimLayer* base = MakeStack(*mScene, "layers");
    // Adds a second layer to the stack of the first; a take made from the stack does not hold both
    // in full.
    AddKey(mNode->LclScaling, KNyxAnimLayer::Create(base->GetDstObject<KNyxAnimStack>(), "more"), "X", 0, 1);
    KNyxAnimLayer* twice = MakeStack(*mScene, "twice");
    AddKey(mNode->LclScaling, twice, "X", 0, 1);
    // A second curve on the same channel, where a take has room for one.
    KNyxAnimCurveKFCurve::Create(mNode->LclScaling.GetCurveNode(twice)->Find("X"), "")->KeyInsert(0);
    // A collection is no node and has no take nodes, so the keys of its property cannot be shown
    // in a take.
    KNyxProperty plain = KNyxProperty::Create(KNyxCollection::Create(mScene, "set"), "size", DTDouble);
    plain.ModifyFlag(eFlagAnimatable, true);
    AddKey(plain, MakeStack(*mScene, "no takes"), nullptr, 0, 1);

    // What the other guard makes of a take is no loss.
    mNode->LclTranslation.GetKFCurveNode(true, "equal")->Get(1)->FCurveGet()->KeyAppendFast(3, 4);
    const KTakesAsStacks stacks(*mScene);
    // The stack that the guard above made for "equal" must not appear here, although GetIncomplete
    // sees it as well.
    EXPECT_EQ(GetIncomplete(), (std::vector<std::string>{"layers", "twice", "no takes"}));
    EXPECT_TRUE(KTakesAsStacks(*mScene).GetIncompleteTakes().empty());
}

TEST_F(StackTakes, BakeLayersAndTimeWarpsInBothDirections)
{
    constexpr KTime kSecond = KTime::kTicksPerSecond;
    KFCurveNode* channel = mNode->LclTranslation.GetKFCurveNode(true, "walk");
    // Added before the key at time 0, so KeyAdd has to sort by time.
    channel->KeyAdd(kSecond * 2, std::array{4.0, 5.0, 6.0}.data());
    channel->KeyAdd(0, std::array{1.0, 2.0, 3.0}.data());
    channel->GetCorrectLayer(1, true)->KeyAdd(kSecond, std::array{10.0, 0.0, 0.0}.data());
    channel->TimeWarpSet(KFCurveNodeCreate("Warp", nullptr, 0, 0));
    channel->TimeWarpGet()->CreateFCurve();
    channel->TimeWarpGet()->KeyAdd(0, std::array{0.0}.data());
    channel->TimeWarpGet()->KeyAdd(kSecond, std::array{2.0}.data());
    // Compares X at the 31 frames from 0 to 1 second with the original channel, whose layer and
    // warp are evaluated on the fly. The reference is a double and is narrowed, because baked keys
    // hold floats.
    auto expectSame = [&](const KFCurve& baked) {
        for (int frame = 0; frame <= 30; ++frame) {
            double values[3];
            channel->GeneralEvaluate(values, kSecond / 30 * frame);
            EXPECT_FLOAT_EQ(baked.Evaluate(kSecond / 30 * frame), float(values[0])) << frame;
        }
    };
    {
        const KStacksAsTakes takes(*mScene, KStacksAsTakes::eBakeTakes);
        EXPECT_EQ(mNode->LclTranslation.GetKFCurveNode(false, "walk")->LayerGet(), nullptr);
        expectSame(*mNode->LclTranslation.GetKFCurve("X", "walk"));
    }
    // The pointer must be the original again, and this has to hold before expectSame uses the
    // channel as its reference in the other direction.
    ASSERT_EQ(mNode->LclTranslation.GetKFCurveNode(false, "walk"), channel);
    const KTakesAsStacks stacks(*mScene);
    EXPECT_TRUE(stacks.GetIncompleteTakes().empty());
    auto* layer = mScene->GetSrcObject<KNyxAnimLayer>();
    expectSame(mNode->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X")->GetKFCurve());
}

TEST_F(StackTakes, LeaveTheSceneAsItWasWhenMemoryRunsOut)
{
    // "walk" is both a stack and a take, "run" only a stack, "jump" and "fall" only takes, so the
    // failures can strike while a take is being copied as well as while one is being added.
    for (const char* name : {"walk", "run"})
        AddKey(mNode->LclTranslation, MakeStack(*mScene, name), "X", 0, 5);
    for (const char* name : {"walk", "jump", "fall"})
        mNode->LclScaling.GetKFCurveNode(true, name)->Get(0)->FCurveGet()->KeyAppendFast(0, 2);
    const KDescription before = Describe(*mScene);
    int failures = 0;
    // Thirty rounds, from 0 to 580, move the shortage through the work of both guards.
    for (long request = 0; request < 600; request += 20) {
        try {
            // Set up before allocations begin to fail, and destroyed after both guards, so it is
            // there while they undo their changes.
            KMemoryReserve reserve;
            KMemoryShortage shortage(request, 0, 1 << 20);
            const KStacksAsTakes takes(*mScene);
            const KTakesAsStacks stacks(*mScene);
        } catch (const std::bad_alloc&) {
            ++failures;
        }
        // The shortage has ended with the try block, so describing the scene can allocate again.
        // The scene must match whether the round failed or not.
        ASSERT_EQ(FindSurprises(before, Describe(*mScene)), "") << request;
    }
    // Guards against a test that passes because no round ever ran out of memory.
    EXPECT_GT(failures, 2);
}
