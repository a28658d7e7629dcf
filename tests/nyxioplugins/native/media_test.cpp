// Pictures on their way into files and out again, as a host meets them.

#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "nyxfilesdk/utilities/images/image_converter.h"
#include "nyxfilesdk/utilities/images/tiff_file.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "tests/fault_injection.h"

#include <fstream>
#include <map>

namespace fs = std::filesystem;

namespace
{

class Media : public Nyx7Test
{
protected:
    static void Embed(bool isOn)
    {
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", isOn);
    }

    /// Its picture holds its own name.
    KString MakePicture(const std::string& name)
    {
        fs::create_directories(fs::path(mFolder / name).parent_path());
        std::ofstream(mFolder / name) << name;
        return (mFolder / name).c_str();
    }
    KNyxTexture* AddTexture(const char* name, const std::string& picture)
    {
        KNyxTexture* texture = KNyxTexture::Create(mScene, name);
        texture->SetFileName(MakePicture(picture));
        return texture;
    }
    /// Other formats hold what is seen.
    void ShowOnDoor(KNyxTexture* texture)
    {
        auto* material = KNyxSurfacePhong::Create(mScene, "oak");
        material->GetDiffuseColor().ConnectSrcObject(texture);
        KNyxMesh* mesh = KNyxMesh::Create(mScene, "door");
        mesh->InitControlPoints(3);
        mesh->InitMaterialIndices(KNyxLayerElement::eAllSame);
        mesh->BeginPolygon(0);
        for (int point = 0; point < 3; ++point)
            mesh->AddPolygon(point);
        mesh->EndPolygon();
        KNyxNode* node = KNyxNode::Create(mScene->GetRootNode(), "door");
        node->SetNodeAttribute(mesh);
        node->AddMaterial(material);
    }
    static std::string Read(const char* path)
    {
        std::string content;
        return platform::ReadFile(path, content) ? content : "missing";
    }
    static std::string GetPicture(KNyxScene* scene, const char* texture)
    {
        return Read(scene->GetTexture(texture)->GetFileName());
    }

    /// As a host finds it: it opens the path by itself.
    std::string Find(const KNyxObject& user, const KString& name) const
    {
        KString path;
        if (!mManager->GetXRefManager().GetResolvedUrl(name, user.GetDocument(), path))
            return "missing";
        std::ifstream file(path.Buffer());
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
    /// The pictures of textures, lights and users' properties: "wood: wood.png, lamp: gobo/wood.png, ".
    std::string ListPictures(const KNyxCollection& document) const
    {
        std::map<std::string, std::string> pictures;
        document.ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
            KString path;
            if (auto* texture = KNyxCast<KNyxTexture>(&object))
                pictures[object.GetName()] = Find(object, texture->GetFileName());
            else if (auto* light = KNyxCast<KNyxLight>(&object))
                pictures[object.GetName()] = Find(object, light->FileName.Get());
            else if (const KNyxProperty map = object.FindProperty("Map"); map.IsValid())
                pictures[object.GetName()] =
                    mManager->GetXRefManager().GetResolvedUrl(map, 0, path) ? Read(path) : "missing";
        });
        std::string text;
        for (const auto& [name, picture] : pictures)
            text += name + ": " + picture + ", ";
        return text;
    }
    /// What a converter does with a picture that is to be embedded.
    static int PackAsTiff(int, KString& name, ImageConverterBuffer& picture)
    {
        picture.Init(1, 1, true);
        std::fill_n(picture.GetData(), 3, 'x');
        picture.SetOriginalFormat(false);
        name = ChangeFileExtension(name, ".tif");
        return 0;
    }
    bool CanSave(KNyxScene* scene) const
    {
        const KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(mManager, ""));
        exporter->SetFileFormat(mFormat);
        return exporter->Initialize(mPath.c_str()) && exporter->Export(scene);
    }
    void AddMap(const char* name, const KString& url)
    {
        KNyxProperty::Create(KNyxNode::Create(mScene->GetRootNode(), name), "Map", DTXRefUri).Set(url);
    }
    void AddLight(const char* name, const KString& gobo)
    {
        auto* light = KNyxLight::Create(mScene, name);
        light->FileName.Set(gobo);
        KNyxNode::Create(mScene->GetRootNode(), "lamp")->SetNodeAttribute(light);
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, Media, testing::Values(kNyx7Formats[0], kNyx7Formats[1], kNyx6Formats[0]));

} // namespace

TEST_P(Media, AreExtractedPastLinksAndReachTheirTextures)
{
    Embed(true);
    AddTexture("wood", "x.png");
    AddTexture("key", "authorized_keys");
    Export(mScene);
    fs::remove(mFolder / "x.png");
    fs::remove(mFolder / "authorized_keys");
    const KString victim = MakePicture("user/x.png");
    for (auto [link, target] : {std::pair("scene.qmd/x.png", "../user/x.png"), {"scene.qmd", "user"}}) {
        fs::remove_all(mFolder / "scene.qmd");
        fs::create_directories(fs::path(mFolder / link).parent_path());
        fs::create_symlink(target, mFolder / link);
        KNyxScene* scene = Import();
        EXPECT_EQ(GetPicture(scene, "wood"), "x.png") << link;
        EXPECT_EQ(GetPicture(scene, "key"), "authorized_keys") << link;
        EXPECT_EQ(Read(victim), "user/x.png") << link;
        const fs::directory_iterator files(mFolder / "user");
        EXPECT_EQ(std::distance(begin(files), end(files)), 1) << "a stranger could log in";
    }

    // Studios keep their media behind links. There each file stays one, and leaves the scene when that is
    // saved without media.
    const auto countFiles = [&] {
        const fs::recursive_directory_iterator files(mFolder / "user");
        return std::count_if(begin(files), end(files),
                             [](const auto& file) { return file.is_regular_file(); });
    };
    const auto count = countFiles();
    for (const bool isEmbedding : {true, true, false}) {
        Embed(isEmbedding);
        Export(Import());
    }
    EXPECT_EQ(countFiles(), count);
    EXPECT_EQ(GetPicture(Import(), "key"), "authorized_keys");
    Embed(true);
    Export(Import());
    fs::remove_all(mFolder / "user");
    EXPECT_EQ(GetPicture(Import(), "key"), "authorized_keys");
}

TEST_P(Media, GoIntoTheFileByTheOptionOfAllFormats)
{
    AddTexture("wood", "wood.png");
    for (const bool isOn : {false, true}) {
        MakePicture("wood.png");
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|IncludeGrp|EmbedTexture", isOn);
        Export(mScene);
        fs::remove(mFolder / "wood.png");
        EXPECT_EQ(GetPicture(Import(), "wood"), isOn ? "wood.png" : "missing");
    }
}

TEST_P(Media, FollowTheNameThatATextureIsGiven)
{
    KNyxTexture* alone = AddTexture("alone", "one.png");
    KNyxTexture* first = AddTexture("first", "one.png");
    Export(mScene);
    KNyxTexture* second = KNyxTexture::Create(mScene, "second");
    second->ConnectSrcObject(first->GetSrcObject<KNyxVideo>());
    alone->SetFileName((mFolder / "elsewhere/one.png").c_str());
    first->SetFileName(MakePicture("two.png"));
    KNyxScene* scene = ThereAndBack();
    EXPECT_STREQ(scene->GetTexture("alone")->GetFileName(), alone->GetFileName());
    EXPECT_EQ(GetPicture(scene, "first"), "two.png");
    EXPECT_EQ(GetPicture(scene, "second"), "one.png");
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxVideo>(), 3);

    // A new name of the video still counts.
    first->GetSrcObject<KNyxVideo>()->Path.Set(nyxURI(MakePicture("three.png")));
    EXPECT_EQ(GetPicture(ThereAndBack(), "first"), "three.png");

    // With several videos the last one counts, and a new name of the texture.
    KNyxVideo* further = KNyxVideo::Create(mScene, "further");
    further->SetFileName(MakePicture("four.png"));
    first->ConnectSrcObject(further);
    Embed(true);
    EXPECT_EQ(GetPicture(ThereAndBack(), "first"), "four.png");
    first->SetFileName(MakePicture("five.png"));
    EXPECT_EQ(GetPicture(ThereAndBack(), "first"), "five.png");
}

