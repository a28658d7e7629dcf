#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/platform/memory.h"

#include <numeric>

// Changes to the polygons of a mesh, which its edges and layers follow.

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

std::vector<KNyxShape*> KNyxMesh::ListShapes()
{
    std::vector<KNyxShape*> shapes;
    for (int i = 0; i < GetShapeCount(); ++i)
        shapes.push_back(GetShape(i));
    std::ranges::sort(shapes);
    shapes.erase(std::unique(shapes.begin(), shapes.end()), shapes.end());
    return shapes;
}

/// Polygons behind those that an element has groups for know their own.
static void AddLaterGroups(KNyxMesh& mesh)
{
    for (int i = 0; KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        KNyxLayerElementPolygonGroup* element = layer->GetPolygonGroups();
        if (!element || element->GetMappingMode() != Element::eByPolygon ||
            (element->GetReferenceMode() == Element::eIndexToDirect &&
             element->GetDirectArray().GetCount() > 0))
            continue;
        auto& groups = element->UsesIndexArray() ? element->GetIndexArray() : element->GetDirectArray();
        for (int polygon = groups.GetCount(); polygon > 0 && polygon < mesh.GetPolygonCount(); ++polygon)
            groups.Add(mesh.GetPolygonGroup(polygon));
    }
}

void KNyxMesh::RearrangeWithShapes(EMappingMode mapping, std::span<const int> sources)
{
    if (mapping == Element::eByPolygon)
        AddLaterGroups(*this);
    RearrangeElements(mapping, sources);
    for (KNyxShape* shape : ListShapes()) {
        const KLoadedContent content(*shape);
        shape->RearrangeElements(mapping, sources);
    }
}

// Removing polygons

int KNyxMesh::RemovePolygon(int polygon) { return RemovePolygons({polygon}) ? polygon : -1; }

/// An edge whose side is gone. Another side may join the same control points.
struct KNyxMesh::KLostEdge
{
    std::pair<int, int> ends; // the lower one first
    int edge;
};

int KNyxMesh::RemovePolygons(std::vector<int> removed)
{
    std::erase_if(removed, [&](int polygon) { return !HasPolygon(polygon); });
    if (removed.empty())
        return 0;
    std::ranges::sort(removed);
    removed.erase(std::unique(removed.begin(), removed.end()), removed.end());
    const KLoadedContent content(*this);
    // Materials never leave their list, only the indices to them go.
    for (int i = 0; i < GetLayerCount(); ++i)
        ConvertDirectToIndexToDirect(i);

    std::vector<int> polygons; // that stay
    std::vector<int> corners;
    polygons.reserve(GetPolygonCount() - removed.size());
    corners.reserve(GetPolygonVertexCount());
    auto next = removed.begin();
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (next != removed.end() && *next == i) {
            ++next;
            continue;
        }
        polygons.push_back(i);
        for (int corner = 0; corner < mPolygons[i].mSize; ++corner)
            corners.push_back(mPolygons[i].mIndex + corner);
    }
    RearrangeWithShapes(Element::eByPolygon, polygons);
    RearrangeWithShapes(Element::eByPolygonVertex, corners);

    std::vector<KLostEdge> lostEdges = MoveEdges(corners);
    mTopology.reset();
    for (size_t i = 0; i < corners.size(); ++i)
        mPolygonVertices[i] = mPolygonVertices[corners[i]];
    mPolygonVertices.SetCount(int(corners.size()));
    int index = 0;
    for (size_t i = 0; i < polygons.size(); ++i) {
        mPolygons[i] = mPolygons[polygons[i]];
        mPolygons[i].mIndex = std::exchange(index, index + mPolygons[i].mSize);
    }
    mPolygons.SetCount(int(polygons.size()));
    FindLostEdges(lostEdges);
    return int(removed.size());
}

/// Lets the edges refer to the sides as they will be when only these corners are left.
std::vector<KNyxMesh::KLostEdge> KNyxMesh::MoveEdges(std::span<const int> corners)
{
    std::vector<KLostEdge> lostEdges;
    if (mEdges.GetCount() == 0)
        return lostEdges;
    std::vector<int> places(mPolygonVertices.GetCount(), -1);
    for (size_t i = 0; i < corners.size(); ++i)
        places[corners[i]] = int(i);
    for (int edge = 0; edge < mEdges.GetCount(); ++edge) {
        size_t side = size_t(mEdges[edge]);
        int place = side < places.size() ? places[side] : -1;
        if (place < 0) {
            int a, b;
            GetMeshEdgeVertices(edge, a, b);
            lostEdges.push_back({std::minmax(a, b), edge});
        }
        mEdges[edge] = place;
    }
    return lostEdges;
}

