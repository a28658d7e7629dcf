/*
 * Keeps a calendar moment, a signed span or a time of day, and turns it into text, frames and
 * seconds and back. A DATE_TIME is split into mDate, the second at which its day starts, and
 * mTime, the ticks since then; the other two types leave mDate at 0, and a span keeps its sign in
 * mSign. Setting a value goes through Reset first, because AdjustDate and AdjustTime, which bring
 * both parts into this form, read the type and the rate. Combine adds and subtracts by the types
 * of both values, and the steps up to a day rest on it, while steps by months set the date anew.
 */
#include "nyxfilesdk/base/time/date_time.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/time/local_time.h"
#include "nyxfilesdk/platform/clock.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdio>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int64_t kSecondsPerDay = 86400;
// Bounding the seconds before they become integers keeps the conversion from double and the sums
// after it within 64 bits.
constexpr int64_t kFarthestDate = 1'000'000'000'000'000; // no calendar reaches that far

struct RateText
{
    int mRate;
    char mSeparator; // before the frames
    const char* mTag;
};

// The separator is also the mark by which Set(text) finds the rate again; a space stands both here
// and in kOtherRate, so it names none.
constexpr RateText kRateTexts[] = {
    {KTime::eFrames30, '\'', "FRM"}, {KTime::eNtscDropFrame, ';', "DF "}, {KTime::eNtscFullFrame, ':', "NDF"},
    {KTime::ePal, ',', "PAL"},       {KTime::eFrames1000, '.', "MS "},    {KTime::eFrames23976, ' ', "DF"},
};
constexpr RateText kOtherRate = {0, ' ', "???"};

const RateText& GetRateText(int rate)
{
    const RateText* text = std::ranges::find(kRateTexts, rate, &RateText::mRate);
    return text == std::end(kRateTexts) ? kOtherRate : *text;
}

int GetDaysOfMonth(int year, int month)
{
    constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return kDays[month - 1] + (month == 2 && year % 4 == 0); // right for all years from 1970 to 2036
}

bool IsDate(int year, int month, int day)
{
    return year >= 1970 && year <= 2036 && month >= 1 && month <= 12 && day >= 1 &&
           day <= GetDaysOfMonth(year, month);
}

/// The second since 1970 at which the day starts, without daylight saving time. Where the standard time is
/// that of summer, such a winter's day would start in the day before.
int64_t GetMidnight(int year, int month, int day)
{
    // tm_isdst is 0 here, which asks for standard time; converting back shows whether that moment
    // still falls on the wanted day.
    std::tm local = {};
    local.tm_year = year - 1900;
    local.tm_mon = month - 1;
    local.tm_mday = day;
    const int64_t midnight = platform::FromLocalTime(local);
    std::tm shown = {};
    platform::GetLocalTime(midnight, shown);
    if (shown.tm_mday == day)
        return midnight;
    local.tm_isdst = -1; // as the calendar says
    return platform::FromLocalTime(local);
}

// The size of INT_MIN does not fit an int, so INT_MAX stands in.
int Magnitude(int number) { return number == INT_MIN ? INT_MAX : std::abs(number); }

struct Clock
{
    int64_t mHour = 0, mMinute = 0, mSecond = 0, mFrame = 0, mField = 0, mResidual = 0;
};

/// The rate whose frames follow the character; milliseconds when it is unknown.
int GetRateFromChar(char separator)
{
    const RateText* text = std::ranges::find(kRateTexts, separator, &RateText::mSeparator);
    return text == std::end(kRateTexts) || separator == ' ' ? KTime::eFrames1000 : text->mRate;
}

/// Zeros, and false, for a rate that is no time mode.
bool Split(KTime time, int rate, Clock& clock)
{
    return time.GetTime(clock.mHour, clock.mMinute, clock.mSecond, clock.mFrame, clock.mField,
                        clock.mResidual, KTime::ETimeMode(rate));
}

Clock Split(KTime time, int rate)
{
    Clock clock;
    Split(time, rate, clock);
    return clock;
}

} // namespace

