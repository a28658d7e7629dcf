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

/// Lends objects to documents as long as it lives, so that they are written with them. Nobody is asked or
/// told, and the objects keep their places in the documents that own them.
class KTemporaryMembers
{
public:
    KTemporaryMembers() = default;
    /// With its belongings.
    explicit KTemporaryMembers(KNyxDocument& document) : KTemporaryMembers() { AddBelongings(document); }
    KTemporaryMembers(const KTemporaryMembers&) = delete;
    KTemporaryMembers& operator=(const KTemporaryMembers&) = delete;
    ~KTemporaryMembers();

    /// From now on the object names this document as its own. False without memory.
    bool Add(KNyxObject& object, KNyxDocument& document);
    /// Adds all belongings of the document and its members that lie in another document or in none: a mesh
    /// that nodes of two scenes share, a texture on a property of a material, the skin of a copied mesh. But
    /// a node that has a document stays there.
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
