#include "nyxfilesdk/utilities/images/tiff_file.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/fileio/streams/printed_text.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/utilities/images/image.h"
#include "nyxfilesdk/utilities/images/image_converter.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <optional>

#include <tiffio.h>

// Pictures in TIFF files, by way of libtiff. It believes what a file says of its size, so no memory is taken
// for pixels before the file has shown that it can hold them (CanHoldPixels).

namespace nyxsdk_cm_infra
{

namespace
{

/// The most bytes of pixels that one byte of the file can stand for.
uint64_t GetBestRatio(int compression)
{
    switch (compression) {
    case COMPRESSION_NONE:
        return 1;
    case COMPRESSION_PACKBITS:
        return 64;
    case COMPRESSION_DEFLATE:
    case COMPRESSION_ADOBE_DEFLATE:
        return 1032;
    case COMPRESSION_LZW:
        return 4096;
    default:
        return 65536;
    }
}

/// An open TIFF file.
class KTiffFile
{
public:
    /// The text gets the first error.
    explicit KTiffFile(KString* error = nullptr) : mError(error) {}
    ~KTiffFile() { Close(); }
    KTiffFile(const KTiffFile&) = delete;
    KTiffFile& operator=(const KTiffFile&) = delete;

    bool OpenToRead(const KString& name)
    {
        // "m": a file that is mapped into memory ends the process when another one cuts it.
        return mFile.Open(name, platform::KDiskFile::eRead) && Open(name, "rm");
    }
    /// Whether the bytes of each strip or tile can give its pixels: to be asked before memory is taken for
    /// them. Some programs store equal strips once, but a large picture of such could be of any size.
    bool CanHoldPixels() const
    {
        constexpr uint64_t kMostPixelsOfSharedStrips = (64 << 20) / 4; // each takes four bytes
        const uint64_t fileSize = uint64_t(std::max<int64_t>(mFile.GetSize(), 0));
        const uint64_t ratio = GetBestRatio(Get<uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE));
        const uint32_t height = Get<uint32_t>(TIFFTAG_IMAGELENGTH, 0);
        const uint32_t rowsPerStrip = std::max(Get<uint32_t>(TIFFTAG_ROWSPERSTRIP, height), 1u);
        const bool isTiled = TIFFIsTiled(mTiff);
        const uint32_t count = isTiled ? TIFFNumberOfTiles(mTiff) : TIFFNumberOfStrips(mTiff);
        const uint64_t pixelCount = Get<uint32_t>(TIFFTAG_IMAGEWIDTH, 0) * uint64_t(height);
        uint32_t row = 0;
        uint64_t sum = 0;
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t rows = std::min(rowsPerStrip, height - row);
            row = row + rows < height ? row + rows : 0; // each plane begins anew
            const uint64_t size = isTiled ? TIFFTileSize64(mTiff) : TIFFVStripSize64(mTiff, rows);
            const uint64_t rest = fileSize - std::min(TIFFGetStrileOffset(mTiff, i), fileSize);
            const uint64_t stored = std::min(TIFFGetStrileByteCount(mTiff, i), rest);
            sum += stored;
            const bool isShared = sum > fileSize;
            if (size == 0 || stored == 0 || size / ratio > stored ||
                (isShared && pixelCount > kMostPixelsOfSharedStrips)) {
                TIFFErrorExtR(mTiff, "", "The file is too short for its picture");
                return false;
            }
        }
        return count > 0 || height == 0;
    }
    /// The file takes the place of the old one in Finish.
    bool OpenToWrite(const KString& name)
    {
        mNewFile.emplace(name);
        return mFile.Open(mNewFile->GetName(), platform::KDiskFile::eUpdate) && Open(name, "w");
    }
    /// False when something was not written. Call it only when all else worked.
    bool Finish()
    {
        // The last strip and the directory are written here.
        const bool isWritten = TIFFFlush(mTiff);
        Close();
        return isWritten && mNewFile->Finish();
    }

    operator TIFF*() const { return mTiff; }
    /// The other value when the file has no such field.
    template <class T>
    T Get(uint32_t tag, T other) const
    {
        TIFFGetField(mTiff, tag, &other);
        return other;
    }

private:
    bool Open(const KString& name, const char* mode)
    {
        TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
        if (!options)
            return false;
        TIFFOpenOptionsSetErrorHandlerExtR(options, Report, mError);
        TIFFOpenOptionsSetWarningHandlerExtR(options, Report, nullptr);
        mTiff = TIFFClientOpenExt(name, mode, this, Read, Write, Seek, CloseNothing, GetSize, nullptr,
                                  nullptr, options);
        TIFFOpenOptionsFree(options);
        return mTiff;
    }
    void Close()
    {
        if (mTiff)
            TIFFClose(std::exchange(mTiff, nullptr));
    }

