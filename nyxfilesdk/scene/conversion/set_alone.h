#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/objects/properties/property.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// The function may set properties of the object, while curves without keys keep their values.
template <class Function>
void ChangeBesideCurves(KNyxObject* owner, Function change)
{
    auto* object = KNyxCast<KNyxTakeNodeContainer>(owner);
    const int take = object ? object->GetCurrentTakeNodeIndex() : 0;
    if (take > 0)
        object->SetCurrentTakeNode(0);
    change();
    if (take > 0)
        object->SetCurrentTakeNode(take);
}

/// Curves without keys are converted by themselves.
template <class T>
void SetBesideCurves(KNyxProperty property, const T& value)
{
    ChangeBesideCurves(property.GetNyxObject(), [&] { property.Set(value); });
}

/// Instances of the property's object keep the value that they had from it: they are converted by themselves,
/// or not at all. With curves, those of the current take that have no keys get the value, too.
template <class T>
void SetAlone(KNyxProperty property, const T& value, bool withCurves = false)
{
    const T old = property.Get<T>();
    const KNyxObject& object = *property.GetNyxObject();
    std::vector<KNyxProperty> followers;
    for (int i = 0; i < object.GetReferencedByCount(); ++i) {
        const KNyxProperty follower = object.GetReferencedBy(i)->FindProperty(property.GetName());
        if (follower.IsValid() && follower.Get<T>() == old)
            followers.push_back(follower);
    }
    if (withCurves)
        property.Set(value);
    else
        SetBesideCurves(property, value);
    for (const KNyxProperty& follower : followers)
        SetBesideCurves(follower, old);
}

} // namespace nyxsdk_cm_infra
