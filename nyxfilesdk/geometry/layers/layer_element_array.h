#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/math/vector.h"
#include "nyxfilesdk/objects/values/value_types.h"

#include <memory>
#include <span>

namespace nyxsdk_cm_infra
{

/// An element size that is known only at run time.
struct KBaseArraySize
{
    size_t mTypeSize;
};

/// An array of raw bytes. New elements are zero. A change for which there is no memory leaves it as it was.
template <>
class NYXSDK_API KBaseArray<KBaseArraySize> : protected KArrayStorage
{
public:
    explicit KBaseArray(KBaseArraySize size) : mTypeSize(size.mTypeSize) {}
    ~KBaseArray() { FreeBuffer(); }

    using KArrayStorage::GetArrayCount;
    using KArrayStorage::GetBlockCount; // of four elements
    using KArrayStorage::GetHeaderOffset;
    void SetArrayCount(int count);
    void SetBlockCount(int count);
    int GetTypeSize() const { return int(mTypeSize); }
    /// Null while there is no buffer.
    void* GetArray() const { return mHeader ? Slot(0, mTypeSize) : nullptr; }
    void* GetAt(int index) const { return Slot(index, mTypeSize); }

    /// An index beyond the end appends. Returns the index used, -1 when there is no memory.
    int InsertAt(int index, const void* item);
    void RemoveAt(int index) { CloseGap(index, mTypeSize); }
    /// Fits the buffer to the count.
    bool Resize(int count);
    /// Appends zeroed elements. The buffer grows by doubling.
    bool AddMultiple(int count);
    /// Becomes that many elements whose bytes are left to be filled in.
    bool Prepare(int count) { return KArrayStorage::Prepare(count, mTypeSize); }
    void Clear() { FreeBuffer(); }
    void Swap(KBaseArray& other) { std::swap(mHeader, other.mHeader); }

private:
    size_t mTypeSize;
};

/// The values behind a layer-element array. One that derives from it is told of every access.
class NYXSDK_API LayerElementArrayImp : public KBaseArray<KBaseArraySize>
{
public:
    explicit LayerElementArrayImp(size_t typeSize) : KBaseArray({typeSize}) {}
    LayerElementArrayImp(const LayerElementArrayImp&) = delete;
    LayerElementArrayImp& operator=(const LayerElementArrayImp&) = delete;
    virtual ~LayerElementArrayImp() = default;

    /// These elements may have new values. Unlock follows.
    virtual void Written(int /*first*/, int /*end*/) {}
    /// A write access ends.
    virtual void Unlock() {}
    /// An access begins.
    virtual void Lock() {}
};

struct LockAccessStatus
{
    enum ELockAccessStatus {
        eSuccess,
        eWrongType,
        eNotConvertedBack, // the array keeps its old values
        eBadArgument,
        eLockConflict,
        eNoWriteAccess,
        eNoReadAccess,
        eUnknownPointer,
        ePointerInUse, // one from GetLocked was not released yet
    };
};

/// The values or the indices of a layer element: an array whose type is known at run time. Whoever changes it
/// while another one reads is refused, so nobody is left with a dangling pointer. This guards nested calls of
/// one thread; it is no guard between threads.
///
/// Where a type is asked for, eUndefined stands for the array's own. All sizes and items are those of its
/// type. KNyxLockedArray gives the simplest access to many values.
class NYXSDK_API KNyxLayerElementArray
{
public:
    enum ELockMode {
        eNoLock,
        eReadLock,
        eWriteLock, // begins with zeros
        eReadWriteLock,
    };

    explicit KNyxLayerElementArray(ENyxType type);
    KNyxLayerElementArray(const KNyxLayerElementArray&) = delete;
    KNyxLayerElementArray& operator=(const KNyxLayerElementArray&) = delete;
    virtual ~KNyxLayerElementArray();

    ENyxType GetValueType() const { return mType; }
    /// Takes over the values; those of before are deleted.
    void SetImplementation(LayerElementArrayImp* implementation);
    LayerElementArrayImp* GetImplementation() const { return mImplementation.get(); }

    /// How the last call went.
    LockAccessStatus::ELockAccessStatus GetStatus() const { return mStatus; }
    void ClearStatus() { mStatus = LockAccessStatus::eSuccess; }

    // Locks. Between a write lock and its end GetCount gives -1 and reads fail: take the count before.

    bool IsWriteLocked() const { return mIsWriteLocked; }
    int GetReadLockCount() const { return mReadLockCount; }
    bool IsInUse() const;
    /// Returns the count of read locks, 0 when refused.
    int ReadLock() const;
    /// Returns the count of read locks left, -1 when there was none.
    int ReadUnlock() const;
    // Write locks don't count: the first unlock ends them all, and so does any single change.
    bool ReadWriteLock();
    void ReadWriteUnlock();
    /// Sets all values to zero.
    bool WriteLock();
    void WriteUnlock() { ReadWriteUnlock(); }

