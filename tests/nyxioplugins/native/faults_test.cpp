/*
 * Makes exports and imports fail by a cut file, a full disk, lacking rights or a shortage of
 * memory, and checks that each ends in a fitting error or a complete result. TryExport and
 * TryImport hold a fault object just as long as the call under test and hand back a KResult.
 * GetFiles, taken before, and FindChangedFiles, called after, show what a failed run did to the
 * test folder, while Describe and CountObjects do the same for scenes and for the manager's
 * objects. The media tests need AddMedia before the first export.
 */
#include "nyxfilesdk/nyxsdk.h"
#include "tests/fault_injection.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

#include <fstream>
#include <regex>
#include <set>
#include <sstream>

#include <tiffio.h>

// Imports and exports in surroundings that fail. Each test takes a sample of all places to fail at;
// NYXSDK_FAULT_TRIES sets its size, and one that is large enough takes them all.

namespace fs = std::filesystem;

namespace
{

std::string ReadFile(const fs::path& path)
{
    // An empty file, or one that can't be opened, gives an empty string, since streaming a buffer
    // without characters only sets the fail bit of the stringstream.
    std::stringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return bytes.str();
}

/// So many numbers below the end, evenly spread, with the first and the last one.
std::set<long> Sample(long end, long count)
{
    // The variable takes precedence over what the caller asks for, in all tests alike.
    if (const char* tries = std::getenv("NYXSDK_FAULT_TRIES"))
        count = std::atol(tries);
    std::set<long> numbers;
    // With end 100 and count 6 this is 99 * i / 5: 0, 19, 39, 59, 79, 99. A count above end gives
    // duplicates, which the set swallows: end 5 and count 9 leave 0 to 4.
    for (long i = 0; i < count; ++i)
        numbers.insert((end - 1) * i / (count - 1));
    return numbers;
}

/// A host's own format of pictures, which files embed by way of a temporary one.
int ConvertDots(int direction, KString& fileName, ImageConverterBuffer& picture)
{
    // For this direction the answer is 1, and both the name and the buffer stay untouched.
    if (direction == KNyxImageConverter::eToPicture)
        return 1;
    picture.Init(16, 16, true);
    // Three values for each of the 16 * 16 pixels, 768 in all.
    std::fill_n(picture.GetData(), 16 * 16 * 3, 7);
    picture.SetOriginalFormat(false);
    // The name is input and output: "picture.dots" goes back to the caller as "picture.tif".
    fileName = ChangeFileExtension(fileName, ".tif");
    return 0;
}

} // namespace

class Faults : public Nyx7Test
{
protected:
    using KFiles = std::map<std::string, std::string>;

    // The outcome of one run, copied out of the exporter, importer or writer. The error is in the
    // ids of KNyxIO also for version 5, whose own ids TryExport translates.
    struct KResult
    {
        bool isDone;
        int error;
        std::string text; // of the error, and the message
    };

    Faults()
    {
        // With this set, exports put the media into the file itself, which the tests of full disks
        // and extraction rely on.
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
        // Copied into a string at once, because setenv may invalidate what getenv has returned.
        if (const char* folder = std::getenv("TMPDIR"))
            mFormerTemporaryFolder = folder;
        // Temporary files land inside the test folder, so that GetFiles also sees those that a
        // failed run leaves behind.
        fs::create_directory(mFolder / "temporary");
        setenv("TMPDIR", (mFolder / "temporary").c_str(), true);
    }
    ~Faults() override
    {
        // Where there was no value before, the variable is removed instead of being set to an
        // empty one.
        mFormerTemporaryFolder ? setenv("TMPDIR", mFormerTemporaryFolder->c_str(), true) : unsetenv("TMPDIR");
    }

    /// The least that has every section, with media of both kinds.
    void AddMedia(size_t size)
    {
        // Each file repeats the first letter of its name: a size of 10 gives ten times f in
        // film.mov and ten times n in notes.txt.
        for (const char* name : {"film.mov", "notes.txt"})
            std::ofstream(mFolder / name) << std::string(size, *name);
        KNyxVideo* video = KNyxVideo::Create(mScene, "film");
        video->SetFileName((mFolder / "film.mov").c_str());
        video->SetRelativeFileName("film.mov");
        // The text is no video but hangs on one through a property that refers to a file, the
        // second way in which media get into a scene.
        KNyxProperty::Create(video, "notes", DTXRefUri).Set(KString((mFolder / "notes.txt").c_str()));
        mScene->GetGlobalLightSettings().SetFogEnable(true);
        KNyxNode* root = mScene->GetCharacterPose(mScene->CreateCharacterPose("pose"))->GetRootNode();
        root->AddChild(KNyxNode::Create(root->GetDocument(), "hips"));
    }

