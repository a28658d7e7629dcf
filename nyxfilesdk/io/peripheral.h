#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/peripheral.h"
#include "nyxfilesdk/objects/stream.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <cstdint>
#include <cstdio>
#include <map>
#include <memory>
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

/// Keeps the content of objects in one temporary file, until the object ends or Reset. Content that is stored
/// anew gets another place, and its old one is free for what comes next.
///
/// A process that the host has forked stores in a file of its own. What was stored before it reads from that
/// of its parent, which waits for it: else either may read what the other one is at.
class NYXSDK_API TempFilePeripheral : public KNyxPeripheral
{
public:
    explicit TempFilePeripheral(int64_t maxFileSize = INT32_MAX) : mMaxFileSize(maxFileSize) {}
    ~TempFilePeripheral() override;

    void Reset() override;
    /// When it fails, what was stored before can still be restored, unless the file had no room for both.
    bool StoreContent(KNyxObject* object) override;
    /// As often as wanted.
    bool RestoreContent(KNyxObject* object) override;
    bool CanStore(KNyxObject* object) override { return object; }
    bool CanRestore(KNyxObject* object) override { return object; }

private:
    struct KPlace
    {
        int64_t mBegin;
        int64_t mEnd;
        KNyxWeakPointer<KNyxObject> mObject;
        std::shared_ptr<KNyxTempFileStream> mStream;
    };
    using KPlaces = std::unordered_map<uint64_t, KPlace>;

    void BeginOwnFile();
    void Release(KPlaces::iterator place);
    void ReleaseEndedObjects();

    std::shared_ptr<KNyxTempFileStream> mStream;
    int mProcess = 0; // whose stream it is
    KPlaces mPlaces;  // by the objects' unique ids, which no later object has
    int64_t mMaxFileSize;
    std::map<int64_t, int64_t> mFree{{0, mMaxFileSize}}; // the ends of all other places, by their beginnings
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
