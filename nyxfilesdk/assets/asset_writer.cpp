/*
 * Exports a library through a KNyxExporter, alone or with copies of its media, and packs such a
 * file into an archive. The three ways to write a library meet in ExportLibrary and differ in the
 * copier they hand over. Copying changes properties of the caller's library, so the callers that
 * copy hold guards around the export that bring the former values back. The packaged form exports
 * into a scratch folder first and packs the result from there.
 */
#include "nyxfilesdk/assets/asset_writer.h"

#include "nyxfilesdk/assets/package.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/utilities/images/document_videos.h"
#include "nyxfilesdk/utilities/images/video.h"
#include "nyxfilesdk/utilities/xref_copy.h"

#include <optional>

namespace nyxsdk_cm_infra
{
namespace
{

// Warns about files that the copier can't find. Empty URLs, the property "swatch", and description
// URLs that contain ".mi" pass silently: a missing "wood.mi" in DescRelativeURL gives no warning,
// a missing "wood.txt" there does.
class KNyxMissingUrlHandlerAsset : public KNyxProcessorXRefCopy::KNyxMissingUrlHandler
{
    void MissingUrl(KString& url, KNyxProperty& property) override
    {
        const std::string_view name = property.GetName();
        const bool isDescription = name == "DescAbsoluteURL" || name == "DescRelativeURL";
        if (url.IsEmpty() || name == "swatch" || (isDescription && url.Find(".mi") >= 0))
            return;
        if (KNyxLogMsg* message = KNyxLogMsg::CreateWarningLogMsg(
                "{object}.{property}: File \"{file}\" not found, couldn't copy to asset library.")) {
            message->Add("object", property.GetNyxObject()->GetName())
                .Add("property", property.GetHierarchicalName().Buffer())
                .Add("file", url.Buffer());
            property.GetNyxObject()->EmitMessage(message);
        }
    }
};

/// An export gives a document the name of its file, and names its pictures as seen from there. This brings
/// the former names back.
class KKeptFileNames
{
public:
    explicit KKeptFileNames(KNyxDocument& document) : mInfo(document.GetDocumentInfo())
    {
        if (mInfo) {
            mUrl = mInfo->DocumentUrl.Get();
            mSourceUrl = mInfo->SrcDocumentUrl.Get();
            mWorkingFolder = mInfo->GetWorkingFolder();
        }
        // The relative names are taken now, because both the copier and the export may change them
        // before the destructor runs.
        for (const KNyxDocument* next : ListDocuments(document)) {
            for (int i = 0; auto* video = next->GetSrcObject<KNyxVideo>(i); ++i)
                mVideos.emplace_back(video, video->GetRelativeFileName());
        }
    }
    ~KKeptFileNames()
    {
        if (mInfo) {
            mInfo->DocumentUrl.Set(mUrl);
            mInfo->SrcDocumentUrl.Set(mSourceUrl);
            mInfo->SetWorkingFolder(mWorkingFolder);
        }
        for (const auto& [video, relativeName] : mVideos) {
            // The pointers are weak, so a video that was destroyed in the meantime is passed over.
            if (video)
                video->SetRelativeFileName(relativeName);
        }
    }

private:
    KNyxWeakPointer<KNyxDocumentInfo> mInfo;
    nyxURI mUrl;
    nyxURI mSourceUrl;
    KString mWorkingFolder;
    std::vector<std::pair<KNyxWeakPointer<KNyxVideo>, KString>> mVideos;
};

} // namespace

// A null copier means that no media are copied. With one, the media go into the ".qmd" folder
// beside the file, and eGoAlong also tells the native writer of that folder. The caller keeps the
// copier and undoes its changes.
bool KNyxAssetWriter::ExportLibrary(KNyxLibrary& library, const KString& fileName,
                                    KNyxProcessorXRefCopy* copier, EMedia media)
{
    const KNyxObjectOwner exporter(KNyxExporter::Create(mManager, ""));
    if (!exporter)
        return false;
    if (!exporter->Initialize(fileName)) {
        mError = exporter->GetError();
        return false;
    }

    const KNyxIOPluginRegistry& registry = *mManager->GetIOPluginRegistry();
    const size_t dot = fileName.View().rfind('.');
    // "lib" and "lib.nyx" go by description, since several native formats share that extension:
    // with ASCII on and the version 6 format off, this looks for "NYX 7.0 ascii (*.nyx)".
    // "lib.OBJ" goes by its extension, as "obj". If no writer is found, the native one is used.
    const bool goesByDescription = dot == std::string_view::npos || fileName.View().ends_with(".nyx");
    const KString description =
        KString(mUseNyx6Format ? "NYX " : "NYX 7.0 ") + (mUseASCIIFormat ? "ascii" : "binary") + " (*.nyx)";
    const int format = goesByDescription ? registry.FindWriterIDByDescription(description)
                                         : registry.FindWriterIDByExtension(fileName.Mid(dot + 1).Lower());
    exporter->SetFileFormat(format < 0 ? registry.GetNativeWriterFormat() : format);
    exporter->SetFileExportVersion("NYX200900v7", KNyxSceneRenamer::eNoRenaming);

    // These come first, since to ask for the options of version 7 sets the last three and the list, too.
    std::vector<KString> skippedProperties;
    for (const KExportOptions former; const auto& name : former.skippedProperties)
        skippedProperties.push_back(name.GetValue());
    // Declared before the scoped settings, so it runs after they have ended and has the last word
    // on the list.
    const KAtEnd restoreList{
        [&] { SetSkippedProperties(KNyxIOSettings::IOSettingsRef(), skippedProperties); }};
    const ScopedIOSettings on({"Material", "Texture", "Shape", "Gobo", "Embed_Asset_Lib",
                               "Embed_Asset_Extern", "EMBEDDED", "COLLAPSE EXTERNALS", "Compress_Arrays"},
                              true, GetExportOptionPath(""));
    const ScopedIOSettings off({"Animation", "Global_Settings"}, false, GetExportOptionPath(""));
    const KNyxObjectOwner options(exporter->GetExportOptions());
    // Set once more, because asking for the options just above may have changed it.
    KNyxIOSettings::IOSettingsRef().SetBoolProp(GetExportOptionPath("EMBEDDED"), true);
    if (auto* dataOptions = KNyxCast<KNyxStreamOptionsQELDataWriter>(options)) {
        dataOptions->SetReadOnly(true);
        // Both must hold: a system library that is saved under another name isn't marked as one.
        if (library.IsSystemLibrary() && fileName.Find("assetlibrary_base.hlvrlib") >= 0)
            dataOptions->SetSystemLib(true);
    }
    // Has to follow GetExportOptions, which writes the same list. restoreList undoes this as well.
    if (goesByDescription && mUseNyx6Format)
        SetSkippedProperties(KNyxIOSettings::IOSettingsRef());

    KNyxMissingUrlHandlerAsset reporter;
    // Stays alive until the function returns, so the names it gives hold during the export.
    std::optional<KNewMediaFolder> mediaFolder;
    if (copier) {
        copier->OutputDirectory.Set(ChangeFileExtension(KFullPath(fileName), ".qmd"));
        // Without the tracking, the revert guards of the callers would have no changes to undo.
        copier->TrackUpdatedProperties.Set(true);
        copier->mMissingUrlHandler = mReportMissingAssets ? &reporter : nullptr;
        copier->ProcessCollection(&library);
        // The reporter ends with this function but the copier does not, so the pointer must not
        // stay behind.
        copier->mMissingUrlHandler = nullptr;
        // Copied media are named as seen from there. The former folder may hold other files of these names.
        mediaFolder.emplace(library, copier->OutputDirectory.Get());
        if (auto* native = KNyxCast<KNyxStreamOptionsNyxWriter>(options); native && media == eGoAlong)
            native->mFolderAlong = copier->OutputDirectory.Get();
    }
    const bool isWritten = exporter->Export(&library, options);
    // Taken after success and failure alike, so an error of an earlier call doesn't linger.
    mError = exporter->GetError();
    return isWritten;
}

bool KNyxAssetWriter::WriteReferenceLibrary(KNyxLibrary& library, const char* fileName)
{
    return ExportLibrary(library, fileName, nullptr);
}

bool KNyxAssetWriter::WriteStandaloneLibrary(KNyxLibrary& library, const char* fileName)
{
    KNyxObjectOwner<KNyxProcessorXRefCopy> copier;
    // A system library gets the general copier. For a user library, external assets stay where
    // they are, while those with absolute URLs are copied.
    if (library.IsSystemLibrary()) {
        copier.Reset(KNyxProcessorXRefCopy::Create(mManager, ""));
    } else if (auto* forUser = KNyxProcessorXRefCopyUserLibrary::Create(mManager, "")) {
        forUser->CopyExternalAssets.Set(false);
        forUser->CopyAbsoluteUrlAssets.Set(true);
        copier.Reset(forUser);
    }
    if (!copier)
        return false;
    copier->ForceCopy.Set(false);
    // Comes before the copying, which only handles the files of videos: a texture without one
    // would be left out.
    ConnectAllVideos(library);
    // Users go on editing their own files, and the next library is to have these.
    const KNyxProcessorXRefCopy::KNyxAutoRevertPropertyChanges revert(copier);
    return ExportLibrary(library, fileName, copier);
}

bool KNyxAssetWriter::WritePackagedReferenceLibrary(KNyxLibrary& library, const char* archiveName)
{
    const KScratchFolder scratch;
    const KNyxObjectOwner copier(KNyxProcessorXRefCopyUserLibrary::Create(mManager, ""));
    if (scratch.GetPath().IsEmpty() || !copier)
        return false;
    copier->CopyAbsoluteUrlAssets.Set(true);
    copier->CopyAllAssets.Set(library.IsSystemLibrary());
    // The archive's first entry gets this name. The media folder beside it has the same name with
    // ".qmd", which is how packing finds it.
    const KString fileName = GetTempName(scratch.GetPath(), "wvt") + ".nyx";
    // Only videos have their files copied, so they learn the names of the textures first.
    ConnectAllVideos(library);
    // The guards end in reverse order: first the copier's changes are reverted, then the names are
    // set back. So the names have the last word.
    const KKeptFileNames keptNames(library);
    const KNyxProcessorXRefCopy::KNyxAutoRevertPropertyChanges revert(copier);
    // Nothing is packed after a failed export, and mError then keeps the exporter's error.
    return ExportLibrary(library, fileName, copier, eGoAlong) &&
           PackageReferenceLibrary(fileName, archiveName);
}

bool KNyxAssetWriter::PackageReferenceLibrary(const char* libraryFileName, const char* archiveName)
{
    // "lib" becomes "lib.nyz", while "lib.zip" stays as it is.
    const bool hasExtension = !ExtractFileExtension(archiveName).IsEmpty();
    mError = WritePackage(libraryFileName, KString(archiveName) + (hasExtension ? "" : ".nyz"));
    return mError.GetLastErrorID() < 0;
}

} // namespace nyxsdk_cm_infra
