/*
 * Checks the loading and saving of TIFF pictures, through image objects as well as through
 * ReadFromTif, WriteToTif and IsCompressedTif. Write builds input files from a KFields with plain
 * libtiff calls, so that layouts, orientations and damage can be chosen freely, while MakeImage
 * and Count supply pictures with known bytes. The files lie in the folder of the fixture, which
 * also silences the handlers of libtiff. Many checks concern failures: what is left of the image,
 * the old file and the folder when a step is refused.
 */
#include "nyxfilesdk/utilities/images/tiff_file.h"

#include "nyxfilesdk/utilities/images/image.h"
#include "nyxfilesdk/utilities/images/image_converter.h"
#include "tests/fault_injection.h"
#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>
#include <numeric>
#include <vector>

#include <tiffio.h>

using namespace nyxsdk_cm_infra;
using Format = KNyxImagePixelFormat;
using Bytes = std::vector<unsigned char>;

namespace
{

/// What a file of another program looks like.
struct KFields
{
    // By default a row has 3 * 3 = 9 bytes and the picture 45, in strips of 18, 18 and 9. Some
    // tests fill the fields by position, so their order must stay.
    int width = 3, height = 5;
    int channels = 3;
    int photometric = PHOTOMETRIC_RGB;
    // With 0, Write leaves the tag out, and the whole picture counts as one strip.
    int rowsPerStrip = 2;
    int bits = 8;
    int orientation = ORIENTATION_TOPLEFT;
    int planar = PLANARCONFIG_CONTIG;
    std::pair<int, int> subsampling = {0, 0}; // 0: not told
};

/// Bytes that count up.
Bytes Count(size_t count, int first = 0)
{
    // The values wrap after 255, so Count(30000) repeats itself every 256 bytes.
    Bytes bytes(count);
    std::iota(bytes.begin(), bytes.end(), uint8_t(first));
    return bytes;
}

} // namespace

class TiffFileTest : public ManagerTest
{
protected:
    // Damaged files are nothing to report here.
    TiffFileTest()
        : mErrorHandler(TIFFSetErrorHandler(nullptr)), mWarningHandler(TIFFSetWarningHandler(nullptr))
    {}
    ~TiffFileTest() override
    {
        // The handlers belong to the whole process; without this, later tests would run with
        // libtiff silenced.
        TIFFSetErrorHandler(mErrorHandler);
        TIFFSetWarningHandler(mWarningHandler);
    }

