#pragma once

#include "nyxfilesdk/objects/object_internal.h"

#include <utility>
#include <vector>

namespace nyxsdk_cm_infra
{

/// Hosts' code that is called during some work may end any object, also the one that the work is about. While
/// a guard lives, the memory of an ended object stays, so that a function with a pointer to it can ask
/// HasEnded.
///
/// A function needs a guard where it goes on with an object after a change of which hosts are told. Walks
/// through nodes, changes of properties and connections, importers and exporters have their own.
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
    /// Whether this is the outermost guard, with which the memory goes.
    bool IsLast() const { return gDepth == 1; }
    /// Destroys the manager when the last guard ends.
    static void DestroyLater(KNyxSdkManager& manager);
    static bool HasEnded(const KNyxObject* object)
    {
        return gFirst && object && KNyxObjectInternal::Of(const_cast<KNyxObject&>(*object)).mHasEnded;
    }
    /// For ties that are no connections: ended objects refuse connections anyway.
    static bool HasEither(const KNyxObject* a, const KNyxObject* b) { return HasEnded(a) || HasEnded(b); }

    /// Lives while a host is told of an event for which it may read whole scenes. Objects that it makes and
    /// ends meanwhile are known to nobody else, and their memory goes at once.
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

/// For an importer or exporter at work, and for its document. When they are destroyed meanwhile, they leave
/// their manager's lists at once, and end afterwards.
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
