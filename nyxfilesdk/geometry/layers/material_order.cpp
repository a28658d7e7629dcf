/*
 * Gives the used places of a material element new indices once the materials of its nodes have
 * changed. CountAnew decides whether a count is due; IsStillInOrder then tries to settle the
 * changed nodes one at a time, and FindOrder counts everything together if that fails. There, each
 * used place becomes a meaning (one material id per node), each meaning a column with a range of
 * indices, and AssignIndices picks the index. The nodes are reordered first and the elements
 * rewritten after that, since SetIndices stamps them with the shared gMoveCount. Ids are taken
 * before any reorder, because they alone tell what the old places meant.
 */
#include "nyxfilesdk/geometry/layers/material_array.h"

// How nodes that share geometries take an order of their materials in which one index fits all.

namespace nyxsdk_cm_infra
{

void LayerElementArrayProxyImp::CountAnew()
{
    // Copied once, so that the whole count works with the same node even if BeginChange clears the
    // thread's value meanwhile.
    const KNyxNode* fixedNode = tAskedNode;
    if (IsAnyLeaving())
        return;
    if (!mNewcomers.empty()) // clear() would take long also for none
        mNewcomers.clear();
    TakePlacesOfSource();
    ShowAsAnother();
    // A count holds while gMoveCount stands still. If it was made around one asked node, it holds
    // only while that node is still asked: after a count that waits for node A, a call for A skips
    // the work and a call for B counts again.
    const bool isCounted = mCountedAt == gMoveCount && (!mWaitsFor || mWaitsFor == fixedNode);
    const KNyxLayerElement* element =
        mPlaces.empty() || isCounted || IsGiven() || mArray.IsInUse() ? nullptr : FindElement();
    // Returns before mCountedAt is set, so the next call tries again once the indices are free.
    if (!element || !element->UsesIndexArray() || element->GetIndexArray().IsInUse())
        return;
    // Where no order has fitted, one may fit once any node has changed.
    const bool isSame = mCountedAt > 0 && mChangedNodes.empty() && !mWaitsFor && mIsInOrder;
    // Stamped before the work, so that an early return below also counts as done. SetIndices takes
    // the stamp again after a full count, as gMoveCount may have grown by then.
    mCountedAt = gMoveCount;
    mWaitsFor = nullptr;
    if (isSame || IsStillInOrder(fixedNode) ||
        std::ranges::any_of(mPlaces, [](const auto& node) { return node.second.isOfClone; }))
        return;
    // Places that are in order for all nodes need no new indices; the costly search runs only if
    // one node's are not.
    KPlacesOfNodes places = CollectPlaces();
    mIsInOrder = std::ranges::all_of(places, [](const auto& node) { return node.second.IsInOrder(); });
    if (!mIsInOrder)
        FindOrder(*element, std::move(places), fixedNode);
}

// Whether every changed node has got as many materials as have left it. With two leaves and one
// newcomer the exchange is still incomplete. The check for an empty list is needed because all_of
// would be true for it, and one null entry makes the result false.
bool LayerElementArrayProxyImp::HasExchanged() const
{
    return GetNode(1) && !mChangedNodes.empty() &&
           std::ranges::all_of(mChangedNodes, [this](const KNyxNode* node) {
               const auto newcomers = node ? mNewcomers.find(node->GetUniqueID()) : mNewcomers.end();
               const auto places = node ? mPlaces.find(node->GetUniqueID()) : mPlaces.end();
               return newcomers != mNewcomers.end() && places != mPlaces.end() &&
                      places->second.CountLeaves() == newcomers->second.size();
           });
}

// Settles the changed nodes singly, which spares the full count. After the first failure
// mIsInOrder is false and the remaining nodes are passed over. They are dropped from the list all
// the same, since FindOrder looks at all nodes anyway.
bool LayerElementArrayProxyImp::IsStillInOrder(const KNyxNode* fixedNode)
{
    for (KNyxNode* node : std::exchange(mChangedNodes, {})) {
        KPlaces* places = mIsInOrder && node ? FindPlaces(*node) : nullptr;
        if (!places || places->isOfClone || !node->IsConnectedSrcObject(mContainer))
            continue;
        places->Update(*node);
        places->EndLook();
        // The fixed node is not reordered here, because the program is asking for its materials by
        // their present order. If its places don't fit, the full count has to find indices around
        // it.
        mIsInOrder = places->IsInOrder() || (node != fixedNode && OrderAlone(*node));
        // With more ids than materials, places behind the end still stand for materials that have
        // left, so the entry stays. The past must be kept before the erase, which destroys the
        // places that hold it.
        if (mIsInOrder && places->ids.size() == size_t(node->GetMaterialCount())) {
            KeepPast(*node, places->past);
            mPlaces.erase(node->GetUniqueID()); // it shows its present ones anyway
        }
    }
    return mIsInOrder;
}

// Puts the given materials first in the node. Elements outside the given set are told to keep
// their places beforehand, as the reorder would otherwise change what their indices mean. Those in
// the set are left out because their callers record the new order themselves.
void LayerElementArrayProxyImp::Order(KNyxNode& node, const KMaterials& materials,
                                      const std::unordered_set<const LayerElementArrayProxyImp*>& counted)
{
    if (std::ranges::mismatch(materials, GetConnected<KNyxSurfaceMaterial>(node)).in1 == materials.end())
        return;
    for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node)) {
        ForEachElement(*geometry, [&](const KNyxLayerElement& element, auto& others) {
            if (!counted.contains(&others))
                others.KeepAllPlacesOf(node, element);
        });
    }
    OrderMaterials(node, materials);
}

