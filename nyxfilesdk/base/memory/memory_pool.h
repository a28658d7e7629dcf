#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/threads/mutex.h"

#include <cstdint>
#include <memory>

namespace nyxsdk_cm_infra
{

// Blocks whose address is a multiple of the alignment, a power of two. Null when there is no memory.
NYXSDK_API void* kMallocAligned(uint64_t size, uint32_t alignment);
/// Frees the block when the size is 0.
NYXSDK_API void* kReallocAligned(void* block, uint64_t size, uint32_t alignment);
NYXSDK_API void kFreeAligned(void* block);
NYXSDK_API void* kMallocAlignedDbg(uint64_t size, uint32_t alignment, int blockType, const char* file,
                                   int line);
NYXSDK_API void* kReallocAlignedDbg(void* block, uint64_t size, uint32_t alignment, int blockType,
                                    const char* file, int line);
NYXSDK_API void kFreeAlignedDbg(void* block, int blockType, const char* file, int line);

/// Hands out blocks of one size, for any number of threads. Copies are the same pool. Blocks still in use
/// when it is cleared belong to their users, to be freed with NyxSdkFree, or kFreeAligned where they are
/// aligned.
class NYXSDK_API KMemoryPool
{
public:
    KMemoryPool();
    KMemoryPool(uint64_t blockSize, uint32_t count, uint32_t alignment, bool mayGrow);
    /// Makes the first blocks. The alignment 0 stands for plain blocks.
    void Init(uint64_t blockSize, uint32_t count, uint32_t alignment, bool mayGrow);
    /// Null when all blocks are in use and the pool may not grow.
    void* Allocate();
    void Free(void* block);
    void Clear();

private:
    struct KState;
    std::shared_ptr<KState> mState;
};

/// Keeps freed blocks, by their size, for the next allocation. For any number of threads.
class NYXSDK_API KMemoryReusePool : public KMemoryAllocator
{
public:
    /// Blocks of the size limit or more are not kept, nor any while more than the capacity is taken from the
    /// system; 0 is no capacity. Sizes differ by 2^shift, and addresses are multiples of 2^alignShift, at
    /// most 256.
    explicit KMemoryReusePool(uint64_t sizeLimit = 0x20000, int shift = 2, int alignShift = 0,
                              uint64_t capacity = 0);
    KMemoryReusePool(const KMemoryReusePool&) = delete;
    KMemoryReusePool& operator=(const KMemoryReusePool&) = delete;
    ~KMemoryReusePool() override;

    /// Gives the blocks kept back to the system.
    void Purge() override;
    void* Malloc(size_t size) override;
    void* Calloc(size_t count, size_t size) override;
    void* Realloc(void* block, size_t size) override;
    void Free(void* block) override;

    bool SizeFitsInPool(uint64_t size) const { return size >= GetHeaderSize() && size < mSizeLimit; }
    bool PoolIsFull() const { return mCapacity != 0 && mBytesTaken > mCapacity; }
    static uint32_t ComputeRightShiftRemainder(int bits) { return bits < 1 ? 0 : (1u << bits) - 1; }
    static uint64_t GetHeaderSize() { return 16; }

private:
    uint32_t ComputeAlignmentOffset(void* block) const;
    void* AssignHeaderAndReturnBlock(void* block, uint64_t blockSize) const;
    static uint64_t GetBufferAndSize(void* buffer, void*& block);
    void** FindBucket(uint64_t blockSize) const;

    knyxmp::KNyxMutex mMutex;
    void** mBuckets; // the first free block of each size, which holds the next one; null without memory
    uint64_t mBucketCount;
    uint64_t mSizeLimit;
    uint64_t mCapacity;
    uint64_t mBytesTaken = 0;
    int mShift;
    int mAlignShift;
};

} // namespace nyxsdk_cm_infra
