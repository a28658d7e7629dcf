/*
 * Times moving 100,000 objects from one document to another and, as a yardstick, moving as many
 * heap blocks between two vectors. Both functions make their objects while the clock is paused, so
 * that only filling the first container, the move and the release count. The macro at the end
 * pairs the two under one name.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"

#include <memory>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100'000;

/// Puts objects into a document, moves them to another one and ends them with it.
void MoveMembers(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<KNyxObject*> objects(kCount);
        for (KNyxObject*& object : objects)
            object = KNyxObjectMetaData::Create(manager, "object");
        state.ResumeTiming();

        KNyxDocument* first = KNyxDocument::Create(manager, "first");
        KNyxDocument* second = KNyxDocument::Create(manager, "second");
        for (KNyxObject* object : objects)
            first->AddMember(object);
        for (KNyxObject* object : objects)
            second->AddMember(object);
        // The objects belong to the second document by now and end with it, so the pointers in the
        // vector must not be used after this.
        second->Destroy();
        first->Destroy();
    }
    manager->Destroy();
}

void MovePointers(benchmark::State& state)
{
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<std::unique_ptr<char[]>> objects(kCount);
        for (auto& object : objects)
            object = std::make_unique<char[]>(256);
        state.ResumeTiming();

        // Neither vector reserves room, so their growth is timed, as is freeing the blocks when
        // the vectors go out of scope at the end of the pass.
        std::vector<std::unique_ptr<char[]>> first;
        std::vector<std::unique_ptr<char[]>> second;
        for (auto& object : objects)
            first.push_back(std::move(object));
        for (auto& object : first)
            second.push_back(std::move(object));
        benchmark::DoNotOptimize(second.data());
    }
}

} // namespace

NYX_BENCHMARK(DocumentMembers, MoveMembers, MovePointers);
