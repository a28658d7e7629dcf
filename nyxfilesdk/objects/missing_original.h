#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxObject;

/// How files name a document: by the names of those around it, from the outermost on, and its own.
using KDocumentNames = std::vector<KString>;
/// "Library::Chairs"
KString JoinNames(std::span<const KString> names);

struct KDocumentPlace
{
    struct KFile
    {
        KDocumentNames document;
        KString type; // of the document
        KString path;
    };

    KDocumentNames names;
    std::vector<KFile> files; // of the document and of those around it, as far as they have one
};

/// An object from which instances were made, and whose document was missing when these were read, or has
/// ended since. Another object, without a document, stands for it until the last instance ends, so that files
/// go on referring to the original.
struct KMissingOriginal
{
    KDocumentPlace place;
    KString name;            // with the prefix of its class
    bool isNamesake = false; // others there had the name
    bool hasValues = false;  // as they were when the file was written. Older files don't tell any
};

/// What the object stands for; null for nearly all objects.
const KMissingOriginal* FindMissingOriginal(const KNyxObject& object);
void LetStandFor(KNyxObject& object, KMissingOriginal missing);

/// Whether the object is an instance, perhaps through others, of a missing original without values. Nobody
/// can tell then which values are the same in the original, so the object keeps all that it has.
bool InheritsFromMissing(const KNyxObject& object);
/// The same for records beside the properties: the next file has the records that the last file had.
void KeepRecord(KNyxObject& object, const char* name);
bool IsRecordKept(const KNyxObject& object, const char* name);

} // namespace nyxsdk_cm_infra
