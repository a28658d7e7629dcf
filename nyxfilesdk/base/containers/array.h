#pragma once

#include "nyxfilesdk/base/api.h"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

namespace nyxsdk_cm_infra
{

class KMemoryAllocator;

/// Carries the element type into the untyped base.
template <class T>
class KBaseArraySizeType
{};

/// What all arrays share: growing, opening and closing gaps in raw bytes, with the element size as an
/// argument. The buffer is one block: two counts, then the elements; capacity is counted in blocks of four
/// elements.
class NYXSDK_API KArrayStorage
{
protected:
    struct KHeader
    {
        int mArrayCount;
        int mBlockCount;
    };

    KArrayStorage() = default;
    KArrayStorage(const KArrayStorage&) = delete;
    KArrayStorage& operator=(const KArrayStorage&) = delete;

    static constexpr int64_t kMaxCapacity = INT_MAX / 4 * 4;

    static constexpr int GetHeaderOffset() { return int(sizeof(KHeader)); }
    int GetArrayCount() const { return mHeader ? mHeader->mArrayCount : 0; }
    int GetBlockCount() const { return mHeader ? mHeader->mBlockCount : 0; }
    char* Slot(int64_t index, size_t typeSize) const
    {
        return reinterpret_cast<char*>(mHeader + 1) + index * int64_t(typeSize);
    }

    // Each returns false, with the array unchanged, when there is no memory or the count is out of range.
    bool OpenGap(int index, int count, size_t typeSize);
    bool SetCapacity(int64_t count, size_t typeSize, bool mayShrink);
    bool Prepare(int count, size_t typeSize);
    void CloseGap(int index, size_t typeSize);
    void ClearSlots(int64_t first, int64_t end, size_t typeSize);
    void FreeBuffer();

    KHeader* mHeader = nullptr;
};

template <class SizeType>
class KBaseArray;

/// The untyped members of an array. Elements are moved and copied as bytes. Types with a destructor (KString)
/// may be elements when they can be moved as bytes and are valid and empty when all their bytes are zero.
template <class T>
class KBaseArray<KBaseArraySizeType<T>> : protected KArrayStorage
{
public:
    int GetCount() const { return GetArrayCount(); }
    int GetTypeSize() const { return int(sizeof(T)); }

    /// Frees the buffer.
    void Clear()
    {
        Drop(0);
        FreeBuffer();
    }

    /// Removes all elements and keeps the buffer.
    void Empty() { Drop(0); }

    /// Sets the capacity, also a smaller one: elements beyond it are dropped. Returns the capacity.
    int Reserve(int count)
    {
        if (count > 0)
            SetCapacityAndClear(count);
        return 4 * GetBlockCount();
    }

    /// New elements are zero; the buffer never shrinks.
    void SetCount(int count)
    {
        if (count > GetCount())
            AddMultiple(count - GetCount());
        else if (count >= 0)
            Drop(count);
    }

    /// Fits the buffer to the count. Elements that appear in slots used before show their old bytes.
    void Resize(int count)
    {
        if (count >= 0 && SetCapacityAndClear(count))
            mHeader->mArrayCount = count;
    }

    /// Appends zeroed elements.
    void AddMultiple(int count)
    {
        int64_t oldCount = GetCount();
        if (count <= 0 || !SetCapacity(oldCount + count, sizeof(T), false))
            return;
        ClearSlots(oldCount, (oldCount + count + 3) / 4 * 4, sizeof(T));
        mHeader->mArrayCount = int(oldCount + count);
    }

    /// Becomes that many elements whose bytes are left to be filled in. False when there is no memory.
    bool Prepare(int count) requires std::is_trivially_destructible_v<T>
    {
        return KArrayStorage::Prepare(count, sizeof(T));
    }

protected:
    static constexpr bool kOwning = !std::is_trivially_destructible_v<T>;

    KBaseArray() = default;
    explicit KBaseArray(KBaseArraySizeType<T>) {}
    ~KBaseArray() { Clear(); }

