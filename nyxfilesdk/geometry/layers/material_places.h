#pragma once

#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/shading/surface_material.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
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

inline size_t HashName(const KNyxSurfaceMaterial& material)
{
    return std::hash<std::string_view>()(material.GetName());
}

/// Ids that no material has, for places that wait for one. Returns the last.
inline uint64_t TakeFreeIds(size_t count)
{
    static std::atomic<uint64_t> last = UINT64_MAX;
    return last.fetch_sub(count);
}

/// One way to read who replaced whom when materials came and left a node.
class KExchanges
{
public:
    enum EStyle {
        eOldFirst, // the old ones leave before those come that replace them
        eNewFirst,
        eBoth,
        eOneByOne, // in either way
    };
    struct KMember
    {
        enum EState : uint64_t { eThere, eGone, eGoneUnused }; // by any polygon
        uint64_t id;
        EState state; // in a move: what it has become
    };

    /// The places of a material, until another one takes them over.
    struct KSlot
    {
        uint64_t former = 0; // who had them at first; 0 for one that was added
        uint64_t id = 0;     // who has them, or had them last; 0 once that one has taken over others
        bool isThere = false;
        bool isUsed = false;  // by polygons, as far as that matters
        bool isAdded = false; // for one that came since somebody looked
        size_t order = 0;     // of the material in the node
        size_t run = 0;       // when it left
    };

    KExchanges(const std::vector<KMember>& members, const std::vector<KMember>& moves, EStyle style)
        : mStyle(style)
    {
        for (const KMember& member : members) {
            const bool isThere = member.state == KMember::eThere;
            if (!isThere)
                mFree.push_back(slots.size());
            slots.push_back({member.id, 0, isThere, member.state == KMember::eGone});
            Put(member.id, slots.size() - 1);
            slots.back().isThere = isThere;
        }
        const auto isTurn = [](const KMember& a, const KMember& b) {
            return (a.state == KMember::eThere) != (b.state == KMember::eThere);
        };
        for (std::span<const KMember> rest(moves); !rest.empty();) {
            const auto last = std::ranges::adjacent_find(rest, isTurn);
            size_t count = last == rest.end() ? rest.size() : size_t(last - rest.begin()) + 1;
            count = mStyle == eOneByOne ? 1 : count;
            if (rest[0].state == KMember::eThere)
                Join(rest.first(count));
            else
                Leave(rest.first(count));
            rest = rest.subspan(count);
        }
        if (mStyle == eNewFirst) { // the last ones may still replace some
            std::erase_if(mFree, [&](size_t slot) {
                return !slots[slot].isUsed || (mRun > 0 && slots[slot].run == 0); // or has waited before
            });
            TakeOver(mFree, 0, std::min(mFree.size(), mAdded.size()));
        }
    }

    /// How many materials polygons lack, and how many new ones have replaced none.
    ptrdiff_t GetCost() const
    {
        return std::ranges::count_if(slots, [](const KSlot& slot) {
            return slot.isAdded ? slot.id != 0 : slot.isUsed && !slot.isThere;
        });
    }

    std::vector<KSlot> slots;

private:
    void Join(std::span<const KMember> moves)
    {
        KIds come;
        for (const KMember& move : moves) {
            if (mStyle != eNewFirst && !come.empty() && come.size() >= mFree.size())
                FillFree(come); // which leaves no slot for one that comes back too late
            const auto found = mSlots.find(move.id);
            if (found != mSlots.end() && slots[found->second].isThere) { // already, when the first one left
                if (!std::exchange(slots[found->second].isAdded, true))
                    mAdded.push_back(found->second);
            } else if (found != mSlots.end()) {
                std::erase(mFree, found->second);
                Put(move.id, found->second);
            } else if (const auto own = std::ranges::find(slots, move.id, &KSlot::former);
                       mStyle != eOldFirst && own != slots.end() && own->isThere) {
                come.push_back(own->id); // has not replaced it after all
                Put(move.id, size_t(own - slots.begin()));
            } else {
                come.push_back(move.id);
            }
        }
        if (mStyle != eNewFirst)
            FillFree(come);
        for (uint64_t id : come) {
            mAdded.push_back(slots.size());
            slots.push_back({.isAdded = true});
            Put(id, slots.size() - 1);
        }
    }

