/*
 * Takes threads through their life: held back, resumed, joined, killed, or merely standing for a
 * thread that runs already. It then checks the counted start and end of the library, the
 * conversion of clock ticks and the event timer. The start-up tests change process-wide state, so
 * starts are matched by ends and the environment is put back. The threads report through atomics
 * on the test's stack, which have to outlive them.
 */
#include "nyxfilesdk/base/threads/thread.h"

#include "nyxfilesdk/base/threads/start_up.h"
#include "nyxfilesdk/base/threads/timer.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/platform/process.h"

#include <gtest/gtest.h>

#include <atomic>
#include <bit>
#include <cstdlib>
#include <thread>

#include <poll.h>

using namespace nyxsdk_cm_infra;

TEST(Thread, RunsWhenResumed)
{
    std::atomic<KMpThread*> self = nullptr;
    KMpThread thread([](void* self) { *static_cast<std::atomic<KMpThread*>*>(self) = kMpSelf(); }, &self, 0,
                     0, true);
    EXPECT_EQ(self, nullptr);
    EXPECT_EQ(thread.state(), 0);
    EXPECT_TRUE(thread.suspend());
    EXPECT_FALSE(thread.prioritize(4));
    KMpPriority priority = 7;
    EXPECT_TRUE(thread.getPriority(priority));
    EXPECT_EQ(priority, 0);
    EXPECT_TRUE(thread.affinity(0));

    EXPECT_TRUE(thread.resume());
    EXPECT_TRUE(thread.join());
    EXPECT_EQ(self, &thread);
    EXPECT_EQ(thread.state(), 2);
    EXPECT_FALSE(thread.suspend());
    // The copy stands for the same thread but has a state of its own: killing the original later
    // turns that one to 4 and leaves the copy at 2.
    KMpThread copy = thread;
    EXPECT_TRUE(thread.kill());
    EXPECT_EQ(thread.state(), 4);
    EXPECT_FALSE(thread.join());
    EXPECT_EQ(copy.state(), 2);
}

TEST(Thread, IsKilledWhereItWaits)
{
    enum { eNew, eBegun, eUnwound };
    std::atomic<int> step = eNew;
    auto waitForStep = [&step](int wanted) {
        while (step != wanted)
            std::this_thread::yield();
    };
    auto wait = [](void* argument) {
        struct Unwound
        {
            // Shows that the killed thread's stack was unwound and its destructors ran.
            ~Unwound() { *mStep = eUnwound; }
            std::atomic<int>* mStep;
        } unwound{static_cast<std::atomic<int>*>(argument)};
        *unwound.mStep = eBegun;
        // Waits without end; POSIX allows a thread to be cancelled here.
        poll(nullptr, 0, -1);
    };
    KMpThread thread(wait, &step);
    KMpThread copy = thread;
    // Killed before this point, the thread might not have built its Unwound yet.
    waitForStep(eBegun);
    EXPECT_TRUE(thread.kill());
    // Holds right after the call, so kill does not return before the unwinding.
    EXPECT_EQ(step, eUnwound);
    EXPECT_EQ(copy.state(), 3);

    // One that never began ends at once, one that never waits is let go.
    step = eNew;
    EXPECT_TRUE(KMpThread(wait, &step, true).kill());
    EXPECT_EQ(step, eNew);
    auto work = [](void* argument) {
        std::atomic<int>& step = *static_cast<std::atomic<int>*>(argument);
        step = eBegun;
        while (step == eBegun) {
        }
        step = eUnwound;
    };
    KMpThread busy(work, &step);
    waitForStep(eBegun);
    EXPECT_FALSE(busy.kill());
    // The thread left behind still reads step, so it has to finish before step goes out of scope.
    step = eNew;
    waitForStep(eUnwound);
}

TEST(Thread, StandsForTheCallingThread)
{
    KMpThread* own = kMpSelf();
    EXPECT_EQ(kMpSelf(), own);
    {
        // Built without a function, the object stands for the calling thread until it is
        // destroyed.
        KMpThread later;
        EXPECT_EQ(kMpSelf(), &later);
    }
    EXPECT_EQ(kMpSelf(), own);

    // What only stands for a thread never ends it, also when another object started it.
    std::atomic<KMpThread*> inner = nullptr;
    auto work = [](void* argument) {
        auto& inner = *static_cast<std::atomic<KMpThread*>*>(argument);
        inner = new KMpThread;
        while (inner)
            std::this_thread::yield();
    };
    KMpThread started(work, &inner);
    while (!inner)
        std::this_thread::yield();
    EXPECT_TRUE(inner.load()->kill());
    delete inner;
    // Lets the loop in work end; join would hang without it.
    inner = nullptr;
    EXPECT_TRUE(started.join());
    EXPECT_EQ(started.state(), 2);

    KMpThread thread;
    EXPECT_EQ(thread.state(), 0);
    EXPECT_FALSE(thread.join());
    EXPECT_TRUE(thread.kill());
    EXPECT_FALSE(thread.kill());
    EXPECT_FALSE(kMpKillProcess(0));
    // Runs the child from the start of the program instead of forking a process that may have
    // threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(kMpKillProcess(-1), testing::ExitedWithCode(1), "");
}

