/*
 * Measures the reading and writing of a large OBJ file, in time and in memory. MakeNumbers makes
 * the points and triangles, WriteFlat turns them into text, and KSample keeps that text in a
 * temporary folder for the SDK to import. ReadFlat and WriteFlat also serve as the plain
 * counterparts of the SDK's reader and writer. The same data can be written as one group or as
 * many groups with materials, which shows what the groups cost.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <vector>

#include <malloc.h>

// An OBJ file of five million points with normals and texture coordinates, and ten million triangles. The
// yardsticks are flat loops over the same numbers.

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kRowCount = 2500, kRowSize = 2000;
constexpr int kGroupCount = 2000, kMaterialCount = 200;
constexpr size_t kPieceSize = 256 << 10;

struct KNumbers
{
    // With five million points, the points fill the first 15 million places, the coordinates the
    // next 10 million and the normals the last 15 million. WriteFlat relies on this order.
    std::vector<double> values; // points, coordinates, normals
    // Counted from 1, as OBJ does.
    std::vector<int> indices;   // nine for each triangle
};

KNumbers MakeNumbers()
{
    KNumbers numbers;
    // Only the points, the first three eighths, are scaled to reach from -100 to 100; the rest
    // stay within -1 and 1.
    for (int i = 0; i < 8 * kRowCount * kRowSize; ++i)
        numbers.values.push_back(std::sin(i) * (i < 3 * kRowCount * kRowSize ? 100 : 1));
    // Stops a row early, so that the largest index, point + kRowSize + 1, is 5,000,000, the last
    // point. Point 1 gives the triangles 1, 2, 2001 and 2, 2002, 2001. Each index goes in three
    // times, for position, coordinate and normal.
    for (int point = 1; point < (kRowCount - 1) * kRowSize; ++point) {
        for (int step : {0, 1, kRowSize, 1, kRowSize + 1, kRowSize})
            numbers.indices.insert(numbers.indices.end(), 3, point + step);
    }
    return numbers;
}

void WriteFlat(const KNumbers& numbers, const std::string& path, int groupCount)
{
    std::FILE* file = std::fopen(path.c_str(), "wb");
    // The 256 spare bytes take what is written between two checks in put, at most one line, as the
    // numbers themselves go in unchecked.
    std::vector<char> piece(kPieceSize + 256);
    char* next = piece.data();
    auto put = [&](std::string_view text) {
        // Empties the piece before adding to it; the exchange gives the old end for the length and
        // rewinds next in one step.
        if (size_t(next - piece.data()) >= kPieceSize)
            std::fwrite(piece.data(), 1, size_t(std::exchange(next, piece.data()) - piece.data()), file);
        next = std::ranges::copy(text, next).out;
    };
    // Each later line begins with its own line break, so this first one has none. ReadFlat can
    // step over the lone # but knows no mtllib, g or usemtl lines, so it is given files of one
    // group.
    put(groupCount > 1 ? "mtllib a.mtl" : "#");
    const double* value = numbers.values.data();
    for (const auto& [keyword, count] : {std::pair("\nv", 3), {"\nvt", 2}, {"\nvn", 3}}) {
        for (int point = 0; point < kRowCount * kRowSize; ++point) {
            put(keyword);
            for (int i = 0; i < count; ++i) {
                *next++ = ' ';
                next = std::to_chars(next, next + 32, *value++, std::chars_format::fixed, 6).ptr;
            }
        }
    }
    // Rounded up, so that no more than groupCount groups come out. For 2000 groups, 9,995,998
    // triangles give 4998 to a group, and the last one gets 4996.
    const size_t groupSize = (numbers.indices.size() / 9 / size_t(groupCount) + 1) * 9;
    for (size_t face = 0; face < numbers.indices.size(); face += 9) {
        // Materials repeat after kMaterialCount groups: g200 uses m0 again.
        if (groupCount > 1 && face % groupSize == 0)
            put("\ng g" + std::to_string(face / groupSize) + "\nusemtl m" +
                std::to_string(face / groupSize % kMaterialCount));
        put("\nf");
        // A blank starts each corner and slashes part its three indices, as in "f 1/1/1 2/2/2
        // 2001/2001/2001".
        for (size_t i = 0; i < 9; ++i) {
            *next++ = i % 3 ? '/' : ' ';
            next = std::to_chars(next, next + 16, numbers.indices[face + i]).ptr;
        }
    }
    put("\n");
    std::fwrite(piece.data(), 1, size_t(next - piece.data()), file);
    // Closing writes out what the stream still buffers, so a full disk may show only here.
    Require(std::fclose(file) == 0);
}

// Reads piece by piece and parses whole lines only. The start of a line cut off by the piece's end
// is carried to the front of the next one, so the file must end with a line break for its last
// line to count.
KNumbers ReadFlat(const std::string& path)
{
    KNumbers numbers;
    numbers.values.reserve(8 * size_t(kRowCount * kRowSize));
    numbers.indices.reserve(18 * size_t(kRowCount * kRowSize));
    std::FILE* file = std::fopen(path.c_str(), "rb");
    std::vector<char> piece(kPieceSize);
    for (size_t kept = 0, count; (count = std::fread(piece.data() + kept, 1, kPieceSize - kept, file)) > 0;) {
        const std::string_view text(piece.data(), kept + count);
        // Without a line break rfind gives npos, and npos + 1 is 0, so nothing is parsed and all
        // of the text is kept.
        const char* const end = text.data() + text.rfind('\n') + 1;
        for (const char* next = text.data(); next != end; ++next) {
            const bool isFace = *next == 'f';
            // Steps over the keyword, two characters for vt and vn and one for v, f and #, to the
            // blank or line break behind it.
            next += next[1] == 't' || next[1] == 'n' ? 2 : 1;
            // next + 1 skips the blank or slash, and from_chars stops at the following one.
            while (*next != '\n')
                next = isFace ? std::from_chars(next + 1, end, numbers.indices.emplace_back()).ptr
                              : std::from_chars(next + 1, end, numbers.values.emplace_back()).ptr;
        }
        kept = size_t(std::copy(end, text.data() + text.size(), piece.data()) - piece.data());
    }
    std::fclose(file);
    return numbers;
}

/// A file, and a manager to read it with.
struct KSample
{
    explicit KSample(int groupCount)
    {
        WriteFlat(MakeNumbers(), folder / "a.obj", groupCount);
        std::ofstream library(folder / "a.mtl");
        for (int i = 0; i < kMaterialCount; ++i)
            library << "newmtl m" << i << "\nKd 1 0 0\n";
    }
    ~KSample() { manager->Destroy(); }

    // Import leaves its scene and importer to the manager, so they would pile up over the runs
    // without this. Scenes imported earlier must not be used afterwards.
    void Forget()
    {
        manager->Destroy();
        manager = KNyxSdkManager::Create();
    }
    KNyxScene* Import() const
    {
        KNyxScene* scene = KNyxScene::Create(manager, "");
        KNyxImporter* importer = KNyxImporter::Create(manager, "");
        importer->SetFileFormat(manager->GetIOPluginRegistry()->FindReaderIDByExtension("obj"));
        Require(importer->Initialize((folder / "a.obj").c_str()) && importer->Import(scene));
        return scene;
    }

    KTemporaryFolder folder;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
};

template <int groupCount>
void Import(benchmark::State& state)
{
    KSample sample(groupCount);
    Measure(
        state, [&] { sample.Forget(); }, [&] { sample.Import(); });
}

void ImportPeak(benchmark::State& state)
{
    const KSample sample(1);
    for (auto _ : state) {
        state.counters["MB"] = MeasurePeakMegabytes([&] { sample.Import(); });
    }
}

void ImportKept(benchmark::State& state)
{
    const KSample sample(1);
    for (auto _ : state) {
        // Hands free heap memory back to the system, so that the resident size before and after
        // leaves out blocks that are merely cached by malloc.
        malloc_trim(0);
        const double before = GetProcessMegabytes("VmRSS:");
        sample.Import();
        malloc_trim(0);
        state.counters["MB"] = GetProcessMegabytes("VmRSS:") - before;
    }
}

void FromChars(benchmark::State& state)
{
    const KSample sample(1);
    KNumbers numbers;
    // The old numbers are dropped in the first function, apart from the reading.
    Measure(
        state, [&] { numbers = {}; }, [&] { numbers = ReadFlat(sample.folder / "a.obj"); });
}

void Export(benchmark::State& state)
{
    // Imported once, ahead of the measuring, so that only the exporter's work is repeated.
    const KSample sample(1);
    KNyxScene* scene = sample.Import();
    const std::string path = sample.folder / "b.obj";
    KNyxExporter* exporter = KNyxExporter::Create(sample.manager, "");
    exporter->SetFileFormat(sample.manager->GetIOPluginRegistry()->FindWriterIDByExtension("obj"));
    Measure(
        state, [&] { std::remove(path.c_str()); },
        [&] { Require(exporter->Initialize(path.c_str()) && exporter->Export(scene)); });
}

void ToChars(benchmark::State& state)
{
    const KTemporaryFolder folder;
    const KNumbers numbers = MakeNumbers();
    const std::string path = folder / "b.obj";
    Measure(
        state, [&] { std::remove(path.c_str()); }, [&] { WriteFlat(numbers, path, 1); });
}

} // namespace

NYX_BENCHMARK(ObjRead, Import<1>, FromChars);
NYX_BENCHMARK(ObjReadMegabytes, ImportPeak, ImportKept);
NYX_BENCHMARK(ObjReadGroups, Import<kGroupCount>, Import<1>);
NYX_BENCHMARK(ObjWrite, Export, ToChars);
