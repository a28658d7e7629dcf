/*
 * Manages the layers of a geometry and the elements in them, and answers texture and material
 * queries through them. The layers are raw pointers that CreateLayer allocates and
 * RemoveLayersFrom deletes from the end, so the indices of the remaining ones stay valid. Elements
 * also stand in a list of their owner, which changes through KNyxLayerElement::SetOwner. Texture
 * queries go from a layer to its texture element and from there to the element's own array or to
 * the node, while materials belong to a node unless they are added directly to a layer.
 */
#include "nyxfilesdk/geometry/layers/layer_container.h"

#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxLayerContainer)

// Layers

int KNyxLayerContainer::CreateLayer() { return mLayers.Add(new KNyxLayer(*this)); }

KNyxLayer* KNyxLayerContainer::GetLayer(int index)
{
    // Both bounds are tested here, so other methods can pass on an index unchecked, such as the -1
    // of a failed GetLayerIndex, and get null.
    return index >= 0 && index < mLayers.GetCount() ? mLayers[index] : nullptr;
}

const KNyxLayer* KNyxLayerContainer::GetLayer(int index) const
{
    return const_cast<KNyxLayerContainer*>(this)->GetLayer(index);
}

KNyxLayer* KNyxLayerContainer::GetOrCreateLayer(int index)
{
    // Fills the gap up to the index: with 2 layers, index 4 creates layers 2, 3 and 4. A negative
    // index creates nothing and gives null, as does a layer that can't be added.
    while (index >= mLayers.GetCount() && CreateLayer() >= 0) {
    }
    return GetLayer(index);
}

void KNyxLayerContainer::RemoveLayersFrom(int index)
{
    // A negative index counts as 0 and removes all. With 5 layers, index 2 deletes layers 4, 3 and
    // 2, in that order.
    while (mLayers.GetCount() > std::max(index, 0))
        delete mLayers.RemoveLast();
}

void KNyxLayerContainer::CopyLayers(const KNyxLayerContainer* other)
{
    // Copying from itself would clear the layers before they are read.
    if (other == this)
        return;
    ClearLayers();
    for (int i = 0; i < other->GetLayerCount(); ++i)
        GetOrCreateLayer(i)->Clone(*other->mLayers[i]);
}

KNyxLayerContainer& KNyxLayerContainer::operator=(const KNyxLayerContainer& other)
{
    CopyLayers(&other);
    return *this;
}

int KNyxLayerContainer::GetLayerCount(ELayerElementType type, bool isUV) const
{
    return int(std::count_if(mLayers.begin(), mLayers.end(), [=](const KNyxLayer* layer) {
        return isUV ? layer->GetUVs(type) != nullptr : layer->GetLayerElementOfType(type) != nullptr;
    }));
}

int KNyxLayerContainer::GetLayerIndex(int index, ELayerElementType type, bool isUV) const
{
    // The index counts down at each layer that matches. If layers 0, 2 and 3 have the type, index
    // 1 becomes 0 at layer 0, and layer 2 is returned.
    for (int i = 0; index >= 0 && i < mLayers.GetCount(); ++i) {
        if (mLayers[i]->GetLayerElementOfType(type, isUV) && index-- == 0)
            return i;
    }
    return -1;
}

KNyxLayer* KNyxLayerContainer::GetLayer(int index, ELayerElementType type, bool isUV)
{
    return GetLayer(GetLayerIndex(index, type, isUV));
}

const KNyxLayer* KNyxLayerContainer::GetLayer(int index, ELayerElementType type, bool isUV) const
{
    return GetLayer(GetLayerIndex(index, type, isUV));
}

int KNyxLayerContainer::GetLayerTypedIndex(int index, ELayerElementType type, bool isUV) const
{
    if (!GetLayer(index))
        return -1;
    // Counts the matches up to and including this layer. If layers 0, 2 and 3 have the type, layer
    // 2 gives 2 - 1 = 1 and layer 1 gives 0. With no match so far the result is -1.
    return int(std::count_if(
               mLayers.begin(), mLayers.begin() + index + 1,
               [=](const KNyxLayer* layer) { return layer->GetLayerElementOfType(type, isUV) != nullptr; })) -
           1;
}

