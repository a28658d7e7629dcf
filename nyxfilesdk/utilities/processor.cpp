#include "nyxfilesdk/utilities/processor.h"

#include "nyxfilesdk/documents/collection.h"
#include "nyxfilesdk/objects/weak_pointer.h"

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
    // Members that the processor adds or removes on its way are not processed.
    std::vector<KNyxWeakPointer<KNyxObject>> members;
    for (int i = 0; KNyxObject* member = collection->GetMember(i); ++i)
        members.push_back(member);
    for (KNyxObject* member : members) {
        if (member && collection->IsMember(member))
            internal_ProcessObject(member);
    }
    return true;
}

KNyxObject* KNyxProcessor::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

} // namespace nyxsdk_cm_infra
