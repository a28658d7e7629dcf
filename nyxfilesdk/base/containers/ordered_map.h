#pragma once

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/text/text.h"

#include <compare>
#include <cstdint>
#include <cstring>
#include <new>
#include <utility>

namespace nyxsdk_cm_infra
{

class KNyxObject;
class KNyxProperty;

template <class First, class Second>
struct KPair
{
    First mFirst;
    Second mSecond;
};

// Comparisons return a number below 0, 0 or above 0.

template <class T>
struct KNyxLessCompare
{
    int operator()(const T& a, const T& b) const
    {
        auto order = std::compare_three_way()(a, b);
        return order < 0 ? -1 : order > 0;
    }
};

struct KNyxMapKStringCompare
{
    int operator()(const KString& a, const KString& b) const { return a.View().compare(b.View()); }
};

/// For keys that are C strings. They are not copied, so they must outlive their records.
struct KCharCompare
{
    int operator()(const char* a, const char* b) const { return std::strcmp(a, b); }
};

/// Gives the records of a tree their memory.
class KBaseAllocator
{
public:
    explicit KBaseAllocator(size_t recordSize) : mRecordSize(recordSize) {}
    void Reserve(size_t) {}
    void* AllocateRecords(size_t count) { return NyxSdkMalloc(count * mRecordSize); }
    void FreeMemory(void* memory) { NyxSdkFree(memory); }
    size_t GetRecordSize() const { return mRecordSize; }

private:
    size_t mRecordSize;
};

/// What all trees share: the links between records and the red-black balance.
class NYXSDK_API KTreeBase
{
public:
    int GetSize() const { return mSize; }
    bool Empty() const { return mSize == 0; }

protected:
    enum KSide { eLeft, eRight };

    struct KNode
    {
        KNode* mParent = nullptr;
        KNode* mChildren[2] = {};
        bool mIsBlack = false;
    };

    KTreeBase() = default;
    KTreeBase(const KTreeBase&) = delete;
    KTreeBase& operator=(const KTreeBase&) = delete;

    /// The outermost node of a subtree; null for none.
    static KNode* GetEnd(KNode* node, KSide side);
    static KNode* GetNext(const KNode* node, KSide side);
    void Link(KNode* node, KNode* parent, KNode*& link);
    void Unlink(KNode* node);

    KNode* mRoot = nullptr;
    int mSize = 0;

private:
    KNode*& GetLinkTo(const KNode* node);
    void Rotate(KNode* node, int side);
    void Rebalance(KNode* parent, KNode* node);
};

template <class Record>
class RedBack_IteratorType
{
public:
    RedBack_IteratorType(Record* record = nullptr) : mRecord(record) {}
    Record& operator*() const { return *mRecord; }
    Record* operator->() const { return mRecord; }
    RedBack_IteratorType& operator++()
    {
        mRecord = mRecord->Successor();
        return *this;
    }
    bool operator==(const RedBack_IteratorType& other) const = default;

private:
    Record* mRecord;
};

template <class Record>
using RedBack_ConstIteratorType = RedBack_IteratorType<const Record>;

/// A sorted tree of records with unique keys. A record stays at its address until it is removed itself.
/// Functions that add records throw std::bad_alloc, with the tree unchanged, when there is no memory.
template <class Data, class Compare, class Allocator = KBaseAllocator>
class KRedBlackTree : public KTreeBase
{
public:
    using KeyType = typename Data::KeyType;

    /// Has the members of its data: GetKey, and GetValue in maps.
    class RecordType : KNode, public Data
    {
    public:
        template <class... Args>
        explicit RecordType(Args&&... args) : Data(std::forward<Args>(args)...)
        {}
        RecordType* Successor() { return static_cast<RecordType*>(GetNext(this, eRight)); }
        const RecordType* Successor() const { return static_cast<RecordType*>(GetNext(this, eRight)); }
        RecordType* Predecessor() { return static_cast<RecordType*>(GetNext(this, eLeft)); }
        const RecordType* Predecessor() const { return static_cast<RecordType*>(GetNext(this, eLeft)); }

    private:
        friend KRedBlackTree;
    };
    using IteratorType = RedBack_IteratorType<RecordType>;
    using ConstIteratorType = RedBack_ConstIteratorType<RecordType>;

