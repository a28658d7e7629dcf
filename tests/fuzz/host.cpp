#include "tests/fuzz/host.h"

#include "nyxfilesdk/nyxsdk.h"
#include "tests/temporary_folder.h"

#include <fstream>
#include <unordered_set>

using namespace nyxsdk_cm_infra;

namespace
{

struct KWay
{
    bool isScene; // else a plain document
    const char* format;
    bool embedsMedia;
    bool edits;
    bool readsOver; // what it has written, into the same scene
    const char* version = "";
};

// clang-format off
constexpr KWay kWays[kHostWayCount] = {
    {true,  "NYX 7.0 binary (*.nyx)",    true,  false, false},
    {true,  "NYX 7.0 ascii (*.nyx)",     false, false, true},
    {true,  "NYX 7.0 encrypted (*.nyx)", false, true,  true},
    {true,  "NYX 7.0 ascii (*.nyx)",     true,  true,  false},
    {false, "NYX 7.0 binary (*.nyx)",    false, false, false},
    {true,  "NYX binary (*.nyx)",        true,  false, false},
    {true,  "NYX ascii (*.nyx)",         false, true,  true,  "NYX200900v7"},
    {true,  "NYX encrypted (*.nyx)",     true,  true,  false, "NYX200611"},
    {false, "NYX binary (*.nyx)",        false, false, false},
};
// clang-format on

const KTime kTimes[] = {-KTime::kTicksPerSecond, 0, KTime::kTicksPerSecond / 3, 100 * KTime::kTicksPerSecond};

/// Reads each value, so that the sanitizers see whether it is there.
template <class T>
void Touch(const T* values, int count)
{
    const std::vector<T> copy(values, values + std::max(count, 0));
    asm volatile("" : : "r"(copy.data()) : "memory");
}

/// All that is connected into the document, at any depth.
std::vector<KNyxObject*> GetObjects(KNyxDocument& document)
{
    std::vector<KNyxObject*> objects = {&document};
    std::unordered_set<KNyxObject*> known = {&document};
    for (size_t i = 0; i < objects.size(); ++i) {
        for (int j = 0; KNyxObject* source = objects[i]->GetSrcObject(j); ++j) {
            if (known.insert(source).second)
                objects.push_back(source);
        }
    }
    return objects;
}

void Look(KNyxNode& node)
{
    node.GetGlobalFromDefaultTake(KNyxNode::eSourceSet, true);
    node.GetGlobalFromCurrentTake(kTimes[2], KNyxNode::eSourceSet, true);
    node.GetTypeFlags();
    node.GetMesh();
    node.GetMaterialIndex("wood");
}

void Look(KNyxAnimCurve& curve)
{
    for (const KTime& time : kTimes)
        curve.Evaluate(time);
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        curve.Evaluate(curve.KeyGetTime(i));
        curve.EvaluateIndex(i + 0.5);
    }
}

void Look(KNyxAnimCurveNode& node)
{
    KTime start, stop;
    node.GetAnimationInterval(start, stop);
    node.GetCurve("X");
}

void Look(KNyxGeometry& geometry)
{
    Touch(geometry.GetControlPoints(), geometry.GetControlPointsCount());
    geometry.ComputeBBox();
    for (int i = 0; i < geometry.GetShapeCount(); ++i) {
        geometry.GetShapeChannel(i);
        if (const KNyxShape* shape = geometry.GetShape(i))
            Touch(shape->GetControlPoints(), shape->GetControlPointsCount());
    }
}

void Look(KNyxMesh& mesh)
{
    KNyxVector4 normal;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        for (int corner = 0; corner < mesh.GetPolygonSize(i); ++corner) {
            mesh.GetPolygonVertexNormal(i, corner, normal);
            mesh.GetTextureUVIndex(i, corner);
            mesh.GetMeshEdgeIndexForPolygon(i, corner);
        }
    }
    for (int i = 0, a, b; i < mesh.GetMeshEdgeCount(); ++i)
        mesh.GetMeshEdgeVertices(i, a, b);
    mesh.CheckIfVertexNormalsCCW();
}

void Look(KNyxNurbsCurve& curve)
{
    if (curve.GetKnotVector())
        Touch(curve.GetKnotVector(), curve.GetKnotCount());
    curve.IsBezier();
    curve.FullMultiplicity();
}

