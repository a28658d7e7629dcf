#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/peripheral.h"
#include "nyxfilesdk/objects/stream.h"

#include <cstdint>
#include <cstdio>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// A stream on a temporary file, which other users cannot read.
class NYXSDK_API KNyxTempFileStream : public KNyxStream
{
public:
    enum EState : int { eNew, eOpen, eDiscarded };

    KNyxTempFileStream() = default;
    KNyxTempFileStream(const KNyxTempFileStream&) = delete;
    KNyxTempFileStream& operator=(const KNyxTempFileStream&) = delete;
    /// Leaves the file on the disk.
    ~KNyxTempFileStream() override { KNyxTempFileStream::Close(); }

    int GetState() override;
    /// Begins a new file, unless one is open.
    bool Open() override;
    /// Leaves the file on the disk.
    bool Close() override;
    bool Discard() override;
    size_t Write(const void* data, size_t size) override;
    size_t Read(void* data, size_t size) const override;

    // Both fail without an open file.
    bool Seek(int64_t position);
    bool Flush();
    /// -1 without an open file.
    int64_t GetPosition() const;

private:
    std::FILE* mFile = nullptr;
    bool mIsDiscarded = false;
    KString mFileName;
};

/// Keeps the content of objects in one temporary file until Reset. Each object has one place in the temporary
/// file, and a new one at its end when its content has grown. When the file is full, content stays in memory.
///
/// A process that the host has forked stores nothing, and may read while its parent waits.
class NYXSDK_API TempFilePeripheral : public KNyxPeripheral
{
public:
    explicit TempFilePeripheral(int64_t maxFileSize = INT32_MAX) : mMaxFileSize(maxFileSize) {}
    ~TempFilePeripheral() override { LeaveFile(); }

    void Reset() override;
    /// When it fails, nothing is stored of the object.
    bool StoreContent(KNyxObject* object) override;
    /// As often as wanted.
    bool RestoreContent(KNyxObject* object) override;
    bool CanStore(KNyxObject* object) override { return object; }
    bool CanRestore(KNyxObject* object) override { return object; }

private:
    struct KPlace
    {
        int64_t mBegin = 0;
        int64_t mSize = 0;
        bool mIsStored = false;
    };

    /// False in a forked process.
    bool OpenOwnFile();
    void LeaveFile();
    bool Write(KNyxObject& object, KPlace& place);

    KNyxTempFileStream mStream;
    int mProcess = 0;                             // whose file it is
    std::unordered_map<uint64_t, KPlace> mPlaces; // by the objects' unique ids, which no later object has
    int64_t mMaxFileSize;
    int64_t mEnd = 0;
};

/// Lets objects drop their content for good.
class NYXSDK_API NullPeripheral : public KNyxPeripheral
{
public:
    void Reset() override {}
    bool StoreContent(KNyxObject*) override { return true; }
    bool RestoreContent(KNyxObject*) override { return false; }
    bool CanStore(KNyxObject* object) override { return object; }
    bool CanRestore(KNyxObject*) override { return false; }
};

// One of each, for any document. The file of the first one goes with the program.
extern NYXSDK_API KNyxPeripheral* const TMPFILE_PERIPHERAL;
extern NYXSDK_API KNyxPeripheral* const NULL_PERIPHERAL;

} // namespace nyxsdk_cm_infra
