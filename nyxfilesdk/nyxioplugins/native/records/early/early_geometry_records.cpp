/*
 * Writes and reads the materials, textures, normals, polygon groups, texture coordinates and
 * colours of geometries in the flat layout of version 5. The material and texture records of a
 * geometry define a numbering, and its other records refer to these numbers. On writing, each step
 * builds the lists afresh, so the scene must stay the same between the steps. On reading, the
 * shared objects are connected to the node first, and their places there then translate the
 * numbers of the file. The node comes from the state of the reader or writer, which the caller has
 * to set beforehand.
 */
#include "nyxfilesdk/geometry/deformers/cluster.h"
#include "nyxfilesdk/geometry/deformers/skin.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/nyxioplugins/native/records/early/early_records.h"
#include "nyxfilesdk/nyxioplugins/native/records/geometry/geometry_records.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/layered_texture.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <unordered_set>

// The early layout has no elements and no layers. A geometry lists its materials and textures, and a mesh has
// one record for each kind of its data. Further textures stand in layers of their own.

namespace nyxsdk_cm_infra
{
namespace
{

using Element = KNyxLayerElement;
using KTextureElement = KNyxLayerElementTexture;
using enum Element::EMappingMode;
using enum Element::EReferenceMode;

constexpr auto kDiffuse = Element::eDiffuseTextures;

constexpr KWord kMaterialMappings[] = {
    {eAllSame, "AllSame"}, {eByControlPoint, "ByVertice"}, {eByPolygon, "ByPolygon"}};
// "ByPolygon" means one value for each corner here, but one for each whole polygon in the table of
// materials. The tables must therefore not be merged.
constexpr KWord kUVMappings[] = {
    {eAllSame, "NoMappingInformation"}, {eByControlPoint, "ByVertice"}, {eByPolygonVertex, "ByPolygon"}};
constexpr KWord kColorMappings[] = {
    {eNoMapping, ""}, {eByControlPoint, "ByVertice"}, {eByPolygonVertex, "ByPolygonVertex"}};

// The numbers of further layers. With indices, those of texture coordinates are one more.
enum EMode { eModeNone = 0, eModeAllSame = 2, eModeByPoint = 3, eModeByPolygon = 6, eModeByCorner = 7 };

/// How many values the mapping asks for. -1 for any other than by point or by corner, and for the corners of
/// what is no mesh.
int CountParts(const KNyxGeometry& geometry, int mapping)
{
    // A cube of 8 points and 6 quads gives 8 by point and 24 by corner. Without a mesh the cast is
    // null, and the corners give -1.
    const auto* mesh = KNyxCast<KNyxMesh>(&geometry);
    return mapping == eByControlPoint            ? geometry.GetControlPointsCount()
           : mapping == eByPolygonVertex && mesh ? mesh->GetPolygonVertexCount()
                                                 : -1;
}

/// Whether it has one value for each point or each corner.
bool IsComplete(const Element* element, const KNyxGeometry& geometry)
{
    // With indices it is their number that has to fit, not that of the values: 24 indices into 8
    // values are complete for 24 corners. The -1 for other mappings equals no count, so these are
    // refused without a test of their own.
    return element && element->UsesDirectArray() &&
           CountParts(geometry, element->GetMappingMode()) == (element->UsesIndexArray()
                                                                   ? element->GetIndexArray().GetCount()
                                                                   : element->GetDirectArray().GetCount());
}

/// Gives for a part of the geometry the place of its value in an element.
class KPlaces
{
public:
    // Holds the index array locked as long as it lives, so the array should not be resized
    // meanwhile.
    explicit KPlaces(const Element& element)
        : mIsIndexed(element.UsesIndexArray()), mIndices(element.GetIndexArray())
    {}
    int operator()(int part) const
    {
        // Without indices the part itself is returned, however large, and callers have to check it
        // against the number of values. With indices, a part beyond their end gets place 0. A
        // stored index is passed on as it is, including -1.
        return !mIsIndexed ? part : size_t(part) < mIndices.size() ? mIndices[size_t(part)] : 0;
    }

private:
    const bool mIsIndexed;
    const KNyxLockedArray<const int> mIndices;
};

// ---- Writing

/// One number for each part. Files have no polygons without corners.
template <class Function>
void PutOfParts(KRecordWriter& out, const char* name, const KNyxGeometry& geometry, int mapping,
                Function getNumber)
{
    // Polygons are counted here because CountParts knows only points and corners. For a geometry
    // that is no mesh, polygon mapping ends up with -1, and the loop does not run.
    const auto* mesh = mapping == eByPolygon ? KNyxCast<KNyxMesh>(&geometry) : nullptr;
    const int count = mesh                  ? mesh->GetPolygonCount()
                      : mapping == eAllSame ? 1
                                            : CountParts(geometry, mapping);
    std::vector<int> numbers;
    for (int part = 0; part < count; ++part) {
        // The function still receives the original number of the polygon. With sizes 4, 0 and 3 it
        // is called for 0 and 2, and two numbers are written.
        if (!mesh || mesh->GetPolygonSize(part) > 0)
            numbers.push_back(getNumber(part));
    }
    out.PutNumbers(name, numbers.data(), numbers.size());
}

/// So many values of the element, each that of the part which the function names; zeros where there is none.
template <class T, class Function>
void PutResolved(KRecordWriter& out, const char* name, const KNyxLayerElementTemplate<T>& element, int count,
                 int size, Function getPart, const std::optional<KVectorTurn>& turn = {})
{
    const KNyxLockedArray<const T> values(element.GetDirectArray());
    const KPlaces places(element);
    // The values are asked for in pieces: the function gets the number of the first item and a
    // span to fill. Each span has to hold whole items, as the loop ends only on meeting its end
    // exactly. With size 3, a span of 6 that starts at item 10 takes items 10 and 11.
    out.PutMadeNumbers<double>(name, count, size, [&](int item, std::span<double> numbers) {
        for (auto next = numbers.begin(); next != numbers.end(); ++item) {
            // A negative place turns into a huge number by the cast, so the one comparison below
            // catches both ends.
            const size_t place = size_t(places(getPart(item)));
            T value = place < values.size() ? values[place] : T();
            if constexpr (std::is_same_v<T, KNyxVector4>)
                value = turn ? (*turn)(value) : value;
            // Copies only the first components: a normal is kept as a vector of four, of which
            // three are written.
            next = std::copy_n(&value[0], size, next);
        }
    });
}

/// A layer with textures, and the numbers that these have among all "Texture" records of the geometry.
struct KTexturedLayer
{
    /// -1 for none.
    int GetId(int place) const
    {
        // A place past the end falls back to the first texture instead of none. The result may
        // still be -1 if the entry there has no texture.
        return place < 0 || ids.empty() ? -1 : ids[size_t(place) < ids.size() ? size_t(place) : 0];
    }

