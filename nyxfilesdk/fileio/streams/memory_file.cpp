/*
 * Gives KFile's interface to a block of memory that the user hands over and gets back. Reads and
 * writes copy at one shared position, which stays between 0 and the size, so the remaining length
 * never wraps below zero. Only Write can replace the block, and only for a growing file, so
 * pointers into it hold until then.
 */
#include "nyxfilesdk/fileio/streams/memory_file.h"

#include "nyxfilesdk/base/memory/allocation.h"

#include <algorithm>
#include <cstring>

namespace nyxsdk_cm_infra
{

bool KMemoryFile::Open(void* buffer, size_t size, bool isGrowing)
{
    if (!buffer && (size > 0 || !isGrowing))
        return false;
    mBuffer = static_cast<char*>(buffer);
    // All of the buffer counts as content at first, so a fixed one can be overwritten but not
    // extended.
    mCapacity = mSize = size;
    mPosition = 0;
    mIsGrowing = isGrowing;
    return true;
}

// A growing file may have no buffer before its first write, yet it is open.
bool KMemoryFile::IsOpened() { return mBuffer || mIsGrowing; }

void KMemoryFile::Close()
{
    // The buffer is only forgotten here; freeing it is up to its user.
    mBuffer = nullptr;
    mCapacity = mSize = mPosition = 0;
    mIsGrowing = false;
}

size_t KMemoryFile::Read(void* buffer, size_t count)
{
    if (!buffer || !mBuffer)
        return 0;
    count = std::min(count, mSize - mPosition);
    std::memcpy(buffer, mBuffer + mPosition, count);
    mPosition += count;
    return count;
}

size_t KMemoryFile::Write(const void* buffer, size_t count)
{
    if (!buffer || !IsOpened())
        return 0;
    size_t room = mCapacity - mPosition;
    if (count > room && mIsGrowing) {
        // The capacity at least doubles, which keeps many small writes cheap. With capacity 100,
        // position 90 and 30 bytes to write, it becomes 200; from nothing, 5 bytes give 6. The
        // members change only after the allocation has succeeded.
        size_t capacity = mCapacity + std::max(mCapacity, count - room + 1);
        void* grown = NyxSdkRealloc(mBuffer, capacity);
        if (!grown)
            return 0;
        mBuffer = static_cast<char*>(grown);
        mCapacity = capacity;
    } else {
        count = std::min(count, room);
    }
    std::memcpy(mBuffer + mPosition, buffer, count);
    mPosition += count;
    mSize = std::max(mSize, mPosition);
    return count;
}

char* KMemoryFile::ReadString(char* buffer, int size)
{
    if (!buffer || size < 1 || EndOfFile())
        return nullptr;
    size_t length = std::min(size_t(size) - 1, mSize - mPosition);
    // Up to size - 1 bytes are searched, and the line feed is kept: "ab\ncd" gives "ab\n" first,
    // then "cd".
    if (const void* lineEnd = std::memchr(mBuffer + mPosition, '\n', length))
        length = size_t(static_cast<const char*>(lineEnd) - (mBuffer + mPosition)) + 1;
    buffer[Read(buffer, length)] = 0;
    return buffer;
}

void KMemoryFile::Seek(kSeekPos origin, long offset)
{
    // Of 100 bytes, 10 from the end leads to 90, and 120 is held at 0. SetPosition ignores such
    // targets instead.
    long target = origin == eSeekBegin     ? offset
                  : origin == eSeekCurrent ? GetPosition() + offset
                  : origin == eSeekEnd     ? long(mSize) - offset
                                           : 0;
    mPosition = size_t(std::clamp(target, 0L, long(mSize)));
}

void KMemoryFile::SetPosition(long position)
{
    if (position >= 0 && size_t(position) <= mSize)
        mPosition = size_t(position);
}

void* KMemoryFile::GetMemoryFileInfo(unsigned long& size)
{
    size = mSize;
    return mBuffer;
}

} // namespace nyxsdk_cm_infra
