#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

class KNyxObject;

/// What weak pointers share. An object knows all that point to it.
class NYXSDK_API KNyxWeakPointerBase
{
protected:
    KNyxWeakPointerBase() = default;
    KNyxWeakPointerBase(const KNyxWeakPointerBase& other) { Set(other.mObject); }
    KNyxWeakPointerBase& operator=(const KNyxWeakPointerBase& other)
    {
        Set(other.mObject);
        return *this;
    }
    ~KNyxWeakPointerBase() { Set(nullptr); }

    KNyxObject* Get() const { return mObject; }
    void Set(KNyxObject* object);

private:
    friend class KNyxObject;

    KNyxObject* mObject = nullptr;
    KNyxWeakPointerBase* mNext = nullptr;  // to the same object
    KNyxWeakPointerBase** mLink = nullptr; // what leads to this one
};

/// A pointer to an object that others may destroy: from then on it is null.
template <class T>
class KNyxWeakPointer : KNyxWeakPointerBase
{
public:
    KNyxWeakPointer() = default;
    KNyxWeakPointer(T* object) { Set(object); }

    operator T*() const { return static_cast<T*>(Get()); }
    T* operator->() const { return *this; }
};

/// Destroys its object when it ends or gets another one, unless the manager did so before.
template <class T>
class KNyxObjectOwner
{
public:
    KNyxObjectOwner(T* object = nullptr) : mObject(object) {}
    KNyxObjectOwner(const KNyxObjectOwner&) = delete;
    KNyxObjectOwner& operator=(const KNyxObjectOwner&) = delete;
    ~KNyxObjectOwner() { Reset(); }

    void Reset(T* object = nullptr)
    {
        if (mObject && mObject != object)
            mObject->Destroy();
        mObject = object;
    }
    /// Gives the object away.
    T* Release()
    {
        T* object = mObject;
        mObject = nullptr;
        return object;
    }
    operator T*() const { return mObject; }
    T* operator->() const { return mObject; }

private:
    KNyxWeakPointer<T> mObject;
};

} // namespace nyxsdk_cm_infra
