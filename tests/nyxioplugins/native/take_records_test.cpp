/*
 * Puts keys into named takes, saves them and checks the motion, names, order and time spans that
 * come back. The takes are written in the version 6 formats, binary or text, which are the
 * parameters of the suites. Several tests alternate these with the binary version 7 format,
 * between whose animation stacks and the takes the data has to be converted in both directions.
 * Animate() sets the keys and Show() samples them, while the fixture supplies a node "lamp" with a
 * light and writes to mPath. Some text tests edit the saved file by hand before they import it.
 */
#include "nyxfilesdk/animation/curve_nodes/curve_baking.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/import_options.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "tests/nyxioplugins/document_description.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

#include <gmock/gmock.h>

#include <fstream>
#include <functional>
#include <regex>

namespace
{

constexpr KTime kSecond = KTime::kTicksPerSecond;
// Format numbers for SetFileFormat(). The first two also serve as test parameters.
constexpr int kBinary6 = 0, kText6 = 1, kBinary7 = 3;

/// From the value at 0 to that at one second.
KFCurveNode* Animate(KFCurveNode* channel, double from, double to)
{
    // KeyAppend() gets a bare pointer with no length, so there must be at least as many values as
    // the channel has components. Sixteen equal ones cover a single number as well as a vector or
    // a color.
    channel->KeyAppend(0, std::vector(16, from).data());
    channel->KeyAppend(kSecond, std::vector(16, to).data());
    return channel;
}

KFCurveNode* Animate(KNyxProperty property, const char* take, double from, double to)
{
    // The flag is set before the channel is requested. Passing true creates a missing channel,
    // whereas Show() passes false and so leaves the scene as it is.
    property.ModifyFlag(eFlagAnimatable, true);
    return Animate(property.GetKFCurveNode(true, take), from, to);
}

/// The first component; -1 without a channel.
double Show(KNyxProperty property, const char* take, KTime time)
{
    double values[16] = {-1};
    if (KFCurveNode* channel = property.GetKFCurveNode(false, take))
        channel->GeneralEvaluate(values, time);
    return values[0];
}

class TakeRecords : public Nyx7Test
{
protected:
    // mNode and mLight are created by their initializers, after the base class has set up mScene
    // and before this body runs.
    TakeRecords()
    {
        mScene->GetRootNode()->AddChild(mNode);
        mNode->SetNodeAttribute(mLight);
    }

    // Lets a test choose a format that differs from its parameter. The file at mPath is replaced,
    // so a following Import() reads what was written last.
    void ExportAs(KNyxScene* scene, int format)
    {
        const KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(mManager, ""));
        exporter->SetFileFormat(format);
        EXPECT_TRUE(exporter->Initialize(mPath.c_str()) && exporter->Export(scene));
    }

    /// The function changes the options of the first take. Gives the node that comes back.
    KNyxNode* ImportWith(const std::function<void(KNyxTakeInfo&)>& change)
    {
        // The order matters: Initialize() opens the file and makes its takes known, the options
        // are changed after that, and Import() gets the same options. The node belongs to a new
        // scene, which callers reach through GetScene().
        KNyxScene* scene = KNyxScene::Create(mManager, "");
        const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(mManager, ""));
        EXPECT_TRUE(importer->Initialize(mPath.c_str()));
        auto* options = static_cast<KNyxStreamOptionsNyxReader*>(importer->GetImportOptions());
        change(*options->GetTakeInfo(0));
        EXPECT_TRUE(importer->Import(scene, options)) << importer->GetLastErrorString();
        return scene->FindNodeByName("lamp");
    }

    /// Two layers under a time warp.
    KFCurveNode* AnimateInLayers()
    {
        KFCurveNode* channel = Animate(mNode->LclTranslation, "walk", 1, 5);
        // Layer 2 is created on demand and lies over the channel's own keys, so the total motion
        // differs from the plain 1 to 5.
        Animate(channel->GetCorrectLayer(2, true), 0, 100);
        channel->TimeWarpSet(KFCurveNodeCreate("Slow", nullptr, 0, 0));
        // The warp node needs a curve of its own before keys can be added to it.
        channel->TimeWarpGet()->CreateFCurve();
        Animate(channel->TimeWarpGet(), 0.25, 0.75);
        return channel;
    }

    // Samples the first component of the translation in "walk" every thirtieth of a second, from 0
    // to one second. The shift is the time by which the import moved the copy. A lost channel
    // gives -1 in Show(), which then differs from the original.
    void ExpectSameMotion(KNyxNode& copy, KTime shift = 0)
    {
        for (KTime time; time <= kSecond; time += kSecond / 30)
            ASSERT_NEAR(Show(copy.LclTranslation, "walk", time + shift),
                        Show(mNode->LclTranslation, "walk", time), 1e-3);
    }

    std::string ReadFile() const
    {
        std::ifstream file(mPath);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    KNyxNode* mNode = KNyxNode::Create(mScene, "lamp");
    KNyxLight* mLight = KNyxLight::Create(mScene, "light");
};

