/*
 * Keeps a small picture beside the object's properties in a buffer that the thumbnail owns.
 * SetSize turns the chosen size into a pixel count, SetPixelCount replaces the buffer with a
 * zeroed one, and SetThumbnailImage fills it. Copying goes through the same two last steps, so the
 * pixel count is 0 whenever there is no buffer.
 */
#include "nyxfilesdk/utilities/images/thumbnail.h"

#include "nyxfilesdk/objects/properties/property_table.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxThumbnail)

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxThumbnail::CustomHeight>, "CustomHeight", &DTInteger, 100},
    {PropertyMember<&KNyxThumbnail::CustomWidth>, "CustomWidth", &DTInteger, 100},
};

bool KNyxThumbnail::ConstructProperties(bool forceSet)
{
    KNyxObject::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxThumbnail::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    if (const auto* thumbnail = KNyxCast<KNyxThumbnail>(from))
        CopyPicture(*thumbnail);
}

void KNyxThumbnail::SetSize(EImageSize size)
{
    mSize = size;
    uint64_t count = 0;
    // The enum value is the side in pixels, so e128x128 gives 16384. A value that is none of the
    // named sizes leaves the count at 0.
    if (size == e64x64 || size == e128x128)
        count = uint64_t(size) * uint64_t(size);
    else if (size == eCustomSize)
        count = uint64_t(std::max(CustomWidth.Get(), 0)) * uint64_t(std::max(CustomHeight.Get(), 0));
    SetPixelCount(count);
}

/// Makes a black picture; none when it would be too large.
void KNyxThumbnail::SetPixelCount(uint64_t count)
{
    mImage.reset();
    // The limit keeps four bytes a pixel within 32 bits, so GetSizeInBytes() can't wrap. The old
    // buffer is already gone here, so a failure leaves no picture.
    if (count > 0 && count <= UINT32_MAX / 4 && KHasMemory(4 * count))
        mImage.reset(static_cast<unsigned char*>(NyxSdkCalloc(count, 4)));
    mPixelCount = mImage ? unsigned(count) : 0;
}

bool KNyxThumbnail::SetThumbnailImage(const unsigned char* image)
{
    if (mSize == eNotSet)
        return false;
    // The caller must supply GetSizeInBytes() bytes, which depends on the format: 128 by 128 takes
    // 49152 in RGB and 65536 otherwise. A null image leaves the pixels as they are.
    if (mImage && image)
        std::memcpy(mImage.get(), image, GetSizeInBytes());
    return true;
}

// Takes the pixel count from the other thumbnail and not from its custom width and height, which
// may have changed since its size was set. The format goes first because it decides how many bytes
// are copied.
void KNyxThumbnail::CopyPicture(const KNyxThumbnail& other)
{
    mFormat = other.mFormat;
    mSize = other.mSize;
    SetPixelCount(other.mPixelCount);
    SetThumbnailImage(other.GetThumbnailImage());
}

KNyxThumbnail& KNyxThumbnail::operator=(const KNyxThumbnail& other)
{
    // Copying from itself would free the picture before it is read.
    if (this != &other) {
        KNyxObject::operator=(other);
        CopyPropertiesFrom(other);
        CopyPicture(other);
    }
    return *this;
}

KNyxObject* KNyxThumbnail::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

} // namespace nyxsdk_cm_infra
