/*
 * Measures what takes add to objects, properties and whole animation stacks. Objects of a class
 * that takes can animate are made, ended and set beside plain ones. For stacks, a scene full of
 * curves is held by a KStackTakes, which is set beside copying each curve by hand. The same code
 * reports either the time or the heap memory of these copies, depending on showsMemory.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/animation/stacks/anim_curve.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/anim_stack.h"
#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <vector>

#include <malloc.h>

using namespace nyxsdk_cm_infra;

namespace
{

template <class T>
void MakeObjects(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    // Made before the measuring and kept until the manager ends, so the measured objects are not
    // the first of their class.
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
    // The value grows with each call, so no Set repeats the number already there.
    Measure(state, [&] { property.Set(++value); });
    manager->Destroy();
}

/// 10,000 nodes with nine curves of 100 keys in a stack, as takes or as bare copies of the curves.
template <bool isGuard, bool showsMemory>
void CopyStack(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "scene");
    KNyxAnimLayer* layer = KNyxAnimLayer::Create(KNyxAnimStack::Create(scene, "stack"), "layer");
    std::vector<KFCurve*> curves;
    for (int i = 0; i < 10'000; ++i) {
        KNyxNode* node = KNyxNode::Create(scene, "node");
        // Three properties with three axes on 10,000 nodes make 90,000 curves, and 100 keys in
        // each make nine million.
        for (KNyxProperty property : {node->LclTranslation, node->LclRotation, node->LclScaling}) {
            for (const char* axis : {"X", "Y", "Z"})
                curves.push_back(&property.GetCurve<KNyxAnimCurveKFCurve>(layer, axis, true)->GetKFCurve());
        }
    }
    for (KFCurve* curve : curves) {
        // Keys stand one second apart and are appended in rising order of time.
        for (int key = 0; key < 100; ++key)
            curve->KeyAppendFast(key * KTime::kTicksPerSecond, float(key));
    }

    // The starting size is captured here, once the scene and its curves stand, so the figure holds
    // only what the copies add, in millions of bytes.
    auto noteMemory = [&, before = mallinfo2().uordblks] {
        if (showsMemory)
            state.counters["figure"] = double(mallinfo2().uordblks - before) / 1e6;
    };
    Measure(state, [&] {
        if (isGuard) {
            const KStackTakes takes(*scene);
            // The memory is noted before takes goes out of scope, while its blocks are still in
            // use.
            return noteMemory();
        }
        std::vector<std::unique_ptr<KFCurve>> copies;
        for (const KFCurve* curve : curves)
            copies.emplace_back(curve->Copy());
        // Noted while the copies are still alive. The vector's own storage is part of the figure.
        noteMemory();
    });
    manager->Destroy();
}

} // namespace

// The parentheses keep the commas between template arguments from splitting the macro's arguments.
NYX_BENCHMARK(StackTakes_Copy, (CopyStack<true, false>), (CopyStack<false, false>));
NYX_BENCHMARK(StackTakesMB_Copy, (CopyStack<true, true>), (CopyStack<false, true>));

// Objects that takes can animate, beside plain ones
NYX_BENCHMARK(TakesOfNewObjects, MakeObjects<KNyxTakeNodeContainer>, MakeObjects<KNyxObjectMetaData>);
// Both properties are flagged as animatable, so the pair differs only in the class of the object
// that holds them.
NYX_BENCHMARK(PropertySetWithTakes, SetProperty<KNyxTakeNodeContainer>, SetProperty<KNyxObjectMetaData>);
