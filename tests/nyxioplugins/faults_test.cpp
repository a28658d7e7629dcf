/*
 * Exports and imports scenes in the formats of kFormats while something goes wrong, and checks
 * that nothing else suffers. The fixture Faults keeps the current format and path together;
 * TryExport and TryImport set up an exporter or importer, start the fault by calling a function,
 * and hand back a KResult once the fault has ended. Snapshots of the files, the scene's
 * description and the object counts are taken before and compared afterwards. Most tests therefore
 * first write a file without any fault, since the later steps read it or check that it survived.
 */
#include "nyxfilesdk/nyxsdk.h"
#include "tests/fault_injection.h"
#include "tests/fuzz/host.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

#include <fstream>
#include <regex>
#include <set>
#include <sstream>

#include <sys/stat.h>
#include <tiffio.h>
#include <unistd.h>

// Imports and exports of all formats in surroundings that fail or lie in wait. Each test takes a sample of
// all places to fail at; NYXSDK_FAULT_TRIES sets its size, and one that is large enough takes them all.

namespace fs = std::filesystem;

namespace
{

// What a test needs to know of one format. A null lastNeeded means that no point is known behind
// which a cut file has to be complete: OBJ may end anywhere, and the native formats have a test of
// their own for cuts.
struct KFormat
{
    const char* name;
    const char* extension;
    const char* lastNeeded = nullptr; // a file that is cut behind this is read; "" stands for its very end
    const char* refusal = nullptr;    // the error for one that is cut earlier
    const char* sample = nullptr;     // a file with what the writer never writes
};

/// By the numbers of their writers.
// clang-format off
const std::map<int, KFormat> kFormats = {
    {-3, {"Binary5", "nyx"}}, {-2, {"Text5", "nyx"}}, {-1, {"Encrypted5", "nyx"}},
    { 0, {"Binary6", "nyx"}}, { 1, {"Text6", "nyx"}}, { 2, {"Encrypted6", "nyx"}},
    { 3, {"Binary7", "nyx"}}, { 4, {"Text7", "nyx"}}, { 5, {"Encrypted7", "nyx"}},
    { 6, {"Dxf",     "dxf", "ENDSEC",     "File is corrupted",            "tests/fuzz/seeds/all.dxf"}},
    { 7, {"Vts",     "vts", "",           "File is corrupted",            "tests/fuzz/seeds/scene.vts"}},
    { 8, {"Obj",     "obj", nullptr,      nullptr,                        "tests/fuzz/seeds/all.obj"}},
    { 9, {"Collada", "dae", "</COLLADA>", "Unable to parse xml/dae file", "tests/nyxioplugins/collada/puppet.dae"}},
};
// clang-format on
constexpr int kFirstFormat = -3, kFirstForeign = 6, kFormatEnd = 10;

// GoogleTest allows only letters, digits and underscores in the names of parameters, so a number
// like -3 could not serve as one.
std::string NameFormat(const testing::TestParamInfo<int>& info) { return kFormats.at(info.param).name; }

/// Ends the tests when something waits for good.
struct KWatchdog
{
    // SIGALRM ends the whole process after 300 seconds unless the destructor cancels it. A process
    // has a single alarm, so two of these must not overlap.
    KWatchdog() { alarm(300); }
    ~KWatchdog() { alarm(0); }
};

// Gives an empty string for a file that is empty or can't be opened, so a comparison of contents
// doesn't tell these two apart.
std::string ReadFile(const fs::path& path)
{
    std::stringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return bytes.str();
}

/// So many numbers below the end, evenly spread, with the first and the last one.
std::set<long> Sample(long end, long count)
{
    if (const char* tries = std::getenv("NYXSDK_FAULT_TRIES"))
        count = std::atol(tries);
    std::set<long> numbers;
    // Sample(11, 3) gives 0, 5 and 10. When the count exceeds the end, numbers repeat and the set
    // drops them: Sample(3, 5) computes 0, 0, 1, 1, 2 and so keeps all of 0, 1 and 2. That is how
    // a large NYXSDK_FAULT_TRIES takes every place.
    for (long i = 0; i < count; ++i)
        numbers.insert((end - 1) * i / (count - 1));
    return numbers;
}

/// A host's own format of pictures, which files embed by way of a temporary one.
int ConvertDots(int direction, KString& fileName, ImageConverterBuffer& picture)
{
    if (direction == KNyxImageConverter::eToPicture)
        return 1;
    picture.Init(16, 16, true);
    // Three bytes for each of the 16 by 16 pixels, 768 in all.
    std::fill_n(picture.GetData(), 16 * 16 * 3, 7);
    picture.SetOriginalFormat(false);
    // The name is passed by reference, so the caller learns from it where the converted picture
    // belongs: picture.dots becomes picture.tif.
    fileName = ChangeFileExtension(fileName, ".tif");
    return 0;
}

} // namespace

class Faults : public Nyx7Test
{
protected:
    using KFiles = std::map<std::string, std::string>;

    // What is left of an attempt when its exporter or importer is gone. Because the text joins the
    // error with the message, an empty text means that there was neither.
    struct KResult
    {
        bool isDone;
        int error;
        std::string text; // of the error, and the message

        // The code alone is that of any unidentified error, so the text has to confirm it.
        bool IsOutOfMemory() const
        {
            return error == KNyxIO::eUnidentifiedError && text.starts_with("Out of memory");
        }
    };

