#include "nyxfilesdk/base/registry.h"
#include "nyxfilesdk/io/options/io_settings.h"
#include "nyxfilesdk/messages/xml_writer.h"
#include "nyxfilesdk/platform/file_system.h"

#include <libxml/tree.h>

#include <cmath>

namespace nyxsdk_cm_infra
{

namespace
{

// Each option is an element with the option's name and these attributes, and holds the options below it.

constexpr const char* kLabel = "lbENU";
constexpr const char* kType = "dt";
constexpr const char* kValue = "v";
constexpr const char* kMinimum = "min";
constexpr const char* kMaximum = "max";
constexpr const char* kSelected = "enumSelected";
constexpr const char* kItem = "enumItem_";

constexpr size_t kMaxRegistryText = 10 * 1024 * 1024 - 1;

std::string_view GetTypeName(const KNyxProperty& property)
{
    return property.GetPropertyDataType().GetName();
}
bool IsGroup(const KNyxProperty& property) { return property.GetFlag(eFlagUIGroup); }

struct FlagAttribute
{
    const char* name;
    eNyxPropertyFlags flag;
    bool (*isWritten)(const KNyxProperty&); // null for always
};

constexpr FlagAttribute kFlags[] = {
    {"UIH", eFlagUIHidden, nullptr},
    {"UID", eFlagUIDisabled, nullptr},
    {"UIG", eFlagUIGroup, nullptr},
    {"UIBG", eFlagUIBoolGroup, [](const KNyxProperty& p) { return GetTypeName(p) == "Bool"; }},
    {"UIX", eFlagUIExpanded, [](const KNyxProperty& p) { return IsGroup(p) || p.GetFlag(eFlagUIBoolGroup); }},
    {"UIP", eFlagUIPanel, IsGroup},
};

// Texts of values

KNumberText ToText(int value) { return KNumberText(value); }
KNumberText ToText(double value) { return KNumberText::General(value, 6); }

KString ToText(KTime value)
{
    char text[32];
    return value.GetTimeString(text, 5);
}

template <class Number>
void WriteNumber(EasyXmlWriter& writer, const KNyxProperty& property)
{
    auto writeLimit = [&](const char* name, double limit) {
        // Without a sign before 0.
        if constexpr (std::is_same_v<Number, int>)
            writer.AddAttr(name, KNumberText::Fixed(std::trunc(limit) + 0.0, 0).Buffer());
        else
            writer.AddAttr(name, ToText(limit).Buffer());
    };
    writer.AddAttr(kValue, ToText(property.Get<Number>()).Buffer());
    if (property.HasMinLimit())
        writeLimit(kMinimum, property.GetMinLimit());
    if (property.HasMaxLimit())
        writeLimit(kMaximum, property.GetMaxLimit());
}

template <class Number>
void ReadNumber(xmlNode* element, KNyxProperty& property)
{
    auto read = [&](const char* name) {
        Number number = 0;
        ParseNumber(XmlHelper::getStringProp(element, name, nullptr), number);
        return number;
    };
    property.Set(read(kValue));
    if (XmlHelper::hasProp(element, kMinimum))
        property.SetMinLimit(read(kMinimum));
    if (XmlHelper::hasProp(element, kMaximum))
        property.SetMaxLimit(read(kMaximum));
}

void WriteEnum(EasyXmlWriter& writer, const KNyxProperty& property)
{
    int index = -1;
    if (property.Get(&index, eEnum) && index >= 0) {
        writer.AddAttr(kSelected, property.GetEnumValue(index));
        writer.AddAttr(kValue, ToText(index).Buffer());
    }
    for (int i = 0; i < property.GetEnumCount(); ++i)
        writer.AddAttr(KString(kItem) + i, property.GetEnumValue(i));
}

/// Adds items that are new, then selects by the text or, when there is no such item, by the index.
void ReadEnum(xmlNode* element, KNyxProperty& property, const KNyxIOSettings& settings)
{
    for (int i = 0; XmlHelper::hasProp(element, KString(kItem) + i); ++i) {
        const KString item = XmlHelper::getStringProp(element, KString(kItem) + i, nullptr);
        if (!settings.IsEnumExist(property, item))
            property.AddEnumValue(item);
    }
    int index = -1;
    if (XmlHelper::hasProp(element, kSelected))
        index = settings.GetEnumIndex(property, XmlHelper::getStringProp(element, kSelected, nullptr));
    if (index < 0)
        index = XmlHelper::getIntProp(element, kValue, 0);
    property.Set(&index, eEnum);
}

/// Options of other types are written without a value.
void WriteValue(EasyXmlWriter& writer, const KNyxProperty& property)
{
    const std::string_view type = GetTypeName(property);
    if (type == "Bool")
        writer.AddAttr(kValue, property.Get<bool>() ? "1" : "0");
    else if (type == "Integer")
        WriteNumber<int>(writer, property);
    else if (type == "Number")
        WriteNumber<double>(writer, property);
    else if (type == "Time")
        writer.AddAttr(kValue, ToText(property.Get<KTime>()));
    else if (type == "KString" || type == "Warning")
        writer.AddAttr(kValue, property.Get<KString>());
    else if (type == "Enum")
        WriteEnum(writer, property);
}

/// Texts are converted into the option's own type.
void ReadValue(xmlNode* element, KNyxProperty& property, const KNyxIOSettings& settings)
{
    const KString type = XmlHelper::getStringProp(element, kType, nullptr);
    const KString value = XmlHelper::getStringProp(element, kValue, nullptr);
    if (type == "Bool") {
        property.Set(value == "1");
    } else if (type == "Integer") {
        ReadNumber<int>(element, property);
    } else if (type == "Number") {
        ReadNumber<double>(element, property);
    } else if (type == "Time") {
        KTime time;
        time.SetTimeString(value.Buffer());
        property.Set(time);
    } else if (type == "Enum") {
        ReadEnum(element, property, settings);
    } else if (type != "Presets" && type != "Statistics" && type != "Units") {
        property.Set(value);
    }
}

} // namespace

// Writing

void KNyxIOSettings::WriteOption(EasyXmlWriter& writer, const KNyxProperty& property)
{
    // A name that XML does not allow would make the whole document unreadable.
    const char* name = property.GetName();
    if (!property.IsValid() || property.GetFlag(eFlagNotSaved) ||
        xmlValidateName(reinterpret_cast<const xmlChar*>(name), 0) != 0)
        return;
    writer.StartElement(name);
    for (const FlagAttribute& attribute : kFlags) {
        if (!attribute.isWritten || attribute.isWritten(property))
            writer.AddAttr(attribute.name, property.GetFlag(attribute.flag) ? "1" : "0");
    }
    const PropInfo* info = GetPropInfo(property);
    writer.AddAttr(kLabel, info ? info->mLabels[eENU].Buffer() : property.GetLabel(false));
    if (!IsGroup(property)) {
        writer.AddAttr(kType, property.GetPropertyDataType().GetName());
        WriteValue(writer, property);
    }
    for (KNyxProperty child = property.GetChild(); child.IsValid(); child = child.GetSibling())
        WriteOption(writer, child);
    writer.EndElement();
}

bool KNyxIOSettings::WriteXMLFile(const KString& filePath)
{
    EasyXmlWriter writer;
    WriteOption(writer, GetRootProperty());
    return writer.Save(filePath);
}

bool KNyxIOSettings::WriteXmlPropToFile(const KString& filePath, const KString& propertyPath)
{
    EasyXmlWriter writer;
    WriteOption(writer, GetProperty(propertyPath));
    return writer.Save(filePath);
}

bool KNyxIOSettings::WriteXmlPropToMyDocument(const KString& subPath, const KString& fileName,
                                              const KString& propertyPath)
{
    return WriteXmlPropToFile(GetUserMyDocumentDir() + subPath + "//" + fileName, propertyPath);
}

bool KNyxIOSettings::WriteXmlPropToRegistry(const KString& keyName, const KString& valueName,
                                            const KString& propertyPath, const KString& registryPath)
{
    EasyXmlWriter writer;
    WriteOption(writer, GetProperty(propertyPath));
    const KString text = writer.GetText();
    KRegistry registry;
    return !text.IsEmpty() && text.GetLen() <= kMaxRegistryText &&
           registry.Connect(registryPath, "", false, true, false) &&
           registry.WriteString(keyName, valueName, text);
}

// Reading

/// Leaves out what there is no option for, with all below it.
void KNyxIOSettings::ReadOptions(_xmlNode* element, const KNyxProperty& parent)
{
    for (xmlNode* node : KXmlChildren(element)) {
        KNyxProperty property = parent.Find(reinterpret_cast<const char*>(node->name));
        if (!property.IsValid())
            continue;
        ReadLabel(node, property);
        for (const FlagAttribute& attribute : kFlags) {
            if (XmlHelper::hasProp(node, attribute.name))
                property.ModifyFlag(attribute.flag,
                                    XmlHelper::getStringProp(node, attribute.name, nullptr) == "1");
        }
        if (XmlHelper::hasProp(node, kValue))
            ReadValue(node, property, *this);
        ReadOptions(node, property);
    }
}

/// What the whole document is about.
KNyxProperty KNyxIOSettings::FindOption(_xmlNode* root) const
{
    const char* name = reinterpret_cast<const char*>(root->name);
    return GetRootProperty().GetName() == std::string_view(name) ? GetRootProperty() : GetProperty(name);
}

void KNyxIOSettings::ReadLabel(_xmlNode* element, const KNyxProperty& property)
{
    PropInfo* info = GetPropInfo(property);
    if (info)
        info->mLabels[eENU] = XmlHelper::getStringProp(element, kLabel, info->mLabels[eENU]);
}

bool KNyxIOSettings::ReadXMLFile(const KString& filePath)
{
    KXmlRoot root(XmlHelper::readFile(filePath));
    if (!root)
        return false;
    KNyxProperty property = FindOption(root.get());
    ReadLabel(root.get(), property);
    ReadOptions(root.get(), property);
    return true;
}

bool KNyxIOSettings::ReadXmlPropFromMyDocument(const KString& subPath, const KString& fileName)
{
    return ReadXMLFile(GetUserMyDocumentDir() + subPath + "//" + fileName);
}

bool KNyxIOSettings::ReadXmlPropFromRegistry(const KString& keyName, const KString& valueName,
                                             const KString& registryPath)
{
    KRegistry registry;
    KString text;
    registry.Connect(registryPath, "", false, true, false);
    registry.ReadString(keyName, valueName, "", text);
    if (text.IsEmpty() || text.GetLen() > kMaxRegistryText)
        return false;
    KXmlRoot root(XmlHelper::getBufferRootNode(text, 0));
    if (!root)
        return false;
    ReadOptions(root.get(), FindOption(root.get()));
    return true;
}

// The user's surroundings

KString KNyxIOSettings::GetUserMyDocumentDir()
{
    KRegistry registry;
    KString folder;
    registry.Connect("Software\\Microsoft\\Windows\\CurrentVersion", "Explorer", false, false, false);
    registry.ReadString("Shell Folders", "Personal", "", folder);
    return folder.IsEmpty() ? platform::GetDocumentsFolder() : folder;
}

NYXUILANGUAGE KNyxIOSettings::Get_Pelmo_Runtime_Language(const KString& registryLocation)
{
    KRegistryImpl registry;
    registry.Connect(KRegistryRoot::eLocalMachine);
    // In the order of the languages.
    constexpr const char* keys[] = {"\\PELMO-1:409", "\\PELMO-1:407", "\\PELMO-1:40C",
                                    "\\PELMO-1:411", "\\PELMO-1:412", "\\PELMO-1:804"};
    for (int language = 0; language < eUILanguageCount; ++language) {
        if (registry.OpenKey(registryLocation + keys[language]))
            return NYXUILANGUAGE(language);
    }
    return eENU;
}

} // namespace nyxsdk_cm_infra
