/*
 * Drives importers and exporters through the library's formats and the host format, and checks
 * results, error numbers, texts and what is left in the document. The usual path is to choose a
 * format, initialize with a name or a stream, and then import or export. Many tests use one
 * importer or exporter for several files, so that an error or option that outlives its file shows
 * up. Two listeners act from inside an import or export, where the object at work must refuse a
 * second file or may even lose its manager.
 */
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/fileio/streams/memory_file.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/io/host_format.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

namespace
{

class ImportExport : public ManagerTest
{
protected:
    // These follow from the order of registration: the library has readers 0 to 4 and writers 0 to
    // 9, so the host's two readers become 5 and 6 and its first writer 10. kBinary and kText are
    // numbers of writers.
    static constexpr int kHost = 5, kHostNative = 6, kHostWriter = 10, kBinary = 3, kText = 4;

    ImportExport()
    {
        // The second registration overwrites both values; the tests use the constants instead.
        int id, count;
        KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
        registry.RegisterReader(host_format::CreateReader, host_format::GetInfo, id, count);
        registry.RegisterWriter(host_format::CreateWriter, host_format::GetInfo, id, count);
    }
    // Each call replaces the same file. The temporary stream closes at the end of its statement,
    // so the text is on disk before the path is returned.
    KString Store(const char* text)
    {
        std::ofstream(mFolder / "file.nyx") << text;
        return (mFolder / "file.nyx").c_str();
    }
    static KString GetMessage(const KNyxIO* io)
    {
        KString message;
        io->GetMessage(message);
        return message;
    }

    KTemporaryFolder mFolder;
    // Members are made before the constructor's body registers the host formats, so the importer
    // and the exporter have to find formats that are added after them.
    KNyxImporter* mImporter = KNyxImporter::Create(mManager, "");
    KNyxExporter* mExporter = KNyxExporter::Create(mManager, "");
    KNyxDocument* mDocument = KNyxDocument::Create(mManager, "");
};

} // namespace

// One importer goes through all rows, so each error must replace the one before. Import() after a
// failed Initialize() must fail too.
TEST_F(ImportExport, SaysWhyAFileDoesNotOpen)
{
    const struct
    {
        int format;
        const char* content; // null for no file
        int error;
        const char* text;
    } cases[] = {
        {0, nullptr, 6, "Uninitialized filename, use method Initialize(char* pFilename) first"},
        {0, "", 0, "Corrupted or invalid file."},
        {0, "no scene", 0, "Corrupted or invalid file."},
        {0, "; NYX 8.1.0 project file\n", 1, "NYX File version 8 is not supported in this product"},
        {77, "no such format", 0, "Corrupted or invalid file."},
        {kHost, "cannot open", 3, "File not opened"},
        {kHostNative, "too new", 1, "NYX File version 9 is not supported in this product"},
    };
    // The two version texts have different sources: the 8 stands in the header of the file, the 9
    // comes from the reader's GetVersion().
    for (const auto& row : cases) {
        mImporter->SetFileFormat(row.format);
        // Null content becomes an empty name, while "" becomes an empty file; the two give
        // different errors.
        EXPECT_FALSE(mImporter->Initialize(row.content ? Store(row.content) : KString()));
        EXPECT_EQ(mImporter->GetLastErrorID(), row.error) << row.text;
        EXPECT_STREQ(mImporter->GetLastErrorString(), row.text);
        EXPECT_FALSE(mImporter->Import(mDocument));
    }
    mImporter->SetFileFormat(0);
    const KString text = "; NYX 8.1.0 project file\n";
    // The importer takes the stream over even if it refuses it, so the test does not delete it.
    auto* stream = new KMemoryFile;
    stream->Open(const_cast<char*>(text.Buffer()), text.GetLen(), false);
    EXPECT_FALSE(mImporter->Initialize(stream));
    EXPECT_EQ(mImporter->GetLastErrorID(), KNyxImporter::eVersionNotSupportedYet);
    mImporter->SetFileFormat(kHost);
    EXPECT_TRUE(mImporter->Initialize(Store("House")));
    // A file that opens clears the error of the stream before it.
    EXPECT_EQ(mImporter->GetLastErrorID(), KNyxImporter::eNoError);
}

