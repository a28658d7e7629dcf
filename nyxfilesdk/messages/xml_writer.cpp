#include "nyxfilesdk/messages/xml_writer.h"

#include <libxml/tree.h>

namespace nyxsdk_cm_infra
{
namespace
{

const xmlChar* ToXml(const char* text) { return reinterpret_cast<const xmlChar*>(text); }

/// Adds the text as it stands: markup in it is escaped when the document is written.
bool AddText(xmlNode* element, const char* text)
{
    xmlNode* node = xmlNewDocText(element->doc, ToXml(XmlHelper::getValidText(text)));
    const bool isAdded = node && xmlAddChild(element, node);
    if (!isAdded)
        xmlFreeNode(node);
    return isAdded;
}

} // namespace

EasyXmlWriter::EasyXmlWriter() : mDocument(xmlNewDoc(ToXml("1.0"))), mIsGood(mDocument) {}
EasyXmlWriter::~EasyXmlWriter() { XmlHelper::freeXmlDoc(mDocument); }

bool EasyXmlWriter::StartElement(const char* name)
{
    if (_xmlNode* element = AddElement(name, nullptr))
        mOpen.push_back(element);
    return mIsGood;
}

bool EasyXmlWriter::EndElement()
{
    mIsGood = mIsGood && !mOpen.empty();
    if (mIsGood)
        mOpen.pop_back();
    return mIsGood;
}

bool EasyXmlWriter::WriteElement(const char* name, const char* content)
{
    AddElement(name, content);
    return mIsGood;
}

bool EasyXmlWriter::WriteContent(const char* text)
{
    mIsGood = mIsGood && !mOpen.empty() && AddText(mOpen.back(), text);
    return mIsGood;
}

bool EasyXmlWriter::AddAttr(const char* name, const char* value)
{
    mIsGood = mIsGood && !mOpen.empty() && XmlHelper::setStringProp(mOpen.back(), name, value);
    return mIsGood;
}

bool EasyXmlWriter::Save(const char* fileName) const
{
    return mIsGood && mRoot && XmlHelper::saveXmlDoc(mDocument, fileName);
}

KString EasyXmlWriter::GetText() const { return mIsGood ? XmlHelper::printXmlDoc(mDocument) : KString(); }

_xmlNode* EasyXmlWriter::AddElement(const char* name, const char* content)
{
    xmlNode* element = mIsGood && name ? xmlNewDocNode(mDocument, nullptr, ToXml(name), nullptr) : nullptr;
    mIsGood = element && (!content || AddText(element, content));
    if (!mIsGood) {
        xmlFreeNode(element);
        return nullptr;
    }
    if (!mRoot)
        xmlDocSetRootElement(mDocument, mRoot = element);
    else
        xmlAddChild(mOpen.empty() ? mRoot : mOpen.back(), element);
    return element;
}

} // namespace nyxsdk_cm_infra
