#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

class KMpThread;

/// What this process knows of its clock and processors. A tick of the clock is a nanosecond, unless the
/// variable "K_SPEED_OVERRIDE" gives another count of ticks per second.
struct KMpInfo
{
    uint64_t mProcessorMask = 0;
    int64_t mTimeOffset = 0; // microseconds added to each time
    uint64_t mTickMultiplier = 1;
    uint64_t mTickDivisor = 1000;
    unsigned mState = 0; // the parts that kMpInit has set up
    unsigned mProcessorCount = 0;
    KMpThread* mMainThread = nullptr;
    int64_t mStartCounter = 0; // the clock's ticks at its set-up
    int64_t mStartTime = 0;    // the same moment in units of 100 nanoseconds since 1601
};

extern NYXSDK_API KMpInfo kMpInfo;

// Bit 0 stands for the clock, bit 1 for the processors and the main thread. Both return the parts that are
// set up.
NYXSDK_API int kMpInit(int flags);
NYXSDK_API int kMpUnInit(int flags);

// Each start needs its end; the last one undoes the first. For one thread.
NYXSDK_API bool KBaseLib_Init();
NYXSDK_API void KBaseLib_Terminate();

/// Reads a mask such as "1011", processor 0 first; "All" is every processor, and null the default. Never 0.
NYXSDK_API uint64_t kMpGetAffinity(const char* text, uint64_t defaultMask);

} // namespace nyxsdk_cm_infra
