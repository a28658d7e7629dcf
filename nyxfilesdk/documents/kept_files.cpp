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

/// Whether the relative name beside this one is what leads to the file.
bool LeadsNowhere(const KString& name)
{
    platform::KFileStatus status;
    return name.IsEmpty() || (!GetIsRelativePath(name) && !platform::GetStatus(name, status));
}

/// Those of the object's own that name files.
std::vector<KNyxProperty> GetNamingProperties(const KNyxObject& object)
{
    std::vector<KNyxProperty> properties = KNyxXRefManager::GetUrlProperties(object);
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

enum ENames { eAllNames, eFullNames };

/// Calls the function with each text of the object's own that names files, with "|" between them, and stores
/// what it changes.
template <class Function>
void ForEachText(KNyxObject& object, Function function, ENames names = eAllNames)
{
    auto update = [&](KString text, auto store) {
        if (!text.IsEmpty() && function(text))
            store(text);
    };
    for (KNyxProperty& property : GetNamingProperties(object))
        update(property.Get<KString>(), [&](const KString& text) { property.Set(text); });
    auto updateRelativeName = [&](auto& user) {
        if (names == eAllNames && LeadsNowhere(user.GetFileName()))
            update(user.GetRelativeFileName(), [&](const KString& text) { user.SetRelativeFileName(text); });
    };
    if (auto* texture = KNyxCast<KNyxTexture>(&object); texture && texture->HasOwnPicture()) {
        update(texture->GetFileName(), [&](const KString& text) {
            texture->HasOwnFileName() ? void(texture->SetFileName(text)) : texture->FollowVideo(text);
        });
        updateRelativeName(*texture);
    } else if (auto* video = KNyxCast<KNyxVideo>(&object);
               video && KNyxXRefManager::GetHolder(video->Path) == video) {
        updateRelativeName(*video);
    }
}

/// Calls the function with each name in the text, and returns whether it has changed any.
template <class Function>
bool ReplaceNames(KString& text, Function function)
{
    std::vector<KString> names = KNyxXRefManager::SplitUrls(text);
    bool isChanged = false;
    for (KString& name : names)
        isChanged |= function(name);
    if (isChanged)
        text = KNyxXRefManager::JoinUrls(names);
    return isChanged;
}

bool HasRelativeNames(const KNyxObject& object)
{
    bool hasAny = false;
    ChangeFileNames(const_cast<KNyxObject&>(object), [&](const KString& name) {
        hasAny |= GetIsRelativePath(name);
        return false;
    });
    return hasAny;
}

/// Returns whether the name has changed.
bool KeepFile(KString& name, const KNyxXRefManager& xrefs, const KFolders& formerFolders,
              const KFolders& folders)
{
    const KString own = xrefs.GetFullUrl(name, formerFolders);
    if (own == name) // or a missing file of a new scene, which a program may save beside its pictures
        return false;
    KString found;
    const bool isThere = xrefs.GetResolvedUrl(name, folders, found);
    if (isThere ? own == found || HaveSameContent(own, found)
                : LeadsNowhere(own) && !GetPlace(folders).IsEmpty())
        return false;
    name = own;
    return true;
}

/// Names an equal file that lies at the same way from the new place.
bool NameCopy(KString& name, const KString& formerPlace, const KString& place)
{
    if (GetIsRelativePath(name))
        return false;
    const KString copy = MakeFullPath(place, GetRelativeFilePath(formerPlace, name));
    if (copy == name || !FileExist(copy) || DescribeContent(copy) != DescribeContent(name))
        return false;
    name = copy;
    return true;
}

} // namespace

KString GetPlace(const KFolders& folders)
{
    const auto place = std::ranges::find_if(
        folders, [](const KString& folder) { return !folder.View().ends_with(".qmd/"); });
    return place == folders.end() ? KString() : *place;
}

void ChangeFileNames(KNyxObject& object, const std::function<bool(KString& name)>& change)
{
    ForEachText(object, [&](KString& text) { return ReplaceNames(text, change); });
}

