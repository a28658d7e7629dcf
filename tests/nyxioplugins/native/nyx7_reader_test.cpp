/*
 * Scenes built in memory are written to a native file, read back and compared with their source,
 * once for each format in the parameter list. The tests share the fixture's manager, scene and
 * path: they fill mScene, write it with Export and read it with Import, which leaves its outcome
 * in mIsRead, or do both with ThereAndBack. Two tests also open the file with an importer of their
 * own, to see what it tells before a scene is read.
 */
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/statistics.h"
#include "tests/manager/plugin_library.h"
#include "tests/nyxioplugins/native/nyx7_fixture.h"

// Adds nothing to its base; the separate name gives these tests their own suite, to which the list
// of formats below is bound.
class Nyx7Reader : public Nyx7Test
{};
INSTANTIATE_TEST_SUITE_P(Forms, Nyx7Reader, testing::ValuesIn(kNyx7Formats));

TEST_P(Nyx7Reader, BringsBackNodesWithWhatIsOnThem)
{
    KNyxNode* wall = KNyxNode::Create(mManager, "wall");
    KNyxNode* door = KNyxNode::Create(mManager, "door");
    mScene->GetRootNode()->AddChild(wall);
    wall->AddChild(door);
    wall->LclTranslation.Set(nyxVectorTemplate3<double>(1, 2, 3));
    KNyxNull* null = KNyxNull::Create(mManager, "mark");
    null->Size.Set(7);
    door->SetNodeAttribute(null);
    KNyxProperty user = KNyxProperty::Create(door, "width", DTDouble);
    user.ModifyFlag(eFlagUserDefined, true);
    user.Set(0.9);
    KNyxPose* pose = KNyxPose::Create(mManager, "rest");
    pose->Add(door, KNyxMatrix(), false);
    mScene->AddPose(pose);
    mScene->GetGlobalSettings().SetSystemUnit(KNyxSystemUnit::m);
    Export(mScene);

    KNyxScene* scene = Import();
    // Stops the test here when reading failed, because the lines below dereference what was read.
    ASSERT_TRUE(mIsRead) << mError;
    EXPECT_STREQ(scene->GetName(), "scene");
    EXPECT_EQ(scene->GetGlobalSettings().GetSystemUnit(), KNyxSystemUnit::m);
    ASSERT_EQ(scene->GetRootNode()->GetChildCount(), 1);
    KNyxNode* readWall = scene->GetRootNode()->GetChild(0);
    EXPECT_STREQ(readWall->GetName(), "wall");
    EXPECT_EQ(readWall->LclTranslation.Get()[2], 3);
    ASSERT_EQ(readWall->GetChildCount(), 1);
    KNyxNode* readDoor = readWall->GetChild(0);
    ASSERT_TRUE(readDoor->GetNodeAttribute());
    EXPECT_STREQ(readDoor->GetNodeAttribute()->GetName(), "mark");
    EXPECT_EQ(KNyxCast<KNyxNull>(readDoor->GetNodeAttribute())->Size.Get(), 7);
    // Looked up by name, since the property was created at run time and the node has no member for
    // it.
    EXPECT_EQ(readDoor->FindProperty("width").Get<double>(), 0.9);
    ASSERT_EQ(scene->GetPoseCount(), 1);
    // Compares pointers: the pose has to refer to the very node in the tree, not to another one
    // with the same name.
    EXPECT_EQ(scene->GetPose(0)->GetNode(0), readDoor);
    // The nodes of the producer cameras stay out of the scene.
    EXPECT_EQ(scene->GetNodeCount(), mScene->GetNodeCount());
}

TEST_P(Nyx7Reader, BringsBackTakesAsStacks)
{
    KNyxNode* node = KNyxNode::Create(mManager, "node");
    mScene->GetRootNode()->AddChild(node);
    node->CreateTakeNode("jump");
    ASSERT_TRUE(node->LclTranslation.GetKFCurveNode(true, "jump"));
    KFCurve* curve = node->LclTranslation.GetKFCurve("Y", "jump");
    ASSERT_TRUE(curve);
    curve->KeyAppendFast(KTime(0), 1);
    // The keys are 1 at the start and 5 after one second. No time span is set for the take, so the
    // span expected at the end, from 0 to one second, has to agree with these keys.
    curve->KeyAppendFast(KTime(KTime::kTicksPerSecond), 5);
    Export(mScene);

    KNyxScene* scene = Import();
    ASSERT_TRUE(mIsRead) << mError;
    KNyxNode* readNode = scene->GetRootNode()->GetChild(0);
    ASSERT_TRUE(readNode);
    // The stack carries the name of the old take, and its layer is the key to the curve of the
    // property.
    auto* stack = KNyxCast<KNyxAnimStack>(scene->FindSrcObject(KNyxAnimStack::ClassId, "jump"));
    ASSERT_TRUE(stack);
    auto* layer = stack->GetSrcObject<KNyxAnimLayer>();
    ASSERT_TRUE(layer);
    KNyxAnimCurve* readCurve = readNode->LclTranslation.GetCurve<KNyxAnimCurve>(layer, "Y", false);
    ASSERT_TRUE(readCurve);
    EXPECT_EQ(readCurve->KeyGetCount(), 2);
    EXPECT_EQ(readCurve->Evaluate(KTime(KTime::kTicksPerSecond)), 5);

    // Files list them for hosts that ask before they read.
    for (KNyxScene* source : {mScene, scene}) {
        // The first pass writes the scene that was made with a take, the second the one that came
        // back with a stack; both files must list the same take.
        Export(source);
        const KNyxObjectOwner importer(KNyxImporter::Create(mManager, ""));
        ASSERT_TRUE(importer->Initialize(mPath.c_str()));
        ASSERT_EQ(importer->GetTakeCount(), 1);
        EXPECT_STREQ(importer->GetTakeInfo(0)->mName, "jump");
        EXPECT_EQ(importer->GetTakeInfo(0)->mLocalTimeSpan, KTimeSpan(0, KTime::kTicksPerSecond));
    }
}

