/*
 * Tests whole projects on disk and in memory: round trips in four file forms, damaged input, the
 * choice of file for a name, replacement of old files, media folders and embedded files. Most
 * tests work in a temporary folder and follow the same path: create or write a file, close it,
 * open it again and compare. WriteText and ReadText go round KNyx to prepare files and to look at
 * results.
 */
#include "nyxfilesdk/fileio/fields/field_file_state.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "tests/fileio/fields/field_file_walk.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <climits>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <set>

using namespace nyxsdk_cm_infra;
using namespace std::string_view_literals;

TEST(FieldFile, ReadsBackWhatWasWrittenInEveryForm)
{
    enum EForm { eText, eBinary, eSwapped, eEnciphered };
    KTemporaryFolder folder;
    std::vector<double> doubles(1000);
    // Counts up from -0.5 in steps of 1, so the third value is 1.5.
    std::iota(doubles.begin(), doubles.end(), -0.5);
    const short shorts[] = {-2, 0, SHRT_MAX};
    const unsigned long long longs[] = {ULLONG_MAX, 1};
    const bool flags[] = {true, false, true};
    for (EForm form : {eText, eBinary, eSwapped, eEnciphered}) {
        SCOPED_TRACE(form);
        KNyx file;
        file.Nyx7Support(true);
        file.CompressArrays(true);
        ASSERT_TRUE(file.ProjectCreateEmpty((folder / "a").c_str(), nullptr, 7000, form != eText,
                                            form == eEnciphered));
        // Must come before ProjectWriteHeader, so that header and records have the same byte
        // order.
        KNyxImpl::Of(file).mIsSwapped = form == eSwapped;
        ASSERT_TRUE(file.ProjectWriteHeader(nullptr));
        file.FieldWriteBegin("Values");
        file.FieldWriteCH('{');
        file.FieldWriteByte(-2);
        file.FieldWriteUByte(254);
        file.FieldWriteShort(-2);
        file.FieldWriteUShort(65534);
        file.FieldWriteB(true);
        file.FieldWriteI(INT_MIN);
        file.FieldWriteUI(UINT_MAX);
        file.FieldWriteLL(LLONG_MIN);
        file.FieldWriteULL(ULLONG_MAX);
        file.FieldWriteF(0.25f);
        file.FieldWriteD(-1e100);
        // Holds the signs that the text form escapes, and at the end "&lf" without a semicolon,
        // which must not turn into a line end.
        file.FieldWriteC("Model::\"Cube\", {1}\n&lf");
        // The data begins with a zero byte, so its length has to be given.
        file.FieldWriteR("\0\1\2", 3);
        file.FieldWriteT(KTime(-7));
        file.FieldWriteTS(KTimeSpan(KTime(1), KTime(2)));
        file.FieldWrite3D(doubles.data());
        file.FieldWriteEnd();
        for (int i = 0; i < 3; ++i) {
            // The second object has its name in lower case. Reading must count it among the
            // others.
            file.FieldWriteObjectBegin(i == 1 ? "model" : "Model", "Model::A", "Mesh");
            file.FieldWriteBegin("Arrays");
            // 500 elements of two doubles each cover all 1000 values.
            file.FieldWriteArrayD(500, doubles.data(), 2);
            file.FieldWriteArrayShort(3, shorts);
            file.FieldWriteArrayULL(2, longs);
            file.FieldWriteArrayB(3, flags);
            // An empty array needs no data. Reading it back gives size 0 and a pointer that is
            // still not null.
            file.FieldWriteArrayI(0, nullptr);
            file.FieldWriteEnd();
            file.FieldWriteI("Index", i);
            file.FieldWriteObjectEnd();
        }
        file.ProjectClose();
        ASSERT_EQ(file.GetLastErrorID(), KNyx::eNoError) << file.GetLastErrorString();

        ASSERT_TRUE(file.ProjectOpen((folder / "a.nyx").c_str(), nullptr)) << file.GetLastErrorString();
        EXPECT_EQ(file.IsBinary(), form != eText);
        EXPECT_EQ(file.IsEncrypted(), form == eEnciphered);
        // Names are compared without regard to case.
        ASSERT_TRUE(file.FieldReadBegin("values"));
        // Fifteen calls write one value each, the time span writes two and the vector three: 15 +
        // 2 + 3 = 20.
        EXPECT_EQ(file.FieldReadGetCount(), 20);
        EXPECT_EQ(file.FieldReadCH(), '{');
        EXPECT_EQ(file.FieldReadByte(), -2);
        EXPECT_EQ(file.FieldReadUByte(), 254);
        EXPECT_EQ(file.FieldReadShort(), -2);
        EXPECT_EQ(file.FieldReadUShort(), 65534);
        EXPECT_TRUE(file.FieldReadB());
        EXPECT_EQ(file.FieldReadI(), INT_MIN);
        EXPECT_EQ(file.FieldReadUI(), UINT_MAX);
        EXPECT_EQ(file.FieldReadLL(), LLONG_MIN);
        EXPECT_EQ(file.FieldReadULL(), ULLONG_MAX);
        EXPECT_EQ(file.FieldReadF(), 0.25f);
        EXPECT_EQ(file.FieldReadD(), -1e100);
        EXPECT_STREQ(file.FieldReadC(), "Model::\"Cube\", {1}\n&lf");
        int size = 0;
        const void* bytes = file.FieldReadR(&size);
        EXPECT_EQ(std::string_view(static_cast<const char*>(bytes), size_t(size)), "\0\1\2"sv);
        EXPECT_EQ(file.FieldReadT(), KTime(-7));
        EXPECT_EQ(file.FieldReadTS().GetStop(), KTime(2));
        double vector[3];
        file.FieldRead3D(vector);
        EXPECT_EQ(vector[2], 1.5);
        EXPECT_EQ(file.FieldReadGetRemain(), 0);
        file.FieldReadEnd();

        for (int i = 0; i < 3; ++i) {
            // The same name finds the next object each time, because FieldReadEnd has finished the
            // one before. The index shows that they come in the order of writing.
            ASSERT_TRUE(file.FieldReadBegin("Model"));
            EXPECT_STREQ(file.FieldReadC(), "Model::A");
            ASSERT_TRUE(file.FieldReadBlockBegin());
            EXPECT_STREQ(file.FieldReadC("Type"), "Mesh");
            // The -1 would be returned if the record were missing, and it equals none of the
            // indices.
            EXPECT_EQ(file.FieldReadI("Index", -1), i);
            ASSERT_TRUE(file.FieldReadBegin("Arrays"));
            const double* readDoubles = file.FieldReadArrayD(size);
            EXPECT_EQ(std::vector(readDoubles, readDoubles + size), doubles);
            const short* readShorts = file.FieldReadArrayShort(size);
            EXPECT_EQ(std::vector(readShorts, readShorts + size), std::vector(shorts, shorts + 3));
            const unsigned long long* readLongs = file.FieldReadArrayULL(size);
            EXPECT_EQ(std::vector(readLongs, readLongs + size), std::vector(longs, longs + 2));
            const bool* readFlags = file.FieldReadArrayB(size);
            EXPECT_EQ(std::vector(readFlags, readFlags + size), std::vector(flags, flags + 3));
            EXPECT_NE(file.FieldReadArrayI(size), nullptr);
            EXPECT_TRUE(size == 0 && file.FieldReadGetRemain() == 0);
            file.FieldReadBlockEnd();
            file.FieldReadEnd();
        }
        // All three objects are used up, so there is no fourth.
        EXPECT_FALSE(file.FieldReadBegin("Model"));
    }
}

