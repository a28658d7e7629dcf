#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/common_order.h"
#include "nyxfilesdk/geometry/layers/layer_container.h"
#include "nyxfilesdk/geometry/layers/material_places.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/io/import_run.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <atomic>
#include <optional>
#include <unordered_map>
#include <unordered_set>

// Elements whose values are materials and textures. They don't own them: others may destroy them at any time.

namespace nyxsdk_cm_infra
{

namespace
{

/// Sets those pointers to null that lead to no object of class T. It follows none of them.
template <class T>
void DropLost(const KNyxLayerContainer* container, std::span<T*> references)
{
    std::unordered_set<const T*> lost(references.begin(), references.end());
    lost.erase(nullptr);
    // Mostly the node has them all, and the manager's long list needs no search.
    const KNyxNode* node = container ? container->GetNode() : nullptr;
    for (int i = 0, count = node ? node->GetSrcObjectCount<T>() : 0; i < count && !lost.empty(); ++i)
        lost.erase(node->GetSrcObject<T>(i));
    const KNyxSdkManager* manager = container ? container->GetNyxSdkManager() : nullptr;
    for (int i = 0, count = KNyxGetManagerSrcCount<T>(manager); i < count && !lost.empty(); ++i)
        lost.erase(KNyxGetManagerSrc<T>(manager, i));
    std::ranges::replace_if(
        references, [&](const T* entry) { return lost.contains(entry); }, nullptr);
}

/// Pointers to objects of class T. Those of destroyed objects are null by the next access.
template <class T>
class KWatchedPointers : public LayerElementArrayImp
{
public:
    KWatchedPointers() : LayerElementArrayImp(sizeof(T*)) {}
    void SetContainer(const KNyxLayerContainer* container) { mContainer = container; }

    void Lock() override { DropDestroyed(); }

    void Written(int first, int end) override
    {
        DropDestroyed();
        Watch(GetEntries().subspan(first, end - first));
        mLent = end == first + 1 ? first : -1;
    }

protected:
    std::span<T*> GetEntries() const { return {static_cast<T**>(GetArray()), size_t(GetArrayCount())}; }

    void Watch(std::span<T*> entries)
    {
        for (T*& entry : entries) {
            if (!entry)
                continue;
            KNyxWeakPointer<T>& watch = mWatches[entry];
            watch = entry;
            entry = watch; // null for one that is ending
        }
    }

    const KNyxLayerContainer* mContainer = nullptr;

private:
    void DropDestroyed()
    {
        if (int lent = std::exchange(mLent, -1); size_t(lent) < GetEntries().size()) {
            std::span<T*> entry = GetEntries().subspan(lent, 1);
            if (entry[0] && !mWatches.contains(entry[0])) {
                if (mContainer)
                    DropLost(mContainer, entry);
                Watch(entry);
            }
        }

        const uint64_t stamp = GetEndStamp();
        auto isDestroyed = [](const auto& watch) { return !watch.second; };
        if (std::exchange(mStamp, stamp) == stamp || std::ranges::none_of(mWatches, isDestroyed))
            return;
        for (T*& entry : GetEntries()) {
            if (auto watch = mWatches.find(entry); watch != mWatches.end())
                entry = watch->second;
        }
        std::erase_if(mWatches, isDestroyed);
    }

    std::unordered_map<const T*, KNyxWeakPointer<T>> mWatches; // by the addresses that they had
    uint64_t mStamp = 0;
    int mLent = -1; // operator[] hands out an entry that is only written after the access
};

constinit thread_local bool tIsExchanging = false;

/// Whose materials a program has looked at last. None once they have changed, or a material has left any.
constinit thread_local const KNyxNode* tAskedNode = nullptr;

/// What has happened since a material came or left.
struct KSinceChange
{
    const KNyxNode* addedTo = nullptr; // that has got it: the program may be about to write its index
    const KNyxNode* leftFrom = nullptr;
    bool isExchange = false; // it has come after one has left the same node
    bool isAsked = false;
    bool isListed = false; // a program has gone through the materials of a node since one left
    int askedIndex = 0;
};
constinit thread_local KSinceChange tSinceChange;

void BeginChange(const KNyxNode& node, bool isLeaving)
{
    tAskedNode = isLeaving || tAskedNode == &node ? nullptr : tAskedNode;
    const bool isExchange = !isLeaving && tSinceChange.leftFrom == &node;
    tSinceChange = {.leftFrom = isLeaving ? &node : nullptr, .isExchange = isExchange};
}

/// How often materials and geometries have joined and left nodes. Without any change, no element needs to
/// look at its node.
constinit std::atomic<uint64_t> gMoveCount = 0;

std::span<int> GetIndices(const KNyxLayerElement& element)
{
    const LayerElementArrayImp& indices = *element.GetIndexArray().GetImplementation();
    return {static_cast<int*>(indices.GetArray()), size_t(indices.GetArrayCount())};
}

/// The indices of an element whose nodes have got or lost materials. They count anew before anybody sees
/// them.
class KWatchedIndices : public LayerElementArrayImp
{
public:
    explicit KWatchedIndices(const KNyxLayerElement& element)
        : LayerElementArrayImp(sizeof(int)), mElement(element)
    {}
    // These may end this.
    void Lock() override { CountIndicesAnew(mElement); }
    void LockToWrite() override
    {
        if (tSinceChange.addedTo)
            tAskedNode = tSinceChange.addedTo;
        CountIndicesAnew(mElement);
    }
    void Written(int, int) override { isWritten = true; }

    bool isWritten = false;

private:
    const KNyxLayerElement& mElement;
};

/// Keeps an array of materials and those of the container's first node in step.
class LayerElementArrayProxyImp : public KWatchedPointers<KNyxSurfaceMaterial>
{
public:
    explicit LayerElementArrayProxyImp(const KNyxLayerElementArray& array) : mArray(array) {}

    /// Calls the function with each material element of the geometry, and with its direct array.
    template <class Function>
    static void ForEachElement(const KNyxLayerContainer& geometry, Function function)
    {
        for (const KNyxLayerElement* element : geometry.GetLayerElements()) {
            if (auto* materials = Of(*element))
                function(*element, *materials);
        }
    }

    /// Null for elements of other kinds.
    static LayerElementArrayProxyImp* Of(const KNyxLayerElement& element)
    {
        return dynamic_cast<LayerElementArrayProxyImp*>(element.GetDirectArray().GetImplementation());
    }

    void Lock() override
    {
        CountAnew();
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
        const bool isFixed = GetArrayCount() > 0 && mArray.IsInUse();
        if (!isFixed && !Prepare(int(materials.size())))
            return;
        mShown = materials;
        mShown.resize(GetEntries().size());
        std::ranges::copy(mShown, GetEntries().begin());
        Watch(GetEntries());
        mShownNodeId = node->GetUniqueID();
        mIsCopy = false;
        if (mShown.size() < materials.size())
            return; // until nobody holds a pointer any more
        mMoveCount = gMoveCount;
        mNodeUpdateId = node->GetUpdateId();
    }

