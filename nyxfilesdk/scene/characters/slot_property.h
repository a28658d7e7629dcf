#pragma once

#include "nyxfilesdk/objects/properties/property.h"

namespace nyxsdk_cm_infra
{

// Characters and control sets have a property for each slot that holds a node. Its user tag tells which slot
// that is; other properties have none.

constexpr int kFirstSlotTag = 1000;

/// Finds the property or creates it. A new object has none yet, which saves the search.
inline KNyxProperty MakeSlotProperty(KNyxObject& object, const char* name, int id, bool isNewObject)
{
    bool wasFound = false;
    KNyxProperty property =
        KNyxProperty::Create(&object, name, DTReferenceObject, "", !isNewObject, &wasFound);
    if (!wasFound)
        property.SetUserTag(kFirstSlotTag + id);
    return property;
}

} // namespace nyxsdk_cm_infra
