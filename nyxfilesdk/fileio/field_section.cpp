#include "nyxfilesdk/fileio/field_file.h"
#include "nyxfilesdk/fileio/field_file_state.h"

namespace nyxsdk_cm_infra
{

void KNyxImpl::ClearSection()
{
    mCurrentSection = -1;
    mIsWritingSection = false;
    mIsPasswordProtected = false;
    mPassword.Empty();
    mRecords.Reset();
}

void KNyx::ProjectCloseSection()
{
    if (mImpl->mIsWritingSection)
        mImpl->mRecords.EndList();
    mImpl->ClearSection();
}

} // namespace nyxsdk_cm_infra
