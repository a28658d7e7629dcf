/*
 * Lets tests write small text files to a temporary folder, import them into a scene, export the
 * scene and look at the text that results. Import puts a new scene into mScene and Export writes
 * whatever is there; both pass their outcome through Note, which keeps the message and the error
 * for the test. Names that end in .nyx use the native format, and the others the plugin found by
 * mExtension.
 */
#pragma once

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/scene/scene_fixture.h"
#include "tests/temporary_folder.h"

#include <gmock/gmock.h>

#include <fstream>

/// Tests with a scene and a folder for its files.
class ObjTest : public SceneTest
{
protected:
    using Element = KNyxLayerElement;

    // The settings are shared beyond this test, so they are put back here. They are set to true
    // whatever they were before, so TurnOff suits only options that are normally on.
    ~ObjTest() override
    {
        for (const char* option : mOptionsOff)
            KNyxIOSettings::IOSettingsRef().SetBoolProp(option, true);
    }
    void TurnOff(const char* option)
    {
        KNyxIOSettings::IOSettingsRef().SetBoolProp(option, false);
        // Only the pointer is kept, so the string must outlive the fixture, as a literal does.
        mOptionsOff.push_back(option);
    }

    // Makes missing folders, so a name like "sub/a.obj" works. The stream is a temporary and
    // closes at the end of its statement, so the file is complete on return.
    void Put(const std::string& name, const std::string& text) const
    {
        std::filesystem::create_directories(std::filesystem::path(mFolder / name).parent_path());
        std::ofstream(mFolder / name) << text;
    }
    // A missing file gives "no file", which tells it from an empty one.
    std::string Get(const std::string& name) const
    {
        std::string text;
        return platform::ReadFile((mFolder / name).c_str(), text) ? text : "no file";
    }

    /// Into a new scene.
    bool Import(const std::string& name)
    {
        mScene = KNyxScene::Create(mManager, "");
        const KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(mManager, "");
        // The format follows mExtension, not the ending of the name, and has to be chosen before
        // Initialize.
        importer->SetFileFormat(name.ends_with(".nyx") ? 0 : Registry().FindReaderIDByExtension(mExtension));
        return Note(importer->Initialize((mFolder / name).c_str()) && importer->Import(mScene), *importer);
    }
    bool Export(const std::string& name)
    {
        const KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(name.ends_with(".nyx")
                                    ? Registry().FindWriterIDByDescription("NYX 7.0 binary (*.nyx)")
                                    : Registry().FindWriterIDByExtension(mExtension));
        return Note(exporter->Initialize((mFolder / name).c_str()) && exporter->Export(mScene), *exporter);
    }
    bool Read(const std::string& text)
    {
        const std::string name = std::string("in.") + mExtension;
        Put(name, text);
        return Import(name);
    }

    // Searches the whole tree below the root node. Mesh uses the result directly, so the node must
    // exist there.
    KNyxNode* Node(const char* name = "default") const
    {
        return mScene->GetRootNode()->FindChild(name, true);
    }
    KNyxMesh* Mesh(const char* name = "default") const { return Node(name)->GetMesh(); }
    static KNyxTexture* TextureOf(const KNyxSurfaceMaterial* material)
    {
        return material->FindProperty(KNyxSurfaceMaterial::sDiffuse).GetSrcObject<KNyxTexture>();
    }

    const char* mExtension = "obj"; // of the format of all files but native ones
    const KTemporaryFolder mFolder;
    KNyxScene* mScene = KNyxScene::Create(mManager, "");
    std::string mMessage, mError; // of the last import or export

private:
    KNyxIOPluginRegistry& Registry() const { return *mManager->GetIOPluginRegistry(); }
    // Hands the result through unchanged, so that callers can return it in the same statement
    // while the importer or exporter still exists.
    bool Note(bool result, KNyxIO& io)
    {
        KString message;
        io.GetMessage(message);
        mMessage = message.View();
        mError = io.GetLastErrorString();
        return result;
    }

    std::vector<const char*> mOptionsOff;
};
