// Bakes the motion of a file, as an importer for a game engine does: motion FILE. Prints where each node
// stands in the world, four times a second, in each animation.

#include <nyxsdk.h>

#include <cstdio>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

void PrintMotion(KNyxScene* scene)
{
    KTime start(KTIME_PLUS_INFINITY), stop(KTIME_MINUS_INFINITY); // widened to what has keys
    if (!scene->GetRootNode()->GetAnimationInterval(start, stop))
        return;
    std::printf("%s\n", scene->GetCurrentTakeName());
    // All nodes for one time, then the next time: what a node inherits is kept until the time changes.
    std::vector<std::vector<KNyxVector4>> places(size_t(scene->GetNodeCount()));
    const KTime step(KTime::kTicksPerSecond / 4);
    for (KTime time = start; time <= stop; time += step) {
        for (int i = 0; KNyxNode* node = scene->GetNode(i); ++i) {
            // The whole matrix is there; an engine would also ask for GetQ and GetS.
            places[size_t(i)].push_back(node->GetGlobalFromCurrentTake(time).GetT());
        }
    }
    for (int i = 0; const KNyxNode* node = scene->GetNode(i); ++i) {
        std::printf("  %s:", node->GetName());
        for (const KNyxVector4& place : places[size_t(i)])
            std::printf(" (%.3g, %.3g, %.3g)", place[0], place[1], place[2]);
        std::printf("\n");
    }
}

} // namespace

int main(int argc, char** argv)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    KNyxImporter* importer = KNyxImporter::Create(manager, "");
    const char* file = argc > 1 ? argv[1] : "sample.nyx";
    if (int format = 0; manager->GetIOPluginRegistry()->DetectFileFormat(file, format))
        importer->SetFileFormat(format);
    const bool isRead = importer->Initialize(file) && importer->Import(scene);
    if (isRead) {
        // Nodes are evaluated from takes. A file of version 7 has stacks in their place.
        for (int i = 0; const auto* stack = scene->GetSrcObject<KNyxAnimStack>(i); ++i)
            scene->CreateTake(stack->GetName());
        KArrayTemplate<KString*> takes;
        scene->FillTakeNameArray(takes);
        for (int i = 0; i < takes.GetCount(); ++i) {
            scene->SetCurrentTake(takes[i]->Buffer()); // false when some objects have no such take
            PrintMotion(scene);
        }
        for (int i = 0; i < takes.GetCount(); ++i)
            delete takes[i];
    } else {
        std::fprintf(stderr, "%s can't be read: %s\n", file, importer->GetLastErrorString());
    }
    manager->Destroy();
    return isRead ? 0 : 1;
}
