// Opens any bytes as a field file and reads all of it.

#include "tests/fileio/fields/field_file_walk.h"

#include "nyxfilesdk/fileio/fields/field_header.h"

#include <cstdint>
#include <vector>

using namespace nyxsdk_cm_infra;

// Takes the sections one after another, gives each the password before WalkBlock reads it, and
// closes it before the next is opened.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::vector<uint8_t> bytes(data, data + size);
    KNyx file;
    KNyxFileHeaderInfo info;
    std::string text;
    file.Nyx7Support(true);
    if (!file.ProjectOpen(bytes.data(), bytes.size(), nullptr, true, false, &info))
        return 0;
    // Section 0 comes before the extension sections, hence <=: with two of them the loop runs over
    // 0, 1 and 2.
    for (int section = 0; section <= file.ProjectGetExtensionSectionCount(); ++section) {
        if (file.ProjectOpenSection(section)) {
            file.CheckPassword("secret");
            WalkBlock(file, text);
        }
        file.ProjectCloseSection();
    }
    return 0;
}
