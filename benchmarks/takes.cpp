#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"

#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

template <class T>
void MakeObjects(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    T::Create(manager, "keeps the defaults of the class");
    std::vector<KNyxObject*> objects(100'000);
    Measure(state, [&] {
        for (KNyxObject*& object : objects)
            object = T::Create(manager, "object");
        for (KNyxObject* object : objects)
            object->Destroy();
    });
    manager->Destroy();
}

template <class T>
void SetProperty(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxProperty property = KNyxProperty::Create(T::Create(manager, "object"), "Size", DTDouble);
    property.ModifyFlag(eFlagAnimatable, true);
    double value = 0;
    Measure(state, [&] { property.Set(++value); });
    manager->Destroy();
}

} // namespace

// Objects that takes can animate, beside plain ones
NYX_BENCHMARK(TakesOfNewObjects, MakeObjects<KNyxTakeNodeContainer>, MakeObjects<KNyxObjectMetaData>);
NYX_BENCHMARK(PropertySetWithTakes, SetProperty<KNyxTakeNodeContainer>, SetProperty<KNyxObjectMetaData>);
