/*
 * Gives pictures their properties, copies and converts pixels between them, and picks the file to
 * load or save. Size and format are kept in properties; a buffered picture makes its block of
 * memory fit them at the next lock, so Init sets the properties first and the copy that follows
 * brings the memory. Tile copies between two pictures lock the source for reading, then the
 * destination for writing, and end in CopyPixels, which cuts the rectangle and converts the rows
 * where the formats differ.
 */
#include "nyxfilesdk/utilities/images/image.h"

#include "nyxfilesdk/objects/properties/property_table.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxImage)
NYX_REGISTER_CLASS(KNyxRawImage)
NYX_REGISTER_CLASS(KNyxTiledImage)

namespace
{

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    // member, name, type, default, flags, items
    {PropertyMember<&KNyxImage::Width>,             "Width",             &DTInteger},
    {PropertyMember<&KNyxImage::Height>,            "Height",            &DTInteger},
    {PropertyMember<&KNyxImage::ComponentEncoding>, "ComponentEncoding", &DTEnum, KNyxImagePixelFormat::e8Bit, eFlagNone, "8bit|16bit|32bitfloat"},
    {PropertyMember<&KNyxImage::PixelEncoding>,     "PixelEncoding",     &DTEnum, KNyxImagePixelFormat::eRGBA, eFlagNone, "RGB|RGBA|BGR|BGRA"},
    {PropertyMember<&KNyxImage::Url>,               "Url",               &DTUri},
};
// clang-format on

bool IsInside(const KNyxImageData& image, int x, int y)
{
    return x >= 0 && x < image.mWidth && y >= 0 && y < image.mHeight;
}

// The caller keeps x and y inside the picture. The factors are widened before the product: 30000
// by 30000 pixels of 4 bytes take 3.6 billion bytes, more than an int holds.
unsigned char* GetPixel(const KNyxImageData& image, int x, int y)
{
    return image.mData + (size_t(y) * size_t(image.mWidth) + size_t(x)) * size_t(image.mFormat.PixelSize());
}

bool CopyPixels(const KNyxImageData& destination, int destinationX, int destinationY,
                const KNyxImageData& source, int sourceX, int sourceY, int width, int height)
{
    if (!destination.mData || !source.mData || !IsInside(destination, destinationX, destinationY) ||
        !IsInside(source, sourceX, sourceY))
        return false;
    // A start outside either picture has been refused, so the differences are at least 1. Ten
    // pixels that go to column 95 of a picture 100 wide become five.
    width = std::min({width, destination.mWidth - destinationX, source.mWidth - sourceX});
    height = std::min({height, destination.mHeight - destinationY, source.mHeight - sourceY});
    // A negative width would turn into a huge byte count below; a height of 0 or less just skips
    // the loop.
    if (width <= 0)
        return true;

    // A picture may be copied within itself: then no row may be overwritten before its turn.
    const bool isDownwards = destination.mData == source.mData && destinationY > sourceY;
    for (int i = 0; i < height; ++i) {
        // Three rows copied one row down go in the order 2, 1, 0. In the order 0, 1, 2, row 0
        // would replace row 1 before that is read.
        const int row = isDownwards ? height - 1 - i : i;
        unsigned char* to = GetPixel(destination, destinationX, destinationY + row);
        const unsigned char* from = GetPixel(source, sourceX, sourceY + row);
        if (destination.mFormat == source.mFormat)
            std::memmove(to, from, size_t(width) * size_t(source.mFormat.PixelSize()));
        else
            destination.mFormat.ConvertData(from, source.mFormat, width, 1, to);
    }
    return true;
}

} // namespace

// ---- The object

bool KNyxImage::ConstructProperties(bool forceSet)
{
    ConstructFromTable(*this, kProperties, forceSet);
    // Also one that is made from another image begins without a size: it has no pixels yet.
    Width.Set(0, false);
    Height.Set(0, false);
    return false;
}

KNyxImage& KNyxImage::operator=(const KNyxImage& other)
{
    // Init's result is dropped: a source without pixels still hands over its size and format.
    if (this != &other) {
        KNyxObject::operator=(other);
        Init(other);
    }
    return *this;
}

KNyxObject* KNyxImage::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

// The inherited method would hand *this to CloneObject as a KNyxImage, so the class needs its own.
KNyxObject* KNyxRawImage::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

KNyxObject* KNyxTiledImage::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

// ---- Pixels

bool KNyxImage::Init(const KNyxImagePixelFormat& format, int width, int height)
{
    // An image made from another one must not go on inheriting values that fit its own pixels now.
    Width.Set(width, false);
    Height.Set(height, false);
    ComponentEncoding.Set(format.GetComponentEncoding(), false);
    PixelEncoding.Set(format.GetPixelEncoding(), false);
    // True even if there will be no memory for the pixels: a buffered picture allocates at a later
    // lock, which then yields null.
    return true;
}

bool KNyxImage::Init(const KNyxImage& source)
{
    const int width = source.Width.Get();
    const int height = source.Height.Get();
    Init(source.GetPixelFormat(), width, height);
    return WriteTile(0, 0, source, 0, 0, width, height);
}

