// Instances of what lies in other documents: files hold a link where a reader finds its end.

#include "tests/nyxioplugins/native/links_fixture.h"

#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/assets/asset_interfaces.h"
#include "nyxfilesdk/assets/asset_writer.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/io/external_doc_listener.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/whole_scene.h"
#include "tests/objects/test_peripheral.h"

#include <fstream>
#include <map>
#include <regex>

/// An asset of the host that lives in a document.
class StoredPaint : public KNyxSurfaceMaterial, public halvoran::platform::assets::IAssetInstance
{
    NYX_OBJECT_CLASS(StoredPaint, KNyxSurfaceMaterial)

public:
    using IIterator = halvoran::platform::assets::IAssetPropertyIterator;
    // The asset interface answers with null or does nothing. What matters here is that a material
    // can be an asset of the host as well.
    IIterator* OpenProperties() override { return nullptr; }
    void CloseProperties(IIterator*) override {}
    IIterator* OpenPropertiesForWrite() override { return nullptr; }
    void ClosePropertiesForWrite(IIterator*) override {}
    void Release() override {}
    halvoran::platform::assets::IAssetInfo* GetInfo() override { return nullptr; }
    IAssetInstance* Duplicate() override { return this; }
    halvoran::platform::assets::IAssetSchema* GetSchema() override { return nullptr; }
};
NYX_REGISTER_CLASS(StoredPaint)

