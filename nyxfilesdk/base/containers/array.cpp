#include "nyxfilesdk/base/containers/array.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/platform/memory.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

bool KArrayStorage::SetCapacity(int64_t count, size_t typeSize, bool mayShrink)
{
    int64_t blocks = std::max<int64_t>(1, (count + 3) / 4);
    if (blocks == GetBlockCount() || (!mayShrink && blocks < GetBlockCount()))
        return true;
    if (count < 0 || count > kMaxCapacity)
        return false;
    // Not when it grows bit by bit: the whole block has to be announced each time.
    const bool growsMuch = blocks - GetBlockCount() > GetBlockCount() / 8;
    const size_t size = sizeof(KHeader) + size_t(blocks) * 4 * typeSize;
    void* buffer = NyxSdkRealloc(mHeader, size);
    if (!buffer)
        return false;
    if (growsMuch)
        platform::AnnounceFilling(buffer, size);
    bool isNew = !mHeader;
    mHeader = static_cast<KHeader*>(buffer);
    if (isNew)
        mHeader->mArrayCount = 0;
    mHeader->mBlockCount = int(blocks);
    return true;
}

bool KArrayStorage::Prepare(int count, size_t typeSize)
{
    if (count < 0 || !SetCapacity(count, typeSize, false))
        return false;
    ClearSlots(count, (int64_t(std::max(count, 1)) + 3) / 4 * 4, typeSize);
    mHeader->mArrayCount = count;
    return true;
}

bool KArrayStorage::OpenGap(int index, int count, size_t typeSize)
{
    int64_t used = GetArrayCount();
    int64_t capacity = 4 * int64_t(GetBlockCount());
    if (used + count > capacity) {
        int64_t newCapacity = std::clamp<int64_t>(2 * capacity, 4, kMaxCapacity);
        if (used + count > newCapacity || !SetCapacity(newCapacity, typeSize, false))
            return false;
        ClearSlots(used, newCapacity, typeSize);
    }
    std::memmove(Slot(index + count, typeSize), Slot(index, typeSize), size_t(used - index) * typeSize);
    return true;
}

void KArrayStorage::CloseGap(int index, size_t typeSize)
{
    int last = GetArrayCount() - 1;
    std::memmove(Slot(index, typeSize), Slot(index + 1, typeSize), size_t(last - index) * typeSize);
    mHeader->mArrayCount = last;
}

void KArrayStorage::ClearSlots(int64_t first, int64_t end, size_t typeSize)
{
    if (first < end)
        std::memset(Slot(first, typeSize), 0, size_t(end - first) * typeSize);
}

void KArrayStorage::FreeBuffer()
{
    NyxSdkFree(mHeader);
    mHeader = nullptr;
}

char* KBaseArrayRealloc(char* buffer, size_t size) { return static_cast<char*>(NyxSdkRealloc(buffer, size)); }
void KBaseArrayFree(char* buffer) { NyxSdkFree(buffer); }

KMemoryAllocator* KBaseArrayGetAlloc()
{
    static auto& allocator = *new KMemoryAllocator("KBaseArray");
    return &allocator;
}

} // namespace nyxsdk_cm_infra
