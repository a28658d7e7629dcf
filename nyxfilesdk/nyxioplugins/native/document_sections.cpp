#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/nyxioplugins/native/nyx7_sections.h"
#include "nyxfilesdk/nyxioplugins/native/property_values.h"
#include "nyxfilesdk/nyxioplugins/native/scene_records.h"
#include "nyxfilesdk/scene/node.h"
#include "nyxfilesdk/scene/scene.h"

namespace nyxsdk_cm_infra
{
namespace
{

constexpr const char* kLibraryClass = "KNyxLibrary";

void WriteDocument(KRecordWriter& out, KNyxDocument& document)
{
    // A library has no type of its own. By its class it comes back as what it is.
    const kNyxClassId classId = document.GetRuntimeClassId();
    const bool isLibrary = classId.GetName() == std::string_view(kLibraryClass);
    auto block = out.OpenBlock("Document", &document, document.GetName(),
                               isLibrary ? kLibraryClass : classId.GetNyxFileTypeName(true));
    WriteProperties(out, document);
    WriteObjectFlags(out, document);
    if (const auto* scene = KNyxCast<KNyxScene>(&document))
        out.Put("RootNode", scene->GetRootNode());
    // That of the written document stands in the header.
    if (&document != &out.GetDocument())
        WriteSceneInfo(out, document.GetDocumentInfo());
}

using KPath = KArrayTemplate<KNyxDocument*>;

void WritePath(KRecordWriter& out, const KPath& path)
{
    out.GetFile().FieldWriteBegin("DocumentPath");
    for (int i = 0; i < path.GetCount(); ++i)
        out.Add(path[i]->GetNameOnly());
    out.GetFile().FieldWriteEnd();
}

/// Where the file of another document lies, if that is known.
void WriteFilePath(KRecordWriter& out, KNyxDocument& document)
{
    const KNyxDocumentInfo* info = document.GetDocumentInfo();
    const KString file = info ? info->SrcDocumentUrl.Get().ConvertToFileName() : KString();
    if (file.IsEmpty())
        return;
    const kNyxClassId classId = document.GetRuntimeClassId();
    const bool isLibrary = classId.GetName() == std::string_view(kLibraryClass);
    auto block = out.OpenBlock("FilePathUrl", out.GetFile().GetRelativeFilePath(KFullPath(file)));
    out.Put("ObjectType", isLibrary ? "Library" : classId.GetNyxFileTypeName(true));
    KPath path;
    document.GetDocumentPathToRootDocument(path, true);
    WritePath(out, path);
}

void WriteReference(KRecordWriter& out, const KNyxObject& original, const KPath& path, const KString& name)
{
    const bool isInternal = path.Find(&out.GetDocument()) >= 0;
    auto block = out.OpenBlock("Reference", name, isInternal ? "Internal" : "External");
    if (isInternal)
        out.Put("Object", &original, original.GetNameWithNameSpacePrefix());
    else
        out.Put("Object", original.GetNameWithNameSpacePrefix());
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

void WriteReferences(KRecordWriter& out)
{
    out.PutHeadline("Document References");
    auto section = out.OpenBlock("References");
    KPath documents;
    out.GetDocument().GetReferencedDocuments(documents);
    for (int i = 0; i < documents.GetCount(); ++i)
        WriteFilePath(out, *documents[i]);
    int number = 0;
    for (int i = 0; i < documents.GetCount(); ++i) {
        KPath path;
        documents[i]->GetDocumentPathToRootDocument(path, true);
        KArrayTemplate<KNyxObject*> originals;
        out.GetDocument().GetReferencedObjects(documents[i], originals);
        for (int j = 0; j < originals.GetCount(); ++j) {
            const KString name = KString("Reference_") + ++number;
            out.NameOriginal(*originals[j], name);
            WriteReference(out, *originals[j], path, name);
        }
    }
}

} // namespace nyxsdk_cm_infra
