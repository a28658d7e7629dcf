/*
 * Checks the file functions against a real temporary folder: listing, renaming, removing,
 * replacing a file as a whole, and finding standard places and free memory. Replacement goes
 * through KReplacementFile, whose writes become visible under the final name only after Finish.
 * Helper objects from the fault injection header change the surroundings for as long as they live,
 * so their scope decides which calls they affect. Some checks need root and are skipped otherwise.
 */
#include "nyxfilesdk/platform/file_system.h"

#include "nyxfilesdk/platform/memory.h"
#include "tests/fault_injection.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

#include <sys/stat.h>
#include <unistd.h>

using namespace nyxsdk_cm_infra;
using namespace nyxsdk_cm_infra::platform;

// The ASSERT macros leave the function with a plain return, so it has to return void.
static void WriteText(const std::string& name, std::string_view text)
{
    KDiskFile file;
    ASSERT_TRUE(file.Open(name.c_str(), KDiskFile::eCreate));
    ASSERT_EQ(file.Write(text.data(), text.size(), 0), int64_t(text.size()));
}

TEST(FileSystem, ListsRenamesAndRemoves)
{
    KTemporaryFolder folder;
    ASSERT_TRUE(MakeFolder((folder / "b").c_str()));
    EXPECT_FALSE(MakeFolder((folder / "b").c_str()));
    WriteText(folder / "b\\c.txt", "c"); // slashes of either kind
    WriteText(folder / "a.txt", "a");
    std::filesystem::create_directory_symlink(folder / "b", folder / "link");

    std::vector<KFolderEntry> entries;
    ASSERT_TRUE(ListFolder((folder / "").c_str(), entries));
    std::string found;
    // Folders get a slash and links an "@", so the link to a folder shows both. The expected text
    // also fixes the order by name.
    for (const KFolderEntry& entry : entries)
        found += std::string(entry.mName) + (entry.mIsFolder ? "/" : "") + (entry.mIsLink ? "@ " : " ");
    EXPECT_EQ(found, "a.txt b/ link/@ ");
    EXPECT_FALSE(ListFolder((folder / "a.txt").c_str(), entries));

    WriteText(folder / "new.txt", "new");
    // Without permission to replace, an existing target makes the rename fail and both files stay.
    // The size of 3 below shows that "new" took the place of "a".
    EXPECT_FALSE(Rename((folder / "new.txt").c_str(), (folder / "a.txt").c_str(), false));
    EXPECT_TRUE(Rename((folder / "new.txt").c_str(), (folder / "a.txt").c_str(), true));
    KFileStatus status;
    ASSERT_TRUE(GetStatus((folder / "a.txt").c_str(), status));
    EXPECT_EQ(status.mSize, 3);
    EXPECT_FALSE(GetStatus((folder / "new.txt").c_str(), status));

    // A folder with content can't be removed, nor can a folder be removed as a file. A link counts
    // as a file even if it leads to a folder, and b/c.txt must survive its removal.
    EXPECT_FALSE(RemoveFolder((folder / "b").c_str()));
    EXPECT_FALSE(RemoveFile((folder / "b").c_str()));
    EXPECT_TRUE(RemoveFile((folder / "link").c_str()));
    EXPECT_TRUE(RemoveFile((folder / "b/c.txt").c_str()));
    EXPECT_TRUE(RemoveFolder((folder / "b").c_str()));
}

