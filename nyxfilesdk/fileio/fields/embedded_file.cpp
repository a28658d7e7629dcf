#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"

namespace nyxsdk_cm_infra
{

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

KMediaFile::EOldFile KNyxImpl::GetOldFile(const KString& name) const
{
    const bool needsName = TestFileExtension(name, "template") || IsPartOfShader(name);
    return mIsOfScene && !needsName ? KMediaFile::eKeep : KMediaFile::eReplace;
}

/// Returns the path, or the empty text without a folder and for a name that leads out of it.
KString KNyxImpl::ExtractEmbeddedFile(const KString& folder, const KString& name, std::string_view content,
                                      bool& isCreated)
{
    isCreated = false;
    if (folder.IsEmpty())
        return {};
    const KString unused = GetUnusedEmbeddedName(MakeFullPathNoClean(folder, ""), name);
    KMediaFile file(folder, unused, GetOldFile(name));
    isCreated = file.Write(content) && file.Finish();
    if (file.WasThere())
        mOlderPaths.insert(file.GetPath().Buffer());
    return file.GetPath();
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
            const std::string_view content(static_cast<const char*>(bytes), size_t(size));
            const bool hadError = mImpl->HasError();
            KString folder = embeddedMediaDirectory, name;
            if (folder.IsEmpty()) {
                name = GetNameInMediaFolder(fileName);
                folder = mImpl->GetExtractionDirectory(mImpl->mFileName.IsEmpty() ? kGetTempPath()
                                                                                  : GetMediaDirectory(true));
            }
            if (GetPathInFolder(folder, name).IsEmpty())
                name = ExtractFileName(fileName, true);
            path = mImpl->ExtractEmbeddedFile(folder, name, content, isCreated);
            // A scene whose medium finds no room names a file that is not there, and no older one.
            if (!isCreated && !mImpl->mIsOfScene) {
                path = mImpl->ExtractEmbeddedFile(mImpl->GetPrivateDirectory(), name, content, isCreated);
                const KString relativePath = MakeFullPath(KGetCurrentDirectory(), relativeFileName);
                if (!isCreated)
                    path = FileExist(fileName)       ? fileName
                           : FileExist(relativePath) ? relativePath
                                                     : KString();
            }
            if (!hadError) // a media folder that cannot be made is none: there are other places
                mImpl->mError.ClearLastError();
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