    /// Writes the pixels strip by strip as they are.
    std::string Write(const KFields& fields, size_t stripSize, const Bytes& pixels)
    {
        const std::string name = mFolder / "other.tif";
        TIFF* tiff = TIFFOpen(name.c_str(), "w");
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, fields.width);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, fields.height);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, fields.channels);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, fields.bits);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, fields.photometric);
        TIFFSetField(tiff, TIFFTAG_ORIENTATION, fields.orientation);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, fields.planar);
        if (fields.rowsPerStrip)
            TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, fields.rowsPerStrip);
        if (fields.subsampling.first)
            TIFFSetField(tiff, TIFFTAG_YCBCRSUBSAMPLING, fields.subsampling.first, fields.subsampling.second);
        for (size_t begin = 0, strip = 0; begin < pixels.size(); begin += stripSize, ++strip) {
            // The last strip takes what remains, and fewer pixels than the fields promise make a
            // damaged file. The copy is needed because TIFFWriteRawStrip takes a pointer to
            // non-const data.
            Bytes bytes(&pixels[begin], &pixels[std::min(begin + stripSize, pixels.size())]);
            TIFFWriteRawStrip(tiff, uint32_t(strip), bytes.data(), tmsize_t(bytes.size()));
        }
        TIFFClose(tiff);
        return name;
    }

    KNyxRawImage* MakeImage(Format format, int width, int height, const Bytes& pixels)
    {
        KNyxRawImage* image = KNyxRawImage::Create(mManager, "image");
        image->Init(format, width, height);
        // The bytes must already have the layout of the format and fit into the image. Fewer of
        // them leave the rest as Init made it.
        std::copy(pixels.begin(), pixels.end(), image->WriteLock(0, 0)->mData);
        return image;
    }

    static std::string ReadFile(const std::string& name)
    {
        std::ifstream file(name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    KTemporaryFolder mFolder;
    TIFFErrorHandler mErrorHandler, mWarningHandler;
};

TEST_F(TiffFileTest, SavesAndLoadsImages)
{
    // Pictures come back as 8-bit RGBA, with alpha 255 where none was stored. The 16-bit words are
    // 0x0909 = 9 * 257 in either byte order and so become 9.
    const struct
    {
        Format format;
        Bytes pixels, loaded;
    } cases[] = {
        {{Format::e8Bit, Format::eRGBA}, Count(16), Count(16)},
        {{Format::e8Bit, Format::eBGR},
         {3, 2, 1, 6, 5, 4, 9, 8, 7, 12, 11, 10},
         {1, 2, 3, 255, 4, 5, 6, 255, 7, 8, 9, 255, 10, 11, 12, 255}},
        {{Format::e16Bit, Format::eRGB},
         Bytes(24, 9),
         {9, 9, 9, 255, 9, 9, 9, 255, 9, 9, 9, 255, 9, 9, 9, 255}},
    };
    for (const auto& c : cases) {
        KNyxRawImage* image = MakeImage(c.format, 2, 2, c.pixels);
        image->SetUrl((mFolder / "saved.tif").c_str());
        // Null names make Save and Load use the URL set above.
        ASSERT_TRUE(image->PopulateSaveSettings(nullptr, nullptr) && image->Save(nullptr));
        ASSERT_TRUE(image->Load(nullptr));
        EXPECT_EQ(image->GetPixelFormat(), Format());
        const unsigned char* data = image->ReadLock(0, 0)->mData;
        EXPECT_EQ(Bytes(data, data + 16), c.loaded);
    }
    KNyxImage* image = KNyxImage::Create(mManager, "no pixels");
    // The second call runs when the first has returned false, so both must fail here, and likewise
    // below.
    EXPECT_FALSE(image->PopulateLoadSettings(nullptr, nullptr) || image->Load(nullptr));
    EXPECT_FALSE(image->Save((mFolder / "none.tif").c_str()) || image->Load((mFolder / "saved.tif").c_str()));
}

TEST_F(TiffFileTest, LoadsRowsFromTheTopDown)
{
    for (int rowsPerStrip : {0, 1, 2, 5}) {
        for (int orientation : {ORIENTATION_TOPLEFT, ORIENTATION_BOTLEFT}) {
            KFields fields;
            fields.rowsPerStrip = rowsPerStrip;
            fields.orientation = orientation;
            const std::string name = Write(fields, rowsPerStrip ? 9 * size_t(rowsPerStrip) : 45, Count(45));
            KNyxRawImage* image = KNyxRawImage::Create(mManager, "image");
            ASSERT_TRUE(image->Load(name.c_str()));
            for (int row = 0; row < 5; ++row) {
                // A picture with its origin at the bottom left stores its lowest row first, so row
                // 0 must begin with 9 * 4 = 36. Loaded rows are 3 * 4 = 12 bytes apart, stored
                // ones 9.
                const int storedRow = orientation == ORIENTATION_TOPLEFT ? row : 4 - row;
                EXPECT_EQ(image->ReadLock(0, 0)->mData[row * 12], 9 * storedRow) << rowsPerStrip;
            }
        }
    }
}

TEST_F(TiffFileTest, DamagedFilesLeaveNoPicture)
{
    KFields fields;
    fields.width = fields.height = 20000; // of which the file holds one strip
    KNyxRawImage* image = MakeImage({}, 1, 1, Bytes(4, 1));
    EXPECT_FALSE(image->Load((mFolder / "missing.tif").c_str()));
    // A file that cannot be opened leaves the old picture alone, whereas one that fails while it
    // is read empties the image, as the checks below show.
    EXPECT_EQ(image->Width.Get(), 1);
    const std::string name = Write(fields, 45, Count(45));
    EXPECT_FALSE(image->Load(name.c_str()));
    EXPECT_EQ(image->Width.Get(), 0);
    EXPECT_EQ(image->ReadLock(0, 0)->mData, nullptr);
    ImageConverterBuffer buffer;
    // True asks for the file to be deleted once it has been read, which a failed read must not do.
    EXPECT_FALSE(ReadFromTif(name.c_str(), buffer, true));
    EXPECT_TRUE(std::filesystem::exists(name));
}

TEST_F(TiffFileTest, FailedWritesKeepTheOldFile)
{
    const Format format(Format::e8Bit, Format::eRGB);
    KNyxRawImage* image = MakeImage(format, 100, 100, Count(30000));
    const std::string name = mFolder / "picture.tif";
    ASSERT_TRUE(image->Save(name.c_str()));
    const std::string old = ReadFile(name);

    // The result does not matter here, just that trying to save 32-bit floats leaves the file as
    // it was.
    MakeImage({Format::e32BitFloat, Format::eRGB}, 1, 1, {})->Save(name.c_str());
    EXPECT_EQ(ReadFile(name), old);

    // The end of the file, which is written last of all, finds no room.
    const bool isSaved = (KFullDisk(old.size() - 10), image->Save(name.c_str()));
    // The KFullDisk temporary lasts until the end of the full expression above, so it covers the
    // whole Save and is gone before the file is read again.
    EXPECT_FALSE(isSaved);
    EXPECT_EQ(ReadFile(name), old);
    // A single entry in the folder means that the failed writes left no partial file beside the
    // picture.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder / ""), {}), 1);
}

TEST_F(TiffFileTest, ReadsBuffersOfConverters)
{
    constexpr int kYCbCr = PHOTOMETRIC_YCBCR;
    constexpr int kContig = PLANARCONFIG_CONTIG;
    constexpr int kTop = ORIENTATION_TOPLEFT;
    // With subsampling {2, 1}, a block holds two Y, one Cb and one Cr. The bytes 0 1 2 3 thus
    // become the pixels 0 2 3 and 1 2 3. At width 3 the second block, 4 5 6 7, gives just 4 6 7,
    // and its second Y, 5, is padding.
    const struct
    {
        const char* what;
        KFields fields;
        size_t stripSize;
        Bytes stored, read; // nothing is read from files that are refused
    } cases[] = {
        {"RGB", {}, 18, Count(45), Count(45)},
        {"one strip", {3, 5, 3, PHOTOMETRIC_RGB, 0}, 45, Count(45), Count(45)},
        {"YCbCr", {3, 2, 3, kYCbCr, 1, 8, kTop, kContig, {1, 1}}, 9, Count(18), Count(18)},
        {"YCbCr without subsampling", {4, 2, 3, kYCbCr, 1}, 12, Count(24), Count(24)},
        {"two pixels share Cb and Cr",
         {3, 1, 3, kYCbCr, 1, 8, kTop, kContig, {2, 1}},
         8,
         Count(8),
         {0, 2, 3, 1, 2, 3, 4, 6, 7}},
        {"four pixels share them", {2, 2, 3, kYCbCr, 2, 8, kTop, kContig, {2, 2}}, 6, Count(6), {}},
        {"16 bits", {3, 5, 3, PHOTOMETRIC_RGB, 2, 16}, 36, Count(90), {}},
        {"channels apart", {3, 5, 3, PHOTOMETRIC_RGB, 5, 8, kTop, PLANARCONFIG_SEPARATE}, 15, Count(45), {}},
        {"YCbCr and more", {3, 1, 4, kYCbCr, 1, 8, kTop, kContig, {1, 1}}, 12, Count(12), {}},
        {"grey", {3, 5, 1, PHOTOMETRIC_MINISBLACK}, 6, Count(15), {}},
    };
    for (const auto& c : cases) {
        const std::string name = Write(c.fields, c.stripSize, c.stored);
        ImageConverterBuffer buffer;
        ASSERT_EQ(ReadFromTif(name.c_str(), buffer, true), !c.read.empty()) << c.what;
        // The file must be gone after a successful read and still there after a refusal.
        EXPECT_EQ(std::filesystem::exists(name), c.read.empty()) << c.what;
        if (!c.read.empty()) {
            // The comparison yields 0 or 1, so it relies on these being the numbers of the RGB and
            // YCbCr color spaces.
            EXPECT_EQ(buffer.GetColorSpace(), c.fields.photometric == kYCbCr) << c.what;
            EXPECT_EQ(Bytes(buffer.GetData(), buffer.GetData() + c.read.size()), c.read) << c.what;
        }
    }
}

TEST_F(TiffFileTest, WritesBuffersOfConverters)
{
    const KString name((mFolder / "buffer.TIFF").c_str());
    // Each round overwrites the same file and reads it without deleting it. The last round
    // compresses, which the copy made after the loops depends on.
    for (int colorSpace : {ImageConverterBuffer::eRGB, ImageConverterBuffer::eYCbCr}) {
        for (bool compress : {false, true}) {
            ImageConverterBuffer buffer, copy;
            buffer.Init(5, 3, true, colorSpace, 3);
            std::iota(buffer.GetData(), buffer.GetData() + 45, 1);
            ASSERT_TRUE(WriteToTif(name, compress, buffer));
            EXPECT_EQ(IsCompressedTif(name), compress);
            ASSERT_TRUE(ReadFromTif(name, copy, false));
            EXPECT_EQ(Bytes(copy.GetData(), copy.GetData() + 45), Count(45, 1));
        }
    }
    const KString other((mFolder / "buffer.png").c_str());
    std::filesystem::copy(name.Buffer(), other.Buffer());
    // The copy holds a compressed TIFF, yet the answer is no, so the ending of the name counts
    // too. The ending .TIFF in capitals was accepted above.
    EXPECT_FALSE(IsCompressedTif(other));
    EXPECT_FALSE(WriteToTif(other, true, ImageConverterBuffer()));
}

TEST_F(TiffFileTest, RefusesAtOnceWhatItsBytesCannotGive)
{
    // The fields promise 20000 * 20000 * 3 = 1.2 billion bytes, but the strip holds 30.
    const std::string name = Write({.width = 20000, .height = 20000, .rowsPerStrip = 20000}, 30, Count(30));
    const char* sharedStrips = "tests/fuzz/seeds/shared_strips.tif"; // 128 times the same one
    KNyxRawImage* image = KNyxRawImage::Create(mManager, "image");
    ImageConverterBuffer buffer;
    // The handlers from before the fixture are back, so a message from libtiff would reach the
    // captured stderr and fail the last check.
    TIFFSetErrorHandler(mErrorHandler);
    TIFFSetWarningHandler(mWarningHandler);
    testing::internal::CaptureStderr();
    {
        const KMemoryShortage largeRequests(KMemoryShortage::kNever, 16 << 20, 16 << 20);
        for (const char* file : {name.c_str(), sharedStrips}) {
            EXPECT_FALSE(image->Load(file));
            EXPECT_FALSE(ReadFromTif(file, buffer, false));
        }
        // Both files must be refused from what their bytes can hold, before a large buffer is
        // requested.
        EXPECT_EQ(largeRequests.GetRequestCount(), 0);
    }
    // The text comes from the last Load, that of the shared strips. The check would also notice if
    // that file, whose path depends on the working directory, were not found.
    EXPECT_STREQ(image->GetLastErrorString(), "The file is too short for its picture");
    // The temporary stream closes at the end of the statement, so the text is on disk before Load
    // opens the file.
    std::ofstream(name) << "no picture at all";
    EXPECT_FALSE(image->Load(name.c_str()));
    EXPECT_TRUE(KString::ViewOf(image->GetLastErrorString()).starts_with("Not a TIFF"));
    EXPECT_FALSE(std::as_const(*image).Save(name.c_str()));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}
