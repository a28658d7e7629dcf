#include "nyxfilesdk/messages/xml_helper.h"

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/fileio/streams/file.h"
#include "nyxfilesdk/platform/file_system.h"

#include <libxml/chvalid.h>
#include <libxml/parser.h>
#include <libxml/xmlsave.h>

#include <cstdio>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr int kQuiet = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;

/// The XML library prints that it has no memory, whatever the options say, and parsers hear of it only now
/// and then. The function for errors belongs to the whole thread, and the host may have one.
class KErrorListener
{
public:
    explicit KErrorListener(xmlParserCtxt* parser) : mParser(parser)
    {
        xmlSetStructuredErrorFunc(this, [](void* listener, auto* error) {
            static_cast<KErrorListener*>(listener)->mHasNoMemory |= error->code == XML_ERR_NO_MEMORY;
        });
    }
    ~KErrorListener()
    {
        xmlSetStructuredErrorFunc(mFormerContext, mFormerFunction);
        if (mParser && mHasNoMemory)
            mParser->errNo = XML_ERR_NO_MEMORY;
    }

private:
    xmlParserCtxt* mParser;
    bool mHasNoMemory = false;
    void* mFormerContext = xmlStructuredErrorContext;
    xmlStructuredErrorFunc mFormerFunction = xmlStructuredError;
};

const xmlChar* ToXml(const char* text) { return reinterpret_cast<const xmlChar*>(text); }
const char* FromXml(const xmlChar* text) { return reinterpret_cast<const char*>(text); }

_xmlNode* GetRoot(xmlDoc* document)
{
    xmlNode* root = document ? xmlDocGetRootElement(document) : nullptr;
    if (!root)
        xmlFreeDoc(document);
    return root;
}

/// Calls the function with the node and all below it. It answers whether to go below an element; entities are
/// never entered, since a reference leads to its declaration and from there to all others.
template <class Visit>
void Walk(const xmlNode* top, Visit visit)
{
    for (const xmlNode* node = top; node;) {
        if (visit(node) && (node->type == XML_ELEMENT_NODE || node->type == XML_ATTRIBUTE_NODE) &&
            node->children) {
            node = node->children;
            continue;
        }
        while (node != top && !node->next)
            node = node->parent;
        node = node == top ? nullptr : node->next;
    }
}

template <class Number>
Number GetNumberProp(_xmlNode* node, const char* name, Number defaultValue)
{
    ParseNumber(XmlHelper::getStringProp(node, name, nullptr), defaultValue);
    return defaultValue;
}

/// The length of the character that the text begins with; 0 when no XML document can hold it.
size_t GetCharacterLength(std::string_view text)
{
    const unsigned first = static_cast<unsigned char>(text[0]);
    if (first < 0x80)
        return xmlIsCharQ(first) ? 1 : 0;
    const size_t length = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
    if (first < 0xC0 || first > 0xF4 || text.size() < length)
        return 0;
    unsigned code = first & (0x7Fu >> length);
    for (size_t i = 1; i < length; ++i) {
        const unsigned next = static_cast<unsigned char>(text[i]);
        if ((next & 0xC0) != 0x80)
            return 0;
        code = code << 6 | (next & 0x3F);
    }
    constexpr unsigned kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    return code >= kSmallest[length] && xmlIsCharQ(code) ? length : 0;
}

/// Hands the document's text to the sink piece by piece. False when a sink answers false.
template <class Sink>
bool Print(xmlDoc* document, int options, Sink& sink)
{
    struct KTarget
    {
        Sink& sink;
        bool isWhole = true;
    } target{sink};
    // Told of a failure, the XML library would print it.
    auto write = [](void* to, const char* text, int size) {
        KTarget& target = *static_cast<KTarget*>(to);
        target.isWhole = target.isWhole && target.sink(std::string_view(text, size_t(size)));
        return size;
    };
    // The switch for indentation belongs to the whole thread, and the host may use it too.
    const int oldIndentation = std::exchange(xmlIndentTreeOutput, 1);
    xmlSaveCtxt* output = xmlSaveToIO(write, nullptr, &target, "utf-8", options | XML_SAVE_AS_XML);
    const bool isPrinted = output && xmlSaveDoc(output, document) >= 0;
    const bool isClosed = output && xmlSaveClose(output) >= 0;
    xmlIndentTreeOutput = oldIndentation;
    return isPrinted && isClosed && target.isWhole;
}

} // namespace

_xmlParserCtxt* XmlHelper::newParser()
{
    const KErrorListener listener(nullptr);
    return xmlNewParserCtxt();
}

_xmlNode* XmlHelper::getFileRootNode(const char* fileName, int options, _xmlParserCtxt* context)
{
    _xmlNode* root = readFile(fileName, options, context);
    if (!root)
        std::printf("Error: Cannot read file %s\n", KString(fileName).Buffer());
    return root;
}

_xmlNode* XmlHelper::readFile(const char* fileName, int options, _xmlParserCtxt* context)
{
    struct KSource
    {
        KFile file;
        const xmlParserCtxt* parser;
    };
    using KParser = std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)>;
    const KParser own(context ? nullptr : newParser(), xmlFreeParserCtxt);
    xmlParserCtxt* parser = context ? context : own.get();
    KSource source{{}, parser};
    if (!parser || !source.file.Open(fileName, eFileRead))
        return nullptr;
    auto read = [](void* from, char* buffer, int size) {
        // At the end of a tag the parser compares each attribute with all others.
        constexpr int kMostAttributes = 5000, kWordsOfAttribute = 5, kWordsOfNamespace = 2;
        KSource& source = *static_cast<KSource*>(from);
        if (source.parser->maxatts > kMostAttributes * kWordsOfAttribute ||
            source.parser->nsNr > kMostAttributes * kWordsOfNamespace)
            return -1;
        const int count = int(source.file.Read(buffer, size_t(size)));
        return source.file.GetError() ? -1 : count;
    };
    const KErrorListener listener(parser);
    return GetRoot(xmlCtxtReadIO(parser, read, nullptr, &source, fileName, nullptr, options | kQuiet));
}

