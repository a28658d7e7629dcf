/*
 * Checks the path functions mostly through tables of input and expected text. Cleaning, joining
 * and finding relative ways work on text, with different rules for drives, network shares and
 * paths that begin with a slash. KFullPath also depends on the current folder and on links on
 * disk, so its part of the tests builds a folder tree and changes the current folder for a moment.
 */
#include "nyxfilesdk/fileio/path.h"

#include "nyxfilesdk/platform/file_system.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(Path, Cleans)
{
    // A path that begins with a slash keeps slashes, the others come out with backslashes. Going
    // up past a drive or the root gives an empty text, while a relative path keeps what is left
    // over: "a//b/../../.." uses two steps for b and a and ends as "..".
    const std::pair<const char*, const char*> cases[] = {
        {"C:/a/./b/../c/", "C:\\a\\c"},
        {"C:", "C:\\"},
        {"C:/a/../..", ""},
        {"a//b/../../..", ".."},
        {"../x/./y", "..\\x\\y"},
        {"//srv/share/../x", "\\\\srv\\x"},
        {"\\a\\b", "a\\b"},
        {"/a/./b//..\\c", "/a/c"},
        {"/", "/"},
        {"/a/../..", ""},
        {"/shots/a:b/12:30.nyx", "/shots/a:b/12:30.nyx"},
        {".", ""},
        {nullptr, ""},
    };
    for (auto [path, cleaned] : cases)
        EXPECT_STREQ(KCleanPath(path), cleaned) << (path ? path : "null");

    // Unlike the narrow form, this one drops both leading separators of "//srv". The last two rows
    // mark the limit: 259 units and the closing zero fill the 260 of the result, and one unit more
    // gives an empty text instead of a shortened one.
    const std::pair<std::u16string, std::u16string> wideCases[] = {
        {u"C:/\u00fc/./\U0001f600/..", u"C:\\\u00fc"},
        {u"//srv/\U0001f600", u"srv\\\U0001f600"},
        {std::u16string(259, u'\u3042'), std::u16string(259, u'\u3042')},
        {std::u16string(260, u'a'), u""},
    };
    for (const auto& [path, cleaned] : wideCases) {
        char16_t result[260];
        KCleanPathW(result, path.c_str());
        EXPECT_EQ(result, cleaned);
    }
}

