/*
 * Reads an asset library through an importer, straight from a file or out of an archive. An
 * archive is unpacked into a scratch folder beside the target, its files are renamed into place,
 * and the library is read from there. Until that read succeeds, each rename can be undone, and the
 * destructor of KMoves does so on every early return.
 */
#include "nyxfilesdk/assets/asset_reader.h"

#include "nyxfilesdk/assets/package.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/options/stream_options.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Moves files and folders, and moves them back at its end unless they are to stay.
class KMoves
{
public:
    ~KMoves()
    {
        // Undone from newest to oldest: the replacement has to leave the target's name before the
        // former file can return to it.
        for (; !mMoves.empty(); mMoves.pop_back())
            platform::Rename(mMoves.back().second, mMoves.back().first, false);
    }

    /// First renames a file, folder or link that is at the target to the replacement's name with ".old".
    bool Replace(const KString& target, const KString& replacement)
    {
        platform::KFileStatus status;
        const bool isTaken = platform::GetStatus(target, status) || platform::IsLink(target);
        // If the second move fails, the first stays on record, so the destructor still restores
        // the target.
        return (!isTaken || Move(target, replacement + ".old")) && Move(replacement, target);
    }
    void Keep() { mMoves.clear(); }

private:
    bool Move(const KString& from, const KString& to)
    {
        // Recorded before the rename, so that a failed allocation can't leave a moved file that
        // the destructor doesn't know of.
        mMoves.emplace_back(from, to);
        const bool isMoved = platform::Rename(from, to, false);
        if (!isMoved)
            mMoves.pop_back();
        return isMoved;
    }

    std::vector<std::pair<KString, KString>> mMoves;
};

/// Moves media of the former library into the new folder if it lacks them, since scenes may name them.
void KeepFormerMedia(const KString& former, const KString& folder)
{
    std::vector<KString> open;
    if (!platform::IsLink(former))
        open.push_back("/");
    while (!open.empty()) {
        const KString place = open.back();
        open.pop_back();
        std::vector<platform::KFolderEntry> entries;
        platform::ListFolder(former + place, entries);
        for (const platform::KFolderEntry& entry : entries) {
            const KString name = place + entry.mName;
            // A folder that moves whole takes its contents along. Only one that can't be moved is
            // walked, to move its entries one by one. Links are not entered.
            if (!platform::Rename(former + name, folder + name, false) && entry.mIsFolder && !entry.mIsLink)
                open.push_back(name + "/");
        }
    }
}

} // namespace

bool KNyxAssetReader::ReadLibrary(const char* fileName)
{
    const KNyxObjectOwner importer(KNyxImporter::Create(mManager, ""));
    if (!importer || !importer->Initialize(fileName))
        return false;
    // A file that can't be initialized leaves the previous library in place. From here on that one
    // is gone, even if the import fails.
    mLibrary.Reset(KNyxLibrary::Create(mManager, "HLVRLibrary"));
    if (!mLibrary)
        return false;
    const KNyxObjectOwner options(importer->GetImportOptions());
    return importer->Import(mLibrary, options);
}

bool KNyxAssetReader::IsPackagedLibrary(const char* archiveName) const
{
    mError = CheckPackage(archiveName);
    return mError.GetLastErrorID() < 0;
}

bool KNyxAssetReader::ReadPackagedLibrary(const char* archiveName, const char* libraryFileName)
{
    if (!IsPackagedLibrary(archiveName))
        return false;
    const KString fileName = KFullPath(libraryFileName);
    const bool isFolderNew = platform::MakeFolder(ExtractDirectory(fileName));
    // When this returns, its moves have been undone or kept, so a folder made just for this call
    // can go after a failure.
    const bool isRead = UnpackAndRead(archiveName, fileName);
    if (!isRead && isFolderNew)
        platform::RemoveFolder(ExtractDirectory(fileName));
    return isRead;
}

bool KNyxAssetReader::UnpackAndRead(const char* archiveName, const KString& fileName)
{
    auto fail = [&](EUnpackError id) {
        mError = MakeUnpackError(id);
        return false;
    };
    const KString file =
        EqualNoCase(ExtractFileExtension(fileName).View(), "nyx") ? fileName : fileName + ".nyx";
    // Replace would move even a folder out of the way, so a folder of this name is refused first.
    if (KDirectoryExist(file))
        return fail(eCannotCreateUnpacked);
    const KScratchFolder scratch(ExtractDirectory(fileName) + "/");
    const KString& folder = scratch.GetPath();
    if (folder.IsEmpty() || !platform::MakeFolder(folder + "media"))
        return fail(eCannotUnpack);
    mError = Unpack(archiveName, folder, "library", folder + "media");
    if (mError.GetLastErrorID() >= 0)
        return false;

    const KString mediaFolder = ChangeFileExtension(fileName, ".qmd");
    // Declared after the scratch folder and so destroyed before it: the former files wait in there
    // under ".old" names.
    KMoves moves;
    if (!moves.Replace(file, folder + "library") || !moves.Replace(mediaFolder, folder + "media"))
        return fail(eCannotUnpack);
    if (!ReadLibrary(fileName))
        return false;
    moves.Keep();
    KeepFormerMedia(folder + "media.old", mediaFolder);
    return true;
}

} // namespace nyxsdk_cm_infra
