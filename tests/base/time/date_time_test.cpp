/*
 * Checks dates with a time, bare times of day and spans of time, three kinds that share one type.
 * Values go in through parts, seconds, ticks or text, and the tests mostly compare the text that
 * comes out. Refused input falls back to the present, gives an invalid value or records an error
 * to be read with GetLastError. The fixture sets the time zone, because dates count in local time.
 */
#include "nyxfilesdk/base/time/date_time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kFrames = KTime::eFrames30;
constexpr int kMilli = KTime::eFrames1000;

/// Runs each test in a zone with daylight saving time, where dates are most easily wrong.
class LocalDateTime : public testing::Test
{
protected:
    LocalDateTime()
    {
        // Summer time runs from the last Sunday in March to the last in October. Spelled out in
        // full, the rule does not need the zone files of the system.
        setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
        tzset();
    }
    ~LocalDateTime() override
    {
        unsetenv("TZ");
        tzset();
    }
};

KDateTime Date(int year, int month, int day, int hour = 0, int minute = 0)
{
    return KDateTime(year, month, day, hour, minute, 0, 0, kFrames);
}

std::string Text(const KDateTime& value) { return value.GetDateTimeString().Buffer(); }

} // namespace

/// In some countries the standard time is that of summer.
TEST_F(LocalDateTime, KeepsTheDayWhateverTheStandardTimeIs)
{
    for (const char* zone :
         {"Europe/Dublin", "Africa/Casablanca", "Africa/Windhoek", "Europe/Berlin", "UTC"}) {
        SCOPED_TRACE(zone);
        // Replaces the zone of the fixture, whose destructor removes this one too.
        setenv("TZ", zone, 1);
        tzset();
        KDateTime date = Date(2015, 1, 15, 13);
        for (int month = 1; month <= 12; ++month) {
            char expected[40];
            std::snprintf(expected, sizeof expected, "2015/%02d/15 13:00:00'00", month);
            // Thirteen o'clock must stay on both sides of a change of the clocks, and the day must
            // stay the 15th.
            EXPECT_EQ(Text(date), expected);
            date.IncrMonth();
        }
    }
}

TEST_F(LocalDateTime, StepsThroughTheCalendar)
{
    // A day that the target month lacks becomes its last day: 31 January goes to 29 February in
    // 2008 and to 28 February in 2009.
    const struct
    {
        KDateTime date;
        void (KDateTime::*step)();
        const char* expected;
    } cases[] = {
        {Date(2008, 1, 31), &KDateTime::IncrMonth, "2008/02/29 00:00:00'00"},
        {Date(2009, 1, 31), &KDateTime::IncrMonth, "2009/02/28 00:00:00'00"},
        {Date(2008, 12, 15), &KDateTime::IncrMonth, "2009/01/15 00:00:00'00"},
        {Date(2008, 3, 31), &KDateTime::DecrMonth, "2008/02/29 00:00:00'00"},
        {Date(2008, 1, 31), &KDateTime::DecrMonth, "2007/12/31 00:00:00'00"},
        {Date(2008, 2, 29), &KDateTime::IncrYear, "2009/02/28 00:00:00'00"},
    };
    for (auto [date, step, expected] : cases) {
        (date.*step)();
        EXPECT_EQ(Text(date), expected);
    }
    // That day was a Friday; the count starts with 1 for Sunday.
    EXPECT_EQ(Date(1970, 1, 2).GetDayOfWeek(), 6);

    KDateTime date = Date(2008, 3, 29, 23, 30); // the clocks change in the next night
    date.IncrHour(1);
    EXPECT_EQ(Text(date), "2008/03/30 00:30:00'00");
    date.IncrHour(24);
    date.IncrDay(2);
    date.DecrMin(31);
    EXPECT_EQ(Text(date), "2008/03/31 23:59:00'00");
}

TEST_F(LocalDateTime, TakesNowForDatesThatDoNotExist)
{
    time_t seconds = time(nullptr);
    int year = localtime(&seconds)->tm_year + 1900;
    // 30 February, years outside the range that is taken, month 13 and no date at all.
    KDateTime dates[] = {Date(2008, 2, 30), Date(1969, 1, 1), Date(2037, 1, 1), Date(2008, 13, 1),
                         KDateTime()};
    for (const KDateTime& date : dates) {
        EXPECT_GE(date.GetYear(), year);
        // The year may end between reading the clock and building the dates.
        EXPECT_LE(date.GetYear(), year + 1);
        EXPECT_STREQ(date.GetLastError(), "");
    }
    // A rate out of step with the clock leaves the time of day.
    KDateTime time(KDateTime::DATE_TIME, KTime::eNtscFullFrame);
    EXPECT_TRUE(time.IsInTimeOnly());
    EXPECT_TRUE(time.IsInNtscFull());
}

TEST_F(LocalDateTime, CountsSecondsSince1970)
{
    // Half an hour after a midnight in summer, dates are still in the day before.
    double seconds = Date(2008, 7, 1).GetTime() - 1800;
    KDateTime summer(seconds, KDateTime::DATE_TIME, kFrames);
    EXPECT_EQ(Text(summer), "2008/06/30 23:30:00'00");
    EXPECT_EQ(summer.GetTime(), seconds);

    KDateTime time(1, 2, 3, 4, KTime::eNtscFullFrame);
    // Turns the time of day into a date, as the next check shows.
    EXPECT_GT(time.GetTimeNow(), seconds);
    EXPECT_TRUE(time.IsInDateTime());
    EXPECT_GT(KDateTime(INT64_MIN, int64_t(0), KDateTime::DATE_TIME, kFrames).GetYear(), 2037);
}

