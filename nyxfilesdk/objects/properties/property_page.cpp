/*
 * Stores a tree of properties in which a page can be an instance of another one and inherit what
 * it doesn't hold itself. Questions about descriptions and values go through FindPart, which
 * climbs along mInstanceOf to the nearest page with the wanted part; changing a value or flags
 * first copies an inherited part into the page. SetInfo keeps the count of descriptions and the
 * name index in step with the entries. The pages of a family draw their ids from one generator, so
 * an id means the same property in an original and its instances. Value changes are passed on to
 * the listeners of instances at any depth.
 */
#include "nyxfilesdk/objects/properties/property_page.h"

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/objects/values/value_convert.h"

#include <algorithm>
#include <functional>
#include <set>
#include <tuple>

// A page keeps an entry only for what differs from the page that it is an instance of, sorted by id. Whoever
// changes a value or a link tells of it in the end: kept results would stay as they were.

namespace nyxsdk_cm_infra
{
namespace
{

/// The most descriptions that a search by name looks at one by one.
constexpr int kMostWithoutIndex = 16;
/// The most properties of a page that a search by id looks at in their order.
constexpr size_t kMostInTurn = 8;

// The types of parts that a page's lookups are made for
constexpr const KNyxPropertyFlags* kFlags = nullptr;
// The pointers are null, so just their type counts: it picks which part of an entry Get returns.
constexpr const KNyxPropertyInfo* kInfo = nullptr;
constexpr const KNyxPropertyValue* kValue = nullptr;
constexpr const KNyxPropertyConnect* kConnect = nullptr;

/// What the description answers; without one the given answer.
template <class Answer, class Question, class... Arguments>
Answer Ask(const KNyxPropertyInfo* info, Answer none, Question question, Arguments... arguments)
{
    // The type Answer is deduced from the fallback alone. Callers therefore write typed null
    // pointers, as a bare nullptr would make it std::nullptr_t.
    return info ? std::invoke(question, info, arguments...) : none;
}

/// Changes the description; false without one.
template <class Change, class... Arguments>
bool Tell(KNyxPropertyInfo* info, Change change, Arguments... arguments)
{
    // What the change itself returns is dropped, so true means just that there was a description.
    // AddEnumValue and SetMinMax need that answer and call the description themselves.
    if (info)
        std::invoke(change, info, arguments...);
    return info;
}

/// As nyxValueEqual, but file names that differ only in case are two files.
bool IsSameValue(const void* a, const void* b, ENyxType type)
{
    // InheritsValue relies on this: with "A.png" set over an inherited "a.png", the new name must
    // be stored and not dropped as equal.
    if (type == eBaseURI)
        return static_cast<const nyxURI*>(a)->GetURIs() == static_cast<const nyxURI*>(b)->GetURIs();
    return nyxValueEqual(a, b, type);
}

/// Whether the page inherits the property, but has one of its own in that place of that name: it was there
/// before the original got this one. Groups don't count, as what lies in them may have no counterpart.
bool IsHidden(const KNyxPropertyPage& page, int id)
{
    const KNyxPropertyPage* holder = nullptr;
    page.GetPropertyEntry(id, &holder);
    if (id == 0 || holder == &page || page.GetChild(id) != -1)
        return false;
    // Collects the ids from the property up to just below the root, then looks their names up
    // again from the root down. For the property 9, "y", inside 4, "g", the path is {9, 4}: "g" is
    // searched under 0, then "y" under what was found.
    std::vector<int> path;
    for (int part = id; part > 0; part = page.GetParent(part))
        path.push_back(part);
    int found = 0;
    for (; found != -1 && !path.empty(); path.pop_back())
        found = page.FastFind(found, page.GetName(path.back()), nullptr, true);
    // FastFind tries the page's own descriptions before the inherited ones, so a property that the
    // page added is found instead of id. If the original holds the found one, it is merely the
    // first of two with the same name.
    return found != -1 && found != id && page.GetPropertyEntry(found, &holder) && holder == &page;
}

} // namespace

// State that is made on first need by MakeExtras. A page without it has no instances and no name
// index; a page created without an original has it from the start, for the generator.
struct KNyxPropertyPage::KExtras
{
    /// The page's own descriptions by name symbol, parent id and id, so that the first of a name has the
    /// lowest id.
    using KNameIndex = std::set<std::tuple<const char*, int, int>>;

