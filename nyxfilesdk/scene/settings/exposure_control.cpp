/*
 * Copies an exposure control through its object base and then its properties, as the class
 * declares no fields of its own.
 */
#include "nyxfilesdk/scene/settings/exposure_control.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxExposureControl)

KNyxExposureControl& KNyxExposureControl::operator=(const KNyxExposureControl& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxExposureControl::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

} // namespace nyxsdk_cm_infra
