// Bakes the motion of a file, as an importer for a game engine does: motion FILE. Prints where each node
// stands in the world, four times a second, in each animation.

#include <nyxsdk.h>

#include <cstdio>

using namespace nyxsdk_cm_infra;

namespace
{

/// Gives the keys of a channel to the take: those of the X of a translation, or without a name those of a
/// property that is one number.
void CopyKeys(KNyxProperty property, KNyxAnimCurveNode* channel, const char* name, const char* takeName)
{
    auto* curve = channel->GetSrcObject<KNyxAnimCurveKFCurve>(0);
    if (!curve || curve->KeyGetCount() == 0)
        return;
    property.GetKFCurveNode(true, takeName);
    if (KFCurve* target = property.GetKFCurve(name, takeName))
        target->CopyFrom(curve->GetKFCurve());
}

/// Nodes are evaluated from takes. A file of version 7 has stacks in their place, so each gets a take of its
/// name, with the keys of its first layer. The stacks of older files have none, and their takes stay. From
/// then on keys are edited in the takes: what changes in the stacks alone is in no file.
void MakeTakes(KNyxScene* scene)
{
    for (int i = 0; auto* stack = scene->GetSrcObject<KNyxAnimStack>(i); ++i) {
        scene->CreateTake(stack->GetName());
        const auto* layer = stack->GetSrcObject<KNyxAnimLayer>(0);
        for (int j = 0; auto* curveNode = layer ? layer->GetSrcObject<KNyxAnimCurveNode>(j) : nullptr; ++j) {
            for (int k = 0; k < curveNode->GetDstPropertyCount(); ++k) {
                const KNyxProperty property = curveNode->GetDstProperty(k);
                CopyKeys(property, curveNode, nullptr, stack->GetName());
                for (int l = 0; auto* channel = curveNode->GetSrcObject<KNyxAnimCurveNode>(l); ++l)
                    CopyKeys(property, channel, channel->GetName(), stack->GetName());
            }
        }
    }
}

void PrintMotion(KNyxScene* scene)
{
    KTime start(KTIME_PLUS_INFINITY), stop(KTIME_MINUS_INFINITY); // widened to what has keys
    if (!scene->GetRootNode()->GetAnimationInterval(start, stop))
        return;
    std::printf("%s\n", scene->GetCurrentTakeName());
    const KTime step(KTime::kTicksPerSecond / 4);
    for (int i = 0; i < scene->GetNodeCount(); ++i) {
        std::printf("  %s:", scene->GetNode(i)->GetName());
        for (KTime time = start; time <= stop; time += step) {
            // The whole matrix is there; an engine would also ask for GetQ and GetS.
            const KNyxVector4 place = scene->GetNode(i)->GetGlobalFromCurrentTake(time).GetT();
            std::printf(" (%.3g, %.3g, %.3g)", place[0], place[1], place[2]);
        }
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
        MakeTakes(scene);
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
