/*
 * Tests aligned allocation, a pool of blocks of one size, and a pool that keeps freed blocks for
 * reuse by size. Contents are written near the end of a block or all over it, so that a short copy
 * or missing clearing would show.
 */
#include "nyxfilesdk/base/memory/memory_pool.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

using namespace nyxsdk_cm_infra;

TEST(AlignedAllocation, KeepsDataWhenTheAlignmentChanges)
{
    void* block = kMallocAligned(1000, 16);
    // The 8 bytes, with the terminator, fill 990 to 997 of 1000.
    std::strcpy(static_cast<char*>(block) + 990, "the end");
    for (uint32_t alignment : {4096u, 1u, 64u}) {
        block = kReallocAligned(block, 1000, alignment);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
        EXPECT_STREQ(static_cast<char*>(block) + 990, "the end");
    }
    EXPECT_EQ(kReallocAligned(block, 0, 16), nullptr);
    // Adding the alignment to this size would wrap round to 7, so it has to be refused.
    EXPECT_EQ(kMallocAligned(UINT64_MAX - 8, 16), nullptr);
    kFreeAligned(nullptr);
}

TEST(MemoryPool, HandsOutItsBlocks)
{
    for (uint32_t alignment : {0u, 64u}) {
        KMemoryPool pool(1, 3, alignment, false);
        std::vector<void*> blocks;
        while (void* block = pool.Allocate())
            blocks.push_back(block);
        EXPECT_EQ(blocks.size(), 3u);
        KMemoryPool copy = pool;
        for (void* block : blocks)
            copy.Free(block);
        // The copy shares the pool's blocks, and the one freed last is handed out first.
        EXPECT_EQ(pool.Allocate(), blocks.back());
        pool.Free(blocks.back());

        // Starts with no blocks, so this one shows that the pool may grow. After Clear it no
        // longer does.
        pool.Init(64, 0, alignment, true);
        void* block = pool.Allocate();
        EXPECT_NE(block, nullptr);
        pool.Free(block);
        pool.Clear();
        EXPECT_EQ(pool.Allocate(), nullptr);
    }
}

TEST(MemoryReusePool, KeepsFreedBlocksBySize)
{
    KMemoryReusePool pool;
    void* block = pool.Malloc(1);
    pool.Free(block);
    // Sizes 1 and 4 fall into the same class, so the freed block comes back.
    EXPECT_EQ(pool.Malloc(4), block);
    char* text = static_cast<char*>(pool.Realloc(std::strcpy(static_cast<char*>(block), "abc"), 1000));
    EXPECT_STREQ(text, "abc");
    // Leaves bytes other than 0 in the block, which Calloc must clear if it gets it again.
    std::memset(text, 'x', 1000);
    pool.Free(text);
    text = static_cast<char*>(pool.Calloc(10, 100));
    EXPECT_EQ(text[0] + text[999], 0);
    pool.Purge();
    pool.Free(text); // after the purge

    EXPECT_EQ(pool.Malloc(SIZE_MAX - 4), nullptr);
    EXPECT_EQ(pool.Calloc(SIZE_MAX / 2, 4), nullptr);
    pool.Free(pool.Malloc(0x20000));
    pool.Free(nullptr);
}

TEST(MemoryReusePool, AlignsAndBoundsWhatItKeeps)
{
    // The limit is no multiple of the size classes, and 100 bytes are its capacity.
    KMemoryReusePool pool(1000, 4, 8, 100);
    void* first = pool.Malloc(700);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 256, 0u);
    // A single block may exceed the capacity of 100, and the pool counts as full until it is
    // freed.
    EXPECT_TRUE(pool.PoolIsFull());
    pool.Free(first);
    EXPECT_FALSE(pool.PoolIsFull());
}
