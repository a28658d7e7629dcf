/*
 * Measures the geometry converter on meshes made from one wavy surface, whose steps set how fine
 * they are. Tessellation is set beside copying the finished mesh, one way of triangulating quads
 * beside the other, and projecting points between two meshes beside building a mesh's edges.
 * Surface owns the manager for them all, and input meshes are made before the measuring starts.
 * Results made in the measured part are destroyed there, so they don't pile up.
 */
#include "bench.h"

#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/conversion/weighted_mapping.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include <numeric>

using namespace nyxsdk_cm_infra;

namespace
{

/// A wavy bicubic surface of 37 by 37 spans.
struct Surface
{
    explicit Surface(int uStep, int vStep)
    {
        nurb->SetOrder(4, 4);
        // Order 4 means degree 3, so 40 control points give 40 - 3 = 37 spans in each direction.
        nurb->InitControlPoints(40, KNyxNurb::eOpen, 40, KNyxNurb::eOpen);
        nurb->SetStep(uStep, vStep);
        // An open curve needs as many knots as control points and order together, 40 + 4 = 44,
        // here evenly spaced from 0 to 43.
        std::iota(nurb->GetUKnotVector(), nurb->GetUKnotVector() + 44, 0);
        std::iota(nurb->GetVKnotVector(), nurb->GetVKnotVector() + 44, 0);
        // The heights are 0, 0.1, 0.2 or 0.4, as squares leave 0, 1, 2 or 4 when divided by 7.
        for (int i = 0; i < 40 * 40; ++i)
            nurb->GetControlPoints()[i] = {double(i % 40), double(i / 40), i * i % 7 / 10.0};
    }
    ~Surface() { manager->Destroy(); }

    // Must stay ahead of nurb and converter, which are initialized with it in the order of
    // declaration.
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxNurb* nurb = KNyxNurb::Create(manager, "");
    KNyxGeometryConverter converter{manager};
};

void Tessellate(benchmark::State& state)
{
    // 37 spans in 27 steps each give 999 cells and 1000 points a side.
    Surface surface(27, 27); // a million points
    Measure(state, [&] { surface.converter.TriangulateNurb(surface.nurb)->Destroy(); });
}

void CopyMesh(benchmark::State& state)
{
    Surface surface(27, 27);
    const KNyxMesh* mesh = surface.converter.TriangulateNurb(surface.nurb);
    Measure(state, [&] { (*KNyxMesh::Create(surface.manager, "") = *mesh).Destroy(); });
}

/// A million quads, with normals that side with them.
template <bool clipsEars>
void TriangulateQuads(benchmark::State& state)
{
    Surface surface(27, 27);
    KNyxMesh* mesh = surface.converter.TriangulateNurb(surface.nurb);
    std::vector<int> quads;
    // Six vertices are two triangles that share a cell of the grid; four of them become its quad.
    for (int i = 0; i < mesh->GetPolygonVertexCount(); i += 6) {
        const int* cell = mesh->GetPolygonVertices() + i;
        quads.insert(quads.end(), {cell[0], cell[1], cell[5], ~cell[2]});
    }
    mesh->SetPolygons(quads);
    mesh->GetLayer(0)->GetUVs()->Destroy();
    // Only TriangulateMesh2 is given this, so with clipsEars false it stays true and the check at
    // the end passes.
    bool status = true;
    Measure(state, [&] {
        (clipsEars ? surface.converter.TriangulateMesh2(mesh, status)
                   : surface.converter.TriangulateMesh(mesh))
            ->Destroy();
    });
    Require(status);
}

/// 100,000 points onto 200,000 triangles
void Project(benchmark::State& state)
{
    Surface surface(8, 9);
    const KNyxMesh* source = surface.converter.TriangulateNurb(surface.nurb);
    // With the steps swapped, a grid of 297 by 334 points meets one of 334 by 297, so the two are
    // equally large but their points mostly lie apart.
    surface.nurb->SetStep(9, 8);
    const KNyxMesh* destination = surface.converter.TriangulateNurb(surface.nurb);
    Measure(state, [&] {
        KNyxWeightedMapping mapping(source->GetControlPointsCount(), destination->GetControlPointsCount());
        Require(
            surface.converter.ComputeMeshToMeshControlPointsWeightedMapping(source, destination, &mapping));
    });
}

void BuildEdges(benchmark::State& state)
{
    Surface surface(8, 9);
    KNyxMesh* mesh = surface.converter.TriangulateNurb(surface.nurb);
    // The edges are emptied in the first function, so that each build starts from none.
    Measure(
        state, [&] { mesh->TakeMeshEdges({}); }, [&] { mesh->BuildMeshEdgeArray(); });
}

} // namespace

NYX_BENCHMARK(SurfaceTessellation, Tessellate, CopyMesh);
NYX_BENCHMARK(SurfaceEarClipping, TriangulateQuads<true>, TriangulateQuads<false>);
NYX_BENCHMARK(SurfaceProjection, Project, BuildEdges);
