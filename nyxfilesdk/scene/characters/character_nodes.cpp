/*
 * Turns the ids of character parts and effectors into names, groups and version numbers, and back,
 * from tables that are built at compile time. The name lists come from the same macros as the
 * enums, so an id is also the index of its name. kRanges describes the groups as runs of ids, and
 * Groups unrolls them into one array with start offsets and a reverse table. Lookups by group and
 * index go through GetId and lookups by name through Find. Both give -1 for no match, which the
 * methods turn into null, 0, false or an id of -1.
 */
#include "nyxfilesdk/scene/characters/character_nodes.h"

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/scene/characters/character.h"
#include "nyxfilesdk/scene/characters/control_set.h"

#include <algorithm>
#include <span>

namespace nyxsdk_cm_infra
{

namespace
{

#define NYX_NAME(Name) #Name,
constexpr const char* kNodeNames[] = {NYX_CHARACTER_NODES(NYX_NAME)};
constexpr const char* kEffectorNames[] = {NYX_EFFECTORS(NYX_NAME)};
#undef NYX_NAME

/// Parts that stand one after the other in a group, as far as their ids follow each other.
struct GroupRange
{
    ECharacterGroupId group;
    ECharacterNodeId first;
    // Included in the range, so a single part such as eCharacterSpine has first and last alike.
    ECharacterNodeId last;
};

// clang-format off
constexpr GroupRange kRanges[] = {
    {eCharacterGroupBase,           eCharacterHips,                     eCharacterLeftFoot},
    {eCharacterGroupBase,           eCharacterRightUpLeg,               eCharacterRightFoot},
    {eCharacterGroupBase,           eCharacterSpine,                    eCharacterSpine},
    {eCharacterGroupBase,           eCharacterLeftArm,                  eCharacterLeftHand},
    {eCharacterGroupBase,           eCharacterRightArm,                 eCharacterRightHand},
    {eCharacterGroupBase,           eCharacterHead,                     eCharacterHead},
    {eCharacterGroupAuxiliary,      eCharacterLeftToeBase,              eCharacterLeftToeBase},
    {eCharacterGroupAuxiliary,      eCharacterRightToeBase,             eCharacterRightToeBase},
    {eCharacterGroupAuxiliary,      eCharacterLeftShoulder,             eCharacterLeftShoulder},
    {eCharacterGroupAuxiliary,      eCharacterRightShoulder,            eCharacterRightShoulder},
    {eCharacterGroupAuxiliary,      eCharacterNeck,                     eCharacterNeck},
    {eCharacterGroupAuxiliary,      eCharacterLeftFingerBase,           eCharacterRightFingerBase},
    {eCharacterGroupSpine,          eCharacterSpine1,                   eCharacterSpine1},
    {eCharacterGroupSpine,          eCharacterSpine2,                   eCharacterSpine9},
    {eCharacterGroupRoll,           eCharacterLeftUpLegRoll,            eCharacterRightForeArmRoll},
    {eCharacterGroupSpecial,        eCharacterHipsTranslation,          eCharacterHipsTranslation},
    {eCharacterGroupLeftHand,       eCharacterLeftHandThumb1,           eCharacterLeftHandPinky3},
    {eCharacterGroupLeftHand,       eCharacterLeftInHandThumb,          eCharacterLeftHandExtraFinger4},
    {eCharacterGroupRightHand,      eCharacterRightHandThumb1,          eCharacterRightHandPinky3},
    {eCharacterGroupRightHand,      eCharacterRightInHandThumb,         eCharacterRightHandExtraFinger4},
    {eCharacterGroupProps,          eCharacterProps0,                   eCharacterProps4},
    {eCharacterGroupGameModeParent, eCharacterGameModeParentLeftHipRoll, eCharacterGameModeParentRightElbowRoll},
    {eCharacterGroupNeck,           eCharacterNeck1,                    eCharacterNeck9},
    {eCharacterGroupLeftFoot,       eCharacterLeftInFootThumb,          eCharacterLeftFootExtraFinger4},
    {eCharacterGroupRightFoot,      eCharacterRightInFootThumb,         eCharacterRightFootExtraFinger4},
    {eCharacterGroupFloorContact,   eCharacterLeftFloorContact,         eCharacterRightFloorContact},
    {eCharacterGroupFloorContact,   eCharacterLeftHandFloorContact,     eCharacterRightHandFloorContact},
};
// clang-format on

struct GroupEntry
{
    ECharacterGroupId group;
    int index;
};

/// All groups one after the other, and the way back from a part to its place.
struct Groups
{
    // Needs kRanges sorted by group, since the ranges of a group have to land side by side in ids.
    // The base ranges give 4 + 3 + 1 + 3 + 3 + 1 = 15 entries, so the auxiliary group begins at
    // 15, and its 7 entries make the spine group begin at 22.
    constexpr Groups()
    {
        int count = 0;
        for (const GroupRange& range : kRanges) {
            for (int id = range.first; id <= range.last; ++id) {
                // The start of this group was settled by the groups before it, so the difference
                // is the place within the group: eCharacterRightToeBase comes when count is 16,
                // its group begins at 15, and its index is 1.
                places[id] = {range.group, count - begins[range.group]};
                ids[count++] = ECharacterNodeId(id);
            }
            // Moves the start of every later group and not just the next one. The last element
            // thereby ends up as the total.
            for (int next = range.group + 1; next <= eCharacterGroupCount; ++next)
                begins[next] = count;
        }
    }

