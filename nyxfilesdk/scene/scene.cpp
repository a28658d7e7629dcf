/*
 * Builds, copies, empties and ends a scene, and gives access to what is in it. Members are objects
 * connected to the scene as sources, so the counts, getters, adds and removes are queries or
 * changes of these connections by class. Construct makes a root node and global settings, and
 * Clear brings the scene back to such a state. Clear and Destruct both end members through
 * DestroyMembers, after handing over what is used elsewhere where that applies. Time warp sets and
 * asset instances are kept in maps of their own beside the connections.
 */
#include "nyxfilesdk/scene/scene.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/assets/asset_interfaces.h"
#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/meshes/subdiv.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_curve.h"
#include "nyxfilesdk/geometry/surfaces/nurbs_surface.h"
#include "nyxfilesdk/geometry/surfaces/patch.h"
#include "nyxfilesdk/geometry/surfaces/trim_nurbs_surface.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/connections/query.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/attributes/camera_switcher.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/attributes/lod_group.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/optical_reference.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/generic_node.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/take_time_warps.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

namespace
{

template <class T>
T* Find(const KNyxScene& scene, const char* name)
{
    return KNyxCast<T>(scene.FindSrcObject(T::ClassId, name));
}

/// Returns the index of the last one.
template <class T>
int CreateMember(KNyxScene& scene, const char* name)
{
    // The new member is the last of its class, so its index is the count less one: with three
    // characters there, the fourth gets index 3.
    T::Create(&scene, name);
    return scene.GetSrcObjectCount<T>() - 1;
}

void DestroyMember(KNyxObject* member)
{
    // The getters give null for an index without a member, and destroying by such an index then
    // does nothing.
    if (member)
        member->Destroy();
}

template <class T>
void Fill(KArrayTemplate<T*>& array, const KNyxScene& scene)
{
    // The array is replaced, not added to. The first index without a member of the class ends the
    // loop, so the order is that of the connections.
    array.Clear();
    for (int i = 0; T* member = scene.GetSrcObject<T>(i); ++i)
        array.Add(member);
}

bool HasAttribute(const KNyxNode& node, const kNyxClassId& attributeClass)
{
    return node.GetSrcObject(attributeClass);
}

bool HasAttribute(const KNyxNode& node, KNyxNodeAttribute::EAttributeType type)
{
    // Looks through all attributes of the node, not just the first, and compares the type value
    // that each reports rather than its class.
    for (int i = 0; const KNyxNodeAttribute* attribute = node.GetNodeAttributeByIndex(i); ++i) {
        if (attribute->GetAttributeType() == type)
            return true;
    }
    return false;
}

/// Adds those of the node and all below it that have such an attribute.
template <class Attribute>
void AddWithAttribute(KArrayTemplate<KNyxNode*>& nodes, const Attribute& attribute, KNyxNode* root)
{
    if (!root)
        return;
    // The walk begins with the root itself, so the root is added too when it has such an
    // attribute.
    for (KNyxNodeWalk walk(*root); KNyxNode* node = walk.Next();) {
        if (HasAttribute(*node, attribute))
            nodes.Add(node);
    }
}

} // namespace

NYX_REGISTER_CLASS(KNyxScene)

KNyxScene::KNyxScene(KNyxSdkManager& manager, const char* name)
    : KNyxDocument(manager, name), mGlobalCameraSettings(*this)
{}

KNyxScene::~KNyxScene() = default;

void KNyxScene::Construct(const KNyxObject* from)
{
    // The base comes first, then the root node and the global settings, so a new scene has both
    // before settings are copied. From a model scene only the settings are taken here; its members
    // are not.
    KNyxDocument::Construct(from);
    mRootNode = KNyxNode::Create(this, "RootNode");
    GetGlobalSettings(); // makes them
    if (const auto* model = KNyxCast<KNyxScene>(from))
        CopySettingsFrom(*model);
}

