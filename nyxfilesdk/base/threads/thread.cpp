/*
 * Runs threads that can be held back before their start, waited for and ended, on top of
 * std::thread. A started thread and the objects that stand for it share one KState, whose mutex
 * guards its flags and whose mChanged carries the news of the id, the release and the end. The new
 * thread puts the state in its KCurrent, whose destructor notes the end as the thread goes.
 * Starter objects hold a separate pointer whose deleter kills the thread, so the thread's own hold
 * does not keep it alive.
 */
#include "nyxfilesdk/base/threads/thread.h"

#include "nyxfilesdk/base/threads/start_up.h"
#include "nyxfilesdk/base/threads/thread_own.h"
#include "nyxfilesdk/platform/process.h"
#include "nyxfilesdk/platform/thread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <iterator>
#include <system_error>

namespace nyxsdk_cm_infra
{
namespace
{

enum EExit { eRunning, eReturned = 2, eKilled = 3, eNoThread = 4 };

constexpr int kNiceValues[] = {19, 10, 5, 0, -5, -10, -20}; // from the lowest priority on

} // namespace

/// What the objects of a thread and the thread itself share.
struct KMpThread::KState
{
    ~KState()
    {
        // Destroying a joinable std::thread ends the program, and nothing here calls its join.
        if (mThread.joinable())
            mThread.detach();
    }

    /// Whether the thread has ended within this time.
    bool WaitForEnd(std::chrono::milliseconds time)
    {
        std::unique_lock lock(mMutex);
        return mChanged.wait_for(lock, time, [this] { return mExit != eRunning; });
    }

    // True when the thread has ended. One still held back wakes up and returns without calling its
    // entry; one that runs gets 10 ms to finish, then a cancel and 100 ms more.
    bool Kill()
    {
        {
            std::lock_guard lock(mMutex);
            if (mExit != eRunning)
                return true;
            if (mIsKilled || mId == platform::GetThreadId())
                return false; // it was let go before, or would wait for itself
            mIsKilled = !mHasBegun;
        }
        mChanged.notify_all();
        if (WaitForEnd(std::chrono::milliseconds(10)))
            return true;
        {
            std::lock_guard lock(mMutex);
            // Set before the cancel, since ~KCurrent reads it while the thread ends and so records
            // eKilled instead of eReturned.
            mIsKilled = true;
        }
        platform::CancelThread(mThread);
        return WaitForEnd(std::chrono::milliseconds(100));
    }

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::thread mThread; // of a thread that was started here
    KMpThread* mSelf = nullptr;
    // Set before the constructor of KMpThread returns and not changed after, so its methods read
    // it without the lock.
    int mId = 0;
    bool mIsSuspended = true;
    bool mHasBegun = false;
    bool mIsKilled = false;
    int mExit = eRunning;
};

/// The calling thread's state. It notes the thread's end, however that comes about.
struct KMpThread::KCurrent
{
    ~KCurrent()
    {
        if (mState) {
            std::lock_guard lock(mState->mMutex);
            mState->mExit = mState->mIsKilled ? eKilled : eReturned;
            mState->mChanged.notify_all();
        }
    }

    static std::shared_ptr<KState>& Get() { return GetThreadOwn<KCurrent>().mState; }

