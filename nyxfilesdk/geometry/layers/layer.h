#pragma once

#include "nyxfilesdk/geometry/layers/layer_element.h"

namespace nyxsdk_cm_infra
{

class KNyxLayerContainer;
class KNyxSdkManager;

/// The elements of a geometry that belong together: at most one for each ELayerElementType and, for the
/// texture coordinates of the texture channels, one more for each. A layer only shows elements; its container
/// owns them. Null stands for an empty place.
class NYXSDK_API KNyxLayer
{
public:
    using ELayerElementType = KNyxLayerElement::ELayerElementType;

    KNyxLayer(const KNyxLayer&) = delete;
    KNyxLayer& operator=(const KNyxLayer&) = delete;

    // GetNormals, SetNormals and so on. A setter leaves the element of before alone.
#define NYX_LAYER_ELEMENT(Name, Class, type)                                                                 \
    Class* Get##Name() { return static_cast<Class*>(mElements[KNyxLayerElement::type]); }                    \
    const Class* Get##Name() const { return const_cast<KNyxLayer*>(this)->Get##Name(); }                     \
    void Set##Name(Class* element) { Put(KNyxLayerElement::type, element); }

    // clang-format off
    NYX_LAYER_ELEMENT(Normals,       KNyxLayerElementNormal,       eNormals)
    NYX_LAYER_ELEMENT(Binormals,     KNyxLayerElementBinormal,     eBinormals)
    NYX_LAYER_ELEMENT(Tangents,      KNyxLayerElementTangent,      eTangents)
    NYX_LAYER_ELEMENT(Materials,     KNyxLayerElementMaterial,     eMaterials)
    NYX_LAYER_ELEMENT(PolygonGroups, KNyxLayerElementPolygonGroup, ePolygonGroups)
    NYX_LAYER_ELEMENT(VertexColors,  KNyxLayerElementVertexColor,  eVertexColors)
    NYX_LAYER_ELEMENT(Smoothing,     KNyxLayerElementSmoothing,    eSmoothing)
    NYX_LAYER_ELEMENT(VertexCrease,  KNyxLayerElementCrease,       eVertexCrease)
    NYX_LAYER_ELEMENT(EdgeCrease,    KNyxLayerElementCrease,       eEdgeCrease)
    NYX_LAYER_ELEMENT(UserData,      KNyxLayerElementUserData,     eUserData)
    NYX_LAYER_ELEMENT(Visibility,    KNyxLayerElementVisibility,   eVisibility)
    // clang-format on
#undef NYX_LAYER_ELEMENT

