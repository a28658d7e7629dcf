// Reads any bytes as a file with the extension that the build names.

#include "tests/fuzz/host.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::string fault =
        ImportAndUse(FUZZ_EXTENSION, {reinterpret_cast<const char*>(data), size}, size % kHostWayCount);
    if (!fault.empty()) {
        std::fprintf(stderr, "ERROR: %s\n", fault.c_str());
        std::abort();
    }
    return 0;
}
