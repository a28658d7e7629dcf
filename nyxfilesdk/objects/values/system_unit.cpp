#include "nyxfilesdk/objects/values/system_unit.h"

#include "nyxfilesdk/base/text/ascii.h"

#include <limits>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr KNyxSystemUnit kUnits[] = {
    KNyxSystemUnit::mm,   KNyxSystemUnit::cm,   KNyxSystemUnit::dm,
    KNyxSystemUnit::m,    KNyxSystemUnit::km,   KNyxSystemUnit::Inch,
    KNyxSystemUnit::Foot, KNyxSystemUnit::Yard, KNyxSystemUnit::Mile,
};

struct UnitNames
{
    const char* abbreviation;
    const char* singular;
    const char* plural;
    const char* otherSpellings;
};

// clang-format off
constexpr UnitNames kUnitNames[std::size(kUnits)] = {
    {"mm", "millimeter", "Millimeters", "millimetre millimetres"},
    {"cm", "centimeter", "Centimeters", "centimetre centimetres"},
    {"dm", "decimeter",  "Decimeters",  "decimetre decimetres"},
    {"m",  "meter",      "Meters",      "metre metres"},
    {"km", "kilometer",  "Kilometers",  "kilometre kilometres"},
    {"in", "inch",       "Inches",      "\""},
    {"ft", "foot",       "Feet",        "'"},
    {"yd", "yard",       "Yards",       ""},
    {"mi", "mile",       "Miles",       ""},
};
// clang-format on

const UnitNames* FindNames(const KNyxSystemUnit& unit)
{
    for (size_t i = 0; i < std::size(kUnits); ++i) {
        if (unit == kUnits[i])
            return &kUnitNames[i];
    }
    return nullptr;
}

} // namespace

const KNyxSystemUnit* const KNyxSystemUnit::sPredefinedUnits = kUnits;

KString KNyxSystemUnit::GetScaleFactorAsString(bool abbreviated) const
{
    const UnitNames* names = FindNames(*this);
    return !names ? "custom unit" : abbreviated ? names->abbreviation : names->singular;
}

KString KNyxSystemUnit::GetScaleFactorAsString_Plurial() const
{
    const UnitNames* names = FindNames(*this);
    return names ? names->plural : "Custom unit";
}

double KNyxSystemUnit::GetConversionFactorTo(const KNyxSystemUnit& target) const
{
    constexpr double kSmallest = std::numeric_limits<double>::epsilon();
    double factor = mScaleFactor;
    if (std::abs(factor) <= kSmallest)
        factor = factor > 0 ? kSmallest : -kSmallest;
    return factor / target.mScaleFactor;
}

const KNyxSystemUnit& KNyxSystemUnit::FromName(std::string_view name)
{
    for (size_t i = 0; i < std::size(kUnits); ++i) {
        const UnitNames& names = kUnitNames[i];
        if (EqualNoCase(name, names.abbreviation) || EqualNoCase(name, names.singular) ||
            EqualNoCase(name, names.plural))
            return kUnits[i];
        KTokenWalker others(names.otherSpellings, " ");
        for (std::string_view spelling; others.Next(spelling);) {
            if (EqualNoCase(name, spelling))
                return kUnits[i];
        }
    }
    return cm;
}

} // namespace nyxsdk_cm_infra
