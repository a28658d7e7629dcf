#pragma once

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"

namespace nyxsdk_cm_infra
{

class KNyxDocumentInfo;
class KNyxEmbeddedFilesAccumulator;
class KTexturesInLayers;

// The sections of files of versions 6 and 7, in their order. Failures are those of the field file.

/// The document and all documents inside it.
void WriteDocuments(KRecordWriter& out, const KDocumentContent& content);
/// What version 6 has in its place.
void WriteDocumentName(KRecordWriter& out);
/// The originals of the document's instances. From now on instances leave out what is equal in the original.
/// Returns the originals outside the file, for WriteOriginals.
std::vector<KOutsideOriginal> WriteReferences(KRecordWriter& out, const KDocumentContent& content);
/// Before a library ends: if it has a file, the originals of instances elsewhere live on without it, as if
/// the library had been missing when the instances were read.
void LeaveOriginals(KNyxDocument& library);
/// The types of the objects, with the values of their classes. From now on objects leave these values out.
void WriteDefinitions(KRecordWriter& out, const KDocumentContent& content);
/// The function writes the parameters of plug-ins, which stand behind the records of documents.
void WriteObjects(KRecordWriter& out, const KDocumentContent& content,
                  const std::function<void()>& writePlugins = {});
/// If there is one. A block inside a file takes none, and neither does a text, which is a loss.
void WritePassword(KRecordWriter& out);
/// Leaves out the connections from materials to textures that have moved into layers.
void WriteConnections(KRecordWriter& out, const KDocumentContent& content,
                      const KTexturesInLayers* textures = nullptr);
/// Lists the files that properties refer to, if they are wanted, and settles where the file holds them.
void FindEmbeddedFiles(KRecordWriter& out, KNyxEmbeddedFilesAccumulator& files);
/// A file that is too large leaves an error in the writer.
void WriteEmbeddedFiles(KRecordWriter& out, const KNyxEmbeddedFilesAccumulator& files);

/// Light, time line and default camera of a scene, if they are wanted: in the records of version 5.
void WriteVersion5Settings(KRecordWriter& out);
/// The takes of a scene, and which is the current one, in texts of version 7. Other files have a summary.
void WriteTakesOfText(KRecordWriter& out);

/// What a host can learn of a file without reading the scene.
struct KSummary
{
    static constexpr const char* kCounted[] = {"Model", "Device",     "Character",
                                               "Actor", "Constraint", "Media"};

    bool isTemplate = false;
    bool hasPassword = false;
    int counts[std::size(kCounted)] = {};
    KNyxDocumentInfo* sceneInfo = nullptr;
    KString currentTake;
    std::vector<KNyxTakeInfo> takes;
};
/// A section of its own, after the others. False for files that can't have one.
bool WriteSummary(KRecordWriter& out, const KSummary& summary, bool replacesLastSection = false);
void WriteSummary(KRecordWriter& out, KNyxScene& scene, bool hasPassword);

} // namespace nyxsdk_cm_infra
