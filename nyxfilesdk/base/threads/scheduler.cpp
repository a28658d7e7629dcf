#include "nyxfilesdk/base/threads/scheduler.h"

namespace nyxsdk_cm_infra
{

void KMpScheduler::add(KMpTask* task)
{
    std::lock_guard lock(mMutex);
    task->mDueTime = kMpGetMicroseconds();
    task->mFlags |= KMpTask::eScheduled;
    mTasks.emplace(task->mDueTime, task);
}

void KMpScheduler::add(KMpTask* task, uint64_t start, int64_t times, int64_t seconds, int runs)
{
    std::lock_guard lock(mMutex);
    task->mRate.SetRate(times, uint64_t(seconds));
    task->mRate.mBaseTime = int64_t(start);
    task->mRate.mBaseIndex = task->mRate.mIndex = 0;
    task->mRemainingRuns = runs;
    task->mDueTime = start;
    task->mFlags |= KMpTask::eScheduled;
    mTasks.emplace(start, task);
}

void KMpScheduler::remove(KMpTask* task)
{
    std::unique_lock lock(mMutex);
    if (task->mFlags & KMpTask::eScheduled) {
        task->mFlags |= KMpTask::eRemoved;
        mTakenOut.wait(lock, [task] { return !(task->mFlags & KMpTask::eRemoved); });
    }
}

void KMpScheduler::schedule(unsigned, unsigned, void* user, unsigned long, unsigned long)
{
    static_cast<KMpScheduler*>(user)->RunDueTasks();
}

void KMpScheduler::RunDueTasks()
{
    uint64_t now = kMpGetMicroseconds();
    std::lock_guard lock(mMutex);
    while (!mTasks.empty()) {
        KMpTask* task = mTasks.begin()->second;
        bool isRemoved = task->mFlags & KMpTask::eRemoved;
        if (!isRemoved && task->mDueTime > now)
            break;
        mTasks.erase(mTasks.begin());
        if (isRemoved || task->mRemainingRuns == 1 || !task->mRate.IsPeriodic()) {
            task->mFlags &= ~uint64_t(KMpTask::eScheduled | KMpTask::eRemoved);
            mTakenOut.notify_all();
        } else {
            if (task->mRemainingRuns > 0)
                --task->mRemainingRuns;
            task->mDueTime = uint64_t(task->mRate.GetTime(++task->mRate.mIndex));
            mTasks.emplace(task->mDueTime, task);
        }
        // The workers may be done with its last run, and the task gone, as soon as they have it.
        if (!isRemoved)
            Release(task);
    }
}

/// A task that its workers have not finished yet is not given to them again.
void KMpScheduler::Release(KMpTask* task)
{
    KMpWorkerGroup& owner = *task->mOwner;
    if (owner.mWorkerCount < 1 || task->mFlags.fetch_or(KMpTask::eReleased) & KMpTask::eReleased)
        return;
    if (task->mFlags.fetch_or(KMpTask::eQueued) & KMpTask::eQueued) {
        task->mFlags &= ~uint64_t(KMpTask::eReleased);
        return;
    }
    ++owner.mPendingCount;
    owner.mQueue.Push(task);
    owner.mQueued.release();
}

} // namespace nyxsdk_cm_infra
