/*
 * Keeps trimming loops and the surface they trim as connected source objects, and works out
 * regions and shape tests from them on demand. A boundary joins the control points of its curves
 * into one polygon, and the tests for side, direction and inner point run on that polygon, not on
 * the true curves. The trimmed surface finds a region's loops by position: mRegionEnds holds
 * indices into the order in which boundaries were connected, so the two must change together.
 * Adding, clearing and copying do so; changes made to the connections directly need RebuildRegions
 * afterwards. Calls about control points and shapes go on to the connected NURBS surface.
 */
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"

#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <cmath>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxBoundary)
NYX_REGISTER_CLASS(KNyxTrimNurbsSurface)

// Boundaries

static constexpr KNyxPropertyRow kBoundaryProperties[] = {
    {PropertyMember<&KNyxBoundary::OuterBoundary>, "OuterBoundary", &DTBool, false, eFlagNone},
};

bool KNyxBoundary::ConstructProperties(bool forceSet)
{
    KNyxGeometry::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kBoundaryProperties, forceSet);
}

void KNyxBoundary::AddCurve(KNyxNurbsCurve* curve)
{
    if (curve)
        ConnectSrcObject(curve);
}

int KNyxBoundary::GetCurveCount() const { return GetSrcObjectCount<KNyxNurbsCurve>(); }

KNyxNurbsCurve* KNyxBoundary::GetCurve(int index) { return GetSrcObject<KNyxNurbsCurve>(index); }

const KNyxNurbsCurve* KNyxBoundary::GetCurve(int index) const { return GetSrcObject<KNyxNurbsCurve>(index); }

void KNyxBoundary::ClearCurves()
{
    // Runs from the last curve to the first, because a destroyed curve drops out of the list and
    // would shift the indices of those behind it.
    for (int i = GetCurveCount() - 1; i >= 0; --i) {
        if (KNyxNurbsCurve* curve = GetCurve(i)) // one may have been there twice
            curve->Destroy();
    }
}

void KNyxBoundary::CopyCurves(const KNyxBoundary& other)
{
    // The count is taken before the first copy is connected, so copying a boundary into itself
    // doubles its curves instead of running on without end.
    for (int i = 0, count = other.GetCurveCount(); i < count; ++i)
        AddCurve(other.GetCurve(i)->TypedClone(nullptr, eCloneCopy));
}

KNyxBoundary& KNyxBoundary::operator=(const KNyxBoundary& other)
{
    // Without this, a boundary assigned to itself would destroy its curves before copying them.
    if (this == &other)
        return *this;
    ClearCurves();
    CopyCurves(other);
    KNyxGeometry::operator=(other);
    return *this;
}

KNyxObject* KNyxBoundary::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

// Their shape

namespace
{

constexpr double kVertical = 1e-10; // the width of an edge that counts as vertical

KNyxVector4 GetDirection(const KNyxVector4& from, const KNyxVector4& to)
{
    KNyxVector4 direction = to - from;
    direction.Normalize();
    return direction;
}

bool AreParallel(const KNyxVector4& a, const KNyxVector4& b) { return a == b || a == -b; }

bool IsVertical(const KNyxVector4& a, const KNyxVector4& b) { return std::abs(b[0] - a[0]) <= kVertical; }

// Accepts the limits in either order and counts both of them as between.
bool IsBetween(double value, double a, double b)
{
    return std::min(a, b) <= value && value <= std::max(a, b);
}

/// The control points of all curves, which make a ring.
std::vector<KNyxVector4> GetControlPolygon(const KNyxBoundary& boundary)
{
    // Where two curves meet, the shared point is in the list twice, so callers must cope with
    // edges of length 0. The edge from the last point back to the first is not stored either;
    // callers that need it add it themselves.
    std::vector<KNyxVector4> polygon;
    for (int i = 0; i < boundary.GetCurveCount(); ++i) {
        const KNyxNurbsCurve* curve = boundary.GetCurve(i);
        const KNyxVector4* points = curve->GetControlPoints();
        polygon.insert(polygon.end(), points, points + curve->GetControlPointsCount());
    }
    return polygon;
}

} // namespace

