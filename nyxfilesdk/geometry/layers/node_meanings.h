#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// What indices mean at the nodes of geometries that are bound to each other. Where two mean the same, they
/// are one.
template <class T>
class KMeanings
{
public:
    using KMeaning = std::vector<std::pair<size_t, T>>; // by node, in order: those that have the geometry

    explicit KMeanings(size_t nodeCount) : mFirst(nodeCount) {}

    /// Returns its place.
    size_t Add(const KMeaning& meaning)
    {
        const auto [known, isNew] = mKnown.insert({meaning, mAll.size()});
        if (!isNew)
            return known->second;
        // Those of two geometries may only differ by nodes that have just one of these.
        size_t tried = SIZE_MAX;
        for (const auto& [node, value] : meaning) {
            const size_t first = FindFirst(node, value);
            if (first != std::exchange(tried, first) && first < mAll.size() && Merge(mAll[first], meaning)) {
                known->second = first;
                break;
            }
        }
        if (known->second == mAll.size())
            mAll.push_back(meaning);
        for (const auto& [node, value] : meaning)
            mFirst[node].insert({value, known->second});
        return known->second;
    }

    /// The first one with the value at the node.
    size_t FindFirst(size_t node, T value) const
    {
        const auto found = mFirst[node].find(value);
        return found != mFirst[node].end() ? found->second : SIZE_MAX;
    }

    const std::vector<KMeaning>& GetAll() const { return mAll; }

private:
    static bool Merge(KMeaning& into, const KMeaning& more)
    {
        KMeaning both;
        std::ranges::set_union(into, more, std::back_inserter(both));
        const auto isSameNode = [](const auto& a, const auto& b) { return a.first == b.first; };
        if (std::ranges::adjacent_find(both, isSameNode) != both.end())
            return false;
        into = std::move(both);
        return true;
    }

    std::vector<KMeaning> mAll;
    std::map<KMeaning, size_t> mKnown;
    std::vector<std::unordered_map<T, size_t>> mFirst; // by node
};

} // namespace nyxsdk_cm_infra
