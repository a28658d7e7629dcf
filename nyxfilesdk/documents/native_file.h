#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;

/// The full name of the file by which others refer to the document. An export to another format gives the
/// document a new place, but not this name. Empty for none.
KString GetNativeFile(const KNyxDocument& document);
/// For exporters, once the document has the place of a file of another format.
void KeepNativeFile(KNyxDocument& document, const KString& fileName);

/// The same for all paths and links that lead to one file.
KString GetFileIdentity(const KString& fileName);

} // namespace nyxsdk_cm_infra
