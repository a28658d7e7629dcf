#include "nyxfilesdk/geometry/layers/material_indices.h"

#include "nyxfilesdk/documents/import_run.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <numeric>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

using KMaterials = std::vector<KNyxSurfaceMaterial*>;

/// A node whose materials were exchanged, or some of which have left.
struct KMaterialIndices::KChange
{
    bool HasFewer() const { return materials.size() < former.size(); }

    KNyxNode* node;
    KIds former, left;
    KMaterials materials;
    std::vector<int> places; // where each former place is now
};

namespace
{

std::vector<uint64_t> GetIds(const KMaterials& materials)
{
    std::vector<uint64_t> ids;
    for (const KNyxSurfaceMaterial* material : materials)
        ids.push_back(material->GetUniqueID());
    return ids;
}

std::vector<uint64_t> GetMaterialIds(const KNyxNode& node)
{
    return GetIds(GetConnected<KNyxSurfaceMaterial>(node));
}

template <class T>
bool BeginsWith(const std::vector<T>& all, const std::vector<T>& first)
{
    return std::ranges::mismatch(first, all).in1 == first.end();
}

/// Tells for each former place where it is now. Materials that are still there lead to their places, and
/// those that have left, in this order, to the new ones. Where these are too few, only places with polygons
/// get one, and the rest lie behind all materials: so the next ones that join get them.
std::vector<int> FindPlaces(const std::vector<uint64_t>& former, const std::vector<uint64_t>& leaving,
                            const std::vector<uint64_t>& present, const std::vector<bool>& used)
{
    std::unordered_map<uint64_t, int> newPlaces;
    for (size_t i = 0; i < present.size(); ++i)
        newPlaces.emplace(present[i], int(i));
    std::vector<int> places(std::max(former.size(), used.size()), -1);
    std::vector<size_t> left;
    size_t formerCount = 0; // among these
    for (size_t i = 0; i < places.size(); ++i) {
        if (const auto found = i < former.size() ? newPlaces.find(former[i]) : newPlaces.end();
            found != newPlaces.end()) {
            places[i] = found->second;
            newPlaces.erase(found);
        } else {
            left.push_back(i);
            formerCount += i < former.size();
        }
    }
    std::unordered_map<uint64_t, size_t> turns;
    for (uint64_t id : leaving)
        turns.emplace(id, turns.size());
    std::ranges::stable_sort(left, {}, [&](size_t place) {
        return place < former.size() ? turns.at(former[place]) : turns.size();
    });
    const bool areEnough = formerCount <= newPlaces.size();
    std::ranges::stable_partition(left, [&](size_t place) {
        return (areEnough && place < former.size()) || (place < used.size() && used[place]);
    });

    std::vector<int> next;
    for (const auto& [id, place] : newPlaces)
        next.push_back(place);
    std::ranges::sort(next);
    for (int behind = int(present.size()); next.size() < left.size(); ++behind)
        next.push_back(behind);
    for (size_t i = 0; i < left.size(); ++i)
        places[left[i]] = next[i];
    return places;
}

int GetNewPlace(const std::vector<int>& places, int place)
{
    return size_t(place) < places.size() ? places[size_t(place)] : place;
}

/// The materials in such an order that a node looks as before. One that was at a former place, or has taken
/// it, comes to where that place is from now on. The others stay where they are, as long as there is room.
KMaterials FindOrder(KMaterials materials, const std::vector<int>& places, const std::vector<int>& newPlaces)
{
    KMaterials ordered(materials.size());
    for (size_t i = 0; i < places.size(); ++i) {
        const auto from = size_t(places[i]), to = size_t(GetNewPlace(newPlaces, int(i)));
        if (from < materials.size() && to < ordered.size())
            ordered[to] = std::exchange(materials[from], nullptr);
    }
    for (size_t i = 0; i < materials.size(); ++i) {
        if (!ordered[i])
            ordered[i] = std::exchange(materials[i], nullptr);
    }
    auto free = ordered.begin();
    for (KNyxSurfaceMaterial* material : materials) {
        if (material)
            *(free = std::find(free, ordered.end(), nullptr)) = material;
    }
    return ordered;
}

} // namespace

