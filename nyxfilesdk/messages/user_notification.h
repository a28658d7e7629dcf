#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/text.h"

#include <deque>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxLogFile;
class KNyxMessageEmitter;
class KNyxNode;
class KNyxSdkManager;
class KNyxUserNotificationFilteredIterator;

/// A kind of problem that a user should hear of, with its details: mostly the names of what it concerns.
class NYXSDK_API AccumulatorEntry
{
public:
    enum AEClass : int { eAE_ERROR = 1, eAE_WARNING = 2, eAE_INFO = 4 };

    /// An empty detail is none.
    AccumulatorEntry(AEClass entryClass, const KString& name, const KString& description,
                     const KString& detail = KString(), bool isMuted = true);
    AccumulatorEntry(const AccumulatorEntry& entry, bool skipDetails = false);

    AEClass GetClass() const { return mClass; }
    KString GetName() const { return mName; }
    KString GetDescription() const { return mDescription; }
    int GetDetailsCount() const { return int(mDetails.size()); }
    /// Null for an index out of range. Valid until the entry gets another detail.
    const KString* GetDetail(int index) const;
    /// Muted entries are neither written nor listed.
    bool IsMuted() const { return mIsMuted; }

private:
    friend class KNyxUserNotification;

    bool mIsMuted;
    AEClass mClass;
    KString mName;
    KString mDescription;
    std::vector<KString> mDetails;
};

/// Collects what the library wants to tell its user while it reads, writes or checks a scene. A manager holds
/// one at most; Output sends what was collected to the log and to the devices of a host's own class.
class NYXSDK_API KNyxUserNotification
{
public:
    /// The entries that are always there.
    enum AEid : int {
        eBindPoseInvalid,
        eBindPoseInvalidArgument,
        eBindPoseIncompleteParents,
        eBindPoseIncompleteLinks,
        eBindPoseIncompleteLinkParents,
        eBindPoseMismatchedMatrices,
        eReadWriteFile,
    };

    /// What to send: the entries, or their details in the order of their coming.
    enum OutputSource : int { eAccumulatorEntry, eSequencedDetails };

    /// One call of AddDetail.
    struct AESequence
    {
        AccumulatorEntry* mEntry;
        int mDetailIndex; // -1 when the call brought no new detail
    };

    /// The manager's notification, made when there is none. With a log file name, a file of that name in the
    /// temporary folder records all messages of the manager's emitter from now on.
    static KNyxUserNotification* Create(KNyxSdkManager* manager, const KString& logFileName,
                                        const KString& description);
    static void Destroy(KNyxSdkManager* manager);
    KNyxUserNotification(const KNyxUserNotification&) = delete;
    KNyxUserNotification& operator=(const KNyxUserNotification&) = delete;
    virtual ~KNyxUserNotification();

    // Create and Destroy call these. A host that makes an object of its own class calls them itself.
    void InitAccumulator();
    void ClearAccumulator();

    /// An entry of that id that exists already stays as it is. Returns the id.
    int AddEntry(int id, const KString& name, const KString& description,
                 AccumulatorEntry::AEClass entryClass);
    // Adds a detail to an entry unless it has the same already. Returns the index of this call for GetDetail,
    // -1 when there is no such entry.
    int AddDetail(int id) { return AddDetail(id, KString()); }
    int AddDetail(int id, KString detail);
    int AddDetail(int id, KNyxNode* node);

    // The counts are -1 before InitAccumulator and after ClearAccumulator.
    int GetNbEntries() const;
    AccumulatorEntry* GetEntry(int id);
    /// In the order of their coming.
    AccumulatorEntry* GetEntryAt(int index);
    int GetNbDetails() const;
    /// Returns the index of the detail in its entry: -1 when there was none, -2 with a null entry for an
    /// index out of range.
    int GetDetail(int index, AccumulatorEntry*& entry) const;
    int GetDetail(int index, const AccumulatorEntry*& entry) const
    {
        return GetDetail(index, const_cast<AccumulatorEntry*&>(entry));
    }

    // Output. Each function answers what the extra devices answer, false when there is nothing to send.

