#pragma once

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

namespace nyxsdk_cm_infra
{

/// With all that is connected to the material. Null when there is none.
inline KNyxSurfaceMaterial* CopyMaterial(const KNyxSurfaceMaterial& material, KNyxObject* container)
{
    auto* copy = material.TypedClone(container, KNyxObject::eCloneCopy);
    if (!copy)
        return nullptr;
    for (int i = 0; KNyxImplementation* implementation = material.GetImplementation(i); ++i)
        copy->AddImplementation(implementation);
    copy->SetDefaultImplementation(material.GetDefaultImplementation());
    CopyPropertyConnections(material, *copy);
    return copy;
}

} // namespace nyxsdk_cm_infra
