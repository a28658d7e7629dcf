/*
 * Checks the queries about the machine and the settings that the library keeps for the whole
 * process. The machine tests accept plausible answers, while the tests on the project path and the
 * serial ports set up their own input first. What they set outlives a test, so the project path,
 * the directory and the environment are put back at the end.
 */
#include "nyxfilesdk/base/system_info.h"

#include "nyxfilesdk/base/registry.h"
#include "nyxfilesdk/fileio/config_file.h"
#include "nyxfilesdk/fileio/directory.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>

using namespace nyxsdk_cm_infra;

TEST(SystemInfo, DescribesTheMachine)
{
    char text[256];
    EXPECT_TRUE(KLib_GetComputerName(text, sizeof(text)));
    EXPECT_STRNE(text, "");
    EXPECT_FALSE(KLib_GetComputerName(text, int(std::strlen(text)))); // no room for the final zero
    // A one-character name makes the size 1, which holds no more than the final zero, so the empty
    // text is accepted as well as "?".
    EXPECT_STREQ(text, std::strlen(text) ? "?" : "");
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

TEST(SystemInfo, KeepsTheProjectPath)
{
    EXPECT_STREQ(KLib_GetProjectFilePath(), "");
    KLib_SetProjectFilePath("/a//b/../c");
    EXPECT_STREQ(KLib_GetProjectFilePath(), "/a/c");
    // 2001 characters go in and 1023 are kept, which with the final zero make 1024.
    KLib_SetProjectFilePath(("/" + std::string(2000, 'a')).c_str());
    EXPECT_EQ(std::strlen(KLib_GetProjectFilePath()), 1023u);
    KLib_SetProjectFilePath("");
}

TEST(SystemInfo, ListsSerialPorts)
{
    KTemporaryFolder folder;
    setenv("XDG_CONFIG_HOME", (folder / "config").c_str(), 1);
    KLib_SetConfigDirectory((folder / "").c_str());

    // Those of the system, until the configuration has been read.
    KRegistryImpl settings;
    settings.Connect(KRegistryRoot::eLocalMachine);
    EXPECT_TRUE(settings.CreateKey("HARDWARE\\DEVICEMAP\\SERIALCOMM") && settings.WriteString("a", "COM7"));
    EXPECT_EQ(KLib_GetSerialDevicePortNumber(0), 7);
    EXPECT_EQ(KLib_GetSerialDevicePortNumber(1), -1);

    // Once this list has been read, the ports come from it in rising order, 1, 3, 4, and COM7 is
    // gone.
    KConfigFile("@Application.txt").Set("Serial Ports", "AvailablePorts", "3,1,4", nullptr);
    EXPECT_EQ(KLib_GetSerialDeviceCount(), 3);
    const int ports[] = {1, 3, 4, -1};
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(KLib_GetSerialDevicePortNumber(i), ports[i]);

    KLib_SetConfigDirectory("");
    unsetenv("XDG_CONFIG_HOME");
}
