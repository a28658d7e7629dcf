#pragma once

#include "nyxfilesdk/animation/stacks/take_stacks.h"
#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/nyxioplugins/common/losses.h"

#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxCamera;
class KNyxDocument;
class KNyxNode;
class KNyxObject;
class KNyxWeightedConstraint;

/// All objects of a document and of the documents inside it, as they are written. Curves that no longer
/// animate anything there are left out.
class KDocumentContent
{
public:
    struct KMember
    {
        KNyxObject* object;
        KNyxDocument* document; // that holds it
    };
    /// The producer cameras of a scene are no members of it. Files always hold their nodes, but the cameras
    /// themselves only when they have been changed.
    struct KProducer
    {
        KNyxNode* node;
        KNyxCamera* changedCamera;
    };

    explicit KDocumentContent(KNyxDocument& document, const KReplacedCurves& replaced = {});

    /// The document itself, then each one inside it ahead of those that it holds.
    std::span<KNyxDocument* const> GetDocuments() const { return mDocuments; }
    /// The members in the order of the documents, each once. Documents are members too.
    std::span<const KMember> GetMembers() const { return mMembers; }
    std::span<const KProducer> GetProducers() const { return mProducers; }
    /// The document that holds the object; null for an object that is no member.
    KNyxDocument* FindDocument(const KNyxObject* member) const
    {
        const auto home = mHomes.find(member);
        return home != mHomes.end() ? home->second : nullptr;
    }
    /// Whether the file leaves the connection out.
    bool IsReplaced(const KNyxProperty& destination, const KNyxObject& source) const
    {
        return mReplaced.Has(source) || mReplaced.Has(destination, source);
    }
    bool IsLeftOut(const KNyxObject& object) const { return mLeftOut.contains(&object); }
    void Rename(const KNyxObject& object, const KString& name) { mNewNames[&object] = name; }
    /// What the file calls the object, without prefix and marks.
    const char* GetName(const KNyxObject& object) const;
    /// The objects that GetName calls by another name than their own.
    const auto& GetNewNames() const { return mNewNames; }

private:
    void RenameCurveNodes(const KNyxWeightedConstraint& constraint);
    void AddMembers(KNyxDocument& document);
    bool AnimatesCopiesAlone(const KNyxAnimCurveNode& curves) const;
    void LeaveOutCurves();
    void AddProducers(KNyxDocument& document);

    KReplacedCurves mReplaced;
    std::vector<KNyxDocument*> mDocuments;
    std::vector<KMember> mMembers;
    std::vector<KProducer> mProducers;
    std::unordered_map<const KNyxObject*, KNyxDocument*> mHomes; // by the members
    std::unordered_set<const KNyxObject*> mLeftOut;
    std::unordered_map<const KNyxObject*, KString> mNewNames;
};

/// Whether the object is a member of the document or of one inside it.
bool LiesIn(const KNyxObject& object, const KNyxDocument& outer);
/// Whether a host has marked the object as unsaved: files don't count it, and connect nothing into it.
bool IsUnsaved(const KNyxObject& object);
/// The root node of a scene has no record: it comes with the scene.
bool IsRootNode(const KNyxObject& object, const KNyxDocument* document);

} // namespace nyxsdk_cm_infra