class TakeRecordsInText : public TakeRecords
{};

} // namespace

INSTANTIATE_TEST_SUITE_P(Forms, TakeRecords, testing::Values(kBinary6, kText6));

TEST_P(TakeRecords, HoldTheKeysOfAllObjectsWithTakes)
{
    // Two of these properties are called "Transform" and "Color", names that the channels of nodes
    // and lights use too. The keys must reach the host's property and not the built-in channel.
    auto addProperty = [](KNyxObject* object, const char* name, const KNyxDataType& type) {
        KNyxProperty property = KNyxProperty::Create(object, name, type);
        property.ModifyFlag(eFlagUserDefined, true);
        return property;
    };
    // The material shares its name with the node, so a name alone does not tell whose keys they
    // are.
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(mScene, "lamp");
    KNyxLight* second = KNyxLight::Create(mScene, "second");
    mNode->AddNodeAttribute(second);
    // Keeps mLight the one that GetLight() returns, while the second light is reached by its index
    // 1.
    mNode->SetDefaultNodeAttributeIndex(0);
    // The end values run from 2 to 9 in the order of the table below, so that keys that reach the
    // wrong property show up as a wrong number.
    Animate(mNode->LclScaling, "walk", 1, 2);
    Animate(addProperty(mNode, "Transform", DTDouble3), "walk", 1, 3);
    Animate(addProperty(mNode, "Color", DTColor3), "walk", 1, 4);
    Animate(mLight->Color, "walk", 1, 5);
    Animate(mLight->Intensity, "glow", 1, 6);
    Animate(second->Intensity, "glow", 1, 7);
    Animate(material->GetDiffuseColor(), "glow", 1, 8);
    Animate(mScene->GetRootNode()->LclTranslation, "glow", 1, 9);
    Animate(mNode->LclScaling, "hidden", 1, 2);
    // A take without keys. It has to return with its description and its span all the same.
    mNode->CreateTakeNode("still");
    KNyxTakeInfo info;
    info.mName = "still";
    info.mDescription = "nothing moves";
    info.mReferenceTimeSpan = {3, 9};
    mScene->SetTakeInfo(info);
    info.mName = "hidden";
    // A take that is not selected is not written, so "hidden" must be absent afterwards although
    // it has keys.
    info.mSelect = false;
    mScene->SetTakeInfo(info);
    mScene->SetCurrentTake("glow");

    // The scene is described before and after the export. Saving may change the document's URL and
    // nothing else.
    const KDescription before = Describe(*mScene);
    KNyxScene* scene = ThereAndBack();
    EXPECT_EQ(FindSurprises(before, Describe(*mScene), {{"the exporter notes the file", "DocumentUrl"}}), "");
    KNyxNode* node = scene->FindNodeByName("lamp");
    ASSERT_NE(node->GetLight(), nullptr);
    const std::pair<KNyxProperty, const char*> animated[] = {
        {node->LclScaling, "walk"},
        {node->FindProperty("Transform"), "walk"},
        {node->FindProperty("Color"), "walk"},
        {node->GetLight()->Color, "walk"},
        {node->GetLight()->Intensity, "glow"},
        {node->GetNodeAttributeByIndex(1)->FindProperty("Intensity"), "glow"},
        {scene->GetSrcObject<KNyxSurfacePhong>()->GetDiffuseColor(), "glow"},
        {scene->GetRootNode()->LclTranslation, "glow"}};
    // The expected value counts up along with the table, so the rows have to stay in the order of
    // the Animate() calls above.
    for (double value = 2; auto [property, take] : animated)
        EXPECT_EQ(Show(property, take, kSecond), value++);
    EXPECT_STREQ(node->GetCurrentTakeNodeName(), "glow");
    EXPECT_EQ(node->FindTakeNode("hidden"), nullptr);
    // No info was set for "walk", so its span has to come from its keys.
    EXPECT_EQ(scene->GetTakeInfo("walk")->mLocalTimeSpan, KTimeSpan(0, kSecond));
    ASSERT_NE(scene->GetTakeInfo("still"), nullptr);
    EXPECT_STREQ(scene->GetTakeInfo("still")->mDescription, "nothing moves");
    EXPECT_EQ(scene->GetTakeInfo("still")->mReferenceTimeSpan, KTimeSpan(3, 9));
}

