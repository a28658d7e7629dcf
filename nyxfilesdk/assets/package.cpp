/*
 * Packs a library and its media folder into a ZIP archive, and checks and unpacks such archives.
 * Both directions rely on one order: the library is the first entry, and its name with ".qmd" is
 * the folder under which the media are found. Packing lists the files, then writes them one by one
 * into a replacement file that takes the archive's place only at the end. Unpacking finds the
 * directory from the end of the file, walks its records, and extracts each entry through the
 * offset given there. Inside, results are enum values; the functions at the end turn them into a
 * KError with its table of messages.
 */
#include "nyxfilesdk/assets/package.h"

#include "nyxfilesdk/base/byte_order.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/platform/clock.h"

#include <minizip/zip.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <set>

// A library as a ZIP archive with its media folder. Packing leaves the work to minizip. Unpacking reads the
// records itself and trusts none of them: names stay inside the folder, and no entry gets more room than it
// announces.

namespace nyxsdk_cm_infra
{
namespace
{

// The values from 0 on are indices into kPackErrors, so both must keep the same order. Negative
// means no error.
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
// Indexed by EUnpackError, so the order must follow that enum.
constexpr const char* kUnpackErrors[] = {"Enable to open package file.",
                                         "Not a valid package file.",
                                         "Error unpacking package file",
                                         "Error creating unpacked file",
                                         "Error reading package file",
                                         "Error writing unpackaged file",
                                         "Unable to create folder to extract package file"};

constexpr unsigned kBufferSize = 256 << 10;
constexpr int64_t kZip64Size = 0xFF000000; // deflate may add a little to a file just below 4 GB
// Bit 11 of an entry's flags says that its name is UTF-8.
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
    // The library has to come first: unpacking takes the first entry for it, whatever its name.
    files.push_back(makeEntry(library, ExtractFileName(library, true)));
    if (!files[0].status.mIsFile)
        return false;
    const KString media = ChangeFileExtension(library, ".qmd");
    std::vector<KNyxPackageEntry> open;
    if (KDirectoryExist(media))
        open.push_back(makeEntry(media, ExtractFileName(media, true)));
    // Device and index together identify a folder. A link that leads back up the tree finds its
    // target here already, so the walk ends.
    std::set<std::pair<uint64_t, uint64_t>> walked;
    while (!open.empty()) {
        // Taken out of the list rather than referred to, since the pushes below may move the
        // list's memory.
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
            // Pushed backwards, because the last one in is the first one out: for a.png and b.png,
            // b goes in first and a is packed first.
            for (auto item = items.rbegin(); item != items.rend(); ++item)
                open.push_back(makeEntry(entry.source + "/" + item->mName, entry.name + "\\" + item->mName));
        } else if (entry.status.mIndex == 0 && !platform::IsLink(entry.source)) {
            // A link without a readable target is left out, but for anything else this is an
            // error: the archive would silently lack a file.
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
    // The year counts from 1900 and is stored in 7 bits from 1980 on: 80 is 1980 and 207 is 2107.
    // A file from 1970 is entered as 1980.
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
    // A count of 0 is the end of the file, a negative one a failed read. After a failure the entry
    // stays open, and zipClose in Pack deals with it.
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
        // The library is compressed. The media go in at level 0, which still makes a deflate
        // stream, a little longer than the file.
        if (!BeginEntry(zip, files[i], i == 0 ? Z_DEFAULT_COMPRESSION : Z_NO_COMPRESSION))
            error = eCannotCreateEntry;
        else if (!AddContent(zip, files[i].source, buffer))
            error = eCannotAddContent;
    }
    // Needed after an error too, since it frees the handle. It also writes the directory, so the
    // archive is not complete before it succeeds.
    const bool isClosed = zipClose(zip, nullptr) == ZIP_OK;
    // An earlier error is returned as it is, without a call of Finish, so the unfinished file is
    // not put in place. Otherwise the archive counts as done only if both closing and Finish
    // succeed.
    return error != ePackDone || (isClosed && file.Finish()) ? error : eCannotAddContent;
}

// Unpacking

/// The little-endian number at that place of a record.
template <class Number>
Number Get(std::string_view record, size_t position)
{
    // Nothing is checked here: the caller makes sure that the record reaches to the end of the
    // number.
    return LoadNumber<Number>(record.data() + position, std::endian::native != std::endian::little);
}

/// An open archive that stands at one of its entries. It reads the records itself, because minizip 1.1
/// ignores the zip64 field, which holds the sizes and offsets from 4 GB on.
class KArchive
{
public:
    explicit KArchive(const char* name)
    {
        mIsOpen = mFile.Open(GetSystemName(name), platform::KDiskFile::eRead) && FindDirectory();
    }