// Fills the null entries from left to right: {null, b, null} with {a, c} becomes {a, b, c}. There
// must be at least as many others as null entries, since the end of the others is not checked.
void LayerElementArrayProxyImp::FillFree(KMaterials& order, const KMaterials& others)
{
    auto next = others.begin();
    for (KNyxSurfaceMaterial*& material : order)
        material = material ? material : *next++;
}

// Looks for an order of this node alone that suits all its layered elements, so that no index has
// to change. If it returns false, the node's materials have kept their order.
bool LayerElementArrayProxyImp::OrderAlone(KNyxNode& node)
{
    KMaterials rest = GetConnected<KNyxSurfaceMaterial>(node), order(rest.size());
    // One id for each place, where 0 means that no element has claimed it. AddUsedAt may make the
    // list longer than the node's materials, but not shorter.
    KIds ids(rest.size());
    std::vector<std::pair<const KNyxLayerElement*, LayerElementArrayProxyImp*>> elements;
    bool isShared = false, isFitting = true;
    for (const KNyxLayerContainer* geometry : GetConnected<KNyxLayerContainer>(node)) {
        isShared |= geometry->GetDstObject<KNyxNode>(1) != nullptr;
        ForEachLayered(*geometry, [&](const KNyxLayerElement& element, auto& materials) {
            elements.push_back({&element, &materials});
            isFitting = isFitting && materials.AddUsedAt(node, element, ids);
        });
    }
    if (!isShared || !isFitting)
        return false;
    // A used place behind the last material can't be reached by reordering. If the node has 5 and
    // 7 and the ids are 7, 0, 5, material 5 would have to be at index 2 of two materials, so this
    // gives up.
    const KIds former = GetIds(rest);
    // Behind its materials there are only those that have left.
    if (std::ranges::find_first_of(former, std::span(ids).subspan(former.size())) != former.end())
        return false;
    // Claimed places get their material, the others stay null for FillFree. From 5, 7, 9 with only
    // place 0 claimed by 9 comes 9, 5, 7. The search fails if the material has left or an earlier
    // place has already taken it.
    for (size_t i = 0; i < former.size(); ++i) {
        if (!ids[i])
            continue;
        const auto material = std::ranges::find(rest, ids[i], &KNyxObject::GetUniqueID);
        if (material == rest.end())
            return false;
        order[i] = *material;
        rest.erase(material);
    }
    FillFree(order, rest);
    std::unordered_set<const LayerElementArrayProxyImp*> ordered;
    // Each element takes over the new order before the node does, and joins the set that Order
    // leaves alone.
    for (const auto& [element, materials] : elements) {
        ordered.insert(materials);
        materials->SetOrderAt(node, *element, GetIds(order));
        if (former != GetIds(order))
            materials->KeepFormerOrder(node, former, GetIds(order));
    }
    Order(node, order, ordered);
    return true;
}