TEST(StartUp, CountsItsUsers)
{
    EXPECT_EQ(kMpInfo.mState, 0u);
    KBaseLib_Terminate();
    KBaseLib_Init();
    KBaseLib_Init();
    KBaseLib_Terminate();
    EXPECT_EQ(kMpInfo.mState, 3u);
    EXPECT_EQ(kMpInfo.mProcessorCount, unsigned(std::popcount(kMpInfo.mProcessorMask)));
    EXPECT_EQ(kMpInfo.mMainThread, kMpSelf());
    // x & -x leaves the lowest set bit, so one processor: 1100 becomes 0100.
    EXPECT_TRUE(kMpSelf()->affinity(kMpInfo.mProcessorMask & -kMpInfo.mProcessorMask));
    EXPECT_TRUE(kMpSelf()->affinity(0));
    EXPECT_EQ(platform::GetProcessorMask(), kMpInfo.mProcessorMask);
    EXPECT_EQ(kMpGetAffinity("ALL", 0), kMpInfo.mProcessorMask);
    KBaseLib_Terminate();
    EXPECT_EQ(kMpInfo.mState, 0u);

    // The first character stands for processor 0: 1 + 4 + 8.
    EXPECT_EQ(kMpGetAffinity("1011", 0), 13u);
    // With no processor chosen the first one is taken; the mask passed as the second argument is
    // what null gives.
    EXPECT_EQ(kMpGetAffinity("0000", 0), 1u);
    EXPECT_EQ(kMpGetAffinity("", 0xF0), 1u);
    EXPECT_EQ(kMpGetAffinity(nullptr, 0xF0), 0xF0u);
}

TEST(StartUp, TakesTheClocksRateFromTheEnvironment)
{
    // 1000000 / 3579545 is shortened by 5; a rate that cannot be used leaves 1 / 1000, a clock of
    // nanoseconds.
    const struct
    {
        const char* rate;
        uint64_t multiplier, divisor;
    } cases[] = {{"3579545", 200000, 715909}, {"0", 1, 1000}, {"fast", 1, 1000}};
    for (const auto& c : cases) {
        setenv("K_SPEED_OVERRIDE", c.rate, 1);
        kMpInit(1);
        EXPECT_EQ(kMpInfo.mTickMultiplier, c.multiplier);
        EXPECT_EQ(kMpInfo.mTickDivisor, c.divisor);
        EXPECT_EQ(kMpTicksToMicroseconds(c.divisor << 40), c.multiplier << 40); // passes 64 bits on the way
        kMpUnInit(1);
    }
    unsetenv("K_SPEED_OVERRIDE");
}

TEST(Timer, CountsEventsWithoutDrift)
{
    KMpTimer timer(30);
    timer.mBaseTime = 500;
    timer.mBaseIndex = 7;
    // Event 8 begins after 33333.3 microseconds, so the whole microsecond before it still belongs
    // to 7.
    EXPECT_EQ(timer.GetIndex(500 + 33333), 7);
    EXPECT_EQ(timer.GetIndex(500 + 33334), 8);
    EXPECT_EQ(timer.GetIndex(500 + 1'000'000'000'000'000), 7 + 30'000'000'000);
    EXPECT_EQ(timer.GetTime(7 + 31), 500 + 1'033'333);
    EXPECT_EQ(KMpTimer(1000).resolution(), 1000u);
    // A rate without events or without time leaves the index at its base.
    for (auto [events, seconds] : {std::pair{0, 0}, {0, 1}, {5, 0}}) {
        timer.SetRate(events, uint64_t(seconds));
        EXPECT_EQ(timer.GetIndex(12345), 7);
    }
    EXPECT_EQ(kMpGcd(12, 0), 12);
    EXPECT_EQ(kMpGcd(0, 5), 5);

    KTime before = KTime::GetSystemTimer();
    EXPECT_GT(before, 0);
    EXPECT_LE(before, KTime::GetSystemTimer());
}
