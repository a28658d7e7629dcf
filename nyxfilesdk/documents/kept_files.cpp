/*
 * Rewrites the paths in objects so that they lead to the same files after the folders they count
 * from have changed. All changes go through one walk over an object's path texts, which splits
 * each text, offers its paths to a function and stores the text if one was changed. The former
 * folders must be taken down before the change: KKeptFiles does so for a document with its inner
 * ones, RememberFolders for a single object until ForgetFolders uses them up. KNewMediaFolder
 * instead changes the folders for a while, through the embedded URL in the documents' infos.
 */
#include "nyxfilesdk/documents/kept_files.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/container.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

/// Whether the path is empty, or a full one that leads to no file.
bool IsMissing(const KString& path)
{
    // A relative path is never missing here, because this function doesn't know which folder it
    // counts from. The status is needed only for the call.
    platform::KFileStatus status;
    return path.IsEmpty() || (!GetIsRelativePath(path) && !platform::GetStatus(path, status));
}

/// The properties that hold paths of the object's own.
std::vector<KNyxProperty> GetPathProperties(const KNyxObject& object)
{
    std::vector<KNyxProperty> properties = KNyxXRefManager::GetUrlProperties(object);
    // An inherited name has another holder and is left out. Storing a changed path here would
    // otherwise give this object a value of its own.
    if (const auto* light = KNyxCast<KNyxLight>(&object);
        light && KNyxXRefManager::GetHolder(light->FileName) == light)
        properties.push_back(light->FileName);
    if (const auto* container = KNyxCast<KNyxContainer>(&object))
        properties.push_back(container->TemplatePath);
    if (const auto* cache = KNyxCast<KNyxCache>(&object);
        cache && KNyxXRefManager::GetHolder(cache->CacheAbsoluteFileName) == cache)
        properties.push_back(cache->CacheAbsoluteFileName);
    return properties;
}

// eFullPaths leaves out the separate relative names of textures and videos. Texts in properties
// are passed on in both cases, even if they hold relative paths.
enum EPaths { eAllPaths, eFullPaths };

/// Calls the function with each text of paths, as in "a.png|b.png", and stores it if that returns true.
template <class Function>
void ForEachText(KNyxObject& object, EPaths paths, Function function)
{
    // The function works on a copy, which is stored only if it returns true. A function that
    // returns false can thus look at all texts without changing the object.
    auto update = [&](KString text, auto store) {
        if (!text.IsEmpty() && function(text))
            store(text);
    };
    for (KNyxProperty& property : GetPathProperties(object))
        update(property.Get<KString>(), [&](const KString& text) { property.Set(text); });
    auto updateRelativeName = [&](auto& user) { // it counts only if there is no file at the full path
        if (paths == eAllPaths && IsMissing(user.GetFileName()))
            update(user.GetRelativeFileName(), [&](const KString& text) { user.SetRelativeFileName(text); });
    };
    if (auto* texture = KNyxCast<KNyxTexture>(&object); texture && texture->HasOwnPicture()) {
        update(texture->GetFileName(), [&](const KString& text) {
            texture->HasOwnFileName() ? void(texture->SetFileName(text)) : texture->FollowVideo(text);
        });
        // Must follow the update of the file name, because the relative name is passed on only if
        // the present file name is missing.
        updateRelativeName(*texture);
    } else if (auto* video = KNyxCast<KNyxVideo>(&object);
               video && KNyxXRefManager::GetHolder(video->Path) == video) {
        updateRelativeName(*video);
    }
}

/// Calls the function with each path in the text. Returns whether it has changed any.
template <class Function>
bool ReplacePaths(KString& text, Function function)
{
    std::vector<KString> paths = KNyxXRefManager::SplitUrls(text);
    bool isChanged = false;
    // All paths are offered, also after one has changed; a short-circuiting "or" would skip the
    // rest. If only the second path of "a.png|b.png" becomes full, the text is joined as
    // "a.png|/p/b.png".
    for (KString& path : paths)
        isChanged |= function(path);
    if (isChanged)
        text = KNyxXRefManager::JoinUrls(paths);
    return isChanged;
}

