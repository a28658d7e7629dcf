#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

class ImageConverterBuffer;

// Pictures of converters as TIFF files, with 8 bits a channel. Both return false, with the file as it was,
// when anything fails.

/// Reads RGB and YCbCr, the latter without converting it. May remove the file when it was read.
NYXSDK_API bool ReadFromTif(const KString& fileName, ImageConverterBuffer& buffer, bool removeFile);
NYXSDK_API bool WriteToTif(const KString& fileName, bool compress, const ImageConverterBuffer& buffer);

/// False for a file whose extension is not one of TIFF.
NYXSDK_API bool IsCompressedTif(const KString& fileName);

} // namespace nyxsdk_cm_infra
