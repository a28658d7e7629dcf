#pragma once

#include "nyxfilesdk/objects/properties/property.h"

namespace nyxsdk_cm_infra
{

/// Whether the property lies in another one.
inline bool IsNested(const KNyxProperty& property)
{
    const KNyxProperty parent = property.GetParent();
    return parent.IsValid() && !parent.IsRoot();
}

/// The property that has the channel of that name: an animated one that lies in no other, or else the oldest.
KNyxProperty FindChannelOwner(const KNyxObject& object, const char* name);

/// What takes call the channel that they make for a property: its own name, as files know it. Where another
/// one has the channel of that name, it is the whole path, "right|bend".
KString GetNewChannelName(const KNyxProperty& property);

} // namespace nyxsdk_cm_infra
