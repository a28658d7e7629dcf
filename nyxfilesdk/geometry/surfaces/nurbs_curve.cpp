/*
 * Joins the control points, which the base class keeps, with a KNurbsKnots that holds order, form
 * and knots. Knot queries pass on the current number of control points, so their results follow a
 * change of points or order without being stored.
 */
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxNurbsCurve)

/// The types of curves and the forms of knots are numbered the other way round.
static int Convert(int typeOrForm) { return int(KNurbsKnots::eOpen - unsigned(typeOrForm)); }

void KNyxNurbsCurve::InitControlPoints(int count, EType type)
{
    InitControlPoints(count);
    mKnots.Init(KNurbsKnots::EForm(Convert(type)));
}

KNyxNurbsCurve::EType KNyxNurbsCurve::GetType() const { return EType(Convert(mKnots.mForm)); }

void KNyxNurbsCurve::Reset()
{
    mKnots.mOrder = -1;
    mKnots.mKnots.Clear();
}

int KNyxNurbsCurve::GetKnotCount() const { return mKnots.GetCount(GetControlPointsCount()); }

double* KNyxNurbsCurve::GetKnotVector() const { return mKnots.GetArray(GetControlPointsCount()); }

int KNyxNurbsCurve::GetSpanCount() const { return mKnots.GetSpanCount(GetControlPointsCount()); }

// Compares neighbours exactly. A range of one knot or none, as for order 1, counts as equal.
static bool AreEqual(const double* begin, const double* end)
{
    return std::adjacent_find(begin, end, std::not_equal_to()) == end;
}

bool KNyxNurbsCurve::FullMultiplicity() const
{
    const double* knots = GetKnotVector();
    int order = GetOrder();
    // With an order of 1 or more and a control point there are more knots than the order, so both
    // ranges below stay in the array.
    if (!knots || order < 1 || GetControlPointsCount() == 0)
        return false;
    const double* end = knots + GetKnotCount();
    return AreEqual(knots, knots + order) && AreEqual(end - order + 1, end);
}

bool KNyxNurbsCurve::IsBezier() const
{
    const double* knots = GetKnotVector();
    int count = GetKnotCount();
    int degree = GetOrder() - 1;
    if (!knots || degree < 1 || (count - 2) % degree != 0)
        return false;
    // The first and last knot are left out, and the rest must come in equal groups as long as the
    // degree: a cubic open curve with 7 points has 11 knots, such as 0, 0 0 0, 1 1 1, 2 2 2, 2.
    for (int i = 1; i < count - 1; i += degree) {
        if (!AreEqual(knots + i, knots + i + degree))
            return false;
    }
    return true;
}

KNyxNurbsCurve& KNyxNurbsCurve::operator=(const KNyxNurbsCurve& other)
{
    KNyxGeometry::operator=(other);
    mDimension = other.mDimension;
    mKnots = other.mKnots;
    return *this;
}

KNyxObject* KNyxNurbsCurve::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

void KNyxNurbsCurve::Destruct(bool recursive, bool dependents)
{
    Reset();
    KNyxGeometry::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra
