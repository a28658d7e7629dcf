/*
 * Imports documents, for the most part written as text by the tests themselves, and checks what
 * the reader makes of old, foreign, incomplete or damaged content. Write puts a header, the given
 * sections and a Definitions block into a file in a temporary folder, Import reads it and keeps
 * the importer's message, and Read does both and expects success. SaveAndReadAnew exports the
 * scene over that file and reads it with a new manager, so several tests run the same checks
 * before and after it. Pointers obtained before that call are dead afterwards and have to be
 * looked up again.
 */
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/constraints/constraint_channel.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

using namespace nyxsdk_cm_infra;

/// Files as other and older writers make them.
class DocumentReader : public testing::Test
{
protected:
    // The scene and the importer were created with the manager and go with it. This body runs
    // before the members are destroyed, so mFolder is still there.
    ~DocumentReader() override { mManager->Destroy(); }

    /// The types are those of the definitions, unless the sections have their own.
    void Write(const std::string& types, const std::string& sections)
    {
        // Opening truncates what an earlier call left, and the end of the scope closes the file
        // before it is imported.
        std::ofstream file(mPath);
        file << "; NYX 7.0.0 project file\nNYXHeaderExtension: {\nNYXHeaderVersion: 1003\nNYXVersion: "
                "7000\n}\n"
             << sections << "\nDefinitions: {\n";
        // Splits at white space: "Model Constraint" gives two ObjectType lines, an empty text an
        // empty block. The block follows the sections, so Definitions that a test brings along
        // come first.
        std::istringstream names(types);
        for (std::string name; names >> name;)
            file << "ObjectType: \"" << name << "\"\n";
        file << "}\n";
    }

    bool Import(KNyxDocument* document)
    {
        // Initialised for each import, so one fixture can read several files in turn. The message
        // is fetched after failures too, as the test on damage compares it.
        mImporter->Initialize(mPath.c_str());
        const bool isRead = mImporter->Import(document);
        mImporter->GetMessage(mMessage);
        return isRead;
    }

    void Read(const std::string& types, const std::string& sections)
    {
        Write(types, sections);
        EXPECT_TRUE(Import(mScene)) << mMessage;
    }

    void Save()
    {
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(3);
        // Writes over the file that was read, as both use mPath. A failed ASSERT leaves just this
        // function, not the test that called it.
        ASSERT_TRUE(exporter->Initialize(mPath.c_str()) && exporter->Export(mScene));
        exporter->Destroy();
    }

    /// As the next program would read it, which knows nothing of this one's classes.
    void SaveAndReadAnew()
    {
        // The file has to be written while the old scene still exists. The manager then goes with
        // its objects, and the new one must be there before the scene and the importer that are
        // created with it.
        Save();
        mManager->Destroy();
        mManager = KNyxSdkManager::Create();
        mScene = KNyxScene::Create(mManager, "");
        mImporter = KNyxImporter::Create(mManager, "");
        ASSERT_TRUE(Import(mScene)) << mMessage;
    }

    template <class T = KNyxObject>
    T* Find(const char* name) const
    {
        // Gives null both when no object has the name and when the one found is of another class,
        // so one check covers existence and type. Names go without their type prefix: "bare", not
        // "Model::bare".
        return KNyxCast<T>(mScene->FindSrcObject(name));
    }

    static std::string ContentOf(const std::string& path)
    {
        // Binary mode keeps the offsets that the test on damage relies on. A file that cannot be
        // opened gives an empty text.
        std::ostringstream content;
        content << std::ifstream(path, std::ios::binary).rdbuf();
        return content.str();
    }

    // The order of these members matters, as they are initialised from top to bottom: the path
    // needs the folder, the scene and the importer need the manager.
    KTemporaryFolder mFolder;
    std::string mPath = mFolder / "scene.nyx";
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "");
    KNyxImporter* mImporter = KNyxImporter::Create(mManager, "");
    KString mMessage;
};

