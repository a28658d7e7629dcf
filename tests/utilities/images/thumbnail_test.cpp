/*
 * Checks that the buffer of a thumbnail fits its size and format and that clones hold a copy of
 * their own. SetSize takes up the custom width and height, SetDataFormat chooses three or four
 * bytes per pixel, in either order, and SetThumbnailImage fills the buffer last.
 */
#include "nyxfilesdk/utilities/images/thumbnail.h"

#include "tests/objects/manager_test.h"

#include <algorithm>
#include <climits>

using namespace nyxsdk_cm_infra;

using ThumbnailTest = ManagerTest;
using Thumbnail = KNyxThumbnail;

TEST_F(ThumbnailTest, HasRoomForItsSizeInBothFormats)
{
    // Fixed sizes ignore the custom ones: 64 * 64 * 3 = 12288. The unknown size 32, empty or
    // negative dimensions and products too large for the byte count give 0 bytes and no image.
    const struct
    {
        int size, width, height;
        unsigned rgbBytes;
    } cases[] = {
        {0, 100, 100, 0},
        {64, 100, 100, 12288},
        {128, 100, 100, 49152},
        {32, 100, 100, 0},
        {-1, 100, 100, 30000},
        {-1, 7, 3, 63},
        {-1, 0, 5, 0},
        {-1, -5, -5, 0},
        {-1, INT_MAX, INT_MAX, 0},
        {-1, 0x10000, 0x10000, 0},
    };
    for (const auto& c : cases) {
        Thumbnail* thumbnail = Thumbnail::Create(mManager, "thumbnail");
        thumbnail->CustomWidth.Set(c.width);
        thumbnail->CustomHeight.Set(c.height);
        thumbnail->SetSize(Thumbnail::EImageSize(c.size));
        EXPECT_EQ(thumbnail->GetSizeInBytes(), c.rgbBytes) << c.size << " " << c.width;
        EXPECT_EQ(thumbnail->GetThumbnailImage() != nullptr, c.rgbBytes > 0);

        thumbnail->SetDataFormat(Thumbnail::eRGBA);
        const unsigned bytes = thumbnail->GetSizeInBytes();
        // The RGB sizes are multiples of 3, so dividing first loses nothing: 12288 / 3 * 4 =
        // 16384.
        EXPECT_EQ(bytes, c.rgbBytes / 3 * 4);
        const unsigned char* image = thumbnail->GetThumbnailImage();
        EXPECT_EQ(std::count(image, image + bytes, 0), bytes) << "the whole size may be read";
        // Size 0 alone refuses a picture; with size 32 or empty custom dimensions the call
        // succeeds, though there are 0 bytes to copy.
        EXPECT_EQ(thumbnail->SetThumbnailImage(std::vector<unsigned char>(bytes, 9).data()), c.size != 0);
        EXPECT_EQ(std::count(image, image + bytes, 9), bytes);
    }
}

TEST_F(ThumbnailTest, ClonesShowTheSamePicture)
{
    Thumbnail* thumbnail = Thumbnail::Create(mManager, "thumbnail");
    thumbnail->CustomWidth.Set(2);
    thumbnail->CustomHeight.Set(1);
    thumbnail->SetDataFormat(Thumbnail::eRGBA);
    thumbnail->SetSize(Thumbnail::eCustomSize);
    thumbnail->SetThumbnailImage(reinterpret_cast<const unsigned char*>("abcdefgh"));
    thumbnail->CustomWidth.Set(1000); // counts from the next SetSize on
    *thumbnail = *thumbnail;
    for (auto type : {KNyxObject::eCloneInstance, KNyxObject::eCloneCopy}) {
        const Thumbnail* clone = thumbnail->TypedClone(nullptr, type);
        // 2 * 1 * 4 = 8 bytes. Neither the assignment to itself nor the cloning may work the size
        // out anew from the width 1000.
        ASSERT_EQ(clone->GetSizeInBytes(), 8u);
        EXPECT_NE(clone->GetThumbnailImage(), thumbnail->GetThumbnailImage());
        EXPECT_TRUE(std::equal(clone->GetThumbnailImage(), clone->GetThumbnailImage() + 8, "abcdefgh"));
        EXPECT_EQ(clone->CustomWidth.Get(), 1000);
    }
}
