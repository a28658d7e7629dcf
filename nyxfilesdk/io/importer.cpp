#include "nyxfilesdk/io/importer.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/documents/import_run.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/nyx_version.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/io/out_of_memory.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_reader.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/axis_system.h"
#include "nyxfilesdk/scene/statistics.h"

// The importer opens a file once, for its options or its content, and keeps what it has learnt from it until
// it is closed. Every call that may run out of memory goes through Run.

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxImporter)

namespace
{

/// Opens the stream or, without one, the file of that name.
bool OpenWith(KNyxReader& reader, KFile* stream, KString& name, int flags)
{
    return stream ? reader.FileOpen(stream)
                  : reader.FileOpen(name.Buffer(), KNyxReader::EFileOpenSpecialFlags(flags));
}

bool HasNodes(const KNyxScene& scene) { return scene.GetRootNode() && scene.GetRootNode()->GetChildCount(); }

/// The document's relative names will count from the new file. What it holds already goes on naming its own
/// files.
void MoveTo(KNyxDocument& document, const KString& fileName)
{
    if (!document.GetDocumentInfo())
        document.SetDocumentInfo(KNyxDocumentInfo::Create(document.GetNyxSdkManager(), ""));
    KNyxDocumentInfo* info = document.GetDocumentInfo();
    if (!info)
        return;
    const KKeptFiles files(document);
    info->SrcDocumentUrl.Set(nyxURI(KCleanPath(fileName)));
    info->SetWorkingFolder(platform::GetCurrentFolder());
    files.Keep();
}

/// The property in which a reader leaves the folder of the file's media.
constexpr const char* kMediaFolder = "nyx_qmd";

/// The folders to search for the files that a read file names.
std::vector<KString> ListFolders(const KString& fileName, const KNyxDocument& document)
{
    std::vector<KString> folders;
    if (!fileName.IsEmpty())
        folders = {ExtractDirectoryFromFilePath(KFullPath(fileName)),
                   ChangeFileExtension(KFullPath(fileName), ".qmd")};
    if (const KString mediaFolder = document.FindProperty(kMediaFolder).Get<KString>();
        !mediaFolder.IsEmpty())
        folders.push_back(mediaFolder);
    return folders;
}

/// Relative paths of new objects count from their own file. This makes them count from that of the scene.
void KeepNewFiles(KNyxDocument& document, uint64_t firstNewId, const KFolders& ownFolders)
{
    const KFolders folders = KNyxXRefManager::GetFolders(&document);
    for (int i = 0; KNyxObject* member = document.GetMember(i); ++i) {
        if (member->GetUniqueID() >= firstNewId)
            KeepFiles(*member, ownFolders, folders);
    }
}

} // namespace

struct KNyxImporter::KState
{
    /// What ends when the file is closed.
    struct KOpenFile
    {
        std::unique_ptr<KFile> stream;
        std::unique_ptr<KNyxReader> reader; // ends before the stream
        KNyxAxisSystem axisSystem = KNyxAxisSystem::ZarnYUp;
        KNyxSystemUnit systemUnit = KNyxSystemUnit::cm;
        KNyxStatistics statistics;
        bool wasRead = false;

        // Taken from options for the import
        bool hasOptionsInfo = false;
        std::vector<KNyxTakeInfo> takes;
        KString currentTake;
        KNyxObjectOwner<KNyxDocumentInfo> sceneInfo;
    };

    int format = 0;
    int openFlags = 0;
    int version[3] = {};
    KNyxFileHeaderInfo headerInfo;
    std::unique_ptr<KOpenFile> file = std::make_unique<KOpenFile>();
};

KNyxImporter::KNyxImporter(KNyxSdkManager& manager, const char* name)
    : KNyxIO(manager, name), mState(std::make_unique<KState>())
{
    mState->format = manager.GetIOPluginRegistry()->GetNativeReaderFormat();
}

KNyxImporter::~KNyxImporter() = default;

void KNyxImporter::Destruct(bool recursive, bool dependents)
{
    FileClose();
    KNyxIO::Destruct(recursive, dependents);
}

template <class Work>
auto KNyxImporter::Run(Work work)
{
    const KEndingGuard guard;
    const bool isAsked = IsAtWork(); // by a listener, for whom the file that is being read stays open
    const KObjectInUse use(this);
    const KMemoryWatch watch;
    const auto close = [&] {
        if (!isAsked)
            FileClose();
    };
    return RunWithMemoryReserve(mError, close, work);
}

/// Most failures of reading share one number; the reader's text tells them apart.
bool KNyxImporter::FailAs(const KNyxReader& reader)
{
    const EError error = KNyxIOErrors::FromReaderRead(reader.GetLastErrorID());
    if (error == ePasswordError)
        return Fail(error, "File is password protected and the provided password is wrong.");
    return Fail(error, *reader.GetLastErrorString() ? reader.GetLastErrorString() : nullptr);
}

