/*
 * Builds the switcher's animated camera index from a table and keeps a separate list of camera
 * names, which assignment extends rather than replaces.
 */
#include "nyxfilesdk/scene/attributes/camera_switcher.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCameraSwitcher)

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxCameraSwitcher::CameraIndex>, "Camera Index", &DTInteger, 1, eFlagsAnimated},
};

bool KNyxCameraSwitcher::ConstructProperties(bool forceSet)
{
    KNyxNodeAttribute::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxCameraSwitcher& KNyxCameraSwitcher::operator=(const KNyxCameraSwitcher& other)
{
    // Inserting a vector's own range into itself is undefined, so self-assignment must stop here.
    if (this != &other) {
        // Must run before the insert, while emptiness still tells a plain copy from a merge: two
        // names plus three others clear the flag.
        mCountsSceneCameras = mCameraNames.empty() && other.mCountsSceneCameras;
        mCameraNames.insert(mCameraNames.end(), other.mCameraNames.begin(), other.mCameraNames.end());
    }
    return *this;
}

KNyxObject* KNyxCameraSwitcher::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxCameraSwitcher* clone = CloneObject(*this, container, type, EInstanceData::eAssigned);
    // The class's own assignment only merges names, so the base's is called explicitly.
    if (clone && type == eCloneCopy)
        clone->KNyxNodeAttribute::operator=(*this); // with the cuts between cameras
    return clone;
}

const char* KNyxCameraSwitcher::GetCameraName(unsigned int index) const
{
    return index < mCameraNames.size() ? mCameraNames[index].Buffer() : nullptr;
}

} // namespace nyxsdk_cm_infra
