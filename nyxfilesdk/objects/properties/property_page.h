#pragma once

#include "nyxfilesdk/objects/properties/property_records.h"
#include "nyxfilesdk/objects/slot_list.h"

#include <vector>

namespace nyxsdk_cm_infra
{

/// Hears of every change to a page, also of those that no object is asked about.
class KNyxPropertyPageListener
{
public:
    /// The page has another value of the property, or may inherit another one.
    virtual void ValueChanged(int id) = 0;
    virtual void LinksChanged(int id) = 0;

protected:
    ~KNyxPropertyPageListener() = default;
};

/// A tree of properties under ids; 0 is its root. A page that is an instance of another one holds only what
/// it sets itself. A look-up goes from the page to that one, and on from there: the nearest entry counts. Ids
/// mean the same property in all pages of such a family, and a child's id is greater than its parent's.
class NYXSDK_API KNyxPropertyPage : public KSmallBlock
{
    struct KInstancePlace
    {
        int& operator()(KNyxPropertyPage& page) const { return page.mPlaceInInstances; }
    };

public:
    using KInstances = KSlotList<KNyxPropertyPage, KInstancePlace>;

    /// For null a page with a root property that has no name and no value.
    static KNyxPropertyPage* Create(KNyxPropertyPage* instanceOf);
    static KNyxPropertyPage* Create(const char* name, ENyxType type);
    static KNyxPropertyPage* Create(const char* name, KNyxPropertyPage* typeInfo);
    /// Pages that are instances of this one live on with copies of what they inherited.
    void Destroy() { delete this; }

    bool Is(const KNyxPropertyPage* page) const { return this == page; }
    KNyxPropertyPage* GetInstanceOf() const { return mInstanceOf; }
    const KInstances& GetInstances() const;
    /// The object that owns the page; null for pages of classes and data types.
    void* GetDataPtr() const { return mDataPtr; }
    void SetDataPtr(void* data) { mDataPtr = data; }

    void SetListener(KNyxPropertyPageListener* listener) { mListener = listener; }

    // Called after each change. They raise the edit stamp.
    void TellValueChanged(int id);
    void TellLinksChanged(int id);

    // Parts of a property: its own, or the next one along the pages that this page is an instance of, with
    // the page that holds it. All are null for an id that no page knows. An entry, and the flags in it, are
    // valid until the page changes.
    const KNyxPropertyEntry* GetPropertyEntry(int id, const KNyxPropertyPage** holder = nullptr) const;
    KNyxPropertyInfo* FindPropertyInfo(int id, const KNyxPropertyPage** holder = nullptr) const;
    KNyxPropertyValue* FindPropertyValue(int id, const KNyxPropertyPage** holder = nullptr) const;
    KNyxPropertyConnect* FindPropertyConnect(int id, const KNyxPropertyPage** holder = nullptr) const;
    const KNyxPropertyFlags* FindPropertyFlags(int id, const KNyxPropertyPage** holder = nullptr) const;
    /// The last page along the instances that holds a value.
    const KNyxPropertyPage* FindRootValuePage(int id) const;

    // Give the page its own part, a copy of the inherited one, and return it; or drop it and return null.
    // eInherit drops nothing that can't be inherited.
    const KNyxPropertyEntry* ChangePropertyEntryState(int id, KNyxInheritType state);
    KNyxPropertyInfo* ChangePropertyInfoState(int id, KNyxInheritType state);
    KNyxPropertyValue* ChangePropertyValueState(int id, KNyxInheritType state);
    KNyxPropertyFlags* ChangePropertyFlagsState(int id, KNyxInheritType state);

    // Return the new property's id. A property typed by a page also gets copies of that page's properties.
    int Add(int parentId, const char* name, ENyxType type);
    int Add(int parentId, const char* name, KNyxPropertyPage* typeInfo);
    int Add(int parentId, KNyxPropertyInfo* info, KNyxPropertyValue* value, KNyxPropertyConnect* connect,
            bool expand);
    /// Moves all that the page holds, but for its links, into the page that it is an instance of.
    void PushPropertiesToParentInstance();
    bool Reparent(int, int) { return false; }
    void BeginCreateOrFindProperty() {}
    void EndCreateOrFindProperty() {}
    void PrepareIndexTable(int) {}