void KDateTime::Reset(int type, int rate)
{
    mIsValid = true;
    mType = type;
    mRate = rate == -1 ? mRate : rate;
    mSign = 1;
    mTime = 0;
    mDate = 0;
    mLastError.Empty();
}

void KDateTime::SetToTimeNow()
{
    kLocalTime now;
    KLib_GetCurrentLocalTime(now);
    if (mType == DATE_TIME)
        mDate = GetMidnight(int(now.mYear), int(now.mMonth), int(now.mDay));
    // The clock gives milliseconds, so the last number is read at 1000 frames a second whatever
    // mRate is.
    mTime.SetTime(int(now.mHour), int(now.mMinute), int(now.mSecond), int(now.mMilliSecond), 0,
                  KTime::eFrames1000);
}

/// Moves the date to the start of its day and returns the time since then.
KTime KDateTime::AdjustDate()
{
    int year, month, day;
    if (!GetDate(year, month, day))
        return 0;
    int64_t midnight = GetMidnight(year, month, day);
    return KTime(KTime::kTicksPerSecond) * (std::exchange(mDate, midnight) - midnight);
}

/// Carries whole days of the time over into the date.
void KDateTime::AdjustTime()
{
    KTime oneDay;
    oneDay.SetTime(24, 0, 0, 0, 0, KTime::ETimeMode(mRate));
    // The division drops the fraction, so a negative rest needs one more day: -25 hours give -1
    // day and -1 hour, which become -2 days and 23 hours.
    int64_t days = (mTime / oneDay).Get();
    mTime -= oneDay * days;
    if (mTime < 0) {
        mTime += oneDay;
        --days;
    }
    // A time of day has no date to carry into, so 25:00 simply becomes 1:00.
    if (mType != TIME_ONLY)
        mDate += days * kSecondsPerDay;
}

void KDateTime::Set()
{
    Reset(DATE_TIME, mRate);
    SetToTimeNow();
}

void KDateTime::Set(int type, int rate)
{
    Reset(type == DATE_TIME && !IsSyncWithClock(rate) ? TIME_ONLY : type, rate);
    SetToTimeNow();
}

void KDateTime::Set(KTime time, int rate)
{
    Reset(TIME_ONLY, rate);
    mTime = time < 0 ? KTime() - time : time;
    AdjustTime();
}

void KDateTime::Set(int hour, int minute, int second, int frame, int rate)
{
    Reset(TIME_ONLY, rate);
    mTime.SetTime(Magnitude(hour), Magnitude(minute), Magnitude(second), Magnitude(frame), 0,
                  KTime::ETimeMode(mRate));
    AdjustTime();
}

void KDateTime::Set(int year, int month, int day, int hour, int minute, int second, int frame, int rate)
{
    bool isSync = IsSyncWithClock(rate);
    Reset(DATE_TIME, rate);
    // Taken before mRate may change, so that the frame is still read at the rate the caller gave.
    KTime::ETimeMode mode = KTime::ETimeMode(mRate);
    if (!isSync)
        mRate = KTime::eFrames30;
    year = Magnitude(year);
    month = Magnitude(month);
    day = Magnitude(day);
    // Dates outside 1970 to 2036, or such as 30 February, are not refused: the present moment
    // replaces them and the value stays valid.
    if (!IsDate(year, month, day)) {
        SetToTimeNow();
        return;
    }
    mDate = GetMidnight(year, month, day);
    mTime.SetTime(Magnitude(hour), Magnitude(minute), Magnitude(second), Magnitude(frame), 0, mode);
    AdjustTime();
}

void KDateTime::Set(int days, int hours, int minutes, int seconds, int frames, int rate)
{
    Reset(TIME_SPAN, rate);
    // One negative number turns the whole span round, and the others count by their size: -1 day
    // and 2 hours are -26 hours.
    if (std::min({days, hours, minutes, seconds, frames}) < 0)
        mSign = -1;
    // Widened to 64 bits, since 24 times a large day count passes an int; 2 days and 3 hours are
    // 51 hours.
    int64_t allHours = Magnitude(hours) + int64_t(24) * Magnitude(days);
    mTime.SetTime(int(std::min<int64_t>(allHours, INT_MAX)), Magnitude(minutes), Magnitude(seconds),
                  Magnitude(frames), 0, KTime::ETimeMode(mRate));
}

