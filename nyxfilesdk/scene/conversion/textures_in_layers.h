#pragma once

#include "nyxfilesdk/objects/properties/property.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxScene;

/// As long as it lives, the geometries of a scene also have the textures of their materials in their layers,
/// as KNyxMaterialConverter puts them there, and the nodes have these textures. The materials keep them.
class KTexturesInLayers
{
public:
    /// A geometry whose nodes differ in their materials gets none: readers would give them to all nodes.
    explicit KTexturesInLayers(KNyxScene& scene);
    /// For files that hold a geometry anew for each node: it gets the textures of this node's materials and,
    /// where no element names a material, of the last material. The node stays as it is.
    explicit KTexturesInLayers(const KNyxNode& node);
    ~KTexturesInLayers();

    /// Whether the converter would have taken the source off this property of a material.
    bool HasMoved(const KNyxProperty& property, const KNyxObject& source) const;

private:
    struct KChanges;
    std::unique_ptr<KChanges> mChanges;
};

} // namespace nyxsdk_cm_infra
