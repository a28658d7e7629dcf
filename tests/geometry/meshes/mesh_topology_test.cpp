/*
 * Checks how a mesh's flat list of polygon corners becomes edges, and how sides, edges and
 * polygons are looked up from one another. A side has the number of the corner it starts at and
 * runs to the next corner of its polygon, the last one back to the first. Sides that join the same
 * two vertices are one edge, and the first of them stands for it. Edges get numbers of their own
 * once an edge list of such sides is set.
 */
#include "nyxfilesdk/geometry/meshes/mesh_topology.h"

#include <gmock/gmock.h>

using namespace nyxsdk_cm_infra;
using testing::ElementsAre;

namespace
{

std::vector<KNyxPolygonRecord> MakePolygons(std::initializer_list<int> sizes)
{
    std::vector<KNyxPolygonRecord> polygons;
    int index = 0;
    for (int size : sizes) {
        polygons.push_back({index, size});
        index += size;
    }
    return polygons;
}

std::vector<int> GetFirstSides(const KMeshTopology& mesh)
{
    KArrayTemplate<int> sides;
    mesh.GetFirstSides(sides);
    return {sides.begin(), sides.end()};
}

std::vector<int> GetList(const KNyxComponentMap& map, int part)
{
    const int* data = map.mData;
    return {data + map.mOffsets[part], data + map.mOffsets[part + 1]};
}

// A closed cube
const auto kCube = MakePolygons({4, 4, 4, 4, 4, 4});
// Neighbouring faces walk a shared edge in opposite directions: side 0 goes from 0 to 1, side 14
// from 1 to 0.
const std::vector<int> kCubeVertices = {0, 1, 3, 2, 2, 3, 5, 4, 4, 5, 7, 6,
                                        6, 7, 1, 0, 1, 7, 5, 3, 6, 0, 2, 4};

} // namespace

TEST(MeshTopology, FindsEachEdgeOnce)
{
    KMeshTopology cube(kCube, kCubeVertices, 8);
    EXPECT_THAT(GetFirstSides(cube), ElementsAre(0, 1, 2, 3, 5, 6, 7, 9, 10, 11, 13, 15));
    EXPECT_EQ(cube.FindSide(1, 3), 1);
    EXPECT_EQ(cube.FindSide(3, 1), 1);
    EXPECT_EQ(cube.FindSide(0, 7), -1);
    EXPECT_EQ(cube.GetFirstSide(12), 10);
    EXPECT_EQ(KMeshTopology::FindPolygon(kCube, 12), 3);
    EXPECT_EQ(cube.FindEdge(1, 3), -1); // no edge list yet

    cube.SetEdgeList(GetFirstSides(cube));
    EXPECT_EQ(cube.FindEdge(3, 1), 1);
    KNyxComponentMap polygonsOfEdges, edgesOfPolygons;
    cube.GetComponentMaps(polygonsOfEdges, edgesOfPolygons);
    EXPECT_THAT(GetList(polygonsOfEdges, 0), ElementsAre(0, 3));
    EXPECT_THAT(GetList(edgesOfPolygons, 0), ElementsAre(0, 1, 2, 3));
    // Sides 12 to 15 belong to edges 8, 10, 0 and 11. The list comes in ascending order, not in
    // the order of the sides.
    EXPECT_THAT(GetList(edgesOfPolygons, 3), ElementsAre(0, 8, 10, 11));
    EXPECT_EQ(polygonsOfEdges.mData.GetCount(), 24);
}

TEST(MeshTopology, FollowsAnEdgeListThatIsBeingFilled)
{
    KMeshTopology cube(kCube, kCubeVertices, 8);
    cube.SetEdgeList(std::vector<int>(3)); // three times the first side
    EXPECT_EQ(cube.FindEdge(0, 1), 0);
    cube.SetEdge(0, 5);
    // Edge 0 has moved to side 5, so the next entry that still holds side 0 answers.
    EXPECT_EQ(cube.FindEdge(0, 1), 1);
    cube.SetEdge(1, 5);
    cube.SetEdge(2, 16); // joins 1 and 7
    cube.SetEdge(3, 13);
    EXPECT_EQ(cube.FindEdge(0, 1), -1);
    EXPECT_EQ(cube.FindEdge(5, 3), 0);
    EXPECT_EQ(cube.GetEdgeOfSide(13), 2);
}

TEST(MeshTopology, LeavesOutWhatTheMeshDoesNotHave)
{
    // An empty polygon hides no neighbour. Points 9 and -1 are missing, and the last polygon has no corners.
    const auto polygons = MakePolygons({3, 0, 4, 1, 5});
    const std::vector<int> vertices = {0, 1, 2, 2, 9, -1, 0, 1};
    KMeshTopology mesh(polygons, vertices, 3);
    // Sides 3 to 5 touch a missing point, and side 6 repeats side 2. Side 7 belongs to the polygon
    // with one corner and joins vertex 1 to itself, which still counts.
    EXPECT_THAT(GetFirstSides(mesh), ElementsAre(0, 1, 2, 7));
    EXPECT_EQ(KMeshTopology::FindPolygon(polygons, 3), 2);
    EXPECT_EQ(mesh.FindSide(2, 9), -1);
    EXPECT_EQ(mesh.FindSide(-1, 0), -1);
    EXPECT_EQ(mesh.GetFirstSide(4), -1);
    EXPECT_EQ(mesh.GetFirstSide(6), 2);
    // The last polygon claims corners 8 to 12, while the vertex list ends at 7.
    EXPECT_EQ(mesh.GetFirstSide(8), -1);
}

TEST(MeshTopology, CopesWithAWideFan)
{
    // All edges of the middle are never searched for one of them.
    constexpr int kCount = 100'000;
    std::vector<KNyxPolygonRecord> polygons;
    std::vector<int> vertices;
    for (int i = 0; i < kCount; ++i) {
        polygons.push_back({3 * i, 3});
        vertices.insert(vertices.end(), {0, 1 + i, 1 + (i + 1) % kCount});
    }
    KMeshTopology fan(polygons, vertices, kCount + 1);
    EXPECT_EQ(GetFirstSides(fan).size(), 2 * kCount);
    // Vertex kCount first appears as the third corner of triangle kCount - 2, and the side from
    // there leads back to the middle.
    EXPECT_EQ(fan.FindSide(0, kCount), 3 * (kCount - 2) + 2);
}

TEST(MeshTopology, FindsThePolygonOfEachCorner)
{
    // Sizes that mislead a guess, and empty polygons at every place
    const auto polygons = MakePolygons({0, 1, 1, 1, 90, 0, 0, 2, 1, 1, 50, 1, 0});
    int corner = 0;
    for (int i = 0; i < int(polygons.size()); ++i) {
        for (int end = corner + polygons[i].mSize; corner < end; ++corner)
            EXPECT_EQ(KMeshTopology::FindPolygon(polygons, corner), i) << corner;
    }
    EXPECT_EQ(KMeshTopology::FindPolygon(polygons, corner), -1);
    EXPECT_EQ(KMeshTopology::FindPolygon(polygons, -1), -1);
    EXPECT_EQ(KMeshTopology::FindPolygon({}, 0), -1);
}
