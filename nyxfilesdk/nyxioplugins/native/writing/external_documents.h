#pragma once

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxVideo;

/// Whether it is that of such a copy as below, which has the name of the file around it and none of its own.
bool IsCopyInFile(const KNyxDocumentInfo& info);

/// Brings what a document refers to in other documents into it for the time that it is written: objects that
/// its own ones were made from, with all that is connected into them. They lie in copies of their documents
/// then, below a document "Externals". Afterwards all is as it was.
class KExternalDocuments
{
public:
    explicit KExternalDocuments(KNyxDocument& document);
    ~KExternalDocuments();

private:
    void Bring(KNyxObject& external);
    KNyxDocument& GetCopy(KNyxDocument* document);

    KNyxDocument& mDocument;
    KNyxObjectOwner<KNyxDocument> mExternals;
    std::unordered_map<KNyxDocument*, KNyxDocument*> mCopies;
    std::vector<KNyxObject*> mBrought;
    std::vector<std::pair<KNyxWeakPointer<KNyxVideo>, KString>> mRelativeNames; // a write changes them
    KTemporaryMembers mMembers; // ends first: documents destroy what they hold
};

} // namespace nyxsdk_cm_infra
