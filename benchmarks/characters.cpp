/*
 * Times cloning characters and whole character poses. Each yardstick builds comparable objects
 * from scratch: plain objects with as many properties as a character has, or a scene with as many
 * nodes as the pose. What a run makes it also destroys, inside the timing, so that objects do not
 * pile up from run to run and the teardown counts on both sides.
 */
#include "benchmarks/bench.h"

#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_meta_data.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/poses/character_pose.h"
#include "nyxfilesdk/scene/scene.h"

#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

constexpr size_t kCharacterCount = 1'000;
constexpr size_t kPropertyCount = 390; // of a character
constexpr size_t kNodeCount = 100'000;

void DestroyAll(const std::vector<KNyxObject*>& objects)
{
    for (KNyxObject* object : objects)
        object->Destroy();
}

void CloneCharacters(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    // One link for each id from 0 to 59; they are made before the timing, and the characters share
    // their nodes.
    std::vector<KNyxCharacterLink> links(60);
    for (KNyxCharacterLink& link : links)
        link.mNode = KNyxNode::Create(manager, "node");
    Measure(state, [&] {
        std::vector<KNyxObject*> characters;
        for (size_t i = 0; i < kCharacterCount; ++i) {
            KNyxCharacter* character = KNyxCharacter::Create(manager, "character");
            for (size_t id = 0; id < links.size(); ++id)
                character->SetCharacterLink(ECharacterNodeId(id), links[id]);
            characters.push_back(character);
            characters.push_back(character->Clone(nullptr, KNyxObject::eCloneCopy));
        }
        DestroyAll(characters);
    });
    manager->Destroy();
}

void MakeProperties(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    // The names are put together beforehand, so that building the strings is not timed.
    std::vector<std::string> names(kPropertyCount);
    for (size_t i = 0; i < names.size(); ++i)
        names[i] = "property" + std::to_string(i);
    Measure(state, [&] {
        std::vector<KNyxObject*> objects;
        // Twice the count, because the subject makes each character and its clone: 2,000 objects
        // with 390 properties are 780,000 properties a run.
        for (size_t i = 0; i < 2 * kCharacterCount; ++i) {
            objects.push_back(KNyxObjectMetaData::Create(manager, "object"));
            for (const std::string& name : names)
                KNyxProperty::Create(objects.back(), name.c_str(), DTDouble);
        }
        DestroyAll(objects);
    });
    manager->Destroy();
}

/// Nodes with ten children each.
std::vector<KNyxNode*> MakeNodes(KNyxNode* root)
{
    std::vector<KNyxNode*> nodes{root};
    while (nodes.size() <= kNodeCount) {
        // The next node's index is nodes.size(), and its parent's is (size - 1) / 10: indices 1 to
        // 10 go below the root, 11 to 20 below index 1. The loop ends with 100,001 entries, the
        // root included.
        KNyxNode* parent = nodes[(nodes.size() - 1) / 10];
        nodes.push_back(KNyxNode::Create(parent->GetNyxSdkManager(), "node"));
        parent->AddChild(nodes.back());
    }
    return nodes;
}

void ClonePose(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    auto* pose = KNyxCharacterPose::Create(manager, "pose");
    std::vector<KNyxNode*> nodes = MakeNodes(pose->GetRootNode());
    for (size_t id = 0; id < eCharacterNodeCount; ++id) {
        KNyxCharacterLink link;
        // Steps of 500 spread the links over the tree. The list has 100,001 entries, so ids up to
        // 199 stay within it.
        link.mNode = nodes[id * 500 + 1];
        pose->GetCharacter()->SetCharacterLink(ECharacterNodeId(id), link);
        pose->GetCharacter()->GetControlSet().SetControlSetLink(ECharacterNodeId(id), {link.mNode, ""});
    }
    for (size_t id = 0; id < eEffectorCount; ++id) {
        // Steps of 2,000 allow ids up to 49, which gives index 98,001.
        for (int set = eFirstEffectorSet; set <= eLastEffectorSet; ++set)
            pose->GetCharacter()->GetControlSet().SetEffectorAux(EEffectorNodeId(id), nodes[id * 2000 + 1],
                                                                 EEffectorSetId(set));
    }
    Measure(state, [&] { pose->Clone(nullptr, KNyxObject::eCloneCopy)->Destroy(); });
    manager->Destroy();
}

void MakeScene(benchmark::State& state)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    Measure(state, [&] {
        KNyxScene* scene = KNyxScene::Create(manager, "scene");
        MakeNodes(scene->GetRootNode());
        scene->Destroy();
    });
    manager->Destroy();
}

} // namespace

NYX_BENCHMARK(CloneCharacters, CloneCharacters, MakeProperties);
NYX_BENCHMARK(ClonePose, ClonePose, MakeScene);
