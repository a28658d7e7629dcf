#pragma once

#include "nyxfilesdk/base/memory/small_blocks.h"
#include "nyxfilesdk/objects/connections/connection_point.h"
#include "nyxfilesdk/objects/values/string_symbol.h"
#include "nyxfilesdk/objects/values/value_types.h"

#include <memory>
#include <utility>

namespace nyxsdk_cm_infra
{

class KNyxPropertyPage;
class KStringList;

struct NyxPropertyFlags
{
    enum eNyxPropertyFlags : uint32_t {
        eFlagNone = 0,
        eFlagAnimatable = 0x0001,
        eFlagUserDefined = 0x0002, // added by a host: files keep its limits and items
        eFlagBit2 = 0x0004,
        eFlagAnimated = 0x0008, // has animation curves
        eFlagBit4 = 0x0010,
        eFlagNotSaved = 0x0020,
        eFlagUIHidden = 0x0040,
        eFlagUIDisabled = 0x0080,
        eFlagUIGroup = 0x0100,
        eFlagUIBoolGroup = 0x0200,
        eFlagUIExpanded = 0x0400,
        eFlagBit11 = 0x0800, // the root groups of the import and export settings
        eFlagUIPanel = 0x1000,
        eFlagBit13 = 0x2000,
        eFlagBit14 = 0x4000,
        eFlagAll = 0x7FFF,
    };

    friend constexpr eNyxPropertyFlags operator|(eNyxPropertyFlags a, eNyxPropertyFlags b)
    {
        return eNyxPropertyFlags(uint32_t(a) | uint32_t(b));
    }
};
using enum NyxPropertyFlags::eNyxPropertyFlags;
using eNyxPropertyFlags = NyxPropertyFlags::eNyxPropertyFlags;

/// A host's own flags for material libraries.
enum eTessanePropertyFlags : uint32_t {};

/// Where a page takes a part of a property from.
enum KNyxInheritType {
    eOverride, // it holds its own
    eInherit,  // the page that it is an instance of
    eDeleted,  // it gives up its own, even when there is nothing to inherit
};

/// Base of records that their holders count. A new record has none; the last holder to leave destroys it.
template <class Record>
class KNyxCountedRecord
{
public:
    void IncRef() { ++mRefCount; }
    void DecRef()
    {
        if (mRefCount-- == 1)
            static_cast<Record*>(this)->Destroy();
    }
    int GetRef() const { return mRefCount; }

protected:
    KNyxCountedRecord() = default;
    KNyxCountedRecord(const KNyxCountedRecord&) = delete;
    KNyxCountedRecord& operator=(const KNyxCountedRecord&) = delete;
    ~KNyxCountedRecord() = default;

private:
    int mRefCount = 0;
};

/// Holds a counted record, or none.
template <class Record>
class KNyxRecordPtr
{
public:
    KNyxRecordPtr(Record* record = nullptr) : mRecord(record)
    {
        if (mRecord)
            mRecord->IncRef();
    }
    KNyxRecordPtr(const KNyxRecordPtr& other) : KNyxRecordPtr(other.mRecord) {}
    KNyxRecordPtr(KNyxRecordPtr&& other) noexcept : mRecord(std::exchange(other.mRecord, nullptr)) {}
    KNyxRecordPtr& operator=(KNyxRecordPtr other) noexcept
    {
        std::swap(mRecord, other.mRecord);
        return *this;
    }
    ~KNyxRecordPtr()
    {
        if (mRecord)
            mRecord->DecRef();
    }

    Record* Get() const { return mRecord; }
    Record* operator->() const { return mRecord; }
    operator Record*() const { return mRecord; }

private:
    Record* mRecord;
};

/// The flags of a property as one page holds them: the low half of a word has their values, the high half
/// marks those that the page sets itself. The others come from the page that it is an instance of.
class KNyxPropertyFlags
{
public:
    constexpr KNyxPropertyFlags() = default;
    /// Sets the flags, marked.
    constexpr explicit KNyxPropertyFlags(eNyxPropertyFlags flags) : mWord(uint32_t(flags) << 16 | flags) {}
    /// An instance begins without flags of its own.
    KNyxPropertyFlags Clone(KNyxPropertyPage*) const { return {}; }