// Adds the materials that this element's polygons use to the common list by place. Returns false
// if another element has claimed a place for a different material: if one needs 5 at place 0 and
// this one 7, no single order suits both.
bool LayerElementArrayProxyImp::AddUsedAt(const KNyxNode& node, const KNyxLayerElement& element, KIds& ids)
{
    // Given materials put no demand on other nodes, but the order of the element's own node must
    // stay.
    if (IsGiven())
        return GetNode() != &node; // whose materials begin with those given
    if (!CanCount(element))
        return false;
    ShowAsAnother();
    KPlaces* places = FindPlaces(node);
    if (places) {
        places->Update(node);
        places->EndLook();
    }
    // Recorded places come first, since the indices go by them; without any, the indices mean the
    // present materials.
    const KIds own = places ? places->ids : GetIds(GetConnected<KNyxSurfaceMaterial>(node));
    const std::vector<bool> used = FindUsed(element, own.size());
    for (size_t i = 0; i < own.size(); ++i) {
        if (!used[i] || !own[i])
            continue;
        ids.resize(std::max(ids.size(), i + 1));
        if (ids[i] && ids[i] != own[i])
            return false;
        ids[i] = own[i];
    }
    return true;
}

// Writes the node's new order into its recorded places. Without a record there is nothing to
// adapt.
void LayerElementArrayProxyImp::SetOrderAt(const KNyxNode& node, const KNyxLayerElement& element,
                                           const KIds& order)
{
    KPlaces* places = IsGiven() ? nullptr : FindPlaces(node);
    if (!places)
        return;
    const std::vector<bool> used = FindUsed(element, places->ids.size());
    // Unused places behind the new order are dropped from the end, up to the first used one. Ids
    // 5, 7, 3, 4 with the order 7, 5 and only place 2 used behind it become 7, 5, 3.
    while (places->ids.size() > order.size() && !used[places->ids.size() - 1])
        places->ids.pop_back();
    places->ids.resize(std::max(places->ids.size(), order.size()));
    std::ranges::copy(order, places->ids.begin());
}

// A node as it was before the count reorders it. The map is the inverse of the list: materials
// with ids 8 and 3 give 8 at 0 and 3 at 1.
struct LayerElementArrayProxyImp::KCountedNode
{
    KNyxNode* node;
    bool isFixed;   // in the order of its materials
    bool isChanged; // since the last count
    KMaterials materials;
    std::unordered_map<uint64_t, size_t> present; // where it has them
};

/// An element whose indices are counted anew, and what they mean.
struct LayerElementArrayProxyImp::KCountedElement
{
    const KNyxLayerElement* element;
    LayerElementArrayProxyImp* materials;
    KPlacesOfNodes places = {};
    std::vector<bool> used = {};      // by place
    std::vector<size_t> columns = {}; // the same
    uint64_t lastFreeId = 0;

    // An empty place gets an id of its own, so that two empty places don't pass for the same
    // material. With 100 as the last free id, places 0 and 2 get 100 and 98. FindOrder therefore
    // takes as many free ids as there are places.
    uint64_t GetId(const KIds& ids, size_t place) const
    {
        return place < ids.size() && ids[place] ? ids[place] : lastFreeId - place;
    }
};

// A count rewrites the indices and empties the array, so neither may be in use.
bool LayerElementArrayProxyImp::CanCount(const KNyxLayerElement& element)
{
    return element.UsesIndexArray() && !element.GetIndexArray().IsInUse() && !mArray.IsInUse() &&
           !IsAnyLeaving() &&
           std::ranges::none_of(mPlaces, [](const auto& node) { return node.second.isOfClone; });
}

