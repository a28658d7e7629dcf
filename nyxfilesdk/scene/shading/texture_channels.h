#pragma once

#include "nyxfilesdk/scene/shading/surface_material.h"

namespace nyxsdk_cm_infra
{

/// A channel of a material, such as its diffuse colour, that a texture can feed. The texture is connected
/// into a property of the material, or lies in an element of a geometry's layer, beside its coordinates.
struct KTextureChannel
{
    int layerElementType; // a KNyxLayerElement::ELayerElementType
    const char* materialProperty;
    // The elements in native files
    const char* textureRecord;
    const char* uvRecord;
};

// clang-format off
/// By their types, which follow on each other.
inline constexpr KTextureChannel kTextureChannels[] = {
    {13, KNyxSurfaceMaterial::sDiffuse,            "LayerElementTexture",                    "LayerElementUV"},
    {14, KNyxSurfaceMaterial::sEmissive,           "LayerElementEmissive_Textures",          "LayerElementEmissiveUV"},
    {15, KNyxSurfaceMaterial::sEmissiveFactor,     "LayerElementEmissiveFactorTextures",     "LayerElementEmissiveFactorUV"},
    {16, KNyxSurfaceMaterial::sAmbient,            "LayerElementAmbientTextures",            "LayerElementAmbientUV"},
    {17, KNyxSurfaceMaterial::sAmbientFactor,      "LayerElementAmbientFactorTextures",      "LayerElementAmbientFactorUV"},
    {18, KNyxSurfaceMaterial::sDiffuseFactor,      "LayerElementDiffuseFactorTextures",      "LayerElementDiffuseFactorUV"},
    {19, KNyxSurfaceMaterial::sSpecular,           "LayerElementSpecularTextures",           "LayerElementSpecularUV"},
    {20, KNyxSurfaceMaterial::sNormalMap,          "LayerElementNormalMapTextures",          "LayerElementNormalMapUV"},
    {21, KNyxSurfaceMaterial::sSpecularFactor,     "LayerElementSpecularFactorTextures",     "LayerElementSpecularFactorUV"},
    {22, KNyxSurfaceMaterial::sShininess,          "LayerElementShininessTextures",          "LayerElementShininessUV"},
    {23, KNyxSurfaceMaterial::sBump,               "LayerElementBumpTextures",               "LayerElementBumpUV"},
    {24, KNyxSurfaceMaterial::sTransparentColor,   "LayerElementTransparentTextures",        "LayerElementTransparentUV"},
    {25, KNyxSurfaceMaterial::sTransparencyFactor, "LayerElementTransparencyFactorTextures", "LayerElementTransparencyFactorUV"},
    {26, KNyxSurfaceMaterial::sReflection,         "LayerElementReflectionTextures",         "LayerElementReflectionUV"},
    {27, KNyxSurfaceMaterial::sReflectionFactor,   "LayerElementReflectionFactorTextures",   "LayerElementReflectionFactorUV"},
    {28, KNyxSurfaceMaterial::sDisplacementColor,  "LayerElementDisplacementTextures",       "LayerElementDisplacementUV"},
};
// clang-format on

// The types in two other orders, on which files depend: in which textures are connected to a node, and in
// which textures move between materials and layers.
inline constexpr int kNodeTextureOrder[] = {14, 15, 16, 17, 13, 18, 19, 21, 22, 23, 20, 24, 25, 26, 27, 28};
inline constexpr int kMaterialTextureOrder[] = {13, 14, 15, 16, 17, 18, 19, 21,
                                                22, 23, 24, 25, 26, 27, 28, 20};

constexpr const KTextureChannel& GetTextureChannel(int layerElementType)
{
    return kTextureChannels[layerElementType - kTextureChannels[0].layerElementType];
}

} // namespace nyxsdk_cm_infra
