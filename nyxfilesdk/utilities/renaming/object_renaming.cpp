#include "nyxfilesdk/utilities/renaming/object_renaming.h"

#include "nyxfilesdk/base/text/name.h"
#include "nyxfilesdk/geometry/deformers/deformer.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <vector>

namespace nyxsdk_cm_infra
{

bool RenameObjects(KNyxScene& scene, const std::function<bool(KName&)>& rename,
                   const std::function<void()>& beginClass)
{
    struct KClass
    {
        const kNyxClassId& id;
        std::vector<KNyxObject*> objects = {};
    };
    KClass classes[] = {
        {KNyxNode::ClassId},           {KNyxNodeAttribute::ClassId},   {KNyxPose::ClassId},
        {KNyxGlobalSettings::ClassId}, {KNyxSurfaceMaterial::ClassId}, {KNyxTexture::ClassId},
        {KNyxVideo::ClassId},          {KNyxDeformer::ClassId},        {KNyxSubDeformer::ClassId},
        {KNyxConstraint::ClassId}};
    // In one walk: asked class by class, the scene would make ten lists and keep them.
    for (int i = 0; KNyxObject* member = scene.GetMember(i); ++i) {
        const auto found = std::ranges::find_if(classes, [&](const KClass& c) { return member->Is(c.id); });
        if (found != std::end(classes))
            found->objects.push_back(member);
    }

    bool result = false;
    KName name;
    for (const KClass& next : classes) {
        if (beginClass)
            beginClass();
        for (KNyxObject* object : next.objects) {
            name.SetInitialName(object->GetName());
            name.SetNameSpace("");
            result |= rename(name);
            object->SetNameSpace(name.GetNameSpace());
            object->SetName(name.GetCurrentName());
        }
    }
    return result;
}

} // namespace nyxsdk_cm_infra
