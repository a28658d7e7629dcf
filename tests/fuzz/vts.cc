// Imports any bytes as a VTS file. The seeds lie in vts/.

#include "tests/fuzz/host.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (const std::string fault = ImportVtsAndUse({reinterpret_cast<const char*>(data), size});
        !fault.empty()) {
        std::fprintf(stderr, "ERROR: %s\n", fault.c_str());
        std::abort();
    }
    return 0;
}
