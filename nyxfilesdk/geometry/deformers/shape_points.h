#pragma once

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/shape.h"

#include <span>

namespace nyxsdk_cm_infra
{

/// A shape doesn't move points that it lacks. This adds them to a shape with any points, as they are in the
/// geometry, before the points of both come into another order.
inline void AddPointsThatStay(KNyxShape& shape, const KNyxGeometryBase& geometry)
{
    const KLoadedContent content(shape), geometryContent(geometry);
    const std::span points(geometry.GetControlPoints(), size_t(geometry.GetControlPointsCount()));
    const size_t known = size_t(shape.GetControlPointsCount());
    if (known == 0 || known >= points.size())
        return;
    shape.SetControlPointCount(int(points.size()));
    std::ranges::copy(points.subspan(known), shape.GetControlPoints() + known);
}

} // namespace nyxsdk_cm_infra
