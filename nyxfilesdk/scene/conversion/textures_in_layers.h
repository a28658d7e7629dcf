#pragma once

#include "nyxfilesdk/objects/properties/property.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxScene;

/// As long as it lives, the geometries of a scene also have the textures of their materials in their layers,
/// as KNyxMaterialConverter puts them there, and the nodes have these textures. The materials keep them.
class KTexturesInLayers
{
public:
    /// Layers can show the textures of only one of the nodes that share a geometry.
    enum EShared {
        eAsInFirstNode,
        eOnlyIfAlike, // a geometry whose nodes differ in their materials gets none
    };

    explicit KTexturesInLayers(KNyxScene& scene, EShared shared = eAsInFirstNode);
    ~KTexturesInLayers();

    /// Whether the converter would have taken the source off this property of a material.
    bool HasMoved(const KNyxProperty& property, const KNyxObject& source) const;

private:
    struct KChanges; // material_converter.cpp
    std::unique_ptr<KChanges> mChanges;
};

} // namespace nyxsdk_cm_infra
