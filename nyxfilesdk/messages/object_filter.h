#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// Tells searches which objects to return. Filters are destroyed as what they are, never through this class.
class NYXSDK_API KNyxObjectFilter
{
public:
    virtual bool Match(const KNyxObject* object) const = 0;
    virtual bool NotMatch(const KNyxObject* object) const { return !Match(object); }

protected:
    ~KNyxObjectFilter() = default;
};

/// The objects of one name.
class NYXSDK_API KNyxNameFilter : public KNyxObjectFilter
{
public:
    explicit KNyxNameFilter(const char* name) : mName(name) {}
    bool Match(const KNyxObject* object) const override { return object && mName == object->GetName(); }

private:
    KString mName;
};

} // namespace nyxsdk_cm_infra
