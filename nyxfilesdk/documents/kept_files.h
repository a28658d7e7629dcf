#pragma once

#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <map>
#include <optional>
#include <set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxDocumentInfo;
class KNyxObject;

/// A relative name of a file counts from the place of its document. Whoever takes an object elsewhere notes
/// its names before and corrects them afterwards, also those of a copy: names that lead to another file by
/// then become full paths. All others stay relative, so that a project can still be moved as a whole.
class KKeptFiles
{
public:
    enum EReason {
        eObjectMoves,   // to another document, whose files are its own
        eDocumentMoves, // and may find missing files in its new place, and all others in the former one
        eFileIsAdded    // to the document, whose missing files aren't those that lie beside the new one
    };
    explicit KKeptFiles(EReason reason = eObjectMoves) : mReason(reason) {}

    /// All objects that are noted belong to one document.
    void Note(const KNyxObject& object);
    /// Returns what it has changed: the new texts with the former ones.
    std::map<KString, KString> Correct(KNyxObject& object) const;
    static void Revert(KNyxObject& object, const std::map<KString, KString>& changes);
    /// Gives these files other names, wherever the object has them. Returns those that it got.
    static std::set<KString> Rename(KNyxObject& object, const std::map<KString, KString>& names);

    /// For each copy and instance. One that is in no document yet remembers the files until it settles in
    /// one.
    static void HandOver(const KNyxObject& source, KNyxObject& copy);
    /// The same for an object that is about to leave its document.
    static void Remember(KNyxObject& object);
    static void Settle(KNyxObject& object);
    /// Before the document of an original ends. Its instances get copies of what they inherit.
    static void HandOverToInstances(const KNyxObject& original);
    /// What a name leads to that such an object has. May be empty.
    static KString FindForCopy(const KNyxObject& copy, const KString& name);

private:
    friend class KKeptFilesOfMembers;

    void NoteFiles(const KNyxObject& object);

    /// Those of the document that was asked for last: its objects come one after the other.
    struct KFolders
    {
        const std::vector<KString>& Get(const KNyxDocument* document);

        const KNyxDocument* mDocument = nullptr;
        std::vector<KString> mFolders;
    };
    void LeaveWith(KNyxObject& object) &&;
    bool LeadsElsewhere(const KString& name, const KString& file, const KNyxObject& object) const;

    EReason mReason;
    KFolders mFormerFolders;
    mutable KFolders mFolders;         // when the names are corrected
    std::map<KString, KString> mFiles; // by their relative names
};

/// The same for all that a document holds, when the document itself gets another place.
class KKeptFilesOfMembers
{
public:
    KKeptFilesOfMembers(KNyxDocument& document, KKeptFiles::EReason reason);
    void Correct() const;

private:
    /// What a member inherits counts from another place than a name of the document's own.
    using KPlace = std::pair<const KNyxDocument*, const KNyxObject*>; // of the member, and its original
    static KPlace GetPlace(const KNyxObject& member);

    KNyxDocument& mDocument;
    std::map<KPlace, KKeptFiles> mFiles;
};

/// Before the document's file is another one: adds the places of the present one to those where it has been.
void NoteFormerPlaces(KNyxDocumentInfo& info);

/// The files that other documents name than this one and those in it. Who puts files beside a document asks
/// first.
class KFilesOfOthers
{
public:
    explicit KFilesOfOthers(KNyxDocument& document);
    /// Whether one of them names the path, or would find a new file there in place of its own.
    bool Contains(const KString& path);

private:
    void ListOthers();
    void ListPaths();

    struct KOther
    {
        KNyxWeakPointer<KNyxDocument> document;
        std::vector<KString> folders;
    };
    KNyxWeakPointer<KNyxDocument> mDocument;
    std::optional<std::vector<KOther>> mOthers;
    std::optional<std::set<KString>> mPaths;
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
