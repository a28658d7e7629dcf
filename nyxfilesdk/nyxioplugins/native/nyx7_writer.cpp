#include "nyxfilesdk/nyxioplugins/native/nyx7_writer.h"

#include "nyxfilesdk/animation/take_stacks.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/fileio/field_header.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/io_settings.h"
#include "nyxfilesdk/io/stream_options.h"
#include "nyxfilesdk/nyxioplugins/native/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_formats.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_sections.h"
#include "nyxfilesdk/nyxioplugins/native/scene_records.h"
#include "nyxfilesdk/scene/scene.h"

#include <optional>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int kVersion = 7000;

KString GetOptionPath(const char* name) { return KString("Export|AdvOptGrp|Nyx|") + name; }

/// Names of properties whose files are never embedded.
void SetSkippedProperties(KNyxIOSettings& settings)
{
    KNyxProperty list = settings.GetProperty(GetOptionPath("Embedded_Skipped_Properties"));
    if (!list.IsValid())
        return;
    for (KNyxProperty item = list.GetFirstDescendent(); item.IsValid(); item = list.GetNextDescendent(item))
        item.Set(KString());
    int number = 0;
    for (const char* name : {"thumbnail", "DescAbsoluteURL", "DescRelativeURL"})
        KNyxProperty::Create(list, KString("#") + number++, DTString).Set(KString(name));
}

/// In the records that programs of version 5 know.
void WriteVersion5Settings(KRecordWriter& out)
{
    for (const KString& line : {KString("Version 5 settings"), KString('-', 66), KString()})
        out.GetFile().WriteComments(line);
    auto section = out.OpenBlock("Version5");
    WriteSceneSettings(out, *out.GetScene());
}

} // namespace

bool IsExportOptionOn(const char* name)
{
    return KNyxIOSettings::IOSettingsRef().GetBoolProp(GetOptionPath(name), true);
}

KString GetExportPassword()
{
    return IsExportOptionOn("Password_Enable")
               ? KNyxIOSettings::IOSettingsRef().GetStringProp(GetOptionPath("Password"), "")
               : KString();
}

KNyxWriter* CreateWriterNyx7(KNyxSdkManager& manager, KNyxExporter&, int subId, int pluginId)
{
    constexpr KNyxWriterNyx7::EFileMode kModes[] = {KNyxWriterNyx7::eBinary, KNyxWriterNyx7::eText,
                                                    KNyxWriterNyx7::eEncrypted};
    return subId >= 0 && subId < int(std::size(kModes)) ? new KNyxWriterNyx7(manager, pluginId, kModes[subId])
                                                        : nullptr;
}

KNyxWriterNyx7::KNyxWriterNyx7(KNyxSdkManager& manager, int pluginId, EFileMode mode)
    : KNyxWriter(manager, pluginId), mMode(mode)
{}

KNyxWriterNyx7::~KNyxWriterNyx7() = default;

bool KNyxWriterNyx7::Fail(EError error)
{
    mError.SetLastErrorID(error);
    return false;
}

/// Takes over the error of the field file.
bool KNyxWriterNyx7::FailAsFile()
{
    const KNyx::EError error = mFile->GetLastErrorID();
    mError.SetLastError(error == KNyx::eFileCorrupted    ? eFileCorrupted
                        : error == KNyx::eFileNotCreated ? eFileNotCreated
                                                         : eUnidentifiedError,
                        mFile->GetLastErrorString());
    return false;
}

bool KNyxWriterNyx7::FileCreate(const char* name)
{
    if (!mFile)
        mFile = std::make_unique<KNyx>();
    mFile->Nyx7Support(true);
    return mFile->ProjectCreateBesideOld(KFullPath(name), this, kVersion, mMode != eText,
                                         mMode == eEncrypted) ||
           FailAsFile();
}

bool KNyxWriterNyx7::FileClose()
{
    if (!mFile)
        return Fail(eFileNotOpened);
    mFile = nullptr;
    return true;
}

