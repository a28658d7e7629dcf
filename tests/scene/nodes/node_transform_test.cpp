/*
 * Checks how the place of a node follows from its local values, its parents, limits, target,
 * pivots and takes. The tests build small trees with Make from the fixture, set values and compare
 * the resulting matrices with worked-out numbers. One way evaluates straight from the default or
 * the current take. The other goes through states stored on the nodes, which are loaded or set
 * first, then computed under an id and then read. Several tests read again after an edit, another
 * time or another pivot set, so that a result kept from before would show.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/scene/nodes/node_limits.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <cmath>
#include <functional>

using NodeTransform = SceneTest;

namespace
{

// Rows 0 to 2 are the images of the x, y and z axes: the length of a row shows the scaling and its
// direction the rotation. Row 3 holds the translation.
KNyxVector4 Row(const KNyxXMatrix& matrix, int row) { return matrix.GetRow(row); }

} // namespace

// Scaling acts before rotation, and rotation before translation. The x axis is doubled, then
// turned by 90 degrees about z onto y, which makes row 0 (0, 2, 0).
TEST_F(NodeTransform, PlacesChildrenBelowTheirParents)
{
    KNyxNode* root = Make("root");
    root->LclTranslation.Set({1, 2, 3});
    root->LclRotation.Set({0, 0, 90});
    root->LclScaling.Set({2, 2, 2});
    const KNyxXMatrix& global = root->GetGlobalFromDefaultTake();
    EXPECT_EQ(Row(global, 0), KNyxVector4(0, 2, 0));
    EXPECT_EQ(Row(global, 1), KNyxVector4(-2, 0, 0));
    EXPECT_EQ(Row(global, 2), KNyxVector4(0, 0, 2));
    EXPECT_EQ(global.GetT(), KNyxVector4(1, 2, 3));

    KNyxNode* child = Make("child", root);
    child->LclTranslation.Set({1, 0, 0});
    // The child's (1, 0, 0) goes through the whole matrix of the root: once row 0, (0, 2, 0), plus
    // the root's translation (1, 2, 3) gives (1, 4, 3).
    EXPECT_EQ(child->GetGlobalFromDefaultTake().GetT(), KNyxVector4(1, 4, 3));
}

// A child turned by 90 degrees about z below a grandparent scaled by (2, 1, 1) and a parent scaled by (3, 1,
// 1).
TEST_F(NodeTransform, InheritsScalingInThreeWays)
{
    KNyxNode* top = Make("top");
    KNyxNode* parent = Make("parent", top);
    KNyxNode* child = Make("child", parent);
    top->LclScaling.Set({2, 1, 1});
    child->LclRotation.Set({0, 0, 90});
    // The child's own factor of 5 differs from those above it, so each expected number tells which
    // scalings went into it. With eRrSs the x row is 5 * 2 * 3 = 30. With eRSrs the y row, which
    // points along the parent's x, gets 2 * 3 = 6. With eRrs it gets just the 2 of the
    // grandparent.
    child->LclScaling.Set({5, 1, 1});
    const struct
    {
        ETransformInheritType type;
        // A factor of 0 shows that eRrs leaves the parent's own scaling out without dividing by
        // it: the row stays at -2, while with eRSrs it becomes 0.
        double parentScaling;
        KNyxVector4 x, y;
    } cases[] = {
        {eRrSs, 3, {0, 30, 0}, {-1, 0, 0}}, // along the child's own axes
        {eRSrs, 3, {0, 5, 0}, {-6, 0, 0}},  // along those of the parent
        {eRrs, 3, {0, 5, 0}, {-2, 0, 0}},   // without the parent's own
        {eRrs, 0, {0, 5, 0}, {-2, 0, 0}},   {eRSrs, 0, {0, 5, 0}, {0, 0, 0}},
    };
    for (const auto& [type, parentScaling, x, y] : cases) {
        parent->LclScaling.Set({parentScaling, 1, 1});
        // The nodes are shared by all cases, so both the parent's scaling and the inherit type are
        // set anew before each reading.
        child->SetTransformationInheritType(type);
        const KNyxXMatrix& global = child->GetGlobalFromDefaultTake();
        EXPECT_EQ(Row(global, 0), x) << type << ' ' << parentScaling;
        EXPECT_EQ(Row(global, 1), y) << type << ' ' << parentScaling;
    }
}

// The x axis of the node is pointed at the target and y is kept towards the up direction of the
// scene. The scaling (2, 3, 4) stays with the axes, so rows 0 and 1 have the lengths 2 and 3
// wherever they point.
TEST_F(NodeTransform, TurnsToItsTarget)
{
    KNyxNode* node = Make("node");
    KNyxNode* target = Make("target");
    node->LclTranslation.Set({0, 0, 1});
    node->LclScaling.Set({2, 3, 4});
    node->SetTarget(target);
    const struct
    {
        nyxVectorTemplate3<double> target;
        KNyxVector4 x, y;
    } cases[] = {
        {{5, 0, 1}, {2, 0, 0}, {0, 3, 0}},
        {{0, 0, -5}, {0, 0, -2}, {0, 3, 0}},
        {{0, 5, 1}, {0, 2, 0}, {0, 0, 3}}, // straight above, z is up instead
        {{0, 0, 1}, {2, 0, 0}, {0, 3, 0}}, // on the node itself
    };
    for (const auto& [t, x, y] : cases) {
        target->LclTranslation.Set(t);
        // The second argument has to be true for the target to count. Without it the node keeps
        // the rotation from its own properties, as the reading with the default arguments further
        // down shows.
        const KNyxXMatrix& global = node->GetGlobalFromDefaultTake(KNyxNode::eSourceSet, true);
        EXPECT_EQ(Row(global, 0), x) << t[0] << t[1] << t[2];
        EXPECT_EQ(Row(global, 1), y) << t[0] << t[1] << t[2];
        // Turning to a target leaves the node's translation alone.
        EXPECT_EQ(global.GetT(), KNyxVector4(0, 0, 1));
    }
    target->LclTranslation.Set({5, 0, 1});
    // This rotation comes on top of the turn to the target. The target lies along x, so 90 degrees
    // about z bring the node's x axis onto y.
    node->SetPostTargetRotation({0, 0, 90});
    EXPECT_EQ(Row(node->GetGlobalFromDefaultTake(KNyxNode::eSourceSet, true), 0), KNyxVector4(0, 2, 0));
    EXPECT_EQ(Row(node->GetGlobalFromDefaultTake(), 0), KNyxVector4(2, 0, 0));

    KNyxScene* scene = KNyxScene::Create(mManager, "");
    scene->GetRootNode()->AddChild(node);
    // With z up, the y axis of the node points along the scene's z. The post-target rotation
    // brings the x axis there, hence (0, 0, 2). The axis system is set back afterwards because the
    // last check expects y up again.
    scene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::ZarnZUp);
    EXPECT_EQ(Row(node->GetGlobalFromDefaultTake(KNyxNode::eSourceSet, true), 0), KNyxVector4(0, 0, 2));
    scene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::ZarnYUp);

    node->AddChild(target); // it may well hang below the node, where it is at (10, 0, 5)
    // The target's place is found with the node not yet turned, or each would depend on the other.
    // Its local (5, 0, 1) is scaled by 2 and 4 and moved by the node's (0, 0, 1), giving (10, 0,
    // 5). Seen from the node that is (10, 0, 4), of length sqrt(116). The post-target rotation
    // turns y to the opposite of that direction, and its scaling of 3 makes the x part -30 /
    // sqrt(116).
    EXPECT_NEAR(Row(node->GetGlobalFromDefaultTake(KNyxNode::eSourceSet, true), 1)[0], -30 / std::sqrt(116),
                1e-9);
}

// Runs a chain of edits that reach the node by different ways: its own values, class defaults,
// parents, pivots, limits and targets. After each one the very next reading has to show whether
// the node moved.
TEST_F(NodeTransform, ForgetsNothingAndKeepsNothingOld)
{
    KNyxNode* other = Make("other");
    other->LclTranslation.Set({7, 8, 9});
    KNyxNode* top = Make("top");
    KNyxNode* parent = Make("parent", top);
    KNyxNode* node = Make("node", parent);
    // The target hangs below another node, so that it can be moved later without an edit of its
    // own.
    KNyxNode* target = Make("target", other);
    KNyxNode* up = Make("up");
    node->LclTranslation.Set({1, 2, 3});
    node->LclRotation.Set({40, 50, 60});
    up->LclTranslation.Set({0, 0, 100});
    auto source = KNyxNode::eSourceSet;
    // clang-format off
    const struct
    {
        const char* name;
        std::function<void()> edit;
        // False for edits that take hold with the one after them. The pre-rotation waits until
        // rotation is switched on. The lower limit in x leaves the translation of 4 as it is until
        // the limit's value becomes 50.
        bool movesNode = true;
    } edits[] = {
        {"own translation", [&] { node->LclTranslation.Set({4, 5, 6}); }},
        {"by its name", [&] { node->FindProperty("Lcl Rotation").Set(nyxVectorTemplate3<double>(10)); }},
        {"value given back", [&] { node->LclRotation.SetValueInheritType(eInherit); }},
        {"again", [&] { node->LclRotation.Set({40, 50, 60}); }},
        {"a parent's scaling", [&] { top->LclScaling.Set({2, 3, 4}); }},
        {"inherit type", [&] { node->InheritType.Set(eRSrs); }},
        {"default of all nodes", [&] { node->GetClassRootProperty().Find("Lcl Scaling").Set(nyxVectorTemplate3<double>(1.5)); }},
        {"pivot", [&] { node->SetRotationPivot(source, {1, 0, 0}); }},
        {"pivot of a parent", [&] { parent->SetScalingOffset(source, {0, 1, 0}); }},
        {"rotation without effect yet", [&] { node->SetPreRotation(source, {0, 90, 0}); }, false},
        {"its switch", [&] { node->SetRotationActive(true); }},
        {"rotation order", [&] { node->SetRotationOrder(source, eEulerZYX); }},
        {"limit", [&] { node->GetLimits().mTranslationLimits.SetLimitMinActive(true, false, false); }, false},
        {"its value", [&] { node->GetLimits().mTranslationLimits.SetLimitMin({50, 0, 0}); }},
        {"other parent", [&] { other->AddChild(parent); }},
        {"target", [&] { node->SetTarget(target); }},
        {"target moved", [&] { other->LclTranslation.Set({-7, 8, 9}); }},
        {"target above", [&] { node->SetTargetUp(up); }},
        {"post-target rotation", [&] { node->SetPostTargetRotation({0, 45, 0}); }},
        {"target destroyed", [&] { target->Destroy(); }},
        {"parent destroyed", [&] { parent->Destroy(); }},
        {"pivots reset", [&] { node->ResetPivotSet(source); }},
    };
    // clang-format on
    KNyxXMatrix last = node->GetGlobalFromDefaultTake(source, true);
    // The edits build on one another, so their order matters. The class default of the scaling
    // shows because the node has no scaling of its own, and rotation set again moves the node
    // because its value had been given back before. Moving "other" carries the target and, since
    // the change of parent, the node's parent too. The last edit still uses the node, which
    // therefore has to outlive its destroyed parent.
    for (const auto& [name, edit, movesNode] : edits) {
        edit();
        KNyxXMatrix now = node->GetGlobalFromDefaultTake(source, true);
        EXPECT_EQ(now != last, movesNode) << name;
        // Nothing about the node changes here, so the matrix read after raising the stamp has to
        // equal the one read right after the edit. If that first one still rested on something
        // old, the two would differ.
        RaiseEditStamp();
        EXPECT_EQ(now, node->GetGlobalFromDefaultTake(source, true)) << name;
        // Each edit is compared with the state just before it, not with the first one.
        last = now;
    }
}

// Only the parent is animated while the child is read, so each change has to pass down the tree.
// The child adds its own x of 1 to whatever the parent's curve gives.
TEST_F(NodeTransform, FollowsTheCurvesOfTheCurrentTake)
{
    KNyxNode* parent = Make("parent");
    KNyxNode* node = Make("node", parent);
    node->LclTranslation.Set({1, 2, 3});
    parent->CreateTakeNode("Walk");
    parent->SetCurrentTakeNode("Walk");
    // The curve node is made for the take by name. The curves do not exist in the take before
    // that.
    parent->LclTranslation.CreateKFCurveNode("Walk");
    KFCurve* curve = parent->LclTranslation.GetKFCurve("X", "Walk");
    const KTime second = KTime::kTicksPerSecond;
    auto add = [&](KTime time, float value) {
        // The index given back belongs to the new key and is used right away for its interpolation
        // and value.
        int key = curve->KeyAdd(time);
        curve->KeySetInterpolation(key, eInterpolationLinear);
        curve->KeySetValue(key, value);
    };
    auto getX = [&](KTime time) { return node->GetGlobalFromCurrentTake(time).GetT()[0]; };
    add(0, 10);
    add(second * 2, 30);
    // Halfway between 10 and 30 the parent is at 20, and the child adds 1.
    EXPECT_EQ(getX(second), 21);
    EXPECT_EQ(getX(second * 2), 31);
    // The first time is asked for again after another one, so a result kept for two seconds must
    // not be given out for one.
    EXPECT_EQ(getX(second), 21);
    // The default take knows nothing of the curve: the parent stays at the origin there.
    EXPECT_EQ(node->GetGlobalFromDefaultTake().GetT(), KNyxVector4(1, 2, 3));
    EXPECT_EQ(parent->GetLocalTFromCurrentTake(second), KNyxVector4(20, 0, 0));

    curve->KeySetValue(1, 50);
    // A key edited in place has to show at once, without a change of take or time: halfway between
    // 10 and 50 is 30, plus 1.
    EXPECT_EQ(getX(second), 31);
    add(second * 3, 50);
    curve->KeySetTCB(0, 0, 10);
    curve->KeySetTCB(1, second * 2, 50, 0, 0.8f);
    const double x = getX(second);
    // This switch belongs to no node or curve, yet results computed before it was changed no
    // longer hold. It is set back at once, since it would also act on whatever is evaluated later.
    KFCURVE_SetTCB4051EvalMode(true);
    EXPECT_NE(getX(second), x);
    KFCURVE_SetTCB4051EvalMode(false);
    curve->KeyClear();
    // With its keys gone the curve gives its constant value at any time, so the child is at 5 + 1.
    curve->SetValue(5);
    EXPECT_EQ(getX(second), 6);
    // A literal 0 picks the overload taking an index, and the parent is back at its default
    // values.
    parent->SetCurrentTakeNode(0);
    EXPECT_EQ(getX(second), 1);
    parent->SetCurrentTakeNode("Walk");
    EXPECT_EQ(getX(second), 6);
    parent->CreateTakeNode("Rest");
    parent->SetCurrentTakeNode("Rest");
    // The new take has no curve for the translation, so the parent falls back to its default of 0.
    EXPECT_EQ(getX(second), 1);
    parent->RemoveTakeNode("Rest");
    EXPECT_EQ(getX(second), 6) << "the take before it is current";
    parent->Init();
    // After Init the curve no longer has a say, though it was driving the parent just before.
    EXPECT_EQ(getX(second), 1);
    parent->SetCurrentTakeNode("Walk");

    // Both a wrong index and a null name are refused with false. The index also leaves an error
    // that can be read from the node.
    EXPECT_FALSE(parent->SetCurrentTakeNode(3));
    EXPECT_EQ(parent->GetLastErrorID(), KNyxNode::eTakeNodeError);
    EXPECT_STREQ(parent->GetLastErrorString(), "Index out of range");
    EXPECT_FALSE(parent->SetCurrentTakeNode(nullptr));
}

TEST_F(NodeTransform, EvaluatesTheDestinationSetAsideFromTheSourceSet)
{
    KNyxNode* parent = Make("parent");
    KNyxNode* node = Make("node", parent);
    // The same kind of offset gets a different value in each set, and the parent has one in the
    // destination set alone. Anything mixed up between the sets, on either node, changes the sum.
    parent->SetRotationOffset(KNyxNode::eDestinationSet, {0, 10, 0});
    node->SetRotationOffset(KNyxNode::eSourceSet, {1, 0, 0});
    node->SetRotationOffset(KNyxNode::eDestinationSet, {2, 0, 0});
    // The second round reads the source set right after the destination set, which a result kept
    // without regard to the set would not survive.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(node->GetGlobalFromDefaultTake(KNyxNode::eSourceSet).GetT(), KNyxVector4(1, 0, 0));
        EXPECT_EQ(node->GetGlobalFromDefaultTake(KNyxNode::eDestinationSet).GetT(), KNyxVector4(2, 10, 0));
    }
}

TEST_F(NodeTransform, LimitsAnglesOfTheRotationSpace)
{
    KNyxNode* node = Make("node");
    node->LclTranslation.Set({10, 10, 10});
    node->LclRotation.Set({0, 0, 80});
    // The limit is switched on in x alone and its value left at 0, so 10 becomes 0 in x while y
    // and z stay.
    node->GetLimits().mTranslationLimits.SetLimitMaxActive(true, false, false);
    node->GetLimits().mRotationLimits.SetLimitMaxActive(true, true, true);
    node->GetLimits().mRotationLimits.SetLimitMax({20, 20, 20});
    // Limits act only if asked for: without the argument the plain values come back.
    EXPECT_EQ(node->GetLocalTFromDefaultTake(), KNyxVector4(10, 10, 10));
    EXPECT_EQ(node->GetLocalTFromDefaultTake(true), KNyxVector4(0, 10, 10));
    EXPECT_EQ(node->GetLocalRFromDefaultTake(true), KNyxVector4(0, 0, 20));

    // The node is turned by 80 degrees, of which the pre-rotation takes 70: 10 are left for the limit.
    node->SetRotationActive(true);
    node->SetPreRotation(KNyxNode::eSourceSet, {0, 0, 70});
    node->SetUseRotationSpaceForLimitOnly(KNyxNode::eSourceSet, true);
    EXPECT_EQ(node->GetLocalRFromDefaultTake(true), KNyxVector4(0, 0, 80));
    // Now 95 - 70 = 25 degrees are left, which the limit cuts to 20. With the pre-rotation added
    // again the result is 90.
    node->LclRotation.Set({0, 0, 95});
    EXPECT_EQ(node->GetLocalRFromDefaultTake(true), KNyxVector4(0, 0, 90));

    // Other angles for the same rotation lie beyond the limit.
    node->SetPreRotation(KNyxNode::eSourceSet, {0, 0, 0});
    node->GetLimits().mRotationLimits.SetLimitMaxActive(false, false, false);
    // In XYZ order (-170, 60, -170) describes the same rotation as (10, 120, 10). The x angle of
    // 10 respects the lower limit of -40 set below, whereas -170 would not.
    node->LclRotation.Set({10, 120, 10});
    const KNyxXMatrix free = node->GetGlobalFromDefaultTake();
    node->GetLimits().mRotationLimits.SetLimitMin({-40, 0, 0});
    node->GetLimits().mRotationLimits.SetLimitMinActive(true, false, false);
    EXPECT_EQ(node->GetGlobalFromDefaultTake(), free);
}

// Whatever the settings: the global state is where the node is, and the local one is found back from it.
TEST_F(NodeTransform, CarriesStatesThereAndBack)
{
    KNyxNode* parent = Make("parent");
    KNyxNode* node = Make("node", parent);
    parent->LclTranslation.Set({1, 2, 3});
    parent->LclRotation.Set({10, 20, 30});
    // The parent's scaling is uniform, so it commutes with any rotation and the node's own scaling
    // can be found back without shear.
    parent->LclScaling.Set({2, 2, 2});
    node->LclTranslation.Set({4, 5, 6});
    node->LclRotation.Set({40, 50, 60});
    node->LclScaling.Set({1, 2, 3});
    auto source = KNyxNode::eSourceSet;
    node->SetRotationActive(true);
    node->SetPreRotation(source, {5, 15, 25});
    node->SetPostRotation(source, {35, 45, 55});
    node->SetRotationPivot(source, {1, 1, 0});
    node->SetScalingPivot(source, {0, 1, 1});
    node->SetScalingOffset(source, {1, 2, 1});
    unsigned int id = 0;
    for (int order = eEulerXYZ; order <= eSphericXYZ; ++order) {
        for (ETransformInheritType type : {eRrSs, eRSrs, eRrs}) {
            node->SetRotationOrder(source, ERotationOrder(order));
            node->SetTransformationInheritType(type);
            parent->SetLocalStateFromDefaultTake(true);
            // The id goes up in each round because a node that already has the given id is not
            // computed again.
            parent->ComputeGlobalState(++id, true);
            EXPECT_EQ(node->GetGlobalState(), node->GetGlobalFromDefaultTake()) << order << type;

            // The local state is wiped first, so what ComputeLocalState leaves there can come only
            // from the global state.
            node->SetLocalState({0, 0, 0}, {0, 0, 0}, {1, 1, 1});
            node->ComputeLocalState(id, false);
            // Writes what was found into the properties, and the next round starts from them. The
            // angles may differ from those before as long as they give the same matrix, while the
            // scaling has to come back as (1, 2, 3).
            node->SetDefaultTakeFromLocalState(false);
            EXPECT_EQ(node->GetGlobalState(), node->GetGlobalFromDefaultTake()) << order << type;
            EXPECT_EQ(KNyxVector4(node->LclScaling.Get()), KNyxVector4(1, 2, 3));
        }
    }
    node->SetLocalStateFromDefaultTake(false);
    // With the parent at the origin, unturned and unscaled, the global state of the node equals
    // its local matrix, which allows comparing the two directly.
    parent->SetLocalState({0, 0, 0}, {0, 0, 0}, {1, 1, 1});
    parent->ComputeGlobalState(++id, true);
    EXPECT_EQ(node->GetLXFromLocalState(true, true, true, true), node->GetGlobalState());
}

TEST_F(NodeTransform, KeysItsStateIntoTheCurrentTake)
{
    auto* scene = KNyxScene::Create(mManager, "");
    KNyxNode* node = Make("node", scene->GetRootNode());
    KNyxNode* child = Make("child", node);
    scene->CreateTake("walk");
    scene->SetCurrentTake("walk");
    // Multiplies while still in floating point, so that fractions of a second would not be lost
    // before the conversion to ticks.
    const auto getTime = [](double seconds) { return KTime(int64_t(seconds * KTime::kTicksPerSecond)); };
    for (double second : {0, 2}) {
        for (KNyxNode* each : {node, child})
            each->SetLocalState({second, 0, 0}, {0, 0, 30 * second}, {1 + second, 1, 1});
        // Called on the upper node alone: the true makes it write keys for the child as well.
        node->SetCurrentTakeFromLocalState(getTime(second), true);
    }
    // No key lies at one second. The values are the means of those at 0 and 2: a translation of 1,
    // a rotation of 30 and a scaling of 2.
    node->SetLocalStateFromCurrentTake(getTime(1), true);
    for (KNyxNode* each : {node, child}) {
        KNyxVector4 t, r, s;
        each->GetLocalState(t, r, s);
        EXPECT_EQ(t, KNyxVector4(1, 0, 0));
        EXPECT_EQ(r, KNyxVector4(0, 0, 30));
        EXPECT_EQ(s, KNyxVector4(2, 1, 1));
    }

    // With layers above the keys it still shows the state.
    KFCurveNode* layer = node->LclTranslation.GetKFCurveNode()->GetCorrectLayer(1, true);
    // A layer with its own x of 5 would disturb the result if the keys were written as if it were
    // not there. The take still has to give (3, 2, 1) at the time of the key.
    layer->Get(0)->FCurveGet()->KeySet(0, getTime(0), 5);
    node->SetLocalState({3, 2, 1}, {0, 0, 0}, {1, 1, 1});
    node->SetCurrentTakeFromLocalState(getTime(1), false);
    EXPECT_EQ(node->GetLocalTFromCurrentTake(getTime(1)), KNyxVector4(3, 2, 1));
}

TEST_F(NodeTransform, ComputesEachStateOncePerId)
{
    KNyxNode* parent = Make("parent");
    KNyxNode* node = Make("node", parent);
    parent->ComputeGlobalState(5, true);
    node->SetLocalState({1, 0, 0}, {0, 0, 0}, {1, 1, 1});
    // The id is the same as before, so the changed local state is not picked up and the node stays
    // at the origin.
    parent->ComputeGlobalState(5, true);
    EXPECT_EQ(node->GetGlobalState().GetT(), KNyxVector4(0, 0, 0));
    // Gives both nodes another id, which makes them due again for id 5.
    parent->SetGlobalStateId(0xFFFFFFFF, true);
    // Asked of the child alone, this also brings its parent up to date, as the parent's id shows.
    node->ComputeGlobalState(5, false);
    EXPECT_EQ(node->GetGlobalState().GetT(), KNyxVector4(1, 0, 0));
    EXPECT_EQ(parent->GetGlobalStateId(), 5u);

    // A node that was set keeps its place while those below follow.
    parent->SetGlobalState(KNyxXMatrix({0, 7, 0}, {0, 0, 0}, {1, 1, 1}));
    // Marking the parent as done for id 6 protects the place just set from being computed over.
    // The child keeps its old id and is still due.
    parent->SetGlobalStateId(6, false);
    parent->ComputeGlobalState(6, true);
    EXPECT_EQ(node->GetGlobalState().GetT(), KNyxVector4(1, 0, 0)) << "an equal id ends the walk";
    // Started at the child, the walk finds the parent done and uses its place as it is: 7 in y,
    // plus the child's 1 in x.
    node->ComputeGlobalState(6, true);
    EXPECT_EQ(node->GetGlobalState().GetT(), KNyxVector4(1, 7, 0));
}
