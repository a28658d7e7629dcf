/*
 * Carries over what cloning an object alone misses: references held outside connections, names,
 * layer membership and settings that depend on order. For each pair MakeClone comes first, then
 * RedirectClone before any links are made, DropCopiedSources just before the pair's own links and
 * CompleteClone after them. The find function gives the clone of an object, or null if it was not
 * cloned, and most steps then keep the original or skip the entry. CallAs picks the overloads of
 * Redirect and Complete by class.
 */
#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/matching_layers.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/layers/material_indices.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/constraints/constraint_ik.h"
#include "nyxfilesdk/scene/conversion/set_alone.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

// What objects know of each other beside their connections, carried over to their clones.

namespace nyxsdk_cm_infra
{

class KSceneCopy
{
public:
    /// The copies of the root node and of the settings take the places of those that each new scene has. The
    /// cameras of the settings are no members, but for the switcher.
    static void Redirect(KNyxScene& original, KNyxScene& clone, const KFindClone& findClone)
    {
        // Without a clone of the root node the new scene keeps the one it was made with. The old
        // root goes before the copy is connected, so the scene doesn't hold two.
        if (auto* root = KNyxCast<KNyxNode>(findClone(original.GetRootNode()))) {
            clone.GetRootNode()->Destroy();
            clone.ConnectSrcObject(root);
            clone.mRootNode = root;
        }
        if (KNyxObject* settings = findClone(&original.GetGlobalSettings())) {
            clone.GetGlobalSettings().Destroy();
            clone.ConnectSrcObject(settings);
        }
        KNyxGlobalCameraSettings& cameras = clone.GetGlobalCameraSettings();
        const KNyxGlobalCameraSettings& model = original.GetGlobalCameraSettings();
        cameras.SetCameraSwitcher(KNyxCast<KNyxCameraSwitcher>(findClone(model.GetCameraSwitcher())));
        // The producer cameras are made in the clone only if the original has them, and before the
        // assignment that copies the camera settings.
        if (model.GetCameraProducerPerspective()) {
            cameras.CreateProducerCameras();
            cameras = model;
        }
    }
};

namespace
{

/// The sources of which a clone is made with copies of its own.
struct KCopiedSources
{
    // A clone of this class comes with its own copies of the sources below, which would stand
    // beside the clones that the graph walk makes.
    const kNyxClassId& owner;
    const kNyxClassId& source;
};

// clang-format off
constexpr KCopiedSources kCopiedSources[] = {
    {KNyxGeometry::ClassId,         KNyxDeformer::ClassId},
    {KNyxSkin::ClassId,             KNyxCluster::ClassId},
    {KNyxTrimNurbsSurface::ClassId, KNyxBoundary::ClassId},
    {KNyxBoundary::ClassId,         KNyxNurbsCurve::ClassId},
    {KNyxNurbsSurface::ClassId,     KNyxNode::ClassId},
};
// clang-format on

template <class T>
void ReplaceByClones(KNyxLayerElementArrayTemplate<T*>& objects, const KFindClone& findClone)
{
    // Entries are exchanged in place, so indices into the array stay valid. An entry without a
    // clone goes on pointing to the original.
    for (T*& object : KNyxLockedArray<T*>(objects)) {
        if (T* clone = KNyxCast<T>(findClone(object)))
            object = clone;
    }
}

void Redirect(KNyxLayerContainer& original, KNyxLayerContainer& clone, const KFindClone& findClone)
{
    using Element = KNyxLayerElement;
    // Looks through the nodes that use the geometry and stops at the first that is cloned as well,
    // or at the end of the list.
    bool hasClonedNode = false;
    for (int i = 0; KNyxNode* node = hasClonedNode ? nullptr : original.GetDstObject<KNyxNode>(i); ++i)
        hasClonedNode = findClone(node);
    // The smaller count keeps GetLayer within both containers.
    for (int i = 0; i < std::min(original.GetLayerCount(), clone.GetLayerCount()); ++i) {
        KNyxLayer& layer = *clone.GetLayer(i);
        const KNyxLayerElementMaterial* model = original.GetLayer(i)->GetMaterials();
        // The list is emptied only if a node using the geometry was cloned too and the original's
        // element was not given its materials. In the other cases the entries are led to the
        // cloned materials.
        if (KNyxLayerElementMaterial* materials = layer.GetMaterials();
            materials && materials->UsesDirectArray()) {
            // Nodes that share the geometry may each have their own materials.
            if (hasClonedNode && model && !model->WasGivenMaterials())
                materials->GetDirectArray().Clear();
            else
                ReplaceByClones(materials->GetDirectArray(), findClone);
        }
        // Each texture channel has an element type of its own, so all of them are tried, and those
        // the layer lacks are skipped.
        for (int type = Element::eFirstTextureChannel; type < Element::eElementTypeCount; ++type) {
            if (KNyxLayerElementTexture* textures = layer.GetTextures(Element::ELayerElementType(type)))
                ReplaceByClones(textures->GetDirectArray(), findClone);
        }
    }
}

void Redirect(KNyxPose& original, KNyxPose& clone, const KFindClone& findClone)
{
    for (int i = 0; i < original.GetCount(); ++i) {
        // The matrix and its local flag come from the original; only the node is exchanged for its
        // clone.
        clone.Add(KNyxCast<KNyxNode>(findClone(original.GetNode(i))), original.GetMatrix(i),
                  original.IsLocalMatrix(i), true);
    }
}

void Complete(const KNyxNode& original, KNyxNode& clone, const KFindClone&)
{
    ForEachMaterialIndices(clone, &KMaterialIndices::Settle);
    // Where attributes stayed behind, the others have moved up.
    const bool hasAll = clone.GetNodeAttributeCount() == original.GetNodeAttributeCount();
    // With 3 attributes and default index 2, a clone that got just 2 of them starts at 0, since
    // index 2 would point past the end. A clone without attributes keeps its index as it is.
    if (clone.GetNodeAttributeCount() > 0)
        clone.DefaultAttributeIndex.Set(hasAll ? original.GetDefaultNodeAttributeIndex() : 0);
}

/// Users and links know what lies in another document by its name there.
void Complete(const KNyxDocument& original, KNyxDocument& clone, const KFindClone& findClone)
{
    // Applies only when the document around it was cloned in the same call.
    if (findClone(original.GetDocument()))
        clone.SetInitialName(original.GetInitialName());
}

void Complete(const KNyxTrimNurbsSurface&, KNyxTrimNurbsSurface& clone, const KFindClone&)
{
    // Has to wait for the links, which connect the boundaries that the regions are built from.
    clone.RebuildRegions();
}

void Complete(const KNyxLayeredTexture& original, KNyxLayeredTexture& clone, const KFindClone&)
{
    // Blend modes are stored by index, so with a texture missing they would land on the wrong
    // ones. The loop below ends when the original has no mode for the index.
    if (clone.GetSrcObjectCount<KNyxTexture>() != original.GetSrcObjectCount<KNyxTexture>())
        return;
    KNyxTexture::EBlendMode mode;
    for (int i = 0; original.GetTextureBlendMode(i, mode); ++i)
        clone.SetTextureBlendMode(i, mode);
}

/// The video that comes along with a copy doesn't know a name that the texture was given since, or has from
/// its original.
void Complete(const KNyxTexture& original, KNyxTexture& clone, const KFindClone&)
{
    // An instance goes on asking its original. A texture that merely follows its own video needs
    // nothing either, as the video brings the name. A copy made from an instance without a picture
    // does go on, and gets the names which that instance shows.
    if (clone.IsAReferenceTo() || (original.HasOwnPicture() && !original.HasOwnFileName()))
        return;
    clone.SetFileName(original.GetFileName());
    clone.SetRelativeFileName(original.GetRelativeFileName());
    KeepFilesOfSource(original, clone);
}

/// Curves that are cloned with what they animate go on in the layers of their originals, or in those of the
/// same names where the clone is.
void JoinLayers(const KNyxAnimCurveNode& original, KNyxAnimCurveNode& clone, const KFindClone& findClone)
{
    const KNyxProperty& root = original.GetRootProperty();
    bool isWithOwner = false;
    for (int i = 0, count = root.GetDstCount(); i < count && !isWithOwner; ++i) {
        const KNyxProperty property = root.GetDst(i);
        // Only a link into a property of a cloned object counts; a link to a whole object, such as
        // a layer, says nothing about what the curves animate.
        isWithOwner = !property.IsRoot() && findClone(property.GetNyxObject());
    }
    // Without a cloned owner the list is empty and the curves join no layer here.
    for (KNyxAnimLayer* layer : isWithOwner ? GetLayers(original) : std::vector<KNyxAnimLayer*>()) {
        // A layer that was cloned too gets its members through the links.
        if (findClone(layer))
            continue;
        KNyxDocument* document = clone.GetDocument();
        // A clone outside any document joins the original's own layer.
        KNyxAnimLayer& own = document ? FindOrCreateMatchingLayer(*layer, *document) : *layer;
        // The links may have made it a member already, and it must not be added twice.
        if (!own.IsMember(&clone))
            own.AddMember(&clone);
    }
}

/// Calls the function with the two as each of the classes that both are of.
template <class... T, class Function>
void CallAs(KNyxObject& original, KNyxObject& clone, Function function)
{
    // The calls run in the order of the listed classes. A failed cast gives null and skips that
    // class, and an object that is of several listed classes gets a call for each.
    auto call = [&](auto* first, auto* second) {
        if (first && second)
            function(*first, *second);
    };
    (call(KNyxCast<T>(&original), KNyxCast<T>(&clone)), ...);
}

} // namespace

KNyxObject* MakeClone(const KNyxObject& original, KNyxObject* container, KNyxObject::ECloneType type)
{
    if (const auto* node = KNyxCast<KNyxNode>(&original))
        ForEachMaterialIndices(*node, &KMaterialIndices::Follow); // before its materials are listed
    KNyxObject* clone = original.TypedClone(container, type);
    const KNyxDocument* home = original.GetDocument();
    KNyxDocument* document = clone ? clone->GetDocument() : nullptr;
    // Take infos belong to a document, so they are brought over only when the clone lies in a
    // different one.
    if (auto* animated = KNyxCast<KNyxTakeNodeContainer>(clone);
        animated && home && document && home != document)
        BringTakeInfos(*animated, *home, *document);
    // Only a copy gets the property values below; any other type of clone is finished here.
    if (type != KNyxObject::eCloneCopy)
        return clone;
    // Where TypedClone gives nothing for a layered texture, CloneObject makes the copy instead.
    if (const auto* layered = KNyxCast<KNyxLayeredTexture>(&original); layered && !clone)
        return CloneObject(*layered, container, type);
    if (clone) // the Clone of some classes leaves them out
        ChangeBesideCurves(clone, [&] { KNyxObjectInternal::CopyProperties(original, *clone); });
    return clone;
}

void DropCopiedSources(const KNyxObject& original, KNyxObject& clone,
                       const std::function<bool(KNyxObject&)>& isReplaced)
{
    for (const auto& [owner, kind] : kCopiedSources) {
        const int count = clone.Is(owner) ? clone.GetSrcObjectCount(kind) : 0;
        // Copies and originals are matched by index, which holds only while both have the same
        // number of sources of the kind.
        if (count == 0 || count != original.GetSrcObjectCount(kind))
            continue;
        // Gathered first, because destroying a copy shifts the indices. The pointers are weak,
        // because one copy may take another with it.
        std::vector<KNyxWeakPointer<KNyxObject>> copies;
        for (int i = 0; i < count; ++i) {
            KNyxObject* copy = clone.GetSrcObject(kind, i);
            // A higher ID marks an object made after the clone, so it is one of its copies. With
            // clone 120, a source 121 may go, while a shared source 57 stays.
            if (copy->GetUniqueID() > clone.GetUniqueID() && isReplaced(*original.GetSrcObject(kind, i)))
                copies.emplace_back(copy);
        }
        for (KNyxObject* copy : copies) {
            if (copy)
                copy->Destroy();
        }
    }
}

void RedirectClone(KNyxObject& original, KNyxObject& clone, const KFindClone& findClone)
{
    CallAs<KNyxLayerContainer, KNyxPose>(original, clone,
                                         [&](auto& from, auto& to) { Redirect(from, to, findClone); });
    // Scenes have their function in KSceneCopy, beside the overloads, and so get a call of their
    // own.
    CallAs<KNyxScene>(original, clone,
                      [&](auto& from, auto& to) { KSceneCopy::Redirect(from, to, findClone); });
}

void CompleteClone(KNyxObject& original, KNyxObject& clone, const KFindClone& findClone)
{
    CallAs<KNyxCharacter>(original, clone, [&](KNyxCharacter& from, KNyxCharacter& to) {
        // A controlled node that was not cloned stays in the copied control set as it is, so both
        // characters then refer to it.
        to.GetControlSet().CopyContent(from.GetControlSet(), [&](KNyxNode* node) {
            auto* nodeClone = KNyxCast<KNyxNode>(findClone(node));
            return nodeClone ? nodeClone : node;
        });
    });
    CallAs<KNyxNode, KNyxDocument, KNyxTrimNurbsSurface, KNyxLayeredTexture, KNyxTexture>(
        original, clone, [&](auto& from, auto& to) { Complete(from, to, findClone); });
    CallAs<KNyxAnimCurveNode>(original, clone,
                              [&](auto& from, auto& to) { JoinLayers(from, to, findClone); });
    const auto* constraint = dynamic_cast<const KNyxWeightedConstraint*>(&original);
    if (auto* copy = constraint ? dynamic_cast<KNyxWeightedConstraint*>(&clone) : nullptr)
        copy->KeepNamesOf(*constraint, findClone);
    // A constraint is made with what its original moves.
    if (auto* copy = dynamic_cast<KNyxSourceConstraint*>(&clone))
        copy->SetConstrainedObject(findClone(copy->GetConstrainedObject()));
    // A joint without a clone keeps its present connection, so the copied handle may still use
    // joints of the original.
    if (auto* copy = KNyxCast<KNyxConstraintSingleChainIK>(&clone)) {
        for (KNyxProperty joint : {copy->FirstJoint, copy->EndJoint}) {
            if (KNyxObject* jointClone = findClone(joint.GetDstObject()))
                joint.SetDstObject(jointClone);
        }
    }
}

} // namespace nyxsdk_cm_infra