// Follows one document through the native host entry, with takes, title and media folder, then
// through the entry without options, and last through reads that fail.
TEST_F(ImportExport, ReadsADocument)
{
    mImporter->SetFileFormat(kHostNative);
    ASSERT_TRUE(mImporter->Initialize(Store("House")));
    int version[3];
    mImporter->GetFileVersion(version[0], version[1], version[2]);
    // This is not the 3.2.1 that the reader itself reports.
    EXPECT_TRUE(version[0] == 5 && version[1] == 0 && version[2] == 0);
    KString camera, mode;
    double width, height;
    EXPECT_TRUE(mImporter->GetDefaultRenderResolution(camera, mode, width, height));
    EXPECT_TRUE(camera == "camera" && width == 640);
    EXPECT_EQ(mImporter->GetTakeCount(), 1);
    // With one take the valid index is 0; one past it gives null and no failure.
    EXPECT_EQ(mImporter->GetTakeInfo(1), nullptr);
    EXPECT_EQ(mImporter->GetSceneInfo()->mTitle, "Title");

    struct KResolver : KNyxImporter::IPathResolver
    {
        // The separator makes a second call visible: "media;" means that exactly one folder was
        // added.
        void AddSearchPath(const KString& folder) override { mFolders += folder + ";"; }
        KString mFolders;
    } resolver;
    mImporter->GetTakeInfo(0)->mName = "Walk"; // as a host may
    // In the first pass no options are given, so the importer uses its own, whose take was renamed
    // to "Walk". In the second, GetImportOptions() makes new ones and the reader reports "Run"
    // again.
    for (const char* take : {"Walk", "Run"}) {
        // New options bring the takes of the file back.
        KNyxStreamOptions* options = KString("Run") == take ? mImporter->GetImportOptions() : nullptr;
        // The resolver goes along in the first pass alone, so its text is still "media;" after the
        // second.
        ASSERT_TRUE(mImporter->Import(mDocument, options, options ? nullptr : &resolver));
        EXPECT_STREQ(resolver.mFolders, "media;");
        EXPECT_STREQ(mDocument->GetName(), "House");
        EXPECT_EQ(GetMessage(mImporter), take);
        // The reader left this property on the document. The importer takes it off and passes its
        // value on as a search path and as the project's "QMDPath".
        EXPECT_FALSE(mDocument->FindProperty("nyx_qmd").IsValid());
        EXPECT_STREQ(mManager->GetXRefManager().GetXRefProjectUrl("QMDPath"), "media");
        EXPECT_EQ(mDocument->GetDocumentInfo()->mTitle, "Title");
        EXPECT_EQ(mDocument->GetDocumentInfo()->DocumentUrl.Get().ConvertToFileName(),
                  mImporter->GetFileName());
    }

    // Formats without options need none.
    mImporter->SetFileFormat(kHost);
    ASSERT_TRUE(mImporter->Initialize(Store("Tree")));
    EXPECT_EQ(mImporter->GetTakeCount(), 0);
    EXPECT_TRUE(mImporter->Import(mDocument));
    EXPECT_EQ(GetMessage(mImporter), "no takes");

    // The importer translates the reader's numbers: 5 arrives as 9. A failure without an error and
    // one with an unknown number both arrive as 7 and differ in their text.
    for (auto [content, error, text] :
         {std::tuple("error 5", 9, "File is password protected and the provided password is wrong."),
          {"error 0", 7, "File is corrupted"},
          {"error -1", 7, "Unidentified error"}}) {
        ASSERT_TRUE(mImporter->Initialize(Store(content)));
        EXPECT_FALSE(mImporter->Import(mDocument));
        EXPECT_EQ(mImporter->GetLastErrorID(), error);
        EXPECT_STREQ(mImporter->GetLastErrorString(), text);
        // The property has to go after a failed read too, or it would stay in the host's document.
        EXPECT_FALSE(mDocument->FindProperty("nyx_qmd").IsValid());
    }
    // The pointer has a type so that the call picks the overload for a KNyx. A null one gives
    // error 4 with options and 10 without them.
    KNyx* none = nullptr;
    EXPECT_FALSE(mImporter->Import(mDocument, KNyxStreamOptions::Create(mManager, ""), none));
    EXPECT_EQ(mImporter->GetLastErrorID(), 4);
    EXPECT_FALSE(mImporter->Import(mDocument, nullptr, none));
    EXPECT_EQ(mImporter->GetLastErrorID(), 10);
}