    KInstances instances;
    std::unique_ptr<KNameIndex> nameIndex;              // of a page with many infos, once it is searched
    KNyxRecordPtr<KNyxPropertyIdGenerator> idGenerator; // where the page is no instance
};

// Pages

KNyxPropertyPage::KNyxPropertyPage(KNyxPropertyPage* instanceOf) : mInstanceOf(instanceOf)
{
    // The original must know its instances, to pass value changes on to them and to make them
    // leave before it goes. A page without an original starts a family and needs the generator.
    if (mInstanceOf)
        mInstanceOf->MakeExtras().instances.Add(this);
    else
        MakeExtras().idGenerator = new KNyxPropertyIdGenerator;
}

KNyxPropertyPage::~KNyxPropertyPage()
{
    // Instances leave first, while this page's entries are still there to copy from. Each one
    // takes itself out of the list, so the next moves to the first place until none is left.
    while (KNyxPropertyPage* instance = GetInstances()[0])
        instance->LeaveInstanceOf();
    // One by one, since filters may ask the page while links are removed.
    while (!mSlots.empty())
        RemoveEntry(mSlots.back().id);
    // Comes last, since the page may still be asked for inherited properties while its links are
    // removed above.
    if (mInstanceOf)
        mInstanceOf->mExtras->instances.Remove(this);
}

KNyxPropertyPage::KExtras& KNyxPropertyPage::MakeExtras() const
{
    // Const lookups get here too, when they build the name index.
    if (!mExtras)
        mExtras = std::make_unique<KExtras>();
    return *mExtras;
}

/// The pages of a family share one.
KNyxPropertyIdGenerator& KNyxPropertyPage::GetIdGenerator() const
{
    // The topmost page has a generator: its constructor makes one, and LeaveInstanceOf hands one
    // to a page that becomes topmost.
    const KNyxPropertyPage* page = this;
    while (page->mInstanceOf)
        page = page->mInstanceOf;
    return *page->mExtras->idGenerator;
}

KNyxPropertyPage* KNyxPropertyPage::Create(KNyxPropertyPage* instanceOf)
{
    // An instance starts without entries: even its root is inherited until something is set.
    return instanceOf ? new KNyxPropertyPage(instanceOf) : Create("", eUndefined);
}

namespace
{
struct KPageDestroyer
{
    void operator()(KNyxPropertyPage* page) const { page->Destroy(); }
};
} // namespace

KNyxPropertyPage* KNyxPropertyPage::Create(const char* name, ENyxType type)
{
    // If Add throws, the page goes through its own Destroy instead of a plain delete.
    std::unique_ptr<KNyxPropertyPage, KPageDestroyer> page(new KNyxPropertyPage(nullptr));
    // The parent id -1 marks the root. It must be the first property added, as the rest of the
    // code counts on its having the id 0.
    page->Add(-1, name, type);
    return page.release();
}

KNyxPropertyPage* KNyxPropertyPage::Create(const char* name, KNyxPropertyPage* typeInfo)
{
    std::unique_ptr<KNyxPropertyPage, KPageDestroyer> page(new KNyxPropertyPage(nullptr));
    page->Add(-1, name, typeInfo);
    return page.release();
}

const KNyxPropertyPage::KInstances& KNyxPropertyPage::GetInstances() const
{
    // Made with new and never deleted, so that pages destroyed late, at the end of the program,
    // can still read it.
    static const auto& none = *new KInstances;
    return mExtras ? mExtras->instances : none;
}

/// Makes everything that the page inherits its own. Where it comes from a missing original, nobody knows most
/// of it: the page then takes what its original has set, and goes on as an instance of the next one.
void KNyxPropertyPage::LeaveInstanceOf()
{
    KNyxPropertyPage* next = mInstanceOf->mInstanceOf;
    // The cast is unchecked: the data pointer of such a page must be null or point to a
    // KNyxObject.
    const auto* owner = next ? static_cast<const KNyxObject*>(next->mDataPtr) : nullptr;
    // Without an owner, or when neither test finds a missing original, next becomes null: the page
    // takes over everything and ends up at the top of its own chain.
    if (!owner || !(FindMissingOriginal(*owner) || InheritsFromMissing(*owner)))
        next = nullptr;
    // Must be complete before the second loop makes entries, since IsHidden asks who holds a
    // property. If the original has two properties "x" with the ids 3 and 5, then 3, once copied
    // here, would look like an own property that hides 5.
    std::vector<int> hidden;
    // Without descriptions of its own the page added no property that could hide another, so the
    // scan is skipped. The loop starts at 0 itself, as GetMinimumPropertyId gives only ids above
    // 0. Ids arrive in rising order, which the binary search below needs.
    for (int id = mInfoCount > 0 ? 0 : -1; id != -1; id = GetMinimumPropertyId(id, false)) {
        if (IsHidden(*this, id))
            hidden.push_back(id);
    }
    for (int id = 0; id != -1; id = GetMinimumPropertyId(id, false)) {
        const KNyxPropertyEntry* former = mInstanceOf->GetOwnEntry(id);
        // With a next original, a property that the former one has no entry for still comes
        // through next. A hidden property gives way to the page's own one of that name.
        if ((next && !former) || std::ranges::binary_search(hidden, id))
            continue;
        // The flags as seen through the whole chain, read while it is intact. Because of the full
        // mask none of them is inherited afterwards.
        KNyxPropertyFlags flags;
        flags.SetFlags(eFlagAll, GetFlags(id));
        // Labels, enumeration items and limits stay shared. The root has none.
        KNyxPropertyInfo* info = FindPropertyInfo(id);
        if (info && info != OverrideEntry(id)->Get(kInfo))
            SetInfo(id, id == 0 ? info->Clone(this) : info);
        // With a next original just the values that the former one had set are copied; others are
        // still inherited from further up.
        if (!next || former->Get(kValue))
            ChangePropertyValueState(id, eOverride);
        OverrideEntry(id)->Set(flags);
    }
    // Must happen before mInstanceOf changes, because GetIdGenerator climbs along it to the
    // family's generator. Sharing that generator keeps new ids from colliding with those that the
    // page has taken over.
    if (!next)
        MakeExtras().idGenerator = &GetIdGenerator();
    mInstanceOf->mExtras->instances.Remove(this);
    mInstanceOf = next;
    if (next)
        next->MakeExtras().instances.Add(this);
}

// Entries

/// The place where the id stands or belongs.
inline size_t KNyxPropertyPage::FindSlot(int id) const
{
    // A class's page holds all ids from 0 on.
    if (size_t(id) < mSlots.size() && mSlots[size_t(id)].id == id)
        return size_t(id);
    // An object's own properties mostly have one id after the other, up to its last one.
    if (mSlots.empty() || id > mSlots.back().id)
        return mSlots.size();
    // Counts back from the last id. With the ids 0, 5, 6, 7, 8 and 6 wanted, the distance is 2,
    // and slot 5 - 1 - 2 = 2 holds it. With 3 wanted the distance 5 is too long, and the search
    // goes on.
    size_t distance = size_t(mSlots.back().id - id);
    if (distance < mSlots.size() && mSlots[mSlots.size() - 1 - distance].id == id)
        return mSlots.size() - 1 - distance;
    // The scan needs no test for the end, since an id above the last one has returned already. For
    // 3 among the ids 0, 5, 6, 7, 8 it stops at slot 1, where 3 would be inserted.
    if (mSlots.size() <= kMostInTurn) {
        size_t slot = 0;
        while (mSlots[slot].id < id)
            ++slot;
        return slot;
    }
    auto found = std::lower_bound(mSlots.begin(), mSlots.end(), id,
                                  [](const KSlot& slot, int wanted) { return slot.id < wanted; });
    return size_t(found - mSlots.begin());
}

inline const KNyxPropertyEntry* KNyxPropertyPage::GetOwnEntry(int id) const
{
    // FindSlot also answers for ids that the page doesn't have, so the id at that place must be
    // compared.
    size_t slot = FindSlot(id);
    return slot < mSlots.size() && mSlots[slot].id == id ? &mSlots[slot].entry : nullptr;
}

KNyxPropertyEntry* KNyxPropertyPage::GetOwnEntry(int id)
{
    return const_cast<KNyxPropertyEntry*>(std::as_const(*this).GetOwnEntry(id));
}

KNyxPropertyEntry* KNyxPropertyPage::InsertEntry(int id, int parentId)
{
    // An upper bound that lets GetChild give up early. Removing entries doesn't lower it, which
    // costs at most a longer search.
    mHighestParentId = std::max(mHighestParentId, parentId);
    KSlot slot{id, KNyxPropertyEntry(parentId, nullptr, nullptr, nullptr)};
    // Keeps the slots sorted, which FindSlot depends on. Inserting may move entries, so pointers
    // to entries taken before this call no longer hold.
    return &mSlots.insert(mSlots.begin() + ptrdiff_t(FindSlot(id)), std::move(slot))->entry;
}

/// The page's own entry, made from the inherited one when needed; null for an unknown id.
KNyxPropertyEntry* KNyxPropertyPage::OverrideEntry(int id)
{
    if (KNyxPropertyEntry* own = GetOwnEntry(id))
        return own;
    const KNyxPropertyEntry* inherited = GetPropertyEntry(id);
    // The new entry has no description, value or links, so those parts are still inherited until
    // they are set.
    return inherited ? InsertEntry(id, inherited->GetParentId()) : nullptr;
}

/// Without the property's description, what instances have set over it goes too.
void KNyxPropertyPage::RemoveEntry(int id)
{
    auto remove = [id](KNyxPropertyPage& page) {
        if (!page.GetOwnEntry(id))
            return;
        // Done while the entry is still in place, so that SetInfo can take the name out of the
        // index and correct the count.
        page.SetInfo(id, nullptr);
        // The links go when the entry is no longer in the page.
        auto slot = page.mSlots.begin() + ptrdiff_t(page.FindSlot(id));
        KSlot removed = std::move(*slot);
        page.mSlots.erase(slot);
    };
    remove(*this);
    // If a page further up still describes the property, what the instances have set over it keeps
    // its meaning and stays.
    if (GetInstances().GetCount() == 0 || FindPropertyInfo(id))
        return;
    std::vector<KNyxPropertyPage*> pages{this};
    while (!pages.empty()) {
        const KInstances& instances = pages.back()->GetInstances();
        pages.pop_back();
        for (KNyxPropertyPage* instance : instances) {
            const KNyxPropertyEntry* own = std::as_const(*instance).GetOwnEntry(id);
            // This instance describes the property itself and its own instances inherit that, so
            // the walk doesn't go further down here.
            if (own && own->Get(kInfo))
                continue;
            remove(*instance);
            // A page without extras has no instances to go on to.
            if (instance->mExtras)
                pages.push_back(instance);
        }
    }
}

/// Sets the description of an entry that the page has, and keeps the names that it is found by.
void KNyxPropertyPage::SetInfo(int id, KNyxPropertyInfo* info)
{
    KNyxPropertyEntry* entry = GetOwnEntry(id);
    KExtras::KNameIndex* index = mExtras ? mExtras->nameIndex.get() : nullptr;
    auto key = [&] { return std::tuple(entry->Get(kInfo)->GetName().GetText(), entry->GetParentId(), id); };
    // The key is read from the old description, so it must leave the index before the entry lets
    // go of that description.
    if (entry->Get(kInfo)) {
        --mInfoCount;
        if (index)
            index->erase(key());
    }
    entry->Set(info);
    if (info) {
        ++mInfoCount;
        if (index)
            index->insert(key());
    }
}

/// The part as the nearest page along the instances holds it.
template <class Part>
auto KNyxPropertyPage::FindPart(int id, const KNyxPropertyPage** holder) const
{
    const KNyxPropertyPage* page = this;
    decltype(std::declval<const KNyxPropertyEntry&>().Get((const Part*)nullptr)) part = nullptr;
    // An entry without the wanted part doesn't end the climb: a page that overrides just the value
    // still inherits the description. When no page has the part, the loop runs out and the holder
    // becomes null.
    for (; page; page = page->mInstanceOf) {
        const KNyxPropertyEntry* entry = page->GetOwnEntry(id);
        part = entry ? entry->Get((const Part*)nullptr) : nullptr;
        if (part)
            break;
    }
    if (holder)
        *holder = page;
    return part;
}

const KNyxPropertyEntry* KNyxPropertyPage::GetPropertyEntry(int id, const KNyxPropertyPage** holder) const
{
    return FindPart<KNyxPropertyEntry>(id, holder);
}

KNyxPropertyInfo* KNyxPropertyPage::FindPropertyInfo(int id, const KNyxPropertyPage** holder) const
{
    return FindPart<KNyxPropertyInfo>(id, holder);
}

KNyxPropertyValue* KNyxPropertyPage::FindPropertyValue(int id, const KNyxPropertyPage** holder) const
{
    return FindPart<KNyxPropertyValue>(id, holder);
}

KNyxPropertyConnect* KNyxPropertyPage::FindPropertyConnect(int id, const KNyxPropertyPage** holder) const
{
    return FindPart<KNyxPropertyConnect>(id, holder);
}

const KNyxPropertyFlags* KNyxPropertyPage::FindPropertyFlags(int id, const KNyxPropertyPage** holder) const
{
    return FindPart<KNyxPropertyFlags>(id, holder);
}

const KNyxPropertyPage* KNyxPropertyPage::FindRootValuePage(int id) const
{
    // Goes on to the end of the chain instead of stopping at the first value. The page farthest up
    // that holds one provides the default.
    const KNyxPropertyPage* last = nullptr;
    for (const KNyxPropertyPage* page = this; page; page = page->mInstanceOf) {
        const KNyxPropertyEntry* own = page->GetOwnEntry(id);
        if (own && own->Get(kValue))
            last = page;
    }
    return last;
}

const KNyxPropertyEntry* KNyxPropertyPage::ChangePropertyEntryState(int id, KNyxInheritType state)
{
    if (state == eOverride)
        return OverrideEntry(id);
    // eInherit and eDeleted come to the same here. Telling follows the removal, so that a listener
    // who asks for the value already gets the new one.
    RemoveEntry(id);
    TellValueChanged(id);
    return nullptr;
}

template <class Part>
Part* KNyxPropertyPage::ChangePartState(int id, KNyxInheritType state)
{
    auto set = [&](KNyxPropertyEntry* own, auto part) {
        if constexpr (std::is_same_v<Part, KNyxPropertyInfo>)
            SetInfo(id, part);
        else
            own->Set(part);
        return own->Get((const Part*)nullptr);
    };
    const KNyxPropertyPage* holder = nullptr;
    auto part = FindPart<Part>(id, &holder);
    // An inherited part is cloned for this page, an own one is returned as it is. Null means that
    // no page in the chain has the part.
    if (state == eOverride)
        return part && holder != this ? set(OverrideEntry(id), part->Clone(this)) : const_cast<Part*>(part);
    // Under eInherit an own part goes only when an original has one to take its place; otherwise
    // the property would lose it altogether. eDeleted removes it in either case.
    bool isInherited = mInstanceOf && mInstanceOf->FindPart<Part>(id, nullptr);
    if (holder == this && (isInherited || state == eDeleted)) {
        KNyxPropertyEntry* own = GetOwnEntry(id);
        set(own, (Part*)nullptr);
        // An entry that no longer differs from the original must not stay behind. The pointer own
        // is invalid after RemoveEntry.
        if (own->IsEmpty())
            RemoveEntry(id);
    }
    return nullptr;
}

KNyxPropertyInfo* KNyxPropertyPage::ChangePropertyInfoState(int id, KNyxInheritType state)
{
    return ChangePartState<KNyxPropertyInfo>(id, state);
}

KNyxPropertyValue* KNyxPropertyPage::ChangePropertyValueState(int id, KNyxInheritType state)
{
    const KNyxPropertyEntry* own = GetOwnEntry(id);
    // Asked before the change, as the entry may be gone afterwards. Going back to eInherit without
    // an own value changes nothing and so tells nobody.
    const bool isChanged = state == eOverride || (own && own->Get(kValue));
    KNyxPropertyValue* value = ChangePartState<KNyxPropertyValue>(id, state);
    if (isChanged) // many pages may inherit it
        TellValueChanged(id);
    return value;
}

KNyxPropertyFlags* KNyxPropertyPage::ChangePropertyFlagsState(int id, KNyxInheritType state)
{
    return ChangePartState<KNyxPropertyFlags>(id, state);
}

// Adding

int KNyxPropertyPage::Add(int parentId, const char* name, ENyxType type)
{
    const KNyxRecordPtr info(KNyxPropertyInfo::Create(name, type)); // there may be no room for the value
    return Add(parentId, info, KNyxPropertyValue::Create(nullptr, type), nullptr, true);
}

int KNyxPropertyPage::Add(int parentId, const char* name, KNyxPropertyPage* typeInfo)
{
    const KNyxRecordPtr info(KNyxPropertyInfo::Create(name, typeInfo));
    return Add(parentId, info, KNyxPropertyValue::Create(nullptr, info->GetType()), nullptr, true);
}

int KNyxPropertyPage::Add(int parentId, KNyxPropertyInfo* info, KNyxPropertyValue* value,
                          KNyxPropertyConnect* connect, bool expand)
{
    // New records must not be lost when there is no room for their entry.
    const KNyxPropertyEntry records(parentId, info, value, connect);
    int id = GetIdGenerator().GetNextIdAndInc();
    KNyxPropertyFlags flags;
    // With the full mask the new property's flags are its own from the start, since no original
    // has the property to inherit them from.
    flags.SetMask(eFlagAll);
    // The entry must exist before SetInfo, which looks it up by its id. CopyChildren inserts
    // further entries and may move this one, so the pointer isn't used after that call.
    KNyxPropertyEntry* entry = InsertEntry(id, parentId);
    entry->Set(flags);
    entry->Set(value);
    entry->Set(connect);
    SetInfo(id, info);
    if (expand && info && info->GetTypeInfo())
        CopyChildren(id, *info->GetTypeInfo());
    return id;
}

/// Copies the properties of a type under a property of that type.
void KNyxPropertyPage::CopyChildren(int id, KNyxPropertyPage& typePage)
{
    // A type may have a property of its own kind, which then stays without children.
    if (typePage.mIsBeingCopied)
        return;
    typePage.mIsBeingCopied = true;
    // Walks just the type's top level. Deeper properties come through Add, which calls this method
    // again for a child that has a type of its own. For a type T with a child of type T, the child
    // is copied once, and the inner call returns at the guard above.
    for (int child = typePage.GetChild(0); child != -1; child = typePage.GetSibling(child)) {
        const KNyxPropertyInfo* info = typePage.FindPropertyInfo(child);
        const KNyxPropertyValue* value = typePage.FindPropertyValue(child);
        Add(id, info ? info->Clone(this) : nullptr, value ? value->Clone(this) : nullptr, nullptr, true);
    }
    typePage.mIsBeingCopied = false;
}

void KNyxPropertyPage::PushPropertiesToParentInstance()
{
    if (!mInstanceOf)
        return;
    // The entries are taken out first, so that those made again below for links go into an empty
    // page. The name index and the count belong to the old entries and start anew with them.
    KSlots slots = std::exchange(mSlots, {});
    if (mExtras)
        mExtras->nameIndex = nullptr;
    mInfoCount = 0;
    for (KSlot& slot : slots) {
        int parentId = slot.entry.GetParentId();
        // OverrideEntry gives null when no page up the chain knows the id. The property was then
        // added in this page and needs a new entry with its parent id.
        if (!mInstanceOf->OverrideEntry(slot.id))
            mInstanceOf->InsertEntry(slot.id, parentId);
        if (slot.entry.Get(kInfo))
            mInstanceOf->SetInfo(slot.id, slot.entry.Get(kInfo));
        KNyxPropertyEntry* target = mInstanceOf->GetOwnEntry(slot.id);
        if (slot.entry.Get(kValue))
            target->Set(slot.entry.Get(kValue));
        const KNyxPropertyFlags& flags = *slot.entry.Get(kFlags);
        // Passes on just the flags that this page had set; the original keeps its state of the
        // others.
        if (flags.GetMask())
            target->Get((KNyxPropertyFlags*)nullptr)->SetFlags(flags.GetMask(), flags.GetFlags());
        // Links stay with this page, in a fresh entry that holds nothing else.
        if (slot.entry.Get(kConnect))
            InsertEntry(slot.id, parentId)->Set(slot.entry.Get(kConnect));
    }
}

// The tree

int KNyxPropertyPage::GetPropertyEntryCount() const
{
    // One more than the highest known id, not the number of properties: a last id of 12 here and 7
    // in the original gives 13, whatever gaps there are.
    int count = 0;
    for (const KNyxPropertyPage* page = this; page; page = page->mInstanceOf) {
        if (!page->mSlots.empty())
            count = std::max(count, page->mSlots.back().id + 1);
    }
    return count;
}

int KNyxPropertyPage::GetMinimumPropertyId(int id, bool incrementIfNone) const
{
    // Both -1 and 0 lead to the first id above 0, so callers handle the root themselves. With the
    // ids 0, 9 here and 0, 3, 12 in the original, the one after 3 is 9.
    int start = std::max(id, 0);
    int next = -1;
    for (const KNyxPropertyPage* page = this; page; page = page->mInstanceOf) {
        size_t slot = page->FindSlot(start + 1);
        if (slot < page->mSlots.size() && (next == -1 || page->mSlots[slot].id < next))
            next = page->mSlots[slot].id;
    }
    return next == -1 && incrementIfNone ? start + 1 : next;
}

/// The next property that passes the test. Takes only the ids that the page knows: the objects of a scene
/// share their ids, so that the numbers between them are many.
template <class Test>
int KNyxPropertyPage::FindNextId(int id, Test test) const
{
    while (id != -1) {
        id = GetMinimumPropertyId(id, false);
        if (id != -1 && test(id))
            return id;
    }
    return -1;
}

int KNyxPropertyPage::GetParent(int id) const
{
    const KNyxPropertyEntry* entry = GetPropertyEntry(id);
    return entry ? entry->GetParentId() : -1;
}

bool KNyxPropertyPage::IsDescendentOf(int id, int ancestorId) const
{
    // Everything counts as lying under the root, even an unknown id. Callers for whom that matters
    // test it themselves, as GetNextDescendent does.
    if (ancestorId <= 0)
        return true;
    // Climbs before it compares, so a property isn't its own descendent. With 5 under 3 under 0, 5
    // descends from 3, but going up from 3 reaches -1 without meeting 5.
    do
        id = GetParent(id);
    while (id != -1 && id != ancestorId);
    return id != -1;
}

int KNyxPropertyPage::GetChild(int id) const
{
    // Most properties have none, which must not take a walk through all that follow.
    const KNyxPropertyPage* page = this;
    // A page can hold a child of id only if its highest parent id reaches id. When that is true of
    // no page in the chain, the answer is -1 without a search.
    while (page && page->mHighestParentId < id)
        page = page->mInstanceOf;
    // The search begins above id and so counts on a child having a higher id than its parent. Add
    // fits this, as it draws the child's id after the parent has got its own.
    return page ? FindNextId(id, [&](int next) { return IsChildOf(next, id); }) : -1;
}

int KNyxPropertyPage::GetSibling(int id) const
{
    // Siblings come in rising order of their ids, so GetChild followed by repeated GetSibling
    // visits the children of a property one after the other until -1.
    return FindNextId(id, [&, parentId = GetParent(id)](int next) { return IsChildOf(next, parentId); });
}

int KNyxPropertyPage::GetNextDescendent(int ancestorId, int id) const
{
    // The test for a parent leaves out properties that have none, which IsDescendentOf would
    // accept for the ancestor 0.
    return FindNextId(id,
                      [&](int next) { return GetParent(next) != -1 && IsDescendentOf(next, ancestorId); });
}

// Names

int KNyxPropertyPage::FastFind(int parentId, const char* name, const KNyxPropertyPage*, bool) const
{
    // The type and the case argument play no part in the search.
    return FindChild(parentId, KString::ViewOf(name));
}

int KNyxPropertyPage::Find(int parentId, const char* name, const KNyxPropertyPage*, bool,
                           const char* separators) const
{
    // A name may hold separators itself: a part that leads nowhere is tried together with the next one.
    int patience = 100; // paths come from files
    auto find = [&](auto& findBelow, int id, std::string_view path) -> int {
        // For "a.b.c" with the separator "." this tries "a" with "b.c" below it, then "a.b" with
        // "c" below it; the last line tries the whole text as one name. The ++length steps over
        // the separator that was just tried.
        for (size_t length = 0; patience > 0; ++length, --patience) {
            length = path.find_first_of(KString::ViewOf(separators), length);
            if (length == std::string_view::npos)
                break;
            const int child = FindChild(id, path.substr(0, length));
            const int found = child == -1 ? -1 : findBelow(findBelow, child, path.substr(length + 1));
            if (found != -1)
                return found;
        }
        return FindChild(id, path);
    };
    return find(find, parentId, KString::ViewOf(name));
}

int KNyxPropertyPage::FindChild(int parentId, std::string_view name) const
{
    // Without a symbol no property anywhere has the name.
    const char* symbol = KNyxStringSymbol::Find(name);
    int id = -1;
    // The nearest page wins, so a child that the page added hides an inherited one of the same
    // name.
    for (const KNyxPropertyPage* page = this; symbol && page && id == -1; page = page->mInstanceOf)
        id = page->FindOwnChild(parentId, symbol);
    return id;
}

int KNyxPropertyPage::FindOwnChild(int parentId, const char* symbol) const
{
    // The slots are sorted by id, so this scan gives the lowest id with that name, just as the
    // index does further down.
    if (mInfoCount <= kMostWithoutIndex) {
        auto found = std::find_if(mSlots.begin(), mSlots.end(), [&](const KSlot& slot) {
            const KNyxPropertyInfo* info = slot.entry.Get(kInfo);
            return info && info->GetName() == symbol && slot.entry.GetParentId() == parentId;
        });
        return found != mSlots.end() ? found->id : -1;
    }
    std::unique_ptr<KExtras::KNameIndex>& index = MakeExtras().nameIndex;
    // Built by the first search of a page with many descriptions. From then on SetInfo keeps it up
    // to date, even if the count drops below the limit again.
    if (!index) {
        index = std::make_unique<KExtras::KNameIndex>();
        for (const KSlot& slot : mSlots) {
            if (const KNyxPropertyInfo* info = slot.entry.Get(kInfo))
                index->emplace(info->GetName().GetText(), slot.entry.GetParentId(), slot.id);
        }
    }
    // Names are compared by the address of their symbol. With (n, 0, 4), (n, 0, 9) and (n, 2, 5)
    // in the index, n under 0 gives 4. For n under 1 the search lands on (n, 2, 5), which the test
    // of the parent id refuses.
    auto found = index->lower_bound({symbol, parentId, 0});
    bool isFound = found != index->end() && std::get<0>(*found) == symbol && std::get<1>(*found) == parentId;
    return isFound ? std::get<2>(*found) : -1;
}

// Descriptions

const char* KNyxPropertyPage::GetName(int id) const
{
    return Ask(FindPropertyInfo(id), KNyxStringSymbol(), &KNyxPropertyInfo::GetName).GetText();
}
ENyxType KNyxPropertyPage::GetType(int id) const
{
    return Ask(FindPropertyInfo(id), eUndefined, &KNyxPropertyInfo::GetType);
}
KNyxPropertyPage* KNyxPropertyPage::GetTypeInfo(int id) const
{
    return Ask(FindPropertyInfo(id), (KNyxPropertyPage*)nullptr, &KNyxPropertyInfo::GetTypeInfo);
}
const char* KNyxPropertyPage::GetLabel(int id) const
{
    return Ask(FindPropertyInfo(id), "", &KNyxPropertyInfo::GetLabel);
}
bool KNyxPropertyPage::SetLabel(int id, const char* label)
{
    // Changes the description where it is found and makes no own copy. An inherited one thus
    // changes for the original and its other instances too. The other setters of this section work
    // the same way.
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::SetLabel, label);
}
void* KNyxPropertyPage::GetUserData(int id) const
{
    return Ask(FindPropertyInfo(id), (void*)nullptr, &KNyxPropertyInfo::GetUserData);
}
bool KNyxPropertyPage::SetUserData(int id, const void* data)
{
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::SetUserData, data);
}
eTessanePropertyFlags KNyxPropertyPage::GetTessanePropFlags(int id) const
{
    return Ask(FindPropertyInfo(id), eTessanePropertyFlags(), &KNyxPropertyInfo::GetTessanePropFlags);
}
bool KNyxPropertyPage::SetTessanePropFlags(int id, eTessanePropertyFlags flags)
{
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::SetTessanePropFlags, flags);
}
int KNyxPropertyPage::GetUserTag(int id) const
{
    return Ask(FindPropertyInfo(id), 0, &KNyxPropertyInfo::GetUserTag);
}
bool KNyxPropertyPage::SetUserTag(int id, int tag)
{
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::SetUserTag, tag);
}
int KNyxPropertyPage::AddEnumValue(int id, const char* text)
{
    KNyxPropertyInfo* info = FindPropertyInfo(id);
    // Doesn't use Tell, which would drop the index that the description returns.
    return info ? info->AddEnumValue(text) : -1;
}
bool KNyxPropertyPage::InsertEnumValue(int id, int index, const char* text)
{
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::InsertEnumValue, index, text);
}
int KNyxPropertyPage::GetEnumCount(int id) const
{
    return Ask(FindPropertyInfo(id), 0, &KNyxPropertyInfo::GetEnumCount);
}
bool KNyxPropertyPage::SetEnumValue(int id, int index, const char* text)
{
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::SetEnumValue, index, text);
}
bool KNyxPropertyPage::RemoveEnumValue(int id, int index)
{
    return Tell(FindPropertyInfo(id), &KNyxPropertyInfo::RemoveEnumValue, index);
}
const char* KNyxPropertyPage::GetEnumValue(int id, int index) const
{
    return Ask(FindPropertyInfo(id), "", &KNyxPropertyInfo::GetEnumValue, index);
}
bool KNyxPropertyPage::HasMinMax(int id, KNyxPropertyInfo::eValueIndex limit) const
{
    return Ask(FindPropertyInfo(id), false, &KNyxPropertyInfo::HasMinMax, limit);
}
bool KNyxPropertyPage::GetMinMax(int id, KNyxPropertyInfo::eValueIndex limit, void* value,
                                 ENyxType type) const
{
    return Ask(FindPropertyInfo(id), false, &KNyxPropertyInfo::GetMinMax, limit, value, type);
}
bool KNyxPropertyPage::SetMinMax(int id, KNyxPropertyInfo::eValueIndex limit, const void* value,
                                 ENyxType type)
{
    KNyxPropertyInfo* info = FindPropertyInfo(id);
    // Returns the description's own answer, not just whether there is a description.
    return info && info->SetMinMax(limit, value, type);
}

