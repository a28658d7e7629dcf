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
    /// Whether a host has given it others.
    bool IsGiven();
    /// Whether these are those of the source, which a copy shows until its first node has any.
    bool IsCopied() const;
    /// After a copy of the entries.
    void ShowAs(LayerElementArrayProxyImp& source);

private:
    using KMaterials = std::vector<KNyxSurfaceMaterial*>;

    KNyxNode* GetNode(int index = 0) const;
    KMaterialIndices* GetIndices() const;

    const KNyxLayerElementArray& mArray;
    const KNyxLayerElement* mElement = nullptr;
    KMaterials mTaken;        // from the node, or with a copy
    bool mIsCopied = false;   // the latter
    uint64_t mComparedAt = 0; // with the node, by the stamp of all edits
};

/// The material element of the first layer that has one. Null for none.
const KNyxLayerElementMaterial* FindMaterials(const KNyxLayerContainer& geometry);

/// What the element's indices stand for at a node with the geometry. There may be nulls among them. Without
/// an element these are the materials of the node.
std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node);

/// Whether the indices are places among the materials of each node with the geometry.
bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element);

/// While a file is written, polygons that wait for a material have none, and nodes without any have those of
/// others. This keeps what is there for afterwards.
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
