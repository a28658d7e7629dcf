#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/geometry/geometry_records.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

#include <algorithm>
#include <array>
#include <climits>

// A geometry first tells its elements, kind by kind and each with a number, and then its layers, which name
// their elements by kind and number.

namespace nyxsdk_cm_infra
{
namespace
{

using Element = KNyxLayerElement;

// The kinds of elements

/// Makes elements of a class and puts them into layers.
struct KElementClass
{
    Element* (*create)(KNyxLayerContainer& owner);
    void (*putInto)(KNyxLayer& layer, Element* element, Element::ELayerElementType channel);
};

template <class T, void (KNyxLayer::*Set)(T*)>
constexpr KElementClass ClassOf()
{
    return {[](KNyxLayerContainer& owner) -> Element* {
                // Those need to know their columns.
                if constexpr (std::is_same_v<T, KNyxLayerElementUserData>)
                    return nullptr;
                else
                    return T::Create(&owner, "");
            },
            [](KNyxLayer& layer, Element* element, auto) { (layer.*Set)(static_cast<T*>(element)); }};
}

constexpr KElementClass kTextures = {
    [](KNyxLayerContainer& owner) -> Element* { return KNyxLayerElementTexture::Create(&owner, ""); },
    [](KNyxLayer& layer, Element* element, auto channel) {
        layer.SetTextures(channel, static_cast<KNyxLayerElementTexture*>(element));
    }};
constexpr KElementClass kUVs = {
    [](KNyxLayerContainer& owner) -> Element* { return KNyxLayerElementUV::Create(&owner, ""); },
    [](KNyxLayer& layer, Element* element, auto channel) {
        layer.SetUVs(static_cast<KNyxLayerElementUV*>(element), channel);
    }};

struct KElementKind
{
    const char* record;
    Element::ELayerElementType type;
    KElementClass elementClass;
    int version;
    int place; // in the list of a layer

    const char* values; // record of the direct array; null when it is not stored
    int size;           // how many numbers of each value are
    const char* indices;

    // Reference modes as bits
    unsigned indexed; // there are indices
    unsigned written; // the element is in the file

