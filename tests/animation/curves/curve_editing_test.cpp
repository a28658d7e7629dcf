/*
 * Tests the operations that change a curve's keys: moving, scaling, deleting, copying, inserting,
 * replacing spans and turning a candidate into a key. Most cases build a curve with AddKeys, whose
 * values and arriving slopes identify the keys, apply one edit, and compare the result of Values
 * with a list. An edit may change the indices of keys, so a key is recognised afterwards by its
 * value, and its left slope shows whether its tangent came along.
 */
#include "nyxfilesdk/animation/curves/curve.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int64_t kSecond = KTime::kTicksPerSecond;

/// User keys a second apart; the value and the left slope of each tell its number.
void AddKeys(KFCurve& curve, int count, float firstValue = 0)
{
    int first = curve.KeyGetCount();
    for (int i = first; i < first + count; ++i)
        curve.KeySet(i, kSecond * i, firstValue + float(i), eInterpolationCubic, eTangentUserBreak);
    for (int i = first; i < first + count; ++i)
        curve.KeySetLeftDerivative(i, 100 + firstValue + float(i));
}

// Reading the values also checks that times strictly increase, so each comparison made through
// this helper covers the order of the keys too.
std::vector<float> Values(const KFCurve& curve)
{
    std::vector<float> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        values.push_back(curve.KeyGetValue(i));
        if (i > 0) {
            EXPECT_GT(curve.KeyGetTime(i), curve.KeyGetTime(i - 1));
        }
    }
    return values;
}

using KValues = std::vector<float>;

} // namespace

TEST(CurveEditing, MovedKeysPassOthers)
{
    // A key moved onto a taken time lands 461861 ticks behind the key that holds it, as the first
    // case shows. Its own time does not count as taken, and one tick of distance from another key
    // is enough to stay where it was asked to go.
    struct
    {
        int key;
        int64_t time;
        int newKey;
        int64_t newTime;
        KValues values;
    } const cases[] = {{1, 3 * kSecond, 3, 3 * kSecond + 461861, {0, 2, 3, 1, 4}},
                       {3, kSecond / 2, 1, kSecond / 2, {0, 3, 1, 2, 4}},
                       {4, -kSecond, 0, -kSecond, {4, 0, 1, 2, 3}},
                       {2, 2 * kSecond, 2, 2 * kSecond, {0, 1, 2, 3, 4}},
                       {2, kSecond + 1, 2, kSecond + 1, {0, 1, 2, 3, 4}}};
    for (const auto& [key, time, newKey, newTime, values] : cases) {
        KFCurve curve;
        AddKeys(curve, 5);
        EXPECT_EQ(curve.KeyMove(key, time), newKey);
        EXPECT_EQ(curve.KeyGetTime(newKey), newTime);
        EXPECT_EQ(Values(curve), values);
        for (int i = 1; i < 5; ++i) {
            // The key of value 0 starts out first, with no key before it, so its arriving slope is
            // left out of the comparison.
            if (values[i] > 0) {
                EXPECT_EQ(curve.KeyGetLeftDerivative(i), 100 + values[i]) << "of key " << values[i];
            }
        }
    }
}

TEST(CurveEditing, ASmoothLastKeyStaysSmoothWhenOthersComeBehindIt)
{
    // The three edits bring the last key forward, send the first key behind it, and insert the
    // curve into itself from -1.5 s, which puts a copy of the key of value 2 at 0.5 s.
    void (*const edits[])(KFCurve&) = {[](KFCurve& curve) { curve.KeyMove(2, kSecond / 2); },
                                       [](KFCurve& curve) { curve.KeyMove(0, 3 * kSecond); },
                                       [](KFCurve& curve) { curve.Insert(&curve, -kSecond * 3 / 2, 0); }};
    for (auto edit : edits) {
        KFCurve curve;
        AddKeys(curve, 3);
        curve.KeySetBreak(2, false);
        edit(curve);
        KValues values = Values(curve);
        int index = int(std::find(values.begin(), values.end(), 2) - values.begin());
        // This fails both when the key is missing, as find then yields the count, and when it is
        // still the last one, where nothing would be tested.
        ASSERT_LT(index, curve.KeyGetCount() - 1);
        // A smooth key has one slope for both sides, so the right side must follow the 102 set on
        // the left even though the key now has a successor.
        EXPECT_EQ(curve.KeyGetLeftDerivative(index), 102);
        EXPECT_EQ(curve.KeyGetRightDerivative(index), 102);
    }
}