    Faults()
    {
        SetFile(GetParam(), "scene");
        Embed(true);
        if (const char* folder = std::getenv("TMPDIR"))
            mFormerTemporaryFolder = folder;
        // Temporary files go to a folder below mFolder, where GetFiles sees them. A temporary file
        // that an export or import leaves behind thus counts as a change.
        fs::create_directory(mFolder / "temporary");
        setenv("TMPDIR", (mFolder / "temporary").c_str(), true);
    }
    ~Faults() override
    {
        // The variable belongs to the process, so the next test would inherit a folder of this
        // one. One that was not set before is removed rather than set to an empty text.
        mFormerTemporaryFolder ? setenv("TMPDIR", mFormerTemporaryFolder->c_str(), true) : unsetenv("TMPDIR");
    }

    // Sets format and path together, since the exporter goes by the number and the importer by the
    // extension: format 6 with the stem "scene" gives scene.dxf in the test's folder.
    void SetFile(int format, const std::string& stem)
    {
        mFormat = format;
        mPath = mFolder / (stem + "." + kFormats.at(format).extension);
    }
    bool IsNative() const { return mFormat < kFirstForeign; }
    // The setting is global and not part of the fixture, so it holds until the next call. The
    // constructor turns it on for each test, whatever the one before did.
    static void Embed(bool isOn)
    {
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", isOn);
    }

    /// Triangles with a picture, which move for so many frames.
    void AddMesh(int triangleCount, int frameCount, const std::string& picture)
    {
        KNyxMesh* mesh = KNyxMesh::Create(mScene, "triangles");
        mesh->InitControlPoints(triangleCount + 2);
        std::vector<int> corners;
        // The points zigzag along a strip, (0,0), (0,1), (1,0), (1,1) and so on, so that each new
        // point adds a triangle. Hence n triangles need n + 2 points.
        for (int i = 0; i < triangleCount + 2; ++i)
            mesh->SetControlPointAt({double(i / 2), double(i % 2), 0}, i);
        // The last corner of a polygon is stored as its complement, which marks the end: the first
        // triangle is 0, 1, ~2 = -3, and the second 1, 2, ~3 = -4.
        for (int i = 0; i < triangleCount; ++i)
            corners.insert(corners.end(), {i, i + 1, ~(i + 2)});
        mesh->SetPolygons(corners);
        mesh->ComputeVertexNormals();
        KNyxLayerElementUV* uvs = KNyxLayerElementUV::Create(mesh, "uvs");
        uvs->SetMappingMode(KNyxLayerElement::eByControlPoint);
        uvs->GetDirectArray().SetCount(triangleCount + 2);
        mesh->GetLayer(0)->SetUVs(uvs);

        KNyxNode* node = KNyxNode::Create(mScene, "a b");
        node->SetNodeAttribute(mesh);
        mScene->GetRootNode()->AddChild(node);
        std::ofstream(mFolder / picture) << "picture";
        KNyxTexture* texture = KNyxTexture::Create(mScene, "texture");
        texture->SetFileName((mFolder / picture).c_str());
        KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "paint");
        material->GetDiffuseColor().ConnectSrcObject(texture);
        node->AddMaterial(material);

