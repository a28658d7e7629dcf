/*
 * Plays a host program that gets a file, uses it, saves it and loads the result. ImportAndUse puts
 * the bytes into a fresh folder, creates a manager and passes both to UsePackage, UsePicture or
 * UseScene, depending on the extension. Each returns a fault as text. A refused input or a refused
 * export is no fault, but output of the library that it cannot read back is one. The Look
 * functions drop what they get, since the calls themselves are what the sanitizers watch.
 */
#include "tests/fuzz/host.h"

#include "nyxfilesdk/nyxsdk.h"
#include "nyxfilesdk/utilities/images/tiff_file.h"
#include "tests/temporary_folder.h"

#include <fstream>
#include <unordered_set>

using namespace nyxsdk_cm_infra;

namespace
{

// One row of kWays, picked by the way number. Rows that edit, or that have no native format, need
// isScene, because UseScene and ExportNative then cast the document to a scene without a check.
struct KWay
{
    const char* foreign; // the extension of what is written first
    bool isScene;        // else native files go into a plain document
    const char* native;  // null for version 5
    // Also picks binary or text for version 5, and the single matrix option for Collada.
    bool embedsMedia;
    bool edits;
    bool readsOver; // what it has written, into the same scene
    const char* version = "";
};

// clang-format off
constexpr KWay kWays[kHostWayCount] = {
    {"dae", true,  "NYX 7.0 binary (*.nyx)",    true,  false, false},
    {"vts", true,  "NYX 7.0 ascii (*.nyx)",     false, false, true},
    {"obj", true,  "NYX 7.0 encrypted (*.nyx)", false, true,  true},
    {"dxf", true,  "NYX 7.0 ascii (*.nyx)",     true,  true,  false},
    {"dae", false, "NYX 7.0 binary (*.nyx)",    false, false, false},
    {"obj", true,  "NYX binary (*.nyx)",        true,  false, false},
    {"dae", true,  "NYX ascii (*.nyx)",         false, true,  true,  "NYX200900v7"},
    {"vts", true,  "NYX encrypted (*.nyx)",     true,  true,  false, "NYX200611"},
    {"vts", false, "NYX binary (*.nyx)",        false, false, false},
    {"dxf", true,  nullptr,                     true,  false, false},
    {"dae", true,  nullptr,                     false, false, true,  "NYX53_QZ55"},
    {"vts", true,  "NYX ascii (*.nyx)",         false, false, false},
};
// clang-format on

const KTime kTimes[] = {-KTime::kTicksPerSecond, 0, KTime::kTicksPerSecond / 3, 100 * KTime::kTicksPerSecond};

/// Reads each value, so that the sanitizers see whether it is there.
template <class T>
void Touch(const T* values, int count)
{
    // A negative count is taken as 0, because a range must not end before it starts.
    const std::vector<T> copy(values, values + std::max(count, 0));
    // Claims to read the memory behind copy, so the optimizer cannot drop the copy and the reads
    // with it.
    asm volatile("" : : "r"(copy.data()) : "memory");
}

/// All that is connected into the document, at any depth.
std::vector<KNyxObject*> GetObjects(KNyxDocument& document)
{
    std::vector<KNyxObject*> objects = {&document};
    // An object can be connected to several others or in a circle; without this set the walk would
    // repeat objects or never end.
    std::unordered_set<KNyxObject*> known = {&document};
    // The list grows while it is walked, so it goes by index: push_back may move the elements and
    // would break iterators.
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
    // These times include one before zero and one at 100 seconds, which may lie outside the keys.
    for (const KTime& time : kTimes)
        curve.Evaluate(time);
    for (int i = 0; i < curve.KeyGetCount(); ++i) {
        curve.Evaluate(curve.KeyGetTime(i));
        // Half an index lies between two keys. At the last one it lies behind the end: 2.5 for a
        // curve of three keys.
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
        // A shape has its own array of points and its own count, which need not match those of the
        // geometry.
        if (const KNyxShape* shape = geometry.GetShape(i))
            Touch(shape->GetControlPoints(), shape->GetControlPointsCount());
    }
}

void Look(KNyxMesh& mesh)
{
    KNyxVector4 normal;
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        // The size is asked for each polygon, as corners differ in number from one to the next.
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
    // Without this test a missing vector with a count above zero would be read through a null
    // pointer.
    if (curve.GetKnotVector())
        Touch(curve.GetKnotVector(), curve.GetKnotCount());
    curve.IsBezier();
    curve.FullMultiplicity();
}

/// Meshes of millions of points are slow under the sanitizers.
template <class Surface>
requires requires(Surface& surface) { surface.GetUStep(); }
// Serves the listed surface classes that have GetUStep. For KNyxTrimNurbsSurface the plain
// overload below wins over the template.
void Look(Surface& surface)
{
    // A step count of 500 becomes 8, while 3 stays 3. The change remains in the scene and so also
    // applies to the exports.
    surface.SetStep(std::min(surface.GetUStep(), 8), std::min(surface.GetVStep(), 8));
}

void Look(KNyxTrimNurbsSurface& surface) { surface.IsValid(true); }

void Look(KNyxCluster& cluster)
{
    // Indices and weights are parallel arrays, so the one count has to hold for both.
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

// Goes through the classes in the order given and calls the Look of each one that Is confirms. An
// object that counts as several classes is thus looked at several times, each time through the
// overload for that class. A class added to the list needs a Look of its own.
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
        // Each property is asked for as text, whatever type it holds.
        for (KNyxProperty property = object->GetFirstProperty(); property.IsValid();
             property = object->GetNextProperty(property))
            property.Get<KString>();
        LookAs<KNyxNode, KNyxAnimCurve, KNyxAnimCurveNode, KNyxGeometry, KNyxMesh, KNyxNurbsCurve, KNyxPatch,
               KNyxNurb, KNyxNurbsSurface, KNyxTrimNurbsSurface, KNyxCluster, KNyxPose, KNyxScene>(object);
    }
}

