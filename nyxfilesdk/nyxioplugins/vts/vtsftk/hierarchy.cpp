// A file names a node's parent by number, a database by name.

#include "nyxfilesdk/nyxioplugins/vts/vtsftk/lists.h"

#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

using namespace vtsftk;

namespace
{

// As a parent it means that the node has none, as an id that the node has no number.
constexpr int16_t kNoNode = -1;
// Ids run through all of int16_t except -1: 0 to 32767, then -32768 to -2. The 65535th node gets
// int16_t(65534), which is -2, and one more would collide with kNoNode.
constexpr size_t kMostNodes = 65535;

// All functions here share this one list. It does not belong to a database, so it must be emptied
// before another one is taken up.
hierarchynodevts* gFirst;
hierarchynodevts* gLast;

std::string FullNameOf(const hierarchynodevts& node)
{
    std::string name(TextOf(node.name));
    // "Box" with the instance "Left" gives "Box.Left". An instance that is present but empty gives
    // "Box.", which KParentFinder::Add provides for.
    return node.instance ? name + '.' + node.instance : name;
}

chunkvts* FirstNodeOf(databasevts* db)
{
    chunkvts* keyframer = AreGiven(db) && !errorpendingvts ? FindSection(db, KFDATA) : nullptr;
    // The children may include chunks that are not nodes, so callers check the tags themselves.
    return keyframer ? keyframer->children : nullptr;
}

void NameParents()
{
    std::unordered_map<int16_t, const hierarchynodevts*> byId;
    for (const hierarchynodevts* node = gFirst; node; node = node->next)
        byId.emplace(node->id, node);
    for (const hierarchynodevts* node = gFirst; node; node = node->next) {
        const auto parent = byId.find(node->parent);
        // A node without a parent, or with a number that no node has, gets no new parent name.
        if (node->parent == kNoNode || parent == byId.end())
            continue;
        chunkvts* name =
            SetText(Renew(Find(node->chunk, NODE_HDR), PARENT_NAME), FullNameOf(*parent->second));
        // The parent's chunk is noted beside its name, so that FindParentOf can tell nodes of the
        // same name apart.
        if (auto* data = Edit<parentnamevts>(name))
            data->node = parent->second->chunk;
    }
}

void NumberParents(chunkvts* first)
{
    std::vector<chunkvts*> nodes;
    for (chunkvts* node = first; node; node = node->sibling) {
        // Only nodes with a header are numbered. Other nodes and the ambient node get kNoNode and
        // take no number.
        if (IsNodeTagvts(node->tag) && Find(node, NODE_HDR))
            nodes.push_back(node);
        else if (IsNodeTagvts(node->tag) || node->tag == AMBIENT_NODE_TAG)
            SetNodeIdvts(node, kNoNode);
    }
    if (nodes.size() > kMostNodes)
        return PushErrorvts(ERR_INVALID_DATA);

    KParentFinder finder;
    // The entry for null turns "no parent found" into kNoNode in the last loop.
    std::unordered_map<const chunkvts*, int16_t> ids = {{nullptr, kNoNode}};
    // All nodes are numbered and named before any parent is looked up, because a parent may come
    // after its child.
    for (size_t i = 0; i < nodes.size() && !errorpendingvts; ++i) {
        SetNodeIdvts(nodes[i], ids[nodes[i]] = int16_t(i));
        AddHierarchyNodevts(nodes[i]);
        // AddHierarchyNodevts may have added nothing, and the last entry would then belong to
        // another node.
        if (gLast && gLast->chunk == nodes[i])
            finder.Add(nodes[i], FullNameOf(*gLast));
    }
    for (chunkvts* node : nodes)
        if (auto* header = Edit<nodehdrdatavts>(Find(node, NODE_HDR)))
            header->parentindex = ids[finder.FindParentOf(node)];
}

/// Prints each node once, also where parents go in a circle.
void DumpBranches(std::FILE* stream, const std::vector<const hierarchynodevts*>& roots, int rootDepth)
{
    std::unordered_map<int16_t, std::vector<const hierarchynodevts*>> children;
    for (const hierarchynodevts* node = gFirst; node; node = node->next)
        if (node->parent != kNoNode)
            children[node->parent].push_back(node);
    std::vector<std::pair<const hierarchynodevts*, int>> waiting;
    const auto await = [&](const std::vector<const hierarchynodevts*>& nodes, int depth) {
        // The nodes are stacked in reverse, so they come off in list order: for A and B, B goes on
        // first and A comes off first, followed by its whole branch before B.
        for (size_t i = nodes.size(); i-- > 0;)
            waiting.emplace_back(nodes[i], depth);
    };
    await(roots, rootDepth);
    for (std::unordered_set<const hierarchynodevts*> printed; !waiting.empty();) {
        const auto [node, depth] = waiting.back();
        waiting.pop_back();
        // This is what ends a circle: a node that comes up again is skipped together with its
        // children.
        if (!printed.insert(node).second)
            continue;
        // The depth is shown in dashes, so depth 2 gives "--" before the name. A negative depth
        // gives none.
        std::fprintf(stream, "%s%s\n", std::string(std::max(depth, 0), '-').c_str(),
                     TextOf(node->name).data());
        // The children are taken out of the map, so another node with the same id does not list
        // them again.
        await(std::exchange(children[node->id], {}), depth + 1);
    }
}

} // namespace

void KParentFinder::Add(const chunkvts* node, std::string listedName)
{
    if (!IsNodeTagvts(node->tag))
        return;
    const auto enter = [&](std::string_view name) {
        const chunkvts*& known = mNodes[name];
        // The first node of a name is kept, except that a target gives way to a node that is not
        // one.
        if (!known || (IsTarget(known->tag) && !IsTarget(node->tag)))
            known = node;
    };
    // The view refers to the string stored in mNames, as the argument has been moved from.
    const std::string_view name = mNames[node] = std::move(listedName);
    enter(name);
    // An object listed as "Box." can thus be found as "Box" too.
    if (node->tag == OBJECT_NODE_TAG && name.ends_with('.')) // an empty instance name is as good as none
        enter(name.substr(0, name.size() - 1));
}

const chunkvts* KParentFinder::FindParentOf(chunkvts* node) const
{
    const KData<parentnamevts> parent(Find(Find(node, NODE_HDR), PARENT_NAME));
    if (!parent)
        return nullptr;
    const std::string_view name = TextOf(parent->name);
    // The noted chunk may be gone or renamed by now. It is used only as a key and accepted only if
    // it was added under the very name the child asks for, otherwise the name alone decides.
    if (const auto known = mNames.find(parent->node); known != mNames.end() && known->second == name)
        return parent->node;
    const auto found = mNodes.find(name);
    return name.empty() || found == mNodes.end() ? nullptr : found->second;
}

// This relies on the node tags lying in one unbroken range. The ambient node is outside it, so
// NumberParents tests for that separately.
bool IsNodeTagvts(uint32_t tag) { return tag >= OBJECT_NODE_TAG && tag <= SPOTLIGHT_NODE_TAG; }

int16_t GetNodeIdvts(chunkvts* node)
{
    int16_t id = kNoNode;
    GetValue(Find(node, NODE_ID), &id);
    return id;
}

void SetNodeIdvts(chunkvts* node, int16_t id)
{
    if (auto* value = Edit<int16_t>(Find(node, NODE_ID)))
        *value = id;
}

hierarchynodevts* AppendHierarchyNodevts()
{
    hierarchynodevts* node = nullptr;
    if (!InitRecord(&node))
        return nullptr;
    // Appending at the end keeps the order of the file, which RenumberHierarchyvts depends on.
    if (gLast)
        gLast->next = node;
    else
        gFirst = node;
    gLast = node;
    return node;
}

void AddHierarchyNodevts(chunkvts* chunk)
{
    const int16_t id = GetNodeIdvts(chunk);
    const KData<nodehdrdatavts> header(Find(chunk, NODE_HDR));
    // A chunk without a node header adds nothing, and callers learn of it only by looking at
    // gLast.
    hierarchynodevts* node = header ? AppendHierarchyNodevts() : nullptr;
    if (!node)
        return;
    // Only object nodes have an instance name. Both names are copied and belong to the list, while
    // the chunk stays with the tree.
    const KData<namedatavts> instance(chunk->tag == OBJECT_NODE_TAG ? Child(chunk, INSTANCE_NAME) : nullptr);
    *node = {.id = id,
             .tag = chunk->tag,
             .name = DuplicateText(TextOf(header->name)),
             .instance = instance ? DuplicateText(TextOf(instance->name)) : nullptr,
             .parent = header->parentindex,
             .chunk = chunk};
}

