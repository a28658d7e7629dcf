/*
 * Computes smooth normals by adding up one normal for each polygon corner, and finds the value
 * that a layer element holds for a corner. ComputeNormals does the summing for both
 * ComputeVertexNormals, which stores the result, and CheckIfVertexNormalsCCW, which only compares
 * it with what is stored. Lookups go through FindValue, which turns a polygon and corner into a
 * place in the direct array, or -1 if there is none.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"

#include "nyxfilesdk/geometry/area_normal.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/mapped_part.h"

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

/// Concave corners face the other way than their polygon, and straight ones nowhere, or along it when it is
/// not quite flat. They get its own normal, as long as theirs on that side or at least a little.
static void TurnToFront(double* cornerNormal, const KNyxVector4& areaNormal)
{
    constexpr double kLeastCosine = 0.5, kLeastShare = 1e-6;
    const double length = KgeVectorLength(areaNormal);
    const double height = KgeVectorDot(cornerNormal, areaNormal) / length;
    // With an area normal (0, 0, 6) and a corner normal (0, 0, -2), height is -2, below 0.5 * 2,
    // so the corner becomes (0, 0, 2). The test for 0 catches a corner normal of no length, where
    // 0 < 0 would fail.
    if (height < kLeastCosine * KgeVectorLength(cornerNormal) || height == 0)
        KgeVectorScale(cornerNormal, areaNormal, std::max(std::fabs(height) / length, kLeastShare));
}

// Adds to what normals already holds, so the sums must start at zero. placesOfCorners needs an
// entry for each polygon vertex and says which normal that corner adds to.
void KNyxMesh::ComputeNormals(const KNyxVector4* points, std::span<KNyxVector4> normals,
                              std::span<const int> placesOfCorners) const
{
    const auto pointCount = size_t(GetControlPointsCount());
    for (const KNyxPolygonRecord& polygon : GetPolygons()) {
        if (polygon.mSize == 0)
            continue;
        const int* corner = mPolygonVertices + polygon.mIndex;
        const int* end = corner + polygon.mSize;
        // A negative index becomes huge as size_t, so one comparison rejects both ends of the
        // range.
        auto find = [=](int point) { return size_t(point) < pointCount ? points + point : nullptr; };
        KNyxVector4 areaNormal(0, 0, 0, 0);
        // The corners of a triangle all give the same normal, so only larger polygons can have
        // concave ones.
        if (polygon.mSize > 3 && std::all_of(corner, end, find))
            areaNormal = ComputeAreaNormal(polygon.mSize, [&](int i) { return points[corner[i]]; });
        // TurnToFront divides by this length, so it must not be zero.
        const bool isClear = KgeVectorLength2(areaNormal) > 0;
        const KNyxVector4* previous = find(end[-1]);
        const KNyxVector4* current = find(*corner);
        for (const int* first = corner; corner < end; ++corner) {
            const KNyxVector4* next = find(corner + 1 < end ? corner[1] : *first);
            const auto place = size_t(placesOfCorners[corner - mPolygonVertices.begin()]);
            // A bad index costs only the corners that touch it; the rest of the polygon still
            // counts.
            if (previous && current && next && place < normals.size()) {
                // Not normalised: its length is twice the area of the triangle that the corner spans.
                double toNext[3], toPrevious[3], normal[3];
                KgeVectorSub(toNext, *next, *current);
                KgeVectorSub(toPrevious, *previous, *current);
                KgeVectorCross(normal, toNext, toPrevious);
                if (isClear)
                    TurnToFront(normal, areaNormal);
                KNyxVector4& sum = normals[place];
                KgeVectorAdd(sum, sum, normal);
            }
            previous = current;
            current = next;
        }
    }
    // Scaling waits until all polygons are in, so that larger triangles weigh more in the sum.
    for (KNyxVector4& normal : normals) {
        normal.Normalize();
        normal[3] = 1;
    }
}

void KNyxMesh::ComputeVertexNormals(bool clockwise)
{
    const KLoadedContent content(*this);
    InitNormals();
    KNyxLockedArray<KNyxVector4> normals(*GetNormals());
    // The place of a corner is its control point here, so polygons that share a point share its
    // normal.
    ComputeNormals(GetControlPoints(), normals, {mPolygonVertices.begin(), mPolygonVertices.end()});
    if (clockwise) {
        for (KNyxVector4& normal : normals)
            KgeVectorNegate(normal, normal);
    }
}

bool KNyxMesh::CheckIfVertexNormalsCCW() const
{
    const KLoadedContent content(*this);
    const KNyxLayerElementNormal* element = GetLayer(0) ? GetLayer(0)->GetNormals() : nullptr;
    if (!element)
        return false;
    KNyxLockedArray<const KNyxVector4> stored(element->GetDirectArray());
    KNyxLockedArray<const int> indices(element->GetIndexArray());
    auto pointCount = size_t(GetControlPointsCount());
    if (stored.empty() || (element->UsesIndexArray() && indices.size() != pointCount))
        return false;

    std::vector<KNyxVector4> computed(pointCount);
    ComputeNormals(GetControlPoints(), computed, {mPolygonVertices.begin(), mPolygonVertices.end()});
    for (size_t i = 0; i < pointCount; ++i) {
        size_t place = element->UsesIndexArray() ? size_t(indices[i]) : i;
        // One stored normal close to its computed one settles the answer.
        if (place < stored.size() && stored[place].Distance(computed[i]) < 0.01)
            return true;
    }
    return false;
}

int KNyxMesh::FindValue(const KNyxLayerElement& element, int polygon, int corner) const
{
    if (element.GetMappingMode() == Element::eAllSame)
        return -1;
    int place = GetMappedPart(element.GetMappingMode(), HasPolygon(polygon) ? polygon : -1,
                              HasCorner(polygon, corner) ? mPolygons[polygon].mIndex + corner : -1,
                              GetPolygonVertex(polygon, corner));
    // On success the index array's entry replaces place.
    if (place >= 0 && element.UsesIndexArray() && !element.GetIndexArray().GetAt(place, &place))
        return -1;
    return place;
}

// Leaves normal as it was when no value is found, so callers must set it beforehand.
void KNyxMesh::GetPolygonVertexNormal(int polygon, int corner, KNyxVector4& normal) const
{
    const KNyxLayerElementNormal* element = GetLayer(0) ? GetLayer(0)->GetNormals() : nullptr;
    int place = element ? FindValue(*element, polygon, corner) : -1;
    if (place < 0)
        return;
    if (element->GetMappingMode() != Element::eByPolygonVertex ||
        place < element->GetDirectArray().GetCount())
        normal = element->GetDirectArray().GetAt(place);
}

} // namespace nyxsdk_cm_infra
