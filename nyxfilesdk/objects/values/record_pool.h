#pragma once

#include "nyxfilesdk/base/memory/allocation.h"

#include <algorithm>
#include <cstdint>
#include <new>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Room for records of one size that are only ever freed together, with the pool.
class KBlockAllocator
{
public:
    explicit KBlockAllocator(uint64_t recordSize) : mRecordSize(recordSize) {}

    /// Makes room for more records.
    void AddBlock(uint64_t count)
    {
        char* memory = static_cast<char*>(NyxSdkMalloc(mRecordSize * count));
        if (!memory)
            throw std::bad_alloc();
        mBlocks.push_back({KMemoryPtr<char>(memory), memory, memory + mRecordSize * count});
        mCapacity += count;
    }

    /// Room for records that follow each other in memory. Never null.
    void* Allocate(uint64_t count)
    {
        uint64_t size = mRecordSize * count;
        for (auto block = mBlocks.rbegin(); block != mBlocks.rend(); ++block) {
            if (uint64_t(block->end - block->free) >= size)
                return std::exchange(block->free, block->free + size);
        }
        AddBlock(std::max(mCapacity < 8 ? 2 : mCapacity / 8, count));
        return Allocate(count);
    }

private:
    struct KBlock
    {
        KMemoryPtr<char> memory;
        char* free;
        char* end;
    };

    uint64_t mRecordSize;
    uint64_t mCapacity = 0; // records in all blocks
    std::vector<KBlock> mBlocks;
};

} // namespace nyxsdk_cm_infra
