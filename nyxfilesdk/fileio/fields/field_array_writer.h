#pragma once

#include "nyxfilesdk/fileio/fields/field_zlib.h"

#include <cstddef>
#include <cstdint>

namespace nyxsdk_cm_infra
{

class KFieldWriter;
class KNyx;
struct KNyxImpl;

/// The error of an array whose bytes readers could not count.
inline constexpr const char* kTooManyEntriesText =
    "Write Array Error : Attempt to write too many entries in the array.";

/// Writes one array as a value of the open record. Its items may come in any number of parts, so that nobody
/// needs a copy of the whole. What the file refuses becomes its error, and then nothing is written.
template <class T>
class KFieldArrayWriter
{
public:
    /// For count items of size elements each. Items that the caller should have, and has not, are an error.
    KFieldArrayWriter(KNyx& file, int count, int size, bool hasItems = true);
    /// The stride, in bytes, leads from one item to the next; 0 stands for items without gaps.
    void Add(const T* items, int count, int stride = 0);
    /// When all items are added.
    void End();

private:
    void BeginBinary();
    void AddBinary(const char* items, size_t count, long stride);
    void PutElements(const void* elements, size_t size);
    void EndBinary();
    void BeginText();
    void AddText(const char* items, size_t count, long stride);
    void EndText();

    KNyxImpl& mFile;
    KFieldWriter& mRecords;
    const size_t mSize;
    const uint64_t mTotal; // of elements
    bool mIsOpen = false;

    // Of the binary form
    long mStart = 0;
    KNyxFieldZlib mZlib;
    KNyxFieldZlib::KNyxCookie* mCompression = nullptr;

    // Of the text form
    size_t mColumn = 0;
    uint64_t mWritten = 0; // elements
};

/// The same for an array that is at hand as a whole.
template <class T>
void WriteFieldArray(KNyx& file, int count, const T* items, int size, int stride)
{
    KFieldArrayWriter<T> array(file, count, size, items != nullptr);
    array.Add(items, count, stride);
    array.End();
}

/// Before version 7 there are no arrays: adds each element of the items as a value of its own. Bools and
/// bytes become ints.
template <class T>
void WriteFieldValues(KNyx& file, const T* items, size_t count, int size, int stride);

} // namespace nyxsdk_cm_infra
