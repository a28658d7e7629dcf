/*
 * Builds a torus mesh and times its way through the exporter and importer in several file forms,
 * next to yardsticks that move the same arrays with stdio, number conversion, a cipher or zlib.
 * KMeshArrays makes the data for both sides; KMeshScene wraps the library, and small structs with
 * Write and Read wrap the yardsticks. Export, Import, Write and Read turn these into benchmarks
 * through MeasureFastest. Other pairs compare the peak memory of an import with the size of the
 * mesh's arrays. Results go into the counter "figure", in milliseconds or megabytes.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/fileio/streams/twofish.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/platform/memory.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <memory>
#include <span>
#include <vector>

#include <zlib.h>

// A mesh of five million points and ten million triangles through the exporter and the importer. The
// yardsticks move the same arrays, which they have at hand just as the file holds them. Both sides write a
// new file and read into new memory; neither pays for giving up the last one's. Both ask the system for
// large pages there.

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kRingCount = 2500;
constexpr int kRingSize = 2000;
constexpr int kPointCount = kRingCount * kRingSize;
constexpr int kCompressionLevel = 1;     // the exporter's default
constexpr size_t kPieceSize = 256 << 10; // for yardsticks that convert on the way
// Room for one printed number and its comma. With 15 digits a double needs at most 22 characters:
// sign, point, digits and an exponent such as e-308.
constexpr size_t kLongestNumber = 32;

/// Shows the fastest of some runs: with so much new memory, single ones differ severalfold on a virtual
/// machine. The step before each run does not count.
template <class Prepare, class Work>
void MeasureFastest(benchmark::State& state, Prepare prepare, Work work)
{
    using Clock = std::chrono::steady_clock;
    using Milliseconds = std::chrono::duration<double, std::milli>;
    Milliseconds fastest = Milliseconds::max();
    for (auto _ : state) {
        const auto end = Clock::now() + std::chrono::seconds(2);
        // Makes at least two runs, however slow, and goes on until two seconds have passed. Time
        // spent in prepare uses up the two seconds but does not enter the figure.
        for (int runs = 0; runs < 2 || Clock::now() < end; ++runs) {
            prepare();
            const auto begin = Clock::now();
            work();
            fastest = std::min<Milliseconds>(fastest, Clock::now() - begin);
        }
    }
    state.counters["figure"] = fastest.count();
}

enum EContent { ePlain, eShaded }; // the second has normals and texture coordinates

/// The arrays of a torus as a file holds them.
struct KMeshArrays
{
    explicit KMeshArrays(EContent content)
    {
        for (int i = 0; i < kPointCount; ++i) {
            // The integer division gives the ring, the remainder the place on it. Point 2001 is on
            // ring 1 at place 1, so u is 1 / 2500 and v is 1 / 2000.
            const float u = float(i / kRingSize) / kRingCount, v = float(i % kRingSize) / kRingSize;
            const float a = 6.2831853f * u, b = 6.2831853f * v, radius = 30 + 10 * std::cos(b);
            points.insert(points.end(), {radius * std::cos(a), radius * std::sin(a), 10 * std::sin(b)});
            // Both neighbours wrap around, which closes the torus. Point 1999 ends its ring and
            // has next = 1999 - 1999 + 0 = 0; point 4,999,999 is on the last ring and has above =
            // 1999.
            const int next = i - i % kRingSize + (i + 1) % kRingSize;
            const int above = (i + kRingSize) % kPointCount, across = (next + kRingSize) % kPointCount;
            // Splits the square at i into two triangles. The last corner of a polygon is stored as
            // its complement, which marks the end: for point 0 the corners are 0, 1, ~2001 and 0,
            // 2001, ~2000, where ~2001 is -2002. The texture indices below name the same points
            // without the mark.
            corners.insert(corners.end(), {i, next, ~across, i, across, ~above});
            if (content == eShaded) {
                normals.insert(normals.end(),
                               {std::cos(b) * std::cos(a), std::cos(b) * std::sin(a), std::sin(b)});
                uvs.insert(uvs.end(), {u, v});
                uvIndices.insert(uvIndices.end(), {i, next, across, i, across, above});
            }
        }
    }

    // Visits the arrays in a fixed order, on which the readers rely, since a file holds nothing
    // that tells the arrays apart. The method is const, so the visitor gets spans of const values
    // and has to be generic over double and int.
    void ForEach(auto visit) const
    {
        visit(std::span(points));
        visit(std::span(corners));
        if (normals.empty())
            return;
        visit(std::span(normals));
        visit(std::span(uvs));
        visit(std::span(uvIndices));
    }

    std::vector<double> points, normals, uvs;
    std::vector<int> corners, uvIndices;
};

// The library

struct KForm
{
    int format; // in the registry
    bool isCompressed = false;
};
// The flag matters only to Export, which passes it to the settings. kBinary and kCompressed share
// a format and differ in nothing else.
constexpr KForm kBinary{3}, kCompressed{3, true}, kText{4}, kEnciphered{5}, kBinary6{0};
constexpr KForm kBinary5{-1}; // which has no format there

class KMeshScene
{
public:
    KMeshScene(KForm form, EContent content) : mForm(form)
    {
        // Local to the constructor, so these arrays are freed before an export or import is
        // measured.
        const KMeshArrays arrays(content);
        KNyxMesh* mesh = KNyxMesh::Create(mManager, "mesh");
        mesh->InitControlPoints(kPointCount);
        for (size_t i = 0; i < kPointCount; ++i)
            mesh->GetControlPoints()[i] = KNyxVector4(&arrays.points[3 * i]);
        mesh->SetPolygons(arrays.corners);
        if (content == eShaded)
            Shade(*mesh, arrays);
        KNyxNode* node = KNyxNode::Create(mManager, "node");
        node->SetNodeAttribute(mesh);
        mScene->GetRootNode()->AddChild(node);
    }
    ~KMeshScene() { mManager->Destroy(); }

    void RemoveFile() { std::filesystem::remove(mPath); }
    void Export()
    {
        // This form has no number to hand to the exporter, so its writer is used directly, with
        // its own default options.
        if (mForm.format == kBinary5.format) {
            KNyxWriterNyx writer(*mManager, nullptr, 0);
            return Require(writer.FileCreate(mPath.c_str()) &&
                           writer.Write(mScene, writer.GetWriteOptions()));
        }
        // The settings are reached without an object and outlast this call, so the flag is set for
        // uncompressed files too. Otherwise a compressed export would leave it on for the next
        // form.
        KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|Compress_Arrays",
                                                    mForm.isCompressed);
        KNyxExporter* exporter = KNyxExporter::Create(mManager, "");
        exporter->SetFileFormat(mForm.format);
        Require(exporter->Initialize(mPath.c_str()) && exporter->Export(mScene));
        // The scene and manager serve many runs, so an exporter left alive would stay until the
        // manager ends.
        exporter->Destroy();
    }

    void Clear() { mScene->Clear(); }
    // Expects an empty scene, so Clear has to come first: the mesh is looked up as the first child
    // of the root. The reference is good until the scene is cleared again.
    const KNyxMesh& Import()
    {
        KNyxImporter* importer = KNyxImporter::Create(mManager, "");
        Require(importer->Initialize(mPath.c_str()) && importer->Import(mScene));
        importer->Destroy();
        const KNyxMesh& mesh = *mScene->GetRootNode()->GetChild(0)->GetMesh();
        // There is one square to a point and two triangles to a square, hence 10,000,000 polygons.
        Require(mesh.GetControlPointsCount() == kPointCount && mesh.GetPolygonCount() == 2 * kPointCount);
        return mesh;
    }

private:
    static void Shade(KNyxMesh& mesh, const KMeshArrays& arrays)
    {
        mesh.InitNormals();
        // The layer's UV element is fetched after this call and relies on it. Normals are set by
        // point, while texture coordinates have one entry for a point and one index for a polygon
        // corner, 30,000,000 in all.
        mesh.InitTextureUVIndices(KNyxLayerElement::eByPolygonVertex);
        KNyxLayerElementUV& uvs = *mesh.GetLayer(0)->GetUVs();
        for (int i = 0; i < kPointCount; ++i) {
            mesh.GetNormals()->SetAt(i, KNyxVector4(&arrays.normals[3 * size_t(i)]));
            uvs.GetDirectArray().Add({arrays.uvs[2 * size_t(i)], arrays.uvs[2 * size_t(i) + 1]});
        }
        uvs.GetIndexArray().SetCount(int(arrays.uvIndices.size()));
        // The temporary lock lasts until the end of the statement and so covers the whole copy.
        std::ranges::copy(arrays.uvIndices, KNyxLockedArray<int>(uvs.GetIndexArray()).begin());
    }

    const KForm mForm;
    // The order of these members matters: the path is made from the folder, and the scene from the
    // manager.
    const KTemporaryFolder mFolder;
    const std::string mPath = mFolder / "scene.nyx";
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    KNyxScene* mScene = KNyxScene::Create(mManager, "scene");
};

auto Export(KForm form, EContent content = ePlain)
{
    return [=](benchmark::State& state) {
        // The scene is built once and exported in each run. Removing the file first makes the
        // library create a new one, as the yardstick has to.
        KMeshScene scene(form, content);
        MeasureFastest(
            state, [&] { scene.RemoveFile(); }, [&] { scene.Export(); });
    };
}

auto Import(KForm form, EContent content = ePlain)
{
    return [=](benchmark::State& state) {
        KMeshScene scene(form, content);
        // Writes the file to be read, outside the timing. Clearing before a run also drops the
        // mesh the scene was built with, so that freeing the old mesh is not timed.
        scene.Export();
        MeasureFastest(
            state, [&] { scene.Clear(); }, [&] { scene.Import(); });
    };
}

// Memory

auto PeakOfImport(KForm form)
{
    return [=](benchmark::State& state) {
        KMeshScene scene(form, ePlain);
        scene.Export();
        for (auto _ : state) {
            // Starts from an empty scene, so the import does not add to a mesh that is still
            // there.
            scene.Clear();
            state.counters["figure"] = MeasurePeakMegabytes([&] { scene.Import(); });
        }
    };
}

/// What the mesh keeps: more than the file holds, since a point has a weight and a polygon a record.
void ArraysOfMesh(benchmark::State& state)
{
    // Counted for one point: its vector and two triangles, each with three int corners and a
    // record. This is arithmetic, not a measurement, so the loop only sets the figure.
    constexpr size_t kSize = sizeof(KNyxVector4) + 2 * (3 * sizeof(int) + sizeof(KNyxPolygonRecord));
    for (auto _ : state)
        state.counters["figure"] = kPointCount * kSize / 1e6;
}

// The yardsticks: each writes an array into a file and reads it back.

struct KBytes
{
    template <class T>
    static void Write(std::FILE* file, std::span<const T> values)
    {
        // A short write, as on a full disk, fails the benchmark rather than giving a time that is
        // too good.
        Require(std::fwrite(values.data(), sizeof(T), values.size(), file) == values.size());
    }
    template <class T>
    static void Read(std::FILE* file, std::span<T> values)
    {
        Require(std::fread(values.data(), sizeof(T), values.size(), file) == values.size());
    }
};

struct KEncipheredBytes
{
    // Both directions build the cipher from the same key, so that Read can undo Write. Setting up
    // the key is part of the timed work.
    static KTwofish<false> GetCipher()
    {
        return KTwofish<false>(reinterpret_cast<const unsigned char*>("0123456789abcdef"));
    }
    template <class T>
    static void Write(std::FILE* file, std::span<const T> values)
    {
        const KTwofish<false> cipher = GetCipher();
        std::vector<char> piece;
        // Enciphers a copy piece by piece, because the values are const. The step of the loop runs
        // after the body, when piece still has the length just written, so a shorter last piece
        // leaves rest empty and ends the loop.
        for (std::string_view rest(reinterpret_cast<const char*>(values.data()), values.size_bytes());
             !rest.empty(); rest.remove_prefix(piece.size())) {
            piece.assign(rest.begin(), rest.begin() + std::min(rest.size(), kPieceSize));
            cipher.Encrypt(piece.data(), piece.size());
            KBytes::Write<char>(file, piece);
        }
    }
    template <class T>
    static void Read(std::FILE* file, std::span<T> values)
    {
        KBytes::Read(file, values);
        // Deciphers in one call what was enciphered in pieces. A piece of 262,144 bytes is a whole
        // number of Twofish's 16-byte blocks, so no block is split between two pieces.
        GetCipher().Decrypt(reinterpret_cast<char*>(values.data()), values.size_bytes());
    }
};

struct KPrintedNumbers
{
    template <class T>
    static void Write(std::FILE* file, std::span<const T> values)
    {
        // The spare room lets a number that starts just below kPieceSize be finished with its
        // comma before the piece is written.
        std::vector<char> piece(kPieceSize + kLongestNumber);
        char* end = piece.data();
        for (const T& value : values) {
            if constexpr (std::is_integral_v<T>)
                end = std::to_chars(end, end + kLongestNumber, value).ptr;
            else
                end = std::to_chars(end, end + kLongestNumber, value, std::chars_format::general, 15).ptr;
            *end++ = ',';
            // The last value is told by its address, not its content, so an equal value earlier on
            // does not cause an early write. It flushes whatever is left, and the next array
            // starts with an empty piece.
            if (end >= &piece[kPieceSize] || &value == &values.back()) {
                KBytes::Write<char>(file, {piece.data(), end});
                end = piece.data();
            }
        }
    }
    template <class T>
    static void Read(std::FILE* file, std::span<T> values)
    {
        std::vector<char> piece(kPieceSize);
        const char *next = piece.data(), *end = next;
        for (T& value : values) {
            // Refills as soon as a whole number might not be left. The file first goes back by the
            // unread characters: with 20 left it seeks by -20, and the next piece starts with
            // them. At the start both pointers are equal, so nothing is skipped. Near the end of
            // the file the short rest is simply read again.
            if (size_t(end - next) < kLongestNumber) {
                std::fseek(file, next - end, SEEK_CUR);
                next = piece.data();
                end = next + std::fread(piece.data(), 1, piece.size(), file);
            }
            // Steps over the comma, which follows the last number too.
            next = std::from_chars(next, end, value).ptr + 1;
        }
        // Gives back what was read beyond this array, so that the next Read begins at its own
        // first number.
        std::fseek(file, next - end, SEEK_CUR);
    }
};

/// The memory for arrays that are read, new and not cleared.
class KNewMemory
{
public:
    template <class T>
    std::span<T> GetLike(std::span<const T> values)
    {
        // A block stays put when the vector of pointers grows, so spans handed out earlier remain
        // valid until Clear.
        mBlocks.push_back(std::make_unique_for_overwrite<char[]>(values.size_bytes()));
        // Has to come before the first write to the block, while its pages are still untouched.
        platform::AnnounceFilling(mBlocks.back().get(), values.size_bytes());
        return {reinterpret_cast<T*>(mBlocks.back().get()), values.size()};
    }
    void Clear() { mBlocks.clear(); }

private:
    std::vector<std::unique_ptr<char[]>> mBlocks;
};

template <class Yardstick>
void WriteFile(const std::string& path, const KMeshArrays& arrays)
{
    std::FILE* file = std::fopen(path.c_str(), "wb");
    // The generic lambda lets Write deduce the element type from the span, double or int. Closing
    // the file is part of the timed work.
    arrays.ForEach([&](auto values) { Yardstick::Write(file, values); });
    std::fclose(file);
}

template <class Yardstick, EContent content = ePlain>
void Write(benchmark::State& state)
{
    const KTemporaryFolder folder;
    const KMeshArrays arrays(content);
    MeasureFastest(
        state, [&] { std::filesystem::remove(folder / "mesh"); },
        [&] { WriteFile<Yardstick>(folder / "mesh", arrays); });
}

template <class Yardstick, EContent content = ePlain>
void Read(benchmark::State& state)
{
    // The folder outlives the runs, and the file in it is written once, before the timing.
    const KTemporaryFolder folder;
    const KMeshArrays arrays(content);
    WriteFile<Yardstick>(folder / "mesh", arrays);
    KNewMemory memory;
    MeasureFastest(
        state, [&] { memory.Clear(); },
        [&] {
            std::FILE* file = std::fopen((folder / "mesh").c_str(), "rb");
            arrays.ForEach([&](auto values) {
                const auto read = memory.GetLike(values);
                Yardstick::Read(file, read);
                // Compares as float because printed numbers keep 15 digits, while a double can
                // need 17. Looking at the last value shows that the reader kept in step through
                // the whole array.
                Require(float(read.back()) == float(values.back()));
            });
            std::fclose(file);
        });
}

/// As many bytes as version 6 has, where each number has a code in front.
template <bool isRead>
void MoveCodedBytes(benchmark::State& state)
{
    const KTemporaryFolder folder;
    // A point takes 3 * 9 bytes for its coordinates and 6 * 5 for the corners of two triangles, 57
    // in all, which makes 285,000,000 bytes.
    const std::vector<char> bytes(kPointCount * (3 * (1 + sizeof(double)) + 6 * (1 + sizeof(int))), 'I');
    auto write = [&] {
        std::FILE* file = std::fopen((folder / "mesh").c_str(), "wb");
        KBytes::Write<char>(file, bytes);
        std::fclose(file);
    };
    // The lambda serves both directions: it is the timed work when writing, and makes the file
    // once when reading.
    if (!isRead)
        return MeasureFastest(
            state, [&] { std::filesystem::remove(folder / "mesh"); }, write);
    write();
    KNewMemory memory;
    MeasureFastest(
        state, [&] { memory.Clear(); },
        [&] {
            std::FILE* file = std::fopen((folder / "mesh").c_str(), "rb");
            KBytes::Read(file, memory.GetLike<char>(bytes));
            std::fclose(file);
        });
}

// zlib alone, without a file.

/// Returns the size.
template <class T>
size_t Deflate(std::span<const T> values, std::span<Bytef> buffer)
{
    // Holds the room in the buffer before the call and the packed length after it.
    uLongf size = buffer.size();
    Require(compress2(buffer.data(), &size, reinterpret_cast<const Bytef*>(values.data()),
                      values.size_bytes(), kCompressionLevel) == Z_OK);
    return size;
}

void Compress(benchmark::State& state)
{
    const KMeshArrays arrays(ePlain);
    // Sized for the points but used for the corners as well. That fits because 15,000,000 doubles
    // and 30,000,000 ints both take 120,000,000 bytes. A larger array would need a larger buffer.
    std::vector<Bytef> deflated(compressBound(arrays.points.size() * sizeof(double)));
    MeasureFastest(
        state, [] {}, [&] { arrays.ForEach([&](auto values) { Deflate(values, deflated); }); });
}

void Uncompress(benchmark::State& state)
{
    const KMeshArrays arrays(ePlain);
    std::vector<std::vector<Bytef>> deflated;
    arrays.ForEach([&](auto values) {
        // Each array gets its own buffer, cut to its packed length because uncompress needs to
        // know where the input ends. The reference is used only before the next emplace_back,
        // which may move the elements.
        std::vector<Bytef>& bytes = deflated.emplace_back(compressBound(values.size_bytes()));
        bytes.resize(Deflate(values, bytes));
    });
    KNewMemory memory;
    MeasureFastest(
        state, [&] { memory.Clear(); },
        [&] {
            // Starts again at the first buffer in each run and advances with ForEach, which visits
            // the arrays in the order they were packed in.
            const std::vector<Bytef>* next = deflated.data();
            arrays.ForEach([&](auto values) {
                uLongf size = values.size_bytes();
                Require(uncompress(reinterpret_cast<Bytef*>(memory.GetLike(values).data()), &size,
                                   next->data(), next->size()) == Z_OK);
                ++next;
            });
        });
}

} // namespace

// clang-format off
NYX_BENCHMARK(LargeMeshWrite_fwrite,              Export(kBinary),           Write<KBytes>);
NYX_BENCHMARK(LargeMeshRead_fread,                Import(kBinary),           Read<KBytes>);
// The extra parentheses keep the macro from taking the comma between the template arguments as its
// own.
NYX_BENCHMARK(LargeMeshShadedWrite_fwrite,        Export(kBinary, eShaded),  (Write<KBytes, eShaded>));
NYX_BENCHMARK(LargeMeshShadedRead_fread,          Import(kBinary, eShaded),  (Read<KBytes, eShaded>));
NYX_BENCHMARK(LargeMeshDeflatedWrite_zlib,        Export(kCompressed),       Compress);
NYX_BENCHMARK(LargeMeshDeflatedRead_zlib,         Import(kCompressed),       Uncompress);
NYX_BENCHMARK(LargeMeshTextWrite_toChars,         Export(kText),             Write<KPrintedNumbers>);
NYX_BENCHMARK(LargeMeshTextRead_fromChars,        Import(kText),             Read<KPrintedNumbers>);
NYX_BENCHMARK(LargeMeshEncipheredWrite_cipher,    Export(kEnciphered),       Write<KEncipheredBytes>);
NYX_BENCHMARK(LargeMeshEncipheredRead_cipher,     Import(kEnciphered),       Read<KEncipheredBytes>);
// The figures are megabytes here, so the ratio tells how much the import needs at its peak beyond
// what the mesh keeps.
NYX_BENCHMARK(LargeMeshPeakMB_meshArrays,         PeakOfImport(kBinary),     ArraysOfMesh);
NYX_BENCHMARK(LargeMeshDeflatedPeakMB_meshArrays, PeakOfImport(kCompressed), ArraysOfMesh);
NYX_BENCHMARK(LargeMeshTextPeakMB_meshArrays,     PeakOfImport(kText),       ArraysOfMesh);
NYX_BENCHMARK(LargeMesh6Write_fwrite,             Export(kBinary6),          MoveCodedBytes<false>);
NYX_BENCHMARK(LargeMesh6Read_fread,               Import(kBinary6),          MoveCodedBytes<true>);
NYX_BENCHMARK(LargeMesh6PeakMB_meshArrays,        PeakOfImport(kBinary6),    ArraysOfMesh);
// Here the library is its own yardstick: both sides import the same mesh, from a version 5 and a
// version 6 file.
NYX_BENCHMARK(LargeMesh5Read_version6,            Import(kBinary5),          Import(kBinary6));
NYX_BENCHMARK(LargeMesh5PeakMB_version6,          PeakOfImport(kBinary5),    PeakOfImport(kBinary6));
// clang-format on