std::vector<LayerElementArrayProxyImp::KCountedElement>
LayerElementArrayProxyImp::FindCounted(const KNyxLayerElement& element, bool& mustKeepOrder,
                                       std::unordered_set<const KNyxNode*>& fixedNodes)
{
    // This element stays first, which lets the list be cut down to it below.
    std::vector<KCountedElement> counted = {{&element, this}};
    bool isLayered = false, isAnyLayered = false;
    for (const KNyxLayerContainer* geometry :
         FindBoundGeometries(*const_cast<KNyxLayerContainer*>(mContainer))) {
        ForEachLayered(*geometry, [&](const KNyxLayerElement& other, auto& materials) {
            isAnyLayered = true;
            isLayered |= &materials == this;
            if (&materials == this)
                return;
            // Its materials can't be renumbered here, so its node keeps its order and the others
            // have to fit.
            if (materials.IsGiven()) {
                fixedNodes.insert(materials.GetNode());
                return;
            }
            mustKeepOrder |= !materials.CanCount(other);
            counted.push_back({&other, &materials});
        });
    }
    // If other elements are layered but this one is not, or if one of them can't be counted now,
    // the nodes must not be reordered. Then this element is counted alone, and FindOrder treats
    // all nodes as fixed.
    mustKeepOrder |= isAnyLayered && !isLayered;
    if (mustKeepOrder)
        counted.resize(1);
    return counted;
}

// Works out which indices suit each meaning. A fixed node with the material at 2 allows just 2
// (least 2, end 3); a free node with four materials allows 0 to 3. Ends are narrowed to the
// smallest, beginnings raised to the largest.
std::vector<KColumn> LayerElementArrayProxyImp::FindColumns(const KMeanings<uint64_t>& meanings,
                                                            const std::vector<KCountedNode>& nodes,
                                                            const KNyxNode* fixedNode, bool isForItAlone)
{
    std::vector<KColumn> columns(meanings.GetAll().size());
    for (size_t i = 0; i < columns.size(); ++i) {
        KColumn& column = columns[i];
        // When the fixed node alone is to be served, the other nodes have no say in columns that
        // concern it.
        const bool isForOne = isForItAlone && std::ranges::any_of(meanings.GetAll()[i], [&](const auto& one) {
                                  return nodes[one.first].node == fixedNode;
                              });
        for (const auto& [node, id] : meanings.GetAll()[i]) {
            if (isForOne && nodes[node].node != fixedNode)
                continue;
            const auto found = nodes[node].present.find(id);
            const size_t count = nodes[node].materials.size();
            // The node lacks this material, so the index must lie behind its list. If it has three
            // materials and another node with three does have this one, begin and end are both 3
            // and no index suits both.
            if (found == nodes[node].present.end()) {
                column.begin = std::max(column.begin, count);
                continue;
            }
            const bool isFixed = nodes[node].isFixed || nodes[node].node == fixedNode;
            column.least = std::max(column.least, isFixed ? found->second : 0);
            column.end = std::min(column.end, isFixed ? found->second + 1 : count);
            column.most = std::max(column.most, isFixed ? found->second + 1 : count);
            column.present = column.present == SIZE_MAX ? found->second : column.present;
            // A material has one index in its node. If place 0 means wood in A and steel in B, and
            // place 1 wood in A and glass in B, both claim A's wood; the later meaning gets an
            // empty range.
            if (meanings.FindFirst(node, id) != i)
                column.end = 0; // another one has it
        }
        column.begin = std::max(column.begin, column.least);
    }
    return columns;
}

