#pragma once

#include "nyxfilesdk/base/containers/array.h"

#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

/// A polygon of a mesh. Its corners stand one after the other in the list of all corners, which holds their
/// control points.
struct KNyxPolygonRecord
{
    int mIndex = 0; // of the first corner
    int mSize = 0;
    int mGroup = -1;
};

/// A list of numbers for each part of a mesh: that of part i goes from mOffsets[i] to mOffsets[i + 1].
struct KNyxComponentMap
{
    KArrayTemplate<int> mData;
    KArrayTemplate<int> mOffsets;
};

/// Finds the sides and edges of a mesh, for as long as its polygons stay as they are.
///
/// A polygon's side runs from one corner to the next and is named by the index of the first. An edge is all
/// sides that join the same two control points, in either direction. A mesh lists edges by naming one side of
/// each, in any order; the list may be incomplete and may repeat an edge. Sides with a control point that the
/// mesh doesn't have take no part. Whatever isn't there is -1.
class NYXSDK_API KMeshTopology
{
public:
    /// Polygons lie in the order of their corners, without gaps.
    KMeshTopology(std::span<const KNyxPolygonRecord> polygons, std::span<const int> vertices,
                  int controlPointCount);

    /// The polygon that a corner belongs to.
    static int FindPolygon(std::span<const KNyxPolygonRecord> polygons, int corner);

    // Sides
    /// The lowest side that joins the two control points.
    int FindSide(int a, int b) const;
    /// The lowest side that joins the same control points as this one.
    int GetFirstSide(int side) const;
    /// The lowest side of each edge. In this order they make a complete edge list.
    void GetFirstSides(KArrayTemplate<int>& sides) const;

    // The mesh's list of edges. These find the lowest entry.
    void SetEdgeList(std::span<const int> sides);
    /// Changes an entry or, at the end, adds one.
    void SetEdge(int entry, int side);
    /// Shortens the list.
    void DropEdgesFrom(int entry);
    int FindEdge(int a, int b) const;
    int GetEdgeOfSide(int side) const;
    /// Gives the polygons at each entry and the entries around each polygon, in ascending order. A polygon
    /// that has an edge twice is listed twice. Where a list repeats edges so often that the maps would dwarf
    /// the mesh, the repeats have no polygons.
    void GetComponentMaps(KNyxComponentMap& edgeToPolygons, KNyxComponentMap& polygonToEdges) const;

private:
    /// An edge stands in the list of one of its ends.
    struct KEdge
    {
        int otherEnd;
        int next; // in the list; -1 at its end
        int firstSide;
    };

    int GetEdge(int side) const;
    int GetEdge(int a, int b) const;
    int FindInList(int listOf, int otherEnd) const;

    std::span<const KNyxPolygonRecord> mPolygons;
    std::vector<KEdge> mEdges;
    std::vector<int> mLists;      // by control point: the first edge
    std::vector<int> mEdgeOfSide; // -1 for a side that takes no part

    std::vector<int> mEdgeOfEntry;
    std::vector<int> mEntryOfEdge; // the lowest
    std::vector<int> mEntryCounts; // by edge
};

} // namespace nyxsdk_cm_infra
