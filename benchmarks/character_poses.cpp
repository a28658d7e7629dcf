/*
 * Times writing a scene with 10,000 joints to a file and reading it back, with the joints below
 * the root of a character pose and, as the yardstick, below the root of the scene. The template
 * parameter picks the root; the rest of the work is the same for both.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/io/exporter.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/scene.h"
#include "tests/temporary_folder.h"

// 10,000 joints in a file of version 7: in a character pose, which holds them in the records of version 5,
// and in the scene itself.

using namespace nyxsdk_cm_infra;

namespace
{

template <bool isInPose>
void WriteAndRead(benchmark::State& state)
{
    const KTemporaryFolder folder;
    const std::string path = folder / "scene.nyx";
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    std::vector<KNyxNode*> nodes = {
        isInPose ? scene->GetCharacterPose(scene->CreateCharacterPose("pose"))->GetRootNode()
                 : scene->GetRootNode()};
    for (int i = 0; i < 10'000; ++i) {
        KNyxNode* node = KNyxNode::Create(manager, KString("joint") + i);
        node->SetNodeAttribute(KNyxSkeleton::Create(manager, ""));
        node->LclTranslation.Set({double(i), 1, 0});
        node->LclRotation.Set({0, 0, double(i)});
        // nodes[0] is the root and joint i is nodes[i + 1], so parents are filled in turn with up
        // to four children: joints 0 to 3 go below the root, joints 4 to 7 below joint 0.
        nodes[size_t(i / 4)]->AddChild(node);
        nodes.push_back(node);
    }
    KNyxObjectPtr<KNyxScene> read;
    // The scene of the run before is dropped outside the timing.
    Measure(
        state, [&] { read.reset(); },
        [&] {
            const KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(manager, ""));
            exporter->SetFileFormat(3); // version 7, binary
            Require(exporter->Initialize(path.c_str()) && exporter->Export(scene));
            read.reset(KNyxScene::Create(manager, ""));
            const KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(manager, ""));
            Require(importer->Initialize(path.c_str()) && importer->Import(read.get()));
        });
    // Must come before the manager goes, as the scene was made by it.
    read.reset();
    manager->Destroy();
}

} // namespace

NYX_BENCHMARK(CharacterPose_scene, WriteAndRead<true>, WriteAndRead<false>);