    // Both pointers are borrowed from the geometry, which has to outlive this object.
    const KNyxLayer* layer;
    const KTextureElement* element;
    // One entry for each place in the texture array of the element; -1 where that array holds
    // null.
    std::vector<int> ids = {};
};

// Fixes the order of the "Texture" records. Whoever writes the records or numbers that point to
// them builds this list from the same geometry and node and so arrives at the same numbers.
struct KTextureList
{
    KTextureList(const KNyxGeometry& geometry, const KNyxNode& node)
    {
        for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
            if (const KTextureElement* element = layer->GetTextures(kDiffuse))
                Add({layer, element}, node);
        }
    }

    // Adds one layer with its textures, or nothing if there is no texture to show. Layers left out
    // here do not count in the numbering of further layers either.
    void Add(KTexturedLayer textured, const KNyxNode& node)
    {
        std::vector<KNyxTexture*> own;
        for (KNyxTexture* texture : KNyxLockedArray<KNyxTexture* const>(textured.element->GetDirectArray()))
            own.push_back(texture);
        // An element that does not use its own array refers to the textures connected to the node.
        if (!textured.element->UsesDirectArray())
            own = GetConnected<KNyxTexture>(node);
        // Where all is the same, a mesh has its first texture.
        const int first = textured.element->GetMappingMode() == eAllSame ? KPlaces(*textured.element)(0) : 0;
        // An element that is the same all over but has a negative index shows no texture.
        if (first < 0 || own.empty())
            return;
        textured.ids.resize(own.size(), -1);
        for (size_t i = 0; i < own.size(); ++i) {
            // Starts at the shown texture and wraps around. With three textures of which the one
            // at place 2 is shown, the records follow the places 2, 0, 1. If the list was empty
            // before, ids becomes 1, 2, 0.
            if (const size_t place = (i + (size_t(first) < own.size() ? size_t(first) : 0)) % own.size();
                own[place]) {
                textured.ids[place] = int(textures.size());
                textures.push_back(own[place]);
            }
        }
        layers.push_back(std::move(textured));
    }

