/*
 * Times how long 100,000 nodes take to give their global transforms, once after the root has moved
 * and once with nothing changed. Hierarchy builds the tree before the measured part and owns the
 * manager that ends it. The moved tree is set beside a flat loop of matrix products with the same
 * parent pattern, and the unchanged tree beside the moved one.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100'000;

/// Nodes with ten children each, as far as they reach.
class Hierarchy
{
public:
    Hierarchy()
    {
        for (int i = 0; i < kCount; ++i) {
            KNyxNode* node = KNyxNode::Create(mManager, "node");
            node->LclTranslation.Set({double(i), 2, 3});
            node->LclRotation.Set({10, 20, double(i)});
            node->LclScaling.Set({1, 1.01, 1.02});
            // Nodes 1 to 10 go under node 0, 11 to 20 under node 1, so a parent stands before its
            // children in mNodes.
            if (i > 0)
                mNodes[size_t(i - 1) / 10]->AddChild(node);
            mNodes.push_back(node);
        }
    }
    ~Hierarchy() { mManager->Destroy(); }

    // mX starts at the root's own 0 and grows with each call, so each evaluation follows a real
    // change.
    void MoveRoot() { mNodes[0]->LclTranslation.Set({mX += 1, 2, 3}); }
    void Evaluate()
    {
        const KNyxXMatrix* global = nullptr;
        for (KNyxNode* node : mNodes)
            global = &node->GetGlobalFromDefaultTake();
        benchmark::DoNotOptimize(global);
    }

private:
    KNyxSdkManager* mManager = KNyxSdkManager::Create();
    std::vector<KNyxNode*> mNodes;
    double mX = 0;
};

void EvaluateMovedNodes(benchmark::State& state)
{
    Hierarchy nodes;
    Measure(state, [&] {
        nodes.MoveRoot();
        nodes.Evaluate();
    });
}

void EvaluateNodesAgain(benchmark::State& state)
{
    Hierarchy nodes;
    Measure(state, [&] { nodes.Evaluate(); });
}

void MultiplyMatrices(benchmark::State& state)
{
    std::vector<KNyxMatrix> local(kCount), global(kCount);
    Measure(state, [&] {
        // Entry 0 is the root and has no parent. Going upwards, a parent's product is done before
        // its children read it.
        for (size_t i = 1; i < kCount; ++i)
            global[i] = global[(i - 1) / 10] * local[i];
        benchmark::ClobberMemory();
    });
}

} // namespace

NYX_BENCHMARK(EvaluateMovedNodes, EvaluateMovedNodes, MultiplyMatrices);
NYX_BENCHMARK(EvaluateNodesAgain, EvaluateNodesAgain, EvaluateMovedNodes);
