#pragma once

#include "nyxfilesdk/base/containers/ordered_map.h"
#include "nyxfilesdk/utilities/processor.h"

namespace nyxsdk_cm_infra
{

/// A property that names a file.
struct KNyxPropertyRef
{
    auto operator<=>(const KNyxPropertyRef&) const = default;

    KString mPropertyName; // its hierarchical name
    int mUrlIndex = 0;     // which of the property's files it is
};

struct KNyxEmbeddedFileInfo
{
    KString mUrl; // as one of the properties has it
    KMap<KNyxObject*, KSet2<KNyxPropertyRef>> mUsers;
};

/// Finds the files that the objects of a document refer to, also in the collections inside it. It is made as
/// a local object:
///
///     KNyxEmbeddedFilesAccumulator files(*manager, "", skippedProperties);
///     files.ProcessCollection(document);
///
/// Pictures are files of videos, which new scenes and those of other formats lack: document->ConnectVideos()
/// gives these to them.
class NYXSDK_API KNyxEmbeddedFilesAccumulator : public KNyxProcessor
{
public:
    KNyxEmbeddedFilesAccumulator(KNyxSdkManager& manager, const char* name,
                                 const KSet2<KString>& skippedProperties);
    ~KNyxEmbeddedFilesAccumulator() override = default;

    KMap<KString, KNyxEmbeddedFileInfo> mFiles; // by their full paths
    KSet2<KString> mSkippedProperties;          // hierarchical names of properties that don't count

protected:
    bool internal_ProcessObject(KNyxObject* object) override;
    bool internal_ProcessCollection(KNyxCollection* collection) override;

private:
    class KFileFinder;

    void AddFiles(const KNyxObject& object, KFileFinder& finder);
};

} // namespace nyxsdk_cm_infra
