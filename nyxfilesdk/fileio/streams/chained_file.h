#pragma once

#include "nyxfilesdk/fileio/streams/file.h"

namespace nyxsdk_cm_infra
{

/// A layer of a stream. The lowest one stands on a file; one above another may change the bytes on their way.
/// This one passes everything on.
class NYXSDK_API KChainedFile
{
public:
    enum EMode : int { eNone, eRead, eWrite };

    /// The offset is where the layer's data begin in the stream below.
    explicit KChainedFile(long offset = 0, KChainedFile* below = nullptr, EMode mode = eNone,
                          bool ownsBelow = true);
    virtual ~KChainedFile();
    KChainedFile(const KChainedFile&) = delete;
    KChainedFile& operator=(const KChainedFile&) = delete;

    /// Opens a file in memory, as KMemoryFile does.
    virtual bool Open(void* buffer, size_t size, bool isGrowing);
    /// Takes an open file, which stays its user's.
    virtual bool Open(KFile* file);
    virtual bool Open(const char* name, const char* mode);
    virtual bool Open(const char* name, kFileMode mode, bool isText = false);
    virtual bool IsOpened() const;
    /// Writes what is still in memory; only Flush tells whether that worked.
    virtual void Close();
    virtual bool Flush();

    virtual size_t Read(void* buffer, size_t count);
    virtual size_t Write(const void* buffer, size_t count);
    virtual char* ReadString(char* buffer, int size);
    /// Writes as printf, at most 16,383 bytes, into the stream below.
    virtual void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    virtual void Seek(kSeekPos origin, long offset);
    virtual long GetPosition() const;
    virtual void SetPosition(long position);
    virtual bool EndOfFile() const;
    virtual int Truncate(size_t size);

    virtual int GetError() const;
    virtual void ClearError();

    virtual const KString& GetFullFileName() const;
    virtual void* GetMemoryFileInfo(unsigned long& size) const;

protected:
    const long mOffset;
    EMode mMode;

private:
    template <class Result, class Call>
    Result Pass(Result none, Call call) const;
    template <class... Mode>
    bool OpenByName(EMode layerMode, const char* name, Mode... mode);

    KChainedFile* const mBelow;
    const bool mOwnsBelow;
    KFile* mFile = nullptr;          // what the lowest layer stands on
    std::unique_ptr<KFile> mOwnFile; // the same, when this layer made it
};

} // namespace nyxsdk_cm_infra
