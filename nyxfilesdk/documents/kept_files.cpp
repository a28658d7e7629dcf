#include "nyxfilesdk/documents/kept_files.h"

#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/embedded_media.h"
#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/scene/shading/texture.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

/// Calls the function with each text of the object's own that names files, with "|" between them, and stores
/// what it changes.
template <class Function>
void ForEachText(KNyxObject& object, Function function)
{
    auto update = [&](KString text, auto store) {
        if (!text.IsEmpty() && function(text))
            store(text);
    };
    for (KNyxProperty property : KNyxXRefManager::GetUrlProperties(object))
        update(property.Get<KString>(), [&](const KString& text) { property.Set(text); });
    if (auto* texture = KNyxCast<KNyxTexture>(&object)) {
        update(texture->GetFileName(), [&](const KString& text) {
            texture->HasOwnFileName() ? void(texture->SetFileName(text)) : texture->FollowVideo(text);
        });
    } else if (auto* light = KNyxCast<KNyxLight>(&object)) {
        update(light->FileName.Get(), [&](const KString& text) { light->FileName.Set(text); });
    }
}

/// Calls the function with each relative name in the text, and returns whether it has changed any.
template <class Function>
bool ReplaceNames(KString& text, Function function)
{
    std::vector<KString> names = KNyxXRefManager::SplitUrls(text);
    bool isChanged = false;
    for (KString& name : names) {
        if (name.Find("://") < 0 && GetIsRelativePath(name))
            isChanged |= function(name);
    }
    if (isChanged)
        text = KNyxXRefManager::JoinUrls(names);
    return isChanged;
}

/// Writers look for the relative name of a picture that is missing under its full one.
bool NeedsRelativeName(const KNyxTexture& texture)
{
    const KString name = texture.GetFileName();
    platform::KFileStatus status;
    return !name.IsEmpty() && !GetIsRelativePath(name) && GetIsRelativePath(texture.GetRelativeFileName()) &&
           !platform::GetStatus(name, status);
}

/// Where a missing file would be: beside that of the document, not among the media from inside it. Empty for
/// a document without a place.
KString GetPlaceOfMissing(const std::vector<KString>& folders)
{
    const auto place = std::ranges::find_if(
        folders, [](const KString& folder) { return !folder.View().ends_with(".qmd/"); });
    return place == folders.end() ? KString() : *place;
}

bool IsSameFile(const KString& path, const KString& other)
{
    return path == other || HaveSameContent(path, other);
}

/// The next object that this one may have the name of a file from: its original or, where that differs in
/// nothing from its own, one further on.
KNyxObject* GetNextNaming(const KNyxObject& object)
{
    // These name files beside their properties.
    if (object.Is(KNyxTexture::ClassId) || object.Is(KNyxVideo::ClassId) || object.Is(KNyxLight::ClassId))
        return object.GetReferenceTo();
    const KNyxPropertyPage* page = object.GetPropertyHandle().GetPage()->GetNextToInherit();
    return page ? static_cast<KNyxObject*>(page->GetDataPtr()) : nullptr;
}

/// Null for all but copies that have joined no document.
const KKeptFiles* GetFilesOfSource(const KNyxObject& object)
{
    const auto& extras = KNyxObjectInternal::Of(const_cast<KNyxObject&>(object)).mExtras;
    return extras ? extras->mFilesOfSource.get() : nullptr;
}

} // namespace

const std::vector<KString>& KKeptFiles::KFolders::Get(const KNyxDocument* document)
{
    if (mDocument != document) {
        mDocument = document;
        mFolders = KNyxXRefManager::GetFolders(document);
    }
    return mFolders;
}

void KKeptFiles::Note(const KNyxObject& object)
{
    if (object.GetDocument()) {
        NoteFiles(object);
    } else if (const KKeptFiles* files = GetFilesOfSource(object)) {
        mFiles.insert(files->mFiles.begin(), files->mFiles.end());
    }
}

void KKeptFiles::NoteFiles(const KNyxObject& object)
{
    const KNyxXRefManager& xrefs = object.GetNyxSdkManager()->GetXRefManager();
    auto* holder = const_cast<KNyxObject*>(&object);
    auto note = [&](const KString& name) {
        const auto [file, isNew] = mFiles.try_emplace(name);
        KString path;
        if (!isNew)
            return false;
        const std::vector<KString>& folders = mFormerFolders.Get(holder->GetDocument());
        if (xrefs.GetResolvedUrl(name, folders, path))
            file->second = path;
        else if (const KString place = GetPlaceOfMissing(folders);
                 mReason != eDocumentMoves && !place.IsEmpty())
            file->second = KFullPath(MakeFullPathNoClean(place, name));
        return false;
    };
    // A copy gets what an instance inherits as its own.
    for (; holder; holder = GetNextNaming(*holder)) {
        ForEachText(*holder, [&](KString& text) { return ReplaceNames(text, note); });
        if (const auto* texture = KNyxCast<KNyxTexture>(holder); texture && NeedsRelativeName(*texture)) {
            KString name = texture->GetRelativeFileName();
            ReplaceNames(name, note);
        }
    }
}

