#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/stream.h"

#include <algorithm>
#include <cstdint>

namespace nyxsdk_cm_infra
{

/// While it lives, the object has the content that its peripheral has stored away.
class KLoadedContent
{
public:
    explicit KLoadedContent(const KNyxObject& object) : mObject(const_cast<KNyxObject*>(&object))
    {
        if (object.ContentIsLoaded() || !mObject->ContentLoad())
            mObject = nullptr;
    }
    KLoadedContent(const KLoadedContent&) = delete;
    KLoadedContent& operator=(const KLoadedContent&) = delete;
    ~KLoadedContent()
    {
        if (mObject)
            mObject->ContentUnload();
    }

private:
    KNyxObject* mObject;
};

// How geometries write their content into a stream and read it back: numbers as they lie in memory, and
// arrays as a count and their elements. All return false when the stream gives out.

inline bool WriteBytes(KNyxStream& stream, const void* data, size_t size)
{
    return size == 0 || stream.Write(data, size) == size;
}

inline bool ReadBytes(const KNyxStream& stream, void* data, size_t size)
{
    return size == 0 || stream.Read(data, size) == size;
}

template <class T>
bool WriteNumber(KNyxStream& stream, T number)
{
    return WriteBytes(stream, &number, sizeof(T));
}

template <class T>
bool ReadNumber(const KNyxStream& stream, T& number)
{
    return ReadBytes(stream, &number, sizeof(T));
}

inline bool WriteElements(KNyxStream& stream, const void* elements, int count, size_t elementSize)
{
    return WriteNumber(stream, count) && WriteBytes(stream, elements, size_t(count) * elementSize);
}

/// Prepare(count) gives the array that count and returns its elements; null when it can't. The array grows as
/// the elements arrive, so that a damaged count takes no memory. A negative one counts as 0.
template <class Prepare>
bool ReadElements(const KNyxStream& stream, size_t elementSize, Prepare prepare)
{
    constexpr int kStep = 1'000'000;
    int count = 0;
    if (!ReadNumber(stream, count))
        return false;
    int done = 0;
    do {
        int step = std::clamp(count - done, 0, kStep);
        char* elements = static_cast<char*>(static_cast<void*>(prepare(done + step)));
        if (step > 0 && (!elements || !ReadBytes(stream, elements + size_t(done) * elementSize,
                                                 size_t(step) * elementSize)))
            return false;
        done += step;
    } while (done < count);
    return true;
}

/// For sizes in bytes that are told as an int.
inline int ClampToInt(int64_t size) { return int(std::min<int64_t>(size, INT32_MAX)); }

} // namespace nyxsdk_cm_infra
