/*
 * Checks the pixel storage of images, the copying of rectangles between formats, cloning and
 * resizing. MakeImage fills a raw image with given bytes, and GetPixels reads an image back
 * through ReadTile, so most results are compared as plain byte lists. Sizes and formats at the
 * limits are included, since width, height and pixel size are multiplied to get the storage.
 */
#include "nyxfilesdk/utilities/images/image.h"

#include "tests/objects/manager_test.h"

#include <climits>
#include <cmath>
#include <numeric>
#include <vector>

using namespace nyxsdk_cm_infra;
using Format = KNyxImagePixelFormat;
using Bytes = std::vector<unsigned char>;

class ImageTest : public ManagerTest
{
protected:
    KNyxRawImage* MakeImage(Format format, int width, int height, const Bytes& pixels = {})
    {
        KNyxRawImage* image = KNyxRawImage::Create(mManager, "image");
        image->Init(format, width, height);
        // The image has to hold at least as many bytes as are given, as nothing here checks it.
        // With none given, the pixels stay zero.
        std::copy(pixels.begin(), pixels.end(), image->WriteLock(0, 0)->mData);
        return image;
    }

    static Bytes GetPixels(const KNyxImage& image)
    {
        Bytes pixels(size_t(image.Width.Get() * image.Height.Get() * image.GetPixelFormat().PixelSize()));
        // Reads into a buffer of the image's own size and format, so nothing is converted. The
        // extent of INT_MAX is cut down to what the image has.
        image.ReadTile({pixels.data(), image.GetPixelFormat(), image.Width.Get(), image.Height.Get()}, 0, 0,
                       0, 0, INT_MAX, INT_MAX);
        return pixels;
    }

    static constexpr Format kRGB{Format::e8Bit, Format::eRGB};
    static constexpr Format kRGBA{Format::e8Bit, Format::eRGBA};
};

TEST_F(ImageTest, HoldsAsManyPixelsAsItsSizeTells)
{
    KNyxRawImage* image = KNyxRawImage::Create(mManager, "image");
    EXPECT_EQ(image->ReadLock(0, 0)->mData, nullptr);
    EXPECT_EQ(image->GetPixelFormat(), kRGBA);
    image->Init(kRGBA, 2, 3);
    EXPECT_EQ(GetPixels(*image), Bytes(24, 0));
    // Numbers the 24 bytes from 1, so the last one is 24 and a cleared or moved buffer is noticed.
    std::iota(image->WriteLock(0, 0)->mData, image->WriteLock(0, 0)->mData + 24, 1);
    image->Init(kRGBA, 3, 2);
    EXPECT_EQ(GetPixels(*image)[23], 24) << "Another shape of as many bytes keeps them";
    // A change of the property alone must be followed too: 4 * 2 * 4 gives 32 bytes, another
    // amount than before, and they start at zero.
    image->Width.Set(4);
    EXPECT_EQ(GetPixels(*image), Bytes(32, 0));

    // Two negative sides have a positive product, 15, so each side has to be checked by itself. In
    // the last case the product is too large for 64 bits.
    const struct
    {
        Format format;
        int width, height;
        bool hasPixels;
    } cases[] = {
        {{Format::e16Bit, Format::eRGB}, 4, 4, true},
        {kRGB, 0, 5, false},
        {kRGB, -3, -5, false},
        {{Format::ComponentEncoding(7), Format::eRGB}, 4, 4, false},
        {{Format::e32BitFloat, Format::eRGBA}, INT_MAX, INT_MAX, false},
    };
    for (const auto& c : cases) {
        image->Init(c.format, c.width, c.height);
        EXPECT_EQ(image->ReadLock(0, 0)->mData != nullptr, c.hasPixels) << c.width;
    }
    KNyxTiledImage* tiled = KNyxTiledImage::Create(mManager, "tiled");
    // 40000 * 30000 * 4 is 4,800,000,000 bytes, which in 32 bits would look like 505,032,704.
    // Reading must fail rather than use such a buffer.
    tiled->Init(kRGBA, 40000, 30000); // wraps to a size that fits
    unsigned char pixel[4];
    EXPECT_FALSE(tiled->ReadTile({pixel, kRGBA, 1, 1}, 0, 0, 0, 0, 1, 1));
}

