#pragma once

#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <functional>
#include <map>
#include <vector>

// A relative path counts from the folder of its document's file, or from the working folder if the document
// has no file. When an object gets another document, or a document another folder, the path must still lead
// to the same file. If it would not, it becomes a full path. Otherwise it stays relative, so that a project
// can still be moved as a whole.

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxDocumentInfo;
class KNyxObject;

/// Calls the function with each path that the object doesn't inherit, and stores it if that returns true.
void ChangeFileNames(KNyxObject& object, const std::function<bool(KString& name)>& change);

/// As KNyxXRefManager::GetFolders lists them.
using KFolders = std::vector<KString>;
/// The folder of these that holds the document's file. Empty for a document without a file.
KString GetFileFolder(const KFolders& folders);

/// For an object whose relative paths counted from the former folders until now. If there are no new folders,
/// all its paths become full. Returns the former texts by the new ones.
std::map<KString, KString> KeepFiles(KNyxObject& object, const KFolders& formerFolders,
                                     const KFolders& folders);
void RevertNames(KNyxObject& object, const std::map<KString, KString>& formerTexts);

/// The folders that relative paths of the object count from.
KFolders GetFolders(const KNyxObject& object);
/// For an object that is about to leave its document: its paths count from the folders there until it joins
/// another document.
void RememberFolders(KNyxObject& object);
/// For an object that has joined a document: its paths count from the folders there now.
void ForgetFolders(KNyxObject& object);
/// For a copy that has the properties of its source: its paths lead to the same files.
void KeepFilesOfSource(const KNyxObject& source, KNyxObject& copy);

/// KeepFiles for all objects in a document. Is made before the document's folder changes, and called after
/// it.
class KKeptFiles
{
public:
    explicit KKeptFiles(KNyxDocument& document);
    void Keep() const;
    /// For a document that is saved, perhaps into a copy of its project: if an equal file has the same
    /// relative path from the new folder, full paths lead to that one from now on.
    void NameCopies() const;

private:
    std::vector<std::pair<KNyxDocument*, KFolders>> mFolders; // of the document and those inside
};

/// While it lives, relative paths in a document lead into this folder first, and not into the one that holds
/// the embedded media of its file. An empty text stands for no folder.
class KNewMediaFolder
{
public:
    KNewMediaFolder(KNyxDocument& document, const KString& folder);
    KNewMediaFolder(const KNewMediaFolder&) = delete;
    KNewMediaFolder& operator=(const KNewMediaFolder&) = delete;
    ~KNewMediaFolder();
    /// The folder stays after the end of this object.
    void Keep() { mFormer.clear(); }

private:
    std::vector<std::pair<KNyxWeakPointer<KNyxDocumentInfo>, nyxURI>> mFormer;
};

} // namespace nyxsdk_cm_infra
