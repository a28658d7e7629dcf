#include "tests/nyxioplugins/native/whole_scene.h"

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxsdk.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <fstream>

namespace
{

using KLosses = std::vector<KKnownLoss>;

KLosses operator+(KLosses a, const KLosses& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// clang-format off
const KLosses kOfEachSave = {
    {"documents keep their members by kind, most kinds the last one first",  "^(Scene|Library|Document) \\w+ \\| order of sources"},
    {"what is used twice learns of its users in the order of the members",   "order of users"},
    {"the matrices of clusters are stored as seen from their links",         "matrices: .* ~> "},
};
const KLosses kOfFirstSave = {
    {"a document knows its file",                                            "^Scene whole \\| info \\| property (Src)?DocumentUrl"},
    {"takes come back as stacks",                                            "take \"jump\".*=> none"},
    {"what the scene needs of other documents comes back in copies of them", "^(Document (Externals|shop) .*|Scene whole \\| source <Document Externals>): none =>"},
};
const KLosses kOfText = {
    {"numbers have 15 digits",                                               " ~> "},
    {"there is no summary, which names the current take",                    "current take"},
};
// clang-format on

} // namespace

class WholeScene : public Nyx7Test
{
protected:
    WholeScene() { mScene = MakeWholeScene(*mManager, mFolder / "."); }

    /// What differs after a way through the file. What comes back is the scene from then on.
    std::string Send(const KLosses& losses)
    {
        const KDescription before = (KTakeStacks(*mScene), Describe(*mScene));
        mScene = ThereAndBack();
        return FindSurprises(before, Describe(*mScene), losses);
    }

    KLosses GetLossesOfFirstSave() const
    {
        return kOfEachSave + kOfFirstSave + (GetParam() == 4 ? kOfText : KLosses());
    }
};
INSTANTIATE_TEST_SUITE_P(Forms, WholeScene, testing::ValuesIn(kNyx7Formats));

TEST_P(WholeScene, ComesBackTheSameTwice)
{
    EXPECT_EQ(Send(GetLossesOfFirstSave()), "");
    EXPECT_EQ(Send(kOfEachSave), "");
}

TEST_P(WholeScene, IsWrittenWholeWhileItsContentIsStoredAway)
{
    // Files have these only after the writer has connected them to the node.
    KNyxNode* node = mScene->FindNodeByName("layered");
    node->DisconnectAllSrcObject(KNyxTexture::ClassId);
    KNyxLayerElementMaterial* materials = node->GetMesh()->GetLayer(0)->GetMaterials();
    materials->SetReferenceMode(KNyxLayerElement::eDirect);
    materials->GetIndexArray().Clear();
    TempFilePeripheral file;
    mScene->SetPeripheral(&file);
    ASSERT_EQ(node->GetMesh()->ContentUnload(), 1);

    node = ThereAndBack()->FindNodeByName("layered");
    EXPECT_EQ(node->GetSrcObjectCount<KNyxTexture>(), 1);
    EXPECT_EQ(node->GetMesh()->GetLayer(0)->GetMaterials()->GetIndexArray().GetCount(), 2);
}

TEST_P(WholeScene, StaysAsItIsWhenItIsWritten)
{
    const KDescription before = Describe(*mScene);
    Export(mScene);
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), {kOfFirstSave[0]}), "");
}

TEST_P(WholeScene, CarriesItsMediaFromFileToFile)
{
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true);
    auto readFile = [&](const KNyxProperty& url) {
        KString path;
        mManager->GetXRefManager().GetResolvedUrl(url, 0, path);
        path.ReplaceAll('\\', '/');
        std::string text;
        std::getline(std::ifstream(path.Buffer()), text);
        return text;
    };
    for (const char* name : {"first", "second"}) {
        SCOPED_TRACE(name);
        // Nothing but the file is handed on.
        std::filesystem::create_directory(mFolder / name);
        mPath = mFolder / name + "/scene.nyx";
        Export(mScene);
        for (const auto& entry : std::filesystem::directory_iterator(mFolder / ".")) {
            if (entry.path().filename() != name)
                std::filesystem::remove_all(entry);
        }
        mScene = Import();
        ASSERT_TRUE(mIsRead) << mError;
        const auto* wood = mScene->GetTexture("wood");
        EXPECT_EQ(readFile(wood->GetSrcObject<KNyxVideo>()->Path), "the bytes of wood.png");
        EXPECT_EQ(readFile(mScene->GetMaterial("custom")->FindProperty("ramp")), "the bytes of ramp.txt");
        // In text files videos hold no pictures of their own.
        EXPECT_TRUE(GetParam() == 4 || FileExist(wood->GetFileName())) << wood->GetFileName();
    }
}

