#include "benchmarks/bench.h"

#include "nyxfilesdk/fileio/field_file.h"
#include "nyxfilesdk/fileio/field_header.h"
#include "nyxfilesdk/geometry/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <span>
#include <vector>

#include <zlib.h>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kNodeCount = 100'000;
constexpr int kBinaryFormat = 3; // of version 7, in the registry

void Export(benchmark::State& state, KNyxSdkManager* manager, KNyxScene* scene)
{
    KTemporaryFolder folder;
    Measure(state, [&] {
        // An old file would have to wait until the new one is on the disk.
        std::filesystem::remove(folder / "scene.nyx");
        KNyxExporter* exporter = KNyxExporter::Create(manager, "");
        exporter->SetFileFormat(kBinaryFormat);
        exporter->Initialize((folder / "scene.nyx").c_str());
        if (!exporter->Export(scene))
            state.SkipWithError(exporter->GetLastErrorString());
        exporter->Destroy();
    });
}

/// Nodes that each have been moved.
void WriteNodes(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "scene");
    for (int i = 0; i < kNodeCount; ++i) {
        KNyxNode* node = KNyxNode::Create(manager, ("node" + std::to_string(i)).c_str());
        node->LclTranslation.Set(nyxVectorTemplate3<double>(i, 0, 0));
        scene->GetRootNode()->AddChild(node);
    }
    Export(state, manager, scene);
    manager->Destroy();
}

/// The same records without a scene.
void WriteNodeRecords(benchmark::State& state)
{
    KTemporaryFolder folder;
    std::vector<std::string> names;
    for (int i = 0; i < kNodeCount; ++i)
        names.push_back("Model::node" + std::to_string(i));
    Measure(state, [&] {
        KNyx file;
        file.Nyx7Support(true);
        KNyxFileHeaderInfo info;
        info.mFileVersion = 7000;
        file.ProjectCreate((folder / "scene.nyx").c_str(), nullptr, true, false, &info);
        file.FieldWriteBegin("Objects");
        file.FieldWriteBlockBegin();
        for (int i = 0; i < kNodeCount; ++i) {
            file.FieldWriteBegin("Model");
            file.FieldWriteLL(i + 1);
            file.FieldWriteC(names[size_t(i)].c_str());
            file.FieldWriteC("Null");
            file.FieldWriteBlockBegin();
            file.FieldWriteI("Version", 232);
            file.FieldWriteBegin("Properties70");
            file.FieldWriteBlockBegin();
            file.FieldWriteBegin("P");
            file.FieldWriteC("Lcl Translation");
            file.FieldWriteC("Lcl Translation");
            file.FieldWriteC("");
            file.FieldWriteC("A+");
            for (double value : {double(i), 0., 0.})
                file.FieldWriteD(value);
            file.FieldWriteEnd();
            file.FieldWriteBlockEnd();
            file.FieldWriteEnd();
            file.FieldWriteI("MultiLayer", 0);
            file.FieldWriteI("MultiTake", 0);
            file.FieldWriteCH("Shading", 'Y');
            file.FieldWriteC("Culling", "CullingOff");
            file.FieldWriteBlockEnd();
            file.FieldWriteEnd();
        }
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
        file.FieldWriteBegin("Connections");
        file.FieldWriteBlockBegin();
        for (int i = 0; i < kNodeCount; ++i) {
            file.FieldWriteBegin("C");
            file.FieldWriteC("OO");
            file.FieldWriteLL(i + 1);
            file.FieldWriteLL(0);
            file.FieldWriteEnd();
        }
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
        file.ProjectClose();
    });
}

constexpr int kPointCount = 5'000'000;
constexpr int kCornerCount = 30'000'000; // of ten million triangles

/// The arrays of a large mesh as a file holds them.
struct KMeshArrays
{
    KMeshArrays()
    {
        for (int i = 0; i < kPointCount; ++i) {
            for (double value : {0.01 * i, std::sin(0.01 * i), 0.5 * (i % 1000)})
                coordinates.push_back(value);
        }
        for (int i = 0; i < kCornerCount; ++i) {
            const int point = i / 6 + i % 3;
            corners.push_back(i % 3 == 2 ? ~(point % kPointCount) : point % kPointCount);
        }
    }
    std::vector<double> coordinates;
    std::vector<int> corners;
};

