#pragma once

#include "nyxfilesdk/base/containers/array.h"

#include <algorithm>
#include <climits>
#include <span>

namespace nyxsdk_cm_infra
{

/// An array that a mesh can take over. A large array grows without a copy, and its spare room costs no memory
/// as long as nobody touches it. Throws std::bad_alloc.
template <class T>
class KGrowingArray
{
public:
    int GetCount() const { return mCount; }
    T& operator[](int index) const { return mArray[index]; }
    std::span<T> View() const { return {mArray.GetArray(), size_t(mCount)}; }

    void Add(const T& value)
    {
        if (mCount == mCapacity)
            Grow();
        new (&mArray[mCount++]) T(value);
    }
    /// Drops the elements from this count on.
    void Cut(int count) { mCount = std::min(mCount, count); }
    /// Leaves this one empty.
    KArrayTemplate<T> Take()
    {
        mArray.SetCount(mCount);
        mArray.Resize(mCount);
        mCount = mCapacity = 0;
        return std::move(mArray);
    }

private:
    void Grow()
    {
        const int capacity = int(std::clamp<int64_t>(2 * int64_t(mCount), 4, INT_MAX - 4));
        if (capacity == mCount || !mArray.Prepare(capacity))
            throw std::bad_alloc();
        mCapacity = capacity;
    }

    KArrayTemplate<T> mArray;
    int mCount = 0, mCapacity = 0;
};

} // namespace nyxsdk_cm_infra
