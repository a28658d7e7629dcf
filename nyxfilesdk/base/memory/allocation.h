#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>

namespace nyxsdk_cm_infra
{

using KMallocProc = void* (*)(size_t size);
using KCallocProc = void* (*)(size_t count, size_t size);
using KReallocProc = void* (*)(void* block, size_t size);
using KFreeProc = void (*)(void* block);
using KMsizeProc = size_t (*)(void* block);
using KMallocDebugProc = void* (*)(size_t size, int blockType, const char* file, int line);
using KCallocDebugProc = void* (*)(size_t count, size_t size, int blockType, const char* file, int line);
using KReallocDebugProc = void* (*)(void* block, size_t size, int blockType, const char* file, int line);
using KFreeDebugProc = void (*)(void* block, int blockType);
using KMsizeDebugProc = size_t (*)(void* block, int blockType);

/// The functions that a host gives the library to allocate its containers and buffers with.
class NYXSDK_API KNyxMemoryAllocator
{
public:
    KNyxMemoryAllocator(KMallocProc malloc, KCallocProc calloc, KReallocProc realloc, KFreeProc free,
                        KMsizeProc msize, KMallocDebugProc mallocDebug = nullptr,
                        KCallocDebugProc callocDebug = nullptr, KReallocDebugProc reallocDebug = nullptr,
                        KFreeDebugProc freeDebug = nullptr, KMsizeDebugProc msizeDebug = nullptr);
    KNyxMemoryAllocator(const KNyxMemoryAllocator&) = default;
    KNyxMemoryAllocator& operator=(const KNyxMemoryAllocator&) = default;
    virtual ~KNyxMemoryAllocator() = 0;

    KMallocProc mMalloc;
    KCallocProc mCalloc;
    KReallocProc mRealloc;
    KFreeProc mFree;
    KMsizeProc mMsize;
    KMallocDebugProc mMallocDebug;
    KCallocDebugProc mCallocDebug;
    KReallocDebugProc mReallocDebug;
    KFreeDebugProc mFreeDebug;
    KMsizeDebugProc mMsizeDebug;
};

/// Nothing is counted: every number is 0.
class KMemoryUsageCounter
{
public:
    int64_t GetMemoryUsage() const { return 0; }
    int64_t GetMallocCount() const { return 0; }
    int64_t GetReallocCount() const { return 0; }
    int64_t GetFreeCount() const { return 0; }
    int64_t GetMallocMemoryUsage() const { return 0; }
    int64_t GetReallocMemoryUsage() const { return 0; }
    int64_t GetFreeMemoryUsage() const { return 0; }
    void CounterMalloc(size_t) {}
    void CounterRealloc(size_t, size_t) {}
    void CounterFree(size_t) {}
    KMemoryUsageCounter operator+(const KMemoryUsageCounter&) const { return {}; }
    KMemoryUsageCounter operator-(const KMemoryUsageCounter&) const { return {}; }
};

/// An allocator as an object. This one forwards to the library's handlers.
class NYXSDK_API KMemoryAllocator : public KMemoryUsageCounter
{
public:
    explicit KMemoryAllocator(const char* name);
    virtual ~KMemoryAllocator() = default;
    virtual void Purge();
    virtual void* Malloc(size_t size);
    virtual void* Calloc(size_t count, size_t size);
    virtual void* Realloc(void* block, size_t size);
    virtual void Free(void* block);
};

/// The C runtime's functions.
class NYXSDK_API KNyxDefaultMemoryAllocator : public KNyxMemoryAllocator
{
public:
    KNyxDefaultMemoryAllocator();
};

/// Installs the allocator's five functions, and its five debug functions, each set only when complete.
/// Returns whether the first set was installed.
NYXSDK_API bool SetMemoryAllocator(const KNyxMemoryAllocator* allocator);

NYXSDK_API void SetMallocHandler(KMallocProc handler);
NYXSDK_API void SetCallocHandler(KCallocProc handler);
NYXSDK_API void SetReallocHandler(KReallocProc handler);
NYXSDK_API void SetFreeHandler(KFreeProc handler);
NYXSDK_API void SetMsizeHandler(KMsizeProc handler);
NYXSDK_API void SetMallocHandler_Debug(KMallocDebugProc handler);
NYXSDK_API void SetCallocHandler_Debug(KCallocDebugProc handler);
NYXSDK_API void SetReallocHandler_Debug(KReallocDebugProc handler);
NYXSDK_API void SetFreeHandler_Debug(KFreeDebugProc handler);
NYXSDK_API void SetMsizeHandler_Debug(KMsizeDebugProc handler);

NYXSDK_API void* NyxSdkMalloc(size_t size);
NYXSDK_API void* NyxSdkCalloc(size_t count, size_t size);
NYXSDK_API void* NyxSdkRealloc(void* block, size_t size);
NYXSDK_API void NyxSdkFree(void* block);
NYXSDK_API size_t NyxSdkMsize(void* block);
NYXSDK_API void* NyxSdkNew(size_t size);
NYXSDK_API void* NyxSdkNewArray(size_t size);
NYXSDK_API void NyxSdkDelete(void* block);
NYXSDK_API void NyxSdkDeleteArray(void* block);

/// Whether there is so much memory. The system may give out more than it has, and end the process that uses
/// it: ask before taking a block whose size comes from a file.
NYXSDK_API bool KHasMemory(size_t size);

struct KMemoryRelease
{
    void operator()(void* block) const { NyxSdkFree(block); }
};
/// Owns a block of the functions above; its elements need no destructor.
template <class T>
using KMemoryPtr = std::unique_ptr<T[], KMemoryRelease>;

/// Lets a standard container take its memory from the functions above.
template <class T>
struct KHandlerAllocator
{
    using value_type = T;

    KHandlerAllocator() = default;
    template <class Other>
    KHandlerAllocator(const KHandlerAllocator<Other>&)
    {}
    T* allocate(size_t count)
    {
        void* block = NyxSdkMalloc(count * sizeof(T));
        if (!block)
            throw std::bad_alloc();
        return static_cast<T*>(block);
    }
    void deallocate(T* block, size_t) { NyxSdkFree(block); }
    bool operator==(const KHandlerAllocator&) const { return true; }
};

// Through the debug handlers where they are set, else through the plain ones.
NYXSDK_API void* NyxSdkMalloc_Debug(size_t size, int blockType, const char* file, int line);
NYXSDK_API void* NyxSdkCalloc_Debug(size_t count, size_t size, int blockType, const char* file, int line);
NYXSDK_API void* NyxSdkRealloc_Debug(void* block, size_t size, int blockType, const char* file, int line);
NYXSDK_API void NyxSdkFree_Debug(void* block, int blockType);
NYXSDK_API size_t NyxSdkMsize_Debug(void* block, int blockType);

// Copies of a text, to be released with NyxSdkFree; null for null.
NYXSDK_API char* NyxStrDup(const char* text);
NYXSDK_API char16_t* NyxStrDupWC(const char16_t* text);
NYXSDK_API unsigned char* NyxStrDupMB(const unsigned char* text);
NYXSDK_API char* NyxStrDup_Debug(const char* text, int blockType, const char* file, int line);
NYXSDK_API char16_t* NyxStrDupWC_Debug(const char16_t* text, int blockType, const char* file, int line);
NYXSDK_API unsigned char* NyxStrDupMB_Debug(const unsigned char* text, int blockType, const char* file,
                                            int line);

} // namespace nyxsdk_cm_infra
