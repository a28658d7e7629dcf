#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/record_reader.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocumentInfo;

/// The objects that those of a file were made from, by the names that the file gives them. They lie in the
/// file itself or in another document. Where none that is open has them, by identity or else by name, they
/// are made as the file has kept them.
class KReadReferences
{
public:
    KReadReferences() = default;
    KReadReferences(const KReadReferences&) = delete;
    KReadReferences& operator=(const KReadReferences&) = delete;
    ~KReadReferences();

    /// Has the document's listeners load the files that are needed, and looks for the objects outside the
    /// file in all documents of the manager. What the file tells of itself may be null.
    void Read(KRecordReader& in, const KNyxDocumentInfo* fileInfo);
    /// Makes an object for each one outside the file that is missing, with the values that the file has kept
    /// of it. Those that get no instance end with the references.
    void ReadMissing(KRecordReader& in, const KPropertyTemplates& templates);
    /// Null for an unknown name and for an object that is not there, or not yet.
    KNyxObject* Find(const KRecordReader& in, const KString& name) const;
    /// For older files, which keep no values: makes an empty object for a missing one outside the file. Null
    /// for all others, for one that instances don't follow, and for one that shared its name: its instances
    /// have their values.
    KNyxObject* ReplaceMissing(KRecordReader& in, const KString& name, const kNyxClassId& classId);

private:
    struct KReference
    {
        KDocumentNames document; // that the object lies in
        KString path;            // the same: "Library::Chairs"
        KString objectName;
        long long id = -1;
        KString identity; // of an external one. Older files have it only where it needs one
        bool isExternal = false, isNamesake = false;
        KNyxWeakPointer<KNyxObject> object; // of an external one, or what stands for it
    };

    void ReadSection(KRecordReader& in, const KNyxDocumentInfo* fileInfo);
    void Resolve(const KNyxDocument& target);
    /// Has the object stand for the missing one, and tells the user if that was in a file.
    void Replace(KRecordReader& in, KReference& reference, KNyxObject& object, bool hasValues);

    std::vector<KReference> mReferences;
    std::vector<KDocumentPlace::KFile> mFiles;
    std::unordered_map<KString, size_t> mPlaces; // by the names that the file gives them
    std::vector<KNyxWeakPointer<KNyxObject>> mReplacements;
    std::set<std::pair<KString, bool>> mNotices; // the documents that lack some, with and without values
};

} // namespace nyxsdk_cm_infra