    /// The index -1 stands for all.
    bool Output(OutputSource source = eAccumulatorEntry, int index = -1, bool extraDevicesOnly = false);
    bool OutputById(int id, OutputSource source = eAccumulatorEntry, bool extraDevicesOnly = false);
    /// An entry that is not kept.
    bool Output(const KString& name, const KString& description, AccumulatorEntry::AEClass entryClass,
                bool extraDevicesOnly = false);
    bool Output(KNyxUserNotificationFilteredIterator& iterator, bool extraDevicesOnly = false);

    void SetLogMessageEmitter(KNyxMessageEmitter* emitter) { mEmitter = emitter; }
    KString GetLogFileName() const { return mLogFileName; }

protected:
    KNyxUserNotification(KNyxSdkManager* manager, const KString& logFileName, const KString& description);

    // For the classes of hosts.

    /// Sets the folder of the log file.
    virtual void GetLogFilePath(KString& path);
    virtual bool PostTerminate() { return true; }
    virtual void AccumulatorInit() {}
    virtual void AccumulatorClear() {}
    virtual void OpenExtraDevices() {}
    /// The detail index -1 stands for all details of the entry.
    virtual bool SendToExtraDevices(bool outputNow, const AccumulatorEntry* entry, int detailIndex = -1);
    virtual bool SendToExtraDevices(bool outputNow, KArrayTemplate<AESequence*>& sequence);
    virtual bool SendToExtraDevices(bool outputNow, KArrayTemplate<AccumulatorEntry*>& entries);
    virtual void CloseExtraDevices() {}

    void SendToLog(OutputSource source, int index);
    void SendToLog(const AccumulatorEntry* entry, int detailIndex);

private:
    friend class KNyxUserNotificationFilteredIterator;

    struct KStoredEntry : AccumulatorEntry
    {
        using AccumulatorEntry::AccumulatorEntry;
        std::unordered_set<std::string_view> mKnownDetails; // their bytes stay when the list grows
    };

    bool IsOutput(OutputSource source, int index) const;
    /// What an index of a source stands for; a detail index of -1 means the entry with all its details.
    std::vector<AESequence> GetItems(OutputSource source, int index);
    bool SendEntry(const AccumulatorEntry* entry, bool extraDevicesOnly);
    void ForgetEntries();
    void CloseLog();

    KNyxSdkManager* mManager;
    KString mLogFileName;
    KString mDescription;
    KNyxMessageEmitter* mEmitter = nullptr; // of the log; the manager's, unless the host has set another
    std::unique_ptr<KNyxLogFile> mLogFile;
    bool mIsInitialised = false;
    std::deque<KStoredEntry> mEntries;
    std::unordered_map<int, KStoredEntry*> mEntriesById;
    std::deque<AESequence> mSequence;
};

/// Walks copies of the entries of some classes, which stay when the notification goes.
class NYXSDK_API KNyxUserNotificationFilteredIterator
{
public:
    /// The mask is a sum of classes.
    KNyxUserNotificationFilteredIterator(
        KNyxUserNotification& notification, int classMask,
        KNyxUserNotification::OutputSource source = KNyxUserNotification::eSequencedDetails,
        bool noDetails = true);
    KNyxUserNotificationFilteredIterator(const KNyxUserNotificationFilteredIterator&) = delete;
    KNyxUserNotificationFilteredIterator& operator=(const KNyxUserNotificationFilteredIterator&) = delete;
    virtual ~KNyxUserNotificationFilteredIterator() = default;

    int GetNbItems() const { return int(mItems.size()); }
    /// Back to before the first item.
    void Reset() { mPosition = -1; }
    // Null beyond the ends. Next and Previous begin with a call of First.
    AccumulatorEntry* First();
    AccumulatorEntry* Next();
    AccumulatorEntry* Previous();

protected:
    virtual void BuildFilteredList(KNyxUserNotification& notification);

private:
    AccumulatorEntry* GetCurrent();

    int mPosition = -1;
    int mClassMask;
    bool mNoDetails;
    KNyxUserNotification::OutputSource mSource;
    std::vector<AccumulatorEntry> mItems;
};

} // namespace nyxsdk_cm_infra
