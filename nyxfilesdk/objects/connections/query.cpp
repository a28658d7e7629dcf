/*
 * Decides which links of a connection point a caller gets to see. A point asks through the filter
 * interface; its data is turned into a property handle, which the query's own virtual IsValid then
 * judges, together with the link's type where one is given. KNyxCriteria holds a counted query,
 * with null for no condition, and its operators build trees whose nodes hold further criteria.
 * Apart from its count, no query here changes after construction, so many criteria can share one.
 */
#include "nyxfilesdk/objects/connections/query.h"

#include "nyxfilesdk/objects/object_internal.h"
#include "nyxfilesdk/objects/properties/property_records.h"

namespace nyxsdk_cm_infra
{

namespace
{

/// The object whose root the property is; null for all other properties.
const KNyxObject* GetObjectOfRoot(const KNyxProperty& property)
{
    return property.IsRoot() ? property.GetNyxObject() : nullptr;
}

/// An empty criteria admits everything.
template <class... Link>
bool Admits(const KNyxCriteria& criteria, const Link&... link)
{
    return !criteria.GetQuery() || criteria.GetQuery()->IsValid(link...);
}

template <class... Link>
bool Admits(const KNyxCriteria& first, eNyxQueryOperator op, const KNyxCriteria& second, const Link&... link)
{
    return op == eQueryAnd ? Admits(first, link...) && Admits(second, link...)
                           : Admits(first, link...) || Admits(second, link...);
}

// Two empty criteria are equal by their null pointers; an empty one never equals one with a query.
bool AreEqual(const KNyxCriteria& a, const KNyxCriteria& b)
{
    return a.GetQuery() == b.GetQuery() || (a.GetQuery() && a.GetQuery()->IsEqual(b.GetQuery()));
}

/// Takes over the creator's reference.
KNyxCriteria Take(KNyxQuery* query)
{
    // The count goes from 1 at creation to 2 here and back to 1 below, so the criteria ends as the
    // sole holder. Unref first would delete the query.
    KNyxCriteria criteria(query);
    query->Unref();
    return criteria;
}

} // namespace

KNyxConnectionPointFilter* KNyxQuery::Ref()
{
    ++mRefCount;
    return this;
}

void KNyxQuery::Unref()
{
    if (--mRefCount == 0)
        delete this;
}

bool KNyxQuery::IsValid(KNyxConnectionPoint* point) const
{
    auto* connect = static_cast<KNyxPropertyConnect*>(point->GetData());
    // A point without data is refused here, before the query is asked, so even a negated query
    // doesn't admit it.
    return connect && IsValid(KNyxPropertyHandle(connect->GetPage(), connect->GetPropertyId()));
}

bool KNyxQuery::IsValidConnection(KNyxConnectionPoint* point, kNyxConnectionType type) const
{
    auto* connect = static_cast<KNyxPropertyConnect*>(point->GetData());
    return connect && IsValid(KNyxPropertyHandle(connect->GetPage(), connect->GetPropertyId()), type);
}

bool KNyxQuery::IsEqual(const KNyxConnectionPointFilter* other) const
{
    // The ids must match before the cast, since the other filter may be no query at all. It must
    // not be null.
    return this == other ||
           (other->GetUniqueId() == GetUniqueId() && IsEqual(static_cast<const KNyxQuery*>(other)));
}

/// From a point to the class of its object are four steps through memory, and in a large scene each has to
/// wait. Taken for many points at once, they wait together.
void KNyxQuery::Prefetch(std::span<KNyxConnectionPoint* const> points) const
{
    auto getPage = [](const KNyxConnectionPoint* point) {
        auto* connect = static_cast<KNyxPropertyConnect*>(point->GetData());
        return connect ? connect->GetPage() : nullptr;
    };
    auto getObject = [&](const KNyxConnectionPoint* point) {
        return static_cast<KNyxObject*>(KNyxPropertyHandle(getPage(point), 0).GetPageDataPtr());
    };
    for (const KNyxConnectionPoint* point : points)
        __builtin_prefetch(point);
    // Reads the points that the first loop has fetched. In one merged loop each read would wait
    // for its own point. Prefetching a null address does no harm, but the next loop dereferences
    // the object and has to skip null.
    for (const KNyxConnectionPoint* point : points)
        __builtin_prefetch(getObject(point));
    for (const KNyxConnectionPoint* point : points) {
        if (KNyxObject* object = getObject(point))
            __builtin_prefetch(&KNyxObjectInternal::Of(*object).mRuntimeClassId);
    }
}

bool KNyxQueryOperator::IsValid(const KNyxProperty& property, kNyxConnectionType type) const
{
    // Hands the type down, so that a KNyxQueryConnectionType within either operand can test it.
    return Admits(mFirst, mOperator, mSecond, property, type);
}

bool KNyxQueryOperator::IsValid(const KNyxProperty& property) const
{
    return Admits(mFirst, mOperator, mSecond, property);
}

bool KNyxQueryOperator::IsEqual(const KNyxQuery* other) const
{
    const auto* same = AsSameKind(this, other);
    // Operands are compared in order: a && b doesn't equal b && a, though both admit the same
    // links.
    return same && same->mOperator == mOperator && AreEqual(mFirst, same->mFirst) &&
           AreEqual(mSecond, same->mSecond);
}

bool KNyxUnaryQueryOperator::IsValid(const KNyxProperty& property, kNyxConnectionType type) const
{
    // An empty operand admits everything, so its negation admits nothing.
    return mOperator == eQueryNot && !Admits(mOperand, property, type);
}

bool KNyxUnaryQueryOperator::IsValid(const KNyxProperty& property) const
{
    // Without a type, KNyxQueryConnectionType admits every property, so its negation refuses every
    // one here.
    return mOperator == eQueryNot && !Admits(mOperand, property);
}

bool KNyxUnaryQueryOperator::IsEqual(const KNyxQuery* other) const
{
    const auto* same = AsSameKind(this, other);
    return same && same->mOperator == mOperator && AreEqual(mOperand, same->mOperand);
}

bool KNyxQueryClassId::IsValid(const KNyxProperty& property) const
{
    const KNyxObject* object = GetObjectOfRoot(property);
    return object && object->IsRuntime(mClassId);
}

bool KNyxQueryClassId::IsEqual(const KNyxQuery* other) const
{
    // KNyxQueryIsA inherits this comparison. Its different id keeps it from equalling a
    // KNyxQueryClassId for the same class.
    const auto* same = AsSameKind(this, other);
    return same && same->mClassId == mClassId;
}

bool KNyxQueryIsA::IsValid(const KNyxProperty& property) const
{
    const KNyxObject* object = GetObjectOfRoot(property);
    return object && object->GetRuntimeClassId() == mClassId;
}

KNyxQueryConnectionType::KNyxQueryConnectionType(kNyxConnectionType mask) : mMask(mask)
{
    for (int group : {kNyxConnectionFirstGroup, kNyxConnectionSecondGroup}) {
        // A mask of 0 thus becomes all flags of both groups, and a mask with flags in just one
        // group leaves the other open.
        if (!(mMask & group))
            mMask |= group;
    }
}

bool KNyxQueryConnectionType::IsValid(const KNyxProperty&, kNyxConnectionType type) const
{
    int common = mMask & type;
    // A link of type 0 has no flag in common with any mask and is refused, even when the mask was
    // given as 0.
    return (common & kNyxConnectionFirstGroup) && (common & kNyxConnectionSecondGroup);
}

bool KNyxQueryConnectionType::IsEqual(const KNyxQuery* other) const
{
    const auto* same = AsSameKind(this, other);
    return same && same->mMask == mMask;
}

KNyxCriteria::KNyxCriteria(KNyxQuery* query) : mQuery(query)
{
    if (mQuery)
        mQuery->Ref();
}

KNyxCriteria::~KNyxCriteria()
{
    if (mQuery)
        mQuery->Unref();
}

KNyxCriteria::KNyxCriteria(const kNyxClassId& classId) : KNyxCriteria(classId.GetObjects()) {}

const KNyxCriteria& kNyxClassId::MakeObjects() const
{
    // Never deleted, so the reference stays good while other static objects are destroyed at exit.
    // It serves class ids without an info, which have nowhere to store their own.
    static const auto& noObjects = *new KNyxCriteria(Take(KNyxQueryClassId::Create(kNyxClassId())));
    if (!mInfo)
        return noObjects;
    mInfo->mObjects = Take(KNyxQueryClassId::Create(*this));
    return mInfo->mObjects;
}

KNyxCriteria KNyxCriteria::ForProperty()
{
    static const auto& properties = *new KNyxCriteria(Take(KNyxQueryProperty::Create()));
    return properties;
}

KNyxCriteria KNyxCriteria::ForObjects() const
{
    // On an empty criteria, && returns the class criteria alone. Queries made by the operators
    // don't carry the flag, so they get the class condition added even if both operands admit only
    // objects.
    return mQuery && mQuery->AdmitsOnlyObjects() ? *this : *this && KNyxObject::ClassId;
}

KNyxCriteria KNyxCriteria::operator&&(const KNyxCriteria& other) const
{
    if (!mQuery || !other.mQuery)
        return mQuery ? *this : other;
    return Take(KNyxQueryOperator::Create(mQuery, eQueryAnd, other.mQuery));
}

KNyxCriteria KNyxCriteria::operator||(const KNyxCriteria& other) const
{
    // An empty side admits everything, and so does the whole; for && above, an empty side just
    // drops out.
    if (!mQuery || !other.mQuery)
        return {};
    return Take(KNyxQueryOperator::Create(mQuery, eQueryOr, other.mQuery));
}

KNyxCriteria KNyxCriteria::operator!() const
{
    return Take(KNyxUnaryQueryOperator::Create(mQuery, eQueryNot));
}

// Adds no reference: whoever keeps the filter beyond the life of the criteria needs a Ref of its
// own.
KNyxConnectionPointFilter* KNyxCriteria::GetFilter() const { return mQuery; }

} // namespace nyxsdk_cm_infra