// The host's reader opens files by name, so the importer has to copy a stream in memory to a
// temporary file first.
TEST_F(ImportExport, ReadsAStreamThroughAFileThatGoesAgain)
{
    // That is 1,048,576 characters without a line end, so the reader's getline() takes them as one
    // name and a lost block would show.
    std::string text(1 << 20, 'x'); // several blocks
    auto* stream = new KMemoryFile;
    stream->Open(text.data(), text.size(), false);
    // The stream does not stand at its start, yet the whole text must arrive, so copying may not
    // begin at the current position.
    stream->Seek(eSeekBegin, 5);
    mImporter->SetFileFormat(kHost);
    ASSERT_TRUE(mImporter->Initialize(stream));
    // The caller gets back the stream that it gave, not the temporary file.
    EXPECT_EQ(mImporter->GetFile(), stream);
    EXPECT_TRUE(mImporter->Import(mDocument));
    EXPECT_EQ(mDocument->GetName(), text);
    const std::string file = host_format::Reader::sLastFile;
    // The copy ends with the extension of the chosen entry, as a reader may go by it.
    EXPECT_TRUE(file.ends_with(".hst") && file.find("knyxreader") != file.npos) << file;
    EXPECT_TRUE(FileExist(file.c_str()));
    // The temporary file lives as long as the importer: it is still there after Import() and goes
    // with Destroy().
    mImporter->Destroy();
    EXPECT_FALSE(FileExist(file.c_str()));

    // A stream on a file is read there.
    mImporter = KNyxImporter::Create(mManager, "");
    mImporter->SetFileFormat(kHost);
    auto* disk = new KFile;
    ASSERT_TRUE(disk->Open(Store("House"), "rb"));
    ASSERT_TRUE(mImporter->Initialize(disk));
    // The reader got the path of the file itself, so no copy was made.
    EXPECT_EQ(host_format::Reader::sLastFile, mFolder / "file.nyx");
}

// Writes a triangle with each writer of the library and reads it back by name and by stream, twice
// each, without a new Initialize() in between.
TEST_F(ImportExport, ReadsAFileOfAnyFormatTwice)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxMesh* mesh = KNyxMesh::Create(scene, "mesh");
    mesh->InitControlPoints(3);
    mesh->SetControlPointAt({1, 0, 0}, 1);
    mesh->SetControlPointAt({0, 1, 0}, 2);
    mesh->BeginPolygon();
    for (int i : {0, 1, 2})
        mesh->AddPolygon(i);
    mesh->EndPolygon();
    KNyxNode* node = KNyxNode::Create(scene, "node");
    node->AddNodeAttribute(mesh);
    scene->GetRootNode()->AddChild(node);

    const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
    // Stops before kHostWriter, as the host's format holds a name and no nodes.
    for (int format = 0; format < kHostWriter; ++format) {
        const KString extension = registry.GetWriterFormatExtension(format);
        const KString name = KString((mFolder / "twice.").c_str()) + extension;
        SCOPED_TRACE(registry.GetWriterFormatDescription(format));
        mExporter->SetFileFormat(format);
        ASSERT_TRUE(mExporter->Initialize(name) && mExporter->Export(scene));
        // Readers and writers are numbered apart, so the extension links them: writer 4 writes a
        // .nyx file, which reader 0 reads.
        mImporter->SetFileFormat(registry.FindReaderIDByExtension(extension));
        for (bool isStream : {false, true}) {
            auto* stream = isStream ? new KFile : nullptr;
            ASSERT_TRUE(stream ? stream->Open(name, "rb") && mImporter->Initialize(stream)
                               : mImporter->Initialize(name));
            int counts[2] = {};
            // The second pass finds the file already read to its end, so the importer has to start
            // over by itself.
            for (int& count : counts) {
                KNyxScene* read = KNyxScene::Create(mManager, "");
                EXPECT_TRUE(mImporter->Import(read)) << mImporter->GetLastErrorString();
                count = read->GetRootNode()->GetChildCount(true);
            }
            // Without this check two empty scenes would pass as equal.
            EXPECT_GT(counts[0], 0);
            EXPECT_EQ(counts[0], counts[1]);
        }
    }
}

