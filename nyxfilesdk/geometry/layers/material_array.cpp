/*
 * Keeps polygons on their materials while the materials of a node come, go and change their order.
 * Unless a host has given entries of its own, Lock fills the array from the node, either from its
 * connected materials directly or through the KPlaces kept for that node in mPlaces, which hold a
 * material id for each index. KeepPlaceOf and GivePlaceTo record a material that leaves or
 * arrives, and Update brings the places in line with the node. A copy carries the places of its
 * source until TakePlacesOfSource applies them.
 */
#include "nyxfilesdk/geometry/layers/material_array.h"

#include "nyxfilesdk/io/import_run.h"

namespace nyxsdk_cm_infra
{

void KWatchedIndices::Written(int first, int end)
{
    // ForgetUnused reads and resets this flag. Here it is only set, so a long series of index
    // writes costs one pass over the indices later.
    isWritten = true;
    // Only the write of a single index is passed on at once, as it may name a material by its
    // present position in the node. A write of a range leaves just the flag.
    if (auto* materials = end == first + 1 ? LayerElementArrayProxyImp::Of(mElement) : nullptr)
        materials->TakeSeen(GetIndices(mElement)[size_t(first)]);
}

LayerElementArrayProxyImp* LayerElementArrayProxyImp::Of(const KNyxLayerElement& element)
{
    return dynamic_cast<LayerElementArrayProxyImp*>(element.GetDirectArray().GetImplementation());
}

// Brings the entries in step with the node before anybody reads them. It stops early for given
// entries and for those already in step, so repeated accesses stay cheap.
void LayerElementArrayProxyImp::Lock()
{
    tAskedNode = nullptr; // who looks here relies on no order
    CountAnew();
    if (mNewNode && mNewNode->GetMaterialCount() > 0 && !tIsExchanging)
        mNewNode = nullptr; // it has got them
    // The base's Lock comes before the entries are compared, since it sets those of ended
    // materials to null, and IsGiven takes a null entry as unchanged.
    KWatchedPointers::Lock();
    const KNyxNode* node = GetNode();
    if (GetArrayCount() == 0 && !mShown.empty()) // somebody has emptied it
        ShowPresent();
    if (node && mGivenPlaces && !mGivenPlaces->moves.empty()) {
        ShowGivenPlaces(*node);
        mGivenPlaces->EndLook();
    }
    if (!node || IsGiven() || (GetArrayCount() > 0 && IsInStep(*node)))
        return;
    const KMaterials materials = GetMaterialsAt(*node);
    // What was taken from another node stays until this one has materials.
    if (materials.empty() && GetArrayCount() > 0 && mShownNodeId != node->GetUniqueID())
        return;
    // While somebody holds a pointer, the buffer must not move or change its size. The entries are
    // then refreshed in place, and the count stays.
    const bool isFixed = GetArrayCount() > 0 && mArray.IsInUse();
    if (!isFixed && !Prepare(int(materials.size())))
        return;
    mShown = materials;
    // Cuts or pads the list to the real count. With 2 entries in use and 3 materials, the first
    // two are shown; with 1 material, the second entry becomes null.
    mShown.resize(GetEntries().size());
    std::ranges::copy(mShown, GetEntries().begin());
    Watch(GetEntries());
    mShownNodeId = node->GetUniqueID();
    mIsCopy = false;
    // The counters below are not recorded for a list that was cut, so that a later Lock does not
    // take the array for up to date and can fill in the rest.
    if (mShown.size() < materials.size())
        return; // until nobody holds a pointer any more
    mMoveCount = gMoveCount;
    mNodeUpdateId = node->GetUpdateId();
}

// Decides what the entries mean after a write. Without a null among them they are complete, and
// count as the node's own again if they match the start of its materials; with a null, the places
// remember what each gap waits for.
void LayerElementArrayProxyImp::Unlock()
{
    KNyxNode* node = GetNode();
    if (node)
        Order(*node, {GetEntries().begin(), GetEntries().end()}, {this});
    if (!node || std::ranges::find(GetEntries(), nullptr) == GetEntries().end()) {
        mGivenPlaces.reset();
        const KMaterials ofNode = node ? GetConnected<KNyxSurfaceMaterial>(*node) : KMaterials();
        // The entries must be a prefix of the node's materials: [a, b] fits a node with [a, b, c],
        // but [b, a] does not. With a second node this is not done, because its materials may
        // differ.
        if (node && !GetNode(1) && std::ranges::mismatch(GetEntries(), ofNode).in1 == GetEntries().end()) {
            mPlaces.clear(); // the indices count among those of the node again
            mShown.assign(GetEntries().begin(), GetEntries().end());
            mShownNodeId = node->GetUniqueID();
        }
        return;
    }
    // Runs before the places are taken over below, so that members dropped because of written
    // indices don't get into mGivenPlaces.
    ForgetUnused();
    if (const auto places = mPlaces.find(node->GetUniqueID());
        !mGivenPlaces && places != mPlaces.end() && IsGiven())
        mGivenPlaces = places->second;
    if (!mGivenPlaces)
        return;
    // Entries that the host has left null still wait for a material.
    KIds ids = mGivenPlaces->ids;
    ids.resize(GetEntries().size());
    for (size_t i = 0; i < ids.size(); ++i)
        ids[i] = GetEntries()[i] ? GetEntries()[i]->GetUniqueID() : ids[i];
    mGivenPlaces = KPlaces(std::move(ids), *mGivenPlaces);
    mGivenPlaces->Update(*node);
}

// Entries are given when they differ from mShown, the list that was last filled in. A null entry
// matches anything, because it may be a material that has ended. A different count also makes them
// given.
bool LayerElementArrayProxyImp::IsGiven() const
{
    const auto isTaken = [](const auto* entry, const auto* shown) { return !entry || entry == shown; };
    return mGivenPlaces || (GetArrayCount() > 0 && !std::ranges::equal(GetEntries(), mShown, isTaken));
}

void LayerElementArrayProxyImp::KeepGiven()
{
    if (GetArrayCount() > 0)
        mShown.clear();
}

// Gives the materials in the order the indices mean, with null for a place that has none. Without
// kept places this is simply the order of the node.
KMaterials LayerElementArrayProxyImp::GetMaterialsAt(const KNyxNode& node)
{
    KPlaces* places = FindPlaces(node);
    if (!places)
        return GetConnected<KNyxSurfaceMaterial>(node);
    KMaterials materials = places->Update(node);
    places->EndLook();
    return materials;
}

// Tells whether the indices could be read against the plain materials of each node. For a node
// with [a, b], the places [a, b, null] pass, as the null lies behind the end; [a, null, b] fails,
// as index 2 would find nothing in the node.
bool LayerElementArrayProxyImp::CountsAmongAll(bool mayLackAll)
{
    ForgetUnused();
    const auto counts = [=, this](const KNyxNode& node) {
        if (!FindPlaces(node))
            return true;
        const KMaterials shown = GetMaterialsAt(node), ofNode = GetConnected<KNyxSurfaceMaterial>(node);
        const auto [rest, end] = std::ranges::mismatch(shown, ofNode); // nulls are for the next ones
        return end == ofNode.end() && (rest == shown.end() || mayLackAll || !ofNode.empty()) &&
               std::all_of(rest, shown.end(), std::logical_not());
    };
    for (int i = 0; const KNyxNode* node = mPlaces.empty() ? nullptr : GetNode(i); ++i) {
        if (!counts(*node))
            return false;
    }
    return !IsGiven() && GetThoseOfOther().second.empty();
}

// Makes this the array of a copy. It takes over what the source showed, together with places by
// node id, which wait in mSourcePlaces until the copy has a node.
void LayerElementArrayProxyImp::ShowAs(LayerElementArrayProxyImp& source, KNyxLayerElement& copy)
{
    mIsCopy = true;
    const KNyxNode* node = GetNode();
    if (node && source.mSourcePlaces && source.mSourcePlaces->contains(node->GetUniqueID()) &&
        std::ranges::equal(GetEntries(), source.mSourceEntries, IsCopied))
        return SetPlaces(copy, *source.mSourcePlaces); // the geometry is as it was when it was copied
    mCountsAmongNode = source.GetNode() ? source.CountsAmongAll(true) : source.mCountsAmongNode;
    // When the copy is made for one known node that has the source's container, only the places of
    // that node are of use.
    if (mCountsAmongNode && tCopyingFor && tCopyingFor->IsConnectedSrcObject(source.mContainer))
        mSourcePlaces = Share({{tCopyingFor->GetUniqueID(), source.GetPresentPlacesAt(*tCopyingFor)}});
    else
        mSourcePlaces = source.GetNode() ? source.GetPlacesForCopy() : source.mSourcePlaces;
    // Taking over mShown as well keeps the copied entries from looking like given ones.
    if (mCountsAmongNode) {
        mShown = source.mShown;
        mShownNodeId = source.mShownNodeId;
    } else if (!source.GetNode() && mSourcePlaces) {
        KeepThoseOf(source.mShownNodeId);
    } else if (mSourcePlaces && mSourcePlaces->size() == 1 && copy.UsesIndexArray()) {
        ShowThoseOf(source.GetNode()->GetUniqueID(), GetConnected<KNyxSurfaceMaterial>(*source.GetNode()));
    }
    // This snapshot lets TakePlacesOfSource see whether somebody has changed the entries since the
    // copy was made.
    mSourceEntries.assign(GetEntries().begin(), GetEntries().end());
    mSourceNode = source.GetNode() ? source.GetNode() : static_cast<KNyxNode*>(source.mSourceNode);
}

// Follows a host that read the node's present materials and writes an index into that list. With
// ids [10, 11] and a node that now has [20, 21], writing index 1 gives [10, 21], and 11 is dropped
// as a member since no place names it any more.
void LayerElementArrayProxyImp::TakeSeen(int index)
{
    for (int i = 0; const KNyxNode* node = mShowsOthers ? GetNode(i) : nullptr; ++i) {
        const auto found = mPlaces.find(node->GetUniqueID());
        const auto* seen = index >= 0 ? node->GetSrcObject<KNyxSurfaceMaterial>(index) : nullptr;
        if (found == mPlaces.end() || !seen || size_t(index) >= found->second.ids.size())
            continue;
        KPlaces& places = found->second;
        const uint64_t former = places.ids[size_t(index)];
        // A material that already has a place keeps it; a second place for the same id would make
        // the mapping ambiguous.
        if (std::ranges::find(places.ids, seen->GetUniqueID()) != places.ids.end())
            continue;
        places.ids[size_t(index)] = seen->GetUniqueID();
        if (std::ranges::find(places.ids, former) == places.ids.end())
            std::erase_if(places.members,
                          [=](const KPlaces::KMember& member) { return member.id == former; });
    }
}

// Works off index writes since the last call. Members that are still in the node stay as they are;
// those that have left are marked by whether an index still uses them.
void LayerElementArrayProxyImp::ForgetUnused()
{
    const KNyxLayerElement* element = mPlaces.empty() ? nullptr : FindElement();
    KWatchedIndices* indices = element ? GetWatched(*element) : nullptr;
    // The exchange resets the flag, so the indices are walked once after a write and not at each
    // call.
    if (!indices || !std::exchange(indices->isWritten, false))
        return;
    mWasWritten = true;
    std::erase_if(mPlaces, [](const auto& node) { return node.second.isOfSource; }); // has never had these
    for (auto& [node, places] : mPlaces) {
        const auto used = GetUsedIds(places.ids, FindUsed(*element, places.ids.size()));
        for (KPlaces::KMember& member : places.members) {
            if (member.state != KPlaces::eThere)
                member.state = used.contains(member.id) ? KPlaces::eGone : KPlaces::eGoneUnused;
        }
        places.ForgetUnused();
    }
}

// Called for its effect: GetMaterialsAt updates the places, and its result is not needed. After
// that the replacing materials are no longer newcomers.
void LayerElementArrayProxyImp::SettleReplaced(const KNyxNode& node)
{
    const KPlaces* places = FindPlaces(node);
    if (!places || places->isOfClone || !places->IsReplacedByName(node))
        return;
    GetMaterialsAt(node);
    mNewcomers.erase(node.GetUniqueID());
}

// Records that a material is about to leave, while it is still connected to the node. Its place
// stays behind, so that the indices of the others don't shift and a successor can take it.
void LayerElementArrayProxyImp::KeepPlaceOf(const KNyxSurfaceMaterial& material, const KNyxNode& node,
                                            const KNyxLayerElement& element)
{
    // Given entries follow the first node only.
    if (IsGiven() && GetNode() != &node)
        return;
    ShowAsAnother();
    if (mNewNode != &node)
        mNewNode = nullptr; // the program has gone on to others
    else
        mIsFilling = node.GetMaterialCount() == 1; // else others may replace it
    // Comes before GetPlacesAt, which may add the first entry to mPlaces; NoteChange looks at
    // whether the map is still empty.
    NoteChange(node);
    KPlaces& places = IsGiven() ? TakeOutGiven(material, node) : GetPlacesAt(node, element);
    const uint64_t id = material.GetUniqueID();
    mLeaving = {const_cast<KNyxNode*>(&node), id};
    // A fresh set is searched for newcomers once, at the first material that leaves it.
    if (std::exchange(places.isNew, false))
        FindNewcomers(places, node, element, material);
    constexpr size_t kMostMoves = 50'000; // of a program that never looks
    if (!places.Knows(id) || places.moves.size() > kMostMoves)
        places.Update(node); // it has come unseen, or it is time
    places.Leave(id, IsUsed(element, places.ids, id) ? KPlaces::eGone : KPlaces::eGoneUnused);
    // The name is kept as a hash, since the material may be gone when a namesake arrives.
    // Materials without a name are left out.
    if (*material.GetName())
        places.past.names[id] = HashName(material);
}

// Records an arrival, the counterpart of KeepPlaceOf. Given places take the material first;
// otherwise it joins the kept places of its node. Without either, the node's own order holds and
// nothing has to be mapped.
void LayerElementArrayProxyImp::GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    mLeaving.second = 0;
    // Materials that an import brings are not newcomers, as the file itself tells which ones its
    // polygons use.
    if (KImportRun::GetNumber() == 0) // no file is being read
        mNewcomers[node.GetUniqueID()].insert(material.GetUniqueID());
    if (mGivenPlaces && GetNode() == &node) {
        mGivenPlaces->Join(material.GetUniqueID());
        return;
    }
    // What a host gave to the element before there was a node is that of the node by now.
    if (KImportRun::GetNumber() == 0 && IsGiven() && GetNode() == &node && !GetNode(1)) {
        const KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(node);
        if (std::ranges::mismatch(GetEntries(), ofNode).in1 == GetEntries().end()) {
            mShown.assign(GetEntries().begin(), GetEntries().end());
            mShownNodeId = node.GetUniqueID();
        }
    }
    if (const auto places = mPlaces.find(node.GetUniqueID()); places != mPlaces.end()) {
        places->second.Join(material.GetUniqueID());
        NoteChange(node);
    }
    // While a new node is still being filled, each arrival may complete an order known from
    // another node, so the search is repeated and the node stays open.
    if (mNewNode == &node && mIsFilling && KImportRun::GetNumber() == 0)
        return FindAnother();
    ShowAsAnother();
    mNewNode = nullptr;
}

