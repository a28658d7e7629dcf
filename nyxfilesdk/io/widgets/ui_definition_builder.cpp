#include "nyxfilesdk/io/widgets/ui_definition_builder.h"

#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/io/widgets/ui_importer.h"
#include "nyxfilesdk/io/widgets/widget_tools.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include <atomic>

namespace nyxsdk_cm_infra
{

namespace
{

struct KKindRow
{
    const char* kind;
    std::string_view typeNames;
};

// clang-format off
constexpr KKindRow kKindsByType[] = {
    {"StackPanel",         "Compound"},
    {"Integer",            "Integer|Camera Index"},
    {"Boolean",            "Bool|Action"},
    {"Float",              "Float|Number|Real|ReflectionFactor|Intensity|Cone angle|Fog|Shape|FieldOfView|"
                           "FieldOfViewX|FieldOfViewY|OpticalCenterX|OpticalCenterY|Roll|DiffuseFactor|"
                           "EmissiveFactor|AmbientFactor|SpecularFactor|Bump|TransparencyFactor|Shininess|"
                           "TimeWarp|Visibility|Occlusion|Weight|IK Reach Translation|IK Reach Rotation"},
    {"Vector3",            "Vector|Vector3|Vector3D|Translation|Rotation|Scaling|Lcl Translation|Lcl Rotation|"
                           "Lcl Scaling|Translation UV|Scaling UV|HSB|Orientation|Look at"},
    {"Vector2",            "Vector2"},
    {"Vector4",            "Vector4|Vector4D|Quaternion|Lcl Quaternion"},
    {"Time",               "Time"},
    {"ImageTexture",       "ImagePath"}, // these two kinds exist only where a host registers them
    {"File",               "FilePath"},
    {"String",             "KString|charptr"},
    {"Color",              "Color|Specular|Emissive|Ambient|Diffuse|NormalMap|Transparent|Reflection|"
                           "ColorAndAlpha"},
    {"ChooseList",         "Enum"},
    {"Presets",            "Presets"},
    {"Statistics",         "Statistics"},
    {"Units",              "Units"},
    {"Warning",            "Warning"},
    {"ImageFileReference", "XRefUri"},
};
// clang-format on

std::atomic<unsigned> gWidgetCount = 0;

KString TakeName(const char* prefix) { return KString(prefix) + gWidgetCount++; }

/// Null for a type that no widget shows.
const char* GetKindFor(const KNyxDataType& type)
{
    if (type == DTUri)
        return "String";
    for (const auto& [kind, typeNames] : kKindsByType) {
        if (IsOneOf(KString::ViewOf(type.GetName()), typeNames))
            return kind;
    }
    return nullptr;
}

void SetTexts(KNyxUIObject& widget, const KString& id, const KString& label)
{
    SetAttribute(widget, "id", id);
    SetAttribute(widget, "label", label);
}

void AddChoices(KNyxUIObject& list, const KNyxProperty& property)
{
    for (int i = 0; i < property.GetEnumCount(); ++i) {
        if (auto* choice = CreateWidget(*list.GetNyxSdkManager(), "Choice", TakeName("UIWidgetChoice"))) {
            SetTexts(*choice, property.GetEnumValue(i), property.GetEnumValue(i));
            list.ConnectSrcObject(choice);
        }
    }
}

} // namespace

void KNyxUIDefinitionBuilder::Build(const KNyxObject& object, const char* propertyName)
{
    const bool isDocument = object.GetClassId().Is(KNyxClassKind::eDocument);
    for (const KNyxObject* asked = &object; asked && !isDocument; asked = asked->GetReferenceTo()) {
        const KString path = asked->FindProperty(propertyName ? propertyName : "UIDefinition").Get<KString>();
        if (!path.IsEmpty())
            return Import(object, path);
        if (auto* connected = asked->GetSrcObject<KNyxUIDefinition>())
            return SetFound(connected);
    }
    Build(object.GetRootProperty());
}

void KNyxUIDefinitionBuilder::Build(const KNyxProperty& property)
{
    if (!property.IsValid() || !property.GetNyxObject())
        return;
    mManager = property.GetNyxObject()->GetNyxSdkManager();
    auto* definition = KNyxUIDefinition::Create(mManager, "UIDefinitionBuilder");
    if (definition)
        CreateDefinition(*definition, property);
    SetGenerated(definition);
}

void KNyxUIDefinitionBuilder::Import(const KNyxObject& object, const KString& path)
{
    mManager = object.GetNyxSdkManager();
    KString fileName;
    if (!mManager->GetXRefManager().GetResolvedUrl(path, fileName))
        fileName = path;

    // The page of a decal begins with widgets for its picture, which is an object of its own.
    constexpr const char* kDecalPage = "DecalAppearanceUI";
    auto* decal = path.Find(kDecalPage) >= 0 ? KNyxUIDefinition::Create(mManager, kDecalPage) : nullptr;
    if (decal) {
        for (const KNyxProperty& bitmap : GetDecalBitmaps(object.FindProperty("decApp_diffuse")))
            CreateDefinition(*decal, bitmap);
    }

    const KNyxObjectPtr<KNyxUIImporter> importer(KNyxUIImporter::Create(mManager, "UIImporter"));
    KNyxUIDefinition* imported = importer ? importer->ImportUIDefinitionFromXML(fileName, decal) : nullptr;
    if (decal)
        SetGenerated(decal);
    else
        SetFound(imported);
}

void KNyxUIDefinitionBuilder::SetFound(KNyxUIDefinition* definition)
{
    // An instance has no widgets of its own.
    for (mFound = nullptr; definition; definition = KNyxCast<KNyxUIDefinition>(definition->GetReferenceTo()))
        mFound = definition;
    if (mGenerated != mFound) // the host may have connected ours
        mGenerated.Reset();
}

void KNyxUIDefinitionBuilder::SetGenerated(KNyxUIDefinition* definition)
{
    mFound = nullptr;
    mGenerated.Reset(definition);
}

void KNyxUIDefinitionBuilder::CreateDefinition(KNyxUIObject& parent, KNyxProperty property)
{
    KPropertyChildren children;
    std::vector<std::pair<KNyxUIObject*, KNyxProperty>> waiting{{&parent, property}}; // the next one last
    while (!waiting.empty()) {
        const auto [above, next] = waiting.back();
        waiting.pop_back();
        const std::vector<KNyxProperty>& below = children.Of(next);
        KNyxUIWidgetDefinition* widget = CreateWidgetDefinition(next, !below.empty());
        if (!widget)
            continue;
        above->ConnectSrcObject(widget);
        for (auto child = below.rbegin(); child != below.rend(); ++child)
            waiting.emplace_back(widget, *child);
    }
}

KNyxUIWidgetDefinition* KNyxUIDefinitionBuilder::CreateWidgetDefinition(KNyxProperty property,
                                                                        bool hasChildren)
{
    const KString name = TakeName("UIWidget");
    KNyxUIWidgetDefinition* widget = SpecificCreateWidgetDefinition(property);
    if (!widget) {
        const char* kind = hasChildren ? "StackPanel" : GetKindFor(property.GetPropertyDataType());
        widget = kind ? CreateWidget(*mManager, kind, name) : nullptr;
        if (!widget)
            return nullptr;
        if (GetWidgetKind(widget) == "ChooseList")
            AddChoices(*widget, property);
    }
    SetTexts(*widget, property.GetHierarchicalName(), property.GetName());
    return widget;
}

} // namespace nyxsdk_cm_infra
