#pragma once

#include "nyxfilesdk/nyxioplugins/native/property_templates.h"
#include "nyxfilesdk/nyxioplugins/native/read_references.h"

namespace nyxsdk_cm_infra
{

struct KObjectKind;

/// Where the media of the file belong, whether there are any or not. Empty when there can be none.
KString GetNyxMediaFolder(KNyx& file);

/// Reads the sections of a native file of version 7 into a document, in the order of these functions. A
/// section that the file lacks changes nothing.
class KDocumentReader
{
public:
    KDocumentReader(KNyx& file, KNyxDocument& document, KError& error);

    /// The document itself and those inside it. False for a damaged section.
    bool ReadDocuments();
    /// The objects that others were made from. What is missing leaves an error.
    void ReadReferences();
    /// The types of objects, and what objects begin with. Objects of other types are passed over.
    void ReadDefinitions();
    void ReadObjects();
    /// Light, time line and default camera of a scene.
    void ReadSceneSettings();
    void ReadConnections();
    /// Writes the files into the media folder of the file and returns that folder; empty when there are none.
    KString ReadEmbeddedFiles();
    /// Puts right what needs the whole scene.
    void Complete();

private:
    bool ReadDocument(bool isFirst);
    void ReadHead();
    void ReadObject(const KString& type);
    kNyxClassId FindClass(const KObjectKind* kind, const KString& type);
    KNyxObject* CreateObject(const kNyxClassId& classId) const;
    bool MayTakeId(const KString& type);
    void Connect();
    bool ReadEmbeddedContent(const KString& path);
    void ReadConsumers(const KString& fileName);
    void TakeOverProducerCameras();

    KRecordReader mIn;
    KNyxDocument& mDocument;
    KReadReferences mReferences;
    std::vector<KString> mTypes; // in the order of reading
    KPropertyTemplates mTemplates;
    std::vector<KNyxNode*> mNodes;
};

} // namespace nyxsdk_cm_infra