void LayerElementArrayProxyImp::EndClone(const KNyxNode& node)
{
    // Materials that came through cloning are not replacements, so they must not count as
    // newcomers when one leaves later.
    mNewcomers.erase(node.GetUniqueID());
    mNewNode = nullptr;
    if (const auto places = mPlaces.find(node.GetUniqueID()); places != mPlaces.end())
        places->second.isOfClone = false;
    mCountedAt = 0;
    mIsInOrder = false;
}

// Freezes the present order of the node before several materials move. Places that exist already
// are kept, because try_emplace does not overwrite them.
void LayerElementArrayProxyImp::KeepAllPlacesOf(const KNyxNode& node, const KNyxLayerElement& element)
{
    if (IsGiven())
        return;
    CountLater();
    NoteChange(node);
    mPlaces.try_emplace(node.GetUniqueID(), GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
    WatchIndices(element);
    // What the indices held up to now belongs to the order just stored. With more nodes the flag
    // stays, as the write may still matter to the places of the others.
    if (KWatchedIndices* indices = GetWatched(element); indices && !GetNode(1))
        indices->isWritten = false;
}

void LayerElementArrayProxyImp::NoteJoining(const KNyxNode& node)
{
    mPlacesOfAnother.clear();
    if (KImportRun::GetNumber() > 0)
        return; // a file tells what it shows
    mNewNode = const_cast<KNyxNode*>(&node);
    mIsFilling = true;
    FindAnother();
}

// Looks for another node that had exactly these materials in this order, and borrows its places,
// so that a node built as a replacement shows the polygons alike. The result waits in
// mPlacesOfAnother until ShowAsAnother applies it.
void LayerElementArrayProxyImp::FindAnother()
{
    const KNyxNode& node = *mNewNode;
    const KListed& lastListed = GetListed(node);
    const KNyxNode* listed = lastListed.node;
    mPlacesOfAnother.clear();
    const auto count = size_t(node.GetMaterialCount());
    // Comparing the counts first avoids collecting ids for each material added to a node that
    // can't match.
    const auto isAsLong = [=](const auto& order) { return order.first.size() == count; };
    if ((!listed || size_t(listed->GetMaterialCount()) != count) &&
        std::ranges::none_of(mFormerOrders, isAsLong))
        return; // none can be the same
    const KIds own = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
    if (own.empty() || IsGiven() || (FindPlaces(node) && tFilledFromOther != &node))
        return; // it shows its own
    const KIds ofListed = listed ? GetIds(GetConnected<KNyxSurfaceMaterial>(*listed)) : KIds();
    const auto former = mFormerOrders.find(own);
    if (ofListed == own) {
        mPlacesOfAnother = GetIdsAt(*listed);
        return;
    }
    if (former == mFormerOrders.end() || former->second.node == node.GetUniqueID())
        return;
    // The listed ones in another order are what the program wants, unless theirs has changed since.
    const bool isOfListed = listed && former->second.node == listed->GetUniqueID();
    // A former order of the listed node counts only if it was kept after the listing. One of a
    // third node is refused when these are just the listed materials rearranged: with [1, 2]
    // listed, [2, 1] is taken as a wish for a new order.
    if (isOfListed ? former->second.number > lastListed.formerOrderCount
                   : !std::ranges::is_permutation(own, ofListed))
        mPlacesOfAnother = former->second.places;
}

void LayerElementArrayProxyImp::ShowAsAnother()
{
    const KNyxNode* node = mNewNode;
    if (!node || mPlacesOfAnother.empty())
        return;
    // The ids come from the other node and the rest from a fresh set for this node, so both the
    // borrowed places and the materials present are known.
    mPlaces[node->GetUniqueID()] = KPlaces(std::exchange(mPlacesOfAnother, {}),
                                           KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(*node))));
    NoteChange(*node);
    mNewNode = nullptr;
}

