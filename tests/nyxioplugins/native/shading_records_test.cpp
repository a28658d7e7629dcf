/*
 * Builds scenes with materials, textures, bindings, shader implementations and videos, sends them
 * through a file and checks what comes back. The tests on the Nyx7 fixture fill mScene and mostly
 * call ThereAndBack(), which returns a second scene, so the originals stay in memory for
 * comparison. The media tests first write small files into mFolder and switch on a global export
 * option, which has to happen before the export. The last test skips the scene file and hands a
 * typed material record straight to the reader, once for each of two record versions.
 */
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/images/image_converter.h"
#include "nyxfilesdk/utilities/images/tiff_file.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/record_fixture.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace
{

/// A host's own format, whose pictures are one pixel in a text file.
int ConvertDot(int direction, KString& fileName, ImageConverterBuffer& picture)
{
    if (direction == KNyxImageConverter::eToBuffer) {
        std::ifstream file(fileName.Buffer());
        // The buffer has to be sized to one pixel before GetData() is written to. A file with
        // fewer than three bytes does not fail: get() then returns the end-of-file value, which
        // the cast turns into a byte like any other.
        picture.Init(1, 1, true);
        for (int i = 0; i < 3; ++i)
            picture.GetData()[i] = static_cast<unsigned char>(file.get());
        picture.SetOriginalFormat(false);
        // The name is passed by reference, so the caller learns the new one: "red.dot" becomes
        // "red.tif". No file of that name is written here.
        fileName = ChangeFileExtension(fileName, ".tif");
    } else {
        // The name changes before the stream opens, so the three bytes of the pixel land in the
        // .dot file and the caller sees the same name.
        fileName = ChangeFileExtension(fileName, ".dot");
        std::ofstream(fileName.Buffer()).write(reinterpret_cast<const char*>(picture.GetData()), 3);
    }
    return 0;
}

// Gives the whole content in one string. A file that is missing or empty gives an empty string, so
// a failed lookup shows up as a wrong content in the caller's comparison.
std::string ReadFile(const std::string& path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

} // namespace

class ShadingRecords : public Nyx7Test
{};
INSTANTIATE_TEST_SUITE_P(Forms, ShadingRecords, testing::ValuesIn(kNyx7Formats));

TEST_P(ShadingRecords, BringBackMaterialsWithTheirTextures)
{
    KNyxNode* node = KNyxNode::Create(mManager, "node");
    mScene->GetRootNode()->AddChild(node);
    KNyxSurfacePhong* phong = KNyxSurfacePhong::Create(mManager, "shiny");
    // One half has an exact binary form, so the checks below can compare with EXPECT_EQ and need
    // no tolerance.
    phong->GetDiffuseColor().Set({1, 0.5, 0});
    phong->GetDiffuseFactor().Set(0.5);
    phong->GetMultiLayer().Set(true);
    KNyxSurfaceLambert* lambert = KNyxSurfaceLambert::Create(mManager, "dull");
    // The reader therefore cannot pick the class by this name. It still has to make a
    // KNyxSurfaceLambert and hand the name back unchanged.
    lambert->GetShadingModel().Set("Toon"); // names no class
    node->AddMaterial(phong);
    node->AddMaterial(lambert);
    KNyxTexture* wood = KNyxTexture::Create(mManager, "wood");
    wood->SetFileName("maps/wood.png");
    wood->SetUVScaling({2, 3});
    wood->SetAlphaSource(KNyxTexture::eBlack);
    // Four different numbers, so that two mixed-up sides are noticed: GetCroppingTop() has to give
    // 2, the second of them.
    wood->SetCropping(1, 2, 3, 4);
    wood->SetMappingType(KNyxTexture::ePlanar);
    wood->SetPlanarMappingNormal(KNyxTexture::ePlanarNormalZ);
    // The texture is connected to the color property, which keeps its own value beside it. Both
    // have to return: the color is checked first, the texture is then fetched from the same
    // property.
    phong->GetDiffuseColor().ConnectSrcObject(wood);
    mScene->AddTexture(wood);
    KNyxLayeredTexture* layers = KNyxLayeredTexture::Create(mManager, "layers");
    for (const char* name : {"base", "dirt"}) {
        KNyxTexture* layer = KNyxTexture::Create(mManager, name);
        layers->ConnectSrcObject(layer);
        mScene->AddTexture(layer);
    }
    // Blend modes belong to a position in the stack, not to a texture. Position 1 is "dirt",
    // because "base" was connected first.
    layers->SetTextureBlendMode(1, KNyxTexture::eModulate);
    layers->SetMappingType(KNyxTexture::eBox);
    lambert->GetDiffuseColor().ConnectSrcObject(layers);
    mScene->AddTexture(layers);

    const KNyxScene* scene = ThereAndBack();
    const KNyxNode* readNode = scene->GetRootNode()->GetChild(0);
    ASSERT_EQ(readNode->GetMaterialCount(), 2);
    // KNyxCast gives null for another class, so the assertion has to come before the first use.
    // The phong material is at 0 because it was added to the node first.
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
    // This value and the next are compared with literals. They would also fail if a setter had
    // lost the value on the original, which the comparison of the two textures could not show.
    EXPECT_EQ(readWood->GetUVScaling()[1], 3);
    EXPECT_EQ(readWood->GetCroppingTop(), 2);

    auto* readLambert = KNyxCast<KNyxSurfaceLambert>(readNode->GetMaterial(1));
    ASSERT_TRUE(readLambert);
    EXPECT_STREQ(readLambert->GetShadingModel().Get(), "Toon");
    const auto* readLayers = readLambert->GetDiffuseColor().GetSrcObject<KNyxLayeredTexture>();
    ASSERT_TRUE(readLayers);
    // The mode has no value until GetTextureBlendMode() fills it, so a failed call must end the
    // test before the mode is read.
    KNyxTexture::EBlendMode mode;
    ASSERT_TRUE(readLayers->GetTextureBlendMode(1, mode));
    EXPECT_EQ(mode, KNyxTexture::eModulate);
    EXPECT_EQ(readLayers->GetMappingType(), KNyxTexture::eBox);
}

// The property has a texture connected but holds no color. The material is created with the base
// class and comes back as KNyxSurfacePhong, chosen by "blinn". Nothing here sets 0.8, so it has to
// be the value that the class starts with, not one made up for the missing color.
TEST_P(ShadingRecords, APictureWithoutAColorLeavesThatOfTheClass)
{
    auto* plain = KNyxSurfaceMaterial::Create(mScene, "");
    plain->GetShadingModel().Set("blinn");
    KNyxProperty::Create(plain, KNyxSurfaceMaterial::sDiffuse, DTReferenceObject)
        .ConnectSrcObject(KNyxTexture::Create(mScene, ""));
    const auto* read = ThereAndBack()->GetSrcObject<KNyxSurfacePhong>();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetDiffuseColor().Get()[0], 0.8);
    EXPECT_TRUE(read->GetDiffuseColor().GetSrcObject<KNyxTexture>());
}

