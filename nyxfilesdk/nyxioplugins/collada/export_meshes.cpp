#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/ear_clipping.h"
#include "nyxfilesdk/geometry/deformers/shape.h"
#include "nyxfilesdk/nyxioplugins/collada/export.h"
#include "nyxfilesdk/nyxioplugins/common/corner_entries.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <array>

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

/// With u and v exchanged.
void WriteSwappedUVs(Output& out, const KString& id, const Element& element)
{
    const KNyxLockedArray<const KNyxVector2> uvs(element.GetDirectArray());
    out.Source(id, Output::eUVs, uvs.size(), [&](size_t i) { return std::array{uvs[i][1], uvs[i][0]}; });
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

KColladaExport::KGeometry::ESwap KColladaExport::KGeometry::GetSwap(int layer) const
{
    int count = 0, swapped = 0;
    for (const KMaterialUse& use : materials) {
        for (size_t i = 0; i < use.uvLayers.size(); ++i) {
            const bool isUser = use.uvLayers[i] == layer;
            count += isUser;
            swapped += isUser && use.material->textures[i].image->texture->GetSwapUV();
        }
    }
    return swapped == 0 ? eNone : swapped < count ? eSome : eAll;
}

/// Sorts the polygons of a mesh by material, and writes them for the mesh itself or for one of its shapes.
class KColladaExport::KMeshWriter
{
public:
    KMeshWriter(const KGeometry& geometry, Output& out, bool triangulates)
        : mGeometry(geometry), mMesh(*geometry.mesh), mOut(out), mTriangulates(triangulates)
    {
        LeaveOutPolygons();
        ListElements();
        SortPolygons();
    }

    int GetLeftOutCount() const { return mLeftOut; }
    /// Without a shape it also reports the elements that are left out.
    void Write(const KString& name, const KNyxShape* shape, const KString& nameInScene,
               const KColladaReport& report);

private:
    struct KElement
    {
        static constexpr int kEverywhere = -1, kNowhere = -2;

        const KInputKind& kind;
        int layer;
        const Element& element;
        int gap = kEverywhere; // where some polygons lack a value: its place in KListKey::gaps
    };
    struct KListKey
    {
        size_t material;
        std::vector<bool> gaps = {}; // whether the polygons lack these elements
        auto operator<=>(const KListKey&) const = default;
    };
    struct KList
    {
        int first = -1;
        int64_t count = 0; // as written
    };
    using Lists = std::map<KListKey, KList>;
    struct KInput
    {
        KInput(const KElement& inputElement, const Element& values, const KNyxMesh& mesh)
            : kind(inputElement.kind), layer(inputElement.layer), gap(inputElement.gap), element(values),
              entries(mesh, values)
        {}
        KString GetId(const KString& name) const { return name + kind.suffix + layer; }

        const KInputKind& kind;
        int layer;
        int gap;
        const Element& element;
        KCornerEntries entries;
    };

    void LeaveOutPolygons();
    bool HasValues(int polygon, const KCornerEntries& entries) const;
    void ListElements();
    void SortPolygons();
    void ListInputs(const KNyxShape* shape, const KColladaReport& report);
    void WriteUnusedMaterials();
    void WritePolygons(const KString& name, const KMaterial* material, Lists::const_iterator begin,
                       Lists::const_iterator end);
    void WritePolygon(int polygon, std::span<const KInput* const> inputs);

    static constexpr int kLeftOut = -2;

    const KGeometry& mGeometry;
    const KNyxMesh& mMesh;
    Output& mOut;
    bool mTriangulates;
    std::vector<KElement> mElements;
    Lists mLists;              // those without a material are the last ones
    std::vector<int> mNext;    // of each polygon in its list; -1 for the last
    bool mAreTriangles = true; // all polygons, as written
    int mLeftOut = 0;
    std::deque<KInput> mInputs;
    KEarClipper mClipper;
};

void KColladaExport::KMeshWriter::LeaveOutPolygons()
{
    mNext.assign(size_t(mMesh.GetPolygonCount()), -1);
    const int* points = mMesh.GetPolygonVertices();
    auto isPoint = [count = unsigned(mMesh.GetControlPointsCount())](int point) {
        return unsigned(point) < count;
    };
    for (int polygon = 0; polygon < mMesh.GetPolygonCount(); ++polygon) {
        const int first = mMesh.GetPolygonIndex(polygon), size = mMesh.GetPolygonSize(polygon);
        if (size < (mTriangulates ? 3 : 1) || !std::all_of(points + first, points + first + size, isPoint)) {
            mNext[size_t(polygon)] = kLeftOut;
            ++mLeftOut;
        }
    }
}

bool KColladaExport::KMeshWriter::HasValues(int polygon, const KCornerEntries& entries) const
{
    const int first = mMesh.GetPolygonIndex(polygon), end = first + mMesh.GetPolygonSize(polygon);
    for (int vertex = first; vertex < end; ++vertex) {
        if (entries.Find(polygon, vertex) < 0)
            return false;
    }
    return true;
}

void KColladaExport::KMeshWriter::ListElements()
{
    int gapCount = 0;
    for (int layer = 0; layer < mMesh.GetLayerCount(); ++layer) {
        for (const KInputKind& kind : kInputKinds) {
            const Element* element = FindElement(mMesh, layer, kind.type);
            if (!element)
                continue;
            const KCornerEntries entries(mMesh, *element);
            bool hasValue = false, hasGap = false;
            for (int polygon = 0; polygon < mMesh.GetPolygonCount() && !(hasValue && hasGap); ++polygon) {
                if (mNext[size_t(polygon)] != kLeftOut)
                    (HasValues(polygon, entries) ? hasValue : hasGap) = true;
            }
            mElements.push_back({kind, layer, *element});
            if (hasGap)
                mElements.back().gap = hasValue ? gapCount++ : KElement::kNowhere;
        }
    }
}

void KColladaExport::KMeshWriter::SortPolygons()
{
    const size_t materialCount = mGeometry.materials.size();
    const Element* element = FindElement(mMesh, 0, Element::eMaterials);
    std::optional<KCornerEntries> materials;
    if (element && mGeometry.materialPlaces.empty())
        materials.emplace(mMesh, *element, int(materialCount));
    auto findMaterial = [&](int polygon) {
        const int place = !mGeometry.materialPlaces.empty() ? mGeometry.materialPlaces[size_t(polygon)]
                          : materials ? materials->Find(polygon, mMesh.GetPolygonIndex(polygon))
                                      : 0;
        return place < 0 ? materialCount : size_t(place);
    };
    std::deque<KCornerEntries> gaps;
    for (const KElement& known : mElements) {
        if (known.gap >= 0)
            gaps.emplace_back(mMesh, known.element);
    }

    KListKey key{0, std::vector<bool>(gaps.size())};
    auto list = mLists.end();
    for (int polygon = mMesh.GetPolygonCount(); polygon-- > 0;) {
        if (mNext[size_t(polygon)] == kLeftOut)
            continue;
        key.material = findMaterial(polygon);
        for (size_t i = 0; i < gaps.size(); ++i)
            key.gaps[i] = !HasValues(polygon, gaps[i]);
        if (list == mLists.end() || list->first != key)
            list = mLists.try_emplace(key).first;
        mNext[size_t(polygon)] = std::exchange(list->second.first, polygon);
        list->second.count += mTriangulates ? mMesh.GetPolygonSize(polygon) - 2 : 1;
        mAreTriangles &= mTriangulates || mMesh.GetPolygonSize(polygon) == 3;
    }
    // Without polygons, the materials are bound by empty lists.
    const bool isEmpty = mLists.empty();
    for (size_t i = 0; isEmpty && i < std::max<size_t>(materialCount, 1); ++i)
        mLists.try_emplace({i, key.gaps});
}

void KColladaExport::KMeshWriter::ListInputs(const KNyxShape* shape, const KColladaReport& report)
{
    mInputs.clear();
    for (const KElement& known : mElements) {
        if (known.gap == KElement::kNowhere) {
            if (!shape)
                report.Warning("layer element type not supported for ", known.kind.name, ": ",
                               int(known.element.GetMappingMode()));
            continue;
        }
        const Element* own = shape && known.kind.type == Element::eNormals
                                 ? FindElement(*shape, known.layer, known.kind.type)
                                 : nullptr;
        bool isOwn = own && IsLaidOutAlike(*own, known.element);
        if (isOwn) {
            const KCornerEntries entries(mMesh, *own);
            for (int polygon = 0; polygon < mMesh.GetPolygonCount() && isOwn; ++polygon)
                isOwn = mNext[size_t(polygon)] == kLeftOut || HasValues(polygon, entries);
        }
        mInputs.emplace_back(known, isOwn ? *own : known.element, mMesh);
    }
}

void KColladaExport::KMeshWriter::Write(const KString& name, const KNyxShape* shape,
                                        const KString& nameInScene, const KColladaReport& report)
{
    ListInputs(shape, report);
    mOut.Open("geometry").Set("id", name, "-lib").SetName(nameInScene, name, "Mesh").Open("mesh");
    const KNyxVector4* points = mMesh.GetControlPoints();
    const KNyxVector4* shapePoints = shape ? shape->GetControlPoints() : nullptr;
    const size_t shapeCount = shape ? size_t(shape->GetControlPointsCount()) : 0;
    mOut.Source(name + "-lib-Position", Output::eVectors, size_t(mMesh.GetControlPointsCount()),
                [&](size_t i) { return std::span(&(i < shapeCount ? shapePoints : points)[i][0], 3); });
    for (const KInputKind& kind : kInputKinds) {
        for (const KInput& input : mInputs) {
            if (&input.kind != &kind)
                continue;
            if (kind.type == Element::eUVs && mGeometry.GetSwap(input.layer) == KGeometry::eAll)
                WriteSwappedUVs(mOut, input.GetId(name), input.element);
            else
                kind.write(mOut, input.GetId(name), kind.array, input.element);
        }
    }
    mOut.Open("vertices").Set("id", name, "-lib-Vertex").Input("POSITION", name + "-lib-Position");
    mOut.Close();

    // A shape has no materials, but its corners stand in the order of the mesh's.
    for (auto begin = mLists.cbegin(); begin != mLists.cend();) {
        auto end = std::next(begin);
        while (shape && end != mLists.cend() && end->first.gaps == begin->first.gaps)
            ++end;
        const size_t material = begin->first.material;
        WritePolygons(name,
                      shape || material == mGeometry.materials.size()
                          ? nullptr
                          : mGeometry.materials[material].material,
                      begin, end);
        begin = end;
    }
    mOut.Close();
    if (!shape)
        WriteUnusedMaterials();
    mOut.Close();
    mInputs.clear();
}

/// Lists all materials where some have no polygons. An empty list of polygons would be a second, empty mesh
/// in other programs.
void KColladaExport::KMeshWriter::WriteUnusedMaterials()
{
    std::set<size_t> used = {mGeometry.materials.size()}; // stands for none
    for (const auto& [key, list] : mLists)
        used.insert(key.material);
    if (used.size() > mGeometry.materials.size())
        return;
    KString ids;
    for (const auto& use : mGeometry.materials)
        ids += (ids.IsEmpty() ? "" : " ") + use.material->id;
    mOut.Open("extra").Open("technique").Set("profile", kColladaOwnProfile);
    mOut.Open(kColladaMaterials).Text(ids).Close(3);
}

void KColladaExport::KMeshWriter::WritePolygons(const KString& name, const KMaterial* material,
                                                Lists::const_iterator begin, Lists::const_iterator end)
{
    int64_t count = 0;
    std::vector<int> polygons;
    for (auto list = begin; list != end; ++list) {
        count += list->second.count;
        for (int polygon = list->second.first; polygon >= 0; polygon = mNext[size_t(polygon)])
            polygons.push_back(polygon);
    }
    // Many programs pass over "polygons", and some fail at an empty list of the other kinds. To others, lists
    // of different kinds are different meshes.
    mOut.Open(polygons.empty() ? "polygons" : mAreTriangles ? "triangles" : "polylist");
    if (material)
        mOut.Set("material", material->id);
    mOut.Set("count", count).Input("VERTEX", name + "-lib-Vertex", 0);
    std::vector<const KInput*> inputs;
    for (const KInput& input : mInputs) {
        if (input.gap >= 0 && begin->first.gaps[size_t(input.gap)])
            continue;
        inputs.push_back(&input);
        const bool hasSet = input.layer > 0 || input.kind.type != Element::eNormals;
        mOut.Input(input.kind.semantic, input.GetId(name), int(inputs.size()),
                   hasSet ? input.layer : Output::kNone);
    }
    if (!mAreTriangles) {
        mOut.Open("vcount");
        for (const int polygon : polygons)
            mOut.ListNumber(mMesh.GetPolygonSize(polygon));
        mOut.Close();
    }
    if (!polygons.empty()) {
        mOut.Open("p");
        for (const int polygon : polygons)
            WritePolygon(polygon, inputs);
        mOut.Close();
    }
    mOut.Close();
}

void KColladaExport::KMeshWriter::WritePolygon(int polygon, std::span<const KInput* const> inputs)
{
    const int first = mMesh.GetPolygonIndex(polygon), size = mMesh.GetPolygonSize(polygon);
    const int* points = mMesh.GetPolygonVertices();
    auto write = [&](int count, auto getCorner) {
        for (int i = 0; i < count; ++i) {
            const int vertex = first + getCorner(i);
            mOut.ListNumber(points[vertex]);
            for (const KInput* input : inputs)
                mOut.ListNumber(input->entries.Find(polygon, vertex));
        }
    };
    if (!mTriangulates || size == 3)
        return write(size, std::identity());
    // A shape is cut as its mesh.
    for (std::span triangles = mClipper.Cut(mMesh, polygon); !triangles.empty();
         triangles = triangles.subspan(3))
        write(3, [&](int i) { return triangles[size_t(i)]; });
}

bool KColladaExport::PlanGeometry(KNode& node)
{
    KNyxGeometry* source = node.node->GetGeometry();
    if (source) {
        const KLoadedContent content(*source);
        if (const KNyxMesh* mesh = source->ContentIsLoaded() ? mScratch.GetMesh(*source) : nullptr) {
            node.geometry = KGeometry{source, mesh};
            PlanSkin(node);
            PlanMaterials(node);
            return true;
        }
        if (source->ContentIsLoaded()) {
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
    writer.Write(node.id, nullptr, node.id, mReport);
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
        const KString nameInScene = mesh.GetShapeName(i);
        const KNyxShape* shape = mesh.GetShape(i++);
        if (!shape) // a host has ended it
            return void(Fail("Could not get mesh for node ", name));
        const KLoadedContent shapeContent(*shape);
        if (!shape->ContentIsLoaded())
            Fail("Could not get mesh for node ", name);
        writer.Write(name, shape, nameInScene, mReport);
    }
}

} // namespace nyxsdk_cm_infra
