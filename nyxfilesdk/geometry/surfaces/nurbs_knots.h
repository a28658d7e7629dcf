#pragma once

#include "nyxfilesdk/base/containers/array.h"

namespace nyxsdk_cm_infra
{

class KNyxGeometryBase;

/// The knots of a NURBS curve, or of one direction of a surface. How many there are follows from the order,
/// the form and the count of control points.
struct NYXSDK_API KNurbsKnots
{
    /// Any other number stands for an open one.
    enum EForm : int { ePeriodic, eClosed, eOpen };

    /// Begins with new knots, all 0.
    void Init(EForm form);
    int GetCount(int pointCount) const;
    /// -1 without control points.
    int GetSpanCount(int pointCount) const;
    /// Has room for all knots that there are now. Null before Init, and without the memory for them.
    double* GetArray(int pointCount) const;

    int mOrder = 0; // the degree + 1
    EForm mForm = eOpen;
    mutable KArrayTemplate<double> mKnots{};
};

/// Whether any control point has a weight other than 1.
NYXSDK_API bool HasWeights(const KNyxGeometryBase& geometry);

} // namespace nyxsdk_cm_infra
