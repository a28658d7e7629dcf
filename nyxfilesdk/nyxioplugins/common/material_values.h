#pragma once

#include "nyxfilesdk/scene/shading/surface_material.h"

#include <optional>

namespace nyxsdk_cm_infra
{

/// The value of a property of a material of any class. Without a property of that name, one whose name
/// differs in case alone counts.
template <class T>
std::optional<T> FindValue(const KNyxSurfaceMaterial& material, const char* name)
{
    const KNyxProperty exact = material.FindProperty(name);
    const KNyxProperty property = exact.IsValid() ? exact : material.FindProperty(name, false);
    T value{};
    return property.IsValid() && property.Get(&value, GetValueType<T>()) ? std::optional(value)
                                                                         : std::nullopt;
}

/// A colour times its factor, which is 1 where there is none.
inline std::optional<KNyxSurfaceMaterial::KColorValue> FindColor(const KNyxSurfaceMaterial& material,
                                                                 const char* name, const char* factorName)
{
    auto color = FindValue<KNyxSurfaceMaterial::KColorValue>(material, name);
    const double factor = FindValue<double>(material, factorName).value_or(1);
    for (int i = 0; color && i < 3; ++i)
        (*color)[i] *= factor;
    return color;
}

/// The property for formats with one colour: the diffuse one or, for an unlit material, which has no diffuse
/// colour, the emissive one.
inline const char* GetMainChannel(const KNyxSurfaceMaterial& material)
{
    using Material = KNyxSurfaceMaterial;
    const auto has = [&](const char* name) { return material.FindProperty(name, false).IsValid(); };
    return !has(Material::sDiffuse) && has(Material::sEmissive) ? Material::sEmissive : Material::sDiffuse;
}
inline std::optional<KNyxSurfaceMaterial::KColorValue> FindMainColor(const KNyxSurfaceMaterial& material)
{
    using Material = KNyxSurfaceMaterial;
    return GetMainChannel(material) == std::string_view(Material::sDiffuse)
               ? FindColor(material, Material::sDiffuse, Material::sDiffuseFactor)
               : FindColor(material, Material::sEmissive, Material::sEmissiveFactor);
}

/// For formats with one number in place of a colour and its factor: the mean of that colour, or the factor of
/// a material without the colour. None where a picture takes the place of the colour.
inline std::optional<double> FindShare(const KNyxSurfaceMaterial& material, const char* name,
                                       const char* factorName)
{
    const auto color = FindValue<KNyxSurfaceMaterial::KColorValue>(material, name);
    const auto factor = FindValue<double>(material, factorName);
    if (!color)
        return material.FindProperty(name, false).IsValid() ? std::nullopt : factor;
    return ((*color)[0] + (*color)[1] + (*color)[2]) / 3 * factor.value_or(1);
}

} // namespace nyxsdk_cm_infra
