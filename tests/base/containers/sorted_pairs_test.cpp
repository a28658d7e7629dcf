/*
 * Tests sorted arrays of key and item pairs, keyed by text or by 64-bit numbers. Pairs with equal
 * keys stay together with the newest first, and an item of 0 can't be told from a missing key by
 * the result alone. A long random run compares look-ups with a multimap, and the shorter tests
 * trace removal, copying and swapping by hand.
 */
#include "nyxfilesdk/base/containers/sorted_pairs.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

std::string Keys(const KCharPtrSet& set)
{
    std::string keys;
    for (int i = 0; i < set.GetCount(); ++i) {
        const char* key = nullptr;
        set.GetFromIndex(i, &key);
        keys += key;
        keys += ' ';
    }
    return keys;
}

} // namespace

TEST(CharPtrSet, OrdersAndFindsItsKeys)
{
    KCharPtrSet set;
    // Starts at a value that is neither a position nor -1, to show that a failed look-up writes
    // the index.
    int index = 7;
    EXPECT_EQ(set.Get("a", &index), 0u);
    EXPECT_EQ(index, -1);
    for (const char* key : {"b", "Z", "a", "_x", "C"})
        set.Add(key, uint64_t(*key));
    // Without regard to case, letters compare as lower case: '_' is 95 and 'a' is 97, so "_x"
    // comes first. With regard to case, 'C' (67) and 'Z' (90) come before it.
    EXPECT_EQ(Keys(set), "_x a b C Z ");
    EXPECT_EQ(set.Get("c", &index), uint64_t('C'));
    EXPECT_EQ(index, 3);
    EXPECT_EQ(set.GetFromIndex(5), 0u);
    EXPECT_EQ(set.GetFromIndex(-1), 0u);

    // Changing the mode must sort the pairs already there anew.
    set.SetCaseSensitive(true);
    EXPECT_EQ(Keys(set), "C Z _x a b ");
    EXPECT_EQ(set.Get("c"), 0u);
}

TEST(CharPtrSet, KeepsEqualKeysNewestFirst)
{
    KCharPtrSet set;
    for (uint64_t i = 1; i <= 9; ++i)
        set.Add("ABC", i);
    EXPECT_EQ(set.Get("abc"), 9u);
    set.Add("abc", 0);
    set.Add(nullptr, 5);
    EXPECT_EQ(set.Get(""), 5u);
    // The newest "abc" has item 0, so Remove reports failure and leaves it in place. Once index 1
    // is removed, the next Remove takes 9 and uncovers 8. Of 11 pairs, 9 remain.
    EXPECT_FALSE(set.Remove("abc"));
    set.RemoveFromIndex(1);
    EXPECT_TRUE(set.Remove("abc"));
    EXPECT_EQ(set.Get("abc"), 8u);
    set[1] = 80;
    EXPECT_EQ(set.Get("abc"), 80u);
    EXPECT_EQ(set.GetCount(), 9);
}

TEST(Set, FindsPairsBetweenAdditions)
{
    // Look-ups come after one, some or many additions; a multimap tells what they must find.
    KSet set(3);
    std::multimap<uint64_t, uint64_t> expected;
    std::minstd_rand random(1);
    for (uint64_t i = 1; i <= 5000; ++i) {
        uint64_t key = random() % 1000;
        set.Add(key, i);
        // The hint puts the new pair before its equals, which gives the multimap the same
        // newest-first order.
        expected.emplace_hint(expected.lower_bound(key), key, i);
        // Look-ups follow about every second addition in one half of each thousand, and about one
        // in 400 in the other.
        if (random() % (i % 1000 < 500 ? 2 : 400) == 0) {
            key = random() % 1000;
            int index = 0;
            auto found = expected.find(key);
            if (found != expected.end())
                found = expected.lower_bound(key);
            EXPECT_EQ(set.Get(key, &index), found == expected.end() ? 0 : found->second);
            EXPECT_EQ(index, found == expected.end() ? -1 : std::distance(expected.begin(), found));
        }
    }
    int index = 0;
    for (auto [key, item] : expected) {
        uint64_t storedKey = 0;
        EXPECT_EQ(set.GetFromIndex(index++, &storedKey), item);
        EXPECT_EQ(storedKey, key);
    }
}

TEST(Set, ChangesItsPairs)
{
    KSet set;
    for (auto [key, item] : {std::pair<uint64_t, uint64_t>{1, 10}, {1ull << 63, 7}, {2, 5}, {3, 7}, {4, 0}})
        set.Add(key, item);
    uint64_t key = 0;
    set.GetFromIndex(4, &key);
    EXPECT_EQ(key, 1ull << 63);
    // Both pairs with item 7 go in one call, so the second call finds none.
    EXPECT_TRUE(set.RemoveItem(7));
    EXPECT_FALSE(set.RemoveItem(7));
    EXPECT_FALSE(set.Remove(4));
    EXPECT_FALSE(set.RemoveFromIndex(3));
    EXPECT_TRUE(set.RemoveFromIndex(2));
    KSet copy = set;
    copy = *&copy;
    // Keys and items change places and are sorted again: 1→10 and 2→5 become 5→2 and 10→1.
    EXPECT_TRUE(copy.Swap());
    EXPECT_EQ(copy.Get(5), 2u);
    EXPECT_EQ(copy.GetFromIndex(1, &key), 1u);
    EXPECT_EQ(key, 10u);
    EXPECT_TRUE(set.SetItem(1, 11));
    EXPECT_FALSE(set.SetItem(9, 11));
    EXPECT_EQ(set.Get(1), 11u);
}
