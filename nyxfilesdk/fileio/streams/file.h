#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstddef>
#include <cstdio>
#include <memory>

namespace nyxsdk_cm_infra
{

enum kFileMode : int { eFileRead, eFileWrite, eFileReadWrite, eFileAppend };
enum kSeekPos : int { eSeekBegin, eSeekCurrent, eSeekEnd };

/// A byte stream over one file on disk. Changes may stay in memory until Flush or Close.
class NYXSDK_API KFile
{
public:
    KFile();
    virtual ~KFile();
    KFile(const KFile&) = delete;
    KFile& operator=(const KFile&) = delete;

    /// The mode is one of fopen: "rb", "w+b" and so on. Closes the file open before.
    virtual bool Open(const char* name, const char* mode);
    /// eFileWrite and eFileReadWrite begin with an empty file.
    virtual bool Open(const char* name, kFileMode mode, bool isText = false);
    virtual bool IsOpened();
    /// Writes what is still in memory; only Flush tells whether that worked.
    virtual void Close();
    virtual bool Flush();

    /// Both return the count of bytes moved.
    virtual size_t Read(void* buffer, size_t count);
    virtual size_t Write(const void* buffer, size_t count);
    /// Reads a line with its end, at most size - 1 bytes. Null at the end of the file.
    virtual char* ReadString(char* buffer, int size);
    /// Writes as printf, at most 16,383 bytes.
    virtual void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    // Each returns the number too. When the file ends before, it returns 0 and changes nothing.
    virtual int ReadInt32(int* value, bool swap = false);
    virtual unsigned int ReadUInt32(unsigned int* value, bool swap = false);
    virtual short ReadInt16(short* value, bool swap = false);
    virtual unsigned short ReadUInt16(unsigned short* value, bool swap = false);
    virtual char ReadChar(char* value);
    virtual unsigned char ReadUChar(unsigned char* value);

    virtual void Seek(kSeekPos origin, long offset);
    virtual long GetPosition();
    virtual void SetPosition(long position);
    /// True once a read has met the end.
    virtual bool EndOfFile();
    /// Returns 0, or -1 on failure.
    virtual int Truncate(size_t size);

    /// Not 0 after a failed read or write, until cleared.
    virtual int GetError();
    virtual void ClearError();

    /// The name as given to Open.
    virtual const KString& GetFullFileName() { return mFullFileName; }
    virtual kFileMode GetFileMode() const { return mMode; }
    /// The bytes of a file in memory; null for one on disk.
    virtual void* GetMemoryFileInfo(unsigned long& size);

    // Each returns 0, or -1 on failure. Rename never replaces a file.
    static int Remove(const KString& name);
    static int Rename(const KString& name, const KString& newName);

private:
    template <class Number>
    Number ReadNumber(Number* value, bool swap);

    struct KDisk;
    std::unique_ptr<KDisk> mDisk; // while open
    kFileMode mMode = eFileRead;
    KString mFullFileName;
};

/// Reads a line with its end: a line feed, a carriage return or both. Null at the end of the file.
NYXSDK_API char* KFgets(char* buffer, int size, std::FILE* stream);
/// As fopen, for UTF-8 names with slashes of either kind. A folder does not open.
NYXSDK_API bool WideCharFileOpen(std::FILE** stream, const char* name, const char* mode);

} // namespace nyxsdk_cm_infra
