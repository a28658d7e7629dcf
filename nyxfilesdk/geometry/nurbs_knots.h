#pragma once

#include "nyxfilesdk/base/array.h"

namespace nyxsdk_cm_infra
{

class KNyxGeometryBase;

/// The knots of a NURBS curve, or of one direction of a surface. How many there are follows from the order,
/// the form and the count of control points.
struct NYXSDK_API KNurbsKnots
{
    /// Any other number stands for an open one.
    enum EForm : int { ePeriodic, eClosed, eOpen };

    int GetCount(int pointCount) const;
    /// -1 without control points.
    int GetSpanCount(int pointCount) const;
    /// Room for as many knots as there are now; new ones are 0. Null without control points.
    double* GetArray(int pointCount) const;

    int mOrder = 0; // the degree + 1
    EForm mForm = eOpen;
    mutable KArrayTemplate<double> mKnots{};
};

/// Whether any control point has a weight other than 1.
NYXSDK_API bool HasWeights(const KNyxGeometryBase& geometry);

} // namespace nyxsdk_cm_infra
