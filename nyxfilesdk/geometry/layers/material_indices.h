#pragma once

#include "nyxfilesdk/geometry/layers/layer_container.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The indices of a material element: for each polygon, the index of its material in the node. They follow
/// when the node's materials change, so that polygons keep theirs. A new material replaces one that has left:
///
///     wood, glass     with indices 0 1 1
///     node->RemoveMaterial(wood), node->AddMaterial(steel)
///     glass, steel    with indices 1 0 0
///
/// This happens when the node has as many materials again, or when the indices are read. Polygons for which
/// there is no new material get the index that the next new one will have, behind the last material.
class KMaterialIndices : public LayerElementArrayImp
{
public:
    explicit KMaterialIndices(const KNyxLayerElementMaterial& element)
        : LayerElementArrayImp(sizeof(int)), mElement(element)
    {}

    void Lock() override { Follow(); }

    /// Must be called before and after a material joins the node or leaves it.
    void NoteChange(const KNyxNode& node, const KNyxObject& material, eNyxConnectEventType event);
    /// Must be called before the node's materials get another order.
    void NoteOrder(const KNyxNode& node, bool isLeaving = false);
    /// Adapts the indices to the present materials of all nodes.
    void Follow();
    /// The same. Materials that are there by now will not replace others that leave later.
    void Settle();
    /// The indices fit the present materials as they are.
    void ForgetOrder();

private:
    using KIds = std::vector<uint64_t>;
    struct KOrder
    {
        /// Notes materials that have left since the last call, in the order of their indices.
        void NoteLeft(const KIds& present);

        KNyxWeakPointer<KNyxNode> node;
        KIds materials;        // the former list, which the indices fit
        KIds left;             // those that have left it, in this order
        bool isLosing = false; // whether a material left in the last change
    };
    using KOrders = std::map<uint64_t, KOrder>; // by the ids of the nodes
    struct KChange;

    std::span<int> GetIndices() const { return {static_cast<int*>(GetArray()), size_t(GetArrayCount())}; }
    bool IsLocked() const
    {
        const auto& array = mElement.GetIndexArray();
        return array.IsWriteLocked() || array.GetReadLockCount() > 0;
    }
    /// Whether a material has left that no polygon used.
    bool HasLostUnused(const KNyxNode& node) const;
    /// Adapts the indices if the node has as many materials again as before its last changes.
    void FollowExchange(const KNyxNode& node);
    void FollowOrders(KOrders orders);
    /// For each index up to the highest: whether polygons use it.
    std::vector<bool> FindUsed(size_t materialCount) const;
    /// For a geometry with several nodes: also reorders the materials of nodes that the indices don't fit.
    void FollowTogether(const KNyxLayerContainer& geometry, std::vector<KChange>& changes,
                        const std::vector<bool>& used);

    const KNyxLayerElementMaterial& mElement;
    KOrders mFormer; // of nodes whose materials have changed since the indices last followed
    KOrders mGrown;  // of nodes that only got new materials: these can replace others that leave later
};

/// Calls the function, or member, with the indices of each material element that the geometry owns.
template <class Function>
void ForEachMaterialIndices(const KNyxLayerContainer& geometry, Function function)
{
    for (const KNyxLayerElement* element : geometry.GetLayerElements()) {
        if (auto* indices = dynamic_cast<KMaterialIndices*>(element->GetIndexArray().GetImplementation()))
            std::invoke(function, *indices);
    }
}

/// The same for all geometries of the node.
template <class Function>
void ForEachMaterialIndices(const KNyxNode& node, Function function)
{
    for (int i = 0; const auto* geometry = node.GetSrcObject<KNyxLayerContainer>(i); ++i)
        ForEachMaterialIndices(*geometry, function);
}

/// Puts these first among the node's materials. No material leaves it, and the indices of its geometries
/// follow.
void OrderMaterials(KNyxNode& node, const std::vector<KNyxSurfaceMaterial*>& first);

/// Must be called before and after a material joins the node or leaves it.
void NoteMaterialChange(const KNyxNode& node, const KNyxObject& material, eNyxConnectEventType event);

} // namespace nyxsdk_cm_infra
