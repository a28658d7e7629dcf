/*
 * Tests how a curve is read: its value and slope at a time or fractional index, its continuation
 * outside the keys, its peaks, and what the spacing of its keys tells. A time is first turned into
 * an index, whose whole part is a key and whose fraction is the way to the next, and the tests
 * compare both routes where both apply. Expected numbers come from small curves that can be worked
 * out by hand, mainly the line of AddLine. The last test covers the candidate, a single remembered
 * time and value.
 */
#include "nyxfilesdk/animation/curves/curve.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace nyxsdk_cm_infra;

namespace
{

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

/// From (0 s, 0) to (1 s, 10).
void AddLine(KFCurve& curve)
{
    curve.KeySet(0, Seconds(0), 0, eInterpolationLinear, 0);
    curve.KeySet(1, Seconds(1), 10, eInterpolationLinear, 0);
}

} // namespace

TEST(CurveEvaluation, GoesOnOutsideTheKeys)
{
    // On the line from 0 to 10, a repetition lasts 1 s. Repeating reads 1.25 s as 0.25 s, giving
    // 2.5, and mirroring reads it as 0.75 s, giving 7.5. Once the counted repetitions are used up,
    // the value of the near end key holds, so mirroring gives 10 at 4 s. For slopes the count
    // limits the length: one repetition ends at 20. Unknown modes hold the end value.
    constexpr unsigned kConstant = eExtrapolationConstant, kRepeat = eExtrapolationRepetition;
    constexpr unsigned kMirror = eExtrapolationMirrorRepetition, kSlope = eExtrapolationKeepSlope;
    constexpr unsigned kMost = 0xFFFFFFFF;
    struct
    {
        unsigned mode, count;
        double time;
        float value;
    } const cases[] = {{kConstant, 9, 0.25, 2.5f},
                       {kConstant, 9, 5, 10},
                       {kConstant, 9, -5, 0},
                       {kRepeat, 3, 1.25, 2.5f},
                       {kRepeat, 3, 4.1, 10},
                       {kRepeat, 0, 1.25, 10},
                       {kRepeat, 3, -1.25, 7.5f},
                       {kRepeat, 3, -3, 0},
                       {kRepeat, kMost, 1e8 + 0.5, 5},
                       {kMirror, 3, 1.25, 7.5f},
                       {kMirror, 3, 2.25, 2.5f},
                       {kMirror, 3, -0.25, 2.5f},
                       {kMirror, 3, -1.25, 7.5f},
                       {kMirror, 3, 4, 10},
                       {kSlope, 0, 2, 10},
                       {kSlope, 1, 1.5, 15},
                       {kSlope, 1, 3, 20},
                       {kSlope, kMost, 2, 20},
                       {kSlope, kMost, -2, -20},
                       {kSlope, 2, -9, -20},
                       {kSlope, 0x80000000, 1001, 10010},
                       {0, 3, 1.5, 10},
                       {77, 3, -1.5, 0},
                       // Exactly between two repetitions the value is that of the end nearer to the keys.
                       {kRepeat, 3, 2, 0},
                       {kRepeat, 3, -1, 10}};
    for (auto [mode, count, time, value] : cases) {
        KFCurve curve;
        AddLine(curve);
        curve.SetPreExtrapolation(mode);
        curve.SetPreExtrapolationCount(count);
        curve.SetPostExtrapolation(mode);
        curve.SetPostExtrapolationCount(count);
        EXPECT_NEAR(curve.Evaluate(Seconds(time)), value, 1e-4) << mode << " " << count << " " << time;
        // A continued slope yields values such as 15 that lie beyond both keys, so no place
        // between them can stand for it.
        if (mode != kSlope) {
            EXPECT_NEAR(curve.EvaluateIndex(curve.KeyFindAll(Seconds(time))), value, 1e-4);
        }
        // The largest distances from the keys must not turn into an infinity or a NaN.
        EXPECT_TRUE(std::isfinite(curve.Evaluate(KTIME_PLUS_INFINITY)));
        EXPECT_TRUE(std::isfinite(curve.Evaluate(INT64_MIN)));
    }
}

