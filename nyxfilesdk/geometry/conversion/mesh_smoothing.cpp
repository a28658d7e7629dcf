/*
 * Converts between normals, smooth edges and smoothing groups. The edge conversions rest on the
 * mesh topology, where the first side of an edge stands for the edge: facts are gathered there
 * from all its sides and then read back for each entry of the mesh's edge array. Going from edges
 * to groups needs a search, since a polygon's groups are bits of one int and may not be shared
 * across hard edges. Results that go into a smoothing element are stored through one function,
 * which changes the mapping mode together with the values.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"

#include <list>
#include <map>
#include <numeric>

// The three ways to say where a mesh is smooth: normals, smooth edges and smoothing groups.

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

namespace
{

/// The smoothing of the index-th layer that has any; null unless it is direct and mapped like this.
template <class Mesh>
auto* FindSmoothing(Mesh& mesh, int index, Element::EMappingMode mapping)
{
    auto* layer = mesh.GetLayer(index, Element::eSmoothing);
    auto* smoothing = layer ? layer->GetSmoothing() : nullptr;
    // Callers read the direct array straight by edge or polygon number, so an element with an
    // index array is turned away here.
    return smoothing && smoothing->GetMappingMode() == mapping && !smoothing->UsesIndexArray() ? smoothing
                                                                                               : nullptr;
}

/// False, and nothing changes, while somebody holds the values.
bool Store(KNyxLayerElementSmoothing& smoothing, Element::EMappingMode mapping, std::span<const int> values)
{
    smoothing.GetDirectArray().Resize(int(values.size()));
    // A refused resize shows only in the status, so it is checked before anything is written. The
    // mapping mode comes last and always matches the values that are stored.
    if (smoothing.GetDirectArray().GetStatus() != LockAccessStatus::eSuccess)
        return false;
    KNyxLockedArray<int> stored(smoothing.GetDirectArray());
    std::copy_n(values.begin(), stored.size(), stored.begin());
    smoothing.SetMappingMode(mapping);
    return true;
}

const KNyxLayerElementNormal* FindNormalsOfCorners(const KNyxMesh& mesh)
{
    // Layers whose normals are mapped in another way are passed over, so the result may come from
    // a higher layer than the first one with normals.
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i, Element::eNormals); ++i) {
        const KNyxLayerElementNormal* normals = layer->GetNormals();
        if (normals->UsesDirectArray() && (normals->GetMappingMode() == Element::eByControlPoint ||
                                           normals->GetMappingMode() == Element::eByPolygonVertex))
            return normals;
    }
    return nullptr;
}

/// For the first side of each edge: whether it has exactly one other, with the same normals at both ends.
std::vector<bool> FindSmoothSides(const KNyxMesh& mesh, const KMeshTopology& topology,
                                  const KNyxLayerElementNormal& element)
{
    const KNyxLockedArray<const KNyxVector4> normals(element.GetDirectArray());
    const KNyxLockedArray<const int> indices(element.GetIndexArray());
    auto find = [&](size_t corner) -> const KNyxVector4* {
        // A corner beyond the index array is sent to normals.size(), and a negative index becomes
        // a huge size_t; both end as null in the test below.
        if (element.UsesIndexArray())
            corner = corner < indices.size() ? size_t(indices[corner]) : normals.size();
        return corner < normals.size() ? &normals[corner] : nullptr;
    };
    auto agree = [&](int first, int second) {
        const KNyxVector4* a = find(size_t(first));
        const KNyxVector4* b = find(size_t(second));
        auto isClose = [&](int i) { return std::abs((*a)[i] - (*b)[i]) <= 1e-6; };
        // A missing normal agrees with nothing, so its edge becomes hard. The fourth component is
        // not compared.
        return a && b && isClose(0) && isClose(1) && isClose(2);
    };

    const int* vertices = mesh.GetPolygonVertices();
    std::vector<int> ends(size_t(mesh.GetPolygonVertexCount())); // by side
    std::vector<bool> isSmooth(ends.size());
    std::vector<bool> hasOther(ends.size());
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        for (int side = polygon.mIndex, end = side + polygon.mSize; side < end; ++side) {
            // A side goes by the number of the corner it starts from; the last one closes the
            // polygon at its first corner.
            ends[side] = side + 1 < end ? side + 1 : polygon.mIndex;
            const int first = topology.GetFirstSide(side);
            // The first side has nothing to be compared with yet. For later sides ends[first] has
            // to be filled already, so this relies on first sides coming earlier in the walk.
            if (first < 0 || first == side)
                continue;
            // Neighbours mostly run along an edge in opposite directions. If the first side goes
            // from point 4 to 7 and this one from 7 to 4, the start of the first is compared with
            // the end of this one, both at point 4.
            const bool isReversed = vertices[side] != vertices[first];
            // A third side finds hasOther set and clears the flag for good, so an edge with more
            // than two sides is hard.
            isSmooth[first] = !hasOther[first] && agree(first, isReversed ? ends[side] : side) &&
                              agree(ends[first], isReversed ? side : ends[side]);
            hasOther[first] = true;
        }
    }
    return isSmooth;
}

/// Finds smoothing groups that polygons share across smooth edges, and never across hard ones.
class KSmoothingGroups
{
public:
    KSmoothingGroups(KNyxMesh& mesh, const KNyxLayerElementSmoothing& smoothing)
        : mMasks(size_t(mesh.GetPolygonCount())), mForbidden(mMasks.size())
    {
        mesh.ComputeComponentMaps(mPolygonsOfEdge, mEdgesOfPolygon);
        smoothing.GetDirectArray().CopyTo(mIsSmooth);
        // Brought to the number of edges, so that a lookup by edge stays in range even if the
        // element holds fewer values.
        mIsSmooth.SetCount(mesh.GetMeshEdgeCount());
        mForbiddenOnce.resize(size_t(mesh.GetMeshEdgeCount()));
        mForbiddenTwice = mForbiddenOnce;
    }

    /// False when a smooth edge finds no free group.
    bool JoinNeighbours(int polygon)
    {
        bool isComplete = true;
        // Read once, so what the joins of this very call forbid to the polygon doesn't count until
        // a later call.
        const unsigned forbidden = mForbidden[polygon];
        ForEachEdge(polygon, [&](int edge) {
            const std::span<const int> others = GetList(mPolygonsOfEdge, edge);
            // Each edge starts again from the lowest group and only moves up, so polygons around
            // it share a group wherever one is free to all.
            unsigned bit = 1;
            for (size_t i = 0; mIsSmooth[edge] && i < others.size();) {
                const int other = others[i++];
                if (other == polygon)
                    continue;
                // A group that the other polygon already has is open to it even if forbidden. With
                // 1 forbidden to this polygon and 2 to the other, the bit goes from 1 to 2 to 4.
                // After the highest bit the shift gives 0, which ends the loop.
                while (bit & (forbidden | (mForbidden[other] & ~unsigned(mMasks[other]))))
                    bit <<= 1;
                Add(other, bit);
                Add(polygon, bit);
                isComplete &= bit != 0;
                // Polygons that already have the group are jumped over. With a bit of 0 the search
                // runs to the end of the list, so the edge is given up.
                i = FindOutsider(edge, bit, i);
            }
        });
        return isComplete;
    }

    std::span<const int> GetMasks() const { return mMasks; }

private:
    static std::span<const int> GetList(const KNyxComponentMap& map, int i)
    {
        // The polygons or edges of all entries lie in one array. With the offsets 0, 2, 5, list 1
        // covers places 2 to 4, so there must be one offset more than lists.
        return {map.mData.begin() + map.mOffsets[i], map.mData.begin() + map.mOffsets[i + 1]};
    }

    /// Once for an edge that the polygon has twice.
    template <class Function>
    void ForEachEdge(int polygon, Function function) const
    {
        // Comparing with just the previous edge is enough only while equal edges stand next to
        // each other in the list.
        int last = -1;
        for (int edge : GetList(mEdgesOfPolygon, polygon)) {
            if (std::exchange(last, edge) != edge)
                function(edge);
        }
    }

    /// The next place in an edge's list whose polygon lacks the group; a group of 0 is none.
    size_t FindOutsider(int edge, unsigned bit, size_t place)
    {
        constexpr size_t kLongList = 16;
        const std::span<const int> polygons = GetList(mPolygonsOfEdge, edge);
        auto isInside = [&](size_t i) {
            return i < polygons.size() && (bit == 0 || (unsigned(mMasks[polygons[i]]) & bit));
        };
        if (polygons.size() < kLongList) {
            while (isInside(place))
                ++place;
            return place;
        }
        // Polygons never leave a group, so each place remembers how many behind it are inside too.
        std::vector<int>& skips = mSkips[{edge, bit}];
        // New entries are 0, which means a step of one place.
        skips.resize(polygons.size());
        size_t end = place;
        while (isInside(end))
            end += size_t(skips[end]) + 1;
        // Shortens the way for later searches: every place passed now points straight to the end.
        // From place 3 to an end at 7 the entry becomes 3, so the next search jumps there in one
        // step.
        while (place < end)
            place += size_t(std::exchange(skips[place], int(end - place) - 1)) + 1;
        return end;
    }

    void Add(int polygon, unsigned bit)
    {
        // Also covers a bit of 0. Leaving early for a group that the polygon already has keeps the
        // counting by edge below right.
        if (!(bit & ~unsigned(mMasks[polygon])))
            return;
        mMasks[polygon] |= int(bit);
        ForEachEdge(polygon, [&](int edge) {
            // Two polygons of an edge have forbidden the group to all, each other included.
            if (mIsSmooth[edge] || (mForbiddenTwice[edge] & bit))
                return;
            (mForbiddenOnce[edge] & bit ? mForbiddenTwice : mForbiddenOnce)[edge] |= bit;
            // The polygon doesn't forbid the group to itself. Each edge walks its list at most
            // twice for one group, however many polygons it has.
            for (int other : GetList(mPolygonsOfEdge, edge))
                mForbidden[other] |= other != polygon ? bit : 0;
        });
    }

    KNyxComponentMap mPolygonsOfEdge, mEdgesOfPolygon;
    KArrayTemplate<int> mIsSmooth; // by edge
    // By polygon, one bit for each group. Bits are only ever added, which the remembered skips
    // depend on.
    std::vector<int> mMasks;
    std::vector<unsigned> mForbidden; // by polygon: the groups of its neighbours across hard edges
    std::vector<unsigned> mForbiddenOnce, mForbiddenTwice; // by edge: the groups that so many have forbidden
    std::map<std::pair<int, unsigned>, std::vector<int>> mSkips; // by edge and group
};

} // namespace

bool KNyxGeometryConverter::EmulateNormalsByPolygonVertex(KNyxMesh* mesh)
{
    if (!mesh)
        return false;
    std::vector<KNyxGeometryBase*> geometries = {mesh};
    for (KNyxShape* shape : mesh->ListShapes())
        geometries.push_back(shape);
    // A list, because adding to it never moves the entries that are already there. They all live
    // until the function returns.
    std::list<KLoadedContent> contents;
    std::vector<Element*> normals;
    for (KNyxGeometryBase* geometry : geometries) {
        contents.emplace_back(*geometry);
        KNyxLayer* layer = geometry->GetLayer(0, Element::eNormals);
        // Everything is checked before anything changes: the mesh and each of its shapes must have
        // one normal for each corner and the same number of points.
        if (!layer || layer->GetNormals()->GetDirectArray().GetCount() != mesh->GetPolygonVertexCount() ||
            geometry->GetControlPointsCount() != mesh->GetControlPointsCount())
            return false;
        normals.push_back(layer->GetNormals());
    }

    // A copy, since the mesh's own corners are about to be renumbered. Two triangles 0 1 2 and 2 1
    // 3 get the new points 0 to 5, taken from the old points 0, 1, 2, 2, 1, 3.
    const std::vector<int> sources(mesh->mPolygonVertices.begin(), mesh->mPolygonVertices.end());
    std::vector<int> vertices(sources.size());
    std::iota(vertices.begin(), vertices.end(), 0);
    mesh->MoveCorners(vertices, sources);
    // Corner k is now point k, so the values stay where they are and only their mode changes.
    // Doing this before the move would tie them to the old points.
    for (Element* element : normals)
        element->SetMappingMode(Element::eByControlPoint);
    return true;
}

bool KNyxGeometryConverter::ComputeEdgeSmoothingFromNormals(KNyxMesh* mesh) const
{
    if (!mesh)
        return false;
    const KLoadedContent content(*mesh);
    const KNyxLayerElementNormal* normals = FindNormalsOfCorners(*mesh);
    if (!normals || normals->GetDirectArray().IsWriteLocked())
        return false;
    if (mesh->GetMeshEdgeCount() == 0)
        mesh->BuildMeshEdgeArray();
    // Normals by control point are the same for all polygons around a point, so every edge keeps
    // this 1.
    std::vector<int> values(size_t(mesh->GetMeshEdgeCount()), 1);
    if (normals->GetMappingMode() == Element::eByPolygonVertex) {
        const KMeshTopology& topology = mesh->GetTopology();
        const std::vector<bool> isSmooth = FindSmoothSides(*mesh, topology, *normals);
        // An entry of the edge array is one side of its edge, not necessarily the first, whereas
        // the flags are kept at the first.
        std::ranges::transform(mesh->GetMeshEdges(), values.begin(), [&](int side) {
            int first = topology.GetFirstSide(side);
            return first >= 0 && isSmooth[first];
        });
    }

    KNyxLayer* layer = mesh->GetLayer(0, Element::eSmoothing);
    if (layer)
        layer->GetSmoothing()->Destroy();
    auto* smoothing = KNyxLayerElementSmoothing::Create(mesh, "");
    (layer ? layer : mesh->GetLayer(0))->SetSmoothing(smoothing);
    return Store(*smoothing, Element::eByEdge, values);
}

bool KNyxGeometryConverter::ListEdgeSmoothing(const KNyxMesh& mesh, int index, KArrayTemplate<int>& edges,
                                              KArrayTemplate<int>& values)
{
    const KLoadedContent content(mesh);
    const KNyxLayerElementSmoothing* smoothing = FindSmoothing(mesh, index, Element::eByPolygon);
    if (!smoothing)
        return false;
    const KMeshTopology topology(mesh.GetPolygons(),
                                 {mesh.mPolygonVertices.begin(), mesh.mPolygonVertices.end()},
                                 mesh.GetControlPointsCount());
    edges = mesh.mEdges;
    // A mesh without an edge array gets one entry for each edge that the topology knows; the mesh
    // itself is left as it is.
    if (edges.GetCount() == 0)
        topology.GetFirstSides(edges);

    const KNyxLockedArray<const int> masks(smoothing->GetDirectArray());
    // Starts with all bits and keeps those that every polygon at the edge has. Masks of 3 and 6
    // leave 2, a smooth edge; 1 and 2 leave 0, a hard one. A border edge keeps the mask of its
    // only polygon.
    std::vector<int> shared(size_t(mesh.GetPolygonVertexCount()), ~0); // by the first side of each edge
    for (size_t i = 0; i < mesh.GetPolygons().size(); ++i) {
        const KNyxPolygonRecord& polygon = mesh.GetPolygons()[i];
        for (int corner = 0; corner < polygon.mSize; ++corner) {
            if (int first = topology.GetFirstSide(polygon.mIndex + corner); first >= 0)
                shared[first] &= i < masks.size() ? masks[i] : 0;
        }
    }
    values = edges;
    for (int& value : values) {
        int first = topology.GetFirstSide(value);
        // An entry that belongs to no edge of the topology counts as smooth.
        value = first < 0 || shared[first] != 0;
    }
    return true;
}

std::vector<KNyxVector4> KNyxGeometryConverter::ComputeNormalsFromSmoothing(const KNyxMesh& mesh,
                                                                            const KNyxVector4* points)
{
    const KLoadedContent content(mesh);
    KArrayTemplate<int> edges, values;
    // Smoothing groups are tried first, then smooth edges. With neither, the result is empty.
    if (!ListEdgeSmoothing(mesh, 0, edges, values)) {
        const KNyxLayerElementSmoothing* smoothing = FindSmoothing(mesh, 0, Element::eByEdge);
        if (!smoothing || mesh.GetMeshEdgeCount() == 0)
            return {};
        edges = mesh.mEdges;
        values = edges;
        for (int i = 0; i < edges.GetCount(); ++i)
            values[i] = smoothing->GetDirectArray().GetAt(i);
    }
    const std::span vertices(mesh.mPolygonVertices.begin(), mesh.mPolygonVertices.end());
    const KMeshTopology topology(mesh.GetPolygons(), vertices, mesh.GetControlPointsCount());
    // Edges that the list doesn't name stay smooth.
    std::vector<bool> isSmooth(vertices.size(), true); // by the first side of each edge
    for (int i = 0; i < edges.GetCount(); ++i) {
        if (const int first = topology.GetFirstSide(edges[i]); first >= 0)
            isSmooth[size_t(first)] = values[i] != 0;
    }

    // Smooth edges join the corners at their ends. Each corner leads to another one that it is joined with.
    std::vector<int> joined(vertices.size()), ends(vertices.size());
    std::iota(joined.begin(), joined.end(), 0);
    auto find = [&](int corner) {
        // Each step also links the corner to the one after next, which keeps the chains short.
        while (joined[corner] != corner)
            corner = joined[corner] = joined[joined[corner]];
        return corner;
    };
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        for (int i = 0; i < polygon.mSize; ++i)
            ends[polygon.mIndex + i] = polygon.mIndex + (i + 1) % polygon.mSize;
    }
    for (int side = 0; side < int(vertices.size()); ++side) {
        const int first = topology.GetFirstSide(side);
        if (first < 0 || first == side || !isSmooth[first])
            continue;
        // Sides that start at the same point join start with start and end with end; otherwise the
        // start of one belongs to the end of the other.
        const bool isSameWay = vertices[first] == vertices[side];
        joined[find(side)] = find(isSameWay ? first : ends[first]);
        joined[find(ends[side])] = find(isSameWay ? ends[first] : first);
    }
    // From here on the array holds the corner that stands for each joined set, and no longer the
    // end of each side.
    for (int corner = 0; corner < int(vertices.size()); ++corner)
        ends[corner] = find(corner);
    std::vector<KNyxVector4> sums(vertices.size()), normals;
    mesh.ComputeNormals(points, sums, ends);
    // Joined corners read the same sum, while corners of one point that hard edges keep apart have
    // sums of their own. The result has one normal for each corner.
    std::ranges::transform(ends, std::back_inserter(normals), [&](int place) { return sums[place]; });
    return normals;
}

bool KNyxGeometryConverter::ComputeEdgeSmoothingFromPolygonSmoothing(KNyxMesh* mesh, int index) const
{
    if (!mesh)
        return false;
    const KLoadedContent content(*mesh);
    KArrayTemplate<int> edges, values;
    if (!ListEdgeSmoothing(*mesh, index, edges, values))
        return false;
    // The values belong to exactly these edges in this order, so the mesh has to take them along
    // with the new smoothing.
    mesh->TakeMeshEdges(std::move(edges));
    return Store(*FindSmoothing(*mesh, index, Element::eByPolygon), Element::eByEdge,
                 {values.begin(), values.end()});
}

bool KNyxGeometryConverter::ComputePolygonSmoothingFromEdgeSmoothing(KNyxMesh* mesh, int index) const
{
    if (!mesh)
        return false;
    const KLoadedContent content(*mesh);
    KNyxLayerElementSmoothing* smoothing = FindSmoothing(*mesh, index, Element::eByEdge);
    if (!smoothing)
        return false;
    if (mesh->GetMeshEdgeCount() == 0)
        mesh->BuildMeshEdgeArray();
    // Made only after the edge array exists, since the constructor sizes its tables by the number
    // of edges.
    KSmoothingGroups groups(*mesh, *smoothing);
    bool isComplete = true;
    for (int polygon = 0; polygon < mesh->GetPolygonCount(); ++polygon)
        isComplete &= groups.JoinNeighbours(polygon);
    // The masks are stored even if some smooth edge found no free group; the result is then false
    // although the smoothing has changed.
    return Store(*smoothing, Element::eByPolygon, groups.GetMasks()) && isComplete;
}

} // namespace nyxsdk_cm_infra
