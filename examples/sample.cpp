// Makes a small animated scene, writes it, reads it back and prints it: sample [FOLDER]. Without a folder the
// scene alone stays, in the current one; its picture lies inside it.

#include <nyxsdk.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

using namespace nyxsdk_cm_infra;
namespace fs = std::filesystem;

namespace
{

// Making the scene: a wooden board on a table, bound to a bone that lifts it, before a camera and a lamp.

KNyxNode* AddNode(KNyxNode* parent, KNyxNodeAttribute* attribute)
{
    // The node gets the name of its attribute, so one name serves both, and the scene of its
    // parent, which must belong to one already.
    KNyxNode* node = KNyxNode::Create(parent->GetScene(), attribute->GetName());
    node->SetNodeAttribute(attribute);
    parent->AddChild(node);
    return node;
}

KNyxMesh* MakeBoard(KNyxScene* scene)
{
    const KNyxVector2 corners[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
    KNyxMesh* mesh = KNyxMesh::Create(scene, "board");
    mesh->InitControlPoints(4);
    mesh->InitTextureUV(0);
    mesh->InitTextureUVIndices(KNyxLayerElement::eByPolygonVertex);
    mesh->BeginPolygon();
    for (int i = 0; i < 4; ++i) {
        // Corner (0, 1) becomes the point (-10, 0, 10). The corners run counterclockwise as seen
        // from above, so the board faces up.
        mesh->SetControlPointAt(KNyxVector4(20 * corners[i][0] - 10, 0, 20 * corners[i][1] - 10), i);
        mesh->AddTextureUV(corners[i]);
        // Point i goes with UV i: in a mapping by polygon vertex each corner names its UV itself.
        mesh->AddPolygon(i, i);
    }
    mesh->EndPolygon();
    return mesh;
}

KNyxSurfaceMaterial* MakeWood(KNyxScene* scene, const fs::path& picture)
{
    // The stream is a temporary, so the file is closed at the end of this statement. The first
    // pixel, 153 102 51 of 255, is the same colour as the 0.6, 0.4, 0.2 of the material below.
    std::ofstream(picture) << "P3 2 1 255  153 102 51  120 80 40\n"; // two pixels
    KNyxTexture* grain = KNyxTexture::Create(scene, "grain");
    grain->SetFileName(picture.c_str());

    KNyxSurfacePhong* wood = KNyxSurfacePhong::Create(scene, "wood");
    wood->GetDiffuseColor().Set({0.6, 0.4, 0.2});
    wood->GetDiffuseColor().ConnectSrcObject(grain);
    return wood;
}

// Makes all points of the mesh follow one bone, each with the full weight of 1. The mesh must hang
// on a node already, since its place is asked for here.
void Bind(KNyxMesh* mesh, KNyxNode* bone)
{
    KNyxCluster* cluster = KNyxCluster::Create(bone->GetScene(), "cluster");
    cluster->SetLink(bone);
    cluster->SetLinkMode(KNyxCluster::eNormalize);
    // Where both stand now. Whoever deforms the mesh measures the bone's motion from here.
    cluster->SetTransformMatrix(mesh->GetNode()->GetGlobalFromDefaultTake());
    cluster->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
    for (int i = 0; i < mesh->GetControlPointsCount(); ++i)
        cluster->AddControlPointIndex(i, 1);
    KNyxSkin* skin = KNyxSkin::Create(bone->GetScene(), "skin");
    skin->AddCluster(cluster);
    mesh->AddDeformer(skin);
}

/// A key for each second.
void AddKeys(KNyxAnimCurveKFCurve* curve, std::initializer_list<float> values)
{
    // The first value gets 0 s, the third 2 s. KeyAdd makes the key and returns its index, which
    // KeySet needs to fill it.
    for (int second = 0; float value : values) {
        const KTime time(second++ * KTime::kTicksPerSecond);
        curve->KeySet(curve->KeyAdd(time, KNyxAnimCurveKFCurveKey()), time, value);
    }
}

// Builds the tree first, then the animation. Board and bone hang under the table and turn with it,
// while lamp and camera hang on the root and stay. Bind comes after AddNode has given the mesh its
// node, and before there are any keys.
void FillScene(KNyxScene* scene, const fs::path& folder)
{
    KNyxNode* root = scene->GetRootNode();
    KNyxNode* table = AddNode(root, KNyxNull::Create(scene, "table"));
    KNyxNode* board = AddNode(table, MakeBoard(scene));
    board->AddMaterial(MakeWood(scene, folder / "grain.ppm"));
    KNyxNode* bone = AddNode(table, KNyxSkeleton::Create(scene, "bone"));
    Bind(board->GetMesh(), bone);
    AddNode(root, KNyxLight::Create(scene, "lamp"))->LclTranslation.Set({0, 100, 0});
    AddNode(root, KNyxCamera::Create(scene, "camera"))->LclTranslation.Set({-100, 10, 0});

    KNyxAnimLayer* layer = KNyxAnimLayer::Create(scene, "base");
    KNyxAnimStack::Create(scene, "lift")->AddMember(layer);
    // The last argument asks for a curve to be made, as there is none yet. Only Y gets one: the
    // bone is at 20 after one second and back at 0 after two.
    AddKeys(bone->LclTranslation.GetCurve<KNyxAnimCurveKFCurve>(layer, "Y", true), {0, 20, 0});
    AddKeys(table->LclRotation.GetCurve<KNyxAnimCurveKFCurve>(layer, "Y", true), {0, 45, 90});
}

// Into a file and out again

bool Write(KNyxScene* scene, const fs::path& file)
{
    KNyxSdkManager* manager = scene->GetNyxSdkManager();
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", true); // with the picture
    KNyxObjectOwner<KNyxExporter> exporter = KNyxExporter::Create(manager, "");
    exporter->SetFileFormat(
        manager->GetIOPluginRegistry()->FindWriterIDByDescription("NYX 7.0 binary (*.nyx)"));
    if (exporter->Initialize(file.c_str()) && exporter->Export(scene))
        return true;
    std::fprintf(stderr, "%s can't be written: %s\n", file.c_str(), exporter->GetLastErrorString());
    return false;
}

bool Read(KNyxScene* scene, const fs::path& file)
{
    KNyxObjectOwner<KNyxImporter> importer = KNyxImporter::Create(scene->GetNyxSdkManager(), "");
    if (importer->Initialize(file.c_str()) && importer->Import(scene))
        return true;
    std::fprintf(stderr, "%s can't be read: %s\n", file.c_str(), importer->GetLastErrorString());
    return false;
}

// Printing

void PrintNode(KNyxNode* node)
{
    std::printf("%s", node->GetName());
    if (const KNyxNodeAttribute* attribute = node->GetNodeAttribute())
        std::printf(": %s", attribute->GetClassId().GetName());
    if (KNyxMesh* mesh = node->GetMesh()) {
        std::printf(", %d points, %d UVs", mesh->GetControlPointsCount(), mesh->GetTextureUVCount());
        // A null past the last skin ends the loop; the loops over materials, stacks, layers and
        // curve nodes end in the same way.
        for (int i = 0; auto* skin = mesh->GetSrcObject<KNyxSkin>(i); ++i) {
            for (int j = 0; j < skin->GetClusterCount(); ++j)
                std::printf(", skinned to %s", skin->GetCluster(j)->GetLink()->GetName());
        }
    }
    for (int i = 0; KNyxSurfaceMaterial* material = node->GetMaterial(i); ++i) {
        std::printf(", material %s", material->GetName());
        // Looked up by name, since the material comes as the general KNyxSurfaceMaterial and not
        // as the Phong one that MakeWood made.
        if (auto* texture = material->FindProperty("DiffuseColor").GetSrcObject<KNyxTexture>(0))
            std::printf(" with texture %s", ExtractFileName(texture->GetFileName(), true).Buffer());
    }
    std::printf("\n");
}

/// With a stack of its own: trees may be deeper than that of the program.
void PrintTree(KNyxNode* root)
{
    std::vector<std::pair<KNyxNode*, int>> waiting{{root, 0}};
    while (!waiting.empty()) {
        // A copy, not a reference, as pop_back destroys the element.
        const auto [node, depth] = waiting.back();
        waiting.pop_back();
        // Pads an empty string to the given width: a depth of 2 gives four spaces.
        std::printf("%*s", 2 * depth, "");
        PrintNode(node);
        // The last child goes in first, so that the first one is taken out next. A node is thus
        // followed by all that hangs under it before its next sibling comes.
        for (int i = node->GetChildCount() - 1; i >= 0; --i)
            waiting.emplace_back(node->GetChild(i), depth + 1);
    }
}

/// The node animates a vector, and holds a node for each component.
void PrintCurves(const KNyxAnimCurveNode* curveNode)
{
    const KNyxProperty target = curveNode->GetDstProperty();
    for (int i = 0; auto* channel = curveNode->GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
        const auto* curve = channel->GetSrcObject<KNyxAnimCurveKFCurve>(0);
        // A component without a curve is passed over, such as X and Z of the bone, for which
        // FillScene makes none.
        if (!curve)
            continue;
        std::printf("  %s, %s %s", target.GetNyxObject()->GetName(), target.GetName(), channel->GetName());
        // For the bone this prints ": 0 at 0 s, 20 at 1 s, 0 at 2 s".
        for (int key = 0; key < curve->KeyGetCount(); ++key)
            std::printf("%s %g at %g s", key == 0 ? ":" : ",", curve->KeyGetValue(key),
                        curve->KeyGetTime(key).GetSecondDouble());
        std::printf("\n");
    }
}

void PrintAnimation(const KNyxScene* scene)
{
    for (int i = 0; auto* stack = scene->GetSrcObject<KNyxAnimStack>(i); ++i) {
        std::printf("Animation %s\n", stack->GetName());
        for (int j = 0; auto* layer = stack->GetSrcObject<KNyxAnimLayer>(j); ++j) {
            for (int k = 0; auto* curveNode = layer->GetSrcObject<KNyxAnimCurveNode>(k); ++k)
                PrintCurves(curveNode);
        }
    }
}

bool Run(KNyxSdkManager* manager, const fs::path& folder)
{
    const fs::path file = folder / "sample.nyx";
    KNyxScene* scene = KNyxScene::Create(manager, "sample");
    FillScene(scene, folder);
    // Printing uses this second scene alone, so it shows what came through the file. Read is tried
    // only when Write has succeeded.
    KNyxScene* copy = KNyxScene::Create(manager, "");
    if (!Write(scene, file) || !Read(copy, file))
        return false;
    std::printf("Wrote sample.nyx, %ju bytes, and read it back:\n", std::uintmax_t(fs::file_size(file)));
    PrintTree(copy->GetRootNode());
    PrintAnimation(copy);
    return true;
}

/// A file of the user's with this name stays as it is.
void Keep(const fs::path& file)
{
    std::error_code error;
    // Without options copy_file fails where the target exists. The bare file name puts the copy
    // into the current folder, and a failure is printed but leaves the exit code as it is.
    if (!fs::copy_file(file, file.filename(), error))
        std::printf("The new %s was not kept: %s\n", file.filename().c_str(), error.message().c_str());
}

} // namespace

int main(int argc, char** argv)
{
    const bool isTemporary = argc < 2;
    std::string folder =
        isTemporary ? fs::path(kGetTempPath().Buffer()) / "nyxsdk-XXXXXX" : fs::absolute(argv[1]);
    // mkdtemp writes its own letters over the six X, so folder can't be const and holds the real
    // name from here on.
    if (isTemporary && !mkdtemp(folder.data())) {
        std::perror(folder.c_str());
        return 1;
    }
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    const bool isDone = Run(manager, folder);
    manager->Destroy();
    if (isTemporary) {
        // Only a scene that was also read back is kept; the temporary folder, with the picture in
        // it, goes either way.
        if (isDone)
            Keep(fs::path(folder) / "sample.nyx");
        fs::remove_all(folder);
    }
    return isDone ? 0 : 1;
}