    eNyxPropertyFlags GetFlags() const { return eNyxPropertyFlags(mWord & 0xFFFF); }
    eNyxPropertyFlags GetMask() const { return eNyxPropertyFlags(mWord >> 16); }
    /// The values with those of the other word where this one sets none.
    eNyxPropertyFlags GetMergedFlags(eNyxPropertyFlags parentFlags) const
    {
        return eNyxPropertyFlags((parentFlags & ~uint32_t(GetMask())) | GetFlags());
    }
    KNyxInheritType GetFlagsInheritType(eNyxPropertyFlags flags) const
    {
        return GetMask() & flags ? eOverride : eInherit;
    }
    /// Whether the values of the flags are the same.
    bool Equal(KNyxPropertyFlags other, eNyxPropertyFlags flags) const
    {
        return ((mWord ^ other.mWord) & flags & 0xFFFF) == 0;
    }

    // All return true.
    bool SetMask(eNyxPropertyFlags flags)
    {
        mWord |= uint32_t(flags) << 16;
        return true;
    }
    bool UnsetMask(eNyxPropertyFlags flags)
    {
        mWord &= ~(uint32_t(flags) << 16);
        return true;
    }
    bool ModifyFlags(eNyxPropertyFlags flags, bool value)
    {
        return SetFlags(flags, value ? flags : eFlagNone);
    }
    /// Takes all the values, also those outside the mask.
    bool SetFlags(eNyxPropertyFlags mask, eNyxPropertyFlags values)
    {
        mWord = (mWord & 0xFFFF0000) | (((mWord & ~uint32_t(mask)) | values) & 0xFFFF);
        return SetMask(mask);
    }

private:
    uint32_t mWord = 0;
};

/// The value of a property. Its type never changes.
class NYXSDK_API KNyxPropertyValue : public KNyxCountedRecord<KNyxPropertyValue>
{
public:
    /// Copies the data; null gives the type's zero or empty value.
    static KNyxPropertyValue* Create(const void* data, ENyxType type);
    KNyxPropertyValue* Clone(KNyxPropertyPage* = nullptr) const { return Create(GetData(), mType); }
    void Destroy();

    ENyxType GetType() const { return mType; }
    /// Null for a type without a value.
    const void* GetData() const { return mType == eUndefined ? nullptr : this + 1; }
    void* GetData() { return mType == eUndefined ? nullptr : this + 1; }

    // Convert from and to the given type; false when there is no such conversion.
    bool Get(void* value, ENyxType type) const;
    bool Set(const void* value, ENyxType type);

private:
    explicit KNyxPropertyValue(ENyxType type) : mType(type) {}
    ~KNyxPropertyValue() = default;

    ENyxType mType; // the value follows
};

/// The description of a property. Pages that inherit a property share it.
class NYXSDK_API KNyxPropertyInfo : public KNyxCountedRecord<KNyxPropertyInfo>
{
public:
    enum eValueIndex { eValueMin, eValueSoftMin, eValueMax, eValueSoftMax };

    static KNyxPropertyInfo* Create(const char* name, ENyxType type);
    /// The type is that of the page's root property.
    static KNyxPropertyInfo* Create(const char* name, KNyxPropertyPage* typePage);
    /// Takes over name and type only.
    KNyxPropertyInfo* Clone(KNyxPropertyPage* = nullptr) const;
    void Destroy();

    KNyxStringSymbol GetName() const { return mName; }
    ENyxType GetType() const;
    KNyxPropertyPage* GetTypeInfo() const { return mTypePage; }

