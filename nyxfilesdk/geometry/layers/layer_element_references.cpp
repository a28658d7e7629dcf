#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/layer_container.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/geometry/layers/written_indices.h"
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

using KMaterials = std::vector<KNyxSurfaceMaterial*>;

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

bool Contains(const KMaterials& sorted, KNyxSurfaceMaterial* material)
{
    return std::binary_search(sorted.begin(), sorted.end(), material);
}

constinit thread_local bool tIsExchanging = false;

/// How often materials have joined and left nodes. An element that was in step before one did so need not
/// look at all the others of its node.
constinit std::atomic<uint64_t> gMoveCount = 0;

/// The materials that indices of an element mean at a node, by their ids. Those that the node doesn't have
/// left it, and others may take their places.
using KPlaces = std::vector<uint64_t>;
using KPlacesOfNodes = std::unordered_map<uint64_t, KPlaces>; // by the ids of nodes

/// Marks the id of a material that no polygon had when it left. New ones take its place last.
constexpr uint64_t kUnused = uint64_t(1) << 63;
uint64_t GetId(uint64_t marked) { return marked & ~kUnused; }

KPlaces GetIds(const KMaterials& materials)
{
    KPlaces ids;
    for (const KNyxSurfaceMaterial* material : materials)
        ids.push_back(material->GetUniqueID());
    return ids;
}

/// Gives new materials of the node the free places, and those behind these. Returns null for each that is
/// still free.
KMaterials PlaceMaterials(KPlaces& places, const KNyxNode& node)
{
    const KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(node);
    std::unordered_map<uint64_t, KNyxSurfaceMaterial*> byId;
    for (KNyxSurfaceMaterial* material : ofNode)
        byId[material->GetUniqueID()] = material;
    for (uint64_t& id : places)
        id = byId.contains(GetId(id)) ? GetId(id) : id;
    const std::unordered_set<uint64_t> known(places.begin(), places.end());
    uint64_t mark = 0;
    size_t next = 0;
    for (uint64_t id : GetIds(ofNode)) {
        if (known.contains(id))
            continue;
        while (next < places.size() && (byId.contains(places[next]) || (places[next] & kUnused) != mark)) {
            if (++next == places.size() && std::exchange(mark, kUnused) == 0)
                next = 0;
        }
        places.resize(std::max(places.size(), next + 1));
        if (const uint64_t former = std::exchange(places[next], id))
            std::ranges::replace(places, former, id);
    }
    KMaterials materials;
    for (uint64_t id : places)
        materials.push_back(byId.contains(id) ? byId[id] : nullptr);
    return materials;
}

/// Keeps an array of materials and those of the container's first node in step.
class LayerElementArrayProxyImp : public KWatchedPointers<KNyxSurfaceMaterial>
{
public:
    explicit LayerElementArrayProxyImp(const KNyxLayerElementArray& array) : mArray(array) {}

    /// Null for elements of other kinds.
    static LayerElementArrayProxyImp* Of(const KNyxLayerElement& element)
    {
        return dynamic_cast<LayerElementArrayProxyImp*>(element.GetDirectArray().GetImplementation());
    }

    void Lock() override
    {
        TakePlacesOfSource();
        if (ShowsFormerNode()) {
            SetArrayCount(0);
            mShown.clear();
        }
        KWatchedPointers::Lock();
        KNyxNode* node = Update();
        if (GetArrayCount() > 0)
            return;
        if (!mShown.empty()) // somebody has emptied it
            ShowPresent();
        mFreePlaces.clear();
        mIsNew = false;
        if (!node)
            return;
        if (auto kept = mOtherNodes.extract(node->GetUniqueID())) {
            mShown = PlaceMaterials(kept.mapped(), *node);
            for (size_t i = 0; i < mShown.size(); ++i) {
                if (!mShown[i])
                    mFreePlaces.push_back({(kept.mapped()[i] & kUnused) != 0, i, GetId(kept.mapped()[i])});
            }
        } else {
            mShown = GetConnected<KNyxSurfaceMaterial>(*node);
        }
        if (!Prepare(int(mShown.size())))
            return;
        mShownNodeId = node->GetUniqueID();
        std::ranges::copy(mShown, GetEntries().begin());
        Watch(GetEntries());
    }