TEST_F(DocumentReader, ReadsWhatIsDefinedOnceAndPassesOverTheRest)
{
    // Of the two templates for Model the first counts: it gives "bare" a scaling of 2, while
    // "a::b" has its own 3. Model 3 lacks a block, the second material repeats the id 5 and the
    // pose has an unknown subtype, so these are left out.
    Read("", R"(
Definitions: {
    ObjectType: "LayeredTexture"
    ObjectType: "Texture"
    ObjectType: "Material"
    ObjectType: "Pose"
    ObjectType: "Model" {
        PropertyTemplate: "KNyxNode" { Properties70: {
            P: "Lcl Scaling", "Lcl Scaling", "", "A",2,2,2
            P: "Studio", "KString", "", "", "north"
        } }
    }
    ObjectType: "Model" { PropertyTemplate: "KNyxTexture" { Properties70: { P: "Late", "int", "", "",1 } } }
}
References: { Reference: "self", "Internal" { Object: 7, "Texture::layers" } }
Objects: {
    Model: 1, "Model::a::b", "" { Properties70: { P: "Lcl Scaling", "Lcl Scaling", "", "A",3,3,3 } }
    Model: 2, "bare", "" { }
    Model: 3, "Model::no block", ""
    Material: 5, "Material::first", "lambert" { }
    Material: 5, "Material::second", "lambert" { }
    Pose: 6, "Pose::odd", "OddPose" { }
    Texture: 7, "Texture::layers", "" { }
    LayeredTexture: 7, "LayeredTexture::layers", "", "ReferenceTo", "self" { }
})");
    ASSERT_TRUE(Find<KNyxNode>("a::b") && Find<KNyxNode>("bare"));
    EXPECT_EQ(Find<KNyxNode>("a::b")->LclScaling.Get()[0], 3);
    EXPECT_EQ(Find<KNyxNode>("bare")->LclScaling.Get()[0], 2);
    EXPECT_STREQ(Find("bare")->FindProperty("Studio").Get<KString>(), "north");
    EXPECT_TRUE(Find("first"));
    for (const char* name : {"no block", "second", "odd"})
        EXPECT_FALSE(Find(name)) << name;
    // A plain and a layered texture share the id 7, and the reference "self" leads back to it. One
    // object may result, the layered one.
    EXPECT_TRUE(Find<KNyxLayeredTexture>("layers"));
    EXPECT_EQ(mScene->GetTextureCount(), 1);
}

TEST_F(DocumentReader, ReadsObjectsWhoseTypesAreNotDefined)
{
    // A merge has kept the side of "Definitions" that had no materials yet; a small exporter writes none.
    for (const char* types : {"Model", ""}) {
        Read(types, R"(
Objects: {
    Gadget: 1, "gadget", "Odd" { }
    Material: 2, "Material::red", "" { }
    Model: 3, "Model::wall", "" { }
}
Connections: { C: "OO",2,3 })");
        ASSERT_TRUE(Find<KNyxNode>("wall")) << types;
        // The count shows that record 2 became an object although no definition lists it;
        // otherwise the connection would have no source.
        EXPECT_EQ(Find<KNyxNode>("wall")->GetMaterialCount(), 1) << types;
        EXPECT_TRUE(Find("gadget")) << types;
    }
}

TEST_F(DocumentReader, ReadsPropertiesOfOtherWriters)
{
    // Two numbers for a translation leave the third at 0, and empty flags take the animatable flag
    // away. A Compound without values leaves the scaling at 1. "plain" is made because its first
    // type is known, "odd" is not. In the lines with U, limits may follow the value: "count" is 5
    // between -1000 and 1000, "free" has none. "cut" claims two billion bytes but brings no block,
    // so it stays empty.
    Read("Model", R"(
Objects: { Model: 1, "Model::node", "" {
    Properties70: {
        P: "Lcl Translation", "Lcl Translation", "", "",1,2
        P: "Lcl Scaling", "Compound", "", "A"
        P: "nowhere|child", "int", "", "",1
        P: "odd", "Odd", "Odder", "",1
        P: "plain", "double", "Odd", "",4
        P: "count", "int", "", "U",5,-1e+3,1e+3
        P: "share", "float", "", "AU",0.5,0,2
        P: "free", "double", "", "U",7
        P: "choice", "enum", "", "U",3,"a~~a~b"
        P: "mode", "enum", "", "",2
        P: "picture", "BaseURI", "", "", "2nd.tif"
        P: "cut", "Blob", "", "",2000000000
        BinaryData: "AAAA"
    }
    ObjectFlags: 4
} })");
    const KNyxNode* node = Find<KNyxNode>("node");
    ASSERT_TRUE(node);
    auto get = [&](const char* name) { return node->FindPropertyHierarchical(name); };
    EXPECT_EQ(node->LclTranslation.Get(), nyxVectorTemplate3<double>(1, 2, 0));
    EXPECT_FALSE(node->LclTranslation.GetFlag(eFlagAnimatable));
    EXPECT_EQ(node->LclScaling.Get()[0], 1);
    // Looked up by its whole text, since there is no parent "nowhere" through which a search by
    // levels could reach it.
    EXPECT_EQ(node->FindProperty("nowhere|child").Get<int>(), 1);
    EXPECT_FALSE(get("odd").IsValid());
    EXPECT_EQ(get("plain").Get<double>(), 4);
    EXPECT_EQ(get("count").GetMinLimit(), -1000);
    EXPECT_EQ(get("share").GetMaxLimit(), 2);
    EXPECT_FALSE(get("free").HasMinLimit());
    // The list splits into "a", an empty entry, "a" and "b", so the stored 3 means "b". The lookup
    // uses the value after reading, which leaves the reader free to number the entries otherwise.
    EXPECT_STREQ(get("choice").GetEnumValue(get("choice").Get<int>()), "b");
    EXPECT_EQ(get("mode").Get<int>(), 2);
    EXPECT_TRUE(get("picture").Get<nyxURI>().ConvertToFileName().View().ends_with("2nd.tif"));
    EXPECT_EQ(get("cut").Get<nyxBlob>().Size(), 0);
    EXPECT_EQ(node->GetObjectFlags(), 4u | KNyxObject::eContentLoaded);
}