// Values

bool KNyxPropertyPage::Set(int id, const void* value, ENyxType type, bool check)
{
    const KNyxPropertyPage* holder = nullptr;
    KNyxPropertyValue* current = FindPropertyValue(id, &holder);
    // Set doesn't create a value for a property that has none in the whole chain; Add does that.
    if (!current)
        return false;
    // If the original has 5 and this page 7, setting 5 with check drops the 7, and later changes
    // of the original show here again. Without check the 5 is stored as the page's own and hides
    // them.
    if (check && InheritsValue(id, *current, value, type)) {
        ChangePropertyValueState(id, eInherit);
        return true;
    }
    // ChangePropertyValueState would tell the listeners at this point, before the new value is in.
    if (holder != this)
        current = ChangePartState<KNyxPropertyValue>(id, eOverride);
    bool isStored = current->Set(value, type);
    // Told even if the value wasn't stored, since the page may have got its own copy by then.
    TellValueChanged(id);
    return isStored;
}

void KNyxPropertyPage::TellValueChanged(int id)
{
    RaiseEditStamp();
    if (mListener)
        mListener->ValueChanged(id);
    if (!mExtras || mExtras->instances.GetCount() == 0)
        return;
    // A work list covers instances of instances without recursion. Pages with a value of their own
    // are told as well, so a listener can't conclude that its value is a different one now.
    std::vector<KNyxPropertyPage*> pages{this};
    while (!pages.empty()) {
        const KInstances& instances = pages.back()->mExtras->instances;
        pages.pop_back();
        for (KNyxPropertyPage* instance : instances) {
            if (instance->mListener)
                instance->mListener->ValueChanged(id);
            // Keeps the rule that a page in the list has extras, which the top of the loop reads
            // without a test.
            if (instance->mExtras)
                pages.push_back(instance);
        }
    }
}

