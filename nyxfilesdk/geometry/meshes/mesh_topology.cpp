/*
 * Gives each joined pair of control points one edge number, through which sides, polygons and the
 * mesh's own edge list find one another. The constructor walks the polygons once and builds the
 * edges, the linked lists that find them by control point, and the edge of each side. SetEdge then
 * keeps, by edge, how many list entries name it and which is the lowest, so that lookups need no
 * search. The polygons are held as a span, so the caller's array must outlive the object.
 */
#include "nyxfilesdk/geometry/meshes/mesh_topology.h"

#include <numeric>

namespace nyxsdk_cm_infra
{

namespace
{

/// Turns the counts of a list's parts into the places where they begin.
void CountsToOffsets(auto begin, auto end) { std::exclusive_scan(begin, end, begin, 0); }

} // namespace

KMeshTopology::KMeshTopology(std::span<const KNyxPolygonRecord> polygons, std::span<const int> vertices,
                             int controlPointCount)
    : mPolygons(polygons), mLists(size_t(controlPointCount), -1), mEdgeOfSide(vertices.size(), -1)
{
    // Counted in full before edges are built: counts that still grew could send the two sides of
    // an edge to different lists.
    std::vector<int> cornerCounts(size_t(controlPointCount), 0);
    auto exists = [=](int controlPoint) { return unsigned(controlPoint) < unsigned(controlPointCount); };
    for (int vertex : vertices) {
        if (exists(vertex))
            ++cornerCounts[size_t(vertex)];
    }
    mEdges.reserve(vertices.size() / 2 + vertices.size() / 16); // most edges have two sides

    for (const KNyxPolygonRecord& polygon : polygons) {
        int64_t end = int64_t(polygon.mIndex) + polygon.mSize;
        if (polygon.mIndex < 0 || polygon.mSize <= 0 || end > int64_t(vertices.size()))
            continue;
        int b = vertices[size_t(polygon.mIndex)];
        for (int side = polygon.mIndex; side < end; ++side) {
            int a = b;
            b = vertices[size_t(side + 1 < end ? side + 1 : polygon.mIndex)];
            if (!exists(a) || !exists(b))
                continue;

            // The list of the end with fewer corners is short even where one end is the middle of a wide fan.
            int difference = cornerCounts[size_t(a)] - cornerCounts[size_t(b)];
            // On equal counts the lower control point gets the edge, so both directions agree:
            // sides 3 to 7 and 7 to 3 both look in the list of 3.
            bool isAtB = difference ? difference > 0 : a > b;
            int listOf = isAtB ? b : a;
            int otherEnd = isAtB ? a : b;
            int edge = FindInList(listOf, otherEnd);
            if (edge < 0) {
                // The new edge becomes the head of its list. Sides come in ascending order, so the
                // one that makes an edge is its lowest.
                edge = int(mEdges.size());
                mEdges.push_back({otherEnd, std::exchange(mLists[size_t(listOf)], edge), side});
            }
            mEdgeOfSide[size_t(side)] = edge;
        }
    }
    // Sizes the tables by edge, so that lookups give -1 until a list is set.
    SetEdgeList({});
}

int KMeshTopology::FindInList(int listOf, int otherEnd) const
{
    int edge = mLists[size_t(listOf)];
    while (edge >= 0 && mEdges[size_t(edge)].otherEnd != otherEnd)
        edge = mEdges[size_t(edge)].next;
    return edge;
}

void KMeshTopology::GetFirstSides(KArrayTemplate<int>& sides) const
{
    sides.Clear();
    sides.SetCount(int(mEdges.size()));
    for (size_t i = 0; i < mEdges.size(); ++i)
        sides[i] = mEdges[i].firstSide;
}

int KMeshTopology::FindPolygon(std::span<const KNyxPolygonRecord> polygons, int corner)
{
    // Past this check the corner lies below cornerCount, so the divisor isn't 0 and the guess is a
    // valid polygon.
    if (polygons.empty() || corner < 0 || corner - polygons.back().mIndex >= polygons.back().mSize)
        return -1;

    // Most meshes have polygons of about one size: a guess is close to the first polygon behind the corner.
    auto isBehind = [&](size_t polygon) { return polygons[polygon].mIndex > corner; };
    size_t cornerCount = size_t(polygons.back().mIndex) + size_t(polygons.back().mSize);
    // With 100 quads, corner 250 gives 250 * 100 / 400 = 62. Polygon 62 begins at 248 and 63 at
    // 252, so the first one behind is 63 and the result 62.
    size_t low = size_t(corner) * polygons.size() / cornerCount;
    size_t high = low;
    size_t step = 1;
    // Steps double until low and high enclose the first polygon behind the corner. If this loop
    // moves, high is already behind and the next loop does nothing.
    for (; low > 0 && isBehind(low - 1); step *= 2) {
        high = low - 1;
        low -= std::min(low, step);
    }
    for (; high < polygons.size() && !isBehind(high); step *= 2) {
        low = high + 1;
        high += std::min(polygons.size() - high, step);
    }
    // Empty polygons begin where the next one does, so the last one that begins up to here has the corner.
    auto behind = std::ranges::upper_bound(polygons.begin() + low, polygons.begin() + high, corner, {},
                                           &KNyxPolygonRecord::mIndex);
    return int(behind - polygons.begin()) - 1;
}

int KMeshTopology::GetEdge(int side) const
{
    return unsigned(side) < mEdgeOfSide.size() ? mEdgeOfSide[size_t(side)] : -1;
}

int KMeshTopology::GetEdge(int a, int b) const
{
    if (unsigned(a) >= mLists.size() || unsigned(b) >= mLists.size())
        return -1;
    // The corner counts that chose the list aren't kept, so both ends are tried.
    int edge = FindInList(a, b);
    return edge < 0 ? FindInList(b, a) : edge;
}

int KMeshTopology::FindSide(int a, int b) const
{
    int edge = GetEdge(a, b);
    return edge < 0 ? -1 : mEdges[size_t(edge)].firstSide;
}

int KMeshTopology::GetFirstSide(int side) const
{
    int edge = GetEdge(side);
    return edge < 0 ? -1 : mEdges[size_t(edge)].firstSide;
}

void KMeshTopology::SetEdgeList(std::span<const int> sides)
{
    mEdgeOfEntry.clear();
    mEdgeOfEntry.reserve(sides.size());
    mEntryOfEdge.assign(mEdges.size(), -1);
    mEntryCounts.assign(mEdges.size(), 0);
    for (int side : sides)
        SetEdge(int(mEdgeOfEntry.size()), side);
}

// The entry may be at most the current size. It leaves its old edge and joins the new one, and
// both get their count and lowest entry updated. With entries on edges 5, 2, 5, moving entry 0 to
// edge 2 makes 2 the lowest entry of edge 5 and 0 that of edge 2.
void KMeshTopology::SetEdge(int entry, int side)
{
    size_t index = size_t(entry);
    if (index == mEdgeOfEntry.size())
        mEdgeOfEntry.push_back(-1);
    int oldEdge = std::exchange(mEdgeOfEntry[index], GetEdge(side));
    int edge = mEdgeOfEntry[index];
    if (edge == oldEdge)
        return;
    if (oldEdge >= 0) {
        // The search can begin at this entry: no lower one named the edge, and this one already
        // holds its new edge.
        int& lowest = mEntryOfEdge[size_t(oldEdge)];
        if (--mEntryCounts[size_t(oldEdge)] == 0)
            lowest = -1;
        else if (lowest == entry)
            lowest = int(std::find(mEdgeOfEntry.begin() + entry, mEdgeOfEntry.end(), oldEdge) -
                         mEdgeOfEntry.begin());
    }
    if (edge >= 0) {
        int& lowest = mEntryOfEdge[size_t(edge)];
        if (mEntryCounts[size_t(edge)]++ == 0 || entry < lowest)
            lowest = entry;
    }
}

void KMeshTopology::DropEdgesFrom(int entry)
{
    // Going from the end, an entry that leaves is the lowest of its edge only if it is the last
    // one, so SetEdge needs no search.
    while (int(mEdgeOfEntry.size()) > entry) {
        SetEdge(int(mEdgeOfEntry.size()) - 1, -1);
        mEdgeOfEntry.pop_back();
    }
}

int KMeshTopology::FindEdge(int a, int b) const
{
    int edge = GetEdge(a, b);
    return edge < 0 ? -1 : mEntryOfEdge[size_t(edge)];
}

int KMeshTopology::GetEdgeOfSide(int side) const
{
    int edge = GetEdge(side);
    return edge < 0 ? -1 : mEntryOfEdge[size_t(edge)];
}

void KMeshTopology::GetComponentMaps(KNyxComponentMap& edgeToPolygons, KNyxComponentMap& polygonToEdges) const
{
    // The polygons at each edge
    std::vector<int> ends(mEdges.size() + 1);
    for (int edge : mEdgeOfSide) {
        if (edge >= 0)
            ++ends[size_t(edge)];
    }
    // Counts 2 and 1 with the spare 0 become 0, 2, 3, the last being the total. Filling moves each
    // place to the end of its part, giving 2, 3, 3, so afterwards an edge begins where the one
    // before it ends.
    CountsToOffsets(ends.begin(), ends.end());
    std::vector<int> polygons(size_t(ends.back()));
    for (size_t i = 0; i < mPolygons.size(); ++i) {
        for (int side = 0; side < mPolygons[i].mSize; ++side) {
            int edge = GetEdge(mPolygons[i].mIndex + side);
            if (edge >= 0)
                polygons[size_t(ends[size_t(edge)]++)] = int(i);
        }
    }
    bool listsRepeats = true;
    auto getPolygons = [&](size_t entry) {
        int edge = mEdgeOfEntry[entry];
        if (edge < 0 || (!listsRepeats && mEntryOfEdge[size_t(edge)] != int(entry)))
            return std::span<const int>();
        int begin = edge ? ends[size_t(edge) - 1] : 0;
        return std::span<const int>(polygons).subspan(size_t(begin), size_t(ends[size_t(edge)] - begin));
    };
    size_t total = 0;
    for (size_t entry = 0; entry < mEdgeOfEntry.size(); ++entry)
        total += getPolygons(entry).size();
    // The sum above included repeats; if this turns false, getPolygons serves just the lowest
    // entry of an edge. An edge of 1000 triangles listed 1000 times would give 1000000 numbers
    // against a limit of 8 * (3000 + 1000) = 32000.
    listsRepeats = total <= std::min<size_t>(8 * (mEdgeOfSide.size() + mEdgeOfEntry.size()), INT_MAX / 2);

    auto prepare = [](KNyxComponentMap& map, size_t count) {
        map.mData.Clear();
        map.mOffsets.Clear();
        map.mOffsets.SetCount(int(count) + 1);
    };
    prepare(edgeToPolygons, mEdgeOfEntry.size());
    prepare(polygonToEdges, mPolygons.size());
    for (size_t entry = 0; entry < mEdgeOfEntry.size(); ++entry) {
        for (int polygon : getPolygons(entry)) {
            ++edgeToPolygons.mOffsets[entry];
            ++polygonToEdges.mOffsets[polygon];
        }
    }
    CountsToOffsets(edgeToPolygons.mOffsets.begin(), edgeToPolygons.mOffsets.end());
    CountsToOffsets(polygonToEdges.mOffsets.begin(), polygonToEdges.mOffsets.end());
    edgeToPolygons.mData.SetCount(edgeToPolygons.mOffsets.GetLast());
    polygonToEdges.mData.SetCount(polygonToEdges.mOffsets.GetLast());

    // Where each polygon's next entry goes. Entries are visited in ascending order, which keeps
    // each polygon's list ascending.
    std::vector<int> next(polygonToEdges.mOffsets.begin(), polygonToEdges.mOffsets.end());
    int* data = edgeToPolygons.mData;
    for (size_t entry = 0; entry < mEdgeOfEntry.size(); ++entry) {
        for (int polygon : getPolygons(entry)) {
            *data++ = polygon;
            polygonToEdges.mData[next[size_t(polygon)]++] = int(entry);
        }
    }
}

} // namespace nyxsdk_cm_infra