    void Unlock() override
    {
        KNyxNode* node = GetNode();
        if (node && std::ranges::mismatch(GetEntries(), GetConnected<KNyxSurfaceMaterial>(*node)).in1 !=
                        GetEntries().end())
            Order(*node, {GetEntries().begin(), GetEntries().end()}, {this});
        if (!node || std::ranges::find(GetEntries(), nullptr) == GetEntries().end()) {
            mGivenPlaces.reset();
            const KMaterials ofNode = node ? GetConnected<KNyxSurfaceMaterial>(*node) : KMaterials();
            if (node && !GetNode(1) &&
                std::ranges::mismatch(GetEntries(), ofNode).in1 == GetEntries().end()) {
                mPlaces.clear(); // the indices count among those of the node again
                mShown.assign(GetEntries().begin(), GetEntries().end());
                mShownNodeId = node->GetUniqueID();
            }
            return;
        }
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

    /// Whether the entries are others than those taken from the node. A write access alone doesn't tell:
    /// hosts also read through operator[].
    bool IsGiven() const
    {
        const auto isTaken = [](const auto* entry, const auto* shown) { return !entry || entry == shown; };
        return mGivenPlaces || (GetArrayCount() > 0 && !std::ranges::equal(GetEntries(), mShown, isTaken));
    }

    /// Entries that were just read are those that a host has given, also where the node has the same.
    void KeepGiven()
    {
        if (GetArrayCount() > 0)
            mShown.clear();
    }

    /// What the indices mean at the node.
    KMaterials GetMaterialsAt(const KNyxNode& node)
    {
        KPlaces* places = FindPlaces(node);
        if (!places)
            return GetConnected<KNyxSurfaceMaterial>(node);
        KMaterials materials = places->Update(node);
        places->EndLook();
        return materials;
    }

    /// Whether the indices count among the present materials of each node, also of one that has none any
    /// more.
    bool CountsAmongAll(bool mayLackAll = false)
    {
        ForgetUnused();
        const auto counts = [=, this](const KNyxNode& node) {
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

    /// After a copy of the entries and indices.
    void ShowAs(LayerElementArrayProxyImp& source, KNyxLayerElement& copy)
    {
        mIsCopy = true;
        const KNyxNode* node = GetNode();
        if (node && source.mSourcePlaces.contains(node->GetUniqueID()) &&
            std::ranges::equal(GetEntries(), source.mSourceEntries, IsCopied))
            return SetPlaces(copy, source.mSourcePlaces); // the geometry is as it was when it was copied
        mCountsAmongNode = source.GetNode() ? source.CountsAmongAll(true) : source.mCountsAmongNode;
        mSourcePlaces = source.GetNode() ? source.GetPlaces() : source.mSourcePlaces;
        if (mCountsAmongNode) {
            mShown = source.mShown;
            mShownNodeId = source.mShownNodeId;
        } else if (!source.GetNode() && !mSourcePlaces.empty()) {
            KeepThoseOf(source.mShownNodeId);
        } else if (mSourcePlaces.size() == 1 && copy.UsesIndexArray()) {
            ShowThoseOf(source.GetNode()->GetUniqueID(),
                        GetConnected<KNyxSurfaceMaterial>(*source.GetNode()));
        }
        mSourceEntries.assign(GetEntries().begin(), GetEntries().end());
        mSourceNode = source.GetNode() ? source.GetNode() : static_cast<KNyxNode*>(source.mSourceNode);
    }

    /// Materials that have left don't count any more once the host has given others to their polygons.
    void ForgetUnused()
    {
        const KNyxLayerElement* element = mPlaces.empty() ? nullptr : FindElement();
        KWatchedIndices* indices = element ? GetWatched(*element) : nullptr;
        if (!indices || !std::exchange(indices->isWritten, false))
            return;
        for (auto& [node, places] : mPlaces) {
            const auto used = GetUsedIds(places.ids, FindUsed(*element, places.ids.size()));
            for (KPlaces::KMember& member : places.members) {
                if (member.state != KPlaces::eThere)
                    member.state = used.contains(member.id) ? KPlaces::eGone : KPlaces::eGoneUnused;
            }
            places.ForgetUnused();
        }
    }

    /// The material is about to leave the node.
    void KeepPlaceOf(const KNyxSurfaceMaterial& material, const KNyxNode& node,
                     const KNyxLayerElement& element)
    {
        if (IsGiven() && GetNode() != &node)
            return;
        SettleNewNode(node);
        NoteChange(node);
        KPlaces& places = IsGiven() ? TakeOutGiven(material, node) : GetPlacesAt(node, element);
        const uint64_t id = material.GetUniqueID();
        mLeaving = {const_cast<KNyxNode*>(&node), id};
        if (std::exchange(places.isNew, false))
            FindNewcomers(places, node, element, material);
        constexpr size_t kMostMoves = 50'000; // of a program that never looks
        if (!places.Knows(id) || places.moves.size() > kMostMoves)
            places.Update(node); // it has come unseen, or it is time
        places.Leave(id, IsUsed(element, places.ids, id) ? KPlaces::eGone : KPlaces::eGoneUnused);
        if (*material.GetName())
            places.past.names[id] = HashName(material);
    }

    /// The material has joined the node.
    void GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node)
    {
        mLeaving.second = 0;
        if (KImportRun::GetNumber() == 0) // no file is being read
            mNewcomers[node.GetUniqueID()].insert(material.GetUniqueID());
        if (mGivenPlaces && GetNode() == &node) {
            mGivenPlaces->Join(material.GetUniqueID());
            return;
        }
        if (const auto places = mPlaces.find(node.GetUniqueID()); places != mPlaces.end()) {
            places->second.Join(material.GetUniqueID());
            NoteChange(node);
            if (places->second.isShared)
                mNewNode = &node;
        }
    }

    /// The node has been cloned with its materials: they came to replace none.
    void EndClone(const KNyxNode& node)
    {
        mNewcomers.erase(node.GetUniqueID());
        if (const auto places = mPlaces.find(node.GetUniqueID()); places != mPlaces.end())
            places->second.isOfClone = false;
        mCountedAt = 0;
        mIsInOrder = false;
    }

    /// The node is about to give up the geometry. It may come back, with its materials in another order.
    void KeepAllPlacesOf(const KNyxNode& node, const KNyxLayerElement& element)
    {
        if (IsGiven())
            return;
        SettleNewNode(node);
        CountLater();
        NoteChange(node);
        mPlaces.try_emplace(node.GetUniqueID(), GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
        WatchIndices(element);
        if (KWatchedIndices* indices = GetWatched(element); indices && !GetNode(1))
            indices->isWritten = false;
    }

    /// Another node is about to get the geometry. It shows the same as the one with its materials. Others
    /// take the places of those of the first one, in the order of the nodes.
    void SharePlaces(KNyxNode& joining, const KNyxLayerElement& element)
    {
        if (IsGiven() || mPlaces.empty())
            return;
        SettleNewNode(joining);
        mNewNode = &joining;
        const KNyxNode* alike = FindAlike(joining);
        KPlaces places = MakeShared(alike ? *alike : *GetNode(), joining, element);
        places.isShared = true;
        NoteChange(joining);
        mPlaces[joining.GetUniqueID()] = std::move(places);
    }

    /// Which places the latest node has taken over is decided before others change what they show.
    void SettleNewNode(const KNyxNode& changing)
    {
        const KNyxNode* node = mNewNode;
        if (!node || node == &changing)
            return;
        mNewNode = nullptr;
        FindPlaces(*node);
    }

    void SetPlacesAt(const KNyxNode& node, KPlaces places, const KNyxLayerElement& element)
    {
        if (IsGiven())
            return;
        MarkUnusedAnew(places, node, FindUsed(element, places.ids.size()));
        NoteChange(node);
        mPlaces[node.GetUniqueID()] = std::move(places);
    }

    /// Whether places are known of a node that gets the geometry (again).
    bool TakeUpPlaces(const KNyxNode& node, const KNyxLayerElement& element)
    {
        KPlaces* places = FindPlaces(node);
        const KWatchedIndices* indices = GetWatched(element);
        if (!places || (!GetNode() && indices && indices->isWritten))
            return false; // what a host writes meanwhile counts among the present ones
        places->Update(node);
        mCountedAt = 0;
        if (places->ids == GetIds(GetConnected<KNyxSurfaceMaterial>(node)))
            mPlaces.erase(node.GetUniqueID()); // it shows its present ones anyway
        return true;
    }

    /// Nothing for materials that a host has given to the element: they are the same for all nodes.
    KPlacesOfNodes GetPlaces()
    {
        Lock();
        return IsGiven() ? KPlacesOfNodes() : CollectPlaces();
    }

    void SetPlaces(const KNyxLayerElement& element, KPlacesOfNodes places)
    {
        ShowPresent();
        if (places.empty())
            return;
        mPlaces = std::move(places);
        size_t placeCount = 0;
        for (const auto& [node, ofNode] : mPlaces)
            placeCount = std::max(placeCount, ofNode.ids.size());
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
        if (KWatchedIndices* indices = GetWatched(element))
            indices->isWritten = false;
    }

    /// What the element of a copied geometry shows as long as the first node has no materials. Else nothing.
    std::pair<uint64_t, KMaterials> GetThoseOfOther()
    {
        const KNyxNode* node = GetNode();
        if (!mIsCopy || !node || node->GetMaterialCount() > 0 || mShownNodeId == node->GetUniqueID())
            return {};
        KWatchedPointers::Lock(); // some may have ended
        return {mShownNodeId, {GetEntries().begin(), GetEntries().end()}};
    }

    void ShowThoseOf(uint64_t nodeId, KMaterials materials)
    {
        mShown = std::move(materials);
        SetArrayCount(int(mShown.size()));
        mShown.resize(GetEntries().size());
        std::ranges::copy(mShown, GetEntries().begin());
        Watch(GetEntries());
        mShownNodeId = nodeId;
        mIsCopy = true;
    }

    /// For entries that were just read.
    void KeepThoseOf(uint64_t nodeId) { ShowThoseOf(nodeId, {GetEntries().begin(), GetEntries().end()}); }

    /// From now on the indices count among the present materials of each node.
    void ShowPresent()
    {
        SetArrayCount(0);
        mShown.clear();
        mPlaces.clear();
        mGivenPlaces.reset();
        mNewcomers.clear();
    }

    /// Until somebody looks at them and finds that no node has lost any materials.
    static void WatchIndices(const KNyxLayerElement& element)
    {
        if (element.UsesIndexArray() && !GetWatched(element))
            SetImplementation(element, new KWatchedIndices(element));
    }
    static void EndWatch(const KNyxLayerElement& element)
    {
        if (GetWatched(element))
            SetImplementation(element, new LayerElementArrayImp(sizeof(int)));
    }

    /// No node has the geometry any more, or yet.
    void CountAmongPresent()
    {
        mCountedAt = 0;
        mIsInOrder = false;
        CountAnew();
        if (!IsGiven() && !mPlaces.empty())
            ShowPresent();
    }

    /// Somebody is about to look at the indices or the entries. From now on the indices count among the
    /// present materials of each node, as far as nodes don't differ in what they have lost. Where the node
    /// that a program has looked at would need another order, all waits.
    void CountAnew()
    {
        const KNyxNode* fixedNode = tAskedNode;
        if (IsAnyLeaving())
            return;
        if (!mNewcomers.empty()) // clear() would take long also for none
            mNewcomers.clear();
        TakePlacesOfSource();
        const bool isCounted = mCountedAt == gMoveCount && (!mWaitsFor || mWaitsFor == fixedNode);
        const KNyxLayerElement* element =
            mPlaces.empty() || isCounted || IsGiven() || mArray.IsInUse() ? nullptr : FindElement();
        if (!element || !element->UsesIndexArray() || element->GetIndexArray().IsInUse())
            return;
        const bool isSame = mCountedAt > 0 && mChangedNodes.empty() && !mWaitsFor;
        mCountedAt = gMoveCount;
        mWaitsFor = nullptr;
        if (isSame || IsStillInOrder(fixedNode) ||
            std::ranges::any_of(mPlaces, [](const auto& node) { return node.second.isOfClone; }))
            return;
        KPlacesOfNodes places = CollectPlaces();
        mIsInOrder = std::ranges::all_of(places, [](const auto& node) { return node.second.IsInOrder(); });
        if (!mIsInOrder)
            FindOrder(*element, std::move(places), fixedNode);
    }

    /// Others may fit once the node has changed or ended.
    void CountLater() { mCountedAt = 0; }

    /// Whether nodes have got as many materials as they have lost, and nothing else has happened.
    bool HasExchanged() const
    {
        return GetNode(1) && !mChangedNodes.empty() &&
               std::ranges::all_of(mChangedNodes, [this](const KNyxNode* node) {
                   const auto newcomers = node ? mNewcomers.find(node->GetUniqueID()) : mNewcomers.end();
                   const auto places = node ? mPlaces.find(node->GetUniqueID()) : mPlaces.end();
                   return newcomers != mNewcomers.end() && places != mPlaces.end() &&
                          places->second.CountLeaves() == newcomers->second.size();
               });
    }

    using KNewcomers = std::unordered_map<uint64_t, std::unordered_set<uint64_t>>; // by node

    /// Those of a node that has lost none yet may still replace some, also when others are put in order.
    KNewcomers::node_type TakeOutNewcomers(const KNyxNode& node)
    {
        return mPlaces.contains(node.GetUniqueID()) ? KNewcomers::node_type()
                                                    : mNewcomers.extract(node.GetUniqueID());
    }
    void PutBack(KNewcomers::node_type newcomers) { mNewcomers.insert(std::move(newcomers)); }

    /// A node is about to get the copy. Where that of the source has changed its materials since, the new one
    /// may have got them from there.
    void CompareWithSource()
    {
        const KNyxNode* source = std::exchange(mSourceNode, nullptr);
        const auto places = source ? mSourcePlaces.find(source->GetUniqueID()) : mSourcePlaces.end();
        if (places != mSourcePlaces.end())
            mCountsAmongNode &= places->second.ids == GetIds(GetConnected<KNyxSurfaceMaterial>(*source));
    }

    /// A node of the source that gets the copy goes on with its own materials, and so does one that has some
    /// of the same. Others show the copied ones, unless the indices count among the node's.
    void TakePlacesOfSource()
    {
        const KNyxNode* node = mSourcePlaces.empty() || mArray.IsInUse() ? nullptr : GetNode();
        if (!node || (!mSourcePlaces.contains(node->GetUniqueID()) && node->GetMaterialCount() == 0))
            return;
        KPlacesOfNodes places = std::exchange(mSourcePlaces, {});
        const KMaterials copied = std::exchange(mSourceEntries, {});
        if (!std::ranges::equal(GetEntries(), copied, IsCopied))
            return;
        if (!places.contains(node->GetUniqueID())) {
            const KPlaces* alike = mCountsAmongNode ? nullptr : FindAlike(places, *node);
            if (!alike)
                return;
            places = {{node->GetUniqueID(), *alike}};
        }
        if (const KNyxLayerElement* element = FindElement()) {
            auto newcomers = std::move(mNewcomers);
            SetPlaces(*element, std::move(places));
            mNewcomers = std::move(newcomers);
        }
    }

    bool HasPlaces() const { return !mPlaces.empty() || !mSourcePlaces.empty(); }

private:
    static bool IsCopied(const KNyxSurfaceMaterial* entry, const KNyxSurfaceMaterial* source)
    {
        return !entry || entry == source; // null for one that has ended
    }

    static KWatchedIndices* GetWatched(const KNyxLayerElement& element)
    {
        return dynamic_cast<KWatchedIndices*>(element.GetIndexArray().GetImplementation());
    }

    static void SetImplementation(const KNyxLayerElement& element, LayerElementArrayImp* indices)
    {
        auto& array = const_cast<KNyxLayerElement&>(element).GetIndexArray();
        indices->Swap(*array.GetImplementation());
        array.SetImplementation(indices);
    }

    /// A listener looks before the material has left.
    bool IsAnyLeaving()
    {
        const KNyxNode* node = mLeaving.first;
        for (int i = 0; node && mLeaving.second && i < node->GetSrcObjectCount<KNyxSurfaceMaterial>(); ++i) {
            if (node->GetSrcObject<KNyxSurfaceMaterial>(i)->GetUniqueID() == mLeaving.second)
                return true;
        }
        mLeaving.second = 0;
        return false;
    }

    /// The node may show other materials by now, or the same in another order.
    void NoteChange(const KNyxNode& node)
    {
        mIsInOrder |= mPlaces.empty();
        if (mChangedNodes.empty() || mChangedNodes.back() != &node)
            mChangedNodes.push_back(const_cast<KNyxNode*>(&node));
    }

    void KeepPast(const KNyxNode& node, const KPast& past)
    {
        if (!past.heirs.empty())
            mPast[node.GetUniqueID()] = past;
    }

    /// Asks only those that have changed since the last count: thousands may have the geometry.
    bool IsStillInOrder(const KNyxNode* fixedNode)
    {
        for (KNyxNode* node : std::exchange(mChangedNodes, {})) {
            KPlaces* places = mIsInOrder && node ? FindPlaces(*node) : nullptr;
            if (!places || places->isOfClone || !node->IsConnectedSrcObject(mContainer))
                continue;
            places->Update(*node);
            places->EndLook();
            mIsInOrder = places->IsInOrder() || (node != fixedNode && OrderAlone(*node));
            if (mIsInOrder && places->ids.size() == size_t(node->GetMaterialCount())) {
                KeepPast(*node, places->past);
                mPlaces.erase(node->GetUniqueID()); // it shows its present ones anyway
            }
        }
        return mIsInOrder;
    }

    /// Calls the function with each element that a layer of the geometry shows, and with its direct array.
    template <class Function>
    static void ForEachLayered(const KNyxLayerContainer& geometry, Function function)
    {
        std::unordered_set<const KNyxLayerElement*> known; // layers may share one
        for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
            const KNyxLayerElement* element = layer->GetMaterials();
            if (auto* materials = element && known.insert(element).second ? Of(*element) : nullptr)
                function(*element, *materials);
        }
    }

    /// Elements that are not counted now, and those that no layer has, follow later.
    static void Order(KNyxNode& node, const KMaterials& materials,
                      const std::unordered_set<const LayerElementArrayProxyImp*>& counted)
    {
        for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node)) {
            ForEachElement(*geometry, [&](const KNyxLayerElement& element, auto& others) {
                if (!counted.contains(&others))
                    others.KeepAllPlacesOf(node, element);
            });
        }
        OrderMaterials(node, materials);
    }

