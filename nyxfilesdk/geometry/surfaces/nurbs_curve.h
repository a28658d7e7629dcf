#pragma once

#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_knots.h"

namespace nyxsdk_cm_infra
{

/// A NURBS curve: control points with weights, and knots. Set the order first, then make the control points,
/// then fill in points and knots.
class NYXSDK_API KNyxNurbsCurve : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxNurbsCurve, KNyxGeometry)

public:
    /// Any other number stands for an open curve.
    enum EType : int { eOpen, eClosed, ePeriodic };
    enum EDimension : int { e2D = 2, e3D = 3 };

    void InitControlPoints(int count, EType type);
    using KNyxGeometry::InitControlPoints;
    /// Back to no order and no knots.
    void Reset();

    /// The degree + 1; -1 at first.
    void SetOrder(int order) { mKnots.mOrder = order; }
    int GetOrder() const { return mKnots.mOrder; }
    void SetDimension(EDimension dimension) { mDimension = dimension; }
    EDimension GetDimension() const { return mDimension; }
    EType GetType() const;

    int GetKnotCount() const;
    /// Null without control points. Ask again after a change of the order.
    double* GetKnotVector() const;
    /// -1 without control points.
    int GetSpanCount() const;

    bool IsPolyline() const { return GetOrder() == 2; }
    /// Whether the curve begins and ends at its first and last control point.
    bool FullMultiplicity() const;
    /// Whether the knots make it a chain of Bezier curves.
    bool IsBezier() const;
    /// Whether any weight differs from 1.
    bool IsRational() const { return HasWeights(*this); }

    EAttributeType GetAttributeType() const override { return eNurbsCurve; }
    KString GetTypeName() const override { return "NurbsCurve"; }
    KStringList GetTypeFlags() const override { return {}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KNyxNurbsCurve& operator=(const KNyxNurbsCurve& other);

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    EDimension mDimension = e3D;
    KNurbsKnots mKnots{.mOrder = -1};
};

} // namespace nyxsdk_cm_infra
