#pragma once

#include "nyxfilesdk/objects/properties/property.h"

namespace nyxsdk_cm_infra
{

/// A property whose value is known to be a T. Classes keep their own properties as members of this type.
template <class T>
class KNyxTypedProperty : public KNyxProperty
{
public:
    KNyxTypedProperty() = default;
    KNyxTypedProperty(const KNyxProperty& property) : KNyxProperty(property) {}
    KNyxTypedProperty(const KNyxTypedProperty&) = default;
    /// Assigning an object must not bind it to the other one's properties, so its class has to say what to
    /// copy. To bind a handle anew: `KNyxProperty& handle = typed; handle = other;`
    KNyxTypedProperty& operator=(const KNyxTypedProperty&) = delete;

    /// The type's zero when there is nothing to read.
    T Get() const { return KNyxProperty::Get<T>(); }
    bool Set(const T& value, bool checkForValueEquality = true)
    {
        return KNyxProperty::Set(value, checkForValueEquality);
    }

    /// Finds the object's property of that name or creates it. A new one, or any with forceSet, gets the
    /// flags and the default. For the properties of a class see property_table.h.
    KNyxTypedProperty& Create(KNyxObject* object, const char* name, const KNyxDataType& type,
                              const T& defaultValue, bool forceSet, eNyxPropertyFlags flags = eFlagNone)
    {
        bool wasFound = false;
        KNyxProperty::operator=(KNyxProperty::Create(object, name, type, "", true, &wasFound));
        if (!wasFound || forceSet) {
            ModifyFlag(flags, true);
            Set(defaultValue, false);
        }
        return *this;
    }
    KNyxTypedProperty& Create(KNyxObject* object, const char* name, const T& defaultValue, bool forceSet)
    {
        return Create(object, name, GetNyxDataType(GetValueType<T>()), defaultValue, forceSet);
    }
};

using KBoolProperty = KNyxTypedProperty<bool>;
using KIntegerProperty = KNyxTypedProperty<int>;
using KNumberProperty = KNyxTypedProperty<double>;
using KVector2Property = KNyxTypedProperty<nyxVectorTemplate2<double>>;
using KVectorProperty = KNyxTypedProperty<nyxVectorTemplate3<double>>;
using KStringProperty = KNyxTypedProperty<KString>;

} // namespace nyxsdk_cm_infra
