// Plays a host with several scenes: the bytes choose its steps.

#include "tests/fuzz/scene_host.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::string fault = PlayHost({data, std::min(size, size_t(300))});
    if (!fault.empty()) {
        std::fprintf(stderr, "ERROR: %s\n", fault.c_str());
        std::abort();
    }
    return 0;
}