bool KNyxLayerContainer::ConvertDirectToIndexToDirect(int layer)
{
    KNyxLayerElementMaterial* materials = GetLayer(layer) ? GetLayer(layer)->GetMaterials() : nullptr;
    return materials && materials->ConvertDirectToIndexToDirect();
}

// Elements

int KNyxLayerContainer::AddToLayerElementsList(KNyxLayerElement* element)
{
    if (!element)
        return -1;
    // SetOwner takes the element out of its former owner's list, so it never stands in two. One
    // that is already here keeps its place and isn't added twice. The place can change later, when
    // another element leaves the list.
    if (element->GetOwner() != this)
        element->SetOwner(this);
    return element->mPlaceInOwner;
}

void KNyxLayerContainer::RemoveFromLayerElementsList(KNyxLayerElement* element)
{
    // The element lives on without an owner, so Destruct no longer ends it here.
    if (element && element->GetOwner() == this)
        element->SetOwner(nullptr);
}

void KNyxLayerContainer::RearrangeElements(KNyxLayerElement::EMappingMode mapping,
                                           std::span<const int> sources)
{
    std::unordered_set<KNyxLayerElement*> done; // one may stand in several places
    for (const KNyxLayer* layer : mLayers) {
        for (KNyxLayerElement* element : layer->mElements) {
            // A second pass over a shared element would rearrange values that have already moved:
            // sources {1, 0} would restore the old order.
            if (element && element->GetMappingMode() == mapping && done.insert(element).second)
                element->Rearrange(sources);
        }
    }
}

// Textures

int KNyxLayerContainer::GTC(int layer, ELayerElementType channel) const
{
    const KNyxLayerElementTexture* textures =
        GetLayer(layer) ? GetLayer(layer)->GetTextures(channel) : nullptr;
    if (!textures)
        return 0;
    if (textures->UsesDirectArray())
        return textures->GetDirectArray().GetCount();
    // Parts share textures, so distinct indices count: {0, 0, 2, 2} gives 2, or 1 if the node has
    // a single texture.
    KNyxLockedArray<const int> indices(textures->GetIndexArray());
    int count = int(std::unordered_set<int>(indices.begin(), indices.end()).size());
    return GetNode() ? std::min(count, GetNode()->GetSrcObjectCount<KNyxTexture>()) : 0;
}

KNyxTexture* KNyxLayerContainer::GT(int index, int layer, ELayerElementType channel) const
{
    const KNyxLayerElementTexture* textures =
        GetLayer(layer) ? GetLayer(layer)->GetTextures(channel) : nullptr;
    if (!textures)
        return nullptr;
    if (textures->UsesDirectArray())
        return textures->GetDirectArray().GetAt(index);
    // Here the index is a place among the node's textures, not a position in the index array.
    return GetNode() ? GetNode()->GetSrcObject<KNyxTexture>(index) : nullptr;
}

int KNyxLayerContainer::AT(KNyxTexture* texture, int layer, ELayerElementType channel)
{
    // Texture and channel are checked first, so that a refused call leaves no new layers behind.
    KNyxLayer* target =
        texture && KNyxLayerElement::IsTextureChannel(channel) ? GetOrCreateLayer(layer) : nullptr;
    if (!target)
        return -1;
    if (!target->GetTextures(channel))
        target->SetTextures(channel, KNyxLayerElementTexture::Create(this, ""));
    // Only the direct array grows. The index array, which assigns textures to parts, stays as it
    // was.
    auto& textures = target->GetTextures(channel)->GetDirectArray();
    int index = textures.Find(texture);
    if (index >= 0)
        return index;
    if (KNyxScene* scene = GetScene())
        texture->SetDocument(scene);
    return textures.Add(texture);
}