    /// The other materials, which no polygon has, come in between in their order.
    static void FillFree(KMaterials& order, const KMaterials& others)
    {
        auto next = others.begin();
        for (KNyxSurfaceMaterial*& material : order)
            material = material ? material : *next++;
    }

    /// A node that shares geometries has exchanged materials. Where the new ones can come where the former
    /// ones were, for all its elements, nothing changes for other nodes.
    bool OrderAlone(KNyxNode& node)
    {
        KMaterials rest = GetConnected<KNyxSurfaceMaterial>(node), order(rest.size());
        KIds ids(rest.size());
        std::vector<std::pair<const KNyxLayerElement*, LayerElementArrayProxyImp*>> elements;
        bool isShared = false, isFitting = true;
        for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node)) {
            isShared |= geometry->GetDstObject<KNyxNode>(1) != nullptr;
            ForEachLayered(*geometry, [&](const KNyxLayerElement& element, auto& materials) {
                elements.push_back({&element, &materials});
                isFitting = isFitting && materials.AddUsedAt(node, element, ids);
            });
        }
        if (!isShared || !isFitting)
            return false;
        for (size_t i = 0; i < ids.size(); ++i) {
            const auto material = std::ranges::find(rest, ids[i], &KNyxObject::GetUniqueID);
            if (ids[i] && (material == rest.end()) == (i < order.size()))
                return false;
            if (material != rest.end()) {
                order[i] = *material;
                rest.erase(material);
            }
        }
        FillFree(order, rest);
        std::unordered_set<const LayerElementArrayProxyImp*> ordered;
        for (const auto& [element, materials] : elements) {
            ordered.insert(materials);
            materials->SetOrderAt(node, *element, GetIds(order));
        }
        Order(node, order, ordered);
        return true;
    }

