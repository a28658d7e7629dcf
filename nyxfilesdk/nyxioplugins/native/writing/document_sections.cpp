#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/nyxioplugins/native/writing/stored_names.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/scene/attributes/marker.h"
#include "nyxfilesdk/scene/attributes/null.h"
#include "nyxfilesdk/scene/attributes/optical_reference.h"
#include "nyxfilesdk/scene/attributes/skeleton.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>
#include <utility>

namespace nyxsdk_cm_infra
{
namespace
{

/// The type of a class that every program knows: no file opens without its documents. A library has no type
/// of its own; it needs a word to come back as what it is.
const char* GetDocumentType(const KNyxDocument& document, const char* ofLibrary)
{
    const kNyxClassId classId = GetLibraryClass(document.GetRuntimeClassId());
    return classId == KNyxLibrary::ClassId ? ofLibrary : classId.GetNyxFileTypeName(true);
}

void WriteDocument(KRecordWriter& out, KNyxDocument& document)
{
    auto block =
        out.OpenBlock("Document", &document, document.GetName(), GetDocumentType(document, "KNyxLibrary"));
    if (const kNyxClassId classId = document.GetRuntimeClassId();
        classId.GetClassIdInfo()->mOrigin != KNyxClassOrigin::eLibrary)
        out.Put(GetClassRecord(nullptr), classId.GetName());
    WriteProperties(out, document);
    WriteObjectFlags(out, document);
    if (const auto* scene = KNyxCast<KNyxScene>(&document))
        out.Put("RootNode", scene->GetRootNode());
    // Those of the written document stand elsewhere.
    if (&document != &out.GetDocument()) {
        WriteSceneInfo(out, document.GetDocumentInfo());
        WriteEditions(out, kEditions, document);
    }
}

/// Before version 7 the record of each document holds that of the next.
void WriteNestedNames(KRecordWriter& out, std::span<const KString> names)
{
    if (!names.empty() && out.GetFile().GetLastErrorID() == KNyx::eNoError) {
        auto block = out.OpenBlock("Document", names[0]);
        WriteNestedNames(out, names.subspan(1));
    }
}

void WriteNames(KRecordWriter& out, const KDocumentNames& names)
{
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
    bool isInternal = false;
    bool isSaved = true; // where readers find it
    std::vector<const KNyxObject*> originals = {};
};

/// Whether every program has the document, without a file.
bool IsBuiltIn(const KNyxDocument& document)
{
    const KNyxSdkManager& manager = *document.GetNyxSdkManager();
    return &document == manager.GetRootLibrary() || &document == manager.GetSystemLibraries() ||
           &document == manager.GetUserLibraries();
}

KReferencedDocument Locate(KNyxDocument& document, const KNyxDocument& written)
{
    std::vector<const KNyxDocument*> path;
    for (const KNyxDocument* next = &document; next; next = next->GetDocument())
        path.insert(path.begin(), next);
    KReferencedDocument result{&document, {}};
    result.isInternal = std::ranges::find(path, &written) != path.end();
    auto& [names, files] = result.place;
    for (const KNyxDocument* next : path) {
        names.emplace_back(next->GetNameOnly());
        const KNyxDocumentInfo* info = next->GetDocumentInfo();
        const bool hasFile = info && !info->SrcDocumentUrl.Get().ConvertToFileName().IsEmpty() &&
                             !(IsCopyInFile(*info) && GetFileStamp(*next) == 0);
        const KString file = hasFile ? GetNativeFile(*next) : KString();
        if (!file.IsEmpty() && (!result.isInternal || next == &document))
            files.push_back({names, GetDocumentType(*next, "Library"), KFullPath(file)});
        // A file is read into the document around it, or is the outermost one.
        result.isSaved &= !files.empty() || IsBuiltIn(*next);
    }
    result.isSaved = result.isInternal || (result.isSaved && !files.empty());
    return result;
}

/// What had no file, or shared its path with another one, had all values beside its references, and keeps
/// them.
KReferencedDocument LocateMissing(const KDocumentPlace& place, const KNyxSdkManager& manager)
{
    const auto& [names, files] = place;
    const bool isReachable = !files.empty() && (files[0].document.size() == 1 ||
                                                names[0] == manager.GetRootLibrary()->GetNameOnly());
    const bool isAmbiguous =
        isReachable && std::ranges::count(files, files.back().document, &KDocumentPlace::KFile::document) > 1;
    return {nullptr, place, false, isReachable && !isAmbiguous};
}

/// Whether the original is to have a reference. What is made from any other is written in full.
bool CanBeNamed(const KNyxObject& original, const KDocumentContent& content)
{
    if (!IsFollowed(original.GetRuntimeClassId()))
        return false;
    if (FindMissingOriginal(original))
        return true;
    if (!original.GetDocument() || original.GetClassId().Is(KNyxClassKind::eDocument))
        return false;
    const KNyxDocument* document = content.FindDocument(&original);
    // Authors make characters anew: copies of bones and markers have no names, and groups may lose theirs.
    if (!document)
        return !IsNamedAfterNode(original) && !original.Is(KNyxSkeleton::ClassId) &&
               !original.Is(KNyxMarker::ClassId) && !original.Is(KNyxOpticalReference::ClassId) &&
               !original.Is(KNyxNull::ClassId);
    return !IsUnsaved(original) && !IsRootNode(original, document);
}

std::vector<KReferencedDocument> FindOriginals(KRecordWriter& out, const KDocumentContent& content)
{
    std::vector<KReferencedDocument> documents;
    std::unordered_map<const void*, size_t> places;
    std::unordered_set<const KNyxObject*> known;
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        const KNyxObject* original = member.object->GetReferenceTo();
        if (!original || (HasLeftOriginal(*member.object) && !LiesIn(*original, out.GetDocument())) ||
            !known.insert(original).second || !CanBeNamed(*original, content))
            continue;
        const KMissingOriginal* missing = FindMissingOriginal(*original);
        KNyxDocument* home = original->GetDocument();
        auto [place, isNew] =
            places.try_emplace(home ? static_cast<const void*>(home) : missing, documents.size());
        if (isNew)
            documents.push_back(home ? Locate(*home, out.GetDocument())
                                     : LocateMissing(missing->place, *original->GetNyxSdkManager()));
        documents[place->second].originals.push_back(original);
    }
    return documents;
}

/// Documents that were read from one file, or saved to it.
class KSameFiles
{
public:
    explicit KSameFiles(const KNyxSdkManager& manager)
    {
        for (int i = 0; auto* document = KNyxGetManagerSrc<KNyxDocument>(&manager, i); ++i) {
            if (const KString file = GetNativeFile(*document); !file.IsEmpty())
                mDocuments[GetFileIdentity(file)].push_back(document);
        }
    }

