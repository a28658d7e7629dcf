#include "nyxfilesdk/nyxioplugins/native/reading/references.h"

#include "nyxfilesdk/base/memory/memory_reserve.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/nyxioplugins/native/reading/object_creation.h"
#include "nyxfilesdk/nyxioplugins/native/reading/property_templates.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/utilities/images/video.h"

#include <algorithm>
#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

/// Older files nest a record for each document.
void ReadNestedNames(KRecordReader& in, KDocumentNames& names)
{
    // A record "A" whose block holds a record "B" gives the list A, B, with the outermost document
    // first.
    if (auto record = in.Open("Document")) {
        names.push_back(in.Next<KString>());
        if (auto block = in.OpenBlock())
            ReadNestedNames(in, names);
    }
}

KDocumentNames ReadDocumentNames(KRecordReader& in)
{
    KDocumentNames names;
    if (auto record = in.Open("DocumentPath")) {
        while (in.GetFile().FieldReadGetRemain() > 0)
            names.push_back(in.Next<KString>());
    } else {
        ReadNestedNames(in, names);
    }
    return names;
}

/// A scene's file that was moved without its libraries finds them where they were.
KString FindLeftBehind(KRecordReader& in, const KNyxDocumentInfo* fileInfo, const KString& url)
{
    // The url stays as it is when the former place is unknown or the file exists where it leads
    // now. Otherwise, with a former scene /old/s.nyx, the url lib/a.nyx is tried as
    // /old/lib/a.nyx.
    const KString formerFile = fileInfo ? fileInfo->DocumentUrl.Get().ConvertToFileName() : KString();
    if (formerFile.IsEmpty() || FileExist(KString(in.GetFile().GetFullFilePath(url))))
        return url;
    const KString path = MakeFullPath(ExtractDirectoryFromFilePath(formerFile), url);
    return FileExist(path) ? path : url;
}

/// Whether the document, or one around it, was read from one of these files.
bool ComesFrom(const KNyxDocument& document, const std::unordered_set<KString>& files)
{
    for (const KNyxDocument* next = &document; next; next = next->GetDocument()) {
        if (files.contains(GetFileIdentity(GetNativeFile(*next))))
            return true;
    }
    return false;
}

/// The members by name or by identity, as the function gives it. The first of several counts.
template <class Text>
std::unordered_map<KString, KNyxObject*> ListBy(Text getText, const KNyxDocument& document)
{
    std::unordered_map<KString, KNyxObject*> members;
    for (int i = 0; KNyxObject* member = document.GetMember(i); ++i)
        members.try_emplace(getText(*member), member);
    return members;
}

} // namespace

void KReadReferences::Read(KRecordReader& in, const KNyxDocumentInfo* fileInfo)
{
    // Events that ReadSection emits come before the search in Resolve, so a document that a
    // listener opens while handling one can still be found.
    ReadSection(in, fileInfo);
    Resolve(*in.GetDocument());
}

