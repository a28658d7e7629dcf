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

} // namespace nyxsdk_cm_infra
