#pragma once

#include "nyxfilesdk/math/vector.h"

namespace nyxsdk_cm_infra
{

/// Newell's sum: points to the side from which the polygon runs counter-clockwise, also where it is concave,
/// and is twice as long as its area. It goes about the first corner, so that a polygon far from the origin
/// loses no digits.
template <class Function>
KNyxVector4 ComputeAreaNormal(int cornerCount, Function getPoint)
{
    KNyxVector4 sum(0, 0, 0, 0);
    for (int corner = 2; corner < cornerCount; ++corner)
        sum += (getPoint(corner - 1) - getPoint(0)).CrossProduct(getPoint(corner) - getPoint(0));
    sum[3] = 0;
    return sum;
}

} // namespace nyxsdk_cm_infra
