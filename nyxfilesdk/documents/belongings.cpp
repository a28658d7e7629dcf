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

#include <bit>
#include <optional>
#include <unordered_map>
#include <unordered_set>

// The rules are in the header. "Home" is the document that an object leaves. Sets and containers are called
// groups here: they refer to other followers as well as to nodes.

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
        // Other elements only show the materials of the node.
        if (const auto* materials = layer->GetMaterials(); materials && materials->WasGivenMaterials())
            VisitElement(materials, visit);
        for (int type = KNyxLayerElement::eFirstTextureChannel; type < KNyxLayerElement::eElementTypeCount;
             ++type)
            VisitElement(layer->GetTextures(KNyxLayerElement::ELayerElementType(type)), visit);
    }
}

/// Also true for the outer document itself.
bool LiesIn(const KNyxDocument* inner, const KNyxDocument& outer)
{
    while (inner && inner != &outer)
        inner = inner->GetDocument();
    return inner;
}

/// Whether the test holds for any index. Tries the ends, the middle, the quarters and so on: nodes leave a
/// shared material in any order, and a search from one end would pass all that have left.
template <class Test>
bool IsAny(int count, Test test)
{
    bool isAny = count > 0 && (test(count - 1) || test(0));
    for (size_t step = std::bit_floor(size_t(count)); step > 0; step /= 2) {
        for (size_t i = step; !isAny && i < size_t(count); i += 2 * step)
            isAny = test(int(i));
    }
    return isAny;
}

bool IsRootNode(const KNyxObject& object, const KNyxDocument& home)
{
    return home.GetClassId().Is(KNyxClassKind::eScene) &&
           static_cast<const KNyxScene&>(home).GetRootNode() == &object;
}

/// Whether the object is a set or a container.
bool IsGroup(const KNyxObject& object)
{
    const kNyxClassId classId = object.GetClassId();
    return classId.Is(KNyxContainer::ClassId) ||
           (classId.Is(KNyxCollection::ClassId) && !classId.Is(KNyxClassKind::eDocument) &&
            !classId.Is(KNyxAnimStack::ClassId) && !classId.Is(KNyxAnimLayer::ClassId));
}

/// Whether the object is a constraint, character, pose, set or container.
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

/// Whether the test holds for any node that the follower refers to, or for any follower in a group.
template <class Test>
bool RefersToAny(const KNyxObject& follower, Test test)
{
    const bool isGroup = IsGroup(follower);
    auto matches = [&](const KNyxObject* object) {
        return object &&
               (object->GetClassId().Is(KNyxClassKind::eNode) || (isGroup && IsFollower(*object))) &&
               test(object);
    };
    if (const auto* pose = KNyxCast<KNyxPose>(&follower))
        return IsAny(pose->GetCount(), [&](int i) { return matches(pose->GetNode(i)); });
    if (const auto* constraint = KNyxCast<KNyxConstraint>(&follower);
        constraint && matches(constraint->GetConstrainedObject()))
        return true;
    KNyxPropertyPage* page = follower.GetPropertyHandle().GetPage();
    for (int id = 0; id != -1; id = page->GetNextConnected(id)) {
        const KNyxProperty property(KNyxPropertyHandle(page, id));
        if (IsAny(property.GetSrcCount(), [&](int i) { return matches(property.GetSrc(i).GetNyxObject()); }))
            return true;
    }
    return false;
}

/// Whether nodes at home keep the follower there. The root node doesn't, since it never leaves its scene.
bool HasNodesIn(const KNyxDocument& home, const KNyxObject& follower)
{
    return RefersToAny(follower, [&](const KNyxObject* object) {
        return object->GetDocument() == &home && !IsRootNode(*object, home);
    });
}

/// The object at the other end of an implementation's connection, if the implementation shades it. Such
/// connections exist in both directions.
KNyxObject* AsShaded(const KNyxProperty& end)
{
    KNyxObject* object = end.GetNyxObject();
    const bool isShaded = object && !object->GetClassId().Is(KNyxClassKind::eDocument) &&
                          !object->Is(KNyxBindingTableBase::ClassId);
    return isShaded ? object : nullptr;
}

/// Where an object came from that was taken out of its document alone: its belongings or followers are still
/// there. Null if it has none.
const KNyxDocument* FindFormerHome(const KNyxObject& object, const KNyxDocument& document)
{
    const KNyxDocument* home = nullptr;
    auto look = [&](const KNyxObject& left) {
        if (!home && left.GetDocument() != &document)
            home = left.GetDocument();
    };
    ForEachBelonging(object, look);
    if (!home && object.GetClassId().Is(KNyxClassKind::eNode))
        ForEachFollower(static_cast<const KNyxNode&>(object), look);
    return home;
}

