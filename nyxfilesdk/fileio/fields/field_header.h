#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/base/time/local_time.h"

namespace nyxsdk_cm_infra
{

class KNyx;

/// The resolution that the scene's current camera renders with.
struct NYXSDK_API KDefaultRenderResolution
{
    void Reset() { *this = {}; }
    /// False, with the arguments unchanged, when there is none.
    bool Get(KString& cameraName, KString& resolutionMode, double& width, double& height) const
    {
        if (mIsOK) {
            cameraName = mCameraName;
            resolutionMode = mResolutionMode;
            width = mResolutionW;
            height = mResolutionH;
        }
        return mIsOK;
    }

    bool mIsOK = false;
    KString mCameraName;
    KString mResolutionMode;
    double mResolutionW = 0;
    double mResolutionH = 0;
};

/// What the extended header of a field file tells. Readers derive from it to read fields of their own there.
class NYXSDK_API KNyxFileHeaderInfo
{
public:
    KNyxFileHeaderInfo() = default;
    KNyxFileHeaderInfo(const KNyxFileHeaderInfo&) = default;
    KNyxFileHeaderInfo& operator=(const KNyxFileHeaderInfo&) = default;
    virtual ~KNyxFileHeaderInfo() = default;
    virtual void Reset() { *this = {}; }
    /// Called while the header's block is open. False makes opening the file fail.
    virtual bool ReadExtendedHeaderInformation(KNyx*) { return true; }

    KDefaultRenderResolution mDefaultRenderResolution;
    int mFileVersion = 0; // the one to write; opening a file leaves it
    bool mCreationTimeStampPresent = false;
    kLocalTime mCreationTimeStamp;
    KString mCreator;
    bool mPLE = false;
    bool mIOPlugin = false;
};

} // namespace nyxsdk_cm_infra