/// Whether the property would inherit just what storing the value gives.
bool KNyxPropertyPage::InheritsValue(int id, const KNyxPropertyValue& current, const void* value,
                                     ENyxType type) const
{
    const KNyxPropertyValue* inherited = mInstanceOf ? mInstanceOf->FindPropertyValue(id) : nullptr;
    if (!inherited)
        return false;
    // Where all types agree nothing is converted, and one comparison settles it.
    if (type == current.GetType() && type == inherited->GetType())
        return IsSameValue(value, inherited->GetData(), type);

    // The values must be the same both ways: 7.4 read as an integer is 7, but 7 is not 7.4.
    KNyxRecordPtr<KNyxPropertyValue> read(KNyxPropertyValue::Create(nullptr, type));
    // A scratch copy, so that trying the conversion leaves the current value alone. With 7.4
    // inherited and the integer 7 given, the value read matches, but a floating stored one becomes
    // 7.0 and differs from 7.4.
    KNyxRecordPtr<KNyxPropertyValue> stored(current.Clone());
    return inherited->Get(read->GetData(), type) && IsSameValue(value, read->GetData(), type) &&
           stored->Set(value, type) && stored->GetType() == inherited->GetType() &&
           IsSameValue(stored->GetData(), inherited->GetData(), inherited->GetType());
}

