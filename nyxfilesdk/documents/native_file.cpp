#include "nyxfilesdk/documents/native_file.h"

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"
#include "nyxfilesdk/scene/attributes/node_attribute.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

KString GetFile(const KNyxDocument& document)
{
    const KNyxDocumentInfo* info = document.GetDocumentInfo();
    const std::vector<KString> files = info ? info->GetFileNames() : std::vector<KString>();
    return files.empty() ? KString() : files[0];
}

size_t GetNameHash(const KNyxObject& object) { return std::hash<KString>()(GetNameInFile(object)); }

/// As hashes in order.
std::vector<size_t> ListNames(const KNyxDocument& document)
{
    std::vector<size_t> names;
    for (int i = 0; const KNyxObject* member = document.GetMember(i); ++i)
        names.push_back(GetNameHash(*member));
    std::ranges::sort(names);
    return names;
}

} // namespace

KString GetNativeFile(const KNyxDocument& document)
{
    const KString file = GetFile(document);
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).mExtras;
    return extras && !file.IsEmpty() && extras->mExportedFile == file ? extras->mNativeFile : file;
}

void KeepNativeFile(KNyxDocument& document, const KString& fileName)
{
    auto& extras = KNyxObjectInternal::Of(document).MakeExtras();
    extras.mNativeFile = fileName;
    extras.mExportedFile = GetFile(document);
}

void NoteFile(KNyxDocument& document)
{
    for (KNyxDocument* next : ListDocuments(document))
        KNyxObjectInternal::Of(*next).MakeExtras().mNamesInFile = ListNames(*next);
    RaiseEditStamp();
    SetFileStamp(document, GetEditStamp());
}

uint64_t GetFileStamp(const KNyxDocument& document)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).mExtras;
    return extras ? extras->mFileStamp : 0;
}

void SetFileStamp(KNyxDocument& document, uint64_t stamp)
{
    KNyxObjectInternal::Of(document).MakeExtras().mFileStamp = stamp;
}

KKeptFileNotes::KKeptFileNotes(KNyxDocument& document)
{
    for (KNyxDocument* next : ListDocuments(document)) {
        const auto& extras = KNyxObjectInternal::Of(*next).mExtras;
        mNotes.push_back({next, GetFileStamp(*next), extras ? extras->mNamesInFile : std::vector<size_t>()});
    }
}

KKeptFileNotes::~KKeptFileNotes()
{
    for (KNotes& next : mNotes) {
        if (!next.document)
            continue;
        SetFileStamp(*next.document, next.fileStamp);
        KNyxObjectInternal::Of(*next.document).mExtras->mNamesInFile = std::move(next.names);
    }
}

bool IsInFile(const KNyxObject& object)
{
    // Readers take a document from the file around it, but one that has joined that later out of its own.
    const uint64_t changed = GetPlaceStamp(object);
    uint64_t joined = 0;
    bool hasFile = false;
    for (const KNyxDocument* document = object.GetDocument(); document; document = document->GetDocument()) {
        if (const uint64_t saved = GetFileStamp(*document); saved > 0) {
            if (hasFile && joined >= saved)
                return true;
            if (std::max(changed, joined) >= saved)
                return false;
            hasFile = true;
        }
        joined = std::max(joined, GetPlaceStamp(*document));
    }
    return true;
}

KString GetNameInFile(const KNyxObject& object)
{
    const auto* attribute = *object.GetName() ? nullptr : KNyxCast<KNyxNodeAttribute>(&object);
    const KNyxNode* node = attribute ? attribute->GetNode() : nullptr;
    return node ? object.GetNameSpacePrefix() + node->GetName() : object.GetNameWithNameSpacePrefix();
}

size_t CountNameInFile(const KNyxObject& object)
{
    KNyxDocument* document = object.GetDocument();
    const KNyxObjectInternal::KExtras* extras =
        document ? KNyxObjectInternal::Of(*document).mExtras.get() : nullptr;
    return extras ? std::ranges::equal_range(extras->mNamesInFile, GetNameHash(object)).size() : 0;
}

void NoteLeaving(KNyxObject& object)
{
    const KNyxDocument* document = object.GetDocument();
    const uint64_t fileStamp = document ? GetFileStamp(*document) : 0;
    if (GetPlaceStamp(object) < fileStamp)
        KNyxObjectInternal::Of(object).MakeExtras().mFormerPlace = {fileStamp, GetPlaceStamp(object),
                                                                    object.GetName()};
}

void NoteJoining(KNyxObject& object)
{
    KNyxObjectInternal& internal = KNyxObjectInternal::Of(object);
    internal.mPlaceStamp = GetEditStamp();
    const KNyxDocument* document = internal.mExtras ? object.GetDocument() : nullptr;
    if (!document || GetFileStamp(*document) == 0)
        return;
    const auto& [fileStamp, placeStamp, name] = internal.mExtras->mFormerPlace;
    if (fileStamp == GetFileStamp(*document) && name == object.GetName())
        internal.mPlaceStamp = placeStamp;
}

uint64_t GetPlaceStamp(const KNyxObject& object)
{
    return KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mPlaceStamp;
}

KString GetFileIdentity(const KString& fileName)
{
    platform::KFileStatus status;
    return platform::GetStatus(fileName, status) ? KString(status.mDevice) + ":" + KString(status.mIndex)
                                                 : fileName;
}

} // namespace nyxsdk_cm_infra
