/*
 * Holds a posed character inside a scene of its own, which is created and destroyed with the pose.
 * The position functions find a character link by id and read the offsets in it or the default
 * take transform of its node. Assignment copies the node tree first and the character second,
 * because the character's links are redirected with the map from source nodes to copies that the
 * first step returns.
 */
#include "nyxfilesdk/scene/poses/character_pose.h"

#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCharacterPose)

void KNyxCharacterPose::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    mScene = KNyxScene::Create(GetNyxSdkManager(), "");
    Reset();
}

void KNyxCharacterPose::Destruct(bool recursive, bool dependents)
{
    if (mScene)
        mScene->Destroy(true, true);
    KNyxObject::Destruct(recursive, dependents);
}

void KNyxCharacterPose::Reset()
{
    if (mScene) {
        mScene->Clear();
        KNyxCharacter::Create(mScene, "PoseCharacter");
    }
}

KNyxNode* KNyxCharacterPose::GetRootNode() const { return mScene ? mScene->GetRootNode() : nullptr; }

KNyxCharacter* KNyxCharacterPose::GetCharacter() const
{
    return mScene ? mScene->GetSrcObject<KNyxCharacter>() : nullptr;
}

// Positions

KNyxCharacterLink* KNyxCharacterPose::GetLink(ECharacterNodeId id) const
{
    // A missing scene, character or link and a link that is not set all give null, so callers need
    // a single test.
    KNyxCharacter* character = GetCharacter();
    KNyxCharacterLink* link = character ? character->EditCharacterLink(id) : nullptr;
    return link && link->IsSet() ? link : nullptr;
}

bool KNyxCharacterPose::GetOffset(ECharacterNodeId id, KNyxXMatrix& offset) const
{
    const KNyxCharacterLink* link = GetLink(id);
    if (link)
        offset = KNyxXMatrix(link->mTranslationOffset, link->mRotationOffset, link->mScalingOffset);
    return link;
}

bool KNyxCharacterPose::GetLocalPosition(ECharacterNodeId id, KNyxVector4& t, KNyxVector4& r,
                                         KNyxVector4& s) const
{
    const KNyxCharacterLink* link = GetLink(id);
    // The node is tested separately from the link; on false the outputs keep their values.
    if (!link || !link->mNode)
        return false;
    t = link->mNode->GetLocalTFromDefaultTake();
    r = link->mNode->GetLocalRFromDefaultTake();
    s = link->mNode->GetLocalSFromDefaultTake();
    return true;
}

bool KNyxCharacterPose::GetGlobalPosition(ECharacterNodeId id, KNyxXMatrix& position) const
{
    const KNyxCharacterLink* link = GetLink(id);
    if (!link || !link->mNode)
        return false;
    position = link->mNode->GetGlobalFromDefaultTake();
    return true;
}

// Copies

KNyxObject* KNyxCharacterPose::Clone(KNyxObject* container, ECloneType type) const
{
    return type == eCloneCopy ? CloneObject(*this, container, type) : nullptr;
}

KNyxCharacterPose& KNyxCharacterPose::operator=(const KNyxCharacterPose& other)
{
    KNyxObject::operator=(other);
    KNyxNode *root = GetRootNode(), *otherRoot = other.GetRootNode();
    KNyxCharacter *character = GetCharacter(), *otherCharacter = other.GetCharacter();
    if (this == &other || !root || !otherRoot)
        return *this;
    // The existing root stands for the source root, so just what hangs below it is copied.
    KNodeMap copies = CopyNode(*otherRoot, *root);
    if (character && otherCharacter)
        CopyCharacter(*otherCharacter, *character, *root, copies);
    return *this;
}

KNyxCharacterPose::KNodeMap KNyxCharacterPose::CopyNode(KNyxNode& source, KNyxNode& destination)
{
    struct KPlace
    {
        const KNyxNode* node;
        KNyxNode* copy;
        int nextChild;
    };
    KNodeMap copies{{&source, &destination}};
    // An explicit stack instead of recursion, so a deep hierarchy cannot exhaust the call stack.
    // Each place remembers which child comes next.
    std::vector<KPlace> places{{&source, &destination, 0}};
    while (!places.empty()) {
        KPlace& place = places.back();
        const KNyxNode* child = place.node->GetChild(place.nextChild++);
        if (!child) {
            places.pop_back();
        } else if (KNyxNode*& copy = copies[child]) { // the child has several parents
            // If A and B both have the child C, C is copied below A; when the walk reaches B, the
            // copy is found in the map and connected, so C keeps both parents.
            place.copy->ConnectSrcObject(copy);
        } else {
            copy = CopyObjectInto(place.copy, *child); // with attributes: a clone has none
            // copy refers into the map, so the pair is already recorded. push_back may move the
            // stack and invalidate place, so it comes last in the step.
            if (copy)
                places.push_back({child, copy, 0});
        }
    }
    return copies;
}

void KNyxCharacterPose::CopyCharacter(const KNyxCharacter& source, KNyxCharacter& destination,
                                      KNyxNode& destinationRoot, const KNodeMap& copies)
{
    // A node outside the pose is replaced by the one of its name in the pose.
    std::unordered_map<std::string_view, KNyxNode*> namesakes;
    auto getNamesake = [&](const KNyxNode* node) {
        // Filled on the first miss, so a character wholly inside the pose costs no walk. Among
        // nodes of the same name the first wins, because emplace keeps existing entries.
        if (namesakes.empty()) {
            KNyxNodeWalk walk(destinationRoot);
            // Steps over the root, which is no candidate.
            walk.Next();
            while (KNyxNode* next = walk.Next())
                namesakes.emplace(next->GetName(), next);
        }
        auto found = namesakes.find(node->GetName());
        return found != namesakes.end() ? found->second : nullptr;
    };
    destination.CopyContent(source, [&](KNyxNode* node) {
        auto found = copies.find(node);
        return found != copies.end() ? found->second : getNamesake(node);
    });

    // The character of a pose knows its nodes by themselves, not by names from a template.
    for (int id = 0; id < eCharacterNodeCount; ++id) {
        // A link left without a node is reset, so that the source's settings do not linger in it.
        KNyxCharacterLink& link = *destination.EditCharacterLink(ECharacterNodeId(id));
        if (link.mNode)
            link.mTemplateName = "";
        else
            link.Reset();
    }
}

} // namespace nyxsdk_cm_infra