TEST(CurveEvaluation, FindsTimesFromAnyHint)
{
    // Before the first key the index is -0.5 and behind the last it is 99.5, so both stay apart
    // from real keys. The hint ends on the key at or after the time when the search climbs, and on
    // the one at or before it when it descends: 8 or 7 for 7.25 s.
    struct
    {
        double time, index;
        int hintFromBelow, hintFromAbove;
    } const cases[] = {{-1, -0.5, 0, 0},   {0, 0, 0, 0},     {0.5, 0.5, 1, 0},     {1, 1, 1, 1},
                       {7.25, 7.25, 8, 7}, {99, 99, 99, 99}, {100, 99.5, 100, 100}};
    KFCurve curve;
    EXPECT_EQ(curve.KeyFind(0), -1);
    EXPECT_EQ(curve.EvaluateIndex(2), 0);
    for (int i = 0; i < 100; ++i)
        curve.KeyAppendFast(Seconds(i), 0);
    for (auto [time, index, hintFromBelow, hintFromAbove] : cases) {
        // Hints outside the keys are clamped, which matters because a search past the end itself
        // leaves 100, one more than the last index.
        for (int start : {-7, 0, 1, 7, 8, 50, 99, 1000}) {
            int hint = start;
            EXPECT_EQ(curve.KeyFind(Seconds(time), &hint), index);
            EXPECT_EQ(hint,
                      Seconds(std::clamp(start, 0, 99)) <= Seconds(time) ? hintFromBelow : hintFromAbove)
                << time << " from " << start;
        }
    }
}

TEST(CurveEvaluation, TakesAnyIndex)
{
    KFCurve curve;
    AddLine(curve);
    // The segment behind key 1 holds the value of the key after it: index 1 gives 10, but 1.25
    // already gives 5.
    curve.KeySet(1, Seconds(1), 10, eInterpolationConstant, eConstantNext);
    curve.KeySet(2, Seconds(2), 5);
    const std::pair<double, float> cases[] = {{-0.5, 0}, {0.5, 5}, {1, 10},       {1.25, 5},
                                              {2, 5},    {2.5, 5}, {INFINITY, 5}, {NAN, 0}};
    for (auto [index, value] : cases)
        EXPECT_EQ(curve.EvaluateIndex(index), value) << index;

    // Single times may be set in any order; until all are, the curve still has some value everywhere.
    curve.KeySetTime(0, Seconds(1.5));
    for (double time = 0; time < 3; time += 0.25)
        EXPECT_TRUE(std::isfinite(curve.Evaluate(Seconds(time))));
}

TEST(CurveEvaluation, FollowsWeightedTangents)
{
    const std::pair<float, float> weights[] = {{0.3333f, 0.3333f}, {0.99f, 0.99f}, {0.99f, 0.01f},
                                               {0.01f, 0.99f},     {0, 0},         {0.6f, 0.2f}};
    constexpr double kRight = 8, kLeft = -5, kLength = 2;
    for (auto [right, left] : weights) {
        KFCurve curve;
        // The slope and weight arriving at key 1 are passed with key 0, since they shape the
        // segment that starts there.
        curve.KeySet(0, Seconds(0), 1, eInterpolationCubic, eTangentUser, kRight, kLeft, eWeightedMask, right,
                     left);
        curve.KeySet(1, Seconds(kLength), 4, eInterpolationCubic, eTangentUser);
        // The expected curve is built from the weights the curve reports, which need not equal
        // those passed in. The bindings are copies, so the table stays unchanged.
        right = curve.KeyGetRightTangeantWeight(0);
        left = curve.KeyGetLeftTangeantWeight(1);
        for (double s = 0.02; s < 1; s += 0.02) {
            // The point of the Bezier curve with the tangents' ends as control points
            double b1 = 3 * s * (1 - s) * (1 - s), b2 = 3 * s * s * (1 - s), b3 = s * s * s;
            // Time is a fraction of the segment and is computed from s, which spares the test the
            // cubic equation that evaluating at a time has to solve. With weights of a third the
            // inner control values are about 1 + 16 / 3 = 6.33 and 4 + 10 / 3 = 7.33.
            double time = b1 * right + b2 * (1 - left) + b3;
            double value = (1 - b1 - b2 - b3) * 1 + b1 * (1 + kRight * kLength * right) +
                           b2 * (4 - kLeft * kLength * left) + b3 * 4;
            EXPECT_NEAR(curve.Evaluate(Seconds(time * kLength)), value, 2e-5)
                << right << " " << left << " " << s;

            KTime step = Seconds(1e-5);
            KTime at = Seconds(time * kLength);
            // The slope is a central difference over 2e-5 s. Floats from 4 to 8 are about 4.8e-7
            // apart, which this division turns into 0.024, so the comparison needs an absolute
            // tolerance besides the relative one.
            double slope = (curve.Evaluate(at + step) - double(curve.Evaluate(at - step))) / 2e-5;
            EXPECT_NEAR(curve.EvaluateLeftDerivative(at), slope, 0.05 + std::abs(slope) * 0.05);
        }
    }
}

