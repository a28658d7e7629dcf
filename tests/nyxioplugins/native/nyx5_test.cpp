#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"
#include "tests/nyxioplugins/native/whole_scene.h"

#include <fstream>
#include <sstream>

namespace
{

using KVector = nyxVectorTemplate3<double>;

class Nyx5 : public Nyx7Test
{
protected:
    void WriteOwnFile(int mode, const char* target = "")
    {
        KNyxWriterNyx writer(*mManager, nullptr, 0);
        writer.SetFileMode(mode);
        writer.SetFileExportVersion(target);
        const KNyxObjectPtr<KNyxStreamOptions> options(writer.GetWriteOptions());
        ASSERT_TRUE(writer.FileCreate(mPath.c_str()) && writer.Write(mScene, options.get()))
            << writer.GetLastErrorString();
    }

    KNyxScene* ThroughOwnFile(int mode = KNyxWriterNyx::eModeBinary)
    {
        WriteOwnFile(mode);
        KNyxScene* scene = Import();
        EXPECT_TRUE(mIsRead) << mError;
        return scene;
    }

    /// As a block in a file of the host.
    KNyxScene* ThroughBlock(bool isBinary, bool isMarked)
    {
        KNyx file;
        EXPECT_TRUE(file.ProjectCreate(mPath.c_str(), nullptr, isBinary, false));
        file.SetIsBeforeVersion6(isMarked);
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        file.FieldWriteObjectBegin("Block", "of the host");
        EXPECT_TRUE(exporter->Export(mScene, exporter->GetExportOptions(&file), &file))
            << exporter->GetLastErrorString();
        file.FieldWriteObjectEnd();
        file.ProjectClose();

        EXPECT_TRUE(file.ProjectOpen(mPath.c_str(), nullptr) && file.FieldReadBegin("Block") &&
                    file.FieldReadBlockBegin());
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        KNyxScene* scene = KNyxScene::Create(mManager, mScene->GetName());
        EXPECT_TRUE(importer->Import(scene, importer->GetImportOptions(&file), &file));
        EXPECT_EQ(file.IsBeforeVersion6(), isMarked);
        return scene;
    }

    KNyxScene* ReadText(const std::string& records, const char* version = "5.0.0")
    {
        std::ofstream(mPath) << "; NYX " << version << " project file\n" << records << "\n";
        KNyxScene* scene = Import();
        EXPECT_TRUE(mIsRead) << mError;
        return scene;
    }

    KNyxNode* AddNode(const char* name, KNyxNode* parent = nullptr, KNyxNodeAttribute* attribute = nullptr)
    {
        KNyxNode* node = KNyxNode::Create(mScene, name);
        node->SetNodeAttribute(attribute);
        (parent ? parent : mScene->GetRootNode())->AddChild(node);
        return node;
    }

