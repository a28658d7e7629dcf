#pragma once

namespace nyxsdk_cm_infra
{

class KRecordReader;
class KString;

/// Writes the files of the section "Embedding" into the media folder of the file, and points the properties
/// that use them there. What can't be written leaves an error, and the read goes on.
void ReadEmbeddedFiles(KRecordReader& in);
/// Puts objects in the places of the proxies of assets, when the host has an asset library.
void ReadEmbeddedAssets(KRecordReader& in);

/// The information of the document tells where its media were put.
void SetEmbeddedUrl(KRecordReader& in, const KString& folder);

/// After every read: removes the media folder when it is empty, and else leaves its name in the document,
/// where the importer finds it.
void HandOverMediaFolder(KRecordReader& in);

} // namespace nyxsdk_cm_infra
