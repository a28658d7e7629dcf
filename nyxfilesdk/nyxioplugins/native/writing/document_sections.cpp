#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/library.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/native/records/object_kinds.h"
#include "nyxfilesdk/nyxioplugins/native/records/scene_records.h"
#include "nyxfilesdk/nyxioplugins/native/writing/sections.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// A library has no type of its own; it needs a word to come back as what it is.
const char* GetDocumentType(const KNyxDocument& document, const char* ofLibrary)
{
    const kNyxClassId classId = document.GetRuntimeClassId();
    return classId == KNyxLibrary::ClassId ? ofLibrary : classId.GetNyxFileTypeName(true);
}

void WriteDocument(KRecordWriter& out, KNyxDocument& document)
{
    auto block =
        out.OpenBlock("Document", &document, document.GetName(), GetDocumentType(document, "KNyxLibrary"));
    WriteProperties(out, document);
    WriteObjectFlags(out, document);
    if (const auto* scene = KNyxCast<KNyxScene>(&document))
        out.Put("RootNode", scene->GetRootNode());
    // That of the written document stands in the header.
    if (&document != &out.GetDocument())
        WriteSceneInfo(out, document.GetDocumentInfo());
}

using KPath = KArrayTemplate<KNyxDocument*>;

/// Before version 7 the record of each document holds that of the next.
void WriteNestedPath(KRecordWriter& out, const KPath& path, int first)
{
    if (first < path.GetCount() && out.GetFile().GetLastErrorID() == KNyx::eNoError) {
        auto block = out.OpenBlock("Document", path[first]->GetNameOnly());
        WriteNestedPath(out, path, first + 1);
    }
}

void WritePath(KRecordWriter& out, const KPath& path)
{
    if (!out.Is(eVersion7))
        return WriteNestedPath(out, path, 0);
    out.GetFile().FieldWriteBegin("DocumentPath");
    for (int i = 0; i < path.GetCount(); ++i)
        out.Add(path[i]->GetNameOnly());
    out.GetFile().FieldWriteEnd();
}

/// A document with originals, inside the file or not.
struct KReferencedDocument
{
    KNyxDocument* document;
    std::vector<const KNyxObject*> originals;
};

/// Whether a reader will find the object with its values. What is made from any other is written in full.
bool ServesAsOriginal(KRecordWriter& out, const KNyxObject& original, const KDocumentContent& content)
{
    if (!original.GetDocument() || original.GetClassId().Is(KNyxClassKind::eDocument))
        return false;
    const KNyxDocument* document = content.FindDocument(&original);
    return !document ||
           !(IsUnsaved(original) || IsRootNode(original, document) ||
             IsPassedOver(out.FindKind(original), out.Is(eVersion7) ? *document : out.GetDocument()));
}

std::vector<KReferencedDocument> FindOriginals(KRecordWriter& out, const KDocumentContent& content)
{
    std::vector<KReferencedDocument> documents;
    std::unordered_map<const KNyxDocument*, size_t> places;
    std::unordered_set<const KNyxObject*> known;
    for (const KDocumentContent::KMember& member : content.GetMembers()) {
        const KNyxObject* original = member.object->GetReferenceTo();
        if (!original || !known.insert(original).second || !ServesAsOriginal(out, *original, content))
            continue;
        auto [place, isNew] = places.try_emplace(original->GetDocument(), documents.size());
        if (isNew)
            documents.push_back({original->GetDocument(), {}});
        documents[place->second].originals.push_back(original);
    }
    return documents;
}

/// Where the file of another document lies, if that is known.
void WriteFilePath(KRecordWriter& out, KNyxDocument& document)
{
    const KNyxDocumentInfo* info = document.GetDocumentInfo();
    const KString file = info ? info->SrcDocumentUrl.Get().ConvertToFileName() : KString();
    if (file.IsEmpty())
        return;
    auto block = out.OpenBlock("FilePathUrl", out.GetFile().GetRelativeFilePath(KFullPath(file)));
    out.Put("ObjectType", GetDocumentType(document, "Library"));
    KPath path;
    document.GetDocumentPathToRootDocument(path, true);
    WritePath(out, path);
}

void WriteReference(KRecordWriter& out, const KNyxObject& original, const KPath& path, const KString& name)
{
    const bool isInternal = path.Find(&out.GetDocument()) >= 0;
    out.NameOriginal(original, name, isInternal);
    auto block = out.OpenBlock("Reference", name, isInternal ? "Internal" : "External");
    const KString fullName = original.GetNameWithNameSpacePrefix();
    if (!out.Is(eVersion7))
        auto empty = out.OpenBlock("Object", isInternal ? out.GetStoredName(original) : fullName);
    else if (isInternal)
        out.Put("Object", &original, fullName);
    else
        out.Put("Object", fullName);
    WritePath(out, path);
}

} // namespace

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

void WriteReferences(KRecordWriter& out, const KDocumentContent& content)
{
    out.PutHeadline("Document References");
    auto section = out.OpenBlock("References");
    const std::vector<KReferencedDocument> referenced = FindOriginals(out, content);
    for (const auto& [document, originals] : referenced)
        WriteFilePath(out, *document);
    int number = 0;
    for (const auto& [document, originals] : referenced) {
        KPath path;
        document->GetDocumentPathToRootDocument(path, true);
        for (const KNyxObject* original : originals) {
            const KString name = KString("Reference_") + ++number;
            WriteReference(out, *original, path, name);
        }
    }
}

} // namespace nyxsdk_cm_infra
