/*
 * Takes a document from an open field file to a finished one in the place of its predecessor.
 * FileCreate opens a new file beside the old one and clears the state of the previous run. Write
 * sends the events and prepares the document, then WriteToFieldFile writes the header and the
 * media settings and leaves the sections to WriteContent of the derived class. Errors of the field
 * file are carried over into mError, and Write refuses to start while one stands there. A caller's
 * field file skips the header, the summary and the replacement.
 */
#include "nyxfilesdk/nyxioplugins/native/native_writer.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/fields/field_header.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/io/options/stream_options.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/nyxioplugins/native/writing/prepared_document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/images/document_videos.h"

#include <optional>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

// Layouts other than these two share 5800, so the number alone does not tell the early layout from
// the later one. GetLayout of the version 5 reader looks for Definitions as well.
int GetFileVersion(ELayout layout) { return layout == eVersion7 ? 7000 : layout == eVersion6 ? 6100 : 5800; }

// Version 7 holds media even as text. The older layouts need a binary file for it, which is why
// KeepMedia can only warn for their texts.
bool CanHoldMedia(const KRecordWriter& out) { return out.Is(eVersion7) || out.GetFile().IsBinary(); }

/// Files know textures of layers by their nodes. PreprocessScene connects those of the written scene.
void ConnectTexturesOfOthers(KNyxDocument& outermost, const KNyxScene* written)
{
    // For a document that is no scene, written is null and none of the listed documents is
    // skipped.
    for (const KNyxDocument* document : ListDocuments(outermost)) {
        if (document != written)
            ConnectTexturesOfNodes(*document);
    }
}

} // namespace

KNativeWriter::KNativeWriter(KNyxSdkManager& manager, KNyxExporter* exporter, ELayout layout,
                             ESubFormat subFormat, int pluginId)
    : KNyxWriter(manager, pluginId), mSubFormat(subFormat), mExporter(exporter), mLayout(layout)
{}

KNativeWriter::~KNativeWriter() = default;

/// Takes over the error of the field file.
bool KNativeWriter::FailAs(const KNyx& file)
{
    // Two errors have a counterpart here and keep their meaning, the others become
    // eUnidentifiedError. The text of the file is kept in each case, and false lets callers return
    // this call directly.
    const KNyx::EError error = file.GetLastErrorID();
    mError.SetLastError(error == KNyx::eFileCorrupted    ? eFileCorrupted
                        : error == KNyx::eFileNotCreated ? eFileNotCreated
                                                         : eUnidentifiedError,
                        file.GetLastErrorString());
    return false;
}

bool KNativeWriter::FileCreate(char* name)
{
    // A leftover error would make Write refuse at once, and a leftover mIsWritten would make
    // WriteToFieldFile do so.
    mError.ClearLastError();
    mIsWritten = false;
    // The name of a folder would lead to a file beside it.
    const KString fileName = ExtractFileName(name, true);
    if (fileName.IsEmpty() || fileName == "." || fileName == "..")
        return Fail(eFileNotCreated);
    if (!mFile)
        mFile = std::make_unique<KNyx>();
    mFile->Nyx7Support(mLayout == eVersion7);
    mFile->SetIsBeforeVersion6(mLayout == eEarly5);
    // Both eBinary and eEncrypted count as binary, and only eEncrypted sets the last argument. An
    // encrypted file of version 6 thus gets 6100, true, true.
    return mFile->ProjectCreateBesideOld(KFullPath(name), this, GetFileVersion(mLayout), mSubFormat != eText,
                                         mSubFormat == eEncrypted) ||
           FailAs(*mFile);
}

bool KNativeWriter::FileClose()
{
    if (!mFile)
        return Fail(eFileNotOpened);
    // Replacing the old file is not done here but in WriteToFieldFile. From now on IsFileOpen is
    // false, until FileCreate makes a new KNyx.
    mFile = nullptr;
    return true;
}

