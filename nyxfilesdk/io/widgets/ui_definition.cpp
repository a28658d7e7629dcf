/*
 * Registers the classes that describe dialogs and copies their objects, with both kinds of clone
 * finished by one shared step.
 */
#include "nyxfilesdk/io/widgets/ui_definition.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxUIObject)
NYX_REGISTER_CLASS(KNyxUIDefinition)
NYX_REGISTER_CLASS(KNyxUIWidgetDefinition)

KNyxUIObject& KNyxUIObject::operator=(const KNyxUIObject& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxUIObject::CompleteClone(KNyxObject* clone, KNyxObject* container) const
{
    if (clone) {
        // The run-time class tells the kind of a widget, so a clone without it would lose its
        // kind.
        clone->SetRuntimeClassId(GetRuntimeClassId());
        // The clone methods pass no container to CloneObject, so the connection is made here.
        clone->ConnectDstObject(container);
    }
    return clone;
}

KNyxObject* KNyxUIDefinition::Clone(KNyxObject* container, ECloneType type) const
{
    return CompleteClone(CloneObject(*this, nullptr, type), container);
}

KNyxObject* KNyxUIWidgetDefinition::Clone(KNyxObject* container, ECloneType type) const
{
    return CompleteClone(CloneObject(*this, nullptr, type), container);
}

} // namespace nyxsdk_cm_infra
