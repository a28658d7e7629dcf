/*
 * Runs the directory and file helpers against a real disk: listing, removing, creating, renaming
 * and copying, then sizes, dates and free names. SetUp gives each test a fresh folder, the tests
 * fill it through Path and Write, and TearDown removes it again, which is itself a check of
 * recursive removal. Links, pipes and sparse files come from POSIX calls, so the tests need such a
 * system.
 */
#include "nyxfilesdk/fileio/directory.h"

#include "nyxfilesdk/platform/file_system.h"
#include "tests/fault_injection.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>
#include <sstream>

#include <sys/stat.h>
#include <unistd.h>

using namespace nyxsdk_cm_infra;

namespace
{

/// Each test has an empty folder of its own.
class Directory : public testing::Test
{
protected:
    void SetUp() override
    {
        // GetTempName hands out a free name and creates nothing, so the folder has to be made in a
        // second step.
        mFolder = GetTempName(kGetTempPath(), "nyx");
        ASSERT_TRUE(platform::MakeFolder(mFolder));
    }
    void TearDown() override { EXPECT_TRUE(KDirectoryRemove(mFolder, true)); }

    KString Path(const char* name) const { return mFolder + "/" + name; }
    KString Write(const char* name, const char* text = "text") const
    {
        // The stream is a temporary and is closed at the end of this statement, so the text is on
        // disk before the path is returned.
        std::ofstream(Path(name)) << text;
        return Path(name);
    }
    KString Read(const char* name) const
    {
        std::ostringstream text;
        text << std::ifstream(Path(name).Buffer()).rdbuf();
        return KString(text.str());
    }

    KString mFolder;
};

// Joins the names that match, each followed by a space and directories by a slash first. Open
// already stands on the first match, so Next is called after an entry has been used.
KString List(const KString& pattern)
{
    KString names;
    KDir dir;
    for (bool isFound = dir.Open(pattern); isFound; isFound = dir.Next())
        (names += dir.Name()) += dir.GetType() == eDirectoryEntry ? "/ " : " ";
    return names;
}

} // namespace

TEST_F(Directory, ListsItsEntriesByPattern)
{
    for (const char* name : {"b.nyx", "A.NYX", "readme", "x.nyx.bak"})
        Write(name);
    ASSERT_TRUE(KDir().Create(Path("sub")));
    EXPECT_STREQ(List(mFolder), "./ ../ A.NYX b.nyx readme sub/ x.nyx.bak ");
    // Case is ignored, and the pattern has to cover the whole name, which leaves out x.nyx.bak.
    EXPECT_STREQ(List(Path("*.nyx")), "A.NYX b.nyx ");
    EXPECT_STREQ(List(Path("*x.*k")), "x.nyx.bak ");
    EXPECT_STREQ(List(Path("*.png")), "");
    EXPECT_STREQ(List(Path("missing")), "");

    KDir dir;
    ASSERT_TRUE(dir.Open(Path("*.bak")));
    EXPECT_STREQ(dir.GetExt(), "bak");
    EXPECT_FALSE(dir.Next());
    dir.Close();
    EXPECT_STREQ(dir.Name(), "");
    // After Close the object can still answer IsEmpty, which takes a path of its own. A missing
    // folder counts as empty.
    EXPECT_FALSE(dir.IsOpen() || dir.IsEmpty(mFolder));
    EXPECT_TRUE(dir.IsEmpty(Path("sub")) && dir.IsEmpty(Path("missing")));
}