    /// With the document itself.
    std::vector<KNyxDocument*> List(KNyxDocument& document) const
    {
        const auto found = mDocuments.find(GetFileIdentity(GetNativeFile(document)));
        return found != mDocuments.end() ? found->second : std::vector{&document};
    }
    /// The one that tells what the file holds by now.
    KNyxDocument& FindLast(KNyxDocument& document) const
    {
        const std::vector<KNyxDocument*> same = List(document);
        KNyxDocument* last =
            *std::ranges::max_element(same, {}, [](const KNyxDocument* next) { return GetFileStamp(*next); });
        return GetFileStamp(*last) > GetFileStamp(document) ? *last : document;
    }

private:
    std::unordered_map<KString, std::vector<KNyxDocument*>> mDocuments;
};

/// Whether the object, or one that it has its values from, lies in one of the documents.
bool LeadsInto(const std::vector<KNyxDocument*>& documents, const KNyxObject& object)
{
    for (const KNyxObject* next = &object; next; next = next->GetReferenceTo()) {
        for (const KNyxDocument* document = next->GetDocument(); document;
             document = document->GetDocument()) {
            if (std::ranges::find(documents, document) != documents.end())
                return true;
        }
    }
    return false;
}

KString GetReferenceName(const KNyxObject& original)
{
    const KMissingOriginal* missing = FindMissingOriginal(original);
    return missing ? missing->name : original.GetNameWithNameSpacePrefix();
}

/// What readers know other documents and their objects by, and how often it is taken.
class KNamesElsewhere
{
public:
    KNamesElsewhere(const std::vector<KReferencedDocument>& documents, const KNyxDocument& written,
                    const KSameFiles& sameFiles)
        : mSameFiles(sameFiles)
    {
        ++mCounts[written.GetPathToRootDocument()];  // readers have it open
        std::set<std::pair<KString, KString>> known; // the same file may have been opened twice
        auto isNew = [&](const KReferencedDocument& next) {
            const auto& [names, files] = next.place;
            return files.empty() || known.emplace(JoinNames(names), files.back().path).second;
        };
        for (const KReferencedDocument& next : documents) {
            if (next.document && !next.isInternal && isNew(next))
                AddNamesakes(next);
        }
        for (const KReferencedDocument& next : documents) {
            if (!next.document && isNew(next)) {
                ++mCounts[JoinNames(next.place.names)];
                ++mCounts[GetKey(next, *next.originals[0])];
            }
        }
    }
    bool IsShared(const KReferencedDocument& document) const
    {
        return Count(JoinNames(document.place.names)) > 1;
    }
    /// None where the file of an open document was saved without the object since.
    int Count(const KReferencedDocument& document, const KNyxObject& object) const
    {
        return Count(GetKey(document, object));
    }

private:
    int Count(const KString& key) const
    {
        const auto found = mCounts.find(key);
        return found != mCounts.end() ? found->second : 0;
    }
    static KString GetKey(const KReferencedDocument& document, const KNyxObject& object)
    {
        const KString name = FindMissingOriginal(object) ? GetReferenceName(object) : GetNameInFile(object);
        return JoinNames(document.place.names) + "\n" + name;
    }

