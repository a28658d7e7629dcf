#pragma once

#include "nyxfilesdk/base/text/text.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <deque>
#include <map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxAnimCurveNode;
class KNyxDocument;
class KNyxObject;

/// While it lives, documents also hold objects of other documents, to be written with them. Listeners hear
/// nothing of it, and the objects stay where they are in their own documents.
class KTemporaryMembers
{
public:
    KTemporaryMembers() = default;
    /// With its belongings.
    explicit KTemporaryMembers(KNyxDocument& document) : KTemporaryMembers() { AddBelongings(document); }
    KTemporaryMembers(const KTemporaryMembers&) = delete;
    KTemporaryMembers& operator=(const KTemporaryMembers&) = delete;
    ~KTemporaryMembers();

    /// While this lives, GetDocument of the object gives the document. False without memory.
    bool Add(KNyxObject& object, KNyxDocument& document);
    /// Adds all belongings of the document and its members that lie in another document or in none, such as a
    /// mesh that nodes of two scenes share. Nodes of other documents are left out.
    void AddBelongings(KNyxDocument& document);

private:
    struct KLoan
    {
        KNyxObject* object;
        KNyxObject* holder;
    };

    bool Lend(KNyxObject& object, KNyxObject& holder);
    void AddToLayers(KNyxAnimCurveNode& node, KNyxDocument& document);

    std::deque<KNyxObjectOwner<KNyxObject>> mStacks; // and layers, which were missing
    std::vector<KLoan> mLoans;
    std::vector<std::pair<KNyxObject*, std::map<KString, KString>>> mNames; // see KeepFiles
};

} // namespace nyxsdk_cm_infra
