#include "benchmarks/bench.h"

#include "nyxfilesdk/fileio/field_file.h"
#include "nyxfilesdk/fileio/field_header.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_settings.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

#include <cstdio>
#include <filesystem>
#include <vector>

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

} // namespace

NYX_BENCHMARK(NodesAsRecords, WriteNodes, WriteNodeRecords);