void KMaterialIndices::KOrder::NoteLeft(const KIds& present)
{
    std::unordered_set<uint64_t> others(present.begin(), present.end());
    others.insert(left.begin(), left.end());
    std::ranges::copy_if(materials, std::back_inserter(left),
                         [&](uint64_t id) { return !others.contains(id); });
}

void KMaterialIndices::NoteChange(const KNyxNode& node, const KNyxObject& material,
                                  eNyxConnectEventType event)
{
    const KNyxLayerContainer* geometry = mElement.GetOwner();
    const bool isShared = geometry && geometry->GetDstObject<KNyxNode>(1);
    const auto former = mFormer.find(node.GetUniqueID());
    if (isShared && event == eConnecting && former == mFormer.end())
        Follow();
    else if (former != mFormer.end() && // the last exchange is complete when the next one begins
             (event == eConnecting ? former->second.isLosing
                                   : event == eDisconnecting && !std::ranges::count(former->second.materials,
                                                                                    material.GetUniqueID())))
        FollowExchange(node);
    if (event != eConnected) // also once one has left: a host may have looked meanwhile
        NoteOrder(node, event != eConnecting);
    // An exchange is complete in the call that ends it. But where one has left that no polygon has, the new
    // one may be for the next that leaves. Nodes that share the geometry get their order at once all the
    // same: the program may list them next.
    if ((event == eConnected || event == eDisconnected) && (isShared || !HasLostUnused(node)))
        FollowExchange(node);
}

void KMaterialIndices::NoteOrder(const KNyxNode& node, bool isLeaving)
{
    const auto [entry, isFirstChange] = mFormer.try_emplace(node.GetUniqueID());
    KOrder& order = entry->second;
    if (isFirstChange) {
        if (auto grown = mGrown.extract(entry->first))
            order = std::move(grown.mapped());
        else
            order = {const_cast<KNyxNode*>(&node), GetMaterialIds(node), {}};
    }
    if (!isLeaving && order.isLosing)
        order.NoteLeft(GetMaterialIds(node));
    order.isLosing = isLeaving;
    const auto count = size_t(node.GetMaterialCount());
    if (!isLeaving || count <= order.materials.size())
        return;
    // Those that polygons have got since are not new.
    if (KIds present = GetMaterialIds(node); BeginsWith(present, order.materials)) {
        present.resize(std::clamp(FindUsed(count).size(), order.materials.size(), count));
        order.materials = std::move(present);
    }
}

std::vector<bool> KMaterialIndices::FindUsed(size_t materialCount) const
{
    std::vector<bool> used(materialCount + GetIndices().size()); // a file may say anything
    size_t count = 0;
    for (int index : GetIndices()) {
        if (size_t(index) < used.size()) {
            used[size_t(index)] = true;
            count = std::max(count, size_t(index) + 1);
        }
    }
    used.resize(count);
    return used;
}

void KMaterialIndices::Follow()
{
    if (!mFormer.empty() && !IsLocked())
        FollowOrders(std::exchange(mFormer, {}));
}

bool KMaterialIndices::HasLostUnused(const KNyxNode& node) const
{
    const auto former = mFormer.find(node.GetUniqueID());
    if (former == mFormer.end() || former->second.materials.size() != size_t(node.GetMaterialCount()))
        return false;
    const KIds present = GetMaterialIds(node);
    const std::unordered_set<uint64_t> all(present.begin(), present.end());
    const std::vector<bool> used = FindUsed(present.size());
    for (size_t i = 0; i < present.size(); ++i) {
        if (!all.contains(former->second.materials[i]) && (i >= used.size() || !used[i]))
            return true;
    }
    return false;
}

void KMaterialIndices::FollowExchange(const KNyxNode& node)
{
    const auto former = mFormer.find(node.GetUniqueID());
    if (former == mFormer.end() || former->second.materials.size() != size_t(node.GetMaterialCount()) ||
        IsLocked())
        return;
    KOrders orders;
    orders.insert(mFormer.extract(former));
    FollowOrders(std::move(orders));
}