KNyxInheritType KNyxPropertyPage::GetValueInherit(int id, bool check) const
{
    const KNyxPropertyPage* holder = nullptr;
    FindPropertyValue(id, &holder);
    if (holder == this)
        return eOverride;
    // With check, a value from an original counts as overridden too, unless it is the default. Say
    // C is an instance of B and B one of A. If A holds 1 and B holds 2, C answers eInherit without
    // check and eOverride with it.
    return check && holder && holder != FindRootValuePage(id) ? eOverride : eInherit;
}

bool KNyxPropertyPage::SetValueInherit(int id, KNyxInheritType state)
{
    if (state == eDeleted)
        return false;
    ChangePropertyValueState(id, state);
    // Reads the state back, as either change can be refused: eOverride when the chain has no value
    // to copy, eInherit when no original has a value to fall back on.
    return GetValueInherit(id, false) == state;
}

bool KNyxPropertyPage::GetDefaultValue(int id, void* value, ENyxType type) const
{
    const KNyxPropertyPage* root = FindRootValuePage(id);
    // That page holds the value itself, so asking it doesn't climb any further.
    return root && root->Get(id, value, type);
}

// Flags

eNyxPropertyFlags KNyxPropertyPage::GetFlags(int id) const
{
    uint32_t flags = 0;
    uint32_t open = ~0u; // flags that no page has set yet
    for (const KNyxPropertyPage* page = this; page; page = page->mInstanceOf) {
        if (const KNyxPropertyEntry* own = page->GetOwnEntry(id)) {
            // The nearest page that sets a flag decides it. If this page has the mask 01 with the
            // flags 00 and the original the mask 11 with the flags 11, the low flag stays off, the
            // high one comes from the original, and the result is 10.
            flags |= own->Get(kFlags)->GetFlags() & open;
            open &= ~uint32_t(own->Get(kFlags)->GetMask());
        }
    }
    return eNyxPropertyFlags(flags);
}