/// Gives lost edges the first side that fits, and removes those without any.
void KNyxMesh::FindLostEdges(std::vector<KLostEdge>& lostEdges)
{
    if (lostEdges.empty())
        return;
    std::ranges::sort(lostEdges, {}, &KLostEdge::ends);
    for (const KNyxPolygonRecord& polygon : GetPolygons()) {
        for (int corner = 0; corner < polygon.mSize; ++corner) {
            int next = corner + 1 < polygon.mSize ? corner + 1 : 0;
            std::pair<int, int> ends = std::minmax(mPolygonVertices[polygon.mIndex + corner],
                                                   mPolygonVertices[polygon.mIndex + next]);
            for (const KLostEdge& lost : std::ranges::equal_range(lostEdges, ends, {}, &KLostEdge::ends)) {
                if (mEdges[lost.edge] >= 0)
                    break; // an earlier side has served them all
                mEdges[lost.edge] = polygon.mIndex + corner;
            }
        }
    }

    std::vector<int> edges; // that stay
    for (int edge = 0; edge < mEdges.GetCount(); ++edge) {
        if (mEdges[edge] >= 0)
            edges.push_back(edge);
    }
    for (size_t i = 0; i < edges.size(); ++i)
        mEdges[i] = mEdges[edges[i]];
    mEdges.SetCount(int(edges.size()));
    RearrangeElements(Element::eByEdge, edges);
}

bool KNyxMesh::IsBadPoly(int polygon) const
{
    const int* begin = mPolygonVertices + GetPolygonVertexIndex(polygon);
    const int* end = begin + std::max(0, GetPolygonSize(polygon));
    if (end - begin > 50) {
        std::vector<int> sorted(begin, end);
        std::ranges::sort(sorted);
        return std::ranges::adjacent_find(sorted) != sorted.end();
    }
    for (const int* corner = begin; corner < end; ++corner) {
        if (std::find(begin, corner, *corner) != corner)
            return true;
    }
    return false;
}

bool KNyxMesh::CheckSamePointTwice() const
{
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (IsBadPoly(i))
            return true;
    }
    return false;
}

int KNyxMesh::RemoveBadPolygons()
{
    std::vector<int> bad;
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (IsBadPoly(i))
            bad.push_back(i);
    }
    return RemovePolygons(std::move(bad));
}

// Triangles

/// How many values an element with this mapping has.
static int CountParts(const KNyxMesh& mesh, Element::EMappingMode mapping)
{
    switch (mapping) {
    case Element::eByControlPoint:
        return mesh.GetControlPointsCount();
    case Element::eByPolygonVertex:
        return mesh.GetPolygonVertexCount();
    case Element::eByPolygon:
        return mesh.GetPolygonCount();
    case Element::eByEdge:
        return mesh.GetMeshEdgeCount();
    default:
        return mapping == Element::eAllSame ? 1 : 0;
    }
}

/// The indices of materials can be repeated, not the materials themselves. A part beyond the last material
/// gets an index that names none.
static void IndexMaterials(KNyxMesh& mesh)
{
    for (int i = 0; i < mesh.GetLayerCount(); ++i) {
        if (!mesh.ConvertDirectToIndexToDirect(i))
            continue;
        KNyxLayerElementMaterial& materials = *mesh.GetLayer(i)->GetMaterials();
        materials.GetIndexArray().Resize(CountParts(mesh, materials.GetMappingMode()));
        KNyxLockedArray<int> indices(materials.GetIndexArray());
        std::iota(indices.begin(), indices.end(), 0);
    }
}

namespace
{

/// What becomes of polygons that are cut into triangles.
struct KCutPolygons
{
    explicit KCutPolygons(const KNyxMesh& mesh) : sides(size_t(mesh.GetPolygonVertexCount()))
    {
        polygons.reserve(size_t(mesh.GetPolygonVertexCount() - 2 * mesh.GetPolygonCount()));
        corners.reserve(3 * polygons.capacity());
        for (const std::vector<int>* list : {&polygons, &corners, &sides})
            platform::AnnounceFilling(const_cast<int*>(list->data()), list->capacity() * sizeof(int));
    }

