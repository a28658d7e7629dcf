/*
 * Keeps lists of a database's objects, materials and nodes in step with its tree of chunks, and
 * answers look-ups by name, number and family from them. Look-ups go through WithList, which
 * rebuilds a dirty list together with its index and then works on the index; it does nothing while
 * an error is pending. Puts and deletions change tree and list together while the list is up to
 * date. While it is dirty they change the tree alone, and the next look-up rebuilds the list. The
 * index borrows the names and the array of its list, so the index has to be deleted first.
 */
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/lists.h"

#include <optional>
#include <vector>

// The lists of materials, objects and nodes that a database gives out. Each is made from the tree of chunks
// when it is asked for, and marked as dirty when the tree changes.

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// Indexed by EList, as is kLists below, so both must keep the order of that enumeration: objects,
// materials, nodes.
constexpr bool databasevts::*kDirtyFlags[] = {&databasevts::objlistdirty, &databasevts::matlistdirty,
                                              &databasevts::nodelistdirty};
constexpr chunklistvts* databasevts::*kLists[] = {&databasevts::objlist, &databasevts::matlist,
                                                  &databasevts::nodelist};

// Empty for a tag that belongs to no list. Callers that dereference the result at once must know
// that the tag is one of an entry.
std::optional<EList> ListOf(uint32_t tag)
{
    if (tag == AMBIENT_NODE_TAG || IsNodeTagvts(tag))
        return eNodes;
    return tag == NAMED_OBJECT ? eObjects : tag == MAT_ENTRY ? eMaterials : std::optional<EList>();
}

} // namespace

/// Makes puts into a list and look-ups in it take the same time however long it is. It ends with its list.
class vtsftk::KListIndex
{
public:
    // The list was allocated for exactly its count, so that is the capacity, and the first Insert
    // has to grow it.
    KListIndex(EList list, chunklistvts& entries) : mList(list), mEntries(entries), mCapacity(entries.count)
    {
        mByName.reserve(entries.count);
        for (const chunklistentryvts& entry : std::span(entries.list, entries.count))
            AddName(entry);
    }

    const chunklistentryvts& operator[](uint32_t place) const { return mEntries.list[place]; }

    // Gives the first entry of the name in the order of the list; the tag counts for nodes alone.
    chunkvts* Find(uint32_t tag, std::string_view name) const
    {
        const auto found = mByName.find(KeyOf(tag, name));
        return found == mByName.end() ? nullptr : found->second;
    }

    /// The places of a family's entries.
    const std::vector<uint32_t>& GetMembers(uint32_t tag)
    {
        // Entries are tested once, when a family is first asked for, and mTested remembers how far
        // that went. If five were tested and a sixth has been appended, just the sixth is looked
        // at. The places come out in ascending order, which Remove depends on.
        KMembers& members = mFamilies[tag];
        for (; members.mTested < mEntries.count; ++members.mTested)
            if (IsMember({mList, tag}, mEntries.list[members.mTested].chunk))
                members.mPlaces.push_back(members.mTested);
        return members.mPlaces;
    }

    const KParentFinder& GetParents()
    {
        // Made on the first request and kept until Insert or Remove drops it. Entries without a
        // name are left out.
        if (!mParents) {
            KParentFinder parents;
            for (const chunklistentryvts& entry : std::span(mEntries.list, mEntries.count))
                if (entry.name)
                    parents.Add(entry.chunk, entry.name);
            mParents = std::move(parents);
        }
        return *mParents;
    }

    chunkvts* FindTarget(const chunkvts* node, std::string_view name)
    {
        // As long as no two nodes of this tag share a name, the name alone leads to the target.
        // Otherwise the pairs are worked out once for the whole list and kept.
        if (!HasNamesakes(node->tag))
            return Find(TargetTagOf(node->tag), name);
        if (!mTargets)
            mTargets = PairNamesakes();
        return (*mTargets)[node];
    }

    void Replace(chunkvts* old, KChunkPtr entry)
    {
        // Drops the families that the exchange moves the entry into or out of. When an omni light
        // becomes a spot light, both of those families are tested anew, while that of
        // N_DIRECT_LIGHT is kept. This has to come before the exchange, while both versions can
        // still be compared. The list and mByName go on pointing to the old chunk, so it has to
        // remain the entry.
        std::erase_if(mFamilies, [&](const auto& family) {
            return IsMember({mList, family.first}, old) != IsMember({mList, family.first}, entry.get());
        });
        vtsftk::Replace(old, std::move(entry));
    }

