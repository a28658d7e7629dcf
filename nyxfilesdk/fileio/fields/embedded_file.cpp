#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"

namespace nyxsdk_cm_infra
{

namespace
{

bool HasContent(const KString& file, std::string_view content)
{
    KFileComparison comparison(file);
    comparison.Add(content);
    return comparison.IsSame();
}

} // namespace

/// Files of one name get folders with numbers: "a.png", "1/a.png", "2/a.png".
KString KNyxImpl::GetUnusedEmbeddedName(const KString& folder, const KString& name)
{
    KString unused = name;
    auto [first, isUnused] = mEmbeddedPaths.try_emplace((folder + name).Buffer(), 0);
    while (!isUnused) {
        unused = KString(++first->second) + "/" + name;
        isUnused = mEmbeddedPaths.try_emplace((folder + unused).Buffer(), 0).second;
    }
    return unused;
}

/// Writes the content into the folder or, when that is impossible, into the private one. An older file that
/// holds it will do. Returns the file's path, or the empty text.
KString KNyxImpl::ExtractEmbeddedFile(const KString& folder, const KString& name, const void* bytes,
                                      size_t size, bool& isCreated)
{
    const auto extract = [&](const KString& place, KMediaFile::EOldFile oldFile) {
        if (place.IsEmpty())
            return KString();
        const KString unused = GetUnusedEmbeddedName(MakeFullPathNoClean(place, ""), name);
        KMediaFile file(place, unused, oldFile);
        const std::string_view content(static_cast<const char*>(bytes), size);
        isCreated = file.Write(content) && file.Finish(mFilesOfOthers);
        if (file.WasThere())
            mOlderPaths.insert(file.GetPath().Buffer());
        if (isCreated)
            return file.GetPath();
        const KString copy = FindMediaFile(place, unused, [&](const KString& path) {
            return !platform::IsLink(path) && HasContent(path, content);
        });
        return copy.IsEmpty() ? copy : MakeFullPathNoClean(place, copy);
    };
    if (GetPathInFolder(".", name).IsEmpty())
        return {};
    // The folder may lie deeper in a media folder that is a link.
    const bool isLinked = mMediaDirectory != kGetTempPath() && platform::IsLink(mMediaDirectory);
    const KString path = extract(folder, isLinked ? KMediaFile::eLinked : KMediaFile::eReplaceUnlessLinked);
    return path.IsEmpty() ? extract(GetPrivateDirectory(), KMediaFile::eReplaceUnlessLinked) : path;
}

bool KNyx::FieldReadEmbeddedFile(KString& fileName, KString& relativeFileName,
                                 const char* embeddedMediaDirectory, bool* isFileCreated)
{
    bool isCreated = false;
    mImpl->mHasLoadedEmbeddedFile = true;
    auto known = mImpl->mEmbeddedFiles.find(fileName.Buffer());
    if (known == mImpl->mEmbeddedFiles.end()) {
        // The content first: without it nothing on the disk may change.
        int size = 0;
        KString path;
        if (const void* bytes = FieldReadR(&size)) {
            const bool hadError = mImpl->HasError();
            KString folder = embeddedMediaDirectory, name;
            if (folder.IsEmpty()) {
                name = GetNameInMediaFolder(fileName);
                folder = mImpl->GetExtractionDirectory(mImpl->mFileName.IsEmpty() ? kGetTempPath()
                                                                                  : GetMediaDirectory(true));
            }
            if (GetPathInFolder(folder, name).IsEmpty())
                name = ExtractFileName(fileName, true);
            path = mImpl->ExtractEmbeddedFile(folder, name, bytes, size_t(size), isCreated);
            if (!hadError) // a media folder that cannot be made is none: there are other places
                mImpl->mError.ClearLastError();
            const KString relativePath = MakeFullPath(KGetCurrentDirectory(), relativeFileName);
            // The original may have changed since, but not what was extracted from another file.
            const auto isOriginal = [&](const KString& file) {
                return FileExist(file) && (GetNameInMediaFolder(file).IsEmpty() ||
                                           HasContent(file, {static_cast<const char*>(bytes), size_t(size)}));
            };
            if (path.IsEmpty() && isOriginal(fileName))
                path = fileName;
            else if (path.IsEmpty() && isOriginal(relativePath))
                path = relativePath;
            known = mImpl->mEmbeddedFiles.emplace(fileName, path).first;
        }
    }
    if (isFileCreated)
        *isFileCreated = isCreated;
    if (known == mImpl->mEmbeddedFiles.end() || known->second.empty())
        return false;
    fileName = known->second;
    relativeFileName = GetRelativeFilePath(fileName);
    return true;
}

} // namespace nyxsdk_cm_infra