TEST_P(TakeRecords, KeepOrMergeLayersAndTimeWarps)
{
    AnimateInLayers();
    KFCurveNode* rotation = mNode->LclRotation.GetKFCurveNode(true, "walk");
    rotation->SetLayerType(KFCurveNode::eLayerQuaternion, nullptr);
    // A quaternion key takes four components. These have unit length, as 0.36 + 0.64 = 1.
    rotation->KeyAppend(0, std::array{0.6, 0.0, 0.0, 0.8}.data());
    KNyxTakeInfo info;
    info.mName = "walk";
    // The number 2 is the layer that AnimateInLayers() creates, so the name "Over" belongs to it.
    info.mLayers.Add(new KNyxTakeInfoLayer{"Over", 2});
    info.mCurrentLayer = 2;
    mScene->SetTakeInfo(info);
    Export(mScene);

    // One file is read twice, first with the layers kept and then with them merged. The option has
    // to be set before Import() and lasts for one round. The motion must be the same both times.
    for (bool merges : {false, true}) {
        const ScopedIOSettings option({"Merge_Layer_and_Timewarp"}, merges, GetImportOptionPath(""));
        KNyxScene* scene = Import();
        KNyxNode* node = scene->FindNodeByName("lamp");
        ExpectSameMotion(*node);
        EXPECT_NEAR(Show(node->LclRotation, "walk", 0), Show(mNode->LclRotation, "walk", 0), 1e-3);
        // With layers and a warp kept, the take still needs baking; once merged, it does not. The
        // two flags are therefore always opposite.
        EXPECT_NE(NeedsBaking(*node->FindTakeNode("walk")->GetKFCurveNode()), merges);
        const KNyxTakeInfo* read = scene->GetTakeInfo("walk");
        ASSERT_EQ(read->mLayers.GetCount(), 1);
        EXPECT_STREQ(read->mLayers[0]->mName, "Over");
        EXPECT_EQ(read->mCurrentLayer, 2);

        // Warps leave the set with their last channel, also one that a clone has kept.
        const KNyxScene* clone = scene->TypedClone(nullptr, KNyxObject::eCloneCopy);
        // The set belongs to the clone, which is not part of the scene destroyed below, so the
        // reference stays usable. Without merging it holds one warp, which has to disappear with
        // the channels of the original scene.
        const KSet& warps = *clone->GetTakeTimeWarpSet("walk");
        EXPECT_EQ(warps.GetCount(), merges ? 0 : 1);
        scene->Destroy();
        EXPECT_EQ(warps.GetCount(), 0);
    }
}

