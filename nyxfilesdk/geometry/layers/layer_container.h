#pragma once

#include "nyxfilesdk/geometry/layers/layer.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

/// Base of all geometries: it owns layers and their elements.
class NYXSDK_API KNyxLayerContainer : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxLayerContainer, KNyxNodeAttribute)

public:
    using ELayerElementType = KNyxLayerElement::ELayerElementType;

    // Layers have numbers from 0. Out of range a layer is null and an index -1.

    /// Returns the index of the new layer.
    int CreateLayer();
    int GetLayerCount() const { return mLayers.GetCount(); }
    KNyxLayer* GetLayer(int index);
    const KNyxLayer* GetLayer(int index) const;
    void ClearLayers() { RemoveLayersFrom(0); }
    /// Ends that layer and all behind it, with their elements.
    void RemoveLayersFrom(int index);
    /// Copies the layers alone.
    KNyxLayerContainer& operator=(const KNyxLayerContainer& other);

    // Only the layers that have an element of the type. With isUV the texture coordinates of a channel count.

    int GetLayerCount(ELayerElementType type, bool isUV = false) const;
    /// The index among all layers.
    int GetLayerIndex(int index, ELayerElementType type, bool isUV = false) const;
    KNyxLayer* GetLayer(int index, ELayerElementType type, bool isUV = false);
    const KNyxLayer* GetLayer(int index, ELayerElementType type, bool isUV = false) const;
    /// The reverse of GetLayerIndex; a layer without such an element gives the index of the last one before
    /// it.
    int GetLayerTypedIndex(int index, ELayerElementType type, bool isUV = false) const;

    /// Gives a layer's materials an index array that points to each of them in turn. False unless they are
    /// direct.
    bool ConvertDirectToIndexToDirect(int layer);

    /// For changes to the geometry's parts: in all elements with this mapping, part i takes over the value of
    /// the former part sources[i], or zero when there was none.
    void RearrangeElements(KNyxLayerElement::EMappingMode mapping, std::span<const int> sources);

    // Textures of a layer, by the type of their channel. Where indices refer to the node, its textures count.
    // A new one also becomes a part of the scene. Layers and elements are made as needed.

    int GTC(int layer, ELayerElementType channel) const;
    KNyxTexture* GT(int index, int layer, ELayerElementType channel) const;
    /// Adds a texture unless it is there. Returns its index.
    int AT(KNyxTexture* texture, int layer, ELayerElementType channel);
    /// Finds a texture by its exact name.
    int GTI(const char* name, int layer, ELayerElementType channel) const;

    // Materials of the node, or else of the geometry's own one. The type has no effect.

    int GMC(ELayerElementType type, KNyxNode* node = nullptr) const;
    KNyxSurfaceMaterial* GM(int index, ELayerElementType type, KNyxNode* node = nullptr) const;
    int GMI(const char* name, ELayerElementType type, KNyxNode* node = nullptr) const;
    /// With isDirect the material goes to the layer and not to the node. Returns its index, -1 when it was
    /// there before.
    int AM(KNyxSurfaceMaterial* material, int layer, KNyxNode* node = nullptr, bool isDirect = false);

    // The elements that this container is the owner of, also those that no layer has. They end with it.
    std::span<KNyxLayerElement* const> GetLayerElements() const
    {
        return {mLayerElements.GetArray(), size_t(mLayerElements.GetCount())};
    }
    int AddToLayerElementsList(KNyxLayerElement* element);
    void RemoveFromLayerElementsList(KNyxLayerElement* element);

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    bool ConnecNotify(const KNyxConnectEvent& event) override;
    /// Refuses to be handed from one document to another. It follows a node there.
    void SetDocument(KNyxDocument* document) override;

protected:
    void CopyLayers(const KNyxLayerContainer* other);
    void Destruct(bool recursive, bool dependents) override;

private:
    friend class KNyxLayerElement;

    KNyxLayer* GetOrCreateLayer(int index);

    KArrayTemplate<KNyxLayer*> mLayers;
    KArrayTemplate<KNyxLayerElement*> mLayerElements; // in no order
};

} // namespace nyxsdk_cm_infra
