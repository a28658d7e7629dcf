/*
 * Copies a take information record and destroys the original, to show that layers are owned by
 * each copy while the thumbnail is a shared object. The copy then resets an animation stack, and
 * destroying the thumbnail must clear the reference in both holders.
 */
#include "nyxfilesdk/animation/takes/take_info.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"
#include "tests/scene/scene_fixture.h"

#include <memory>

using TakeInfo = SceneTest;

TEST_F(TakeInfo, CopiesOwnTheirLayersAndShareTheThumbnail)
{
    auto info = std::make_unique<KNyxTakeInfo>();
    info->mName = "Walk";
    info->mLocalTimeSpan.Set(1, 2);
    info->mLayers.Add(new KNyxTakeInfoLayer{"Base", 0});
    info->mLayers.Add(new KNyxTakeInfoLayer{"Arms", 3});
    info->mCurrentLayer = 1;
    auto* thumbnail = KNyxThumbnail::Create(mManager, "picture");
    info->SetTakeThumbnail(thumbnail);

    KNyxTakeInfo copy(*info);
    *info = *info.get();
    // Self-assignment must not free the layers before they are read, so both have to be there
    // still.
    EXPECT_EQ(info->mLayers.GetCount(), 2);
    info.reset();
    ASSERT_EQ(copy.mLayers.GetCount(), 2);
    EXPECT_STREQ(copy.mLayers[1]->mName, "Arms");
    EXPECT_EQ(copy.mLocalTimeSpan, KTimeSpan(1, 2));
    EXPECT_EQ(copy.GetTakeThumbnail(), thumbnail);

    auto* stack = KNyxAnimStack::Create(mManager, "Walk");
    stack->Reset(&copy);
    EXPECT_EQ(stack->GetTakeThumbnail(), thumbnail);
    // Neither holder owns the picture, and neither may keep a dangling pointer once it is gone.
    thumbnail->Destroy();
    EXPECT_EQ(copy.GetTakeThumbnail(), nullptr);
    EXPECT_EQ(stack->GetTakeThumbnail(), nullptr);

    copy = KNyxTakeInfo();
    EXPECT_EQ(copy.mLayers.GetCount(), 0);
    EXPECT_EQ(copy.mCurrentLayer, -1);
    EXPECT_STREQ(copy.mName, "");
}
