/*
 * Prepares the clock scale and processor data of the process in kMpInfo and takes them down again.
 * KBaseLib_Init counts its callers and lets the first one run kMpInit, which sets up the asked
 * parts that mState lacks; the last KBaseLib_Terminate hands the same flags to kMpUnInit.
 * kMpGetAffinity takes the processor mask from there for "All", so that word depends on the set-up
 * having run.
 */
#include "nyxfilesdk/base/threads/start_up.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/threads/thread.h"
#include "nyxfilesdk/base/threads/timer.h"
#include "nyxfilesdk/platform/clock.h"
#include "nyxfilesdk/platform/process.h"

#include <bit>
#include <cstdlib>
#include <numeric>

namespace nyxsdk_cm_infra
{
namespace
{

enum { eClock = 1, eProcessors = 2, eAll = 7 };

unsigned gStartCount = 0;

void SetUpClock()
{
    uint64_t ticksPerSecond = 0;
    if (const char* text = std::getenv("K_SPEED_OVERRIDE"))
        ParseNumber(text, ticksPerSecond);
    // Zero, as when the variable is not set, would make the divisor below zero, so nanoseconds
    // step in.
    if (ticksPerSecond == 0)
        ticksPerSecond = 1'000'000'000;
    // For 48'000 ticks a second the common divisor is 8'000, which leaves 125 / 6 microseconds a
    // tick.
    uint64_t common = std::gcd(uint64_t(1'000'000), ticksPerSecond);
    kMpInfo.mTickMultiplier = 1'000'000 / common;
    kMpInfo.mTickDivisor = ticksPerSecond / common;
    kMpInfo.mStartCounter = kMpGetTicks();
    kMpInfo.mStartTime = platform::GetWallTime() / 100 + 116'444'736'000'000'000;
    kMpInfo.mState |= eClock;
}

void SetUpProcessors()
{
    kMpInfo.mProcessorMask = platform::GetProcessorMask();
    kMpInfo.mProcessorCount = unsigned(std::popcount(kMpInfo.mProcessorMask));
    if (kMpInfo.mProcessorCount == 0)
        return;
    kMpInfo.mMainThread = new KMpThread;
    kMpInfo.mState |= eProcessors;
}

} // namespace

constinit KMpInfo kMpInfo;

int kMpInit(int flags)
{
    int missing = flags & ~int(kMpInfo.mState);
    if (missing & eClock)
        SetUpClock();
    if (missing & eProcessors)
        SetUpProcessors();
    return int(kMpInfo.mState);
}

int kMpUnInit(int flags)
{
    unsigned ended = kMpInfo.mState & unsigned(flags);
    if (ended & eProcessors) {
        delete kMpInfo.mMainThread;
        kMpInfo.mMainThread = nullptr;
    }
    kMpInfo.mState &= ~ended;
    return int(kMpInfo.mState);
}

bool KBaseLib_Init()
{
    if (gStartCount++ == 0)
        kMpInit(eAll);
    return true;
}

void KBaseLib_Terminate()
{
    if (gStartCount > 0 && --gStartCount == 0)
        kMpUnInit(eAll);
}

uint64_t kMpGetAffinity(const char* text, uint64_t defaultMask)
{
    uint64_t mask = 0;
    if (!text)
        mask = defaultMask;
    else if (EqualNoCase(text, "All"))
        mask = kMpInfo.mProcessorMask;
    // "1011" gives bits 0, 2 and 3, which is 13; "All" holds no '1' and so keeps its mask. The
    // remainder keeps the shift below 64.
    for (int i = 0; text && text[i]; ++i)
        mask |= uint64_t(text[i] == '1') << i % 64;
    return mask ? mask : 1;
}

} // namespace nyxsdk_cm_infra
