/*
 * Gathers what is to be written of a document: its members and those of nested documents, each
 * with the document that holds it, and the producer cameras outside of them. It then drops curves
 * that do not belong in the file and notes new names for curve nodes, without changing the objects
 * themselves. The constructor fixes the order: producers are chosen by what is not a member yet,
 * and dropping curves needs to know the producers.
 */
#include "nyxfilesdk/nyxioplugins/native/writing/document_content.h"

#include "nyxfilesdk/animation/stacks/anim_curve_node_walk.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/scene/attributes/camera.h"
#include "nyxfilesdk/scene/constraints/constraint.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"

#include <algorithm>

namespace nyxsdk_cm_infra
{

KDocumentContent::KDocumentContent(KNyxDocument& document, const KReplacedCurves& replaced)
    : mReplaced(replaced)
{
    AddMembers(document);
    AddProducers(document);
    LeaveOutCurves();
    for (const KMember& member : mMembers) {
        if (!member.object->GetClassId().Is(KNyxClassKind::eConstraint))
            continue;
        if (const auto* constraint = dynamic_cast<const KNyxWeightedConstraint*>(member.object))
            RenameCurveNodes(*constraint);
    }
}

/// In files the values of a renamed source have its new name, by which readers also find the curves.
void KDocumentContent::RenameCurveNodes(const KNyxWeightedConstraint& constraint)
{
    for (const auto& [property, name] : constraint.FindOutdatedNames()) {
        // Only a curve node that still bears the name of the property is renamed; one with a name
        // of its own keeps it.
        for (int i = 0; const auto* node = property.GetSrcObject<KNyxAnimCurveNode>(i); ++i) {
            if (!name.IsEmpty() && KString(node->GetName()) == property.GetName())
                mNewNames[node] = name;
        }
    }
}

const char* KDocumentContent::GetName(const KNyxObject& object) const
{
    // The result points into the stored name or comes from the object, so it must not be kept
    // longer than either.
    const auto renamed = mNewNames.find(&object);
    return renamed != mNewNames.end() ? renamed->second.Buffer() : object.GetName();
}

void KDocumentContent::AddMembers(KNyxDocument& document)
{
    const size_t likelyCount = size_t(document.GetMemberCount());
    mHomes.reserve(likelyCount);
    mMembers.reserve(likelyCount);
    std::vector<KNyxDocument*> waiting{&document};
    while (!waiting.empty()) {
        KNyxDocument* holder = waiting.back();
        waiting.pop_back();
        mDocuments.push_back(holder);
        const size_t firstInner = waiting.size();
        for (int i = 0; KNyxObject* member = holder->GetMember(i); ++i) {
            // The first holder wins, so an object in two documents is listed once. A replaced
            // object is not listed, and its entry stays null.
            KNyxDocument*& home = mHomes[member];
            if (home || mReplaced.Has(*member))
                continue;
            home = holder;
            mMembers.push_back({member, holder});
            if (auto* inner = KNyxCast<KNyxDocument>(member))
                waiting.push_back(inner);
        }
        // Documents are taken from the back. If a holder has the inner documents A and B,
        // reversing just these two makes A come next, with all that is nested in it, and then B.
        std::reverse(waiting.begin() + ptrdiff_t(firstInner), waiting.end());
    }
}

/// A host may keep copies of animated objects outside any document, to undo edits. The curves of these copies
/// are in the layers of the originals.
bool KDocumentContent::AnimatesCopiesAlone(const KNyxAnimCurveNode& curves) const
{
    // Producers may lie outside any document just as the copies do. Without this test the
    // animation of their nodes, or of objects connected to these, would be taken for that of
    // copies.
    auto isProducer = [&](const KNyxObject* object) {
        return std::ranges::any_of(mProducers, [&](const KProducer& producer) {
            return object == producer.node || producer.node->IsConnectedSrcObject(object);
        });
    };
    const int count = curves.GetDstPropertyCount();
    for (int i = 0; i < count; ++i) {
        const KNyxObject* owner = curves.GetDstProperty(i).GetNyxObject();
        if (!owner->Is(KNyxTakeNodeContainer::ClassId) || owner->GetDocument() || isProducer(owner))
            return false;
    }
    // A single owner of another sort has already led to false. Curve nodes that drive nothing are
    // kept too, hence the test for zero.
    return count > 0;
}

void KDocumentContent::LeaveOutCurves()
{
    auto forEachBelow = [](KNyxAnimCurveNode* top, auto function) {
        WalkNodes(top, [&](KNyxAnimCurveNode& node) {
            function(&node);
            for (int i = 0; const auto* curve = node.GetSrcObject<KNyxAnimCurve>(i); ++i)
                function(curve);
            return false;
        });
    };
    // Marks first and removes later: a curve below both a dropped and a staying node is marked
    // through the one, unmarked through the other, and so remains.
    for (const KMember& member : mMembers) {
        auto* curves = KNyxCast<KNyxAnimCurveNode>(member.object);
        if (curves && (IsLeftBehind(*curves) || AnimatesCopiesAlone(*curves)))
            forEachBelow(curves, [&](const KNyxObject* object) { mLeftOut.insert(object); });
    }
    // Curve nodes that stay may share curves with those that are left out.
    for (size_t i = 0; i < mMembers.size() && !mLeftOut.empty(); ++i) {
        auto* curves = KNyxCast<KNyxAnimCurveNode>(mMembers[i].object);
        if (curves && !IsLeftOut(*curves))
            forEachBelow(curves, [&](const KNyxObject* object) { mLeftOut.erase(object); });
    }
    if (mLeftOut.empty())
        return;
    // Members and homes must agree, so both lose the objects. The set itself is kept, as the
    // writing of connections asks it in order not to warn of these sources.
    std::erase_if(mMembers, [&](const KMember& member) { return IsLeftOut(*member.object); });
    for (const KNyxObject* object : mLeftOut)
        mHomes.erase(object);
}

void KDocumentContent::AddProducers(KNyxDocument& document)
{
    auto* scene = KNyxCast<KNyxScene>(&document);
    if (!scene)
        return;
    const KNyxGlobalCameraSettings& settings = scene->GetGlobalCameraSettings();
    for (KNyxCamera* camera : {settings.GetCameraProducerPerspective(), settings.GetCameraProducerTop(),
                               settings.GetCameraProducerBottom(), settings.GetCameraProducerFront(),
                               settings.GetCameraProducerBack(), settings.GetCameraProducerRight(),
                               settings.GetCameraProducerLeft()}) {
        KNyxNode* node = camera ? camera->GetNode() : nullptr;
        // A node that is a member is written as such and must not come twice. The camera is null
        // unless its settings were changed and it is no member, which later steps use as the test
        // for a change.
        if (node && !FindDocument(node))
            mProducers.push_back(
                {node, settings.IsChanged(*camera) && !FindDocument(camera) ? camera : nullptr});
    }
}

// Climbs from holder to holder: an object in B, which lies in A, is found in A after two steps. A
// document does not lie in itself, and an object without a document lies in none.
bool LiesIn(const KNyxObject& object, const KNyxDocument& outer)
{
    const KNyxDocument* document = object.GetDocument();
    while (document && document != &outer)
        document = document->GetDocument();
    return document;
}

bool IsUnsaved(const KNyxObject& object)
{
    constexpr unsigned kNotSaved = 1; // the flag that hosts set
    // Other flags do not matter: 3 counts as unsaved, 2 does not.
    return object.GetObjectFlags() & kNotSaved;
}

bool IsRootNode(const KNyxObject& object, const KNyxDocument* document)
{
    const auto* scene = KNyxCast<KNyxScene>(document);
    return scene && scene->GetRootNode() == &object;
}

} // namespace nyxsdk_cm_infra