    void Leave(std::span<const KMember> moves)
    {
        ++mRun;
        std::vector<size_t> left;
        const auto isAdded = [&](uint64_t id) {
            const auto found = mSlots.find(id);
            return found != mSlots.end() && std::ranges::find(mAdded, found->second) != mAdded.end();
        };
        for (const KMember& move : moves) {
            if (mStyle != eOldFirst && left.size() >= mAdded.size() && isAdded(move.id))
                Replace(left); // it has replaced another by now
            const auto found = mSlots.find(move.id);
            if (found == mSlots.end() || !slots[found->second].isThere)
                continue;
            KSlot& slot = slots[found->second];
            slot.isThere = false;
            slot.isUsed |= move.state == KMember::eGone;
            slot.run = mRun;
            left.push_back(found->second);
            std::erase(mAdded, found->second);
        }
        if (mStyle != eOldFirst)
            Replace(left);
        mFree.insert(mFree.end(), left.begin(), left.end());
    }

    /// The new ones that came last take over what the first of these had. The others remain.
    void Replace(std::vector<size_t>& left)
    {
        if (left.empty() || mAdded.empty())
            return;
        DropUnused(left, mAdded.size());
        const size_t count = std::min(left.size(), mAdded.size());
        std::ranges::sort(left.begin(), left.begin() + ptrdiff_t(count), {},
                          [&](size_t slot) { return slots[slot].order; });
        TakeOver(left, mAdded.size() - count, count);
        left.erase(left.begin(), left.begin() + ptrdiff_t(count));
        mAdded.clear(); // those before them replace none
    }

    void TakeOver(const std::vector<size_t>& left, size_t firstAdded, size_t count)
    {
        for (size_t i = 0; i < count; ++i) {
            KSlot& added = slots[mAdded[firstAdded + i]];
            Put(std::exchange(added.id, 0), left[i]);
            added.isThere = false;
        }
    }

    /// New ones get what others had that left before. Those for whom there is nothing remain.
    void FillFree(KIds& come)
    {
        // Those that have left before somebody looked come last.
        std::vector<size_t> older;
        const auto isOlder = [this](size_t slot) { return slots[slot].run == 0; };
        if (size_t(std::ranges::count_if(mFree, isOlder)) + come.size() <= mFree.size()) {
            std::ranges::copy_if(mFree, std::back_inserter(older), isOlder);
            std::erase_if(mFree, isOlder);
        }
        DropUnused(mFree, come.size());
        const bool isEnough = mFree.size() <= come.size();
        std::ranges::stable_sort(mFree, [&](size_t a, size_t b) {
            const KSlot &first = slots[a], &second = slots[b];
            return isEnough || first.run == second.run ? first.order < second.order : first.run > second.run;
        });
        const auto count = ptrdiff_t(std::min(mFree.size(), come.size()));
        for (ptrdiff_t i = 0; i < count; ++i)
            Put(come[size_t(i)], mFree[size_t(i)]);
        mFree.erase(mFree.begin(), mFree.begin() + count);
        mFree.insert(mFree.end(), older.begin(), older.end());
        come.erase(come.begin(), come.begin() + count);
    }

    /// Where too few come for all, those that no polygon had are not replaced.
    void DropUnused(std::vector<size_t>& left, size_t count) const
    {
        size_t surplus = left.size() - std::min(left.size(), count);
        std::erase_if(left, [&](size_t slot) { return surplus > 0 && !slots[slot].isUsed && surplus--; });
    }

    void Put(uint64_t id, size_t slot)
    {
        if (slots[slot].id != id)
            mSlots.erase(slots[slot].id);
        mSlots[id] = slot;
        slots[slot].id = id;
        slots[slot].isThere = true;
        slots[slot].order = mOrder++;
    }

    EStyle mStyle;
    std::unordered_map<uint64_t, size_t> mSlots; // by the materials that have them, or had them last
    std::vector<size_t> mFree;                   // those whose material has left
    std::vector<size_t> mAdded;                  // those of new ones that came since others left
    size_t mOrder = 0, mRun = 0;
};

