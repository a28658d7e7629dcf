#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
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
#include <map>
#include <numeric>
#include <set>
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
KObjects<KNyxNode> GetNodes(const KNyxGeometry& geometry)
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

/// The element shows the materials of the first node. Its indices count among those of each node.
void ShowNodeMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    ShowPresentMaterials(element); // the node may have got more
    int count = 0;
    for (const KNyxNode* node : nodes)
        count = std::max(count, node->GetMaterialCount());
    ChangeIndices(element, [count](int index) { return index >= 0 && index < count ? index : -1; });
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
                                         const std::vector<KObjects<KNyxSurfaceMaterial>>& all, size_t room,
                                         bool fillsRoom)
{
    for (const auto& others : all) {
        std::ranges::copy_if(others, std::back_inserter(own), [&](KNyxSurfaceMaterial* material) {
            return fillsRoom && own.size() < room && !node.IsConnectedSrcObject(material) &&
                   material->GetDocument() == node.GetDocument() &&
                   std::ranges::find(own, material) == own.end();
        });
    }
    own.resize(std::min(own.size(), room));
    return own;
}

/// Adds the materials that some nodes lack, behind room for unused ones. Polygons without a material get a
/// plain one where others come behind it.
void AddBehind(KObjects<KNyxSurfaceMaterial>& materials, KObjects<KNyxSurfaceMaterial> more,
               const KNyxNode& node, const KObjects<KNyxSurfaceMaterial>& unused,
               const std::vector<KObjects<KNyxSurfaceMaterial>>& all, size_t room)
{
    while (!more.empty() && !more.back())
        more.pop_back();
    KObjects<KNyxSurfaceMaterial> between = PickUnused(node, unused, all, room, !more.empty());
    if (!more.empty())
        between.resize(room);
    materials.insert(materials.end(), between.begin(), between.end());
    materials.insert(materials.end(), more.begin(), more.end());
    for (KNyxSurfaceMaterial*& material : materials) {
        if (!material)
            material = KNyxSurfaceLambert::Create(node.GetScene(), "Default");
    }
}

/// The materials of the nodes that share a geometry, by node. An index of any element stands for one of each
/// node, and equal ones are one.
struct KNodeMaterials
{
    KNodeMaterials(const KObjects<KNyxLayerElementMaterial>& elements, const KObjects<KNyxNode>& nodes)
        : shown(nodes.size()), hasPlaces(nodes.size())
    {
        for (const KNyxNode* node : nodes)
            all.push_back(GetConnected<KNyxSurfaceMaterial>(*node));
        std::map<KObjects<KNyxSurfaceMaterial>, int> known;
        for (KNyxLayerElementMaterial* element : elements) {
            std::vector<KObjects<KNyxSurfaceMaterial>> ofElement;
            for (size_t i = 0; i < nodes.size(); ++i) {
                ofElement.push_back(GetShownMaterials(element, *nodes[i]));
                hasPlaces[i] = hasPlaces[i] || !ofElement.back().empty();
            }
            auto& ofIndices = places.emplace_back(element, std::unordered_map<int, int>()).second;
            const KNyxLockedArray<const int> indices(element->GetIndexArray());
            for (int index : std::set<int>(indices.begin(), indices.end())) {
                KObjects<KNyxSurfaceMaterial> ofNodes;
                for (const auto& own : ofElement)
                    ofNodes.push_back(GetAt(own, index));
                const auto [place, isNew] = known.try_emplace(ofNodes, int(known.size()));
                ofIndices[index] = place->second;
                for (size_t i = 0; i < nodes.size() && isNew; ++i)
                    shown[i].push_back(ofNodes[i]);
            }
        }
        count = known.size();
        for (size_t i = 0; i < nodes.size(); ++i) {
            std::erase_if(unused.emplace_back(all[i]), [&](auto* material) {
                return std::ranges::find(shown[i], material) != shown[i].end();
            });
        }
    }
    int CountNodesWithout(int index) const
    {
        return int(std::ranges::count_if(shown, [=](auto& own) { return !GetAt(own, index); }));
    }
    /// From now on they count among the present materials of each node.
    void SetIndices(const std::vector<int>& newPlaces) const
    {
        for (const auto& [element, ofIndices] : places) {
            ShowPresentMaterials(*element);
            ChangeIndices(*element, [&](int index) { return newPlaces[size_t(ofIndices.at(index))]; });
        }
    }

