/*
 * Implements markers, whose set of properties depends on their type. Those common to all markers
 * come from one table, and those of a single type from a second table that SetType uses to destroy
 * and create them. The accessors for the latter go through FindOwnProperty, which checks the type
 * first, while the getters that return pointers search by name alone.
 */
#include "nyxfilesdk/scene/attributes/marker.h"

#include "nyxfilesdk/objects/properties/property_table.h"

#include <cstring>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxMarker)

namespace
{

using Marker = KNyxMarker;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&Marker::Look>,      Marker::sLook,      &DTEnum,     Marker::sDefaultLook, eFlagNone, "Cube|Hard Cross|Light Cross|Sphere"},
    {PropertyMember<&Marker::Size>,      Marker::sSize,      &DTDouble,   Marker::sDefaultSize},
    {PropertyMember<&Marker::ShowLabel>, Marker::sShowLabel, &DTBool,     Marker::sDefaultShowLabel},
    {PropertyMember<&Marker::IKPivot>,   Marker::sIKPivot,   &DTVector3D, Marker::sDefaultIKPivot},
};
// clang-format on

constexpr const char* kOcclusion = "Occlusion";
constexpr const char* kReachTranslation = "IK Reach Translation";
constexpr const char* kReachRotation = "IK Reach Rotation";

/// The properties that only markers of one type have.
struct KTypeProperty
{
    KNyxMarker::EType markerType;
    const char* name;
    const KNyxDataType* dataType;
};
// Standard markers and FK effectors have no row, so they have no properties of their own.
constexpr KTypeProperty kTypeProperties[] = {
    {Marker::eOptical, kOcclusion, &DTOcclusion},
    {Marker::eEffectorIK, kReachTranslation, &DTIKReachTranslation},
    {Marker::eEffectorIK, kReachRotation, &DTIKReachRotation},
};

} // namespace

bool KNyxMarker::ConstructProperties(bool forceSet)
{
    KNyxNodeAttribute::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxMarker::Construct(const KNyxObject* from)
{
    KNyxNodeAttribute::Construct(from);
    // A new marker starts from the defaults, while one made from another object is not reset. The
    // base has to run first, as Reset needs the properties to be there.
    if (!from)
        Reset();
}

void KNyxMarker::Reset()
{
    mType = eStandard;
    ResetFromTable(*this, kProperties);
    // The table has no row for Color, so red is set apart from it.
    Color.Set({1, 0, 0});
}

KNyxMarker& KNyxMarker::operator=(const KNyxMarker& other)
{
    // The type comes first so that the properties belonging to it exist when the base copies the
    // values.
    SetType(other.mType);
    KNyxNodeAttribute::operator=(other);
    return *this;
}

KNyxObject* KNyxMarker::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxMarker* clone = CloneObject(*this, container, type, EInstanceData::eAssigned);
    // Only a clone of type eCloneCopy has its name cleared, and only if cloning gave an object.
    if (clone && type == eCloneCopy)
        clone->SetInitialName("");
    return clone;
}

void KNyxMarker::SetType(EType type)
{
    // Setting the same type again keeps the values, where creating the properties anew would put
    // them back to 0.
    if (type == mType)
        return;
    for (const KTypeProperty& row : kTypeProperties) {
        // Needs the old type, so mType changes last. Going from optical to IK effector destroys
        // the occlusion and then creates both reach properties.
        if (row.markerType == mType)
            FindProperty(row.name).Destroy();
    }
    for (const KTypeProperty& row : kTypeProperties) {
        if (row.markerType == type)
            KNumberProperty().Create(this, row.name, *row.dataType, 0, false, eFlagAnimatable);
    }
    mType = type;
}

void KNyxMarker::SetIKPivot(const KNyxVector4& pivot) { IKPivot.Set({pivot[0], pivot[1], pivot[2]}); }

KNyxProperty KNyxMarker::FindOwnProperty(const char* name) const
{
    for (const KTypeProperty& row : kTypeProperties) {
        // Compares pointers, not letters, so callers have to pass the constants the table is made
        // of.
        if (row.markerType == mType && row.name == name)
            return FindProperty(name);
    }
    return {};
}

void KNyxMarker::SetDefaultOcclusion(double occlusion) { FindOwnProperty(kOcclusion).Set(occlusion); }
double KNyxMarker::GetDefaultOcclusion() const { return FindOwnProperty(kOcclusion).Get<double>(); }
void KNyxMarker::SetDefaultIKReachTranslation(double reach) { FindOwnProperty(kReachTranslation).Set(reach); }
double KNyxMarker::GetDefaultIKReachTranslation() const
{
    return FindOwnProperty(kReachTranslation).Get<double>();
}
void KNyxMarker::SetDefaultIKReachRotation(double reach) { FindOwnProperty(kReachRotation).Set(reach); }
double KNyxMarker::GetDefaultIKReachRotation() const { return FindOwnProperty(kReachRotation).Get<double>(); }

KNyxProperty* KNyxMarker::Find(const char* name)
{
    // Kept in a member because the pointer returned has to outlast this call.
    mFound = FindProperty(name);
    return mFound.IsValid() ? &mFound : nullptr;
}

KNyxProperty* KNyxMarker::GetOcclusion() { return Find(kOcclusion); }
KNyxProperty* KNyxMarker::GetIKReachTranslation() { return Find(kReachTranslation); }
KNyxProperty* KNyxMarker::GetIKReachRotation() { return Find(kReachRotation); }

KString KNyxMarker::GetTypeName() const
{
    switch (mType) {
    case eStandard:
        break;
    case eOptical:
        return "OpticalMarker";
    case eEffectorFK:
        return "FKEffector";
    case eEffectorIK:
        return "IKEffector";
    }
    // Also reached by standard markers, through the break.
    return "Marker";
}

} // namespace nyxsdk_cm_infra
