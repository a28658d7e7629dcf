#include "nyxfilesdk/nyxioplugins/dxf/dxf_writer.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/nyxioplugins/common/baked_mesh.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/nyxioplugins/common/material_values.h"
#include "nyxfilesdk/nyxioplugins/common/notices.h"
#include "nyxfilesdk/nyxioplugins/common/scratch_geometries.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_colors.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_formats.h"
#include "nyxfilesdk/nyxioplugins/dxf/dxf_groups.h"
#include "nyxfilesdk/objects/missing_content.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

#include <numeric>

namespace nyxsdk_cm_infra
{

namespace
{

using namespace dxf;
using Element = KNyxLayerElement;
using Material = KNyxSurfaceMaterial;

// clang-format off
constexpr const char* kHeader =
    "  0\nSECTION\n  2\nHEADER\n"
    "  9\n$DRAFVER\n  1\nAC1008\n"
    "  9\n$UCSORG\n 10\n0.0\n 20\n0.0\n 30\n0.0\n"
    "  9\n$UCSXDIR\n 10\n1.0\n 20\n0.0\n 30\n0.0\n"
    "  9\n$TILEMODE\n 70\n   1\n"
    "  9\n$UCSYDIR\n 10\n0.0\n 20\n1.0\n 30\n0.0\n"
    "  0\nENDSEC\n";
constexpr const char* kLineTypes =
    "  0\nTABLE\n  2\nLTYPE\n 70\n   1\n"
    "  0\nLTYPE\n  2\nCONTINUOUS\n 70\n   64\n  3\nSolid line\n 72\n   65\n 73\n   0\n 40\n0.0\n"
    "  0\nENDTAB\n";
// clang-format on
constexpr std::string_view kOrigin = " 10\n0.0\n 20\n0.0\n 30\n0.0\n";
constexpr int kNoColor = 0;
constexpr size_t kMostParts = 32767; // of each kind in a polyface mesh: other programs number them in 16 bits
constexpr size_t kLongestName = 31;  // of a layer, in other programs

int GetColor(const Material* material)
{
    if (!material)
        return kNoColor;
    return KNyxWriterDxf::GetACIFromColor(FindMainColor(*material).value_or(KDxfColor(0, 0, 0)));
}

/// That of the material which the geometry names for all its polygons, else that of the node's last one.
int GetNodeColor(const KNyxNode& node, const KNyxGeometry& geometry)
{
    const KNyxLayerElementMaterial* element = FindMaterials(geometry);
    const Material* material = nullptr;
    const bool isIndexed = element && element->UsesIndexArray();
    if (element && element->GetMappingMode() == Element::eAllSame &&
        (isIndexed || element->WasGivenMaterials())) {
        const std::vector<Material*> materials = GetShownMaterials(element, node);
        const KNyxLockedArray<const int> indices(element->GetIndexArray());
        const int index = !isIndexed ? 0 : indices.empty() ? -1 : indices[0];
        if (size_t(index) < materials.size())
            material = materials[size_t(index)];
    }
    return GetColor(material ? material : node.GetSrcObject<Material>(node.GetMaterialCount() - 1));
}

class KDrawingWriter
{
public:
    KDrawingWriter(KTextWriter& out, KMeshBaker& baker, bool hasDxfAxes)
        : mOut(out), mBaker(baker), mHasDxfAxes(hasDxfAxes)
    {}
    void Write(KNyxNode& root);
    KString DescribeLosses() const { return mLostTextures.GetLine(); }

private:
    using KPolygon = KBakedMesh::KPolygon;

    struct KLayer
    {
        KString name;
        int color;
    };

    /// What one record holds.
    struct KPolyface
    {
        std::vector<int> points; // of the mesh
        std::vector<KPolygon> polygons = {};
        std::vector<int> corners = {}; // places among these points
    };
    struct KColors
    {
        std::vector<int> ofPoints; // may be empty
        std::vector<int> ofLooks;
    };

