/*
 * Pairs a page with a property id, so that callers can work with one property without passing ids
 * around. A method tests the page and then forwards to the page's method with the id; an empty
 * handle gets a neutral answer such as false, 0 or an empty string. Properties reached through the
 * tree come back as handles on the same page, while types and linked properties may lie in other
 * pages. The handle is a plain pair and doesn't follow the page's lifetime: once the page is
 * destroyed, the remaining copies must not be used.
 */
#pragma once

#include "nyxfilesdk/objects/properties/property_page.h"

namespace nyxsdk_cm_infra
{

/// Names one property of one page and owns neither. Without a page every question has an empty answer.
class NYXSDK_API KNyxPropertyHandle
{
public:
    // Each makes a page and names its root property.
    static KNyxPropertyHandle Create() { return {KNyxPropertyPage::Create(nullptr), 0}; }
    /// The page is an instance of the other handle's page.
    static KNyxPropertyHandle Create(const KNyxPropertyHandle& instanceOf)
    {
        // An empty handle passes a null page here, which gives a page without an original, whose
        // root has no name and the type eUndefined.
        return {KNyxPropertyPage::Create(instanceOf.mPage), 0};
    }
    static KNyxPropertyHandle Create(const char* name, ENyxType type)
    {
        return {KNyxPropertyPage::Create(name, type), 0};
    }
    static KNyxPropertyHandle Create(const char* name, const KNyxPropertyHandle& typeInfo)
    {
        return {KNyxPropertyPage::Create(name, typeInfo.mPage), 0};
    }
    /// Destroys the page when the property is its root. Of another property it destroys what the page itself
    /// holds, so that an inherited one is as it was. Returns false.
    bool Destroy();

    // Has no page and the id -1, so Valid fails on both counts.
    KNyxPropertyHandle() = default;
    // Nothing is checked here: for an id that the page doesn't know, questions such as GetType
    // give their empty answer.
    KNyxPropertyHandle(KNyxPropertyPage* page, int id) : mPage(page), mId(id) {}
    // Compares page and id, so a property of an instance and the same property of its original are
    // different handles although they share the id.
    bool operator==(const KNyxPropertyHandle&) const = default;
    bool Is(const KNyxPropertyHandle& other) const { return *this == other; }
    // Doesn't ask the page whether it still has the property: an id that was removed counts as
    // valid.
    bool Valid() const { return mPage && mId != -1; }
    KNyxPropertyPage* GetPage() const { return mPage; }
    int GetId() const { return mId; }

    // The description
    const char* GetName() const { return mPage ? mPage->GetName(mId) : ""; }
    ENyxType GetType() const { return mPage ? mPage->GetType(mId) : eUndefined; }
    KNyxPropertyHandle GetTypeInfo() const
    {
        // A type is described by a whole page, so the handle names its root. Without type info the
        // result has no page but the id 0, which makes it unequal to a default handle: test it
        // with Valid.
        return mPage ? KNyxPropertyHandle(mPage->GetTypeInfo(mId), 0) : KNyxPropertyHandle();
    }
    const char* GetLabel() const { return mPage ? mPage->GetLabel(mId) : ""; }
    // Works on the description that the page finds, which may be the original's. The original and
    // its other instances then show the new label too. The same goes for the user data, the tag,
    // the enumeration items and the limits.
    bool SetLabel(const char* label) { return mPage && mPage->SetLabel(mId, label); }
    void* GetUserData() const { return mPage ? mPage->GetUserData(mId) : nullptr; }
    bool SetUserData(const void* data) { return mPage && mPage->SetUserData(mId, data); }
    int GetUserTag() const { return mPage ? mPage->GetUserTag(mId) : 0; }
    bool SetUserTag(int tag) { return mPage && mPage->SetUserTag(mId, tag); }
    eTessanePropertyFlags GetTessanePropFlags() const
    {
        return mPage ? mPage->GetTessanePropFlags(mId) : eTessanePropertyFlags();
    }
    bool SetTessanePropFlags(eTessanePropertyFlags flags)
    {
        return mPage && mPage->SetTessanePropFlags(mId, flags);
    }