/// What is known of materials that have left a node.
struct KPast
{
    std::unordered_map<uint64_t, size_t> names;   // hashed
    std::unordered_map<uint64_t, uint64_t> heirs; // who took their places over, 0 for those that had none
};

/// The materials that indices of an element mean at a node, by their ids. One that has left the node keeps
/// its place until another replaces it. Which one that is only shows in all that came and left together. So
/// it is decided when somebody looks.
struct KPlaces
{
    using KMember = KExchanges::KMember;
    using enum KMember::EState;
    using EState = KMember::EState;
    static constexpr size_t kMostKept = 1000; // no undo goes back so far

    KPlaces() = default;
    explicit KPlaces(const KIds& ofNode) : ids(ofNode)
    {
        for (uint64_t id : ofNode)
            members.push_back({id, eThere});
    }

    /// For a node that still has the same materials and waits for the same as before, with other places.
    KPlaces(KIds newIds, const KPlaces& former)
        : ids(std::move(newIds)), isOfClone(former.isOfClone), isOfSource(former.isOfSource),
          past(former.past)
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

    /// The places of a material wait for the next one.
    void SetFree(uint64_t id)
    {
        members.push_back({TakeFreeIds(1), eGone});
        std::ranges::replace(ids, id, members.back().id);
    }

    /// For the same places with another material.
    void Replace(uint64_t former, uint64_t id)
    {
        past.heirs[former] = id;
        past.heirs.erase(id);
        std::ranges::replace(ids, former, id);
        if (const auto member = std::ranges::find(members, former, &KMember::id); member != members.end())
            member->id = id;
    }

    /// The materials that the node had at the last update.
    KIds GetPresent() const
    {
        KIds present;
        for (const KMember& member : members) {
            if (member.state == eThere)
                present.push_back(member.id);
        }
        return present;
    }

    /// Whether the places are those of the node's materials, in their order, and then of others.
    bool IsInOrder() const
    {
        const KIds present = GetPresent();
        const auto isPresent = [&](uint64_t id) { return std::ranges::find(present, id) != present.end(); };
        return ids.size() >= present.size() && std::equal(present.begin(), present.end(), ids.begin()) &&
               std::none_of(ids.begin() + ptrdiff_t(present.size()), ids.end(), isPresent);
    }

    bool Knows(uint64_t id) const
    {
        return std::ranges::find(members, id, &KMember::id) != members.end() ||
               std::find_if(moves.rbegin(), moves.rend(),
                            [=](const KMember& move) { return move.id == id; }) != moves.rend();
    }

    /// Others may have these names when the node gets the geometry back.
    void KeepNames(const KMaterials& materials)
    {
        for (const KNyxSurfaceMaterial* material : materials) {
            if (*material->GetName())
                past.names[material->GetUniqueID()] = HashName(*material);
        }
    }

    /// The only one that had its name; else 0.
    uint64_t FindNamesake(const KNyxSurfaceMaterial& material) const
    {
        const auto hasName = [name = HashName(material)](const auto& one) { return one.second == name; };
        const auto found = std::ranges::find_if(past.names, hasName);
        return std::ranges::count_if(past.names, hasName) == 1 ? found->first : 0;
    }

    size_t CountLeaves() const
    {
        return size_t(std::ranges::count_if(moves, [](const KMember& move) { return move.state != eThere; }));
    }

    /// Whether new ones have the names of all that left, and no others have come. Then it is settled who has
    /// replaced whom, whatever comes next.
    bool IsReplacedByName(const KNyxNode& node) const
    {
        if (moves.empty() || moves.size() > 2 * kMostKept || CountLeaves() * 2 != moves.size())
            return false;
        std::unordered_set<uint64_t> joined;
        std::unordered_set<size_t> left, come; // names
        for (const KMember& move : moves) {
            const auto name = past.names.find(move.id);
            if (move.state == eThere)
                joined.insert(move.id);
            else if (name == past.names.end() || !left.insert(name->second).second)
                return false;
        }
        for (const KNyxSurfaceMaterial* material : GetConnected<KNyxSurfaceMaterial>(node)) {
            if (joined.contains(material->GetUniqueID()))
                come.insert(HashName(*material));
        }
        return left == come;
    }

