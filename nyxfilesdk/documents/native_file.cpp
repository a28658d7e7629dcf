#include "nyxfilesdk/documents/native_file.h"

#include "nyxfilesdk/base/edit_stamp.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"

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

bool IsInFile(const KNyxObject& object)
{
    // Documents around it that have no file of their own are in that of the next one, or have joined it
    // since.
    uint64_t placed = GetPlaceStamp(object);
    const KNyxDocument* document = object.GetDocument();
    for (; document && GetFileStamp(*document) == 0; document = document->GetDocument())
        placed = std::max(placed, GetPlaceStamp(*document));
    return !document || placed < GetFileStamp(*document);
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