TEST_P(Nyx7Reader, TellsAboutAFileBeforeItIsRead)
{
    mScene->GetRootNode()->AddChild(KNyxNode::Create(mManager, "node"));
    mScene->GetGlobalSettings().SetSystemUnit(KNyxSystemUnit::Inch);
    Export(mScene);

    KNyxImporter* importer = KNyxImporter::Create(mManager, "");
    // Both requests come before Initialize, since that call opens the file, and no Import follows
    // that could gather the answers later.
    importer->ParseForGlobalSettings(true);
    importer->ParseForStatistics(true);
    ASSERT_TRUE(importer->Initialize(mPath.c_str()));
    int major, minor, revision;
    importer->GetFileVersion(major, minor, revision);
    EXPECT_EQ(major, 7);
    KNyxAxisSystem axes = mScene->GetGlobalSettings().GetAxisSystem();
    // Starts with another unit than the file has, so the comparison with Inch holds only if
    // GetAxisInfo has filled it in.
    KNyxSystemUnit unit = KNyxSystemUnit::cm;
    EXPECT_TRUE(importer->GetAxisInfo(&axes, &unit));
    EXPECT_EQ(unit, KNyxSystemUnit::Inch);
    KNyxStatistics statistics;
    EXPECT_TRUE(importer->GetStatistics(&statistics));
    EXPECT_GT(statistics.GetNbItems(), 1);
    importer->Destroy();
}

TEST_P(Nyx7Reader, AsksForThePassword)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Nyx|Password_Enable", true);
    settings.SetStringProp("Export|AdvOptGrp|Nyx|Password", "secret");
    Export(mScene);
    const bool isProtected = GetParam() != 4; // text files have none
    // No password is set for the import yet. With format 4 the file has no protection and this
    // read succeeds; with the other formats it has to fail.
    Import();
    EXPECT_EQ(mIsRead, !isProtected);
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "secret");
    Import();
    EXPECT_TRUE(mIsRead) << mError;
}

TEST_P(Nyx7Reader, LetsThePluginsKnow)
{
    gTestPluginLog = {};
    ASSERT_TRUE(mManager->LoadPlugin(GetTestLibrary().c_str())); // has two
    // Drops what was logged while the plugins were loaded, so that just the calls of the round
    // trip are compared.
    gTestPluginLog.mCalls.clear();
    ThereAndBack();
    // Two plugins are loaded, so each event stands twice, and both export events come before the
    // import events.
    EXPECT_EQ(gTestPluginLog.mCalls,
              "KNyxEventPreExport KNyxEventPreExport KNyxEventPostImport KNyxEventPostImport ");
}

TEST_P(Nyx7Reader, TakesNoNodeWithoutANameForTheDefaultCamera)
{
    // The test sets no default camera. An empty camera name must not be matched with this nameless
    // node.
    mScene->GetRootNode()->AddChild(KNyxNode::Create(mScene, ""));
    EXPECT_STREQ(ThereAndBack()->GetGlobalCameraSettings().GetDefaultCamera(), "Producer Perspective");
}

TEST_P(Nyx7Reader, BringsBackProducerCameras)
{
    KNyxGlobalCameraSettings& cameras = mScene->GetGlobalCameraSettings();
    cameras.CreateProducerCameras();
    cameras.GetCameraProducerTop()->FieldOfView.Set(10.0);
    // Another camera than the one with the changed field of view, so the two settings are checked
    // independently.
    cameras.SetDefaultCamera("Producer Left");
    KNyxScene* scene = ThereAndBack();
    const KNyxGlobalCameraSettings& readCameras = scene->GetGlobalCameraSettings();
    ASSERT_TRUE(readCameras.GetCameraProducerTop());
    EXPECT_EQ(readCameras.GetCameraProducerTop()->FieldOfView.Get(), 10);
    EXPECT_STREQ(readCameras.GetDefaultCamera(), "Producer Left");
    ASSERT_TRUE(readCameras.GetCameraSwitcher());
    EXPECT_TRUE(readCameras.GetCameraSwitcher()->GetNode());
    // Producer cameras and the switcher bring nodes of their own; equal counts show that reading
    // neither doubles nor loses one.
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxNode>(), mScene->GetSrcObjectCount<KNyxNode>());
}
