#pragma once

#include "nyxfilesdk/geometry/layers/material_places.h"

#include <map>

namespace nyxsdk_cm_infra
{

/// Places that polygons have, and what they mean at each of the nodes that share the geometry. They get one
/// index among the materials of all these nodes.
struct KColumn
{
    KIds ids; // at each node
    std::vector<size_t> places;
    // Where the index may lie: among the materials of nodes that have this one, behind those of the others
    size_t begin = 0, end = SIZE_MAX;
    size_t present = SIZE_MAX; // where it is now at the first node that has it
    size_t index = SIZE_MAX;
};

/// Gives each column an index. Those that fit nowhere come behind all materials. Returns their count.
inline size_t AssignIndices(std::vector<KColumn>& columns, size_t materialCount, bool keepsPresent)
{
    std::vector<bool> taken(materialCount + 2 * columns.size() + 1);
    std::vector<KColumn*> open;
    for (KColumn& column : columns) {
        const bool isKept = keepsPresent && column.begin <= column.present && column.present < column.end &&
                            !taken[column.present];
        column.index = isKept ? column.present : SIZE_MAX;
        if (isKept)
            taken[column.index] = true;
        else
            open.push_back(&column);
    }
    std::ranges::stable_sort(open, {}, &KColumn::begin);
    std::multimap<size_t, KColumn*> waiting; // by their ends: the next one comes first
    size_t missing = 0;
    auto next = open.begin();
    for (size_t index = 0; next != open.end() || !waiting.empty(); ++index) {
        for (; next != open.end() && (*next)->begin <= index; ++next)
            waiting.insert({(*next)->end, *next});
        for (; !waiting.empty() && waiting.begin()->first <= index; ++missing) {
            waiting.insert({SIZE_MAX, waiting.begin()->second});
            waiting.erase(waiting.begin());
        }
        const auto first = waiting.begin();
        if (first == waiting.end() || taken[index] || (first->first == SIZE_MAX && index < materialCount))
            continue;
        first->second->index = index;
        waiting.erase(first);
    }
    return missing;
}

/// The same, with as many as possible where they are.
inline size_t AssignIndices(std::vector<KColumn>& columns, size_t materialCount)
{
    const size_t missing = AssignIndices(columns, materialCount, true);
    if (missing == 0)
        return 0;
    std::vector<KColumn> others = columns;
    const size_t otherMissing = AssignIndices(others, materialCount, false);
    if (otherMissing < missing)
        columns = std::move(others);
    return std::min(missing, otherMissing);
}

} // namespace nyxsdk_cm_infra
