/*
 * Checks trees of animation channels: how they are searched and rearranged, how layers add up,
 * what is shown at a time, how candidates become keys, and what callbacks and records receive. The
 * tests build nodes with Make or MakeTransform, change them and compare the results of Shown,
 * Names and LayerIds. A KNode owns its root, while raw pointers into the tree belong to their
 * parents, which is why added nodes are released first. Times are in ticks and mostly written as
 * multiples of kSecond. The set of time warps is global, so the test that sets it also takes it
 * away.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"

#include "nyxfilesdk/animation/curve_nodes/data_type.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/base/containers/sorted_pairs.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_list.h"
#include "nyxfilesdk/fileio/streams/chained_file.h"
#include "nyxfilesdk/math/rotation_order.h"
#include "tests/fileio/fields/memory_field_file.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int64_t kSecond = KTime::kTicksPerSecond;

using KNode = std::unique_ptr<KFCurveNode>;
using KValues = std::vector<double>;

// SetValue gets a bare pointer, so the values must be as many as the type has channels, four for a
// rotation in quaternions. Without values the curves keep their defaults.
KNode Make(KDataType* type, const KValues& values = {})
{
    KNode node(FCurveNodeCreateFromDataType(type, type->GetName()));
    node->CreateFCurve();
    if (!values.empty())
        node->SetValue(values.data());
    return node;
}

// The order matters: tests reach translation, rotation and scaling as children 0, 1 and 2, and
// arrays of nine numbers are laid out in the same way.
KNode MakeTransform()
{
    KNode node(KFCurveNodeCreate("Transform", nullptr, 0, 0));
    for (KDataType* type :
         {KDataTypeLclTranslation::DataType, KDataTypeLclRotation::DataType, KDataTypeLclScaling::DataType})
        node->Add(Make(type).release());
    return node;
}

KValues Shown(KFCurveNode& node, KTime time = 0, bool candidate = false)
{
    // Sixteen is room enough for a matrix, the widest type used here. GeneralEvaluate returns the
    // place behind its last number, and the vector is cut to that length.
    KValues values(16);
    double* end = node.GeneralEvaluate(values.data(), time, nullptr, candidate);
    values.resize(size_t(end - values.data()));
    // Rounds to three decimals, so that whole vectors can be compared with EXPECT_EQ: 147.4796
    // becomes 147.48. Adding 0.0 turns a negative zero into a plain one for the messages.
    for (double& value : values)
        value = std::round(value * 1000) / 1000 + 0.0;
    return values;
}

/// The names of all channels, with those below in parentheses.
std::string Names(const KFCurveNode& node)
{
    std::string text = node.GetName();
    for (int i = 0; i < node.GetCount(); ++i)
        text += (i == 0 ? "(" : " ") + Names(*node.Get(i));
    return text + (node.GetCount() > 0 ? ")" : "");
}

// Starts with the node itself, so a base node gives "0 " first. The blank behind the last id is
// part of the strings that tests expect.
std::string LayerIds(const KFCurveNode& node)
{
    std::string text;
    for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet())
        text += std::to_string(layer->GetLayerID()) + " ";
    return text;
}

} // namespace

// ---- The tree

TEST(CurveNode, FindsChannelsByPathAndType)
{
    KNode root(KFCurveNodeCreate("Root", nullptr, 0, 0));
    root->Add(MakeTransform().release());
    // A second X directly below the root, so that a search for "x" has two candidates.
    root->FindOrCreate("X", false);
    EXPECT_EQ(Names(*root),
              "Root(Transform(Lcl Translation(X Y Z) Lcl Rotation(X Y Z) Lcl Scaling(X Y Z)) X)");

    KFCurveNode* rotation = root->FindRecursive(KDataTypeLclRotation::DataType);
    ASSERT_NE(rotation, nullptr);
    // A step of a path may be the whole name in any case or a short form, as "R" for "Lcl
    // Rotation". The last path fails because the rotation stands beside the translation and not
    // below it.
    const std::pair<const char*, KFCurveNode*> cases[] = {
        {"R", rotation},
        {"transform/R/y", rotation->Get(1)},
        {"R/W", nullptr},
        {"", nullptr},
        {"x", root->Get(0)->Get(0)->Get(0)}, // the one deeper down comes first
        {"T/Lcl Rotation", nullptr}};
    for (auto [path, node] : cases)
        EXPECT_EQ(root->FindRecursive(path), node) << path;

    KFCurve *translation[3], *angles[3], *scaling[3];
    EXPECT_TRUE(root->GetTransformCurves(translation, angles, scaling));
    EXPECT_EQ(angles[1], rotation->Get(1)->FCurveGet());
    // Without its Z channel the rotation can't supply three curves, and the call has to say so.
    rotation->Delete(2);
    EXPECT_FALSE(root->GetTransformCurves(translation, angles, scaling));
}

TEST(CurveNode, KeepsTheTreeATree)
{
    KNode root(KFCurveNodeCreate("Root", nullptr, 0, 0));
    KFCurveNode* a = root->FindOrCreate("A", false);
    KFCurveNode* b = a->FindOrCreate("B", true);
    // Add returns the new index, or -1 when it refuses. The root would come to stand below its own
    // grandchild here, and A below itself.
    EXPECT_EQ(b->Add(root.get()), -1);
    EXPECT_EQ(a->Add(a), -1);
    EXPECT_EQ(root->Add(b), 1); // and no longer below A
    EXPECT_EQ(Names(*root), "Root(A B)");

    // Sorting ignores case, and a new node goes ahead of one with an equal name: "b" gets index 2
    // and moves "B" to 3. C is taken from A at the same time and ends up last, at 4.
    EXPECT_EQ(root->SortedAdd(KFCurveNodeCreate("aa", nullptr, 0, 0)), 1);
    EXPECT_EQ(root->SortedAdd(KFCurveNodeCreate("b", nullptr, 0, 0)), 2);
    EXPECT_EQ(root->SortedAdd(a->FindOrCreate("C", false)), 4);
    EXPECT_EQ(Names(*root), "Root(A aa b B C)");

    // A node of the container type owns nothing.
    KNode view(KFCurveNodeCreate("View", nullptr, 0, 0));
    view->SetContainerType(8);
    view->Add(b);
    EXPECT_EQ(b->GetParent(), root.get());
    view.reset();
    // Reads B after the view is gone, which would fail if the view had deleted what it lists.
    EXPECT_NE(b->FCurveGet(), nullptr);

    // Warps and data nodes lead nowhere in a circle.
    KFCurveNode* warp = KFCurveNodeCreate("Warp", KDataTypeTimeWarp::DataType, 0, 0);
    EXPECT_STREQ(warp->GetTimeWarpName(), "");
    a->TimeWarpSet(warp);
    warp->TimeWarpSet(a);
    EXPECT_EQ(warp->TimeWarpGet(), nullptr);
    // The root isn't a time warp and also stands above B, so it is refused.
    b->TimeWarpSet(root.get());
    EXPECT_EQ(b->TimeWarpGet(), nullptr);
    a->DataNodeSet(b);
    b->DataNodeSet(a);
    EXPECT_EQ(a->DataNodeGet(), b);
    // A node without a data node gives itself, which shows that the second link was refused while
    // the first one stayed.
    EXPECT_EQ(b->DataNodeGet(), b);
}

TEST(CurveNode, ClonesShareNamesAsInstancesAlone)
{
    KNode node = Make(KDataTypeLclTranslation::DataType, {1, 2, 3});
    KNode instance(node->Clone(true)), clone(node->Clone(false)),
        layer(node->CloneTemplate(false, false, true, 2));
    // Renamed after the cloning to tell a shared name from a copied one: the instance follows, and
    // the clone keeps the name it started with.
    node->SetTimeWarpName("Other");
    EXPECT_STREQ(instance->GetTimeWarpName(), "Other");
    EXPECT_STREQ(clone->GetTimeWarpName(), "Lcl Translation");
    EXPECT_EQ(Shown(*instance), (KValues{1, 2, 3}));
    // The channels of the template carry the layer's id and lead back to those of the base, but
    // take no values along: Z is 0 and not 3.
    EXPECT_EQ(layer->Get(2)->GetLayerID(), 2);
    EXPECT_EQ(layer->Get(2)->ObjectLayerGet(), node->Get(2));
    EXPECT_EQ(layer->Get(2)->FCurveGet()->GetValue(), 0);
}

// ---- Layers

TEST(CurveNodeLayers, CombineByTheirType)
{
    struct
    {
        KDataType* type;
        int layerType;
        // The quaternion (0, 0, 0.6, 0.8) is a turn about Z of twice 36.87 degrees, thus 73.74.
        // Base and layer together give 147.48. Values go in as four numbers there but are shown as
        // three angles.
        KValues base, layer, shown, neutral;
    } const cases[] = {{KDataTypeLclTranslation::DataType,
                        KFCurveNode::eLayerAdditive,
                        {1, 2, 3},
                        {10, 20, 30},
                        {11, 22, 33},
                        {0, 0, 0}},
                       {KDataTypeLclScaling::DataType,
                        KFCurveNode::eLayerMultiplicative,
                        {1, 2, 3},
                        {2, 2, 2},
                        {2, 4, 6},
                        {1, 1, 1}},
                       // The layer turns first.
                       {KDataTypeLclRotation::DataType,
                        KFCurveNode::eLayerEuler,
                        {0, 0, 90},
                        {90, 0, 0},
                        {90, 0, 90},
                        {0, 0, 0}},
                       {KDataTypeLclRotation::DataType,
                        KFCurveNode::eLayerQuaternion,
                        {0, 0, 0.6, 0.8},
                        {0, 0, 0.6, 0.8},
                        {0, 0, 147.48},
                        {0, 0, 0, 1}}};
    for (const auto& [type, layerType, base, layer, shown, neutral] : cases) {
        KNode node = Make(type);
        node->SetLayerType(layerType, nullptr);
        node->SetValue(base.data());
        // Taken before the layer is made and not copied from the base values, because quaternions
        // are shown as angles.
        KValues alone = Shown(*node);
        node->CreateLayerAt(3);
        EXPECT_EQ(Shown(*node), alone) << "A new layer changes nothing";
        // The size of the neutral value is also the number of channels, three or four, so the
        // buffer fits the layer.
        KValues values(neutral.size());
        node->LayerGet(3)->GetValue(values.data());
        EXPECT_EQ(values, neutral);
        node->LayerGet(3)->SetValue(layer.data());
        EXPECT_EQ(Shown(*node), shown);
    }
}

TEST(CurveNodeLayers, StandInTheOrderOfTheirIds)
{
    KNode node = Make(KDataTypeLclTranslation::DataType);
    // Made out of order and with 2 twice; the second request must not add another layer.
    for (int id : {3, 1, 2, 2})
        node->CreateLayerAt(id);
    EXPECT_EQ(LayerIds(*node), "0 1 2 3 ");
    EXPECT_EQ(node->GetPreviousLayer(2)->GetLayerID(), 1);
    EXPECT_EQ(node->LayerGet(5), nullptr);
    // With false the layer is handed to the caller, who has to delete it. It comes alone, without
    // layer 3 that followed it.
    KNode removed(node->RemoveLayer(2, false));
    EXPECT_EQ(removed->GetLayerID(), 2);
    EXPECT_EQ(LayerIds(*removed), "2 ");
    // The base can't be removed, and the copy below still begins with 0.
    EXPECT_EQ(node->RemoveLayer(0, true), nullptr);

    KNode copy(node->Copy());
    EXPECT_EQ(LayerIds(*copy), "0 1 3 ");
    node->RemoveLayer(1, true);
    node->CreateLayerAt(4);
    // The copy has layers 0, 1 and 3, the source 0, 3 and 4. So one layer has to go and another
    // has to come.
    copy->CopyFrom(node.get());
    EXPECT_EQ(LayerIds(*copy), "0 3 4 ");
    // Setting layer 4 as the next one drops layer 3, which stood between.
    copy->LayerSet(copy->LayerGet(4), true);
    EXPECT_EQ(LayerIds(*copy), "0 4 ");
    KNode source = Make(KDataTypeLclTranslation::DataType, {1, 2, 3});
    // Id 2 has to be inserted, while 4 exists and is filled. Both end with the source's values,
    // which on top of a base of zeros make {2, 4, 6}.
    for (int id : {2, 4})
        EXPECT_EQ(Shown(*copy->InsertOrCopyLayer(id, source.get())), (KValues{1, 2, 3}));
    EXPECT_EQ(LayerIds(*copy), "0 2 4 ");
    EXPECT_EQ(Shown(*copy), (KValues{2, 4, 6}));

    // A node that may not have several layers answers for an id of 7 itself, even when asked to
    // create it.
    node->SetMultiLayer(false);
    EXPECT_EQ(node->GetCorrectLayer(7, true), node.get());
}

TEST(CurveNodeLayers, ForgetChannelsThatTheirBaseHasLost)
{
    KNode node = MakeTransform();
    node->CreateLayerAt(1);
    // Takes away one channel of the translation and then the whole scaling, but from the base
    // alone. The layer's counterparts still exist and must let go of the deleted nodes.
    node->Get(0)->Get(1)->Destroy();
    node->Delete(2);
    KFCurveNode* layer = node->LayerGet();
    // A channel without a counterpart in the base is its own object layer. The last one checks
    // that this reaches the children of a removed channel.
    for (KFCurveNode* channel : {layer->Get(0)->Get(1), layer->Get(2), layer->Get(2)->Get(0)})
        EXPECT_EQ(channel->ObjectLayerGet(), channel);
    EXPECT_EQ(layer->Get(1)->ObjectLayerGet(), node->Get(1));
}

// ---- Evaluation

TEST(CurveNodeEvaluation, FollowsTheTimeWarp)
{
    KNode node = Make(KDataTypeLclTranslation::DataType);
    const double values[] = {10, 20, 30}, none[] = {0, 0, 0};
    node->KeyAdd(0, none);
    node->KeyAdd(2 * kSecond, values);
    auto* warp = KFCurveNodeCreate("Warp", KDataTypeTimeWarp::DataType, 0, 0);
    warp->CreateFCurve();
    // The warp is a constant 1, which stands for one second. Whatever time is asked for, the keys
    // at 0 and 2 seconds are read halfway, so {10, 20, 30} gives {5, 10, 15}.
    warp->FCurveGet()->SetValue(1);
    node->TimeWarpSet(warp);
    EXPECT_EQ(Shown(*node, 7 * kSecond), (KValues{5, 10, 15}));

    // Motion in steps changes at the same frames as without the warp, also at the rate of films and late.
    for (auto [start, frameLength] :
         {std::pair(0 * kSecond, kSecond / 30), {3600 * kSecond, kSecond * 1001 / 24000}}) {
        // X changes in steps to the number of the frame exactly at its start. A warped time that
        // came out one tick early would show the frame before.
        KFCurve& steps = *node->Get(0)->FCurveGet();
        steps.KeyClear();
        warp->FCurveGet()->KeyClear();
        for (int frame = 0; frame <= 300; ++frame)
            steps.KeySet(frame, start + frameLength * frame, float(frame), eInterpolationConstant);
        for (int i : {0, 1}) {
            // Each warp key has its own time in seconds as its value, so the warp maps a time to
            // itself. The second key is 20 seconds on, past the last frame at 10 or about 12.5
            // seconds.
            const KTime time = start + i * 20 * kSecond;
            warp->FCurveGet()->KeySet(i, time, float(time.GetSecondDouble()), eInterpolationLinear);
        }
        for (int frame = 0; frame <= 300; ++frame)
            EXPECT_EQ(Shown(*node, start + frameLength * frame)[0], frame);
    }
}

TEST(CurveNodeEvaluation, TurnsTheShortestWay)
{
    struct
    {
        unsigned interpolation, mode;
        double time;
        // Halfway and at the ends both ways agree, but at a quarter they don't. Blending the
        // quaternions (z 0, w 1) and (z 0.7071, w 0.7071) by 0.25 gives z 0.1768 and w 0.9268,
        // which is a turn of 21.598 degrees instead of 22.5.
        double plain, shortest;
    } const cases[] = {
        {eInterpolationLinear, 0, 0.5, 45, 45},          {eInterpolationLinear, 0, 0.25, 22.5, 21.598},
        {eInterpolationConstant, 0, 0.5, 0, 0},          {eInterpolationCubic, eTangentAuto, 0.5, 45, 45},
        {eInterpolationCubic, eTangentTCB, 0.5, 45, 45}, {eInterpolationCubic, eTangentUser, 0.5, 45, 45},
        {eInterpolationCubic, eTangentAuto, 1, 90, 90}};
    for (auto [interpolation, mode, time, plain, shortest] : cases) {
        KNode node = Make(KDataTypeLclRotation::DataType);
        for (int i = 0; i < 3; ++i) {
            for (int key = 0; key < 2; ++key)
                node->Get(i)->FCurveGet()->KeySet(key, KTime(key * kSecond), float(i == 2 ? key * 90 : 0),
                                                  interpolation, mode);
        }
        KTime at(int64_t(time * double(kSecond)));
        EXPECT_EQ(Shown(*node, at), (KValues{0, 0, plain})) << interpolation << " " << mode;
        node->SetUseQuaternion(true);
        // The tolerance of 0.3 is well below the difference of 0.9 at a quarter second, so the
        // plain way wouldn't pass there.
        EXPECT_NEAR(Shown(*node, at)[2], shortest, 0.3) << interpolation << " " << mode;

        // The way ends at the second key; on that key it also begins there.
        KgeQuaternion points[4];
        node->GetQuaternionInterpolationBezierPoints(at, points[0], points[1], points[2], points[3]);
        // The square root of 0.5 is the sine of 45 degrees, the z of a 90-degree turn about Z.
        EXPECT_NEAR(points[0].z, time < 1 ? 0 : std::sqrt(0.5), 1e-9) << interpolation << " " << mode;
        EXPECT_NEAR(points[3].z, std::sqrt(0.5), 1e-9) << interpolation << " " << mode;
    }
}

TEST(CurveNodeEvaluation, TurnsTheShortestWayUpToAJump)
{
    // With 0 both keys have the same time, with 1 they are next to each other. Both must act as a
    // jump from 90 to 0 degrees.
    for (const int gap : {0, 1}) { // ticks between the two keys
        for (const unsigned interpolation : {eInterpolationLinear, eInterpolationCubic}) {
            KNode node = Make(KDataTypeLclRotation::DataType);
            auto setKey = [&](int channel, KTime time, float angle) {
                // The index is the present number of keys, so the key goes to the end. Keys have
                // to be set in the order of their times, also the two that may share one.
                KFCurve& curve = *node->Get(channel)->FCurveGet();
                curve.KeySet(curve.KeyGetCount(), time, angle, interpolation, eTangentAuto);
            };
            // X gets three keys and the other channels four, so equal indices don't mean equal
            // times across the curves.
            for (const int time : {0, 1, 2}) // X has one key at the jump, Y two
                setKey(0, time * kSecond, 0);
            for (const int channel : {1, 2}) {
                for (auto [time, angle] :
                     {std::pair(KTime(0), 0), {kSecond - gap, 90}, {kSecond, 0}, {2 * kSecond, 40}})
                    setKey(channel, time, float(channel == 2 ? angle : 0));
            }
            node->SetUseQuaternion(true);
            // Halfway from 0 to 90 is 45, at the jump the later key with 0 counts, and halfway
            // from there to 40 is 20.
            for (auto [time, angle] : {std::pair(0.5, 45), {1, 0}, {1.5, 20}})
                EXPECT_NEAR(Shown(*node, int64_t(time * double(kSecond)))[2], angle, 0.1)
                    << gap << interpolation << time;
        }
    }
}

TEST(CurveNodeEvaluation, TurnsTheShortestWayAsFilesTellIt)
{
    // One key as a test case lists it: the channel, the time in seconds, the angle and how the
    // curve goes on from there.
    struct KKey
    {
        int channel;
        double time;
        float angle;
        unsigned interpolation, mode;
    };
    const std::vector<KKey> cases[] = {
        // Eases into a straight way
        {{0, 0, 0, eInterpolationCubic, eTangentUser}, {0, 1, 90, eInterpolationLinear, eTangentAuto}},
        // Automatic keys beside an angle that eases
        {{0, 0, 0, eInterpolationCubic, eTangentAuto},
         {0, 1, 20, eInterpolationCubic, eTangentAuto},
         {1, 0, 0, eInterpolationCubic, eTangentUser},
         {1, 1, 5, eInterpolationCubic, eTangentUser},
         {1, 2, 10, eInterpolationCubic, eTangentUser}},
        // Automatic keys up to a cut
        {{0, 0, -70, eInterpolationCubic, eTangentAuto},
         {0, 1, 80, eInterpolationCubic, eTangentAuto},
         {0, 1, 0, eInterpolationLinear, 0}},
        // A cut of X where Z has one key
        {{0, 0, -60, eInterpolationCubic, eTangentUser},
         {0, 1, 50, eInterpolationCubic, eTangentAuto},
         {0, 1, 0, eInterpolationLinear, 0},
         {2, 0.75, 30, eInterpolationCubic, eTangentUser},
         {2, 1, -26, eInterpolationLinear, 0}},
    };
    // Taken by reference, so that the address of the case less that of the array gives its index
    // for the messages.
    for (const std::vector<KKey>& keys : cases) {
        KNode node = Make(KDataTypeLclRotation::DataType);
        for (const auto& [channel, time, angle, interpolation, mode] : keys) {
            KFCurve& curve = *node->Get(channel)->FCurveGet();
            curve.KeySet(curve.KeyGetCount(), int64_t(time * double(kSecond)), angle, interpolation, mode);
        }
        // A quarter second lies in the first span of every case, ahead of the keys at 0.75 and 1
        // second.
        const KValues plain = Shown(*node, kSecond / 4);
        node->SetUseQuaternion(true);
        const KValues before = Shown(*node, kSecond / 4);
        for (int i = 0; i < 3; ++i) {
            KFCurve& curve = *node->Get(i)->FCurveGet();
            // Stores each curve alone and reads it back into the same object. What the node worked
            // out for the shortest way must still come out the same from the keys as a file has
            // them.
            KMemoryFieldFile file(true, [&](KNyx& file) { curve.NyxStore(&file); });
            ASSERT_TRUE(curve.NyxRetrieve(&file));
        }
        const KValues after = Shown(*node, kSecond / 4);
        for (size_t i = 0; i < 3; ++i) {
            // The two ways may differ by some degrees, so 8 only rules out a wrong turn. The
            // comparison with the values read back is the strict one.
            EXPECT_NEAR(before[i], plain[i], 8) << &keys - cases;
            EXPECT_NEAR(before[i], after[i], 0.002) << &keys - cases;
        }
    }
}

TEST(CurveNodeEvaluation, HoldsAPoseInEveryRotationOrder)
{
    // The two keys are equal, so the pose must stand still at any time between them. All angles
    // are below 90, which leaves no doubt about the middle one in an order of three different
    // axes. Mixing up the order on the way to quaternions and back would change the numbers.
    for (int order = 0; order < 12; order += 2) {
        KNode node = Make(KDataTypeLclRotation::DataType);
        for (int i = 0; i < 3; ++i) {
            for (int key = 0; key < 2; ++key)
                node->Get(i)->FCurveGet()->KeySet(key, KTime(key * kSecond), float(40 + 20 * i),
                                                  eInterpolationCubic, eTangentUser);
        }
        node->SetRotationOrder(order);
        node->SetUseQuaternion(true);
        EXPECT_EQ(Shown(*node, kSecond / 3), (KValues{40, 60, 80})) << order;
    }
}

TEST(CurveNodeEvaluation, KeepsPlacesAndRoom)
{
    KNode node(FCurveNodeCreateFromDataType(KDataTypeMatrix::DataType, "M"));
    EXPECT_EQ(node->GetValueCount(), 16);
    node->Get(2)->CreateFCurve();
    node->Get(2)->FCurveGet()->SetValue(5);
    node->CreateLayerAt(1);
    // Filled with 9 to show which places are written. Channel 2 has a curve and gives 5, while
    // channel 1 has none and leaves the 9.
    KValues values(16, 9);
    EXPECT_EQ(node->GeneralEvaluate(values.data(), 0, nullptr, true), values.data() + 16);
    EXPECT_EQ(values[2], 5);
    EXPECT_EQ(values[1], 9);
    // A single channel without a curve takes up no room and returns the pointer as it came, unlike
    // the matrix, where it keeps its place.
    EXPECT_EQ(node->Get(0)->Evaluate(values.data(), 0), values.data());

    // What has not just the channels of a rotation is none, whatever a file calls it.
    for (int type : {KFCurveNode::eLayerEuler, KFCurveNode::eLayerQuaternion}) {
        // Four vectors with three numbers each make twelve values, where a rotation would have
        // three or four channels of one number. Both rotation types must then treat them as plain
        // values.
        KNode odd(KFCurveNodeCreate("Odd", nullptr, type, 0));
        for (int i = 0; i < 4; ++i)
            odd->Add(Make(KDataTypeVector::DataType, {1, 2, 3}).release());
        odd->CreateLayerAt(1);
        KValues proposed(12, 7);
        EXPECT_EQ(odd->CandidateSet(0, proposed.data()), proposed.data() + 12);
        EXPECT_EQ(Shown(*odd), proposed);
    }
}

// ---- Candidates

TEST(CurveNodeCandidates, SolveForALayer)
{
    struct
    {
        KDataType* type;
        int layerType;
        // The first three are the values of layers 0, 1 and 2, and the last is what all layers
        // together shall show. For translation in layer 1 that takes 7 - 1 - 2 = 4 for X and
        // likewise 4 for Y and Z; for scaling it takes 7 / (1 * 2) = 3.5 for X.
        KValues base, first, second, proposed;
    } const cases[] = {{KDataTypeLclTranslation::DataType,
                        KFCurveNode::eLayerAdditive,
                        {1, 2, 3},
                        {1, 1, 1},
                        {2, 2, 2},
                        {7, 8, 9}},
                       {KDataTypeLclScaling::DataType,
                        KFCurveNode::eLayerMultiplicative,
                        {1, 2, 3},
                        {3, 3, 3},
                        {2, 2, 2},
                        {7, 8, 9}},
                       {KDataTypeLclRotation::DataType,
                        KFCurveNode::eLayerEuler,
                        {10, 20, 30},
                        {5, -40, 0},
                        {0, 15, 60},
                        {70, 8, 9}},
                       {KDataTypeLclRotation::DataType,
                        KFCurveNode::eLayerQuaternion,
                        {0, 0, 0.6, 0.8},
                        {0.6, 0, 0, 0.8},
                        {0, 0.6, 0, 0.8},
                        {70, 8, 9}}};
    for (const auto& [type, layerType, base, first, second, proposed] : cases) {
        // Layer 3 isn't made beforehand, so a candidate for it has to bring the layer with it.
        for (int layerId = 0; layerId < 4; ++layerId) {
            KNode node = Make(type);
            node->SetLayerType(layerType, nullptr);
            node->CreateLayerAt(1);
            node->CreateLayerAt(2);
            const KValues* values[] = {&base, &first, &second};
            for (int i = 0; i < 3; ++i) {
                KFCurveNode* layer = node->LayerGet(i);
                layer->SetValue(values[i]->data());
                // Gives the curves a key at 0 with the value they have. Without keys a candidate
                // would show at once, and the comparison with the state before would fail.
                for (int channel = 0; channel < layer->GetCount(); ++channel)
                    layer->Get(channel)->FCurveGet()->KeyAppendFast(
                        0, layer->Get(channel)->FCurveGet()->GetValue());
            }
            KValues before = Shown(*node);
            // Three angles are proposed also where the layer has four quaternion channels.
            node->CandidateSet(kSecond, proposed.data(), layerId);
            EXPECT_EQ(Shown(*node, kSecond, true), proposed);
            EXPECT_EQ(Shown(*node, kSecond), before);
            // Room for four numbers. Where a layer has three, the fourth stays 0 in both vectors
            // and compares equal.
            KValues ofLayer(4), keyed(4);
            KTime time;
            EXPECT_TRUE(node->CandidateGetSpecificLayer(ofLayer.data(), time, layerId));
            EXPECT_EQ(time, kSecond);
            EXPECT_TRUE(node->CandidateKey(nullptr, layerId));
            // Asks the layer alone, without the base, for what the new key holds. The small
            // tolerance allows for values kept as floats.
            node->LayerGet(layerId)->Evaluate(keyed.data(), kSecond);
            EXPECT_THAT(keyed, testing::Pointwise(testing::DoubleNear(1e-4), ofLayer));
            EXPECT_FALSE(node->IsCandidate());
            EXPECT_EQ(Shown(*node, kSecond), proposed)
                << type->GetName() << layerType << " in layer " << layerId;
            EXPECT_EQ(node->LayerGet(layerId)->Get(0)->FCurveGet()->Locate(kSecond).mExact, true);
        }
    }
}

TEST(CurveNodeCandidates, BecomeKeysInAllChannelsOfATree)
{
    KNode node = MakeTransform();
    const KValues first = {1, 2, 3, 4, 5, 6, 7, 8, 9}, proposed = {9, 8, 7, 6, 5, 4, 3, 2, 1};
    // The flag lets angles run on without a jump. It must not apply here, though the node has
    // three children like a rotation. All nine numbers are used up.
    EXPECT_EQ(node->KeyAppend(0, first.data(), true), first.data() + 9) << "three channels, but no angles";
    node->CandidateSet(kSecond, proposed.data());
    node->CandidateKey();
    // The first key stays as it was; the candidate only became a second one.
    EXPECT_EQ(Shown(*node), first);
    EXPECT_EQ(Shown(*node, kSecond), proposed);
}

TEST(CurveNodeCandidates, ShowAtOnceWithoutKeys)
{
    KNode node = Make(KDataTypeLclTranslation::DataType, {1, 2, 3});
    const double proposed[] = {4, 5, 6};
    EXPECT_EQ(node->CandidateSet(kSecond, proposed), proposed + 3);
    // Asked for at time 0 and without the candidate flag: with no keys on the curves, the proposed
    // values count everywhere.
    EXPECT_EQ(Shown(*node), (KValues{4, 5, 6}));

    KFCurveNodeCandidateState state;
    node->GetCandidateState(state);
    node->CandidateClear();
    node->CreateLayerAt(2);
    // The returned pointer hasn't moved, which means that no number was taken.
    EXPECT_EQ(node->LayerGet(2)->CandidateSet(0, proposed), proposed); // only a base node takes them
    node->SetCandidateState(state, true);
    // Layer 2 was made after the state had been stored, and restoring with true removes it.
    EXPECT_EQ(LayerIds(*node), "0 ");
    EXPECT_TRUE(node->IsCandidate());

    // Neutral keys are those that change nothing.
    KNode scaling = Make(KDataTypeLclScaling::DataType, {1, 2, 3});
    scaling->CandidateKey(nullptr, 2, nullptr, true, eInterpolationCubic, eTangentUser, 0, true, kSecond);
    // For a multiplicative layer 1 is the neutral value, so the base is shown unchanged through
    // the new layer.
    EXPECT_EQ(scaling->LayerGet(2)->Get(1)->FCurveGet()->KeyGetValue(0), 1);
    EXPECT_EQ(Shown(*scaling), (KValues{1, 2, 3}));
}

// ---- Keys

TEST(CurveNodeKeys, AreFoundOnAllCurves)
{
    KNode node = Make(KDataTypeLclTranslation::DataType);
    int curves, keys, fewest, most;
    KTime time = 5, start, stop;
    // Without keys the time asked about comes back, and there is neither a first key nor an
    // interval.
    EXPECT_EQ(node->GetPrevKeyTime(5), 5);
    EXPECT_EQ(node->GetFirstKeyTime(), KTIME_MINUS_INFINITY);
    EXPECT_FALSE(node->GetAnimationInterval(start, stop));

    const double values[] = {10, 20, 30};
    EXPECT_EQ(node->KeyAdd(kSecond, values), values + 3);
    // Y alone gets a second key. The base then has four keys on three curves, and the layer adds
    // three more at 9 seconds.
    node->Get(1)->FCurveGet()->KeyAdd(3 * kSecond);
    node->CreateLayerAt(1);
    node->LayerGet(1)->KeyAdd(9 * kSecond, values);
    node->KeyGetCount(curves, keys, fewest, most);
    EXPECT_EQ((std::vector{curves, keys, fewest, most}), (std::vector{3, 4, 1, 2}));
    EXPECT_EQ(node->KeyGetCount(true), 7);
    // Y has two keys in the base and one in the layer.
    EXPECT_EQ(node->KeyGetCountOnChild(1), 3);
    EXPECT_TRUE(node->GetAnimationInterval(start, stop));
    // The interval begins at 0 though the first key comes at 1 second. Its end is taken from the
    // layer.
    EXPECT_EQ(start, 0);
    EXPECT_EQ(stop, 9 * kSecond);
    EXPECT_EQ(node->GetNextKeyTime(kSecond), 3 * kSecond);
    EXPECT_EQ(node->GetPrevKeyTime(3 * kSecond), kSecond);
    const bool onlyX[] = {true, false, false};
    // X has no later key in the base, so the given time comes back. The layer's key at 9 seconds
    // isn't considered.
    EXPECT_EQ(node->GetNextKeyTime(kSecond, onlyX), kSecond);

    // The answer is 2 when all three curves have a key there, 1 when some have, and 0 for none.
    // The key of Y at 3 seconds is found from 2.9 with a tolerance of 0.1, and the layer's keys at
    // 9 don't count.
    const std::tuple<double, double, int> cases[] = {{1, 0, 2},   {3, 0, 1},     {2, 0, 0},
                                                     {2.9, 0, 0}, {2.9, 0.1, 1}, {9, 0, 0}};
    for (auto [seconds, tolerance, found] : cases) {
        time = int64_t(seconds * double(kSecond));
        EXPECT_EQ(node->IsKey(time, nullptr, nullptr, tolerance), found) << seconds;
    }
    time = 3 * kSecond;
    EXPECT_TRUE(node->DeleteKey(time));
    // The first call removed Y's key, the only one at that time, so nothing is left to delete.
    EXPECT_FALSE(node->DeleteKey(time));
}

TEST(CurveNodeKeys, TurnOnWithoutAJump)
{
    KNode node = Make(KDataTypeLclRotation::DataType);
    const double first[] = {170, 0, 0}, second[] = {-170, 0, 0};
    node->KeyAppend(0, first);
    // From 170 the angle -170 would be a jump of 340 degrees back. With the flag it is stored as
    // -170 + 360 = 190.
    node->KeyAppend(kSecond, second, true);
    EXPECT_EQ(Shown(*node, kSecond), (KValues{190, 0, 0}));

    // The source's angles are those of a turn less.
    KNode source = Make(KDataTypeLclRotation::DataType);
    for (int i = 1; i < 4; ++i) {
        const double angles[] = {-170.0 + 10 * i, 0, 0};
        source->KeyAppend(i * kSecond, angles);
        node->KeyAppend((i + 1) * kSecond, std::vector<double>{190.0 + 10 * i, 0, 0}.data());
    }
    // The source has -160 at 1 second and -150 at 2, which a full turn more makes 200 and 210. At
    // 3 seconds the node keeps its own key of 210, outside the replaced span.
    node->Replace(source.get(), kSecond, 2 * kSecond, true);
    EXPECT_EQ(Shown(*node, kSecond), (KValues{200, 0, 0}));
    EXPECT_EQ(Shown(*node, 2 * kSecond), (KValues{210, 0, 0}));
    EXPECT_EQ(Shown(*node, 3 * kSecond), (KValues{210, 0, 0}));

    // The new angles may turn the other way about the middle axis.
    for (int order = 0; order < 12; order += 2) {
        KNode still = Make(KDataTypeLclRotation::DataType), turned = Make(KDataTypeLclRotation::DataType);
        KgeRVector angles(170, 170, 170);
        // The middle axis gets 10 and the outer ones 170, whichever axis is in the middle for this
        // order.
        angles[KgeRotationAxes(order)[1]] = 10;
        for (int i = 0; i < 3; ++i) {
            still->KeyAppend(i * kSecond, KValues(3).data());
            turned->KeyAppend(i * kSecond, &angles.x);
        }
        still->SetRotationOrder(order);
        still->Replace(turned.get(), kSecond, 2 * kSecond, true);
        KgeRMatrix shown, wanted;
        // Compared as matrices, since other angles may stand for the same turn: with 10 about the
        // middle of three different axes, 170, 10, 170 equals -10, 170, -10.
        KQZRotationOrder(order).V2M(shown, KgeRVector(Shown(*still, kSecond).data()));
        KQZRotationOrder(order).V2M(wanted, angles);
        EXPECT_EQ(KgeMatrixCompare(shown, wanted, 1e-6), 0) << order;
    }

    node->CopyFrom(source.get(), true);
    // With true the curves are moved and not copied, so the source is left without any. The nine
    // keys are three on each channel.
    EXPECT_EQ(source->Get(0)->FCurveGet(), nullptr);
    EXPECT_EQ(node->KeyGetCount(), 9);
}

// ---- Changes

TEST(CurveNodeEvents, ReachCallbacksFromTheLast)
{
    std::string heard;
    // Writes its letter and the type of the event, so that one string shows both the order of the
    // listeners and what they were told.
    struct KListener
    {
        std::string* heard;
        char name;
        static void Listen(KFCurveNode*, KFCurveNodeEvent* event, void* data)
        {
            auto* self = static_cast<KListener*>(data);
            *self->heard += self->name + std::to_string(event->GetType()) + " ";
        }
    } a{&heard, 'a'}, b{&heard, 'b'};
    {
        // The node ends with this block, before the string is compared, so what it tells at its
        // end counts too. The listeners are declared outside and outlive it.
        KNode node(KFCurveNodeCreate("X", nullptr, 0, 0));
        node->CreateFCurve();
        EXPECT_EQ(node->GetNodeUpdateId(), 0);
        node->CallbackRegister(KListener::Listen, &a);
        node->CallbackRegister(KListener::Listen, &b);
        node->SetVisibility(true);
        // Changes are held back from here on and reach the listeners as one event, of type 5, when
        // callbacks are enabled again.
        node->CallbackEnable(false);
        node->SetVisibility(false);
        node->FCurveReplace(new KFCurve);
        node->CallbackEnable(true);
        // Two changes of visibility and one new curve. The count goes on while callbacks are off.
        EXPECT_EQ(node->GetNodeUpdateId(), 3);
        node->LayerCopyFromRecursive(KNode(node->Copy()).get(), false); // changes nothing
        node->UserLockAdd();
        // The user lock stops the change when the call respects locks, and doesn't when it is told
        // to ignore them.
        EXPECT_FALSE(node->SetPreExtrapolation(2, true));
        EXPECT_TRUE(node->SetPreExtrapolation(2, false));
    }
    EXPECT_EQ(heard, "b1 a1 a5 b5 b2 a2 ");
}

// ---- Files

TEST(CurveNodeRecords, KeepTreesLayersAndWarps)
{
    KSet warps;
    KNode warp(KFCurveNodeCreate("Warp", KDataTypeTimeWarp::DataType, 0, 0));
    warp->IncReferenceCount();
    warps.Add(7, reinterpret_cast<uint64_t>(warp.get()));
    KNode unused(warp->Clone(false));
    unused->IncReferenceCount();
    // An entry under 0 that no channel may end up with: the rotation has no warp and must come
    // back without one.
    warps.Add(0, reinterpret_cast<uint64_t>(unused.get()));
    KFCurve_SetTWSet(&warps);

    for (bool isBinary : {false, true}) {
        for (bool shortNames : {false, true}) {
            KNode node = MakeTransform();
            const double values[] = {1, 2, 3};
            KFCurveNode* translation = node->Get(0);
            translation->KeyAdd(kSecond, values);
            // Layer 2 gets no keys and still has to be in the record, as the ids are compared
            // below.
            translation->CreateLayerAt(2);
            translation->CreateLayerAt(5);
            translation->LayerGet(5)->KeyAdd(0, values);
            translation->TimeWarpSet(warp.get());
            node->SetTimeWarpName("Mine");
            KMemoryFieldFile file(isBinary, [&](KNyx& file) { node->NyxStore(&file, false, shortNames); });

            // First the record fills a tree that exists already, then the same record is read once
            // more to make a tree from nothing.
            KNode filled = MakeTransform();
            EXPECT_TRUE(filled->NyxRetrieve(&file));
            EXPECT_STREQ(filled->GetTimeWarpName(), "Mine");
            EXPECT_EQ(Names(*filled), Names(*node));
            EXPECT_EQ(LayerIds(*filled->Get(0)), "0 2 5 ");
            EXPECT_EQ(filled->Get(0)->TimeWarpGet(), warp.get());
            EXPECT_EQ(filled->Get(1)->TimeWarpGet(), nullptr);
            EXPECT_EQ(filled->Get(0)->LayerGet(5)->Get(1)->FCurveGet()->KeyGetValue(0), 2);
            EXPECT_EQ(filled->Get(0)->LayerGet(5)->Get(1)->ObjectLayerGet(), filled->Get(0)->Get(1));

            file.FieldReadResetPosition();
            KNode made(KFCurveNodeCreate(&file, false, false));
            // The types of the layers aren't set by the test, so they must come from the record or
            // the names in it.
            EXPECT_EQ(made->Get(1)->GetLayerType(), KFCurveNode::eLayerEuler);
            EXPECT_EQ(made->Get(2)->GetLayerType(), KFCurveNode::eLayerMultiplicative);
            // Three keys of the translation and three of its layer 5.
            EXPECT_EQ(made->KeyGetCount(true), 6);
            // The one record is used up, so there is no further node to make.
            EXPECT_EQ(KFCurveNodeCreate(&file, false, false), nullptr);
        }
    }
    // The set is local to this test, and the global pointer must not outlast it.
    KFCurve_SetTWSet(nullptr);
}

TEST(CurveNodeRecords, EndSomewhereDown)
{
    std::string text;
    // Opens 5000 records inside each other, layers and channels by turns, and closes them all
    // afterwards. A reader that followed them down to the last would need as many nested calls.
    for (int i = 0; i < 5000; ++i)
        text += i % 2 ? "Channel: \"X\" {" : "LayerChannel: \"X\" {LayerID: 1\n";
    text += std::string(5000, '}');
    KNyx file;
    KNyxImpl& state = KNyxImpl::Of(file);
    // The state of the file is put together by hand, because this text doesn't come from a writer.
    state.mStream = std::make_unique<KChainedFile>();
    state.mStream->Open(text.data(), text.size(), false);
    state.mMainList = std::make_unique<KNyxFieldList>(*state.mStream, 0, long(text.size()), false, false);
    state.mMainList->Parse();
    state.mBlock = state.mMainList.get();

    KNode node(KFCurveNodeCreate("Root", nullptr, 0, 0));
    ASSERT_NE(KFCurveNodeLayerCreate(&file, node.get(), false), nullptr);
    int depth = 0;
    // Goes to the layer where there is one and else to the first child, the same path that the
    // text takes.
    for (KFCurveNode* next = node.get(); next; next = next->LayerGet() ? next->LayerGet() : next->Get(0))
        ++depth;
    EXPECT_LT(depth, 250);
}

TEST(CurveNodeRecords, SkipWhatDoesNotFit)
{
    KMemoryFieldFile file(false, [](KNyx& file) {
        auto write = [&](const char* name, double value) {
            file.FieldWriteObjectBegin("Channel", name);
            file.FieldWriteD("Default", value);
            file.FieldWriteObjectEnd();
        };
        // So many channels that fit nothing must be passed over within one call, which then
        // returns the first one that fits.
        for (int i = 0; i < 20'000; ++i)
            write("Unknown", 1);
        // Must find "Lcl Translation" despite the blanks and the addition in parentheses.
        write("Lcl Translation  (World)", 5);
        write("Last", 1);
    });
    KNode node(KFCurveNodeCreate("Root", nullptr, 0, 0));
    KFCurveNode* translation = node->FindOrCreate("Lcl Translation", false);
    EXPECT_EQ(KFCurveNodeCreate(&file, node.get(), false, false, false), translation);
    EXPECT_EQ(translation->FCurveGet()->GetValue(), 5);
    // What is left is "Last", which has no counterpart in the tree, and none is made for it.
    EXPECT_EQ(KFCurveNodeCreate(&file, node.get(), false, false, false), nullptr);
}
