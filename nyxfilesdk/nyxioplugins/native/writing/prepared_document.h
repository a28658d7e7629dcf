#pragma once

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/assets/asset_context.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/objects/missing_content.h"
#include "nyxfilesdk/scene/conversion/textures_in_layers.h"

#include <deque>
#include <optional>

namespace nyxsdk_cm_infra
{

/// All that a document gains or changes for the time of a write, also of one that fails. It comes in this
/// order, and goes the other way round. Two things stay: each picture has a video, and each node the textures
/// in the layers of its geometries.
struct KPreparedDocument
{
    /// Since the first of these steps.
    KMissingContent missingContent;

    // In files of all versions that the writer makes itself

    /// First, since all others look at the members: what lies in other documents and is used here.
    KTemporaryMembers belongings;
    /// Before the scene connects its materials, which moves them.
    std::deque<KKeptMaterials> materials;
    /// In version 7. Behind the materials: a proxy takes the place of one that is an asset.
    std::optional<KNyx7AssetContext> assets;

    // In version 7

    /// Of the document and all scenes inside it. What they make are members, which the next has to see.
    std::deque<KTakeStacks> takeStacks;
    /// Last: it copies documents with all that they hold by now.
    std::optional<KExternalDocuments> externals;

    // In version 6

    std::optional<KStackTakes> stackTakes;
    std::optional<KTexturesInLayers> texturesInLayers;
};

} // namespace nyxsdk_cm_infra
