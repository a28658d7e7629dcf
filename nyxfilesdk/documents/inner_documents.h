#pragma once

#include "nyxfilesdk/documents/document.h"

#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

/// The document and all documents inside it, each once and before its own inner documents.
inline std::vector<KNyxDocument*> ListDocuments(KNyxDocument& outermost)
{
    std::vector<KNyxDocument*> documents = {&outermost};
    std::unordered_set<KNyxDocument*> known = {&outermost}; // a document may lie in several others
    for (size_t i = 0; i < documents.size(); ++i) {
        for (int j = 0; auto* inner = documents[i]->GetSrcObject<KNyxDocument>(j); ++j) {
            if (known.insert(inner).second)
                documents.push_back(inner);
        }
    }
    return documents;
}

} // namespace nyxsdk_cm_infra