TEST_F(LocalDateTime, CombinesDatesSpansAndTimes)
{
    KDateTime date = Date(2008, 3, 1, 6);
    KDateTime span(1, 2, 0, 0, 0, kFrames);
    // 25 hours wrap round to 01:00, since a time of day has no days.
    KDateTime time(25, 0, 0, 0, kFrames);
    EXPECT_EQ(Text(time), "01:00:00'00");
    EXPECT_EQ(Text(date + span), "2008/03/02 08:00:00'00");
    EXPECT_EQ(Text(date - time), "2008/03/01 05:00:00'00");
    // 42 hours back: one day and 18 hours, with the sign in front.
    EXPECT_EQ(Text(date - Date(2008, 3, 3)), "-01 18:00:00'00");
    EXPECT_EQ(Text(time - KDateTime(2, 0, 0, 0, kFrames)), "23:00:00'00");
    EXPECT_EQ(Text(span * -2), "-02 04:00:00'00");
    EXPECT_EQ(Text(span / 2), "00 13:00:00'00");
    // Twenty years are about 631 million seconds, and times 46,186,158,000 ticks that passes a
    // signed 64-bit number.
    EXPECT_EQ((Date(2020, 1, 1) - Date(2000, 1, 1)).GetKTime(), KTIME_PLUS_INFINITY);

    // A sum or difference that makes no sense returns the left operand and leaves the error there.
    EXPECT_EQ(date + date, date);
    EXPECT_STREQ(date.GetLastError(), "cannot add two DATE_TIME - KDateTime error: operator + ");
    EXPECT_EQ(span - date, span);
    EXPECT_STREQ(span.GetLastError(),
                 "cannot sub a DATE_TIME from a TIME_SPAN - KDateTime error: operator - ");
    EXPECT_LT(Date(2008, 3, 1, 7), Date(2008, 3, 2, 6));
    EXPECT_LT(span * -1, span);
    EXPECT_NE(span * -1, span);
}

TEST_F(LocalDateTime, ReadsWhatItWrites)
{
    // The sign before the last part tells the rate, so it has to come back unchanged; "-00" keeps
    // the sign of a span shorter than a day.
    for (const char* text : {"2008/02/29 01:02:03'04", "2008/02/29 01:02:03.456", "01 02:03:04'05",
                             "-00 02:03:04;05", "01:02:03:04", "23:59:59,24"}) {
        KDateTime value(text);
        EXPECT_EQ(Text(value), text);
        EXPECT_STREQ(value.GetLastError(), "");
    }
    for (const char* text : {"", "12:30", "1 2 3 4 5 6 7 8"})
        EXPECT_FALSE(KDateTime(text).IsValid()) << text;
    const char* null = nullptr;
    EXPECT_EQ(Text(KDateTime(null)), "");
    EXPECT_STRNE(KDateTime("01:02:03?004").GetLastError(), "");
}

TEST_F(LocalDateTime, ShowsItsPartsInItsRate)
{
    KDateTime time(1, 2, 3, 4, KTime::eNtscFullFrame);
    EXPECT_STREQ(time.GetTimeStringWithRateDesc(), "01:02:03:04NDF");
    EXPECT_STREQ(time.GetNormalTimeString(), "01:02:03");
    // 99 is no rate: the text is filled with nines and an error is kept.
    EXPECT_STREQ(time.GetTimeString(99), "99:99:99:99");
    EXPECT_STREQ(time.GetLastError(), "Unknown rate - KDateTime error: GetTimeString");
    KDateTime date = Date(2008, 3, 1);
    EXPECT_STREQ(date.GetDateTimeStringWithRateDesc(false, 99), "2008/03/01 99:99:99:99???");
    EXPECT_STREQ(date.GetLastError(), "Unknown rate - KDateTime error: GetTimeString");
    EXPECT_STREQ(KDateTime(1, 2, 3, 456, kMilli).GetTimeString(), "01:02:03.456");
    EXPECT_EQ(KDateTime(1, 2, 3, 456, kMilli).GetMilli(), 456);
    EXPECT_EQ(KDateTime(-1.5, KDateTime::TIME_SPAN, kFrames).GetFrameCount(), -45);
    EXPECT_EQ(KDateTime(-1.5, KDateTime::TIME_SPAN, kFrames).GetTime(), -1.5);

    KDateTime packed(12, 34, 56, 7, kFrames);
    KString bytes = packed.GetBCDTimeString();
    // Two decimal digits share a byte, so 34 minutes are 0x34. The length is given because the
    // fifth byte is zero.
    EXPECT_EQ(bytes, KString("\x12\x34\x56\x07\0", 5));
    KDateTime copy;
    copy.SetBCD(reinterpret_cast<const unsigned char*>(bytes.Buffer()), kFrames);
    EXPECT_EQ(copy, packed);

    // 7 is none of the three types; one constructor records an error, the other leaves an invalid
    // value.
    KDateTime wrong(1.0, 7, kFrames);
    EXPECT_STREQ(wrong.GetLastError(), "Wrong Type - KDateTime::Set");
    EXPECT_FALSE(KDateTime(int64_t(0), int64_t(0), 7, kFrames).IsValid());
}