    KRedBlackTree() = default;
    KRedBlackTree(const KRedBlackTree& other) : KRedBlackTree()
    {
        if (other.mRoot)
            CopyNode(*other.mRoot, nullptr, mRoot);
        mSize = other.mSize;
    }
    KRedBlackTree(KRedBlackTree&& other) noexcept { Swap(other); }
    KRedBlackTree& operator=(const KRedBlackTree& other)
    {
        if (this != &other) {
            KRedBlackTree copy(other);
            Swap(copy);
        }
        return *this;
    }
    KRedBlackTree& operator=(KRedBlackTree&& other) noexcept
    {
        Swap(other);
        return *this;
    }
    ~KRedBlackTree() { Clear(); }
    void Reserve(unsigned) {}

    /// Returns the record with this key, and whether it is new.
    KPair<RecordType*, bool> Insert(const Data& data) { return Emplace(data.GetKey(), data); }

    RecordType* Find(const KeyType& key) { return const_cast<RecordType*>(std::as_const(*this).Find(key)); }
    const RecordType* Find(const KeyType& key) const
    {
        const KNode* node = mRoot;
        while (node) {
            int order = Compare()(GetRecord(node)->GetKey(), key);
            if (order == 0)
                break;
            node = node->mChildren[order < 0];
        }
        return GetRecord(node);
    }

    /// The first record after the key.
    RecordType* UpperBound(const KeyType& key)
    {
        return const_cast<RecordType*>(std::as_const(*this).UpperBound(key));
    }
    const RecordType* UpperBound(const KeyType& key) const
    {
        const KNode* bound = nullptr;
        for (const KNode* node = mRoot; node;) {
            bool isAfter = Compare()(key, GetRecord(node)->GetKey()) < 0;
            if (isAfter)
                bound = node;
            node = node->mChildren[!isAfter];
        }
        return GetRecord(bound);
    }

    RecordType* Minimum() { return static_cast<RecordType*>(GetEnd(mRoot, eLeft)); }
    const RecordType* Minimum() const { return static_cast<RecordType*>(GetEnd(mRoot, eLeft)); }
    RecordType* Maximum() { return static_cast<RecordType*>(GetEnd(mRoot, eRight)); }
    const RecordType* Maximum() const { return static_cast<RecordType*>(GetEnd(mRoot, eRight)); }
    IteratorType Begin() { return Minimum(); }
    ConstIteratorType Begin() const { return Minimum(); }
    IteratorType End() { return nullptr; }
    ConstIteratorType End() const { return nullptr; }
    IteratorType begin() { return Minimum(); }
    ConstIteratorType begin() const { return Minimum(); }
    IteratorType end() { return nullptr; }
    ConstIteratorType end() const { return nullptr; }

    /// Whether there was a record with this key.
    bool Remove(const KeyType& key)
    {
        RecordType* record = Find(key);
        if (record) {
            RemoveRecord(record);
            --mSize;
            FreeRecord(record);
        }
        return record;
    }
    /// Only takes the record out: its memory, and the tree's size, are the caller's care.
    void RemoveRecord(RecordType* record) { Unlink(record); }

    void Clear()
    {
        FreeSubtree(std::exchange(mRoot, nullptr));
        mSize = 0;
    }

protected:
    /// Makes a record of the arguments unless there is one with this key.
    template <class... Args>
    KPair<RecordType*, bool> Emplace(const KeyType& key, Args&&... args)
    {
        KNode* parent = nullptr;
        KNode** link = &mRoot;
        while (*link) {
            parent = *link;
            int order = Compare()(GetRecord(parent)->GetKey(), key);
            if (order == 0)
                return {static_cast<RecordType*>(parent), false};
            link = &parent->mChildren[order < 0];
        }
        RecordType* record = MakeRecord(std::forward<Args>(args)...);
        Link(record, parent, *link);
        ++mSize;
        return {record, true};
    }

private:
    static const RecordType* GetRecord(const KNode* node) { return static_cast<const RecordType*>(node); }

    template <class... Args>
    RecordType* MakeRecord(Args&&... args)
    {
        void* memory = mAllocator.AllocateRecords(1);
        if (!memory)
            throw std::bad_alloc();
        try {
            return new (memory) RecordType(std::forward<Args>(args)...);
        } catch (...) {
            mAllocator.FreeMemory(memory);
            throw;
        }
    }

    void FreeRecord(RecordType* record)
    {
        record->~RecordType();
        mAllocator.FreeMemory(record);
    }

    // The tree's height is small, so these may call themselves.
    void FreeSubtree(KNode* node)
    {
        if (node) {
            FreeSubtree(node->mChildren[eLeft]);
            FreeSubtree(node->mChildren[eRight]);
            FreeRecord(static_cast<RecordType*>(node));
        }
    }

