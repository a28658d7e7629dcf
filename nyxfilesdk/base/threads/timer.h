#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// The ticks of the system's steady clock.
NYXSDK_API int64_t kMpGetTicks();
NYXSDK_API uint64_t kMpTicksToMicroseconds(uint64_t ticks);
NYXSDK_API uint64_t kMpGetMicroseconds();

/// The greatest common divisor; a when b is 0.
NYXSDK_API int64_t kMpGcd(int64_t a, int64_t b);

/// Counts the events of a steady rate. Times are in microseconds. Whole periods are counted exactly, so the
/// count never drifts.
class NYXSDK_API KMpTimer
{
public:
    explicit KMpTimer(int64_t eventsPerSecond = 0) { SetRate(eventsPerSecond, 1); }
    /// Events in so many seconds.
    void SetRate(int64_t events, uint64_t seconds);
    /// Whether there is ever a next event.
    bool IsPeriodic() const { return mRatio > 0; }
    /// The count at a time.
    int64_t GetIndex(int64_t time) const;
    /// The time of an event.
    int64_t GetTime(int64_t index) const;
    uint64_t resolution() const { return uint32_t(mPeriodCount) * 1000u; }

    int64_t mBaseTime = 0; // when the count was mBaseIndex
    int64_t mBaseIndex = 0;
    int64_t mIndex = 0; // for the timer's owner

private:
    // The shortest whole count of microseconds that holds a whole count of events.
    int64_t mPeriodCount;
    int64_t mPeriodLength;
    double mRatio; // events per microsecond
};

} // namespace nyxsdk_cm_infra
