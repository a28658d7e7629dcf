/*
 * Puts the same items into two intrusive lists at once and checks that either side may end first:
 * a destroyed item drops out of both lists, and a destroyed list leaves its items in the other.
 */
#include "nyxfilesdk/base/containers/intrusive_list.h"

#include <gtest/gtest.h>

#include <optional>
#include <vector>

using namespace nyxsdk_cm_infra;

TEST(IntrusiveList, ObjectsLeaveItByThemselves)
{
    struct Item : KIntrusiveListItem<Item, 2>
    {};
    std::optional<KIntrusiveList<Item, 0>> list(std::in_place);
    KIntrusiveList<Item, 1> other;
    auto items = [](const auto& list) {
        std::vector<const Item*> found;
        for (const Item& item : list)
            found.push_back(&item);
        return found;
    };
    Item first, last;
    {
        Item middle;
        for (Item* item : {&first, &middle, &last}) {
            list->Add(*item);
            other.Add(*item);
        }
        // Copying an item must not copy its membership, so the list still shows three entries.
        Item copy = middle;
        EXPECT_EQ(items(*list), (std::vector<const Item*>{&first, &middle, &last}));
    }
    EXPECT_EQ(items(*list), (std::vector<const Item*>{&first, &last}));
    list.reset();
    EXPECT_EQ(items(other), (std::vector<const Item*>{&first, &last}));
}