    template <class IO, class Run>
    KResult Try(Run run)
    {
        // Everything the result needs is read while this object still lives. The text joins the
        // error and the message, as media that were left out are told of in the message even when
        // the run succeeds.
        const KNyxObjectPtr<IO> io(IO::Create(mManager, ""));
        const bool isDone = run(*io);
        KString message;
        io->GetMessage(message);
        return {isDone, io->GetLastErrorID(), io->GetLastErrorString() + std::string(message.View())};
    }

    /// The fault begins when the exporter is there, and lasts as long as what the function returns.
    template <class Fault>
    KResult TryExport(Fault fault)
    {
        // Version 5 goes through its writer directly, so Try can't be used here.
        if (IsVersion5()) {
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
            const bool isDone = [&] {
                // The fault needs a name: an unnamed one would end with this statement, before
                // anything is written. The lambda around it ends the fault before the error is
                // read.
                [[maybe_unused]] const auto lasting = fault();
                return WriteVersion5(writer, mScene, options.get());
            }();
            const auto error = writer.GetLastErrorID();
            return {isDone,
                    error == KNyxWriterErrors::eOutOfDiskSpace       ? KNyxIOErrors::eOutOfDiskSpace
                    : error == KNyxWriterErrors::eEmbeddedOutOfSpace ? KNyxIOErrors::eEmbeddedOutOfSpace
                                                               : KNyxIOErrors::FromWriterCreate(error),
                    writer.GetLastErrorString()};
        }
        // Export runs only after Initialize has succeeded, and both happen under the fault.
        return Try<KNyxExporter>([&](KNyxExporter& exporter) {
            exporter.SetFileFormat(GetParam());
            [[maybe_unused]] const auto lasting = fault();
            return exporter.Initialize(mPath.c_str()) && exporter.Export(mScene);
        });
    }

    // Reads mPath into a scene of the caller's, who may pass the same one again and again. The
    // importer exists before the fault begins.
    template <class Fault>
    KResult TryImport(KNyxScene* scene, Fault fault)
    {
        return Try<KNyxImporter>([&](KNyxImporter& importer) {
            [[maybe_unused]] const auto lasting = fault();
            return importer.Initialize(mPath.c_str()) && importer.Import(scene);
        });
    }

    // Returns a number only so that there is something to hold in the variable for the fault.
    static int NoFault() { return 0; }

    /// All files and folders of the test, with their bytes.
    KFiles GetFiles() const
    {
        // The keys are relative paths such as "scene.nyx" or "temporary/", without the trailing
        // separator, and a folder has "/" in place of bytes.
        KFiles files;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(mFolder / ""))
            files[entry.path().lexically_relative(mFolder / "")] =
                entry.is_directory() ? "/" : ReadFile(entry);
        return files;
    }

    /// The names of those that came, went or changed.
    std::string FindChangedFiles(const KFiles& before) const
    {
        const KFiles after = GetFiles();
        std::vector<KFiles::value_type> changed;
        // Both maps are sorted, as this algorithm demands. A changed file differs in its bytes on
        // both sides and so is named twice; one that came or went is named once.
        std::ranges::set_symmetric_difference(before, after, std::back_inserter(changed));
        std::string names;
        for (const auto& [name, bytes] : changed)
            names += name + " ";
        return names;
    }

    // The number of living objects by class name, as text, so that FindSurprises can compare two
    // of them. An object that a failed run leaks or loses shows up as a different number.
    KDescription CountObjects() const
    {
        KDescription counts;
        for (kNyxClassId id = mManager->GetNextNyxClass({}); id.IsValid(); id = mManager->GetNextNyxClass(id))
            counts[id.GetName()] = std::to_string(id.GetInstanceRef());
        // These belong to nobody but the manager, also after an import that succeeds.
        counts.erase("KNyxThumbnail");
        counts.erase("KNyxContainerTemplate");
        return counts;
    }

    /// Lets memory run out at a sample of the requests of an export and an import.
    void RunOutOfMemory(size_t sizeToCount, long tries);

    std::optional<std::string> mFormerTemporaryFolder;
};
INSTANTIATE_TEST_SUITE_P(Forms, Faults, testing::Range(0, 6));
INSTANTIATE_TEST_SUITE_P(Version5, Faults, testing::ValuesIn(kNyx5Formats));

