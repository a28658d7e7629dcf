/*
 * Measures a set keyed by C strings with 100,000 names, in two patterns of use: all additions
 * before the lookups, and a lookup before each addition. Both are set beside sorting a vector of
 * strings and searching it by halves.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/base/containers/sorted_pairs.h"

#include <algorithm>
#include <random>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

std::vector<std::string> MakeNames()
{
    // A fixed seed gives the same names in each run. The generator repeats no number within its
    // period of 2^31 - 2, so the names are distinct.
    std::minstd_rand random(1);
    std::vector<std::string> names(100'000);
    for (std::string& name : names)
        name = "node_" + std::to_string(random());
    return names;
}

// Outlives the sets, so the pointers from c_str() stay valid while they are in use.
const std::vector<std::string> kNames = MakeNames();

void AddThenFindNames(benchmark::State& state)
{
    for (auto _ : state) {
        KCharPtrSet set;
        for (const std::string& name : kNames)
            set.Add(name.c_str(), 1);
        for (const std::string& name : kNames)
            benchmark::DoNotOptimize(set.Get(name.c_str()));
    }
}

void FindAndAddNames(benchmark::State& state)
{
    for (auto _ : state) {
        KCharPtrSet set;
        for (const std::string& name : kNames) {
            if (!set.Get(name.c_str()))
                set.Add(name.c_str(), 1);
        }
    }
}

void SortAndSearchNames(benchmark::State& state)
{
    for (auto _ : state) {
        // Sorting needs a copy, as kNames keeps the order in which the names are looked up.
        std::vector<std::string> names = kNames;
        std::sort(names.begin(), names.end());
        for (const std::string& name : kNames)
            benchmark::DoNotOptimize(std::lower_bound(names.begin(), names.end(), name));
    }
}

} // namespace

NYX_BENCHMARK(NamesAddedThenFound, AddThenFindNames, SortAndSearchNames);
NYX_BENCHMARK(NamesFoundThenAdded, FindAndAddNames, SortAndSearchNames);
