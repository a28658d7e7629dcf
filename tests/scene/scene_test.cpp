/*
 * Checks a scene as the holder of nodes, settings and takes: what it has at the start, what it
 * finds below its root node, and what clearing, cloning and destroyed members leave behind. Make
 * creates nodes in the manager without a scene; such a node joins mScene by getting a parent there
 * or through AddNode. The tests at the end read and change the light, time and camera settings
 * reached through the scene, where values out of range are corrected or refused.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "tests/fault_injection.h"

class Scene : public SceneTest
{
protected:
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
    KNyxNode* mRoot = mScene->GetRootNode();
};

// Puts a space after each name, the last one too, so the expected texts end with one and an empty
// array gives an empty text.
static KString NamesOf(const KArrayTemplate<KNyxNode*>& nodes)
{
    KString names;
    for (const KNyxNode* node : nodes)
        names += KString(node->GetName()) + " ";
    return names;
}

TEST_F(Scene, BeginsWithItsRootNodeAndSettings)
{
    EXPECT_EQ(mScene->GetMemberCount(), 2);
    EXPECT_EQ(mScene->GetMember(0), mRoot);
    EXPECT_EQ(mScene->GetMember(1), &mScene->GetGlobalSettings());
    EXPECT_STREQ(mRoot->GetName(), "RootNode");
    EXPECT_EQ(mRoot->GetScene(), mScene);
    EXPECT_NE(mScene->GetSceneInfo(), nullptr);
    EXPECT_EQ(mScene->GetGlobalTimeSettings().GetTimeMode(), KTime::eFrames30);
}

TEST_F(Scene, HoldsWhatIsBelowItsRootNode)
{
    KNyxNode* arm = Make("arm", mRoot);
    KNyxNode* loose = Make("loose");
    KNyxNode* hand = Make("hand", arm);
    // loose has no parent yet, so the scene can take it once; a second try and a null node are
    // refused. The count of 4 is the root, arm, hand and loose.
    EXPECT_TRUE(mScene->AddNode(loose));
    EXPECT_FALSE(mScene->AddNode(loose));
    EXPECT_FALSE(mScene->AddNode(nullptr));
    EXPECT_EQ(mScene->GetNodeCount(), 4);
    EXPECT_EQ(mScene->FindNodeByName("hand"), hand);
    EXPECT_EQ(mScene->FindNodeByName("Hand"), nullptr);

    KNyxSurfacePhong* red = KNyxSurfacePhong::Create(mManager, "red");
    hand->ConnectSrcObject(red);
    EXPECT_EQ(mScene->GetMaterial("red"), red);
    EXPECT_EQ(mScene->GetTakeNodeContainerCount(), 5);
    red->Destroy();
    EXPECT_EQ(mScene->GetMaterialCount(), 0);

    KNyxMarker* marker = KNyxMarker::Create(mManager, "");
    hand->AddNodeAttribute(KNyxNull::Create(mManager, "keeps its name"));
    hand->AddNodeAttribute(marker);
    loose->AddNodeAttribute(KNyxMarker::Create(mManager, ""));
    KArrayTemplate<KNyxNode*> nodes;
    // Called with true, the search leaves the unnamed marker as it is; called with false, it gives
    // the marker the name of its node. The array is begun anew by each call, and hand is listed
    // once in spite of its two attributes.
    mScene->FillNodeArray(nodes, KNyxMarker::ClassId, true);
    EXPECT_STREQ(NamesOf(nodes), "hand ");
    EXPECT_STREQ(marker->GetName(), "");
    mScene->FillNodeArray(nodes, KNyxNodeAttribute::ClassId, false);
    EXPECT_STREQ(NamesOf(nodes), "hand loose ");
    EXPECT_STREQ(marker->GetName(), "hand");
    // An optical marker has no class of its own.
    mScene->FillNodeArray(nodes, KNyxNodeAttribute::eOpticalMarker, true);
    EXPECT_STREQ(NamesOf(nodes), "hand ");
    mScene->FillNodeArray(nodes, KNyxNodeAttribute::eOpticalMarker, false);
    EXPECT_STREQ(NamesOf(nodes), "");
    for (int type : {-1, 0, 19})
        EXPECT_EQ(KNyxScene::ConvertAttributeTypeToClassID(KNyxScene::EAttributeType(type)),
                  KNyxNodeAttribute::ClassId);
    EXPECT_STREQ(hand->GetNodeAttribute()->GetName(), "keeps its name");
}

TEST_F(Scene, IsClearedButForItsRootNode)
{
    KNyxNode* arm = Make("arm", mRoot);
    arm->AddNodeAttribute(KNyxNull::Create(mManager, "null"));
    mRoot->CreateTakeNode("Walk");
    KNyxTakeInfo walk;
    walk.mName = "Walk";
    EXPECT_TRUE(mScene->SetTakeInfo(walk));
    mScene->GetGlobalSettings().SetSystemUnit(KNyxSystemUnit::m);
    mScene->GetGlobalLightSettings().SetFogEnable(true);
    mScene->GetGlobalCameraSettings().CreateProducerCameras();
    // The root, arm and the camera switcher's node make 3; the producer cameras stay out of the
    // count.
    EXPECT_EQ(mScene->GetNodeCount(), 3);

    mScene->Clear();
    EXPECT_EQ(mScene->GetRootNode(), mRoot);
    EXPECT_EQ(mRoot->GetChildCount(), 0);
    EXPECT_EQ(mRoot->GetTakeNodeCount(), 1);
    EXPECT_EQ(mScene->GetTakeInfo("Walk"), nullptr);
    EXPECT_EQ(mScene->GetMemberCount(), 2);
    EXPECT_EQ(mScene->GetSceneInfo(), nullptr);
    EXPECT_EQ(mScene->GetGlobalSettings().GetSystemUnit(), KNyxSystemUnit::cm);
    EXPECT_FALSE(mScene->GetGlobalLightSettings().GetFogEnable());
    EXPECT_EQ(mScene->GetGlobalCameraSettings().GetCameraProducerTop(), nullptr);
    // The manager is asked as well, since nodes merely cut off from the scene would live on there:
    // the root is the one left.
    EXPECT_EQ(mManager->GetSrcObjectCount(mRoot), 1);
}

TEST_F(Scene, IsSeenAndClearedAsAWholeWithoutLargeMemory)
{
    // As 8-byte pointers, 3000 nodes fill 24,000 bytes, more than the 16,384 of kLarge, so
    // gathering them in a single array would need a large block.
    constexpr int kCount = 3000;
    constexpr size_t kLarge = 16 << 10;
    KNyxNode* parent = Make("parent", mRoot);
    // Even numbers go below parent, odd ones belong to the scene without a parent. Both kinds are
    // counted: 1500 + 1500, with the root and parent, make 3002.
    for (int i = 0; i < kCount; ++i)
        i % 2 == 0 ? Make("", parent) : KNyxNode::Create(mScene, "");
    {
        const KMemoryShortage shortage(0, kLarge, kLarge);
        EXPECT_EQ(mScene->GetNodeCount(), kCount + 2);
    }
    EXPECT_EQ(mScene->GetNodeCount(), kCount + 2);
    {
        const KMemoryShortage shortage(0, kLarge, kLarge);
        mScene->Clear();
    }
    EXPECT_EQ(mScene->GetMemberCount(), 2);
    EXPECT_EQ(mScene->GetNode(0), mRoot);
}

TEST_F(Scene, BearsTheEndOfWhatItRefersTo)
{
    KNyxObject* asset = Make("asset");
    KNyxObject* other = Make("other");
    mScene->AddAssetInstances(asset);
    mScene->AddAssetInstances(other);
    mScene->AddAssetInstances(nullptr);
    other->Destroy();
    mRoot->Destroy();
    // The settings are reached by reference, so the scene has to supply working ones with default
    // values even after its own were destroyed.
    mScene->GetGlobalSettings().Destroy();
    EXPECT_EQ(mScene->GetRootNode(), nullptr);
    EXPECT_EQ(mScene->GetGlobalSettings().GetAxisSystem(), KNyxAxisSystem::Gestalor);
    mScene->Clear();

    KNyxNode* node = Make("node");
    // node was made in the manager and isn't part of the scene, so it outlives the scene and is
    // the one node left.
    mScene->Destroy();
    EXPECT_EQ(mManager->GetSrcObjectCount(node), 1) << "the asset ended with the scene";
}

TEST_F(Scene, GetsANewRootWhenItsOwnEndsWithTheMembers)
{
    // The root hangs below a node that Clear destroys, so it ends too and mRoot can't be used any
    // more. The scene's answers are compared with each other instead.
    KNyxNode::Create(mScene, "above the root")->AddChild(mRoot);
    mScene->Clear();
    ASSERT_EQ(mScene->GetNodeCount(), 1);
    EXPECT_EQ(mScene->GetRootNode(), mScene->GetNode(0));
}

TEST_F(Scene, HandsItsSettingsToClones)
{
    Make("arm", mRoot);
    mScene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::ZarnZUp);
    mScene->GetGlobalTimeSettings().AddTimeMarker({"start", KTime(5), true});
    mScene->GetGlobalLightSettings().AddShadowPlane({});
    // Take names are matched without regard to case, hence "WALK" finds the set of "Walk".
    KSet* warps = mScene->AddTakeTimeWarpSet("Walk");
    EXPECT_EQ(mScene->GetTakeTimeWarpSet("WALK"), warps);
    EXPECT_EQ(mScene->GetTakeTimeWarpSet("Run"), nullptr);
    mScene->CreateTake("walk");
    KNyxTakeInfo walk;
    walk.mName = "walk";
    EXPECT_TRUE(mScene->SetTakeInfo(walk));
    mScene->GetSceneInfo()->mTitle = "House";
    KNyxProperty::Create(mScene, "budget", DTInteger).Set(9);
    mScene->GetGlobalTimeSettings().SetTimelineDefautTimeSpan({2, 9});

    // Both kinds of clone get the settings, the scene info and the budget property, but neither
    // the name nor arm: the 2 members are a root and the settings. Takes go to copies alone, where
    // the time warp set is the very same object and not a duplicate.
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxScene* clone = mScene->TypedClone(nullptr, type);
        EXPECT_STREQ(clone->GetName(), "");
        EXPECT_EQ(clone->GetMemberCount(), 2);
        EXPECT_EQ(clone->GetGlobalSettings().GetAxisSystem(), KNyxAxisSystem::ZarnZUp);
        EXPECT_STREQ(clone->GetGlobalTimeSettings().GetTimeMarker(0)->mName, "start");
        EXPECT_EQ(clone->GetGlobalLightSettings().GetShadowPlaneCount(), 1);
        EXPECT_EQ(clone->GetTakeTimeWarpSet("walk"), type == KNyxObject::eCloneCopy ? warps : nullptr);
        EXPECT_EQ(clone->GetTakeInfo("walk") != nullptr, type == KNyxObject::eCloneCopy);
        EXPECT_STREQ(clone->GetSceneInfo()->mTitle, "House");
        EXPECT_EQ(clone->FindProperty("budget").Get<int>(), 9);
        KTimeSpan span;
        clone->GetGlobalTimeSettings().GetTimelineDefautTimeSpan(span);
        EXPECT_EQ(span.GetStop(), KTime(9));
    }
}

// Settings

TEST_F(Scene, KeepsLightSettingsWithinTheirRanges)
{
    KNyxGlobalLightSettings& settings = mScene->GetGlobalLightSettings();
    // Fog start is held within 0 and 1000, so 2000 becomes 1000 and -1 becomes 0. Fog end can't
    // come before the start: 0.1 is raised to 0.3.
    settings.SetFogStart(2000);
    EXPECT_EQ(settings.GetFogStart(), 1000);
    settings.SetFogStart(-1);
    EXPECT_EQ(settings.GetFogStart(), 0);
    settings.SetFogStart(0.3);
    settings.SetFogEnd(0.1);
    EXPECT_EQ(settings.GetFogEnd(), 0.3);
    settings.SetShadowIntensity(500);
    EXPECT_EQ(settings.GetShadowIntensity(), 300);
    EXPECT_EQ(settings.GetShadowPlane(0), nullptr);
    EXPECT_STREQ(settings.GetLastErrorString(), "Index out of range.");

    settings.AddShadowPlane({});
    // Assigning the settings to themselves must not lose the plane, as it would if the list were
    // emptied before it's copied.
    settings = *&settings;
    EXPECT_EQ(settings.GetShadowPlaneCount(), 1);
    settings.RestoreDefaultSettings();
    EXPECT_EQ(settings.GetShadowPlaneCount(), 0);
    EXPECT_EQ(settings.GetAmbientColor(), KNyxColor(0.4, 0.4, 0.4, 0));
}

TEST_F(Scene, FollowsTheGlobalTimeWhereItHasNone)
{
    KNyxGlobalTimeSettings& settings = mScene->GetGlobalTimeSettings();
    settings.SetTimeMode(KTime::eDefaultMode);
    settings.SetTimeProtocol(KTime::eDefaultProtocol);
    // The global mode and protocol are shared by the whole process, so they're saved here and put
    // back below; otherwise later tests would see them changed. EXPECT doesn't leave the function
    // on failure, so the restoring lines are still reached.
    const KTime::ETimeMode globalMode = KTime::GetGlobalTimeMode();
    const KTime::ETimeProtocol globalProtocol = KTime::GetGlobalTimeProtocol();
    KTime::SetGlobalTimeMode(KTime::ePal);
    KTime::SetGlobalTimeProtocol(KTime::eTimecode);
    EXPECT_EQ(settings.GetTimeMode(), KTime::ePal);
    EXPECT_EQ(settings.GetTimeProtocol(), KTime::eTimecode);
    KTime::SetGlobalTimeMode(KTime::eDefaultMode);
    KTime::SetGlobalTimeProtocol(KTime::eDefaultProtocol);
    EXPECT_EQ(settings.GetTimeMode(), KTime::eFrames30);
    EXPECT_EQ(settings.GetTimeProtocol(), KTime::eFrameCount);
    KTime::SetGlobalTimeMode(globalMode);
    KTime::SetGlobalTimeProtocol(globalProtocol);

    EXPECT_FALSE(settings.SetCurrentTimeMarker(0));
    settings.AddTimeMarker({"start", KTime()});
    EXPECT_TRUE(settings.SetCurrentTimeMarker(0));
    settings.SetTimelineDefautTimeSpan({5, 6});
    // Restoring drops the current marker but keeps the timeline span.
    settings.RestoreDefaultSettings();
    EXPECT_EQ(settings.GetCurrentTimeMarker(), -1);
    KTimeSpan span;
    settings.GetTimelineDefautTimeSpan(span);
    EXPECT_EQ(span, KTimeSpan(5, 6));
}

TEST_F(Scene, LooksThroughProducerCameras)
{
    KNyxGlobalCameraSettings& settings = mScene->GetGlobalCameraSettings();
    EXPECT_FALSE(settings.SetDefaultCamera(nullptr));
    EXPECT_EQ(settings.GetLastErrorID(), KNyxGlobalCameraSettings::eNullParameter);
    settings.CreateProducerCameras();
    EXPECT_STREQ(settings.GetDefaultCamera(), "Producer Perspective");
    EXPECT_NE(mScene->FindNodeByName("Camera Switcher"), nullptr);
    // Producer cameras are reached through the settings and not by name through the scene, unlike
    // the switcher.
    EXPECT_EQ(mScene->FindNodeByName("Producer Top"), nullptr);

    KNyxCamera* top = settings.GetCameraProducerTop();
    EXPECT_TRUE(settings.IsProducerCamera(top));
    EXPECT_FALSE(settings.IsProducerCamera(nullptr));
    EXPECT_EQ(top->CameraProjectionType.Get(), KNyxCamera::eOrthogonal);
    EXPECT_EQ(top->GetNearPlane(), 1);
    EXPECT_EQ(top->GetFarPlane(), 30000);
    EXPECT_EQ(top->GetNode()->LclTranslation.Get()[1], 4000);
    EXPECT_FALSE(top->GetNode()->GetVisibility());

    EXPECT_FALSE(settings.SetDefaultCamera("mine"));
    EXPECT_STREQ(settings.GetLastErrorString(), "Unknown camera name.");
    Make("mine", mRoot);
    EXPECT_TRUE(settings.SetDefaultCamera("mine"));
    EXPECT_TRUE(settings.SetDefaultCamera("Camera Switcher"));

    KNyxCamera* camera = KNyxCamera::Create(mManager, "camera");
    camera->FieldOfView.Set(12);
    // The values go from camera to the producer camera, so the bottom view takes over the 12.
    EXPECT_TRUE(settings.CopyProducerCamera("Producer Bottom", camera));
    EXPECT_FALSE(settings.CopyProducerCamera("Producer", camera));
    EXPECT_EQ(settings.GetCameraProducerBottom()->FieldOfView.Get(), 12);

    top->GetNode()->Destroy();
    EXPECT_EQ(settings.GetCameraProducerTop(), nullptr);
    // Creating again replaces the cameras that are left, not just the lost one: the bottom
    // camera's 12 is back to 40.
    settings.CreateProducerCameras();
    EXPECT_EQ(settings.GetCameraProducerBottom()->FieldOfView.Get(), 40);
    settings.DestroyProducerCameras();
    EXPECT_EQ(settings.GetCameraSwitcher(), nullptr);
    EXPECT_EQ(mScene->FindNodeByName("Camera Switcher"), nullptr);
}
