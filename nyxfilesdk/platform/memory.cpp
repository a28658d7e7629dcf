#include "nyxfilesdk/platform/memory.h"

#include <algorithm>
#include <fstream>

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

namespace
{

/// The first number in the file, or behind one of its words; the other value without any.
uint64_t ReadNumber(const std::string& fileName, const char* word, uint64_t other)
{
    std::ifstream file(fileName);
    for (std::string next; word && next != word && file >> next;) {
    }
    uint64_t number = 0;
    return file >> number ? number : other;
}

} // namespace

uint64_t GetMemoryOfGroup(const std::string& root, const std::string& name)
{
    const std::string folder = root + name + "/";
    uint64_t available = ReadNumber(folder + "memory.max", nullptr, UINT64_MAX); // or "max"
    if (available != UINT64_MAX) {
        // What the system keeps of files and folders counts, and gives way to everything else.
        uint64_t used = ReadNumber(folder + "memory.current", nullptr, 0);
        for (const char* kind : {"inactive_file", "active_file", "slab_reclaimable"})
            used -= std::min(used, ReadNumber(folder + "memory.stat", kind, 0));
        available -= std::min(used, available);
        const uint64_t mostSwap = ReadNumber(folder + "memory.swap.max", nullptr, UINT64_MAX);
        const uint64_t usedSwap = ReadNumber(folder + "memory.swap.current", nullptr, 0);
        available += std::min(mostSwap - std::min(usedSwap, mostSwap),
                              ReadNumber("/proc/meminfo", "SwapFree:", 0) * 1024);
    }
    return name.empty() ? available
                        : std::min(available, GetMemoryOfGroup(root, name.substr(0, name.rfind('/'))));
}

} // namespace nyxsdk_cm_infra::platform
