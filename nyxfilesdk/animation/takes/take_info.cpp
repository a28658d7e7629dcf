#include "nyxfilesdk/animation/takes/take_info.h"

#include "nyxfilesdk/utilities/images/thumbnail.h"

namespace nyxsdk_cm_infra
{

KNyxTakeInfo& KNyxTakeInfo::operator=(const KNyxTakeInfo& other)
{
    mName = other.mName;
    mImportName = other.mImportName;
    mDescription = other.mDescription;
    mSelect = other.mSelect;
    mLocalTimeSpan = other.mLocalTimeSpan;
    mReferenceTimeSpan = other.mReferenceTimeSpan;
    mTime = other.mTime;
    mMode = other.mMode;
    mTakeThumbnail = other.mTakeThumbnail;
    CopyLayers(other);
    return *this;
}

void KNyxTakeInfo::CopyLayers(const KNyxTakeInfo& other)
{
    if (this == &other)
        return;
    mLayers.DeleteAndClear();
    for (const KNyxTakeInfoLayer* layer : other.mLayers)
        mLayers.Add(new KNyxTakeInfoLayer(*layer));
    mCurrentLayer = other.mCurrentLayer;
}

KNyxThumbnail* KNyxTakeInfo::GetTakeThumbnail() const { return mTakeThumbnail; }

void KNyxTakeInfo::SetTakeThumbnail(KNyxThumbnail* thumbnail) { mTakeThumbnail = thumbnail; }

} // namespace nyxsdk_cm_infra
