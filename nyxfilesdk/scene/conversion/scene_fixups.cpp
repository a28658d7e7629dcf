#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/layers/node_meanings.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/conversion/material_copy.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <set>
#include <span>
#include <unordered_map>
#include <unordered_set>

// What scenes need after they are read and before they are written. Most of it is about the materials of
// geometries, which stand on layers in scenes and on nodes in files (scene.h tells of both forms). A file has
// one set of indices for all nodes that share a geometry, so their materials must come in one order.

namespace nyxsdk_cm_infra
{

namespace
{

using ELayerElementType = KNyxLayerElement::ELayerElementType;

bool IsLocked(const KNyxLayerElementArray& array)
{
    return array.IsWriteLocked() || array.GetReadLockCount() > 0;
}

/// Whether there is an element that nobody is working on.
bool IsFree(const KNyxLayerElement* element)
{
    return element && !IsLocked(element->GetDirectArray()) && !IsLocked(element->GetIndexArray());
}

template <class Function>
void ForEachMaterialElement(KNyxGeometry& geometry, Function function)
{
    std::unordered_set<const KNyxLayerElement*> known; // layers may share one
    for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        if (KNyxLayerElementMaterial* element = layer->GetMaterials();
            IsFree(element) && known.insert(element).second)
            function(*element);
    }
}

/// In the order in which textures are connected to nodes.
template <class Function>
void ForEachTextureElement(KNyxGeometry& geometry, Function function)
{
    for (int channel : kNodeTextureOrder) {
        const auto type = ELayerElementType(channel);
        for (int i = 0; KNyxLayer* layer = geometry.GetLayer(i); ++i) {
            if (KNyxLayerElementTexture* element = layer->GetTextures(type); IsFree(element))
                function(*element, type);
        }
    }
}

template <class T>
using KObjects = std::vector<T*>;

template <class T>
KObjects<T> GetValues(const KNyxLayerElementTemplate<T*>& element)
{
    KNyxLockedArray<T* const> values(element.GetDirectArray());
    return {values.begin(), values.end()};
}

template <class T>
void SetValues(KNyxLayerElementTemplate<T*>& element, const KObjects<T>& objects)
{
    element.GetDirectArray().SetCount(int(objects.size()));
    KNyxLockedArray<T*> values(element.GetDirectArray());
    std::copy_n(objects.begin(), std::min(objects.size(), values.size()), values.begin());
}

/// Null when the index is out of range.
template <class T>
T* GetAt(const KObjects<T>& objects, int index)
{
    return index >= 0 && size_t(index) < objects.size() ? objects[size_t(index)] : nullptr;
}

/// Objects with their places in a list. Null is at -1.
template <class T>
struct KPlaces : std::unordered_map<const T*, int>
{
    explicit KPlaces(const KObjects<T>& objects)
    {
        this->emplace(nullptr, -1);
        for (size_t i = 0; i < objects.size(); ++i)
            this->emplace(objects[i], int(i));
    }
};

template <class Function>
void ChangeIndices(KNyxLayerElement& element, Function change)
{
    for (int& index : KNyxLockedArray<int>(element.GetIndexArray()))
        index = change(index);
}

/// The nodes that use the geometry.
KObjects<KNyxNode> GetNodes(const KNyxObject& geometry)
{
    KObjects<KNyxNode> nodes;
    for (int i = 0; KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i)
        nodes.push_back(node);
    return nodes;
}

template <class T>
void ConnectMissing(KNyxNode& node, const KObjects<T>& objects)
{
    for (T* object : objects) {
        if (object && !node.IsConnectedSrcObject(object))
            node.ConnectSrcObject(object);
    }
}

/// Changes indices that from now on count among the present materials of each node. Those that lead to none
/// are -1. Only an element with one for all polygons names the next one that comes: -1 means any there.
template <class Function>
void SetNodeIndices(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes, Function change)
{
    ShowPresentMaterials(element); // the node may have got more
    int count = 0;
    for (const KNyxNode* node : nodes)
        count = std::max(count, node->GetMaterialCount());
    const int none = element.GetMappingMode() == KNyxLayerElement::eAllSame ? count : -1;
    ChangeIndices(element, [&](int former) {
        const int index = change(former);
        return index >= 0 && index < count ? index : former < 0 ? -1 : none;
    });
}

/// The element shows the materials of the first node. Its indices count among those of each node.
void ShowNodeMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    SetNodeIndices(element, nodes, std::identity());
}