TEST_F(DocumentReader, ConnectsWhatItKnowsAndClosesNoCircle)
{
    // Object 0 is the root node. The "OD" line puts 2 under 1, so the next one, 1 under 2, would
    // close a circle and is dropped, as are the root under 2 and objects under themselves. The
    // doubled first line, "oo", the unknown id 99 and the missing property "none" must add
    // nothing.
    Read("Model AnimationCurveNode", R"(
Objects: {
    Model: 1, "Model::a", "" { Properties70: { P: "link", "object", "", "" } }
    Model: 2, "Model::b", "" { }
    Model: 3, "Model::c", "" { }
    AnimationCurveNode: 4, "AnimCurveNode::T", "" { }
}
Connections: {
    C: "OO",1,0
    C: "OO",1,0
    C: "OD",2,1
    C: "OO",1,2
    C: "OO",0,2
    C: "OO",3,3
    C: "oo",3,0
    C: "OO",3,99
    C: "OO",4,4
    C: "OP",4,1,"Lcl Translation"
    C: "OP",3,1,"none"
    C: "PO",99,"link",1
    C: "PO",1,"link",3
    C: "PP",1,"Visibility",2,"Visibility"
    C: "EP",1,"link"
})");
    KNyxNode *a = Find<KNyxNode>("a"), *b = Find<KNyxNode>("b"), *c = Find<KNyxNode>("c");
    ASSERT_TRUE(a && b && c);
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(true), 2);
    EXPECT_EQ(b->GetParent(), a);
    EXPECT_FALSE(c->GetParent() || mScene->GetRootNode()->GetParent() || a->FindProperty("none").IsValid());
    EXPECT_EQ(a->LclTranslation.GetSrcObject(), Find("T"));
    EXPECT_EQ(c->GetSrcProperty(), a->FindProperty("link"));
    EXPECT_EQ(b->FindProperty("Visibility").GetSrcProperty(), a->FindProperty("Visibility"));
    // The "EP" line names just a destination; its source is the scene itself.
    EXPECT_EQ(a->FindProperty("link").GetSrcObject(), mScene);
    // Saving and reading have to finish with these connections as well. The pointers a, b and c
    // must not be used after this.
    SaveAndReadAnew();
}

TEST_F(DocumentReader, KeepsObjectsThatNobodyKnowsThroughTheNextSave)
{
    // The blob comes in two pieces with padding in the middle, so each has to be decoded by itself
    // before they are joined to "abcd". Gadget 5 is empty but refers through "r" to gadget 4,
    // which gives it the size 3. The last four records have known types with unknown subtypes.
    Read("Model Object Gadget Geometry NodeAttribute Deformer Constraint", R"(
References: { Reference: "r", "Internal" { Object: 4, "gadget"
    DocumentPath: "" } }
Objects: {
    Model: 1, "Model::node", "" { }
    Object: 2, "HLVRAssetReferencesVersion3.0", "" { Properties70: {
        P: "HLVRAssetReferencesBlobVersion3.0", "Blob", "", "",4 { BinaryData: "YWI=", "Y2Rl" }
    } }
    Object: 3, "ProxyObject_oak", "" { Properties70: { P: "HLVRAssetReferenceID", "KString", "", "", "oak" } }
    Gadget: 4, "gadget", "Odd" { Properties70: {
        P: "group", "Compound", "", ""
        P: "group|zero", "int", "", "",0
        P: "size", "int", "", "",3
    } }
    Gadget: 5, "instance", "Odd", "ReferenceTo", "r" { }
    Geometry: 6, "Geometry::hair", "Hair" { }
    NodeAttribute: 7, "NodeAttribute::fire", "Fire" { }
    Deformer: 8, "Deformer::bend", "Bend" { }
    Constraint: 9, "Constraint::spring", "Spring" { }
}
Connections: { C: "OO",3,1 })");
    // The first round checks the import, the second what the save has kept. Objects are looked up
    // inside the loop because the save in between destroys them.
    for (bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        if (isSaved)
            SaveAndReadAnew();
        const std::pair<const char*, const char*> classes[] = {
            {"HLVRAssetReferencesVersion3.0", "KNyxObject"},
            {"ProxyObject_oak", "KNyxObject"},
            {"gadget", "Gadget_Odd"},
            {"instance", "Gadget_Odd"},
            {"hair", "Geometry_Hair"},
            {"fire", "NodeAttribute_Fire"},
            {"bend", "Deformer_Bend"},
            {"spring", "Constraint_Spring"}};
        for (auto [name, className] : classes) {
            ASSERT_TRUE(Find(name)) << name;
            EXPECT_STREQ(Find(name)->GetRuntimeClassId().GetName(), className);
        }
        const KNyxProperty library =
            Find("HLVRAssetReferencesVersion3.0")->FindProperty("HLVRAssetReferencesBlobVersion3.0");
        EXPECT_TRUE(library.Get<nyxBlob>() == nyxBlob("abcd", 4));
        EXPECT_STREQ(Find("ProxyObject_oak")->FindProperty("HLVRAssetReferenceID").Get<KString>(), "oak");
        EXPECT_EQ(Find("node")->GetSrcObject(), Find("ProxyObject_oak"));
        EXPECT_EQ(Find("instance")->GetReferenceTo(), Find("gadget"));
        EXPECT_EQ(Find("instance")->FindProperty("size").Get<int>(), 3);
        // A value of 0 is no reason to leave the property out of the file: it must still exist in
        // the second round.
        EXPECT_TRUE(Find("gadget")->FindPropertyHierarchical("group|zero").IsValid());
    }
}