// The source must not describe this picture's own block: when the byte count changes, the write
// lock drops that block before a pixel is copied.
bool KNyxImage::Init(const KNyxImageData& source)
{
    Init(source.mFormat, source.mWidth, source.mHeight);
    return WriteTile(0, 0, source, 0, 0, source.mWidth, source.mHeight);
}

KNyxImageData KNyxImage::Describe(const void* pixels) const
{
    // One description serves reading and writing, so const is cast away here. Whoever got it
    // through a read lock must not write to the pixels.
    return {static_cast<unsigned char*>(const_cast<void*>(pixels)), GetPixelFormat(), Width.Get(),
            Height.Get()};
}

bool KNyxImage::ReadTile(const KNyxImageData& destination, int destinationX, int destinationY, int x, int y,
                         int width, int height) const
{
    return ReadPixels([&](const KNyxImageData& source) {
        return CopyPixels(destination, destinationX, destinationY, source, x, y, width, height);
    });
}

bool KNyxImage::ReadTile(KNyxImage& destination, int destinationX, int destinationY, int x, int y, int width,
                         int height) const
{
    return destination.WriteTile(destinationX, destinationY, *this, x, y, width, height);
}

bool KNyxImage::WriteTile(int x, int y, const KNyxImageData& source, int sourceX, int sourceY, int width,
                          int height)
{
    return WritePixels([&](const KNyxImageData& destination) {
        return CopyPixels(destination, x, y, source, sourceX, sourceY, width, height);
    });
}

bool KNyxImage::WriteTile(int x, int y, const KNyxImage& source, int sourceX, int sourceY, int width,
                          int height)
{
    // The source stays locked while the destination is locked for writing. If both are the same
    // buffered picture, the two locks give the same address, by which CopyPixels knows that the
    // order of the rows matters.
    return source.ReadPixels([&](const KNyxImageData& pixels) {
        return WriteTile(x, y, pixels, sourceX, sourceY, width, height);
    });
}

void KNyxBufferedImage::ValidateBuffer() const
{
    const KNyxImageData description = Describe(nullptr);
    const uint64_t pixelSize = uint64_t(description.mFormat.PixelSize());
    uint64_t byteCount = 0;
    // The product of two positive ints always fits 64 bits, so the overflow check is needed just
    // for the pixel size. A size that can't be used counts as 0 bytes, which frees the block.
    if (description.mWidth > 0 && description.mHeight > 0 &&
        (__builtin_mul_overflow(uint64_t(description.mWidth) * uint64_t(description.mHeight), pixelSize,
                                &byteCount) ||
         byteCount > GetLargestByteCount()))
        byteCount = 0;
    if (byteCount != mByteCount) {
        mBlock.reset(); // first, so that the memory never holds both
        if (byteCount > 0 && KHasMemory(byteCount))
            mBlock.reset(static_cast<unsigned char*>(NyxSdkCalloc(byteCount, 1)));
        // After a failed allocation the count is 0, so the next call tries again.
        mByteCount = mBlock ? byteCount : 0;
    }
    // Needed also when the block stays: 100 by 50 pixels take as many bytes as 50 by 100, but
    // their rows differ.
    mPixels = description;
    mPixels.mData = mBlock.get();
}

// Reading changes the object too: mPixels is written and the block may be replaced, so threads
// that share a picture have to take turns here.
const void* KNyxBufferedImage::LockRead() const
{
    ValidateBuffer();
    return mPixels.mData;
}

void* KNyxBufferedImage::LockWrite()
{
    ValidateBuffer();
    return mPixels.mData;
}

// The block itself is not assigned: the base class ends in Init, which copies the pixels into this
// picture's own block.
KNyxBufferedImage& KNyxBufferedImage::operator=(const KNyxBufferedImage& other)
{
    KNyxImage::operator=(other);
    return *this;
}

const KNyxImageData* KNyxRawImage::ReadLock(int, int) const
{
    ValidateBuffer();
    return &mPixels;
}

// A size or format written into the description is lost at the next ValidateBuffer, which fills it
// from the properties again.
KNyxImageData* KNyxRawImage::WriteLock(int, int)
{
    ValidateBuffer();
    return &mPixels;
}

// ---- Files

bool KNyxImage::PopulateLoadSettings(KNyxObject*, const char* fileName)
{
    return !(fileName ? KString(fileName) : GetUrl()).IsEmpty();
}

bool KNyxImage::PopulateSaveSettings(KNyxObject* settings, const char* fileName)
{
    return PopulateLoadSettings(settings, fileName);
}

bool KNyxImage::Load(const char* fileName)
{
    mFileError.Empty();
    // Url stands in for null, not for an empty name: Load("") fails even when Url is set.
    const KString name = fileName ? KString(fileName) : GetUrl();
    return !name.IsEmpty() && ReadTiff(name);
}

bool KNyxImage::Save(const char* fileName) const
{
    mFileError.Empty();
    const KString name = fileName ? KString(fileName) : GetUrl();
    return !name.IsEmpty() && WriteTiff(name);
}

} // namespace nyxsdk_cm_infra