        mScene->SetCurrentTake("walk");
        node->LclTranslation.GetKFCurveNode(true);
        KFCurve* curve = node->LclTranslation.GetKFCurve("X");
        curve->InitBuffers(2);
        curve->KeySetTCB(0, 0, 0);
        // The second key lies frameCount frames of a thirtieth of a second behind the first, so
        // 300 frames make ten seconds, in which X goes from 0 to 9.
        curve->KeySetTCB(1, KTime::kTicksPerSecond / 30 * frameCount, 9);
    }

    /// The least that has every section, with media of both kinds.
    void AddMedia(size_t size)
    {
        // Each file is filled with the first letter of its name, f or n, so that the two have
        // equal sizes but different bytes.
        for (const char* name : {"film.mov", "notes.txt"})
            std::ofstream(mFolder / name) << std::string(size, *name);
        KNyxVideo* video = KNyxVideo::Create(mScene, "film");
        video->SetFileName((mFolder / "film.mov").c_str());
        video->SetRelativeFileName("film.mov");
        // The film is reached through a video object, the notes through a property that refers to
        // a file. Both ways of finding media are covered by one scene.
        KNyxProperty::Create(video, "notes", DTXRefUri).Set(KString((mFolder / "notes.txt").c_str()));
        mScene->GetGlobalLightSettings().SetFogEnable(true);
        KNyxNode* root = mScene->GetCharacterPose(mScene->CreateCharacterPose("pose"))->GetRootNode();
        root->AddChild(KNyxNode::Create(root->GetDocument(), "hips"));
        // Gives the foreign formats a mesh, a picture and a curve to write. The native ones stay
        // without nodes, on which the test of cut native files relies.
        if (!IsNative())
            AddMesh(20, 2, "wood.png");
    }

    template <class IO, class Run>
    KResult Try(Run run)
    {
        // Released on return, so that the exporter or importer no longer shows up when
        // CountObjects is called after an attempt.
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
        // The negative numbers of version 5 are not given to KNyxExporter; its writer is driven
        // directly. The writer's errors are translated below, so that the tests can compare one
        // set of codes for all formats.
        if (IsVersion5()) {
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
            // The inner function bounds the life of the fault. It is over before the error and its
            // text are fetched, which may themselves need memory.
            const bool isDone = [&] {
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
        return Try<KNyxExporter>([&](KNyxExporter& exporter) {
            exporter.SetFileFormat(mFormat);
            // Created after the exporter and its format, so that these don't use up any of the
            // counted requests or the room. It is destroyed when the function returns, before Try
            // asks for the error.
            [[maybe_unused]] const auto lasting = fault();
            return exporter.Initialize(mPath.c_str()) && exporter.Export(mScene);
        });
    }

    template <class Fault>
    KResult TryImport(KNyxScene* scene, Fault fault)
    {
        return Try<KNyxImporter>([&](KNyxImporter& importer) {
            // The reader is looked up by extension, so all native files go to the same one,
            // whatever their version and form.
            importer.SetFileFormat(
                mManager->GetIOPluginRegistry()->FindReaderIDByExtension(kFormats.at(mFormat).extension));
            [[maybe_unused]] const auto lasting = fault();
            return importer.Initialize(mPath.c_str()) && importer.Import(scene);
        });
    }

    static int NoFault() { return 0; }

    // Reads the current file without a fault. A failure is reported but the scene is still
    // returned, so callers need no check for null. It stays with the manager until someone
    // destroys it.
    KNyxScene* Import()
    {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        const KResult result = TryImport(scene, NoFault);
        EXPECT_TRUE(result.isDone) << result.text;
        return scene;
    }

    /// All files and folders of the test, with their bytes.
    KFiles GetFiles() const
    {
        KFiles files;
        // Only regular files are opened: to read a pipe would block, and a device may never end.
        // Links to folders are listed as folders but not entered, so what lies behind them is seen
        // only under its own path.
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(mFolder / ""))
            files[entry.path().lexically_relative(mFolder / "")] = entry.is_directory()      ? "/"
                                                                   : entry.is_regular_file() ? ReadFile(entry)
                                                                                             : "no file";
        return files;
    }

    /// The names of those that came, went or changed, but for what lies in the folder.
    std::string FindChangedFiles(const KFiles& before, const std::string& folder = "/") const
    {
        const KFiles after = GetFiles();
        std::vector<KFiles::value_type> changed;
        // Works because maps are sorted by name. The pairs of name and bytes are compared, so a
        // file with new contents differs on both sides and its name appears twice.
        std::ranges::set_symmetric_difference(before, after, std::back_inserter(changed));
        std::string names;
        for (const auto& [name, bytes] : changed) {
            // The added slashes keep the match to whole names: "in/scene.qmd" leaves out that
            // folder and what is in it, but not "in/scene.qmd2". The default gives "//", with
            // which no relative name starts, so nothing is left out.
            if (!(name + "/").starts_with(folder + "/"))
                names += name + " ";
        }
        return names;
    }

    // Counts the instances of every registered class, as text so that FindSurprises can compare
    // them like descriptions. An object that a failed attempt leaves behind raises a number.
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

    // Each lets memory run out at a sample of its requests.
    void ExportWithoutMemory(size_t sizeToCount, long tries);
    void ImportWithoutMemory(size_t sizeToCount, long tries);

    /// Reads the file "in/scene", and saves what it gave in each format.
    void ExpectNoHarm();

    std::optional<std::string> mFormerTemporaryFolder;
};
class NativeFaults : public Faults
{};
class ForeignFaults : public Faults
{};
// The end of a range is not part of it: Faults runs for -3 to 9, NativeFaults for -3 to 5 and
// ForeignFaults for 6 to 9. A new foreign format needs an entry in the map and a higher
// kFormatEnd.
INSTANTIATE_TEST_SUITE_P(Formats, Faults, testing::Range(kFirstFormat, kFormatEnd), NameFormat);
INSTANTIATE_TEST_SUITE_P(Formats, NativeFaults, testing::Range(kFirstFormat, kFirstForeign), NameFormat);
INSTANTIATE_TEST_SUITE_P(Formats, ForeignFaults, testing::Range(kFirstForeign, kFormatEnd), NameFormat);

TEST_P(Faults, ASaveLeavesTheSceneAsItWas)
{
    struct Watcher : knyxevents::KNyxListener // as behind a program's question whether to save
    {
        void OnChange(const KNyxObjectPropertyChanged* event)
        {
            // Collects names instead of a count, so that a failure tells which property of which
            // object was touched.
            mSeen += event->mProp.GetNyxObject()->GetName() + KString(".") + event->mProp.GetName() + " ";
        }
        KString mSeen;
    };
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    // Files of the scene that have other names in the new one
    std::ofstream(mFolder / "waves") << "all";
    const KString path = (mFolder / "waves").c_str();
    auto* cache = mScene->GetSrcObject<KNyxCache>();
    cache->CacheAbsoluteFileName.Set(path);
    // Relative and absolute names lead to different places. An export that adjusts either of them
    // in the scene itself, instead of only in the file, is noticed by the watcher or the
    // description.
    cache->CacheFileName.Set("../elsewhere/waves");
    auto* table = mScene->GetSrcObject<KNyxBindingTable>();
    table->DescAbsoluteURL.Set(nyxURI(path));
    table->DescRelativeURL.Set(nyxURI("../elsewhere/waves"));
    const KDescription before = Describe(*mScene);
    Watcher watcher;
    // GetMember gives null behind the last member, which ends the loop. Listening starts after the
    // scene is complete, so only the export can cause events.
    for (int i = 0; KNyxObject* member = mScene->GetMember(i); ++i) {
        if (!member->Is(KNyxNode::ClassId)) // these bring their pivots into their properties
            watcher.Bind(*member, &Watcher::OnChange);
    }
    Export(mScene);
    EXPECT_EQ(watcher.mSeen, "");
    std::vector<KKnownLoss> changes;
    if (!IsVersion5())
        changes.push_back({"the exporter notes its file", "DocumentUrl"});
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), changes), "");
}

template <class T>
static void DestroyAll(const KNyxDocument& document)
{
    // Asks for the first object again after each removal, since a list made beforehand could hold
    // objects that went along with another.
    while (T* object = document.GetSrcObject<T>()) {
        // Where there is a node, it goes in place of its camera, light, texture or material. If
        // the object outlives it, a later round finds it again and takes its next node or, without
        // one, the object itself.
        KNyxNode* node = object->template GetDstObject<KNyxNode>();
        (node ? static_cast<KNyxObject*>(node) : object)->Destroy();
    }
}

