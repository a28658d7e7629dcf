#include "nyxfilesdk/documents/belongings.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/matching_layers.h"
#include "nyxfilesdk/animation/takes/known_takes.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_data.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <cstdint>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <unordered_set>

// What belongs to an object goes where it goes, unless somebody at home needs it. Followers only tell of
// nodes: constraints, characters, poses, sets and containers. They go after the last of their nodes. Sets and
// containers, the groups, may tell of other followers too.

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

bool LiesIn(const KNyxDocument* inner, const KNyxDocument& outer)
{
    while (inner && inner != &outer)
        inner = inner->GetDocument();
    return inner;
}

/// Whether the test holds for any number below the count. Those who share something mostly leave it in order,
/// the first or the last one first. Leaps find those that are left in any other order, too.
template <class Test>
bool IsAny(int count, Test test)
{
    if (count > 0 && test(count - 1))
        return true;
    int leap = std::max(1, int(count * 0.618));
    while (std::gcd(leap, count) != 1)
        ++leap;
    for (int64_t i = 0, place = 0; i < count; ++i, place = (place + leap) % count) {
        if (test(int(place)))
            return true;
    }
    return false;
}

bool IsRootNode(const KNyxObject& object, const KNyxDocument& home)
{
    return home.GetClassId().Is(KNyxClassKind::eScene) &&
           static_cast<const KNyxScene&>(home).GetRootNode() == &object;
}

/// Whether it is a set or a container, of nodes or of such as tell of nodes.
bool IsGroup(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetClassId();
    return classId.Is(KNyxContainer::ClassId) ||
           (classId.Is(KNyxCollection::ClassId) && !classId.Is(KNyxClassKind::eDocument) &&
            !classId.Is(KNyxAnimStack::ClassId) && !classId.Is(KNyxAnimLayer::ClassId));
}

/// Whether the object tells of nodes without belonging to them: as constraint, character, pose, set or
/// container.
bool IsFollower(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetClassId();
    return classId.Is(KNyxClassKind::eConstraint) || classId.Is(KNyxPose::ClassId) || IsGroup(object);
}

template <class Function>
void ForEachGroup(const KNyxObject& member, Function function)
{
    const KNyxProperty& root = member.GetRootProperty();
    for (int i = 0, count = root.GetDstCount(); i < count; ++i) {
        if (KNyxObject* object = root.GetDst(i).GetNyxObject(); object && IsGroup(*object))
            function(*object);
    }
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

/// Whether the test holds for any that the follower tells of: nodes, and in a group other followers as well.
template <class Test>
bool TellsOfAny(const KNyxObject& follower, Test test)
{
    const bool isGroup = IsGroup(follower);
    auto isOne = [&](const KNyxObject* object) {
        return object &&
               (object->GetClassId().Is(KNyxClassKind::eNode) || (isGroup && IsFollower(*object))) &&
               test(*object);
    };
    if (const auto* pose = KNyxCast<KNyxPose>(&follower)) {
        auto isNode = [&](int i) { return isOne(pose->GetNode(i)); };
        return IsAny(pose->GetCount(), isNode);
    }
    if (const auto* constraint = KNyxCast<KNyxConstraint>(&follower);
        constraint && isOne(constraint->GetConstrainedObject()))
        return true;
    KNyxPropertyPage* page = follower.GetPropertyHandle().GetPage();
    for (int id = 0; id != -1; id = page->GetNextConnected(id)) {
        const KNyxProperty property(KNyxPropertyHandle(page, id));
        auto isSource = [&](int i) { return isOne(property.GetSrc(i).GetNyxObject()); };
        if (IsAny(property.GetSrcCount(), isSource))
            return true;
    }
    return false;
}

/// Whether the follower stays for any of those it tells of. The root of a scene never leaves it.
bool HasNodesIn(const KNyxDocument& home, const KNyxObject& follower)
{
    auto isAtHome = [&](const KNyxObject& object) {
        return object.GetDocument() == &home && !IsRootNode(object, home);
    };
    return TellsOfAny(follower, isAtHome);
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

const KNyxDocument* FindFormerHome(const KNyxObject& object, const KNyxDocument& document)
{
    const KNyxDocument* home = nullptr;
    auto look = [&](const KNyxObject& left) {
        const KNyxDocument* place = left.GetDocument();
        if (!home && place != &document)
            home = place;
    };
    ForEachBelonging(object, look);
    if (!home && object.GetClassId().Is(KNyxClassKind::eNode))
        ForEachFollower(static_cast<const KNyxNode&>(object), look);
    return home;
}

/// While an object is moved, its belongings are on their way.
thread_local bool gIsMoving = false;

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
    if (!isMoved || KEndingGuard::HasEnded(&object) || KEndingGuard::HasEnded(document))
        return false;
    ForgetFolders(object);
    if (auto* curves = KNyxCast<KNyxAnimCurveNode>(&object))
        MoveToMatchingLayers(*curves, *document);
    else if (auto* animated = KNyxCast<KNyxTakeNodeContainer>(&object);
             animated && animated->GetTakeNodeCount() > 1) {
        if (const KNyxDocument* former = home ? home : FindFormerHome(object, *document))
            BringTakeInfos(*animated, *former, *document);
    }
    return true;
}

/// A long chain of belongings must not fill the stack, so they wait in a list.
template <class Test>
void Move(KNyxObject& object, KNyxDocument* document, Test goesAlong)
{
    struct KMoving
    {
        const bool before = std::exchange(gIsMoving, true);
        ~KMoving() { gIsMoving = before; }
    } const moving;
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
        if (KEndingGuard::HasEnded(&next) || next.GetDocument() == document || !goesAlong(next))
            continue;
        const bool isDocument = next.GetClassId().Is(KNyxClassKind::eDocument);
        if (!isDocument && !MoveAlone(next, document))
            continue;
        next.SetDocument(document); // moves a document; others hear of it only
        if (!isDocument)
            addBelongings(next);
    }
}