    void CopyNode(const KNode& source, KNode* parent, KNode*& link)
    {
        KNode* copy = MakeRecord(static_cast<const Data&>(*GetRecord(&source)));
        link = copy;
        copy->mParent = parent;
        copy->mIsBlack = source.mIsBlack;
        for (KSide side : {eLeft, eRight}) {
            if (source.mChildren[side])
                CopyNode(*source.mChildren[side], copy, copy->mChildren[side]);
        }
    }

    void Swap(KRedBlackTree& other)
    {
        std::swap(mRoot, other.mRoot);
        std::swap(mSize, other.mSize);
        std::swap(mAllocator, other.mAllocator);
    }

    Allocator mAllocator{sizeof(RecordType)};
};

template <class Key, class Value>
class KKeyValuePair
{
public:
    using KeyType = Key;
    explicit KKeyValuePair(const Key& key, const Value& value = Value()) : mKey(key), mValue(value) {}
    const Key& GetKey() const { return mKey; }
    Value& GetValue() { return mValue; }
    const Value& GetValue() const { return mValue; }

private:
    Key mKey;
    Value mValue;
};

/// A map in the order of its keys.
template <class Key, class Value, class Compare = KNyxLessCompare<Key>, class Allocator = KBaseAllocator>
class KMap : public KRedBlackTree<KKeyValuePair<Key, Value>, Compare, Allocator>
{
public:
    using RecordType = typename KRedBlackTree<KKeyValuePair<Key, Value>, Compare, Allocator>::RecordType;

    /// A key that is there keeps its value.
    KPair<RecordType*, bool> Insert(const Key& key, const Value& value)
    {
        return this->Emplace(key, key, value);
    }
    Value& operator[](const Key& key) { return this->Emplace(key, key).mFirst->GetValue(); }
};

template <class Value>
class KOrderedValue
{
public:
    using KeyType = Value;
    explicit KOrderedValue(const Value& value) : mValue(value) {}
    const Value& GetKey() const { return mValue; }
    const Value& GetValue() const { return mValue; }

private:
    Value mValue;
};

/// A set in the order of its values.
template <class Value, class Compare = KNyxLessCompare<Value>, class Allocator = KBaseAllocator>
class KSet2 : public KRedBlackTree<KOrderedValue<Value>, Compare, Allocator>
{
public:
    using RecordType = typename KRedBlackTree<KOrderedValue<Value>, Compare, Allocator>::RecordType;

    KPair<RecordType*, bool> Insert(const Value& value) { return this->Emplace(value, value); }

    bool operator==(const KSet2& other) const
    {
        if (this->GetSize() != other.GetSize())
            return false;
        const RecordType* theirs = other.Minimum();
        for (const RecordType& record : *this) {
            if (!(record.GetValue() == theirs->GetValue()))
                return false;
            theirs = theirs->Successor();
        }
        return true;
    }
};

/// A map that is walked and searched by records.
template <class Key, class Value, class Compare = KNyxLessCompare<Key>>
class KNyxMap
{
public:
    using RecordType = typename KMap<Key, Value, Compare>::RecordType;

    /// A key that is there keeps its value.
    void Add(const Key& key, const Value& value) { mMap.Insert(key, value); }
    RecordType* Find(const Key& key) const { return mMap.Find(key); }
    /// The first record with this value; looks at them all.
    RecordType* Find(const Value& value) const
    {
        RecordType* record = GetFirst();
        while (record && !(record->GetValue() == value))
            record = GetNext(record);
        return record;
    }
    void Remove(RecordType* record)
    {
        if (record)
            mMap.Remove(record->GetKey());
    }
    RecordType* GetFirst() const { return mMap.Minimum(); }
    RecordType* GetNext(RecordType* record) const { return record ? record->Successor() : nullptr; }
    /// Null, or an invalid property, for a null record.
    Value Get(const RecordType* record) const { return record ? record->GetValue() : Value(); }
    void Clear() { mMap.Clear(); }

private:
    mutable KMap<Key, Value, Compare> mMap; // its records may be changed through a const map
};

template <class Key, class Compare>
class KNyxPropertyMap : public KNyxMap<Key, KNyxProperty, Compare>
{};

/// The objects are not owned.
template <class Key, class Compare>
class KNyxObjectMap : public KNyxMap<Key, KNyxObject*, Compare>
{};

using KNyxPropertyStringMap = KNyxPropertyMap<KString, KNyxMapKStringCompare>;
using KNyxObjectStringMap = KNyxObjectMap<KString, KNyxMapKStringCompare>;

} // namespace nyxsdk_cm_infra