bool HasRelativePaths(const KNyxObject& object)
{
    // The cast does no harm to a constant object, as the function returns false and nothing is
    // stored.
    bool hasAny = false;
    ChangeFileNames(const_cast<KNyxObject&>(object), [&](const KString& name) {
        hasAny |= GetIsRelativePath(name);
        return false;
    });
    return hasAny;
}

/// Makes the path full unless it stays as it is. Returns whether it has changed.
///
///   file from the former folders    file from the new folders       relative path
///   exists                          the same, or an equal one       stays
///   missing                         none                            stays, if the document has a file now
///   all other cases                                                 becomes full
bool KeepFile(KString& path, const KNyxXRefManager& xrefs, const KFolders& formerFolders,
              const KFolders& folders)
{
    const KString former = xrefs.GetFullUrl(path, formerFolders);
    if (former == path) // full, or missing in a new scene, which a program may save beside its pictures
        return false;
    KString found;
    // Say "a.png" counted from "/old/", exists there, and counts from "/new/" now. If "/new/a.png"
    // doesn't exist or differs, the path becomes "/old/a.png"; if it is equal, the path stays.
    // Contents are compared only if the two are different files.
    const bool stays = xrefs.GetResolvedUrl(path, folders, found)
                           ? found == former || HaveSameContent(former, found)
                           : IsMissing(former) && !GetFileFolder(folders).IsEmpty();
    if (!stays)
        path = former;
    return !stays;
}

/// Leads a full path to the equal file at the same relative path from the new folder, if there is one.
bool ReplaceByCopy(KString& path, const KString& formerFolder, const KString& folder)
{
    if (GetIsRelativePath(path))
        return false;
    // With "/p/" as former and "/q/" as new folder, "/p/tex/a.png" is looked for at
    // "/q/tex/a.png". The contents are described last, after the cheaper tests.
    const KString copy = MakeFullPath(folder, GetRelativeFilePath(formerFolder, path));
    if (copy == path || !FileExist(copy) || DescribeContent(copy) != DescribeContent(path))
        return false;
    path = copy;
    return true;
}

} // namespace

KString GetFileFolder(const KFolders& folders)
{
    // Takes the first folder that doesn't end with ".qmd/": "/p/a.qmd/" and "/p/" give "/p/". If
    // there is none, the result is empty.
    const auto found = std::ranges::find_if(
        folders, [](const KString& folder) { return !folder.View().ends_with(".qmd/"); });
    return found == folders.end() ? KString() : *found;
}

void ChangeFileNames(KNyxObject& object, const std::function<bool(KString& name)>& change)
{
    ForEachText(object, eAllPaths, [&](KString& text) { return ReplacePaths(text, change); });
}

std::map<KString, KString> KeepFiles(KNyxObject& object, const KFolders& formerFolders,
                                     const KFolders& folders)
{
    std::map<KString, KString> formerTexts;
    const KNyxXRefManager& xrefs = object.GetNyxSdkManager()->GetXRefManager();
    ForEachText(object, eAllPaths, [&](KString& text) {
        const KString former = text;
        const bool isChanged =
            ReplacePaths(text, [&](KString& path) { return KeepFile(path, xrefs, formerFolders, folders); });
        // The key is the whole text, not a single path. If two texts become equal, the first
        // former one is kept.
        if (isChanged)
            formerTexts.emplace(text, former);
        return isChanged;
    });
    return formerTexts;
}

void RevertNames(KNyxObject& object, const std::map<KString, KString>& formerTexts)
{
    ForEachText(object, eAllPaths, [&](KString& text) {
        // Finds a text only if it is still exactly as KeepFiles left it. One that was changed
        // since then stays.
        const auto former = formerTexts.find(text);
        if (former == formerTexts.end())
            return false;
        text = KString(former->second);
        return true;
    });
}

KFolders GetFolders(const KNyxObject& object)
{
    // Remembered folders take precedence over those of the document, even if the object has joined
    // one by now.
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras && !extras->mFormerFolders.empty() ? extras->mFormerFolders
                                                     : KNyxXRefManager::GetFolders(object.GetDocument());
}

void RememberFolders(KNyxObject& object)
{
    // Call this while the object is still in its document. Folders that were remembered before are
    // returned by GetFolders and so survive a second call. Without relative paths there is nothing
    // to remember.
    if (HasRelativePaths(object))
        KNyxObjectInternal::Of(object).MakeExtras().mFormerFolders = GetFolders(object);
}