/// Those of the nodes, which have left home, go after the last of theirs.
void MoveFollowers(const std::vector<const KNyxNode*>& nodes, const KNyxDocument& home,
                   KNyxDocument& document)
{
    std::vector<KNyxObject*> followers;
    std::unordered_set<const KNyxObject*> known;
    for (const KNyxNode* node : nodes) {
        ForEachFollower(*node, [&](KNyxObject& follower) {
            if (follower.GetDocument() == &home && known.insert(&follower).second)
                followers.push_back(&follower);
        });
    }
    for (size_t i = 0; i < followers.size(); ++i) {
        KNyxObject& follower = *followers[i];
        if (follower.GetDocument() != &home || HasNodesIn(home, follower))
            continue;
        Move(follower, &document, [&](const KNyxObject& belonging) {
            const kNyxClassId classId = belonging.GetClassId();
            // Documents, and stacks with their layers, stay also where a set has them.
            if (classId.Is(KNyxClassKind::eNode) ||
                (classId.Is(KNyxCollection::ClassId) && !IsGroup(belonging)))
                return false;
            return !IsNeededAtHome(belonging, &document) &&
                   (!IsFollower(belonging) || !HasNodesIn(home, belonging));
        });
        ForEachGroup(follower, [&](KNyxObject& group) { followers.push_back(&group); });
    }
}

/// The document of a user outside the one that the object lies in.
KNyxDocument* FindUserElsewhere(const KNyxObject& object, const KNyxDocument& home)
{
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
        KNyxDocument* document = user ? user->GetDocument() : nullptr;
        if (document && document != &home && !LiesIn(document, home) && !user->Is(KNyxCollection::ClassId) &&
            !IsFollower(*user) && !user->Is(KNyxImplementation::ClassId) &&
            !user->Is(KNyxBindingTableBase::ClassId))
            return document;
    }
    if (!IsFollower(object))
        return nullptr;
    // Nodes that live on elsewhere keep their poses, sets and characters, but a constraint needs both its
    // ends.
    KNyxDocument* found = nullptr;
    const bool needsAll =
        object.GetClassId().Is(KNyxClassKind::eConstraint) && !object.Is(KNyxCharacter::ClassId);
    if (!needsAll || !HasNodesIn(home, object)) {
        TellsOfAny(object, [&](const KNyxObject& told) {
            KNyxDocument* document = told.GetDocument();
            found = document && !LiesIn(document, home) ? document : nullptr;
            return found != nullptr;
        });
    }
    return found;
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

bool IsNeededAtHome(const KNyxObject& object, const KNyxDocument* target)
{
    const KNyxDocument* home = object.GetDocument();
    if (!home)
        return false;
    if (IsRootNode(object, *home))
        return true;
    const KNyxProperty& root = object.GetRootProperty();
    if (object.Is(KNyxImplementation::ClassId)) {
        auto isAtHome = [&](const KNyxObject* user) { return user && user->GetDocument() == home; };
        return IsAny(root.GetSrcCount(), [&](int index) { return isAtHome(AsShaded(root.GetSrc(index))); }) ||
               IsAny(root.GetDstCount(), [&](int index) { return isAtHome(AsShaded(root.GetDst(index))); });
    }
    const bool isInner = target && home->GetDocument();
    auto needsIt = [&](int index) {
        const KNyxProperty destination = root.GetDst(index);
        const KNyxObject* user = destination.IsRoot() ? destination.GetNyxObject() : nullptr;
        if (!user || !user->GetClassId().Is(KNyxClassKind::eNode))
            return false;
        const KNyxDocument* document = user->GetDocument();
        return document == home || (isInner && document && document != target && LiesIn(home, *document));
    };
    return IsAny(root.GetDstCount(), needsIt);
}

