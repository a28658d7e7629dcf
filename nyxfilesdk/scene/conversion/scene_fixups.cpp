/*
 * Moves materials and textures between the layer elements of geometries and the nodes that use
 * them, and corrects the indices to match. ConnectMaterials and ConnectTextures give the nodes
 * what the elements hold; the functions that build direct arrays work towards the elements. Both
 * directions copy an array into a vector, work out new places and write the result back under a
 * lock, passing over elements that are locked already. The order of a geometry's nodes matters, as
 * the first and the last one have special roles. The remaining methods adjust joints, NURBS,
 * normals and curves node by node.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/conversion/geometry_converter.h"
#include "nyxfilesdk/geometry/layers/material_indices.h"
#include "nyxfilesdk/geometry/layers/shown_materials.h"
#include "nyxfilesdk/geometry/meshes/mesh.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/conversion/material_converter.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/scene/shading/texture_channels.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

// What scenes need after they are read and before they are written. Most of it is about the materials of
// geometries, which stand on layers or on nodes (scene.h tells of both forms).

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
    // Indices that were already changed would be mapped a second time if a shared element came up
    // again.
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
    // The values are copied, so the lock ends here and callers can resize the element's array
    // afterwards.
    KNyxLockedArray<T* const> values(element.GetDirectArray());
    return {values.begin(), values.end()};
}

template <class T>
void SetValues(KNyxLayerElementTemplate<T*>& element, const KObjects<T>& objects)
{
    // The size has to be set before the lock, which covers the array as it is then. The smaller of
    // the two sizes limits the copy in case the lock offers fewer places.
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

/// The places of objects in a list; -1 for null.
template <class T>
struct KPlaces : std::unordered_map<const T*, int>
{
    explicit KPlaces(const KObjects<T>& objects)
    {
        // An entry that exists is not replaced. So null stays at -1 even if the list contains it,
        // and a repeated object keeps its first place: for a, null, a the place of a is 0.
        this->emplace(nullptr, -1);
        for (size_t i = 0; i < objects.size(); ++i)
            this->emplace(objects[i], int(i));
    }
};

template <class Function>
void ChangeIndices(KNyxLayerElement& element, Function change)
{
    // The lock lasts for the whole loop, so the function passed in must not touch the element's
    // index array itself.
    for (int& index : KNyxLockedArray<int>(element.GetIndexArray()))
        index = change(index);
}

/// The nodes that use the geometry.
KObjects<KNyxNode> GetNodes(const KNyxObject& geometry)
{
    // Callers depend on this order: PrepareFirstNode looks at the front, ConnectOwnMaterials at
    // the back.
    KObjects<KNyxNode> nodes;
    for (int i = 0; KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i)
        nodes.push_back(node);
    return nodes;
}

template <class T>
void ConnectMissing(KNyxNode& node, const KObjects<T>& objects)
{
    // Null entries and objects that the node already has are passed over, so calling this again
    // adds nothing.
    for (T* object : objects) {
        if (object && !node.IsConnectedSrcObject(object))
            node.ConnectSrcObject(object);
    }
}

/// For an element that shows the materials of the nodes: indices without a material become -1. An element
/// with one index for all polygons names the next material to come instead: there -1 means any.
void DropLostIndices(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    // The node with the most materials decides. With 2 and 3 materials, the index 2 is kept and 3
    // is lost: it becomes -1, or stays 3 as the next one to come if there is one index for all
    // polygons.
    int count = 0;
    for (const KNyxNode* node : nodes)
        count = std::max(count, node->GetMaterialCount());
    const int none = element.GetMappingMode() == KNyxLayerElement::eAllSame ? count : -1;
    ChangeIndices(element, [=](int index) { return index < 0 ? -1 : index < count ? index : none; });
}

/// Nodes without any material get those of the element, which are the first node's.
void KeepNodeMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    const KObjects<KNyxSurfaceMaterial> materials = GetValues(element);
    for (KNyxNode* node : nodes) {
        if (node->GetMaterialCount() == 0)
            ConnectMissing(*node, materials);
    }
    // This has to follow the connections above, since it counts the materials that the nodes have
    // by then.
    DropLostIndices(element, nodes);
}

/// A file has one set of indices for all nodes. So the element and all nodes take the order of the last node.
void ConnectOwnMaterials(KNyxLayerElementMaterial& element, const KObjects<KNyxNode>& nodes)
{
    // The list of nodes must not be empty. If the element holds a, b and the last node had only b,
    // that node now has b, a. The index 0 then becomes 1, and 1 becomes 0.
    const KObjects<KNyxSurfaceMaterial> materials = GetValues(element);
    ConnectMissing(*nodes.back(), materials);
    const KObjects<KNyxSurfaceMaterial> order = GetConnected<KNyxSurfaceMaterial>(*nodes.back());
    const KPlaces<KNyxSurfaceMaterial> places(order);
    std::vector<int> newIndices;
    for (KNyxSurfaceMaterial* material : materials) {
        // A null material is found at -1, so polygons that pointed to an empty entry end up
        // without a material.
        auto place = places.find(material);
        newIndices.push_back(place != places.end() ? place->second : -1);
    }
    ChangeIndices(element, [&](int index) {
        // A negative index turns into a huge unsigned number, fails the comparison and becomes -1
        // like one that is too large.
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
    // The search runs from the last node forwards and stops as soon as the first node has a
    // material. With a single node the loop doesn't run.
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
    element.GetDirectArray().Clear(); // it takes those of the node
    DropLostIndices(element, nodes);
}

/// The same for textures. An element gets only the textures that it uses.
void TakeOverTextures(KNyxLayerElementTexture& element, const KNyxNode& node)
{
    const KObjects<KNyxTexture> connected = GetConnected<KNyxTexture>(node);
    KObjects<KNyxTexture> textures = GetValues(element);
    KPlaces<KNyxTexture> places(textures);
    element.SetReferenceMode(KNyxLayerElement::eIndexToDirect);
    ChangeIndices(element, [&](int index) {
        // An index out of range gives null here, which the places lead to -1.
        KNyxTexture* texture = GetAt(connected, index);
        // The size before the addition is the place of a new texture. With p, q, r at the node, an
        // empty element and the indices 2, 0, 2, the element gets r, p and the indices 0, 1, 0.
        // Textures that the element had already keep their places in front.
        auto [place, isNew] = places.try_emplace(texture, int(textures.size()));
        if (isNew)
            textures.push_back(texture);
        return place->second;
    });
    SetValues(element, textures);
}

/// Adds the objects by which the node has more than the element.
template <class T>
void FillUp(KNyxLayerElementTemplate<T*>& element, const KNyxNode& node)
{
    const KObjects<T> connected = GetConnected<T>(node);
    KObjects<T> objects = GetValues(element);
    if (objects.size() >= connected.size())
        return;
    // Objects are matched by position alone: an element with one entry gets the second and the
    // third of a node with three. Entries that are already there are not compared with the node's.
    objects.insert(objects.end(), connected.begin() + ptrdiff_t(objects.size()), connected.end());
    SetValues(element, objects);
}

} // namespace

void ConnectMaterials(KNyxGeometry& geometry)
{
    const KLoadedContent content(geometry);
    const KObjects<KNyxNode> nodes = GetNodes(geometry);
    ForEachMaterialElement(geometry, [&](KNyxLayerElementMaterial& element) {
        // Without a node there is nothing that could hold the materials, so the element goes.
        if (nodes.empty())
            return element.Destroy();
        // Elements without indices get them here, so that one way serves both forms. Those that
        // still use another mode afterwards are left alone.
        element.ConvertDirectToIndexToDirect();
        // Either the indices count among the materials of the nodes, and the nodes keep their
        // order, or they count in the element's own array, and the nodes have to adopt a common
        // order.
        if (element.GetReferenceMode() == KNyxLayerElement::eIndexToDirect)
            (CountsAmongNodeMaterials(element) ? KeepNodeMaterials : ConnectOwnMaterials)(element, nodes);
    });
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
        // The indices still count in the element's own array, so the order of textures at the
        // nodes doesn't matter. With two textures, 1 stays, 2 becomes -1, and negative ones are
        // kept.
        ChangeIndices(element, [&](int index) { return index < int(textures.size()) ? index : -1; });
    });
}

void KNyxScene::ConnectTextures() { ForEachMember<KNyxGeometry>(nyxsdk_cm_infra::ConnectTextures); }

static void ForEachGeometryOfNodes(const KNyxDocument& document, void (*function)(KNyxGeometry&))
{
    for (int i = 0; auto* geometry = document.GetSrcObject<KNyxGeometry>(i); ++i) {
        // Geometries without a node are skipped, because the functions called here would destroy
        // their elements.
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
            // Elements in other reference modes are not touched.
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
    // The given node itself is skipped. The nodes visited after it lie below it, so they have a
    // parent and the call through GetParent needs no test.
    walk.Next();
    while (KNyxNode* joint = walk.Next()) {
        // Only a joint at the top of its skeleton is changed. One whose parent is a joint as well
        // keeps eRrs.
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
        // The test of the type comes first, so that GetMesh is asked only of nodes whose attribute
        // is a mesh.
        if (!attribute || attribute->GetAttributeType() != KNyxNodeAttribute::eMesh)
            return;
        KNyxMesh* mesh = node.GetMesh();
        const KNyxLayer* layer = mesh->GetLayer(0);
        const KNyxLayerElementNormal* normals = layer ? layer->GetNormals() : nullptr;
        // Only normals for the corners of polygons in the first layer are recomputed; a mesh
        // without normals doesn't get new ones.
        if (normals && normals->GetMappingMode() == KNyxLayerElement::eByPolygonVertex)
            mesh->ComputeVertexNormals();
    });
}

void KNyxScene::ConvertNurbCurvesToNulls()
{
    ForEachMember<KNyxNode>([](KNyxNode& node) {
        const KNyxNodeAttribute* attribute = node.GetNodeAttribute();
        // The node loses only its attribute. It stays in the scene with its place and its
        // children.
        if (attribute && attribute->GetAttributeType() == KNyxNodeAttribute::eNurbsCurve)
            node.SetNodeAttribute(nullptr);
    });
}

} // namespace nyxsdk_cm_infra
