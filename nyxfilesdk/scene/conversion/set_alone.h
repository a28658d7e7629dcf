#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/properties/property.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Instances of the property's object keep the value that they had from it: they are converted by themselves,
/// or not at all.
template <class T>
void SetAlone(KNyxProperty property, const T& value)
{
    const T old = property.Get<T>();
    const KNyxObject& object = *property.GetNyxObject();
    std::vector<KNyxProperty> followers;
    for (int i = 0; i < object.GetReferencedByCount(); ++i) {
        const KNyxProperty follower = object.GetReferencedBy(i)->FindProperty(property.GetName());
        if (follower.IsValid() && follower.Get<T>() == old)
            followers.push_back(follower);
    }
    property.Set(value);
    for (KNyxProperty& follower : followers)
        follower.Set(old);
}

/// The same for a property whose curves have been converted: those without keys keep their values, too.
template <class T>
void SetConverted(const KNyxProperty& property, const T& value)
{
    auto* object = KNyxCast<KNyxTakeNodeContainer>(property.GetNyxObject());
    const int take = object ? object->GetCurrentTakeNodeIndex() : 0;
    if (take > 0)
        object->SetCurrentTakeNode(0);
    SetAlone(property, value);
    if (take > 0)
        object->SetCurrentTakeNode(take);
}

} // namespace nyxsdk_cm_infra