TEST_P(TakeRecords, AreImportedAsTheHostAsks)
{
    AnimateInLayers();
    mScene->SetCurrentTake("walk");
    Export(mScene);
    for (int mode : {1, 0}) {
        // The keys start at 0, so both modes have to place the motion at the same time, from two
        // to three seconds.
        KNyxNode* node = ImportWith([&](KNyxTakeInfo& take) { take.mTime = kSecond * 2, take.mMode = mode; });
        ExpectSameMotion(*node, kSecond * 2);
        EXPECT_EQ(node->GetScene()->GetTakeInfo("walk")->mLocalTimeSpan, KTimeSpan(kSecond * 2, kSecond * 3));
    }
    // "walk" was saved as the current take, so the current take has to follow the new name.
    KNyxNode* node = ImportWith([](KNyxTakeInfo& take) { take.mImportName = "stroll"; });
    EXPECT_STREQ(node->GetCurrentTakeNodeName(), "stroll");
    EXPECT_NE(node->GetScene()->GetTakeInfo("stroll"), nullptr);
    // A take that the host deselects is not read; one take node is what remains on the node
    // without it.
    EXPECT_EQ(ImportWith([](KNyxTakeInfo& take) { take.mSelect = false; })->GetTakeNodeCount(), 1);
}

TEST_P(TakeRecords, CarryMotionBetweenTheVersions)
{
    AnimateInLayers();
    KNyxScene* scene = mScene;
    // Each step saves the scene that the former one read, so losses would add up. The last two
    // steps use the same version 6 format twice in a row. There must be one stack after each
    // import, neither lost nor doubled, and the final motion is compared with mNode, which was
    // never reloaded.
    for (int format : {kBinary7, GetParam(), kBinary7, GetParam(), GetParam()}) {
        ExportAs(scene, format);
        scene = Import();
        EXPECT_EQ(scene->GetSrcObjectCount<KNyxAnimStack>(), 1);
    }
    ExpectSameMotion(*scene->FindNodeByName("lamp"));
}

TEST_P(TakeRecords, StayInTheirOrderAsAllOtherObjectsDo)
{
    // Not in alphabetical order, so sorting by name on the way would be noticed.
    const std::vector<std::string> names = {"walk", "jump", "run"};
    for (const std::string& name : names) {
        Animate(mNode->LclTranslation, name.c_str(), 1, 5);
        KNyxNode* node = KNyxNode::Create(mScene, name.c_str());
        mScene->GetRootNode()->AddChild(node);
        node->AddMaterial(KNyxSurfacePhong::Create(mScene, name.c_str()));
    }
    for (int format : {kBinary7, kBinary7, GetParam(), kBinary7}) {
        ExportAs(mScene, format);
        mScene = Import();
        for (const kNyxClassId& kind :
             {KNyxNode::ClassId, KNyxSurfaceMaterial::ClassId, KNyxAnimStack::ClassId}) {
            std::vector<std::string> found;
            for (int i = 0; const KNyxObject* object = mScene->GetSrcObject(kind, i); ++i) {
                // The scene also holds other objects, such as the lamp, which are passed over
                // here.
                if (std::ranges::find(names, object->GetName()) != names.end())
                    found.push_back(object->GetName());
            }
            EXPECT_EQ(found, names) << kind.GetName() << " after format " << format;
        }
    }
}

