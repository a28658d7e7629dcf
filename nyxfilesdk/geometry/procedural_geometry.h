#pragma once

#include "nyxfilesdk/geometry/geometry.h"

namespace nyxsdk_cm_infra
{

/// A geometry whose shape is made elsewhere.
class NYXSDK_API KNyxProceduralGeometry : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxProceduralGeometry, KNyxGeometry)

public:
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
};

} // namespace nyxsdk_cm_infra