bool KNyxPropertyPage::ModifyFlags(int id, eNyxPropertyFlags flags, bool value, bool check)
{
    const KNyxPropertyPage* holder = nullptr;
    if (!GetPropertyEntry(id, &holder))
        return false;
    // The flags already are as wanted and the page has no entry for the property, so none is made.
    if (check && holder != this && (GetFlags(id) & flags) == (value ? flags : eFlagNone))
        return true;
    KNyxPropertyFlags* own = ChangePropertyFlagsState(id, eOverride);
    own->ModifyFlags(flags, value);
    // If the original knows the property and agrees on the flags in question, the page gives them
    // up again and inherits them. Flags outside the given ones don't matter, as the xor is masked.
    if (check && mInstanceOf && mInstanceOf->GetPropertyEntry(id) &&
        ((own->GetFlags() ^ mInstanceOf->GetFlags(id)) & flags) == 0)
        SetFlagsInheritType(eInherit, flags, id);
    return true;
}

KNyxInheritType KNyxPropertyPage::GetFlagsInheritType(eNyxPropertyFlags flags, bool check, int id) const
{
    int settingCount = 0;
    for (const KNyxPropertyPage* page = this; page; page = check ? page->mInstanceOf : nullptr) {
        const KNyxPropertyEntry* own = page->GetOwnEntry(id);
        bool sets = own && own->Get(kFlags)->GetFlagsInheritType(flags) == eOverride;
        // This page alone is enough for eOverride. Of the originals it takes two that set the
        // flags, the nearer one overriding the farther; a single one is just where they come from.
        if (sets && (page == this || ++settingCount == 2))
            return eOverride;
    }
    return eInherit;
}

