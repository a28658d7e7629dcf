#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/math/geometry.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"

// Meshes, and their copies that stand for shapes.

namespace nyxsdk_cm_infra
{
namespace
{

using Element = KNyxLayerElement;
using Output = KColladaOutput;

template <class Value, size_t kCount>
void WriteValues(Output& out, const KString& id, Output::EArray kind, const Element& element)
{
    const KNyxLockedArray<const Value> values(element.GetDirectArray());
    out.Source(id, kind, values.size(),
               [&](size_t i) { return std::span(reinterpret_cast<const double*>(&values[i]), kCount); });
}

struct KInputKind
{
    Element::ELayerElementType type;
    const char* semantic;
    const char* suffix;
    const char* name; // in warnings
    Output::EArray array;
    void (*write)(Output&, const KString&, Output::EArray, const Element&);
};

// clang-format off
constexpr KInputKind kInputKinds[] = {
    {Element::eNormals,      "NORMAL",   "-lib-Normal",       "normals",       Output::eVectors, WriteValues<KNyxVector4, 3>},
    {Element::eUVs,          "TEXCOORD", "-lib-UV",           "UVs",           Output::eUVs,     WriteValues<KNyxVector2, 2>},
    {Element::eVertexColors, "COLOR",    "-lib-VertexColors", "vertex colors", Output::eColors,  WriteValues<KNyxColor, 4>},
};
// clang-format on

const Element* FindElement(const KNyxLayerContainer& container, int layer, Element::ELayerElementType type)
{
    return container.GetLayer(layer) ? container.GetLayer(layer)->GetLayerElementOfType(type) : nullptr;
}

bool IsLaidOutAlike(const Element& a, const Element& b)
{
    return a.GetMappingMode() == b.GetMappingMode() && a.UsesIndexArray() == b.UsesIndexArray() &&
           a.GetDirectArray().GetCount() == b.GetDirectArray().GetCount();
}

} // namespace

/// Sorts the polygons of a mesh by material, and writes them for the mesh itself or for one of its shapes.
class KColladaExport::KMeshWriter
{
public:
    KMeshWriter(const KGeometry& geometry, Output& out, bool triangulates)
        : mGeometry(geometry), mMesh(*geometry.mesh), mOut(out), mTriangulates(triangulates)
    {
        SortPolygons();
    }

    int GetLeftOutCount() const { return mLeftOut; }
    /// Without a shape it also reports the elements that are left out.
    void Write(const KString& name, const KNyxShape* shape, const KColladaReport& report);

private:
    struct KList
    {
        int first = -1;
        int64_t count = 0; // as written
    };
    struct KInput
    {
        KInput(const KInputKind& inputKind, int inputLayer, const Element& values, const KNyxMesh& mesh)
            : kind(inputKind), layer(inputLayer), element(values), entries(mesh, values)
        {}
        KString GetId(const KString& name) const { return name + kind.suffix + layer; }

        const KInputKind& kind;
        int layer;
        const Element& element;
        KCornerEntries entries;
    };

    void SortPolygons();
    bool ReachesAllCorners(const Element& element) const;
    void ListInputs(const KNyxShape* shape, const KColladaReport& report);
    void WritePolygons(const KString& name, const KMaterial* material, std::span<const KList> lists);
    void WritePolygon(int polygon);

    static constexpr int kLeftOut = -2;

