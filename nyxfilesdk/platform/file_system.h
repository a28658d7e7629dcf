#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

/// Files and folders of the system. Names are UTF-8, with "/" or "\" between their parts, since old scenes
/// hold both; nobody else needs to convert them.
namespace nyxsdk_cm_infra::platform
{

/// An open file. Each transfer names its place, so that there is no position to keep.
class KDiskFile
{
public:
    enum EOpenMode {
        eRead,       // an existing file
        eUpdate,     // an existing file, for reading and writing
        eCreate,     // new or emptied, for writing
        eCreateRead, // new or emptied, for reading and writing
        eAppend,     // new or existing; every write goes to the end
        eAppendRead  // the same, for reading too
    };

    KDiskFile() = default;
    ~KDiskFile() { Close(); }
    KDiskFile(const KDiskFile&) = delete;
    KDiskFile& operator=(const KDiskFile&) = delete;

    /// Closes the file open before. A folder does not open.
    bool Open(const char* name, EOpenMode mode);
    bool IsOpen() const { return mDescriptor >= 0; }
    /// False when the system could not keep what was written.
    bool Close();

    /// Bytes read: fewer than asked for at the end of the file, or where the next read fails. -1 on failure.
    int64_t Read(void* buffer, size_t count, int64_t position);
    /// Bytes written: fewer than given when the disk is full or fails.
    int64_t Write(const void* buffer, size_t count, int64_t position);
    /// -1 on failure.
    int64_t GetSize() const;
    /// Cuts the file, or fills it up with zeros.
    bool SetSize(int64_t size);
    /// Waits until the disk holds what was written.
    bool Sync();
    /// Waits until no other process holds the lock of this file, and holds it until the file is closed.
    bool Lock();

private:
    friend class KReplacementFile;
    int mDescriptor = -1;
};

/// Reads all that a file holds. False when that fails.
bool ReadFile(const char* name, std::string& content);

/// New content for a file. It takes the place of the old one in one step. Until then, and for good when
/// anything fails, the file stays as it was: what there was before is only given up when all of the new
/// content is on the disk.
class KReplacementFile
{
public:
    enum EReplaced {
        eTarget, // what the name leads to, also through a link: for names that the host gives
        eName,   // whatever has the name, a link itself
        eNothing // the name must be free
    };

    KReplacementFile(const char* name, EReplaced replaced) : KReplacementFile(name, replaced, false) {}
    /// A new private file can be read by its owner alone; an old file keeps its rights.
    explicit KReplacementFile(const char* name, bool isPrivate = false)
        : KReplacementFile(name, eTarget, isPrivate)
    {}
    ~KReplacementFile();
    KReplacementFile(const KReplacementFile&) = delete;
    KReplacementFile& operator=(const KReplacementFile&) = delete;

    bool Write(std::string_view bytes);
    /// Where the new content stands until then, for those who write it in another way. Empty when there is no
    /// such place.
    const char* GetName() const;
    /// Waits until the disk holds what was written, if an old file is to give way to it. Finish does so too,
    /// but two files that belong together should both be safe before the first takes its place.
    bool Sync() { return mFile.IsOpen() && (mTemporary.empty() || mIsNew || mFile.Sync()); }
    /// False when this or any write before has failed.
    bool Finish();
    /// The text for an old file that stays though the new one is whole: it is somebody else's in a folder
    /// such as /tmp, or mounted by itself. Empty when Finish has failed for another reason.
    const char* GetRefusal() const { return mRefusal; }
    static constexpr const char* kRefusal = "The old file can't be replaced. Save under another name";

private:
    KReplacementFile(const char* name, EReplaced replaced, bool isPrivate);

    EReplaced mReplaced;
    std::string mName;
    std::string mTemporary; // empty for what is no regular file: it is written directly
    bool mIsNew = true;     // there was no file of that name
    const char* mRefusal = "";
    KDiskFile mFile;
};

/// As fopen; null for a folder.
std::FILE* OpenStream(const char* name, const char* mode);
/// Opens a file of this user alone for appending, in a folder where others may have made a file or link of
/// that name: then null.
std::FILE* OpenPrivateLog(const char* name);

struct KFileStatus
{
    bool mIsFolder = false;
    bool mIsFile = false;     // a regular one, no pipe or device
    bool mIsReadOnly = false; // the owner has no right to write
    int64_t mSize = 0;
    int64_t mModified = 0; // seconds since 1970
    uint64_t mDevice = 0;  // two names of one file give the same device and index
    uint64_t mIndex = 0;
};

/// Follows links. False when there is nothing of that name.
bool GetStatus(const char* name, KFileStatus& status);
/// Whether the name itself, without the separators at its end, is a symbolic link.
bool IsLink(const char* name);
/// Whether this process may write into the file or folder.
bool IsWritable(const char* name);
/// Sets the times of the last access and change, in seconds since 1970.
bool SetModified(const char* name, int64_t seconds);

/// Removes a file or a link, never a folder.
bool RemoveFile(const char* name);
/// Gives a file or folder another name, in one step. A file of that name is replaced, or else in the way.
bool Rename(const char* name, const char* newName, bool mayReplace);

/// False when there is something of that name, or the folder above is missing.
bool MakeFolder(const char* name);
/// Removes an empty folder.
bool RemoveFolder(const char* name);

struct KFolderEntry
{
    KString mName;
    bool mIsFolder = false; // also for a link to a folder
    bool mIsLink = false;
};

/// What the folder holds, sorted by name, without "." and ".." and names that hold "\". False when it cannot
/// be read.
bool ListFolder(const char* name, std::vector<KFolderEntry>& entries);

KString GetCurrentFolder();
/// Where a path to a folder leads in the end, without links and "..". Empty when there is no such folder.
KString GetRealFolder(const char* name);
/// The same for a file or folder.
KString GetRealPath(const char* name);
bool SetCurrentFolder(const char* name);
/// Ends in "/".
KString GetTemporaryFolder();
/// Makes an empty file, which others cannot read. Its name begins with the prefix and ends in the extension,
/// which has its dot. Returns the whole name, empty on failure.
KString MakeTemporaryFile(const char* folder, const char* prefix, const char* extension = "");
/// Makes a folder that only this user can enter, with a name that begins with the prefix and cannot be
/// guessed. Returns the whole name with "/" at its end, empty on failure.
KString MakePrivateFolder(const char* folder, const char* prefix);
/// The same one each time for this user, unless somebody else has made something of that name.
KString GetUsersPrivateFolder(const char* folder, const char* prefix);
/// Where this user keeps documents; empty when that is nowhere.
KString GetDocumentsFolder();
/// The program that runs.
KString GetExecutablePath();
/// Bytes that this process can still take: memory and swap, within its own limit.
uint64_t GetAvailableMemory();

} // namespace nyxsdk_cm_infra::platform
