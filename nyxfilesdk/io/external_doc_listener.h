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
    std::vector<KString> mFilesBeingLoaded; // each for the one before it
    bool mWereAllValid = true;
    std::set<KString> mFailedFiles = {}; // by what tells files apart whatever they are called
    /// All made before it have been tried as parents of the waiting libraries.
    uint64_t mFirstNewDocument = 0;
};

/// Loads the documents that a file refers to while the file is read, and those that they refer to:
///
///     KNyxExternalDocRefListener listener(*manager, "scenes/house.nyx");
///     listener.Bind(*scene, &KNyxExternalDocRefListener::HandleEvent);
///     importer->Import(scene);
///
/// The documents that it loads belong to the manager. To show one, take the loaded document: the scene
/// doesn't follow another one from the same file. The listener remembers the date of each file, to tell
/// whether one has changed.
///
/// A reference means a file: a document of that name that was read from another file is none for it. A file
/// that can't be read is tried again after SetDocumentFilePath or UnloadExternalDocuments.
class NYXSDK_API KNyxExternalDocRefListener : public knyxevents::KNyxListener
{
public:
    /// The path is that of the file that is read: what it refers to is looked for from there.
    KNyxExternalDocRefListener(KNyxSdkManager& manager, const KString& documentFilePath);
    KNyxExternalDocRefListener(const KNyxExternalDocRefListener&) = delete;
    KNyxExternalDocRefListener& operator=(const KNyxExternalDocRefListener&) = delete;
    virtual ~KNyxExternalDocRefListener() = default;

    virtual void SetDocumentFilePath(const KString& path);
    /// Whether all files are as they were when they were loaded.
    virtual bool AreAllExternalDocumentsStillValid() const;
    /// Whether all were when the last reference to each was met.
    virtual bool WereAllExternalDocumentsValid() const { return mData.mWereAllValid; }
    /// Destroys the documents that the listener has loaded, and no others. Scenes follow libraries again once
    /// they are saved and opened anew.
    virtual void UnloadExternalDocuments();
    /// Loads the document, unless the manager has it, or has one of that name and the file is not there. A
    /// document whose parent is missing waits for it.
    virtual void HandleEvent(const KNyxEventReferencedDocument* event);

protected:
    virtual KString MakeFilenameAbsolute(const KString& name);
    /// By its path from the outermost document, "Library::Chairs". Of several, the last that this listener
    /// has loaded counts, or else the first. Null for none.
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
    void SetName(KNyxDocument& document, const KNyxExternalDocumentInfo& info);
};

} // namespace nyxsdk_cm_infra
