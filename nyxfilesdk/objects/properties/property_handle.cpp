/*
 * Destroys properties and pushes them to the parent instance through the page, where the id 0
 * stands for the page as a whole.
 */
#include "nyxfilesdk/objects/properties/property_handle.h"

namespace nyxsdk_cm_infra
{

bool KNyxPropertyHandle::Destroy()
{
    const KNyxPropertyPage* holder = nullptr;
    if (mPage)
        mPage->GetPropertyEntry(mId, &holder);
    if (mPage && mId == 0) {
        mPage->Destroy();
        // Other handles of this page keep their pointer and mustn't be used afterwards.
        mPage = nullptr;
    } else if (holder && holder == mPage) {
        mPage->ChangePropertyEntryState(mId, eDeleted);
        *this = KNyxPropertyHandle();
    }
    return false;
}

bool KNyxPropertyHandle::PushPropertiesToParentInstance()
{
    if (!mPage || mId != 0)
        return false;
    mPage->PushPropertiesToParentInstance();
    return true;
}

} // namespace nyxsdk_cm_infra