TEST_F(ImportExport, GivesAHostsReaderItsOptions)
{
    // Names the document after the options that arrive, so the test sees whether the reader's or
    // the caller's were used.
    struct Reader : host_format::Reader
    {
        using host_format::Reader::Reader;
        KNyxStreamOptions* GetReadOptions(bool) override
        {
            return KNyxStreamOptions::Create(&mManager, "own");
        }
        bool Read(KNyxDocument* document, KNyxStreamOptions* options) override
        {
            document->SetName(options ? options->GetName() : "none");
            return true;
        }
    };
    const auto create = [](KNyxSdkManager& manager, KNyxImporter&, int subId, int id) -> KNyxReader* {
        return new Reader(manager, subId, id);
    };
    int id, count;
    mManager->GetIOPluginRegistry()->RegisterReader(create, host_format::GetInfo, id, count);
    // The fixture has registered the same extensions before, so the number picks this reader.
    mImporter->SetFileFormat(id);
    ASSERT_TRUE(mImporter->Initialize(Store("House")));
    KNyxStreamOptions* given = KNyxStreamOptions::Create(mManager, "given");
    // Counted after "given" exists, so that it is part of both counts.
    const int before = CountObjects(*mManager);
    for (auto [options, name] : {std::pair((KNyxStreamOptions*)nullptr, "own"), {given, "given"}}) {
        EXPECT_TRUE(mImporter->Import(mDocument, options));
        EXPECT_STREQ(mDocument->GetName(), name);
    }
    // Options that an import left behind would raise the count, and destroying those of the caller
    // would lower it.
    EXPECT_EQ(CountObjects(*mManager), before);
}