    std::vector<KObjects<KNyxSurfaceMaterial>> shown, unused, all;
    std::vector<bool> hasPlaces; // no for nodes that never had materials
    // For each index its place among those shown
    std::vector<std::pair<KNyxLayerElementMaterial*, std::unordered_map<int, int>>> places;
    size_t count = 0; // of those shown
};

/// Lets the indices count among all materials of each node, if the same ones fit all nodes.
bool CountAmongAll(const KNodeMaterials& known)
{
    std::vector<int> places(known.count, -1);
    for (size_t i = 0; i < known.shown.size(); ++i) {
        const KPlaces<KNyxSurfaceMaterial> ofNode(known.all[i]);
        for (size_t j = 0; j < known.count; ++j) {
            const auto place = ofNode.find(known.shown[i][j]);
            places[j] = std::max(places[j], place != ofNode.end() ? place->second : -1);
        }
    }
    for (size_t i = 0; i < known.shown.size(); ++i) {
        for (size_t j = 0; j < known.count; ++j) {
            if (GetAt(known.all[i], places[j]) != known.shown[i][j])
                return false;
        }
    }
    known.SetIndices(places);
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

/// Each node keeps its own materials, in such an order that one set of indices fits all.
void OrderNodeMaterials(const KObjects<KNyxLayerElementMaterial>& elements, const KObjects<KNyxNode>& nodes)
{
    KNodeMaterials known(elements, nodes);
    if (CountAmongAll(known))
        return AddPlainMaterials(known, nodes);
    known.all.insert(known.all.begin(), known.unused.begin(), known.unused.end());

    // What nodes lack comes last, and what all of them lack is nothing.
    const auto countNodesWithout = [&](int index) { return known.CountNodesWithout(index); };
    std::vector<int> order(known.count);
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, countNodesWithout);
    while (!order.empty() && countNodesWithout(order.back()) == int(nodes.size()))
        order.pop_back();
    const auto firstLacked = std::ranges::find_if(order, countNodesWithout);
    // In between is room for the unused materials of those nodes, and others have some there too.
    size_t room = 0;
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (std::any_of(firstLacked, order.end(), [&](int index) { return !GetAt(known.shown[i], index); }))
            room = std::max(room, known.unused[i].size());
    }

    std::vector<KObjects<KNyxSurfaceMaterial>> ordered(nodes.size());
    for (size_t i = 0; i < nodes.size(); ++i) {
        for (int index : std::span(order.begin(), firstLacked))
            ordered[i].push_back(known.shown[i][size_t(index)]);
        KObjects<KNyxSurfaceMaterial> more;
        for (int index : std::span(firstLacked, order.end()))
            more.push_back(GetAt(known.shown[i], index));
        AddBehind(ordered[i], std::move(more), *nodes[i], known.unused[i], known.all, room);
        CopyRepeated(ordered[i], *nodes[i]);
    }

    std::vector<int> places(known.count, -1);
    for (auto index = order.begin(); index != order.end(); ++index)
        places[size_t(*index)] = int(index - order.begin()) + (index < firstLacked ? 0 : int(room));
    for (size_t i = 0; i < nodes.size(); ++i)
        OrderMaterials(*nodes[i], ordered[i]);
    AddPlainMaterials(known, nodes);
    known.SetIndices(places);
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
    if (!isInConnectionForm && std::ranges::none_of(elements, &KNyxLayerElementMaterial::WasGivenMaterials))
        return OrderNodeMaterials(elements, nodes);
    for (KNyxLayerElementMaterial* element : elements)
        (isInConnectionForm ? KeepNodeMaterials : ConnectOwnMaterials)(*element, nodes);
}

void KNyxScene::ConnectMaterials() { ForEachMember<KNyxGeometry>(nyxsdk_cm_infra::ConnectMaterials); }

void KNyxScene::ConnectTextures()
{
    ForEachMember<KNyxGeometry>([](KNyxGeometry& geometry) {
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
    });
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

void KNyxScene::BuildTextureLayersDirectArray()
{
    ForEachMember<KNyxGeometry>([](KNyxGeometry& geometry) {
        const KNyxNode* node = geometry.GetNode();
        ForEachTextureElement(geometry, [node](KNyxLayerElementTexture& element, ELayerElementType type) {
            if (node && element.UsesIndexArray())
                TakeOverTextures(element, *node);
            else if (node && type == KNyxLayerElement::eDiffuseTextures)
                FillUp(element, *node);
        });
    });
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
