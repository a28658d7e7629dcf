/*
 * Tests for converting a scene between axis systems and units, in place or by a single node
 * inserted below the root. Most of them build nodes, record their global matrices, convert, and
 * expect each matrix to be the old one multiplied from the left by the change of coordinates. The
 * others compare single values, such as curve keys, limits, lights, cameras, poses and skin
 * clusters, with numbers worked out by hand. The fixture supplies the scene, the builders of
 * animated nodes and the comparisons.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/conversion/root_node_utility.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <random>
#include <sstream>

using Axes = KNyxAxisSystem;
using Unit = KNyxSystemUnit;

namespace
{

// Pivots are written and read in this one set throughout, so what a helper sets is what a test
// later compares.
constexpr KNyxNode::EPivotSet kSet = KNyxNode::eSourceSet;

// Holds one scene per test. MakeFull and MakeHierarchy fill it, GetPlaces records it, and
// ExpectMoved or GetError compares a later record with an earlier one. The comparisons go by
// index, so the order of nodes must be the same in both records.
class SceneConversion : public SceneTest
{
protected:
    /// A node with everything that has a say in where it is, animated in the take "Walk".
    KNyxNode* MakeFull(const char* name, KNyxNode* parent, int variant)
    {
        KNyxNode* node = Make(name, parent);
        node->LclTranslation.Set({1.0 + variant, 2, -3});
        node->LclRotation.Set({30, -20.0 * variant, 40});
        node->LclScaling.Set({1, 2, 0.5 + variant});
        node->SetRotationOffset(kSet, {4, 0, 1});
        node->SetRotationPivot(kSet, {0, 5, 2});
        node->SetScalingOffset(kSet, {1, 1, 1});
        node->SetScalingPivot(kSet, {3, 0, -1});
        node->SetRotationOrder(kSet, eEulerYZX);
        node->SetPreRotation(kSet, {10, 20, 30});
        node->SetPostRotation(kSet, {5, 0, 15});
        // Variant 0 leaves the rotation settings inactive and the higher ones switch them on, so a
        // test that mixes variants covers both ways of placing a node.
        node->SetRotationActive(variant > 0);
        // GetPlaces reads the pivots back from the properties. Without this step it would replace
        // the values set above by whatever the properties held before.
        node->UpdatePropertiesFromPivotsAndLimits();
        node->CreateTakeNode("Walk");
        node->SetCurrentTakeNode("Walk");
        KVectorProperty* const properties[] = {&node->LclTranslation, &node->LclRotation, &node->LclScaling};
        for (KVectorProperty* property : properties) {
            property->CreateKFCurveNode("Walk");
            for (const char* axis : {"X", "Y", "Z"}) {
                KFCurve* curve = property->GetKFCurve(axis, "Walk");
                curve->KeySet(0, KTime(0), 1);
                // The letter gives the value: 'X' - 'T' is 4, Y gives 5 and Z gives 6. Each
                // component moves differently, so exchanged axes show up in the animated places.
                curve->KeySet(1, KTime(1000), float(*axis - 'T'));
            }
            // A second layer with a key for Y alone makes the conversion deal with layers that
            // lack some of their curves.
            KFCurveNode* layer = property->GetKFCurveNode(false, "Walk")->GetCorrectLayer(1, true);
            layer->Get(1)->FCurveGet()->KeySet(0, KTime(0), 2);
        }
        return node;
    }

    static KNyxAnimCurve* Animate(KNyxProperty& property, KNyxAnimLayer* layer, const char* channel,
                                  float value)
    {
        // The final true creates a missing curve, where GetValues passes false and so leaves the
        // animation as it finds it.
        auto* curve = property.GetCurve<KNyxAnimCurveKFCurve>(layer, channel, true);
        curve->KeySetValue(curve->KeyInsert(0), value);
        return curve;
    }

    /// What the curves of a vector have in a layer, with "-" for a component without one.
    static std::string GetValues(KNyxProperty& property, KNyxAnimLayer* layer)
    {
        std::ostringstream values;
        for (const char* axis : {"X", "Y", "Z"}) {
            // Both branches return the stream, so the space follows either one. The stream's six
            // significant digits keep tiny rounding errors out of the compared text, so 4 * 0.01
            // reads as 0.04.
            const KNyxAnimCurve* curve = property.GetCurve<KNyxAnimCurveKFCurve>(layer, axis, false);
            (curve ? values << curve->Evaluate(0) : values << "-") << " ";
        }
        return values.str();
    }

    /// Where all nodes below the root are, in both takes, also for who goes by the properties.
    std::vector<KNyxXMatrix> GetPlaces()
    {
        std::vector<KNyxXMatrix> places;
        for (KNyxNodeWalk walk(*mRoot); KNyxNode* node = walk.Next();) {
            // Nodes inserted by the conversion are left out, so a record has the same length with
            // and without them and indices still match.
            if (KNyxRootNodeUtility::IsNyxRootNode(node))
                continue;
            // This overwrites pivots and limits with the properties. A conversion that changed
            // just the pivots would be undone here and fail the comparison.
            node->UpdatePivotsAndLimitsFromProperties();
            places.push_back(node->GetGlobalFromDefaultTake());
            // Time 700 lies between the keys at 0 and 1000, so the result depends on both of them
            // and not on one key value.
            places.push_back(node->GetGlobalFromCurrentTake(KTime(700)));
        }
        return places;
    }

    /// Whether all places are what they were, in the coordinates that the matrix leads to.
    void ExpectMoved(const std::vector<KNyxXMatrix>& before, const KNyxXMatrix& change)
    {
        std::vector<KNyxXMatrix> after = GetPlaces();
        ASSERT_EQ(after.size(), before.size());
        // Each node adds two entries, the default take at an even index and the current take at
        // the odd one after it. The walk begins with the root, hence the start at 2. A failure at
        // index 5 is the second node below the root, in its current take.
        for (size_t i = 2; i < after.size(); ++i) // the root node stays
            EXPECT_EQ(KgeAMatrixCompare(after[i], change * before[i], 1e-4), 0) << i;
    }

    /// Some nodes with all that places them, at random.
    void MakeHierarchy(std::mt19937& random)
    {
        // The draws come from one generator in sequence, so adding or removing one changes all
        // that follow for the same seed.
        auto number = [&](double most) { return std::uniform_real_distribution(-most, most)(random); };
        auto vector = [&](double most) { return KNyxVector4(number(most), number(most), number(most)); };
        std::vector<KNyxNode*> nodes = {mRoot};
        for (int i = 0; i < 6; ++i) {
            // The parent is the root or a node made earlier, so six rounds give anything from a
            // flat list to a chain six deep.
            KNyxNode* node = Make("node", nodes[random() % nodes.size()]);
            nodes.push_back(node);
            node->SetDefaultT(vector(9));
            node->SetDefaultR(vector(180));
            // The factors lie between 0.5 and 1.5. None is zero or negative, so the matrices can
            // be inverted and a mirrored result can come from the conversion alone.
            node->SetDefaultS(vector(0.5) + KNyxVector4(1, 1, 1));
            node->SetRotationOffset(kSet, vector(3));
            node->SetRotationPivot(kSet, vector(3));
            node->SetScalingOffset(kSet, vector(3));
            node->SetScalingPivot(kSet, vector(3));
            node->SetRotationActive(random() % 2);
            node->SetRotationOrder(kSet, ERotationOrder(random() % 6));
            node->SetPreRotation(kSet, vector(180));
            node->SetPostRotation(kSet, vector(180));
            node->InheritType.Set(ETransformInheritType(random() % 3));
            KNyxNodeLimits& limits = node->GetLimits();
            for (KNyxLimits* each : {&limits.mTranslationLimits, &limits.mScalingLimits}) {
                each->SetLimitMin(vector(1));
                // The minimum lies between -1 and 1 and the maximum between 1 and 3, so the two
                // never cross.
                each->SetLimitMax(vector(1) + KNyxVector4(2, 2, 2));
                each->SetLimitMinActive(random() % 2, random() % 2, random() % 2);
                each->SetLimitMaxActive(random() % 2, random() % 2, random() % 2);
            }
            limits.SetTranslationLimitActive(random() % 2);
            limits.SetScalingLimitActive(random() % 2);
            node->UpdatePropertiesFromPivotsAndLimits();
            node->CreateTakeNode("Walk");
            node->SetCurrentTakeNode("Walk");
            for (KVectorProperty* property : {&node->LclTranslation, &node->LclRotation, &node->LclScaling}) {
                property->CreateKFCurveNode("Walk");
                for (const char* axis : {"X", "Y", "Z"}) {
                    KFCurve* curve = property->GetKFCurve(axis, "Walk");
                    // The same range serves translation, rotation and scaling. Keys from 0.5 to
                    // 1.5 and then 1.5 to 2.5 keep the scaling keys positive.
                    curve->KeySet(0, KTime(0), float(1 + number(0.5)));
                    curve->KeySet(1, KTime(1000), float(2 + number(0.5)));
                }
            }
        }
    }

    static Axes MakeAxes(std::mt19937& random)
    {
        // Gives 1 to the given number with a random sign. Three up axes and two front axes, both
        // signed, with two kinds of handedness make 6 * 4 * 2 = 48 systems.
        auto pick = [&](int most) { return int(random() % unsigned(most) + 1) * (random() % 2 ? 1 : -1); };
        return {Axes::eUpVector(pick(3)), Axes::eFrontVector(pick(2)), Axes::eCoorSystem(random() % 2)};
    }

    /// How much the places differ at most from those of before in the coordinates that the matrix leads to.
    double GetError(const std::vector<KNyxXMatrix>& before, const KNyxXMatrix& change)
    {
        const std::vector<KNyxXMatrix> after = GetPlaces();
        double error = after.size() == before.size() ? 0 : INFINITY;
        for (size_t i = 2; i < after.size(); ++i) {
            // The change stands on the left because it acts on global coordinates, after all that
            // the node and its parents do.
            const KNyxXMatrix expected = change * before[i];
            for (int j = 0; j < 16; ++j)
                error = std::max(error, std::abs(after[i].Get(j / 4, j % 4) - expected.Get(j / 4, j % 4)));
        }
        return error;
    }

    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    // Taken from mScene, which therefore has to be declared before it. Both are set while the
    // fixture is constructed, so mManager must be ready by then and not first in a SetUp.
    KNyxNode* mRoot = mScene->GetRootNode();
};

// A quarter turn about X takes (x, y, z) to (x, -z, y), so (1, 2, 3) becomes (1, -3, 2). The
// expected numbers in the tests below follow this rule.
const KNyxXMatrix kYToZ({0, 0, 0}, {90, 0, 0}, {1, 1, 1});

KNyxXMatrix Scaled(double factor) { return KNyxXMatrix({0, 0, 0}, {0, 0, 0}, {factor, factor, factor}); }

} // namespace

// Covers the kinds of inheritance below parents of different variants, first for a turn of the
// axes and then for two changes of unit in a row.
TEST_F(SceneConversion, LeavesNodesWhereTheyStand)
{
    KNyxNode* a = MakeFull("a", mRoot, 0);
    KNyxNode* b = MakeFull("b", mRoot, 1);
    b->RotationSpaceForLimitOnly.Set(true);
    KNyxNode* c = MakeFull("c", mRoot, 2);
    MakeFull("child", a, 1);
    // These scale themselves, but for one below a node that takes over what is above it.
    for (KNyxNode* parent : {a, MakeFull("inherits", b, 1), c}) {
        KNyxNode* rrs = MakeFull("rrs", parent, 1);
        rrs->InheritType.Set(eRrs);
        MakeFull("below", rrs, 2)->InheritType.Set(eRrs);
    }

    auto before = GetPlaces();
    Axes::ZarnZUp.ConvertScene(mScene);
    ExpectMoved(before, kYToZ);
    EXPECT_EQ(mScene->GetGlobalSettings().GetAxisSystem(), Axes::ZarnZUp);

    before = GetPlaces();
    Unit::m.ConvertScene(mScene);
    ExpectMoved(before, Scaled(0.01));
    Unit::Inch.ConvertScene(mScene);
    // The record still dates from before the metres, so the factor is that from centimetres
    // straight to inches. An error left by the first change of unit would show here too.
    ExpectMoved(before, Scaled(1 / 2.54));
    EXPECT_EQ(mScene->GetGlobalSettings().GetSystemUnit(), Unit::Inch);
}

// Goes there and back in place, then the same way by an inserted root, for a hundred random pairs
// of systems. The seed in the trace is enough to repeat a failing case.
TEST_F(SceneConversion, KeepsTheLookBetweenAllSystems)
{
    for (unsigned seed = 0; seed < 100; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const Axes source = MakeAxes(random), target = MakeAxes(random);
        MakeHierarchy(random);
        mScene->GetGlobalSettings().SetAxisSystem(source);
        KNyxPose* pose = KNyxPose::Create(mScene, "the change");
        // The pose entry of the root starts without a transform, so after the conversion it holds
        // exactly the change of coordinates. That spares the test from working out the matrix for
        // each pair of systems.
        pose->Add(mRoot, KNyxMatrix());
        const auto before = GetPlaces();

        target.ConvertScene(mScene);
        KNyxXMatrix change;
        // Copied now because the pose is converted again with the scene on the way back, while the
        // change is still needed further down.
        KgeAMatrixCopy(change, pose->GetMatrix(0));
        EXPECT_LT(GetError(before, change), 1e-9);
        source.ConvertScene(mScene);
        EXPECT_LT(GetError(before, KNyxXMatrix()), 1e-9);

        // One unit of the target is four of the scene, so lengths shrink to a quarter: 8 becomes
        // 2.
        EXPECT_TRUE(KNyxRootNodeUtility::InsertNyxRoot(mScene, target, Unit(4, 1)));
        EXPECT_LT(GetError(before, Scaled(0.25) * change), 1e-9);
        // The inserted root is passed along here. Going back to the source axes undoes the turn,
        // but the quarter from the unit remains, as the next check expects.
        source.ConvertScene(mScene, mRoot->GetChild(0));
        EXPECT_LT(GetError(before, Scaled(0.25)), 1e-9);
        target.ConvertScene(mScene, mRoot->GetChild(0));
        EXPECT_TRUE(KNyxRootNodeUtility::RemoveAllNyxRoots(mScene));
        // The scene is shared by all seeds. Nodes left over would join the next record and could
        // become child 0, which the code above takes for the inserted root.
        while (mRoot->GetChildCount() > 0)
            mRoot->GetChild(0)->Destroy(true);
        // With no nodes left this resets the unit, so the factor 0.25 holds for the next seed as
        // well. The axes need no reset, since each seed sets its own.
        Unit::cm.ConvertScene(mScene);
        pose->Destroy();
    }
}

// A change of handedness needs a mirror, which no rotation can express. The test follows it
// through a pre-rotation, a spot aimed at a target and a skin, and then back again.
TEST_F(SceneConversion, MirrorsWhatStandsThere)
{
    KNyxNode* node = Make("node", mRoot);
    node->SetRotationActive(true);
    node->SetPreRotation(kSet, {0, 0, 30});
    KNyxNode* spot = Make("spot", mRoot);
    spot->LclTranslation.Set({3, 4, 5});
    KNyxNode* target = Make("target", node);
    target->LclTranslation.Set({-7, 1, 2});
    spot->SetTarget(target);
    spot->SetPostTargetRotation({10, 20, 30});
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
    KNyxSkin* skin = KNyxSkin::Create(mManager, "");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
    cluster->SetLink(target);
    cluster->SetTransformMatrix(KNyxXMatrix({1, 2, 3}, {4, 5, 6}, {1, 2, 1}));
    cluster->SetTransformLinkMatrix(KNyxXMatrix({3, 1, 2}, {60, 50, 40}, {1, 1, 1}));
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    node->SetNodeAttribute(mesh);
    // Takes mesh points into the space of the link at binding time and from there to where the
    // link is now. Link and mesh matrix must take the same mirror M, since M*T * inverse(M*L) *
    // M*B is M * T * inverse(L) * B. Changing one alone would leave a mirror in the middle.
    auto getBoundPlace = [&] { // of the points that follow the target
        KNyxXMatrix meshThen, linkThen;
        cluster->GetTransformMatrix(meshThen);
        cluster->GetTransformLinkMatrix(linkThen);
        return target->GetGlobalFromDefaultTake() * linkThen.Inverse() * meshThen;
    };
    const KNyxXMatrix bound = getBoundPlace();
    const KNyxXMatrix before = node->GetGlobalFromDefaultTake();
    const KNyxXMatrix aimed = spot->GetGlobalFromDefaultTake(kSet, true);

    KNyxXMatrix mirror;
    mirror.SetS({-1, 1, 1});
    Axes::DirectX.ConvertScene(mScene);
    EXPECT_EQ(KgeAMatrixCompare(node->GetGlobalFromDefaultTake(), mirror * before, 1e-9), 0);
    EXPECT_EQ(KgeAMatrixCompare(spot->GetGlobalFromDefaultTake(kSet, true), mirror * aimed, 1e-9), 0);
    EXPECT_EQ(KgeAMatrixCompare(getBoundPlace(), mirror * bound, 1e-9), 0);
    Axes::Gestalor.ConvertScene(mScene);
    EXPECT_EQ(node->GetPreRotation(kSet), KNyxVector4(0, 0, 30));
    // The way back must leave plain ones: two negative factors that cancel out in the matrix would
    // pass a comparison of places but not this one.
    EXPECT_EQ(node->LclScaling.Get(), (nyxVectorTemplate3<double>{1, 1, 1}));
    EXPECT_EQ(spot->GetPostTargetRotation(), KNyxVector4(10, 20, 30));
}

// ConvertChildren is told the source system by the caller and does not go by the settings of the
// scene.
TEST_F(SceneConversion, ConvertsABranchThatCameFromElsewhere)
{
    MakeFull("below", MakeFull("a", mRoot, 0), 1);
    auto before = GetPlaces();
    Axes::ZarnZUp.ConvertChildren(mRoot, Axes::ZarnYUp);
    ExpectMoved(before, kYToZ);
    before = GetPlaces();
    Unit::m.ConvertChildren(mRoot, Unit::cm);
    ExpectMoved(before, Scaled(0.01));
    // The settings describe the scene and not the branch, so they stay at centimetres although the
    // nodes are now in metres.
    EXPECT_EQ(mScene->GetGlobalSettings().GetSystemUnit(), Unit::cm);
}

TEST_F(SceneConversion, ExchangesAxesWithTheirCurvesAndLimits)
{
    KNyxNode* node = Make("node", mRoot);
    node->LclTranslation.Set({1, 2, 3});
    node->LclTranslation.CreateKFCurveNode("Default");
    KFCurve* y = node->LclTranslation.GetKFCurve("Y", "Default");
    KFCurve* z = node->LclTranslation.GetKFCurve("Z", "Default");
    // Z alone gets a key. Afterwards Y must own it with the sign turned, and Z must have no key
    // but the former constant 2 of Y.
    z->KeySet(0, KTime(0), 7);
    KNyxLimits& limits = node->GetLimits().mTranslationLimits;
    limits.SetLimitMin({0, 0, -1});
    limits.SetLimitMax({0, 0, 5});
    // The minimum of Z is active and its maximum is not, so the test can tell whether the flags
    // change sides with the values.
    limits.SetLimitMinActive(false, false, true);

    Axes::ZarnZUp.ConvertScene(mScene);
    EXPECT_EQ(node->LclTranslation.Get(), (nyxVectorTemplate3<double>{1, -3, 2}));
    EXPECT_EQ(y->KeyGetValue(0), -7);
    EXPECT_EQ(z->KeyGetCount(), 0);
    EXPECT_EQ(z->GetValue(), 2);
    bool isOn[3];
    limits.GetLimitMaxActive(isOn[0], isOn[1], isOn[2]);
    // The new Y is the negated Z, so the range from -1 to 5 becomes -5 to 1. The active minimum -1
    // turns into the active maximum 1, and the unused 5 into the inactive minimum -5.
    EXPECT_TRUE(isOn[1]);
    EXPECT_EQ(limits.GetLimitMax()[1], 1);
    limits.GetLimitMinActive(isOn[0], isOn[1], isOn[2]);
    EXPECT_FALSE(isOn[0] || isOn[1] || isOn[2]);
    EXPECT_EQ(limits.GetLimitMin()[1], -5);
}

TEST_F(SceneConversion, KeepsThePosesOfTakesWithoutKeys)
{
    KNyxNode* original = Make("original", mRoot);
    original->LclTranslation.Set({0, 1.1, 2.3}); // as the gate will have it
    // An instance refers to the node it was cloned from, so a value equal to that node's can look
    // as if it were not set at all. The closed pose, with x = 0, is such a case.
    auto* gate = static_cast<KNyxNode*>(original->Clone(mScene, KNyxObject::eCloneInstance));
    mRoot->AddChild(gate);
    for (double x : {10, 0}) {
        const char* take = x > 0 ? "open" : "closed";
        gate->CreateTakeNode(take);
        gate->SetCurrentTakeNode(take);
        // Creates the curve node of the take without a key, so the pose exists just as constant
        // values of the curves.
        gate->LclTranslation.GetKFCurveNode(true, take);
        gate->LclTranslation.Set({x, 1.1, 2.3});
    }
    gate->SetCurrentTakeNode("open"); // though the property has what was set last
    Unit::Inch.ConvertScene(mScene);
    Axes::ZarnZUp.ConvertScene(mScene);
    for (double x : {10, 0}) {
        const char* take = x > 0 ? "open" : "closed";
        gate->SetCurrentTakeNode(take);
        // The turn about X leaves x alone, so inches are the one change to expect: 10 becomes
        // about 3.937 and 0 stays 0.
        EXPECT_NEAR(gate->GetGlobalFromCurrentTake(0).GetT()[0], x / 2.54, 1e-5);
        EXPECT_EQ(gate->LclTranslation.GetKFCurveNode(false, take)->KeyGetCount(), 0)
            << "a key may lie before all others of the clip";
    }
}

// Repeated conversions must neither add keys to clips that have none nor let rounding errors build
// up.
TEST_F(SceneConversion, LeavesClipsAsTheyAreHoweverOftenItComes)
{
    KNyxNode* node = Make("node", mRoot);
    node->LclTranslation.Set({3.3, 1.1, -2.7});
    node->LclRotation.Set({10, 20, 30});
    KNyxLight* lamp = KNyxLight::Create(mScene, "lamp");
    lamp->DecayType.Set(KNyxLight::eQuadratic);
    node->SetNodeAttribute(lamp);
    // The first clip stays at the values of the properties, the second gets one constant that
    // differs from them, and the third gets real keys.
    constexpr const char* kClips[] = {"still", "posed", "moving"};
    for (const char* clip : kClips) {
        for (KNyxProperty property : {KNyxProperty(node->LclTranslation), KNyxProperty(node->LclRotation),
                                      KNyxProperty(lamp->Intensity), KNyxProperty(lamp->DecayStart)})
            property.GetKFCurveNode(true, clip);
    }
    // Sets the value of the curve and adds no key, so this clip differs from the property without
    // being animated.
    node->LclTranslation.GetKFCurve("X", "posed")->SetValue(8);
    constexpr KTime kSecond = KTime::kTicksPerSecond;
    for (int i : {0, 1})
        node->LclRotation.GetKFCurve("Y", "moving")->KeyAppendFast(kSecond * i, 50.0f * float(i));
    auto getPlaces = [&] {
        std::vector<KNyxXMatrix> places;
        for (const char* clip : kClips) {
            mScene->SetCurrentTake(clip);
            // At thirty frames a second, frame 10 is a third of the way between the two keys of
            // the moving clip.
            for (int frame : {0, 10})
                places.push_back(node->GetGlobalFromCurrentTake(kSecond / 30 * frame));
        }
        return places;
    };
    const std::vector<KNyxXMatrix> before = getPlaces();
    const Axes axes = mScene->GetGlobalSettings().GetAxisSystem();
    const Unit unit = mScene->GetGlobalSettings().GetSystemUnit();
    for (int i = 0; i < 64; ++i) {
        Unit::Inch.ConvertScene(mScene);
        Axes::ZarnZUp.ConvertScene(mScene);
        // Two rounds also rebuild the animation in the middle, while the scene is in the foreign
        // system, and the way back has to cope with the result.
        if (i < 2)
            mRoot->ResetPivotSetAndConvertAnimation();
        axes.ConvertScene(mScene);
        unit.ConvertScene(mScene);
    }
    const std::vector<KNyxXMatrix> after = getPlaces();
    for (size_t i = 0; i < after.size(); ++i)
        EXPECT_EQ(KgeAMatrixCompare(after[i], before[i], 1e-4), 0) << i;
    // Not used by name, but it has to live until the counts below are done. Written as a temporary
    // it would be gone at the end of the line.
    const KStacksAsTakes inFile(*mScene);
    auto countKeys = [&](KNyxProperty property, const char* clip) {
        return property.GetKFCurveNode(false, clip)->KeyGetCount();
    };
    for (const char* clip : kClips) {
        // The posed clip may have one key, as its X of 8 differs from the 3.3 of the property. The
        // comparison is by pointer, which works because clip is taken from this very array.
        EXPECT_EQ(countKeys(node->LclTranslation, clip), clip == kClips[1] ? 1 : 0) << clip;
        EXPECT_EQ(countKeys(lamp->Intensity, clip) + countKeys(lamp->DecayStart, clip), 0) << clip;
    }
    EXPECT_EQ(countKeys(node->LclRotation, "still") + countKeys(node->LclRotation, "posed"), 0);
}

// Covers curves in animation layers, above all those that several properties share although they
// need different results.
TEST_F(SceneConversion, TakesAlongTheAnimationInLayers)
{
    KNyxAnimStack* stack = KNyxAnimStack::Create(mScene, "Walk");
    KNyxAnimLayer* base = KNyxAnimLayer::Create(stack, "Base");
    KNyxAnimLayer* above = KNyxAnimLayer::Create(stack, "Above");
    KNyxNode* node = Make("node", mRoot);
    KNyxAnimCurve* shared = Animate(node->LclTranslation, base, "Z", 300);
    Animate(node->LclTranslation, base, "X", 100);
    Animate(node->LclTranslation, above, "Y", 200);
    Animate(node->LclScaling, base, "Y", 4);
    Animate(node->LclScaling, above, "Y", 5);
    KNyxCamera* camera = KNyxCamera::Create(mManager, "");
    node->SetNodeAttribute(camera);
    Animate(camera->UpVector, base, "Y", 1);
    KNyxLight* light = KNyxLight::Create(mManager, "");
    node->AddNodeAttribute(light);
    light->DecayType.Set(KNyxLight::eLinear);
    const KNyxAnimCurve* intensity = Animate(light->Intensity, base, nullptr, 700);

    // Others use the same curve node or the same curve.
    KNyxNode* twin = Make("twin", mRoot);
    KNyxNode* child = Make("child", node);
    // The twin stands below the root and needs the same change as the node. The child moves along
    // with its parent and needs none, so one shared curve node can't serve all three.
    for (KNyxNode* other : {twin, child})
        other->LclTranslation.ConnectSrcObject(node->LclTranslation.GetCurveNode(base));
    // The same curve also drives a rotation here. An angle of 300 must not turn into -3 because a
    // translation uses the curve too.
    node->LclRotation.CreateCurveNode(base)->Find("X")->ConnectSrcObject(shared);

    Axes::ZarnZUp.ConvertScene(mScene);
    Unit::m.ConvertScene(mScene);
    // Z of 300 becomes Y of -300 with the turn and -3 in metres. The twin must show the same,
    // since converting the shared curves twice would give other numbers.
    EXPECT_EQ(GetValues(node->LclTranslation, base), "1 -3 - ");
    EXPECT_EQ(GetValues(twin->LclTranslation, base), "1 -3 - ");
    EXPECT_EQ(GetValues(child->LclTranslation, base), "100 - 300 ");
    EXPECT_EQ(GetValues(node->LclRotation, base), "300 - - ");
    EXPECT_EQ(GetValues(node->LclTranslation, above), "- - 2 ");
    EXPECT_EQ(GetValues(node->LclScaling, base), "- 0.04 - ");
    // The layers multiply: 4 * 5 = 20 has to become 0.2, and 0.04 * 5 gives just that. Changing
    // both layers would apply the factor of the unit twice.
    EXPECT_EQ(GetValues(node->LclScaling, above), "- 5 - ") << "a factor for the layer below";
    EXPECT_EQ(GetValues(camera->UpVector, base), "- - 1 ");
    EXPECT_FLOAT_EQ(intensity->Evaluate(0), 7);
    // Curves separated from shared ones must belong to the scene like the others.
    EXPECT_EQ(twin->LclTranslation.GetCurveNode(base)->GetCurve("X")->GetScene(), mScene);
}

TEST_F(SceneConversion, ConvertsInstancesByTheirOwnPlace)
{
    KNyxNode* original = Make("original", mRoot);
    original->LclTranslation.Set({100, 200, 300});
    // One instance goes below the root and has to be converted itself. The other goes below the
    // cloned node, whose conversion already carries it along, though both refer to the same
    // values.
    for (KNyxNode* parent : {mRoot, original})
        parent->AddChild(KNyxCast<KNyxNode>(original->Clone(nullptr, KNyxObject::eCloneInstance)));

    const auto before = GetPlaces();
    Axes::ZarnZUp.ConvertScene(mScene);
    Unit::m.ConvertScene(mScene);
    ExpectMoved(before, Scaled(0.01) * kYToZ);
}

TEST_F(SceneConversion, TakesAlongWhatNodesCarry)
{
    KNyxNode* a = Make("a", mRoot);
    KNyxNode* b = Make("b", a);
    KNyxCamera* camera = KNyxCamera::Create(mManager, "");
    a->AddNodeAttribute(camera);
    // The camera now hangs on two nodes and may be converted just once: up is (0, 0, 1) after one
    // turn but would be (0, -1, 0) after two.
    b->AddNodeAttribute(camera);
    KNyxLight* light = KNyxLight::Create(mManager, "");
    b->AddNodeAttribute(light);
    light->DecayType.Set(KNyxLight::eQuadratic);
    light->Intensity.CreateKFCurveNode("Default");
    light->Intensity.GetKFCurve(nullptr, "Default")->KeySet(0, KTime(0), 10000);
    light->FarAttenuationEnd.Set(300);
    // Created on the light by name and not one of its members, yet it is a length too: 50
    // centimetres must become 0.5 metres.
    KNyxProperty radius = KNyxProperty::Create(light, "disc_radius", DTDouble);
    radius.Set(50.0);

    KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
    KNyxSkin* skin = KNyxSkin::Create(mManager, "");
    KNyxCluster* cluster = KNyxCluster::Create(mManager, "");
    cluster->SetTransformLinkMatrix(KNyxXMatrix({1, 2, 3}, {0, 0, 0}, {1, 1, 1}));
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    a->AddNodeAttribute(mesh);
    KNyxMesh* sameSkin = KNyxMesh::Create(mManager, "");
    // Two meshes share the skin, so its cluster is reached twice. The check at the end expects the
    // change in its matrix once.
    sameSkin->AddDeformer(skin);
    b->AddNodeAttribute(sameSkin);

    KNyxPose* pose = KNyxPose::Create(mScene, "pose");
    pose->Add(a, KNyxXMatrix({1, 2, 3}, {0, 0, 0}, {1, 1, 1}));
    KNyxNode* top = Make("top", mRoot);
    pose->Add(top, KNyxXMatrix({7, 8, 9}, {0, 0, 0}, {1, 1, 1}), true);
    // The final true marks a matrix relative to the parent. The one for b stays, as its parent is
    // converted, while the one for top changes, because the root above it doesn't.
    pose->Add(b, KNyxXMatrix({4, 5, 6}, {0, 0, 0}, {1, 1, 1}), true);

    Axes::ZarnZUp.ConvertScene(mScene);
    EXPECT_EQ(camera->UpVector.Get(), (nyxVectorTemplate3<double>{0, 0, 1})) << "converted once";
    EXPECT_EQ(pose->GetMatrix(pose->Find(a)).GetRow(3), KNyxVector4(1, -3, 2));
    EXPECT_EQ(pose->GetMatrix(pose->Find(b)).GetRow(3), KNyxVector4(4, 5, 6)) << "relative to its parent";
    EXPECT_EQ(pose->GetMatrix(pose->Find(top)).GetRow(3), KNyxVector4(7, -9, 8)) << "its parent stays";

    Unit::m.ConvertScene(mScene);
    EXPECT_DOUBLE_EQ(camera->GetFarPlane(), 40);
    EXPECT_DOUBLE_EQ(camera->OrthoZoom.Get(), 0.01) << "shows as much as before";
    EXPECT_DOUBLE_EQ(light->FarAttenuationEnd.Get(), 3);
    EXPECT_DOUBLE_EQ(radius.Get<double>(), 0.5);
    // With quadratic decay the intensity goes with the square of the unit: 10000 * 0.01 * 0.01 =
    // 1. The linear light in the test of layers takes the factor once, from 700 to 7.
    EXPECT_FLOAT_EQ(light->Intensity.GetKFCurve(nullptr, "Default")->KeyGetValue(0), 1);
    KNyxXMatrix bound;
    EXPECT_EQ(cluster->GetTransformLinkMatrix(bound),
              Scaled(0.01) * kYToZ * KNyxXMatrix({1, 2, 3}, {0, 0, 0}, {1, 1, 1}));
    EXPECT_EQ(pose->GetMatrix(pose->Find(a)).GetRow(3), KNyxVector4(0.01, -0.03, 0.02));
}

TEST_F(SceneConversion, RefusesSettingsWithoutSense)
{
    KNyxNode* node = Make("node", mRoot);
    node->LclTranslation.Set({1, 2, 3});
    KNyxGlobalSettings& settings = mScene->GetGlobalSettings();
    for (double factor : {0.0, -1.0, double(INFINITY), double(NAN)}) {
        settings.UnitScaleFactor.Set(factor);
        Unit::m.ConvertScene(mScene);
    }
    // A sensible source again, so that the unit of zero in the next line is the one thing left to
    // refuse.
    settings.UnitScaleFactor.Set(1);
    Unit(0, 1).ConvertScene(mScene);
    for (int axis : {2, 7, -1}) {
        settings.UpAxis.Set(axis);
        Axes::ZarnZUp.ConvertScene(mScene);
        EXPECT_EQ(settings.UpAxis.Get(), axis);
        EXPECT_FALSE(KNyxRootNodeUtility::InsertNyxRoot(mScene, Axes::ZarnZUp, Unit::cm));
    }
    // One check for all the attempts above: had a single one gone through, the translation would
    // no longer be what was set.
    EXPECT_EQ(node->LclTranslation.Get(), (nyxVectorTemplate3<double>{1, 2, 3}));
}

TEST_F(SceneConversion, CanBePutOnOneNode)
{
    EXPECT_FALSE(KNyxRootNodeUtility::InsertNyxRoot(nullptr, Axes::ZarnZUp, Unit::m));
    KNyxNode* a = MakeFull("a", mRoot, 0);
    KNyxNode* b = MakeFull("b", mRoot, 1);
    KNyxCamera* camera = KNyxCamera::Create(mManager, "");
    b->SetNodeAttribute(camera);
    // The scene is already in this system and unit, so the call succeeds without inserting a node
    // and the root keeps its two children.
    EXPECT_TRUE(KNyxRootNodeUtility::InsertNyxRoot(mScene, Axes::Gestalor, Unit::cm));
    EXPECT_EQ(mRoot->GetChildCount(), 2);

    auto before = GetPlaces();
    const KNyxXMatrix change = Scaled(0.01) * kYToZ;
    EXPECT_TRUE(KNyxRootNodeUtility::InsertNyxRoot(mScene, Axes::ZarnZUp, Unit::m));
    KNyxNode* nyxRoot = mRoot->GetChild(0);
    EXPECT_TRUE(KNyxRootNodeUtility::IsNyxRootNode(nyxRoot));
    EXPECT_EQ(nyxRoot->GetChild(1), b);
    // The inserted node carries the change, so the values of the nodes below it stay as they were.
    EXPECT_EQ(a->LclTranslation.Get()[0], 1);
    ExpectMoved(before, change);

    EXPECT_TRUE(KNyxRootNodeUtility::RemoveAllNyxRoots(mScene));
    EXPECT_EQ(mRoot->GetChild(0), b);
    EXPECT_EQ(mRoot->GetChild(1), a);
    // Removal puts b before a. Entries 2 and 3 belong to a and 4 and 5 to b, so both pairs change
    // places to match the new order.
    std::swap(before[2], before[4]);
    std::swap(before[3], before[5]);
    ExpectMoved(before, change);
    EXPECT_DOUBLE_EQ(camera->GetFarPlane(), 40) << "converted once";
}

// The factor from millimetres to kilometres is 0.000001, which a removal that took such a small
// scaling for zero would lose. 5000 millimetres are 0.005 kilometres.
TEST_F(SceneConversion, RemovesTheRootsOfFarUnits)
{
    mScene->GetGlobalSettings().SetSystemUnit(Unit::mm);
    KNyxNode* wheel = Make("wheel", mRoot);
    wheel->SetDefaultT({5000, 0, 0});
    const Axes axes = mScene->GetGlobalSettings().GetAxisSystem();
    EXPECT_TRUE(KNyxRootNodeUtility::InsertNyxRoot(mScene, axes, Unit::km));
    EXPECT_TRUE(KNyxRootNodeUtility::RemoveAllNyxRoots(mScene));
    EXPECT_NEAR(wheel->GetGlobalFromDefaultTake().GetT()[0], 0.005, 1e-9);
}

TEST_F(SceneConversion, RemovesTheRootsOfAllTurns)
{
    MakeFull("a", mRoot, 1);
    // All three axes with both signs. Each differs from the one before, and the turns add up
    // because the scene is not reset in between.
    for (int up : {1, -3, -2, 3, -1, 2}) {
        SCOPED_TRACE(up);
        const Axes axes(Axes::eUpVector(up), Axes::eFirstOtherAxis, Axes::eRightHanded);
        EXPECT_TRUE(KNyxRootNodeUtility::InsertNyxRoot(mScene, axes, Unit::cm));
        // Recorded with the inserted root in place, so the comparison is about its removal alone
        // and expects no change.
        const auto before = GetPlaces();
        EXPECT_TRUE(KNyxRootNodeUtility::RemoveAllNyxRoots(mScene));
        ExpectMoved(before, KNyxXMatrix());
    }
}

// Hips and knee do not take the scaling of their parent, so that of an inserted root would not
// reach them by itself. They must still end up at a hundredth, both below the root and after its
// removal.
TEST_F(SceneConversion, ScalesWhatDoesNotTakeOverTheScalingOfARoot)
{
    KNyxNode* hips = MakeFull("hips", mRoot, 1);
    KNyxNode* knee = MakeFull("knee", hips, 2);
    hips->InheritType.Set(eRrs);
    knee->InheritType.Set(eRrs);
    MakeFull("foot", knee, 1);
    const auto before = GetPlaces();
    KNyxXMatrix toMetres;
    toMetres.SetS({0.01, 0.01, 0.01});
    EXPECT_TRUE(KNyxRootNodeUtility::InsertNyxRoot(mScene, Axes::ZarnYUp, Unit::m));
    ExpectMoved(before, toMetres);
    EXPECT_TRUE(KNyxRootNodeUtility::RemoveAllNyxRoots(mScene));
    ExpectMoved(before, toMetres);
}

namespace
{

// Keeps the text of the latest message, as each one replaces the one before.
struct LastMessage : KNyxMessageListener
{
    void ReceiveLogMessage(KNyxMessage* message) override
    {
        // Starts out empty, so the text is a valid string even if nothing is written. Longer
        // messages are cut to the size of the buffer.
        char buffer[200] = "";
        static_cast<KNyxLogMsg*>(message)->Format(buffer, sizeof buffer, nullptr);
        text = buffer;
    }
    std::string text;
};

} // namespace

// A rotation space used just for limits can't outlast the turn of the axes. All four poses must
// hold, even where the limit has to go.
TEST_F(SceneConversion, KeepsThePoseWhereLimitsLoseTheirSpace)
{
    const struct
    {
        double preRotation, rotation;
        // The limit is lost in the first two cases, where a pre-rotation other than zero is
        // active. It stays where the rotation settings are inactive or the pre-rotation is zero.
        bool isActive, keepsLimit;
    } cases[] = {{30, 60, true, false}, {30, 100, true, false}, {30, 60, false, true}, {0, 60, true, true}};
    for (const auto& c : cases) {
        KNyxNode* node = Make("node", mRoot);
        node->LclRotation.Set({0, 0, c.rotation});
        node->SetPreRotation(kSet, {0, 0, c.preRotation});
        node->SetUseRotationSpaceForLimitOnly(kSet, true);
        node->SetRotationActive(c.isActive);
        node->GetLimits().mRotationLimits.SetLimitMax({0, 0, 45});
        node->GetLimits().mRotationLimits.SetLimitMaxActive(false, false, true);
        node->UpdatePropertiesFromPivotsAndLimits();
    }
    const auto before = GetPlaces();
    Axes::ZarnZUp.ConvertScene(mScene);
    KNyxXMatrix turn;
    turn.SetR({90, 0, 0});
    ExpectMoved(before, turn);
    for (int i = 0; i < int(std::size(cases)); ++i) {
        bool x, y, z;
        // Child i belongs to case i, as the nodes were made in that order below the root.
        mRoot->GetChild(i)->GetLimits().mRotationLimits.GetLimitMaxActive(x, y, z);
        EXPECT_EQ(z, cases[i].keepsLimit) << i;
    }

    // Motion may go beyond them from now on.
    LastMessage warning;
    // Added after the first conversion, so the text can come just from the second one.
    mManager->GetMessageEmitter().AddListener(warning);
    KNyxNode* node = mRoot->GetChild(2);
    node->SetPreRotation(kSet, {0, 0, 30});
    node->SetUseRotationSpaceForLimitOnly(kSet, true);
    // The key of 90 lies beyond the limit of 45, so this node has motion that a lost limit would
    // set free.
    node->LclRotation.GetKFCurveNode(true, "Walk")->Get(2)->FCurveGet()->KeySet(0, KTime(0), 90);
    Axes::ZarnYUp.ConvertScene(mScene);
    // The listener is a local variable and must be taken out before it goes out of scope, or the
    // emitter would keep a dangling reference.
    mManager->GetMessageEmitter().RemoveListener(warning);
    EXPECT_NE(warning.text.find("rotation limits are not converted"), std::string::npos);
}
