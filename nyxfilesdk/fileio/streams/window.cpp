#include "nyxfilesdk/fileio/streams/window.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{
namespace
{

// Larger transfers go straight through.
constexpr size_t kReadSize = 64 << 10;
constexpr size_t kWriteSize = 1 << 20;
// Reading begins a little before the place asked for, where the system's own pages begin.
constexpr int64_t kPageSize = 4096;

} // namespace

size_t KStreamWindow::Read(void* buffer, size_t count, int64_t position)
{
    char* to = static_cast<char*>(buffer);
    size_t done = 0;
    while (done < count) {
        int64_t place = position + int64_t(done);
        size_t rest = count - done;
        if (Holds(place)) {
            size_t offset = size_t(place - mBase);
            size_t piece = std::min(rest, mSize - offset);
            std::memcpy(to + done, mBytes + offset, piece);
            done += piece;
            continue;
        }
        if (!Flush())
            break;
        if (rest >= kReadSize && IsBlockStart(place)) {
            size_t whole = RoundDown(rest);
            size_t loaded = Load(to + done, whole, place);
            done += loaded;
            if (loaded == 0) // a shorter piece may end before a failure, which the next one meets
                break;
            continue;
        }
        if (!Reserve(kReadSize))
            break;
        Drop();
        mBase = place - place % kPageSize;
        mSize = Load(mBytes, kReadSize, mBase);
        if (!Holds(place))
            break;
    }
    return done;
}

size_t KStreamWindow::Write(const void* buffer, size_t count, int64_t position)
{
    const char* from = static_cast<const char*>(buffer);
    size_t done = 0;
    while (done < count) {
        int64_t place = position + int64_t(done);
        size_t rest = count - done;
        if (rest >= kWriteSize && IsBlockStart(place)) {
            if (!Flush())
                break;
            Drop();
            size_t whole = RoundDown(rest);
            size_t stored = Store(from + done, whole, place);
            done += stored;
            if (stored < whole)
                break;
            continue;
        }
        if (!Reserve(kWriteSize))
            break;
        bool isNext = place == mBase + int64_t(mSize) && mSize < GetWriteLimit();
        if (!Holds(place) && !isNext) {
            if (!Flush())
                break;
            Drop();
            mBase = int64_t(RoundDown(size_t(place)));
            if (mBase < place && !LoadBlock(0))
                break;
        }
        size_t offset = size_t(place - mBase);
        size_t piece = std::min(rest, GetWriteLimit() - offset);
        size_t end = offset + piece;
        if (end > mSize) {
            const size_t wholeEnd = RoundDown(end);
            if (wholeEnd == end)
                mSize = end;
            else if (!LoadBlock(wholeEnd))
                break;
        }
        std::memcpy(mBytes + offset, from + done, piece);
        mChangedBegin = HasChanges() ? std::min(mChangedBegin, offset) : offset;
        mChangedEnd = std::max(mChangedEnd, end);
        done += piece;
    }
    return done;
}

bool KStreamWindow::Flush()
{
    if (!HasChanges())
        return true;
    size_t begin = RoundDown(mChangedBegin);
    size_t end = RoundDown(mChangedEnd + mBlockSize - 1);
    size_t stored = Store(mBytes + begin, end - begin, mBase + int64_t(begin));
    bool isStored = stored == end - begin;
    mChangedBegin = isStored ? 0 : begin + RoundDown(stored);
    mChangedEnd = isStored ? 0 : mChangedEnd;
    return isStored;
}

void KStreamWindow::DropBehind(int64_t end)
{
    mSize = size_t(std::clamp<int64_t>(end - mBase, 0, int64_t(mSize)));
    mChangedEnd = std::min(mChangedEnd, mSize);
}

/// The size up to which the window grows. It ends at a round position, since the system takes writes much
/// faster that begin and end there.
size_t KStreamWindow::GetWriteLimit() const
{
    return std::max(kWriteSize - size_t(mBase) % kWriteSize, mSize);
}

bool KStreamWindow::Reserve(size_t size)
{
    if (size <= mCapacity)
        return true;
    void* bytes = NyxSdkRealloc(mBytes, size);
    if (!bytes)
        return false;
    mBytes = static_cast<char*>(bytes);
    mCapacity = size;
    return true;
}

/// Takes in the block that is written in part only. Behind the stream's end it is zeros. False when the
/// stream has the block but cannot be read: the rest of it would be lost.
bool KStreamWindow::LoadBlock(size_t offset)
{
    const int64_t position = mBase + int64_t(offset);
    const size_t loaded = Load(mBytes + offset, mBlockSize, position);
    if (loaded < mBlockSize && position < mBlocksEnd)
        return false;
    std::memset(mBytes + offset + loaded, 0, mBlockSize - loaded);
    mSize = offset + mBlockSize;
    return true;
}

} // namespace nyxsdk_cm_infra
