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

/// The indices of a material element: each is the place of a polygon's material in the node. Before the
/// materials of a node change, their list is kept. Once an exchange is complete, or at the next look, it is
/// compared with the present one, and the indices follow: polygons keep their materials, and new ones take
/// the places of those that have left.
/// Places for which there is none lie behind all materials, where the next one comes.
class KMaterialIndices : public LayerElementArrayImp
{
public:
    explicit KMaterialIndices(const KNyxLayerElementMaterial& element)
        : LayerElementArrayImp(sizeof(int)), mElement(element)
    {}

    void Lock() override { Follow(); }

    /// Comes before and after a material joins the node or leaves it.
    void NoteChange(const KNyxNode& node, const KNyxObject& material, eNyxConnectEventType event);
    /// Comes before the node's materials get another order.
    void NoteOrder(const KNyxNode& node, bool isLeaving = false);
    /// Lets the indices count among the present materials of all nodes.
    void Follow();
    /// The same, and no material is new any more.
    void Settle();
    /// The indices count among the present materials as they are.
    void ForgetOrder();

private:
    using KIds = std::vector<uint64_t>;
    struct KOrder
    {
        /// Materials that leave before the next one joins leave together, in the order of their places.
        void NoteLeft(const KIds& present);

        KNyxWeakPointer<KNyxNode> node;
        KIds materials;        // among which the indices count at the node
        KIds left;             // of these, one after the other
        bool isLosing = false; // the last change was one that left
    };
    using KOrders = std::map<uint64_t, KOrder>; // by the ids of the nodes
    struct KChange;

    std::span<int> GetIndices() const { return {static_cast<int*>(GetArray()), size_t(GetArrayCount())}; }
    bool IsLocked() const
    {
        const auto& array = mElement.GetIndexArray();
        return array.IsWriteLocked() || array.GetReadLockCount() > 0;
    }
    /// Whether one has left that no polygon has.
    bool HasLostUnused(const KNyxNode& node) const;
    /// Lets them count among the materials of the node, if it has as many as before its last changes.
    void FollowExchange(const KNyxNode& node);
    void FollowOrders(KOrders orders);
    /// Which places polygons have, up to the last one.
    std::vector<bool> FindUsed(size_t materialCount) const;
    void FollowTogether(const KNyxLayerContainer& geometry, std::vector<KChange>& changes,
                        const std::vector<bool>& used);

    const KNyxLayerElementMaterial& mElement;
    KOrders mFormer; // of nodes that have changed since the last look
    KOrders mGrown;  // of nodes that had only got more by then: these are new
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

/// Lets the node's materials begin with these. None of them leaves it, and the indices of its geometries
/// follow.
void OrderMaterials(KNyxNode& node, const std::vector<KNyxSurfaceMaterial*>& first);

/// Comes before and after a material joins the node or leaves it.
void NoteMaterialChange(const KNyxNode& node, const KNyxObject& material, eNyxConnectEventType event);

} // namespace nyxsdk_cm_infra
