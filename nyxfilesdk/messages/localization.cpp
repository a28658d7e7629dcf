#include "nyxfilesdk/messages/localization.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KNyxLocalization* KNyxLocalization::Create(const char* locale) { return new KNyxLocalization(locale); }

void KNyxLocalization::AddLocalizedMessage(const char* id, const char* source, const char* target)
{
    KEntry entry{AddToPool(id), AddToPool(source), AddToPool(target)};
    if (entry.mId.empty())
        entry.mId = entry.mSource;
    if (!target || entry.mId.empty())
        return;
    // Files hold their entries in order: then this appends.
    const auto place =
        mEntries.empty() || mEntries.back().mId < entry.mId ? mEntries.end() : FindPlace(entry.mId);
    if (place != mEntries.end() && place->mId == entry.mId)
        mEntries[size_t(place - mEntries.begin())] = entry;
    else
        mEntries.insert(place, entry);
}

std::string_view KNyxLocalization::AddToPool(const char* text)
{
    return *mPool.emplace(KString::ViewOf(text)).first;
}

std::vector<KNyxLocalization::KEntry>::const_iterator KNyxLocalization::FindPlace(std::string_view id) const
{
    return std::lower_bound(mEntries.begin(), mEntries.end(), id,
                            [](const KEntry& entry, std::string_view id) { return entry.mId < id; });
}

const char* KNyxLocalization::FindMessage(std::string_view id) const
{
    const auto entry = FindPlace(id);
    return entry != mEntries.end() && entry->mId == id ? entry->mTarget.data() : nullptr;
}

const char* KNyxLocalization::GetLocalizedMessage(const char* id, const char* defaultText) const
{
    const char* text = FindMessage(KString::ViewOf(id));
    return text ? text : defaultText ? defaultText : id;
}

bool KNyxLocalization::GetLocalizedMessageByIndex(int index, KString* id, KString* source,
                                                  KString* target) const
{
    if (index < 0 || index >= GetLocalizedCount())
        return false;
    const KEntry& entry = mEntries[size_t(index)];
    if (id)
        *id = entry.mId;
    if (source)
        *source = entry.mSource;
    if (target)
        *target = entry.mTarget;
    return true;
}

} // namespace nyxsdk_cm_infra