void KNyxScene::Destruct(bool recursive, bool dependents)
{
    // The order counts: producer cameras and processors end while the other members are still
    // there, asset instances are given away or ended next, and the base ends the rest.
    mGlobalCameraSettings.DestroyProducerCameras();
    // A host may have registered this class. Its objects end first.
    if (kNyxClassId processors = GetNyxSdkManager()->FindClass("KNYXSceneProcessor"); processors.IsValid())
        DestroyMembers(processors, false);
    if (!mAssetInstances.empty())
        HandOverMembers(*this); // who uses them elsewhere keeps them
    // The exchange empties the member before the loop starts, so a call below that reaches this
    // scene's map cannot disturb the iteration.
    for (const auto& [id, object] : std::exchange(mAssetInstances, {})) {
        KNyxDocument* home = object ? object->GetDocument() : nullptr;
        // An instance that now lives in a document outside this scene is not ended. If that
        // document is a scene, it takes over the duty to end it; otherwise the instance is just
        // left alone.
        if (home && !IsSameOrAbove(*this, *home, KNyxDocument::ClassId)) {
            if (auto* scene = KNyxCast<KNyxScene>(home))
                scene->AddAssetInstances(object);
            continue;
        }
        // Objects that implement the asset interface are given back with Release, others are
        // destroyed. The cast goes across to an interface that KNyxObject does not declare, hence
        // dynamic_cast. An object that is already gone is null and falls through both branches.
        if (auto* asset =
                dynamic_cast<halvoran::platform::assets::IAssetInstance*>(static_cast<KNyxObject*>(object)))
            asset->Release();
        else if (object)
            object->Destroy();
    }
    KNyxDocument::Destruct(recursive, dependents);
}

KNyxScene& KNyxScene::operator=(const KNyxScene& other)
{
    KNyxDocument::operator=(other);
    CopyPropertiesFrom(other);
    CopySettingsFrom(other);
    // The map is copied but its sets are held by shared pointers, so both scenes refer to the same
    // sets afterwards.
    mTakeTimeWarpSets = other.mTakeTimeWarpSets;
    // Copied in place, and only when both scenes have an info; otherwise this scene's stays as it
    // was.
    if (KNyxDocumentInfo* info = GetDocumentInfo(); info && other.GetDocumentInfo()) {
        *info = *other.GetDocumentInfo();
        for (auto* url : {&info->DocumentUrl, &info->SrcDocumentUrl, &info->DocumentEmbeddedUrl})
            url->Set({}); // it has no file yet
        info->SetWorkingFolder({});
    }
    return *this;
}

void KNyxScene::CopySettingsFrom(const KNyxScene& other)
{
    mGlobalLightSettings = other.mGlobalLightSettings;
    mGlobalCameraSettings = other.mGlobalCameraSettings;
    mGlobalTimeSettings = other.mGlobalTimeSettings;
    // The span has a line of its own here and in Clear. Keep the two in step when the time
    // settings change.
    mGlobalTimeSettings.mTimelineSpan = other.mGlobalTimeSettings.mTimelineSpan;
    // Assigns the contents; each scene keeps a settings object of its own.
    GetGlobalSettings() = other.GetGlobalSettings();
}

KNyxObject* KNyxScene::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxScene* clone = CloneObject(*this, container, type);
    if (clone)
        clone->SetInitialName("");
    return clone;
}

void KNyxScene::Clear()
{
    // Must come before anything is destroyed, so that members used elsewhere have left by then.
    HandOverMembers(*this);
    // Taken out so that DestroyMembers does not meet the root among the members. The same node is
    // connected again below, and pointers to it normally outlive a Clear.
    DisconnectSrcObject(GetRootNode());
    mGlobalCameraSettings.DestroyProducerCameras();
    mGlobalCameraSettings.RestoreDefaultSettings();

    DestroyMembers({}, true);
    // It may have ended with them: as the child of a member, or as the node of the switcher.
    if (!mRootNode)
        mRootNode = KNyxNode::Create(GetNyxSdkManager(), "RootNode");
    KNyxNode* root = GetRootNode();
    ConnectSrcObject(root);
    // Keeps the take node at index 0. Going from the back leaves the lower indices valid: with
    // three take nodes, 2 goes first, then 1.
    for (int i = root->GetTakeNodeCount() - 1; i > 0; --i)
        root->RemoveTakeNode(i);
    mGlobalLightSettings.RestoreDefaultSettings();
    mGlobalTimeSettings.RestoreDefaultSettings();
    mGlobalTimeSettings.mTimelineSpan = KNyxGlobalTimeSettings().mTimelineSpan;
    mCurrentTakeName = "";
    mTakeInfos.clear();
    KNyxDocument::Clear();
    GetGlobalSettings(); // makes new ones; without memory for them, the next call does
}

