#include "nyxfilesdk/nyxioplugins/native/nyx7_writer.h"

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_formats.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/scene/scene.h"

#include <deque>
#include <optional>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int kVersion = 7000;

/// Names of properties whose files are never embedded.
void SetSkippedProperties(KNyxIOSettings& settings)
{
    KNyxProperty list = settings.GetProperty(GetExportOptionPath("Embedded_Skipped_Properties"));
    if (!list.IsValid())
        return;
    for (KNyxProperty item = list.GetFirstDescendent(); item.IsValid(); item = list.GetNextDescendent(item))
        item.Set(KString());
    int number = 0;
    for (const char* name : {"thumbnail", "DescAbsoluteURL", "DescRelativeURL"})
        KNyxProperty::Create(list, KString("#") + number++, DTString).Set(KString(name));
}

/// The settings ask for animation alone while this lives.
struct KAnimationAlone
{
    ScopedIOSettings off{
        {"Model", "Material", "Texture", "Shape", "Gobo", "Pivot", "Global_Settings", "EMBEDDED"},
        false,
        GetExportOptionPath("")};
    ScopedIOSettings on{{"Animation"}, true, GetExportOptionPath("")};
};

void SetCompression(KNyx& file, KNyxIOSettings& settings)
{
    file.CompressArrays(IsExportOptionOn("Compress_Arrays"));
    file.CompressMinimumSize(settings.GetIntProp(GetExportOptionPath("Compress_Minsize"), 1024));
    file.CompressLevel(settings.GetIntProp(GetExportOptionPath("Compress_Level"), 1));
}

/// In the records that programs of version 5 know.
void WriteVersion5Settings(KRecordWriter& out, KNyxScene& scene)
{
    for (const KString& line : {KString("Version 5 settings"), KString('-', 66), KString()})
        out.GetFile().WriteComments(line);
    auto section = out.OpenBlock("Version5");
    WriteSceneSettings(out, scene);
}

/// The document if it is a scene, and all scenes inside it.
std::vector<KNyxScene*> FindScenes(KNyxDocument& document)
{
    std::vector<KNyxScene*> scenes;
    auto addIfScene = [&](KNyxObject& object) {
        if (object.GetClassId().Is(KNyxClassKind::eScene))
            scenes.push_back(static_cast<KNyxScene*>(&object));
    };
    addIfScene(document);
    document.ForEachHeld<KNyxDocument>(addIfScene);
    return scenes;
}

/// All between the header and the summary. After an error the field file writes nothing more.
void WriteSections(KRecordWriter& out)
{
    // What the document gains for the time of the write.
    KNyxDocument& document = out.GetDocument();
    std::deque<KTakeStacks> stacks;
    for (KNyxScene* scene : FindScenes(document)) {
        if (stacks.emplace_back(*scene).HasDefaultKeys())
            WarnOfLoss(*scene, "files don't hold the keys of the default take");
        for (const std::string& take : stacks.back().GetIncompleteTakes())
            WarnOfLoss(*scene, ("its stack holds only a part of the take \"" + take + "\"").c_str());
    }
    std::optional<KExternalDocuments> externals;
    if (IsExportOptionOn("COLLAPSE EXTERNALS"))
        externals.emplace(document);

    const KDocumentContent content(document);
    WriteDocuments(out, content);
    WriteReferences(out, content);
    WriteDefinitions(out, content);
    WriteObjects(out, content);
    if (const KString password = GetExportPassword(); !password.IsEmpty())
        out.GetFile().WritePassword(password);
    WriteConnections(out, content);
    WriteEmbeddedFiles(out);
    if (out.GetScene() && IsExportOptionOn("Global_Settings"))
        WriteVersion5Settings(out, *out.GetScene());
}

} // namespace

KNyxWriter* CreateWriterNyx7(KNyxSdkManager& manager, KNyxExporter& exporter, int subId, int pluginId)
{
    if (subId < KNyxWriterNyx7::eBinary || subId > KNyxWriterNyx7::eEncrypted)
        return nullptr;
    return new KNyxWriterNyx7(manager, exporter, KNyxWriterNyx7::ESubFormat(subId), pluginId);
}

KNyxWriterNyx7::KNyxWriterNyx7(KNyxSdkManager& manager, KNyxExporter&, ESubFormat subFormat, int pluginId)
    : KNyxWriter(manager, pluginId), mSubFormat(subFormat)
{}

KNyxWriterNyx7::~KNyxWriterNyx7() = default;

bool KNyxWriterNyx7::Fail(EError error)
{
    mError.SetLastErrorID(error);
    return false;
}