// Updates a copy, so the kept places and their pending moves stay untouched. The result is empty
// for a node that is not connected to this geometry and has no places.
KIds LayerElementArrayProxyImp::GetIdsAt(const KNyxNode& node)
{
    if (const KPlaces* places = FindPlaces(node); places && !places->isOfSource) {
        KPlaces updated = *places; // more may still come and leave there
        updated.Update(node);
        return updated.ids;
    }
    return node.IsConnectedSrcObject(mContainer) ? GetIds(GetConnected<KNyxSurfaceMaterial>(node)) : KIds();
}

// Must run while the materials are still connected, since their order and names are read from the
// node.
void LayerElementArrayProxyImp::NoteLeaving(const KNyxNode& node)
{
    const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(node);
    KeepFormerOrder(node, GetIds(materials), GetIdsAt(node));
    if (KPlaces* places = FindPlaces(node))
        places->KeepNames(materials);
}

void LayerElementArrayProxyImp::KeepFormerOrder(const KNyxNode& node, const KIds& materials,
                                                const KIds& places)
{
    constexpr size_t kMostKept = 1000;
    // A full map takes no new orders, but one it knows is still replaced. The rising number lets
    // FindAnother compare the age of an order with that of a listing.
    if (!materials.empty() && (mFormerOrders.size() < kMostKept || mFormerOrders.contains(materials)))
        mFormerOrders[materials] = {node.GetUniqueID(), places, ++tFormerOrderCount};
}