// Meets the two endless lines y = slope * x + height, then checks that the meeting point lies
// within both segments, ends included. For (0,0)-(2,2) and (0,2)-(2,0) the slopes are 1 and -1 and
// the heights 0 and 2, so x = (2 - 0) / (1 + 1) = 1 and y = -1 * 1 + 2 = 1, which is within both.
bool KNyxBoundary::LineSegmentIntersect(const KNyxVector4& a1, const KNyxVector4& a2, const KNyxVector4& b1,
                                        const KNyxVector4& b2) const
{
    if (AreParallel(GetDirection(a1, a2), GetDirection(b1, b2)))
        return false;
    double aSlope = (a2[1] - a1[1]) / (a2[0] - a1[0]);
    double bSlope = (b2[1] - b1[1]) / (b2[0] - b1[0]);
    double aHeight = a1[1] - aSlope * a1[0]; // at x = 0
    double bHeight = b1[1] - bSlope * b1[0];
    double x = (bHeight - aHeight) / (aSlope - bSlope);
    // A vertical segment has no usable slope or height, so the x computed above means nothing for
    // it. Its own x is taken instead, and y below comes from the line of the other segment.
    if (IsVertical(a1, a2))
        x = a2[0];
    else if (IsVertical(b1, b2))
        x = b2[0];
    double y = IsVertical(b1, b2) ? aSlope * x + aHeight : bSlope * x + bHeight;
    return IsBetween(x, a1[0], a2[0]) && IsBetween(x, b1[0], b2[0]) && IsBetween(y, a1[1], a2[1]) &&
           IsBetween(y, b1[1], b2[1]);
}

bool KNyxBoundary::IsPointInControlHull(const KNyxVector4& point) const
{
    // A ray that goes up from a point inside leaves the loop an odd number of times. Where it meets a corner,
    // only one of the two edges may count.
    std::vector<KNyxVector4> polygon = GetControlPolygon(*this);
    bool isInside = false;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const KNyxVector4& a = polygon[i];
        const KNyxVector4& b = polygon[i + 1 < polygon.size() ? i + 1 : 0];
        // A point on a vertical edge counts as inside at once, since the crossing test below
        // passes over edges whose ends have the same x. Comparing a[1] with b[1] leaves out the
        // edges of length 0 that double points make.
        if (IsVertical(a, b) && IsVertical(a, point) && IsBetween(point[1], a[1], b[1]) && a[1] != b[1])
            return true;
        // An end at the point's own x counts as left of it, which settles corners. As the ends are
        // on different sides, b[0] - a[0] can't be 0. In the square (0,0), (2,0), (2,2), (0,2),
        // the point (1,1) is above the bottom edge and below the top one: one change, so inside.
        // For (1,3) neither edge changes anything, so it is outside.
        if ((a[0] <= point[0]) != (b[0] <= point[0]))
            isInside ^= point[1] <= std::lerp(a[1], b[1], (point[0] - a[0]) / (b[0] - a[0]));
    }
    return isInside;
}

// Takes a small step from the first point along the line that halves the angle between its two
// edges. Where the corner bends inwards that direction leads out of the loop, and the step is
// taken the other way. An empty loop gives a default vector, and one whose points all coincide
// gives that point.
KNyxVector4 KNyxBoundary::ComputePointInBoundary() const
{
    std::vector<KNyxVector4> polygon = GetControlPolygon(*this);
    if (polygon.empty())
        return {};
    // The loop may end with its first point, and curves meet in double points.
    const KNyxVector4& start = polygon.front();
    auto isElsewhere = [&](const KNyxVector4& point) { return !(point == start); };
    auto next = std::find_if(polygon.begin(), polygon.end(), isElsewhere);
    auto previous = std::find_if(polygon.rbegin(), polygon.rend(), isElsewhere);
    if (next == polygon.end())
        return start;

    KNyxVector4 toNext = GetDirection(start, *next);
    KNyxVector4 toPrevious = GetDirection(start, *previous);
    KNyxVector4 inward = toNext + toPrevious;
    inward.Normalize();
    // Edges in line with each other either cancel out in the sum or give a direction along the
    // edge itself, so a direction at right angles to the next edge replaces it.
    if (AreParallel(toNext, toPrevious))
        inward = {-toNext[1], toNext[0], 0};
    // The step is 0.01 in parameter units, whatever the size of the loop. From the corner (0,0) of
    // a square with side 2 it leads to about (0.007, 0.007).
    inward *= 0.01;
    inward[3] = 0;
    KNyxVector4 candidate = start + inward;
    return IsPointInControlHull(candidate) ? candidate : start - inward;
}

