/*
 * Checks that scene info, thumbnails, global settings and nodes survive being written as records
 * and read again. A test fills objects or puts a block together by hand, hands a writing and a
 * reading function to ThereAndBack, and compares in the second one what came out. Settings are
 * read into another scene, mReadScene, so that values left in the source cannot satisfy a check.
 * Nodes go through ReadBack instead, once for each encoding. Two tests write values that do not
 * fit and look at how the reader refuses or replaces them.
 */
#include "tests/nyxioplugins/native/record_fixture.h"

#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"

class SceneRecords : public RecordTest
{};

TEST_F(SceneRecords, KeepWhatTheSceneInfoTells)
{
    KNyxDocumentInfo* info = mScene->GetSceneInfo();
    info->mTitle = "House";
    info->mComment = "two\nlines";
    info->OriginalApplicationName.Set("tool");
    KNyxThumbnail* thumbnail = KNyxThumbnail::Create(mManager, "");
    thumbnail->SetDataFormat(KNyxThumbnail::eRGBA);
    // Three by two pixels of four bytes make 24, as many as the text below has characters. The
    // array holds one more, the terminating null, so the comparison names 24 instead of the
    // array's size.
    thumbnail->CustomWidth.Set(3);
    thumbnail->CustomHeight.Set(2);
    thumbnail->SetSize(KNyxThumbnail::eCustomSize);
    const unsigned char pixels[] = "all of 24 bytes of image";
    thumbnail->SetThumbnailImage(pixels);
    info->SetSceneThumbnail(thumbnail);

    ThereAndBack([&](KRecordWriter& out) { WriteSceneInfo(out, info); },
                 [&](KRecordReader& in) {
                     KNyxDocumentInfo* copy = ReadSceneInfo(in);
                     ASSERT_NE(copy, nullptr);
                     EXPECT_STREQ(copy->mTitle, "House");
                     EXPECT_STREQ(copy->mComment, "two\nlines");
                     EXPECT_STREQ(copy->OriginalApplicationName.Get(), "tool");
                     ASSERT_NE(copy->GetSceneThumbnail(), nullptr);
                     EXPECT_EQ(copy->GetSceneThumbnail()->GetSizeInBytes(), 24);
                     EXPECT_EQ(std::memcmp(copy->GetSceneThumbnail()->GetThumbnailImage(), pixels, 24), 0);
                 });
}

