/*
 * Keeps a character's control rig: one link for each character node, one main effector for each
 * effector id and a row of auxiliary effector nodes behind it. The setters check the id, then pass
 * the node to the character through SetSlot. Reset, copying and FromPlug all go through those
 * setters rather than writing nodes directly. ToPlug and FromPlug move the state to and from a
 * plug's properties and connections, and IsHeldBy tells whether a plug already matches it.
 */
#include "nyxfilesdk/scene/characters/control_set.h"

#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

namespace
{

// The cast to unsigned turns a negative id into a huge value, so -1 becomes 4294967295 with a
// 32-bit int and one comparison rejects both ends of the range.
bool IsNode(int id) { return unsigned(id) < eCharacterNodeCount; }

bool IsEffector(int id) { return unsigned(id) < eEffectorCount; }

bool IsEffectorAux(int id, int set)
{
    return IsEffector(id) && set >= eFirstEffectorSet && set <= eLastEffectorSet;
}

} // namespace

bool KNyxControlSet::SetControlSetLink(ECharacterNodeId id, const KNyxControlSetLink& link)
{
    if (!IsNode(id))
        return false;
    // Only the template name is stored here; the node is handed to the character's slot on the
    // next line.
    mLinks[id].mTemplateName = link.mTemplateName;
    mCharacter.SetSlot(eControlSetLinkSlot, id, 0, link.mNode);
    return true;
}

bool KNyxControlSet::GetControlSetLink(ECharacterNodeId id, KNyxControlSetLink* link) const
{
    // A false return leaves the caller's link untouched. The pointer may be null when only the
    // presence of a link matters.
    if (!IsNode(id) || !mLinks[id].IsSet())
        return false;
    if (link)
        *link = mLinks[id];
    return true;
}

bool KNyxControlSet::SetEffector(EEffectorNodeId id, KNyxEffector effector)
{
    if (!IsEffector(id))
        return false;
    mCharacter.SetSlot(eEffectorSlot, id, 0, effector.mNode);
    // Clearing the node also drops the flags that came with it, so an empty effector is always a
    // default one.
    mEffectors[id] = effector.mNode ? effector : KNyxEffector();
    return true;
}

bool KNyxControlSet::GetEffector(EEffectorNodeId id, KNyxEffector* effector) const
{
    if (!IsEffector(id) || !mEffectors[id].mNode)
        return false;
    if (effector)
        *effector = mEffectors[id];
    return true;
}

bool KNyxControlSet::SetEffectorAux(EEffectorNodeId id, KNyxNode* node, EEffectorSetId set)
{
    if (!IsEffectorAux(id, set))
        return false;
    // Set ids count from one and the array from zero, so set 3 lives at index 2.
    mCharacter.SetSlot(eEffectorAuxSlot, id, set - 1, node);
    return true;
}

bool KNyxControlSet::GetEffectorAux(EEffectorNodeId id, KNyxNode** node, EEffectorSetId set) const
{
    if (!IsEffectorAux(id, set) || !mEffectorsAux[id][set - 1])
        return false;
    if (node)
        *node = mEffectorsAux[id][set - 1];
    return true;
}

void KNyxControlSet::Reset()
{
    mType = eNode;
    mLockTransform = mLock3DPick = false;
    for (int id = 0; id < eCharacterNodeCount; ++id)
        SetControlSetLink(ECharacterNodeId(id), {});
    for (int id = 0; id < eEffectorCount; ++id) {
        SetEffector(EEffectorNodeId(id), {});
        for (int set = eFirstEffectorSet; set <= eLastEffectorSet; ++set)
            SetEffectorAux(EEffectorNodeId(id), nullptr, EEffectorSetId(set));
    }
}

KNyxControlSet& KNyxControlSet::operator=(const KNyxControlSet& other)
{
    if (this != &other)
        CopyContent(other, [](KNyxNode* node) { return node; });
    return *this;
}