/// Only nodes without any material get those of the first one.
void KeepNodeMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    ShowNodeMaterials(element, nodes);
    const KObjects<KNyxSurfaceMaterial> materials = GetValues(element);
    for (KNyxNode* node : nodes) {
        if (node->GetMaterialCount() == 0)
            ConnectMissing(*node, materials);
    }
}

/// As many of the node's unused materials as there is room for. To fill all of it, the node gets others' too,
/// but none of another scene, which its file would lack.
KObjects<KNyxSurfaceMaterial> PickUnused(const KNyxNode& node, KObjects<KNyxSurfaceMaterial> own,
                                         const KObjects<KNyxSurfaceMaterial>& all, size_t room)
{
    for (auto material = all.begin(); own.size() < room && material != all.end(); ++material) {
        if (!node.IsConnectedSrcObject(*material) && (*material)->GetDocument() == node.GetDocument())
            own.push_back(*material);
    }
    own.resize(std::min(own.size(), room));
    return own;
}

/// The materials of nodes that share geometries. An index of any element stands for one of each node with the
/// geometry.
struct KNodeMaterials
{
    KNodeMaterials(const KObjects<KNyxLayerElementMaterial>& elements, const KObjects<KNyxNode>& nodes)
        : shown(nodes.size()), hasPlaces(nodes.size()), meanings(nodes.size())
    {
        for (const KNyxNode* node : nodes)
            all.push_back(GetConnected<KNyxSurfaceMaterial>(*node));
        const KPlaces<KNyxNode> placesOfNodes(nodes);
        for (KNyxLayerElementMaterial* element : elements) {
            std::map<size_t, KObjects<KNyxSurfaceMaterial>> ofElement;
            for (const KNyxNode* node : GetNodes(*element->GetOwner())) {
                const auto i = size_t(placesOfNodes.at(node));
                ofElement[i] = GetShownMaterials(element, *node);
                hasPlaces[i] = hasPlaces[i] || !ofElement[i].empty();
                if (element->WasGivenMaterials())
                    AddMissing(all[i], ofElement[i]);
            }
            auto& ofIndices = places.emplace_back(element, std::unordered_map<int, size_t>()).second;
            const KNyxLockedArray<const int> indices(element->GetIndexArray());
            for (int index : std::set<int>(indices.begin(), indices.end())) {
                KMeanings<KNyxSurfaceMaterial*>::KMeaning meaning;
                for (const auto& [node, own] : ofElement) {
                    meaning.push_back({node, GetAt(own, index)});
                    shown[node].insert(meaning.back().second);
                }
                ofIndices[index] = meanings.Add(meaning);
            }
        }
        for (size_t i = 0; i < nodes.size(); ++i)
            std::erase_if(unused.emplace_back(all[i]),
                          [&](auto* material) { return shown[i].contains(material); });
    }
    static void AddMissing(KObjects<KNyxSurfaceMaterial>& materials,
                           const KObjects<KNyxSurfaceMaterial>& more)
    {
        for (KNyxSurfaceMaterial* material : more) {
            if (material && std::ranges::find(materials, material) == materials.end())
                materials.push_back(material);
        }
    }
    static bool IsNone(const std::pair<size_t, KNyxSurfaceMaterial*>& ofNode) { return !ofNode.second; }
    /// From now on they count among the present materials of each node.
    void SetIndices(const std::vector<int>& newPlaces, const KObjects<KNyxNode>& nodes) const
    {
        for (const auto& [element, ofIndices] : places)
            SetNodeIndices(*element, nodes, [&](int index) { return newPlaces[ofIndices.at(index)]; });
    }

