#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <memory>

// Types of libxml2; only who looks into them needs its headers.
struct _xmlDoc;
struct _xmlNode;
struct _xmlParserCtxt;

namespace nyxsdk_cm_infra
{

/// The one way to XML documents in files and in memory. Names of elements compare without regard to the case
/// of ASCII letters, names of attributes exactly.
class NYXSDK_API XmlHelper
{
public:
    // Parsing. Each function returns the root element, or null when there is no document. The options are
    // those of libxml2's parser, which never goes to the network here. The context may be null.

    /// Says on the standard output when there is none.
    static _xmlNode* getFileRootNode(const char* fileName, int options, _xmlParserCtxt* context = nullptr);
    /// The same without a word.
    static _xmlNode* readFile(const char* fileName, int options = 0, _xmlParserCtxt* context = nullptr);
    static _xmlNode* getBufferRootNode(const char* text, int options, _xmlParserCtxt* context = nullptr);
    /// A context for these, to be freed as such. Null when there is no memory, without a word.
    static _xmlParserCtxt* newParser();
    /// Frees the whole document that the node is in.
    static void freeXmlDoc(_xmlNode* node);
    static void freeXmlDoc(_xmlDoc* document);

    // Elements.

    /// Calls the function with the node and with all below it, also texts and comments, in their order. What
    /// is below a node for which it returns false is left out.
    static void recurseRead(_xmlNode* node, bool (*callback)(_xmlNode*, void*), void* userData);
    /// The first element of that name right below the node.
    static _xmlNode* findFirstChild(_xmlNode* node, const char* name);
    /// The node itself when it has the name.
    static _xmlNode* findFirstNode(_xmlNode* node, const char* name);
    static bool isTag(_xmlNode* node, const char* name);
    /// Whether the node is right below an element "Properties".
    static bool isAssetProp(_xmlNode* node);
    /// All text below an element. What entities of the document stand for is left out: that may be any
    /// amount.
    static KString getText(const _xmlNode* node);

    // Attributes. An absent attribute reads as the default, like a text that is no value of the type.

    static bool hasProp(_xmlNode* node, const char* name);
    static KString getStringProp(_xmlNode* node, const char* name, const char* defaultValue);
    static bool setStringProp(_xmlNode* node, const char* name, const char* value);
    static double getDoubleProp(_xmlNode* node, const char* name, double defaultValue);
    static float getFloatProp(_xmlNode* node, const char* name, float defaultValue);
    static int getIntProp(_xmlNode* node, const char* name, int defaultValue);
    /// Knows true and false, on and off, yes and no, enabled and disabled.
    static bool getBoolProp(_xmlNode* node, const char* name, bool defaultValue);
    /// The number that the text begins with; 0 when there is none.
    static double Cast(const char* text);

    // Writing.

    /// The text without what no XML document can hold: control characters and broken UTF-8. Whatever goes
    /// into a document has to pass here, or nobody can read the document again.
    static KString getValidText(const char* text);
    /// Replaces the file by the indented document, in one step.
    static bool saveXmlDoc(_xmlDoc* document, const char* fileName);
    /// The document as one text, without indentation.
    static KString printXmlDoc(_xmlDoc* document);
};

/// The elements right below a node, which may be null, for a loop: all, or those of exactly that name.
class NYXSDK_API KXmlChildren
{
public:
    explicit KXmlChildren(const _xmlNode* parent, const char* name = nullptr);

    KXmlChildren begin() const { return *this; }
    std::nullptr_t end() const { return nullptr; }
    bool operator==(std::nullptr_t) const { return !mElement; }
    /// The first that is left; null when there is none.
    _xmlNode* operator*() const { return mElement; }
    void operator++();

private:
    void GoTo(_xmlNode* node);

    _xmlNode* mElement = nullptr;
    const char* mName;
};

/// Frees the document together with the pointer to its root element.
struct KXmlDocFree
{
    void operator()(_xmlNode* root) const { XmlHelper::freeXmlDoc(root); }
};
using KXmlRoot = std::unique_ptr<_xmlNode, KXmlDocFree>;

} // namespace nyxsdk_cm_infra