bool KNyxBoundary::IsCounterClockwise() const
{
    std::vector<KNyxVector4> polygon = GetControlPolygon(*this);
    double area = 0;
    // Sums the triangles that fan out from the first point; each z is twice the triangle's signed
    // area, so parts outside a concave loop cancel out. The square (0,0), (2,0), (2,2), (0,2)
    // gives 4 + 4 = 8. Fewer than three points give 0, hence false.
    for (size_t i = 1; i + 1 < polygon.size(); ++i)
        area += (polygon[i] - polygon[0]).CrossProduct(polygon[i + 1] - polygon[0])[2];
    return area > 0;
}

bool KNyxBoundary::IsValid(bool checkJoins) const
{
    int count = GetCurveCount();
    for (int i = 0; i < count; ++i) {
        const KNyxNurbsCurve* curve = GetCurve(i);
        bool isOpen =
            curve->GetType() != KNyxNurbsCurve::eClosed && curve->GetType() != KNyxNurbsCurve::ePeriodic;
        // A single curve has to close itself, while each of several must be open so that the next
        // can carry on from its end.
        if (curve->GetDimension() != KNyxNurbsCurve::e2D || isOpen != (count > 1))
            return false;
        // The remainder makes the last curve meet the first. Ends are compared just where both
        // curves have full multiplicity, as a NURBS then begins and ends at its outer control
        // points.
        const KNyxNurbsCurve* next = GetCurve((i + 1) % count);
        if (checkJoins && count > 1 && curve->FullMultiplicity() && next->FullMultiplicity() &&
            curve->GetControlPoints()[curve->GetControlPointsCount() - 1] != *next->GetControlPoints())
            return false;
    }
    return count > 0;
}

// Trimmed surfaces

void KNyxTrimNurbsSurface::SetNurbsSurface(const KNyxNurbsSurface* surface)
{
    // The former surface is disconnected, not destroyed. Null therefore leaves the object without
    // a surface.
    DisconnectAllSrcObject(KNyxNurbsSurface::ClassId);
    if (surface)
        ConnectSrcObject(const_cast<KNyxNurbsSurface*>(surface));
}

KNyxNurbsSurface* KNyxTrimNurbsSurface::GetNurbsSurface() { return GetSrcObject<KNyxNurbsSurface>(); }

const KNyxNurbsSurface* KNyxTrimNurbsSurface::GetNurbsSurface() const
{
    return GetSrcObject<KNyxNurbsSurface>();
}

bool KNyxTrimNurbsSurface::AddBoundary(KNyxBoundary* boundary)
{
    // A refused boundary leaves mBeginsRegion as it was, so the next one that is accepted still
    // begins the region.
    if (!boundary || !boundary->OuterBoundary.IsValid() || !ConnectSrcObject(boundary))
        return false;
    boundary->OuterBoundary.Set(mBeginsRegion);
    AddToRegions(std::exchange(mBeginsRegion, false));
    return true;
}

/// The next boundary begins a region, or belongs to the last one.
void KNyxTrimNurbsSurface::AddToRegions(bool beginsRegion)
{
    // Adding an outer loop, a hole and another outer loop turns the ends into {0}, {1} and {1, 2}.
    // The first region then covers boundaries 0 to 1, and the second just 2.
    int end = mRegionEnds.GetCount() > 0 ? mRegionEnds.GetLast() : -1;
    if (beginsRegion || end < 0)
        mRegionEnds.Add(end + 1);
    else
        mRegionEnds.SetLast(end + 1);
}