    std::vector<KObjects<KNyxSurfaceMaterial>> unused, all; // by node
    std::vector<std::unordered_set<const KNyxSurfaceMaterial*>> shown;
    std::vector<bool> hasPlaces; // no for nodes that never had materials
    KMeanings<KNyxSurfaceMaterial*> meanings;
    // For each index its place among these
    std::vector<std::pair<KNyxLayerElementMaterial*, std::unordered_map<int, size_t>>> places;
};

/// Lets the indices count among all materials of each node, if the same ones fit all nodes.
bool CountAmongAll(const KNodeMaterials& known, const KObjects<KNyxNode>& nodes)
{
    std::vector<KPlaces<KNyxSurfaceMaterial>> ofNodes(known.all.begin(), known.all.end());
    std::vector<int> places;
    for (const auto& meaning : known.meanings.GetAll()) {
        int place = -1;
        for (const auto& [node, material] : meaning) {
            const auto found = ofNodes[node].find(material);
            place = std::max(place, found != ofNodes[node].end() ? found->second : -1);
        }
        if (std::ranges::any_of(meaning, [&](const auto& ofNode) {
                return GetAt(known.all[ofNode.first], place) != ofNode.second;
            }))
            return false;
        places.push_back(place);
    }
    for (size_t i = 0; i < nodes.size(); ++i)
        OrderMaterials(*nodes[i], known.all[i]); // which may have been given to elements alone
    known.SetIndices(places, nodes);
    return true;
}

/// A node has each material once. But indices may need it at two places, where another node with the geometry
/// has two: then a copy is at the second.
void CopyRepeated(KObjects<KNyxSurfaceMaterial>& materials, const KNyxNode& node)
{
    std::unordered_set<const KNyxSurfaceMaterial*> known;
    for (KNyxSurfaceMaterial*& material : materials) {
        if (known.insert(material).second)
            continue;
        if (KNyxSurfaceMaterial* copy = CopyMaterial(*material, node.GetScene()))
            material = copy;
    }
}

/// Nodes that have lost all materials get a plain one. Those without any would get the materials of others.
void AddPlainMaterials(const KNodeMaterials& known, const KObjects<KNyxNode>& nodes)
{
    if (std::ranges::all_of(known.all, &KObjects<KNyxSurfaceMaterial>::empty))
        return;
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (nodes[i]->GetMaterialCount() == 0 && known.hasPlaces[i])
            OrderMaterials(*nodes[i], {KNyxSurfaceLambert::Create(nodes[i]->GetScene(), "Default")});
    }
}

/// The order that the materials of a node get. Others come behind them.
struct KNodeOrder
{
    void Put(size_t index, KNyxSurfaceMaterial* material)
    {
        for (size_t i = materials.size(); i < index; ++i)
            free.push_back(i);
        materials.resize(std::max(materials.size(), index));
        materials.push_back(material);
    }

    KObjects<KNyxSurfaceMaterial> materials; // null where polygons have none
    std::vector<size_t> free;                // for any others
};