    std::shared_ptr<KState> mState;
};

KMpThread::KMpThread() : mState(KCurrent::Get())
{
    if (!mState) {
        mState = KCurrent::Get() = std::make_shared<KState>();
        mState->mId = platform::GetThreadId();
        mState->mHasBegun = true;
    }
    std::lock_guard lock(mState->mMutex);
    mState->mSelf = this;
}

KMpThread::KMpThread(Entry entry, void* argument, bool isSuspended)
{
    auto state = std::make_shared<KState>();
    try {
        state->mThread = std::thread(_startup, state, entry, argument);
    } catch (const std::system_error&) {
        // mState stays empty, so state() gives eNoThread and the other methods return false.
        return;
    }
    {
        std::unique_lock lock(state->mMutex);
        state->mChanged.wait(lock, [&] { return state->mId != 0; });
    }
    // The thread holds its state, too, so this pointer is the one that tells when its last object goes.
    mState = std::shared_ptr<KState>(state.get(), [state](KState*) { state->Kill(); });
    mIsStarter = true;
    state->mSelf = this;
    if (!isSuspended)
        resume();
}

KMpThread::KMpThread(Entry entry, void* argument, KMpPriority priority, uint64_t processors, bool isSuspended)
    : KMpThread(entry, argument, true)
{
    // The thread is held back until both are applied, so its entry starts under them. A refusal is
    // ignored, and the thread starts all the same.
    prioritize(priority);
    affinity(processors);
    if (!isSuspended)
        resume();
}

KMpThread& KMpThread::operator=(const KMpThread& other)
{
    if (this != &other) {
        // Done while mState is still the old one; replacing it kills the old thread if this was
        // its last starter object.
        StopBeingSelf();
        mState = other.mState;
        mIsStarter = other.mIsStarter;
    }
    return *this;
}

void KMpThread::StopBeingSelf()
{
    if (!mState)
        return;
    std::lock_guard lock(mState->mMutex);
    if (mState->mSelf == this)
        mState->mSelf = nullptr;
}

void KMpThread::_startup(std::shared_ptr<KState> state, Entry entry, void* argument)
{
    // Comes first, so that the end is noted even for a thread killed before its entry runs.
    KCurrent::Get() = state;
    {
        std::unique_lock lock(state->mMutex);
        state->mId = platform::GetThreadId();
        state->mChanged.notify_all();
        state->mChanged.wait(lock, [&] { return !state->mIsSuspended || state->mIsKilled; });
        if (state->mIsKilled)
            return;
        state->mHasBegun = true;
    }
    entry(argument);
}

bool KMpThread::prioritize(KMpPriority priority)
{
    // Priority -3 picks 19, 0 picks 0 and 3 picks -20.
    return state() == eRunning && priority >= -3 && priority <= 3 &&
           platform::SetThreadNice(mState->mId, kNiceValues[priority + 3]);
}

bool KMpThread::getPriority(KMpPriority& priority) const
{
    int nice = 0;
    if (state() != eRunning || !platform::GetThreadNice(mState->mId, nice))
        return false;
    const int* found = std::ranges::find(kNiceValues, nice);
    if (found != std::end(kNiceValues))
        priority = int(found - kNiceValues) - 3;
    return true;
}

bool KMpThread::affinity(uint64_t mask)
{
    // The system only knows the main thread's present processors, so those at the start count.
    if (mask == 0)
        mask = kMpInfo.mProcessorMask ? kMpInfo.mProcessorMask : platform::GetProcessorMask();
    return state() == eRunning && platform::SetThreadProcessors(mState->mId, mask);
}

bool KMpThread::suspend()
{
    if (!mState)
        return false;
    std::lock_guard lock(mState->mMutex);
    // mHasBegun is set under the same lock, so a suspend that gets in before the thread wakes
    // still takes back an earlier resume.
    mState->mIsSuspended = !mState->mHasBegun;
    return mState->mIsSuspended;
}

bool KMpThread::resume()
{
    if (!mState)
        return false;
    std::lock_guard lock(mState->mMutex);
    mState->mIsSuspended = false;
    mState->mChanged.notify_all();
    return mState->mExit == eRunning;
}

bool KMpThread::join()
{
    if (!mState || mState->mId == platform::GetThreadId())
        return false;
    std::unique_lock lock(mState->mMutex);
    mState->mChanged.wait(lock, [this] { return mState->mExit != eRunning; });
    return true;
}

bool KMpThread::kill()
{
    StopBeingSelf();
    // Emptied first, so this object stands for no thread whatever Kill returns. If this was the
    // last starter pointer, its deleter calls Kill again, which returns at once: the thread has
    // ended, was cancelled before, or is the caller itself.
    std::shared_ptr<KState> state = std::exchange(mState, nullptr);
    return state && (!mIsStarter || state->Kill());
}

int KMpThread::state() const
{
    if (!mState)
        return eNoThread;
    std::lock_guard lock(mState->mMutex);
    return mState->mExit;
}

KMpThread* kMpSelf()
{
    if (const auto& state = KMpThread::KCurrent::Get()) {
        // The lock ends with this block, before the constructor of KMpThread below takes the same
        // mutex.
        std::lock_guard lock(state->mMutex);
        if (state->mSelf)
            return state->mSelf;
    }
    struct KOwn
    {
        KOwn() {}
        KMpThread thread;
    };
    return &GetThreadOwn<KOwn>().thread;
}

bool kMpKillProcess(int process)
{
    if (process == -1)
        platform::EndProcess(1);
    return false;
}

} // namespace nyxsdk_cm_infra