    /// Adds what polygons have there. Returns false if another element has something else at the same place,
    /// or if nobody may change the order now.
    bool AddUsedAt(const KNyxNode& node, const KNyxLayerElement& element, KIds& ids)
    {
        if (IsGiven())
            return GetNode() != &node; // whose materials begin with those given
        if (!CanCount(element))
            return false;
        KPlaces* places = FindPlaces(node);
        if (places) {
            places->Update(node);
            places->EndLook();
        }
        const KIds own = places ? places->ids : GetIds(GetConnected<KNyxSurfaceMaterial>(node));
        const std::vector<bool> used = FindUsed(element, own.size());
        for (size_t i = 0; i < own.size(); ++i) {
            if (!used[i] || !own[i])
                continue;
            ids.resize(std::max(ids.size(), i + 1));
            if (ids[i] && ids[i] != own[i])
                return false;
            ids[i] = own[i];
        }
        return true;
    }

    void SetOrderAt(const KNyxNode& node, const KNyxLayerElement& element, const KIds& order)
    {
        KPlaces* places = IsGiven() ? nullptr : FindPlaces(node);
        if (!places)
            return;
        const std::vector<bool> used = FindUsed(element, places->ids.size());
        while (places->ids.size() > order.size() && !used[places->ids.size() - 1])
            places->ids.pop_back();
        places->ids.resize(std::max(places->ids.size(), order.size()));
        std::ranges::copy(order, places->ids.begin());
    }

    struct KCountedNode
    {
        KNyxNode* node;
        bool isFixed;   // in the order of its materials
        bool isChanged; // since the last count
        KMaterials materials;
        std::unordered_map<uint64_t, size_t> present; // where it has them
    };

    /// An element whose indices are counted anew, and what they mean.
    struct KCountedElement
    {
        const KNyxLayerElement* element;
        LayerElementArrayProxyImp* materials;
        KPlacesOfNodes places = {};
        std::vector<bool> used = {};      // by place
        std::vector<size_t> columns = {}; // the same
        uint64_t lastFreeId = 0;

        uint64_t GetId(const KIds& ids, size_t place) const
        {
            return place < ids.size() && ids[place] ? ids[place] : lastFreeId - place;
        }
    };

    bool CanCount(const KNyxLayerElement& element)
    {
        return element.UsesIndexArray() && !element.GetIndexArray().IsInUse() && !mArray.IsInUse() &&
               !IsAnyLeaving() &&
               std::ranges::none_of(mPlaces, [](const auto& node) { return node.second.isOfClone; });
    }

    /// This one, and those whose indices count among the materials of the same nodes. It is alone if these
    /// must keep their order, as one does that begins with those a host has given to an element.
    std::vector<KCountedElement> FindCounted(const KNyxLayerElement& element, bool& mustKeepOrder,
                                             std::unordered_set<const KNyxNode*>& fixedNodes)
    {
        std::vector<KCountedElement> counted = {{&element, this}};
        bool isLayered = false, isAnyLayered = false;
        for (const KNyxLayerContainer* geometry :
             FindBoundGeometries(*const_cast<KNyxLayerContainer*>(mContainer))) {
            ForEachLayered(*geometry, [&](const KNyxLayerElement& other, auto& materials) {
                isAnyLayered = true;
                isLayered |= &materials == this;
                if (&materials == this)
                    return;
                if (materials.IsGiven()) {
                    fixedNodes.insert(materials.GetNode());
                    return;
                }
                mustKeepOrder |= !materials.CanCount(other);
                counted.push_back({&other, &materials});
            });
        }
        mustKeepOrder |= isAnyLayered && !isLayered;
        if (mustKeepOrder)
            counted.resize(1);
        return counted;
    }

    /// Where the index of each meaning may lie.
    static std::vector<KColumn> FindColumns(const KMeanings<uint64_t>& meanings,
                                            const std::vector<KCountedNode>& nodes, const KNyxNode* fixedNode)
    {
        std::vector<KColumn> columns(meanings.GetAll().size());
        const bool isAnyPartial = std::ranges::any_of(
            meanings.GetAll(), [&](const auto& one) { return one.size() < nodes.size(); });
        for (size_t i = 0; i < columns.size(); ++i) {
            KColumn& column = columns[i];
            column.nodes = isAnyPartial ? &meanings.GetAll()[i] : nullptr;
            for (const auto& [node, id] : meanings.GetAll()[i]) {
                const auto found = nodes[node].present.find(id);
                const size_t count = nodes[node].materials.size();
                if (found == nodes[node].present.end()) {
                    column.begin = std::max(column.begin, count);
                    continue;
                }
                const bool isFixed = nodes[node].isFixed || nodes[node].node == fixedNode;
                column.least = std::max(column.least, isFixed ? found->second : 0);
                column.end = std::min(column.end, isFixed ? found->second + 1 : count);
                column.present = column.present == SIZE_MAX ? found->second : column.present;
                if (meanings.FindFirst(node, id) != i)
                    column.end = 0; // another one has it
            }
            column.begin = std::max(column.begin, column.least);
        }
        return columns;
    }

