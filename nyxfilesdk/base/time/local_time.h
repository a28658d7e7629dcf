#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

/// A moment of the user's calendar and clock.
struct kLocalTime
{
    unsigned int mYear = 0;
    unsigned int mMonth = 0; // from 1
    unsigned int mDay = 0;
    unsigned int mHour = 0;
    unsigned int mMinute = 0;
    unsigned int mSecond = 0;
    unsigned int mMilliSecond = 0;

    bool operator==(const kLocalTime&) const = default;
};

NYXSDK_API void KLib_GetCurrentLocalTime(kLocalTime& time);
/// Sets the clock of the whole machine, which needs the right to do so.
NYXSDK_API bool KLib_SetLocalTime(const kLocalTime& time);

} // namespace nyxsdk_cm_infra
