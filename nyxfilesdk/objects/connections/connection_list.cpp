/*
 * Stores numbered links in order, at first within the list object and, once that is full, in an
 * allocated block. Callers use an index that counts links, while storage is addressed by slot; the
 * two differ once a removal leaves a hole, a slot with a null point. A tree of hole counts,
 * present only while there are holes, converts between them. Insert and Grow close the holes where
 * they need index and slot to agree or want the space back.
 */
#include "nyxfilesdk/objects/connections/connection_list.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/platform/memory.h"

#include <algorithm>
#include <bit>

namespace nyxsdk_cm_infra
{
namespace
{

/// The most links that move up when one before them is removed.
constexpr size_t kMostMoved = 32;

} // namespace

int KNyxConnectionPointEntryList::FindNumber(int64_t number) const
{
    const std::span<KEntry> slots = GetSlots();
    auto getNumber = [](const KEntry& entry) { return int64_t(entry.number); };
    auto found = slots.end();
    // While mIsInOrder holds, numbers rise strictly from slot to slot, and holes keep theirs, so
    // the search by halves still works. A match that is a hole counts as not found.
    if (!mIsInOrder)
        found = std::ranges::find(slots, number, getNumber);
    else if (slots.empty() || number <= slots.front().number)
        found = slots.begin();
    else if (number >= slots.back().number)
        --found;
    else
        found = std::ranges::lower_bound(slots, number, {}, getNumber);
    const bool isFound = found != slots.end() && found->number == number && found->point;
    return isFound ? GetIndex(int(found - slots.begin())) : -1;
}

int KNyxConnectionPointEntryList::FindLast(const KNyxConnectionPoint* point) const
{
    const std::span<KEntry> slots = GetSlots();
    // Null is refused because it would match a hole.
    for (size_t slot = slots.size(); point && slot-- > 0;) {
        if (slots[slot].point == point)
            return GetIndex(int(slot));
    }
    return -1;
}

int KNyxConnectionPointEntryList::CountOf(const KNyxConnectionPoint* point) const
{
    return point ? int(std::ranges::count(GetSlots(), point, &KEntry::point)) : 0;
}

bool KNyxConnectionPointEntryList::Insert(int index, KEntry entry)
{
    const bool isFull = mHasBlock ? mBlock->usedCount == mBlock->capacity : mCount == std::ssize(mEntries);
    if (isFull && !Grow())
        return false;
    const bool isLast = index < 0 || index >= mCount;
    // Inserting before the end, or appending a number not above the last one, gives up the order
    // until Clear. The holes are closed so that index can serve as a slot below.
    if (!isLast || (mCount > 0 && entry.number <= GetSlots().back().number)) {
        mIsInOrder = false;
        CloseHoles();
    }
    if (mHasBlock)
        ++mBlock->usedCount;
    ++mCount;
    const std::span<KEntry> slots = GetSlots();
    slots.back() = entry;
    // The new entry goes from the end to its place: a, b, c, new with index 1 becomes a, new, b,
    // c.
    if (!isLast)
        std::rotate(slots.begin() + index, slots.end() - 1, slots.end());
    return true;
}

void KNyxConnectionPointEntryList::SetPoint(int index, KNyxConnectionPoint* point)
{
    if (index >= 0 && index < mCount)
        GetSlots()[size_t(HasHoles() ? GetSlot(index) : index)].point = point;
}

void KNyxConnectionPointEntryList::RemoveAt(int index)
{
    if (index < 0 || index >= mCount)
        return;
    if (mCount == 1)
        return Clear();
    --mCount;
    if (!mHasBlock) {
        mEntries[0] = mEntries[1 - index];
        return;
    }
    // Removing the first link only moves the start of the block. Capacity shrinks by one with it,
    // so the end stays where it was.
    if (index == 0 && !HasHoles()) {
        *mBlock = {mBlock->first + 1, mBlock->capacity - 1, mCount, nullptr};
        return;
    }
    const int slot = HasHoles() ? GetSlot(index) : index;
    const std::span<KEntry> rest = GetSlots().subspan(size_t(slot));
    // Without holes, up to 32 entries including the removed one are shifted; with 100 links, index
    // 80 shifts and index 50 leaves a hole. Once there are holes, only the last slot may go this
    // way, as shifting others would falsify the tree. If the tree can't be allocated, shifting is
    // the fallback.
    const bool movesUp = rest.size() <= (HasHoles() ? 1 : kMostMoved) || !MakeHole(slot);
    if (movesUp) {
        std::shift_left(rest.begin(), rest.end(), 1);
        --mBlock->usedCount;
    }
    if (mBlock->usedCount - mCount > mCount)
        CloseHoles();
}

void KNyxConnectionPointEntryList::Clear()
{
    if (HasHoles())
        NyxSdkFree(mBlock->holeCounts);
    if (mHasBlock)
        NyxSdkFree(mBlock);
    mHasBlock = false;
    mIsInOrder = true;
    mCount = 0;
}

bool KNyxConnectionPointEntryList::Grow()
{
    CloseHoles();
    // Two links lead to room for 3, then 5, then 9.
    const int capacity = std::max(2 * mCount - 1, 3);
    const size_t size = sizeof(KBlock) + size_t(capacity) * sizeof(KEntry);
    auto* block = static_cast<KBlock*>(NyxSdkMalloc(size));
    // Without new memory there may still be room, won by closing the holes.
    if (!block)
        return mHasBlock && mCount < mBlock->capacity;
    platform::AnnounceFilling(block, size);
    *block = {0, capacity, mCount, nullptr};
    // GetSlots must still see the old storage here, so the members change only after the copy.
    std::ranges::copy(GetSlots(), reinterpret_cast<KEntry*>(block + 1));
    if (mHasBlock)
        NyxSdkFree(mBlock);
    mBlock = block;
    mHasBlock = true;
    return true;
}

// Holes. Count n of the tree is that of the holes among the slots just before slot n, as many slots as the
// lowest bit of n says.

/// False when there is no memory.
bool KNyxConnectionPointEntryList::MakeHole(int slot)
{
    if (!HasHoles())
        mBlock->holeCounts = static_cast<int*>(NyxSdkCalloc(size_t(mBlock->capacity) + 1, sizeof(int)));
    if (!HasHoles())
        return false;
    GetSlots()[size_t(slot)].point = nullptr;
    // Slot 4 with capacity 12 raises counts 5, 6 and 8. Going up to capacity keeps the counts
    // right for slots that are appended later.
    for (int n = slot + 1; n <= mBlock->capacity; n += n & -n)
        ++mBlock->holeCounts[n];
    return true;
}

int KNyxConnectionPointEntryList::GetIndex(int slot) const
{
    // With holes in slots 1 and 4, slot 6 subtracts counts 6 and 4, one each, and gives index 4.
    int index = slot;
    for (int n = HasHoles() ? slot : 0; n > 0; n -= n & -n)
        index -= mBlock->holeCounts[n];
    return index;
}

/// For a list with holes.
int KNyxConnectionPointEntryList::GetSlot(int index) const
{
    int slot = 0;
    for (int step = int(std::bit_floor(unsigned(mBlock->usedCount))); step > 0; step /= 2) {
        if (slot + step >= mBlock->usedCount)
            continue;
        const int linkCount = step - mBlock->holeCounts[slot + step];
        // Going on when the two are equal steps over holes. With six slots and holes in 1 and 4,
        // index 3 passes three links to slot 4, then the hole there, and ends at slot 5.
        if (linkCount <= index) {
            slot += step;
            index -= linkCount;
        }
    }
    return slot;
}

void KNyxConnectionPointEntryList::CloseHoles()
{
    if (!HasHoles())
        return;
    // The remaining links keep their order, so mIsInOrder stays valid.
    std::ranges::remove(GetSlots(), nullptr, &KEntry::point);
    mBlock->usedCount = mCount;
    NyxSdkFree(mBlock->holeCounts);
    mBlock->holeCounts = nullptr;
}

} // namespace nyxsdk_cm_infra
