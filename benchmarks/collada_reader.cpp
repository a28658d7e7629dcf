/*
 * Times the import of COLLADA files and measures its peak memory, on files that the benchmark
 * writes itself. The content is either one large grid mesh or many animated nodes; KDaeFile writes
 * it once and can then import or parse it repeatedly. Import time is set against libxml2 parsing
 * the same file or against ten smaller imports, and peak memory against the size of the file plus
 * that of the mesh. A fresh manager replaces the used one before a counted run, so that scenes do
 * not pile up.
 */
#include "benchmarks/bench.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/collada/reader.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <libxml/parser.h>

#include <cmath>
#include <fstream>
#include <malloc.h>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kSide = 1000; // points of the grid
constexpr int kPointCount = kSide * kSide;
// Two for each of the 999 * 999 cells, which makes 1,996,002.
constexpr int kTriangleCount = 2 * (kSide - 1) * (kSide - 1);

enum EContent { eTriangles, ePolygons, eFewNodes, eManyNodes };

// Writes count tuples of stride numbers, a tuple to a line. With a stride of 1 the numbers are 0,
// 1, 2 and so on, which can serve as rising key times; otherwise they are sines.
void WriteSource(std::ostream& out, const std::string& id, int count, int stride)
{
    out << "<source id='" << id << "'><float_array count='" << count * stride << "'>\n";
    for (int i = 0; i < count * stride; ++i)
        out << KNumberText(stride == 1 ? i : 10 * std::sin(i)).Buffer()
            << (i % stride == stride - 1 ? '\n' : ' ');
    out << "</float_array><technique_common><accessor count='" << count << "' stride='" << stride
        << "'/></technique_common></source>\n";
}

void WriteMesh(std::ostream& out, EContent content)
{
    out << "<library_geometries><geometry id='g'><mesh>";
    WriteSource(out, "p", kPointCount, 3);
    WriteSource(out, "n", kPointCount, 3);
    WriteSource(out, "u", kPointCount, 2);
    out << "<vertices id='v'><input semantic='POSITION' source='#p'/></vertices>"
        << (content == ePolygons ? "<polygons>" : "<triangles>")
        << "<input semantic='VERTEX' source='#v' offset='0'/><input semantic='NORMAL' source='#n' "
           "offset='1'/>"
           "<input semantic='TEXCOORD' source='#u' offset='2'/><p>";
    for (int i = 0; i < kTriangleCount; ++i) {
        // i / 2 is the cell and first its corner with the lowest index; a row has 999 cells but
        // 1,000 points. For i = 1999 the cell is 999, first is 1000, and the triangle is 1000,
        // 2001, 2000.
        const int first = i / 2 / (kSide - 1) * kSide + i / 2 % (kSide - 1);
        // Polygons get an element each, triangles share one; the first is already open.
        out << (i > 0 && content == ePolygons ? "</p>\n<p>" : "");
        for (int point : {first, first + (i % 2 ? kSide + 1 : 1), first + (i % 2 ? kSide : kSide + 1)})
            out << point << ' ' << point << ' ' << point << ' ';
    }
    out << (content == ePolygons ? "</p></polygons>" : "</p></triangles>")
        << "</mesh></geometry></library_geometries><library_visual_scenes><visual_scene id='s'>"
           "<node id='m'><instance_geometry url='#g'/></node></visual_scene></library_visual_scenes>";
}

void WriteNodes(std::ostream& out, int count)
{
    out << "<library_animations>";
    for (int i = 0; i < count; ++i) {
        const std::string id = "k" + std::to_string(i);
        out << "<animation>";
        // Numbers 0 to 9, used below both as key times and as values.
        WriteSource(out, id, 10, 1);
        out << "<sampler id='s" << id << "'><input semantic='INPUT' source='#" << id
            << "'/><input semantic='OUTPUT' source='#" << id << "'/></sampler><channel source='#s" << id
            << "' target='n" << i << "/t.X'/></animation>\n";
    }
    out << "</library_animations><library_visual_scenes><visual_scene id='s'>";
    for (int i = 0; i < count; ++i)
        out << "<node id='n" << i << "'><translate sid='t'>1 2 3</translate></node>\n";
    out << "</visual_scene></library_visual_scenes>";
}

