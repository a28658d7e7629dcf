#include "nyxfilesdk/base/memory/small_blocks.h"

#include "nyxfilesdk/platform/memory.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <mutex>
#include <utility>

#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#define NYX_ADDRESS_SANITIZER
#endif
#endif

namespace nyxsdk_cm_infra
{
namespace
{

#if defined(__SANITIZE_ADDRESS__) || defined(NYX_ADDRESS_SANITIZER)
constexpr bool kHasPieces = false;
#else
constexpr bool kHasPieces = true;
#endif

constexpr size_t kSizeStep = 8;
constexpr size_t kLargestBlock = 2048;
constexpr size_t kSlabSize = 64 << 10;
constexpr size_t kSlabsInPiece = 512;
constexpr size_t kMostPieces = 4096;
/// So many single blocks make a piece worth its while.
constexpr int kMostSingleBlocks = 20'000;
/// So many come between a piece that went back and the next one: a block that comes and goes must not take a
/// piece each time.
constexpr int kSingleBlocksBetween = 100;

/// A part of a piece, for blocks of one size.
struct KSlab
{
    void* freed;  // each freed block holds the next one
    char* unused; // nothing was ever given out from here on
    // In the list of its size while it has room; in that of its piece while it is empty.
    KSlab* next;
    KSlab** link;
    uint32_t blockSize;
    uint32_t capacity;
    uint32_t count;

    void Join(KSlab*& list)
    {
        next = std::exchange(list, this);
        link = &list;
        if (next)
            next->link = &next;
    }
    void Leave()
    {
        *link = next;
        if (next)
            next->link = link;
    }
    void* Take()
    {
        if (++count == capacity)
            Leave();
        if (freed)
            return std::exchange(freed, *static_cast<void**>(freed));
        return std::exchange(unused, unused + blockSize);
    }
};

struct KPiece
{
    KPiece()
    {
        for (size_t i = kSlabsInPiece; i-- > 0;)
            slabs[i].Join(emptySlabs);
    }

    KSlab slabs[kSlabsInPiece];
    KSlab* emptySlabs = nullptr;
    int usedCount = 0;
    alignas(std::max_align_t) char memory[kSlabsInPiece * kSlabSize];
};

/// Neither takes nor frees memory, since a new-handler may end objects.
class KPieces
{
public:
    /// Null when there is no room. Then it tells whether to add a piece, or else counts a single block.
    void* Take(size_t steps, bool& wantsPiece)
    {
        const std::lock_guard lock(mMutex);
        if (KSlab* slab = mSlabsWithRoom[steps])
            return slab->Take();
        for (size_t i = 0; i < mPieceCount; ++i) {
            if (mPieces[i]->emptySlabs)
                return BeginSlab(*mPieces[i], steps).Take();
        }
        wantsPiece = ++mSingleCount > kMostSingleBlocks;
        return nullptr;
    }

    /// Returns what goes back to operator delete: a single block, the piece of a last block, or null.
    void* Give(void* block)
    {
        const std::lock_guard lock(mMutex);
        KPiece** const behind = FindBehind(block);
        KPiece* piece = behind != mPieces ? behind[-1] : nullptr;
        const size_t offset = piece ? uintptr_t(block) - uintptr_t(piece->memory) : SIZE_MAX;
        if (offset >= sizeof piece->memory) {
            mSingleCount -= mSingleCount > 0;
            return block;
        }
        KSlab& slab = piece->slabs[offset / kSlabSize];
        *static_cast<void**>(block) = std::exchange(slab.freed, block);
        if (slab.count-- == slab.capacity)
            slab.Join(mSlabsWithRoom[slab.blockSize / kSizeStep]);
        if (slab.count > 0)
            return nullptr;
        slab.Leave();
        slab.Join(piece->emptySlabs);
        if (--piece->usedCount > 0)
            return nullptr;
        std::copy(behind, mPieces + mPieceCount--, behind - 1);
        mSingleCount = std::max(mSingleCount - kSingleBlocksBetween, 0);
        return piece;
    }

    /// Returns the piece's first block: one that never had any would never go back. Null for null, and when
    /// there are too many. Single blocks then serve for another while.
    void* Add(KPiece* piece, size_t steps)
    {
        const std::lock_guard lock(mMutex);
        if (!piece || mPieceCount == kMostPieces) {
            mSingleCount = 0;
            return nullptr;
        }
        KPiece** const place = FindBehind(piece);
        mPieces[mPieceCount++] = piece;
        std::rotate(place, mPieces + mPieceCount - 1, mPieces + mPieceCount);
        return BeginSlab(*piece, steps).Take();
    }

private:
    KPiece** FindBehind(const void* address)
    {
        return std::upper_bound(mPieces, mPieces + mPieceCount, address, std::less<const void*>());
    }

    KSlab& BeginSlab(KPiece& piece, size_t steps)
    {
        KSlab& slab = *piece.emptySlabs;
        slab.Leave();
        slab.Join(mSlabsWithRoom[steps]);
        slab.freed = nullptr;
        slab.unused = piece.memory + size_t(&slab - piece.slabs) * kSlabSize;
        slab.blockSize = uint32_t(steps * kSizeStep);
        slab.capacity = uint32_t(kSlabSize / slab.blockSize);
        slab.count = 0;
        ++piece.usedCount;
        return slab;
    }

    std::mutex mMutex;
    KSlab* mSlabsWithRoom[kLargestBlock / kSizeStep + 1] = {}; // by the steps of their size
    int mSingleCount = 0;
    size_t mPieceCount = 0;
    KPiece* mPieces[kMostPieces] = {}; // by address
};

constinit KPieces gPieces;

void* TakeFromNewPiece(size_t steps)
{
    void* memory = ::operator new(sizeof(KPiece), std::nothrow);
    if (memory)
        platform::AnnounceFilling(memory, sizeof(KPiece));
    void* block = gPieces.Add(memory ? new (memory) KPiece : nullptr, steps);
    if (!block)
        ::operator delete(memory);
    return block;
}

} // namespace

void* NewSmallBlock(size_t size)
{
    if (kHasPieces && size > 0 && size <= kLargestBlock) {
        const size_t steps = (size + kSizeStep - 1) / kSizeStep;
        bool wantsPiece = false;
        if (void* block = gPieces.Take(steps, wantsPiece))
            return block;
        if (void* block = wantsPiece ? TakeFromNewPiece(steps) : nullptr)
            return block;
    }
    return ::operator new(size);
}

void DeleteSmallBlock(void* block) noexcept
{
    if (void* memory = kHasPieces ? gPieces.Give(block) : block)
        ::operator delete(memory);
}

void* KSmallBlock::operator new(size_t size, const std::nothrow_t&) noexcept
try {
    return NewSmallBlock(size);
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace nyxsdk_cm_infra
