#include "nyxfilesdk/nyxioplugins/native/nyx7_reader.h"

#include "nyxfilesdk/animation/anim_stack.h"
#include "nyxfilesdk/animation/take_info.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/io_settings.h"
#include "nyxfilesdk/io/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/document_reader.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_formats.h"
#include "nyxfilesdk/nyxioplugins/native/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/scene_records.h"
#include "nyxfilesdk/scene/global_settings.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

KString GetOptionPath(const char* name) { return KString("Import|AdvOptGrp|FileFormat|Nyx|") + name; }

/// The header also describes the scene.
class KHeaderInfo : public KNyxFileHeaderInfo
{
public:
    KHeaderInfo(KNyxSdkManager& manager, KError& error) : mManager(manager), mError(error) {}

    bool ReadExtendedHeaderInformation(KNyx* file) override
    {
        KRecordReader in(*file, mManager, nullptr, mError);
        mSceneInfo.Reset(ReadSceneInfo(in));
        return true;
    }

    KNyxObjectOwner<KNyxDocumentInfo> mSceneInfo;

private:
    KNyxSdkManager& mManager;
    KError& mError;
};

void ReadTakeContent(KRecordReader& in, KNyxTakeInfo& take)
{
    in.Get("Comments", take.mDescription);
    for (auto [name, span] : {std::pair("LocalTime", &take.mLocalTimeSpan),
                              std::pair("ReferenceTime", &take.mReferenceTimeSpan)}) {
        KTime start, stop;
        if (in.Get(name, start, stop))
            span->Set(start, stop);
    }
}