    bool ValidateIndex(int index) const { return index >= 0 && index < GetCount(); }
    KHeader* GetHeader() const { return mHeader; }
    void SetArrayCount(int count)
    {
        if (mHeader)
            mHeader->mArrayCount = count;
    }
    void SetBlockCount(int count)
    {
        if (mHeader)
            mHeader->mBlockCount = count;
    }
    void* GetAt(int index) const { return Slot(index, sizeof(T)); }

    /// Takes over the item's bytes. An index beyond the end appends. Returns the index, -1 on failure.
    int InsertAt(int index, const void* item)
    {
        int count = GetCount();
        if (index > count)
            index = count;
        if (index < count || count == 4 * GetBlockCount()) {
            if (index < 0 || !OpenGap(index, 1, sizeof(T)))
                return -1;
        }
        std::memcpy(GetAt(index), item, sizeof(T));
        mHeader->mArrayCount = count + 1;
        return index;
    }

    void RemoveAt(int index)
    {
        if (!ValidateIndex(index))
            return;
        if constexpr (kOwning)
            static_cast<T*>(GetAt(index))->~T();
        CloseGap(index, sizeof(T));
        if constexpr (kOwning)
            ClearSlots(GetCount(), GetCount() + 1, sizeof(T));
    }

private:
    /// Lowers the count. Owned elements are destroyed and their slots zeroed, so that no Resize brings them
    /// back.
    void Drop(int count)
    {
        int oldCount = GetCount();
        if (count >= oldCount)
            return;
        if constexpr (kOwning) {
            for (int i = count; i < oldCount; ++i)
                static_cast<T*>(GetAt(i))->~T();
            ClearSlots(count, oldCount, sizeof(T));
        }
        mHeader->mArrayCount = count;
    }

    bool SetCapacityAndClear(int count)
    {
        int64_t oldCapacity = 4 * int64_t(GetBlockCount());
        int64_t capacity = count > 0 ? (int64_t(count) + 3) / 4 * 4 : 4;
        int used = GetCount();
        if constexpr (kOwning) {
            if (capacity <= oldCapacity)
                Drop(count);
        }
        if (!SetCapacity(capacity, sizeof(T), true))
            return false;
        if (capacity > oldCapacity) {
            ClearSlots(used, capacity, sizeof(T));
        } else if (count < used) {
            ClearSlots(count, capacity, sizeof(T));
            mHeader->mArrayCount = count;
        }
        return true;
    }
};

/// The array of the whole library: a pointer to a growing block of elements. Pointer elements are never
/// owned.
template <class T>
class KArrayTemplate : public KBaseArray<KBaseArraySizeType<T>>
{
    using Base = KBaseArray<KBaseArraySizeType<T>>;

public:
    KArrayTemplate() = default;
    // A copy is whole, or std::bad_alloc is thrown.
    KArrayTemplate(const KArrayTemplate& other) : Base() { CopyFrom(other); }
    KArrayTemplate(KArrayTemplate&& other) noexcept { std::swap(this->mHeader, other.mHeader); }
    KArrayTemplate& operator=(const KArrayTemplate& other)
    {
        if (this != &other) {
            this->Clear();
            CopyFrom(other);
        }
        return *this;
    }
    KArrayTemplate& operator=(KArrayTemplate&& other) noexcept
    {
        std::swap(this->mHeader, other.mHeader);
        return *this;
    }

    /// An index beyond the end appends. Returns the index used, -1 when there is no memory.
    int InsertAt(int index, T item)
    {
        index = Base::InsertAt(index, &item);
        // The array now owns what the item held.
        if constexpr (Base::kOwning) {
            if (index >= 0)
                std::memset(static_cast<void*>(&item), 0, sizeof(T));
        }
        return index;
    }
    int Add(T item) { return InsertAt(this->GetCount(), std::move(item)); }
    int AddUnique(const T& item)
    {
        int index = Find(item);
        return index >= 0 ? index : Add(item);
    }

    T RemoveAt(int index)
    {
        T item(std::move((*this)[index]));
        Base::RemoveAt(index);
        return item;
    }
    T RemoveLast() { return RemoveAt(this->GetCount() - 1); }
    /// Removes the first element that equals the item.
    bool RemoveIt(const T& item)
    {
        int index = Find(item);
        Base::RemoveAt(index);
        return index >= 0;
    }

