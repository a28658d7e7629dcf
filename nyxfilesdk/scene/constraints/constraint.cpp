#include "nyxfilesdk/scene/constraints/constraint.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/clone_links.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxConstraint)
NYX_REGISTER_CLASS(KNyxConstraintCustom)

static constexpr const char* kErrors[] = {"Error"};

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
        mAddedNames = other.mAddedNames;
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
    if (isNew) {
        list.ConnectSrcObject(&object);
        mAddedNames[object.GetUniqueID()] = object.GetNameWithoutNameSpacePrefix();
    }
    MakePropertyOf(object, kWeight, DTDouble, isNew).Set(weight);
    return isNew;
}

double KNyxWeightedConstraint::GetWeightOf(const KNyxObject* object) const
{
    KNyxProperty weight = object ? FindPropertyOf(*object, kWeight) : KNyxProperty();
    return weight.IsValid() ? weight.Get<double>() : 100;
}

KNyxProperty KNyxWeightedConstraint::FindPropertyOf(const KNyxObject& object, const char* suffix) const
{
    KNyxProperty property = FindProperty(KString(object.GetNameWithoutNameSpacePrefix()) + suffix);
    if (auto added = mAddedNames.find(object.GetUniqueID());
        !property.IsValid() && added != mAddedNames.end())
        property = FindProperty(added->second + suffix);
    if (property.IsValid())
        return property;
    KString initialName = object.GetInitialName();
    initialName.FindAndReplace(object.GetNameSpacePrefix(), "");
    return FindProperty(initialName + suffix);
}

KNyxProperty KNyxWeightedConstraint::MakePropertyOf(const KNyxObject& object, const char* suffix,
                                                    const KNyxDataType& type, bool isNew)
{
    KNyxProperty property = isNew ? KNyxProperty() : FindPropertyOf(object, suffix);
    if (!property.IsValid())
        property = KNyxProperty::Create(this, KString(object.GetNameWithoutNameSpacePrefix()) + suffix, type);
    property.ModifyFlag(eFlagsAnimated, true);
    return property;
}

std::vector<std::pair<KNyxProperty, KString>> KNyxWeightedConstraint::FindOutdatedNames() const
{
    std::vector<std::pair<KNyxProperty, KString>> outdated;
    std::unordered_set<KString> current;
    ForEachSourceObject(*this, [&](const KNyxObject& source) {
        for (const char* suffix : {kWeight, kTranslationOffset, kRotationOffset}) {
            const KString name = KString(source.GetNameWithoutNameSpacePrefix()) + suffix;
            if (const KNyxProperty property = FindPropertyOf(source, suffix);
                property.IsValid() && name != property.GetName())
                outdated.emplace_back(property, name);
            current.insert(name);
        }
    });
    // Objects that had one name share their properties, and one of them may have it still.
    std::erase_if(outdated, [&](const auto& entry) { return current.contains(entry.first.GetName()); });
    return outdated;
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