TEST_P(Media, OfCopiesAreThoseThatTheirOriginalsShow)
{
    AddTexture("wood", "one.png");
    AddLight("lamp", MakePicture("one.png"));
    Export(mScene);
    const fs::path file = mFolder / "original.nyx";
    fs::copy_file(mPath, file);
    for (auto type : {KNyxObject::eCloneCopy, KNyxObject::eCloneInstance}) {
        for (const bool isElsewhere : {false, true}) {
            SCOPED_TRACE(testing::Message() << type << isElsewhere);
            fs::copy_file(file, mPath, fs::copy_options::overwrite_existing);
            KNyxScene* scene = Import();
            KNyxScene* target = isElsewhere ? KNyxScene::Create(mManager, "other") : scene;
            KNyxTexture* wood = scene->GetTexture("wood");
            KNyxLight* lamp = scene->GetSrcObject<KNyxLight>();
            wood->SetFileName(MakePicture("two.png"));
            lamp->FileName.Set(MakePicture("two.png"));
            for (KNyxObject* user : std::initializer_list<KNyxObject*>{wood, lamp->GetNode()}) {
                KCloneNyxObject(user, target, KNyxCloneManager::sConnectToClone, 0, type, {}, 255)
                    ->SetName("copy");
            }
            for (int i = 0; const auto* texture = target->GetTexture(i); ++i)
                EXPECT_EQ(Read(texture->GetFileName()), "two.png");
            for (int i = 0; const auto* light = target->GetSrcObject<KNyxLight>(i); ++i)
                EXPECT_EQ(Read(light->FileName.Get()), "two.png");
            Export(target);
            EXPECT_EQ(ListPictures(*Import()).find("one.png"), std::string::npos);
        }
    }
}

TEST_P(Media, AreFoundAfterTheirProjectWasMoved)
{
    Embed(false);
    AddTexture("wood", "old/maps/w.png");
    KNyxCache* cache = KNyxCache::Create(mScene, "waves");
    cache->CacheAbsoluteFileName.Set(MakePicture("old/waves.pc2"));
    cache->CacheFileName.Set("waves.pc2"); // from another scene's folder
    KNyxCache::Create(mScene, "sand")->CacheAbsoluteFileName.Set(MakePicture("old/sand.pc2"));
    fs::create_directory(mFolder / "old/shots");
    mPath = mFolder / "old/shots/scene.nyx";
    Export(mScene);
    EXPECT_STREQ(cache->CacheFileName.Get(), "waves.pc2");
    fs::rename(mFolder / "old", mFolder / "new");
    mPath = mFolder / "new/shots/scene.nyx";
    // Somebody works on the scene before its pictures arrive.
    fs::rename(mFolder / "new/maps", mFolder / "late");
    mScene = Import();
    Export(mScene);
    Export(mScene);
    fs::rename(mFolder / "late", mFolder / "new/maps");
    mScene = Import();
    for (const char* name : {"waves", "sand"})
        EXPECT_EQ(Read(KNyxCast<KNyxCache>(mScene->FindSrcObject(name))->CacheAbsoluteFileName.Get()),
                  std::string("old/") + name + ".pc2");
    Embed(true);
    Export(mScene);
    EXPECT_STREQ(mScene->GetTexture("wood")->GetRelativeFileName(), "..\\maps\\w.png");
    fs::remove_all(mFolder / "new/maps");
    EXPECT_EQ(GetPicture(Import(), "wood"), "old/maps/w.png");
}

TEST_P(Media, ThatTexturesShareHaveOneWayFromEachFile)
{
    KNyxTexture* first = AddTexture("first", "in/wood.png");
    fs::create_directory(mFolder / "out");
    for (const char* file : {"in/scene.nyx", "out/scene.nyx"}) {
        mPath = mFolder / file;
        Export(mScene);
        KNyxTexture::Create(mScene, file)->ConnectSrcObject(first->GetSrcObject<KNyxVideo>());
    }
    EXPECT_EQ(Read(mPath.c_str()).find("\"wood.png\""), std::string::npos) << "as seen from the first file";
}

TEST_P(Media, OfACopiedProjectAreItsOwn)
{
    Embed(false);
    AddTexture("wood", "house/maps/w.png");
    AddLight("lamp", MakePicture("house/maps/gobo.png"));
    fs::create_directory(mFolder / "house/shots");
    mPath = mFolder / "house/shots/scene.nyx";
    Export(mScene);
    fs::copy(mFolder / "house", mFolder / "villa", fs::copy_options::recursive);
    // A scene that is saved in another project keeps its pictures. One that is copied by hand shows those
    // that lie alike.
    MakePicture("other/maps/w.png"), fs::create_directory(mFolder / "other/shots");
    fs::copy(mPath, mFolder / "other/shots/copied.nyx");
    mPath = mFolder / "other/shots/scene.nyx";
    Export(mScene);
    EXPECT_EQ(ListPictures(*Import()), "lamp: house/maps/gobo.png, wood: house/maps/w.png, ");
    mPath = mFolder / "other/shots/copied.nyx";
    EXPECT_EQ(ListPictures(*Import()), "lamp: house/maps/gobo.png, wood: other/maps/w.png, ");
    std::ofstream(mFolder / "villa/maps/w.png") << "repainted";
    mPath = mFolder / "villa/shots/scene.nyx";
    Export(Import());
    EXPECT_EQ(ListPictures(*Import()), "lamp: house/maps/gobo.png, wood: repainted, ");
    fs::remove_all(mFolder / "house");
    EXPECT_EQ(ListPictures(*Import()), "lamp: house/maps/gobo.png, wood: repainted, ");

    // Pictures that are collected in another folder leave the former one free.
    mScene = Import();
    fs::copy(mFolder / "villa/maps/w.png", mFolder / "villa/w.png");
    mScene->GetTexture("wood")->GetSrcObject<KNyxVideo>()->SetFileName((mFolder / "villa/w.png").c_str());
    Export(mScene);
    fs::remove(mFolder / "villa/maps/w.png");
    fs::rename(mFolder / "villa", mFolder / "sent");
    mPath = mFolder / "sent/shots/scene.nyx";
    EXPECT_EQ(GetPicture(Import(), "wood"), "repainted");
}

TEST_P(Media, OfACacheThatWasMadeAnewAreTheNewOnes)
{
    Embed(false);
    const KString former = MakePicture("waves_1.pc2"), path = (mFolder / "waves_2.pc2").c_str();
    fs::copy(former.Buffer(), path.Buffer()); // they may begin alike
    KNyxCache::Create(mScene, "waves")->CacheAbsoluteFileName.Set(former);
    mScene = ThereAndBack();
    mScene->GetSrcObject<KNyxCache>()->CacheAbsoluteFileName.Set(path);
    EXPECT_EQ(ThereAndBack()->GetSrcObject<KNyxCache>()->CacheAbsoluteFileName.Get(), path);
}

TEST_P(Media, OfPlacedCachesFollowTheirLibraryInACopiedProject)
{
    Embed(false);
    auto* waves = KNyxCache::Create(KNyxLibrary::Create(mManager, "sims"), "waves");
    waves->CacheAbsoluteFileName.Set(MakePicture("house/waves.pc2"));
    waves->CacheFileName.Set("waves.pc2");
    waves->Clone(mScene, KNyxObject::eCloneInstance);
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|COLLAPSE EXTERNALS", false);
    mPath = mFolder / "house/scene.nyx";
    Export(mScene);
    fs::copy(mFolder / "house", mFolder / "villa");
    mPath = mFolder / "villa/scene.nyx";
    Export(mScene);
    const KNyxScene* scene = Import();
    waves->CacheAbsoluteFileName.Set("waves_2.pc2");
    EXPECT_STREQ(scene->GetSrcObject<KNyxCache>()->CacheAbsoluteFileName.Get(), "waves_2.pc2");
}

