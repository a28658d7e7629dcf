/*
 * Creates the version 7 writer and writes the header, the sections and the closing summary of such
 * a file. Prepare first turns takes into stacks and may bring in externals, both kept in the
 * prepared document, and returns the curves that the sections must leave out. The sections then
 * share one view of the content, so counts, records and connections come from the same members.
 * The global settings link the options to the header: GetWriteOptions sets switches there that
 * WriteHeader reads back for compression.
 */
#include "nyxfilesdk/nyxioplugins/native/nyx7_writer.h"

#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/native_formats.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/prepared_document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/embedded_files.h"

namespace nyxsdk_cm_infra
{
namespace
{

// Where a setting is absent, arrays are compressed from a size of 1024 on, at level 1.
void SetCompression(KNyx& file, KNyxIOSettings& settings)
{
    file.CompressArrays(settings.GetBoolProp(GetExportOptionPath("Compress_Arrays"), true));
    file.CompressMinimumSize(settings.GetIntProp(GetExportOptionPath("Compress_Minsize"), 1024));
    file.CompressLevel(settings.GetIntProp(GetExportOptionPath("Compress_Level"), 1));
}

/// The document and all scenes inside it.
std::vector<KNyxDocument*> FindHoldersOfStacks(KNyxDocument& document)
{
    // The document comes first and is listed even when it is no scene.
    std::vector<KNyxDocument*> holders = {&document};
    auto addIfScene = [&](KNyxObject& object) {
        if (object.GetClassId().Is(KNyxClassKind::eScene))
            holders.push_back(static_cast<KNyxScene*>(&object));
    };
    if (document.GetSrcObject<KNyxDocument>())
        document.ForEachHeld<KNyxDocument>(addIfScene);
    return holders;
}

/// Gives the document all that goes into the file, and returns what this leaves out of the stacks.
KReplacedCurves Prepare(const KRecordWriter& out, KPreparedDocument& prepared)
{
    KNyxDocument& document = out.GetDocument();
    KReplacedCurves replaced;
    for (KNyxDocument* holder : FindHoldersOfStacks(document)) {
        // Kept in the prepared document because the stacks must outlast this function. The
        // reference is used only within this round, before the next one is added.
        const KTakesAsStacks& stacks = prepared.takeStacks.emplace_back(*holder);
        if (stacks.HasDefaultKeys())
            WarnOfLoss(*holder, "files don't hold the keys of the default take");
        for (const std::string& take : stacks.GetIncompleteTakes())
            WarnOfLoss(*holder, ("its stack holds only a part of the take \"" + take + "\"").c_str());
        for (const std::string& take : stacks.GetFlattenedTakes())
            WarnOfLoss(*holder,
                       ("keys of the take \"" + take + "\" replace all layers of its stack").c_str());
        replaced.Add(stacks.GetReplacedCurves());
    }
    // Comes after the stacks are made; WriteContent drops it again before the summary.
    if (out.mOptions.collapsesExternals)
        prepared.externals.emplace(document);
    return replaced;
}

/// All between the header and the summary. After an error the field file writes nothing more.
void WriteSections(KRecordWriter& out, const KReplacedCurves& replaced)
{
    KNyxDocument& document = out.GetDocument();
    // Filled before the first section and used again near the end, when the files themselves are
    // written.
    KNyxEmbeddedFilesAccumulator files(*document.GetNyxSdkManager(), "", out.mOptions.skippedProperties);
    FindEmbeddedFiles(out, files);
    // Built only after Prepare has changed the document, since all later sections take their
    // members from it.
    const KDocumentContent content(document, replaced);
    WriteDocuments(out, content);
    const std::vector<KOutsideOriginal> originals = WriteReferences(out, content);
    WriteDefinitions(out, content);
    // WriteReferences returns these originals; their records go between the definitions and the
    // objects.
    WriteOriginals(out, originals);
    WriteObjects(out, content);
    WritePassword(out);
    WriteConnections(out, content);
    WriteEmbeddedFiles(out, files);
    WriteVersion5Settings(out);
}

} // namespace

KNyxWriter* CreateWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId)
{
    // The range is checked before the cast, so that only numbers from eBinary to eEncrypted become
    // a sub-format.
    if (subId < KNyxWriterNyx7::eBinary || subId > KNyxWriterNyx7::eEncrypted)
        return nullptr;
    return new KNyxWriterNyx7(manager, exporter, KNyxWriterNyx7::ESubFormat(subId), pluginId);
}

KNyxStreamOptions* KNyxWriterNyx7::GetWriteOptions()
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    // Overwrites whatever these switches were before, and does so before the options are created
    // below.
    for (const char* name : {"EMBEDDED", "COLLAPSE EXTERNALS", "Compress_Arrays"})
        settings.SetBoolProp(GetExportOptionPath(name), true);
    SetSkippedProperties(settings);
    return CreateWriteOptions();
}

void KNyxWriterNyx7::WriteHeader(KRecordWriter& out)
{
    KNyx& file = out.GetFile();
    // Set before anything is written, so that it holds for the arrays of all sections.
    SetCompression(file, KNyxIOSettings::IOSettingsRef());
    KNyxFileHeaderInfo info;
    info.mFileVersion = 7000;
    // When the header can't be begun, neither the extended header nor the scene info is written.
    if (file.ProjectWrite_BeginFileHeader()) {
        file.ProjectWrite_BeginExtendedHeader();
        file.ProjectWrite_WriteExtendedHeader(&info);
        WriteSceneInfo(out, out.GetDocument().GetDocumentInfo());
        file.ProjectWrite_EndExtendedHeader();
        file.ProjectWrite_EndFileHeader();
    }
}

void KNyxWriterNyx7::WriteContent(KRecordWriter& out, KPreparedDocument& prepared)
{
    const KReplacedCurves replaced = Prepare(out, prepared);
    KeepMedia(out);
    WriteSections(out, replaced);
    // The summary tells of the scene's own content, and of its takes as the stacks that they are in the file.
    prepared.externals.reset();
    WriteTakesOfText(out);
    EndWithSummary(out);
}

} // namespace nyxsdk_cm_infra
