// What scenes show of their libraries, whether these are there or not: each file holds the originals once.

#include "tests/nyxioplugins/native/links_fixture.h"

#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <fstream>
#include <set>

namespace fs = std::filesystem;

namespace
{

/// Each thing of a library has one number for all that it shows: place, colour, light, lens, wood and
/// picture.
class Originals : public Links
{
protected:
    /// The numbers that each node of a scene shows.
    using KLooks = std::map<std::string, std::set<double>>;

    /// Two pieces of furniture that call their wood and its picture alike, a lamp and a camera.
    KNyxLibrary* MakeProps(const char* name = "props")
    {
        // The nodes are made in the order chair, stool, lamp, camera, and the tests rely on it:
        // they fetch them by the indices 0 to 3 and expect their numbers in that order.
        auto* props = KNyxLibrary::Create(mManager, name);
        auto add = [&](const char* thing, KNyxNodeAttribute* attribute) {
            auto* node = KNyxNode::Create(props, thing);
            node->SetNodeAttribute(attribute);
            return node;
        };
        // Both meshes have an empty name, and "wood" and "grain" are made twice, so a name alone
        // can't tell what belongs to the chair from what belongs to the stool.
        for (const char* thing : {"chair", "stool"}) {
            auto* mesh = KNyxMesh::Create(props, "");
            mesh->InitControlPoints(1);
            auto* wood = KNyxSurfacePhong::Create(props, "wood");
            wood->GetDiffuseColor().ConnectSrcObject(KNyxTexture::Create(props, "grain"));
            add(thing, mesh)->AddMaterial(wood);
        }
        // Light and camera have empty names as well, but there is just one of each type.
        add("lamp", KNyxLight::Create(props, ""));
        add("camera", KNyxCamera::Create(props, ""));
        return props;
    }

    // Null for a node whose first material is missing or no Phong, as with the lamp and the
    // camera, and for wood without a texture on its diffuse colour. SetLook and GetLooks test for
    // that.
    static KNyxTexture* GetGrain(const KNyxNode& node)
    {
        const auto* wood = KNyxCast<KNyxSurfacePhong>(node.GetMaterial(0));
        return wood ? wood->GetDiffuseColor().GetSrcObject<KNyxTexture>() : nullptr;
    }

    /// The picture lies in the folder of the library, or has its full name without one.
    void SetLook(KNyxNode& node, int look, const std::string& folder)
    {
        // The same number goes wherever GetLooks reads one, so that a thing whose parts come from
        // different states of the library shows more than one number.
        node.LclTranslation.Set({double(look), 0, 0});
        node.GetNodeAttribute()->Color.Set({double(look), 0, 0});
        const std::string picture = std::to_string(look) + ".png";
        // The folder has to end with its slash, as in "library/", because the name of the picture
        // is put right behind it. An empty one stands for mFolder itself.
        fs::create_directories(mFolder / folder);
        // A picture is a text with nothing but its number: 101.png holds 101. The stream is a
        // temporary, so the file is closed before anything reads it.
        std::ofstream(mFolder / (folder + picture)) << look;
        const KString name = (folder.empty() ? mFolder / picture : picture).c_str();
        if (KNyxLight* light = node.GetLight()) {
            light->Intensity.Set(double(look));
            light->FileName.Set(name);
        }
        // A quarter of 203 is the angle 50.75. Quarters are exact in binary, so GetLooks gets
        // precisely 203 back when it multiplies by 4.
        if (KNyxCamera* camera = node.GetCamera())
            camera->FieldOfView.Set(look / 4.0);
        if (auto* wood = KNyxCast<KNyxSurfacePhong>(node.GetMaterial(0)))
            wood->GetShininess().Set(double(look));
        if (KNyxTexture* grain = GetGrain(node))
            grain->SetFileName(name);
    }
    // Node i gets look + i: from 100 on, the chair has 100, the stool 101, the lamp 102 and the
    // camera 103. Pictures of earlier calls stay on the disk, so a name that wasn't followed still
    // leads to its old number.
    void SetLooks(KNyxDocument* library, int look, const std::string& folder = "")
    {
        for (int i = 0; auto* node = library->GetSrcObject<KNyxNode>(i); ++i)
            SetLook(*node, look + i, folder);
    }