    // Gives -1 when there is no page or no description to add to.
    int AddEnumValue(const char* text) { return mPage ? mPage->AddEnumValue(mId, text) : -1; }
    bool InsertEnumValue(int index, const char* text)
    {
        return mPage && mPage->InsertEnumValue(mId, index, text);
    }
    bool SetEnumValue(int index, const char* text) { return mPage && mPage->SetEnumValue(mId, index, text); }
    bool RemoveEnumValue(int index) { return mPage && mPage->RemoveEnumValue(mId, index); }
    int GetEnumCount() const { return mPage ? mPage->GetEnumCount(mId) : 0; }
    const char* GetEnumValue(int index) const { return mPage ? mPage->GetEnumValue(mId, index) : ""; }

    // Limits
    bool HasMin() const { return Has(KNyxPropertyInfo::eValueMin); }
    bool HasSoftMin() const { return Has(KNyxPropertyInfo::eValueSoftMin); }
    bool HasMax() const { return Has(KNyxPropertyInfo::eValueMax); }
    bool HasSoftMax() const { return Has(KNyxPropertyInfo::eValueSoftMax); }
    // Forwards to the private Get, which differs from the public one by its leading limit index.
    bool GetMin(void* value, ENyxType type) const { return Get(KNyxPropertyInfo::eValueMin, value, type); }
    bool GetSoftMin(void* value, ENyxType type) const
    {
        return Get(KNyxPropertyInfo::eValueSoftMin, value, type);
    }
    bool GetMax(void* value, ENyxType type) const { return Get(KNyxPropertyInfo::eValueMax, value, type); }
    bool GetSoftMax(void* value, ENyxType type) const
    {
        return Get(KNyxPropertyInfo::eValueSoftMax, value, type);
    }
    bool SetMin(const void* value, ENyxType type) { return Set(KNyxPropertyInfo::eValueMin, value, type); }
    bool SetSoftMin(const void* value, ENyxType type)
    {
        return Set(KNyxPropertyInfo::eValueSoftMin, value, type);
    }
    bool SetMax(const void* value, ENyxType type) { return Set(KNyxPropertyInfo::eValueMax, value, type); }
    bool SetSoftMax(const void* value, ENyxType type)
    {
        return Set(KNyxPropertyInfo::eValueSoftMax, value, type);
    }

    // Value and flags
    bool Get(void* value, ENyxType type) const { return mPage && mPage->Get(mId, value, type); }
    // With check, a value equal to the inherited one isn't stored: the page drops its own value
    // and the property inherits again.
    bool Set(const void* value, ENyxType type, bool check)
    {
        return mPage && mPage->Set(mId, value, type, check);
    }
    bool GetDefaultValue(void* value, ENyxType type) const
    {
        return mPage && mPage->GetDefaultValue(mId, value, type);
    }
    KNyxInheritType GetValueInheritType(bool check) const
    {
        // An empty handle answers eOverride here but eInherit in GetFlagsInheritType, so ask Valid
        // first where the difference matters.
        return mPage ? mPage->GetValueInherit(mId, check) : eOverride;
    }
    bool SetValueInheritType(KNyxInheritType state) { return mPage && mPage->SetValueInherit(mId, state); }
    eNyxPropertyFlags GetFlags() const { return mPage ? mPage->GetFlags(mId) : eFlagNone; }
    bool ModifyFlags(eNyxPropertyFlags flags, bool value)
    {
        // The last argument turns the check on: flags that end up as the original has them go back
        // to being inherited.
        return mPage && mPage->ModifyFlags(mId, flags, value, true);
    }
    KNyxInheritType GetFlagsInheritType(eNyxPropertyFlags flags, bool check) const
    {
        return mPage ? mPage->GetFlagsInheritType(flags, check, mId) : eInherit;
    }
    bool SetFlagsInheritType(eNyxPropertyFlags flags, KNyxInheritType state)
    {
        return mPage && mPage->SetFlagsInheritType(state, flags, mId);
    }