KNyxStreamOptions* KNativeWriter::CreateWriteOptions()
{
    return KNyxStreamOptionsNyxWriter::Create(&mManager, "");
}

bool KNativeWriter::PreprocessScene(KNyxScene& scene)
{
    ConnectMaterialsOfNodes(scene);
    ConnectTexturesOfNodes(scene);
    return true;
}

bool KNativeWriter::Write(KNyxDocument* document, KNyxStreamOptions* options)
{
    if (!document)
        return Fail(eInvalidDocumentHandle);
    // An error left by FileCreate or by an earlier Write ends the call before any event is sent.
    if (mError.GetLastErrorID() != eNoError)
        return false;
    // Listeners may still change the document here, as nothing has been collected or converted
    // yet.
    EmitDocumentEvent(*document, KNyxEventPreExport(document));
    auto* scene = KNyxCast<KNyxScene>(document);
    const bool hasPlugins = scene && mLayout == eVersion6;
    if (hasPlugins)
        PluginsWriteBegin(*scene);
    bool isWritten;
    {
        // Lives only for this block, so that its members are destroyed before the plug-ins,
        // PostprocessScene and the listeners of the end get their turn.
        KPreparedDocument prepared;
        prepared.belongings.AddBelongings(*document);
        ConnectTexturesOfOthers(*document, scene);
        if (scene) {
            for (int i = 0; auto* geometry = scene->GetSrcObject<KNyxGeometry>(i); ++i)
                prepared.materials.emplace_back(*geometry);
            PreprocessScene(*scene);
        }
        if (mLayout == eVersion7 && !prepared.assets.emplace(mManager).ExportAssetReferences(*document))
            return Fail(eInvalidDocumentHandle, "The asset library failed");
        isWritten = WriteToFieldFile(document, options, nullptr, &prepared);
    }
    // In version 7 a failed file ends the call here. The older layouts still run the closing steps
    // below and return false after them.
    if (!isWritten && mLayout == eVersion7)
        return false;
    if (hasPlugins)
        PluginsWriteEnd(*scene);
    if (scene)
        PostprocessScene(*scene);
    EmitDocumentEvent(*document, KNyxEventPostExport(document));
    return isWritten;
}

bool KNativeWriter::WriteToFieldFile(KNyxDocument* document, KNyxStreamOptions* options, KNyx* file,
                                     KPreparedDocument* prepared)
{
    if (!document)
        return Fail(eInvalidDocumentHandle);
    // Only these two classes of options are accepted. Null options fail both casts and so end in
    // eStreamOptionsNotSet.
    const bool isMotionAlone = dynamic_cast<KNyxStreamOptionsMotionWriter*>(options);
    if (!isMotionAlone && !dynamic_cast<KNyxStreamOptionsNyxWriter*>(options))
        return Fail(eStreamOptionsNotSet);
    const bool isOwnFile = !file;
    if (isOwnFile && !(file = mFile.get()))
        return Fail(eFileNotCreated);
    // The exchange sets the mark and returns its old value: the first call gets false and goes on,
    // a second one for the same file gets true and fails.
    if (isOwnFile && std::exchange(mIsWritten, true))
        return Fail(eFileNotCreated, "The file is already written");

    // Stands in when the caller prepared nothing, so that WriteContent can rely on a reference.
    KPreparedDocument unprepared;
    prepared = prepared ? prepared : &unprepared;
    KRecordWriter out(*file, mLayout, *document, mError);
    if (const auto* nativeOptions = dynamic_cast<KNyxStreamOptionsNyxWriter*>(options))
        out.mFolderAlong = nativeOptions->mFolderAlong;
    const bool isForArchive = !out.mFolderAlong.IsEmpty(); // and gone afterwards, with its media folder
    if (isMotionAlone) {
        out.mOptions.KeepMotionAndRigs();
        // Set after KeepMotionAndRigs, so that motion is written whatever that call leaves here.
        out.mOptions.animation = true;
        out.mOptions.embedsMedia = false;
    }
    WriteHeader(out);
    // WriteHeader leaves a caller's file alone, so an error which that file brought along is also
    // caught here.
    if (file->GetLastErrorID() != KNyx::eNoError)
        return FailAs(*file);
    // Paired with EndMediaOfFile below. A return between the two would leave it out.
    BeginMediaOfFile(*document, *file);
    if (mLayout != eEarly5) // which lists its media itself
        ConnectAllVideos(*document);
    if (mLayout != eVersion7) // which brings more into the document first
        KeepMedia(out);
    WriteContent(out, *prepared);
    // An error that the file already has is not overwritten. This must come before
    // ProjectReplaceOld, since a file with an error must not replace the old one.
    if (prepared->missingContent.IsAny() && file->GetLastErrorID() == KNyx::eNoError)
        file->GetError().SetLastError(KNyx::eFileNotCreated, KMissingContent::kText);
    const bool isWritten = isOwnFile ? file->ProjectReplaceOld() : file->GetLastErrorID() == KNyx::eNoError;
    EndMediaOfFile(*document, isWritten && !isForArchive);
    if (isWritten)
        return true;
    // The code is the same for all failures at this point, so the text has to tell the cause. It
    // is taken from the file unless it merely says that no space is left.
    Fail(eOutOfDiskSpace);
    const char* text = file->GetLastErrorString();
    if (KString::ViewOf(text) != KString::ViewOf(file->GetError().GetErrorString(KNyx::eNoSpaceLeft)))
        mError.SetLastErrorString(text);
    return false;
}

