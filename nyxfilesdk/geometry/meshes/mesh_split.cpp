#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/shape_points.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"

#include <bit>
#include <numeric>

// Splitting and merging the control points of a mesh.

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

namespace
{

/// 0, 1, 2 and so on
std::vector<int> CountUp(int count)
{
    std::vector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}

/// Control point i takes over all that the former point sources[i] had. Without such a point it is zero.
void RearrangePointsOf(KNyxGeometryBase& geometry, std::span<const int> sources)
{
    const KNyxVector4* points = geometry.GetControlPoints();
    std::vector<KNyxVector4> former(points, points + geometry.GetControlPointsCount());
    if (former.empty())
        return;
    geometry.InitControlPoints(int(sources.size()));
    KNyxVector4* point = geometry.GetControlPoints();
    for (int source : sources) {
        if (size_t(source) < former.size())
            *point = former[source];
        ++point;
    }
    geometry.RearrangeElements(Element::eByControlPoint, sources);
}

/// Each point gets the weights of the former point sources[i].
void SplitClusters(const KNyxMesh& mesh, std::span<const int> sources)
{
    std::vector<int> next(sources.size(), -1); // new point of the same source
    std::vector<int> first(size_t(mesh.GetControlPointsCount()), -1);
    for (int i = int(sources.size()) - 1; i >= 0; --i) {
        int source = sources[i];
        if (size_t(source) < first.size() && source != i)
            next[i] = std::exchange(first[source], i);
    }
    std::vector<std::pair<int, double>> added;
    for (KNyxCluster* cluster : GetClusters(mesh)) {
        int* points = cluster->GetControlPointIndices();
        double* weights = cluster->GetControlPointWeights();
        int keptCount = 0;
        added.clear();
        for (int i = 0; i < cluster->GetControlPointIndicesCount(); ++i) {
            size_t source = size_t(points[i]);
            for (int point = source < first.size() ? first[source] : -1; point >= 0; point = next[point])
                added.emplace_back(point, weights[i]);
            if (source >= sources.size() ? source >= first.size() : sources[source] == points[i]) {
                points[keptCount] = points[i];
                weights[keptCount++] = weights[i];
            }
        }
        cluster->SetControlPointIWCount(keptCount);
        for (auto [point, weight] : added)
            cluster->AddControlPointIndex(point, weight);
    }
}

/// Replaces all values of an element by one for each control point.
template <class T>
void SetByControlPoint(KNyxLayerElementTemplate<T>& element, const std::vector<T>& values)
{
    element.Clear();
    element.SetMappingMode(Element::eByControlPoint);
    element.SetReferenceMode(Element::eDirect);
    element.GetDirectArray().Resize(int(values.size()));
    KNyxLockedArray<T> target(element.GetDirectArray());
    std::copy_n(values.begin(), target.size(), target.begin());
}

/// Whether the values can differ between the corners of a polygon.
bool VariesByCorner(const Element* element)
{
    return element && (element->GetMappingMode() == Element::eByPolygonVertex ||
                       element->GetMappingMode() == Element::eByControlPoint);
}

/// The texture coordinates of all layers, each once.
std::vector<KNyxLayerElementUV*> ListUVs(KNyxMesh& mesh)
{
    std::vector<KNyxLayerElementUV*> sets;
    for (int i = 0; KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        for (int type = Element::eFirstTextureChannel; type < Element::eElementTypeCount; ++type) {
            KNyxLayerElementUV* set = layer->GetUVs(Element::ELayerElementType(type));
            if (set && std::ranges::find(sets, set) == sets.end())
                sets.push_back(set);
        }
    }
    return sets;
}

/// The values of an element that is mapped by control point. Others leave them as they are.
template <class T>
void GetByControlPoint(const KNyxLayerElementTemplate<T>* element, std::vector<T>& values)
{
    if (!element || element->GetMappingMode() != Element::eByControlPoint)
        return;
    KNyxLockedArray<const T> direct(element->GetDirectArray());
    KNyxLockedArray<const int> indices(element->GetIndexArray());
    size_t count = std::min(values.size(), element->UsesIndexArray() ? indices.size() : direct.size());
    for (size_t i = 0; i < count; ++i) {
        size_t place = element->UsesIndexArray() ? size_t(indices[i]) : i;
        if (place < direct.size())
            values[i] = direct[place];
    }
}

/// Gives a shape with a normal for each point those of the mesh where it has too few.
void AddNormalsThatStay(KNyxShape& shape, const KNyxMesh& mesh)
{
    const KNyxLayerElementNormal* normals = shape.GetLayer(0) ? shape.GetLayer(0)->GetNormals() : nullptr;
    if (!normals || normals->GetMappingMode() != Element::eByControlPoint)
        return;
    const int known = normals->UsesIndexArray() ? normals->GetIndexArray().GetCount()
                                                : normals->GetDirectArray().GetCount();
    if (known == 0 || known >= mesh.GetControlPointsCount())
        return;
    for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
        for (int corner = 0; corner < mesh.GetPolygonSize(polygon); ++corner) {
            const int point = mesh.GetPolygonVertex(polygon, corner);
            if (point < known || point >= mesh.GetControlPointsCount())
                continue;
            KNyxVector4 normal;
            mesh.GetPolygonVertexNormal(polygon, corner, normal);
            shape.SetControlPointNormalAt(normal, point);
        }
    }
}

} // namespace