/// Makes no list of them: memory may have run out. Members may end with others.
void KNyxScene::DestroyMembers(const KNyxCriteria& which, bool withAll)
{
    // Instances end before their originals, as they do with the whole scene. Libraries come last: they hand
    // over what nodes around them use.
    enum ETurn { eInstance, eOther, eLibrary, eTurnCount };
    // The test for a document comes first, so a library that is itself a reference to another
    // still waits for the last turn.
    auto getTurn = [](const KNyxObject& member) {
        if (member.GetClassId().Is(KNyxClassKind::eDocument))
            return eLibrary;
        return member.IsAReferenceTo() ? eInstance : eOther;
    };
    const KNyxProperty root = GetRootProperty();
    GetRootProperty().ClearConnectCache();
    for (int turn = 0; turn < eTurnCount; ++turn) {
        // Goes backwards, and the minimum covers members that end along with others. With 10
        // sources, if destroying the one at 9 takes three more with it, 6 are left and the next
        // index is min(9, 6) - 1 = 5. Removals move entries to lower places, so none that is still
        // to come is passed over.
        for (int i = root.GetSrcCount() - 1; i >= 0; i = std::min(i, root.GetSrcCount()) - 1) {
            const KNyxProperty source = root.GetSrc(i);
            // A source may also be a property of some object. Only a root property stands for the
            // object itself.
            KNyxObject* member = source.IsRoot() ? source.GetNyxObject() : nullptr;
            // The comparison is <= and not ==, so a member of an earlier turn that is still there,
            // or has come in since, is taken in a later one. Criteria without a query match
            // everything.
            if (member && getTurn(*member) <= turn &&
                (!which.GetQuery() || which.GetQuery()->IsValid(source)))
                member->Destroy(withAll, withAll);
        }
    }
}

KNyxNode* KNyxScene::GetRootNode() const { return mRootNode; }

KNyxGlobalSettings& KNyxScene::GetGlobalSettings() const
{
    // Looked up on each call and made when there are none, which is why a const scene is cast.
    // Clear may replace the object, so do not keep the reference across it.
    auto* settings = GetSrcObject<KNyxGlobalSettings>();
    return settings ? *settings : *KNyxGlobalSettings::Create(const_cast<KNyxScene*>(this), "GlobalSettings");
}

// Members

// clang-format off
int KNyxScene::GetMaterialCount() const          { return GetSrcObjectCount<KNyxSurfaceMaterial>(); }
int KNyxScene::GetTextureCount() const           { return GetSrcObjectCount<KNyxTexture>(); }
int KNyxScene::GetVideoCount() const             { return GetSrcObjectCount<KNyxVideo>(); }
int KNyxScene::GetNodeCount() const              { return GetSrcObjectCount<KNyxNode>(); }
int KNyxScene::GetGeometryCount() const          { return GetSrcObjectCount<KNyxGeometry>(); }
int KNyxScene::GetGenericNodeCount() const       { return GetSrcObjectCount<KNyxGenericNode>(); }
int KNyxScene::GetPoseCount() const              { return GetSrcObjectCount<KNyxPose>(); }
int KNyxScene::GetTakeNodeContainerCount() const { return GetSrcObjectCount<KNyxTakeNodeContainer>(); }

// The index counts within the class asked for and not over all members, so it is not the same
// number as in another getter.
KNyxSurfaceMaterial* KNyxScene::GetMaterial(int index) const            { return GetSrcObject<KNyxSurfaceMaterial>(index); }
KNyxTexture* KNyxScene::GetTexture(int index) const                     { return GetSrcObject<KNyxTexture>(index); }
KNyxVideo* KNyxScene::GetVideo(int index) const                         { return GetSrcObject<KNyxVideo>(index); }
KNyxNode* KNyxScene::GetNode(int index) const                           { return GetSrcObject<KNyxNode>(index); }
KNyxGeometry* KNyxScene::GetGeometry(int index) const                   { return GetSrcObject<KNyxGeometry>(index); }
KNyxGenericNode* KNyxScene::GetGenericNode(int index) const             { return GetSrcObject<KNyxGenericNode>(index); }
KNyxPose* KNyxScene::GetPose(int index) const                           { return GetSrcObject<KNyxPose>(index); }
KNyxTakeNodeContainer* KNyxScene::GetTakeNodeContainer(int index) const { return GetSrcObject<KNyxTakeNodeContainer>(index); }

KNyxSurfaceMaterial* KNyxScene::GetMaterial(const char* name) const { return Find<KNyxSurfaceMaterial>(*this, name); }
KNyxTexture* KNyxScene::GetTexture(const char* name) const          { return Find<KNyxTexture>(*this, name); }
KNyxNode* KNyxScene::FindNodeByName(const KString& name) const      { return Find<KNyxNode>(*this, name); }
KNyxGenericNode* KNyxScene::GetGenericNode(const char* name) const  { return Find<KNyxGenericNode>(*this, name); }