    constexpr bool IsVector() const { return size == 3; }
    constexpr bool IsTexture() const { return elementClass.create == kTextures.create; }
    constexpr bool IsUV() const { return elementClass.create == kUVs.create; }
    /// Their indices refer to what the node has. Only these are stored for all geometries, not just meshes.
    constexpr bool IsOfNode() const { return IsTexture() || type == Element::eMaterials; }
    /// Version 5 has the first six places, and of the texture channels only the diffuse one.
    constexpr bool IsInVersion5() const
    {
        return IsTexture() || IsUV() ? type == Element::eDiffuseTextures : place <= 6;
    }
};

constexpr unsigned kDirect = 1 << Element::eDirect;
constexpr unsigned kToDirect = 1 << Element::eIndexToDirect;
constexpr unsigned kIndexed = kToDirect | 1 << Element::eIndex;
constexpr unsigned kValued = kToDirect | kDirect;
constexpr unsigned kAll = kIndexed | kDirect;
constexpr int kFirstRecentPlace = 10; // Older programs don't know the kinds from here on.

// clang-format off
/// One without a record stands for those of all texture channels.
constexpr KElementKind kKindTable[] = {
    // record                    type                     class                                                                 version place values      size indices         indexed    written
    {"LayerElementNormal",       Element::eNormals,       ClassOf<KNyxLayerElementNormal, &KNyxLayer::SetNormals>(),             101, 1,  "Normals",      3, "NormalsIndex",   kIndexed,  kAll},
    {"LayerElementBinormal",     Element::eBinormals,     ClassOf<KNyxLayerElementBinormal, &KNyxLayer::SetBinormals>(),         101, 10, "Binormals",    3, "BinormalsIndex", kIndexed,  kAll},
    {"LayerElementTangent",      Element::eTangents,      ClassOf<KNyxLayerElementTangent, &KNyxLayer::SetTangents>(),           101, 11, "Tangents",     3, "TangentsIndex",  kIndexed,  kAll},
    {"LayerElementPolygonGroup", Element::ePolygonGroups, ClassOf<KNyxLayerElementPolygonGroup, &KNyxLayer::SetPolygonGroups>(), 101, 4,  nullptr,        0, "PolygonGroup",   kAll,      kIndexed},
    {"LayerElementColor",        Element::eVertexColors,  ClassOf<KNyxLayerElementVertexColor, &KNyxLayer::SetVertexColors>(),   101, 6,  "Colors",       4, "ColorIndex",     kToDirect, kValued},
    {nullptr,                    Element::eNoElement,     kUVs,                                                                  101, 5,  "UV",           2, "UVIndex",        kToDirect, kValued},
    {"LayerElementSmoothing",    Element::eSmoothing,     ClassOf<KNyxLayerElementSmoothing, &KNyxLayer::SetSmoothing>(),        102, 7,  "Smoothing",    1, nullptr,          0,         kDirect},
    {"LayerElementUserData",     Element::eUserData,      ClassOf<KNyxLayerElementUserData, &KNyxLayer::SetUserData>(),          101, 8,  nullptr,        0, "UserDataIndex",  kToDirect, kAll},
    {"LayerElementVisibility",   Element::eVisibility,    ClassOf<KNyxLayerElementVisibility, &KNyxLayer::SetVisibility>(),      101, 9,  "Visibility",   1, nullptr,          0,         kAll},
    {"LayerElementEdgeCrease",   Element::eEdgeCrease,    ClassOf<KNyxLayerElementCrease, &KNyxLayer::SetEdgeCrease>(),          100, 12, "EdgeCrease",   1, nullptr,          0,         kDirect},
    {"LayerElementVertexCrease", Element::eVertexCrease,  ClassOf<KNyxLayerElementCrease, &KNyxLayer::SetVertexCrease>(),        100, 13, "VertexCrease", 1, nullptr,          0,         kDirect},
    {"LayerElementMaterial",     Element::eMaterials,     ClassOf<KNyxLayerElementMaterial, &KNyxLayer::SetMaterials>(),         101, 2,  nullptr,        0, "Materials",      kAll,      kIndexed},
    {nullptr,                    Element::eNoElement,     kTextures,                                                             101, 3,  nullptr,        0, "TextureId",      kIndexed,  kIndexed},
};
// clang-format on

/// The order of their elements. In the list of a layer, texture coordinates stand in that of the types.
constexpr int kChannelOrder[] = {13, 14, 15, 16, 17, 18, 19, 21, 22, 23, 20, 24, 25, 26, 27, 28};

/// All kinds, in the order of their records.
constexpr auto kKinds = [] {
    std::array<KElementKind, std::size(kKindTable) + 2 * (std::size(kChannelOrder) - 1)> kinds{};
    size_t count = 0;
    for (const KElementKind& row : kKindTable) {
        if (row.record)
            kinds[count++] = row;
        for (size_t i = 0; !row.record && i < std::size(kChannelOrder); ++i) {
            const KTextureChannel& channel = GetTextureChannel(kChannelOrder[i]);
            kinds[count] = row;
            kinds[count].record = row.IsUV() ? channel.uvRecord : channel.textureRecord;
            kinds[count++].type = Element::ELayerElementType(channel.layerElementType);
        }
    }
    return kinds;
}();

const KElementKind* FindKind(std::string_view record)
{
    auto found = std::ranges::find(kKinds, record, &KElementKind::record);
    return found != kKinds.end() ? &*found : nullptr;
}

// Words

constexpr KWord kMappings[] = {{Element::eNoMapping, "NoMappingInformation"},
                               {Element::eByControlPoint, "ByVertice"},
                               {Element::eByPolygonVertex, "ByPolygonVertex"},
                               {Element::eByPolygon, "ByPolygon"},
                               {Element::eByEdge, "ByEdge"},
                               {Element::eAllSame, "AllSame"}};
constexpr KWord kReferences[] = {
    {Element::eDirect, "Direct"}, {Element::eIndex, "Index"}, {Element::eIndexToDirect, "IndexToDirect"}};
constexpr KWord kBlendModes[] = {{KNyxLayerElementTexture::eTranslucent, "Translucent"},
                                 {KNyxLayerElementTexture::eAdd, "Add"},
                                 {KNyxLayerElementTexture::eModulate, "Modulate"},
                                 {KNyxLayerElementTexture::eModulateTwice, "Modulate2"},
                                 {KNyxLayerElementTexture::eMaximum, "MaxBlend"}};

// Arrays

template <class T>
using KNumberOf = std::conditional_t<std::is_arithmetic_v<T>, T, double>;

/// Calls the function with the type of the array's values.
template <class Function>
void WithValueType(const KNyxLayerElementArray& array, Function function)
{
    switch (array.GetValueType()) {
    case eBool:
        return function(std::type_identity<bool>());
    case eInteger:
        return function(std::type_identity<int>());
    case eFloat:
        return function(std::type_identity<float>());
    case eNumber:
        return function(std::type_identity<double>());
    case eVector2:
        return function(std::type_identity<KNyxVector2>());
    case eVector4:
        return function(std::type_identity<KNyxVector4>());
    default:
        break;
    }
}

/// Older files hold smoothing as flags.
void ReadFlags(KRecordReader& in, const char* name, KNyxLayerElementArray& array)
{
    const std::span<const bool> flags = in.GetNumbers<bool>(name);
    array.Resize(int(flags.size()));
    KNyxLockedArray<int> values(array);
    std::copy_n(flags.begin(), values.size(), values.begin());
}

// Groups of polygons. In files they stand in place of the indices.

bool HasValues(const Element& element)
{
    return element.UsesDirectArray() && element.GetDirectArray().GetCount() > 0;
}

bool HasDirectGroups(const KElementKind& kind, const Element& element)
{
    return kind.type == Element::ePolygonGroups && HasValues(element);
}

std::vector<int> GetGroups(const KNyxLayerElementPolygonGroup& element)
{
    const KNyxLockedArray<const int> indices(element.GetIndexArray());
    if (!HasValues(element))
        return {indices.begin(), indices.end()};
    const KNyxLockedArray<const int> values(element.GetDirectArray());
    if (!element.UsesIndexArray())
        return {values.begin(), values.end()};
    std::vector<int> groups;
    for (int index : indices)
        groups.push_back(size_t(index) < values.size() ? values[size_t(index)] : 0);
    return groups;
}

/// Whether polygons have been added behind those that it knows.
bool IsOutgrown(const KNyxLayerElementPolygonGroup& element, const KNyxMesh& mesh)
{
    const int count =
        element.UsesIndexArray() ? element.GetIndexArray().GetCount() : element.GetDirectArray().GetCount();
    return element.GetMappingMode() == Element::eByPolygon && count < mesh.GetPolygonCount();
}

/// Gives a mesh whose polygons alone know their groups an element of these while this lives.
class KGroupsInLayer
{
public:
    explicit KGroupsInLayer(KNyxGeometry& geometry)
    {
        auto* mesh = KNyxCast<KNyxMesh>(&geometry);
        KNyxLayer* layer = mesh ? mesh->GetLayer(0, Element::ePolygonGroups) : nullptr;
        if (!mesh || (layer && !IsOutgrown(*layer->GetPolygonGroups(), *mesh)))
            return;
        const std::vector<int> groups = GetPolygonGroups(*mesh);
        if (groups.empty())
            return;
        auto* element = KNyxLayerElementPolygonGroup::Create(mesh, "");
        element->SetMappingMode(Element::eByPolygon);
        element->SetReferenceMode(Element::eIndex);
        element->GetIndexArray().SetCount(int(groups.size()));
        if (element->GetIndexArray().GetCount() != int(groups.size())) {
            element->Destroy();
            throw std::bad_alloc();
        }
        std::ranges::copy(groups, KNyxLockedArray<int>(element->GetIndexArray()).begin());
        mHasOwnLayer = !mesh->GetLayer(0);
        mLayer = layer ? layer : mesh->GetLayer(mHasOwnLayer ? mesh->CreateLayer() : 0);
        mFormer = mLayer->GetPolygonGroups();
        mLayer->SetPolygonGroups(element);
        mMesh = mesh;
    }
    KGroupsInLayer(const KGroupsInLayer&) = delete;
    KGroupsInLayer& operator=(const KGroupsInLayer&) = delete;
    ~KGroupsInLayer()
    {
        if (!mMesh)
            return;
        KNyxLayerElementPolygonGroup* element = mLayer->GetPolygonGroups();
        mLayer->SetPolygonGroups(mFormer);
        element->Destroy();
        if (mHasOwnLayer)
            mMesh->ClearLayers();
    }

private:
    KNyxMesh* mMesh = nullptr;
    KNyxLayer* mLayer = nullptr;
    KNyxLayerElementPolygonGroup* mFormer = nullptr;
    bool mHasOwnLayer = false;
};

// Writing elements

/// The places of the textures that the element's indices lead to, among those of the node. -1 for none.
std::vector<int> FindNodeTextures(const KNyxLayerElementTexture& element, const KNyxNode& node)
{
    std::unordered_map<const KNyxTexture*, int> nodeTextures;
    for (int i = 0; const auto* texture = node.GetSrcObject<KNyxTexture>(i); ++i)
        nodeTextures.emplace(texture, i);
    std::vector<int> places;
    for (const KNyxTexture* texture : KNyxLockedArray<KNyxTexture* const>(element.GetDirectArray())) {
        auto found = nodeTextures.find(texture);
        places.push_back(found != nodeTextures.end() ? found->second : -1);
    }
    std::vector<int> found;
    for (int index : KNyxLockedArray<const int>(element.GetIndexArray()))
        found.push_back(size_t(index) < places.size() ? places[size_t(index)] : -1);
    return found;
}

void WriteTextures(KRecordWriter& out, const char* name, const KNyxLayerElementTexture& element,
                   const KNyxNode& node)
{
    out.Put("BlendMode", GetWord(kBlendModes, element.GetBlendMode()));
    out.Put("TextureAlpha", element.GetAlpha());
    // Without a direct array the indices count the textures of the node already.
    if (!HasValues(element))
        return WriteElementValues(out, name, element.GetIndexArray());
    const std::vector<int> textures = FindNodeTextures(element, node);
    out.PutNumbers(name, textures.data(), textures.size());
}

void WriteVectors(KRecordWriter& out, const char* name, const KNyxLayerElementArray& array,
                  const std::optional<KVectorTurn>& turn)
{
    if (!turn)
        return WriteElementValues(out, name, array, 3);
    KNyxLayerElementArrayTemplate<KNyxVector4> turned;
    turned.CopyFrom(array);
    for (KNyxVector4& vector : KNyxLockedArray<KNyxVector4>(turned))
        vector = (*turn)(vector);
    WriteElementValues(out, name, turned, 3);
}

void WriteColumns(KRecordWriter& out, const KNyxLayerElementUserData& element)
{
    out.Put("UserDataId", element.GetId());
    for (int i = 0; i < element.GetDirectArrayCount(); ++i) {
        auto block = out.OpenBlock("UserDataArray");
        out.Put("UserDataType", KString(element.GetDataType(i).GetName()));
        out.Put("UserDataName", KString(element.GetDataName(i)));
        if (const KNyxLayerElementArray* column = element.GetDirectArrayVoid(i))
            WriteElementValues(out, "UserData", *column);
    }
}

/// The node whose textures the indices of the geometry count. Null for none.
const KNyxNode* FindNode(const KRecordWriter& out, const KNyxGeometry& geometry)
{
    return out.mInside.node ? out.mInside.node : geometry.GetNode();
}

/// Older programs know smoothing as a flag for each edge.
void WriteOldSmoothing(KRecordWriter& out, const char* name, const Element& element, const KNyxMesh& mesh,
                       int number)
{
    KArrayTemplate<int> edges, flags;
    if (!KNyxGeometryConverter::ListEdgeSmoothing(mesh, number, edges, flags)) {
        for (int value : KNyxLockedArray<const int>(element.GetDirectArray()))
            flags.Add(value != 0);
    }
    out.PutNumbers(name, flags.GetArray(), size_t(flags.GetCount()));
}

/// Files have no indices of these.
bool IsIndexedVisibility(const KElementKind& kind, const Element& element)
{
    return kind.type == Element::eVisibility && element.UsesIndexArray() && HasValues(element);
}

/// The value that each part has by its index.
void WriteVisibility(KRecordWriter& out, const char* name, const Element& element)
{
    const KNyxLockedArray<const int> indices(element.GetIndexArray());
    if (std::ssize(indices) != element.GetIndexArray().GetCount()) // fails: someone is writing into them
        return WriteElementValues(out, name, element.GetIndexArray());
    KNyxLayerElementArrayTemplate<bool> values;
    const bool isComplete = values.Gather(element.GetDirectArray(), indices);
    WriteElementValues(out, name, isComplete ? values : element.GetDirectArray());
}

void WriteElement(KRecordWriter& out, const KElementKind& kind, int number, const Element& element,
                  const KNyxGeometry& geometry)
{
    const bool isOldSmoothing = kind.type == Element::eSmoothing && out.mTarget.hasOldSmoothing;
    auto block = out.OpenBlock(kind.record, number);
    out.Put("Version", isOldSmoothing ? 101 : kind.version);
    out.Put("Name", WithPrefix(element.GetName()));
    out.Put("MappingInformationType",
            GetWord(kMappings, isOldSmoothing ? Element::eByEdge : element.GetMappingMode()));
    out.Put("ReferenceInformationType",
            GetWord(kReferences, HasDirectGroups(kind, element)       ? Element::eIndex
                                 : IsIndexedVisibility(kind, element) ? Element::eDirect
                                                                      : element.GetReferenceMode()));
    if (isOldSmoothing)
        return WriteOldSmoothing(out, kind.values, element, static_cast<const KNyxMesh&>(geometry), number);
    if (kind.IsTexture())
        return WriteTextures(out, kind.indices, static_cast<const KNyxLayerElementTexture&>(element),
                             *FindNode(out, geometry));
    if (HasDirectGroups(kind, element)) {
        const std::vector<int> groups = GetGroups(static_cast<const KNyxLayerElementPolygonGroup&>(element));
        return out.PutNumbers(kind.indices, groups.data(), groups.size());
    }
    if (IsIndexedVisibility(kind, element))
        return WriteVisibility(out, kind.values, element);
    if (kind.type == Element::eUserData)
        WriteColumns(out, static_cast<const KNyxLayerElementUserData&>(element));
    if (kind.IsVector())
        WriteVectors(out, kind.values, element.GetDirectArray(),
                     GetPivotTurn(geometry, kind.type == Element::eNormals ? KVectorTurn::eNormals
                                                                           : KVectorTurn::eTangents));
    else if (kind.values)
        WriteElementValues(out, kind.values, element.GetDirectArray(), kind.size);
    if (!(kind.indexed >> element.GetReferenceMode() & 1))
        return;
    const KNyxLayerElementArrayTemplate<int>& indices = element.GetIndexArray();
    if (kind.type == Element::eMaterials && element.GetMappingMode() == Element::eAllSame &&
        indices.GetCount() > 0) {
        const int first = indices.GetFirst();
        return out.PutNumbers(kind.indices, &first, 1);
    }
    if (indices.GetCount() > 0 || !kind.IsVector())
        WriteElementValues(out, kind.indices, indices);
}

bool IsWritten(const KElementKind& kind, const Element& element, const KNyxGeometry& geometry)
{
    const auto mapping = element.GetMappingMode();
    const bool isMapped =
        kind.type != Element::eSmoothing || mapping == Element::eByPolygon || mapping == Element::eByEdge;
    const bool hasOwner = kind.IsOfNode() || geometry.GetAttributeType() == KNyxNodeAttribute::eMesh;
    return (kind.written >> element.GetReferenceMode() & 1 || HasDirectGroups(kind, element)) && isMapped &&
           hasOwner && (!kind.IsTexture() || geometry.GetNode());
}

/// An element in the file, by its kind and number.
struct KNumbered
{
    const KElementKind* kind;
    int number;
    const Element* element;
};

std::vector<KNumbered> WriteElements(KRecordWriter& out, const KNyxLayerContainer& layers,
                                     const KNyxGeometry& geometry)
{
    std::vector<KNumbered> elements;
    for (const KElementKind& kind : kKinds) {
        int found = 0;
        int written = 0;
        for (int i = 0; const KNyxLayer* layer = layers.GetLayer(i); ++i) {
            const Element* element = layer->GetLayerElementOfType(kind.type, kind.IsUV());
            if (!element)
                continue;
            // Numbers have gaps where an element is left out, but not those of texture coordinates.
            const int number = kind.IsUV() ? written : found;
            ++found;
            if (!IsWritten(kind, *element, geometry))
                continue;
            ++written;
            WriteElement(out, kind, number, *element, geometry);
            elements.push_back({&kind, number, element});
        }
    }
    return elements;
}

// Writing layers

/// All kinds, in the order in which layers list their elements.
const std::vector<const KElementKind*>& GetLayerOrder()
{
    static const auto& kinds = *new auto([] {
        std::vector<const KElementKind*> order;
        for (const KElementKind& kind : kKinds)
            order.push_back(&kind);
        std::ranges::stable_sort(order, {}, [](const KElementKind* kind) {
            return std::pair(kind->place, kind->IsUV() ? int(kind->type) : 0);
        });
        // Version 7 has always had these twice.
        order.insert(std::ranges::find(order, FindKind("LayerElementBumpUV")),
                     FindKind("LayerElementNormalMapUV"));
        return order;
    }());
    return kinds;
}

/// What the list of the layer holds.
std::vector<KNumbered> ListElements(const KNyxLayer& layer, std::span<const KNumbered> written,
                                    ELayout layout)
{
    std::vector<KNumbered> list;
    for (const KElementKind* kind : GetLayerOrder()) {
        const Element* element = layer.GetLayerElementOfType(kind->type, kind->IsUV());
        if (!element || (layout != eVersion7 && std::ranges::count(list, kind, &KNumbered::kind) > 0))
            continue;
        auto isMeant = [&](const KNumbered& other) { return other.kind == kind && other.element == element; };
        auto isFirst = [&](const KNumbered& other) { return other.kind == kind && other.number == 0; };
        if (auto found = std::ranges::find_if(written, isMeant); found != written.end())
            list.push_back(*found);
        else if (kind->place < kFirstRecentPlace && std::ranges::none_of(written, isFirst))
            list.push_back({kind, 0, nullptr}); // is not in the file, but readers make materials and textures
    }
    return list;
}

bool HasElementByPolygon(const KNyxGeometry& geometry)
{
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        for (const KElementKind& kind : kKinds) {
            const Element* element = layer->GetLayerElementOfType(kind.type, kind.IsUV());
            if (element && element->GetMappingMode() == Element::eByPolygon)
                return true;
        }
    }
    return false;
}

/// Files have no polygons without corners, so the layers must do without their values. Null when they can be
/// written as they are.
KNyxObjectPtr<KNyxLayerContainer> CopyWithoutEmptyPolygons(const KNyxGeometry& geometry)
{
    const auto* mesh = KNyxCast<KNyxMesh>(&geometry);
    if (!mesh || !HasElementByPolygon(*mesh) ||
        std::ranges::find(mesh->GetPolygons(), 0, &KNyxPolygonRecord::mSize) == mesh->GetPolygons().end())
        return {};
    std::vector<int> kept;
    for (int i = 0; i < mesh->GetPolygonCount(); ++i) {
        if (mesh->GetPolygonSize(i) > 0)
            kept.push_back(i);
    }
    KNyxObjectPtr<KNyxLayerContainer> copy(KNyxLayerContainer::Create(mesh->GetNyxSdkManager(), ""));
    for (int i = 0; const KNyxLayer* layer = mesh->GetLayer(i); ++i)
        copy->GetLayer(copy->CreateLayer())->Clone(*layer);
    copy->RearrangeElements(Element::eByPolygon, kept);
    return copy;
}

} // namespace