TEST(FileSystem, ReplacesAFileInOneStep)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a.txt";
    const auto readText = [&] {
        std::ifstream stream(name);
        return std::string(std::istreambuf_iterator<char>(stream), {});
    };
    WriteText(name, "old");
    std::filesystem::permissions(name, std::filesystem::perms(0640));
    std::filesystem::create_symlink("a.txt", folder / "link");

    // The object ends with this statement without Finish, so the old content has to stay.
    EXPECT_TRUE(KReplacementFile(name.c_str()).Write("half")); // and then something goes wrong
    EXPECT_EQ(readText(), "old");
    {
        // Writing through a link replaces the file it leads to; the link itself must remain a
        // link, and the file must keep its rights.
        KReplacementFile file((folder / "link").c_str());
        EXPECT_TRUE(file.Write("ne") && file.Write("w"));
        EXPECT_EQ(readText(), "old");
        EXPECT_TRUE(file.Finish());
    }
    EXPECT_EQ(readText(), "new");
    EXPECT_EQ(std::filesystem::status(name).permissions(), std::filesystem::perms(0640));
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "link"));

    // On Linux, writes to /dev/full fail for lack of space, and the other path lies in a folder
    // that doesn't exist. A single success in the chain would fail the test.
    KReplacementFile device("/dev/full"), missing((folder / "no/a.txt").c_str());
    EXPECT_FALSE(device.Write("x") || device.Finish() || missing.Write("x") || missing.Finish());
    // 255 characters is the usual limit for a file name on Linux, so a temporary name can't be
    // formed by adding to this one.
    KReplacementFile longest((folder / std::string(255, 'n')).c_str());
    EXPECT_TRUE(longest.Write("x") && longest.Finish());
    std::vector<KFolderEntry> entries;
    EXPECT_TRUE(ListFolder((folder / "").c_str(), entries));
    // Just a.txt, the link and the long name: neither the abandoned nor the failed replacements
    // may leave a file behind.
    EXPECT_EQ(entries.size(), 3u);
}

TEST(FileSystem, KeepsAReplacedFileOpenToItsGroupAlone)
{
    constexpr uid_t kOwner = 1;
    constexpr gid_t kGroup = 2;
    const KTemporaryFolder folder;
    const std::string name = folder / "a.txt";
    WriteText(name, "old");
    if (chown(name.c_str(), kOwner, kGroup) != 0)
        GTEST_SKIP() << "only root may give files away";
    // An ordinary user must be able to create files here for the second half of the test.
    std::filesystem::permissions(folder / "", std::filesystem::perms::all);
    struct stat status;
    std::filesystem::permissions(name, std::filesystem::perms(0676));
    EXPECT_TRUE(KReplacementFile(name.c_str()).Finish());
    EXPECT_EQ(stat(name.c_str(), &status), 0);
    EXPECT_TRUE(status.st_uid == kOwner && status.st_gid == kGroup && (status.st_mode & 0777) == 0676);

    // The comma keeps the temporary KOrdinaryUser alive until the end of the expression, so the
    // replacement runs as that user. It can't pass the file to the old group, so the rights 7 of
    // the group shrink to the 6 that others have: 0676 becomes 0666.
    EXPECT_TRUE((KOrdinaryUser(), KReplacementFile(name.c_str()).Finish())); // who isn't in the group
    EXPECT_EQ(stat(name.c_str(), &status), 0);
    EXPECT_TRUE(status.st_gid != kGroup && (status.st_mode & 0777) == 0666) << std::oct << status.st_mode;
}

