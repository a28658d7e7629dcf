#include "nyxfilesdk/nyxioplugins/native/document_content.h"

#include "nyxfilesdk/documents/document.h"

namespace nyxsdk_cm_infra
{

KDocumentContent::KDocumentContent(KNyxDocument& document)
{
    mHomes.reserve(size_t(document.GetMemberCount()));
    std::vector<KNyxDocument*> waiting{&document};
    while (!waiting.empty()) {
        KNyxDocument* holder = waiting.back();
        waiting.pop_back();
        mDocuments.push_back(holder);
        const size_t firstInner = waiting.size();
        for (int i = 0; KNyxObject* member = holder->GetMember(i); ++i) {
            if (!mHomes.try_emplace(member, holder).second)
                continue;
            mMembers.push_back(member);
            if (auto* inner = KNyxCast<KNyxDocument>(member))
                waiting.push_back(inner);
        }
        std::reverse(waiting.begin() + ptrdiff_t(firstInner), waiting.end());
    }
}

KNyxDocument* KDocumentContent::FindDocument(const KNyxObject* member) const
{
    auto found = mHomes.find(member);
    return found != mHomes.end() ? found->second : nullptr;
}

} // namespace nyxsdk_cm_infra
