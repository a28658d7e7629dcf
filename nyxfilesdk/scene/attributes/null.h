/*
 * Declares a node attribute whose size and look live in properties, so that both are read and set
 * through Size and Look directly and no flags for settings are kept beside them.
 */
#pragma once

#include "nyxfilesdk/scene/attributes/node_attribute.h"

namespace nyxsdk_cm_infra
{

/// Makes a node a mere place: a locator or a group.
class NYXSDK_API KNyxNull : public KNyxNodeAttribute
{
    NYX_OBJECT_CLASS(KNyxNull, KNyxNodeAttribute)

public:
    // The order must match the list "None|Cross" in the property table, where eCross, with the
    // value 1, is the second entry.
    enum ELook : int { eNone, eCross };

    KNumberProperty Size;
    static constexpr const char* sSize = "Size";
    static constexpr double sDefaultSize = 100;
    KNyxTypedProperty<ELook> Look;
    static constexpr const char* sLook = "Look";
    static constexpr ELook sDefaultLook = eCross;

    /// Gives size and look their defaults back.
    void Reset();
    bool GetSizeIsSet() const { return Size.Modified(); }
    double GetSizeDefaultValue() const { return sDefaultSize; }

    KNyxNull& operator=(const KNyxNull& other);
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    EAttributeType GetAttributeType() const override { return eNull; }
    KString GetTypeName() const override { return "Null"; }
    KStringList GetTypeFlags() const override { return {"Null"}; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

} // namespace nyxsdk_cm_infra
