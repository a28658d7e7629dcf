/*
 * Writes curves to field files in memory and reads them back, in binary and in text, to fix both
 * the exact form of the stored keys and what survives a round trip. One helper turns the key
 * record of a saved curve into a line of text for comparison; the other goes the opposite way and
 * builds a record from a short line, so that damaged and older records can be tried. Tangents
 * depend on neighbouring keys, which is why many cases place keys beside jumps or keys of another
 * kind.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "tests/fileio/fields/memory_field_file.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int64_t kSecond = KTime::kTicksPerSecond;

/// The values of the record "Key", as a file of text has them.
std::string GetKeyText(KFCurve& curve, bool olderKeyVersion)
{
    KMemoryFieldFile file(false, [&](KNyx& file) { curve.NyxStore(&file, false, false, olderKeyVersion); });
    std::string text;
    file.FieldReadBegin("Key");
    while (file.FieldReadGetRemain() > 0)
        text += (text.empty() ? "" : " ") + std::string(file.FieldReadC());
    return text;
}

/// Reads keys from their values: letters, times in seconds behind an @, and numbers.
std::unique_ptr<KFCurve> ReadKeys(bool isBinary, int version, int count, std::string_view values)
{
    // Version 0 leaves KeyVer out altogether, and the count is written as given even where it
    // disagrees with the values, which is how the tests get damaged records.
    KMemoryFieldFile file(isBinary, [&](KNyx& file) {
        file.FieldWriteD("Default", 0);
        if (version > 0)
            file.FieldWriteI("KeyVer", version);
        file.FieldWriteI("KeyCount", count);
        file.FieldWriteBegin("Key");
        KTokenWalker walker(values, " ");
        for (std::string_view token; walker.Next(token);) {
            double number = 0;
            // Serves as a flag and as an offset: substr(1) drops the @ before the number is
            // parsed, substr(0) keeps the token whole. A token that is no number becomes a single
            // letter, so the word "text" needs its own branch before that test.
            bool isTime = token[0] == '@';
            if (token == "text")
                file.FieldWriteC("text");
            else if (ParseNumber(token.substr(isTime), number) == 0)
                file.FieldWriteCH(token[0]);
            else if (isTime)
                file.FieldWriteT(KTime(int64_t(number * double(kSecond))));
            else
                file.FieldWriteD(number);
        }
        file.FieldWriteEnd();
    });
    return std::unique_ptr<KFCurve>(KFCurveCreate(&file, false, false));
}

std::vector<float> Values(const KFCurve& curve)
{
    std::vector<float> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    return values;
}

using KValues = std::vector<float>;

} // namespace

TEST(CurveRecords, KeepTheSettingsOfACurve)
{
    for (bool isBinary : {false, true}) {
        KFCurve curve, copy;
        float color[] = {0.25f, 0.5f, 0.75f};
        curve.SetColor(color);
        curve.SetValue(0.1f);
        curve.SetPreExtrapolation(eExtrapolationRepetition);
        KMemoryFieldFile withoutKeys(isBinary, [&](KNyx& file) { curve.NyxStore(&file, false, true); });
        // Set beforehand to show that a record without keys leaves it alone. The later read with
        // keys replaces it by the stored constant one.
        copy.SetPostExtrapolation(eExtrapolationKeepSlope);
        ASSERT_TRUE(copy.NyxRetrieve(&withoutKeys, false, true));
        EXPECT_EQ(copy.GetValue(), 0.1f);
        EXPECT_EQ(copy.GetColor()[2], 0.75f);
        // Only a curve with keys stores its extrapolation.
        EXPECT_EQ(copy.GetPreExtrapolation(), eExtrapolationConstant);
        EXPECT_EQ(copy.GetPostExtrapolation(), eExtrapolationKeepSlope);
        EXPECT_FALSE(copy.NyxRetrieve(&withoutKeys));
        EXPECT_EQ(KFCurveCreate(&withoutKeys, false, false), nullptr);

        curve.KeyAppendFast(0, 1);
        curve.SetPreExtrapolationCount(0xFFFFFFFF);
        curve.SetPostExtrapolationCount(3);
        KMemoryFieldFile withKeys(isBinary, [&](KNyx& file) { curve.NyxStore(&file); });
        ASSERT_EQ(KFCurveCreate(&withKeys, &copy, false, false), &copy);
        EXPECT_EQ(copy.GetPreExtrapolation(), eExtrapolationRepetition);
        EXPECT_EQ(copy.GetPreExtrapolationCount(), 0xFFFFFFFF);
        EXPECT_EQ(copy.GetPostExtrapolation(), eExtrapolationConstant);
        EXPECT_EQ(copy.GetPostExtrapolationCount(), 3u);
    }
}

TEST(CurveRecords, KeepAJumpOfTwoKeysAtOneTime)
{
    KFCurve curve, copy;
    for (auto [time, value] : {std::pair(0, 0.f), {1, 5.f}, {1, 10.f}, {2, 12.f}})
        curve.KeySet(curve.KeyGetCount(), time * kSecond, value, eInterpolationLinear);
    KMemoryFieldFile file(true, [&](KNyx& file) { curve.NyxStore(&file); });
    ASSERT_TRUE(copy.NyxRetrieve(&file));
    EXPECT_EQ(Values(copy), (KValues{0, 5, 10, 12}));

    // A curve that begins with one waits at its first key, also before a save.
    curve.KeyRemove(0);
    // Time 0 lies before both keys at one second, and the earlier of the two counts: 5 and not 10.
    EXPECT_EQ(curve.Evaluate(0), 5);
}

TEST(CurveRecords, TellTangentsBesideAJumpAsAllReadThem)
{
    KFCurve curve;
    // The segments beside the jump have slopes of 5 and 2. A parameter of 100 takes the slope of
    // the tangent's own side and -100 that of the other side, so the two -100 turn the tangents
    // between the keys of the jump away from its steep line. The first of these keys is stored one
    // tick early, at 46186157999.
    for (auto [time, value] : {std::pair(KTime(0), 0), {kSecond, 5}, {kSecond, 10}, {2 * kSecond, 12}})
        curve.KeySet(curve.KeyGetCount(), time, float(value));
    // Parameters that lead along the key's own segment alone
    EXPECT_EQ(GetKeyText(curve, false), "0 0 U p 0 100 n n 46186157999 5 U p -100 -100 n n "
                                        "46186158000 10 U p 100 0 n n 92372316000 12 U a n");
    EXPECT_EQ(curve.KeyGetRightAuto(2), 0) << "a save leaves the curve as it was";

    // A left slope of 0 no longer follows the segment's slope of 5, so the key comes back as a
    // broken user key that holds the slope itself.
    curve.KeySetLeftDerivative(1, 0);
    KMemoryFieldFile file(true, [&](KNyx& file) { curve.NyxStore(&file); });
    KFCurve copy;
    ASSERT_TRUE(copy.NyxRetrieve(&file));
    EXPECT_EQ(copy.KeyGetTangeantMode(1), eTangentUserBreak);
    EXPECT_NEAR(copy.KeyGetLeftDerivative(1), 0, 1e-5);

    // TCB tangents have no such parameters.
    KFCurve tcb;
    for (auto [time, value] : {std::pair(0, 0), {1, 5}, {2, 10}})
        tcb.KeySetTCB(time, time * kSecond, float(value));
    // With this jump behind them, the TCB keys are written as broken slopes. The third key lies
    // between slopes of 5 and 10, and its right slope is their mean, 7.5.
    for (const int value : {20, 10})
        tcb.KeySet(tcb.KeyGetCount(), 3 * kSecond, float(value), eInterpolationLinear);
    EXPECT_EQ(GetKeyText(tcb, false), "0 0 U b 5 5 n 46186158000 5 U b 5 7.5 n 92372316000 10 U b 7.5 0 n "
                                      "138558473999 20 L 138558474000 10 L");
}

TEST(CurveRecords, OlderKeysKeepTheirSlopesBehindTCBKeys)
{
    KFCurve curve, copy;
    curve.KeySetTCB(0, KTime(), 0);
    curve.KeySet(1, kSecond, 10, eInterpolationCubic, eTangentAuto | eTangentClamp);
    KMemoryFieldFile file(true, [&](KNyx& file) { curve.NyxStore(&file, false, false, true); });
    ASSERT_TRUE(copy.NyxRetrieve(&file));
    EXPECT_NEAR(copy.Evaluate(kSecond * 3 / 4), curve.Evaluate(kSecond * 3 / 4), 1e-4);
}

TEST(CurveRecords, EasedWaysOfStoredAutomaticKeysStayWhenKeysComeBesideThem)
{
    KFCurve curve, copy;
    curve.KeySet(0, KTime(), 0);
    curve.KeySet(1, kSecond, 100);
    // The segment has a slope of 100. The part of a parameter beyond 500 counts by its square over
    // 250: 158.114 squared over 250 is 100, which cancels that slope at both ends.
    curve.KeySetRightAuto(0, -658.114f); // a slope of 0
    curve.KeySetLeftAuto(1, 658.114f);
    KMemoryFieldFile file(true, [&](KNyx& file) { curve.NyxStore(&file); });
    ASSERT_TRUE(copy.NyxRetrieve(&file));
    // Gives the second key a level segment on its right. Measured against that, a parameter of
    // 658.114 would no longer stand for a slope of 0.
    copy.KeySet(2, 2 * kSecond, 100);
    for (const KTime time : {kSecond / 4, kSecond * 9 / 10})
        EXPECT_NEAR(copy.Evaluate(time), curve.Evaluate(time), 1e-3);
}

TEST(CurveRecords, TellTangentsByLetters)
{
    struct
    {
        unsigned interpolation, mode;
        // The second number belongs to the left side of the next key. For a TCB key the two fill
        // the places of tension and continuity, which is why the bias is set separately below.
        float right, nextLeft;
        const char *text, *olderText;
    } const cases[] = {{eInterpolationConstant, 0, 0, 0, "C s", "C s"},
                       {eInterpolationConstant, eConstantNext, 0, 0, "C n", "C n"},
                       {0, 0, 0, 0, "C s", "C s"},
                       {eInterpolationLinear, 0, 0, 0, "L", "L"},
                       {eInterpolationCubic, 0, 0, 0, "U a n", "U a"},
                       {eInterpolationCubic, eTangentAuto, 0, 0, "U a n", "U a"},
                       {eInterpolationCubic, eTangentAuto | eTangentClamp, 0, 0, "U a c", "U s 2 0 n"},
                       {eInterpolationCubic, eTangentAuto, 50, -50, "U p 50 -50 n n", "U s 2 2 n"},
                       {eInterpolationCubic, eTangentAuto, 0, -50, "U p 0 -50 n n", "U d 2 n"},
                       {eInterpolationCubic, eTangentAutoBreak, 50, 0, "U q 50 0 n n", "U b 2 0 n"},
                       {eInterpolationCubic, eTangentUser, 3, 4, "U s 3 4 n", "U s 3 2 n"},
                       {eInterpolationCubic, eTangentTCB, 3, 4, "U t 3 4 0.5", "U t 3 4 0.5"}};
    for (const auto& [interpolation, mode, right, nextLeft, text, olderText] : cases) {
        KFCurve curve;
        curve.KeySet(0, KTime(0), 0, interpolation, mode, right, nextLeft);
        if (mode == eTangentTCB)
            curve.KeySetDataFloat(0, eDataTCBBias, 0.5f);
        curve.KeySet(1, KTime(kSecond), 2, eInterpolationCubic, eTangentAuto);
        EXPECT_EQ(GetKeyText(curve, false), std::string("0 0 ") + text + " 46186158000 2 U a n");
        // With a single segment of slope 2, parameters of 50 and -50 both still stand for 2, and
        // the older form writes them as that slope. The comparison stops at the time of the second
        // key.
        std::string older = GetKeyText(curve, true);
        EXPECT_EQ(older.substr(0, older.find(" 46186158000")), std::string("0 0 ") + olderText);
    }
}

TEST(CurveRecords, LeaveAnAutomaticKeyBehindOneWithContinuity)
{
    KFCurve curve;
    curve.KeySetTCB(0, KTime(0), 0, 0, 0.5f, 0);
    curve.KeySet(1, KTime(kSecond), 2, eInterpolationCubic, eTangentAuto);
    EXPECT_EQ(GetKeyText(curve, true), "0 0 U t 0 0.5 0 46186158000 2 U a");
}

TEST(CurveRecords, TellWeightsAndTheNextKeysSlope)
{
    struct
    {
        unsigned weightMode;
        float nextLeft;
        const char *text, *olderText;
    } const cases[] = {{0, 0, "a n", "d 0 n"},
                       {0, 7, "p 0 7 n n", "d 7 n"},
                       {eWeightedRight, 0, "p 0 0 r 0.333333343267441 n", "d 0 r 0.333333343267441"},
                       {eWeightedNextLeft, 0, "p 0 0 l 0.666666686534882 n", "d 0 l 0.666666686534882"},
                       {eWeightedMask, 0, "p 0 0 a 0.333333343267441 0.666666686534882 n",
                        "d 0 a 0.333333343267441 0.666666686534882"}};
    for (const auto& [weightMode, nextLeft, text, olderText] : cases) {
        KFCurve curve;
        // One third is 3333 steps of 9999 and two thirds are 6666, so both weights survive storage
        // as the same single-precision numbers.
        curve.KeySet(0, KTime(0), 0, eInterpolationCubic, eTangentAuto, 0, nextLeft, weightMode, 1 / 3.0f,
                     2 / 3.0f);
        // Before a key with slopes of its own, the older form writes the left slope behind the
        // letter d, even where it is 0.
        curve.KeySet(1, KTime(kSecond), 2, eInterpolationCubic, eTangentUserBreak, 5, 6);
        EXPECT_EQ(GetKeyText(curve, false), std::string("0 0 U ") + text + " 46186158000 2 U b 5 6 n");
        EXPECT_EQ(GetKeyText(curve, true), std::string("0 0 U ") + olderText + " 46186158000 2 U b 5 6 n");
    }
}

TEST(CurveRecords, LoseNoGoodKeyBesideADamagedOne)
{
    // Reading has to resume at the next time after a bad key. A key that is not later than the
    // last one kept is dropped: after 10 seconds, the keys at 5, 7 and 10 all go. The count is an
    // upper bound, and the end of the values stops the reading earlier, so two billion announced
    // keys give the two that are there.
    struct
    {
        bool isBinary;
        int count;
        const char* keys;
        KValues values;
    } const cases[] = {
        {true, 3, "@0 1 L 7 text @1 2 L x @2 3 L", {1, 2, 3}},       // more values than expected
        {true, 3, "@0 1 L @1 L @2 3 L", {1, 3}},                     // no value
        {true, 3, "@0 1 U s 5 5 @1 2 U ? 5 @2 3 U s 1 1 n", {1, 3}}, // no weights, and unknown tangents
        {false, 4, "@10 1 L @5 2 L @7 3 L @10 4 L", {1}},            // out of order
        {false, 4, "@0 1 L @1 2 L @1 3 L @2 4 L", {1, 2, 4}},        // twice the same time
        {false, 2, "@0 1 L @1 2 L @2 3 L", {1, 2}},
        {true, 2'000'000'000, "@0 1 L @1 2 L", {1, 2}},
        {false, 2'000'000'000, "@0 1 L @1 2 L @2", {1, 2}},
        {true, -5, "@0 1 L", {}},
        {true, 5, "", {}}};
    // Dereferencing relies on a curve being returned even when it has no keys, as for a count of
    // -5 or an empty record.
    for (const auto& [isBinary, count, keys, values] : cases)
        EXPECT_EQ(Values(*ReadKeys(isBinary, 4005, count, keys)), values) << keys;
}

TEST(CurveRecords, ReadKeysOfOlderVersions)
{
    struct
    {
        int version;
        const char* keys;
        unsigned interpolation, mode; // of the middle key
        // In the first row the middle key has the value 2 and handles that end at 4 and 8, a third
        // of a second away: (2 - 4) * 3 gives -6 and (8 - 2) * 3 gives 18.
        float left, right;
    } const cases[] = {
        // Values at the ends of the tangents
        {0, "@0 0 B b 0 1 @1 2 B b 4 8 @2 0 B b 3 0", eInterpolationCubic, eTangentUserBreak, -6, 18},
        {0, "@0 0 H u 3 @1 2 H u 4 @2 0 H a", eInterpolationCubic, eTangentUser, 4, 4},
        {0, "@0 0 T 0 0 0 @1 2 T 0 0 0 @2 0 T 0 0 0", eInterpolationCubic, eTangentTCB, 0, 0},
        // After a linear key, an automatic one goes on in its direction.
        {4001, "@0 0 L @1 2 U a @2 0 U a", eInterpolationCubic, eTangentAuto, 2, 2},
        {4001, "@0 0 U a @1 2 L @2 0 U a", eInterpolationLinear, 0, 2, -2},
        {4003, "@0 0 C @1 2 C @2 0 C", eInterpolationConstant, 0, 0, 0},
        {4004, "@0 0 C n @1 2 C n @2 0 C s", eInterpolationConstant, eConstantNext, 0, 0},
        {4004, "@0 0 U d 5 n @1 2 U s 5 6 n @2 0 U a", eInterpolationCubic, eTangentUser, 5, 5},
    };
    // The keys are a second apart. An automatic middle key between slopes of 2 and -2 would lie
    // flat at their mean; behind a linear key of version 4001 it has to show 2 on both sides.
    for (const auto& [version, keys, interpolation, mode, left, right] : cases) {
        for (bool isBinary : {false, true}) {
            auto curve = ReadKeys(isBinary, version, 3, keys);
            ASSERT_EQ(curve->KeyGetCount(), 3) << keys;
            EXPECT_EQ(curve->KeyGetInterpolation(1), interpolation) << keys;
            EXPECT_EQ(curve->KeyGetTangeantMode(1), mode) << keys;
            EXPECT_FLOAT_EQ(curve->KeyGetLeftDerivative(1), left) << keys;
            EXPECT_FLOAT_EQ(curve->KeyGetRightDerivative(1), right) << keys;
        }
    }
}
