// What a file may cost.

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include <unistd.h>

// The linker puts the two functions in the place of those without "__wrap_".
extern "C" {

/// What the system would let a process of 450 MB take. The fuzzer ends at 512 MB, and the library asks how
/// much is left before it makes much out of little.
uint64_t __wrap__ZN15nyxsdk_cm_infra8platform18GetAvailableMemoryEv()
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

int __real_LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

/// Two seconds of processor time: the fuzzer's own limit also counts the time that a busy machine takes away.
int __wrap_LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::clock_t start = std::clock();
    const int result = __real_LLVMFuzzerTestOneInput(data, size);
    const double seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    if (seconds > 2) {
        std::fprintf(stderr, "ERROR: %.1f seconds for one file\n", seconds);
        std::abort();
    }
    return result;
}
}
