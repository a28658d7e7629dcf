/*
 * Builds the scene object that carries a control set's nodes as connections, and copies it.
 * Construct makes three fixed properties from a table, then a slot property for each character
 * node and each effector, kept in arrays indexed by node id. Assignment copies properties,
 * references, base part and error in turn.
 */
#include "nyxfilesdk/scene/characters/control_set_plug.h"

#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/slot_property.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxControlSetPlug)

static constexpr const char* kErrors[] = {"Error"};

// The labels stand in the order of KNyxControlSet::EType, so that "FK IK" at position 1 matches
// eFkIk.
static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxControlSetPlug::UseAxis>, "UseAxis", &DTBool, true},
    {PropertyMember<&KNyxControlSetPlug::ControlSetType>, "ControlSetType", &DTEnum, 0, eFlagNone,
     "Node|FK IK|IK Only"},
    {PropertyMember<&KNyxControlSetPlug::Character>, "Character", &DTReferenceObject},
};

KNyxControlSetPlug::KNyxControlSetPlug(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, int(std::size(kErrors)))
{}

void KNyxControlSetPlug::Construct(const KNyxObject* from)
{
    KNyxTakeNodeContainer::Construct(from);
    // Asked before this class makes its own properties, so it tells whether the object arrived
    // without any; the slots below need that answer.
    bool isNew = !GetFirstProperty().IsValid();
    ConstructFromTable(*this, kProperties, false);
    for (int id = 0; id < eCharacterNodeCount; ++id) {
        const char* name = "";
        KNyxCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId(id), name);
        mNodes[id] = MakeSlotProperty(*this, name, id, isNew);
    }
    for (int id = 0; id < eEffectorCount; ++id) {
        const char* name = KNyxControlSet::GetEffectorNodeName(EEffectorNodeId(id));
        mEffectors[id] = MakeSlotProperty(*this, name, id, isNew);
    }
}

KNyxControlSetPlug& KNyxControlSetPlug::operator=(const KNyxControlSetPlug& other)
{
    if (this != &other) {
        CopyPropertiesFrom(other);
        CloneReferences(other, *this);
        KNyxTakeNodeContainer::operator=(other);
        mError = other.mError;
    }
    return *this;
}

KNyxObject* KNyxControlSetPlug::Clone(KNyxObject* container, ECloneType type) const
{
    // A type other than eCloneCopy gives null.
    return type == eCloneCopy ? CopyObjectInto(container, *this) : nullptr;
}

} // namespace nyxsdk_cm_infra
