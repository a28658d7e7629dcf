#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"

#include <charconv>
#include <iterator>

#include <zlib.h>

// The folders that belong to a field file, and paths as seen from it.

namespace nyxsdk_cm_infra
{

/// The folder beside the file that has this extension; with "/" at its end, or empty when it is missing.
KString KNyxImpl::GetDirectory(bool create, const char* extension)
{
    if (mGivenName.IsEmpty())
        return {};
    const KString folder = MakeFullPathNoClean(ChangeFileExtension(mGivenName, extension), "");
    if (!create && !KDirectoryExist(folder))
        return {};
    if (!KDir().Create(folder))
        SetError(KNyx::eDirectoryNotCreated, KString("Unable to create directory ") + folder);
    return folder;
}

KString KNyx::GetDataDirectory(bool create) { return mImpl->GetDirectory(create, ".nyd"); }

KString KNyx::GetMediaDirectory(bool create)
{
    KString& media = mImpl->mMediaDirectory;
    const KNyxXRefManager* xrefs = mImpl->mXRefManager;
    if (!create || !media.IsEmpty() || (xrefs && ProjectCreateEmbeddedFolder(*xrefs, media)))
        return media;
    // A file in memory has no place of its own.
    media = mImpl->mGivenName.IsEmpty() ? kGetTempPath() : mImpl->GetDirectory(true, ".qmd");
    return media;
}

/// Makes a folder for this file's media in a project's folder. Files of one name that lie in different places
/// get different ones. Empty when there is no project or the folder can't be made.
KString KNyxImpl::MakeMediaDirectory(const char* projectFolder) const
{
    KString folder = projectFolder;
    if (folder.IsEmpty() || !KDir().Create(folder))
        return {};
    if (!mGivenName.IsEmpty()) {
        const KString name = mGivenName.Lower();
        char digits[8];
        const uLong sum = adler32(1, reinterpret_cast<const Bytef*>(name.Buffer()), uInt(name.GetLen()));
        const char* end = std::to_chars(digits, std::end(digits), sum, 16).ptr;
        folder = MakeFullPathNoClean(folder, KString(digits, size_t(end - digits)).Upper());
        if (!KDir().Create(folder))
            return {};
        folder = ChangeFileExtension(MakeFullPathNoClean(folder, mFileName), ".qmd");
        if (!KDir().Create(folder))
            return {};
    }
    return MakeFullPathNoClean(folder, "");
}

const KString& KNyxImpl::GetPrivateDirectory()
{
    if (!mPrivateDirectory.IsEmpty())
        return mPrivateDirectory;
    const KString folder = platform::GetUsersPrivateFolder(kGetTempPath(), kPrivateFolder);
    // Who opens a file again finds its media there, and needs no further copy. The sums of two names may be
    // equal, and both files may be read at one moment.
    if (!folder.IsEmpty())
        mPrivateDirectory = mGivenName.IsEmpty()
                                ? platform::MakePrivateFolder(folder, kPrivateFolder)
                                : MakeMediaDirectory(folder + std::hash<KString>()(mGivenName));
    return mPrivateDirectory;
}

KString KNyxImpl::GetExtractionDirectory(const KString& mediaDirectory)
{
    const bool isUsable = mediaDirectory != kGetTempPath() && !platform::IsLink(mediaDirectory) &&
                          platform::IsWritable(mediaDirectory);
    return mediaDirectory.IsEmpty() || isUsable ? mediaDirectory : GetPrivateDirectory();
}

bool KNyx::ProjectCreateEmbeddedFolder(const KNyxXRefManager& manager, KString& folder)
{
    KString media = mImpl->mMediaDirectory;
    if (media.IsEmpty())
        media = mImpl->MakeMediaDirectory(manager.GetXRefProjectUrl(KNyxXRefManager::sEmbeddedFileProject));
    const KString besideFile = ChangeFileExtension(mImpl->mGivenName, ".qmd");
    if (media.IsEmpty() && !mImpl->mGivenName.IsEmpty() && KDir().Create(besideFile))
        media = MakeFullPathNoClean(besideFile, "");
    if (media.IsEmpty())
        media = mImpl->MakeMediaDirectory(manager.GetXRefProjectUrl(KNyxXRefManager::sTemporaryFileProject));
    if (media.IsEmpty() && KDir().Create(kGetTempPath()))
        media = kGetTempPath();
    folder = mImpl->mMediaDirectory = media;
    return !media.IsEmpty();
}

KString KNyx::GetContainerTemplateDirectory(const char* templateName, bool create)
{
    KString folder = mImpl->GetExtractionDirectory(GetMediaDirectory(create));
    if (folder.IsEmpty())
        return folder;
    folder = MakeFolderInFolder(KCleanPath(folder), "templates");
    // "a.b.c" lies in "a/b".
    constexpr int kMostFolders = 32;
    KTokenWalker parts(KString::ViewOf(templateName), ".");
    std::string_view part, next;
    parts.Next(part);
    for (int i = 0; i < kMostFolders && parts.Next(next); ++i)
        folder = MakeFolderInFolder(folder, KString(std::exchange(part, next)));
    return folder;
}

char* KNyx::GetRelativePath(const char* path)
{
    mImpl->mPathResult =
        nyxsdk_cm_infra::GetRelativePath(MakeFullPathNoClean(mImpl->mProjectDirectory, ""), path);
    return mImpl->mPathResult.Buffer();
}

char* KNyx::GetRelativeFilePath(const char* path)
{
    const KString folder = MakeFullPathNoClean(mImpl->mProjectDirectory, "");
    const KString way = nyxsdk_cm_infra::GetRelativeFilePath(folder, path);
    mImpl->mPathResult = way.View().starts_with("..") ? FindWayInside(folder, path, way) : way;
    return mImpl->mPathResult.Buffer();
}

char* KNyx::GetFullPath(const char* path)
{
    mImpl->mPathResult = MakeFullPath(mImpl->mProjectDirectory, path);
    return mImpl->mPathResult.Buffer();
}

char* KNyx::GetFullFilePath(const char* path) { return GetFullPath(path); }

} // namespace nyxsdk_cm_infra
