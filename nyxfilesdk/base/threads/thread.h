#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/base/threads/mutex.h"

#include <cstdint>
#include <memory>

namespace nyxsdk_cm_infra
{

/// From -3, the lowest, to 3. Raising it needs rights.
using KMpPriority = int;

/// A thread. Copies stand for the same thread; when the last of those that started it goes, it is killed.
class NYXSDK_API KMpThread
{
public:
    using Entry = void (*)(void* argument);

    /// Stands for the calling thread.
    KMpThread();
    /// Starts a thread, or keeps it waiting for resume.
    KMpThread(Entry entry, void* argument, bool isSuspended = false);
    KMpThread(Entry entry, void* argument, KMpPriority priority, uint64_t processors,
              bool isSuspended = false);
    KMpThread(const KMpThread&) = default;
    KMpThread& operator=(const KMpThread& other);
    ~KMpThread() { StopBeingSelf(); }

    // These return false when there is no thread, or when the system refuses.
    bool prioritize(KMpPriority priority);
    /// Leaves the argument alone when the system's priority is none of the seven.
    bool getPriority(KMpPriority& priority) const;
    /// Bit n lets the thread run on processor n; 0 stands for all processors of the process.
    bool affinity(uint64_t mask);
    /// Only a thread that has not begun can wait.
    bool suspend();
    bool resume();
    /// Waits for the thread's end.
    bool join();
    /// Lets go of the thread. One that was started here and still runs after 10 ms is asked to end where it
    /// waits next, which unwinds its stack; false when it does not.
    bool kill();

    /// 0 while the thread runs, 2 after its end, 3 after it was killed, 4 when there is none.
    int state() const;

private:
    struct KState;
    struct KCurrent;
    friend NYXSDK_API KMpThread* kMpSelf();
    void StopBeingSelf();
    static void _startup(std::shared_ptr<KState> state, Entry entry, void* argument);

    std::shared_ptr<KState> mState;
    bool mIsStarter = false; // else it only stands for a thread, which it never ends
};

/// What stands for the calling thread: the object that started it or was last made on it, and while there is
/// none, one that lives as long as the thread.
NYXSDK_API KMpThread* kMpSelf();

/// Ends this process with the exit code 1 when given -1; any other number stands for no process.
NYXSDK_API bool kMpKillProcess(int process);

using KMpCriticalSection = knyxmp::KNyxMutex;
using KMpCriticalSectionLock = knyxmp::KNyxMutexHelper;

/// Base of what stands in a link stack.
class KMpSLink
{
public:
    KMpSLink* set(KMpSLink* next) { return mNext = next; }
    KMpSLink* next() const { return mNext; }

private:
    KMpSLink* mNext = nullptr;
};

/// A stack of links for any number of threads.
class KMpLinkStack
{
public:
    void Push(KMpSLink* link)
    {
        std::lock_guard lock(mMutex);
        link->set(mTop);
        mTop = link;
    }
    /// Null when the stack is empty.
    KMpSLink* Pop()
    {
        std::lock_guard lock(mMutex);
        KMpSLink* top = mTop;
        if (top)
            mTop = top->next();
        return top;
    }

private:
    std::mutex mMutex;
    KMpSLink* mTop = nullptr;
};

} // namespace nyxsdk_cm_infra