// Runs in fixed steps: collect elements and nodes, build the meanings, assign indices, reorder the
// nodes, rewrite the elements.
void LayerElementArrayProxyImp::FindOrder(const KNyxLayerElement& element, KPlacesOfNodes places,
                                          const KNyxNode* fixedNode)
{
    bool mustKeepOrder = false;
    std::unordered_set<const KNyxNode*> fixedNodes;
    std::vector<KCountedElement> counted = FindCounted(element, mustKeepOrder, fixedNodes);
    std::vector<KCountedNode> nodes;
    std::unordered_set<const LayerElementArrayProxyImp*> known;
    std::unordered_set<uint64_t> knownNodes;
    for (KCountedElement& one : counted) {
        LayerElementArrayProxyImp& materials = *one.materials;
        known.insert(&materials);
        if (&materials != this) {
            // The other elements need the same preparation that CountAnew has already done for
            // this one.
            materials.mNewcomers.clear();
            materials.TakePlacesOfSource();
            materials.ShowAsAnother();
        }
        one.places = &materials == this ? std::move(places) : materials.CollectPlaces();
        // Nodes that have never had materials follow those that have.
        const auto isPlain = [](const auto& node) { return node.second.members.empty(); };
        if (!std::ranges::all_of(one.places, isPlain))
            std::erase_if(one.places, isPlain);
        size_t placeCount = 0;
        for (int i = 0; KNyxNode* node = materials.GetNode(i); ++i) {
            const uint64_t id = node->GetUniqueID();
            if (const auto ofNode = one.places.find(id); ofNode != one.places.end())
                placeCount = std::max(placeCount, ofNode->second.ids.size());
            // A node can belong to several elements but is listed once. The place count comes
            // before this check, as each element needs its own.
            if (!knownNodes.insert(id).second)
                continue;
            KCountedNode ofNode = {node,
                                   mustKeepOrder || fixedNodes.contains(node),
                                   materials.mPlaces.contains(id),
                                   GetConnected<KNyxSurfaceMaterial>(*node),
                                   {}};
            for (uint64_t material : GetIds(ofNode.materials))
                ofNode.present.insert({material, ofNode.present.size()});
            nodes.push_back(std::move(ofNode));
        }
        one.used = FindUsed(*one.element, placeCount);
    }
    // The shortest lists leave the least choice, and nodes that have changed follow the others.
    std::ranges::stable_sort(
        nodes, {}, [](const KCountedNode& node) { return std::pair(node.materials.size(), node.isChanged); });

    // From here on nodes are known by their position, so they must be sorted by now.
    KMeanings<uint64_t> meanings(nodes.size());
    size_t materialCount = 0;
    for (KCountedElement& one : counted) {
        std::vector<std::pair<size_t, const KIds*>> ofNodes;
        for (size_t i = 0; i < nodes.size(); ++i) {
            materialCount = std::max(materialCount, nodes[i].materials.size());
            if (const auto found = one.places.find(nodes[i].node->GetUniqueID()); found != one.places.end())
                ofNodes.push_back({i, &found->second.ids});
        }
        one.columns.assign(one.used.size(), SIZE_MAX);
        one.lastFreeId = TakeFreeIds(one.used.size());
        for (size_t place = 0; place < one.used.size(); ++place) {
            if (!one.used[place])
                continue;
            KMeanings<uint64_t>::KMeaning meaning;
            // With ids 5, 7 in node A and 9, 5 in node B, place 0 means 5 in A and 9 in B.
            for (const auto& [node, ids] : ofNodes)
                meaning.push_back({node, one.GetId(*ids, place)});
            one.columns[place] = meanings.Add(meaning);
        }
    }

    std::vector<std::vector<size_t>> users(meanings.GetAll().size());
    for (size_t i = 0; i < users.size(); ++i) {
        for (const auto& [node, id] : meanings.GetAll()[i]) {
            if (nodes[node].present.contains(id))
                users[i].push_back(node);
        }
    }
    // Elements are numbered behind the nodes: with three nodes, element 1 is user 4. Unused places
    // have SIZE_MAX as column and are passed over.
    for (size_t i = 0; i < counted.size(); ++i) {
        for (size_t column : counted[i].columns) {
            if (column < users.size())
                users[column].push_back(nodes.size() + i);
        }
    }
    const auto assign = [&](std::vector<KColumn>& columns) {
        for (size_t i = 0; i < columns.size(); ++i)
            columns[i].users = counted.size() > 1 ? &users[i] : nullptr;
        return AssignIndices(columns, materialCount);
    };

    std::vector<KColumn> columns = FindColumns(meanings, nodes, fixedNode);
    const size_t missing = assign(columns);
    // If fewer places go without a fitting index when the fixed node may move, that node is in the
    // way. It is served alone for now, and mWaitsFor makes CountAnew count again once another node
    // is asked.
    if (missing > 0 && fixedNode) {
        std::vector<KColumn> others = FindColumns(meanings, nodes, nullptr);
        if (assign(others) < missing) {
            mWaitsFor = fixedNode;
            columns = FindColumns(meanings, nodes, fixedNode, true);
            assign(columns);
        }
    }
    if (missing > 0 && !mWaitsFor)
        AssignToThoseWhoHave(columns, materialCount, missing);

    std::vector<KMaterials> orders, rests;
    for (const KCountedNode& node : nodes) {
        orders.emplace_back(node.materials.size());
        rests.push_back(node.materials);
    }
    for (size_t i = 0; i < columns.size(); ++i) {
        for (const auto& [node, id] : meanings.GetAll()[i]) {
            // An index behind the node's list has no slot there, so it is skipped. Each material
            // taken leaves null behind, and the rest fill the gaps: a, b, c with c at index 0
            // become c, a, b.
            if (const auto found = nodes[node].present.find(id);
                found != nodes[node].present.end() && columns[i].index < orders[node].size())
                orders[node][columns[i].index] = std::exchange(rests[node][found->second], nullptr);
        }
    }
    for (size_t i = 0; i < nodes.size(); ++i) {
        std::erase(rests[i], nullptr);
        FillFree(orders[i], rests[i]);
        Order(*nodes[i].node, orders[i], known);
    }
    // Must follow the last reorder, so that the stamp and the emptied mChangedNodes also cover the
    // changes made by ordering.
    for (const KCountedElement& one : counted) {
        one.materials->SetIndices(one, nodes, orders, columns);
        one.materials->mIsInOrder = missing == 0;
        one.materials->mWaitsFor = mWaitsFor;
    }
}

