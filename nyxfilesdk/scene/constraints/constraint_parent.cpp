/*
 * Registers the parent constraint, lays out its properties and keeps a translation and a rotation
 * offset for each source. The offsets are not members: AddConstraintSource makes two properties
 * per source, and SetVectorOf and GetVectorOf find them again by the source and a suffix. The
 * public accessors only choose the suffix. A source has to be added before its offsets can hold
 * anything.
 */
#include "nyxfilesdk/scene/constraints/constraint_parent.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxConstraintParent)

namespace
{

using Parent = KNyxConstraintParent;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&Parent::Active>,             "Active",                      &DTBool,   true},
    {PropertyMember<&Parent::Lock>,               "Lock",                        &DTBool,   false},
    {PropertyMember<&Parent::ConstrainedObject>,  "Constrained object (Child)",  &DTReferenceObject},
    {PropertyMember<&Parent::Sources>,            "Source (Parent)",             &DTReferenceObject},
    {PropertyMember<&Parent::AffectTranslationX>, "AffectTranslationX",          &DTBool,   true},
    {PropertyMember<&Parent::AffectTranslationY>, "AffectTranslationY",          &DTBool,   true},
    {PropertyMember<&Parent::AffectTranslationZ>, "AffectTranslationZ",          &DTBool,   true},
    {PropertyMember<&Parent::AffectRotationX>,    "AffectRotationX",             &DTBool,   true},
    {PropertyMember<&Parent::AffectRotationY>,    "AffectRotationY",             &DTBool,   true},
    {PropertyMember<&Parent::AffectRotationZ>,    "AffectRotationZ",             &DTBool,   true},
    {PropertyMember<&Parent::AffectScalingX>,     "AffectScalingX",              &DTBool,   false},
    {PropertyMember<&Parent::AffectScalingY>,     "AffectScalingY",              &DTBool,   false},
    {PropertyMember<&Parent::AffectScalingZ>,     "AffectScalingZ",              &DTBool,   false},
    {PropertyMember<&Parent::Weight>,             "Weight",                      &DTWeight, 100, eFlagsAnimated},
};
// clang-format on

} // namespace

bool KNyxConstraintParent::ConstructProperties(bool forceSet)
{
    // The fourth value of a row is its default: translation and rotation are affected from the
    // start, scaling is not, and the weight is 100.
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxConstraintParent::AddConstraintSource(KNyxObject* source, double weight)
{
    if (!source)
        return;
    AddWeighted(Sources, *source, weight);
    // The properties must exist before the two setters run, for those only look them up. Both have
    // the translation type, the rotation offset too.
    for (const char* offset : {kTranslationOffset, kRotationOffset})
        MakePropertyOf(*source, offset, DTTranslation);
    SetTranslationOffset(source, {0, 0, 0});
    // This call is virtual, so an override in a derived class receives the reset too.
    SetRotationOffset(source, {0, 0, 0});
}

void KNyxConstraintParent::SetTranslationOffset(KNyxObject* source, KNyxVector4 offset)
{
    SetVectorOf(source, kTranslationOffset, offset);
}

KNyxVector4 KNyxConstraintParent::GetTranslationOffset(KNyxObject* source) const
{
    return GetVectorOf(source, kTranslationOffset);
}

void KNyxConstraintParent::SetRotationOffset(KNyxObject* source, KNyxVector4 offset)
{
    SetVectorOf(source, kRotationOffset, offset);
}

KNyxVector4 KNyxConstraintParent::GetRotationOffset(KNyxObject* source) const
{
    return GetVectorOf(source, kRotationOffset);
}

void KNyxConstraintParent::SetVectorOf(KNyxObject* source, const char* suffix, const KNyxVector4& value)
{
    // Only three components are stored: (1, 2, 3, 5) is kept as (1, 2, 3).
    if (source)
        FindPropertyOf(*source, suffix).Set(nyxVectorTemplate3<double>(value[0], value[1], value[2]));
}

KNyxVector4 KNyxConstraintParent::GetVectorOf(const KNyxObject* source, const char* suffix) const
{
    // A null source gets an empty property in place of a lookup, so the read below needs no branch
    // of its own.
    KNyxProperty offset = source ? FindPropertyOf(*source, suffix) : KNyxProperty();
    return offset.Get<nyxVectorTemplate3<double>>();
}

} // namespace nyxsdk_cm_infra
