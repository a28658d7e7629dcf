#pragma once

#include "nyxfilesdk/nyxioplugins/native/reading/property_templates.h"
#include "nyxfilesdk/nyxioplugins/native/reading/references.h"

namespace nyxsdk_cm_infra
{

// The sections of a native file, which fill the reader's document. What the file lacks changes nothing. After
// damage the document has all that could be read.

/// The documents that were made for a file. Those that a failure has left in no other one end with this.
struct KInnerDocuments : std::vector<KNyxWeakPointer<KNyxDocument>>
{
    explicit KInnerDocuments(KNyxDocument& read);
    ~KInnerDocuments();

    /// Connections draw objects into documents. The one that is read and its root node must not end with
    /// those.
    void TakeBackHostsObjects();

    KNyxDocument& mRead;
    const KNyxWeakPointer<KNyxDocument> mHome;
};

/// The first record describes the document that is read; the others, which are made, lie in it.
bool ReadDocuments(KRecordReader& in, KInnerDocuments& innerDocuments);
/// What version 6 has in its place. Without it the name is empty.
void ReadDocumentName(KRecordReader& in);

struct KDefinitions
{
    std::vector<KString> types; // which are read in this order, and others after them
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