/// The open block tells of a take, or names the file that does.
void ReadTake(KRecordReader& in, KNyxTakeInfo& take)
{
    KString fileName;
    if (in.Get("FileName", fileName)) {
        KNyx file;
        if (file.ProjectOpenDirect(in.GetFile().GetFullFilePath(fileName), nullptr)) {
            KRecordReader takeIn(file, in.GetManager(), nullptr, in.GetError());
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
    if (auto section = in.OpenBlock("Takes")) {
        in.Get("Current", currentTake);
        KString name;
        while (auto block = in.OpenBlock("Take", name)) {
            KNyxTakeInfo take;
            take.mName = take.mImportName = name;
            ReadTake(in, take);
            options.AddTakeInfo(take);
        }
    }
    // Files that keep their animation in stacks list no takes.
    bool isKnown = options.GetTakeInfoCount() == 0;
    for (int i = 0; i < options.GetTakeInfoCount(); ++i)
        isKnown = isKnown || options.GetTakeInfo(i)->mName == currentTake;
    KNyxIOSettings::IOSettingsRef().SetStringProp(GetOptionPath("Current_Take_Name"),
                                                  isKnown ? currentTake : options.GetTakeInfo(0)->mName);
}

/// Takes of the file, or stacks that hold its animation, have the name that the file calls the current one.
void SetCurrentTake(KNyxDocument& document)
{
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    if (!KNyxCast<KNyxScene>(&document) || !settings.GetBoolProp(GetOptionPath("Animation"), true))
        return;
    const KString name = settings.GetStringProp(GetOptionPath("Current_Take_Name"), "");
    const bool isKnown = document.GetTakeInfo(name) || document.FindSrcObject(KNyxAnimStack::ClassId, name);
    document.SetCurrentTake(isKnown ? name : KString());
}

} // namespace

KString GetNyxMediaFolder(KNyx& file)
{
    const KString folder = file.GetMediaDirectory(true);
    return folder == kGetTempPath() ? MakeFullPath(folder, ChangeFileExtension(file.GetFilename(), ".qmd"))
                                    : folder;
}

KNyxReader* CreateReaderNyx7(KNyxSdkManager& manager, KNyxImporter& importer, int, int pluginId)
{
    return new KNyxReaderNyx7(manager, importer, pluginId);
}

KNyxReaderNyx7::KNyxReaderNyx7(KNyxSdkManager& manager, KNyxImporter& importer, int pluginId)
    : KNyxReader(manager, pluginId), mImporter(importer)
{}

KNyxReaderNyx7::~KNyxReaderNyx7() = default;

bool KNyxReaderNyx7::Fail(EError error)
{
    mError.SetLastErrorID(error);
    return false;
}

// Opening

void KNyxReaderNyx7::GetVersion(int& major, int& minor, int& revision)
{
    KNyx::ProjectConvertVersionNumber(mFile ? mFile->ProjectGetSectionVersion(0) : 0, major, minor, revision);
}

bool KNyxReaderNyx7::FileOpen(const char* name, EFileOpenSpecialFlags flags)
{
    mOpenFlags = flags;
    return FileOpen(name);
}

bool KNyxReaderNyx7::FileOpen(const char* name)
{
    if (!mFile)
        mFile = std::make_unique<KNyx>();
    mFile->Nyx7Support(true);
    KHeaderInfo info(mManager, mError);
    if (!mFile->ProjectOpen(KFullPath(name), this, false, false, &info)) {
        const int error = mFile->GetLastErrorID();
        mError.SetLastError(error >= eFileCorrupted && error <= eFileNotCreated ? error : eFieldFileError,
                            mFile->GetLastErrorString());
        return false;
    }
    mSceneInfo.Reset(info.mSceneInfo.Release());
    const KDefaultRenderResolution& resolution = info.mDefaultRenderResolution;
    if (resolution.mResolutionW != 0 && resolution.mResolutionH != 0 && !resolution.mResolutionMode.IsEmpty())
        SetDefaultRenderResolution(resolution.mCameraName, resolution.mResolutionMode,
                                   resolution.mResolutionW, resolution.mResolutionH);
    if (mOpenFlags & eParseForGlobalSettings)
        ReadOpenSettings();
    if (mOpenFlags & eParseForStatistics)
        ReadOpenStatistics();
    if (KNyxFileHeaderInfo* importerInfo = mImporter.GetFileHeaderInfo())
        *importerInfo = info;
    return true;
}

void KNyxReaderNyx7::ReadOpenSettings()
{
    if (!mFile->ProjectOpenSection(0))
        return;
    KRecordReader in(*mFile, mManager, nullptr, mError);
    if (auto objects = in.OpenBlock("Objects")) {
        KNyxObjectOwner<KNyxGlobalSettings> settings(
            KNyxGlobalSettings::Create(&mManager, "TempGlobalSettings"));
        if (auto block = in.OpenBlock("GlobalSettings"); block && settings) {
            kGlobalSettingsBody.read(in, *settings.operator->());
            mAxisSystem = settings->GetAxisSystem();
            mSystemUnit = settings->GetSystemUnit();
        }
    }
    mFile->ProjectCloseSection();
}

void KNyxReaderNyx7::ReadOpenStatistics()
{
    mStatistics = std::make_unique<KStatistics>();
    if (!mFile->ProjectOpenSection(0))
        return;
    KRecordReader in(*mFile, mManager, nullptr, mError);
    if (auto section = in.OpenBlock("Definitions")) {
        KString name;
        while (auto block = in.OpenBlock("ObjectType", name)) {
            int count = 0;
            in.Get("Count", count);
            mStatistics->AddItem(name, count);
        }
    }
    mFile->ProjectCloseSection();
}

bool KNyxReaderNyx7::FileClose()
{
    if (!mFile)
        return Fail(eFileNotOpened);
    mFile = nullptr;
    return true;
}

bool KNyxReaderNyx7::GetAxisInfo(KNyxAxisSystem* axisSystem, KNyxSystemUnit* systemUnit)
{
    if (!axisSystem || !systemUnit)
        return false;
    *axisSystem = mAxisSystem;
    *systemUnit = mSystemUnit;
    return true;
}

bool KNyxReaderNyx7::GetStatistics(KNyxStatistics* statistics)
{
    if (!statistics)
        return false;
    if (mStatistics)
        *statistics = *mStatistics;
    else
        statistics->Reset();
    return mStatistics != nullptr;
}

// Options

KNyxStreamOptions* KNyxReaderNyx7::GetReadOptions(bool parseFile)
{
    return GetReadOptions(nullptr, parseFile);
}

KNyxStreamOptions* KNyxReaderNyx7::GetReadOptions(KNyx* file, bool parseFile)
{
    if (!file)
        file = mFile.get();
    if (!file) {
        Fail(eFileNotOpened);
        return nullptr;
    }
    KNyxObjectOwner<KNyxStreamOptionsNyxReader> options(KNyxStreamOptionsNyxReader::Create(&mManager, ""));
    if (!options)
        return nullptr;
    if (mSceneInfo)
        options->SetDocumentInfo(mSceneInfo->TypedClone(nullptr, KNyxObject::eCloneCopy));

    const bool isSectionOpen = file->ProjectGetCurrentSection() >= 0;
    bool isRead = !isSectionOpen && ReadSummary(*file, *options);
    if (!isRead && parseFile && (isSectionOpen || file->ProjectOpenSection(0))) {
        KRecordReader in(*file, mManager, nullptr, mError);
        ScanSection(in, *options);
        if (!isSectionOpen)
            file->ProjectCloseSection();
        isRead = true;
    }
    return isRead ? options.Release() : nullptr;
}

/// The summary stands in one of the sections after the main one.
bool KNyxReaderNyx7::ReadSummary(KNyx& file, KNyxStreamOptionsNyxReader& options)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    for (int section = file.ProjectGetExtensionSectionCount(); section > 0; --section) {
        if (!file.ProjectOpenSection(section))
            continue;
        KRecordReader in(file, mManager, nullptr, mError);
        bool isFound = false;
        if (auto summary = in.OpenBlock("Summary")) {
            isFound = true;
            for (auto [record, option] :
                 {std::pair("Template", "Template"), std::pair("PasswordProtection", "Password_Enable")}) {
                bool isOn = false;
                in.Get(record, isOn);
                settings.SetBoolProp(GetOptionPath(option), isOn);
            }
            if (auto counts = in.OpenBlock("ContentCount")) {
                for (const char* name : {"Model", "Device", "Character", "Actor", "Constraint", "Media"}) {
                    int count = 0;
                    in.Get(name, count);
                    settings.SetIntProp(GetOptionPath(name) + "_Count", count);
                }
            }
            ReadTakes(in, options);
        }
        file.ProjectCloseSection();
        if (isFound)
            return true;
    }
    return false;
}