// The name of the document is both the content of the file and the order for the writer to fail,
// so each row sets one outcome.
TEST_F(ImportExport, WritesADocument)
{
    mExporter->SetFileFormat(kHostWriter);
    // The format has to be chosen first, as "HOST1" is a version of that writer.
    EXPECT_TRUE(mExporter->SetFileExportVersion("HOST1"));
    mExporter->SetResamplingRate(24);
    const struct
    {
        const char *name, *content;
        bool isWritten;
        // This is the exporter's number, not the writer's: "error 3" arrives as 5. Success gives
        // -1 and an empty text, also right after a row that failed.
        int error;
        const char* text;
    } cases[] = {
        {"good", "House", true, -1, ""},
        {"media", "error 8", true, 11, "Out of memory resources for embedding textures"},
        {"full", "error 3", false, 5, "Out of disk space"},
        {"library", "error 6", false, 5, "Unsupported Document Type"},
        {"memory", "no memory", false, KNyxIO::eUnidentifiedError, "Out of memory"},
        {"no/folder", "House", false, 4, "File not created"},
        {"better", "House", true, -1, ""},
        {"", "House", false, 4, "Uninitialized filename, use method Initialize(char* pFilename) first"},
    };
    // The document keeps the path of its last successful export: "media" stays through the four
    // failures, until "better" replaces it.
    KString lastWritten;
    for (const auto& row : cases) {
        // Joining the folder with "" would still give a path, so the last row needs a name that is
        // really empty.
        const KString name = *row.name ? KString((mFolder / row.name).c_str()) : KString();
        // The result is not checked, because some rows fail here already; Export() must then fail
        // and give the reason.
        mExporter->Initialize(name);
        mDocument->SetName(row.content);
        EXPECT_EQ(mExporter->Export(mDocument), row.isWritten) << row.name;
        EXPECT_EQ(mExporter->GetLastErrorID(), row.error) << row.name;
        EXPECT_STREQ(mExporter->GetLastErrorString(), row.text);
        if (row.isWritten) {
            lastWritten = name;
            std::string content;
            std::getline(std::ifstream(name.Buffer()), content);
            EXPECT_EQ(content, row.content);
            EXPECT_EQ(GetMessage(mExporter), "HOST1 24.000000");
        }
        EXPECT_EQ(mDocument->GetDocumentInfo()->SrcDocumentUrl.Get().ConvertToFileName(), lastWritten);
    }
    mExporter->Initialize((mFolder / "null").c_str());
    EXPECT_FALSE(mExporter->Export(nullptr));
    KNyx* none = nullptr;
    EXPECT_FALSE(mExporter->Export(mDocument, KNyxStreamOptions::Create(mManager, ""), none));
    EXPECT_EQ(mExporter->GetLastErrorID(), 4);

    // An empty camera name is accepted, but a width of 0 is not, so 640 stays.
    mExporter->SetDefaultRenderResolution("", "mode", 640, 480);
    mExporter->SetDefaultRenderResolution("camera", "mode", 0, 480);
    EXPECT_EQ(mExporter->GetFileHeaderInfo()->mDefaultRenderResolution.mResolutionW, 640);
    EXPECT_STREQ(mExporter->GetCurrentWritableVersions()[0], "HOST1");
}

namespace
{

/// Saves a backup, and adds it to a scene that is read. The exporter and the importer at work refuse that.
struct Backup : knyxevents::KNyxListener
{
    // Takes the work as a function so that one body serves both: it is tried on the object at
    // work, where it must fail, and then on a new one, where it must succeed.
    template <class IO, class Work>
    void Do(IO& atWork, Work work)
    {
        // Set before the work begins: the new object handles the same document, which sends the
        // event again, and without the flag this would never end.
        if (std::exchange(isDone, true))
            return;
        EXPECT_FALSE(atWork.Initialize(path));
        EXPECT_FALSE(work(atWork));
        EXPECT_STREQ(atWork.GetLastErrorString(), "It is at work on another file: make a new one");
        const KNyxObjectPtr<IO> own(IO::Create(atWork.GetNyxSdkManager(), ""));
        own->SetFileFormat(format);
        EXPECT_TRUE(own->Initialize(path) && work(*own)) << own->GetLastErrorString();
    }
    void OnExport(const KNyxEventPostExport* event)
    {
        Do(*exporter, [&](KNyxExporter& io) { return io.Export(event->mDocument); });
    }
    void OnImport(const KNyxEventPostImport* event)
    {
        EXPECT_EQ(importer->GetTakeCount(), 0) << "it may be asked";
        EXPECT_FALSE(importer->Initialize(new KFile)); // which goes all the same
        Do(*importer, [&](KNyxImporter& io) { return io.Import(event->mDocument); });
    }

    // Tests fill these by position, after a {} for the base, so the order of the fields matters.
    KNyxImporter* importer;
    KNyxExporter* exporter;
    // The number of a writer during the export and of a reader during the import; the test changes
    // it in between.
    int format;
    KString path;
    bool isDone = false;
};

} // namespace

