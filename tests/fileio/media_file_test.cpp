/*
 * Exercises KMediaFile on real folders, symbolic links, devices, a full disk and a rival that
 * creates the same file. The tests check both the reported result and what is left on disk,
 * because a refused or failed write must leave existing files as they were. Read serves most
 * content checks and turns an unreadable path into the word "missing", so that one comparison
 * covers absence too.
 */
#include "nyxfilesdk/fileio/media_file.h"

#include "tests/fault_injection.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

static std::string Read(const std::string& path)
{
    std::string content;
    return platform::ReadFile(path.c_str(), content) ? content : "missing";
}

TEST(MediaFile, NeverWritesOutsideItsFolder)
{
    // The last column is the name that GetName must give and that is looked up below the folder;
    // an empty one means the write must be refused. Links met inside the name are not followed:
    // "out" leads to user, so "out/victim.png" becomes "out_1/victim.png". A folder that is itself
    // a link is followed, so "media/out/" with eKeep puts victim_1.png beside the user's file.
    const struct
    {
        const char *folder, *name;
        KMediaFile::EOldFile oldFile;
        const char* written;
    } cases[] = {
        {"media", "old.png", KMediaFile::eReplace, "old.png"},
        {"media", "a\\.\\b/c.png", KMediaFile::eKeep, "a/b/c.png"},
        {"media", "link.png", KMediaFile::eReplace, "link.png"},
        {"media", "dangling.png", KMediaFile::eReplace, "dangling.png"},
        {"media", "out/victim.png", KMediaFile::eReplace, "out_1/victim.png"},
        {"media", "old.png/new", KMediaFile::eReplace, "old_1.png/new"},
        {"media", "old.png", KMediaFile::eKeep, "old_1.png"},
        {"media", "dangling.png", KMediaFile::eKeep, "dangling_1.png"},
        {"media/out/", "victim.png", KMediaFile::eKeep, "victim_1.png"},
        {"media/out", "new.png", KMediaFile::eKeep, "new.png"},
        {"missing/too", "new.png", KMediaFile::eReplace, "new.png"},
        {"media", "../user/victim.png", KMediaFile::eReplace, ""},
        {"media", "\\victim.png", KMediaFile::eReplace, ""},
        {"media", "a/.", KMediaFile::eReplace, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.folder) + " " + c.name);
        const KTemporaryFolder top;
        fs::create_directory(top / "media");
        fs::create_directory(top / "user");
        std::ofstream(top / "user/victim.png") << "mine";
        std::ofstream(top / "media/old.png") << "old";
        // Relative link targets count from the folder that holds the link, so this one leads from
        // media to top/user/victim.png.
        fs::create_symlink("../user/victim.png", top / "media/link.png");
        // The target does not exist. Writing through the link would create user/made, which the
        // last check of the loop looks for.
        fs::create_symlink("../user/made", top / "media/dangling.png");
        fs::create_symlink("../user", top / "media/out");

        KMediaFile file((top / c.folder).c_str(), c.name, c.oldFile);
        EXPECT_EQ(file.Write("new") && file.Finish(), *c.written != 0);
        EXPECT_STREQ(file.GetName(), c.written);
        // A refused case has an empty name, so this path is the folder itself, which must not be
        // readable as a file.
        EXPECT_EQ(Read(top / c.folder + "/" + c.written), *c.written ? "new" : "missing");
        EXPECT_EQ(Read(top / "user/victim.png"), "mine");
        EXPECT_FALSE(fs::exists(top / "user/made"));
    }
}

TEST(MediaFile, CopiesWholeRegularFilesOrNothing)
{
    const KScratchFolder scratch;
    const KString& top = scratch.GetPath();
    const std::string large(3 << 19, 'x');
    std::ofstream(top + "large") << large;
    // As long as "large" and different in its last byte alone, so a comparison of sizes or
    // beginnings would not tell them apart.
    std::ofstream(top + "other") << large.substr(1) << 'y';
    std::ofstream(top + "empty").flush();
    // The last round copies "copy" onto itself, which must not empty it.
    for (const char* name : {"empty", "large", "copy"}) {
        EXPECT_TRUE(KMediaFile(top, "copy", KMediaFile::eReplace).CopyFrom(top + name)) << name;
        EXPECT_TRUE(HaveSameContent(top + "copy", top + name)) << name;
    }
    EXPECT_FALSE(HaveSameContent(top + "copy", top + "other"));
    EXPECT_FALSE(HaveSameContent(top + "empty", top + "missing"));
    // A missing file, a folder and a device that never ends: a source has to be a regular file.
    for (const KString& source : {top + "missing", top, KString("/dev/zero")})
        EXPECT_FALSE(KMediaFile(top, "copy", KMediaFile::eReplace).CopyFrom(source)) << source;
    {
        const KFullDisk fullDisk(1000);
        EXPECT_FALSE(KMediaFile(top, "copy", KMediaFile::eReplace).CopyFrom(top + "other"));
    }
    // None of the failed copies above may have touched the result of the last good one.
    EXPECT_TRUE(Read(top.Buffer() + std::string("copy")) == large);
}

TEST(MediaFile, MayMeetAnotherAtAnyMoment)
{
    for (const std::string other : {"mine", "other"}) {
        // Each round lets the rival come at a later look, until it no longer comes before the file
        // is finished.
        for (int look = 1, isLast = false; !isLast; ++look) {
            const KTemporaryFolder folder;
            const KRival rival(folder / "a.png", other, look);
            KMediaFile file((folder / "").c_str(), "a.png");
            const bool isDone = file.Write("mine") && file.Finish();
            // Failing is accepted only when the rival's content differs. Success means that the
            // file at the reported path holds "mine", whatever name it got.
            EXPECT_TRUE(isDone ? Read(file.GetPath().Buffer()) == "mine" : other != "mine") << look;
            isLast = !rival.HasCome();
        }
    }
}

TEST(MediaFile, IsDescribedLikeNoOtherThatBeginsAndEndsAlike)
{
    const KScratchFolder scratch;
    const KString& top = scratch.GetPath();
    const KString files[] = {top + "plate", top + "copy", top + "other"};
    std::string content(5 << 20, 0); // black bars above and below
    for (const KString& file : files) {
        // Of 5 MiB only the middle one changes, from 2 to 3 MiB. A description made from the size
        // and both ends would be equal for all three files.
        std::fill(content.begin() + (2 << 20), content.end() - (2 << 20), file == files[2] ? 'b' : 'a');
        std::ofstream(file.Buffer()) << content;
    }
    EXPECT_EQ(DescribeContent(files[0]), DescribeContent(files[1]));
    EXPECT_NE(DescribeContent(files[0]), DescribeContent(files[2]));
    EXPECT_EQ(DescribeContent(top + "missing"), 0u);
}
