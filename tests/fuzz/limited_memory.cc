// What the system would let a process of 450 MB take. The fuzzer ends at 512 MB, and the library asks how
// much is left before it makes much out of little.

#include <algorithm>
#include <cstdint>
#include <cstdio>

#include <unistd.h>

/// The linker puts this in the place of platform::GetAvailableMemory.
extern "C" uint64_t __wrap__ZN15nyxsdk_cm_infra8platform18GetAvailableMemoryEv()
{
    constexpr uint64_t kMost = 450 << 20;
    unsigned long pages = 0;
    if (std::FILE* numbers = std::fopen("/proc/self/statm", "r")) {
        if (std::fscanf(numbers, "%*u %lu", &pages) != 1)
            pages = 0;
        std::fclose(numbers);
    }
    return kMost - std::min(kMost, uint64_t(pages) * uint64_t(sysconf(_SC_PAGESIZE)));
}
