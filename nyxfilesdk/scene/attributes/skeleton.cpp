/*
 * Keeps a joint's values in the properties Size, LimbLength and Color, and beside them a small
 * record of its type and of which setters were used. Writing to a property directly leaves no mark
 * in that record. The type decides whether length and colour can be set through the setters, so it
 * has to be chosen before them.
 */
#include "nyxfilesdk/scene/attributes/skeleton.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxSkeleton)

using Skeleton = KNyxSkeleton;

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&Skeleton::Size>,       Skeleton::sSize,       &DTDouble, Skeleton::sDefaultSize},
    {PropertyMember<&Skeleton::LimbLength>, Skeleton::sLimbLength, &DTDouble, Skeleton::sDefaultLimbLength, eFlagUIHidden},
};
// clang-format on

bool KNyxSkeleton::ConstructProperties(bool forceSet)
{
    KNyxNodeAttribute::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxSkeleton::Construct(const KNyxObject* from)
{
    KNyxNodeAttribute::Construct(from);
    // Only a joint made without a source starts from the defaults here.
    if (!from)
        Reset();
}

void KNyxSkeleton::Reset()
{
    Color.Set(sDefaultColor);
    ResetFromTable(*this, kProperties);
    SetSkeletonType(eRoot);
    // Must come last: SetSkeletonType() has just set isTypeSet, and a reset joint counts as having
    // no setting made.
    mSettings = {};
}

KNyxSkeleton& KNyxSkeleton::operator=(const KNyxSkeleton& other)
{
    KNyxNodeAttribute::operator=(other);
    SetSkeletonType(other.GetSkeletonType());
    // Overwrites the isTypeSet that the call above forced to true, so the mark is the other's; the
    // call itself is needed for the flag of Color.
    mSettings = other.mSettings;
    return *this;
}

KNyxObject* KNyxSkeleton::Clone(KNyxObject* container, ECloneType type) const
{
    KNyxSkeleton* clone = CloneObject(*this, container, type, EInstanceData::eAssigned);
    if (clone)
        clone->SetInitialName("");
    return clone;
}

void KNyxSkeleton::SetSkeletonType(ESkeletonType type)
{
    mSettings.type = type;
    mSettings.isTypeSet = true;
    // For eRoot HasColor() is false, so Color is flagged as not saved; a change to eLimb clears
    // the flag again.
    Color.ModifyFlag(eFlagNotSaved, !HasColor());
}

bool KNyxSkeleton::SetLimbLength(double length)
{
    if (GetSkeletonType() != eLimb)
        return false;
    LimbLength.Set(length);
    mSettings.isLengthSet = true;
    return true;
}

bool KNyxSkeleton::SetLimbNodeSize(double size)
{
    Size.Set(size);
    mSettings.isSizeSet = true;
    return true;
}

bool KNyxSkeleton::SetLimbNodeColor(const KNyxColor& color)
{
    if (!HasColor())
        return false;
    SetColor(color);
    return mSettings.isColorSet = true;
}

KNyxColor KNyxSkeleton::GetLimbNodeColorDefaultValue() const
{
    return {sDefaultColor[0], sDefaultColor[1], sDefaultColor[2], 1};
}

KString KNyxSkeleton::GetTypeName() const
{
    switch (GetSkeletonType()) {
    case eRoot:
    case eEffector:
        return "Root";
    case eLimb:
        return "Limb";
    case eLimbNode:
        return "LimbNode";
    }
    return {};
}

KStringList KNyxSkeleton::GetTypeFlags() const
{
    switch (GetSkeletonType()) {
    case eRoot:
    case eEffector:
        return {"Null", "Skeleton", "Root"};
    case eLimb:
    case eLimbNode:
        return {"Skeleton"};
    }
    return {};
}

} // namespace nyxsdk_cm_infra