void MoveToDocument(KNyxObject& object, KNyxDocument* document)
{
    const KEndingGuard guard;
    const KNyxDocument* home = object.GetDocument();
    if (home == document)
        return;
    const KNyxDocument* former = home || !document ? home : FindFormerHome(object, *document);
    std::vector<const KNyxNode*> nodes;
    auto noteNode = [&](const KNyxObject& moving) {
        if (former && document && moving.GetClassId().Is(KNyxClassKind::eNode))
            nodes.push_back(static_cast<const KNyxNode*>(&moving));
    };
    noteNode(object);
    Move(object, document, [&](const KNyxObject& belonging) {
        // A document may be connected into what it holds, and is not drawn after that.
        if (belonging.GetClassId().Is(KNyxClassKind::eDocument))
            return belonging.GetDocument() == home &&
                   !LiesIn(home, static_cast<const KNyxDocument&>(belonging));
        const bool isMoving = !IsNeededAtHome(belonging, document);
        if (isMoving)
            noteNode(belonging);
        return isMoving;
    });
    if (!nodes.empty())
        MoveFollowers(nodes, *former, *document);
}

void FetchBelongings(KNyxObject& node, KNyxDocument& document)
{
    const KNyxProperty& root = node.GetRootProperty();
    const bool isNew = root.GetSrcCount() == 0 && root.GetDstCount() == 1 &&
                       KNyxNode_internal::KNyxNodeData::Of(static_cast<KNyxNode&>(node)).mPoses.empty();
    // The root comes back to a scene that was emptied. What is still below it there may have gone elsewhere.
    if (gIsMoving || isNew || IsRootNode(node, document))
        return;
    const KNyxDocument* former = FindFormerHome(node, document);
    if (!former)
        return;
    const KEndingGuard guard;
    BringTakeInfos(static_cast<KNyxNode&>(node), *former, document);
    std::vector<KNyxObject*> left;
    ForEachBelonging(node, [&](KNyxObject& belonging) {
        const KNyxDocument* home = belonging.GetDocument();
        if (home && home != &document && !IsNeededAtHome(belonging, &document))
            left.push_back(&belonging);
    });
    for (KNyxObject* belonging : left) {
        if (guard.HasEnded(belonging) || guard.HasEnded(&document))
            continue;
        // A geometry that has a document refuses the call.
        if (belonging->GetClassId().Is(KNyxClassKind::eDocument))
            belonging->SetDocument(&document);
        else
            MoveToDocument(*belonging, &document);
    }
    if (!guard.HasEnded(&node) && !guard.HasEnded(former) && !guard.HasEnded(&document))
        MoveFollowers({static_cast<KNyxNode*>(&node)}, *former, document);
}

void NoteParting(KNyxObject& object, const KNyxDocument& home)
{
    if (const KNyxObject* original = object.GetReferenceTo();
        original && LiesIn(original->GetDocument(), home))
        KNyxObjectInternal::Of(object).mHasLeftOriginal = true;
    for (int i = 0, count = object.GetReferencedByCount(); i < count; ++i) {
        if (KNyxObject* instance = object.GetReferencedBy(i); LiesIn(instance->GetDocument(), home))
            KNyxObjectInternal::Of(*instance).mHasLeftOriginal = true;
    }
}

bool HasLeftOriginal(const KNyxObject& object)
{
    if (!KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mHasLeftOriginal)
        return false;
    KNyxObject* original = object.GetReferenceTo();
    const KNyxDocument* file = original ? original->GetRootDocument() : nullptr;
    return file && !file->Is(KNyxLibrary::ClassId);
}

void HandOverMembers(KNyxDocument& document)
{
    using enum KNyxClassKind;
    const KEndingGuard guard;
    std::vector<std::pair<KNyxObject*, KNyxDocument*>> used;
    std::optional<std::unordered_map<const KNyxObject*, KNyxDocument*>> layers;
    const KNyxProperty& root = document.GetRootProperty();
    for (int i = 0; i < root.GetSrcCount(); ++i) {
        const KNyxProperty source = root.GetSrc(i);
        KNyxObject* member = source.IsRoot() ? source.GetNyxObject() : nullptr;
        if (!member)
            continue;
        // Instances elsewhere inherit its names, which have counted from here.
        if (member->GetReferencedByCount() > 0)
            KeepFiles(*member, GetFolders(*member), {});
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
    for (size_t i = 0; i < used.size(); ++i) {
        const auto [member, user] = used[i];
        if (member->GetDocument() != &document || guard.HasEnded(user))
            continue; // the member has ended, or went along with another one
        const bool isGroup = IsGroup(*member);
        Move(*member, user, [&](const KNyxObject& belonging) {
            const KNyxDocument* home = belonging.GetDocument();
            return (!home || home == &document) && !belonging.GetClassId().Is(eNode) &&
                   !belonging.GetClassId().Is(eDocument) && !IsFollower(belonging) &&
                   !(isGroup && belonging.IsConnectedDstObject(member));
        });
        if (IsFollower(*member))
            ForEachGroup(*member, [&](KNyxObject& group) { used.emplace_back(&group, user); });
    }
}

} // namespace nyxsdk_cm_infra
