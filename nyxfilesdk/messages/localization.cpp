#include "nyxfilesdk/messages/localization.h"

#include <algorithm>
#include <cstdint>
#include <memory_resource>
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
    struct KText
    {
        std::string_view mText; // its bytes follow here
        const char* mTarget;    // when the text is an id
    };

    /// Null when there is none.
    KText* Find(std::string_view text) const { return mSlots[FindSlot(text, GetHash(text))].mText; }
    KText& Add(std::string_view text);

private:
    struct KSlot
    {
        KText* mText;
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
    const size_t mask = mSlots.size() - 1;
    size_t slot = hash & mask;
    while (mSlots[slot].mText && (mSlots[slot].mHash != hash || mSlots[slot].mText->mText != text))
        slot = (slot + 1) & mask;
    return slot;
}

KTextPool::KText& KTextPool::Add(std::string_view text)
{
    if (2 * mCount >= mSlots.size())
        Grow();
    const uint32_t hash = GetHash(text);
    KSlot& slot = mSlots[FindSlot(text, hash)];
    if (!slot.mText) {
        void* memory = mMemory.allocate(sizeof(KText) + text.size() + 1, alignof(KText));
        char* copy = static_cast<char*>(memory) + sizeof(KText);
        copy[text.copy(copy, text.size())] = 0;
        slot = {new (memory) KText{{copy, text.size()}, nullptr}, hash};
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
        size_t slot = moved.mHash & mask;
        while (mSlots[slot].mText)
            slot = (slot + 1) & mask;
        mSlots[slot] = moved;
    }
}

} // namespace

struct KNyxLocalization::KImpl
{
    struct KEntry
    {
        std::string_view mId, mSource, mTarget;
    };

    KString mLocaleName;
    KTextPool mTexts;
    std::vector<KEntry> mEntries; // by their ids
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
    const KImpl::KEntry entry{storedId.mText, texts.Add(sourceText).mText, texts.Add(target).mText};

    // Files hold their entries in order: then this appends.
    std::vector<KImpl::KEntry>& entries = mImpl->mEntries;
    auto place = entries.end();
    if (!entries.empty() && entries.back().mId >= entry.mId)
        place = std::ranges::lower_bound(entries, entry.mId, {}, &KImpl::KEntry::mId);
    if (storedId.mTarget)
        *place = entry;
    else
        entries.insert(place, entry);
    storedId.mTarget = entry.mTarget.data();
}

const char* KNyxLocalization::FindMessage(std::string_view id) const
{
    const KTextPool::KText* text = mImpl->mTexts.Find(id);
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
    const KImpl::KEntry& entry = mImpl->mEntries[size_t(index)];
    if (id)
        *id = entry.mId;
    if (source)
        *source = entry.mSource;
    if (target)
        *target = entry.mTarget;
    return true;
}

} // namespace nyxsdk_cm_infra