std::map<KString, KString> KeepFiles(KNyxObject& object, const KFolders& formerFolders,
                                     const KFolders& folders)
{
    std::map<KString, KString> formerTexts;
    const KNyxXRefManager& xrefs = object.GetNyxSdkManager()->GetXRefManager();
    ForEachText(object, [&](KString& text) {
        const KString former = text;
        const bool isChanged =
            ReplaceNames(text, [&](KString& name) { return KeepFile(name, xrefs, formerFolders, folders); });
        if (isChanged)
            formerTexts.emplace(text, former);
        return isChanged;
    });
    return formerTexts;
}

void RevertNames(KNyxObject& object, const std::map<KString, KString>& formerTexts)
{
    ForEachText(object, [&](KString& text) {
        const auto former = formerTexts.find(text);
        if (former == formerTexts.end())
            return false;
        text = KString(former->second);
        return true;
    });
}

KFolders GetFolders(const KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras && !extras->mFormerFolders.empty() ? extras->mFormerFolders
                                                     : KNyxXRefManager::GetFolders(object.GetDocument());
}

void RememberFolders(KNyxObject& object)
{
    if (HasRelativeNames(object))
        KNyxObjectInternal::Of(object).MakeExtras().mFormerFolders = GetFolders(object);
}

void ForgetFolders(KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(object).mExtras;
    if (!extras || extras->mFormerFolders.empty() || !object.GetDocument())
        return;
    const KFolders formerFolders = std::exchange(extras->mFormerFolders, {});
    KeepFiles(object, formerFolders, GetFolders(object));
}

void KeepFilesOfSource(const KNyxObject& source, KNyxObject& copy)
{
    const KNyxDocument* home = source.GetDocument();
    if ((copy.GetDocument() == home && home && !source.IsAReferenceTo()) || !HasRelativeNames(copy))
        return;
    // What the source inherits counts from elsewhere.
    for (KNyxProperty& property : GetNamingProperties(copy)) {
        const KNyxProperty original = source.FindPropertyHierarchical(property.GetHierarchicalName());
        const KNyxDocument* place = original.IsValid() ? KNyxXRefManager::GetHome(original) : home;
        if (place == home)
            continue;
        KString text = property.Get<KString>();
        ReplaceNames(text, [&](KString& name) {
            name = source.GetNyxSdkManager()->GetXRefManager().GetFullUrl(KString(name), place);
            return true;
        });
        property.Set(text);
    }
    if (copy.GetDocument())
        KeepFiles(copy, GetFolders(source), GetFolders(copy));
    else
        KNyxObjectInternal::Of(copy).MakeExtras().mFormerFolders = GetFolders(source);
}

KKeptFiles::KKeptFiles(KNyxDocument& document)
{
    for (KNyxDocument* next : ListDocuments(document))
        mFolders.emplace_back(next, KNyxXRefManager::GetFolders(next));
}

void KKeptFiles::Keep() const
{
    for (const auto& [document, formerFolders] : mFolders) {
        const KFolders folders = KNyxXRefManager::GetFolders(document);
        if (folders == formerFolders)
            continue;
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i)
            KeepFiles(*member, formerFolders, folders);
    }
}

void KKeptFiles::NameCopies() const
{
    for (const auto& [document, formerFolders] : mFolders) {
        const KString formerPlace = GetPlace(formerFolders);
        const KString place = GetPlace(KNyxXRefManager::GetFolders(document));
        if (formerPlace.IsEmpty() || formerPlace == place)
            continue;
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i)
            ForEachText(
                *member,
                [&](KString& text) {
                    return ReplaceNames(text,
                                        [&](KString& name) { return NameCopy(name, formerPlace, place); });
                },
                eFullNames);
    }
}

KNewMediaFolder::KNewMediaFolder(KNyxDocument& document, const KString& folder)
{
    for (const KNyxDocument* next : ListDocuments(document)) {
        if (KNyxDocumentInfo* info = next->GetDocumentInfo()) {
            mFormer.emplace_back(info, info->DocumentEmbeddedUrl.Get());
            info->DocumentEmbeddedUrl.Set(nyxURI(folder));
        }
    }
}

KNewMediaFolder::~KNewMediaFolder()
{
    for (const auto& [info, url] : mFormer) {
        if (info)
            info->DocumentEmbeddedUrl.Set(url);
    }
}

} // namespace nyxsdk_cm_infra
