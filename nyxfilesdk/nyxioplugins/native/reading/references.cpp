#include "nyxfilesdk/nyxioplugins/native/reading/references.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/io/error_table.h"
#include "nyxfilesdk/io/io_events.h"
#include "nyxfilesdk/manager/sdk_manager.h"

#include <unordered_set>

namespace nyxsdk_cm_infra
{
namespace
{

/// The names of a document and of those around it.
struct KDocumentPath
{
    void Descend(const KString& inner)
    {
        if (!parents.IsEmpty())
            parents += "::";
        parents += name;
        name = inner;
    }
    KString GetText() const { return parents.IsEmpty() ? name : parents + "::" + name; }

    KString parents;
    KString name;
};

/// Older files nest a record for each document.
void ReadNestedDocuments(KRecordReader& in, KDocumentPath& path)
{
    if (auto record = in.Open("Document")) {
        path.Descend(in.Next<KString>());
        if (auto block = in.OpenBlock())
            ReadNestedDocuments(in, path);
    }
}

KDocumentPath ReadDocumentPath(KRecordReader& in)
{
    KDocumentPath path;
    if (auto record = in.Open("DocumentPath")) {
        while (in.GetFile().FieldReadGetRemain() > 0)
            path.Descend(in.Next<KString>());
    } else {
        ReadNestedDocuments(in, path);
    }
    return path;
}

} // namespace

void KReadReferences::Read(KRecordReader& in)
{
    ReadSection(in);
    Resolve(*in.GetDocument());
    for (const KReference& reference : mReferences) {
        if (reference.isExternal && !reference.object) {
            in.GetError().SetLastErrorID(KNyxReaderErrors::eUnidentifiedError);
            in.AddNotice(KString("The object \"") + reference.objectName + "\" of the document \"" +
                         reference.path + "\" is missing");
        }
    }
}

void KReadReferences::ReadSection(KRecordReader& in)
{
    auto section = in.OpenBlock("References");
    if (!section)
        return;
    std::unordered_set<KString> paths;
    for (KString name, kind; auto block = in.OpenBlock("Reference", name, kind);) {
        mPlaces.try_emplace(name, mReferences.size());
        KReference& reference = mReferences.emplace_back();
        reference.isExternal = kind == "External";
        if (reference.isExternal)
            in.Get("Object", reference.objectName);
        else if (auto object = in.Open("Object"))
            reference.id = in.NextId();
        reference.path = ReadDocumentPath(in).GetText();
        paths.insert(reference.path);
    }
    for (KString url; auto block = in.OpenBlock("FilePathUrl", url);) {
        const KDocumentPath path = ReadDocumentPath(in);
        KNyxExternalDocumentInfo info;
        info.mFilePathUrl = url;
        info.mDocumentName = path.name;
        info.mParentFullName = path.parents;
        in.Get("ObjectType", info.mClassName);
        if (!in.Is(eVersion7) || paths.contains(path.GetText()))
            in.GetDocument()->Emit(KNyxEventReferencedDocument(info));
    }
}

/// Of documents with one path, and of objects with one name, the last one counts.
void KReadReferences::Resolve(const KNyxDocument& target)
{
    std::unordered_map<KString, std::vector<KReference*>> external; // by path
    for (KReference& reference : mReferences) {
        if (reference.isExternal)
            external[reference.path].push_back(&reference);
    }
    const KNyxSdkManager& manager = *target.GetNyxSdkManager();
    const int documentCount = external.empty() ? 0 : KNyxGetManagerSrcCount<KNyxDocument>(&manager);
    for (int i = 0; i < documentCount; ++i) {
        const KNyxDocument* document = KNyxGetManagerSrc<KNyxDocument>(&manager, i);
        auto wanted = document != &target ? external.find(document->GetPathToRootDocument()) : external.end();
        if (wanted == external.end())
            continue;
        std::unordered_map<KString, KNyxObject*> members;
        for (int j = 0; KNyxObject* member = document->GetSrcObject(j); ++j)
            members[member->GetNameWithNameSpacePrefix()] = member;
        for (KReference* reference : wanted->second) {
            if (auto found = members.find(reference->objectName); found != members.end())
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

} // namespace nyxsdk_cm_infra
