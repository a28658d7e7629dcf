#include "nyxfilesdk/nyxioplugins/native/external_documents.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/documents/implementation.h"
#include "nyxfilesdk/nyxioplugins/native/document_content.h"

namespace nyxsdk_cm_infra
{
namespace
{

bool LiesIn(const KNyxObject& object, const KNyxDocument& outer)
{
    const KNyxDocument* document = object.GetDocument();
    while (document && document != &outer)
        document = document->GetDocument();
    return document;
}

/// Changes the membership alone: nobody is asked, and nothing that is connected goes along.
void Move(KNyxObject& object, KNyxDocument* from, KNyxDocument* to)
{
    auto rootOf = [](KNyxObject& owner) { return owner.GetRootProperty().GetPropertyHandle(); };
    if (from)
        rootOf(*from).DisconnectSrc(rootOf(object));
    if (to)
        rootOf(*to).ConnectSrc(rootOf(object), 0);
}

/// The copy is a part of the written file. Where its original lies is kept beside that.
void SetUrls(KNyxDocumentInfo& info, const KNyxDocumentInfo& original, const KNyxDocumentInfo& written)
{
    for (auto url : {&KNyxDocumentInfo::SrcDocumentUrl, &KNyxDocumentInfo::DocumentUrl}) {
        const KString name = KString("Original_") + (info.*url).GetName();
        KNyxProperty::Create(&info, name, (info.*url).GetPropertyDataType()).Set((original.*url).Get());
        (info.*url).Set((written.*url).Get());
    }
}

} // namespace

KExternalDocuments::KExternalDocuments(KNyxDocument& document) : mDocument(document)
{
    const KDocumentContent content(document);
    for (const KNyxObject* member : content.GetMembers()) {
        KNyxObject* original = member->GetReferenceTo();
        if (original && original->GetDocument() && !LiesIn(*original, document))
            Bring(*original);
    }
    // Shaders come along with what they shade. They may lie in yet other documents.
    for (size_t i = 0; i < mMoves.size(); ++i) {
        for (int j = 0; KNyxImplementation* implementation = mMoves[i].object->GetImplementation(j); ++j) {
            if (!LiesIn(*implementation, document))
                Bring(*implementation);
        }
    }
}

KExternalDocuments::~KExternalDocuments()
{
    for (const auto& [object, home, copy] : mMoves)
        Move(*object, copy, home);
    if (mExternals)
        mExternals->Destroy(true);
}

/// Moves the object and all that it needs into the copy of its document.
void KExternalDocuments::Bring(KNyxObject& external)
{
    KNyxDocument* copy = GetCopy(external.GetDocument());
    std::vector<KNyxObject*> waiting{&external};
    while (!waiting.empty()) {
        KNyxObject* object = waiting.back();
        waiting.pop_back();
        if (!object || object->GetClassId().Is(KNyxClassKind::eDocument) || LiesIn(*object, mDocument) ||
            !mKnown.insert(object).second)
            continue;
        KNyxDocument* home = object->GetDocument();
        mMoves.push_back({object, home, copy});
        Move(*object, home, copy);

        waiting.push_back(object->GetReferenceTo());
        KNyxPropertyPage* page = object->GetPropertyHandle().GetPage();
        for (int id = 0; id != -1; id = page->GetNextConnected(id)) {
            const KNyxProperty property(KNyxPropertyHandle(page, id));
            for (int i = 0, count = property.GetSrcCount(); i < count; ++i) {
                const KNyxProperty source = property.GetSrc(i);
                if (source.IsRoot())
                    waiting.push_back(source.GetNyxObject());
            }
        }
    }
}

/// Copies stand in each other as their originals do. What is in no document goes beside the outermost ones.
KNyxDocument* KExternalDocuments::GetCopy(KNyxDocument* document)
{
    if (!mExternals)
        mExternals = KNyxDocument::Create(&mDocument, "Externals");
    KArrayTemplate<KNyxDocument*> path;
    if (document)
        document->GetDocumentPathToRootDocument(path, true);
    KNyxDocument* container = mExternals;
    for (int i = 0; i < path.GetCount(); ++i) {
        KNyxDocument*& copy = mCopies[path[i]];
        if (!copy) {
            copy = KNyxDocument::Create(container, path[i]->GetName());
            const KNyxDocumentInfo* original = path[i]->GetDocumentInfo();
            if (original && copy->GetDocumentInfo() && mDocument.GetDocumentInfo())
                SetUrls(*copy->GetDocumentInfo(), *original, *mDocument.GetDocumentInfo());
        }
        container = copy;
    }
    return container;
}

} // namespace nyxsdk_cm_infra