// A file can hold connections of its own, and these must not put the document into another object
// or give the root node a parent. A scene must also have a root node that belongs to it. For a
// plain document only the first condition counts.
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
        // The separate mesh is destroyed at once, as nothing here keeps it. The call after it
        // works on the node itself.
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
    // Destroying one object may take others on the list with it. The weak pointers become null
    // then, where plain ones would dangle.
    const std::vector<KNyxWeakPointer<KNyxObject>> objects(all.begin(), all.end());
    // Every third object goes: of ten, those at 3, 6 and 9. Index 0 is the scene itself and is
    // never reached, and the root node is spared by the test below.
    for (size_t i = 3; i < objects.size(); i += 3) {
        if (objects[i] && objects[i] != scene.GetRootNode())
            objects[i]->Destroy();
    }
    // The remaining objects must still be usable with the gaps around them.
    LookAtAll(scene);
}

/// Returns the error, or the empty text.
std::string Import(KNyxDocument& document, const std::string& path)
{
    KNyxObjectPtr<KNyxImporter> importer(KNyxImporter::Create(document.GetNyxSdkManager(), ""));
    // If no format is detected, the importer keeps the one it has, and the import may still be
    // tried.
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
    // The text is copied into the result before the importer is destroyed at the end of the
    // function.
    return std::string("The import failed: ") + importer->GetLastErrorString();
}

// A false result makes UseScene skip the import that would follow, so a format that cannot hold
// the document is not reported.
bool Export(KNyxDocument& document, const std::string& path, int format, const char* version = "")
{
    KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(document.GetNyxSdkManager(), ""));
    exporter->SetFileExportVersion(version, {});
    exporter->SetFileFormat(format);
    return exporter->Initialize(path.c_str()) && exporter->Export(&document);
}

