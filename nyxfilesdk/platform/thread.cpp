/*
 * Reads and sets the scheduling of single threads by their system number, and cancels a thread
 * through its pthread handle.
 */
#include "nyxfilesdk/platform/thread.h"

#include <cerrno>

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

namespace nyxsdk_cm_infra::platform
{

int GetThreadId() { return gettid(); }

// On Linux each thread has a nice value of its own, so PRIO_PROCESS with a thread's number changes
// that thread alone.
bool SetThreadNice(int thread, int nice) { return setpriority(PRIO_PROCESS, id_t(thread), nice) == 0; }

bool GetThreadNice(int thread, int& nice)
{
    errno = 0; // -1 is a priority, too
    nice = getpriority(PRIO_PROCESS, id_t(thread));
    return errno == 0;
}

// Processors from 64 on cannot be named, so the thread loses them with any mask. A mask that
// leaves no usable processor, such as 0, is refused by the system.
bool SetThreadProcessors(int thread, uint64_t mask)
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int i = 0; i < 64; ++i) {
        if (mask >> i & 1)
            CPU_SET(i, &processors);
    }
    return sched_setaffinity(thread, sizeof(processors), &processors) == 0;
}

void CancelThread(std::thread& thread) { pthread_cancel(thread.native_handle()); }

} // namespace nyxsdk_cm_infra::platform