void LayerElementArrayProxyImp::SetPlacesAt(const KNyxNode& node, KPlaces places,
                                            const KNyxLayerElement& element)
{
    if (IsGiven())
        return;
    MarkUnusedAnew(places, node, FindUsed(element, places.ids.size()));
    NoteChange(node);
    mPlaces[node.GetUniqueID()] = std::move(places);
}

// Lets a node that joins the geometry use the places kept for its id. False means that there are
// none to use, and that it shows its materials in their plain order.
bool LayerElementArrayProxyImp::TakeUpPlaces(const KNyxNode& node, const KNyxLayerElement& element)
{
    const KWatchedIndices* indices = GetWatched(element);
    const bool isWritten = indices && indices->isWritten;
    if (isWritten && !GetNode() && !IsGiven())
        ShowPresent(); // what a host writes meanwhile counts among these
    // Looked up only now, because ShowPresent above empties mPlaces.
    KPlaces* places = FindPlaces(node);
    if (!places || (isWritten && places->isOfSource))
        return false;
    if (HasOthersForAll(*places, node, element)) {
        mPlaces.erase(node.GetUniqueID());
        return false;
    }
    places->isOfSource = false;
    NoteJoining(node);
    if (places->isOfClone)
        places->Update(node);
    else
        MarkUnusedAnew(*places, node, FindUsed(element, places->ids.size()));
    CountLater();
    NoteChange(node);
    // Places equal to the plain order bring nothing. The pointer is invalid after the erase, so
    // this has to be the last step.
    if (places->ids == GetIds(GetConnected<KNyxSurfaceMaterial>(node)))
        mPlaces.erase(node.GetUniqueID()); // it shows its present ones anyway
    return true;
}

