#include "nyxfilesdk/geometry/layer_element_array.h"
#include "nyxfilesdk/geometry/mesh_topology.h"

#include "bench.h"

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kSide = 1000; // quads along each side of a square grid: one million in all

struct Grid
{
    Grid()
    {
        for (int y = 0; y < kSide; ++y) {
            for (int x = 0; x < kSide; ++x) {
                int corner = y * (kSide + 1) + x;
                polygons.push_back({int(vertices.size()), 4});
                vertices.insert(vertices.end(), {corner, corner + 1, corner + kSide + 2, corner + kSide + 1});
            }
        }
    }
    std::vector<KNyxPolygonRecord> polygons;
    std::vector<int> vertices;
};

const Grid& GetGrid()
{
    static const Grid grid;
    return grid;
}

/// The edges of a mesh, and that of each side.
void FindEdges(benchmark::State& state)
{
    const Grid& grid = GetGrid();
    Measure(state, [&] {
        KMeshTopology topology(grid.polygons, grid.vertices, (kSide + 1) * (kSide + 1));
        benchmark::DoNotOptimize(topology.GetEdgeOfSide(0));
    });
}

void SortPairs(benchmark::State& state)
{
    const Grid& grid = GetGrid();
    Measure(state, [&] {
        std::vector<uint64_t> pairs;
        pairs.reserve(grid.vertices.size());
        for (const KNyxPolygonRecord& polygon : grid.polygons) {
            for (int i = 0; i < 4; ++i) {
                int a = grid.vertices[size_t(polygon.mIndex + i)];
                int b = grid.vertices[size_t(polygon.mIndex + (i + 1) % 4)];
                pairs.push_back(uint64_t(std::min(a, b)) << 32 | uint64_t(std::max(a, b)));
            }
        }
        std::sort(pairs.begin(), pairs.end());
        benchmark::DoNotOptimize(pairs.data());
        benchmark::ClobberMemory();
    });
}

const size_t kCornerCount = 4'000'000;

void AssignArray(benchmark::State& state)
{
    KNyxLayerElementArrayTemplate<KNyxVector2> source, target;
    source.Resize(kCornerCount);
    Measure(state, [&] { target = source; });
}

void CopyBytes(benchmark::State& state)
{
    std::vector<KNyxVector2> source(kCornerCount), target(kCornerCount);
    Measure(state, [&] {
        std::memcpy(static_cast<void*>(target.data()), source.data(), kCornerCount * sizeof(KNyxVector2));
        benchmark::ClobberMemory();
    });
}

/// Reads and writes element by element.
void EditArray(benchmark::State& state)
{
    KNyxLayerElementArrayTemplate<double> array;
    array.Resize(kCornerCount);
    Measure(state, [&] {
        for (int i = 0; i < int(kCornerCount); ++i)
            array.SetAt(i, array.GetAt(i) + 1);
        benchmark::ClobberMemory();
    });
}

void EditVector(benchmark::State& state)
{
    std::vector<double> values(kCornerCount);
    Measure(state, [&] {
        for (size_t i = 0; i < kCornerCount; ++i) {
            values[i] += 1;
            benchmark::ClobberMemory();
        }
    });
}

/// Appends by setting the count, as meshes do that are built polygon by polygon.
void AppendByCount(benchmark::State& state)
{
    Measure(state, [&] {
        KNyxLayerElementArrayTemplate<int> array;
        for (int i = 0; i < int(kCornerCount); ++i) {
            array.SetCount(i + 1);
            array.SetAt(i, i);
        }
        benchmark::ClobberMemory();
    });
}

void AppendToVector(benchmark::State& state)
{
    Measure(state, [&] {
        std::vector<int> values;
        for (int i = 0; i < int(kCornerCount); ++i)
            values.push_back(i);
        benchmark::DoNotOptimize(values.data());
    });
}

} // namespace

NYX_BENCHMARK(MeshEdges, FindEdges, SortPairs);
NYX_BENCHMARK(LayerArrayAssign, AssignArray, CopyBytes);
NYX_BENCHMARK(LayerArrayEdit, EditArray, EditVector);
NYX_BENCHMARK(LayerArrayAppend, AppendByCount, AppendToVector);
