/*
 * Builds the tree of import and export options from constant tables of rows. AddCommonOptions
 * makes the root group of one side with what the formats share; the other functions hang a group
 * of their own below it, so it has to run first. Both kinds end in AddOptions, which walks a table
 * from top to bottom, skips rows of the other side and adds a property for each row whose parent
 * exists. The settings object holds all the state; the tables are only read.
 */
#include "nyxfilesdk/io/options/io_options.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/io/options/io_settings.h"

#include <cstring>
#include <span>

namespace nyxsdk_cm_infra
{

// The null at the end stops the loop in AddNativeWriterOptions, so it has to stay last. The order
// gives each version its number in kExportFileVersion: NYX201000 is 0, the default of that option,
// and NYX60_QZ60 is 6. A new entry in front would change what the default selects.
const char* const kNyx6Versions[] = {"NYX201000",      "NYX200900",      "NYX200611",  "NYX200608",
                                     "NYX200602_QZ75", "NYX200508_QZ70", "NYX60_QZ60", nullptr};

namespace
{

/// Which side of the settings has an option.
enum KSide : uint8_t { in = 1, out = 2, both = in | out };

// One row of a table, from which AddOptions makes one property or group. An option whose label,
// default, state or place differs between import and export has two rows with the same name, one
// for each side.
struct KOption
{
    // Tested as a bit mask against the side being filled: a row with both (3) passes for in (1)
    // and for out (2), while a row with out gives 2 & 1 = 0 on import and is skipped.
    KSide sides;
    // The parent has to exist when the row's turn comes, so its own row stands further up in the
    // table and is there for the same side. Otherwise the row is dropped without a message.
    const char* parent; // a path below the group that the table belongs to; empty for the group itself
    const char* name;
    const char* type; // null for a group
    const char* label;
    // Text for numbers and switches too, as the property is told that it gets a string. Null means
    // that no default is passed, as for TotalUnitsScale.
    const char* value = nullptr;
    // From left to right the bits are shown, saved and enabled. So 0b011 is hidden but saved, as
    // for PlugInUIWidth, 0b001 is hidden and not saved, and 0b101 is shown but not saved, as for
    // ShowUIWarning.
    unsigned state = 0b111; // whether the option is shown, is saved and is enabled
    eNyxPropertyFlags flags = eFlagNone;
    // The position of an item, counted from 0, is the number that the value refers to, so new
    // items belong at the end. In "Scene|File|Custom" the default "0" is Scene.
    const char* items = nullptr; // of an enumeration: "First|Second"
    // The precisions of the key reducer have 1 here and so range from 0 to 1. A range with another
    // minimum can't be written in a row.
    double maximum = 0;          // with 0 as the minimum; 0 for no limits
};

constexpr const char* group = nullptr;
// Fills a column that is not needed when a later one is, since the rows are initialised by
// position.
constexpr const char* none = nullptr;
constexpr eNyxPropertyFlags plain = eFlagNone;

constexpr const char* languages = "ENU|DEU|FRA|JPN|KOR|CHS";
/// A host sets the address of the server that has its list.
constexpr const char* versionsUrl = "https://www.example.com/us/nyx/versions/nyxversion.xml";

// The value of ShowUIWarning, not its label. Import and export have a row each, since the text
// names the operation.
constexpr const char* hideOnImport =
    "Note: If [ Show UI ] option is unchecked, this UI will NOT be visible for future import operation. "
    "Hold down the SHIFT key during import to restore UI visibility.";
constexpr const char* hideOnExport =
    "Note: If [ Show UI ] option is unchecked, this UI will NOT be visible for future export operation. "
    "Hold down the SHIFT key during export to restore UI visibility.";

// The items of MasterUnitStr on import. Only the bar separates items; the line break belongs to
// the text of one. The default 0 selects the first, Unit.
constexpr const char* importedUnits =
    "Detected destination world unit = Unit\n1 centimeter = 1 unit"
    "|Detected destination world unit = Inches\n1 centimeter = 0.3937000 inches"
    "|Detected destination world unit = Feet\n1 centimeter = 0.0328080 feet"
    "|Detected destination world unit = Yard\n1 centimeter = 0.010936 yards"
    "|Detected destination world unit = Miles\n1 centimeter = 0.0000062 miles"
    "|Detected destination world unit = Millimeters\n1 centimeter = 10 millimeters"
    "|Detected destination world unit = Centimeters\n1 centimeter = 1 centimeter"
    "|Detected destination world unit = Meter\n1 centimeter = 0.01 meter"
    "|Detected destination world unit = Kilometer\n1 centimeter = 0.0000001 kilometer";
// Keeps the order of units of importedUnits, so that one number means the same unit on both sides.
constexpr const char* exportedUnits =
    "Detected source world unit = Unit\n1 unit = 1 centimeter"
    "|Detected source world unit = Inches\n1 inch = 2.54 centimeters"
    "|Detected source world unit = Feet\n1 feet = 30.48 centimeters"
    "|Detected source world unit = Yards\n1 yard = 91.44 centimeters"
    "|Detected source world unit = Miles\n1 mile = 160934.4 centimeters"
    "|Detected source world unit = Millimeters\n1 millimeter = 0.1 centimeters"
    "|Detected source world unit = Centimeters\n1 centimeter = 1 centimeter"
    "|Detected source world unit = Meters\n1 meter = 100 centimeters"
    "|Detected source world unit = Kilometers\n1 kilometer = 100000 centimeters";
// The default of kImportMasterFrameRateStr is 6, which counted from 0 is Film (24 fps): 0 is user
// defined, 1 to 4 are hours to milliseconds, and 5 is Games (15 fps).
constexpr const char* frameRates = "Detected destination frame rate = User defined frame rate"
                                   "|Detected destination frame rate = Hours"
                                   "|Detected destination frame rate = Minutes"
                                   "|Detected destination frame rate = Seconds"
                                   "|Detected destination frame rate = Milliseconds"
                                   "|Detected destination frame rate = Games (15 fps)"
                                   "|Detected destination frame rate = Film (24 fps)"
                                   "|Detected destination frame rate = PAL (25 fps)"
                                   "|Detected destination frame rate = NTSC (30 fps)"
                                   "|Detected destination frame rate = Show (48 fps)"
                                   "|Detected destination frame rate = PAL Field (50 fps)"
                                   "|Detected destination frame rate = NTSC Field (60 fps)";

// These paths start below the Import or Export root, with a bar between the levels. They have to
// match the names in the rows that make the groups, or the rows below them are dropped.
constexpr const char* plugIn = "PlugInGrp";
// MasterScale comes before UnitsScale on import and after it on export, which is why both have a
// row for each side.
constexpr const char* units = "AdvOptGrp|UnitsGrp";
constexpr const char* include = "IncludeGrp";
// The parent here is a switch and not a plain group: Animation is a Bool with eFlagUIBoolGroup,
// and the options that belong to it hang below it.
constexpr const char* animation = "IncludeGrp|Animation";
// Exists for export only, as BakeComplexAnimation has the side out. An import row with this parent
// would be dropped.
constexpr const char* bake = "IncludeGrp|Animation|BakeComplexAnimation";
constexpr const char* filter = "IncludeGrp|Animation|CurveFilter";
// Exists for import only. CurveFilterSamplingRate stands below this path on import but below
// reducer on export, so a lookup needs the path of the right side.
constexpr const char* sampling = "IncludeGrp|Animation|SamplingPanel";
constexpr const char* reducer = "IncludeGrp|Animation|CurveFilter|CurveFilterApplyCstKeyRed";
constexpr const char* deformation = "IncludeGrp|Animation|Deformation";
constexpr const char* ui = "AdvOptGrp|UI";
// The group has two rows because its state differs: on import it is hidden and not saved (0b001),
// on export it has the usual 0b111.
constexpr const char* axis = "AdvOptGrp|AxisConvGrp";

// Rows of one parent stand in the order of the properties, which files have too.
// clang-format off

constexpr KOption kCommonOptions[] = {
    // side  parent        name                         type          label                                value     state  flags             items
    {both,   "",           "PlugInGrp",                 group,        "Plugin Information",                none,     0b011},
    {both,   "",           "PresetsGrp",                group,        "Presets"},
    {both,   "PresetsGrp", "Presets",                   "Presets",    "Current Preset:"},
    {both,   "",           "StatisticsGrp",             group,        "Statistics",                        none,     0b111, eFlagUIExpanded},
    {both,   "StatisticsGrp", "Statistics",             "Statistics", "Statistics"},
    {both,   "",           "IncludeGrp",                group,        "Include",                           none,     0b111, eFlagUIExpanded},
    {both,   include,      "Geometry",                  group,        "Geometry",                          none,     0b111, eFlagUIPanel},
    {both,   include,      "Animation",                 "Bool",       "Animation",                         "true",   0b111, eFlagUIBoolGroup},
    {out,    animation,    "BakeComplexAnimation",      "Bool",       "Bake Animation",                    "false",  0b111, eFlagUIBoolGroup},
    {both,   "",           "AdvOptGrp",                 group,        "Advanced Options"},
    {both,   "",           "NYXExtentionsSDK",          group,        "NYX Extentions SDK",                none,     0b011, eFlagUIExpanded},
    {both,   "NYXExtentionsSDK", "NYXExtentionsSDKWarning", "Warning", "NYX Extentions SDK Warning",       "Add your custom properties here."},
    {both,   "AdvOptGrp",  "UnitsGrp",                  group,        "Units"},
    {in,     "AdvOptGrp",  "AxisConvGrp",               group,        "Axis Conversion",                   none,     0b001},
    {out,    "AdvOptGrp",  "AxisConvGrp",               group,        "Axis Conversion"},
    {both,   "AdvOptGrp",  "UI",                        group,        "UI"},
    {both,   animation,    "Deformation",               "Bool",       "Deformations",                      "true",   0b111, eFlagUIBoolGroup},

    {both,   plugIn,       "PlugInUIWidth",             "Integer",    "Plugin UI Width",                   "500",    0b011},
    {both,   plugIn,       "PlugInUIHeight",            "Integer",    "Plugin UI Height",                  "500",    0b011},
    {both,   plugIn,       "PlugInUIXpos",              "Integer",    "Plugin UI X Position",              "100",    0b011},
    {both,   plugIn,       "PlugInUIYpos",              "Integer",    "Plugin UI Y Position",              "100",    0b011},
    {in,     plugIn,       "PresetSelected",            "KString",    "Preset Selected",                   "",       0b011},
    {both,   plugIn,       "UILIndex",                  "Enum",       "UI language",                       "0",      0b011, plain,            languages},
    {both,   plugIn,       "PluginProductFamily",       "KString",    "Plugin product family",             "",       0b011},
    {out,    plugIn,       "PresetSelected",            "KString",    "Preset Selected",                   "",       0b011},
    {out,    plugIn,       "UseTmpFilePeripheral",      "Bool",       "Use Offload Peripheral",            "false",  0b001},

    {in,     units,        "ScaleConversion",           "Bool",       "Use Scale Conversion",              "true",   0b001},
    {both,   units,        "TotalUnitsScale",           "Units",      "Total Units Scale"},
    {in,     units,        "UnitsSelector",             "Enum",       "File units converted to:",          "0"},
    {in,     units,        "MasterScale",               "Number",     "Additional Scale Factor",           "1",      0b001},
    {in,     units,        "UnitsScale",                "Number",     "Units Conversion Factor",           "1",      0b001},
    {in,     units,        "MasterUnitStr",             "Enum",       "Master Unit",                       "0",      0b001, plain,            importedUnits},
    {out,    units,        "UnitsSelector",             "Enum",       "Scene units converted to:",         "0"},
    {out,    units,        "UnitsScale",                "Number",     "Unit Scale Factor",                 "1",      0b001},
    {out,    units,        "MasterScale",               "Number",     "Additional Scale Factor",           "1",      0b001},
    {out,    units,        "MasterUnitStr",             "Enum",       "Master Unit",                       "0",      0b001, plain,            exportedUnits},

    {out,    bake,         "BakeFrameStart",            "Integer",    "Start",                             "1"},
    {out,    bake,         "BakeFrameEnd",              "Integer",    "End",                               "200"},
    {out,    bake,         "BakeFrameStep",             "Integer",    "Step",                              "1"},
    {out,    bake,         "BakeFrameStartNoReset",     "Bool",       "Bake Frame Start No Reset",         "false",  0b001},
    {out,    bake,         "BakeFrameEndNoReset",       "Bool",       "Bake Frame End No Reset",           "false",  0b001},
    {out,    bake,         "BakeFrameStepNoReset",      "Bool",       "Bake Frame Step No Reset",          "false",  0b001},

    {in,     animation,    "Take",                      "Enum",       "Animation Take:",                   "-1"},
    {in,     animation,    "TimeLine",                  "Bool",       "Fill Timeline",                     "false"},
    {in,     animation,    "BakeAnimationLayers",       "Bool",       "Bake Animation Layers",             "true"},
    {in,     animation,    "Markers",                   "Bool",       "Optical Markers",                   "false"},
    {both,   animation,    "CurveFilter",               "Bool",       "Curve Filters",                     "false",  0b111, eFlagUIBoolGroup},
    {in,     filter,       "kImportMasterFrameRateStr", "Enum",       "Master Frame Rate",                 "6",      0b001, plain,            frameRates},
    {in,     animation,    "SamplingPanel",             group,        "Resampling Frame Rate",             none,     0b001, eFlagUIPanel},
    {in,     sampling,     "SamplingRateSelector",      "Enum",       "Use frame rate from",               "0",      0b111, plain,            "Scene|File|Custom"},
    {in,     sampling,     "CurveFilterSamplingRate",   "Number",     "Convert Animation Curves At: (fps)", "30"},
    {in,     animation,    "KeepFrameRate",             "Bool",       "Keep Frame Rate",                   "false",  0b001},
    {out,    filter,       "CurveFilterApplyCstKeyRed", "Bool",       "Constant Key Reducer",              "false",  0b111, eFlagUIBoolGroup},
    {out,    reducer,      "CurveFilterSamplingRate",   "Number",     "Resampling Rate (fps)",             "30",     0b001},
    {out,    reducer,      "CurveFilterCstKeyRedTPrec", "Number",     "Translation Precision",             "0.00009", 0b111, plain,           none, 1},
    {out,    reducer,      "CurveFilterCstKeyRedRPrec", "Number",     "Rotation Precision",                "0.009",  0b111, plain,            none, 1},
    {out,    reducer,      "CurveFilterCstKeyRedSPrec", "Number",     "Scaling Precision",                 "0.004",  0b111, plain,            none, 1},
    {out,    reducer,      "CurveFilterCstKeyRedOPrec", "Number",     "Other Precision",                   "0.009",  0b111, plain,            none, 1},
    {out,    reducer,      "AutoTangentsOnly",          "Bool",       "Auto tangents only",                "true"},
    {out,    animation,    "UseSceneName",              "Bool",       "Use scene name",                    "false"},

    {in,     include,      "MergeMode",                 "Enum",       "File content",                      "0",      0b111, plain,
             "Add and Update scene elements|Update scene elements|Add to scene"},
    {out,    include,      "BindPose",                  "Bool",       "Bind Pose",                         "true",   0b011},
    {both,   include,      "Camera",                    "Bool",       "Cameras",                           "true"},
    {both,   include,      "Light",                     "Bool",       "Lights",                            "true"},
    {out,    include,      "PivotToNulls",              "Bool",       "Pivot To Null",                     "false",  0b011},
    {out,    include,      "EmbedTexture",              "Bool",       "Embed Media",                       "false",  0b111, eFlagUIBoolGroup},
    {out,    "IncludeGrp|EmbedTexture", "Convert_2Tiff", "Bool",      "Convert images to portable format (TIFF)", "false"},

    {both,   ui,           "ShowWarningsManager",       "Bool",       "Show Warning Manager",              "true"},
    {both,   ui,           "GenerateLogData",           "Bool",       "Generate Log Data",                 "true"},
    {both,   ui,           "kPluginVersionsURL",        "KString",    "Plugin Versions URL",               versionsUrl, 0b011},
    {both,   ui,           "ShowUIMode",                "Bool",       "Show UI",                           "true"},
    {in,     ui,           "ShowUIWarning",             "Warning",    "Show UI Warning",                   hideOnImport, 0b101},
    {out,    ui,           "ShowUIWarning",             "Warning",    "Show UI Warning",                   hideOnExport, 0b101},

    {both,   deformation,  "Skins",                     "Bool",       "Skins",                             "true"},
    {in,     deformation,  "UseMatrixFromPose",         "Bool",       "Use Matrix From Pose",              "false",  0b001},
    {in,     axis,         "AxisConversion",            "Bool",       "Axis Conversion",                   "true"},
    {in,     axis,         "AutoAxis",                  "Bool",       "Auto Axis Conversion",              "true",   0b001},
    {both,   "AdvOptGrp",  "FileFormat",                group,        "File Format",                       none,     0b001},
};

// Only AsciiNyx and kExportFileVersion are shown, both for export; the other rows are 0b001, so
// they are neither shown nor saved. kExportFileVersion has no items here because
// AddNativeWriterOptions adds them from kNyx6Versions.
constexpr KOption kNativeOptions[] = {
    {in,   "", "Current_Take_Name",           "KString", "Current Take Name",        "",      0b001},
    {out,  "", "AsciiNyx",                    "Enum",    "Type:",                    "0",     0b111, plain, "Binary|ASCII"},
    {out,  "", "kExportFileVersion",          "Enum",    "NYX Version:",             "0"},
    {both, "", "Model",                       "Bool",    "Model",                    "true",  0b001},
    {both, "", "Texture",                     "Bool",    "Texture",                  "true",  0b001},
    {both, "", "Material",                    "Bool",    "Material",                 "true",  0b001},
    {in,   "", "Link",                        "Bool",    "Link",                     "true",  0b001},
    {both, "", "Shape",                       "Bool",    "Shape",                    "true",  0b001},
    {both, "", "Gobo",                        "Bool",    "Gobo",                     "true",  0b001},
    {both, "", "Animation",                   "Bool",    "Animation",                "true",  0b001},
    {both, "", "Character",                   "Bool",    "Character",                "true",  0b001},
    {in,   "", "Global_Settings",             "Bool",    "Global Settings",          "true",  0b001},
    {out,  "", "Global_Settings",             "Bool",    "Global settings",          "true",  0b001},
    {both, "", "Pivot",                       "Bool",    "Pivot",                    "true",  0b001},
    {in,   "", "Merge_Layer_and_Timewarp",    "Bool",    "Merge Layer and Timewarp", "false", 0b001},
    {both, "", "Template",                    "Bool",    "Template",                 "false", 0b001},
    {both, "", "Constraint",                  "Bool",    "Constraint",               "true",  0b001},
    {out,  "", "EMBEDDED",                    "Bool",    "Embedded",                 "false", 0b001},
    {out,  "", "Embed_Asset_Lib",             "Bool",    "Embed Asset Lib",          "false", 0b001},
    {out,  "", "Embed_Asset_Extern",          "Bool",    "Embed Asset Ext",          "false", 0b001},
    {both, "", "Password_Enable",             "Bool",    "Password Enable",          "false", 0b001},
    {both, "", "Password",                    "KString", "Password",                 "",      0b001},
    {out,  "", "COLLAPSE EXTERNALS",          "Bool",    "Collapse Externals",       "true",  0b001},
    {out,  "", "Compress_Arrays",             "Bool",    "Compress Arrays",          "true",  0b001},
    {out,  "", "Compress_Level",              "Integer", "Compress Level",           "1",     0b001},
    {out,  "", "Compress_Minsize",            "Integer", "Compress MinSize",         "1024",  0b001},
    {out,  "", "Embedded_Skipped_Properties", "KString", "Skipped Properties",       "",      0b001},
    {in,   "", "Model_Count",                 "Integer", "Model Count",              "0",     0b001},
    {in,   "", "Device_Count",                "Integer", "Device Count",             "0",     0b001},
    {in,   "", "Character_Count",             "Integer", "Character Count",          "0",     0b001},
    {in,   "", "Actor_Count",                 "Integer", "Actor Count",              "0",     0b001},
    {in,   "", "Constraint_Count",            "Integer", "Constraint Count",         "0",     0b001},
    {in,   "", "Media_Count",                 "Integer", "Media Count",              "0",     0b001},
};

// All three rows are for export, so filling the import side from this table would add nothing.
constexpr KOption kColladaOptions[] = {
    {out, "", "Triangulate",  "Bool",   "Triangulate",   "true"},
    {out, "", "SingleMatrix", "Bool",   "Single Matrix", "true"},
    {out, "", "FrameRate",    "Number", "Frame Rate",    "30"},
};

// AmbientLight has two rows since its place differs: it is second on export, after ReferenceNode,
// and eighth on import, after Camera. Merging them would change the order on one side.
constexpr KOption kVtsOptions[] = {
    {both, "", "ReferenceNode", "Bool", "Reference node",        "true"},
    {out,  "", "AmbientLight",  "Bool", "Ambiant light",         "true"},
    {both, "", "Texture",       "Bool", "Texture",               "true"},
    {both, "", "Material",      "Bool", "Material",              "true"},
    {both, "", "Animation",     "Bool", "Animation",             "true"},
    {both, "", "Mesh",          "Bool", "Mesh",                  "true"},
    {both, "", "Light",         "Bool", "Light",                 "true"},
    {both, "", "Camera",        "Bool", "Camera",                "true"},
    {in,   "", "AmbientLight",  "Bool", "Ambien light",          "true"},
    {both, "", "Rescaling",     "Bool", "Rescaling light",       "true"},
    {both, "", "Filter",        "Bool", "Filter",                "true"},
    {both, "", "Smoothgroup",   "Bool", "Smoothgroup",           "true"},
    {out,  "", "TexuvbyPoly",   "Bool", "Texture UV by Polygon", "true"},
};

constexpr KOption kObjOptions[] = {
    {in,  "", "ReferenceNode", "Bool", "Reference Node", "true"},
    {out, "", "Triangulate",   "Bool", "Triangulate",    "true"},
    {out, "", "Deformation",   "Bool", "Deformation",    "true"},
};

// ObjectDerivation starts with 0, By layer; 1 is By entity and 2 is By block. The rows have the
// usual state 0b111, yet the group they go into is added as hidden.
constexpr KOption kDxfOptions[] = {
    {in,  "", "WeldVertices",     "Bool", "Weld Vertices",     "true"},
    {in,  "", "ObjectDerivation", "Enum", "Object Derivation", "0", 0b111, plain, "By layer|By entity|By block"},
    {in,  "", "ReferenceNode",    "Bool", "Reference Node",    "true"},
    {out, "", "Deformation",      "Bool", "Deformed Models",   "true"},
    {out, "", "Triangulate",      "Bool", "Triangulate",       "true"},
};

// Two rows are completed by AddMotionOptions after the table is through: SOPT_MOTION_START has no
// value, as a row can hold only text and not a KTime, and the frame rate 0 is replaced on export.
constexpr KOption kMotionOptions[] = {
    {both, "", "SOPT_MOTION_START",                                "Time",    "Frame Start"},
    {both, "", "SOPT_MOTION_FRAME_COUNT",                          "Integer", "Frame Count",                    "0"},
    {out,  "", "SOPT_MOTION_FROM_GLOBAL_POSITION",                 "Bool",    "From Global Position",           "true"},
    {both, "", "SOPT_MOTION_FRAME_RATE",                           "Number",  "Frame Rate",                     "0"},
    {in,   "", "SOPT_MOTION_ACTOR_PREFIX",                         "Bool",    "Actor Prefix",                   "true"},
    {in,   "", "SOPT_MOTION_RENAME_DUPLICATE_NAMES",               "Bool",    "Rename Duplicate Names",         "true"},
    {in,   "", "SOPT_MOTION_EXACT_ZERO_AS_OCCLUDED",               "Bool",    "Exact Zero As Occluded",         "true"},
    {in,   "", "SOPT_MOTION_SET_OCCLUDED_TO_LAST_VALID_POSITION",  "Bool",    "Set Occluded To Last Valid Pos", "true"},
    {in,   "", "SOPT_MOTION_AS_OPTICAL_SEGMENTS",                  "Bool",    "As Optical Segments",            "true"},
    {out,  "", "SOPT_MOTION_GAPS_AS_VALID_DATA",                   "Bool",    "Gaps As Valid Data",             "false"},
    {out,  "", "SOPT_MOTION_C3D_REAL_FORMAT",                      "Bool",    "C3d Real Format",                "false"},
    {both, "", "SOPT_MOTION_ASF_SCENE_OWNED",                      "Bool",    "ASF Scene Owned",                "true"},
};
// clang-format on

void AddOptions(KNyxIOSettings& settings, const KNyxProperty& root, KSide side,
                std::span<const KOption> options)
{
    // The last parent looked up, kept for the rows that follow. The path starts as null, which no
    // row has, so the first row that passes the side test sets both.
    KNyxProperty parent;
    const char* parentPath = nullptr;
    for (const KOption& option : options) {
        if (!(option.sides & side))
            continue;
        // Compares pointers, not texts. Equal pointers mean an equal path, so the parent can be
        // used again. Literals with the same text may have different addresses; then the lookup
        // just runs once more and finds the same property.
        if (option.parent != parentPath)
            parent = *option.parent ? settings.GetProperty(root, option.parent) : root;
        parentPath = option.parent;
        // A missing parent is no error. The failed lookup is remembered as well, so the next rows
        // with the same parent pointer are skipped without another search.
        if (!parent.IsValid())
            continue;

        bool isShown = option.state & 0b100, isSaved = option.state & 0b010, isEnabled = option.state & 0b001;
        // The default is passed by an untyped pointer, and eKString says that a KString is there,
        // so the characters are put into one first. It has to live until the property is added.
        KString value = option.value;
        // Tests the row and not the copy, because a row without a default has to pass null.
        const void* given = option.value ? &value : nullptr;
        const double zero = 0;
        const bool isLimited = option.maximum != 0;
        // Limits are passed as pointers, with null for none. A maximum of 1 gives the addresses of
        // 0 and 1.
        const double* minimum = isLimited ? &zero : nullptr;
        const double* maximum = isLimited ? &option.maximum : nullptr;
        KNyxProperty property;
        if (option.type)
            property =
                settings.AddPropertyMinMax(parent, option.name, FindNyxDataType(option.type), option.label,
                                           given, minimum, maximum, eKString, isShown, isSaved, isEnabled);
        else
            property = settings.AddPropertyGroup(parent, option.name, DTString, option.label, isShown,
                                                 isSaved, isEnabled);
        property.ModifyFlag(option.flags, true);
        // Adds the items in their order, which fixes their numbers: "Binary|ASCII" makes Binary 0
        // and ASCII 1. The default was passed above, before the items were there.
        KTokenWalker items(KString::ViewOf(option.items), "|");
        for (std::string_view item; items.Next(item);)
            property.AddEnumValue(KString(item));
    }
}

/// The options of a format have a group of their own. Without the parent's group nothing is added.
KNyxProperty AddFormat(KNyxIOSettings& settings, KSide side, const char* parentPath, const char* name,
                       const char* label, std::span<const KOption> options, bool isShown = true)
{
    // The parent groups AdvOptGrp and FileFormat come from AddCommonOptions for the same side.
    // Until that has run, the settings stay unchanged and the caller gets an invalid property.
    KNyxProperty parent = settings.GetProperty(parentPath);
    if (!parent.IsValid())
        return KNyxProperty();
    // With isShown false only the group itself is hidden; the options below it keep the state from
    // their rows.
    KNyxProperty root = settings.AddPropertyGroup(parent, name, DTString, label, isShown);
    AddOptions(settings, root, side, options);
    return root;
}

constexpr const char* kImport = "Import|AdvOptGrp";
constexpr const char* kExport = "Export|AdvOptGrp";
// For formats that go into the FileFormat group, which is hidden itself (0b001). The path is part
// of how an option is looked up, so moving a format to another parent breaks lookups by the old
// path.
constexpr const char* kImportFormat = "Import|AdvOptGrp|FileFormat";
constexpr const char* kExportFormat = "Export|AdvOptGrp|FileFormat";

} // namespace

// The root's name is the first part of the paths that the format functions look up, so it has to
// stay Import or Export, exactly as written.
void AddCommonOptions(KNyxIOSettings& settings, bool isImport)
{
    const char* name = isImport ? "Import" : "Export";
    KNyxProperty root = settings.AddPropertyGroup(name, DTString, name);
    root.ModifyFlag(eFlagBit11, true);
    AddOptions(settings, root, isImport ? in : out, kCommonOptions);
    if (isImport) {
        // The unit names come from KNyxSystemUnit and not from the table, so the selector is
        // filled here, once AddOptions has made it.
        KNyxProperty selector = settings.GetProperty("Import|AdvOptGrp|UnitsGrp|UnitsSelector");
        // Adds nine items in the order of sPredefinedUnits, so the number of an item is its index
        // in that array, and the default 0 is the first unit. The array needs at least nine
        // entries.
        for (int i = 0; i < 9; ++i)
            selector.AddEnumValue(KNyxSystemUnit::sPredefinedUnits[i].GetScaleFactorAsString_Plurial());
    }
}

void AddMotionOptions(KNyxIOSettings& settings, bool isImport)
{
    KNyxProperty root = AddFormat(settings, isImport ? in : out, isImport ? kImportFormat : kExportFormat,
                                  "Motion_Base", "Motion_Base", kMotionOptions);
    root.Find("SOPT_MOTION_START").Set(KTime());
    // Export starts with the rate of the global time mode at the moment of this call; a later
    // change of the mode does not reach the option. Import keeps the 0 of the table.
    if (!isImport)
        root.Find("SOPT_MOTION_FRAME_RATE").Set(KTime::GetFrameRate(KTime::GetGlobalTimeMode()));
}

void AddNativeReaderOptions(KNyxIOSettings& settings)
{
    // Leaves an existing group as it is, so values that were set in it survive a second call. The
    // path has to be the one that AddFormat creates: kImportFormat, then the name.
    if (!settings.GetProperty("Import|AdvOptGrp|FileFormat|Nyx").IsValid())
        AddFormat(settings, in, kImportFormat, "Nyx", "Nyx", kNativeOptions);
}

void AddNativeWriterOptions(KNyxIOSettings& settings)
{
    // On export the group stands directly below AdvOptGrp, so this path differs from the reader's.
    // The early return also keeps the versions from being added a second time.
    if (settings.GetProperty("Export|AdvOptGrp|Nyx").IsValid())
        return;
    KNyxProperty versions = AddFormat(settings, out, kExport, "Nyx", "NYX File Format", kNativeOptions)
                                .Find("kExportFileVersion");
    // Runs up to the null and not to a count, so a version added to the array needs no change
    // here.
    for (const char* const* version = kNyx6Versions; *version; ++version)
        versions.AddEnumValue(*version);
}

// Has no test for an existing group, unlike the native writer, so each call goes through the table
// again.
void AddColladaWriterOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, out, kExport, "Collada", "Collada", kColladaOptions);
}

void AddVtsReaderOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, in, kImportFormat, "Pelmo_vts", "Pelmo Studio", kVtsOptions);
}

// The group has the same name as the reader's but stands below the Export root, so the two keep
// separate values.
void AddVtsWriterOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, out, kExportFormat, "Pelmo_vts", "Pelmo Studio", kVtsOptions);
}

void AddObjReaderOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, in, kImportFormat, "Obj", "Obj", kObjOptions);
}

// A full path to one of these options is, for example,
// Export|AdvOptGrp|FileFormat|Obj|Triangulate.
void AddObjWriterOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, out, kExportFormat, "Obj", "Obj", kObjOptions);
}

// The group stands directly below AdvOptGrp, which is shown, so it takes the false at the end to
// hide it.
void AddDxfReaderOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, in, kImport, "Dxf", "Dxf", kDxfOptions, false);
}

// Hidden like the reader's group. Only Deformation and Triangulate pass for export, and both start
// as true.
void AddDxfWriterOptions(KNyxIOSettings& settings)
{
    AddFormat(settings, out, kExport, "Dxf", "Dxf", kDxfOptions, false);
}

} // namespace nyxsdk_cm_infra