/// Takes over the error of the field file.
bool KNyxWriterNyx7::FailAs(const KNyx& file)
{
    const KNyx::EError error = file.GetLastErrorID();
    mError.SetLastError(error == KNyx::eFileCorrupted    ? eFileCorrupted
                        : error == KNyx::eFileNotCreated ? eFileNotCreated
                                                         : eUnidentifiedError,
                        file.GetLastErrorString());
    return false;
}

bool KNyxWriterNyx7::FileCreate(const char* name)
{
    if (!mFile)
        mFile = std::make_unique<KNyx>();
    mFile->Nyx7Support(true);
    return mFile->ProjectCreateBesideOld(KFullPath(name), this, kVersion, mSubFormat != eText,
                                         mSubFormat == eEncrypted) ||
           FailAs(*mFile);
}

bool KNyxWriterNyx7::FileClose()
{
    if (!mFile)
        return Fail(eFileNotOpened);
    mFile = nullptr;
    return true;
}

KNyxStreamOptions* KNyxWriterNyx7::CreateWriteOptions()
{
    return KNyxStreamOptionsNyxWriter::Create(&mManager, "");
}

KNyxStreamOptions* KNyxWriterNyx7::GetWriteOptions()
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    for (const char* name : {"EMBEDDED", "COLLAPSE EXTERNALS", "Compress_Arrays"})
        settings.SetBoolProp(GetExportOptionPath(name), true);
    SetSkippedProperties(settings);
    return CreateWriteOptions();
}

bool KNyxWriterNyx7::PreprocessScene(KNyxScene& scene)
{
    scene.ConnectMaterials();
    scene.ConnectTextures();
    return true;
}

bool KNyxWriterNyx7::Write(KNyxDocument* document, KNyxStreamOptions* options)
{
    if (!document)
        return Fail(eInvalidDocumentHandle);
    if (mError.GetLastErrorID() != eNoError)
        return false;
    EmitDocumentEvent(*document, KNyxEventPreExport(document));
    auto* scene = KNyxCast<KNyxScene>(document);
    {
        KTemporaryMembers members;
        members.AddLooseObjects(*document);
        if (scene)
            PreprocessScene(*scene);
        if (!WriteToFieldFile(document, options, nullptr))
            return false;
    }
    if (scene)
        PostprocessScene(*scene);
    EmitDocumentEvent(*document, KNyxEventPostExport(document));
    return true;
}

bool KNyxWriterNyx7::WriteToFieldFile(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file)
{
    if (!document)
        return Fail(eInvalidDocumentHandle);
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    std::optional<KAnimationAlone> animationAlone;
    if (dynamic_cast<KNyxStreamOptionsMotionWriter*>(options))
        animationAlone.emplace();
    else if (!dynamic_cast<KNyxStreamOptionsNyxWriter*>(options))
        return Fail(eStreamOptionsNotSet);
    const bool isOwnFile = !file;
    if (isOwnFile && !(file = mFile.get()))
        return Fail(eFileNotCreated);

    SetCompression(*file, settings);
    if (!WriteHeader(*file, *document))
        return false;
    document->ConnectVideos();
    KRecordWriter out(*file, *document, mError);
    WriteSections(out);
    const bool isWritten = isOwnFile ? CompleteFile(*document) : file->GetLastErrorID() == KNyx::eNoError;
    if (isWritten)
        return true;
    Fail(eOutOfDiskSpace);
    if (file->GetLastErrorID() != KNyx::eNoSpaceLeft)
        mError.SetLastErrorString(file->GetLastErrorString());
    return false;
}

bool KNyxWriterNyx7::WriteHeader(KNyx& file, KNyxDocument& document)
{
    KRecordWriter out(file, document, mError);
    KNyxFileHeaderInfo info;
    info.mFileVersion = kVersion;
    if (file.ProjectWrite_BeginFileHeader()) {
        file.ProjectWrite_BeginExtendedHeader();
        file.ProjectWrite_WriteExtendedHeader(&info);
        WriteSceneInfo(out, document.GetDocumentInfo());
        file.ProjectWrite_EndExtendedHeader();
        file.ProjectWrite_EndFileHeader();
    }
    return file.GetLastErrorID() == KNyx::eNoError || FailAs(file);
}

bool KNyxWriterNyx7::CompleteFile(KNyxDocument& document)
{
    mFile->ProjectCloseSection();
    if (auto* scene = KNyxCast<KNyxScene>(&document)) {
        KRecordWriter out(*mFile, document, mError);
        WriteSummary(out, *scene);
    }
    return mFile->ProjectReplaceOld();
}

} // namespace nyxsdk_cm_infra
