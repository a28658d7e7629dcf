#include "nyxfilesdk/documents/belongings.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/twin_layers.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <optional>
#include <unordered_map>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

using KVisit = std::function<void(KNyxObject&)>;

template <class T>
void VisitElement(const KNyxLayerElementTemplate<T*>* element, const KVisit& visit)
{
    if (!element)
        return;
    for (T* object : KNyxLockedArray<T* const>(element->GetDirectArray())) {
        if (object)
            visit(*object);
    }
}

void VisitLayers(const KNyxLayerContainer& geometry, const KVisit& visit)
{
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        // Others only show what the node has.
        if (const auto* materials = layer->GetMaterials(); materials && materials->WasGivenMaterials())
            VisitElement(materials, visit);
        for (int type = KNyxLayerElement::eFirstTextureChannel; type < KNyxLayerElement::eElementTypeCount;
             ++type)
            VisitElement(layer->GetTextures(KNyxLayerElement::ELayerElementType(type)), visit);
    }
}

/// False when it stays, or leaves for no document.
bool MoveAlone(KNyxObject& object, KNyxDocument* document)
{
    KNyxDocument* home = object.GetDocument();
    if (document == home)
        return false;
    if (home && !object.DisconnectDstObject(home))
        return false;
    const bool isMoved =
        document && (object.IsConnectedDstObject(document) || object.ConnectDstObject(document));
    if (!isMoved)
        return false;
    KKeptFiles::Settle(object);
    if (auto* curves = KNyxCast<KNyxAnimCurveNode>(&object))
        MoveToTwinLayers(*curves, *document);
    return true;
}

/// A long chain of belongings must not fill the stack, so they wait in a list.
template <class Test>
void Move(KNyxObject& object, KNyxDocument* document, Test goesAlong)
{
    if (!MoveAlone(object, document))
        return;
    std::vector<KNyxObject*> waiting;
    auto addBelongings = [&](const KNyxObject& moved) {
        const size_t first = waiting.size();
        ForEachBelonging(moved, [&](KNyxObject& belonging) { waiting.push_back(&belonging); });
        std::reverse(waiting.begin() + ptrdiff_t(first), waiting.end());
    };
    addBelongings(object);
    while (!waiting.empty()) {
        KNyxObject& next = *waiting.back();
        waiting.pop_back();
        if (next.GetDocument() == document || !goesAlong(next))
            continue;
        const bool isDocument = next.GetClassId().Is(KNyxClassKind::eDocument);
        if (!isDocument && !MoveAlone(next, document))
            continue;
        next.SetDocument(document); // moves a document; others hear of it only
        if (!isDocument)
            addBelongings(next);
    }
}

bool LiesIn(const KNyxDocument* inner, const KNyxDocument& outer)
{
    while (inner && inner != &outer)
        inner = inner->GetDocument();
    return inner;
}

/// Whether the test holds for any number below the count. Those who share something mostly leave it in order,
/// the first or the last one first.
template <class Test>
bool IsAnyFromBothEnds(int count, Test test)
{
    for (int first = 0, last = count - 1; first <= last; ++first, --last) {
        if (test(first) || test(last))
            return true;
    }
    return false;
}

/// Whether the object tells of nodes without belonging to them: as constraint, character, pose, set or
/// container.
bool IsFollower(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetClassId();
    return classId.Is(KNyxClassKind::eConstraint) || classId.Is(KNyxPose::ClassId) ||
           classId.Is(KNyxContainer::ClassId) ||
           (classId.Is(KNyxCollection::ClassId) && !classId.Is(KNyxClassKind::eDocument));
}

template <class Function>
void ForEachFollower(const KNyxNode& node, Function function)
{
    for (KNyxPose* pose : KNyxNode_internal::KNyxNodeData::Of(node).mPoses)
        function(*pose);
    const KNyxProperty& root = node.GetRootProperty();
    auto visit = [&](const KNyxProperty& end) {
        if (KNyxObject* object = end.GetNyxObject(); object && IsFollower(*object))
            function(*object);
    };
    for (int i = 0, count = root.GetDstCount(); i < count; ++i)
        visit(root.GetDst(i));
    for (int i = 0, count = root.GetSrcCount(); i < count; ++i) // constraints drive it
        visit(root.GetSrc(i));
}

