/*
 * Rewrites file references in two passes: the objects of a walk are first scanned for the files
 * and names that must be kept, then their properties are processed one by one. A URL goes through
 * KWalk::Resolve to a source path, through Gather to a name in OutputDirectory and through Copy to
 * the disk, and the joined names go back into the property. Files are told apart by device and
 * index, so two spellings of one path count as one file. The KWalk lasts from the begin to the end
 * of a collection, while mSources and the tracked old values outlive it for later walks and for
 * RevertPropertyChanges.
 */
#include "nyxfilesdk/utilities/xref_copy.h"

#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/media_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/scene/attributes/light.h"
#include "nyxfilesdk/utilities/images/document_videos.h"
#include "nyxfilesdk/utilities/images/video.h"

// Copies the files that a document refers to into another folder. All names are collected first, so that no
// copy replaces a file that is still to be copied, or is taken for it.

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxProcessorXRefCopy)
NYX_REGISTER_CLASS(KNyxProcessorXRefCopyUserLibrary)

namespace
{

using Copier = KNyxProcessorXRefCopy;
using UserCopier = KNyxProcessorXRefCopyUserLibrary;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&Copier::OutputDirectory>,        "OutputDirectory",        &DTString, ""},
    {PropertyMember<&Copier::UpdateProperties>,       "UpdateProperties",       &DTBool,   true},
    {PropertyMember<&Copier::TrackUpdatedProperties>, "TrackUpdatedProperties", &DTBool,   false},
    {PropertyMember<&Copier::ForceCopy>,              "ForceCopy",              &DTBool,   true},
    {PropertyMember<&Copier::CopyFileTimes>,          "CopyFileTimes",          &DTBool,   true},
};
// These rows come on top of kProperties, which the base class applies first. With the defaults a
// relative URL is copied unless it belongs to a system library, and absolute URLs stay as they
// are.
constexpr KNyxPropertyRow kUserProperties[] = {
    {PropertyMember<&UserCopier::CopyAllAssets>,         "CopyAllAssets",         &DTBool, false},
    {PropertyMember<&UserCopier::CopyExternalAssets>,    "CopyExternalAssets",    &DTBool, true},
    {PropertyMember<&UserCopier::CopyAbsoluteUrlAssets>, "CopyAbsoluteUrlAssets", &DTBool, false},
};
// clang-format on

constexpr int kLastVariant = 10;

/// The same for all names of one file; zeros when there is none.
using KFileId = std::pair<uint64_t, uint64_t>;

// A path without a status gives {0, 0}, so two missing files compare equal. Where a file has to
// exist, the caller compares with KFileId() as well.
KFileId GetFileId(const char* path)
{
    platform::KFileStatus status;
    return platform::GetStatus(path, status) ? KFileId(status.mDevice, status.mIndex) : KFileId();
}

KString WithSlashes(KString path)
{
    path.ReplaceAll('\\', '/');
    return path;
}

// "Maps\A.png" and "maps/a.png" share the key "maps/a.png". Names that differ in case alone
// therefore collide, whatever the file system thinks of them.
KString GetKey(const KString& path) { return WithSlashes(path).Lower(); }

bool IsSystemLibrary(KNyxDocument* document)
{
    const KNyxLibrary* library = KNyxCast<KNyxLibrary>(document);
    return library && library->IsSystemLibrary();
}

/// Those of the document's files, also beside its former places, where they had the same names.
std::vector<KString> ListMediaFolders(const KNyxDocument* document)
{
    const std::vector<KString> folders = KNyxXRefManager::GetFolders(document);
    std::vector<KString> result;
    for (const KString& media : folders) {
        if (!media.View().ends_with(".qmd/"))
            continue;
        result.push_back(media);
        // For "/a/scene.qmd/" the closing slash is cut off so that "scene.qmd" is the file name,
        // and then each listed folder gets "scene.qmd/" behind it. A folder may come up twice,
        // which does no harm in a list that is just searched.
        const KString name = ExtractFileName(media.Left(media.GetLen() - 1), true) + "/";
        for (const KString& folder : folders)
            result.push_back(MakeFullPathNoClean(folder, name));
    }
    return result;
}

} // namespace

