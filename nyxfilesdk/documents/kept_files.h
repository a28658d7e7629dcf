#pragma once

#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <functional>
#include <map>
#include <vector>

// A relative name of a file counts from the place of its document, and in a document without a file from the
// working folder. When an object gets another document, or a document another place, a name that would lead
// to another file there, or no longer to its own, becomes the full path. One that leads to its file stays as
// it is written, so that a project can still be moved as a whole.

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxDocumentInfo;
class KNyxObject;

/// Calls the function with each name of a file that is the object's own, and stores it where that returns
/// true.
void ChangeFileNames(KNyxObject& object, const std::function<bool(KString& name)>& change);

/// As KNyxXRefManager::GetFolders lists them.
using KFolders = std::vector<KString>;
/// That of the document's file, where a file that is missing would lie. Empty for a document without one.
KString GetPlace(const KFolders& folders);

/// For the names that the object itself has. Those before its move counted from the former folders, and
/// become full where there are no new ones. Returns the former texts by the new ones.
std::map<KString, KString> KeepFiles(KNyxObject& object, const KFolders& formerFolders,
                                     const KFolders& folders);
void RevertNames(KNyxObject& object, const std::map<KString, KString>& formerTexts);

/// Where relative names of the object count from.
KFolders GetFolders(const KNyxObject& object);
/// For an object that is about to leave its document: its names go on counting from there until it joins
/// another one.
void RememberFolders(KNyxObject& object);
/// Once it has joined one.
void ForgetFolders(KNyxObject& object);
/// For a copy that has got the properties of its source.
void KeepFilesOfSource(const KNyxObject& source, KNyxObject& copy);

/// The same for a document with all that it holds: made before its place changes, and asked afterwards.
class KKeptFiles
{
public:
    explicit KKeptFiles(KNyxDocument& document);
    void Keep() const;
    /// For a document that is saved, perhaps into a copy of its project: where an equal file lies at the same
    /// way from the new place, this one is named.
    void NameCopies() const;

private:
    std::vector<std::pair<KNyxDocument*, KFolders>> mFolders; // of the document and those inside
};

/// Until its end, a document and all in it look first in this folder for what relative names lead to, instead
/// of in the one where the media of its file were put. An empty one is none.
class KNewMediaFolder
{
public:
    KNewMediaFolder(KNyxDocument& document, const KString& folder);
    KNewMediaFolder(const KNewMediaFolder&) = delete;
    KNewMediaFolder& operator=(const KNewMediaFolder&) = delete;
    ~KNewMediaFolder();
    /// They go on looking there.
    void Keep() { mFormer.clear(); }

private:
    std::vector<std::pair<KNyxWeakPointer<KNyxDocumentInfo>, nyxURI>> mFormer;
};

} // namespace nyxsdk_cm_infra