TEST_P(Faults, AListenerMayDestroyWhatWasRead)
{
    struct KListener : knyxevents::KNyxListener // a program that has no use for these
    {
        void OnImport(const KNyxEventPostImport* event)
        {
            DestroyAll<KNyxCamera>(*event->mDocument);
            DestroyAll<KNyxLight>(*event->mDocument);
            DestroyAll<KNyxTexture>(*event->mDocument);
            DestroyAll<KNyxSurfaceMaterial>(*event->mDocument);
        }
    } listener;
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    Export(mScene);
    mScene = KNyxScene::Create(mManager, "");
    // Bound before the import, so that the objects vanish during it, while the importer is still
    // at work. The later export shows that the remaining scene is still usable.
    listener.Bind(*mScene, &KListener::OnImport);
    KResult result = TryImport(mScene, NoFault);
    EXPECT_TRUE(result.isDone) << result.text;
    EXPECT_EQ(mScene->GetSrcObjectCount<KNyxSurfaceMaterial>(), 0);
    result = TryExport(NoFault);
    EXPECT_TRUE(result.isDone) << result.text;
}

TEST_P(ForeignFaults, AFileThatIsCutOffIsRefusedWhereTheFormatCanTell)
{
    const KFormat& format = kFormats.at(mFormat);
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    Export(mScene);
    const std::string sample = ReadFile(format.sample);
    // A sample below 500 bytes is cut at every length, since 500 tries then exceed the number of
    // lengths. Larger ones get 100 tries and OBJ samples 42.
    const long sampleTries = !format.lastNeeded ? 42 : sample.size() < 500 ? 500 : 100;
    for (const auto& [bytes, tries] : {std::pair(ReadFile(mPath), 8L), {sample, sampleTries}}) {
        const std::string_view end = format.lastNeeded ? format.lastNeeded : "";
        // The first length that has to be read. If the last ENDSEC of a DXF file starts at byte
        // 980, this is 986. An empty marker is found at the very end, so that every byte is
        // needed.
        const size_t needed = bytes.rfind(end) + end.size();
        std::set<long> lengths = Sample(long(bytes.size()) + 1, tries);
        // The two lengths on either side of the border are always tried, as an even sample would
        // hardly hit them: with 986 bytes needed, 985 must be refused and 986 read.
        lengths.insert({long(needed) - 1, long(needed)});
        std::ofstream(mPath, std::ios::binary) << bytes;
        // From long to short, because the file is cut in place; to lengthen it again would fill it
        // with zeros instead of the lost bytes.
        for (size_t length : std::vector<size_t>(lengths.rbegin(), lengths.rend())) {
            if (!format.lastNeeded) { // an OBJ file may end anywhere
                // The length also picks the way in which the host uses the file, so neighbouring
                // lengths go through different ones.
                ASSERT_EQ(ImportAndUse("obj", bytes.substr(0, length), length % kHostWayCount), "") << length;
                continue;
            }
            fs::resize_file(mPath, length);
            const KNyxObjectPtr<KNyxScene> scene(KNyxScene::Create(mManager, ""));
            const KResult result = TryImport(scene.get(), NoFault);
            ASSERT_EQ(result.isDone, length >= needed) << length << ": " << result.text;
            ASSERT_TRUE(result.isDone || result.text.starts_with(format.refusal))
                << length << ": " << result.text;
        }
    }
}

TEST_P(NativeFaults, AFileThatIsCutOffGivesAnErrorOrAllOfTheScene)
{
    AddMedia(10);
    Export(mScene);
    const std::string bytes = ReadFile(mPath);
    KNyxScene* scene = Import();
    const KDescription whole = Describe(*scene);
    // A text may well end before the sections that not all have.
    const std::regex betweenSections("\\}\\s*(;[^\\n]*\\s*)*$");
    // In a text, the end of the first section that closes after "Objects:", or in version 5 after
    // the start. Cuts behind it may succeed with less than everything. Binary and encrypted files
    // get npos, which no length exceeds, so a success there has to give the whole scene.
    const size_t lastNeeded = // this scene has no nodes, and so needs no connections
        IsText() ? bytes.find("\n}", IsVersion5() ? 0 : bytes.find("\nObjects:")) : bytes.npos;

    const std::set<long> lengths = Sample(long(bytes.size()), IsText() ? 600 : 150);
    for (size_t length : std::vector<size_t>(lengths.rbegin(), lengths.rend())) {
        fs::resize_file(mPath, length);
        fs::remove_all(mFolder / "scene.qmd"); // to replace files takes much longer
        const KResult result = TryImport(scene, NoFault);
        if (!result.isDone) {
            // The missing first letter lets "Corrupt" and "corrupt" both match.
            ASSERT_TRUE(result.error >= 0 && result.text.find("orrupt") != bytes.npos)
                << length << ": " << result.text;
        } else if (length > lastNeeded && length < bytes.rfind('}') + 1) {
            // Finds the brace that closes the last section before the cut. Searching from length -
            // 2 lets the cut fall right behind it: with 100 bytes left, a newline at 98 and the
            // brace at 99 still match, and the rest to check is just "}". From there on only
            // blanks and comment lines may follow, otherwise a section was cut in two and should
            // have been refused.
            const size_t end = bytes.rfind("\n}\n", length - 2) + 1;
            ASSERT_TRUE(std::regex_match(bytes.substr(end, length - end), betweenSections)) << length;
        } else {
            ASSERT_EQ(FindSurprises(whole, Describe(*scene)), "") << length;
        }
    }
}

