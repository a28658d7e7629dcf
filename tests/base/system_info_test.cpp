#include "nyxfilesdk/base/system_info.h"

#include <gtest/gtest.h>

#include <cstdio>

using namespace nyxsdk_cm_infra;

TEST(SystemInfo, DescribesTheMachine)
{
    char text[256];
    EXPECT_TRUE(KLib_GetComputerName(text, sizeof(text)));
    EXPECT_STRNE(text, "");
    EXPECT_TRUE(KLib_GetOSVersion(text, sizeof(text)));
    int major = 0, minor = -1;
    EXPECT_EQ(std::sscanf(text, "%d.%2d", &major, &minor), 2) << text;
    EXPECT_GT(major, 0);
    EXPECT_GE(KLib_GetProcessorCount(), 1);
    kLocalTime now;
    KLib_GetCurrentLocalTime(now);
    EXPECT_GT(now.mYear, 2000u);

    KLib_SetApplicationNew(true);
    EXPECT_TRUE(KLib_GetApplicationClearModel());
    KLib_SetApplicationNew(false);
    EXPECT_FALSE(KLib_GetApplicationClearModel());
    KLib_SetApplicationLock(true);
    EXPECT_FALSE(KLib_GetApplicationLock());
}
