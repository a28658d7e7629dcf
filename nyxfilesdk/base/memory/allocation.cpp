#include "nyxfilesdk/base/memory/allocation.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/platform/file_system.h"

#include <cstdlib>
#include <cstring>
#include <malloc.h>

namespace nyxsdk_cm_infra
{
namespace
{

// Static objects allocate before main begins, so these must hold their values from the start.
constinit KMallocProc gMalloc = std::malloc;
constinit KCallocProc gCalloc = std::calloc;
constinit KReallocProc gRealloc = std::realloc;
constinit KFreeProc gFree = std::free;
constinit KMsizeProc gMsize = malloc_usable_size;
constinit KMallocDebugProc gMallocDebug = nullptr;
constinit KCallocDebugProc gCallocDebug = nullptr;
constinit KReallocDebugProc gReallocDebug = nullptr;
constinit KFreeDebugProc gFreeDebug = nullptr;
constinit KMsizeDebugProc gMsizeDebug = nullptr;

/// A request that is refused is made once more, when there is a reserve to give up for it.
template <class Request>
void* Ask(bool isForBytes, Request request)
{
    void* block = request();
    while (!block && isForBytes && KMemoryReserve::Spend())
        block = request();
    return block;
}

template <class Char, class Allocate>
Char* Duplicate(const Char* text, Allocate allocate)
{
    if (!text)
        return nullptr;
    size_t length = 0;
    while (text[length])
        ++length;
    size_t size = (length + 1) * sizeof(Char);
    void* copy = allocate(size);
    return copy ? static_cast<Char*>(std::memcpy(copy, text, size)) : nullptr;
}

template <class Char>
Char* DuplicateDebug(const Char* text, int blockType, const char* file, int line)
{
    return Duplicate(text, [=](size_t size) { return NyxSdkMalloc_Debug(size, blockType, file, line); });
}

} // namespace

KNyxMemoryAllocator::KNyxMemoryAllocator(KMallocProc malloc, KCallocProc calloc, KReallocProc realloc,
                                         KFreeProc free, KMsizeProc msize, KMallocDebugProc mallocDebug,
                                         KCallocDebugProc callocDebug, KReallocDebugProc reallocDebug,
                                         KFreeDebugProc freeDebug, KMsizeDebugProc msizeDebug)
    : mMalloc(malloc), mCalloc(calloc), mRealloc(realloc), mFree(free), mMsize(msize),
      mMallocDebug(mallocDebug), mCallocDebug(callocDebug), mReallocDebug(reallocDebug),
      mFreeDebug(freeDebug), mMsizeDebug(msizeDebug)
{}

KNyxMemoryAllocator::~KNyxMemoryAllocator() = default;

KNyxDefaultMemoryAllocator::KNyxDefaultMemoryAllocator()
    : KNyxMemoryAllocator(std::malloc, std::calloc, std::realloc, std::free, malloc_usable_size)
{}

bool SetMemoryAllocator(const KNyxMemoryAllocator* allocator)
{
    if (!allocator)
        return false;
    const KNyxMemoryAllocator& a = *allocator;
    bool complete = a.mMalloc && a.mCalloc && a.mRealloc && a.mFree && a.mMsize;
    if (complete) {
        gMalloc = a.mMalloc;
        gCalloc = a.mCalloc;
        gRealloc = a.mRealloc;
        gFree = a.mFree;
        gMsize = a.mMsize;
    }
    if (a.mMallocDebug && a.mCallocDebug && a.mReallocDebug && a.mFreeDebug && a.mMsizeDebug) {
        gMallocDebug = a.mMallocDebug;
        gCallocDebug = a.mCallocDebug;
        gReallocDebug = a.mReallocDebug;
        gFreeDebug = a.mFreeDebug;
        gMsizeDebug = a.mMsizeDebug;
    }
    return complete;
}

void SetMallocHandler(KMallocProc handler) { gMalloc = handler; }
void SetCallocHandler(KCallocProc handler) { gCalloc = handler; }
void SetReallocHandler(KReallocProc handler) { gRealloc = handler; }
void SetFreeHandler(KFreeProc handler) { gFree = handler; }
void SetMsizeHandler(KMsizeProc handler) { gMsize = handler; }
void SetMallocHandler_Debug(KMallocDebugProc handler) { gMallocDebug = handler; }
void SetCallocHandler_Debug(KCallocDebugProc handler) { gCallocDebug = handler; }
void SetReallocHandler_Debug(KReallocDebugProc handler) { gReallocDebug = handler; }
void SetFreeHandler_Debug(KFreeDebugProc handler) { gFreeDebug = handler; }
void SetMsizeHandler_Debug(KMsizeDebugProc handler) { gMsizeDebug = handler; }

void* NyxSdkMalloc(size_t size)
{
    return Ask(size, [=] { return gMalloc(size); });
}
void* NyxSdkCalloc(size_t count, size_t size)
{
    return Ask(count && size, [=] { return gCalloc(count, size); });
}
void* NyxSdkRealloc(void* block, size_t size)
{
    return Ask(size, [=] { return gRealloc(block, size); });
}
void NyxSdkFree(void* block)
{
    if (block)
        gFree(block);
}
size_t NyxSdkMsize(void* block) { return gMsize(block); }
void* NyxSdkNew(size_t size) { return NyxSdkMalloc(size); }
void* NyxSdkNewArray(size_t size) { return NyxSdkMalloc(size); }
void NyxSdkDelete(void* block) { NyxSdkFree(block); }
void NyxSdkDeleteArray(void* block) { NyxSdkFree(block); }

void* NyxSdkMalloc_Debug(size_t size, int blockType, const char* file, int line)
{
    return gMallocDebug ? gMallocDebug(size, blockType, file, line) : gMalloc(size);
}

void* NyxSdkCalloc_Debug(size_t count, size_t size, int blockType, const char* file, int line)
{
    return gCallocDebug ? gCallocDebug(count, size, blockType, file, line) : gCalloc(count, size);
}

void* NyxSdkRealloc_Debug(void* block, size_t size, int blockType, const char* file, int line)
{
    return gReallocDebug ? gReallocDebug(block, size, blockType, file, line) : gRealloc(block, size);
}

void NyxSdkFree_Debug(void* block, int blockType)
{
    gFreeDebug ? gFreeDebug(block, blockType) : gFree(block);
}

size_t NyxSdkMsize_Debug(void* block, int blockType)
{
    return gMsizeDebug ? gMsizeDebug(block, blockType) : gMsize(block);
}

KMemoryAllocator::KMemoryAllocator(const char*) {}
void KMemoryAllocator::Purge() {}
void* KMemoryAllocator::Malloc(size_t size) { return NyxSdkMalloc(size); }
void* KMemoryAllocator::Calloc(size_t count, size_t size) { return NyxSdkCalloc(count, size); }
void* KMemoryAllocator::Realloc(void* block, size_t size) { return NyxSdkRealloc(block, size); }
void KMemoryAllocator::Free(void* block) { NyxSdkFree(block); }

char* NyxStrDup(const char* text) { return Duplicate(text, NyxSdkMalloc); }
char16_t* NyxStrDupWC(const char16_t* text) { return Duplicate(text, NyxSdkMalloc); }
unsigned char* NyxStrDupMB(const unsigned char* text) { return Duplicate(text, NyxSdkMalloc); }

char* NyxStrDup_Debug(const char* text, int blockType, const char* file, int line)
{
    return DuplicateDebug(text, blockType, file, line);
}

char16_t* NyxStrDupWC_Debug(const char16_t* text, int blockType, const char* file, int line)
{
    return DuplicateDebug(text, blockType, file, line);
}

unsigned char* NyxStrDupMB_Debug(const unsigned char* text, int blockType, const char* file, int line)
{
    return DuplicateDebug(text, blockType, file, line);
}

bool KHasMemory(size_t size)
{
    constexpr size_t kLarge = 64 << 20; // the question takes longer than a small block
    return size < kLarge || size < platform::GetAvailableMemory();
}

} // namespace nyxsdk_cm_infra
