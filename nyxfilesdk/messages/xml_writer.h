#pragma once

#include "nyxfilesdk/messages/xml_helper.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Builds an XML document from its first element to its last. After a call that failed all others do too.
class NYXSDK_API EasyXmlWriter
{
public:
    EasyXmlWriter();
    ~EasyXmlWriter();
    EasyXmlWriter(const EasyXmlWriter&) = delete;
    EasyXmlWriter& operator=(const EasyXmlWriter&) = delete;

    bool IsGood() const { return mIsGood; }

    /// Opens an element in the open one. Once the root is closed, the next elements still go into it.
    bool StartElement(const char* name);
    bool EndElement();
    /// Adds a closed element. The content may be null.
    bool WriteElement(const char* name, const char* content);
    // To the open element.
    bool WriteContent(const char* text);
    bool AddAttr(const char* name, const char* value);

    /// Replaces the file by the indented document, in one step.
    bool Save(const char* fileName) const;
    /// The document as one text, without indentation. Empty after a failure.
    KString GetText() const;

private:
    _xmlNode* AddElement(const char* name, const char* content);

    _xmlDoc* mDocument;
    _xmlNode* mRoot = nullptr;
    std::vector<_xmlNode*> mOpen; // the last one takes what comes
    bool mIsGood;
};

} // namespace nyxsdk_cm_infra
