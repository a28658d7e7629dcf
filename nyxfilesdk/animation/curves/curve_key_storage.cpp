/*
 * Stores keys in separately allocated blocks, so that a growing curve adds blocks and moves at
 * most its short first one. Reserve makes room before OpenGap or CopyFrom touch the keys, and
 * CloseGap and Shrink give whole blocks back. Table slots behind the last block stay null, which
 * IsConsistent checks. Each block and table slot is also charged to one process-wide byte count,
 * so whatever is allocated or freed here has to be matched there.
 */
#include "nyxfilesdk/animation/curves/curve_key_storage.h"

#include "nyxfilesdk/base/memory/allocation.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr size_t kBlockSize = 1024; // as it is counted: keys took more room once
constexpr int kTableStep = 32;      // slots by which the table grows: 800 keys
// Rounding up to whole table steps adds at most 799 keys, so with 1000 left off GetCapacity still
// fits an int.
constexpr int kMaxCount = INT32_MAX - 1000;

std::atomic<unsigned> gRecordingMemory;

/// Whoever looks just behind the last key finds zeros.
KFCurveKey* AllocateKeys(int count)
{
    return static_cast<KFCurveKey*>(NyxSdkCalloc(size_t(count) + 1, sizeof(KFCurveKey)));
}

} // namespace

void* WatchMalloc(size_t size)
{
    void* block = NyxSdkCalloc(1, size);
    if (block)
        gRecordingMemory += unsigned(size);
    return block;
}

void WatchFree(void* block, size_t size)
{
    if (!block)
        return;
    gRecordingMemory -= unsigned(size);
    NyxSdkFree(block);
}

unsigned GetRecordingMemory() { return gRecordingMemory; }

bool KFCurveKeyStorage::Reserve(int count)
{
    return count <= GetRoom() || (count <= kMaxCount && Grow(count));
}

bool KFCurveKeyStorage::Grow(int count)
{
    // The capacity alone does not tell: a first Reserve(5) sets the table size to 32 slots, a
    // capacity of 800, while mBlocks still points at the single slot. The 26th key therefore has
    // to force a real table.
    const bool needsTable = count > kKeysPerBlock && mBlocks == &mOnlyBlock;
    if ((needsTable || count > GetCapacity()) && !ResizeTable(count))
        return false;
    if (mShortRoom) {
        KFCurveKey* block = AllocateKeys(kKeysPerBlock);
        if (!block)
            return false;
        std::copy_n(mBlocks[0], std::exchange(mShortRoom, 0), block);
        // Not WatchFree: the short block was already counted as a full one, and its replacement
        // takes over that charge.
        NyxSdkFree(std::exchange(mBlocks[0], block));
    }
    while (GetRoom() < count) {
        const int shortRoom = count < kKeysPerBlock ? count : 0;
        mBlocks[mBlockCount] = AllocateKeys(shortRoom ? shortRoom : kKeysPerBlock);
        if (!mBlocks[mBlockCount])
            return false;
        gRecordingMemory += kBlockSize;
        mShortRoom = shortRoom;
        ++mBlockCount;
    }
    return true;
}

bool KFCurveKeyStorage::OpenGap(int index, int count)
{
    if (count > kMaxCount - mCount || !Reserve(mCount + count))
        return false;
    Move(index, index + count, mCount - index);
    mCount += count;
    return true;
}

void KFCurveKeyStorage::CloseGap(int index, int count)
{
    // With 80 keys, index 10 and count 60, block 1 lies wholly in the gap and is freed. That
    // leaves 55 keys and a gap of 35, so the keys at 45 to 54 move to 10 and 20 remain.
    int firstBlock = (index + kKeysPerBlock - 1) / kKeysPerBlock;
    int blocks = (index + count) / kKeysPerBlock - firstBlock;
    if (blocks > 0) {
        FreeBlocks(firstBlock, blocks);
        std::copy(mBlocks + firstBlock + blocks, mBlocks + mBlockCount, mBlocks + firstBlock);
        std::fill(mBlocks + mBlockCount - blocks, mBlocks + mBlockCount, nullptr);
        mBlockCount -= blocks;
        mCount -= blocks * kKeysPerBlock;
        count -= blocks * kKeysPerBlock;
    }
    Move(index + count, index, mCount - index - count);
    mCount -= count;
    if (mBlockCount == 0)
        Clear();
}

