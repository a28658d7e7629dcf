#include "nyxfilesdk/nyxioplugins/native/reading/references.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/inner_documents.h"
#include "nyxfilesdk/documents/native_file.h"
#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/manager/sdk_manager.h"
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

/// A scene's file that is moved alone leaves its libraries where they were.
KString FindLeftBehind(KRecordReader& in, const KNyxDocumentInfo* fileInfo, const KString& url)
{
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

/// By their names, and by the identities of those that have one. Of objects with one name the first one
/// counts: the others joined the document after the reference was written.
std::unordered_map<KString, KNyxObject*> ListByName(const KNyxDocument& document)
{
    std::unordered_map<KString, KNyxObject*> members;
    for (int i = 0; KNyxObject* member = document.GetSrcObject(i); ++i) {
        if (const KString identity = GetIdentity(*member); !identity.IsEmpty())
            members.try_emplace(identity, member);
        KNyxObject*& first = members.try_emplace(GetNameInFile(*member), member).first->second;
        if (GetPlaceStamp(*member) < GetPlaceStamp(*first))
            first = member;
    }
    return members;
}

} // namespace

void KReadReferences::Read(KRecordReader& in, const KNyxDocumentInfo* fileInfo)
{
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
        for (size_t count = 0; reference.isExternal && count <= names.size(); ++count)
            outside.insert(JoinNames(names.first(count)));
        if (!reference.isExternal)
            inside.insert(reference.path);
    }
    while (auto record = in.Open("Identity")) {
        const long long id = in.NextId();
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
        info.mParentFullName = JoinNames(names.first(names.empty() ? 0 : names.size() - 1));
        info.mClassName = file.type;
        // What lies in this file may have one of its own as well: it is not to come twice, also where another
        // version of the outer document has such a one.
        const KString path = JoinNames(names);
        const bool isInFile = inside.contains(path) && (names.size() > 1 || !outside.contains(path));
        if (!isInFile && (outside.contains(path) || !in.Is(eVersion7)))
            in.GetDocument()->Emit(KNyxEventReferencedDocument(info));
        mFiles.push_back(std::move(file));
    }
}

/// Of documents with one path the last one counts. But what lies in a file that is named here comes before
/// what another project calls the same.
void KReadReferences::Resolve(const KNyxDocument& target)
{
    std::unordered_map<KString, std::vector<KReference*>> external; // by path
    for (KReference& reference : mReferences) {
        if (reference.isExternal)
            external[reference.path].push_back(&reference);
    }
    const KNyxSdkManager& manager = *target.GetNyxSdkManager();
    const int documentCount = external.empty() ? 0 : KNyxGetManagerSrcCount<KNyxDocument>(&manager);
    std::vector<const KNyxDocument*> documents;
    for (int i = 0; i < documentCount; ++i) {
        const KNyxDocument* document = KNyxGetManagerSrc<KNyxDocument>(&manager, i);
        if (document != &target && external.contains(document->GetPathToRootDocument()))
            documents.push_back(document);
    }
    std::unordered_set<KString> files;
    for (const KDocumentPlace::KFile& file : mFiles)
        files.insert(GetFileIdentity(file.path));
    std::ranges::stable_partition(documents,
                                  [&](const KNyxDocument* document) { return !ComesFrom(*document, files); });
    for (const KNyxDocument* document : documents) {
        const auto wanted = external.find(document->GetPathToRootDocument());
        const std::unordered_map<KString, KNyxObject*> members = ListByName(*document);
        for (KReference* reference : wanted->second) {
            const KString& identity = reference->identity;
            const auto found = members.find(identity.IsEmpty() ? reference->objectName : identity);
            if (found != members.end())
                reference->object = found->second;
        }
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
    // Textures and lights have their pictures from their own originals, whose videos may be made anew.
    if (!classId.Is(KNyxVideo::ClassId)) {
        in.GetError().SetLastErrorID(KNyxReaderErrors::eUnidentifiedError);
        in.AddNotice(KString("The object \"") + reference.objectName + "\" of the document \"" +
                     reference.path + "\" is missing");
    }
    auto* object = KNyxCast<KNyxObject>(
        in.GetManager().CreateClass(classId, KNyxObject::StripPrefix(reference.objectName)));
    if (!object)
        return nullptr;
    if (in.mTemplates) // else the instances would take the file's values of the class as their own
        in.mTemplates->ApplyTo(*object);
    KMissingOriginal missing{{reference.document, {}}, reference.objectName};
    for (const KDocumentPlace::KFile& file : mFiles) {
        if (file.document.size() <= reference.document.size() &&
            std::ranges::equal(file.document, std::span(reference.document).first(file.document.size())))
            missing.place.files.push_back(file);
    }
    LetStandFor(*object, std::move(missing));
    if (!reference.identity.IsEmpty())
        SetIdentity(*object, reference.identity);
    reference.object = object;
    return object;
}

void LendToWaiting(KNyxDocument& read, const KString& fileName, uint64_t firstNewId)
{
    const KString identity = GetFileIdentity(fileName);
    auto isMeant = [&](const KMissingOriginal& missing) { // another project may have a document of that name
        return std::ranges::any_of(missing.place.files, [&](const KDocumentPlace::KFile& file) {
            return GetFileIdentity(file.path) == identity;
        });
    };
    std::unordered_map<KString, std::unordered_set<KNyxObject*>> waiting; // by the paths of the documents
    const KNyxSdkManager* manager = read.GetNyxSdkManager();
    for (int i = 0; auto* document = KNyxGetManagerSrc<KNyxDocument>(manager, i); ++i) {
        const bool isNew = document->GetUniqueID() >= firstNewId;
        for (int j = 0; const KNyxObject* member = isNew ? document->GetMember(j) : nullptr; ++j) {
            KNyxObject* original = member->GetReferenceTo();
            if (const KMissingOriginal* missing = original ? FindMissingOriginal(*original) : nullptr;
                missing && isMeant(*missing))
                waiting[JoinNames(missing->place.names)].insert(original);
        }
    }
    if (waiting.empty())
        return;
    for (const KNyxDocument* document : ListDocuments(read)) {
        const auto found = waiting.find(document->GetPathToRootDocument());
        if (found == waiting.end())
            continue;
        const std::unordered_map<KString, KNyxObject*> members = ListByName(*document);
        for (KNyxObject* original : found->second) {
            const auto member = members.find(FindMissingOriginal(*original)->name);
            const KNyxObject* source = member != members.end() ? member->second : nullptr;
            KNyxProperty next = source ? source->GetFirstProperty() : KNyxProperty();
            for (; next.IsValid(); next = source->GetNextProperty(next)) {
                if (KNyxProperty same = original->FindPropertyHierarchical(next.GetHierarchicalName());
                    same.IsValid())
                    same.CopyValue(next);
            }
        }
    }
}

} // namespace nyxsdk_cm_infra
