#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// Brings what a document refers to in other documents into it for the time that it is written: objects that
/// its own ones were made from, with all that is connected into them. They lie in copies of their documents
/// then, below a document "Externals". The destructor puts everything back.
class KExternalDocuments
{
public:
    explicit KExternalDocuments(KNyxDocument& document);
    ~KExternalDocuments();
    KExternalDocuments(const KExternalDocuments&) = delete;
    KExternalDocuments& operator=(const KExternalDocuments&) = delete;

private:
    struct KMove
    {
        KNyxObject* object;
        KNyxDocument* home; // null for none
        KNyxDocument* copy;
    };

    void Bring(KNyxObject& external);
    KNyxDocument* GetCopy(KNyxDocument* document);

    KNyxDocument& mDocument;
    KNyxDocument* mExternals = nullptr;
    std::unordered_map<KNyxDocument*, KNyxDocument*> mCopies;
    std::vector<KMove> mMoves;
    std::unordered_set<const KNyxObject*> mKnown;
};

} // namespace nyxsdk_cm_infra
