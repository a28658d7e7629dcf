/*
 * Compares a scene with what the output can hold and warns of values that would be dropped.
 * WarnOfEarlyLosses drives the work: nodes below the root come first, then the settings of the
 * scene, then its members, and last the materials. Most checks are tests handed to WarnOfFirst,
 * which reports the first match. The list of written nodes from the first step is used again at
 * the end to find the materials that geometries use.
 */
#include "nyxfilesdk/animation/channel_names.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/inside_attributes.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <unordered_set>

// Warnings about what the early layout of version 5 can't hold: one for each reason, with the first object
// that loses something.

namespace nyxsdk_cm_infra
{
namespace
{

using enum KNyxNodeAttribute::EAttributeType;

// Keys count even when the present value is 1, since animation can move it away from there.
bool IsEverScaled(const KNyxNode& node)
{
    return node.LclScaling.Get() != nyxVectorTemplate3<double>(1, 1, 1) ||
           HasKeys(node, PropertyNameToChannelName(node.LclScaling.GetName()));
}

bool HasDecayOrShadows(const KNyxNode* node)
{
    const KNyxLight* light = node->GetLight();
    return light && (light->DecayType.Get() != KNyxLight::eNoDecay || light->EnableNearAttenuation.Get() ||
                     light->EnableFarAttenuation.Get() || light->CastShadows.Get());
}

// The order of the vector decides which object is named, and one call gives at most one warning
// however many objects match.
template <class Object, class Test>
void WarnOfFirst(const std::vector<const Object*>& objects, const char* reason, Test isLost)
{
    if (const auto found = std::ranges::find_if(objects, isLost); found != objects.end())
        WarnOfLoss(**found, reason);
}

/// Returns the nodes that are written: those below the root.
std::vector<const KNyxNode*> WarnOfLostNodeValues(KRecordWriter& out, KNyxNode& root, bool isConverted)
{
    std::vector<const KNyxNode*> written;
    std::unordered_set<const KNyxNode*> belowScaled;
    KNyxNodeWalk walk(root);
    // The first Next takes the root off the walk, which keeps it out of the written nodes.
    for (walk.Next(); const KNyxNode* node = walk.Next();) {
        written.push_back(node);
        const KNyxNode* parent = node->GetParent(); // null when a host has ended it meanwhile
        // Hands the mark down from parent to child, so the walk has to reach parents first. In a
        // chain of root, A, B and C where A alone is scaled, B and C are marked but A isn't. A
        // null parent marks nothing.
        if (belowScaled.contains(parent) || (parent && IsEverScaled(*parent)))
            belowScaled.insert(node);
    }

    WarnOfFirst(written, "version 5 has no attributes of its kind", [&](const KNyxNode* node) {
        const KNyxNodeAttribute* attribute = node->GetNodeAttribute();
        return attribute && !FindInsideAttribute(out, *node) &&
               !(isConverted && attribute->GetAttributeType() == eNurbsSurface);
    });
    WarnOfFirst(written, "version 5 has one attribute for each node",
                [](const KNyxNode* node) { return node->GetNodeAttributeCount() > 1; });
    WarnOfFirst(written, "version 5 has no pivots and no orders of rotation", [&](const KNyxNode* node) {
        return !isConverted && HasPivots(*node, KNyxNode::eSourceSet) && !HasPropertyBlock(out, *node);
    });
    // An enabled limit also satisfies HasBounds, so this warning can come up just where the writer
    // has neither mHasPropertyBlocks nor mOuter.
    WarnOfFirst(written, "version 5 has no bounds of limits that are not active", [&](const KNyxNode* node) {
        return HasInactiveBounds(*node) && !HasPropertyBlock(out, *node);
    });
    WarnOfFirst(written, "version 5 has one way to inherit scaling and one to blend rotations",
                [&](const KNyxNode* node) {
                    // An inherit type other than eRrSs is reported below a scaled node and passed
                    // over elsewhere; quaternion interpolation is reported wherever it is used.
                    const bool isVisible = belowScaled.contains(node) ||
                                           node->GetUseQuaternionForInterpolation(KNyxNode::eSourceSet);
                    return isVisible && HasOwnMotionRules(*node) && !HasPropertyBlock(out, *node);
                });
    // Depends on the writer as a whole: a block that a single node gets for its pivots doesn't
    // suppress this warning.
    if (!out.mHasPropertyBlocks)
        WarnOfFirst(written, "version 5 has no decay and no shadows of lights", HasDecayOrShadows);
    WarnOfFirst(written, "version 5 has only numbers as values of the user's properties", LosesUserValue);
    return written;
}

void WarnOfLostMembers(KNyxScene& scene, const std::vector<const KNyxObject*>& members)
{
    const KNyxNodeAttribute* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    // Testing the top of a detached tree is enough, as its children have a parent. The node of the
    // camera switcher is exempt.
    WarnOfFirst(members, "version 5 has only the nodes below the root", [&](const KNyxObject* member) {
        const auto* node = KNyxCast<KNyxNode>(member);
        return node && !node->GetParent() && node != scene.GetRootNode() &&
               !(switcher && switcher->GetNode() == node);
    });
    WarnOfFirst(members, "version 5 has no constraints", [](const KNyxObject* member) {
        const auto* constraint = KNyxCast<KNyxConstraint>(member);
        return constraint && constraint->GetConstraintType() != KNyxConstraint::eCharacter;
    });
    WarnOfFirst(members, "version 5 has no generic nodes and no containers", [](const KNyxObject* member) {
        return member->Is(KNyxGenericNode::ClassId) || member->Is(KNyxContainer::ClassId);
    });
    WarnOfFirst(members, "version 5 has only videos that something uses", [](const KNyxObject* member) {
        // Equal counts mean that nothing but collections uses the video, or nothing at all. With
        // one document and one other user the counts are 2 and 1, so it isn't reported.
        return member->Is(KNyxVideo::ClassId) && // documents are collections too
               member->GetDstObjectCount() == member->GetDstObjectCount<KNyxCollection>();
    });
    WarnOfFirst(members, "version 5 has the properties that a user gave to nodes, and no others",
                [](const KNyxObject* member) {
                    bool isLost = false;
                    if (!member->Is(KNyxNode::ClassId))
                        ForEachProperty(*member, eFlagUserDefined,
                                        [&](const KNyxProperty&) { isLost = true; });
                    return isLost;
                });
}

} // namespace

void WarnOfEarlyLosses(KRecordWriter& out, bool isConverted)
{
    KNyxScene& scene = *out.GetScene();
    // Comes before the test for a root, so a scene without one still gets this check, but none of
    // the later ones.
    WarnOfLostProperties(scene);
    if (!scene.GetRootNode())
        return;
    const std::vector<const KNyxNode*> written = WarnOfLostNodeValues(out, *scene.GetRootNode(), isConverted);

    const KNyxGlobalSettings& settings = scene.GetGlobalSettings();
    if (settings.GetAxisSystem() != KNyxAxisSystem::OpenGL || settings.UnitScaleFactor.Get() != 1)
        WarnOfLoss(scene, "version 5 has no axes and no unit");

    std::vector<const KNyxObject*> members;
    for (int i = 0; const KNyxObject* member = scene.GetMember(i); ++i)
        members.push_back(member);
    WarnOfLostMembers(scene, members);

    if (!out.mOptions.model || !out.mOptions.material)
        return;
    std::unordered_set<const KNyxObject*> used;
    for (const KNyxNode* node : written) {
        // Nodes without geometry add nothing, so a material that is found on such nodes alone is
        // reported below.
        if (node->GetGeometry()) {
            const std::vector<KNyxSurfaceMaterial*> materials = ListEarlyMaterials(*node);
            used.insert(materials.begin(), materials.end());
        }
    }
    WarnOfFirst(members, "version 5 has only the materials of geometries", [&](const KNyxObject* member) {
        return member->Is(KNyxSurfaceMaterial::ClassId) && !used.contains(member);
    });
}

} // namespace nyxsdk_cm_infra
