#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace nyxsdk_cm_infra
{

/// A list whose items know their own places in it, so that leaving takes no search. The order stays: the
/// places left empty are closed up, as far as the list is read. PlaceOf()(item) gives the int& in which an
/// item keeps its place; it must not be used for another list.
template <class T, class PlaceOf>
class KSlotList
{
public:
    KSlotList(PlaceOf placeOf = {}) : mPlaceOf(placeOf) {}

    int GetCount() const { return mCount; }

    /// Null when the index is out of range.
    T* GetAt(int index) const
    {
        if (index < 0 || index >= mCount)
            return nullptr;
        CloseUp(index + 1);
        return mItems[size_t(index)];
    }
    T* operator[](int index) const { return GetAt(index); }

    /// The index of an item that the list holds once.
    int GetIndex(const T* item) const
    {
        CloseUp(mCount);
        return mPlaceOf(const_cast<T&>(*item));
    }

    // The list must not change during a walk.
    T* const* begin() const
    {
        CloseUp(mCount);
        return mItems.data();
    }
    T* const* end() const { return begin() + mCount; }

    /// Appends the item. It may be added more than once.
    void Add(T* item)
    {
        // A list that is emptied at its front while it is filled at its end must not grow for ever.
        if (mItems.size() == mItems.capacity() && mItems.size() >= 2 * size_t(mCount)) {
            CloseUp(mCount);
            mItems.resize(size_t(mCount));
            mRest = mCount;
        }
        if (Holds(item))
            ++mRepeatedCount;
        mPlaceOf(*item) = int(mItems.size());
        mItems.push_back(item);
        ++mCount;
    }

    /// Removes one occurrence. False when the list does not hold the item.
    bool Remove(T* item)
    {
        int& place = mPlaceOf(*item);
        if (!Holds(item)) {
            auto found = mRepeatedCount ? std::find(mItems.begin(), mItems.end(), item) : mItems.end();
            if (found == mItems.end())
                return false;
            place = int(found - mItems.begin());
            --mRepeatedCount;
        }
        mItems[size_t(place)] = nullptr;
        if (place < mClosedCount) {
            if (place + 1 < mClosedCount)
                mRest = place + 1;
            mClosedCount = place;
        }
        place = -1;
        --mCount;
        return true;
    }

private:
    bool Holds(const T* item) const
    {
        size_t place = size_t(mPlaceOf(const_cast<T&>(*item)));
        return place < mItems.size() && mItems[place] == item;
    }

    /// Leaves no empty place among the first items.
    void CloseUp(int count) const
    {
        for (; mClosedCount < count; ++mRest) {
            T* item = mItems[size_t(mRest)];
            if (!item)
                continue;
            if (mRest != mClosedCount) {
                mItems[size_t(mRest)] = nullptr;
                mItems[size_t(mClosedCount)] = item;
                mPlaceOf(*item) = mClosedCount;
            }
            ++mClosedCount;
        }
    }

    [[no_unique_address]] PlaceOf mPlaceOf;
    mutable std::vector<T*> mItems; // with empty places behind the first mClosedCount items
    mutable int mClosedCount = 0;
    mutable int mRest = 0; // no item stands between mClosedCount and here
    int mCount = 0;
    int mRepeatedCount = 0; // at least the count of occurrences that no item's place shows
};

} // namespace nyxsdk_cm_infra
