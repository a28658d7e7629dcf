#include "tests/nyxioplugins/costly_files.h"

#include "nyxfilesdk/nyxsdk.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// The processor time to read a file and to write what it holds as OBJ and as a native file.
double Convert(const KCostlyFile& file, int count)
{
    const KTemporaryFolder folder;
    const KString in((folder / "in." + file.extension).c_str());
    std::ofstream(in.Buffer()) << file.make(count);
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    const std::clock_t begin = std::clock();

    KNyxScene* scene = KNyxScene::Create(manager, "");
    KNyxImporter* importer = KNyxImporter::Create(manager, "");
    importer->SetFileFormat(registry.FindReaderIDByExtension(file.extension));
    importer->Initialize(in) && importer->Import(scene); // some are refused
    for (const char* extension : {"obj", "nyx"}) {
        KNyxExporter* exporter = KNyxExporter::Create(manager, "");
        exporter->SetFileFormat(registry.FindWriterIDByExtension(extension));
        EXPECT_TRUE(exporter->Initialize((folder / "out." + extension).c_str()) && exporter->Export(scene));
    }

    const std::clock_t end = std::clock();
    manager->Destroy();
    return double(end - begin);
}

} // namespace

TEST(CostlyFiles, TakeTimeInStepWithTheirSize)
{
    constexpr int kMore = 8, kPatience = 3; // eight times as many would take 64 times as long
    constexpr int kMostTries = 3;           // a busy machine may hold one up
    for (const KCostlyFile& file : GetCostlyFiles()) {
        bool isInStep = false;
        for (int i = 0; i < kMostTries && !isInStep; ++i)
            isInStep = Convert(file, kMore * file.count) < kPatience * kMore * Convert(file, file.count);
        EXPECT_TRUE(isInStep) << file.name;
    }
}