// Passes each non-null node through getNode, which lets a caller swap nodes for their
// counterparts; plain assignment uses the identity. Null stays null without a call to getNode.
void KNyxControlSet::CopyContent(const KNyxControlSet& other, const KGetNode& getNode)
{
    auto get = [&](KNyxNode* node) { return node ? getNode(node) : nullptr; };
    mType = other.mType;
    mUseAxis = other.mUseAxis;
    mLockTransform = other.mLockTransform;
    mLock3DPick = other.mLock3DPick;
    for (int id = 0; id < eCharacterNodeCount; ++id) {
        KNyxControlSetLink link = other.mLinks[id];
        link.mNode = get(link.mNode);
        SetControlSetLink(ECharacterNodeId(id), link);
    }
    for (int id = 0; id < eEffectorCount; ++id) {
        KNyxEffector effector = other.mEffectors[id];
        effector.mNode = get(effector.mNode);
        SetEffector(EEffectorNodeId(id), effector);
        for (int set = eFirstEffectorSet; set <= eLastEffectorSet; ++set)
            SetEffectorAux(EEffectorNodeId(id), get(other.mEffectorsAux[id][set - 1]), EEffectorSetId(set));
    }
}

void KNyxControlSet::FromPlug(KNyxControlSetPlug* plug)
{
    if (!plug)
        return;
    // Links and effectors are rebuilt below from nodes alone, so the lock flags must be cleared
    // here or they would survive from the earlier state.
    Reset();
    mType = plug->ControlSetType.Get();
    mUseAxis = plug->UseAxis.Get();
    for (int id = 0; id < eCharacterNodeCount; ++id)
        SetControlSetLink(ECharacterNodeId(id), {plug->mNodes[id].GetSrcObject<KNyxNode>(), ""});
    for (int id = 0; id < eEffectorCount; ++id) {
        const KNyxProperty& effector = plug->mEffectors[id];
        SetEffector(EEffectorNodeId(id), {effector.GetSrcObject<KNyxNode>()});
        for (int set = eFirstEffectorSet; set <= eLastEffectorSet; ++set)
            SetEffectorAux(EEffectorNodeId(id), effector.GetSrcObject<KNyxNode>(set), EEffectorSetId(set));
    }
}

// With a null plug, this is true only if there are no links or effector nodes; type and axis use
// are then not compared.
bool KNyxControlSet::IsHeldBy(const KNyxControlSetPlug* plug) const
{
    bool isHeld = !plug || (plug->ControlSetType.Get() == mType && plug->UseAxis.Get() == mUseAxis);
    for (int id = 0; id < eCharacterNodeCount; ++id)
        isHeld &= mLinks[id].mNode == (plug ? plug->mNodes[id].GetSrcObject<KNyxNode>() : nullptr);
    for (int id = 0; id < eEffectorCount; ++id) {
        int place = 0;
        // Each call moves one place on, and empty entries make no call. With main A and
        // auxiliaries {null, B}, A is compared with place 0 and B with place 1.
        const auto next = [&] {
            return plug ? plug->mEffectors[id].GetSrcObject<KNyxNode>(place++) : nullptr;
        };
        // It has the nodes in a row, and nothing of how they pull.
        const KNyxEffector& main = mEffectors[id];
        const bool pulls = main.mTActive || main.mRActive || main.mCandidateTActive || main.mCandidateRActive;
        isHeld &= !main.mNode || (main.mNode == next() && main.mShow && !pulls);
        // An auxiliary node without a main one counts as not held, because the first place in the
        // row belongs to the main effector.
        for (const KNyxNode* node : mEffectorsAux[id])
            isHeld &= !node || (main.mNode && node == next());
        // Anything left in the row is a node this set doesn't have.
        isHeld &= !next();
    }
    return isHeld;
}

void KNyxControlSet::ToPlug(KNyxControlSetPlug* plug) const
{
    if (!plug)
        return;
    plug->ControlSetType.Set(mType);
    plug->UseAxis.Set(mUseAxis);
    for (int id = 0; id < eCharacterNodeCount; ++id)
        plug->mNodes[id].SetSrcObject(mLinks[id].mNode);
    for (int id = 0; id < eEffectorCount; ++id) {
        KNyxProperty& effector = plug->mEffectors[id];
        // The main node goes in before the auxiliaries, since FromPlug reads it from the front and
        // the others by set number.
        effector.SetSrcObject(mEffectors[id].mNode);
        for (KNyxNode* node : mEffectorsAux[id]) {
            if (node)
                effector.ConnectSrcObject(node);
        }
    }
}

} // namespace nyxsdk_cm_infra