    /// Whether the entries are others than those taken from the node. A write access alone doesn't tell:
    /// hosts also read through operator[].
    bool IsGiven() const
    {
        const auto isTaken = [](const auto* entry, const auto* shown) { return !entry || entry == shown; };
        return GetArrayCount() > 0 && !std::ranges::equal(GetEntries(), mShown, isTaken);
    }

    bool IsTakenFrom(const KNyxNode& node) const { return !IsGiven() && mShownNodeId == node.GetUniqueID(); }

    /// Whether it would take the same entries from these materials of a node once more.
    bool CountsAmong(const KMaterials& nodeMaterials) const
    {
        return !IsGiven() && std::ranges::mismatch(GetEntries(), nodeMaterials).in1 == GetEntries().end();
    }

    /// The same for the present node.
    bool CountsAmongPresent() const
    {
        const KNyxNode* node = GetNode();
        return node ? CountsAmong(GetConnected<KNyxSurfaceMaterial>(*node)) : !IsGiven();
    }

    /// After a copy of the entries.
    void ShowAs(LayerElementArrayProxyImp& source)
    {
        if (source.CountsAmongPresent()) {
            mShown = source.mShown;
            mShownNodeId = source.mShownNodeId;
        }
        if (!source.CountsAmongAll()) {
            mSourceEntries.assign(GetEntries().begin(), GetEntries().end());
            mSourcePlaces = source.GetPlaces();
        }
    }

    void Unlock() override
    {
        KNyxNode* node = Update();
        if (node && OrderMaterials(*node, {GetEntries().begin(), GetEntries().end()}))
            Remember(*node);
    }

    /// The material is about to leave the first node. The count is that from before.
    void KeepPlacesOf(KNyxSurfaceMaterial& material, const KNyxLayerElement& element, uint64_t moveCount)
    {
        if (const KNyxNode& node = *GetNode();
            mNodeId == node.GetUniqueID() && (mMoveCount == moveCount || mNodeUpdateId == node.GetUpdateId()))
            mMoveCount = moveCount + 1;
        // One that is ending becomes null with the next look.
        const bool isFilled = GetArrayCount() > 0 && !ShowsFormerNode();
        KMaterials before(GetEntries().begin(), GetEntries().end());
        Lock();
        if (!isFilled)
            before = mShown;
        for (size_t i = 0; i < GetEntries().size(); ++i) {
            const auto hadMaterial = [&](const auto& materials) {
                return i < materials.size() && materials[i] == &material;
            };
            if (!hadMaterial(GetEntries()) && !hadMaterial(before) && !hadMaterial(mShown))
                continue;
            GetEntries()[i] = nullptr;
            if (i < mShown.size() && mShown[i] == &material)
                mShown[i] = nullptr;
            const bool isUnused =
                element.UsesIndexArray() && !GetNode(1) && !KWrittenIndices::Of(element).Contains(int(i));
            mFreePlaces.push_back({isUnused, i, material.GetUniqueID()});
        }
        std::erase(mNodeMaterials, &material);
        // Once all have left, a host may add as many in the same order.
        for (KFreePlace& free : mFreePlaces)
            free.isUnused = free.isUnused && !mNodeMaterials.empty();
    }

    /// The material has joined the first node. The count is that from before.
    void GivePlaceTo(KNyxSurfaceMaterial& material, uint64_t moveCount)
    {
        if (mMoveCount != moveCount || mNodeId != GetNode()->GetUniqueID() || GetArrayCount() == 0 ||
            ShowsFormerNode() || Contains(mNodeMaterials, &material))
            return Lock();
        KWatchedPointers::Lock();
        mMoveCount = moveCount + 1;
        mNodeMaterials.insert(std::ranges::upper_bound(mNodeMaterials, &material), &material);
        FillFreePlaces({&material});
    }

    /// A material is about to leave a node that is not the first one. Those that joined the node while the
    /// mesh was stored away get their places before.
    void KeepPlacesAt(const KNyxNode& node)
    {
        if (!IsGiven() && !FillPlacesAt(node))
            mOtherNodes[node.GetUniqueID()] = GetIds(GetConnected<KNyxSurfaceMaterial>(node));
    }

    void SetPlacesAt(const KNyxNode& node, KPlaces places)
    {
        if (!IsGiven())
            mOtherNodes[node.GetUniqueID()] = std::move(places);
    }