TEST_F(DocumentReader, TellsUnknownClassesOfSeveralFilesApart)
{
    // Both make the same text of their types and subtypes.
    const std::pair<std::string, std::string> classes[] = {{"NodeAttribute", "My_Shape"},
                                                           {"NodeAttribute_My", "Shape"}};
    // The second round meets the classes that the first one made, as the manager stays the same. A
    // type and subtype must then lead back to their own class, not to the one whose joined text is
    // equal.
    for (int i = 0; i < 2; ++i) {
        for (const auto& [type, subtype] : classes) {
            Read(type, "Objects: { " + type + ": 1, \"odd\", \"" + subtype + "\" { } }");
            const kNyxClassId classId = Find("odd")->GetRuntimeClassId();
            EXPECT_EQ(classId.GetNyxFileTypeName(false), type);
            EXPECT_EQ(classId.GetNyxFileSubTypeName(), subtype);
            EXPECT_EQ(classId.Is(KNyxNodeAttribute::ClassId), type == "NodeAttribute");
        }
    }
}

TEST_F(DocumentReader, FindsOriginalsInOtherDocumentsAndNamesThoseThatAreMissing)
{
    struct KLoader : knyxevents::KNyxListener
    {
        void Load(const KNyxEventReferencedDocument* event)
        {
            const KNyxExternalDocumentInfo& info = event->mDocumentInfo;
            heard += info.mFilePathUrl + " " + info.mParentFullName + " " + info.mDocumentName;
            // Takes the place of reading "woods.nyx": it makes the documents along the path and
            // puts just "oak" there, so "elm" and the skin stay missing.
            KNyxDocument* inner = KNyxDocument::Create(KNyxDocument::Create(manager, "shop"), "woods");
            KNyxProperty::Create(KNyxTexture::Create(inner, "oak"), "age", DTInteger).Set(80);
            // These settings are shared, and the handler clears the take name in the middle of the
            // import. The scene must still end up with "walk".
            KNyxIOSettings::IOSettingsRef().SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Current_Take_Name",
                                                          "");
        }
        KNyxSdkManager* manager = nullptr;
        KString heard;
    } loader;
    loader.manager = mManager;
    loader.Bind(*mScene, &KLoader::Load);
    // Registered before reading, because the chair, whose original is missing, is to become an
    // object of this class.
    mManager->RegisterRuntimeNyxClass<KNyxTexture>("HLVRTextureDefinition");
    // One path is written in two ways: "oak" nests Document records, "elm" lists the names in
    // DocumentPath. No reference leads to "unused", so its file is not asked for.
    Read("Texture AnimationStack AnimationCurveNode", R"(
References: {
    FilePathUrl: "woods.nyx" { DocumentPath: "shop", "woods" }
    FilePathUrl: "unused.nyx" { DocumentPath: "unused" }
    Reference: "oak", "External" { Object: "Texture::oak"
        Document: "shop" { Document: "woods" } }
    Reference: "elm", "External" { Object: "Texture::elm"
        DocumentPath: "shop", "woods" }
    Reference: "former skin", "External" { Object: "Deformer::skin"
        DocumentPath: "shop", "woods" }
}
Objects: {
    Texture: 1, "Texture::table", "", "ReferenceTo", "oak" { }
    Texture: 2, "Texture::chair", "", "ReferenceTo", "elm" { }
    Deformer: 4, "Deformer::skin", "Skin", "ReferenceTo", "former skin" { }
    AnimationStack: 3, "AnimStack::walk", "" { }
    AnimationCurveNode: 5, "AnimCurveNode::glow", "" { }
}
Connections: { C: "OP",5,2, "glow" }
Takes: { Current: "walk" })");
    EXPECT_STREQ(loader.heard, "woods.nyx shop woods");
    ASSERT_TRUE(Find("table") && Find("chair"));
    EXPECT_EQ(Find("table")->FindProperty("age").Get<int>(), 80);
    EXPECT_STREQ(Find("chair")->GetRuntimeClassId().GetName(), "HLVRTextureDefinition");
    // Elm and the skin are missing from the same document, so one line tells of both and names one
    // as an example.
    EXPECT_STREQ(mMessage, "Objects of the document \"shop::woods\" are missing, such as \"Texture::elm\"\n");
    const KNyxProperty glow = Find("chair")->FindProperty("glow"); // that only the missing one has
    EXPECT_TRUE(glow.GetSrcObject<KNyxAnimCurveNode>() && glow.GetPropertyDataType() == DTDouble);
    EXPECT_STREQ(mScene->GetCurrentTakeName(), "walk");
}

