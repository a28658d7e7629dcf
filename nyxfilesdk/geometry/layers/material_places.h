#pragma once

#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <iterator>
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
/// its place until another replaces it. Which one that is only shows in all that came and left together. So
/// it is decided when somebody looks.
struct KPlaces
{
    enum EState : uint64_t { eThere, eGone, eGoneUnused }; // by any polygon
    struct KMember
    {
        uint64_t id;
        EState state;
    };

    KPlaces() = default;
    explicit KPlaces(const KIds& ofNode) : ids(ofNode)
    {
        for (uint64_t id : ofNode)
            members.push_back({id, eThere});
    }

    /// For a node that still has the same materials and waits for the same as before, with other places.
    KPlaces(KIds newIds, const KPlaces& former) : ids(std::move(newIds)), isShared(former.isShared)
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
        if (const auto member = Find(members, former); member != members.end())
            member->id = id;
    }

    bool Knows(uint64_t id) const { return std::ranges::find(members, id, &KMember::id) != members.end(); }

    void Join(uint64_t id)
    {
        const auto isJoin = [](const KMember& move) { return move.state == eThere; };
        if (GetSurplus() >= 0 && std::any_of(Find(moves, id), moves.end(), isJoin))
            EndExchanges(false, GetSurplus()); // another one has replaced it
        if (const auto member = Find(members, id); member != members.end()) {
            member->state = eThere; // it is back
            std::erase_if(moves, [=](const KMember& move) { return move.id == id; });
        } else {
            moves.push_back({id, eThere});
        }
    }

    /// One is about to leave. If it is new itself, it may have replaced another by now.
    void PrepareLeave(uint64_t id, const KNyxNode& node)
    {
        const bool isNew = Find(moves, id) != moves.end();
        if (!isNew && !Knows(id)) {
            Update(node); // it has come unseen
        } else if (isNew) {
            const bool isReplaced = moves.back().id != id; // maybe, by one that came after it
            if (!isJustMade || !Knows(id) || GetSurplus() >= 0)
                EndExchanges(false, GetSurplus() - isReplaced);
        }
    }

    void Leave(uint64_t id, EState state)
    {
        std::erase_if(moves, [=](const KMember& move) { return move.id == id; });
        if (const auto member = Find(members, id); member != members.end()) {
            member->state = state;
            moves.push_back(*member);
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
        std::erase_if(moves,
                      [&](const KMember& move) { return move.state == eThere && !byId.contains(move.id); });
        std::unordered_set<uint64_t> known;
        for (const KMember& move : moves)
            known.insert(move.id);
        for (KMember& member : members) {
            if (member.state == eThere && !byId.contains(member.id)) {
                member.state = eGone;
                moves.push_back(member);
            }
            if (member.state == eThere)
                known.insert(member.id);
        }
        for (const auto* material : ofNode) {
            if (!known.contains(material->GetUniqueID()))
                Join(material->GetUniqueID());
        }
        EndExchanges(true, GetSurplus());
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
    void EndLook()
    {
        isNew = false;
        isJustMade = false;
        if (std::ranges::find(members, eThere, &KMember::state) == members.end())
            return;
        KOthers none;
        for (const KMember& member : members) {
            if (member.state == eGoneUnused)
                none[member.id] = 0;
        }
        Exchange(none);
    }

    KIds ids;                     // for each place; 0 where nothing leads to it
    std::vector<KMember> members; // in the order of the node, with those that have left it
    bool isShared = false;        // those of another node with the geometry, once this one has materials
    // Since somebody looked:
    std::vector<KMember> moves; // who came and left
    bool isNew = false;         // none has left yet
    bool isJustMade = false;    // the node has got those that polygons have, and maybe some for later

private:
    using KOthers = std::unordered_map<uint64_t, uint64_t>; // by those whose places they take

    static std::vector<KMember>::iterator Find(std::vector<KMember>& list, uint64_t id)
    {
        return std::ranges::find(list, id, &KMember::id);
    }

    /// How many more have come than left.
    ptrdiff_t GetSurplus() const
    {
        return 2 * std::ranges::count(moves, eThere, &KMember::state) - ptrdiff_t(moves.size());
    }

    void Exchange(const KOthers& others)
    {
        if (others.empty())
            return;
        for (uint64_t& id : ids) {
            if (const auto other = others.find(id); other != others.end())
                id = other->second;
        }
        while (!ids.empty() && ids.back() == 0)
            ids.pop_back();
        std::erase_if(members, [&](const KMember& member) {
            return member.state != eThere && others.contains(member.id);
        });
    }

    /// An exchange ends when as many have come as have left. Its new materials take the places of the old in
    /// the order of the node. The last exchange may be incomplete.
    void EndExchanges(bool isLast, ptrdiff_t surplus)
    {
        if (moves.empty())
            return;
        std::unordered_set<uint64_t> moved;
        for (const KMember& move : moves)
            moved.insert(move.id);
        const auto isWaiting = [&](const KMember& one) {
            return one.state != eThere && !moved.contains(one.id);
        };
        std::vector<KMember> waiting; // for longer
        std::ranges::copy_if(members, std::back_inserter(waiting), isWaiting);
        surplus -= ptrdiff_t(waiting.size());
        const bool areFirst = moves[0].state == eThere || surplus >= 0;
        if (areFirst || isLast)
            moves.insert(areFirst ? moves.begin() : moves.end(), waiting.begin(), waiting.end());

        // Too few came to replace also those that no polygon had. And a new node may have some for later.
        ptrdiff_t missing = -surplus, spare = isJustMade ? surplus : 0, open = 0;
        std::erase_if(moves, [&](const KMember& move) {
            const bool isErased = move.state == eThere
                                      ? spare > 0 && Knows(move.id)
                                      : missing > 0 && open <= 0 && move.state == eGoneUnused;
            if (isErased)
                --(move.state == eThere ? spare : missing);
            else
                open += move.state == eThere ? 1 : -1;
            return isErased;
        });

        std::unordered_map<uint64_t, size_t> order;
        for (const KMember& member : members)
            order.insert({member.id, order.size()});
        KOthers others;
        KIds come, gone, added;
        std::vector<KMember> joined;
        const auto endExchange = [&] {
            std::ranges::sort(gone, {}, [&](uint64_t id) { return order[id]; });
            for (size_t i = 0; i < come.size(); ++i) {
                const bool isMember = order.contains(come[i]); // with a place of its own
                if (!isMember)
                    joined.push_back({come[i], eThere});
                if (i < gone.size())
                    others[gone[i]] = come[i];
                if (i < gone.size() && isMember)
                    others[come[i]] = 0;
                if (i >= gone.size() && !isMember)
                    added.push_back(come[i]);
            }
            come.clear();
            gone.clear();
        };
        auto end = moves.begin();
        for (auto move = moves.begin(); move != moves.end(); ++move) {
            (move->state == eThere ? come : gone).push_back(move->id);
            if (come.size() == gone.size()) {
                endExchange();
                end = move + 1;
            }
        }
        if (isLast) {
            endExchange();
            end = moves.end();
        }
        moves.erase(moves.begin(), end);
        std::erase_if(moves, isWaiting);
        Exchange(others);
        ids.insert(ids.end(), added.begin(), added.end());
        members.insert(members.end(), joined.begin(), joined.end());
    }
};

using KPlacesOfNodes = std::unordered_map<uint64_t, KPlaces>; // by the ids of nodes

} // namespace nyxsdk_cm_infra