bool KNyxScene::AddMaterial(KNyxSurfaceMaterial* material)                  { return ConnectSrcObject(material); }
bool KNyxScene::AddTexture(KNyxTexture* texture)                            { return ConnectSrcObject(texture); }
bool KNyxScene::AddVideo(KNyxVideo* video)                                  { return ConnectSrcObject(video); }
bool KNyxScene::AddNode(KNyxNode* node)                                     { return ConnectSrcObject(node); }
bool KNyxScene::AddGeometry(KNyxGeometry* geometry)                         { return ConnectSrcObject(geometry); }
bool KNyxScene::AddGenericNode(KNyxGenericNode* node)                       { return ConnectSrcObject(node); }
bool KNyxScene::AddPose(KNyxPose* pose)                                     { return ConnectSrcObject(pose); }
bool KNyxScene::AddTakeNodeContainer(KNyxTakeNodeContainer* container)      { return ConnectSrcObject(container); }

// Removing cuts the connection and leaves the object alive, unlike the Destroy methods further
// down.
bool KNyxScene::RemoveMaterial(KNyxSurfaceMaterial* material)               { return DisconnectSrcObject(material); }
bool KNyxScene::RemoveTexture(KNyxTexture* texture)                         { return DisconnectSrcObject(texture); }
bool KNyxScene::RemoveVideo(KNyxVideo* video)                               { return DisconnectSrcObject(video); }
bool KNyxScene::RemoveNode(KNyxNode* node)                                  { return DisconnectSrcObject(node); }
bool KNyxScene::RemoveGeometry(KNyxGeometry* geometry)                      { return DisconnectSrcObject(geometry); }
bool KNyxScene::RemoveGenericNode(KNyxGenericNode* node)                    { return DisconnectSrcObject(node); }
bool KNyxScene::RemovePose(KNyxPose* pose)                                  { return DisconnectSrcObject(pose); }
// Poses after the removed one move down by one, so a loop that removes several by index should run
// backwards.
bool KNyxScene::RemovePose(int index)                                       { return DisconnectSrcObject(GetPose(index)); }
bool KNyxScene::RemoveTakeNodeContainer(KNyxTakeNodeContainer* container)   { return DisconnectSrcObject(container); }

int KNyxScene::GetCharacterCount() const      { return GetSrcObjectCount<KNyxCharacter>(); }
int KNyxScene::GetControlSetPlugCount() const { return GetSrcObjectCount<KNyxControlSetPlug>(); }
int KNyxScene::GetCharacterPoseCount() const  { return GetSrcObjectCount<KNyxCharacterPose>(); }

KNyxCharacter* KNyxScene::GetCharacter(int index) const           { return GetSrcObject<KNyxCharacter>(index); }
KNyxControlSetPlug* KNyxScene::GetControlSetPlug(int index) const { return GetSrcObject<KNyxControlSetPlug>(index); }
KNyxCharacterPose* KNyxScene::GetCharacterPose(int index) const   { return GetSrcObject<KNyxCharacterPose>(index); }

// The index returned fits the getter and the Destroy method of the same kind, until an earlier
// member of that kind leaves the scene.
int KNyxScene::CreateCharacter(const char* name)      { return CreateMember<KNyxCharacter>(*this, name); }
int KNyxScene::CreateControlSetPlug(const char* name) { return CreateMember<KNyxControlSetPlug>(*this, name); }
int KNyxScene::CreateCharacterPose(const char* name)  { return CreateMember<KNyxCharacterPose>(*this, name); }

void KNyxScene::DestroyCharacter(int index)      { DestroyMember(GetCharacter(index)); }
void KNyxScene::DestroyControlSetPlug(int index) { DestroyMember(GetControlSetPlug(index)); }
void KNyxScene::DestroyCharacterPose(int index)  { DestroyMember(GetCharacterPose(index)); }
// clang-format on

int KNyxScene::GetCurveOnSurfaceCount() const
{
    // Counts the nodes connected to the surfaces: three surfaces with 2, 0 and 3 nodes give 5. A
    // node connected to two surfaces counts twice.
    int count = 0;
    ForEachMember<KNyxNurbsSurface>(
        [&](const KNyxNurbsSurface& surface) { count += surface.GetSrcObjectCount<KNyxNode>(); });
    return count;
}

void KNyxScene::FillMaterialArray(KArrayTemplate<KNyxSurfaceMaterial*>& materials) const
{
    Fill(materials, *this);
}

void KNyxScene::FillTextureArray(KArrayTemplate<KNyxTexture*>& textures) const { Fill(textures, *this); }
void KNyxScene::FillPoseArray(KArrayTemplate<KNyxPose*>& poses) const { Fill(poses, *this); }
void KNyxScene::FillNodeArray(KArrayTemplate<KNyxNode*>& nodes) const { Fill(nodes, *this); }

