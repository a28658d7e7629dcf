/*
 * Measures two basic parts of the object model on their own, without a manager: reading a property
 * through its class, and linking and unlinking connection points. Inherited reads are set beside a
 * sum over an array, and links beside a deque of pointers. Unlinking in shuffled order is set
 * beside unlinking in order, to show whether the place of a link matters.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/objects/properties/property_handle.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kReadCount = 10'000'000;
constexpr int kPointCount = 100'000;

/// Reads a number that an object inherits from its class, which has as many properties as a node's.
void ReadInheritedNumber(benchmark::State& state)
{
    // No manager is made here, so the symbol map is allocated directly, before the first property
    // gets its name.
    KNyxStringSymbol::AllocateGlobalStringSymbolMap();
    KNyxPropertyHandle classRoot = KNyxPropertyHandle::Create("Node", eUndefined);
    for (int i = 0; i < 80; ++i)
        classRoot.GetPage()->Add(0, ("Property " + std::to_string(i)).c_str(), eNumber);
    KNyxPropertyHandle object = KNyxPropertyHandle::Create(classRoot);
    // The object gets ten values of its own, so its page isn't empty when a read has to pass
    // through it.
    double value = 1;
    for (int id = 1; id <= 10; ++id)
        object.GetPage()->Set(id, &value, eNumber, false);

    // Id 40 is not among the ids 1 to 10 set on the object, so its value has to come from the
    // class.
    KNyxPropertyHandle property(object.GetPage(), 40);
    for (auto _ : state) {
        double sum = 0;
        for (int i = 0; i < kReadCount; ++i) {
            property.Get(&value, eNumber);
            sum += value;
        }
        benchmark::DoNotOptimize(sum);
    }
    // The object goes before the class it was created from.
    object.Destroy();
    classRoot.Destroy();
}

void ReadNumbers(benchmark::State& state)
{
    std::vector<double> values(kReadCount, 1.0);
    for (auto _ : state)
        benchmark::DoNotOptimize(std::accumulate(values.begin(), values.end(), 0.0));
}

template <bool isShuffled>
void LinkAndUnlink(benchmark::State& state)
{
    KNyxConnectionPoint scene;
    auto objects = std::make_unique<KNyxConnectionPoint[]>(kPointCount);
    std::vector<int> order(kPointCount);
    std::iota(order.begin(), order.end(), 0);
    // The generator has its default seed, so each run unlinks in the same order.
    if (isShuffled)
        std::ranges::shuffle(order, std::minstd_rand());
    for (auto _ : state) {
        // Linking goes by index in both variants; only the order of unlinking differs. Each round
        // ends with no links left, ready for the next.
        for (int i = 0; i < kPointCount; ++i)
            scene.ConnectSrc(&objects[i], 6);
        for (int i : order)
            scene.DisconnectSrc(&objects[i]);
    }
}

void PushAndPop(benchmark::State& state)
{
    auto objects = std::make_unique<KNyxConnectionPoint[]>(kPointCount);
    for (auto _ : state) {
        std::deque<KNyxConnectionPoint*> links;
        for (int i = 0; i < kPointCount; ++i)
            links.push_back(&objects[i]);
        // Taken from the front, which matches the order of LinkAndUnlink<false>.
        for (int i = 0; i < kPointCount; ++i) {
            benchmark::DoNotOptimize(links.front());
            links.pop_front();
        }
    }
}

} // namespace

NYX_BENCHMARK(PropertyReadInherited, ReadInheritedNumber, ReadNumbers);
NYX_BENCHMARK(ConnectionPointsLinkAndUnlink, LinkAndUnlink<false>, PushAndPop);
NYX_BENCHMARK(ConnectionPointsShuffled_inOrder, LinkAndUnlink<true>, LinkAndUnlink<false>);
