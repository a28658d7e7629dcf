// Reads any bytes as a packaged library. The seed lies in package/.

#include "nyxfilesdk/assets/asset_reader.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "tests/temporary_folder.h"

#include <cstdint>
#include <fstream>

using namespace nyxsdk_cm_infra;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const KTemporaryFolder folder;
    std::ofstream(folder / "a.nyz").write(reinterpret_cast<const char*>(data), std::streamsize(size));
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    const bool isRead =
        KNyxAssetReader(*manager).ReadPackagedLibrary((folder / "a.nyz").c_str(), (folder / "a.nyx").c_str());
    manager->Destroy();

    // Nothing but the library and its media may appear, and nothing at all after a failure.
    for (const auto& entry : std::filesystem::directory_iterator(folder / "")) {
        const auto name = entry.path().filename();
        if (name != "a.nyz" && !(isRead && (name == "a.nyx" || name == "a.qmd")))
            std::abort();
    }
    return 0;
}
