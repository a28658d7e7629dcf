/*
 * Times how a whole scene passes through the exporter and the importer, and measures the memory
 * that reading takes. MakeScene builds the scene that a case describes, and the function that Run
 * returns writes it to a temporary folder once before anything is measured, as every read needs
 * that file. Scenes that were read collect in a list shared by the lambdas until clear destroys
 * them. The last lines pair each case with its yardstick.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/temporary_folder.h"

#include <malloc.h>

// Large meshes beside the same scene as a binary file of version 7, and many nodes beside ten runs with a
// tenth of them.

using namespace nyxsdk_cm_infra;

namespace
{

struct KCase
{
    // Triangles are counted for each mesh, and each node has a mesh of its own.
    int nodeCount, triangleCount;
    // In a chain each node is the child of the one before it; otherwise all hang on the root.
    bool isChain, isNative;
    int runCount;
};

KNyxScene* MakeScene(KNyxSdkManager* manager, const KCase& c)
{
    KNyxScene* scene = KNyxScene::Create(manager, "");
    KNyxSurfacePhong* material = KNyxSurfacePhong::Create(scene, "paint");
    KNyxTexture* texture = KNyxTexture::Create(scene, "picture");
    texture->SetFileName("picture.png");
    if (c.triangleCount > 1)
        material->GetDiffuseColor().ConnectSrcObject(texture);
    const int width = c.triangleCount > 1 ? 256 : 2;
    std::vector<int> corners;
    // Two triangles make a square of the grid, and ~ marks the last corner of a polygon by making
    // it negative. With a width of 256, i = 0 gives 0, 1, ~256 and i = 1 gives 257, 1, ~256.
    for (int i = 0; i < c.triangleCount; ++i)
        corners.insert(corners.end(), {i / 2 + i % 2 * (width + 1), i / 2 + 1, ~(i / 2 + width)});
    KNyxNode* parent = scene->GetRootNode();
    for (int n = 0; n < c.nodeCount; ++n) {
        KNyxMesh* mesh = KNyxMesh::Create(manager, "");
        // Enough for the highest corner: 65535 triangles reach point 33023 of 33025, and a single
        // one reaches point 2 of 4.
        mesh->InitControlPoints(c.triangleCount / 2 + width + 2);
        mesh->InitTextureUVIndices(KNyxLayerElement::eByControlPoint);
        for (int i = 0; i < mesh->GetControlPointsCount(); ++i) {
            mesh->GetControlPoints()[i] = KNyxVector4(i % width, i / width, std::sin(i));
            mesh->AddTextureUV(KNyxVector2(i % width, i / width));
        }
        mesh->SetPolygons(corners);
        mesh->ComputeVertexNormals();
        KNyxNode* node = KNyxNode::Create(manager, "node");
        parent->AddChild(node);
        node->SetNodeAttribute(mesh);
        node->AddMaterial(material);
        parent = c.isChain ? node : parent;
    }
    return scene;
}

// The order counts: Run uses >= to find the kinds of work that measure memory.
enum EWork { eWrite, eRead, ePeakOfRead, eSizeAfterRead };

auto Run(EWork work, KCase c)
{
    // Captures copies, since the parameters of Run are gone when the benchmark runs.
    return [=](benchmark::State& state) {
        const KTemporaryFolder folder;
        const std::string path = folder / (c.isNative ? "a.nyx" : "a.vts");
        KNyxSdkManager* manager = KNyxSdkManager::Create();
        KNyxIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
        KNyxScene* scene = MakeScene(manager, c);
        const auto write = [&] {
            const KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(manager, "");
            exporter->SetFileFormat(c.isNative ? formats.FindWriterIDByDescription("NYX 7.0 binary (*.nyx)")
                                               : formats.FindWriterIDByExtension("vts"));
            Require(exporter->Initialize(path.c_str()) && exporter->Export(scene));
        };
        std::vector<KNyxScene*> scenes;
        const auto read = [&] {
            const KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(manager, "");
            importer->SetFileFormat(c.isNative ? 0 : formats.FindReaderIDByExtension("vts"));
            Require(importer->Initialize(path.c_str()) &&
                    importer->Import(scenes.emplace_back(KNyxScene::Create(manager, ""))));
        };
        const auto clear = [&] {
            for (KNyxScene* old : std::exchange(scenes, {}))
                old->Destroy();
        };
        write();
        if (work >= ePeakOfRead) {
            // Free heap memory goes back to the system first, or pages left over from writing
            // would hide part of what the read needs.
            malloc_trim(0);
            const double before = GetProcessMegabytes("VmRSS:"), peak = MeasurePeakMegabytes(read);
            malloc_trim(0);
            // The scene just read is still in the list, so the difference holds its size.
            state.counters["figure"] = work == ePeakOfRead ? peak : GetProcessMegabytes("VmRSS:") - before;
        }
        Measure(state, clear, [&] {
            for (int i = 0; i < c.runCount; ++i)
                work == eWrite ? write() : read();
        });
        manager->Destroy();
    };
}

constexpr KCase kMeshes = {100, 65535, false, false, 1}, kNativeMeshes = {100, 65535, false, true, 1};
// Both sides handle 30000 nodes, once 30000 or ten times 3000, so a cost that grows faster than
// the number of nodes shows as a slower first side.
constexpr KCase kRow = {30000, 1, false, false, 1}, kShortRows = {3000, 1, false, false, 10};
constexpr KCase kChain = {30000, 1, true, false, 1}, kShortChains = {3000, 1, true, false, 10};

} // namespace

NYX_BENCHMARK(VtsMeshesRead, Run(eRead, kMeshes), Run(eRead, kNativeMeshes));
NYX_BENCHMARK(VtsMeshesWritten, Run(eWrite, kMeshes), Run(eWrite, kNativeMeshes));
NYX_BENCHMARK(VtsMeshesPeak, Run(ePeakOfRead, kMeshes), Run(eSizeAfterRead, kMeshes));
NYX_BENCHMARK(VtsRowRead, Run(eRead, kRow), Run(eRead, kShortRows));
NYX_BENCHMARK(VtsRowWritten, Run(eWrite, kRow), Run(eWrite, kShortRows));
NYX_BENCHMARK(VtsChainRead, Run(eRead, kChain), Run(eRead, kShortChains));
NYX_BENCHMARK(VtsChainWritten, Run(eWrite, kChain), Run(eWrite, kShortChains));