TEST(CurveEditing, EasedWaysStayEasedWhenKeysComeBesideThem)
{
    const auto addKey = [](KFCurve& curve, KTime time, float value) {
        KFCurveKey key;
        key.Set(time, value);
        curve.KeyAdd(time, key);
    };
    // Two of these lambdas capture addKey, so they cannot become plain function pointers like the
    // edits of the test before.
    const std::function<void(KFCurve&)> edits[] = {
        [](KFCurve& curve) { curve.KeySet(2, 2 * kSecond, 100); },
        [](KFCurve& curve) { curve.KeySetValue(curve.KeyAdd(2 * kSecond), 50); },
        [&](KFCurve& curve) { addKey(curve, -kSecond, 0); },
        [&](KFCurve& curve) { addKey(curve, kSecond / 2, 50); },
        [](KFCurve& curve) { curve.KeySetValue(1, 1); },
    };
    for (const auto& edit : edits) {
        KFCurve curve; // its keys are automatic
        curve.KeySet(0, KTime(), 0);
        curve.KeySet(1, kSecond, 100);
        curve.KeySetRightDerivative(0, 0);
        curve.KeySetLeftDerivative(1, 0);
        edit(curve);
        // A key added at -1 s shifts the indices, so the key at time 0 is located by its time. The
        // pointer difference prints which edit failed.
        EXPECT_NEAR(curve.KeyGetRightDerivative(curve.Locate(0).mKey), 0, 1e-3) << &edit - edits;
        EXPECT_NEAR(curve.EvaluateLeftDerivative(kSecond), 0, 1e-3) << &edit - edits;
        EXPECT_NEAR(curve.EvaluateRightDerivative(kSecond), 0, 1e-3) << &edit - edits;
    }
}