TEST_P(TakeRecords, KeepTheSpansThatTheDocumentKnowsWhenTheyBecomeStacksAgain)
{
    Animate(mNode->LclTranslation, "walk", 1, 5);
    // Sends mScene through version 7 and then version 6, which gives a scene with both a take and
    // a stack for "walk". mScene itself keeps the info that was set last, which matters at the end
    // of the test.
    auto makeScene = [&](KTime stop) {
        KNyxTakeInfo take;
        take.mName = "walk";
        take.mLocalTimeSpan = take.mReferenceTimeSpan = {0, stop};
        EXPECT_TRUE(mScene->SetTakeInfo(take));
        KNyxScene* scene = mScene;
        for (int format : {kBinary7, GetParam()}) {
            ExportAs(scene, format);
            scene = Import();
        }
        return scene;
    };
    KNyxScene* scene = makeScene(kSecond);
    KNyxScene* joining = makeScene(3 * kSecond);
    auto* stack = scene->GetSrcObject<KNyxAnimStack>();
    const KTimeSpan former = stack->GetLocalTimeSpan();
    // Saves the scene in its present state and gives the span that a reader of the file would see.
    auto getStored = [&] {
        ExportAs(scene, kBinary7);
        return Import()->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan();
    };
    // A span changed in the take info wins over that of the stack. It goes into the file, while
    // the stack in memory keeps its former one.
    scene->GetTakeInfo("walk")->mLocalTimeSpan = {0, 5};
    EXPECT_EQ(getStored(), KTimeSpan(0, 5));
    EXPECT_EQ(stack->GetLocalTimeSpan(), former);

    joining->GetTakeInfo("walk")->mLocalTimeSpan = {0, 8};
    // The node has to move before its old scene is destroyed. It brings the span of its take
    // along, so 8 replaces the 5 set earlier.
    scene->GetRootNode()->AddChild(joining->GetRootNode()->GetChild(0));
    joining->Destroy();
    EXPECT_EQ(getStored(), KTimeSpan(0, 8));
    // A later change to the scene's own info wins again over what the node brought.
    scene->GetTakeInfo("walk")->mLocalTimeSpan = {0, 6};
    EXPECT_EQ(getStored(), KTimeSpan(0, 6));

    // The node of mScene comes with the span from the second makeScene() call, three seconds.
    scene->GetRootNode()->AddChild(mNode);
    EXPECT_EQ(getStored(), KTimeSpan(0, 3 * kSecond));
}

TEST_P(TakeRecords, DescribeTheStacksThatTheyBecomeAgain)
{
    Animate(mNode->LclTranslation, "walk", 1, 5);
    KNyxTakeInfo take;
    take.mName = "walk";
    take.mDescription = "draft";
    // Both spans start at 50. Later the local one becomes 70 and the reference one is emptied, so
    // the file can show how each case is treated.
    take.mLocalTimeSpan = take.mReferenceTimeSpan = {0, 50};
    mScene->SetTakeInfo(take);
    ExportAs(mScene, kBinary7);
    KNyxScene* scene = Import();
    auto* stack = scene->GetSrcObject<KNyxAnimStack>();
    take.mDescription = "approved";
    take.mLocalTimeSpan = {0, 70};
    // An empty span does not erase the stored one: the reference span in the file stays at 0 to
    // 50.
    take.mReferenceTimeSpan = {};
    scene->CreateTake("walk");
    scene->SetTakeInfo(take);
    // A clone of the scene is saved first. The changed info has to come along with the copy for
    // its span to be 0 to 70.
    ExportAs(KNyxCast<KNyxScene>(KCloneNyxObject(scene, nullptr, KNyxCloneManager::sConnectToClone, 0,
                                                 KNyxObject::eCloneCopy, {}, 255)),
             kBinary7);
    EXPECT_EQ(Import()->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), KTimeSpan(0, 70)) << "from a copy";
    ExportAs(scene, kBinary7);
    const auto* stored = Import()->GetSrcObject<KNyxAnimStack>();
    EXPECT_EQ(stored->Description.Get(), "approved");
    EXPECT_EQ(stored->GetLocalTimeSpan(), KTimeSpan(0, 70));
    EXPECT_EQ(stored->GetReferenceTimeSpan(), KTimeSpan(0, 50));
    EXPECT_EQ(stack->GetLocalTimeSpan(), KTimeSpan(0, 50)) << "a save changes nothing";
}