/// Each node keeps its own materials, in such an order that one set of indices fits all.
void OrderNodeMaterials(const KObjects<KNyxLayerElementMaterial>& elements, const KObjects<KNyxNode>& nodes)
{
    KNodeMaterials known(elements, nodes);
    if (CountAmongAll(known, nodes))
        return AddPlainMaterials(known, nodes);
    KObjects<KNyxSurfaceMaterial> all; // each once, the unused ones first
    std::unordered_set<const KNyxSurfaceMaterial*> listed;
    for (const auto* lists : {&known.unused, &known.all}) {
        for (const auto& list : *lists) {
            std::ranges::copy_if(list, std::back_inserter(all),
                                 [&](auto* material) { return listed.insert(material).second; });
        }
    }

    // What nodes lack comes last, and what all of them lack is nothing.
    const auto& meanings = known.meanings.GetAll();
    const auto countNodesWithout = [&](size_t place) {
        return std::ranges::count_if(meanings[place], KNodeMaterials::IsNone);
    };
    std::vector<size_t> order;
    for (size_t i = 0; i < meanings.size(); ++i) {
        if (!std::ranges::all_of(meanings[i], KNodeMaterials::IsNone))
            order.push_back(i);
    }
    std::ranges::stable_sort(order, {}, countNodesWithout);
    const auto firstLacked = std::ranges::find_if(order, countNodesWithout);

    std::vector<KNodeOrder> ordered(nodes.size());
    std::vector<int> places(meanings.size(), -1);
    const auto put = [&](size_t place, size_t index) {
        for (const auto& [node, material] : meanings[place])
            index = std::max(index, ordered[node].materials.size());
        for (const auto& [node, material] : meanings[place])
            ordered[node].Put(index, material);
        places[place] = int(index);
    };
    for (size_t place : std::span(order.begin(), firstLacked))
        put(place, 0);
    // In between is room for the unused materials of nodes that lack some: these have nothing there.
    size_t begin = 0, room = 0;
    for (const KNodeOrder& ofNode : ordered)
        begin = std::max(begin, ofNode.materials.size());
    for (size_t place : std::span(firstLacked, order.end())) {
        for (const auto& [node, material] : meanings[place])
            room = std::max(room, material ? 0 : known.unused[node].size());
    }
    for (size_t place : std::span(firstLacked, order.end()))
        put(place, begin + room);

    for (size_t i = 0; i < nodes.size(); ++i) {
        auto& [materials, free] = ordered[i];
        while (!materials.empty() && !materials.back())
            materials.pop_back();
        std::erase_if(free, [&](size_t place) { return place >= materials.size(); });
        const auto between = PickUnused(*nodes[i], known.unused[i], all, free.size());
        for (size_t j = 0; j < between.size(); ++j)
            materials[free[j]] = between[j];
        for (KNyxSurfaceMaterial*& material : materials)
            material = material ? material : KNyxSurfaceLambert::Create(nodes[i]->GetScene(), "Default");
        CopyRepeated(materials, *nodes[i]);
        const auto placed = ptrdiff_t(std::min(free.size(), known.unused[i].size()));
        materials.insert(materials.end(), known.unused[i].begin() + placed, known.unused[i].end());
    }
    for (size_t i = 0; i < nodes.size(); ++i)
        OrderMaterials(*nodes[i], ordered[i].materials);
    AddPlainMaterials(known, nodes);
    known.SetIndices(places, nodes);
}

/// A file has one set of indices for all nodes. So the element and all nodes take the order of the last node.
void ConnectOwnMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    const KObjects<KNyxSurfaceMaterial> materials = GetValues(element);
    ConnectMissing(*nodes.back(), materials);
    const KObjects<KNyxSurfaceMaterial> order = GetConnected<KNyxSurfaceMaterial>(*nodes.back());
    const KPlaces<KNyxSurfaceMaterial> places(order);
    std::vector<int> newIndices;
    for (KNyxSurfaceMaterial* material : materials) {
        auto place = places.find(material);
        newIndices.push_back(place != places.end() ? place->second : -1);
    }
    ChangeIndices(element, [&](int index) {
        return size_t(index) < newIndices.size() ? newIndices[size_t(index)] : -1;
    });
    SetValues(element, order);
    for (KNyxNode* node : nodes)
        OrderMaterials(*node, order);
}

/// The node whose materials an element of the geometry shows, or null. If it has none, it gets another's.
KNyxNode* PrepareFirstNode(const KObjects<KNyxNode>& nodes)
{
    if (nodes.empty())
        return nullptr;
    for (size_t i = nodes.size() - 1; i > 0 && nodes[0]->GetMaterialCount() == 0; --i)
        ConnectMissing(*nodes[0], GetConnected<KNyxSurfaceMaterial>(*nodes[i]));
    return nodes[0];
}

/// Lets indices that count among the materials of the nodes lead into the element's direct array.
void TakeOverMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    element.GetDirectArray().GetCount(); // settles what has changed since somebody looked
    if (!PrepareFirstNode(nodes))
        return;
    element.SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    ShowNodeMaterials(element, nodes);
}

