#pragma once

#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/properties/typed_property.h"

#include <span>

namespace nyxsdk_cm_infra
{

/// The value of a new property: up to four numbers or a text, else the zero or the empty value of its type.
class NYXSDK_API KNyxPropertyDefault
{
public:
    constexpr KNyxPropertyDefault() = default;
    constexpr KNyxPropertyDefault(const char* text) : mText(text) {}
    template <class Number>
    requires(std::is_arithmetic_v<Number> ||
             std::is_enum_v<Number>) constexpr KNyxPropertyDefault(Number x, double y = 0, double z = 0,
                                                                   double w = 0)
        : mNumbers{double(x), y, z, w}
    {}
    constexpr KNyxPropertyDefault(const nyxVectorTemplate3<double>& v) : mNumbers{v[0], v[1], v[2]} {}

    /// False when the property holds no value or its object refuses the change.
    bool SetTo(KNyxProperty& property, bool checkForValueEquality) const;

private:
    double mNumbers[4] = {};
    const char* mText = nullptr;
};

/// The texts of an enumeration's values, from 0 on: "Point Light|Infinite Light".
struct KNyxEnumItems
{
    constexpr KNyxEnumItems(const char* items = nullptr) : texts(items)
    {
        for (; items && *items; ++items)
            count += *items == '|';
    }

    const char* texts;
    int count = texts ? 1 : 0;
};

using KNyxPropertyMember = KNyxProperty& (*)(KNyxObject&);

/// A property member of a class, to be found in any of its objects: PropertyMember<&KNyxLight::Intensity>.
template <auto Member>
KNyxProperty& PropertyMember(KNyxObject& object)
{
    auto find = []<class Class, class Property>(KNyxObject& object,
                                                Property Class::*member) -> KNyxProperty& {
        return static_cast<Class&>(object).*member;
    };
    return find(object, Member);
}

/// The flags of most properties that can be animated: they count as animated from the beginning.
inline constexpr eNyxPropertyFlags eFlagsAnimated = eFlagAnimatable | eFlagAnimated;

/// One property of a class; class_pattern.h shows a table of them. The order of the rows is the order of the
/// properties, also in files.
struct KNyxPropertyRow
{
    KNyxPropertyMember member; // null for a property that is only reached by its name
    const char* name;
    const KNyxDataType* type;
    KNyxPropertyDefault defaultValue = {};
    eNyxPropertyFlags flags = eFlagNone;
    KNyxEnumItems items = {};
    double limits[2] = {};               // the lowest and the highest value; both 0 for none
    KNyxPropertyMember parent = nullptr; // null for a property right below the object's root
};

/// The work of ConstructProperties: finds or creates each property and binds its member. New ones, and all
/// with forceSet, get their flags and defaults. An object that can have none of them yet saves the search for
/// each with mayExist = false. Returns true.
NYXSDK_API bool ConstructFromTable(KNyxObject& object, std::span<const KNyxPropertyRow> rows, bool forceSet,
                                   bool mayExist = true);

/// Gives each property its default back; one that inherits the same value goes on inheriting.
NYXSDK_API void ResetFromTable(KNyxObject& object, std::span<const KNyxPropertyRow> rows);

} // namespace nyxsdk_cm_infra
