#pragma once

#include "nyxfilesdk/objects/object_internal.h"

#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Hosts' code that is called in the midst of some work may end any object, also the one that the work is
/// about. While a guard lives such an object ends as ever, but its memory stays: whoever has a pointer to it
/// can ask whether it has ended.
///
/// A function needs one where it goes on with an object after a change of which hosts are told. Walks through
/// nodes, changes of properties and connections, and all that importers and exporters do have one.
class KEndingGuard
{
public:
    KEndingGuard() { ++gDepth; }
    ~KEndingGuard()
    {
        if (gDepth == 1 && (gFirst || !gManagers.empty()))
            DeleteEnded();
        --gDepth;
    }
    KEndingGuard(const KEndingGuard&) = delete;
    KEndingGuard& operator=(const KEndingGuard&) = delete;

    static bool IsActive() { return gDepth > 0; }
    /// Whether the memory goes with the guard that asks.
    bool IsLast() const { return gDepth == 1; }
    /// Has the manager destroyed behind the last guard.
    static void DestroyLater(KNyxSdkManager& manager);
    static bool HasEnded(const KNyxObject* object)
    {
        return gFirst && object && KNyxObjectInternal::Of(const_cast<KNyxObject&>(*object)).mHasEnded;
    }
    /// For those who tie two objects together without a connection, which ended ones refuse.
    static bool HasEither(const KNyxObject* a, const KNyxObject* b) { return HasEnded(a) || HasEnded(b); }

    /// Lives while a host is told of something for which it may read whole scenes. What it makes and ends
    /// meanwhile is known to nobody else, and goes at once.
    class KHostCall
    {
    public:
        KHostCall() : mOuter(std::exchange(gHostCall, this)) {}
        ~KHostCall() { gHostCall = mOuter; }
        KHostCall(const KHostCall&) = delete;
        KHostCall& operator=(const KHostCall&) = delete;

    private:
        friend KEndingGuard;

        const int mDepth = gDepth;
        const uint64_t mFirstId = KNyxObjectInternal::GetNextUniqueId();
        const KHostCall* const mOuter;
    };

private:
    friend KNyxObject;

    /// Whether somebody may ask for the object when it has ended.
    static bool IsFor(const KNyxObject& object)
    {
        return gDepth > 0 &&
               !(gHostCall && gHostCall->mDepth == gDepth && object.GetUniqueID() >= gHostCall->mFirstId);
    }
    /// For an object that has let go of all but its properties.
    static void Keep(KNyxObject& object);
    static void DeleteEnded();

    static inline int gDepth = 0;
    // What is not deleted yet, in the order of its ends
    static inline KNyxObject* gFirst = nullptr;
    static inline KNyxObject* gLast = nullptr;
    static inline std::vector<KNyxSdkManager*> gManagers;
    static inline const KHostCall* gHostCall = nullptr;
};

/// For an importer or exporter at work, and for its document. Who destroys them meanwhile takes them out of
/// their manager's lists, and they end afterwards.
class KObjectInUse
{
public:
    /// Null is fine.
    explicit KObjectInUse(KNyxObject* object)
        : mObject(object && !KNyxObjectInternal::Of(*object).mIsInUse ? object : nullptr)
    {
        if (mObject)
            KNyxObjectInternal::Of(*mObject).mIsInUse = true;
    }
    ~KObjectInUse()
    {
        if (!mObject)
            return;
        KNyxObjectInternal::Of(*mObject).mIsInUse = false;
        if (KNyxObjectInternal::Of(*mObject).mEndsAfterUse)
            mObject->Destroy();
    }
    KObjectInUse(const KObjectInUse&) = delete;
    KObjectInUse& operator=(const KObjectInUse&) = delete;

private:
    KNyxObject* const mObject; // null when somebody around this has it in use
};

} // namespace nyxsdk_cm_infra