void KNyxScene::FillNodeArray(KArrayTemplate<KNyxNode*>& nodes, const kNyxClassId& attributeClass,
                              bool hierarchical) const
{
    nodes.Clear();
    // This way finds nodes that hang below the root, whereas the way below takes the nodes
    // connected to the scene wherever they are in the hierarchy.
    if (hierarchical)
        return FillNodeArrayRecursive(nodes, attributeClass, GetRootNode());
    ForEachMember<KNyxNode>([&](KNyxNode& node) {
        // Has a side effect on the scene although the method is const: attributes of the class
        // that have no name get that of their node. The hierarchical way does not do this.
        for (int i = 0; KNyxObject* attribute = node.GetSrcObject(attributeClass, i); ++i) {
            if (!*attribute->GetName())
                attribute->SetName(node.GetName());
        }
        if (HasAttribute(node, attributeClass))
            nodes.Add(&node);
    });
}

void KNyxScene::FillNodeArray(KArrayTemplate<KNyxNode*>& nodes, EAttributeType type, bool hierarchical) const
{
    nodes.Clear();
    // Here the type becomes a class, while the flat search compares the type value itself. The two
    // can differ where types share a class, as places 2 and 11 of the table do with KNyxMarker.
    if (hierarchical)
        return FillNodeArrayRecursive(nodes, ConvertAttributeTypeToClassID(type), GetRootNode());
    ForEachMember<KNyxNode>([&](KNyxNode& node) {
        if (HasAttribute(node, type))
            nodes.Add(&node);
    });
}

void KNyxScene::FillNodeArrayRecursive(KArrayTemplate<KNyxNode*>& nodes, const kNyxClassId& attributeClass,
                                       KNyxNode* node) const
{
    AddWithAttribute(nodes, attributeClass, node);
}

void KNyxScene::FillNodeArrayRecursive(KArrayTemplate<KNyxNode*>& nodes, EAttributeType type,
                                       KNyxNode* node) const
{
    AddWithAttribute(nodes, type, node);
}

kNyxClassId KNyxScene::ConvertAttributeTypeToClassID(EAttributeType type)
{
    // The place in the table is the value of the type, so entries must stay in the order of
    // EAttributeType. The table holds addresses, so an id is read when the method is called.
    static constexpr const kNyxClassId* kClasses[] = {
        &KNyxNodeAttribute::ClassId,
        &KNyxNull::ClassId,
        &KNyxMarker::ClassId,
        &KNyxSkeleton::ClassId,
        &KNyxMesh::ClassId,
        &KNyxNurb::ClassId,
        &KNyxPatch::ClassId,
        &KNyxCamera::ClassId,
        &KNyxCameraSwitcher::ClassId,
        &KNyxLight::ClassId,
        &KNyxOpticalReference::ClassId,
        &KNyxMarker::ClassId,
        &KNyxNurbsCurve::ClassId,
        &KNyxTrimNurbsSurface::ClassId,
        &KNyxBoundary::ClassId,
        &KNyxNurbsSurface::ClassId,
        &KNyxShape::ClassId,
        &KNyxLodGroup::ClassId,
        &KNyxSubdiv::ClassId,
    };
    // The cast to unsigned catches negative values as well: -1 becomes a huge number, is not below
    // 19, and gives the class for eUnidentified like other types past the end.
    return *kClasses[unsigned(type) < std::size(kClasses) ? type : KNyxNodeAttribute::eUnidentified];
}

// What readers leave with the scene

KSet* KNyxScene::AddTakeTimeWarpSet(const char* takeName)
{
    // The newest one of a name comes first.
    auto place = mTakeTimeWarpSets.lower_bound(takeName);
    // The hint is the first entry of that name, and emplace_hint inserts as close before it as it
    // can. After adding "Walk" twice, the second set is found first; the older one stays in the
    // map, so pointers to it remain valid.
    return mTakeTimeWarpSets.emplace_hint(place, takeName, std::make_shared<KTakeTimeWarps>())->second.get();
}

KSet* KNyxScene::GetTakeTimeWarpSet(const char* takeName) const
{
    // The range holds the sets of one name, newest first. An empty range means that the take has
    // none.
    auto [first, end] = mTakeTimeWarpSets.equal_range(takeName);
    return first != end ? first->second.get() : nullptr;
}

void KNyxScene::AddAssetInstances(KNyxObject* object)
{
    // Keyed by the object's id, so adding the same object again changes nothing. Destruct goes
    // through the map and ends or passes on what is in it.
    if (object)
        mAssetInstances.try_emplace(object->GetUniqueID(), object);
}

} // namespace nyxsdk_cm_infra
