#pragma once

#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <cstdint>
#include <map>
#include <set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KNyxSdkManager;

/// What the listener below knows.
struct KNyxExternalDocRefListenerData
{
    KNyxSdkManager& mManager;
    KString mDocumentFilePath;
    std::set<KNyxExternalDocumentInfo> mDanglingLibraries; // whose parent is not there yet
    std::map<KString, long> mLoadedFiles;                  // and the date that each had then
    std::vector<KNyxWeakPointer<KNyxDocument>> mLoadedDocuments;
    std::vector<KString> mFilesBeingLoaded;       // each for the one before it
    KNyxDocument* mDocumentBeingLoaded = nullptr; // of the last one
    bool mWereAllValid = true;

    // Of the present import. Files go by what tells them apart whatever they are called.
    uint64_t mImport = 0;
    std::set<KString> mFailedFiles = {};
    std::map<KString, KNyxWeakPointer<KNyxDocument>> mNamedDocuments = {}; // by their paths
    /// All made before it have been tried as parents of the waiting libraries.
    uint64_t mFirstNewDocument = 0;
};

/// Loads the documents that a file refers to while the file is read, and those that they refer to:
///
///     KNyxExternalDocRefListener listener(*manager, "scenes/house.nyx");
///     listener.Bind(*scene, &KNyxExternalDocRefListener::HandleEvent);
///     importer->Import(scene);
///
/// What it loads belongs to the manager. It remembers the date of each file, to tell whether one has changed.
/// A file that can't be read is tried once in each import.
class NYXSDK_API KNyxExternalDocRefListener : public knyxevents::KNyxListener
{
public:
    /// The path is that of the file that is read: what it refers to is looked for from there.
    KNyxExternalDocRefListener(KNyxSdkManager& manager, const KString& documentFilePath);
    KNyxExternalDocRefListener(const KNyxExternalDocRefListener&) = delete;
    KNyxExternalDocRefListener& operator=(const KNyxExternalDocRefListener&) = delete;
    virtual ~KNyxExternalDocRefListener() = default;

    virtual void SetDocumentFilePath(const KString& path) { mData.mDocumentFilePath = path; }
    /// Whether all files are as they were when they were loaded.
    virtual bool AreAllExternalDocumentsStillValid() const;
    /// Whether all were when the last reference to each was met.
    virtual bool WereAllExternalDocumentsValid() const { return mData.mWereAllValid; }
    /// Destroys the documents that the listener has loaded, and no others.
    virtual void UnloadExternalDocuments();
    /// Loads the document, unless the manager has one of that name in that place. A document whose parent is
    /// missing waits for it.
    virtual void HandleEvent(const KNyxEventReferencedDocument* event);

protected:
    virtual KString MakeFilenameAbsolute(const KString& name);
    /// By its path from the outermost document, "Library::Chairs". Null for none.
    virtual KNyxDocument* FindDocument(const KString& fullName);
    /// Null for a file that can't be read.
    virtual KNyxDocument* LoadDocument(KNyxObject* parent, const KString& className,
                                       const KString& filePathUrl);
    /// False when the parent is missing.
    virtual bool ConnectToParentLibrary(const KNyxExternalDocumentInfo& info);
    virtual void TryConnectingDanglingLibraries();

    KNyxExternalDocRefListenerData mData;

private:
    void HandleEventOfLoadedFile(const KNyxEventReferencedDocument* event);
    void StartWithNewImport();
    void SetName(KNyxDocument& document, const KNyxExternalDocumentInfo& info);
};

} // namespace nyxsdk_cm_infra