    /// Into the tree by its rank, and to the same place in the list. Its name is no other entry's.
    void Insert(chunkvts* section, KChunkPtr chunk, KMemoryPtr<char> name)
    {
        // Growing can throw, so it comes before anything is changed.
        MakeRoom();
        const int rank = GetChunkOrdervts(chunk->tag);
        KEnd& end = mEnds[rank];
        // The key refers to the text and not to the array, so it stays good when the name passes
        // to the list below and when the array moves.
        AddName({name.get(), chunk.get()});

        chunkvts* passed = end.mLast;
        end.mLast = vtsftk::Insert(section, std::move(chunk), passed);
        // Counts the list's entries between the last one of this rank and the new one, to find its
        // place. The first put of a rank walks from the first child; later ones go on from the
        // last put, which is what makes a long run of puts cheap.
        for (passed = passed ? passed->sibling : section->children; passed != end.mLast;
             passed = passed->sibling)
            end.mPlace += ListOf(passed->tag) == mList;
        // The limit keeps the shift below within the entries that exist.
        const uint32_t place = end.mPlace = std::min(end.mPlace, mEntries.count);
        // Moves the tail up by one, starting from the end because source and destination overlap.
        // The free slot comes from MakeRoom.
        std::copy_backward(mEntries.list + place, mEntries.list + mEntries.count,
                           mEntries.list + mEntries.count + 1);
        mEntries.list[place] = {name.release(), end.mLast};
        ++mEntries.count;

        // Each end keeps the place behind its last entry. After a put at place 4, this rank's end
        // becomes 5 and another rank's 6 becomes 7, but another rank's 4 stays, since its last
        // entry lies in front of the new one.
        for (auto& [otherRank, other] : mEnds)
            other.mPlace += otherRank == rank || other.mPlace > place;
        // A family tested beyond this place holds numbers that are now off by one. One that was
        // tested just up to here is still right, so appending does not cost the families their
        // work.
        std::erase_if(mFamilies, [&](const auto& family) { return family.second.mTested > place; });
        mParents.reset();
        mTargets.reset();
    }

    /// Before the chunk is blanked in the tree.
    void Remove(const chunkvts* chunk)
    {
        const std::span entries(mEntries.list, mEntries.count);
        const auto removed = std::ranges::find(entries, chunk, &chunklistentryvts::chunk);
        if (removed == entries.end())
            return;
        const uint32_t place = uint32_t(removed - entries.begin());
        // Takes the text over from the list but keeps it alive to the end of the function, because
        // the key in mByName still refers to it.
        KMemoryPtr<char> name(removed->name);
        std::copy(removed + 1, entries.end(), removed);
        --mEntries.count;

        // The entry is already out of the array, so its place now belongs to the one behind it,
        // and the search for a namesake can start there.
        if (name)
            RemoveName(KeyOf(chunk->tag, name.get()), chunk, place);
        for (auto& [tag, family] : mFamilies) {
            // Takes the place out and moves the later ones down. With places 1, 3 and 6, removing
            // 3 leaves 1 and 5, and a family tested up to 8 is now tested up to 7.
            auto behind = std::ranges::lower_bound(family.mPlaces, place);
            if (behind != family.mPlaces.end() && *behind == place)
                behind = family.mPlaces.erase(behind);
            for (; behind != family.mPlaces.end(); ++behind)
                --*behind;
            family.mTested -= family.mTested > place;
        }
        // The end of a rank must not point to a chunk that is about to be blanked. Without an end,
        // the next put of that rank walks from the first child again.
        std::erase_if(mEnds, [&](const auto& end) { return end.second.mLast == chunk; });
        for (auto& [rank, end] : mEnds)
            end.mPlace -= end.mPlace > place;
        mParents.reset();
        mTargets.reset();
    }

private:
    using KKey = std::pair<uint32_t, std::string_view>; // the text is the list's
    struct KKeyHash
    {
        size_t operator()(const KKey& key) const
        {
            return std::hash<std::string_view>()(key.second) + key.first;
        }
    };
    // The places are ascending and lie below mTested, the number of entries examined so far.
    struct KMembers
    {
        std::vector<uint32_t> mPlaces;
        uint32_t mTested = 0;
    };
    /// The entry of a rank that was put last, and the place behind it in the list.
    struct KEnd
    {
        chunkvts* mLast = nullptr;
        uint32_t mPlace = 0;
    };

