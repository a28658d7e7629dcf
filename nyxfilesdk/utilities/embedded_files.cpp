/*
 * Collects the files that properties name, keyed by full path, together with the objects and
 * properties that use them. An object's own properties are gone through first; if it is a
 * collection, those of its members follow. KFileFinder turns a URL into a path and remembers the
 * answers during one call, while mFiles goes on growing from call to call. An empty path means
 * that the file is left out.
 */
#include "nyxfilesdk/utilities/embedded_files.h"

#include "nyxfilesdk/documents/collection.h"
#include "nyxfilesdk/documents/foreign_names.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"

#include <map>

namespace nyxsdk_cm_infra
{

KNyxEmbeddedFilesAccumulator::KNyxEmbeddedFilesAccumulator(KNyxSdkManager& manager, const char* name,
                                                           const KSet2<KString>& skippedProperties)
    : KNyxProcessor(manager, name), mSkippedProperties(skippedProperties)
{}

/// Remembers what it found: many objects name the same few files, and each search asks the disk often.
class KNyxEmbeddedFilesAccumulator::KFileFinder
{
public:
    /// Writers of libraries report themselves what these lack.
    KFileFinder(KNyxSdkManager& manager, const KNyxObject& processed)
        : mXRefs(manager.GetXRefManager()), mWarns(!processed.Is(KNyxLibrary::ClassId))
    {}

    /// The full path of the file. Empty when none can be read, which is logged.
    const KString& Find(const KString& url, const KNyxProperty& user)
    {
        // The document is part of the key, because the same relative URL can lead to different
        // files from different documents.
        const KNyxDocument* document = KNyxXRefManager::GetHome(user);
        // The entry is made empty before the search, so a failure is remembered too, and a finder
        // logs it once, however many properties name the file.
        auto [found, isNew] = mPaths.try_emplace({document, url});
        if (!isNew)
            return found->second;
        KString path;
        const bool isThere = mXRefs.GetResolvedUrl(url, document, path) && FileExist(path);
        if (isThere && MayGoAlong(*user.GetNyxObject(), path))
            found->second = path;
        else if (mWarns)
            Warn(url, *user.GetNyxObject(), isThere ? kForeign : kUnreadable);
        return found->second;
    }

private:
    static constexpr const char* kUnreadable = "{object}: File \"{file}\" can't be read, so it is left out";
    static constexpr const char* kForeign =
        "{object}: File \"{file}\" is not known as a medium and lies elsewhere than the file that named it, "
        "so it is left out";

    static void Warn(const KString& url, const KNyxObject& user, const char* text)
    {
        if (KNyxLogMsg* message = KNyxLogMsg::CreateWarningLogMsg(text)) {
            message->Add("object", user.GetName()).Add("file", url.Buffer());
            user.EmitMessage(message);
        }
    }

    const KNyxXRefManager& mXRefs;
    const bool mWarns;
    // A map keeps its entries in place, so the references that Find returns stay valid while more
    // are added, but not longer than the finder.
    std::map<std::pair<const KNyxDocument*, KString>, KString> mPaths;
};

void KNyxEmbeddedFilesAccumulator::AddFiles(const KNyxObject& object, KFileFinder& finder)
{
    for (KNyxProperty property = object.GetFirstProperty(); property.IsValid();
         property = object.GetNextProperty(property)) {
        if (property.GetPropertyDataType() != DTXRefUri)
            continue;
        const KString name = property.GetHierarchicalName();
        if (mSkippedProperties.Find(name))
            continue;
        KNyxObject* owner = property.GetNyxObject();
        const std::vector<KString> urls = KNyxXRefManager::GetUrls(property);
        // The index counts files that are left out too: if the second of three can't be read, 0
        // and 2 are recorded.
        for (int i = 0; i < int(urls.size()); ++i) {
            const KString& url = urls[size_t(i)];
            const KString& path = finder.Find(url, property);
            if (path.IsEmpty())
                continue;
            // Different URLs that lead to one path share this entry, and mUrl is that of the last
            // one added.
            KNyxEmbeddedFileInfo& file = mFiles[path];
            file.mUrl = url;
            file.mUsers[owner].Insert({name, i});
        }
    }
}

bool KNyxEmbeddedFilesAccumulator::internal_ProcessObject(KNyxObject* object)
{
    KFileFinder finder(*GetNyxSdkManager(), *object);
    AddFiles(*object, finder);
    auto* collection = KNyxCast<KNyxCollection>(object);
    return !collection || internal_ProcessCollection(collection);
}

bool KNyxEmbeddedFilesAccumulator::internal_ProcessCollection(KNyxCollection* collection)
{
    // Whether to warn depends on the collection, not on the member: a library's members cause no
    // warnings here.
    KFileFinder finder(*GetNyxSdkManager(), *collection);
    collection->ForEachHeld<KNyxCollection>([&](const KNyxObject& member) { AddFiles(member, finder); });
    return true;
}

} // namespace nyxsdk_cm_infra
