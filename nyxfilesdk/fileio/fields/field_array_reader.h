#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <span>

namespace nyxsdk_cm_infra
{

class KNyx;

/// Where the elements of an array are to go: into items of so many elements each. Those that make no whole
/// item are dropped.
template <class T>
struct KArrayRoom
{
    /// Gives the memory for so many items, null when there is none. It need not be cleared. Without this
    /// function the memory is the open block's, and lives as long.
    std::function<T*(int count)> mMake;
    int mSize = 1;  // elements of an item in the file
    int mWidth = 1; // and in memory, where those that are added become 0
};

/// Reads the next value of the open record when that is an array of this type; floats also as doubles. Large
/// arrays go from the file straight into their room. Returns the part of it that is filled: empty without
/// such an array, and nothing when the array is damaged or there is no room. Only a file that cannot be read,
/// or memory that it runs out of, gives the file an error.
template <class T>
std::optional<std::span<T>> ReadFieldArray(KNyx& file, const KArrayRoom<T>& room = {});

/// Before version 7 there are no arrays: fills count items from single values of the open record. Each takes
/// size of them and has width elements; those that are added become 0. False when the file can't give what it
/// had.
template <class T>
bool ReadFieldValues(KNyx& file, T* items, size_t count, int size, int width);

} // namespace nyxsdk_cm_infra