    using KTargets = std::unordered_map<const chunkvts*, chunkvts*>; // by their cameras and lights

    // Nodes of different tags may have the same name, as a camera and its target do, so their tag
    // is part of the key. In the other lists a name stands for itself and the tag is 0.
    KKey KeyOf(uint32_t tag, std::string_view name) const { return {mList == eNodes ? tag : 0, name}; }
    bool HasNamesakes(uint32_t tag) const { return std::ranges::count(mRepeatedTags, tag) != 0; }

    /// The first node of a name has the first target, and so on; where some have none, a target belongs to
    /// the node behind it.
    KTargets PairNamesakes() const
    {
        struct KNamesakes
        {
            std::vector<chunkvts*> mNodes, mTargets;
            // The last target seen that no node has taken yet.
            chunkvts* mWaiting = nullptr;
        };
        std::unordered_map<KKey, KNamesakes, KKeyHash> groups; // by the tag of the targets
        KTargets targets;
        for (const auto& [name, chunk] : std::span(mEntries.list, mEntries.count)) {
            if (name && TargetTagOf(chunk->tag)) {
                KNamesakes& group = groups[{TargetTagOf(chunk->tag), name}];
                group.mNodes.push_back(chunk);
                // The first choice is the target in front of the node, and the exchange keeps a
                // second node from getting it too.
                targets[chunk] = std::exchange(group.mWaiting, nullptr);
            } else if (name && IsTarget(chunk->tag)) {
                KNamesakes& group = groups[{chunk->tag, name}];
                group.mTargets.push_back(chunk);
                group.mWaiting = chunk;
            }
        }
        // Where there are enough targets, the pairing by number replaces that choice. In the order
        // node, target, node, target the first node gets the first target. With a third node at
        // the end there are too few, so the first node keeps none and the other two keep the
        // targets in front of them.
        for (const auto& [key, group] : groups)
            for (size_t i = 0; i < group.mNodes.size() && group.mNodes.size() <= group.mTargets.size(); ++i)
                targets[group.mNodes[i]] = group.mTargets[i];
        return targets;
    }

    void AddName(const chunklistentryvts& entry)
    {
        const uint32_t tag = entry.chunk->tag;
        // A name that is already there keeps its first entry, and the tag is noted once as one
        // with namesakes. It stays noted when the namesake goes, which costs time but changes no
        // result.
        if (entry.name && !mByName.emplace(KeyOf(tag, entry.name), entry.chunk).second && !HasNamesakes(tag))
            mRepeatedTags.push_back(tag);
    }

    /// The next entry of the name, from this place on, becomes its first.
    void RemoveName(const KKey& key, const chunkvts* chunk, uint32_t place)
    {
        const auto found = mByName.find(key);
        // If a later namesake was removed, the first one still stands and nothing has to change.
        if (found == mByName.end() || found->second != chunk)
            return;
        // The key refers to text that is about to be freed, so the map's node is taken out and
        // given the next entry's text and chunk. If there is no next entry, the name goes away
        // with it.
        auto first = mByName.extract(found);
        for (; HasNamesakes(chunk->tag) && place < mEntries.count; ++place) {
            const chunklistentryvts& entry = mEntries.list[place];
            if (entry.name && KeyOf(entry.chunk->tag, entry.name) == key) {
                first.key() = KeyOf(entry.chunk->tag, entry.name);
                first.mapped() = entry.chunk;
                mByName.insert(std::move(first));
                break;
            }
        }
    }

