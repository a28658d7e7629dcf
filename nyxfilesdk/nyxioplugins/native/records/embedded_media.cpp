#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/image_converter.h"
#include "nyxfilesdk/utilities/images/tiff_file.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <memory>

// Media in the records of native files. A write packs them from the disk, and a read unpacks them beside the
// file. Somebody may remove these copies, so each object remembers which file holds what it uses
// (KMediaInFiles): no save may replace the only one that has a medium.

namespace nyxsdk_cm_infra
{
namespace
{

/// Whether this process has left any medium in its file. Else no save needs to look for them.
std::atomic<bool> gIsAnyLeft = false;

std::atomic<uint64_t> gLastTurn = 0;

/// That a medium is known to be in. Some hosts save under a new name every few minutes.
constexpr size_t kMostFiles = 8;

/// False without a folder.
bool LiesIn(const KString& path, const KString& folder)
{
    return !folder.IsEmpty() && path.View().starts_with(folder.View());
}

KMediaInFiles& GetMediaInFiles(KNyxObject& user)
{
    auto& media = KNyxObjectInternal::Of(user).MakeExtras().mMediaInFiles;
    if (!media)
        media = std::make_shared<KMediaInFiles>();
    gIsAnyLeft = true;
    return *media;
}

/// Calls the function with what each object was left with.
template <class Function>
void ForEachMediaInFiles(const KNyxDocument& document, Function function)
{
    auto visit = [&](const KNyxObject& object) {
        const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
        if (extras && extras->mMediaInFiles)
            function(*extras->mMediaInFiles);
    };
    visit(document);
    document.ForEachHeld<KNyxDocument>(visit);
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
        const KString folder =
            LiesIn(path, state.mPrivateDirectory) ? state.mPrivateDirectory : state.mMediaDirectory;
        const KString place = path.Mid(folder.GetLen());
        KString name = place.Left(place.GetLen() - oldName.GetLen()) + ExtractFileName(newPath, true);
        if (name != place)
            name = state.GetUnusedEmbeddedName(folder, name);
        KMediaFile converted(folder, name);
        if (!converted.CopyFrom(newPath, &state.mFilesOfOthers))
            return path;
        newPath = converted.GetPath();
    }
    const bool isOfOthers =
        state.mOlderPaths.contains(path.Buffer()) || platform::IsLink(state.mMediaDirectory);
    if (newPath != path && !isOfOthers)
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

bool IsRelativeNameOf(const KNyxObject& user, const KString& relativeName, const KString& path)
{
    return GetIsRelativePath(relativeName) &&
           std::ranges::any_of(KNyxXRefManager::GetFolders(user.GetDocument()), [&](const KString& folder) {
               return MakeFullPath(folder, relativeName) == path;
           });
}

size_t CountStepsUp(const KString& relativeName) { return relativeName.View().rfind("..\\") + 1; }

KString FindNearestCopy(KRecordWriter& out, const KNyxObject& user, const KString& relativeName,
                        const KString& path)
{
    KNyx& file = out.GetFile();
    KString nearest = path;
    if (path == KString(file.GetFullFilePath(relativeName)) || !IsRelativeNameOf(user, relativeName, path))
        return nearest;
    for (const KString& folder : KNyxXRefManager::GetFolders(user.GetDocument())) {
        const KString copy = MakeFullPath(folder, relativeName);
        if (copy != nearest && FileExist(copy) &&
            CountStepsUp(file.GetRelativeFilePath(copy)) < CountStepsUp(file.GetRelativeFilePath(nearest)) &&
            (!FileExist(path) || LookAlike(copy, path)))
            nearest = copy;
    }
    return nearest;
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

bool ExtractMedia(KRecordReader& in, KNyxObject& user, KString& name, KString& relativeName, bool* isCreated)
{
    const KString storedName = name;
    if (in.GetFile().FieldReadEmbeddedFile(name, relativeName, "", isCreated)) {
        // In version 7 a section of its own holds all media, under other names.
        NoteUnpackedMedia(in, user, name, name, in.Is(eVersion7) ? KString() : storedName);
        return true;
    }
    if (KNyxImpl::Of(in.GetFile()).mEmbeddedFiles.contains(name.Buffer())) {
        LeaveMediaInFile(in, user, name);
        if (!in.Is(eVersion7)) // which holds it once more
            in.AddNotice(KString("The embedded file \"") + name + "\" was not extracted");
    }
    return false;
}

bool ReadMediaContent(KRecordReader& in, KNyxObject& user, KString& name, KString& relativeName,
                      bool isOriginalFormat, const KString& originalName)
{
    auto content = in.Open("Content");
    const KString storedName = name;
    // What is not made now was unpacked for another video, or is a file of the user's.
    bool isCreated = false;
    if (!content || !ExtractMedia(in, user, name, relativeName, &isCreated))
        return false;
    const KString extractedName = name;
    if (isCreated && !isOriginalFormat)
        name = UnpackMedia(in.GetFile(), in.GetManager(), storedName, extractedName, originalName);
    if (name != extractedName) {
        relativeName.Empty();
        NoteUnpackedMedia(in, user, name, name);
    }
    return true;
}

void LeaveMediaInFile(KRecordReader& in, KNyxObject& user, const KString& name)
{
    const KNyxImpl& state = KNyxImpl::Of(in.GetFile());
    platform::KFileStatus status;
    platform::GetStatus(state.mFullFileName, status);
    if (!name.IsEmpty())
        GetMediaInFiles(user)[{KCleanPath(name), KFullPath(state.mFullFileName)}] = {
            status.mSize, status.mModified, false, state.mPrivateDirectory, {}, {}, ++gLastTurn};
}

void NoteUnpackedMedia(KRecordReader& in, KNyxObject& user, const KString& name, const KString& path,
                       const KString& storedName)
{
    const KNyxImpl& state = KNyxImpl::Of(in.GetFile());
    if (state.mFullFileName.IsEmpty() || name.IsEmpty() || path.IsEmpty())
        return;
    LeaveMediaInFile(in, user, name);
    KMediaHolder& holder = GetMediaInFiles(user)[{KCleanPath(name), KFullPath(state.mFullFileName)}];
    if (!LiesIn(path, state.mPrivateDirectory))
        holder.mCopy = path;
    holder.mStoredName = storedName;
}

void HandOverMedia(KNyxDocument& document, KNyxObject& user, const KString& name)
{
    if (!gIsAnyLeft)
        return;
    const KMediaInFiles& known = GetMediaInFiles(document);
    KMediaInFiles& media = GetMediaInFiles(user);
    for (auto medium = known.lower_bound({name, KString()});
         medium != known.end() && medium->first.first == name; ++medium)
        media.insert(*medium);
}

void RenameMedia(KNyxObject& user, const KString& formerName, const KString& name)
{
    if (!gIsAnyLeft)
        return;
    KMediaInFiles& media = GetMediaInFiles(user);
    const KMediaInFiles known = media;
    const KString path = FindMedia(user, name);
    for (auto [key, holder] : known) {
        if (key.first == KCleanPath(formerName)) {
            media.erase(key); // which may lead to another picture now
            if (!holder.mCopy.IsEmpty())
                holder.mCopy = path;
            media[{KCleanPath(name), key.second}] = holder;
        }
    }
}

void HandOverMedia(const KNyxObject& source, KNyxObject& copy)
{
    // A copy of a texture comes without its video. Either may know of files that the other does not.
    const KNyxObject* video = source.Is(KNyxTexture::ClassId) ? source.GetSrcObject<KNyxVideo>() : nullptr;
    std::shared_ptr<KMediaInFiles> media;
    for (const KNyxObject* holder : {video, &source}) {
        const auto* extras =
            holder ? KNyxObjectInternal::Of(const_cast<KNyxObject&>(*holder)).mExtras.get() : nullptr;
        if (!extras || !extras->mMediaInFiles || extras->mMediaInFiles == media)
            continue;
        if (!media) {
            media = extras->mMediaInFiles;
            continue;
        }
        media = std::make_shared<KMediaInFiles>(*media);
        for (const auto& medium : *extras->mMediaInFiles) {
            KMediaHolder& known = media->insert(medium).first->second;
            if (known.mTurn < medium.second.mTurn)
                known = medium.second;
        }
    }
    if (media)
        KNyxObjectInternal::Of(copy).MakeExtras().mMediaInFiles = media;
}

KMediaInFiles FindMediaInFiles(const KNyxDocument& document, bool isEmbedding)
{
    KMediaInFiles media, used;
    if (!gIsAnyLeft)
        return used;
    const auto add = [&](const KString& name, const KString& file, const KMediaHolder& holder) {
        const auto [known, isNew] = media.try_emplace({name, file}, holder);
        KString& storedName = known->second.mStoredName;
        if (storedName.IsEmpty())
            storedName = holder.mStoredName;
        else if (!holder.mStoredName.IsEmpty() && storedName != holder.mStoredName)
            storedName.Empty(); // a relative name may lead to two
    };
    ForEachMediaInFiles(document, [&](const KMediaInFiles& some) {
        for (const auto& [key, holder] : some) {
            add(key.first, key.second, holder);
            if (!holder.mCopy.IsEmpty()) // which a relative name may have become
                add(holder.mCopy, key.second, holder);
        }
    });
    if (media.empty())
        return media;
    document.ForEachHeld<KNyxDocument>([&](const KNyxObject& object) {
        std::vector<KString> names;
        for (const KNyxProperty& property : KNyxXRefManager::GetUrlProperties(object))
            std::ranges::move(KNyxXRefManager::GetUrls(property), std::back_inserter(names));
        if (const auto* texture = KNyxCast<KNyxTexture>(&object))
            names.push_back(KCleanPath(texture->GetFileName()));
        else if (const auto* container = KNyxCast<KNyxContainer>(&object))
            names.push_back(KCleanPath(container->TemplatePath.Get()));
        for (const KString& name : names) {
            auto found = media.lower_bound({name, KString()});
            if (found == media.end() || found->first.first != name)
                continue;
            const KString path = FindMedia(object, name);
            // One that leads nowhere stays relative, and does not count from the working folder.
            const bool isThere = !GetIsRelativePath(path) && FileExist(path);
            for (; found != media.end() && found->first.first == name; ++found) {
                const KMediaHolder& holder = found->second;
                bool isMissing = !isThere;
                // What else lies in a media folder has come from another file, and a relative name may lead
                // to another picture now.
                if (LiesIn(path, holder.mPrivateFolder))
                    isMissing |= !isEmbedding;
                else if (holder.mCopy.IsEmpty())
                    isMissing |= !GetNameInMediaFolder(name).IsEmpty();
                else
                    isMissing |= GetIsRelativePath(name) && !FileExist(holder.mCopy);
                if (isMissing)
                    used.insert(*found);
            }
        }
    });
    return used;
}

void NoteNewFile(const KNyxDocument& document, const KString& fileName)
{
    ForEachMediaInFiles(document, [&](KMediaInFiles& media) {
        for (auto& [key, holder] : media)
            holder.mHasOtherPlace |= key.second == fileName;
    });
}

void NoteSavedMedia(const KRecordWriter& out, const KString& fileName)
{
    platform::KFileStatus status;
    if ((!gIsAnyLeft && out.mEmbeddedMedia.empty()) || !platform::GetStatus(fileName, status))
        return;
    const uint64_t turn = ++gLastTurn;
    ForEachMediaInFiles(out.GetDocument(), [&](KMediaInFiles& media) {
        std::erase_if(media, [&](const auto& medium) {
            return !medium.second.mCopy.IsEmpty() && medium.first.second == fileName;
        });
    });
    for (const auto& [user, givenName, path, storedName] : out.mEmbeddedMedia) {
        const KString name = KCleanPath(givenName);
        // The video of a texture in another document may have been made for the file alone.
        KMediaInFiles& media = GetMediaInFiles(user ? *user : out.GetDocument());
        KString privateFolder;
        size_t count = 0;
        auto oldest = media.lower_bound({name, KString()});
        for (auto older = oldest; older != media.end() && older->first.first == name; ++older) {
            if (older->second.mTurn < oldest->second.mTurn)
                oldest = older;
            ++count;
            if (!older->second.mCopy.IsEmpty())
                older->second.mCopy = path;
            if (LiesIn(path, older->second.mPrivateFolder))
                privateFolder = older->second.mPrivateFolder;
        }
        if (count >= kMostFiles)
            media.erase(oldest);
        media[{name, fileName}] = {status.mSize, status.mModified, false, privateFolder,
                                   path,         storedName,       turn};
    }
}

} // namespace nyxsdk_cm_infra
