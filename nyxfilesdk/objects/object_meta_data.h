#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// Remarks on another object: a name and whatever properties are added to it. It is connected to what it
/// describes.
class NYXSDK_API KNyxObjectMetaData : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxObjectMetaData, KNyxObject)

public:
    /// Copies the names only; an instance also has the values.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override
    {
        return CloneObject(*this, container, type, EInstanceData::eAssigned);
    }
    KString GetTypeName() const override { return "ObjectMetaData"; }
};

} // namespace nyxsdk_cm_infra