TEST_F(ImportExport, RefusesAnotherFileWhileItIsAtWork)
{
    const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
    const KString path = (mFolder / "file.nyx").c_str(), backup = (mFolder / "backup.dae").c_str();
    Backup listener{{}, mImporter, mExporter, registry.FindWriterIDByExtension("dae"), backup};
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KNyxNode::Create(scene->GetRootNode(), "chair");
    listener.Bind(*scene, &Backup::OnExport);
    mExporter->SetFileFormat(kBinary);
    // The backup is made during this export, while the scene holds just the chair.
    ASSERT_TRUE(mExporter->Initialize(path) && mExporter->Export(scene));
    KNyxNode::Create(scene->GetRootNode(), "table");
    // Runs without a new Initialize(), so the refused one in the listener must not have changed
    // the path. isDone is still true, so the backup stays as it was.
    ASSERT_TRUE(mExporter->Export(scene)); // to the same file again

    listener.format = registry.FindReaderIDByExtension("dae");
    // Lets the listener work once more, now during the import.
    listener.isDone = false;
    KNyxScene* read = KNyxScene::Create(mManager, "");
    listener.Bind(*read, &Backup::OnImport);
    ASSERT_TRUE(mImporter->Initialize(path) && mImporter->Import(read));
    // The file brings the chair and the table, and the backup that is read into the same scene
    // adds its one chair: 2 + 1 = 3.
    EXPECT_EQ(read->GetRootNode()->GetChildCount(), 3);
    // The backup was read into this scene as well, but the outer file remains its source.
    EXPECT_EQ(read->GetDocumentInfo()->SrcDocumentUrl.Get().ConvertToFileName(), path);
}

namespace
{

/// Ends what it makes, the instances of a node, and all managers.
struct Leaver : knyxevents::KNyxListener
{
    void OnImport(const KNyxEventPostImport*)
    {
        // Fetched now, because the original is destroyed before the manager is needed.
        KNyxSdkManager* manager = original->GetNyxSdkManager();
        const int count = CountObjects(*manager);
        KNyxNode::Create(KNyxScene::Create(manager, ""), "")->GetScene()->Destroy(true);
        EXPECT_EQ(CountObjects(*manager), count) << "memory that it takes for a while is not kept";
        // Index 0 is right both times: an instance that is destroyed leaves the list and the next
        // moves up, so of three the last remains.
        for (int i = 0; i < 2; ++i)
            original->GetReferencedBy(0)->Destroy();
        EXPECT_EQ(original->GetReferencedBy(0), last);
        EXPECT_EQ(original->GetReferencedByCount(), 1);
        original->Destroy();
        // The last instance outlives its original and must not go on pointing to it.
        EXPECT_FALSE(last->IsAReferenceTo());
        manager->Destroy();
        // A manager made and ended in the middle of the import must not become the default that
        // stays.
        KNyxSdkManager::Create()->Destroy();
    }

    KNyxNode *original, *last;
};

} // namespace

TEST_F(ImportExport, LetsThoseWhoHearOfItEndAll)
{
    KNyxNode* original = KNyxNode::Create(mManager, "chair");
    KNyxNode* instances[3];
    // Each clone refers to the original, which is how the listener finds them.
    for (KNyxNode*& instance : instances)
        instance = original->TypedClone();
    Leaver listener{{}, original, instances[2]};
    listener.Bind(*mDocument, &Leaver::OnImport);
    mExporter->SetFileFormat(kBinary);
    const KString path = (mFolder / "file.nyx").c_str();
    ASSERT_TRUE(mExporter->Initialize(path) && mExporter->Export(mDocument));
    ASSERT_TRUE(mImporter->Initialize(path));
    // The result is not checked, as the manager is gone when this returns. What counts is that it
    // returns at all.
    mImporter->Import(mDocument);
    EXPECT_EQ(KNyxSdkManager::GetDefaultKNyxManager(), nullptr);
    // The old pointer is no longer valid, so the fixture gets a new manager to end with.
    mManager = KNyxSdkManager::Create();
}

