#pragma once

#include "nyxfilesdk/base/time/time_value.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

/// The time of a frame comes back from its seconds to the tick. SetSecondDouble cuts off what passes one.
inline KTime GetNearestTime(double seconds)
{
    const double ticks = std::round(seconds * double(KTime::kTicksPerSecond));
    if (std::abs(ticks) < 0x1p63)
        return int64_t(ticks);
    KTime time;
    time.SetSecondDouble(seconds); // too large, or no number
    return time;
}

} // namespace nyxsdk_cm_infra
