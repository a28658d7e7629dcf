#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"

#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"
#include "nyxfilesdk/objects/connections/connected_objects.h"
#include "nyxfilesdk/scene/shading/shading_object.h"

namespace nyxsdk_cm_infra
{
namespace
{

KNyxPropertyHandle GetRoot(const KNyxObject& object) { return object.GetPropertyHandle(); }

/// Of an object that is connected to anything.
KNyxConnectionPoint* GetPoint(const KNyxObject& object)
{
    return GetRoot(object).GetPage()->FindPropertyConnect(0)->GetConnectionPoint();
}

} // namespace

KTemporaryMembers::~KTemporaryMembers()
{
    for (; !mLoans.empty(); mLoans.pop_back())
        GetRoot(*mLoans.back().document).DisconnectSrc(GetRoot(*mLoans.back().object));
}

bool KTemporaryMembers::Add(KNyxObject& object, KNyxDocument& document)
{
    mLoans.push_back({&object, &document});
    // The first document among its destinations is that of an object.
    if (object.GetDocument())
        return KNyxConnectionPoint::ConnectAt(GetPoint(object), 0, GetPoint(document), -1, 0);
    return GetRoot(document).ConnectSrc(GetRoot(object), 0);
}

void KTemporaryMembers::AddLooseObjects(KNyxDocument& document)
{
    auto addWhatItNeeds = [&](const KNyxObject& object) {
        if (IsUnsaved(object))
            return;
        // It goes beside its user: some kinds are read in scenes only.
        auto addIfLoose = [&](KNyxObject& needed) {
            if (!needed.GetDocument() && !needed.GetClassId().Is(KNyxClassKind::eDocument))
                Add(needed, LiesIn(object, document) ? *object.GetDocument() : document);
        };
        // What is connected into a document itself is its member.
        ForEachSourceObject(object, addIfLoose, object.GetClassId().Is(KNyxClassKind::eDocument));
        if (object.Is(KNyxShadingObject::ClassId)) {
            for (int i = 0; KNyxImplementation* implementation = object.GetImplementation(i); ++i)
                addIfLoose(*implementation);
        }
    };
    addWhatItNeeds(document);
    // New members come last, so the walk gets to them as well.
    document.ForEachHeld<KNyxDocument>(addWhatItNeeds);
}

} // namespace nyxsdk_cm_infra
