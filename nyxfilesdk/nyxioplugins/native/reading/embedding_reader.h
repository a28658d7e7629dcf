#pragma once

namespace nyxsdk_cm_infra
{

class KRecordReader;
class KString;

/// Unpacks the files of the section "Embedding" into the media folder, and lets the properties that use them
/// name the unpacked files. A file that can't be written leaves an error, and the read goes on.
void ReadEmbeddedFiles(KRecordReader& in);
/// Puts objects in the places of the proxies of assets, when the host has an asset library.
void ReadEmbeddedAssets(KRecordReader& in);

/// Notes the media folder in the information of the document.
void SetEmbeddedUrl(KRecordReader& in, const KString& folder);

/// After every read: removes the media folder when it is empty, and else leaves its name in the document,
/// where the importer finds it.
void HandOverMediaFolder(KRecordReader& in);

} // namespace nyxsdk_cm_infra