    /// The number in a picture; -1 where none is found.
    template <class... Name>
    double ReadPicture(const Name&... name) const
    {
        // The arguments are a property and an index or a file name and a document, to suit the
        // overloads of GetResolvedUrl. If nothing is resolved or the file can't be opened, -1
        // stays, gets into the set of GetLooks and breaks the comparison there.
        double picture = -1;
        KString path;
        if (mManager->GetXRefManager().GetResolvedUrl(name..., path))
            std::ifstream(path) >> picture;
        return picture;
    }
    KLooks GetLooks() const
    {
        // Equal numbers fall together in a set. A chair that wholly follows its original gives
        // {100}, while one with a shininess of its own gives {7, 100}.
        KLooks looks;
        for (int i = 0; KNyxNode* node = mScene->GetNode(i); ++i) {
            // The root has no looks to compare, and a node without an attribute would have no
            // colour to read below.
            if (node == mScene->GetRootNode() || !node->GetNodeAttribute())
                continue;
            std::set<double>& look = looks[node->GetName()];
            // This replaces the set instead of adding to it, so of two nodes with one name the
            // later would hide the earlier. A second chair in a scene therefore needs its own
            // name.
            look = {node->LclTranslation.Get()[0], node->GetNodeAttribute()->Color.Get()[0]};
            if (const KNyxLight* light = node->GetLight())
                look.insert({light->Intensity.Get(), ReadPicture(light->FileName, 0)});
            if (const KNyxCamera* camera = node->GetCamera())
                look.insert(camera->FieldOfView.Get() * 4);
            if (const auto* wood = KNyxCast<KNyxSurfacePhong>(node->GetMaterial(0)))
                look.insert(wood->GetShininess().Get());
            if (const KNyxTexture* grain = GetGrain(*node))
                look.insert(ReadPicture(grain->GetFileName(), mScene));
        }
        return looks;
    }

    // Clones the node with this index in the library into the scene and hangs it under the root.
    // With an empty name the clone keeps the one that it came with.
    KNyxNode* Place(const KNyxLibrary* library, int index, const char* name = "")
    {
        auto* node = KNyxCast<KNyxNode>(library->CloneAsset(library->GetSrcObject<KNyxNode>(index), mScene));
        if (*name)
            node->SetName(name);
        mScene->GetRootNode()->AddChild(node);
        return node;
    }

    /// Some have to stay behind, which the exporter tells.
    void SaveWithMedia(KNyxScene* scene, const char* file)
    {
        // The settings are shared, so the property is turned off again after saving. Otherwise
        // later calls of SaveAs would embed their media too.
        KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
        settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
        SaveAs(scene, file);
        settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", false);
    }

    // Both names are relative to mFolder. A file that already has the new name is replaced, and a
    // missing source throws, which fails the test.
    void Move(const std::string& from, const std::string& to) { fs::rename(mFolder / from, mFolder / to); }