TEST_P(Faults, AFileThatIsCutOffGivesAnErrorOrAllOfTheScene)
{
    AddMedia(10);
    Export(mScene);
    const std::string bytes = ReadFile(mPath);
    KNyxScene* scene = Import();
    // The reference for each cut that still imports as a whole.
    const KDescription whole = Describe(*scene);
    // A text may well end before the sections that not all have.
    const std::regex betweenSections("\\}\\s*(;[^\\n]*\\s*)*$");
    // In text this is the brace that closes the connections, or in version 5 the first one at the
    // start of a line. In binary it is npos, which no length exceeds, so there a cut that imports
    // must give the whole scene.
    const size_t lastNeeded =
        IsText() ? bytes.find("\n}", IsVersion5() ? 0 : bytes.find("\nConnections:")) : bytes.npos;

    const std::set<long> lengths = Sample(long(bytes.size()), IsText() ? 600 : 150);
    // From the longest to the shortest, so that one file can be cut further and further without
    // being written again.
    for (size_t length : std::vector<size_t>(lengths.rbegin(), lengths.rend())) {
        fs::resize_file(mPath, length);
        fs::remove_all(mFolder / "scene.qmd"); // to replace files takes much longer
        const KResult result = TryImport(scene, NoFault);
        if (!result.isDone) {
            // Without its first letter the word is found in either case.
            ASSERT_TRUE(result.error >= 0 && result.text.find("orrupt") != bytes.npos)
                << length << ": " << result.text;
        } else if (length > lastNeeded && length < bytes.rfind('}') + 1) {
            // The import succeeded though sections are gone, so the cut must lie between two of
            // them. The search starts at length - 2 to let the brace be the last byte kept: with a
            // length of 10, the line break is at 8 and the brace at 9.
            const size_t end = bytes.rfind("\n}\n", length - 2) + 1;
            ASSERT_TRUE(std::regex_match(bytes.substr(end, length - end), betweenSections)) << length;
        } else {
            ASSERT_EQ(FindSurprises(whole, Describe(*scene)), "") << length;
        }
    }
}

