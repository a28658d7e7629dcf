/*
 * Sets values on single KFCurveKey objects and reads them back, to pin down what a key keeps after
 * rounding, limiting and changes of mode. No curve is involved: the tests fill a key with Set and
 * then work through its setters alone. Some settings share storage inside a key, so the tests also
 * check that changing one neither disturbs the others nor leaves stale numbers to be read as
 * something else.
 */
#include "nyxfilesdk/animation/curves/curve_key.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace nyxsdk_cm_infra;

TEST(CurveKey, StoresWeightsAndVelocitiesWithFourDigits)
{
    struct
    {
        EKFCurveDataIndex index;
        float given;
        // The numerator over 9999. Fractions are cut off, so 0.5 gives 4999 and not 5000. Weights
        // stay within 1 to 9899, while a velocity of 2 passes as 19998.
        int stored;
    } const cases[] = {{eDataRightWeight, 1.5f, 9899},      {eDataRightWeight, 0, 1},
                       {eDataRightWeight, NAN, 1},          {eDataNextLeftWeight, 0.5f, 4999},
                       {eDataRightVelocity, 0.5f, 4999},    {eDataNextLeftVelocity, 2, 19998},
                       {eDataNextLeftVelocity, INFINITY, 0}};
    for (auto [index, given, stored] : cases) {
        KFCurveKey key;
        key.Set(0, 0);
        key.SetDataDouble(index, given);
        EXPECT_FLOAT_EQ(key.GetDataDouble(index), stored / 9999.0f) << given;
    }

    // Whatever is read can be stored again without a loss.
    KFCurveKey key;
    // Multiplying stored / 9999 by 9999 can land just below the whole number, and plain cutting
    // would then lose one step.
    for (int stored = 1; stored <= 9899; ++stored) {
        key.SetDataDouble(eDataRightWeight, stored / 9999.0f);
        ASSERT_EQ(key.GetDataDouble(eDataRightWeight), stored / 9999.0f) << stored;
    }
}

TEST(CurveKey, LetsTheSlopeMakeUpForASmallWeight)
{
    struct
    {
        // A weight of 0.005 is 49.995 steps and is kept as 49, so the slope of 2 grows by 49.995 /
        // 49 to keep weight times slope the same. At the upper limit, as with a weight of 3, the
        // slope stays 2.
        float weight, stored, slope;
    } const cases[] = {{0.005f, 49, 2 * 0.005f * 9999 / 49}, {0.5f, 4999, 2}, {0, 1, 0}, {3, 9899, 2}};
    for (auto [weight, stored, slope] : cases) {
        KFCurveKey key;
        key.Set(0, 0, eInterpolationCubic, eTangentUser, 2, 2);
        key.SetTangentWeightAndAdjustTangent(eDataNextLeftWeight, weight);
        EXPECT_FLOAT_EQ(key.GetDataDouble(eDataNextLeftWeight), stored / 9999);
        EXPECT_FLOAT_EQ(key.GetDataFloat(eDataNextLeftSlope), slope);
        EXPECT_EQ(key.GetDataFloat(eDataRightSlope), 2);
    }
}

TEST(CurveKey, ForgetsWeightsThatMeanNothingMore)
{
    KFCurveKey key;
    key.Set(0, 0, eInterpolationCubic, eTangentUser, 0, 0, eWeightedMask, 0.1f, 0.2f, 0.5f, 0.5f);
    key.SetInterpolation(eInterpolationCubic);
    EXPECT_FLOAT_EQ(key.GetDataDouble(eDataNextLeftWeight), 1999 / 9999.0f);

    // Going through a linear segment resets weights and velocities; 3333 / 9999 is the default
    // third.
    key.SetInterpolation(eInterpolationLinear);
    key.SetInterpolation(eInterpolationCubic);
    EXPECT_EQ(key.GetTangeantWeightMode(), 0u);
    EXPECT_FLOAT_EQ(key.GetDataDouble(eDataNextLeftWeight), 3333 / 9999.0f);
    EXPECT_EQ(key.GetDataDouble(eDataRightVelocity), 0);

    // The bias of a TCB key stands where other keys have their weights.
    key.SetTangeantWeightMode(eWeightedMask);
    key.SetTCB(0, 0, 0, 0, 0.75f);
    EXPECT_EQ(key.GetDataFloat(eDataTCBBias), 0.75f);
    // Without a reset here, the stored bias of 0.75 would be read as weights.
    key.SetTangeantMode(eTangentUser);
    EXPECT_EQ(key.GetTangeantWeightMode(), 0u);
    EXPECT_FLOAT_EQ(key.GetDataDouble(eDataRightWeight), 3333 / 9999.0f);
}

TEST(CurveKey, GetsAutomaticTangentsWhereAStepBecomesSmooth)
{
    KFCurveKey key;
    key.Set(0, 0, eInterpolationConstant);
    key.SetInterpolation(eInterpolationCubic);
    EXPECT_TRUE(key.IsAuto());
}

TEST(CurveKey, KeepsItsStatesApart)
{
    KFCurveKey key;
    key.Set(5, 1, eInterpolationCubic, eTangentAuto | eTangentClamp);
    key.SetSelected(true);
    key.SetMarkedForManipulation(true);
    key.SetTangeantVisibility(0x200000);
    key.SetBreak(true);
    EXPECT_EQ(key.GetTangeantMode(), eTangentAutoBreak);
    EXPECT_EQ(key.GetTangeantMode(true), eTangentAutoBreak | eTangentClamp);
    key.SetSelected(false);
    EXPECT_TRUE(key.GetMarkedForManipulation());
    EXPECT_EQ(key.GetTangeantVisibility(), 0x200000u);
    EXPECT_EQ(key.GetInterpolation(), eInterpolationCubic);
}
