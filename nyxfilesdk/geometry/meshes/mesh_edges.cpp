/*
 * Keeps the list of edges, in which an entry is the polygon vertex where one side of the edge
 * begins, and answers searches by control points, by corner or by edge number. Searches go through
 * a topology that GetTopology builds on demand and that knows the list as well. Whatever changes
 * the list must therefore update the topology in step or drop it. Creases are looked up
 * separately, straight in the layer elements.
 */
#include "nyxfilesdk/geometry/meshes/mesh.h"

#include "nyxfilesdk/geometry/content.h"

namespace nyxsdk_cm_infra
{

using Element = KNyxLayerElement;

KMeshTopology& KNyxMesh::GetTopology() const
{
    // Points are only counted while the content is loaded. A topology built for 8 points is made
    // anew once there are 9, even if no polygon changed.
    if (!mTopology || (ContentIsLoaded() && mTopologyPointCount != GetControlPointsCount())) {
        const KLoadedContent content(*this);
        mTopologyPointCount = GetControlPointsCount();
        mTopology = std::make_unique<KMeshTopology>(
            GetPolygons(), std::span<const int>(mPolygonVertices.begin(), mPolygonVertices.end()),
            mTopologyPointCount);
        mTopology->SetEdgeList(GetMeshEdges());
    }
    return *mTopology;
}

// The list

void KNyxMesh::BuildMeshEdgeArray()
{
    const KLoadedContent content(*this);
    mTopology.reset(); // hosts write corners through GetPolygonVertices
    KMeshTopology& topology = GetTopology();
    KArrayTemplate<int> edges;
    topology.GetFirstSides(edges);
    if (mEdges.GetCount() > 0 && !std::ranges::equal(edges, mEdges)) {
        // Values follow the edges of the former list.
        std::vector<int> sources(edges.begin(), edges.end());
        // The topology still knows the former list here, so each new entry finds its old edge
        // number. If one triangle had the list 2, 0, the new list is 0, 1, 2 and the sources
        // become 1, -1, 0: the middle edge had no value before.
        for (int& source : sources)
            source = topology.GetEdgeOfSide(source);
        RearrangeElements(Element::eByEdge, sources);
    }
    mEdges = std::move(edges);
    // Until this call the topology would still answer with the numbers of the former list.
    topology.SetEdgeList(GetMeshEdges());
}

void KNyxMesh::SetMeshEdgeCount(int count)
{
    int oldCount = mEdges.GetCount();
    mEdges.SetCount(count);
    if (!mTopology)
        return;
    // Entries that fell away must go from the topology too, or a search could return an edge
    // number behind the end of the list.
    mTopology->DropEdgesFrom(mEdges.GetCount());
    for (int edge = oldCount; edge < mEdges.GetCount(); ++edge)
        mTopology->SetEdge(edge, mEdges[edge]);
}

void KNyxMesh::TakeMeshEdges(KArrayTemplate<int> edges)
{
    // Dropped rather than updated, as any entry may differ; the next search builds it from the new
    // list.
    mTopology.reset();
    mEdges = std::move(edges);
}

void KNyxMesh::SetMeshEdge(int edge, int polygonVertex)
{
    if (!HasEdge(edge))
        return;
    mEdges[edge] = polygonVertex;
    if (mTopology)
        mTopology->SetEdge(edge, polygonVertex);
}

void KNyxMesh::GetMeshEdgeVertices(int edge, int& a, int& b) const
{
    a = b = -1;
    int polygon = FindPolygonIndex(edge);
    if (polygon < 0)
        return;
    int side = mEdges[edge];
    int end = mPolygons[polygon].mIndex + mPolygons[polygon].mSize;
    a = mPolygonVertices[side];
    // The last corner joins back to the first. In a polygon with index 4 and size 4, side 7 has no
    // corner 8 to go to, so b comes from corner 4.
    b = mPolygonVertices[side + 1 < end ? side + 1 : mPolygons[polygon].mIndex];
}

int KNyxMesh::FindPolygonIndex(int edge) const
{
    return HasEdge(edge) ? KMeshTopology::FindPolygon(GetPolygons(), mEdges[edge]) : -1;
}

int KNyxMesh::GetMeshEdgeIndex(int a, int b, bool& isReversed) const
{
    // An empty list is answered without building the topology.
    int edge = mEdges.GetCount() > 0 ? GetTopology().FindEdge(a, b) : -1;
    // The stored side gives the direction: if it doesn't begin at a, the edge runs from b to a.
    // Without an edge the flag keeps the caller's value.
    if (edge >= 0)
        isReversed = mPolygonVertices[mEdges[edge]] != a;
    return edge;
}

int KNyxMesh::GetMeshEdgeIndexForPolygon(int polygon, int corner) const
{
    if (!HasCorner(polygon, corner) || mEdges.GetCount() == 0)
        return -1;
    return GetTopology().GetEdgeOfSide(mPolygons[polygon].mIndex + corner);
}

int KNyxMesh::AddMeshEdgeIndex(int a, int b, bool checkExisting)
{
    int side = GetTopology().FindSide(a, b);
    if (side < 0 || (checkExisting && GetTopology().FindEdge(a, b) >= 0))
        return -1;
    int edge = mEdges.Add(side);
    // Registered at once, so that the next call with checkExisting sees this edge without a
    // rebuild.
    if (edge >= 0)
        GetTopology().SetEdge(edge, side);
    return edge;
}

int KNyxMesh::SetMeshEdgeIndex(int edge, int a, int b, bool checkExisting)
{
    int side = HasEdge(edge) ? GetTopology().FindSide(a, b) : -1;
    if (side < 0 || (checkExisting && GetTopology().FindEdge(a, b) >= 0))
        return -1;
    SetMeshEdge(edge, side);
    return edge;
}

int KNyxMesh::AddMeshEdgeIndexForPolygon(int polygon, int corner)
{
    if (!HasCorner(polygon, corner))
        return -1;
    int next = corner + 1 < GetPolygonSize(polygon) ? corner + 1 : 0;
    // The search is by control points alone, so where several polygons share the edge, the side
    // that gets listed need not be that of this corner. SetMeshEdgeIndex for a polygon stores
    // exactly the corner's own.
    return AddMeshEdgeIndex(GetPolygonVertex(polygon, corner), GetPolygonVertex(polygon, next), true);
}

bool KNyxMesh::SetMeshEdgeIndex(int edge, int polygon, int corner)
{
    if (!HasEdge(edge) || !HasCorner(polygon, corner) || GetMeshEdgeIndexForPolygon(polygon, corner) >= 0)
        return false;
    SetMeshEdge(edge, mPolygons[polygon].mIndex + corner);
    return true;
}

void KNyxMesh::ComputeComponentMaps(KNyxComponentMap& edgeToPolygons, KNyxComponentMap& polygonToEdges)
{
    GetTopology().GetComponentMaps(edgeToPolygons, polygonToEdges);
    // The topology is freed after the maps are filled, so a later search pays for building it
    // again.
    EndAddMeshEdgeIndex();
}

// Creases

KNyxMesh::KCreaseArray* KNyxMesh::FindCreases(ELayerElementType type, EMappingMode mapping) const
{
    const KNyxLayer* layer = GetLayer(0, type);
    auto* creases =
        layer ? static_cast<const KNyxLayerElementCrease*>(layer->GetLayerElementOfType(type)) : nullptr;
    // Creases count only as direct values in the expected mapping; otherwise the getters give 0
    // and the setters false.
    if (!creases || creases->GetMappingMode() != mapping || creases->UsesIndexArray())
        return nullptr;
    return &const_cast<KNyxLayerElementCrease*>(creases)->GetDirectArray();
}

static double GetCrease(const KNyxLayerElementArrayTemplate<double>* creases, int index, int count)
{
    return creases && index < count ? creases->GetAt(index) : 0.0;
}

static bool SetCrease(KNyxLayerElementArrayTemplate<double>* creases, int index, int count, double value)
{
    // The element may hold fewer values than the mesh has parts. With 12 edges and 8 values, edge
    // 8 is refused; the array is not extended.
    if (!creases || index < 0 || index >= std::min(count, creases->GetCount()))
        return false;
    creases->SetAt(index, value);
    // The write itself reports nothing here, so the array's status is asked afterwards whether it
    // succeeded.
    return creases->GetStatus() == LockAccessStatus::eSuccess;
}

double KNyxMesh::GetEdgeCreaseInfo(int edge) const
{
    return GetCrease(FindCreases(Element::eEdgeCrease, Element::eByEdge), edge, GetMeshEdgeCount());
}

bool KNyxMesh::SetEdgeCreaseInfo(int edge, double value)
{
    return SetCrease(FindCreases(Element::eEdgeCrease, Element::eByEdge), edge, GetMeshEdgeCount(), value);
}

double KNyxMesh::GetVertexCreaseInfo(int controlPoint) const
{
    return GetCrease(FindCreases(Element::eVertexCrease, Element::eByControlPoint), controlPoint,
                     GetControlPointsCount());
}

bool KNyxMesh::SetVertexCreaseInfo(int controlPoint, double value)
{
    return SetCrease(FindCreases(Element::eVertexCrease, Element::eByControlPoint), controlPoint,
                     GetControlPointsCount(), value);
}

} // namespace nyxsdk_cm_infra