/// Whether Move runs. It brings belongings along itself, so FetchBelongings has nothing to do.
thread_local bool gIsMoving = false;

/// Moves the object without its belongings. Returns whether it has joined the document by this.
bool MoveAlone(KNyxObject& object, KNyxDocument* document)
{
    KNyxDocument* home = object.GetDocument();
    if (document == home || (home && !object.DisconnectDstObject(home)))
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

/// Moves the object, and along with each moved object those of its belongings for which the test holds.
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
    std::vector<KNyxObject*> waiting; // taken from the end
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
        next.SetDocument(document); // moves documents, and tells other classes that override it
        if (!isDocument)
            addBelongings(next);
    }
}

/// For nodes that have left home: their followers go along, unless they refer to other nodes there.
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
            // A set may hold documents, stacks and layers, but doesn't take them along.
            if (classId.Is(KNyxClassKind::eNode) ||
                (classId.Is(KNyxCollection::ClassId) && !IsGroup(belonging)))
                return false;
            return !IsNeededAtHome(belonging, &document) &&
                   (!IsFollower(belonging) || !HasNodesIn(home, belonging));
        });
        // A group that the follower is in may have lost its last member by this.
        ForEachGroup(follower, [&](KNyxObject& group) { followers.push_back(&group); });
    }
}

/// The oldest document outside of home that uses the object. Null if there is none.
KNyxDocument* FindUserElsewhere(const KNyxObject& object, const KNyxDocument& home)
{
    KNyxDocument* oldest = nullptr;
    auto noteUser = [&](const KNyxObject* user) {
        KNyxDocument* document = user ? user->GetDocument() : nullptr;
        if (document && (!oldest || document->GetUniqueID() < oldest->GetUniqueID()) &&
            !LiesIn(document, home))
            oldest = document;
        return false; // so that RefersToAny goes on to all nodes
    };
    if (const auto* shape = KNyxCast<KNyxShape>(&object))
        std::ranges::for_each(shape->GetGeometries(), noteUser);
    const KNyxProperty& root = object.GetRootProperty();
    for (int i = 0; object.Is(KNyxImplementation::ClassId) && i < root.GetSrcCount(); ++i)
        noteUser(AsShaded(root.GetSrc(i)));
    for (int i = 0, count = root.GetDstCount(); i < count; ++i) {
        const KNyxObject* user = root.GetDst(i).GetNyxObject();
        if (user && !user->Is(KNyxCollection::ClassId) && !IsFollower(*user) &&
            !user->Is(KNyxImplementation::ClassId) && !user->Is(KNyxBindingTableBase::ClassId))
            noteUser(user);
    }
    // Nodes elsewhere keep their followers, but a constraint only if it has no nodes at home.
    const bool isConstraint =
        object.GetClassId().Is(KNyxClassKind::eConstraint) && !object.Is(KNyxCharacter::ClassId);
    if (IsFollower(object) && !(isConstraint && HasNodesIn(home, object)))
        RefersToAny(object, noteUser);
    return oldest;
}

/// Layers refer to textures by weak pointers, without a connection. Few textures have such pointers.
bool MayBeInLayers(KNyxObject& object)
{
    return object.GetClassId().Is(KNyxClassKind::eTexture) && KNyxObjectInternal::Of(object).mWeakPointers;
}

/// For each texture in the layers of a geometry outside of home: the document of that geometry.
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
        // A document may be connected into one of its own members, but doesn't go along with that.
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
    // An emptied scene gets its root node back. Former children that are elsewhere by now stay there.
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
        // Not SetDocument for all: a geometry refuses that if it has a document.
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
        // Instances elsewhere inherit its relative paths, which count from this document's folder.
        if (member->GetReferencedByCount() > 0)
            KeepFiles(*member, GetFolders(*member), {});
        const kNyxClassId classId = member->GetClassId();
        if (classId.Is(eNode) || classId.Is(eDocument))
            continue;
        KNyxDocument* user = FindUserElsewhere(*member, document);
        if (!user && MayBeInLayers(*member)) {
            if (!layers)
                layers = FindLayersElsewhere(document);
            user = (*layers)[member];
        }
        if (user)
            used.emplace_back(member, user);
    }
    for (size_t i = 0; i < used.size(); ++i) {
        const auto [member, user] = used[i];
        if (member->GetDocument() != &document || guard.HasEnded(user))
            continue; // the member has ended, or has gone along with another member
        // Nodes, documents, followers and the members of a group don't go along.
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