bool ExportForeign(KNyxDocument& document, const std::string& path, const KWay& way)
{
    // Keys may lie years apart: a sample a day keeps the file small. VTS has one for each frame, or none.
    KTime start, stop;
    // A plain document has no root node to ask, so stop keeps its initial value there.
    if (auto* scene = KNyxCast<KNyxScene>(&document); scene && scene->GetRootNode())
        scene->GetRootNode()->GetAnimationInterval(start, stop);
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    // An animation that ends at 9 seconds is written, one that ends at 10 is not.
    settings.SetBoolProp("Export|AdvOptGrp|FileFormat|Pelmo_vts|Animation",
                         stop < 10 * KTime::kTicksPerSecond);
    // 1e-5 frames a second make one sample in 100,000 seconds, a little more than a day.
    settings.SetDoubleProp("Export|AdvOptGrp|Collada|FrameRate", 1e-5);
    settings.SetBoolProp("Export|AdvOptGrp|Collada|SingleMatrix", way.embedsMedia);
    return Export(document, path,
                  document.GetNyxSdkManager()->GetIOPluginRegistry()->FindWriterIDByExtension(way.foreign));
}

bool ExportNative(KNyxDocument& document, const std::string& path, const KWay& way)
{
    KNyxSdkManager& manager = *document.GetNyxSdkManager();
    KNyxIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Nyx|EMBEDDED", way.embedsMedia);
    if (way.native)
        return Export(document, path, manager.GetIOPluginRegistry()->FindWriterIDByDescription(way.native),
                      way.version);
    // Version 5 is written by using the writer directly. The exporter is needed to construct it
    // and carries the version.
    KNyxObjectPtr<KNyxExporter> exporter(KNyxExporter::Create(&manager, ""));
    exporter->SetFileExportVersion(way.version, {});
    KNyxWriterNyx writer(manager, exporter.get(), 0);
    auto& scene = static_cast<KNyxScene&>(document);
    writer.SetFileMode(way.embedsMedia ? KNyxWriterNyx::eModeBinary : KNyxWriterNyx::eModeText);
    writer.PreprocessScene(scene);
    const bool isWritten = writer.FileCreate(path.c_str()) && writer.Write(&scene, writer.GetWriteOptions());
    // Runs after a failed write as well, because the caller goes on using the scene that
    // PreprocessScene was given.
    writer.PostprocessScene(scene);
    return isWritten && writer.FileClose();
}

std::string UseScene(KNyxSdkManager* manager, const KTemporaryFolder& folder, const std::string& in,
                     size_t wayNumber)
{
    const KWay& way = kWays[wayNumber];
    KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Nyx|Password", "secret");
    // Spreads the ways over the values 0, 1 and 2: way 5 gets 2.
    settings.SetEnumProp("Import|AdvOptGrp|Dxf|ObjectDerivation", int(wayNumber % 3));
    // A plain document is made only for native input in a way without isScene; foreign input gets
    // a scene in any case. Documents made for reading back are not destroyed here but left to the
    // manager.
    auto create = [&] {
        return way.isScene || !in.ends_with("nyx") ? KNyxScene::Create(manager, "")
                                                   : KNyxDocument::Create(manager, "");
    };
    KNyxDocument* document = create();
    const bool isRead = Import(*document, in).empty();
    LookAtAll(*document); // must be usable after a failure, too

    // Checked after a failed import too, since half a file must not leave the document in a wrong
    // place either.
    std::string fault = IsInPlace(*document) ? "" : "The document or its root node lies in something else";
    if (isRead && fault.empty()) {
        if (way.edits)
            Edit(*static_cast<KNyxScene*>(document));
        // The slash binds before the plus: the folder and "out." are joined first, then the
        // extension is added.
        if (const std::string out = folder / "out." + way.foreign; ExportForeign(*document, out, way))
            fault = Import(*create(), out);
        // Left out after a fault in the foreign format, so that the first fault is the one
        // returned. With readsOver the file is read into the document that still holds what was
        // just written.
        if (const std::string out = folder / "out.nyx"; fault.empty() && ExportNative(*document, out, way))
            fault = Import(way.readsOver ? *document : *create(), out);
    }
    document->Destroy();
    return fault;
}