TEST_P(TakeRecords, GetTheirMotionAfterASaveWithoutKeys)
{
    // The first save holds a take without keys, so the stack that comes back has an empty span.
    // The keys added after that must give the span in the next file, 0 to one second.
    mScene->CreateTake("walk");
    ExportAs(mScene, kBinary7);
    KNyxScene* scene = Import();
    scene->CreateTake("walk");
    scene->CreateTake("still");
    // The current take has no keys. The version 6 file has to keep it and its role nonetheless.
    scene->SetCurrentTake("still");
    Animate(scene->FindNodeByName("lamp")->LclTranslation, "walk", 1, 5);
    ExportAs(scene, kBinary7);
    EXPECT_EQ(Import()->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), KTimeSpan(0, kSecond));
    EXPECT_EQ(scene->GetSrcObject<KNyxAnimStack>()->GetLocalTimeSpan(), KTimeSpan())
        << "a save changes nothing";
    ExportAs(scene, GetParam());
    EXPECT_STREQ(Import()->GetCurrentTakeName(), "still");
}

TEST_P(TakeRecords, HoldKeysThatWereSetWithoutACurrentTake)
{
    // Without a take name the keys must still end up in the take that is current after the import.
    Animate(mNode->LclTranslation, nullptr, 1, 5);
    EXPECT_EQ(ThereAndBack()->FindNodeByName("lamp")->GetLocalTFromCurrentTake(kSecond)[0], 5);
}

// These tests search or edit the saved file as text, so they run with the text format alone.
INSTANTIATE_TEST_SUITE_P(Text, TakeRecordsInText, testing::Values(kText6));

TEST_P(TakeRecordsInText, StandInTheirOrder)
{
    // The properties are animated in roughly the reverse of the order expected in the file, so the
    // writer has to arrange them itself.
    for (KNyxProperty property : {KNyxProperty(mLight->Intensity), KNyxProperty(mNode->Visibility),
                                  KNyxProperty(mNode->LclScaling), KNyxProperty(mNode->LclTranslation)})
        Animate(property, "slow walk", 1, 2);
    ExportAs(mScene, kText6);
    const std::string text = ReadFile(), takes = text.substr(text.find("Takes:"));
    // Takes the quoted name from the second group. Names with a capital X, Y or Z do not match,
    // which leaves out the channels of single axes. A "FileName" entry would match and spoil the
    // list, so the keys must stand in the scene file itself.
    const std::regex names("(Take|FileName|Model|Channel): \"([^\"XYZ]+)\"");
    EXPECT_THAT(
        std::vector<std::string>(std::sregex_token_iterator(takes.begin(), takes.end(), names, 2), {}),
        testing::ElementsAre("slow walk", "Model::lamp", "Transform", "T", "S", "Visibility", "Intensity"));
}

