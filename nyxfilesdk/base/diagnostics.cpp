#include "nyxfilesdk/base/diagnostics.h"

#include "nyxfilesdk/base/memory/allocation.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int kMostEvents = 163840;
constexpr int kMostIds = 100;

KAssertHandler gAssertHandler = nullptr;

KDebugTimeEvent* gEvents = nullptr;
std::atomic<int64_t> gEventCount = 0; // of indexes given out, which may be more than there are events
std::atomic<bool> gIsTracing = false;

char gIdNames[kMostIds][KDebugTimeEvent::kTextSize];
int gIdCount = 0;

} // namespace

void KTraceFnc(const char* format, ...)
{
    char text[2048] = "";
    va_list arguments;
    va_start(arguments, format);
    if (format)
        std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    std::fputs(text, stdout);
    std::fflush(stdout);
}

void KRegisterAssertStubFct(KAssertHandler handler) { gAssertHandler = handler; }
void KAssertFailed(const char*, const char*, unsigned long, const char*, bool*) {}

void KTimerTrace_Init() {}

void KTimerTrace_Start()
{
    if (!gEvents)
        gEvents = static_cast<KDebugTimeEvent*>(NyxSdkMalloc(kMostEvents * sizeof(KDebugTimeEvent)));
    gEventCount = 0;
    gIsTracing = gEvents != nullptr;
}

void KTimerTrace_Stop() { gIsTracing = false; }
void KTimerTrace_Release() { gIsTracing = false; }

int KTimerTrace_GetId(const char* name, bool)
{
    name = name ? name : "";
    if (gIdCount == kMostIds)
        return kMostIds - 1;
    for (int id = 0; id < gIdCount; ++id) {
        if (std::strcmp(gIdNames[id], name) == 0)
            return id;
    }
    std::snprintf(gIdNames[gIdCount], sizeof(gIdNames[0]), "%s", name);
    return gIdCount++;
}

int KTimerTrace_GetIdCount() { return gIdCount; }
char* KTimerTrace_GetIdName(int id)
{
    return id >= 0 && id < gIdCount ? gIdNames[id] : const_cast<char*>("");
}

int KTimerTrace(int id, KTime start, KTime stop, int link, float a, float b, float c, const char* text,
                bool isCopied)
{
    if (!gIsTracing.load(std::memory_order_relaxed))
        return -1;
    int64_t index = gEventCount.fetch_add(1);
    if (index >= kMostEvents) {
        gIsTracing = false;
        return int(std::min<int64_t>(index, INT32_MAX));
    }
    KDebugTimeEvent& event = gEvents[index];
    if (link >= 0) {
        if (link < index)
            gEvents[link].mLink = int(index);
        link = link < index ? -2 : -1;
    }
    event.mStart = start;
    event.mStop = stop;
    event.mId = id;
    event.mLink = link;
    event.mValues[0] = a;
    event.mValues[1] = b;
    event.mValues[2] = c;
    event.mReserved = 0;
    event.mText = text ? text : "";
    if (isCopied) {
        size_t length = strnlen(event.mText, KDebugTimeEvent::kTextSize - 1);
        std::memcpy(event.mTextCopy, event.mText, length);
        event.mTextCopy[length] = 0;
        event.mText = event.mTextCopy;
    }
    return int(index);
}

int KTimerPrintf(int id, KTime start, KTime stop, int link, float a, float b, float c, const char* format,
                 ...)
{
    int64_t count = gEventCount;
    if (!gIsTracing || count >= kMostEvents)
        return int(count) - 1;
    char text[56] = "";
    va_list arguments;
    va_start(arguments, format);
    if (format)
        std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    return KTimerTrace(id, start, stop, link, a, b, c, text, true);
}

int KTimerTrace_GetEventCount() { return int(std::min<int64_t>(gEventCount, kMostEvents)); }
KDebugTimeEvent* KTimerTrace_GetEvent(int index)
{
    return index >= 0 && index < KTimerTrace_GetEventCount() ? &gEvents[index] : nullptr;
}

} // namespace nyxsdk_cm_infra
