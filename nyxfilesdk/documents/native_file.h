#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// The full name of the file by which others refer to the document. An export to another format gives the
/// document a new place, but not this name. Empty for none.
KString GetNativeFile(const KNyxDocument& document);
/// For exporters, once the document has the place of a file of another format.
void KeepNativeFile(KNyxDocument& document, const KString& fileName);
/// The same for all paths and links that lead to one file.
KString GetFileIdentity(const KString& fileName);

// By which other files know an object: by its identity, or else by its name.

/// Stays the same whatever becomes of the name. Empty until a file needs it.
KString GetIdentity(const KNyxObject& object);
void SetIdentity(const KNyxObject& object, const KString& identity);
/// Unlike any other.
KString MakeIdentity();
/// What an attribute, a deformer or a cluster without a name is called before version 7. Empty without a
/// node.
KString GetNameFromNode(const KNyxObject& object);
/// With the prefix of its class, and for one without a name that from its node.
KString GetNameInFile(const KNyxObject& object);

} // namespace nyxsdk_cm_infra
