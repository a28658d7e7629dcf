/*
 * Tells what a native file holds without building its scene, and rewrites the summary that says
 * so. The extension sections are searched for a stored summary from the last one down; failing
 * that, a section is parsed and its objects are counted. Either way the results go into a
 * KSummary, the reader's options and the import settings, which the whole process shares. The
 * current take is also kept in a global, by which GetCurrentTake can tell a host's choice from
 * what a file has put into the settings. ReplaceSummary goes through the same search and therefore
 * changes those settings as well.
 */
#include "nyxfilesdk/nyxioplugins/native/import_options.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/take_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/objects/weak_pointer.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Hosts look there for what the last file holds.
void ShowInSettings(const KSummary& summary)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetBoolProp(GetImportOptionPath("Template"), summary.isTemplate);
    settings.SetBoolProp(GetImportOptionPath("Password_Enable"), summary.hasPassword);
    // The names come from kCounted by index, so its order has to agree with the fixed indices that
    // CountObjects and ParseEarlySections use.
    for (size_t i = 0; i < std::size(summary.counts); ++i)
        settings.SetIntProp(GetImportOptionPath(KSummary::kCounted[i]) + "_Count", summary.counts[i]);
}

// Takes

constexpr const char* kCurrentTake = "Current_Take_Name";
/// What the setting got from the last file that was asked. A host may set another one.
KString gCurrentTakeOfFile;

void ReadTakeContent(KRecordReader& in, KNyxTakeInfo& take)
{
    in.Get("Comments", take.mDescription);
    for (auto [name, span] : {std::pair("LocalTime", &take.mLocalTimeSpan),
                              std::pair("ReferenceTime", &take.mReferenceTimeSpan)}) {
        // Made anew for each span: when a record is missing, the span is still set, to two default
        // times.
        KTime start, stop;
        in.Get(name, start, stop);
        span->Set(start, stop);
    }
}

