#pragma once

#include "nyxfilesdk/base/event.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxLibrary;
class KNyxObject;

/// Base of the events around an import or export.
template <class T>
class NYXSDK_API KNyxDocumentEvent : public knyxevents::KNyxEvent<T>
{
public:
    explicit KNyxDocumentEvent(KNyxDocument* document) : mDocument(document) {}

    KNyxDocument* mDocument;
};

/// The listeners of the document hear of it, and then the plug-ins of its manager.
NYXSDK_API void EmitDocumentEvent(KNyxDocument& document, const knyxevents::KNyxEventBase& event);

// Readers and writers send these before they change or write a document, and after they succeeded. The
// native writers before version 7 send the last one after a failure, too.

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

// What plug-ins may do for the libraries of assets.

template <class T>
class NYXSDK_API KNyxLibraryEvent : public knyxevents::KNyxEvent<T>
{
public:
    explicit KNyxLibraryEvent(KNyxLibrary* library) : mLibrary(library) {}
    KNyxLibrary* GetLibrary() const { return mLibrary; }

private:
    KNyxLibrary* mLibrary;
};

/// Goes to all plug-ins when a system library was loaded because a file refers to it: they may add assets.
class NYXSDK_API KNyxEventPopulateSystemLibrary : public KNyxLibraryEvent<KNyxEventPopulateSystemLibrary>
{
public:
    static const char* NyxEventName() { return "KNyxEventPopulateSystemLibrary"; }
    using KNyxLibraryEvent::KNyxLibraryEvent;
};

// Only hosts send these.

class NYXSDK_API KNyxEventUpdateSystemLibrary : public KNyxLibraryEvent<KNyxEventUpdateSystemLibrary>
{
public:
    static const char* NyxEventName() { return "KNyxEventUpdateSystemLibrary"; }
    using KNyxLibraryEvent::KNyxLibraryEvent;
};

class NYXSDK_API KNyxEventWriteLocalization : public KNyxLibraryEvent<KNyxEventWriteLocalization>
{
public:
    static const char* NyxEventName() { return "KNyxEventWriteLocalization"; }
    using KNyxLibraryEvent::KNyxLibraryEvent;
};

class NYXSDK_API KNyxEventMapAssetFileToAssetObject
    : public knyxevents::KNyxEvent<KNyxEventMapAssetFileToAssetObject>
{
public:
    static const char* NyxEventName() { return "KNyxEventMapAssetFileToAssetObject"; }
    explicit KNyxEventMapAssetFileToAssetObject(const char* filePath) : mFilePath(filePath) {}
    const char* GetFilePath() const { return mFilePath; }

    mutable KNyxObject* mAsset = nullptr; // for the handler to set

private:
    KString mFilePath;
};

} // namespace nyxsdk_cm_infra