void Look(KNyxTrimNurbsSurface& surface) { surface.IsValid(true); }

void Look(KNyxCluster& cluster)
{
    Touch(cluster.GetControlPointIndices(), cluster.GetControlPointIndicesCount());
    Touch(cluster.GetControlPointWeights(), cluster.GetControlPointIndicesCount());
}

void Look(KNyxPose& pose)
{
    for (int i = 0; i < pose.GetCount(); ++i)
        pose.GetNodeName(i);
    pose.IsValidBindPose(pose.GetNode(0));
}

void Look(KNyxScene& scene)
{
    KTime start, stop;
    if (KNyxNode* root = scene.GetRootNode()) {
        root->GetAnimationInterval(start, stop);
        root->ComputeGlobalState(1, true);
    }
}

template <class... Classes>
void LookAs(KNyxObject* object)
{
    ((object->Is(Classes::ClassId) ? Look(*static_cast<Classes*>(object)) : void()), ...);
}

void LookAtAll(KNyxDocument& document)
{
    for (KNyxObject* object : GetObjects(document)) {
        object->GetNameWithNameSpacePrefix();
        object->GetRootDocument();
        for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
             property = object->GetNextProperty(property))
            property.Get<KString>();
        LookAs<KNyxNode, KNyxAnimCurve, KNyxAnimCurveNode, KNyxGeometry, KNyxMesh, KNyxNurbsCurve,
               KNyxTrimNurbsSurface, KNyxCluster, KNyxPose, KNyxScene>(object);
    }
}

bool IsInPlace(KNyxDocument& document)
{
    const auto* scene = KNyxCast<KNyxScene>(&document);
    const KNyxNode* root = scene ? scene->GetRootNode() : nullptr;
    return document.IsARootDocument() &&
           (!scene || (root && root->GetScene() == scene && !root->GetParent()));
}

/// What programs do to a scene before they take it over, and to the objects that they don't want.
void Edit(KNyxScene& scene)
{
    KNyxAxisSystem::ZarnZUp.ConvertScene(&scene);
    KNyxSystemUnit::m.ConvertScene(&scene);
    KNyxGeometryConverter converter(scene.GetNyxSdkManager());
    for (int i = 0; i < scene.GetNodeCount(); ++i) {
        bool status = true;
        if (KNyxMesh* triangles = converter.TriangulateMesh2(scene.GetNode(i)->GetMesh(), status))
            triangles->Destroy();
        converter.TriangulateInPlace(scene.GetNode(i));
    }
    for (int i = 0; auto* mesh = scene.GetSrcObject<KNyxMesh>(i); ++i) {
        mesh->RemoveBadPolygons();
        mesh->SplitPoints();
        mesh->ComputeVertexNormals();
    }
    const std::vector<KNyxObject*> all = GetObjects(scene);
    const std::vector<KNyxWeakPointer<KNyxObject>> objects(all.begin(), all.end());
    for (size_t i = 3; i < objects.size(); i += 3) {
        if (objects[i] && objects[i] != scene.GetRootNode())
            objects[i]->Destroy();
    }
    LookAtAll(scene);
}

/// Returns the error, or the empty text.
std::string Import(KNyxDocument& document, const std::string& path)
{
    KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(document.GetNyxSdkManager(), ""));
    if (int format = 0;
        document.GetNyxSdkManager()->GetIOPluginRegistry()->DetectFileFormat(path.c_str(), format))
        importer->SetFileFormat(format);
    importer->ParseForGlobalSettings(true);
    importer->ParseForStatistics(true);
    if (importer->Initialize(path.c_str())) {
        importer->GetTakeCount();
        if (importer->Import(&document))
            return "";
    }
    return std::string("The import failed: ") + importer->GetLastErrorString();
}

bool Export(KNyxDocument& document, const std::string& path, const KWay& way)
{
    KNyxSdkManager* manager = document.GetNyxSdkManager();
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", way.embedsMedia);
    KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(manager, ""));
    exporter->SetFileExportVersion(way.version, {});
    exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByDescription(way.format));
    return exporter->Initialize(path.c_str()) && exporter->Export(&document);
}

} // namespace

