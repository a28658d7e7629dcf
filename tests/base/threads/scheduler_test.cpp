#include "nyxfilesdk/base/threads/scheduler.h"

#include "nyxfilesdk/base/threads/start_up.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

/// Runs what is due and returns the tasks that were released.
std::vector<KMpTask*> RunDue(KMpScheduler& scheduler, KMpWorkerGroup& workers)
{
    std::vector<KMpTask*> released;
    KMpScheduler::schedule(0, 0, &scheduler, 0, 0);
    while (workers.mQueued.try_acquire())
        released.push_back(static_cast<KMpTask*>(workers.mQueue.Pop()));
    for (KMpTask* task : released)
        task->mFlags &= ~uint64_t(KMpTask::eQueued | KMpTask::eReleased);
    return released;
}

constexpr int64_t kHour = 3'600'000'000;

/// Lets the clock show some hours, also right after the machine's start.
struct LateClock
{
    LateClock() { kMpInfo.mTimeOffset = 10 * kHour; }
    ~LateClock() { kMpInfo.mTimeOffset = 0; }
};

} // namespace

TEST(Scheduler, ReleasesTasksWhenTheyAreDue)
{
    LateClock clock;
    KMpWorkerGroup workers;
    workers.mWorkerCount = 1;
    KMpScheduler scheduler;
    KMpTask repeated, once, later, broken, backwards;
    for (KMpTask* task : {&repeated, &once, &later, &broken, &backwards})
        task->mOwner = &workers;

    // Three runs, of which the last one lies ahead; a rate that has no next run runs once.
    uint64_t now = kMpGetMicroseconds();
    scheduler.add(&repeated, now - 3 * kHour / 2, 1, 3600, 3);
    scheduler.add(&later, now + kHour, 1, 1, 0);
    scheduler.add(&broken, now - kHour, 0, 0, 0);
    scheduler.add(&backwards, now - kHour, -1, 1, 0);
    scheduler.add(&once);
    std::vector<KMpTask*> released = RunDue(scheduler, workers);
    // The second run fell due before the first one was done.
    EXPECT_EQ(released.size(), 4u);
    EXPECT_EQ(workers.mPendingCount, 4);
    EXPECT_EQ(repeated.mRemainingRuns, 1);
    EXPECT_EQ(repeated.mDueTime, now + kHour / 2);
    EXPECT_TRUE(RunDue(scheduler, workers).empty());
}

TEST(Scheduler, RemovesTasks)
{
    KMpWorkerGroup workers;
    KMpScheduler scheduler;
    KMpTask task;
    task.mOwner = &workers;
    scheduler.remove(&task); // is not there
    scheduler.add(&task, kMpGetMicroseconds() + kHour, 1, 1, 0);
    std::thread remover([&] { scheduler.remove(&task); });
    while (task.mFlags & KMpTask::eScheduled)
        RunDue(scheduler, workers);
    remover.join();
    EXPECT_EQ(workers.mPendingCount, 0);
}