    // A texture used twice is listed twice and gets two records; the reader joins them again in
    // ReadShared.
    std::vector<KNyxTexture*> textures;
    std::vector<KTexturedLayer> layers;
};

/// Of a layered texture, the lowest one tells.
bool IsShown(const KNyxTexture* texture, std::span<KNyxTexture* const> shown)
{
    if (const auto* layered = KNyxCast<KNyxLayeredTexture>(texture))
        texture = layered->GetSrcObject<KNyxTexture>();
    // A material without a texture has nothing to lose and counts as shown.
    return !texture || std::ranges::find(shown, texture) != shown.end();
}

// One number for each polygon that has corners, or a single one for any other mapping.
void WriteTextureIds(KRecordWriter& out, const KNyxGeometry& geometry, const KTexturedLayer& textured)
{
    const KPlaces places(*textured.element);
    PutOfParts(out, "TextureId", geometry,
               textured.element->GetMappingMode() == eByPolygon ? eByPolygon : eAllSame,
               [&](int part) { return textured.GetId(places(part)); });
}

void WriteLayerUVs(KRecordWriter& out, const KNyxGeometry& geometry, const KNyxLayerElementUV& uvs)
{
    // Coordinates by polygon, or with a count that does not fit, are given up here, and the reader
    // then stops at this mode too.
    if (!IsComplete(&uvs, geometry))
        return out.Put("UVMode", eModeNone);
    const int count = uvs.GetDirectArray().GetCount();
    // Points without indices give 3, corners with indices 7 + 1 = 8. ReadLayerUVs takes the number
    // apart the same way.
    out.Put("UVMode", (uvs.GetMappingMode() == eByControlPoint ? eModeByPoint : eModeByCorner) +
                          int(uvs.UsesIndexArray()));
    out.Put("UVCount", count);
    WriteElementValues(out, "UV", uvs.GetDirectArray(), 2);
    if (!uvs.UsesIndexArray())
        return;
    out.Put("UVIdCount", uvs.GetIndexArray().GetCount());
    const KPlaces places(uvs);
    PutOfParts(out, "UVId", geometry, uvs.GetMappingMode(),
               [&](int part) { return places(part) < count ? places(part) : 0; });
}

void WriteLayerTextureInfo(KRecordWriter& out, const KNyxGeometry& geometry, const KTexturedLayer& textured)
{
    const KTextureElement& element = *textured.element;
    const auto* mesh = KNyxCast<KNyxMesh>(&geometry);
    const auto mapping = element.GetMappingMode();
    const int count = element.GetIndexArray().GetCount();
    // Polygon mapping needs exactly one index for each polygon. A single index may be missing when
    // all is the same, since place 0 is then taken.
    const bool fits = mapping == eNoMapping || (mapping == eAllSame && count <= 1) ||
                      (mapping == eByPolygon && mesh && count == mesh->GetPolygonCount());
    // Leaves before the block is opened. The surrounding "GeometryLayer" is then without this
    // block, and the reader passes over it.
    if (!fits || element.GetReferenceMode() != eIndexToDirect)
        return out.WarnOnce(geometry,
                            "version 5 has textures for whole geometries or by the indices of polygons");
    auto block = out.OpenBlock("LayerTextureInfo");
    out.Put("TextureBlendMode", element.GetBlendMode());
    out.Put("TextureMode", mapping == eNoMapping ? eModeNone
                           : mapping == eAllSame ? eModeAllSame
                                                 : eModeByPolygon);
    out.Put("TextureIdCount", mapping == eByPolygon ? count : 1);
    WriteTextureIds(out, geometry, textured);
    // The coordinates come from the layer of the texture, so those in a layer without a listed
    // texture are not written here.
    if (const KNyxLayerElementUV* uvs = textured.layer->GetUVs())
        WriteLayerUVs(out, geometry, *uvs);
}

void WriteLinks(KRecordWriter& out, KNyxGeometry& geometry)
{
    // Only the first skin is taken. Without one, the loop below has no cluster to start with.
    auto* skin = KNyxCast<KNyxSkin>(geometry.GetDeformer(0, KNyxDeformer::eSkin));
    for (int i = 0; KNyxCluster* cluster = skin ? skin->GetCluster(i) : nullptr; ++i) {
        // The block is named after the linked node, so a cluster without one has no block.
        if (const KNyxNode* link = cluster->GetLink()) {
            auto block = out.OpenBlock("Link", KNyxObject::StripPrefix(out.GetStoredName(*link)));
            kClusterBody.write(out, *cluster);
        }
    }
    // The skin accounts for one deformer; a second skin or another kind raises the count above
    // that and brings the warning.
    if (geometry.GetDeformerCount() > (skin ? 1 : 0))
        out.WarnOnce(geometry, "version 5 has no other deformers than one skin");
}

// The last argument holds the layers that get a block of their own, so that coordinates in other
// layers can be told as lost.
void WarnOfLostElements(KRecordWriter& out, const KNyxGeometry& geometry,
                        std::span<const KTexturedLayer> further)
{
    const bool isMesh = geometry.Is(KNyxMesh::ClassId);
    bool isLost = false;
    for (int i = Element::eNormals; i < Element::eElementTypeCount; ++i) {
        const auto type = Element::ELayerElementType(i);
        const bool isOfMesh =
            type == Element::eNormals || type == Element::ePolygonGroups || type == Element::eVertexColors;
        // The comparison turns the condition into the number of sets that may exist. Two sets of
        // normals on a mesh are 2 > 1 and lost; on another surface even one is 1 > 0.
        if (type != Element::eUVs && type != kDiffuse)
            isLost |= geometry.GetLayerCount(type) > int(type == Element::eMaterials || (isMesh && isOfMesh));
    }
    // A mesh starts at layer 1, as the coordinates of its layer 0 go into "GeometryUVInfo". Other
    // geometries start at 0.
    for (int i = isMesh; const KNyxLayer* layer = geometry.GetLayer(i); ++i)
        isLost |=
            layer->GetUVs() && std::ranges::find(further, layer, &KTexturedLayer::layer) == further.end();
    if (isLost)
        out.WarnOnce(geometry,
                     "version 5 has only diffuse textures, their coordinates, and one set of normals, "
                     "materials, groups and colours");
}

/// Readers tell the mapping by the count: one for each point, or else for each corner.
void WriteNormals(KRecordWriter& out, const KNyxMesh& mesh)
{
    const KNyxLayer* layer = mesh.GetLayer(0, Element::eNormals);
    if (!layer)
        return;
    const KNyxLayerElementNormal& normals = *layer->GetNormals();
    const auto mapping = normals.GetMappingMode();
    const int pointCount = mesh.GetControlPointsCount(), cornerCount = mesh.GetPolygonVertexCount();
    auto put = [&](int count, auto getPart) {
        // The values are turned by the pivot of the mesh, if it has such a turn.
        PutResolved(out, "Normals", normals, count, 3, getPart, GetPivotTurn(mesh));
    };
    // All mappings but those by corner and by polygon are written by point; with a single value
    // for all, each point repeats the value of part 0.
    if (mapping != eByPolygonVertex && mapping != eByPolygon)
        return put(pointCount, [&](int point) { return mapping == eAllSame ? 0 : point; });
    // The counts differ, so a reader recognises the corners, and the values can go out in their
    // own order.
    if (mapping == eByPolygonVertex && cornerCount != pointCount)
        return put(cornerCount, std::identity());
    // Holds for each normal to write the corner or polygon it is taken from. This is needed for
    // polygon mapping, which has to be spread to the corners, and for meshes with as many corners
    // as points.
    std::vector<int> parts(size_t(cornerCount), -1);
    bool isShared = false;
    for (int i = 0; const KNyxPolygonRecord& polygon : mesh.GetPolygons()) {
        for (int corner = polygon.mIndex; corner < polygon.mIndex + polygon.mSize; ++corner) {
            // With equal counts a reader takes the normals as those of the points, so they have to
            // be sorted by point. A single quad has 4 of each, and the normal of a corner then
            // goes to the point that this corner uses.
            const size_t item =
                size_t(cornerCount == pointCount ? mesh.GetPolygonVertices()[corner] : corner);
            if (item >= parts.size())
                continue;
            // If several corners use one point, the last of them wins and the others are lost,
            // which is reported below.
            isShared |= parts[item] >= 0;
            parts[item] = mapping == eByPolygon ? i : corner;
        }
        ++i;
    }
    // Points that no corner uses still have -1 and take part 0, because the count has to stay
    // complete.
    put(cornerCount, [&](int item) { return std::max(parts[size_t(item)], 0); });
    if (isShared)
        out.WarnOnce(mesh, "version 5 has normals by point for a mesh with as many points as corners");
}

void WriteMaterialAssignation(KRecordWriter& out, const KNyxMesh& mesh, const KNyxNode& node)
{
    const KNyxLayerElementMaterial* element = FindMaterials(mesh);
    const char* word = GetWord(kMaterialMappings, element ? element->GetMappingMode() : eAllSame);
    // The mapping is taken back from the word, so that the count of numbers fits what the file
    // says even if the table lacks the mapping of the element.
    const int mapping = FindWord(kMaterialMappings, word);
    const std::vector<KNyxSurfaceMaterial*> materials = ListEarlyMaterials(node);
    out.Put("MaterialAssignation", word);
    // Without assignments each part gets the last material: 2 out of three, and 0 if there is
    // none.
    if (!element || materials.empty())
        return PutOfParts(out, "Materials", mesh, mapping,
                          [&](int) { return std::max(int(materials.size()) - 1, 0); });
    std::unordered_map<const KNyxSurfaceMaterial*, int> places;
    // If a material is listed twice, emplace keeps its first place.
    for (size_t i = 0; i < materials.size(); ++i)
        places.emplace(materials[i], int(i));
    std::vector<int> ofElement; // -1 for those that have left the node
    for (const KNyxSurfaceMaterial* material : GetShownMaterials(element, node))
        ofElement.push_back(places.contains(material) ? places[material] : -1);
    const bool isIndexed = element->UsesIndexArray();
    const KNyxLockedArray<const int> indices(element->GetIndexArray());
    PutOfParts(out, "Materials", mesh, mapping, [&](int part) {
        // Parts beyond the indices have no material. The cast below makes -1 too large for the
        // list, so it comes out as -1 again.
        const int index = !isIndexed ? part : size_t(part) < indices.size() ? indices[size_t(part)] : -1;
        return size_t(index) < ofElement.size() ? ofElement[size_t(index)] : -1;
    });
}

// An empty list of groups leaves the record out, and the reader then puts the mesh into one group.
void WritePolygonGroups(KRecordWriter& out, const KNyxMesh& mesh)
{
    if (const std::vector<int> groups = GetPolygonGroups(mesh); !groups.empty())
        PutOfParts(out, "PolygonGroup", mesh, eByPolygon,
                   [&](int polygon) { return groups[size_t(polygon)]; });
}

void WriteUVInfo(KRecordWriter& out, const KNyxMesh& mesh)
{
    const KNyxLayerElementUV* uvs = mesh.GetLayer(0) ? mesh.GetLayer(0)->GetUVs() : nullptr;
    // Coordinates without a single value count as none.
    const auto ownMapping = uvs && uvs->GetDirectArray().GetCount() > 0 ? uvs->GetMappingMode() : eNoMapping;
    const bool isSpread = ownMapping == eByPolygon || ownMapping == eAllSame; // to the corners
    const auto mapping = isSpread ? eByPolygonVertex : ownMapping;
    // The block is written even for a mesh without coordinates, with only the version and the
    // mapping in it.
    auto block = out.OpenBlock("GeometryUVInfo");
    out.Put("Version", 240);
    out.Put("MappingInformationType", GetWord(kUVMappings, mapping));
    if (mapping == eByControlPoint) {
        // Indices are resolved here, as the form by point has no record for them.
        PutResolved(out, "TextureUV", *uvs, mesh.GetControlPointsCount(), 2, std::identity());
    } else if (mapping == eByPolygonVertex) {
        WriteElementValues(out, "TextureUV", uvs->GetDirectArray(), 2);
        if (isSpread) {
            const KPlaces places(*uvs);
            std::vector<int> indices;
            // Repeats the place of each polygon for all its corners. With sizes 4 and 3 and the
            // places 5 and 6 this gives 5 5 5 5 6 6 6. With one value for all, the place of part 0
            // is repeated throughout.
            for (int i = 0; i < mesh.GetPolygonCount(); ++i)
                indices.resize(indices.size() + size_t(mesh.GetPolygonSize(i)),
                               places(ownMapping == eByPolygon ? i : 0));
            out.PutNumbers("TextureUVVerticeIndex", indices.data(), indices.size());
        } else if (uvs->UsesIndexArray() && uvs->GetIndexArray().GetCount() > 0) {
            // For direct values no indices are written: on reading, ReadUVInfo numbers them from 0
            // upwards itself.
            WriteElementValues(out, "TextureUVVerticeIndex", uvs->GetIndexArray());
        }
    }
}

void WriteColorInfo(KRecordWriter& out, const KNyxMesh& mesh)
{
    const KNyxLayer* layer = mesh.GetLayer(0, Element::eVertexColors);
    if (!layer)
        return;
    const Element& colors = *layer->GetVertexColors();
    // Colours by polygon, or with a wrong count, are dropped as a whole before the block is
    // opened.
    if (!IsComplete(&colors, mesh))
        return out.WarnOnce(mesh, "version 5 has colours only for all points or all corners");
    auto block = out.OpenBlock("VertexColorInfo");
    out.Put("Version", 100);
    out.Put("MappingInformationType", GetWord(kColorMappings, colors.GetMappingMode()));
    WriteElementValues(out, "Colors", colors.GetDirectArray(), 4);
    if (colors.UsesIndexArray())
        WriteElementValues(out, "ColorIndex", colors.GetIndexArray());
}

// ---- Reading. Indices count among the materials and textures of the node, until the scene is completed.

template <class T>
T& MakeElement(KNyxGeometry& geometry, int mapping, Element::EReferenceMode reference)
{
    // The element is not in any layer yet. Callers put it into one right away, before they fill
    // its arrays.
    T* element = T::Create(&geometry, "");
    element->SetMappingMode(Element::EMappingMode(mapping));
    element->SetReferenceMode(reference);
    return *element;
}

KNyxLayer& AddLayer(KNyxGeometry& geometry)
{
    // CreateLayer gives a number, and a missing layer behind it is treated as lack of memory.
    KNyxLayer* layer = geometry.GetLayer(geometry.CreateLayer());
    if (!layer)
        throw std::bad_alloc();
    return *layer;
}

// The data that a mesh has once all go to this layer, whichever of the readers happens to come
// first and makes it.
KNyxLayer& NeedFirstLayer(KNyxGeometry& geometry)
{
    return geometry.GetLayer(0) ? *geometry.GetLayer(0) : AddLayer(geometry);
}

bool Has(KRecordReader& in, const char* name) { return in.GetFile().FieldGetInstanceCount(name) > 0; }

/// Gives the array zeros up to the count, if the file may ask for them.
void FillUp(KRecordReader& in, KNyxLayerElementArray& array, int count, size_t size = sizeof(int))
{
    // The size is worked out in 64 bits so that a large count cannot overflow. With 4 numbers for
    // 10 polygons, 6 * 4 bytes are asked for. If that is refused, the array stays short, so
    // callers must not rely on the count.
    if (in.MayFillIn((int64_t(count) - array.GetCount()) * int64_t(size)))
        array.SetCount(count);
}

/// Connects the objects of these records to the node, and returns their places there: one may come twice.
std::vector<int> ReadShared(KRecordReader& in, const char* name, bool isWanted,
                            KNyxObject* (*read)(KRecordReader&))
{
    std::vector<int> places;
    std::unordered_map<const KNyxObject*, int> known;
    while (auto record = in.Open(Has(in, name) && isWanted ? name : "")) {
        KNyxObject* object = read(in);
        // The size is taken before the insertion, so new objects get 0, 1, 2 and so on. Records
        // for A, B and A again return 0, 1, 0, while only two objects are connected.
        const auto [place, isNew] = known.try_emplace(object, int(known.size()));
        if (isNew)
            in.mInside.node->ConnectSrcObject(object);
        places.push_back(place->second);
    }
    return places;
}

/// -1 stands for none, and any other number outside the list for the first one.
void ReadTextureIds(KRecordReader& in, const KNyxGeometry& geometry, KTextureElement& element,
                    std::span<const int> places)
{
    // First fills up missing numbers and then translates them all from the numbering of the
    // records to that of the node. The mapping of the element must be set before, as it decides on
    // the count.
    KNyxLayerElementArrayTemplate<int>& indices = element.GetIndexArray();
    ReadElementValues(in, "TextureId", indices);
    const auto* mesh = element.GetMappingMode() == eByPolygon ? KNyxCast<KNyxMesh>(&geometry) : nullptr;
    FillUp(in, indices, mesh ? mesh->GetPolygonCount() : 1);
    // Only polygons fall back to the first texture; a single number outside the list becomes -1.
    const int first = mesh && !places.empty() ? places[0] : -1;
    for (int& id : KNyxLockedArray<int>(indices)) {
        // With the places 0, 1, 0 the number 2 becomes 0. A 7 by polygon becomes 0 as well, while
        // -1 is too large after the cast, fails the second test and stays.
        if (size_t(id) < places.size())
            id = places[size_t(id)];
        else if (id != -1)
            id = first;
    }
}

void ReadLayerUVs(KRecordReader& in, KNyxGeometry& geometry, KNyxLayer& layer)
{
    const int mode = in.GetFile().FieldReadI("UVMode");
    if (mode == eModeNone)
        return;
    // The indexed modes are one above the plain ones: 4 goes with 3, and 8 with 7. The subtraction
    // below brings them back to the plain mode.
    const bool isIndexed = mode == eModeByPoint + 1 || mode == eModeByCorner + 1;
    const int mapping = mode - isIndexed == eModeByPoint    ? eByControlPoint
                        : mode - isIndexed == eModeByCorner ? eByPolygonVertex
                                                            : eNoMapping;
    const int partCount = CountParts(geometry, mapping);
    // For a mode that does not fit the geometry, the layer still gets an element, but one without
    // mapping and values.
    auto& uvs = MakeElement<KNyxLayerElementUV>(geometry, partCount < 0 ? eNoMapping : mapping,
                                                isIndexed ? eIndexToDirect : eDirect);
    layer.SetUVs(&uvs);
    if (partCount < 0)
        return;
    // The count in the file is a claim, so it is limited to the values that are really there: 10
    // announced with 8 present gives 8.
    const int count = std::clamp(in.GetFile().FieldReadI("UVCount"), 0,
                                 ReadElementValues(in, "UV", uvs.GetDirectArray(), 2));
    uvs.GetDirectArray().SetCount(count);
    if (!isIndexed)
        return;
    ReadElementValues(in, "UVId", uvs.GetIndexArray());
    FillUp(in, uvs.GetIndexArray(), partCount);
    // Indices that point outside the values are set to 0, so no later lookup leaves the array.
    for (int& index : KNyxLockedArray<int>(uvs.GetIndexArray()))
        index = index >= 0 && index < count ? index : 0;
}

void ReadGeometryLayers(KRecordReader& in, KNyxGeometry& geometry, std::span<const int> textures)
{
    while (auto block = in.OpenBlock("GeometryLayer")) {
        auto info = in.OpenBlock("LayerTextureInfo");
        // A block without texture information makes neither an element nor a layer.
        if (!info)
            continue;
        const int mode = in.GetFile().FieldReadI("TextureMode");
        // Stays for unknown modes, and for polygon mapping on a geometry that has no polygons.
        int mapping = eNoMapping;
        if (mode == eModeAllSame)
            mapping = eAllSame;
        else if (mode == eModeByPolygon && geometry.Is(KNyxMesh::ClassId))
            mapping = eByPolygon;
        auto& element = MakeElement<KTextureElement>(geometry, mapping, eIndexToDirect);
        element.SetBlendMode(KTextureElement::EBlendMode(
            in.GetFile().FieldReadI("TextureBlendMode", KTextureElement::eModulate)));
        KNyxLayer& layer = AddLayer(geometry);
        layer.SetTextures(kDiffuse, &element);
        ReadTextureIds(in, geometry, element, textures);
        ReadLayerUVs(in, geometry, layer);
    }
}

void ReadNormals(KRecordReader& in, KNyxMesh& mesh)
{
    if (!Has(in, "Normals"))
        return;
    // Starts by point and changes to corners below if the count says so.
    auto& normals = MakeElement<KNyxLayerElementNormal>(mesh, eByControlPoint, eDirect);
    NeedFirstLayer(mesh).SetNormals(&normals);
    const int count = ReadElementValues(in, "Normals", normals.GetDirectArray(), 3);
    // An empty record asks for normals without giving them, and the mesh makes its own. Otherwise
    // the count decides: for 8 points and 24 corners, 8 normals are by point and 24 by corner.
    // Equal counts are taken as points, on which WriteNormals relies.
    if (count == 0)
        mesh.InitNormals();
    else if (count != mesh.GetControlPointsCount())
        normals.SetMappingMode(eByPolygonVertex);
}

void ReadPolygonGroups(KRecordReader& in, KNyxMesh& mesh)
{
    const std::span<const int> groups = in.GetNumbers<int>("PolygonGroup");
    // A missing record, or one whose length is not the number of polygons, gives a single group 0
    // and no element.
    if (groups.empty() || std::ssize(groups) != mesh.GetPolygonCount())
        return SetPolygonGroups(mesh, std::array{0});
    // The groups are kept twice, in the polygons of the mesh and in an element of its first layer,
    // and both have to agree.
    SetPolygonGroups(mesh, groups);
    auto& element = MakeElement<KNyxLayerElementPolygonGroup>(mesh, eByPolygon, eIndex);
    NeedFirstLayer(mesh).SetPolygonGroups(&element);
    element.GetIndexArray().SetCount(int(groups.size()));
    KNyxLockedArray<int> indices(element.GetIndexArray());
    std::copy_n(groups.begin(), indices.size(), indices.begin());
}

void ReadColorInfo(KRecordReader& in, KNyxMesh& mesh)
{
    auto block = in.OpenBlock("VertexColorInfo");
    if (!block)
        return;
    auto& colors = MakeElement<KNyxLayerElementVertexColor>(
        mesh, FindWord(kColorMappings, in.GetFile().FieldReadC("MappingInformationType")), eDirect);
    NeedFirstLayer(mesh).SetVertexColors(&colors);
    const int count = ReadElementValues(in, "Colors", colors.GetDirectArray(), 4);
    // The element was made as direct and becomes an indexed one only if there are indices.
    if (ReadElementValues(in, "ColorIndex", colors.GetIndexArray()) > 0)
        colors.SetReferenceMode(eIndexToDirect);
    // Colours that do not cover all points or corners are emptied. This test needs the final
    // reference mode, so it has to come last.
    if (count == 0 || !IsComplete(&colors, mesh))
        colors.Clear();
}

/// Other surfaces have their first material all over.
void ReadMaterialAssignation(KRecordReader& in, KNyxGeometry& geometry, std::span<const int> places)
{
    const auto* mesh = KNyxCast<KNyxMesh>(&geometry);
    const int mapping =
        mesh ? FindWord(kMaterialMappings, in.GetFile().FieldReadC("MaterialAssignation")) : eAllSame;
    auto& element = MakeElement<KNyxLayerElementMaterial>(geometry, mapping, eIndexToDirect);
    NeedFirstLayer(geometry).SetMaterials(&element);
    // Without numbers the array gets its full length, and its zeros become the first material
    // below. When the mesh is null, the mapping is eAllSame, so neither of the branches that use
    // the mesh is reached.
    if (!mesh || ReadElementValues(in, "Materials", element.GetIndexArray()) == 0)
        element.GetIndexArray().SetCount(mapping == eByPolygon ? mesh->GetPolygonCount()
                                         : mapping == eAllSame ? 1
                                                               : mesh->GetControlPointsCount());
    // Numbers of records become places on the node; anything outside the list, -1 included, means
    // no material.
    for (int& index : KNyxLockedArray<int>(element.GetIndexArray()))
        index = size_t(index) < places.size() ? places[size_t(index)] : -1;
}

void ReadTextureMode(KRecordReader& in, KNyxMesh& mesh, std::span<const int> places)
{
    // Any other word, or none, means one texture for the whole mesh.
    const bool isByPolygon = KString::ViewOf(in.GetFile().FieldReadC("TextureMode")) == "ByPolygon";
    auto& element = MakeElement<KTextureElement>(mesh, isByPolygon ? eByPolygon : eAllSame, eIndexToDirect);
    NeedFirstLayer(mesh).SetTextures(kDiffuse, &element);
    ReadTextureIds(in, mesh, element, places);
}

/// The oldest files leave the word empty and tell it by other records.
Element::EMappingMode ReadUVMapping(KRecordReader& in)
{
    // A missing record is looked up like an empty word; only a record that is there but empty
    // leads on to the older ones.
    if (KString word; !in.Get("MappingInformationType", word) || !word.IsEmpty())
        return Element::EMappingMode(FindWord(kUVMappings, word));
    const int type = in.GetFile().FieldReadI("UVType");
    const bool isByFace = type <= 0 && KString::ViewOf(in.GetFile().FieldReadC("TextureType")) == "ByFace";
    // Type 3 and above is the same all over, and 2 has no mapping. Type 1 is by corner, as are 0
    // and below unless the texture type is "ByFace".
    return type >= 3 ? eAllSame : type == 2 || isByFace ? eNoMapping : eByPolygonVertex;
}

void ReadUVInfo(KRecordReader& in, KNyxMesh& mesh, bool hasTextures)
{
    auto block = in.OpenBlock("GeometryUVInfo");
    if (!block)
        return;
    // The first of the two names that is present is taken.
    const char* name = Has(in, "TextureUV") ? "TextureUV" : Has(in, "TexturePUV") ? "TexturePUV" : nullptr;
    // Textures alone are enough for an element, which then has a mapping but no coordinates.
    if (!name && !hasTextures)
        return;
    const auto mapping = ReadUVMapping(in);
    auto& uvs = MakeElement<KNyxLayerElementUV>(mesh, mapping,
                                                mapping == eByPolygonVertex ? eIndexToDirect : eDirect);
    NeedFirstLayer(mesh).SetUVs(&uvs);
    const int count = name ? ReadElementValues(in, name, uvs.GetDirectArray(), 2) : 0;
    // Only coordinates by corner have indices. All others are brought to one value for each point,
    // or to none if the file has no values.
    if (mapping != eByPolygonVertex)
        return FillUp(in, uvs.GetDirectArray(), name ? mesh.GetControlPointsCount() : 0, sizeof(KNyxVector2));
    if (ReadElementValues(in, Has(in, "TextureVertexIndex") ? "TextureVertexIndex" : "TextureUVVerticeIndex",
                          uvs.GetIndexArray()) > 0)
        return;
    // Without indices each value belongs to the corner of the same number: 4 values get the
    // indices 0 1 2 3.
    uvs.GetIndexArray().SetCount(count);
    KNyxLockedArray<int> indices(uvs.GetIndexArray());
    std::iota(indices.begin(), indices.end(), 0);
}

} // namespace