void KReadReferences::ReadSection(KRecordReader& in, const KNyxDocumentInfo* fileInfo)
{
    auto section = in.OpenBlock("References");
    if (!section)
        return;
    std::unordered_set<KString> outside, inside; // documents with originals, and those around the outer ones
    for (KString name, kind; auto block = in.OpenBlock("Reference", name, kind);) {
        // The size before the append is the index of the new entry. Of two blocks with one name,
        // the first keeps the place, and Find does not reach the second.
        mPlaces.try_emplace(name, mReferences.size());
        KReference& reference = mReferences.emplace_back();
        reference.isExternal = kind == "External";
        if (reference.isExternal)
            in.Get("Object", reference.objectName);
        else if (auto object = in.Open("Object"))
            reference.id = in.NextId();
        reference.document = ReadDocumentNames(in);
        in.Get("Identity", reference.identity);
        in.Get("IsNamesake", reference.isNamesake);
        reference.path = JoinNames(reference.document);
        const std::span<const KString> names = reference.document;
        // For an original in the document A, B this adds the paths of no names, of A and of A with
        // B, so a file for an outer document counts as needed, too.
        for (size_t count = 0; reference.isExternal && count <= names.size(); ++count)
            outside.insert(JoinNames(names.first(count)));
        if (!reference.isExternal)
            inside.insert(reference.path);
    }
    while (auto record = in.Open("Identity")) {
        const long long id = in.NextId();
        // The object may not exist yet, so its identity is set after the connections. The text is
        // read at once, while its record is open; an id without an object is passed over.
        in.AfterConnections([&in, id, identity = in.Next<KString>()] {
            if (const KNyxObject* object = in.FindObject(id))
                SetIdentity(*object, identity);
        });
    }
    for (KString url; auto block = in.OpenBlock("FilePathUrl", url);) {
        url = FindLeftBehind(in, fileInfo, url);
        KDocumentPlace::KFile file;
        file.document = ReadDocumentNames(in);
        in.Get("ObjectType", file.type);
        file.path = in.GetFile().GetFullFilePath(url);
        const std::span<const KString> names = file.document;
        KNyxExternalDocumentInfo info;
        info.mFilePathUrl = url;
        info.mDocumentName = names.empty() ? KString() : names.back();
        // For the names A, B, C the parent is A with B. The check for no names keeps size() - 1
        // from wrapping around.
        info.mParentFullName = JoinNames(names.first(names.empty() ? 0 : names.size() - 1));
        info.mClassName = file.type;
        // A document inside this file may also have a file of its own. That is never loaded, since the
        // document would be there twice, even if another version of the outer document holds it, too.
        const KString path = JoinNames(names);
        // A nested document counts as in this file as soon as a reference inside it has that path.
        // A single name counts only if no external original lies in it or below: with A in both
        // sets, the event for A goes out.
        const bool isInFile = inside.contains(path) && (names.size() > 1 || !outside.contains(path));
        if (!isInFile && (outside.contains(path) || !in.Is(eVersion7)))
            in.GetDocument()->Emit(KNyxEventReferencedDocument(info));
        mFiles.push_back(std::move(file));
    }
}

/// Finds originals in the open documents of their paths: by identity, then the rest by name. Of several
/// documents with one path, those from the files that are named here come first, and then the last opened.
void KReadReferences::Resolve(const KNyxDocument& target)
{
    std::unordered_map<KString, std::vector<KReference*>> missing; // by path
    for (KReference& reference : mReferences) {
        if (reference.isExternal)
            missing[reference.path].push_back(&reference);
    }
    const KNyxSdkManager& manager = *target.GetNyxSdkManager();
    std::vector<const KNyxDocument*> documents;
    // Counting down puts the last opened document first; with nothing missing, the loop does not
    // run.
    for (int i = missing.empty() ? 0 : KNyxGetManagerSrcCount<KNyxDocument>(&manager); i-- > 0;) {
        const KNyxDocument* document = KNyxGetManagerSrc<KNyxDocument>(&manager, i);
        if (document != &target && missing.contains(document->GetPathToRootDocument()))
            documents.push_back(document);
    }
    std::unordered_set<KString> files;
    for (const KDocumentPlace::KFile& file : mFiles)
        files.insert(GetFileIdentity(file.path));
    // A stable partition keeps the last opened first within both groups.
    std::ranges::stable_partition(documents,
                                  [&](const KNyxDocument* document) { return ComesFrom(*document, files); });
    auto find = [&](auto getText, auto getWanted) {
        for (const KNyxDocument* document : documents) {
            std::vector<KReference*>& wanted = missing[document->GetPathToRootDocument()];
            if (wanted.empty())
                continue;
            const std::unordered_map<KString, KNyxObject*> members = ListBy(getText, *document);
            // What is found leaves the wanted list, so a later document can't replace the match,
            // and the second pass sees just the rest.
            std::erase_if(wanted, [&](KReference* reference) {
                const KString text = getWanted(*reference);
                const auto found = text.IsEmpty() ? members.end() : members.find(text);
                if (found != members.end())
                    reference->object = found->second;
                return found != members.end();
            });
        }
    };
    // All these documents are searched by identity before a name is tried, so a renamed original
    // wins over another object that has its old name now.
    find(GetIdentity, [](const KReference& reference) { return reference.identity; });
    find(GetNameInFile,
         [](const KReference& reference) { return reference.isNamesake ? KString() : reference.objectName; });
}