/// The same for textures, of which an element only has those that it uses.
void TakeOverTextures(KNyxLayerElementTexture& element, const KNyxNode& node)
{
    const KObjects<KNyxTexture> connected = GetConnected<KNyxTexture>(node);
    KObjects<KNyxTexture> textures = GetValues(element);
    KPlaces<KNyxTexture> places(textures);
    element.SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    ChangeIndices(element, [&](int index) {
        KNyxTexture* texture = GetAt(connected, index);
        auto [place, isNew] = places.try_emplace(texture, int(textures.size()));
        if (isNew)
            textures.push_back(texture);
        return place->second;
    });
    SetValues(element, textures);
}

/// Adds what the node has more of.
template <class T>
void FillUp(KNyxLayerElementTemplate<T*>& element, const KNyxNode& node)
{
    const KObjects<T> connected = GetConnected<T>(node);
    KObjects<T> objects = GetValues(element);
    if (objects.size() >= connected.size())
        return;
    objects.insert(objects.end(), connected.begin() + ptrdiff_t(objects.size()), connected.end());
    SetValues(element, objects);
}

} // namespace

/// Geometries with common nodes have their materials in common too.
static void OrderBoundMaterials(KNyxGeometry& first)
{
    std::deque<KLoadedContent> contents;
    KObjects<KNyxLayerElementMaterial> elements;
    KObjects<KNyxNode> nodes;
    std::unordered_set<const KNyxNode*> known;
    for (KNyxLayerContainer* bound : FindBoundGeometries(first)) {
        auto* geometry = KNyxCast<KNyxGeometry>(bound);
        if (!geometry)
            continue;
        contents.emplace_back(*geometry);
        ForEachMaterialElement(*geometry, [&](KNyxLayerElementMaterial& element) {
            element.ConvertDirectToIndexToDirect();
            if (element.GetReferenceMode() == KNyxLayerElement::eIndexToDirect)
                elements.push_back(&element);
        });
        std::ranges::copy_if(GetNodes(*geometry), std::back_inserter(nodes),
                             [&](const KNyxNode* node) { return known.insert(node).second; });
    }
    OrderNodeMaterials(elements, nodes);
}

void ConnectMaterials(KNyxGeometry& geometry)
{
    const KLoadedContent content(geometry);
    const KObjects<KNyxNode> nodes = GetNodes(geometry);
    KObjects<KNyxLayerElementMaterial> elements;
    bool isInConnectionForm = true;
    ForEachMaterialElement(geometry, [&](KNyxLayerElementMaterial& element) {
        if (nodes.empty())
            return element.Destroy();
        element.ConvertDirectToIndexToDirect();
        if (element.GetReferenceMode() != KNyxLayerElement::eIndexToDirect)
            return;
        elements.push_back(&element);
        isInConnectionForm &= CountsAmongNodeMaterials(element);
    });
    if (!isInConnectionForm &&
        (std::ranges::none_of(elements, &KNyxLayerElementMaterial::WasGivenMaterials) ||
         (nodes.size() > 1 && FindBoundGeometries(geometry).size() > 1)))
        return OrderBoundMaterials(geometry);
    for (KNyxLayerElementMaterial* element : elements)
        (isInConnectionForm ? KeepNodeMaterials : ConnectOwnMaterials)(*element, nodes);
}

void KNyxScene::ConnectMaterials() { ForEachMember<KNyxGeometry>(nyxsdk_cm_infra::ConnectMaterials); }

void ConnectTextures(KNyxGeometry& geometry)
{
    const KLoadedContent content(geometry);
    const KObjects<KNyxNode> nodes = GetNodes(geometry);
    ForEachTextureElement(geometry, [&](KNyxLayerElementTexture& element, auto) {
        if (nodes.empty())
            return element.Destroy();
        element.ConvertDirectToIndexToDirect();
        if (element.GetReferenceMode() != KNyxLayerElement::eIndexToDirect)
            return;
        const KObjects<KNyxTexture> textures = GetValues(element);
        for (KNyxNode* node : nodes)
            ConnectMissing(*node, textures);
        ChangeIndices(element, [&](int index) { return index < int(textures.size()) ? index : -1; });
    });
}