bool KNyxPropertyPage::SetFlagsInheritType(KNyxInheritType state, eNyxPropertyFlags flags, int id)
{
    const KNyxPropertyPage* holder = nullptr;
    if (state == eDeleted || !GetPropertyEntry(id, &holder))
        return false;
    if (state == eOverride) {
        // Without an original that knows the property there is no inherited state to take over.
        if (!mInstanceOf || !mInstanceOf->GetPropertyEntry(id))
            return false;
        // The page fixes the flags as the original has them now. What it had set for them before
        // is replaced.
        auto inherited = eNyxPropertyFlags(mInstanceOf->GetFlags(id) & flags);
        return ChangePropertyFlagsState(id, eOverride)->SetFlags(flags, inherited);
    }
    if (holder == this) {
        KNyxPropertyFlags* own = ChangePropertyFlagsState(id, eOverride);
        own->UnsetMask(flags);
        // Once no flag is set here, the flags part goes too, and with it an entry that has nothing
        // else.
        if (!own->GetMask())
            ChangePropertyFlagsState(id, eInherit);
    }
    return true;
}

// Links

KNyxPropertyConnect* KNyxPropertyPage::GetOwnConnect(int id) const
{
    // Doesn't climb to the originals, so the questions about links below see just those made on
    // this very page.
    const KNyxPropertyEntry* own = GetOwnEntry(id);
    return own ? own->Get(kConnect) : nullptr;
}