    /// What the indices mean at a node that has got or lost materials and is not the first one.
    std::optional<KMaterials> FillPlacesAt(const KNyxNode& node)
    {
        const auto places = mOtherNodes.find(node.GetUniqueID());
        if (places == mOtherNodes.end() || IsGiven())
            return std::nullopt;
        return PlaceMaterials(places->second, node);
    }

    /// Whether the indices count among the present materials of each node.
    bool CountsAmongAll()
    {
        for (int i = 1; const KNyxNode* node = mOtherNodes.empty() ? nullptr : GetNode(i); ++i) {
            if (const auto materials = FillPlacesAt(*node);
                materials && *materials != GetConnected<KNyxSurfaceMaterial>(*node))
                return false;
        }
        return CountsAmongPresent();
    }

    /// Nothing for materials that a host has given to the element: they are the same for all nodes.
    KPlacesOfNodes GetPlaces()
    {
        Lock();
        KPlacesOfNodes places;
        for (int i = 0; const KNyxNode* node = IsGiven() ? nullptr : GetNode(i); ++i) {
            KPlaces& ids = places[node->GetUniqueID()];
            const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(*node);
            const KPlaces ofNode = GetIds(materials);
            if (const auto kept = mOtherNodes.find(node->GetUniqueID()); kept != mOtherNodes.end()) {
                PlaceMaterials(kept->second, *node); // one may just have joined it
                ids = kept->second;
            } else if (!IsTakenFrom(*node)) {
                ids = ofNode;
            } else {
                for (size_t place = 0; place < GetEntries().size(); ++place) {
                    KNyxSurfaceMaterial* material = GetEntries()[place];
                    // One that is ending is null already, but has yet to leave the node.
                    if (KNyxSurfaceMaterial* shown = mShown[place]; !material && shown)
                        material = std::ranges::count(materials, shown) ? shown : nullptr;
                    ids.push_back(material ? material->GetUniqueID() : 0);
                }
                for (const KFreePlace& free : mFreePlaces) {
                    if (free.place < ids.size() && ids[free.place] == 0)
                        ids[free.place] = free.formerId | (free.isUnused ? kUnused : 0);
                }
                const std::unordered_set<uint64_t> known(ids.begin(), ids.end());
                std::ranges::copy_if(ofNode, std::back_inserter(ids),
                                     [&](uint64_t id) { return !known.contains(id); });
            }
        }
        return places;
    }

    void SetPlaces(const KNyxLayerElement& element, KPlacesOfNodes places)
    {
        ShowPresent();
        mOtherNodes = std::move(places);
        for (int i = 0; const KNyxNode* node = GetNode(i); ++i) {
            const auto kept = mOtherNodes.find(node->GetUniqueID());
            if (kept != mOtherNodes.end() && kept->second == GetIds(GetConnected<KNyxSurfaceMaterial>(*node)))
                mOtherNodes.erase(kept);
        }
        if (!mOtherNodes.empty())
            RememberIndices(element);
    }

    /// From now on the indices count among the present materials of each node.
    void ShowPresent()
    {
        SetArrayCount(0);
        mShown.clear();
        mOtherNodes.clear();
        mHasIndices = false;
    }

    void RememberIndices(const KNyxLayerElement& element)
    {
        mHasIndices = element.UsesIndexArray();
        if (mHasIndices)
            KWrittenIndices::Of(element).Remember();
    }

    /// Indices that the host has written since count among the present materials. Then the others do as well.
    void FollowIndices(const KNyxLayerElement& element)
    {
        TakePlacesOfSource();
        if (!mHasIndices || IsGiven() || mArray.IsInUse())
            return;
        KWrittenIndices& indices = KWrittenIndices::Of(element);
        if (!indices.IsAnyWritten())
            return;
        const KPlacesOfNodes places = GetPlaces();
        if (places.empty())
            return;
        std::vector<bool> leadsElsewhere;
        std::vector<int> present = GetPresentIndices(places, leadsElsewhere);
        int materialCount = 0;
        for (int i = 0; const KNyxNode* node = GetNode(i); ++i)
            materialCount = std::max(materialCount, node->GetMaterialCount());
        const std::vector<bool> written = indices.GetWritten(materialCount, leadsElsewhere);
        std::vector<bool> isKept(present.size());
        for (size_t i = 0; i < written.size(); ++i) {
            if (const size_t index = size_t(indices.GetValues()[i]); !written[i] && index < isKept.size())
                isKept[index] = true;
        }
        KPlacesOfNodes ownPlaces = FitToNodes(places, isKept, materialCount, present);
        for (size_t i = 0; i < written.size(); ++i) {
            if (int& index = indices.GetValues()[i]; !written[i])
                index = size_t(index) < present.size() ? present[size_t(index)] : -1;
        }
        if (ownPlaces.empty())
            ShowPresent();
        else
            SetPlaces(element, std::move(ownPlaces));
    }