/// Whether the document has all nodes that the follower tells of. The root of a scene never leaves it.
bool HasNodesOf(const KNyxDocument& document, const KNyxObject& follower)
{
    auto isElsewhere = [&](const KNyxObject* object) {
        if (!object || !object->GetClassId().Is(KNyxClassKind::eNode))
            return false;
        const KNyxDocument* home = object->GetDocument();
        const bool isInScene = home && home->GetClassId().Is(KNyxClassKind::eScene);
        return home != &document &&
               !(isInScene && static_cast<const KNyxScene*>(home)->GetRootNode() == object);
    };
    if (const auto* pose = KNyxCast<KNyxPose>(&follower))
        return !IsAnyFromBothEnds(pose->GetCount(), [&](int i) { return isElsewhere(pose->GetNode(i)); });
    if (const auto* constraint = KNyxCast<KNyxConstraint>(&follower);
        constraint && isElsewhere(constraint->GetConstrainedObject()))
        return false;
    KNyxPropertyPage* page = follower.GetPropertyHandle().GetPage();
    for (int id = 0; id != -1; id = page->GetNextConnected(id)) {
        const KNyxProperty property(KNyxPropertyHandle(page, id));
        if (IsAnyFromBothEnds(property.GetSrcCount(),
                              [&](int i) { return isElsewhere(property.GetSrc(i).GetNyxObject()); }))
            return false;
    }
    return true;
}

/// What the implementation shades: hosts connect such objects into it, descriptions it into them. Null for
/// any other end of its connections.
KNyxObject* AsShaded(const KNyxProperty& end)
{
    KNyxObject* object = end.GetNyxObject();
    const bool isShaded = object && !object->GetClassId().Is(KNyxClassKind::eDocument) &&
                          !object->Is(KNyxBindingTableBase::ClassId);
    return isShaded ? object : nullptr;
}

/// The document of a user outside the one that the object lies in.
KNyxDocument* FindUserElsewhere(const KNyxObject& object, const KNyxDocument& home)
{
    using enum KNyxClassKind;
    if (const auto* shape = KNyxCast<KNyxShape>(&object)) {
        for (const KNyxGeometry* geometry : shape->GetGeometries()) {
            KNyxDocument* document = geometry->GetDocument();
            if (document && !LiesIn(document, home))
                return document;
        }
    }
    const KNyxProperty& root = object.GetRootProperty();
    for (int i = 0; object.Is(KNyxImplementation::ClassId) && i < root.GetSrcCount(); ++i) {
        const KNyxObject* user = AsShaded(root.GetSrc(i));
        KNyxDocument* document = user ? user->GetDocument() : nullptr;
        if (document && !LiesIn(document, home))
            return document;
    }
    for (int i = 0, count = root.GetDstCount(); i < count; ++i) {
        const KNyxObject* user = root.GetDst(i).GetNyxObject();
        const kNyxClassId classId = user ? user->GetClassId() : kNyxClassId();
        if (!classId.Is(eNode) && !classId.Is(eNodeAttribute) && !classId.Is(eSurfaceMaterial) &&
            !classId.Is(eTexture))
            continue;
        KNyxDocument* document = user->GetDocument();
        if (document && !LiesIn(document, home))
            return document;
    }
    return nullptr;
}

/// Layers have textures without a connection. They watch them, which few others do.
bool MayBeInLayers(KNyxObject& object)
{
    return object.GetClassId().Is(KNyxClassKind::eTexture) && KNyxObjectInternal::Of(object).mWeakPointers;
}

/// The document of a geometry outside that one for each texture that its layers have.
std::unordered_map<const KNyxObject*, KNyxDocument*> FindLayersElsewhere(const KNyxDocument& home)
{
    std::unordered_map<const KNyxObject*, KNyxDocument*> users;
    const KNyxSdkManager* manager = home.GetNyxSdkManager();
    for (int i = 0; auto* document = KNyxGetManagerSrc<KNyxDocument>(manager, i); ++i) {
        if (LiesIn(document, home))
            continue;
        for (int j = 0; const auto* geometry = document->GetSrcObject<KNyxLayerContainer>(j); ++j)
            VisitLayers(*geometry, [&](const KNyxObject& object) { users.emplace(&object, document); });
    }
    return users;
}

} // namespace

void ForEachBelonging(const KNyxObject& object, const KVisit& visit)
{
    const kNyxClassId classId = object.GetClassId();
    const bool isImplementation = object.Is(KNyxImplementation::ClassId);
    if (isImplementation || object.Is(KNyxBindingTableBase::ClassId)) {
        ForEachSourceObject(object, [&](KNyxObject& source) {
            if (!isImplementation || source.Is(KNyxBindingTableBase::ClassId))
                visit(source);
        });
        return;
    }
    ForEachSourceObject(object, visit, classId.Is(KNyxClassKind::eDocument));
    const KNyxProperty& root = object.GetRootProperty();
    for (int i = 0, count = root.GetDstCount(); i < count; ++i) {
        if (auto* implementation = KNyxCast<KNyxImplementation>(root.GetDst(i).GetNyxObject()))
            visit(*implementation);
    }
    if (const auto* geometry = KNyxCast<KNyxLayerContainer>(&object))
        VisitLayers(*geometry, visit);
    if (!classId.Is(KNyxClassKind::eGeometry))
        return;
    auto& geometry = const_cast<KNyxGeometry&>(static_cast<const KNyxGeometry&>(object));
    for (int i = 0, count = geometry.GetShapeCount(); i < count; ++i) {
        if (KNyxShape* shape = geometry.GetShape(i))
            visit(*shape);
    }
}