/// What is found out once in a walk.
struct KNyxProcessorXRefCopy::KWalk
{
    using KUrl = std::pair<const KNyxDocument*, KString>;
    // The copy stays empty after a failure, so the next property with the same URL tries again.
    struct KSource
    {
        KString path; // empty when the URL leads nowhere
        KString copy;
    };

    // One search per home and URL; a failure is remembered as an empty path. The home belongs to
    // the key because the same relative URL can lead to different files from different documents.
    // A file that MayGoAlong refuses is treated like a missing one. The reference stays valid
    // while more sources are added, as std::map doesn't move its entries.
    KSource& Resolve(const KNyxProperty& property, const KString& url)
    {
        const auto [place, isNew] = sources.try_emplace({KNyxXRefManager::GetHome(property), url});
        const KNyxXRefManager& xrefs = property.GetNyxObject()->GetNyxSdkManager()->GetXRefManager();
        if (KString path; isNew && xrefs.GetResolvedUrl(url, place->first.first, path) &&
                          MayGoAlong(*property.GetNyxObject(), path)) {
            place->second.path = path;
            // IsTaken looks here before it lets a copy replace a file that is already in the
            // output folder.
            named.insert(GetFileId(path));
        }
        return place->second;
    }

    /// Where a former save has put the file into a media folder of the document's own. Empty for others.
    KString GetPlace(const KString& path) const
    {
        // The folders end with a slash, so "/a/scene.qmd/" doesn't match "/a/scene.qmd2/wood.png".
        const bool isOwn = std::ranges::any_of(
            mediaFolders, [&](const KString& folder) { return path.View().starts_with(folder.View()); });
        return isOwn ? GetNameInMediaFolder(path) : KString();
    }

    std::map<KUrl, KSource> sources;
    std::map<KUrl, bool> isNearDocument;
    // An empty name marks a copy that failed, which Gather tries once more.
    std::map<KFileId, KString> copies; // by their sources
    std::set<KFileId> named;           // by any URL
    std::set<KString> keptNames;       // relative URLs that stay as they are
    std::map<KString, KFileId> places; // of files with relative names, or in the document's media folder
    std::vector<KString> mediaFolders; // the document's own
    std::vector<KString> otherFolders; // where the document's relative names may lead to as well
    KUniqueMediaNames names;
    // Set when the folder belongs to a document already. Files there that no URL names then keep
    // their names too, unless a source has the same content.
    bool keepsAllFiles = false;
};

KNyxProcessorXRefCopy& KNyxProcessorXRefCopy::operator=(const KNyxProcessorXRefCopy& other)
{
    // Just the properties go over. The handler for missing URLs, the tracked values and the list
    // of copies made stay those of this object.
    if (this != &other) {
        KNyxObject::operator=(other);
        CopyPropertiesFrom(other);
    }
    return *this;
}