KNyxPropertyConnect* KNyxPropertyPage::MakeConnect(int id)
{
    // The page must know the id, since the entry is used without a test. ConnectSrc makes sure of
    // that beforehand.
    KNyxPropertyEntry* own = OverrideEntry(id);
    if (!own->Get(kConnect))
        own->Set(KNyxPropertyConnect::Create(this, id));
    return own->Get(kConnect);
}

void KNyxPropertyPage::TellLinksChanged(int id)
{
    // Instances aren't told as they are for values, because GetOwnConnect doesn't give them this
    // page's links.
    RaiseEditStamp();
    if (mListener)
        mListener->LinksChanged(id);
}

bool KNyxPropertyPage::ConnectSrc(int id, KNyxPropertyPage* srcPage, int srcId, kNyxConnectionType type)
{
    // Both ends are checked before either gets a record, so a refused link leaves both pages
    // unchanged.
    if (!srcPage || !GetPropertyEntry(id) || !srcPage->GetPropertyEntry(srcId))
        return false;
    return MakeConnect(id)->ConnectSrc(srcPage->MakeConnect(srcId), type);
}

bool KNyxPropertyPage::DisconnectSrc(int id, KNyxPropertyPage* srcPage, int srcId)
{
    // An end without a record has no links, so none is made just to find nothing to remove.
    KNyxPropertyConnect* dst = GetOwnConnect(id);
    KNyxPropertyConnect* src = srcPage ? srcPage->GetOwnConnect(srcId) : nullptr;
    return dst && src && dst->DisconnectSrc(src);
}

bool KNyxPropertyPage::IsConnectedSrc(int id, const KNyxPropertyPage* srcPage, int srcId) const
{
    const KNyxPropertyConnect* dst = GetOwnConnect(id);
    const KNyxPropertyConnect* src = srcPage ? srcPage->GetOwnConnect(srcId) : nullptr;
    return dst && src && dst->IsConnectedSrc(src);
}

int KNyxPropertyPage::GetConnectCount(ENyxConnectionEnd end, int id, KNyxConnectionPointFilter* filter) const
{
    KNyxPropertyConnect* own = GetOwnConnect(id);
    return own ? own->GetCount(end, filter) : 0;
}

bool KNyxPropertyPage::GetConnect(ENyxConnectionEnd end, int id, int index, KNyxConnectionPointFilter* filter,
                                  KNyxPropertyPage** page, int* otherId) const
{
    KNyxPropertyConnect* own = GetOwnConnect(id);
    const KNyxPropertyConnect* other = own ? own->GetConnect(end, filter, index) : nullptr;
    // The outputs are written only for a link that was found, and each may be null when it isn't
    // wanted. The handle's GetConnect relies on its invalid values staying as they were.
    if (other && page)
        *page = other->GetPage();
    if (other && otherId)
        *otherId = other->GetPropertyId();
    return other;
}

template <class Part>
int KNyxPropertyPage::FindNextOwn(int id, const Part* part) const
{
    // FindSlot gives the first slot whose id is at least id + 1, even if that id isn't there.
    // Starting with -1 includes the root.
    for (size_t slot = FindSlot(id + 1); slot < mSlots.size(); ++slot) {
        if (mSlots[slot].entry.Get(part))
            return mSlots[slot].id;
    }
    return -1;
}

int KNyxPropertyPage::GetNextWithOwnEntry(int id) const
{
    // Entries of the originals don't count. With own ids 0, 4, 9, the one after 4 is 9, and after
    // 9 it is -1.
    const size_t slot = FindSlot(id + 1);
    return slot < mSlots.size() ? mSlots[slot].id : -1;
}

// Like GetNextConnected, meant to be called with -1 first and then with the last answer, until
// that is -1.
int KNyxPropertyPage::GetNextWithOwnValue(int id) const { return FindNextOwn(id, kValue); }
int KNyxPropertyPage::GetNextConnected(int id) const { return FindNextOwn(id, kConnect); }

void KNyxPropertyPage::ClearConnectCache(int id)
{
    if (KNyxPropertyConnect* connect = FindPropertyConnect(id))
        connect->ClearConnectCache();
}

} // namespace nyxsdk_cm_infra
