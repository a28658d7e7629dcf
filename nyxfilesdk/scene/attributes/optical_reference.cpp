/*
 * Clones an optical reference; a copy loses its name, while clones of other types keep what
 * CloneObject gave them.
 */
#include "nyxfilesdk/scene/attributes/optical_reference.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxOpticalReference)

KNyxObject* KNyxOpticalReference::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxOpticalReference* clone = CloneObject(*this, container, type);
    if (clone && type == eCloneCopy)
        clone->SetInitialName("");
    return clone;
}

} // namespace nyxsdk_cm_infra
