#pragma once

#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

#include <algorithm>
#include <vector>

// How materials and textures lie in layers: what both directions of KNyxMaterialConverter need to know.

namespace nyxsdk_cm_infra::texturing
{

using Element = KNyxLayerElement;
using ELayerElementType = Element::ELayerElementType;
using KMaterials = std::vector<KNyxSurfaceMaterial*>;

inline constexpr int kChannelCount = int(std::size(kMaterialTextureOrder));
constexpr ELayerElementType GetType(int channel) { return ELayerElementType(kMaterialTextureOrder[channel]); }

inline KNyxProperty FindChannel(const KNyxSurfaceMaterial& material, int channel)
{
    return material.FindProperty(GetTextureChannel(GetType(channel)).materialProperty);
}

/// Calls the function with each place in the layers that a channel's textures and texture coordinates have.
template <class Function>
void ForEachChannel(KNyxGeometry& geometry, Function function)
{
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (int channel = 0; channel < kChannelCount; ++channel)
            function(*layer, channel);
    }
}

bool HasTextures(KNyxGeometry& geometry);

/// A texture in a stack of them.
struct KInput
{
    KNyxTexture* texture;
    KNyxTexture::EBlendMode blendMode;
    auto operator<=>(const KInput&) const = default;
};
using KInputs = std::vector<KInput>;

/// From the bottom up.
KInputs GetInputs(const KNyxLayeredTexture& layered);

/// Which material or texture each polygon has: an index, or -1 for none. One index may stand for all.
struct KPolygonIndices
{
    /// False for an element that is laid out otherwise.
    bool Read(const Element& element, const KNyxMesh* mesh)
    {
        isByPolygon = mesh && element.GetMappingMode() == Element::eByPolygon;
        if (element.GetReferenceMode() != Element::eIndexToDirect ||
            (!isByPolygon && element.GetMappingMode() != Element::eAllSame))
            return false;
        const KNyxLockedArray<const int> source(element.GetIndexArray());
        values.assign(source.begin(), source.end());
        if (isByPolygon)
            values.resize(size_t(mesh->GetPolygonCount()), -1);
        else
            values.resize(1, 0);
        return true;
    }

    void Write(Element& element) const
    {
        element.SetMappingMode(isByPolygon ? Element::eByPolygon : Element::eAllSame);
        element.GetIndexArray().Resize(int(values.size()));
        std::ranges::copy(values, KNyxLockedArray<int>(element.GetIndexArray()).begin());
    }

    std::vector<int> values;
    bool isByPolygon = false;
};

/// The element that tells which material of the node each polygon has. Null unless it is complete, in the
/// first layer, and the only such element.
KNyxLayerElementMaterial* ReadMaterials(KNyxGeometry& geometry, int materialCount, KPolygonIndices& indices);

} // namespace nyxsdk_cm_infra::texturing