void KKeptFiles::HandOver(const KNyxObject& source, KNyxObject& copy)
{
    HandOverMedia(source, copy);
    const KNyxDocument* document = copy.GetDocument();
    if (document && document == source.GetDocument())
        return;
    KKeptFiles files;
    files.Note(source);
    if (document)
        files.Correct(copy);
    else
        std::move(files).LeaveWith(copy);
}

void KKeptFiles::Remember(KNyxObject& object)
{
    KKeptFiles files;
    files.Note(object);
    std::move(files).LeaveWith(object);
}

void KKeptFiles::LeaveWith(KNyxObject& object) &&
{
    if (!mFiles.empty())
        KNyxObjectInternal::Of(object).MakeExtras().mFilesOfSource =
            std::make_shared<const KKeptFiles>(std::move(*this));
}

void KKeptFiles::Settle(KNyxObject& object)
{
    if (GetFilesOfSource(object) && object.GetDocument())
        std::exchange(KNyxObjectInternal::Of(object).mExtras->mFilesOfSource, nullptr)->Correct(object);
}

void KKeptFiles::HandOverToInstances(const KNyxObject& original)
{
    if (original.GetReferencedByCount() == 0)
        return;
    if (const auto* texture = KNyxCast<KNyxTexture>(&original))
        texture->LeavePictureToInstances();
    const KNyxXRefManager& xrefs = original.GetNyxSdkManager()->GetXRefManager();
    for (const KNyxProperty& property : KNyxXRefManager::GetUrlProperties(original)) {
        KString text = property.Get<KString>();
        const bool isChanged = ReplaceNames(text, [&](KString& name) {
            return xrefs.GetResolvedUrl(KString(name), original.GetDocument(), name);
        });
        for (int i = 0; isChanged && i < original.GetReferencedByCount(); ++i) {
            const KNyxObject& instance = *original.GetReferencedBy(i);
            KNyxProperty inherited(KNyxPropertyHandle(instance.GetPropertyHandle().GetPage(),
                                                      property.GetPropertyHandle().GetId()));
            if (KNyxXRefManager::GetHolder(inherited) == &original)
                inherited.Set(text);
        }
    }
}

KString KKeptFiles::FindForCopy(const KNyxObject& copy, const KString& name)
{
    const KKeptFiles* files = GetFilesOfSource(copy);
    const auto file = files ? files->mFiles.find(name) : std::map<KString, KString>::const_iterator();
    return files && file != files->mFiles.end() ? file->second : KString();
}

bool KKeptFiles::LeadsElsewhere(const KString& name, const KString& file, const KNyxObject& object) const
{
    const KNyxDocument* document = object.GetDocument();
    KString path;
    platform::KFileStatus status;
    if (!object.GetNyxSdkManager()->GetXRefManager().GetResolvedUrl(name, mFolders.Get(document), path))
        return platform::GetStatus(file, status);
    if (!IsSameFile(file, path))
        return true;
    // A former place of the document is none for an object that comes from elsewhere, nor for a name that
    // counts from the media folder of its former file.
    const bool isOfMedia = GetNameInMediaFolder(name).IsEmpty() && !GetNameInMediaFolder(file).IsEmpty();
    auto isBehind = [&](const KString& folder) {
        return KFullPath(MakeFullPathNoClean(folder, name)) == path;
    };
    using Manager = KNyxXRefManager;
    return (mReason == eObjectMoves || isOfMedia) &&
           std::ranges::any_of(Manager::GetFolders(document, Manager::eFormer), isBehind) &&
           std::ranges::none_of(Manager::GetFolders(document, Manager::ePresent), isBehind);
}

std::map<KString, KString> KKeptFiles::Correct(KNyxObject& object) const
{
    std::map<KString, KString> changes;
    if (mFiles.empty())
        return changes;
    ForEachText(object, [&](KString& text) {
        const KString former = text;
        const bool isChanged = ReplaceNames(text, [&](KString& name) {
            const auto file = mFiles.find(name);
            const bool leadsElsewhere =
                file != mFiles.end() && !file->second.IsEmpty() && LeadsElsewhere(name, file->second, object);
            if (leadsElsewhere)
                name = file->second;
            return leadsElsewhere;
        });
        if (isChanged)
            changes.emplace(text, former);
        return isChanged;
    });
    auto* texture = KNyxCast<KNyxTexture>(&object);
    const KString name = texture ? texture->GetRelativeFileName() : KString();
    // To ask for each missing picture where its name leads takes long, and a level gets many files.
    if (const auto file = mFiles.find(name);
        file != mFiles.end() && !file->second.IsEmpty() && NeedsRelativeName(*texture) &&
        (mReason == eFileIsAdded || LeadsElsewhere(name, file->second, object)))
        texture->SetRelativeFileName(file->second);
    return changes;
}