TEST_F(DocumentReader, GivesAnInnerSceneWhatBelongsToIt)
{
    // The first document is the scene being read, which takes the name "outer"; objects with
    // "Doc",2 belong to the second. The extra value "Later" in front of "Doc" has to be passed
    // over. Model 3 is the root of the inner scene, so the node count is 2, not 3.
    Read("GlobalSettings Model NodeAttribute", R"(
Documents: {
    Count: 2
    Document: 1, "outer", "Scene" { RootNode: 0 }
    Document: 2, "inner", "Scene" { RootNode: 3
        SceneInfo: { Type: "userdata"
            MetaData: { Title: "Inner" } } }
}
Objects: {
    GlobalSettings: 4, "", "", "Doc",2 { Properties70: { P: "UnitScaleFactor", "double", "Number", "",100 } }
    Model: 3, "Model::RootNode", "", "Doc",2 { }
    Model: 5, "Model::inner::switch", "", "Later", "Doc",2 { }
    NodeAttribute: 6, "NodeAttribute::", "CameraSwitcher", "Doc",2 { }
}
Connections: {
    C: "OO",2,1
    C: "OO",5,3
    C: "OO",6,5
})");
    EXPECT_STREQ(mScene->GetName(), "outer");
    auto* inner = Find<KNyxScene>("inner");
    ASSERT_TRUE(inner);
    EXPECT_STREQ(inner->GetDocumentInfo()->mTitle, "Inner");
    EXPECT_EQ(inner->GetGlobalSettings().GetSystemUnit(), KNyxSystemUnit::m);
    EXPECT_EQ(mScene->GetGlobalSettings().GetSystemUnit(), KNyxSystemUnit::cm);
    EXPECT_EQ(inner->GetNodeCount(), 2);
    ASSERT_EQ(inner->GetRootNode()->GetChildCount(), 1);
    // Both the type and the document are cut from "Model::inner::switch". In "Model::a::b" of an
    // earlier test "a" stays, as no document has that name.
    EXPECT_STREQ(inner->GetRootNode()->GetChild(0)->GetName(), "switch");
    EXPECT_FALSE(mScene->GetGlobalCameraSettings().GetCameraSwitcher());
}

TEST_F(DocumentReader, ReadsOlderSettings)
{
    // Count claims two billion planes and one follows, so the number must come from the records
    // found. ReferenceTimeIndex stands before the markers it points to and can take effect only
    // once they are read. The marker without a block is left out, so index 1 means "b".
    Read("Model", R"(
Objects: { Model: 1, "Model::set::eye", "" { } }
Version5: {
    FogOptions: { FogStart: 2000 }
    ShadowPlanes: {
        Count: 2000000000
        Plane: 1,2,3,0,1,0,1
        ShadowIntensity: 500
    }
    Settings: {
        TimeMode: 3
        ReferenceTimeIndex: 1
        TimeMarker: "TimeMarker::a" { }
        TimeMarker: "no block"
        TimeMarker: "b" { Loop: 1 }
    }
    RendererSetting: { DefaultCamera: "set::eye" }
})");
    KNyxGlobalLightSettings& light = mScene->GetGlobalLightSettings();
    EXPECT_EQ(light.GetFogStart(), 2000);
    // The file has no end. The start of 2000 lies beyond the one that fog has at first and takes
    // it along.
    EXPECT_EQ(light.GetFogEnd(), 2000);
    EXPECT_EQ(light.GetShadowPlaneCount(), 1);
    EXPECT_EQ(light.GetShadowIntensity(), 300);
    KNyxGlobalTimeSettings& times = mScene->GetGlobalTimeSettings();
    EXPECT_EQ(times.GetTimeMode(), KTime_GetTimeModeFromOldValue(3));
    ASSERT_EQ(times.GetTimeMarkerCount(), 2);
    EXPECT_STREQ(times.GetTimeMarker(0)->mName, "a");
    EXPECT_EQ(times.GetCurrentTimeMarker(), 1);
    EXPECT_STREQ(mScene->GetGlobalCameraSettings().GetDefaultCamera(), "set::eye");
}