    /// Nodes may have what a polygon shows at different places, or not at all. They take an order in which
    /// one index fits all. Where there is none, it fits those that have the material, or else it comes behind
    /// all, at least as long as the fixed node must keep its order.
    void FindOrder(const KNyxLayerElement& element, KPlacesOfNodes places, const KNyxNode* fixedNode)
    {
        bool mustKeepOrder = false;
        std::unordered_set<const KNyxNode*> fixedNodes;
        std::vector<KCountedElement> counted = FindCounted(element, mustKeepOrder, fixedNodes);
        std::vector<KCountedNode> nodes;
        std::unordered_set<const LayerElementArrayProxyImp*> known;
        std::unordered_set<uint64_t> knownNodes;
        for (KCountedElement& one : counted) {
            LayerElementArrayProxyImp& materials = *one.materials;
            known.insert(&materials);
            if (&materials != this) {
                materials.mNewcomers.clear();
                materials.TakePlacesOfSource();
            }
            one.places = &materials == this ? std::move(places) : materials.CollectPlaces();
            size_t placeCount = 0;
            for (int i = 0; KNyxNode* node = materials.GetNode(i); ++i) {
                const uint64_t id = node->GetUniqueID();
                placeCount = std::max(placeCount, one.places.at(id).ids.size());
                if (!knownNodes.insert(id).second)
                    continue;
                KCountedNode ofNode = {node,
                                       mustKeepOrder || fixedNodes.contains(node),
                                       materials.mPlaces.contains(id),
                                       GetConnected<KNyxSurfaceMaterial>(*node),
                                       {}};
                for (uint64_t material : GetIds(ofNode.materials))
                    ofNode.present.insert({material, ofNode.present.size()});
                nodes.push_back(std::move(ofNode));
            }
            one.used = FindUsed(*one.element, placeCount);
        }
        // The shortest lists leave the least choice, and nodes that have changed follow the others.
        std::ranges::stable_sort(nodes, {}, [](const KCountedNode& node) {
            return std::pair(node.materials.size(), node.isChanged);
        });

        KMeanings<uint64_t> meanings(nodes.size());
        size_t materialCount = 0;
        for (KCountedElement& one : counted) {
            std::vector<std::pair<size_t, const KIds*>> ofNodes;
            for (size_t i = 0; i < nodes.size(); ++i) {
                materialCount = std::max(materialCount, nodes[i].materials.size());
                if (const auto found = one.places.find(nodes[i].node->GetUniqueID());
                    found != one.places.end())
                    ofNodes.push_back({i, &found->second.ids});
            }
            one.columns.assign(one.used.size(), SIZE_MAX);
            one.lastFreeId = TakeFreeIds(one.used.size());
            for (size_t place = 0; place < one.used.size(); ++place) {
                if (!one.used[place])
                    continue;
                KMeanings<uint64_t>::KMeaning meaning;
                for (const auto& [node, ids] : ofNodes)
                    meaning.push_back({node, one.GetId(*ids, place)});
                one.columns[place] = meanings.Add(meaning);
            }
        }

        std::vector<KColumn> columns = FindColumns(meanings, nodes, fixedNode);
        const size_t missing = AssignIndices(columns, materialCount);
        if (missing > 0 && fixedNode) {
            std::vector<KColumn> others = FindColumns(meanings, nodes, nullptr);
            if (AssignIndices(others, materialCount) < missing) {
                mWaitsFor = fixedNode;
                if (std::ranges::all_of(counted, [=](const KCountedElement& one) {
                        const auto ofNode = one.places.find(fixedNode->GetUniqueID());
                        return ofNode == one.places.end() || ofNode->second.IsInOrder();
                    }))
                    return;
            }
        }
        if (missing > 0)
            AssignToThoseWhoHave(columns, materialCount, missing);

        std::vector<KMaterials> orders, rests;
        for (const KCountedNode& node : nodes) {
            orders.emplace_back(node.materials.size());
            rests.push_back(node.materials);
        }
        for (size_t i = 0; i < columns.size(); ++i) {
            for (const auto& [node, id] : meanings.GetAll()[i]) {
                if (const auto found = nodes[node].present.find(id);
                    found != nodes[node].present.end() && columns[i].index < orders[node].size())
                    orders[node][columns[i].index] = std::exchange(rests[node][found->second], nullptr);
            }
        }
        for (size_t i = 0; i < nodes.size(); ++i) {
            std::erase(rests[i], nullptr);
            FillFree(orders[i], rests[i]);
            if (orders[i] != nodes[i].materials)
                Order(*nodes[i].node, orders[i], known);
        }
        for (const KCountedElement& one : counted) {
            one.materials->SetIndices(one, nodes, orders, columns);
            one.materials->mIsInOrder = missing == 0;
            one.materials->mWaitsFor = mWaitsFor;
        }
    }

    /// The nodes have got an order in which these indices fit.
    void SetIndices(const KCountedElement& counted, const std::vector<KCountedNode>& nodes,
                    const std::vector<KMaterials>& orders, const std::vector<KColumn>& columns)
    {
        KPlacesOfNodes ownPlaces;
        std::vector<int> indices(counted.used.size(), -1);
        for (size_t place = 0; place < indices.size(); ++place) {
            if (counted.used[place])
                indices[place] = int(columns[counted.columns[place]].index);
        }
        const auto addIds = [&](KIds& ids, size_t count, auto getId) {
            for (size_t place = count; place-- > 0;) {
                if (!counted.used[place])
                    continue;
                const auto index = size_t(indices[place]);
                ids.resize(std::max(ids.size(), index + 1));
                ids[index] = getId(place);
            }
        };
        for (size_t i = 0; i < nodes.size(); ++i) {
            const uint64_t node = nodes[i].node->GetUniqueID();
            const auto places = counted.places.find(node);
            if (places == counted.places.end())
                continue;
            const KIds present = GetIds(orders[i]);
            KIds ids = present;
            addIds(ids, indices.size(),
                   [&](size_t place) { return counted.GetId(places->second.ids, place); });
            KeepPast(*nodes[i].node, places->second.past);
            if (ids != present)
                ownPlaces[node] = KPlaces(std::move(ids), places->second);
        }
        for (const auto& [node, absent] : mPlaces) { // which may come back
            if (counted.places.contains(node))
                continue;
            KIds ids;
            addIds(ids, std::min(indices.size(), absent.ids.size()),
                   [&](size_t place) { return absent.ids[place]; });
            ownPlaces[node] = KPlaces(std::move(ids), absent);
        }
        for (int& index : GetIndices(*counted.element))
            index = size_t(index) < indices.size() ? indices[size_t(index)] : -1;
        mPlaces = std::move(ownPlaces);
        mCountedAt = gMoveCount;
        mChangedNodes.clear();
        SetArrayCount(0);
        mShown.clear();
        if (!mPlaces.empty())
            WatchIndices(*counted.element);
    }