    void SetLabel(const char* label) { mLabel = KNyxStringSymbol(label); }
    const char* GetLabel() const { return mLabel.GetText(); }
    void SetUserTag(int tag) { mUserTag = tag; }
    int GetUserTag() const { return mUserTag; }
    void SetUserData(const void* data) { mUserData = const_cast<void*>(data); }
    void* GetUserData() const { return mUserData; }
    /// Adds the flags; none clears all.
    void SetTessanePropFlags(eTessanePropertyFlags flags)
    {
        mTessaneFlags = eTessanePropertyFlags(flags ? mTessaneFlags | flags : 0);
    }
    eTessanePropertyFlags GetTessanePropFlags() const { return mTessaneFlags; }

    // The texts that the numbers of an Enum or IntegerList stand for; other types have none.
    /// The new text's index; -1 when it is there already.
    int AddEnumValue(const char* text);
    void InsertEnumValue(int index, const char* text);
    void SetEnumValue(int index, const char* text);
    void RemoveEnumValue(int index);
    int GetEnumCount() const;
    /// Null when the index is out of range.
    const char* GetEnumValue(int index) const;

    // Limits are there to be asked for: no value is kept within them.
    bool HasMinMax(eValueIndex limit) const { return mLimits[limit]; }
    bool GetMinMax(eValueIndex limit, void* value, ENyxType type) const;
    bool SetMinMax(eValueIndex limit, const void* value, ENyxType type);

private:
    KNyxPropertyInfo(KNyxStringSymbol name, ENyxType type, KNyxPropertyPage* typePage);
    ~KNyxPropertyInfo();
    /// Null when the type has no such texts.
    KStringList* GetEnumList();

    eTessanePropertyFlags mTessaneFlags{};
    KNyxStringSymbol mName;
    KNyxStringSymbol mLabel;
    ENyxType mType; // of a property without a type page
    int mUserTag = 0;
    KNyxPropertyPage* mTypePage;
    KNyxRecordPtr<KNyxPropertyValue> mLimits[4]; // by eValueIndex
    void* mUserData = nullptr;
    std::unique_ptr<KStringList> mEnumList;
};

/// The links of a property. Other properties reach it through its connection point.
class NYXSDK_API KNyxPropertyConnect : public KNyxCountedRecord<KNyxPropertyConnect>, public KSmallBlock
{
public:
    static KNyxPropertyConnect* Create(KNyxPropertyPage* page, int id)
    {
        return new KNyxPropertyConnect(page, id);
    }
    /// Copies no link.
    KNyxPropertyConnect* Clone(KNyxPropertyPage* page) const { return Create(page, mId); }
    void Destroy() { delete this; }

    KNyxPropertyPage* GetPage() const { return mPage; }
    int GetPropertyId() const { return mId; }
    KNyxConnectionPoint* GetConnectionPoint() { return &mPoint; }
    void ClearConnectCache() { mPoint.SubConnectRemoveAll(); }

    bool ConnectSrc(KNyxPropertyConnect* src, kNyxConnectionType type)
    {
        return mPoint.ConnectSrc(&src->mPoint, type);
    }
    bool ConnectDst(KNyxPropertyConnect* dst, kNyxConnectionType type) { return dst->ConnectSrc(this, type); }
    bool DisconnectSrc(KNyxPropertyConnect* src) { return mPoint.DisconnectSrc(&src->mPoint); }
    bool DisconnectDst(KNyxPropertyConnect* dst) { return dst->DisconnectSrc(this); }
    bool IsConnectedSrc(const KNyxPropertyConnect* src) const { return mPoint.IsConnectedSrc(&src->mPoint); }
    bool IsConnectedDst(const KNyxPropertyConnect* dst) const { return mPoint.IsConnectedDst(&dst->mPoint); }

