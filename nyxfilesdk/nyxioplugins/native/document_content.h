#pragma once

#include <span>
#include <unordered_map>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// All that a document holds while it is written, also in the documents inside it.
class KDocumentContent
{
public:
    explicit KDocumentContent(KNyxDocument& document);

    /// The document itself, then each one inside it ahead of those that it holds.
    std::span<KNyxDocument* const> GetDocuments() const { return mDocuments; }
    /// The members in the order of the documents, each once. Documents are members too.
    std::span<KNyxObject* const> GetMembers() const { return mMembers; }
    /// The document that holds the object; null for none of these.
    KNyxDocument* FindDocument(const KNyxObject* member) const;

private:
    std::vector<KNyxDocument*> mDocuments;
    std::vector<KNyxObject*> mMembers;
    std::unordered_map<const KNyxObject*, KNyxDocument*> mHomes;
};

} // namespace nyxsdk_cm_infra
