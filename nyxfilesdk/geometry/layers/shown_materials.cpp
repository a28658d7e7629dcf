#include "nyxfilesdk/geometry/layers/shown_materials.h"

#include "nyxfilesdk/geometry/content.h"
#include "nyxfilesdk/geometry/layers/material_array.h"
#include "nyxfilesdk/io/import_run.h"

namespace nyxsdk_cm_infra
{

const KNyxLayerElementMaterial* FindMaterials(const KNyxLayerContainer& geometry)
{
    const KNyxLayer* layer = geometry.GetLayer(0, KNyxLayerElement::eMaterials);
    return layer ? layer->GetMaterials() : nullptr;
}

std::vector<KNyxSurfaceMaterial*> GetShownMaterials(const KNyxLayerElementMaterial* element,
                                                    const KNyxNode& node)
{
    if (!element)
        return GetConnected<KNyxSurfaceMaterial>(node);
    const KNyxLockedArray<KNyxSurfaceMaterial* const> shown(element->GetDirectArray());
    auto* materials = LayerElementArrayProxyImp::Of(*element);
    const bool isOfNode = materials && !materials->IsGiven() &&
                          (node.GetMaterialCount() > 0 || materials->GetThoseOfOther().second.empty());
    return isOfNode ? materials->GetMaterialsAt(node) : KMaterials(shown.begin(), shown.end());
}

bool CountsAmongNodeMaterials(const KNyxLayerElementMaterial& element)
{
    element.GetDirectArray().GetCount(); // lets it fill itself
    auto* materials = LayerElementArrayProxyImp::Of(element);
    return materials && materials->CountsAmongAll();
}

/// Calls the function with each element that shows materials of the node, and with its direct array.
template <class Function>
static void ForEachShowing(const KNyxNode& node, Function function)
{
    if (tIsExchanging)
        return;
    for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node))
        LayerElementArrayProxyImp::ForEachElement(*geometry, function);
}

void KeepPlacesOf(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    ++gMoveCount;
    BeginChange(node, true);
    if (tFilledFromOther == &node)
        tFilledFromOther = nullptr;
    ForEachShowing(node, [&](const KNyxLayerElement& element, auto& materials) {
        materials.TakePlacesOfSource();
        if (element.UsesIndexArray() && !materials.IsGiven() && GetIndices(element).empty())
            return; // nothing has a material yet
        materials.ForgetUnused();
        materials.SettleReplaced(node);
        materials.KeepPlaceOf(material, node, element);
        materials.WatchIndices(element);
    });
}

void PrepareMaterialChange(const KNyxNode& node)
{
    ++gMoveCount;
    ForEachShowing(node, [&](const KNyxLayerElement&, auto& materials) {
        materials.ForgetUnused();
        materials.SettleReplaced(node);
        materials.CountLater();
    });
}

void GivePlaceTo(KNyxSurfaceMaterial& material, KNyxNode& node)
{
    ++gMoveCount;
    BeginChange(node, false);
    tListed.isFilledAnew |= tListed.node == &node;
    if (node.GetMaterialCount() == 1)
        tFilledFromOther = tListed.node && !tListed.isFilledAnew ? &node : nullptr;
    ForEachShowing(node, [&](const KNyxLayerElement& element, auto& materials) {
        materials.GivePlaceTo(material, node);
        if (KImportRun::GetNumber() == 0)
            materials.WatchIndices(element);
    });
}

std::vector<KNyxLayerContainer*> FindBoundGeometries(KNyxLayerContainer& first)
{
    std::vector<KNyxLayerContainer*> geometries = {&first};
    std::unordered_set<const KNyxObject*> known = {&first};
    for (size_t i = 0; i < geometries.size(); ++i) {
        for (int j = 0; const KNyxNode* node = geometries[i]->GetDstObject<KNyxNode>(j); ++j) {
            for (int k = 1; node->GetSrcObject<KNyxLayerContainer>(k) && known.insert(node).second;) {
                for (k = 0; KNyxLayerContainer* other = node->GetSrcObject<KNyxLayerContainer>(k); ++k) {
                    if (known.insert(other).second)
                        geometries.push_back(other);
                }
            }
        }
    }
    return geometries;
}