// The format is set after Initialize() here, so the exporter may not settle on a writer before
// Export().
TEST_F(ImportExport, WritesTheFormatThatWasChosenLast)
{
    mExporter->Initialize((mFolder / "file.nyx").c_str());
    mExporter->SetFileFormat(77);
    EXPECT_FALSE(mExporter->Export(mDocument));
    EXPECT_EQ(mExporter->GetLastErrorID(), KNyxExporter::eFileNotCreated);
    EXPECT_STREQ(mExporter->GetLastErrorString(),
                 "There is no writer for file format 77: choose another one with SetFileFormat");

    mExporter->SetFileFormat(kBinary);
    // Made while binary was chosen; handing them over later must not bring that format back.
    KNyxStreamOptions* options = mExporter->GetExportOptions();
    mExporter->SetFileFormat(kText);
    ASSERT_TRUE(mExporter->Export(mDocument, options));
    // A text file begins with a semicolon, as in "; NYX 8.1.0 project file".
    EXPECT_EQ(std::ifstream(mFolder / "file.nyx").get(), ';');
}

TEST_F(ImportExport, LeavesOutModelsOnlyInTheExportWithMotionOptions)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KNyxNode* node = KNyxNode::Create(scene, "door");
    node->SetNodeAttribute(KNyxMesh::Create(scene, "door"));
    // Gives the mesh points, so that a full export has vertices to write.
    node->GetMesh()->InitControlPoints(3);
    scene->GetRootNode()->AddChild(node);
    mExporter->SetFileFormat(kText);
    mExporter->Initialize((mFolder / "file.nyx").c_str());
    // The motion export comes first, so anything it left switched off in the exporter or the scene
    // would be missing from the second file.
    for (bool isMotion : {true, false}) {
        ASSERT_TRUE(mExporter->Export(scene, isMotion ? KNyxStreamOptionsMotionWriter::Create(mManager, "")
                                                      : nullptr));
        std::string content;
        // The text has no null character, so this reads the whole file and not one line.
        std::getline(std::ifstream(mFolder / "file.nyx"), content, '\0');
        EXPECT_EQ(content.find("Vertices") == content.npos, isMotion);
    }
}

TEST_F(ImportExport, ReadsANativeStreamWhateverItsFileIsCalled)
{
    mDocument->GetDocumentInfo()->mTitle = "Yesterday";
    mExporter->SetFileFormat(kBinary);
    mExporter->Initialize((mFolder / "file.nyx").c_str());
    ASSERT_TRUE(mExporter->Export(mDocument));
    // The new extension names no format and none is set on the importer, so the content has to
    // tell.
    std::filesystem::rename(mFolder / "file.nyx", mFolder / "file.old");

    auto* stream = new KFile;
    stream->Open((mFolder / "file.old").c_str(), "rb");
    ASSERT_TRUE(mImporter->Initialize(stream)) << mImporter->GetLastErrorString();
    EXPECT_EQ(mImporter->GetSceneInfo()->mTitle, "Yesterday");
}

TEST_F(ImportExport, ChecksTheNamesOfNodes)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    // Used directly, without an exporter or importer, since the checks live in their base classes.
    host_format::Writer writer(*mManager, kHostWriter);
    host_format::Reader reader(*mManager, 0, kHost);
    KNyxNode* parent = scene->GetRootNode();
    // Builds a chain and not siblings: the root holds "a b", which holds "leg", and parent ends at
    // "leg".
    for (const char* name : {"a b", "leg"}) {
        KNyxNode* node = KNyxNode::Create(mManager, name);
        parent->AddChild(node);
        parent = node;
    }
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr) << "nothing is selected";
    parent->SetSelected(true);
    EXPECT_EQ(writer.FindRootNode(*scene), parent);
    for (const char* name : {"leg", "leg", "x\ty"})
        scene->GetRootNode()->AddChild(KNyxNode::Create(mManager, name));
    // The selected node now shares its name with two others, so it is no longer found.
    EXPECT_EQ(writer.FindRootNode(*scene), nullptr);

    KString report;
    EXPECT_FALSE(writer.CheckSpaceInNodeNameRecursive(scene->GetRootNode(), report));
    // Each name gets a line of its own with four spaces before it, and a tab counts as a space.
    EXPECT_EQ(report, "\n    a b\n    x\ty");
    report = "";
    EXPECT_FALSE(reader.CheckDuplicateNodeNames(scene->GetRootNode(), report));
    // Three nodes are called "leg", but the name is reported once.
    EXPECT_EQ(report, "\n    leg");
}