void KDateTime::Set(double seconds, int type, int rate)
{
    Reset(type == DATE_TIME && !IsSyncWithClock(rate) ? TIME_ONLY : type, rate);
    if (mType == DATE_TIME) {
        // NaN and huge numbers must go before the conversion to an integer, which is undefined for
        // them. The sign is dropped.
        seconds = std::isnan(seconds) ? 0 : std::min(std::fabs(seconds), double(kFarthestDate));
        mDate = int64_t(seconds);
        // Only the change to mDate matters here: the next line takes the time from the double
        // again, with its fraction, so the returned one is dropped.
        AdjustDate();
        mTime.SetSecondDouble(seconds - double(mDate));
        AdjustTime(); // in summer, the first hour of a day still belongs to the day before
    } else if (mType == TIME_SPAN || mType == TIME_ONLY) {
        mTime.SetSecondDouble(std::fabs(seconds));
        if (mType == TIME_ONLY)
            AdjustTime();
        else if (seconds < 0 && mTime != 0)
            mSign = -1;
    } else {
        mLastError = "Wrong Type - KDateTime::Set";
    }
}

void KDateTime::Set(int64_t date, KTime time, int type, int rate)
{
    Reset(type, rate);
    if (type == DATE_TIME) {
        // Clamped first, because abs of the lowest 64-bit number would overflow.
        mDate = std::abs(std::clamp(date, -kFarthestDate, kFarthestDate));
        // AdjustDate turns the seconds past midnight into ticks, which join the given time;
        // AdjustTime then carries full days back into the date, also for a negative time.
        mTime = AdjustDate() + time;
        AdjustTime();
    } else if (type == TIME_SPAN) {
        // Ticks count no more than six years.
        __int128 ticks = __int128(date) * KTime::kTicksPerSecond + time.Get();
        // -2 hours are kept as mSign -1 with 2 hours in mTime; a size beyond the range of KTime
        // stops at its infinity.
        mSign = ticks < 0 ? -1 : 1;
        mTime = int64_t(std::min<__int128>(ticks * mSign, KTIME_PLUS_INFINITY));
    } else if (type == TIME_ONLY) {
        mTime = time;
        AdjustTime();
    } else {
        mIsValid = false;
        mLastError = "Wrong type - KDateTime::Set";
    }
}

// Seven numbers are a date with a time, five a span with days and four a time of day; any other
// count, an eighth number included, makes the value invalid. "2024/05/06 10:20:30'12" has seven,
// and the quote before 12 selects eFrames30.
void KDateTime::Set(const char* text)
{
    // How many numbers there are tells what the text holds; the character before the last one tells the rate.
    int n[7] = {};
    int count = 0;
    char separator = 0;
    text = text ? text : "";
    for (const char* c = text; *c;) {
        if (!IsAsciiDigit(*c)) {
            ++c;
        } else if (count < 7) {
            separator = c > text ? c[-1] : 0;
            c += ParseNumber(c, n[count++]);
        } else {
            count = 0;
            break;
        }
    }
    int rate = GetRateFromChar(separator);
    if (count == 7) {
        Set(n[0], n[1], n[2], n[3], n[4], n[5], n[6], rate);
    } else if (count == 5) {
        Set(n[0], n[1], n[2], n[3], n[4], rate);
        // The minus sign is not part of the numbers, so Set saw a positive span.
        mSign = *text == '-' ? -1 : 1;
    } else if (count == 4) {
        Set(n[0], n[1], n[2], n[3], rate);
    } else {
        Reset(DATE_TIME, rate);
        mIsValid = false;
        mLastError = "Invalid text - KDateTime::Set";
        return;
    }
    // The value stays valid here, read at the fallback rate of milliseconds.
    if (separator != GetRateText(rate).mSeparator)
        mLastError = " Unknown rate - KDateTime error: GetRateFromChar";
}

