#pragma once

#include "nyxfilesdk/base/api.h"
#include "nyxfilesdk/objects/values/value_types.h"

#include <span>
#include <string_view>

namespace nyxsdk_cm_infra
{

class KFCurveNode;

/// A property whose channel in a take is more than a name.
struct KSpecialChannel
{
    std::string_view mProperty; // also the name of the channel's data type
    const char* mName;
    int mLayerType;
    bool mIsTransform; // below the channel "Transform"
};
/// Null for any other property.
NYXSDK_API const KSpecialChannel* FindSpecialChannel(const char* propertyName);

/// The name of a property's channel in a take and of its curve node in a layer: "T", "R" and "S" for the
/// local transform, else the property's own name.
NYXSDK_API const char* PropertyNameToChannelName(const char* propertyName);

/// Whether the channel is the "Transform" that holds "T", "R" and "S", and not that of a property of this
/// name.
NYXSDK_API bool IsTransformGroup(const KFCurveNode& channel);

/// The names of the channels that hold the components of a value; none for a value that is one number.
NYXSDK_API std::span<const char* const> GetComponentNames(ENyxType type);

} // namespace nyxsdk_cm_infra