    // What the TIFF library calls.
    __attribute__((format(printf, 4, 0))) static int Report(TIFF*, void* text, const char*,
                                                            const char* format, va_list arguments)
    {
        if (auto* error = static_cast<KString*>(text); error && error->IsEmpty())
            *error = KPrintedText(format, arguments).Buffer();
        return 1; // or else it is printed
    }
    static tmsize_t Read(thandle_t handle, void* buffer, tmsize_t count)
    {
        auto* self = static_cast<KTiffFile*>(handle);
        const int64_t read = self->mFile.Read(buffer, size_t(count), self->mPosition);
        self->mPosition += std::max<int64_t>(read, 0);
        return read;
    }
    static tmsize_t Write(thandle_t handle, void* buffer, tmsize_t count)
    {
        auto* self = static_cast<KTiffFile*>(handle);
        const int64_t written = self->mFile.Write(buffer, size_t(count), self->mPosition);
        self->mPosition += written;
        return written;
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int origin)
    {
        auto* self = static_cast<KTiffFile*>(handle);
        const int64_t start = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? self->mPosition : GetSize(handle);
        self->mPosition = int64_t(toff_t(start) + offset); // may wrap in a damaged file
        return toff_t(self->mPosition);
    }
    static toff_t GetSize(thandle_t handle)
    {
        return toff_t(std::max<int64_t>(static_cast<KTiffFile*>(handle)->mFile.GetSize(), 0));
    }
    static int CloseNothing(thandle_t) { return 0; }

    KString* mError;
    platform::KDiskFile mFile;
    std::optional<platform::KReplacementFile> mNewFile;
    int64_t mPosition = 0;
    TIFF* mTiff = nullptr;
};

struct KTiffFields
{
    int width, height;
    int channels, bitsPerChannel;
    int compression, photometric;
};

void SetFields(TIFF* tiff, const KTiffFields& fields)
{
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, fields.width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, fields.height);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, fields.channels);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, fields.bitsPerChannel);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, fields.compression);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, fields.photometric);
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 1);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, 72.0);
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, 72.0);
    TIFFSetField(tiff, TIFFTAG_SUBFILETYPE, 0);
    TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    if (fields.photometric == PHOTOMETRIC_YCBCR) // else half of every row is left out
        TIFFSetField(tiff, TIFFTAG_YCBCRSUBSAMPLING, 1, 1);
    if (fields.channels == 4) {
        // Readers would multiply the colours by an alpha of the other kind.
        const uint16_t alpha = EXTRASAMPLE_ASSOCALPHA;
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
    }
}

bool WriteRow(TIFF* tiff, const unsigned char* row, int y)
{
    if (TIFFWriteScanline(tiff, const_cast<unsigned char*>(row), uint32_t(y), 0) >= 0)
        return true;
    TIFFErrorExtR(tiff, "WriteFile", "failure in WriteScanline\n");
    return false;
}

/// Makes pixels of groups of two luma bytes with the Cb and Cr that they share.
void ExpandRow(const unsigned char* groups, unsigned char* pixels, int width)
{
    for (int x = 0; x < width; ++x, pixels += 3) {
        const unsigned char* group = groups + x / 2 * 4;
        pixels[0] = group[x % 2];
        pixels[1] = group[2];
        pixels[2] = group[3];
    }
}

} // namespace

// ---- Images

bool KNyxImage::ReadTiff(const KString& fileName)
{
    KTiffFile file(&mFileError);
    if (!file.OpenToRead(fileName))
        return false;
    const uint32_t width = file.Get<uint32_t>(TIFFTAG_IMAGEWIDTH, 0);
    const uint32_t height = file.Get<uint32_t>(TIFFTAG_IMAGELENGTH, 0);
    if (width > INT_MAX || height > INT_MAX)
        return false;

    const KNyxImagePixelFormat format; // 8-bit RGBA, which is what the TIFF library gives
    const bool isSound = file.CanHoldPixels();
    if (isSound)
        Init(format, int(width), int(height));
    const bool isRead =
        isSound && WritePixels([&](const KNyxImageData& pixels) {
            return pixels.mFormat == format && pixels.mWidth == int(width) && pixels.mHeight == int(height) &&
                   TIFFReadRGBAImageOriented(file, width, height, reinterpret_cast<uint32_t*>(pixels.mData),
                                             ORIENTATION_TOPLEFT, true);
        });
    if (!isRead) {
        // A damaged file may have asked for much memory: it is let go with the next lock.
        Init(format, 0, 0);
        LockRead();
    } else {
        mFileError.Empty();
    }
    return isRead;
}

bool KNyxImage::WriteTiff(const KString& fileName) const
{
    return ReadPixels([&](const KNyxImageData& pixels) {
        KNyxImagePixelFormat format = pixels.mFormat;
        if (format.GetComponentEncoding() == KNyxImagePixelFormat::e32BitFloat)
            return false;
        format.SetPixelEncoding(format.ChannelNumber() == 4 ? KNyxImagePixelFormat::eRGBA
                                                            : KNyxImagePixelFormat::eRGB);
        const size_t rowSize = size_t(format.PixelSize()) * size_t(pixels.mWidth);
        KMemoryPtr<unsigned char> row(static_cast<unsigned char*>(NyxSdkMalloc(rowSize)));
        KTiffFile file(&mFileError);
        if (!row || !file.OpenToWrite(fileName))
            return false;
        SetFields(file, {pixels.mWidth, pixels.mHeight, format.ChannelNumber(), 8 * format.ChannelSize(),
                         COMPRESSION_LZW, PHOTOMETRIC_RGB});
        for (int y = 0; y < pixels.mHeight; ++y) {
            format.ConvertData(pixels.mData + size_t(y) * rowSize, pixels.mFormat, pixels.mWidth, 1,
                               row.get());
            if (!WriteRow(file, row.get(), y))
                return false;
        }
        return file.Finish();
    });
}