// In the file 1 means "far", and 2 and 3 are the nameless cameras that the list leaves out; in the
// scene those are 1 and 2, and "far" is 3. The keys 1, 2, 3, 9 therefore become 3, 1, 2, 9, where
// 9 stays because no camera has it. "cuts" serves two curve nodes but must be renumbered once: a
// second pass would turn its first 3 into 2.
TEST_F(DocumentReader, SwitchesToTheSameCamerasAfterEverySave)
{
    // The scene has two cameras without a name, then "far"; the list has "far" first.
    Read("Model NodeAttribute AnimationCurveNode AnimationCurve", R"(
Switcher: {
    CameraId: 1
    CameraIndexName: "Model::far", "", ""
}
Objects: {
    NodeAttribute: 11, "NodeAttribute::", "Camera" { }
    NodeAttribute: 12, "NodeAttribute::", "Camera" { }
    NodeAttribute: 13, "NodeAttribute::far", "Camera" { }
    NodeAttribute: 14, "NodeAttribute::", "CameraSwitcher" { }
    Model: 1, "Model::a", "" { Properties70: { P: "DefaultAttributeIndex", "int", "", "",0 } }
    Model: 2, "Model::b", "" { Properties70: { P: "DefaultAttributeIndex", "int", "", "",0 } }
    Model: 3, "Model::c", "" { Properties70: { P: "DefaultAttributeIndex", "int", "", "",0 } }
    Model: 4, "Model::Camera Switcher", "" { Properties70: { P: "DefaultAttributeIndex", "int", "", "",0 } }
    Model: 5, "Model::Producer Top", "" { }
    AnimationCurveNode: 21, "AnimCurveNode::", "" { Properties70: { P: "Camera Index", "int", "", "",1 } }
    AnimationCurveNode: 22, "AnimCurveNode::", "" { Properties70: { P: "Camera Index", "int", "", "",1 } }
    AnimationCurve: 23, "AnimCurve::cuts", "" {
        Default: 1
        KeyVer: 4005
        KeyCount: 4
        Key: 0,1,L,1,2,L,2,3,L,3,9,L
    }
    AnimationCurve: 24, "AnimCurve::own", "" {
        Default: 1
        KeyVer: 4005
        KeyCount: 1
        Key: 0,1,L
    }
}
Connections: {
    C: "OO",1,0
    C: "OO",2,0
    C: "OO",3,0
    C: "OO",11,1
    C: "OO",12,2
    C: "OO",13,3
    C: "OO",14,4
    C: "OP",21,14,"Camera Index"
    C: "OP",22,14,"Camera Index"
    C: "OP",23,21,"Camera Index"
    C: "OP",23,22,"Camera Index"
    C: "OO",24,22
})");
    for (bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        if (isSaved)
            SaveAndReadAnew();
        const KNyxCameraSwitcher* switcher = mScene->GetGlobalCameraSettings().GetCameraSwitcher();
        auto* curve = Find<KNyxAnimCurveKFCurve>("cuts");
        ASSERT_TRUE(switcher && curve);
        // The default follows the same renumbering, from 1 to 3. Names are counted from 0, hence 2
        // for the third camera.
        EXPECT_EQ(switcher->GetDefaultCameraIndex(), 3);
        EXPECT_STREQ(switcher->GetCameraName(2), "far");
        std::vector<float> values;
        for (int i = 0; i < curve->KeyGetCount(); ++i)
            values.push_back(curve->KeyGetValue(i));
        EXPECT_EQ(values, (std::vector<float>{3, 1, 2, 9}));
        // This curve is connected to its node as an object instead of through a property, and its
        // 1 has to become 3 all the same.
        EXPECT_EQ(Find<KNyxAnimCurveKFCurve>("own")->KeyGetValue(0), 3);
        EXPECT_FALSE(Find("Producer Top"));
    }
}

TEST_F(DocumentReader, SourcesOfOneNameShareTheWeightThatAnOlderFileHas)
{
    Read("Model Constraint", R"(
Objects: {
    Model: 1, "Model::Arm", "Null" { }
    Model: 2, "Model::Arm", "Null" { }
    Constraint: 3, "Constraint::follow", "Position From Positions" {
        Properties70: { P: "Arm.Weight", "Number", "", "A",30 }
    }
}
Connections: {
    C: "OP",1,3,"Source"
    C: "OP",2,3,"Source"
})");
    // Both sources were called "Arm" when the one stored weight was read. After the renaming it
    // must belong to the sources themselves, and the save has to keep 30 for each.
    mScene->GetSrcObject<KNyxConstraintPosition>()->GetConstraintSource(1)->SetName("Leg");
    for (bool isSaved : {false, true}) {
        if (isSaved)
            SaveAndReadAnew();
        const auto* constraint = mScene->GetSrcObject<KNyxConstraintPosition>();
        ASSERT_EQ(constraint->GetConstraintSourceCount(), 2);
        for (int i : {0, 1})
            EXPECT_EQ(constraint->GetSourceWeight(constraint->GetConstraintSource(i)), 30) << isSaved << i;
    }
}

