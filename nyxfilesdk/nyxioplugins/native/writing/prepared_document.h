#pragma once

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/assets/asset_context.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/nyxioplugins/native/writing/converted_nodes.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/objects/missing_content.h"
#include "nyxfilesdk/scene/conversion/textures_in_layers.h"

#include <deque>
#include <optional>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxLayerElement;
class KNyxLayerElementArray;

/// A scene that connects its materials and textures takes them off each geometry without a node, unless
/// somebody works on them. But the host may put the geometry back after the write.
class KUnusedGeometries
{
public:
    explicit KUnusedGeometries(const KNyxScene& scene);
    KUnusedGeometries(const KUnusedGeometries&) = delete;
    KUnusedGeometries& operator=(const KUnusedGeometries&) = delete;
    ~KUnusedGeometries();

private:
    void Keep(KNyxLayerElement* element);

    std::vector<const KNyxLayerElementArray*> mLocked;
};

/// All that a document gains or changes for the time of a write. It comes in this order, and goes the other
/// way round.
struct KPreparedDocument
{
    /// Since the first of these steps.
    KMissingContent missingContent;

    // In files of all versions that the writer makes itself

    /// First, since all others look at the members: what lies in other documents and is used here.
    KTemporaryMembers belongings;
    /// Before the scene connects its materials, which moves them and takes them off unused geometries.
    std::deque<KKeptMaterials> materials;
    std::optional<KUnusedGeometries> unusedGeometries;
    /// In version 7. Behind the materials: a proxy takes the place of one that is an asset.
    std::optional<KNyx7AssetContext> assets;

    // In version 7

    /// Of the document and all scenes inside it. What they make are members, which the next has to see.
    std::deque<KTakeStacks> takeStacks;
    /// Last: it copies documents with all that they hold by now.
    std::optional<KExternalDocuments> externals;

    // Before it

    /// Stacks become takes first, with which nodes are converted.
    std::optional<KStackTakes> stackTakes;
    /// In version 6. Version 5 does the same for each node while it writes its geometry.
    std::optional<KTexturesInLayers> texturesInLayers;
    /// In version 5, for the oldest programs: nodes without pivots, and surfaces of the older class.
    KConvertedNodes convertedNodes;
};

} // namespace nyxsdk_cm_infra
