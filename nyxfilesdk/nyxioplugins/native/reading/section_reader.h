#pragma once

#include "nyxfilesdk/nyxioplugins/native/reading/property_templates.h"
#include "nyxfilesdk/nyxioplugins/native/reading/references.h"

namespace nyxsdk_cm_infra
{

// Each function reads a section of a native file into the reader's document. A missing section changes
// nothing. After damage the document has all that could be read.

/// The documents inside the one that is read. Those that a failure has left outside of it end with this.
struct KInnerDocuments : std::vector<KNyxWeakPointer<KNyxDocument>>
{
    explicit KInnerDocuments(KNyxDocument& read);
    ~KInnerDocuments();

    /// Connections may draw the document that is read and its root node into an inner document. This takes
    /// both back, so that they don't end with it.
    void TakeBackHostsObjects();

    KNyxDocument& mRead;
    const KNyxWeakPointer<KNyxDocument> mHome;
};

/// The first record describes the document that is read. For each other record a document is made inside it.
bool ReadDocuments(KRecordReader& in, KInnerDocuments& innerDocuments);
/// Version 6 has this instead: the name alone, which is empty where the section is missing.
void ReadDocumentName(KRecordReader& in);

struct KDefinitions
{
    std::vector<KString> types; // in the order of the file
    KPropertyTemplates templates;
};

KDefinitions ReadDefinitions(KRecordReader& in);

/// The function reads the open block with the parameters of the plug-in that the head names.
void ReadObjects(KRecordReader& in, const KDefinitions& definitions, KReadReferences& references,
                 const std::function<void()>& readPlugin = {});
void ReadConnections(KRecordReader& in);

/// Light, time line and default camera, if they are wanted.
void ReadSettings(KRecordReader& in, KNyxScene& scene);
/// Older files tell in a section of its own which cameras the scene switches between.
void ReadSwitcher(KRecordReader& in, KNyxScene& scene);

} // namespace nyxsdk_cm_infra
