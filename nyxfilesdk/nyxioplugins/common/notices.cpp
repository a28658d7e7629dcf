#include "nyxfilesdk/nyxioplugins/common/notices.h"

#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/take_node.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

namespace nyxsdk_cm_infra
{

void ListTakesWithKeys(const KNyxTakeNodeContainer* object, EKeys keys, std::set<KString>& names)
{
    if (!object || object->HasOnlyNewTake())
        return;
    for (int i = 0; i < object->GetTakeNodeCount(); ++i) {
        KTime start = KTIME_PLUS_INFINITY, stop = KTIME_MINUS_INFINITY;
        if (object->GetTakeNode(i)->GetAnimationInterval(start, stop) && (keys == eAnyKeys || start < stop))
            names.insert(object->GetTakeNodeName(i));
    }
}

void NoteOtherTextures(const KNyxSurfaceMaterial& material, size_t placeCount, KNotice& notice)
{
    const std::string_view mainChannel = GetMainChannel(material);
    for (const int type : kMaterialTextureOrder) {
        const char* name = GetTextureChannel(type).materialProperty;
        const std::vector<KNyxTexture*> textures = GetTexturesOf(material.FindProperty(name));
        for (size_t i = name == mainChannel ? placeCount : 0; i < textures.size(); ++i)
            notice.Add(textures[i]->GetName(), textures[i]);
    }
}

void NoteLayerTextures(const KNyxGeometry& geometry, const KBakedMesh* baked, KNotice& notice)
{
    std::set<const KNyxTexture*> known = {nullptr};
    for (const KBakedMesh::KLook& look : baked ? baked->looks : std::vector<KBakedMesh::KLook>())
        known.insert(std::begin(look.textures), std::end(look.textures));
    const KLoadedContent content(geometry);
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (const int type : kMaterialTextureOrder) {
            const auto* element = layer->GetTextures(KNyxLayerElement::ELayerElementType(type));
            if (!element || !element->UsesDirectArray())
                continue;
            for (const KNyxTexture* texture :
                 KNyxLockedArray<KNyxTexture* const>(element->GetDirectArray())) {
                if (!known.contains(texture))
                    notice.Add(texture->GetName(), texture);
            }
        }
    }
}

KString DescribeLostAxes(const KNyxScene& scene)
{
    const KNyxAxisSystem axes = scene.GetGlobalSettings().GetAxisSystem();
    int sign = 1;
    if (axes.GetUpVector(sign) == KNyxAxisSystem::eYAxis && sign == 1 &&
        axes.GetCoorSystem() == KNyxAxisSystem::eRightHanded)
        return {};
    return "Not turned: the y axis counts as up and the axes as right-handed, but the scene has others\n";
}

KString DescribeLostUnit(const KNyxScene& scene)
{
    const double unit = scene.GetGlobalSettings().GetSystemUnit().GetScaleFactor();
    if (unit == 1)
        return {};
    return KString("Not scaled: numbers stay in the unit of the scene, which is ") +
           KNumberText::General(unit, 6).Buffer() + " cm\n";
}

KString DescribeLostAttributes(KNyxScene& scene)
{
    KNotice nodes("Written with their default attribute alone: nodes");
    for (KNyxNodeWalk walk(*scene.GetRootNode()); const KNyxNode* node = walk.Next();) {
        if (node->GetNodeAttributeCount() > (node->GetNodeAttribute() ? 1 : 0))
            nodes.Add(node->GetName());
    }
    return nodes.GetLine();
}

KString DescribeLostLayers(KNyxScene& scene)
{
    KNotice colors("Not written: vertex colors"), uvs("Not written: further texture coordinates");
    for (KNyxNodeWalk walk(*scene.GetRootNode()); const KNyxNode* node = walk.Next();) {
        const KNyxMesh* mesh = KNyxCast<KNyxMesh>(node->GetNodeAttribute());
        if (!mesh)
            continue;
        const KLoadedContent content(*mesh);
        if (mesh->GetLayerCount(KNyxLayerElement::eVertexColors) > 0)
            colors.Add(node->GetName());
        if (mesh->GetUVLayerCount() > 1)
            uvs.Add(node->GetName());
    }
    return colors.GetLine() + uvs.GetLine();
}

KString DescribeShownNodes(KNyxNode& root)
{
    KNotice nodes("Shown in the file: nodes that are hidden");
    for (KNyxNodeWalk walk(root); const KNyxNode* node = walk.Next();) {
        if (!node->GetVisibility())
            nodes.Add(node->GetName());
    }
    return nodes.GetLine();
}

KString DescribeLostNames(KNyxScene& scene)
{
    KNotice names("Names with \"_\" for letters that are not from A to Z");
    const auto check = [&](const KNyxObject& object) {
        const auto isForeign = [](char c) { return uint8_t(c) > 127; };
        if (std::ranges::any_of(KString::ViewOf(object.GetName()), isForeign))
            names.Add(object.GetName(), &object);
    };
    for (KNyxNodeWalk walk(*scene.GetRootNode()); const KNyxNode* node = walk.Next();) {
        if (!node->GetGeometry())
            continue;
        check(*node);
        for (int i = 0; const auto* material = node->GetSrcObject<KNyxSurfaceMaterial>(i); ++i)
            check(*material);
    }
    return names.GetLine();
}

KString DescribeLostNodes(KNyxScene& scene)
{
    KNotice cameras("Not written: cameras"), lights("Not written: lights"), motion("Not written: motion");
    std::set<KString> takes;
    for (KNyxNodeWalk walk(*scene.GetRootNode()); KNyxNode* node = walk.Next();) {
        if (node->GetCamera())
            cameras.Add(node->GetName());
        if (node->GetLight())
            lights.Add(node->GetName());
        ListTakesWithKeys(node, eMotion, takes);
        ListTakesWithKeys(node->GetNodeAttribute(), eMotion, takes);
    }
    for (int i = 0; const auto* stack = scene.GetSrcObject<KNyxAnimStack>(i); ++i) {
        if (HasKeys(*stack))
            takes.insert(stack->GetName());
    }
    for (const KString& take : takes)
        motion.Add(take);
    return cameras.GetLine() + lights.GetLine() + motion.GetLine();
}

} // namespace nyxsdk_cm_infra
