/*
 * Compares the slopes and handles that curve keys report with figures worked out by hand, for
 * automatic, TCB, user and linear keys. The conversions between slopes and automatic or TCB
 * numbers are called directly, and their effect is then seen through KFCurve. AddKeys places keys
 * a second apart, so there the difference of two values is also the slope of their segment. A
 * segment takes its shape from both of its keys, which is why several tests change one key and
 * look at its neighbour.
 */
#include "nyxfilesdk/animation/curves/curve_tangents.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/curves/curve_settings.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

/// Keys a second apart.
void AddKeys(KFCurve& curve, std::initializer_list<float> values, unsigned interpolation, unsigned mode)
{
    // The count serves as index and as time, so a second call goes on behind the keys of the
    // first.
    for (float value : values)
        curve.KeySet(curve.KeyGetCount(), Seconds(curve.KeyGetCount()), value, interpolation, mode);
}

} // namespace

TEST(CurveTangents, AutomaticParametersStandForSlopes)
{
    struct
    {
        // Sides of 3 and 7 have a mean of 5 and half a difference of 2. The parameter moves the
        // slopes by 2 for each 100: 500 gives 5 - 10 and 5 + 10. The part beyond 500 counts
        // further by its square over 250: at 1000 the left slope is 5 - 20 - 1000 = -1015, and at
        // 750 between equal sides it is 4 - 250 = -246.
        double parameter, toLeft, toRight, left, right;
    } const cases[] = {{100, 3, 7, 3, 7},          {-100, 3, 7, 7, 3},        {0, 3, 7, 5, 5},
                       {500, 3, 7, -5, 15},        {1000, 7, 3, 1025, -1015}, {1000, 3, 7, -1015, 1025},
                       {-1000, 3, 7, 1025, -1015}, {0, 4, 4, 4, 4},           {750, 4, 4, -246, 254}};
    for (auto [parameter, toLeft, toRight, left, right] : cases) {
        double leftSlope, rightSlope, leftAuto, rightAuto;
        KFCURVE_ComputeBezierFromAuto(leftSlope, rightSlope, parameter, parameter, toLeft, toRight);
        EXPECT_NEAR(leftSlope, left, 1e-9) << parameter;
        EXPECT_NEAR(rightSlope, right, 1e-9) << parameter;
        KFCURVE_ComputeAutoFromBezier(leftAuto, rightAuto, leftSlope, rightSlope, toLeft, toRight);
        EXPECT_NEAR(leftAuto, parameter, 1e-9);
        EXPECT_NEAR(rightAuto, parameter, 1e-9);
    }

    double parameter, slope = 1e-6;
    KFCURVE_ComputeLeftAutoFromBezier(parameter, slope, 1, -1);
    EXPECT_EQ(slope, 0);
}

TEST(CurveTangents, KeysInALineHaveEqualSlopesInSinglePrecision)
{
    // In double precision the left one is steeper, and the parameter would stand for a slope of -30.
    KFCurve curve;
    curve.KeySet(0, KTime(0), 0);
    // The 100 beyond 500 gives 100 * 100 / 250 = 40, which is added to the side slope of 10 as
    // long as both sides count as equal. The extra tick at the third key makes the right side a
    // trifle less steep, which would flip the sign and give 10 - 40.
    curve.KeySet(1, KTime(KTime::kTicksPerSecond / 10), 1, eInterpolationCubic, eTangentAutoBreak, 600);
    curve.KeySet(2, KTime(KTime::kTicksPerSecond / 5 + 1), 2);
    EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), 50);
}