    // The tree. Where there is no such property, the handle has the id -1.
    KNyxPropertyHandle Add(const char* name, const KNyxPropertyHandle& typeInfo)
    {
        return Sibling(mPage ? mPage->Add(mId, name, typeInfo.mPage) : -1);
    }
    // The root has no parent, so its result keeps the page but has the id -1, and Valid is false.
    KNyxPropertyHandle GetParent() const { return Sibling(mPage ? mPage->GetParent(mId) : -1); }
    KNyxPropertyHandle GetChild() const { return Sibling(mPage ? mPage->GetChild(mId) : -1); }
    KNyxPropertyHandle GetSibling() const { return Sibling(mPage ? mPage->GetSibling(mId) : -1); }
    // A walk through a subtree starts here and goes on with GetNextDescendent of the same
    // ancestor, which takes the last result, until Valid fails.
    KNyxPropertyHandle GetFirstDescendent() const { return GetNextDescendent(*this); }
    KNyxPropertyHandle GetNextDescendent(const KNyxPropertyHandle& current) const
    {
        // Just the id of current is used. Its page isn't compared, so both handles must belong to
        // one page.
        return Sibling(mPage ? mPage->GetNextDescendent(mId, current.mId) : -1);
    }
    bool IsChildOf(const KNyxPropertyHandle& other) const
    {
        // Handles of different pages are never related here, even when one page is an instance of
        // the other and knows the same ids.
        return mPage && mPage == other.mPage && mPage->IsChildOf(mId, other.mId);
    }
    bool IsDescendentOf(const KNyxPropertyHandle& other) const
    {
        return mPage && mPage == other.mPage && mPage->IsDescendentOf(mId, other.mId);
    }
    // A property stays under the parent that Add gave it, so this changes nothing and reports
    // false.
    bool SetParent(const KNyxPropertyHandle&) { return false; }
    void BeginCreateOrFindProperty() {}
    void EndCreateOrFindProperty() {}

    // Find a child by its exact name. With separators the name is a path through the tree.
    KNyxPropertyHandle Find(const char* name, bool caseSensitive) const
    {
        // Null separators make the whole name that of one direct child.
        return Find(name, nullptr, KNyxPropertyHandle(), caseSensitive);
    }
    KNyxPropertyHandle Find(const char* name, const KNyxPropertyHandle& typeInfo, bool caseSensitive) const
    {
        return Find(name, nullptr, typeInfo, caseSensitive);
    }
    KNyxPropertyHandle Find(const char* name, const char* separators, bool caseSensitive) const
    {
        return Find(name, separators, KNyxPropertyHandle(), caseSensitive);
    }
    KNyxPropertyHandle Find(const char* name, const char* separators, const KNyxPropertyHandle& typeInfo,
                            bool caseSensitive) const
    {
        return Sibling(mPage ? mPage->Find(mId, name, typeInfo.mPage, caseSensitive, separators) : -1);
    }