    bool IsOpen() const { return mIsOpen; }
    bool HasNext() const { return mNext < mDirectoryEnd; }

    /// To be called once, before GoToNext.
    bool GoToFirst()
    {
        if (!GoToNext())
            return false;
        // With "lib.nyx" as the first entry, the media are expected under "lib.qmd". Another call
        // later on would take the name of a medium instead.
        mMediaFolder = ChangeFileExtension(mName.c_str(), ".qmd");
        return true;
    }
    bool GoToNext()
    {
        // 46 bytes are the fixed part of a directory record. Name, extra fields and comment
        // follow, with their lengths at 28, 30 and 32. A record at 1000 with a name of 7 bytes and
        // nothing else puts the next one at 1053.
        const std::string record = ReadRecord(mNext, 46, "PK\1\2");
        if (record.empty())
            return false;
        const size_t nameSize = Get<uint16_t>(record, 28), extraSize = Get<uint16_t>(record, 30);
        const uint64_t namePosition = mNext + record.size();
        mNext = namePosition + nameSize + extraSize + Get<uint16_t>(record, 32);
        const std::string text = ReadRecord(namePosition, nameSize + extraSize);
        // A record must end inside the directory, and its name and extra fields must have been
        // read whole. After a failure mNext has already moved on, so the walk must stop.
        if (mNext > mDirectoryEnd || text.size() != nameSize + extraSize)
            return false;
        mName = text.substr(0, nameSize);
        mMethod = Get<uint16_t>(record, 10);
        mChecksum = Get<uint32_t>(record, 16);
        mPackedSize = Get<uint32_t>(record, 20);
        mSize = Get<uint32_t>(record, 24);
        mOffset = Get<uint32_t>(record, 42);
        // The 32-bit numbers have to be set before, since the field only replaces those that are
        // at their maximum.
        ReadZip64Field(std::string_view(text).substr(nameSize));
        return true;
    }

    bool BeginsLikeMedia() const
    {
        // This looks at the beginning only: "lib.qmdx" passes here, and GetMediaName turns it
        // down. A name shorter than the folder's never matches.
        return EqualNoCase(std::string_view(mName).substr(0, mMediaFolder.GetLen()), mMediaFolder.View());
    }
    /// The entry's name inside the media folder; empty when it lies elsewhere.
    KString GetMediaName() const
    {
        const size_t length = mMediaFolder.GetLen();
        // A separator of either kind must follow the folder's name directly: "lib.qmd\a.png" gives
        // "a.png". A name with a zero byte is refused, because the conversion from a C string
        // would cut it off there.
        const bool liesInside = BeginsLikeMedia() && mName.find_first_of("/\\", length) == length &&
                                mName.find('\0') == mName.npos;
        return liesInside ? KString(mName.c_str() + length + 1) : KString();
    }

    EUnpackError Extract(const KString& folder, const KString& name)
    {
        // The offset is compared with the file's size first, so that adding mStart can't overflow.
        const std::string header = mOffset < mFileSize ? ReadRecord(mStart + mOffset, 30, "PK\3\4") : "";
        if (header.empty() || (mMethod != 0 && mMethod != Z_DEFLATED))
            return eCannotReadPackage;
        KMediaFile file(folder, name, KMediaFile::eReplace);
        if (!KDirectoryExist(ExtractDirectory(file.GetPath())))
            return eCannotCreateFolder;
        // The empty write tries the target before any content is read, so a file that can't be
        // made gets an error of its own.
        if (!file.Write("") || KDirectoryExist(file.GetPath()))
            return eCannotCreateUnpacked;
        // The lengths come from the local header, since its extra field may differ from that of
        // the directory record.
        const uint64_t content =
            mStart + mOffset + header.size() + Get<uint16_t>(header, 26) + Get<uint16_t>(header, 28);
        if (const EUnpackError error = CopyContent(content, file); error != eUnpackDone)
            return error;
        return file.Finish() ? eUnpackDone : eCannotWriteUnpacked;
    }

private:
    /// Empty unless the file holds all of it and it begins with the signature.
    std::string ReadRecord(uint64_t position, size_t size, std::string_view signature = {})
    {
        std::string record(size, '\0');
        // The position is checked before it is converted, so one beyond the end, or one that
        // wrapped around, is never passed to Read as a negative number.
        const bool isWhole =
            position <= mFileSize && mFile.Read(record.data(), size, int64_t(position)) == int64_t(size);
        return isWhole && record.starts_with(signature) ? record : std::string();
    }