    // The tree. Properties come in the order of their ids; -1 is none.
    int GetPropertyEntryCount() const; // every id that the page knows is below it
    /// The next id after the given one; without any, -1 or just the next number.
    int GetMinimumPropertyId(int id, bool incrementIfNone) const;
    int GetParent(int id) const;
    bool IsChildOf(int id, int parentId) const { return GetParent(id) == parentId; }
    bool IsDescendentOf(int id, int ancestorId) const;
    int GetChild(int id) const;
    int GetSibling(int id) const;
    int GetFirstDescendent(int id) const { return GetNextDescendent(id, id); }
    int GetNextDescendent(int ancestorId, int id) const;

    // Look for a child by its exact name; the type and the case flag make no difference. With separators the
    // name is a path through the tree.
    int FastFind(int parentId, const char* name, const KNyxPropertyPage* typeInfo, bool caseSensitive) const;
    int Find(int parentId, const char* name, const KNyxPropertyPage* typeInfo, bool caseSensitive,
             const char* separators) const;

    // The description, which all pages that inherit it share. Without one, the getters give an empty answer
    // and the setters false.
    const char* GetName(int id) const;
    ENyxType GetType(int id) const;
    KNyxPropertyPage* GetTypeInfo(int id) const;
    const char* GetLabel(int id) const;
    bool SetLabel(int id, const char* label);
    void* GetUserData(int id) const;
    bool SetUserData(int id, const void* data);
    eTessanePropertyFlags GetTessanePropFlags(int id) const;
    bool SetTessanePropFlags(int id, eTessanePropertyFlags flags);
    int GetUserTag(int id) const;
    bool SetUserTag(int id, int tag);
    int AddEnumValue(int id, const char* text);
    bool InsertEnumValue(int id, int index, const char* text);
    int GetEnumCount(int id) const;
    bool SetEnumValue(int id, int index, const char* text);
    bool RemoveEnumValue(int id, int index);
    const char* GetEnumValue(int id, int index) const;
    bool HasMinMax(int id, KNyxPropertyInfo::eValueIndex limit) const;
    bool GetMinMax(int id, KNyxPropertyInfo::eValueIndex limit, void* value, ENyxType type) const;
    bool SetMinMax(int id, KNyxPropertyInfo::eValueIndex limit, const void* value, ENyxType type);

    // Values are converted from and to the given type.
    bool Get(int id, void* value, ENyxType type) const
    {
        const KNyxPropertyValue* own = FindPropertyValue(id);
        return own && own->Get(value, type);
    }
    /// With the check, a value that the property would inherit anyway is inherited and not stored.
    bool Set(int id, const void* value, ENyxType type, bool check);
    /// With the check, only what comes from the last page that holds a value counts as inherited.
    KNyxInheritType GetValueInherit(int id, bool check) const;
    bool SetValueInherit(int id, KNyxInheritType state);
    /// The value that the last page holds, normally that of the class.
    bool GetDefaultValue(int id, void* value, ENyxType type) const;

    /// The id of the next property of which the page itself holds anything; -1 for none.
    int GetNextWithOwnEntry(int id) const;
    /// The id of the next property whose value the page itself holds; -1 for none.
    int GetNextWithOwnValue(int id) const;

    eNyxPropertyFlags GetFlags(int id) const;
    /// With the check, flags that the property would inherit anyway are inherited.
    bool ModifyFlags(int id, eNyxPropertyFlags flags, bool value, bool check);
    /// With the check, flags that another page sets over an inherited one count as overridden too.
    KNyxInheritType GetFlagsInheritType(eNyxPropertyFlags flags, bool check, int id) const;
    bool SetFlagsInheritType(KNyxInheritType state, eNyxPropertyFlags flags, int id);