    /// From the outermost one down, which may be called otherwise where its file is open twice.
    static KString GetPathInside(const KNyxDocument* outermost, const KNyxDocument* document)
    {
        KString path;
        for (; document && document != outermost; document = document->GetDocument())
            path = KString("::") + document->GetNameOnly() + path;
        return path;
    }

    /// The document, and others inside the same file that have its path.
    void AddNamesakes(const KReferencedDocument& document)
    {
        KNyxDocument* outermost = document.document;
        while (outermost->GetDocument() && !IsBuiltIn(*outermost->GetDocument()))
            outermost = outermost->GetDocument();
        auto [file, isNew] = mFiles.try_emplace(outermost);
        if (isNew) {
            KNyxDocument& last = mSameFiles.FindLast(*outermost);
            for (const KNyxDocument* next : ListDocuments(last))
                file->second.emplace(GetPathInside(&last, next), next);
        }
        const auto [first, last] = file->second.equal_range(GetPathInside(outermost, document.document));
        for (const auto& [name, next] : std::ranges::subrange(first, last)) {
            ++mCounts[JoinNames(document.place.names)];
            for (int i = 0; const KNyxObject* object = next->GetMember(i); ++i)
                ++mCounts[GetKey(document, *object)];
        }
    }

    const KSameFiles& mSameFiles;
    std::unordered_map<KString, int> mCounts;
    /// By the outermost document of an open file: all documents there, by their paths.
    std::unordered_map<const KNyxDocument*, std::unordered_multimap<KString, const KNyxDocument*>> mFiles;
};

/// Where a file with other documents lies.
void WriteFilePath(KRecordWriter& out, const KDocumentPlace::KFile& file)
{
    auto block = out.OpenBlock("FilePathUrl", out.GetFile().GetRelativeFilePath(file.path));
    out.Put("ObjectType", file.type);
    WriteNames(out, file.document);
}

void WriteReference(KRecordWriter& out, const KNyxObject& original, const KReferencedDocument& home,
                    const KString& name, bool isNew, bool isNamesake)
{
    auto block = out.OpenBlock("Reference", name, home.isInternal ? "Internal" : "External");
    const KString fullName = GetReferenceName(original);
    if (!out.Is(eVersion7))
        auto empty = out.OpenBlock("Object", home.isInternal ? out.GetStoredName(original) : fullName);
    else if (home.isInternal)
        out.Put("Object", &original, fullName);
    else
        out.Put("Object", fullName);
    WriteNames(out, home.place.names);
    if (const KString identity = GetIdentity(original);
        !identity.IsEmpty() && (isNew || isNamesake || FindMissingOriginal(original)))
        out.Put("Identity", identity);
    if (isNamesake)
        out.Put("IsNamesake", true);
}

/// Links can't tell things of a library that share their name by that.
void IdentifyNamesakes(const KDocumentContent& content)
{
    std::unordered_set<KString> identities; // a backup may have been read into the library
    for (const auto& [object, document] : content.GetMembers()) {
        if (const KString known = GetIdentity(*object); !known.IsEmpty() && !identities.insert(known).second)
            SetIdentity(*object, {});
    }
    auto identify = [](const KNyxObject& object) {
        if (GetIdentity(object).IsEmpty())
            SetIdentity(object, MakeIdentity());
    };
    std::map<std::pair<const KNyxDocument*, KString>, const KNyxObject*> single;
    for (const auto& [object, document] : content.GetMembers()) {
        if (!document->Is(KNyxLibrary::ClassId) || !IsFollowed(object->GetRuntimeClassId()))
            continue;
        const auto [place, isFirst] = single.try_emplace({document, GetNameInFile(*object)}, object);
        if (isFirst)
            continue;
        if (const KNyxObject* first = std::exchange(place->second, nullptr))
            identify(*first);
        identify(*object);
    }
}

} // namespace

