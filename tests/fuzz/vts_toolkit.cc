// Loads any bytes as a VTS database, uses all of it and saves it. What was saved must load again.

#include "tests/nyxioplugins/vts/vtsftk/chunk_bytes.h"
#include "tests/nyxioplugins/vts/vtsftk/toolkit_host.h"
#include "tests/temporary_folder.h"

#include <fstream>

using namespace vts_bytes;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static std::FILE* const dumps = std::fopen("/dev/null", "w");
    const KTemporaryFolder folder;
    const string path = folder / "scene.vts";
    std::ofstream(path, std::ios::binary) << string(data, data + size);
    if (!KVtsToolkitHost(dumps).Run(path.c_str()))
        return 0;
    databasevts* db = nullptr;
    ClearErrorsvts();
    InitDatabasevts(&db);
    LoadDatabasevts(OpenFilevts(path.c_str(), "rb"), db);
    if (errorpendingvts)
        std::abort();
    ReleaseDatabasevts(&db);
    CloseAllFilesvts();
    return 0;
}
