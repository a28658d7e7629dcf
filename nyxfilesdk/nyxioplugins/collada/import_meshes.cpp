#include "nyxfilesdk/geometry/area_normal.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/collada/import.h"

#include <algorithm>
#include <bitset>
#include <climits>
#include <map>

// Geometries. Numbers go from the text straight into the arrays that the mesh keeps.

namespace nyxsdk_cm_infra
{
namespace
{

using Layers = KNyxLayerElement;

constexpr int kLayerLimit = 256;
constexpr int kNoValue = -1; // the index of a corner that the file gives none

/// What varies over the corners of a mesh.
enum EVarying { eNormal, eColor, eUV, eVaryingCount };

struct KVarying
{
    Layers::ELayerElementType type;
    KColladaSource::EKind source;
    int numbers;   // of a value in the element
    double filler; // for those that the file lacks
};

// clang-format off
constexpr KVarying kVaryings[] = {
    {Layers::eNormals,      KColladaSource::eVector3s, 4, 0},
    {Layers::eVertexColors, KColladaSource::eColors,   4, 1},
    {Layers::eUVs,          KColladaSource::eVector2s, 2, 0},
};
// clang-format on

/// Appends that many elements to be filled in, and returns the first of them.
template <class T>
T* Append(KNyxLayerElementArray& array, int count)
{
    const int64_t before = array.GetCount();
    if (before == 0)
        array.GetImplementation()->Prepare(count);
    else if (before + count <= INT_MAX)
        array.AddMultiple(count);
    if (array.GetCount() != before + count)
        throw std::bad_alloc();
    return count > 0 ? static_cast<T*>(array.GetImplementation()->GetAt(int(before))) : nullptr;
}

/// Returns the index of the first one.
int AppendValues(Layers& element, EVarying varying, const KColladaSource& source)
{
    const KVarying& row = kVaryings[varying];
    const int first = element.GetDirectArray().GetCount();
    double* numbers = Append<double>(element.GetDirectArray(), source.GetCount());
    source.Read(numbers, row.numbers, row.filler);
    for (double& number : std::span(numbers, varying == eColor ? 4 * size_t(source.GetCount()) : 0))
        number = std::clamp(number, 0.0, 1.0);
    return first;
}

void AppendFillers(Layers& element, EVarying varying, int count)
{
    const KVarying& row = kVaryings[varying];
    std::fill_n(Append<double>(element.GetDirectArray(), count), size_t(count) * size_t(row.numbers),
                row.filler);
}

KNyxVector4 GetPolygonNormal(const KNyxMesh& mesh, const KNyxPolygonRecord& polygon)
{
    auto point = [&](int corner) {
        return mesh.GetControlPoints()[mesh.GetPolygonVertices()[polygon.mIndex + corner]];
    };
    KNyxVector4 normal = ComputeAreaNormal(polygon.mSize, point);
    normal.Normalize();
    return normal;
}

} // namespace

/// Fills a mesh from its "mesh" element.
class KColladaImport::KMeshImport
{
public:
    KMeshImport(KColladaImport& import, Element element, KAttribute& entry)
        : mImport(import), mReport(import.mReport), mElement(element), mEntry(entry),
          mMesh(*import.Make<KNyxMesh>())
    {
        mEntry.object = &mMesh;
        mMesh.CreateLayer();
    }

    bool ImportMeshVertices();
    bool ImportMeshPolygons();

private:
    /// A layer element while it is filled: an index for each corner, and the values of its sources in a row.
    struct KChannel
    {
        Layers* element = nullptr;
        int* indices = nullptr;
        std::unordered_map<Element, std::pair<int, int>> sources; // where their values begin, and how many
    };
    struct KInput
    {
        Element element;
        int offset = 0;
        EVarying varying = eNormal;
        int layer = 0;
        int* indices = nullptr; // of its channel
        int first = 0, count = 0;
    };
    struct KPrimitive
    {
        Element element;
        KInput vertex{nullptr};
        std::vector<KInput> inputs{};
        size_t stride = 1;
        size_t wordCount = 0; // of all its lists
        int polygonCount = 0;
    };

