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

/// All that a document gains or changes while it is written. The members are made in this order, and undone
/// in the opposite order, also after a failure. Two things stay: each picture has a video, and each node the
/// textures in the layers of its geometries.
struct KPreparedDocument
{
    /// Since the first of these steps.
    KMissingContent missingContent;

    // In all versions. Only KNativeWriter::Write fills these

    /// Objects of other documents that this one uses. First, since all others look at the members.
    KTemporaryMembers belongings;
    /// Before the scene connects its materials, which moves them.
    std::deque<KKeptMaterials> materials;
    /// In version 7. After the materials: a proxy takes the place of a material that is an asset.
    std::optional<KNyx7AssetContext> assets;

    // In version 7

    /// Of the document and all scenes inside it. They add members, which the externals have to see.
    std::deque<KTakesAsStacks> takeStacks;
    /// Last: it copies documents with all that they hold by now.
    std::optional<KExternalDocuments> externals;

    // In version 6

    std::optional<KStacksAsTakes> stackTakes;
    std::optional<KTexturesInLayers> texturesInLayers;
};

} // namespace nyxsdk_cm_infra