// Tells whether the node has been given a new set of materials that its indices already fit. One
// known material, or an index beyond the new ones, is enough to say no.
bool LayerElementArrayProxyImp::HasOthersForAll(const KPlaces& places, const KNyxNode& node,
                                                const KNyxLayerElement& element)
{
    const KMaterials own = GetConnected<KNyxSurfaceMaterial>(node);
    const auto isKnown = [&](const auto* material) { return places.Knows(material->GetUniqueID()); };
    if (own.empty() || std::ranges::any_of(own, isKnown) ||
        std::ranges::any_of(GetIndices(element), [&](int index) { return index >= int(own.size()); }))
        return false;
    // Some may have come for others of their names. The rest replaces those that polygons lack.
    auto lacking = GetUsedIds(places.ids, FindUsed(element, places.ids.size()));
    size_t restCount = own.size();
    for (const KNyxSurfaceMaterial* material : own) {
        if (const uint64_t namesake = places.FindNamesake(*material)) {
            lacking.erase(namesake);
            --restCount;
        }
    }
    // Example: three used places and three new materials, one of them a namesake. One place is
    // settled, leaving 2 materials for 2 places; 2 < 2 is false, so the places are kept for them
    // to fill.
    return restCount == own.size() || restCount < lacking.size();
}

KPlacesOfNodes LayerElementArrayProxyImp::GetPlaces()
{
    KPlacesOfNodes places = GetPresentPlaces();
    // The insert adds former nodes only; it does not overwrite the places of present ones.
    if (!IsGiven())
        places.insert(mPlaces.begin(), mPlaces.end());
    return places;
}

LayerElementArrayProxyImp::KSharedPlaces LayerElementArrayProxyImp::Share(KPlacesOfNodes places)
{
    // Null stands for an empty map, so a test of the pointer also tells whether there are places.
    return places.empty() ? nullptr : std::make_shared<const KPlacesOfNodes>(std::move(places));
}

// Copies made between two moves share one map. That holds only while the places come from the
// nodes alone; with kept places or given entries the map is collected again for each copy.
LayerElementArrayProxyImp::KSharedPlaces LayerElementArrayProxyImp::GetPlacesForCopy()
{
    Lock();
    if (mCopiedAt != gMoveCount || !mPlaces.empty() || IsGiven())
        mCopiedPlaces = Share(GetPresentPlaces());
    mCopiedAt = mPlaces.empty() && !IsGiven() ? gMoveCount.load() : 0;
    return mCopiedPlaces;
}

KPlacesOfNodes LayerElementArrayProxyImp::GetPresentPlaces()
{
    Lock();
    return IsGiven() ? KPlacesOfNodes() : CollectPlaces();
}

// Replaces what is kept by the given places and fits them to the nodes present. It starts with
// ShowPresent, which also forgets the newcomers; a caller that needs them has to save them.
void LayerElementArrayProxyImp::SetPlaces(const KNyxLayerElement& element, KPlacesOfNodes places)
{
    ShowPresent();
    if (places.empty())
        return;
    mPlaces = std::move(places);
    size_t placeCount = 0;
    for (const auto& [node, ofNode] : mPlaces)
        placeCount = std::max(placeCount, ofNode.ids.size());
    // One list serves all nodes, so it must be as long as the longest set of places: GetUsedIds
    // reads it at each place without a check.
    const std::vector<bool> used = FindUsed(element, placeCount);
    for (int i = 0; const KNyxNode* node = GetNode(i); ++i) {
        const auto kept = mPlaces.find(node->GetUniqueID());
        if (kept == mPlaces.end())
            continue;
        if (kept->second.ids == GetIds(GetConnected<KNyxSurfaceMaterial>(*node)))
            mPlaces.erase(kept);
        else
            MarkUnusedAnew(kept->second, *node, used);
    }
    mCountedAt = 0;
    mIsInOrder = false;
    if (mPlaces.empty())
        return;
    WatchIndices(element);
    // The indices are those the places were made for. A flag left from an earlier write would make
    // ForgetUnused treat them as changed.
    if (KWatchedIndices* indices = GetWatched(element))
        indices->isWritten = false;
}

