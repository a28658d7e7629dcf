#pragma once

#include "nyxfilesdk/base/event.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;

/// Base of the events around an import or export.
template <class T>
class NYXSDK_API KNyxDocumentEvent : public knyxevents::KNyxEvent<T>
{
public:
    explicit KNyxDocumentEvent(KNyxDocument* document) : mDocument(document) {}

    KNyxDocument* mDocument;
};

// Readers and writers send these before they change or write a document, and after they succeeded.

class NYXSDK_API KNyxEventPreImport : public KNyxDocumentEvent<KNyxEventPreImport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPreImport"; }
    using KNyxDocumentEvent::KNyxDocumentEvent;
};

class NYXSDK_API KNyxEventPostImport : public KNyxDocumentEvent<KNyxEventPostImport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPostImport"; }
    using KNyxDocumentEvent::KNyxDocumentEvent;
};

class NYXSDK_API KNyxEventPreExport : public KNyxDocumentEvent<KNyxEventPreExport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPreExport"; }
    using KNyxDocumentEvent::KNyxDocumentEvent;
};

class NYXSDK_API KNyxEventPostExport : public KNyxDocumentEvent<KNyxEventPostExport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPostExport"; }
    using KNyxDocumentEvent::KNyxDocumentEvent;
};

/// A document in a file of its own that another file refers to.
struct KNyxExternalDocumentInfo
{
    auto operator<=>(const KNyxExternalDocumentInfo&) const = default;

    KString mDocumentName;
    KString mParentFullName; // the names of the documents around it, "Library::Chairs"; empty for none
    KString mFilePathUrl;    // seen from the file that refers to it
    KString mClassName;      // "Library", "Scene" or "Document"
};

/// Readers send this on the document that they read, for each document that its file needs.
class NYXSDK_API KNyxEventReferencedDocument : public knyxevents::KNyxEvent<KNyxEventReferencedDocument>
{
public:
    static const char* NyxEventName() { return "KNyxEventReferencedDocument"; }
    explicit KNyxEventReferencedDocument(const KNyxExternalDocumentInfo& info) : mDocumentInfo(info) {}

    KNyxExternalDocumentInfo mDocumentInfo;
};

} // namespace nyxsdk_cm_infra
