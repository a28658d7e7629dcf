/*
 * Holds translations in memory as pooled strings. AddLocalizedMessage puts id, source and target
 * into one hash table, links the id's record to the other two and lists each new id as an entry.
 * FindMessage looks in the pool directly, while access by index first brings the entries into
 * order. The pool neither moves nor drops a record, so pointers handed out survive later additions
 * and replacements.
 */
#include "nyxfilesdk/messages/localization.h"

#include <algorithm>
#include <cstdint>
#include <memory_resource>
#include <mutex>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

/// Keeps each text once and for good. A table of an own kind, since the standard one takes three times as
/// long.
class KTextPool
{
public:
    // Ids, sources and targets are records of the same kind, and equal texts share one. An id that
    // is its own source therefore points to itself.
    struct KText
    {
        std::string_view mText; // its bytes follow here
        // When the text is an id
        const char* mTarget = nullptr;
        const KText* mSource = nullptr;
    };

    /// Null when there is none.
    KText* Find(std::string_view text) const { return mSlots[FindSlot(text, GetHash(text))].mText; }
    KText& Add(std::string_view text);

private:
    struct KSlot
    {
        KText* mText;
        // Spares most comparisons of text and lets Grow place a record without hashing it again.
        uint32_t mHash;
    };

    static uint32_t GetHash(std::string_view text) { return uint32_t(std::hash<std::string_view>()(text)); }
    /// The slot of the text, or the free one where it belongs.
    size_t FindSlot(std::string_view text, uint32_t hash) const;
    void Grow();

    std::pmr::monotonic_buffer_resource mMemory;
    std::vector<KSlot> mSlots{16}; // a power of two, at most half of them in use
    size_t mCount = 0;
};

size_t KTextPool::FindSlot(std::string_view text, uint32_t hash) const
{
    // With 16 slots, hash 35 starts at slot 3 and goes on to 4, 5 and so on while they are taken;
    // after 15 comes 0. The search ends because half the slots or more are free.
    const size_t mask = mSlots.size() - 1;
    size_t slot = hash & mask;
    while (mSlots[slot].mText && (mSlots[slot].mHash != hash || mSlots[slot].mText->mText != text))
        slot = (slot + 1) & mask;
    return slot;
}

KTextPool::KText& KTextPool::Add(std::string_view text)
{
    // Must come before the search, since growing replaces the slots and would leave the reference
    // below dangling. With 16 slots, a call that finds 8 texts stored doubles them, even if its
    // own text is among those.
    if (2 * mCount >= mSlots.size())
        Grow();
    const uint32_t hash = GetHash(text);
    KSlot& slot = mSlots[FindSlot(text, hash)];
    if (!slot.mText) {
        // One block takes the record, the bytes and a closing zero, so that the view's data also
        // serves as a C string.
        void* memory = mMemory.allocate(sizeof(KText) + text.size() + 1, alignof(KText));
        char* copy = static_cast<char*>(memory) + sizeof(KText);
        copy[text.copy(copy, text.size())] = 0;
        slot = {new (memory) KText{{copy, text.size()}}, hash};
        ++mCount;
    }
    return *slot.mText;
}

void KTextPool::Grow()
{
    const std::vector<KSlot> old = std::exchange(mSlots, std::vector<KSlot>(2 * mSlots.size()));
    const size_t mask = mSlots.size() - 1;
    for (const KSlot& moved : old) {
        if (!moved.mText)
            continue;
        // The texts are known to differ, so the first free slot will do and none is compared.
        size_t slot = moved.mHash & mask;
        while (mSlots[slot].mText)
            slot = (slot + 1) & mask;
        mSlots[slot] = moved;
    }
}

} // namespace

struct KNyxLocalization::KImpl
{
    using KEntry = const KTextPool::KText*;

    /// Entries are put in the order of their ids only when someone asks for that.
    KEntry GetEntry(size_t index)
    {
        // Reading by index may reorder the entries, so even readers must exclude each other here.
        const std::lock_guard lock(mMutex);
        if (mSortedCount < mEntries.size()) {
            // Only the tail added since the last call is sorted, then merged into the ordered
            // front. An addition can thus shift the index of older entries.
            const auto added = mEntries.begin() + ptrdiff_t(mSortedCount);
            std::ranges::sort(added, mEntries.end(), {}, &KTextPool::KText::mText);
            std::ranges::inplace_merge(mEntries, added, {}, &KTextPool::KText::mText);
            mSortedCount = mEntries.size();
        }
        return mEntries[index];
    }

    KString mLocaleName;
    KTextPool mTexts;
    std::vector<KEntry> mEntries;
    size_t mSortedCount = 0;
    std::mutex mMutex; // those who only read may be many
};

KNyxLocalization* KNyxLocalization::Create(const char* locale) { return new KNyxLocalization(locale); }
KNyxLocalization::KNyxLocalization(const char* locale) : mImpl(std::make_unique<KImpl>())
{
    mImpl->mLocaleName = locale;
}
KNyxLocalization::~KNyxLocalization() = default;

const KString& KNyxLocalization::GetLocaleName() const { return mImpl->mLocaleName; }
int KNyxLocalization::GetLocalizedCount() const { return int(mImpl->mEntries.size()); }

void KNyxLocalization::AddLocalizedMessage(const char* id, const char* source, const char* target)
{
    const std::string_view sourceText = KString::ViewOf(source);
    const std::string_view key = KString::ViewOf(id).empty() ? sourceText : KString::ViewOf(id);
    if (!target || key.empty())
        return;
    KTextPool& texts = mImpl->mTexts;
    KTextPool::KText& storedId = texts.Add(key);
    const char* storedTarget = texts.Add(target).mText.data();
    // The reference to the id's record is still good after two more additions, because growing
    // moves slots, not records.
    storedId.mSource = &texts.Add(sourceText);
    // A null target means that the text was no id until now, though it may have been stored as a
    // source or target. The test must precede the assignment, or a new id would never be listed; a
    // replaced one is not listed twice.
    if (!storedId.mTarget)
        mImpl->mEntries.push_back(&storedId);
    storedId.mTarget = storedTarget;
}

const char* KNyxLocalization::FindMessage(std::string_view id) const
{
    const KTextPool::KText* text = mImpl->mTexts.Find(id);
    // A text stored only as a source or target is found too, but its null target makes it count as
    // unknown.
    return text ? text->mTarget : nullptr;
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
    const KTextPool::KText& entry = *mImpl->GetEntry(size_t(index));
    if (id)
        *id = entry.mText;
    if (source)
        *source = entry.mSource->mText;
    if (target)
        *target = entry.mTarget;
    return true;
}

} // namespace nyxsdk_cm_infra
