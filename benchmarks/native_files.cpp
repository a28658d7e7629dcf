/*
 * Takes scenes with many animated nodes through making, writing, reading and destroying, and
 * compares the times and memory with lower layers or with smaller scenes. GoWholeWay does the
 * whole course once per KCase, and Show keeps its figures and hands out one at a time as a
 * counter. For the yardsticks, ForEachRecord describes the records of such a file to a visitor,
 * which writes them as fields, reads them back, or only converts their numbers. The same
 * description drives all three, so they handle the same sequence of values.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <charconv>
#include <chrono>
#include <cmath>
#include <fstream>
#include <map>
#include <vector>

#include <malloc.h>

// 100,000 nodes, each moved along X by a curve of ten keys, through the exporter and the importer. With its
// four curve nodes and its curve, a node is six objects.

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kNodeCount = 100'000;
constexpr int kKeyCount = 10;
constexpr int kBinary6 = 0, kBinary = 3, kText = 4; // formats in the registry

KTime GetKeyTime(int key) { return key * KTime::kTicksPerSecond; }
// The value depends on node and key together, so neighbouring nodes get different curves, all
// between -100 and 100.
float GetKeyValue(int node, int key) { return 100 * std::sin(float(node + key)); }

// The library

enum EAnimation { eInStacks, eInTakes };

// A template because stacks and takes use different curve classes. KeyInsert returns the index of
// the new key, and KeySet then fills it.
template <class Curve>
void AddKeys(Curve& curve, int node)
{
    for (int key = 0; key < kKeyCount; ++key)
        curve.KeySet(curve.KeyInsert(GetKeyTime(key)), GetKeyTime(key), GetKeyValue(node, key));
}

KNyxScene* MakeScene(KNyxSdkManager* manager, int nodeCount, EAnimation animation)
{
    KNyxScene* scene = KNyxScene::Create(manager, "scene");
    // In takes there is no layer, and the null pointer also tells the loop below which kind of
    // curve to make.
    KNyxAnimLayer* layer = animation == eInStacks
                               ? KNyxAnimLayer::Create(KNyxAnimStack::Create(scene, "take"), "Base")
                               : nullptr;
    for (int i = 0; i < nodeCount; ++i) {
        KNyxNode* node = KNyxNode::Create(manager, KString("node") + i);
        scene->GetRootNode()->AddChild(node);
        node->LclTranslation.Set({double(i), 1, 0});
        // The third argument has the curve created if it is missing. For takes the curve node must
        // be created first, because the result of GetKFCurve is dereferenced unchecked.
        if (layer)
            AddKeys(*node->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "X", true), i);
        else if (node->LclTranslation.CreateKFCurveNode("take"))
            AddKeys(*node->LclTranslation.GetKFCurve("X", "take"), i);
    }
    return scene;
}

void Export(KNyxScene* scene, const std::string& path, int format)
{
    const KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(scene->GetNyxSdkManager(), ""));
    // The format is chosen before Initialize opens the path with it.
    exporter->SetFileFormat(format);
    // The scene is exported only if Initialize succeeded, and a failure of either step reaches
    // Require.
    Require(exporter->Initialize(path.c_str()) && exporter->Export(scene));
}

// The caller gets a new scene and has to destroy it, or its manager.
KNyxScene* Import(KNyxSdkManager* manager, const std::string& path)
{
    KNyxScene* scene = KNyxScene::Create(manager, "");
    const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(manager, ""));
    Require(importer->Initialize(path.c_str()) && importer->Import(scene));
    return scene;
}

// glibc counts large blocks that it maps directly in hblkhd and not in uordblks, so both are
// needed. Without hblkhd, big arrays would be missing from the figures.
double GetHeapMegabytes() { return double(mallinfo2().uordblks + mallinfo2().hblkhd) / 1e6; }

/// The nodes lie in so many scenes, which go each step together.
struct KCase
{
    EAnimation animation;
    int format = kBinary;
    size_t sceneCount = 1;

    // The ordering makes a case usable as a key of the map in Show. It covers all the fields, so
    // cases that differ in one of them are measured apart.
    auto operator<=>(const KCase&) const = default;
};

struct KFigures
{
    // All figures are doubles, so that a single type of member pointer can pick any of them in
    // Show.
    double make, write, read, destroy; // milliseconds
    double madeMemory;                 // megabytes
    double memory, fileSize;           // megabytes: of the scenes that were read, of their files
};

/// Once only: a host writes a scene and reads a file once, and a second time is quicker.
KFigures GoWholeWay(const KCase& way)
{
    const KTemporaryFolder folder;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    // The total stays the same however it is divided: ten scenes have 10,000 nodes each.
    const int nodeCount = kNodeCount / int(way.sceneCount);
    std::vector<KNyxScene*> scenes(way.sceneCount);
    // Runs a step on each scene in turn, with a path of its own, and returns the milliseconds for
    // all of them together. The scene is passed as an element of the vector, so a step that takes
    // it by reference can replace the pointer.
    auto time = [&](auto step) {
        const auto start = std::chrono::steady_clock::now();
        for (size_t i = 0; i < scenes.size(); ++i)
            step(scenes[i], folder / (std::to_string(i) + ".nyx").c_str());
        return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    };
    KFigures figures{};
    const double memoryAtFirst = GetHeapMegabytes();
    figures.make = time([&](auto& scene, auto) { scene = MakeScene(manager, nodeCount, way.animation); });
    figures.madeMemory = GetHeapMegabytes() - memoryAtFirst;
    figures.write = time([&](auto scene, auto path) { Export(scene, path, way.format); });
    // Taken while the scenes that were made still exist, so that the difference after reading
    // holds only what the import added.
    const double memoryBefore = GetHeapMegabytes();
    // The pointers now lead to the scenes that were read. Those that were made stay with the
    // manager until it is destroyed, so the destroy figure below is for the read scenes alone.
    figures.read = time([&](auto& scene, auto path) { scene = Import(manager, path); });
    figures.memory = GetHeapMegabytes() - memoryBefore;
    // Here the helper serves only to visit the scenes, and its time is dropped. Checking the
    // number of children keeps an incomplete import from passing as a quick one.
    time([&](auto scene, auto path) {
        Require(scene->GetRootNode()->GetChildCount() == nodeCount);
        figures.fileSize += double(std::filesystem::file_size(path)) / 1e6;
    });
    figures.destroy = time([](auto scene, auto) { scene->Destroy(); });
    manager->Destroy();
    malloc_trim(0); // the next case begins with new memory too
    return figures;
}

auto Show(KCase way, double KFigures::*figure)
{
    return [=](benchmark::State& state) {
        // Show is no template, so all the functions it returns share this one map. A case
        // therefore runs once, at the first figure asked of it, and its other figures come from
        // that same course.
        static std::map<KCase, KFigures> measured;
        if (!measured.contains(way))
            measured[way] = GoWholeWay(way);
        // Google Benchmark needs its loop to be run. Its time means nothing here; the reporter
        // prints the counter instead.
        for (auto _ : state) {
        }
        state.counters["figure"] = measured[way].*figure;
    };
}

// The yardsticks

/// Tells the visitor of the records that the scene with stacks has for its nodes, and of their values.
void ForEachRecord(auto& visitor)
{
    // Six ids belong to each node: object 0 is the node itself, 1 to 4 its curve nodes and 5 its
    // curve. Node 1, object 2 is number 8 and gets 94,000,000,008,000. 6LL makes the sum 64 bits
    // wide.
    auto getId = [](int node, int object) { return 94'000'000'000'000 + 1000 * (6LL * node + object); };
    auto forEachNode = [](auto function) {
        for (int node = 0; node < kNodeCount; ++node)
            function(node);
    };
    // Each key is five values: its time, its value and three characters. The casts matter because
    // the visitor chooses the kind of field by the type of the argument.
    auto visitKeys = [&](int node) {
        for (int key = 0; key < kKeyCount; ++key)
            visitor.Values((long long)GetKeyTime(key).Get(), double(GetKeyValue(node, key)), 'U', 'a', 'n');
    };
    // Block takes its content first and its name and values after it, although the visitor meets
    // the name and values before the content.
    visitor.Block(
        [&] {
            forEachNode([&](int node) {
                visitor.Block(
                    [&] {
                        visitor.Record("Version", 232);
                        visitor.Block(
                            [&] {
                                // The literals 1. and 0. are doubles on purpose: as ints they
                                // would become fields of another type.
                                visitor.Record("P", "Lcl Translation", "Lcl Translation", "", "A+",
                                               double(node), 1., 0.);
                            },
                            "Properties70");
                        visitor.Record("MultiLayer", 0);
                        visitor.Record("MultiTake", 1);
                        visitor.Record("Shading", 'Y');
                        visitor.Record("Culling", "CullingOff");
                    },
                    "Model", getId(node, 0), "Model::node12345", "Null");
            });
            forEachNode([&](int node) {
                // The four curve nodes have an empty block, so their cost is that of the field,
                // its id and its names.
                for (int i = 1; i <= 4; ++i)
                    visitor.Block([] {}, "AnimationCurveNode", getId(node, i), "AnimCurveNode::X", "");
            });
            forEachNode([&](int node) {
                visitor.Block(
                    [&] {
                        visitor.Record("Default", 0.);
                        visitor.Record("KeyVer", 4005);
                        visitor.Record("KeyCount", kKeyCount);
                        // Begin and End are called directly because Record takes a fixed list of
                        // values, while the 50 of this field come from a loop.
                        visitor.Begin("Key");
                        visitKeys(node);
                        visitor.End();
                    },
                    "AnimationCurve", getId(node, 5), "AnimCurve::", "");
            });
        },
        "Objects");
    visitor.Block(
        [&] {
            forEachNode([&](int node) {
                visitor.Record("C", "OO", getId(node, 0), 0LL);
                // getId(-1, 0) lies 6000 below the first node's id, so it can't clash with a
                // node's. It stands for one common parent of all the nodes' first curve nodes.
                visitor.Record("C", "OO", getId(node, 1), getId(-1, 0));
                visitor.Record("C", "OP", getId(node, 1), getId(node, 0), "Lcl Translation");
                // Objects 2 to 4 hang on curve node 1, and the curve, object 5, hangs on curve
                // node 2.
                for (int i = 2; i <= 5; ++i)
                    visitor.Record("C", "OO", getId(node, i), getId(node, i < 5 ? 1 : 2));
            });
        },
        "Connections");
}

/// Gives a visitor the rest, from its Begin, End, BeginBlock, EndBlock and Value.
template <class Steps>
struct KVisitor : Steps
{
    // The fold over the comma operator calls Value strictly from left to right, which keeps the
    // order of the fields. Steps:: is needed because names in a base class that depends on a
    // template parameter aren't found without it.
    void Values(auto... values) { (Steps::Value(values), ...); }
    void Record(const char* name, auto... values)
    {
        Steps::Begin(name);
        Values(values...);
        Steps::End();
    }
    void Block(auto content, const char* name, auto... values)
    {
        Steps::Begin(name);
        Values(values...);
        Steps::BeginBlock();
        content();
        Steps::EndBlock();
        Steps::End();
    }
};

// Maps the C++ type of each value to the call that writes such a field, so the overload chosen by
// ForEachRecord's arguments decides the format of the file.
struct KFieldWrites
{
    void Begin(const char* name) { file.FieldWriteBegin(name); }
    void End() { file.FieldWriteEnd(); }
    void BeginBlock() { file.FieldWriteBlockBegin(); }
    void EndBlock() { file.FieldWriteBlockEnd(); }
    void Value(char value) { file.FieldWriteCH(value); }
    void Value(int value) { file.FieldWriteI(value); }
    void Value(long long value) { file.FieldWriteLL(value); }
    void Value(double value) { file.FieldWriteD(value); }
    void Value(const char* value) { file.FieldWriteC(value); }

    KNyx file;
};

// Mirrors KFieldWrites: the arguments only choose which type to read, and what is read is dropped.
// A field or block that isn't where ForEachRecord expects it fails in Require.
struct KFieldReads
{
    void Begin(const char* name) { Require(file.FieldReadBegin(name)); }
    void End() { file.FieldReadEnd(); }
    void BeginBlock() { Require(file.FieldReadBlockBegin()); }
    void EndBlock() { file.FieldReadBlockEnd(); }
    void Value(char) { file.FieldReadCH(); }
    void Value(int) { file.FieldReadI(); }
    void Value(long long) { file.FieldReadLL(); }
    void Value(double) { file.FieldReadD(); }
    void Value(const char*) { file.FieldReadC(); }

    KNyx file;
};

/// Takes the numbers alone, as a list of texts.
template <bool isParsed>
struct KNumberTexts
{
    void Begin(const char*) {}
    void End() {}
    void BeginBlock() {}
    void EndBlock() {}
    void Value(char) {}
    void Value(const char*) {}
    // Takes int, long long and double. Characters and texts match the plain overloads above
    // exactly, which win over the template, and are skipped.
    template <class Number>
    void Value(Number value)
    {
        // The pointer from std::from_chars is const, so next moves by the distance instead of
        // being assigned. Doubles are printed with 15 significant digits.
        if constexpr (isParsed)
            next += std::from_chars(next, end, value).ptr - next;
        else if constexpr (std::is_integral_v<Number>)
            next = std::to_chars(next, end, value).ptr;
        else
            next = std::to_chars(next, end, value, std::chars_format::general, 15).ptr;
        // A parsed number is used nowhere else, so it has to be kept from being optimized away.
        // When parsing, the comma written next falls on the one already there, which moves past it
        // and leaves the text unchanged.
        benchmark::DoNotOptimize(value);
        *next++ = ',';
    }

    char *next, *end;
};

void WriteFields(const std::string& path, int format)
{
    KVisitor<KFieldWrites> writes;
    // Set before the file is created, as the reader does before it opens one.
    writes.file.Nyx7Support(true);
    KNyxFileHeaderInfo info;
    info.mFileVersion = 7000;
    Require(writes.file.ProjectCreate(path.c_str(), nullptr, format == kBinary, false, &info));
    ForEachRecord(writes);
    // Closing belongs to the work, since writing isn't finished before it, and its failure counts
    // as well.
    Require(writes.file.ProjectClose());
}

template <int format>
void FieldWrite(benchmark::State& state)
{
    const KTemporaryFolder folder;
    // The file is removed in a callable of its own, apart from the writing, so that each run
    // creates a new one. Before the first run there is none, which std::filesystem::remove doesn't
    // treat as an error.
    Measure(
        state, [&] { std::filesystem::remove(folder / "scene.nyx"); },
        [&] { WriteFields(folder / "scene.nyx", format); });
}

template <int format>
void FieldRead(benchmark::State& state)
{
    const KTemporaryFolder folder;
    // Written once, by the same description that the reader follows, so the fields come in the
    // order in which it asks for them.
    WriteFields(folder / "scene.nyx", format);
    Measure(state, [&] {
        KVisitor<KFieldReads> reads;
        reads.file.Nyx7Support(true);
        Require(reads.file.ProjectOpen((folder / "scene.nyx").c_str(), nullptr));
        ForEachRecord(reads);
    });
}

/// In memory.
template <bool isParsed>
void ConvertNumbers(benchmark::State& state)
{
    std::vector<char> text(1000 * kNodeCount);
    // The outer braces are for KVisitor and the inner ones for its base, whose next and end they
    // set. The first pass prints the text that the parsing variant needs and finds where it ends.
    KVisitor<KNumberTexts<false>> printer{{text.data(), &text.back()}};
    ForEachRecord(printer);
    for (auto _ : state) {
        KVisitor<KNumberTexts<isParsed>> converter{{text.data(), &text.back()}};
        ForEachRecord(converter);
        // Printing again or parsing must stop exactly where the first pass did; otherwise a number
        // was converted to another length or not at all.
        Require(converter.next == printer.next);
    }
}

// Fields left out keep their defaults, so kStacks and kTakes are binary files of one scene each.
constexpr KCase kStacks{eInStacks}, kTenStacks{eInStacks, kBinary, 10}, kStacksAsText{eInStacks, kText};
constexpr KCase kTakes{eInTakes}, kTenTakes{eInTakes, kBinary, 10}, kTakes6{eInTakes, kBinary6};

} // namespace

// Against ten scenes of 10,000 nodes, a ratio of 1 says that the cost of a node does not grow. Takes go into
// the file as stacks, with curves of one key for Y and Z.
// clang-format off
NYX_BENCHMARK(ManyNodesWrite_FieldWrite,       Show(kStacks, &KFigures::write),       FieldWrite<kBinary>);
NYX_BENCHMARK(ManyNodesRead_FieldRead,         Show(kStacks, &KFigures::read),        FieldRead<kBinary>);
// Sets reading a scene against building the same one in memory through the library.
NYX_BENCHMARK(ManyNodesRead_make,              Show(kStacks, &KFigures::read),        Show(kStacks, &KFigures::make));
// Both figures are megabytes, so the ratio tells how many bytes of heap a byte of the file turns
// into.
NYX_BENCHMARK(ManyNodesMB_file,                Show(kStacks, &KFigures::memory),      Show(kStacks, &KFigures::fileSize));
NYX_BENCHMARK(ManyNodesMake_tenScenes,         Show(kStacks, &KFigures::make),        Show(kTenStacks, &KFigures::make));
NYX_BENCHMARK(ManyNodesWrite_tenScenes,        Show(kStacks, &KFigures::write),       Show(kTenStacks, &KFigures::write));
NYX_BENCHMARK(ManyNodesRead_tenScenes,         Show(kStacks, &KFigures::read),        Show(kTenStacks, &KFigures::read));
NYX_BENCHMARK(ManyNodesDestroy_tenScenes,      Show(kStacks, &KFigures::destroy),     Show(kTenStacks, &KFigures::destroy));
NYX_BENCHMARK(ManyNodesInTakesWrite_inStacks,  Show(kTakes, &KFigures::write),        Show(kStacks, &KFigures::write));
NYX_BENCHMARK(ManyNodesInTakesWrite_tenScenes, Show(kTakes, &KFigures::write),        Show(kTenTakes, &KFigures::write));
NYX_BENCHMARK(ManyNodesInTakesRead_tenScenes,  Show(kTakes, &KFigures::read),         Show(kTenTakes, &KFigures::read));
NYX_BENCHMARK(ManyNodes6Write_version7,        Show(kTakes6, &KFigures::write),       Show(kStacks, &KFigures::write));
NYX_BENCHMARK(ManyNodes6Read_version7,         Show(kTakes6, &KFigures::read),        Show(kStacks, &KFigures::read));
// Compares the memory of the scenes that were read with that of the scenes they were written from.
NYX_BENCHMARK(ManyNodes6MB_made,               Show(kTakes6, &KFigures::memory),      Show(kTakes6, &KFigures::madeMemory));
NYX_BENCHMARK(ManyNodesTextWrite_FieldWrite,   Show(kStacksAsText, &KFigures::write), FieldWrite<kText>);
NYX_BENCHMARK(ManyNodesTextRead_FieldRead,     Show(kStacksAsText, &KFigures::read),  FieldRead<kText>);
// The yardstick only prints numbers into memory, so the ratio shows how much the export costs
// beyond that.
NYX_BENCHMARK(ManyNodesTextWrite_toChars,      Show(kStacksAsText, &KFigures::write), ConvertNumbers<false>);
NYX_BENCHMARK(ManyNodesTextRead_fromChars,     Show(kStacksAsText, &KFigures::read),  ConvertNumbers<true>);
// clang-format on
