#include "nyxfilesdk/base/memory/memory_reserve.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kReserveSize = 1 << 20; // never written to, so it costs addresses alone

struct KThreadReserve
{
    int users = 0;
    bool isSpent = false;
    bool hasFailed = false;
    // For watches
    std::chrono::steady_clock::time_point lastLook = {};
    uint64_t mostAvailable = 0;
    // The two may be different heaps.
    void* ofHandlers = nullptr;
    void* ofNew = nullptr;

    void Release()
    {
        NyxSdkFree(std::exchange(ofHandlers, nullptr));
        ::operator delete(std::exchange(ofNew, nullptr));
    }
};
constinit thread_local KThreadReserve tReserve;
constinit thread_local int tWatchCount = 0;

// The new-handler is one for the process: ours stands in front of the host's while any thread has a reserve.
constinit std::mutex gHandlerMutex;
constinit int gThreadsWithReserve = 0;
constinit std::atomic<std::new_handler> gHostHandler = nullptr;

void OnRefusedNew()
{
    try {
        const std::new_handler hostHandler = gHostHandler;
        if (!hostHandler)
            throw std::bad_alloc();
        hostHandler();
    } catch (const std::bad_alloc&) {
        if (!KMemoryReserve::Spend())
            throw;
    }
}

void LookAtSystem()
{
    constexpr std::chrono::milliseconds kInterval(20); // too short to fill much, and long beside the question
    constexpr int kLeastShare = 16;
    constexpr uint64_t kMostLeft = 1 << 30; // other programs may take most of a large memory meanwhile
    const auto now = std::chrono::steady_clock::now();
    if (now - tReserve.lastLook < kInterval)
        return;
    tReserve.lastLook = now;
    const uint64_t available = platform::GetAvailableMemory();
    tReserve.mostAvailable = std::max(tReserve.mostAvailable, available);
    if (available < std::min(tReserve.mostAvailable / kLeastShare, kMostLeft))
        KMemoryReserve::Spend();
}

} // namespace

KMemoryReserve::KMemoryReserve()
{
    if (tReserve.users++ > 0)
        return;
    {
        const std::lock_guard lock(gHandlerMutex);
        if (gThreadsWithReserve++ == 0)
            gHostHandler = std::set_new_handler(OnRefusedNew);
    }
    // A refusal spends what there is so far.
    tReserve.ofHandlers = NyxSdkMalloc(kReserveSize);
    tReserve.ofNew = ::operator new(kReserveSize, std::nothrow);
    if (tReserve.isSpent || !tReserve.ofNew) {
        tReserve.Release();
        tReserve.isSpent = true;
    }
}

KMemoryReserve::~KMemoryReserve()
{
    if (--tReserve.users > 0)
        return;
    tReserve.Release();
    tReserve = {};
    const std::lock_guard lock(gHandlerMutex);
    if (--gThreadsWithReserve == 0 && std::get_new_handler() == OnRefusedNew)
        std::set_new_handler(gHostHandler);
}

bool KMemoryReserve::IsSpent() { return tReserve.isSpent; }
bool KMemoryReserve::HasFailed() { return tReserve.hasFailed; }

void KMemoryReserve::Checkpoint()
{
    if (tWatchCount > 0)
        LookAtSystem();
    if (tReserve.isSpent)
        throw std::bad_alloc();
}

bool KMemoryReserve::Spend()
{
    if (tReserve.users == 0)
        return false;
    tReserve.hasFailed = std::exchange(tReserve.isSpent, true);
    tReserve.Release();
    return !tReserve.hasFailed;
}

KMemoryWatch::KMemoryWatch()
{
    if (tWatchCount++ == 0)
        tReserve.mostAvailable = 0; // what there was long ago says nothing
}
KMemoryWatch::~KMemoryWatch() { --tWatchCount; }

} // namespace nyxsdk_cm_infra
