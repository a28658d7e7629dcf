#include "nyxfilesdk/io/widgets/ui_importer.h"

#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/widgets/widget_tools.h"
#include "nyxfilesdk/messages/xml_helper.h"

#include <libxml/parser.h>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr size_t kLongestName = 2047;

const char* GetTagName(const auto* elementOrAttribute)
{
    return reinterpret_cast<const char*>(elementOrAttribute->name);
}

/// Calls the function with each element below the fields, in their order, and with its answer for the element
/// around that. What is below an element for which it answers null or false is left out.
template <class Answer, class Function>
void ForEachWidgetElement(const xmlNode* fields, Answer top, Function function)
{
    std::vector<std::pair<KXmlChildren, Answer>> levels{{KXmlChildren(fields), top}};
    while (!levels.empty()) {
        auto& [elements, parent] = levels.back();
        xmlNode* element = *elements;
        if (!element) {
            levels.pop_back();
            continue;
        }
        ++elements;
        if (const Answer answer = function(element, parent))
            levels.emplace_back(KXmlChildren(element), answer);
    }
}

KNyxUIObject* ReadWidget(KNyxSdkManager& manager, xmlNode* element, KNyxUIObject& parent)
{
    const KString name =
        (KString(parent.GetName()) + "::" + XmlHelper::getStringProp(element, "id", "")).Left(kLongestName);
    KNyxUIWidgetDefinition* widget = CreateWidget(manager, GetTagName(element), name);
    if (!widget)
        widget = KNyxUIWidgetDefinition::Create(&manager, name);
    if (!widget)
        return nullptr;
    parent.ConnectSrcObject(widget);
    for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next)
        SetAttribute(*widget, GetTagName(attribute),
                     XmlHelper::getText(reinterpret_cast<const xmlNode*>(attribute)));
    return widget;
}

} // namespace

NYX_REGISTER_CLASS(KNyxUIImporter)

KNyxUIDefinition* KNyxUIImporter::ImportUIDefinitionFromXML(const char* fileName, KNyxObject* object)
{
    const KXmlRoot root(XmlHelper::getFileRootNode(fileName, XML_PARSE_NOBLANKS));
    auto* given = KNyxCast<KNyxUIDefinition>(object);
    if (given && ExtractFileName(fileName, false) == "DecalAppearanceUI")
        return Read(root.get(), *given) ? given : nullptr;
    return ImportUIDefinitionFromXML(root.get(), fileName, object);
}

KNyxUIDefinition* KNyxUIImporter::ImportUIDefinitionFromXML(_xmlNode* node, const char* fileName,
                                                            KNyxObject* object)
{
    if (!node || !fileName)
        return nullptr;
    const KString name = ExtractFileName(fileName, false);
    KNyxObjectPtr<KNyxUIDefinition> definition(object ? KNyxUIDefinition::Create(object, name)
                                                      : KNyxUIDefinition::Create(GetNyxSdkManager(), name));
    return definition && Read(node, *definition) ? definition.release() : nullptr;
}

bool KNyxUIImporter::Read(_xmlNode* node, KNyxUIDefinition& definition)
{
    xmlNode* root = XmlHelper::findFirstNode(node, "hlvui");
    xmlNode* page = XmlHelper::findFirstChild(root, "PageInfo");
    xmlNode* fields = XmlHelper::findFirstChild(root, "Fields");
    if (const xmlNode* title = XmlHelper::findFirstChild(page, "Title"))
        SetAttribute(definition, GetTagName(title), XmlHelper::getText(title).UnPad(KString::eBoth));
    ForEachWidgetElement<KNyxUIObject*>(fields, &definition, [&](xmlNode* element, KNyxUIObject* parent) {
        return ReadWidget(*GetNyxSdkManager(), element, *parent);
    });
    return page || fields;
}

bool KNyxUIImporter::ValidateUIDefinition(_xmlNode* node) const
{
    xmlNode* root = XmlHelper::findFirstNode(node, "hlvui");
    bool isValid = root;
    ForEachWidgetElement(XmlHelper::findFirstChild(root, "Fields"), true, [&](xmlNode* element, bool) {
        isValid = isValid && FindWidgetKind(*GetNyxSdkManager(), GetTagName(element)).IsValid();
        return isValid;
    });
    return isValid;
}

} // namespace nyxsdk_cm_infra