    void MakeRoom()
    {
        if (mEntries.count < mCapacity)
            return;
        // The capacity goes from 0 to 1, 3 and 7, or from 4 to 9; the one added lets an empty list
        // grow. The list's pointer is replaced after the check, so it is not overwritten with
        // null.
        void* grown = NyxSdkRealloc(mEntries.list, (2 * mCapacity + 1) * sizeof(chunklistentryvts));
        if (!grown)
            throw std::bad_alloc();
        mEntries.list = static_cast<chunklistentryvts*>(grown);
        mCapacity = 2 * mCapacity + 1;
    }

    EList mList;
    // Refers to the database's own list, so that list may not be released or replaced while this
    // index exists.
    chunklistvts& mEntries;
    size_t mCapacity;
    std::unordered_map<KKey, chunkvts*, KKeyHash> mByName; // the first of each name
    std::vector<uint32_t> mRepeatedTags;
    std::unordered_map<uint32_t, KMembers> mFamilies;
    std::unordered_map<int, KEnd> mEnds;
    std::optional<KParentFinder> mParents;
    std::optional<KTargets> mTargets;
};

namespace
{

void ReleaseList(databasevts* db, EList list)
{
    // The index goes before the list whose names its keys refer to. As the pointer is set to null,
    // releasing twice does no harm.
    delete std::exchange(db->indices[list], nullptr);
    ReleaseChunkListvts(&(db->*kLists[list]));
    db->*kDirtyFlags[list] = true;
}

/// The entries of a list are this chunk and some of its siblings.
chunkvts* FindFirstCandidate(databasevts* db, EList list)
{
    // Nodes are children of KFDATA, objects and materials are children of MDATA. Without an MDATA
    // section, materials are looked for in a material library instead.
    chunkvts* section = FindSection(db, list == eNodes ? KFDATA : MDATA);
    if (list == eNodes)
        return section ? section->children : nullptr;
    if (list == eObjects)
        return Find(section, NAMED_OBJECT);
    return Find(section ? section : Find(db->topchunk, MLIBMAGIC), MAT_ENTRY);
}

void Rebuild(databasevts* db, EList list)
{
    ReleaseList(db, list);
    std::vector<chunkvts*> chunks;
    for (chunkvts* chunk = FindFirstCandidate(db, list); chunk; chunk = chunk->sibling)
        if (ListOf(chunk->tag) == list)
            chunks.push_back(chunk);
    chunklistvts*& entries = db->*kLists[list];
    InitChunkList(&entries, chunks.size());
    for (size_t i = 0; i < chunks.size() && !errorpendingvts; ++i)
        entries->list[i] = {GetListedName(chunks[i]).release(), chunks[i]};
    // On failure the flag is still set from ReleaseList, so a later request starts over. It is
    // cleared as the very last step, when list and index are both complete.
    if (errorpendingvts)
        return ReleaseChunkListvts(&entries);
    db->indices[list] = new KListIndex(list, *entries);
    db->*kDirtyFlags[list] = false;
}

/// Brings a list up to date and works on it.
template <class Work>
void WithList(databasevts* db, EList list, Work work)
{
    // With an error pending the work is not done, so callers set their result to null or 0
    // beforehand.
    if (!AreGiven(db) || errorpendingvts)
        return;
    WhileMemoryLasts([&] {
        if (db->*kDirtyFlags[list] || !db->indices[list])
            Rebuild(db, list);
        if (!errorpendingvts)
            work(*db->indices[list]);
    });
}

void Update(databasevts* db, EList list)
{
    WithList(db, list, [](KListIndex&) {});
}

void MarkDirty(databasevts* db, EList list)
{
    if (AreGiven(db))
        db->*kDirtyFlags[list] = true;
}

void AddEntry(databasevts* db, KChunkPtr entry, KMemoryPtr<char> name)
{
    const EList list = *ListOf(entry->tag);
    // In a material library the entries lie directly below the top chunk; elsewhere they have a
    // section, which is made if there is none.
    const bool isInLibrary = GetDatabaseTypevts(db) == MLIB_DB;
    chunkvts* section = isInLibrary ? db->topchunk : FindOrAddSection(db, list == eNodes ? KFDATA : MDATA);
    if (!section)
        return;
    // A dirty list will be rebuilt anyway, so the tree alone gets the entry and the name is
    // dropped.
    if (db->*kDirtyFlags[list])
        Insert(section, std::move(entry));
    else
        WithList(db, list,
                 [&](KListIndex& index) { index.Insert(section, std::move(entry), std::move(name)); });
}

void DeleteNode(databasevts* db, chunkvts* node, chunkvts* target)
{
    // Either one may be null, which DeleteEntry passes over. The target has to be found before
    // this call, because the search needs the node.
    DeleteEntry(db, node);
    DeleteEntry(db, target);
}

void CopyNode(databasevts* destination, databasevts* source, chunkvts* node)
{
    const KMemoryPtr<char> name = GetListedName(node);
    if (!name)
        return;
    // The target comes along with its node. If the source has none, a target of that name in the
    // destination is deleted, or the copied node would be paired with a stranger's.
    if (chunkvts* target = GetTargetNodevts(source, node))
        CopyEntry(destination, target);
    else if (TargetTagOf(node->tag))
        DeleteEntry(destination, FindByName(destination, {eNodes, TargetTagOf(node->tag)}, name.get()));
    CopyEntry(destination, node);
}

} // namespace

