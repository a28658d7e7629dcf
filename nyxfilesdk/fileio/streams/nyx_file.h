/*
 * Offers files, paths and directories to hosts under names of their own. KNyxFile wraps one KFile
 * and passes each call on, so position, modes and errors behave as they do there. Its functions
 * are not virtual, except the destructor, so a derived class cannot change what a call through the
 * base does. The free functions below keep no state and forward to the path and directory
 * functions.
 */
#pragma once

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/fileio/streams/file.h"

#include <cstdint>

namespace nyxsdk_cm_infra
{

/// A file for hosts. Each function is that of KFile.
class NYXSDK_API KNyxFile
{
public:
    using eFileMode = kFileMode;
    using eSeekPos = kSeekPos;
    using enum kFileMode;
    using enum kSeekPos;

    KNyxFile() = default;
    virtual ~KNyxFile() = default;

    // The default mode creates an empty file, so opening an existing one without a mode discards
    // its content. To read, pass eFileRead; to change a file in place, use the other Open with
    // "r+b".
    bool Open(const char* name, eFileMode mode = eFileReadWrite, bool isText = false)
    {
        return mFile.Open(name, mode, isText);
    }
    bool Open(const char* name, const char* mode) { return mFile.Open(name, mode); }
    bool IsOpened() { return mFile.IsOpened(); }
    void Close() { mFile.Close(); }

    size_t Read(void* buffer, size_t count) { return mFile.Read(buffer, count); }
    size_t Write(const void* buffer, size_t count) { return mFile.Write(buffer, count); }
    char* ReadString(char* buffer, int size) { return mFile.ReadString(buffer, size); }
    void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    // For this and the other numbers, 0 may be a value from the file or a sign that it ended;
    // EndOfFile tells which.
    int ReadInt32(int* value, bool swap = false) { return mFile.ReadInt32(value, swap); }
    unsigned int ReadUInt32(unsigned int* value, bool swap = false) { return mFile.ReadUInt32(value, swap); }
    short ReadInt16(short* value, bool swap = false) { return mFile.ReadInt16(value, swap); }
    unsigned short ReadUInt16(unsigned short* value, bool swap = false)
    {
        return mFile.ReadUInt16(value, swap);
    }
    char ReadChar(char* value) { return mFile.ReadChar(value); }
    unsigned char ReadUChar(unsigned char* value) { return mFile.ReadUChar(value); }

    // The offset is added from the end as well, so -10 leads to 10 bytes before it.
    void Seek(eSeekPos origin, long offset) { mFile.Seek(origin, offset); }
    long GetPosition() { return mFile.GetPosition(); }
    void SetPosition(long position) { mFile.SetPosition(position); }
    bool EndOfFile() { return mFile.EndOfFile(); }
    // The position stays where it was, even past the new end.
    int Truncate(size_t size) { return mFile.Truncate(size); }

    const char* GetFullFileName() { return mFile.GetFullFileName(); }
    eFileMode GetFileMode() const { return mFile.GetFileMode(); }
    int GetError() { return mFile.GetError(); }
    void ClearError() { mFile.ClearError(); }

    static int Remove(const char* name) { return KFile::Remove(name); }
    static int Rename(const char* name, const char* newName) { return KFile::Rename(name, newName); }

private:
    // KFile cannot be copied, so neither can this class. Its destructor closes the file and writes
    // what is still in memory.
    KFile mFile;
};

// The functions of paths and directories under the names that hosts know.
inline KString KNyxFullPath(const char* path) { return KFullPath(path); }
inline KString KNyxExtractDirectory(const char* path) { return ExtractDirectory(path); }
inline KString KNyxExtractFileName(const char* path, bool keepExtension)
{
    return ExtractFileName(path, keepExtension);
}
inline KString KNyxExtractFileExtension(const char* path) { return ExtractFileExtension(path); }
inline KString KNyxChangeFileExtension(const char* path, const char* extension)
{
    return ChangeFileExtension(path, extension);
}
inline KString KNyxCleanPath(const char* path) { return KCleanPath(path); }
inline KString KNyxGetRelativeFilePath(const char* base, const char* path)
{
    return GetRelativeFilePath(base, path);
}
inline bool KNyxIsRelativePath(const char* path) { return GetIsRelativePath(path); }
inline bool KNyxFileExist(const char* path) { return FileExist(path); }
inline bool KNyxEnsureDirectoryExistance(const char* path) { return KEnsureDirectoryExistance(path); }
inline KString KNyxMakeFullPath(const char* folder, const char* path) { return MakeFullPath(folder, path); }
inline KString KNyxGetCurrentDirectory() { return KGetCurrentDirectory(); }

/// The folder of the program that runs, with "/" at its end.
NYXSDK_API KString KNyxGetApplicationDirectory();
/// Bytes that this process can still take.
NYXSDK_API uint64_t KGetProcessVirtualMemoryAvailSize();

} // namespace nyxsdk_cm_infra