// Cuts off a small file at many places and changes single bytes in it. What is read from damaged
// data does not matter, only that reading comes to an end without a crash.
TEST(FieldFile, SurvivesDamageAnywhere)
{
    for (bool isBinary : {false, true}) {
        KNyx file;
        file.Nyx7Support(true);
        file.CompressArrays(true);
        ASSERT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, isBinary, false));
        file.FieldWriteObjectBegin("Model", "Model::A", "Mesh");
        file.FieldWriteBegin("Array");
        file.FieldWriteArrayI(300, std::vector<int>(300).data());
        file.FieldWriteEnd();
        file.FieldWriteObjectEnd();
        void* memory = nullptr;
        unsigned long size = 0;
        file.ProjectClose(&memory, &size);
        // Keeps a copy, so the memory from ProjectClose can be freed at once.
        const std::string bytes(static_cast<char*>(memory), size);
        NyxSdkFree(memory);

        // Takes the bytes by value: the file reads from this copy, which lives until after
        // ProjectClose.
        auto read = [&](std::string damaged) {
            std::string text;
            if (file.ProjectOpen(damaged.data(), damaged.size(), nullptr))
                WalkBlock(file, text);
            file.ProjectClose();
            return text;
        };
        // First proves that the undamaged file is really walked through. Otherwise the loop below
        // could pass without reading anything.
        EXPECT_NE(read(bytes).find("Model::A{Array"), std::string::npos);
        // Takes each third position to save time. The first round leaves an empty file.
        for (size_t i = 0; i < bytes.size(); i += 3) {
            read(bytes.substr(0, i));
            // Overwrites one byte and keeps the size. As i grows by 3, the remainder by 5 runs
            // through 0, 3, 1, 4, 2 and so uses all five replacements.
            read(std::string(bytes).replace(i, 1, 1, "\xff\0\1{\""[i % 5]));
        }
    }
}

