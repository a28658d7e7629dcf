// Pictures on their way into files and out again, as a host meets them.

#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "tests/fault_injection.h"

#include <fstream>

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
    static std::string Read(const char* path)
    {
        std::string content;
        return platform::ReadFile(path, content) ? content : "missing";
    }
    static std::string GetPicture(KNyxScene* scene, const char* texture)
    {
        return Read(scene->GetTexture(texture)->GetFileName());
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, Media, testing::Values(kNyx7Formats[0], kNyx7Formats[1], kNyx6Formats[0]));

} // namespace

TEST_P(Media, AreExtractedPastLinksAndReachTheirTextures)
{
    Embed(true);
    AddTexture("wood", "x.png");
    Export(mScene);
    fs::remove(mFolder / "x.png");
    const KString victim = MakePicture("user/x.png");
    for (auto [link, target] : {std::pair("scene.qmd/x.png", "../user/x.png"), {"scene.qmd", "user"}}) {
        fs::remove_all(mFolder / "scene.qmd");
        fs::create_directories(fs::path(mFolder / link).parent_path());
        fs::create_symlink(target, mFolder / link);
        EXPECT_EQ(GetPicture(Import(), "wood"), "x.png") << link;
        EXPECT_EQ(Read(victim), "user/x.png") << link;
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
}

TEST_P(Media, AreFoundAfterTheirProjectWasMoved)
{
    Embed(false);
    AddTexture("wood", "old/maps/w.png");
    mPath = mFolder / "old/scene.nyx";
    Export(mScene);
    fs::rename(mFolder / "old", mFolder / "new");
    mPath = mFolder / "new/scene.nyx";
    mScene = Import();
    Embed(true);
    Export(mScene);
    EXPECT_STREQ(mScene->GetTexture("wood")->GetRelativeFileName(), "maps\\w.png");
    fs::remove_all(mFolder / "new/maps");
    EXPECT_EQ(GetPicture(Import(), "wood"), "old/maps/w.png");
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

TEST_P(Media, LeaveTheOriginalInUseWhereTheyFindNoRoom)
{
    Embed(true);
    AddTexture("wood", "wood.png");
    Export(mScene);
    mScene = (KFullDisk(4), Import());
    EXPECT_EQ(GetPicture(mScene, "wood"), "wood.png");
    Export(mScene);
    fs::remove(mFolder / "wood.png");
    EXPECT_EQ(GetPicture(Import(), "wood"), "wood.png");
}

TEST_P(Media, BringALightTheGoboThatItWasGivenLast)
{
    Embed(true);
    KNyxLight* light = KNyxLight::Create(mScene, "light");
    KNyxNode::Create(mScene->GetRootNode(), "lamp")->SetNodeAttribute(light);
    for (const char* name : {"one.png", "two.png"}) {
        light->FileName.Set(MakePicture(name));
        Export(mScene);
        fs::remove(mFolder / name);
        EXPECT_EQ(Read(Import()->GetSrcObject<KNyxLight>()->FileName.Get()), name);
    }
}
