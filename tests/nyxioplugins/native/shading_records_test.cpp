#include "nyxfilesdk/documents/binding_table.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_settings.h"
#include "nyxfilesdk/io/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/layered_texture.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/surface_material.h"
#include "nyxfilesdk/utilities/image_converter.h"
#include "nyxfilesdk/utilities/video.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// A host's own format, whose pictures are one pixel in a text file.
int ConvertDot(int direction, KString& fileName, ImageConverterBuffer& picture)
{
    if (direction == KNyxImageConverter::eToBuffer) {
        std::ifstream file(fileName.Buffer());
        picture.Init(1, 1, true);
        for (int i = 0; i < 3; ++i)
            picture.GetData()[i] = static_cast<unsigned char>(file.get());
        picture.SetOriginalFormat(false);
        fileName = ChangeFileExtension(fileName, ".tif");
    } else {
        fileName = ChangeFileExtension(fileName, ".dot");
        std::ofstream(fileName.Buffer()).write(reinterpret_cast<const char*>(picture.GetData()), 3);
    }
    return 0;
}

std::string ReadFile(const std::string& path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

} // namespace

class ShadingRecords : public testing::TestWithParam<int>
{
protected:
    ~ShadingRecords() override { mManager->Destroy(); }

    KNyxScene* SendThroughFile()
    {
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(GetParam());
        exporter->Initialize(mPath.c_str());
        EXPECT_TRUE(exporter->Export(mScene)) << exporter->GetLastErrorString();
        exporter->Destroy();
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        importer->Initialize(mPath.c_str());
        EXPECT_TRUE(importer->Import(scene)) << importer->GetLastErrorString();
        importer->Destroy();
        return scene;
    }

    KTemporaryFolder mFolder;
    std::string mPath = mFolder / "scene.nyx";
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
};

INSTANTIATE_TEST_SUITE_P(Forms, ShadingRecords, testing::Values(3, 4, 5));

TEST_P(ShadingRecords, BringBackMaterialsWithTheirTextures)
{
    KNyxNode* node = KNyxNode::Create(mManager, "node");
    mScene->GetRootNode()->AddChild(node);
    KNyxSurfacePhong* phong = KNyxSurfacePhong::Create(mManager, "shiny");
    phong->GetDiffuseColor().Set({1, 0.5, 0});
    phong->GetDiffuseFactor().Set(0.5);
    phong->GetMultiLayer().Set(true);
    KNyxSurfaceLambert* lambert = KNyxSurfaceLambert::Create(mManager, "dull");
    node->AddMaterial(phong);
    node->AddMaterial(lambert);
    KNyxTexture* wood = KNyxTexture::Create(mManager, "wood");
    wood->SetFileName("maps/wood.png");
    wood->SetUVScaling({2, 3});
    wood->SetAlphaSource(KNyxTexture::eBlack);
    wood->SetCropping(1, 2, 3, 4);
    phong->GetDiffuseColor().ConnectSrcObject(wood);
    mScene->AddTexture(wood);
    KNyxLayeredTexture* layers = KNyxLayeredTexture::Create(mManager, "layers");
    for (const char* name : {"base", "dirt"}) {
        KNyxTexture* layer = KNyxTexture::Create(mManager, name);
        layers->ConnectSrcObject(layer);
        mScene->AddTexture(layer);
    }
    layers->SetTextureBlendMode(1, KNyxTexture::eModulate);
    lambert->GetDiffuseColor().ConnectSrcObject(layers);
    mScene->AddTexture(layers);

    const KNyxScene* scene = SendThroughFile();
    const KNyxNode* readNode = scene->GetRootNode()->GetChild(0);
    ASSERT_EQ(readNode->GetMaterialCount(), 2);
    auto* readPhong = KNyxCast<KNyxSurfacePhong>(readNode->GetMaterial(0));
    ASSERT_TRUE(readPhong);
    EXPECT_EQ(readPhong->GetDiffuseColor().Get()[1], 0.5);
    EXPECT_EQ(readPhong->GetDiffuseFactor().Get(), 0.5);
    EXPECT_TRUE(readPhong->GetMultiLayer().Get());
    EXPECT_STREQ(readPhong->GetShadingModel().Get(), phong->GetShadingModel().Get());
    // The single values for older programs stay in the file.
    for (const KNyxSurfaceMaterial* material :
         {static_cast<KNyxSurfaceMaterial*>(phong), readNode->GetMaterial(0)})
        EXPECT_FALSE(material->FindProperty("Diffuse").IsValid());

    const auto* readWood = readPhong->GetDiffuseColor().GetSrcObject<KNyxTexture>();
    ASSERT_TRUE(readWood);
    EXPECT_TRUE(*readWood == *wood);
    EXPECT_EQ(readWood->GetUVScaling()[1], 3);
    EXPECT_EQ(readWood->GetCroppingTop(), 2);

    auto* readLambert = KNyxCast<KNyxSurfaceLambert>(readNode->GetMaterial(1));
    ASSERT_TRUE(readLambert);
    const auto* readLayers = readLambert->GetDiffuseColor().GetSrcObject<KNyxLayeredTexture>();
    ASSERT_TRUE(readLayers);
    KNyxTexture::EBlendMode mode;
    ASSERT_TRUE(readLayers->GetTextureBlendMode(1, mode));
    EXPECT_EQ(mode, KNyxTexture::eModulate);
}

