/*
 * Checks that moving a node's pivots to another set, or folding them into its animation and
 * points, leaves its mesh where it was. The fixture builds a parent and a child with unlike
 * pivots, one shared mesh, and a take or stack for each sort of animation. A typical test alters
 * that setup, records world positions, converts, and measures again, so changes to the scene must
 * come before the recording. Log messages gather in mWarnings, where tests look for what the
 * conversion had to give up.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/fault_injection.h"
#include "tests/scene/scene_fixture.h"

namespace
{

constexpr auto kSource = KNyxNode::eSourceSet, kDestination = KNyxNode::eDestinationSet;
// Ticks in one frame at 30 per second, so times between its multiples fall between the samples of
// a conversion at rate 30.
constexpr int64_t kFrame = KTime::kTicksPerSecond / 30;

// Puts keys at frames 0 and 20, the span that GetPoints walks. The indexes are fixed, so the curve
// should be empty on entry.
void AddKeys(KFCurve& curve, float from, float to)
{
    curve.KeySet(0, KTime(), from);
    curve.KeySet(1, 20 * kFrame, to);
}

// Each vector depends on n, so nodes with different n need different converted points. n also
// becomes the rotation order and has to be the whole number of an enumerator; callers use 2, 3 and
// 4.
void SetPivots(KNyxNode& node, KNyxNode::EPivotSet set, double n)
{
    node.SetPivotState(set, KNyxNode::ePivotsUsed);
    node.SetRotationOffset(set, {n, 2, 3});
    node.SetRotationPivot(set, {-2, n, 1});
    node.SetScalingOffset(set, {0.5, 1, n});
    node.SetScalingPivot(set, {3, -n, 2});
    node.SetPreRotation(set, {10 * n, 20, 30});
    node.SetPostRotation(set, {-15, 5 * n, 40});
    node.SetGeometricTranslation(set, {n, 0, 1});
    node.SetGeometricRotation(set, {0, 30 * n, 10});
    node.SetGeometricScaling(set, {1, n, 2});
    node.SetRotationOrder(set, ERotationOrder(int(n)));
}

/// A curve of a host's own class, with one key.
class HostCurve : public KNyxAnimCurve
{
public:
    HostCurve(KNyxSdkManager& manager, const char* name) : KNyxAnimCurve(manager, name) {}
    void KeyClear() override {}
    // One key makes the curve count as animated, while the setters around it refuse new keys.
    int KeyGetCount() const override { return 1; }
    int KeyAdd(KTime, const KNyxAnimCurveKey&, int*) override { return -1; }
    bool KeySet(int, const KNyxAnimCurveKey&) override { return false; }
    using KNyxObject::Evaluate;
    float Evaluate(const KTime&, int*) const override { return 0; }
    float EvaluateIndex(double) const override { return 0; }
    bool Store(KNyx*) override { return false; }
    bool Retrieve(KNyx*) override { return false; }
};

/// A parent and a child with pivots that share a mesh, and a curve of their stack.
class PivotConversion : public SceneTest, KNyxMessageListener
{
protected:
    // The takes cover separate cases: walk turns and scales, slide only moves, held has two equal
    // keys, posed has a value but no keys. The stack holds one curve that drives Z of the parent
    // and X of the child.
    PivotConversion()
    {
        mManager->GetMessageEmitter().AddListener(*this);
        KNyxMesh* mesh = KNyxMesh::Create(mScene, "mesh");
        mesh->InitControlPoints(1);
        mesh->GetControlPoints()[0] = {1, 2, 3};
        mesh->SetPivot(KNyxXMatrix({1, 0, 0}, {0, 0, 20}, {1, 1, 1}));
        KNyxAnimLayer* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, "stack"), "base");
        KNyxNode* parent = mScene->GetRootNode();
        // node is a reference into mNodes, so creating a node also fills the array, and the last
        // line of the loop hangs the second node below the first.
        for (KNyxNode*& node : mNodes) {
            parent->AddChild(node = KNyxNode::Create(mScene, "node"));
            node->SetNodeAttribute(mesh);
            node->LclTranslation.Set({1, 2, 3});
            node->LclRotation.Set({10, 20, 30});
            node->LclScaling.Set({2, 2, 2});
            SetPivots(*node, kSource, node == mNodes[0] ? 2 : 4);
            AddKeys(GetCurve(node->LclRotation, "walk", 1), 0, 300);
            AddKeys(GetCurve(node->LclScaling, "walk", 0), 1, 3);
            AddKeys(GetCurve(node->LclTranslation, "slide", 2), 0, 5);
            AddKeys(GetCurve(node->LclRotation, "held", 0), 45, 45);
            GetCurve(node->LclRotation, "posed", 2).SetValue(70);
            parent = node;
        }
        mNodes[0]->SetRotationActive(true);
        auto* curve = mNodes[0]->LclRotation.GetCurve<KNyxAnimCurveKFCurve>(layer, "Z", true);
        AddKeys(curve->GetKFCurve(), -90, 200);
        mNodes[1]->LclRotation.CreateCurveNode(layer)->Find("X")->ConnectSrcObject(curve);
    }

    // The manager belongs to the base class and outlives this part of the object, so the listener
    // has to leave before it is gone.
    ~PivotConversion() override { mManager->GetMessageEmitter().RemoveListener(*this); }

    // Appends texts with no separator, so a test that compares the whole string also rules out
    // further messages.
    void ReceiveLogMessage(KNyxMessage* message) override
    {
        char text[200] = "";
        static_cast<KNyxLogMsg*>(message)->Format(text, sizeof text, nullptr);
        mWarnings += text;
    }

    // Creates the take's curve node when it is absent, which lets a test start a take just by
    // naming it. axis runs from 0 for X to 2 for Z.
    static KFCurve& GetCurve(KNyxProperty& property, const char* take, int axis)
    {
        return *property.GetKFCurveNode(true, take)->Get(axis)->FCurveGet();
    }

    // Carries the first control point outward: mesh pivot, then the geometric transform of the
    // set, then the node's global transform. The last step reads the current take, so the caller
    // selects it first, on the parent too.
    static KNyxVector4 GetPoint(KNyxNode& node, KNyxNode::EPivotSet set, KTime time)
    {
        KNyxXMatrix pivot;
        const KNyxXMatrix geometric(node.GetGeometricTranslation(set), node.GetGeometricRotation(set),
                                    node.GetGeometricScaling(set));
        const KNyxVector4 point =
            geometric.MultT(node.GetMesh()->GetPivot(pivot).MultT(node.GetMesh()->GetControlPoints()[0]));
        return node.GetGlobalFromCurrentTake(time, set).MultT(point);
    }

    /// Where the point of each mesh is in each take and stack at each frame.
    std::vector<KNyxVector4> GetPoints(KNyxNode::EPivotSet set)
    {
        std::vector<KNyxVector4> points;
        // While this lives, a stack can be selected by name like a take, which the entry "stack"
        // below relies on.
        const KStacksAsTakes takes(*mScene);
        for (const char* take : {"Default", "walk", "slide", "held", "posed", "stack"}) {
            // Both nodes get the take before either is measured, since the child's global
            // transform includes the parent's.
            for (KNyxNode* node : mNodes)
                node->SetCurrentTakeNode(take);
            for (KNyxNode* node : mNodes) {
                for (int frame = 0; frame <= 20; ++frame)
                    points.push_back(GetPoint(*node, set, frame * kFrame));
            }
        }
        return points;
    }

    void ExpectPoints(KNyxNode::EPivotSet set, const std::vector<KNyxVector4>& expected)
    {
        const std::vector<KNyxVector4> points = GetPoints(set);
        // A take gives 2 nodes with 21 frames each, 42 points. A failure at i = 100 is take 2,
        // slide, and sample 16: the parent at frame 16. Samples from 21 on belong to the child.
        for (size_t i = 0; i < points.size(); ++i)
            ASSERT_EQ(KgeVectorCompare(points[i], expected[i], 2e-3), 0)
                << "take " << i / 42 << " sample " << i % 42;
    }

    void ExpectResetKeepsPoints(bool keepCenters)
    {
        const std::vector<KNyxVector4> points = GetPoints(kSource);
        // GetPoints left both nodes on its last entry, so the two now enter the conversion with
        // different current takes.
        mNodes[0]->SetCurrentTakeNode("posed");
        mScene->GetRootNode()->ResetPivotSetAndConvertAnimation(30, true, keepCenters);
        for (KNyxNode* node : mNodes) {
            EXPECT_EQ(node->RotationPivot.Get()[0], 0);
            EXPECT_EQ(node->RotationOrder.Get(), eEulerXYZ);
        }
        ExpectPoints(kSource, points);
    }

    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mNodes[2] = {};
    std::string mWarnings;
};

} // namespace

TEST_F(PivotConversion, ResetKeepsEveryPoint)
{
    ExpectResetKeepsPoints(true);
    // The unlike pivots move the points differently, so one mesh can't serve both nodes any more.
    EXPECT_NE(mNodes[0]->GetMesh(), mNodes[1]->GetMesh());
    // Nothing moves in this take, so its two equal keys shrink to one.
    EXPECT_EQ(GetCurve(mNodes[0]->LclRotation, "held", 0).KeyGetCount(), 1);
    EXPECT_EQ(GetCurve(mNodes[0]->LclTranslation, "slide", 2).KeyGetCount(), 2) << "needs no samples";
    EXPECT_EQ(mWarnings, "");
}

TEST_F(PivotConversion, ResetLeavesAGateOnItsHingeInEachClipOfAFile)
{
    KNyxNode* gate = Make("gate", mScene->GetRootNode());
    gate->SetPivotState(kSource, KNyxNode::ePivotsUsed);
    gate->SetRotationPivot(kSource, {20, 0, 0});
    // Neither take gets keys. A quarter turn about x = 20 takes the node's origin from (0, 0, 0)
    // to (20, -20, 0), so the 20 below belongs to open, although shut was set last.
    for (auto [take, angle] : {std::pair("open", 90), {"shut", 0}}) {
        mScene->SetCurrentTake(take);
        gate->LclRotation.GetKFCurveNode(true);
        gate->LclRotation.Set({0, 0, double(angle)});
    }
    gate->ResetPivotSetAndConvertAnimation();
    const KTakesAsStacks stacks(*mScene);
    auto* open = KNyxCast<KNyxAnimStack>(mScene->FindSrcObject(KNyxAnimStack::ClassId, "open"));
    auto* x = gate->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(open->GetSrcObject<KNyxAnimLayer>(), "X");
    EXPECT_TRUE(x && x->Evaluate(0) == 20);
}

TEST_F(PivotConversion, ResetKeepsPosesBetweenTheFrames)
{
    // The peak of 90 lies between frames 10 and 11, where the curve is at about 85.7 and 85.3.
    // Samples on the frames alone would flatten it, so the small tolerance needs a key at the peak
    // itself.
    const KTime time = 10 * kFrame + kFrame / 2;
    KFCurve& curve = GetCurve(mNodes[0]->LclRotation, "punch", 2);
    for (auto [at, angle] : {std::pair(KTime(), 0.f), {time, 90.f}, {20 * kFrame, 0.f}})
        curve.KeySet(curve.KeyGetCount(), at, angle, eInterpolationLinear);
    mNodes[0]->SetCurrentTakeNode("punch");
    const KNyxVector4 point = GetPoint(*mNodes[0], kSource, time);
    mNodes[0]->ResetPivotSetAndConvertAnimation(30, true, true);
    EXPECT_LT(GetPoint(*mNodes[0], kSource, time).Distance(point), 1e-4);
}

TEST_F(PivotConversion, ResetKeepsJumpsAndSteps)
{
    const KTime jump = 10 * kFrame;
    // Times on both sides of the jump. jump - 2 still comes before both keys when they are one
    // tick apart, as in the second case.
    const std::vector<KTime> times = {5 * kFrame, jump - kFrame / 2, jump - 2, jump, jump + kFrame / 2};
    // With a gap of 0 two keys share one time and the value leaps from 20 to 60 there. The steps
    // hold 20 from frame 5 to 10, or already 60 with eConstantNext.
    struct
    {
        const char* take;
        KTime gap; // between the two keys
        unsigned interpolation, mode;
    } const cases[] = {{"cut", 0, eInterpolationLinear, 0},
                       {"cut in a file", 1, eInterpolationLinear, 0},
                       {"step", kFrame * 5, eInterpolationConstant, 0},
                       {"early step", kFrame * 5, eInterpolationConstant, eConstantNext}};
    auto getPoints = [&] {
        std::vector<KNyxVector4> points;
        for (const auto& [take, gap, interpolation, mode] : cases) {
            mNodes[0]->SetCurrentTakeNode(take);
            for (const KTime time : times)
                points.push_back(GetPoint(*mNodes[0], kSource, time));
        }
        return points;
    };
    for (const auto& [take, gap, interpolation, mode] : cases) {
        KFCurve& curve = GetCurve(mNodes[0]->LclRotation, take, 2);
        for (auto [at, angle] :
             {std::pair(KTime(), 0.f), {jump - gap, 20.f}, {jump, 60.f}, {20 * kFrame, 90.f}})
            curve.KeySet(curve.KeyGetCount(), at, angle, interpolation, mode);
        // A stepped channel glides once it follows the rotation.
        GetCurve(mNodes[0]->LclTranslation, take, 0).KeySet(0, KTime(), 5, eInterpolationConstant);
    }
    const std::vector<KNyxVector4> before = getPoints();
    mNodes[0]->ResetPivotSetAndConvertAnimation(30, true, true);
    const std::vector<KNyxVector4> after = getPoints();
    // Each take has five times: i = 12 is case 2, step, at time 2, just before the jump.
    for (size_t i = 0; i < before.size(); ++i)
        EXPECT_LT(after[i].Distance(before[i]), 0.01) << cases[i / times.size()].take << i % times.size();
}

TEST_F(PivotConversion, ResetKeepsAWheelOnItsAxle)
{
    KNyxNode* wheel = mNodes[0];
    // A turn lasts 7.5 frames. Rounding it to 8 would shift the motion by 25 frames after 50
    // turns, so an error in the length adds up.
    const KTime start = kFrame / 3, round = 7 * kFrame + kFrame / 2; // not on the frames
    for (int axis = 0; axis < 3; ++axis) {
        KFCurve& turn = GetCurve(wheel->LclRotation, "drive", axis);
        turn.KeySet(0, start, 0, eInterpolationLinear);
        turn.KeySet(1, start + round, axis == 2 ? 360 : 0, eInterpolationLinear);
        GetCurve(wheel->LclTranslation, "drive", axis).KeyAppendFast(start, 5);
        if (axis == 2) {
            // At first only the rotation repeats. Once the wheel turns about its origin instead of
            // its axle, the translation has to circle along and repeat for just as long.
            turn.SetPostExtrapolation(eExtrapolationRepetition);
            turn.SetPostExtrapolationCount(100);
        }
    }
    wheel->SetCurrentTakeNode("drive");
    const KTime later = start + round * 50 + 2 * kFrame;
    const KNyxVector4 point = GetPoint(*wheel, kSource, later);
    wheel->ResetPivotSetAndConvertAnimation();
    EXPECT_LT(GetPoint(*wheel, kSource, later).Distance(point), 0.5);
}

TEST_F(PivotConversion, ResetAroundTheRotationPivots)
{
    // Below an uneven scaling only this type moves a node's centre and its points alike.
    mNodes[1]->SetTransformationInheritType(eRSrs);
    ExpectResetKeepsPoints(false);
}

TEST_F(PivotConversion, ResetAroundTheRotationPivotsKeepsASkinThatNodesShare)
{
    KNyxNode* bone = KNyxNode::Create(mScene, "bone");
    mScene->GetRootNode()->AddChild(bone);
    bone->SetDefaultT({0, 5, 0});
    KNyxSkin* skin = KNyxSkin::Create(mScene, "");
    KNyxCluster* cluster = KNyxCluster::Create(mScene, "");
    cluster->SetLinkMode(KNyxCluster::eTotal1);
    cluster->SetLink(bone);
    cluster->AddControlPointIndex(0, 0.5);
    skin->AddCluster(cluster);
    mNodes[0]->GetMesh()->AddDeformer(skin);
    mNodes[1]->SetTransformationInheritType(eRSrs);
    // Bakes the meshes with the skin applied, because GetPoint reads undeformed control points and
    // would not notice a cluster that no longer fits its mesh.
    auto getPoints = [this] {
        std::vector<KNyxVector4> points;
        for (KNyxNode* node : mNodes) {
            KString message;
            KBakedMesh baked;
            KMeshBaker(KMeshBaker::eDeformed, 3, message)
                .Bake(*node, node->GetGlobalFromDefaultTake(), baked);
            points.push_back(baked.points.at(0));
        }
        return points;
    };
    const std::vector<KNyxVector4> points = getPoints();
    mScene->GetRootNode()->ResetPivotSetAndConvertAnimation(30, true, false);
    for (size_t i : {0, 1})
        EXPECT_LT(getPoints()[i].Distance(points[i]), 1e-6) << i;
}

TEST_F(PivotConversion, ResetLeavesInstancesWhereTheyAre)
{
    for (const bool isAlone : {true, false}) {
        KNyxNode* nodes[2] = {KNyxNode::Create(mScene, "door"), nullptr};
        nodes[0]->LclRotation.Set({0, 0, 90});
        nodes[0]->SetRotationPivot(kSource, {5, 0, 0});
        // The clone is made before the meshes, so the two nodes share values but not points.
        // Converting the original alone must leave the instance in place.
        nodes[1] = nodes[0]->TypedClone(mScene, KNyxObject::eCloneInstance);
        for (KNyxNode* node : nodes) {
            KNyxMesh* mesh = KNyxMesh::Create(mScene, "");
            mesh->InitControlPoints(1);
            node->SetNodeAttribute(mesh);
            mScene->GetRootNode()->AddChild(node);
        }
        (isAlone ? nodes[0] : mScene->GetRootNode())->ResetPivotSetAndConvertAnimation();
        // The point at the origin lies 5 to the left of the pivot at x = 5. A turn of 90 degrees
        // puts it 5 below, at (5, -5, 0), both before and after the conversion.
        for (KNyxNode* node : nodes)
            EXPECT_LT(GetPoint(*node, kSource, 0).Distance({5, -5, 0}), 1e-6) << isAlone;
    }
}

TEST_F(PivotConversion, ResetSamplesTheShortestWay)
{
    AddKeys(GetCurve(mNodes[1]->LclRotation, "walk", 0), 0, 100);
    AddKeys(GetCurve(mNodes[1]->LclRotation, "walk", 2), 0, -80);
    // Quaternions take the short arc between two keys: 300 degrees about Y alone would be 60 the
    // other way. Samples have to follow that path, not the angles of the curves.
    mNodes[1]->SetUseQuaternionForInterpolation(kSource, true);
    mNodes[1]->UpdatePropertiesFromPivotsAndLimits();
    mNodes[1]->UpdatePivotsAndLimitsFromProperties();
    ExpectResetKeepsPoints(true);
    // The new keys already lie on the short path, so plain angles serve between them.
    EXPECT_FALSE(mNodes[1]->LclRotation.GetKFCurveNode(false, "walk")->GetUseQuaternion());
}

TEST_F(PivotConversion, ResetBakesLayersAndTimeWarpsFirst)
{
    KFCurveNode* warp = KFCurveNodeCreate("Warp", nullptr, 0, 0);
    warp->CreateFCurve();
    // Falling values play the animation backwards. Two curve nodes share this one warp.
    AddKeys(*warp->FCurveGet(), 0.6f, 0.1f);
    mNodes[0]->LclRotation.GetKFCurveNode(false, "walk")->TimeWarpSet(warp);
    mNodes[1]->LclTranslation.GetKFCurveNode(false, "slide")->TimeWarpSet(warp);
    KFCurveNode* layer = mNodes[1]->LclRotation.GetKFCurveNode(false, "walk")->GetCorrectLayer(1, true);
    layer->CreateFCurve();
    AddKeys(*layer->Get(2)->FCurveGet(), 10, 60);
    ExpectResetKeepsPoints(true);
}

TEST_F(PivotConversion, ResetShowsWhatLimitsLetThrough)
{
    // The parent's bounds can't be told in the new values; those of a child without pivots can.
    for (KNyxNode* node : mNodes) {
        KNyxNodeLimits& limits = node->GetLimits();
        // The bounds cut into the motion: walk would turn Y to 300, but 40 is the maximum.
        for (auto [part, max] : {std::pair{&limits.mTranslationLimits, 2.5},
                                 {&limits.mRotationLimits, 40},
                                 {&limits.mScalingLimits, 2.5}}) {
            part->SetLimitMax({max, max, max});
            part->SetLimitMaxActive(true, true, true);
        }
    }
    mNodes[1]->ResetPivotSet(kSource);
    mNodes[1]->SetRotationOffset(kSource, {1, 2, 3});
    ExpectResetKeepsPoints(true);
    EXPECT_EQ(mWarnings,
              "\"Model::node\" moves differently with its new pivots: its limits are not converted");
    // With the parent's limits off, its new keys themselves have to hold the bounded motion.
    EXPECT_FALSE(mNodes[0]->GetLimits().mRotationLimits.GetLimitSomethingActive());
    EXPECT_TRUE(mNodes[1]->GetLimits().mRotationLimits.GetLimitSomethingActive());
    // The rotation offset is the only pivot value given to the child after its reset, and it joins
    // the translation: 2.5 + {1, 2, 3}.
    EXPECT_EQ(mNodes[1]->GetLimits().mTranslationLimits.GetLimitMax(), KNyxVector4(3.5, 4.5, 5.5));
}

TEST_F(PivotConversion, WarnsOfKeysInFurtherLayers)
{
    auto* layer = KNyxAnimLayer::Create(mScene->GetSrcObject<KNyxAnimStack>(), "above");
    KFCurve& curve = mNodes[0]->LclRotation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true)->GetKFCurve();
    AddKeys(curve, 0, 10);
    ExpectResetKeepsPoints(true);
    // The keys of the upper layer are left as they were.
    EXPECT_EQ(curve.KeyGetCount(), 2);
    EXPECT_TRUE(mWarnings.ends_with("only the first layer of a stack is converted")) << mWarnings;
}

TEST_F(PivotConversion, WarnsOfCurvesThatItCannotConvert)
{
    KNyxPlug* curve = KNyxClassPattern::New<HostCurve>(*mManager, "", nullptr, nullptr, nullptr);
    mManager->RegisterObject(curve);
    auto* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(mScene, "own"), "base");
    mNodes[1]->LclRotation.CreateCurveNode(layer)->Find("X")->ConnectSrcObject(
        static_cast<HostCurve*>(curve));
    const KMemoryShortage shortage(0, 100'000, 100'000);
    // walk spans 20 frames, 2/3 of a second, so this rate asks for about 667,000 samples, which
    // the shortage above denies.
    mNodes[0]->ResetPivotSetAndConvertAnimation(1e6);
    EXPECT_NE(mWarnings.find("a curve of another class is not converted"), std::string::npos);
    EXPECT_NE(mWarnings.find("there is no memory for its new keys"), std::string::npos);
    // The old keys stay when there is no room for new ones.
    EXPECT_EQ(GetCurve(mNodes[0]->LclRotation, "walk", 1).KeyGetCount(), 2);
}

TEST_F(PivotConversion, ResetReachesPointsThatAreStoredAway)
{
    const std::vector<KNyxVector4> points = GetPoints(kSource);
    TempFilePeripheral peripheral;
    mScene->SetPeripheral(&peripheral);
    ASSERT_EQ(mNodes[0]->GetMesh()->ContentUnload(), 1);
    mNodes[0]->ResetPivotSetAndConvertAnimation();
    // The child is converted along with its parent, and GetPoint needs its points back in memory.
    ASSERT_EQ(mNodes[1]->GetMesh()->ContentLoad(), 1);
    ExpectPoints(kSource, points);
    // The scene was given a peripheral that is local to this test, so the scene has to go first.
    // The fixture's destructor needs only the manager, not mScene.
    mScene->Destroy();
}

TEST_F(PivotConversion, TrimmedSurfacesGetPointsOfTheirOwn)
{
    auto* surface = KNyxNurbsSurface::Create(mScene, "");
    surface->InitControlPoints(4, KNyxNurbsSurface::eOpen, 4, KNyxNurbsSurface::eOpen);
    auto* trimmed = KNyxTrimNurbsSurface::Create(mScene, "");
    trimmed->SetNurbsSurface(surface);
    for (KNyxNode* node : mNodes)
        node->SetNodeAttribute(trimmed);
    mNodes[0]->ResetPivotSetAndConvertAnimation();
    // The points start at the origin, where geometric rotation and scaling change nothing. What
    // remains is the geometric translation {n, 0, 1}, with n = 2 for the parent and 4 for the
    // child.
    EXPECT_EQ(mNodes[0]->GetGeometry()->GetControlPoints()[0], KNyxVector4(2, 0, 1));
    EXPECT_EQ(mNodes[1]->GetGeometry()->GetControlPoints()[0], KNyxVector4(4, 0, 1));
}

TEST_F(PivotConversion, AnotherSetShowsTheSame)
{
    const std::vector<KNyxVector4> points = GetPoints(kSource);
    for (KNyxNode* node : mNodes)
        SetPivots(*node, kDestination, 3);
    // None of these rates gives a usable distance between samples, and the points must hold at the
    // end all the same.
    for (double rate : {0.0, -1.0, double(NAN)})
        mNodes[0]->ResetPivotSetAndConvertAnimation(rate);
    mNodes[0]->ConvertPivotAnimationRecursive(kDestination, 30, false);
    ExpectPoints(kDestination, points);
}

TEST_F(PivotConversion, SimpleFormLeavesTheProperties)
{
    KNyxNode* node = Make("alone");
    node->SetPivotState(kSource, KNyxNode::ePivotsUsed);
    node->SetRotationOffset(kSource, {1, 0, 0});
    node->SetPreRotation(kSource, {0, 0, 30});
    KFCurve &x = GetCurve(node->LclTranslation, "walk", 0), &z = GetCurve(node->LclRotation, "walk", 2);
    AddKeys(x, 0, 5);
    AddKeys(z, 0, 170);
    node->ConvertPivotAnimation(kDestination, 30, false);
    // The rotation offset adds 1 to the key, 5 + 1, and to the value without keys, 0 + 1.
    EXPECT_EQ(x.KeyGetValue(1), 6);
    EXPECT_EQ(x.GetValue(), 1);
    // 170 plus 30 from the pre-rotation runs on to 200 instead of wrapping to -160.
    EXPECT_NEAR(z.Evaluate(20 * kFrame), 200, 1e-4);
    EXPECT_EQ(node->LclTranslation.Get()[0], 0);
}

TEST_F(PivotConversion, SimpleFormMovesTheCentres)
{
    KNyxNode *parent = Make("parent"), *child = Make("child", parent);
    KNyxMesh* mesh = KNyxMesh::Create(mManager, "");
    for (KNyxNode* node : {parent, child}) {
        node->SetNodeAttribute(mesh);
        node->SetPivotState(kSource, KNyxNode::ePivotsUsed);
    }
    parent->SetRotationPivot(kSource, {4, 0, 0});
    parent->SetPostRotation(kSource, {0, 0, 90});
    // The zero has no inverse, yet the checks below expect finite results.
    parent->LclScaling.Set({2, 0, 1});
    KFCurve& y = GetCurve(child->LclTranslation, "walk", 1);
    parent->ConvertPivotAnimation(kDestination, 30);
    KNyxXMatrix pivot;
    // The pivot's distance of 4 over the X scaling of 2 gives 2, and the post-rotation of 90 turns
    // it from X to Y. The child keeps the mesh they shared, unchanged.
    EXPECT_EQ(parent->GetMesh()->GetPivot(pivot).GetT(), KNyxVector4(0, 2, 0));
    EXPECT_EQ(child->GetMesh()->GetPivot(pivot), KNyxXMatrix());
    // This take has no keys, so the child's shift shows in the curve's plain value.
    EXPECT_FLOAT_EQ(y.GetValue(), 4);
}