// "Opacity" is also the name of a value that old material records carry, as the last test shows. A
// host's property of that name must not be dropped or taken for it, whether the material has the
// base class or a derived one.
TEST_P(ShadingRecords, KeepAHostsPropertiesThatAreNamedLikeSingleValues)
{
    // The cast gives both list elements one pointer type, without which the loop could not deduce
    // the type of its list.
    for (KNyxSurfaceMaterial* material :
         {KNyxSurfaceMaterial::Create(mScene, ""),
          static_cast<KNyxSurfaceMaterial*>(KNyxSurfacePhong::Create(mScene, ""))})
        KNyxProperty::Create(material, "Opacity", DTDouble).Set(0.25);
    const KNyxScene* scene = ThereAndBack();
    ASSERT_EQ(scene->GetSrcObjectCount<KNyxSurfaceMaterial>(), 2);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(scene->GetSrcObject<KNyxSurfaceMaterial>(i)->FindProperty("Opacity").Get<double>(), 0.25);
}

TEST_P(ShadingRecords, KeepARelativeNameThatIsAllThatIsKnown)
{
    KNyxTexture* texture = KNyxTexture::Create(mScene, "wood");
    texture->SetRelativeFileName("maps/wood.png");
    // The name is taken before the export, so the last check can show that saving did not alter
    // the texture in memory.
    const KString name = texture->GetRelativeFileName();
    EXPECT_STREQ(ThereAndBack()->GetSrcObject<KNyxTexture>()->GetRelativeFileName(), name);
    EXPECT_STREQ(texture->GetRelativeFileName(), name);
}

TEST_P(ShadingRecords, BringBackBindings)
{
    KNyxBindingTable* table = KNyxBindingTable::Create(mManager, "table");
    mScene->AddMember(table);
    for (const char* source : {"DiffuseColor", "Bump"}) {
        // The two entries differ in their source alone. Entry 1 is the one checked, so a reader
        // that merged them, kept the first only or swapped them would fail.
        KNyxBindingTableEntry& entry = table->AddNewEntry();
        entry.SetSource(source);
        entry.SetEntryType("KNyxPropertyEntry", true);
        entry.SetDestination("color");
    }
    const KNyxScene* scene = ThereAndBack();
    const auto* readTable = scene->GetSrcObject<KNyxBindingTable>();
    ASSERT_TRUE(readTable);
    ASSERT_EQ(readTable->GetEntryCount(), 2u);
    EXPECT_STREQ(readTable->GetEntry(1).GetSource(), "Bump");
    EXPECT_STREQ(readTable->GetEntry(1).GetEntryType(true), "KNyxPropertyEntry");
}

// The order of the connections to the material has to survive, not that of creation. The
// implementations are created as 0, 1, 2 and added as 2, 0, 1, which is what (i + 2) % 3 gives for
// i = 0, 1, 2.
TEST_P(ShadingRecords, KeepTheOrderOfImplementations)
{
    auto* material = KNyxSurfacePhong::Create(mScene, "material");
    KNyxImplementation* implementations[3];
    // The loop variable is a reference into the array, so its address minus the start of the array
    // is the index, and the names become "0", "1" and "2".
    for (KNyxImplementation*& implementation : implementations)
        implementation =
            KNyxImplementation::Create(mScene, std::to_string(&implementation - implementations).c_str());
    for (int i : {2, 0, 1})
        material->AddImplementation(implementations[i]);
    // Every round saves what the former one read, so an order that drifts a little with each save
    // is caught too. The material has to be fetched again, as it belongs to the new scene.
    for (int save = 0; save < 3; ++save) {
        mScene = ThereAndBack();
        material = mScene->GetSrcObject<KNyxSurfacePhong>();
        ASSERT_EQ(material->GetImplementationCount(), 3);
        for (int i : {0, 1, 2})
            EXPECT_STREQ(material->GetImplementation(i)->GetName(), std::to_string((i + 2) % 3).c_str())
                << save;
    }
}

