#pragma once

#include <cstdint>
#include <ctime>

/// The clocks of the system.
namespace nyxsdk_cm_infra::platform
{

/// Nanoseconds of a clock that is never set.
int64_t GetSteadyTime();

/// Nanoseconds since 1970, UTC.
int64_t GetWallTime();
/// Sets the clock of the whole machine, which needs the right to do so.
bool SetWallTime(int64_t nanoseconds);

/// The user's calendar and clock at the given second since 1970; false when no year has it.
bool GetLocalTime(int64_t seconds, std::tm& local);
/// The second since 1970 of a local time; -1 when there is none.
int64_t FromLocalTime(std::tm local);

} // namespace nyxsdk_cm_infra::platform
