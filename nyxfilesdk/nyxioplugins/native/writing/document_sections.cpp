/*
 * Writes what a file says of documents: a record for each document of the content, the name of the
 * written one, and the references by which instances name their originals. WriteReferences groups
 * the originals of the members by the document that holds them, writes the paths of the files that
 * these documents lie in, then one numbered reference for each original. LeaveOriginals writes
 * nothing: it lets members of a library that are used from other files stand for themselves as
 * missing originals, with a place and name like those in a reference. Both get the place of a
 * document from Locate.
 */
#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/ending_guard.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>
#include <set>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

/// The type of the nearest class that every program knows: no file opens without its documents. A library has
/// no type of its own, and gets the given word to come back as a library.
const char* GetDocumentType(const KNyxDocument& document, const char* ofLibrary)
{
    const kNyxClassId classId = GetLibraryClass(document.GetRuntimeClassId());
    return classId == KNyxLibrary::ClassId ? ofLibrary : classId.GetNyxFileTypeName(true);
}

void WriteDocument(KRecordWriter& out, KNyxDocument& document)
{
    auto block =
        out.OpenBlock("Document", &document, document.GetName(), GetDocumentType(document, "KNyxLibrary"));
    // The block above names only the nearest known class, so a document of any class that doesn't
    // come from the library itself also records the name of its real class.
    if (const kNyxClassId classId = document.GetRuntimeClassId();
        classId.GetClassIdInfo()->mOrigin != KNyxClassOrigin::eLibrary)
        out.Put(GetClassRecord(nullptr), classId.GetName());
    WriteProperties(out, document);
    WriteObjectFlags(out, document);
    if (const auto* scene = KNyxCast<KNyxScene>(&document))
        out.Put("RootNode", scene->GetRootNode());
    // That of the written document stands in the header.
    if (&document != &out.GetDocument())
        WriteSceneInfo(out, document.GetDocumentInfo());
}

/// Before version 7 the record of each document holds that of the next.
void WriteNestedNames(KRecordWriter& out, std::span<const KString> names)
{
    // The next block opens while this one is still open, so the names "A" and "B" give a record of
    // A with that of B inside. It ends with the last name, and early once the file has an error.
    if (!names.empty() && out.GetFile().GetLastErrorID() == KNyx::eNoError) {
        auto block = out.OpenBlock("Document", names[0]);
        WriteNestedNames(out, names.subspan(1));
    }
}

void WriteNames(KRecordWriter& out, const KDocumentNames& names)
{
    // Version 7 holds the same names in one flat field, a value for each, from the outermost
    // document inwards.
    if (!out.Is(eVersion7))
        return WriteNestedNames(out, names);
    out.GetFile().FieldWriteBegin("DocumentPath");
    for (const KString& name : names)
        out.Add(name);
    out.GetFile().FieldWriteEnd();
}

/// A document with originals, inside the file or not.
struct KReferencedDocument
{
    KNyxDocument* document; // null for one that was missing when the scene was read
    KDocumentPlace place;
    // Whether the written document is this one or one around it.
    bool isInternal = false;
    // In the order in which FindOriginals meets them, each once. Locate leaves them empty.
    std::vector<KNyxObject*> originals = {};
};

// Collects the names from the outermost document down to this one, and the files on that way.
KReferencedDocument Locate(KNyxDocument& document, const KNyxDocument* written = nullptr)
{
    std::vector<const KNyxDocument*> path;
    for (const KNyxDocument* next = &document; next; next = next->GetDocument())
        path.insert(path.begin(), next);
    KReferencedDocument result{&document, {}};
    // The path holds no null, so without a written document nothing counts as internal.
    result.isInternal = std::ranges::find(path, written) != path.end();
    auto& [names, files] = result.place;
    for (const KNyxDocument* next : path) {
        names.emplace_back(next->GetNameOnly());
        const KNyxDocumentInfo* info = next->GetDocumentInfo();
        // A copy that KExternalDocuments made bears the URL of the written file, which would pass
        // here for a file of its own. So such a copy counts as having none.
        const bool hasFile =
            info && !info->SrcDocumentUrl.Get().ConvertToFileName().IsEmpty() && !IsCopyInFile(*info);
        const KString file = hasFile ? GetNativeFile(*next) : KString();
        // The names are copied as far as the walk has come. With files for the outermost and the
        // innermost of "Root", "Lib" and "Shelf", the entries hold "Root" alone and then all three
        // names. For an internal document the files around it are left out, since they are places
        // of the written file itself.
        if (!file.IsEmpty() && (!result.isInternal || next == &document))
            files.push_back({names, GetDocumentType(*next, "Library"), KFullPath(file)});
    }
    return result;
}

