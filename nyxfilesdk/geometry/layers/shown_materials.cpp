/*
 * Keeps the direct array of a material element in step with the materials connected to the
 * geometry's first node. Lock refills the array from the node unless entries of a host or copied
 * ones stand in it, and Unlock passes changed entries on to the node as an order for its
 * materials. Both rest on mTaken: entries that differ from it are the host's. The functions below
 * use the same test to choose between array and node, and the last class swaps elements for copies
 * during a write.
 */
#include "nyxfilesdk/geometry/layers/shown_materials.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/geometry.h"
#include "nyxfilesdk/geometry/layers/material_indices.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"

#include <optional>

namespace nyxsdk_cm_infra
{

// The direct array

LayerElementArrayProxyImp* LayerElementArrayProxyImp::Of(const KNyxLayerElement& element)
{
    return dynamic_cast<LayerElementArrayProxyImp*>(element.GetDirectArray().GetImplementation());
}

KNyxNode* LayerElementArrayProxyImp::GetNode(int index) const
{
    return mContainer ? mContainer->GetDstObject<KNyxNode>(index) : nullptr;
}

KMaterialIndices* LayerElementArrayProxyImp::GetIndices() const
{
    return mElement ? dynamic_cast<KMaterialIndices*>(mElement->GetIndexArray().GetImplementation())
                    : nullptr;
}

void LayerElementArrayProxyImp::Lock()
{
    if (KMaterialIndices* indices = GetIndices())
        indices->Follow();
    KWatchedPointers::Lock();
    const KNyxNode* node = GetNode();
    // An empty array is filled in any case. Otherwise the stamp spares a second comparison while
    // nothing was edited, and entries that are in use, given by a host or still copied must not be
    // overwritten.
    if (!node || (GetArrayCount() > 0 &&
                  (mComparedAt == GetEditStamp() || mArray.IsInUse() || IsGiven() || IsCopied())))
        return;
    const KMaterials materials = GetConnected<KNyxSurfaceMaterial>(*node);
    if (!Prepare(int(materials.size())))
        return;
    std::ranges::copy(materials, GetEntries().begin());
    Watch(GetEntries());
    mTaken = materials;
    mIsCopied = false;
    mComparedAt = GetEditStamp();
}

void LayerElementArrayProxyImp::Unlock()
{
    // Without a stamp to match, the next Lock compares with the node again.
    mComparedAt = 0;
    KNyxNode* node = GetNode();
    if (!node || !IsGiven())
        return;
    OrderMaterials(*node, {GetEntries().begin(), GetEntries().end()});
    IsGiven(); // no more, if it is the only node
    if (KMaterialIndices* indices = GetIndices())
        indices->ForgetOrder();
}

bool LayerElementArrayProxyImp::IsGiven()
{
    KWatchedPointers::Lock();
    // A null entry matches anything, so a destroyed material doesn't make the array count as
    // given. With {A, B} taken, {A, null} isn't given, but {B, A} and {A} are.
    const auto isTaken = [](const auto* entry, const auto* taken) { return !entry || entry == taken; };
    if (GetArrayCount() == 0 || std::ranges::equal(GetEntries(), mTaken, isTaken))
        return false;
    // With nothing taken, a filled array stays given at later calls until the comparison below
    // succeeds.
    mTaken.clear();
    const KNyxNode* node = GetNode();
    if (!node || GetNode(1) || !mElement || !mElement->UsesIndexArray())
        return true;
    // If its only node has the same materials, the array shows the node's from now on.
    const KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(*node);
    // The entries need only be the start of the node's list: {A, B} passes with {A, B, C}, but not
    // with {A} or {A, C}.
    if (std::ranges::mismatch(GetEntries(), ofNode).in1 != GetEntries().end())
        return true;
    mTaken.assign(GetEntries().begin(), GetEntries().end());
    mIsCopied = false;
    return false;
}

bool LayerElementArrayProxyImp::IsCopied() const
{
    const KNyxNode* node = GetNode();
    return mIsCopied && GetArrayCount() > 0 && (!node || node->GetMaterialCount() == 0);
}

void LayerElementArrayProxyImp::ShowAs(LayerElementArrayProxyImp& source)
{
    mTaken.clear();
    // When the source holds entries of a host, mTaken stays empty, so this array counts as given
    // as well.
    mIsCopied = !source.IsGiven();
    if (mIsCopied)
        mTaken.assign(GetEntries().begin(), GetEntries().end());
}

// What nodes show

const KNyxLayerElementMaterial* FindMaterials(const KNyxLayerContainer& geometry)
{
    const KNyxLayer* layer = geometry.GetLayer(0, KNyxLayerElement::eMaterials);
    return layer ? layer->GetMaterials() : nullptr;
}

std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node)
{
    if (element) {
        const KNyxLockedArray<KNyxSurfaceMaterial* const> shown(element->GetDirectArray());
        // At a node with its own materials the indices count among those, which may differ from
        // the first node's that the array shows.
        if (node.GetMaterialCount() == 0 || !CountsAmongNodeMaterials(*element))
            return {shown.begin(), shown.end()};
    }
    return GetConnected<KNyxSurfaceMaterial>(node);
}

bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element)
{
    auto* materials = LayerElementArrayProxyImp::Of(element);
    return materials && !materials->IsGiven();
}

// While a file is written

KKeptMaterials::KKeptMaterials(KNyxGeometry& geometry) : mGeometry(&geometry)
{
    const KLoadedContent content(geometry);
    int materialCount = 0;
    for (int i = 0; KNyxNode* node = geometry.GetDstObject<KNyxNode>(i); ++i) {
        materialCount = std::max(materialCount, node->GetMaterialCount());
        if (node->GetMaterialCount() == 0)
            mPlainNodes.emplace_back(node);
    }
    std::unordered_map<KNyxLayerElementMaterial*, KNyxLayerElementMaterial*> copies;
    for (int i = 0; KNyxLayer* layer = geometry.GetDstObject<KNyxNode>() ? geometry.GetLayer(i) : nullptr;
         ++i) {
        KNyxLayerElementMaterial* element = layer->GetMaterials();
        // A layer keeps its element if every node has materials and every index is below the
        // largest count. With a count of 2, {0, 1, 1} stays and {0, 2} gets a copy.
        if (!element ||
            (mPlainNodes.empty() && std::ranges::none_of(KNyxLockedArray<const int>(element->GetIndexArray()),
                                                         [=](int index) { return index >= materialCount; })))
            continue;
        KNyxLayerElementMaterial*& copy = copies[element];
        if (!copy) {
            copy = KNyxLayerElementMaterial::Create(&geometry, element->GetName());
            *copy = *element;
        }
        layer->SetMaterials(copy);
        mElements.emplace_back(i, element);
    }
}

KKeptMaterials::~KKeptMaterials()
{
    // Declared out here so that it lasts until the nodes below are done too.
    std::optional<KLoadedContent> content;
    if (mGeometry && !mElements.empty()) {
        content.emplace(*mGeometry);
        // A set, since layers can share a copy. None is destroyed before all layers have let go of
        // theirs.
        std::unordered_set<KNyxLayerElement*> copies;
        for (const auto& [i, element] : mElements) {
            KNyxLayer* layer = mGeometry->GetLayer(i);
            if (!layer)
                continue;
            copies.insert(layer->GetMaterials());
            layer->SetMaterials(element);
        }
        copies.erase(nullptr);
        for (KNyxLayerElement* copy : copies)
            copy->Destroy();
    }
    for (KNyxNode* node : mPlainNodes) {
        if (node)
            node->RemoveAllMaterials();
    }
}

} // namespace nyxsdk_cm_infra