/// A new node, for which a program may be about to write indices that count among its materials.
static const KNyxNode* GetFilledNode(const KNyxLayerContainer& geometry)
{
    const KNyxNode* node = tFilledNode;
    const bool isFilling = node && node == tSinceChange.addedTo && !tSinceChange.isExchange;
    return isFilling && node->IsConnectedSrcObject(&geometry) ? node : nullptr;
}

/// Changes that nobody has seen yet are settled while the node still has the geometry, in an order that
/// leaves the materials of the fixed node as they are.
static void SettleLeavingNode(const KNyxLayerContainer& geometry, const KNyxNode* fixed)
{
    LayerElementArrayProxyImp::ForEachElement(geometry, [&](const KNyxLayerElement&, auto& materials) {
        tAskedNode = fixed;
        materials.CountAnew();
    });
}

void PrepareNodeEnd(const KNyxNode& node)
{
    if (tSinceChange.addedTo == &node)
        tSinceChange.addedTo = nullptr;
    for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node)) {
        if (tIsExchanging || !geometry->GetDstObject<KNyxNode>(1))
            continue;
        LayerElementArrayProxyImp::ForEachElement(*geometry, [&](const KNyxLayerElement&, auto& materials) {
            materials.NoteLeaving(node);
            if (materials.HasChanged())
                materials.CountAllLater(); // nobody can ask this node for its changes any more
        });
        SettleLeavingNode(*geometry, GetFilledNode(*geometry));
    }
}

void PrepareNodeChange(KNyxLayerContainer& geometry, KNyxNode& node, bool isJoining)
{
    if (tIsExchanging)
        return;
    const KLoadedContent content(geometry);
    const KNyxNode* first = geometry.GetDstObject<KNyxNode>();
    const bool isAlone = isJoining ? !first : !geometry.GetDstObject<KNyxNode>(1);
    if (!isJoining && !isAlone)
        SettleLeavingNode(geometry, &node);
    LayerElementArrayProxyImp::ForEachElement(
        geometry, [&](const KNyxLayerElement& element, auto& materials) {
            if (isJoining && materials.TakeUpPlaces(node, element)) // a clone has them before
                return;
            if (isJoining) {
                materials.CompareWithSource();
                tAskedNode = GetFilledNode(geometry);
                if (const KNyxNode* listed = GetListed(node).node;
                    !tAskedNode && listed && listed->IsConnectedSrcObject(&geometry))
                    tAskedNode = listed; // the new one may get its materials, or others in their order
                materials.CountAnew();   // the node shows what the others do by now
                tAskedNode = nullptr;
            }
            materials.TakePlacesOfSource();
            materials.ForgetUnused();
            if (isAlone && !isJoining)
                materials.CountAmongPresent(node);
            if (!isJoining) {
                materials.KeepAllPlacesOf(node, element);
                materials.NoteLeaving(node);
            } else {
                materials.NoteJoining(node);
            }
        });
    ++gMoveCount;
}

KMaterialsExchange::KMaterialsExchange() : mWasExchanging(std::exchange(tIsExchanging, true)) {}
KMaterialsExchange::~KMaterialsExchange() { tIsExchanging = mWasExchanging; }

KCopyingFor::KCopyingFor(const KNyxNode& node) : mFormer(std::exchange(tCopyingFor, &node)) {}
KCopyingFor::~KCopyingFor() { tCopyingFor = mFormer; }

bool OrderMaterials(KNyxNode& node, const std::vector<KNyxSurfaceMaterial*>& first)
{
    const KMaterialsExchange exchange;
    return ConnectFirst<KNyxSurfaceMaterial>(node, first);
}

void CopyShownMaterials(KNyxLayerElement& copy, const KNyxLayerElement& source)
{
    auto* to = LayerElementArrayProxyImp::Of(copy);
    auto* from = LayerElementArrayProxyImp::Of(source);
    if (to && from && to != from)
        to->ShowAs(*from, copy);
}

void NoteAddedTo(const KNyxNode& node)
{
    tSinceChange.addedTo = &node;
    if (tFilledNode != &node)
        tFilledNode = const_cast<KNyxNode*>(&node);
}

void NoteEnteredNode(const KNyxNode& node)
{
    tSinceChange.isEntered = true;
    if (tAskedNode && tAskedNode != &node)
        tAskedNode = nullptr;
}

