/*
 * Writes a DXF file of squares or of block references and times its import into a new scene. The
 * first template number sets the faces in the ENTITIES section, the second the blocks, which get
 * ten inserts each. The file is written once, before the timing.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

// The time to read a DXF file grows in line with it: each yardstick is a tenth of the file, so the ratios
// should be near 10.

using namespace nyxsdk_cm_infra;

namespace
{

/// A square in a grid that is a thousand wide.
void WriteFace(std::ostream& file, int number)
{
    file << "0\n3DFACE\n8\nfloor\n62\n" << number % 7 + 1 << '\n';
    // Walks around the square: x is one step further for corners 1 and 2, y for corners 2 and 3.
    // Number 1001 lies in column 1 and row 1, so its corners are (1, 1), (2, 1), (2, 2) and (1,
    // 2), times 0.37.
    for (int i = 0; i < 4; ++i)
        file << 10 + i << '\n'
             << (number % 1000 + (i == 1 || i == 2)) * 0.37 << '\n'
             << 20 + i << '\n'
             << (number / 1000 + i / 2) * 0.37 << '\n'
             << 30 + i << "\n1.5\n";
}

template <int faceCount, int blockCount>
void Import(benchmark::State& state)
{
    const KTemporaryFolder folder;
    std::ofstream file(folder / "a.dxf");
    file << "0\nSECTION\n2\nBLOCKS\n";
    for (int block = 0; block < blockCount; ++block) {
        file << "0\nBLOCK\n2\nb" << block << "_\n";
        for (int i = 0; i < 10; ++i)
            WriteFace(file, i);
        file << "0\nENDBLK\n";
    }
    file << "0\nENDSEC\n0\nSECTION\n2\nENTITIES\n";
    for (int i = 0; i < faceCount; ++i)
        WriteFace(file, i);
    // Inserts 0 to 9 place block b0_, 10 to 19 block b1_, and i is also the x position.
    for (int i = 0; i < 10 * blockCount; ++i)
        file << "0\nINSERT\n2\nb" << i / 10 << "_\n10\n" << i << '\n';
    // The stream stays open during the import, so the flush by endl is what puts the end of the
    // text into the file.
    file << "0\nENDSEC\n0\nEOF" << std::endl;

    KNyxSdkManager* manager = KNyxSdkManager::Create();
    // A new manager keeps scenes and importers from piling up over the runs. The import captures
    // the variable by reference and so gets the new one.
    auto forget = [&] {
        manager->Destroy();
        manager = KNyxSdkManager::Create();
    };
    Measure(state, forget, [&] {
        KNyxImporter* importer = KNyxImporter::Create(manager, "");
        importer->SetFileFormat(manager->GetIOPluginRegistry()->FindReaderIDByExtension("dxf"));
        Require(importer->Initialize((folder / "a.dxf").c_str()) &&
                importer->Import(KNyxScene::Create(manager, "")));
    });
    manager->Destroy();
}

} // namespace

NYX_BENCHMARK(DxfFaces, (Import<1000000, 0>), (Import<100000, 0>));
NYX_BENCHMARK(DxfInserts, (Import<0, 1000>), (Import<0, 100>));
