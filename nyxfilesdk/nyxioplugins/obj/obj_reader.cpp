/*
 * Loads a scene in two stages. While ParseObj reads the lines, each complete surface becomes a
 * node under the root at once; the groups follow after it, because their faces may use any part of
 * the finished content. Both stages share one naming strategy and one flag for failures, so a node
 * that can't be made doesn't stop the others but makes the load fail at the end.
 */
#include "nyxfilesdk/nyxioplugins/obj/obj_reader.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/common/format_steps.h"
#include "nyxfilesdk/nyxioplugins/common/line_reader.h"
#include "nyxfilesdk/nyxioplugins/obj/material_library.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_formats.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_geometry.h"
#include "nyxfilesdk/nyxioplugins/obj/obj_parser.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{

KNyxReader* CreateReaderObj(KNyxSdkManager& manager, KNyxImporter&, int, int pluginId)
{
    return new KNyxReaderObj(manager, pluginId);
}

bool KNyxReaderObj::LoadScene(KNyxScene& scene)
{
    KNyxNode* const root = scene.GetRootNode();
    if (!root)
        return Fail(eUnidentifiedError);
    // Taken before anything is made, so that the last step can tell the objects of this load from
    // older ones in the scene.
    const uint64_t firstId = KNyxObjectInternal::GetNextUniqueId();
    KNumberRenamingStrategy names;
    auto addNode = [&](KNyxNode* parent, const KString& name) {
        KMemoryReserve::Checkpoint();
        KNyxNode* node = parent ? KNyxNode::Create(&mManager, name) : nullptr;
        if (node)
            parent->AddChild(node);
        return node;
    };

    KObjContent content;
    KObjMaterials materials(scene, mFileName);
    bool areAllMade = true;
    auto addSurface = [&](const KObjSurf* surface, const std::string& group) {
        // The name is taken even for a surface that gives no node, so that a dropped one doesn't
        // change the names of those after it.
        const KString name = GetRenamed(names, group.c_str());
        if (surface) {
            KNyxNode* node = addNode(root, name);
            areAllMade &= node && surface->Build(content, materials, *node);
        }
    };
    mLines->Rewind();
    if (!ParseObj(*mLines, content, materials, addSurface, mMessage))
        return Fail(eFileCorrupted);

    const bool hasReferenceNode =
        KNyxIOSettings::IOSettingsRef().GetBoolProp("Import|AdvOptGrp|FileFormat|Obj|ReferenceNode", true);
    // If this node can't be made, addNode gets a null parent for each group and returns null,
    // which clears areAllMade.
    KNyxNode* parent = hasReferenceNode ? addNode(root, ExtractFileName(mFileName, false) + "_root") : root;
    KObjMeshBuilder builder(content, materials);
    for (auto& [group, mesh] : content.groups) {
        KNyxNode* node = addNode(parent, GetRenamed(names, group.c_str()));
        areAllMade &= node && builder.Build(mesh, *node);
        if (node && materials.HasFoundTexture())
            node->SetShadingMode(KNyxNode::eShadingU);
    }
    mMessage += materials.DescribeLosses();
    if (!areAllMade)
        return Fail(eUnidentifiedError);
    ConnectNewTexturesToMaterials(scene, firstId);
    return true;
}

} // namespace nyxsdk_cm_infra