void KNyxMesh::RearrangePoints(std::span<const int> sources)
{
    for (KNyxShape* shape : ListShapes()) {
        const KLoadedContent content(*shape);
        AddPointsThatStay(*shape, *this);
        AddNormalsThatStay(*shape, *this);
        RearrangePointsOf(*shape, sources);
    }
    RearrangePointsOf(*this, sources);
}

/// What a split leads to, by new control point.
struct KNyxMesh::KSplit
{
    explicit KSplit(const KNyxMesh& mesh)
        : vertices(mesh.mPolygonVertices.begin(), mesh.mPolygonVertices.end())
    {
        Resize(mesh.GetControlPointsCount());
        sources = CountUp(mesh.GetControlPointsCount());
        // Points without a corner keep what they have.
        GetByControlPoint(mesh.GetLayer(0)->GetNormals(), normals);
        GetByControlPoint(mesh.GetLayer(0)->GetUVs(), uvs);
    }
    void Add(int controlPoint, const KDuplicateVertex& corner)
    {
        auto point = size_t(corner.mControlPoint);
        if (corner.mControlPoint < 0 || size_t(corner.mPolygonVertex) >= vertices.size())
            return;
        if (point >= sources.size())
            Resize(point + 1);
        sources[point] = controlPoint;
        normals[point] = corner.mNormal;
        uvs[point] = corner.mUV;
        vertices[corner.mPolygonVertex] = corner.mControlPoint;
    }
    void Resize(size_t count)
    {
        sources.resize(count, -1);
        normals.resize(count, KNyxVector4(0, 0, 0, 1));
        uvs.resize(count);
    }

    std::vector<int> sources; // the former points
    std::vector<KNyxVector4> normals;
    std::vector<KNyxVector2> uvs;
    std::vector<int> vertices; // the polygon vertices
};

/// Calls the function with each corner's control point and what the corner is to get.
template <class Function>
void KNyxMesh::ForEachSplitCorner(Function function) const
{
    const KNyxLayer& layer = *GetLayer(0);
    bool hasNormals = VariesByCorner(layer.GetNormals());
    const KNyxLayerElementUV* uvs = VariesByCorner(layer.GetUVs()) ? layer.GetUVs() : nullptr;
    int newPoint = GetControlPointsCount();
    std::vector<bool> isTaken(newPoint);
    KDuplicateVertex corner{-1, 0, {0, 0, 0, 1}, {}, -1};
    for (int polygon = 0; polygon < GetPolygonCount(); ++polygon) {
        for (int i = 0; i < mPolygons[polygon].mSize; ++i) {
            int point = mPolygonVertices[++corner.mPolygonVertex];
            if (size_t(point) >= isTaken.size())
                continue;
            corner.mControlPoint = isTaken[point] ? newPoint++ : point;
            isTaken[point] = true;
            if (hasNormals)
                GetPolygonVertexNormal(polygon, i, corner.mNormal);
            int place = uvs ? FindValue(*uvs, polygon, i) : -1;
            if (place >= 0)
                corner.mUV = uvs->GetDirectArray().GetAt(place);
            corner.mEdge = GetMeshEdgeIndexForPolygon(polygon, i);
            function(point, corner);
        }
    }
}

