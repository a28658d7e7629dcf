/*
 * Keeps the levels of detail as numbered child properties below two compounds, one for thresholds
 * and one for display levels. The public methods only choose the compound, and the shared
 * templates do the work for either type of value. Levels are found by name and counted by walking
 * the children, so the scheme holds only while the names run from Level0 without gaps.
 */
#include "nyxfilesdk/scene/attributes/lod_group.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxLodGroup)

namespace
{

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxLodGroup::MinMaxDistance>, "MinMaxDistance", &DTBool,   false},
    {PropertyMember<&KNyxLodGroup::MinDistance>,    "MinDistance",    &DTDouble, -100},
    {PropertyMember<&KNyxLodGroup::MaxDistance>,    "MaxDistance",    &DTDouble, 100},
    {PropertyMember<&KNyxLodGroup::WorldSpace>,     "WorldSpace",     &DTBool,   false},
    {PropertyMember<&KNyxLodGroup::Thresholds>,     "Thresholds",     &DTCompound},
    {PropertyMember<&KNyxLodGroup::DisplayLevels>,  "DisplayLevels",  &DTCompound},
};
// clang-format on

// Thresholds and display levels are properties below one of the compounds: "Level0", "Level1" and so on.

KString GetLevelName(int index) { return KString("Level") + index; }

// Counts every child whatever its name, so nothing but levels may be put below the compound.
int CountLevels(const KNyxProperty& levels)
{
    int count = 0;
    for (KNyxProperty level = levels.GetChild(); level.IsValid(); level = level.GetSibling())
        ++count;
    return count;
}

template <class T>
bool SetLevel(const KNyxProperty& levels, int index, const T& value)
{
    KNyxProperty level = levels.Find(GetLevelName(index));
    // Set before the check, which rests on an invalid property taking no value.
    level.Set(value);
    return level.IsValid();
}

template <class T>
bool AddLevel(const KNyxProperty& levels, const T& value)
{
    // The count is the next free number: with Level0 and Level1 present, the new one is Level2. It
    // has to be taken before the child is created.
    int index = CountLevels(levels);
    KNyxProperty::Create(levels, GetLevelName(index), GetNyxDataType(GetValueType<T>()));
    return SetLevel(levels, index, value);
}

template <class T>
bool GetLevel(const KNyxProperty& levels, int index, T& value)
{
    KNyxProperty level = levels.Find(GetLevelName(index));
    // Without such a level the caller's value stays as it was.
    if (level.IsValid())
        value = level.Get<T>();
    return level.IsValid();
}

} // namespace

bool KNyxLodGroup::ConstructProperties(bool forceSet)
{
    KNyxNodeAttribute::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxLodGroup& KNyxLodGroup::operator=(const KNyxLodGroup& other)
{
    // Assigning a group to itself must not get as far as destroying its own levels.
    if (this != &other) {
        // Without this, a group of three levels assigned from a group of one would keep Level1 and
        // Level2.
        Thresholds.DestroyChildren();
        DisplayLevels.DestroyChildren();
        KNyxNodeAttribute::operator=(other);
    }
    return *this;
}

KNyxObject* KNyxLodGroup::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

int KNyxLodGroup::GetNumThresholds() const { return CountLevels(Thresholds); }
bool KNyxLodGroup::AddThreshold(const nyxDistance& threshold) { return AddLevel(Thresholds, threshold); }
bool KNyxLodGroup::SetThreshold(int index, const nyxDistance& threshold)
{
    return SetLevel(Thresholds, index, threshold);
}
bool KNyxLodGroup::GetThreshold(int index, nyxDistance& threshold) const
{
    return GetLevel(Thresholds, index, threshold);
}

int KNyxLodGroup::GetNumDisplayLevels() const { return CountLevels(DisplayLevels); }
// The two lists grow separately, so adding a threshold adds no display level.
bool KNyxLodGroup::AddDisplayLevel(EDisplayLevel level) { return AddLevel(DisplayLevels, level); }
bool KNyxLodGroup::SetDisplayLevel(int index, EDisplayLevel level)
{
    return SetLevel(DisplayLevels, index, level);
}
bool KNyxLodGroup::GetDisplayLevel(int index, EDisplayLevel& level) const
{
    return GetLevel(DisplayLevels, index, level);
}

} // namespace nyxsdk_cm_infra