/// The open block tells of a take, or names the file that does.
void ReadTake(KRecordReader& in, KNyxTakeInfo& take, KTakeFiles& files)
{
    KString fileName;
    if (in.Get("FileName", fileName)) {
        KNyx file;
        file.Nyx7Support(true);
        if (files.Open(in, fileName, file)) {
            // The take's file is read with the layout of the file that names it, and without a
            // document. The thumbnail isn't looked for on this path.
            KRecordReader takeIn(file, in.GetLayout(), in.GetManager(), nullptr, in.GetError());
            ReadTakeContent(takeIn, take);
            return;
        }
        // An embedded file that can't be opened leaves the open block to tell of the take.
        // Otherwise the take keeps just the names that ReadTakes gave it.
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
    // Becomes true when the take that "Current" names turns up in the list. If the list has A and
    // B but the file names C, A becomes the current one. With an empty list the name stays as it
    // was read.
    bool isCurrentListed = false;
    KTakeFiles files;
    if (auto section = in.OpenBlock("Takes")) {
        in.Get("Current", currentTake);
        while (auto record = in.Open("Take")) {
            KNyxTakeInfo take;
            take.mName = take.mImportName = in.Next<KString>();
            // A take without a block is listed all the same, with its name alone.
            if (auto block = in.OpenBlock())
                ReadTake(in, take, files);
            isCurrentListed |= take.mName == currentTake;
            options.AddTakeInfo(take);
        }
    }
    // Files that keep their animation in stacks may list no takes.
    if (!isCurrentListed && options.GetTakeInfoCount() > 0)
        currentTake = options.GetTakeInfo(0)->mName;
    options.SetCurrentTakeName(currentTake);
    // The setting and the global have to get the same name. If they differed, GetCurrentTake would
    // take the file's own name for one that the host has set.
    KNyxIOSettings::IOSettingsRef().SetStringProp(GetImportOptionPath(kCurrentTake), currentTake);
    gCurrentTakeOfFile = currentTake;
}

// Sections

/// False when the open section has none.
bool ReadSummary(KRecordReader& in, KNyxStreamOptionsNyxReader& options, KSummary& summary)
{
    auto block = in.OpenBlock("Summary");
    if (!block)
        return false;
    summary.isTemplate = in.GetFile().FieldReadB("Template");
    summary.hasPassword = in.GetFile().FieldReadB("PasswordProtection");
    if (auto counts = in.OpenBlock("ContentCount")) {
        for (size_t i = 0; i < std::size(summary.counts); ++i)
            summary.counts[i] = in.GetFile().FieldReadI(KSummary::kCounted[i]);
    }
    ShowInSettings(summary);
    // A missing version counts as 100, which has no scene information here. Files of version 7
    // have theirs in the header.
    if (!in.Is(eVersion7) && in.GetFile().FieldReadI("Version", 100) > 100)
        options.SetDocumentInfo(ReadSceneInfo(in));
    // Has to run while the block "Summary" is open, since the list of takes is looked up inside
    // it.
    ReadTakes(in, options);
    return true;
}

/// The last one counts. Gives its section, or 0: the main section never has one.
int FindSummary(KRecordReader& in, KNyxStreamOptionsNyxReader& options, KSummary& summary)
{
    KNyx& file = in.GetFile();
    // With three extension sections the order is 3, 2, 1. One that can't be opened is passed over,
    // and the section is closed again before its number is returned.
    for (int section = file.ProjectGetExtensionSectionCount(); section > 0; --section) {
        if (file.ProjectOpenSection(section)) {
            const bool isFound = ReadSummary(in, options, summary);
            file.ProjectCloseSection();
            if (isFound)
                return section;
        }
    }
    return 0;
}

// Fills the counts from the records of the open section and looks for the model whose name marks a
// template.
void CountObjects(KRecordReader& in, KSummary& summary)
{
    // Before version 7 they may stand among the objects.
    const bool hasObjects = !in.Is(eVersion7) && in.GetFile().FieldGetInstanceCount("Objects") > 0;
    auto section = in.OpenBlock(hasObjects ? "Objects" : "");
    summary.counts[0] = in.GetFile().FieldGetInstanceCount("Model");
    summary.counts[1] = in.GetFile().FieldGetInstanceCount("Device");
    if (hasObjects && in.Is(kVersion5)) {
        // Every constraint adds to counts[4], and those of the subtype Character to counts[2] as
        // well: three constraints with one character among them give 3 and 1.
        for (KString name, subtype; in.Get("Constraint", name, subtype); ++summary.counts[4])
            summary.counts[2] += subtype == "Character";
        summary.counts[5] = in.GetFile().FieldGetInstanceCount("Video");
    }
    // Ends at the first model with the marking name, as isTemplate is part of the condition.
    for (KString name; !summary.isTemplate && in.Get("Model", name);)
        summary.isTemplate = std::string_view(KNyxObject::RemovePrefix(name)) == "~nyxexport~";
}

/// What version 5 has at its top level.
void ParseEarlySections(KRecordReader& in, KSummary& summary, KNyxStreamOptionsNyxReader& options)
{
    KNyx& file = in.GetFile();
    // Added, because CountObjects may have found characters among the constraints already.
    summary.counts[2] += file.FieldGetInstanceCount("CHARACTER");
    summary.counts[3] = file.FieldGetInstanceCount("ACTOR");
    if (auto section = in.OpenBlock("Constraints")) {
        while (auto group = in.OpenBlock("Group"))
            summary.counts[4] += file.FieldGetInstanceCount("Constraint");
    }
    if (auto section = in.OpenBlock("Media")) {
        if (auto videos = in.OpenBlock("Video")) {
            // The outer block "Video" holds a block of the same name for each medium. Those of
            // another type than "Clip" don't count.
            while (auto video = in.OpenBlock("Video"))
                summary.counts[5] += std::string_view(file.FieldReadC("Type")) == "Clip";
        }
    }
    if (auto section = in.OpenBlock("SceneGenericPersistence")) {
        summary.sceneInfo = ReadSceneInfo(in);
        options.SetDocumentInfo(summary.sceneInfo);
    }
}

// Leaves the section open and its reading position at the start, so a caller can go on to read the
// scene from it.
KSummary ParseOpenSection(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    KNyx& file = in.GetFile();
    file.FieldReadResetPosition();
    KSummary summary;
    summary.hasPassword = file.IsPasswordProtected();
    // Has to come before ParseEarlySections: it assigns counts[5], which the other adds to.
    CountObjects(in, summary);
    if (in.Is(kVersion5))
        ParseEarlySections(in, summary, options);
    ShowInSettings(summary);
    ReadTakes(in, options);
    file.FieldReadResetPosition();
    return summary;
}

} // namespace

