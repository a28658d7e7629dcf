#pragma once

#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/characters/character_nodes.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxCharacter;
class KNyxCharacterLink;
class KNyxNode;

/// A character in a stance of its own. The pose has a scene to itself, with the character and its nodes; the
/// scene that the pose belongs to holds neither.
class NYXSDK_API KNyxCharacterPose : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxCharacterPose, KNyxObject)

public:
    /// Leaves nothing but a root node and a new character.
    void Reset();
    // Null when a host has destroyed them.
    KNyxNode* GetRootNode() const;
    KNyxCharacter* GetCharacter() const;

    // Where a part of the character is. False, with nothing written, when the part is not set; the positions
    // also need its node.

    /// The offset that the character's link has from its node.
    bool GetOffset(ECharacterNodeId id, KNyxXMatrix& offset) const;
    bool GetLocalPosition(ECharacterNodeId id, KNyxVector4& t, KNyxVector4& r, KNyxVector4& s) const;
    bool GetGlobalPosition(ECharacterNodeId id, KNyxXMatrix& position) const;

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    KNyxCharacterPose& operator=(const KNyxCharacterPose& other);
    void Construct(const KNyxObject* from) override;

private:
    void Destruct(bool recursive, bool dependents) override;
    KString GetTypeName() const override { return "CharacterPose"; }

    /// Null when the part is not set.
    KNyxCharacterLink* GetLink(ECharacterNodeId id) const;
    using KNodeMap = std::unordered_map<const KNyxNode*, KNyxNode*>;
    /// Copies all nodes below the source to below the destination.
    static KNodeMap CopyNode(KNyxNode& source, KNyxNode& destination);
    static void CopyCharacter(const KNyxCharacter& source, KNyxCharacter& destination,
                              KNyxNode& destinationRoot, const KNodeMap& copies);

    KNyxWeakPointer<KNyxScene> mScene;
};

} // namespace nyxsdk_cm_infra
