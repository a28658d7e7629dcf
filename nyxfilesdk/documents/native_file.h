#pragma once

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// The full path of the document's native file, by which other files refer to it. It stays when the document
/// is exported to another format. Empty for a document without a native file.
KString GetNativeFile(const KNyxDocument& document);
/// For exporters, when the document has got the path of a file of another format.
void KeepNativeFile(KNyxDocument& document, const KString& fileName);
/// A text for the file itself: all paths and links that lead to it give the same.
KString GetFileIdentity(const KString& fileName);

// Other files refer to an object by its identity, or else by its name.

/// Stays the same when the object is renamed. Empty until a file needs it.
KString GetIdentity(const KNyxObject& object);
void SetIdentity(const KNyxObject& object, const KString& identity);
/// A new identity, which no other object has.
KString MakeIdentity();
/// The name of unnamed attributes, deformers and clusters in files before version 7. Empty without a node.
KString GetNameFromNode(const KNyxObject& object);
/// The name with the prefix of the class. An object without a name has that of GetNameFromNode.
KString GetNameInFile(const KNyxObject& object);

} // namespace nyxsdk_cm_infra
