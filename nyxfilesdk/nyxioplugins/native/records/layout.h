#pragma once

#include <cstdint>

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxNodeAttribute;

/// How the records of a generation of files are laid out. It belongs to a block, not to the file: scenes of
/// version 5 also lie inside newer files.
enum ELayout : unsigned {
    eEarly5 = 1, // models at the top level
    eLater5 = 2, // with "Definitions" and "Objects"
    eVersion6 = 4,
    eVersion7 = 8,
};

// For the rows of tables, which may hold for several.
constexpr unsigned kVersion5 = eEarly5 | eLater5;
constexpr unsigned kBefore7 = kVersion5 | eVersion6;
constexpr unsigned kSince6 = eVersion6 | eVersion7;
constexpr unsigned kAllLayouts = kBefore7 | eVersion7;

/// Before version 7 the record of a node also holds those of its attribute, and one block has the properties
/// of both.
struct KInsideAttribute
{
    KNyxNode* node = nullptr;
    KNyxNodeAttribute* attribute = nullptr;
};

/// What the programs that a file of version 6 is meant for can't read, or expect.
struct KExportTarget
{
    const char* identifier = "";
    uint32_t leftOutTypes = 0; // a bit for each ENyxType whose properties are not written
    bool leavesOutCompounds = false;
    bool hasTexturesInLayers = false;
    bool hasOldSmoothing = false; // flags of edges
    bool hasTemplates = false;    // and the blocks of properties that version 7 has
};

} // namespace nyxsdk_cm_infra
