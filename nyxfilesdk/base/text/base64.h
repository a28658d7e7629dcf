#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

/// Turns bytes into base64 text without line breaks. Each form returns the text's length.
class NYXSDK_API KNyxBase64Encoder
{
public:
    /// Writes no terminating zero. -1, with nothing written, when the destination has fewer than
    /// (4 * size + 8) / 3 bytes or there is no source.
    int Encode(const void* source, int size, void* destination, int destinationSize);
    /// The text becomes empty when there is nothing to encode.
    int Encode(const void* source, int size, KString& text);
};

/// Turns base64 text into bytes, up to the first "=". Each form returns the count of bytes written.
class NYXSDK_API KNyxBase64Decoder
{
public:
    /// -1 for a length that is no multiple of 4, a destination below 3/4 of it, or a foreign character.
    int Decode(const void* text, int length, void* destination, int destinationSize);
    int Decode(const char* text, void* destination, int destinationSize);
};

} // namespace nyxsdk_cm_infra