TEST_F(DocumentReader, ExtractsFilesIntoTheMediaFolderAndHarmsNoOther)
{
    // The media folder is named after the document. Both files are there before the import, so the
    // test can see whether it replaces or deletes them.
    const std::string media = mFolder / "scene.qmd";
    std::filesystem::create_directory(media);
    std::ofstream(media + "/cut.txt") << "whole";
    std::ofstream(media + "/own.txt") << "own";
    // "maps\new.txt" is complete in two pieces and lands in a subfolder. "cut.txt" claims 9 bytes,
    // but four base64 characters carry three at most, so it is refused and the older file stays.
    // "..\out.txt" would leave the media folder. Consumer 9 does not exist and is passed over.
    Read("Model", R"(
Objects: { Model: 1, "Model::node", "" { Properties70: { P: "files", "KString", "", "", "a|b|c" } } }
Embedding: {
    File: { Filename: "maps\new.txt"
        Content: 4 { BinaryData: "YWI="
            BinaryData: "Y2Rl" }
        Consumers: { Consumer: 1, "files",1
            Consumer: 9, "files",0 } }
    File: { Filename: "cut.txt"
        Content: 9 { BinaryData: "YWI=" } }
    File: { Filename: "..\out.txt"
        Content: 2 { BinaryData: "YWI=" }
        Consumers: { Consumer: 1, "files",2 } }
})");
    EXPECT_EQ(ContentOf(media + "/maps/new.txt"), "abcd");
    EXPECT_EQ(ContentOf(media + "/cut.txt"), "whole");
    EXPECT_EQ(ContentOf(media + "/own.txt"), "own");
    EXPECT_FALSE(std::filesystem::exists(mFolder / "out.txt"));
    // Entries count from 0, so "b" gives way to the new file. Entry 2 stays "c", as its file was
    // not extracted.
    EXPECT_STREQ(Find("node")->FindProperty("files").Get<KString>(), "a|maps\\new.txt|c");
    EXPECT_GE(mMessage.Find("\"cut.txt\" was not extracted"), 0) << mMessage;
    EXPECT_GE(mScene->GetDocumentInfo()->DocumentEmbeddedUrl.Get().ConvertToFileName().Find("scene.qmd"), 0);

    std::filesystem::remove_all(media);
    Read("", "");
    EXPECT_FALSE(std::filesystem::exists(media));
}

TEST_F(DocumentReader, PointsVeryManyEntriesOfAPropertyToTheirFiles)
{
    // Entry 0 stays "first", and entries 1 to 20,000 change from "old" to "new". The text has
    // 80,005 characters, so building it anew for each consumer would copy about 1.6 billion.
    std::string entries = "first", expected = entries, consumers;
    for (int i = 1; i <= 20'000; ++i) {
        entries += "|old";
        expected += "|new";
        consumers += "Consumer: 1, \"files\"," + std::to_string(i) + "\n";
    }
    // The last two consumers name the entries -1 and 99999, which the property lacks, and must
    // change nothing.
    Read("Model",
         R"(Objects: { Model: 1, "Model::node", "" { Properties70: { P: "files", "KString", "", "", ")" +
             entries +
             R"(" } } }
Embedding: { File: { Filename: "new"
    Consumers: { )" +
             consumers + R"( Consumer: 1, "files",-1
        Consumer: 1, "files",99999 } } })");
    EXPECT_TRUE(Find("node")->FindProperty("files").Get<KString>().View() == expected);
}

TEST_F(DocumentReader, TellsOfTakesInOtherFiles)
{
    std::ofstream(mFolder / "run.tak") << "Comments: \"from afar\"\nLocalTime: 0,0\n";
    Write("", R"(
Takes: {
    Current: "gone"
    Take: "bare"
    Take: "run" { FileName: "run.tak" }
    Take: "lost" { FileName: "lost.tak"
        Comments: "its own" }
})");
    // The takes are known after Initialize; nothing is imported here. As no take is called "gone",
    // the first one becomes current.
    ASSERT_TRUE(mImporter->Initialize(mPath.c_str()));
    ASSERT_EQ(mImporter->GetTakeCount(), 3);
    EXPECT_STREQ(mImporter->GetCurrentTakeName(), "bare");
    // This take has no comment of its own and gets it from the file beside the document. The next
    // one points to a file that does not exist and falls back on its own.
    EXPECT_STREQ(mImporter->GetTakeInfo(1)->mDescription, "from afar");
    EXPECT_STREQ(mImporter->GetTakeInfo(2)->mDescription, "its own");
}