std::string ImportAndUse(std::string_view bytes, size_t wayNumber)
{
    const KWay& way = kWays[wayNumber];
    const KTemporaryFolder folder; // takes the embedded media, too
    const std::string in = folder / (bytes.starts_with('<') ? "in.dae" : "in.nyx");
    std::ofstream(in, std::ios::binary) << bytes;

    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxIOSettings::IOSettingsRef().SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "secret");
    auto create = [&] {
        return way.isScene ? KNyxScene::Create(manager, "") : KNyxDocument::Create(manager, "");
    };
    KNyxDocument* document = create();
    const bool isRead = Import(*document, in).empty();
    LookAtAll(*document); // must be usable after a failure, too

    std::string fault = IsInPlace(*document) ? "" : "The document or its root node lies in something else";
    if (isRead && fault.empty()) {
        if (way.edits)
            Edit(*static_cast<KNyxScene*>(document));
        // Keys may lie years apart: a sample a day keeps the file small.
        KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
        settings.SetDoubleProp("Export|AdvOptGrp|Collada|FrameRate", 1e-5);
        settings.SetBoolProp("Export|AdvOptGrp|Collada|SingleMatrix", way.embedsMedia);
        if (Export(*document, folder / "out.dae", {true, "Collada DAE (*.dae)", false, false, false}))
            fault = Import(*create(), folder / "out.dae");
        if (fault.empty() && Export(*document, folder / "out.nyx", way))
            fault = Import(way.readsOver ? *document : *create(), folder / "out.nyx");
    }
    document->Destroy();
    manager->Destroy();
    return fault;
}

/// Imports a file of the folder, and writes it in its own format and the native one.
static std::string ConvertAndUse(const KTemporaryFolder& folder, const char* input, const char* output,
                                 const char* ownFormat)
{
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    const bool isRead = Import(*scene, folder / input).empty();
    LookAtAll(*scene);
    std::string fault;
    for (const auto& [name, format] : {std::pair(output, ownFormat), {"out.nyx", "NYX 7.0 binary (*.nyx)"}}) {
        if (isRead && fault.empty())
            fault = Export(*scene, folder / name, {true, format, false, false, false})
                        ? Import(*KNyxScene::Create(manager, ""), folder / name)
                        : "The export failed";
    }
    manager->Destroy();
    return fault;
}

std::string ImportObjAndUse(std::string_view bytes)
{
    const KTemporaryFolder folder;
    const size_t start = bytes.find('\f') + 1;
    std::ofstream(folder / "a.mtl", std::ios::binary) << bytes.substr(0, start);
    std::ofstream(folder / "in.obj", std::ios::binary) << bytes.substr(start);
    return ConvertAndUse(folder, "in.obj", "out.obj", "Ostra OBJ (*.obj)");
}

std::string ImportDxfAndUse(std::string_view bytes)
{
    const KTemporaryFolder folder;
    std::ofstream(folder / "in.dxf", std::ios::binary) << bytes;
    KNyxSdkManager* manager = KNyxSdkManager::Create(); // keeps the settings
    KNyxIOSettings::IOSettingsRef().SetEnumProp("Import|AdvOptGrp|Dxf|ObjectDerivation",
                                                int(bytes.size() % 3));
    const std::string fault = ConvertAndUse(folder, "in.dxf", "out.dxf", "Draftel DXF (*.dxf)");
    manager->Destroy();
    return fault;
}

std::string ImportVtsAndUse(std::string_view bytes)
{
    const KTemporaryFolder folder;
    std::ofstream(folder / "in.vts", std::ios::binary) << bytes;
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    KNyxScene* scene = KNyxScene::Create(manager, "");
    const bool isRead = Import(*scene, folder / "in.vts").empty();
    LookAtAll(*scene);
    KTime start, stop;
    scene->GetRootNode()->GetAnimationInterval(start, stop);
    std::string fault;
    if (isRead && stop.GetFrame(true) < 300 &&
        Export(*scene, folder / "out.vts", {true, "Vantor Studio VTS (*.vts)", false, false, false}))
        fault = Import(*KNyxScene::Create(manager, ""), folder / "out.vts");
    manager->Destroy();
    return fault;
}