    int GetCount(ENyxConnectionEnd end, KNyxConnectionPointFilter* filter)
    {
        return mPoint.GetCount(end, filter);
    }
    /// Null when the index is out of range.
    KNyxPropertyConnect* GetConnect(ENyxConnectionEnd end, KNyxConnectionPointFilter* filter, int index)
    {
        KNyxConnectionPoint* point = mPoint.GetPoint(end, index, filter);
        return point ? static_cast<KNyxPropertyConnect*>(point->GetData()) : nullptr;
    }
    int GetSrcCount(KNyxConnectionPointFilter* filter) { return GetCount(eSrcEnd, filter); }
    int GetDstCount(KNyxConnectionPointFilter* filter) { return GetCount(eDstEnd, filter); }
    KNyxPropertyConnect* GetSrc(KNyxConnectionPointFilter* filter, int index)
    {
        return GetConnect(eSrcEnd, filter, index);
    }
    KNyxPropertyConnect* GetDst(KNyxConnectionPointFilter* filter, int index)
    {
        return GetConnect(eDstEnd, filter, index);
    }

private:
    /// Tells the page when its links have changed.
    class KPoint : public KNyxConnectionPoint
    {
    public:
        using KNyxConnectionPoint::KNyxConnectionPoint;
        bool ConnectNotify(kConnectAction action, KNyxConnectionPoint* point, int index,
                           KNyxConnectionPoint* other, kNyxConnectionType type,
                           KNyxConnectionPoint* replacement) override;
    };

    KNyxPropertyConnect(KNyxPropertyPage* page, int id) : mId(id), mPage(page), mPoint(this) {}
    ~KNyxPropertyConnect() = default;

    int mId;
    KNyxPropertyPage* mPage;
    KPoint mPoint; // last, since filters ask for the page while the links are removed
};

/// What one page holds of one property. A part that is null comes from the page that it is an instance of.
class KNyxPropertyEntry
{
public:
    KNyxPropertyEntry(int parentId, KNyxPropertyInfo* info, KNyxPropertyValue* value,
                      KNyxPropertyConnect* connect)
        : mInfo(info), mValue(value), mConnect(connect), mParentId(parentId)
    {}

    int GetParentId() const { return mParentId; }
    bool IsEmpty() const { return !mInfo && !mValue && !mConnect && !mFlags.GetMask(); }

    // The argument's type says which part is meant.
    const KNyxPropertyEntry* Get(const KNyxPropertyEntry*) const { return this; }
    KNyxPropertyInfo* Get(const KNyxPropertyInfo*) const { return mInfo; }
    KNyxPropertyValue* Get(const KNyxPropertyValue*) const { return mValue; }
    KNyxPropertyConnect* Get(const KNyxPropertyConnect*) const { return mConnect; }
    KNyxPropertyFlags* Get(const KNyxPropertyFlags*) { return &mFlags; }
    const KNyxPropertyFlags* Get(const KNyxPropertyFlags*) const { return &mFlags; }
    void Set(KNyxPropertyInfo* info) { mInfo = info; }
    void Set(KNyxPropertyValue* value) { mValue = value; }
    void Set(KNyxPropertyConnect* connect) { mConnect = connect; }
    void Set(KNyxPropertyFlags flags) { mFlags = flags; }
    void Set(const KNyxPropertyFlags* flags) { mFlags = flags ? *flags : KNyxPropertyFlags(); }

private:
    KNyxRecordPtr<KNyxPropertyInfo> mInfo;
    KNyxRecordPtr<KNyxPropertyValue> mValue;
    KNyxRecordPtr<KNyxPropertyConnect> mConnect;
    int mParentId; // -1 for a root property
    KNyxPropertyFlags mFlags;
};

/// Gives the ids of properties, one after the other, to all pages that are instances of each other.
class KNyxPropertyIdGenerator : public KNyxCountedRecord<KNyxPropertyIdGenerator>
{
public:
    void Destroy() { delete this; }
    int GetNextId() const { return mNextId; }
    int GetNextIdAndInc() { return mNextId++; }

private:
    int mNextId = 0;
};

} // namespace nyxsdk_cm_infra