    /// The values in one block, until Release. Another type gives a converted copy. Null for an empty array
    /// and when refused.
    virtual void* GetLocked(ELockMode mode, ENyxType type);
    void* GetLocked(ELockMode mode = eReadWriteLock) { return GetLocked(mode, mType); }
    /// Takes the address of the pointer and sets it to null. Values written into a converted copy are
    /// converted back.
    virtual void Release(void** pointer, ENyxType type);
    void Release(void** pointer) { Release(pointer, mType); }
    /// The size of an element behind the pointer handed out last.
    virtual size_t GetStride() const { return mStride; }

    // The whole array. Changes of the count are refused while a lock is held.

    int GetCount() const;
    void SetCount(int count);
    /// The same, and fits the memory to the count.
    void Resize(int count);
    void AddMultiple(int count);
    void Clear();
    /// Byte for byte. False for arrays that never had elements.
    bool IsEqual(const KNyxLayerElementArray& other) const;
    /// Takes over all values of an array of the same type.
    bool CopyFrom(const KNyxLayerElementArray& source);
    /// Becomes the source's elements in another order: element i is the source's element indices[i], or zero
    /// when there is none. An empty source leaves it empty. The source may be this array.
    bool Gather(const KNyxLayerElementArray& source, std::span<const int> indices);
    /// Empties the target when the array's type is another one.
    template <class T>
    void CopyTo(KArrayTemplate<T>& target) const;

    // Single elements. "item" and "*out" point to one element.

    int Add(const void* item, ENyxType type);
    /// Returns the index, -1 when refused.
    int InsertAt(int index, const void* item, ENyxType type);
    void SetAt(int index, const void* item, ENyxType type);
    void SetLast(const void* item, ENyxType type);
    void RemoveAt(int index, void** out, ENyxType type);
    void RemoveLast(void** out, ENyxType type);
    /// Removes the first element that equals the item.
    bool RemoveIt(void** item, ENyxType type);
    /// Gives zeros when the index is out of range.
    bool GetAt(int index, void** out, ENyxType type) const;
    bool GetFirst(void** out, ENyxType type) const { return GetAt(0, out, type); }
    bool GetLast(void** out, ENyxType type) const;
    int Find(const void* item, ENyxType type) const { return FindAfter(-1, item, type); }
    int FindAfter(int after, const void* item, ENyxType type) const;
    int FindBefore(int before, const void* item, ENyxType type) const;

protected:
    void SetStatus(LockAccessStatus::ELockAccessStatus status) const { mStatus = status; }
    void* GetDataPtr();
    /// Null when the index is out of range.
    void* GetReference(int index, ENyxType type);
    /// Only inside a write lock.
    bool GetReferenceTo(int index, void** out, ENyxType type);
    virtual bool ConvertDataType(ENyxType type, void** buffer, size_t* stride);

    // The short way to one element, for when nobody holds a lock and nobody watches the values.
    bool CanReadAt(int index) const { return !(mIsWatched | mIsWriteLocked | mLockMode) && HasIndex(index); }
    bool CanWriteAt(int index) const { return !(mIsWatched | mReadLockCount | mLockMode) && HasIndex(index); }
    void EndWriteAt()
    {
        mIsWriteLocked = false;
        mStatus = LockAccessStatus::eSuccess;
    }

private:
    /// A copy in another type, handed out by GetLocked.
    struct KConverted
    {
        void* buffer;
        ENyxType type;
        int count;
        ELockMode mode;
    };

    bool HasIndex(int index) const { return unsigned(index) < unsigned(mImplementation->GetArrayCount()); }
    bool Refuse(LockAccessStatus::ELockAccessStatus status) const;
    bool CheckArguments(const void* item, ENyxType type) const;
    /// Whether this array can take over values of the source now.
    bool MayCopyFrom(const KNyxLayerElementArray& source) const;
    // These tell the implementation of the access and leave the locks as they are.
    bool MayRead() const;
    bool MayWrite() const;
    /// No while a pointer to the elements is in use.
    bool MayChangeCount() const;
    // The elements from the first to the end have got new values.
    bool EndChange(bool isDone = true, int first = 0, int end = 0);
    void EndWriteLock(int first, int end);
    int Search(const void* item, ENyxType type, int begin, int end) const;
    bool ConvertBack(const KConverted& converted);

