/*
 * Checks what a KNyx reports before it has a project, and which settings outlive ProjectClear.
 */
#include "nyxfilesdk/fileio/field_file.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(FieldFile, BeginsClosedWithItsSettings)
{
    KNyx file;
    EXPECT_EQ(file.GetFileVersionNumber(), 6100);
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eNoError);
    EXPECT_FALSE(file.IsBinary());
    unsigned long size = 7;
    EXPECT_EQ(file.GetMemoryFileInfo(size), nullptr);

    file.CompressArrays(true);
    EXPECT_FALSE(file.CompressArrays()) << "files before version 7 have no arrays";
    // The earlier request was remembered, so turning on version 7 support is enough to bring it
    // into effect.
    file.Nyx7Support(true);
    EXPECT_TRUE(file.CompressArrays());
    file.GetError().SetLastErrorID(KNyx::eInvalidData);
    file.ProjectClear();
    EXPECT_TRUE(file.CompressArrays());
    EXPECT_STREQ(file.GetLastErrorString(), "Invalid data");
}
