/*
 * Tests the ordered map and the set and object map that share its header. The main test makes the
 * same random changes to the map and to a std::map, then compares keys, values, record addresses
 * and neighbours, while a derived class looks into the nodes to check their balance. The others
 * cover empty maps, set comparison, walking by records, and failed allocation.
 */
#include "nyxfilesdk/base/containers/ordered_map.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <random>

using namespace nyxsdk_cm_infra;

namespace
{

/// A map that can tell whether it is balanced.
class CheckedMap : public KMap<int, int>
{
public:
    // The tree has to keep the red-black rules: a black root, no red node below a red one, and
    // equally many black nodes on every way down.
    void Check() const
    {
        EXPECT_TRUE(!mRoot || mRoot->mIsBlack);
        GetBlackHeight(mRoot);
    }

private:
    // Counts the black nodes on the way down from a node, itself included. A null child counts 0,
    // so a black node with two red leaves gives 0 + 1 = 1.
    static int GetBlackHeight(const KNode* node)
    {
        if (!node)
            return 0;
        int left = GetBlackHeight(node->mChildren[eLeft]);
        EXPECT_EQ(left, GetBlackHeight(node->mChildren[eRight]));
        for (const KNode* child : node->mChildren) {
            if (child) {
                EXPECT_EQ(child->mParent, node);
                EXPECT_TRUE(node->mIsBlack || child->mIsBlack);
            }
        }
        return left + node->mIsBlack;
    }
};

} // namespace

TEST(OrderedMap, StaysSortedAndBalanced)
{
    CheckedMap map;
    std::map<int, int> expected;
    std::map<int, const CheckedMap::RecordType*> records;
    std::minstd_rand random(1);
    // The chance to insert falls as steps go by: about 3 in 4 at step 1000, 1 in 4 at step 3000.
    for (int step = 0; step < 4000; ++step) {
        int key = int(random() % 300);
        // Grows at first, then shrinks.
        if (int(random() % 4000) > step) {
            auto [record, isNew] = map.Insert(key, step);
            // Neither map overwrites the value of a key it already has, so both keep the step of
            // the first insertion. A key that was removed and comes back is new again and gets a
            // fresh record address.
            EXPECT_EQ(isNew, expected.emplace(key, step).second);
            if (isNew)
                records[key] = record;
        } else {
            EXPECT_EQ(map.Remove(key), expected.erase(key) == 1);
        }
        if (step % 50 == 0)
            map.Check();
    }
    ASSERT_EQ(map.GetSize(), int(expected.size()));
    CheckedMap copy = map;
    copy.Check();
    auto next = expected.begin();
    for (const auto& record : std::as_const(map)) {
        EXPECT_EQ(record.GetKey(), next->first);
        EXPECT_EQ(record.GetValue(), next->second);
        // Records must stay at their address while others come and go and the tree is rebalanced.
        EXPECT_EQ(&record, records[record.GetKey()]);
        EXPECT_EQ(copy.Find(next->first)->GetValue(), next->second);
        auto after = expected.upper_bound(next->first);
        EXPECT_EQ(map.UpperBound(next->first), after == expected.end() ? nullptr : records[after->first]);
        ++next;
    }
    EXPECT_EQ(map.Maximum()->Predecessor()->Successor(), map.Maximum());
}

TEST(OrderedMap, AnswersWhenEmpty)
{
    KMap<KString, int> map;
    EXPECT_EQ(map.Minimum(), nullptr);
    EXPECT_EQ(map.Maximum(), nullptr);
    EXPECT_EQ(map.UpperBound(""), nullptr);
    EXPECT_FALSE(map.Remove("a"));
    EXPECT_EQ(map.Begin(), map.End());
    EXPECT_EQ(map["a"], 0);
    map["a"] = 5;
    EXPECT_EQ(map["a"], 5);
    map = KMap<KString, int>();
    EXPECT_TRUE(map.Empty());
}

TEST(OrderedMap, ComparesSets)
{
    KSet2<KString> set, other;
    for (const char* text : {"a", "B", "ab", "a"})
        set.Insert(text);
    EXPECT_EQ(set.GetSize(), 3);
    EXPECT_STREQ(set.Minimum()->GetValue(), "B");
    EXPECT_STREQ(set.Maximum()->GetValue(), "ab");
    EXPECT_FALSE(set == other);
    other = set;
    EXPECT_TRUE(set == other);
    // Both sets still have three keys, so the difference must come from the keys and not from the
    // size.
    other.Remove("a");
    other.Insert("A");
    EXPECT_TRUE(set != other);
}

TEST(OrderedMap, WalksByRecords)
{
    KNyxObjectStringMap map;
    // These pointers are mere numbers to compare and must never be followed.
    auto object = [](uintptr_t number) { return reinterpret_cast<KNyxObject*>(number); };
    map.Add("b", object(1));
    map.Add("a", object(2));
    // A second Add under the same key changes nothing: object 1 stays and object 3 is not to be
    // found.
    map.Add("b", object(3));
    auto* record = map.GetFirst();
    EXPECT_EQ(map.Get(record), object(2));
    EXPECT_EQ(map.Get(map.GetNext(record)), object(1));
    EXPECT_EQ(map.GetNext(map.GetNext(record)), nullptr);
    EXPECT_EQ(map.Find(object(1)), map.Find("b"));
    EXPECT_EQ(map.Find(object(3)), nullptr);
    EXPECT_EQ(map.Get(nullptr), nullptr);
    map.Remove(nullptr);
    map.Remove(record);
    EXPECT_EQ(map.Find("a"), nullptr);
}

TEST(OrderedMap, StaysAsItWasWithoutMemory)
{
    KMap<KString, int> map, other;
    map["a"] = 1;
    // The source needs its records before allocation starts to fail.
    other["b"] = other["c"] = 2;
    SetMallocHandler([](size_t) -> void* { return nullptr; });
    EXPECT_THROW(map.Insert("b", 2), std::bad_alloc);
    EXPECT_THROW(map = other, std::bad_alloc);
    // The handler is shared by the whole process, so it must work again before anything else
    // allocates.
    SetMallocHandler(std::malloc);
    EXPECT_EQ(map.GetSize(), 1);
    EXPECT_EQ(map["a"], 1);
}