    // Links belong to one page and are never inherited.
    bool ConnectSrc(int id, KNyxPropertyPage* srcPage, int srcId, kNyxConnectionType type);
    bool DisconnectSrc(int id, KNyxPropertyPage* srcPage, int srcId);
    bool IsConnectedSrc(int id, const KNyxPropertyPage* srcPage, int srcId) const;
    bool ConnectDst(int id, KNyxPropertyPage* dstPage, int dstId, kNyxConnectionType type)
    {
        return dstPage && dstPage->ConnectSrc(dstId, this, id, type);
    }
    bool DisconnectDst(int id, KNyxPropertyPage* dstPage, int dstId)
    {
        return dstPage && dstPage->DisconnectSrc(dstId, this, id);
    }
    bool IsConnectedDst(int id, const KNyxPropertyPage* dstPage, int dstId) const
    {
        return dstPage && dstPage->IsConnectedSrc(dstId, this, id);
    }
    int GetConnectCount(ENyxConnectionEnd end, int id, KNyxConnectionPointFilter* filter) const;
    /// False, with page and id as they were, when the index is out of range. Either may be null.
    bool GetConnect(ENyxConnectionEnd end, int id, int index, KNyxConnectionPointFilter* filter,
                    KNyxPropertyPage** page, int* otherId) const;
    int GetSrcCount(int id, KNyxConnectionPointFilter* filter) const
    {
        return GetConnectCount(eSrcEnd, id, filter);
    }
    int GetDstCount(int id, KNyxConnectionPointFilter* filter) const
    {
        return GetConnectCount(eDstEnd, id, filter);
    }
    bool GetSrc(int id, int index, KNyxConnectionPointFilter* filter, KNyxPropertyPage** page,
                int* srcId) const
    {
        return GetConnect(eSrcEnd, id, index, filter, page, srcId);
    }
    bool GetDst(int id, int index, KNyxConnectionPointFilter* filter, KNyxPropertyPage** page,
                int* dstId) const
    {
        return GetConnect(eDstEnd, id, index, filter, page, dstId);
    }
    /// The id of the next property whose links the page holds; -1 for none.
    int GetNextConnected(int id) const;
    /// Drops the filtered views of the property's links.
    void ClearConnectCache(int id);

private:
    struct KSlot
    {
        int id;
        KNyxPropertyEntry entry;
    };
    using KSlots = std::vector<KSlot, KSmallBlockAllocator<KSlot>>;
    struct KExtras;

    explicit KNyxPropertyPage(KNyxPropertyPage* instanceOf);
    ~KNyxPropertyPage();

    size_t FindSlot(int id) const;
    const KNyxPropertyEntry* GetOwnEntry(int id) const;
    KNyxPropertyEntry* GetOwnEntry(int id);
    KNyxPropertyEntry* OverrideEntry(int id);
    KNyxPropertyEntry* InsertEntry(int id, int parentId);
    void RemoveEntry(int id);
    void SetInfo(int id, KNyxPropertyInfo* info);
    template <class Part>
    auto FindPart(int id, const KNyxPropertyPage** holder) const;
    template <class Part>
    Part* ChangePartState(int id, KNyxInheritType state);

    template <class Test>
    int FindNextId(int id, Test test) const;
    /// The next property of which the page itself has such a part.
    template <class Part>
    int FindNextOwn(int id, const Part* part) const;
    int FindChild(int parentId, std::string_view name) const;
    int FindOwnChild(int parentId, const char* symbol) const;
    bool InheritsValue(int id, const KNyxPropertyValue& current, const void* value, ENyxType type) const;
    KNyxPropertyConnect* GetOwnConnect(int id) const;
    KNyxPropertyConnect* MakeConnect(int id);
    void CopyChildren(int id, KNyxPropertyPage& typePage);
    KExtras& MakeExtras() const;
    KNyxPropertyIdGenerator& GetIdGenerator() const;
    void LeaveInstanceOf();

    KSlots mSlots; // by id
    KNyxPropertyPage* mInstanceOf;
    mutable std::unique_ptr<KExtras> mExtras; // null until it is needed: most objects' pages have none
    int mPlaceInInstances = -1;
    int mInfoCount = 0;
    int mHighestParentId = -1; // that any entry ever had
    bool mIsBeingCopied = false;
    void* mDataPtr = nullptr;
    KNyxPropertyPageListener* mListener = nullptr;
};

} // namespace nyxsdk_cm_infra
