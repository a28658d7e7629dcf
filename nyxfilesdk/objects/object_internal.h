#pragma once

#include "nyxfilesdk/base/text/name.h"
#include "nyxfilesdk/objects/object.h"
#include "nyxfilesdk/objects/slot_list.h"
#include "nyxfilesdk/objects/weak_pointer.h"

#include <memory>

namespace nyxsdk_cm_infra
{

struct KMediaNotes;
struct KMissingOriginal;

/// What an object keeps to itself.
struct KNyxObjectInternal : KSmallBlock
{
    struct KUserData
    {
        uint64_t id;
        void* data;
    };
    /// What only few objects have.
    struct KExtras
    {
        KArrayTemplate<KUserData> mUserData;
        KNyxWeakPointer<KNyxImplementation> mDefaultImplementation;
        std::vector<KString> mFormerFolders;              // see RememberFolders
        std::shared_ptr<KMediaNotes> mMediaNotes;         // of a document; see NoteMediumInFile
        std::shared_ptr<const KMissingOriginal> mMissing; // what the object stands for
        std::vector<const char*> mKeptRecords;            // see KeepRecord
        std::vector<KString> mPropertiesOfFile;           // which a document has until it is cleared
        KString mNativeFile, mExportedFile;               // see GetNativeFile
        KString mIdentity;                                // see GetIdentity
    };

    KNyxObjectInternal(KNyxSdkManager& manager, const char* name);
    /// The last that an object lets go of: its properties, and the class or the object that they come from.
    static void EndProperties(KNyxObject& object);
    static void Delete(KNyxObject* object) { delete object; }
    static void CopyProperties(const KNyxObject& source, KNyxObject& copy)
    {
        copy.CopyPropertiesFrom(source);
    }
    static KNyxObjectInternal& Of(KNyxObject& object) { return *object.mInternal; }
    /// The id of the next object that is made. All later objects have higher ids.
    static uint64_t GetNextUniqueId();
    KExtras& MakeExtras()
    {
        if (!mExtras)
            mExtras = std::make_unique<KExtras>();
        return *mExtras;
    }

    KNyxSdkManager* mManager;
    kNyxClassId mRuntimeClassId;
    unsigned int mFlags = KNyxObject::eContentLoaded; // near the class: walks through a scene read both
    int mUpdateId = -1;
    KName mName;
    uint64_t mUniqueId;
    std::unique_ptr<KExtras> mExtras;             // null until it is first needed
    KNyxWeakPointerBase* mWeakPointers = nullptr; // the first one to the object
    int mContentLockCount = 1;

    // For the manager
    int mPlaces[3] = {-1, -1, -1}; // in its lists
    int mEntryCount : 29 = 0;      // how often the object is registered
    bool mIsKept : 1 = false;      // stands in one of the lists of objects that Clear spares

    bool mIsSelected : 1 = false;
    bool mHasOutlivedUser : 1 = false; // was connected into a property of an object that has ended
    bool mIsOfMissing : 1 = false;     // see InheritsFromMissing
    bool mHasLeftOriginal : 1 = false; // see belongings.h

    // For Destroy
    bool mIsDying : 1 = false;
    bool mHasEnded : 1 = false; // see KEndingGuard
    bool mIsInUse : 1 = false;  // see KObjectInUse
    bool mEndsAfterUse : 1 = false;
    int mPlaceInWaiting = -1;
    KNyxObject* mNextEnded = nullptr;
};

/// An object's place in one of its manager's lists. An object stands in at most one list for each place.
struct KNyxObjectPlace
{
    int number;
    int& operator()(KNyxObject& object) const { return KNyxObjectInternal::Of(object).mPlaces[number]; }
};
using KNyxObjectList = KSlotList<KNyxObject, KNyxObjectPlace>;

} // namespace nyxsdk_cm_infra
