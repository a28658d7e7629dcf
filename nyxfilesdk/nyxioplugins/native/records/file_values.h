#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// What a file says in place of an object's values. The object keeps its own, and nobody hears of these.
class KFileValues
{
public:
    explicit KFileValues(KNyxObject& object)
        : mPage(KNyxPropertyPage::Create(object.GetPropertyHandle().GetPage()))
    {
        mPage->SetDataPtr(&object);
    }
    KFileValues(const KFileValues&) = delete;
    KFileValues& operator=(const KFileValues&) = delete;
    ~KFileValues() { mPage->Destroy(); }

    template <class T>
    void Set(const KNyxProperty& property, const T& value)
    {
        mPage->Set(property.GetPropertyHandle().GetId(), &value, GetValueType<T>(), true);
    }
    /// A property that the object lacks.
    void Add(const char* name, const KNyxDataType& type, const void* value)
    {
        KNyxPropertyHandle(mPage, 0).Add(name, type).Set(value, type.GetType(), true);
    }

    /// All that is not set here it has from the object.
    KNyxPropertyPage& GetPage() const { return *mPage; }

private:
    KNyxPropertyPage* mPage;
};

} // namespace nyxsdk_cm_infra
