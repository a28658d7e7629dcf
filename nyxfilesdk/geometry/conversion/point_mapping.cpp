/*
 * Finds, for each control point of a mesh, the source control points that it follows and their
 * weights. For a NURBS the mesh's UVs serve as surface parameters and the basis functions give the
 * weights; a patch is turned into a NURBS first. For a mesh of triangles, a line along each
 * point's normal looks for the nearest triangle through a tree of boxes, and the place of the hit
 * gives the weights. Points whose line hits nothing then borrow relations from neighbours.
 * Relations go straight into the caller's mapping, so a failed call may leave some behind.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/surface_evaluator.h"
#include "nyxfilesdk/math/geometry.h"

#include <bit>
#include <numeric>

// How the control points of a mesh come from those of another geometry that lies at about the same place.

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;
using ESet = KNyxWeightedMapping::ESet;

namespace
{

// Stands for a miss as well as for the bounds of an empty box.
constexpr double kInfinity = std::numeric_limits<double>::infinity();

/// One direction of a NURBS, and its basis at the parameter given last.
struct KNurbsAxis
{
    KNurbsAxis(const double* knots, int knotCount, int order, int count)
        : knots(knots), lastSpan(knotCount - order - 1), order(order), count(count),
          isValid(count > 0 && KNYXNURBSurfaceEvaluator::CountSpans(knots, knotCount, order) > 0)
    {}
    void Evaluate(double t, bool rescales)
    {
        const double start = knots[order - 1];
        const double end = knots[lastSpan + 1];
        // Rescaling takes 0 to 1 onto the knot range: over knots from 2 to 6, a parameter of 0.25
        // becomes 3.
        t = rescales ? t * (end - start) + start : t;
        // Parameters outside the range move to its nearer end. A NaN fails the comparison and
        // becomes the start.
        t = t >= start ? std::min(t, end) : start;
        const int span = FindKnotSpan(t, knots, lastSpan, order);
        double derivatives[kMaxNurbsOrder];
        ComputeBasisFunctions(t, span, knots, order, weights, derivatives);
        // Just as many basis functions as the order are nonzero in a span. At order 4, span 5
        // involves the points 2 to 5.
        first = span - order + 1;
    }

    // Not owned; the source's content has to stay loaded as long as the axis is used.
    const double* knots;
    int lastSpan, order, count;
    bool isValid;
    int first = 0; // control point
    double weights[kMaxNurbsOrder] = {};
};

void AddRelations(const KNurbsAxis& u, const KNurbsAxis& v, const KNyxVector4* points, int meshPoint,
                  KNyxWeightedMapping& mapping)
{
    auto forEachTerm = [&](auto function) {
        for (int j = 0; j < v.order; ++j) {
            for (int i = 0; i < u.order; ++i)
                function((v.first + j) % v.count * u.count + (u.first + i) % u.count,
                         u.weights[i] * v.weights[j]);
        }
    };
    double sum = 0;
    forEachTerm([&](int point, double basis) { sum += basis * points[point][3]; });
    forEachTerm([&](int point, double basis) {
        // Dividing by the sum makes the weights of a rational surface add up to 1. If the sum is
        // 0, the plain basis is used instead. Terms of 0 add no relation.
        if (double weight = sum != 0 ? basis * points[point][3] / sum : basis; weight != 0)
            mapping.Add(point, meshPoint, weight);
    });
}

struct KHit
{
    // -1 is a miss. Together with the infinite distance it makes any real hit the nearer one.
    int triangle = -1;
    double distance = kInfinity; // in lengths of the direction
    double weights[3] = {};      // of the corners
};

/// Where a whole line meets a triangle. The tolerances don't depend on the size of either, and let no line
/// slip through between two triangles.
bool IntersectRayTriangle(const KNyxVector4& origin, const KNyxVector4& direction, const KNyxVector4& a,
                          const KNyxVector4& b, const KNyxVector4& c, KHit& hit)
{
    constexpr double kSlack = 1e-9;
    auto subtract = [](const double* to, const double* from) {
        return KgVector(to[0] - from[0], to[1] - from[1], to[2] - from[2]);
    };
    // For these vectors * is the cross product and ^ the dot product.
    const KgVector e1 = subtract(b, a), e2 = subtract(c, a), s = subtract(origin, a);
    const KgVector d(direction[0], direction[1], direction[2]), p = d * e2, q = s * e1;
    const double determinant = e1 ^ p;
    // The determinant may be 0 here. The tests below are written as negated conditions, so that a
    // NaN fails them too.
    const double u = (s ^ p) / determinant, v = (d ^ q) / determinant;
    if (!(u >= -kSlack && v >= -kSlack && u + v <= 1 + kSlack) ||
        !(std::abs(determinant) >= 1e-6 * e1.Length() * e2.Length() * d.Length()))
        return false;
    // The absolute value makes hits behind the origin count like those in front. With u and v of
    // 0.25 each, the corners weigh 0.5, 0.25 and 0.25.
    hit = {hit.triangle, std::abs((e2 ^ q) / determinant), {1 - u - v, u, v}};
    return true;
}

/// A tree of boxes over the triangles of a mesh. Node i has the children 2i and 2i + 1, which share its
/// triangles evenly.
class KTriangleTree
{
public:
    explicit KTriangleTree(const KNyxMesh& mesh) : mMesh(mesh)
    {
        // A negative point becomes a large unsigned number and fails the same test as one past the
        // end. Triangles with such points, or with infinite or NaN ones, stay out of the tree.
        auto isUsable = [&](int point) {
            return unsigned(point) < unsigned(mesh.GetControlPointsCount()) &&
                   std::isfinite(mesh.GetControlPoints()[point].SquareLength());
        };
        mItems.reserve(size_t(mesh.GetPolygonCount()));
        for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
            if (!std::all_of(GetCorners(i), GetCorners(i) + 3, isUsable))
                continue;
            const KNyxVector4 sum = GetPoint(i, 0) + GetPoint(i, 1) + GetPoint(i, 2);
            mItems.push_back({{float(sum[0]), float(sum[1]), float(sum[2])}, i});
        }
        // Children are found by number, so there must be room for the deepest level: 100 triangles
        // give 13, rounded up to 16, and so 32 nodes. The size is final before Build, which holds
        // references into the nodes.
        mNodes.resize(2 * std::bit_ceil(mItems.size() / kLeafSize + 1));
        // The nodes keep spans of the items, so no item may be added after this. The root is node
        // 1.
        Build(1, mItems);
    }

    /// The nearest hit to either side of the origin; of equal ones that of the first triangle.
    KHit Project(const KNyxVector4& origin, const KNyxVector4& direction)
    {
        KHit nearest;
        // A normal of length 0, or any infinite or NaN value, gives a miss.
        if (!(direction.SquareLength() > 0 &&
              std::isfinite(origin.SquareLength() + direction.SquareLength())))
            return nearest;
        // From the leaf of the last hit upwards: the next point mostly lies beside the last one.
        const KLine line{origin, direction, KNyxVector4(1, 1, 1) / direction};
        // Kept apart, because each nearer hit changes the last leaf during the search.
        const size_t start = mLastLeaf;
        Search(start, line, nearest);
        // The starting node and the siblings on the way up cover the whole tree once. From node 13
        // these are 12, 7 and 2.
        for (size_t node = start; node > 1; node /= 2) {
            if (const double distance = mNodes[node ^ 1].box.GetDistance(line);
                distance < kInfinity && distance <= nearest.distance)
                Search(node ^ 1, line, nearest);
        }
        return nearest;
    }
    const int* GetCorners(int triangle) const { return mMesh.GetPolygonVertices() + 3 * size_t(triangle); }

private:
    // Building, searching and the number of nodes all depend on this limit, since a node with no
    // more items than this is a leaf.
    static constexpr size_t kLeafSize = 8;

    struct KItem
    {
        float middle[3]; // three times it; tells only the order
        int triangle;
    };

    struct KLine
    {
        KNyxVector4 origin, direction;
        KNyxVector4 inverse; // of the direction
    };

    struct KBox
    {
        template <class Number>
        void Add(const Number* point, double margin = 0)
        {
            for (int axis = 0; axis < 3; ++axis) {
                low[axis] = std::min(low[axis], point[axis] - margin);
                high[axis] = std::max(high[axis], point[axis] + margin);
            }
        }
        /// How far along the line it begins; infinite when the line misses it.
        double GetDistance(const KLine& line) const
        {
            // Narrows the stretch of the line that lies between the box's two planes on each axis.
            // It starts unbounded both ways, as the line also runs behind its origin.
            double begin = -kInfinity, end = kInfinity;
            for (int axis = 0; axis < 3; ++axis) {
                // Across the line these are infinite, or NaN on the box's very side, which changes neither
                // end.
                const double a = (low[axis] - line.origin[axis]) * line.inverse[axis];
                const double b = (high[axis] - line.origin[axis]) * line.inverse[axis];
                begin = std::max(begin, std::min(a, b));
                end = std::min(end, std::max(b, a));
            }
            // A stretch from 3 to 7 gives 3, one from -5 to -2 gives 2, and one from -1 to 4 gives
            // 0, because the origin is inside.
            return begin <= end ? std::max({begin, -end, 0.0}) : kInfinity;
        }

        // Low above high marks the empty box, so the first point added sets both.
        double low[3] = {kInfinity, kInfinity, kInfinity};
        double high[3] = {-kInfinity, -kInfinity, -kInfinity};
    };

    struct KNode
    {
        KBox box;
        // A part of the tree's own items. Their number tells a leaf from an inner node.
        std::span<const KItem> items;
    };

    const KNyxVector4& GetPoint(int triangle, int corner) const
    {
        return mMesh.GetControlPoints()[GetCorners(triangle)[corner]];
    }

    void Build(size_t node, std::span<KItem> items)
    {
        KBox& box = mNodes[node].box;
        mNodes[node].items = items;
        if (items.size() <= kLeafSize) {
            for (const KItem& item : items) {
                auto at = [&](int corner) -> auto& { return GetPoint(item.triangle, corner); };
                // The intersection test accepts hits slightly outside a triangle, so the box has
                // to be wider by more than that, or the search could skip such a hit.
                const double margin = 1e-8 * (at(0).Distance(at(1)) + at(0).Distance(at(2))); // for the slack
                for (int corner = 0; corner < 3; ++corner)
                    box.Add(static_cast<const double*>(at(corner)), margin);
            }
            return;
        }
        KBox middles;
        // Of 100 items every seventh is looked at, 15 in all. A poor choice of axis makes the
        // search slower, not wrong.
        for (size_t i = 0; i < items.size(); i += items.size() / 16 + 1) // a few tell the longest side
            middles.Add(items[i].middle);
        const int axis =
            std::ranges::max({0, 1, 2}, {}, [&](int i) { return middles.high[i] - middles.low[i]; });
        const size_t half = items.size() / 2;
        // Puts the items with the smaller middles into the first half without sorting either half.
        // This reorders the tree's items in place, which is why each one carries its triangle's
        // number.
        std::ranges::nth_element(items, items.begin() + half, {},
                                 [=](const KItem& item) { return item.middle[axis]; });
        Build(2 * node, items.first(half));
        Build(2 * node + 1, items.subspan(half));
        // Known only after both children are built. They already include the margin.
        box = mNodes[2 * node].box;
        box.Add(mNodes[2 * node + 1].box.low);
        box.Add(mNodes[2 * node + 1].box.high);
    }

    void Search(size_t node, const KLine& line, KHit& nearest)
    {
        // The same limit as in Build, so the children of a leaf, which were never built, are not
        // visited.
        if (const std::span<const KItem> items = mNodes[node].items; items.size() <= kLeafSize) {
            for (const KItem& item : items) {
                KHit hit{item.triangle};
                if (IntersectRayTriangle(line.origin, line.direction, GetPoint(hit.triangle, 0),
                                         GetPoint(hit.triangle, 1), GetPoint(hit.triangle, 2), hit) &&
                    std::pair(hit.distance, hit.triangle) < std::pair(nearest.distance, nearest.triangle))
                    nearest = hit, mLastLeaf = node;
            }
            return;
        }
        const double distances[] = {mNodes[2 * node].box.GetDistance(line),
                                    mNodes[2 * node + 1].box.GetDistance(line)};
        const bool nearer = distances[1] < distances[0];
        // The nearer child goes first, since its hit may rule out the other one. An equal distance
        // is still searched, because a triangle with a lower number may be there.
        for (bool child : {nearer, !nearer}) {
            if (distances[child] < kInfinity && distances[child] <= nearest.distance)
                Search(2 * node + child, line, nearest);
        }
    }

    const KNyxMesh& mMesh;
    std::vector<KItem> mItems;
    std::vector<KNode> mNodes;
    // Starts as the root, so the first projection searches the whole tree from the top.
    size_t mLastLeaf = 1;
};

/// Gives each unmapped point the relations of the mapped ones that it shares a polygon with.
void BorrowRelations(const KNyxMesh& mesh, const std::vector<bool>& isUnmapped, KNyxWeightedMapping& mapping)
{
    auto getCorners = [&](int polygon) {
        return std::span(mesh.GetPolygonVertices() + mesh.GetPolygonIndex(polygon),
                         size_t(mesh.GetPolygonSize(polygon)));
    };
    std::vector<std::pair<int, int>> uses; // an unmapped point and a polygon
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        for (int point : getCorners(polygon)) {
            if (size_t(point) < isUnmapped.size() && isUnmapped[point])
                uses.emplace_back(point, polygon);
        }
    }
    // Brings all polygons of one point together, so the loop below can deal with each point in a
    // single run.
    std::ranges::sort(uses);

    // Holds the last point from which each one was seen. It needs no clearing between points, and
    // a neighbour in two shared polygons is counted once.
    std::vector<int> seenFrom(isUnmapped.size(), -1);
    std::vector<std::pair<int, double>> neighbours; // with their distances
    for (auto use = uses.begin(); use != uses.end();) {
        const int point = use->first;
        double sum = 0;
        neighbours.clear();
        seenFrom[point] = point;
        for (; use != uses.end() && use->first == point; ++use) {
            for (int other : getCorners(use->second)) {
                if (size_t(other) >= seenFrom.size() || std::exchange(seenFrom[other], point) == point)
                    continue;
                neighbours.emplace_back(
                    other, mesh.GetControlPoints()[point].Distance(mesh.GetControlPoints()[other]));
                sum += neighbours.back().second;
            }
        }
        for (auto [other, distance] : neighbours) {
            // The flags aren't updated along the way, so a borrowed relation is never lent on to
            // the next point.
            if (isUnmapped[other])
                continue;
            const double share = sum != 0 ? distance / sum : 1 / double(neighbours.size());
            for (const auto& relation : mapping.GetRelations(ESet::eDestination, other))
                mapping.Add(relation.mIndex, point, relation.mWeight * share);
        }
    }
}

} // namespace

bool KNyxGeometryConverter::ComputeGeometryControlPointsWeightedMapping(KNyxGeometry* source,
                                                                        KNyxGeometry* destination,
                                                                        KNyxWeightedMapping* mapping,
                                                                        bool rescaleUV)
{
    auto* mesh = KNyxCast<KNyxMesh>(destination);
    // Each refuses a source that is not of its class.
    const bool isMapped =
        ComputeMeshToMeshControlPointsWeightedMapping(KNyxCast<KNyxMesh>(source), mesh, mapping) ||
        ComputeNurbToMeshControlPointsWeightedMapping(dynamic_cast<KNyxNurbsGrid*>(source), mesh, mapping,
                                                      rescaleUV) ||
        ComputePatchToMeshControlPointsWeightedMapping(KNyxCast<KNyxPatch>(source), mesh, mapping, rescaleUV);
    // Both geometries and the mapping are known to exist here, since each of the three functions
    // returns false for a null one.
    if (isMapped)
        ConvertShapesAndClusters(*source, *destination, *mapping);
    return isMapped;
}

bool KNyxGeometryConverter::ComputePatchToMeshControlPointsWeightedMapping(const KNyxPatch* source,
                                                                           const KNyxMesh* destination,
                                                                           KNyxWeightedMapping* mapping,
                                                                           bool rescaleUV)
{
    KNyxNurbsSurface* surface = ConvertPatchToNurbsSurface(source);
    const bool isMapped =
        ComputeNurbToMeshControlPointsWeightedMapping(surface, destination, mapping, rescaleUV);
    // The mapping refers to control points by number only, so the temporary surface can go whether
    // or not the mapping succeeded.
    Discard(surface);
    return isMapped;
}

bool KNyxGeometryConverter::ComputeNurbToMeshControlPointsWeightedMapping(const KNyxNurbsGrid* source,
                                                                          const KNyxMesh* destination,
                                                                          KNyxWeightedMapping* mapping,
                                                                          bool rescaleUV, bool swapUV)
{
    if (!source || !destination || !mapping ||
        std::max(source->GetUOrder(), source->GetVOrder()) > kMaxNurbsOrder)
        return false;
    // Comes before the axes, which keep pointers to the source's knots.
    const KLoadedContent sourceContent(*source), content(*destination);
    KNurbsAxis u(source->GetUKnotVector(), source->GetUKnotCount(), source->GetUOrder(), source->GetUCount());
    KNurbsAxis v(source->GetVKnotVector(), source->GetVKnotCount(), source->GetVOrder(), source->GetVCount());
    const KNyxLayerElementUV* element =
        destination->GetLayer(0) ? destination->GetLayer(0)->GetUVs() : nullptr;
    // The product is taken in 64 bits, as 70000 by 70000 would overflow an int. The test also
    // keeps every point number made from the two axes within the source's points.
    if (!u.isValid || !v.isValid || int64_t(u.count) * v.count > source->GetControlPointsCount() || !element)
        return false;
    const KNyxLockedArray<const KNyxVector2> uvs(element->GetDirectArray());
    std::vector<bool> isDone(size_t(destination->GetControlPointsCount()));
    if (uvs.empty() || isDone.empty())
        return false;

    for (int polygon = 0; polygon < destination->GetPolygonCount(); ++polygon) {
        for (int corner = 0; corner < destination->GetPolygonSize(polygon); ++corner) {
            const int point = destination->GetPolygonVertex(polygon, corner);
            const size_t place = size_t(destination->FindValue(*element, polygon, corner));
            // The first corner with a usable UV decides for its point, so on a seam the UVs of
            // later corners are ignored. Corners without a value have a place of -1, which the
            // cast makes too large.
            if (size_t(point) >= isDone.size() || isDone[point] || place >= uvs.size())
                continue;
            isDone[point] = true;
            // Without the swap, u reads the first component and v the second.
            u.Evaluate(uvs[place][int(swapUV)], rescaleUV);
            v.Evaluate(uvs[place][int(!swapUV)], rescaleUV);
            AddRelations(u, v, source->GetControlPoints(), point, *mapping);
        }
    }
    return mapping->GetElementCount(ESet::eDestination) == destination->GetControlPointsCount();
}

bool KNyxGeometryConverter::ComputeMeshToMeshControlPointsWeightedMapping(const KNyxMesh* source,
                                                                          const KNyxMesh* destination,
                                                                          KNyxWeightedMapping* mapping)
{
    if (!source || !destination || !mapping)
        return false;
    const KLoadedContent sourceContent(*source), content(*destination);
    const int count = destination->GetControlPointsCount();
    if (source->GetControlPointsCount() == 0 || count == 0 || !destination->GetNormals() ||
        !source->IsTriangleMesh())
        return false;

    const KNyxLayerElementNormal& element = *destination->GetLayer(0)->GetNormals();
    const KNyxLockedArray<const KNyxVector4> normals(element.GetDirectArray());
    const KNyxLockedArray<const int> indices(element.GetIndexArray());
    // A place of -1 remains for points that no polygon uses, when the normals are mapped by corner
    // or polygon. They have no line to follow and count as unmapped.
    std::vector<int> places(size_t(count), -1); // of the points' normals
    if (element.GetMappingMode() == Element::eAllSame) {
        std::ranges::fill(places, element.UsesIndexArray() && !indices.empty() ? indices[0] : 0);
    } else if (element.GetMappingMode() == Element::eByPolygonVertex ||
               element.GetMappingMode() == Element::eByPolygon) {
        // Backwards, so that the first corner of each point has the last word.
        for (int polygon = destination->GetPolygonCount() - 1; polygon >= 0; --polygon) {
            for (int corner = destination->GetPolygonSize(polygon) - 1; corner >= 0; --corner) {
                if (size_t point = size_t(destination->GetPolygonVertex(polygon, corner));
                    point < places.size())
                    places[point] = destination->FindValue(element, polygon, corner);
            }
        }
    } else if (element.UsesIndexArray() && indices.size() == places.size()) {
        std::ranges::copy(indices, places.begin());
    } else {
        std::iota(places.begin(), places.end(), 0);
    }

    KTriangleTree tree(*source);
    std::vector<bool> isUnmapped(places.size());
    for (int point = 0; point < count; ++point) {
        const size_t place = size_t(places[point]);
        const KHit hit = place < normals.size()
                             ? tree.Project(destination->GetControlPoints()[point], normals[place])
                             : KHit();
        isUnmapped[point] = hit.triangle < 0;
        for (int corner = 0; corner < 3; ++corner) {
            // Leaves out corners with next to no weight, including the slightly negative ones that
            // the slack allows, and rounds up a weight close to 1: 0.9999995 with 0.0000004 and
            // 0.0000001 becomes one relation of 1. On a miss all weights are 0, so triangle -1 is
            // never looked up.
            if (const double weight = hit.weights[corner]; weight > 1e-6)
                mapping->Add(tree.GetCorners(hit.triangle)[corner], point, weight > 0.999999 ? 1 : weight);
        }
    }
    // Has to wait until every point has been projected, as it needs the relations of all mapped
    // neighbours.
    BorrowRelations(*destination, isUnmapped, *mapping);
    return mapping->GetElementCount(ESet::eDestination) == count;
}

} // namespace nyxsdk_cm_infra