int KNyxImporter::GetFileFormat() const { return mState->format; }
void KNyxImporter::SetFileFormat(int format) { mState->format = format; }
bool KNyxImporter::IsNYX() const
{
    return GetNyxSdkManager()->GetIOPluginRegistry()->ReaderIsNYX(mState->format);
}

bool KNyxImporter::IsNativeExtension() const
{
    const KNyxIOPluginRegistry& registry = *GetNyxSdkManager()->GetIOPluginRegistry();
    return EqualNoCase(ExtractFileExtension(mFileName),
                       registry.GetReaderFormatExtension(registry.GetNativeReaderFormat()));
}

void KNyxImporter::ParseForGlobalSettings(bool parse)
{
    mState->openFlags = parse ? mState->openFlags | KNyxReader::eParseForGlobalSettings
                              : mState->openFlags & ~KNyxReader::eParseForGlobalSettings;
}

void KNyxImporter::ParseForStatistics(bool parse)
{
    mState->openFlags = parse ? mState->openFlags | KNyxReader::eParseForStatistics
                              : mState->openFlags & ~KNyxReader::eParseForStatistics;
}

// Opening

void KNyxImporter::Reset()
{
    FileClose();
    mFileName.Empty();
    mMessage.Empty();
    mError.ClearLastError();
    mState->headerInfo.Reset();
    std::fill_n(mState->version, 3, 0);
}

void KNyxImporter::FileClose() { mState->file = std::make_unique<KState::KOpenFile>(); }

bool KNyxImporter::Initialize(const char* fileName)
{
    return !RefuseAtWork() && Run([&] {
        Reset();
        mFileName = fileName;
        return FileOpen(nullptr);
    });
}

bool KNyxImporter::Initialize(KFile* stream)
{
    std::unique_ptr<KFile> owner(stream);
    return !RefuseAtWork() && Run([&] {
        Reset();
        return FileOpen(owner.release());
    });
}

KFile* KNyxImporter::GetFile() const { return mState->file->stream.get(); }

bool KNyxImporter::FileOpen(KFile* stream)
{
    if (!stream && mFileName.IsEmpty())
        return Fail(eUninitializedFileName);
    FileClose();
    KState::KOpenFile& file = *mState->file;
    file.stream.reset(stream);
    KNyxSdkManager& manager = *GetNyxSdkManager();
    file.reader.reset(manager.GetIOPluginRegistry()->CreateReader(manager, *this, mState->format));
    if (!file.reader) {
        int version = !IsNYX() ? 0 : stream ? GetNyxFileVersion(*stream) : GetNyxFileVersion(mFileName);
        FileClose();
        if (version == 0 && !stream && !KFile().Open(mFileName, "rb"))
            return Fail(eFileNotOpened, KString("Unable to open file ") + mFileName);
        if (version < 1000)
            return Fail(eFileCorrupted, "Corrupted or invalid file.");
        KNyx::ProjectConvertVersionNumber(version, mState->version[0], mState->version[1],
                                          mState->version[2]);
        return RefuseVersion();
    }

    KNyxReader& reader = *file.reader;
    if (!OpenWith(reader, stream, mFileName, mState->openFlags)) {
        Fail(KNyxIOErrors::FromReaderOpen(reader.GetLastErrorID()), reader.GetLastErrorString());
        FileClose();
        return false;
    }
    reader.GetAxisInfo(&file.axisSystem, &file.systemUnit);
    reader.GetStatistics(&file.statistics);
    reader.GetVersion(mState->version[0], mState->version[1], mState->version[2]);
    if (IsNYX() && mState->version[0] > 7)
        return RefuseVersion();
    KDefaultRenderResolution& resolution = mState->headerInfo.mDefaultRenderResolution;
    if (reader.GetDefaultRenderResolution(resolution.mCameraName, resolution.mResolutionMode,
                                          resolution.mResolutionW, resolution.mResolutionH))
        resolution.mIsOK = true;
    return true;
}

bool KNyxImporter::RefuseVersion()
{
    FileClose();
    return Fail(eVersionNotSupportedYet,
                KString("NYX File version ") + mState->version[0] + " is not supported in this product");
}

// What the file says about itself

void KNyxImporter::GetFileVersion(int& major, int& minor, int& revision) const
{
    const auto& [storedMajor, storedMinor, storedRevision] = mState->version;
    const bool isOld = storedMajor >= 1 && storedMajor <= 4;
    major = isOld ? 5 : storedMajor;
    minor = isOld ? 0 : storedMinor;
    revision = isOld ? 0 : storedRevision;
}