void KNativeWriter::WriteHeader(KRecordWriter& out)
{
    if (&out.GetFile() != mFile.get())
        return;
    KNyxFileHeaderInfo ownInfo;
    // The exporter's information is changed in place, so the version and the cleared time stamp
    // flag stay in it after the call.
    KNyxFileHeaderInfo* info = mExporter ? mExporter->GetFileHeaderInfo() : &ownInfo;
    info->mFileVersion = GetFileVersion(mLayout);
    info->mCreationTimeStampPresent = false;
    mFile->ProjectWriteHeader(info);
}

void KNativeWriter::KeepMedia(KRecordWriter& out)
{
    if (&out.GetFile() != mFile.get())
        return;
    const KString fileName = KFullPath(mFile->GetFullFilePath(mFile->GetFilename()));
    // An exporter does it before the document gets its new place.
    if (const KString text = mExporter ? KString() : BringBackMedia(out.GetDocument(), fileName);
        !text.IsEmpty())
        mFile->GetError().SetLastError(KNyx::eFileNotCreated, text);
    if (out.mOptions.embedsMedia)
        return;
    KString name;
    // One private copy is enough to decide. If there are several, the last one found gives its
    // name to the warning.
    out.GetDocument().ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
        for (const KNyxProperty& property : KNyxXRefManager::GetUrlProperties(object)) {
            if (const KString path = property.Get<KString>(); IsPrivateCopy(path))
                name = path;
        }
    });
    if (name.IsEmpty())
        return;
    // Embedding is switched on although the options left it off, because a path into a temporary
    // folder is no use to a later reader. A version 6 text can only get the warning.
    if (CanHoldMedia(out))
        out.mOptions.embedsMedia = true;
    else
        WarnOfLoss(out.GetDocument(), "\"" + name + "\" lies in a temporary folder, and texts hold no media");
}

void KNativeWriter::EndWithSummary(KRecordWriter& out)
{
    if (&out.GetFile() != mFile.get())
        return;
    // Asked before the section is closed, because afterwards it is no longer the current one.
    const bool hasPassword = mFile->IsPasswordProtected(); // of the section
    mFile->ProjectCloseSection();
    if (out.GetScene())
        WriteSummary(out, *out.GetScene(), hasPassword);
}

} // namespace nyxsdk_cm_infra
