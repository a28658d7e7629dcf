/*
 * Registers the class and leaves copying to CloneObject, which gets the caller's container and
 * clone type.
 */
#include "nyxfilesdk/geometry/procedural_geometry.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxProceduralGeometry)

KNyxObject* KNyxProceduralGeometry::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

} // namespace nyxsdk_cm_infra