    void Join(uint64_t id) { moves.push_back({id, eThere}); }

    /// Comes while the node still has it.
    void Leave(uint64_t id, EState state) { moves.push_back({id, state}); }

    /// Follows the node, also where materials came and went unseen. Returns what it shows at each place: null
    /// for those that have left.
    KMaterials Update(const KNyxNode& node)
    {
        if (past.names.size() > kMostKept || past.heirs.size() > kMostKept)
            past = {};
        const KMaterials ofNode = GetConnected<KNyxSurfaceMaterial>(node);
        std::unordered_map<uint64_t, KNyxSurfaceMaterial*> byId;
        for (KNyxSurfaceMaterial* material : ofNode)
            byId[material->GetUniqueID()] = material;
        std::unordered_set<uint64_t> known;
        const auto follow = [&](const KMember& one) {
            if (one.state == eThere)
                known.insert(one.id);
            else
                known.erase(one.id);
        };
        std::ranges::for_each(members, follow);
        std::ranges::for_each(moves, follow);
        for (uint64_t id : known) {
            if (!byId.contains(id))
                Leave(id, eGone);
        }
        for (uint64_t id : GetIds(ofNode)) {
            if (!known.contains(id))
                Join(id);
        }
        ReplaceByName(ofNode);
        EndExchanges();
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
        ForgetUnused();
    }