    /// "a(b c) d"
    static std::string Tree(const KNyxNode* parent)
    {
        std::string text;
        for (int i = 0; const KNyxNode* child = parent->GetChild(i); ++i)
            text += (i ? " " : "") + std::string(child->GetName()) +
                    (child->GetChildCount() ? "(" + Tree(child) + ")" : "");
        return text;
    }
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Once, Nyx5, testing::Values(0));

TEST_P(Nyx5, KeepsNodesWhoseNamesAreTheSameOrNone)
{
    KNyxNode* twin = AddNode("twin", AddNode("z"));
    AddNode("Chair(2)", AddNode("", twin))->SetTarget(AddNode("twin", AddNode("Scene")));
    twin->LclTranslation.Set({0.1, 2, 3});
    KNyxProperty mass = KNyxProperty::Create(twin, "Mass", DTDouble, "In kg");
    mass.ModifyFlag(eFlagUserDefined, true);
    mass.Set(7.5);
    mass.SetMaxLimit(9);
    for (int mode : {0, 1, 2}) { // and what came back goes there again
        mScene = ThroughOwnFile(mode);
        EXPECT_EQ(Tree(mScene->GetRootNode()), "Scene(twin) z(twin((Chair(2))))");
        EXPECT_STREQ(mScene->FindNodeByName("Chair(2)")->GetTarget()->GetParent()->GetName(), "Scene");
        twin = mScene->FindNodeByName("z")->GetChild(0);
        EXPECT_EQ(twin->LclTranslation.Get(), KVector(0.1, 2, 3));
        mass = twin->FindProperty("Mass (Number)");
        EXPECT_EQ(mass.Get<double>(), 7.5);
        EXPECT_EQ(mass.GetMaxLimit(), 9);
        EXPECT_STREQ(mass.GetLabel(), "In kg");
    }
}

TEST_P(Nyx5, ReadsModelsAsOtherProgramsWroteThem)
{
    KNyxScene* scene = ReadText(R"text(
Model: "Model::c" {
    Type: "null"
    Children: "Model::a", "b", "", "d"
}
Model: "a" {
    Type: "LimbNode"
    Size: 0.25
    Children: "Model::c", "nobody"
    Hidden: "true"
    Channel: "Visibility" { Default: 1 }
    Channel: "T (old)" { Channel: "Y" { Default: 5 } }
    Limits: {
        TAuto: 0
        TEnable: 1
        SYDefault: 2
    }
    Pivots: { Package: { RotationPivot: 1,2,3 } }
    UserProperty: {
        Name: "tint"
        Type: "Color"
        Value: 1.5,-2,0.25
    }
}
Model: "b" {
    Type: "Camera"
    Version: 100
    AspectType: 2
    AspectW: 320.5
    AspectH: 200
    Aperture: 33
    LookAtModel: "Scene"
}
Model: "d" {
    Type: "Marker"
    Channel: "Color" { Channel: "Z" { Default: 0.5 } }
}
Model: "Scene" { Type: "Null" }
CHARACTER: { BASE: { LINK: "Hips" { MODEL: "Model::a" } } }
CHARACTER: {
    INPUTOUTPUTTYPE: 1
    CHARACTERINDEX: 0
}
Settings: {
    FrameRate: "fast"
    TimeMode: 2
})text");
    EXPECT_EQ(Tree(scene->GetRootNode()), "Scene a(c(b)) d");
    EXPECT_FALSE(scene->FindNodeByName("c")->GetNodeAttribute());
    KNyxNode* a = scene->FindNodeByName("a");
    EXPECT_EQ(a->GetSkeleton()->Size.Get(), 25);
    EXPECT_FALSE(a->GetVisibility());
    EXPECT_EQ(a->LclTranslation.Get(), KVector(0, 5, 0));
    EXPECT_TRUE(a->TranslationActive.Get() && a->TranslationMaxZ.Get() && !a->RotationActive.Get());
    EXPECT_EQ(a->ScalingMin.Get(), KVector(1, 2, 1));
    EXPECT_EQ(a->RotationPivot.Get(), KVector(1, 2, 3));
    EXPECT_EQ(a->FindProperty("tint (Color)").Get<KVector>(), KVector(1, 0, 0.25));
    const KNyxNode* b = scene->FindNodeByName("b");
    EXPECT_EQ(b->GetTarget(), scene->FindNodeByName("Scene"));
    EXPECT_EQ(b->GetCamera()->AspectWidth.Get(), 320);
    EXPECT_EQ(b->GetCamera()->FieldOfView.Get(), 33);
    EXPECT_EQ(b->GetCamera()->GetApertureFormat(), KNyxCamera::e35mmTVProjection);
    EXPECT_EQ(scene->FindNodeByName("d")->GetMarker()->Color.Get(), KVector(1, 0, 0.5));
    EXPECT_EQ(scene->GetCharacter(0)->EditCharacterLink(eCharacterHips)->mNode, a);
    EXPECT_STREQ(scene->GetCharacter(1)->GetName(), "Character1");
    EXPECT_EQ(scene->GetCharacter(1)->GetInputObject(), scene->GetCharacter(0));
    EXPECT_EQ(scene->GetGlobalTimeSettings().GetTimeMode(), KTime::ETimeMode(10));
}

TEST_P(Nyx5, ShowsTheSameCameraThoughTheirOrderChanges)
{
    for (const char* parent : {"z", "a"})
        AddNode("camera", AddNode(parent), KNyxCamera::Create(mScene, ""));
    mScene->GetGlobalCameraSettings().CreateProducerCameras();
    mScene->GetGlobalCameraSettings().GetCameraSwitcher()->SetDefaultCameraIndex(1);
    EXPECT_EQ(ThroughOwnFile()->GetGlobalCameraSettings().GetCameraSwitcher()->GetDefaultCameraIndex(), 2);
}

TEST_P(Nyx5, AppendsItsSummaryOnceAndUpdatesIt)
{
    KNyx file;
    KNyxFileHeaderInfo info;
    info.mFileVersion = 5800;
    ASSERT_TRUE(file.ProjectCreate(mPath.c_str(), nullptr, true, false, &info));
    for (const char* name : {"Model", "Model", "CHARACTER"}) {
        file.FieldWriteObjectBegin(name, "Model::x", "Null");
        file.FieldWriteObjectEnd();
    }
    file.FieldWriteObjectBegin("Takes", "");
    file.FieldWriteC("Take", "walk");
    file.ProjectClose();

    for (std::string title : {"", "first", "second"}) {
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        ASSERT_TRUE(importer->Initialize(mPath.c_str()));
        auto* options = dynamic_cast<KNyxStreamOptionsNyxReader*>(importer->GetImportOptions());
        EXPECT_EQ(
            KNyxIOSettings::IOSettingsRef().GetIntProp("Import|AdvOptGrp|FileFormat|Nyx|Model_Count", 0), 2);
        if (!title.empty()) {
            options->SetDocumentInfo(KNyxDocumentInfo::Create(mManager, ""));
            options->GetDocumentInfo()->mTitle = options->GetTakeInfo(0)->mDescription = title.c_str();
            EXPECT_TRUE(importer->UpdateImportOptions(options));
        }
        importer->Destroy();
        ASSERT_TRUE(file.ProjectOpen(mPath.c_str(), nullptr));
        EXPECT_EQ(file.ProjectGetExtensionSectionCount(), 1);
        file.ProjectClose();
        EXPECT_STREQ(Import()->GetSceneInfo()->mTitle, title.c_str());
    }
}

TEST_P(Nyx5, AsksForThePassword)
{
    AddNode("secret");
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "open");
    WriteOwnFile(KNyxWriterNyx::eModeBinary);
    EXPECT_EQ(Import()->GetRootNode()->GetChildCount(), 0);
    EXPECT_FALSE(mIsRead);
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "open");
    EXPECT_EQ(Import()->GetRootNode()->GetChildCount(), 1);
}