void KMaterialIndices::FollowOrders(KOrders orders)
{
    const KNyxLayerContainer* geometry = mElement.GetOwner();
    if (!geometry || !mElement.UsesIndexArray() || !CountsAmongNodeMaterials(mElement))
        return;
    std::vector<KChange> changes;
    size_t mostMaterials = 0;
    for (auto& [id, order] : orders) {
        KNyxNode* node = order.node;
        if (!node)
            continue;
        const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(*node);
        KIds present = GetIds(materials);
        if (BeginsWith(present, order.materials)) {
            if (!order.materials.empty()) // else it is a new list, and all belong to it
                mGrown[id] = {node, std::move(order.materials), {}};
            continue;
        }
        order.NoteLeft(present);
        mostMaterials = std::max(mostMaterials, order.materials.size());
        if (present.size() > order.materials.size()) {
            present.resize(order.materials.size());
            mGrown[id] = {node, std::move(present), {}};
        }
        changes.push_back({node, std::move(order.materials), std::move(order.left), materials, {}});
    }
    if (changes.empty())
        return;
    const std::vector<bool> used = FindUsed(mostMaterials);
    for (KChange& change : changes)
        change.places = FindPlaces(change.former, change.left, GetIds(change.materials), used);
    if (geometry->GetDstObject<KNyxNode>(1))
        return FollowTogether(*geometry, changes, used);
    for (int& index : GetIndices())
        index = GetNewPlace(changes[0].places, index);
}

void KMaterialIndices::FollowTogether(const KNyxLayerContainer& geometry, std::vector<KChange>& changes,
                                      const std::vector<bool>& used)
{
    // Where nodes have fewer materials than before, the one with the fewest decides.
    const KChange* fewest = nullptr;
    for (const KChange& change : changes) {
        if (change.HasFewer() && (!fewest || change.materials.size() < fewest->materials.size()))
            fewest = &change;
    }
    std::vector<int> newPlaces;
    for (size_t i = 0; fewest && newPlaces.empty() && i < used.size(); ++i) {
        if (used[i] && fewest->places[i] != int(i))
            newPlaces = fewest->places;
    }
    for (int& index : newPlaces.empty() ? std::span<int>() : GetIndices())
        index = GetNewPlace(newPlaces, index);

    KOrders others = std::exchange(mFormer, {}); // they have not exchanged all yet
    std::unordered_set<const KNyxNode*> ordered;
    for (const KChange& change : changes) {
        OrderMaterials(*change.node, FindOrder(change.materials, change.places, newPlaces));
        ordered.insert(change.node);
    }
    for (int i = 0; KNyxNode* next = newPlaces.empty() ? nullptr : geometry.GetDstObject<KNyxNode>(i); ++i) {
        const KNyxWeakPointer<KNyxNode> node = next; // null for one that is ending
        if (!node || ordered.contains(node))
            continue;
        const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(*node);
        std::vector<int> places(materials.size());
        std::iota(places.begin(), places.end(), 0);
        OrderMaterials(*node, FindOrder(materials, places, newPlaces));
    }
    // The indices count among the new orders, in which new materials are still the last ones.
    for (auto& [id, former] : std::exchange(mFormer, std::move(others))) {
        KIds present = GetMaterialIds(*former.node);
        present.resize(std::min(present.size(), former.materials.size()));
        mGrown[id] = {former.node, std::move(present), {}};
    }
}

void KMaterialIndices::Settle()
{
    Follow();
    mGrown.clear();
}

void KMaterialIndices::ForgetOrder()
{
    mFormer.clear();
    mGrown.clear();
}

// Changes of nodes

void OrderMaterials(KNyxNode& node, const std::vector<KNyxSurfaceMaterial*>& first)
{
    if (std::ranges::mismatch(first, GetConnected<KNyxSurfaceMaterial>(node)).in1 == first.end())
        return;
    ForEachMaterialIndices(node, [&](KMaterialIndices& indices) { indices.NoteOrder(node); });
    ConnectFirst<KNyxSurfaceMaterial>(node, first);
}

void NoteMaterialChange(const KNyxNode& node, const KNyxObject& material, eNyxConnectEventType event)
{
    if (KImportRun::IsActive()) // the indices of a file count among all that it brings
        return;
    for (int i = 0; auto* geometry = node.GetSrcObject<KNyxLayerContainer>(i); ++i) {
        if (!geometry->ContentIsLoaded())
            geometry->ContentLoad();
        ForEachMaterialIndices(*geometry,
                               [&](KMaterialIndices& indices) { indices.NoteChange(node, material, event); });
    }
}

} // namespace nyxsdk_cm_infra