    bool FindDirectory()
    {
        // The end record has 22 bytes and then a comment of up to 65535, so it must begin within
        // that distance from the end of the file.
        constexpr size_t kEndSize = 22, kLocatorSize = 20, kLongestComment = 0xFFFF;
        // A size that can't be read counts as 0, and then no end record is found.
        mFileSize = mUnreadSize = uint64_t(std::max<int64_t>(mFile.GetSize(), 0));
        const size_t tailSize = size_t(std::min<uint64_t>(mFileSize, kEndSize + kLongestComment));
        const std::string tail = ReadRecord(mFileSize - tailSize, tailSize);
        // Searched backwards from the last place where 22 bytes still fit. In a file of 100 bytes
        // without a comment, that is 78.
        const size_t end = tail.size() < kEndSize ? tail.npos : tail.rfind("PK\5\6", tail.size() - kEndSize);
        if (end == tail.npos)
            return false;
        mDirectoryEnd = mFileSize - tailSize + end;
        // Reads two 16-bit disk numbers at once, and the zip64 record below has two of 32 bits.
        // Both are 0 unless the archive is split over several files.
        uint64_t disks = Get<uint32_t>(tail, end + 4);
        uint64_t size = Get<uint32_t>(tail, end + 12), offset = Get<uint32_t>(tail, end + 16);
        // If the end record stands less than 20 bytes from the start, the subtraction wraps to a
        // huge position, which ReadRecord answers with an empty string.
        if (const auto locator = ReadRecord(mDirectoryEnd - kLocatorSize, kLocatorSize, "PK\6\7");
            !locator.empty()) {
            const uint64_t position = Get<uint64_t>(locator, 8);
            if (const std::string end64 = ReadRecord(position, 56, "PK\6\6"); !end64.empty()) {
                mDirectoryEnd = position;
                disks = Get<uint64_t>(end64, 16);
                size = Get<uint64_t>(end64, 40);
                offset = Get<uint64_t>(end64, 48);
            }
        }
        // The size is tested first, so that the subtraction after it can't wrap.
        if (disks != 0 || size > mDirectoryEnd || offset > mDirectoryEnd - size)
            return false;
        mNext = mDirectoryEnd - size;
        // With the directory's end at 1053, a size of 53 and a stated offset of 900, the directory
        // begins at 1000, and so 100 bytes stand before the archive.
        mStart = mNext - offset;
        return true;
    }

    /// The field holds those of the three numbers that did not fit into the entry's record.
    void ReadZip64Field(std::string_view extra)
    {
        while (extra.size() >= 4) {
            // substr cuts a field that claims more than is there, so removing it below can't go
            // past the end.
            std::string_view field = extra.substr(4, Get<uint16_t>(extra, 2));
            if (Get<uint16_t>(extra, 0) == 1) {
                // The order is that of the format, and only numbers at their maximum take up room.
                // If size and offset are at it but the packed size isn't, the first 8 bytes are
                // the size and the next 8 the offset.
                for (uint64_t* number : {&mSize, &mPackedSize, &mOffset}) {
                    if (*number == UINT32_MAX && field.size() >= 8) {
                        *number = Get<uint64_t>(field, 0);
                        field.remove_prefix(8);
                    }
                }
                return;
            }
            extra.remove_prefix(4 + field.size());
        }
    }

