/*
 * Reads the list of originals that objects of a file refer to, and finds those originals in the
 * file or in other loaded documents. Read fills the list and then announces the outside documents,
 * so that listeners can load them. Resolve afterwards matches external entries by document path
 * and object name, and Find answers by the name used in the file. External originals are stored as
 * pointers by Resolve, while the file's own are looked up by id at each call of Find.
 */
#include "nyxfilesdk/nyxioplugins/native/read_references.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{
namespace
{

void AddToPath(KString& path, const KString& name)
{
    if (!path.IsEmpty())
        path += "::";
    path += name;
}

/// Older files nest a record for each document.
void AddNestedDocuments(KRecordReader& in, KString& path)
{
    // Each level lies in the block of the one before, so the outermost name is added first.
    if (auto record = in.Open("Document")) {
        AddToPath(path, in.Next<KString>());
        if (auto block = in.OpenBlock())
            AddNestedDocuments(in, path);
    }
}

KString ReadDocumentPath(KRecordReader& in)
{
    KString path;
    if (auto record = in.Open("DocumentPath")) {
        // Here all names stand in one record, the outermost first; the loop ends when no value is
        // left.
        while (in.GetFile().FieldReadGetRemain() > 0)
            AddToPath(path, in.Next<KString>());
    } else {
        AddNestedDocuments(in, path);
    }
    return path;
}

} // namespace

void KReadReferences::Read(KRecordReader& in)
{
    auto section = in.OpenBlock("References");
    if (!section)
        return;
    KString text, kind;
    while (auto block = in.OpenBlock("Reference", text, kind)) {
        // The size is taken before the entry is added, so it is the new entry's index. If a name
        // occurs twice, the first entry keeps it.
        mPlaces.try_emplace(text, mReferences.size());
        KReference& reference = mReferences.emplace_back();
        reference.isExternal = kind == "External";
        // An external original is known by name only; one in this file also has an id.
        if (reference.isExternal)
            in.Get("Object", reference.objectName);
        else
            in.Get("Object", reference.id, reference.objectName);
        reference.path = ReadDocumentPath(in);
    }
    // Runs after all references are read, because each announcement is checked against their
    // paths.
    while (auto block = in.OpenBlock("FilePathUrl", text))
        AnnounceDocument(in, text);
}

/// The open block tells of a document in a file of its own.
void KReadReferences::AnnounceDocument(KRecordReader& in, const KString& url)
{
    KNyxExternalDocumentInfo info;
    info.mFilePathUrl = url;
    in.Get("ObjectType", info.mClassName);
    const KString path = ReadDocumentPath(in);
    // For "Library::Chairs" the last separator is at 7, so the name is "Chairs" and the parent is
    // "Library". A path without a separator is all name and has no parent.
    const size_t end = path.View().rfind("::");
    info.mDocumentName = end == std::string_view::npos ? path : KString(path.View().substr(end + 2));
    info.mParentFullName = end == std::string_view::npos ? KString() : KString(path.View().substr(0, end));
    // Documents that no reference needs are not announced.
    if (std::ranges::find(mReferences, path, &KReference::path) != mReferences.end())
        in.GetDocument()->Emit(KNyxEventReferencedDocument(info));
}

bool KReadReferences::Resolve(const KNyxDocument& target)
{
    // The pointers hold because no reference is added while this runs.
    std::unordered_map<KString, std::vector<KReference*>> missing; // by path
    for (KReference& reference : mReferences) {
        if (reference.isExternal)
            missing[reference.path].push_back(&reference);
    }
    const KNyxSdkManager& manager = *target.GetNyxSdkManager();
    const int documentCount = missing.empty() ? 0 : KNyxGetManagerSrcCount<KNyxDocument>(&manager);
    for (int i = 0; i < documentCount; ++i) {
        const KNyxDocument* document = KNyxGetManagerSrc<KNyxDocument>(&manager, i);
        // The target itself is never searched, even when its path matches.
        auto wanted = document != &target ? missing.find(document->GetPathToRootDocument()) : missing.end();
        if (wanted == missing.end())
            continue;
        std::unordered_map<KString, KNyxObject*> members;
        // Of several members with the same name, the first one counts.
        for (int j = 0; KNyxObject* member = document->GetSrcObject(j); ++j)
            members.try_emplace(member->GetNameWithNameSpacePrefix(), member);
        // Originals that are found leave the list; the rest stay for another document with the
        // same path.
        std::erase_if(wanted->second, [&](KReference* reference) {
            auto found = members.find(reference->objectName);
            reference->object = found != members.end() ? found->second : nullptr;
            return reference->object != nullptr;
        });
        if (wanted->second.empty())
            missing.erase(wanted);
    }
    // True also when the file has no external references at all.
    return missing.empty();
}

KNyxObject* KReadReferences::Find(const KRecordReader& in, const KString& name) const
{
    auto found = mPlaces.find(name);
    if (found == mPlaces.end())
        return nullptr;
    const KReference& reference = mReferences[found->second];
    // The id is looked up at the time of the call, so the same name can give null first and the
    // object once it has been read.
    return reference.isExternal ? reference.object : in.FindObject(reference.id);
}

} // namespace nyxsdk_cm_infra