KNyxScene* MakeMeshScene(KNyxSdkManager* manager)
{
    KNyxScene* scene = KNyxScene::Create(manager, "scene");
    KNyxMesh* mesh = KNyxMesh::Create(manager, "mesh");
    const KMeshArrays arrays;
    mesh->InitControlPoints(kPointCount);
    for (size_t i = 0; i < kPointCount; ++i)
        mesh->GetControlPoints()[i] = KNyxVector4(&arrays.coordinates[3 * i]);
    mesh->SetPolygons(arrays.corners);
    KNyxNode* node = KNyxNode::Create(manager, "node");
    node->SetNodeAttribute(mesh);
    scene->GetRootNode()->AddChild(node);
    return scene;
}

template <bool isCompressed>
void WriteMesh(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|Compress_Arrays", isCompressed);
    Export(state, manager, MakeMeshScene(manager));
    manager->Destroy();
}

void WriteMeshBytes(benchmark::State& state)
{
    KTemporaryFolder folder;
    const KMeshArrays arrays;
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "mesh").c_str(), "w+b");
        std::fwrite(arrays.coordinates.data(), sizeof(double), arrays.coordinates.size(), file);
        std::fwrite(arrays.corners.data(), sizeof(int), arrays.corners.size(), file);
        std::fclose(file);
    });
}

void CompressMesh(benchmark::State& state)
{
    const KMeshArrays arrays;
    std::vector<Bytef> buffer(compressBound(sizeof(double) * arrays.coordinates.size()));
    Measure(state, [&] {
        for (std::span<const std::byte> bytes :
             {std::as_bytes(std::span(arrays.coordinates)), std::as_bytes(std::span(arrays.corners))}) {
            uLongf size = buffer.size();
            compress2(buffer.data(), &size, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size(), 1);
        }
    });
}

/// Of a compressed file.
void ReadMesh(benchmark::State& state)
{
    KTemporaryFolder folder;
    const std::string path = folder / "scene.nyx";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|Compress_Arrays", true);
    KNyxScene* scene = MakeMeshScene(manager);
    KNyxExporter* exporter = KNyxExporter::Create(manager, "");
    exporter->SetFileFormat(kBinaryFormat);
    exporter->Initialize(path.c_str());
    exporter->Export(scene);
    exporter->Destroy();
    scene->Clear();
    Measure(state, [&] {
        KNyxImporter* importer = KNyxImporter::Create(manager, "");
        importer->Initialize(path.c_str());
        if (!importer->Import(scene))
            state.SkipWithError(importer->GetLastErrorString());
        importer->Destroy();
    });
    manager->Destroy();
}

void ReadMeshBytes(benchmark::State& state)
{
    KTemporaryFolder folder;
    const KMeshArrays arrays;
    const std::span<const std::byte> parts[] = {std::as_bytes(std::span(arrays.coordinates)),
                                                std::as_bytes(std::span(arrays.corners))};
    std::vector<Bytef> packed(compressBound(parts[0].size()));
    uLongf sizes[2];
    std::FILE* file = std::fopen((folder / "mesh").c_str(), "w+b");
    for (int i = 0; i < 2; ++i) {
        sizes[i] = packed.size();
        compress2(packed.data(), &sizes[i], reinterpret_cast<const Bytef*>(parts[i].data()), parts[i].size(),
                  1);
        std::fwrite(packed.data(), 1, sizes[i], file);
    }
    Measure(state, [&] {
        std::rewind(file);
        for (int i = 0; i < 2; ++i) {
            std::vector<Bytef> bytes(parts[i].size());
            uLongf size = bytes.size();
            if (std::fread(packed.data(), 1, sizes[i], file) != sizes[i] ||
                uncompress(bytes.data(), &size, packed.data(), sizes[i]) != Z_OK)
                state.SkipWithError("The file is damaged");
        }
    });
    std::fclose(file);
}

} // namespace

NYX_BENCHMARK(NodesAsRecords, WriteNodes, WriteNodeRecords);
NYX_BENCHMARK(MeshAsBytes, WriteMesh<false>, WriteMeshBytes);
NYX_BENCHMARK(MeshCompressed, WriteMesh<true>, CompressMesh);
NYX_BENCHMARK(MeshRead, ReadMesh, ReadMeshBytes);