TEST_P(TakeRecordsInText, MayRepeatTheValuesOfProperties)
{
    for (const char* take : {"walk", "run"})
        Animate(mNode->LclRotation, take, 1, 5);
    // Has more digits than the 1.23457 inserted into the file below. The reader must treat the two
    // as the same value in spite of the rounding.
    mNode->LclTranslation.Set({1.2345678, 0, 0});
    mNode->LclScaling.Set({1, 1, 1});
    ExportAs(mScene, kText6);
    std::string text = ReadFile();
    const std::string start = "Channel: \"Transform\" {";
    for (const char* scaling : {"1", "3"}) { // the second take has another one
        const size_t place =
            text.find(start, text.find(*scaling == '1' ? "Take: \"walk\"" : "Take: \"run\""));
        // Without this check a failed search would make the insertion point wrap around to a small
        // number.
        ASSERT_NE(place, text.npos);
        text.insert(place + start.size(),
                    std::string("\nChannel: \"T\" { Channel: \"X\" { Default: 1.23457\n } }\n"
                                "Channel: \"S\" { Channel: \"X\" { Default: ") +
                        scaling + "\n } }\n");
    }
    // A channel with a default and no keys repeats the property's value or replaces it. The
    // translation and the scaling of 1 in "walk" repeat it. The 3 in "run" differs from the
    // property, so it has to become a curve.
    std::ofstream(mPath) << text;
    KNyxNode* node = Import()->FindNodeByName("lamp");
    node->GetScene()->SetCurrentTake("walk");
    // The node is changed after the import. A mere repetition in "run" must not hold the old
    // translation fast, whereas the scaling of 3 there has to stay.
    node->LclTranslation.Set({7, 0, 0});
    node->LclScaling.Set({2, 1, 1});

    ExportAs(node->GetScene(), kBinary7);
    KNyxScene* copy = Import();
    node = copy->FindNodeByName("lamp");
    auto* run = KNyxCast<KNyxAnimStack>(copy->FindSrcObject(KNyxAnimStack::ClassId, "run"));
    ASSERT_TRUE(run);
    auto* layer = run->GetSrcObject<KNyxAnimLayer>();
    EXPECT_FALSE(node->LclTranslation.GetCurve<KNyxAnimCurve>(layer, "X")) << "it moves with the node";
    auto* scaling = node->LclScaling.GetCurve<KNyxAnimCurve>(layer, "X");
    EXPECT_TRUE(scaling && scaling->Evaluate(0) == 3);
}

TEST_P(TakeRecordsInText, MayLieInAFileOfTheirOwn)
{
    Animate(mNode->LclTranslation, "walk", 1, 5);
    ExportAs(mScene, kText6);
    const std::string text = ReadFile(), take = "Take: \"walk\" {\n";
    ASSERT_NE(text.find(take), text.npos);
    // The line goes to the start of the take's block, ahead of the keys that the block already
    // has.
    std::ofstream(mPath) << std::string(text).insert(text.find(take) + take.size(),
                                                     "FileName: \"walk.tak\"\n");
    // A text without a header counts its times in seconds.
    std::ofstream(mFolder / "walk.tak") << R"(
Model: "Model::nobody" {
    Channel: "Visibility" {
        Default: 0
    }
}
Device: "Model::lamp" {
    Channel: "Unknown" {
        Default: 3
    }
    Channel: "Transform" {
        Channel: "T" {
            Channel: "Y" {
                Default: 0
                KeyVer: 4005
                KeyCount: 2
                Key: 0,10,L,1,20,L
            }
        }
    }
}
)";
    KNyxNode* node = Import()->FindNodeByName("lamp");
    EXPECT_TRUE(mIsRead) << mError;
    node->SetCurrentTakeNode("walk");
    // The linked file replaces the keys in the scene file, since X is 0 and no longer runs from 1
    // to 5. Y lies halfway between 10 and 20. The unknown model and channel are skipped without an
    // error, and a "Device" block counts for the node that it names.
    EXPECT_EQ(node->GetLocalTFromCurrentTake(kSecond / 2)[0], 0);
    EXPECT_EQ(node->GetLocalTFromCurrentTake(kSecond / 2)[1], 15);

    // Opened for appending, so the content read before stays the same and the surplus brace is the
    // cause when the import fails.
    std::ofstream(mFolder / "walk.tak", std::ios::app)
        << "}\nModel: \"Model::lamp\" {\n}\n"; // a brace too many
    Import();
    EXPECT_FALSE(mIsRead);

    // A stranger's link may lead to one of others.
    const KTemporaryFolder others;
    std::filesystem::rename(mFolder / "walk.tak", others / "walk.tak");
    // The link has the expected name and lies beside the scene, but its target is in another
    // folder. The motion of that file must not reach the node, so the earlier result of 15 is
    // ruled out.
    std::filesystem::create_symlink(others / "walk.tak", mFolder / "walk.tak");
    node = Import()->FindNodeByName("lamp");
    node->SetCurrentTakeNode("walk");
    EXPECT_NE(node->GetLocalTFromCurrentTake(kSecond / 2)[1], 15);
}