TEST_F(DocumentReader, OpensScenesWithDocumentsOfUnknownTypes)
{
    // The type "Studio" is unknown, yet the document has to become an object that the connection
    // can put into the scene, where Find looks for it.
    Write("", R"(
Documents: {
    Count: 2
    Document: 1, "", "Scene" { }
    Document: 2, "shelf", "Studio" { }
}
Connections: { C: "OO",2,1 })");
    EXPECT_TRUE(Import(mScene));
    EXPECT_TRUE(Find("shelf"));
}

TEST_F(DocumentReader, FailsOnDamageAndSaysWhereItIs)
{
    // The first case has no document at all. In the second, document 1 has neither name nor type,
    // and the class of document 2 is not one of documents.
    for (const char* documents :
         {"Count: 0", "Count: 2\nDocument: 1 { }\nDocument: 2, \"\", \"KNyxNode\" { }"}) {
        Write("", std::string("Documents: {\n") + documents + "\n}");
        EXPECT_FALSE(Import(mScene)) << documents;
    }

    KNyxNode::Create(mScene, "wall")->LclScaling.Set(nyxVectorTemplate3<double>(2, 2, 2));
    KNyxNode::Create(mScene, "door");
    Save();
    const std::string whole = ContentOf(mPath);
    // The first record in the block gets an end far behind the file.
    auto damage = [&](const std::string& name, size_t from) {
        // Starts from the intact bytes, so that one damage is not added to the other. Neither
        // block has values, so the end of its first inner record follows the name directly, as a
        // little-endian number. With 0x7f as its fourth byte it is at least 0x7f000000, over two
        // billion.
        std::string bytes = whole;
        bytes[bytes.find(name, from) + name.size() + 3] = 0x7f;
        std::ofstream(mPath, std::ios::binary) << bytes;
        EXPECT_FALSE(Import(mScene)) << name;
    };
    damage("Objects", 0);
    EXPECT_STREQ(mMessage, "The record Objects is damaged\n");
    // The search starts at "wall" so that it finds the block of this node and not one that stands
    // earlier in the file.
    damage("Properties70", whole.find("wall"));
    EXPECT_STREQ(mMessage, "The record Properties70 of \"wall\" is damaged\n");
    EXPECT_TRUE(Find("wall") && Find("door"));
}

TEST_F(DocumentReader, GivesManyRecordsThatLackTheirValuesLittleMemory)
{
    std::string objects;
    for (int id = 1; id < 1000; id += 4) {
        auto add = [&](const char* type, int number, const char* rest) {
            objects += type + std::to_string(id + number) + rest + "\n}\n";
        };
        // 250 rounds make 1000 records, which claim far more than they bring. The maps alone would
        // take 250 times 100,000 pointers, 200 million bytes at eight each.
        add("Geometry: ", 0, R"(, "", "Patch" { Dimensions: 100,100)");
        add("Geometry: ", 1, R"(, "", "NurbsCurve" { Order: 65535, Points: 0,0,0,1)");
        add("GeometryWeightedMap: ", 2, R"(, "", "" { SourceCount: 50000, DestinationCount: 50000)");
        add("Thumbnail: ", 3, R"(, "", "" { Size: -1, Properties70: {
            P: "CustomWidth", "int", "Integer", "",500
            P: "CustomHeight", "int", "Integer", "",500 })");
    }
    Write("Geometry GeometryWeightedMap Thumbnail", "Objects: {\n" + objects + "}");
    Import(mScene);

    // The scene has members of its own beside the 1000 records, so the records keep their objects
    // even where memory for their values is refused.
    ASSERT_GT(mScene->GetMemberCount(), 1000);
    size_t size = 0;
    // Null behind the last member ends the loop. A curve is a geometry too, so both its points and
    // its knots are added.
    for (int i = 0; KNyxObject* member = mScene->GetMember(i); ++i) {
        if (auto* geometry = KNyxCast<KNyxGeometry>(member))
            size += size_t(geometry->GetControlPointsCount()) * sizeof(KNyxVector4);
        if (auto* curve = KNyxCast<KNyxNurbsCurve>(member))
            size += size_t(curve->GetKnotCount()) * sizeof(double);
        if (auto* map = KNyxCast<KNyxGeometryWeightedMap>(member); map && map->GetValues())
            size += 100'000 * sizeof(void*);
        if (auto* thumbnail = KNyxCast<KNyxThumbnail>(member))
            size += thumbnail->GetSizeInBytes();
    }
    // The lower bound shows that some records still get the memory they claim, the upper one that
    // the document as a whole is held to a limit.
    EXPECT_GT(size, 30'000'000u);
    EXPECT_LT(size, 40'000'000u);
}