void ForgetFolders(KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(object).mExtras;
    // Without a document the folders stay remembered, as the paths have nothing else to count
    // from.
    if (!extras || extras->mFormerFolders.empty() || !object.GetDocument())
        return;
    // The remembered folders must be gone before GetFolders is called below. It would return them
    // again, and the paths would be compared with their own former place.
    const KFolders formerFolders = std::exchange(extras->mFormerFolders, {});
    KeepFiles(object, formerFolders, GetFolders(object));
}

void KeepFilesOfSource(const KNyxObject& source, KNyxObject& copy)
{
    const KNyxDocument* home = source.GetDocument();
    // In the same document the paths count from the same folders, unless the source inherits some
    // from an original elsewhere. Two objects without a document don't qualify, since each may
    // remember other folders.
    if ((copy.GetDocument() == home && home && !source.IsAReferenceTo()) || !HasRelativePaths(copy))
        return;
    // Relative paths that the source inherits count from the document of its original.
    for (KNyxProperty& property : GetPathProperties(copy)) {
        const KNyxProperty original = source.FindPropertyHierarchical(property.GetHierarchicalName());
        const KNyxDocument* document = original.IsValid() ? KNyxXRefManager::GetHome(original) : home;
        // Paths that count from the source's own document are left to the step after the loop.
        if (document == home)
            continue;
        KString text = property.Get<KString>();
        ReplacePaths(text, [&](KString& path) {
            path = source.GetNyxSdkManager()->GetXRefManager().GetFullUrl(KString(path), document);
            return true;
        });
        // These paths are full now, so KeepFiles leaves them as they are.
        property.Set(text);
    }
    // A copy that has no document yet takes over the folders of its source, and ForgetFolders
    // settles its paths once it has joined one.
    if (copy.GetDocument())
        KeepFiles(copy, GetFolders(source), GetFolders(copy));
    else
        KNyxObjectInternal::Of(copy).MakeExtras().mFormerFolders = GetFolders(source);
}

KKeptFiles::KKeptFiles(KNyxDocument& document)
{
    // Keeps plain pointers, so the documents must outlive this object.
    for (KNyxDocument* next : ListDocuments(document))
        mFolders.emplace_back(next, KNyxXRefManager::GetFolders(next));
}

void KKeptFiles::Keep() const
{
    for (const auto& [document, formerFolders] : mFolders) {
        const KFolders folders = KNyxXRefManager::GetFolders(document);
        // With equal folders each path leads where it did, so the members needn't be visited and
        // no files compared.
        if (folders == formerFolders)
            continue;
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i)
            KeepFiles(*member, formerFolders, folders);
    }
}

void KKeptFiles::NameCopies() const
{
    for (const auto& [document, formerFolders] : mFolders) {
        const KString formerFolder = GetFileFolder(formerFolders);
        const KString folder = GetFileFolder(KNyxXRefManager::GetFolders(document));
        // Without a former file there is no folder to take the relative path from, and in the same
        // folder each copy would be the file itself.
        if (formerFolder.IsEmpty() || formerFolder == folder)
            continue;
        auto replace = [&](KString& path) { return ReplaceByCopy(path, formerFolder, folder); };
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i)
            ForEachText(*member, eFullPaths, [&](KString& text) { return ReplacePaths(text, replace); });
    }
}

KNewMediaFolder::KNewMediaFolder(KNyxDocument& document, const KString& folder)
{
    for (const KNyxDocument* next : ListDocuments(document)) {
        if (KNyxDocumentInfo* info = next->GetDocumentInfo()) {
            // The former URL must be saved before the next line replaces it. Documents without an
            // info are passed over.
            mFormer.emplace_back(info, info->DocumentEmbeddedUrl.Get());
            info->DocumentEmbeddedUrl.Set(nyxURI(folder));
        }
    }
}

KNewMediaFolder::~KNewMediaFolder()
{
    for (const auto& [info, url] : mFormer) {
        // The pointer is weak and becomes null if the info was destroyed in the meantime. After
        // Keep the list is empty, so nothing is put back.
        if (info)
            info->DocumentEmbeddedUrl.Set(url);
    }
}

} // namespace nyxsdk_cm_infra
