#pragma once

#include "nyxfilesdk/fileio/streams/file.h"

namespace nyxsdk_cm_infra
{

/// A file whose bytes lie in memory that its user owns, before and after.
class NYXSDK_API KMemoryFile : public KFile
{
public:
    /// A growing buffer comes from the allocation handlers, or is null with size 0. Writing may move it: take
    /// it back through GetMemoryFileInfo before closing.
    bool Open(void* buffer, size_t size, bool isGrowing);
    bool IsOpened() override;
    void Close() override;

    size_t Read(void* buffer, size_t count) override;
    size_t Write(const void* buffer, size_t count) override;
    /// A line ends at a line feed alone.
    char* ReadString(char* buffer, int size) override;

    /// From the end, the offset counts backwards.
    void Seek(kSeekPos origin, long offset) override;
    long GetPosition() override { return long(mPosition); }
    void SetPosition(long position) override;
    bool EndOfFile() override { return mPosition >= mSize; }
    int GetError() override { return 0; }

    void* GetMemoryFileInfo(unsigned long& size) override;

private:
    bool Open(const char*, const char*) override { return false; }
    bool Open(const char*, kFileMode, bool) override { return false; }

    char* mBuffer = nullptr;
    size_t mCapacity = 0;
    size_t mSize = 0;
    size_t mPosition = 0; // never above the size
    bool mIsGrowing = false;
};

} // namespace nyxsdk_cm_infra
