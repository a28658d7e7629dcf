#pragma once

#include "nyxfilesdk/animation/curves/curve_key.h"

#include <cstddef>

namespace nyxsdk_cm_infra
{

/// The keys of a curve, in blocks of 25 behind a table of blocks. Slots beyond the count may hold old keys.
/// Most curves are short: the table is not made for a single block, and that has just the room that is first
/// asked for. Both are counted in full. So keys may move when there are to be more.
class NYXSDK_API KFCurveKeyStorage
{
public:
    KFCurveKeyStorage() = default;
    KFCurveKeyStorage(const KFCurveKeyStorage&) = delete;
    KFCurveKeyStorage& operator=(const KFCurveKeyStorage&) = delete;
    ~KFCurveKeyStorage() { Clear(); }

    int GetCount() const { return mCount; }
    int GetCapacity() const { return mTableSize * kKeysPerBlock; }
    KFCurveKey& operator[](int index) const
    {
        return mBlocks[unsigned(index) / kKeysPerBlock][unsigned(index) % kKeysPerBlock];
    }

    // Each returns false, with the keys as they were, when there is no memory.
    bool Reserve(int count);
    /// The keys in the gap are not initialised.
    bool OpenGap(int index, int count);
    bool CopyFrom(const KFCurveKeyStorage& other);

    /// Frees the blocks that lie within the gap as a whole.
    void CloseGap(int index, int count);
    /// Frees what the keys do not need.
    void Shrink();
    void Clear();
    /// Whether the blocks are those that the counts tell of.
    bool IsConsistent() const;

private:
    static constexpr int kKeysPerBlock = 25;

    int GetRoom() const { return mShortRoom ? mShortRoom : mBlockCount * kKeysPerBlock; }
    bool ResizeTable(int64_t keyCount);
    bool Grow(int count);
    void SetTable(KFCurveKey** blocks, int size);
    void FreeBlocks(int first, int count);
    void Move(int from, int to, int count);

    KFCurveKey** mBlocks = &mOnlyBlock;
    KFCurveKey* mOnlyBlock = nullptr; // in place of a table
    int mTableSize = 0;               // slots of the table
    int mBlockCount = 0;              // slots that hold a block: the first ones
    int mCount = 0;
    int mShortRoom = 0; // keys that the only block has room for; 0 when it is whole
};

// Memory for keys, and how much of it the process holds.
NYXSDK_API void* WatchMalloc(size_t size);
NYXSDK_API void WatchFree(void* block, size_t size);
NYXSDK_API unsigned GetRecordingMemory();

} // namespace nyxsdk_cm_infra
