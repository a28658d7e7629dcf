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

/// What takes call the channel that they make for a property: its own name, as files know it. Where a
/// property of another group has that name already, it is the whole path, "right|bend".
KString GetNewChannelName(const KNyxProperty& property);

} // namespace nyxsdk_cm_infra