void KNyxReaderNyx7::ScanSection(KRecordReader& in, KNyxStreamOptionsNyxReader& options)
{
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    KNyx& file = in.GetFile();
    file.FieldReadResetPosition();
    settings.SetBoolProp(GetOptionPath("Password_Enable"), file.IsPasswordProtected());
    settings.SetIntProp(GetOptionPath("Model_Count"), file.FieldGetInstanceCount("Model"));
    settings.SetIntProp(GetOptionPath("Device_Count"), file.FieldGetInstanceCount("Device"));
    for (KString name; in.Get("Model", name);) {
        if (std::string_view(KNyxObject::RemovePrefix(name)) == "~nyxexport~") {
            settings.SetBoolProp(GetOptionPath("Template"), true);
            break;
        }
    }
    ReadTakes(in, options);
    file.FieldReadResetPosition();
}

// Reading

bool KNyxReaderNyx7::Read(KNyxDocument* document, KNyxStreamOptions* options)
{
    return Read(document, options, nullptr);
}

bool KNyxReaderNyx7::Read(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file)
{
    if (!document)
        return Fail(eInvalidDocumentHandle);
    document->Emit(KNyxEventPreImport(document));
    const bool isOwnFile = !file;
    if (isOwnFile)
        file = mFile.get();
    auto* nativeOptions = dynamic_cast<KNyxStreamOptionsNyxReader*>(options);
    bool isRead = nativeOptions ? file || Fail(eFileNotOpened) : Fail(eStreamOptionsNotSet);

    if (isRead) {
        if (file->ProjectGetCurrentSection() < 0)
            isRead = file->ProjectOpenSection(0) || Fail(eFileCorrupted);
        else if (isOwnFile)
            file->FieldReadResetPosition();
    }
    if (isRead && isOwnFile) {
        const KString password = KNyxIOSettings::IOSettingsRef().GetStringProp(GetOptionPath("Password"), "");
        isRead = !file->IsPasswordProtected() || file->CheckPassword(password) || Fail(eWrongPassword);
    }
    auto* scene = KNyxCast<KNyxScene>(document);
    if (scene)
        scene->Clear();
    if (KNyxDocumentInfo* info = mSceneInfo.Release())
        document->SetDocumentInfo(info);
    if (!isRead)
        return false;

    const KNyxXRefManager* const formerReferences = file->ProjectGetXRefManager();
    file->ProjectSetXRefManager(&mManager.GetXRefManager());
    isRead = ReadSections(*file, *document);
    file->ProjectSetXRefManager(formerReferences);
    if (isRead)
        document->Emit(KNyxEventPostImport(document));
    return isRead;
}

bool KNyxReaderNyx7::ReadSections(KNyx& file, KNyxDocument& document)
{
    KDocumentReader reader(file, document, mError);
    KString embeddedFolder;
    const bool isRead = reader.ReadDocuments();
    if (isRead) {
        reader.ReadReferences();
        reader.ReadDefinitions();
        reader.ReadObjects();
        reader.ReadSceneSettings();
        reader.ReadConnections();
        SetCurrentTake(document);
        embeddedFolder = reader.ReadEmbeddedFiles();
        reader.Complete();
    }
    SetMediaFolder(document, embeddedFolder, file);
    return isRead;
}

/// The importer finds the folder in the document and has the manager look there for media.
void KNyxReaderNyx7::SetMediaFolder(KNyxDocument& document, const KString& embeddedFolder, KNyx& file)
{
    const KString folder = embeddedFolder.IsEmpty() ? GetNyxMediaFolder(file) : embeddedFolder;
    if (!embeddedFolder.IsEmpty()) {
        if (!document.GetDocumentInfo())
            document.SetDocumentInfo(KNyxDocumentInfo::Create(&mManager, ""));
        document.GetDocumentInfo()->DocumentEmbeddedUrl.Set(nyxURI(embeddedFolder));
    }
    if (folder.IsEmpty() || !KDirectoryExist(folder))
        return;
    if (KDir().IsEmpty(folder))
        KDirectoryRemove(folder, false);
    else
        KNyxProperty::Create(&document, "nyx_qmd", DTString).Set(folder);
}

} // namespace nyxsdk_cm_infra