struct KDaeFile
{
    explicit KDaeFile(EContent content)
    {
        std::ofstream out(name);
        out << "<COLLADA xmlns='http://www.collada.org/2005/11/COLLADASchema' version='1.4.1'><asset/>";
        if (content == eTriangles || content == ePolygons)
            WriteMesh(out, content);
        else
            WriteNodes(out, content == eFewNodes ? 10'000 : 100'000);
        out << "<scene><instance_visual_scene url='#s'/></scene></COLLADA>";
    }
    ~KDaeFile() { manager->Destroy(); }

    void Import()
    {
        KNyxReaderCollada reader(*manager, 0);
        Require(reader.FileOpen(name.c_str()) && reader.Read(KNyxScene::Create(manager, ""), nullptr));
    }
    /// Without a tree.
    void Parse() const
    {
        // With no callbacks set, libxml2 just parses; the magic number marks the handler as one of
        // its SAX2 kind.
        xmlSAXHandler nothing{};
        nothing.initialized = XML_SAX2_MAGIC;
        Require(xmlSAXUserParseFile(&nothing, nullptr, name.c_str()) == 0);
    }
    void Clear()
    {
        std::exchange(manager, KNyxSdkManager::Create())->Destroy();
        malloc_trim(0);
    }

    KTemporaryFolder folder;
    std::string name = folder / "a.dae";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
};

// work is a pointer to a member function, and times says how often a run calls it. Clear comes
// before each counted run, but not before the uncounted first one or between the repeats.
auto Time(EContent content, auto work, int times = 1)
{
    return [=](benchmark::State& state) {
        KDaeFile file(content);
        Measure(
            state, [&] { file.Clear(); },
            [&] {
                for (int i = 0; i < times; ++i)
                    (file.*work)();
            });
    };
}

auto PeakOfImport(EContent content)
{
    return [=](benchmark::State& state) {
        KDaeFile file(content);
        for (auto _ : state) {
            file.Clear();
            state.counters["figure"] = MeasurePeakMegabytes([&] { file.Import(); });
        }
    };
}

/// Points and texture coordinates; a polygon's record; a corner's point, normal and index of coordinates.
constexpr double kMeshMegabytes =
    (kPointCount * (32.0 + 16) + kTriangleCount * (12.0 + 3 * (4 + 32 + 4))) / 1e6;

// The mesh share is (1,000,000 * 48 + 1,996,002 * 132) / 1e6, about 311.5 MB.
auto FileAndMesh(EContent content)
{
    return [=](benchmark::State& state) {
        const KDaeFile file(content);
        for (auto _ : state)
            state.counters["figure"] = double(std::filesystem::file_size(file.name)) / 1e6 + kMeshMegabytes;
    };
}

constexpr auto kImport = &KDaeFile::Import;
constexpr auto kParse = &KDaeFile::Parse;

} // namespace

// clang-format off
NYX_BENCHMARK(ColladaReadTriangles_libxml2,           Time(eTriangles, kImport), Time(eTriangles, kParse));
NYX_BENCHMARK(ColladaReadPolygons_libxml2,            Time(ePolygons, kImport),  Time(ePolygons, kParse));
NYX_BENCHMARK(ColladaReadTrianglesPeakMB_fileAndMesh, PeakOfImport(eTriangles),  FileAndMesh(eTriangles));
NYX_BENCHMARK(ColladaReadPolygonsPeakMB_fileAndMesh,  PeakOfImport(ePolygons),   FileAndMesh(ePolygons));
// Both sides import 100,000 nodes, in one file or as ten imports of 10,000, so a ratio well above
// 1 means that the cost grows faster than the number of nodes.
NYX_BENCHMARK(ColladaReadManyNodes_tenSmallScenes,    Time(eManyNodes, kImport), Time(eFewNodes, kImport, 10));
// clang-format on
