/*
 * Answers questions about this process and its machine by asking the system anew at each call, and
 * ends the process on request.
 */
#include "nyxfilesdk/platform/process.h"

#include <cstdio>

#include <sched.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace nyxsdk_cm_infra::platform
{

uint64_t GetProcessorMask()
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    // The process id stands for the main thread, so its processors are reported, whichever thread
    // asks. If the call fails, the cleared set gives a mask of 0.
    sched_getaffinity(getpid(), sizeof(processors), &processors);
    uint64_t mask = 0;
    for (int i = 0; i < 64; ++i) {
        if (CPU_ISSET(i, &processors))
            mask |= uint64_t(1) << i;
    }
    return mask;
}

int GetProcessorCount() { return int(sysconf(_SC_NPROCESSORS_ONLN)); }

int GetProcessId() { return int(getpid()); }

KString GetHostName()
{
    utsname system;
    return uname(&system) == 0 ? system.nodename : "";
}

void GetSystemVersion(int& major, int& minor)
{
    major = minor = 0;
    utsname system;
    // A release such as "6.8.0-45-generic" gives 6 and 8. Numbers that cannot be read stay 0.
    if (uname(&system) == 0)
        std::sscanf(system.release, "%d.%d", &major, &minor);
}

// Functions registered with atexit do not run either, and buffered output of stdio is not written.
void EndProcess(int exitCode) { _exit(exitCode); }

} // namespace nyxsdk_cm_infra::platform