// The table holds absolute paths into a folder that is renamed between export and import. The
// reader has to find the files by their place relative to the scene file and give back absolute
// paths in the new folder.
TEST_P(ShadingRecords, FindTheFilesOfShadersAfterTheirProjectWasMoved)
{
    namespace fs = std::filesystem;
    fs::create_directories(mFolder / "project/shaders");
    const std::string code = mFolder / "project/shaders/glow.fx", part = mFolder / "project/shaders/part.fx";
    for (const std::string& file : {code, part})
        std::ofstream(file) << file;
    KNyxBindingTable* table = KNyxBindingTable::Create(mScene, "table");
    // One URL can hold several paths, joined by "|". Each part has to be adapted by itself: after
    // the first move the code URL ends in "first/shaders/glow.fx|" followed by the path of part.fx
    // in that folder.
    const nyxURI files((code + "|" + part).c_str()), description(code.c_str());
    // The relative properties get absolute paths as well, so the test supplies no relative path
    // and it has to be worked out on the way.
    for (KNyxTypedProperty<nyxURI>* property : {&table->CodeRelativeURL, &table->CodeAbsoluteURL})
        property->Set(files);
    for (KNyxTypedProperty<nyxURI>* property : {&table->DescRelativeURL, &table->DescAbsoluteURL})
        property->Set(description);

    for (const char* folder : {"first", "second"}) { // the second file comes from what the first one gave
        mPath = mFolder / "project/scene.nyx";
        Export(mScene);
        // The export must leave the table in memory as it was. In the second round this also
        // proves that the import from the original place gave exactly the original paths.
        EXPECT_EQ(mScene->GetSrcObject<KNyxBindingTable>()->CodeAbsoluteURL.Get(), files);
        fs::rename(mFolder / "project", mFolder / folder);
        mPath = mFolder / folder + "/scene.nyx";
        const KNyxScene* moved = Import();
        const auto* read = moved->GetSrcObject<KNyxBindingTable>();
        const std::string base = mFolder / folder + "/shaders/";
        EXPECT_EQ(read->CodeAbsoluteURL.Get().ConvertToFileName().View(),
                  base + "glow.fx|" + base + "part.fx");
        EXPECT_EQ(read->DescAbsoluteURL.Get().ConvertToFileName().View(), base + "glow.fx");
        // The folder gets its old name back and mPath follows before the import, because Import()
        // reads from mPath. The scene read there is the one that the next round exports.
        fs::rename(mFolder / folder, mFolder / "project");
        mPath = mFolder / "project/scene.nyx";
        mScene = Import();
    }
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
    // The option lives in the global settings and has to be set before the export in
    // ThereAndBack().
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    const KNyxScene* scene = ThereAndBack();
    // The source files and the video in mScene must be untouched. ConvertDot answers with the name
    // red.tif, but no such file may be left beside the original.
    EXPECT_EQ(ReadFile(picture), "abc");
    EXPECT_STREQ(mScene->GetSrcObject<KNyxVideo>(0)->GetFileName(), picture.c_str());
    EXPECT_FALSE(std::filesystem::exists(mFolder / "media/red.tif"));

    std::vector<std::string> contents;
    for (int i = 0; auto* video = scene->GetSrcObject<KNyxVideo>(i); ++i) {
        KString path;
        EXPECT_TRUE(mManager->GetXRefManager().GetResolvedUrl(video->Path, 0, path));
        // Find() gives a position, so any result from 0 up means that the path leads through
        // "scene.qmd" and not back to the source file.
        EXPECT_GE(path.Find("scene.qmd"), 0) << path;
        path.ReplaceAll('\\', '/');
        contents.push_back(ReadFile(path.Buffer()));
    }
    // Sorted, so that the check does not depend on the order in which the videos come back.
    std::ranges::sort(contents);
    EXPECT_EQ(contents, (std::vector<std::string>{"abc", "plain"}));
}

// Checks that embedded pictures whose names collide keep their own contents. A test that needs
// converters has to call AddConverter() first, since ExpectOwnPictures() already exports.
class EmbeddedMedia : public Nyx7Test
{
protected:
    /// Each texture has a file that holds the first three letters of its name.
    void ExpectOwnPictures(std::initializer_list<std::pair<const char*, const char*>> textures)
    {
        // Some tests put files into "more", and an output stream does not create folders.
        std::filesystem::create_directory(mFolder / "more");
        for (auto [name, file] : textures) {
            // Names need at least three letters. "oak too" and "oak" both write "oak", so these
            // two can share one file without a conflict.
            std::ofstream(mFolder / file).write(name, 3);
            KNyxTexture::Create(mScene, name)->SetFileName((mFolder / file).c_str());
        }
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
        const KNyxScene* scene = ThereAndBack();
        ASSERT_EQ(scene->GetSrcObjectCount<KNyxTexture>(), int(textures.size()));
        for (int i = 0; auto* texture = scene->GetSrcObject<KNyxTexture>(i); ++i) {
            const KString path = texture->GetFileName();
            EXPECT_GE(path.Find("scene.qmd"), 0) << path;
            ImageConverterBuffer picture;
            // A picture may come back as the plain three bytes or as a TIFF file made by a
            // converter. Three bytes are too short for a TIFF, so they are compared directly; a
            // longer file is decoded and its first pixel taken.
            const std::string content =
                ReadFile(path.Buffer()).size() > 3 && ReadFromTif(path, picture, false)
                    ? std::string(picture.GetData(), picture.GetData() + 3)
                    : ReadFile(path.Buffer());
            EXPECT_EQ(content, std::string(texture->GetName(), 3)) << path;
        }
    }