void KNyxMesh::BuildSplitList(KSplitList& list, ESplitObject what) const
{
    const KLoadedContent content(*this);
    if (!GetLayer(0) || what != eSplitByNormal)
        return;
    list.Clear();
    list.SetCount(GetControlPointsCount());
    for (KArrayTemplate<KDuplicateVertex>*& corners : list)
        corners = new KArrayTemplate<KDuplicateVertex>;
    ForEachSplitCorner([&](int point, const KDuplicateVertex& corner) { list[point]->Add(corner); });
}

void KNyxMesh::SplitPoints(ELayerElementType type)
{
    const KLoadedContent content(*this);
    if (!GetLayer(0))
        return;
    KSplit split(*this);
    ForEachSplitCorner([&](int point, const KDuplicateVertex& corner) { split.Add(point, corner); });
    Apply(split, type);
}

void KNyxMesh::SplitPointsForHardEdge(const KSplitList& list, ELayerElementType type)
{
    const KLoadedContent content(*this);
    if (!GetLayer(0))
        return;
    KSplit split(*this);
    // Points that the list leaves out get the values of their first corner.
    ForEachSplitCorner([&](int point, const KDuplicateVertex& corner) {
        if (corner.mControlPoint == point)
            split.Add(point, corner);
    });
    for (int point = 0; point < std::min(list.GetCount(), GetControlPointsCount()); ++point) {
        for (int i = 0; list[point] && i < list[point]->GetCount(); ++i)
            split.Add(point, (*list[point])[i]);
    }
    Apply(split, type);
}

void KNyxMesh::Apply(const KSplit& split, ELayerElementType type)
{
    MoveCorners(split.vertices, split.sources);
    KNyxLayer& layer = *GetLayer(0);
    if (VariesByCorner(layer.GetNormals()))
        SetByControlPoint(*layer.GetNormals(), split.normals);
    if (VariesByCorner(layer.GetUVs()) && layer.GetUVs(type))
        SetByControlPoint(*layer.GetUVs(type), split.uvs);

    // Smoothing between polygons has no meaning once they are apart.
    KNyxLayer* smoothed = GetLayer(0, Element::eSmoothing);
    if (smoothed && smoothed->GetSmoothing()->GetMappingMode() == Element::eByEdge)
        smoothed->GetSmoothing()->Destroy();
}

void KNyxMesh::MoveCorners(std::span<const int> vertices, std::span<const int> sources)
{
    std::vector<int> edgeOfSide;
    for (int side = 0; mEdges.GetCount() > 0 && side < GetPolygonVertexCount(); ++side)
        edgeOfSide.push_back(GetTopology().GetEdgeOfSide(side));

    mTopology.reset();
    std::ranges::copy(vertices, mPolygonVertices.begin());
    SplitClusters(*this, sources);
    RearrangePoints(sources);

    // Each side that has lost its edge gets one of its own.
    if (edgeOfSide.empty())
        return;
    std::vector<int> edges = CountUp(mEdges.GetCount());
    KMeshTopology& topology = GetTopology();
    for (int side = 0; side < GetPolygonVertexCount(); ++side) {
        if (topology.GetEdgeOfSide(side) >= 0 || topology.GetFirstSide(side) < 0)
            continue;
        topology.SetEdge(mEdges.Add(side), side);
        edges.push_back(edgeOfSide[side]);
    }
    RearrangeElements(Element::eByEdge, edges);
}

/// How far points that merge may lie apart. Small meshes, as in scenes of metres, would lose their shape to
/// the usual distance.
static double GetMergeTolerance(std::span<const KNyxVector4> points)
{
    constexpr double kTolerance = 0.0001;
    double size = 0;
    for (const KNyxVector4& point : points) {
        if (const double distance = point.Distance(points[0]); std::isfinite(distance))
            size = std::max(size, distance);
    }
    return size > 0 ? kTolerance * std::min(size, 1.0) : kTolerance;
}

