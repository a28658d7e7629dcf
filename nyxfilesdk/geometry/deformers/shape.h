#pragma once

#include "nyxfilesdk/geometry/geometry_base.h"

namespace nyxsdk_cm_infra
{

class KNyxGeometry;

/// Control points that a geometry can be blended into; see KNyxGeometry::AddShape.
class NYXSDK_API KNyxShape : public KNyxGeometryBase
{
    NYX_OBJECT_CLASS(KNyxShape, KNyxGeometryBase)

public:
    EAttributeType GetAttributeType() const override { return eShape; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Copies the layers and the control points.
    KNyxShape& operator=(const KNyxShape& other);
    /// The geometries that hold the shape.
    const KArrayTemplate<KNyxGeometry*>& GetGeometries() const { return mGeometries; }

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KNyxGeometry;
    friend class KNyxGeometryConverter;

    KArrayTemplate<KNyxGeometry*> mGeometries;
    bool mIsPartOfCopy = false; // was made for its geometry, and ends with the last one
};

} // namespace nyxsdk_cm_infra
