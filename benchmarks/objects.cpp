/*
 * Measures what SDK objects cost in making, ending and looking up. Making and ending 100,000
 * objects is set beside bare calls of malloc and free, and fetching sources by class and index
 * beside a walk over an array of pointers. The managers are made before the timed loops and
 * destroyed after them.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"

#include <cstdlib>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100'000;

void MakeObjects(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxObject::Create(manager, "keeps the defaults of the class");
    std::vector<KNyxObject*> objects(kCount);
    for (auto _ : state) {
        for (KNyxObject*& object : objects)
            object = KNyxObjectMetaData::Create(manager, "object");
        // All the objects exist at once before the first one ends, as the blocks do in
        // AllocateBlocks.
        for (KNyxObject* object : objects)
            object->Destroy();
    }
    manager->Destroy();
}

/// Five blocks for each object.
void AllocateBlocks(benchmark::State& state)
{
    std::vector<void*> blocks(5 * kCount);
    for (auto _ : state) {
        for (void*& block : blocks)
            block = std::malloc(64);
        // Lets the blocks be seen from outside, so that the compiler can't drop the malloc and
        // free pairs.
        benchmark::DoNotOptimize(blocks.data());
        for (void* block : blocks)
            std::free(block);
    }
}

void ReadSources(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxObject* container = KNyxObjectMetaData::Create(manager, "container");
    // Made in the container instead of the manager, which makes them the sources that the loop
    // asks for.
    for (int i = 0; i < kCount; ++i)
        KNyxObjectMetaData::Create(container, "source");
    for (auto _ : state) {
        for (int i = 0; i < kCount; ++i)
            benchmark::DoNotOptimize(container->GetSrcObject(KNyxObjectMetaData::ClassId, i));
    }
    manager->Destroy();
}

void ReadPointers(benchmark::State& state)
{
    // The pointers stay null; they are loaded but not followed.
    std::vector<KNyxObject*> objects(kCount);
    for (auto _ : state) {
        for (KNyxObject* object : objects)
            benchmark::DoNotOptimize(object);
    }
}

} // namespace

NYX_BENCHMARK(ObjectsMadeAndEnded, MakeObjects, AllocateBlocks);
NYX_BENCHMARK(SourcesByClass, ReadSources, ReadPointers);
