#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/xml_writer.h"

#include <libxml/tree.h>

#include <memory>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr std::string_view kSourceLanguage = "eng";

/// What has been read of the unit that is being read.
struct KReadState
{
    KNyxLocalization& mTable;
    KString mId, mSource;
};

/// Whether the text in the element is in this language. An element that names none is in the right one.
bool IsInLanguage(const xmlNode* element, std::string_view language)
{
    xmlAttr* attribute = xmlHasNsProp(element, BAD_CAST "lang", XML_XML_NAMESPACE);
    const KString found = XmlHelper::getText(reinterpret_cast<const xmlNode*>(attribute));
    return found.IsEmpty() || EqualNoCase(found, language);
}

/// The text that the element begins with; null when it begins with something else.
const char* GetFirstText(const xmlNode* element)
{
    const xmlNode* child = element->children;
    return child && child->type == XML_TEXT_NODE ? reinterpret_cast<const char*>(child->content) : nullptr;
}

/// Answers whether to read what is below the node.
bool ReadNode(xmlNode* node, void* data)
{
    KReadState& state = *static_cast<KReadState*>(data);
    if (node->type != XML_ELEMENT_NODE)
        return true;
    if (XmlHelper::isTag(node, "file")) {
        const KString target = XmlHelper::getStringProp(node, "target-language", nullptr);
        return EqualNoCase(XmlHelper::getStringProp(node, "source-language", nullptr), kSourceLanguage) &&
               (target.IsEmpty() || EqualNoCase(target, state.mTable.GetLocaleName()));
    }
    if (XmlHelper::isTag(node, "trans-unit")) {
        state.mId = XmlHelper::getStringProp(node, "id", nullptr);
        state.mSource.Empty();
    } else if (XmlHelper::isTag(node, "source")) {
        if (!IsInLanguage(node, kSourceLanguage))
            state.mSource.Empty();
        else if (const char* text = GetFirstText(node))
            state.mSource = text;
    } else if (XmlHelper::isTag(node, "target")) {
        if (IsInLanguage(node, state.mTable.GetLocaleName()))
            state.mTable.AddLocalizedMessage(state.mId, state.mSource, GetFirstText(node));
    }
    return true;
}

} // namespace

KNyxLocalization* LoadXLIFF(const char* locale, const char* fileName)
{
    std::unique_ptr<KNyxLocalization> table(KNyxLocalization::Create(locale));
    return LoadXLIFF(table.get(), fileName) ? table.release() : nullptr;
}

bool LoadXLIFF(KNyxLocalization* table, const char* fileName)
{
    const KXmlRoot root(table ? XmlHelper::readFile(fileName) : nullptr);
    if (!root)
        return false;
    KReadState state{*table, KString(), KString()};
    XmlHelper::recurseRead(root.get(), ReadNode, &state);
    return true;
}

bool SaveXLIFF(const KNyxLocalization* table, const char* fileName)
{
    if (!table)
        return false;
    EasyXmlWriter writer;
    writer.StartElement("xliff");
    writer.AddAttr("version", "1.2");
    writer.AddAttr("xmlns", "urn:oasis:names:tc:xliff:document:1.2");
    writer.StartElement("file");
    writer.AddAttr("source-language", "eng");
    writer.AddAttr("target-language", table->GetLocaleName());
    writer.AddAttr("datatype", "NYX");
    writer.StartElement("body");
    KString id, source, target;
    for (int i = 0; table->GetLocalizedMessageByIndex(i, &id, &source, &target); ++i) {
        writer.StartElement("trans-unit");
        writer.AddAttr("id", id);
        if (!source.IsEmpty())
            writer.WriteElement("source", source);
        writer.WriteElement("target", target);
        writer.EndElement();
    }
    return writer.Save(fileName);
}

} // namespace nyxsdk_cm_infra