    bool HasIndices() const { return mHasIndices; }

    /// For materials that join the node. What it has not looked at yet needs none.
    bool HasPlaces() const { return !mFreePlaces.empty() || mIsNew || (GetArrayCount() > 0 && !IsGiven()); }

private:
    /// Ordered as new materials take them.
    struct KFreePlace
    {
        bool isUnused; // no polygon had it
        size_t place;
        uint64_t formerId;
        auto operator<=>(const KFreePlace&) const = default;
    };

    /// For each place, the index of its material among the present ones of the node. Free places come behind
    /// them, for the next materials that join the node. Where nodes differ, the first one with a material
    /// there counts. Also tells which places now have another index at any node.
    std::vector<int> GetPresentIndices(const KPlacesOfNodes& places, std::vector<bool>& isMoved) const
    {
        std::vector<int> indices;
        KPlaces free;
        int count = 0;
        for (int i = 0; const KNyxNode* node = GetNode(i); ++i) {
            const KPlaces ofNode = GetIds(GetConnected<KNyxSurfaceMaterial>(*node));
            count = std::max(count, int(ofNode.size()));
            std::unordered_map<uint64_t, int> present;
            for (size_t j = 0; j < ofNode.size(); ++j)
                present[ofNode[j]] = int(j);
            const KPlaces& ids = places.at(node->GetUniqueID());
            indices.resize(std::max(indices.size(), ids.size()), -1);
            free.resize(indices.size());
            isMoved.resize(indices.size());
            for (size_t j = 0; j < ids.size(); ++j) {
                if (const auto found = present.find(ids[j]); found != present.end()) {
                    indices[j] = indices[j] < 0 ? found->second : indices[j];
                    isMoved[j] = isMoved[j] || found->second != int(j);
                }
                free[j] = free[j] ? free[j] : ids[j];
            }
        }
        std::unordered_map<uint64_t, int> next;
        for (size_t i = 0; i < indices.size(); ++i) {
            if (indices[i] < 0 && !(free[i] & kUnused))
                indices[i] = next.try_emplace(free[i], count + int(next.size())).first->second;
        }
        return indices;
    }

    /// Where nodes have lost different materials, no present index may stand for what each of them shows at a
    /// place. Then such places come behind all present materials, and the result tells what they mean.
    KPlacesOfNodes FitToNodes(const KPlacesOfNodes& former, const std::vector<bool>& isKept,
                              int materialCount, std::vector<int>& indices) const
    {
        if (!GetNode(1))
            return {};
        struct KShown
        {
            const KPlaces& former;
            KPlaces present;
            std::unordered_set<uint64_t> ids{present.begin(), present.end()};
            bool Has(uint64_t id) const { return ids.contains(id); }
        };
        std::unordered_map<uint64_t, KShown> nodes;
        for (int i = 0; const KNyxNode* node = GetNode(i); ++i) {
            const uint64_t id = node->GetUniqueID();
            nodes.insert({id, {former.at(id), GetIds(GetConnected<KNyxSurfaceMaterial>(*node))}});
        }
        // Places that no material had wait for one each.
        const auto makeFreeId = [](size_t place) { return GetId(UINT64_MAX - place); };
        const auto getId = [&](const KShown& shown, size_t place) {
            return place < shown.former.size() && shown.former[place] ? shown.former[place]
                                                                      : makeFreeId(place);
        };
        const auto fits = [&](size_t place) {
            return std::ranges::all_of(nodes, [&](const auto& node) {
                const KShown& shown = node.second;
                const uint64_t id = getId(shown, place);
                const size_t index = size_t(indices[place]);
                return index < shown.present.size() ? shown.present[index] == id : !shown.Has(id);
            });
        };
        std::vector<size_t> kept;
        for (size_t place = 0; place < isKept.size(); ++place) {
            if (isKept[place])
                kept.push_back(place);
        }
        if (std::ranges::all_of(kept, fits))
            return {};

        std::erase_if(kept, [&](size_t place) { return indices[place] < materialCount && fits(place); });
        KPlacesOfNodes places;
        for (const auto& [node, shown] : nodes) {
            KPlaces& ids = places[node] = shown.present;
            // The next materials that join the node come to the places of those that it has lost.
            for (size_t place : kept) {
                if (const uint64_t id = getId(shown, place);
                    ids.size() < size_t(materialCount) && !shown.Has(id))
                    ids.push_back(id);
            }
            while (ids.size() < size_t(materialCount))
                ids.push_back(makeFreeId(isKept.size() + ids.size()));
            for (size_t place : kept)
                ids.push_back(getId(shown, place));
        }
        for (size_t i = 0; i < kept.size(); ++i)
            indices[kept[i]] = materialCount + int(i);
        return places;
    }

