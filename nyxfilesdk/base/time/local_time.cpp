/*
 * Reads and sets the machine's wall clock as calendar fields of local time, converting between the
 * platform's nanoseconds and std::tm, whose years count from 1900 and months from 0.
 */
#include "nyxfilesdk/base/time/local_time.h"

#include "nyxfilesdk/platform/clock.h"

namespace nyxsdk_cm_infra
{

constexpr int64_t kMilliSecond = 1'000'000; // in nanoseconds

void KLib_GetCurrentLocalTime(kLocalTime& time)
{
    // Seconds and milliseconds both come from this one reading, so they cannot belong to different
    // moments.
    int64_t now = platform::GetWallTime() / kMilliSecond;
    std::tm local = {};
    platform::GetLocalTime(now / 1000, local);
    time = {unsigned(local.tm_year) + 1900,
            unsigned(local.tm_mon) + 1,
            unsigned(local.tm_mday),
            unsigned(local.tm_hour),
            unsigned(local.tm_min),
            unsigned(local.tm_sec),
            unsigned(now % 1000)};
}

bool KLib_SetLocalTime(const kLocalTime& time)
{
    std::tm local = {};
    local.tm_year = int(time.mYear) - 1900;
    local.tm_mon = int(time.mMonth) - 1;
    local.tm_mday = int(time.mDay);
    local.tm_hour = int(time.mHour);
    local.tm_min = int(time.mMinute);
    local.tm_sec = int(time.mSecond);
    local.tm_isdst = -1; // as the calendar says
    int64_t seconds = platform::FromLocalTime(local);
    // -1 stands for a date that could not be converted; the clock is then left alone.
    return seconds != -1 && platform::SetWallTime((seconds * 1000 + time.mMilliSecond) * kMilliSecond);
}

} // namespace nyxsdk_cm_infra
