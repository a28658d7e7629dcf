#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/utilities/images/pixel_format.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// A picture. This class says what it looks like and copies, resizes, loads and saves it; the classes below
/// it hold the pixels.
class NYXSDK_API KNyxImage : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxImage, KNyxObject)

public:
    enum EScalingFilterMode : int { eBoxFilter, eTriangleFilter, eGaussianFilter };

    KIntegerProperty Width, Height;
    KNyxTypedProperty<KNyxImagePixelFormat::ComponentEncoding> ComponentEncoding;
    KNyxTypedProperty<KNyxImagePixelFormat::PixelEncoding> PixelEncoding;
    KNyxTypedProperty<nyxURI> Url; // the file to load from and save to when no other one is named

    KNyxImagePixelFormat GetPixelFormat() const { return {ComponentEncoding.Get(), PixelEncoding.Get()}; }

    /// Gives the picture a format and a size. It becomes black unless it takes as many bytes as before.
    bool Init(const KNyxImagePixelFormat& format, int width, int height);
    // Make the picture a copy of another one. False when there are no pixels.
    bool Init(const KNyxImage& source);
    bool Init(const KNyxImageData& source);

    // Copy a rectangle, converted into the destination's format and cut where either picture ends. False when
    // it begins outside one of them or one has no pixels.
    bool ReadTile(const KNyxImageData& destination, int destinationX, int destinationY, int x, int y,
                  int width, int height) const;
    bool ReadTile(KNyxImage& destination, int destinationX, int destinationY, int x, int y, int width,
                  int height) const;
    bool WriteTile(int x, int y, const KNyxImageData& source, int sourceX, int sourceY, int width,
                   int height);
    bool WriteTile(int x, int y, const KNyxImage& source, int sourceX, int sourceY, int width, int height);

    // Make the destination, or this picture itself, a copy of another width or height. The filter's width is
    // in pixels; 0 stands for the usual one. The copy is opaque. False for the size that the picture has.
    bool ResizeImageWidth(KNyxImage& destination, int width, EScalingFilterMode mode,
                          double filterWidth = 0) const;
    bool ResizeImageHeight(KNyxImage& destination, int height, EScalingFilterMode mode,
                           double filterWidth = 0) const;
    bool ResizeImageWidth(int width, EScalingFilterMode mode, double filterWidth = 0);
    bool ResizeImageHeight(int height, EScalingFilterMode mode, double filterWidth = 0);

    // Files are TIFF. Without a name, Url tells it.
    bool PopulateLoadSettings(KNyxObject* settings, const char* fileName) override;
    /// The picture has 8 bits and alpha then. A file whose pixels can't be read leaves none.
    bool Load(const char* fileName) override;
    bool PopulateSaveSettings(KNyxObject* settings, const char* fileName) override;
    /// False for pictures of floats. A file that can't be written whole stays as it was.
    virtual bool Save(const char* fileName) const;
    bool Save(const char* fileName) override { return std::as_const(*this).Save(fileName); }
    /// What was wrong with the file of the last Load or Save; empty when there is nothing to tell.
    const char* GetLastErrorString() const { return mFileError; }

    /// Copies the name and the picture.
    KNyxImage& operator=(const KNyxImage& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
    /// The pixels, with the format and the size that the properties tell.
    KNyxImageData Describe(const void* pixels) const;

private:
    mutable KString mFileError;

    // The first pixel, null without pixels. Each lock with pixels is followed by its release.
    virtual const void* LockRead() const { return nullptr; }
    virtual void UnlockRead() const {}
    virtual void* LockWrite() { return nullptr; }
    virtual void UnlockWrite() {}

    // Hand the pixels to a function. False without pixels.
    template <class Function>
    bool ReadPixels(Function read) const
    {
        const void* pixels = LockRead();
        const bool isDone = pixels && read(Describe(pixels));
        if (pixels)
            UnlockRead();
        return isDone;
    }
    template <class Function>
    bool WritePixels(Function write)
    {
        const void* pixels = LockWrite();
        const bool isDone = pixels && write(Describe(pixels));
        if (pixels)
            UnlockWrite();
        return isDone;
    }

    bool ReadTiff(const KString& fileName);
    bool WriteTiff(const KString& fileName) const;
    bool Resize(KNyxImage& destination, bool isWidth, int size, EScalingFilterMode mode,
                double filterWidth) const;
};

/// Base of the images that keep their pixels in one block of memory.
class NYXSDK_API KNyxBufferedImage : public KNyxImage
{
public:
    /// Makes the block fit the properties: one of another size is black. There is none for a size that is not
    /// a sound one.
    virtual void ValidateBuffer() const;

    KNyxBufferedImage& operator=(const KNyxBufferedImage& other);

protected:
    using KNyxImage::KNyxImage;
    virtual uint64_t GetLargestByteCount() const { return UINT64_MAX; }

    mutable KNyxImageData mPixels;

private:
    static void ClassId(); // hidden: no object can tell that it is one, so casts and searches don't compile

    const void* LockRead() const override;
    void* LockWrite() override;

    mutable KMemoryPtr<unsigned char> mBlock;
    mutable uint64_t mByteCount = 0;
};

/// A picture whose pixels others may use.
class NYXSDK_API KNyxRawImage : public KNyxBufferedImage
{
    NYX_OBJECT_CLASS(KNyxRawImage, KNyxBufferedImage)

public:
    // The description holds until the next call; its data is null without pixels. The numbers change nothing.
    virtual const KNyxImageData* ReadLock(int, int) const;
    virtual void ReadUnlock(const KNyxImageData*) const {}
    virtual KNyxImageData* WriteLock(int, int);
    virtual void WriteUnlock(KNyxImageData*) {}

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
};

/// A picture of less than 2 GB.
class NYXSDK_API KNyxTiledImage : public KNyxBufferedImage
{
    NYX_OBJECT_CLASS(KNyxTiledImage, KNyxBufferedImage)

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    uint64_t GetLargestByteCount() const override { return INT32_MAX; }
};

} // namespace nyxsdk_cm_infra