    constexpr int GetSize(int group) const
    {
        // The cast turns a negative group into a huge number, so one comparison refuses both ends.
        return unsigned(group) < eCharacterGroupCount ? begins[group + 1] - begins[group] : 0;
    }
    /// -1 when there is no such entry.
    constexpr int GetId(int group, int index) const
    {
        return index >= 0 && index < GetSize(group) ? ids[begins[group] + index] : -1;
    }

    ECharacterNodeId ids[eCharacterNodeCount - 1] = {}; // all but eCharacterReference
    int begins[eCharacterGroupCount + 1] = {};
    // The entry of eCharacterReference stays {eCharacterGroupBase, 0}, which is also that of
    // eCharacterHips, so it has to be refused before it is read.
    GroupEntry places[eCharacterNodeCount] = {};
};
constexpr Groups kGroups;
// A part that is added to the macro but to no range leaves the total short and stops the build.
static_assert(kGroups.begins[eCharacterGroupCount] == std::size(kGroups.ids));

// Depends on the order of the enum: eCharacterLeftFingerBase and all parts after it get the higher
// number.
int GetVersion(int id) { return id >= eCharacterLeftFingerBase ? 4500 : 4000; }

bool IsNode(int id) { return unsigned(id) < eCharacterNodeCount; }

/// -1 when there is none.
int Find(std::span<const char* const> names, const char* name)
{
    // The position in the list is the id, because names and enumerators have the same order.
    auto found = std::find(names.begin(), names.end(), KString::ViewOf(name));
    return found != names.end() ? int(found - names.begin()) : -1;
}

} // namespace

int KNyxCharacter::GetCharacterGroupCount(ECharacterGroupId group) { return kGroups.GetSize(group); }

// Without such an entry the result is an id of -1, which is no enumerator.
ECharacterNodeId KNyxCharacter::GetCharacterGroupElementByIndex(ECharacterGroupId group, int index)
{
    return ECharacterNodeId(kGroups.GetId(group, index));
}

const char* KNyxCharacter::GetCharacterGroupNameByIndex(ECharacterGroupId group, int index)
{
    int id = kGroups.GetId(group, index);
    return id >= 0 ? kNodeNames[id] : nullptr;
}

int KNyxCharacter::GetCharacterGroupVersionByIndex(ECharacterGroupId group, int index)
{
    int id = kGroups.GetId(group, index);
    return id >= 0 ? GetVersion(id) : 0;
}

// With forceGroup the group is read as well as written. When the result is false, group and index
// keep their old values.
bool KNyxCharacter::FindCharacterGroupIndexByName(const char* name, bool forceGroup, ECharacterGroupId& group,
                                                  int& index)
{
    int id = Find(kNodeNames, name);
    if (id < 0 || (forceGroup && kGroups.places[id].group > group))
        return false;
    return GetCharacterGroupIndexByElement(ECharacterNodeId(id), group, index);
}

bool KNyxCharacter::GetCharacterGroupIndexByElement(ECharacterNodeId id, ECharacterGroupId& group, int& index)
{
    if (!IsNode(id) || id == eCharacterReference)
        return false;
    group = kGroups.places[id].group;
    index = kGroups.places[id].index;
    return true;
}

// Unlike the lookup of the group, this accepts eCharacterReference and gives 4000 for it.
bool KNyxCharacter::GetCharacterGroupVersionByElement(ECharacterNodeId id, int& version)
{
    if (IsNode(id))
        version = GetVersion(id);
    return IsNode(id);
}

bool KNyxCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId id, const char*& name)
{
    if (IsNode(id))
        name = kNodeNames[id];
    return IsNode(id);
}

bool KNyxCharacter::GetCharacterNodeIdFromNodeName(const char* name, ECharacterNodeId& id)
{
    int found = Find(kNodeNames, name);
    if (found >= 0)
        id = ECharacterNodeId(found);
    return found >= 0;
}

const char* KNyxControlSet::GetEffectorNodeName(EEffectorNodeId id)
{
    return unsigned(id) < eEffectorCount ? kEffectorNames[id] : nullptr;
}

// An unknown name gives an id of -1, for which GetEffectorNodeName returns null.
EEffectorNodeId KNyxControlSet::GetEffectorNodeId(const char* name)
{
    return EEffectorNodeId(Find(kEffectorNames, name));
}

} // namespace nyxsdk_cm_infra
