/*
 * Manages the places of a layer, an array of element pointers indexed by type, with the
 * coordinates of the texture channels after the diffuse one at its end. GetPlace turns a type into
 * a place, and Put fills it while keeping the elements' own lists of layers in step. Creating,
 * cloning and reading take the class for a place from GetClass and give the new element to the
 * layer's container. Clear relies on elements leaving their layers when they are destroyed.
 */
#include "nyxfilesdk/geometry/layers/layer.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/layer_container.h"

namespace nyxsdk_cm_infra
{

namespace
{

using Element = KNyxLayerElement;
using ELayerElementType = Element::ELayerElementType;

/// Makes and copies the elements of a class.
struct KElementClass
{
    // Both return an element made for the given owner. The clone function casts its source without
    // a check, so it must be of the class that the entry stands for.
    Element* (*create)(KNyxLayerContainer& owner);
    Element* (*clone)(KNyxLayerContainer& owner, const Element& source);
};

template <class T>
constexpr KElementClass kClassOf = {
    [](KNyxLayerContainer& owner) -> Element* { return T::Create(&owner, ""); },
    [](KNyxLayerContainer& owner, const Element& source) -> Element* {
        T* clone = T::Create(&owner, source.GetName());
        *clone = static_cast<const T&>(source);
        return clone;
    }};

// Create needs more arguments for this class, and a new element gets them empty. A copy goes
// through the overload that takes the source; it is passed no name, so the name is set afterwards.
template <>
constexpr KElementClass kClassOf<KNyxLayerElementUserData> = {
    [](KNyxLayerContainer& owner) -> Element* {
        return KNyxLayerElementUserData::Create(&owner, "", 0, {}, {});
    },
    [](KNyxLayerContainer& owner, const Element& source) -> Element* {
        auto* clone =
            KNyxLayerElementUserData::Create(&owner, static_cast<const KNyxLayerElementUserData&>(source));
        clone->SetName(source.GetName());
        return clone;
    }};

// Indexed by the type itself, so the order must follow ELayerElementType. Place 0 has no class,
// and both kinds of crease share one.
constexpr const KElementClass* kClasses[Element::eFirstTextureChannel] = {
    nullptr,
    &kClassOf<KNyxLayerElementNormal>,
    &kClassOf<KNyxLayerElementBinormal>,
    &kClassOf<KNyxLayerElementTangent>,
    &kClassOf<KNyxLayerElementMaterial>,
    &kClassOf<KNyxLayerElementPolygonGroup>,
    &kClassOf<KNyxLayerElementUV>,
    &kClassOf<KNyxLayerElementVertexColor>,
    &kClassOf<KNyxLayerElementSmoothing>,
    &kClassOf<KNyxLayerElementCrease>,
    &kClassOf<KNyxLayerElementCrease>,
    &kClassOf<KNyxLayerElementUserData>,
    &kClassOf<KNyxLayerElementVisibility>,
};

/// By place in a layer
const KElementClass& GetClass(int place)
{
    // Place 0 must not be asked for, because its entry is null; the callers rule it out. Behind
    // the table come the textures up to eElementTypeCount, and after those only texture
    // coordinates.
    if (place < Element::eFirstTextureChannel)
        return *kClasses[place];
    return place < Element::eElementTypeCount ? kClassOf<KNyxLayerElementTexture>
                                              : kClassOf<KNyxLayerElementUV>;
}

// Indexed by the type less eFirstTextureChannel, so the entries must keep the order of the
// channels in the enum. kUVOrder below has an order of its own and can't be used in its place.
const KNyxDataType* const kChannelTypes[] = {
    &DTMaterialDiffuse,
    &DTMaterialEmissive,
    &DTMaterialEmissiveFactor,
    &DTMaterialAmbient,
    &DTMaterialAmbientFactor,
    &DTMaterialDiffuseFactor,
    &DTMaterialSpecular,
    &DTMaterialNormalMap,
    &DTMaterialSpecularFactor,
    &DTMaterialShininess,
    &DTMaterialBump,
    &DTMaterialTransparentColor,
    &DTMaterialTransparencyFactor,
    &DTMaterialReflection,
    &DTMaterialReflectionFactor,
    &DTMaterialDisplacement,
};

/// The order in which a layer tells its texture coordinates
constexpr ELayerElementType kUVOrder[] = {
    Element::eEmissiveTextures,
    Element::eEmissiveFactorTextures,
    Element::eAmbientTextures,
    Element::eAmbientFactorTextures,
    Element::eDiffuseTextures,
    Element::eDiffuseFactorTextures,
    Element::eSpecularTextures,
    Element::eSpecularFactorTextures,
    Element::eShininessTextures,
    Element::eNormalMapTextures,
    Element::eBumpTextures,
    Element::eTransparentTextures,
    Element::eTransparencyFactorTextures,
    Element::eReflectionTextures,
    Element::eReflectionFactorTextures,
    Element::eDisplacementTextures,
};

} // namespace

// A type out of range gives place 0, which stays empty, so a lookup yields null. isUV matters only
// for texture channels: the diffuse one shares the place of eUVs, the one after it gets
// kFirstUVPlace, and eDisplacementTextures gets the last place, kPlaceCount - 1.
int KNyxLayer::GetPlace(ELayerElementType type, bool isUV)
{
    if (type < 0 || type >= Element::eElementTypeCount)
        return 0;
    if (!isUV || !Element::IsTextureChannel(type))
        return type;
    return type == Element::eDiffuseTextures ? Element::eUVs
                                             : kFirstUVPlace + type - Element::eDiffuseTextures - 1;
}

void KNyxLayer::Put(int place, KNyxLayerElement* element)
{
    // An element lists this layer once for each place it has here. Putting in the element that is
    // already there adds one entry and removes one, so the number stays right.
    if (element)
        element->mLayers.push_back(this);
    if (KNyxLayerElement* former = std::exchange(mElements[place], element)) {
        // One entry for this layer is overwritten with the last one, which is then popped, so the
        // list doesn't keep its order. The search relies on every filled place having added an
        // entry.
        std::vector<KNyxLayer*>& layers = former->mLayers;
        *std::find(layers.rbegin(), layers.rend(), this) = layers.back();
        layers.pop_back();
    }
}

KNyxLayerElementTexture* KNyxLayer::GetTextures(ELayerElementType type)
{
    return Element::IsTextureChannel(type) ? static_cast<KNyxLayerElementTexture*>(mElements[type]) : nullptr;
}

void KNyxLayer::SetTextures(ELayerElementType type, KNyxLayerElementTexture* element)
{
    if (!Element::IsTextureChannel(type))
        return;
    Put(type, element);
    if (element)
        element->SetType(kChannelTypes[type - Element::eFirstTextureChannel]);
}

KNyxLayerElementUV* KNyxLayer::GetUVs(ELayerElementType type)
{
    if (type == Element::eNoElement)
        type = Element::eDiffuseTextures;
    return Element::IsTextureChannel(type) ? static_cast<KNyxLayerElementUV*>(mElements[GetPlace(type, true)])
                                           : nullptr;
}

void KNyxLayer::SetUVs(KNyxLayerElementUV* element, ELayerElementType type)
{
    // Unlike in GetUVs, eNoElement isn't turned into the diffuse channel here.
    if (Element::IsTextureChannel(type))
        Put(GetPlace(type, true), element);
}

KNyxLayerElement* KNyxLayer::GetLayerElementOfType(ELayerElementType type, bool isUV)
{
    return mElements[GetPlace(type, isUV)];
}

KNyxLayerElement* KNyxLayer::CreateLayerElementOfType(ELayerElementType type, bool isUV)
{
    int place = GetPlace(type, isUV);
    if (place == 0 || (isUV && type == Element::eDiffuseTextures))
        return nullptr;
    // The former element loses its place but isn't destroyed. For user data, the result is
    // whatever is there already, which may be null.
    if (type != Element::eUserData)
        Put(place, GetClass(place).create(mOwner));
    return mElements[place];
}

KArrayTemplate<KNyxLayerElement*> KNyxLayer::GetElements() const
{
    KArrayTemplate<KNyxLayerElement*> elements;
    for (KNyxLayerElement* element : mElements) {
        if (element)
            elements.AddUnique(element);
    }
    return elements;
}

KArrayTemplate<const KNyxLayerElementUV*> KNyxLayer::GetUVSets() const
{
    // An element that serves several channels appears once for each of them, unlike in
    // GetElements.
    KArrayTemplate<const KNyxLayerElementUV*> sets;
    for (ELayerElementType type : GetUVSetChannels())
        sets.Add(GetUVs(type));
    return sets;
}

KArrayTemplate<ELayerElementType> KNyxLayer::GetUVSetChannels() const
{
    KArrayTemplate<ELayerElementType> channels;
    for (ELayerElementType type : kUVOrder) {
        if (GetUVs(type))
            channels.Add(type);
    }
    return channels;
}

void KNyxLayer::Clear()
{
    for (int place = 0; place < kPlaceCount; ++place) {
        KNyxLayerElement* element = mElements[place];
        // An element without an owner is treated like one of this container. No Put follows
        // Destroy, because the element takes itself out of its layers. One that stood in two
        // places has thus left the second before the loop gets there.
        if (element && (!element->GetOwner() || element->GetOwner() == &mOwner))
            element->Destroy();
        else
            Put(place, nullptr);
    }
}

void KNyxLayer::Clone(const KNyxLayer& source, KNyxSdkManager*)
{
    // Clear would otherwise destroy the very elements that are to be copied.
    if (this == &source)
        return;
    Clear();
    for (int i = 0; i < kPlaceCount; ++i) {
        // An element that stands in two places of the source becomes two separate copies.
        if (source.mElements[i])
            Put(i, GetClass(i).clone(mOwner, *source.mElements[i]));
    }
}

int KNyxLayer::MemoryUsage() const
{
    // The sum has 64 bits, so it is clamped to the range of int only at the end instead of
    // overflowing on the way. GetElements makes sure that an element in two places counts once.
    int64_t size = sizeof(*this);
    for (const KNyxLayerElement* element : GetElements())
        size += element->MemorySize();
    return ClampToInt(size);
}

// Stored are the types in their order, with a texture channel's coordinates behind its textures. Each has its
// number, a byte that tells whether there is such an element, and the element.

bool KNyxLayer::ContentWriteTo(KNyxStream& stream) const
{
    // Type 0 has no element and isn't stored. The diffuse coordinates come up twice, as eUVs and
    // again behind the diffuse textures, so they are written twice.
    for (int type = 1; type < Element::eElementTypeCount; ++type) {
        for (bool isUV : {false, true}) {
            if (isUV && !Element::IsTextureChannel(ELayerElementType(type)))
                break;
            const KNyxLayerElement* element = GetLayerElementOfType(ELayerElementType(type), isUV);
            if (!WriteNumber(stream, type) || !WriteNumber(stream, char(element != nullptr)) ||
                (element && !element->ContentWriteTo(stream)))
                return false;
        }
    }
    return true;
}

bool KNyxLayer::ContentReadFrom(const KNyxStream& stream)
{
    for (int type = 1; type < Element::eElementTypeCount; ++type) {
        for (bool isUV : {false, true}) {
            if (isUV && !Element::IsTextureChannel(ELayerElementType(type)))
                break;
            int storedType = 0;
            char isPresent = 0;
            if (!ReadNumber(stream, storedType) || !ReadNumber(stream, isPresent))
                return false;
            // An element that the stream marks as absent isn't removed from the layer if it is
            // there.
            if (storedType != type || isPresent != 1)
                continue;
            int place = GetPlace(ELayerElementType(type), isUV);
            // An existing element is read into, not replaced, so the second copy of the diffuse
            // coordinates ends up in the same element as the first. User data are created here
            // too, unlike in CreateLayerElementOfType.
            if (!mElements[place])
                Put(place, GetClass(place).create(mOwner));
            // After a failure the elements read so far stay in the layer, and so does the one that
            // failed.
            if (!mElements[place]->ContentReadFrom(stream))
                return false;
        }
    }
    return true;
}

} // namespace nyxsdk_cm_infra