void KDateTime::SetBCD(const unsigned char* bytes, int rate)
{
    // Each half byte is a decimal digit: 0x23 reads as 23, 0x2F as 20 and 0xA5 as 0. The caller
    // must supply four bytes.
    auto read = [](int byte) {
        int tens = byte >> 4, units = byte & 15;
        return tens > 9 ? 0 : units > 9 ? tens : tens * 10 + units;
    };
    Set(read(bytes[0]), read(bytes[1]), read(bytes[2]), read(bytes[3]), rate);
}

bool KDateTime::IsSyncWithClock(int rate) const
{
    rate = rate == -1 ? mRate : rate;
    // For these two rates Set(type, rate) turns a date into a time of day, and the Set that takes
    // a year changes the rate to eFrames30.
    return rate != KTime::eNtscFullFrame && rate != KTime::eFrames30Drop;
}

bool KDateTime::GetDate(int& year, int& month, int& day) const
{
    std::tm local = {};
    // When there is no date the arguments keep their values, so callers start them at 0 or test
    // the result.
    if (!IsInDateTime() || !platform::GetLocalTime(mDate, local))
        return false;
    year = local.tm_year + 1900;
    month = local.tm_mon + 1;
    day = local.tm_mday;
    return true;
}

int KDateTime::GetYear() const
{
    int year = 0, month = 0, day = 0;
    GetDate(year, month, day);
    return year;
}

int KDateTime::GetMonth() const
{
    int year = 0, month = 0, day = 0;
    GetDate(year, month, day);
    return month;
}

int KDateTime::GetDay() const
{
    int year = 0, month = 0, day = 0;
    GetDate(year, month, day);
    // The hour of a span runs past 23, so 51 hours are day 2 here and hour 3 in GetHour.
    return IsInTimeSpan() ? int(Split(mTime, mRate).mHour / 24) : day;
}

int KDateTime::GetDayOfWeek() const
{
    std::tm local = {};
    return IsInDateTime() && platform::GetLocalTime(mDate, local) ? local.tm_wday + 1 : 0;
}

int KDateTime::GetHour() const
{
    int hour = mIsValid ? int(Split(mTime, mRate).mHour) : 0;
    return mType == TIME_SPAN ? hour % 24 : hour;
}

int KDateTime::GetMinute() const { return mIsValid ? int(Split(mTime, mRate).mMinute) : 0; }
int KDateTime::GetSecond() const { return mIsValid ? int(Split(mTime, mRate).mSecond) : 0; }
int KDateTime::GetFrame() const { return mIsValid ? int(Split(mTime, mRate).mFrame) : 0; }
int KDateTime::GetMilli() const { return mIsValid ? int(Split(mTime, KTime::eFrames1000).mFrame) : 0; }

// mDate is 0 for spans and times of day, so one sum serves all three types: seconds since 1970, a
// signed length, or seconds since midnight.
double KDateTime::GetTime() const { return mIsValid ? (mTime.GetSecondDouble() + double(mDate)) * mSign : 0; }

double KDateTime::GetTimeNow()
{
    Set();
    return GetTime();
}

int64_t KDateTime::GetFrameCount() const
{
    return mIsValid ? mTime.GetFrame(true, KTime::ETimeMode(mRate)) * mSign : 0;
}

KString KDateTime::GetDateString(int) const
{
    mLastError.Empty();
    char text[32] = "";
    int year, month, day;
    // A span shows its days where a date would stand, and the minus sign goes here since
    // GetTimeString writes none.
    if (IsInTimeSpan())
        std::snprintf(text, sizeof(text), mSign < 0 ? "-%02d" : "%02d", GetDay());
    else if (GetDate(year, month, day))
        std::snprintf(text, sizeof(text), "%04d/%02d/%02d", year, month, day);
    else if (mIsValid && mType != DATE_TIME)
        mLastError = "unknown date type (NEVER APPEND) - KDateTime error: GetDateString ";
    return text;
}

KString KDateTime::GetTimeString(int rate) const
{
    mLastError.Empty();
    if (!mIsValid)
        return KString();
    rate = rate == -1 ? mRate : rate;
    Clock clock;
    if (!Split(mTime, rate, clock)) {
        mLastError = "Unknown rate - KDateTime error: GetTimeString";
        return "99:99:99:99";
    }
    if (mType == TIME_SPAN)
        clock.mHour %= 24;
    char text[64];
    // Milliseconds need three places: "10:20:30.005" against "10:20:30'05" at eFrames30.
    std::snprintf(text, sizeof(text), "%02d:%02d:%02d%c%0*d", int(clock.mHour), int(clock.mMinute),
                  int(clock.mSecond), GetRateText(rate).mSeparator, rate == KTime::eFrames1000 ? 3 : 2,
                  int(clock.mFrame));
    return text;
}