    bool ReadInputs(KPrimitive& primitive);
    bool AssignLayers(KPrimitive& primitive);
    void AddNormalsOfPoints();
    bool Connect(KInput& input);
    bool ReadPolygons(KPrimitive& primitive);
    bool ReadList(KPrimitive& primitive, KColladaValues& values, KColladaValues sizes, int usualSize);
    bool ReadCorner(const KPrimitive& primitive, KColladaValues& values);
    void FinishChannel(EVarying varying, Layers& element);
    void SetMaterials();
    Layers& MakeElement(EVarying varying, int layer, Layers::EMappingMode mapping);

    KColladaImport& mImport;
    KColladaReport& mReport;
    Element mElement;
    KAttribute& mEntry;
    KNyxMesh& mMesh;

    Element mNormalsOfPoints = nullptr; // the input
    KColladaSource mNormalSource;
    bool mHasColorsOfPoints = false;

    std::vector<KPrimitive> mPrimitives;
    std::map<std::pair<EVarying, int>, KChannel> mChannels; // by layer
    KArrayTemplate<int> mVertices;                          // has room for all corners
    int mCornerCount = 0;
    std::vector<int> mCorner; // the indices of one
};

bool KColladaImport::ImportGeometry(Element geometry)
{
    const Text id = KColladaGetAttribute(geometry, "id");
    KAttribute& entry = mNodeAttributes[geometry];
    KColladaValues materials(KColladaFindChildElement(
        KColladaFindTechnique(KColladaFindChildElement(geometry, "extra"), kColladaOwnProfile),
        kColladaMaterials));
    while (!materials.AtEnd() && entry.symbols.size() < mMaterials.size()) // each instance binds them all
        entry.symbols.push_back(materials.NextWord());
    bool isOther = false; // a path, or a hull for physics
    for (Element child : KXmlChildren(geometry)) {
        const Text name = KColladaGetName(child);
        if (name == "mesh") {
            if (entry.object)
                return mReport.Error("more than one mesh defined for library ", id);
            if (KMeshImport mesh(*this, child, entry);
                !mesh.ImportMeshVertices() || !mesh.ImportMeshPolygons())
                return false;
        } else if (name != "asset" && name != "extra") {
            mReport.Error("Unrecognized geometry element: ", name);
            isOther |= KColladaIsOneOf(name, {"spline", "convex_mesh"});
        }
    }
    return entry.object || isOther || mReport.Error("no mesh found for library ", id);
}

bool KColladaImport::KMeshImport::ImportMeshVertices()
{
    Element vertices = KColladaFindChildElement(mElement, "vertices");
    if (!vertices) // an empty mesh has no points
        return !*KXmlChildren(mElement) || mReport.Error("<vertex> node not found");

    KColladaSource positions, colors;
    for (Element input : KXmlChildren(vertices, "input")) {
        const Text semantic = KColladaGetAttribute(input, "semantic");
        if (KColladaIsOneOf(semantic,
                            {"UV", "TEXCOORD", "TANGENT", "BINORMAL", "TEXTANGENT", "TEXBINORMAL"})) {
            mReport.WarnOnce(semantic, " not supported in vertices input");
            continue;
        }
        KColladaSource* source = semantic == "POSITION" ? &positions
                                 : semantic == "NORMAL" ? &mNormalSource
                                 : semantic == "COLOR"  ? &colors
                                                        : nullptr;
        if (!source)
            return mReport.Error(semantic, " not supported in vertices input");
        if (!mImport.mDocument.FindSource(mElement, input))
            return mReport.Error("source ", KColladaGetAttribute(input, "source"),
                                 " not source in vertices input");
        if (!mImport.OpenSource(mElement, input, kVaryings[source == &colors ? eColor : eNormal].source,
                                *source))
            return false;
        if (source == &mNormalSource)
            mNormalsOfPoints = input;
    }

    const int count = positions.GetCount();
    KArrayTemplate<KNyxVector4> points;
    if (!points.Prepare(count))
        throw std::bad_alloc();
    positions.Read(reinterpret_cast<double*>(points.GetArray()), 4);
    mMesh.TakeControlPoints(std::move(points));

    if (mNormalSource.GetCount() < count)
        mNormalsOfPoints = nullptr;
    mHasColorsOfPoints = colors.GetCount() > 0;
    if (mHasColorsOfPoints) {
        Layers& element = MakeElement(eColor, 0, Layers::eByControlPoint);
        AppendValues(element, eColor, colors);
        AppendFillers(element, eColor, std::max(0, count - colors.GetCount()));
    }
    return true;
}

bool KColladaImport::KMeshImport::ImportMeshPolygons()
{
    std::vector<Element> elements;
    for (Element child : KXmlChildren(mElement)) {
        if (KColladaIsOneOf(KColladaGetName(child), {"polygons", "polylist", "triangles"}))
            elements.push_back(child);
        else if (KColladaIsOneOf(KColladaGetName(child), {"lines", "linestrips", "trifans", "tristrips"}))
            mReport.WarnOnce("structure ", KColladaGetName(child), " is not supported.");
    }
    // Files of this library have them in the order of the materials, and of the corners of shapes. Those of
    // others are read kind by kind, which is the order of these names.
    if (!mImport.mIsOwnFile)
        std::ranges::stable_sort(elements, {}, KColladaGetName);
    size_t room = 0;
    for (Element element : elements) {
        KPrimitive& primitive = mPrimitives.emplace_back(KPrimitive{element});
        if (!ReadInputs(primitive) || !AssignLayers(primitive))
            return false;
        for (Element child : KXmlChildren(element)) {
            const Text name = KColladaGetName(child);
            if (name == "p")
                primitive.wordCount += KColladaValues(child).CountWords();
            else if (name == "ph")
                mReport.WarnOnce("structure ph is not supported.");
        }
        room += primitive.wordCount / primitive.stride;
    }
    if (room > INT_MAX || !mVertices.Prepare(int(room)))
        throw std::bad_alloc();

    AddNormalsOfPoints();
    for (KPrimitive& primitive : mPrimitives) {
        if (!std::ranges::all_of(primitive.inputs, [this](KInput& input) { return Connect(input); }) ||
            !ReadPolygons(primitive))
            return false;
    }
    mVertices.SetCount(mCornerCount);
    if (!mMesh.TakePolygons(std::move(mVertices)))
        throw std::bad_alloc();
    for (auto& [place, channel] : mChannels)
        FinishChannel(place.first, *channel.element);
    SetMaterials();

    mEntry.hasGivenNormals = mNormalsOfPoints || mMesh.GetLayerCount(Layers::eNormals) > 0;
    if (mMesh.GetLayerCount(Layers::eNormals) > 0 || mMesh.GetControlPointsCount() == 0)
        return true;
    if (mNormalsOfPoints) {
        Layers& element = MakeElement(eNormal, 0, Layers::eByControlPoint);
        AppendValues(element, eNormal, mNormalSource);
        element.GetDirectArray().SetCount(mMesh.GetControlPointsCount());
    } else {
        mMesh.ComputeVertexNormals();
    }
    return true;
}

bool KColladaImport::KMeshImport::ReadInputs(KPrimitive& primitive)
{
    for (Element element : KXmlChildren(primitive.element, "input")) {
        const Text semantic = KColladaGetAttribute(element, "semantic");
        KInput input{element, KColladaGetInt(element, "offset")};
        if (input.offset < 0)
            return mImport.FailSource(element);
        primitive.stride = std::max(primitive.stride, size_t(input.offset) + 1);
        if (semantic == "VERTEX") {
            primitive.vertex = input;
            primitive.vertex.count = mMesh.GetControlPointsCount();
            continue;
        }
        if (!mImport.mDocument.FindSource(mElement, element))
            return mReport.Error("source \"", KColladaGetAttribute(element, "source"),
                                 "\" not found as <source> for <input>");
        input.layer = KColladaGetInt(element, "set");
        if (input.layer < 0 || input.layer >= kLayerLimit)
            return mImport.FailSource(element);
        input.varying = semantic == "NORMAL" ? eNormal : semantic == "COLOR" ? eColor : eUV;
        if (input.varying != eUV || semantic == "UV" || semantic == "TEXCOORD")
            primitive.inputs.push_back(input);
        else
            mReport.Warning("Unknown property for polygons: ", semantic);
    }
    return primitive.vertex.element || mReport.Error("No vertices defined in mesh ");
}

/// The first input of a kind and set has that layer, the others the next free ones.
bool KColladaImport::KMeshImport::AssignLayers(KPrimitive& primitive)
{
    std::bitset<kLayerLimit + 1> taken[eVaryingCount];
    taken[eColor][0] = mHasColorsOfPoints;
    std::vector<KInput*> later;
    for (KInput& input : primitive.inputs) {
        if (taken[input.varying][size_t(input.layer)])
            later.push_back(&input);
        taken[input.varying].set(size_t(input.layer));
    }
    for (KInput* input : later) {
        while (taken[input->varying][size_t(input->layer)])
            ++input->layer;
        if (input->layer == kLayerLimit)
            return mImport.FailSource(input->element);
        taken[input->varying].set(size_t(input->layer));
    }
    return true;
}

/// Where only some primitives have normals, the others take those of their points.
void KColladaImport::KMeshImport::AddNormalsOfPoints()
{
    int layer = kLayerLimit;
    for (const KPrimitive& primitive : mPrimitives) {
        for (const KInput& input : primitive.inputs)
            layer = input.varying == eNormal ? std::min(layer, input.layer) : layer;
    }
    if (!mNormalsOfPoints || layer == kLayerLimit)
        return;
    for (KPrimitive& primitive : mPrimitives) {
        if (std::ranges::count(primitive.inputs, eNormal, &KInput::varying) == 0)
            primitive.inputs.push_back({mNormalsOfPoints, primitive.vertex.offset, eNormal, layer});
    }
}

bool KColladaImport::KMeshImport::Connect(KInput& input)
{
    KChannel& channel = mChannels[{input.varying, input.layer}];
    if (!channel.element) {
        channel.element = &MakeElement(input.varying, input.layer, Layers::eByPolygonVertex);
        channel.indices = Append<int>(channel.element->GetIndexArray(), mVertices.GetCount());
        std::fill_n(channel.indices, mVertices.GetCount(), kNoValue);
    }
    Element element = mImport.mDocument.FindSource(mElement, input.element);
    const auto [known, isNew] = channel.sources.try_emplace(element);
    if (isNew) {
        KColladaSource source;
        if (!source.Open(mImport.mDocument, element, kVaryings[input.varying].source))
            return mImport.FailSource(input.element);
        known->second = {AppendValues(*channel.element, input.varying, source), source.GetCount()};
    }
    channel.element->SetName(KString(KColladaGetAttribute(element, "name")));
    input.indices = channel.indices;
    std::tie(input.first, input.count) = known->second;
    return true;
}

bool KColladaImport::KMeshImport::ReadPolygons(KPrimitive& primitive)
{
    const Text kind = KColladaGetName(primitive.element);
    const bool isList = kind == "polylist";
    const int usualSize = kind == "triangles" ? 3 : INT_MAX;
    const KColladaValues sizes(isList ? KColladaFindChildElement(primitive.element, "vcount") : nullptr);
    if (primitive.wordCount == 0 || (isList && sizes.AtEnd()))
        return true;
    if (primitive.stride > primitive.wordCount)
        return mImport.FailSource(primitive.vertex.element);

    mCorner.resize(primitive.stride);
    for (Element element : KXmlChildren(primitive.element, "p")) {
        KColladaValues values(element);
        do {
            if (!ReadList(primitive, values, sizes, usualSize))
                return false;
        } while (values.NextList());
    }
    return true;
}

/// The last polygon of a list takes all corners that are left.
bool KColladaImport::KMeshImport::ReadList(KPrimitive& primitive, KColladaValues& values,
                                           KColladaValues sizes, int usualSize)
{
    while (!values.AtEnd()) {
        int size = 0;
        while (size <= 0 && !sizes.AtEnd())
            size = sizes.NextInt();
        if (sizes.AtEnd())
            size = usualSize;
        for (; size > 0 && !values.AtEnd(); --size) {
            if (!ReadCorner(primitive, values))
                return false;
        }
        mVertices[mCornerCount - 1] = ~mVertices[mCornerCount - 1];
        ++primitive.polygonCount;
    }
    return true;
}

inline bool KColladaImport::KMeshImport::ReadCorner(const KPrimitive& primitive, KColladaValues& values)
{
    int* corner = mCorner.data();
    for (size_t i = 0; i < primitive.stride; ++i) {
        if (values.AtEnd())
            return mImport.FailSource(primitive.vertex.element);
        corner[i] = values.NextInt();
    }
    const int place = mCornerCount++;
    const int point = corner[primitive.vertex.offset];
    if (unsigned(point) >= unsigned(primitive.vertex.count))
        return mImport.FailSource(primitive.vertex.element);
    mVertices[place] = point;
    for (const KInput& input : primitive.inputs) {
        const int index = corner[input.offset];
        if (unsigned(index) < unsigned(input.count))
            input.indices[place] = input.first + index;
        else if (index != kNoValue)
            return mImport.FailSource(input.element);
    }
    return true;
}

/// Gives the corners that have no value one.
void KColladaImport::KMeshImport::FinishChannel(EVarying varying, Layers& element)
{
    if (mCornerCount == 0)
        return element.Destroy();
    KNyxLayerElementArray& values = element.GetDirectArray();
    element.GetIndexArray().SetCount(mCornerCount);
    if (varying != eNormal) {
        element.SetReferenceMode(Layers::eIndexToDirect);
        KNyxLockedArray<int> indices(element.GetIndexArray());
        if (std::ranges::find(indices, kNoValue) != indices.end()) {
            std::ranges::replace(indices, kNoValue, values.GetCount());
            AppendFillers(element, varying, 1);
        }
        return;
    }

    // Normals are direct.
    {
        KNyxLockedArray<int> indices(element.GetIndexArray());
        for (const KNyxPolygonRecord& polygon : mMesh.GetPolygons()) {
            const auto corners = indices.subspan(size_t(polygon.mIndex), size_t(polygon.mSize));
            if (std::ranges::find(corners, kNoValue) != corners.end()) {
                std::ranges::replace(corners, kNoValue, values.GetCount());
                *Append<KNyxVector4>(values, 1) = GetPolygonNormal(mMesh, polygon);
            }
        }
        if (!values.Gather(values, indices))
            throw std::bad_alloc();
    }
    element.GetIndexArray().Clear();
}

void KColladaImport::KMeshImport::SetMaterials()
{
    if (mPrimitives.empty())
        return mEntry.symbols.clear();
    std::unordered_map<Text, int> places = {{"", -1}};
    for (int i = 0; const Text symbol : mEntry.symbols)
        places.try_emplace(symbol, i++);

    const bool isAllSame = mPrimitives.size() == 1 && mEntry.symbols.empty();
    Layers& element = *mMesh.GetLayer(0)->CreateLayerElementOfType(Layers::eMaterials);
    element.SetMappingMode(isAllSame ? Layers::eAllSame : Layers::eByPolygon);
    element.SetReferenceMode(Layers::eIndexToDirect);
    int* indices = Append<int>(element.GetIndexArray(), isAllSame ? 1 : mMesh.GetPolygonCount());

    for (const KPrimitive& primitive : mPrimitives) {
        const Text symbol = KColladaGetAttribute(primitive.element, "material");
        const auto [place, isNew] = places.try_emplace(symbol, int(mEntry.symbols.size()));
        if (isNew)
            mEntry.symbols.push_back(symbol);
        if (isAllSame)
            *indices = 0;
        else
            indices = std::fill_n(indices, primitive.polygonCount, place->second);
    }
}

Layers& KColladaImport::KMeshImport::MakeElement(EVarying varying, int layer, Layers::EMappingMode mapping)
{
    while (mMesh.GetLayerCount() <= layer)
        mMesh.CreateLayer();
    Layers& element = *mMesh.GetLayer(layer)->CreateLayerElementOfType(kVaryings[varying].type);
    element.SetMappingMode(mapping);
    element.SetReferenceMode(Layers::eDirect);
    return element;
}

} // namespace nyxsdk_cm_infra
