#pragma once

#include "nyxfilesdk/base/memory/allocation.h"

#include <cstddef>
#include <cstdint>

namespace nyxsdk_cm_infra
{

/// A piece of a stream held in memory, so that small transfers and seeks cost nothing and a record's header
/// can be completed in place. The stream says how bytes come in and go out, in whole blocks of its own size.
class KStreamWindow
{
public:
    /// The block size is a power of two.
    explicit KStreamWindow(size_t blockSize = 1) : mBlockSize(blockSize) {}
    virtual ~KStreamWindow() { NyxSdkFree(mBytes); }
    KStreamWindow(const KStreamWindow&) = delete;
    KStreamWindow& operator=(const KStreamWindow&) = delete;

    // Each returns the count of bytes moved: fewer at the end of the stream and on failure.
    size_t Read(void* buffer, size_t count, int64_t position);
    size_t Write(const void* buffer, size_t count, int64_t position);

    /// Stores what has changed. After a failure the bytes stay and can be stored later.
    bool Flush();
    /// Forgets all bytes, for a stream that was changed behind the window.
    void Drop() { mSize = mChangedBegin = mChangedEnd = 0; }
    /// Forgets what lies behind the stream's new end, so that it needs no place there.
    void DropBehind(int64_t end);
    /// Where the bytes that are not stored yet end; 0 when there are none.
    int64_t GetChangedEnd() const { return HasChanges() ? mBase + int64_t(mChangedEnd) : 0; }

protected:
    /// Both start at a block and get whole blocks; a stream's last one may be shorter.
    virtual size_t Load(void* buffer, size_t count, int64_t position) = 0;
    virtual size_t Store(const void* buffer, size_t count, int64_t position) = 0;

    int64_t mBlocksEnd = 0; // of the blocks that the stream holds, where they are larger than a byte

private:
    bool HasChanges() const { return mChangedBegin < mChangedEnd; }
    bool Holds(int64_t position) const { return position >= mBase && position < mBase + int64_t(mSize); }
    bool IsBlockStart(int64_t position) const { return (size_t(position) & (mBlockSize - 1)) == 0; }
    size_t RoundDown(size_t offset) const { return offset & ~(mBlockSize - 1); }
    size_t GetWriteLimit() const;
    bool Reserve(size_t size);
    bool LoadBlock(size_t offset);

    const size_t mBlockSize;
    char* mBytes = nullptr;
    size_t mCapacity = 0;
    int64_t mBase = 0; // the first byte's position in the stream
    size_t mSize = 0;
    size_t mChangedBegin = 0; // offsets
    size_t mChangedEnd = 0;
};

} // namespace nyxsdk_cm_infra
