#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <memory>

namespace nyxsdk_cm_infra
{

enum kDirEntType { eFileEntry, eDirectoryEntry };

/// Walks the entries of a directory: "." and "..", then the others by their names.
class NYXSDK_API KDir
{
public:
    KDir();
    ~KDir();
    KDir(const KDir&) = delete;
    KDir& operator=(const KDir&) = delete;

    /// Takes a directory, or one with a pattern: "dir/*.nyx". Case makes no difference in a pattern, and
    /// "*.*" stands for every name. The first entry is there at once; false when there is none.
    bool Open(const char* directory);
    /// Makes the directory if it is missing, then opens it.
    bool Create(const char* directory);
    bool Next();
    void Close();
    bool IsOpen() const { return mSearch.get(); }

    // The current entry; texts are valid until Close. The extension comes without its dot.
    const char* Name() const;
    const char* GetExt() const;
    kDirEntType GetType() const;

    /// Deletes the files in the directory, and the directory when that leaves it empty.
    void Delete(const char* directory);
    /// True for a missing directory too.
    bool IsEmpty(const char* directory) const;

private:
    struct KSearch;
    std::unique_ptr<KSearch> mSearch; // while open
};

/// Whether the name is a file that can be read.
NYXSDK_API bool FileExist(const char* name);
NYXSDK_API bool FileIsReadOnly(const char* name);
/// True for a missing path too.
NYXSDK_API bool IsPathHidden(const char* path);

/// True for the empty text, the current directory.
NYXSDK_API bool KDirectoryExist(const char* directory);
/// Never replaces a directory.
NYXSDK_API bool KDirectoryRename(const char* directory, const char* newName);
/// True for a missing directory too.
NYXSDK_API bool KDirectoryIsReadOnly(const char* directory);
/// Removes the directory with its files, and with its directories when recursive. Links are removed, never
/// followed. False when something stays.
NYXSDK_API bool KDirectoryRemove(const char* directory, bool recursive);
/// Makes the directories that a file needs: the last name is the file's, unless the path ends in "/".
NYXSDK_API bool KEnsureDirectoryExistance(const char* path);

// The current directory belongs to the whole process.
NYXSDK_API bool KSetCurrentDirectory(const KString& directory);
NYXSDK_API KString KGetCurrentDirectory();
NYXSDK_API KString KGetCurrentDirectoryWithHostName();

// Sizes and dates of files that cannot be examined are 0 or empty. Dates are in seconds since 1970.
/// At most 2147483647.
NYXSDK_API int GetFileSize(const char* name);
/// "12 KB" or, when raw, the count of bytes.
NYXSDK_API KString GetFileSizeString(const char* name, bool raw);
NYXSDK_API long GetFileLastDate(const char* name);
NYXSDK_API bool SetFileLastDate(const char* name, long date);
/// "12/31/2009 11:59 PM" in local time.
NYXSDK_API KString GetFileLastDateString(const char* name);

/// False for an empty or missing source and after a failure, which leaves no half of a file.
NYXSDK_API bool KCopyFile(const char* destination, const char* source);

/// A name that is free now.
NYXSDK_API KString GetTempName(const char* directory, const char* prefix);
/// Also makes an empty file of that name.
NYXSDK_API KString GetTempNameInDir(const char* directory, const char* prefix);
/// Ends in "/".
NYXSDK_API KString kGetTempPath();

// Directories that a host may set for the whole process; empty at first.
NYXSDK_API const char* KLib_GetMasterDirectory();
NYXSDK_API void KLib_SetMasterDirectory(const char* directory);
NYXSDK_API const char* KLib_GetHomeDirectory();
NYXSDK_API void KLib_SetHomeDirectory(const char* directory);
NYXSDK_API const char* KLib_GetConfigDirectory();
NYXSDK_API void KLib_SetConfigDirectory(const char* directory);

} // namespace nyxsdk_cm_infra
