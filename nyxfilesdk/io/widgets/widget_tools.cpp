/*
 * Ties the short kind of a widget to the runtime class behind it, and reads the string attributes,
 * name lists and property trees that code about widgets needs. Kind and class name differ by one
 * prefix, which is put in front for lookup and creation and cut off again on the way back.
 * KPropertyChildren alone keeps state, a cache by property page.
 */
#include "nyxfilesdk/io/widgets/widget_tools.h"

#include "nyxfilesdk/io/widgets/ui_node.h"
#include "nyxfilesdk/manager/sdk_manager.h"

namespace nyxsdk_cm_infra
{

namespace
{

constexpr std::string_view kKindPrefix = "KNyxUIWidget";

} // namespace

kNyxClassId FindWidgetKind(const KNyxSdkManager& manager, const char* kind)
{
    return manager.FindClass(KString(kKindPrefix) + kind);
}

KNyxUIWidgetDefinition* CreateWidget(KNyxSdkManager& manager, const char* kind, const char* name)
{
    return KNyxCastOrDestroy<KNyxUIWidgetDefinition>(
        manager.CreateClass(FindWidgetKind(manager, kind), name));
}

std::string_view GetWidgetKind(const KNyxUIObject* widget)
{
    const std::string_view name = widget ? widget->GetRuntimeClassId().GetName() : "";
    return name.starts_with(kKindPrefix) ? name.substr(kKindPrefix.size()) : std::string_view();
}

std::string_view GetWidgetKind(const KNyxUINode& node)
{
    return GetWidgetKind(node.HasUIDefinition() ? &node.GetUIDefinition() : nullptr);
}

KString GetAttribute(const KNyxUIObject& object, const char* name)
{
    return object.FindProperty(name).Get<KString>();
}

void SetAttribute(KNyxUIObject& object, const char* name, const KString& value)
{
    KNyxProperty::Create(&object, name, DTString).Set(value);
}

KString GetTextKey(const KNyxUIObject& widget)
{
    const KString key = GetAttribute(widget, "labelid");
    return key.IsEmpty() ? GetAttribute(widget, "id") : key;
}

bool IsOneOf(std::string_view name, std::string_view names)
{
    while (!name.empty() && !names.empty()) {
        const std::string_view first = names.substr(0, names.find('|'));
        if (first == name)
            return true;
        // The last name has no bar after it. For "a|bc" the first round drops 2 characters, and
        // the second would drop 3 of the remaining 2, so the count is capped.
        names.remove_prefix(std::min(first.size() + 1, names.size()));
    }
    return false;
}

std::vector<KNyxProperty> GetDecalBitmaps(const KNyxProperty& property)
{
    std::vector<KNyxProperty> bitmaps;
    const bool isDecal = KString::ViewOf(property.GetName()) == "decApp_diffuse";
    if (const KNyxObject* map = isDecal ? property.GetSrcObject() : nullptr) {
        for (KNyxProperty next = map->GetFirstProperty(); next.IsValid(); next = map->GetNextProperty(next)) {
            if (IsOneOf(next.GetName(), "unifiedbitmap_Bitmap|unifiedbitmap_RGBAmount"))
                bitmaps.push_back(next);
        }
    }
    return bitmaps;
}

const std::vector<KNyxProperty>& KPropertyChildren::Of(const KNyxProperty& parent)
{
    KNyxPropertyPage* page = parent.GetPropertyHandle().GetPage();
    const auto [entry, isNew] = mPages.try_emplace(page);
    KByParentId& children = entry->second;
    // Sorts the whole page by parent on its first use, in one walk. Later calls read the stored
    // lists, so a property added to the page afterwards is missing from them.
    if (isNew) {
        const KNyxProperty root = KNyxPropertyHandle(page, 0);
        for (KNyxProperty next = root.GetFirstDescendent(); next.IsValid();
             next = root.GetNextDescendent(next))
            children[next.GetParent().GetPropertyHandle().GetId()].push_back(next);
    }
    // A property without children gets an empty list here. The returned reference survives later
    // insertions, since an unordered_map does not move its elements.
    return children[parent.GetPropertyHandle().GetId()];
}

} // namespace nyxsdk_cm_infra