// ---- Buffers of converters

static bool ReadRows(const KTiffFile& file, ImageConverterBuffer& buffer)
{
    const uint32_t width = file.Get<uint32_t>(TIFFTAG_IMAGEWIDTH, 0);
    const uint32_t height = file.Get<uint32_t>(TIFFTAG_IMAGELENGTH, 0);
    const uint32_t rowsPerStrip = std::min(file.Get<uint32_t>(TIFFTAG_ROWSPERSTRIP, height), height);
    const int samples = file.Get<uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1);
    const int photometric = file.Get<uint16_t>(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    const bool isYCbCr = photometric == PHOTOMETRIC_YCBCR;
    if (width > INT_MAX || height > INT_MAX || (photometric != PHOTOMETRIC_RGB && !isYCbCr) ||
        (isYCbCr && samples != 3) || file.Get<uint16_t>(TIFFTAG_BITSPERSAMPLE, 1) != 8 ||
        file.Get<uint16_t>(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) != PLANARCONFIG_CONTIG)
        return false;

    // Without the field the TIFF library assumes two by two, but who leaves it out stores every pixel.
    uint16_t subsampling[2] = {1, 1};
    if (isYCbCr && !TIFFGetField(file, TIFFTAG_YCBCRSUBSAMPLING, &subsampling[0], &subsampling[1]))
        TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 1, 1);
    if (subsampling[0] > 2 || subsampling[1] != 1 || !file.CanHoldPixels())
        return false;

    buffer.Init(int(width), int(height), true,
                isYCbCr ? ImageConverterBuffer::eYCbCr : ImageConverterBuffer::eRGB, samples);
    if (!buffer.GetData())
        return false;
    const size_t rowSize = size_t(width) * size_t(samples);
    const size_t groupedRowSize = (size_t(width) + 1) / 2 * 4;
    const bool isGrouped = subsampling[0] == 2;
    KMemoryPtr<unsigned char> groups;
    if (isGrouped)
        groups.reset(static_cast<unsigned char*>(NyxSdkMalloc(groupedRowSize * rowsPerStrip)));
    if (isGrouped && !groups)
        return false;

    for (uint32_t y = 0; y < height; y += rowsPerStrip) {
        unsigned char* rows = buffer.GetData() + y * rowSize;
        const uint32_t count = std::min(rowsPerStrip, height - y);
        const auto size = tmsize_t(count * (isGrouped ? groupedRowSize : rowSize));
        if (TIFFReadEncodedStrip(file, TIFFComputeStrip(file, y, 0), isGrouped ? groups.get() : rows, size) !=
            size)
            return false;
        for (uint32_t i = 0; isGrouped && i < count; ++i)
            ExpandRow(groups.get() + i * groupedRowSize, rows + i * rowSize, int(width));
    }
    return true;
}

bool ReadFromTif(const KString& fileName, ImageConverterBuffer& buffer, bool removeFile)
{
    {
        KTiffFile file;
        if (!file.OpenToRead(fileName) || !ReadRows(file, buffer))
            return false;
    }
    if (removeFile)
        KFile::Remove(fileName);
    return true;
}

bool WriteToTif(const KString& fileName, bool compress, const ImageConverterBuffer& buffer)
{
    KTiffFile file;
    if (!buffer.GetData() || !file.OpenToWrite(fileName))
        return false;
    const size_t rowSize = size_t(buffer.GetWidth()) * size_t(buffer.GetPixelSize());
    SetFields(file,
              {buffer.GetWidth(), buffer.GetHeight(), buffer.GetPixelSize(), 8,
               compress ? COMPRESSION_ADOBE_DEFLATE : COMPRESSION_NONE,
               buffer.GetColorSpace() == ImageConverterBuffer::eYCbCr ? PHOTOMETRIC_YCBCR : PHOTOMETRIC_RGB});
    for (int y = 0; y < buffer.GetHeight(); ++y) {
        if (!WriteRow(file, buffer.GetData() + size_t(y) * rowSize, y))
            return false;
    }
    return file.Finish();
}

bool IsCompressedTif(const KString& fileName)
{
    const KString extension = ExtractFileExtension(fileName);
    KTiffFile file;
    return (EqualNoCase(extension, "tif") || EqualNoCase(extension, "tiff")) && file.OpenToRead(fileName) &&
           file.Get<uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE) != COMPRESSION_NONE;
}

} // namespace nyxsdk_cm_infra