// Gives the entries of a copy that still shows another node's materials because its own node has
// none yet. Otherwise the id is 0 and the list is empty.
std::pair<uint64_t, KMaterials> LayerElementArrayProxyImp::GetThoseOfOther()
{
    const KNyxNode* node = GetNode();
    if (!mIsCopy || !node || node->GetMaterialCount() > 0 || mShownNodeId == node->GetUniqueID())
        return {};
    KWatchedPointers::Lock(); // some may have ended
    return {mShownNodeId, {GetEntries().begin(), GetEntries().end()}};
}

void LayerElementArrayProxyImp::ShowThoseOf(uint64_t nodeId, KMaterials materials)
{
    mShown = std::move(materials);
    SetArrayCount(int(mShown.size()));
    // SetArrayCount leaves the old count when there is no memory. Fitting the list to the real
    // count keeps the copy below inside the buffer.
    mShown.resize(GetEntries().size());
    std::ranges::copy(mShown, GetEntries().begin());
    Watch(GetEntries());
    mShownNodeId = nodeId;
    mIsCopy = true;
}

// Goes back to the plain order of the node. An empty array with an empty mShown is not given, so
// the next Lock fills it.
void LayerElementArrayProxyImp::ShowPresent()
{
    SetArrayCount(0);
    mShown.clear();
    mPlaces.clear();
    mGivenPlaces.reset();
    mNewcomers.clear();
}

void LayerElementArrayProxyImp::WatchIndices(const KNyxLayerElement& element)
{
    if (element.UsesIndexArray() && !GetWatched(element))
        SetImplementation(element, new KWatchedIndices(element));
}

void LayerElementArrayProxyImp::EndWatch(const KNyxLayerElement& element)
{
    if (GetWatched(element))
        SetImplementation(element, new LayerElementArrayImp(sizeof(int)));
}

// Deals with the departure of a node. If the indices have been written since, the kept places no
// longer explain them and all are dropped; otherwise only those of this node go.
void LayerElementArrayProxyImp::CountAmongPresent(const KNyxNode& last)
{
    mCountedAt = 0;
    mIsInOrder = false;
    CountAnew();
    if (std::exchange(mWasWritten, false) && !IsGiven() && !mPlaces.empty())
        return ShowPresent(); // former nodes don't know what it means
    if (IsGiven() || mPlaces.erase(last.GetUniqueID()) == 0)
        return;
    // The entries showed the places just erased. Emptying them makes the next Lock fill in the
    // materials of the node that is first now.
    SetArrayCount(0);
    mShown.clear();
}

LayerElementArrayProxyImp::KNewcomers::node_type
LayerElementArrayProxyImp::TakeOutNewcomers(const KNyxNode& node)
{
    return mPlaces.contains(node.GetUniqueID()) ? KNewcomers::node_type()
                                                : mNewcomers.extract(node.GetUniqueID());
}

// Checks once whether the source's indices really count in the order of its node. If its places
// differ from the connected materials, the copy must not be read in plain order either.
void LayerElementArrayProxyImp::CompareWithSource()
{
    const KNyxNode* source = std::exchange(mSourceNode, nullptr);
    if (!source || !mSourcePlaces)
        return;
    if (const auto places = mSourcePlaces->find(source->GetUniqueID()); places != mSourcePlaces->end())
        mCountsAmongNode &= places->second.ids == GetIds(GetConnected<KNyxSurfaceMaterial>(*source));
}

// Applies the places that ShowAs has put aside, as soon as there is a node to apply them to. They
// are used up by this, even if the entries turn out to be changed.
void LayerElementArrayProxyImp::TakePlacesOfSource()
{
    const KNyxNode* node = !mSourcePlaces || mArray.IsInUse() ? nullptr : GetNode();
    // A node with neither places nor materials may still get some, so the places go on waiting.
    if (!node || (!mSourcePlaces->contains(node->GetUniqueID()) && node->GetMaterialCount() == 0))
        return;
    KPlacesOfNodes places = *std::exchange(mSourcePlaces, nullptr);
    const KMaterials copied = std::exchange(mSourceEntries, {});
    if (!std::ranges::equal(GetEntries(), copied, IsCopied))
        return;
    if (!places.contains(node->GetUniqueID())) {
        const KPlaces* alike = mCountsAmongNode ? nullptr : FindAlike(places, *node);
        if (!alike)
            return;
        // The copy belongs to a node the source did not know. It gets the places of the known node
        // that shares the most materials with it.
        places = {{node->GetUniqueID(), *alike}};
    }
    for (auto& [other, ofOther] : places)
        ofOther.isOfSource = other != node->GetUniqueID();
    if (const KNyxLayerElement* element = FindElement()) {
        // These arrived at the node before the places did, and SetPlaces would forget them.
        auto newcomers = std::move(mNewcomers);
        SetPlaces(*element, std::move(places));
        mNewcomers = std::move(newcomers);
    }
}

bool LayerElementArrayProxyImp::IsCopied(const KNyxSurfaceMaterial* entry, const KNyxSurfaceMaterial* source)
{
    return !entry || entry == source; // null for one that has ended
}

KWatchedIndices* LayerElementArrayProxyImp::GetWatched(const KNyxLayerElement& element)
{
    return dynamic_cast<KWatchedIndices*>(element.GetIndexArray().GetImplementation());
}