    /// A node of the source that gets the copy goes on with its own materials. Others show the copied ones.
    void TakePlacesOfSource()
    {
        const KNyxNode* node = mSourcePlaces.empty() || mArray.IsInUse() ? nullptr : GetNode();
        if (!node)
            return;
        KPlacesOfNodes places = std::exchange(mSourcePlaces, {});
        const KMaterials copied = std::exchange(mSourceEntries, {});
        const auto isCopied = [](const auto* entry, const auto* source) { return !entry || entry == source; };
        if (!places.contains(node->GetUniqueID()) || !std::ranges::equal(GetEntries(), copied, isCopied))
            return;
        for (int i = 0; const KNyxLayer* layer = mContainer->GetLayer(i); ++i) {
            if (const KNyxLayerElement* element = layer->GetMaterials(); element && Of(*element) == this)
                return SetPlaces(*element, std::move(places));
        }
    }

    KNyxNode* GetNode(int index = 0) const
    {
        return mContainer ? mContainer->GetDstObject<KNyxNode>(index) : nullptr;
    }

    /// What was only taken from another node gives way to the materials of the present one.
    bool ShowsFormerNode() const
    {
        const KNyxNode* node = GetNode();
        return node && node->GetUniqueID() != mShownNodeId && !IsGiven() && node->GetMaterialCount() > 0 &&
               !mArray.IsInUse();
    }

    void Remember(const KNyxNode& node)
    {
        mNodeId = node.GetUniqueID();
        mMoveCount = gMoveCount;
        mNodeUpdateId = node.GetUpdateId();
        mNodeMaterials = GetConnected<KNyxSurfaceMaterial>(node);
        std::sort(mNodeMaterials.begin(), mNodeMaterials.end());
    }

    /// Takes note of the materials that have joined or left the node since the last time. Returns the node.
    KNyxNode* Update()
    {
        KNyxNode* node = GetNode();
        if (!node)
            return nullptr;
        if (mNodeId != node->GetUniqueID()) {
            Remember(*node);
            mFreePlaces.clear();
            mIsNew = false;
        } else if (mMoveCount != gMoveCount && mNodeUpdateId != node->GetUpdateId()) {
            const KMaterials old = std::move(mNodeMaterials);
            Remember(*node);
            const auto hasLeft = [&](KNyxSurfaceMaterial* material) {
                return Contains(old, material) && !Contains(mNodeMaterials, material);
            };
            std::ranges::replace_if(mShown, hasLeft, nullptr);
            std::ranges::replace_if(GetEntries(), hasLeft, nullptr);
            if (HasPlaces()) {
                KMaterials joined = GetConnected<KNyxSurfaceMaterial>(*node);
                std::erase_if(joined, [&](KNyxSurfaceMaterial* material) { return Contains(old, material); });
                FillFreePlaces(joined);
            }
        }
        return node;
    }

