#include "nyxfilesdk/objects/values/date_time.h"

#include <chrono>
#include <cstdio>

namespace nyxsdk_cm_infra
{

nyxDateTime::nyxDateTime(int day, int month, int year, int hour, int minute, int second, int millisecond)
{
    setDate(day, month, year);
    setTime(hour, minute, second, millisecond);
}

void nyxDateTime::setDate(int day, int month, int year)
{
    mDay = int8_t(day);
    mMonth = int8_t(month);
    mYear = int16_t(year);
}

void nyxDateTime::setTime(int hour, int minute, int second, int millisecond)
{
    mHour = int8_t(hour);
    mMinute = int8_t(minute);
    mSecond = int8_t(second);
    mMillisecond = int16_t(millisecond);
}

bool nyxDateTime::isValid() const
{
    auto isWithin = [](int value, int first, int last) { return value >= first && value <= last; };
    return isWithin(mMonth, 1, 12) && isWithin(mDay, 1, 31) && isWithin(mHour, 0, 23) &&
           isWithin(mMinute, 0, 59) && isWithin(mSecond, 0, 59) && isWithin(mMillisecond, 0, 999);
}

KString nyxDateTime::toString() const
{
    if (!isValid())
        return KString();
    char text[48];
    std::snprintf(text, sizeof(text), "%02d/%02d/%04d %02d:%02d:%02d.%03d", mDay, mMonth, mYear, mHour,
                  mMinute, mSecond, mMillisecond);
    return text;
}

bool nyxDateTime::fromString(const char* text)
{
    int day, month, year, hour, minute, second, millisecond;
    if (!text || std::sscanf(text, "%02d/%02d/%04d %02d:%02d:%02d.%03d", &day, &month, &year, &hour, &minute,
                             &second, &millisecond) != 7)
        return false;
    nyxDateTime read(day, month, year, hour, minute, second, millisecond);
    if (!read.isValid())
        return false;
    *this = read;
    return true;
}

nyxDateTime nyxDateTime::currentDateTimeGMT()
{
    using namespace std::chrono;
    const auto now = floor<milliseconds>(system_clock::now());
    const auto today = floor<days>(now);
    const year_month_day date(today);
    const hh_mm_ss time(now - today);
    return nyxDateTime(int(unsigned(date.day())), int(unsigned(date.month())), int(date.year()),
                       int(time.hours().count()), int(time.minutes().count()), int(time.seconds().count()),
                       int(time.subseconds().count()));
}

} // namespace nyxsdk_cm_infra