    /// In a program that loads no libraries.
    void SaveWithoutListener()
    {
        // The objects go with their manager, so pointers to libraries and nodes from before this
        // call are dead. mScene is read anew from the file and written over it.
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
        mPath = mFolder / "scene.nyx";
        mScene = Import();
        SaveAs(mScene, "scene.nyx");
    }
    /// The author of a library goes on with it in another program.
    void Edit(const std::string& name, const std::function<void(KNyxLibrary*)>& edit)
    {
        // Pointers from before this call are dead afterwards, mScene included, so the tests open
        // the scene again before they look at it. The name comes without its ending:
        // "library/props" is saved as "library/props.nyx".
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
        KNyxLibrary* library = OpenLibrary(name.c_str());
        edit(library);
        SaveAs(library, (name + ".nyx").c_str());
    }
};

TEST_P(Originals, AreShownWhileTheyAreAwayAndFollowedWhenTheyAreBack)
{
    // The order counts: the loop below runs from eAway up to the case, so not at all for the first
    // two, once for eAway and twice for eAwayTwice.
    enum EBetween { eNothing, eNoListener, eAway, eAwayTwice, eCaseCount };
    for (int between = eNothing; between < eCaseCount; ++between) {
        SCOPED_TRACE(between);
        KNyxLibrary* props = MakeProps();
        SetLooks(props, 100, "library/");
        SaveAs(props, "library/props.nyx");
        for (int i = 0; i < 4; ++i)
            Place(props, i);
        // A second clone of the chair, changed in the scene. Its shininess has to stay 7 through
        // all that follows, while its other numbers go from 100 to 200 with the original.
        KNyxNode* painted = Place(props, 0, "painted");
        KNyxCast<KNyxSurfacePhong>(painted->GetMaterial(0))->GetShininess().Set(7);
        const KLooks looks = {
            {"chair", {100}}, {"stool", {101}}, {"lamp", {102}}, {"camera", {103}}, {"painted", {7, 100}}};
        EXPECT_EQ(GetLooks(), looks);
        SaveAs(mScene, "scene.nyx");
        if (between == eNoListener) {
            SaveWithoutListener();
            EXPECT_EQ(GetLooks(), looks);
        }
        for (int i = eAway; i <= between; ++i) {
            // Just the library moves. Its pictures stay in the folder, where the scene still has
            // to find them.
            Move("library/props.nyx", "library/away.nyx");
            OpenElsewhere();
            EXPECT_EQ(GetLooks(), looks);
            // Saved while the library is away, so the scene has to pass on what it holds of the
            // originals. The second round of eAwayTwice reads a file that was written in this way.
            SaveAs(mScene, "scene.nyx");
            Move("library/away.nyx", "library/props.nyx");
        }
        // Has to come after the library is back under its name, since Edit opens it there.
        Edit("library/props", [&](KNyxLibrary* library) { SetLooks(library, 200, "library/"); });
        OpenElsewhere();
        EXPECT_EQ(GetLooks(), (KLooks{{"chair", {200}},
                                      {"stool", {201}},
                                      {"lamp", {202}},
                                      {"camera", {203}},
                                      {"painted", {7, 200}}}));
        // The next case starts with an empty scene; nodes from this one would show up in its
        // looks.
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

TEST_P(Originals, AreFollowedThroughALibraryThatUsesAnother)
{
    // Either end of the chain is missing in turn: the library that has the originals, or the one
    // between it and the scene.
    for (const char* away : {"kit.nyx", "props.nyx"}) {
        SCOPED_TRACE(away);
        KNyxLibrary *kit = MakeProps("kit"), *props = KNyxLibrary::Create(mManager, "props");
        SetLooks(kit, 100);
        SaveAs(kit, "kit.nyx");
        // These clones make props a user of kit. They keep the order of the nodes, so Place finds
        // the same things under the same indices in props.
        for (int i = 0; i < 4; ++i)
            kit->CloneAsset(kit->GetSrcObject<KNyxNode>(i), props);
        SaveAs(props, "props.nyx");
        for (int i = 0; i < 4; ++i)
            Place(props, i);
        const KLooks looks = GetLooks();
        EXPECT_EQ(looks, (KLooks{{"chair", {100}}, {"stool", {101}}, {"lamp", {102}}, {"camera", {103}}}));
        SaveAs(mScene, "scene.nyx");
        Move(away, "away.nyx");
        OpenElsewhere();
        EXPECT_EQ(GetLooks(), looks);
        SaveAs(mScene, "scene.nyx");
        Move("away.nyx", away);
        // Only kit changes, and props.nyx stays as it was saved. The 200s can reach the scene only
        // if the link from props to kit is followed as well.
        Edit("kit", [&](KNyxLibrary* library) { SetLooks(library, 200); });
        OpenElsewhere();
        EXPECT_EQ(GetLooks(),
                  (KLooks{{"chair", {200}}, {"stool", {201}}, {"lamp", {202}}, {"camera", {203}}}));
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

TEST_P(Originals, AreKnownWhateverTheirNamesAre)
{
    KNyxLibrary* props = MakeProps();
    SetLooks(props, 100);
    SaveAs(props, "props.nyx");
    for (int i = 0; i < 4; ++i)
        Place(props, i);
    SaveAs(mScene, "scene.nyx");
    Edit("props", [&](KNyxLibrary* library) {
        SetLooks(library, 200);
        // Members of any type lose their names here, so wood, pictures and meshes can't be found
        // by these either.
        for (int i = 0; KNyxObject* thing = library->GetMember(i); ++i)
            thing->SetName(KString("renamed ") + i);
        auto* stool = library->GetSrcObject<KNyxNode>(1);
        // Lamp and camera trade names. A search by name would find the place 203 for the lamp,
        // where 202 is expected.
        library->GetSrcObject<KNyxNode>(2)->SetName("camera");
        library->GetSrcObject<KNyxNode>(3)->SetName("lamp");
        // The list gathers the four pointers before the first of them is destroyed; the picture
        // and the wood could not be reached through the stool later.
        for (KNyxObject* part : std::initializer_list<KNyxObject*>{GetGrain(*stool), stool->GetMaterial(0),
                                                                   stool->GetNodeAttribute(), stool})
            part->Destroy();
    });
    OpenElsewhere();
    // The stool has no original any more and stays at 101, as the scene holds it. The others
    // follow, and nodes in the scene keep their own names.
    EXPECT_EQ(GetLooks(), (KLooks{{"chair", {200}}, {"stool", {101}}, {"lamp", {202}}, {"camera", {203}}}));
}

TEST_P(Originals, AreKnownByNamesOfTheirOwnInALibraryThatIsMadeAnew)
{
    // Without saving, the library lives only in its manager, and the first opening below has to do
    // without it.
    for (const bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        KNyxLibrary* props = nullptr;
        auto make = [&](int look) {
            props = MakeProps();
            SetLooks(props, look);
            if (isSaved)
                SaveAs(props, "props.nyx");
            mPath = mFolder / "scene.nyx";
        };
        make(100);
        for (int i = 0; i < 4; ++i)
            Place(props, i);
        SaveAs(mScene, "scene.nyx");
        OpenElsewhere();
        EXPECT_EQ(GetLooks(),
                  (KLooks{{"chair", {100}}, {"stool", {101}}, {"lamp", {102}}, {"camera", {103}}}));
        // The library is made a second time instead of being edited, so its things are new objects
        // that have just their names in common with the former ones.
        OpenElsewhere([&] { make(200); });
        // The nodes have names of their own and are followed. "wood", "grain" and the empty name
        // of the meshes each fit two things, so old numbers remain beside the new ones: {100,
        // 200}. Lamp and camera share no names within their types and follow wholly.
        EXPECT_EQ(GetLooks(),
                  (KLooks{{"chair", {100, 200}}, {"stool", {101, 201}}, {"lamp", {202}}, {"camera", {203}}}));
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

TEST_P(Originals, BringTheirPicturesWhereASceneIsSentAlone)
{
    if (mFormat == kNyx6Formats[1])
        return; // holds no media
    KNyxLibrary* props = MakeProps();
    SetLooks(props, 100, "library/");
    SaveAs(props, "library/props.nyx");
    for (int i = 0; i < 2; ++i)
        Place(props, i);
    // Lists full and relative names of the videos and textures in the library, to compare them
    // before and after a scene is saved with its media: saving must not change the library.
    auto getNames = [&] {
        std::vector<KString> names;
        for (int i = 0; const auto* video = props->GetSrcObject<KNyxVideo>(i); ++i)
            names.push_back(KString(video->GetFileName()) + " " + video->GetRelativeFileName());
        for (int i = 0; const auto* texture = props->GetSrcObject<KNyxTexture>(i); ++i)
            names.push_back(KString(texture->GetFileName()) + " " + texture->GetRelativeFileName());
        return names;
    };
    const std::vector<KString> names = getNames();
    const KLooks looks = GetLooks();
    SaveWithMedia(mScene, "scene.nyx");
    EXPECT_EQ(getNames(), names);
    // Library and pictures go together, so what is shown from here on has to come out of the
    // scene's own file.
    fs::remove_all(mFolder / "library");
    OpenElsewhere();
    EXPECT_EQ(GetLooks(), looks);
    SaveWithMedia(mScene, "second.nyx");
    for (const char* file : {"scene", "second"}) {
        // Clears what earlier openings may have unpacked, so that the pictures have to come from
        // the file that is opened next. A folder that doesn't exist is no error.
        for (const char* media : {"scene.qmd", "second.qmd"})
            fs::remove_all(mFolder / media);
        // The file that was saved without the library at hand takes the place of the first, as
        // OpenElsewhere gets no name.
        if (std::string(file) == "second")
            Move("second.nyx", "scene.nyx");
        OpenElsewhere();
        EXPECT_EQ(GetLooks(), looks) << file;
    }
}

TEST_P(Originals, TakeNoPrivateFilesAlong)
{
    constexpr const char* kSecret = "my private diary";
    fs::create_directory(mFolder / ".private");
    std::ofstream(mFolder / ".private/diary") << kSecret;
    KNyxLibrary* props = MakeProps();
    SetLooks(props, 100, "library/");
    // Replaces the names that SetLooks gave, so the textures of chair and stool lead to the diary
    // by its full path.
    for (int i = 0; i < 2; ++i)
        props->GetSrcObject<KNyxTexture>(i)->SetFileName((mFolder / ".private/diary").c_str());
    SaveAs(props, "library/props.nyx");
    auto isTold = [&](const char* file) {
        std::string content;
        return platform::ReadFile((mFolder / file).c_str(), content) && content.find(kSecret) != content.npos;
    };
    // The library is opened from its file by a new manager, so that the path comes from there and
    // not from this program.
    mManager->Destroy();
    mManager = KNyxSdkManager::Create();
    props = OpenLibrary("library/props");
    mScene = KNyxScene::Create(mManager, "scene");
    Place(props, 0);
    auto save = [&](KNyxScene* scene, const char* file) {
        SaveWithMedia(scene, file);
        EXPECT_FALSE(isTold(file)) << file;
    };
    save(mScene, "scene.nyx");
    // From here on the scene has nothing but what it holds of the originals, and saving it must
    // still leave the diary out.
    fs::remove(mFolder / "library/props.nyx");
    OpenElsewhere();
    save(mScene, "again.nyx");
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    // The chair moves to another scene, which has to treat the path that came with it in the same
    // way.
    other->GetRootNode()->AddChild(mScene->GetRootNode()->GetChild(0));
    save(other, "other.nyx");
}

/// These hold all that readers might not find, and no originals.
TEST_P(Originals, AreFollowedByFilesFromBeforeThem)
{
    // The file below is text whichever format is tested; the format only chooses between the
    // spellings of versions 6 and 7.
    const bool isNew = !IsVersion6();
    const std::string document = isNew ? "DocumentPath: \"woods\"\n" : "Document: \"woods\" {\n}\n";
    auto reference = [&](const std::string& name, const char* wood, const char* others) {
        const std::string object = std::string("Object: \"Material::") + wood + '"';
        return "Reference: \"" + name + "\", \"External\" {\n" + object + (isNew ? "\n" : " {\n}\n") +
               document + others + "}\n";
    };
    // Without values the material has just its version, and with them also a shininess and the
    // mark WithOriginal. Version 7 puts a number before the name, such as 41 for material "1".
    auto material = [&](const std::string& name, const char* values) {
        const std::string property = isNew ? "P: \"ShininessExponent\", \"double\", \"Number\", \"\","
                                           : "Property: \"ShininessExponent\", \"double\", \"\",";
        std::string text = std::string("Material: ") + (isNew ? "4" + name + "," : "") +
                           "\"Material::" + name + "\", \"Phong\", \"ReferenceTo\", \"" + name +
                           "\" {\nVersion: 102\n";
        if (*values)
            text += (isNew ? "Properties70:  {\n" : "Properties60:  {\n") + property + values +
                    "\n}\nWithOriginal:  {\nVersion: 102\n}\n";
        return text + "}\n";
    };
    // The stream is closed at the end of this statement, before the scene is opened.
    std::ofstream(mFolder / "scene.nyx")
        << (isNew ? "; NYX 7.0.0 project file\n" : "; NYX 6.1.0 project file\n") << "References:  {\n"
        << reference("1", "oak", "") << reference("2", "elm", "Identity: \"of elm\"\n")
        << reference("3", "ash", "Identity: \"of ash\"\nIsNamesake: 1\n") << "}\nObjects:  {\n"
        << material("1", "") << material("2", "2") << material("3", "3") << "}\nConnections:  {\n}\n";
    OpenElsewhere();
    // Without the library, "1" has no value in the file and shows 20, while the others show the 2
    // and 3 written there.
    EXPECT_EQ(GetValues(), (std::map<std::string, double>{{"1", 20}, {"2", 2}, {"3", 3}}));
    OpenElsewhere([&] {
        auto* woods = KNyxLibrary::Create(mManager, "woods");
        double shininess = 7;
        // The woods get 7, 8, 9 and 10 in this order, as members 0 to 3.
        for (const char* wood : {"oak", "elm", "ash", "ash"})
            AddMaterial(woods, wood, shininess++);
        SetIdentity(*woods->GetMember(1), "of elm");
        // The second ash gets the identity that reference "3" asks for. That is why 10 is expected
        // and not the 9 of its namesake.
        SetIdentity(*woods->GetMember(3), "of ash");
    });
    EXPECT_EQ(GetValues(), (std::map<std::string, double>{{"1", 7}, {"2", 8}, {"3", 10}}));
}

// Each test above runs once for each of these four formats.
INSTANTIATE_TEST_SUITE_P(Forms, Originals,
                         testing::Values(kNyx6Formats[0], kNyx6Formats[1], kNyx7Formats[0], kNyx7Formats[1]));

} // namespace
