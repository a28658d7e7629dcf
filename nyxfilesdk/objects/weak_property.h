#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{

/// A property of an object that others may destroy: from then on it is invalid.
class KNyxWeakProperty
{
public:
    KNyxWeakProperty() = default;
    KNyxWeakProperty(const KNyxProperty& property) : mProperty(property), mOwner(property.GetNyxObject()) {}

    KNyxProperty& Get() const
    {
        if (!mOwner)
            mProperty = KNyxProperty();
        return mProperty;
    }
    KNyxObject* GetOwner() const { return mOwner; }
    operator KNyxProperty() const { return Get(); }

private:
    mutable KNyxProperty mProperty;
    KNyxWeakPointer<KNyxObject> mOwner;
};

} // namespace nyxsdk_cm_infra
