/*
 * Reads the monotonic and real-time clocks as one count of nanoseconds, and leaves conversion
 * between seconds and local calendar time to the C library.
 */
#include "nyxfilesdk/platform/clock.h"

namespace nyxsdk_cm_infra::platform
{
namespace
{

constexpr int64_t kNanosecondsPerSecond = 1'000'000'000;

int64_t ReadClock(clockid_t clock)
{
    timespec time = {};
    clock_gettime(clock, &time);
    return time.tv_sec * kNanosecondsPerSecond + time.tv_nsec;
}

} // namespace

int64_t GetSteadyTime() { return ReadClock(CLOCK_MONOTONIC); }
int64_t GetWallTime() { return ReadClock(CLOCK_REALTIME); }

bool SetWallTime(int64_t nanoseconds)
{
    // Splits the count for the system: 1,500,000,000 becomes 1 second and 500,000,000 nanoseconds.
    timespec time = {nanoseconds / kNanosecondsPerSecond, nanoseconds % kNanosecondsPerSecond};
    return clock_settime(CLOCK_REALTIME, &time) == 0;
}

bool GetLocalTime(int64_t seconds, std::tm& local) { return localtime_r(&seconds, &local); }
int64_t FromLocalTime(std::tm local) { return std::mktime(&local); }

} // namespace nyxsdk_cm_infra::platform
