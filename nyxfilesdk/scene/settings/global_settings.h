#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"
#include "nyxfilesdk/objects/values/system_unit.h"
#include "nyxfilesdk/scene/settings/axis_system.h"

namespace nyxsdk_cm_infra
{

/// The axis system and the unit of a scene. Setting them changes no other object: KNyxAxisSystem and
/// KNyxSystemUnit convert scenes.
class NYXSDK_API KNyxGlobalSettings : public KNyxObject
{
    NYX_OBJECT_CLASS(KNyxGlobalSettings, KNyxObject)

public:
    // Axes are 0 to 2, signs 1 or -1.
    KIntegerProperty UpAxis, UpAxisSign;
    KIntegerProperty FrontAxis, FrontAxisSign;
    KIntegerProperty CoordAxis, CoordAxisSign;
    KIntegerProperty OriginalUpAxis, OriginalUpAxisSign;
    KNumberProperty UnitScaleFactor; // centimetres

    void SetAxisSystem(const KNyxAxisSystem& axisSystem);
    /// What the properties say, even where it has no sense.
    KNyxAxisSystem GetAxisSystem() const;
    /// Remembers which axis pointed up before the scene was converted.
    void SetOriginalUpAxis(const KNyxAxisSystem& axisSystem);
    /// 0 to 2, or -1 when it is not known.
    int GetOriginalUpAxis() const;

    /// The unit's multiplier is not kept.
    void SetSystemUnit(const KNyxSystemUnit& unit) { UnitScaleFactor.Set(unit.GetScaleFactor()); }
    KNyxSystemUnit GetSystemUnit() const { return {UnitScaleFactor.Get(), 1.0}; }

    /// Copies the properties, but not the name.
    KNyxGlobalSettings& operator=(const KNyxGlobalSettings& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra
