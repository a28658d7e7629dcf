/*
 * Ties nodes to the parts of a character and keeps three things in step: the slot in the
 * character, the link that the node is told of, and the connection into the part's property.
 * SetCharacterLink() and connection events both go through SetSlot(), which swaps the node and
 * notifies the old and the new one. Connections into the character itself set its input instead.
 * Copying runs through CopyContent(), whose getNode argument picks the node for each part, so a
 * copy can refer to other nodes than the original.
 */
#include "nyxfilesdk/scene/characters/character.h"

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/scene/characters/control_set_plug.h"
#include "nyxfilesdk/scene/characters/slot_property.h"
#include "nyxfilesdk/scene/nodes/node.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCharacter)

void KNyxCharacterLink::Reset()
{
    // Drops mNode without telling the node, so the slot has to be emptied with SetSlot() first.
    // The properties belong to the character and survive.
    KNyxCharacterLink unset;
    unset.mProperties = mProperties;
    *this = unset;
}

KNyxCharacter::KNyxCharacter(KNyxSdkManager& manager, const char* name)
    : KNyxConstraint(manager, name), mControlSet(new KNyxControlSet(*this))
{}

KNyxCharacter::~KNyxCharacter() = default;

void KNyxCharacter::Construct(const KNyxObject* from)
{
    KNyxConstraint::Construct(from);
    MakeProperties();
}

void KNyxCharacter::Destruct(bool recursive, bool dependents)
{
    // Empties the slots before the base is taken down, so that the nodes drop their links to this
    // character.
    Reset();
    KNyxConstraint::Destruct(recursive, dependents);
}

void KNyxCharacter::Reset()
{
    SetInitialName("");
    for (int id = 0; id < eCharacterNodeCount; ++id) {
        // Has to precede the link's Reset(), which would null mNode and leave SetSlot() no former
        // node to notify.
        SetSlot(eCharacterLinkSlot, id, 0, nullptr);
        mLinks[id].Reset();
        mLinks[id].mProperties.mLink.DisconnectAllSrcObject();
    }
    mControlSet->Reset();
}

// Slots

KNyxNode*& KNyxCharacter::GetSlot(ECharacterSlot slot, int id, int subId)
{
    switch (slot) {
    case eCharacterLinkSlot:
        return mLinks[id].mNode;
    case eControlSetLinkSlot:
        return mControlSet->mLinks[id].mNode;
    case eEffectorSlot:
        return mControlSet->mEffectors[id].mNode;
    case eEffectorAuxSlot:
        break;
    }
    return mControlSet->mEffectorsAux[id][subId];
}

void KNyxCharacter::SetSlot(ECharacterSlot slot, int id, int subId, KNyxNode* node)
{
    KNyxNode*& current = GetSlot(slot, id, subId);
    // Stopping at an unchanged node also ends the round trip in which SetCharacterLink() connects
    // the node and ConnecNotify() calls back here. The guard is not asked about null, so slots can
    // still be emptied while the character is ending.
    if (current == node || (node && KEndingGuard::HasEither(this, node)))
        return;
    if (current)
        current->RemoveCharacterLink(this, slot, id, subId);
    current = node;
    if (node)
        node->AddCharacterLink(this, slot, id, subId);
}

bool KNyxCharacter::SetCharacterLink(ECharacterNodeId id, const KNyxCharacterLink& link,
                                     bool updateConnections)
{
    KNyxCharacterLink* slot = EditCharacterLink(id);
    if (!slot)
        return false;
    KNyxCharacterLink stored = link;
    stored.mProperties = slot->mProperties;
    // The former node stays in place for now: if link.mNode were stored here, SetSlot() would see
    // no change and tell neither node.
    stored.mNode = slot->mNode;
    *slot = stored;
    SetSlot(eCharacterLinkSlot, id, 0, link.mNode);
    if (updateConnections)
        slot->mProperties.mLink.SetSrcObject(link.mNode);
    return true;
}

bool KNyxCharacter::GetCharacterLink(ECharacterNodeId id, KNyxCharacterLink* link) const
{
    const KNyxCharacterLink* slot = const_cast<KNyxCharacter*>(this)->EditCharacterLink(id);
    if (!slot || !slot->IsSet())
        return false;
    if (link)
        *link = *slot;
    return true;
}

KNyxCharacterLink* KNyxCharacter::EditCharacterLink(ECharacterNodeId id)
{
    // As unsigned, a negative id becomes huge, -1 for instance 4294967295, so one comparison
    // rejects both ends.
    return unsigned(id) < eCharacterNodeCount ? &mLinks[id] : nullptr;
}

// Connections

