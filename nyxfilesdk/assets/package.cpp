#include "nyxfilesdk/assets/package.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/clock.h"

#include <minizip/unzip.h>
#include <minizip/zip.h>

#include <algorithm>
#include <memory>
#include <set>

namespace nyxsdk_cm_infra
{
namespace
{

enum EPackError {
    ePackDone = -1,
    eCannotCreatePackage,
    eCannotListFiles,
    eCannotCreateEntry,
    eCannotAddContent
};

constexpr const char* kPackErrors[] = {
    "Enable to create package file.", "Unable to build file list to package",
    "Error creating stream in package file", "Error adding content to package file"};
constexpr const char* kUnpackErrors[] = {"Enable to open package file.",
                                         "Not a valid package file.",
                                         "Error unpacking package file",
                                         "Error creating unpacked file",
                                         "Error reading package file",
                                         "Error writing unpackaged file",
                                         "Unable to create folder to extract package file"};

constexpr unsigned kBufferSize = 256 << 10;
constexpr int64_t kZip64Size = 0xFF000000; // deflate may add a little to a file just below 4 GB
constexpr int kUtf8Names = 1 << 11;

/// minizip opens files by itself, and knows one separator only.
KString GetSystemName(KString name)
{
    name.ReplaceAll('\\', '/');
    return name;
}

// Packing

struct KNyxPackageEntry
{
    KString source;
    KString name;
    platform::KFileStatus status;
};

/// Links are followed, but each folder is walked once. What is neither file nor folder is left out.
bool ListFiles(const KString& library, std::vector<KNyxPackageEntry>& files)
{
    auto makeEntry = [](const KString& source, const KString& name) {
        KNyxPackageEntry entry{source, name, {}};
        platform::GetStatus(source, entry.status);
        return entry;
    };
    files.push_back(makeEntry(library, ExtractFileName(library, true)));
    if (!files[0].status.mIsFile)
        return false;
    const KString media = ChangeFileExtension(library, ".qmd");
    std::vector<KNyxPackageEntry> open;
    if (KDirectoryExist(media))
        open.push_back(makeEntry(media, ExtractFileName(media, true)));
    std::set<std::pair<uint64_t, uint64_t>> walked;
    while (!open.empty()) {
        const KNyxPackageEntry entry = std::move(open.back());
        open.pop_back();
        if (entry.status.mIsFile) {
            files.push_back(entry);
        } else if (entry.status.mIsFolder) {
            if (!walked.emplace(entry.status.mDevice, entry.status.mIndex).second)
                continue;
            std::vector<platform::KFolderEntry> items;
            if (!platform::ListFolder(entry.source, items))
                return false;
            for (auto item = items.rbegin(); item != items.rend(); ++item)
                open.push_back(makeEntry(entry.source + "/" + item->mName, entry.name + "\\" + item->mName));
        } else if (entry.status.mIndex == 0 && !platform::IsLink(entry.source)) {
            return false; // its status could not be read
        }
    }
    return true;
}

bool BeginEntry(zipFile zip, const KNyxPackageEntry& entry, int level)
{
    std::tm time = {};
    if (!platform::GetLocalTime(entry.status.mModified, time))
        return false;
    zip_fileinfo info = {};
    info.tmz_date.tm_sec = time.tm_sec;
    info.tmz_date.tm_min = time.tm_min;
    info.tmz_date.tm_hour = time.tm_hour;
    info.tmz_date.tm_mday = time.tm_mday;
    info.tmz_date.tm_mon = time.tm_mon;
    info.tmz_date.tm_year = std::clamp(time.tm_year, 80, 207); // all that an archive can tell
    return zipOpenNewFileInZip4_64(zip, entry.name, &info, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, level,
                                   0, -MAX_WBITS, DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, 0,
                                   kUtf8Names, entry.status.mSize >= kZip64Size) == ZIP_OK;
}

bool AddContent(zipFile zip, const char* source, std::vector<char>& buffer)
{
    platform::KDiskFile file;
    if (!file.Open(source, platform::KDiskFile::eRead))
        return false;
    for (int64_t position = 0, count; (count = file.Read(buffer.data(), buffer.size(), position)) != 0;) {
        if (count < 0 || zipWriteInFileInZip(zip, buffer.data(), unsigned(count)) != ZIP_OK)
            return false;
        position += count;
    }
    return zipCloseFileInZip(zip) == ZIP_OK;
}

EPackError Pack(const KString& library, const char* archive)
{
    std::vector<KNyxPackageEntry> files;
    if (!ListFiles(library, files))
        return eCannotListFiles;
    std::vector<char> buffer(kBufferSize);
    platform::KReplacementFile file(archive);
    const zipFile zip = zipOpen64(GetSystemName(file.GetName()).Buffer(), APPEND_STATUS_CREATE);
    if (!zip)
        return eCannotCreatePackage;
    EPackError error = ePackDone;
    for (size_t i = 0; i < files.size() && error == ePackDone; ++i) {
        if (!BeginEntry(zip, files[i], i == 0 ? Z_DEFAULT_COMPRESSION : Z_NO_COMPRESSION))
            error = eCannotCreateEntry;
        else if (!AddContent(zip, files[i].source, buffer))
            error = eCannotAddContent;
    }
    const bool isClosed = zipClose(zip, nullptr) == ZIP_OK;
    return error != ePackDone || (isClosed && file.Finish()) ? error : eCannotAddContent;
}

// Unpacking

/// An open archive that stands at one of its entries.
class KArchive
{
public:
    explicit KArchive(const char* name) : mZip(unzOpen64(GetSystemName(name).Buffer()), unzClose) {}

