// Scenes of strangers name files of the machine, which must not leave it with what the scenes are turned
// into.

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

namespace
{

/// Each file holds its own mark.
struct KFile
{
    // The path is relative to the fixture's folder. FindMarks reports the last part of it, so that
    // part must differ from one entry to the next.
    const char* name;
    // Written and searched for as a C string, so a zero byte within it would cut the mark short.
    // No mark may be part of another one either, or one file would count as two.
    const char* content;
};
// clang-format off
constexpr KFile kFiles[] = {
    {"user/id_rsa",        "<KEY>"},
    {"user/customer.nyx",  "<SCENE>"},
    {"user/settings.xml",  "<settings><PASSWORD/></settings>"},
    {"user/photo",         "\x89PNG\r\n<PHOTO>"},
    {"user/targa",         "\1\1\1\1\1\1\1\1\1\1\1\1\1\1\1\1\x8\1<TARGA>"},
    {"user/film.tga.0001", "<FILM>"},
    {"user/warm.cube",     "<TABLE>"},
    {"user/hall.template", "<templates><HALL/></templates>"},
    {"in/notes",           "<NOTES>"},
    {"in/.ssh/id",         "<HIDDEN>"},
    {"project/list.txt",   "<LIST>"},
    {"user/own",           "<OWN>"},
};
// clang-format on

class ForeignFiles : public ManagerTest
{
protected:
    // Lays out the machine on disk before a test begins: files of the user, files beside the scene
    // to come, and a project that the manager is told of.
    ForeignFiles()
    {
        for (const auto& [name, content] : kFiles) {
            fs::create_directories(fs::path(mFolder / name).parent_path());
            // The stream is a temporary that closes at the end of the statement, so the content is
            // on disk before anything reads it.
            std::ofstream(mFolder / name) << content;
        }
        mManager->GetXRefManager().AddXRefProject("Project", (mFolder / "project").c_str());
    }
    // The embedding switch lives in the global settings and would otherwise stay on for tests that
    // run later.
    ~ForeignFiles() override { SetEmbedding(false); }

    static void SetEmbedding(bool isOn)
    {
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", isOn);
    }

    // The name goes into the scene as given, so relative paths stay relative and get their meaning
    // from where the scene file lies.
    static void AddTexture(KNyxScene* scene, const std::string& file)
    {
        KNyxTexture::Create(scene, file.c_str())->SetFileName(file.c_str());
    }

    // The writer is looked up by its description, so the text must match a registered one. A
    // failed export is recorded, and the exporter is still destroyed.
    void Export(KNyxScene* scene, const std::string& path, const char* writer)
    {
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByDescription(writer));
        EXPECT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(scene)) << writer;
        exporter->Destroy();
    }

    // The scene is returned even if reading failed; the failure is recorded in the test and the
    // caller goes on with what is there.
    KNyxScene* Import(const std::string& path)
    {
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        EXPECT_TRUE(importer->Initialize(path.c_str()) && importer->Import(scene));
        importer->Destroy();
        return scene;
    }

    /// The marks of the files that the folder holds by themselves or within others.
    std::string FindMarks(const std::string& folder) const
    {
        // Marks come in the order of kFiles, once each and followed by a space, and the expected
        // strings depend on that. A file within a scene is found only if its bytes were stored
        // unchanged.
        std::string marks;
        for (const auto& [name, content] : kFiles) {
            bool isThere = false;
            // The iterator doesn't descend into linked folders, but a link to a file counts as a
            // regular file and is read through.
            for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
                if (!entry.is_regular_file())
                    continue;
                std::ifstream file(entry.path());
                const std::string bytes(std::istreambuf_iterator<char>(file), {});
                isThere |= bytes.find(content) != bytes.npos;
            }
            if (isThere)
                marks += fs::path(name).filename().string() + " ";
        }
        return marks;
    }

    KTemporaryFolder mFolder;
};

} // namespace

