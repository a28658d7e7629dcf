/*
 * Times growing a KArrayTemplate by single additions and copying it whole, against std::vector and
 * memcpy with the same 10,000,000 ints. DoNotOptimize keeps the compiler from dropping results
 * that nothing reads.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/base/containers/array.h"

#include <cstring>
#include <memory>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 10'000'000;

void AddToArray(benchmark::State& state)
{
    for (auto _ : state) {
        KArrayTemplate<int> array;
        for (int i = 0; i < kCount; ++i)
            array.Add(i);
        benchmark::DoNotOptimize(array.GetArray());
    }
}

void AddToVector(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<int> vector;
        for (int i = 0; i < kCount; ++i)
            vector.push_back(i);
        benchmark::DoNotOptimize(vector.data());
    }
}

void CopyArray(benchmark::State& state)
{
    KArrayTemplate<int> array;
    array.SetCount(kCount);
    // The copy is a temporary, so freeing it counts, as it does for the yardstick.
    for (auto _ : state)
        benchmark::DoNotOptimize(KArrayTemplate<int>(array).GetArray());
}

void CopyBytes(benchmark::State& state)
{
    std::vector<int> source(kCount);
    for (auto _ : state) {
        // new char[] leaves the bytes unset, so the yardstick writes its 40,000,000 bytes once.
        std::unique_ptr<char[]> copy(new char[kCount * sizeof(int)]);
        std::memcpy(copy.get(), source.data(), kCount * sizeof(int));
        benchmark::DoNotOptimize(copy.get());
    }
}

} // namespace

NYX_BENCHMARK(ArrayAdd, AddToArray, AddToVector);
NYX_BENCHMARK(ArrayCopy, CopyArray, CopyBytes);
