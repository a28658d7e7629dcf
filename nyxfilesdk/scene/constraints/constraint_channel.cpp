/*
 * Binds the members of the position, rotation, scale and aim constraints to named properties with
 * types, defaults and flags. Each class has a table of rows, and its ConstructProperties hands
 * that table to ConstructFromTable; the getters and setters then work on the bound members. The
 * first three classes share their rows except for the name of the offset, while aim has a table of
 * its own.
 */
#include "nyxfilesdk/scene/constraints/constraint_channel.h"

#include "nyxfilesdk/objects/properties/property_table.h"

#include <array>

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxConstraintPosition)
NYX_REGISTER_CLASS(KNyxConstraintRotation)
NYX_REGISTER_CLASS(KNyxConstraintScale)
NYX_REGISTER_CLASS(KNyxConstraintAim)

namespace
{

using Channel = KNyxChannelConstraint;
using Aim = KNyxConstraintAim;

// clang-format off
constexpr auto MakeChannelProperties(const char* offsetName)
{
    // A function can't return a built-in array, so the rows are wrapped in a std::array, whose
    // size follows from their number.
    return std::to_array<KNyxPropertyRow>({
        {PropertyMember<&Channel::Active>,            "Active",            &DTBool,   true},
        {PropertyMember<&Channel::Lock>,              "Lock",              &DTBool,   false},
        {PropertyMember<&Channel::ConstrainedObject>, "Constrained Object", &DTReferenceObject},
        {PropertyMember<&Channel::Sources>,           "Source",            &DTReferenceObject},
        {PropertyMember<&Channel::AffectX>,           "AffectX",           &DTBool,   true},
        {PropertyMember<&Channel::AffectY>,           "AffectY",           &DTBool,   true},
        {PropertyMember<&Channel::AffectZ>,           "AffectZ",           &DTBool,   true},
        {PropertyMember<&Channel::Offset>,            offsetName,          &DTDouble3, {}, eFlagsAnimated},
        {PropertyMember<&Channel::Weight>,            "Weight",            &DTWeight, 100, eFlagsAnimated},
    });
}

// The rows keep only a pointer to the name of the offset, so it has to be a string literal or
// something else that lives as long as the table.
constexpr auto kPositionProperties = MakeChannelProperties("Translation");
constexpr auto kRotationProperties = MakeChannelProperties("Rotation");
constexpr auto kScaleProperties = MakeChannelProperties("Scaling");

// Inherited members go by other names here: Sources is "Aim At Object" and Offset is
// "RotationOffset". Code that looks properties up by name can't treat aim like the other three.
constexpr KNyxPropertyRow kAimProperties[] = {
    {PropertyMember<&Aim::ConstrainedObject>, "Constrained Object", &DTReferenceObject},
    {PropertyMember<&Aim::Sources>,           "Aim At Object",      &DTReferenceObject},
    {PropertyMember<&Aim::WorldUpObject>,     "World Up Object",    &DTReferenceObject},
    {PropertyMember<&Aim::WorldUpType>,       "WorldUpType",        &DTEnum},
    {PropertyMember<&Aim::Active>,            "Active",             &DTBool,    true},
    {PropertyMember<&Aim::Lock>,              "Lock",               &DTBool,    false},
    {PropertyMember<&Aim::Weight>,            "Weight",             &DTWeight,  100,       eFlagsAnimated},
    {PropertyMember<&Aim::Offset>,            "RotationOffset",     &DTDouble3, {},        eFlagsAnimated},
    {PropertyMember<&Aim::WorldUpVector>,     "WorldUpVector",      &DTDouble3, {0, 1, 0}, eFlagsAnimated},
    {PropertyMember<&Aim::UpVector>,          "UpVector",           &DTDouble3, {0, 1, 0}, eFlagsAnimated},
    {PropertyMember<&Aim::AimVector>,         "AimVector",          &DTDouble3, {1, 0, 0}, eFlagsAnimated},
    {PropertyMember<&Aim::AffectX>,           "AffectX",            &DTBool,    true},
    {PropertyMember<&Aim::AffectY>,           "AffectY",            &DTBool,    true},
    {PropertyMember<&Aim::AffectZ>,           "AffectZ",            &DTBool,    true},
};
// clang-format on

} // namespace

KNyxVector4 KNyxChannelConstraint::GetOffset() const
{
    KNyxVector4 offset = Offset.Get();
    // The conversion from three stored numbers leaves 1 here, as the getters of KNyxConstraintAim
    // show. An offset set as (5, 0, 2, 1) comes back as (5, 0, 2, 0).
    offset[3] = 0;
    return offset;
}

bool KNyxConstraintPosition::RemoveConstraintSource(KNyxObject* source)
{
    // Only the connection goes. A source added with a weight of 40 still reports 40 from
    // GetSourceWeight afterwards, and adding it again replaces that by the new weight.
    Sources.DisconnectSrcObject(source);
    return source;
}

void KNyxConstraintAim::SetWorldUpObject(KNyxObject* object)
{
    // An object that was set can be replaced through this method but not taken away.
    if (object)
        WorldUpObject.SetSrcObject(object);
}

// Construction

bool KNyxConstraintPosition::ConstructProperties(bool forceSet)
{
    return ConstructFromTable(*this, kPositionProperties, forceSet);
}

bool KNyxConstraintRotation::ConstructProperties(bool forceSet)
{
    return ConstructFromTable(*this, kRotationProperties, forceSet);
}

bool KNyxConstraintScale::ConstructProperties(bool forceSet)
{
    return ConstructFromTable(*this, kScaleProperties, forceSet);
}

// The aim table also has rows for inherited members such as Active and AffectX, so a property
// added to KNyxChannelConstraint needs a row both there and in MakeChannelProperties.
bool KNyxConstraintAim::ConstructProperties(bool forceSet)
{
    return ConstructFromTable(*this, kAimProperties, forceSet);
}

} // namespace nyxsdk_cm_infra