int KNyxLayerContainer::GTI(const char* name, int layer, ELayerElementType channel) const
{
    const KNyxLayerElementTexture* textures =
        GetLayer(layer) ? GetLayer(layer)->GetTextures(channel) : nullptr;
    if (!name || !textures)
        return -1;
    KNyxLockedArray<KNyxTexture* const> all(textures->GetDirectArray());
    for (size_t i = 0; i < all.size(); ++i) {
        // Null entries are skipped but keep their place in the count: in {null, a, b} the name of
        // b gives 2. Of equal names the first wins.
        if (all[i] && std::strcmp(all[i]->GetName(), name) == 0)
            return int(i);
    }
    return -1;
}

// Materials

int KNyxLayerContainer::GMC(ELayerElementType, KNyxNode* node) const
{
    node = node ? node : GetNode();
    return node ? node->GetMaterialCount() : 0;
}

KNyxSurfaceMaterial* KNyxLayerContainer::GM(int index, ELayerElementType, KNyxNode* node) const
{
    node = node ? node : GetNode();
    return node ? node->GetMaterial(index) : nullptr;
}

int KNyxLayerContainer::GMI(const char* name, ELayerElementType, KNyxNode* node) const
{
    node = node ? node : GetNode();
    return node ? node->GetMaterialIndex(name) : -1;
}

int KNyxLayerContainer::AM(KNyxSurfaceMaterial* material, int layer, KNyxNode* node, bool isDirect)
{
    // For the node's own list the layer number is ignored, and no layer is created.
    if (!isDirect) {
        node = node ? node : GetNode();
        return node ? node->AddMaterial(material) : -1;
    }
    KNyxLayer* target = material ? GetOrCreateLayer(layer) : nullptr;
    if (!target)
        return -1;
    // Without an owner the element has nothing to do with the node.
    if (!target->GetMaterials())
        target->SetMaterials(KNyxLayerElementMaterial::Create(nullptr, ""));
    auto& materials = target->GetMaterials()->GetDirectArray();
    // Unlike AT, which returns the index of a texture it already has, a repeated material gives
    // -1.
    if (materials.Find(material) >= 0)
        return -1;
    if (KNyxScene* scene = GetScene())
        material->SetDocument(scene);
    return materials.Add(material);
}

// The object

KNyxObject* KNyxLayerContainer::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

bool KNyxLayerContainer::ConnecNotify(const KNyxConnectEvent& event)
{
    if (!KNyxNodeAttribute::ConnecNotify(event))
        return false;
    // True when this object has just become the source of a node's root property and is its first
    // node: index 1 would be the second.
    if (event.GetType() == eConnected && event.GetDirection() == eConnectEventSrc &&
        event.GetSrc() == GetRootProperty() && event.GetDst().IsRoot() &&
        KNyxCast<KNyxNode>(event.GetDst().GetNyxObject()) && !GetDstObject<KNyxNode>(1)) {
        // The count is discarded on purpose; the call matters for its effect on the array, so it
        // isn't dead code.
        for (KNyxLayer* layer : mLayers) {
            // A look at the materials lets them take over those of the first node.
            if (layer->GetMaterials() && layer->GetMaterials()->UsesDirectArray())
                layer->GetMaterials()->GetDirectArray().GetCount();
        }
    }
    return true;
}

void KNyxLayerContainer::SetDocument(KNyxDocument* document)
{
    // Passes on a change from or to null. From one document to another, or to the same one, the
    // call has no effect.
    if (!document || !GetDocument())
        KNyxNodeAttribute::SetDocument(document);
}

void KNyxLayerContainer::Destruct(bool recursive, bool dependents)
{
    ClearLayers();
    // Destroy takes the element out of this list through SetOwner, which is what ends the loop.
    // The base class follows last, while the elements still have a valid owner to leave.
    while (mLayerElements.GetCount() > 0)
        mLayerElements.GetLast()->Destroy();
    KNyxNodeAttribute::Destruct(recursive, dependents);
}

} // namespace nyxsdk_cm_infra