    const KGeometry& mGeometry;
    const KNyxMesh& mMesh;
    Output& mOut;
    bool mTriangulates;
    std::vector<KList> mLists; // by material, and one for those without
    std::vector<int> mNext;    // of each polygon in its list; -1 for the last
    int mLeftOut = 0;
    std::deque<KInput> mInputs;
    std::vector<int> mCorners; // of the triangles of one polygon
};

void KColladaExport::KMeshWriter::SortPolygons()
{
    const int ownCount = int(mGeometry.materials.size()) - mGeometry.madeCount;
    std::optional<KCornerEntries> materials, textures;
    if (const Element* element = FindElement(mMesh, 0, Element::eMaterials))
        materials.emplace(mMesh, *element, ownCount);
    if (mGeometry.madeCount > 0)
        textures.emplace(mMesh, *FindElement(mMesh, 0, Element::eDiffuseTextures),
                         int(mGeometry.madeByTexture.size()));
    auto findList = [&](int polygon, int vertex) {
        const int texture = textures ? textures->Find(polygon, vertex) : -1;
        if (texture >= 0 && mGeometry.madeByTexture[size_t(texture)] >= 0)
            return mGeometry.madeByTexture[size_t(texture)];
        const int own = materials ? materials->Find(polygon, vertex) : 0;
        return mGeometry.madeCount + (own < 0 ? ownCount : own);
    };

    mLists.resize(mGeometry.materials.size() + 1);
    mNext.assign(size_t(mMesh.GetPolygonCount()), kLeftOut);
    const int* points = mMesh.GetPolygonVertices();
    auto isPoint = [count = unsigned(mMesh.GetControlPointsCount())](int point) {
        return unsigned(point) < count;
    };
    for (int polygon = mMesh.GetPolygonCount(); polygon-- > 0;) {
        const int first = mMesh.GetPolygonIndex(polygon), size = mMesh.GetPolygonSize(polygon);
        if (size < (mTriangulates ? 3 : 1) || !std::all_of(points + first, points + first + size, isPoint)) {
            ++mLeftOut;
            continue;
        }
        KList& list = mLists[size_t(findList(polygon, first))];
        mNext[size_t(polygon)] = std::exchange(list.first, polygon);
        list.count += mTriangulates ? size - 2 : 1;
    }
}

bool KColladaExport::KMeshWriter::ReachesAllCorners(const Element& element) const
{
    const KCornerEntries entries(mMesh, element);
    for (int polygon = 0; polygon < mMesh.GetPolygonCount(); ++polygon) {
        const int first = mMesh.GetPolygonIndex(polygon);
        const int size = mNext[size_t(polygon)] == kLeftOut ? 0 : mMesh.GetPolygonSize(polygon);
        for (int vertex = first; vertex < first + size; ++vertex) {
            if (entries.Find(polygon, vertex) < 0)
                return false;
        }
    }
    return true;
}

void KColladaExport::KMeshWriter::ListInputs(const KNyxShape* shape, const KColladaReport& report)
{
    mInputs.clear();
    for (int layer = 0; layer < mMesh.GetLayerCount(); ++layer) {
        for (const KInputKind& kind : kInputKinds) {
            const Element* element = FindElement(mMesh, layer, kind.type);
            if (!element)
                continue;
            if (!ReachesAllCorners(*element)) {
                if (!shape)
                    report.Warning("layer element type not supported for ", kind.name, ": ",
                                   int(element->GetMappingMode()));
                continue;
            }
            const Element* own =
                shape && kind.type == Element::eNormals ? FindElement(*shape, layer, kind.type) : nullptr;
            const bool isOwn = own && IsLaidOutAlike(*own, *element) && ReachesAllCorners(*own);
            mInputs.emplace_back(kind, layer, isOwn ? *own : *element, mMesh);
        }
    }
}

void KColladaExport::KMeshWriter::Write(const KString& name, const KNyxShape* shape,
                                        const KColladaReport& report)
{
    ListInputs(shape, report);
    mOut.Open("geometry").Set("id", name, "-lib").Set("name", name, "Mesh").Open("mesh");
    const KNyxVector4* points = mMesh.GetControlPoints();
    const KNyxVector4* shapePoints = shape ? shape->GetControlPoints() : nullptr;
    const size_t shapeCount = shape ? size_t(shape->GetControlPointsCount()) : 0;
    mOut.Source(name + "-lib-Position", Output::eVectors, size_t(mMesh.GetControlPointsCount()),
                [&](size_t i) { return std::span(&(i < shapeCount ? shapePoints : points)[i][0], 3); });
    for (const KInputKind& kind : kInputKinds) {
        for (const KInput& input : mInputs) {
            if (&input.kind == &kind)
                kind.write(mOut, input.GetId(name), kind.array, input.element);
        }
    }
    mOut.Open("vertices").Set("id", name, "-lib-Vertex").Input("POSITION", name + "-lib-Position");
    mOut.Close();

    // A shape has no materials, but its corners stand in the order of the mesh's.
    const size_t materialCount = shape ? 0 : mGeometry.materials.size();
    for (size_t i = 0; i < materialCount; ++i)
        WritePolygons(name, mGeometry.materials[i], {&mLists[i], 1});
    if (materialCount == 0 || mLists.back().count > 0)
        WritePolygons(name, nullptr, std::span(mLists).subspan(materialCount));
    mOut.Close(2);
    mInputs.clear();
}

void KColladaExport::KMeshWriter::WritePolygons(const KString& name, const KMaterial* material,
                                                std::span<const KList> lists)
{
    int64_t count = 0;
    for (const KList& list : lists)
        count += list.count;
    mOut.Open("polygons");
    if (material)
        mOut.Set("material", material->id);
    mOut.Set("count", count).Input("VERTEX", name + "-lib-Vertex", 0);
    for (int offset = 0; const KInput& input : mInputs) {
        const bool hasSet = input.layer > 0 || input.kind.type != Element::eNormals;
        mOut.Input(input.kind.semantic, input.GetId(name), ++offset, hasSet ? input.layer : Output::kNone);
    }
    for (const KList& list : lists) {
        for (int polygon = list.first; polygon >= 0; polygon = mNext[size_t(polygon)])
            WritePolygon(polygon);
    }
    mOut.Close();
}

void KColladaExport::KMeshWriter::WritePolygon(int polygon)
{
    const int first = mMesh.GetPolygonIndex(polygon), size = mMesh.GetPolygonSize(polygon);
    const int* points = mMesh.GetPolygonVertices();
    auto write = [&](int count, auto getCorner) {
        KTextWriter& text = mOut.Open("p").Content();
        for (int i = 0; i < count; ++i) {
            const int vertex = first + getCorner(i);
            (i > 0 ? text << ' ' : text) << points[vertex];
            for (const KInput& input : mInputs)
                text << ' ' << input.entries.Find(polygon, vertex);
        }
        mOut.Close();
    };
    if (!mTriangulates || size == 3)
        return write(size, std::identity());
    mCorners.resize(3 * size_t(size - 2));
    KTriangulation(mCorners.data(), size);
    for (size_t triangle = 0; triangle < mCorners.size(); triangle += 3)
        write(3, [&](int i) { return mCorners[triangle + size_t(i)]; });
}

bool KColladaExport::PlanGeometry(KNode& node)
{
    KNyxGeometry* source = node.node->GetGeometry();
    if (source) {
        const KLoadedContent content(*source);
        if (const KNyxMesh* mesh = source->ContentIsLoaded() ? mScratch.GetMesh(*source) : nullptr) {
            node.geometry = KGeometry{source, mesh};
            PlanSkin(node);
            return PlanMaterials(node);
        }
        if (source->GetAttributeType() == KNyxNodeAttribute::eNurbsSurface) {
            Lose("surfaces that can't be sampled", *node.node);
            return true;
        }
    }
    return Fail("Could not get mesh for node ", node.id);
}

void KColladaExport::ExportGeometry(const KNode& node)
{
    if (!node.geometry)
        return;
    const KNyxMesh& mesh = *node.geometry->mesh;
    const KLoadedContent content(mesh);
    if (!mesh.ContentIsLoaded())
        return void(Fail("Could not get mesh for node ", node.id));
    WarnOfLayers(node);
    KMeshWriter writer(*node.geometry, mOut, mTriangulate);
    if (writer.GetLeftOutCount() > 0)
        mReport.Warning("Could not export ", writer.GetLeftOutCount(),
                        " polygon(s) with a missing point or too few corners (node ", node.id, ")");
    writer.Write(node.id, nullptr, mReport);
}

void KColladaExport::ExportMorphTargets(const KNode& node)
{
    if (!node.geometry || node.geometry->targetNames.empty() || !mFailure.IsEmpty())
        return;
    const KNyxMesh& mesh = *node.geometry->mesh;
    const KLoadedContent content(mesh);
    if (!mesh.ContentIsLoaded())
        return void(Fail("Could not get mesh for node ", node.id));
    KMeshWriter writer(*node.geometry, mOut, mTriangulate);
    for (int i = 0; const KString& name : node.geometry->targetNames) {
        const KNyxShape& shape = *mesh.GetShape(i++);
        const KLoadedContent shapeContent(shape);
        if (!shape.ContentIsLoaded())
            Fail("Could not get mesh for node ", name);
        writer.Write(name, &shape, mReport);
    }
}

} // namespace nyxsdk_cm_infra
