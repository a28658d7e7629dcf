/*
 * Gets memory through the library's handlers in three ways: single aligned blocks, a pool of
 * blocks of one size, and a pool that sorts freed blocks by size. An aligned block keeps the
 * handler's own address in front of the user's part, so it must be released with kFreeAligned.
 * KMemoryPool builds on these functions when it has an alignment and on NyxSdkMalloc otherwise.
 * KMemoryReusePool writes a header before each buffer, from which Free finds the bucket; its
 * buckets and byte count are guarded by mMutex.
 */
#include "nyxfilesdk/base/memory/memory_pool.h"

#include "nyxfilesdk/base/threads/thread.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace nyxsdk_cm_infra
{
namespace
{

/// The address where an aligned block starts in memory stands right before what its user gets.
void*& GetStart(void* block) { return static_cast<void**>(block)[-1]; }

void* Align(void* start, uint32_t alignment)
{
    // Leaving room for a pointer before rounding up keeps GetStart's slot inside the block. With
    // start 1000 and alignment 64, first is 1008 and the result 1024, so the slot is 1016 to 1023.
    uintptr_t first = reinterpret_cast<uintptr_t>(start) + sizeof(void*);
    return reinterpret_cast<void*>((first + alignment - 1) & ~uintptr_t(alignment - 1));
}

} // namespace

void* kMallocAligned(uint64_t size, uint32_t alignment)
{
    // A size of 0 would make kReallocAligned return null, so one byte is asked for instead.
    return kReallocAligned(nullptr, size ? size : 1, alignment);
}

void* kReallocAligned(void* block, uint64_t size, uint32_t alignment)
{
    if (size == 0) {
        kFreeAligned(block);
        return nullptr;
    }
    void* start = block ? GetStart(block) : nullptr;
    uint64_t offset = uint64_t(static_cast<char*>(block) - static_cast<char*>(start));
    // The old offset is the larger one when the block was made with a greater alignment; counting
    // it keeps the memmove below within the new block.
    uint64_t room = std::max<uint64_t>(alignment + sizeof(void*), offset);
    if (size > UINT64_MAX - room)
        return nullptr;
    start = start ? NyxSdkRealloc(start, size + room) : NyxSdkMalloc(size + room);
    if (!start)
        return nullptr;
    // The new start may be aligned differently, while the data still lies at the old offset. If
    // the start goes from 1000 to 2000 with alignment 64 and offset 24, the data is at 2024 and
    // must move to 2048.
    void* moved = Align(start, alignment);
    void* data = static_cast<char*>(start) + offset;
    if (block && data != moved)
        std::memmove(moved, data, size);
    // Written after the move, because this slot can lie inside the old data.
    GetStart(moved) = start;
    return moved;
}

void kFreeAligned(void* block)
{
    if (block)
        NyxSdkFree(GetStart(block));
}

// The debug forms ignore the block type, file and line, so their blocks and the plain ones can be
// mixed.
void* kMallocAlignedDbg(uint64_t size, uint32_t alignment, int, const char*, int)
{
    return kMallocAligned(size, alignment);
}

void* kReallocAlignedDbg(void* block, uint64_t size, uint32_t alignment, int, const char*, int)
{
    return kReallocAligned(block, size, alignment);
}

void kFreeAlignedDbg(void* block, int, const char*, int) { kFreeAligned(block); }

struct KMemoryPool::KState
{
    ~KState() { Clear(); }

    void* Make() const
    {
        return mAlignment ? kMallocAligned(mBlockSize, mAlignment) : NyxSdkMalloc(mBlockSize);
    }
    void Clear()
    {
        while (KMpSLink* block = mFree.Pop())
            mAlignment ? kFreeAligned(block) : NyxSdkFree(block);
        mBlockSize = 0;
        // With growth off, Allocate cannot reach Make with a block size of 0 before the next Init.
        mMayGrow = false;
    }

    KMpLinkStack mFree; // each link stands in the block itself
    uint64_t mBlockSize = 0;
    uint32_t mAlignment = 0;
    bool mMayGrow = false;
};

KMemoryPool::KMemoryPool() : mState(std::make_shared<KState>()) {}

KMemoryPool::KMemoryPool(uint64_t blockSize, uint32_t count, uint32_t alignment, bool mayGrow) : KMemoryPool()
{
    if (blockSize != 0)
        Init(blockSize, count, alignment, mayGrow);
}

void KMemoryPool::Init(uint64_t blockSize, uint32_t count, uint32_t alignment, bool mayGrow)
{
    // Comes before mAlignment changes, since Clear chooses the freeing function by it.
    Clear();
    // A free block holds its link in its own first bytes, so it must be large enough for one.
    mState->mBlockSize = std::max<uint64_t>(blockSize, sizeof(KMpSLink));
    mState->mAlignment = alignment;
    mState->mMayGrow = mayGrow;
    for (uint32_t i = 0; i < count; ++i) {
        void* block = mState->Make();
        // The pool then simply starts with fewer blocks; the caller is not told.
        if (!block)
            break;
        Free(block);
    }
}

void* KMemoryPool::Allocate()
{
    void* block = mState->mFree.Pop();
    return !block && mState->mMayGrow ? mState->Make() : block;
}

void KMemoryPool::Free(void* block)
{
    if (block)
        mState->mFree.Push(new (block) KMpSLink);
}

void KMemoryPool::Clear() { mState->Clear(); }

KMemoryReusePool::KMemoryReusePool(uint64_t sizeLimit, int shift, int alignShift, uint64_t capacity)
    : KMemoryAllocator("KMemoryReusePool"), mSizeLimit(sizeLimit), mCapacity(capacity),
      mShift(std::clamp(shift, 0, 31)), mAlignShift(std::clamp(alignShift, 0, 8))
{
    // The default limit 0x20000 with shift 2 gives 32768 buckets, zeroed and so empty. If the
    // array is null, FindBucket finds none and no block is kept.
    mBucketCount = sizeLimit >> mShift;
    mBuckets = static_cast<void**>(NyxSdkCalloc(mBucketCount, sizeof(void*)));
}

KMemoryReusePool::~KMemoryReusePool()
{
    Purge();
    NyxSdkFree(mBuckets);
}

uint32_t KMemoryReusePool::ComputeAlignmentOffset(void* block) const
{
    uintptr_t first = reinterpret_cast<uintptr_t>(block) + GetHeaderSize();
    // With mAlignShift 4 and a block at 1000, the user's part would begin at 1016, so 8 is
    // returned to reach 1024. The shift is at most 8, so the padding is at most 255 and fits the
    // header's single byte.
    return uint32_t(-first) & ComputeRightShiftRemainder(mAlignShift);
}

// A block begins with padding, so that its user's part is aligned. Then come 16 bytes: its size, and the
// padding.

void* KMemoryReusePool::AssignHeaderAndReturnBlock(void* block, uint64_t blockSize) const
{
    // Reused blocks need this too, since the free list's link overwrote their first bytes.
    uint32_t padding = ComputeAlignmentOffset(block);
    char* header = static_cast<char*>(block) + padding;
    std::memcpy(header, &blockSize, sizeof(blockSize));
    header[sizeof(blockSize)] = char(padding);
    return header + GetHeaderSize();
}

uint64_t KMemoryReusePool::GetBufferAndSize(void* buffer, void*& block)
{
    char* header = static_cast<char*>(buffer) - GetHeaderSize();
    uint64_t blockSize;
    std::memcpy(&blockSize, header, sizeof(blockSize));
    block = header - static_cast<unsigned char>(header[sizeof(blockSize)]);
    return blockSize;
}

/// Null for a size that is not kept.
void** KMemoryReusePool::FindBucket(uint64_t blockSize) const
{
    uint64_t bucket = blockSize >> mShift;
    // The last check matters when the limit is no multiple of the step: limit 30 with shift 2
    // gives 7 buckets, and size 28 would be bucket 7.
    return mBuckets && SizeFitsInPool(blockSize) && bucket < mBucketCount ? &mBuckets[bucket] : nullptr;
}

void* KMemoryReusePool::Malloc(size_t size)
{
    uint64_t classMask = ComputeRightShiftRemainder(mShift);
    // Room for the header, the largest padding and rounding up. With the default shifts, size 10
    // gives 10 + 19 = 29, cut to 28, which is bucket 7.
    uint64_t extra = GetHeaderSize() + ComputeRightShiftRemainder(mAlignShift) + classMask;
    if (size > UINT64_MAX - extra)
        return nullptr;
    uint64_t blockSize = (size + extra) & ~classMask;
    {
        knyxmp::KNyxMutexHelper lock(mMutex);
        void** bucket = FindBucket(blockSize);
        if (bucket && *bucket) {
            void* block = *bucket;
            *bucket = *static_cast<void**>(block);
            return AssignHeaderAndReturnBlock(block, blockSize);
        }
    }
    void* block = NyxSdkMalloc(blockSize);
    if (!block)
        return nullptr;
    knyxmp::KNyxMutexHelper lock(mMutex);
    // Counts blocks in use and blocks kept alike, so reuse leaves it unchanged.
    mBytesTaken += blockSize;
    return AssignHeaderAndReturnBlock(block, blockSize);
}

void* KMemoryReusePool::Calloc(size_t count, size_t size)
{
    size_t total;
    if (__builtin_mul_overflow(count, size, &total))
        return nullptr;
    // A reused block still holds old data, so it must be zeroed here.
    void* buffer = Malloc(total);
    return buffer ? std::memset(buffer, 0, total) : nullptr;
}

void* KMemoryReusePool::Realloc(void* buffer, size_t size)
{
    // The buffer is always a new one, even for size 0, and the old one stays valid if this fails.
    void* moved = Malloc(size);
    if (moved && buffer) {
        void* block;
        uint64_t blockSize = GetBufferAndSize(buffer, block);
        uint64_t used = uint64_t(static_cast<char*>(buffer) - static_cast<char*>(block));
        std::memcpy(moved, buffer, std::min<uint64_t>(size, blockSize - used));
        Free(buffer);
    }
    return moved;
}

void KMemoryReusePool::Free(void* buffer)
{
    if (!buffer)
        return;
    void* block;
    uint64_t blockSize = GetBufferAndSize(buffer, block);
    {
        knyxmp::KNyxMutexHelper lock(mMutex);
        void** bucket = FindBucket(blockSize);
        if (bucket && !PoolIsFull()) {
            *static_cast<void**>(block) = *bucket;
            *bucket = block;
            return;
        }
        mBytesTaken -= blockSize;
    }
    NyxSdkFree(block);
}

void KMemoryReusePool::Purge()
{
    knyxmp::KNyxMutexHelper lock(mMutex);
    for (uint64_t i = 0; mBuckets && i < mBucketCount; ++i) {
        while (void* block = mBuckets[i]) {
            // The link is read before the block is freed. The size comes from the bucket's number,
            // as the link may have overwritten the header.
            mBuckets[i] = *static_cast<void**>(block);
            mBytesTaken -= i << mShift;
            NyxSdkFree(block);
        }
    }
}

} // namespace nyxsdk_cm_infra