    // Links
    bool ConnectSrc(const KNyxPropertyHandle& src, kNyxConnectionType type)
    {
        // The page refuses a null source page, so an empty src gives false.
        return mPage && mPage->ConnectSrc(mId, src.mPage, src.mId, type);
    }
    bool ConnectDst(const KNyxPropertyHandle& dst, kNyxConnectionType type)
    {
        return mPage && mPage->ConnectDst(mId, dst.mPage, dst.mId, type);
    }
    bool DisconnectSrc(const KNyxPropertyHandle& src)
    {
        return mPage && mPage->DisconnectSrc(mId, src.mPage, src.mId);
    }
    bool DisconnectDst(const KNyxPropertyHandle& dst)
    {
        return mPage && mPage->DisconnectDst(mId, dst.mPage, dst.mId);
    }
    bool IsConnectedSrc(const KNyxPropertyHandle& src) const
    {
        return mPage && mPage->IsConnectedSrc(mId, src.mPage, src.mId);
    }
    bool IsConnectedDst(const KNyxPropertyHandle& dst) const
    {
        return mPage && mPage->IsConnectedDst(mId, dst.mPage, dst.mId);
    }
    int GetConnectCount(ENyxConnectionEnd end, KNyxConnectionPointFilter* filter) const
    {
        return mPage ? mPage->GetConnectCount(end, mId, filter) : 0;
    }
    /// An invalid handle when the index is out of range.
    KNyxPropertyHandle GetConnect(ENyxConnectionEnd end, KNyxConnectionPointFilter* filter, int index) const
    {
        // Starts out invalid. The page writes page and id only when it finds a link, so an index
        // out of range leaves the handle as it is.
        KNyxPropertyHandle other;
        if (mPage)
            mPage->GetConnect(end, mId, index, filter, &other.mPage, &other.mId);
        return other;
    }
    int GetSrcCount(KNyxConnectionPointFilter* filter) const { return GetConnectCount(eSrcEnd, filter); }
    int GetDstCount(KNyxConnectionPointFilter* filter) const { return GetConnectCount(eDstEnd, filter); }
    KNyxPropertyHandle GetSrc(KNyxConnectionPointFilter* filter, int index) const
    {
        return GetConnect(eSrcEnd, filter, index);
    }
    KNyxPropertyHandle GetDst(KNyxConnectionPointFilter* filter, int index) const
    {
        return GetConnect(eDstEnd, filter, index);
    }
    void ClearConnectCache()
    {
        if (mPage)
            mPage->ClearConnectCache(mId);
    }

    // The page's owner, and the owners of the pages that it is an instance of or that are instances of it
    void SetPageDataPtr(void* data)
    {
        if (mPage)
            mPage->SetDataPtr(data);
    }
    void* GetPageDataPtr() const { return mPage ? mPage->GetDataPtr() : nullptr; }
    /// Only for a root property.
    bool PushPropertiesToParentInstance();
    // The owner's pointer turns into a bool, so an original whose data pointer isn't set counts as
    // none.
    bool IsAReferenceTo() const { return GetReferenceTo(); }
    void* GetReferenceTo() const
    {
        const KNyxPropertyPage* original = mPage ? mPage->GetInstanceOf() : nullptr;
        return original ? original->GetDataPtr() : nullptr;
    }
    bool IsReferencedBy() const { return GetReferencedByCount() > 0; }
    // Counts direct instances. An instance of an instance belongs to the page in between.
    int GetReferencedByCount() const { return mPage ? mPage->GetInstances().GetCount() : 0; }
    /// Null when the index is out of range.
    void* GetReferencedBy(int index) const
    {
        const KNyxPropertyPage* instance = mPage ? mPage->GetInstances()[index] : nullptr;
        return instance ? instance->GetDataPtr() : nullptr;
    }

private:
    // Makes the handle for any id of the same page, parents and children included. An id of -1
    // passes through and gives an invalid handle.
    KNyxPropertyHandle Sibling(int id) const { return {mPage, id}; }
    bool Has(KNyxPropertyInfo::eValueIndex limit) const { return mPage && mPage->HasMinMax(mId, limit); }
    bool Get(KNyxPropertyInfo::eValueIndex limit, void* value, ENyxType type) const
    {
        return mPage && mPage->GetMinMax(mId, limit, value, type);
    }
    bool Set(KNyxPropertyInfo::eValueIndex limit, const void* value, ENyxType type)
    {
        return mPage && mPage->SetMinMax(mId, limit, value, type);
    }

    // Not owned. Destroy clears the pointer of the one handle it is called on.
    KNyxPropertyPage* mPage = nullptr;
    // 0 is the root of the page, -1 stands for no property.
    int mId = -1;
};

} // namespace nyxsdk_cm_infra
