#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

namespace nyxsdk_cm_infra
{

/// A small picture of a document or a take. Set the format and then the size before the picture: a new size
/// makes it black.
class NYXSDK_API KNyxThumbnail : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxThumbnail, KNyxObject)

public:
    /// Three bytes a pixel or, for every other value, four.
    enum EDataFormat : int { eRGB, eRGBA };
    enum EImageSize : int {
        eNotSet = 0,
        e64x64 = 64,
        e128x128 = 128,
        eCustomSize = -1, // what CustomWidth and CustomHeight hold when it is set
    };

    KIntegerProperty CustomHeight, CustomWidth;

    void SetDataFormat(EDataFormat format) { mFormat = format; }
    EDataFormat GetDataFormat() const { return mFormat; }
    void SetSize(EImageSize size);
    EImageSize GetSize() const { return mSize; }
    /// 0 without a picture: for other sizes, and for custom ones below 1 or too large.
    unsigned int GetSizeInBytes() const { return mPixelCount * (mFormat == eRGB ? 3 : 4); }
    /// Copies GetSizeInBytes() bytes. False while no size is set.
    bool SetThumbnailImage(const unsigned char* image);
    /// The thumbnail's own bytes, to be read or written; null without a picture.
    unsigned char* GetThumbnailImage() const { return mImage.get(); }

    KNyxThumbnail& operator=(const KNyxThumbnail& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    void Construct(const KNyxObject* from) override;
    bool ConstructProperties(bool forceSet) override;

private:
    void SetPixelCount(uint64_t count);
    void CopyPicture(const KNyxThumbnail& other);

    EDataFormat mFormat = eRGB;
    EImageSize mSize = eNotSet;
    unsigned int mPixelCount = 0;
    KMemoryPtr<unsigned char> mImage; // four bytes a pixel, so that the format may change
};

} // namespace nyxsdk_cm_infra
