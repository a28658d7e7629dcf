/*
 * Connects the direct arrays of material and texture elements to implementations that keep track
 * of the objects they point to. AllocateArrays has to run first, since it installs these
 * implementations; SetOwner then hands them the container, which they need to reach the nodes. An
 * implementation of another kind, put there later, is passed over.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/material_indices.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/scene/shading/texture.h"

// Elements whose values are materials and textures. They don't own them: others may destroy them at any time.

namespace nyxsdk_cm_infra
{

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

// An implementation of another kind has no record of where its values came from, so they count as
// given.
bool KNyxLayerElementMaterial::WasGivenMaterials() const
{
    auto* materials = LayerElementArrayProxyImp::Of(*this);
    return !materials || materials->IsGiven() || materials->IsCopied();
}

void KNyxLayerElementMaterial::AllocateArrays()
{
    KNyxLayerElementTemplate::AllocateArrays();
    // The base call has made a plain array by now. It is replaced by the proxy, which keeps the
    // value type.
    mDirectArray = std::make_unique<LayerElementArrayProxy>(mDirectArray->GetValueType());
    // Not null here: the constructor of the proxy has just installed this implementation.
    LayerElementArrayProxyImp::Of(*this)->SetElement(*this);
    mIndexArray->SetImplementation(new KMaterialIndices(*this));
}

void KNyxLayerElementMaterial::CopyOrigin(const KNyxLayerElement& other)
{
    auto* to = LayerElementArrayProxyImp::Of(*this);
    auto* from = LayerElementArrayProxyImp::Of(other);
    // Both elements may share one implementation, and an array must not be shown as a copy of
    // itself.
    if (to && from && to != from)
        to->ShowAs(*from);
}

// Materials taken from the node are written as a count of zero, followed by the indices and modes.
bool KNyxLayerElementMaterial::ContentWriteTo(KNyxStream& stream) const
{
    // What it has taken from the node it will take again.
    return WasGivenMaterials() ? KNyxLayerElement::ContentWriteTo(stream)
                               : WriteNumber(stream, 0) && WriteIndicesAndModes(stream);
}

void KNyxLayerElementMaterial::SetOwner(KNyxLayerContainer* owner)
{
    KNyxLayerElementTemplate::SetOwner(owner);
    // The cast is unchecked and relies on AllocateArrays having put a proxy here.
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
