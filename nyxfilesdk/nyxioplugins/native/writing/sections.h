#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_writer.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"

namespace nyxsdk_cm_infra
{

// The sections of a file of version 7, in their order. Failures are those of the field file.

/// The document and all documents inside it.
void WriteDocuments(KRecordWriter& out, const KDocumentContent& content);
/// The originals that objects here were made from. From now on these leave out what is equal there.
void WriteReferences(KRecordWriter& out, const KDocumentContent& content);
/// The types of the objects with the values that their classes have. From now on objects leave those out.
void WriteDefinitions(KRecordWriter& out, const KDocumentContent& content);
void WriteObjects(KRecordWriter& out, const KDocumentContent& content);
void WriteConnections(KRecordWriter& out, const KDocumentContent& content);
/// The files that properties refer to, if they are wanted. What is too large leaves an error in the writer.
void WriteEmbeddedFiles(KRecordWriter& out);
/// What can be read without reading the scene. It is a section apart, after the others.
void WriteSummary(KRecordWriter& out, KNyxScene& scene);

} // namespace nyxsdk_cm_infra
