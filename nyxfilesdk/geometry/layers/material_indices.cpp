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

/// A node whose materials have changed, other than by new ones at the end.
struct KMaterialIndices::KChange
{
    bool HasFewer() const { return materials.size() < former.size(); }

    KNyxNode* node;
    KIds former, left;
    KMaterials materials;
    std::vector<int> newIndices; // for each former one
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

/// The new index for each former one. A material that is still there has its present index. New materials
/// replace those that have left, in the order in which these left. If there are too few, they replace the
/// materials that polygons use, and all others get indices behind the last material.
std::vector<int> FindNewIndices(const std::vector<uint64_t>& former, const std::vector<uint64_t>& leaving,
                                const std::vector<uint64_t>& present, const std::vector<bool>& used)
{
    std::unordered_map<uint64_t, int> newcomers; // all materials, until the loop takes the former ones out
    for (size_t i = 0; i < present.size(); ++i)
        newcomers.emplace(present[i], int(i));
    std::vector<int> indices(std::max(former.size(), used.size()), -1);
    std::vector<size_t> left; // former indices without a material now
    size_t leftCount = 0;     // of the materials that had these indices: some had none
    for (size_t i = 0; i < indices.size(); ++i) {
        if (const auto found = i < former.size() ? newcomers.find(former[i]) : newcomers.end();
            found != newcomers.end()) {
            indices[i] = found->second;
            newcomers.erase(found);
        } else {
            left.push_back(i);
            leftCount += i < former.size();
        }
    }
    std::unordered_map<uint64_t, size_t> turns; // the order in which they left
    for (uint64_t id : leaving)
        turns.emplace(id, turns.size());
    std::ranges::stable_sort(left, {}, [&](size_t index) {
        return index < former.size() ? turns.at(former[index]) : turns.size();
    });
    const bool areEnough = leftCount <= newcomers.size();
    std::ranges::stable_partition(left, [&](size_t index) {
        return (areEnough && index < former.size()) || (index < used.size() && used[index]);
    });

    std::vector<int> next;
    for (const auto& [id, index] : newcomers)
        next.push_back(index);
    std::ranges::sort(next);
    for (int behind = int(present.size()); next.size() < left.size(); ++behind)
        next.push_back(behind);
    for (size_t i = 0; i < left.size(); ++i)
        indices[left[i]] = next[i];
    return indices;
}

int GetNewIndex(const std::vector<int>& newIndices, int index)
{
    return size_t(index) < newIndices.size() ? newIndices[size_t(index)] : index;
}

/// The order of a node's materials that fits the new indices. Takes for each former index the present one.
/// Further materials stay where they are if they can.
KMaterials FindOrder(KMaterials materials, std::span<const int> indices, const std::vector<int>& newIndices)
{
    KMaterials ordered(materials.size());
    for (size_t i = 0; i < indices.size(); ++i) {
        const auto from = size_t(indices[i]), to = size_t(GetNewIndex(newIndices, int(i)));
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
    const bool isFirstChange = former == mFormer.end();
    auto isNew = [&] { return !std::ranges::count(former->second.materials, material.GetUniqueID()); };
    if (isFirstChange && event == eConnecting && isShared)
        Follow();
    // The last exchange is complete if a material joins after a loss, or if a new material leaves again.
    else if (!isFirstChange &&
             ((event == eConnecting && former->second.isLosing) || (event == eDisconnecting && isNew())))
        FollowExchange(node);
    if (event != eConnected) // also after one has left: the host may have read the indices meanwhile
        NoteOrder(node, event != eConnecting);
    // Follow as soon as a new material has replaced another. But if that was used by no polygon, the new one
    // may be meant for the next that leaves, so wait. Nodes that share the geometry never wait, since the
    // program may list their materials next.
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
    // Materials that polygons use by now are no longer new.
    if (KIds present = GetMaterialIds(node); BeginsWith(present, order.materials)) {
        present.resize(std::clamp(FindUsed(count).size(), order.materials.size(), count));
        order.materials = std::move(present);
    }
}

std::vector<bool> KMaterialIndices::FindUsed(size_t materialCount) const
{
    std::vector<bool> used(materialCount + GetIndices().size()); // higher indices come from damaged files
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
            if (!order.materials.empty()) // the first materials of a node replace no others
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
        change.newIndices = FindNewIndices(change.former, change.left, GetIds(change.materials), used);
    if (geometry->GetDstObject<KNyxNode>(1))
        return FollowTogether(*geometry, changes, used);
    for (int& index : GetIndices())
        index = GetNewIndex(changes[0].newIndices, index);
}

void KMaterialIndices::FollowTogether(const KNyxLayerContainer& geometry, std::vector<KChange>& changes,
                                      const std::vector<bool>& used)
{
    // The indices change only for a node that has fewer materials than before: for the one with the fewest.
    const KChange* fewest = nullptr;
    for (const KChange& change : changes) {
        if (change.HasFewer() && (!fewest || change.materials.size() < fewest->materials.size()))
            fewest = &change;
    }
    std::vector<int> newIndices;
    for (size_t i = 0; fewest && newIndices.empty() && i < used.size(); ++i) {
        if (used[i] && fewest->newIndices[i] != int(i))
            newIndices = fewest->newIndices;
    }
    for (int& index : newIndices.empty() ? std::span<int>() : GetIndices())
        index = GetNewIndex(newIndices, index);

    KOrders others = std::exchange(mFormer, {}); // nodes in the middle of an exchange
    std::unordered_set<const KNyxNode*> ordered;
    for (const KChange& change : changes) {
        OrderMaterials(*change.node, FindOrder(change.materials, change.newIndices, newIndices));
        ordered.insert(change.node);
    }
    for (int i = 0; KNyxNode* next = newIndices.empty() ? nullptr : geometry.GetDstObject<KNyxNode>(i); ++i) {
        const KNyxWeakPointer<KNyxNode> node = next; // null for a node that is ending
        if (!node || ordered.contains(node))
            continue;
        const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(*node);
        std::vector<int> indices(materials.size());
        std::iota(indices.begin(), indices.end(), 0);
        OrderMaterials(*node, FindOrder(materials, indices, newIndices));
    }
    // The indices fit the new orders. New materials are still the last ones there.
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
    if (KImportRun::IsActive()) // the indices in a file fit the materials in the file
        return;
    for (int i = 0; auto* geometry = node.GetSrcObject<KNyxLayerContainer>(i); ++i) {
        if (!geometry->ContentIsLoaded())
            geometry->ContentLoad();
        ForEachMaterialIndices(*geometry,
                               [&](KMaterialIndices& indices) { indices.NoteChange(node, material, event); });
    }
}

} // namespace nyxsdk_cm_infra