bool vtsftk::InitChunkList(chunklistvts** list, size_t count)
{
    ReleaseChunkListvts(list);
    if (!InitRecord(list))
        return false;
    (*list)->list = static_cast<chunklistentryvts*>(AllocateZeroed(count, sizeof(chunklistentryvts)));
    (*list)->count = (*list)->list ? uint32_t(count) : 0;
    return (*list)->count == count;
}

void ReleaseChunkListvts(chunklistvts** list)
{
    // The names belong to the list and go with it; the chunks belong to the tree and are left
    // alone.
    if (!list || !*list)
        return;
    for (chunklistentryvts& entry : std::span((*list)->list, (*list)->count))
        Free(entry.name);
    Free((*list)->list);
    Free(*list);
}

void vtsftk::ReleaseLists(databasevts* db)
{
    for (EList list : {eObjects, eMaterials, eNodes})
        ReleaseList(db, list);
}

KMemoryPtr<char> vtsftk::GetListedName(chunkvts* chunk)
{
    if (!chunk)
        return nullptr;
    const bool isNode = ListOf(chunk->tag) == eNodes;
    // The data of each of these begins with its name.
    const KData<namedatavts> data(isNode                    ? Child(chunk, NODE_HDR)
                                  : chunk->tag == MAT_ENTRY ? Find(chunk, MAT_NAME)
                                                            : chunk);
    if (!data)
        return nullptr;
    // An object node is listed under its name and its instance's: Box with the instance Left
    // becomes Box.Left. That tells the instances of one object apart.
    const KData<namedatavts> instance(chunk->tag == OBJECT_NODE_TAG ? Child(chunk, INSTANCE_NAME) : nullptr);
    KMemoryPtr<char> listed;
    WhileMemoryLasts([&] {
        std::string name(TextOf(data->name));
        if (instance)
            name.append(".").append(TextOf(instance->name));
        listed.reset(DuplicateText(name));
    });
    return listed;
}

bool vtsftk::IsMember(KFamily family, chunkvts* chunk)
{
    // Materials form a single family, and nodes are told apart by their own tag. An object's kind
    // depends on the chunks inside it, and a light's on whether it holds a DL_SPOTLIGHT.
    if (family.mList != eObjects)
        return family.mList == eMaterials || chunk->tag == family.mTag;
    if (family.mTag != kOmnilight && family.mTag != DL_SPOTLIGHT)
        return Find(chunk, family.mTag) != nullptr;
    chunkvts* light = Find(chunk, N_DIRECT_LIGHT);
    return light && (Find(light, DL_SPOTLIGHT) != nullptr) == (family.mTag == DL_SPOTLIGHT);
}

uint32_t vtsftk::CountMembers(databasevts* db, KFamily family)
{
    uint32_t count = 0;
    WithList(db, family.mList,
             [&](KListIndex& index) { count = uint32_t(index.GetMembers(family.mTag).size()); });
    return count;
}

void vtsftk::ListNames(databasevts* db, KFamily family, namelistvts** list)
{
    if (!AreGiven(list))
        return;
    WithList(db, family.mList, [&](KListIndex& index) {
        const std::vector<uint32_t>& places = index.GetMembers(family.mTag);
        InitNameListvts(list, uint32_t(places.size()));
        for (size_t i = 0; i < places.size() && !errorpendingvts; ++i)
            (*list)->names[i] = DuplicateText(TextOf(index[places[i]].name));
    });
}

