#pragma once

#include "nyxfilesdk/scene/shading/surface_material.h"

#include <optional>

namespace nyxsdk_cm_infra
{

/// The value of a property of a material of any class. Without one of that name, one that differs in case
/// alone serves.
template <class T>
std::optional<T> FindValue(const KNyxSurfaceMaterial& material, const char* name)
{
    const KNyxProperty exact = material.FindProperty(name);
    const KNyxProperty property = exact.IsValid() ? exact : material.FindProperty(name, false);
    T value{};
    return property.IsValid() && property.Get(&value, GetValueType<T>()) ? std::optional(value)
                                                                         : std::nullopt;
}

} // namespace nyxsdk_cm_infra
