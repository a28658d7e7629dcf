#include "nyxfilesdk/objects/properties/property_table.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"

#include <cstring>

namespace nyxsdk_cm_infra
{

namespace
{

KNyxProperty GetParent(KNyxObject& object, const KNyxPropertyRow& row)
{
    return row.parent ? row.parent(object) : object.GetRootProperty();
}

bool IsProperty(const KNyxPropertyPage* page, int id, int parentId, const char* name)
{
    const KNyxPropertyEntry* entry = page->GetPropertyEntry(id);
    if (!entry || entry->GetParentId() != parentId)
        return false;
    const KNyxPropertyInfo* info = entry->Get(static_cast<const KNyxPropertyInfo*>(nullptr));
    return info && std::strcmp(info->GetName(), name) == 0;
}

/// Adds the texts that are missing. The objects of a class share them, so the first one adds all.
void AddItems(KNyxProperty& property, const char* items)
{
    KTokenWalker walker(items, "|");
    std::string_view item;
    for (int i = 0; walker.Next(item); ++i) {
        if (KString::ViewOf(property.GetEnumValue(i)) != item)
            property.AddEnumValue(KString(item));
    }
}

} // namespace

bool KNyxPropertyDefault::SetTo(KNyxProperty& property, bool checkForValueEquality) const
{
    return WithValueType(property.GetPropertyHandle().GetType(), [&]<class T>(std::type_identity<T>) {
        T value{};
        if constexpr (std::is_same_v<T, KNyxReferenceValue>)
            return false;
        else if constexpr (std::is_arithmetic_v<T>)
            value = T(mNumbers[0]);
        else if constexpr (std::is_convertible_v<T&, double*>)
            std::memcpy(static_cast<double*>(value), mNumbers, sizeof value);
        else if constexpr (std::is_same_v<T, KString>)
            value = mText;
        return property.Set(value, checkForValueEquality);
    });
}

bool ConstructFromTable(KNyxObject& object, std::span<const KNyxPropertyRow> rows, bool forceSet,
                        bool mayExist)
{
    // The first object of a class made the properties one after the other, so the next one is most likely the
    // one wanted: no search for each property of each object. Where the last row's property follows the first
    // one's at the right distance, all between them are in their places.
    KNyxPropertyPage* page = object.GetPropertyHandle().GetPage();
    auto isAt = [&](int id, const KNyxPropertyRow& row) {
        return IsProperty(page, id, GetParent(object, row).GetPropertyHandle().GetId(), row.name);
    };
    int nextId = -1;
    bool areInOrder = false;
    for (const KNyxPropertyRow& row : rows) {
        KNyxProperty property = KNyxPropertyHandle(page, nextId);
        bool wasFound = areInOrder || isAt(nextId, row);
        if (!wasFound)
            property =
                KNyxProperty::Create(GetParent(object, row), row.name, *row.type, "", mayExist, &wasFound);
        int id = property.GetPropertyHandle().GetId();
        nextId = std::max(nextId, id + 1);
        if (&row == &rows.front())
            areInOrder = wasFound && isAt(id + int(rows.size()) - 1, rows.back());

        if (row.member)
            row.member(object) = property;
        if (!wasFound || forceSet) {
            property.ModifyFlag(row.flags, true);
            row.defaultValue.SetTo(property, false);
        }
        if (row.items.count > 0 && property.GetEnumCount() < row.items.count)
            AddItems(property, row.items.texts);
        if (row.limits[0] != row.limits[1])
            property.SetLimits(row.limits[0], row.limits[1]);
    }
    return true;
}

void ResetFromTable(KNyxObject& object, std::span<const KNyxPropertyRow> rows)
{
    for (const KNyxPropertyRow& row : rows) {
        KNyxProperty property = row.member ? row.member(object) : GetParent(object, row).Find(row.name);
        row.defaultValue.SetTo(property, true);
    }
}

} // namespace nyxsdk_cm_infra
