/*
 * Keeps what a scene knows about the template behind a container, and reads from a template's XML
 * file which others it extends. A container has text properties and also a template object, made
 * in Construct and later copied by content. That object holds its texts as plain members, apart
 * from the container's properties. SetTemplatePath has to come before ParseTemplateFile, which
 * reads from that path.
 */
#include "nyxfilesdk/scene/container.h"

#include "nyxfilesdk/messages/xml_helper.h"
#include "nyxfilesdk/objects/properties/property_table.h"

#include <libxml/tree.h>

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

// libxml2 gives its text as unsigned char; the cast lets it be compared with ordinary literals.
std::string_view ViewOf(const xmlChar* text) { return KString::ViewOf(reinterpret_cast<const char*>(text)); }

bool SetText(KString& text, const char* value)
{
    // The old text stays, so a template name that began as the object's name can't be blanked this
    // way.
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
    const KXmlRoot root(XmlHelper::readFile(mTemplatePath));
    if (!root || ViewOf(root->name) != "templates")
        return;
    // Of several templates the last one counts that extends any.
    for (xmlNode* element : KXmlChildren(root.get(), "template")) {
        // A fresh list for each template: when the first extends A and B and the second C, the
        // result is C alone, and a third that extends nothing leaves C. Names from an earlier
        // parse stay too when the file has none.
        KArrayTemplate<KString> names;
        for (xmlNode* extends : KXmlChildren(element, "extends"))
            names.Add(XmlHelper::getStringProp(extends, "template", nullptr));
        if (names.GetCount() > 0)
            mExtendTemplateNames = names;
    }
}

KNyxObject* KNyxContainerTemplate::Clone(KNyxObject* container, ECloneType type) const
{
    // Passes eAssigned, unlike the other classes here: this one's texts are plain members and not
    // properties.
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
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

KNyxContainer& KNyxContainer::operator=(const KNyxContainer& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    // Copies the content and not the pointer, so that each container keeps a template object of
    // its own. If either pointer is null, the template is left as it is.
    if (mContainerTemplate && other.mContainerTemplate)
        *mContainerTemplate = *other.mContainerTemplate;
    return *this;
}

KNyxObject* KNyxContainer::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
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

KNyxObject* KNyxSceneEffect::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

} // namespace nyxsdk_cm_infra