    ENyxType mType;
    mutable LockAccessStatus::ELockAccessStatus mStatus = LockAccessStatus::eSuccess;
    mutable int mReadLockCount = 0;
    mutable int mLockMode = eNoLock; // of the pointers from GetLocked
    bool mIsWriteLocked = false;
    bool mIsWatched = false; // the implementation wants to know of accesses, or there is none
    bool mHasGivenDataPtr = false;
    std::unique_ptr<LayerElementArrayImp> mImplementation;
    size_t mStride;
    KArrayTemplate<KConverted> mConverted;
};

/// The type of an array of T. Colours and vectors share one.
template <class T>
consteval ENyxType GetLayerElementValueType()
{
    if (std::is_pointer_v<T>)
        return eReference;
    if (std::is_same_v<T, KNyxVector2>)
        return eVector2;
    if (std::is_same_v<T, KNyxVector4> || std::is_same_v<T, KNyxColor>)
        return eVector4;
    return GetValueType<T>();
}

/// The same array for values of type T. Reads that fail give zero, null or white.
template <class T>
class KNyxLayerElementArrayTemplate : public KNyxLayerElementArray
{
    static constexpr ENyxType kType = GetLayerElementValueType<T>();
    using Base = KNyxLayerElementArray;

public:
    explicit KNyxLayerElementArrayTemplate(ENyxType type = kType) : Base(type) {}
    KNyxLayerElementArrayTemplate& operator=(const KNyxLayerElementArrayTemplate& other)
    {
        CopyFrom(other);
        return *this;
    }

    using Base::Add;
    using Base::Find;
    using Base::GetAt;
    using Base::GetFirst;
    using Base::GetLast;
    using Base::InsertAt;
    using Base::RemoveAt;
    using Base::SetAt;

    int Add(T value) { return Base::Add(&value, kType); }
    int InsertAt(int index, T value) { return Base::InsertAt(index, &value, kType); }
    void SetAt(int index, const T& value)
    {
        if (GetValueType() != kType || !CanWriteAt(index))
            return Base::SetAt(index, &value, kType);
        std::memcpy(static_cast<void*>(Values() + index), &value, sizeof(T));
        EndWriteAt();
    }
    bool GetAt(int index, T* value) const
    {
        void* out = value;
        if (GetValueType() != kType || !CanReadAt(index))
            return Base::GetAt(index, &out, kType);
        std::memcpy(out, Values() + index, sizeof(T));
        SetStatus(LockAccessStatus::eSuccess);
        return true;
    }
    T GetAt(int index) const
    {
        T value{};
        return GetAt(index, &value) ? value : T{};
    }
    T GetFirst() const { return GetAt(0); }
    T GetLast() const { return GetAt(GetCount() - 1); }
    void RemoveAt(int index, T* value)
    {
        void* out = value;
        Base::RemoveAt(index, &out, kType);
    }
    T RemoveAt(int index)
    {
        T value{};
        RemoveAt(index, &value);
        return value;
    }
    int Find(const T& value) const { return Base::Find(&value, kType); }
    /// A spare value when the element can't be reached.
    T& operator[](int index)
    {
        void* value = GetReference(index, kType);
        return value ? *static_cast<T*>(value) : mFallback;
    }

private:
    T* Values() const { return static_cast<T*>(GetImplementation()->GetArray()); }

    T mFallback{};
};

/// The values of an array in one block, locked while this lives:
///     for (KNyxVector4& normal : KNyxLockedArray<KNyxVector4>(element->GetDirectArray()))
/// Nothing is in it when the array is empty or refuses the lock. For another type than the array's it holds a
/// converted copy. With a const type the array stays readable for others.
template <class T>
class KNyxLockedArray : public std::span<T>
{
    using Array = std::conditional_t<std::is_const_v<T>, const KNyxLayerElementArray, KNyxLayerElementArray>;
    using ELockMode = KNyxLayerElementArray::ELockMode;
    static constexpr ENyxType kType = GetLayerElementValueType<std::remove_const_t<T>>();

public:
    explicit KNyxLockedArray(Array& array, ELockMode mode = std::is_const_v<T>
                                                                ? KNyxLayerElementArray::eReadLock
                                                                : KNyxLayerElementArray::eReadWriteLock)
        : mArray(const_cast<KNyxLayerElementArray&>(array))
    {
        mPointer = mArray.GetLocked(mode, kType);
        if (mPointer)
            static_cast<std::span<T>&>(*this) = {static_cast<T*>(mPointer),
                                                 size_t(mArray.GetImplementation()->GetArrayCount())};
    }
    KNyxLockedArray(const KNyxLockedArray&) = delete;
    KNyxLockedArray& operator=(const KNyxLockedArray&) = delete;
    ~KNyxLockedArray() { mArray.Release(&mPointer, kType); }

private:
    KNyxLayerElementArray& mArray;
    void* mPointer;
};

template <class T>
void KNyxLayerElementArray::CopyTo(KArrayTemplate<T>& target) const
{
    target.Clear();
    if (GetLayerElementValueType<T>() != mType)
        return SetStatus(LockAccessStatus::eWrongType);
    KNyxLockedArray<const T> values(*this);
    target.SetCount(int(values.size()));
    if (!values.empty() && target.GetCount() == int(values.size()))
        std::memcpy(static_cast<void*>(target.GetArray()), values.data(), values.size_bytes());
}

} // namespace nyxsdk_cm_infra
