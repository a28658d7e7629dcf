#include "nyxfilesdk/documents/native_file.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/platform/file_system.h"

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

KString GetFileIdentity(const KString& fileName)
{
    platform::KFileStatus status;
    return platform::GetStatus(fileName, status) ? KString(status.mDevice) + ":" + KString(status.mIndex)
                                                 : fileName;
}

} // namespace nyxsdk_cm_infra