_xmlNode* XmlHelper::getBufferRootNode(const char* text, int options, _xmlParserCtxt* context)
{
    options |= kQuiet;
    const KErrorListener listener(context);
    return GetRoot(context ? xmlCtxtReadDoc(context, ToXml(text), nullptr, nullptr, options)
                           : xmlReadDoc(ToXml(text), nullptr, nullptr, options));
}

void XmlHelper::freeXmlDoc(_xmlNode* node)
{
    if (node)
        xmlFreeDoc(node->doc);
}

void XmlHelper::freeXmlDoc(_xmlDoc* document) { xmlFreeDoc(document); }

KXmlChildren::KXmlChildren(const _xmlNode* parent, const char* name) : mName(name)
{
    GoTo(parent ? parent->children : nullptr);
}

void KXmlChildren::operator++() { GoTo(mElement->next); }

void KXmlChildren::GoTo(_xmlNode* node)
{
    while (node && (node->type != XML_ELEMENT_NODE || (mName && !xmlStrEqual(node->name, ToXml(mName)))))
        node = node->next;
    mElement = node;
}

void XmlHelper::recurseRead(_xmlNode* node, bool (*callback)(_xmlNode*, void*), void* userData)
{
    Walk(node, [=](const xmlNode* found) { return callback(const_cast<xmlNode*>(found), userData); });
}

_xmlNode* XmlHelper::findFirstChild(_xmlNode* node, const char* name)
{
    for (xmlNode* child : KXmlChildren(node)) {
        if (isTag(child, name))
            return child;
    }
    return nullptr;
}

_xmlNode* XmlHelper::findFirstNode(_xmlNode* node, const char* name)
{
    return node && node->type == XML_ELEMENT_NODE && isTag(node, name) ? node : findFirstChild(node, name);
}

bool XmlHelper::isTag(_xmlNode* node, const char* name)
{
    return node && xmlStrcasecmp(node->name, ToXml(name)) == 0;
}

bool XmlHelper::isAssetProp(_xmlNode* node) { return node && isTag(node->parent, "Properties"); }

KString XmlHelper::getText(const _xmlNode* node)
{
    KString text;
    Walk(node, [&](const xmlNode* found) {
        if (found->type == XML_TEXT_NODE || found->type == XML_CDATA_SECTION_NODE)
            text += FromXml(found->content);
        return true;
    });
    return text;
}

bool XmlHelper::hasProp(_xmlNode* node, const char* name) { return xmlHasProp(node, ToXml(name)); }

KString XmlHelper::getStringProp(_xmlNode* node, const char* name, const char* defaultValue)
{
    const xmlAttr* attribute = xmlHasProp(node, ToXml(name));
    if (!attribute)
        return defaultValue;
    // The document's type may declare a value for elements without the attribute.
    if (attribute->type == XML_ATTRIBUTE_DECL)
        return FromXml(reinterpret_cast<const xmlAttribute*>(attribute)->defaultValue);
    return getText(reinterpret_cast<const xmlNode*>(attribute));
}

bool XmlHelper::setStringProp(_xmlNode* node, const char* name, const char* value)
{
    return node && xmlSetProp(node, ToXml(name), ToXml(getValidText(value)));
}

double XmlHelper::getDoubleProp(_xmlNode* node, const char* name, double defaultValue)
{
    return hasProp(node, name) ? Cast(getStringProp(node, name, nullptr)) : defaultValue;
}

float XmlHelper::getFloatProp(_xmlNode* node, const char* name, float defaultValue)
{
    return GetNumberProp(node, name, defaultValue);
}

int XmlHelper::getIntProp(_xmlNode* node, const char* name, int defaultValue)
{
    return GetNumberProp(node, name, defaultValue);
}

bool XmlHelper::getBoolProp(_xmlNode* node, const char* name, bool defaultValue)
{
    static constexpr const char* kWords[][2] = {
        {"false", "true"}, {"off", "on"}, {"no", "yes"}, {"disabled", "enabled"}};
    const KString text = getStringProp(node, name, nullptr);
    for (const auto& [no, yes] : kWords) {
        if (EqualNoCase(text, no) || EqualNoCase(text, yes))
            return EqualNoCase(text, yes);
    }
    return defaultValue;
}

double XmlHelper::Cast(const char* text)
{
    double value = 0;
    ParseNumber(KString::ViewOf(text), value);
    return value;
}

KString XmlHelper::getValidText(const char* text)
{
    std::string_view rest = KString::ViewOf(text);
    KString valid;
    while (!rest.empty()) {
        size_t length = 0;
        while (length < rest.size()) {
            const size_t next = GetCharacterLength(rest.substr(length));
            if (next == 0)
                break;
            length += next;
        }
        valid += rest.substr(0, length);
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    return valid;
}

bool XmlHelper::saveXmlDoc(_xmlDoc* document, const char* fileName)
{
    if (!document || KString::ViewOf(fileName).empty())
        return false;
    platform::KReplacementFile file(fileName);
    auto write = [&](std::string_view text) { return file.Write(text); };
    return Print(document, XML_SAVE_FORMAT, write) && file.Finish();
}

KString XmlHelper::printXmlDoc(_xmlDoc* document)
{
    KString result;
    auto write = [&](std::string_view text) {
        result += text;
        return true;
    };
    if (document)
        Print(document, 0, write);
    return result;
}

} // namespace nyxsdk_cm_infra
