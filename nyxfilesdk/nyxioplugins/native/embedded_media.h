#pragma once

#include "nyxfilesdk/base/text.h"

namespace nyxsdk_cm_infra
{

class KNyxSdkManager;

/// A picture as scene files hold it: as it is, or turned into TIFF by an image converter of the host.
struct KPackedMedia
{
    KPackedMedia(KNyxSdkManager& manager, const KString& fileName);
    KPackedMedia(const KPackedMedia&) = delete;
    KPackedMedia& operator=(const KPackedMedia&) = delete;
    /// Removes what was made.
    ~KPackedMedia();

    KString mName;        // what the picture is called now
    KString mContentFile; // what holds its bytes; empty when they could not be written
    bool mIsOriginalFormat = true;
    KString mOriginalName;

private:
    bool mIsTemporary = false;
};

/// Turns the TIFF that a scene file held back into a picture of its former format, if a converter of the host
/// can, and else into a proper TIFF file. The name may change.
void UnpackMedia(KNyxSdkManager& manager, KString& fileName, const KString& originalName);

} // namespace nyxsdk_cm_infra
