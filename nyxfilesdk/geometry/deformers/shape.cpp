/*
 * Copies, clones and ends a shape, which on its end first makes the geometries that hold it let
 * go.
 */
#include "nyxfilesdk/geometry/deformers/shape.h"

#include "nyxfilesdk/geometry/geometry.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxShape)

KNyxShape& KNyxShape::operator=(const KNyxShape& other)
{
    KNyxGeometryBase::operator=(other);
    return *this;
}

KNyxObject* KNyxShape::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

void KNyxShape::Destruct(bool recursive, bool dependents)
{
    // ForgetShape has to take its geometry out of mGeometries, or the loop would not end. Taking
    // the last one each time copes with the shrinking array.
    while (mGeometries.GetCount() > 0)
        mGeometries.GetLast()->ForgetShape(this);
    KNyxGeometryBase::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra
