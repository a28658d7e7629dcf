#pragma once

#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

using KMaterials = std::vector<KNyxSurfaceMaterial*>;
using KIds = std::vector<uint64_t>;

inline KIds GetIds(const KMaterials& materials)
{
    KIds ids;
    for (const KNyxSurfaceMaterial* material : materials)
        ids.push_back(material->GetUniqueID());
    return ids;
}

/// Ids that no material has, for places that wait for one. Returns the last.
inline uint64_t TakeFreeIds(size_t count)
{
    static std::atomic<uint64_t> last = UINT64_MAX;
    return last.fetch_sub(count);
}

/// The materials that indices of an element mean at a node, by their ids. One that has left the node keeps
/// its place until another joins.
struct KPlaces
{
    enum EState : uint64_t { eThere, eGone, eGoneUnused };
    struct KMember
    {
        uint64_t id;
        EState state;
    };
    struct KNewcomer
    {
        uint64_t id;
        bool isUsed; // by polygons
    };

    KPlaces() = default;
    explicit KPlaces(const KIds& ofNode) : ids(ofNode)
    {
        for (uint64_t id : ofNode)
            members.push_back({id, eThere});
    }

    /// For a node that still has the same materials and waits for the same as before, with other places.
    KPlaces(KIds newIds, const KPlaces& former) : ids(std::move(newIds))
    {
        std::unordered_set<uint64_t> free(ids.begin(), ids.end());
        free.erase(0);
        for (const KMember& member : former.members) {
            if (free.erase(member.id) > 0 || member.state == eThere)
                members.push_back(member);
        }
        for (uint64_t id : ids) {
            if (free.erase(id) > 0)
                members.push_back({id, eGone});
        }
    }

    /// One more place, for the next material.
    void AddFree()
    {
        ids.push_back(TakeFreeIds(1));
        members.push_back({ids.back(), eGone});
    }

    /// For the same places with another material.
    void Replace(uint64_t former, uint64_t id)
    {
        std::ranges::replace(ids, former, id);
        if (const auto member = std::ranges::find(members, former, &KMember::id); member != members.end())
            member->id = id;
    }

    bool Knows(uint64_t id) const { return std::ranges::find(members, id, &KMember::id) != members.end(); }

    void Leave(uint64_t id, EState state)
    {
        const auto member = std::ranges::find(members, id, &KMember::id);
        if (member == members.end())
            return;
        member->state = state;
        std::erase(spares, id);
        if (!HasAny())
            std::tie(formerIds, formerMembers) = std::tie(ids, members);
    }

    size_t GetGoneCount() const
    {
        return members.size() - size_t(std::ranges::count(members, eThere, &KMember::state));
    }

    /// Before one more leaves: where as many have left as came before them, those are exchanged by now.
    void EndFullExchange(uint64_t leaving)
    {
        if (!isJustMade && spares.size() == GetGoneCount())
            UseSpares();
        if (std::ranges::find(newcomers, leaving, &KNewcomer::id) != newcomers.end())
            MoveUpNewcomers();
    }

    /// Materials that came before the ones they replace had left take the places of these.
    void UseSpares()
    {
        if (spares.empty())
            return;
        const auto isThere = [](EState state) { return state == eThere; };
        const bool isOneForEach = spares.size() >= GetGoneCount();
        const auto isReplaced = [=](EState state) {
            return state == eGone || (isOneForEach && !isThere(state));
        };
        auto spare = spares.begin();
        for (auto gone = members.begin(); spare != spares.end(); ++spare) {
            gone = std::find_if(gone, members.end(),
                                [=](const auto& member) { return isReplaced(member.state); });
            if (gone == members.end())
                break;
            std::ranges::replace(ids, *spare, uint64_t(0));
            std::ranges::replace(ids, gone->id, *spare);
            gone = members.erase(gone);
        }
        spares.erase(spares.begin(), spare);
        while (!ids.empty() && ids.back() == 0)
            ids.pop_back();
    }

    /// One has taken the place of a material that no polygon had, and so the next ones came a place late. If
    /// that left a polygon without any, they were all meant for those that polygons had.
    void MoveUpNewcomers()
    {
        const std::vector<KNewcomer> joined = std::exchange(newcomers, {});
        KIds places, unusedPlaces;
        for (const auto& [id, isUsed] : joined)
            (isUsed ? places : unusedPlaces).push_back(id);
        const size_t takenCount = places.size();
        for (const KMember& member : members) {
            if (member.state == eGone)
                places.push_back(member.id);
        }
        if (unusedPlaces.empty() || places.size() == takenCount)
            return;
        places.insert(places.end(), unusedPlaces.begin(), unusedPlaces.end());
        std::unordered_map<uint64_t, uint64_t> moved;
        for (uint64_t id : unusedPlaces)
            moved[id] = 0;
        for (size_t i = 0; i < joined.size(); ++i)
            moved[places[i]] = joined[i].id;
        for (uint64_t& id : ids) {
            if (const auto found = moved.find(id); found != moved.end())
                id = found->second;
        }
        std::erase_if(members, [&](const KMember& member) {
            return member.state == eGone && moved.contains(member.id);
        });
    }

    /// A new material takes the first place that one has left. Those that no polygon had come last. One that
    /// comes back has its own.
    void Join(uint64_t id)
    {
        if (const auto known = std::ranges::find(members, id, &KMember::id); known != members.end()) {
            known->state = eThere;
            std::rotate(known, known + 1, members.end());
            formerMembers.clear();
            return;
        }
        UseSpares();
        auto gone = std::ranges::find(members, eGone, &KMember::state);
        if (gone == members.end())
            gone = std::ranges::find(members, eGoneUnused, &KMember::state);
        const bool isUnused = gone != members.end() && gone->state == eGoneUnused;
        if (isUnused || !newcomers.empty())
            newcomers.push_back({id, !isUnused});
        if (gone != members.end()) {
            std::ranges::replace(ids, gone->id, id);
            members.erase(gone);
        } else {
            ids.push_back(id);
            if (isExchanging)
                spares.push_back(id);
        }
        members.push_back({id, eThere});
        // All were exchanged at once: the new ones have the order of the old.
        if (members.size() == formerMembers.size() &&
            std::ranges::all_of(
                members, [](EState state) { return state == eThere; }, &KMember::state)) {
            std::unordered_map<uint64_t, uint64_t> exchanged;
            for (size_t i = 0; i < members.size(); ++i)
                exchanged[formerMembers[i].id] = members[i].id;
            for (size_t i = 0; i < formerIds.size(); ++i)
                ids[i] = exchanged[formerIds[i]];
            formerMembers.clear();
            newcomers.clear();
        }
    }

    /// Follows the node, also where materials came and went unseen. Returns what it shows at each place: null
    /// for those that have left.
    KMaterials Update(const KNyxNode& node)
    {
        const KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(node);
        std::unordered_map<uint64_t, KNyxSurfaceMaterial*> byId;
        for (KNyxSurfaceMaterial* material : ofNode)
            byId[material->GetUniqueID()] = material;
        std::unordered_set<uint64_t> known;
        for (KMember& member : members) {
            const bool isThere = byId.contains(member.id);
            if (isThere != (member.state == eThere))
                member.state = isThere ? eThere : eGone;
            known.insert(member.id);
        }
        for (const auto* material : ofNode) {
            if (!known.contains(material->GetUniqueID()))
                Join(material->GetUniqueID());
        }
        UseSpares();
        MoveUpNewcomers();
        auto next = ofNode.begin(); // they may have another order by now
        for (KMember& member : members) {
            if (member.state == eThere)
                member.id = (*next++)->GetUniqueID();
        }
        KMaterials materials;
        for (uint64_t id : ids)
            materials.push_back(byId.contains(id) ? byId[id] : nullptr);
        return materials;
    }

    /// Somebody looks at the materials. What comes later has nothing to do with those that no polygon had.
    void EndExchange()
    {
        isExchanging = false;
        isJustShared = false;
        isJustMade = false;
        spares.clear();
        if (!HasAny())
            return;
        formerMembers.clear();
        std::erase_if(members, [this](const KMember& member) {
            if (member.state == eGoneUnused)
                std::ranges::replace(ids, member.id, uint64_t(0));
            return member.state == eGoneUnused;
        });
    }

    bool HasAny() const { return std::ranges::find(members, eThere, &KMember::state) != members.end(); }

    KIds ids;                     // for each place; 0 where nothing leads to it
    std::vector<KMember> members; // in the order of the node, with those that have left it
    // The same from when all had left, as long as nobody looks at those that came since
    KIds formerIds;
    std::vector<KMember> formerMembers;
    // Once one has left, as long as nobody looks
    bool isExchanging = false;
    KIds spares; // that came since somebody looked, and that no polygon has
    // The others came since then as well, so the spares may have come with them
    bool isJustMade = false;
    // The node has got the geometry since then, and maybe not yet all of its materials
    bool isJustShared = false;
    // That have joined since one took the place of a material that no polygon had
    std::vector<KNewcomer> newcomers;
};

using KPlacesOfNodes = std::unordered_map<uint64_t, KPlaces>; // by the ids of nodes

} // namespace nyxsdk_cm_infra