void WriteElementValues(KRecordWriter& out, const char* name, const KNyxLayerElementArray& array, int size)
{
    WithValueType(array, [&]<class T>(std::type_identity<T>) {
        KNyxLockedArray<const T> values(array);
        // The file refuses the null of an array that someone is writing into. So nothing is lost unnoticed.
        const size_t count = values.empty() && array.GetCount() != 0 ? 1 : values.size();
        out.PutNumbers(name, reinterpret_cast<const KNumberOf<T>*>(values.data()), count, size, sizeof(T));
    });
}

int ReadElementValues(KRecordReader& in, const char* name, KNyxLayerElementArray& array, int size)
{
    WithValueType(array, [&]<class T>(std::type_identity<T>) {
        in.GetNumbers<KNumberOf<T>>(name, *array.GetImplementation(), size);
    });
    return array.GetCount();
}

std::vector<int> GetPolygonGroups(const KNyxMesh& mesh)
{
    auto differ = [](const auto& items, auto getGroup) {
        return std::ranges::adjacent_find(items, std::not_equal_to(), getGroup) != items.end();
    };
    std::vector<int> groups;
    for (int i = 0; const KNyxLayer* layer = mesh.GetLayer(i, Element::ePolygonGroups); ++i) {
        const KNyxLayerElementPolygonGroup& element = *layer->GetPolygonGroups();
        if (element.GetMappingMode() == Element::eByPolygon)
            groups = GetGroups(element);
        if (std::ssize(groups) == mesh.GetPolygonCount() && differ(groups, std::identity()))
            return groups;
    }
    groups.clear();
    if (differ(mesh.GetPolygons(), &KNyxPolygonRecord::mGroup) || mesh.GetPolygonGroup(0) > 0) {
        for (const KNyxPolygonRecord& polygon : mesh.GetPolygons())
            groups.push_back(polygon.mGroup);
    }
    return groups;
}