std::string UsePackage(KNyxSdkManager* manager, const KTemporaryFolder& folder, const std::string& in)
{
    KNyxAssetReader reader(*manager);
    const bool isRead = reader.ReadPackagedLibrary(in.c_str(), (folder / "in.nyx").c_str());
    // The folder held nothing but in.nyz before. A refused package must leave nothing else behind,
    // and an accepted one may add just the library and in.qmd.
    for (const auto& entry : std::filesystem::directory_iterator(folder / "")) {
        const std::string name = entry.path().filename();
        if (name != "in.nyz" && !(isRead && (name == "in.nyx" || name == "in.qmd")))
            return "Neither the library nor its media: " + name;
    }
    if (!isRead)
        return "";
    LookAtAll(*reader.GetLibrary());
    const std::string out = folder / "out.nyz";
    // The first reader has to live on, as its library is what gets written. The second one unpacks
    // under another path, away from the files of the first.
    KNyxAssetReader secondReader(*manager);
    if (KNyxAssetWriter(*manager).WritePackagedReferenceLibrary(*reader.GetLibrary(), out.c_str()) &&
        !secondReader.ReadPackagedLibrary(out.c_str(), (folder / "again/in.nyx").c_str()))
        return std::string("The saved package does not load: ") + secondReader.GetLastErrorString();
    return "";
}

std::string UsePicture(KNyxSdkManager* manager, const KTemporaryFolder& folder, const std::string& in)
{
    const std::string out = folder / "out.tif";
    // 255 x 256 = 65,280 pixels pass, 256 x 256 = 65,536 do not. The 64-bit parameters keep the
    // product of two int values from overflowing.
    const auto isSmall = [](int64_t width, int64_t height) { return width * height < 1 << 16; };
    KNyxRawImage* image = KNyxRawImage::Create(manager, "");
    // A fault needs the whole chain: loaded, small enough, saved, and then not loaded again. An
    // earlier failure just ends it.
    if (image->Load(in.c_str()) && isSmall(image->Width.Get(), image->Height.Get()) &&
        image->Save(out.c_str()) && !image->Load(out.c_str()))
        return std::string("The saved image does not load: ") + image->GetLastErrorString();
    // The same input once more through the plain TIFF functions, compressed if the input was. This
    // overwrites the out.tif from above.
    ImageConverterBuffer buffer;
    if (ReadFromTif(in.c_str(), buffer, false) && isSmall(buffer.GetWidth(), buffer.GetHeight()) &&
        WriteToTif(out.c_str(), IsCompressedTif(in.c_str()), buffer) &&
        !ReadFromTif(out.c_str(), buffer, false))
        return "The saved buffer does not load";
    return "";
}

} // namespace

std::string ImportAndUse(const std::string& extension, std::string_view bytes, size_t way)
{
    const KTemporaryFolder folder; // takes the embedded media, too
    const std::string in = folder / "in." + extension;
    // Without a form feed find returns npos, and npos + 1 wraps to 0, so nothing is split off.
    // With one at index 8, start is 9 and the first 9 bytes, form feed included, go to a.mtl.
    const size_t start = extension == "obj" ? bytes.find('\f') + 1 : 0;
    if (start > 0)
        std::ofstream(folder / "a.mtl", std::ios::binary) << bytes.substr(0, start);
    std::ofstream(in, std::ios::binary) << bytes.substr(start);

    KNyxSdkManager* manager = KNyxSdkManager::Create();
    const std::string fault = extension == "nyz"   ? UsePackage(manager, folder, in)
                              : extension == "tif" ? UsePicture(manager, folder, in)
                                                   : UseScene(manager, folder, in, way);
    // The manager goes before the folder, which was declared first and is therefore destroyed
    // last. The fault is a string of its own and outlives both.
    manager->Destroy();
    return fault;
}
