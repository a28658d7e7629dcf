#include "nyxfilesdk/utilities/renaming/unique_names.h"

namespace nyxsdk_cm_infra
{

const KString* KUniqueNames::Find(const KString& name, ECase comparison) const
{
    const KString* found = nullptr;
    for (auto [record, end] = mNumbers.equal_range(name); record != end; ++record) {
        if (record->first == name)
            return &record->first;
        if (comparison == eAnyCase)
            found = &record->first;
    }
    return found;
}

KUniqueNames::KTable::iterator KUniqueNames::FindOrAdd(const KString& name)
{
    for (auto [record, end] = mNumbers.equal_range(name); record != end; ++record) {
        if (record->first == name)
            return record;
    }
    return mNumbers.emplace(name, 0);
}

KString KUniqueNames::AddNumbered(const KString& name, const char* mark, ECase comparison)
{
    int& number = FindOrAdd(name)->second;
    KString numbered;
    do
        numbered = name + mark + ++number;
    while (Find(numbered, comparison));
    Add(numbered);
    return numbered;
}

} // namespace nyxsdk_cm_infra