TEST(CurveTangents, EndAtJumps)
{
    for (const int gap : {0, 1}) { // ticks between the two keys
        for (const unsigned mode : {eTangentAuto, eTangentTCB}) {
            KFCurve curve;
            for (auto [time, value] : {std::pair(KTime(), 0.f),
                                       {Seconds(1) - gap, 10.f},
                                       {Seconds(1), 100.f},
                                       {Seconds(2), 120.f}})
                curve.KeySet(curve.KeyGetCount(), time, value, eInterpolationCubic, mode);
            // Each side runs straight, with slopes of 10 and 20, as if the jump from 10 to 100
            // were not there. At one second the value of the later key holds.
            for (auto [time, value] : {std::pair(0.25, 2.5), {0.75, 7.5}, {1, 100}, {1.25, 105}, {1.75, 115}})
                EXPECT_NEAR(curve.Evaluate(Seconds(time)), value, 1e-3) << gap << mode << time;
            curve.KeySetLeftDerivative(1, 0);
            EXPECT_NEAR(curve.KeyGetLeftDerivative(1), mode == eTangentAuto ? 0 : 10, 1e-3);
        }
    }
    for (const int gap : {0, 1}) {
        KFCurve curve;
        curve.KeySetTCB(0, 0, 0);
        for (auto [time, value] : {std::pair(Seconds(1) - gap, 100.f), {Seconds(1), 0.f}})
            curve.KeySet(curve.KeyGetCount(), time, value, eInterpolationLinear);
        curve.SetPostExtrapolation(eExtrapolationKeepSlope);
        // The curve leaves the TCB key with a slope of 100 and arrives with 0, so its middle lies
        // (100 - 0) / 8 above 50.
        EXPECT_NEAR(curve.Evaluate(Seconds(0.5)), 62.5, 1e-3);
        EXPECT_EQ(curve.Evaluate(Seconds(2)), 0);
        EXPECT_EQ(curve.KeyGetRightDerivative(1), 0);
    }
}

TEST(CurveTangents, ATCBKeyHalfWayThroughAnEaseCanBeEdited)
{
    KFCurve curve;
    curve.KeySetTCB(0, Seconds(0), 0.1f, 1);
    curve.KeySetTCB(1, Seconds(2), 2.1f, 1);
    ASSERT_EQ(curve.KeyInsert(Seconds(1)), 1);
    // Tension 1 makes both ends flat, and such an ease is 1.5 times as steep in the middle as its
    // average slope of 1.
    EXPECT_NEAR(curve.KeyGetRightDerivative(1), 1.5, 1e-5);
    // The sides now have slopes of 1.01 and 0.99. Extreme TCB numbers that balance out between
    // equal sides would make the slope swing far off here.
    curve.KeyIncValue(1, 0.01f);
    EXPECT_NEAR(curve.KeyGetRightDerivative(1), 1.5, 0.1);
}

TEST(CurveTangents, TheLeftSideOfALinearKeyFollowsTheKeyBefore)
{
    KFCurve curve;
    AddKeys(curve, {0, 4, 2}, eInterpolationCubic, eTangentAuto);
    curve.KeySetInterpolation(1, eInterpolationLinear);
    KFCurveTangeantInfo info{.mDerivative = 3, .mWeight = 0.5f, .mWeighted = true, .mAuto = 100};
    // Without the last argument the slope of 3 is not taken. The 4 is the slope from the first key
    // to this one, and also what a parameter of 100 stands for.
    curve.KeySetLeftDerivativeInfo(1, info);
    EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), 4);
    curve.KeySetLeftDerivativeInfo(1, info, true);
    EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), 3);
    curve.KeySetInterpolation(0, eInterpolationLinear);
    EXPECT_TRUE(curve.KeyIsLeftTangeantWeighted(1));
}