/// Whether the file can refer to the original. Instances of any other are written in full.
bool CanBeNamed(const KNyxObject& original)
{
    if (!IsFollowed(original.GetRuntimeClassId()))
        return false;
    const KNyxDocument* home = original.GetDocument();
    // An original in a document can be named unless it is a document, unsaved or a root node,
    // which has no record to point at. One without a document can be named only if it stands for
    // an original that was missing.
    return home ? !original.GetClassId().Is(KNyxClassKind::eDocument) && !IsUnsaved(original) &&
                      !IsRootNode(original, home)
                : FindMissingOriginal(original) != nullptr;
}

std::vector<KReferencedDocument> FindOriginals(KRecordWriter& out, const KDocumentContent& content)
{
    std::vector<KReferencedDocument> documents;
    // Indices into the documents, by the address of the home or, without one, of the missing
    // original. Indices stay right while the vector grows, which pointers into it would not.
    std::unordered_map<const void*, size_t> places;
    std::unordered_set<const KNyxObject*> known;
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        KNyxObject* original = member.object->GetReferenceTo();
        // The order of these tests counts. An original that is passed over because this member has
        // left it is not yet known, so another member can still bring it in. One that can't be
        // named is known by then, and is tested only once.
        if (!original || (HasLeftOriginal(*member.object) && !LiesIn(*original, out.GetDocument())) ||
            !known.insert(original).second || !CanBeNamed(*original))
            continue;
        const KMissingOriginal* missing = FindMissingOriginal(*original);
        if (missing && missing->hasValues && out.Is(eVersion7) && out.mOptions.collapsesExternals)
            continue;
        KNyxDocument* home = original->GetDocument();
        // The size is the index that a new entry is about to get: the third home finds 2 there and
        // is then pushed to that place. A home that was met before keeps its old index.
        auto [place, isNew] =
            places.try_emplace(home ? static_cast<const void*>(home) : missing, documents.size());
        if (isNew)
            documents.push_back(home ? Locate(*home, &out.GetDocument())
                                     : KReferencedDocument{nullptr, missing->place});
        documents[place->second].originals.push_back(original);
    }
    return documents;
}

/// How many objects of an open document outside the file have each name.
std::unordered_map<KString, int> CountNames(const KReferencedDocument& home)
{
    std::unordered_map<KString, int> counts;
    // For a document inside the file, or a missing one, the loop ends at once and the counts stay
    // empty. Nobody may look a name up in them with at() then.
    const KNyxDocument* document = home.isInternal ? nullptr : home.document;
    for (int i = 0; const KNyxObject* member = document ? document->GetMember(i) : nullptr; ++i)
        ++counts[GetNameInFile(*member)];
    return counts;
}

/// Where a file with other documents lies.
void WriteFilePath(KRecordWriter& out, const KDocumentPlace::KFile& file)
{
    auto block = out.OpenBlock("FilePathUrl", out.GetFile().GetRelativeFilePath(file.path));
    out.Put("ObjectType", file.type);
    WriteNames(out, file.document);
}

void WriteReference(KRecordWriter& out, const KNyxObject& original, const KReferencedDocument& home,
                    const KString& name, const std::unordered_map<KString, int>& nameCounts)
{
    auto block = out.OpenBlock("Reference", name, home.isInternal ? "Internal" : "External");
    const KMissingOriginal* missing = FindMissingOriginal(original);
    const KString fullName = missing ? missing->name : GetNameInFile(original);
    // Before version 7 the object is named by a block without content, which closes at once
    // because its variable ends with this statement.
    if (!out.Is(eVersion7))
        auto empty = out.OpenBlock("Object", home.isInternal ? out.GetStoredName(original) : fullName);
    else if (home.isInternal)
        out.Put("Object", &original, fullName);
    else
        out.Put("Object", fullName);
    WriteNames(out, home.place.names);
    if (home.isInternal)
        return;
    if (const KString identity = GetIdentity(original); !identity.IsEmpty())
        out.Put("Identity", identity);
    // The name is sure to be counted: internal references have returned above, missing originals
    // don't ask, and any other original is a member of the document whose names were counted. Two
    // members of one name give 2 and so a namesake.
    if (missing ? missing->isNamesake : nameCounts.at(fullName) > 1)
        out.Put("IsNamesake", true);
}

