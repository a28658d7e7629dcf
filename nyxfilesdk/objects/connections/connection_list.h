#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdint>
#include <span>

namespace nyxsdk_cm_infra
{

class KNyxConnectionPoint;

/// What a link is for: one byte of flags in two groups.
using kNyxConnectionType = signed char;
constexpr int kNyxConnectionFirstGroup = 3;   // 1, 2
constexpr int kNyxConnectionSecondGroup = 28; // 4, 8, 16
constexpr int kNyxConnectionOneWay = 128;     // only the destination shows the link; makes the type negative

/// A link as one of its ends lists it. All zero is none.
struct KNyxConnectionPointEntry
{
    KNyxConnectionPoint* point; // the other end
    int64_t number : 56;        // the same at both ends; a later link has a higher one
    int64_t type : 8;
};

/// The links of one end in their order. A scene lists all its objects here and loses them in any order, so
/// neither finding a link nor removing it takes a walk through the list. Two links need no memory of their
/// own: most objects lead to their document and to one other object.
class NYXSDK_API KNyxConnectionPointEntryList
{
public:
    using KEntry = KNyxConnectionPointEntry;

    KNyxConnectionPointEntryList() = default;
    KNyxConnectionPointEntryList(const KNyxConnectionPointEntryList&) = delete;
    KNyxConnectionPointEntryList& operator=(const KNyxConnectionPointEntryList&) = delete;
    ~KNyxConnectionPointEntryList() { Clear(); }

    int GetCount() const { return mCount; }
    /// No link when the index is out of range.
    KEntry GetAt(int index) const
    {
        return index >= 0 && index < mCount ? GetSlots()[size_t(HasHoles() ? GetSlot(index) : index)]
                                            : KEntry{};
    }
    KNyxConnectionPoint* GetPoint(int index) const { return GetAt(index).point; }
    kNyxConnectionType GetType(int index) const { return kNyxConnectionType(GetAt(index).type); }

    // Indices; -1 for none.
    /// Quick as long as the links stand in the order of their numbers.
    int FindNumber(int64_t number) const;
    int FindLast(const KNyxConnectionPoint* point) const;
    int CountOf(const KNyxConnectionPoint* point) const;

    /// An index out of range appends. False when there is no memory.
    bool Insert(int index, KEntry entry);
    /// Gives the link another far end.
    void SetPoint(int index, KNyxConnectionPoint* point);
    void RemoveAt(int index);
    void Clear();

private:
    /// The slots follow it. A link that leaves the midst of a long list leaves a hole: a slot with its number
    /// and no point.
    struct KBlock
    {
        int first; // the slots before it were left by links at the front, and count no more
        int capacity;
        int usedCount;   // links and holes
        int* holeCounts; // null without holes; a binary indexed tree over the slots
    };

    std::span<KEntry> GetSlots() const
    {
        return mHasBlock ? std::span(reinterpret_cast<KEntry*>(mBlock + 1) + mBlock->first,
                                     size_t(mBlock->usedCount))
                         : std::span(const_cast<KEntry*>(mEntries), size_t(mCount));
    }
    bool HasHoles() const { return mHasBlock && mBlock->holeCounts; }
    int GetSlot(int index) const;
    int GetIndex(int slot) const;
    bool MakeHole(int slot);
    void CloseHoles();
    bool Grow();

    union
    {
        KEntry mEntries[2] = {};
        KBlock* mBlock;
    };
    int mCount = 0;
    bool mHasBlock = false;
    bool mIsInOrder = true; // no link was moved or put before another
};

} // namespace nyxsdk_cm_infra
