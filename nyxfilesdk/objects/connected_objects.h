#pragma once

#include "nyxfilesdk/objects/object.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// The objects of class T that are connected into this one, for whoever changes connections while he walks
/// them.
template <class T>
std::vector<T*> GetConnected(const KNyxObject& object)
{
    std::vector<T*> sources(size_t(object.GetSrcObjectCount<T>()));
    for (size_t i = 0; i < sources.size(); ++i)
        sources[i] = object.GetSrcObject<T>(int(i));
    return sources;
}

} // namespace nyxsdk_cm_infra
