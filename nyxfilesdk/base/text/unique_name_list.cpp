#include "nyxfilesdk/base/text/unique_name_list.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <algorithm>
#include <climits>
#include <cstring>

namespace nyxsdk_cm_infra
{

KUniqueNameObjectList::KUniqueNameObjectList(int hashBits, int)
    : mHashMask((1u << std::clamp(hashBits, 1, 30)) - 1)
{}

/// Names match when their keys are equal.
std::string KUniqueNameObjectList::GetKey(std::string_view name) const
{
    unsigned sum = 0;
    std::string key(name);
    for (char& c : key) {
        sum += unsigned(static_cast<signed char>(c));
        c = ToAsciiLower(c);
    }
    sum &= mHashMask;
    return key.append(reinterpret_cast<const char*>(&sum), sizeof(sum));
}

char* KUniqueNameObjectList::AddObject(const char* name, const void* object)
{
    if (!name || !*name)
        return nullptr;
    std::string text(std::strlen(name) + sizeof("Default"), 0);
    int digits = 0;
    text.resize(size_t(UnSpaceBeginEndStringAndFindDigit(name, text.data(), digits)));
    std::string key = GetKey(text);
    if (mSlotsByKey.contains(key)) {
        int last = 0;
        ParseNumber(std::string_view(text).substr(size_t(digits)), last);
        if (size_t(digits) == text.size() || last == INT_MAX) {
            // Without a number, or with one too large to count on.
            text += ' ';
            last = 0;
        } else {
            text.resize(size_t(digits));
        }
        size_t stem = text.size();
        int64_t& number = mLastNumbers.try_emplace(text + KNumberText(last).Buffer(), last).first->second;
        while (mSlotsByKey.contains(key)) {
            text.replace(stem, text.npos, KNumberText(++number));
            key = GetKey(text);
        }
    }

    int slot = int(mSlots.size());
    if (mFreeSlots.empty())
        mSlots.emplace_back();
    else
        slot = mFreeSlots.extract(mFreeSlots.begin()).value();
    mSlots[size_t(slot)] = {object, KString(text)};
    mSlotsByKey.emplace(std::move(key), slot);
    return mSlots[size_t(slot)].mName.Buffer();
}

void KUniqueNameObjectList::RemoveObject(const char* name, const void*)
{
    auto found = mSlotsByKey.find(GetKey(KString::ViewOf(name)));
    if (found == mSlotsByKey.end())
        return;
    mSlots[size_t(found->second)] = {};
    mFreeSlots.insert(found->second);
    mSlotsByKey.erase(found);
    mLastNumbers.clear();
    while (!mSlots.empty() && mFreeSlots.erase(int(mSlots.size()) - 1))
        mSlots.pop_back();
}

void KUniqueNameObjectList::ClearObject()
{
    mSlots.clear();
    mFreeSlots.clear();
    mSlotsByKey.clear();
    mLastNumbers.clear();
}

void* KUniqueNameObjectList::GetObjectByName(const char* name) const
{
    auto found = mSlotsByKey.find(GetKey(KString::ViewOf(name)));
    return found == mSlotsByKey.end() ? nullptr : const_cast<void*>(mSlots[size_t(found->second)].mObject);
}

char* KUniqueNameObjectList::GetNameByObject(const void* object)
{
    for (int slot = int(mSlots.size()) - 1; slot >= 0; --slot) {
        if (mSlots[size_t(slot)].mObject == object && !mFreeSlots.contains(slot))
            return mSlots[size_t(slot)].mName.Buffer();
    }
    return nullptr;
}

char* KUniqueNameObjectList::GetObjectNameByIndex(int index)
{
    static char emptySpace[] = "Empty Space";
    if (index < 0 || index >= int(mSlots.size()))
        return nullptr;
    return mFreeSlots.contains(index) ? emptySpace : mSlots[size_t(index)].mName.Buffer();
}

int UnSpaceBeginEndStringAndFindDigit(const char* source, char* destination, int& digitPosition)
{
    std::string_view name(source);
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    if (name.empty())
        name = "Default";

    size_t digits = name.find_last_not_of("0123456789") + 1;
    std::string_view stem = name.substr(0, digits);
    if (digits < name.size() && (stem.ends_with(".mpg") || stem.ends_with(".mp") || stem.ends_with(".sd")))
        ++digits;
    digitPosition = int(digits);
    std::memmove(destination, name.data(), name.size());
    destination[name.size()] = 0;
    return int(name.size());
}

void PutEndDigitString(char* buffer, int position, int value)
{
    KNumberText text(value);
    std::memcpy(buffer + position, text.Buffer(), text.GetLen() + 1);
}

} // namespace nyxsdk_cm_infra
