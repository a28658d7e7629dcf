/*
 * Gives a null attribute its two properties from one table, which construction and reset both use,
 * and leaves copying to the base class and CloneObject.
 */
#include "nyxfilesdk/scene/attributes/null.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxNull)

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxNull::Size>, KNyxNull::sSize, &DTDouble, KNyxNull::sDefaultSize},
    {PropertyMember<&KNyxNull::Look>, KNyxNull::sLook, &DTEnum,   KNyxNull::sDefaultLook, eFlagNone, "None|Cross"},
};
// clang-format on

bool KNyxNull::ConstructProperties(bool forceSet)
{
    KNyxNodeAttribute::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

// Color is not in the table, so it is not reset here, unlike in KNyxSkeleton::Reset().
void KNyxNull::Reset() { ResetFromTable(*this, kProperties); }

KNyxNull& KNyxNull::operator=(const KNyxNull& other)
{
    KNyxNodeAttribute::operator=(other);
    return *this;
}

KNyxObject* KNyxNull::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

} // namespace nyxsdk_cm_infra