chunkvts* vtsftk::FindByIndex(databasevts* db, KFamily family, uint32_t number)
{
    chunkvts* found = nullptr;
    WithList(db, family.mList, [&](KListIndex& index) {
        // A number past the end gives null and raises no error.
        if (const std::vector<uint32_t>& places = index.GetMembers(family.mTag); number < places.size())
            found = index[places[number]].chunk;
    });
    return found;
}

chunkvts* vtsftk::FindByName(databasevts* db, KFamily family, std::string_view name)
{
    chunkvts* found = nullptr;
    WithList(db, family.mList, [&](KListIndex& index) { found = index.Find(family.mTag, name); });
    return found;
}

void vtsftk::PutEntry(databasevts* db, KChunkPtr entry, chunkvts* holder, EPlace place)
{
    KMemoryPtr<char> name = GetListedName(entry.get());
    if (errorpendingvts)
        return;
    const EList list = *ListOf(entry->tag);
    // The look-up also brings the list up to date, so the index used below is there if an entry
    // was found.
    chunkvts* old = FindByName(db, {list, entry->tag}, name.get());
    // The old entry's XDATA_SECTION lives on in the new one. It has to be copied before the old
    // entry is replaced or deleted.
    Insert(holder, CopyOf(Find(old, XDATA_SECTION)));
    if (errorpendingvts)
        return;
    if (old && place == EPlace::eOfNamesake)
        return db->indices[list]->Replace(old, std::move(entry));
    DeleteEntry(db, old);
    AddEntry(db, std::move(entry), std::move(name));
}

void vtsftk::DeleteEntry(databasevts* db, chunkvts* entry)
{
    if (!entry || errorpendingvts || !ListOf(entry->tag))
        return;
    const EList list = *ListOf(entry->tag);
    // An index that is up to date is corrected in place; otherwise the list stays dirty or becomes
    // so. Either way this comes before the chunk is cleared, since Remove needs its tag.
    if (KListIndex* index = db->*kDirtyFlags[list] ? nullptr : db->indices[list])
        index->Remove(entry);
    else
        db->*kDirtyFlags[list] = true;
    ClearChunkvts(entry);
}

void vtsftk::CopyEntry(databasevts* destination, chunkvts* entry)
{
    if (!entry || !ListOf(entry->tag))
        return;
    KMemoryPtr<char> name = GetListedName(entry);
    if (!name && !errorpendingvts)
        Fail(ERR_INVALID_CHUNK);
    // The copy is made before the namesake goes, so if it fails the destination keeps what it had.
    KChunkPtr copy = CopyOf(entry);
    if (!copy)
        return;
    DeleteEntry(destination, FindByName(destination, {*ListOf(entry->tag), entry->tag}, name.get()));
    AddEntry(destination, std::move(copy), std::move(name));
}

void UpdateNamedObjectListvts(databasevts* db) { Update(db, eObjects); }
void UpdateMaterialListvts(databasevts* db) { Update(db, eMaterials); }
void UpdateNodeListvts(databasevts* db) { Update(db, eNodes); }
void MarkNamedObjectListDirtyvts(databasevts* db) { MarkDirty(db, eObjects); }
void MarkMaterialListDirtyvts(databasevts* db) { MarkDirty(db, eMaterials); }
void MarkNodeListDirtyvts(databasevts* db) { MarkDirty(db, eNodes); }

// Named objects

void FindNamedObjectvts(databasevts* db, const char* name, chunkvts** object)
{
    if (!AreGiven(db, name, object))
        return;
    // The caller's pointer is written when no error is pending, and is null if there is no such
    // object.
    if (chunkvts* found = FindByName(db, {eObjects}, name); !errorpendingvts)
        *object = found;
}

chunkvts* FindNamedObjectByIndexvts(databasevts* db, uint32_t tag, uint32_t index)
{
    return FindByIndex(db, {eObjects, tag}, index);
}

void DeleteNamedObjectvts(databasevts* db, const char* name)
{
    if (AreGiven(db, name))
        DeleteEntry(db, FindByName(db, {eObjects}, name));
}

