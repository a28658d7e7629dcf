/*
 * Derives the counts of knots and spans from order, form and points on each call, and lets the
 * array grow to match when it is asked for.
 */
#include "nyxfilesdk/geometry/surfaces/nurbs_knots.h"

#include "nyxfilesdk/geometry/geometry_base.h"

namespace nyxsdk_cm_infra
{

void KNurbsKnots::Init(EForm form)
{
    mForm = form;
    mKnots.Clear();
    mKnots.Reserve(1); // so that there is an array whatever the order is
}

int KNurbsKnots::GetCount(int pointCount) const
{
    // Order 4 with 6 points needs 10 knots if open, 11 if closed and 13 if periodic. The sum is
    // made in 64 bits so that it can't overflow before the clamp.
    int64_t count = int64_t(pointCount) + mOrder;
    if (mForm == ePeriodic)
        count += int64_t(mOrder) - 1;
    else if (mForm == eClosed)
        ++count;
    return int(std::clamp<int64_t>(count, 0, INT32_MAX));
}

int KNurbsKnots::GetSpanCount(int pointCount) const
{
    if (pointCount <= 0)
        return -1;
    if (mForm == ePeriodic)
        return pointCount;
    return pointCount - mOrder + (mForm == eClosed ? 2 : 1);
}

double* KNurbsKnots::GetArray(int pointCount) const
{
    // The array grows but doesn't shrink here, so knots survive a lower order.
    if (mKnots.GetArray() && mKnots.GetCount() < GetCount(pointCount))
        mKnots.SetCount(GetCount(pointCount));
    return mKnots.GetCount() >= GetCount(pointCount) ? mKnots.GetArray() : nullptr;
}

bool HasWeights(const KNyxGeometryBase& geometry)
{
    const KNyxVector4* points = geometry.GetControlPoints();
    return !std::all_of(points, points + geometry.GetControlPointsCount(),
                        [](const KNyxVector4& point) { return std::abs(point[3] - 1) <= 1e-6; });
}

} // namespace nyxsdk_cm_infra
