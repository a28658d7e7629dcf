/*
 * Sets work on layer elements and their arrays against the same amount of plain work with memcpy
 * or std::vector. Two of the pairs, editing and appending, walk the elements one at a time; the
 * third assigns a whole element against one block copy. Data that is only input is prepared before
 * Measure is called, so the lambda holds the operation alone, while the append pair builds its
 * array anew inside it.
 */
#include "nyxfilesdk/geometry/geometry_base.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include "bench.h"

using namespace nyxsdk_cm_infra;

namespace
{

const size_t kCornerCount = 4'000'000;

void AssignElement(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxGeometryBase* geometry = KNyxGeometryBase::Create(manager, "");
    KNyxLayerElementUV* source = KNyxLayerElementUV::Create(geometry, "");
    KNyxLayerElementUV* target = KNyxLayerElementUV::Create(geometry, "");
    // Only the source is sized. The first assignment meets an empty target, unlike CopyBytes,
    // whose target has its full size from the start.
    source->GetDirectArray().Resize(kCornerCount);
    Measure(state, [&] { *target = *source; });
    manager->Destroy();
}

void CopyBytes(benchmark::State& state)
{
    std::vector<KNyxVector2> source(kCornerCount), target(kCornerCount);
    Measure(state, [&] {
        // The cast to void* tells the compiler that overwriting objects of a class type as raw
        // bytes is meant.
        std::memcpy(static_cast<void*>(target.data()), source.data(), kCornerCount * sizeof(KNyxVector2));
        benchmark::ClobberMemory();
    });
}

/// Reads and writes element by element.
void EditArray(benchmark::State& state)
{
    KNyxLayerElementArrayTemplate<double> array;
    array.Resize(kCornerCount);
    Measure(state, [&] {
        for (int i = 0; i < int(kCornerCount); ++i)
            array.SetAt(i, array.GetAt(i) + 1);
        benchmark::ClobberMemory();
    });
}

void EditVector(benchmark::State& state)
{
    std::vector<double> values(kCornerCount);
    Measure(state, [&] {
        for (size_t i = 0; i < kCornerCount; ++i) {
            values[i] += 1;
            // The barrier stands inside the loop, so each sum counts as stored before the next is
            // made, which keeps the additions from being merged into vector instructions.
            benchmark::ClobberMemory();
        }
    });
}

/// Appends by setting the count, as meshes do that are built polygon by polygon.
void AppendByCount(benchmark::State& state)
{
    Measure(state, [&] {
        KNyxLayerElementArrayTemplate<int> array;
        for (int i = 0; i < int(kCornerCount); ++i) {
            // The count grows first because SetAt needs the slot to exist: for i = 0 it becomes 1,
            // which makes index 0 valid.
            array.SetCount(i + 1);
            array.SetAt(i, i);
        }
        benchmark::ClobberMemory();
    });
}

void AppendToVector(benchmark::State& state)
{
    Measure(state, [&] {
        std::vector<int> values;
        for (int i = 0; i < int(kCornerCount); ++i)
            values.push_back(i);
        benchmark::DoNotOptimize(values.data());
    });
}

} // namespace

NYX_BENCHMARK(LayerElementAssign, AssignElement, CopyBytes);
NYX_BENCHMARK(LayerArrayEdit, EditArray, EditVector);
NYX_BENCHMARK(LayerArrayAppend, AppendByCount, AppendToVector);