// Exchanges the implementation of the indices and keeps their values. Swap exchanges the buffers
// but not the element sizes, so both sides must hold elements of the same size.
void LayerElementArrayProxyImp::SetImplementation(const KNyxLayerElement& element,
                                                  LayerElementArrayImp* indices)
{
    auto& array = const_cast<KNyxLayerElement&>(element).GetIndexArray();
    indices->Swap(*array.GetImplementation());
    // The array deletes its former implementation here, which by now holds only the empty buffer
    // of the new one.
    array.SetImplementation(indices);
}

// KeepPlaceOf notes a material before it is disconnected, so it may still be found in the node.
// Once it is not, the id is cleared and later calls end at once.
bool LayerElementArrayProxyImp::IsAnyLeaving()
{
    const KNyxNode* node = mLeaving.first;
    for (int i = 0; node && mLeaving.second && i < node->GetSrcObjectCount<KNyxSurfaceMaterial>(); ++i) {
        if (node->GetSrcObject<KNyxSurfaceMaterial>(i)->GetUniqueID() == mLeaving.second)
            return true;
    }
    mLeaving.second = 0;
    return false;
}

void LayerElementArrayProxyImp::NoteChange(const KNyxNode& node)
{
    // Set only if no places are kept yet, so a caller that adds the first ones has to call this
    // before it does.
    mIsInOrder |= mPlaces.empty();
    if (mChangedNodes.empty() || mChangedNodes.back() != &node)
        mChangedNodes.push_back(const_cast<KNyxNode*>(&node));
}

void LayerElementArrayProxyImp::KeepPast(const KNyxNode& node, const KPast& past)
{
    if (!past.heirs.empty())
        mPast[node.GetUniqueID()] = past;
}

KPlacesOfNodes LayerElementArrayProxyImp::CollectPlaces()
{
    KPlacesOfNodes places;
    for (int i = 0; const KNyxNode* node = GetNode(i); ++i)
        places[node->GetUniqueID()] = GetPresentPlacesAt(*node);
    return places;
}

// The update and the end of the look come before the copy, so that the caller gets settled places.
KPlaces LayerElementArrayProxyImp::GetPresentPlacesAt(const KNyxNode& node)
{
    KPlaces* kept = FindPlaces(node);
    if (!kept)
        return KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
    kept->Update(node);
    kept->EndLook();
    return *kept;
}

bool LayerElementArrayProxyImp::IsUsed(const KNyxLayerElement& element, const KIds& places, uint64_t id)
{
    if (!element.UsesIndexArray())
        return true;
    return std::ranges::any_of(GetIndices(element), [&](int index) {
        // A negative index becomes a huge number in the cast and fails the comparison, so one test
        // covers both ends.
        return size_t(index) < places.size() && places[size_t(index)] == id;
    });
}

std::vector<bool> LayerElementArrayProxyImp::FindUsed(const KNyxLayerElement& element, size_t count)
{
    // Without an index array each place counts as used.
    std::vector<bool> used(count, !element.UsesIndexArray());
    if (element.UsesIndexArray()) {
        for (int index : GetIndices(element)) {
            if (size_t(index) < count)
                used[size_t(index)] = true;
        }
    }
    return used;
}

std::unordered_set<uint64_t> LayerElementArrayProxyImp::GetUsedIds(const KIds& places,
                                                                   const std::vector<bool>& used)
{
    std::unordered_set<uint64_t> ids;
    for (size_t place = 0; place < places.size(); ++place) {
        if (used[place])
            ids.insert(places[place]);
    }
    return ids;
}

KPlaces* LayerElementArrayProxyImp::FindPlaces(const KNyxNode& node)
{
    const auto found = mPlaces.find(node.GetUniqueID());
    return found != mPlaces.end() ? &found->second : nullptr;
}

// Sets the state of each member from scratch: in the node, gone but still used by an index, or
// gone and unused. "used" must be at least as long as the places.
void LayerElementArrayProxyImp::MarkUnusedAnew(KPlaces& places, const KNyxNode& node,
                                               const std::vector<bool>& used)
{
    const std::unordered_set<uint64_t> usedIds = GetUsedIds(places.ids, used);
    const KIds ofNode = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
    const std::unordered_set<uint64_t> present(ofNode.begin(), ofNode.end());
    for (KPlaces::KMember& member : places.members)
        member.state = present.contains(member.id)   ? KPlaces::eThere
                       : usedIds.contains(member.id) ? KPlaces::eGone
                                                     : KPlaces::eGoneUnused;
    // Earlier moves are already contained in the states just set; replaying them would count them
    // twice.
    places.moves.clear();
    places.isNew = true;
    places.Update(node);
}

// Finds materials that arrived before the first one left, and queues those without polygons as
// possible successors, as if they had come after it.
void LayerElementArrayProxyImp::FindNewcomers(KPlaces& places, const KNyxNode& node,
                                              const KNyxLayerElement& element,
                                              const KNyxSurfaceMaterial& leaving) const
{
    const auto newcomers = mNewcomers.find(node.GetUniqueID());
    if (newcomers == mNewcomers.end())
        return;
    auto used = GetUsedIds(places.ids, FindUsed(element, places.ids.size()));
    // One that replaces the first to leave was not meant for polygons that had waited for the next one.
    const bool isOld = !newcomers->second.contains(leaving.GetUniqueID()) && *leaving.GetName();
    for (const KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(node)) {
        const uint64_t id = material->GetUniqueID();
        if (isOld && newcomers->second.contains(id) && used.contains(id) &&
            HashName(*material) == HashName(leaving)) {
            // A newcomer with the name of the leaving material is its replacement. Its place is
            // freed for the next one, so it can move to the place it replaces.
            places.SetFree(id);
            used.erase(id);
        }
    }
    std::vector<KPlaces::KMember> unused;
    for (const KPlaces::KMember& member : places.members) {
        if (member.state != KPlaces::eThere || !newcomers->second.contains(member.id))
            continue;
        if (!used.contains(member.id)) {
            unused.push_back(member);
            continue;
        }
        places.isJustMade = true;
        // Example: newcomers 7, 8 and 9, of which only 8 is used. 7 is collected and dropped again
        // at 8, so only 9 is queued.
        unused.clear(); // those before it replace none
    }
    places.moves.insert(places.moves.begin(), unused.begin(), unused.end());
}

