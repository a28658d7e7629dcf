/*
 * Measures mesh operations on a grid of a million quads: setting polygons, finding edges,
 * computing normals, triangulating, and splitting and merging points. GetGrid builds the grid
 * once, and the functions share it; those that set polygons or split points work on a mesh of
 * their own. Where no plain counterpart is at hand, the yardstick is SortPairs, which sorts the
 * grid's four million sides and so serves as a common unit.
 */
#include "bench.h"

#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kSide = 1000; // quads along each side of a square grid: one million in all

/// The grid as plain arrays, and as a mesh.
struct Grid
{
    Grid()
    {
        // A side of 1000 quads needs 1001 points, hence <= here and < for the quads. The heights
        // repeat from 0 to 6, so the surface is uneven and its normals differ.
        for (int y = 0; y <= kSide; ++y) {
            for (int x = 0; x <= kSide; ++x)
                points.emplace_back(x, y, (x * y) % 7);
        }
        for (int y = 0; y < kSide; ++y) {
            for (int x = 0; x < kSide; ++x) {
                // Rows are kSide + 1 points apart. For x = 2 and y = 1 the corner is 1003 and the
                // quad is 1003, 1004, 2005 and ~2004, which is -2005.
                int corner = y * (kSide + 1) + x;
                vertices.insert(vertices.end(),
                                {corner, corner + 1, corner + kSide + 2, ~(corner + kSide + 1)});
            }
        }
        // The mesh must have its points before the copy, which writes through the plain pointer
        // from GetControlPoints and checks no bounds.
        mesh->InitControlPoints(int(points.size()));
        std::ranges::copy(points, mesh->GetControlPoints());
        mesh->SetPolygons(vertices);
    }
    ~Grid() { manager->Destroy(); }

    std::vector<KNyxVector4> points;
    std::vector<int> vertices; // with the last one of each polygon marked
    // The manager is declared before the mesh because members are initialized in that order and
    // the mesh needs it. Both are ready when the constructor's body runs.
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxMesh* mesh = KNyxMesh::Create(manager, "grid");
};

Grid& GetGrid()
{
    // Built at the first call and kept until the program ends, so what one benchmark does to the
    // mesh is there for the next.
    static Grid grid;
    return grid;
}

void SetPolygons(benchmark::State& state)
{
    Grid& grid = GetGrid();
    // A separate mesh takes the polygons, which leaves the shared grid alone.
    KNyxMesh* mesh = KNyxMesh::Create(grid.manager, "");
    Measure(state, [&] { mesh->SetPolygons(grid.vertices); });
    mesh->Destroy();
}

/// Copies as many bytes into new memory: the vertices, and three numbers for each polygon.
void CopyPolygons(benchmark::State& state)
{
    Measure(state, [] {
        std::vector<int> vertices = GetGrid().vertices;
        // The first three million vertices merely serve as a source of the right size; their
        // values don't matter.
        std::vector<int> polygons(vertices.begin(), vertices.begin() + 3 * kSide * kSide);
        benchmark::DoNotOptimize(vertices.data());
        benchmark::DoNotOptimize(polygons.data());
    });
}

/// The edges, and that of each side.
void FindEdges(benchmark::State& state)
{
    KNyxMesh* mesh = GetGrid().mesh;
    Measure(state, [&] {
        mesh->EndAddMeshEdgeIndex();
        mesh->BuildMeshEdgeArray();
        // Asking for the edge of one side puts into the run any work that the mesh leaves until
        // the first such question.
        benchmark::DoNotOptimize(mesh->GetMeshEdgeIndexForPolygon(0, 0));
    });
}

void SortPairs(benchmark::State& state)
{
    const KNyxMesh* mesh = GetGrid().mesh;
    Measure(state, [&] {
        std::vector<uint64_t> pairs;
        pairs.reserve(size_t(mesh->GetPolygonVertexCount()));
        for (const KNyxPolygonRecord& polygon : mesh->GetPolygons()) {
            const int* corners = mesh->GetPolygonVertices() + polygon.mIndex;
            for (int i = 0; i < 4; ++i) {
                // Ordering the ends makes the side from 1004 to 1003 equal to the one from 1003 to
                // 1004, as two neighbouring quads see it. The modulo closes the polygon: side 3
                // runs from corner 3 to corner 0.
                auto [a, b] = std::minmax(corners[i], corners[(i + 1) % 4]);
                // With the smaller point in the upper half, sorting goes by it first and then by
                // the larger, and equal sides end up next to each other.
                pairs.push_back(uint64_t(a) << 32 | uint64_t(b));
            }
        }
        std::sort(pairs.begin(), pairs.end());
        benchmark::DoNotOptimize(pairs.data());
        benchmark::ClobberMemory();
    });
}

