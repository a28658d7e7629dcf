#pragma once

#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <iterator>
#include <span>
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
        const auto left = FindLast(id);
        const auto isJoin = [](const KMember& move) { return move.state == eThere; };
        const bool isBack =
            left == moves.end() ? Knows(id) : GetSurplus() < 0 || std::none_of(left, moves.end(), isJoin);
        if (!isBack)
            return AddMove({id, eThere}); // new, or replaced by another
        if (left != moves.end())
            moves.erase(left);
        if (const auto member = Find(members, id); member != members.end()) {
            member->state = eThere;
            std::rotate(member, member + 1, members.end()); // it is the node's last now
        }
    }

    /// One is about to leave.
    void PrepareLeave(uint64_t id, const KNyxNode& node)
    {
        if (FindLast(id) == moves.end() && !Knows(id))
            Update(node); // it has come unseen
        else if (IsNewest(id) && GetSurplus() == 0)
            EndExchanges(false, 0); // it had replaced another
    }

    void Leave(uint64_t id, EState state)
    {
        const bool isNewcomer = FindLast(id) != moves.end(); // that may have replaced another
        if (isNewcomer || Knows(id))
            AddMove({id, isNewcomer ? eGone : state});
    }

    /// Follows the node, also where materials came and went unseen. Returns what it shows at each place: null
    /// for those that have left.
    KMaterials Update(const KNyxNode& node)
    {
        const KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(node);
        std::unordered_map<uint64_t, KNyxSurfaceMaterial*> byId;
        for (KNyxSurfaceMaterial* material : ofNode)
            byId[material->GetUniqueID()] = material;
        std::unordered_map<uint64_t, EState> states;
        for (const auto* list : {&members, &moves}) {
            for (const KMember& one : *list)
                states[one.id] = one.state;
        }
        KIds lost;
        for (const auto* list : {&members, &moves}) {
            for (const KMember& one : *list) {
                if (!byId.contains(one.id) && std::exchange(states[one.id], eGone) == eThere)
                    lost.push_back(one.id);
            }
        }
        for (uint64_t id : lost)
            Leave(id, eGone);
        for (const auto* material : ofNode) {
            const auto state = states.find(material->GetUniqueID());
            if (state == states.end() || state->second != eThere)
                Join(material->GetUniqueID());
        }
        EndExchanges(true, GetSurplus());
        auto next = ofNode.begin(); // they may have another order by now
        for (KMember& member : members) {
            if (member.state == eThere && next != ofNode.end())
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
    std::vector<KMember> members; // in the order of the node, with those that have left it, before the moves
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

    std::vector<KMember>::iterator FindLast(uint64_t id)
    {
        const auto last = std::ranges::find(moves.rbegin(), moves.rend(), id, &KMember::id);
        return last == moves.rend() ? moves.end() : last.base() - 1;
    }

    void AddMove(const KMember& move)
    {
        moves.push_back(move);
        // So many are decided before anybody looks.
        if (moves.size() >= 1024 && std::has_single_bit(moves.size()))
            EndExchanges(false, GetSurplus());
    }

    /// Whether nothing has moved since it came.
    bool IsNewest(uint64_t id) const
    {
        return !moves.empty() && moves.back().id == id && moves.back().state == eThere;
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
            if (isErased && move.state == eGoneUnused)
                Find(members, move.id)->state = eGoneUnused;
            if (isErased)
                --(move.state == eThere ? spare : missing);
            else
                open += move.state == eThere ? 1 : -1;
            return isErased;
        });

        auto end = moves.begin();
        open = 0;
        for (auto move = moves.begin(); move != moves.end(); ++move) {
            open += move->state == eThere ? 1 : -1;
            if (open == 0 || (isLast && move + 1 == moves.end())) {
                EndExchange({end, move + 1});
                end = move + 1;
            }
        }
        moves.erase(moves.begin(), end);
        std::erase_if(moves, isWaiting);
    }

    void EndExchange(std::span<const KMember> exchange)
    {
        std::vector<KMember> come, gone;
        for (const KMember& move : exchange) {
            auto &list = move.state == eThere ? come : gone, &others = move.state == eThere ? gone : come;
            const auto back = Find(others, move.id);
            if (back == others.end()) {
                list.push_back(move);
                continue;
            }
            others.erase(back);
            if (const auto member = Find(members, move.id); member != members.end() && move.state != eThere)
                member->state = eGoneUnused; // it has replaced none
        }
        if (gone.size() > 1) {
            std::unordered_map<uint64_t, size_t> order;
            for (const KMember& member : members)
                order.insert({member.id, order.size()});
            std::ranges::sort(gone, {}, [&](const KMember& one) { return order[one.id]; });
        }
        for (const auto* list : {&come, &gone}) {
            for (const KMember& one : *list) {
                if (const auto member = Find(members, one.id); member != members.end())
                    member->state = one.state;
            }
        }
        KOthers others;
        KIds added;
        std::vector<KMember> joined;
        for (size_t i = 0; i < come.size(); ++i) {
            const bool isMember = Knows(come[i].id); // with a place of its own
            if (!isMember)
                joined.push_back(come[i]);
            if (i < gone.size())
                others[gone[i].id] = come[i].id;
            if (i < gone.size() && isMember)
                others[come[i].id] = 0;
            if (i >= gone.size() && !isMember)
                added.push_back(come[i].id);
        }
        Exchange(others);
        ids.insert(ids.end(), added.begin(), added.end());
        members.insert(members.end(), joined.begin(), joined.end());
    }
};

using KPlacesOfNodes = std::unordered_map<uint64_t, KPlaces>; // by the ids of nodes

} // namespace nyxsdk_cm_infra
