/*
 * Connects objects of other documents to the documents that are written, and takes all of it back
 * at the end. AddBelongings finds what is needed, Add connects it and adapts its file names, and
 * AddToLayers does the same for motion in layers. Connections are noted in mLoans, changed names
 * in mNames and newly made stacks and layers in mStacks, from which the destructor restores the
 * former state.
 */
#include "nyxfilesdk/nyxioplugins/native/writing/temporary_members.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node.h"
#include "nyxfilesdk/animation/stacks/anim_layer.h"
#include "nyxfilesdk/animation/stacks/matching_layers.h"
#include "nyxfilesdk/documents/belongings.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/kept_files.h"
#include "nyxfilesdk/documents/xref_manager.h"
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"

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
    for (const auto& [object, formerTexts] : mNames)
        RevertNames(*object, formerTexts);
    // From the last loan to the first. The stacks and layers in mStacks are destroyed after this
    // body, when they no longer hold any borrowed object.
    for (; !mLoans.empty(); mLoans.pop_back())
        GetRoot(*mLoans.back().holder).DisconnectSrc(GetRoot(*mLoans.back().object));
}

bool KTemporaryMembers::Add(KNyxObject& object, KNyxDocument& document)
{
    // Read before connecting, since the object answers with another document afterwards and
    // KeepFiles needs both the former and the new folders.
    const KFolders formerFolders = GetFolders(object);
    // GetDocument gives the first document among the object's destinations.
    if (!object.GetDocument()) {
        if (!Lend(object, document))
            return false;
    } else {
        mLoans.push_back({&object, &document});
        // Place 0 among the object's destinations makes GetDocument return this document; in the
        // document itself the object goes to the end.
        if (!KNyxConnectionPoint::ConnectAt(GetPoint(object), 0, GetPoint(document), -1, 0))
            return false;
    }
    if (auto formerTexts = KeepFiles(object, formerFolders, KNyxXRefManager::GetFolders(&document));
        !formerTexts.empty())
        mNames.emplace_back(&object, std::move(formerTexts));
    return true;
}

bool KTemporaryMembers::Lend(KNyxObject& object, KNyxObject& holder)
{
    // Noted before connecting: if the list could not grow afterwards, a connection would remain
    // that nobody undoes.
    mLoans.push_back({&object, &holder});
    return GetRoot(holder).ConnectSrc(GetRoot(object), 0);
}

/// Motion is written with the layers that hold it.
void KTemporaryMembers::AddToLayers(KNyxAnimCurveNode& node, KNyxDocument& document)
{
    for (KNyxAnimLayer* layer : GetLayers(node)) {
        KNyxAnimLayer& match = FindOrCreateMatchingLayer(
            *layer, document, [&](KNyxObject& copy) { mStacks.emplace_back(&copy); });
        // The node may already be in the matching layer. A second loan would then remove a
        // connection that was there before.
        if (!match.IsMember(&node))
            Lend(node, match);
    }
}

void KTemporaryMembers::AddBelongings(KNyxDocument& document)
{
    auto addWhatItNeeds = [&](const KNyxObject& object) {
        if (IsUnsaved(object))
            return;
        // It goes into the document of its user: some kinds are read in scenes only.
        auto addIfMissing = [&](KNyxObject& needed) {
            const KNyxDocument* home = needed.GetDocument();
            const kNyxClassId classId = needed.GetClassId();
            // Skipped are documents, nodes that live in another document, and whatever already
            // lies in this document or one inside it. An object without a home is added, whatever
            // its kind, unless it is a document.
            if (home == &document || classId.Is(KNyxClassKind::eDocument) ||
                (home && (classId.Is(KNyxClassKind::eNode) || LiesIn(needed, document))))
                return;
            // If a node of an inner scene uses a mesh from elsewhere, the mesh goes into that
            // inner scene. A user from outside has its needs put into the outer document.
            KNyxDocument& holder = LiesIn(object, document) ? *object.GetDocument() : document;
            Add(needed, holder);
            if (auto* curves = KNyxCast<KNyxAnimCurveNode>(&needed))
                AddToLayers(*curves, holder);
        };
        ForEachBelonging(object, addIfMissing);
    };
    addWhatItNeeds(document);
    // New members come last, so that the walk finds their belongings as well.
    document.ForEachHeld<KNyxDocument>(addWhatItNeeds);
}

} // namespace nyxsdk_cm_infra
