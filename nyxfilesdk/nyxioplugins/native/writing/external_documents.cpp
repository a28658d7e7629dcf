#include "nyxfilesdk/nyxioplugins/native/writing/external_documents.h"

#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/objects/missing_original.h"
#include "nyxfilesdk/utilities/images/video.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// The copy is a part of the written file. Other properties keep where its original lies.
void SetUrls(KNyxDocumentInfo& info, const KNyxDocument& document, const KNyxDocumentInfo& written)
{
    const KNyxDocumentInfo& original = *document.GetDocumentInfo();
    info.SetWorkingFolder(written.GetWorkingFolder());
    for (auto url : {&KNyxDocumentInfo::SrcDocumentUrl, &KNyxDocumentInfo::DocumentUrl}) {
        const KString name = KString("Original_") + (info.*url).GetName();
        KNyxProperty::Create(&info, name, (info.*url).GetPropertyDataType()).Set((original.*url).Get());
        (info.*url).Set((written.*url).Get());
    }
}

} // namespace

bool IsCopyInFile(const KNyxDocumentInfo& info)
{
    return info.FindProperty("Original_SrcDocumentUrl").IsValid();
}

KExternalDocuments::KExternalDocuments(KNyxDocument& document) : mDocument(document)
{
    std::vector<KNyxObject*> originals;
    document.ForEachHeld<KNyxDocument>([&](const KNyxObject& member) {
        if (KNyxObject* original = member.GetReferenceTo(); original && original->GetDocument())
            originals.push_back(original);
    });
    for (KNyxObject* original : originals)
        Bring(*original);
    // Shaders come along with the objects that they shade, also from further documents.
    for (size_t i = 0; i < mBrought.size(); ++i) {
        for (int j = 0; KNyxImplementation* implementation = mBrought[i]->GetImplementation(j); ++j)
            Bring(*implementation);
    }
    // Textures that were made in memory have no videos yet. The new videos end with the copies.
    for (const auto& [original, copy] : mCopies)
        copy->ConnectVideos();
    for (KNyxObject* object : mBrought) {
        if (auto* video = KNyxCast<KNyxVideo>(object))
            mRelativeNames.emplace_back(video, video->GetRelativeFileName());
    }
}

KExternalDocuments::~KExternalDocuments()
{
    for (const auto& [video, name] : mRelativeNames) {
        if (video)
            video->SetRelativeFileName(name);
    }
}

/// Puts the object and all that it needs into the copy of its document, unless they are in the file already.
void KExternalDocuments::Bring(KNyxObject& external)
{
    KNyxDocument* const home = external.GetDocument();
    std::vector<KNyxObject*> waiting{&external};
    while (!waiting.empty()) {
        KNyxObject* object = waiting.back();
        waiting.pop_back();
        if (!object || object->GetClassId().Is(KNyxClassKind::eDocument) || FindMissingOriginal(*object) ||
            LiesIn(*object, mDocument))
            continue;
        if (!mMembers.Add(*object, GetCopy(home)))
            continue;
        mBrought.push_back(object);
        waiting.push_back(object->GetReferenceTo());
        ForEachBelonging(*object, [&](KNyxObject& belonging) { waiting.push_back(&belonging); });
    }
}

/// Copies lie in each other as their originals do. Objects of no document go beside the outermost copies.
KNyxDocument& KExternalDocuments::GetCopy(KNyxDocument* document)
{
    if (!mExternals)
        mExternals.Reset(KNyxDocument::Create(&mDocument, "Externals"));
    KArrayTemplate<KNyxDocument*> path;
    if (document)
        document->GetDocumentPathToRootDocument(path, true);
    KNyxDocument* container = mExternals;
    for (int i = 0; i < path.GetCount(); ++i) {
        KNyxDocument*& copy = mCopies[path[i]];
        if (!copy) {
            copy = KNyxDocument::Create(container, path[i]->GetName());
            copy->SetPeripheral(path[i]->GetPeripheral()); // holds the content that is unloaded
            if (path[i]->GetDocumentInfo() && copy->GetDocumentInfo() && mDocument.GetDocumentInfo())
                SetUrls(*copy->GetDocumentInfo(), *path[i], *mDocument.GetDocumentInfo());
        }
        container = copy;
    }
    return *container;
}

} // namespace nyxsdk_cm_infra
