#include "nyxfilesdk/utilities/embedded_files.h"

#include "nyxfilesdk/documents/collection.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"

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
    explicit KFileFinder(KNyxSdkManager& manager) : mXRefs(manager.GetXRefManager()) {}

    /// The full path of the file; empty when there is none.
    const KString& Find(const KString& url, const KNyxDocument* document)
    {
        auto [found, isNew] = mPaths.try_emplace({document, url});
        KString path;
        if (isNew && mXRefs.GetResolvedUrl(url, document, path) && FileExist(path))
            found->second = KFullPath(path);
        return found->second;
    }

private:
    const KNyxXRefManager& mXRefs;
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
        for (int i = 0; i < int(urls.size()); ++i) {
            const KString& url = urls[size_t(i)];
            const KString& path = finder.Find(url, owner->GetDocument());
            if (path.IsEmpty())
                continue;
            KNyxEmbeddedFileInfo& file = mFiles[path];
            file.mUrl = url;
            file.mUsers[owner].Insert({name, i});
        }
    }
}

bool KNyxEmbeddedFilesAccumulator::internal_ProcessObject(KNyxObject* object)
{
    KFileFinder finder(*GetNyxSdkManager());
    AddFiles(*object, finder);
    auto* collection = KNyxCast<KNyxCollection>(object);
    return !collection || internal_ProcessCollection(collection);
}

bool KNyxEmbeddedFilesAccumulator::internal_ProcessCollection(KNyxCollection* collection)
{
    KFileFinder finder(*GetNyxSdkManager());
    collection->ForEachHeld<KNyxCollection>([&](const KNyxObject& member) { AddFiles(member, finder); });
    return true;
}

} // namespace nyxsdk_cm_infra
