/*
 * Imports files into scenes that already hold something and checks that the old content, picture
 * names, take lengths and properties come out right. The fixture writes small props through an
 * exporter, or OBJ files with materials by hand, into a temporary folder, and Add reads them into
 * a scene as an application would. Many cases turn on pictures that share a name in different
 * folders, so it matters which of them a test creates and when.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/whole_scene.h"
#include "tests/temporary_folder.h"

#include <gmock/gmock.h>

#include <fstream>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

namespace
{

// The extension names the file, and the description finds its writer in the registry.
// PlayToTheirEnd picks entries by index, so their order matters.
constexpr std::pair<const char*, const char*> kFormats[] = {{"obj", "Ostra OBJ (*.obj)"},
                                                            {"dae", "Collada DAE (*.dae)"},
                                                            {"vts", "Vantor Studio VTS (*.vts)"},
                                                            {"dxf", "Draftel DXF (*.dxf)"}};

/// A level editor, which reads one file after the other into its scene.
class AddedFiles : public testing::Test
{
protected:
    AddedFiles()
    {
        // Both folders get a picture of the same name, so a relative "wood.png" can lead to the
        // wrong one.
        for (const char* folder : {"level", "props"}) {
            fs::create_directories(mFolder / folder);
            std::ofstream(mFolder / folder + "/wood.png") << folder;
        }
    }
    // The manager goes in the body of the destructor, while the folder, a member, still exists.
    ~AddedFiles() override { mManager->Destroy(); }

    /// A small thing that moves until that second, or stands still.
    std::string WriteProp(const char* extension, const char* writer, int seconds)
    {
        const KNyxObjectPtr<KNyxScene> scene(KNyxScene::Create(mManager, ""));
        KNyxNode* node = KNyxNode::Create(scene.get(), "prop");
        scene->GetRootNode()->AddChild(node);
        // With 0 seconds the scene gets neither take nor curve.
        if (seconds > 0) {
            scene->CreateTake("Take 001");
            scene->SetCurrentTake("Take 001");
            node->LclTranslation.GetKFCurveNode(true);
            // The value of each key equals its second: for 3 seconds the keys are 0 at 0 s and 3
            // at 3 s, so the take has to reach 3 s to show the whole move.
            KFCurve* curve = node->LclTranslation.GetKFCurve("X");
            for (int second : {0, seconds})
                curve->KeySet(curve->KeyAdd(Seconds(second)), Seconds(second), float(second),
                              eInterpolationLinear);
        }
        const std::string path = mFolder / "props/prop." + extension;
        Write(scene.get(), path, writer);
        return path;
    }

    /// A triangle for each picture.
    std::string WritePictured(const std::string& folder, std::initializer_list<const char*> pictures)
    {
        // Only the names of the pictures are written here. A picture is missing unless the test or
        // the constructor, for level and props, has put a file of that name into the folder.
        fs::create_directories(mFolder / folder);
        const std::string path = mFolder / folder + "/a.obj";
        std::ofstream materials(mFolder / folder + "/a.mtl"), triangles(path);
        triangles << "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\n";
        for (const char* picture : pictures) {
            // The folder is part of the material's name, so stoolwood.png and chairwood.png stay
            // apart in one scene although both ask for wood.png.
            materials << "newmtl " << folder << picture << "\nmap_Kd " << picture << "\n";
            triangles << "usemtl " << folder << picture << "\nf 1/1 2/1 3/1\n";
        }
        return path;
    }

    void Write(KNyxScene* scene, const std::string& path, const char* writer)
    {
        const KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(mManager, ""));
        exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByDescription(writer));
        EXPECT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(scene));
    }

    void Add(KNyxScene* scene, const std::string& path)
    {
        const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
        int format = 0;
        // The format is detected from the file at this path, so callers can pass OBJ, native and
        // other files alike.
        mManager->GetIOPluginRegistry()->DetectFileFormat(path.c_str(), format);
        importer->SetFileFormat(format);
        EXPECT_TRUE(importer->Initialize(path.c_str()) && importer->Import(scene))
            << path << importer->GetLastErrorString();
    }

    /// Neither name may lead to another picture: writers ask for both.
    void ExpectMissing(KNyxScene* scene, int texture, const char* picture)
    {
        // The full name has to stay the place beside the file that asked for the picture, even
        // though nothing is there.
        EXPECT_STREQ(scene->GetTexture(texture)->GetFileName(), (mFolder / picture).c_str());
        KString path;
        EXPECT_FALSE(mManager->GetXRefManager().GetResolvedUrl(
            scene->GetTexture(texture)->GetRelativeFileName(), scene, path))
            << path;
    }

    static KTime Seconds(int seconds) { return KTime(seconds * KTime::kTicksPerSecond); }

    KTemporaryFolder mFolder;
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
};

} // namespace

TEST_F(AddedFiles, LeaveWhatASceneHoldsAsItIs)
{
    for (auto [extension, writer] : kFormats) {
        SCOPED_TRACE(extension);
        KNyxScene* scene = MakeWholeScene(*mManager, mFolder / "level");
        const KNyxObjectPtr<KNyxScene> usual(KNyxScene::Create(mManager, ""));
        // WriteProp exports from a fresh scene; with the same axes and unit in the level, these
        // settings give no cause for a difference.
        scene->GetGlobalSettings().SetAxisSystem(usual->GetGlobalSettings().GetAxisSystem());
        scene->GetGlobalSettings().SetSystemUnit(usual->GetGlobalSettings().GetSystemUnit());
        scene->GetDocumentInfo()->SrcDocumentUrl.Set(nyxURI((mFolder / "level/level.nyx").c_str()));
        // The description is taken before the lamp exists, so the lamp counts as an addition and
        // not as a change.
        const KDescription before = Describe(*scene);
        KNyxLight* lamp = KNyxLight::Create(scene, "lamp");
        lamp->FileName.Set("wood.png"); // which the prop has beside it, too

        Add(scene, WriteProp(extension, writer, 0));
        std::vector<std::string> changes = FindDifferences(before, Describe(*scene));
        // Additions, which had "none" before, may come, as may a new order of sources, another
        // source URL and another inherit type of the root. What is left would be a change or a
        // loss in what the scene held.
        std::erase_if(changes, [](const std::string& change) {
            auto has = [&](const char* text) { return change.find(text) != change.npos; };
            return has(": none =>") || has("order of sources") || has("SrcDocumentUrl") ||
                   has("Node RootNode | property InheritType");
        });
        EXPECT_THAT(changes, testing::IsEmpty());
        KString path;
        mManager->GetXRefManager().GetResolvedUrl(lamp->FileName.Get(), scene, path);
        // A wood.png exists in both folders; the lamp belongs to the level and must still find
        // that one after the import.
        EXPECT_STREQ(path, (mFolder / "level/wood.png").c_str());
        scene->Destroy();
    }
}

TEST_F(AddedFiles, ShowNoPictureOfOthersForAMissingOne)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    for (const std::string name : {"stool", "chair", "table", "lamp"}) {
        const std::string path = WritePictured(name, {"wood.png"});
        // Stool and table stay without a picture while chair and lamp have one. The checks run
        // after all four imports, so a picture that arrived before or after the file must not
        // stand in for the missing one.
        if (name == "chair" || name == "lamp")
            std::ofstream(mFolder / name + "/wood.png") << name;
        Add(scene, path);
    }
    ASSERT_EQ(scene->GetTextureCount(), 4);
    ExpectMissing(scene, 0, "stool/wood.png");
    ExpectMissing(scene, 2, "table/wood.png");
}

TEST_F(AddedFiles, ShowNoPictureOfANativeSceneNorItThoseOfThem)
{
    const std::string level = mFolder / "level/level.nyx";
    const std::string prop = WritePictured("props", {"wood.png", "leaf.png"});
    // Now the level has wood.png and lacks leaf.png, and the props have it the other way round:
    // each side owns just what the other misses.
    fs::rename(mFolder / "props/wood.png", mFolder / "props/leaf.png");
    for (auto [isEmbedded, isMerged] : {std::pair(false, false), {true, false}, {false, true}}) {
        SCOPED_TRACE(testing::Message() << isEmbedded << isMerged);
        // These settings are shared, so each turn sets the value; the last turn leaves it off.
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", isEmbedded);
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        Add(scene, WritePictured("level", {"wood.png", "leaf.png"}));
        Write(scene, level, "NYX binary (*.nyx)");
        // Reading the native file replaces what the scene held. If it added to it, the count below
        // would be 6 instead of 4: two textures from the OBJ, two from the native file and two
        // from the props.
        Add(scene, level);
        KNyxScene* props = isMerged ? KNyxScene::Create(mManager, "") : scene;
        Add(props, prop);
        // Moving the node over brings its textures along, so the count and the index 2 hold for
        // this way, too.
        if (isMerged)
            scene->GetRootNode()->AddChild(props->GetRootNode()->GetChild(0));
        else
            ExpectMissing(scene, 1, "level/leaf.png");
        ASSERT_EQ(scene->GetTextureCount(), 4);
        ExpectMissing(scene, 2, "props/wood.png");
    }
}

TEST_F(AddedFiles, KeepTheNamesOfMissingPicturesFromAStream)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    const std::string path = WritePictured("archive", {"wood.png"});
    Add(scene, path);
    auto* stream = new KFile;
    ASSERT_TRUE(stream->Open(path.c_str(), "rb"));
    const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
    // A stream is given instead of a path, so the format is asked for by extension.
    importer->SetFileFormat(mManager->GetIOPluginRegistry()->FindReaderIDByExtension("obj"));
    ASSERT_TRUE(importer->Initialize(stream) && importer->Import(scene));
    ASSERT_EQ(scene->GetTextureCount(), 2);
    // Texture 0 came by path and texture 1 by stream. The second keeps the name just as the
    // material file spells it, without a folder before it.
    EXPECT_STREQ(scene->GetTexture(1)->GetFileName(), "wood.png");
}

TEST_F(AddedFiles, PlayToTheirEnd)
{
    for (auto [extension, writer] : {kFormats[1], kFormats[2]}) {
        for (int length : {1, 4}) {
            KNyxScene* scene = KNyxScene::Create(mManager, "");
            scene->GetRootNode()->AddChild(KNyxNode::Create(scene, "level"));
            KNyxAnimStack* stack = KNyxAnimStack::Create(scene, "Take 001"); // as version 7 has it
            stack->SetLocalTimeSpan({0, Seconds(length)});
            for (int seconds : {3, 2}) {
                Add(scene, WriteProp(extension, writer, seconds));
                // A take grows but does not shrink. A stack of 1 s becomes 3 s with the first file
                // and stays so when the file of 2 s follows; a stack of 4 s keeps its length
                // throughout.
                const KTimeSpan all(0, Seconds(std::max(length, 3)));
                EXPECT_EQ(scene->GetTakeInfo("Take 001")->mLocalTimeSpan, all) << extension;
                EXPECT_EQ(stack->GetLocalTimeSpan(), all) << extension;
            }
        }
    }
}

TEST_F(AddedFiles, GetNothingFromAFileBeforeInAClearedScene)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KNyxProperty::Create(scene, "customer", DTString).Set(KString("Smith"));
    Write(scene, mFolder / "first.nyx", "NYX 7.0 binary (*.nyx)");

    scene = KNyxScene::Create(mManager, "");
    KNyxProperty::Create(scene, "of the host", DTString);
    Add(scene, mFolder / "first.nyx");
    EXPECT_TRUE(scene->FindProperty("customer").IsValid());
    // Clearing takes away the property that came from the file but keeps the one the host created
    // on the scene itself.
    scene->Clear();
    EXPECT_FALSE(scene->FindProperty("customer").IsValid());
    EXPECT_TRUE(scene->FindProperty("of the host").IsValid());
}