bool KNyxProcessorXRefCopy::ConstructProperties(bool forceSet)
{
    KNyxProcessor::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxObject* KNyxProcessorXRefCopy::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

// Without a folder it returns false before a walk is set up, and nothing has been noted. The
// result of MakeFolder isn't used, since the test behind it also covers a folder that was there
// before.
bool KNyxProcessorXRefCopy::internal_ProcessCollectionBegin(KNyxCollection* collection)
{
    const KString folder = OutputDirectory.Get();
    platform::MakeFolder(folder);
    if (!KDirectoryExist(folder))
        return false;
    // Left over from an earlier walk, these ids would make ProcessPathProperty skip instances that
    // still need their files copied.
    mRewrittenOriginals.clear();
    mWalk = std::make_shared<KWalk>();
    mWalk->mediaFolders = ListMediaFolders(KNyxCast<KNyxDocument>(collection));
    // For "/out/scene.qmd" this adds "/out/". A copy named "wood.png" would be hidden by a
    // different "/out/wood.png", so LeadsElsewhere rejects that name.
    if (TestFileExtension(folder, "qmd")) // the media folder of a file, beside which names lead first
        mWalk->otherFolders.push_back(ExtractDirectory(KFullPath(folder)));
    collection->ForEachHeld<KNyxDocument>([&](const KNyxObject& member) { NoteFilesOf(member); });
    return true;
}

/// The documents inside are stored with the collection, and so are their files.
bool KNyxProcessorXRefCopy::internal_ProcessCollectionEnd(KNyxCollection* collection)
{
    // Takes the objects that are held but are no direct members. The list is complete before the
    // first property changes, so no traversal is under way while values are set.
    std::vector<KNyxObject*> objects;
    collection->ForEachHeld<KNyxDocument>([&](KNyxObject& member) {
        if (!collection->IsMember(&member))
            objects.push_back(&member);
    });
    for (KNyxObject* object : objects)
        internal_ProcessObject(object);
    // From here on a lone ProcessPathProperty works with a short-lived walk of its own.
    mWalk.reset();
    return true;
}

void KNyxProcessorXRefCopy::AddFilesOf(std::span<KNyxObject* const> objects, const KNyxDocument& owner)
{
    mWalk = std::make_shared<KWalk>();
    mWalk->mediaFolders = ListMediaFolders(&owner);
    mWalk->otherFolders = KNyxXRefManager::GetFolders(&owner);
    // Stricter than the walk of a collection: the folder already has files of the owner, and names
    // are checked against all the folders that the owner lists.
    mWalk->keepsAllFiles = true;
    for (const KNyxObject* object : objects)
        NoteFilesOf(*object);
    for (KNyxObject* object : objects)
        internal_ProcessObject(object);
    mWalk.reset();
}

/// Comes before the first copy, which might else replace one of these files, or be taken for it.
void KNyxProcessorXRefCopy::NoteFilesOf(const KNyxObject& object)
{
    for (KNyxProperty p = object.GetFirstProperty(); p.IsValid(); p = object.GetNextProperty(p)) {
        if (p.GetPropertyDataType() != DTXRefUri)
            continue;
        const bool isCopied = ValidPropertyForXRefCopy(const_cast<KNyxObject*>(&object), p);
        for (const KString& url : KNyxXRefManager::GetUrls(p)) {
            // Resolved for properties that aren't copied as well, because this puts their files
            // into the named set and so keeps copies from replacing them.
            const KString& path = mWalk->Resolve(p, url).path;
            // Such a URL is still in the document afterwards, and a copy of that name would be
            // taken for its file.
            if (!isCopied && GetIsRelativePath(url))
                mWalk->keptNames.insert(GetKey(url));
            // Reserves the place in a media folder and the relative name for the file that has
            // them now. The first one wins, as try_emplace leaves an existing entry: when two
            // documents mean different files by "a.png", the second file gets another name.
            for (const KString& name : {mWalk->GetPlace(path), GetIsRelativePath(url) ? url : KString()}) {
                if (isCopied && !path.IsEmpty() && !name.IsEmpty())
                    mWalk->places.try_emplace(GetKey(name), GetFileId(path));
            }
        }
    }
}

// A failed copy doesn't show in the result, which is true in all cases. Copy sends a message, and
// the property keeps its old URL.
bool KNyxProcessorXRefCopy::internal_ProcessObject(KNyxObject* object)
{
    if (!object)
        return true;
    for (KNyxProperty p = object->GetFirstProperty(); p.IsValid(); p = object->GetNextProperty(p)) {
        if (ValidPropertyForXRefCopy(object, p))
            ProcessPathProperty(p);
    }
    return true;
}

bool KNyxProcessorXRefCopy::ValidPropertyForXRefCopy(KNyxObject*, KNyxProperty& property) const
{
    // The type is tested first, so that Get<nyxURI> is asked of URL properties alone. Values that
    // name no file are left out.
    return property.GetPropertyDataType() == DTXRefUri &&
           !property.Get<nyxURI>().ConvertToFileName().IsEmpty();
}

// URLs are replaced one by one, so a list may end up with copies beside names that stayed. When
// UpdateProperties is off, the files are copied all the same and only the rewriting is left out.
bool KNyxProcessorXRefCopy::ProcessPathProperty(KNyxProperty& property)
{
    KNyxObject* owner = property.IsValid() ? property.GetNyxObject() : nullptr;
    if (!owner)
        return true;
    // What an instance inherits may name the copies already.
    const int id = property.GetPropertyHandle().GetId();
    const KNyxObject* holder = KNyxXRefManager::GetHolder(property);
    // Else the name of a copy would be taken for a source URL and looked up once more.
    if (holder != owner && mRewrittenOriginals.contains({holder->GetUniqueID(), id}))
        return true;

    // Outside a walk nothing is known about other properties. A later call still gets the same
    // name for the same file, because IsTaken finds its source in mSources.
    KWalk alone;
    KWalk& walk = mWalk ? *mWalk : alone;
    const KString oldValue = property.Get<KString>();
    std::vector<KString> urls = KNyxXRefManager::GetUrls(property);
    for (KString& url : urls) {
        KWalk::KSource& source = walk.Resolve(property, url);
        if (!source.path.IsEmpty() && source.copy.IsEmpty())
            source.copy = Gather(walk, property, url, source.path);
        if (source.path.IsEmpty() && mMissingUrlHandler)
            mMissingUrlHandler->MissingUrl(url, property);
        if (!source.copy.IsEmpty())
            url = source.copy;
    }
    const KString newValue = KNyxXRefManager::JoinUrls(urls);
    if (!UpdateProperties.Get())
        return true;
    // The lights that show a video name its file as well.
    std::vector<KNyxProperty> changed = {property};
    if (const auto* video = KNyxCast<KNyxVideo>(owner); video && property == video->Path) {
        for (KNyxLight* light : FindLights(*video)) {
            // Compared before the loop below sets a value, as the video's own file name may change
            // with its path.
            if (light->FileName.Get() == video->GetFileName())
                changed.push_back(light->FileName);
        }
    }
    for (KNyxProperty& each : changed) {
        if (TrackUpdatedProperties.Get()) {
            KSet2<KNyxPropertyUpdate>& records = mUpdatedProperties[each.GetNyxObject()];
            if (!records.Empty() && !records.Minimum()->GetValue().mOwner)
                records.Clear(); // they are of an object that had this address before
            // Must come before Set: the record keeps the old value and whether it was inherited,
            // and both may be gone afterwards.
            records.Insert({each, each.Get<KString>()});
        }
        each.Set(newValue);
    }
    // An instance can inherit just from an object that others refer to, and an unchanged value
    // gives it nothing to skip.
    if (newValue != oldValue && owner->GetReferencedByCount() > 0)
        mRewrittenOriginals.emplace(owner->GetUniqueID(), id);
    return true;
}

// Tries three things in turn: the file may lie in the folder already under a fitting name, it may
// have been copied in this walk, or it gets a free name and is copied with its variants.
KString KNyxProcessorXRefCopy::Gather(KWalk& walk, const KNyxProperty& property, const KString& url,
                                      const KString& source)
{
    const KString folder = OutputDirectory.Get();
    const KFileId id = GetFileId(source);
    // Other documents may name what a former save has put into a media folder: it keeps its place there.
    const KString place = walk.GetPlace(source);
    const auto owner = walk.places.find(GetKey(place));
    const bool isInFolder = !GetPathInFolder(folder, url).IsEmpty();
    for (const KString& name : {isInFolder ? url : ExtractFileName(url, true), place}) {
        if (GetFileId(MakeFullPath(folder, name)) == id && !LeadsElsewhere(walk, name, source))
            return name;
    }
    // The former place counts when NoteFilesOf reserved it for this very file. Next comes the
    // whole URL if it stays within the folder, which keeps subfolders such as "maps/", and last
    // the bare file name.
    const KString wanted = owner != walk.places.end() && owner->second == id ? place
                           : isInFolder                                      ? url
                                                                             : ExtractFileName(source, true);
    // The reference has to survive CopyVariants, which adds entries to the same map; std::map
    // allows that.
    KString& copy = walk.copies[id];
    if (copy.IsEmpty()) {
        const KString name =
            walk.names.Make(wanted, [&](const KString& tried) { return IsTaken(walk, tried, source); });
        // When the name leads to the source itself, there is nothing to copy, and replacing a file
        // with itself is avoided.
        copy = GetFileId(MakeFullPath(folder, name)) == id ? name : Copy(property, name, source);
        CopyVariants(walk, property, name, source);
    }
    return copy;
}

/// Whether the document has yet another file of the name.
bool KNyxProcessorXRefCopy::LeadsElsewhere(const KWalk& walk, const KString& name,
                                           const KString& source) const
{
    const KFileId own = GetFileId(MakeFullPath(OutputDirectory.Get(), name)), wanted = GetFileId(source);
    // Not in the way are a missing file, the one at the copy's own target and the source itself.
    return std::ranges::any_of(walk.otherFolders, [&](const KString& folder) {
        const KFileId id = GetFileId(MakeFullPathNoClean(folder, name));
        return id != KFileId() && id != own && id != wanted;
    });
}

bool KNyxProcessorXRefCopy::IsTaken(const KWalk& walk, const KString& name, const KString& source) const
{
    const auto owner = walk.places.find(GetKey(name));
    if (LeadsElsewhere(walk, name, source) ||
        (owner != walk.places.end() && owner->second != GetFileId(source)))
        return true;
    const KString target = MakeFullPath(OutputDirectory.Get(), name);
    const KFileId id = GetFileId(target);
    // A target that this processor made decides the matter here, also from an earlier walk. It is
    // free for the same source, or when the source is that copy, which a rewritten property may
    // name.
    if (const auto made = mSources.find(GetKey(target)); made != mSources.end())
        return GetFileId(made->second) != GetFileId(source) && id != GetFileId(source);
    if (walk.keptNames.contains(GetKey(name)))
        return true;
    if (id == KFileId() || id == GetFileId(source))
        return false;
    // Other files of the folder may be replaced, unless a URL of this walk leads to them or the
    // folder keeps its files.
    return walk.named.contains(id) || (walk.keepsAllFiles && !HaveSameContent(target, source));
}

KString KNyxProcessorXRefCopy::Copy(const KNyxProperty& property, const KString& name, const KString& source)
{
    const KString folder = KFullPath(OutputDirectory.Get());
    // The media folder of a library may have come with it, as a link to files of others.
    KMediaFile file(folder, name, platform::IsLink(folder) ? KMediaFile::eKeep : KMediaFile::eReplace);
    if (!file.CopyFrom(source)) {
        if (KNyxLogMsg* message = KNyxLogMsg::CreateErrorLogMsg(
                "{object}.{property}: Unable to copy copy \"{source}\" to \"{dest}\".")) {
            message->Add("object", property.GetNyxObject()->GetName())
                .Add("property", property.GetHierarchicalName().Buffer())
                .Add("source", source.Buffer())
                .Add("dest", MakeFullPath(folder, name).Buffer());
            EmitMessage(message);
        }
        return KString();
    }
    // ShouldCopyFile compares these times when ForceCopy is off. Without them an unchanged variant
    // would look new.
    if (CopyFileTimes.Get())
        SetFileLastDate(file.GetPath(), GetFileLastDate(source));
    // Filed under the name that the file really got, which may differ from the one asked for.
    mSources[GetKey(MakeFullPath(OutputDirectory.Get(), file.GetName()))] = source;
    // Keeps the spelling of the caller when just the slashes differ: "maps\a.png" stays, though
    // the file is "maps/a.png".
    return file.GetName() == WithSlashes(name) ? name : file.GetName();
}

/// With "maps/2/a.png" come "maps/3/a.png" and so on.
void KNyxProcessorXRefCopy::CopyVariants(KWalk& walk, const KNyxProperty& property, const KString& name,
                                         const KString& source)
{
    // The slash in front lets a number at the very start match too, as in "2/a.png". It is cut off
    // again with Mid(1).
    const KString to = "/" + WithSlashes(name), from = WithSlashes(source);
    for (int first = 1; first < kLastVariant; ++first) {
        const KString marker = KString("/") + first + "/";
        const size_t place = to.View().rfind(marker.View());
        if (place == std::string_view::npos)
            continue;
        // The source must have the same tail from the number on. Otherwise its neighbours don't
        // correspond to the numbers of the new name.
        if (!from.View().ends_with(to.View().substr(place)))
            return;
        const KString rest = to.Mid(place + marker.GetLen());
        // From "/tex/2/a.png" the rest "a.png" and the marker "/2/" are taken off, 5 and 3 of 12
        // characters, which leaves "/tex". The next variant is then "/tex/3/a.png", stored as
        // "maps/3/a.png" for the name "maps/2/a.png".
        const KString parent = from.Left(from.GetLen() - rest.GetLen() - marker.GetLen());
        for (int number = first + 1; number <= kLastVariant; ++number) {
            const KString tail = KString("/") + number + "/" + rest;
            const KString variant = parent + tail, variantName = KString(to.Left(place) + tail).Mid(1);
            const KString target = MakeFullPath(OutputDirectory.Get(), variantName);
            const KFileId id = GetFileId(variant);
            // A gap in the numbers is passed over and doesn't end the search. Variants that are in
            // place already, were copied in this walk or would take a used name are left out.
            if (id != KFileId() && id != GetFileId(target) && !walk.copies.contains(id) &&
                !IsTaken(walk, variantName, variant) && ShouldCopyFile(target, variant))
                walk.copies[id] = KCleanPath(Copy(property, variantName, variant));
        }
        return;
    }
}

// A status that can't be read on either side counts as a change. With ForceCopy off, a file is
// skipped when both its time and size agree.
bool KNyxProcessorXRefCopy::ShouldCopyFile(const KString& target, const KString& source) const
{
    platform::KFileStatus to, from;
    return ForceCopy.Get() || !platform::GetStatus(target, to) || !platform::GetStatus(source, from) ||
           to.mModified != from.mModified || to.mSize != from.mSize;
}

bool KNyxProcessorXRefCopy::IsNearDocument(const KString& url, const KNyxDocument* document) const
{
    KWalk alone;
    const auto [answer, isNew] = (mWalk ? *mWalk : alone).isNearDocument.try_emplace({document, url});
    // Asks a fresh manager, not the one of the SDK manager, and does so once per document and URL
    // of a walk.
    if (KString path; isNew)
        answer->second = KNyxXRefManager().GetResolvedUrl(url, document, path);
    return answer->second;
}

void KNyxProcessorXRefCopy::RevertPropertyChanges()
{
    // The originals get their old URLs back, so instances that inherit from them must be processed
    // again next time.
    mRewrittenOriginals.clear();
    for (const auto& object : mUpdatedProperties) {
        for (const auto& record : object.GetValue()) {
            const KNyxPropertyUpdate& update = record.GetValue();
            KNyxProperty property = update.mProperty;
            // Records of deleted objects are passed over. An inherited value is first set and then
            // returned to inheriting, so the property again follows its original.
            if (update.mOwner && property.Set(update.mOldValue) && update.mWasInherited)
                property.SetValueInheritType(eInherit);
        }
    }
}

// For libraries of users

UserCopier& KNyxProcessorXRefCopyUserLibrary::operator=(const KNyxProcessorXRefCopyUserLibrary& other)
{
    KNyxProcessorXRefCopy::operator=(other);
    return *this;
}

bool KNyxProcessorXRefCopyUserLibrary::ConstructProperties(bool forceSet)
{
    KNyxProcessorXRefCopy::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kUserProperties, forceSet);
}