bool KNyxImporter::GetAxisInfo(KNyxAxisSystem* axisSystem, KNyxSystemUnit* systemUnit) const
{
    if (!axisSystem || !systemUnit)
        return false;
    *axisSystem = mState->file->axisSystem;
    *systemUnit = mState->file->systemUnit;
    return true;
}

bool KNyxImporter::GetStatistics(KNyxStatistics* statistics) const
{
    if (statistics)
        *statistics = mState->file->statistics;
    return statistics;
}

bool KNyxImporter::GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& width,
                                              double& height) const
{
    return mState->headerInfo.mDefaultRenderResolution.Get(cameraName, resolutionMode, width, height);
}

KNyxFileHeaderInfo* KNyxImporter::GetFileHeaderInfo() const { return &mState->headerInfo; }

/// False for other formats and when the file does not open.
bool KNyxImporter::FillOptionsInfo()
{
    if (!IsNYX())
        return false;
    if (!mState->file->hasOptionsInfo) {
        KNyxObjectOwner<KNyxStreamOptions> options = GetImportOptions();
        mState->file->hasOptionsInfo = options;
    }
    return mState->file->hasOptionsInfo;
}

int KNyxImporter::GetTakeCount() { return FillOptionsInfo() ? int(mState->file->takes.size()) : 0; }

KNyxTakeInfo* KNyxImporter::GetTakeInfo(int index)
{
    return index >= 0 && index < GetTakeCount() ? &mState->file->takes[size_t(index)] : nullptr;
}

KString KNyxImporter::GetCurrentTakeName()
{
    return FillOptionsInfo() ? mState->file->currentTake : KString();
}

KNyxDocumentInfo* KNyxImporter::GetSceneInfo()
{
    return FillOptionsInfo() ? static_cast<KNyxDocumentInfo*>(mState->file->sceneInfo) : nullptr;
}

// Options

KNyxStreamOptions* KNyxImporter::GetImportOptions(EStreamOptionsGeneration generation)
{
    return Run([&] { return ReadOptions(generation); });
}

KNyxStreamOptions* KNyxImporter::ReadOptions(EStreamOptionsGeneration generation)
{
    if (!mState->file->reader && !FileOpen(nullptr))
        return nullptr;
    KState::KOpenFile& file = *mState->file;
    KNyxObjectPtr<KNyxStreamOptions> options(file.reader->GetReadOptions(generation == eParseFile));
    if (!options && generation == eParseFile)
        FailAs(*file.reader);

    if (auto* native = dynamic_cast<KNyxStreamOptionsNyxReader*>(options.get())) {
        file.takes.clear();
        for (int i = 0; i < native->GetTakeInfoCount(); ++i)
            file.takes.push_back(*native->GetTakeInfo(i));
        file.sceneInfo.Reset();
        if (const KNyxDocumentInfo* info = native->GetDocumentInfo()) {
            file.sceneInfo.Reset(KNyxDocumentInfo::Create(GetNyxSdkManager(), ""));
            *file.sceneInfo = *info;
        }
        file.currentTake = native->GetCurrentTakeName() ? *native->GetCurrentTakeName() : KString();
    }
    return options.release();
}

KNyxStreamOptions* KNyxImporter::GetImportOptions(KNyx* fieldFile)
{
    return Run([&] {
        KNyxReaderNyx reader(*GetNyxSdkManager(), *this, mState->format);
        KNyxStreamOptions* options = fieldFile ? reader.GetReadOptions(fieldFile, true) : nullptr;
        if (!options)
            Fail(fieldFile ? eUnidentifiedError : eFileNotCreated);
        return options;
    });
}

void KNyxImporter::ReleaseImportOptions(KNyxStreamOptions* options)
{
    if (options)
        options->Destroy();
}

bool KNyxImporter::UpdateImportOptions(KNyxStreamOptions* options)
{
    return Run([&] {
        auto* reader = dynamic_cast<KNyxReaderNyx*>(mState->file->reader.get());
        const auto* native = dynamic_cast<KNyxStreamOptionsNyxReader*>(options);
        return reader && native && reader->RewriteSummary(*native);
    });
}

// Reading

bool KNyxImporter::Import(KNyxDocument* document, KNyxStreamOptions* options, IPathResolver* resolver)
{
    return !RefuseAtWork() && Run([&] { return Read(document, options, resolver); });
}