TEST_P(WholeScene, LosesOnlyWhatFilesHaveNoPlaceFor)
{
    KNyxNode* node = mScene->FindNodeByName("walker");
    KNyxProperty size = KNyxProperty::Create(node, "size", DTDouble, "Size");
    size.SetLimits(1, 2);
    size.ModifyFlag(eFlagUIHidden, true);
    KNyxProperty::Create(node, "kind", DTEnum).AddEnumValue("tall");
    KNyxProperty::Create(node, "reach", DTDistance).Set(nyxDistance(0.1, "m"));
    node->LclScaling.GetCurve<KNyxAnimCurveKFCurve>(mScene->GetSrcObject<KNyxAnimLayer>(), "X", true);
    mScene->GetRootNode()->LclTranslation.Set({1, 2, 3});
    KNyxMesh* mesh = mScene->FindNodeByName("face")->GetMesh();
    mesh->SetMeshSmoothness(KNyxMesh::MeshSmoothness(1));
    mScene->GetSrcObject<KNyxSubdiv>()->InitSubdivLevel(1, {}, {});
    mScene->GetSrcObject<KNyxSubdiv>()->SetBaseMesh(mesh);
    mScene->CreateCharacterPose("crouch");
    KLosses losses = {
        {"labels", "property size \\| label"},
        {"flags for the screen", "property size \\| flags"},
        {"limits, but for animatable properties of the user", "property size \\| limits"},
        {"items, but for properties of the user", "property kind \\| items"},
        {"distances are floats", "property reach"},
        {"curves without keys", "AnimCurveKFCurve .*walker.Lcl Scaling.* => none"},
        {"the root node has no record", "^Node RootNode \\| property Lcl Translation"},
        {"the smoothness of meshes", "smoothness"},
        {"the levels of subdivisions", "^Subdiv .* levels"},
        {"character poses need the records of version 5", "CharacterPose crouch"},
    };
    if (GetParam() == 4) {
        KNyxProperty::Create(node, "markup", DTString).Set(KString("&quot;"));
        losses.push_back({"texts can't hold their own escapes", "property markup"});
    }
    EXPECT_EQ(Send(GetLossesOfFirstSave() + losses), "");
}

using WholeSceneOnce = WholeScene;
INSTANTIATE_TEST_SUITE_P(Binary, WholeSceneOnce, testing::Values(3));

TEST_P(WholeSceneOnce, HoldsEveryKindOfObject)
{
    mScene->CreateCharacterPose("left out of files");
    for (const KObjectKind& kind : GetObjectKinds()) {
        bool isThere = kind.scenePass == 0;
        mScene->ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
            isThere = isThere || object.Is(mManager->FindClass(kind.className));
        });
        EXPECT_TRUE(isThere) << kind.className;
    }
}

TEST_P(WholeSceneOnce, ShowsEachChangeInItsDescription)
{
    KNyxNode* arm = mScene->FindNodeByName("arm");
    KNyxProperty number = mScene->GetGenericNode("values")->FindProperty("double");
    KNyxMesh* mesh = mScene->FindNodeByName("layered")->GetMesh();
    auto* curve = mScene->GetSrcObject<KNyxAnimCurveKFCurve>();
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"double | value: \"Number\" 0.1  ~> ", [&] { number.Set(std::nextafter(0.1, 1)); }},
        {"  => \"Number\" 0.10001", [&] { number.Set(0.10001); }},
        {"double | flags", [&] { number.ModifyFlag(eFlagAnimatable, false); }},
        {"double | limits", [&] { number.SetMaxLimit(3); }},
        {"Node arm | order of sources",
         [&] {
             KNyxNode* first = arm->GetChild(0);
             arm->DisconnectSrcObject(first);
             arm->ConnectSrcObject(first);
         }},
        {"Node arm | property Show | source <Mesh layered>: none", [&] { arm->Show.ConnectSrcObject(mesh); }},
        {"Mesh layered | points", [&] { mesh->GetControlPoints()[4][2] = 9; }},
        {"element 6 | indices", [&] { mesh->GetLayer(0)->GetUVs()->GetIndexArray().SetAt(6, 1); }},
        {"| keys", [&] { curve->KeySetRightDerivative(2, 7); }},
        {"Pose bound | type: \"BindPose\" => none", [&] { mScene->GetPose(0)->Destroy(); }},
    };
    KDescription before = Describe(*mScene);
    EXPECT_EQ(FindSurprises(before, before, {{"a loss", "nothing"}}), "No longer so: a loss\n");
    for (const auto& [expected, change] : changes) {
        change();
        KDescription after = Describe(*mScene);
        const std::string surprises = FindSurprises(before, after);
        EXPECT_NE(surprises.find(expected), surprises.npos) << expected << " is not in\n" << surprises;
        before = std::move(after);
    }
}
