/*
 * Copies constraints, names their type and keeps the weights of their sources. A weight is not
 * stored with the source but in a property of the constraint, whose name is made from the source's
 * name and a suffix. AddWeighted connects a source and sets that property, GetWeightOf reads it
 * back, and FindPropertyOf finds it again if the source was renamed in between.
 */
#include "nyxfilesdk/scene/constraint.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxConstraint)
NYX_REGISTER_CLASS(KNyxConstraintCustom)

static constexpr const char* kErrors[] = {"Error"};

// The container is constructed before mError, so it gets the address of a member that does not
// exist yet and must not use it in its own constructor.
KNyxConstraint::KNyxConstraint(KNyxSdkManager& manager, const char* name)
    : KNyxTakeNodeContainer(manager, name, &mError), mError(kErrors, int(std::size(kErrors)))
{}

KNyxConstraint& KNyxConstraint::operator=(const KNyxConstraint& other)
{
    if (this != &other) {
        CopyPropertiesFrom(other);
        CloneReferences(other, *this);
        KNyxTakeNodeContainer::operator=(other);
        mError = other.mError;
    }
    return *this;
}

KNyxObject* KNyxConstraint::CloneCopy(KNyxObject* container, ECloneType type) const
{
    if (type != eCloneCopy)
        return nullptr;
    auto* clone = KNyxCastOrDestroy<KNyxConstraint>(GetNyxSdkManager()->CreateClass(GetClassId(), GetName()));
    // Joins its container first: what it is connected to would follow it there.
    if (clone && container)
        container->ConnectSrcObject(clone);
    if (clone)
        *clone = *this;
    return clone;
}

KString KNyxConstraint::GetTypeName() const
{
    const char* name = GetClassId().GetNyxFileSubTypeName();
    return *name ? name : "Constraint";
}

KStringList KNyxConstraint::GetTypeFlags() const { return {""}; }

bool KNyxWeightedConstraint::AddWeighted(KNyxProperty& list, KNyxObject& object, double weight)
{
    bool isNew = !list.IsConnectedSrcObject(&object);
    if (isNew)
        list.ConnectSrcObject(&object);
    MakePropertyOf(object, ".Weight", DTDouble, isNew).Set(weight);
    return isNew;
}

double KNyxWeightedConstraint::GetWeightOf(const KNyxObject* object) const
{
    KNyxProperty weight = object ? FindPropertyOf(*object, ".Weight") : KNyxProperty();
    return weight.IsValid() ? weight.Get<double>() : 100;
}

// For an object now called "Limb" whose initial name is "Arm", this tries "Limb.Weight" and then
// "Arm.Weight". The namespace prefix is cut from the initial name as well, since property names
// are made without it.
KNyxProperty KNyxWeightedConstraint::FindPropertyOf(const KNyxObject& object, const char* suffix) const
{
    KNyxProperty property = FindProperty(KString(object.GetNameWithoutNameSpacePrefix()) + suffix);
    if (property.IsValid())
        return property;
    KString initialName = object.GetInitialName();
    initialName.FindAndReplace(object.GetNameSpacePrefix(), "");
    return FindProperty(initialName + suffix);
}

KNyxProperty KNyxWeightedConstraint::MakePropertyOf(const KNyxObject& object, const char* suffix,
                                                    const KNyxDataType& type, bool isNew)
{
    // A new source skips the search under its two names and goes straight to Create.
    KNyxProperty property = isNew ? KNyxProperty() : FindPropertyOf(object, suffix);
    if (!property.IsValid())
        property = KNyxProperty::Create(this, KString(object.GetNameWithoutNameSpacePrefix()) + suffix, type);
    property.ModifyFlag(eFlagsAnimated, true);
    return property;
}

void KNyxSourceConstraint::SetConstrainedObject(KNyxObject* object)
{
    if (object)
        ConstrainedObject.SetDstObject(object);
}

void KNyxSourceConstraint::AddConstraintSource(KNyxObject* source, double weight)
{
    if (source)
        AddWeighted(Sources, *source, weight);
}

} // namespace nyxsdk_cm_infra
