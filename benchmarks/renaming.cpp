/*
 * Times three jobs that go through the names of a scene: encoding, renaming and keeping them.
 * OnNodes builds a flat scene of 100,000 nodes in which names come in pairs, and runs the job
 * given as its template argument. All three are set beside filling a hash set with the same names.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/utilities/renaming/format_renaming.h"
#include "nyxfilesdk/utilities/renaming/kept_names.h"
#include "nyxfilesdk/utilities/renaming/scene_renamer.h"

#include <string>
#include <unordered_set>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr int kCount = 100'000;

/// Each name stands twice.
std::string NameOf(int index) { return "node" + std::to_string(index / 2); }

template <void (*work)(KNyxScene&)>
void OnNodes(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    std::vector<KNyxNode*> nodes;
    for (int i = 0; i < kCount; ++i)
        scene->GetRootNode()->AddChild(nodes.emplace_back(KNyxNode::Create(manager, "")));
    // Names are given afresh in a function of their own, since a job may have changed them and the
    // next run needs the same duplicates.
    auto giveNames = [&] {
        for (int i = 0; i < kCount; ++i)
            nodes[size_t(i)]->SetName(NameOf(i).c_str());
    };
    Measure(state, giveNames, [&] { work(*scene); });
    manager->Destroy();
}

void Encode(KNyxScene& scene) { KNyxRenamingStrategyNyx6().EncodeScene(&scene); }
void Rename(KNyxScene& scene) { KNyxSceneRenamer(&scene).RenameFor(KNyxSceneRenamer::ERenamingMode(1)); }
// The named variable lives to the end of the function, so both the making and the ending of
// KKeptNames are counted.
void Keep(KNyxScene& scene) { const KKeptNames kept(scene); }

void FillSet(benchmark::State& state)
{
    std::vector<std::string> names;
    for (int i = 0; i < kCount; ++i)
        names.push_back(NameOf(i));
    Measure(state, [&] {
        // Nodes 0 and 1 are both "node0", so 100,000 names leave 50,000 in the set.
        Require(std::unordered_set<std::string>(names.begin(), names.end()).size() == kCount / 2);
    });
}

} // namespace

NYX_BENCHMARK(EncodeSceneNames, OnNodes<Encode>, FillSet);
NYX_BENCHMARK(RenameScene, OnNodes<Rename>, FillSet);
NYX_BENCHMARK(KeepNames, OnNodes<Keep>, FillSet);
