/*
 * Tests the allocator for small blocks under random sizes, two threads, refused large allocations
 * and a mix of lasting and passing blocks. One routine does the filling, freeing and checking, and
 * the heap size before and after shows whether memory goes back.
 */
#include "nyxfilesdk/base/memory/small_blocks.h"

#include "tests/fault_injection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include <malloc.h>

using namespace nyxsdk_cm_infra;

namespace
{

/// Fills some pieces with blocks of all sizes, frees them in any order and takes some again. Returns how many
/// were not aligned or did not keep their bytes.
int CountSpoiledBlocks(unsigned seed)
{
    std::minstd_rand random(seed);
    std::vector<std::string_view> blocks;
    int spoiled = 0;
    // The first round fills up to 60,000 blocks and frees all but 20,000. The second fills the
    // gaps, then frees everything.
    for (size_t kept : {20'000, 0}) {
        while (blocks.size() < 60'000) {
            const size_t size = 1 + random() % 2100;
            void* block = NewSmallBlock(size);
            // Sizes divisible by 16 need an alignment of 16, others 8.
            spoiled += uintptr_t(block) % (size % 16 == 0 ? 16 : 8) != 0;
            // Each byte holds the low byte of the size, such as 44 for 300, so overlapping blocks
            // of other sizes would spoil it.
            blocks.emplace_back(static_cast<char*>(std::memset(block, int(size), size)), size);
        }
        std::ranges::shuffle(blocks, random);
        for (; blocks.size() > kept; blocks.pop_back()) {
            const std::string_view block = blocks.back();
            spoiled += block != std::string(block.size(), char(block.size()));
            DeleteSmallBlock(const_cast<char*>(block.data()));
        }
    }
    return spoiled;
}

// Memory that malloc maps directly is missing from uordblks, so hblkhd is added.
size_t GetHeapSize() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

} // namespace

TEST(SmallBlocks, StayApartInTwoThreadsAndAllGoBack)
{
    const size_t before = GetHeapSize();
    std::thread other([] { EXPECT_EQ(CountSpoiledBlocks(1), 0); });
    EXPECT_EQ(CountSpoiledBlocks(2), 0);
    other.join();
    EXPECT_LT(GetHeapSize(), before + (8 << 20));
}

TEST(SmallBlocks, ComeOneByOneWhenLargePiecesAreRefused)
{
    constexpr size_t kLarge = 16 << 20;
    const KMemoryShortage shortage(0, kLarge, kLarge);
    EXPECT_EQ(CountSpoiledBlocks(3), 0);
}

TEST(SmallBlocks, ComeFromPiecesAsLongAsThereAreManyThoughSomeGoAtOnce)
{
    std::vector<void*> blocks;
    const size_t before = mallinfo2().uordblks;
    for (int i = 0; i < 100'000; ++i) {
        void* passing = nullptr;
        // The block of 40 bytes goes at once in each round, while the other three stay. Those come
        // to 1392 bytes a round, about 139 MB in all, of which less than 20 MiB may lie in the
        // ordinary heap.
        for (size_t size : {1280, 40, 32, 80})
            (size == 40 ? passing : blocks.emplace_back()) = NewSmallBlock(size);
        DeleteSmallBlock(passing);
    }
    [[maybe_unused]] const size_t outsideOfPieces = mallinfo2().uordblks - before;
    for (void* block : blocks)
        DeleteSmallBlock(block);
#ifndef __SANITIZE_ADDRESS__
    EXPECT_LT(outsideOfPieces, 20u << 20);
#endif
    EXPECT_LT(mallinfo2().uordblks, before + (8 << 20));
}
