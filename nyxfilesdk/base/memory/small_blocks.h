#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstddef>
#include <new>

namespace nyxsdk_cm_infra
{

// Memory for the records that a scene has millions of, for any number of threads. It comes from operator new:
// block by block while there are few, and then in large pieces that the system may give large pages. A piece
// goes back with its last block. The address sanitizer sees every block as one of its own.

/// Throws as operator new does. Aligned for any ordinary type of that size.
NYXSDK_API void* NewSmallBlock(size_t size);
NYXSDK_API void DeleteSmallBlock(void* block) noexcept;

/// Base of classes whose objects are such blocks. All forms of new work as they would without it.
struct NYXSDK_API KSmallBlock
{
    static void* operator new(size_t size) { return NewSmallBlock(size); }
    static void* operator new(size_t size, const std::nothrow_t&) noexcept;
    static void* operator new(size_t size, std::align_val_t to) { return ::operator new(size, to); }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* block) noexcept { DeleteSmallBlock(block); }
    static void operator delete(void* block, const std::nothrow_t&) noexcept { DeleteSmallBlock(block); }
    static void operator delete(void* block, std::align_val_t to) noexcept { ::operator delete(block, to); }
    static void operator delete(void*, void*) noexcept {}
};

/// The same for a standard container that is mostly short.
template <class T>
struct KSmallBlockAllocator
{
    using value_type = T;

    KSmallBlockAllocator() = default;
    template <class Other>
    KSmallBlockAllocator(const KSmallBlockAllocator<Other>&)
    {}
    T* allocate(size_t count) { return static_cast<T*>(NewSmallBlock(count * sizeof(T))); }
    void deallocate(T* block, size_t) { DeleteSmallBlock(block); }
    bool operator==(const KSmallBlockAllocator&) const { return true; }
};

} // namespace nyxsdk_cm_infra
