#pragma once

#include "nyxfilesdk/geometry/layers/common_order.h"
#include "nyxfilesdk/geometry/layers/material_changes.h"
#include "nyxfilesdk/geometry/layers/material_places.h"
#include "nyxfilesdk/geometry/layers/node_meanings.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/geometry/layers/watched_pointers.h"

#include <map>
#include <memory>
#include <optional>

namespace nyxsdk_cm_infra
{

inline std::span<int> GetIndices(const KNyxLayerElement& element)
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
    void Lock() override
    {
        CountIndicesAnew(mElement);
        tSinceChange.isIndexRead = true;
    }
    void LockToWrite() override
    {
        if (tSinceChange.addedTo)
            tAskedNode = tSinceChange.addedTo;
        CountIndicesAnew(mElement);
    }
    void Written(int first, int end) override;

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
    static LayerElementArrayProxyImp* Of(const KNyxLayerElement& element);
    void Lock() override;
    void Unlock() override;

    /// Whether the entries are others than those taken from the node. A write access alone doesn't tell:
    /// hosts also read through operator[].
    bool IsGiven() const;

    /// Entries that were just read are those that a host has given, also where the node has the same.
    void KeepGiven();

    /// What the indices mean at the node.
    KMaterials GetMaterialsAt(const KNyxNode& node);

    /// Whether the indices count among the present materials of each node, also of one that has none any
    /// more.
    bool CountsAmongAll(bool mayLackAll = false);

    /// After a copy of the entries and indices.
    void ShowAs(LayerElementArrayProxyImp& source, KNyxLayerElement& copy);

    /// A polygon has got this index, by which a program sees a material at each node that has one there. From
    /// now on it stands for these, also where one that has left might still come back.
    void TakeSeen(int index);

    /// Materials that have left don't count any more once the host has given others to their polygons.
    void ForgetUnused();

    /// Another material is about to join or leave the node. What is clear by now stays so.
    void SettleReplaced(const KNyxNode& node);

    /// The material is about to leave the node.
    void KeepPlaceOf(const KNyxSurfaceMaterial& material, const KNyxNode& node,
                     const KNyxLayerElement& element);

    /// The material has joined the node.
    void GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node);

    /// The node has been cloned with its materials: they came to replace none.
    void EndClone(const KNyxNode& node);

    /// The node is about to give up the geometry. It may come back, with its materials in another order.
    void KeepAllPlacesOf(const KNyxNode& node, const KNyxLayerElement& element);

    /// It may still get its materials, or others than it has.
    void NoteJoining(const KNyxNode& node);
    void NoteLeaving(const KNyxNode& node);
    /// A program has read the indices, and goes by these from now on.
    void ForgetFormerOrders()
    {
        mFormerOrders.clear();
        mNewNode = nullptr;
    }
    void SetPlacesAt(const KNyxNode& node, KPlaces places, const KNyxLayerElement& element);

    /// Whether places are known of a node that gets the geometry (again).
    bool TakeUpPlaces(const KNyxNode& node, const KNyxLayerElement& element);

    /// Nothing for materials that a host has given to the element: they are the same for all nodes.
    KPlacesOfNodes GetPresentPlaces();

    /// Also those of nodes that have given up the geometry and may get it back.
    KPlacesOfNodes GetPlaces();
    void SetPlaces(const KNyxLayerElement& element, KPlacesOfNodes places);

    /// What the element of a copied geometry shows as long as the first node has no materials. Else nothing.
    std::pair<uint64_t, KMaterials> GetThoseOfOther();
    void ShowThoseOf(uint64_t nodeId, KMaterials materials);

    /// For entries that were just read.
    void KeepThoseOf(uint64_t nodeId) { ShowThoseOf(nodeId, {GetEntries().begin(), GetEntries().end()}); }

    /// From now on the indices count among the present materials of each node.
    void ShowPresent();

    /// Until somebody looks at them and finds that no node has lost any materials.
    static void WatchIndices(const KNyxLayerElement& element);
    static void EndWatch(const KNyxLayerElement& element);

    /// The last node that has the geometry is about to give it up.
    void CountAmongPresent(const KNyxNode& last);

    /// Somebody is about to look at the indices or the entries. From now on the indices count among the
    /// present materials of each node, as far as nodes don't differ in what they have lost. Where the node
    /// that a program has looked at would need another order, all waits.
    void CountAnew();

    /// Lets the materials of the node begin with these. Elements that are not counted now follow later.
    static void Order(KNyxNode& node, const KMaterials& materials,
                      const std::unordered_set<const LayerElementArrayProxyImp*>& counted);

    /// Others may fit once the node has changed or ended.
    void CountLater() { mCountedAt = 0; }
    void CountAllLater()
    {
        mCountedAt = 0;
        mIsInOrder = false;
    }

    /// Whether nodes have got as many materials as they have lost, and nothing else has happened.
    bool HasExchanged() const;
    using KNewcomers = std::unordered_map<uint64_t, std::unordered_set<uint64_t>>; // by node

    /// Those of a node that has lost none yet may still replace some, also when others are put in order.
    KNewcomers::node_type TakeOutNewcomers(const KNyxNode& node);
    void PutBack(KNewcomers::node_type newcomers) { mNewcomers.insert(std::move(newcomers)); }

    /// A node is about to get the copy. Where that of the source has changed its materials since, the new one
    /// may have got them from there.
    void CompareWithSource();

    /// A node of the source that gets the copy goes on with its own materials, and so does one that has some
    /// of the same. Others show the copied ones, unless the indices count among the node's.
    void TakePlacesOfSource();
    bool HasChanged() const { return !mChangedNodes.empty(); } // since somebody looked
    bool HasPlaces() const { return HasOwnPlaces() || mSourcePlaces; }
    bool HasOwnPlaces() const { return !mPlaces.empty(); }

