#pragma once

#include "nyxfilesdk/geometry/layers/watched_pointers.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

class KMaterialIndices;
class KNyxGeometry;

/// The direct array of a material element. It shows the materials of the geometry's first node, unless a host
/// has given it others.
class LayerElementArrayProxyImp : public KWatchedPointers<KNyxSurfaceMaterial>
{
public:
    explicit LayerElementArrayProxyImp(const KNyxLayerElementArray& array) : mArray(array) {}
    /// Null for elements of other kinds.
    static LayerElementArrayProxyImp* Of(const KNyxLayerElement& element);
    void SetElement(const KNyxLayerElement& element) { mElement = &element; }

    void Lock() override;
    void Unlock() override;
    /// Whether a host has set materials here that the node doesn't have.
    bool IsGiven();
    /// Whether it still shows the materials of the array that it was copied from, since its node has none.
    bool IsCopied() const;
    /// After a copy of the entries.
    void ShowAs(LayerElementArrayProxyImp& source);

private:
    using KMaterials = std::vector<KNyxSurfaceMaterial*>;

    KNyxNode* GetNode(int index = 0) const;
    KMaterialIndices* GetIndices() const;

    const KNyxLayerElementArray& mArray;
    const KNyxLayerElement* mElement = nullptr;
    KMaterials mTaken;        // the entries as they came from the node, or from the array that was copied
    bool mIsCopied = false;   // whether they came from an array
    uint64_t mComparedAt = 0; // with the node, by the stamp of all edits
};

/// The material element of the first layer that has one. Null for none.
const KNyxLayerElementMaterial* FindMaterials(const KNyxLayerContainer& geometry);

/// The materials that the element's indices refer to at a node with the geometry, perhaps with nulls among
/// them. Without an element, the materials of the node.
std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node);

/// Whether the indices are places among the materials of each node with the geometry.
bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element);

/// For the time of a write: a file gives no material to polygons whose index lies behind the last one, and
/// gives nodes without materials those of others. Brings the former state back at its end.
class KKeptMaterials
{
public:
    explicit KKeptMaterials(KNyxGeometry& geometry);
    KKeptMaterials(const KKeptMaterials&) = delete;
    KKeptMaterials& operator=(const KKeptMaterials&) = delete;
    ~KKeptMaterials();

private:
    KNyxWeakPointer<KNyxLayerContainer> mGeometry;
    std::vector<std::pair<int, KNyxLayerElementMaterial*>> mElements; // copies are in their layers
    std::vector<KNyxWeakPointer<KNyxNode>> mPlainNodes;
};

} // namespace nyxsdk_cm_infra
