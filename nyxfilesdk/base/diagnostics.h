#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/time/time_value.h"

namespace nyxsdk_cm_infra
{

/// Prints to standard output, up to 2047 bytes.
__attribute__((format(printf, 1, 2))) NYXSDK_API void KTraceFnc(const char* format, ...);

using KAssertHandler = int (*)(const char*, const char*, unsigned long, const char*, bool);
/// Keeps the host's handler; the library itself reports nothing to it.
NYXSDK_API void KRegisterAssertStubFct(KAssertHandler handler);
NYXSDK_API void KAssertFailed(const char*, const char*, unsigned long, const char*, bool*);

// The timer trace records what took how long, in one buffer for the whole process. Several threads may record
// at once; starting, stopping and the ids are for one.

struct KDebugTimeEvent
{
    static constexpr int kTextSize = 52;

    KTime mStart;
    KTime mStop;
    int mId;
    int mLink; // the event that continues this one, -2 in such an event itself, or what the caller gave
    float mValues[3];
    char mTextCopy[kTextSize];
    int mReserved;
    const char* mText;
};

NYXSDK_API void KTimerTrace_Init();
/// Forgets the events recorded.
NYXSDK_API void KTimerTrace_Start();
NYXSDK_API void KTimerTrace_Stop();
NYXSDK_API void KTimerTrace_Release();

/// The same name gives the same id. After 100 names every one gives 99.
NYXSDK_API int KTimerTrace_GetId(const char* name, bool unused = false);
NYXSDK_API int KTimerTrace_GetIdCount();
NYXSDK_API char* KTimerTrace_GetIdName(int id);

/// Returns the event's index, -1 while nothing is recorded. The link is the index of an earlier event, or
/// negative. Of a copied text 51 bytes are kept; any other must outlive the trace.
NYXSDK_API int KTimerTrace(int id, KTime start, KTime stop, int link, float a, float b, float c,
                           const char* text, bool isCopied);
__attribute__((format(printf, 8, 9))) NYXSDK_API int
KTimerPrintf(int id, KTime start, KTime stop, int link, float a, float b, float c, const char* format, ...);
NYXSDK_API int KTimerTrace_GetEventCount();
NYXSDK_API KDebugTimeEvent* KTimerTrace_GetEvent(int index);

} // namespace nyxsdk_cm_infra