// This order is the numbering of the material records, and the writers below depend on getting the
// same list from each call. First come the materials connected to the node, then those that the
// geometry shows without such a connection.
std::vector<KNyxSurfaceMaterial*> ListEarlyMaterials(const KNyxNode& node)
{
    std::vector<KNyxSurfaceMaterial*> materials = GetConnected<KNyxSurfaceMaterial>(node);
    std::unordered_set<const KNyxSurfaceMaterial*> known(materials.begin(), materials.end());
    // Null counts as known, so empty entries are not added.
    known.insert(nullptr);
    const KNyxGeometry* geometry = node.GetGeometry();
    const KNyxLayerElementMaterial* element = geometry ? FindMaterials(*geometry) : nullptr;
    const std::vector<KNyxSurfaceMaterial*> shown = GetShownMaterials(element, node);
    for (KNyxSurfaceMaterial* material : shown) {
        if (known.insert(material).second)
            materials.push_back(material);
    }
    // Only meshes have indices there: surfaces show the first one.
    if (element && !geometry->Is(KNyxMesh::ClassId)) {
        const size_t index = size_t(KPlaces(*element)(0));
        const auto first = std::ranges::find(materials, index < shown.size() ? shown[index] : nullptr);
        // Moves the shown material to the front and keeps the order of the rest: A B C with C
        // shown becomes C A B.
        if (first != materials.end())
            std::rotate(materials.begin(), first, first + 1);
    }
    return materials;
}