TEST_P(ShadingRecords, BringBackBindings)
{
    KNyxBindingTable* table = KNyxBindingTable::Create(mManager, "table");
    mScene->AddMember(table);
    for (const char* source : {"DiffuseColor", "Bump"}) {
        KNyxBindingTableEntry& entry = table->AddNewEntry();
        entry.SetSource(source);
        entry.SetEntryType("KNyxPropertyEntry", true);
        entry.SetDestination("color");
    }
    const KNyxScene* scene = SendThroughFile();
    const auto* readTable = scene->GetSrcObject<KNyxBindingTable>();
    ASSERT_TRUE(readTable);
    ASSERT_EQ(readTable->GetEntryCount(), 2u);
    EXPECT_STREQ(readTable->GetEntry(1).GetSource(), "Bump");
    EXPECT_STREQ(readTable->GetEntry(1).GetEntryType(true), "KNyxPropertyEntry");
}

TEST_P(ShadingRecords, CarryTheirMedia)
{
    KNyxImageConverter::Create(mManager, "")->RegisterConverterFunction("dot", ConvertDot);
    const std::string picture = mFolder / "media/red.dot";
    const std::string plain = mFolder / "media/plain.txt";
    std::filesystem::create_directory(mFolder / "media");
    std::ofstream(picture) << "abc";
    std::ofstream(plain) << "plain";
    for (const std::string& path : {picture, plain}) {
        KNyxVideo* video = KNyxVideo::Create(mManager, path.c_str());
        video->SetFileName(path.c_str());
        mScene->AddMember(video);
    }
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    const KNyxScene* scene = SendThroughFile();
    EXPECT_EQ(ReadFile(picture), "abc");
    EXPECT_STREQ(mScene->GetSrcObject<KNyxVideo>(0)->GetFileName(), picture.c_str());
    EXPECT_FALSE(std::filesystem::exists(mFolder / "media/red.tif"));

    std::vector<std::string> contents;
    for (int i = 0; auto* video = scene->GetSrcObject<KNyxVideo>(i); ++i) {
        KString path;
        EXPECT_TRUE(mManager->GetXRefManager().GetResolvedUrl(video->Path, 0, path));
        EXPECT_GE(path.Find("scene.qmd"), 0) << path;
        path.ReplaceAll('\\', '/');
        contents.push_back(ReadFile(path.Buffer()));
    }
    std::ranges::sort(contents);
    EXPECT_EQ(contents, (std::vector<std::string>{"abc", "plain"}));
}
