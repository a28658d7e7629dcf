#include "nyxfilesdk/nyxioplugins/native/records/geometry/geometry_records.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/geometry/meshes/subdiv.h"
#include "nyxfilesdk/geometry/surfaces/surface_evaluator.h"
#include "nyxfilesdk/scene/nodes/node.h"

// Meshes, subdivisions and patches, and control points of all geometries.

namespace nyxsdk_cm_infra
{
void WriteControlPoints(KRecordWriter& out, const char* name, const KNyxGeometry& geometry, bool withWeights)
{
    const int size = withWeights ? 4 : 3;
    const size_t count = size_t(geometry.GetControlPointsCount());
    const KNyxVector4* points = geometry.GetControlPoints();
    KNyxXMatrix pivot;
    if (geometry.GetPivot(pivot) == KNyxXMatrix()) {
        out.PutNumbers(name, &(*points)[0], count, size, sizeof *points);
        return;
    }
    out.PutMadeNumbers<double>(name, int(count), size, [&](int point, std::span<double> numbers) {
        for (auto next = numbers.begin(); next != numbers.end(); ++point) {
            KNyxVector4 moved = pivot.MultT(points[point]);
            moved[3] = points[point][3];
            next = std::copy_n(&moved[0], size, next);
        }
    });
}

void SetControlPoints(KNyxGeometry& geometry, std::span<const double> numbers, bool withWeights)
{
    const size_t size = withWeights ? 4 : 3;
    const size_t count = size_t(geometry.GetControlPointsCount());
    const size_t given = std::min(count, numbers.size() / size);
    KNyxVector4* points = geometry.GetControlPoints();
    for (size_t i = 0; i < given; ++i) {
        const double* point = &numbers[i * size];
        points[i].Set(point[0], point[1], point[2], withWeights ? point[3] : 1);
    }
    std::fill(points + given, points + count, KNyxVector4(0, 0, 0, 1));
}

bool IsGridPlausible(KRecordReader& in, int uCount, int vCount, size_t givenPoints)
{
    constexpr int64_t kMaximumMissing = 10'000;
    const int64_t missing = int64_t(uCount) * vCount - int64_t(givenPoints);
    return uCount >= 0 && vCount >= 0 && missing <= kMaximumMissing &&
           in.MayFillIn(missing * int64_t(sizeof(KNyxVector4)));
}

bool AreStepsPlausible(KRecordReader& in, int uStep, int vStep, int pointCount)
{
    constexpr int kFineStep = 32;             // hardly any surface has finer ones
    constexpr int64_t kCostOfSample = 8;      // so those that have share four million samples
    constexpr int64_t kMostSamples = 1 << 24; // a surface of more can't be converted
    const int64_t perPoint =
        int64_t(KNYXSurfaceEvaluator::GetUsableStep(uStep)) * KNYXSurfaceEvaluator::GetUsableStep(vStep);
    return std::max(uStep, vStep) <= kFineStep ||
           in.MayFillIn(kCostOfSample * std::min(perPoint, kMostSamples) * pointCount);
}

namespace
{

// Meshes

void WriteVertices(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    WriteControlPoints(out, name, mesh, false);
}

void ReadVertices(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    KArrayTemplate<KNyxVector4> points;
    in.GetNumbers<double>(name, points, 3);
    mesh.TakeControlPoints(std::move(points));
}

/// The control points of all corners, that of a polygon's last one as its complement.
void WritePolygons(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    if (mesh.GetPolygonVertexCount() == 0)
        return;
    const int* vertices = mesh.GetPolygonVertices();
    std::span<const KNyxPolygonRecord> polygons = mesh.GetPolygons(); // those that have not ended yet
    out.PutMadeNumbers<int>(name, mesh.GetPolygonVertexCount(), 1, [&](int first, std::span<int> corners) {
        std::copy_n(vertices + first, corners.size(), corners.begin());
        size_t ended = 0;
        for (const KNyxPolygonRecord& polygon : polygons) {
            const int end = polygon.mIndex + polygon.mSize - first;
            if (end > int(corners.size()))
                break;
            if (polygon.mSize > 0)
                corners[size_t(end - 1)] ^= -1;
            ++ended;
        }
        polygons = polygons.subspan(ended);
    });
}

void ReadPolygons(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    KArrayTemplate<int> vertices;
    in.GetNumbers<int>(name, vertices);
    if (!mesh.TakePolygons(std::move(vertices)))
        in.ReportDamage(name);
}

void WriteEdges(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    std::span<const int> edges = mesh.GetMeshEdges();
    // Old smoothing is told by edges, also for a mesh that lists none.
    KArrayTemplate<int> made, flags;
    for (int i = 0; out.mTarget.hasOldSmoothing && edges.empty() && i < mesh.GetLayerCount(); ++i) {
        if (KNyxGeometryConverter::ListEdgeSmoothing(mesh, i, made, flags))
            edges = {made.begin(), made.end()};
    }
    if (!edges.empty())
        out.PutNumbers(name, edges.data(), edges.size());
}

void ReadEdges(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    KArrayTemplate<int> edges;
    in.GetNumbers<int>(name, edges);
    mesh.TakeMeshEdges(std::move(edges));
}

void WriteSmoothness(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    constexpr int kFirstWithPreview = 2;
    if (mesh.GetMeshSmoothness() >= kFirstWithPreview) {
        out.Put(name, mesh.GetMeshSmoothness());
        out.Put("PreviewDivisionLevels", mesh.GetMeshPreviewDivisionLevels());
    }
}

void ReadSmoothness(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    if (KNyxMesh::MeshSmoothness smoothness; in.Get(name, smoothness))
        mesh.SetMeshSmoothness(smoothness);
    if (int levels; in.Get("PreviewDivisionLevels", levels))
        mesh.SetMeshPreviewDivisionLevels(levels);
}

constexpr KField<KNyxMesh> kMeshFields[] = {
    {"Smoothness", {WriteSmoothness, ReadSmoothness}, 0, eVersion6},
    {"GeometryVersion", Constant<123>(), 0, eEarly5},
    {"Vertices", {WriteVertices, ReadVertices}},
    {"Normals", {WriteEarlyShading}, 0, eEarly5},
    {"PolygonVertexIndex", {WritePolygons, ReadPolygons}},
    {"Edges", {WriteEdges, ReadEdges}, 0, kSince6},
    {"Layer", Layers()},
};

// Subdivisions

/// The base mesh and the finest one are attributes of the same node.
void ConnectLevelMeshes(KNyxSubdiv& subdiv)
{
    const KNyxNode* node = subdiv.GetNode();
    const int count = node ? node->GetSrcObjectCount<KNyxMesh>() : 0;
    if (count > 0)
        subdiv.SetBaseMesh(node->GetSrcObject<KNyxMesh>(0));
    if (count > 1)
        subdiv.SetFinestMesh(node->GetSrcObject<KNyxMesh>(count - 1));
}

void ReadLevels(KRecordReader& in, const char* name, KNyxSubdiv& subdiv)
{
    int count = 0;
    in.Get(name, count);
    if (!in.MayFillIn(count * int64_t(sizeof(KNyxWeakPointer<KNyxMesh>))))
        return in.ReportDamage(name);
    subdiv.InitSubdivLevel(count, KNyxSubdiv::SubdivScheme(0), KNyxSubdiv::TessPattern(3));
    in.AfterConnections([&in, id = in.mHead.id] {
        if (auto* read = KNyxCast<KNyxSubdiv>(in.FindObject(id)))
            ConnectLevelMeshes(*read);
    });
}

/// Tells of meshes that readers won't find.
void WarnOfLostLevels(KRecordWriter& out, const char*, KNyxSubdiv& subdiv)
{
    const KNyxNode* node = out.Is(eVersion6) ? subdiv.GetNode() : nullptr;
    const int meshCount = node ? node->GetSrcObjectCount<KNyxMesh>() : 0, last = subdiv.GetLevelCount() - 1;
    for (int level = 0; level <= last; ++level) {
        const KNyxMesh* mesh = level > 0 ? subdiv.GetMesh(level) : subdiv.GetBaseMesh();
        const int place = level == last && meshCount > 1 ? meshCount - 1 : level > 0 ? meshCount : 0;
        if (mesh && (place >= meshCount || node->GetSrcObject<KNyxMesh>(place) != mesh))
            return out.WarnOnce(subdiv, "files hold the meshes of subdivisions only up to version 6, and "
                                        "there only the base and the finest one, as attributes of its node");
    }
}

// clang-format off
constexpr KField<KNyxSubdiv> kSubdivFields[] = {
    {kProperties,       Properties()},
    {"GeometryVersion", Constant<100>(),                                                               0, eVersion6},
    {"LevelCount",      Values<nullptr, &KNyxSubdiv::GetLevelCount>(),                                 0, eVersion6},
    {"LevelCount",      {nullptr, ReadLevels},                                                         0, eVersion6},
    {"CurrentLevel",    ValueOr<0, &KNyxSubdiv::SetCurrentLevel, &KNyxSubdiv::GetCurrentLevel>(),      0, eVersion6},
    {"Smoothness",      Values<&KNyxSubdiv::SetDisplaySmoothness, &KNyxSubdiv::GetDisplaySmoothness>(), 0, eVersion6},
    {"Levels",          {WarnOfLostLevels}},
};
// clang-format on

// Patches

constexpr KWord kPatchTypes[] = {{KNyxPatch::eLinear, "Linear"},
                                 {KNyxPatch::eBezier, "Bezier"},
                                 {KNyxPatch::eBezierQuadric, "BezierQuadric"},
                                 {KNyxPatch::eCardinal, "Cardinal"},
                                 {KNyxPatch::eBSpline, "BSpline"}};

void WritePatchTypes(KRecordWriter& out, const char* name, KNyxPatch& patch)
{
    out.Put(name, GetWord(kPatchTypes, patch.GetPatchUType()), GetWord(kPatchTypes, patch.GetPatchVType()));
}

void WritePatchPoints(KRecordWriter& out, const char* name, KNyxPatch& patch)
{
    WriteControlPoints(out, name, patch, false);
}

void ReadPatchPoints(KRecordReader& in, const char* name, KNyxPatch& patch)
{
    KString uType, vType;
    int uCount = 0, vCount = 0;
    in.Get("PatchType", uType, vType);
    if (!in.Get("Dimensions", uCount, vCount))
        return;
    const std::span<const double> numbers = in.GetNumbers<double>(name);
    if (!IsGridPlausible(in, uCount, vCount, numbers.size() / 3))
        return in.AddNotice(KString("The points of the patch \"") + patch.GetName() +
                            "\" are too few for its size");
    patch.InitControlPoints(uCount, KNyxPatch::EPatchType(FindWord(kPatchTypes, uType, true)), vCount,
                            KNyxPatch::EPatchType(FindWord(kPatchTypes, vType, true)));
    SetControlPoints(patch, numbers, false);
}

// clang-format off
constexpr KField<KNyxPatch> kPatchFields[] = {
    {"PatchVersion",   Constant<100>()},
    {"SurfaceDisplay", Values<SetDisplay<KNyxPatch>, &KNyxPatch::GetSurfaceMode, &KNyxPatch::GetUStep, &KNyxPatch::GetVStep>()},
    {"PatchType",      {WritePatchTypes}},
    {"Dimensions",     Values<nullptr, &KNyxPatch::GetUCount, &KNyxPatch::GetVCount>()},
    {"Step",           Values<&KNyxPatch::SetStep, &KNyxPatch::GetUStep, &KNyxPatch::GetVStep>()},
    {"Closed",         Values<&KNyxPatch::SetClosed, &KNyxPatch::GetUClosed, &KNyxPatch::GetVClosed>()},
    {"UCapped",        Values<&KNyxPatch::SetUCapped, &KNyxPatch::GetUCappedBottom, &KNyxPatch::GetUCappedTop>()},
    {"VCapped",        Values<&KNyxPatch::SetVCapped, &KNyxPatch::GetVCappedBottom, &KNyxPatch::GetVCappedTop>()},
    {"Points",         {WritePatchPoints, ReadPatchPoints}},
    {"Step",           {nullptr, CheckSteps<KNyxPatch>}},
    {"Layer",          Layers()},
};
// clang-format on

} // namespace

constinit const KRecordBody kMeshBody = GeometryBody<kMeshFields>();
constinit const KRecordBody kSubdivBody = BodyOf<kSubdivFields>();
constinit const KRecordBody kPatchBody = GeometryBody<kPatchFields>();

} // namespace nyxsdk_cm_infra
