/*
 * Fills statistics through a derived type, assigns them to a plain KNyxStatistics and checks that
 * the copy survives a reset of its source.
 */
#include "nyxfilesdk/scene/statistics.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

namespace
{

struct Counts : KNyxStatistics
{
    bool AddItem(KString& name, int count) override
    {
        mItems.push_back({name, count});
        return true;
    }
};

} // namespace

TEST(Statistics, AreCopiedToTheHost)
{
    Counts counts;
    KString name("Model");
    counts.AddItem(name, 3);
    name = "Mesh";
    counts.AddItem(name, 2);
    KNyxStatistics copy;
    copy = counts;
    counts.Reset();

    int count = 0;
    EXPECT_EQ(copy.GetNbItems(), 2);
    EXPECT_TRUE(copy.GetItemPair(1, name, count));
    EXPECT_FALSE(copy.GetItemPair(2, name, count));
    EXPECT_FALSE(counts.GetItemPair(0, name, count));
    // The two failed look-ups just before must leave name and count as they were.
    EXPECT_STREQ(name, "Mesh");
    EXPECT_EQ(count, 2);
}