KPlaces& LayerElementArrayProxyImp::GetPlacesAt(const KNyxNode& node, const KNyxLayerElement& element)
{
    if (KPlaces* places = FindPlaces(node))
        return *places;
    KPlaces& places = mPlaces[node.GetUniqueID()];
    places = KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
    places.isNew = true;
    if (const auto past = mPast.find(node.GetUniqueID()); past != mPast.end())
        places.past = past->second;
    // Indices right behind those of the present materials wait for the next ones.
    const std::span<const int> indices =
        element.UsesIndexArray() ? GetIndices(element) : std::span<const int>();
    // With 2 materials and the indices 0 to 3, this adds free places 2 and 3 and stops at 4. If
    // only index 5 lay beyond the materials, none would be added, since the gap ends the row.
    if (std::ranges::find(indices, int(places.ids.size())) != indices.end()) {
        const std::unordered_set<int> used(indices.begin(), indices.end());
        while (used.contains(int(places.ids.size())))
            places.AddFree();
    }
    return places;
}

// Fills gaps in given entries with materials that have arrived. A place without a material keeps
// its entry, and the count set by the host does not change.
void LayerElementArrayProxyImp::ShowGivenPlaces(const KNyxNode& node)
{
    mGivenPlaces->ids.resize(std::max(mGivenPlaces->ids.size(), GetEntries().size()));
    const KMaterials present = mGivenPlaces->Update(node);
    for (size_t i = 0; i < std::min(present.size(), GetEntries().size()); ++i)
        GetEntries()[i] = present[i] ? present[i] : GetEntries()[i];
    Watch(GetEntries());
}

KPlaces& LayerElementArrayProxyImp::TakeOutGiven(const KNyxSurfaceMaterial& material, const KNyxNode& node)
{
    // Copied before the base's Lock, which may set the entry of an ending material to null; its
    // place could not be recognised after that.
    const KMaterials before(GetEntries().begin(), GetEntries().end());
    KWatchedPointers::Lock();
    if (!mGivenPlaces) {
        mGivenPlaces = KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
        // The members stay those of the node, but the places are those of the host's entries, so
        // the ids are blanked and filled in from the entries below.
        mGivenPlaces->ids = KIds(before.size());
        mGivenPlaces->isNew = true;
    }
    mGivenPlaces->ids.resize(std::max(mGivenPlaces->ids.size(), before.size()));
    for (size_t i = 0; i < before.size(); ++i) {
        KNyxSurfaceMaterial*& entry = GetEntries()[i];
        if (before[i] == &material) // null already, if it is ending
            mGivenPlaces->ids[i] = material.GetUniqueID();
        else if (entry)
            mGivenPlaces->ids[i] = entry->GetUniqueID();
        entry = before[i] == &material ? nullptr : entry;
    }
    return *mGivenPlaces;
}

// An unchanged move count settles it quickly. If something has moved elsewhere, the update id of
// the node still shows that this one was not touched.
bool LayerElementArrayProxyImp::IsInStep(const KNyxNode& node) const
{
    return mShownNodeId == node.GetUniqueID() &&
           (mMoveCount == gMoveCount || mNodeUpdateId == node.GetUpdateId());
}

// Searches by address, as the array does not know its element here. It needs a container, which
// callers ensure by having a node or kept places.
const KNyxLayerElement* LayerElementArrayProxyImp::FindElement() const
{
    const KNyxLayerElement* found = nullptr;
    ForEachElement(*mContainer, [&](const KNyxLayerElement& element, auto& materials) {
        found = &materials == this ? &element : found;
    });
    return found;
}

const KPlaces* LayerElementArrayProxyImp::FindAlike(const KPlacesOfNodes& places, const KNyxNode& node)
{
    const KIds ids = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
    const KPlaces* alike = nullptr;
    ptrdiff_t mostKnown = 0;
    for (const auto& [other, ofOther] : places) {
        const ptrdiff_t known =
            other == node.GetUniqueID()
                ? 0
                : std::ranges::count_if(ids, [&](uint64_t id) { return ofOther.Knows(id); });
        // Only a higher count wins, so a set that knows none of the materials is never chosen and
        // the result can be null.
        if (known > mostKnown) {
            alike = &ofOther;
            mostKnown = known;
        }
    }
    return alike;
}

// Null past the last node and without a container, which ends the loops over the nodes. GetNode(1)
// therefore asks whether several nodes share this geometry.
KNyxNode* LayerElementArrayProxyImp::GetNode(int index) const
{
    return mContainer ? mContainer->GetDstObject<KNyxNode>(index) : nullptr;
}

} // namespace nyxsdk_cm_infra