// Writes the records that others refer to by number, then the links, the shapes and the further
// texture layers. The node has to be set in the writer.
void WriteEarlyGeometry(KRecordWriter& out, KNyxGeometry& geometry)
{
    const KNyxNode& node = *out.mInside.node;
    const KTextureList list(geometry, node);
    for (KNyxSurfaceMaterial* material : ListEarlyMaterials(node)) {
        WriteEarlyMaterial(out, *material);
        const KNyxProperty diffuse = material->FindProperty(KNyxSurfaceMaterial::sDiffuse);
        if (out.mOptions.texture && !IsShown(diffuse.GetSrcObject<KNyxTexture>(), list.textures))
            out.WarnOnce(*material,
                         "version 5 has textures only where polygons have the index of their material");
    }
    // One record for each entry and in this order, also for repeated textures, because the texture
    // numbers count these records.
    for (KNyxTexture* texture : list.textures)
        WriteEarlyTexture(out, *texture);
    WriteLinks(out, geometry);
    WriteShapes(out, geometry);
    // The Boolean becomes 1 for a mesh, whose first textured layer is told by WriteEarlyShading,
    // and 0 for any other geometry.
    const size_t first = geometry.Is(KNyxMesh::ClassId); // which has records of its own for one layer
    for (size_t i = first; i < list.layers.size(); ++i) {
        auto block = out.OpenBlock("GeometryLayer");
        out.Put("LayerIndex", int(i - first));
        WriteLayerTextureInfo(out, geometry, list.layers[i]);
    }
    // The limit is for a mesh without textured layers, where starting at 1 would lie beyond the
    // empty list.
    WarnOfLostElements(out, geometry, std::span(list.layers).subspan(std::min(first, list.layers.size())));
}