/// The ends of each edge, in the order of the list.
void GetEdgeEnds(benchmark::State& state)
{
    KNyxMesh* mesh = GetGrid().mesh;
    // The edges are built beforehand, so that only walking through them is timed.
    mesh->BuildMeshEdgeArray();
    Measure(state, [&] {
        int a, b;
        for (int i = 0; i < mesh->GetMeshEdgeCount(); ++i) {
            mesh->GetMeshEdgeVertices(i, a, b);
            benchmark::DoNotOptimize(a + b);
        }
    });
}

void ComputeNormals(benchmark::State& state)
{
    KNyxMesh* mesh = GetGrid().mesh;
    Measure(state, [&] { mesh->ComputeVertexNormals(); });
}

void ComputeFlatNormals(benchmark::State& state)
{
    const std::vector<KNyxVector4>& points = GetGrid().points;
    // The corners come from the mesh and not from Grid::vertices, where each fourth entry is
    // complemented and couldn't index the points.
    std::vector<int> vertices(GetGrid().mesh->GetPolygonVertices(),
                              GetGrid().mesh->GetPolygonVertices() + 4 * kSide * kSide);
    std::vector<KNyxVector4> normals(points.size());
    Measure(state, [&] {
        // The loop below adds to the normals, so the sums of the run before must go first.
        std::ranges::fill(normals, KNyxVector4());
        for (size_t polygon = 0; polygon < vertices.size(); polygon += 4) {
            for (size_t i = 0; i < 4; ++i) {
                int corner = vertices[polygon + i];
                const double* point = points[corner];
                const double* next = points[vertices[polygon + (i + 1) % 4]];
                // Adding 3 modulo 4 steps back by one without going negative: corner 0 has corner
                // 3 before it.
                const double* previous = points[vertices[polygon + (i + 3) % 4]];
                double a[3] = {next[0] - point[0], next[1] - point[1], next[2] - point[2]};
                double b[3] = {previous[0] - point[0], previous[1] - point[1], previous[2] - point[2]};
                double* normal = normals[corner];
                // The cross product of the two sides at this corner is added without being
                // normalized, so larger corners weigh more in the point's normal.
                normal[0] += a[1] * b[2] - a[2] * b[1];
                normal[1] += a[2] * b[0] - a[0] * b[2];
                normal[2] += a[0] * b[1] - a[1] * b[0];
            }
        }
        for (KNyxVector4& normal : normals) {
            double length = std::sqrt(normal[0] * normal[0] + normal[1] * normal[1] + normal[2] * normal[2]);
            // A sum of zero length is left as it is, since dividing by it would give NaN.
            for (int i = 0; i < 3 && length > 0; ++i)
                normal[i] /= length;
            normal[3] = 1;
        }
        benchmark::ClobberMemory();
    });
}

void Triangulate(benchmark::State& state)
{
    Grid& grid = GetGrid();
    // The resulting mesh is destroyed within the run, so its removal counts too and the results
    // don't pile up.
    Measure(state, [&] { KNyxGeometryConverter(grid.manager).TriangulateMesh(grid.mesh)->Destroy(); });
}

void FindEqualPoints(benchmark::State& state)
{
    KArrayTemplate<int> list;
    Measure(state, [&] { GetGrid().mesh->BuildMergeList(list, KNyxMesh::eSplitByNormal); });
}

/// Splits the grid into four points for each polygon and puts it together again.
void SplitAndMerge(benchmark::State& state)
{
    // A clone, because splitting and merging rewrite the points that the other benchmarks share.
    KNyxMesh* mesh = GetGrid().mesh->TypedClone();
    mesh->ComputeVertexNormals();
    KArrayTemplate<int> list;
    Measure(state, [&] {
        // The three steps depend on each other: the list is built from the split points and then
        // tells the merge which of them to join. Merging also prepares the next run, which splits
        // again.
        mesh->SplitPoints();
        mesh->BuildMergeList(list, KNyxMesh::eSplitByNormal);
        mesh->MergePointsForPolygonVerteNormals(list);
    });
    mesh->Destroy();
}

} // namespace

NYX_BENCHMARK(MeshSetPolygons, SetPolygons, CopyPolygons);
NYX_BENCHMARK(MeshEdges, FindEdges, SortPairs);
NYX_BENCHMARK(MeshEdgeEnds, GetEdgeEnds, SortPairs);
NYX_BENCHMARK(MeshNormals, ComputeNormals, ComputeFlatNormals);
NYX_BENCHMARK(MeshTriangles, Triangulate, SortPairs);
NYX_BENCHMARK(MeshEqualPoints, FindEqualPoints, SortPairs);
NYX_BENCHMARK(MeshSplitAndMerge, SplitAndMerge, SortPairs);
