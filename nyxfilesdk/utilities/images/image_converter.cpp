/*
 * Holds the pictures that pass between scene files and a host's converter functions, and finds the
 * function for a file by its extension. The functions are kept as integers in a set sorted by
 * extension, where 0 means that there is none. Convert passes file name and buffer on to the
 * function, which may change both.
 */
#include "nyxfilesdk/utilities/images/image_converter.h"

#include "nyxfilesdk/fileio/path.h"

#include <cstring>

namespace nyxsdk_cm_infra
{

ImageConverterBuffer& ImageConverterBuffer::operator=(const ImageConverterBuffer& other)
{
    if (this == &other)
        return *this;
    Init(other.mWidth, other.mHeight, other.mUseDataBuffer, other.mColorSpace, other.mPixelSize);
    // Either side may lack its block, for want of memory or because it uses none.
    if (mData && other.mData)
        std::memcpy(mData.get(), other.mData.get(), GetByteCount());
    // Init calls a buffer without data valid, but one that was never initialized is not, so the
    // flag has to come from the other buffer.
    mIsValid = other.mIsValid;
    mIsOriginalFormat = other.mIsOriginalFormat;
    mOriginalFileName = other.mOriginalFileName;
    return *this;
}

void ImageConverterBuffer::Init(int width, int height, bool useDataBuffer, int colorSpace, int pixelSize)
{
    // With the same shape the block and its old bytes stay. Without a block the work is done
    // again, which gives a failed allocation another chance.
    if (mData && width == mWidth && height == mHeight && useDataBuffer == mUseDataBuffer &&
        colorSpace == mColorSpace && pixelSize == mPixelSize)
        return;
    mData.reset();
    mWidth = width;
    mHeight = height;
    mUseDataBuffer = useDataBuffer;
    mColorSpace = colorSpace;
    mPixelSize = pixelSize;
    mIsValid = !useDataBuffer ||
               (width > 0 && height > 0 && pixelSize > 0 && (colorSpace == eRGB || colorSpace == eYCbCr));
    size_t byteCount = 0;
    // Failure here leaves mIsValid true, so a caller has to check GetData as well.
    if (mIsValid && useDataBuffer &&
        !__builtin_mul_overflow(size_t(width) * size_t(height), size_t(pixelSize), &byteCount) &&
        KHasMemory(byteCount))
        mData.reset(static_cast<unsigned char*>(NyxSdkMalloc(byteCount)));
}

NYX_REGISTER_CLASS(KNyxImageConverter)

void KNyxImageConverter::RegisterConverterFunction(const KString& extension, KConverterFunction function)
{
    if (function && !mFunctions.Get(extension))
        mFunctions.Add(extension, reinterpret_cast<uint64_t>(function));
}

void KNyxImageConverter::UnregisterConverterFunction(KConverterFunction function)
{
    // A function registered for two extensions takes two calls to remove.
    for (int i = 0; i < mFunctions.GetCount(); ++i) {
        if (function && mFunctions.GetFromIndex(i) == reinterpret_cast<uint64_t>(function)) {
            mFunctions.RemoveFromIndex(i);
            return;
        }
    }
}

bool KNyxImageConverter::Convert(int direction, KString& fileName, ImageConverterBuffer& buffer)
{
    const auto function =
        reinterpret_cast<KConverterFunction>(mFunctions.Get(ExtractFileExtension(fileName)));
    // The function's 0 for success becomes true here.
    return function && function(direction, fileName, buffer) == 0;
}

KNyxImageConverter& KNyxImageConverter::operator=(const KNyxImageConverter& other)
{
    if (this == &other)
        return *this;
    KNyxObject::operator=(other);
    // Otherwise extensions known just to this converter would survive the assignment.
    mFunctions.Clear();
    for (int i = 0; i < other.mFunctions.GetCount(); ++i) {
        const char* extension = nullptr;
        const uint64_t function = other.mFunctions.GetFromIndex(i, &extension);
        mFunctions.Add(extension, function);
    }
    return *this;
}

KNyxObject* KNyxImageConverter::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

} // namespace nyxsdk_cm_infra
