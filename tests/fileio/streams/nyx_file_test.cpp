/*
 * Writes, seeks and reads a temporary file through KNyxFile, then asks about the running process
 * and its memory.
 */
#include "nyxfilesdk/fileio/streams/nyx_file.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(NyxFile, WritesAndReadsAFile)
{
    const KString name = GetTempNameInDir(kGetTempPath(), "nyx");
    KNyxFile file;
    ASSERT_TRUE(file.Open(name, KNyxFile::eFileReadWrite));
    file.Format("%d%% of %s", 10, "all"); // the sign is not read as a format again
    // The text has 10 characters, and a negative offset goes back from the end.
    file.Seek(KNyxFile::eSeekEnd, -3);
    EXPECT_EQ(file.GetPosition(), 7);
    char text[32] = {};
    file.SetPosition(0);
    EXPECT_EQ(file.Read(text, sizeof(text)), 10u);
    EXPECT_STREQ(text, "10% of all");
    file.Close();
    EXPECT_FALSE(file.IsOpened());
    EXPECT_EQ(KNyxFile::Remove(name), 0);
}

TEST(NyxFile, KnowsItsProcess)
{
    // Depends on the test program being called nyxsdk_tests.
    EXPECT_TRUE(KNyxFileExist(KNyxGetApplicationDirectory() + "nyxsdk_tests"));
    EXPECT_GT(KGetProcessVirtualMemoryAvailSize(), 0u);
}
