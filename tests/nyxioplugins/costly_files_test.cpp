/*
 * Guards against files that cost far more time or memory than their size suggests. Convert
 * measures one round of reading and writing for each file of the table, and the first test
 * compares a count with eight times that count. The second test runs imports in child processes
 * with little memory left and expects an orderly "Out of memory" instead of a crash.
 */
#include "tests/nyxioplugins/costly_files.h"

#include "nyxfilesdk/nyxsdk.h"
#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>

#include <sys/resource.h>
#include <unistd.h>

using namespace nyxsdk_cm_infra;

namespace
{

/// The processor time to read a file and to write what it holds as OBJ and as a native file.
double Convert(const KCostlyFile& file, int count)
{
    const KTemporaryFolder folder;
    const KString in((folder / "in." + file.extension).c_str());
    // The stream is a temporary, so the file is complete and closed when this statement ends.
    std::ofstream(in.Buffer()) << file.make(count);
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    // Starts after the file is made and the manager created, so neither counts. It is processor
    // time, in which waiting for other processes has no part.
    const std::clock_t begin = std::clock();

    KNyxScene* scene = KNyxScene::Create(manager, "");
    KNyxImporter* importer = KNyxImporter::Create(manager, "");
    importer->SetFileFormat(registry.FindReaderIDByExtension(file.extension));
    // The result is dropped on purpose: refusing a file must be quick too, and the scene is
    // exported in either case.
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
    // Time in step with the size gives a factor of 8, the square of it 64. The limit of 3 * 8 = 24
    // lies between them.
    constexpr int kMore = 8, kPatience = 3; // eight times as many would take 64 times as long
    constexpr int kMostTries = 3;           // a busy machine may hold one up
    for (const KCostlyFile& file : GetCostlyFiles()) {
        bool isInStep = false;
        // One good try is enough, so a single slow moment does not fail the test.
        for (int i = 0; i < kMostTries && !isInStep; ++i)
            isInStep = Convert(file, kMore * file.count) < kPatience * kMore * Convert(file, file.count);
        EXPECT_TRUE(isInStep) << file.name;
    }
}

#ifndef __SANITIZE_ADDRESS__ // which needs more addresses than the limit leaves

namespace
{

/// Ends the process with 0 when the import fails for want of memory.
[[noreturn]] void ImportWithLittleMemory(const std::string& path)
{
    // Room for 16 MiB beyond what the process has mapped when the limit is set.
    constexpr rlim_t kLeft = 16 << 20;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxImporter* importer = KNyxImporter::Create(manager, "");
    importer->SetFileFormat(
        manager->GetIOPluginRegistry()->FindReaderIDByExtension(path.substr(path.rfind('.') + 1).c_str()));
    // The first number in statm is the size of the whole address space in pages, the same measure
    // that RLIMIT_AS limits.
    rlim_t usedPages = 0;
    std::ifstream("/proc/self/statm") >> usedPages;
    rlimit limit;
    getrlimit(RLIMIT_AS, &limit);
    // Only the soft limit changes. It is set after the manager and the importer exist, so what
    // they already hold does not use up the room.
    limit.rlim_cur = usedPages * rlim_t(sysconf(_SC_PAGESIZE)) + kLeft;
    setrlimit(RLIMIT_AS, &limit);
    const bool isRead =
        importer->Initialize(path.c_str()) && importer->Import(KNyxScene::Create(manager, ""));
    // Leaves without destructors or exit handlers, which might need memory themselves. The KString
    // makes this a comparison of text, not of pointers.
    _exit(!isRead && KString(importer->GetLastErrorString()) == "Out of memory" ? 0 : 1);
}

} // namespace

// EXPECT_EXIT runs the import in a child process, so the limit does not hold for the test itself.
TEST(CostlyFilesDeathTest, EndAnImportWhenTheyHoldMoreThanThereIsRoomFor)
{
    constexpr int kCount = 1'000'000;
    const KTemporaryFolder folder;
    std::ofstream drawing(folder / "block.dxf");
    drawing << "0\nSECTION\n2\nBLOCKS\n0\nBLOCK\n2\nlines\n";
    for (int i = 0; i < kCount; ++i)
        drawing << "0\nINSERT\n";
    drawing << "0\nENDBLK\n0\nENDSEC\n0\nEOF\n";
    // Everything has to be on disk before the child process reads the file.
    drawing.close();
    EXPECT_EXIT(ImportWithLittleMemory(folder / "block.dxf"), testing::ExitedWithCode(0), "");

    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    // Three doubles for each of a million points already take 24 MB, more than the room left for
    // the import.
    KNyxMesh::Create(scene, "packed")->InitControlPoints(kCount);
    KNyxExporter* exporter = KNyxExporter::Create(manager, "");
    EXPECT_TRUE(exporter->Initialize((folder / "packed.nyx").c_str()) && exporter->Export(scene));
    manager->Destroy();
    EXPECT_EXIT(ImportWithLittleMemory(folder / "packed.nyx"), testing::ExitedWithCode(0), "");
}

#endif
