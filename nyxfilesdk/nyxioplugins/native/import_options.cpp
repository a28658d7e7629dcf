#include "nyxfilesdk/nyxioplugins/native/import_options.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"

namespace nyxsdk_cm_infra
{
namespace
{

void SetOption(const char* name, bool value)
{
    KNyxIOSettings::IOSettingsRef().SetBoolProp(GetImportOptionPath(name), value);
}

void SetCount(const char* name, int count)
{
    KNyxIOSettings::IOSettingsRef().SetIntProp(GetImportOptionPath(name) + "_Count", count);
}

// Takes

void ReadTakeContent(KRecordReader& in, KNyxTakeInfo& take)
{
    in.Get("Comments", take.mDescription);
    for (auto [name, span] : {std::pair("LocalTime", &take.mLocalTimeSpan),
                              std::pair("ReferenceTime", &take.mReferenceTimeSpan)}) {
        KTime start, stop;
        in.Get(name, start, stop);
        span->Set(start, stop);
    }
}

/// The open block tells of a take, or names the file that does.
void ReadTake(KRecordReader& in, KNyxTakeInfo& take)
{
    KString fileName;
    if (in.Get("FileName", fileName)) {
        KNyx file;
        file.Nyx7Support(true);
        if (file.ProjectOpenDirectReadOnly(in.GetFile().GetFullFilePath(fileName))) {
            KRecordReader takeIn(file, in.GetLayout(), in.GetManager(), nullptr, in.GetError());
            ReadTakeContent(takeIn, take);
            return;
        }
        if (!in.GetFile().IsEmbedded())
            return;
    }
    ReadTakeContent(in, take);
    take.SetTakeThumbnail(ReadThumbnail(in));
}

/// The takes of the file, and which is the current one.
void ReadTakes(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    options.ClearTakeInfos();
    KString currentTake;
    bool isCurrentListed = false;
    if (auto section = in.OpenBlock("Takes")) {
        in.Get("Current", currentTake);
        while (auto record = in.Open("Take")) {
            KNyxTakeInfo take;
            take.mName = take.mImportName = in.Next<KString>();
            if (auto block = in.OpenBlock())
                ReadTake(in, take);
            isCurrentListed |= take.mName == currentTake;
            options.AddTakeInfo(take);
        }
    }
    // Files that keep their animation in stacks may list no takes.
    if (!isCurrentListed && options.GetTakeInfoCount() > 0)
        currentTake = options.GetTakeInfo(0)->mName;
    KNyxIOSettings::IOSettingsRef().SetStringProp(GetImportOptionPath("Current_Take_Name"), currentTake);
}

// Sections

/// False when the open section has none.
bool ReadSummary(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    auto summary = in.OpenBlock("Summary");
    if (!summary)
        return false;
    SetOption("Template", in.GetFile().FieldReadB("Template"));
    SetOption("Password_Enable", in.GetFile().FieldReadB("PasswordProtection"));
    if (auto counts = in.OpenBlock("ContentCount")) {
        for (const char* name : {"Model", "Device", "Character", "Actor", "Constraint", "Media"})
            SetCount(name, in.GetFile().FieldReadI(name));
    }
    ReadTakes(in, options);
    return true;
}

/// The last one counts. The main section never has one.
bool FindSummary(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    KNyx& file = in.GetFile();
    bool isFound = false;
    for (int section = file.ProjectGetExtensionSectionCount(); section > 0 && !isFound; --section) {
        if (file.ProjectOpenSection(section)) {
            isFound = ReadSummary(in, options);
            file.ProjectCloseSection();
        }
    }
    return isFound;
}

void ParseOpenSection(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    KNyx& file = in.GetFile();
    file.FieldReadResetPosition();
    // What the file before this one has left.
    SetOption("Template", false);
    for (const char* name : {"Character", "Actor", "Constraint", "Media"})
        SetCount(name, 0);
    SetOption("Password_Enable", file.IsPasswordProtected());
    for (const char* name : {"Model", "Device"})
        SetCount(name, file.FieldGetInstanceCount(name));
    for (KString name; in.Get("Model", name);) {
        if (std::string_view(KNyxObject::RemovePrefix(name)) == "~nyxexport~") {
            SetOption("Template", true);
            break;
        }
    }
    ReadTakes(in, options);
    file.FieldReadResetPosition();
}

} // namespace

KString GetImportOptionPath(const char* name) { return KString("Import|AdvOptGrp|FileFormat|Nyx|") + name; }

bool IsImportOptionOn(const char* name)
{
    return KNyxIOSettings::IOSettingsRef().GetBoolProp(GetImportOptionPath(name), true);
}

bool FillReadOptions(KRecordReader& in, KNyxStreamOptionsNyxReader& options, bool mayParse)
{
    KNyx& file = in.GetFile();
    const bool wasOpen = file.ProjectGetCurrentSection() >= 0;
    if (!wasOpen && FindSummary(in, options))
        return true;
    if (!mayParse)
        return false;
    if (!wasOpen && !file.ProjectOpenMainSection()) {
        in.GetError().SetLastErrorID(KNyxReaderErrors::eFileCorrupted);
        return false;
    }
    ParseOpenSection(in, options);
    if (!wasOpen)
        file.ProjectCloseSection();
    return true;
}

} // namespace nyxsdk_cm_infra
