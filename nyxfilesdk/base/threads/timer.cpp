/*
 * Converts clock ticks to microseconds with the scale in kMpInfo and counts the events of a steady
 * rate. SetRate shortens the rate to its smallest whole period; GetIndex and GetTime count such
 * periods as integers and leave only the rest to floating point. GetSystemTimer chains both steps
 * to give the clock as KTime.
 */
#include "nyxfilesdk/base/threads/timer.h"

#include "nyxfilesdk/base/threads/start_up.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/platform/clock.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

int64_t kMpGetTicks() { return platform::GetSteadyTime(); }

uint64_t kMpTicksToMicroseconds(uint64_t ticks)
{
    // The product may pass 64 bits before the division brings it back.
    unsigned __int128 product = static_cast<unsigned __int128>(ticks) * kMpInfo.mTickMultiplier;
    return uint64_t(product / kMpInfo.mTickDivisor) + uint64_t(kMpInfo.mTimeOffset);
}

uint64_t kMpGetMicroseconds() { return kMpTicksToMicroseconds(uint64_t(kMpGetTicks())); }

int64_t kMpGcd(int64_t a, int64_t b)
{
    while (b) {
        int64_t rest = a % b;
        a = b;
        b = rest;
    }
    return a;
}

void KMpTimer::SetRate(int64_t events, uint64_t seconds)
{
    int64_t microseconds = int64_t(seconds * 1'000'000);
    // 30 events a second share the divisor 10, so 3 events fill 100'000 microseconds.
    int64_t common = kMpGcd(events, microseconds);
    mPeriodCount = common ? events / common : 0;
    mPeriodLength = common ? microseconds / common : 0;
    mRatio = microseconds ? double(events) / double(microseconds) : 0;
}

int64_t KMpTimer::GetIndex(int64_t time) const
{
    if (mPeriodLength == 0)
        return mBaseIndex;
    time -= mBaseTime;
    int64_t periods = time / mPeriodLength;
    // At 30 events a second, 250'000 microseconds are 2 periods of 3 events and 1.5 in the rest,
    // so the count is 7.
    return int64_t(std::floor(double(time % mPeriodLength) * mRatio)) + mPeriodCount * periods + mBaseIndex;
}

int64_t KMpTimer::GetTime(int64_t index) const
{
    if (mRatio == 0)
        return mBaseTime;
    index -= mBaseIndex;
    int64_t periods = index / mPeriodCount;
    return mBaseTime + periods * mPeriodLength + int64_t(double(index % mPeriodCount) / mRatio);
}

KTime KTime::GetSystemTimer()
{
    static const KMpTimer timer(kTicksPerSecond);
    return timer.GetIndex(int64_t(kMpGetMicroseconds()));
}

} // namespace nyxsdk_cm_infra