TEST_P(Media, StayThoseOfTheProjectWhenASceneComesBackFromACopy)
{
    Embed(false);
    AddTexture("wood", "house/maps/w.png");
    AddLight("lamp", MakePicture("house/maps/gobo.png"));
    const KString shader = MakePicture("house/maps/glow.fx");
    KNyxBindingTable::Create(mScene, "glow")->DescAbsoluteURL.Set(nyxURI(shader));
    fs::create_directory(mFolder / "house/shots");
    mPath = mFolder / "house/shots/scene.nyx";
    Export(mScene);
    fs::copy(mFolder / "house", mFolder / "backup", fs::copy_options::recursive);
    mPath = mFolder / "backup/shots/scene.nyx";
    Export(Import()); // a colleague has worked there
    mScene = Import();
    mPath = mFolder / "house/shots/scene.nyx";
    Export(mScene);
    EXPECT_STREQ(mScene->GetTexture("wood")->GetFileName(), (mFolder / "house/maps/w.png").c_str());
    Export(mScene);
    fs::remove_all(mFolder / "backup");
    EXPECT_EQ(ListPictures(*Import()), "lamp: house/maps/gobo.png, wood: house/maps/w.png, ");
    EXPECT_EQ(Import()->GetSrcObject<KNyxBindingTable>()->DescAbsoluteURL.Get().ConvertToFileName(), shader);
    Export(mScene); // which is still open
    EXPECT_EQ(ListPictures(*Import()), "lamp: house/maps/gobo.png, wood: house/maps/w.png, ");
}

TEST_P(Media, AreFoundWhenTheirProjectHadTwoNames)
{
    Embed(false);
    const char* names[] = {"disk/show", "show"}; // the second leads to the first
    for (const int scene : {0, 1}) {
        AddTexture("wood", "disk/show/maps/w.png");
        fs::create_directory_symlink("disk/show", mFolder / "show");
        mScene->GetTexture("wood")->SetFileName((mFolder / names[1 - scene] + "/maps/w.png").c_str());
        fs::create_directory(mFolder / "disk/show/shots");
        mPath = mFolder / names[scene] + "/shots/scene.nyx";
        Export(mScene);
        fs::remove(mFolder / "show");
        fs::rename(mFolder / "disk/show", mFolder / "archive");
        mPath = mFolder / "archive/shots/scene.nyx";
        EXPECT_EQ(GetPicture(Import(), "wood"), "disk/show/maps/w.png") << names[scene];
        fs::remove_all(mFolder / "archive");
        mScene = KNyxScene::Create(mManager, "");
    }
}

TEST_P(Media, OfShadersAreFoundByOneNameAlone)
{
    Embed(false);
    const nyxURI first(MakePicture("old/first.fx")), file(MakePicture("old/glow.fx"));
    KNyxBindingTable* full = KNyxBindingTable::Create(mScene, "full");
    full->DescAbsoluteURL.Set(first), full->CodeAbsoluteURL.Set(first);
    KNyxBindingTable* relative = KNyxBindingTable::Create(mScene, "relative");
    relative->DescRelativeURL.Set(nyxURI("old/glow.fx")),
        relative->CodeRelativeURL.Set(nyxURI("old/glow.fx"));
    const char* address = "http://server/glow.fx";
    KNyxBindingTable::Create(mScene, "web")->CodeRelativeURL.Set(nyxURI(address));
    mScene = ThereAndBack();
    full = KNyxCast<KNyxBindingTable>(mScene->FindSrcObject("full"));
    full->DescAbsoluteURL.Set(file), full->CodeAbsoluteURL.Set(file);
    fs::create_directory(mFolder / "old/shots");
    mPath = mFolder / "old/shots/scene.nyx";
    Export(mScene);
    fs::rename(mFolder / "old", mFolder / "new");
    mPath = mFolder / "new/shots/scene.nyx";
    KNyxScene* moved = Import();
    full = KNyxCast<KNyxBindingTable>(moved->FindSrcObject("full"));
    relative = KNyxCast<KNyxBindingTable>(moved->FindSrcObject("relative"));
    for (const KNyxProperty& url :
         std::initializer_list<KNyxProperty>{full->DescAbsoluteURL, full->CodeAbsoluteURL,
                                             relative->DescRelativeURL, relative->CodeRelativeURL})
        EXPECT_EQ(Find(*url.GetNyxObject(), KNyxXRefManager::GetUrl(url, 0)), "old/glow.fx") << url.GetName();
    const auto* web = KNyxCast<KNyxBindingTable>(moved->FindSrcObject("web"));
    EXPECT_EQ(KNyxXRefManager::GetUrl(web->CodeRelativeURL, 0), address);
}

TEST_P(Media, OfAnotherMachineMayComeLater)
{
    Embed(false);
    KNyxTexture* texture = KNyxTexture::Create(mScene, "wood");
    texture->SetFileName("C:\\jobs\\house\\maps\\wood.png");
    texture->SetRelativeFileName("maps/wood.png");
    Export(mScene);
    Export(mScene);
    MakePicture("maps/wood.png");
    EXPECT_EQ(GetPicture(Import(), "wood"), "maps/wood.png");
}

TEST_P(Media, AreFoundWhereTheirNamesDifferInCase)
{
    Embed(false);
    AddTexture("wood", "sent/Maps/Wood.PNG");
    KNyxCache* cache = KNyxCache::Create(mScene, "waves");
    cache->CacheAbsoluteFileName.Set(MakePicture("sent/Maps/Waves.pc2"));
    cache->CacheFileName.Set("Maps/Waves.pc2");
    mPath = mFolder / "sent/scene.nyx";
    Export(mScene);
    fs::rename(mFolder / "sent", mFolder / "here");
    fs::rename(mFolder / "here/Maps/Wood.PNG", mFolder / "here/Maps/wood.png");
    fs::rename(mFolder / "here/Maps", mFolder / "here/MAPS");
    mPath = mFolder / "here/scene.nyx";
    const KNyxScene* scene = Import();
    EXPECT_EQ(Read(scene->GetTexture(0)->GetFileName()), "sent/Maps/Wood.PNG");
    EXPECT_EQ(Read(scene->GetSrcObject<KNyxCache>()->CacheAbsoluteFileName.Get()), "sent/Maps/Waves.pc2");
}

TEST_P(Media, AreFoundWhenTheirFolderIsRenamedWithTheScene)
{
    Embed(true);
    AddTexture("wood", "wood.png");
    KNyxScene* scene = ThereAndBack();
    fs::remove(mFolder / "wood.png");
    Embed(false);
    Export(scene);
    fs::rename(mFolder / "scene.nyx", mFolder / "villa.nyx");
    fs::rename(mFolder / "scene.qmd", mFolder / "villa.qmd");
    mPath = mFolder / "villa.nyx";
    EXPECT_EQ(GetPicture(Import(), "wood"), "wood.png");
}

TEST_P(Media, ComeOutOfTheFileThatHasThemAsTheyWereLast)
{
    Embed(true);
    KNyxTexture* first = AddTexture("first", "wood.png");
    mPath = mFolder / "older.nyx";
    Export(mScene);
    first->SetFileName(MakePicture("other.png"));
    std::ofstream(AddTexture("second", "wood.png")->GetFileName()) << "new";
    mPath = mFolder / "scene.nyx";
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    EXPECT_EQ(GetPicture(ThereAndBack(), "second"), "new");
}

TEST_P(Media, ComeAlongWithTheLibrariesInside)
{
    Embed(true);
    KNyxTexture::Create(KNyxLibrary::Create(mScene, "paints"), "wood")->SetFileName(MakePicture("wood.png"));
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    const auto* library = Import()->GetSrcObject<KNyxDocument>();
    EXPECT_EQ(Read(library->GetSrcObject<KNyxTexture>()->GetFileName()), "wood.png");
}