void KReadReferences::ReadMissing(KRecordReader& in, const KPropertyTemplates& templates)
{
    auto section = in.OpenBlock("Originals");
    for (KString name, type, subtype; auto block = in.OpenBlock("Original", name, type, subtype);) {
        KMemoryReserve::Checkpoint();
        const auto found = mPlaces.find(name);
        KReference* reference = found != mPlaces.end() ? &mReferences[found->second] : nullptr;
        const KObjectKind* kind = FindObjectKind(type, subtype, in.GetLayout());
        // Entries for unknown names, for originals inside this file and for those that Resolve has
        // found are passed over.
        if (!reference || !reference->isExternal || reference->object || (kind && !kind->className))
            continue;
        const KString ownName = KNyxObject::StripPrefix(reference->objectName);
        // CreateObject takes name and subtype from the head. Assigning a whole new head also
        // clears the original of the entry before.
        in.mHead = {.name = ownName, .subtype = subtype};
        KNyxObjectOwner object(CreateObject(in, type, kind));
        if (!object || object->GetClassId().Is(KNyxClassKind::eDocument))
            continue;
        templates.ApplyTo(*object);
        ReadOriginal(in, kind, *object);
        object->SetInitialName(ownName);
        Replace(in, *reference, *object, true);
        mReplacements.emplace_back(object.Release());
    }
    in.mHead = {};
}

KReadReferences::~KReadReferences()
{
    for (KNyxObject* object : mReplacements) {
        if (object && object->GetReferencedByCount() == 0)
            object->Destroy();
    }
}

KNyxObject* KReadReferences::Find(const KRecordReader& in, const KString& name) const
{
    auto found = mPlaces.find(name);
    if (found == mPlaces.end())
        return nullptr;
    const KReference& reference = mReferences[found->second];
    if (reference.isExternal)
        return reference.object;
    return in.FindObject(reference.id);
}

KNyxObject* KReadReferences::ReplaceMissing(KRecordReader& in, const KString& name,
                                            const kNyxClassId& classId)
{
    const auto found = mPlaces.find(name);
    if (found == mPlaces.end() || !IsFollowed(classId))
        return nullptr;
    KReference& reference = mReferences[found->second];
    if (!reference.isExternal || reference.isNamesake)
        return nullptr;
    auto* object = KNyxCast<KNyxObject>(
        in.GetManager().CreateClass(classId, KNyxObject::StripPrefix(reference.objectName)));
    if (!object)
        return nullptr;
    if (in.mTemplates) // else the instances would take the file's values of the class as their own
        in.mTemplates->ApplyTo(*object);
    // This object has no values saved for the original, and unlike those of ReadMissing it is not
    // listed for the destructor.
    Replace(in, reference, *object, false);
    return object;
}

void KReadReferences::Replace(KRecordReader& in, KReference& reference, KNyxObject& object, bool hasValues)
{
    KMissingOriginal missing{{reference.document, {}}, reference.objectName, reference.isNamesake, hasValues};
    for (const KDocumentPlace::KFile& file : mFiles) {
        // Keeps the files of the document itself and of those around it. For an original in A, B,
        // files for A and for A, B fit, but not those for A, C or for A, B, C.
        if (file.document.size() <= reference.document.size() &&
            std::ranges::equal(file.document, std::span(reference.document).first(file.document.size())))
            missing.place.files.push_back(file);
    }
    // Textures and lights have their pictures from their own originals, whose videos may be made anew.
    if (!missing.place.files.empty() && !reference.isNamesake && !object.Is(KNyxVideo::ClassId) &&
        mNotices.emplace(reference.path, hasValues).second) {
        // Reached once at most for the same path and hasValues, because emplace fails on a repeat;
        // fifty missing objects of one document don't make fifty notices.
        in.GetError().SetLastErrorID(KNyxReaderErrors::eUnidentifiedError);
        in.AddNotice(KString("Objects of the document \"") + reference.path + "\" are missing, such as \"" +
                     reference.objectName + '"' + (hasValues ? ", and shown as they were saved" : ""));
    }
    LetStandFor(object, std::move(missing));
    SetIdentity(object, reference.identity);
    reference.object = &object;
}

} // namespace nyxsdk_cm_infra
