/*
 * Checks that a name filter matches whole names in their exact case, and counts a null object as
 * no match.
 */
#include "nyxfilesdk/messages/object_filter.h"

#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using ObjectFilter = ManagerTest;

TEST_F(ObjectFilter, MatchesExactNames)
{
    const KNyxNameFilter filter("Cube");
    EXPECT_TRUE(filter.Match(Make("Cube")));
    for (const char* other : {"Cube1", "cube", "Cub", ""})
        EXPECT_TRUE(filter.NotMatch(Make(other))) << other;
    EXPECT_TRUE(filter.NotMatch(nullptr));
}
