/*
 * Keeps the taken names in a hash table with open addressing, whose slots point to records and
 * these to one common text. The hash ignores case, so a single walk finds both the very name and
 * one that differs in case alone. Names are never removed singly, which lets a free slot end each
 * search.
 */
#include "nyxfilesdk/utilities/renaming/unique_names.h"

namespace nyxsdk_cm_infra
{

namespace
{

uint32_t HashInAnyCase(std::string_view name)
{
    uint64_t hash = 14695981039346656037u;
    for (char c : name)
        hash = (hash ^ (unsigned char)ToAsciiLower(c)) * 1099511628211u;
    return uint32_t(hash * 0x9E3779B97F4A7C15 >> 32);
}

} // namespace

const char* KUniqueNames::Find(const KString& name, ECase comparison) const
{
    if (mSlots.empty())
        return nullptr;
    // The very name wins over one in another case, even if that was added earlier.
    int otherCase = -1;
    int record = mSlots[Probe(name, HashInAnyCase(name), otherCase)].record;
    if (record < 0 && comparison == eAnyCase)
        record = otherCase;
    return record < 0 ? nullptr : GetText(mRecords[size_t(record)]).data();
}

KString KUniqueNames::AddNumbered(const KString& name, const char* mark, ECase comparison)
{
    // The reference points into mRecords, which Add may move, so it isn't used after the loop. The
    // number stays with the name: after "Arm_ncl1_1" the next call starts at 2, and numbers whose
    // names are taken are passed over.
    int& number = FindOrAdd(name).number;
    KString numbered;
    do
        ((numbered = name) += mark) += ++number;
    while (Find(numbered, comparison));
    Add(numbered);
    return numbered;
}

size_t KUniqueNames::Probe(std::string_view name, uint32_t hash, int& otherCase) const
{
    // This needs a table that isn't empty, which both callers see to. The mask works because the
    // size is a power of two, and the walk ends because at least half of the slots are free.
    const size_t mask = mSlots.size() - 1;
    size_t place = hash & mask;
    for (; mSlots[place].record >= 0; place = (place + 1) & mask) {
        if (mSlots[place].hash != hash)
            continue;
        const int record = mSlots[place].record;
        const std::string_view text = GetText(mRecords[size_t(record)]);
        if (text == name)
            break;
        if ((otherCase < 0 || record < otherCase) && EqualNoCase(text, name))
            otherCase = record;
    }
    return place;
}

KUniqueNames::KRecord& KUniqueNames::FindOrAdd(std::string_view name)
{
    // Growing comes before the search, as it would invalidate the slot found. With 16 slots, it
    // happens when 8 names are held.
    if (2 * mRecords.size() >= mSlots.size())
        Grow();
    const uint32_t hash = HashInAnyCase(name);
    int otherCase = -1;
    KSlot& slot = mSlots[Probe(name, hash, otherCase)];
    if (slot.record < 0) {
        const KRecord record{mTexts.size(), uint32_t(name.size()), 0};
        mTexts.append(name).push_back('\0');
        mRecords.push_back(record);
        slot = {hash, int(mRecords.size() - 1)};
    }
    return mRecords[size_t(slot.record)];
}

void KUniqueNames::Grow()
{
    std::vector<KSlot> slots(std::max<size_t>(2 * mSlots.size(), 16));
    const size_t mask = slots.size() - 1;
    for (const KSlot& slot : mSlots) {
        if (slot.record < 0)
            continue;
        // The names are known to differ, so the stored hash is enough to place them and no text is
        // compared.
        size_t place = slot.hash & mask;
        while (slots[place].record >= 0)
            place = (place + 1) & mask;
        slots[place] = slot;
    }
    mSlots.swap(slots);
}

} // namespace nyxsdk_cm_infra
