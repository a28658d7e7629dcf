#include "nyxfilesdk/io/external_doc_listener.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/any_case.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/importer.h"
#include "nyxfilesdk/io/io_plugin_registry.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

namespace nyxsdk_cm_infra
{

namespace
{

KString GetFileName(const KNyxDocument& document)
{
    const KNyxDocumentInfo* info = document.GetDocumentInfo();
    return info ? info->DocumentUrl.Get().ConvertToFileName() : KString();
}

KString GetFullName(const KNyxExternalDocumentInfo& info)
{
    return info.mParentFullName.IsEmpty() ? info.mDocumentName
                                          : info.mParentFullName + "::" + info.mDocumentName;
}

/// A file may list thousands, so most are told apart by their names alone.
bool HasPath(const KNyxDocument& document, const KString& fullName)
{
    return fullName.View().ends_with(document.GetName()) && document.GetPathToRootDocument() == fullName;
}

/// Only what is whole can be referred to. LoadDocument tells when that is a file that is being read.
bool IsMeant(const KNyxDocument& document, const KString& fileName)
{
    if (KNyxObjectInternal::Of(const_cast<KNyxDocument&>(document)).mIsInUse)
        return false;
    return !FileExist(fileName) || GetFileIdentity(GetNativeFile(document)) == GetFileIdentity(fileName);
}

} // namespace

KNyxExternalDocRefListener::KNyxExternalDocRefListener(KNyxSdkManager& manager,
                                                       const KString& documentFilePath)
    : mData{manager, documentFilePath, {}, {}, {}, {}}
{}

void KNyxExternalDocRefListener::HandleEvent(const KNyxEventReferencedDocument* event)
{
    if (!event)
        return;
    const KNyxExternalDocumentInfo& info = event->mDocumentInfo;
    const KString fullName = GetFullName(info), fileName = MakeFilenameAbsolute(info.mFilePathUrl);
    const KNyxDocument* document = FindDocument(fullName);
    bool isThere = document && IsMeant(*document, fileName);
    for (int i = 0; document && !isThere && i < KNyxGetManagerSrcCount<KNyxDocument>(&mData.mManager); ++i) {
        const KNyxDocument& next = *KNyxGetManagerSrc<KNyxDocument>(&mData.mManager, i);
        isThere = HasPath(next, fullName) && IsMeant(next, fileName);
    }
    if (isThere) {
        // Nothing is to be loaded.
    } else if (info.mParentFullName.IsEmpty()) {
        if (KNyxDocument* loaded = LoadDocument(nullptr, info.mClassName, info.mFilePathUrl))
            SetName(*loaded, info);
    } else if (!ConnectToParentLibrary(info)) {
        mData.mDanglingLibraries.insert(info);
    }
    TryConnectingDanglingLibraries();
}

void KNyxExternalDocRefListener::SetDocumentFilePath(const KString& path)
{
    mData.mDocumentFilePath = path;
    mData.mFailedFiles.clear();
}

/// What such a file refers to is looked for from there.
void KNyxExternalDocRefListener::HandleEventOfLoadedFile(const KNyxEventReferencedDocument* event)
{
    const KString folder = ExtractDirectoryFromFilePath(KFullPath(mData.mFilesBeingLoaded.back()));
    KNyxEventReferencedDocument moved(event->mDocumentInfo);
    moved.mDocumentInfo.mFilePathUrl = MakeFullPath(folder, moved.mDocumentInfo.mFilePathUrl);
    HandleEvent(&moved);
}

bool KNyxExternalDocRefListener::ConnectToParentLibrary(const KNyxExternalDocumentInfo& info)
{
    KNyxDocument* parent = FindDocument(info.mParentFullName);
    if (!parent)
        return false;
    // What came inside its parent's file still names its former folder when a project has moved.
    if (parent->FindSrcObject(KNyxDocument::ClassId, info.mDocumentName))
        return true;
    if (KNyxDocument* document = LoadDocument(parent, info.mClassName, info.mFilePathUrl)) {
        SetName(*document, info);
        return true;
    }
    KNyxLogMsg* message = KNyxLogMsg::CreateDebugLogMsg("Cannot load asset library {name} {path}");
    message->Add("name", info.mDocumentName).Add("path", info.mFilePathUrl);
    mData.mManager.GetMessageEmitter().LogMessage(message);
    return true;
}

/// The next reference, and who looks for the document's media, finds it by this name.
void KNyxExternalDocRefListener::SetName(KNyxDocument& document, const KNyxExternalDocumentInfo& info)
{
    KNyxXRefManager& projects = mData.mManager.GetXRefManager();
    const bool isProject = projects.RemoveXRefProject(document.GetName());
    document.SetName(info.mDocumentName);
    if (isProject)
        projects.AddXRefProject(&document);
    mData.mFirstNewDocument = std::min(mData.mFirstNewDocument, document.GetUniqueID());
}

void KNyxExternalDocRefListener::TryConnectingDanglingLibraries()
{
    // Each document that comes may be the parent of others, and may bring more of them.
    std::set<KNyxExternalDocumentInfo>& waiting = mData.mDanglingLibraries;
    while (!waiting.empty()) {
        std::unordered_set<KString> parents; // that have come or got their names since the last time
        const uint64_t first = mData.mFirstNewDocument;
        for (int i = 0; auto* document = KNyxGetManagerSrc<KNyxDocument>(&mData.mManager, i); ++i) {
            if (document->GetUniqueID() < first)
                continue;
            parents.insert(document->GetPathToRootDocument());
            mData.mFirstNewDocument =
                std::max<uint64_t>(mData.mFirstNewDocument, document->GetUniqueID() + 1);
        }
        if (parents.empty())
            return;
        std::vector<KNyxExternalDocumentInfo> ready;
        std::ranges::copy_if(waiting, std::back_inserter(ready), [&](const KNyxExternalDocumentInfo& info) {
            return parents.contains(info.mParentFullName);
        });
        for (const KNyxExternalDocumentInfo& info : ready) {
            if (waiting.contains(info) && ConnectToParentLibrary(info))
                waiting.erase(info);
        }
    }
}

KString KNyxExternalDocRefListener::MakeFilenameAbsolute(const KString& name)
{
    const KString folder = ExtractDirectoryFromFilePath(mData.mDocumentFilePath);
    const KString path = MakeFullPath(folder, name);
    const KString other =
        FileExist(path) ? KString() : KAnyCaseFiles().Find(KFullPath(folder), KFullPath(path));
    return other.IsEmpty() ? path : other;
}

KNyxDocument* KNyxExternalDocRefListener::FindDocument(const KString& fullName)
{
    KNyxDocument* found = nullptr;
    auto file = mData.mLoadedFiles.end();
    for (int i = 0; auto* document = KNyxGetManagerSrc<KNyxDocument>(&mData.mManager, i); ++i) {
        if (!HasPath(*document, fullName))
            continue;
        const auto loaded = mData.mLoadedFiles.find(GetFileName(*document));
        if (!found || loaded != mData.mLoadedFiles.end()) {
            found = document;
            file = loaded;
        }
    }
    if (file != mData.mLoadedFiles.end() && file->second != GetFileLastDate(file->first))
        mData.mWereAllValid = false;
    return found;
}

KNyxDocument* KNyxExternalDocRefListener::LoadDocument(KNyxObject* parent, const KString& className,
                                                       const KString& filePathUrl)
{
    const KString fileName = MakeFilenameAbsolute(filePathUrl);
    int format = -1;
    if (!mData.mManager.GetIOPluginRegistry()->DetectFileFormat(fileName, format))
        return nullptr;
    // Files may refer to each other.
    const KString file = GetFileIdentity(fileName);
    if (mData.mFailedFiles.contains(file) || file == GetFileIdentity(mData.mDocumentFilePath) ||
        std::ranges::find(mData.mFilesBeingLoaded, file, GetFileIdentity) != mData.mFilesBeingLoaded.end())
        return nullptr;
    // Each waits for the next one, and the stack of a thread may be small.
    constexpr size_t kMostInARow = 128;
    if (mData.mFilesBeingLoaded.size() >= kMostInARow) {
        KNyxLogMsg* message = KNyxLogMsg::CreateWarningLogMsg(
            "Cannot load {path}: too many files refer to each other in a row");
        message->Add("path", filePathUrl);
        mData.mManager.GetMessageEmitter().LogMessage(message);
        return nullptr;
    }
    mData.mFilesBeingLoaded.push_back(fileName);

    KNyxSdkManager* manager = parent ? parent->GetNyxSdkManager() : &mData.mManager;
    KNyxDocument* document = nullptr;
    KNyxImporter* importer = KNyxImporter::Create(&mData.mManager, "");
    importer->SetFileFormat(format);
    if (importer->Initialize(fileName)) {
        const kNyxClassId classId = className == "Library" ? KNyxLibrary::ClassId
                                    : className == "Scene" ? KNyxScene::ClassId
                                                           : KNyxDocument::ClassId;
        document = KNyxCast<KNyxDocument>(manager->CreateClass(parent, classId, ""));
        const auto* handler = Bind(*document, &KNyxExternalDocRefListener::HandleEventOfLoadedFile);
        const bool isRead = importer->Import(document);
        Unbind(handler);
        if (!isRead) {
            document->Destroy();
            document = nullptr;
        }
    }
    KString notices; // such as of objects that it is missing itself
    importer->GetMessage(notices);
    if (!document || !notices.IsEmpty()) {
        KNyxLogMsg* message = KNyxLogMsg::CreateWarningLogMsg(document ? "Loaded {path}: {error}"
                                                                       : "Cannot load {path}: {error}");
        message->Add("path", filePathUrl)
            .Add("error", document ? notices : KString(importer->GetLastErrorString()));
        mData.mManager.GetMessageEmitter().LogMessage(message);
    }
    importer->Destroy();
    mData.mFilesBeingLoaded.pop_back();
    if (!document) {
        mData.mFailedFiles.insert(file);
        return nullptr;
    }

    if (KNyxDocumentInfo* info = document->GetDocumentInfo())
        info->DocumentUrl.Set(nyxURI(fileName));
    mData.mLoadedFiles[GetFileName(*document)] = GetFileLastDate(fileName);
    mData.mLoadedDocuments.push_back(document);
    if (auto* library = KNyxCast<KNyxLibrary>(document)) {
        mData.mManager.GetXRefManager().AddXRefProject(library);
        if (library->IsSystemLibrary())
            mData.mManager.EmitPluginsEvent(KNyxEventPopulateSystemLibrary(library));
    }
    return document;
}

bool KNyxExternalDocRefListener::AreAllExternalDocumentsStillValid() const
{
    for (const auto& [name, date] : mData.mLoadedFiles) {
        if (GetFileLastDate(name) != date)
            return false;
    }
    return true;
}

void KNyxExternalDocRefListener::UnloadExternalDocuments()
{
    const auto documents = std::exchange(mData.mLoadedDocuments, {}); // some may have ended already
    for (KNyxDocument* document : documents) {
        if (document)
            mData.mManager.GetXRefManager().RemoveXRefProject(document->GetName());
    }
    for (KNyxDocument* document : documents) {
        if (document) // some have ended with their parents
            document->Destroy(true);
    }
    mData.mLoadedFiles.clear();
    mData.mFailedFiles.clear();
    mData.mWereAllValid = true;
}

} // namespace nyxsdk_cm_infra