    // GetEmissiveTextures, SetEmissiveTextures, GetEmissiveUV and so on. SetUVs sets the coordinates.
#define NYX_LAYER_CHANNEL(Name)                                                                              \
    KNyxLayerElementTexture* Get##Name##Textures()                                                           \
    {                                                                                                        \
        return GetTextures(KNyxLayerElement::e##Name##Textures);                                             \
    }                                                                                                        \
    const KNyxLayerElementTexture* Get##Name##Textures() const                                               \
    {                                                                                                        \
        return GetTextures(KNyxLayerElement::e##Name##Textures);                                             \
    }                                                                                                        \
    void Set##Name##Textures(KNyxLayerElementTexture* element)                                               \
    {                                                                                                        \
        SetTextures(KNyxLayerElement::e##Name##Textures, element);                                           \
    }                                                                                                        \
    KNyxLayerElementUV* Get##Name##UV() { return GetUVs(KNyxLayerElement::e##Name##Textures); }              \
    const KNyxLayerElementUV* Get##Name##UV() const { return GetUVs(KNyxLayerElement::e##Name##Textures); }

    NYX_LAYER_CHANNEL(Emissive)
    NYX_LAYER_CHANNEL(EmissiveFactor)
    NYX_LAYER_CHANNEL(Ambient)
    NYX_LAYER_CHANNEL(AmbientFactor)
    NYX_LAYER_CHANNEL(Diffuse)
    NYX_LAYER_CHANNEL(DiffuseFactor)
    NYX_LAYER_CHANNEL(Specular)
    NYX_LAYER_CHANNEL(SpecularFactor)
    NYX_LAYER_CHANNEL(Shininess)
    NYX_LAYER_CHANNEL(NormalMap)
    NYX_LAYER_CHANNEL(Bump)
    NYX_LAYER_CHANNEL(Transparent)
    NYX_LAYER_CHANNEL(TransparencyFactor)
    NYX_LAYER_CHANNEL(Reflection)
    NYX_LAYER_CHANNEL(ReflectionFactor)
    NYX_LAYER_CHANNEL(Displacement)
#undef NYX_LAYER_CHANNEL

    // The same by the type of the channel, eDiffuseTextures and after it. Other types have none.
    KNyxLayerElementTexture* GetTextures(ELayerElementType type);
    const KNyxLayerElementTexture* GetTextures(ELayerElementType type) const
    {
        return const_cast<KNyxLayer*>(this)->GetTextures(type);
    }
    /// Also gives the element the data type of the channel.
    void SetTextures(ELayerElementType type, KNyxLayerElementTexture* element);
    /// Type 0 is the diffuse channel.
    KNyxLayerElementUV* GetUVs(ELayerElementType type = KNyxLayerElement::eDiffuseTextures);
    const KNyxLayerElementUV* GetUVs(ELayerElementType type = KNyxLayerElement::eDiffuseTextures) const
    {
        return const_cast<KNyxLayer*>(this)->GetUVs(type);
    }
    void SetUVs(KNyxLayerElementUV* element, ELayerElementType type = KNyxLayerElement::eDiffuseTextures);

    /// With isUV, the texture coordinates of a texture channel.
    KNyxLayerElement* GetLayerElementOfType(ELayerElementType type, bool isUV = false);
    const KNyxLayerElement* GetLayerElementOfType(ELayerElementType type, bool isUV = false) const
    {
        return const_cast<KNyxLayer*>(this)->GetLayerElementOfType(type, isUV);
    }
    /// Puts a new element without a name into the place. User data are never created, and the coordinates of
    /// the diffuse channel only as eUVs.
    KNyxLayerElement* CreateLayerElementOfType(ELayerElementType type, bool isUV = false);
    /// All elements, each once, even when it stands in two places.
    KArrayTemplate<KNyxLayerElement*> GetElements() const;

    // Texture coordinates in the order of the channels above
    int GetUVSetCount() const { return GetUVSets().GetCount(); }
    KArrayTemplate<const KNyxLayerElementUV*> GetUVSets() const;
    KArrayTemplate<ELayerElementType> GetUVSetChannels() const;

    /// Becomes a copy of the other layer, with elements of its own.
    void Clone(const KNyxLayer& source, KNyxSdkManager* manager = nullptr);
    virtual int MemoryUsage() const;
    bool ContentWriteTo(KNyxStream& stream) const;
    bool ContentReadFrom(const KNyxStream& stream);

private:
    friend class KNyxLayerContainer;
    friend class KNyxLayerElement;

    explicit KNyxLayer(KNyxLayerContainer& owner) : mOwner(owner) {}
    virtual ~KNyxLayer() { Clear(); }
    /// Destroys the elements. Those of other containers are only dropped.
    void Clear();
    /// The only way into a place: elements know their layers, and leave them when they end.
    void Put(int place, KNyxLayerElement* element);

    // Places: 0 is always empty, then follow the types, then the texture coordinates of the channels but the
    // diffuse one.
    static constexpr int kFirstUVPlace = KNyxLayerElement::eElementTypeCount;
    static constexpr int kPlaceCount =
        kFirstUVPlace + KNyxLayerElement::eDisplacementTextures - KNyxLayerElement::eDiffuseTextures;
    static int GetPlace(ELayerElementType type, bool isUV);

    KNyxLayerContainer& mOwner;
    KNyxLayerElement* mElements[kPlaceCount] = {};
};

} // namespace nyxsdk_cm_infra
