#include "nyxfilesdk/fileio/field_file.h"
#include "nyxfilesdk/fileio/field_file_state.h"

namespace nyxsdk_cm_infra
{

void KNyxImpl::ClearSection()
{
    mBlock = nullptr;
    mExtensionList.reset();
    if (mMainList)
        mMainList->ResetPosition();
    mCurrentSection = -1;
    mIsWritingSection = false;
    mIsPasswordProtected = false;
    mPassword.clear();
    mRecords.Reset();
}

void KNyx::ProjectCloseSection()
{
    if (mImpl->mIsWritingSection)
        mImpl->mRecords.EndList();
    mImpl->ClearSection();
}

} // namespace nyxsdk_cm_infra