private:
    using KSharedPlaces = std::shared_ptr<const KPlacesOfNodes>;
    static KSharedPlaces Share(KPlacesOfNodes places);
    KSharedPlaces GetPlacesForCopy();

    /// Of a node that has given up the geometry since, or got another order from the library.
    struct KFormerOrder
    {
        uint64_t node;
        KIds places;     // what the indices would mean there by now
        uint64_t number; // of all former orders
    };

    static bool IsCopied(const KNyxSurfaceMaterial* entry, const KNyxSurfaceMaterial* source);
    static KWatchedIndices* GetWatched(const KNyxLayerElement& element);
    void KeepFormerOrder(const KNyxNode& node, const KIds& materials, const KIds& places);

    /// A new node with just the materials of another one, in an order that a program may have listed there,
    /// shows the same.
    void FindAnother();
    void ShowAsAnother();
    KIds GetIdsAt(const KNyxNode& node); // none for one that has never had the geometry
    static void SetImplementation(const KNyxLayerElement& element, LayerElementArrayImp* indices);

    /// The node comes back with none of the materials that it had, but with one for each index.
    static bool HasOthersForAll(const KPlaces& places, const KNyxNode& node, const KNyxLayerElement& element);

    /// A listener looks before the material has left.
    bool IsAnyLeaving();

    /// The node may show other materials by now, or the same in another order.
    void NoteChange(const KNyxNode& node);
    void KeepPast(const KNyxNode& node, const KPast& past);

    /// Asks only those that have changed since the last count: thousands may have the geometry.
    bool IsStillInOrder(const KNyxNode* fixedNode);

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

    /// The other materials, which no polygon has, come in between in their order.
    static void FillFree(KMaterials& order, const KMaterials& others);

    /// A node that shares geometries has exchanged materials. Where the new ones can come where the former
    /// ones were, for all its elements, nothing changes for other nodes.
    bool OrderAlone(KNyxNode& node);

    /// Adds what polygons have there. Returns false if another element has something else at the same place,
    /// or if nobody may change the order now.
    bool AddUsedAt(const KNyxNode& node, const KNyxLayerElement& element, KIds& ids);
    void SetOrderAt(const KNyxNode& node, const KNyxLayerElement& element, const KIds& order);
    struct KCountedNode;
    struct KCountedElement;
    bool CanCount(const KNyxLayerElement& element);

    /// This one, and those whose indices count among the materials of the same nodes. It is alone if these
    /// must keep their order, as one does that begins with those a host has given to an element.
    std::vector<KCountedElement> FindCounted(const KNyxLayerElement& element, bool& mustKeepOrder,
                                             std::unordered_set<const KNyxNode*>& fixedNodes);

    /// Where the index of each meaning may lie, at all nodes or only at the fixed one, if that has it.
    static std::vector<KColumn> FindColumns(const KMeanings<uint64_t>& meanings,
                                            const std::vector<KCountedNode>& nodes, const KNyxNode* fixedNode,
                                            bool isForItAlone = false);

    /// Nodes may have what a polygon shows at different places, or not at all. They take an order in which
    /// one index fits all. Where there is none, it fits those that have the material, or else it comes behind
    /// all, at least as long as the fixed node must keep its order.
    void FindOrder(const KNyxLayerElement& element, KPlacesOfNodes places, const KNyxNode* fixedNode);

    /// The nodes have got an order in which these indices fit.
    void SetIndices(const KCountedElement& counted, const std::vector<KCountedNode>& nodes,
                    const std::vector<KMaterials>& orders, const std::vector<KColumn>& columns);
    KPlacesOfNodes CollectPlaces();
    KPlaces GetPresentPlacesAt(const KNyxNode& node);

    /// Whether any polygon has the material.
    static bool IsUsed(const KNyxLayerElement& element, const KIds& places, uint64_t id);

    /// Which of the first places any index leads to.
    static std::vector<bool> FindUsed(const KNyxLayerElement& element, size_t count);
    static std::unordered_set<uint64_t> GetUsedIds(const KIds& places, const std::vector<bool>& used);

    /// Null for a node that shows its present materials.
    KPlaces* FindPlaces(const KNyxNode& node);

    /// For places that may belong to another node or another moment.
    static void MarkUnusedAnew(KPlaces& places, const KNyxNode& node, const std::vector<bool>& used);

    /// Before the first material leaves: those that came before it may replace some.
    void FindNewcomers(KPlaces& places, const KNyxNode& node, const KNyxLayerElement& element,
                       const KNyxSurfaceMaterial& leaving) const;
    KPlaces& GetPlacesAt(const KNyxNode& node, const KNyxLayerElement& element);
    void ShowGivenPlaces(const KNyxNode& node);

    /// One that a host has given to the element leaves it together with the first node.
    KPlaces& TakeOutGiven(const KNyxSurfaceMaterial& material, const KNyxNode& node);

    /// Whether its materials are those from the last look.
    bool IsInStep(const KNyxNode& node) const;
    const KNyxLayerElement* FindElement() const;

    /// The places of the node with most of this one's materials. Null if none has any.
    static const KPlaces* FindAlike(const KPlacesOfNodes& places, const KNyxNode& node);
    KNyxNode* GetNode(int index = 0) const;
    const KNyxLayerElementArray& mArray;

    // What the entries were filled with, and from which node as it was then
    KMaterials mShown;
    uint64_t mShownNodeId = UINT64_MAX;
    bool mIsCopy = false; // of what the node of another geometry had
    uint64_t mMoveCount = 0;
    int mNodeUpdateId = 0;
    KPlacesOfNodes mPlaces;                     // of those that have lost materials
    KNyxWeakPointer<KNyxNode> mNewNode;         // the last one that got the geometry
    bool mIsFilling = false;                    // none is being exchanged there
    KIds mPlacesOfAnother;                      // which it shows as long as nothing else happens
    std::map<KIds, KFormerOrder> mFormerOrders; // by the materials, since a program has read the indices
    KNewcomers mNewcomers;                      // that have joined nodes since the last look
    std::unordered_map<uint64_t, KPast> mPast;  // of nodes that show their present ones by now

    // The same for entries that a host has given, once one of them has left the first node
    std::optional<KPlaces> mGivenPlaces;
    uint64_t mCountedAt = 0;                              // when the indices were put in order
    const KNyxNode* mWaitsFor = nullptr;                  // to be done, which can't get another order yet
    std::vector<KNyxWeakPointer<KNyxNode>> mChangedNodes; // since then
    bool mShowsOthers = false;                            // at nodes that have lost theirs
    bool mIsInOrder = false;                              // at all nodes, then
    bool mWasWritten = false; // by a host, since the last node has got the geometry from another one
    std::pair<KNyxWeakPointer<KNyxNode>, uint64_t>
        mLeaving;                // the last material that was about to, and 0 later
    KSharedPlaces mCopiedPlaces; // those of the last copy, for the next one as long as nothing moves
    uint64_t mCopiedAt = 0;

    // Of a copy that no node has yet, when nodes of the source had lost materials
    KMaterials mSourceEntries;
    KSharedPlaces mSourcePlaces; // null for none
    KNyxWeakPointer<KNyxNode> mSourceNode;
    bool mCountsAmongNode = false; // another node shows its own materials
};

} // namespace nyxsdk_cm_infra
