/*
 * Describes meshes and patches to the record system as tables of named fields, where an entry
 * pairs a function that writes a record with one that reads it back. GeometryBody and BodyOf turn
 * the tables into the record bodies at the end, which are all that other code sees. On writing,
 * the pivot is worked into the control points, so what is read back is already moved. On reading,
 * the record that sizes a shape has to come before those that fill it: patch points go into the
 * control points that the dimensions made.
 */
#include "nyxfilesdk/nyxioplugins/native/geometry_records.h"
#include "nyxfilesdk/geometry/mesh.h"
#include "nyxfilesdk/geometry/patch.h"

// Geometry.

namespace nyxsdk_cm_infra
{
namespace
{

// For geometry that has nothing here but its properties: the NURBS kinds and the boundary share
// it.
constexpr KField<KNyxObject> kPlainFields[] = {{kProperties, Properties()}};

/// An array with x, y and z of all control points and, for rational geometry, their weights. The pivot is
/// applied to them.
void WriteControlPoints(KRecordWriter& out, const char* name, KNyxGeometry& geometry, bool withWeights)
{
    // Only the fourth number differs, so this is both how many numbers a point gives and how far
    // they are apart in the packed array.
    const int size = withWeights ? 4 : 3;
    const size_t count = size_t(geometry.GetControlPointsCount());
    const KNyxVector4* points = geometry.GetControlPoints();
    KNyxXMatrix pivot;
    // Without a pivot the points can go out straight from the geometry. The stride of a whole
    // vector lets the writer skip the fourth number when no weights are wanted.
    if (geometry.GetPivot(pivot) == KNyxXMatrix()) {
        out.PutNumbers(name, &(*points)[0], count, size, sizeof *points);
        return;
    }
    std::vector<double> moved;
    moved.reserve(count * size_t(size));
    for (size_t i = 0; i < count; ++i) {
        // The pivot moves the position only. The weight is therefore taken from the original
        // point, not from the product.
        const KNyxVector4 point = pivot.MultT(points[i]);
        moved.insert(moved.end(), {point[0], point[1], point[2]});
        if (withWeights)
            moved.push_back(points[i][3]);
    }
    out.PutNumbers(name, moved.data(), count, size);
}

// Meshes

void WriteVertices(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    WriteControlPoints(out, name, mesh, false);
}

// Three numbers make a point, and a rest that doesn't fill one is dropped: 7 numbers give 2
// points. The array has to be sized before its pointer is fetched.
void ReadVertices(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    std::span<const double> numbers = in.GetNumbers<double>(name);
    mesh.InitControlPoints(int(numbers.size() / 3));
    KNyxVector4* points = mesh.GetControlPoints();
    for (size_t i = 0; i < numbers.size() / 3; ++i)
        points[i].Set(numbers[3 * i], numbers[3 * i + 1], numbers[3 * i + 2], 0);
}

/// The control points of all corners, that of a polygon's last one as its complement.
void WritePolygons(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    // A copy, since the marks for the ends of polygons are for the file and must not get into the
    // mesh.
    std::vector<int> corners(mesh.GetPolygonVertices(),
                             mesh.GetPolygonVertices() + mesh.GetPolygonVertexCount());
    for (const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        // For the corners 0, 1, 2 the record gets 0, 1, -3, as 2 ^ -1 is -3. An empty polygon has
        // to be passed over: its index would lead to the last corner of the one before and flip
        // that.
        if (polygon.mSize > 0)
            corners[size_t(polygon.mIndex + polygon.mSize - 1)] ^= -1;
    }
    out.PutNumbers(name, corners.data(), corners.size());
}

// The numbers go on as they stand, with the complements that end the polygons still in them.
void ReadPolygons(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    mesh.SetPolygons(in.GetNumbers<int>(name));
}

void WriteEdges(KRecordWriter& out, const char* name, KNyxMesh& mesh)
{
    out.PutNumbers(name, mesh.GetMeshEdges().data(), mesh.GetMeshEdges().size());
}

// The count is set first, so that the mesh has a place for each index that follows. An empty
// record leaves no edges.
void ReadEdges(KRecordReader& in, const char* name, KNyxMesh& mesh)
{
    std::span<const int> edges = in.GetNumbers<int>(name);
    mesh.SetMeshEdgeCount(int(edges.size()));
    for (size_t i = 0; i < edges.size(); ++i)
        mesh.SetMeshEdge(int(i), edges[i]);
}

constexpr KField<KNyxMesh> kMeshFields[] = {
    {"Vertices", {WriteVertices, ReadVertices}},
    {"PolygonVertexIndex", {WritePolygons, ReadPolygons}},
    {"Edges", {WriteEdges, ReadEdges}},
    {"Layer", Layers()},
};

// Patches

constexpr KWord kPatchTypes[] = {{KNyxPatch::eLinear, "Linear"},
                                 {KNyxPatch::eBezier, "Bezier"},
                                 {KNyxPatch::eBezierQuadric, "BezierQuadric"},
                                 {KNyxPatch::eCardinal, "Cardinal"},
                                 {KNyxPatch::eBSpline, "BSpline"}};

// Writes the word for U before that for V. The table gives this record no reader, because
// ReadPatchDimensions fetches the words itself.
void WritePatchTypes(KRecordWriter& out, const char* name, KNyxPatch& patch)
{
    out.Put(name, GetWord(kPatchTypes, patch.GetPatchUType()), GetWord(kPatchTypes, patch.GetPatchVType()));
}

/// The types belong to the call that makes the control points.
void ReadPatchDimensions(KRecordReader& in, const char* name, KNyxPatch& patch)
{
    // Both words stay empty when the file has no such record, and FindWord then settles the types.
    // Without dimensions no control points are made.
    KString uType, vType;
    in.Get("PatchType", uType, vType);
    int uCount = 0, vCount = 0;
    if (in.Get(name, uCount, vCount))
        patch.InitControlPoints(uCount, KNyxPatch::EPatchType(FindWord(kPatchTypes, uType, true)), vCount,
                                KNyxPatch::EPatchType(FindWord(kPatchTypes, vType, true)));
}

// Lets one record set what takes two calls on the patch. The steps are also written to a record of
// their own, "Step".
void SetPatchDisplay(KNyxPatch& patch, KNyxPatch::ESurfaceMode mode, int uStep, int vStep)
{
    patch.SetSurfaceMode(mode);
    patch.SetStep(uStep, vStep);
}

void WritePatchPoints(KRecordWriter& out, const char* name, KNyxPatch& patch)
{
    WriteControlPoints(out, name, patch, false);
}

// The patch decides how many points there are, not the record. With 4 control points and 10
// numbers, three points are read, the fourth becomes 0, 0, 0 and the last number is dropped.
void ReadPatchPoints(KRecordReader& in, const char* name, KNyxPatch& patch)
{
    std::span<const double> numbers = in.GetNumbers<double>(name);
    KNyxVector4* points = patch.GetControlPoints();
    for (int i = 0; i < patch.GetControlPointsCount(); ++i) {
        const bool isGiven = numbers.size() >= 3;
        points[i] = isGiven ? KNyxVector4(numbers[0], numbers[1], numbers[2]) : KNyxVector4(0, 0, 0);
        // Moves on by one point. Once fewer than three numbers are left, the span becomes empty,
        // so all further points are zero too.
        numbers = numbers.subspan(isGiven ? 3 : numbers.size());
    }
}

// clang-format off
constexpr KField<KNyxPatch> kPatchFields[] = {
    {"PatchVersion",   Constant<100>()},
    {"SurfaceDisplay", Values<SetPatchDisplay, &KNyxPatch::GetSurfaceMode, &KNyxPatch::GetUStep, &KNyxPatch::GetVStep>()},
    {"PatchType",      {WritePatchTypes}},
    {"Dimensions",     Values<nullptr, &KNyxPatch::GetUCount, &KNyxPatch::GetVCount>()},
    {"Dimensions",     {nullptr, ReadPatchDimensions}},
    {"Step",           Values<&KNyxPatch::SetStep, &KNyxPatch::GetUStep, &KNyxPatch::GetVStep>()},
    {"Closed",         Values<&KNyxPatch::SetClosed, &KNyxPatch::GetUClosed, &KNyxPatch::GetVClosed>()},
    {"UCapped",        Values<&KNyxPatch::SetUCapped, &KNyxPatch::GetUCappedBottom, &KNyxPatch::GetUCappedTop>()},
    {"VCapped",        Values<&KNyxPatch::SetVCapped, &KNyxPatch::GetVCappedBottom, &KNyxPatch::GetVCappedTop>()},
    {"Points",         {WritePatchPoints, ReadPatchPoints}},
    {"Layer",          Layers()},
};
// clang-format on

} // namespace

// Being initialised at compile time, these bodies can be used by other static objects whatever the
// order of initialisation.
constinit const KRecordBody kMeshBody = GeometryBody<kMeshFields>();
constinit const KRecordBody kNurbBody = BodyOf<kPlainFields>();
constinit const KRecordBody kNurbsSurfaceBody = BodyOf<kPlainFields>();
constinit const KRecordBody kPatchBody = GeometryBody<kPatchFields>();
constinit const KRecordBody kNurbsCurveBody = BodyOf<kPlainFields>();
constinit const KRecordBody kTrimNurbsSurfaceBody = BodyOf<kPlainFields>();
constinit const KRecordBody kBoundaryBody = BodyOf<kPlainFields>();

} // namespace nyxsdk_cm_infra
