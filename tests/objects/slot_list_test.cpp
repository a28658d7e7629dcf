/*
 * Compares KSlotList with a plain vector through many random changes, then checks items that are
 * added more than once. The list finds its bookkeeping number inside the item through PlaceOf.
 */
#include "nyxfilesdk/objects/slot_list.h"

#include <gtest/gtest.h>

#include <random>

using namespace nyxsdk_cm_infra;

namespace
{

struct Item
{
    int place = -1;
};
struct PlaceOf
{
    // Returns a reference, so that the list can write the place as well as read it.
    int& operator()(Item& item) const { return item.place; }
};

} // namespace

TEST(SlotList, KeepsTheOrderOfAnyChanges)
{
    Item items[50];
    KSlotList<Item, PlaceOf> list;
    std::vector<Item*> expected;
    // A fixed seed makes a failing step repeatable.
    std::minstd_rand random(1);
    for (int step = 0; step < 5000; ++step) {
        Item* item = &items[random() % std::size(items)];
        auto found = std::find(expected.begin(), expected.end(), item);
        unsigned action = random() % 4;
        // Adds absent items alone; when the item is already there, action 0 ends up in the lookup
        // below.
        if (action == 0 && found == expected.end()) {
            list.Add(item);
            expected.push_back(item);
        } else if (action == 1) {
            EXPECT_EQ(list.Remove(item), found != expected.end());
            if (found != expected.end())
                expected.erase(found);
        } else if (!expected.empty()) {
            // Index 0 is asked for more often than the rest, between additions and removals.
            int index = action == 2 ? 0 : int(random() % expected.size());
            ASSERT_EQ(list.GetAt(index), expected[size_t(index)]) << step;
        }
    }
    EXPECT_EQ(std::vector<Item*>(list.begin(), list.end()), expected);
    EXPECT_EQ(list.GetCount(), int(expected.size()));
    EXPECT_EQ(list[list.GetCount()], nullptr);
    EXPECT_EQ(list[-1], nullptr);
}

TEST(SlotList, HoldsAnItemAsOftenAsItWasAdded)
{
    Item a, b;
    KSlotList<Item, PlaceOf> list;
    // Both entries of a share its single place field, yet each Remove may take out just one.
    for (Item* item : {&a, &b, &a})
        list.Add(item);
    EXPECT_TRUE(list.Remove(&a));
    EXPECT_EQ(list.GetCount(), 2);
    EXPECT_TRUE(list.Remove(&a));
    EXPECT_FALSE(list.Remove(&a));
    EXPECT_EQ(list[0], &b);
}