KString KDateTime::GetTimeStringWithRateDesc(bool, int rate) const
{
    return mIsValid ? GetTimeString(rate) + GetRateText(rate == -1 ? mRate : rate).mTag : KString();
}

KString KDateTime::GetDateTimeString(int rate) const
{
    // The date first: its text empties the last error, which the time's may set.
    KString date = !mIsValid || mType == TIME_ONLY ? KString() : GetDateString() + ' ';
    return date + GetTimeString(rate);
}

KString KDateTime::GetDateTimeStringWithRateDesc(bool, int rate) const
{
    return mIsValid ? GetDateTimeString(rate) + GetRateText(rate == -1 ? mRate : rate).mTag : KString();
}

KString KDateTime::GetKTimeTimeString(int detail) const
{
    char text[32] = "";
    if (mIsValid)
        mTime.GetTimeString(text, detail, KTime::ETimeMode(mRate), KTime::eTimecode);
    return text;
}

KString KDateTime::GetBCDTimeString() const
{
    // 59 packs to 0x59, the form SetBCD reads. The length is passed below because an hour of 0
    // would otherwise end the text.
    auto pack = [](int number) { return char(number / 10 * 16 + number % 10); };
    const char bytes[5] = {pack(GetHour()), pack(GetMinute()), pack(GetSecond()), pack(GetFrame()), 0};
    return KString(bytes, sizeof(bytes));
}

KDateTime KDateTime::Combine(const KDateTime& other, bool isSum) const
{
    // clang-format off
    static constexpr int kSums[3][3] = {       // by the types of both values; -1: they have no sum
        {-1,        DATE_TIME, DATE_TIME},
        {DATE_TIME, TIME_SPAN, TIME_SPAN},
        {DATE_TIME, TIME_SPAN, TIME_ONLY}};
    // Rows are this value's type and columns the other's, both in the order DATE_TIME, TIME_SPAN,
    // TIME_ONLY: a date minus a date is a span.
    static constexpr int kDifferences[3][3] = {
        {TIME_SPAN, DATE_TIME, DATE_TIME},
        {-1,        TIME_SPAN, TIME_SPAN},
        {-1,        TIME_SPAN, TIME_ONLY}};
    // clang-format on
    if (!mIsValid || !other.mIsValid)
        return *this;
    // The cast makes a negative type large, so this one test keeps both table indexes from 0 to 2.
    if (std::max(unsigned(mType), unsigned(other.mType)) > TIME_ONLY) {
        mLastError = isSum ? "unknown date type (NEVER APPEND) - KDateTime error: operator + "
                           : "unknown date type (NEVER APPEND) - KDateTime error: operator - ";
        return *this;
    }
    int type = (isSum ? kSums : kDifferences)[mType][other.mType];
    // Nothing is computed for such a pair: the caller gets this value back, and mLastError tells
    // why.
    if (type < 0) {
        if (isSum)
            mLastError = "cannot add two DATE_TIME - KDateTime error: operator + ";
        else if (mType == TIME_SPAN)
            mLastError = "cannot sub a DATE_TIME from a TIME_SPAN - KDateTime error: operator - ";
        else
            mLastError = "cannot subtract a DATE_TIME from a TIME_ONLY - KDateTime error: operator - ";
        return *this;
    }
    int sign = isSum ? 1 : -1;
    return KDateTime(GetDateOnly() + sign * other.GetDateOnly(), GetKTime() + other.GetKTime() * sign, type,
                     mRate);
}

KDateTime KDateTime::operator+(const KDateTime& other) const { return Combine(other, true); }
KDateTime KDateTime::operator-(const KDateTime& other) const { return Combine(other, false); }

