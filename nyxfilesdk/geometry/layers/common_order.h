#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <tuple>

#include <unordered_set>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Where the index of a meaning may lie: among the materials of nodes that have this one, behind those of the
/// others.
struct KColumn
{
    size_t begin = 0, end = SIZE_MAX;
    size_t least = 0, most = 0; // where the others may show something else, and some of these none
    size_t present = SIZE_MAX;  // where it is now at the first node that has it
    size_t index = SIZE_MAX;
    // The nodes that have it, and the elements, which have no other meaning at the same index. Null if there
    // is one element.
    const std::vector<size_t>* users = nullptr;
};

/// Which indices have a meaning already, for which users.
class KTakenIndices
{
public:
    explicit KTakenIndices(size_t count) : mUsers(count), mIsTaken(count) {}

    /// Returns whether the index was free for all users of the column.
    bool Take(size_t index, const KColumn& column)
    {
        if (!column.users)
            return !std::exchange(mIsTaken[index], 1);
        std::unordered_set<size_t>& taken = mUsers[index];
        if (std::ranges::any_of(*column.users, [&](size_t user) { return taken.contains(user); }))
            return false;
        taken.insert(column.users->begin(), column.users->end());
        return true;
    }

private:
    std::vector<std::unordered_set<size_t>> mUsers;
    std::vector<char> mIsTaken;
};

/// Gives each column an index. Those that fit nowhere come behind all materials. Returns their count.
inline size_t AssignIndices(std::vector<KColumn>& columns, size_t materialCount, bool keepsPresent)
{
    KTakenIndices taken(materialCount + 2 * columns.size() + 1);
    std::vector<KColumn*> open;
    for (KColumn& column : columns) {
        const bool isKept = keepsPresent && column.begin <= column.present && column.present < column.end &&
                            taken.Take(column.present, column);
        column.index = isKept ? column.present : SIZE_MAX;
        if (!isKept)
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
        for (auto one = waiting.begin(); one != waiting.end();) {
            KColumn& column = *one->second;
            if (one->first == SIZE_MAX && index < materialCount)
                break;
            if (taken.Take(index, column)) {
                column.index = index;
                one = waiting.erase(one);
            } else if (column.users) {
                ++one; // others may have no user in common with those that are there
            } else {
                break;
            }
        }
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

/// Those that fit nowhere get an index that fits the nodes that have the material, as far as there is any.
inline void AssignToThoseWhoHave(std::vector<KColumn>& columns, size_t materialCount, size_t missing)
{
    for (size_t before = SIZE_MAX; missing > 0 && missing < before;) {
        before = missing;
        std::vector<KColumn> others = columns;
        for (KColumn& column : others)
            column.begin = column.index < column.end ? column.begin : column.least;
        missing = AssignIndices(others, materialCount);
        if (missing < before)
            columns = std::move(others);
    }
    if (missing == 0)
        return;
    std::vector<KColumn> others = columns;
    for (KColumn& column : others) {
        if (column.index >= column.end && column.end > 0)
            std::tie(column.begin, column.end) = std::pair(column.least, column.most);
    }
    if (AssignIndices(others, materialCount) < missing)
        columns = std::move(others);
}

} // namespace nyxsdk_cm_infra