    void AddConverter(KNyxImageConverter::KConverterFunction function)
    {
        KNyxImageConverter* converter = KNyxImageConverter::Create(mManager, "");
        // Nothing is registered for "tif", so a texture such as wood.tif is embedded without this
        // function while wood.png and wood.jpg go through it.
        converter->RegisterConverterFunction("png", function);
        converter->RegisterConverterFunction("jpg", function);
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, EmbeddedMedia, testing::Values(kNyx7Formats[0]));

// ConvertDot renames both wood.png and wood.jpg to wood.tif, which is the name that the third file
// has already.
TEST_P(EmbeddedMedia, StayApartWhenTheirConverterGivesThemOneName)
{
    AddConverter(ConvertDot);
    ExpectOwnPictures({{"oak", "wood.png"}, {"ash", "wood.jpg"}, {"elm", "wood.tif"}});
}

TEST_P(EmbeddedMedia, StayApartWhenAllBecomeTiffFiles)
{
    AddConverter([](int direction, KString& fileName, ImageConverterBuffer& picture) {
        // The converter works on a copy of the name, so the caller is not told of the new
        // extension although the picture was converted.
        KString otherName = fileName;
        return ConvertDot(direction, otherName, picture);
    });
    ExpectOwnPictures(
        {{"oak", "wood.png"}, {"oak too", "wood.png"}, {"ash", "wood.jpg"}, {"elm", "wood.tif"}});
}

TEST_P(EmbeddedMedia, StayApartWhenTheyComeFromSeveralFolders)
{
    // Two base names occur in two folders each. For "b.png" the one in the subfolder comes first,
    // so the result may not depend on which of the two is met first.
    ExpectOwnPictures({{"oak", "a.png"}, {"ash", "more/a.png"}, {"elm", "more/b.png"}, {"fir", "b.png"}});
}

class OldShadingRecords : public RecordTest
{};

// Version 101 takes the single values: the color is Diffuse as it stands, the factor is 1 instead
// of the stored 0.5, and Opacity 0.25 gives a transparency of 1 - 0.25 = 0.75. Version 102 ignores
// them and reads DiffuseFactor, so the factor is 0.5 and the transparency 0.
TEST_F(OldShadingRecords, GiveMaterialsTheirColors)
{
    for (int version : {101, 102}) {
        auto* material =
            ReadText<KNyxSurfacePhong>("Material", "blinn", "Version: " + std::to_string(version) + R"(
            Properties70: {
                P: "DiffuseFactor", "double", "Number", "",0.5
                P: "Diffuse", "Vector3D", "Vector", "",0.1,0.2,0.3
                P: "Opacity", "double", "Number", "",0.25
            })");
        const bool isOld = version == 101;
        EXPECT_STREQ(material->GetShadingModel().Get(), "blinn");
        EXPECT_EQ(material->GetDiffuseColor().Get()[2] == 0.3, isOld);
        EXPECT_EQ(material->GetDiffuseFactor().Get(), isOld ? 1 : 0.5);
        EXPECT_EQ(material->GetTransparencyFactor().Get(), isOld ? 0.75 : 0);
    }
}
