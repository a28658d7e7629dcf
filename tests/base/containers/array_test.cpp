/*
 * Checks the indices, contents and capacities of KArrayTemplate after each kind of change,
 * including operations of an array on itself and failed allocations. Items copies an array into a
 * std::vector so that whole contents compare at once, and Numbers supplies arrays to start from.
 * The last test replaces the allocation handler and has to restore it for whatever runs
 * afterwards.
 */
#include "nyxfilesdk/base/containers/array.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/text/text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

template <class T>
std::vector<T> Items(const KArrayTemplate<T>& array)
{
    return {array.begin(), array.end()};
}

// Gives 1 to count. Adding one by one lets the capacity grow in steps, which the capacity tests
// rely on: ten items end up with room for 16.
KArrayTemplate<int> Numbers(int count)
{
    KArrayTemplate<int> array;
    for (int i = 0; i < count; ++i)
        array.Add(i + 1);
    return array;
}

} // namespace

TEST(Array, InsertsRemovesAndFinds)
{
    KArrayTemplate<int> array = Numbers(3);
    // An index past the end is cut to the count, so 100 appends at 3, while a negative one is
    // refused with -1.
    EXPECT_EQ(array.InsertAt(100, 9), 3);
    EXPECT_EQ(array.InsertAt(1, 9), 1);
    EXPECT_EQ(Items(array), (std::vector{1, 9, 2, 3, 9}));
    EXPECT_EQ(array.InsertAt(-1, 0), -1);

    // The search excludes the given index: from 1 it skips the 9 there and finds the one at 4.
    EXPECT_EQ(array.FindAfter(1, 9), 4);
    EXPECT_EQ(array.FindBefore(4, 9), 1);
    EXPECT_EQ(array.FindAfter(4, 9), -1);
    EXPECT_EQ(array.AddUnique(2), 2);
    // Only the first 9 goes, leaving 1, 2, 3, 9 for the removals below.
    EXPECT_TRUE(array.RemoveIt(9));
    EXPECT_FALSE(array.RemoveIt(7));
    EXPECT_EQ(array.RemoveAt(1), 2);
    EXPECT_EQ(array.RemoveLast(), 9);
    EXPECT_EQ(Items(array), (std::vector{1, 3}));

    KArrayTemplate<float> floats;
    floats.Add(NAN);
    floats.Add(-0.0f);
    // Items compare by value, not by bytes: NaN equals nothing, and -0 equals 0.
    EXPECT_EQ(floats.Find(NAN), -1);
    EXPECT_EQ(floats.Find(0.0f), 1);
}

TEST(Array, CapacityFollowsTheCounts)
{
    KArrayTemplate<int> array;
    EXPECT_EQ(array.Reserve(0), 0);
    EXPECT_EQ(array.GetArray(), nullptr);
    EXPECT_EQ(array.Reserve(-5), 0);

    array = Numbers(10);
    EXPECT_EQ(array.Reserve(0), 16);
    EXPECT_EQ(array.Reserve(40), 40);
    EXPECT_EQ(array.GetCount(), 10);
    // Reserving less than the count cuts the array, here from ten items to two, though the
    // capacity becomes 4.
    EXPECT_EQ(array.Reserve(2), 4);
    EXPECT_EQ(Items(array), (std::vector{1, 2}));

    array.AddMultiple(7);
    EXPECT_EQ(array.Reserve(0), 12);
    array.SetCount(-1);
    EXPECT_EQ(array.GetCount(), 9);
}

TEST(Array, OnlySetCountClearsSlotsUsedBefore)
{
    KArrayTemplate<int> array = Numbers(3);
    array.RemoveLast();
    // Resize brings back the old 3 in the reused slot, whereas SetCount below zeroes it.
    array.Resize(3);
    EXPECT_EQ(array[2], 3);
    array.RemoveLast();
    array.SetCount(3);
    EXPECT_EQ(array[2], 0);

    // Slots gained while growing never show what the heap held.
    array = Numbers(5);
    array.Resize(8);
    EXPECT_EQ(Items(array), (std::vector{1, 2, 3, 4, 5, 0, 0, 0}));
}

TEST(Array, CombinesWithOthersAndItself)
{
    KArrayTemplate<int> array = Numbers(3);
    // Source and target share one block, which may move as it grows.
    array.AddArray(array);
    EXPECT_EQ(Items(array), (std::vector{1, 2, 3, 1, 2, 3}));

    KArrayTemplate<int> twos;
    twos.Add(2);
    twos.AddArrayNoDuplicate(array);
    EXPECT_EQ(Items(twos), (std::vector{2, 1, 3}));

    // Each item of twos removes one match, so one of every pair remains.
    array.RemoveArray(twos);
    EXPECT_EQ(Items(array), (std::vector{1, 2, 3}));
    array = *&array;
    EXPECT_EQ(array.GetCount(), 3);
    array.RemoveArray(array);
    EXPECT_EQ(array.GetCount(), 0);
    EXPECT_EQ(KArrayTemplate<int>(array).GetArray(), nullptr);

    KArrayTemplate<int*> owned;
    owned.Add(new int(1));
    owned.DeleteAndClear();
    EXPECT_EQ(owned.GetCount(), 0);
}

TEST(Array, TextsBelongToTheirArray)
{
    KArrayTemplate<KString> names;
    for (const char* name : {"first", "a name too long to stand in the object itself", "third"})
        names.Add(name);
    KArrayTemplate<KString> copy = names;
    names[0] = "changed";
    EXPECT_STREQ(copy[0], "first");

    EXPECT_STREQ(names.RemoveAt(1), copy[1]);
    names.RemoveIt("third");
    names.Resize(3);
    // Unlike the numbers above, reused text slots come back empty.
    EXPECT_STREQ(names[1], "");
    EXPECT_STREQ(names[2], "");
    copy.AddArray(copy);
    EXPECT_STREQ(copy[4], copy[1]);
    copy.Resize(1);
    copy.SetAt(0, "last");
    EXPECT_STREQ(copy.GetLast(), "last");
}

TEST(Array, StaysAsItWasWithoutMemory)
{
    KArrayTemplate<int> array = Numbers(4);
    // Refuses every request. The four items fill their capacity exactly, so each call below would
    // need to grow.
    SetReallocHandler([](void*, size_t) -> void* { return nullptr; });
    int added = array.Add(5);
    array.Resize(100);
    array.SetCount(100);
    array.AddArray(array);
    SetReallocHandler(std::realloc);
    EXPECT_EQ(added, -1);
    EXPECT_EQ(Items(array), (std::vector{1, 2, 3, 4}));
    EXPECT_EQ(array.Reserve(0), 4);
}