// If the file gave "Take 1" and the setting now says "Take 2", the host's "Take 2" wins. While the
// setting still says "Take 1", or is empty, the name in the options is used. The setting also
// serves when the options have none.
KString GetCurrentTake(const KNyxStreamOptionsNyxReader& options)
{
    const KString set = KNyxIOSettings::IOSettingsRef().GetStringProp(GetImportOptionPath(kCurrentTake), "");
    const bool isChosen = !set.IsEmpty() && set != gCurrentTakeOfFile;
    return isChosen || !options.GetCurrentTakeName() ? set : *options.GetCurrentTakeName();
}

KString GetImportOptionPath(const char* name) { return KString("Import|AdvOptGrp|FileFormat|Nyx|") + name; }

// Takes a snapshot: settings that change later don't reach options that exist already.
KImportOptions::KImportOptions() : KContentOptions(GetImportOptionPath(""))
{
    mergesLayers =
        KNyxIOSettings::IOSettingsRef().GetBoolProp(GetImportOptionPath("Merge_Layer_and_Timewarp"), false);
}

bool FillReadOptions(KRecordReader& in, KNyxStreamOptionsNyxReader& options, bool mayParse)
{
    KNyx& file = in.GetFile();
    // An open section is parsed where it stands. The search for a summary opens other sections, so
    // it is left out then, and the section stays open at the end.
    const bool wasOpen = file.ProjectGetCurrentSection() >= 0;
    if (KSummary stored; !wasOpen && FindSummary(in, options, stored))
        return true;
    if (!mayParse)
        return false;
    if (!wasOpen && !file.ProjectOpenMainSection()) {
        in.GetError().SetLastErrorID(KNyxReaderErrors::eFileCorrupted);
        return false;
    }
    // The summary doesn't go into the file: others may be reading it at this moment.
    ParseOpenSection(in, options);
    if (!wasOpen)
        file.ProjectCloseSection();
    return true;
}

bool ReplaceSummary(KRecordReader& in, const KNyxStreamOptionsNyxReader& options)
{
    KNyx& file = in.GetFile();
    // Receives what the file says now, so that the caller's options stay as they are.
    const KNyxObjectOwner<KNyxStreamOptionsNyxReader> stored(
        KNyxStreamOptionsNyxReader::Create(&in.GetManager(), ""));
    const KNyxObjectPtr<KNyxDocument> none(KNyxDocument::Create(&in.GetManager(), ""));
    if (!stored || !none)
        return false;
    KSummary summary;
    const int section = FindSummary(in, *stored, summary);
    if (section == 0) { // another program's file, which gets its first one
        if (!file.ProjectOpenMainSection())
            return false;
        summary = ParseOpenSection(in, *stored);
        file.ProjectCloseSection();
    }
    // If the file lists three takes and the options two, the first two are replaced and the third
    // stays as the file has it. Takes are matched by position, not by name.
    for (int i = 0; i < std::min(stored->GetTakeInfoCount(), options.GetTakeInfoCount()); ++i)
        *stored->GetTakeInfo(i) = *options.GetTakeInfo(i);
    summary.sceneInfo = options.GetDocumentInfo();
    // The current take remains the one that the file gave, even if the options name another.
    if (const KString* currentTake = stored->GetCurrentTakeName())
        summary.currentTake = *currentTake;
    for (int i = 0; i < stored->GetTakeInfoCount(); ++i)
        summary.takes.push_back(*stored->GetTakeInfo(i));
    KRecordWriter out(file, in.GetLayout(), *none, in.GetError());
    // The flag is true only if the summary was found in the last extension section. For a file
    // that had none, section is 0 and the flag false.
    const bool isWritten =
        WriteSummary(out, summary, section > 0 && section == file.ProjectGetExtensionSectionCount());
    file.GetError().ClearLastError(); // a file that takes none is no error
    return isWritten;
}

} // namespace nyxsdk_cm_infra
