#include "nyxfilesdk/base/memory/memory_reserve.h"

#include "nyxfilesdk/platform/file_system.h"

#include <gtest/gtest.h>

#include <chrono>
#include <new>
#include <optional>

#include <sys/resource.h>
#include <unistd.h>

using namespace nyxsdk_cm_infra;

#ifndef __SANITIZE_ADDRESS__ // which needs more addresses than the limit leaves

namespace
{

/// Whether a checkpoint ends the work, some time after the last one.
bool EndsAtCheckpoint()
{
    constexpr std::chrono::milliseconds kBetweenLooks(30);
    for (const auto start = std::chrono::steady_clock::now();
         std::chrono::steady_clock::now() - start < kBetweenLooks;) {
    }
    try {
        KMemoryReserve::Checkpoint();
        return false;
    } catch (const std::bad_alloc&) {
        return true;
    }
}

/// Lets the system have next to nothing left for the process.
void TakeMemoryAway()
{
    rlimit limit;
    getrlimit(RLIMIT_AS, &limit);
    limit.rlim_cur = std::min<uint64_t>(platform::GetAvailableMemory() / 100, 512 << 20);
    setrlimit(RLIMIT_AS, &limit);
}

} // namespace

TEST(MemoryReserveDeathTest, WatchedWorkEndsBeforeTheSystemHasNothingLeft)
{
    auto work = [](bool isWatched) {
        const KMemoryReserve reserve;
        std::optional<KMemoryWatch> watch;
        if (isWatched)
            watch.emplace();
        const bool endsBefore = EndsAtCheckpoint();
        TakeMemoryAway();
        _exit(!endsBefore && EndsAtCheckpoint() == isWatched ? 0 : 1);
    };
    EXPECT_EXIT(work(true), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(work(false), testing::ExitedWithCode(0), "");
}

#endif
