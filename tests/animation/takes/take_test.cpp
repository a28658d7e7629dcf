/*
 * Exercises the path from a property to its animation: a take container holds takes, a take holds
 * a tree of channels, and a property finds or makes its channel in the take that is named or,
 * without a name, in the scene's current one. A small animated class with a fixed property table
 * serves as the subject, and scene nodes show the evaluated result. Many expected numbers come
 * from that table's defaults, so changing a row changes the tests. Channels are usually made
 * before values are set, because setting a property also updates the curves that exist.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/evaluation_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "tests/animation/animated_scene.h"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>

using namespace nyxsdk_cm_infra;

using Vector = nyxVectorTemplate3<double>;

// Fractions of a tick are cut off toward zero; whole seconds such as 1 or 2 become exact multiples
// of the tick rate.
static KTime Seconds(double seconds) { return KTime(int64_t(seconds * double(KTime::kTicksPerSecond))); }

/// An animated object with an error record.
class Puppet : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(Puppet, KNyxTakeNodeContainer)

public:
    KNyxTypedProperty<Vector> Translation;
    KNyxTypedProperty<double> X;
    KNyxTypedProperty<double> Blend;
    KError Error;

protected:
    // The base is constructed before Error, so its constructor can keep this address but must not
    // use the record yet.
    Puppet(KNyxSdkManager& manager, const char* name) : KNyxTakeNodeContainer(manager, name, &Error) {}
    // Error is not assigned, so a copy does not take over the last error of its source.
    Puppet& operator=(const Puppet& other)
    {
        KNyxTakeNodeContainer::operator=(other);
        CopyPropertiesFrom(other);
        return *this;
    }
    bool ConstructProperties(bool forceSet) override;

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override
    {
        return CloneObject(*this, container, type);
    }
};

NYX_REGISTER_CLASS(Puppet)

// clang-format off
static constexpr KNyxPropertyRow kPuppetProperties[] = {
    {PropertyMember<&Puppet::Translation>, "Lcl Translation", &DTLocalTranslation, {1, 2, 3}, eFlagAnimatable},
    {PropertyMember<&Puppet::X>,           "X",               &DTDouble,           7,         eFlagAnimatable},
    {PropertyMember<&Puppet::Blend>,       "IK/FK",           &DTDouble,           0.5,       eFlagAnimatable},
    {nullptr,                              "Visibility",      &DTVisibility,       1,         eFlagAnimatable},
    {nullptr,                              "Tint",            &DTColor4,           {1, 2, 3, 4}, eFlagAnimatable},
    {nullptr,                              "Mode",            &DTEnum,             2,         eFlagAnimatable, "a|b|c"},
    {nullptr,                              "Bind",            &DTDouble44,         {},        eFlagAnimatable},
    {nullptr,                              "Fixed",           &DTDouble,           1},
};
// clang-format on

bool Puppet::ConstructProperties(bool forceSet)
{
    // Rows with a member pointer fill that member, while rows with nullptr are reached through
    // FindProperty. Fixed is the one row without the animatable flag, which is why it gets no
    // channel in the tests.
    return ConstructFromTable(*this, kPuppetProperties, forceSet);
}

namespace
{

class Takes : public testing::Test
{
protected:
    Takes()
    {
        // The class has to be known to the manager before the first Create. The manager itself is
        // ready here, since its member initializer runs before this body.
        mManager->RegisterNyxClass<Puppet>("Puppet", KNyxTakeNodeContainer::ClassId);
        mPuppet = Puppet::Create(mManager, "puppet");
    }
    ~Takes() override { mManager->Destroy(); }

    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    Puppet* mPuppet;
};

} // namespace

TEST_F(Takes, AreCreatedSelectedAndRemoved)
{
    EXPECT_EQ(mPuppet->GetTakeNodeCount(), 1);
    EXPECT_STREQ(mPuppet->GetCurrentTakeNodeName(), "Default");
    EXPECT_STREQ(mPuppet->Error.GetLastErrorString(), "");

    KNyxTakeNode* walk = mPuppet->CreateTakeNode("Walk");
    mPuppet->CreateTakeNode("Run");
    EXPECT_EQ(mPuppet->GetTakeNode(1), walk);
    EXPECT_TRUE(mPuppet->SetCurrentTakeNode("Run"));
    // Walk has index 1 and Run index 2. Removing Walk moves Run to 1, and the stored current index
    // must move along or it would point past the end.
    EXPECT_TRUE(mPuppet->RemoveTakeNode("Walk"));
    EXPECT_STREQ(mPuppet->GetCurrentTakeNodeName(), "Run") << "the current take moved down";
    // This removes the current take itself, so the selection falls back to the default one at
    // index 0.
    EXPECT_TRUE(mPuppet->RemoveTakeNode(1));
    EXPECT_EQ(mPuppet->GetCurrentTakeNodeIndex(), 0);

    mPuppet->CreateTakeNode("Walk");
    // The calls are wrapped in lambdas so that each runs inside the loop, after the selection has
    // been reset. Two takes exist by now, which makes index 2 the first one out of range.
    const std::pair<std::function<bool()>, const char*> failures[] = {
        {[&] { return mPuppet->CreateTakeNode("Walk") != nullptr; }, "Take node already exists"},
        {[&] { return mPuppet->RemoveTakeNode("Default"); }, "Cannot remove default take node"},
        {[&] { return mPuppet->RemoveTakeNode("walk"); }, "Unknown take node name"},
        {[&] { return mPuppet->RemoveTakeNode(2); }, "Index out of range"},
        {[&] { return mPuppet->GetTakeNodeName(-1) != nullptr; }, "Take node does not exist"},
        {[&] { return mPuppet->SetCurrentTakeNode("walk"); }, "Unknown take node name"},
        {[&] { return mPuppet->SetCurrentTakeNode(2); }, "Index out of range"},
    };
    for (const auto& [call, text] : failures) {
        // Every pass starts from take 1, so the index checked after the loop shows what the last
        // row did: a failed selection goes to 0 instead of keeping 1.
        mPuppet->SetCurrentTakeNode(1);
        EXPECT_FALSE(call());
        EXPECT_STREQ(mPuppet->Error.GetLastErrorString(), text);
    }
    EXPECT_EQ(mPuppet->GetCurrentTakeNodeIndex(), 0) << "the default take replaces one that is not there";
    EXPECT_EQ(mPuppet->GetTakeNodeCount(), 2);
}

TEST_F(Takes, BindPropertiesToChannels)
{
    KFCurveNode* root = mPuppet->GetDefaultTakeNode()->GetKFCurveNode();
    double elements[16];
    std::iota(elements, std::end(elements), 0);
    mPuppet->FindProperty("Bind").Set(elements, eMatrix);
    // Each row gives the property, the channel's path below the root and the number of child
    // channels. Zero means that the channel has no children, and -1 that there must be no channel.
    // A null path means a lookup by plain name, needed for IK/FK, whose slash would otherwise read
    // as a path separator.
    const std::tuple<const char*, const char*, int> cases[] = {
        {"Lcl Translation", "Transform/T", 3},
        {"Visibility", "Visibility", 0},
        {"Tint", "Tint", 4},
        {"Bind", "Bind", 16},
        {"Mode", "Mode", 0},
        {"X", nullptr, 0},
        {"IK/FK", nullptr, 0},
        {"Fixed", nullptr, -1},
    };
    for (auto [name, path, count] : cases) {
        KNyxProperty property = mPuppet->FindProperty(name);
        KFCurveNode* channel = property.GetKFCurveNode(true, "Default");
        EXPECT_EQ(channel != nullptr, count >= 0) << name;
        if (!channel)
            continue;
        EXPECT_TRUE(property.GetFlag(eFlagAnimated)) << name;
        EXPECT_EQ(channel->GetCount(), count) << name;
        EXPECT_EQ(channel, path ? root->FindRecursive(path) : root->Get(root->Find(name))) << name;
        // Creating a channel that exists returns the same one, so callers need not check first.
        EXPECT_EQ(channel, property.CreateKFCurveNode("Default")) << name;
    }
    // Transform, Visibility, Tint, Bind, Mode, X and IK/FK make seven; the translation sits below
    // Transform and Fixed adds nothing.
    EXPECT_EQ(root->GetCount(), 7);
    EXPECT_EQ(mPuppet->Translation.GetKFCurve("Y", "Default")->GetValue(), 2);
    EXPECT_EQ(mPuppet->FindProperty("Tint").GetKFCurve("W", "Default")->GetValue(), 4);
    // The matrix was filled with 0 to 15, so the last of its 16 elements, reached as F, holds 15.
    EXPECT_EQ(mPuppet->FindProperty("Bind").GetKFCurve("F", "Default")->GetValue(), 15);
    EXPECT_EQ(mPuppet->FindProperty("Mode").GetKFCurve(nullptr, "Default")->GetValue(), 2);
}

TEST_F(Takes, KeepPropertiesOfOneNameApart)
{
    mPuppet->CreateTakeNode("Walk");
    const KNyxProperty left = KNyxProperty::Create(mPuppet, "Left", DTCompound);
    const KNyxProperty right = KNyxProperty::Create(mPuppet, "Right", DTCompound);
    // The same name appears under three parents and in two spellings that differ only in case, so
    // neither a bare name nor a lookup that ignores case can tell the channels apart.
    const std::pair<KNyxProperty, const char*> cases[] = {{left, "Bend"},
                                                          {right, "Bend"},
                                                          {right, "bend"},
                                                          {left, "bend"},
                                                          {mPuppet->GetRootProperty(), "Bend"}};
    std::vector<KNyxProperty> bends;
    for (const auto& [parent, name] : cases) {
        // The reference is good only until the next emplace_back, which may move the elements, so
        // it is not kept beyond this pass.
        KNyxProperty& bend = bends.emplace_back(KNyxProperty::Create(parent, name, DTDouble));
        bend.ModifyFlag(eFlagAnimatable, true);
        // Without permission to create, the result must be null even though an earlier property of
        // the same name already has a channel.
        EXPECT_FALSE(bend.GetKFCurveNode(false, "Walk"));
        // The keys get the values 1 to 5 in order of creation. If the second property shared the
        // first one's curve, its key 0 would read 1 instead of 2 in the loop below.
        bend.GetKFCurveNode(true, "Walk")->FCurveGet()->KeyAppendFast(0, float(bends.size()));
    }
    for (float value = 1; auto& bend : bends)
        EXPECT_EQ(bend.GetKFCurve(nullptr, "Walk")->KeyGetValue(0), value++);
}

TEST_F(Takes, FollowTheValuesOfProperties)
{
    KFCurve* x = mPuppet->Translation.CreateKFCurveNode("Default")->Get(0)->FCurveGet();
    x->KeyAppendFast(0, 50);
    KNyxTakeNode* walk = mPuppet->CreateTakeNode("Walk");
    mPuppet->SetCurrentTakeNode("Walk");
    EXPECT_NE(walk->GetTranslationX(), x);
    EXPECT_EQ(walk->GetTranslationX()->KeyGetCount(), 1) << "new takes begin as copies of the default one";

    // Setting the property updates the curve's own value in the current take and in the default
    // take, but not its keys: the key at 0 stays 50 while the value becomes 4.
    mPuppet->Translation.Set({4, 5, 6});
    mPuppet->X.Set(8);
    for (KNyxTakeNode* take : {walk, mPuppet->GetDefaultTakeNode()}) {
        EXPECT_EQ(take->GetTranslationX()->GetValue(), 4);
        EXPECT_EQ(take->GetTranslationZ()->GetValue(), 6);
        EXPECT_EQ(take->GetTranslationX()->KeyGetValue(0), 50);
    }

    // Another property's component is no channel of this one.
    KFCurveNode* ownX = mPuppet->X.CreateKFCurveNode("Default");
    EXPECT_NE(ownX->FCurveGet(), x);
    // X had no channel when it was set to 8, so a new channel must start from the property's
    // present value and not from the table's 7.
    EXPECT_EQ(ownX->FCurveGet()->GetValue(), 8);
    // Destroying a property takes its own channel along: the root goes from Transform and X to
    // Transform alone, and the translation's X component stays.
    mPuppet->X.Destroy();
    EXPECT_EQ(mPuppet->GetDefaultTakeNode()->GetTranslationX(), x);
    EXPECT_EQ(mPuppet->GetDefaultTakeNode()->GetKFCurveNode()->GetCount(), 1);

    walk->GetPropertyAnimation(&mPuppet->Translation)->CreateLayerAt(2);
    KFCurveNode* warp = KFCurveNodeCreate("Warp", nullptr, 0, 0);
    walk->GetPropertyAnimation(&mPuppet->Translation)->TimeWarpSet(warp);
    auto* copy = mPuppet->TypedClone(nullptr, KNyxObject::eCloneCopy);
    EXPECT_STREQ(copy->GetCurrentTakeNodeName(), "Walk");
    // The source goes before the copy is examined, so curves, layers and takes cannot be borrowed
    // from it. The time warp is the exception: it is shared, and the count of 1 shows that the
    // source gave up its reference.
    mPuppet->Destroy();
    KFCurveNode* translation = copy->GetCurrentTakeNode()->GetPropertyAnimation(&copy->Translation);
    EXPECT_EQ(translation->Get(0)->FCurveGet()->KeyGetCount(), 1);
    EXPECT_NE(translation->LayerGet(2), nullptr);
    EXPECT_EQ(translation->TimeWarpGet(), warp);
    EXPECT_EQ(warp->GetReferenceCount(), 1);
}

TEST_F(Takes, LeaveInstancesThePosesOfTheirOwn)
{
    // The instances form a chain, with distant following follower and follower following the
    // puppet, plus a separate branch. A value must therefore travel through more than one level.
    auto* follower = KNyxCast<Puppet>(mPuppet->Clone(nullptr, KNyxObject::eCloneInstance));
    auto* distant = KNyxCast<Puppet>(follower->Clone(nullptr, KNyxObject::eCloneInstance));
    auto* other = KNyxCast<Puppet>(mPuppet->Clone(nullptr, KNyxObject::eCloneInstance));
    for (Puppet* puppet : {mPuppet, follower, distant, other}) {
        puppet->CreateTakeNode("day");
        puppet->X.CreateKFCurveNode("day");
        puppet->SetCurrentTakeNode("day");
    }
    // A value of its own cuts this instance off from later changes to the puppet's X.
    other->X.Set(90);

    // The second value matters: it would not arrive if passing on the first had been recorded as
    // the followers' own value.
    for (double value : {5, 6}) {
        mPuppet->X.Set(value);
        EXPECT_EQ(follower->X.GetKFCurve(nullptr, "day")->GetValue(), value);
        EXPECT_EQ(distant->X.GetKFCurve(nullptr, "day")->GetValue(), value);
        EXPECT_EQ(other->X.GetKFCurve(nullptr, "day")->GetValue(), 90);
    }
}

TEST_F(Takes, KeepPropertiesOfSimilarNamesApart)
{
    // The translation's channel is T below Transform, so properties named t, T or Transform could
    // be mistaken for a part of that path. Some pairs are tried in both orders because the channel
    // made first is the one a later lookup could wrongly reuse.
    const std::pair<const char*, const char*> cases[] = {{"Size", "size"},
                                                         {"t", "Lcl Translation"},
                                                         {"Lcl Translation", "T"},
                                                         {"Transform", "Lcl Translation"},
                                                         {"Lcl Translation", "Transform"}};
    for (auto [firstName, secondName] : cases) {
        Puppet* puppet = Puppet::Create(mManager, "puppet");
        auto animate = [&](const char* name, double value) {
            KNyxProperty property = KNyxProperty::Create(puppet, name, DTDouble3);
            property.ModifyFlag(eFlagAnimatable, true);
            // The channel comes before the value, so that Set has a curve to write to.
            property.CreateKFCurveNode("Default");
            property.Set(Vector{value, 0, 0});
            return property;
        };
        KNyxProperty first = animate(firstName, 1), second = animate(secondName, 2);
        // Making the second property's channel must not remove or add components on the first
        // one's.
        EXPECT_EQ(first.GetKFCurveNode(false, "Default")->GetValueCount(), 3) << firstName;
        EXPECT_EQ(first.GetKFCurve("X", "Default")->GetValue(), 1) << firstName;
        EXPECT_EQ(second.GetKFCurve("X", "Default")->GetValue(), 2) << firstName;
        EXPECT_EQ(puppet->GetDefaultTakeNode()->GetTranslationX(),
                  puppet->Translation.GetKFCurve("X", "Default"));
    }
}

TEST_F(Takes, ShowInThePlaceOfANode)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxNode* node = KNyxNode::Create(scene, "node");
    // The node is evaluated anew on each call, so the same expression shows the effect of every
    // change below.
    auto shownX = [&](double seconds) { return node->GetGlobalFromCurrentTake(Seconds(seconds)).GetT()[0]; };
    KFCurveNode* channel = node->LclTranslation.GetKFCurveNode(true);
    const double values[] = {1, 0, 0}, proposed[] = {5, 0, 0};
    channel->KeyAdd(0, values);
    EXPECT_EQ(shownX(1), 1) << "the host need not name a take";
    scene->SetCurrentTake("walk");
    KNyxNode* named = KNyxNode::Create(scene, "named");
    named->LclTranslation.GetKFCurveNode(true, "walk")->KeyAdd(0, values);
    EXPECT_EQ(named->GetGlobalFromCurrentTake(0).GetT()[0], 1) << "or may name the scene's";
    // This node is made outside the scene and already has a walk take, so joining must pick up the
    // scene's current take.
    KNyxNode* joined = KNyxNode::Create(mManager, "joined");
    joined->LclTranslation.GetKFCurveNode(true, "walk")->KeyAdd(0, values);
    scene->GetRootNode()->AddChild(joined);
    EXPECT_EQ(joined->GetGlobalFromCurrentTake(0).GetT()[0], 1) << "also before the node joins the scene";
    // Run places the node at 5 and walk at 1. The node itself is switched to run, so a 1
    // afterwards proves that entering the scene restored the scene's choice.
    joined->LclTranslation.GetKFCurveNode(true, "run")->KeyAdd(0, proposed);
    joined->SetCurrentTakeNode("run");
    auto* copy = KNyxCast<KNyxNode>(KCloneNyxObject(joined, scene, KNyxCloneManager::sConnectToClone, 0,
                                                    KNyxObject::eCloneCopy, {}, 255));
    EXPECT_EQ(copy->GetGlobalFromCurrentTake(0).GetT()[0], 1) << "or is copied into it";
    scene->GetRootNode()->RemoveChild(joined);
    scene->RemoveNode(joined);
    scene->GetRootNode()->AddChild(joined);
    EXPECT_EQ(joined->GetGlobalFromCurrentTake(0).GetT()[0], 1) << "or joins it again after a switch";
    scene->SetCurrentTake("");

    // A candidate stands in for the curve at its own time only: 5 at one second, still 1 at two.
    channel->CandidateSet(Seconds(1), proposed);
    EXPECT_EQ(shownX(1), 5);
    EXPECT_EQ(shownX(2), 1);
    EXPECT_EQ(shownX(1), 5) << "looking elsewhere keeps the proposal";
    channel->CandidateClear();
    EXPECT_EQ(shownX(1), 1);

    // Layer 1 is added to the base by default, giving 1 + 5 = 6; as a multiplicative layer it
    // gives 1 * 5 = 5.
    channel->GetCorrectLayer(1, true)->SetValue(proposed);
    EXPECT_EQ(shownX(1), 6);
    channel->SetLayerType(KFCurveNode::eLayerMultiplicative, nullptr);
    EXPECT_EQ(shownX(1), 5);
    // The removed layer is handed to the caller, so the unique_ptr has to delete it.
    std::unique_ptr<KFCurveNode> layer(channel->RemoveLayer(1, false));
    EXPECT_EQ(shownX(1), 1);

    for (int i = 0; i < 100; ++i)
        channel->FindOrCreate(std::to_string(i).c_str(), true);
    EXPECT_EQ(shownX(1), 1) << "more channels than a vector has";
}

TEST_F(Takes, GoByTheSceneWithoutAName)
{
    KNyxProperty translation = mPuppet->Translation;
    EXPECT_EQ(translation.GetKFCurveNode(true), nullptr) << "outside a scene there is no current take";
    EXPECT_EQ(mPuppet->GetTakeNodeCount(), 1);

    AnimatedScene* scene = AnimatedScene::Make(mManager);
    scene->AddMember(mPuppet);
    scene->SetCurrentTakeName("Walk");
    // The channel is requested without a name, yet this call makes the Walk take, which lands at
    // index 1 behind Default.
    KFCurveNode* channel = translation.GetKFCurveNode(true);
    const KNyxTakeNode* walk = mPuppet->GetTakeNode(1);
    ASSERT_NE(channel, nullptr);
    EXPECT_EQ(channel, walk->GetPropertyAnimation(&translation));
    EXPECT_EQ(translation.GetKFCurve("Z"), walk->GetPropertyAnimation(&translation, 2));
    // The translation has components 0 to 2, so index 3 yields null.
    EXPECT_EQ(walk->GetPropertyAnimation(&translation, 3), nullptr);

    // A channel alone does not count as animation; it takes a key.
    EXPECT_FALSE(mPuppet->IsAnimated());
    translation.GetKFCurve("Z")->KeyAppendFast(0, 30);
    KNyxProperty mode = mPuppet->FindProperty("Mode");
    mode.CreateKFCurveNode();
    mode.GetKFCurve()->KeyAppendFast(0, 1);
    EXPECT_TRUE(mPuppet->IsAnimated());

    KNyxEvaluationInfo* info = KNyxEvaluationInfo::Create(mManager);
    Vector position = {};
    // Only Z has a key. X and Y fall back to their curves' values 1 and 2, which gives {1, 2, 30}.
    EXPECT_TRUE(translation.Get(&position, eVector, info));
    EXPECT_EQ(position, Vector({1, 2, 30}));
    // Evaluating stores the result in the property, so the plain read that follows gives the key's
    // 1 and not the default 2.
    EXPECT_TRUE(mode.Evaluate(info));
    EXPECT_EQ(mode.Get<int>(), 1);
    EXPECT_FALSE(mPuppet->X.Evaluate(info)) << "not animated";
    info->Destroy();
}

TEST_F(Takes, FindCurvesByTheirChannels)
{
    // This take belongs to no object, so the channels are built by hand under the names that the
    // getters search for.
    KNyxTakeNode take("Walk");
    EXPECT_EQ(take.GetLastErrorID(), -1);
    EXPECT_EQ(take.GetTranslationX(), nullptr);
    EXPECT_EQ(take.GetLastErrorID(), KNyxTakeNode::eCurveNotFound);
    EXPECT_STREQ(take.GetLastErrorString(), "Curve not found");

    KFCurveNode* root = take.GetKFCurveNode();
    EXPECT_STREQ(root->GetName(), "Defaults");
    auto addCurve = [](KFCurveNode* parent, const char* name) {
        return parent->FindOrCreate(name, true)->FCurveGet();
    };
    KFCurve* green = addCurve(root->FindOrCreate("Color", false), "Y");
    // Curves for a constrained object are found by that object's name as a prefix, so these texts
    // depend on the puppet being called puppet.
    KFCurve* weight = addCurve(root, "puppet.Weight");
    KFCurve* offset = addCurve(root->FindOrCreate("puppet.Offset R", false), "Z");
    // The channel is called Shown, so GetVisibility can find it only by the Visibility argument
    // and not by its name.
    KFCurveNode* visibility = KFCurveNodeCreate("Shown", "Shown", "Visibility", 1, 0);
    root->Add(visibility);
    EXPECT_EQ(take.GetColorG(), green);
    EXPECT_EQ(take.GetConstraintObjectWeight(mPuppet), weight);
    EXPECT_EQ(take.GetParentConstraintRotationOffsetZ(mPuppet), offset);
    EXPECT_EQ(take.GetVisibility(), nullptr) << "a channel without a curve";
    visibility->CreateFCurve();
    EXPECT_EQ(take.GetVisibility(), visibility->FCurveGet());

    EXPECT_FALSE(take.IsChannelAnimated("Color", "Y", static_cast<const char*>(nullptr)));
    green->KeyAppendFast(Seconds(2), 1);
    EXPECT_TRUE(take.IsChannelAnimated("Color", "Y", static_cast<const char*>(nullptr)));
    // The interval passed in is widened, not replaced: with a single key at two seconds, 1 to 1
    // becomes 1 to 2, where a replacement would give 2 to 2.
    KTime start = Seconds(1), stop = Seconds(1);
    EXPECT_TRUE(take.GetAnimationInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(1), Seconds(2)));
}

TEST_F(Takes, RotateTheWayOfANode)
{
    KNyxTakeNode* take = mPuppet->GetDefaultTakeNode();
    // Without translation curves there is nothing to turn, and the call reports false.
    EXPECT_FALSE(take->AddRotationToTranslation({0, 0, 90}));
    mPuppet->Translation.CreateKFCurveNode("Default");
    KFCurve* curves[] = {take->GetTranslationX(), take->GetTranslationY(), take->GetTranslationZ()};
    curves[0]->KeyAppendFast(0, 10);
    curves[0]->KeyAppendFast(Seconds(1), 20);
    curves[1]->KeyAppendFast(Seconds(1), 5);
    curves[1]->SetPostExtrapolation(eExtrapolationRepetition);

    EXPECT_TRUE(take->AddRotationToTranslation({0, 0, 90}));
    // Rows are curves and columns are keys. A quarter turn about Z maps (x, y) to (-y, x). At 0
    // the point is (10, 5), as Y holds its only key's value, and becomes (-5, 10); at one second
    // (20, 5) becomes (-5, 20). Z has no keys and keeps its default 3.
    const float expected[3][2] = {{-5, -5}, {10, 20}, {3, 3}};
    for (int i = 0; i < 3; ++i) {
        // Each curve ends up with a key at every time that any of them had, since one turned
        // component depends on the others.
        ASSERT_EQ(curves[i]->KeyGetCount(), 2);
        for (int key = 0; key < 2; ++key) {
            EXPECT_EQ(curves[i]->KeyGetTime(key), Seconds(key));
            EXPECT_NEAR(curves[i]->KeyGetValue(key), expected[i][key], 1e-5);
        }
        // The curve's own value follows its last key.
        EXPECT_NEAR(curves[i]->GetValue(), expected[i][1], 1e-5);
    }
    EXPECT_EQ(curves[1]->GetPostExtrapolation(), eExtrapolationRepetition);
}