    /// The triangles name the polygon's corners by their places in it.
    void Add(int polygon, int first, int size, std::span<const int> triangles)
    {
        next.resize(size_t(size));
        std::iota(next.begin(), next.end(), 1);
        next.back() = 0;
        int* const newSides = sides.data() + first;
        int* const nextCorners = next.data();
        int place = int(corners.size());
        std::pair<int, int> cut = {0, 1}; // the newest, as a side of what is left
        for (size_t i = 0; i < triangles.size(); ++i) {
            int from = triangles[i];
            int to = triangles[i % 3 == 2 ? i - 2 : i + 1];
            if (to == (from + 1 < size ? from + 1 : 0)) {
                newSides[from] = place;
            } else if (to != nextCorners[from]) {
                cuts.push_back(place);
                cut = {to, from};
            }
            if (i % 3 == 2)
                nextCorners[cut.first] = cut.second;
            corners.push_back(first + from);
            ++place;
        }
        polygons.insert(polygons.end(), size - 2, polygon);
    }

    std::vector<int> polygons; // for each triangle: what it was cut from
    std::vector<int> corners;  // for each corner of a triangle
    std::vector<int> sides;    // the new places of the old sides
    std::vector<int> cuts;     // the new sides between triangles, each once
    std::vector<int> next;     // by corner of the polygon: the next one of what is left of it
};

/// The cuts, which are the last edges, lie within a polygon. An element without any values stays so.
void SmoothCuts(KNyxMesh& mesh, int firstCut)
{
    for (int i = 0; KNyxLayer* layer = mesh.GetLayer(i); ++i) {
        KNyxLayerElementSmoothing* smoothing = layer->GetSmoothing();
        if (!smoothing || smoothing->GetMappingMode() != Element::eByEdge)
            continue;
        const KNyxLockedArray<int> values(smoothing->GetDirectArray());
        if (int(values.size()) == mesh.GetMeshEdgeCount())
            std::fill(values.begin() + firstCut, values.end(), 1);
    }
}

} // namespace

void KNyxMesh::Triangulate(const std::function<std::span<const int>(int polygon)>& listTriangles)
{
    IndexMaterials(*this);
    std::vector<int> flat; // polygons that hold no triangle
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (mPolygons[i].mSize < 3)
            flat.push_back(i);
    }
    RemovePolygons(std::move(flat));

    KCutPolygons cut(*this);
    for (int i = 0; i < GetPolygonCount(); ++i)
        cut.Add(i, mPolygons[i].mIndex, mPolygons[i].mSize, listTriangles(i));
    const auto& [polygons, corners, sides, cuts, next] = cut;
    RearrangeWithShapes(Element::eByPolygon, polygons);
    RearrangeWithShapes(Element::eByPolygonVertex, corners);

    mTopology.reset();
    KArrayTemplate<KNyxPolygonRecord> newPolygons;
    KArrayTemplate<int> newVertices;
    newPolygons.SetCount(int(polygons.size()));
    newVertices.SetCount(int(corners.size()));
    for (size_t i = 0; i < polygons.size(); ++i)
        newPolygons[i] = {3 * int(i), 3, mPolygons[polygons[i]].mGroup};
    for (size_t i = 0; i < corners.size(); ++i)
        newVertices[i] = mPolygonVertices[corners[i]];
    mPolygons = std::move(newPolygons);
    mPolygonVertices = std::move(newVertices);

    if (mEdges.GetCount() == 0)
        return;
    for (int& side : mEdges)
        side = size_t(side) < sides.size() ? sides[side] : -1;
    int edgeCount = mEdges.GetCount();
    mEdges.SetCount(edgeCount + int(cuts.size()));
    std::ranges::copy(cuts, mEdges.begin() + edgeCount);

    std::vector<int> edges(size_t(mEdges.GetCount()), -1);
    std::iota(edges.begin(), edges.begin() + edgeCount, 0);
    RearrangeElements(Element::eByEdge, edges);
    SmoothCuts(*this, edgeCount);
}

} // namespace nyxsdk_cm_infra
