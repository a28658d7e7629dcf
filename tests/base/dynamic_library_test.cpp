/*
 * Opens zlib's shared library, which must be installed, and looks up names in it. Unknown, empty
 * or null input must give null or false and not end the process.
 */
#include "nyxfilesdk/base/dynamic_library.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(DynamicLibrary, FindsWhatALibraryExports)
{
    void* library = KLibraryOpen("libz.so.1");
    ASSERT_NE(library, nullptr);
    EXPECT_NE(KLibraryGetProc(library, "crc32"), nullptr);
    EXPECT_EQ(KLibraryGetProc(library, "no such name"), nullptr);
    EXPECT_EQ(KLibraryGetProc(library, ""), nullptr);
    EXPECT_TRUE(KLibraryClose(library));
    for (const char* path : {"", "no such library", static_cast<const char*>(nullptr)})
        EXPECT_EQ(KLibraryOpen(path), nullptr);
    EXPECT_FALSE(KLibraryClose(nullptr));
}
