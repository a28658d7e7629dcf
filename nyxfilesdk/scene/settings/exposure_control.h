#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// How bright pictures of a scene become: whatever properties a file gives it.
class NYXSDK_API KNyxExposureControl : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxExposureControl, KNyxObject)

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    KNyxExposureControl& operator=(const KNyxExposureControl& other);
};

} // namespace nyxsdk_cm_infra