TEST_F(SceneRecords, DontMakeRoomForAPictureThatTheFileLacks)
{
    // Claims 400 million pixels, though the block gets just three bytes. ReadThumbnail has to
    // answer with nullptr rather than with an image that the file cannot fill.
    KNyxThumbnail* thumbnail = KNyxThumbnail::Create(mManager, "");
    thumbnail->CustomWidth.Set(20'000);
    thumbnail->CustomHeight.Set(20'000);
    const unsigned char pixels[] = {1, 2, 3};
    // Puts the block together by hand, because the thumbnail object has no image of its own here.
    // Its width and height come in with the properties.
    auto write = [&](KRecordWriter& out) {
        auto block = out.OpenBlock("Thumbnail");
        out.Put("Size", int(KNyxThumbnail::eCustomSize));
        out.PutNumbers("ImageData", pixels, std::size(pixels));
        WriteProperties(out, *thumbnail);
    };
    ThereAndBack(write, [](KRecordReader& in) { EXPECT_EQ(ReadThumbnail(in), nullptr); });
}

TEST_F(SceneRecords, KeepLightTimeAndCamera)
{
    KNyxGlobalLightSettings& light = mScene->GetGlobalLightSettings();
    light.SetAmbientColor({0.1, 0.2, 0.3, 0.4});
    // Raised before the start is set, so that 2000 lies within the range. The scene read into
    // begins with the lower end, and its start must still come out as 2000.
    light.SetFogEnd(5000);
    light.SetFogStart(2000); // beyond the end that fog has at first
    light.AddShadowPlane({false, {1, 2, 3, 0}, {0, 0, 1, 0}});
    light.SetShadowIntensity(50);
    KNyxGlobalTimeSettings& times = mScene->GetGlobalTimeSettings();
    times.SetTimeMode(KTime::eFrames24);
    times.SetTimelineDefautTimeSpan({10, 20});
    times.AddTimeMarker({"in", 3, false});
    times.AddTimeMarker({"out", 7, true});
    // An index into the markers just added, so both have to be there first; 1 is "out", the one
    // that loops.
    times.SetCurrentTimeMarker(1);
    mScene->GetGlobalCameraSettings().SetDefaultCamera("Producer Top");

    ThereAndBack([&](KRecordWriter& out) { WriteSceneSettings(out, *mScene); },
                 [&](KRecordReader& in) {
                     ReadSceneSettings(in, *mReadScene);
                     KNyxGlobalLightSettings& readLight = mReadScene->GetGlobalLightSettings();
                     EXPECT_EQ(readLight.GetAmbientColor(), light.GetAmbientColor());
                     EXPECT_EQ(readLight.GetFogStart(), 2000);
                     ASSERT_EQ(readLight.GetShadowPlaneCount(), 1);
                     EXPECT_FALSE(readLight.GetShadowPlane(0)->mEnable);
                     EXPECT_EQ(readLight.GetShadowPlane(0)->mOrigin, KNyxVector4(1, 2, 3, 0));
                     EXPECT_EQ(readLight.GetShadowIntensity(), 50);
                     KNyxGlobalTimeSettings& readTimes = mReadScene->GetGlobalTimeSettings();
                     EXPECT_EQ(readTimes.GetTimeMode(), KTime::eFrames24);
                     KTimeSpan span;
                     readTimes.GetTimelineDefautTimeSpan(span);
                     EXPECT_EQ(span, KTimeSpan(10, 20));
                     ASSERT_EQ(readTimes.GetTimeMarkerCount(), 2);
                     EXPECT_STREQ(readTimes.GetTimeMarker(1)->mName, "out");
                     EXPECT_TRUE(readTimes.GetTimeMarker(1)->mLoop);
                     EXPECT_EQ(readTimes.GetCurrentTimeMarker(), 1);
                     EXPECT_STREQ(mReadScene->GetGlobalCameraSettings().GetDefaultCamera(), "Producer Top");
                 });
}

TEST_F(SceneRecords, TellWhichFrameRateTakesThePlaceOfAnImpossibleOne)
{
    // The rate goes into the file as text. 15 is kept without a notice; 59.94 gives way to 60, and
    // the notice has to name both numbers.
    struct
    {
        const char* stored;
        double rate;
        const char* notice;
    } const cases[] = {{"15", 15, ""}, {"59.94", 60, "59.94, so this one has 60"}};
    for (const auto& [stored, rate, notice] : cases) {
        auto write = [&](KRecordWriter& out) {
            auto block = out.OpenBlock("Settings");
            out.Put("FrameRate", stored);
        };
        ThereAndBack(write, [&](KRecordReader& in) {
            ReadSceneSettings(in, *mReadScene);
            EXPECT_EQ(mReadScene->GetGlobalTimeSettings().GetFrameRate(), rate);
            // An empty text is found in any string, so for 15 this check passes whatever the
            // notices say. The next one covers that case: the notices must be empty exactly when
            // none is expected.
            EXPECT_NE(in.GetNotices().View().find(notice), std::string_view::npos) << in.GetNotices();
            EXPECT_EQ(in.GetNotices().IsEmpty(), !*notice);
        });
    }
}

TEST_F(SceneRecords, KeepNodes)
{
    KNyxNode* node = KNyxNode::Create(mScene, "arm");
    node->LclTranslation.Set(nyxVectorTemplate3<double>(1, 2, 3));
    node->SetRotationPivot(KNyxNode::eSourceSet, KNyxVector4(4, 5, 6));
    node->SetShadingMode(KNyxNode::eShadingT);
    node->SetMultiLayer(true);
    node->mCullingType = KNyxNode::eCullingOnCW;
    node->SetVisibility(false);
    // Both encodings start from the same node, so a value that one of them loses shows up in its
    // own round.
    for (bool isBinary : {true, false}) {
        KNyxNode* copy = ReadBack(*node, isBinary);
        EXPECT_EQ(copy->LclTranslation.Get(), node->LclTranslation.Get());
        EXPECT_EQ(copy->GetRotationPivot(KNyxNode::eSourceSet), KNyxVector4(4, 5, 6));
        EXPECT_EQ(copy->GetShadingMode(), KNyxNode::eShadingT);
        EXPECT_EQ(copy->GetMultiTakeMode(), KNyxNode::eMultiTakeOn);
        EXPECT_TRUE(copy->GetMultiLayer());
        EXPECT_EQ(copy->mCullingType, KNyxNode::eCullingOnCW);
        EXPECT_FALSE(copy->GetVisibility());
        EXPECT_FALSE(copy->mNeedsInheritTypeFix);
    }
}
