// Converts scenes: convert IN OUT [binary|ascii|encrypted]. Without arguments it writes a small animated
// scene, reads it back and prints it.

#include <nyxsdk.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

/// A board on a table, bound to a bone that lifts it, before a camera and a light.
void FillScene(KNyxScene* scene)
{
    KNyxSdkManager* manager = scene->GetNyxSdkManager();
    auto add = [&](KNyxNode* parent, const char* name, KNyxNodeAttribute* attribute) {
        KNyxNode* node = KNyxNode::Create(manager, name);
        parent->AddChild(node);
        node->SetNodeAttribute(attribute);
        return node;
    };
    KNyxNode* table = add(scene->GetRootNode(), "table", KNyxNull::Create(manager, "table"));
    add(scene->GetRootNode(), "lamp", KNyxLight::Create(manager, "lamp"));
    KNyxNode* camera = add(scene->GetRootNode(), "camera", KNyxCamera::Create(manager, "camera"));
    camera->LclTranslation.Set({-100, 50, 0});

    KNyxMesh* mesh = KNyxMesh::Create(manager, "board");
    mesh->InitControlPoints(4);
    mesh->BeginPolygon();
    for (int i = 0; i < 4; ++i) {
        mesh->SetControlPointAt(KNyxVector4(i == 1 || i == 2 ? 10 : -10, 0, i > 1 ? 10 : -10), i);
        mesh->AddPolygon(i);
    }
    mesh->EndPolygon();
    KNyxNode* board = add(table, "board", mesh);

    KNyxSurfacePhong* wood = KNyxSurfacePhong::Create(manager, "wood");
    wood->GetDiffuseColor().Set({0.6, 0.4, 0.2});
    board->AddMaterial(wood);
    KNyxTexture* grain = KNyxTexture::Create(manager, "grain");
    grain->SetFileName("grain.png");
    scene->AddTexture(grain);
    wood->GetDiffuseColor().ConnectSrcObject(grain);

    KNyxNode* bone = add(table, "bone", KNyxSkeleton::Create(manager, "bone"));
    KNyxSkin* skin = KNyxSkin::Create(manager, "skin");
    KNyxCluster* cluster = KNyxCluster::Create(manager, "cluster");
    cluster->SetLink(bone);
    for (int i = 0; i < 4; ++i)
        cluster->AddControlPointIndex(i, 1);
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);

    KNyxAnimStack* stack = KNyxAnimStack::Create(scene, "lift");
    KNyxAnimLayer* layer = KNyxAnimLayer::Create(manager, "base");
    stack->AddMember(layer);
    auto* height = bone->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "Y", true);
    for (int second = 0; second < 3; ++second) {
        const KTime time(second * KTime::kTicksPerSecond);
        height->KeySet(height->KeyAdd(time, KNyxAnimCurveKFCurveKey()), time, second == 1 ? 20.0f : 0.0f);
    }
}

void PrintNode(const KNyxNode* node, const std::string& indent)
{
    const KNyxNodeAttribute* attribute = node->GetNodeAttribute();
    std::printf("%s%s%s%s\n", indent.c_str(), node->GetName(), attribute ? ": " : "",
                attribute ? attribute->GetClassId().GetName() : "");
    for (int i = 0; i < node->GetChildCount(); ++i)
        PrintNode(node->GetChild(i), indent + "  ");
}

void PrintAnimation(const KNyxScene* scene)
{
    for (int i = 0; auto* stack = scene->GetSrcObject<KNyxAnimStack>(i); ++i) {
        std::printf("animation \"%s\"\n", stack->GetName());
        for (int j = 0; auto* layer = stack->GetSrcObject<KNyxAnimLayer>(j); ++j) {
            for (int k = 0; auto* curveNode = layer->GetSrcObject<KNyxAnimCurveNode>(k); ++k) {
                const KNyxProperty target = curveNode->GetDstProperty();
                KTime start, stop;
                if (target.IsValid() && curveNode->GetAnimationInterval(start, stop))
                    std::printf("  %s.%s from %g to %g s\n", target.GetNyxObject()->GetName(),
                                target.GetName(), start.GetSecondDouble(), stop.GetSecondDouble());
            }
        }
    }
}

/// The first format that can be written with the name's extension in the given form; -1 for none.
int FindFormat(KNyxExporter* exporter, const KString& fileName, const std::string& form)
{
    KNyxSdkManager* manager = exporter->GetNyxSdkManager();
    const KNyxIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    for (int id = 0; id < registry.GetWriterFormatCount(); ++id) {
        const KString description = registry.GetWriterFormatDescription(id);
        if (!TestFileExtension(fileName, registry.GetWriterFormatExtension(id)) ||
            (registry.WriterIsNYX(id) && description.Find(form.c_str()) < 0))
            continue;
        if (KNyxWriter* writer = registry.CreateWriter(*manager, *exporter, id)) {
            delete writer;
            return id;
        }
    }
    return -1;
}

bool Read(KNyxScene* scene, const char* fileName)
{
    if (!std::filesystem::exists(fileName)) {
        std::fprintf(stderr, "There is no file %s\n", fileName);
        return false;
    }
    KNyxImporter* importer = KNyxImporter::Create(scene->GetNyxSdkManager(), "");
    const bool isRead = importer->Initialize(fileName) && importer->Import(scene);
    if (isRead)
        std::printf("Read %s: %d nodes, %d materials\n", fileName, scene->GetNodeCount(),
                    scene->GetMaterialCount());
    else
        std::fprintf(stderr, "%s can't be read: %s\n", fileName, importer->GetLastErrorString());
    importer->Destroy();
    return isRead;
}

bool Write(KNyxScene* scene, const char* fileName, const std::string& form)
{
    KNyxExporter* exporter = KNyxExporter::Create(scene->GetNyxSdkManager(), "");
    const int format = FindFormat(exporter, fileName, form);
    exporter->SetFileFormat(format);
    const bool isWritten = format >= 0 && exporter->Initialize(fileName) && exporter->Export(scene);
    if (isWritten)
        std::printf("Wrote %s: %ju bytes\n", fileName, std::uintmax_t(std::filesystem::file_size(fileName)));
    else
        std::fprintf(stderr, "%s can't be written: %s\n", fileName,
                     format < 0 ? "there is no such format" : exporter->GetLastErrorString());
    exporter->Destroy();
    return isWritten;
}

} // namespace

int main(int argc, char** argv)
{
    if (argc == 2 || argc > 4) {
        std::fprintf(stderr, "Usage: %s IN OUT [binary|ascii|encrypted]\n", argv[0]);
        return 1;
    }
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    bool isDone = false;
    if (argc > 2) {
        isDone = Read(scene, argv[1]) && Write(scene, argv[2], argc > 3 ? argv[3] : "binary");
    } else {
        const std::string fileName = (std::filesystem::temp_directory_path() / "nyxsdk_sample.nyx").string();
        FillScene(scene);
        KNyxScene* copy = KNyxScene::Create(manager, "");
        isDone = Write(scene, fileName.c_str(), "binary") && Read(copy, fileName.c_str());
        if (isDone) {
            PrintNode(copy->GetRootNode(), "");
            PrintAnimation(copy);
        }
        std::filesystem::remove(fileName);
    }
    manager->Destroy();
    return isDone ? 0 : 1;
}
