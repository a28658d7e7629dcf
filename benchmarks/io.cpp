/*
 * Times moving a mesh's control points out to a temporary file and back, against fwrite and fread
 * on the same array. A run makes four passes over one mesh, so a quarter of the data has to be in
 * memory at a time. The reading functions store the content once, before the timing, and read that
 * copy again in each pass.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/peripheral.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "tests/temporary_folder.h"

#include <cstdio>

using namespace nyxsdk_cm_infra;

namespace
{

// 1 GB of content, in four steps.
constexpr int kPointCount = 8 << 20;
constexpr int kStepCount = 4;
// With 32 bytes to a vector this is 268,435,456 bytes, and four steps make 1,073,741,824.
constexpr size_t kStepSize = size_t(kPointCount) * sizeof(KNyxVector4);

struct Content
{
    Content() { mesh->InitControlPoints(kPointCount); }
    ~Content() { manager->Destroy(); }

    // The manager has to be declared before the mesh, whose initializer uses it. Destroying the
    // manager also ends the mesh.
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxMesh* mesh = KNyxMesh::Create(manager, "");
};

void StoreContent(benchmark::State& state)
{
    Content content;
    TempFilePeripheral file;
    Measure(state, [&] {
        file.Reset();
        for (int i = 0; i < kStepCount; ++i)
            file.StoreContent(content.mesh);
    });
}

void WritePlainFile(benchmark::State& state)
{
    Content content;
    KTemporaryFolder folder;
    Measure(state, [&] {
        std::FILE* file = std::fopen((folder / "a").c_str(), "wb");
        for (int i = 0; i < kStepCount; ++i)
            std::fwrite(content.mesh->GetControlPoints(), 1, kStepSize, file);
        std::fclose(file);
    });
}

void RestoreContent(benchmark::State& state)
{
    Content content;
    TempFilePeripheral file;
    file.StoreContent(content.mesh);
    Measure(state, [&] {
        for (int i = 0; i < kStepCount; ++i)
            file.RestoreContent(content.mesh);
    });
}

void ReadPlainFile(benchmark::State& state)
{
    Content content;
    std::FILE* file = std::tmpfile();
    std::fwrite(content.mesh->GetControlPoints(), 1, kStepSize, file);
    Measure(state, [&] {
        for (int i = 0; i < kStepCount; ++i) {
            // Returns to the only copy in the file. C also requires a repositioning between the
            // write above and the first read.
            std::rewind(file);
            std::fread(content.mesh->GetControlPoints(), 1, kStepSize, file);
        }
    });
    std::fclose(file);
}

} // namespace

NYX_BENCHMARK(StoreOneGigabyteOfContent, StoreContent, WritePlainFile);
NYX_BENCHMARK(RestoreOneGigabyteOfContent, RestoreContent, ReadPlainFile);