TEST_P(Media, ThatAnotherUserHasUnpackedBeforeAreFound)
{
    if (IsVersion6() && IsText())
        return; // holds none
    Embed(true);
    AddTexture("wood", "wood.png");
    if (!IsVersion6())
        AddMap("user", MakePicture("map.png"));
    fs::permissions(mFolder / "", fs::perms(0755)); // for others to read
    for (std::string content : {"old", "new"}) {
        for (const char* name : {"wood.png", "map.png"})
            std::ofstream(mFolder / name) << content;
        Export(mScene);
        fs::remove(mFolder / "wood.png"), fs::remove(mFolder / "map.png");
        if (content == "old")
            Import(); // makes the folder of media
        const KOrdinaryUser colleague;
        const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        ASSERT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(scene));
        KString message;
        importer->GetMessage(message);
        EXPECT_STREQ(message, "");
        EXPECT_EQ(ListPictures(*scene), IsVersion6() ? "wood: " + content + ", "
                                                     : "user: " + content + ", wood: " + content + ", ");
    }
}

TEST_P(Media, ThatFoundNoRoomComeOutOfTheirFileLater)
{
    Embed(true);
    for (const char* name : {"wood", "second"}) // which share the picture
        AddTexture(name, "wood.png");
    std::string pictures = "second: wood.png, wood: wood.png, ";
    if (!IsVersion6()) {
        AddMap("user", MakePicture("map.png"));
        pictures = "second: wood.png, user: map.png, wood: wood.png, ";
    }
    Export(mScene);
    fs::remove(mFolder / "wood.png"), fs::remove(mFolder / "map.png");
    MakePicture("scene.qmd/wood.png"), std::ofstream(mFolder / "scene.qmd/wood.png") << "older";
    const std::string first = mPath;
    for (const char* file : {"other.nyx", "scene.nyx"}) {
        mPath = first;
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        ASSERT_TRUE((KFullDisk(4), importer->Initialize(mPath.c_str()) && importer->Import(scene)));
        KString message;
        importer->GetMessage(message);
        EXPECT_NE(message.View().find("was not extracted"), std::string::npos) << message;
        EXPECT_EQ(ListPictures(*scene).find("older"), std::string::npos);
        mPath = mFolder / file;
        Export(scene);
        EXPECT_EQ(ListPictures(*scene), pictures);
        EXPECT_EQ(ListPictures(*Import()), pictures);
    }
}

TEST_P(Media, ThatSomebodyCleansUpAreNotLostWithTheirFile)
{
    Embed(true);
    AddTexture("wood", "wood.png");
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    auto cleanUp = [&] { fs::remove_all(mFolder / "scene.qmd"), fs::remove_all(mFolder / "other.qmd"); };
    for (const bool isSavedBefore : {false, true}) {
        mScene = Import();
        if (isSavedBefore)
            Export(mScene);
        cleanUp();
        Export(mScene);
        cleanUp();
        EXPECT_EQ(GetPicture(Import(), "wood"), "wood.png");
    }
    // The former file may go, too, once there is another.
    const std::string first = mPath;
    mScene = Import();
    mPath = mFolder / "other.nyx";
    Export(mScene);
    cleanUp(), fs::remove(first);
    Export(mScene);
    cleanUp();
    EXPECT_EQ(GetPicture(Import(), "wood"), "wood.png");

    // Nothing is in the way once the file holds them no more.
    mScene = Import();
    Embed(false);
    Export(mScene);
    cleanUp();
    EXPECT_TRUE(CanSave(mScene));
}

TEST_P(Media, ComeOutOfAnOlderFileWhenAnotherSceneHasReplacedTheLast)
{
    Embed(true);
    AddTexture("wood", "wood.png");
    for (const char* file : {"older.nyx", "last.nyx"}) {
        mPath = mFolder / file;
        Export(mScene);
    }
    Export(KNyxScene::Create(mManager, "other"));
    fs::remove(mFolder / "wood.png");
    mPath = mFolder / "new.nyx";
    EXPECT_EQ(GetPicture(ThereAndBack(), "wood"), "wood.png");
}

TEST_P(Media, MayHaveABarInTheirNames)
{
    Embed(true);
    AddTexture("oak", "web/oak | free.png");
    Export(mScene);
    fs::remove_all(mFolder / "web");
    fs::remove_all(mFolder / "scene.qmd");
    EXPECT_EQ(GetPicture(Import(), "oak"), "web/oak | free.png");

    Embed(false);
    AddTexture("ash", "old/trees | free/ash.png");
    mPath = mFolder / "old/scene.nyx";
    Export(mScene);
    fs::rename(mFolder / "old", mFolder / "new");
    mPath = mFolder / "new/scene.nyx";
    EXPECT_EQ(GetPicture(Import(), "ash"), "old/trees | free/ash.png");
}

TEST_P(Media, StayInTheFileWhenTheirOriginalsAreRemoved)
{
    Embed(true);
    AddTexture("first", "a/wood.png");
    AddTexture("second", "b/wood.png");
    AddLight("lamp", MakePicture("gobo.png"));
    std::string pictures = "first: a/wood.png, lamp: gobo.png, second: b/wood.png, ";
    if (!IsVersion6()) {
        AddMap("user", MakePicture("c/wood.png"));
        pictures += "user: c/wood.png, ";
    }
    const std::string scene = mFolder / "scene.nyx", other = mFolder / "other.nyx";
    // What is saved, and what is removed before.
    const std::pair<std::string, std::vector<const char*>> steps[] = {
        {scene, {}},
        {scene, {"a", "b", "c", "gobo.png"}},
        {scene, {"scene.qmd"}},
        {other, {"scene.qmd"}},
        {scene, {"scene.qmd", "other.qmd"}},
        {other, {"scene.qmd", "other.nyx"}},
    };
    for (int i = 0; const auto& [file, removed] : steps) {
        SCOPED_TRACE(++i);
        for (const char* name : removed)
            fs::remove_all(mFolder / name);
        mPath = file;
        Export(mScene);
        EXPECT_EQ(ListPictures(*mScene), pictures);
        // Another machine has the file alone.
        const std::string folder = mFolder / std::to_string(i);
        fs::create_directory(folder);
        fs::copy(file, mPath = folder + "/scene.nyx");
        EXPECT_EQ(ListPictures(*Import()), pictures);
    }
    // A file that somebody has damaged since, or given another password, can't give them back, and stays.
    fs::remove_all(mFolder / "scene.qmd"), fs::remove_all(mFolder / "other.qmd"), fs::remove(scene);
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "first");
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    mPath = other;
    Export(mScene);
    if (!IsText()) {
        fs::remove_all(mFolder / "other.qmd");
        const std::string bytes = Read(other.c_str());
        settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "second");
        EXPECT_FALSE(CanSave(mScene));
        EXPECT_EQ(Read(other.c_str()), bytes);
        settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "first");
        EXPECT_TRUE(CanSave(mScene));
    }
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", false);
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "");
    fs::remove_all(mFolder / "other.qmd");
    std::ofstream(other) << "damaged";
    EXPECT_FALSE(CanSave(mScene));
    EXPECT_EQ(Read(other.c_str()), "damaged");
}

TEST_P(Media, OfInstancesStayInTheFileWhenTheLibraryHasLostThem)
{
    if (IsVersion6()) // whose files lead to the library alone
        return;
    Embed(true);
    KNyxTexture* texture = KNyxTexture::Create(KNyxLibrary::Create(mManager, "library"), "wood");
    texture->SetFileName(MakePicture("wood.png"));
    texture->Clone(mScene, texture->eCloneInstance)->SetName("instance");
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    Export(mScene);
    fs::remove_all(mFolder / "scene.qmd");
    EXPECT_EQ(ListPictures(*Import()).substr(0, 20), "instance: wood.png, ");
}