    void WriteLayerTable(KNyxNode& root);
    KString MakeLayerName(const KNyxNode& node);
    void WriteMesh(KNyxNode& node, const KLayer& layer, KBakedMesh& mesh);
    /// For a mesh with too many points or polygons. Those points that no polygon has come last.
    void WritePieces(const KLayer& layer, KBakedMesh& mesh, const KColors& colors);
    void WritePolyface(const KLayer& layer, const KBakedMesh& mesh, const KColors& colors,
                       const KPolyface& polyface);
    void BeginRecord(std::string_view type, const KLayer& layer, int color);

    void WriteCode(int code) { mOut << (code < 10 ? std::string_view("  ") : " ") << code << '\n'; }
    void WriteCoordinate(int code, double value)
    {
        WriteCode(code);
        mOut.PutPrecise(value) << '\n';
    }
    template <class Value>
    void WritePair(int code, const Value& value)
    {
        WriteCode(code);
        if constexpr (std::is_integral_v<Value>)
            mOut << std::string_view("   ");
        mOut << value << '\n';
    }

    KTextWriter& mOut;
    KMeshBaker& mBaker;
    const bool mHasDxfAxes; // of the scene; else its y becomes the z of the drawing
    KUniqueNames mNames;
    std::unordered_map<const KNyxNode*, KLayer> mLayers;
    std::set<const Material*> mMaterials;
    KNotice mLostTextures{kLostTexturesText};
};

void KDrawingWriter::Write(KNyxNode& root)
{
    mOut << "999\n" << kOwnWriter << '\n' << kHeader << "  0\nSECTION\n  2\nTABLES\n";
    if (root.GetChildCount() > 0 || root.GetGeometry()) {
        mOut << kLineTypes;
        WriteLayerTable(root);
    }
    mOut << "  0\nENDSEC\n  0\nSECTION\n  2\nBLOCKS\n  0\nENDSEC\n  0\nSECTION\n  2\nENTITIES\n";
    KBakedMesh mesh;
    for (KNyxNodeWalk walk(root); KNyxNode* node = mOut.IsGood() ? walk.Next() : nullptr;) {
        if (node->GetNodeAttribute() && mBaker.Bake(*node, node->GetGlobalFromDefaultTake(), mesh))
            WriteMesh(*node, mLayers[node], mesh);
    }
    mOut << "  0\nENDSEC\n  0\nEOF\n";
}

void KDrawingWriter::WriteLayerTable(KNyxNode& root)
{
    mOut << "  0\nTABLE\n  2\nLAYER\n";
    WritePair(eFlags, root.GetChildCount(true) + (root.GetGeometry() ? 1 : 0));
    for (KNyxNodeWalk walk(root); KNyxNode* node = walk.Next();) {
        auto* geometry = KNyxCast<KNyxGeometry>(node->GetNodeAttribute());
        if (!geometry)
            continue;
        const KLoadedContent content(*geometry);
        if (!KScratchGeometries().GetMesh(*geometry))
            continue;
        for (int i = 0; const Material* material = node->GetSrcObject<Material>(i); ++i) {
            if (mMaterials.insert(material).second)
                NoteOtherTextures(*material, 0, mLostTextures);
        }
        NoteLayerTextures(*geometry, nullptr, mLostTextures);
        const KLayer& layer = mLayers[node] = {MakeLayerName(*node), GetNodeColor(*node, *geometry)};
        WritePair(eType, "LAYER");
        WritePair(eName, layer.name);
        WritePair(eFlags, 0);
        // A layer is hidden by the sign of its color. Other programs refuse a drawing with the color 0 here.
        const int color = layer.color == kNoColor ? kPlainColor : layer.color;
        WritePair(eColor, node->GetVisibility() ? color : -color);
        WritePair(eLineType, "CONTINUOUS");
    }
    WritePair(eType, "ENDTAB");
}

/// Other programs refuse a drawing whose layers have other letters in their names, long names or none, or one
/// name twice. Renaming leaves the colons of namespaces, and does not reach the objects of other documents.
KString KDrawingWriter::MakeLayerName(const KNyxNode& node)
{
    KString name = *node.GetName() ? node.GetName() : "0";
    auto isRefused = [](char c) {
        return !IsAsciiLetter(c) && !IsAsciiDigit(c) && c != '_' && c != '-' && c != '$';
    };
    std::replace_if(name.Buffer(), name.Buffer() + name.GetLen(), isRefused, '_');

    KString unique = name.Left(kLongestName);
    if (!mNames.Find(unique, KUniqueNames::eAnyCase)) {
        mNames.Add(unique);
        return unique;
    }
    size_t length = kLongestName - 2; // leaves room for "_1"
    do
        unique = mNames.AddNumbered(name.Left(length--) + "_", "", KUniqueNames::eAnyCase);
    while (unique.GetLen() > kLongestName);
    return unique;
}

void KDrawingWriter::BeginRecord(std::string_view type, const KLayer& layer, int color)
{
    WritePair(eType, type);
    WritePair(eLayer, layer.name);
    if (color != kNoColor)
        WritePair(eColor, color);
}

void KDrawingWriter::WriteMesh(KNyxNode& node, const KLayer& layer, KBakedMesh& mesh)
{
    const auto* geometry = KNyxCast<KNyxGeometry>(node.GetNodeAttribute());
    if (!geometry)
        return; // a host has ended it
    const KLoadedContent content(*geometry);
    const KNyxLayerElementMaterial* element = FindMaterials(*geometry);
    const auto mapping = element ? element->GetMappingMode() : Element::eNoMapping;
    const bool hasIndices = element && element->UsesIndexArray();

    KColors colors;
    if (const KNyxMesh* own = node.GetMesh(); own && hasIndices && mapping == Element::eByControlPoint) {
        std::vector<int> ofMaterials;
        for (const Material* material : GetShownMaterials(element, node))
            ofMaterials.push_back(GetColor(material));
        const KCornerEntries entries(*own, *element, int(ofMaterials.size()));
        for (int i = 0; i < int(mesh.points.size()); ++i) {
            const int material = entries.FindForPart(i);
            colors.ofPoints.push_back(material >= 0 ? ofMaterials[size_t(material)] : kNoColor);
        }
    }
    for (const KBakedMesh::KLook& look : mesh.looks)
        colors.ofLooks.push_back(mapping == Element::eByPolygon ? GetColor(look.material) : layer.color);

    if (std::max(mesh.points.size(), mesh.polygonCount) > kMostParts)
        return WritePieces(layer, mesh, colors);
    mesh.NextPolygons();
    KPolyface whole{std::vector<int>(mesh.points.size()), mesh.polygons};
    std::iota(whole.points.begin(), whole.points.end(), 0);
    std::ranges::transform(mesh.corners, std::back_inserter(whole.corners), &KBakedMesh::KCorner::point);
    WritePolyface(layer, mesh, colors, whole);
}

void KDrawingWriter::WritePieces(const KLayer& layer, KBakedMesh& mesh, const KColors& colors)
{
    KPolyface piece;
    std::vector<int> places(mesh.points.size(), -1); // in the piece
    std::vector<bool> isWritten(mesh.points.size());
    auto write = [&] {
        WritePolyface(layer, mesh, colors, piece);
        for (int point : piece.points)
            places[size_t(point)] = -1;
        piece = {};
    };
    while (mesh.NextPolygons()) {
        for (const KPolygon& polygon : mesh.polygons) {
            if (piece.polygons.size() == kMostParts || piece.points.size() + polygon.size > kMostParts)
                write();
            piece.polygons.push_back({piece.corners.size(), polygon.size, polygon.look});
            for (const KBakedMesh::KCorner& corner : mesh.GetCorners(polygon)) {
                int& place = places[size_t(corner.point)];
                if (place < 0) {
                    place = int(piece.points.size());
                    piece.points.push_back(corner.point);
                    isWritten[size_t(corner.point)] = true;
                }
                piece.corners.push_back(place);
            }
        }
    }
    if (!piece.polygons.empty())
        write();
    for (int point = 0; point < int(isWritten.size()); ++point) {
        if (!isWritten[size_t(point)])
            piece.points.push_back(point);
        if (piece.points.size() == kMostParts)
            write();
    }
    if (!piece.points.empty())
        write();
}

void KDrawingWriter::WritePolyface(const KLayer& layer, const KBakedMesh& mesh, const KColors& colors,
                                   const KPolyface& polyface)
{
    BeginRecord("POLYLINE", layer, layer.color);
    WritePair(eHasVertices, 1);
    mOut << kOrigin;
    WritePair(eFlags, kPolyface);
    WritePair(ePointCount, polyface.points.size());
    WritePair(eFaceCount, polyface.polygons.size());
    for (int i : polyface.points) {
        const KNyxVector4& point = mesh.points[size_t(i)];
        BeginRecord("VERTEX", layer, colors.ofPoints.empty() ? kNoColor : colors.ofPoints[size_t(i)]);
        WriteCoordinate(eX, point[0]);
        WriteCoordinate(eY, mHasDxfAxes ? point[1] : 0 - point[2]);
        WriteCoordinate(eZ, mHasDxfAxes ? point[2] : point[1]);
        WritePair(eFlags, kPointVertex);
    }
    for (const KPolygon& polygon : polyface.polygons) {
        BeginRecord("VERTEX", layer, colors.ofLooks[size_t(polygon.look)]);
        mOut << kOrigin;
        WritePair(eFlags, kFaceVertex);
        const int* last = &polyface.corners[polygon.firstCorner + size_t(polygon.size) - 1];
        for (int i = 0; i < polygon.size; ++i)
            WritePair(eFirstCorner + i, last[-i] + 1);
    }
    WritePair(eType, "SEQEND");
}

} // namespace

KNyxWriter* CreateWriterDxf(KNyxSdkManager& manager, KNyxExporter&, int, int pluginId)
{
    return new KNyxWriterDxf(manager, pluginId);
}

bool KNyxWriterDxf::PreprocessScene(KNyxScene& scene)
{
    // The message has the names that the user knows, so it's made before they change.
    KNotice names("Cut to 31 letters: names of layers");
    if (KNyxNode* root = scene.GetRootNode()) {
        for (KNyxNodeWalk walk(*root); const KNyxNode* node = walk.Next();) {
            if (node->GetGeometry() && KString::ViewOf(node->GetName()).size() > kLongestName)
                names.Add(node->GetName());
        }
    }
    mMessage += names.GetLine();
    return KTextFormatWriter::PreprocessScene(scene);
}

bool KNyxWriterDxf::WriteNodes(KNyxNode& root)
{
    const KMissingContent missingContent;
    const KNyxIOSettings& settings = KNyxIOSettings::IOSettingsRef();
    const bool deforms = settings.GetBoolProp("Export|AdvOptGrp|Dxf|Deformation", true);
    const bool triangulates = settings.GetBoolProp("Export|AdvOptGrp|Dxf|Triangulate", true);
    KMeshBaker baker(deforms ? KMeshBaker::eDeformed : KMeshBaker::eUndeformed, triangulates ? 3 : 4,
                     mMessage);
    baker.LeaveOutNormals();
    const KNyxScene& scene = *root.GetScene();
    KDrawingWriter drawing(*mOut, baker, HasDxfAxes(scene));
    drawing.Write(root);
    mMessage += drawing.DescribeLosses() + (HasDxfAxes(scene) ? KString() : DescribeLostAxes(scene));
    // The old file does not give way to one that lacks something.
    KMemoryReserve::Checkpoint();
    if (missingContent.IsAny())
        return Fail(eUnidentifiedError, KMissingContent::kText);
    return mOut->Finish() || Fail(eOutOfDiskSpace, mOut->GetRefusal());
}

} // namespace nyxsdk_cm_infra