void KKeptFiles::Revert(KNyxObject& object, const std::map<KString, KString>& changes)
{
    ForEachText(object, [&](KString& text) {
        const auto change = changes.find(text);
        if (change == changes.end())
            return false;
        text = KString(change->second);
        return true;
    });
}

std::set<KString> KKeptFiles::Rename(KNyxObject& object, const std::map<KString, KString>& names)
{
    std::set<KString> newNames;
    ForEachText(object, [&](KString& text) {
        std::vector<KString> urls = KNyxXRefManager::SplitUrls(text);
        bool isChanged = false;
        for (KString& url : urls) {
            const auto renamed = names.find(KCleanPath(url));
            if (renamed == names.end())
                continue;
            url = renamed->second;
            newNames.insert(url);
            isChanged = true;
        }
        if (isChanged)
            text = KNyxXRefManager::JoinUrls(urls);
        return isChanged;
    });
    return newNames;
}

KKeptFilesOfMembers::KKeptFilesOfMembers(KNyxDocument& document, KKeptFiles::EReason reason)
    : mDocument(document)
{
    document.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        // Few objects name a file, and to ask each for its document takes long.
        bool namesAny = GetNextNaming(member);
        ForEachText(member, [&](KString&) {
            namesAny = true;
            return false;
        });
        if (namesAny)
            mFiles.try_emplace(GetPlace(member), reason).first->second.NoteFiles(member);
    });
}

KKeptFilesOfMembers::KPlace KKeptFilesOfMembers::GetPlace(const KNyxObject& member)
{
    return {member.GetDocument(), member.GetReferenceTo()};
}

void KKeptFilesOfMembers::Correct() const
{
    if (std::ranges::all_of(mFiles, [](const auto& files) { return files.second.mFiles.empty(); }))
        return;
    mDocument.ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        if (const auto files = mFiles.find(GetPlace(member)); files != mFiles.end())
            files->second.Correct(member);
    });
}

void NoteFormerPlaces(KNyxDocumentInfo& info)
{
    std::vector<KString> folders;
    for (const KString& file : info.GetFileNames())
        folders.push_back(KFullPath(ExtractDirectoryFromFilePath(file)));
    if (folders.empty())
        folders.push_back(platform::GetCurrentFolder());
    for (const KString& folder : info.GetFormerFolders()) {
        if (std::ranges::find(folders, folder) == folders.end())
            folders.push_back(folder);
    }
    info.SetFormerFolders(std::move(folders));
}

KFilesOfOthers::KFilesOfOthers(KNyxDocument& document) : mDocument(&document) {}

bool KFilesOfOthers::Contains(const KString& path)
{
    if (!mOthers)
        ListOthers();
    const std::string_view full = path.View();
    auto looksThere = [&](const KString& folder) {
        return folder.View().ends_with(".qmd/") && full.starts_with(folder.View());
    };
    // To list all names takes long. Few documents look into the media folder of another file.
    if (!mPaths && !FileExist(path) && std::ranges::none_of(*mOthers, [&](const KOther& other) {
            return std::ranges::any_of(other.folders, looksThere);
        }))
        return false;
    if (!mPaths)
        ListPaths();
    return mPaths->contains(KFullPath(path));
}

void KFilesOfOthers::ListOthers()
{
    mOthers.emplace();
    const std::vector<KNyxDocument*> own =
        mDocument ? ListDocuments(*mDocument) : std::vector<KNyxDocument*>();
    const KNyxSdkManager* manager = mDocument ? mDocument->GetNyxSdkManager() : nullptr;
    for (int i = 0; auto* other = KNyxGetManagerSrc<KNyxDocument>(manager, i); ++i) {
        if (std::ranges::find(own, other) == own.end())
            mOthers->push_back({other, KNyxXRefManager::GetFolders(other)});
    }
}

void KFilesOfOthers::ListPaths()
{
    mPaths.emplace();
    for (const KOther& other : *mOthers) {
        auto list = [&](const KString& text) {
            for (const KString& name : KNyxXRefManager::SplitUrls(text)) {
                bool isFound = !GetIsRelativePath(name);
                if (isFound)
                    mPaths->insert(KFullPath(name));
                for (size_t i = 0; !isFound && i < other.folders.size(); ++i) {
                    const KString path = KFullPath(MakeFullPathNoClean(other.folders[i], name));
                    mPaths->insert(path);
                    isFound = FileExist(path);
                }
            }
            return false;
        };
        for (int i = 0; KNyxObject* member = other.document ? other.document->GetMember(i) : nullptr; ++i)
            ForEachText(*member, list);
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