TEST_P(Faults, AFullDiskLeavesTheOldFile)
{
    // The handler of libtiff is global. It is silenced because pictures pass through a .tif on the
    // full disk, and kept to be put back.
    const TIFFErrorHandler printError = TIFFSetErrorHandler(nullptr);
    AddMedia(40'000);
    KNyxImageConverter::Create(mManager, "")->RegisterConverterFunction("dots", ConvertDots);
    std::ofstream(mFolder / "picture.dots") << "dots";
    KNyxVideo::Create(mScene, "picture")->SetFileName((mFolder / "picture.dots").c_str());
    Export(mScene);
    const long size = long(fs::file_size(mPath));
    const KDescription before = Describe(*mScene);

    // The end is left alone until the last flush. Ids and times may take a few more digits than before.
    std::set<long> rooms = Sample(size - 100, 10);
    // For a size of 90,100 the default sample is 0, 9999, 19999 and so on to 89,999; 100 and
    // 89,900 join it.
    rooms.insert({100, size - 200});
    // With an old file its bytes must survive, and without one no partial file may appear.
    for (bool hasOldFile : {true, false}) {
        if (!hasOldFile)
            fs::remove(mPath);
        const KFiles files = GetFiles();
        for (long room : rooms) {
            const KResult result = TryExport([&] { return KFullDisk(size_t(room)); });
            ASSERT_TRUE(!result.isDone && result.error == KNyxIO::eOutOfDiskSpace)
                << room << ": " << result.text;
            ASSERT_EQ(FindChangedFiles(files), "") << room;
        }
    }
    EXPECT_EQ(FindSurprises(before, Describe(*mScene)), "");
    TIFFSetErrorHandler(printError);
}

TEST_P(Faults, AFullDiskLeavesTheMediaOfTheLastImport)
{
    AddMedia(1000);
    Export(mScene);
    const KDescription whole = Describe(*Import());
    const KFiles files = GetFiles();
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    // No room at all, and one byte less than either of the two files needs.
    for (size_t room : {0, 999}) {
        const KResult result = TryImport(scene, [&] { return KFullDisk(room); });
        EXPECT_TRUE(result.isDone);
        // Older versions embed videos alone.
        EXPECT_TRUE(mFormat < 3 || result.text.find("\"notes.txt\" was not extracted") != result.text.npos)
            << result.text;
        // The media from the first import are still there with their bytes, although the new ones
        // could not be written.
        EXPECT_EQ(FindChangedFiles(files), "");
        EXPECT_EQ(FindSurprises(whole, Describe(*scene)), "");
    }
}

TEST_P(Faults, AFileThatCannotTakeThePlaceOfTheOldOneIsRemoved)
{
    struct KListener : knyxevents::KNyxListener
    {
        // Makes a folder of the target's name, with another one inside, just before the export. A
        // file can't be renamed over a folder.
        void OnExport(const KNyxEventPreExport*) { fs::create_directories(path + "/in the way"); }
        std::string path;
    } listener;
    listener.path = mPath;
    listener.Bind(*mScene, &KListener::OnExport);
    KFiles files = GetFiles();
    // The state expected afterwards is the former one with these two folders, so a leftover
    // temporary file would be noticed.
    files["scene.nyx"] = files["scene.nyx/in the way"] = "/";
    const KResult result = TryExport(NoFault);
    EXPECT_TRUE(!result.isDone && result.error >= 0);
    EXPECT_EQ(FindChangedFiles(files), "");
}

TEST_P(Faults, MissingRightsChangeNothing)
{
    using enum fs::perms;
    const auto asUser = [] { return KOrdinaryUser(); };
    // 0777 without the three write bits, which is 0555.
    const fs::perms readable = all & ~(owner_write | group_write | others_write);
    AddMedia(10);
    Export(mScene);
    // Must stay writable for the ordinary user, as the media go there once the folder of the scene
    // is closed.
    fs::permissions(mFolder / "temporary", all);
    const KFiles files = GetFiles();
    const auto setRights = [&](fs::perms ofFolder, fs::perms ofFile) {
        fs::permissions(mFolder / "", ofFolder);
        fs::permissions(mPath, ofFile);
    };

    // A closed folder and a closed file each have to stop the export. The second case matters
    // because a rename would replace a read-only file in a writable folder.
    for (auto [ofFolder, ofFile] : {std::pair(readable, all), std::pair(all, readable)}) {
        setRights(ofFolder, ofFile);
        const KResult result = TryExport(asUser);
        EXPECT_TRUE(!result.isDone && result.error == KNyxIO::eFileNotCreated) << result.text;
        EXPECT_EQ(FindChangedFiles(files), "");
    }

    KNyxScene* scene = KNyxScene::Create(mManager, "");
    setRights(all, none);
    KResult result = TryImport(scene, asUser);
    EXPECT_TRUE(!result.isDone && result.error == KNyxIO::eFileNotOpened) << result.text;

    // What can be read is, and its media find another place.
    setRights(readable, readable);
    result = TryImport(scene, asUser);
    // Rights come back before the assertion, which may leave the test, so that the folder can
    // still be cleared.
    setRights(all, all);
    ASSERT_TRUE(result.isDone) << result.text;
    if (IsVersion5()) // has no videos of their own
        return;
    KString notes;
    const KNyxVideo* video = scene->GetSrcObject<KNyxVideo>();
    EXPECT_TRUE(mManager->GetXRefManager().GetResolvedUrl(
        IsVersion6() ? KNyxProperty(video->Path) : video->FindProperty("notes"), 0, notes));
    EXPECT_TRUE((IsVersion6() && IsText()) || notes.View().starts_with(mFolder / "temporary")) << notes;

    // A video that can't be read is missed, in the forms that hold videos in their records.
    fs::permissions(mFolder / "film.mov", none);
    // The export goes on without the video. Outside the text forms the error must tell of it, even
    // though the run counts as done.
    result = TryExport(asUser);
    EXPECT_TRUE(result.isDone && (IsText() || result.error == KNyxIO::eEmbeddedOutOfSpace));
}

// A first run under kNever only counts the requests; then a sample of these numbers fails, one for
// each run. The export comes first, as it leaves the file that the imports read.
void Faults::RunOutOfMemory(size_t sizeToCount, long tries)
{
    constexpr size_t kLarge = 16 << 10;
    long requestCount = 0;
    struct KCounted : KMemoryShortage
    {
        // Hands the count over when the fault ends, which is before TryExport or TryImport
        // returns. The base is still alive in this body.
        ~KCounted() { count = GetRequestCount(); }
        long& count;
    };
    const auto count = [&] { return KCounted{{KMemoryShortage::kNever, sizeToCount, kLarge}, requestCount}; };
    const auto isOutOfMemory = [](const KResult& result) {
        return result.error == KNyxIO::eUnidentifiedError && result.text.starts_with("Out of memory");
    };

    ASSERT_TRUE(TryExport(count).isDone);
    // Taken after a first export, so that the later ones are measured against a scene that has
    // been saved once.
    const KDescription written = Describe(*mScene);
    KNyxScene* scene = Import();
    const KDescription read = Describe(*scene);
    KDescription objectCount = CountObjects();
    int failures = 0;
    for (long request : Sample(requestCount, tries)) {
        SCOPED_TRACE("export, request " + std::to_string(request));
        // Taken anew for each request, since an export that gets through replaces the file.
        const KFiles files = GetFiles();
        const KResult result = TryExport([&] { return KMemoryShortage(request, sizeToCount, kLarge); });
        // Checked for failures and successes alike: no object may be left over and the scene must
        // read as before.
        ASSERT_EQ(FindSurprises(objectCount, CountObjects()), "");
        ASSERT_EQ(FindSurprises(written, Describe(*mScene)), "");
        if (result.isDone) { // so near to its end that the reserve was enough
            ASSERT_TRUE(TryImport(scene, NoFault).isDone);
            ASSERT_EQ(FindSurprises(read, Describe(*scene)), "");
        } else {
            ++failures;
            ASSERT_TRUE(isOutOfMemory(result)) << result.text;
            ASSERT_EQ(FindChangedFiles(files), "");
        }
    }
    // Without a single failure the shortage would not have struck, and the loop would have proved
    // nothing.
    EXPECT_GT(failures, 0);

    // Overwrites requestCount with that of an import, for the second loop.
    ASSERT_TRUE(TryImport(scene, count).isDone);
    // Destroyed before the count, because each round below makes a scene of its own and destroys
    // it again.
    scene->Destroy();
    objectCount = CountObjects();
    failures = 0;
    const KFiles files = GetFiles();
    for (long request : Sample(requestCount, tries)) {
        SCOPED_TRACE("import, request " + std::to_string(request));
        scene = KNyxScene::Create(mManager, "");
        const KResult result =
            TryImport(scene, [&] { return KMemoryShortage(request, sizeToCount, kLarge); });
        const KDescription description = Describe(*scene); // all of it can be walked through
        failures += !result.isDone;
        ASSERT_TRUE(result.isDone ? FindDifferences(read, description).empty() : isOutOfMemory(result))
            << result.text;
        scene->Destroy();
        ASSERT_EQ(FindSurprises(objectCount, CountObjects()), "");
        ASSERT_EQ(FindChangedFiles(files), "");
    }
    EXPECT_GT(failures, 0);
}

TEST_P(Faults, MemoryMayRunOutAtAnyRequest)
{
    // Replaces the plain scene of the fixture before anything is counted.
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    RunOutOfMemory(0, 6);
}

TEST_P(Faults, MemoryMayBeTooLittleForALargeRequest)
{
    // All that grows with the data: media, arrays, texts, keys and, in a larger sample, the count of objects.
    constexpr int kCount = 5000;
    // Above the limit of 16 << 10, or 16,384 bytes, that is passed on below. The 5000 polygon
    // indices exceed it too, with 20,000 bytes at four each.
    AddMedia(40'000);
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "mesh");
    mesh->InitControlPoints(kCount);
    mesh->SetPolygons(std::vector<int>(kCount, ~1));
    mesh->InitNormals();
    KNyxNode* node = KNyxNode::Create(mScene, "node");
    node->SetNodeAttribute(mesh);
    const KString text('x', 40'000);
    KNyxProperty::Create(node, "text", DTString).Set(text);
    KNyxProperty::Create(node, "blob", DTBlob).Set(nyxBlob(text.Buffer(), int(text.GetLen())));
    KNyxCluster* cluster = KNyxCluster::Create(mScene, "cluster");
    auto* curve = KNyxAnimCurveKFCurve::Create(mScene, "curve");
    for (int i = 0; i < kCount; ++i) {
        cluster->AddControlPointIndex(i, 1);
        curve->KeySet(i, i, 1, eInterpolationLinear);
    }
    mScene->CreateCharacter("large by itself");
    // Runs zero times unless the variable is set, as 5000 more objects slow down each run.
    for (int i = 0; i < (std::getenv("NYXSDK_FAULT_TRIES") ? kCount : 0); ++i)
        node->ConnectSrcObject(KNyxGenericNode::Create(mScene, KString(i)));
    RunOutOfMemory(16 << 10, 8);
}
