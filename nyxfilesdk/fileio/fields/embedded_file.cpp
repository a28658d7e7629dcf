#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/path.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// A file that is there already stays until all of the new one is.
bool WriteWholeFile(const KString& path, const void* bytes, size_t size)
{
    platform::KReplacementFile file(path);
    return file.Write({static_cast<const char*>(bytes), size}) && file.Finish();
}

} // namespace

/// Files of one name get folders with numbers: "a.png", "1/a.png", "2/a.png".
KString KNyxImpl::GetUnusedEmbeddedName(const KString& folder, const KString& name)
{
    KString path = folder + name;
    auto [first, isUnused] = mEmbeddedPaths.try_emplace(path.Buffer(), 0);
    while (!isUnused) {
        const KString numbered = folder + ++first->second + "/";
        path = numbered + name;
        isUnused = mEmbeddedPaths.try_emplace(path.Buffer(), 0).second;
        if (isUnused)
            KDir().Create(numbered);
    }
    return path;
}

/// Writes the content into the folder or, when that is impossible, into the temporary one. A file that cannot
/// be overwritten is used as it is. Returns the file's path, or the empty text.
KString KNyxImpl::ExtractEmbeddedFile(const KString& folder, const KString& name, const void* bytes,
                                      size_t size, bool& isCreated)
{
    // The name comes from the file and must not lead out of the folder.
    if (name.IsEmpty() || name == "." || name == "..")
        return {};
    for (const KString& place : {folder, kGetTempPath()}) {
        const KString path = GetUnusedEmbeddedName(MakeFullPathNoClean(place, ""), name);
        isCreated = WriteWholeFile(path, bytes, size);
        if (isCreated || FileExist(path))
            return path;
    }
    return {};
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
            KString folder = embeddedMediaDirectory;
            if (!folder.IsEmpty())
                KDir().Create(folder);
            else
                folder = mImpl->mFileName.IsEmpty() ? kGetTempPath() : GetMediaDirectory(true);
            path = mImpl->ExtractEmbeddedFile(folder, ExtractFileName(fileName, true), bytes, size_t(size),
                                              isCreated);
            if (!hadError) // a media folder that cannot be made is none: there are other places
                mImpl->mError.ClearLastError();
            const KString relativePath = MakeFullPath(KGetCurrentDirectory(), relativeFileName);
            if (path.IsEmpty() && FileExist(fileName))
                path = fileName;
            else if (path.IsEmpty() && FileExist(relativePath))
                path = relativePath;
        }
        if (!path.IsEmpty())
            known = mImpl->mEmbeddedFiles.emplace(fileName, path).first;
    }
    if (isFileCreated)
        *isFileCreated = isCreated;
    if (known == mImpl->mEmbeddedFiles.end())
        return false;
    fileName = known->second;
    relativeFileName = GetRelativeFilePath(fileName);
    return true;
}

} // namespace nyxsdk_cm_infra
