/*
 * Stores elements of one fixed size as raw bytes, and guards them with locks. The Storage
 * functions manage the memory block and know nothing of locks. KNyxLayerElementArray sits on top:
 * a typical call checks its arguments, asks MayRead, MayWrite or MayChangeCount for permission,
 * and only then touches the storage. The lock state is shared by three fields: mReadLockCount
 * counts readers, mIsWriteLocked marks a writer, and mLockMode is set while a pointer that
 * GetLocked gave out with a lock has not come back through Release. Results are left in mStatus,
 * also by const methods, so a caller has to read it before the next call.
 */
#include "nyxfilesdk/geometry/layers/layer_element_array.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/objects/values/value_convert.h"

#include <typeinfo>

// Arrays that hosts lock before they touch them, also in another type than their own: then they get a
// converted copy, which is converted back at the release. Every change ends in EndChange, which tells the
// implementation of a host what was written.

namespace nyxsdk_cm_infra
{

using enum LockAccessStatus::ELockAccessStatus;

namespace
{

// The largest multiple of 4 that fits an int, 2147483644, because storage grows in blocks of four
// elements.
constexpr int kMaxCapacity = std::numeric_limits<int>::max() / 4 * 4;

/// References are stored as pointers.
size_t GetElementSize(ENyxType type) { return type == eReference ? sizeof(void*) : GetValueSize(type); }

/// Numbers, vectors and matrices convert into each other; they need no constructor.
bool IsConvertible(ENyxType type) { return type > eUndefined && type < eKString; }

/// Calls the function with the size as a constant, so that the compiler knows how much each step moves.
template <class Function>
auto WithSize(size_t size, Function function)
{
    // In the listed cases the size is part of the argument's type, so a memcpy or memcmp of that
    // size in the function can become a plain load or store. Other sizes run the same code with a
    // size known only at run time.
    switch (size) {
    case 1:
        return function(std::integral_constant<size_t, 1>());
    case 4:
        return function(std::integral_constant<size_t, 4>());
    case 8:
        return function(std::integral_constant<size_t, 8>());
    case 16:
        return function(std::integral_constant<size_t, 16>());
    case 32:
        return function(std::integral_constant<size_t, 32>());
    default:
        return function(size);
    }
}

} // namespace

// The storage

using Storage = KBaseArray<KBaseArraySize>;

// Does nothing while no block has been allocated, since the count lives in the block's header.
void Storage::SetArrayCount(int count)
{
    if (mHeader)
        mHeader->mArrayCount = count;
}

// Counts blocks of four elements, not elements: a block count of 3 means room for 12.
void Storage::SetBlockCount(int count)
{
    if (mHeader)
        mHeader->mBlockCount = count;
}

int Storage::InsertAt(int index, const void* item)
{
    int count = GetArrayCount();
    // An index past the end appends; a negative one is refused below.
    index = std::min(index, count);
    std::string copy; // of an item of this array, which is about to move
    // One unsigned comparison covers both ends: an item that lies before the array makes the
    // subtraction wrap to a huge number. Without the copy, OpenGap could move or free the bytes
    // before they are read.
    if (count > 0 && uintptr_t(item) - uintptr_t(GetAt(0)) < size_t(count) * size_t(mTypeSize))
        item = copy.assign(static_cast<const char*>(item), size_t(mTypeSize)).data();
    if (index < 0 || !OpenGap(index, 1, mTypeSize))
        return -1;
    std::memcpy(GetAt(index), item, mTypeSize);
    mHeader->mArrayCount = count + 1;
    return index;
}

bool Storage::Resize(int count)
{
    int kept = std::min(count, GetArrayCount());
    if (count < 0 || !SetCapacity(count, mTypeSize, true))
        return false;
    // Clears up to the end of the capacity, not just up to the new count, so that no old values
    // remain in the spare slots.
    ClearSlots(kept, 4 * int64_t(GetBlockCount()), mTypeSize);
    mHeader->mArrayCount = count;
    return true;
}

bool Storage::AddMultiple(int count)
{
    // The sum is taken in 64 bits, as two large ints could overflow.
    int64_t oldCount = GetArrayCount();
    int64_t newCount = oldCount + count;
    int64_t capacity = 4 * int64_t(GetBlockCount());
    // Doubles the capacity, or goes straight to the new count if that is more. With 8 slots all in
    // use, adding 1 asks for 16 and adding 20 asks for 28. The doubling stops at kMaxCapacity.
    if (count < 0 ||
        (newCount > capacity &&
         !SetCapacity(std::max(newCount, std::min<int64_t>(2 * capacity, kMaxCapacity)), mTypeSize, false)))
        return false;
    if (count > 0) {
        ClearSlots(oldCount, newCount, mTypeSize);
        mHeader->mArrayCount = int(newCount);
    }
    return true;
}

// Locks

KNyxLayerElementArray::KNyxLayerElementArray(ENyxType type)
    : mType(type), mImplementation(std::make_unique<LayerElementArrayImp>(GetElementSize(type))),
      mStride(GetElementSize(type))
{}

KNyxLayerElementArray::~KNyxLayerElementArray()
{
    // Frees converted copies that were never released. Their values are not converted back.
    for (const KConverted& converted : mConverted)
        NyxSdkFree(converted.buffer);
}

void KNyxLayerElementArray::SetImplementation(LayerElementArrayImp* implementation)
{
    mImplementation.reset(implementation);
    // Only the exact class LayerElementArrayImp counts as not watched; a class derived from it may
    // override Lock, Written and Unlock and has to be called. The array owns the implementation
    // from here on.
    mIsWatched = !implementation || typeid(*implementation) != typeid(LayerElementArrayImp);
}

bool KNyxLayerElementArray::Refuse(LockAccessStatus::ELockAccessStatus status) const
{
    mStatus = status;
    return false;
}

bool KNyxLayerElementArray::CheckArguments(const void* item, ENyxType type) const
{
    if (!mImplementation || !item)
        return Refuse(eBadArgument);
    // eUndefined stands for the array's own type. Any other type has to match exactly, for single
    // elements are not converted.
    return type == eUndefined || type == mType || Refuse(eWrongType);
}

bool KNyxLayerElementArray::MayRead() const
{
    // Readers may share the array with each other but not with a writer. The status tells whether
    // the writer holds a pointer from GetLocked or just the lock.
    if (mIsWriteLocked)
        return Refuse(mLockMode ? ePointerInUse : eNoReadAccess);
    if (mIsWatched && mImplementation)
        mImplementation->Lock();
    return true;
}

bool KNyxLayerElementArray::MayWrite() const
{
    // Only readers are turned away here. A write lock that is already held is no obstacle, so its
    // holder can still set elements.
    if (mReadLockCount > 0)
        return Refuse(eNoWriteAccess);
    if (mLockMode & eReadLock)
        return Refuse(ePointerInUse);
    if (mIsWatched && mImplementation)
        mImplementation->Lock();
    return true;
}

bool KNyxLayerElementArray::MayChangeCount() const
{
    // Stricter than MayWrite: while a pointer for writing is out, a new count could move the block
    // and leave that pointer dangling. Readers are left to MayWrite, which refuses them with its
    // own status.
    if (mLockMode && mReadLockCount == 0)
        return Refuse(ePointerInUse);
    return MayWrite();
}

bool KNyxLayerElementArray::EndChange(bool isDone, int first, int end)
{
    mStatus = isDone ? eSuccess : eNoWriteAccess;
    mIsWriteLocked = true; // also for whoever looks at the array while the implementation is told
    // A failed change passes through here too, so that the lock is given back and the
    // implementation is unlocked in either case.
    EndWriteLock(first, end);
    return isDone;
}

bool KNyxLayerElementArray::IsInUse() const
{
    return mHasGivenDataPtr || mIsWriteLocked || mReadLockCount > 0 || mLockMode;
}

// Returns the new number of read locks, or 0 when refused.
int KNyxLayerElementArray::ReadLock() const { return MayRead() ? ++mReadLockCount : 0; }

int KNyxLayerElementArray::ReadUnlock() const
{
    if (mIsWriteLocked || mReadLockCount == 0)
        return -1;
    // The mode belongs to all readers together and goes with the last one. After two read locks,
    // the first unlock returns 1 and keeps the mode, the second returns 0 and clears it.
    if (--mReadLockCount == 0)
        mLockMode = eNoLock;
    return mReadLockCount;
}

bool KNyxLayerElementArray::ReadWriteLock()
{
    if (!MayWrite())
        return false;
    mIsWriteLocked = true;
    return true;
}

void KNyxLayerElementArray::ReadWriteUnlock()
{
    // Reports the whole array as written, since the holder of the lock could have changed any
    // element.
    EndWriteLock(0, mImplementation ? mImplementation->GetArrayCount() : 0);
}

void KNyxLayerElementArray::EndWriteLock(int first, int end)
{
    // A pointer is still out, so the lock stays. Release clears mLockMode first and then comes
    // here again.
    if (mLockMode) {
        mStatus = ePointerInUse;
        return;
    }
    if (mIsWatched && mImplementation) {
        mImplementation->Written(first, end);
        mImplementation->Unlock();
    }
    mIsWriteLocked = false;
}

bool KNyxLayerElementArray::WriteLock()
{
    if (!MayChangeCount())
        return false;
    mIsWriteLocked = true;
    // The old values are wiped: a lock for writing alone promises nothing about what was there.
    // ReadWriteLock is the one that keeps them.
    if (void* elements = mImplementation ? mImplementation->GetArray() : nullptr)
        std::memset(elements, 0, size_t(mImplementation->GetArrayCount()) * GetElementSize(mType));
    return true;
}

void* KNyxLayerElementArray::GetLocked(ELockMode mode, ENyxType type)
{
    bool isOwnType = type == eUndefined || type == mType;
    if (!mImplementation) {
        mStatus = eBadArgument;
        return nullptr;
    }
    // Caught before the general checks so that a clash between reader and writer gets its own
    // status, eLockConflict.
    if ((mode == eReadLock && mIsWriteLocked) || (mode == eWriteLock && mReadLockCount > 0)) {
        mStatus = eLockConflict;
        return nullptr;
    }
    bool isLocked = true;
    if (mode == eReadLock)
        isLocked = ReadLock() > 0;
    else if (mode == eWriteLock && isOwnType)
        isLocked = WriteLock();
    else if (mode != eNoLock) // values in another type replace the old ones only when all convert back
        isLocked = MayChangeCount();
    if (!isLocked)
        return nullptr;
    // WriteLock has set this already, but the branch that only calls MayChangeCount has not.
    mIsWriteLocked |= (mode & eWriteLock) != 0;

    mStatus = eSuccess;
    void* pointer = mImplementation->GetArray();
    if (pointer && !isOwnType) {
        if (ConvertDataType(type, &pointer, &mStride)) {
            // ConvertDataType has just added this entry at the end. Release needs the mode to know
            // whether to convert back and which lock to end.
            KConverted& converted = mConverted[mConverted.GetCount() - 1];
            converted.mode = mode;
            if (mode == eWriteLock)
                std::memset(pointer, 0, size_t(converted.count) * mStride);
        } else {
            mStatus = eWrongType;
        }
    }
    // Without a pointer there will be no Release, so the lock just taken is undone here. Null with
    // eSuccess means the storage had no memory to point to; null with eWrongType means the values
    // could not be converted.
    if (pointer)
        mLockMode |= mode;
    else if (mode == eReadLock)
        ReadUnlock();
    else if (mode != eNoLock)
        ReadWriteUnlock();
    return pointer;
}

bool KNyxLayerElementArray::ConvertDataType(ENyxType type, void** buffer, size_t* stride)
{
    *buffer = nullptr;
    int count = mImplementation->GetArrayCount();
    size_t size = GetElementSize(type);
    if (!IsConvertible(type) || !IsConvertible(mType))
        return false;
    // At least one element is requested, as calloc may return null for a count of zero and that
    // would look like a failure.
    void* copy = NyxSdkCalloc(std::max<size_t>(1, size_t(count)), size);
    if (!copy || !nyxConvertValue(copy, type, mImplementation->GetArray(), mType, size_t(count))) {
        NyxSdkFree(copy);
        return false;
    }
    // The list owns the buffer until Release or the destructor frees it.
    mConverted.Add({copy, type, count, eNoLock});
    *buffer = copy;
    *stride = size;
    return true;
}

bool KNyxLayerElementArray::ConvertBack(const KConverted& converted)
{
    // Converts into separate storage and swaps only after success, so a failure leaves the old
    // values whole.
    Storage values({GetElementSize(mType)});
    if (!values.Resize(converted.count) ||
        !nyxConvertValue(values.GetArray(), mType, converted.buffer, converted.type, size_t(converted.count)))
        return false;
    mImplementation->Swap(values);
    return true;
}

// Accepts a converted buffer or the start of the array itself; anything else gets eUnknownPointer
// and changes no lock. The caller's pointer is set to null on success.
void KNyxLayerElementArray::Release(void** pointer, ENyxType)
{
    if (!pointer || !*pointer)
        return;
    int index = mConverted.GetCount() - 1;
    while (index >= 0 && mConverted[index].buffer != *pointer)
        --index;
    if (index < 0 && (!mImplementation || *pointer != mImplementation->GetArray())) {
        mStatus = eUnknownPointer;
        return;
    }

    LockAccessStatus::ELockAccessStatus status = eSuccess;
    int mode = mLockMode;
    if (index >= 0) {
        KConverted converted = mConverted.RemoveAt(index);
        mode = converted.mode;
        // Has to come before the unlock below, so that the implementation is told of the change
        // when the new values are in place.
        if ((mode & eWriteLock) && !ConvertBack(converted))
            status = eNotConvertedBack;
        NyxSdkFree(converted.buffer);
    }
    if (mode & eWriteLock) {
        // EndWriteLock keeps the lock as long as a mode is set, so the mode has to go first.
        mLockMode = eNoLock;
        ReadWriteUnlock();
    } else if (mode & eReadLock) {
        ReadUnlock();
    }
    // Set last, because the unlocking may write a status of its own.
    mStatus = status;
    mStride = GetElementSize(mType);
    *pointer = nullptr;
}

// The whole array

int KNyxLayerElementArray::GetCount() const
{
    if (!mImplementation) {
        mStatus = eBadArgument;
        return 0;
    }
    // A count of -1 means that a writer holds the array; 0 is also the answer without an
    // implementation.
    if (!MayRead())
        return -1;
    mStatus = eSuccess;
    return mImplementation->GetArrayCount();
}

void KNyxLayerElementArray::SetCount(int count)
{
    if (!mImplementation || count < 0)
        mStatus = eBadArgument;
    else if (MayChangeCount()) {
        // Shrinking just lowers the count and keeps the memory. Growing appends zeros: from 5 to 8
        // adds 3.
        int added = count - mImplementation->GetArrayCount();
        if (added <= 0)
            mImplementation->SetArrayCount(count);
        EndChange(added <= 0 || mImplementation->AddMultiple(added));
    }
}

void KNyxLayerElementArray::Resize(int count)
{
    if (!mImplementation || count < 0)
        mStatus = eBadArgument;
    else if (MayChangeCount())
        EndChange(mImplementation->Resize(count));
}

void KNyxLayerElementArray::AddMultiple(int count)
{
    if (!mImplementation || count < 0)
        mStatus = eBadArgument;
    else if (MayChangeCount())
        EndChange(count == 0 || mImplementation->AddMultiple(count));
}

void KNyxLayerElementArray::Clear()
{
    if (!mImplementation) {
        mStatus = eBadArgument;
    } else if (MayChangeCount()) {
        mImplementation->Clear();
        EndChange();
    }
}

bool KNyxLayerElementArray::IsEqual(const KNyxLayerElementArray& other) const
{
    int count = GetCount();
    // Compares sizes and bytes, not types or numbers: 0.0 and -0.0 differ, while arrays of two
    // types with the same element size can be equal. A write-locked array has the count -1 and
    // equals nothing.
    if (count < 0 || count != other.GetCount() || GetElementSize(mType) != GetElementSize(other.mType))
        return false;
    const void* a = mImplementation ? mImplementation->GetArray() : nullptr;
    const void* b = other.mImplementation ? other.mImplementation->GetArray() : nullptr;
    return a && b && std::memcmp(a, b, size_t(count) * GetElementSize(mType)) == 0;
}

bool KNyxLayerElementArray::MayCopyFrom(const KNyxLayerElementArray& source) const
{
    if (!mImplementation || !source.mImplementation)
        return Refuse(eBadArgument);
    if (source.mType != mType)
        return Refuse(eWrongType);
    // The source notes the refusal in its own status; this array gets eNoReadAccess as well, since
    // callers look here.
    return source.MayRead() ? MayChangeCount() : Refuse(eNoReadAccess);
}

bool KNyxLayerElementArray::CopyFrom(const KNyxLayerElementArray& source)
{
    if (this == &source)
        return true;
    if (!MayCopyFrom(source))
        return false;
    int count = source.mImplementation->GetArrayCount();
    // Handled apart, as an empty source may have no block to copy from.
    if (count == 0) {
        mImplementation->SetArrayCount(0);
        return EndChange();
    }
    // The old block is reused when it is large enough: fresh memory costs more than the copy.
    if (!mImplementation->Prepare(count))
        return EndChange(false);
    std::memcpy(mImplementation->GetArray(), source.mImplementation->GetArray(),
                size_t(count) * GetElementSize(mType));
    return EndChange(true, 0, count);
}

bool KNyxLayerElementArray::Gather(const KNyxLayerElementArray& source, std::span<const int> indices)
{
    if (!MayCopyFrom(source))
        return false;
    // Element i of the result is source element indices[i]. From 5, 6, 7 the indices 2, -1, 0 make
    // 7, 0, 5. An empty source gives an empty result, however many indices there are.
    int sourceCount = source.mImplementation->GetArrayCount();
    if (sourceCount == 0)
        indices = {};
    // The result is built apart from both arrays, so the source may be this array itself.
    Storage values({GetElementSize(mType)});
    if (indices.size() > size_t(kMaxCapacity) || !values.Prepare(int(indices.size())))
        return EndChange(false);
    auto* to = static_cast<char*>(values.GetArray());
    auto* from = static_cast<const char*>(source.mImplementation->GetArray());
    WithSize(GetElementSize(mType), [&](auto size) {
        for (int index : indices) {
            // As unsigned, a negative index becomes larger than any count, so one comparison finds
            // both kinds of bad index.
            if (unsigned(index) < unsigned(sourceCount))
                std::memcpy(to, from + size_t(index) * size, size);
            else
                std::memset(to, 0, size);
            to += size;
        }
    });
    mImplementation->Swap(values);
    return EndChange(true, 0, int(indices.size()));
}

// Single elements

int KNyxLayerElementArray::Add(const void* item, ENyxType type)
{
    // The checks come before the call because its first argument already needs the implementation;
    // InsertAt repeats them.
    return CheckArguments(item, type) && MayChangeCount()
               ? InsertAt(mImplementation->GetArrayCount(), item, type)
               : -1;
}

int KNyxLayerElementArray::InsertAt(int index, const void* item, ENyxType type)
{
    if (!CheckArguments(item, type) || !MayChangeCount())
        return -1;
    // Storage would quietly turn a large index into an append; here it is an error. The count
    // itself is allowed and appends.
    if (index < 0 || index > mImplementation->GetArrayCount()) {
        mStatus = eBadArgument;
        return -1;
    }
    index = mImplementation->InsertAt(index, item);
    if (index < 0)
        EndChange(false);
    else
        EndChange(true, index, index + 1);
    return index;
}

void KNyxLayerElementArray::SetAt(int index, const void* item, ENyxType type)
{
    // MayWrite is enough, since the block doesn't move; this also works while a pointer for
    // writing is out.
    if (!CheckArguments(item, type) || !MayWrite())
        return;
    if (!HasIndex(index)) {
        mStatus = eBadArgument;
        return;
    }
    std::memcpy(mImplementation->GetAt(index), item, GetElementSize(mType));
    EndChange(true, index, index + 1);
}

void KNyxLayerElementArray::SetLast(const void* item, ENyxType type)
{
    if (CheckArguments(item, type) && MayWrite())
        SetAt(mImplementation->GetArrayCount() - 1, item, type);
}

void KNyxLayerElementArray::RemoveAt(int index, void** out, ENyxType type)
{
    // The out parameter has to point to a pointer to the caller's own buffer, with room for one
    // element. The element is copied there before it is removed.
    if (!CheckArguments(out ? *out : nullptr, type) || !MayChangeCount())
        return;
    if (!HasIndex(index)) {
        mStatus = eBadArgument;
        return;
    }
    std::memcpy(*out, mImplementation->GetAt(index), GetElementSize(mType));
    mImplementation->RemoveAt(index);
    EndChange();
}

void KNyxLayerElementArray::RemoveLast(void** out, ENyxType type)
{
    if (CheckArguments(out ? *out : nullptr, type) && MayChangeCount())
        RemoveAt(mImplementation->GetArrayCount() - 1, out, type);
}

bool KNyxLayerElementArray::RemoveIt(void** item, ENyxType type)
{
    int index = Find(item ? *item : nullptr, type);
    // A negative index covers both a missing element and arguments that were refused.
    if (index < 0 || !MayChangeCount())
        return false;
    mImplementation->RemoveAt(index);
    return EndChange();
}

bool KNyxLayerElementArray::GetAt(int index, void** out, ENyxType type) const
{
    if (!CheckArguments(out ? *out : nullptr, type))
        return false;
    if (MayRead()) {
        if (HasIndex(index)) {
            std::memcpy(*out, mImplementation->GetAt(index), GetElementSize(mType));
            mStatus = eSuccess;
            return true;
        }
        mStatus = eBadArgument;
    }
    // A failed read leaves zeros in the caller's buffer instead of stale bytes. Only refused
    // arguments leave it untouched, as it may be null or of another size.
    std::memset(*out, 0, GetElementSize(mType));
    return false;
}

bool KNyxLayerElementArray::GetLast(void** out, ENyxType type) const
{
    // An empty array leads to index -1, a write-locked one to -2; GetAt turns down both.
    return GetAt(GetCount() - 1, out, type);
}

int KNyxLayerElementArray::FindAfter(int after, const void* item, ENyxType type) const
{
    // The search starts one past the given place, so -1 searches everything. The clamp keeps the
    // addition from overflowing; Search cuts the end down to the count.
    return Search(item, type, std::clamp(after, -1, kMaxCapacity) + 1, std::numeric_limits<int>::max());
}

int KNyxLayerElementArray::FindBefore(int before, const void* item, ENyxType type) const
{
    // Runs from the place before the given one down to 0: for 3 it looks at 2, 1, 0. For 0 or
    // less, begin equals end and nothing is looked at.
    return Search(item, type, std::max(before, 0) - 1, -1);
}

/// Goes from the begin to the end, forwards or backwards.
int KNyxLayerElementArray::Search(const void* item, ENyxType type, int begin, int end) const
{
    if (!CheckArguments(item, type) || !MayRead())
        return -1;
    int count = mImplementation->GetArrayCount();
    // The loop stops only when i equals end, so begin must not lie beyond it. With 5 elements, a
    // forward search from 8 starts at 5, which is its end, and a backward search from 9 starts at
    // 4.
    begin = std::min(begin, end < 0 ? count - 1 : count);
    end = std::min(end, count);
    int step = end < 0 ? -1 : 1;
    int found = WithSize(GetElementSize(mType), [&](auto size) {
        auto* elements = static_cast<const char*>(mImplementation->GetArray());
        for (int i = begin; i != end; i += step) {
            if (std::memcmp(elements + size_t(i) * size, item, size) == 0)
                return i;
        }
        return -1;
    });
    mStatus = found < 0 ? eNoReadAccess : eSuccess;
    return found;
}

// For the classes that build on the array

void* KNyxLayerElementArray::GetDataPtr()
{
    // This pointer takes no lock, so the flag is what makes IsInUse report it.
    mHasGivenDataPtr = true;
    return mImplementation ? mImplementation->GetArray() : nullptr;
}

void* KNyxLayerElementArray::GetReference(int index, ENyxType type)
{
    // There is no item to check, so the array passes itself as one that isn't null.
    if (!CheckArguments(this, type) || !MayWrite())
        return nullptr;
    if (!HasIndex(index)) {
        mStatus = eBadArgument;
        return nullptr;
    }
    EndChange(true, index, index + 1);
    return mImplementation->GetAt(index);
}

bool KNyxLayerElementArray::GetReferenceTo(int index, void** out, ENyxType type)
{
    if (!CheckArguments(out, type))
        return false;
    *out = mIsWriteLocked ? mImplementation->GetAt(index) : nullptr;
    // Takes no lock of its own: without a write lock already held, the caller gets null and
    // eNoWriteAccess.
    mStatus = mIsWriteLocked ? eSuccess : eNoWriteAccess;
    return *out;
}

} // namespace nyxsdk_cm_infra
