#pragma once

#include "nyxfilesdk/objects/properties/property.h"

namespace nyxsdk_cm_infra
{

/// A condition on links: on the property at the other end and on the link's type. Queries are counted: their
/// creator gives the first reference back with Unref. KNyxCriteria does the counting by itself.
class NYXSDK_API KNyxQuery : public KNyxConnectionPointFilter
{
public:
    KNyxQuery(const KNyxQuery&) = delete;
    KNyxQuery& operator=(const KNyxQuery&) = delete;

    /// The kind of query.
    int GetUniqueId() const override { return 0x1452E230; }
    virtual bool IsValid(const KNyxProperty& property, kNyxConnectionType) const { return IsValid(property); }
    virtual bool IsValid(const KNyxProperty&) const { return true; }
    /// Whether both admit the same links.
    virtual bool IsEqual(const KNyxQuery*) const { return false; }
    bool AdmitsOnlyObjects() const { return mAdmitsOnlyObjects; }

    KNyxConnectionPointFilter* Ref() final;
    void Unref() final;

    // What connection points ask; the answers are those of the functions above.
    bool IsValid(KNyxConnectionPoint* point) const final;
    bool IsValidConnection(KNyxConnectionPoint* point, kNyxConnectionType type) const final;
    bool IsEqual(const KNyxConnectionPointFilter* other) const final;
    void Prefetch(std::span<KNyxConnectionPoint* const> points) const final;

protected:
    explicit KNyxQuery(bool admitsOnlyObjects = false) : mAdmitsOnlyObjects(admitsOnlyObjects) {}

    /// The other query when it is of this one's kind.
    template <class Query>
    const Query* AsSameKind(const Query*, const KNyxQuery* other) const
    {
        return other && other->GetUniqueId() == GetUniqueId() ? static_cast<const Query*>(other) : nullptr;
    }

private:
    int mRefCount = 1;
    bool mAdmitsOnlyObjects;
};

enum eNyxQueryOperator { eQueryAnd, eQueryOr };
enum eNyxUnaryQueryOperator { eQueryNot };

/// Two queries in one.
class NYXSDK_API KNyxQueryOperator : public KNyxQuery
{
public:
    static KNyxQueryOperator* Create(KNyxQuery* first, eNyxQueryOperator op, KNyxQuery* second)
    {
        return new KNyxQueryOperator(first, op, second);
    }
    int GetUniqueId() const override { return 0x00945874; }
    bool IsValid(const KNyxProperty& property, kNyxConnectionType type) const override;
    bool IsValid(const KNyxProperty& property) const override;
    bool IsEqual(const KNyxQuery* other) const override;

protected:
    KNyxQueryOperator(KNyxQuery* first, eNyxQueryOperator op, KNyxQuery* second)
        : mFirst(first), mSecond(second), mOperator(op)
    {}

private:
    KNyxCriteria mFirst;
    KNyxCriteria mSecond;
    eNyxQueryOperator mOperator;
};

/// Admits what its operand refuses.
class NYXSDK_API KNyxUnaryQueryOperator : public KNyxQuery
{
public:
    static KNyxUnaryQueryOperator* Create(KNyxQuery* operand, eNyxUnaryQueryOperator op)
    {
        return new KNyxUnaryQueryOperator(operand, op);
    }
    int GetUniqueId() const override { return int(0x945874BB); }
    bool IsValid(const KNyxProperty& property, kNyxConnectionType type) const override;
    bool IsValid(const KNyxProperty& property) const override;
    bool IsEqual(const KNyxQuery* other) const override;

protected:
    KNyxUnaryQueryOperator(KNyxQuery* operand, eNyxUnaryQueryOperator op) : mOperand(operand), mOperator(op)
    {}

private:
    KNyxCriteria mOperand;
    eNyxUnaryQueryOperator mOperator;
};

/// Objects whose run-time class is a class or one below it.
class NYXSDK_API KNyxQueryClassId : public KNyxQuery
{
public:
    static KNyxQueryClassId* Create(const kNyxClassId& classId) { return new KNyxQueryClassId(classId); }
    int GetUniqueId() const override { return 0x14572785; }
    bool IsValid(const KNyxProperty& property) const override;
    bool IsEqual(const KNyxQuery* other) const override;

protected:
    explicit KNyxQueryClassId(const kNyxClassId& classId) : KNyxQuery(true), mClassId(classId) {}

    kNyxClassId mClassId;
};

/// Objects of exactly one run-time class.
class NYXSDK_API KNyxQueryIsA : public KNyxQueryClassId
{
public:
    static KNyxQueryIsA* Create(const kNyxClassId& classId) { return new KNyxQueryIsA(classId); }
    int GetUniqueId() const override { return 0x1457278F; }
    bool IsValid(const KNyxProperty& property) const override;

protected:
    using KNyxQueryClassId::KNyxQueryClassId;
};

/// Properties that are not the root of an object.
class NYXSDK_API KNyxQueryProperty : public KNyxQuery
{
public:
    static KNyxQueryProperty* Create() { return new KNyxQueryProperty; }
    int GetUniqueId() const override { return 0x09348203; }
    bool IsValid(const KNyxProperty& property) const override { return !property.IsRoot(); }
    bool IsEqual(const KNyxQuery* other) const override { return AsSameKind(this, other); }

protected:
    KNyxQueryProperty() = default;
};

/// Links whose type has one of the mask's flags in each group; an empty group admits all of its flags.
class NYXSDK_API KNyxQueryConnectionType : public KNyxQuery
{
public:
    static KNyxQueryConnectionType* Create(kNyxConnectionType mask)
    {
        return new KNyxQueryConnectionType(mask);
    }
    int GetUniqueId() const override { return 0x14587275; }
    bool IsValid(const KNyxProperty&, kNyxConnectionType type) const override;
    bool IsValid(const KNyxProperty&) const override { return true; }
    bool IsEqual(const KNyxQuery* other) const override;

protected:
    explicit KNyxQueryConnectionType(kNyxConnectionType mask);

private:
    int mMask;
};

} // namespace nyxsdk_cm_infra