TEST(CurveTangents, TCBNumbersGiveTheSlopesBack)
{
    struct
    {
        std::initializer_list<float> values;
        int key;
        double left, right, tension;
    } const cases[] = {{{0, 5, 1}, 1, 2, 3, 0.5},     {{0, 5, 1}, 1, 2, 3, 1},
                       {{0, 5, 1}, 0, 3, 3, 0},       {{0, 5, 1}, 2, 3, 3, 0},
                       {{0, 5, 10}, 1, 2, 3, 0},      {{0, 5, 10}, 1, 4, 4, 0.5},
                       {{0, 5, 10.001f}, 1, 2, 3, 0}, {{0, 5, 10.001f}, 1, 0, 0, 1}};
    for (const auto& [values, key, left, right, tension] : cases) {
        KFCurve curve;
        AddKeys(curve, values, eInterpolationCubic, eTangentUser);
        // t goes in as the wished tension and can come back changed: for the three level values
        // below, 0.5 returns as 0.
        double t = tension, c, b;
        KFCURVE_ComputeTCBFromBezierForKey(t, c, b, left, right, &curve, key);
        curve.KeySetTCB(key, Seconds(key), curve.KeyGetValue(key), float(t), float(c), float(b));
        EXPECT_NEAR(curve.KeyGetLeftDerivative(key), left, 1e-5) << key << " " << tension;
        EXPECT_NEAR(curve.KeyGetRightDerivative(key), right, 1e-5) << key << " " << tension;
    }

    // No numbers can lift a tangent off level segments.
    KFCurve flat;
    AddKeys(flat, {1, 1, 1}, eInterpolationCubic, eTangentUser);
    double t = 0.5, c, b;
    KFCURVE_ComputeTCBFromBezierForKey(t, c, b, 2, 3, &flat, 1);
    EXPECT_EQ(std::make_tuple(t, c, b), std::make_tuple(0.0, 0.0, 0.0));
}

TEST(CurveTangents, DependOnBothKeysOfASegment)
{
    KFCurve curve;
    EXPECT_EQ(curve.KeyGetRightBezierTangeant(0), 0);
    AddKeys(curve, {0}, eInterpolationCubic, eTangentAuto);
    EXPECT_EQ(curve.KeyGetLeftDerivative(0), 0);
    EXPECT_EQ(curve.KeyGetRightDerivative(0), 0);
    EXPECT_EQ(curve.KeyGetLeftBezierTangeant(0), 0);

    AddKeys(curve, {10, 0}, eInterpolationCubic, eTangentAuto);
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 0);
    // Takes the slope of the right side, from 10 down to 0, in place of the mean of 10 and -10.
    curve.KeySetRightAuto(1, 100);
    EXPECT_EQ(curve.KeyGetRightDerivative(1), -10);
    curve.KeySetInterpolation(0, eInterpolationLinear);
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 10);
    EXPECT_EQ(curve.KeyGetLeftAuto(1), 100);
    // The handle ends a third of a second before the key, on a line with a slope of 10.
    EXPECT_FLOAT_EQ(curve.KeyGetLeftBezierTangeant(1), 10 - 10 / 3.0f);

    // A key after a TCB key has no left tangent of its own.
    KFCurve tcb;
    for (float value : {0.0f, 1.0f, 4.0f, 4.0f})
        tcb.KeySetTCB(tcb.KeyGetCount(), Seconds(tcb.KeyGetCount()), value);
    EXPECT_EQ(tcb.KeyGetRightDerivative(1), 2);
    // The mode is set for no curve in particular, so it has to be switched off again. The checks
    // in between use EXPECT, which does not leave the test early.
    KFCURVE_SetTCB4051EvalMode(true);
    EXPECT_EQ(tcb.KeyGetLeftDerivative(1), 2);
    EXPECT_EQ(tcb.KeyGetLeftDerivative(3), 0);
    KFCURVE_SetTCB4051EvalMode(false);
    tcb.KeySet(2, Seconds(2), 4, eInterpolationCubic, eTangentUser, 7);
    EXPECT_EQ(tcb.KeyGetLeftDerivative(2), 7);
}

TEST(CurveTangents, UserKeysHoldTogetherUntilBroken)
{
    KFCurve curve;
    AddKeys(curve, {0, 1, 2, 3}, eInterpolationCubic, eTangentUser);
    curve.KeySetBreak(2, true);
    for (int key : {1, 2}) {
        curve.KeySetLeftDerivative(key, 5);
        EXPECT_EQ(curve.KeyGetLeftDerivative(key), 5);
        EXPECT_EQ(curve.KeyGetRightDerivative(key), key == 1 ? 5 : 0);
        curve.KeyMultDerivative(key, 2);
        EXPECT_EQ(curve.KeyGetLeftDerivative(key), 10);
    }
    curve.KeySetRightDerivative(3, 5);
    EXPECT_EQ(curve.KeyGetRightDerivative(3), 0);

    curve.KeySetRightTangeantWeight(1, 2);
    EXPECT_FLOAT_EQ(curve.KeyGetRightTangeantWeight(1), 9899 / 9999.0f);
    EXPECT_FLOAT_EQ(curve.KeyGetLeftTangeantWeight(2), 1 / 3.0f);
    // A TCB key keeps its bias where weights would stand, so neither its own right weight nor the
    // left one of the next key has a place.
    curve.KeySetTangeantMode(1, eTangentTCB);
    EXPECT_FALSE(curve.KeyIsRightTangeantWeighted(1));
    curve.KeySetLeftTangeantWeight(2, 0.5f); // has no place to go
    EXPECT_FALSE(curve.KeyIsLeftTangeantWeighted(2));
}

