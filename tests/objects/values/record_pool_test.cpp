/*
 * Checks the sizes of the blocks a pool requests as it hands out records of 48 bytes. NoteSize
 * replaces the malloc handler and notes each size in gSizes, which is then compared with the
 * expected blocks.
 */
#include "nyxfilesdk/objects/values/record_pool.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

using namespace nyxsdk_cm_infra;

namespace
{

std::vector<size_t> gSizes;

void* NoteSize(size_t size)
{
    gSizes.push_back(size);
    return std::malloc(size);
}

} // namespace

TEST(RecordPool, GrowsByBlocks)
{
    struct Case
    {
        int firstBlock;
        std::vector<int> requests;
        std::vector<size_t> blocks;
    };
    // With 32 records present the next block has 32 / 8 = 4, and with 42 it has 42 / 8 = 5; a
    // request for 10 gets a block of 10.
    const Case cases[] = {
        {0, {1}, {2}},
        {32, std::vector<int>(33, 1), {32, 4}},
        {32, {32, 10, 1}, {32, 10, 5}},
        {32, {30, 3, 2}, {32, 4}}, // the last request still fits into the first block
    };
    SetMallocHandler(NoteSize);
    for (const Case& c : cases) {
        gSizes.clear();
        KBlockAllocator pool(48);
        if (c.firstBlock)
            pool.AddBlock(uint64_t(c.firstBlock));
        for (int count : c.requests)
            std::memset(pool.Allocate(uint64_t(count)), 1, size_t(count) * 48);
        for (size_t& size : gSizes)
            size /= 48;
        EXPECT_EQ(gSizes, c.blocks);
    }
    // The handler is global, so it has to be put back for the tests that follow.
    SetMallocHandler(std::malloc);
}
