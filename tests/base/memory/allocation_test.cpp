/*
 * Tests replacing the allocation functions, which the whole process shares. Counting handlers show
 * which function a call ended up in, and a guard object puts the standard ones back however a test
 * ends.
 */
#include "nyxfilesdk/base/memory/allocation.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <malloc.h>

using namespace nyxsdk_cm_infra;

namespace
{

int gCalls = 0;

void* CountedMalloc(size_t size)
{
    ++gCalls;
    return std::malloc(size);
}

void* DebugMalloc(size_t size, int, const char*, int line)
{
    // Adds the line number instead of 1, so the total tells this handler from the plain one.
    gCalls += line;
    return std::malloc(size);
}

/// Puts the C runtime's functions back when a test ends.
struct RestoredHandlers
{
    ~RestoredHandlers()
    {
        KNyxDefaultMemoryAllocator standard;
        SetMemoryAllocator(&standard);
        SetMallocHandler_Debug(nullptr);
    }
};

} // namespace

TEST(Allocation, InstallsOnlyCompleteSets)
{
    RestoredHandlers restored;
    gCalls = 0;
    KNyxDefaultMemoryAllocator allocator;
    allocator.mMalloc = CountedMalloc;
    // One missing function makes the whole set unfit, so CountedMalloc must not be installed
    // either, and the count stays 0.
    allocator.mMsize = nullptr;
    EXPECT_FALSE(SetMemoryAllocator(nullptr));
    EXPECT_FALSE(SetMemoryAllocator(&allocator));
    NyxSdkFree(NyxSdkMalloc(8));
    EXPECT_EQ(gCalls, 0);

    allocator.mMsize = malloc_usable_size;
    EXPECT_TRUE(SetMemoryAllocator(&allocator));
    char* copy = NyxStrDup("text");
    EXPECT_STREQ(copy, "text");
    NyxSdkFree(copy);
    EXPECT_EQ(gCalls, 1);
    EXPECT_EQ(NyxStrDup(nullptr), nullptr);
}

TEST(Allocation, DebugFormsFallBackToPlainOnes)
{
    RestoredHandlers restored;
    gCalls = 0;
    SetMallocHandler(CountedMalloc);
    NyxSdkFree_Debug(NyxStrDupWC_Debug(u"ab", 1, "file", 100), 1);
    EXPECT_EQ(gCalls, 1);
    SetMallocHandler_Debug(DebugMalloc);
    NyxSdkFree_Debug(NyxStrDupWC_Debug(u"ab", 1, "file", 100), 1);
    EXPECT_EQ(gCalls, 101);
}
