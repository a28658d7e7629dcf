#pragma once

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// Lends objects to documents as long as it lives, so that they are written with them. Nobody is asked or
/// told, and the objects keep their places in the documents that own them.
class KTemporaryMembers
{
public:
    KTemporaryMembers() = default;
    KTemporaryMembers(const KTemporaryMembers&) = delete;
    KTemporaryMembers& operator=(const KTemporaryMembers&) = delete;
    ~KTemporaryMembers();

    /// From now on the object names this document as its own. False without memory.
    bool Add(KNyxObject& object, KNyxDocument& document);
    /// Adds what belongs to no document at all but is connected into this one or into its members, however
    /// indirectly: a texture on a property of a material, the skin of a copied mesh.
    void AddLooseObjects(KNyxDocument& document);

private:
    struct KLoan
    {
        KNyxObject* object;
        KNyxDocument* document;
    };
    std::vector<KLoan> mLoans;
};

} // namespace nyxsdk_cm_infra
