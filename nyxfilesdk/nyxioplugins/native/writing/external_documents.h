#pragma once

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxVideo;

/// Whether the information is that of a copy below "Externals", which names the file around it as its own.
bool IsCopyInFile(const KNyxDocumentInfo& info);

/// While it lives, a document also holds the originals of its instances that lie in other documents, with all
/// that is connected into them: in copies of those documents, below a document "Externals".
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