    /// Gives the new materials of the node the places of those that have left, then those behind all others.
    /// One that comes back gets its own again.
    void FillFreePlaces(const KMaterials& joined)
    {
        std::erase_if(mFreePlaces, [this](const KFreePlace& free) {
            return free.place >= GetEntries().size() || GetEntries()[free.place];
        });
        mIsNew = !GetEntries().empty() && (mIsNew || mFreePlaces.size() == GetEntries().size());
        const bool isShown = GetArrayCount() > 0 && !IsGiven(); // else the next look takes them all
        for (KNyxSurfaceMaterial* material : joined) {
            if (FillPlaces(material->GetUniqueID(), material))
                continue;
            if (!mFreePlaces.empty())
                FillPlaces(std::ranges::min(mFreePlaces).formerId, material);
            else if ((mIsNew || isShown) && !mArray.IsInUse() && AddMultiple(1))
                FillPlace(GetEntries().size() - 1, material);
        }
    }

    bool FillPlaces(uint64_t formerId, KNyxSurfaceMaterial* material)
    {
        return std::erase_if(mFreePlaces, [&](const KFreePlace& free) {
                   if (free.formerId == formerId)
                       FillPlace(free.place, material);
                   return free.formerId == formerId;
               }) > 0;
    }

    void FillPlace(size_t place, KNyxSurfaceMaterial* material)
    {
        if (mShown.size() == place)
            mShown.push_back(nullptr);
        if (place < mShown.size() && !mShown[place])
            mShown[place] = material;
        GetEntries()[place] = material;
        Watch(GetEntries().subspan(place, 1));
    }

    const KNyxLayerElementArray& mArray;
    // What the entries were filled with, and from which node
    KMaterials mShown;
    uint64_t mShownNodeId = UINT64_MAX;
    // The node as it was at the last access
    uint64_t mNodeId = UINT64_MAX;
    uint64_t mMoveCount = 0;
    int mNodeUpdateId = 0;
    KMaterials mNodeMaterials;           // sorted by address
    std::vector<KFreePlace> mFreePlaces; // of materials that have left the node
    bool mIsNew = false;                 // once all had left: it takes all that have come since
    bool mHasIndices = false;            // remembers those of the element, when one of them left last
    KPlacesOfNodes mOtherNodes;          // that have lost materials
    // Of a copy that no node has yet, when nodes of the source had lost materials
    KMaterials mSourceEntries;
    KPlacesOfNodes mSourcePlaces;
};

} // namespace

std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node)
{
    KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(node);
    if (!element || !element->UsesDirectArray())
        return ofNode;
    FollowWrittenIndices(*element);
    const KNyxLockedArray<KNyxSurfaceMaterial* const> shown(element->GetDirectArray());
    auto* materials = LayerElementArrayProxyImp::Of(*element);
    if (auto places = materials ? materials->FillPlacesAt(node) : std::nullopt)
        return *std::move(places);
    const bool isOfNode = materials && (materials->CountsAmong(ofNode) ||
                                        (!materials->IsGiven() && !materials->IsTakenFrom(node)));
    return isOfNode ? ofNode : KMaterials(shown.begin(), shown.end());
}

bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element)
{
    FollowWrittenIndices(element);
    element.GetDirectArray().GetCount(); // lets it fill itself
    auto* materials = LayerElementArrayProxyImp::Of(element);
    return materials && materials->CountsAmongAll();
}

/// Calls the function with each element that shows materials of the node, with its direct array, and with
/// whether the node is the first one that has the geometry.
template <class Function>
static void ForEachShowing(KNyxNode& node, Function function)
{
    if (tIsExchanging)
        return;
    for (KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node)) {
        const bool isFirstNode = geometry->GetDstObject<KNyxNode>() == &node;
        for (int i = 0; i < geometry->GetLayerCount(); ++i) {
            const KNyxLayerElementMaterial* element = geometry->GetLayer(i)->GetMaterials();
            if (auto* materials =
                    element && element->UsesDirectArray() ? LayerElementArrayProxyImp::Of(*element) : nullptr)
                function(*element, *materials, isFirstNode);
        }
    }
}

void KeepPlacesOf(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    const uint64_t moveCount = gMoveCount++;
    ForEachShowing(node, [&](const KNyxLayerElement& element, auto& materials, bool isFirstNode) {
        materials.FollowIndices(element);
        if (element.UsesIndexArray() && !materials.IsGiven() &&
            element.GetIndexArray().GetImplementation()->GetArrayCount() == 0)
            return; // nothing has a material yet
        if (isFirstNode)
            materials.KeepPlacesOf(material, element, moveCount);
        else
            materials.KeepPlacesAt(node);
        if (isFirstNode || !materials.HasIndices())
            materials.RememberIndices(element);
    });
}

void GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    const uint64_t moveCount = gMoveCount++;
    ForEachShowing(node, [&](const KNyxLayerElement& element, auto& materials, bool isFirstNode) {
        materials.FollowIndices(element);
        if (!isFirstNode)
            materials.FillPlacesAt(node);
        else if (materials.HasPlaces())
            materials.GivePlaceTo(material, moveCount);
    });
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
    if (to && from)
        to->ShowAs(*from);
}

void FollowWrittenIndices(const KNyxLayerElement& element)
{
    if (auto* materials = LayerElementArrayProxyImp::Of(element))
        materials->FollowIndices(element);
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
            std::ranges::replace(places, material->GetUniqueID(), clone->GetUniqueID());
    }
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
    to->SetPlaces(copy, std::move(copied));
}

void CopyPlaces(KNyxNode& clone, const KNyxNode& original, const KFindClone& findClone)
{
    ForEachShowing(clone, [&](const KNyxLayerElement& element, auto& materials, bool isFirstNode) {
        if (isFirstNode || !element.GetOwner()->IsConnectedDstObject(const_cast<KNyxNode*>(&original)))
            return;
        materials.FollowIndices(element);
        if (materials.CountsAmongAll())
            return;
        materials.SetPlacesAt(clone,
                              MakePlaces(materials.GetPlaces()[original.GetUniqueID()], original, findClone));
        if (!materials.HasIndices())
            materials.RememberIndices(element);
    });
}

bool WritePlaces(KNyxStream& stream, const KNyxLayerElement& element)
{
    auto* materials = LayerElementArrayProxyImp::Of(element);
    const KPlacesOfNodes places = materials ? materials->GetPlaces() : KPlacesOfNodes();
    bool isWritten = WriteNumber(stream, int(places.size()));
    for (const auto& [node, ids] : places)
        isWritten = isWritten && WriteNumber(stream, node) &&
                    WriteElements(stream, ids.data(), int(ids.size()), sizeof(uint64_t));
    return isWritten;
}

bool ReadPlaces(const KNyxStream& stream, KNyxLayerElement& element)
{
    int count = 0;
    if (!dynamic_cast<KNyxLayerElementMaterial*>(&element))
        return true;
    if (!ReadNumber(stream, count))
        return false;
    KPlacesOfNodes places;
    for (int i = 0; i < count; ++i) {
        uint64_t node = 0;
        if (!ReadNumber(stream, node) || !ReadElements(stream, sizeof(uint64_t), [&](int idCount) {
                places[node].resize(size_t(idCount));
                return places[node].data();
            }))
            return false;
    }
    if (auto* materials = LayerElementArrayProxyImp::Of(element); materials && count > 0)
        materials->SetPlaces(element, std::move(places));
    return true;
}

struct KKeptPlaces::KElement
{
    int layer;
    KNyxLayerElement::EReferenceMode mode;
    std::vector<int> indices;
    KPlacesOfNodes places;
};

struct KKeptPlaces::KNode
{
    KNyxWeakPointer<KNyxNode> node;
    KPlaces materials;
};

KKeptPlaces::KKeptPlaces(KNyxLayerContainer& geometry) : mGeometry(&geometry)
{
    const KLoadedContent content(geometry);
    int materialCount = geometry.GetDstObject<KNyxNode>() ? 0 : INT_MAX; // nothing is done without a node
    for (int i = 0; const KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i)
        materialCount = std::max(materialCount, node->GetMaterialCount());
    std::vector<int> layers;
    bool isAnyChanged = false;
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        const KNyxLayerElementMaterial* element = layer->GetMaterials();
        const bool isInStep = element && CountsAmongNodeMaterials(*element);
        if (!element || element->WasGivenMaterials())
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
                             LayerElementArrayProxyImp::Of(element)->GetPlaces()});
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
        LayerElementArrayProxyImp::Of(*element)->SetPlaces(*element, std::move(kept.places));
    }
}

KIndicesChange::~KIndicesChange()
{
    if (auto* materials = LayerElementArrayProxyImp::Of(mElement); materials && materials->HasIndices())
        materials->RememberIndices(mElement);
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
    const auto* materials = LayerElementArrayProxyImp::Of(*this);
    return !materials || materials->IsGiven();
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
