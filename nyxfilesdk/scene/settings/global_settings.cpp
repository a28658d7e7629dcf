/*
 * Keeps the axis system and unit of a scene as ordinary object properties, described by one table
 * of names, types and defaults. ConstructProperties binds the members to that table, and the axis
 * setters and getters then work through those bound members, so it has to run first. The current
 * axes and the remembered original up axis are stored apart: setting one leaves the other alone.
 */
#include "nyxfilesdk/scene/settings/global_settings.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

namespace
{

// clang-format off
#define P(Name, ...) {PropertyMember<&KNyxGlobalSettings::Name>, #Name, __VA_ARGS__}
// Macro P makes the property name from the member's own spelling, so renaming a member also
// renames its property. The default axes are up 1, front 2 and coord 0, all with sign 1.
// OriginalUpAxis starts at -1, which GetOriginalUpAxis reports as not known.
constexpr KNyxPropertyRow kProperties[] = {
    P(UpAxis,             &DTInteger, 1),
    P(UpAxisSign,         &DTInteger, 1),
    P(FrontAxis,          &DTInteger, 2),
    P(FrontAxisSign,      &DTInteger, 1),
    P(CoordAxis,          &DTInteger, 0),
    P(CoordAxisSign,      &DTInteger, 1),
    P(OriginalUpAxis,     &DTInteger, -1),
    P(OriginalUpAxisSign, &DTInteger, 1),
    P(UnitScaleFactor,    &DTDouble,  1),
};
#undef P
// clang-format on

} // namespace

NYX_REGISTER_CLASS(KNyxGlobalSettings)

bool KNyxGlobalSettings::ConstructProperties(bool forceSet)
{
    KNyxObject::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxGlobalSettings& KNyxGlobalSettings::operator=(const KNyxGlobalSettings& other)
{
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxGlobalSettings::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

void KNyxGlobalSettings::SetAxisSystem(const KNyxAxisSystem& axisSystem)
{
    // The binding relies on the order of mAxes: up, front, coord. SetOriginalUpAxis uses the same
    // order when it takes element 0 as the up axis.
    const auto& [up, front, coord] = axisSystem.mAxes;
    UpAxis.Set(up.mAxis);
    UpAxisSign.Set(up.mSign);
    FrontAxis.Set(front.mAxis);
    FrontAxisSign.Set(front.mSign);
    CoordAxis.Set(coord.mAxis);
    CoordAxisSign.Set(coord.mSign);
}

KNyxAxisSystem KNyxGlobalSettings::GetAxisSystem() const
{
    return {{UpAxis.Get(), UpAxisSign.Get()},
            {FrontAxis.Get(), FrontAxisSign.Get()},
            {CoordAxis.Get(), CoordAxisSign.Get()}};
}

void KNyxGlobalSettings::SetOriginalUpAxis(const KNyxAxisSystem& axisSystem)
{
    OriginalUpAxis.Set(axisSystem.mAxes[0].mAxis);
    OriginalUpAxisSign.Set(axisSystem.mAxes[0].mSign);
}

int KNyxGlobalSettings::GetOriginalUpAxis() const
{
    // The property can hold any integer, so the range is checked on reading: 2 comes back as 2,
    // while 3 or -5 becomes -1.
    int axis = OriginalUpAxis.Get();
    return axis >= 0 && axis <= 2 ? axis : -1;
}

} // namespace nyxsdk_cm_infra
