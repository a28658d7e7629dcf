#include "nyxfilesdk/platform/memory.h"

#include <cstdint>

#include <sys/mman.h>
#include <unistd.h>

namespace nyxsdk_cm_infra::platform
{

void AnnounceFilling(void* block, size_t size)
{
    constexpr size_t kFewPages = 32 << 10;
    constexpr size_t kLargeBlock = 4 << 20; // holds a large page, wherever it begins
    if (size < kFewPages)
        return;
    // The pages at both ends are included, so that the block's mapping stays in one piece and can grow.
    const size_t before = reinterpret_cast<uintptr_t>(block) % size_t(sysconf(_SC_PAGESIZE));
    madvise(static_cast<char*>(block) - before, before + size,
            size < kLargeBlock ? MADV_POPULATE_WRITE : MADV_HUGEPAGE);
}

} // namespace nyxsdk_cm_infra::platform
