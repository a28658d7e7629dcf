#pragma once

#include "nyxfilesdk/base/containers/sorted_pairs.h"
#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// The picture that a converter function reads or makes: rows of pixels from the top one down, without gaps.
class NYXSDK_API ImageConverterBuffer
{
public:
    enum EColorSpace : int { eRGB, eYCbCr };

    ImageConverterBuffer() = default;
    ImageConverterBuffer(const ImageConverterBuffer& other) { *this = other; }
    ImageConverterBuffer& operator=(const ImageConverterBuffer& other);

    /// With a data buffer, makes room for the picture; its bytes are not set. Without one, the file that goes
    /// with the buffer holds the picture, and any size is valid. The pixel size is in bytes.
    void Init(int width, int height, bool useDataBuffer, int colorSpace = eRGB, int pixelSize = 3);
    bool IsValid() const { return mIsValid; }
    bool UseDataBuffer() const { return mUseDataBuffer; }

    int GetWidth() const { return mWidth; }
    int GetHeight() const { return mHeight; }
    int GetColorSpace() const { return mColorSpace; }
    int GetPixelSize() const { return mPixelSize; }
    /// Null without a data buffer, and when there is no memory.
    unsigned char* GetData() { return mData.get(); }
    const unsigned char* GetData() const { return mData.get(); }

    /// Whether the picture is still in the format of its original file.
    void SetOriginalFormat(bool isOriginal) { mIsOriginalFormat = isOriginal; }
    bool GetOriginalFormat() const { return mIsOriginalFormat; }
    void SetOriginalFileName(const KString& name) { mOriginalFileName = name; }
    KString GetOriginalFileName() const { return mOriginalFileName; }

private:
    size_t GetByteCount() const { return size_t(mPixelSize) * size_t(mWidth) * size_t(mHeight); }

    int mWidth = 0;
    int mHeight = 0;
    int mColorSpace = eRGB;
    int mPixelSize = 3;
    KMemoryPtr<unsigned char> mData;
    bool mIsOriginalFormat = true;
    KString mOriginalFileName;
    bool mIsValid = false;
    bool mUseDataBuffer = false;
};

/// Turns pictures of other formats into ones that scene files can hold, and back, with functions that a host
/// registers for file extensions.
class NYXSDK_API KNyxImageConverter : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxImageConverter, KNyxObject)

public:
    enum EDirection : int {
        eToBuffer,  // the file is about to be stored in a scene file
        eToPicture, // it has been read from one
    };
    /// May change the file name. Returns 0 for success.
    using KConverterFunction = int (*)(int direction, KString& fileName, ImageConverterBuffer& buffer);

    /// The extension is given without its dot, in any case. The first function for an extension stays.
    void RegisterConverterFunction(const KString& extension, KConverterFunction function);
    /// Removes one extension of the function, the first in the alphabet.
    void UnregisterConverterFunction(KConverterFunction function);

    /// Calls the function for the file's extension. False without one and when it fails.
    bool Convert(int direction, KString& fileName, ImageConverterBuffer& buffer);

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    KNyxImageConverter& operator=(const KNyxImageConverter& other);

private:
    KCharPtrSet mFunctions;
};

} // namespace nyxsdk_cm_infra