KNyxStreamOptions* KNyxWriterNyx7::GetWriteOptions()
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    for (const char* name : {"EMBEDDED", "COLLAPSE EXTERNALS", "Compress_Arrays"})
        settings.SetBoolProp(GetOptionPath(name), true);
    SetSkippedProperties(settings);
    return KNyxStreamOptionsNyxWriter::Create(&mManager, "");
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
    if (!mFile)
        return Fail(eFileNotCreated);
    document->Emit(KNyxEventPreExport(document));
    auto* scene = KNyxCast<KNyxScene>(document);
    if (scene)
        PreprocessScene(*scene);
    if (!UseOptions(options) || !WriteSections(*document))
        return false;
    if (scene)
        PostprocessScene(*scene);
    document->Emit(KNyxEventPostExport(document));
    return true;
}

/// Motion options ask for the animation alone.
bool KNyxWriterNyx7::UseOptions(KNyxStreamOptions* options)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    if (dynamic_cast<KNyxStreamOptionsMotionWriter*>(options)) {
        for (const char* name :
             {"Model", "Material", "Texture", "Shape", "Gobo", "Pivot", "Global_Settings", "EMBEDDED"})
            settings.SetBoolProp(GetOptionPath(name), false);
        settings.SetBoolProp(GetOptionPath("Animation"), true);
    } else if (!dynamic_cast<KNyxStreamOptionsNyxWriter*>(options)) {
        return Fail(eStreamOptionsNotSet);
    }
    mFile->CompressArrays(settings.GetBoolProp(GetOptionPath("Compress_Arrays"), true));
    mFile->CompressMinimumSize(settings.GetIntProp(GetOptionPath("Compress_Minsize"), 1024));
    mFile->CompressLevel(settings.GetIntProp(GetOptionPath("Compress_Level"), 1));
    return true;
}

bool KNyxWriterNyx7::WriteHeader(KNyxDocument& document)
{
    KRecordWriter out(*mFile, document, mError);
    KNyxFileHeaderInfo info;
    info.mFileVersion = kVersion;
    if (mFile->ProjectWrite_BeginFileHeader()) {
        mFile->ProjectWrite_BeginExtendedHeader();
        mFile->ProjectWrite_WriteExtendedHeader(&info);
        WriteSceneInfo(out, document.GetDocumentInfo());
        mFile->ProjectWrite_EndExtendedHeader();
        mFile->ProjectWrite_EndFileHeader();
    }
    return mFile->GetLastErrorID() == KNyx::eNoError || FailAsFile();
}

/// All that follows the header. After an error the field file writes nothing more.
bool KNyxWriterNyx7::WriteSections(KNyxDocument& document)
{
    document.ConnectVideos();
    if (!WriteHeader(document))
        return false;
    std::optional<KTakeStacks> stacks;
    if (auto* scene = KNyxCast<KNyxScene>(&document))
        stacks.emplace(*scene);
    std::optional<KExternalDocuments> externals;
    if (IsExportOptionOn("COLLAPSE EXTERNALS"))
        externals.emplace(document);
    const KDocumentContent content(document);
    KRecordWriter out(*mFile, document, mError);
    WriteDocuments(out, content);
    WriteReferences(out);
    WriteDefinitions(out, content);
    WriteObjects(out, content);
    if (const KString password = GetExportPassword(); !password.IsEmpty())
        mFile->WritePassword(password);
    WriteConnections(out, content);
    WriteEmbeddedFiles(out);
    if (out.GetScene() && IsExportOptionOn("Global_Settings"))
        WriteVersion5Settings(out);
    mFile->ProjectCloseSection();
    if (out.GetScene())
        WriteSummary(out, *out.GetScene());
    return mFile->ProjectReplaceOld() || Fail(eOutOfDiskSpace);
}

} // namespace nyxsdk_cm_infra
