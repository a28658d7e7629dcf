/*
 * Measures packing and unpacking a library of media files, and exporting a scene whose materials
 * are assets. Both library benchmarks build their data on disk first and report peak memory beside
 * the time; their yardstick is a plain copy of the same files with a CRC-32 over each chunk. The
 * scene benchmark exports the same scene with an asset library manager installed and, as its
 * yardstick, without one. Library and export calls are checked with Require, which aborts the
 * process when one fails.
 */
#include "benchmarks/bench.h"
#include "nyxfilesdk/assets/asset_reader.h"
#include "nyxfilesdk/assets/asset_writer.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "tests/assets/memory_library.h"

#include <zlib.h>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kFileCount = 100;

/// A library with a gigabyte of media.
struct KLibraryOnDisk
{
    KLibraryOnDisk()
    {
        Require(writer.WriteReferenceLibrary(*KNyxLibrary::Create(manager, ""), path + "a.nyx"));
        const std::string bytes(10'000'000, 'x');
        for (int i = 0; i < kFileCount; ++i) {
            KMediaFile file(path + "a.qmd", KString("m") + i);
            Require(file.Write(bytes) && file.Finish());
        }
    }
    ~KLibraryOnDisk() { manager->Destroy(); }
    void Pack() { Require(writer.PackageReferenceLibrary(path + "a.nyx", path + "a.nyz")); }

    // The order matters: path is read from folder and writer is bound to *manager, and members are
    // initialized from top to bottom.
    KScratchFolder folder;
    KString path = folder.GetPath();
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxAssetWriter writer{*manager};
};

void Pack(benchmark::State& state)
{
    KLibraryOnDisk library;
    state.counters["MB"] = MeasurePeakMegabytes([&] { Measure(state, [&] { library.Pack(); }); });
}

void Unpack(benchmark::State& state)
{
    KLibraryOnDisk library;
    // The package is made once, before anything is timed, because the reader needs a.nyz to exist.
    library.Pack();
    KNyxAssetReader reader(*library.manager);
    auto unpack = [&] {
        Require(reader.ReadPackagedLibrary(library.path + "a.nyz", library.path + "b.nyx"));
    };
    state.counters["MB"] = MeasurePeakMegabytes([&] { Measure(state, unpack); });
}

void CopyWithChecksum(benchmark::State& state)
{
    const KLibraryOnDisk library;
    std::vector<char> buffer(256 << 10);
    Measure(state, [&] {
        std::ofstream out((library.path + "copy").Buffer());
        for (int i = 0; i < kFileCount; ++i) {
            std::ifstream in((library.path + "a.qmd/m" + i).Buffer());
            // A short last read still counts, since gcount gives what did arrive: 10,000,000 bytes
            // come as 38 full chunks of 262,144 and one of 38,528, and the next read yields 0 and
            // ends the loop.
            while (const auto count = in.read(buffer.data(), std::ssize(buffer)).gcount()) {
                benchmark::DoNotOptimize(crc32(0, reinterpret_cast<Bytef*>(buffer.data()), uInt(count)));
                out.write(buffer.data(), count);
            }
        }
    });
}

/// 100,000 nodes share 1,000 materials that are assets.
template <bool kHasLibrary>
void WriteScene(benchmark::State& state)
{
    const KScratchFolder folder;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    for (int i = 0; i < 1000; ++i) {
        auto* material = KNyxSurfaceMaterial::Create(scene, KString("m") + i);
        KNyxProperty::Create(material, "BaseSchema", DTString).Set(KString("materialappearance"));
        for (int j = 0; j < 100; ++j) {
            // 100 * i + j numbers the nodes from n0 to n99999 without a repeat.
            KNyxNode* node = KNyxNode::Create(scene, KString("n") + (100 * i + j));
            scene->GetRootNode()->AddChild(node);
            node->AddMaterial(material);
        }
    }
    memory_library::Library library;
    memory_library::IAssetLibraryManager* installed = kHasLibrary ? &library : nullptr;
    KNyxSdkManager::SetHLVRAssetLibraryManager(installed);
    KNyxExporter* exporter = KNyxExporter::Create(manager, "");
    exporter->SetFileFormat(
        manager->GetIOPluginRegistry()->FindWriterIDByDescription("NYX 7.0 binary (*.nyx)"));
    Measure(state,
            [&] { Require(exporter->Initialize(folder.GetPath() + "a.nyx") && exporter->Export(scene)); });
    // The setting is static and points at the local library, so it is cleared before that goes out
    // of scope.
    KNyxSdkManager::SetHLVRAssetLibraryManager(nullptr);
    manager->Destroy();
}

} // namespace

NYX_BENCHMARK(PackLibrary, Pack, CopyWithChecksum);
NYX_BENCHMARK(UnpackLibrary, Unpack, CopyWithChecksum);
NYX_BENCHMARK(WriteSceneWithAssets, WriteScene<true>, WriteScene<false>);
