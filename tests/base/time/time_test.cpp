/*
 * Checks time values counted in ticks, 46,186,158,000 to the second, and their way into parts,
 * frames and text and back. A mode sets the length of a frame, and the custom mode also takes a
 * rate. The mode and the custom rate are global, so the tests that change them hold a
 * RestoredGlobals. Many expected values are exact ticks, because the rounding of single ticks is
 * part of what is checked.
 */
#include "nyxfilesdk/base/time/time_value.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int64_t kFrame30 = KTime::kTicksPerSecond / 30;

/// Puts the global mode and protocol back when a test ends.
struct RestoredGlobals
{
    ~RestoredGlobals()
    {
        // The default mode is not set as such but brings back the first state, 30 frames a second.
        KTime_SetGlobalTimeMode(KTime::eDefaultMode);
        KTime_GetGlobalTimeModeObject();
        KTime_SetGlobalTimeFormat(KTime::eFrameCount);
    }
};

KTime MakeTime(int hour, int minute, int second, int frame, int field, KTime::ETimeMode mode,
               double rate = 0.0)
{
    KTime time;
    time.SetTime(hour, minute, second, frame, field, mode, rate);
    return time;
}

std::array<int64_t, 6> Parts(KTime time, KTime::ETimeMode mode, double rate = 0.0)
{
    // A part still at 7 afterwards was not written, which is what a mode beyond eCustom has to
    // leave.
    std::array<int64_t, 6> p = {7, 7, 7, 7, 7, 7};
    EXPECT_EQ(time.GetTime(p[0], p[1], p[2], p[3], p[4], p[5], mode, rate), mode <= KTime::eCustom);
    return p;
}

std::string Text(KTime time, int detail, KTime::ETimeProtocol protocol,
                 KTime::ETimeMode mode = KTime::eFrames30)
{
    char buffer[27];
    return time.GetTimeString(buffer, detail, mode, protocol);
}

} // namespace

