#pragma once

#include "nyxfilesdk/base/threads/thread.h"
#include "nyxfilesdk/base/threads/timer.h"

#include <atomic>
#include <condition_variable>
#include <map>
#include <semaphore>

namespace nyxsdk_cm_infra
{

/// What a scheduler needs of the workers that run its tasks. A worker waits for mQueued, pops a task, clears
/// its eQueued, runs it and clears its eReleased.
struct KMpWorkerGroup
{
    int64_t mWorkerCount = 0; // without workers, due tasks are left out
    std::atomic<int64_t> mPendingCount = 0;
    KMpLinkStack mQueue;
    std::counting_semaphore<> mQueued{0};
};

/// Something to do, once or again and again. It belongs to whoever adds it.
class KMpTask : public KMpSLink
{
public:
    enum EFlag : uint64_t {
        eReleased = 1, // handed to the workers and not done yet
        eQueued = 2,   // waits in their queue
        eScheduled = 4,
        eRemoved = 8 // shall leave the scheduler
    };

    uint64_t mDueTime = 0; // in microseconds
    KMpTimer mRate;
    int mRemainingRuns = 0; // 0 is without end
    KMpWorkerGroup* mOwner = nullptr;
    std::atomic<uint64_t> mFlags = 0;
};

/// Hands tasks to their workers when they are due. The host calls schedule again and again, from one thread;
/// tasks come and go from any other.
class NYXSDK_API KMpScheduler
{
public:
    /// The task is due now, and again as its own rate and runs say.
    void add(KMpTask* task);
    /// The task is due at the start, in microseconds, and then so many times in so many seconds, until the
    /// runs are used up.
    void add(KMpTask* task, uint64_t start, int64_t times, int64_t seconds, int runs);
    /// Waits until the task is the next one due and schedule has taken it out.
    void remove(KMpTask* task);
    /// Has the form of a system timer's callback; the user is the scheduler.
    static void schedule(unsigned, unsigned, void* user, unsigned long, unsigned long);

private:
    void RunDueTasks();
    static void Release(KMpTask* task);

    std::mutex mMutex;
    std::condition_variable mTakenOut;
    std::multimap<uint64_t, KMpTask*> mTasks; // by due time
};

} // namespace nyxsdk_cm_infra
