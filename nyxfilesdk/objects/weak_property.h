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

    KNyxProperty Get() const { return mOwner ? mProperty : KNyxProperty(); }
    operator KNyxProperty() const { return Get(); }

private:
    KNyxProperty mProperty;
    KNyxWeakPointer<KNyxObject> mOwner;
};

} // namespace nyxsdk_cm_infra
