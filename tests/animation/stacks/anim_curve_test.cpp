/*
 * Checks keyed curves at two levels, the KNyxAnimCurveKFCurve object and the KFCurve it wraps: key
 * changes by index, the interval that keys span, a round trip through an in-memory file and the
 * evaluation of steps. Each test creates its own manager and destroys it after the last use of the
 * curves made with it.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "tests/fileio/fields/memory_field_file.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

static KTime Seconds(int seconds) { return KTime(KTime::kTicksPerSecond * seconds); }

TEST(AnimCurve, TakesKeysOfItsOwnKind)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    auto* curve = KNyxAnimCurveKFCurve::Create(manager, "curve");
    // Preset to values other than zero, so that the failed query below shows that stop is left
    // untouched.
    KTime start = 1, stop = 2;
    EXPECT_EQ(curve->KeyAdd(0, KNyxAnimCurveKey()), -1);
    EXPECT_FALSE(curve->KeySet(0, KNyxAnimCurveKey()));
    EXPECT_EQ(curve->Evaluate(0), 0);

    KNyxAnimCurveKFCurveKey key;
    const KNyxAnimCurveKey& anyKey = key;
    EXPECT_EQ(curve->KeyAdd(Seconds(2), anyKey), 0);
    EXPECT_FALSE(curve->GetTimeInterval(start, stop)) << "one key spans no time";
    EXPECT_EQ(stop, KTime(2));
    EXPECT_EQ(curve->KeyGetTangeantMode(0), eTangentAuto);
    EXPECT_EQ(curve->KeyGet(0).GetTime(), Seconds(2));

    // Index 1 equals the key count here, so KeySet appends a second key instead of changing one.
    curve->KeySet(1, Seconds(3), 5, eInterpolationLinear);
    EXPECT_TRUE(curve->GetTimeInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(2), Seconds(3)));
    // This puts key 0 behind key 1, which is at 3 seconds; the time is restored before the curve
    // is stored.
    curve->KeySetTime(0, Seconds(4));
    EXPECT_EQ(curve->KeyGetTime(0), Seconds(4)) << "keys are not reordered";
    curve->KeySetTime(0, Seconds(2));

    auto* copy = KNyxAnimCurveKFCurve::Create(manager, "copy");
    KMemoryFieldFile file(true, [&](KNyx& file) { curve->Store(&file); });
    EXPECT_TRUE(copy->Retrieve(&file));
    EXPECT_EQ(copy->KeyGetCount(), 2);
    EXPECT_EQ(copy->KeyGetValue(1), 5);
    KMemoryFieldFile empty(true, [](KNyx&) {});
    EXPECT_FALSE(copy->Retrieve(&empty));
    manager->Destroy();
}

TEST(AnimCurve, HoldsTheValueOfAStepUntilTheNextKey)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    auto* curve = KNyxAnimCurveKFCurve::Create(manager, "visibility");
    curve->KeySet(0, Seconds(0), 1, eInterpolationConstant);
    KFCurveKey key;
    key.Set(Seconds(2), 3, eInterpolationConstant);
    EXPECT_TRUE(curve->GetKFCurve().KeySet(1, key));
    curve->KeySet(2, Seconds(4), 5, eInterpolationConstant);
    EXPECT_EQ(curve->Evaluate(Seconds(1)), 1);
    EXPECT_EQ(curve->Evaluate(Seconds(3)), 3);

    KFCurve moves;
    moves.KeySet(0, Seconds(0), 1);
    moves.KeySet(1, Seconds(2), 3, eInterpolationLinear);
    moves.KeySet(2, Seconds(4), 5);
    // Replaces the interpolation of the existing keys: the linear key 1 would give 4 at 3 seconds,
    // the step gives 3.
    moves.KeyTangeantSetInterpolation(false, eInterpolationConstant);
    EXPECT_EQ(moves.Evaluate(Seconds(1)), 1);
    EXPECT_EQ(moves.Evaluate(Seconds(3)), 3);
    moves.KeyTangeantSetInterpolation(false, eInterpolationCubic);
    EXPECT_EQ(moves.KeyGetTangeantMode(0), eTangentAuto);
    manager->Destroy();
}
