#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/export_options.h"
#include "nyxfilesdk/nyxioplugins/native/reading/embedding_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/image_converter.h"
#include "nyxfilesdk/utilities/images/tiff_file.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <map>
#include <memory>

// Media in the records of native files. A write packs them from the disk, and a read unpacks them beside the
// file.

namespace nyxsdk_cm_infra
{

struct KMediaInFile
{
    KString file;
    std::map<KString, KString> places; // by the names that the media had when they were stored
};
struct KMediaNotes : std::vector<KMediaInFile>
{};

namespace
{

KString GetFullName(KNyx& file) { return KFullPath(file.GetFullFilePath(file.GetFilename())); }

KMediaNotes& GetNotes(KNyxDocument& document)
{
    auto& notes = KNyxObjectInternal::Of(document).MakeExtras().mMediaNotes;
    if (!notes)
        notes = std::make_shared<KMediaNotes>();
    return *notes;
}

/// Offers the picture to the converters, one after the other.
bool AskConverters(const KNyxSdkManager& manager, KNyxImageConverter::EDirection direction, KString& fileName,
                   ImageConverterBuffer& picture)
{
    for (int i = 0; auto* converter = KNyxGetManagerSrc<KNyxImageConverter>(&manager, i); ++i) {
        if (converter->Convert(direction, fileName, picture))
            return true;
    }
    return false;
}

} // namespace

KPackedMedia::KPackedMedia(KNyxSdkManager& manager, const KString& fileName, KSources& sources)
    : mName(fileName), mContentFile(fileName), mOriginalName(fileName)
{
    if (GetIsRelativePath(fileName))
        mContentFile.Empty(); // it leads nowhere, and another picture may have the name in the working folder
    else
        Convert(manager);
    const KString stem = ChangeFileExtension(mName, "");
    const KString ending = mName.Mid(stem.GetLen());
    for (int number = 1; sources.try_emplace(mName, fileName).first->second != fileName; ++number)
        mName = stem + "_" + number + ending;
}

void KPackedMedia::Convert(const KNyxSdkManager& manager)
{
    ImageConverterBuffer picture;
    picture.SetOriginalFileName(mOriginalName);
    if (!AskConverters(manager, KNyxImageConverter::eToBuffer, mName, picture)) {
        mName = mOriginalName;
        return;
    }
    mIsOriginalFormat = picture.GetOriginalFormat();
    mOriginalName = picture.GetOriginalFileName();
    mContentFile = mName;
    if (picture.UseDataBuffer()) {
        // Under a name of its own: the user may have a file of the new name.
        mContentFile = GetTempNameInDir(kGetTempPath(), "nyx");
        mIsTemporary = true;
        if (!WriteToTif(mContentFile, true, picture)) {
            KFile::Remove(mContentFile);
            mContentFile.Empty();
        }
    }
}

KPackedMedia::~KPackedMedia()
{
    if (mIsTemporary && !mContentFile.IsEmpty())
        KFile::Remove(mContentFile);
}

KString UnpackMedia(KNyx& file, KNyxSdkManager& manager, const KString& storedName, const KString& path,
                    const KString& originalName)
{
    ImageConverterBuffer picture;
    picture.SetOriginalFileName(originalName);
    if (!ReadFromTif(path, picture, false))
        return path;
    // A converter writes wherever a name leads it, so it does that where no link can lie.
    const KScratchFolder scratch;
    if (scratch.GetPath().IsEmpty())
        return path;
    const KString oldName = ExtractFileName(path, true);
    const bool isTif = TestFileExtension(path, "tif") || TestFileExtension(path, "tiff");
    const KString tifPath = scratch.GetPath() + (isTif ? oldName : ChangeFileExtension(oldName, ".tif"));
    KString newPath = tifPath;
    if (!AskConverters(manager, KNyxImageConverter::eToPicture, newPath, picture)) {
        newPath = tifPath;
        if (isTif || !WriteToTif(newPath, false, picture))
            return path;
    }
    KNyxImpl& state = KNyxImpl::Of(file);
    if (newPath.View().starts_with(scratch.GetPath().View())) {
        const KString folder = state.GetExtractionDirectory(state.mMediaDirectory);
        const KString place = path.Mid(folder.GetLen());
        KString name = place.Left(place.GetLen() - oldName.GetLen()) + ExtractFileName(newPath, true);
        if (name != place)
            name = state.GetUnusedEmbeddedName(folder, name);
        KMediaFile converted(folder, name);
        if (!converted.CopyFrom(newPath))
            return path;
        newPath = converted.GetPath();
    }
    if (newPath != path && !state.mOlderPaths.contains(path.Buffer())) // which others may name
        KFile::Remove(path);
    state.mEmbeddedFiles[storedName.Buffer()] = newPath.Buffer();
    state.mEmbeddedPaths.try_emplace(newPath.Buffer(), 0);
    return newPath;
}

KString FindMedia(const KNyxObject& user, const KString& name)
{
    KString path;
    const KNyxXRefManager& xrefs = user.GetNyxSdkManager()->GetXRefManager();
    const bool isFound =
        !name.IsEmpty() && GetIsRelativePath(name) && xrefs.GetResolvedUrl(name, user.GetDocument(), path);
    return isFound ? path : name;
}

KString FindMovedFile(KRecordReader& in, const KString& name, const KString& way)
{
    if (name.IsEmpty())
        return name;
    const KString path = KFullPath(in.GetFile().GetFullFilePath(name)), ownPath = GetFullName(in.GetFile());
    const KString medium = GetPathInFolder(ChangeFileExtension(ownPath, ".qmd"),
                                           GetIsRelativePath(name) ? name : GetNameInMediaFolder(name));
    for (const KString& place : {way, name, medium}) {
        if (const KString found = place.IsEmpty() ? place : in.FindFile(place); !found.IsEmpty())
            return found == path ? name : found;
    }
    const KString moved = in.FindMovedFile(name);
    const KNyxDocumentInfo* info = in.GetDocument()->GetDocumentInfo();
    const bool wasSavedHere = info && KFullPath(info->DocumentUrl.Get().ConvertToFileName()) == ownPath;
    const bool isMereName = ExtractDirectory(moved) == ExtractDirectory(ownPath);
    return wasSavedHere && isMereName ? name : moved;
}

KString GetWay(KRecordWriter& out, const KNyxObject& user, const KString& name, const KString& relativeName)
{
    const KNyxXRefManager& xrefs = user.GetNyxSdkManager()->GetXRefManager();
    KString path = xrefs.GetFullUrl(name, user.GetDocument());
    if (!FileExist(path)) {
        const KString place = xrefs.GetFullUrl(relativeName, user.GetDocument());
        if (path.IsEmpty() || ExtractFileName(place, true) == ExtractFileName(path, true))
            path = place;
    }
    return path.IsEmpty() || GetIsRelativePath(path) ? path
                                                     : KString(out.GetFile().GetRelativeFilePath(path));
}

uint64_t GetMediaSize(const KString& path)
{
    platform::KFileStatus status;
    return platform::GetStatus(path, status) ? uint64_t(status.mSize) : 0;
}

bool GoesAlong(const KRecordWriter& out, const KString& path)
{
    return !out.mFolderAlong.IsEmpty() && path.View().starts_with((out.mFolderAlong + "/").View());
}

bool IsToBeEmbedded(const KRecordWriter& out, const KString& path)
{
    if (GoesAlong(out, path))
        return false;
    const bool fits = GetMediaSize(path) <= KNyxImpl::Of(out.GetFile()).mMostBytesOfArray;
    if (!fits)
        TellLeftBehind(out, path, "is larger than 2 GiB, so it can't be embedded");
    return fits;
}

void TellLeftBehind(const KRecordWriter& out, const KString& path, const char* reason)
{
    out.GetError().SetLastError(KNyxWriterErrors::eEmbeddedOutOfSpace,
                                "\"" + path + "\" " + reason + " and has to go along with the file");
}

void TellForeign(const KRecordWriter& out, const KString& path)
{
    TellLeftBehind(
        out, path,
        "is not known as a medium and lies elsewhere than the file that named it, so it is not embedded");
}

std::optional<KPackedMedia> PackMedia(KRecordWriter& out, const KNyxObject& user, const KString& path)
{
    if (path.IsEmpty() || !out.mOptions.embedsMedia || out.mHoldsMediaOnce)
        return std::nullopt;
    if (!out.GetFile().IsBinary()) {
        if (!out.Is(eVersion7) && FileExist(path)) // which has them in a section of their own
            TellLeftBehind(out, path, "can't be embedded, since text files before version 7 hold no media,");
        return std::nullopt;
    }
    if (!IsToBeEmbedded(out, path))
        return std::nullopt;
    if (!MayGoAlong(user, path)) {
        FileExist(path) ? TellForeign(out, path)
                        : out.GetError().SetLastErrorID(KNyxWriterErrors::eEmbeddedOutOfSpace);
        return std::nullopt;
    }
    return std::make_optional<KPackedMedia>(*out.GetDocument().GetNyxSdkManager(), path, out.mMediaSources);
}

bool WriteMediaFile(KRecordWriter& out, const std::optional<KPackedMedia>& media, KString name,
                    KString relativeName)
{
    KNyx& file = out.GetFile();
    if (media) {
        if (media->mName != media->mOriginalName)
            relativeName = file.GetRelativeFilePath(media->mName);
        name = media->mName;
    }
    bool hasContent = media && !media->mContentFile.IsEmpty();
    if (hasContent) {
        out.Put("Version", 101);
        out.Put("OriginalFormat", media->mIsOriginalFormat);
        out.Put("OriginalFilename", media->mOriginalName);
    }
    out.Put("Filename", name);
    out.Put("RelativeFilename", relativeName);
    if (hasContent) {
        file.FieldWriteBegin("Content");
        hasContent = file.FieldWriteEmbeddedFile(media->mContentFile, media->mContentFile);
        file.FieldWriteEnd();
    }
    if (media && !hasContent)
        out.GetError().SetLastErrorID(KNyxWriterErrors::eEmbeddedOutOfSpace);
    return hasContent;
}

bool ExtractMedia(KRecordReader& in, KString& name, KString& relativeName, bool* isCreated)
{
    const KString storedName = name;
    if (!in.GetFile().FieldReadEmbeddedFile(name, relativeName, "", isCreated))
        return false;
    if (in.Is(eVersion7)) // which has a section for the media of all objects
        return true;
    NoteMediumInFile(*in.GetDocument(), in.GetFile(), storedName, name);
    if (!FileExist(name))
        in.AddNotice(KString("The embedded file \"") + storedName + "\" was not extracted");
    return true;
}

bool ReadMediaContent(KRecordReader& in, KString& name, KString& relativeName, bool isOriginalFormat,
                      const KString& originalName)
{
    auto content = in.Open("Content");
    const KString storedName = name;
    // What is not made now was unpacked for another video, or is a file of the user's.
    bool isCreated = false;
    if (!content || !ExtractMedia(in, name, relativeName, &isCreated))
        return false;
    const KString extractedName = name;
    if (isCreated && !isOriginalFormat)
        name = UnpackMedia(in.GetFile(), in.GetManager(), storedName, extractedName, originalName);
    if (name != extractedName) {
        relativeName.Empty();
        NoteMediumInFile(*in.GetDocument(), in.GetFile(), storedName, name);
    }
    return true;
}

void NoteMediumInFile(KNyxDocument& document, KNyx& file, const KString& name, const KString& place)
{
    KMediaNotes& notes = GetNotes(document);
    if (const KString fullName = GetFullName(file); notes.empty() || notes.back().file != fullName)
        notes.push_back({fullName, {}});
    notes.back().places[KCleanPath(name)] = KCleanPath(place);
}

void BeginMediaOfFile(KNyxDocument& document, KNyx& file)
{
    GetNotes(document).push_back({GetFullName(file), {}});
}

void EndMediaOfFile(KNyxDocument& document, bool isWritten)
{
    KMediaNotes& notes = GetNotes(document);
    KMediaInFile written = std::move(notes.back());
    notes.pop_back();
    if (!isWritten)
        return;
    std::erase_if(notes, [&](const KMediaInFile& older) { return older.file == written.file; });
    if (!written.places.empty())
        notes.push_back(std::move(written));
}

void ShareMediaNotes(KNyxDocument& document, KNyxDocument& copy)
{
    GetNotes(document); // makes them
    KNyxObjectInternal::Of(copy).MakeExtras().mMediaNotes =
        KNyxObjectInternal::Of(document).MakeExtras().mMediaNotes;
}

namespace
{

template <class T>
void UnpackEach(KRecordReader& in, const char* record, const KRecordBody& body)
{
    while (auto block = in.OpenBlock(record))
        body.read(in, *T::Create(in.GetDocument(), ""));
}

struct KUnpackedMedia
{
    bool isWhole = false;
    std::map<KString, KString> places; // as KMediaInFile
};

/// Reads the media of a file once more, into a scene that is thrown away, and so puts them on the disk.
/// Nobody hears of that.
KUnpackedMedia UnpackAgain(KNyxSdkManager& manager, const KString& fileName)
{
    KNyx file;
    file.Nyx7Support(true);
    if (!file.ProjectOpen(fileName, nullptr) || !file.CheckPassword(KExportOptions().password))
        return {};
    file.ProjectSetXRefManager(&manager.GetXRefManager());
    KNyxImpl::Of(file).mIsOfScene = true;
    const KNyxObjectPtr<KNyxScene> scene(KNyxScene::Create(&manager, ""));
    KError error;
    const int version = file.GetFileVersionNumber();
    const ELayout layout = version >= 7000 ? eVersion7 : version >= 6000 ? eVersion6 : eEarly5;
    KRecordReader in(file, layout, manager, scene.get(), error);
    if (in.Is(eVersion7)) {
        ReadEmbeddedFiles(in);
    } else if (in.Is(eVersion6)) {
        auto section = in.OpenBlock("Objects");
        UnpackEach<KNyxVideo>(in, "Video", kVideoBody);
        UnpackEach<KNyxContainer>(in, "Container", kContainerBody);
        UnpackEach<KNyxBindingTable>(in, "BindingTable", kBindingTableBody);
    } else {
        ReadEarlyMedia(in);
    }
    const KMediaNotes& notes = GetNotes(*scene);
    return {!in.IsDamaged(), notes.empty() ? std::map<KString, KString>() : notes.back().places};
}

/// Finds the media of one document that are gone.
class KMediaFinder
{
public:
    KMediaFinder(KNyxSdkManager& manager, KMediaNotes& notes, const KString& newFile)
        : mManager(manager), mNotes(notes), mNewFile(newFile)
    {}
    ~KMediaFinder()
    {
        for (KMediaInFile& media : mNotes) {
            for (auto& [name, place] : mUnpacked[media.file].places)
                media.places[name] = place;
        }
    }