namespace
{

void WriteText(const std::string& path, std::string_view text)
{
    // Creates the folders on the way, so tests can name a file in a folder that does not exist
    // yet.
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << text;
}

std::string ReadText(const std::string& path)
{
    // A file that cannot be opened reads as empty text.
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace

TEST(FieldProject, FindsTheFileOfAName)
{
    KTemporaryFolder folder;
    const std::string name = folder / "scene";
    KNyx file;
    // Nothing exists yet. The message shows that the extension was added to the name.
    EXPECT_FALSE(file.ProjectOpen(name.c_str(), nullptr));
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eFileNotOpened);
    EXPECT_STREQ(file.GetLastErrorString(), ("Unable to open file " + name + ".nyx").c_str());

    constexpr std::string_view kTitle = "; NYX 6.1.0 project file\n";
    WriteText(name + ".nyx", std::string(kTitle) + "A: 1");
    WriteText(name + ".nyd/other", "");
    ASSERT_TRUE(file.ProjectOpen(name.c_str(), nullptr)); // that folder holds no project
    EXPECT_EQ(file.FieldReadI("A"), 1);
    EXPECT_STREQ(file.GetFilename(), "scene.nyx");
    // A relative name is resolved against the folder of the open project.
    EXPECT_STREQ(file.GetFullPath("a.png"), (folder / "a.png").c_str());
    EXPECT_STREQ(file.GetRelativePath((folder / "x/a.png").c_str()), "x/a.png");
    // The same path as above, but with backslashes.
    EXPECT_STREQ(file.GetRelativeFilePath((folder / "x/a.png").c_str()), "x\\a.png");

    // Now the folder does hold a project, and it is preferred to scene.nyx, which still exists.
    // Relative names then start from that folder.
    WriteText(name + ".nyd/Project.txt", std::string(kTitle) + "A: 2");
    ASSERT_TRUE(file.ProjectOpen(name.c_str(), nullptr));
    EXPECT_EQ(file.FieldReadI("A"), 2);
    EXPECT_STREQ(file.GetFilename(), "Project");
    EXPECT_STREQ(file.GetFullPath("a.png"), (name + ".nyd/a.png").c_str());

    // These endings are taken as they stand, with no further extension added.
    for (const std::string& backup : {name + ".nyx~", name + ".tmp"}) {
        WriteText(backup, std::string(kTitle) + "A: 4");
        ASSERT_TRUE(file.ProjectOpen(backup.c_str(), nullptr)) << backup;
        EXPECT_EQ(file.FieldReadI("A"), 4) << backup;
    }

    WriteText(name, "A: 3");
    // The file exists but is empty, so it has no title to be recognized by.
    EXPECT_FALSE(file.ProjectOpen((name + ".nyd/other").c_str(), nullptr));
    ASSERT_TRUE(file.ProjectOpenDirect(name.c_str(), nullptr)); // needs neither title nor extension
    EXPECT_EQ(file.FieldReadI("A"), 3);
    // The version that is reported when no title states one.
    EXPECT_EQ(file.GetFileVersionNumber(), 1000);
    EXPECT_FALSE(file.IsEmbedded());

    KFile host;
    ASSERT_TRUE(host.Open((name + ".nyx").c_str(), "rb"));
    ASSERT_TRUE(file.ProjectOpen(&host, nullptr));
    EXPECT_EQ(file.FieldReadI("A"), 1);
    // Closing the project also closes the file that the caller had opened.
    file.ProjectClose();
    EXPECT_FALSE(host.IsOpened());
}

TEST(FieldProject, TakesNamesThatItGaveOut)
{
    KTemporaryFolder folder;
    KNyx file;
    ASSERT_TRUE(file.ProjectCreate((folder / "a").c_str(), nullptr, true, false));
    // The name comes from the same object that is about to switch projects. It must still be
    // readable when the old project is given up.
    ASSERT_TRUE(file.ProjectCreate(file.GetFullPath("b"), nullptr, true, false));
    ASSERT_TRUE(file.ProjectCreateDirect(file.GetFullPath("c"), nullptr, true, false));
    ASSERT_TRUE(file.ProjectOpen(file.GetFullPath("b"), nullptr));
    ASSERT_TRUE(file.ProjectOpenDirect(file.GetFullPath("c"), nullptr));
    EXPECT_STREQ(file.GetFilename(), "c");
    // The cast selects the overload for a KFile. Null is refused.
    EXPECT_FALSE(file.ProjectOpen(static_cast<KFile*>(nullptr), nullptr));
}

TEST(FieldProject, ReplacesTheOldFileInOneStep)
{
    KTemporaryFolder folder;
    const std::string name = folder / "scene";
    const std::string temporary = KNyx::GetTmpProjectName(name.c_str());
    EXPECT_EQ(temporary, name + ".tmp");
    KString error;
    // There is no temporary file yet, so the swap fails and the message names both paths.
    EXPECT_FALSE(KNyx::SwapFromTmpProject(name.c_str(), &error));
    EXPECT_STREQ(error, ("Failed at renaming the new saved " + temporary + " file to " + name +
                         ".nyx   Current saved file will be named " + temporary)
                            .c_str());

    KNyx file;
    // The ending .tmp is kept, so the new project lies beside the old one until the swap.
    ASSERT_TRUE(file.ProjectCreate(temporary.c_str(), nullptr, false, false));
    EXPECT_STREQ(file.GetFilename(), "scene.tmp");
    file.ProjectClose();
    WriteText(name + ".nyx", "old");
    // The old project exists as a file and as a folder. The swap has to deal with both, since
    // opening looks at the folder as well.
    WriteText(name + ".nyd/old", "old");
    EXPECT_TRUE(KNyx::SwapFromTmpProject(name.c_str(), &error));
    EXPECT_TRUE(file.ProjectOpen(name.c_str(), nullptr));
    EXPECT_FALSE(std::filesystem::exists(temporary) || std::filesystem::exists(name + ".nyd"));

    // Without a new file the old one stays.
    EXPECT_FALSE(KNyx::SwapFromTmpProject(name.c_str(), nullptr));
    EXPECT_TRUE(std::filesystem::exists(name + ".nyx"));
}

TEST(FieldProject, CreatesFilesAndFolders)
{
    EXPECT_FALSE(KNyx().ProjectWrite_EndFileHeader()) << "there is no file";
    KTemporaryFolder folder;
    const std::string name = folder / "scene";
    KNyx file;
    WriteText(name + ".nyd/old", "");
    // A folder in the place of the file makes creation fail. The old scene.nyd must survive that,
    // and it goes once creation succeeds.
    std::filesystem::create_directory(name + ".nyx");
    EXPECT_FALSE(file.ProjectCreateEmpty(name.c_str(), nullptr, 7000, true, false));
    EXPECT_EQ(file.GetLastErrorID(), KNyx::eFileNotCreated);
    EXPECT_TRUE(std::filesystem::exists(name + ".nyd"));
    std::filesystem::remove(name + ".nyx");

    // Pairs of the version asked for and the one used: 5800 and 7000 are taken, while 6000 and 0
    // fall back to 6100.
    const std::pair<int, int> versions[] = {{5800, 5800}, {7000, 7000}, {6000, 6100}, {0, 6100}};
    for (auto [asked, written] : versions) {
        EXPECT_TRUE(file.ProjectCreateEmpty(name.c_str(), nullptr, asked, true, false));
        EXPECT_EQ(file.GetFileVersionNumber(), written);
    }
    EXPECT_STREQ(file.GetFilename(), "scene");
    EXPECT_FALSE(std::filesystem::exists(name + ".nyd"));

    // With false the folder is looked up and not created, so the result is empty until the call
    // with true.
    EXPECT_TRUE(file.GetMediaDirectory(false).IsEmpty());
    EXPECT_TRUE(file.GetContainerTemplateDirectory("a.b.c", false).IsEmpty());
    EXPECT_STREQ(file.GetMediaDirectory(true), (name + ".qmd/").c_str());
    // Each part of the dotted name but the last becomes a folder, so "a.b.c" leads to a/b.
    EXPECT_STREQ(file.GetContainerTemplateDirectory("a.b.c", true), (name + ".qmd/templates/a/b").c_str());
    EXPECT_TRUE(std::filesystem::is_directory(name + ".qmd/templates/a/b"));
}

TEST(FieldProject, FindsMediaAPlace)
{
    KTemporaryFolder folder;
    KNyxXRefManager xrefs;
    // Creates a project called scene in the given folder and returns its media folder as a copy,
    // since the file is gone after the call.
    auto getMedia = [&](const char* name) {
        std::filesystem::create_directories(folder / name);
        KNyx file;
        file.ProjectCreateEmpty((folder / name + "/scene").c_str(), nullptr, 7000, true, false);
        file.ProjectSetXRefManager(&xrefs);
        const std::string media = file.GetMediaDirectory(true).Buffer();
        EXPECT_TRUE(std::filesystem::is_directory(media)) << media;
        return media;
    };
    // Without a project for embedded files the media folder lies beside the scene.
    EXPECT_EQ(getMedia("a"), folder / "a/scene.qmd/");

    xrefs.AddXRefProject(KNyxXRefManager::sEmbeddedFileProject, (folder / "embedded").c_str());
    const std::string first = getMedia("a");
    const std::string second = getMedia("b");
    // Now the media lies below the configured folder, with one level in between that keeps scenes
    // of the same name apart.
    EXPECT_TRUE(first.starts_with(folder / "embedded/") && first.ends_with("/scene.qmd/")) << first;
    EXPECT_NE(first, second) << "the scenes have one name";
    // The same scene has to get the same place each time, or its media would not be found again.
    EXPECT_EQ(first, getMedia("a"));

    // This folder cannot be used because its parents do not exist, so the place beside the scene
    // is taken again.
    xrefs.AddXRefProject(KNyxXRefManager::sEmbeddedFileProject, (folder / "no/such/folder").c_str());
    EXPECT_EQ(getMedia("a"), folder / "a/scene.qmd/");
}

TEST(FieldProject, KeepsTheOldFileUntilTheNewOneIsComplete)
{
    KTemporaryFolder folder;
    const std::string name = folder / "scene.nyx";
    WriteText(name, "old");
    WriteText(folder / "scene.nyd/old", "");
    // The first round gives up before the replacement and must leave the old project intact for
    // the second, which completes it.
    for (bool isComplete : {false, true}) {
        KNyx file;
        ASSERT_TRUE(file.ProjectCreateBesideOld(name.c_str(), nullptr, 7000, true, false));
        // Relative paths refer to the final place of the file, not to a temporary one.
        EXPECT_STREQ(file.GetRelativeFilePath((folder / "a.png").c_str()), "a.png");
        ASSERT_TRUE(file.ProjectWriteHeader(nullptr));
        file.FieldWriteI("Number", 7);
        file.ProjectCloseSection();
        // The three bytes of "old" are still there although the new file is fully written.
        EXPECT_EQ(std::filesystem::file_size(name), 3);
        // In the first round the && skips ProjectReplaceOld, so false is compared with false.
        EXPECT_EQ(isComplete && file.ProjectReplaceOld(), isComplete);
        file.ProjectClose();
        EXPECT_EQ(std::filesystem::exists(folder / "scene.nyd"), !isComplete);
        auto files = std::filesystem::directory_iterator(folder / "");
        // Counts what is left: the new file alone, or the old file with its folder. Any temporary
        // file would raise the number.
        EXPECT_EQ(std::distance(begin(files), end(files)), isComplete ? 1 : 2);
    }
    KNyx file;
    file.Nyx7Support(true);
    ASSERT_TRUE(file.ProjectOpen(name.c_str(), nullptr));
    EXPECT_EQ(file.FieldReadI("Number"), 7);
}

TEST(FieldProject, ExtractsEmbeddedFiles)
{
    KTemporaryFolder folder;
    const std::string path = folder / "scene.nyx";
    // Two files with one name and different content, which must not overwrite each other when they
    // are extracted.
    WriteText(folder / "1/a.png", "one");
    WriteText(folder / "2/a.png", "two");
    KNyx file;
    ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, false));
    const std::string one = folder / "1/a.png", two = folder / "2/a.png";
    for (const std::string& name : {one, two}) {
        file.FieldWriteBegin("Content");
        EXPECT_TRUE(file.FieldWriteEmbeddedFile(name.c_str(), ""));
        file.FieldWriteEnd();
    }
    // Records 2 and 3 hold raw bytes, once with content and once empty, without a file on disk
    // behind them.
    file.FieldWriteR("Content", "three", 5);
    file.FieldWriteR("Content", "", 0);
    file.ProjectClose();

    // Left over from earlier. The first extraction may replace a.png, but the empty record must
    // not touch the file called empty.
    WriteText(folder / "scene.qmd/a.png", "overwritten");
    WriteText(folder / "scene.qmd/empty", "kept");
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
    // The rows build on each other. The second a.png goes into a subfolder, and extracting either
    // one again finds the file from before. A Windows path gives its last part, and a name that
    // ends in ".." or a slash gives none.
    const struct
    {
        int record;
        std::string storedName;
        const char* usedName; // null when there is none
        // Tells whether this call wrote the file or found it already extracted.
        bool isCreated;
        const char* text;
    } cases[] = {
        {0, one, "scene.qmd/a.png", true, "one"},
        {1, two, "scene.qmd/1/a.png", true, "two"},
        {1, two, "scene.qmd/1/a.png", false, "two"},
        {0, one, "scene.qmd/a.png", false, "one"},
        {2, "C:\\x\\A.png", "scene.qmd/A.png", true, "three"},
        {2, "x/..", nullptr, false, ""},
        {2, "x/", nullptr, false, ""},
        {3, "empty", nullptr, false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.storedName);
        KString name = c.storedName.c_str(), relativeName;
        // Starts as true, so a row that expects false shows that the call itself sets it, also on
        // failure.
        bool isCreated = true;
        ASSERT_TRUE(file.FieldReadBegin("Content", c.record));
        EXPECT_EQ(file.FieldReadEmbeddedFile(name, relativeName, nullptr, &isCreated), c.usedName != nullptr);
        EXPECT_EQ(isCreated, c.isCreated);
        if (c.usedName) {
            relativeName.ReplaceAll('\\', '/');
            EXPECT_STREQ(relativeName, c.usedName);
            // The name goes in as stored in the project and comes back as the full path of the
            // extracted file.
            EXPECT_EQ(name, folder / c.usedName);
            EXPECT_EQ(ReadText(folder / c.usedName), c.text);
        }
    }
    EXPECT_TRUE(file.GetHaveLoadedEmbededFile());
    EXPECT_EQ(ReadText(folder / "scene.qmd/empty"), "kept");

    KString name = "a.png", relativeName;
    ASSERT_TRUE(file.FieldReadBegin("Content", 2));
    // A media folder that is given takes the place of scene.qmd.
    EXPECT_TRUE(file.FieldReadEmbeddedFile(name, relativeName, (folder / "media").c_str()));
    EXPECT_STREQ(relativeName, "media\\a.png");

    // Without a media folder the file goes into a private one, which is no error. The sums of these names are
    // equal, and yet each has its own.
    std::set<std::filesystem::path> folders;
    // The digits add up to 4 in each name: 0+4+0, 1+2+1 and 2+0+2.
    for (std::string stem : {"shot040", "shot121", "shot202"}) {
        std::filesystem::copy(path, folder / (stem + ".nyx"));
        // A plain file has the name of the media folder, so that folder cannot be made.
        WriteText(folder / (stem + ".qmd"), "in the way");
        ASSERT_TRUE(file.ProjectOpen((folder / (stem + ".nyx")).c_str(), nullptr));
        // Uses the name of the temporary folder, which differs from run to run, so files of
        // another run are not mistaken for this one.
        name = (std::filesystem::path(folder / "").parent_path().filename().string() + ".png").c_str();
        ASSERT_TRUE(file.FieldReadBegin("Content", 2));
        EXPECT_TRUE(file.FieldReadEmbeddedFile(name, relativeName, nullptr));
        EXPECT_EQ(file.GetLastErrorID(), KNyx::eNoError);
        // Goes up from the file past two folders to the one that belongs to this project alone.
        const auto own = std::filesystem::path(name.Buffer()).parent_path().parent_path().parent_path();
        // Stops the test if the path looks different, because the folder is deleted with all its
        // content at the end.
        ASSERT_TRUE(own.parent_path().filename().string().starts_with("nyx")) << name;
        // The shared parent must be open to its owner and to nobody else.
        EXPECT_EQ(std::filesystem::status(own.parent_path()).permissions(),
                  std::filesystem::perms::owner_all);
        folders.insert(own);
    }
    EXPECT_EQ(folders.size(), 3u);
    // Four entries are removed: the folder itself, the two below it and the file. More would mean
    // that projects share a folder.
    for (const auto& own : folders)
        EXPECT_EQ(std::filesystem::remove_all(own), 4u);
}