    KPlacesOfNodes CollectPlaces()
    {
        KPlacesOfNodes places;
        for (int i = 0; const KNyxNode* node = GetNode(i); ++i) {
            if (KPlaces* kept = FindPlaces(*node)) {
                kept->Update(*node);
                kept->EndLook();
                places[node->GetUniqueID()] = *kept;
            } else {
                places[node->GetUniqueID()] = KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(*node)));
            }
        }
        return places;
    }

    /// Whether any polygon has the material.
    static bool IsUsed(const KNyxLayerElement& element, const KIds& places, uint64_t id)
    {
        if (!element.UsesIndexArray())
            return true;
        return std::ranges::any_of(GetIndices(element), [&](int index) {
            return size_t(index) < places.size() && places[size_t(index)] == id;
        });
    }

    /// Which of the first places any index leads to.
    static std::vector<bool> FindUsed(const KNyxLayerElement& element, size_t count)
    {
        std::vector<bool> used(count, !element.UsesIndexArray());
        if (element.UsesIndexArray()) {
            for (int index : GetIndices(element)) {
                if (size_t(index) < count)
                    used[size_t(index)] = true;
            }
        }
        return used;
    }

    static std::unordered_set<uint64_t> GetUsedIds(const KIds& places, const std::vector<bool>& used)
    {
        std::unordered_set<uint64_t> ids;
        for (size_t place = 0; place < places.size(); ++place) {
            if (used[place])
                ids.insert(places[place]);
        }
        return ids;
    }

    /// Null for a node that shows its present materials.
    KPlaces* FindPlaces(const KNyxNode& node)
    {
        const auto found = mPlaces.find(node.GetUniqueID());
        if (found == mPlaces.end())
            return nullptr;
        KPlaces& places = found->second;
        if (!places.isShared || node.GetMaterialCount() == 0)
            return &places;
        places.isShared = false;
        const KNyxNode* alike = FindAlike(node); // its materials may have come after the geometry
        if (const KNyxLayerElement* element = alike ? FindElement() : nullptr)
            places = MakeShared(*alike, node, *element);
        if (places.members.empty()) {
            places = KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
            places.isNew = true;
        }
        return &places;
    }

    /// Nothing where the model shows its present materials.
    KPlaces MakeShared(const KNyxNode& model, const KNyxNode& node, const KNyxLayerElement& element)
    {
        const auto ofModel = mPlaces.find(model.GetUniqueID());
        KPlaces places = ofModel != mPlaces.end() ? ofModel->second : KPlaces();
        if (ofModel == mPlaces.end() || places.Update(model) == GetConnected<KNyxSurfaceMaterial>(model)) {
            places = {};
        } else {
            const auto isThere = [](KPlaces::EState state) { return state == KPlaces::eThere; };
            const auto lost =
                std::ranges::stable_partition(places.members, isThere, &KPlaces::KMember::state);
            const KIds ids = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
            if (std::ranges::none_of(ids, [&](uint64_t id) { return places.Knows(id); })) {
                const size_t presentCount = places.members.size() - lost.size();
                for (size_t i = 0; i < std::min(ids.size(), presentCount); ++i)
                    places.Replace(places.members[i].id, ids[i]);
            }
            places.past = {};
            MarkUnusedAnew(places, node, FindUsed(element, places.ids.size()));
        }
        places.isNew = true;
        return places;
    }

    /// The node of the geometry with most of this one's materials, best in their order. Null if none has any.
    const KNyxNode* FindAlike(const KNyxNode& node) const
    {
        const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(node);
        const std::unordered_set<const KNyxSurfaceMaterial*> own(materials.begin(), materials.end());
        const KNyxNode* alike = nullptr;
        std::unordered_set<const KNyxNode*> seen = {&node};
        size_t mostShared = 0;
        for (const KNyxSurfaceMaterial* material : materials) {
            // Of the thousands that may have a common material, the first ones tell enough.
            for (int i = 0; i < 100 && material->GetDstObject<KNyxNode>(i); ++i) {
                const KNyxNode* other = material->GetDstObject<KNyxNode>(i);
                if (!seen.insert(other).second || !mContainer->IsConnectedDstObject(other))
                    continue;
                const KMaterials ofOther = GetConnected<KNyxSurfaceMaterial>(*other);
                if (ofOther == materials)
                    return other;
                const auto shared =
                    size_t(std::ranges::count_if(ofOther, [&](auto* one) { return own.contains(one); }));
                if (shared > mostShared)
                    std::tie(alike, mostShared) = std::tuple(other, shared);
            }
        }
        return alike;
    }

    /// For places that may belong to another node or another moment.
    static void MarkUnusedAnew(KPlaces& places, const KNyxNode& node, const std::vector<bool>& used)
    {
        const std::unordered_set<uint64_t> usedIds = GetUsedIds(places.ids, used);
        const KIds ofNode = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
        const std::unordered_set<uint64_t> present(ofNode.begin(), ofNode.end());
        for (KPlaces::KMember& member : places.members)
            member.state = present.contains(member.id)   ? KPlaces::eThere
                           : usedIds.contains(member.id) ? KPlaces::eGone
                                                         : KPlaces::eGoneUnused;
        places.moves.clear();
        places.isNew = true;
        places.Update(node);
    }

    /// Before the first material leaves: those that came before it may replace some.
    void FindNewcomers(KPlaces& places, const KNyxNode& node, const KNyxLayerElement& element,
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
            unused.clear(); // those before it replace none
        }
        places.moves.insert(places.moves.begin(), unused.begin(), unused.end());
    }

    KPlaces& GetPlacesAt(const KNyxNode& node, const KNyxLayerElement& element)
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
        if (std::ranges::find(indices, int(places.ids.size())) != indices.end()) {
            const std::unordered_set<int> used(indices.begin(), indices.end());
            while (used.contains(int(places.ids.size())))
                places.AddFree();
        }
        return places;
    }

    void ShowGivenPlaces(const KNyxNode& node)
    {
        mGivenPlaces->ids.resize(std::max(mGivenPlaces->ids.size(), GetEntries().size()));
        const KMaterials present = mGivenPlaces->Update(node);
        for (size_t i = 0; i < std::min(present.size(), GetEntries().size()); ++i)
            GetEntries()[i] = present[i] ? present[i] : GetEntries()[i];
        Watch(GetEntries());
    }

    /// One that a host has given to the element leaves it together with the first node.
    KPlaces& TakeOutGiven(const KNyxSurfaceMaterial& material, const KNyxNode& node)
    {
        const KMaterials before(GetEntries().begin(), GetEntries().end());
        KWatchedPointers::Lock();
        if (!mGivenPlaces) {
            mGivenPlaces = KPlaces(GetIds(GetConnected<KNyxSurfaceMaterial>(node)));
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

    /// Whether its materials are those from the last look.
    bool IsInStep(const KNyxNode& node) const
    {
        return mShownNodeId == node.GetUniqueID() &&
               (mMoveCount == gMoveCount || mNodeUpdateId == node.GetUpdateId());
    }

    const KNyxLayerElement* FindElement() const
    {
        const KNyxLayerElement* found = nullptr;
        ForEachElement(*mContainer, [&](const KNyxLayerElement& element, auto& materials) {
            found = &materials == this ? &element : found;
        });
        return found;
    }

    /// The places of the node with most of this one's materials. Null if none has any.
    static const KPlaces* FindAlike(const KPlacesOfNodes& places, const KNyxNode& node)
    {
        const KIds ids = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
        const KPlaces* alike = nullptr;
        ptrdiff_t mostKnown = 0;
        for (const auto& [other, ofOther] : places) {
            const ptrdiff_t known =
                std::ranges::count_if(ids, [&](uint64_t id) { return ofOther.Knows(id); });
            if (known > mostKnown) {
                alike = &ofOther;
                mostKnown = known;
            }
        }
        return alike;
    }

    KNyxNode* GetNode(int index = 0) const
    {
        return mContainer ? mContainer->GetDstObject<KNyxNode>(index) : nullptr;
    }

    const KNyxLayerElementArray& mArray;
    // What the entries were filled with, and from which node as it was then
    KMaterials mShown;
    uint64_t mShownNodeId = UINT64_MAX;
    bool mIsCopy = false; // of what the node of another geometry had
    uint64_t mMoveCount = 0;
    int mNodeUpdateId = 0;
    KPlacesOfNodes mPlaces;                    // of those that have lost materials
    KNyxWeakPointer<KNyxNode> mNewNode;        // that may still get materials for places of another
    KNewcomers mNewcomers;                     // that have joined nodes since the last look
    std::unordered_map<uint64_t, KPast> mPast; // of nodes that show their present ones by now
    // The same for entries that a host has given, once one of them has left the first node
    std::optional<KPlaces> mGivenPlaces;
    uint64_t mCountedAt = 0;                              // when the indices were put in order
    const KNyxNode* mWaitsFor = nullptr;                  // to be done, which can't get another order yet
    std::vector<KNyxWeakPointer<KNyxNode>> mChangedNodes; // since then
    bool mIsInOrder = false;                              // at all nodes, then
    std::pair<KNyxWeakPointer<KNyxNode>, uint64_t>
        mLeaving; // the last material that was about to, and 0 later
    // Of a copy that no node has yet, when nodes of the source had lost materials
    KMaterials mSourceEntries;
    KPlacesOfNodes mSourcePlaces;
    KNyxWeakPointer<KNyxNode> mSourceNode;
    bool mCountsAmongNode = false; // another node shows its own materials
};

} // namespace

const KNyxLayerElementMaterial* FindMaterials(const KNyxLayerContainer& geometry)
{
    const KNyxLayer* layer = geometry.GetLayer(0, KNyxLayerElement::eMaterials);
    return layer ? layer->GetMaterials() : nullptr;
}

std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node)
{
    if (!element)
        return GetConnected<KNyxSurfaceMaterial>(node);
    const KNyxLockedArray<KNyxSurfaceMaterial* const> shown(element->GetDirectArray());
    auto* materials = LayerElementArrayProxyImp::Of(*element);
    const bool isOfNode = materials && !materials->IsGiven() &&
                          (node.GetMaterialCount() > 0 || materials->GetThoseOfOther().second.empty());
    return isOfNode ? materials->GetMaterialsAt(node) : KMaterials(shown.begin(), shown.end());
}

bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element)
{
    element.GetDirectArray().GetCount(); // lets it fill itself
    auto* materials = LayerElementArrayProxyImp::Of(element);
    return materials && materials->CountsAmongAll();
}