    bool IsOpen() const { return bool(mZip); }
    uint64_t GetCount() const
    {
        unz_global_info64 info = {};
        return unzGetGlobalInfo64(mZip.get(), &info) == UNZ_OK ? info.number_entry : 0;
    }

    bool GoToFirst()
    {
        if (GetCount() == 0 || unzGoToFirstFile(mZip.get()) != UNZ_OK || !ReadInfo())
            return false;
        mMediaFolder = ChangeFileExtension(mName.c_str(), ".qmd");
        return true;
    }
    bool GoToNext() { return unzGoToNextFile(mZip.get()) == UNZ_OK && ReadInfo(); }

    bool BeginsLikeMedia() const
    {
        return EqualNoCase(std::string_view(mName).substr(0, mMediaFolder.GetLen()), mMediaFolder.View());
    }
    /// The entry's name inside the media folder; empty when it lies elsewhere.
    KString GetMediaName() const
    {
        const size_t length = mMediaFolder.GetLen();
        const bool liesInside = BeginsLikeMedia() && mName.find_first_of("/\\", length) == length &&
                                mName.find('\0') == mName.npos;
        return liesInside ? KString(mName.c_str() + length + 1) : KString();
    }

    EUnpackError Extract(const KString& folder, const KString& name)
    {
        // minizip reports success for some methods that it cannot read, and for content that ends early.
        if ((mInfo.compression_method != 0 && mInfo.compression_method != Z_DEFLATED) ||
            unzOpenCurrentFile(mZip.get()) != UNZ_OK)
            return eCannotReadPackage;
        KMediaFile file(folder, name, KMediaFile::eReplace);
        if (!KDirectoryExist(ExtractDirectory(file.GetPath())))
            return eCannotCreateFolder;
        if (!file.Write("") || KDirectoryExist(file.GetPath()))
            return eCannotCreateUnpacked;
        mBuffer.resize(kBufferSize);
        uint64_t size = 0;
        for (int count; (count = unzReadCurrentFile(mZip.get(), mBuffer.data(), kBufferSize)) != 0;) {
            if (count < 0 || (size += unsigned(count)) > mInfo.uncompressed_size)
                return eCannotReadPackage;
            if (!file.Write({mBuffer.data(), size_t(count)}))
                return eCannotWriteUnpacked;
        }
        if (unzCloseCurrentFile(mZip.get()) != UNZ_OK || size != mInfo.uncompressed_size)
            return eCannotReadPackage;
        return file.Finish() ? eUnpackDone : eCannotWriteUnpacked;
    }

private:
    bool ReadInfo()
    {
        if (unzGetCurrentFileInfo64(mZip.get(), &mInfo, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK)
            return false;
        mName.resize(mInfo.size_filename);
        return unzGetCurrentFileInfo64(mZip.get(), nullptr, mName.data(), mName.size(), nullptr, 0, nullptr,
                                       0) == UNZ_OK;
    }

    std::unique_ptr<std::remove_pointer_t<unzFile>, int (*)(unzFile)> mZip;
    unz_file_info64 mInfo = {};
    std::string mName;
    KString mMediaFolder;
    std::vector<char> mBuffer;
};

} // namespace

KError MakeUnpackError(EUnpackError id)
{
    KError error(kUnpackErrors, int(std::size(kUnpackErrors)));
    error.SetLastErrorID(id);
    return error;
}

KError WritePackage(const char* libraryFile, const char* archive)
{
    KError error(kPackErrors, int(std::size(kPackErrors)));
    error.SetLastErrorID(Pack(KFullPath(libraryFile), archive));
    return error;
}

KError CheckPackage(const char* archive)
{
    KArchive zip(archive);
    if (!zip.IsOpen())
        return MakeUnpackError(eCannotOpenPackage);
    const bool isValid =
        zip.GoToFirst() && (zip.GetCount() == 1 || (zip.GoToNext() && zip.BeginsLikeMedia()));
    return MakeUnpackError(isValid ? eUnpackDone : eNoPackage);
}

KError Unpack(const char* archive, const KString& folder, const KString& name, const KString& mediaFolder)
{
    KArchive zip(archive);
    if (!zip.IsOpen())
        return MakeUnpackError(eCannotOpenPackage);
    EUnpackError error = zip.GoToFirst() ? zip.Extract(folder, name) : eCannotUnpack;
    for (uint64_t i = 1; error == eUnpackDone && i < zip.GetCount(); ++i) {
        if (!zip.GoToNext())
            error = eCannotReadPackage;
        else if (const KString medium = zip.GetMediaName(); !GetPathInFolder(mediaFolder, medium).IsEmpty())
            error = zip.Extract(mediaFolder, medium);
    }
    return MakeUnpackError(error);
}

} // namespace nyxsdk_cm_infra
