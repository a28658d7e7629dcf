/*
 * Checks how a video passes its file names to the textures and lights that show it, and how a
 * scene creates and updates videos for whatever names a file. Names travel when a video is
 * connected, renamed or assigned to, and again in ConnectVideos, which also takes names from
 * textures and lights. The tests read the names on both sides after such steps, so the order of
 * the steps is part of what they check.
 */
#include "nyxfilesdk/utilities/images/video.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/objects/clone_manager.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/clone_object.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

using VideoTest = ManagerTest;

TEST_F(VideoTest, HandsItsNamesToWhatShowsIt)
{
    KNyxVideo* video = KNyxVideo::Create(mManager, "Clip 1");
    KNyxTexture* first = KNyxTexture::Create(mManager, "first");
    KNyxTexture* second = KNyxTexture::Create(mManager, "second");
    KNyxLight* light = KNyxLight::Create(mManager, "light");
    first->SetFileName("old.png");
    first->ConnectSrcObject(video);
    EXPECT_EQ(first->GetFileName(), "old.png") << "A video without a name takes none away";
    EXPECT_EQ(first->GetMediaName(), "Clip 1");

    // Empty and null names are refused, and the three calls are joined by || so that a single true
    // would fail.
    EXPECT_FALSE(video->SetFileName("") || video->SetFileName(nullptr) || video->SetRelativeFileName(""));
    EXPECT_TRUE(video->SetFileName("/maps/Wood.png") && video->SetRelativeFileName("maps/wood.png"));
    EXPECT_TRUE(video->SetFileName("/maps/wood.png")) << "another file, where case counts";
    EXPECT_EQ(first->GetFileName(), "/maps/wood.png");
    EXPECT_TRUE(video->SetFileName("/maps/Wood.png"));
    EXPECT_EQ(video->GetFileName(), "/maps/Wood.png");
    EXPECT_EQ(first->GetFileName(), "/maps/Wood.png");
    // The relative name was set with a slash and comes back with a backslash.
    EXPECT_EQ(first->GetRelativeFileName(), "maps\\wood.png");

    second->ConnectSrcObject(video);
    light->ConnectSrcObject(video);
    EXPECT_EQ(second->GetRelativeFileName(), "maps\\wood.png");
    EXPECT_EQ(light->FileName.Get(), "/maps/Wood.png");
    video->SetFileName("/maps/oak.png");
    EXPECT_EQ(first->GetFileName(), "/maps/oak.png");
    // A new name reaches the texture connected first, while the second keeps what it got when it
    // was connected.
    EXPECT_EQ(second->GetFileName(), "/maps/Wood.png");

    // The copy keeps oak.png while the video moves on to elm.png. Assigning it back must restore
    // the names in the texture too, not just in the video.
    const KNyxVideo* copy = video->TypedClone(nullptr, KNyxObject::eCloneCopy);
    video->SetFileName("/maps/elm.png");
    video->SetRelativeFileName("maps/elm.png");
    *video = *copy; // as a program undoes edits
    EXPECT_EQ(first->GetFileName(), "/maps/oak.png");
    EXPECT_EQ(first->GetRelativeFileName(), "maps\\wood.png");
}

TEST_F(VideoTest, ClonesAndResets)
{
    KNyxVideo* video = KNyxVideo::Create(mManager, "clip");
    EXPECT_EQ(video->GetTypeName(), "Clip");
    EXPECT_STREQ(video->InterlaceMode.GetEnumValue(KNyxVideo::eFullEvenOdd), "FullEvenOdd");
    EXPECT_TRUE(video->GetOriginalFormat());
    video->SetFileName("/a.png");
    video->SetRelativeFileName("a.png");
    video->SetOriginalFilename("first.jpg");
    video->SetOriginalFormat(false);
    video->ImageTextureSetMipMap(true);
    video->SetInterlaceMode(KNyxVideo::eHalfOdd);
    // The extra take makes the count after Reset meaningful: it must fall back to the one called
    // Default.
    video->CreateTakeNode("Walk");
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        KNyxTexture* texture = KNyxTexture::Create(mManager, "texture");
        // The texture is given as the container, which connects the clone to it. That is how the
        // texture gets its relative name below.
        const KNyxVideo* clone = video->TypedClone(texture, type);
        EXPECT_EQ(clone->GetFileName(), "/a.png");
        EXPECT_EQ(clone->GetOriginalFilename(), "first.jpg");
        EXPECT_TRUE(clone->ImageTextureGetMipMap() && !clone->GetOriginalFormat());
        EXPECT_EQ(clone->GetInterlaceMode(), KNyxVideo::eHalfOdd);
        EXPECT_EQ(texture->GetRelativeFileName(), "a.png");
    }

    video->Reset();
    EXPECT_EQ(video->GetTakeNodeCount(), 1);
    EXPECT_STREQ(video->GetCurrentTakeNodeName(), "Default");
    EXPECT_TRUE(video->GetOriginalFormat() && !video->ImageTextureGetMipMap());
    EXPECT_EQ(video->GetOriginalFilename(), "");
    // Reset restores the settings and clears the original filename but keeps the relative name.
    EXPECT_EQ(video->GetRelativeFileName(), "a.png");
}

