/*
 * Times the vtsftk functions with no scene above them, beside plain reads and writes of as many
 * bytes. KSceneFile holds one mesh and one node and puts them into a database again and again
 * under new names. Its public methods each set up a database, work on it and end in Close, and
 * PutAndSave must have run before those that load. Peak memory is sampled through the free handler
 * and set beside the size of the file.
 */
#include "bench.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"
#include "tests/temporary_folder.h"

#include <malloc.h>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kLargeMeshes = 100;
constexpr uint16_t kMostElements = 65535;

/// A file of meshes, each with a material and a node.
class KSceneFile
{
public:
    KSceneFile(int meshCount, uint16_t elementCount) : mMeshCount(meshCount)
    {
        InitMeshvts(&mMesh, elementCount, elementCount, MESH_TEXT_ARRAY | MESH_SMOOTH_ARRAY);
        InitObjectMotionvts(&mNode, 1, 1, 1);
    }
    ~KSceneFile()
    {
        ReleaseMeshvts(&mMesh);
        ReleaseObjectMotionvts(&mNode);
    }

    void PutAndSave()
    {
        InitDatabasevts(&mDatabase);
        CreateNewDatabasevts(mDatabase);
        materialvts material;
        for (int i = 0; i < mMeshCount; ++i) {
            // The cast bounds the number to five digits, so the longest name, m65535, takes 7
            // bytes with its end. Names stay distinct for up to 65536 meshes.
            for (char* name : {mMesh->name, mNode->name, material.name})
                std::snprintf(name, sizeof(mMesh->name), "m%u", uint16_t(i));
            PutMeshvts(mDatabase, mMesh);
            PutMaterialvts(mDatabase, &material);
            PutObjectMotionvts(mDatabase, mNode);
        }
        Save(mPath);
        Close();
    }

    void LoadAndGet()
    {
        Load();
        // The getters take the address of a pointer. This one points to a material on the stack
        // and mNode to the node from the constructor, while the mesh pointers start as null; the
        // meshes are all held until the loop is over.
        materialvts material, *materialAddress = &material;
        std::vector<meshvts*> meshes(mMeshCount);
        for (int i = 0; i < mMeshCount; ++i) {
            GetMeshByIndexvts(mDatabase, i, &meshes[i]);
            GetMaterialByIndexvts(mDatabase, i, &materialAddress);
            GetObjectMotionByIndexvts(mDatabase, i, &mNode);
        }
        for (meshvts*& mesh : meshes)
            ReleaseMeshvts(&mesh);
        Close();
    }

    void LoadAndSave()
    {
        Load();
        // Under another name, as the loaded file is not closed before Close.
        Save(mFolder / "copy.vts");
        Close();
    }

    // Must stand before mPath, which is made from it: members are initialised in the order of
    // their declaration.
    const KTemporaryFolder mFolder;
    const std::string mPath = mFolder / "scene.vts";

private:
    void Load()
    {
        InitDatabasevts(&mDatabase);
        LoadDatabasevts(OpenFilevts(mPath.c_str(), "rb"), mDatabase);
    }
    /// As a new file: one that replaces another waits for the disk, which the yardstick does not.
    void Save(const std::string& path)
    {
        std::remove(path.c_str());
        WriteDatabasevts(OpenFilevts(path.c_str(), "wb"), mDatabase);
    }
    void Close()
    {
        ReleaseDatabasevts(&mDatabase);
        CloseAllFilesvts();
        // The one check for a whole round; the toolkit calls before it are not checked one by one.
        Require(!errorpendingvts);
    }

    int mMeshCount;
    meshvts* mMesh = nullptr;
    kfmeshvts* mNode = nullptr;
    databasevts* mDatabase = nullptr;
};

// The method is a template argument, so each one gives a plain function that takes only the state.
template <auto kWork>
void WithLargeFile(benchmark::State& state)
{
    KSceneFile file(kLargeMeshes, kMostElements);
    file.PutAndSave();
    Measure(state, [&] { (file.*kWork)(); });
}

/// The most memory that is in use while a file is loaded and saved untouched.
void MeasurePeak(benchmark::State& state)
{
    KSceneFile file(kLargeMeshes, kMostElements);
    file.PutAndSave();
    Measure(state, [&] { file.LoadAndSave(); });

    // Static, so that the handler can reach it without a capture.
    static size_t peak;
    // Heap blocks in use, plus the blocks that malloc maps on their own, as it does with large
    // ones.
    static constexpr auto kInUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const size_t before = peak = kInUse();
    // Memory in use falls when a block is freed, so a look just before each free catches the high
    // points.
    SetFreeHandler([](void* block) {
        peak = std::max(peak, kInUse());
        std::free(block);
    });
    file.LoadAndSave();
    SetFreeHandler(std::free);
    state.counters["MB"] = double(peak - before) / 1e6;
}

void MeasureFile(benchmark::State& state)
{
    KSceneFile file(kLargeMeshes, kMostElements);
    Measure(state, [&] { file.PutAndSave(); });
    state.counters["MB"] = double(std::filesystem::file_size(file.mPath)) / 1e6;
}

/// Into new memory, as the meshes go.
void ReadLargeFile(benchmark::State& state)
{
    KSceneFile file(kLargeMeshes, kMostElements);
    file.PutAndSave();
    const size_t size = std::filesystem::file_size(file.mPath);
    Measure(state, [&] {
        std::FILE* stream = std::fopen(file.mPath.c_str(), "rb");
        // The buffer is not zeroed, which would cost time, and as a temporary it is freed after
        // each read. The file counts as one item, so fread returns 1 only when all of it was read.
        Require(std::fread(std::make_unique_for_overwrite<char[]>(size).get(), size, 1, stream) == 1);
        std::fclose(stream);
    });
}

void WriteLargeFile(benchmark::State& state)
{
    KSceneFile file(kLargeMeshes, kMostElements);
    file.PutAndSave();
    const std::vector<char> bytes(std::filesystem::file_size(file.mPath));
    Measure(state, [&] {
        std::remove(file.mPath.c_str());
        std::FILE* stream = std::fopen(file.mPath.c_str(), "wb");
        Require(std::fwrite(bytes.data(), bytes.size(), 1, stream) == 1);
        std::fclose(stream);
    });
}

template <int kMeshCount, int kRuns>
void CarrySmallMeshes(benchmark::State& state)
{
    KSceneFile file(kMeshCount, 8);
    Measure(state, [&] {
        for (int run = 0; run < kRuns; ++run) {
            file.PutAndSave();
            file.LoadAndGet();
        }
    });
}

} // namespace

NYX_BENCHMARK(VtsLoadAndGetLargeMeshes, WithLargeFile<&KSceneFile::LoadAndGet>, ReadLargeFile);
NYX_BENCHMARK(VtsPutAndSaveLargeMeshes, WithLargeFile<&KSceneFile::PutAndSave>, WriteLargeFile);
NYX_BENCHMARK(VtsPeakMemoryOfLoadAndSave, MeasurePeak, MeasureFile);
// The parentheses keep the commas from splitting the macro's arguments. Both sides carry 30000
// meshes in all.
NYX_BENCHMARK(VtsManySmallMeshes, (CarrySmallMeshes<30000, 1>), (CarrySmallMeshes<3000, 10>));