TEST(CurveEvaluation, AnalysesItsKeys)
{
    KFCurve curve;
    KTime average, minimum, maximum, start, period;
    curve.KeyGetPeriods(average, minimum, maximum);
    EXPECT_EQ(average, KTIME_PLUS_INFINITY);
    EXPECT_EQ(curve.GuessWasData(nullptr, nullptr), 1);
    // These times are raw ticks. The gaps of 10 and 20 give the average of 15.
    for (int time : {0, 10, 30})
        curve.KeyAppendFast(time, 0);
    curve.KeyGetPeriods(average, minimum, maximum);
    EXPECT_EQ(average, 15);
    EXPECT_EQ(minimum, 10);
    EXPECT_EQ(maximum, 20);
    EXPECT_TRUE(curve.NormalsSeemsToComeFromAPlot());

    KFCurve sampled;
    for (int i = 0; i < 5; ++i)
        sampled.KeyAppendFast(100 + 40 * i, 0);
    // Evenly spaced keys yield 2 along with their start and period. One gap of 42 among those of
    // 40 lowers the answer to 1, and a user tangent lowers it to 0. Null is accepted for results
    // that are not wanted.
    EXPECT_EQ(sampled.GuessWasData(&start, &period), 2);
    EXPECT_EQ(start, 100);
    EXPECT_EQ(period, 40);
    sampled.KeyAppendFast(sampled.KeyGetTime(4) + 42, 0);
    EXPECT_EQ(sampled.GuessWasData(nullptr, nullptr), 1);
    sampled.KeySetTangeantMode(2, eTangentUser);
    EXPECT_EQ(sampled.GuessWasData(nullptr, nullptr), 0);
}

TEST(CurveEvaluation, FindsPeaks)
{
    // Peaks are where the slope is zero inside the segment. Slopes of 3 and 3 lead to 6s² - 6s + 1
    // = 0, hence 0.211 and 0.789. With 3 and 0 the second root falls on the end key and does not
    // count. A straight line has no root, and a flat one, with slope zero throughout, reports none
    // either.
    struct
    {
        float right, left, endValue;
        std::vector<double> peaks; // in seconds
    } const cases[] = {{3, 0, 0, {1.0 / 3}},
                       {3, 3, 0, {0.211325, 0.788675}},
                       {4, -4, 0, {0.5}},
                       {1, 1, 1, {}},
                       {0, 0, 0, {}}};
    for (const auto& [right, left, endValue, peaks] : cases) {
        KFCurve curve;
        curve.KeySet(0, Seconds(0), 0, eInterpolationCubic, eTangentUser, right, left);
        curve.KeySet(1, Seconds(1), endValue, eInterpolationCubic, eTangentUser);
        KTime times[2];
        float values[2];
        ASSERT_EQ(curve.FindPeaks(0, times[0], values[0], times[1], values[1]), int(peaks.size()))
            << right << left;
        for (size_t i = 0; i < peaks.size(); ++i) {
            EXPECT_NEAR(times[i].GetSecondDouble(), peaks[i], 1e-5);
            EXPECT_EQ(values[i], curve.Evaluate(times[i]));
        }
    }
}

TEST(CurveEvaluation, TakesNoFlatKeyForAPeak)
{
    KFCurve curve;
    // The slope is zero at about 38 / 116.1 = 0.327 s and again at key 1, where the curve arrives
    // flat. Rounding can put that second root slightly inside the segment, yet it must not be
    // reported.
    curve.KeySet(0, Seconds(0), 0.5f, eInterpolationCubic, eTangentUser, 38);
    curve.KeySet(1, Seconds(1), 0.15f, eInterpolationCubic, eTangentUser);
    KTime first, second;
    EXPECT_EQ(curve.FindPeaks(0, first, second), 1);
}

TEST(CurveEvaluation, RemembersOneCandidate)
{
    KFCurve curve;
    AddLine(curve);
    EXPECT_FALSE(curve.IsCandidate());
    // Evaluating remembers the time asked for. A value then set for the same time wins over the
    // curve's own 5, and clearing the keys forgets the candidate.
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(0.5)), 5);
    EXPECT_EQ(curve.CandidateGetTime(), Seconds(0.5));
    curve.CandidateSet(Seconds(0.5), 8);
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(0.5)), 8);
    curve.KeyClear();
    EXPECT_FALSE(curve.IsCandidate());
}