TEST(Time, ConvertsUnits)
{
    KTime time;
    time.SetMilliSeconds(3);
    EXPECT_EQ(time.Get(), 3 * 46'186'158);
    EXPECT_EQ(KTime(-1).GetMilliSeconds(), 0);
    time.SetSecondDouble(-0.5);
    EXPECT_EQ(time.Get(), -23'093'079'000);
    EXPECT_EQ(time.GetSecondDouble(), -0.5);
    for (auto [seconds, ticks] :
         {std::pair{1e9, KTIME_PLUS_INFINITY}, {-INFINITY, KTIME_MINUS_INFINITY}, {NAN, 0}}) {
        time.SetSecondDouble(seconds);
        EXPECT_EQ(time, ticks) << seconds;
    }
}

TEST(Time, WrapsInsteadOfOverflowing)
{
    KTime largest = KTIME_PLUS_INFINITY, smallest = INT64_MIN;
    EXPECT_EQ(largest + 1, smallest);
    EXPECT_EQ(smallest - 1, largest);
    EXPECT_EQ(largest * 2, -2);
    // The positive counterpart does not fit, and the plain division is undefined in C++.
    EXPECT_EQ(smallest / -1, smallest);
    EXPECT_EQ(KTime(5) / 0, 0);
    EXPECT_EQ(KTime(1) * 5'000'000'000, 5'000'000'000);
    EXPECT_EQ(largest++, KTIME_PLUS_INFINITY);
    EXPECT_EQ(--largest, KTIME_PLUS_INFINITY);
}

TEST(Time, SplitsWhatItWasSetTo)
{
    using P = std::array<int64_t, 6>;
    // One second, then the last frame of a second. At 29.97 frames the second on the label is
    // longer than a real one: 30 frames of 1,541,078,334 ticks make 46,232,350,020. Where the
    // table has field 1, the time lies in the second half of the frame.
    const struct
    {
        KTime::ETimeMode mode;
        int64_t second;
        int frame;
        int field;
    } cases[] = {
        {KTime::eFrames120, 46'186'158'000, 119, 0},    {KTime::eFrames48, 46'186'158'000, 47, 0},
        {KTime::eFrames30, 46'186'158'000, 29, 1},      {KTime::eFrames30Drop, 46'186'158'000, 29, 1},
        {KTime::eNtscDropFrame, 46'232'350'020, 29, 1}, {KTime::eNtscFullFrame, 46'232'350'020, 29, 1},
        {KTime::ePal, 46'186'158'000, 24, 1},           {KTime::eFrames1000, 46'186'158'000, 999, 0},
        {KTime::eFrames23976, 46'232'350'020, 23, 0},   {KTime::eCustom, 46'186'158'000, 11, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(MakeTime(0, 0, 1, 0, 0, c.mode, 12.5), c.second) << c.mode;
        KTime time = MakeTime(5, 21, 43, c.frame, c.field, c.mode, 12.5);
        EXPECT_EQ(Parts(time, c.mode, 12.5), (P{5, 21, 43, c.frame, c.field, c.field * 50})) << c.mode;
    }
    // Minus one tick lies in the hour before zero, in its last frame and 99 percent into it.
    EXPECT_EQ(Parts(-1, KTime::eFrames30), (P{-1, 59, 59, 29, 1, 99}));
    EXPECT_EQ(Parts(-1, KTime::ETimeMode(15)), (P{7, 7, 7, 7, 7, 7}));
    // A frame of 23.976 lasts 1,926,347,917.5 ticks; three make 5,779,043,752.5, rounded up, and
    // the field adds half a frame.
    EXPECT_EQ(MakeTime(0, 0, 0, 3, 1, KTime::eFrames23976), KTime(1'926'347'917) * 3 + 2 + 963'173'959);

    KTime time = 5;
    time.SetTime(1, 0, 0, 0, 0, KTime::ETimeMode(15));
    EXPECT_EQ(time, 5);
    time.SetTime(0, 0, 0, 0, 0, 50, KTime::eFrames30);
    EXPECT_EQ(time, kFrame30 / 2);
    time.SetTime(0, 0, 0, 0, 0, 1, KTime::eFrames30);
    EXPECT_EQ(time, 15'395'386);
}

TEST(Time, DropsTwoLabelsAMinute)
{
    // Minute 1 starts with label 02, since 00 and 01 are left out; asked for, 00 means the frame
    // of 02.
    KTime minute = MakeTime(0, 1, 0, 0, 0, KTime::eFrames30Drop);
    EXPECT_EQ(minute, 1800 * kFrame30);
    EXPECT_EQ(MakeTime(0, 1, 0, 2, 0, KTime::eFrames30Drop), minute);
    EXPECT_EQ(Parts(minute, KTime::eFrames30Drop), (std::array<int64_t, 6>{0, 1, 0, 2, 0, 0}));
    // Ten minutes are 18,000 labels less two for each of nine minutes; the tenth drops none. Six
    // times this makes the 107,892 frames of an hour below.
    EXPECT_EQ(MakeTime(0, 10, 0, 0, 0, KTime::eFrames30Drop), 17982 * kFrame30);
    // Every frame of an hour has one label, and the label names that frame.
    for (int64_t frame = 0; frame < 107'892; frame += 7) {
        auto p = Parts(frame * kFrame30, KTime::eFrames30Drop);
        ASSERT_EQ(MakeTime(int(p[0]), int(p[1]), int(p[2]), int(p[3]), 0, KTime::eFrames30Drop),
                  frame * kFrame30);
    }
}

TEST(Time, CountsFromZero)
{
    // With true the count runs from time zero and is cut towards it: a tick more than one frame
    // back is still -1.
    EXPECT_EQ(KTime(-kFrame30 - 1).GetFrame(true, KTime::eFrames30), -1);
    EXPECT_EQ(KTime(kFrame30 * 45).GetSecond(true, KTime::eNtscFullFrame), 1);
    EXPECT_EQ(MakeTime(0, 0, 0, 1, 0, KTime::eFrames1000).GetField(true, KTime::eFrames1000), 2);
    EXPECT_EQ(MakeTime(0, 0, 0, 1, 0, KTime::eCustom, 25.0).GetField(true, KTime::eCustom, 25.0), 2);
    EXPECT_EQ(KTime(1).GetFrame(true, KTime::ETimeMode(15)), 0);
}

// The fallback is 12.5 frames a second: 46,186,158,000 / 12.5 = 3,694,892,640 ticks.
TEST(Time, NeverDividesByAnEmptyFrame)
{
    // Without a usable rate the custom mode falls back on its own.
    for (double rate : {0.0, 1e30, -5.0, HUGE_VAL, double(NAN)})
        EXPECT_EQ(MakeTime(0, 0, 0, 1, 0, KTime::eCustom, rate), 3'694'892'640) << rate;
    KTime second = KTime::kTicksPerSecond;
    EXPECT_EQ(second.GetFrame(true, KTime::eCustom, 46'186'158'000.0), KTime::kTicksPerSecond);
    // A frame is one tick here, and half of it would be none; a field then counts as a whole tick.
    EXPECT_EQ(second.GetField(true, KTime::eCustom, 46'186'158'000.0), KTime::kTicksPerSecond);
}

TEST(Time, FindsTheFrameOfTheGlobalMode)
{
    RestoredGlobals restored;
    EXPECT_EQ(KTime(kFrame30 / 2).GetFramedTime(true), kFrame30);
    EXPECT_EQ(KTime(kFrame30 / 2 - 1).GetFramedTime(true), 0);
    EXPECT_EQ(KTime(-kFrame30 * 6 / 10).GetFramedTime(true), 0);
    EXPECT_EQ(KTime(kFrame30 * 2 - 1).GetFramedTime(false), kFrame30);
    KTime_SetGlobalTimeMode(KTime::eFrames1000);
    // 720 hours are 2,592,000,000 frames, more than an int holds.
    KTime month = MakeTime(30 * 24, 0, 0, 0, 0, KTime::eFrames1000);
    EXPECT_EQ((month + 1).GetFramedTime(), month);
}

TEST(TimeSpan, ContainsAndIntersects)
{
    KTimeSpan forwards(0, 10), backwards(10, 0);
    EXPECT_TRUE(forwards & KTime(0));
    // The lower bound belongs to a span and the upper one does not, whichever comes first.
    EXPECT_FALSE(forwards & KTime(10));
    EXPECT_TRUE(backwards & KTime(0));
    EXPECT_FALSE(backwards & KTime(10));
    EXPECT_FALSE(KTimeSpan(5, 5) & KTime(5));
    EXPECT_EQ(backwards.GetDuration(), 10);
    EXPECT_EQ(backwards.GetSignedDuration(), -10);

    EXPECT_EQ(forwards & KTimeSpan(5, 20), KTimeSpan(5, 10));
    // Spans that touch meet in an empty one, while spans apart or of opposite directions give the
    // default span.
    EXPECT_EQ(forwards & KTimeSpan(10, 20), KTimeSpan(10, 10));
    EXPECT_EQ(forwards & KTimeSpan(20, 5), KTimeSpan());
    EXPECT_EQ(forwards & KTimeSpan(11, 20), KTimeSpan());
    EXPECT_EQ(backwards & KTimeSpan(20, 5), KTimeSpan(10, 5));
}

TEST(TimeMode, LooksUpRatesNamesAndOldNumbers)
{
    RestoredGlobals restored;
    const struct
    {
        // old is the number a mode maps to, fromOld the mode that this number leads to. Some modes
        // share a number, so the way back can end elsewhere: 13 gives 10, and 10 gives 7.
        int mode, old, fromOld;
        double rate;
        const char* name;
    } cases[] = {
        {5, 3, 6, 48, "48 fps"}, {7, 10, 7, 30, "30 Drop"},           {8, 4, 8, 29.97002617, "29.97 drop"},
        {10, 2, 10, 25, "PAL"},  {13, 10, 7, 23.976020936, "23.976"}, {14, 10, 7, 12.5, "Custom"}};
    for (const auto& c : cases) {
        KTime::ETimeMode mode = KTime::ETimeMode(c.mode);
        EXPECT_EQ(KTime_GetOldTimeModeCorrespondance(mode), c.old);
        EXPECT_EQ(KTime_GetTimeModeFromOldValue(c.old), c.fromOld);
        EXPECT_EQ(KTime_GetFrameRate(mode), c.rate);
        EXPECT_EQ(KTime_GetTimeModeFromFrameRate(c.name), mode);
    }
    EXPECT_EQ(KTime_GetTimeModeFromOldValue(12), KTime::eFrames30);
    EXPECT_EQ(KTime_GetFrameRate(KTime::eDefaultMode), 30.0);
    EXPECT_STREQ(KTime_GetTimeModeName(99), "");
    // Rates match within 0.001, so 29.97 finds 29.97002617; 17 matches none and gives 0.
    for (auto [rate, mode] : {std::pair{29.97, 8}, {30.0, 6}, {25.0, 10}, {17.0, 0}})
        EXPECT_EQ(KTime::ConvertFrameRateToTimeMode(rate, 0.001), mode);

    char list[128];
    KTime_GetControlStringList(list, KTime::eFrameCount);
    // The items are split by ~, and the indices below count along this order, from 0.
    EXPECT_STREQ(list, "1000 fps~120 fps~100 fps~60 fps~50 fps~48 fps~30 fps~NTSC Drop~NTSC Full~PAL~24 fps~"
                       "23.976 fps~Custom");
    EXPECT_EQ(KTime_GetFrameRateStringListIndex(KTime::eFrames23976), 11);
    EXPECT_EQ(KTime_GetFrameRateStringListIndex(KTime::eCustom), 12);
    KTime_GetControlStringList(list, KTime::eDefaultProtocol);
    EXPECT_STREQ(list, "");
}

TEST(TimeMode, TakesCustomRatesOfWholeTicks)
{
    RestoredGlobals restored;
    // "NaN" and "inf" are numbers to read, but no rates.
    for (const char* text : {"29.97", "inf", "nan", "0.5", "none"}) {
        // Refused text still returns eCustom but leaves the rate at 12.5. A frame at 29.97 would
        // last about 1,541,079,679.7 ticks, which is not whole.
        EXPECT_EQ(KTime_GetTimeModeFromFrameRate(text), KTime::eCustom);
        EXPECT_EQ(KTime_GetFrameRate(KTime::eCustom), 12.5) << text;
    }
    EXPECT_EQ(KTime_GetTimeModeFromFrameRate("25.0"), KTime::eCustom);
    EXPECT_STREQ(KTime_GetGlobalFrameRateString(KTime::eCustom), "25");

    double nearest = 0;
    // 7 does not divide a second into whole ticks, so the result moves up to 8, with
    // 5,773,269,750; what lies below 1 becomes 1.
    for (auto [rate, expected] : {std::pair{12.5, 12.5}, {7.0, 8.0}, {0.5, 1.0}, {-1e18, 1.0}}) {
        EXPECT_TRUE(KTime_GetNearestCustomFramerate(rate, nearest));
        EXPECT_EQ(nearest, expected);
    }
    EXPECT_FALSE(KTime_GetNearestCustomFramerate(6000.0, nearest));
    EXPECT_FALSE(KTime_GetNearestCustomFramerate(NAN, nearest));
}

TEST(TimeMode, SetsTheGlobalMode)
{
    RestoredGlobals restored;
    EXPECT_EQ(KTime_GetGlobalTimeMode(), KTime::eFrames30);
    KTime::SetGlobalTimeMode(KTime::eCustom, 25.0);
    // The mode is custom already, so this call keeps 25; the free function further down does take
    // the new rate.
    KTime::SetGlobalTimeMode(KTime::eCustom, 50.0);
    EXPECT_EQ(KTime::GetFrameRate(KTime::eDefaultMode), 25.0);
    EXPECT_EQ(MakeTime(0, 0, 0, 1, 0, KTime::eDefaultMode, 10.0), KTime::kTicksPerSecond / 25);
    KTime_SetGlobalTimeMode(KTime::eCustom, 50.0);
    EXPECT_EQ(KTime::GetFrameRate(KTime::eDefaultMode), 50.0);

    // An unknown mode brings back the first state.
    KTime::SetGlobalTimeMode(KTime::eDefaultMode);
    EXPECT_EQ(KTime::GetGlobalTimeMode(), KTime::eFrames30);
    EXPECT_EQ(KTime_GetFrameRate(KTime::eCustom), 12.5);
}

TEST(TimeText, WritesBothForms)
{
    const KTime::ETimeProtocol code = KTime::eTimecode, count = KTime::eFrameCount;
    const KTime half = kFrame30 / 2, frames = KTime(kFrame30) * 45;
    // Detail 5 marks the second half of a frame with a star, 6 adds the percentage and 7 leaves at
    // most the sign. A negative time code counts up from the hour below: minus one second is
    // -01:59:59.
    const struct
    {
        KTime time;
        KTime::ETimeProtocol protocol;
        const char* texts[4]; // details 4 to 7
    } cases[] = {
        {0, code, {"000:00:00.00", "000:00:00.00", "000:00:00.00 (00)", ""}},
        {half, code, {"000:00:00.00", "000:00:00.00*", "000:00:00.00 (50)", ""}},
        {-KTime::kTicksPerSecond, code, {"-01:59:59.00", "-01:59:59.00", "-01:59:59.00 (00)", "-"}},
        {frames, count, {"45", "45", "45 (00)", ""}},
        {frames + half, count, {"45", "45*", "45 (50)", ""}},
        {KTime() - frames, count, {"- 45", "-45", "- 45 (00)", ""}},
        {KTime() - half / 2, count, {"- 0", "- 0*", "- 0 (75)", ""}},
        {KTIME_PLUS_INFINITY, count, {"---", "  ---", "  --- (--)", ""}},
        {INT64_MIN, count, {"---", "- ---", "- --- (--)", ""}},
    };
    for (const auto& c : cases) {
        for (int detail = 4; detail <= 7; ++detail)
            EXPECT_EQ(Text(c.time, detail, c.protocol), c.texts[detail - 4]);
    }
    EXPECT_EQ(Text(0, 1, code), "000");
    EXPECT_EQ(Text(0, 3, code), "000:00:00");
    EXPECT_EQ(Text(KTIME_PLUS_INFINITY, 5, code), "---:--:--.--");
    EXPECT_EQ(Text(INT64_MIN, 6, code), "- ---:--:--.-- (--)");
    EXPECT_EQ(Text(-1, 5, code, KTime::ETimeMode(15)), "-");
}

TEST(TimeText, ReadsBothForms)
{
    const KTime::ETimeProtocol code = KTime::eTimecode, count = KTime::eFrameCount;
    const KTime unchanged = 77;
    const KTime half = kFrame30 / 2, quarter = kFrame30 / 4;
    const KTime clock = MakeTime(1, 2, 3, 4, 0, KTime::eFrames30);
    // A time code is read from the back, so "3" is seconds, while ".5" is frame 5. Negative frame
    // counts with a part of a frame come out one tick nearer to zero: "-0.5" is 1 - half. A
    // percentage after a minus counts up from the frame below, as it is written: "- 1 (75)" is -2
    // + 0.75 frames.
    const struct
    {
        const char* text;
        KTime::ETimeProtocol protocol;
        KTime time;
    } cases[] = {
        {"001:02:03.04", code, clock},
        {"001:02:03.04.5", code, clock + half},
        {"001:02:03.04 (50)", code, clock + half},
        {"02:03.04", code, clock - KTime::kTicksPerSecond * 3600},
        {"3", code, KTime::kTicksPerSecond * 3},
        {".5", code, kFrame30 * 5},
        {"01:02:03;04", code, clock - kFrame30 * 4},
        {"0.0.9(2147483647", code, (KTime(kFrame30) * INT32_MAX + 99) / 100},
        {"-01:59:59.00", code, -KTime::kTicksPerSecond},
        {"- ---:--:--.-- (--)", code, KTIME_MINUS_INFINITY},
        {"", code, unchanged},
        {"0000000000000000001", code, unchanged},
        {"45", count, kFrame30 * 45},
        {"45.5", count, half + kFrame30 * 45},
        {"45*", count, kFrame30 * 45},
        {"45 (25)", count, quarter + kFrame30 * 45},
        {"(50)", count, half},
        {"abc", count, unchanged},
        {"--5", count, unchanged},
        {"- 45", count, -kFrame30 * 45},
        {"- 1*", count, -kFrame30},
        {"-0", count, 0},
        {"-0.5", count, KTime(1) - half},
        {"-1.5", count, KTime(1 - kFrame30) - half},
        {"- 1 (75)", count, KTime(1 - kFrame30) - quarter},
        {"  ---", count, KTIME_PLUS_INFINITY},
        {"- --- (--)", count, KTIME_MINUS_INFINITY},
    };
    for (const auto& c : cases) {
        KTime time = unchanged;
        time.SetTimeString(c.text, KTime::eFrames30, c.protocol);
        EXPECT_EQ(time.Get(), c.time.Get()) << c.text;
    }

    // A writable text is cut at the point while it is read, and the half frame still counts.
    char text[] = "45.5";
    KTime time;
    time.SetTimeString(text, KTime::eFrames30, count);
    EXPECT_STREQ(text, "45");
    EXPECT_EQ(time, half + kFrame30 * 45);
}