void KNyxTrimNurbsSurface::RebuildRegions()
{
    mRegionEnds.Clear();
    for (int i = 0; i < GetSrcObjectCount<KNyxBoundary>(); ++i) {
        KNyxBoundary* boundary = GetSrcObject<KNyxBoundary>(i);
        // A hole needs a region to lie in, so the first boundary is made an outer one whatever its
        // flag said.
        if (i == 0 && !boundary->OuterBoundary.Get())
            boundary->OuterBoundary.Set(true);
        AddToRegions(boundary->OuterBoundary.Get());
    }
}

int KNyxTrimNurbsSurface::GetBoundaryCount(int region) const
{
    if (region < 0 || region >= GetTrimRegionCount())
        return -1;
    return mRegionEnds[region] - GetFirstBoundary(region) + 1;
}

KNyxBoundary* KNyxTrimNurbsSurface::GetBoundary(int index, int region)
{
    // A missing region has a count of -1, so this check turns down any index for it too.
    if (index < 0 || index >= GetBoundaryCount(region))
        return nullptr;
    return GetSrcObject<KNyxBoundary>(GetFirstBoundary(region) + index);
}

const KNyxBoundary* KNyxTrimNurbsSurface::GetBoundary(int index, int region) const
{
    return const_cast<KNyxTrimNurbsSurface*>(this)->GetBoundary(index, region);
}

void KNyxTrimNurbsSurface::ClearBoundaries()
{
    // The last region's end is also the highest boundary index. Each boundary gives up its curves
    // first, while it can still find them.
    for (int i = mRegionEnds.GetCount() > 0 ? mRegionEnds.GetLast() : -1; i >= 0; --i) {
        if (KNyxBoundary* boundary = GetSrcObject<KNyxBoundary>(i)) {
            boundary->ClearCurves();
            boundary->Destroy();
        }
    }
    mRegionEnds.Clear();
    mBeginsRegion = true;
}

void KNyxTrimNurbsSurface::CopyBoundaries(const KNyxTrimNurbsSurface& other)
{
    for (int region = 0, count = other.GetTrimRegionCount(); region < count; ++region) {
        // Begins a region for each one copied, so that AddBoundary sets the flags and ends anew,
        // and nothing joins a region that was here before.
        BeginTrimRegion();
        for (int i = 0; const KNyxBoundary* boundary = other.GetBoundary(i, region); ++i)
            AddBoundary(boundary->TypedClone(nullptr, eCloneCopy));
    }
}

bool KNyxTrimNurbsSurface::IsValid(int region, bool checkJoins) const
{
    // Only the outer loop's direction matters here; the loop below checks the curves of the outer
    // boundary and the holes alike.
    const KNyxBoundary* outer = GetBoundary(0, region);
    if (!outer || !outer->IsCounterClockwise())
        return false;
    for (int i = 0; const KNyxBoundary* boundary = GetBoundary(i, region); ++i) {
        if (!boundary->IsValid(checkJoins))
            return false;
    }
    return GetNurbsSurface();
}

bool KNyxTrimNurbsSurface::IsValid(bool checkJoins) const
{
    // With no regions there is nothing to fail, so the result is true even without a surface.
    for (int region = 0; region < GetTrimRegionCount(); ++region) {
        if (!IsValid(region, checkJoins))
            return false;
    }
    return true;
}

// What belongs to the surface

KNyxNurbsSurface* KNyxTrimNurbsSurface::NeedSurface() const
{
    // The casts let const getters hand out a surface that can be changed, and record the error
    // when there is none.
    KNyxNurbsSurface* surface = const_cast<KNyxTrimNurbsSurface*>(this)->GetNurbsSurface();
    if (!surface)
        const_cast<KNyxTrimNurbsSurface*>(this)->GetError().SetLastErrorID(10);
    return surface;
}

