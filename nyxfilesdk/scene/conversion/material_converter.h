#pragma once

#include "nyxfilesdk/base/api.h"

#include <cstdint>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxGeometry;
class KNyxProperty;
class KNyxScene;
class KNyxSdkManager;
class KNyxSurfaceMaterial;
class KNyxTexture;

/// Moves the textures of a scene between the properties of its materials, where programs want them, and the
/// layers of its geometries, where many file formats have them. Both functions go on after a node that can't
/// be converted, which keeps what it has, and return false then.
class NYXSDK_API KNyxMaterialConverter
{
public:
    /// The default material has no effect: polygons without a material stay so.
    explicit KNyxMaterialConverter(KNyxSdkManager& manager, KNyxSurfaceMaterial* defaultMaterial = nullptr);

    /// For readers. A material becomes several where its polygons have different textures. Textures of one
    /// channel that lie over each other become a layered texture.
    bool ConnectTexturesToMaterials(KNyxScene& scene);
    /// For writers. Geometries that have textures in their layers stay as they are. One whose nodes differ in
    /// their materials can't be converted: layers show the same for all nodes.
    bool AssignTexturesToLayerElements(KNyxScene& scene);

private:
    KNyxSdkManager& mManager;
};

// Functions of KNyxScene for one geometry

NYXSDK_API void ConnectMaterials(KNyxGeometry& geometry);
NYXSDK_API void ConnectTextures(KNyxGeometry& geometry);
NYXSDK_API void BuildTextureLayersDirectArray(KNyxGeometry& geometry);

/// For writers. Geometries without a node stay as they are, since the host may put them back.
NYXSDK_API void ConnectMaterialsOfNodes(const KNyxDocument& document);
NYXSDK_API void ConnectTexturesOfNodes(const KNyxDocument& document);

/// For readers that add to a scene: ConnectTexturesToMaterials for the objects that were made from that id
/// on.
NYXSDK_API bool ConnectNewTexturesToMaterials(KNyxScene& scene, uint64_t firstId);

/// Textures refer to texture coordinates by name: gives those without a name "UVSet0" and so on.
NYXSDK_API void NameUVSets(KNyxGeometry& geometry);

/// The textures that feed a property of a material, from the bottom up, with layered ones taken apart.
NYXSDK_API std::vector<KNyxTexture*> GetTexturesOf(const KNyxProperty& property);

} // namespace nyxsdk_cm_infra