bool KFCurveKeyStorage::CopyFrom(const KFCurveKeyStorage& other)
{
    if (!Reserve(other.mCount))
        return false;
    mCount = other.mCount;
    for (int i = 0; i < mCount; i += kKeysPerBlock)
        std::copy_n(&other[i], std::min(mCount - i, kKeysPerBlock), &(*this)[i]);
    return true;
}

void KFCurveKeyStorage::Shrink()
{
    if (mCount == 0)
        return Clear();
    int needed = (mCount - 1) / kKeysPerBlock + 1;
    FreeBlocks(needed, mBlockCount - needed);
    std::fill(mBlocks + needed, mBlocks + mBlockCount, nullptr);
    mBlockCount = needed;
    // Going from 900 keys to 700, the 2 steps exceed 700 / 800 + 1 = 1 and the table is cut to 32
    // slots. If that fails, the larger table simply stays in use.
    if (mTableSize / kTableStep > mCount / (kTableStep * kKeysPerBlock) + 1)
        ResizeTable(mCount);
}

void KFCurveKeyStorage::Clear()
{
    FreeBlocks(0, mBlockCount);
    if (mTableSize > 0)
        SetTable(&mOnlyBlock, 0);
    mOnlyBlock = nullptr;
    mBlockCount = mCount = mShortRoom = 0;
}

bool KFCurveKeyStorage::IsConsistent() const
{
    if (mTableSize == 0)
        return mCount == 0 && mBlockCount == 0;
    // Without a table there is one slot, though mTableSize says 32; scanning that many would run
    // past the member.
    const int size = mBlocks == &mOnlyBlock ? 1 : mTableSize;
    return mBlockCount > 0 && GetRoom() >= mCount &&
           std::find(mBlocks, mBlocks + mBlockCount, nullptr) == mBlocks + mBlockCount &&
           std::count(mBlocks + mBlockCount, mBlocks + size, nullptr) == size - mBlockCount;
}

bool KFCurveKeyStorage::ResizeTable(int64_t keyCount)
{
    int64_t keysPerStep = kTableStep * kKeysPerBlock;
    int size = int((keyCount + keysPerStep - 1) / keysPerStep * kTableStep);
    auto** blocks = keyCount > kKeysPerBlock ? static_cast<KFCurveKey**>(NyxSdkCalloc(size, sizeof(*mBlocks)))
                                             : &mOnlyBlock;
    if (!blocks)
        return false;
    std::copy(mBlocks, mBlocks + mBlockCount, blocks);
    SetTable(blocks, size);
    return true;
}

void KFCurveKeyStorage::SetTable(KFCurveKey** blocks, int size)
{
    if (mBlocks != &mOnlyBlock)
        NyxSdkFree(mBlocks);
    // A shrinking table gives a negative difference, which wraps and so subtracts from the
    // unsigned count.
    gRecordingMemory += unsigned((size - mTableSize) * sizeof(*mBlocks));
    mBlocks = blocks;
    mTableSize = size;
}

void KFCurveKeyStorage::FreeBlocks(int first, int count)
{
    for (int i = first + count - 1; i >= first; --i)
        WatchFree(mBlocks[i], kBlockSize);
}

/// Moves keys block part by block part, beginning at the end that the places overlap last.
void KFCurveKeyStorage::Move(int from, int to, int count)
{
    while (count > 0) {
        int run;
        if (to < from) {
            run = std::min({count, kKeysPerBlock - from % kKeysPerBlock, kKeysPerBlock - to % kKeysPerBlock});
        } else {
            int last = count - 1;
            // A run ends at the nearer block border of source or target. Moving 10 keys from 23 to
            // 30 first takes the last 8, 25 to 32, to 32 to 39, then 23 and 24 to 30 and 31.
            run = std::min({count, (from + last) % kKeysPerBlock + 1, (to + last) % kKeysPerBlock + 1});
        }
        int offset = to < from ? 0 : count - run;
        std::memmove(static_cast<void*>(&(*this)[to + offset]), &(*this)[from + offset],
                     run * sizeof(KFCurveKey));
        if (to < from) {
            from += run;
            to += run;
        }
        count -= run;
    }
}

} // namespace nyxsdk_cm_infra
