#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocumentInfo;

/// The objects that those of a file were made from, by the names that the file gives them. They lie in the
/// file itself or in other documents.
class KReadReferences
{
public:
    /// Has the document's listeners load the files that are needed, and looks for the objects outside the
    /// file in all documents of the manager. What the file tells of itself may be null.
    void Read(KRecordReader& in, const KNyxDocumentInfo* fileInfo);
    /// Null for an unknown name and for an object that is not there, or not yet.
    KNyxObject* Find(const KRecordReader& in, const KString& name) const;
    /// Makes an object that stands for a missing one outside the file, which leaves an error while the read
    /// goes on. Null for all others, for one that instances don't follow, and for one that shared its name:
    /// its instances have their values.
    KNyxObject* ReplaceMissing(KRecordReader& in, const KString& name, const kNyxClassId& classId);

private:
    struct KReference
    {
        KDocumentNames document; // that the object lies in
        KString path;            // the same: "Library::Chairs"
        KString objectName;
        long long id = -1;
        KString identity; // of an external one that was new, or shared its name
        bool isExternal = false, isNamesake = false;
        KNyxWeakPointer<KNyxObject> object; // of an external one, or what stands for it
    };

    void ReadSection(KRecordReader& in, const KNyxDocumentInfo* fileInfo);
    void Resolve(const KNyxDocument& target);

    std::vector<KReference> mReferences;
    std::vector<KDocumentPlace::KFile> mFiles;
    std::unordered_map<KString, size_t> mPlaces; // by the names that the file gives them
};

/// Documents that were loaded while this one was being read have found nothing here yet. What stands for its
/// objects there gets their values. All documents since then have this id or a higher one.
void LendToWaiting(KNyxDocument& read, const KString& fileName, uint64_t firstNewId);

} // namespace nyxsdk_cm_infra
