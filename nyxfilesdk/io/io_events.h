#pragma once

#include "nyxfilesdk/base/event.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;

// Readers and writers send these on the document, before they change or write it and after they succeeded.

class NYXSDK_API KNyxEventPreImport : public knyxevents::KNyxEvent<KNyxEventPreImport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPreImport"; }
    explicit KNyxEventPreImport(KNyxDocument* document) : mDocument(document) {}

    KNyxDocument* mDocument;
};

class NYXSDK_API KNyxEventPostImport : public knyxevents::KNyxEvent<KNyxEventPostImport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPostImport"; }
    explicit KNyxEventPostImport(KNyxDocument* document) : mDocument(document) {}

    KNyxDocument* mDocument;
};

class NYXSDK_API KNyxEventPreExport : public knyxevents::KNyxEvent<KNyxEventPreExport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPreExport"; }
    explicit KNyxEventPreExport(KNyxDocument* document) : mDocument(document) {}

    KNyxDocument* mDocument;
};

class NYXSDK_API KNyxEventPostExport : public knyxevents::KNyxEvent<KNyxEventPostExport>
{
public:
    static const char* NyxEventName() { return "KNyxEventPostExport"; }
    explicit KNyxEventPostExport(KNyxDocument* document) : mDocument(document) {}

    KNyxDocument* mDocument;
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