TEST_F(ImageTest, CopiesRectangles)
{
    KNyxRawImage* source = MakeImage(kRGB, 2, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    KNyxTiledImage* image = KNyxTiledImage::Create(mManager, "tiled");
    image->Init({Format::e8Bit, Format::eBGRA}, 3, 2);
    // A start outside the target fails: column 3 of a width of 3, and row -1.
    EXPECT_FALSE(image->WriteTile(3, 0, *source, 0, 0, 1, 1) || image->WriteTile(0, -1, *source, 0, 0, 1, 1));
    EXPECT_FALSE(image->WriteTile(0, 0, *source, 0, 2, 1, 1));
    EXPECT_FALSE(KNyxImage::Create(mManager, "no pixels")->ReadTile(*image, 0, 0, 0, 0, 1, 1));
    // An empty or negative extent is no error but copies nothing, as the zeros below show.
    EXPECT_TRUE(image->WriteTile(0, 0, *source, 0, 0, 0, -5));
    EXPECT_EQ(GetPixels(*image), Bytes(24, 0));
    // Copies from column 1, row 0 of the source to column 2, row 1 of the target. Of the 100 by
    // 100 pixels asked for, one fits.
    EXPECT_TRUE(source->ReadTile(*image, 2, 1, 1, 0, 100, 100));
    Bytes expected(24, 0);
    // Byte 20 is (1 * 3 + 2) * 4, the start of the target's last pixel. The source pixel 4, 5, 6
    // arrives in reverse order as BGR.
    std::copy_n(Bytes{6, 5, 4, 0}.begin(), 4, &expected[20]);
    EXPECT_EQ(GetPixels(*image), expected);

    // Within one picture, up and down.
    KNyxRawImage* rows = MakeImage(kRGB, 1, 4, {1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4});
    // Rows 0 to 2 move onto rows 1 to 3 of the same picture. Copied from the top down, row 0 would
    // overwrite row 1 before it is read and fill all the rows with 1.
    rows->WriteTile(0, 1, *rows, 0, 0, 1, 3);
    EXPECT_EQ(GetPixels(*rows), (Bytes{1, 1, 1, 1, 1, 1, 2, 2, 2, 3, 3, 3}));
    rows->WriteTile(0, 0, *rows, 0, 2, 1, 2);
    EXPECT_EQ(GetPixels(*rows), (Bytes{2, 2, 2, 3, 3, 3, 2, 2, 2, 3, 3, 3}));
}

TEST_F(ImageTest, ClonesKeepTheirPixels)
{
    const Bytes pixels{1, 2, 3, 4, 5, 6};
    KNyxRawImage* image = MakeImage(kRGB, 2, 1, pixels);
    KNyxImage* clones[] = {image->TypedClone(), image->TypedClone(nullptr, KNyxObject::eCloneCopy)};
    // Gives the original other pixels after cloning, so a clone that shared its storage would no
    // longer match.
    image->Init(kRGBA, 300, 300);
    for (const KNyxImage* clone : clones)
        EXPECT_EQ(GetPixels(*clone), pixels);
}

TEST_F(ImageTest, ChangesItsWidthAndHeight)
{
    using Image = KNyxImage;
    // Results are rounded: 200 and 101 average to 150.5, giving 151. The triangle case fits
    // weights of 1 and 1/2: (90 + 15) / 1.5 = 70 and (15 + 0 + 30.5) / 2 = 22.75, giving 23. A
    // width of NAN acts like 0, and one as narrow as 0.01 must still find a pixel for each result.
    const struct
    {
        Image::EScalingFilterMode mode;
        double filterWidth;
        Bytes source, result; // the first channel of each pixel
    } cases[] = {
        {Image::eBoxFilter, 0, {200, 101}, {200, 151, 101, 101}},
        {Image::eBoxFilter, 0, {255, 255}, {255, 255, 255, 255}},
        {Image::eGaussianFilter, 0, Bytes(4096, 255), Bytes(8, 255)},
        {Image::eBoxFilter, 0, {10, 20}, {10, 10, 20, 20, 20}},
        {Image::eTriangleFilter, 0, {90, 30, 0, 61}, {70, 23}},
        {Image::eBoxFilter, 0.01, {10, 20, 30, 40}, {10, 20, 40}},
        {Image::eBoxFilter, NAN, {10, 20}, {10, 10, 20, 20, 20}},
        {Image::eGaussianFilter, -3, {50}, {50, 50, 50}},
    };
    for (const auto& c : cases) {
        Bytes source, result;
        for (unsigned char value : c.source)
            source.insert(source.end(), {value, 0, value, 9});
        // The alpha of 9 in the source is not carried over; a resized picture is opaque.
        for (unsigned char value : c.result)
            result.insert(result.end(), {value, 0, value, 255});
        const int oldSize = int(c.source.size());
        const int newSize = int(c.result.size());

        KNyxRawImage* row = MakeImage(kRGBA, oldSize, 1, source);
        // A picture one pixel wide has the same bytes as one of one row, so one list serves for
        // both directions.
        KNyxRawImage* column = MakeImage(kRGBA, 1, oldSize, source);
        // Starts with another size and format, both of which the resize has to replace with those
        // of the result.
        KNyxRawImage* target = MakeImage(kRGB, 9, 9);
        EXPECT_TRUE(row->ResizeImageWidth(*target, newSize, c.mode, c.filterWidth));
        EXPECT_EQ(GetPixels(*target), result);
        EXPECT_EQ(GetPixels(*row), source);
        EXPECT_TRUE(column->ResizeImageHeight(newSize, c.mode, c.filterWidth));
        EXPECT_EQ(GetPixels(*column), result);
        // The height already is newSize by now, and a resize that changes nothing reports false,
        // just as sizes below 1 do. The picture must stay as it is.
        for (int size : {newSize, 0, -1}) {
            EXPECT_FALSE(column->ResizeImageHeight(size, c.mode));
            EXPECT_EQ(column->Height.Get(), newSize);
        }
    }
}

TEST_F(ImageTest, ResizesPicturesOfLargerChannels)
{
    KNyxRawImage* words = MakeImage({Format::e16Bit, Format::eRGBA}, 2, 1);
    std::fill_n(reinterpret_cast<uint16_t*>(words->WriteLock(0, 0)->mData), 8, uint16_t(1000));
    KNyxRawImage* floats = MakeImage({Format::e32BitFloat, Format::eRGBA}, 2, 1);
    std::fill_n(reinterpret_cast<float*>(floats->WriteLock(0, 0)->mData), 8, 0.25f);
    for (KNyxRawImage* image : {words, floats})
        ASSERT_TRUE(image->ResizeImageWidth(4, KNyxImage::eBoxFilter));
    // Locked again after the resize, because the pixels were replaced by those of a wider picture.
    const auto* word = reinterpret_cast<const uint16_t*>(words->ReadLock(0, 0)->mData);
    const auto* number = reinterpret_cast<const float*>(floats->ReadLock(0, 0)->mData);
    for (int i = 0; i < 16; ++i) {
        // Four pixels of four values each. Every fourth value is alpha, which becomes the full
        // value of its encoding, 65535 or 1, while the even colour stays exactly as it was.
        EXPECT_EQ(word[i], i % 4 == 3 ? 65535 : 1000);
        EXPECT_EQ(number[i], i % 4 == 3 ? 1 : 0.25f);
    }
}