KNyxObject* KNyxProcessorXRefCopyUserLibrary::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

bool KNyxProcessorXRefCopyUserLibrary::ValidPropertyForXRefCopy(KNyxObject* object,
                                                                KNyxProperty& property) const
{
    if (!KNyxProcessorXRefCopy::ValidPropertyForXRefCopy(object, property))
        return false;
    KNyxDocument* document = object ? object->GetDocument() : nullptr;
    // One URL that qualifies is enough for the whole property, and ProcessPathProperty then copies
    // the files of its other URLs too.
    return CopyAllAssets.Get() ||
           std::ranges::any_of(KNyxXRefManager::GetUrls(property), [&](const KString& url) {
               if (!GetIsRelativePath(url))
                   return CopyAbsoluteUrlAssets.Get();
               if (!CopyExternalAssets.Get())
                   return IsNearDocument(url, document);
               return !IsSystemLibrary(document) && !ComesFromSystemLibrary(object, property, url);
           });
}

// Follows the references from instance to original and asks whether a system library on the way
// can lead to the file by itself. The object it starts with isn't tested, only what it refers to.
// The search ends with false where an original lacks the property or has it with another type.
bool KNyxProcessorXRefCopyUserLibrary::ComesFromSystemLibrary(const KNyxObject* object,
                                                              const KNyxProperty& property,
                                                              const KString& url) const
{
    while (object && (object = object->GetReferenceTo())) {
        const KNyxProperty original = object->FindPropertyHierarchical(property.GetHierarchicalName());
        if (!original.IsValid() || !(original.GetPropertyDataType() == property.GetPropertyDataType()))
            return false;
        if (IsSystemLibrary(object->GetDocument()) && IsNearDocument(url, object->GetDocument()))
            return true;
    }
    return false;
}

} // namespace nyxsdk_cm_infra
