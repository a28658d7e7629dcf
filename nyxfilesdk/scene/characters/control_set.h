#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/scene/characters/character_nodes.h"

#include <functional>
#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxCharacter;
class KNyxControlSetPlug;
class KNyxNode;

/// The node that drives a part of a character, or its name in a template.
class KNyxControlSetLink
{
public:
    void Reset() { *this = {}; }
    bool IsSet() const { return mNode || !mTemplateName.IsEmpty(); }

    KNyxNode* mNode = nullptr;
    KString mTemplateName;
};

/// A node that pulls at a character, and how.
class KNyxEffector
{
public:
    void Reset() { *this = {}; }

    KNyxNode* mNode = nullptr;
    bool mShow = true;
    bool mTActive = false; // pulls the position
    bool mRActive = false; // pulls the rotation
    bool mCandidateTActive = false;
    bool mCandidateRActive = false;
};

/// Gives the node that stands for the given one in a copy; null for none.
using KGetNode = std::function<KNyxNode*(KNyxNode*)>;

/// The nodes by which an animator drives a character. Each character owns one. Nodes leave it when they are
/// destroyed.
///
/// Files of today keep a control set only as an object of the scene: a host that fills one also makes a
/// KNyxControlSetPlug, calls ToPlug and connects the plug into the character.
class NYXSDK_API KNyxControlSet
{
public:
    enum EType : int { eNode, eFkIk, eIkOnly };

    void SetType(EType type) { mType = type; }
    EType GetType() const { return mType; }
    void SetUseAxis(bool use) { mUseAxis = use; }
    bool GetUseAxis() const { return mUseAxis; }
    void SetLockTransform(bool lock) { mLockTransform = lock; }
    bool GetLockTransform() const { return mLockTransform; }
    void SetLock3DPick(bool lock) { mLock3DPick = lock; }
    bool GetLock3DPick() const { return mLock3DPick; }

    // An unknown id gives false. So does a slot that is not set, when it is read; the pointer may be null.

    bool SetControlSetLink(ECharacterNodeId id, const KNyxControlSetLink& link);
    bool GetControlSetLink(ECharacterNodeId id, KNyxControlSetLink* link = nullptr) const;
    /// Without a node the slot gets the flags of a new KNyxEffector.
    bool SetEffector(EEffectorNodeId id, KNyxEffector effector);
    bool GetEffector(EEffectorNodeId id, KNyxEffector* effector = nullptr) const;
    bool SetEffectorAux(EEffectorNodeId id, KNyxNode* node, EEffectorSetId set);
    bool GetEffectorAux(EEffectorNodeId id, KNyxNode** node, EEffectorSetId set) const;

    /// Null for an unknown id.
    static const char* GetEffectorNodeName(EEffectorNodeId id);
    /// -1 for an unknown name.
    static EEffectorNodeId GetEffectorNodeId(const char* name);

    /// Copies what the other one holds.
    KNyxControlSet& operator=(const KNyxControlSet& other);
    /// The same with other nodes.
    void CopyContent(const KNyxControlSet& other, const KGetNode& getNode);
    /// Empties all slots and switches the locks off.
    void Reset();

    // A plug has no place for template names, locks and the flags of effectors. It lists the nodes of an
    // effector without gaps, so that they close up when some of them are missing.

    /// Also for readers, when they have connected a character's plug before the plug's own nodes.
    void FromPlug(KNyxControlSetPlug* plug);
    void ToPlug(KNyxControlSetPlug* plug) const;
    /// Whether FromPlug would give all of it back. For null: whether the set has no nodes.
    bool IsHeldBy(const KNyxControlSetPlug* plug) const;

private:
    friend class KNyxCharacter;
    friend struct std::default_delete<KNyxControlSet>;

    explicit KNyxControlSet(KNyxCharacter& character) : mCharacter(character) {}
    KNyxControlSet(const KNyxControlSet&) = delete;
    ~KNyxControlSet() = default;

    KNyxCharacter& mCharacter;
    EType mType = eNode;
    bool mUseAxis = true;
    bool mLockTransform = false;
    bool mLock3DPick = false;
    KNyxControlSetLink mLinks[eCharacterNodeCount];
    KNyxEffector mEffectors[eEffectorCount];
    KNyxNode* mEffectorsAux[eEffectorCount][eLastEffectorSet] = {};
};

} // namespace nyxsdk_cm_infra
