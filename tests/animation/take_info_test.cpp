/*
 * Fills a take information record, copies it, assigns it to itself and destroys it, to show that a
 * copy has layers of its own while the thumbnail pointer is merely shared.
 */
#include "nyxfilesdk/animation/take_info.h"

#include <gtest/gtest.h>

#include <memory>

using namespace nyxsdk_cm_infra;

TEST(TakeInfo, CopiesOwnTheirLayersAndShareTheThumbnail)
{
    auto info = std::make_unique<KNyxTakeInfo>();
    info->mName = "Walk";
    info->mLocalTimeSpan.Set(1, 2);
    info->mLayers.Add(new KNyxTakeInfoLayer{"Base", 0});
    info->mLayers.Add(new KNyxTakeInfoLayer{"Arms", 3});
    info->mCurrentLayer = 1;
    auto* thumbnail = reinterpret_cast<KNyxThumbnail*>(info.get()); // never looked into
    info->SetTakeThumbnail(thumbnail);

    KNyxTakeInfo copy(*info);
    *info = *info.get();
    EXPECT_EQ(info->mLayers.GetCount(), 2);
    // The original's layers go with it, so reading Arms from the copy afterwards needs a deep
    // copy.
    info.reset();
    ASSERT_EQ(copy.mLayers.GetCount(), 2);
    EXPECT_STREQ(copy.mLayers[1]->mName, "Arms");
    EXPECT_EQ(copy.mLocalTimeSpan, KTimeSpan(1, 2));
    EXPECT_EQ(copy.GetTakeThumbnail(), thumbnail);

    copy = KNyxTakeInfo();
    EXPECT_EQ(copy.mLayers.GetCount(), 0);
    EXPECT_EQ(copy.mCurrentLayer, -1);
    EXPECT_STREQ(copy.mName, "");
}
