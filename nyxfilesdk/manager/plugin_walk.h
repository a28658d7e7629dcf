#pragma once

#include "nyxfilesdk/manager/plugin.h"

#include <algorithm>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Calls visit with each plug-in. Any may leave the list meanwhile and end, and others may come.
template <class Visit>
void ForEachPlugin(const KIntrusiveList<KNyxPlugin>& plugins, Visit visit)
{
    std::vector<const KNyxPlugin*> visited;
    for (KNyxPlugin* next = plugins.GetFirst(); next;) {
        visited.push_back(next);
        visit(*next);
        next = nullptr;
        for (KNyxPlugin& plugin : plugins) {
            if (!next && std::ranges::find(visited, &plugin) == visited.end())
                next = &plugin;
        }
    }
}

} // namespace nyxsdk_cm_infra
