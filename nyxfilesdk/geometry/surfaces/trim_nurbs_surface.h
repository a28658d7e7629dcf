#pragma once

#include "nyxfilesdk/geometry/geometry.h"

namespace nyxsdk_cm_infra
{

class KNyxNurbsCurve;
class KNyxNurbsSurface;

/// A closed loop in the plane of a surface's parameters: curves that are connected into it, each beginning
/// where the one before ends. Tests see the curves as the polygons of their control points, in x and y.
class NYXSDK_API KNyxBoundary : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxBoundary, KNyxGeometry)

public:
    /// Whether the loop surrounds its region; others are holes.
    KBoolProperty OuterBoundary;

    void AddCurve(KNyxNurbsCurve* curve);
    int GetCurveCount() const;
    /// Null when the index is out of range.
    KNyxNurbsCurve* GetCurve(int index);
    const KNyxNurbsCurve* GetCurve(int index) const;
    /// Destroys the curves.
    void ClearCurves();
    /// Adds copies of the other boundary's curves.
    void CopyCurves(const KNyxBoundary& other);

    /// Whether the curves can make a loop. With checkJoins, their ends must meet.
    bool IsValid(bool checkJoins = false) const;
    bool IsCounterClockwise() const;
    bool IsPointInControlHull(const KNyxVector4& point) const;
    /// A point inside, close to where the first curve begins.
    KNyxVector4 ComputePointInBoundary() const;

    EAttributeType GetAttributeType() const override { return eBoundary; }
    KString GetTypeName() const override { return "Boundary"; }
    KStringList GetTypeFlags() const override { return {}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KNyxBoundary& operator=(const KNyxBoundary& other);

protected:
    bool ConstructProperties(bool forceSet) override;
    void Reset() { OuterBoundary.Set(false); }
    /// Parallel segments never do.
    bool LineSegmentIntersect(const KNyxVector4& a1, const KNyxVector4& a2, const KNyxVector4& b1,
                              const KNyxVector4& b2) const;
};

/// A NURBS surface of which only some regions count. The surface and the boundaries of the regions are
/// connected into it. Control points and shapes are those of the surface.
class NYXSDK_API KNyxTrimNurbsSurface : public KNyxGeometry
{
    NYX_OBJECT_CLASS(KNyxTrimNurbsSurface, KNyxGeometry)

public:
    void SetNurbsSurface(const KNyxNurbsSurface* surface);
    /// Null without one.
    KNyxNurbsSurface* GetNurbsSurface();
    const KNyxNurbsSurface* GetNurbsSurface() const;
    void SetFlipNormals(bool flip) { mFlipNormals = flip; }
    bool GetFlipNormals() const { return mFlipNormals; }

    // The first boundary of a region surrounds it, the others are holes.

    /// The next boundary begins a region, as the very first one does.
    void BeginTrimRegion() { mBeginsRegion = true; }
    void EndTrimRegion() { mBeginsRegion = true; }
    bool AddBoundary(KNyxBoundary* boundary);
    int GetTrimRegionCount() const { return mRegionEnds.GetCount(); }
    /// -1 without such a region.
    int GetBoundaryCount(int region = 0) const;
    /// Null when there is none.
    KNyxBoundary* GetBoundary(int index, int region = 0);
    const KNyxBoundary* GetBoundary(int index, int region = 0) const;
    /// Destroys the boundaries.
    void ClearBoundaries();
    /// Adds copies of the other surface's boundaries, in the same regions.
    void CopyBoundaries(const KNyxTrimNurbsSurface& other);
    /// Finds the regions by the boundaries' flags, after these were connected or destroyed from outside.
    void RebuildRegions();
    bool IsValid(bool checkJoins = false) const;
    bool IsValid(int region, bool checkJoins = false) const;

    // The surface's own. Without a surface there is nothing, and the last error is 10.

    using KNyxGeometry::SetControlPointAt;
    void SetControlPointAt(const KNyxVector4& point, const KNyxVector4& normal, int index,
                           bool search = false) override;
    int GetControlPointsCount() const override;
    KNyxVector4* GetControlPoints() const override;
    /// The shape's channel belongs to both surfaces.
    int AddShape(KNyxShape* shape, const char* shapeName) override;
    void ClearShape() override;
    int GetShapeCount() const override;
    const KNyxShape* GetShape(int index) const override;
    KNyxShape* GetShape(int index) override;
    const char* GetShapeName(int index) const override;
    using KNyxGeometry::GetShapeChannel;
    KFCurve* GetShapeChannel(int index, bool createAsNeeded = false, const char* takeName = nullptr) override;

    EAttributeType GetAttributeType() const override { return eTrimNurbsSurface; }
    KString GetTypeName() const override { return "TrimNurbsSurface"; }
    KStringList GetTypeFlags() const override { return {}; }
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// The copy has boundaries of its own and the same surface.
    KNyxTrimNurbsSurface& operator=(const KNyxTrimNurbsSurface& other);

private:
    /// Fails without one.
    KNyxNurbsSurface* NeedSurface() const;
    void AddToRegions(bool beginsRegion);
    int GetFirstBoundary(int region) const { return region > 0 ? mRegionEnds[region - 1] + 1 : 0; }

    bool mFlipNormals = false;
    bool mBeginsRegion = true;
    KArrayTemplate<int> mRegionEnds; // the last boundary of each region
};

} // namespace nyxsdk_cm_infra