void BuildHierarchyvts(databasevts* db)
{
    for (chunkvts* node = FirstNodeOf(db); node && !errorpendingvts; node = node->sibling)
        if (IsNodeTagvts(node->tag))
            AddHierarchyNodevts(node);
    RenumberHierarchyvts();
}

void RenumberHierarchyvts()
{
    // Ids are left alone if every node has one. A single node without one makes all of them be
    // numbered by position: 0, 1, 2 and so on.
    if (!FindHierarchyNodeByIdvts(kNoNode))
        return;
    uint16_t id = 0;
    for (hierarchynodevts* node = gFirst; node; node = node->next)
        node->id = int16_t(id++);
}

void ReleaseHierarchyvts()
{
    while (hierarchynodevts* node = gFirst) {
        gFirst = node->next;
        Free(node->name);
        Free(node->instance);
        Free(node);
    }
    gLast = nullptr;
}

hierarchynodevts* FindHierarchyNodeByIdvts(int16_t id)
{
    hierarchynodevts* node = gFirst;
    while (node && node->id != id)
        node = node->next;
    return node;
}

hierarchynodevts* FindHierarchyNodeByNamevts(const char* name)
{
    hierarchynodevts* found = nullptr;
    WhileMemoryLasts([&] {
        // The search goes on past a target in case another node of that name follows, and stops at
        // the first one that is not a target.
        for (hierarchynodevts* node = gFirst; name && node && (!found || IsTarget(found->tag));
             node = node->next) {
            // A plain name matches only nodes whose instance name is missing or empty; an instance
            // must be asked for as "Box.Left".
            const bool isNamed =
                FullNameOf(*node) == name || (TextOf(node->instance).empty() && TextOf(node->name) == name);
            if (isNamed && (!found || !IsTarget(node->tag)))
                found = node;
        }
    });
    return found;
}

void AssignParentNamesvts(databasevts* db)
{
    // The list must have been built from this database beforehand, as NameParents works on the
    // list alone.
    if (FirstNodeOf(db))
        WhileMemoryLasts(NameParents);
}

void AssignParentIndicesvts(databasevts* db)
{
    // The list is filled along the way, so it has to be empty before this call.
    WhileMemoryLasts([&] { NumberParents(FirstNodeOf(db)); });
}

void ResolveParentNamesvts(databasevts* db)
{
    if (!AreGiven(db))
        return;
    // Whatever an earlier BuildHierarchyvts left is dropped first, or its nodes would mix with
    // this database's ids.
    ReleaseHierarchyvts();
    BuildHierarchyvts(db);
    AssignParentNamesvts(db);
    ReleaseHierarchyvts();
}

void ResolveParentIndicesvts(databasevts* db)
{
    ReleaseHierarchyvts();
    AssignParentIndicesvts(db);
    ReleaseHierarchyvts();
}

void DumpHierarchyvts(std::FILE* stream)
{
    if (!AreGiven(stream))
        return;
    for (const hierarchynodevts* node = gFirst; node; node = node->next)
        std::fprintf(stream, "ID:%d\tName:%s%s%s\tParent:%d\n", node->id, TextOf(node->name).data(),
                     node->instance ? "." : "", TextOf(node->instance).data(), node->parent);
}

void DumpNodeBranchvts(std::FILE* stream, const hierarchynodevts* node, int depth)
{
    if (AreGiven(stream, node))
        WhileMemoryLasts([&] { DumpBranches(stream, {node}, depth); });
}

void DumpHierarchyTreevts(std::FILE* stream)
{
    if (!AreGiven(stream))
        return;
    WhileMemoryLasts([&] {
        std::vector<const hierarchynodevts*> roots;
        // Only nodes marked as having no parent start a branch, so nodes whose parent number is
        // unknown, or whose parents form a circle, are not printed.
        for (const hierarchynodevts* node = gFirst; node; node = node->next)
            if (node->parent == kNoNode)
                roots.push_back(node);
        DumpBranches(stream, roots, 0);
    });
}

} // namespace nyxsdk_cm_infra