namespace
{

// Covers the places an original can be in: a library, a library inside it, two libraries of one
// name, and a scene without a file. The values must survive a plain save, and then a save made
// while the library files are away.
TEST_P(Links, ShowTheSameAfterASaveAndOneWithoutTheirLibraries)
{
    namespace fs = std::filesystem;
    for (const bool isCollapsed : {false, true}) {
        SCOPED_TRACE(mIsCollapsed = isCollapsed);
        auto* woods = KNyxLibrary::Create(mManager, "woods");
        AddInstance(AddMaterial(woods, "oak", 1), "of a library");
        AddInstance(woods->GetMember(0), "of a library, with the value of the class");
        AddInstance(mScene->GetMaterial(0), "of an instance, with the value of the class");
        AddInstance(woods->GetMember(0), "edited while the library is away");
        const double ofClass = KNyxSurfacePhong::Create(mManager, "new")->GetShininess().Get();
        // Oak has 1, and two of its instances are set to the value that a new material has. If a
        // file left out values that equal those of the class, these two would come back with 1.
        // The instance at index 3 gets 11.
        const std::pair<int, double> own[] = {{1, ofClass}, {2, ofClass}, {3, 11}};
        for (const auto& [index, shininess] : own)
            mScene->GetMaterial(index)->FindProperty("ShininessExponent").Set(shininess);
        AddInstance(AddMaterial(KNyxLibrary::Create(woods, "rare"), "ebony", 2), "of a library inside");
        // Two materials called skin, with 3 and 4, lie in one library, so a name alone cannot tell
        // which of them an instance means.
        for (double shininess : {3, 4})
            AddInstance(AddMaterial(woods, "skin", shininess), shininess == 3 ? "first twin" : "second twin");
        SaveAs(woods, "woods.nyx");
        // Both libraries are called metals and both have a gold, so the file has to decide. The
        // length of the file name serves as the value: gold has 10 in metals.nyx and 15 in more
        // metals.nyx, and the second material of each has one more.
        for (const char* file : {"metals.nyx", "more metals.nyx"}) {
            auto* metals = KNyxLibrary::Create(mManager, "metals");
            AddInstance(AddMaterial(metals, "gold", double(strlen(file))), file);
            AddInstance(AddMaterial(metals, file, double(strlen(file) + 1)),
                        (KString("own of ") + file).Buffer());
            SaveAs(metals, file);
        }
        // The draft is not saved, so no file of its own can supply these originals: scene.nyx has
        // to bring back the 5 of the lamp, the 33 of its light and the 6 of the chalk.
        KNyxScene* draft = KNyxScene::Create(mManager, "draft");
        KNyxNode* node = KNyxNode::Create(draft->GetRootNode(), "lamp");
        node->SetNodeAttribute(KNyxLight::Create(draft, "bulb"));
        node->GetLight()->Intensity.Set(33.0);
        node->LclTranslation.Set({5, 0, 0});
        KNyxNode* copy = node->TypedClone(mScene, KNyxObject::eCloneInstance);
        copy->SetName("of a draft");
        mScene->GetRootNode()->AddChild(copy);
        // Where cloning the node brought no light along, the light is cloned by itself, so that
        // GetValues has a light to report in either case.
        if (!copy->GetLight())
            copy->SetNodeAttribute(node->GetLight()->TypedClone(mScene, KNyxObject::eCloneInstance));
        AddInstance(AddMaterial(draft, "chalk", 6), "chalk of a draft");

        std::map<std::string, double> values = GetValues();
        // Seven materials from woods and its inner library, four from the two metals, and the
        // node, light and chalk of the draft make 14. A lower number would mean that two things
        // share a key and one goes unchecked.
        EXPECT_EQ(values.size(), 14u);
        SaveAs(mScene, "scene.nyx");
        OpenElsewhere();
        EXPECT_EQ(GetValues(), values);

        fs::create_directory(mFolder / "away");
        for (const char* file : {"woods.nyx", "metals.nyx", "more metals.nyx"})
            fs::rename(mFolder / file, (mFolder / "away/") + file);
        OpenElsewhere();
        // A scene that follows links reports the missing oak. Collapsed files of version 7 do not
        // mention it.
        EXPECT_EQ(mNotices.Find("oak") >= 0, !isCollapsed || IsVersion6()) << mNotices;
        const char* edited = "edited while the library is away";
        // One statement changes the expected map and the material, from 11 to the value of the
        // class. It must still count as a value of its own once woods is back, or the last
        // comparison would find the 1 of oak.
        mScene->GetMaterial(edited)->FindProperty("ShininessExponent").Set(values[edited] = ofClass);
        SaveAs(mScene, "scene.nyx");
        for (const char* file : {"woods.nyx", "metals.nyx", "more metals.nyx"})
            fs::rename((mFolder / "away/") + file, mFolder / file);
        OpenElsewhere();
        EXPECT_EQ(GetValues(), values);
        // Equal values could also come from plain copies, so this checks that the instance still
        // has an original, and that the original lies in a document.
        KNyxSurfaceMaterial* oak = mScene->GetMaterial("of a library");
        EXPECT_TRUE(oak->GetReferenceTo() && oak->GetReferenceTo()->GetDocument());
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

// Describes the copies once after a normal reading, then again after the scene was opened and
// saved while the other file was away. The first round has no other.nyx at all, so there
// everything has to come from scene.nyx.
TEST_P(Links, KeepEveryKindOfObjectOverASaveWithoutTheOtherScene)
{
    // Of the copies. Clusters have no names, and change places within their skin. A light gets its video when
    // it is saved with a gobo of its own.
    auto describe = [&] {
        static const std::regex copies("^(?!Cluster).* copy\\d"),
            links("\\| (instance of|order of)|^Light.*<Video");
        KDescription facts = Describe(*mScene);
        // A fact stays if it speaks of a copy with a number, such as copy12, and not of a cluster.
        // What a copy is an instance of and its order are left out, as is the video of a light.
        std::erase_if(facts, [](const auto& fact) {
            return !std::regex_search(fact.first, copies) || std::regex_search(fact.first, links);
        });
        return facts;
    };
    for (const bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        mScene = KNyxScene::Create(mManager, "scene");
        KNyxScene* other = MakeWholeScene(*mManager, mFolder / "");
        other->SetName("other");
        // Two reference properties, one of them inside a compound, give the copies of this
        // material something to connect that the classes do not have.
        KNyxProperty::Create(other->GetMaterial(0), "dirt", DTReference); // a shader's own
        KNyxProperty::Create(KNyxProperty::Create(other->GetMaterial(0), "coat", DTCompound), "rust",
                             DTReference);
        if (isSaved)
            SaveAs(other, "other.nyx");
        for (int i = 0; const KNyxObject* member = other->GetMember(i); ++i) {
            // Only attributes, materials, textures, videos and thumbnails are cloned. For other
            // members copy stays null, which the steps below have to allow for.
            const bool isPart = member->Is(KNyxNodeAttribute::ClassId) ||
                                member->Is(KNyxSurfaceMaterial::ClassId) ||
                                member->Is(KNyxTexture::ClassId) || member->Is(KNyxVideo::ClassId) ||
                                member->Is(KNyxThumbnail::ClassId);
            KNyxObject* copy = isPart ? member->Clone(mScene, KNyxObject::eCloneInstance) : nullptr;
            // The index makes the name unique, so member 12 becomes copy12, and it gives describe
            // the pattern by which it finds the copies.
            if (copy)
                copy->SetName(KString("copy") + i);
            if (auto* texture = KNyxCast<KNyxTexture>(copy)) {
                texture->SetCropping(0, 0, 0, 0); // as in the class
                if (const auto* video = member->GetSrcObject<KNyxVideo>())
                    texture->ConnectSrcObject(video->Clone(mScene, KNyxObject::eCloneInstance));
            }
            // The texture is connected to the copy and not to the original, so it is a connection
            // of the instance's own and must be kept without the other scene. An invalid property,
            // as where there is no copy, is passed over.
            for (const char* name : {"dirt", "coat|rust"}) {
                if (KNyxProperty own = copy ? copy->FindPropertyHierarchical(name) : KNyxProperty();
                    own.IsValid())
                    own.ConnectSrcObject(KNyxTexture::Create(mScene, name));
            }
            if (auto* mesh = KNyxCast<KNyxMesh>(copy)) // has its shapes on a node
                KNyxNode::Create(mScene->GetRootNode(), "user")->SetNodeAttribute(mesh);
        }
        SaveAs(mScene, "scene.nyx");
        OpenElsewhere();
        const KDescription facts = describe();
        // Two empty descriptions would be equal as well. The lower bound makes sure that the
        // comparison at the end has something to compare.
        EXPECT_GT(facts.size(), 500u);
        EXPECT_EQ(mScene->GetSrcObject<KNyxTrimNurbsSurface>()->GetTrimRegionCount(), 2);
        // With an error code, rename reports a missing file instead of throwing, so the same steps
        // serve both rounds.
        std::error_code none; // where it was never saved
        std::filesystem::rename(mFolder / "other.nyx", mFolder / "away.nyx", none);
        OpenElsewhere();
        SaveAs(mScene, "scene.nyx");
        std::filesystem::rename(mFolder / "away.nyx", mFolder / "other.nyx", none);
        OpenElsewhere();
        EXPECT_EQ(FindSurprises(facts, describe()), "");
    }
}

// Two attributes of one kind lie in a document, one without a name and one called model, on nodes
// called model and named. Version 6 gives both attributes the same name, so values that are mixed
// up would show as 44 in place of 33 or the other way round.
TEST_P(Links, KeepTheValuesOfAttributesWithoutAName)
{
    const std::pair<kNyxClassId, const char*> kinds[] = {{KNyxLight::ClassId, "Intensity"},
                                                         {KNyxCamera::ClassId, "FieldOfView"},
                                                         {KNyxSkeleton::ClassId, "Size"}};
    for (const auto& [classId, property] : kinds) {
        KNyxScene* models = KNyxScene::Create(mManager, property);
        for (const char* name : {"", "model"}) { // files of version 6 call the first one "model" as well
            KNyxNode* model = KNyxNode::Create(models->GetRootNode(), *name ? "named" : "model");
            model->SetNodeAttribute(
                KNyxCast<KNyxNodeAttribute>(mManager->CreateClass(models, classId, name)));
            model->GetNodeAttribute()->FindProperty(property).Set(*name ? 44.0 : 33.0);
        }
        SaveAs(models, (KString(property) + ".nyx").Buffer());
        // Child 0 has the attribute without a name and 33, child 1 the named one and 44. The
        // copies are called after the property and the index, Intensity0 and Intensity1 for the
        // lights, and are looked up by that below.
        for (int i = 0; i < 2; ++i) {
            KNyxObject* copy =
                KCloneNyxObject(models->GetRootNode()->GetChild(i), mScene, KNyxCloneManager::sConnectToClone,
                                0, KNyxObject::eCloneInstance, {}, 255);
            copy->SetName(KString(property) + i);
            mScene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(copy));
        }
    }
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    for (const auto& [classId, property] : kinds) {
        for (int i = 0; i < 2; ++i) {
            const KNyxNode* node = mScene->FindNodeByName((KString(property) + i).Buffer());
            ASSERT_TRUE(node && node->GetNodeAttribute()) << property;
            EXPECT_EQ(node->GetNodeAttribute()->FindProperty(property).Get<double>(), i ? 44 : 33)
                << property;
        }
    }
    // Every link has to find its end without a notice, since the files of the models lie beside
    // the scene.
    EXPECT_EQ(mNotices, "");
}

// The scene has an instance from the other scene, and also one whose original there is itself an
// instance of a material of this scene. In the second round both scenes have the same name, so the
// name cannot tell which of them is meant.
TEST_P(Links, LeadToAndFroBetweenScenes)
{
    for (const KString& name : {KString("other"), KString(mScene->GetName())}) {
        KNyxScene* other = KNyxScene::Create(mManager, name);
        AddInstance(AddMaterial(other, "theirs", 3), "of theirs");
        AddMaterial(mScene, "ours", 4)->Clone(other, KNyxObject::eCloneInstance)->SetName("of ours");
        // This link leads to the other scene and from there back to ours, so the expected value is
        // 4.
        AddInstance(other->GetMaterial("of ours"), "of ours over there");
        const std::map<std::string, double> values = GetValues();
        SaveAs(other, "other.nyx");
        SaveAs(mScene, "scene.nyx");
        // The second pass reads what the first one wrote, so links must also survive being read
        // and saved again.
        for (int i = 0; i < 2; ++i) {
            OpenElsewhere();
            EXPECT_EQ(GetValues(), values) << name;
            SaveAs(mScene, "scene.nyx");
        }
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

// Each library has an instance of a material of the other, and the scene has instances of those
// instances. Reading has to come to an end in spite of the circle, with oak at 5 and steel at 6,
// whichever library is opened first.
TEST_P(Links, LeadToWhatTwoLibrariesHaveOfEachOther)
{
    KNyxLibrary* libraries[] = {KNyxLibrary::Create(mManager, "woods"),
                                KNyxLibrary::Create(mManager, "metals")};
    KNyxObject *oak = AddMaterial(libraries[0], "oak", 5), *steel = AddMaterial(libraries[1], "steel", 6);
    AddInstance(oak->Clone(libraries[1], KNyxObject::eCloneInstance), "oak");
    AddInstance(steel->Clone(libraries[0], KNyxObject::eCloneInstance), "steel");
    const std::map<std::string, double> values = GetValues();
    for (int i : {0, 1, 0}) // the first one has no file to lead to at first
        SaveAs(libraries[i], i ? "metals.nyx" : "woods.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
    for (const char* first : {"woods", "metals"}) {
        OpenElsewhere([&] {
            OpenLibrary(first);
            // A new material has 20, and nothing here was set to that. Finding 20 in any open
            // document would mean that an instance was left without the value of its original.
            for (int i = 0; const auto* document = KNyxGetManagerSrc<KNyxDocument>(mManager, i); ++i) {
                for (int j = 0; auto* material = document->GetSrcObject<KNyxSurfaceMaterial>(j); ++j)
                    EXPECT_NE(material->FindProperty("ShininessExponent").Get<double>(), 20) << first;
            }
        });
        EXPECT_EQ(GetValues(), values) << first;
    }
}

// The library leads back to the scene file. When it is opened first, what it needs of the scene is
// loaded before mScene is read from the same file, so the contents of scene.nyx are there twice.
TEST_P(Links, LeadBackToTheSceneThroughALibraryThatWasOpenedFirst)
{
    KNyxObject* steel = AddMaterial(mScene, "steel", 5);
    auto* metals = KNyxLibrary::Create(mManager, "metals");
    steel->Clone(metals, KNyxObject::eCloneInstance);
    SaveAs(mScene, "scene.nyx");
    SaveAs(metals, "metals.nyx");
    // After this, steel is the instance in the library that was just opened. Its reference leads
    // to the scene that came with the library and not to mScene.
    OpenElsewhere([&] { steel = OpenLibrary("metals")->GetSrcObject<KNyxSurfaceMaterial>(); });
    mScene->SetName("renamed");
    AddInstance(steel, "of the library");
    // The original of this instance was read from scene.nyx, the very file that is written next.
    // With mScene renamed as well, neither the name nor the path is a plain guide to it.
    AddInstance(steel->GetReferenceTo(), "of the scene that the library has loaded");
    const std::map<std::string, double> values = GetValues();
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
}

// The library is destroyed while the scene has instances of its chair, material and texture. The
// values must stay as they are, and the save afterwards must still know where they came from.
TEST_P(Links, LeadToALibraryThatIsClosedBeforeTheSceneIsSaved)
{
    std::ofstream(mFolder / "oak.png") << "oak";
    for (const bool isCollapsed : {false, true}) {
        SCOPED_TRACE(isCollapsed);
        auto* props = KNyxLibrary::Create(mManager, "props");
        auto* chair = KNyxNode::Create(props, "chair");
        auto* oak = AddMaterial(props, "oak", 5);
        auto* picture = KNyxTexture::Create(props, "picture");
        picture->SetFileName("oak.png");
        oak->FindProperty("DiffuseColor").ConnectSrcObject(picture);
        chair->AddMaterial(oak);
        SaveAs(props, "props.nyx");
        mScene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(props->CloneAsset(chair, mScene)));
        const std::map<std::string, double> values = GetValues();
        props->Destroy();
        EXPECT_EQ(GetValues(), values);
        mIsCollapsed = isCollapsed;
        SaveAs(mScene, "scene.nyx");

        // Version 6 keeps following the library even when it is collapsed. In version 7 a
        // collapsed scene stands by itself.
        const bool isFollowing = IsVersion6() || !isCollapsed;
        std::filesystem::rename(mFolder / "props.nyx", mFolder / "away.nyx");
        OpenElsewhere();
        EXPECT_EQ(GetValues(), values);
        // With props.nyx away, a scene that follows it gives a notice, and one that stands by
        // itself gives none.
        EXPECT_EQ(mNotices.IsEmpty(), !isFollowing) << mNotices;
        EXPECT_EQ(mScene->GetTexture("picture")->GetFileName(), (mFolder / "oak.png").c_str());
        std::filesystem::rename(mFolder / "away.nyx", mFolder / "props.nyx");
        // The library is changed in memory only. An instance that follows it takes the 8 from the
        // open document, although the file still says 5.
        OpenElsewhere([&] {
            props = OpenLibrary("props");
            props->GetSrcObject<KNyxSurfacePhong>()->GetShininess().Set(8.0);
        });
        EXPECT_EQ(GetValues()["oak"], isFollowing ? 8 : 5);
        EXPECT_EQ(mNotices, "");
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

// The library is not saved by anyone. The link can be resolved only because the program that reads
// the scene makes a library and a material with the same names before the import.
TEST_P(Links, FindALibraryThatEachProgramMakesAnew)
{
    KNyxSurfacePhong* tin = nullptr;
    // The lambda assigns tin, so after OpenElsewhere it points to the material of the new manager
    // and can be compared with the reference of the instance.
    auto makePaints = [&] { tin = AddMaterial(KNyxLibrary::Create(mManager, "paints"), "tin", 7); };
    makePaints();
    AddInstance(tin, "can");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere(makePaints);
    EXPECT_EQ(mScene->GetMaterial("can")->GetReferenceTo(), tin);
    // The instance has no value of its own, so a later change of the new original shows through
    // it.
    tin->GetShininess().Set(8.0);
    EXPECT_EQ(GetValues()["can"], 8);
}

TEST_P(Links, LeadToTheDocumentOfTheirOwnProject)
{
    for (const char* name : {"paints", ""}) { // as many scenes
        KNyxScene* paints = KNyxScene::Create(mManager, name);
        KNyxSurfacePhong* tin = AddMaterial(paints, "tin", 7);
        std::filesystem::create_directory(mFolder / "other project");
        // The same document is written to both places, with 7 here and with 8 beside the scene.
        // Its last save is thus the one that the scene should lead to.
        SaveAs(paints, "other project/paints.nyx");
        tin->GetShininess().Set(8.0);
        SaveAs(paints, "paints.nyx");
        AddInstance(tin, "can");
        SaveAs(mScene, "scene.nyx");
        const std::function<void()> openOthers[] = {
            [&] {
                const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
                EXPECT_TRUE(importer->Initialize((mFolder / "other project/paints.nyx").c_str()) &&
                            importer->Import(KNyxScene::Create(mManager, name)));
            },
            [&] { AddMaterial(KNyxScene::Create(mManager, name), "tin", 9); }, // not saved yet
            [&] { KNyxScene::Create(mManager, name); }};
        for (const auto& openOther : openOthers) {
            SCOPED_TRACE(&openOther - openOthers);
            OpenElsewhere(openOther);
            EXPECT_EQ(GetValues()["can"], 8) << name;
            EXPECT_EQ(mNotices, "");
            // Saves with the misleading document open, so the next round reads a file that was
            // written in its presence.
            SaveAs(mScene, "scene.nyx");
        }
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

// Exports to other formats come after the native save or before there is one. They must not become
// the file that a link leads to, since the instance has to get its 7 in both cases.
TEST_P(Links, LeadToTheNativeFileOfASceneThatWasExportedSince)
{
    KNyxScene* other = KNyxScene::Create(mManager, "other");
    AddInstance(AddMaterial(other, "tin", 7), "can");
    for (const bool isSaved : {false, true}) {
        if (isSaved)
            SaveAs(other, "other.nyx");
        for (const char* extension : {"dae", "obj"}) {
            const KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(mManager, ""));
            exporter->SetFileFormat(mManager->GetIOPluginRegistry()->FindWriterIDByExtension(extension));
            const std::string file = mFolder / (std::string("other.") + extension);
            EXPECT_TRUE(exporter->Initialize(file.c_str()) && exporter->Export(other));
        }
        // When early.nyx is written, the other scene has been exported as dae and obj but has no
        // native file. When scene.nyx is written, other.nyx exists, and yet the latest export was
        // again an obj.
        SaveAs(mScene, isSaved ? "scene.nyx" : "early.nyx");
    }
    OpenElsewhere();
    EXPECT_EQ(GetValues()["can"], 7) << mNotices;
    // Takes the place of the scene that was just read. other.nyx is there by now, though it was
    // not when this file was written.
    std::filesystem::rename(mFolder / "early.nyx", mFolder / "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues()["can"], 7) << mNotices;
}

// The chain goes from the scene to paints and from there to a library that is called scene like
// the scene itself. A search by document name alone could end in the scene that is being read,
// which has no tin.
TEST_P(Links, LeadThroughALibraryToOneNamedLikeTheScene)
{
    auto* base = KNyxLibrary::Create(mManager, "scene");
    auto* paints = KNyxLibrary::Create(mManager, "paints");
    KNyxObject* tin = AddMaterial(base, "tin", 7)->Clone(paints, KNyxObject::eCloneInstance);
    AddInstance(tin, "can");
    mScene->SetName("scene");
    SaveAs(base, "base.nyx");
    SaveAs(paints, "paints.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues()["can"], 7) << mLog;
}

// The project is saved in one folder and then moved up by one. A texture that takes its picture
// from the library and one with a picture of its own must both find them under maps, with the
// library in a file and without one.
TEST_P(Links, KeepTheirPicturesWhenTheProjectMoves)
{
    namespace fs = std::filesystem;
    for (const bool isLibrarySaved : {true, false}) {
        SCOPED_TRACE(isLibrarySaved);
        // The maps folder of the round before would be in the way when the new one is moved to
        // this place.
        fs::remove_all(mFolder / "maps");
        fs::create_directories(mFolder / "old/maps");
        for (const char* picture : {"old/maps/oak.png", "old/maps/own.png"})
            std::ofstream(mFolder / picture) << picture;
        auto* woods = KNyxLibrary::Create(mManager, "woods");
        auto* grain = KNyxTexture::Create(woods, "grain");
        grain->SetFileName((mFolder / "old/maps/oak.png").c_str());
        if (isLibrarySaved)
            SaveAs(woods, "old/woods.nyx");
        AddInstance(grain, "inherited");
        woods->CloneAsset(grain, mScene)->SetName("given"); // with its video, once that is there
        KNyxTexture* given = mScene->GetTexture("given");
        // The copy has a video if the library was saved before, and none otherwise. The picture is
        // set on the video where there is one and on the texture if not.
        if (auto* video = given->GetSrcObject<KNyxVideo>())
            video->SetFileName((mFolder / "old/maps/own.png").c_str());
        else
            given->SetFileName((mFolder / "old/maps/own.png").c_str());
        SaveAs(mScene, "old/scene.nyx");
        for (const fs::directory_entry& file : fs::directory_iterator(mFolder / "old"))
            fs::rename(file, mFolder / file.path().filename().c_str());
        if (isLibrarySaved) // which other systems take for the same name
            fs::rename(mFolder / "woods.nyx", mFolder / "Woods.nyx");
        // The second pass reads the scene as it was saved after the move, so the new places have
        // to be written as well.
        for (int i = 0; i < 2; ++i) {
            OpenElsewhere();
            EXPECT_EQ(mScene->GetTexture("inherited")->GetFileName(), (mFolder / "maps/oak.png").c_str());
            EXPECT_EQ(mScene->GetTexture("given")->GetFileName(), (mFolder / "maps/own.png").c_str());
            SaveAs(mScene, "scene.nyx");
        }
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

// The scene is saved one folder below its library and then moved up next to it. A path relative to
// acts would now lead one folder too high, so the library has to be found in another way.
TEST_P(Links, FindTheirLibraryWhenTheSceneIsMovedAlone)
{
    auto* woods = KNyxLibrary::Create(mManager, "woods");
    AddInstance(AddMaterial(woods, "oak", 7), "floor");
    SaveAs(woods, "woods.nyx");
    std::filesystem::create_directory(mFolder / "acts");
    SaveAs(mScene, "acts/scene.nyx");
    std::filesystem::rename(mFolder / "acts/scene.nyx", mFolder / "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues()["floor"], 7);
}

// Two libraries called woods lie inside one house, and each has an oak and an ash. The doors must
// come back with 1 and 2 and the stairs with 3.
TEST_P(Links, LeadIntoTwoLibrariesWithOneNameInAFile)
{
    auto* house = KNyxLibrary::Create(mManager, "house");
    KNyxLibrary* woods[] = {KNyxLibrary::Create(house, "woods"), KNyxLibrary::Create(house, "woods")};
    AddInstance(AddMaterial(woods[0], "oak", 1), "front door");
    AddInstance(AddMaterial(woods[1], "oak", 2), "back door");
    AddInstance(AddMaterial(woods[0], "ash", 3), "stairs");
    // No instance uses this ash. With 4 it is there as the wrong end for the link of the stairs.
    AddMaterial(woods[1], "ash", 4);
    const std::map<std::string, double> values = GetValues();
    SaveAs(house, "house.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
}

// The library gets more materials between the save of the scene and its own, or is saved under
// another name. Shininess and picture of each instance must stay the same in all three orders.
TEST_P(Links, LeadToTheSameWhileTheirLibraryGrows)
{
    // Tools often give all textures one name.
    auto addWood = [&](KNyxLibrary* woods, const char* name) {
        // The value is the length of the name, 3 for oak and 5 for ebony, and the picture file has
        // the name of the material. So a link to the wrong wood or the wrong texture shows in the
        // maps.
        KNyxSurfacePhong* wood = AddMaterial(woods, name, double(strlen(name)));
        auto* grain = KNyxTexture::Create(woods, "texture");
        std::ofstream(mFolder / name) << name;
        grain->SetFileName((mFolder / name).c_str());
        wood->GetDiffuseColor().ConnectSrcObject(grain);
        return wood;
    };
    auto getPictures = [&] {
        std::map<std::string, std::string> pictures;
        for (int i = 0; const auto* material = mScene->GetMaterial(i); ++i) {
            const auto* grain = material->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>();
            pictures[material->GetName()] = grain ? grain->GetFileName() : "none";
        }
        return pictures;
    };
    // For eScene the scene is saved before the library grows. For eGrownScene it already uses the
    // new materials when woods.nyx does not have them yet. For eLibraryElsewhere the grown library
    // goes to another file, and woods.nyx stays without them.
    enum EFirst { eScene, eGrownScene, eLibraryElsewhere };
    for (const EFirst first : {eScene, eGrownScene, eLibraryElsewhere}) {
        SCOPED_TRACE(first);
        auto* woods = KNyxLibrary::Create(mManager, "woods");
        // Begins in the manager without a document and is connected to woods only after woods.nyx
        // was written.
        auto* joining = KNyxSurfacePhong::Create(mManager, "joining");
        joining->GetShininess().Set(11.0);
        KNyxSurfacePhong* renamed = AddMaterial(woods, "former", 12);
        auto* forest = KNyxLibrary::Create(mManager, "forest");
        // The oak of woods is itself an instance from forest, so the scene leads through two
        // libraries.
        KNyxObject* oak = forest->CloneAsset(addWood(forest, "oak"), woods);
        SaveAs(forest, "forest.nyx");
        SaveAs(woods, "woods.nyx");
        woods->CloneAsset(oak, mScene);
        if (first != eScene) {
            woods->CloneAsset(addWood(woods, "ebony"), mScene);
            woods->ConnectSrcObject(joining);
            // woods.nyx has this material as former when the scene is saved, so the new name
            // cannot be found in that file.
            renamed->SetName("renamed");
            for (KNyxObject* material : {joining, renamed})
                AddInstance(material, material->GetName());
        }
        const std::map<std::string, double> values = GetValues();
        const std::map<std::string, std::string> pictures = getPictures();
        SaveAs(mScene, "scene.nyx");
        if (first == eScene)
            addWood(woods, "ebony");
        SaveAs(woods, first == eLibraryElsewhere ? "more woods.nyx" : "woods.nyx");
        OpenElsewhere();
        EXPECT_EQ(GetValues(), values);
        EXPECT_EQ(getPictures(), pictures);
        mScene = KNyxScene::Create(mManager, "scene");
    }
}

// Other materials take the names of the four originals after the scene was saved. Originals have 5
// and the others 80, so any instance that goes by the name to the wrong one shows 80.
TEST_P(Links, LeadToTheSameWhenOthersGetTheirNames)
{
    KNyxScene* house = KNyxScene::Create(mManager, "house");
    KNyxSurfacePhong* draft = AddMaterial(house, "draft", 80);
    for (const char* name : {"undone", "in another scene", "renamed for a while", "taken by an older one"})
        AddInstance(AddMaterial(house, name, 5), name);
    const std::map<std::string, double> values = GetValues();
    SaveAs(house, "house.nyx");
    SaveAs(mScene, "scene.nyx");
    for (const char* name : {"undone", "in another scene"}) {
        KNyxSurfaceMaterial* material = house->GetMaterial(name);
        // The new material comes first. The original is then taken out and added again, so it
        // stands behind one with the same name.
        AddMaterial(house, name, 80);
        if (KString(name) == "undone")
            house->RemoveMaterial(material);
        else
            material->SetDocument(KNyxScene::Create(mManager, "another"));
        house->AddMaterial(material);
    }
    KNyxSurfaceMaterial* renamed = house->GetMaterial("renamed for a while");
    AddMaterial(house, renamed->GetName(), 80);
    // Away from its name and back again, while the name belongs to another material as well. At
    // the end both have it.
    for (const char* name : {"former", "renamed for a while"})
        renamed->SetName(name);
    // The draft was made before the four originals, so here the wrong material is the one that
    // stands first.
    draft->SetName("taken by an older one");
    for (int i = 0; i < 2; ++i) // the second time all are in the file
        SaveAs(house, "house.nyx");
    mPath = mFolder / "scene.nyx";
    // Reads the scene as it was saved before all these changes, in the session in which they were
    // made. OpenElsewhere repeats it with nothing but the files.
    mScene = Import(); // while the house is open
    EXPECT_EQ(GetValues(), values);
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
}

// One house is loaded for the links of the scene and another is opened by the user from the same
// file. The second one is changed and saved over it, so the file no longer agrees with the house
// that the instances belong to.
TEST_P(Links, GoByWhatAFileHoldsThatIsOpenTwice)
{
    KNyxScene* house = KNyxScene::Create(mManager, "house");
    for (const char* name : {"kept", "renamed", "destroyed"})
        AddInstance(AddMaterial(house, name, 5), name);
    SaveAs(house, "house.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere(); // which loads the house, and then the user opens it as well
    mPath = mFolder / "house.nyx";
    house = Import();
    house->SetName("renamed");
    house->GetMaterial("renamed")->SetName("former");
    house->GetMaterial("destroyed")->Destroy();
    // Now the file has two materials called kept. The older instance must stay at 5 and the new
    // one at 7.
    AddInstance(AddMaterial(house, "kept", 7), "new");
    const std::map<std::string, double> values = GetValues();
    // Kept, renamed and destroyed with 5 each, and new with 7. The one that was destroyed is no
    // longer in house.nyx, and its instance must keep the value all the same.
    EXPECT_EQ(values.size(), 4u);
    SaveAs(house, "house.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
}

// Woods has an oak of its own with 80 and an instance of the oak of the house with 5, and both are
// called oak. The scene must lead to the second one, which was collapsed when woods was saved.
TEST_P(Links, LeadIntoALibraryToWhatThatBringsAlong)
{
    KNyxScene* house = KNyxScene::Create(mManager, "house");
    auto* woods = KNyxLibrary::Create(mManager, "woods");
    AddMaterial(woods, "oak", 80);
    AddMaterial(house, "oak", 5)->Clone(woods, KNyxObject::eCloneInstance);
    SaveAs(house, "house.nyx");
    mIsCollapsed = true;
    SaveAs(woods, "woods.nyx");
    mIsCollapsed = false;
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere([&] { woods = OpenLibrary("woods"); });
    // This hands over the material of the library itself and not an instance of it. Index 1 is the
    // oak that came from the house.
    mScene->AddMaterial(KNyxCast<KNyxSurfaceMaterial>(woods->GetShadingObject(1)));
    const std::map<std::string, double> values = GetValues();
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
}

// Two textures of the scene come from one texture of the library, one placed before the library
// had a file and one after. Both have to show the picture that maps.nyx names when the scene is
// opened, not the one they were placed with.
TEST_P(Links, LeadToThePictureThatALibraryHasByNow)
{
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    std::ofstream(mFolder / "draft.png") << "draft";
    KNyxTexture::Create(maps, "texture")->SetFileName((mFolder / "draft.png").c_str());
    maps->CloneAsset(maps->GetShadingObject(0), mScene)->SetName("early"); // when no video was there
    auto nameFile = [&](const char* name) {
        maps->GetSrcObject<KNyxTexture>()->SetFileName((mFolder / name).c_str());
    };
    auto setPicture = [&](const char* name) {
        std::ofstream(mFolder / name) << name;
        nameFile(name);
        SaveAs(maps, "maps.nyx");
    };
    auto getPictures = [&] {
        return std::pair(ExtractFileName(mScene->GetTexture("early")->GetFileName(), true),
                         ExtractFileName(mScene->GetTexture("texture")->GetFileName(), true));
    };
    setPicture("first.png");
    // For a moment the library shows the draft again, and the second instance is made just then.
    // This must not count as a picture of its own for the instance.
    nameFile("draft.png");
    maps->CloneAsset(maps->GetShadingObject(0), mScene);
    nameFile("first.png"); // all in one session
    SaveAs(mScene, "scene.nyx");
    setPicture("second.png");
    // The lambdas hold maps by reference, so assigning it here lets setPicture work on the library
    // of the new manager.
    OpenElsewhere([&] { maps = OpenLibrary("maps"); });
    EXPECT_EQ(getPictures(), std::pair(KString("second.png"), KString("second.png")));

    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    // The embedded copy is second.png, and afterwards the library goes over to third.png. The link
    // has to win over the picture that the scene brings with it.
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    SaveAs(mScene, "scene.nyx");
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", false);
    setPicture("third.png");
    OpenElsewhere();
    EXPECT_EQ(getPictures(), std::pair(KString("third.png"), KString("third.png")));
}

// Changes of the original must show in the instance within the session, without a save. Elm shares
// the video of oak, so the picture cannot simply belong to one texture.
TEST_P(Links, ShowThePictureOfTheirOriginalAtOnce)
{
    for (const char* name : {"old.png", "new.png"})
        std::ofstream(mFolder / name) << name;
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* video = KNyxVideo::Create(maps, "video");
    video->SetFileName((mFolder / "old.png").c_str());
    auto* oak = KNyxTexture::Create(maps, "oak");
    for (KNyxTexture* user : {oak, KNyxTexture::Create(maps, "elm")})
        user->ConnectSrcObject(video);
    SaveAs(maps, "maps.nyx");
    auto* placed = KNyxCast<KNyxTexture>(maps->CloneAsset(oak, mScene));
    const KString former = placed->GetFileName();
    placed->SetFileName("own.png");
    // Setting the former name by hand must leave the instance as it was before, still following
    // oak. The check with new.png further down depends on it.
    placed->SetFileName(former);                 // an undo
    // The state is put aside in a copy, the picture is changed and the state is assigned back,
    // first for the original and then for the instance. After either one the instance has to show
    // its former picture.
    for (KNyxTexture* texture : {oak, placed}) { // another one
        const KNyxObjectPtr<KNyxTexture> copy(texture->TypedClone(nullptr, KNyxObject::eCloneCopy));
        texture->SetFileName("other.png");
        *texture = *copy;
        EXPECT_STREQ(placed->GetFileName(), former);
    }
    // A value of its own left on placed by the steps above would keep old.png here. Oak gets a
    // relative name, and the instance answers with the whole path.
    oak->SetFileName("new.png");
    EXPECT_STREQ(placed->GetFileName(), (mFolder / "new.png").c_str());
    // The scene is written while maps.nyx still has old.png, and the library follows. The new
    // picture must be there on reading.
    SaveAs(mScene, "scene.nyx");
    SaveAs(maps, "maps.nyx");
    OpenElsewhere();
    EXPECT_EQ(ExtractFileName(mScene->GetTexture("oak")->GetFileName(), true), "new.png");
}

// A duplicate in the library brings a second video with the same name. When oak goes over to
// new.png and the duplicate stays with old.png, the scene has to follow oak, and a link by the
// name of the video could take the wrong one.
TEST_P(Links, FollowThePictureOfATextureThatWasDuplicated)
{
    for (const char* name : {"old.png", "new.png"})
        std::ofstream(mFolder / name) << name;
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* oak = KNyxTexture::Create(maps, "oak");
    oak->SetFileName((mFolder / "old.png").c_str());
    SaveAs(maps, "maps.nyx");
    KCloneNyxObject(oak, maps, KNyxCloneManager::sConnectToClone, 0, KNyxObject::eCloneCopy, {}, 255)
        ->SetName("elm"); // its video has the name of the other
    // Floor is an instance of the scene's own oak and not of the library's, so it depends on the
    // library by way of oak.
    KCloneNyxObject(maps->CloneAsset(oak, mScene), mScene, KNyxCloneManager::sConnectToClone, 0,
                    KNyxObject::eCloneInstance, {}, 255)
        ->SetName("floor");
    SaveAs(maps, "maps.nyx");
    SaveAs(mScene, "scene.nyx");
    oak->SetFileName((mFolder / "new.png").c_str());
    SaveAs(maps, "maps.nyx");
    OpenElsewhere();
    EXPECT_STREQ(mScene->GetTexture("oak")->GetFileName(), (mFolder / "new.png").c_str());
    const std::string files[] = {"maps.nyx", "old.png", "new.png"};
    // Each pass opens and saves the scene while the library and both pictures are away, and then
    // with them back. What is missing in between must not be frozen into the scene.
    for (int i = 0; i < 2; ++i) {
        for (const std::string& file : files)
            std::filesystem::rename(mFolder / file, mFolder / (file + " away"));
        OpenElsewhere();
        SaveAs(mScene, "scene.nyx");
        for (const std::string& file : files)
            std::filesystem::rename(mFolder / (file + " away"), mFolder / file);
        OpenElsewhere();
        EXPECT_STREQ(mScene->GetTexture("oak")->GetFileName(), (mFolder / "new.png").c_str());
        SaveAs(mScene, "scene.nyx");
    }
    // Once oak has a picture of its own, floor takes it from there and no longer shows new.png.
    mScene->GetTexture("oak")->SetFileName((mFolder / "old.png").c_str());
    EXPECT_STREQ(mScene->GetTexture("floor")->GetFileName(), (mFolder / "old.png").c_str());
}

// Red and blue are both called paint, blue being a copy that joined after the first save. Each
// instance has to follow its own one, to 7 and to 8, although names cannot tell them apart.
TEST_P(Links, FollowThingsOfALibraryThatShareTheirName)
{
    auto* paints = KNyxLibrary::Create(mManager, "paints");
    auto* red = KNyxSurfacePhong::Create(paints, "paint");
    SaveAs(paints, "paints.nyx");
    auto* blue = KNyxCast<KNyxSurfacePhong>(
        KCloneNyxObject(red, paints, KNyxCloneManager::sConnectToClone, 0, KNyxObject::eCloneCopy, {}, 255));
    SaveAs(paints, "paints.nyx");
    for (KNyxSurfacePhong* original : {red, blue})
        paints->CloneAsset(original, mScene);
    SaveAs(mScene, "scene.nyx");
    red->GetShininess().Set(7);
    blue->GetShininess().Set(8);
    SaveAs(paints, "paints.nyx");
    auto getShininess = [&] {
        return std::vector{KNyxCast<KNyxSurfacePhong>(mScene->GetMaterial(0))->GetShininess().Get(),
                           KNyxCast<KNyxSurfacePhong>(mScene->GetMaterial(1))->GetShininess().Get()};
    };
    OpenElsewhere();
    EXPECT_EQ(getShininess(), (std::vector{7., 8.}));
    // The new library has the name, the file and the material names of the former one, but its
    // materials are others. The instances must not take 30 and 31 from them, and keep the 20 that
    // the scene was saved with.
    OpenElsewhere([&] { // with a library that a script has made anew
        auto* made = KNyxLibrary::Create(mManager, "paints");
        for (double shininess : {30, 31})
            KNyxSurfacePhong::Create(made, "paint")->GetShininess().Set(shininess);
        SaveAs(made, "paints.nyx");
        made->Destroy();
        // SaveAs has turned mPath to paints.nyx, and the import that follows would read that
        // instead of the scene.
        mPath = mFolder / "scene.nyx";
    });
    EXPECT_EQ(getShininess(), (std::vector{20., 20.}));
}

// Two boxes share a name, and the scene has an instance of the second. It has to be found in the
// library, and its points must not swell the scene file.
TEST_P(Links, HoldPointsOnceForThingsThatShareTheirName)
{
    auto* props = KNyxLibrary::Create(mManager, "props");
    for (const char* name : {"box", "box"}) {
        auto* mesh = KNyxMesh::Create(props, name);
        mesh->InitControlPoints(3000);
        for (int i = 0; i < 3000; ++i)
            mesh->SetControlPointAt(KNyxVector4(i, i % 7, i % 11), i);
        mesh->BeginPolygon();
        for (int corner : {2, 1, 0})
            mesh->AddPolygon(corner);
        mesh->EndPolygon();
        KNyxNode::Create(props, name)->SetNodeAttribute(mesh);
    }
    SaveAs(props, "props.nyx");
    auto* box = props->GetSrcObject<KNyxNode>(1);
    mScene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(props->CloneAsset(box, mScene)));
    SaveAs(mScene, "scene.nyx");
    const auto size = std::filesystem::file_size(mPath);
    // The library file holds two meshes of 3000 points, the scene needs one at most. With points
    // written twice it would be about as large as the library; the factor of 1.2 asks for a clear
    // gap.
    EXPECT_LT(1.2 * double(size), std::filesystem::file_size(mFolder / "props.nyx"));
    // Only the second box moves. An instance that led to the first one would stay at 0.
    box->LclTranslation.Set({5, 0, 0});
    SaveAs(props, "props.nyx");
    OpenElsewhere();
    const KNyxNode* placed = mScene->GetRootNode()->GetChild(0);
    EXPECT_EQ(placed->LclTranslation.Get()[0], 5);
    ASSERT_EQ(placed->GetMesh()->GetControlPointsCount(), 3000);
    // The points were set from their index, so the last one has 2999 as its first coordinate. The
    // polygon was built from corners 2, 1 and 0 and begins with 2.
    EXPECT_EQ(placed->GetMesh()->GetControlPoints()[2999][0], 2999);
    EXPECT_EQ(placed->GetMesh()->GetPolygonVertex(0, 0), 2);
}

// A material from a backup stands beside the one it has since turned into. Both come from the same
// entry of the same earlier file, and the instance must lead to the one from the backup.
TEST_P(Links, TellWhatComesBackFromABackupFromWhatItHasBecome)
{
    auto* paints = KNyxLibrary::Create(mManager, "paints");
    for (const char* name : {"paint", "paint"})
        KNyxSurfacePhong::Create(paints, name);
    SaveAs(paints, "backup.nyx");
    auto* gold = paints->GetSrcObject<KNyxSurfacePhong>(1);
    gold->SetName("gold");
    gold->GetShininess().Set(9);
    // Reads the backup into the library that is still open. It then has paint, gold and the two
    // paints of the backup, in this order, which is why index 3 below is the former state of gold.
    OpenLibrary("backup", paints);
    SaveAs(paints, "paints.nyx");
    paints->CloneAsset(paints->GetSrcObject<KNyxSurfacePhong>(3), mScene);
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    // 20 is the value of a new material, as the backup has it. A 9 would mean that the link went
    // to gold.
    EXPECT_EQ(KNyxCast<KNyxSurfacePhong>(mScene->GetMaterial(0))->GetShininess().Get(), 20);
}

// The library replaces the video of its texture by another one with another name. The instance has
// to go along, at once and also from a scene file that was saved with the old picture embedded.
TEST_P(Links, FollowTheirOriginalToAnotherVideo)
{
    for (const char* name : {"old.png", "new.png"})
        std::ofstream(mFolder / name) << name;
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* oak = KNyxTexture::Create(maps, "oak");
    oak->SetFileName((mFolder / "old.png").c_str());
    SaveAs(maps, "maps.nyx");
    maps->CloneAsset(oak, mScene);
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    SaveAs(mScene, "scene.nyx");
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", false);
    oak->GetSrcObject<KNyxVideo>()->Destroy();
    auto* video = KNyxVideo::Create(maps, "another");
    video->SetFileName((mFolder / "new.png").c_str());
    // An unusual speed shows that the scene gets the settings of the new video too, and not just
    // its file name.
    video->SetPlaySpeed(4);
    oak->ConnectSrcObject(video);
    SaveAs(maps, "maps.nyx");
    EXPECT_STREQ(mScene->GetTexture("oak")->GetFileName(), (mFolder / "new.png").c_str());
    OpenElsewhere(); // as it was saved before
    EXPECT_STREQ(mScene->GetTexture("oak")->GetFileName(), (mFolder / "new.png").c_str());
    ASSERT_TRUE(mScene->GetTexture("oak")->GetSrcObject<KNyxVideo>());
    EXPECT_EQ(mScene->GetTexture("oak")->GetSrcObject<KNyxVideo>()->GetPlaySpeed(), 4);
}

// The instance is made while its original has no video yet. Even so the picture has to be embedded
// with the scene, whether the library is still open at that time or closed.
TEST_P(Links, BringThePictureOfAThingThatWasPlacedBeforeItHadAVideo)
{
    if (mFormat == kNyx6Formats[1])
        return; // holds no media
    for (const bool isClosed : {false, true}) {
        // Cleared for each round, so that nothing left by the round before can pass for the
        // picture of this one.
        std::filesystem::remove_all(mFolder / "scene.qmd");
        std::ofstream(mFolder / "oak.png") << "oak";
        mScene = KNyxScene::Create(mManager, "scene");
        auto* maps = KNyxLibrary::Create(mManager, "maps");
        auto* oak = KNyxTexture::Create(maps, "oak");
        oak->SetFileName((mFolder / "oak.png").c_str());
        maps->CloneAsset(oak, mScene);
        SaveAs(maps, "maps.nyx");
        if (isClosed)
            maps->Destroy();
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
        SaveAs(mScene, "scene.nyx");
        // With the library and the picture deleted, what scene.nyx brings along is the one source
        // left.
        for (const char* name : {"maps.nyx", "oak.png"})
            std::filesystem::remove(mFolder / name);
        OpenElsewhere();
        EXPECT_TRUE(std::filesystem::exists(mScene->GetTexture("oak")->GetFileName().Buffer())) << isClosed;
    }
}

// The library and the scene each have a wood.png in their own folder, and both textures say just
// wood.png. The words are equal but the files are not, so the name on the instance must not be
// dropped as if it were inherited.
TEST_P(Links, KeepAPictureThatIsCalledLikeThatOfTheirLibrary)
{
    std::filesystem::create_directory(mFolder / "library");
    for (const char* name : {"wood.png", "library/wood.png"})
        std::ofstream(mFolder / name) << name;
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* oak = KNyxTexture::Create(maps, "oak");
    // Both documents get their files first, so that a relative name has a folder to start from:
    // library for the one and the folder of the test for the other.
    SaveAs(maps, "library/maps.nyx");
    SaveAs(mScene, "scene.nyx");
    oak->SetFileName("wood.png");
    KNyxCast<KNyxTexture>(maps->CloneAsset(oak, mScene))->SetFileName("wood.png");
    SaveAs(maps, "library/maps.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    KString path;
    mManager->GetXRefManager().GetResolvedUrl(mScene->GetTexture("oak")->GetFileName(), mScene, path);
    EXPECT_STREQ(path, (mFolder / "wood.png").c_str());
}

// Oak has an instance in the house, and that one has an instance in the scene. The middle one gets
// its own picture, so a change of oak must stop there and reach neither the last one nor a copy of
// it.
TEST_P(Links, KeepThePictureOfAnInstanceInAnotherScene)
{
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* oak = KNyxTexture::Create(maps, "oak");
    oak->SetFileName("old.png");
    SaveAs(maps, "maps.nyx");
    auto clone = [](KNyxTexture* texture, KNyxScene* scene, KNyxObject::ECloneType type) {
        return KNyxCast<KNyxTexture>(
            KCloneNyxObject(texture, scene, KNyxCloneManager::sConnectToClone, 0, type, {}, 255));
    };
    KNyxScene* house = KNyxScene::Create(mManager, "house");
    KNyxTexture* own = clone(oak, house, KNyxObject::eCloneInstance);
    KNyxTexture* next = clone(own, mScene, KNyxObject::eCloneInstance);
    own->SetFileName("own.png");
    SaveAs(mScene, "scene.nyx");
    oak->SetFileName("new.png");
    for (const KNyxTexture* texture : {own, next, clone(next, mScene, KNyxObject::eCloneCopy)})
        EXPECT_STREQ(texture->GetFileName(), "own.png");
}

// Oak and elm share a video, oak is deleted and elm goes over to another picture. The instance of
// oak must keep old.png and not be drawn along by the video that was shared.
TEST_P(Links, KeepThePictureOfADeletedTextureThatSharedItsVideo)
{
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* video = KNyxVideo::Create(maps, "video");
    video->SetFileName("old.png");
    auto *oak = KNyxTexture::Create(maps, "oak"), *elm = KNyxTexture::Create(maps, "elm");
    for (KNyxTexture* user : {oak, elm})
        user->ConnectSrcObject(video);
    maps->CloneAsset(oak, mScene);
    oak->Destroy();
    elm->SetFileName("new.png");
    SaveAs(maps, "maps.nyx");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(ExtractFileName(mScene->GetTexture("oak")->GetFileName(), true), "old.png");
}

// The library's file still says old.png while the open texture says new.png. Clones have to show
// what the original has now.
TEST_P(Links, HaveCopiesWithTheirPicture)
{
    auto* maps = KNyxLibrary::Create(mManager, "maps");
    auto* oak = KNyxTexture::Create(maps, "oak");
    oak->SetFileName("old.png");
    SaveAs(maps, "maps.nyx");
    oak->SetFileName("new.png");
    // Texture lives as long as the loop, so each clone is made from the last result: an instance
    // of the instance, and then a copy of that.
    for (KNyxObject* texture = maps->CloneAsset(oak, mScene);
         const auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        texture = KCloneNyxObject(texture, mScene, KNyxCloneManager::sConnectToClone, 0, type, {}, 255);
        EXPECT_EQ(ExtractFileName(KNyxCast<KNyxTexture>(texture)->GetFileName(), true), "new.png");
    }
}

// The house has a file when the scene is saved, but these things are not in it yet; they come in
// with the save that follows. The links must lead to them nevertheless and take over what changes
// later.
TEST_P(Links, FollowWhatWasNewInASceneThatWasSavedAfterThem)
{
    KNyxScene* house = KNyxScene::Create(mManager, "house");
    SaveAs(house, "house.nyx");
    KNyxSurfacePhong* paint = AddMaterial(house, "paint", 5);
    for (const char* name : {"paint", "with its own value"})
        AddInstance(paint, name);
    KNyxCast<KNyxSurfacePhong>(mScene->GetMaterial("with its own value"))->GetShininess().Set(6.0);
    KNyxTexture* texture = KNyxTexture::Create(house, "texture");
    texture->SetFileName("former.png");
    AddInstance(texture, "texture");
    KNyxNode* lamp = KNyxNode::Create(house->GetRootNode(), "lamp");
    lamp->SetNodeAttribute(KNyxLight::Create(house, "bulb"));
    mScene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(KCloneNyxObject(
        lamp, mScene, KNyxCloneManager::sConnectToClone, 0, KNyxObject::eCloneInstance, {}, 255)));
    // The order matters: the scene first, the house after it. The other way round, the file would
    // already have the things when the links are written.
    SaveAs(mScene, "scene.nyx");
    SaveAs(house, "house.nyx");
    // Edits the house as a program of its own would and then destroys it, so that the scene has to
    // fetch the values from the file. As mPath went to house.nyx for the import, it is set back at
    // the end.
    OpenElsewhere([&] {
        mPath = mFolder / "house.nyx";
        house = Import();
        house->GetMaterial("paint")->FindProperty("ShininessExponent").Set(8.0);
        house->GetTexture("texture")->SetFileName("new.png");
        house->FindNodeByName("lamp")->LclTranslation.Set({8, 0, 0});
        house->FindNodeByName("lamp")->GetLight()->Intensity.Set(8.0);
        SaveAs(house, "house.nyx");
        house->Destroy();
        mPath = mFolder / "scene.nyx";
    });
    // All follow the house to 8, except for the material with its own value, which stays at 6. The
    // light belongs to the lamp and has its value under a key of its own.
    EXPECT_EQ(GetValues(), (std::map<std::string, double>{
                               {"paint", 8}, {"with its own value", 6}, {"lamp", 8}, {"light", 8}}));
    EXPECT_TRUE(std::string_view(mScene->GetTexture("texture")->GetFileName()).ends_with("new.png"));
}

// Rare lies inside woods and has a file of its own as well. Teak is in neither file at first, and
// the three documents are then saved in all six orders, since the scene may be written before or
// after either of them.
TEST_P(Links, FollowWhatWasNewInALibraryWithAFileOfItsOwn)
{
    // The list begins in sorted order, which next_permutation needs to pass through all six before
    // it reports the end. The number leads to the document, so each file gets the right one in any
    // order.
    std::pair<int, const char*> files[] = {{0, "rare.nyx"}, {1, "scene.nyx"}, {2, "woods.nyx"}};
    do {
        SCOPED_TRACE(KString(files[0].second) + ", " + files[1].second + ", " + files[2].second);
        mScene = KNyxScene::Create(mManager, "scene");
        auto* woods = KNyxLibrary::Create(mManager, "woods");
        auto* rare = KNyxLibrary::Create(woods, "rare");
        SaveAs(rare, "rare.nyx");
        SaveAs(woods, "woods.nyx");
        AddInstance(AddMaterial(rare, "teak", 5), "teak");
        KNyxDocument* const documents[] = {rare, mScene, woods};
        for (const auto& [index, file] : files)
            SaveAs(documents[index], file);
        OpenElsewhere([&] {
            woods = OpenLibrary("woods");
            // The change is made in the library inside woods and saved along with woods. The scene
            // has to see 8 there.
            woods->GetSubLibrary(0)->GetMember(0)->FindProperty("ShininessExponent").Set(8.0);
            SaveAs(woods, "woods.nyx");
            woods->Destroy();
            mPath = mFolder / "scene.nyx";
        });
        EXPECT_EQ(GetValues()["teak"], 8) << mNotices;
    } while (std::ranges::next_permutation(files).found);
}

// The scene is saved while attributes have the names of their nodes and the skin, cluster and
// curves have their first names. Then the library drops or changes all of them. The old links must
// still find their ends, without a notice.
TEST_P(Links, FindWhatHadTheNameOfItsNodeInAnEarlierFile)
{
    auto* house = KNyxLibrary::Create(mManager, "house");
    auto* lamp = KNyxNode::Create(house, "lamp");
    auto* bulb = KNyxLight::Create(house, "lamp");
    lamp->SetNodeAttribute(bulb);
    auto* cloth = KNyxNode::Create(lamp, "cloth");
    auto* mesh = KNyxMesh::Create(house, "cloth");
    mesh->InitControlPoints(1);
    cloth->SetNodeAttribute(mesh);
    lamp->AddChild(cloth);
    auto* skin = KNyxSkin::Create(house, "skin");
    auto* cluster = KNyxCluster::Create(house, "bone");
    // The bone is the lamp itself, which is also the parent of the skinned cloth, so the cluster
    // leads back up the tree it is part of.
    cluster->SetLink(lamp);
    cluster->AddControlPointIndex(0, 1);
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    auto* motion = KNyxAnimCurveNode::Create(house, "motion");
    lamp->LclTranslation.ConnectSrcObject(motion);
    auto* limb = KNyxSkeleton::Create(house, "limb");
    KNyxNode::Create(lamp, "hand")->SetNodeAttribute(limb);
    auto* handle = KNyxMarker::Create(house, "handle");
    KNyxNode::Create(lamp, "switch")->SetNodeAttribute(handle);
    SaveAs(house, "house.nyx");
    mScene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(house->CloneAsset(lamp, mScene)));
    SaveAs(mScene, "scene.nyx");
    bulb->SetName("");
    mesh->SetName("");
    skin->SetName("new skin"); // no scene lacks the former one
    cluster->SetName("new bone");
    motion->SetName("new motion");
    limb->SetName(""); // as that of a copy
    handle->SetName("");
    bulb->Intensity.Set(8.0);
    SaveAs(house, "house.nyx");
    // The light gets its 8 only if the scene, not saved since, still finds the bulb that has lost
    // its name.
    OpenElsewhere();
    EXPECT_STREQ(mNotices, "");
    EXPECT_EQ(GetValues()["light"], 8);
    // The library has its skins as well.
    const auto* original = KNyxCast<KNyxLight>(mScene->GetSrcObject<KNyxLight>()->GetReferenceTo());
    ASSERT_TRUE(original);
    // Checks the library and the scene alike. In either one the cluster must lead to the lamp of
    // the same document, and the mesh must have one skin, neither lost nor doubled.
    for (const KNyxDocument* document : {original->GetDocument(), static_cast<KNyxDocument*>(mScene)}) {
        const auto* read = document->GetSrcObject<KNyxCluster>();
        ASSERT_TRUE(read && read->GetLink());
        EXPECT_STREQ(read->GetLink()->GetName(), "lamp");
        EXPECT_EQ(read->GetLink()->GetDocument(), document);
        EXPECT_EQ(read->GetControlPointIndicesCount(), 1);
        EXPECT_EQ(document->GetSrcObject<KNyxMesh>()->GetDeformerCount(), 1);
    }
}

// After the scene was saved, its original gets a skin and a target. The instance must not take on
// these parts, but it has to follow the plain values, position and visibility, through two rounds.
TEST_P(Links, FollowTheValuesOfTheirOriginalAndNotItsParts)
{
    auto* cast = KNyxLibrary::Create(mManager, "cast");
    auto* actor = KNyxNode::Create(cast, "actor");
    auto* mesh = KNyxMesh::Create(cast, "actor");
    mesh->InitControlPoints(1);
    actor->SetNodeAttribute(mesh);
    // The take has a curve node for the translation but no keys in it. So the plain value has to
    // show while walk is the current take, and the instance must not be held by an empty curve.
    actor->LclTranslation.GetKFCurveNode(true, "walk"); // without keys
    actor->LclRotation.GetKFCurveNode(true, "walk");
    actor->LclRotation.GetKFCurve("X", "walk")->KeyAppendFast(KTime(), 1);
    mScene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(cast->CloneAsset(actor, mScene)));
    SaveAs(cast, "cast.nyx");
    SaveAs(mScene, "scene.nyx");
    auto* cluster = KNyxCluster::Create(cast, "bone");
    cluster->SetLink(actor);
    cluster->AddControlPointIndex(0, 1);
    auto* skin = KNyxSkin::Create(cast, "skin");
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
    actor->SetTarget(KNyxNode::Create(cast, "stage"));
    // Bones and target are those of the library. The second time the scene was saved without them.
    for (double place : {1, 2}) {
        // The position is asked for in the current take, so both documents have to be in walk for
        // the check that follows.
        for (KNyxDocument* document : {static_cast<KNyxDocument*>(cast), static_cast<KNyxDocument*>(mScene)})
            document->SetCurrentTake("walk");
        actor->LclTranslation.Set({place, 0, 0});
        // Hidden in the first round and visible in the second, so the visibility has to be
        // followed in both directions.
        actor->SetVisibility(place == 2);
        EXPECT_EQ(mScene->FindNodeByName("actor")->GetLocalTFromCurrentTake(KTime())[0], place);
        SaveAs(cast, "cast.nyx");
        OpenElsewhere();
        EXPECT_EQ(mScene->GetSrcObject<KNyxMesh>()->GetDeformerCount(), 0);
        EXPECT_FALSE(mScene->FindNodeByName("actor")->GetTarget());
        EXPECT_EQ(GetValues()["actor"], place);
        mScene->SetCurrentTake("walk");
        EXPECT_EQ(mScene->FindNodeByName("actor")->GetLocalTFromCurrentTake(KTime())[0], place);
        EXPECT_EQ(mScene->FindNodeByName("actor")->GetVisibility(), place == 2);
        SaveAs(mScene, "scene.nyx");
        // OpenElsewhere has destroyed the former library. The next round works on the one that the
        // scene loaded, which is reached through the reference of the instance.
        actor = KNyxCast<KNyxNode>(mScene->FindNodeByName("actor")->GetReferenceTo());
        ASSERT_TRUE(actor);
        cast = KNyxCast<KNyxLibrary>(actor->GetDocument());
    }
}

// Two lamps of the library have a picture on their light. One instance keeps that of the library
// and has to follow it to leaves.png, the other has its own stage.png and must stay with it.
TEST_P(Links, ShowTheGoboOfTheirOriginalOrTheirOwn)
{
    auto makePicture = [&](const std::string& name) {
        // Makes the folder props or own before the picture is written. When it is there already,
        // create_directory just returns false.
        std::filesystem::create_directory(std::filesystem::path(mFolder / name).parent_path());
        std::ofstream(mFolder / name) << name;
        return KString((mFolder / name).c_str());
    };
    auto* props = KNyxLibrary::Create(mManager, "props");
    for (const char* name : {"street", "stage"}) {
        KNyxNode* lamp = KNyxNode::Create(props, name);
        lamp->SetNodeAttribute(KNyxLight::Create(props, name));
        lamp->GetLight()->FileName.Set(makePicture(std::string("props/") + name + ".png"));
    }
    SaveAs(props, "props.nyx");
    for (int i = 0; i < 2; ++i)
        mScene->GetRootNode()->AddChild(
            KNyxCast<KNyxNode>(props->CloneAsset(props->GetSrcObject<KNyxNode>(i), mScene)));
    mScene->GetRootNode()->GetChild(1)->GetLight()->FileName.Set(makePicture("own/stage.png"));
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere([&] { props = OpenLibrary("props"); });
    // This is the light of the first lamp, which the instance at index 0 follows. The library is
    // saved, the scene is not.
    props->GetSrcObject<KNyxLight>()->FileName.Set(makePicture("props/leaves.png"));
    SaveAs(props, "props.nyx");
    OpenElsewhere();
    EXPECT_EQ(mNotices, "");
    for (const auto& [index, picture] : {std::pair(0, "props/leaves.png"), {1, "own/stage.png"}})
        EXPECT_EQ(mScene->GetRootNode()->GetChild(index)->GetLight()->FileName.Get(),
                  (mFolder / picture).c_str());

    props = OpenLibrary("props");
    KNyxLight* light = props->GetSrcObject<KNyxLight>();
    // The video hangs on the node of the light. Without it, the name on the light itself has to be
    // enough for the instance to find its picture.
    light->GetNode()->GetSrcObject<KNyxVideo>()->Destroy(); // as in a library that is built anew
    SaveAs(props, "props.nyx");
    OpenElsewhere();
    EXPECT_EQ(mNotices, "");
    EXPECT_EQ(mScene->GetSrcObject<KNyxLight>()->FileName.Get(), (mFolder / "props/leaves.png").c_str());
}

// The library is changed after its save and then written as a package, not to woods.nyx again. The
// names now mean other materials than in that file, and the links must not follow them there.
TEST_P(Links, LeadToNothingElseWhereALibraryIsNotSavedAgain)
{
    auto* woods = KNyxLibrary::Create(mManager, "woods");
    for (const char* name : {"oak", "ash"}) {
        AddMaterial(woods, name, 80);
        AddMaterial(woods, name, 5);
    }
    SaveAs(woods, "woods.nyx");
    // Of oak 80, oak 5, ash 80 and ash 5, the first is destroyed and the third renamed. Indices 0
    // and 2 are then the oak and the ash with 5, while in woods.nyx the first of either name has
    // 80.
    woods->GetShadingObject(2)->SetName("former ash");
    woods->GetShadingObject(0)->Destroy();
    EXPECT_TRUE(
        KNyxAssetWriter(*mManager).WritePackagedReferenceLibrary(*woods, (mFolder / "woods.nyz").c_str()));
    for (int i : {0, 2})
        AddInstance(woods->GetShadingObject(i), woods->GetShadingObject(i)->GetName());
    const std::map<std::string, double> values = GetValues();
    EXPECT_EQ(values, (std::map<std::string, double>{{"ash", 5}, {"oak", 5}}));
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
}

// Woods has the library rare inside. A material from an earlier woods file comes in as well, and
// its origin is a library of the same name. Reading woods again must not bring in a second rare
// beside the first.
TEST_P(Links, BringALibraryInsideOnceThatHasThingsOfAFormerVersion)
{
    auto* woods = KNyxLibrary::Create(mManager, "woods");
    auto* rare = KNyxLibrary::Create(woods, "rare");
    KNyxObject* teak = AddMaterial(rare, "teak", 5);
    SaveAs(woods, "former woods.nyx");
    SaveAs(rare, "rare.nyx");
    teak->Clone(woods, KNyxObject::eCloneInstance);
    SaveAs(woods, "woods.nyx");
    // After this mScene belongs to a manager that is gone, so the rest of the test works with
    // libraries only.
    auto closeAll = [&] {
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
    };
    closeAll();
    const KNyxLibrary* former = OpenLibrary("former woods");
    woods = OpenLibrary("woods");
    // The original lies in the rare of the former file, its instance in the rare of the present
    // one.
    former->GetSubLibrary(0)->GetMember(0)->Clone(woods->GetSubLibrary(0), KNyxObject::eCloneInstance);
    SaveAs(woods, "woods.nyx");
    closeAll();
    EXPECT_EQ(OpenLibrary("woods")->GetSubLibraryCount(), 1);
}

// Rare has its own file and also lies inside woods, and the scene has a link into it. After the
// move the paths no longer agree with the places, and the same rare must not be taken for another
// one and loaded a second time.
TEST_P(Links, BringALibraryInsideOnceWhenTheProjectMoves)
{
    std::filesystem::create_directory(mFolder / "old");
    auto* woods = KNyxLibrary::Create(mManager, "woods");
    auto* rare = KNyxLibrary::Create(woods, "rare");
    AddInstance(AddMaterial(rare, "teak", 5), "teak");
    SaveAs(rare, "old/rare.nyx");
    SaveAs(woods, "old/woods.nyx");
    SaveAs(mScene, "old/scene.nyx");
    for (const char* file : {"rare.nyx", "woods.nyx", "scene.nyx"})
        std::filesystem::rename(mFolder / (std::string("old/") + file), mFolder / file);
    const KNyxLibrary* opened = nullptr;
    OpenElsewhere([&] { opened = OpenLibrary("woods"); });
    EXPECT_EQ(GetValues()["teak"], 5);
    EXPECT_EQ(opened->GetSubLibraryCount(), 1);
}

// Oak is removed and added again, so the scene is saved with the instances first and their
// original last. One of them, handle, is an instance of an instance.
TEST_P(Links, LeadToAnOriginalThatStandsBehindThem)
{
    KNyxSurfacePhong* oak = AddMaterial(mScene, "oak", 5);
    for (const char* name : {"door", "floor", "stairs"})
        AddInstance(oak, name);
    AddInstance(mScene->GetMaterial("door"), "handle");
    const std::map<std::string, double> values = GetValues();
    mScene->RemoveMaterial(oak);
    mScene->AddMaterial(oak);
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
    // The order in memory was door, floor, stairs, handle, oak. After reading, oak comes before
    // those that depend on it, and the others keep their order.
    for (int i = 0; const char* name : {"oak", "door", "floor", "stairs", "handle"})
        EXPECT_STREQ(mScene->GetMaterial(i++)->GetName(), name);
}

// Nodes and materials change places between the scene, a house and a shop. The file of the house
// is deleted before reading, so nothing in the scene may still need it, while the link to the shop
// has to last.
TEST_P(Links, EndWhereAMovePartsInstanceAndOriginal)
{
    KNyxScene* house = KNyxScene::Create(mManager, "house");
    auto addDoor = [&](KNyxScene* scene, const char* name, KNyxSurfaceMaterial* material) {
        KNyxNode* door = KNyxNode::Create(scene->GetRootNode(), name);
        door->AddMaterial(material);
        return door;
    };
    auto addInstance = [&](KNyxScene* scene, const char* name, KNyxObject* original) {
        auto* material = KNyxCast<KNyxSurfaceMaterial>(original->Clone(scene, KNyxObject::eCloneInstance));
        material->SetName(name);
        return addDoor(scene, (KString("door in ") + name).Buffer(), material);
    };
    KNyxSurfacePhong* ours = AddMaterial(mScene, "ours", 3);
    addInstance(mScene, "stays", ours);
    // Both doors are made in the house, with an instance of its own oak and one of the oak in its
    // library. They then go to the scene, and their originals stay behind.
    KNyxNode* moving[] = {
        addInstance(house, "of the scene", AddMaterial(house, "oak", 1)),
        addInstance(house, "of a library", AddMaterial(KNyxLibrary::Create(house, "woods"), "oak", 2))};
    for (KNyxNode* door : moving)
        mScene->GetRootNode()->AddChild(door);
    KNyxNode* lamp = KNyxNode::Create(house->GetRootNode(), "lamp");
    lamp->LclTranslation.Set({5, 0, 0});
    KNyxNode* copy = lamp->TypedClone(house, KNyxObject::eCloneInstance);
    copy->SetName("taken out before");
    house->RemoveNode(copy);
    mScene->GetRootNode()->AddChild(copy);
    // The door leaves for the house with ours as its material, so the instance called stays
    // remains in the scene without its original.
    house->GetRootNode()->AddChild(addDoor(mScene, "moves", ours));
    auto* shop = KNyxLibrary::Create(mManager, "shop");
    KNyxSurfacePhong* sold = AddMaterial(mScene, "sold", 4);
    addInstance(mScene, "bought", sold);
    // Moves the original itself to a library, so bought becomes an instance of something in
    // another document.
    sold->SetDocument(shop);
    const std::map<std::string, double> values = GetValues();
    // Five nodes, four doors and the lamp that was taken out before, and four materials: stays, of
    // the scene, of a library and bought. Ours is with the house now and sold is with the shop.
    EXPECT_EQ(values.size(), 9u);
    SaveAs(shop, "shop.nyx");
    SaveAs(house, "house.nyx");
    SaveAs(mScene, "scene.nyx");
    // A link that still led to the house would now give a notice or lose its value, and both are
    // checked.
    std::filesystem::remove(mFolder / "house.nyx");
    OpenElsewhere();
    EXPECT_EQ(GetValues(), values);
    EXPECT_EQ(mNotices, "");
    EXPECT_TRUE(mScene->GetMaterial("bought")->GetReferenceTo());
}

// The library needs a password that the reader does not have at first. The scene has to open all
// the same and, after another save, still lead to the gold once the password is given.
TEST_P(Links, SurviveALibraryWithAnotherPassword)
{
    if (IsText())
        return; // has none
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "secret");
    auto* safe = KNyxLibrary::Create(mManager, "safe");
    AddInstance(AddMaterial(safe, "gold", 9), "ring");
    SaveAs(safe, "safe.nyx");
    // Switched off again before the scene is saved, so that only the library is locked.
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", false);
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere();
    EXPECT_NE(mLog.find("password"), mLog.npos) << mLog;
    mIsCollapsed = true; // which brings no more into the file than there is
    SaveAs(mScene, "scene.nyx");
    // What stands for the original ends with its last instance.
    const KNyxWeakPointer<KNyxObject> original = mScene->GetMaterial("ring")->GetReferenceTo();
    AddInstance(mScene->GetMaterial("ring"), "heir");
    mScene->GetMaterial("ring")->Destroy();
    ASSERT_TRUE(original);
    EXPECT_EQ(mScene->GetMaterial("heir")->GetReferenceTo(), original);
    mScene->GetMaterial("heir")->Destroy();
    EXPECT_FALSE(original);
    // The password is set before the import, and the link that went through both saves then leads
    // to the 9 of the library.
    OpenElsewhere([] {
        KNyxIOSettings::IOSettingsRef().SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "secret");
    });
    EXPECT_EQ(GetValues()["ring"], 9) << mLog;
}

// The original is an asset of the host in a library without a file, and its content is unloaded
// when the scene is read. The link must lead to that very object and not put something else in its
// place.
TEST_P(Links, LeadToInstancesOfAssetsWhoseContentIsAway)
{
    // Stands before everything that uses it, since the library holds its address.
    TestPeripheral peripheral;
    peripheral.mRestores = false;
    KNyxObject* paint = nullptr;
    auto makeStore = [&] {
        // Each new manager has to learn the class again, so this is part of the lambda that both
        // sessions call.
        mManager->RegisterNyxClass<StoredPaint>("StoredPaint", KNyxSurfaceMaterial::ClassId, "Material",
                                                "Stored");
        auto* store = KNyxLibrary::Create(mManager, "store");
        store->SetPeripheral(&peripheral);
        paint = StoredPaint::Create(store, "paint");
    };
    makeStore();
    AddInstance(paint, "wall");
    SaveAs(mScene, "scene.nyx");
    OpenElsewhere([&] {
        makeStore();
        // One object is unloaded. From here on, the import has to find its way to a paint whose
        // values are not in memory.
        EXPECT_EQ(paint->ContentUnload(), 1);
    });
    const KNyxObject* wall = mScene->GetMaterial("wall");
    ASSERT_TRUE(wall);
    EXPECT_EQ(wall->GetReferenceTo(), paint);
    EXPECT_STREQ(paint->GetDocument()->GetName(), "store");
    OpenElsewhere(); // the peripheral ends before the manager
}
// Every test above runs four times, with two formats of version 6 and two of version 7. Where
// these differ in what they can hold, a test asks IsVersion6, IsText or mFormat.
INSTANTIATE_TEST_SUITE_P(Forms, Links,
                         testing::Values(kNyx6Formats[0], kNyx6Formats[1], kNyx7Formats[0], kNyx7Formats[1]));

} // namespace