    /// Never writes more than the entry announces.
    EUnpackError CopyContent(uint64_t position, KMediaFile& file)
    {
        z_stream stream = {};
        // Entries that overlap could fill the disk from a few bytes.
        if (mPackedSize > mUnreadSize || inflateInit2(&stream, -MAX_WBITS) != Z_OK)
            return eCannotReadPackage;
        // All entries together may use up the file's size once. In a file of 1000 bytes, a second
        // entry of 600 packed bytes is refused, as 400 are left.
        mUnreadSize -= mPackedSize;
        const std::unique_ptr<z_stream, int (*)(z_stream*)> cleanUp(&stream, inflateEnd);
        mBuffer.resize(2 * kBufferSize);
        // Input fills the first half and inflated data the second. Stored content is written
        // straight from the input.
        Bytef *const input = mBuffer.data(), *const output = mMethod == 0 ? input : input + kBufferSize;
        uint64_t unread = mPackedSize, size = 0;
        uLong checksum = 0;
        for (bool isAtEnd = mPackedSize == 0; !isAtEnd;) {
            // More is read only when the last piece is used up, as inflate may need several rounds
            // for one piece.
            if (stream.avail_in == 0 && unread > 0) {
                stream.next_in = input;
                stream.avail_in = uInt(std::min<uint64_t>(unread, kBufferSize));
                if (mFile.Read(input, stream.avail_in, int64_t(position)) != int64_t(stream.avail_in))
                    return eCannotReadPackage;
                position += stream.avail_in;
                unread -= stream.avail_in;
            }
            uInt count = 0;
            if (mMethod == 0) {
                // Takes the whole piece as output and leaves 0 as input, so the next round reads
                // on.
                std::swap(count, stream.avail_in);
                isAtEnd = unread == 0;
            } else {
                stream.next_out = output;
                stream.avail_out = kBufferSize;
                const int result = inflate(&stream, Z_NO_FLUSH);
                // A stream that breaks off ends here as well: without input inflate reports
                // Z_BUF_ERROR, so the loop can't run forever.
                if (result != Z_OK && result != Z_STREAM_END)
                    return eCannotReadPackage;
                count = kBufferSize - stream.avail_out;
                isAtEnd = result == Z_STREAM_END;
            }
            size += count;
            // Tested before the write, so a surplus never reaches the disk.
            if (size > mSize)
                return eCannotReadPackage;
            checksum = crc32(checksum, output, count);
            if (!file.Write({reinterpret_cast<const char*>(output), count}))
                return eCannotWriteUnpacked;
        }
        // Content that is too short or altered fails only here, after it has been written, so the
        // caller must not use the file.
        return size == mSize && checksum == mChecksum ? eUnpackDone : eCannotReadPackage;
    }

    platform::KDiskFile mFile;
    uint64_t mFileSize = 0, mUnreadSize = 0;
    uint64_t mStart = 0; // offsets count from here: other data may stand before the archive
    uint64_t mNext = 0, mDirectoryEnd = 0;
    bool mIsOpen = false;

    // The current entry
    uint64_t mMethod = 0, mChecksum = 0, mPackedSize = 0, mSize = 0, mOffset = 0;
    std::string mName;

    KString mMediaFolder;
    std::vector<Bytef> mBuffer;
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
    // Looks at no more than two entries and reads no content: a library alone will do, but a
    // second entry must begin like the media folder. Unpack can therefore still fail on an archive
    // that passes.
    const bool isValid = zip.GoToFirst() && (!zip.HasNext() || (zip.GoToNext() && zip.BeginsLikeMedia()));
    return MakeUnpackError(isValid ? eUnpackDone : eNoPackage);
}

KError Unpack(const char* archive, const KString& folder, const KString& name, const KString& mediaFolder)
{
    KArchive zip(archive);
    if (!zip.IsOpen())
        return MakeUnpackError(eCannotOpenPackage);
    // The first entry is written under the given name, and its own name serves only to find the
    // media.
    EUnpackError error = zip.GoToFirst() ? zip.Extract(folder, name) : eCannotUnpack;
    // Stops at the first error and leaves what was extracted so far to the caller. Entries outside
    // the media folder, or without a path inside the target, are skipped and are no error.
    while (error == eUnpackDone && zip.HasNext()) {
        if (!zip.GoToNext())
            error = eCannotReadPackage;
        else if (const KString medium = zip.GetMediaName(); !GetPathInFolder(mediaFolder, medium).IsEmpty())
            error = zip.Extract(mediaFolder, medium);
    }
    return MakeUnpackError(error);
}

} // namespace nyxsdk_cm_infra
