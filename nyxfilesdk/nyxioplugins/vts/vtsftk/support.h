#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/vtsftk.h"

#include <cstring>
#include <string_view>
#include <utility>

// What all of the toolkit uses. Whatever fails here has pushed its error.
namespace nyxsdk_cm_infra::vtsftk
{

inline bool Fail(int32_t code)
{
    PushErrorvts(code);
    return false;
}

/// Whether none of the arguments is null.
template <class... Types>
bool AreGiven(Types*... arguments)
{
    return (... && (arguments != nullptr)) || Fail(ERR_INVALID_ARG);
}

/// Runs work that fills standard containers. Tells whether it came to its end.
template <class Work>
bool WhileMemoryLasts(Work work)
{
    try {
        work();
        return true;
    } catch (const std::bad_alloc&) {
        return Fail(ERR_NO_MEM);
    }
}

// Memory. A block of no bytes is null, and no error.

void* Allocate(size_t size);
void* AllocateZeroed(size_t count, size_t size);
/// Null for null.
void* Duplicate(const void* block, size_t size);
char* DuplicateText(std::string_view text);

template <class T>
void Free(T*& block)
{
    if (block)
        NyxSdkFree(std::exchange(block, nullptr));
}

/// Gives a record its defaults; it is allocated where the pointer is null.
template <class Record>
bool InitRecord(Record** record)
{
    if (!AreGiven(record))
        return false;
    void* memory = *record ? *record : Allocate(sizeof(Record));
    if (memory)
        *record = new (memory) Record{};
    return memory != nullptr;
}

/// For a record that owns nothing.
template <class Record>
void ReleaseRecord(Record** record)
{
    if (AreGiven(record))
        Free(*record);
}

// Texts

inline std::string_view TextOf(const char* text) { return text ? text : ""; }

/// The name in a record's field, which a host may have filled to the last byte.
inline std::string_view NameIn(const char* field, size_t size) { return {field, strnlen(field, size)}; }

template <size_t kSize>
std::string_view NameIn(const char (&field)[kSize])
{
    return NameIn(field, kSize);
}

/// Fills a record's field.
void SetName(char* field, size_t size, const char* name);

template <size_t kSize>
void SetName(char (&field)[kSize], const char* name)
{
    SetName(field, kSize, name);
}

} // namespace nyxsdk_cm_infra::vtsftk