// Translates all that the element knows from old places to new indices: former orders, places of
// present and absent nodes, and the polygons' indices.
void LayerElementArrayProxyImp::SetIndices(const KCountedElement& counted,
                                           const std::vector<KCountedNode>& nodes,
                                           const std::vector<KMaterials>& orders,
                                           const std::vector<KColumn>& columns)
{
    mShowsOthers = false;
    KPlacesOfNodes ownPlaces;
    std::vector<int> indices(counted.used.size(), -1);
    for (size_t place = 0; place < indices.size(); ++place) {
        if (counted.used[place])
            indices[place] = int(columns[counted.columns[place]].index);
    }
    // Goes from the last place to the first, so that the lowest place decides if several have got
    // the same index.
    const auto addIds = [&](KIds& ids, size_t count, auto getId) {
        for (size_t place = count; place-- > 0;) {
            if (!counted.used[place])
                continue;
            const auto index = size_t(indices[place]);
            ids.resize(std::max(ids.size(), index + 1));
            ids[index] = getId(place);
        }
    };
    // Former orders go by the old places too and would point to wrong materials without this.
    for (auto& [materials, former] : mFormerOrders) {
        KIds ids;
        addIds(ids, std::min(indices.size(), former.places.size()),
               [&](size_t place) { return former.places[place]; });
        former.places = std::move(ids);
    }
    for (size_t i = 0; i < nodes.size(); ++i) {
        const uint64_t node = nodes[i].node->GetUniqueID();
        const auto places = counted.places.find(node);
        if (places == counted.places.end())
            continue;
        const KIds present = GetIds(orders[i]);
        KIds ids = present;
        // What the used places meant overrides the present list. If the node has only 7 now, and a
        // used place with the departed 5 got index 1, the ids become 7, 5.
        addIds(ids, indices.size(), [&](size_t place) { return counted.GetId(places->second.ids, place); });
        KeepPast(*nodes[i].node, places->second.past);
        // Ids behind the present materials don't count here, only a difference among the first
        // ones.
        mShowsOthers |= !std::equal(present.begin(), present.end(), ids.begin());
        if (const KIds former = GetIds(nodes[i].materials); former != present)
            KeepFormerOrder(*nodes[i].node, former, ids);
        // A node whose ids equal its materials needs no record.
        if (ids != present)
            ownPlaces[node] = KPlaces(std::move(ids), places->second);
    }
    for (const auto& [node, absent] : mPlaces) { // which may come back
        if (counted.places.contains(node))
            continue;
        KIds ids;
        addIds(ids, std::min(indices.size(), absent.ids.size()),
               [&](size_t place) { return absent.ids[place]; });
        ownPlaces[node] = KPlaces(std::move(ids), absent);
    }
    // Negative indices become huge as size_t, so they end up as -1 like those past the end.
    for (int& index : GetIndices(*counted.element))
        index = size_t(index) < indices.size() ? indices[size_t(index)] : -1;
    // Replaced only now, since the loop over absent nodes still reads the old places.
    mPlaces = std::move(ownPlaces);
    mCountedAt = gMoveCount;
    mChangedNodes.clear();
    SetArrayCount(0);
    mShown.clear();
    if (!mPlaces.empty())
        WatchIndices(*counted.element);
}

} // namespace nyxsdk_cm_infra