void SetPolygonGroups(KNyxMesh& mesh, std::span<const int> groups)
{
    // Without a call for each of millions of polygons.
    for (size_t i = 0; const KNyxPolygonRecord& polygon : mesh.GetPolygons())
        const_cast<int&>(polygon.mGroup) = groups[std::min(i++, groups.size() - 1)];
}

void WriteLayers(KRecordWriter& out, KNyxGeometry& geometry)
{
    const KGroupsInLayer groups(geometry);
    out.Put("GeometryVersion", 124);
    const KNyxObjectPtr<KNyxLayerContainer> copy = CopyWithoutEmptyPolygons(geometry);
    const KNyxLayerContainer& layers = copy ? *copy : geometry;
    const std::vector<KNumbered> written = WriteElements(out, layers, geometry);
    // Layers with nothing that older programs know come last, so that these number the others as ever.
    int number = 0;
    for (bool isRecent : {false, true}) {
        for (int i = 0; const KNyxLayer* layer = layers.GetLayer(i); ++i) {
            const std::vector<KNumbered> list = ListElements(*layer, written, out.GetLayout());
            if (list.empty() || (list.front().kind->place >= kFirstRecentPlace) != isRecent)
                continue;
            auto block = out.OpenBlock("Layer", number++);
            out.Put("Version", 100);
            for (const KNumbered& element : list) {
                auto entry = out.OpenBlock("LayerElement");
                out.Put("Type", element.kind->record);
                out.Put("TypedIndex", element.number);
            }
        }
    }
}