KDateTime KDateTime::operator*(int factor) const
{
    if (IsInDateTime())
        mLastError = "cannot multiply a DATE_TIME - KDateTime error: operator * ";
    return !mIsValid || mType == DATE_TIME ? *this : KDateTime(int64_t(0), GetKTime() * factor, mType, mRate);
}

KDateTime KDateTime::operator/(int divisor) const
{
    if (IsInDateTime() && divisor != 0)
        mLastError = "cannot divide a DATE_TIME - KDateTime error: operator / ";
    return !mIsValid || mType == DATE_TIME || divisor == 0
               ? *this
               : KDateTime(int64_t(0), GetKTime() / divisor, mType, mRate);
}

bool KDateTime::operator==(const KDateTime& other) const
{
    return mIsValid == other.mIsValid && mSign == other.mSign && *this <=> other == 0;
}

std::strong_ordering KDateTime::operator<=>(const KDateTime& other) const
{
    auto dates = GetDateOnly() <=> other.GetDateOnly();
    return dates != 0 ? dates : GetTimeOnly() <=> other.GetTimeOnly();
}

// By the tables in Combine a date stays a date and a span a span, while a time of day wraps at
// midnight.
void KDateTime::Step(int hour, int minute, int second, int frame, bool isForward)
{
    *this = Combine(KDateTime(hour, minute, second, frame, mRate), isForward);
}

void KDateTime::IncrFrame(unsigned count) { Step(0, 0, 0, int(count), true); }
void KDateTime::IncrSec(unsigned count) { Step(0, 0, int(count), 0, true); }
void KDateTime::IncrMin(unsigned count) { Step(0, int(count), 0, 0, true); }
void KDateTime::IncrHour(unsigned count) { Step(int(count), 0, 0, 0, true); }
// A whole day needs a span, because a time of day holds less than 24 hours.
void KDateTime::IncrDay(unsigned count) { *this = *this + KDateTime(int(count), 0, 0, 0, 0, mRate); }
void KDateTime::DecrFrame(unsigned count) { Step(0, 0, 0, int(count), false); }
void KDateTime::DecrSec(unsigned count) { Step(0, 0, int(count), 0, false); }
void KDateTime::DecrMin(unsigned count) { Step(0, int(count), 0, 0, false); }
void KDateTime::DecrHour(unsigned count) { Step(int(count), 0, 0, 0, false); }
void KDateTime::DecrDay(unsigned count) { *this = *this - KDateTime(int(count), 0, 0, 0, 0, mRate); }

void KDateTime::MoveMonth(int count)
{
    int year, month, day;
    if (!GetDate(year, month, day))
        return;
    // Counted from 0 so that the division works across years: January 2024 is 24288, and one month
    // less, 24287, splits into 2023 and month 12.
    int months = year * 12 + month - 1 + count;
    year = months / 12;
    month = months % 12 + 1;
    // The day is cut to the new month's length, so 31 January 2024 moves to 29 February. The time
    // parts are read as arguments, before Set resets them; what is shorter than a frame is lost.
    Set(year, month, std::min(day, GetDaysOfMonth(year, month)), GetHour(), GetMinute(), GetSecond(),
        GetFrame(), mRate);
}

void KDateTime::IncrMonth() { MoveMonth(1); }
void KDateTime::DecrMonth() { MoveMonth(-1); }
void KDateTime::IncrYear() { MoveMonth(12); }
void KDateTime::DecrYear() { MoveMonth(-12); }

KDateTime KDateTime::operator++(int)
{
    IncrFrame(1);
    return *this;
}

KDateTime KDateTime::operator--(int)
{
    DecrFrame(1);
    return *this;
}

bool KDateTime::SetTheTime() const
{
    mLastError.Empty();
    int year, month, day;
    // The system clock takes milliseconds, so the time is split at that rate and not at mRate.
    Clock clock = Split(mTime, KTime::eFrames1000);
    return GetDate(year, month, day) &&
           KLib_SetLocalTime({unsigned(year), unsigned(month), unsigned(day), unsigned(clock.mHour),
                              unsigned(clock.mMinute), unsigned(clock.mSecond), unsigned(clock.mFrame)});
}

} // namespace nyxsdk_cm_infra
