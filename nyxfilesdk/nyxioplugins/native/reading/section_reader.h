#pragma once

namespace nyxsdk_cm_infra
{

class KRecordReader;

/// Reads the open section of a native file of version 7 into the reader's document: documents, references,
/// definitions, objects, settings, connections and embedded files. What the file lacks changes nothing. False
/// for a damaged file; the document then has all that could be read.
bool ReadSections(KRecordReader& in);

} // namespace nyxsdk_cm_infra