TEST_P(Media, WithoutAPlaceBesideTheirFileGoIntoTheNextFile)
{
    Embed(true);
    ShowOnDoor(AddTexture("wood", "wood.png"));
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    fs::create_directory(mFolder / "elsewhere");
    fs::create_directory_symlink("elsewhere", mFolder / "scene.qmd");
    KNyxScene* scene = Import();
    Embed(false);
    mFormat = mManager->GetIOPluginRegistry()->FindWriterIDByExtension("dae");
    mPath = mFolder / "mine.dae"; // which has them beside it
    Export(scene);
    EXPECT_EQ(Read((mFolder / "wood.png").c_str()), "wood.png");
    fs::remove(mFolder / "wood.png");
    mFormat = GetParam();
    mPath = mFolder / "mine.nyx";
    Export(scene);
    fs::remove_all(fs::path(scene->GetTexture("wood")->GetFileName().Buffer()).parent_path());
    EXPECT_EQ(GetPicture(Import(), "wood"), "wood.png");
}

TEST_P(Media, AndTemplatesThatFoundNoRoomComeOutOfTheirFileLater)
{
    if (!IsVersion6()) // which alone embeds them
        return;
    Embed(true);
    KNyxContainer* container = KNyxContainer::Create(mScene, "");
    container->TemplatePath.Set(MakePicture("box.template"));
    Export(mScene);
    fs::remove(mFolder / "box.template");
    KNyxScene* scene = (KFullDisk(4), Import());
    Export(scene);
    EXPECT_EQ(Read(Import()->GetSrcObject<KNyxContainer>()->TemplatePath.Get()), "box.template");
}

TEST_P(Media, ThatFoundNoRoomAreNotTakenForOlderOnes)
{
    Embed(true);
    AddTexture("wood", "wood.png");
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    fs::create_directory(mFolder / "scene.qmd");
    std::ofstream(mFolder / "scene.qmd/wood.png") << "old";
    KNyxScene* scene = (KFullDisk(2), Import());
    EXPECT_EQ(GetPicture(scene, "wood"), "missing");
    Export(scene);
    EXPECT_EQ(GetPicture(Import(), "wood"), "wood.png");
}

