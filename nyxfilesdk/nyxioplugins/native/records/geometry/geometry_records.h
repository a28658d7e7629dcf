#pragma once

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/vector_turn.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"

#include <cstring>
#include <optional>

namespace nyxsdk_cm_infra
{

class KNyxMesh;

// What the records of all geometries have.

/// An array with x, y and z of all control points and, for rational geometry, their weights. The pivot is
/// applied to them.
void WriteControlPoints(KRecordWriter& out, const char* name, const KNyxGeometry& geometry, bool withWeights);
/// Puts what such an array holds into the control points; what it lacks becomes 0, and weights 1.
void SetControlPoints(KNyxGeometry& geometry, std::span<const double> numbers, bool withWeights);
/// Whether a grid may be made for which a file gives so many points. A damaged one must not take all memory.
bool IsGridPlausible(KRecordReader& in, int uCount, int vCount, size_t givenPoints);
/// How a surface is shown, from its mode and steps.
template <class T>
void SetDisplay(T& surface, KNyxGeometry::ESurfaceMode mode, int uStep, int vStep)
{
    surface.SetSurfaceMode(mode);
    surface.SetStep(uStep, vStep);
}

/// Whether a surface of so many points may be shown in such steps. A few bytes must not ask whoever converts
/// it for a mesh of gigabytes.
bool AreStepsPlausible(KRecordReader& in, int uStep, int vStep, int pointCount);
/// To be read when the steps and the points are there. Steps that are too fine become the usual ones.
template <class T>
void CheckSteps(KRecordReader& in, const char*, T& surface)
{
    if (AreStepsPlausible(in, surface.GetUStep(), surface.GetVStep(), surface.GetControlPointsCount()))
        return;
    surface.SetStep(0, 0);
    in.AddNotice(KString("The steps of the surface \"") + surface.GetName() + "\" are too fine for its size");
}

/// Files hold the points behind the pivot, and the vectors that belong to them. None where these stay.
inline std::optional<KVectorTurn> GetPivotTurn(const KNyxGeometry& geometry,
                                               KVectorTurn::EKind kind = KVectorTurn::eNormals)
{
    KNyxXMatrix pivot;
    KgeMatrixSetT(geometry.GetPivot(pivot), KNyxVector4(0, 0, 0));
    return pivot == KNyxXMatrix() ? std::nullopt : std::optional(KVectorTurn(pivot, kind));
}

/// An array of an element, with so many numbers of each value.
void WriteElementValues(KRecordWriter& out, const char* name, const KNyxLayerElementArray& array,
                        int size = 1);
/// Fills the array of a new element, and returns its count. The components that files don't hold are 0.
int ReadElementValues(KRecordReader& in, const char* name, KNyxLayerElementArray& array, int size = 1);
/// The group of each polygon: that of an element by polygon or, where these are all the same, its own. Empty
/// when all are in group 0 or in none.
std::vector<int> GetPolygonGroups(const KNyxMesh& mesh);
/// One for each polygon. The last one also holds for all behind it.
void SetPolygonGroups(KNyxMesh& mesh, std::span<const int> groups);
/// The layers with their elements.
void WriteLayers(KRecordWriter& out, KNyxGeometry& geometry);
void ReadLayers(KRecordReader& in, KNyxGeometry& geometry);
/// The layers and the control points must be complete.
void WriteShapes(KRecordWriter& out, KNyxGeometry& geometry);
/// Replaces the shapes.
void ReadShapes(KRecordReader& in, KNyxGeometry& geometry);
/// Older files tell a skin inside of the geometry.
void ReadLinks(KRecordReader& in, KNyxGeometry& geometry);

// What the early layout has in place of layers, for a geometry inside its model.

/// Its first records: materials, textures, links, shapes and further layers.
void WriteEarlyGeometry(KRecordWriter& out, KNyxGeometry& geometry);
/// Those behind the points of a mesh: its normals, and where its materials and textures lie.
void WriteEarlyShading(KRecordWriter& out, const char*, KNyxMesh& mesh);
/// Its last records.
void WriteEarlyLayers(KRecordWriter& out, KNyxGeometry& geometry);
/// All of these but links and shapes.
void ReadEarlyLayers(KRecordReader& in, KNyxGeometry& geometry);

struct KLayersHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char*, T& geometry)
    {
        if (out.Is(eEarly5))
            return WriteEarlyLayers(out, geometry);
        WriteLayers(out, geometry);
        WriteShapes(out, geometry);
    }
    template <class T>
    static void Read(KRecordReader& in, const char*, T& geometry)
    {
        in.Is(eEarly5) ? ReadEarlyLayers(in, geometry) : ReadLayers(in, geometry);
        ReadLinks(in, geometry);
        ReadShapes(in, geometry);
    }
};
/// The row of a table that stands for all these records.
constexpr KAccessMaker<KLayersHelper> Layers() { return {}; }

inline bool HasControlPoints(const KNyxGeometry& geometry) { return geometry.GetControlPointsCount() > 0; }

/// The properties and, for geometries that have anything, the records of a table.
template <const auto& Fields, auto HasContent, class Here = decltype([] {})>
constexpr KRecordBody GeometryBody()
{
    using T = typename std::remove_cvref_t<decltype(Fields[0])>::KOwner;
    return {[](KRecordWriter& out, KNyxObject& object) {
                T& geometry = static_cast<T&>(object);
                KPropertiesHelper::Write(out, kProperties, geometry);
                // Scenes leave out the whole object instead.
                if (!out.GetScene() && !out.mOptions.model)
                    return out.Put("TypeFlags", "Null");
                const KLoadedContent content(geometry);
                if (!HasContent(geometry))
                    return;
                if (out.Is(eEarly5))
                    WriteEarlyGeometry(out, geometry);
                WriteFields(out, Fields, geometry);
            },
            [](KRecordReader& in, KNyxObject& object) {
                T& geometry = static_cast<T&>(object);
                KPropertiesHelper::Read(in, kProperties, geometry);
                geometry.ClearLayers(); // of what it was made from
                const KOutsideOwnBody outside(in);
                ReadFields(in, Fields, geometry);
                return true;
            }};
}
template <const auto& Fields, class Here = decltype([] {})>
constexpr KRecordBody GeometryBody()
{
    return GeometryBody<Fields, HasControlPoints, Here>();
}

} // namespace nyxsdk_cm_infra