TEST(CurveEditing, MovesAndScalesWhatIsSelected)
{
    KFCurve curve;
    // A curve without keys applies the edits to its constant value: 0 + 3 = 3, then 3 * 2 = 6.
    // Scaling tangents succeeds there without changing the value.
    EXPECT_TRUE(curve.KeyMoveOf(false, kSecond, 3));
    EXPECT_TRUE(curve.KeyScaleTangeant(false, 9));
    EXPECT_TRUE(curve.KeyScaleValue(false, 2));
    EXPECT_EQ(curve.GetValue(), 6);

    AddKeys(curve, 3);
    curve.KeySetSelected(0, true);
    // With true the edit touches the selected keys alone. The key of value 0 goes from 0 s to 3 s,
    // gains 7 and so passes the other two to become the last.
    curve.KeyMoveOf(true, 3 * kSecond, 7);
    EXPECT_EQ(Values(curve), (KValues{1, 2, 7}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 102);
    curve.KeySetSelected(1, true);
    // The keys at 2 s and 3 s move by one second, so the first arrives at the time the second is
    // leaving. Handled one by one from the front, they would collide.
    curve.KeyMoveOf(true, kSecond, 0); // both go on together
    EXPECT_EQ(curve.KeyGetTime(2), 4 * kSecond);
    curve.KeyScaleValue(true, 10);
    EXPECT_EQ(Values(curve), (KValues{1, 20, 70}));
    // With false the selection is ignored: the values become 2, 21 and 71. The selection itself
    // survives, as the next call sets the last two keys to 5.
    curve.KeyMoveOf(false, -kSecond, 1);
    EXPECT_EQ(curve.KeyGetTime(0), 0);
    curve.KeyMoveValueTo(true, 5);
    EXPECT_EQ(Values(curve), (KValues{2, 5, 5}));
}

TEST(CurveEditing, DeletesBetweenTimes)
{
    // Keys exactly on either end of the span stay: from 1 s to 4 s the keys 2 and 3 go. An empty
    // or reversed span deletes nothing and still succeeds.
    struct
    {
        double start, stop;
        KValues values;
    } const cases[] = {{1, 4, {0, 1, 4, 5}},
                       {0.5, 2.5, {0, 3, 4, 5}},
                       {3, 3, {0, 1, 2, 3, 4, 5}},
                       {-9, 99, {}},
                       {4, 1, {0, 1, 2, 3, 4, 5}}};
    for (const auto& [start, stop, values] : cases) {
        KFCurve curve;
        AddKeys(curve, 6);
        EXPECT_TRUE(curve.Delete(KTime(int64_t(start * kSecond)), KTime(int64_t(stop * kSecond))));
        EXPECT_EQ(Values(curve), values);
    }
    KFCurve curve;
    AddKeys(curve, 3);
    // Plain ints choose the overload that takes key indices. A reversed range is a successful
    // no-op, while an index outside 0 to 2 makes the call fail and leaves the keys alone.
    EXPECT_TRUE(curve.Delete(2, 1));
    EXPECT_FALSE(curve.Delete(1, 3));
    EXPECT_FALSE(curve.Delete(-1, 1));
    EXPECT_EQ(curve.KeyGetCount(), 3);
}

TEST(CurveEditing, CopiesInfiniteRangesAlone)
{
    KFCurve curve;
    AddKeys(curve, 30);
    curve.SetValue(8);
    curve.SetPostExtrapolation(eExtrapolationKeepSlope);
    // The caller owns the copies. A bounded span brings over the constant value but none of the
    // keys, even though some lie within it.
    std::unique_ptr<KFCurve> all(curve.Copy(INT64_MIN)), part(curve.Copy(0, kSecond));
    EXPECT_EQ(Values(*all), Values(curve));
    EXPECT_EQ(all->GetPostExtrapolation(), eExtrapolationKeepSlope);
    EXPECT_EQ(part->KeyGetCount(), 0);
    EXPECT_EQ(part->GetValue(), 8);
    // Copying from a curve without keys must drop the 30 keys of the target, not merge with them.
    all->CopyFrom(*part, false);
    EXPECT_EQ(all->KeyGetCount(), 0);
}

TEST(CurveEditing, InsertsAWholeCurveBetweenTheKeys)
{
    KFCurve curve, source;
    AddKeys(curve, 4);
    AddKeys(source, 3, 50);
    // The last key comes to stand on one that is there.
    curve.Insert(&source, kSecond, 7);
    // The source starts at 1 s here, so its keys meet those at 1 s, 2 s and 3 s and take their
    // places. The slope argument applies to the first inserted key, and the others keep their own.
    EXPECT_EQ(Values(curve), (KValues{0, 50, 51, 52}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 7);
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), 152);
    // Source and target are the same curve, so the keys to insert have to be those from before the
    // insertion. Shifted by half a second, they fall between the existing ones.
    curve.Insert(&curve, kSecond / 2, 8);
    EXPECT_EQ(Values(curve), (KValues{0, 0, 50, 50, 51, 51, 52, 52}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(5), 151);
}

TEST(CurveEditing, ReplacesASpan)
{
    KFCurve source;
    AddKeys(source, 5, 50);
    // The span is measured in the source and moved by the offset in the target. From 0.5 s to 1.5
    // s with an offset of 2, source key 51 lands at 3 s and replaces key 3. Both ends are
    // included, and a span without keys changes nothing.
    struct
    {
        double start, stop, offset;
        KValues values;
    } const cases[] = {{1, 3, 0, {0, 51, 52, 53, 4, 5}},
                       {0.5, 1.5, 2, {0, 1, 2, 51, 4, 5}},
                       {1.2, 1.8, 0, {0, 1, 2, 3, 4, 5}},
                       {1.5, 9, 0.5, {0, 1, 52, 53, 54}}};
    for (const auto& [start, stop, offset, values] : cases) {
        KFCurve curve;
        AddKeys(curve, 6);
        curve.Replace(&source, KTime(int64_t(start * kSecond)), KTime(int64_t(stop * kSecond)), true, true,
                      KTime(int64_t(offset * kSecond)));
        EXPECT_EQ(Values(curve), values) << start;
    }

    KFCurve curve;
    AddKeys(curve, 3);
    curve.Replace(&source);
    EXPECT_EQ(Values(curve), Values(source));
    // The offset pushes this span past plus infinity. It must not wrap round to times where the
    // keys are, so all five remain.
    curve.Replace(&source, KTIME_PLUS_INFINITY - 1, KTIME_PLUS_INFINITY, true, true, kSecond);
    EXPECT_EQ(curve.KeyGetCount(), 5);
}

TEST(CurveEditing, ReplacesASpanByAConstant)
{
    KFCurve curve, constant;
    AddKeys(curve, 6);
    constant.SetValue(9);
    // Both samples are taken before the edit, one tick outside the span, because the replacement
    // changes the curve they come from.
    float before = curve.Evaluate(kSecond - 1), after = curve.Evaluate(3 * kSecond + 1);
    curve.Replace(&constant, kSecond, 3 * kSecond, true, false);
    EXPECT_EQ(Values(curve), (KValues{0, 4, 5}));

    curve.KeyClear();
    AddKeys(curve, 6);
    curve.Replace(&constant, kSecond, 3 * kSecond);
    // By default the span gets keys at both of its ends, and the old values one tick outside
    // become keys as well. The constant thus reaches no further than the span.
    EXPECT_EQ(Values(curve), (KValues{0, before, 9, 9, after, 4, 5}));
    EXPECT_EQ(curve.Evaluate(2 * kSecond), 9);

    curve.Replace(&constant);
    EXPECT_EQ(curve.KeyGetCount(), 0);
    EXPECT_EQ(curve.GetValue(), 9);
}

TEST(CurveEditing, KeepsRotationsContinuous)
{
    KFCurve source;
    AddKeys(source, 5, 50);
    KFCurve curve;
    AddKeys(curve, 5);
    // The first number is added within the span, 51 + 360 = 411, and the second to the keys behind
    // it, here 0.
    curve.ReplaceForEulerXYZ(&source, kSecond, 2 * kSecond, 360, 0, false, false, true);
    EXPECT_EQ(Values(curve), (KValues{0, 411, 412, 3, 4}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), 103);

    // With the flags set, values are subtracted from the numbers: 180 - 51 = 129 in the span and
    // 180 - 3 = 177 behind it. That mirrors the curve, so the slopes change sign too.
    curve.ReplaceForEulerXYZ(&source, kSecond, 2 * kSecond, 180, 180, true, true, true);
    EXPECT_EQ(Values(curve), (KValues{0, 129, 128, 177, 176}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(2), -152);
    EXPECT_EQ(curve.KeyGetLeftDerivative(4), -104);

    curve.KeyClear();
    AddKeys(curve, 5);
    // The factor runs linearly from 1 to 2 across the span: 51 * 1, 52 * 1.5 = 78 and 53 * 2 =
    // 106.
    curve.ReplaceForQuaternion(&source, kSecond, 3 * kSecond, 1, 2, true);
    EXPECT_EQ(Values(curve), (KValues{0, 51, 78, 106, 4}));
    // A span of no length has no ramp to divide by, so the start factor counts: 51 * 2 = 102.
    curve.ReplaceForQuaternion(&source, kSecond, kSecond, 2, 5, true);
    EXPECT_EQ(Values(curve), (KValues{0, 102, 78, 106, 4}));
}

// ---- Candidates

TEST(CurveCandidate, BecomesAKey)
{
    KFCurve curve;
    EXPECT_FALSE(curve.CandidateKey());
    curve.CandidateSet(kSecond, 5);
    int last = 0;
    // Making the key uses the candidate up. The first argument returns the index of the new key,
    // which the second half of the test reads as 3.
    EXPECT_TRUE(curve.CandidateKey(&last, eInterpolationCubic, eTangentAuto));
    EXPECT_FALSE(curve.IsCandidate());
    EXPECT_TRUE(curve.IsKeyInterpolationPureCubicAuto(0));
    EXPECT_FLOAT_EQ(curve.KeyGetDataDouble(0, eDataRightWeight), 3333 / 9999.0f);

    curve.KeyClear();
    AddKeys(curve, 5);
    curve.CandidateSet(kSecond * 5 / 2, 5);
    EXPECT_TRUE(curve.CandidateKey(&last));
    EXPECT_EQ(last, 3);
    EXPECT_EQ(Values(curve), (KValues{0, 1, 2, 5, 3, 4}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(4), 103);
}

TEST(CurveCandidate, ChangesTheKeyThatStandsThere)
{
    KFCurve curve;
    AddKeys(curve, 5);
    EXPECT_FALSE(
        curve.CandidateKey(nullptr, eInterpolationCubic, eTangentUser, eContinuityInsert, true, kSecond));

    // Within the tolerance, and without new tangents
    curve.CandidateSet(kSecond * 21 / 20, 8);
    curve.CandidateKey(nullptr, eInterpolationLinear, 0, eContinuitySmooth, false, KTIME_PLUS_INFINITY, 0.1);
    EXPECT_EQ(Values(curve), (KValues{0, 8, 2, 3, 4}));
    EXPECT_EQ(curve.KeyGetTime(1), kSecond * 21 / 20);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), eTangentUserBreak);

    // With new ones: those of the neighbours stay.
    struct
    {
        int mode, continuity, newMode;
        float left, right;
    } const cases[] = {{eTangentAuto, eContinuitySmooth, eTangentAuto, 102, 0},
                       {eTangentUser, eContinuityFlat, eTangentUser, 0, 0},
                       {eTangentAuto, eContinuityBroken, eTangentAutoBreak, 1, 1},
                       {eTangentTCB, eContinuityFlat, eTangentTCB, 0, 0}};
    for (auto [mode, continuity, newMode, left, right] : cases) {
        curve.KeyClear();
        AddKeys(curve, 5);
        curve.CandidateSet(2 * kSecond, 2);
        curve.CandidateKey(nullptr, eInterpolationCubic, mode, continuity);
        EXPECT_EQ(curve.KeyGetTangeantMode(2), unsigned(newMode));
        EXPECT_NEAR(curve.KeyGetLeftDerivative(2), left, 1e-3);
        EXPECT_NEAR(curve.KeyGetRightDerivative(2), right, 1e-3);
        EXPECT_EQ(curve.KeyGetLeftDerivative(3), newMode == eTangentTCB ? 0 : 103);
    }
}

TEST(CurveCandidate, InsertsWhereTheCurveIs)
{
    KFCurve curve;
    EXPECT_EQ(curve.KeyInsert(0), 0);
    curve.KeyClear();
    AddKeys(curve, 3);
    // Inserting where a key stands returns that key and adds none. At infinity the answer is -1
    // and the count stays.
    EXPECT_EQ(curve.KeyInsert(kSecond), 1);
    EXPECT_EQ(curve.KeyGetCount(), 3);
    EXPECT_EQ(curve.KeyInsert(kSecond / 2), 1);
    EXPECT_EQ(curve.KeyInsert(9 * kSecond), 4);
    EXPECT_EQ(curve.KeyInsert(-kSecond), 0);
    EXPECT_EQ(curve.KeyInsert(KTIME_PLUS_INFINITY), -1);
    EXPECT_EQ(curve.KeyGetCount(), 6);

    // An automatic key does not take the slopes of others for its own parameters.
    EXPECT_EQ(curve.KeyAdd(kSecond * 3 / 2), 4);
    EXPECT_TRUE(curve.IsKeyInterpolationPureCubicAuto(4));
    EXPECT_EQ(curve.KeyGetLeftDerivative(5), 102);
}

TEST(CurveCandidate, InsertsBetweenTCBAndOtherKeys)
{
    KFCurve curve, before;
    curve.KeySetTCB(0, 0, -6, 0.2f, -0.3f, 0.1f);
    curve.KeySet(1, 4 * kSecond, 45, eInterpolationCubic, eTangentUserBreak, 1, 30);
    curve.KeySet(2, 5 * kSecond, -30);
    // The copy has to be made before the insertion, as it is the reference for the shape. The
    // split segment joins a TCB key to one with user slopes, and 51 samples cover all 5 seconds.
    before.CopyFrom(curve);
    curve.KeyInsert(kSecond);
    for (int i = 0; i <= 50; ++i)
        EXPECT_NEAR(curve.Evaluate(i * kSecond / 10), before.Evaluate(i * kSecond / 10), 1e-4) << i;
}