/// A number for each control point, equal where clusters have the same weights and shapes go the same way.
static std::vector<uint64_t> NumberMotions(const KNyxMesh& mesh, double tolerance)
{
    const std::span points(mesh.GetControlPoints(), size_t(mesh.GetControlPointsCount()));
    std::vector<uint64_t> motions(points.size());
    constexpr uint64_t kFactor = 0x9E3779B97F4A7C15u;
    uint64_t source = 1; // a cluster, or an axis of a shape
    auto add = [&](size_t point, double value) {
        const uint64_t bits = std::bit_cast<uint64_t>(value + 0.0) * kFactor;
        motions[point] += (bits ^ bits >> 32) * source;
    };
    for (const KNyxCluster* cluster : GetClusters(mesh)) {
        source *= kFactor;
        for (int i = 0; i < cluster->GetControlPointIndicesCount(); ++i) {
            if (size_t point = size_t(cluster->GetControlPointIndices()[i]); point < points.size())
                add(point, cluster->GetControlPointWeights()[i]);
        }
    }
    for (int i = 0; i < mesh.GetShapeCount(); ++i) {
        const KNyxShape& shape = *mesh.GetShape(i);
        const KLoadedContent content(shape);
        const size_t count = std::min(points.size(), size_t(shape.GetControlPointsCount()));
        for (int axis = 0; axis < 3; ++axis) {
            source *= kFactor;
            for (size_t point = 0; point < count; ++point)
                add(point,
                    std::round((shape.GetControlPoints()[point][axis] - points[point][axis]) / tolerance));
        }
    }
    return motions;
}

bool KNyxMesh::BuildMergeList(KArrayTemplate<int>& list, ESplitObject what, bool) const
{
    if (what != eSplitByNormal)
        return false;
    const KLoadedContent content(*this);
    std::span<const KNyxVector4> points(GetControlPoints(), size_t(GetControlPointsCount()));
    const double tolerance = GetMergeTolerance(points), cellSize = 8 * tolerance;
    // Round numbers lie in the middle of a cell, where no other one is in reach.
    auto getCell = [=](double position) { return std::floor(position * (1 / cellSize) + 0.5); };

    // Lips that touch must still open: points merge only with those that move as they do.
    const std::vector<uint64_t> motions = NumberMotions(*this, tolerance);

    // Each cell has a list of its points, the last one first. Cells may share a list: the distance decides.
    std::vector<int> lists(std::bit_ceil(4 * points.size() + 1), -1);
    std::vector<int> next(points.size());
    auto getList = [&](size_t i, double x, double y, double z) -> int& {
        uint64_t hash = motions[i];
        for (double part : {x, y, z}) {
            hash = (hash ^ std::bit_cast<uint64_t>(part + 0.0)) * 0x9E3779B97F4A7C15u;
            hash ^= hash >> 32;
        }
        return lists[hash & (lists.size() - 1)];
    };

    bool hasFound = false;
    list.Clear();
    list.SetCount(int(points.size()));
    for (size_t i = 0; i < points.size(); ++i) {
        // The cells in reach are those of the corners of a small cube around the point. Its own one comes
        // first: a match there cuts the other searches short.
        const KNyxVector4& point = points[i];
        list[i] = int(i);
        if (!std::isfinite(point[0]) || !std::isfinite(point[1]) || !std::isfinite(point[2]))
            continue; // near to none, and all would be in one list
        double cells[3][2];
        int sameCells = 0;
        for (int axis = 0; axis < 3; ++axis) {
            double own = getCell(point[axis]);
            double below = getCell(point[axis] - tolerance);
            cells[axis][0] = own;
            cells[axis][1] = below != own ? below : getCell(point[axis] + tolerance);
            sameCells |= (cells[axis][0] == cells[axis][1]) << axis;
        }
        int match = -1;
        for (int corner = 0; corner < 8; ++corner) {
            if (corner & sameCells)
                continue;
            int other = getList(i, cells[0][corner & 1], cells[1][corner >> 1 & 1], cells[2][corner >> 2]);
            while (other > match &&
                   !(motions[i] == motions[other] && point.Distance(points[other]) <= tolerance))
                other = next[other];
            match = std::max(match, other);
        }
        if (match >= 0) {
            list[i] = list[match];
            hasFound = true;
        }
        next[i] = std::exchange(getList(i, cells[0][0], cells[1][0], cells[2][0]), int(i));
    }
    return hasFound;
}