void KNyxTrimNurbsSurface::SetControlPointAt(const KNyxVector4& point, const KNyxVector4& normal, int index,
                                             bool search)
{
    if (KNyxNurbsSurface* surface = GetNurbsSurface())
        surface->SetControlPointAt(point, normal, index, search);
}

int KNyxTrimNurbsSurface::GetControlPointsCount() const
{
    const KNyxNurbsSurface* surface = GetNurbsSurface();
    return surface ? surface->GetControlPointsCount() : 0;
}

KNyxVector4* KNyxTrimNurbsSurface::GetControlPoints() const
{
    KNyxNurbsSurface* surface = NeedSurface();
    return surface ? surface->GetControlPoints() : nullptr;
}

int KNyxTrimNurbsSurface::AddShape(KNyxShape* shape, const char* shapeName)
{
    KNyxNurbsSurface* surface = NeedSurface();
    int index = surface ? surface->AddShape(shape, shapeName) : -1;
    if (index < 0 || !GetNode())
        return index;
    // The surface has taken the shape by now. A trimmed surface on a node also needs properties of
    // its own and a channel in each of the node's takes, under the name the surface reports.
    CreateShapeChannelProperties(surface->GetShapeName(index));
    for (int i = 0; i < GetNode()->GetTakeNodeCount(); ++i)
        AddShapeChannel(GetNode()->GetTakeNodeName(i), index);
    return index;
}

void KNyxTrimNurbsSurface::ClearShape()
{
    if (KNyxNurbsSurface* surface = NeedSurface())
        surface->ClearShape();
}

int KNyxTrimNurbsSurface::GetShapeCount() const
{
    KNyxNurbsSurface* surface = NeedSurface();
    return surface ? surface->GetShapeCount() : 0;
}

const KNyxShape* KNyxTrimNurbsSurface::GetShape(int index) const
{
    const KNyxNurbsSurface* surface = NeedSurface();
    return surface ? surface->GetShape(index) : nullptr;
}

KNyxShape* KNyxTrimNurbsSurface::GetShape(int index)
{
    KNyxNurbsSurface* surface = NeedSurface();
    return surface ? surface->GetShape(index) : nullptr;
}

const char* KNyxTrimNurbsSurface::GetShapeName(int index) const
{
    KNyxNurbsSurface* surface = NeedSurface();
    return surface ? surface->GetShapeName(index) : nullptr;
}

KFCurve* KNyxTrimNurbsSurface::GetShapeChannel(int index, bool createAsNeeded, const char* takeName)
{
    KNyxNurbsSurface* surface = NeedSurface();
    KFCurve* curve = surface ? surface->GetShapeChannel(index, createAsNeeded, takeName) : nullptr;
    // Only the one that belongs to a node has channels.
    return curve || !surface ? curve : GetShapeChannel(GetShapeName(index), createAsNeeded, takeName);
}

// The object

KNyxTrimNurbsSurface& KNyxTrimNurbsSurface::operator=(const KNyxTrimNurbsSurface& other)
{
    if (this == &other)
        return *this;
    // The old boundaries must go before the copies arrive, or the new regions would be added
    // behind them. The check above keeps self-assignment from destroying its own source.
    ClearBoundaries();
    CopyBoundaries(other);
    // Copying leaves the last region open for holes; this makes a boundary added later start a new
    // one.
    BeginTrimRegion();
    SetNurbsSurface(other.GetNurbsSurface());
    mFlipNormals = other.mFlipNormals;
    // All but the shapes, which are those of the surface that both have now.
    KNyxGeometryBase::operator=(other);
    // The assignment above passes over KNyxGeometry's own, so these parts are copied one by one.
    CopyDeformers(&other);
    CopyPivot(&other);
    CopyPropertiesFrom(other);
    CopyTakesFrom(other);
    return *this;
}

KNyxObject* KNyxTrimNurbsSurface::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

} // namespace nyxsdk_cm_infra
