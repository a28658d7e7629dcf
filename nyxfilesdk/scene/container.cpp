#include "nyxfilesdk/scene/container.h"

#include "nyxfilesdk/fileio/file.h"
#include "nyxfilesdk/objects/property_table.h"

#include <libxml/parser.h>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxContainer::TemplateName>, "templateName", &DTString},
    {PropertyMember<&KNyxContainer::TemplatePath>, "templatePath", &DTString},
    {PropertyMember<&KNyxContainer::TemplateVersion>, "templateVersion", &DTString},
    {PropertyMember<&KNyxContainer::ViewName>, "viewName", &DTString},
};

std::string_view ViewOf(const xmlChar* text) { return KString::ViewOf(reinterpret_cast<const char*>(text)); }

/// Null when the file can't be read or is no XML. Nothing is loaded that the file refers to.
std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> ReadDocument(const char* path)
{
    KFile file;
    xmlDoc* document = nullptr;
    if (file.Open(path, eFileRead)) {
        auto read = [](void* from, char* buffer, int size) {
            return int(static_cast<KFile*>(from)->Read(buffer, size_t(size)));
        };
        document = xmlReadIO(read, nullptr, &file, path, nullptr,
                             XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
    }
    return {document, xmlFreeDoc};
}

/// Calls the function with each element of that name right below the node.
template <class Function>
void ForEachElement(const xmlNode* node, std::string_view name, Function function)
{
    for (const xmlNode* child = node->children; child; child = child->next) {
        if (child->type == XML_ELEMENT_NODE && ViewOf(child->name) == name)
            function(child);
    }
}

/// Leaves out what entities of the file would add: that may be any amount of text.
KString GetAttribute(const xmlNode* element, std::string_view name)
{
    KString value;
    for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next) {
        for (const xmlNode* part = attribute->children; part && ViewOf(attribute->name) == name;
             part = part->next) {
            if (part->type == XML_TEXT_NODE)
                value += KString(ViewOf(part->content));
        }
    }
    return value;
}

bool SetText(KString& text, const char* value)
{
    if (KString::ViewOf(value).empty())
        return false;
    text = value;
    return true;
}

} // namespace

NYX_REGISTER_CLASS(KNyxContainerTemplate)
NYX_REGISTER_CLASS(KNyxContainer)
NYX_REGISTER_CLASS(KNyxSceneEffect)

KNyxContainerTemplate::KNyxContainerTemplate(KNyxSdkManager& manager, const char* name)
    : KNyxObject(manager, name), mTemplateName(name)
{}

bool KNyxContainerTemplate::SetTemplateName(const char* name) { return SetText(mTemplateName, name); }
bool KNyxContainerTemplate::SetTemplatePath(const char* path) { return SetText(mTemplatePath, path); }

void KNyxContainerTemplate::ParseTemplateFile()
{
    const auto document = ReadDocument(mTemplatePath);
    const xmlNode* root = document ? xmlDocGetRootElement(document.get()) : nullptr;
    if (!root || ViewOf(root->name) != "templates")
        return;
    // Of several templates the last one counts that extends any.
    ForEachElement(root, "template", [this](const xmlNode* element) {
        KArrayTemplate<KString> names;
        ForEachElement(element, "extends",
                       [&](const xmlNode* extends) { names.Add(GetAttribute(extends, "template")); });
        if (names.GetCount() > 0)
            mExtendTemplateNames = names;
    });
}

void KNyxContainer::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    mContainerTemplate = KNyxContainerTemplate::Create(GetNyxSdkManager(), GetName());
}

bool KNyxContainer::ConstructProperties(bool forceSet)
{
    KNyxObject::ConstructProperties(forceSet);
    ConstructFromTable(*this, kProperties, forceSet);
    return false; // files store them also when they are empty
}

KNyxContainerTemplate* KNyxContainer::GetContainerTemplate() const { return mContainerTemplate; }

KNyxProperty KNyxContainer::CreateProperty(const KString& name, const KNyxDataType& type,
                                           const KString& label)
{
    return KNyxProperty::Create(this, name, type, label);
}

KNyxSceneEffect& KNyxSceneEffect::operator=(const KNyxSceneEffect& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

} // namespace nyxsdk_cm_infra