/// Leaves the points without a new place out.
static void MovePoints(KNyxCluster& cluster, const std::vector<int>& places)
{
    int* points = cluster.GetControlPointIndices();
    double* weights = cluster.GetControlPointWeights();
    int keptCount = 0;
    for (int i = 0; i < cluster.GetControlPointIndicesCount(); ++i) {
        const int place = size_t(points[i]) < places.size() ? places[points[i]] : -1;
        if (place < 0)
            continue;
        points[keptCount] = place;
        weights[keptCount++] = weights[i];
    }
    cluster.SetControlPointIWCount(keptCount);
}

void KNyxMesh::MergePointsForPolygonVerteNormals(const KArrayTemplate<int>& list)
{
    const KLoadedContent content(*this);
    int count = GetControlPointsCount();
    auto isTarget = [&](int point) {
        return unsigned(point) < unsigned(count) && (point >= list.GetCount() || list[point] == point);
    };
    std::vector<int> kept;
    std::vector<int> places(count, -1); // the new numbers of all points
    for (int i = 0; i < count; ++i) {
        if (isTarget(i) || !isTarget(list[i])) {
            places[i] = int(kept.size());
            kept.push_back(i);
        }
    }
    if (kept.size() == places.size())
        return;

    auto mapByCorner = [&](KNyxLayerElement& element) {
        element.Rearrange({mPolygonVertices.begin(), mPolygonVertices.end()});
        element.SetMappingMode(Element::eByPolygonVertex);
    };
    KNyxLayerElementNormal* normals = GetLayer(0) ? GetLayer(0)->GetNormals() : nullptr;
    if (normals && normals->GetMappingMode() == Element::eByControlPoint)
        mapByCorner(*normals);
    // Other values have seams where the points that merge differ.
    auto keepSeams = [&]<class T>(KNyxLayerElementTemplate<T>* element) {
        std::vector<T> values(static_cast<size_t>(count));
        GetByControlPoint(element, values);
        bool hasSeam = false;
        for (int i = 0; i < count && !hasSeam; ++i)
            hasSeam = places[i] < 0 && values[i] != values[list[i]];
        if (hasSeam) {
            element->ConvertDirectToIndexToDirect();
            mapByCorner(*element);
        }
    };
    for (KNyxLayerElementUV* uvs : ListUVs(*this))
        keepSeams(uvs);
    auto keepSeamsOf = [&](KNyxLayerContainer& geometry) {
        for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
            keepSeams(layer->GetNormals());
            keepSeams(layer->GetTangents());
            keepSeams(layer->GetBinormals());
            keepSeams(layer->GetVertexColors());
        }
    };
    keepSeamsOf(*this);
    for (KNyxShape* shape : ListShapes()) {
        const KLoadedContent shapeContent(*shape);
        AddNormalsThatStay(*shape, *this);
        keepSeamsOf(*shape);
    }
    RearrangePoints(kept);
    for (KNyxCluster* cluster : GetClusters(*this))
        MovePoints(*cluster, places);

    for (int i = 0; i < count; ++i) {
        if (places[i] < 0)
            places[i] = places[list[i]];
    }
    mTopology.reset();
    for (int& point : mPolygonVertices) {
        if (size_t(point) < places.size())
            point = places[point];
    }

    // Edges that a split has added repeat others now.
    int edgeCount = GetMeshEdgeCount();
    while (edgeCount > 0 && GetTopology().GetEdgeOfSide(mEdges[edgeCount - 1]) != edgeCount - 1)
        --edgeCount;
    if (edgeCount < GetMeshEdgeCount()) {
        SetMeshEdgeCount(edgeCount);
        RearrangeElements(Element::eByEdge, CountUp(edgeCount));
    }
}

} // namespace nyxsdk_cm_infra