bool KNyxCharacter::ConnecNotify(const KNyxConnectEvent& event)
{
    KNyxProperty& destination = event.GetDst();
    if (destination.GetNyxObject() != this)
        return KNyxConstraint::ConnecNotify(event);

    KNyxObject* source = event.GetSrc().GetNyxObject();
    const int id = destination.GetUserTag() - kFirstSlotTag;
    // A property with a tag below kFirstSlotTag gives a negative id and thus no link.
    const KNyxCharacterLink* link = destination.IsRoot() ? nullptr : EditCharacterLink(ECharacterNodeId(id));
    if (event.GetDirection() != eConnectEventSrc) {
        // A clone of a node is connected like the node and must not take its part away, neither here nor in
        // files, which only tell the connections.
        if (event.GetType() == eConnected && link && link->mNode && link->mNode != source &&
            destination.IsConnectedSrcObject(link->mNode))
            destination.DisconnectSrc(event.GetSrc());
        return KNyxConstraint::ConnecNotify(event);
    }

    if (destination.IsRoot()) {
        if (event.GetType() == eConnectRequest && IsConnectedSrcProperty(event.GetSrc()))
            return false;
        if (event.GetType() == eConnected) {
            if (auto* plug = KNyxCast<KNyxControlSetPlug>(source))
                mControlSet->FromPlug(plug);
            // SetInput() ignores an object of the wrong type, so at most one of these two calls
            // has an effect.
            SetInput(eCharacterInputControlSet, source);
            SetInput(eCharacterInputCharacter, source);
        }
    } else if (auto* node = KNyxCast<KNyxNode>(source); node && link) {
        // A node that disconnects empties the slot only if it still holds it; a former node leaves
        // its successor alone.
        if (event.GetType() == eConnected)
            SetSlot(eCharacterLinkSlot, id, 0, node);
        else if (event.GetType() == eDisconnecting && link->mNode == node)
            SetSlot(eCharacterLinkSlot, id, 0, nullptr);
    }
    return KNyxConstraint::ConnecNotify(event);
}

void KNyxCharacter::SetInput(ECharacterInputType type, KNyxObject* object)
{
    bool isCharacter = type == eCharacterInputCharacter && KNyxCast<KNyxCharacter>(object);
    bool isControlSet = type == eCharacterInputControlSet && KNyxCast<KNyxControlSetPlug>(object);
    if (!isCharacter && !isControlSet)
        return;
    SourceObject.SetSrcObject(object);
    (isCharacter ? Character : ControlSet).SetSrcObject(object);
}

ECharacterInputType KNyxCharacter::GetInputType() const
{
    const KNyxObject* input = GetInputObject();
    if (KNyxCast<KNyxCharacter>(input))
        return eCharacterInputCharacter;
    return KNyxCast<KNyxControlSetPlug>(input) ? eCharacterInputControlSet : eCharacterNoInput;
}

// Copies

KNyxObject* KNyxCharacter::Clone(KNyxObject* container, ECloneType type) const
{
    return type == eCloneCopy ? CopyObjectInto(container, *this) : nullptr;
}

KNyxCharacter& KNyxCharacter::operator=(const KNyxCharacter& other)
{
    if (this != &other) {
        // Assignment keeps the very same nodes, which then play parts in both characters.
        CopyContent(other, [](KNyxNode* node) { return node; });
        KNyxTakeNodeContainer::operator=(other);
        mError = other.mError;
    }
    return *this;
}

void KNyxCharacter::CopyContent(const KNyxCharacter& other, const KGetNode& getNode)
{
    CopyPropertiesFrom(other);
    CloneReferences(other, *this, [&](const KNyxProperty& reference, const KNyxProperty& source) {
        if (reference.GetUserTag() >= kFirstSlotTag)
            return KNyxProperty(); // comes with its link
        // Only connections from a node itself are redirected through getNode; one from a property
        // of a node keeps its source.
        auto* node = source.IsRoot() ? KNyxCast<KNyxNode>(source.GetNyxObject()) : nullptr;
        return node ? KNyxProperty::GetRootOf(getNode(node)) : source;
    });
    for (int id = 0; id < eCharacterNodeCount; ++id) {
        KNyxCharacterLink link;
        if (!other.GetCharacterLink(ECharacterNodeId(id), &link))
            continue;
        // A part set by template name alone has no node, and getNode is not called for it.
        link.mNode = link.mNode ? getNode(link.mNode) : nullptr;
        SetCharacterLink(ECharacterNodeId(id), link, true);
    }
    mControlSet->CopyContent(*other.mControlSet, getNode);
}

} // namespace nyxsdk_cm_infra