bool IsNeededAtHome(const KNyxObject& object)
{
    const KNyxDocument* home = object.GetDocument();
    if (!home)
        return false;
    if (home->GetClassId().Is(KNyxClassKind::eScene) &&
        static_cast<const KNyxScene*>(home)->GetRootNode() == &object)
        return true;
    const KNyxProperty& root = object.GetRootProperty();
    if (object.Is(KNyxImplementation::ClassId)) {
        auto isAtHome = [&](const KNyxObject* user) { return user && user->GetDocument() == home; };
        return IsAnyFromBothEnds(root.GetSrcCount(),
                                 [&](int index) { return isAtHome(AsShaded(root.GetSrc(index))); }) ||
               IsAnyFromBothEnds(root.GetDstCount(),
                                 [&](int index) { return isAtHome(AsShaded(root.GetDst(index))); });
    }
    return IsAnyFromBothEnds(root.GetDstCount(), [&](int index) {
        const KNyxProperty destination = root.GetDst(index);
        const KNyxObject* user = destination.IsRoot() ? destination.GetNyxObject() : nullptr;
        return user && user->GetClassId().Is(KNyxClassKind::eNode) && user->GetDocument() == home;
    });
}

void MoveToDocument(KNyxObject& object, KNyxDocument* document)
{
    const KNyxDocument* home = object.GetDocument();
    std::vector<const KNyxNode*> nodes;
    auto noteNode = [&](const KNyxObject& moving) {
        if (home && document && moving.GetClassId().Is(KNyxClassKind::eNode))
            nodes.push_back(static_cast<const KNyxNode*>(&moving));
    };
    if (home != document)
        noteNode(object);
    Move(object, document, [&](const KNyxObject& belonging) {
        // A document may be connected into what it holds, and is not drawn after that.
        if (belonging.GetClassId().Is(KNyxClassKind::eDocument))
            return belonging.GetDocument() == home &&
                   !LiesIn(home, static_cast<const KNyxDocument&>(belonging));
        const bool isMoving = !IsNeededAtHome(belonging);
        if (isMoving)
            noteNode(belonging);
        return isMoving;
    });

    std::vector<KNyxObject*> followers;
    std::unordered_set<const KNyxObject*> known;
    for (const KNyxNode* node : nodes) {
        ForEachFollower(*node, [&](KNyxObject& follower) {
            if (follower.GetDocument() == home && known.insert(&follower).second)
                followers.push_back(&follower);
        });
    }
    for (KNyxObject* follower : followers) {
        if (!HasNodesOf(*document, *follower))
            continue;
        Move(*follower, document, [&](const KNyxObject& belonging) {
            const kNyxClassId classId = belonging.GetClassId();
            return !classId.Is(KNyxClassKind::eDocument) && !classId.Is(KNyxClassKind::eNode) &&
                   !IsNeededAtHome(belonging) && (!IsFollower(belonging) || HasNodesOf(*document, belonging));
        });
    }
}

void HandOverMembers(KNyxDocument& document)
{
    using enum KNyxClassKind;
    std::vector<std::pair<KNyxObject*, KNyxDocument*>> used;
    std::optional<std::unordered_map<const KNyxObject*, KNyxDocument*>> layers;
    for (int i = 0; KNyxObject* member = document.GetMember(i); ++i) {
        KKeptFiles::HandOverToInstances(*member);
        const kNyxClassId classId = member->GetClassId();
        if (classId.Is(eNode) || classId.Is(eDocument))
            continue;
        KNyxDocument* user = FindUserElsewhere(*member, document);
        if (!user && MayBeInLayers(*member)) {
            if (!layers)
                layers = FindLayersElsewhere(document);
            const auto found = layers->find(member);
            user = found != layers->end() ? found->second : nullptr;
        }
        if (user)
            used.emplace_back(member, user);
    }
    for (const auto& [member, user] : used) {
        if (member->GetDocument() != &document)
            continue; // went along with another one
        Move(*member, user, [&](const KNyxObject& belonging) {
            const KNyxDocument* home = belonging.GetDocument();
            return (!home || home == &document) && !belonging.GetClassId().Is(eNode) &&
                   !belonging.GetClassId().Is(eDocument);
        });
    }
}

} // namespace nyxsdk_cm_infra
