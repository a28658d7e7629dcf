/*
 * Shows whether the cost of a node grows with the size of its scene. The same number of nodes is
 * made and ended in one large scene or in ten smaller ones, so work that depends on scene size
 * tells the two apart.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/pose.h"
#include "nyxfilesdk/scene/scene.h"

#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100'000;

/// Makes and ends 100,000 nodes, in scenes of so many nodes, each with a pose that holds them all.
template <int countInScene>
void FillScenes(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    std::vector<KNyxNode*> nodes(countInScene);
    Measure(state, [&] {
        // countInScene has to divide kCount, or the last scene would go beyond it.
        for (int done = 0; done < kCount; done += countInScene) {
            KNyxScene* scene = KNyxScene::Create(manager, "scene");
            KNyxPose* pose = KNyxPose::Create(scene, "pose");
            for (size_t i = 0; i < countInScene; ++i) {
                nodes[i] = KNyxNode::Create(manager, "");
                nodes[i]->SetName("node");
                (i ? nodes[(i - 1) / 10] : scene->GetRootNode())->AddChild(nodes[i]);
                pose->Add(nodes[i], KNyxMatrix());
            }
            // Nodes end one by one, parents first, while the scene and the pose that was given
            // them still stand.
            for (KNyxNode* node : nodes)
                node->Destroy();
            scene->Destroy();
        }
    });
    manager->Destroy();
}

} // namespace

NYX_BENCHMARK(OneSceneForTen, FillScenes<kCount>, FillScenes<kCount / 10>);