TEST_F(Directory, RemovesWhatItHoldsButFollowsNoLink)
{
    // The part after the last slash is taken for a file and is not created, so Write can use that
    // name below.
    ASSERT_TRUE(KEnsureDirectoryExistance(Path("kept/sub/file")));
    ASSERT_TRUE(KEnsureDirectoryExistance(Path("gone/sub/deeper/file")));
    Write("kept/file");
    Write("gone/file");
    Write("gone/sub/file");
    // Names that another system would take for a path out of the folder.
    Write("gone/..\\kept\\file");
    ASSERT_EQ(symlink(Path("kept"), Path("gone/link")), 0);
    ASSERT_EQ(symlink(Path("kept"), Path("link")), 0);

    // Without recursion the files directly inside are deleted, but the subfolder stays and so the
    // call reports failure.
    EXPECT_FALSE(KDirectoryRemove(Path("gone"), false));
    EXPECT_FALSE(FileExist(Path("gone/file")));
    EXPECT_TRUE(FileExist(Path("gone/sub/file")));
    // With the slash at the end many system calls would go through the link into kept. The link
    // has to go and its target has to stay.
    EXPECT_TRUE(KDirectoryRemove(Path("link/"), true));

    unlink(Path("gone/..\\kept\\file"));
    EXPECT_TRUE(KDirectoryRemove(Path("gone/"), true));
    EXPECT_FALSE(KDirectoryExist(Path("gone")));
    EXPECT_TRUE(FileExist(Path("kept/file")));

    EXPECT_FALSE(KDirectoryRemove(Path("kept/file"), true));
    EXPECT_TRUE(FileExist(Path("kept/file")));
}

TEST_F(Directory, MakesTheDirectoriesOfAFile)
{
    // The ".." cancels x before anything is created, and the backslash separates like a slash, so
    // a/b is made and a/x is not.
    EXPECT_TRUE(KEnsureDirectoryExistance(Path("a/x/../b\\file")));
    EXPECT_TRUE(KDirectoryExist(Path("a/b")));
    EXPECT_FALSE(KDirectoryExist(Path("a/x")) || KDirectoryExist(Path("a/b/file")));
    // A slash at the end makes the last name a directory too.
    EXPECT_TRUE(KEnsureDirectoryExistance(Path("c/")));
    EXPECT_TRUE(KDirectoryExist(Path("c")));

    Write("c/file");
    EXPECT_FALSE(KEnsureDirectoryExistance(Path("c/file/d/")));
    EXPECT_FALSE(KEnsureDirectoryExistance("C:\\a\\file"));
    // The target exists and holds a file, so it must not be replaced.
    EXPECT_FALSE(KDirectoryRename(Path("a"), Path("c")));
    EXPECT_TRUE(KDirectoryRename(Path("a"), Path("d")));
    EXPECT_TRUE(KDirectoryExist(Path("d/b")) && KDirectoryExist(""));
    EXPECT_FALSE(KDirectoryExist(Path("c/file")));

    Write("temp.txt");
    // Asking whether the folder can be written to must not cost it a file that is already there.
    EXPECT_FALSE(KDirectoryIsReadOnly(mFolder));
    EXPECT_TRUE(FileExist(Path("temp.txt")));
    EXPECT_TRUE(KDirectoryIsReadOnly(Path("missing")));
}

TEST_F(Directory, CopiesWholeFilesOnly)
{
    KString text('x', 3'000'000);
    Write("source", text);
    EXPECT_TRUE(KCopyFile(Path("copy"), Path("source")));
    EXPECT_TRUE(Read("copy") == text);
    ASSERT_EQ(symlink(Path("source"), Path("link")), 0);
    // Source and target are one file here. Opening the target for writing first would empty the
    // source before it was read.
    EXPECT_TRUE(KCopyFile(Path("link"), Path("source")));
    EXPECT_TRUE(Read("source") == text);

    EXPECT_FALSE(KCopyFile(Path("copy"), Path("missing")));
    EXPECT_TRUE(FileExist(Path("copy")));
    EXPECT_FALSE(KCopyFile(Path("copy"), Write("empty", "")));
    // An empty source counts as a failed copy, and the 3,000,000 bytes from before must be gone.
    EXPECT_EQ(GetFileSize(Path("copy")), 0);
    // Linux fails each write to this device as if the disk were full. Elsewhere the check is
    // skipped.
    if (platform::IsWritable("/dev/full")) {
        ASSERT_EQ(symlink("/dev/full", Path("full")), 0);
        EXPECT_FALSE(KCopyFile(Path("full"), Path("source")));
        EXPECT_TRUE(FileExist(Path("full"))) << "a device is no half of a file";
    }

    // A disk with room for the first piece only.
    const bool isCopied = (KFullDisk(1'500'000), KCopyFile(Path("half"), Path("source")));
    // The source has 3,000,000 bytes, so the copy breaks off midway, and the part already written
    // must be removed.
    EXPECT_FALSE(isCopied || FileExist(Path("half")));
}