/// Things of a library are known by their identities, whatever becomes of their names.
void IdentifyMembers(const KDocumentContent& content)
{
    std::unordered_set<KString> known; // a backup may have been read into the library
    for (const auto& [object, document] : content.GetMembers()) {
        const KString identity = GetIdentity(*object);
        const bool canBeFollowed = document->Is(KNyxLibrary::ClassId) &&
                                   IsFollowed(object->GetRuntimeClassId()) &&
                                   !object->GetClassId().Is(KNyxClassKind::eDocument);
        // A member without an identity gets one only if its own document is a library and
        // instances can follow it. A repeated identity is replaced wherever the member lies: of
        // two members with the same one, the first in the order of the content keeps it.
        if (identity.IsEmpty() ? canBeFollowed : !known.insert(identity).second)
            SetIdentity(*object, MakeIdentity());
    }
}

} // namespace

void LeaveOriginals(KNyxDocument& library)
{
    // Has to live from the start, since the last loop asks it whether an original has ended while
    // others were disconnected.
    const KEndingGuard guard;
    const KNyxDocument& file = *library.GetRootDocument();
    KArrayTemplate<KNyxDocument*> users;
    library.GetReferencingDocuments(users);
    for (KNyxDocument* user : users) {
        if (!LiesIn(*user, file))
            user->ConnectVideos(); // which follow those here, as in a save
    }
    auto isUsedElsewhere = [&](const KNyxObject& member) {
        for (int i = 0; const KNyxObject* instance = member.GetReferencedBy(i); ++i) {
            if (!LiesIn(*instance, file))
                return true;
        }
        return false;
    };
    std::vector<KNyxObject*> left;
    for (KNyxDocument* document : ListDocuments(library)) {
        // Without a written document the place is never internal, so CountNames really counts the
        // members, and the lookup by at() below finds each name.
        const KReferencedDocument home = Locate(*document);
        // Without a file there is no place where the originals could be found again.
        if (home.place.files.empty())
            continue;
        const std::unordered_map<KString, int> nameCounts = CountNames(home);
        for (int i = 0; KNyxObject* member = document->GetMember(i); ++i) {
            if (!isUsedElsewhere(*member) || !CanBeNamed(*member))
                continue;
            const KString name = GetNameInFile(*member);
            LetStandFor(*member, {home.place, name, nameCounts.at(name) > 1, true});
            left.push_back(member);
        }
    }
    for (KNyxObject* original : left) { // only now: some are named in files after what they are connected to
        if (!guard.HasEnded(original))
            KNyxProperty(original->GetRootProperty()).DisconnectAllDst();
    }
}

void WriteDocuments(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Documents Description");
    auto section = out.OpenBlock("Documents");
    out.Put("Count", int(content.GetDocuments().size()));
    for (KNyxDocument* document : content.GetDocuments())
        WriteDocument(out, *document);
}

void WriteDocumentName(KRecordWriter& out)
{
    out.PutHeadline("Document Description");
    auto section = out.OpenBlock("Document");
    out.Put("Name", out.GetDocument().GetName());
}

std::vector<KOutsideOriginal> WriteReferences(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Document References");
    auto section = out.OpenBlock("References");
    const std::vector<KReferencedDocument> referenced = FindOriginals(out, content);
    // Documents in the same file each list it. With "Lib" in a file and "A" and "B" inside it,
    // both bring the entry for "Lib", and only the first is written.
    std::set<std::pair<KString, KString>> written;
    for (const KReferencedDocument& next : referenced) {
        for (const KDocumentPlace::KFile& file : next.place.files) {
            if (written.emplace(JoinNames(file.document), file.path).second)
                WriteFilePath(out, file);
        }
    }
    std::vector<KOutsideOriginal> outside;
    int number = 0;
    for (const KReferencedDocument& next : referenced) {
        const std::unordered_map<KString, int> nameCounts = CountNames(next);
        for (KNyxObject* original : next.originals) {
            // The number starts at 1 and runs on over all documents, so no two references share a
            // name.
            const KString name = KString("Reference_") + ++number;
            // This changes an object outside the written document. It must come before
            // WriteReference, which writes the identity only if there is one. A missing original
            // without an identity is left as it is.
            if (!next.isInternal && GetIdentity(*original).IsEmpty() && !FindMissingOriginal(*original))
                SetIdentity(*original, MakeIdentity());
            out.NameOriginal(*original, {name, next.isInternal});
            WriteReference(out, *original, next, name, nameCounts);
            // The caller gets the references whose originals lie outside the file and have values:
            // all present ones, but missing ones only if their values are known.
            if (const KMissingOriginal* missing = FindMissingOriginal(*original);
                missing ? missing->hasValues : !next.isInternal)
                outside.push_back({name, original});
        }
    }
    // Has to run ahead of the loop below, or the identities made here would not reach the file.
    // The references don't suffer from it: they carry identities of outside originals alone.
    IdentifyMembers(content);
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        if (const KString identity = GetIdentity(*member.object); !identity.IsEmpty())
            out.Put("Identity", member.object, identity);
    }
    return outside;
}

} // namespace nyxsdk_cm_infra
