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

/// Instances of the object keep the old value, which they inherited: they are converted by themselves, or not
/// at all. With curves, those of the current take that have no keys get the new value, too.
template <class T>
void SetAlone(KNyxProperty property, const T& value, bool withCurves = false)
{
    const T old = property.Get<T>();
    const KNyxObject& object = *property.GetNyxObject();
    std::vector<KNyxProperty> inheriting;
    for (int i = 0; i < object.GetReferencedByCount(); ++i) {
        const KNyxProperty instance = object.GetReferencedBy(i)->FindProperty(property.GetName());
        if (instance.IsValid() && instance.Get<T>() == old)
            inheriting.push_back(instance);
    }
    if (withCurves)
        property.Set(value);
    else
        SetBesideCurves(property, value);
    for (const KNyxProperty& instance : inheriting)
        SetBesideCurves(instance, old);
}

} // namespace nyxsdk_cm_infra
