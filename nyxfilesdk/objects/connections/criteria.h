#pragma once

#include "nyxfilesdk/base/api.h"

#include <utility>

namespace nyxsdk_cm_infra
{

class KNyxConnectionPointFilter;
class KNyxQuery;
class kNyxClassId;

/// Says which connected objects and properties a call sees. An empty one admits all.
class NYXSDK_API KNyxCriteria
{
public:
    KNyxCriteria() = default;
    /// The objects of a class and of those below it.
    KNyxCriteria(const kNyxClassId& classId);
    /// Shares the query; null gives an empty criteria.
    explicit KNyxCriteria(KNyxQuery* query);
    KNyxCriteria(const KNyxCriteria& other) : KNyxCriteria(other.mQuery) {}
    KNyxCriteria(KNyxCriteria&& other) noexcept : mQuery(std::exchange(other.mQuery, nullptr)) {}
    KNyxCriteria& operator=(KNyxCriteria other) noexcept
    {
        std::swap(mQuery, other.mQuery);
        return *this;
    }
    ~KNyxCriteria();

    static KNyxCriteria ForClassId(const kNyxClassId& classId) { return classId; }
    /// Properties that are not the root of an object.
    static KNyxCriteria ForProperty();

    /// The same for objects alone.
    KNyxCriteria ForObjects() const;
    KNyxCriteria operator&&(const KNyxCriteria& other) const;
    KNyxCriteria operator||(const KNyxCriteria& other) const;
    KNyxCriteria operator!() const;

    /// Null when empty.
    KNyxQuery* GetQuery() const { return mQuery; }
    /// What connection points are asked with; null when empty.
    KNyxConnectionPointFilter* GetFilter() const;

private:
    KNyxQuery* mQuery = nullptr;
};

} // namespace nyxsdk_cm_infra
