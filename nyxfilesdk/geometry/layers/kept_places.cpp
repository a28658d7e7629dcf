/*
 * Stores what the indices of a material element mean at each node, and protects a geometry from
 * lasting changes during a write. WritePlaces and ReadPlaces are a pair and must agree on the
 * order of the fields. KKeptPlaces works by scope: its constructor records indices, places and
 * node materials if the write may disturb them, and its destructor puts them back. Materials are
 * remembered by id and nodes by weak pointer, so those that disappear in between are passed over.
 */
#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/material_array.h"

// What indices mean at each node, stored away, and while a file is written.

namespace nyxsdk_cm_infra
{

/// Instead of a count of places.
constexpr int kThoseOfOther = -1;

// If the element shows the materials of another node, kThoseOfOther and that node's id are all
// that is written. Otherwise the count of nodes comes first, then for each node its id, the ids
// and the members. An element without places writes just a 0.
bool WritePlaces(KNyxStream& stream, const KNyxLayerElement& element)
{
    auto* materials = LayerElementArrayProxyImp::Of(element);
    if (const auto [node, ofOther] =
            materials ? materials->GetThoseOfOther() : std::pair<uint64_t, KMaterials>();
        !ofOther.empty())
        return WriteNumber(stream, kThoseOfOther) && WriteNumber(stream, node);
    const KPlacesOfNodes places = materials ? materials->GetPlaces() : KPlacesOfNodes();
    bool isWritten = WriteNumber(stream, int(places.size()));
    const auto write = [&](const auto& elements) {
        return WriteElements(stream, elements.data(), int(elements.size()), sizeof(elements[0]));
    };
    // After a failure, && skips all further writing.
    for (const auto& [node, ofNode] : places)
        isWritten = isWritten && WriteNumber(stream, node) && write(ofNode.ids) && write(ofNode.members);
    return isWritten;
}

// The first number decides the form: -1 is followed by a node id, a positive count by that many
// records. The element is changed only after everything has been read, so a stream that breaks off
// leaves it as it was.
bool ReadPlaces(const KNyxStream& stream, KNyxLayerElement& element)
{
    int count = 0;
    if (!dynamic_cast<KNyxLayerElementMaterial*>(&element))
        return true;
    if (!ReadNumber(stream, count))
        return false;
    auto* materials = LayerElementArrayProxyImp::Of(element);
    if (uint64_t node = 0; count == kThoseOfOther) {
        const bool isRead = ReadNumber(stream, node);
        if (isRead && materials)
            materials->KeepThoseOf(node);
        return isRead;
    }
    KPlacesOfNodes places;
    for (int i = 0; i < count; ++i) {
        uint64_t node = 0;
        const auto read = [&](auto& elements) {
            // The callback gets the stored count and must return room for that many elements, so
            // the vector is resized within it.
            return ReadElements(stream, sizeof(elements[0]), [&](int elementCount) {
                elements.resize(size_t(elementCount));
                return elements.data();
            });
        };
        if (!ReadNumber(stream, node) || !read(places[node].ids) || !read(places[node].members))
            return false;
    }
    // The records are read even if nothing can take them, so that the stream stands behind them
    // for the next reader.
    if (materials) {
        if (count > 0)
            materials->SetPlaces(element, std::move(places));
        else
            materials->KeepGiven();
    }
    return true;
}

// An element's state before the write. It is found again by the index of its layer, not by a
// pointer.
struct KKeptPlaces::KElement
{
    int layer;
    KNyxLayerElement::EReferenceMode mode;
    std::vector<int> indices;
    KPlacesOfNodes places;
    std::pair<uint64_t, KMaterials> ofOther;
};

struct KKeptPlaces::KNode
{
    KNyxWeakPointer<KNyxNode> node;
    KIds materials;
};

KKeptPlaces::KKeptPlaces(KNyxLayerContainer& geometry) : mGeometry(&geometry)
{
    tAskedNode = nullptr; // no program waits for the order of any node
    const KLoadedContent content(geometry);
    int materialCount = geometry.GetDstObject<KNyxNode>() ? 0 : INT_MAX; // nothing is done without a node
    bool isAnyPlain = false, isBound = false;
    for (int i = 0; const KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i) {
        // Ends as the largest count of all nodes, so an index is out of range only if it is so at
        // every node. With nodes of 2 and 3 materials, index 2 is within range and index 3 isn't.
        materialCount = std::max(materialCount, node->GetMaterialCount());
        isAnyPlain |= node->GetMaterialCount() == 0;
        // Where other nodes have them too, an order for one of these geometries is one for all.
        const auto geometries = GetConnected<KNyxLayerContainer>(*node);
        // True if the node has several geometries and at least one of them has a second node,
        // which is the one at position 1.
        isBound |= geometries.size() > 1 && std::ranges::any_of(geometries, [](auto* one) {
                       return one->template GetDstObject<KNyxNode>(1);
                   });
    }
    std::vector<int> layers;
    // Those without materials get those of the first one.
    bool isAnyChanged = isBound || (isAnyPlain && geometry.GetDstObject<KNyxNode>()->GetMaterialCount() > 0);
    for (int i = 0; const KNyxLayer* layer = geometry.GetLayer(i); ++i) {
        const KNyxLayerElementMaterial* element = layer->GetMaterials();
        const bool isInStep = element && CountsAmongNodeMaterials(*element);
        const auto* materials = element ? LayerElementArrayProxyImp::Of(*element) : nullptr;
        // Layers passed over here aren't recorded, so the destructor doesn't touch their elements
        // either.
        if (!materials || materials->IsGiven())
            continue;
        layers.push_back(i);
        // The host may add the materials that these wait for after the write, or give a node the geometry
        // back.
        isAnyChanged |= !isInStep || (geometry.GetDstObject<KNyxNode>() && materials->HasOwnPlaces()) ||
                        std::ranges::any_of(KNyxLockedArray<const int>(element->GetIndexArray()),
                                            [=](int index) { return index >= materialCount; });
    }
    // Both lists are still empty here, so the destructor has nothing to put back.
    if (!isAnyChanged)
        return;
    for (int layer : layers) {
        const KNyxLayerElementMaterial& element = *geometry.GetLayer(layer)->GetMaterials();
        const KNyxLockedArray<const int> indices(element.GetIndexArray());
        mElements.push_back({layer,
                             element.GetReferenceMode(),
                             {indices.begin(), indices.end()},
                             LayerElementArrayProxyImp::Of(element)->GetPlaces(),
                             LayerElementArrayProxyImp::Of(element)->GetThoseOfOther()});
    }
    // A short-lived object is made just to draw an id. This relies on ids rising: a material with
    // a greater one was made after this point, which is how the destructor recognises it.
    mNewestId = KNyxObjectPtr<KNyxObject>(KNyxObject::Create(geometry.GetNyxSdkManager(), ""))->GetUniqueID();
    for (int i = 0; KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i)
        mNodes.push_back({node, GetIds(GetConnected<KNyxSurfaceMaterial>(*node))});
}

KKeptPlaces::~KKeptPlaces()
{
    for (const KNode& kept : mNodes) {
        if (!kept.node)
            continue;
        const KMaterialsExchange exchange;
        // One slot for each remembered material brings back the old order. With the ids [10, 11,
        // 12], a newest id of 20 and a node that now has 12, 25 and 10, the slots become [10,
        // null, 12]. 25 is disconnected and destroyed, and Order gets [10, 12].
        KMaterials materials(kept.materials.size());
        for (KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(*kept.node)) {
            const auto place = std::ranges::find(kept.materials, material->GetUniqueID());
            if (place != kept.materials.end()) {
                materials[size_t(place - kept.materials.begin())] = material;
                continue;
            }
            kept.node->DisconnectSrcObject(material);
            // Older materials that were connected in the meantime are only taken off the node, as
            // they existed before the write.
            if (material->GetUniqueID() > mNewestId)
                material->Destroy(); // it stood for none
        }
        std::erase(materials, nullptr);
        LayerElementArrayProxyImp::Order(*kept.node, materials, {});
    }
    // The nodes are restored before this check, since they may be recorded even when no element
    // is.
    if (!mGeometry || mElements.empty())
        return;
    const KLoadedContent content(*mGeometry);
    for (KElement& kept : mElements) {
        KNyxLayer* layer = mGeometry->GetLayer(kept.layer);
        KNyxLayerElementMaterial* element = layer ? layer->GetMaterials() : nullptr;
        // The layer or its element may have been removed since the constructor ran.
        if (!element)
            continue;
        element->SetReferenceMode(kept.mode);
        element->GetIndexArray().Resize(int(kept.indices.size()));
        // The sizes differ if Resize didn't succeed. Copying then could run past the end of the
        // array.
        if (const KNyxLockedArray<int> indices(element->GetIndexArray());
            indices.size() == kept.indices.size())
            std::ranges::copy(kept.indices, indices.begin());
        auto& materials = *LayerElementArrayProxyImp::Of(*element);
        materials.SetPlaces(*element, std::move(kept.places));
        if (!kept.ofOther.second.empty())
            materials.ShowThoseOf(kept.ofOther.first, std::move(kept.ofOther.second));
    }
}

} // namespace nyxsdk_cm_infra
