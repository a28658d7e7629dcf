#include "nyxfilesdk/io/exporter.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/io/out_of_memory.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/nyx5_writer.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>
#include <cmath>

namespace nyxsdk_cm_infra
{

namespace
{

/// Gives the document the place of its new file. What is missing before that is missing afterwards.
void MoveTo(KNyxDocument& document, KNyxDocumentInfo& info, const KString& fileName)
{
    const nyxURI place(fileName);
    const KString workingFolder = platform::GetCurrentFolder();
    const bool staysInPlace = info.DocumentUrl.Get() == place && info.SrcDocumentUrl.Get() == place &&
                              (!GetIsRelativePath(fileName) || info.GetWorkingFolder() == workingFolder);
    if (staysInPlace && std::ranges::none_of(ListDocuments(document), [](const KNyxDocument* next) {
            const KNyxDocumentInfo* inner = next->GetDocumentInfo();
            return inner && !inner->DocumentEmbeddedUrl.Get().ConvertToFileName().IsEmpty();
        }))
        return;
    const KKeptFiles files(document);
    info.SrcDocumentUrl.Set(place);
    info.DocumentUrl.Set(place);
    info.SetWorkingFolder(workingFolder);

    // Readers of the new file don't know where the media of the old file were put.
    const KNewMediaFolder none(document, "");
    files.Keep();
    files.NameCopies();
}

/// After a failure the document has its former names again, from which its media are found.
bool WriteAs(const KString& fileName, KNyxWriter& writer, KNyxDocument& document, KNyxStreamOptions* options)
{
    const KNyxWeakPointer<KNyxDocumentInfo> info = document.GetDocumentInfo();
    if (!info)
        return writer.Write(&document, options);
    const nyxURI formerSource = info->SrcDocumentUrl.Get(), formerUrl = info->DocumentUrl.Get();
    const KString workingFolder = info->GetWorkingFolder();
    // Names count from the former place until then.
    if (const KString text = BringBackMedia(document, KFullPath(fileName)); !text.IsEmpty()) {
        writer.GetError().SetLastError(KNyxWriter::eFileNotCreated, text);
        return false;
    }
    const auto moveBack = [&] {
        if (!info)
            return;
        info->SrcDocumentUrl.Set(formerSource);
        info->DocumentUrl.Set(formerUrl);
        info->SetWorkingFolder(workingFolder);
    };
    try {
        MoveTo(document, *info, fileName);
        if (writer.Write(&document, options))
            return true;
    } catch (...) { // there was no memory, or a listener failed
        moveBack();
        throw;
    }
    moveBack();
    return false;
}

} // namespace

NYX_REGISTER_CLASS(KNyxExporter)

struct KNyxExporter::KState
{
    int format = 0;
    KString version;
    KNyxSceneRenamer::ERenamingMode renamingMode = {};
    double resamplingRate = 0;
    KNyxFileHeaderInfo headerInfo;
    std::unique_ptr<KNyxWriter> writer;
};

KNyxExporter::KNyxExporter(KNyxSdkManager& manager, const char* name)
    : KNyxIO(manager, name), mState(std::make_unique<KState>())
{
    mState->format = manager.GetIOPluginRegistry()->GetNativeWriterFormat();
}

KNyxExporter::~KNyxExporter() = default;

void KNyxExporter::Destruct(bool recursive, bool dependents)
{
    FileClose();
    KNyxIO::Destruct(recursive, dependents);
}

template <class Work>
auto KNyxExporter::Run(Work work)
{
    const KEndingGuard guard;
    const KObjectInUse use(this);
    return RunWithMemoryReserve(
        mError, [this] { FileClose(); }, work);
}

int KNyxExporter::GetFileFormat() const { return mState->format; }

void KNyxExporter::SetFileFormat(int format)
{
    if (format != mState->format)
        FileClose(); // a writer that was asked for its options
    mState->format = format;
}

bool KNyxExporter::IsNYX() const
{
    return GetNyxSdkManager()->GetIOPluginRegistry()->WriterIsNYX(mState->format);
}

const char* const* KNyxExporter::GetCurrentWritableVersions() const
{
    return GetNyxSdkManager()->GetIOPluginRegistry()->GetWritableVersions(mState->format);
}

bool KNyxExporter::SetFileExportVersion(const KString& version, KNyxSceneRenamer::ERenamingMode mode)
{
    mState->version = version;
    mState->renamingMode = mode;
    return !mState->writer || PrepareWriter();
}

void KNyxExporter::SetResamplingRate(double rate) { mState->resamplingRate = rate; }

void KNyxExporter::SetDefaultRenderResolution(const KString& cameraName, const KString& resolutionMode,
                                              double width, double height)
{
    if (!resolutionMode.IsEmpty() && width > 0 && height > 0)
        mState->headerInfo.mDefaultRenderResolution = {true, cameraName, resolutionMode, width, height};
}

KNyxFileHeaderInfo* KNyxExporter::GetFileHeaderInfo() const { return &mState->headerInfo; }

void KNyxExporter::Reset()
{
    FileClose();
    mMessage.Empty();
    mError.ClearLastError();
    mState->headerInfo.mDefaultRenderResolution.Reset();
}

void KNyxExporter::FileClose() { mState->writer = nullptr; }

bool KNyxExporter::Initialize(const char* fileName)
{
    if (RefuseAtWork())
        return false;
    mFileName.Empty(); // after a failure no export may go to the file of before
    return Run([&] {
        Reset();
        return KNyxIO::Initialize(fileName);
    });
}

bool KNyxExporter::MakeWriter()
{
    KNyxSdkManager& manager = *GetNyxSdkManager();
    const KNyxIOPluginRegistry& registry = *manager.GetIOPluginRegistry();
    if (!mState->writer)
        mState->writer.reset(registry.CreateWriter(manager, *this, mState->format));
    if (mState->writer)
        return true;
    KString text = KString("There is no writer for file format ") + mState->format;
    if (const char* description = registry.GetWriterFormatDescription(mState->format))
        text += KString(", \"") + description + "\"";
    return Fail(eFileNotCreated, text + ": choose another one with SetFileFormat");
}

bool KNyxExporter::PrepareWriter()
{
    KNyxWriter& writer = *mState->writer;
    writer.SetRenamingMode(mState->renamingMode);
    if (std::abs(mState->resamplingRate) > 1e-10)
        writer.SetResamplingRate(mState->resamplingRate);
    return writer.SetFileExportVersion(mState->version);
}

bool KNyxExporter::FileCreate()
{
    if (mFileName.IsEmpty())
        return Fail(eUninitializedFileName);
    if (!MakeWriter())
        return false;
    KNyxWriter& writer = *mState->writer;
    if (writer.FileCreate(mFileName))
        return true;
    Fail(KNyxIOErrors::FromWriterCreate(writer.GetLastErrorID()), writer.GetLastErrorString());
    FileClose();
    return false;
}

bool KNyxExporter::Export(KNyxDocument* document, KNyxStreamOptions* options)
{
    return !RefuseAtWork() && Run([&] { return Write(document, options); });
}

bool KNyxExporter::Write(KNyxDocument* document, KNyxStreamOptions* options)
{
    KNyxDocumentInfo* info = document ? document->GetDocumentInfo() : nullptr;
    KNyxObjectOwner<KNyxStreamOptions> ownOptions;
    if (!options && IsNYX()) {
        auto* native = KNyxStreamOptionsNyxWriter::Create(GetNyxSdkManager(), "");
        if (info) {
            native->SetDocumentInfo(KNyxDocumentInfo::Create(GetNyxSdkManager(), ""));
            *native->GetDocumentInfo() = *info;
        }
        options = native;
        ownOptions.Reset(options);
    }
    const bool isNative = IsNYX();
    const KString nativeFile = document ? GetNativeFile(*document) : KString();
    if (!FileCreate())
        return Fail(eFileNotCreated, GetLastErrorString());
    KNyxWriter& writer = *mState->writer;
    if (!options) {
        options = writer.GetWriteOptions();
        ownOptions.Reset(options);
    }
    PrepareWriter();

    // What listeners choose meanwhile is for the next file.
    const std::unique_ptr<KNyxWriter> owner = std::move(mState->writer);
    if (!document)
        writer.GetError().SetLastErrorID(KNyxWriter::eInvalidDocumentHandle);
    const KObjectInUse use(document);
    const bool isWritten = document && WriteAs(KCleanPath(mFileName), writer, *document, options);
    if (isWritten && !isNative)
        KeepNativeFile(*document, nativeFile);
    // Every failed write has the same number. The text tells them apart.
    const KString text = writer.GetLastErrorString();
    if (!isWritten)
        Fail(eOutOfDiskSpace, text.IsEmpty() ? mError.GetErrorString(eUnidentifiedError) : text.Buffer());
    else if (writer.GetLastErrorID() == KNyxWriter::eEmbeddedOutOfSpace)
        Fail(eEmbeddedOutOfSpace, text);
    writer.GetMessage(mMessage);
    FileClose();
    return isWritten;
}

KNyxStreamOptions* KNyxExporter::GetExportOptions()
{
    return Run([&] {
        KNyxStreamOptions* options = MakeWriter() ? mState->writer->GetWriteOptions() : nullptr;
        if (!options && mState->writer)
            Fail(eUnidentifiedError);
        return options;
    });
}

void KNyxExporter::ReleaseExportOptions(KNyxStreamOptions* options)
{
    if (options)
        options->Destroy();
}

KNyxStreamOptions* KNyxExporter::GetExportOptions(KNyx* fieldFile)
{
    return Run([&] {
        KNyxWriterNyx writer(*GetNyxSdkManager(), this, mState->format);
        KNyxStreamOptions* options = fieldFile ? writer.GetWriteOptions(fieldFile) : nullptr;
        if (!options)
            Fail(fieldFile ? eUnidentifiedError : eFileNotCreated);
        return options;
    });
}

bool KNyxExporter::Export(KNyxDocument* document, KNyxStreamOptions* options, KNyx* fieldFile)
{
    if (!options || !fieldFile)
        return Fail(!options ? eStreamOptionsNotSet : eFileNotCreated);
    return !RefuseAtWork() && Run([&] {
        const KObjectInUse use(document);
        KNyxWriterNyx writer(*GetNyxSdkManager(), this, mState->format);
        const bool isWritten = writer.Write(document, options, fieldFile);
        writer.GetMessage(mMessage);
        return isWritten ||
               Fail(eOutOfDiskSpace, *writer.GetLastErrorString() ? writer.GetLastErrorString() : nullptr);
    });
}

} // namespace nyxsdk_cm_infra
