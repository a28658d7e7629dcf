/*
 * Keeps key-value pairs in one array and puts off the sorting until an order is needed. Adding
 * only appends; a look-up sorts what was appended into a short recent run and searches that run
 * and the long sorted part separately, while access or removal by index first merges everything
 * into one order. Bulk changes to keys, values or the order end by declaring the whole array
 * sorted again. The text map also owns the copies of its keys and frees them before their pairs
 * go.
 */
#include "nyxfilesdk/base/containers/sorted_pairs.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <vector>

namespace nyxsdk_cm_infra
{

bool KTextOrder::operator()(const char* a, const char* b) const
{
    // A key is null when there was no memory for its copy.
    a = a ? a : "";
    b = b ? b : "";
    if (mIsCaseSensitive)
        return std::strcmp(a, b) < 0;
    // Passes over the common beginning; reaching the terminator there means equal texts, and
    // neither comes before the other, as the sorting and binary searches need.
    for (; *a == *b || ToAsciiLower(*a) == ToAsciiLower(*b); ++a, ++b) {
        if (!*a)
            return false;
    }
    // Unsigned, as in strcmp, so that bytes above 127 come after ASCII in both modes.
    return (unsigned char)ToAsciiLower(*a) < (unsigned char)ToAsciiLower(*b);
}

template <class Key, class Order>
bool KSortedPairs<Key, Order>::AddPair(Pair pair)
{
    int count = GetCount();
    // Grows by about half, in whole blocks: with blocks of 20, a count of 0 asks for 20 and a
    // count of 100 for 160.
    if (count == mPairs.Reserve(0))
        mPairs.Reserve(count + (count / 2 / mItemsPerBlock + 1) * mItemsPerBlock);
    return mPairs.Add(pair) >= 0;
}

template <class Key, class Order>
KSortedPair<Key>* KSortedPairs<Key, Order>::FindPair(Key key, int* index) const
{
    // Moving every new pair to its place among all others would make a row of look-ups and additions
    // quadratic. It goes among the recent ones first, which join the others when they have become many.
    int count = GetCount();
    if (mNewFirst < count) {
        SortNew();
        // Merges once the recent run exceeds four times the square root of the count: above 40 of
        // 100 pairs, above 400 of 10000.
        int64_t recentCount = count - mRecentFirst;
        if (recentCount * recentCount > 16 * int64_t(count))
            SortPairs();
    }
    Pair* recent = mPairs.GetArray() + mRecentFirst;
    auto isBefore = [this](const Pair& pair, Key key) { return mOrder(pair.mKey, key); };
    Pair* inSorted = std::lower_bound(mPairs.begin(), recent, key, isBefore);
    Pair* inRecent = std::lower_bound(recent, mPairs.end(), key, isBefore);
    // The recent run is asked first because its pairs are newer than equal ones in the sorted
    // part.
    Pair* found = inRecent != mPairs.end() && !mOrder(key, inRecent->mKey) ? inRecent
                  : inSorted != recent && !mOrder(key, inSorted->mKey)     ? inSorted
                                                                           : nullptr;
    // Counts the smaller keys in both runs, which gives the place after a full merge. With 10 30
    // 50 sorted and 20 40 recent, key 40 gets 2 + 1 = 3.
    if (index)
        *index = found ? int(inSorted - mPairs.begin() + (inRecent - recent)) : -1;
    return found;
}

template <class Key, class Order>
KSortedPair<Key>* KSortedPairs<Key, Order>::GetPair(int index) const
{
    if (index < 0 || index >= GetCount())
        return nullptr;
    SortPairs();
    return &mPairs[index];
}

template <class Key, class Order>
void KSortedPairs<Key, Order>::RemovePair(int index)
{
    SortPairs();
    mPairs.RemoveAt(index);
    SetSorted();
}

template <class Key, class Order>
void KSortedPairs<Key, Order>::ClearPairs()
{
    mPairs.Clear();
    SetSorted();
}

template <class Key, class Order>
void KSortedPairs<Key, Order>::SortPairs() const
{
    if (mRecentFirst == GetCount())
        return;
    SortNew();
    Merge(0, mRecentFirst);
    SetSorted();
}

/// Brings the new pairs among the recent ones.
template <class Key, class Order>
void KSortedPairs<Key, Order>::SortNew() const
{
    Pair* added = mPairs.GetArray() + mNewFirst;
    std::reverse(added, mPairs.end()); // the newest first among equals
    std::stable_sort(added, mPairs.end(),
                     [this](const Pair& a, const Pair& b) { return mOrder(a.mKey, b.mKey); });
    Merge(mRecentFirst, mNewFirst);
    mNewFirst = GetCount();
}

/// Merges the pairs from addedFirst on into those from first on.
template <class Key, class Order>
void KSortedPairs<Key, Order>::Merge(int first, int addedFirst) const
{
    Pair* begin = mPairs.GetArray() + first;
    Pair* oldEnd = mPairs.GetArray() + addedFirst;
    Pair* end = mPairs.end();
    if (begin == oldEnd)
        return;
    // Works from the back, so each older pair moves at most once. Merging 20 40 into 10 30 50
    // shifts 50, places 40, shifts 30, places 20 and leaves 10 alone. An added pair lands before
    // its equals, which keeps the newest first.
    std::vector<Pair> added(oldEnd, end);
    for (; !added.empty(); added.pop_back()) {
        Pair* place = std::lower_bound(begin, oldEnd, added.back(), [this](const Pair& a, const Pair& b) {
            return mOrder(a.mKey, b.mKey);
        });
        end = std::copy_backward(place, oldEnd, end);
        oldEnd = place;
        *--end = added.back();
    }
}

/// Sorts pairs whose keys or whose order have changed.
template <class Key, class Order>
void KSortedPairs<Key, Order>::SortAgain()
{
    std::stable_sort(mPairs.begin(), mPairs.end(),
                     [this](const Pair& a, const Pair& b) { return mOrder(a.mKey, b.mKey); });
    SetSorted();
}

// The template bodies are visible only here, so another key or order type needs its own line.
template class KSortedPairs<uint64_t, KNumberOrder>;
template class KSortedPairs<char*, KTextOrder>;

bool KSet::Remove(uint64_t key)
{
    // Only the newest pair with the key goes; an older one with the same key is then found.
    int index = -1;
    return Get(key, &index) != 0 && RemoveFromIndex(index);
}

bool KSet::RemoveItem(uint64_t item)
{
    SortPairs();
    SSet* end =
        std::remove_if(mPairs.begin(), mPairs.end(), [=](const SSet& pair) { return pair.mItem == item; });
    bool isFound = end != mPairs.end();
    mPairs.SetCount(int(end - mPairs.begin()));
    SetSorted();
    return isFound;
}

bool KSet::RemoveFromIndex(int index)
{
    bool isThere = GetPair(index);
    if (isThere)
        RemovePair(index);
    return isThere;
}

bool KSet::SetItem(uint64_t key, uint64_t item)
{
    SSet* pair = FindPair(key, nullptr);
    if (pair)
        pair->mItem = item;
    return pair;
}

uint64_t KSet::Get(uint64_t key, int* index) const
{
    const SSet* pair = FindPair(key, index);
    return pair ? pair->mItem : 0;
}

uint64_t KSet::GetFromIndex(int index, uint64_t* key) const
{
    const SSet* pair = GetPair(index);
    if (pair && key)
        *key = pair->mKey;
    return pair ? pair->mItem : 0;
}

bool KSet::Swap()
{
    // Sorting first settles ties by the old keys: 1 to 5 and 2 to 5 become 5 to 1 and 5 to 2, and
    // looking up 5 gives 1.
    SortPairs();
    for (SSet& pair : mPairs)
        std::swap(pair.mKey, pair.mItem);
    SortAgain();
    return true;
}

void KCharPtrSet::Add(const char* key, uint64_t item)
{
    char* copy = NyxStrDup(key ? key : "");
    if (!AddPair({copy, item}))
        NyxSdkFree(copy);
}

bool KCharPtrSet::Remove(const char* key)
{
    int index = -1;
    bool isFound = Get(key, &index) != 0;
    if (isFound)
        RemoveFromIndex(index);
    return isFound;
}

void KCharPtrSet::RemoveFromIndex(int index)
{
    // The index must be in range. GetPair has already merged all pairs, so RemovePair compares no
    // keys after this one is freed.
    NyxSdkFree(GetPair(index)->mKey);
    RemovePair(index);
}

void KCharPtrSet::Clear()
{
    for (const SCharPtrSet& pair : mPairs)
        NyxSdkFree(pair.mKey);
    ClearPairs();
}

uint64_t KCharPtrSet::Get(const char* key, int* index) const
{
    const SCharPtrSet* pair = FindPair(const_cast<char*>(key), index);
    return pair ? pair->mItem : 0;
}

uint64_t KCharPtrSet::GetFromIndex(int index, const char** key) const
{
    const SCharPtrSet* pair = GetPair(index);
    if (pair && key)
        *key = pair->mKey;
    return pair ? pair->mItem : 0;
}

void KCharPtrSet::SetCaseSensitive(bool isCaseSensitive)
{
    // Puts waiting pairs with equal keys newest first while the old order still holds; the stable
    // sort below keeps them so.
    SortPairs();
    mOrder.mIsCaseSensitive = isCaseSensitive;
    SortAgain();
}

} // namespace nyxsdk_cm_infra