TEST_P(Media, AreInTheFileOnceWhereItHasNoRoomForMore)
{
    Embed(true);
    const std::string text(100'000, 'x');
    for (const char* name : {"a.png", "b.png"}) {
        AddTexture(name, name);
        std::ofstream(mFolder / name) << name << text;
    }
    const KSmallFiles limits(300'000, 150'000);
    Export(mScene);
    for (const char* name : {"a.png", "b.png"}) {
        fs::remove(mFolder / name);
        EXPECT_EQ(GetPicture(Import(), name), name + text);
    }

    mScene->Clear();
    AddTexture("film", "film.mov");
    const KSmallFiles tooSmall(300'000, 3);
    KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
    exporter->SetFileFormat(mFormat);
    EXPECT_TRUE(exporter->Initialize(mPath.c_str()) && exporter->Export(mScene));
    EXPECT_EQ(exporter->GetLastErrorID(), KNyxIO::eEmbeddedOutOfSpace);
    EXPECT_NE(KString(exporter->GetLastErrorString()).Find("film.mov\" is larger than 2 GiB"), -1);
}

TEST_P(Media, ThatCantBeEmbeddedAreNamed)
{
    Embed(true);
    if (IsVersion6()) {
        mFormat = kNyx6Formats[1]; // text
        AddTexture("wood", "left.png");
    } else {
        KNyxContainer::Create(mScene, "")->TemplatePath.Set(MakePicture("left.template"));
    }
    KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
    exporter->SetFileFormat(mFormat);
    EXPECT_TRUE(exporter->Initialize(mPath.c_str()) && exporter->Export(mScene));
    EXPECT_EQ(exporter->GetLastErrorID(), KNyxIO::eEmbeddedOutOfSpace);
    EXPECT_NE(KString(exporter->GetLastErrorString()).Find("left."), -1) << exporter->GetLastErrorString();
}

TEST_P(Media, BringALightTheGoboThatItWasGivenLast)
{
    Embed(true);
    KNyxLight* light = KNyxLight::Create(mScene, "light");
    KNyxNode::Create(mScene->GetRootNode(), "lamp")->SetNodeAttribute(light);
    // The last three differ from those before in case, or in the folder alone.
    for (const std::string name : {"one.png", "two.png", "Two.png", "a/Two.png", "b/Two.png"}) {
        const KString path = MakePicture(name);
        light->FileName.Set(name == "a/Two.png" ? KString(name.c_str()) : path);
        Export(mScene);
        fs::remove(mFolder / name);
        EXPECT_EQ(Read(Import()->GetSrcObject<KNyxLight>()->FileName.Get()), name);
    }
}

TEST_P(Media, ReachTheirLightsWhateverTheirVideosAreCalled)
{
    Embed(true);
    AddLight("light", MakePicture("moon.png"));
    Export(mScene);
    mScene->GetSrcObject<KNyxVideo>()->SetName("level_moon_png");
    Export(mScene);
    fs::remove(mFolder / "moon.png");
    KNyxScene* scene = Import();
    EXPECT_EQ(ListPictures(*scene), "light: moon.png, ");
    EXPECT_EQ(Read(scene->GetSrcObject<KNyxLight>()->FileName.Get()), "moon.png");
}

TEST_P(Media, OfAProjectAreItsOwnWhereverItsHostWorks)
{
    const KAtEnd goBack{[former = fs::current_path()] { fs::current_path(former); }};
    MakePicture("in/maps/wood.png"), MakePicture("other/maps/wood.png");
    AddTexture("wood", "in/maps/wood.png")->SetFileName("maps/wood.png");
    AddLight("lamp", "maps/wood.png");
    Embed(false);
    // Saved as "scene.nyx" or under its full name, and copied while the former project stays.
    for (const std::string& name : {std::string("scene.nyx"), mFolder / "in/scene.nyx"}) {
        fs::current_path(mFolder / "in");
        mPath = name;
        Export(mScene);
        fs::current_path(mFolder / "other");
        EXPECT_EQ(ListPictures(*mScene), "lamp: in/maps/wood.png, wood: in/maps/wood.png, ") << name;

        MakePicture("copy/maps/wood.png");
        fs::copy(mFolder / "in/scene.nyx", mFolder / "copy/scene.nyx");
        mPath = mFolder / "copy/scene.nyx";
        EXPECT_EQ(ListPictures(*Import()), "lamp: copy/maps/wood.png, wood: copy/maps/wood.png, ") << name;
        fs::remove_all(mFolder / "copy");
    }
}

TEST_P(Media, OfLibrariesInsideAFileAreThoseBesideIt)
{
    if (IsVersion6()) // which has no libraries inside
        return;
    const KAtEnd goBack{[former = fs::current_path()] { fs::current_path(former); }};
    MakePicture("in/maps/wood.png"), MakePicture("other/maps/wood.png");
    KNyxLibrary* library = KNyxLibrary::Create(mManager, "library");
    library->GetDocumentInfo()->SrcDocumentUrl.Set(nyxURI((mFolder / "in/library.nyx").c_str()));
    KNyxTexture::Create(library, "wood")->SetFileName("maps/wood.png");
    KNyxLibrary* inner = KNyxLibrary::Create(mScene, "inner");
    inner->GetDocumentInfo()->SrcDocumentUrl.Set(nyxURI("inner.nyx"));
    KNyxTexture::Create(inner, "oak")->SetFileName("maps/wood.png");
    Embed(false);
    fs::current_path(mFolder / "in");
    mPath = "scene.nyx";
    Export(mScene); // so that the instance has a relative name, too
    library->GetSrcObject<KNyxTexture>()->Clone(mScene, KNyxObject::eCloneInstance);
    Export(mScene);
    fs::current_path(mFolder / "other");
    mPath = mFolder / "in/scene.nyx";
    EXPECT_EQ(ListPictures(*Import()), "oak: in/maps/wood.png, wood: in/maps/wood.png, ");
}

TEST_P(Media, ThatAreMissingAreNotThoseOfTheWorkingFolder)
{
    Embed(true);
    MakePicture("elsewhere/maps/wood.png");
    const KAtEnd goBack{[former = fs::current_path()] { fs::current_path(former); }};
    fs::current_path(mFolder / "elsewhere");
    AddTexture("wood", "maps/wood.png");
    fs::remove(mFolder / "maps/wood.png");
    EXPECT_EQ(GetPicture(ThereAndBack(), "wood"), "missing");
    if (IsVersion6()) // which embeds no files of users
        return;

    // What found no room comes out of its file, and not out of the working folder.
    mScene->GetTexture("wood")->Destroy();
    AddMap("user", "maps/wood.png");
    MakePicture("maps/wood.png");
    Export(mScene);
    fs::remove(mFolder / "maps/wood.png");
    KNyxScene* scene = (KFullDisk(4), Import());
    Export(scene);
    EXPECT_EQ(ListPictures(*Import()), "user: maps/wood.png, ");
}

TEST_P(Media, StayWithTheirSceneWhereverItIsSaved)
{
    for (const char* name : {"beside.png", "maps/a/wood.png", "maps/b/wood.png"}) {
        MakePicture(std::string("in/") + name);
        KNyxTexture::Create(mScene, name)->SetFileName(name);
    }
    MakePicture("in/gobo/wood.png");
    AddLight("light", "gobo/wood.png");
    std::string pictures =
        "beside.png: in/beside.png, light: in/gobo/wood.png, maps/a/wood.png: in/maps/a/wood.png, "
        "maps/b/wood.png: in/maps/b/wood.png, ";
    const char* const places[] = {"in", "out", "far/away"};
    for (const std::string folder : {"out", "far/away", "far/away/copy.qmd"}) // others in the way
        MakePicture(folder + "/beside.png");
    for (const bool isPacked : {false, true}) {
        const std::string first = mFolder / (isPacked ? "out/packed.nyx" : "in/scene.nyx");
        mPath = first;
        Embed(isPacked);
        if (isPacked && !IsVersion6()) { // which embeds no files of users
            AddMap("user", MakePicture("in/own/wood.png"));
            pictures += "user: in/own/wood.png, ";
        }
        Export(mScene);
        EXPECT_EQ(ListPictures(*mScene), pictures);
        if (isPacked) {
            for (const char* name : {"in/beside.png", "in/maps", "in/gobo", "in/own"})
                fs::remove_all(mFolder / name);
        }
        for (int order = 0; order < 6; ++order) {
            mPath = first;
            mScene = Import();
            EXPECT_EQ(ListPictures(*mScene), pictures) << isPacked;
            for (int i = 0; i < 5; ++i) {
                SCOPED_TRACE(std::to_string(isPacked) + ", order " + std::to_string(order) + ", " +
                             std::to_string(i));
                Embed((order + i) & 1);
                mPath = mFolder / places[(1 + i * order / 2) % 3] + "/copy.nyx";
                Export(mScene);
                EXPECT_EQ(ListPictures(*mScene), pictures) << "saved";
                mScene = Import();
                EXPECT_EQ(ListPictures(*mScene), pictures) << "read";
                for (int j = 0; const auto* video = mScene->GetVideo(j); ++j) {
                    const std::string path = video->GetFileName().Buffer();
                    EXPECT_EQ(path.find(".qmd/"), path.rfind(".qmd/")) << path;
                }
            }
        }
    }
}

TEST_P(Media, AreFoundBesideTheNewFileOnAnotherMachine)
{
    Embed(false);
    MakePicture("in/textures/wood.png");
    KNyxTexture::Create(mScene, "wood")->SetFileName("textures/wood.png");
    AddMap("user", "textures/wood.png");
    for (const char* folder : {"in", "out"}) {
        fs::create_directories(mFolder / folder);
        mPath = mFolder / folder + "/scene.nyx";
        Export(mScene);
        EXPECT_EQ(ListPictures(*mScene), "user: in/textures/wood.png, wood: in/textures/wood.png, ");
        EXPECT_EQ(ListPictures(*Import()), "user: in/textures/wood.png, wood: in/textures/wood.png, ");
    }
    fs::remove_all(mFolder / "in");
    EXPECT_EQ(GetPicture(Import(), "wood"), "missing");
    MakePicture("out/textures/wood.png");
    EXPECT_EQ(GetPicture(Import(), "wood"), "out/textures/wood.png");
    // Sent by mail, with the picture beside the scene.
    fs::create_directory(mFolder / "sent");
    fs::rename(mPath, mFolder / "sent/scene.nyx");
    mPath = mFolder / "sent/scene.nyx";
    fs::remove_all(mFolder / "out");
    MakePicture("sent/wood.png");
    EXPECT_EQ(GetPicture(Import(), "wood"), "sent/wood.png");
}

TEST_P(Media, OfUsersAreFoundFromElsewhereWhileTheirOriginalsAreThere)
{
    if (IsVersion6()) // which embeds no files of users
        return;
    Embed(true);
    AddMap("user", MakePicture("in/maps/wood.png"));
    mPath = mFolder / "in/scene.nyx";
    mScene = ThereAndBack();
    Embed(false);
    fs::create_directory(mFolder / "out");
    mPath = mFolder / "out/scene.nyx";
    EXPECT_EQ(ListPictures(*ThereAndBack()), "user: in/maps/wood.png, ");

    // Its former file still has it, whatever the scene calls it now.
    fs::remove_all(mFolder / "in/scene.qmd"), fs::remove_all(mFolder / "in/maps");
    Embed(true);
    Export(mScene);
    EXPECT_EQ(ListPictures(*Import()), "user: in/maps/wood.png, ");
}

TEST_P(Media, ComeAlongFromSeveralScenesAndLibraries)
{
    Embed(false);
    std::string pictures;
    auto fill = [&](KNyxDocument* document, const std::string& name) {
        MakePicture(name + "/wood.png");
        auto* material = KNyxSurfacePhong::Create(document, name.c_str());
        auto* texture = KNyxTexture::Create(document, name.c_str());
        texture->SetFileName("wood.png");
        material->GetDiffuseColor().ConnectSrcObject(texture);
        mPath = mFolder / name + "/file.nyx";
        Export(document);
        document->Destroy();
        pictures += name + ": " + name + "/wood.png, ";
        return material;
    };
    for (const std::string name : {"library 0", "library 1", "library 2"}) {
        fill(KNyxLibrary::Create(mManager, ""), name);
        auto* library = KNyxLibrary::Create(mManager, "");
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        EXPECT_TRUE(importer->Initialize(mPath.c_str()) && importer->Import(library));
        library->CloneAsset(library->GetSrcObject<KNyxSurfaceMaterial>(), mScene);
        if (name == "library 2")
            library->Destroy();
    }
    for (const std::string name : {"scene 0", "scene 1", "scene 2"}) {
        fill(KNyxScene::Create(mManager, ""), name);
        KNyxScene* scene = Import();
        KNyxNode* node = KNyxNode::Create(scene->GetRootNode(), name.c_str());
        node->AddMaterial(scene->GetMaterial(0));
        mScene->GetRootNode()->AddChild(node);

        // Copies, of which one joins late.
        mPath = mFolder / name + "/file.nyx";
        scene = Import();
        KNyxObject* texture = scene->GetTexture(0);
        KNyxObject *copy = texture->Clone(mScene, texture->eCloneCopy),
                   *late = texture->Clone(nullptr, texture->eCloneCopy);
        scene->Destroy();
        mScene->AddMember(late);
        copy->SetName((name + " copied").c_str()), late->SetName((name + " late").c_str());
        pictures += name + " copied: " + name + "/wood.png, " + name + " late: " + name + "/wood.png, ";
    }
    MakePicture("out/wood.png");
    for (const bool isOn : {false, true}) {
        Embed(isOn);
        EXPECT_EQ(ListPictures(*mScene), pictures);
        mPath = mFolder / "out/scene.nyx";
        EXPECT_EQ(ListPictures(*ThereAndBack()), pictures);
    }
}

TEST_P(Media, ComeFromTheOtherSceneOfASharedOrMovedTexture)
{
    Embed(false);
    KNyxScene* scenes[2];
    for (const std::string name : {"one", "two"}) {
        mScene = KNyxScene::Create(mManager, "");
        MakePicture(name + "/wood.png");
        KNyxTexture::Create(mScene, name.c_str())->SetFileName("wood.png");
        mPath = mFolder / name + "/scene.nyx";
        scenes[name == "two"] = ThereAndBack();
    }
    KNyxTexture* texture = scenes[0]->GetTexture(0);
    KNyxSurfacePhong::Create(scenes[1], "")->GetDiffuseColor().ConnectSrcObject(texture);
    for (const bool isMoved : {false, true}) {
        if (isMoved) {
            scenes[0]->RemoveMember(texture);
            scenes[1]->AddMember(texture);
        }
        for (const bool isPacked : {false, true}) {
            Embed(isPacked);
            mPath = mFolder / "two/other.nyx";
            Export(scenes[1]);
            EXPECT_EQ(ListPictures(*Import()), "one: one/wood.png, two: two/wood.png, ") << isMoved;
        }
        EXPECT_EQ(KString("wood.png") == texture->GetFileName(), !isMoved) << "a save changes no names";
    }
}

TEST_P(Media, InUseByOneSceneStayWhenAnotherIsRead)
{
    Embed(true);
    mPath = mFolder / "scene.nyx";
    AddTexture("old", "wood.png");
    KNyxScene* scene = ThereAndBack();
    std::ofstream(mFolder / "wood.png") << "new";
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(ListPictures(*ThereAndBack()), "old: new, ");
    EXPECT_EQ(ListPictures(*scene), "old: wood.png, ");
    const auto files = fs::recursive_directory_iterator(mFolder / "scene.qmd");
    EXPECT_EQ(std::distance(begin(files), end(files)), 2);
}

TEST_P(Media, ThatClosedFilesNameStayWhenTheirFormerFileIsReadAnew)
{
    AddTexture("wood", "wood.png");
    const std::string old = mFolder / "old.nyx";
    for (const std::string version : {"oak", "ash", "elm", "oak", "ash"}) {
        std::ofstream(mFolder / "wood.png") << version;
        Embed(true);
        mPath = old;
        Export(mScene);
        KNyxScene* scene = Import();
        EXPECT_EQ(GetPicture(scene, "wood"), version);
        Embed(false);
        mPath = mFolder / version + ".nyx";
        Export(scene);
        scene->Destroy();
    }
    for (const std::string version : {"oak", "ash", "elm"}) {
        mPath = mFolder / version + ".nyx";
        EXPECT_EQ(GetPicture(Import(), "wood"), version);
    }
    const auto files = fs::recursive_directory_iterator(mFolder / "old.qmd");
    EXPECT_EQ(std::distance(begin(files), end(files)), 3) << "one for each version";
}

TEST_P(Media, OfShadersKeepTheNamesThatTheyIncludeEachOtherBy)
{
    Embed(true);
    const KString shaders = MakePicture("glow.fx") + "|" + MakePicture("parts.h");
    KNyxBindingTable::Create(mScene, "table")->DescAbsoluteURL.Set(nyxURI(shaders));
    for (const char* version : {"old", "new"}) {
        std::ofstream(mFolder / "parts.h") << version;
        ThereAndBack()->Destroy();
        EXPECT_EQ(Read((mFolder / "scene.qmd/parts.h").c_str()), version);
    }
}

TEST_P(Media, ThatARelativeNameLeadsToStayWhenItsSceneIsReadAgain)
{
    for (const char* folder : {"in", "out"}) {
        Embed(folder == std::string("out"));
        mPath = mFolder / folder + "/scene.nyx";
        fs::create_directories(mFolder / folder);
        if (folder == std::string("in")) {
            Export(mScene);
            MakePicture("in/wood.png");
            KNyxTexture::Create(mScene, "relative")->SetFileName("wood.png");
            AddTexture("full", "a.qmd/wood.png");
        } else {
            const std::string pictures = "full: a.qmd/wood.png, relative: in/wood.png, ";
            EXPECT_EQ(ListPictures(*ThereAndBack()), pictures);
            EXPECT_EQ(ListPictures(*mScene), pictures);
        }
    }
}

TEST_P(Media, OfInstancesAreFoundWhereverTheirSceneIsSaved)
{
    Embed(false);
    KNyxScene* library = KNyxScene::Create(mManager, "library");
    for (auto [scene, folder] : {std::pair(mScene, "own"), {library, "in"}}) {
        MakePicture(folder + std::string("/wood.png"));
        mPath = mFolder / folder + "/scene.nyx";
        Export(scene);
    }
    KNyxTexture* texture = KNyxTexture::Create(library, "wood");
    texture->SetFileName("wood.png");
    texture->Clone(mScene, texture->eCloneInstance)->SetName("instance");
    KNyxTexture::Create(mScene, "own")->SetFileName("wood.png");
    fs::create_directories(mFolder / "out");
    mPath = mFolder / "out/scene.nyx";
    for (const bool isPacked : {false, true}) {
        Embed(isPacked);
        EXPECT_THAT(ListPictures(*ThereAndBack()),
                    testing::StartsWith("instance: in/wood.png, own: own/wood.png, "))
            << isPacked;
    }
}

TEST_P(Media, OfInstancesAreThoseOfTheirOriginalUntilItLeaves)
{
    Embed(true);
    KNyxTexture* wood = AddTexture("wood", "wood.png");
    Export(mScene); // from now on it has a video
    wood->GetSrcObject<KNyxVideo>()->SetPlaySpeed(2);
    for (const char* name : {"a", "b", "c", "d"}) {
        KCloneNyxObject(wood, mScene, KNyxCloneManager::sConnectToClone, 0, KNyxObject::eCloneInstance, {},
                        255)
            ->SetName(name);
    }
    KNyxScene* scene = ThereAndBack();
    wood = scene->GetTexture("wood");
    wood->SetFileName(MakePicture("oak.png"));
    EXPECT_EQ(ListPictures(*scene), "a: oak.png, b: oak.png, c: oak.png, d: oak.png, wood: oak.png, ");
    wood->Destroy();
    Export(scene);
    scene = Import();
    EXPECT_EQ(ListPictures(*scene), "a: oak.png, b: oak.png, c: oak.png, d: oak.png, ");
    EXPECT_EQ(scene->GetTexture("a")->GetSrcObject<KNyxVideo>()->GetPlaySpeed(), 2);
}

TEST_P(Media, OfAnotherSceneAreNoneThatLieBesideThisOneLater)
{
    Embed(false);
    for (const char* folder : {"one", "two"}) {
        fs::create_directory(mFolder / folder);
        mPath = mFolder / folder + "/scene.nyx";
        Export(mScene);
    }
    MakePicture("one/wood.png");
    KNyxScene* scene = KNyxScene::Create(mManager, "");
    KNyxTexture::Create(scene, "wood")->SetFileName("wood.png");
    mPath = mFolder / "one/other.nyx";
    Export(scene);
    mScene->AddMember(scene->GetTexture(0));
    MakePicture("two/wood.png");
    EXPECT_EQ(ListPictures(*mScene), "wood: one/wood.png, ");
}

TEST_P(Media, StayMissingWhateverWasReadBefore)
{
    Embed(true);
    for (const char* name : {"one", "two"}) {
        mScene = KNyxScene::Create(mManager, "");
        auto* texture = KNyxTexture::Create(mScene, name);
        auto* material = KNyxSurfacePhong::Create(mScene, name);
        material->GetDiffuseColor().ConnectSrcObject(texture);
        KNyxNode::Create(mScene->GetRootNode(), name)->AddMaterial(material);
        texture->SetFileName("wood.png");
        MakePicture(std::string(name) + "/wood.png");
        mPath = mFolder / name + "/scene.nyx";
        if (name == std::string("two"))
            fs::remove(mFolder / "two/wood.png");
        Export(mScene);
    }
    mPath = mFolder / "one/scene.nyx";
    KNyxScene* first = Import();
    mPath = mFolder / "two/scene.nyx";
    KNyxScene* second = Import();
    EXPECT_EQ(ListPictures(*second), "two: missing, ");
    EXPECT_EQ(ListPictures(*ThereAndBack()), "two: missing, ");
    first->GetRootNode()->AddChild(second->GetRootNode()->GetChild(0));
    EXPECT_EQ(ListPictures(*first), "one: one/wood.png, two: missing, ");
    mPath = mFolder / "one/scene.nyx";
    Export(first);
    EXPECT_EQ(ListPictures(*Import()), "one: one/wood.png, two: missing, ");

    // Nor does a new level show what lies beside its file.
    mPath = mFolder / "two/scene.nyx";
    KNyxScene* level = KNyxScene::Create(mManager, "");
    level->GetRootNode()->AddChild(Import()->GetRootNode()->GetChild(0));
    KNyxScene* library = Import();
    library->GetTexture(0)->Clone(level, KNyxObject::eCloneInstance)->SetName("placed");
    library->Destroy();
    mPath = mFolder / "one/scene.nyx";
    Export(level);
    EXPECT_EQ(ListPictures(*Import()), "placed: missing, two: missing, ");
}

TEST_P(Media, StayThoseOfTheirSceneWhenAnotherFileIsReadIntoIt)
{
    ShowOnDoor(AddTexture("wood", "one/wood.png"));
    mPath = mFolder / "one/scene.nyx";
    Export(mScene);
    fs::create_directory(mFolder / "two");
    fs::copy(mFolder / "one/wood.png", mFolder / "two");
    std::ofstream(mFolder / "two/door.obj") << "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n";
    const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
    importer->SetFileFormat(mManager->GetIOPluginRegistry()->FindReaderIDByExtension("obj"));
    EXPECT_TRUE(importer->Initialize((mFolder / "two/door.obj").c_str()) && importer->Import(mScene));
    EXPECT_STREQ(mScene->GetTexture("wood")->GetFileName(), (mFolder / "one/wood.png").c_str());
}

TEST_P(Media, OfHostsWithoutAConverterStayWhereOthersHaveIt)
{
    if (IsText())
        return;
    const auto addConverter = [&] {
        KNyxImageConverter* converter = KNyxImageConverter::Create(mManager, "");
        converter->RegisterConverterFunction("raw", PackAsTiff);
        converter->RegisterConverterFunction("tif", [](int, KString& name, ImageConverterBuffer&) {
            name = ChangeFileExtension(name, ".raw");
            std::ofstream(name.Buffer()) << "raw";
            return 0;
        });
        return converter;
    };
    Embed(true);
    KNyxImageConverter* converter = addConverter();
    AddTexture("wood", "wood.raw");
    Export(mScene);
    fs::remove(mFolder / "wood.raw");
    const std::string packed = mPath, other = mFolder / "other.nyx";
    converter->Destroy();
    KNyxScene* scene = Import();
    Embed(false);
    mPath = other;
    Export(scene);
    scene->Destroy();
    addConverter();
    mPath = packed;
    EXPECT_EQ(GetPicture(Import(), "wood"), IsVersion6() ? "raw" : "wood.raw"); // which holds the original
    mPath = other;
    EXPECT_NE(GetPicture(Import(), "wood"), "missing");
}

TEST_P(Media, ThatAConverterTurnsBackAreThereOnce)
{
    Embed(true);
    KNyxImageConverter::Create(mManager, "")
        ->RegisterConverterFunction("tif", [](int way, KString& name, ImageConverterBuffer& picture) {
            if (way == KNyxImageConverter::eToBuffer)
                return PackAsTiff(way, name, picture);
            std::ofstream(name.Buffer()) << "converted";
            return 0;
        });
    AddTexture("wood", "wood.tif");
    std::set<std::ptrdiff_t> counts;
    for (int i = 0; i < 3; ++i) {
        mScene = ThereAndBack();
        const auto files = fs::recursive_directory_iterator(mFolder / "scene.qmd");
        counts.insert(std::distance(begin(files), end(files)));
    }
    EXPECT_EQ(counts.size(), 1u) << "a file more with each read";
}

TEST_P(Media, OfAMissingConverterAreSeenAsTiff)
{
    if (IsText())
        return;
    Embed(true);
    KNyxImageConverter* converter = KNyxImageConverter::Create(mManager, "");
    converter->RegisterConverterFunction("raw", PackAsTiff);
    AddTexture("wood", "wood.raw");
    Export(mScene);
    converter->Destroy();
    fs::remove(mFolder / "wood.raw");
    ImageConverterBuffer picture;
    for (int i = 0; i < 2; ++i) {
        mScene = Import();
        EXPECT_TRUE(ReadFromTif(mScene->GetTexture("wood")->GetFileName(), picture, false)) << i;
        EXPECT_TRUE(IsVersion6() || Read(mScene->GetVideo(0)->GetFileName()) == "wood.raw");
    }
}

TEST_P(Media, ThatAreMissingBeforeASaveAreMissingAfterIt)
{
    fs::create_directory(mFolder / "in");
    const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
    for (const char* extension : {"nyx", "dae", "obj", "vts"}) {
        mScene = KNyxScene::Create(mManager, "");
        KNyxTexture* texture = KNyxTexture::Create(mScene, "wood");
        texture->SetFileName("diffuse.png");
        ShowOnDoor(texture);
        Embed(false);
        mFormat = GetParam();
        mPath = mFolder / "in/scene.nyx";
        Export(mScene);
        Embed(true);
        const std::string other = "of another model";
        fs::create_directory(mFolder / "out");
        std::ofstream(mFolder / "out/diffuse.png") << other;
        if (extension != std::string("nyx"))
            mFormat = registry.FindWriterIDByExtension(extension);
        mPath = mFolder / "out/scene." + extension;
        Export(mScene);
        EXPECT_EQ(Find(*texture, texture->GetFileName()), "missing") << extension;
        EXPECT_EQ(Read(mPath.c_str()).find(other), std::string::npos) << extension;
        if (extension == std::string("nyx")) {
            EXPECT_EQ(ListPictures(*Import()), "wood: missing, ");
        }
        fs::remove_all(mFolder / "out");
    }
}

TEST_P(Media, ComeBackWithoutAWord)
{
    Embed(true);
    AddTexture("wood", "wood.png");
    KNyxScene* scene = ThereAndBack();
    fs::remove(mFolder / "wood.png"), fs::remove_all(mFolder / "scene.qmd");
    const KString take = scene->GetCurrentTakeName();
    const KString project = mManager->GetXRefManager().GetXRefProjectUrl("QMDPath");
    const int scenes = mManager->GetSrcObjectCount<KNyxScene>(nullptr);
    int messages = 0;
    KNyxLogCallback listener;
    listener.SetCallback([](KNyxMessage*, void* count) { ++*static_cast<int*>(count); }, &messages);
    mManager->GetMessageEmitter().AddListener(listener);
    Export(scene);
    mManager->GetMessageEmitter().RemoveListener(listener);
    EXPECT_EQ(messages, 0);
    EXPECT_EQ(scene->GetCurrentTakeName(), take);
    EXPECT_STREQ(mManager->GetXRefManager().GetXRefProjectUrl("QMDPath"), project);
    EXPECT_EQ(mManager->GetSrcObjectCount<KNyxScene>(nullptr), scenes);
    EXPECT_EQ(GetPicture(scene, "wood"), "wood.png");
}

TEST_P(Media, OfPlacedThingsAreThoseOfTheLibraryAgainAfterAnUndo)
{
    Embed(false);
    KNyxTexture* oak = KNyxTexture::Create(KNyxLibrary::Create(mManager, "maps"), "oak");
    oak->SetFileName(MakePicture("one.png"));
    auto* placed = KNyxCast<KNyxTexture>(oak->Clone(mScene, KNyxObject::eCloneInstance));
    placed->SetFileName(MakePicture("own.png"));
    Export(mScene); // which gives it a video
    EXPECT_EQ(Read(placed->GetFileName()), "own.png");
    placed->SetFileName(oak->GetFileName());
    oak->SetFileName(MakePicture("two.png"));
    EXPECT_EQ(Read(placed->GetFileName()), "two.png");
}