    /// Gives a name that leads nowhere the place of its file. False for all others, and without one.
    bool Find(const KNyxObject& user, KString& name)
    {
        const KNyxXRefManager& xrefs = mManager.GetXRefManager();
        KString path;
        if (name.IsEmpty() || xrefs.GetResolvedUrl(name, user.GetDocument(), path))
            return false;
        std::vector<KString> paths = {KCleanPath(name)};
        for (const KString& folder : GetIsRelativePath(name) ? GetFolders(user) : KFolders())
            paths.push_back(KFullPath(MakeFullPathNoClean(folder, name)));
        for (auto media = mNotes.rbegin(); media != mNotes.rend(); ++media) {
            const auto medium = std::ranges::find_if(media->places, [&](const auto& tried) {
                return std::ranges::find(paths, tried.first) != paths.end() ||
                       std::ranges::find(paths, tried.second) != paths.end();
            });
            const KString place = medium == media->places.end() ? KString() : Unpack(*media, *medium);
            if (place.IsEmpty())
                continue;
            const bool isNew = !xrefs.GetResolvedUrl(name, user.GetDocument(), path) || path != place;
            if (isNew)
                name = place;
            return isNew;
        }
        return false;
    }

    KString mLost; // what the new file would replace

private:
    /// Empty when the file doesn't hold it any more, or can't be read.
    KString Unpack(const KMediaInFile& media, const std::pair<const KString, KString>& medium)
    {
        const auto& [name, formerPlace] = medium;
        if (FileExist(formerPlace) || !FileExist(media.file))
            return FileExist(formerPlace) ? formerPlace : KString();
        const auto [file, isNew] = mUnpacked.try_emplace(media.file);
        if (isNew)
            file->second = UnpackAgain(mManager, media.file);
        const auto& [isWhole, places] = file->second;
        const auto place = places.find(name);
        if (place != places.end() && FileExist(place->second))
            return place->second;
        // A whole file without the medium was written by another scene.
        if ((place != places.end() || !isWhole) && media.file == mNewFile && mLost.Find(name) < 0)
            mLost += (mLost.IsEmpty() ? "\"" : ", \"") + name + "\"";
        return {};
    }

    KNyxSdkManager& mManager;
    KMediaNotes& mNotes;
    const KString mNewFile;
    std::map<KString, KUnpackedMedia> mUnpacked; // by their files, each of which is read once
};

} // namespace

KString BringBackMedia(KNyxDocument& document, const KString& newFile)
{
    const auto& extras = KNyxObjectInternal::Of(document).mExtras;
    const std::shared_ptr<KMediaNotes> notes = extras ? extras->mMediaNotes : nullptr;
    if (!notes || notes->empty())
        return {};
    KMediaFinder media(*document.GetNyxSdkManager(), *notes, newFile);
    document.ForEachHeld<KNyxDocument>([&](KNyxObject& object) {
        ChangeFileNames(object, [&](KString& name) { return media.Find(object, name); });
        // An instance gets a picture of its own where the library has lost it.
        if (auto* texture = KNyxCast<KNyxTexture>(&object); texture && !texture->HasOwnPicture()) {
            if (KString name = texture->GetFileName(); media.Find(object, name))
                texture->SetFileName(name);
        }
    });
    return media.mLost.IsEmpty() ? media.mLost
                                 : "The old file alone holds " + media.mLost +
                                       " and can't be read again. Save under another name";
}

} // namespace nyxsdk_cm_infra
