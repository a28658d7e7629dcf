/*
 * Passes selection on to a collection's members and leaves copying to CloneObject.
 */
#include "nyxfilesdk/documents/collection.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCollection)

KNyxObject* KNyxCollection::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

void KNyxCollection::SetSelectedAll(bool selected)
{
    // SetSelected is virtual, so an override in a derived class also decides for each member here.
    ForEachMember<KNyxObject>([&](KNyxObject& member) { SetSelected(&member, selected); });
}

void KNyxCollection::SetSelected(KNyxObject* object, bool selected)
{
    if (object)
        object->SetSelected(selected);
}

bool KNyxCollection::GetSelected(KNyxObject* object) { return object && object->GetSelected(); }

} // namespace nyxsdk_cm_infra