// Reading

namespace
{

void ReadElement(KRecordReader& in, const KElementKind& kind, Element& element)
{
    int version = 0;
    KString name, mapping, reference;
    in.Get("Version", version);
    if ((version >= 101 || kind.version < 101) && in.Get("Name", name))
        element.SetName(KNyxObject::StripPrefix(name));
    in.Get("MappingInformationType", mapping);
    in.Get("ReferenceInformationType", reference);
    const auto mode = Element::EMappingMode(FindWord(kMappings, mapping));
    element.SetMappingMode(mode == Element::eByEdge && in.Is(kVersion5) ? Element::eNoMapping : mode);
    if (kind.indexed) // in older files visibility may claim to have indices
        element.SetReferenceMode(Element::EReferenceMode(FindWord(kReferences, reference)));
    if (kind.IsTexture()) {
        auto& textures = static_cast<KNyxLayerElementTexture&>(element);
        KString blendMode;
        double alpha = 0;
        in.Get("BlendMode", blendMode);
        in.Get("TextureAlpha", alpha);
        textures.SetBlendMode(KNyxLayerElementTexture::EBlendMode(FindWord(kBlendModes, blendMode)));
        textures.SetAlpha(alpha);
    }
    if (kind.type == Element::eSmoothing && version < kind.version)
        ReadFlags(in, kind.values, element.GetDirectArray());
    else if (kind.values)
        ReadElementValues(in, kind.values, element.GetDirectArray(), kind.size);
    if (kind.indexed >> element.GetReferenceMode() & 1)
        ReadElementValues(in, kind.indices, element.GetIndexArray());
}

/// Null when a column has values that elements can't hold.
Element* ReadUserData(KRecordReader& in, const KElementKind& kind, KNyxGeometry& geometry)
{
    int id = 0;
    in.Get("UserDataId", id);
    KArrayTemplate<KNyxDataType> types;
    std::vector<KString> names;
    while (auto column = in.OpenBlock("UserDataArray")) {
        KString type;
        in.Get("UserDataName", names.emplace_back());
        in.Get("UserDataType", type);
        types.Add(KNyxSdkManager::GetNyxDataTypeFromName(type));
        if (const ENyxType value = types.GetLast().GetType(); value < eBool || value > eNumber) {
            in.AddNotice(KString("User data of the type \"") + type + "\" were not read");
            return nullptr;
        }
    }
    KArrayTemplate<const char*> namePointers;
    for (const KString& name : names)
        namePointers.Add(name);
    auto* element = KNyxLayerElementUserData::Create(&geometry, "", id, types, namePointers);
    ReadElement(in, kind, *element);

    // The columns had to be known before there was room for their values.
    in.GetFile().FieldReadResetPosition();
    int count = 0;
    int shortest = INT_MAX;
    int64_t total = 0;
    for (int i = 0; auto column = in.OpenBlock("UserDataArray"); ++i) {
        count = ReadElementValues(in, "UserData", *element->GetDirectArrayVoid(i));
        shortest = std::min(shortest, count);
        total += count;
    }
    // All get the length of the last one. In a damaged file that must not take the memory.
    constexpr int64_t kMaximumMissing = 1'000'000;
    const int64_t missing = int64_t(count) * types.GetCount() - total;
    const bool isPlausible = missing <= kMaximumMissing && in.MayFillIn(missing * int64_t(sizeof(double)));
    element->ResizeAllDirectArrays(isPlausible ? count : shortest);
    return element;
}

struct KReadElement
{
    int number;
    Element* element;
};

/// In the order of their numbers.
std::vector<KReadElement> ReadElements(KRecordReader& in, const KElementKind& kind, KNyxGeometry& geometry)
{
    std::vector<KReadElement> elements;
    while (auto record = in.Open(kind.record)) {
        KReadElement read{in.Next<int>(), nullptr};
        if (kind.type != Element::eUserData)
            read.element = kind.elementClass.create(geometry);
        if (auto block = in.OpenBlock()) {
            if (read.element)
                ReadElement(in, kind, *read.element);
            else if (!(read.element = ReadUserData(in, kind, geometry)))
                continue;
        }
        // In version 6 layers get the default element for such a one, which shows the textures of the node.
        if (in.Is(eVersion6) && kind.IsTexture() && read.element->GetIndexArray().GetCount() == 0)
            read.element->Destroy();
        else
            elements.push_back(read);
    }
    // Other programs may have put the same number everywhere. Then the places count, as they do in version 5.
    std::vector<KReadElement> sorted = elements;
    std::ranges::sort(sorted, {}, &KReadElement::number);
    if (in.Is(kSince6) && std::ranges::adjacent_find(sorted, {}, &KReadElement::number) == sorted.end())
        return sorted;
    for (size_t i = 0; i < elements.size(); ++i)
        elements[i].number = int(i);
    return elements;
}

using KReadElements = std::array<std::vector<KReadElement>, kKinds.size()>; // by kind

/// The open block is an entry in the list of the layer.
void ReadEntry(KRecordReader& in, const KReadElements& elements, KNyxGeometry& geometry, KNyxLayer& layer)
{
    KString record;
    int number = 0;
    in.Get("Type", record);
    in.Get("TypedIndex", number);
    const KElementKind* kind = FindKind(record.View());
    if (!kind || (in.Is(kVersion5) && !kind->IsInVersion5()))
        return;
    const std::vector<KReadElement>& ofKind = elements[size_t(kind - kKinds.data())];
    auto found = std::ranges::lower_bound(ofKind, number, {}, &KReadElement::number);
    const bool isFound = found != ofKind.end() && found->number == number;
    Element* element = isFound ? found->element : nullptr;
    if (!isFound && number == 0 && kind->IsOfNode()) {
        element = kind->elementClass.create(geometry);
        element->SetMappingMode(Element::eAllSame);
        element->SetReferenceMode(Element::eDirect);
    }
    if (element)
        kind->elementClass.putInto(layer, element, kind->type);
}

/// Where the file has a group for each polygon, the polygons know theirs as well.
void TakeOverGroups(KNyxMesh& mesh)
{
    const KNyxLayer* layer = mesh.GetLayer(0, Element::ePolygonGroups);
    const KNyxLayerElementPolygonGroup* element = layer ? layer->GetPolygonGroups() : nullptr;
    if (!element || element->GetMappingMode() != Element::eByPolygon)
        return;
    if (const std::vector<int> groups = GetGroups(*element); std::ssize(groups) == mesh.GetPolygonCount())
        SetPolygonGroups(mesh, groups);
}

/// Older programs list the recent kinds in no layer. Element n belongs to layer n then.
void PlaceUnlisted(const KReadElements& elements, KNyxGeometry& geometry)
{
    for (size_t i = 0; i < kKinds.size(); ++i) {
        const KElementKind& kind = kKinds[i];
        if (kind.place < kFirstRecentPlace || elements[i].empty())
            continue;
        std::unordered_set<const Element*> listed;
        for (int j = 0; const KNyxLayer* layer = geometry.GetLayer(j); ++j)
            listed.insert(layer->GetLayerElementOfType(kind.type));
        for (const auto [number, element] : elements[i]) {
            KNyxLayer* layer = geometry.GetLayer(number);
            if (layer && !layer->GetLayerElementOfType(kind.type) && !listed.contains(element))
                kind.elementClass.putInto(*layer, element, kind.type);
        }
    }
}

} // namespace

void ReadLayers(KRecordReader& in, KNyxGeometry& geometry)
{
    KReadElements elements;
    for (size_t i = 0; i < kKinds.size(); ++i) {
        if (in.Is(kSince6) || kKinds[i].IsInVersion5())
            elements[i] = ReadElements(in, kKinds[i], geometry);
    }
    int index = 0;
    while (auto block = in.OpenBlock("Layer", index)) {
        while (auto entry = in.OpenBlock("LayerElement")) {
            if (index >= geometry.GetLayerCount())
                index = geometry.CreateLayer();
            if (KNyxLayer* layer = geometry.GetLayer(index))
                ReadEntry(in, elements, geometry, *layer);
        }
    }
    if (!in.Is(eVersion7))
        PlaceUnlisted(elements, geometry);
    if (auto* mesh = KNyxCast<KNyxMesh>(&geometry))
        TakeOverGroups(*mesh);
}

} // namespace nyxsdk_cm_infra