    template <class Index>
    requires std::is_integral_v<Index> T& operator[](Index index) const { return GetArray()[index]; }
    T GetAt(int index) const { return (*this)[index]; }
    T GetFirst() const { return GetAt(0); }
    T GetLast() const { return GetAt(this->GetCount() - 1); }
    void SetAt(int index, T item)
    {
        if constexpr (Base::kOwning)
            (*this)[index] = std::move(item);
        else
            std::memcpy(static_cast<void*>(GetArray() + index), static_cast<const void*>(&item), sizeof(T));
    }
    void SetLast(T item) { SetAt(this->GetCount() - 1, std::move(item)); }

    int Find(const T& item) const { return FindAfter(-1, item); }
    int FindAfter(int afterIndex, const T& item) const
    {
        const T* items = GetArray();
        for (int i = afterIndex + 1, count = this->GetCount(); i < count; ++i) {
            if (items[i] == item)
                return i;
        }
        return -1;
    }
    int FindBefore(int beforeIndex, const T& item) const
    {
        const T* items = GetArray();
        for (int i = beforeIndex - 1; i >= 0; --i) {
            if (items[i] == item)
                return i;
        }
        return -1;
    }

    void AddArray(const KArrayTemplate& other) { Append(other, 0); }
    void AddArrayNoDuplicate(const KArrayTemplate& other)
    {
        for (int i = 0, count = other.GetCount(); i < count; ++i)
            AddUnique(other[i]);
    }
    /// Removes one occurrence for each element of the other array.
    void RemoveArray(const KArrayTemplate& other)
    {
        if (this == &other)
            this->Empty();
        for (int i = 0; i < other.GetCount(); ++i)
            RemoveIt(other[i]);
    }

    /// Deletes what the elements point to, last one first, and frees the buffer.
    void DeleteAndClear() requires std::is_pointer_v<T>
    {
        for (int i = this->GetCount() - 1; i >= 0; --i)
            delete (*this)[i];
        this->Clear();
    }

    T* GetArray() const { return this->mHeader ? static_cast<T*>(Base::GetAt(0)) : nullptr; }
    operator T*() const { return GetArray(); }
    T* begin() const { return GetArray(); }
    T* end() const { return GetArray() + this->GetCount(); }

private:
    /// Copies the elements behind the last one; the other array may be this one.
    void Append(const KArrayTemplate& other, int64_t capacity)
    {
        int64_t oldCount = this->GetCount();
        int64_t count = oldCount + other.GetCount();
        capacity = std::max(capacity, (count + 3) / 4 * 4);
        if (count == oldCount || !this->SetCapacity(capacity, sizeof(T), false))
            return;
        T* elements = GetArray();
        const T* added = other.GetArray();
        if constexpr (Base::kOwning) {
            this->ClearSlots(oldCount, capacity, sizeof(T));
            for (int64_t i = oldCount; i < count; ++i) {
                new (static_cast<void*>(elements + i)) T(added[i - oldCount]);
                this->SetArrayCount(int(i + 1));
            }
        } else {
            std::memcpy(static_cast<void*>(elements + oldCount), static_cast<const void*>(added),
                        size_t(count - oldCount) * sizeof(T));
            this->ClearSlots(count, capacity, sizeof(T));
            this->SetArrayCount(int(count));
        }
    }

    /// A copy has the capacity that adding the elements one by one would have given it.
    void CopyFrom(const KArrayTemplate& other)
    {
        int64_t capacity = 4;
        while (capacity < other.GetCount())
            capacity *= 2;
        Append(other, std::min(capacity, this->kMaxCapacity));
        if (this->GetCount() < other.GetCount())
            throw std::bad_alloc();
    }
};

// The array's memory path, for hosts.
NYXSDK_API char* KBaseArrayRealloc(char* buffer, size_t size);
NYXSDK_API void KBaseArrayFree(char* buffer);
NYXSDK_API KMemoryAllocator* KBaseArrayGetAlloc();

} // namespace nyxsdk_cm_infra