void NoteAskedNode(const KNyxNode& node, int index)
{
    KSinceChange& since = tSinceChange;
    since.addedTo = nullptr;
    const KNyxNode* former = tAskedNode;
    const int formerIndex = std::exchange(since.askedIndex, index);
    const bool isNext = former == &node && index > 0 && index - 1 == formerIndex;
    // Between an index and its material, all stay where they are.
    if ((!std::exchange(since.isAsked, true) || (former != &node && since.isListed)) && !since.isEntered &&
        !since.isIndexRead) {
        std::vector<std::pair<LayerElementArrayProxyImp*, LayerElementArrayProxyImp::KNewcomers::node_type>>
            kept;
        ForEachShowing(node, [&](const KNyxLayerElement&, auto& materials) {
            kept.push_back({&materials, materials.TakeOutNewcomers(node)});
        });
        ForEachShowing(node, [&](const KNyxLayerElement&, auto& materials) {
            if (!since.isListed && !materials.HasExchanged())
                return;
            for (const KNyxNode* fixed : {former, static_cast<const KNyxNode*>(nullptr)}) {
                tAskedNode = fixed;
                materials.CountAnew();
            }
        });
        for (auto& [materials, newcomers] : kept)
            materials->PutBack(std::move(newcomers));
    }
    since.isListed |= since.leftFrom && (isNext || (index == 0 && node.GetMaterialCount() == 1));
    // Who has just read an index takes one material after the other, and relies on no order.
    tAskedNode = std::exchange(since.isIndexRead, false) ? nullptr : &node;
    if (tListed.node != &node && node.GetSrcObject<KNyxSurfaceMaterial>()) {
        tListedBefore = tListed;
        tListed.node = const_cast<KNyxNode*>(&node);
    }
    if (tListed.node == &node) {
        tListed.formerOrderCount = tFormerOrderCount;
        tListed.isFilledAnew = false;
    }
}

void CountIndicesAnew(const KNyxLayerElement& element)
{
    auto* materials = LayerElementArrayProxyImp::Of(element);
    if (materials) {
        materials->CountAnew();
        materials->ForgetFormerOrders();
    }
    if (!materials || !materials->HasPlaces())
        LayerElementArrayProxyImp::EndWatch(element);
}

void PrepareClone(const KNyxNode& original)
{
    tAskedNode = nullptr;
    ForEachShowing(original, [](const KNyxLayerElement&, auto& materials) { materials.CountAnew(); });
}

void ShowPresentMaterials(KNyxLayerElement& element)
{
    if (auto* materials = LayerElementArrayProxyImp::Of(element))
        materials->ShowPresent();
}

/// Those of the original, with its materials replaced by their clones.
static KPlaces MakePlaces(KPlaces places, const KNyxNode& original, const KFindClone& findClone)
{
    for (KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(original)) {
        if (const KNyxObject* clone = findClone(material))
            places.Replace(material->GetUniqueID(), clone->GetUniqueID());
    }
    places.isOfClone = true;
    return places;
}

void CopyPlaces(KNyxLayerElement& copy, const KNyxLayerElement& source, const KFindClone& findClone)
{
    auto* to = LayerElementArrayProxyImp::Of(copy);
    auto* from = LayerElementArrayProxyImp::Of(source);
    if (!to || !from)
        return;
    KPlacesOfNodes places = from->GetPlaces(), copied;
    for (int i = 0; KNyxNode* node = source.GetOwner()->GetDstObject<KNyxNode>(i); ++i) {
        if (const KNyxObject* nodeClone = findClone(node))
            copied[nodeClone->GetUniqueID()] = MakePlaces(places[node->GetUniqueID()], *node, findClone);
    }
    copy.GetIndexArray().CopyFrom(source.GetIndexArray()); // which the places belong to
    to->SetPlaces(copy, std::move(copied));
}

void CopyPlaces(KNyxNode& clone, const KNyxNode& original, const KFindClone& findClone)
{
    ForEachShowing(clone, [&](const KNyxLayerElement& element, auto& materials) {
        materials.EndClone(clone);
        if (element.GetOwner()->GetDstObject<KNyxNode>() == &clone ||
            !element.GetOwner()->IsConnectedDstObject(const_cast<KNyxNode*>(&original)))
            return;
        if (materials.CountsAmongAll())
            return;
        materials.SetPlacesAt(
            clone, MakePlaces(materials.GetPlaces()[original.GetUniqueID()], original, findClone), element);
        materials.EndClone(clone);
        materials.WatchIndices(element);
    });
}

} // namespace nyxsdk_cm_infra