    /// Those that have left and that no polygon had, unless the node has none or is still to get them.
    void ForgetUnused()
    {
        if (isOfClone || std::ranges::find(members, eThere, &KMember::state) == members.end())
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
    bool isOfClone = false;       // a node that is still to get its materials
    bool isOfSource = false;      // a node with the geometry that this one was copied from
    KPast past;
    // Since somebody looked:
    std::vector<KMember> moves; // who came and left
    bool isNew = false;         // none has left yet
    bool isJustMade = false;    // the node has got those that polygons have, and maybe some for later

private:
    using KOthers = std::unordered_map<uint64_t, uint64_t>; // by those whose places they take

    void Exchange(const KOthers& others)
    {
        if (others.empty())
            return;
        for (const auto& [former, id] : others) {
            past.heirs[former] = id;
            past.heirs.erase(id);
        }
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

    /// A new material with the name of one that has left replaces it, unless several have the name.
    void ReplaceByName(const KMaterials& ofNode)
    {
        if (past.names.empty())
            return;
        const auto add = [](auto& byName, size_t name, uint64_t id) {
            if (const auto [same, isFirst] = byName.insert({name, id}); !isFirst)
                same->second = 0;
        };
        std::unordered_map<size_t, uint64_t> present, left;
        std::unordered_set<uint64_t> known, isNew, isThere, hasLeft;
        for (const KNyxSurfaceMaterial* material : ofNode) {
            add(present, HashName(*material), material->GetUniqueID());
            isThere.insert(material->GetUniqueID());
        }
        for (const KMember& member : members) {
            known.insert(member.id);
            if (member.state != eThere)
                hasLeft.insert(member.id);
        }
        for (const KMember& move : moves) {
            if (move.state == eThere && !hasLeft.contains(move.id))
                isNew.insert(move.id); // else it is only back
            if (move.state == eThere)
                continue;
            hasLeft.insert(move.id);
            if (const auto name = past.names.find(move.id);
                !known.contains(move.id) ||
                (isNew.contains(move.id) && (name == past.names.end() || !present.contains(name->second))))
                return; // one after the other has replaced the same
        }
        for (const auto& [id, name] : past.names) {
            if (known.contains(id) && !isThere.contains(id))
                add(left, name, id);
        }
        for (const auto& [name, former] : left) {
            const auto found = present.find(name);
            const uint64_t id = found != present.end() ? found->second : 0;
            if (!former || !isNew.contains(id))
                continue;
            std::ranges::replace(ids, id, uint64_t(0)); // no polygon has had it
            std::erase_if(members, [=](const KMember& member) { return member.id == id; });
            Replace(former, id);
            std::ranges::find(members, id, &KMember::id)->state = eThere;
            bool isFirst = isNew.contains(former); // the other one may replace what this one has
            std::erase_if(moves, [&](KMember& move) {
                if (move.id == former && std::exchange(isFirst, false))
                    return false;
                return move.id == former || move.id == id;
            });
            for (KMember& move : moves)
                move.id = move.id == former ? id : move.id;
            past.names.erase(former);
        }
        while (!ids.empty() && ids.back() == 0)
            ids.pop_back();
    }

    /// Whoever is in the node again has its places, no matter who came in between, unless another has them
    /// now. One that had none takes none that waited before.
    void KeepThoseWhoAreBack()
    {
        std::unordered_map<uint64_t, EState> states;
        for (const KMember& one : members)
            states[one.id] = one.state;
        for (const KMember& move : moves)
            states[move.id] = move.state;
        std::unordered_map<uint64_t, bool> back; // whether they are away, at each move
        KIds without;
        for (KMember& member : members) {
            if (states[member.id] == eThere)
                back[member.id] = std::exchange(member.state, eThere) != eThere;
        }
        for (const auto& [id, state] : states) {
            if (state != eThere || back.contains(id) || !past.heirs.contains(id))
                continue;
            uint64_t heir = id;
            for (auto next = past.heirs.find(heir); next != past.heirs.end(); next = past.heirs.find(heir))
                heir = next->second;
            const auto member = std::ranges::find(members, heir, &KMember::id);
            if (heir == 0)
                without.push_back(id);
            if (member == members.end() || states[heir] == eThere || back.contains(heir))
                continue;
            Replace(heir, id);
            member->state = eThere;
            back[id] = back[heir] = true;
        }
        std::erase_if(moves, [&](const KMember& move) {
            const auto one = back.find(move.id);
            return one != back.end() && (one->second |= move.state != eThere);
        });
        if (std::ranges::find(moves, eGone, &KMember::state) != moves.end())
            return;
        for (uint64_t id : without) {
            ids.push_back(id);
            members.push_back({id, eThere});
            std::erase_if(moves, [=](const KMember& move) { return move.id == id; });
        }
    }

    /// Decides who has replaced whom: as in the reading that leaves fewer loose ends.
    void EndExchanges()
    {
        KeepThoseWhoAreBack();
        if (moves.empty())
            return;
        std::array styles = {KExchanges::eOldFirst, KExchanges::eBoth, KExchanges::eNewFirst,
                             KExchanges::eOneByOne};
        // Nobody can tell when both fit: a new one that came first replaces one that leaves later.
        const bool isAnyWaiting = std::ranges::find(members, eGone, &KMember::state) != members.end();
        if (moves[0].state == eThere && !isJustMade && !(isAnyWaiting && moves.back().state == eThere))
            std::swap(styles[0], styles[isAnyWaiting ? 2 : 1]);
        KExchanges best(members, moves, styles[0]);
        for (size_t i = 1; i < styles.size() && best.GetCost() > 0; ++i) {
            if (KExchanges other(members, moves, styles[i]); other.GetCost() < best.GetCost())
                best = std::move(other);
        }
        moves.clear();
        members.clear();
        KOthers others;
        KIds added;
        std::vector<KMember> joined;
        for (const KExchanges::KSlot& slot : best.slots) {
            const EState state = slot.isThere ? eThere : slot.isUsed ? eGone : eGoneUnused;
            if (slot.former && slot.id != slot.former)
                others[slot.former] = slot.id;
            if (!slot.former && slot.isThere)
                added.push_back(slot.id);
            if (slot.id && (slot.former || slot.isThere))
                (slot.id == slot.former ? members : joined).push_back({slot.id, state});
        }
        Exchange(others);
        ids.insert(ids.end(), added.begin(), added.end());
        members.insert(members.end(), joined.begin(), joined.end());
    }
};

using KPlacesOfNodes = std::unordered_map<uint64_t, KPlaces>; // by the ids of nodes

} // namespace nyxsdk_cm_infra