TEST(FileSystem, ReplacesFilesOnNetworkShares)
{
    const KTemporaryFolder folder;
    const std::string name = folder / "a.txt", other = folder / "b.txt";
    WriteText(name, "new");
    {
        const KNetworkShare share;
        const KRival rival(other, "other", 1);
        const bool isRenamed = Rename(name.c_str(), other.c_str(), false);
        // Exactly one may hold: either the rename won, or the other file came first and must not
        // be overwritten.
        EXPECT_NE(isRenamed, rival.HasCome());
    }
    // What can't leave its folder stays there alone.
    const std::string closed = folder / "closed", kept = closed + "/a.txt", free = folder / "free.txt";
    std::filesystem::create_directory(closed);
    WriteText(kept, "kept");
    // Removing an entry needs write rights on its folder, which 0555 denies, although the file
    // itself stays writable.
    for (auto [path, rights] : {std::pair(folder / "", 0777), {kept, 0666}, {closed, 0555}})
        std::filesystem::permissions(path, std::filesystem::perms(rights));
    // Both temporaries last for the whole expression. The failed rename must not leave a copy
    // under the new name either.
    EXPECT_FALSE((KNetworkShare(), KOrdinaryUser(), Rename(kept.c_str(), free.c_str(), false)));
    EXPECT_TRUE(std::filesystem::exists(kept) && !std::filesystem::exists(free));
    // An ordinary user couldn't delete the file inside without these rights.
    std::filesystem::permissions(closed, std::filesystem::perms::all);
    for (auto [rights, isReplaced] : {std::pair(0644, true), {0200, false}}) { // the new one could be read
        WriteText(name, "old");
        std::filesystem::permissions(name, std::filesystem::perms(rights));
        const KNetworkShare share;
        KReplacementFile file(name.c_str());
        EXPECT_EQ(file.Write("new") && file.Finish(), isReplaced) << std::oct << rights;
    }
}

TEST(FileSystem, KnowsItsPlaces)
{
    KTemporaryFolder folder;
    // The file is created along with its name, as the status below confirms.
    KString name = MakeTemporaryFile((folder / "").c_str(), "tmp");
    KFileStatus status;
    ASSERT_TRUE(GetStatus(name, status));
    EXPECT_EQ(name.View().substr(0, (folder / "tmp").size()), folder / "tmp");
    EXPECT_TRUE(SetModified(name, 1000000000));
    EXPECT_TRUE(GetStatus(name, status));
    EXPECT_EQ(status.mModified, 1000000000);
    EXPECT_TRUE(IsWritable(name));
    // An empty name reports the failure when the folder doesn't exist.
    EXPECT_TRUE(MakeTemporaryFile((folder / "missing").c_str(), "tmp").IsEmpty());

    // The closing slash lets callers append a file name directly.
    EXPECT_TRUE(GetTemporaryFolder().View().ends_with('/'));
    EXPECT_EQ(std::filesystem::current_path(), GetCurrentFolder().Buffer());
    EXPECT_TRUE(GetExecutablePath().View().ends_with("nyxsdk_tests"));
    EXPECT_GT(GetAvailableMemory(), 1u << 20);
}

TEST(Memory, IsWhatTheNarrowestGroupLeaves)
{
    const KTemporaryFolder folder;
    // Each group leaves its limit minus its use, plus what can be reclaimed. The job leaves 4000 -
    // 3000 + 2000 + 100 + 300 = 3400, and the top group 5000 - 100 = 4900.
    const std::tuple<const char*, const char*, const char*, const char*> groups[] = {
        {"", "5000\n", "100\n", ""},
        {"/service", "max\n", "1000\n", ""},
        {"/service/job", "4000\n", "3000\n", "inactive_file 2000\nactive_file 100\nslab_reclaimable 300\n"}};
    for (const auto& [name, most, used, kinds] : groups) {
        std::filesystem::create_directories(folder / name);
        std::ofstream(folder / name + "/memory.max") << most;
        std::ofstream(folder / name + "/memory.current") << used;
        std::ofstream(folder / name + "/memory.stat") << kinds;
        std::ofstream(folder / name + "/memory.swap.max") << 0;
    }
    const std::string root = folder / ".";
    // The smallest amount on the way up to the top counts, here 3400 against 4900. The service has
    // no limit of its own, so it gets the 4900 from above.
    EXPECT_EQ(GetMemoryOfGroup(root, "/service/job"), 3400);
    EXPECT_EQ(GetMemoryOfGroup(root, "/service"), 4900);
    EXPECT_EQ(GetMemoryOfGroup(root, "/"), 4900);
    // Without any group files there is no limit, expressed as the largest number.
    EXPECT_EQ(GetMemoryOfGroup(folder / "missing", "/a"), UINT64_MAX);
}
