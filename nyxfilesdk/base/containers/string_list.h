#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <initializer_list>

namespace nyxsdk_cm_infra
{

/// A text of a list, with a value that the list's owner uses as it likes.
class NYXSDK_API KStringListItem
{
public:
    KStringListItem() = default;
    KStringListItem(const char* text, uint64_t reference) : mString(text), mReference(reference) {}

    KString mString;
    uint64_t mReference = 0;
};

/// A list that owns its items. All additions and removals go through its virtual functions. Indexes are the
/// caller's care, but where a function says what it does with one that is out of range.
template <class Item>
class NYXSDK_API KStringListTemplate
{
public:
    KStringListTemplate() = default;
    KStringListTemplate(const KStringListTemplate& other) { CopyFrom(&other); }
    KStringListTemplate(KStringListTemplate&& other) noexcept = default;
    KStringListTemplate& operator=(const KStringListTemplate& other);
    KStringListTemplate& operator=(KStringListTemplate&& other) noexcept = default;
    virtual ~KStringListTemplate() { mList.DeleteAndClear(); }

    /// False for an index out of range.
    virtual bool SetStringAt(int index, const char* text);
    /// An index beyond the end appends. Returns the index used, -1 when there is no memory.
    virtual int InsertAt(int index, const char* text, uint64_t reference = 0);
    virtual void RemoveAt(int index);
    virtual void Clear() { mList.DeleteAndClear(); }
    /// Appends the texts, joined by "~".
    virtual void GetText(KString& text) const;
    /// Reads what GetText gives; a "~" at the very end adds no item. Returns the last item's index, 0 for
    /// none.
    virtual int SetText(const char* text);

    int GetCount() const { return mList.GetCount(); }
    int Add(const char* text, uint64_t reference = 0) { return InsertAt(GetCount(), text, reference); }
    int AddItem(Item* item) { return InsertItemAt(GetCount(), item); }
    /// The list takes the item over, unless it returns -1.
    int InsertItemAt(int index, Item* item) { return mList.InsertAt(index, item); }
    void CopyFrom(const KStringListTemplate* other);

    Item* GetItemAt(int index) const { return mList[index]; }
    KString& operator[](int index) const { return mList[index]->mString; }
    /// Null for an index out of range.
    char* GetStringAt(int index) const;
    uint64_t GetReferenceAt(int index) const { return mList[index]->mReference; }
    void SetReferenceAt(int index, uint64_t reference) { mList[index]->mReference = reference; }

    // The first item with exactly this text or reference; -1 when there is none.
    int FindIndex(const char* text) const;
    int FindIndex(uint64_t reference) const;
    /// The reference of the first item with this text; 0 when there is none.
    uint64_t FindReference(const char* text) const;
    // This very item, not one like it.
    int Find(const Item& item) const { return FindItem(&item); }
    int FindItem(const Item* item) const { return mList.Find(const_cast<Item*>(item)); }
    bool Remove(const Item& item) { return RemoveFound(FindItem(&item)); }
    bool RemoveIt(const Item& item) { return RemoveFound(FindItem(&item)); }
    bool Remove(const char* text) { return RemoveFound(FindIndex(text)); }
    void RemoveLast() { RemoveFound(GetCount() - 1); }

    /// Without regard to case.
    void Sort();
    // Binary searches, which return where the list keeps the item, or null. The first needs a list that Sort
    // has ordered, the second one in the order of its bytes.
    Item** FindEqual(const char* text) const;
    Item** FindCaseSensitive(const char* text) const;

protected:
    KArrayTemplate<Item*> mList;

private:
    bool RemoveFound(int index);
};

extern template class KStringListTemplate<KStringListItem>;

/// The list of texts of every interface.
class NYXSDK_API KStringList : public KStringListTemplate<KStringListItem>
{
public:
    KStringList() = default;
    KStringList(std::initializer_list<const char*> texts)
    {
        for (const char* text : texts)
            Add(text);
    }
};

} // namespace nyxsdk_cm_infra