TEST_F(VideoTest, DocumentsGiveVideosToWhatNamesFiles)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    // Relative names count from the folder of this document: from /shots/one, the file
    // /shots/gobos/leaves.png is ..\gobos\leaves.png.
    scene->GetDocumentInfo()->SrcDocumentUrl.Set(nyxURI("/shots/one/scene.nyx"));
    KNyxTexture* named = KNyxTexture::Create(scene, "named");
    named->SetFileName("/maps/oak.png");
    KNyxTexture* empty = KNyxTexture::Create(scene, "empty");
    KNyxTexture* instance = named->TypedClone(scene);
    KNyxNode* node = KNyxNode::Create(scene, "lamp");
    KNyxLight* light = KNyxLight::Create(mManager, "light");
    node->SetNodeAttribute(light);
    light->FileName.Set("/shots/gobos/leaves.png");

    scene->ConnectVideos();
    // The second call must find the videos of the first one and add no more.
    scene->ConnectVideos();
    // One video belongs to the texture and one to the lamp. The texture without a file gets none,
    // nor does the instance, whose original has one already.
    EXPECT_EQ(scene->GetSrcObjectCount<KNyxVideo>(), 2) << "The videos end with the scene";
    ASSERT_EQ(named->GetSrcObjectCount<KNyxVideo>(), 1);
    EXPECT_STREQ(named->GetSrcObject<KNyxVideo>()->GetName(), "named");
    EXPECT_EQ(named->GetSrcObject<KNyxVideo>()->GetFileName(), "/maps/oak.png");
    EXPECT_EQ(empty->GetSrcObjectCount<KNyxVideo>(), 0);
    EXPECT_EQ(instance->GetSrcObjectCount<KNyxVideo>(), 0);
    // The video of a light hangs on its node, not on the light, and is named after the file rather
    // than after the object.
    ASSERT_EQ(node->GetSrcObjectCount<KNyxVideo>(), 1);
    KNyxVideo* gobo = node->GetSrcObject<KNyxVideo>();
    EXPECT_STREQ(gobo->GetName(), "leaves.png");
    EXPECT_EQ(gobo->GetRelativeFileName(), "..\\gobos\\leaves.png");

    light->FileName.Set("/shots/gobos/window.png");
    scene->ConnectVideos();
    // The new name of the light goes into the existing video instead of a second one.
    EXPECT_EQ(gobo->GetFileName(), "/shots/gobos/window.png");
    EXPECT_STREQ(gobo->GetName(), "leaves.png") << "Other scenes know it by this name";

    KNyxNode* other = KNyxNode::Create(scene, "other lamp");
    other->SetNodeAttribute(KNyxLight::Create(mManager, "other light"));
    other->GetLight()->FileName.Set("/shots/gobos/window.png");
    other->ConnectSrcObject(gobo);
    // This time the name changes on the video, and ConnectVideos must carry it to both lights
    // instead of putting their old name back.
    gobo->SetFileName("/found/window.png");
    scene->ConnectVideos();
    for (const KNyxNode* lamp : {node, other}) {
        EXPECT_STREQ(lamp->GetLight()->GetFileName(), "/found/window.png");
        EXPECT_EQ(lamp->GetSrcObject<KNyxVideo>(), gobo) << "Lamps may share one";
    }

    // The speed marks the video, so that the check at the end can tell whether its settings
    // outlast the lamp from which the instance was made.
    gobo->SetPlaySpeed(2);
    auto* placed = KNyxCast<KNyxNode>(KCloneNyxObject(node, scene, KNyxCloneManager::sConnectToClone, 0,
                                                      KNyxObject::eCloneInstance, {}, 255));
    node->Destroy();
    scene->ConnectVideos();
    EXPECT_EQ(placed->GetSrcObject<KNyxVideo>()->GetPlaySpeed(), 2);
}

TEST_F(VideoTest, FilmsOfInstancesKeepTheirSpeedWhenTheyAreExchanged)
{
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    KNyxTexture* screens[] = {KNyxTexture::Create(scene, "screen"), nullptr, nullptr};
    screens[0]->SetFileName("/films/sun.avi");
    scene->ConnectVideos();
    // Each screen is an instance of the one before, so the third reaches the first through the
    // second.
    for (int i : {1, 2}) {
        screens[i] =
            KNyxCast<KNyxTexture>(KCloneNyxObject(screens[i - 1], scene, KNyxCloneManager::sConnectToClone, 0,
                                                  KNyxObject::eCloneInstance, {}, 255));
    }
    screens[1]->SetFileName("/films/rain.avi");
    // The second screen must have a video already before ConnectVideos runs again.
    screens[1]->GetSrcObject<KNyxVideo>()->SetPlaySpeed(2);
    scene->ConnectVideos();
    // The last screen was not touched itself: it must take both the new film and its speed from
    // the screen it is an instance of.
    for (int i : {1, 2}) {
        ASSERT_EQ(screens[i]->GetSrcObjectCount<KNyxVideo>(), 1) << i;
        EXPECT_EQ(screens[i]->GetSrcObject<KNyxVideo>()->GetPlaySpeed(), 2) << i;
        EXPECT_EQ(screens[i]->GetFileName(), "/films/rain.avi") << i;
    }
}