void WriteDocuments(KRecordWriter& out, const KDocumentContent& content)
{
    WriteEditions(out, kEditions, out.GetDocument());
    out.PutHeadline("Documents Description");
    auto section = out.OpenBlock("Documents");
    out.Put("Count", int(content.GetDocuments().size()));
    for (KNyxDocument* document : content.GetDocuments())
        WriteDocument(out, *document);
}

void WriteDocumentName(KRecordWriter& out)
{
    WriteEditions(out, kEditions, out.GetDocument());
    out.PutHeadline("Document Description");
    auto section = out.OpenBlock("Document");
    out.Put("Name", out.GetDocument().GetName());
}

void WriteReferences(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Document References");
    auto section = out.OpenBlock("References");
    std::vector<KReferencedDocument> referenced = FindOriginals(out, content);
    const KSameFiles sameFiles(*out.GetDocument().GetNyxSdkManager());
    const KNamesElsewhere names(referenced, out.GetDocument(), sameFiles);

    std::set<std::pair<KString, KString>> written;
    std::unordered_set<KString> inside; // readers would load what has such a path into the document around it
    for (const KNyxDocument* document : content.GetDocuments())
        inside.insert(document->GetPathToRootDocument());
    for (const KReferencedDocument& next : referenced) {
        for (const KDocumentPlace::KFile& file : next.place.files) {
            if (!next.isInternal && file.document.size() > 1 && inside.contains(JoinNames(file.document)))
                continue;
            if (written.emplace(JoinNames(file.document), file.path).second)
                WriteFilePath(out, file);
        }
    }
    // Readers find none of these while they read the file.
    const std::vector<KNyxDocument*> same = sameFiles.List(out.GetDocument());
    int number = 0;
    for (const KReferencedDocument& next : referenced) {
        // What readers may not find is written in full as well.
        const bool isOpen = next.document && !next.isInternal;
        auto mayBeFound = [&](const KNyxObject& original) {
            return next.isSaved && !(isOpen && (names.IsShared(next) || names.Count(next, original) == 0 ||
                                                IsUnsaved(original) || IsRootNode(original, next.document) ||
                                                LeadsInto(same, original)));
        };
        for (const KNyxObject* original : next.originals) {
            const KString name = KString("Reference_") + ++number;
            const bool isKnown = mayBeFound(*original), isInFile = !isOpen || IsInFile(*original);
            // Or shared it when its document was read
            const bool isNamesake =
                isOpen && (names.Count(next, *original) > 1 || CountNameInFile(*original) > 1);
            const bool isExpected = isKnown && (!isInFile || isNamesake);
            if ((isExpected || isNamesake) && GetIdentity(*original).IsEmpty())
                SetIdentity(*original, MakeIdentity());
            out.NameOriginal(*original, {name, next.isInternal, isKnown && !isExpected, isExpected});
            WriteReference(out, *original, next, name, isExpected, isNamesake);
        }
    }
    IdentifyNamesakes(content);
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        if (const KString identity = GetIdentity(*member.object); !identity.IsEmpty())
            out.Put("Identity", member.object, identity);
    }
}

} // namespace nyxsdk_cm_infra