bool KNyxImporter::Read(KNyxDocument* document, KNyxStreamOptions* options, IPathResolver* resolver)
{
    const KImportRun run;
    if (!mState->file->reader && !FileOpen(nullptr))
        return false;
    KState::KOpenFile& file = *mState->file;
    KNyxReader& reader = *file.reader;
    // Some readers close their file after each read. Others never say that they have one open.
    if (file.wasRead && !reader.IsFileOpen() &&
        !OpenWith(reader, file.stream.get(), mFileName, mState->openFlags))
        return Fail(KNyxIOErrors::FromReaderOpen(reader.GetLastErrorID()), reader.GetLastErrorString());

    KNyxObjectOwner<KNyxStreamOptions> ownOptions;
    if (!options) {
        if (!IsNYX())
            ownOptions.Reset(reader.GetReadOptions(true)); // most formats have none
        else if (file.hasOptionsInfo)
            ownOptions.Reset(KNyxStreamOptionsNyxReader::Create(GetNyxSdkManager(), ""));
        else
            ownOptions.Reset(ReadOptions(eParseFile));
        if (!ownOptions && IsNYX())
            return false;
        options = ownOptions;
    }
    // The host may have changed the takes of this importer.
    auto* native = file.hasOptionsInfo ? dynamic_cast<KNyxStreamOptionsNyxReader*>(options) : nullptr;
    if (native) {
        native->ClearTakeInfos();
        for (const KNyxTakeInfo& take : file.takes)
            native->AddTakeInfo(take);
        native->SetCurrentTakeName(file.currentTake);
    }
    if (ownOptions && IsNYX())
        file.hasOptionsInfo = true;

    file.wasRead = true;
    auto* scene = KNyxCast<KNyxScene>(document);
    const bool joinsNodes = scene && !IsNYX() && HasNodes(*scene);
    if (joinsNodes)
        MoveTo(*scene, mFileName);
    const KObjectInUse use(document);
    const uint64_t firstId = KNyxObjectInternal::GetNextUniqueId();
    const bool isRead = reader.Read(document, options);
    if (document) {
        const std::vector<KString> folders = ListFolders(mFileName, *document);
        TakeMediaFolder(*document, resolver);
        if (isRead)
            CompleteDocumentInfo(*document);
        if (KNyxDocumentInfo* info = document->GetDocumentInfo()) {
            info->SrcDocumentUrl.Set(nyxURI(KCleanPath(mFileName)));
            info->SetWorkingFolder(platform::GetCurrentFolder());
        }
        NoteForeignFiles(*document, firstId, folders);
        if (joinsNodes && !mFileName.IsEmpty()) // a stream has no place, and its host may know these files
            KeepNewFiles(*document, firstId, folders);
    }
    reader.GetMessage(mMessage);
    return isRead || FailAs(reader);
}

void KNyxImporter::TakeMediaFolder(KNyxDocument& document, IPathResolver* resolver)
{
    KNyxProperty folder = document.FindProperty(kMediaFolder);
    if (!folder.IsValid())
        return;
    const KString path = folder.Get<KString>();
    folder.Destroy();
    GetNyxSdkManager()->GetXRefManager().AddXRefProject(KNyxXRefManager::sLastMediaProject, path);
    if (resolver)
        resolver->AddSearchPath(path);
}

void KNyxImporter::CompleteDocumentInfo(KNyxDocument& document)
{
    if (!document.GetDocumentInfo())
        document.SetDocumentInfo(KNyxDocumentInfo::Create(GetNyxSdkManager(), ""));
    KNyxDocumentInfo* info = document.GetDocumentInfo();
    const KNyxDocumentInfo* sceneInfo = mState->file->sceneInfo;
    if (!info || !sceneInfo)
        return;
    const nyxURI embeddedUrl = info->DocumentEmbeddedUrl.Get();
    *info = *sceneInfo;
    if (!embeddedUrl.ConvertToFileName().IsEmpty())
        info->DocumentEmbeddedUrl.Set(embeddedUrl);
    if (info->DocumentUrl.Get().ConvertToFileName().IsEmpty())
        info->DocumentUrl.Set(nyxURI(mFileName));
}

bool KNyxImporter::Import(KNyxDocument* document, KNyxStreamOptions* options, KNyx* fieldFile)
{
    if (!options || !fieldFile)
        return Fail(!options ? eStreamOptionsNotSet : eFileNotCreated);
    if (!KNyxCast<KNyxScene>(document))
        return Fail(eUnidentifiedError);
    return !RefuseAtWork() && Run([&] {
        const KImportRun run;
        const KObjectInUse use(document);
        KNyxReaderNyx reader(*GetNyxSdkManager(), *this, mState->format);
        const uint64_t firstId = KNyxObjectInternal::GetNextUniqueId();
        const bool isRead = reader.Read(document, options, fieldFile);
        NoteForeignFiles(*document, firstId,
                         ListFolders(fieldFile->GetFullFilePath(fieldFile->GetFilename()), *document));
        TakeMediaFolder(*document, nullptr);
        reader.GetMessage(mMessage);
        return isRead || Fail(eUnidentifiedError);
    });
}

} // namespace nyxsdk_cm_infra
