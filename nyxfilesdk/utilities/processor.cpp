#include "nyxfilesdk/utilities/processor.h"

#include "nyxfilesdk/documents/collection.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxProcessor)

bool KNyxProcessor::ProcessCollection(KNyxCollection* collection)
{
    if (!internal_ProcessCollectionBegin(collection))
        return false;
    const bool isDone = internal_ProcessCollection(collection);
    internal_ProcessCollectionEnd(collection);
    return isDone;
}

bool KNyxProcessor::internal_ProcessCollection(KNyxCollection* collection)
{
    // What a processor adds on its way is not for it.
    const int count = collection->GetMemberCount();
    for (int i = 0; i < count; ++i) {
        KNyxObject* member = collection->GetMember(i);
        if (!member)
            break;
        internal_ProcessObject(member);
    }
    return true;
}

KNyxObject* KNyxProcessor::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

} // namespace nyxsdk_cm_infra