TEST_P(Nyx5, EndsWithPosesInPosesAndLongChains)
{
    KNyxCharacterPose* pose = mScene->GetCharacterPose(mScene->CreateCharacterPose("own"));
    mScene = KNyxCast<KNyxScene>(pose->GetRootNode()->GetDocument());
    mScene->ConnectSrcObject(pose);
    EXPECT_EQ(ThroughOwnFile()->GetCharacterPoseCount(), 0);
    mScene->DisconnectSrcObject(pose);

    std::string text;
    for (int i = 0; i < 5000; ++i)
        text += "SceneGenericPersistence: {\nPose: \"p\" {\nType: \"CharacterPose\"\nPoseScene: {\n";
    EXPECT_EQ(ReadText(text + std::string(15000, '}'))->GetCharacterPoseCount(), 1);

    constexpr int kLength = 20'000;
    std::ostringstream chain;
    for (int i = kLength; i > 0; --i)
        chain << "Model: \"" << i << "\" {\nType: \"\"\nChildren: \"" << i + 1 << "\"\n}\n";
    mScene = ReadText(chain.str());
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 1);
    EXPECT_EQ(mScene->GetRootNode()->GetChildCount(true), kLength);
}

TEST_P(Nyx5, GoesIntoAFileOfTheHostWithPivotsOrWithout)
{
    AddNode("arm")->SetRotationPivot(KNyxNode::eSourceSet, {1, 2, 3});
    for (bool isBinary : {true, false}) {
        for (bool isMarked : {true, false})
            EXPECT_EQ(ThroughBlock(isBinary, isMarked)->FindNodeByName("arm")->RotationPivot.Get()[1],
                      isMarked ? 0 : 2);
    }
}