void KNyxScene::ConnectTextures() { ForEachMember<KNyxGeometry>(nyxsdk_cm_infra::ConnectTextures); }

static void ForEachGeometryOfNodes(const KNyxDocument& document, void (*function)(KNyxGeometry&))
{
    for (int i = 0; auto* geometry = document.GetSrcObject<KNyxGeometry>(i); ++i) {
        if (geometry->GetNode())
            function(*geometry);
    }
}

void ConnectMaterialsOfNodes(const KNyxDocument& document)
{
    ForEachGeometryOfNodes(document, ConnectMaterials);
}

void ConnectTexturesOfNodes(const KNyxDocument& document)
{
    ForEachGeometryOfNodes(document, ConnectTextures);
}

void KNyxScene::ReindexMaterialConnections()
{
    ForEachMember<KNyxGeometry>([](KNyxGeometry& geometry) {
        ForEachMaterialElement(geometry, [&](KNyxLayerElementMaterial& element) {
            if (element.GetReferenceMode() == KNyxLayerElement::eIndex)
                TakeOverMaterials(element, GetNodes(geometry));
        });
    });
}

void KNyxScene::BuildMaterialLayersDirectArray()
{
    ForEachMember<KNyxGeometry>([](KNyxGeometry& geometry) {
        ForEachMaterialElement(geometry, [&](KNyxLayerElementMaterial& element) {
            if (element.UsesIndexArray())
                TakeOverMaterials(element, GetNodes(geometry));
            else if (const KNyxNode* node = PrepareFirstNode(GetNodes(geometry)))
                FillUp(element, *node);
        });
    });
}

void BuildTextureLayersDirectArray(KNyxGeometry& geometry)
{
    const KNyxNode* node = geometry.GetNode();
    ForEachTextureElement(geometry, [node](KNyxLayerElementTexture& element, ELayerElementType type) {
        if (node && element.UsesIndexArray())
            TakeOverTextures(element, *node);
        else if (node && type == KNyxLayerElement::eDiffuseTextures)
            FillUp(element, *node);
    });
}

void KNyxScene::BuildTextureLayersDirectArray()
{
    ForEachMember<KNyxGeometry>(nyxsdk_cm_infra::BuildTextureLayersDirectArray);
}

void KNyxScene::FixInheritType(KNyxNode* node)
{
    if (!node)
        return;
    KNyxNodeWalk walk(*node);
    walk.Next();
    while (KNyxNode* joint = walk.Next()) {
        if (joint->mNeedsInheritTypeFix && joint->GetSkeleton() && joint->InheritType.Get() == eRrs &&
            !joint->GetParent()->GetSkeleton())
            joint->SetTransformationInheritType(eRSrs);
    }
}

void KNyxScene::ConvertNurbsSurfaceToNurb()
{
    KNyxGeometryConverter converter(GetNyxSdkManager());
    ForEachMember<KNyxNode>([&](KNyxNode& node) { converter.ConvertNurbsSurfaceToNurbInPlace(&node); });
}

void KNyxScene::ConvertMeshNormals()
{
    ForEachMember<KNyxNode>([](const KNyxNode& node) {
        const KNyxNodeAttribute* attribute = node.GetNodeAttribute();
        if (!attribute || attribute->GetAttributeType() != KNyxNodeAttribute::eMesh)
            return;
        KNyxMesh* mesh = node.GetMesh();
        const KNyxLayer* layer = mesh->GetLayer(0);
        const KNyxLayerElementNormal* normals = layer ? layer->GetNormals() : nullptr;
        if (normals && normals->GetMappingMode() == KNyxLayerElement::eByPolygonVertex)
            mesh->ComputeVertexNormals();
    });
}

void KNyxScene::ConvertNurbCurvesToNulls()
{
    ForEachMember<KNyxNode>([](KNyxNode& node) {
        const KNyxNodeAttribute* attribute = node.GetNodeAttribute();
        if (attribute && attribute->GetAttributeType() == KNyxNodeAttribute::eNurbsCurve)
            node.SetNodeAttribute(nullptr);
    });
}

} // namespace nyxsdk_cm_infra
