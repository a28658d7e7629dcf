/*
 * Times the export of scenes to COLLADA and measures its peak memory. KExported builds the scene
 * once, with a chosen number of nodes and grid size, and exports it to the same file over and
 * over. For one large mesh the yardstick prints the numbers found in such a file with
 * std::to_chars, and the peak is held against a fixed allowance; many small meshes are held
 * against ten exports of a tenth of the nodes.
 */
#include "benchmarks/bench.h"
#include "nyxfilesdk/animation/curves/curve.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/collada/writer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "tests/temporary_folder.h"

#include <charconv>
#include <cmath>
#include <fstream>
#include <variant>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kLargeSide = 1000;

/// Nodes that each have a material, ten keys, and a square grid of triangles with normals and coordinates.
struct KExported
{
    KExported(int nodeCount, int side)
    {
        scene->CreateTake("take");
        scene->SetCurrentTake("take");
        for (int i = 0; i < nodeCount; ++i) {
            KNyxNode* node = KNyxNode::Create(scene, KString("node") + i);
            scene->GetRootNode()->AddChild(node);
            node->SetNodeAttribute(MakeGrid(side));
            node->AddMaterial(KNyxSurfaceLambert::Create(scene, KString("material") + i));
            node->LclTranslation.GetKFCurveNode(true);
            KFCurve* curve = node->LclTranslation.GetKFCurve("X");
            for (int key = 0; key < 10; ++key)
                curve->KeySetValue(curve->KeyAdd(key * KTime::kTicksPerSecond / 30), float(key));
        }
    }
    ~KExported() { manager->Destroy(); }

    KNyxMesh* MakeGrid(int side) const
    {
        KNyxMesh* mesh = KNyxMesh::Create(scene, "");
        mesh->InitControlPoints(side * side);
        auto* normals = KNyxLayerElementNormal::Create(mesh, "");
        auto* uvs = KNyxLayerElementUV::Create(mesh, "");
        // One normal and one coordinate pair for each control point, added below in the order of
        // the points.
        normals->SetMappingMode(KNyxLayerElement::eByControlPoint);
        uvs->SetMappingMode(KNyxLayerElement::eByControlPoint);
        std::vector<int> corners;
        for (int i = 0; i < side * side; ++i) {
            const int x = i % side, y = i / side;
            mesh->GetControlPoints()[i].Set(0.37 * x, 0.41 * y, std::sin(i));
            normals->GetDirectArray().Add({std::sin(i), 0, std::cos(i)});
            uvs->GetDirectArray().Add({double(x) / side, double(y) / side});
            // Each point that is neither in the first column nor in the first row closes the cell
            // before it with two triangles. The complement marks a polygon's last corner: with
            // side 2, point 3 gives 3, 2, ~1 and 2, 0, ~1.
            if (x > 0 && y > 0)
                corners.insert(corners.end(), {i, i - 1, ~(i - side), i - 1, i - side - 1, ~(i - side)});
        }
        mesh->SetPolygons(corners);
        KNyxLayer* layer = mesh->GetLayer(mesh->CreateLayer());
        layer->SetNormals(normals);
        layer->SetUVs(uvs);
        return mesh;
    }
    void Write() const
    {
        KNyxWriterCollada writer(*manager, 0);
        Require(writer.FileCreate(name.c_str()) && writer.Write(scene, nullptr));
    }

    KTemporaryFolder folder;
    std::string name = folder / "a.dae";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
};

auto Write(int nodeCount, int side, int times = 1)
{
    return [=](benchmark::State& state) {
        const KExported file(nodeCount, side);
        Measure(state, [&] {
            for (int i = 0; i < times; ++i)
                file.Write();
        });
    };
}

/// The numbers of the mesh alone.
void PrintNumbers(benchmark::State& state)
{
    const KExported file(1, kLargeSide);
    file.Write();
    // Indices stay integers, so that they are printed as such and not with six decimals.
    std::vector<std::variant<int, double>> numbers;
    std::ifstream text(file.name);
    for (std::string word; text >> word;) {
        // Cuts off a tag in front of the number. Without a '>' find returns npos, and npos + 1 is
        // 0, so nothing is erased.
        word.erase(0, word.find('>') + 1);
        if (word.find('.') != word.npos)
            numbers.emplace_back(std::atof(word.c_str()));
        else if (!word.empty() && std::isdigit(word[0]))
            numbers.emplace_back(std::atoi(word.c_str()));
    }
    Measure(state, [&] {
        std::FILE* target = std::fopen(file.name.c_str(), "wb");
        // The 64 spare bytes take the number that crosses the limit: a piece below 262,144 bytes
        // grows by at most 32 for the number and 1 for the space.
        char piece[(256 << 10) + 64];
        char* next = piece;
        for (const auto& number : numbers) {
            if (const int* index = std::get_if<int>(&number))
                next = std::to_chars(next, next + 32, *index).ptr;
            else
                next =
                    std::to_chars(next, next + 32, std::get<double>(number), std::chars_format::fixed, 6).ptr;
            *next++ = ' ';
            // The second test writes out the rest after the last number; exchange starts the piece
            // anew and yields its old end.
            if (next - piece >= 256 << 10 || &number == &numbers.back())
                std::fwrite(piece, 1, size_t(std::exchange(next, piece) - piece), target);
        }
        Require(std::fclose(target) == 0);
    });
}

void Peak(benchmark::State& state)
{
    const KExported file(1, kLargeSide);
    for (auto _ : state) {
        state.counters["figure"] = MeasurePeakMegabytes([&] { file.Write(); });
    }
}

/// 16 bytes a polygon, and 16 MB.
void Allowance(benchmark::State& state)
{
    // 2 * 999 * 999 triangles at 16 bytes are about 31.9 MB, so the figure is about 47.9.
    for (auto _ : state)
        state.counters["figure"] = 16 * 2e-6 * (kLargeSide - 1) * (kLargeSide - 1) + 16;
}

} // namespace

// clang-format off
NYX_BENCHMARK(ColladaWriteMesh_toChars,             Write(1, kLargeSide), PrintNumbers);
NYX_BENCHMARK(ColladaWriteMeshPeakMB_allowance,     Peak,                 Allowance);
NYX_BENCHMARK(ColladaWriteManyNodes_tenSmallScenes, Write(100'000, 2),    Write(10'000, 2, 10));
// clang-format on