TEST(CurveTangents, ClampedKeysLieFlatBesideTheirEquals)
{
    struct
    {
        std::initializer_list<float> values;
        unsigned mode;
        // An unbroken key beside an equal one lies flat on both sides, a broken one just on the
        // side of the equal value. 1.00005 still counts as equal to 1.
        bool leftIsFlat, rightIsFlat;
    } const cases[] = {{{1, 1, 5}, eTangentAuto, true, true},
                       {{1, 1, 5}, eTangentAutoBreak, true, false},
                       {{5, 1, 1.00005f}, eTangentAuto, true, true},
                       {{5, 1, 1}, eTangentAutoBreak, false, true},
                       {{0, 1, 5}, eTangentAuto, false, false}};
    for (const auto& [values, mode, leftIsFlat, rightIsFlat] : cases) {
        KFCurve curve;
        AddKeys(curve, values, eInterpolationCubic, mode | eTangentClamp);
        EXPECT_EQ(curve.KeyGetLeftDerivative(1) == 0, leftIsFlat);
        EXPECT_EQ(curve.KeyGetRightDerivative(1) == 0, rightIsFlat);
        EXPECT_EQ(curve.KeyGetRightAuto(1, false), 0);
    }
}

TEST(CurveTangents, LinearSegmentsLeaveTheirSlopeBehind)
{
    KFCurve curve;
    AddKeys(curve, {0, 4, 2, 2}, eInterpolationCubic, eTangentUser);
    // These slopes must not return after the linear phase; the segments leave 4, -2 and 0 behind.
    for (int i = 0; i < 4; ++i)
        curve.KeySetLeftDerivative(i, 9);
    curve.KeyTangeantSetInterpolation(false, eInterpolationLinear);
    curve.KeyTangeantSetInterpolation(false, eInterpolationCubic);
    for (int i = 0; i < 3; ++i) {
        float slope = curve.KeyGetValue(i + 1) - curve.KeyGetValue(i);
        EXPECT_EQ(curve.KeyGetRightDerivative(i), slope);
        EXPECT_EQ(curve.KeyGetLeftDerivative(i + 1), slope);
    }
}

TEST(CurveTangents, HandlesStandWhereTheyArePut)
{
    KFCurve curve;
    for (int i = 0; i < 3; ++i)
        curve.KeySet(i, KTime(i * i * KTime::kTicksPerSecond), float(i), eInterpolationCubic,
                     eTangentUserBreak);
    // The keys stand at 0, 1 and 4 seconds, and handles end a third of the way along. The right
    // one is a second away, so 7 means a slope of 6; the left one is a third of a second away, so
    // -4 means a slope of 15. Adding 3 to that lowers the left handle by 1.
    curve.KeySetRightBezierTangeant(1, 7);
    curve.KeySetLeftBezierTangeant(1, -4);
    EXPECT_NEAR(curve.KeyGetRightBezierTangeant(1), 7, 1e-5);
    EXPECT_NEAR(curve.KeyGetLeftBezierTangeant(1), -4, 1e-5);
    curve.KeyIncRightDerivative(1, 1);
    curve.KeyIncLeftDerivative(1, 3);
    EXPECT_NEAR(curve.KeyGetRightBezierTangeant(1), 8, 1e-5); // the next key is three seconds away
    EXPECT_NEAR(curve.KeyGetLeftBezierTangeant(1), -5, 1e-5);
}
