#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

/// How the pixels of a picture are laid out: channel after channel, without gaps. Alpha is always the fourth.
class NYXSDK_API KNyxImagePixelFormat
{
public:
    enum ComponentEncoding : int { e8Bit, e16Bit, e32BitFloat };
    enum PixelEncoding : int { eRGB, eRGBA, eBGR, eBGRA };

    constexpr KNyxImagePixelFormat() = default;
    constexpr KNyxImagePixelFormat(ComponentEncoding component, PixelEncoding pixel)
        : mComponentEncoding(component), mPixelEncoding(pixel)
    {}

    ComponentEncoding GetComponentEncoding() const { return mComponentEncoding; }
    void SetComponentEncoding(ComponentEncoding encoding) { mComponentEncoding = encoding; }
    PixelEncoding GetPixelEncoding() const { return mPixelEncoding; }
    void SetPixelEncoding(PixelEncoding encoding) { mPixelEncoding = encoding; }
    bool operator==(const KNyxImagePixelFormat&) const = default;

    // 0 for an unknown encoding.
    /// In bytes.
    int ChannelSize() const;
    /// Channels of a pixel.
    int ChannelNumber() const;
    /// In bytes.
    int PixelSize() const { return ChannelSize() * ChannelNumber(); }

    /// Converts pixels into this format. The alpha of a source without one becomes 0. Unknown encodings
    /// convert nothing.
    void ConvertData(const void* source, const KNyxImagePixelFormat& sourceFormat, int width, int height,
                     void* destination) const;

private:
    ComponentEncoding mComponentEncoding = e8Bit;
    PixelEncoding mPixelEncoding = eRGBA;
};

/// Describes pixels that belong to somebody else. The top row comes first.
struct KNyxImageData
{
    unsigned char* mData = nullptr;
    KNyxImagePixelFormat mFormat;
    int mWidth = 0;
    int mHeight = 0;
};

} // namespace nyxsdk_cm_infra
