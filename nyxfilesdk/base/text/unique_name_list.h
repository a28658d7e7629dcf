#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Names objects: a name that another object has gets a number at its end, or a higher one. Names that differ
/// in case alone match only when the sums of their bytes agree in their lowest bits.
class NYXSDK_API KUniqueNameObjectList
{
public:
    /// The growth step is not needed any more.
    explicit KUniqueNameObjectList(int hashBits = 8, int growthStep = 64);

    /// Returns the name that the object got, valid until it is removed; null for an empty name.
    char* AddObject(const char* name, const void* object);
    /// The name alone counts, not the object.
    void RemoveObject(const char* name, const void* object = nullptr);
    void ClearObject();

    void* GetObjectByName(const char* name) const;
    char* GetNameByObject(const void* object);
    /// "Empty Space" where an object was removed, null beyond the last object.
    char* GetObjectNameByIndex(int index);

private:
    struct KSlot
    {
        const void* mObject;
        KString mName;
    };

    std::string GetKey(std::string_view name) const;

    unsigned mHashMask;
    std::vector<KSlot> mSlots;
    std::set<int> mFreeSlots;
    std::unordered_map<std::string, int> mSlotsByKey;
    // By the name and number first tried: all numbers up to this one were in use. Lasts until a name is
    // removed.
    std::unordered_map<std::string, int64_t> mLastNumbers;
};

/// Copies the name without the blanks around it, or "Default" when nothing is left, and returns its length.
/// The destination holds the source or 8 bytes. Finds where the number at the end begins; the digit of an
/// extension such as ".mp3" does not belong to it.
NYXSDK_API int UnSpaceBeginEndStringAndFindDigit(const char* source, char* destination, int& digitPosition);
/// Writes the number, and a zero byte, at the position.
NYXSDK_API void PutEndDigitString(char* buffer, int position, int value);

} // namespace nyxsdk_cm_infra