TEST_F(Directory, TellsSizesAndDates)
{
    // Units are powers of 1024: 1536 / 1024 = 1.5 is rounded to 2 KB, and 5 * 2^29 bytes are 2.5 *
    // 2^30.
    const std::pair<int64_t, const char*> sizes[] = {
        {500, "500 bytes"}, {1536, "2 KB"}, {3 << 20, "3.0 MB"}, {int64_t(5) << 29, "2.5 GB"}};
    KString file = Write("file");
    for (auto [size, text] : sizes) {
        // Growing a file this way writes no data, so 2.5 GB take next to no room where sparse
        // files are supported.
        ASSERT_EQ(truncate(file, size), 0);
        EXPECT_STREQ(GetFileSizeString(file, false), text);
    }
    EXPECT_STREQ(GetFileSizeString(file, true), "2684354560");
    // The size no longer fits an int and is held at its maximum.
    EXPECT_EQ(GetFileSize(file), 2147483647);
    EXPECT_EQ(GetFileSize(Path("missing")), 0);

    // Half past twelve, at noon and at night, wherever this runs.
    for (auto [hour, text] : {std::pair(12, "2/3/2009 12:30 PM"), std::pair(0, "2/3/2009 12:30 AM")}) {
        std::tm date = {};
        date.tm_year = 109;
        date.tm_mon = 1;
        date.tm_mday = 3;
        date.tm_hour = hour;
        date.tm_min = 30;
        // Lets mktime find out whether daylight saving time applies on that day.
        date.tm_isdst = -1;
        const long seconds = std::mktime(&date);
        EXPECT_TRUE(SetFileLastDate(file, seconds));
        EXPECT_EQ(GetFileLastDate(file), seconds);
        EXPECT_STREQ(GetFileLastDateString(file), text);
    }
    EXPECT_STREQ(GetFileLastDateString(Path("missing")), "");

    EXPECT_TRUE(IsPathHidden(Write(".hidden")) && IsPathHidden(Path("missing")));
    // Opening a pipe for reading normally blocks until somebody writes to it, so the existence
    // check must not do that.
    ASSERT_EQ(mkfifo(Path("pipe"), 0600), 0);
    EXPECT_TRUE(FileExist(Path("pipe"))) << "without waiting for a writer";
    EXPECT_FALSE(IsPathHidden(file) || FileIsReadOnly(file) || FileExist("") || FileExist(mFolder));
}

TEST_F(Directory, FindsFreeNames)
{
    KString name = GetTempName(mFolder, "a");
    EXPECT_FALSE(FileExist(name));
    EXPECT_TRUE(name.View().starts_with(Path("a").View()));
    // Unlike GetTempName this also creates the file, which reserves the name.
    name = GetTempNameInDir(mFolder, "b");
    EXPECT_TRUE(FileExist(name));
    EXPECT_STREQ(GetTempNameInDir(Path("missing"), "b"), "");
    EXPECT_TRUE(kGetTempPath().View().ends_with('/'));

    KLib_SetConfigDirectory("config");
    EXPECT_STREQ(KLib_GetConfigDirectory(), "config");
    KLib_SetConfigDirectory(nullptr);
    EXPECT_STREQ(KLib_GetConfigDirectory(), "");
}
