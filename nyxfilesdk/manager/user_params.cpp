/*
 * Keeps the options of import and export as numbered entries whose values are texts, and reads
 * booleans, numbers and modes out of these texts on demand. The built-in options come from one
 * table, and their place in it is their number; a host's own entries follow behind and are found
 * by the number that they carry. The typed getters and setters go through the text of an entry, so
 * loading and saving only move texts between the entries and a section of a config file. Detected
 * units and frame rates reach the options through the same setters. The constructor fills the list
 * first, because the lookup of built-in numbers relies on it.
 */
#include "nyxfilesdk/manager/user_params.h"

#include "nyxfilesdk/fileio/config_file.h"

#include <cmath>
#include <iterator>

namespace nyxsdk_cm_infra
{

namespace
{

// GetDetectedUnit gives the position of a row in kUnits, so the rows must keep their order.
struct KUnit
{
    const char* importText;
    // How many of this unit make one centimeter, 0.3937 for inches. An import stores it as the
    // master scale.
    double importScale;
    const char* exportText;
    // The other direction, centimeters in one unit, 2.54 for inches. An export multiplies the
    // scale of the detected unit by it.
    double exportFactor;
};

struct KParam
{
    const char* name;
    int kind;
    // The default, written as text whatever the kind is. Reset and ResetRange put it back.
    const char* value;
};
// The kind is handed to the entry, but no getter or setter here checks it: GetDoubleParam parses
// the text of any option.
enum : int { eBool, eNumber, eText };

// clang-format off
constexpr KUnit kUnits[] = {
    {"Detected destination world unit = Unit\n1 centimeter = 1 unit",                  1.0,
     "Detected source world unit = Unit\n1 unit = 1 centimeter",                       1},
    {"Detected destination world unit = Inches\n1 centimeter = 0.3937000 inches",      0.3937,
     "Detected source world unit = Inches\n1 inch = 2.54 centimeters",                 2.54},
    {"Detected destination world unit = Feet\n1 centimeter = 0.0328080 feet",          0.0328084,
     "Detected source world unit = Feet\n1 feet = 30.48 centimeters",                  30.48},
    {"Detected destination world unit = Yard\n1 centimeter = 0.010936 yards",          0.010936,
     "Detected source world unit = Yards\n1 yard = 91.44 centimeters",                 91.44},
    {"Detected destination world unit = Miles\n1 centimeter = 0.0000062 miles",        6.213e-6,
     "Detected source world unit = Miles\n1 mile = 160934.4 centimeters",              160934.4},
    {"Detected destination world unit = Millimeters\n1 centimeter = 10 millimeters",   10.0,
     "Detected source world unit = Millimeters\n1 millimeter = 0.1 centimeters",       0.1},
    {"Detected destination world unit = Centimeters\n1 centimeter = 1 centimeter",     1.0,
     "Detected source world unit = Centimeters\n1 centimeter = 1 centimeter",          1},
    {"Detected destination world unit = Meter\n1 centimeter = 0.01 meter",             0.01,
     "Detected source world unit = Meters\n1 meter = 100 centimeters",                 100},
    {"Detected destination world unit = Kilometer\n1 centimeter = 0.0000001 kilometer", 1e-5,
     "Detected source world unit = Kilometers\n1 kilometer = 100000 centimeters",      100000},
};

// The position is the value of GetDetectedFrameRate: 6 gives "Film (24 fps)".
constexpr const char* kFrameRates[] = {
    "User defined frame rate", "Hours", "Minutes", "Seconds", "Milliseconds", "Games (15 fps)",
    "Film (24 fps)", "PAL (25 fps)", "NTSC (30 fps)", "Show (48 fps)", "PAL Field (50 fps)",
    "NTSC Field (60 fps)",
};

// The conversions below cast between mode and position, so the names must stand in the order of
// the enumerators. The default of option 33 is taken from here too.
constexpr const char* kLoadModes[] = {"kExclusiveMerge", "kMerge", "kCreate"};
constexpr const char* kQuaternionModes[] = {"kQuaternion", "kEuler", "kResample"};

// The position of a row is the number of the option. Moving or inserting a row would shift the
// numbers in kStored, in the ranges of ResetExport and ResetImport, in the constants below and in
// callers. A row added at the end takes number 59 and from then on hides a host's entry with that
// number.
constexpr KParam kParams[] = {
    /*  0 */ {"kExportMasterUnitStr",      eText,   kUnits[0].exportText},
    /*  1 */ {"kImportMasterUnitStr",      eText,   kUnits[0].importText},
    /*  2 */ {"kImportMasterFrameRateStr", eText,   "Detected destination world frame rate = Film (24 fps)"},
    /*  3 */ {"kImportUseMatrixFromPose",  eBool,   "false"},
    /*  4 */ {"kShowWarnings",             eBool,   "true"},
    /*  5 */ {"kAsciiNyx",                 eBool,   "false"},
    /*  6 */ {"kExportMasterScale",        eNumber, "1.0"},
    /*  7 */ {"kExportSamplingRate",       eNumber, "30.0"},
    /*  8 */ {"kExportAnimation",          eBool,   "true"},
    /*  9 */ {"kExportEmbedTextures",      eBool,   "false"},
    /* 10 */ {"kExportConvert_2Tiff",      eBool,   "false"},
    /* 11 */ {"kExportCameras",            eBool,   "true"},
    /* 12 */ {"kExportLights",             eBool,   "true"},
    /* 13 */ {"kExportGeometries",         eBool,   "true"},
    /* 14 */ {"kExportSkins",              eBool,   "true"},
    /* 15 */ {"kExportShapes",             eBool,   "true"},
    /* 16 */ {"kExportBindPose",           eBool,   "true"},
    /* 17 */ {"kExportPivotToNull",        eBool,   "false"},
    /* 18 */ {"kExportFileVersion",        eText,   "NYX200611"},
    /* 19 */ {"kExportQuatMode",           eText,   "kResample"},
    /* 20 */ {"kExportUnit",               eNumber, "1.0"},
    /* 21 */ {"kExportApplyCstKeyRed",     eBool,   "true"},
    /* 22 */ {"kExportCstKeyRedOPrec",     eNumber, "0.009"},
    /* 23 */ {"kExportCstKeyRedTPrec",     eNumber, "0.00009"},
    /* 24 */ {"kExportCstKeyRedRPrec",     eNumber, "0.009"},
    /* 25 */ {"kExportCstKeyRedSPrec",     eNumber, "0.004"},
    /* 26 */ {"kExportApplyKeyReduce",     eBool,   "false"},
    /* 27 */ {"kExportKeyReducePrec",      eNumber, "1.0000"},
    /* 28 */ {"kExportApplyKeySync",       eBool,   "false"},
    /* 29 */ {"kExportApplyKeysOnFrm",     eBool,   "false"},
    /* 30 */ {"kExportApplyUnroll",        eBool,   "true"},
    /* 31 */ {"kExportUnrollPrec",         eNumber, "0.25"},
    /* 32 */ {"kExportUnrollPath",         eBool,   "true"},
    /* 33 */ {"kImportLoadMode",           eText,   kLoadModes[KNyxUserParams::kMerge]},
    /* 34 */ {"kImportMasterScale",        eNumber, "1.0"},
    /* 35 */ {"kImportSamplingRate",       eNumber, "30.0"},
    /* 36 */ {"kImportAnimation",          eBool,   "true"},
    /* 37 */ {"kImportCameras",            eBool,   "true"},
    /* 38 */ {"kImportLights",             eBool,   "true"},
    /* 39 */ {"kImportGeometries",         eBool,   "true"},
    /* 40 */ {"kImportSkins",              eBool,   "true"},
    /* 41 */ {"kImportShapes",             eBool,   "true"},
    /* 42 */ {"kImportMarkers",            eBool,   "false"},
    /* 43 */ {"kImportNullsToPivot",       eBool,   "false"},
    /* 44 */ {"kImportQuatMode",           eText,   "kResample"},
    /* 45 */ {"kImportResamplingRate",     eText,   "Zarn"},
    /* 46 */ {"kImportUnit",               eNumber, "1.0"},
    /* 47 */ {"kImportApplyCstKeyRed",     eBool,   "true"},
    /* 48 */ {"kImportCstKeyRedOPrec",     eNumber, "0.009"},
    /* 49 */ {"kImportCstKeyRedTPrec",     eNumber, "0.00009"},
    /* 50 */ {"kImportCstKeyRedRPrec",     eNumber, "0.009"},
    /* 51 */ {"kImportCstKeyRedSPrec",     eNumber, "0.004"},
    /* 52 */ {"kImportApplyKeyReduce",     eBool,   "false"},
    /* 53 */ {"kImportKeyReducePrec",      eNumber, "1.0000"},
    /* 54 */ {"kImportApplyKeySync",       eBool,   "false"},
    /* 55 */ {"kImportApplyKeysOnFrm",     eBool,   "true"},
    /* 56 */ {"kImportApplyUnroll",        eBool,   "true"},
    /* 57 */ {"kImportUnrollPrec",         eNumber, "0.25"},
    /* 58 */ {"kImportUnrollPath",         eBool,   "true"},
};

/// What files hold, in their order.
constexpr unsigned kStored[] = {
    4, 5, 18, 6, 0, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 19,
    33, 34, 1, 2, 35, 36, 37, 38, 39, 40, 41, 42, 47, 48, 49, 50, 51, 52, 53, 54, 55, 56, 57, 58, 44, 45,
};
// clang-format on

// Parameters that the code itself uses.
constexpr unsigned kExportUnitText = 0;
constexpr unsigned kImportUnitText = 1;
constexpr unsigned kFrameRateText = 2;
// The master scales are options 34 and 6. The options kImportUnit (46) and kExportUnit (20) are
// separate and do not follow them.
constexpr unsigned GetScaleNumber(bool import) { return import ? 34 : 6; }
// An import reads number 35, kImportSamplingRate. Option 45, kImportResamplingRate, is a text and
// plays no part here.
constexpr unsigned GetRateNumber(bool import) { return import ? 35 : 7; }

/// The two lines about a unit. A value in a file ends with its line.
bool HasTwoLines(unsigned number) { return number == kExportUnitText || number == kImportUnitText; }

template <size_t Count>
KString GetModeName(const char* const (&names)[Count], int mode)
{
    // A mode outside the names, such as -1 or 3 among three, gives an empty text instead of a read
    // past the array.
    return mode >= 0 && mode < int(Count) ? names[mode] : "";
}

template <size_t Count>
int FindMode(const char* const (&names)[Count], const KString& name, int otherwise)
{
    // The first match counts; a name that is not in the list, an empty one included, gives the
    // caller's fallback.
    const auto found = std::find(std::begin(names), std::end(names), name);
    return found != std::end(names) ? int(found - names) : otherwise;
}

} // namespace

// Entry indexes the built-in numbers without looking at the size of the list, so the list must be
// full before any other call.
KNyxUserParams::KNyxUserParams() { KNyxUserParams::Reset(); }

void KNyxUserParams::Reset()
{
    // This also drops the entries that AddUserParams has added, unlike ResetExport and
    // ResetImport, which only set values.
    mEntries.clear();
    for (const auto& [name, kind, value] : kParams)
        mEntries.emplace_back(name, kind, value, GetNbParameters());
}

// Both ends are included. The last number must be below the size of kParams, since the defaults
// are read from there.
void KNyxUserParams::ResetRange(int first, int last)
{
    for (int number = first; number <= last; ++number)
        mEntries[size_t(number)].SetValue(kParams[number].value);
}

// Covers the options 4 and 5, which import and export share, so it changes them for a later import
// as well. The unit text, number 0, stays.
void KNyxUserParams::ResetExport() { ResetRange(4, 32); }

void KNyxUserParams::ResetImport()
{
    // The shared options come first, then those of the import. The load mode, number 33, lies
    // between the ranges and keeps its value, as do the texts 1 and 2 and option 3.
    ResetRange(4, 5);
    ResetRange(34, 58);
}

// Appends copies with the numbers that they already have. An entry numbered below 59 cannot be
// reached by number, because Entry then answers with the built-in one.
void KNyxUserParams::AddUserParams(const KArrayTemplate<KNyxUserParamEntry*>& entries)
{
    for (const KNyxUserParamEntry* entry : entries)
        mEntries.push_back(*entry);
}

const KNyxUserParamEntry* KNyxUserParams::Entry(unsigned int number) const
{
    // Built-in options stand at the front in table order, so the number is the index. Anything
    // that reorders the list or removes from its front would break this.
    if (number < std::size(kParams))
        return &mEntries[number];
    // Added entries may have any number, hence the search. Of two with the same number the first
    // is found.
    for (const KNyxUserParamEntry& entry : mEntries) {
        if (unsigned(entry.GetNumber()) == number)
            return &entry;
    }
    return nullptr;
}

KNyxUserParamEntry* KNyxUserParams::Entry(unsigned int number)
{
    // The const view selects the other overload; without it this function would call itself
    // forever. Casting const away is allowed because this object is not const here.
    return const_cast<KNyxUserParamEntry*>(std::as_const(*this).Entry(number));
}

void KNyxUserParams::Load(KConfigFile& file, const char* section)
{
    // Options 3, 17, 20, 43 and 46 are not in kStored, so neither Load nor Save touches them.
    for (unsigned number : kStored) {
        const char* value = file.Get(section, kParams[number].name, nullptr);
        // An option that the file lacks keeps its present value, not its default. Call Reset first
        // where defaults are wanted.
        if (!value)
            continue;
        KString text = value;
        // Turns each backslash followed by n back into a line break, repeating until none is
        // found. Other options are left alone, even when they contain these two characters.
        while (HasTwoLines(number) && text.FindAndReplace("\\n", "\n")) {
        }
        SetStringParam(number, std::move(text));
    }
}

void KNyxUserParams::Save(KConfigFile& file, const char* section) const
{
    for (unsigned number : kStored) {
        KString text = GetStringParam(number);
        // The reverse of Load. The loop ends because the replacement contains no line break
        // itself.
        while (HasTwoLines(number) && text.FindAndReplace("\n", "\\n")) {
        }
        file.Set(section, kParams[number].name, text, nullptr);
    }
}

bool KNyxUserParams::GetBoolParam(unsigned int number) const { return GetBool(GetStringParam(number)); }
double KNyxUserParams::GetDoubleParam(unsigned int number) const { return GetDouble(GetStringParam(number)); }

KString KNyxUserParams::GetStringParam(unsigned int number) const
{
    const KNyxUserParamEntry* entry = Entry(number);
    // An unknown number gives an empty text, which GetBoolParam reads as false.
    return entry ? entry->GetValue() : KString();
}

void KNyxUserParams::SetBoolParam(unsigned int number, bool value)
{
    KString text;
    GetString(value, text);
    SetStringParam(number, std::move(text));
}

void KNyxUserParams::SetDoubleParam(unsigned int number, double value)
{
    KString text;
    GetString(value, text);
    SetStringParam(number, std::move(text));
}

void KNyxUserParams::SetStringParam(unsigned int number, KString value)
{
    // An unknown number is ignored without notice; setting never creates an entry.
    if (KNyxUserParamEntry* entry = Entry(number))
        entry->SetValue(std::move(value));
}

KString KNyxUserParams::GetMasterUnitStr(bool import)
{
    return GetStringParam(import ? kImportUnitText : kExportUnitText);
}

double KNyxUserParams::GetMasterScale(bool import) const { return GetDoubleParam(GetScaleNumber(import)); }

void KNyxUserParams::SetMasterScale(double scale, bool import)
{
    SetDoubleParam(GetScaleNumber(import), scale);
}

KString KNyxUserParams::GetMasterFrameRateStr() { return GetStringParam(kFrameRateText); }
double KNyxUserParams::GetResamplingRate(bool import) const { return GetDoubleParam(GetRateNumber(import)); }

void KNyxUserParams::SetResamplingRate(double rate, bool import)
{
    SetDoubleParam(GetRateNumber(import), rate);
}

void KNyxUserParams::ComputeMasterScale(bool import, bool textOnly)
{
    const int number = GetDetectedUnit(import);
    double scale = import ? 1.0 : GetDetectedUnitScale(number);
    // For a number outside the table the old text stays, and the scale is 1 for an import or the
    // plain detected unit scale for an export.
    if (number >= 0 && number < int(std::size(kUnits))) {
        const KUnit& unit = kUnits[number];
        SetStringParam(import ? kImportUnitText : kExportUnitText,
                       import ? unit.importText : unit.exportText);
        scale *= import ? unit.importScale : unit.exportFactor;
    }
    if (!textOnly)
        SetDoubleParam(GetScaleNumber(import), scale);
}

void KNyxUserParams::ComputeMasterFrameRate(bool import)
{
    const int rate = GetDetectedFrameRate(import);
    // Only an import has such a text, so an export changes no option. The sampling rate in option
    // 35 is not adjusted to the detected rate.
    if (import && rate >= 0 && rate < int(std::size(kFrameRates)))
        SetStringParam(kFrameRateText, KString("Detected destination frame rate = ") + kFrameRates[rate]);
}

KString KNyxUserParams::LoadModeToString(ELoadMode mode) { return GetModeName(kLoadModes, mode); }

KNyxUserParams::ELoadMode KNyxUserParams::StringToLoadMode(const KString& name)
{
    // An unknown name means kMerge. A mode without a name becomes an empty text and so comes back
    // as kMerge.
    return ELoadMode(FindMode(kLoadModes, name, kMerge));
}

KString KNyxUserParams::QuaternionModeModeToString(EQuaternionMode mode)
{
    return GetModeName(kQuaternionModes, mode);
}

KNyxUserParams::EQuaternionMode KNyxUserParams::StringToQuaternionMode(const KString& name)
{
    // Unknown names give kQuaternion, although the options 19 and 44 start as kResample.
    return EQuaternionMode(FindMode(kQuaternionModes, name, kQuaternion));
}

// Only this exact spelling is true; "1", "True" and an empty text are false.
bool KNyxUserParams::GetBool(const char* text) { return KString::ViewOf(text) == "true"; }

double KNyxUserParams::GetDouble(const char* text)
{
    double value = 0;
    ParseNumber(KString::ViewOf(text), value);
    return value;
}

void KNyxUserParams::GetString(bool value, KString& text) { text = value ? "true" : "false"; }

// Writes a number so that GetDouble reads it back to within about a thousandth.
void KNyxUserParams::GetString(double value, KString& text)
{
    // For miles, 6.213e-6 first becomes 0.000006, which is off by more than a thousandth. Its
    // logarithm rounds down to -6, so 5 + 6 = 11 decimals are written: 0.00000621300. Zero never
    // reaches the logarithm, because its difference of 0 is not greater than 0.
    text = value;
    // Six decimals are too few for the scale of a large unit: then six figures are written.
    if (std::abs(GetDouble(text) - value) > std::abs(value) / 1000)
        text = KNumberText::Fixed(value, 5 - int(std::floor(std::log10(std::abs(value)))));
}

} // namespace nyxsdk_cm_infra
