#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <span>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxObject;

/// How files name a document: with those around it, the outermost one first.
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

/// An object that others were made from, and whose document was not there when these were read, or has ended
/// since. An object without a document takes its place until the last of them ends, so that files still refer
/// to the missing one.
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

/// Whether the object takes values from a missing one that has none here, be it through others. Nobody can
/// tell then which values are the same there, so that all of its own stay its own.
bool InheritsFromMissing(const KNyxObject& object);
/// The same for records beside the properties: the next file has those that the last one had.
void KeepRecord(KNyxObject& object, const char* name);
bool IsRecordKept(const KNyxObject& object, const char* name);

} // namespace nyxsdk_cm_infra