TEST_P(Faults, AFileThatHasZerosInPlaceOfAPartGivesAnErrorOrAllObjects)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    Export(mScene);
    const std::string bytes = ReadFile(mPath);
    const int count = Import()->GetMemberCount();
    // The last start is 513 bytes before the end, so the 512 zeros always fit and the file keeps
    // its length.
    for (long begin : Sample(long(bytes.size()) - 512, 60)) {
        std::ofstream(mPath, std::ios::binary) << std::string(bytes).replace(size_t(begin), 512, 512, '\0');
        const KNyxObjectPtr<KNyxScene> scene(KNyxScene::Create(mManager, ""));
        const KResult result = TryImport(scene.get(), NoFault);
        EXPECT_TRUE(!result.isDone || scene->GetMemberCount() == count) << begin << ": " << result.text;
    }
}

TEST_P(Faults, AFullDiskLeavesTheOldFile)
{
    // Libtiff prints its errors to stderr by default. The picture that ConvertDots supplies is
    // given a TIFF name, and with no room left each attempt could print some.
    const TIFFErrorHandler printError = TIFFSetErrorHandler(nullptr);
    AddMedia(40'000);
    KNyxImageConverter::Create(mManager, "")->RegisterConverterFunction("dots", ConvertDots);
    std::ofstream(mFolder / "picture.dots") << "dots";
    KNyxVideo::Create(mScene, "picture")->SetFileName((mFolder / "picture.dots").c_str());
    Export(mScene);
    const long size = long(fs::file_size(mPath));
    if (fs::exists(mFolder / "scene.mtl")) // must not give way to a new one, for which there is room
        std::ofstream(mFolder / "scene.mtl") << "old";
    const KDescription before = Describe(*mScene);

    // The end is left alone until the last flush. Ids and times may take a few more digits than before.
    std::set<long> rooms = Sample(size - 100, 10);
    rooms.insert({100, size - 200});
    for (bool hasOldFile : {true, false}) {
        if (!hasOldFile)
            fs::remove(mPath);
        // Taken anew for each case: with the old file a failed export must keep its bytes, and
        // without it no partial file may appear.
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

TEST_P(Faults, ContentThatItsStoreDoesNotGiveBackLeavesTheOldFile)
{
    struct KStore : TempFilePeripheral
    {
        // Stands for a store that has lost what was unloaded to it, so the exporter can't get the
        // mesh back.
        bool RestoreContent(KNyxObject*) override { return false; }
    } store;
    AddMesh(20, 2, "wood.png");
    Export(mScene);
    const std::string bytes = ReadFile(mPath);
    mScene->SetPeripheral(&store);
    // Makes sure that something was really unloaded; otherwise the export would have nothing to
    // ask the store for and would succeed.
    EXPECT_GT(mScene->UnloadContent(), 0);
    const KResult result = TryExport(NoFault);
    EXPECT_TRUE(!result.isDone && !result.text.empty()) << result.text;
    EXPECT_EQ(ReadFile(mPath), bytes);

    // The store is local while the scene belongs to the fixture, so the scene must let go of it
    // before the test ends.
    mScene->SetPeripheral(NULL_PERIPHERAL);                 // which is there to let it go
    EXPECT_TRUE(TryExport(NoFault).isDone || mFormat == 9); // COLLADA has no empty meshes
    mScene->SetPeripheral(nullptr);
}

TEST_P(NativeFaults, AFullDiskLeavesTheMediaOfTheLastImport)
{
    AddMedia(1000);
    Export(mScene);
    const KDescription whole = Describe(*Import());
    const KFiles files = GetFiles();
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    // Each of the two media has 1000 bytes, so 999 is one too few for either, and 0 fails at the
    // first byte.
    for (size_t room : {0, 999}) {
        const KResult result = TryImport(scene, [&] { return KFullDisk(room); });
        // The earlier import has already put the media in place, so a full disk is no reason to
        // fail, to warn or to harm those files.
        EXPECT_TRUE(result.isDone);
        EXPECT_EQ(result.text, "");
        EXPECT_EQ(FindChangedFiles(files), "");
        EXPECT_EQ(FindSurprises(whole, Describe(*scene)), "");
    }
}

TEST_P(Faults, AFileThatCannotTakeThePlaceOfTheOldOneIsRemoved)
{
    struct KListener : knyxevents::KNyxListener
    {
        // Puts a folder that isn't empty at the path of the new file once the export has begun. A
        // file can't be renamed over a folder, so the export fails at its last step.
        void OnExport(const KNyxEventPreExport*) { fs::create_directories(path + "/in the way"); }
        std::string path;
    } listener;
    listener.path = mPath;
    listener.Bind(*mScene, &KListener::OnExport);
    KFiles files = GetFiles();
    const std::string name = fs::path(mPath).filename();
    // The listener's two folders are expected; whatever else is found is a leftover of the export.
    files[name] = files[name + "/in the way"] = "/";
    const KResult result = TryExport(NoFault);
    EXPECT_TRUE(!result.isDone && result.error >= 0);
    EXPECT_EQ(FindChangedFiles(files), "");
}

TEST_P(Faults, MissingRightsChangeNothing)
{
    using enum fs::perms;
    // Root may write regardless of permissions, so the rights would mean nothing if the attempts
    // ran as root.
    const auto asUser = [] { return KOrdinaryUser(); };
    const fs::perms readable = all & ~(owner_write | group_write | others_write);
    AddMedia(10);
    Export(mScene);
    // The user of the attempts may not be the owner of the folder, yet has to be able to write
    // temporary files there. Otherwise the exports would fail for a reason that isn't tested.
    fs::permissions(mFolder / "temporary", all);
    // The folder around may be closed to others.
    fs::permissions(fs::path(mFolder / ".").parent_path().parent_path(), fs::perms::others_exec,
                    fs::perm_options::add);
    if (fs::exists(mFolder / "scene.mtl"))
        fs::permissions(mFolder / "scene.mtl", all);
    const KFiles files = GetFiles();
    const auto setRights = [&](fs::perms ofFolder, fs::perms ofFile) {
        fs::permissions(mFolder / "", ofFolder);
        fs::permissions(mPath, ofFile);
    };

    // In the second case the folder would allow a new file to replace the old one, as a rename
    // needs no right to the file itself; the export has to respect the file's own protection. In
    // the third, the sticky bit lets only the owner or root replace a file, so the trouble shows
    // up only when the new file is complete.
    const std::tuple<fs::perms, fs::perms, int, const char*> cases[] = {
        {readable, all, KNyxIO::eFileNotCreated, ""},
        {all, readable, KNyxIO::eFileNotCreated, ""},
        {all | sticky_bit, all, KNyxIO::eOutOfDiskSpace, "The old file can't be replaced"}};
    for (auto [ofFolder, ofFile, error, text] : cases) {
        if (ofFolder == (all | sticky_bit) && geteuid() != 0)
            continue; // only root can give others such a folder
        setRights(ofFolder, ofFile);
        const KResult result = TryExport(asUser);
        EXPECT_TRUE(!result.isDone && result.error == error && result.text.starts_with(text)) << result.text;
        EXPECT_EQ(FindChangedFiles(files), "");
    }

    KNyxScene* scene = KNyxScene::Create(mManager, "");
    setRights(all, none);
    KResult result = TryImport(scene, asUser);
    EXPECT_TRUE(!result.isDone && result.error == KNyxIO::eFileNotOpened) << result.text;

    // What can be read is, and its media find another place.
    setRights(readable, readable);
    result = TryImport(scene, asUser);
    const KFiles filesAfterFirst = GetFiles();
    // A second import must not pile up further copies of the media in their other place.
    TryImport(KNyxScene::Create(mManager, ""), asUser);
    EXPECT_EQ(FindChangedFiles(filesAfterFirst), "");
    // The rights come back before the assertion, since a failed one leaves the test at once and
    // the folder would stay closed. The export at the end needs them as well.
    setRights(all, all);
    ASSERT_TRUE(result.isDone) << result.text;
    if (IsVersion5() || !IsNative()) // these have no videos of their own
        return;
    KString notes;
    const KNyxVideo* video = scene->GetSrcObject<KNyxVideo>();
    EXPECT_TRUE(mManager->GetXRefManager().GetResolvedUrl(
        IsVersion6() ? KNyxProperty(video->Path) : video->FindProperty("notes"), 0, notes));
    EXPECT_TRUE((IsVersion6() && IsText()) || notes.View().starts_with(mFolder / "temporary")) << notes;

    // A video that can't be read, and that no old file holds, is missed in the forms that hold videos in
    // their records.
    fs::remove(mPath);
    fs::permissions(mFolder / "film.mov", none);
    result = TryExport(asUser);
    EXPECT_TRUE(result.isDone && (IsText() || result.error == KNyxIO::eEmbeddedOutOfSpace));
}

namespace
{

constexpr size_t kLarge = 16 << 10;

/// A COLLADA file tells when it was written.
std::string WithoutDates(std::string text)
{
    // Cuts from "<created>" up to "</modified>", which itself stays, so both times go at once.
    // Texts of other formats have no such tag and are returned as they are.
    if (const size_t begin = text.find("<created>"); begin != text.npos)
        text.erase(begin, text.find("</modified>") - begin);
    return text;
}

/// Memory that never runs out, and tells in the end how often it was asked for.
struct KCounted : KMemoryShortage
{
    KCounted(size_t sizeToCount, long& count) : KMemoryShortage(kNever, sizeToCount, kLarge), count(count) {}
    // The count is final only when the attempt is over, so it is handed over here. TryExport and
    // TryImport destroy the fault before they return, and their callers can then read the
    // variable.
    ~KCounted() { count = GetRequestCount(); }
    long& count;
};

} // namespace

void Faults::ExportWithoutMemory(size_t sizeToCount, long tries)
{
    long requestCount = 0;
    // A run that can't fail counts the requests, from which the sample is drawn. It has to use the
    // same sizeToCount as the later runs, or the numbers would mean other requests.
    ASSERT_TRUE(TryExport([&] { return KCounted(sizeToCount, requestCount); }).isDone);
    const std::string whole = WithoutDates(ReadFile(mPath));
    const KDescription written = Describe(*mScene);
    KNyxScene* scene = Import();
    const KDescription read = Describe(*scene);
    // Counted while the scene that was read exists. Every later comparison is made with exactly
    // one such scene alive, which is why a new one is imported only after the old one is
    // destroyed.
    const KDescription objectCount = CountObjects();
    int failures = 0;
    for (long request : Sample(requestCount, tries)) {
        SCOPED_TRACE("export, request " + std::to_string(request));
        const KFiles files = GetFiles();
        const KResult result = TryExport([&] { return KMemoryShortage(request, sizeToCount, kLarge); });
        ASSERT_EQ(FindSurprises(objectCount, CountObjects()), "");
        ASSERT_EQ(FindSurprises(written, Describe(*mScene)), "");
        if (result.isDone) { // so near to its end that the reserve was enough
            // Native files may differ in ids and times from one export to the next, so they are
            // compared only by what they give when read.
            ASSERT_TRUE(IsNative() || WithoutDates(ReadFile(mPath)) == whole);
            scene->Destroy();
            scene = Import();
            ASSERT_EQ(FindSurprises(read, Describe(*scene)), "");
        } else {
            ++failures;
            ASSERT_TRUE(result.IsOutOfMemory()) << result.text;
            ASSERT_EQ(FindChangedFiles(files), "");
        }
    }
    // Without a single failure the fault would never have struck, and the loop would have proved
    // nothing.
    EXPECT_GT(failures, 0);
}

void Faults::ImportWithoutMemory(size_t sizeToCount, long tries)
{
    long requestCount = 0;
    KNyxNode* former = nullptr; // to which other formats than the native one add theirs
    // Each attempt needs a fresh scene, because a failed import may leave part of its objects in
    // it. The captured pointer follows along, so former is always the node of the latest scene.
    auto makeScene = [&] {
        KNyxScene* made = KNyxScene::Create(mManager, "");
        former = IsNative() ? nullptr : KNyxNode::Create(made, "former");
        made->GetRootNode()->AddChild(former);
        return made;
    };
    KNyxScene* scene = makeScene();
    ASSERT_TRUE(TryImport(scene, [&] { return KCounted(sizeToCount, requestCount); }).isDone);
    const KDescription read = Describe(*scene);
    scene->Destroy();
    // Taken after the scene is destroyed, so each later attempt has to return to this state once
    // its own scene is gone.
    const KDescription objectCount = CountObjects();
    int failures = 0;
    const KFiles files = GetFiles();
    for (long request : Sample(requestCount, tries)) {
        SCOPED_TRACE("import, request " + std::to_string(request));
        scene = makeScene();
        testing::internal::CaptureStderr();
        const KResult result =
            TryImport(scene, [&] { return KMemoryShortage(request, sizeToCount, kLarge); });
        // A failed import has to report through its result alone; anything printed counts as an
        // error here.
        ASSERT_EQ(testing::internal::GetCapturedStderr(), "");
        const KDescription description = Describe(*scene); // all of it can be walked through
        failures += !result.isDone;
        ASSERT_TRUE(result.isDone ? FindDifferences(read, description).empty() : result.IsOutOfMemory())
            << result.text;
        // What the scene held before stays its first child, whether the import succeeded or gave
        // up halfway.
        ASSERT_TRUE(IsNative() || scene->GetRootNode()->GetChild(0) == former);
        scene->Destroy();
        ASSERT_EQ(FindSurprises(objectCount, CountObjects()), "");
        ASSERT_EQ(FindChangedFiles(files), "");
    }
    EXPECT_GT(failures, 0);
}

TEST_P(Faults, MemoryMayRunOutAtAnyRequest)
{
    mScene = MakeWholeScene(*mManager, mFolder / ".");
    ExportWithoutMemory(0, IsNative() ? 6 : 12);
    // Reads the file that the exports left at mPath. It is whole, since a failed export keeps the
    // old file and a successful one was checked.
    ImportWithoutMemory(0, 6);
    if (const char* sample = kFormats.at(mFormat).sample) {
        std::ofstream(mPath, std::ios::binary) << ReadFile(sample);
        ImportWithoutMemory(0, 40);
    }
}

TEST_P(ForeignFaults, MemoryMayBeTooLittleForAnyLargeRequest)
{
    // Sample takes every request as long as there are no more than this many.
    constexpr long kAll = 1000;
    // Large enough for the lists to pass the limit of 8192 bytes: 2100 triangles have 6300
    // corners, or 25,200 bytes as four-byte numbers.
    AddMesh(2100, 300, "wood.png");
    AddMesh(2, 1, "wood.png"); // a second group shares the lists of an OBJ file
    ExportWithoutMemory(8 << 10, kAll);
    ImportWithoutMemory(8 << 10, kAll);
}

TEST_P(NativeFaults, MemoryMayBeTooLittleForALargeRequest)
{
    // All that grows with the data: media, arrays, texts, keys and, in a larger sample, the count of objects.
    constexpr int kCount = 5000;
    AddMedia(40'000);
    KNyxMesh* mesh = KNyxMesh::Create(mScene, "mesh");
    mesh->InitControlPoints(kCount);
    // Each entry is ~1 = -2, the last corner of a polygon at point 1, so there are 5000 polygons
    // of one corner. As four-byte numbers they take 20,000 bytes, more than the 16,384 of kLarge.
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
    // The 5000 objects are made only when the size of the sample is set by hand; a usual run goes
    // without them.
    for (int i = 0; i < (std::getenv("NYXSDK_FAULT_TRIES") ? kCount : 0); ++i)
        node->ConnectSrcObject(KNyxGenericNode::Create(mScene, KString(i)));
    ExportWithoutMemory(kLarge, 8);
    ImportWithoutMemory(kLarge, 8);
}

void Faults::ExpectNoHarm()
{
    const KWatchdog watchdog;
    KFiles files = GetFiles();
    const KNyxObjectPtr<KNyxScene> scene(KNyxScene::Create(mManager, ""));
    TryImport(scene.get(), NoFault); // it may be refused
    // Only the media folder beside the file may change, even if the import is refused.
    EXPECT_EQ(FindChangedFiles(files, "in/scene.qmd"), "");

    files = GetFiles();
    // The exports below work on mScene, so the scene that was read takes its place for a while.
    // The former one is put back before the local pointer releases the new one.
    KNyxScene* const former = std::exchange(mScene, scene.get());
    Embed(true);
    // One form of each native version, the binary one, and then the four foreign formats.
    for (int format : {-3, 0, 3, 6, 7, 8, 9}) {
        // Two levels down, so that a name with "../" or "../../" still ends up within the test's
        // folder, where the comparison below can find it.
        SetFile(format, "out/deep/scene");
        fs::create_directories(mFolder / "out/deep");
        const KResult result = TryExport(NoFault);
        EXPECT_TRUE(result.isDone) << kFormats.at(format).name << ": " << result.text;
        fs::remove_all(mFolder / "out/deep");
    }
    // Removes the folder only if it is empty. A file that an export put beside "deep" makes this
    // throw, and so fails the test.
    fs::remove(mFolder / "out");
    EXPECT_EQ(FindChangedFiles(files), "");
    mScene = former;
    // Later steps of the tests write or read "in/scene" again, so format and path return to it.
    SetFile(GetParam(), "in/scene");
}

TEST_P(Faults, NoNameOfAPictureLeadsOutOfTheMediaFolder)
{
    const std::string picture = "pictures.png";
    fs::create_directory(mFolder / "in");
    SetFile(mFormat, "in/scene");
    AddMesh(1, 1, "in/" + picture);
    std::ofstream(mFolder / "outer.png") << "of the user";
    // Together with the outer one, this covers "../outer.png" both from the media folder
    // in/scene.qmd and from the folder of the scene.
    std::ofstream(mFolder / "in/outer.png") << "of the user";
    Export(mScene);
    const KFiles written = GetFiles();
    // Of one length, so that binary files stay whole.
    for (const char* name :
         {"../outer.png", "..\\outer.png", "../../on.png", "a/../../../o", "/dev/urandom"}) {
        SCOPED_TRACE(name);
        // Every name starts from the files as first written, so no replacement builds on another.
        // The prefix also takes in companions such as scene.mtl, which may hold the name in place
        // of the main file.
        for (const auto& [file, bytes] : written) {
            if (file.starts_with("in/scene."))
                std::ofstream(mFolder / file, std::ios::binary)
                    << std::regex_replace(bytes, std::regex(picture), name);
        }
        ExpectNoHarm();
    }
}

TEST_P(Faults, NothingWaitsForAPipeOrADevice)
{
    fs::create_directory(mFolder / "in");
    SetFile(mFormat, "in/scene");
    AddMesh(1, 1, "in/wood.png");
    KNyxContainer::Create(mScene, "box")->TemplatePath.Set((mFolder / "in/box.template").c_str());
    // With embedding off, the picture and the template remain separate files that an import or
    // export has to look for.
    Embed(false);
    Export(mScene);
    if (mPath.ends_with(".dae")) {
        // Lets the document type itself refer to the picture's path, so an XML parser that loads
        // it would open the pipe or device. The pattern doesn't match the closing tag, which has a
        // slash behind its bracket.
        const std::string type = "<!DOCTYPE COLLADA SYSTEM 'file://" + mFolder / "in/wood.png" + "'><COLLADA";
        const std::string text = std::regex_replace(ReadFile(mPath), std::regex("<COLLADA"), type);
        std::ofstream(mPath) << text;
    }
    // In the end the file itself, which another may name as a library.
    for (const std::vector<std::string>& names : {std::vector<std::string>{"wood.png", "box.template"},
                                                  {"walk.tak", "scene.mtl"},
                                                  {fs::path(mPath).filename().string()}}) {
        // An empty name stands for a pipe: to open one for reading blocks until somebody writes.
        // The device opens at once but never comes to an end.
        for (const char* device : {"", "/dev/urandom"}) {
            SCOPED_TRACE(names[0] + " " + device);
            for (const std::string& name : names) {
                const std::string path = mFolder / ("in/" + name);
                // Neither a link nor a pipe can be made where something exists. Names from earlier
                // rounds stay what they became, so the last round has them all in place.
                fs::remove(path);
                ASSERT_EQ(*device ? symlink(device, path.c_str()) : mkfifo(path.c_str(), 0600), 0);
            }
            ExpectNoHarm();
        }
    }
}

TEST_P(NativeFaults, NoNameOfATemplateLeadsOutOfTheMediaFolder)
{
    fs::create_directories(mFolder / "in/scene.qmd");
    fs::create_directories(mFolder / "user/a");
    // The target is relative to the link's own folder, so templates leads to the user folder of
    // the test. GetFiles doesn't follow it and lists those files under "user/", where a change
    // isn't excused as one of the media folder.
    fs::create_directory_symlink("../../user", mFolder / "in/scene.qmd/templates");
    std::ofstream(mFolder / "user/a/b.template") << "of the user";
    std::ofstream(mFolder / "box.template") << "template";
    std::string fromRoot = mFolder / "user/a.b";
    std::ranges::replace(fromRoot, '/', '\\');
    // Absolute paths with both kinds of slashes, a name that matches the user's a/b.template, and
    // one for which no file exists yet.
    for (const std::string& name :
         {fromRoot, mFolder / "user/a.b", std::string("a.b"), std::string("new.b")}) {
        KNyxContainer* container = KNyxContainer::Create(mScene, name.c_str());
        container->TemplateName.Set(name.c_str());
        container->TemplatePath.Set((mFolder / "box.template").c_str());
    }
    SetFile(mFormat, "in/scene");
    Export(mScene);
    ExpectNoHarm();

    // A media folder that is a link gets new files, and keeps those that it has.
    fs::remove_all(mFolder / "in/scene.qmd");
    // Seen from "in", the link leads to the test's own folder, so in/scene.qmd/templates is now
    // the folder that was called user. Removing the old media folder took away only the link to
    // it, not its files.
    fs::create_directory_symlink("..", mFolder / "in/scene.qmd");
    fs::rename(mFolder / "user", mFolder / "templates");
    Import();
    // The import may add files there, but the one that existed has to keep its contents.
    EXPECT_EQ(ReadFile(mFolder / "templates/a/b.template"), "of the user");
}
