#pragma once

#include "nyxfilesdk/base/containers/array.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

template <class Key>
struct KSortedPair
{
    Key mKey;
    uint64_t mItem;
};
using SSet = KSortedPair<uint64_t>;
using SCharPtrSet = KSortedPair<char*>;

struct NYXSDK_API KNumberOrder
{
    bool operator()(uint64_t a, uint64_t b) const { return a < b; }
};

struct NYXSDK_API KTextOrder
{
    bool mIsCaseSensitive = false;
    bool operator()(const char* a, const char* b) const;
};

/// Pairs of a key and a value in the order of their keys. Equal keys may stand beside each other, the newest
/// first. New pairs wait at the end for the next look-up, so even a const set belongs to one thread.
template <class Key, class Order>
class NYXSDK_API KSortedPairs
{
public:
    int GetCount() const { return mPairs.GetCount(); }

protected:
    using Pair = KSortedPair<Key>;

    explicit KSortedPairs(int itemsPerBlock) : mItemsPerBlock(itemsPerBlock > 0 ? itemsPerBlock : 1) {}

    bool AddPair(Pair pair);
    /// The newest pair with the key, or null; its index among all pairs, or -1.
    Pair* FindPair(Key key, int* index) const;
    /// Null for an index out of range.
    Pair* GetPair(int index) const;
    void RemovePair(int index);
    void ClearPairs();
    void SortPairs() const;
    void SortAgain();
    /// Takes all pairs for sorted.
    void SetSorted() const { mRecentFirst = mNewFirst = GetCount(); }

    Order mOrder;
    int mItemsPerBlock;
    mutable KArrayTemplate<Pair> mPairs;

private:
    void SortNew() const;
    void Merge(int first, int addedFirst) const;

    // Three parts: the sorted pairs, recent ones in an order of their own, and new ones as they came.
    mutable int mRecentFirst = 0;
    mutable int mNewFirst = 0;
};

extern template class KSortedPairs<uint64_t, KNumberOrder>;
extern template class KSortedPairs<char*, KTextOrder>;

/// A map from number to number. Looked-up values are 0 where there is none.
class NYXSDK_API KSet : public KSortedPairs<uint64_t, KNumberOrder>
{
public:
    explicit KSet(int itemsPerBlock = 20) : KSortedPairs(itemsPerBlock) {}
    KSet(const KSet&) = default;
    KSet& operator=(const KSet&) = default;

    /// False when there is no memory.
    bool Add(uint64_t key, uint64_t item) { return AddPair({key, item}); }
    /// Removes the pair found when its value is not 0.
    bool Remove(uint64_t key);
    /// Removes all pairs with this value.
    bool RemoveItem(uint64_t item);
    bool RemoveFromIndex(int index);
    void Clear() { ClearPairs(); }

    bool SetItem(uint64_t key, uint64_t item);
    uint64_t Get(uint64_t key, int* index = nullptr) const;
    uint64_t GetFromIndex(int index, uint64_t* key = nullptr) const;
    SSet* FindEqual(uint64_t key) const { return FindPair(key, nullptr); }

    /// Makes keys of the values and values of the keys.
    bool Swap();
    bool Sort() const
    {
        SortPairs();
        return true;
    }
};

/// A map from text to number, without regard to case unless told otherwise. It keeps copies of its keys; a
/// null key counts as the empty text.
class NYXSDK_API KCharPtrSet : public KSortedPairs<char*, KTextOrder>
{
public:
    explicit KCharPtrSet(int itemsPerBlock = 20) : KSortedPairs(itemsPerBlock) {}
    KCharPtrSet(const KCharPtrSet&) = delete;
    KCharPtrSet& operator=(const KCharPtrSet&) = delete;
    ~KCharPtrSet() { Clear(); }

    void Add(const char* key, uint64_t item);
    /// Removes the pair found when its value is not 0.
    bool Remove(const char* key);
    void RemoveFromIndex(int index);
    void Clear();

    uint64_t Get(const char* key, int* index = nullptr) const;
    uint64_t GetFromIndex(int index, const char** key = nullptr) const;
    uint64_t& operator[](int index) const { return GetPair(index)->mItem; }

    void SetCaseSensitive(bool isCaseSensitive);
    void Sort() const { SortPairs(); }
};

} // namespace nyxsdk_cm_infra