/// Calls the function with each element that shows materials of the node, and with its direct array.
template <class Function>
static void ForEachShowing(const KNyxNode& node, Function function)
{
    if (tIsExchanging)
        return;
    for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node))
        LayerElementArrayProxyImp::ForEachElement(*geometry, function);
}

void KeepPlacesOf(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    ++gMoveCount;
    BeginChange(node, true);
    ForEachShowing(node, [&](const KNyxLayerElement& element, auto& materials) {
        materials.TakePlacesOfSource();
        if (element.UsesIndexArray() && !materials.IsGiven() && GetIndices(element).empty())
            return; // nothing has a material yet
        materials.ForgetUnused();
        materials.KeepPlaceOf(material, node, element);
        materials.WatchIndices(element);
    });
}

void PrepareMaterialChange(const KNyxNode& node)
{
    ForEachShowing(node, [&](const KNyxLayerElement&, auto& materials) {
        materials.SettleNewNode(node);
        materials.ForgetUnused();
        materials.CountLater();
    });
}

void GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    ++gMoveCount;
    BeginChange(node, false);
    ForEachShowing(node, [&](const KNyxLayerElement& element, auto& materials) {
        materials.GivePlaceTo(material, node);
        if (KImportRun::GetNumber() == 0)
            materials.WatchIndices(element);
    });
}

std::vector<KNyxLayerContainer*> FindBoundGeometries(KNyxLayerContainer& first)
{
    std::vector<KNyxLayerContainer*> geometries = {&first};
    std::unordered_set<const KNyxObject*> known = {&first};
    for (size_t i = 0; i < geometries.size(); ++i) {
        for (int j = 0; const KNyxNode* node = geometries[i]->GetDstObject<KNyxNode>(j); ++j) {
            for (int k = 1; node->GetSrcObject<KNyxLayerContainer>(k) && known.insert(node).second;) {
                for (k = 0; KNyxLayerContainer* other = node->GetSrcObject<KNyxLayerContainer>(k); ++k) {
                    if (known.insert(other).second)
                        geometries.push_back(other);
                }
            }
        }
    }
    return geometries;
}

void PrepareNodeChange(KNyxLayerContainer& geometry, KNyxNode& node, bool isJoining)
{
    if (tIsExchanging)
        return;
    const KLoadedContent content(geometry);
    const KNyxNode* first = geometry.GetDstObject<KNyxNode>();
    const bool isAlone = isJoining ? !first : !geometry.GetDstObject<KNyxNode>(1);
    LayerElementArrayProxyImp::ForEachElement(
        geometry, [&](const KNyxLayerElement& element, auto& materials) {
            if (isJoining && materials.TakeUpPlaces(node, element)) // a clone has them before
                return;
            if (isJoining) {
                materials.CompareWithSource();
                materials.CountAnew(); // the node shows what the others do by now
            }
            materials.TakePlacesOfSource();
            materials.ForgetUnused();
            if (isAlone)
                materials.CountAmongPresent();
            if (!isJoining)
                materials.KeepAllPlacesOf(node, element);
            else if (!isAlone)
                materials.SharePlaces(node, element);
        });
    ++gMoveCount;
}

KMaterialsExchange::KMaterialsExchange() : mWasExchanging(std::exchange(tIsExchanging, true)) {}
KMaterialsExchange::~KMaterialsExchange() { tIsExchanging = mWasExchanging; }

bool OrderMaterials(KNyxNode& node, const std::vector<KNyxSurfaceMaterial*>& first)
{
    const KMaterialsExchange exchange;
    return ConnectFirst<KNyxSurfaceMaterial>(node, first);
}

void CopyShownMaterials(KNyxLayerElement& copy, const KNyxLayerElement& source)
{
    auto* to = LayerElementArrayProxyImp::Of(copy);
    auto* from = LayerElementArrayProxyImp::Of(source);
    if (to && from && to != from)
        to->ShowAs(*from, copy);
}

void NoteAddedTo(const KNyxNode& node)
{
    tSinceChange.addedTo = &node;
    if (!tSinceChange.isExchange && node.GetSrcObject<KNyxLayerContainer>())
        tAskedNode = &node;
}

void NoteAskedNode(const KNyxNode& node, int index)
{
    KSinceChange& since = tSinceChange;
    since.addedTo = nullptr;
    const KNyxNode* former = tAskedNode;
    const int formerIndex = std::exchange(since.askedIndex, index);
    const bool isNext = former == &node && index > 0 && index - 1 == formerIndex;
    if (!std::exchange(since.isAsked, true) || (former != &node && since.isListed)) {
        std::vector<std::pair<LayerElementArrayProxyImp*, LayerElementArrayProxyImp::KNewcomers::node_type>>
            kept;
        ForEachShowing(node, [&](const KNyxLayerElement&, auto& materials) {
            kept.push_back({&materials, materials.TakeOutNewcomers(node)});
        });
        ForEachShowing(node, [&](const KNyxLayerElement&, auto& materials) {
            if (!since.isListed && !materials.HasExchanged())
                return;
            for (const KNyxNode* fixed : {former, static_cast<const KNyxNode*>(nullptr)}) {
                tAskedNode = fixed;
                materials.CountAnew();
            }
        });
        for (auto& [materials, newcomers] : kept)
            materials->PutBack(std::move(newcomers));
    }
    since.isListed |= since.leftFrom && (isNext || (index == 0 && node.GetMaterialCount() == 1));
    tAskedNode = &node;
}

void CountIndicesAnew(const KNyxLayerElement& element)
{
    auto* materials = LayerElementArrayProxyImp::Of(element);
    if (materials)
        materials->CountAnew();
    if (!materials || !materials->HasPlaces())
        LayerElementArrayProxyImp::EndWatch(element);
}

void PrepareClone(const KNyxNode& original)
{
    tAskedNode = nullptr;
    ForEachShowing(original, [](const KNyxLayerElement&, auto& materials) { materials.CountAnew(); });
}

void ShowPresentMaterials(KNyxLayerElement& element)
{
    if (auto* materials = LayerElementArrayProxyImp::Of(element))
        materials->ShowPresent();
}

/// Those of the original, with its materials replaced by their clones.
static KPlaces MakePlaces(KPlaces places, const KNyxNode& original, const KFindClone& findClone)
{
    for (KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(original)) {
        if (const KNyxObject* clone = findClone(material))
            places.Replace(material->GetUniqueID(), clone->GetUniqueID());
    }
    places.isOfClone = true;
    return places;
}

void CopyPlaces(KNyxLayerElement& copy, const KNyxLayerElement& source, const KFindClone& findClone)
{
    auto* to = LayerElementArrayProxyImp::Of(copy);
    auto* from = LayerElementArrayProxyImp::Of(source);
    if (!to || !from)
        return;
    KPlacesOfNodes places = from->GetPlaces(), copied;
    for (int i = 0; KNyxNode* node = source.GetOwner()->GetDstObject<KNyxNode>(i); ++i) {
        if (const KNyxObject* nodeClone = findClone(node))
            copied[nodeClone->GetUniqueID()] = MakePlaces(places[node->GetUniqueID()], *node, findClone);
    }
    copy.GetIndexArray().CopyFrom(source.GetIndexArray()); // which the places belong to
    to->SetPlaces(copy, std::move(copied));
}

void CopyPlaces(KNyxNode& clone, const KNyxNode& original, const KFindClone& findClone)
{
    ForEachShowing(clone, [&](const KNyxLayerElement& element, auto& materials) {
        materials.EndClone(clone);
        if (element.GetOwner()->GetDstObject<KNyxNode>() == &clone ||
            !element.GetOwner()->IsConnectedDstObject(const_cast<KNyxNode*>(&original)))
            return;
        if (materials.CountsAmongAll())
            return;
        materials.SetPlacesAt(
            clone, MakePlaces(materials.GetPlaces()[original.GetUniqueID()], original, findClone), element);
        materials.EndClone(clone);
        materials.WatchIndices(element);
    });
}

/// Instead of a count of places.
constexpr int kThoseOfOther = -1;

bool WritePlaces(KNyxStream& stream, const KNyxLayerElement& element)
{
    auto* materials = LayerElementArrayProxyImp::Of(element);
    if (const auto [node, ofOther] =
            materials ? materials->GetThoseOfOther() : std::pair<uint64_t, KMaterials>();
        !ofOther.empty())
        return WriteNumber(stream, kThoseOfOther) && WriteNumber(stream, node);
    const KPlacesOfNodes places = materials ? materials->GetPlaces() : KPlacesOfNodes();
    bool isWritten = WriteNumber(stream, int(places.size()));
    const auto write = [&](const auto& elements) {
        return WriteElements(stream, elements.data(), int(elements.size()), sizeof(elements[0]));
    };
    for (const auto& [node, ofNode] : places)
        isWritten = isWritten && WriteNumber(stream, node) && write(ofNode.ids) && write(ofNode.members);
    return isWritten;
}

