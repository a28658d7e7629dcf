/*
 * Checks that plotting, merging, refining and baking layered animation curves give the expected
 * motion. The tests build small curve nodes with keys in one or more layers, keep a copy or
 * samples where the operation will overwrite the node, run it, and compare the outcome frame by
 * frame or key by key. Rotations are compared as matrices, because different angles can describe
 * one orientation. Further checks pin key counts, key times and the inputs for which a plot has to
 * leave the node alone.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_plot.h"

#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr KTime kSecond = KTime::kTicksPerSecond;
constexpr KTime kFrame = kSecond / 30;
// A quarter of a frame, so a key placed one step after a frame lies between the times that
// ExpectSameAtFrames looks at.
constexpr KTime kStep = kSecond / 120;

using KNode = std::unique_ptr<KFCurveNode>;
using KValues = std::vector<double>;
using KKeys = std::vector<std::pair<KTime, float>>;

// Adds the channels before the curves are created. With no channels the node's own curve carries
// the keys, which is what GetKeys reads.
KNode Make(int type, int channelCount = 0)
{
    KNode node(KFCurveNodeCreate("node", nullptr, type, 0));
    for (int i = 0; i < channelCount; ++i)
        node->Add(KFCurveNodeCreate("channel", nullptr, 0, 0));
    node->CreateFCurve();
    return node;
}

/// Gives a layer keys at 0 and at one second.
void Move(KFCurveNode& node, int layerId, const KValues& from, const KValues& to)
{
    // KeyAppend gets a bare pointer without a length, so both lists need a value for each channel
    // of the node.
    node.GetCorrectLayer(layerId, true)->KeyAppend(0, from.data());
    node.GetCorrectLayer(layerId, true)->KeyAppend(kSecond, to.data());
}

void SetKeys(KFCurveNode& node, int layerId, const KKeys& keys, unsigned interpolation, unsigned mode = 0)
{
    KFCurve& curve = *node.GetCorrectLayer(layerId, true)->FCurveGet();
    // Each key goes in at the index behind the last one, so the list has to be in ascending time,
    // also when a curve is filled by several calls.
    for (auto [time, value] : keys)
        curve.KeySet(curve.KeyGetCount(), time, value, interpolation, mode);
}

KKeys GetKeys(const KFCurveNode& node)
{
    KKeys keys;
    for (int i = 0; i < node.FCurveGet()->KeyGetCount(); ++i)
        keys.emplace_back(node.FCurveGet()->KeyGetTime(i), node.FCurveGet()->KeyGetValue(i));
    return keys;
}

/// Rotations by their matrices.
KValues Show(KFCurveNode& node, KTime time, int order)
{
    KValues values(20);
    node.GeneralEvaluate(values.data(), time);
    if (node.GetLayerType() != KFCurveNode::eLayerEuler &&
        node.GetLayerType() != KFCurveNode::eLayerQuaternion)
        return values;
    KgeRMatrix m;
    KQZRotationOrder(order).V2M(m, values.data());
    // Two axes of the matrix are enough, since the third is their cross product. Comparing these
    // six numbers lets angles such as 0 and 360 count as equal.
    return {m[0], m[1], m[2], m[4], m[5], m[6]};
}

// Both nodes have to be rotations or both not, because the length of the first list (6 or 20) also
// bounds the reads from the second. A failed ASSERT_NEAR leaves only this helper; the calling test
// goes on.
void ExpectSameAtFrames(KFCurveNode& a, KFCurveNode& b, int order = 0, double tolerance = 1e-4)
{
    for (int frame = 0; frame <= 30; ++frame) {
        const KValues x = Show(a, kFrame * frame, order), y = Show(b, kFrame * frame, order);
        for (size_t i = 0; i < x.size(); ++i)
            ASSERT_NEAR(x[i], y[i], tolerance) << "type " << a.GetLayerType() << ", frame " << frame;
    }
}

/// A node of each kind, with the layers 0, 2 and 4.
std::vector<KNode> MakeLayered()
{
    const std::pair<int, int> kinds[] = {{0, 0}, {1, 16}, {2, 3}, {3, 3}, {4, 4}};
    std::vector<KNode> nodes;
    for (auto [type, count] : kinds) {
        // The reference is to the node itself, not to its pointer in the vector, so it stays valid
        // when the vector grows.
        KFCurveNode& node = *nodes.emplace_back(Make(type, count));
        node.SetRotationOrder(type == 2 ? 8 : 0);
        for (int id : {0, 2, 4}) {
            KValues from(16), to(16);
            for (size_t i = 0; i < 16; ++i) {
                // Sine and cosine lie within -1 and 1, so the values stay between 0.5 and 2.5, or
                // between 25 and 125 for type 2. Layer 0 starts channel 0 at 1.5 and ends it at
                // 2.5, before the factor.
                from[i] = (type == 2 ? 50 : 1) * (1.5 + std::sin(double(i) + id));
                to[i] = (type == 2 ? 50 : 1) * (1.5 + std::cos(double(i) * id));
            }
            if (type == 4) {
                // Four arbitrary numbers are no unit quaternion, so the first four values are
                // replaced by ones made from angles. Layer 2 goes from (20, 20, 30) to (40, 10,
                // 60).
                KgeEulerXYZToQuaternion(from.data(), KgeRVector(10 * id, 20, 30));
                KgeEulerXYZToQuaternion(to.data(), KgeRVector(40, 5 * id, 60));
            }
            Move(node, id, from, to);
        }
    }
    return nodes;
}

} // namespace

TEST(CurvePlot, ShowsTheTotalInOneLayer)
{
    for (KNode& node : MakeLayered()) {
        // Both copies have to be taken before the first plot, which replaces the curves of the
        // node and removes its layers.
        const KNode before(node->Copy()), reset(node->Copy());
        KArrayTemplate<int> ids;
        for (int id : {0, 1, 2, 4})
            ids.Add(id);
        KFCurve_PlotInLayers(node.get(), &ids, 0, ePlotReplacesCurves | ePlotRemovesLayers, 0, kSecond,
                             kFrame);
        EXPECT_EQ(node->LayerGet(), nullptr);
        // The plot sets one more key a period after the stop time.
        EXPECT_EQ(node->GetLastKeyTime(), kSecond + kFrame);
        ExpectSameAtFrames(*node, *before, node->GetRotationOrder());

        KFCurve_PlotInLayers(reset.get(), nullptr, 3, ePlotReplacesSpan | ePlotResetsLayers,
                             KTIME_MINUS_INFINITY, KTIME_PLUS_INFINITY, kFrame);
        // Here the total lands in layer 3, which MakeLayered gave no keys, and the layer has to
        // remain.
        ASSERT_NE(reset->LayerGet(3), nullptr);
        ExpectSameAtFrames(*reset, *before, node->GetRotationOrder());
    }
}

TEST(CurvePlot, SolvesALayerSoThatTheTotalIsTheSource)
{
    for (KNode& node : MakeLayered()) {
        // The motion of layer 4 alone becomes the goal. Layer 2 has to make up for what the other
        // layers add to it.
        const KNode source(node->LayerGet(4)->CloneTemplate(false, true, false, 0));
        // Turning a quaternion back takes one of the length 1.
        const double tolerance = node->GetLayerType() == KFCurveNode::eLayerQuaternion ? 1e-3 : 1e-4;
        KFCurve_PlotInLayers(node.get(), nullptr, 2, ePlotReplacesSpan, 0, kSecond, kFrame, nullptr,
                             source.get());
        ExpectSameAtFrames(*node, *source, node->GetRotationOrder(), tolerance);
    }

    KNode node = Make(1), source = Make(1), result = Make(1);
    // The layers hold the constants 1, 3 and 5, and the source holds 10. Only layer 4 is in the
    // list, so layer 2 is solved as 10 - 5 = 5; counting layer 0 as well would give 4.
    for (int id : {0, 2, 4})
        Move(*node, id, {1.0 + id}, {1.0 + id});
    Move(*source, 0, {10}, {10});
    KArrayTemplate<int> ids;
    ids.Add(4);
    KFCurve_PlotInLayers(node.get(), &ids, 2, ePlotReplacesCurves, 0, 0, kFrame, result.get(), source.get());
    EXPECT_EQ(GetKeys(*result), (KKeys{{0, 5}, {kFrame, 5}}));
    // The keys went to the separate result, so the node still has two keys in each of its three
    // layers.
    EXPECT_EQ(node->KeyGetCount(true), 6);
}

TEST(CurvePlot, ChangesNothingWithoutSamplesOrRoom)
{
    // In turn: a period of zero, a stop before the start, 3,000,000,000 samples, which is more
    // than a 32-bit int can count, and a layer that the node does not have.
    const struct
    {
        KTime start, stop, period;
        int layerId;
    } cases[] = {{0, kSecond, 0, 0},
                 {kSecond, 0, kFrame, 0},
                 {0, kSecond * 100'000'000, kFrame, 0},
                 {0, kSecond, kFrame, 7}};
    for (auto [start, stop, period, layerId] : cases) {
        KNode node = Make(1);
        Move(*node, 0, {1}, {2});
        KFCurve_PlotInLayers(node.get(), nullptr, layerId, ePlotReplacesCurves, start, stop, period);
        EXPECT_EQ(node->KeyGetCount(true), 2);
    }
}

TEST(CurvePlot, SmartPlotKeepsTheKeyTimesAndTheCorners)
{
    KNode node = Make(1), result = Make(1);
    // All these values are zero, so the layer adds key times but no motion. Two of the times lie
    // before the span that is plotted.
    SetKeys(*node, 0, {{KTime() - kSecond, 0}, {KTime() - kFrame, 0}, {0, 0}, {kStep, 0}, {kSecond, 0}},
            eInterpolationLinear);
    SetKeys(*node, 1, {{0, 0}, {kSecond / 2, 50}, {kSecond, 0}}, eInterpolationLinear);
    KSmartPlotOptions options;
    options.mUseSmartPlot = true;
    KFCurve_PlotInLayers(node.get(), nullptr, 0, 0, 0, kSecond, kFrame, result.get(), nullptr, true,
                         &options);
    // The key times inside the span are 0, one step, half a second and one second. The third is
    // the peak of the other layer, where the slope flips from 100 to -100 per second, hence the
    // broken tangent.
    ASSERT_EQ(result->KeyGetCount(), 4);
    EXPECT_EQ(result->FCurveGet()->KeyGetTangeantMode(2), eTangentUserBreak);
    ExpectSameAtFrames(*result, *node, 0, 0.01);

    options.mKeepAllSamples = true;
    KFCurve_PlotInLayers(node.get(), nullptr, 0, 0, 0, kSecond, kFrame, result.get(), nullptr, true,
                         &options);
    const KKeys keys = GetKeys(*result);
    // With all samples kept, the keys lie a step apart although the period is a frame, and they
    // run one step past the stop.
    EXPECT_EQ(keys.end()[-3].first, kSecond - kStep);
    EXPECT_EQ(keys.back().first, kSecond + kStep);
}

TEST(CurvePlot, SmartPlotGoesOnToTheEndOfItsSpan)
{
    KSmartPlotOptions options;
    options.mUseSmartPlot = true;
    auto expectSame = [&](KFCurveNode& node, KTime start, KTime stop) {
        // The wanted values are sampled first, because the plot overwrites the curves they come
        // from.
        std::vector<KValues> wanted;
        for (KTime time = start; time <= stop; time += kFrame)
            wanted.push_back(Show(node, time, 0));
        KFCurve_PlotInLayers(&node, nullptr, 0, ePlotReplacesCurves | ePlotResetsLayers, start, stop, kFrame,
                             nullptr, nullptr, true, &options);
        // The plotted keys already contain the effect of the time warp; left in place, it would
        // act a second time.
        node.TimeWarpSet(nullptr);
        for (size_t i = 0; i < wanted.size(); ++i)
            EXPECT_THAT(Show(node, start + kFrame * i, 0),
                        testing::Pointwise(testing::DoubleNear(0.3), wanted[i]))
                << i;
    };
    KNode rotation = Make(2, 3);
    Move(*rotation, 0, {0, 0, 0}, {0, 0, -90});
    // Only one of the three channels gets a key in layer 1, and it lies midway between the keys of
    // layer 0.
    rotation->GetCorrectLayer(1, true)->Get(0)->FCurveGet()->KeyAppendFast(kSecond / 2, 30);
    expectSame(*rotation, 0, kSecond);
    KNode between = Make(1, 1);
    Move(*between, 0, {0}, {50});
    // Neither end of this span falls on a key, so the values at both ends come from between the
    // keys.
    expectSame(*between, kFrame * 10, kFrame * 20);
    KNode slow = Make(1, 1);
    Move(*slow, 0, {0}, {50});
    KNode warp = Make(0);
    SetKeys(*warp, 0, {{0, 0}, {2 * kSecond, 1}}, eInterpolationLinear);
    slow->TimeWarpSet(warp.release());
    expectSame(*slow, 0, 2 * kSecond);
}

TEST(CurvePlot, SmartPlotKeepsTheShortestWay)
{
    KNode joint = Make(2, 3);
    // Set before the copy is taken, so that both nodes turn the same way between their two keys.
    joint->SetUseQuaternion(true);
    Move(*joint, 0, {60, -80, -70}, {0, -30, 70});
    const KNode before(joint->Copy());
    KSmartPlotOptions options;
    options.mUseSmartPlot = true;
    KFCurve_PlotInLayers(joint.get(), nullptr, 0, ePlotReplacesCurves, 0, kSecond, kFrame, nullptr, nullptr,
                         true, &options);
    ExpectSameAtFrames(*joint, *before, 0, 0.02);
}

TEST(CurvePlot, MergesSteps)
{
    const struct
    {
        unsigned baseMode, layerMode;
        KTime second;
        // Sums of both layers: 1 + 10 = 11 at 0 and 2 + 20 = 22 at one second. In the second case
        // the layer steps after 5 ticks, giving 1 + 20 = 21. In the last case only the layer shows
        // its next value right after a key, so 11 holds at 0 alone and 21 follows one step later.
        KKeys merged;
    } cases[] = {
        {0, 0, kSecond, {{0, 11}, {kSecond, 22}}},
        {0, 0, 5, {{0, 11}, {5, 21}, {kSecond, 22}}},
        {eConstantNext, eConstantNext, kSecond, {{0, 11}, {kSecond, 22}}},
        {0, eConstantNext, kSecond, {{0, 11}, {kStep, 21}, {kSecond, 22}, {kSecond + kStep, 22}}},
    };
    for (const auto& [baseMode, layerMode, second, merged] : cases) {
        KNode node = Make(1), result = Make(1);
        // A node without keys does not count as constant.
        EXPECT_FALSE(KFCURVE_IsAllSameInterpolation(node.get(), eInterpolationConstant, true));
        SetKeys(*node, 0, {{0, 1}, {kSecond, 2}}, eInterpolationConstant, baseMode);
        SetKeys(*node, 1, {{0, 10}, {second, 20}}, eInterpolationConstant, layerMode);
        KFCURVE_ConstantCurveMerge(result.get(), node.get(), 0, kSecond);
        EXPECT_EQ(GetKeys(*result), merged);
        ExpectSameAtFrames(*result, *node);
        EXPECT_EQ(GetKeys(*BakeChannel(*node, 0)), merged);
    }
}

TEST(CurvePlot, AddsKeysWhereACurveStrays)
{
    KNode target = Make(1, 2), reference = Make(1, 2);
    // One swing of the sine takes about 126 steps, while the target gets a key only every 120, so
    // its 21 keys miss nearly all of the motion that the 2401 reference keys describe.
    for (int i = 0; i <= 20 * 120; ++i) {
        const double values[] = {10 * std::sin(i / 20.0), 1};
        reference->KeyAppend(kStep * i, values);
        if (i % 120 == 0)
            target->KeyAppend(kStep * i, values);
    }
    KFCURVE_IncreaseFidelity(target.get(), reference.get(), 0.1, 2, true, kStep, 1, true);
    const KFCurve &curve = *target->Get(0)->FCurveGet(), &wanted = *reference->Get(0)->FCurveGet();
    // The second channel is constant and never strays, so equal counts show that keys are added to
    // both channels together.
    EXPECT_EQ(target->Get(1)->KeyGetCount(), curve.KeyGetCount());
    EXPECT_LT(curve.KeyGetCount(), 300);
    double error = 0;
    for (int i = 0; i < 600; ++i)
        error += std::abs(curve.Evaluate(kFrame * i) - wanted.Evaluate(kFrame * i));
    EXPECT_LT(error / 600, 0.5);
}

TEST(CurveBaking, ShowsWhatTheChannelShows)
{
    for (KNode& node : MakeLayered()) {
        const KNode baked = BakeChannel(*node, 4);
        EXPECT_FALSE(NeedsBaking(*baked));
        ExpectSameAtFrames(*baked, *node, 4);

        // The time warp of a node above counts as one of its own does.
        KFCurveNode* warp = Make(0).release();
        Move(*warp, 0, {1}, {0.25});
        // The copy has to be made before the node is released to the root, which leaves the
        // pointer empty.
        const KNode own(node->Copy()), root = Make(0, 1);
        own->TimeWarpSet(warp);
        root->TimeWarpSet(warp);
        root->Add(node.release());
        int count = 0;
        BakeInPlace(*root, 4, [&](KFCurveNode&) { ++count; });
        EXPECT_EQ(count, 2);
        EXPECT_FALSE(NeedsBaking(*root));
        // Index 1, because Make already gave the root a channel at index 0.
        ExpectSameAtFrames(*root->Get(1), *own, 4);
    }
}

TEST(CurveBaking, KeepsStepsBesideOtherMotion)
{
    for (const unsigned mode : {0u, unsigned(eConstantNext)}) {
        KNode node = Make(1);
        SetKeys(*node, 0, {{0, 1}, {kSecond, 2}}, eInterpolationLinear);
        SetKeys(*node, 1, {{0, 0}, {kSecond / 2, 90}, {kSecond, 0}}, eInterpolationConstant, mode);
        const KNode baked = BakeChannel(*node, 0);
        // These samples are closer together than kStep, so a step that came a whole kStep late
        // would show up as an error of 90.
        for (KTime time = 0; time <= kSecond; time += kSecond / 400)
            EXPECT_NEAR(Show(*baked, time, 0)[0], Show(*node, time, 0)[0], 0.01) << time.GetSecondDouble();
    }
}

TEST(CurveBaking, KeepsJumpsBesideOtherMotion)
{
    for (const int gap : {0, 1}) { // ticks between the two keys
        KNode node = Make(1);
        SetKeys(*node, 0, {{0, 1}, {kSecond, 2}}, eInterpolationLinear);
        // The sum jumps from about 1.5 to 91.5 within one tick at most, though the interpolation
        // is linear.
        SetKeys(*node, 1, {{0, 0}, {kSecond / 2 - gap, 0}, {kSecond / 2, 90}, {kSecond, 90}},
                eInterpolationLinear);
        const KNode baked = BakeChannel(*node, 0);
        for (KTime time = 0; time <= kSecond; time += kSecond / 400)
            EXPECT_NEAR(Show(*baked, time, 0)[0], Show(*node, time, 0)[0], 0.01) << time.GetSecondDouble();
    }
}

TEST(CurveBaking, KeepsTurnsAndEndsForKeysYearsApart)
{
    KNode node = Make(KFCurveNode::eLayerEuler, 3);
    Move(*node, 0, {0, 0, 720}, {0, 0, 1440});
    node->CreateLayerAt(1);
    // An added layer without a value or keys does not call for baking by itself.
    EXPECT_FALSE(NeedsBaking(*node));
    node->LayerGet()->SetValue(KValues{0, 0, 5}.data());
    // Compares the plain angle, 1440 + 5, since a matrix would look the same if whole turns were
    // lost.
    EXPECT_NEAR(BakeChannel(*node, 0)->Get(2)->FCurveGet()->Evaluate(kSecond), 1445, 1e-3);

    node = Make(1);
    SetKeys(*node, 1, {{0, 0}, {kSecond * 100'000'000, 1}}, eInterpolationLinear);
    // The number of keys is bounded: a key per frame would make 3,000,000,000, but about a million
    // are expected, or one every 100 seconds.
    EXPECT_NEAR(BakeChannel(*node, 0)->KeyGetCount(), 1'000'000, 2);
}
