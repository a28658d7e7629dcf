// Imports any bytes as a native file, or as COLLADA when they begin with "<". mutator.cc makes native inputs
// that get far.

#include "tests/fuzz/host.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::string fault = ImportAndUse({reinterpret_cast<const char*>(data), size}, size % kHostWayCount);
    if (!fault.empty()) {
        std::fprintf(stderr, "ERROR: %s\n", fault.c_str());
        std::abort();
    }
    return 0;
}
