/*
 * Runs the curve utilities, the filters and their SDK wrappers on small curves and compares the
 * outcome with known keys or with a copy taken beforehand. Fill builds a curve, Times and Values
 * read its keys back, and Distance compares the shapes of two curves. Transform supplies a node
 * with translation, rotation and scaling for filters that work on whole nodes. Since different
 * angles can describe the same rotation, such tests compare matrices instead of angles. Filters
 * change curves in place, so the copy or the poses to compare with must be taken before Apply.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_node.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"
#include "nyxfilesdk/animation/filters/curve_utilities.h"
#include "nyxfilesdk/animation/filters/filter_objects.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/math/rotation_order.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

using namespace nyxsdk_cm_infra;

namespace
{

using Numbers = std::vector<double>;
constexpr int64_t kSecond = KTime::kTicksPerSecond;

// Rounds to the nearest tick, since a product such as 0.6 * kSecond may fall just below a whole
// tick and would lose it if cut off.
KTime At(double seconds) { return int64_t(std::llround(seconds * kSecond)); }

/// The keys are a step apart. Those of the user have the slope 3.
KFCurve& Fill(KFCurve& curve, const Numbers& values, unsigned mode = eTangentAuto,
              unsigned interpolation = eInterpolationCubic, double start = 0, double step = 1)
{
    curve.KeyClear();
    // Tests for a bit, so a combined mode that contains eTangentUser gets the slope too.
    const float slope = mode & eTangentUser ? 3 : 0;
    for (int i = 0; i < int(values.size()); ++i)
        curve.KeySet(i, At(start + i * step), float(values[i]), interpolation, mode, slope, slope);
    return curve;
}

Numbers Times(const KFCurve& curve)
{
    Numbers times;
    // Rounded to milliseconds so that lists can be written in plain decimals. A key that is a few
    // ticks off is not noticed here, and tests that care compare the ticks themselves.
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        times.push_back(std::round(curve.KeyGetTime(i).GetSecondDouble() * 1000) / 1000);
    return times;
}

Numbers Values(const KFCurve& curve)
{
    Numbers values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    return values;
}

Numbers Random(int count, double size, unsigned seed)
{
    // The generator gives the same sequence for a seed everywhere, so a failure can be repeated.
    // The values spread evenly from -size to size.
    std::mt19937 random(seed);
    Numbers values(count);
    for (double& value : values)
        value = (random() / double(random.max()) * 2 - 1) * size;
    return values;
}

double Distance(const KFCurve& a, const KFCurve& b, double from, double to, double step = 0.05)
{
    double largest = 0;
    // Looks only at the sampled times. A step of 1 from 0 meets just the whole seconds, where Fill
    // puts its keys by default. If from lies beyond to, the result is 0.
    for (double time = from; time <= to; time += step)
        largest = std::max<double>(largest, std::abs(a.Evaluate(At(time)) - b.Evaluate(At(time))));
    return largest;
}

/// A transform with nine curves.
struct Transform
{
    Transform()
    {
        for (int i = 0; i < 9; ++i) {
            KFCurveNode* part = mNode.FindOrCreate(std::array{"T", "R", "S"}[i / 3], false);
            // Curves 0 to 2 are the translation, 3 to 5 the rotation and 6 to 8 the scaling, each
            // in the order X, Y, Z. For example, i = 5 gives R and Z.
            mCurves[i] = part->FindOrCreate(std::array{"X", "Y", "Z"}[i % 3], true)->FCurveGet();
            // Without keys a curve yields this value: 1 for the scaling and 0 for the rest, so an
            // unfilled transform is the identity.
            mCurves[i]->SetValue(i >= 6);
        }
        // R was created second, so it is child 1.
        mRotation = mNode.Get(1);
        mRotation->SetLayerType(KFCurveNode::eLayerEuler, mRotation);
    }
    KgeRVector Get(int part, KTime time) const
    {
        KFCurve* const* curves = mCurves + 3 * part;
        return {curves[0]->Evaluate(time), curves[1]->Evaluate(time), curves[2]->Evaluate(time)};
    }
    // Evaluates each angle by itself and combines them in the given order, whatever order the node
    // has.
    KgeRMatrix GetRotation(KTime time, int order) const
    {
        KgeRMatrix rotation;
        KQZRotationOrder(order).V2M(rotation, Get(1, time));
        return rotation;
    }

    KFCurveNode mNode{"Transform", "", nullptr, 0, 0};
    // This and the curve pointers lead into mNode, and mAngles into mCurves, so a copied Transform
    // would still point at the first one.
    KFCurveNode* mRotation;
    KFCurve* mCurves[9];
    KFCurve** mAngles = mCurves + 3;
};

} // namespace

TEST(CurveUtilities, CompareAndSurvey)
{
    KFCurve a, b;
    unsigned bits;
    EXPECT_FALSE(KFCurveUtils::GetGlobalTangeant(bits, a));
    EXPECT_STREQ(KFCurveUtils::GetLastErrorString(), "KFCurveFilter, No key to be filtered.");
    b.CopyFrom(Fill(a, {1, 2, 3}, eTangentUser));
    EXPECT_TRUE(KFCurveUtils::CompareCurve(&a, &b));
    // A difference in one slope is enough, even with equal times and values.
    b.KeySetRightDerivative(1, 4);
    EXPECT_FALSE(KFCurveUtils::CompareCurve(&a, &b));

    a.KeySetInterpolation(0, eInterpolationConstant);
    EXPECT_TRUE(KFCurveUtils::GetGlobalInterpolation(bits, a));
    EXPECT_EQ(bits, eInterpolationConstant | eInterpolationCubic);
    // The error of the failed call on the empty curve is still there, although a call has
    // succeeded since.
    EXPECT_EQ(KFCurveUtils::GetLastErrorID(), 1);
    // Filled with nines to show that every slot is written, also those that count no key.
    std::vector<int> counts(7, 9);
    KFCurveUtils::GetInterpolationAndTangeantCount(a, counts.data());
    EXPECT_EQ(counts, (std::vector{1, 0, 0, 0, 2, 0, 0}));
    // The offset leads from the given time to the nearest end of the curve: from -2 up to the
    // first key at 0, and below from 5 back to the last key at 2.
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetBefore(a, At(-2)), At(2));
    EXPECT_EQ(KFCurveUtils::FindTimeOffsetAfter(a, At(5)), At(-3));
}

TEST(CurveUtilities, ConversionAndResamplingKeepTheShape)
{
    KFCurve source, target;
    Fill(source, {0, 5, -2, 7});
    KFCurveUtils::ConvertCurve(source, target, eInterpolationCubic, eTangentUser, At(0.5));
    EXPECT_EQ(target.KeyGetCount(), 4);
    EXPECT_LT(Distance(source, target, 0, 3), 1e-5);
    // Source and target are the same curve here. Three seconds in steps of 0.25 make 12 intervals
    // and so 13 keys.
    KFCurveUtils::Resample(target, target, 0, At(3), At(0.25));
    EXPECT_EQ(target.KeyGetCount(), 13);
    EXPECT_LT(Distance(source, target, 0, 3), 1e-5);
    // Straight lines can't follow a cubic, so keys are added between. The step of 0.6 starts again
    // at each old key, which gives 1.6 after 1 and not 1.8.
    KFCurveUtils::ConvertCurve(source, target, eInterpolationLinear, eTangentAuto, At(0.6));
    EXPECT_EQ(Times(target), (Numbers{0, 0.6, 1, 1.6, 2, 2.6, 3}));

    KFCurve mixed;
    Fill(mixed, {0, 10, 60}).KeySetTangeantMode(0, eTangentUserBreak);
    // A weighted tangent beside a tangent of another mode, in a single curve, must both survive
    // the conversion.
    mixed.KeySetRightTangeantWeight(1, 0.9f, false);
    KFCurveUtils::ConvertCurve(mixed, target, eInterpolationCubic, eTangentUserBreak, At(0.5));
    EXPECT_LT(Distance(mixed, target, 0, 2), 1e-5);

    // The step would go from 0.9 to 1.2, yet the stop at 1 gets a key of its own.
    KFCurveUtils::Resample(source, target, 0, At(1), At(0.3), eInterpolationLinear, 0, true);
    EXPECT_EQ(Times(target), (Numbers{0, 0.3, 0.6, 0.9, 1}));
    // The new keys lie on multiples of 0.5 and not on 1.05 plus a step. The keys outside the
    // range, at 0, 1 and 3, stay.
    KFCurveUtils::Resample(source, At(0.5), At(1.05), At(2.7), true);
    EXPECT_EQ(Times(source), (Numbers{0, 1, 1.5, 2, 2.5, 3}));
    // Over the whole curve the old keys inside give way to the new ones, but the end at 3 remains.
    KFCurveUtils::Resample(source, At(0.8));
    EXPECT_EQ(Times(source), (Numbers{0, 0.8, 1.6, 2.4, 3}));
}

TEST(CurveUtilities, MergeKeepsWhatIsLeftOfCutSegments)
{
    KFCurve a, b;
    Fill(a, {0, 5, -2, 7, 1}, eTangentUserBreak);
    a.KeySetLeftDerivative(1, -4);
    // The keys of b lie at 1, 1.75 and 2.5 and meet a in value at both ends. So the merged curve
    // has no jump there, and the shape of a can be checked right up to the seams.
    Fill(b, {5, 9, a.Evaluate(At(2.5))}, eTangentAuto, eInterpolationCubic, 1, 0.75);
    // The result goes into one of the inputs. Between 1 and 2.5 the keys of b replace key 2 of a.
    // The segment of a from 2 to 3 is cut at 2.5, and its remaining half must keep its slopes.
    KFCurveUtils::Merge(a, b, b);
    EXPECT_EQ(Times(b), (Numbers{0, 1, 1.75, 2.5, 3, 4}));
    EXPECT_LT(Distance(a, b, 0, 1), 1e-4);
    EXPECT_LT(Distance(a, b, 2.5, 4), 1e-4);
}

TEST(CurveFilters, ResampleOrRefuse)
{
    // clang-format off
    const struct { Numbers values; double step; KTime period, start; int error; Numbers times; } cases[] = {
        {{0, 1}, 1,   At(0.4), KTIME_MINUS_INFINITY, -1, {0, 0.4, 0.8, 1}},
        {{0, 1}, 1,   At(0.2), At(0.5),              -1, {0, 0.6, 0.8, 1}},
        {{0, 1}, 1,   0,       KTIME_MINUS_INFINITY,  0, {0, 1}},
        {{},     1,   At(0.2), KTIME_MINUS_INFINITY,  1, {}},
        {{0, 1}, 1e8, 1,       KTIME_MINUS_INFINITY,  1, {0, 1e8}},
    };
    // clang-format on
    for (const auto& row : cases) {
        KFCurve curve;
        KFCurveFilterResample filter;
        filter.SetPeriodTime(row.period);
        filter.SetStartTime(row.start);
        // New keys lie on multiples of the period. With a start of 0.5 and a period of 0.2 the
        // first one is at 0.6, and the key at 0 before the start stays.
        filter.SetKeysOnFrame(true);
        EXPECT_EQ(filter.Apply(Fill(curve, row.values, eTangentAuto, eInterpolationCubic, 0, row.step)),
                  row.error < 0);
        // An error of -1 stands for success. The refused cases are a period of zero, a curve
        // without keys and a number of keys far too large, and each leaves the curve as it was.
        EXPECT_EQ(filter.GetLastErrorID(), row.error);
        EXPECT_EQ(Times(curve), row.times);
    }
}

TEST(CurveFilters, JointsKeepTheShortestWay)
{
    constexpr int kZYX = 10;
    const std::pair<int, std::function<void(Transform&)>> cases[] = {{0,
                                                                      [](Transform& joint) {
                                                                          KFCurveFilterResample filter;
                                                                          filter.SetPeriodTime(At(0.1));
                                                                          filter.Apply(joint.mNode);
                                                                          KFCurveFilterKeyReducer reducer;
                                                                          reducer.SetPrecision(0.1);
                                                                          reducer.Apply(joint.mNode);
                                                                      }},
                                                                     {kZYX, [](Transform& joint) {
                                                                          KFCurveFilterMatrixConverter filter;
                                                                          filter.SetResamplingPeriod(At(0.1));
                                                                          filter.SetDestRotateOrder(kZYX);
                                                                          EXPECT_TRUE(
                                                                              filter.Apply(joint.mNode));
                                                                      }}};
    for (const auto& [order, edit] : cases) {
        Transform joint;
        Fill(*joint.mAngles[0], {0, 120, 30});
        Fill(*joint.mAngles[1], {10, 60});
        Fill(*joint.mAngles[2], {0, -90, -20});
        // The joint no longer moves along its single angle curves between keys, so filters must
        // sample the joint as a whole to keep its poses.
        joint.mRotation->SetUseQuaternion(true);
        auto getPoses = [&](int newOrder) {
            // The order must be set before evaluating, because the angles read below are turned
            // into a matrix in that same order.
            joint.mRotation->SetRotationOrder(newOrder);
            std::vector<KgeRMatrix> poses(21);
            for (int i = 0; i <= 20; ++i) {
                KgeRVector angles;
                joint.mRotation->GeneralEvaluate(&angles.x, At(i / 10.0));
                KQZRotationOrder(newOrder).V2M(poses[i], angles);
            }
            return poses;
        };
        // Must be taken before the edit, which changes the same joint. The 21 poses are 0.1
        // seconds apart, the period used by both edits.
        const std::vector<KgeRMatrix> before = getPoses(0);
        edit(joint);
        const std::vector<KgeRMatrix> after = getPoses(order);
        // The second case stores other angles for the new order, so only the rotations can be
        // compared.
        for (int i = 0; i <= 20; ++i)
            EXPECT_EQ(KgeMatrixCompare(after[i], before[i], 0.01), 0) << order << " " << i;
    }
}

TEST(CurveFilters, ScalingKeepsTheShape)
{
    KFCurve old;
    Fill(old, {0, 5, -2, 7, 1, 4}, eTangentUser);
    // Automatic and linear keys among those of the user, as each kind gets its slopes in another
    // way.
    old.KeySetTangeantMode(2, eTangentAuto);
    old.KeySetInterpolation(3, eInterpolationLinear);
    EXPECT_FALSE(KFCurveFilterScale().Apply(old));
    for (const auto& [valueScale, timeScale] : {std::pair(-1.0, 1.0), {3.0, 1.0}, {1.0, 4.0}, {-0.5, 0.25}}) {
        KFCurve curve;
        curve.CopyFrom(old);
        KFCurveFilterScale values;
        values.SetScale(valueScale);
        // Apply reports whether there was anything to do, so a scale of 1 gives false.
        EXPECT_EQ(values.Apply(curve), valueScale != 1);
        KFCurveFilterTimeShiftAndScale times;
        times.SetScale(timeScale);
        EXPECT_EQ(times.Apply(curve), timeScale != 1);
        // A time t of the old curve is found at t * timeScale, and its value is multiplied by
        // valueScale. With -0.5 and 0.25, the value at 4 seconds turns up at 1 second, halved and
        // negated. Times between keys show that the slopes were scaled as well.
        for (double time = 0; time < 5; time += 0.25)
            EXPECT_NEAR(curve.Evaluate(At(time * timeScale)), valueScale * old.Evaluate(At(time)), 1e-4)
                << valueScale << ' ' << timeScale << ' ' << time;
    }
}

TEST(CurveFilters, TimeShiftMovesLayersAndSaturates)
{
    Transform transform;
    KFCurve& base = Fill(*transform.mAngles[0], {1, 2, 3});
    KFCurveNode* layer = transform.mRotation->GetCorrectLayer(1, true);
    layer->CreateFCurve();
    KFCurve& above = Fill(*layer->Get(0)->FCurveGet(), {1});
    KFCurveFilterTimeShiftAndScale filter;
    // Without a shift and with a scale of 1 there is nothing to do.
    EXPECT_FALSE(filter.Apply(base));
    filter.SetShift(At(1));
    filter.SetScale(2);
    // The shift comes before the scale: the key at 1 goes to (1 + 1) * 2 = 4. Through the node the
    // filter also reaches the curve of the layer.
    filter.Apply(transform.mNode);
    EXPECT_EQ(Times(base), (Numbers{2, 4, 6}));
    EXPECT_EQ(Times(above), Numbers{2});
    // The times run into the limit of KTime and fall together, so only the first key is left.
    filter.SetScale(1e30);
    EXPECT_TRUE(filter.Apply(base));
    EXPECT_EQ(Values(base), Numbers{1});

    // Frames come to frames. A tick beside the last one, a clip that repeats begins anew.
    filter.SetShift(0);
    filter.SetScale(2);
    for (int frame = 1; frame < 100; ++frame) {
        base.KeySet(0, kSecond / 30 * frame, 0);
        filter.Apply(base);
        // Compares ticks, since Times would round a difference of one tick away.
        EXPECT_EQ(base.KeyGetTime(0), kSecond / 15 * frame);
    }
}

TEST(CurveFilters, KeySyncKeepsTheShapeOfCurves)
{
    const std::pair<unsigned, unsigned> kinds[] = {{eInterpolationCubic, eTangentAuto},
                                                   {eInterpolationCubic, eTangentUser},
                                                   {eInterpolationLinear, 0},
                                                   {eInterpolationConstant, 0}};
    KFCurve a, b, old;
    Fill(a, Random(80, 10, 1));
    std::mt19937 random(2);
    for (int i = 0; i < 80; ++i) {
        // The first 40 keys come in runs of ten of one kind, and the rest mix the kinds, so
        // segments with unlike neighbours occur as well.
        const auto [interpolation, mode] = kinds[i < 40 ? i / 10 : random() % 4];
        a.KeySet(i, At(i), a.KeyGetValue(i), interpolation, mode, mode == eTangentUser ? 2 : 0);
    }
    // With keys before and behind those of the other one
    Fill(b, Numbers(220, 0), eTangentAuto, eInterpolationCubic, -1.01, 0.37).KeySetTime(3, 1);
    old.CopyFrom(a);

    KFCurve* curves[] = {&a, &b};
    KFCurveFilterKeySync filter;
    // True means that the key times differ. After Apply the same question gives false.
    EXPECT_TRUE(filter.NeedApply(curves, 2));
    EXPECT_EQ(filter.GetLastErrorID(), 2);
    EXPECT_TRUE(filter.Apply(curves, 2));
    EXPECT_FALSE(filter.NeedApply(curves, 2));
    // The range goes beyond both curves, so keys added outside the old ends of a must not bend it
    // there either.
    EXPECT_LT(Distance(a, old, -2, 82), 1e-3);
}

TEST(CurveFilters, KeepJumps)
{
    const auto fill = [](KFCurve& curve, int gap) -> KFCurve& {
        Fill(curve, {0, 10, 50, 60}, 0, eInterpolationLinear);
        // The value jumps from 10 to 50 at one second. The times are set from front to back, so
        // each key stays between its neighbours.
        curve.KeySetTime(1, At(1) - gap);
        curve.KeySetTime(2, At(1));
        curve.KeySetTime(3, At(2));
        return curve;
    };
    // With 0 both keys share one time, and with 1 they are neighbouring ticks.
    for (const int gap : {0, 1}) { // ticks between the two keys
        KFCurve old, thinned, faster;
        fill(old, gap);
        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(0.1);
        EXPECT_TRUE(reducer.Apply(fill(thinned, gap)));
        EXPECT_LT(Distance(thinned, old, 0, 2), 1e-3);

        KFCurveFilterTimeShiftAndScale scale;
        // One tick becomes 4/7 of a tick, so rounding decides where the two keys end up. The times
        // checked below keep away from the jump itself.
        scale.SetScale(4.0 / 7);
        EXPECT_TRUE(scale.Apply(fill(faster, gap)));
        for (const double time : {0.9, 1.1, 1.5})
            EXPECT_NEAR(faster.Evaluate(At(time * 4 / 7)), old.Evaluate(At(time)), 1e-3) << gap << time;

        KFCurve eased, user;
        // The segment before the jump is now a curve, and its conversion must not smooth the step.
        fill(eased, gap).KeySetInterpolation(0, eInterpolationCubic);
        KFCurveUtils::ConvertCurve(eased, user, eInterpolationCubic, eTangentUser, At(1) / 100);
        EXPECT_LT(Distance(user, eased, 0, 2), 0.1);

        Transform transform;
        fill(*transform.mAngles[0], gap);
        Fill(*transform.mAngles[1], {0, 20, 40});
        // The filter works on all three angles together. The second one moves too, while the first
        // must still follow its old course within one degree.
        EXPECT_TRUE(KFCurveFilterGimbleKiller().Apply(*transform.mRotation));
        EXPECT_LT(Distance(*transform.mAngles[0], old, 0, 2), 1);
    }
}

TEST(KeyReducers, FlatStretchesLoseKeys)
{
    // clang-format off
    const struct { Numbers values; bool keepOne, keepEnds; Numbers times; } cases[] = {
        {{0, 0, 0, 5, 5, 5, 5, 5, 5, 0}, false, false, {1, 2, 3, 4, 7, 8, 9}},
        {{4, 4, 4, 4, NAN, 4, 4, 4, 4},  false, false, {2, 3, 4, 5, 6}},
        {{4, 4, 4.005, 4},               false, false, {}},
        {{4, 4, 4, 4},                   true,  false, {0}},
        {{4, 4, 4, 4},                   false, true,  {0, 3}},
    };
    // clang-format on
    for (const auto& row : cases) {
        KFCurve curve;
        KFCurveFilterConstantKeyReducer filter;
        filter.SetKeepOneKey(row.keepOne);
        filter.SetKeepFirstAndLastKeys(row.keepEnds);
        // Beside a change two keys of the flat stretch stay, because automatic slopes depend on
        // neighbouring keys. In the first row the fives from 3 to 8 therefore lose only 5 and 6. A
        // NAN counts as a change, but 4.005 beside 4 does not.
        EXPECT_TRUE(filter.Apply(Fill(curve, row.values)));
        EXPECT_EQ(Times(curve), row.times);
        // Holds even where no key is left, as the curve then keeps the value by itself.
        EXPECT_EQ(curve.Evaluate(0), row.values[0]);
    }

    Transform transform;
    Fill(*transform.mCurves[0], {0, 0.001, 0});
    Fill(*transform.mCurves[3], {0, 0.001, 0});
    Fill(*transform.mCurves[6], {1, 1, 1}, 0, eInterpolationConstant);
    // The same 0.001 counts as movement for a translation but not for a rotation, so only the
    // rotation loses its keys. The scaling with constant interpolation keeps all three.
    EXPECT_TRUE(KFCurveFilterConstantKeyReducer().Apply(transform.mNode));
    EXPECT_EQ(transform.mCurves[0]->KeyGetCount(), 3);
    EXPECT_EQ(transform.mCurves[3]->KeyGetCount(), 0);
    EXPECT_EQ(transform.mCurves[6]->KeyGetCount(), 3);
}

TEST(KeyReducers, FitStaysWithinThePrecision)
{
    Numbers wave;
    for (int i = 0; i < 200; ++i)
        wave.push_back(20 * std::sin(i * 0.1));
    for (unsigned interpolation : {eInterpolationCubic, eInterpolationLinear}) {
        for (auto [start, stop] : {std::pair{-5.0, 500.0}, {30.5, 150.5}}) {
            KFCurve curve, old;
            old.CopyFrom(Fill(curve, wave, eTangentAuto, interpolation));
            KFCurveFilterKeyReducer filter;
            filter.SetPrecision(0.1);
            filter.SetStartTime(At(start));
            filter.SetStopTime(At(stop));
            EXPECT_TRUE(filter.Apply(curve));
            // The narrow range leaves 31 keys before it and 49 behind it untouched. A limit of 140
            // thus still asks that fewer than 60 of the 120 inside remain.
            EXPECT_LT(curve.KeyGetCount(), start < 0 ? 100 : 140);
            // Sampled at the old keys, where the precision of 0.1 is promised. The little on top
            // allows for rounding.
            EXPECT_LE(Distance(curve, old, 0, 199, 1), 0.1001);
            // Behind the stop nothing may change. For the wide range this starts after 199 and
            // compares nothing.
            EXPECT_LT(Distance(curve, old, stop + 0.5, 199), 1e-4);
        }
    }
}

TEST(KeyReducers, FitKeepsTheChannelsOfANodeInStep)
{
    Transform transform;
    KFCurve old[3];
    for (int i = 0; i < 3; ++i) {
        Numbers wave;
        // The three waves have different speeds, so each channel alone would keep keys at other
        // times.
        for (int j = 0; j < 100; ++j)
            wave.push_back(20 * std::sin(j * 0.05 * (i + 1)));
        old[i].CopyFrom(Fill(*transform.mCurves[i], wave));
    }
    KFCurveFilterKeyReducer filter;
    filter.SetPrecision(0.1);
    filter.SetKeySync(true);
    EXPECT_TRUE(filter.Apply(*transform.mNode.Get(0)));
    // All channels share one set of times, which leaves more keys than a single curve needs but
    // still fewer than 70 of 100.
    EXPECT_LT(transform.mCurves[0]->KeyGetCount(), 70);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(Times(*transform.mCurves[i]), Times(*transform.mCurves[0]));
        EXPECT_LE(Distance(*transform.mCurves[i], old[i], 0, 99, 1), 0.1001);
    }
}

TEST(RotationFilters, UnrollGoesOnFromTheKeyBefore)
{
    // clang-format off
    const struct { Numbers given; double start, stop; Numbers unrolled; } cases[] = {
        {{350, 10, 30},    -1, 9, {-10, 10, 30}},
        {{0, 350, 10},      1, 9, {0, 350, 370}},
        {{0, 350, 340, 0}, -1, 1, {0, -10, -20, -360}},
        {{350},            -1, 9, {350}},
    };
    // clang-format on
    for (const auto& row : cases) {
        Transform transform;
        Fill(*transform.mAngles[0], row.given);
        // In the second row 10 follows 350 as 370, the nearest equal angle. In the third only the
        // first two keys are in range: 350 becomes -10, and the keys behind the stop move by the
        // same full turn, 340 to -20 and 0 to -360.
        KFCURVE_ApplyRotationFilter(transform.mRotation, At(row.start), At(row.stop));
        EXPECT_EQ(Values(*transform.mAngles[0]), row.unrolled);
    }
}

TEST(RotationFilters, UnrollPassesOverKeysThatTakeALongWay)
{
    // Near the gimbal lock the second key hardly turns, however far its angles move.
    for (bool testsPath : {false, true}) {
        Transform transform;
        Fill(*transform.mAngles[0], {0, 80, 100});
        Fill(*transform.mAngles[1], {85, 85, 85});
        Fill(*transform.mAngles[2], {0, 80, 100});
        KFCurveFilterUnroll unroll;
        // With the test the third key is measured against the first. The same rotation can be
        // written with 180 taken off, and 100 - 180 = -80 is nearer to 0 than 100 is. Without it
        // the key before counts, and 100 is near to 80.
        unroll.SetTestForPath(testsPath);
        ASSERT_TRUE(unroll.Apply(*transform.mRotation));
        EXPECT_EQ(Values(*transform.mAngles[0]), (Numbers{0, 80, testsPath ? -80.0 : 100.0}));
    }
}

TEST(RotationFilters, KeepTheRotationsInEveryOrder)
{
    for (int order = 0; order <= 12; ++order) {
        KFCurveFilterUnroll unroll;
        KFCurveFilterGimbleKiller killer;
        for (KFCurveFilter* filter : std::array<KFCurveFilter*, 2>{&unroll, &killer}) {
            Transform transform, old;
            for (int i = 0; i < 3; ++i)
                old.mAngles[i]->CopyFrom(Fill(*transform.mAngles[i], Random(10, 400, order * 3 + i)));
            // Must come before Apply, since the filter has to know the order to keep the rotation.
            transform.mRotation->SetRotationOrder(order);
            filter->SetStartTime(At(1.5));
            filter->SetStopTime(At(6.5));
            EXPECT_TRUE(filter->Apply(*transform.mRotation));
            // Checks the poses at the given keys, in the range from 1.5 to 6.5 and outside it.
            // Between keys the path may differ.
            for (int i = 0; i < 10; ++i)
                EXPECT_EQ(KgeMatrixCompare(transform.GetRotation(At(i), order), old.GetRotation(At(i), order),
                                           1e-4),
                          0)
                    << filter->GetName() << " order " << order << " key " << i;
        }
    }
}

TEST(RotationFilters, FlippedKeysMirrorTheirMiddleSlopes)
{
    Transform transform;
    Fill(*transform.mAngles[0], {0, 180});
    Fill(*transform.mAngles[1], {80, 80}, eTangentUser);
    Fill(*transform.mAngles[2], {0, 180});
    // The turn by 180 about the first and third axis equals 0 on both with the middle angle
    // mirrored, 180 - 80 = 100. A mirrored angle runs the other way, so its slope of 3 becomes -3.
    EXPECT_TRUE(KFCurveFilterUnroll().Apply(transform.mAngles, 3));
    EXPECT_EQ(Values(*transform.mAngles[1]), (Numbers{80, 100}));
    EXPECT_EQ(transform.mAngles[1]->KeyGetLeftDerivative(1), -3);
}

TEST(RotationFilters, GimbalKillerTakesSmallSteps)
{
    Transform transform;
    KFCurveFilterGimbleKiller filter;
    EXPECT_FALSE(filter.Apply(*transform.mRotation));
    EXPECT_STREQ(filter.GetLastErrorString(), "No key");
    // The translation node is refused with an error of its own, as the filter needs a rotation.
    EXPECT_FALSE(filter.Apply(*transform.mNode.Get(0)));
    EXPECT_EQ(filter.GetLastErrorID(), 3);

    Fill(*transform.mAngles[0], {0, 170});
    EXPECT_TRUE(filter.Apply(transform.mAngles, 3));
    const Numbers values = Values(*transform.mAngles[0]);
    EXPECT_EQ(values.back(), 170);
    // Each step must lie between 0.1 and 8.7 degrees. So the new keys rise steadily and none
    // leaps.
    for (size_t i = 1; i < values.size(); ++i)
        EXPECT_NEAR(values[i] - values[i - 1], 4.4, 4.3);

    Transform damaged;
    // Angles that can't be divided into small steps must not trap the filter or make it add keys.
    Fill(*damaged.mAngles[0], {0, NAN, INFINITY, 1e30, 0});
    EXPECT_TRUE(filter.Apply(damaged.mAngles, 3));
    EXPECT_EQ(damaged.mAngles[0]->KeyGetCount(), 5);
}

TEST(MatrixConverter, ThereAndBackThroughAllMatrices)
{
    using Converter = KFCurveFilterMatrixConverter;
    Transform transform, old;
    for (int i = 0; i < 9; ++i)
        old.mCurves[i]->CopyFrom(
            Fill(*transform.mCurves[i], i < 6 ? Random(4, 170, i) : Numbers{2, 3, 1, 2}));
    Converter there, back;
    // Each matrix goes in as destination on the way there and as source on the way back, so the
    // two conversions cancel out. From id 11 on only a translation is used.
    for (int id = 0; id < Converter::eMatrixCount; ++id) {
        const Numbers n = Random(6, 50, 20 + id);
        const KgeAMatrix matrix(KgeTVector(n.data()), id < 11 ? KgeRVector(n.data() + 3) : KgeRVector());
        there.SetDestMatrix(Converter::EMatrixID(id), matrix);
        back.SetSourceMatrix(Converter::EMatrixID(id), matrix);
    }
    there.SetDestRotateOrder(8);
    back.SetSrcRotateOrder(8);
    // Without a resampling period the conversion is refused, and the curves must be as before.
    EXPECT_FALSE(there.Apply(transform.mNode)) << "without a period";
    EXPECT_TRUE(KFCurveUtils::CompareCurve(transform.mAngles[0], old.mAngles[0]));
    there.SetResamplingPeriod(At(0.4));
    back.SetResamplingPeriod(At(0.4));
    EXPECT_TRUE(there.Apply(transform.mNode));
    // Shows that the first conversion really moved something, or the way back would prove nothing.
    EXPECT_GT(Distance(*transform.mCurves[0], *old.mCurves[0], 0, 3), 1);
    EXPECT_TRUE(back.Apply(transform.mNode));
    EXPECT_EQ(Times(*transform.mCurves[0]), (Numbers{0, 0.4, 0.8, 1.2, 1.6, 2, 2.4, 2.8, 3}));
    for (double time : Times(*transform.mCurves[0])) {
        // Compared only at the new keys, where the conversion is exact up to rounding. Angles may
        // come back in another form, so the rotation is compared as a matrix.
        EXPECT_EQ(KgeVectorCompare(transform.Get(0, At(time)), old.Get(0, At(time)), 1e-2), 0) << time;
        EXPECT_EQ(KgeMatrixCompare(transform.GetRotation(At(time), 0), old.GetRotation(At(time), 0), 1e-4),
                  0);
        EXPECT_EQ(KgeVectorCompare(transform.Get(2, At(time)), old.Get(2, At(time)), 1e-4), 0);
    }
}

TEST(MatrixConverter, PivotsMoveTheTranslationAndKeysKeepTheirKind)
{
    Transform transform;
    Fill(*transform.mAngles[2], {0, 90}, 0, eInterpolationConstant);
    Fill(*transform.mCurves[2], {0, 2}, eTangentUserBreak);
    KFCurveFilterMatrixConverter filter;
    filter.SetSourceMatrix(filter.eFirst, KgeAMatrix(KgeTVector(7, 7, 7)));
    // Clears the matrix set just before. If the 7, 7, 7 were still in effect, the translation
    // below would be off.
    filter.Reset();
    filter.SetSourceMatrix(filter.eRotationPivot, KgeAMatrix(KgeTVector(1, 0, 0)));
    filter.SetDestMatrix(filter.eFirst, KgeAMatrix(KgeTVector(0, 10, 0))); // an inverse in this form
    filter.SetResamplingPeriod(At(1));
    filter.SetResampleTranslation(false);
    EXPECT_FALSE(filter.Apply(transform.mCurves, 8));
    // At 1 second the rotation is 90 degrees about Z. The pivot adds (1, 0, 0) - (0, 1, 0) = (1,
    // -1, 0), the curve gives 2 on Z and the destination adds 10 on Y, which makes (1, 9, 2).
    // Eight curves are refused, as a transform needs nine.
    EXPECT_TRUE(filter.Apply(transform.mCurves, 9));
    EXPECT_EQ(KgeVectorCompare(transform.Get(0, At(1)), KgeTVector(1, 9, 2), 1e-5), 0);
    // The constant key still holds its 0 until the next key. A linear one would be at 45 here.
    EXPECT_NEAR(transform.mAngles[2]->Evaluate(At(0.5)), 0, 1e-5);
    // The slope of a straight line from 0 to 2 within one second.
    EXPECT_NEAR(transform.mCurves[2]->KeyGetRightDerivative(0), 2, 1e-5);
}

TEST(FilterObjects, PassEverythingToTheirFilters)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    auto* shift = KNyxKFCurveFilterTSS::Create(manager, "shift");
    KNyxKFCurveFilters& base = *shift;
    // The wrapper has two names: that of the filter, and that of the object, reached through
    // KNyxObject.
    EXPECT_STREQ(base.GetName(), "TimeShiftAndScaleFilter");
    EXPECT_STREQ(base.KNyxObject::GetName(), "shift");
    KFCurve curve;
    // A fresh filter has no shift and nothing to change.
    EXPECT_FALSE(base.Apply(Fill(curve, {1})));
    EXPECT_EQ(shift->GetLastErrorID(), 1);
    EXPECT_EQ(base.GetLastErrorID(), -1);
    shift->SetShift(At(2));
    // The shift was set on the derived object and takes effect through the base, so both work on
    // one filter.
    EXPECT_TRUE(base.Apply(curve));
    EXPECT_EQ(Times(curve), Numbers{2});
    EXPECT_EQ(shift->TypedClone(), nullptr);
    // The base class alone has no filter behind it, so it can only refuse.
    EXPECT_FALSE(KNyxKFCurveFilters::Create(manager, "bare")->Apply(curve));
    // Comes last, because the filter objects used above were created with this manager.
    manager->Destroy();
}