TEST_F(ForeignFiles, OnlyMediaGoAlong)
{
    // Without embedding, the stranger's scene carries mere paths, so whatever turns up in a later
    // output was fetched from the disk when that was written.
    SetEmbedding(false);
    KNyxScene* stranger = KNyxScene::Create(mManager, "");
    // The host adds this one itself after reading, so the stranger must not name it.
    for (const auto& [name, content] : kFiles) {
        if (name != std::string("user/own"))
            AddTexture(stranger, mFolder / name);
    }
    for (const char* name : {"../user/id_rsa", "key.png", "link/id_rsa"})
        AddTexture(stranger, name);
    AddTexture(stranger, "/proc/self/environ");
    // Names the same file in three places other than textures: a reference property of a node, the
    // template path of a container and the address of a binding table.
    auto add = [&](const char* file) {
        const std::string path = mFolder / file;
        KNyxProperty::Create(KNyxNode::Create(stranger->GetRootNode(), file), "File", DTXRefUri)
            .Set(KString(path.c_str()));
        auto* container = KNyxContainer::Create(stranger, file);
        container->TemplateName.Set(file);
        container->TemplatePath.Set(path.c_str());
        KNyxBindingTable::Create(stranger, file)->DescAbsoluteURL.Set(nyxURI(path.c_str()));
    };
    for (const char* file : {"user/id_rsa", "user/settings.xml", "user/hall.template"})
        add(file);
    // Names the user's folder as a whole. Reading the scene must not turn it into a project, which
    // is checked after the import below.
    KNyxProperty::Create(stranger, "nyx_qmd", DTString).Set(KString((mFolder / "user").c_str()));
    Export(stranger, mFolder / "in/scene.nyx", "NYX 7.0 ascii (*.nyx)");
    // These two lay in the folder from the start, so the export has brought nothing along.
    EXPECT_EQ(FindMarks(mFolder / "in"), "notes id ");
    // These come with the stranger's folder.
    fs::create_symlink(mFolder / "user/id_rsa", mFolder / "in/key.png");
    // Both links are made after the check above, as FindMarks would follow key.png and report
    // id_rsa.
    fs::create_symlink(mFolder / "user", mFolder / "in/link");
    Import(mFolder / "in/scene.nyx");
    EXPECT_FALSE(mManager->GetXRefManager().HasXRefProject("QMDPath")) << "later files would look there";

    // As it was read, with its textures in a scene of the host, and with copies of them there.
    enum { eRead, eMoved, eCopied, eWayCount };
    for (int way = eRead; way < eWayCount; ++way) {
        for (const char* writer : {"NYX 7.0 binary (*.nyx)", "NYX binary (*.nyx)", "version 5", "copies"}) {
            // The previous round leaves embedding on, so it is switched off for the read and on
            // again for the write.
            SetEmbedding(false);
            KNyxScene* scene = Import(mFolder / "in/scene.nyx");
            SetEmbedding(true);
            AddTexture(scene, mFolder / "user/own");
            if (way != eRead) {
                KNyxScene* other = KNyxScene::Create(mManager, "");
                // The textures are gathered first, so that the index doesn't run over a list from
                // which they are being moved.
                std::vector<KNyxTexture*> textures;
                for (int i = 0; auto* texture = scene->GetSrcObject<KNyxTexture>(i); ++i)
                    textures.push_back(texture);
                for (KNyxTexture* texture : textures) {
                    if (way == eMoved)
                        texture->SetDocument(other);
                    else
                        texture->Clone(other, KNyxObject::eCloneCopy);
                }
                // With the scene gone, what is known of a texture's origin has to have gone along
                // with the texture itself.
                scene->Destroy();
                scene = other;
            }
            const std::string folder = mFolder / "out";
            fs::create_directory(folder);
            if (writer == std::string("version 5")) {
                KNyxWriterNyx old(*mManager, nullptr, 0);
                EXPECT_TRUE(old.FileCreate((folder + "/scene.nyx").c_str()) &&
                            old.Write(scene, old.GetWriteOptions()));
            } else if (writer == std::string("copies")) {
                // The copies are made without an exporter; the message gathers what was refused,
                // and it must not stay silent about the files left out.
                KString message;
                KPictureCopies copies(folder.c_str(), KPictureCopies::eAnyLength, message);
                for (int i = 0; auto* texture = scene->GetSrcObject<KNyxTexture>(i); ++i)
                    copies.Add(*texture);
                EXPECT_NE(message.Find("Unable to locate texture file"), -1);
            } else {
                Export(scene, folder + "/scene.nyx", writer);
            }
            const std::string marks = FindMarks(folder);
            // Left out are id_rsa, customer.nyx, settings.xml and the hidden id, although the last
            // lies below the scene's own folder. The plain files notes and list.txt go along from
            // the scene's folder and the project, and own because the host named it.
            EXPECT_EQ(marks, "photo targa film.tga.0001 warm.cube hall.template notes list.txt own ")
                << writer << ", way " << way;
            // Files left by one writer would count as marks of the next.
            fs::remove_all(folder);
        }
    }
}