void DeleteNamedObjectByIndexvts(databasevts* db, uint32_t tag, uint32_t index)
{
    DeleteEntry(db, FindByIndex(db, {eObjects, tag}, index));
}

void CopyNamedObjectvts(databasevts* destination, databasevts* source, const char* name)
{
    if (AreGiven(name) && CanCopy(destination, source))
        CopyEntry(destination, FindByName(source, {eObjects}, name));
}

void CopyNamedObjectByIndexvts(databasevts* destination, databasevts* source, uint32_t tag, uint32_t index)
{
    if (CanCopy(destination, source))
        CopyEntry(destination, FindByIndex(source, {eObjects, tag}, index));
}

// Nodes

uint32_t GetNodeCountByTagvts(databasevts* db, uint32_t tag) { return CountMembers(db, {eNodes, tag}); }

void GetNodeNameListByTagvts(databasevts* db, uint32_t tag, namelistvts** list)
{
    ListNames(db, {eNodes, tag}, list);
}

chunkvts* FindNodeByIndexvts(databasevts* db, uint32_t index, uint32_t tag)
{
    return FindByIndex(db, {eNodes, tag}, index);
}

chunkvts* FindNodeByNamevts(databasevts* db, const char* name, uint32_t tag)
{
    return AreGiven(name) ? FindByName(db, {eNodes, tag}, name) : nullptr;
}

void FindNodeChunkByNamevts(databasevts* db, const char* name, uint32_t tag, chunkvts** node)
{
    if (!AreGiven(db, name, node))
        return;
    *node = nullptr;
    // Walks the tree instead of the list and compares the name in the header alone. For a node
    // listed as Box.Left this finds it under Box, while FindNodeByNamevts needs the full Box.Left.
    // The first match ends the walk.
    for (chunkvts* candidate : KSameTag{Find(FindSection(db, KFDATA), tag)}) {
        if (errorpendingvts || *node)
            return;
        if (const KData<nodehdrdatavts> header(Child(candidate, NODE_HDR));
            header && TextOf(header->name) == name)
            *node = candidate;
    }
}

chunkvts* GetTargetNodevts(databasevts* db, chunkvts* node)
{
    // Nodes of a kind that has no target give null before any list is built.
    if (!AreGiven(db, node) || !TargetTagOf(node->tag))
        return nullptr;
    chunkvts* target = nullptr;
    if (const KMemoryPtr<char> name = GetListedName(node))
        WithList(db, eNodes, [&](KListIndex& index) { target = index.FindTarget(node, name.get()); });
    return target;
}

chunkvts* GetParentNodevts(databasevts* db, chunkvts* node)
{
    const chunkvts* parent = nullptr;
    if (AreGiven(node))
        WithList(db, eNodes, [&](KListIndex& index) { parent = index.GetParents().FindParentOf(node); });
    return const_cast<chunkvts*>(parent);
}

void DeleteNodeByIndexvts(databasevts* db, uint32_t index, uint32_t tag)
{
    if (chunkvts* node = IsUsable(db) ? FindByIndex(db, {eNodes, tag}, index) : nullptr)
        DeleteNode(db, node, GetTargetNodevts(db, node));
}

void DeleteNodeByNamevts(databasevts* db, const char* name, uint32_t tag)
{
    if (!AreGiven(name) || !IsUsable(db))
        return;
    chunkvts* node = FindByName(db, {eNodes, tag}, name);
    // When the node itself is gone, a target left behind under its name is still deleted.
    DeleteNode(db, node,
               node ? GetTargetNodevts(db, node) : FindByName(db, {eNodes, TargetTagOf(tag)}, name));
}

void CopyNodeByIndexvts(databasevts* destination, databasevts* source, uint32_t index, uint32_t tag)
{
    if (CanCopy(destination, source))
        CopyNode(destination, source, FindByIndex(source, {eNodes, tag}, index));
}

void CopyNodeByNamevts(databasevts* destination, databasevts* source, const char* name, uint32_t tag)
{
    if (AreGiven(name) && CanCopy(destination, source))
        CopyNode(destination, source, FindByName(source, {eNodes, tag}, name));
}

} // namespace nyxsdk_cm_infra