TEST(Path, Joins)
{
    // A path that is already absolute replaces the base. Below a base with slashes a leading
    // backslash counts as absolute too, so "/dir" and "\f\g" give "/f/g".
    const struct
    {
        const char* base;
        const char* path;
        const char* joined;
    } cases[] = {
        {"C:/dir", "sub/f.txt", "C:\\dir\\sub\\f.txt"},
        {"C:/dir/", "D:/f", "D:\\f"},
        {"/dir", "sub/shot 12:30.nyx", "/dir/sub/shot 12:30.nyx"},
        {"/dir", "/f", "/f"},
        {"/dir", "\\f\\g", "/f/g"},
        {"", "a.png", "a.png"},
        {"/", "a.png", "/a.png"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(MakeFullPath(c.base, c.path), c.joined) << c.path;

    EXPECT_STREQ(KFullPath("../x"), KCleanPath(platform::GetCurrentFolder() + "/../x"));
    EXPECT_STREQ(KFullPath("/a/../x"), "/x");
    const std::filesystem::path current = std::filesystem::current_path();
    // The current folder belongs to the whole process, so it is put back below before other tests
    // run. With the root as current folder the joined path must not begin with two slashes.
    std::filesystem::current_path("/"); // as services have it
    EXPECT_STREQ(KFullPath("a/x.png"), "/a/x.png");
    std::filesystem::current_path(current);

    const KTemporaryFolder folder;
    std::filesystem::create_directories(folder / "releases/v2/maps");
    std::filesystem::create_directory_symlink("releases/v2", folder / "current");
    std::filesystem::create_directory_symlink("/tmp", folder / "top");
    // The system goes up from where the link leads.
    const std::string releases = std::filesystem::canonical(folder / "releases");
    // Cutting "current/.." out as text would give folder/x, but current leads to releases/v2,
    // whose parent is releases. A name that is no link, or does not exist like "gone", is cut as
    // text, and a link without ".." after it stays in the path.
    const std::pair<const char*, std::string> links[] = {{"current/../x", releases + "/x"},
                                                         {"current/maps/../../x", releases + "/x"},
                                                         {"current/x", folder / "current/x"},
                                                         {"releases/../x", folder / "x"},
                                                         {"gone/../x", folder / "x"},
                                                         {"top/../x", "/x"},
                                                         {"top/..", "/"}};
    for (const auto& [path, full] : links)
        EXPECT_EQ(KFullPath((folder / path).c_str()), full) << path;
    // A lone backslash or a colon without a slash after it does not make a path absolute here.
    EXPECT_TRUE(GetIsRelativePath("\\a") && GetIsRelativePath("a:b") && GetIsRelativePath(""));
    EXPECT_FALSE(GetIsRelativePath("/a") || GetIsRelativePath("//a") || GetIsRelativePath("c:/a"));
}

TEST(Path, FindsTheWayFromOneFileToAnother)
{
    // The file name of the first path is dropped before counting: from C:/a/b one step up leads to
    // C:/a, hence "../c/t.png". Drives and shares are compared without regard to case, but "/T"
    // and "/t" are different folders. Where drive or share differ there is no way between them and
    // the full path comes back. The last column is the same way with backslashes.
    const struct
    {
        const char* from;
        const char* to;
        const char* way;
        const char* cleaned;
    } cases[] = {
        {"C:/a/b/x.nyx", "C:/a/c/t.png", "../c/t.png", "..\\c\\t.png"},
        {"c:/A/x.nyx", "C:/a/t.png", "t.png", "t.png"},
        {"C:/a/x.nyx", "D:/a/t.png", "D:\\a\\t.png", "D:\\a\\t.png"},
        {"/T/a/x.nyx", "/t/a/x.png", "../../t/a/x.png", "..\\..\\t\\a\\x.png"},
        {"/t/a/", "/t/a/b/x.png", "b/x.png", "b\\x.png"},
        {"/x.nyx", "/x.png", "x.png", "x.png"},
        {"/a/x.nyx", "C:/x.png", "C:\\x.png", "C:\\x.png"},
        {"\\\\srv\\one\\x", "//SRV/One/y", "y", "y"},
        {"//srv/one/x", "//srv/two/y", "\\\\srv\\two\\y", "\\\\srv\\two\\y"},
        {"x.nyx", "maps/t.png", "maps/t.png", "maps\\t.png"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(GetRelativePath(c.from, c.to), c.way) << c.to;
        EXPECT_STREQ(GetRelativeFilePath(c.from, c.to), c.cleaned) << c.to;
    }
}

TEST(Path, TakesApart)
{
    // Only the last extension is cut off, and both kinds of separator end the folder part.
    EXPECT_STREQ(ExtractFileName("C:\\d/e\\f.tar.gz", false), "f.tar");
    EXPECT_STREQ(ExtractFileName("a/.nyx", true), ".nyx");
    // The dot belongs to the folder, so there is no extension here, and the next line appends one
    // instead of replacing "b/c".
    EXPECT_STREQ(ExtractFileExtension("a.b/c"), "");
    EXPECT_STREQ(ChangeFileExtension("a.b/c", ".x"), "a.b/c.x");
    EXPECT_STREQ(ChangeFileExtension("a/b.txt", ".qmd"), "a/b.qmd");
    EXPECT_TRUE(TestQZFileExtension("a.NYX"));

    // If the path has a slash, backslashes do not separate: "a/b\c" gives "a". They count only
    // where there is no slash.
    const std::pair<const char*, const char*> folders[] = {
        {"a/b\\c", "a"}, {"a\\b\\c", "a\\b"}, {"/x.nyx", "/"}, {"/a/x.nyx", "/a"}, {"x.nyx", ""}};
    for (auto [path, folder] : folders)
        EXPECT_STREQ(ExtractDirectoryFromFilePath(path), folder) << path;
    // Without a separator this one returns the whole text, where ExtractDirectoryFromFilePath
    // returns an empty one.
    EXPECT_STREQ(ExtractDirectory("x.nyx"), "x.nyx");

    // Levels from 0 count the parts after the drive, and one past the last gives an empty text.
    const char* levels[] = {"a", "b", "c.txt", ""};
    for (int level = 0; level < 4; ++level)
        EXPECT_STREQ(ExtractParentDirectory("C:/a/b/c.txt", level), levels[level]);
    // Negative levels cut parts off the end instead, but the drive stays, even when more are asked
    // for than there are.
    EXPECT_STREQ(ExtractParentDirectory("C:/a/b/c.txt", -1), "C:/a/b");
    EXPECT_STREQ(ExtractParentDirectory("C:/a", -2), "C:");
    // Server and share together stand for the drive, so counting starts behind them.
    EXPECT_STREQ(ExtractParentDirectory("\\\\srv\\share\\a\\b", 0), "a");
    EXPECT_STREQ(ExtractParentDirectory("\\\\srv", 0), "");

    const std::pair<const char*, const char*> drives[] = {{"c:/x", "C:"},
                                                          {"\\\\srv\\share\\dir", "\\\\SRV\\SHARE"},
                                                          {"//srv/share", "//SRV/SHARE"},
                                                          {"//srv", ""},
                                                          {"/x", ""},
                                                          {"a/b:", ""}};
    for (auto [path, drive] : drives)
        EXPECT_STREQ(ExtractDrive(path), drive) << path;
}

TEST(Path, MovesPathsAndSplitsNumberedNames)
{
    KString path = "C:/a/b/c.txt";
    // Source and result are the same object, which the function must bear. The path lies at
    // b/c.txt as seen from C:/a, the folder of the third argument, and is put at the same place
    // below D:/y.
    EXPECT_TRUE(KTranslateSubPath(path, path, "C:/a/x.txt", "D:/y/z.txt"));
    EXPECT_STREQ(path, "D:/y/b/c.txt");
    EXPECT_FALSE(KTranslateSubPath(path, "/a/b", "/a/c", "/y/"));
    // On failure the result still receives the source path, unchanged.
    EXPECT_STREQ(path, "/a/b");

    // Only the last pair of brackets is split off, and a name without a number gets index 0.
    const std::tuple<const char*, const char*, int> cases[] = {
        {"Cube(3)", "Cube", 3}, {"Cube(1)(2)", "Cube(1)", 2}, {"Cube", "Cube", 0}, {"a)", "a)", 0}};
    for (auto [text, name, index] : cases) {
        // Starts at a value that no case expects, so an index left unset is noticed.
        int foundIndex = -1;
        GetNameAndIndex(text, path, foundIndex);
        EXPECT_STREQ(path, name);
        EXPECT_EQ(foundIndex, index) << text;
    }
}