bool ReadPlaces(const KNyxStream& stream, KNyxLayerElement& element)
{
    int count = 0;
    if (!dynamic_cast<KNyxLayerElementMaterial*>(&element))
        return true;
    if (!ReadNumber(stream, count))
        return false;
    auto* materials = LayerElementArrayProxyImp::Of(element);
    if (uint64_t node = 0; count == kThoseOfOther) {
        const bool isRead = ReadNumber(stream, node);
        if (isRead && materials)
            materials->KeepThoseOf(node);
        return isRead;
    }
    KPlacesOfNodes places;
    for (int i = 0; i < count; ++i) {
        uint64_t node = 0;
        const auto read = [&](auto& elements) {
            return ReadElements(stream, sizeof(elements[0]), [&](int elementCount) {
                elements.resize(size_t(elementCount));
                return elements.data();
            });
        };
        if (!ReadNumber(stream, node) || !read(places[node].ids) || !read(places[node].members))
            return false;
    }
    if (materials) {
        if (count > 0)
            materials->SetPlaces(element, std::move(places));
        else
            materials->KeepGiven();
    }
    return true;
}

struct KKeptPlaces::KElement
{
    int layer;
    KNyxLayerElement::EReferenceMode mode;
    std::vector<int> indices;
    KPlacesOfNodes places;
    std::pair<uint64_t, KMaterials> ofOther;
};

struct KKeptPlaces::KNode
{
    KNyxWeakPointer<KNyxNode> node;
    KIds materials;
};

KKeptPlaces::KKeptPlaces(KNyxLayerContainer& geometry) : mGeometry(&geometry)
{
    tAskedNode = nullptr; // no program waits for the order of any node
    const KLoadedContent content(geometry);
    int materialCount = geometry.GetDstObject<KNyxNode>() ? 0 : INT_MAX; // nothing is done without a node
    bool isAnyPlain = false, isBound = false;
    for (int i = 0; const KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i) {
        materialCount = std::max(materialCount, node->GetMaterialCount());
        isAnyPlain |= node->GetMaterialCount() == 0;
        // Where other nodes have them too, an order for one of these geometries is one for all.
        const auto geometries = GetConnected<KNyxLayerContainer>(*node);
        isBound |= geometries.size() > 1 && std::ranges::any_of(geometries, [](auto* one) {
                       return one->template GetDstObject<KNyxNode>(1);
                   });
    }
    std::vector<int> layers;
    // Those without materials get those of the first one.
    bool isAnyChanged = isBound || (isAnyPlain && geometry.GetDstObject<KNyxNode>()->GetMaterialCount() > 0);
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        const KNyxLayerElementMaterial* element = layer->GetMaterials();
        const bool isInStep = element && CountsAmongNodeMaterials(*element);
        const auto* materials = element ? LayerElementArrayProxyImp::Of(*element) : nullptr;
        if (!materials || materials->IsGiven())
            continue;
        layers.push_back(i);
        // The host may add the materials that these wait for after the write.
        isAnyChanged |= !isInStep || std::ranges::any_of(KNyxLockedArray<const int>(element->GetIndexArray()),
                                                         [=](int index) { return index >= materialCount; });
    }
    if (!isAnyChanged)
        return;
    for (int layer : layers) {
        const KNyxLayerElementMaterial& element = *geometry.GetLayer(layer)->GetMaterials();
        const KNyxLockedArray<const int> indices(element.GetIndexArray());
        mElements.push_back({layer,
                             element.GetReferenceMode(),
                             {indices.begin(), indices.end()},
                             LayerElementArrayProxyImp::Of(element)->GetPlaces(),
                             LayerElementArrayProxyImp::Of(element)->GetThoseOfOther()});
    }
    mNewestId = KNyxObjectPtr<KNyxObject>(KNyxObject::Create(geometry.GetNyxSdkManager(), ""))->GetUniqueID();
    for (int i = 0; KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i)
        mNodes.push_back({node, GetIds(GetConnected<KNyxSurfaceMaterial>(*node))});
}

KKeptPlaces::~KKeptPlaces()
{
    for (const KNode& kept : mNodes) {
        if (!kept.node)
            continue;
        const KMaterialsExchange exchange;
        KMaterials materials(kept.materials.size());
        for (KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(*kept.node)) {
            const auto place = std::ranges::find(kept.materials, material->GetUniqueID());
            if (place != kept.materials.end()) {
                materials[size_t(place - kept.materials.begin())] = material;
                continue;
            }
            kept.node->DisconnectSrcObject(material);
            if (material->GetUniqueID() > mNewestId)
                material->Destroy(); // it stood for none
        }
        std::erase(materials, nullptr);
        OrderMaterials(*kept.node, materials);
    }
    if (!mGeometry || mElements.empty())
        return;
    const KLoadedContent content(*mGeometry);
    for (KElement& kept : mElements) {
        KNyxLayer* layer = mGeometry->GetLayer(kept.layer);
        KNyxLayerElementMaterial* element = layer ? layer->GetMaterials() : nullptr;
        if (!element)
            continue;
        element->SetReferenceMode(kept.mode);
        element->GetIndexArray().Resize(int(kept.indices.size()));
        if (const KNyxLockedArray<int> indices(element->GetIndexArray());
            indices.size() == kept.indices.size())
            std::ranges::copy(kept.indices, indices.begin());
        auto& materials = *LayerElementArrayProxyImp::Of(*element);
        materials.SetPlaces(*element, std::move(kept.places));
        if (!kept.ofOther.second.empty())
            materials.ShowThoseOf(kept.ofOther.first, std::move(kept.ofOther.second));
    }
}

KNyxLayerElementMaterial::LayerElementArrayProxy::LayerElementArrayProxy(ENyxType type)
    : KNyxLayerElementArrayTemplate<KNyxSurfaceMaterial*>(type)
{
    SetImplementation(new LayerElementArrayProxyImp(*this));
}

void KNyxLayerElementMaterial::LayerElementArrayProxy::SetContainer(KNyxLayerContainer* container)
{
    if (auto* materials = dynamic_cast<LayerElementArrayProxyImp*>(GetImplementation()))
        materials->SetContainer(container);
}

bool KNyxLayerElementMaterial::WasGivenMaterials() const
{
    auto* materials = LayerElementArrayProxyImp::Of(*this);
    return !materials || materials->IsGiven() || !materials->GetThoseOfOther().second.empty();
}

void KNyxLayerElementMaterial::AllocateArrays()
{
    KNyxLayerElementTemplate::AllocateArrays();
    mDirectArray = std::make_unique<LayerElementArrayProxy>(mDirectArray->GetValueType());
}

void KNyxLayerElementMaterial::SetOwner(KNyxLayerContainer* owner)
{
    KNyxLayerElementTemplate::SetOwner(owner);
    static_cast<LayerElementArrayProxy&>(*mDirectArray).SetContainer(owner);
}

void KNyxLayerElementMaterial::DropLostReferences(std::span<void*> references) const
{
    DropLost<KNyxSurfaceMaterial>(
        GetOwner(), {reinterpret_cast<KNyxSurfaceMaterial**>(references.data()), references.size()});
}

void KNyxLayerElementTexture::AllocateArrays()
{
    KNyxLayerElementTemplate::AllocateArrays();
    mDirectArray->SetImplementation(new KWatchedPointers<KNyxTexture>);
}

void KNyxLayerElementTexture::SetOwner(KNyxLayerContainer* owner)
{
    KNyxLayerElementTemplate::SetOwner(owner);
    if (auto* textures = dynamic_cast<KWatchedPointers<KNyxTexture>*>(mDirectArray->GetImplementation()))
        textures->SetContainer(owner);
}

void KNyxLayerElementTexture::DropLostReferences(std::span<void*> references) const
{
    DropLost<KNyxTexture>(GetOwner(),
                          {reinterpret_cast<KNyxTexture**>(references.data()), references.size()});
}

} // namespace nyxsdk_cm_infra
