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

/// The originals of a file's instances, by the names that the file gives them. They lie in the file itself or
/// in another document. An original that no open document has, by identity or else by name, is made from the
/// values that the file keeps of it.
class KReadReferences
{
public:
    KReadReferences() = default;
    KReadReferences(const KReadReferences&) = delete;
    KReadReferences& operator=(const KReadReferences&) = delete;
    ~KReadReferences();

    /// Has the document's listeners load the files that are needed, and looks for the originals outside the
    /// file in all documents of the manager. The information that the file has of itself may be null.
    void Read(KRecordReader& in, const KNyxDocumentInfo* fileInfo);
    /// Makes an object for each missing original outside the file, with the values that the file keeps of it.
    /// Objects that get no instance end with the references.
    void ReadMissing(KRecordReader& in, const KPropertyTemplates& templates);
    /// Null for an unknown name, and for an original that is missing or not read yet.
    KNyxObject* Find(const KRecordReader& in, const KString& name) const;
    /// For older files, which keep no values: makes an empty object for a missing original outside the file.
    /// Null for any other original, for a class whose instances don't follow it, and for an original that
    /// shared its name: its instances have their own values.
    KNyxObject* ReplaceMissing(KRecordReader& in, const KString& name, const kNyxClassId& classId);

private:
    struct KReference
    {
        KDocumentNames document; // in which the original lies
        KString path;            // the same: "Library::Chairs"
        KString objectName;
        long long id = -1;
        KString identity; // of an external original; rare in older files
        bool isExternal = false, isNamesake = false;
        KNyxWeakPointer<KNyxObject> object; // the external original, or what stands for it
    };

    void ReadSection(KRecordReader& in, const KNyxDocumentInfo* fileInfo);
    void Resolve(const KNyxDocument& target);
    /// Has the object stand for the missing original, and tells the user if that one was in a file.
    void Replace(KRecordReader& in, KReference& reference, KNyxObject& object, bool hasValues);

    std::vector<KReference> mReferences;
    std::vector<KDocumentPlace::KFile> mFiles;
    std::unordered_map<KString, size_t> mPlaces; // by the names that the file gives them
    std::vector<KNyxWeakPointer<KNyxObject>> mReplacements;
    std::set<std::pair<KString, bool>> mNotices; // paths of documents with missing originals, and hasValues
};

} // namespace nyxsdk_cm_infra
