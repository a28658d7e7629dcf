#pragma once

#include "nyxfilesdk/io/widgets/ui_definition.h"

#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxUINode;

// What the sources about widgets share. A kind is named as in XML: "Float" for the class "KNyxUIWidgetFloat".

/// Invalid for a kind that is not registered.
kNyxClassId FindWidgetKind(const KNyxSdkManager& manager, const char* kind);
/// Null for a kind that is not registered.
KNyxUIWidgetDefinition* CreateWidget(KNyxSdkManager& manager, const char* kind, const char* name);
/// Empty for null, and for what is no widget.
std::string_view GetWidgetKind(const KNyxUIObject* widget);
/// Empty for a root.
std::string_view GetWidgetKind(const KNyxUINode& node);

KString GetAttribute(const KNyxUIObject& object, const char* name);
void SetAttribute(KNyxUIObject& object, const char* name, const KString& value);
/// What the ids of a widget's texts begin with in the tables of translations.
KString GetTextKey(const KNyxUIObject& widget);

/// Whether the name is one of "a|b|c". An empty one never is.
bool IsOneOf(std::string_view name, std::string_view names);

/// The picture and its amount behind the colour of a decal; nothing for any other property.
std::vector<KNyxProperty> GetDecalBitmaps(const KNyxProperty& property);

/// The children of properties, in their order. Each object is gone through once, where GetChild and
/// GetSibling search anew for each property.
class KPropertyChildren
{
public:
    const std::vector<KNyxProperty>& Of(const KNyxProperty& parent);

private:
    using KByParentId = std::unordered_map<int, std::vector<KNyxProperty>>;
    std::unordered_map<const KNyxPropertyPage*, KByParentId> mPages;
};

} // namespace nyxsdk_cm_infra
