/*
 * Checks how reader and writer formats are numbered, found and extended by a host. A number is a
 * position in the list: new entries go to its end, and a registration that fails gives -1 and a
 * count of 0. The fixture's manager starts each test with the library's own formats, but the
 * import settings are shared between managers, which is why one test registers the same format
 * with two of them.
 */
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "tests/io/host_format.h"
#include "tests/manager/plugin_library.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

using namespace nyxsdk_cm_infra;

using IOPluginRegistry = ManagerTest;

TEST_F(IOPluginRegistry, NumbersTheFormatsOfTheLibrary)
{
    const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
    EXPECT_EQ(registry.GetReaderFormatCount(), 5);
    EXPECT_EQ(registry.GetWriterFormatCount(), 10);
    // Extensions and descriptions are compared without regard to case.
    EXPECT_EQ(registry.FindReaderIDByExtension("NYX"), 0);
    EXPECT_EQ(registry.FindReaderIDByDescription("collada dae (*.DAE)"), 4);
    EXPECT_EQ(registry.FindWriterIDByExtension("nyx"), 0);
    EXPECT_EQ(registry.FindWriterIDByDescription("NYX 7.0 ascii (*.nyx)"), 4);
    EXPECT_EQ(registry.FindWriterIDByExtension("png"), -1);
    EXPECT_EQ(registry.FindWriterIDByExtension(nullptr), -1);
    EXPECT_STREQ(registry.GetWritableVersions(0)[0], "NYX201000");
    EXPECT_STREQ(registry.GetWritableVersions(0)[6], "NYX60_QZ60");
    EXPECT_STREQ(registry.GetWritableVersions(3)[0], "NYX70");
    // The lists end with null: writer 0 has seven versions, writer 3 has one.
    EXPECT_TRUE(!registry.GetWritableVersions(0)[7] && !registry.GetWritableVersions(3)[1]);
    // Number 6 exists but has no versions; -1 and 10 lie just outside the list. The answer is null
    // for all three.
    for (int id : {-1, 6, 10})
        EXPECT_EQ(registry.GetWritableVersions(id), nullptr) << id;
    EXPECT_TRUE(registry.WriterIsNYX(5) && !registry.WriterIsNYX(6) && !registry.ReaderIsNYX(-1));

    const struct
    {
        const char* name;
        bool isKnown;
        int id;
    } names[] = {{"a/b.c.NYX", true, 0},
                 {"a.dxf", true, 1},
                 {"a", false, 77},
                 {"a.b/c", false, -1},
                 {nullptr, false, 77}};
    // The 77 shows whether the number was touched. A name without a dot leaves it alone, while in
    // "a.b/c" the dot of the folder counts and the unknown ending gives -1.
    for (const auto& row : names) {
        int id = 77;
        EXPECT_EQ(registry.DetectFileFormat(row.name, id), row.isKnown);
        EXPECT_EQ(id, row.id);
    }
}

TEST_F(IOPluginRegistry, AddsTheOptionsOfAHostsFormatOnce)
{
    constexpr const char *kQuality = "Import|AdvOptGrp|Quality", *kWeld = "Import|AdvOptGrp|Dxf|WeldVertices";
    const auto addOptions = [](KNyxIOSettings& settings) {
        const int quality = 5;
        settings.AddProperty(settings.GetProperty("Import|AdvOptGrp"), "Quality", DTInteger, "", &quality,
                             eInteger);
    };
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    // A value set by the user, which registering a format must not put back.
    settings.SetBoolProp(kWeld, false);
    KNyxSdkManager* other = KNyxSdkManager::Create();
    // The first manager adds the option with its default of 5, and the loop sets it to 7. The
    // second registers the same format and must find 7, not a fresh 5.
    for (auto [manager, quality] : {std::pair(mManager, 5), {other, 7}}) {
        int id, count;
        manager->GetIOPluginRegistry()->RegisterReader(host_format::CreateReader, host_format::GetInfo, id,
                                                       count, addOptions);
        EXPECT_EQ(settings.GetIntProp(kQuality, 0), quality);
        settings.SetIntProp(kQuality, 7);
        EXPECT_FALSE(settings.GetBoolProp(kWeld, true)) << "the user's own stay";
    }
    other->Destroy();
}

TEST_F(IOPluginRegistry, TakesFormatsOfHosts)
{
    KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
    // Start values that differ from the expected -1 and 0, so the checks prove that both were
    // written.
    int id = 0, count = 7;
    registry.RegisterReader(host_format::CreateReader, nullptr, id, count);
    EXPECT_TRUE(id == -1 && count == 0);
    for (const std::string& library : {std::string(), std::string("no such library"), GetOtherLibrary()}) {
        // The assignments set the values anew in each pass and still hand over the variables
        // themselves.
        registry.RegisterReader(library.c_str(), id = 3, count = 7);
        EXPECT_TRUE(id == -1 && count == 0) << library;
    }

    registry.RegisterReader(host_format::CreateReader, host_format::GetInfo, id, count);
    // The failures above used up no numbers, so the host's two entries directly follow readers 0
    // to 4.
    EXPECT_TRUE(id == 5 && count == 2);
    EXPECT_TRUE(registry.ReaderIsNYX(6) && !registry.ReaderIsNYX(5));
    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    // The caller owns a reader that the registry creates.
    std::unique_ptr<KNyxReader> reader(registry.CreateReader(*mManager, *importer, 6));
    // The reader is told its entry within the plug-in, which is 6 - 5 = 1.
    EXPECT_EQ(static_cast<host_format::Reader&>(*reader).mSubId, 1);
    EXPECT_FALSE(reader->IsGenuine());
    for (int missing : {-1, 99})
        EXPECT_EQ(registry.CreateReader(*mManager, *importer, missing), nullptr);

    registry.RegisterReader(GetTestLibrary().c_str(), id, count);
    EXPECT_TRUE(id == 7 && count == 2);
    reader.reset(registry.CreateReader(*mManager, *importer, 8));
    EXPECT_NE(reader, nullptr);

    // Unlike a missing info function, a missing create function does not stop the registration:
    // the format gets its number and versions, but CreateWriter() gives null.
    registry.RegisterWriter(nullptr, host_format::GetInfo, id, count);
    EXPECT_EQ(id, 10);
    EXPECT_STREQ(registry.GetWritableVersions(10)[0], "HOST1");
    EXPECT_EQ(registry.GetWritableVersions(11), nullptr);
    EXPECT_EQ(registry.CreateWriter(*mManager, *KNyxExporter::Create(mManager, ""), 10), nullptr);

    // Native files tell when a host's writer made them.
    KTemporaryFolder folder;
    // Number 0 belongs to the library and 10 to the host, so the flag in the header must differ
    // between the two files.
    for (int pluginId : {0, 10}) {
        host_format::Writer writer(*mManager, pluginId);
        KNyx file;
        KNyxFileHeaderInfo info;
        ASSERT_TRUE(file.ProjectCreate((folder / "a.nyx").c_str(), &writer, true, false));
        file.ProjectClose();
        // Opening fills the header info, so the file has to be closed and opened again before the
        // flag is read.
        ASSERT_TRUE(file.ProjectOpen((folder / "a.nyx").c_str(), nullptr, false, true, &info));
        EXPECT_EQ(info.mIOPlugin, pluginId == 10);
    }
}
