#pragma once

#include "nyxfilesdk/nyxioplugins/native/record_io.h"

#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The objects that those of a file were made from, by the names that the file gives them. They lie in the
/// file itself or in other documents.
class KReadReferences
{
public:
    /// Also has the document's listeners load the files that are needed.
    void Read(KRecordReader& in);
    /// Looks for the objects outside the file in all documents of the manager. False when some are missing.
    bool Resolve(const KNyxDocument& target);
    /// Null for an unknown name and for an object that is not there, or not yet.
    KNyxObject* Find(const KRecordReader& in, const KString& name) const;

private:
    struct KReference
    {
        KString path; // the names of the documents around the object: "Library::Chairs"
        KString objectName;
        long long id = -1;
        bool isExternal = false;
        KNyxObject* object = nullptr; // of an external one
    };

    void AnnounceDocument(KRecordReader& in, const KString& url);

    std::vector<KReference> mReferences;
    std::unordered_map<KString, size_t> mPlaces; // by the names that the file gives them
};

} // namespace nyxsdk_cm_infra
