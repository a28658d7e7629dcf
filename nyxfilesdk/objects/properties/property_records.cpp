/*
 * Builds and destroys the counted records that hold a property's value and description, and
 * reports changes to its links. A value sits directly behind its record, and nyxConvertValue
 * translates between the caller's type and the stored one. A description has its own type or takes
 * it from its type page; that type decides whether enum texts are allowed and how a new limit is
 * stored. Limits are value records too, so they convert the same way.
 */
#include "nyxfilesdk/objects/properties/property_records.h"

#include "nyxfilesdk/base/containers/string_list.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/objects/properties/property_page.h"
#include "nyxfilesdk/objects/values/date_time.h"
#include "nyxfilesdk/objects/values/uri.h"
#include "nyxfilesdk/objects/values/value_convert.h"

namespace nyxsdk_cm_infra
{

// Values

KNyxPropertyValue* KNyxPropertyValue::Create(const void* data, ENyxType type)
{
    // One allocation holds the record and the value behind it.
    static_assert(sizeof(KNyxPropertyValue) == 8);
    size_t size = GetValueSize(type);
    // A type of size zero is recorded as eUndefined, so GetData gives null instead of an address
    // past the block.
    auto* value =
        new (NewSmallBlock(sizeof(KNyxPropertyValue) + size)) KNyxPropertyValue(size ? type : eUndefined);
    WithValueType(type, [&]<class T>(std::type_identity<T>) {
        static_assert(alignof(T) <= 8);
        // The value must be a live object before the conversion below writes to it; T() also
        // supplies the zero or empty value when data is null.
        new (value->GetData()) T();
    });
    if (data)
        nyxConvertValue(value->GetData(), type, data, type);
    return value;
}

void KNyxPropertyValue::Destroy()
{
    // The value's destructor has to run before the block is released, since its type is known only
    // through mType.
    WithValueType(mType, [&]<class T>(std::type_identity<T>) { static_cast<T*>(GetData())->~T(); });
    DeleteSmallBlock(this);
}

bool KNyxPropertyValue::Get(void* value, ENyxType type) const
{
    return nyxConvertValue(value, type, GetData(), mType);
}

bool KNyxPropertyValue::Set(const void* value, ENyxType type)
{
    return nyxConvertValue(GetData(), mType, value, type);
}

// Descriptions

KNyxPropertyInfo::KNyxPropertyInfo(KNyxStringSymbol name, ENyxType type, KNyxPropertyPage* typePage)
    : mName(name), mType(type), mTypePage(typePage)
{}

// Defined here because unique_ptr needs the complete KStringList, which the header only declares.
KNyxPropertyInfo::~KNyxPropertyInfo() = default;

KNyxPropertyInfo* KNyxPropertyInfo::Create(const char* name, ENyxType type)
{
    return new KNyxPropertyInfo(name, type, nullptr);
}

KNyxPropertyInfo* KNyxPropertyInfo::Create(const char* name, KNyxPropertyPage* typePage)
{
    return new KNyxPropertyInfo(name, eUndefined, typePage);
}

KNyxPropertyInfo* KNyxPropertyInfo::Clone(KNyxPropertyPage*) const
{
    return new KNyxPropertyInfo(mName, mType, mTypePage);
}

void KNyxPropertyInfo::Destroy() { delete this; }

ENyxType KNyxPropertyInfo::GetType() const
{
    const KNyxPropertyInfo* info = this;
    // The root property of a type page may have a type page itself, so the search goes on until a
    // description without one; a missing root gives eUndefined.
    while (info && info->mTypePage)
        info = info->mTypePage->FindPropertyInfo(0);
    return info ? info->mType : eUndefined;
}

KStringList* KNyxPropertyInfo::GetEnumList()
{
    ENyxType type = GetType();
    if (type != eEnum && type != eIntegerList)
        return nullptr;
    if (!mEnumList)
        mEnumList = std::make_unique<KStringList>();
    return mEnumList.get();
}

int KNyxPropertyInfo::AddEnumValue(const char* text)
{
    KStringList* list = GetEnumList();
    // Gives -1 also for types that have no texts.
    return list && list->FindIndex(text) < 0 ? list->Add(text) : -1;
}

void KNyxPropertyInfo::InsertEnumValue(int index, const char* text)
{
    if (KStringList* list = GetEnumList())
        list->InsertAt(index, text);
}

void KNyxPropertyInfo::SetEnumValue(int index, const char* text)
{
    if (KStringList* list = GetEnumList())
        list->SetStringAt(index, text);
}

void KNyxPropertyInfo::RemoveEnumValue(int index)
{
    // A text that was found proves that mEnumList exists and the index is in range.
    if (GetEnumValue(index))
        mEnumList->RemoveAt(index);
}

int KNyxPropertyInfo::GetEnumCount() const { return mEnumList ? mEnumList->GetCount() : 0; }

const char* KNyxPropertyInfo::GetEnumValue(int index) const
{
    return mEnumList ? mEnumList->GetStringAt(index) : nullptr;
}

bool KNyxPropertyInfo::GetMinMax(eValueIndex limit, void* value, ENyxType type) const
{
    return mLimits[limit] && mLimits[limit]->Get(value, type);
}

bool KNyxPropertyInfo::SetMinMax(eValueIndex limit, const void* value, ENyxType type)
{
    // An existing limit is converted in place and keeps the type it was created with.
    if (mLimits[limit])
        return mLimits[limit]->Set(value, type);
    // A limit that can't be stored is none.
    KNyxRecordPtr<KNyxPropertyValue> newLimit(KNyxPropertyValue::Create(nullptr, GetType()));
    if (!newLimit->Set(value, type))
        return false;
    // Both pointers now count the record, 2 in all; when newLimit goes, 1 remains.
    mLimits[limit] = newLimit;
    return true;
}

bool KNyxPropertyConnect::KPoint::ConnectNotify(kConnectAction action, KNyxConnectionPoint* point, int index,
                                                KNyxConnectionPoint* other, kNyxConnectionType type,
                                                KNyxConnectionPoint* replacement)
{
    constexpr unsigned kChanges = 1u << eAfterConnectSrc | 1u << eAfterConnectDst |
                                  1u << eAfterDisconnectSrc | 1u << eAfterDisconnectDst | 1u << eAfterMoveSrc;
    // Each action is a bit position: action 3 would test bit 3 of kChanges.
    if (kChanges >> action & 1) {
        // The point's data is the KNyxPropertyConnect that passed itself to mPoint's constructor.
        auto* connect = static_cast<KNyxPropertyConnect*>(GetData());
        connect->GetPage()->TellLinksChanged(connect->GetPropertyId());
    }
    return KNyxConnectionPoint::ConnectNotify(action, point, index, other, type, replacement);
}

} // namespace nyxsdk_cm_infra