// Tells how the materials and the first textured layer lie on the mesh. The numbers rest on the
// same two lists that WriteEarlyGeometry writes as records.
void WriteEarlyShading(KRecordWriter& out, const char*, KNyxMesh& mesh)
{
    WriteNormals(out, mesh);
    WriteMaterialAssignation(out, mesh, *out.mInside.node);
    const KTextureList list(mesh, *out.mInside.node);
    const auto mapping = list.layers.empty() ? eNoMapping : list.layers[0].element->GetMappingMode();
    if (mapping == eByPolygon || mapping == eAllSame)
        out.Put("TextureMode", mapping == eByPolygon ? "ByPolygon" : "ByModel");
    // For a whole mesh no number is written. The reader fills in 0, the first texture, and
    // KTextureList has put the shown one there.
    if (mapping == eByPolygon)
        WriteTextureIds(out, mesh, list.layers[0]);
}

void WriteEarlyLayers(KRecordWriter& out, KNyxGeometry& geometry)
{
    const auto* mesh = KNyxCast<KNyxMesh>(&geometry);
    // Surfaces have only the number of their materials here; meshes use the same record name for
    // the assignment.
    if (!mesh)
        return out.Put("Materials", int(ListEarlyMaterials(*out.mInside.node).size()));
    WritePolygonGroups(out, *mesh);
    WriteUVInfo(out, *mesh);
    WriteColorInfo(out, *mesh);
}

// Materials and textures are read before all else, since their places on the node are needed to
// translate the numbers in the records that follow.
void ReadEarlyLayers(KRecordReader& in, KNyxGeometry& geometry)
{
    if (const std::vector<int> materials =
            ReadShared(in, "Material", in.mOptions.material, ReadEarlyMaterial);
        !materials.empty())
        ReadMaterialAssignation(in, geometry, materials);
    // If textures are not wanted, the list is empty, and texture numbers by polygon then become
    // -1.
    const std::vector<int> textures = ReadShared(in, "Texture", in.mOptions.texture, ReadEarlyTexture);
    if (auto* mesh = KNyxCast<KNyxMesh>(&geometry)) {
        ReadNormals(in, *mesh);
        ReadPolygonGroups(in, *mesh);
        ReadColorInfo(in, *mesh);
        if (!textures.empty())
            ReadTextureMode(in, *mesh, textures);
        ReadUVInfo(in, *mesh, !textures.empty());
    }
    // Comes last, because it appends layers, and those must follow the first layer that the steps
    // above fill.
    ReadGeometryLayers(in, geometry, textures);
}

} // namespace nyxsdk_cm_infra
