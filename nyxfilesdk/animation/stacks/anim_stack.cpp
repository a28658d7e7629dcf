#include "nyxfilesdk/animation/stacks/anim_stack.h"

#include "nyxfilesdk/animation/takes/take_info.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxAnimStack)

// clang-format off
static constexpr KNyxPropertyRow kProperties[] = {
    // member                                         name              type
    {PropertyMember<&KNyxAnimStack::Description>,    "Description",    &DTString},
    {PropertyMember<&KNyxAnimStack::LocalStart>,     "LocalStart",     &DTTime},
    {PropertyMember<&KNyxAnimStack::LocalStop>,      "LocalStop",      &DTTime},
    {PropertyMember<&KNyxAnimStack::ReferenceStart>, "ReferenceStart", &DTTime},
    {PropertyMember<&KNyxAnimStack::ReferenceStop>,  "ReferenceStop",  &DTTime},
};
// clang-format on

bool KNyxAnimStack::ConstructProperties(bool forceSet)
{
    KNyxCollection::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxAnimStack& KNyxAnimStack::operator=(const KNyxAnimStack& other)
{
    KNyxObject::operator=(other);
    CopyPropertiesFrom(other);
    mThumbnail = other.mThumbnail;
    return *this;
}

KNyxObject* KNyxAnimStack::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

/// Of stacks with one name, only the first belongs to the take. A copy has that name until it gets its own.
static KNyxTakeInfo* FindTake(const KNyxAnimStack& stack)
{
    const KNyxDocument* document = stack.GetDocument();
    const bool isFirst =
        document && document->FindSrcObject(KNyxAnimStack::ClassId, stack.GetName()) == &stack;
    return isFirst ? document->GetTakeInfo(stack.GetName()) : nullptr;
}

void KNyxAnimStack::SetLocalTimeSpan(const KTimeSpan& span)
{
    LocalStart.Set(span.GetStart());
    LocalStop.Set(span.GetStop());
    if (KNyxTakeInfo* take = FindTake(*this))
        take->mLocalTimeSpan = span;
}

void KNyxAnimStack::SetReferenceTimeSpan(const KTimeSpan& span)
{
    ReferenceStart.Set(span.GetStart());
    ReferenceStop.Set(span.GetStop());
    if (KNyxTakeInfo* take = FindTake(*this))
        take->mReferenceTimeSpan = span;
}

KNyxThumbnail* KNyxAnimStack::GetTakeThumbnail() const { return mThumbnail; }

void KNyxAnimStack::SetTakeThumbnail(KNyxThumbnail* thumbnail) { mThumbnail = thumbnail; }

void KNyxAnimStack::Reset(const KNyxTakeInfo* take)
{
    ResetFromTable(*this, kProperties);
    if (take) {
        SetLocalTimeSpan(take->mLocalTimeSpan);
        SetReferenceTimeSpan(take->mReferenceTimeSpan);
        mThumbnail = take->GetTakeThumbnail();
    }
}

} // namespace nyxsdk_cm_infra
