#include "nyxfilesdk/messages/user_notification.h"

#include "nyxfilesdk/fileio/directory.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/scene/nodes/node.h"

#include <algorithm>
#include <iterator>

// An entry is a kind of notification, and the sequence lists the details of all entries as they came. Devices
// of hosts may add to both while they are told, so what is sent is copied first.

namespace nyxsdk_cm_infra
{
namespace
{

struct KFixedEntry
{
    const char* mName;
    const char* mDescription;
    AccumulatorEntry::AEClass mClass;
};

// In the order of KNyxUserNotification::AEid.
constexpr KFixedEntry kFixedEntries[] = {
    {"BindPose - Invalid BindPose", "This object is not a BindPose.", AccumulatorEntry::eAE_ERROR},
    {"BindPose - Invalid Argument", "The pRoot pointer is NULL.", AccumulatorEntry::eAE_ERROR},
    {"BindPose - Incomplete BindPose [nodes parents]",
     "The following parent and/or ancestor node(s) is/are not part of the BindPose definition.",
     AccumulatorEntry::eAE_WARNING},
    {"BindPose - Incomplete BindPose [link nodes]",
     "The following Link node(s) is/are not part of the BindPose definition.", AccumulatorEntry::eAE_WARNING},
    {"BindPose - Incomplete BindPose [link nodes parents]",
     "The following parent and/or ancestor node of the Link(s) is/are not part of the BindPose definition.",
     AccumulatorEntry::eAE_WARNING},
    {"BindPose - Mismatched Matrices",
     "The relative matrix of the following link(s) do not match the one stored in the BindPose definition.",
     AccumulatorEntry::eAE_WARNING},
    {"Reading or writing file.",
     "While reading or writing a file the following notifications have been raised.",
     AccumulatorEntry::eAE_WARNING},
};

/// A class may be a sum: then the gravest one counts.
const char* GetLabel(int entryClass)
{
    if (entryClass & AccumulatorEntry::eAE_ERROR || !(entryClass & 7))
        return "ERROR  ";
    return entryClass & AccumulatorEntry::eAE_WARNING ? "WARNING" : "INFO   ";
}

KNyxLogMsg* MakeMessage(int entryClass, const char* text)
{
    if (entryClass == AccumulatorEntry::eAE_WARNING)
        return KNyxLogMsg::CreateWarningLogMsg(text);
    return entryClass == AccumulatorEntry::eAE_INFO ? KNyxLogMsg::CreateInfoLogMsg(text)
                                                    : KNyxLogMsg::CreateErrorLogMsg(text);
}

} // namespace

AccumulatorEntry::AccumulatorEntry(AEClass entryClass, const KString& name, const KString& description,
                                   const KString& detail, bool isMuted)
    : mIsMuted(isMuted), mClass(entryClass), mName(name), mDescription(description)
{
    if (!detail.IsEmpty())
        mDetails.push_back(detail);
}

AccumulatorEntry::AccumulatorEntry(const AccumulatorEntry& entry, bool skipDetails)
    : mIsMuted(entry.mIsMuted), mClass(entry.mClass), mName(entry.mName), mDescription(entry.mDescription)
{
    if (!skipDetails)
        mDetails = entry.mDetails;
}

const KString* AccumulatorEntry::GetDetail(int index) const
{
    return index >= 0 && index < GetDetailsCount() ? &mDetails[size_t(index)] : nullptr;
}

KNyxUserNotification* KNyxUserNotification::Create(KNyxSdkManager* manager, const KString& logFileName,
                                                   const KString& description)
{
    if (!manager)
        return nullptr;
    if (KNyxUserNotification* existing = manager->GetUserNotification())
        return existing;
    auto* notification = new KNyxUserNotification(manager, logFileName, description);
    notification->InitAccumulator();
    manager->SetUserNotification(notification);
    return notification;
}

void KNyxUserNotification::Destroy(KNyxSdkManager* manager)
{
    KNyxUserNotification* notification = manager ? manager->GetUserNotification() : nullptr;
    if (notification) {
        notification->ClearAccumulator();
        delete notification;
        manager->SetUserNotification(nullptr);
    }
}

KNyxUserNotification::KNyxUserNotification(KNyxSdkManager* manager, const KString& logFileName,
                                           const KString& description)
    : mManager(manager), mLogFileName(logFileName), mDescription(description)
{}

KNyxUserNotification::~KNyxUserNotification() { CloseLog(); }

void KNyxUserNotification::InitAccumulator()
{
    if (mIsInitialised)
        return;
    KString folder;
    GetLogFilePath(folder);
    if (!mLogFileName.IsEmpty()) {
        const KString path = KCleanPath(folder + "/" + mLogFileName);
        KEnsureDirectoryExistance(path);
        mLogFile = std::make_unique<KNyxLogFile>();
        mLogFile->SetPrivateFile(path);
        mEmitter = &mManager->GetMessageEmitter();
        mEmitter->AddListener(*mLogFile);
        mEmitter->LogMessage(KNyxLogMsg::CreateInfoLogMsg(mDescription));
    }
    ForgetEntries();
    for (const KFixedEntry& entry : kFixedEntries)
        AddEntry(int(&entry - kFixedEntries), entry.mName, entry.mDescription, entry.mClass);
    AccumulatorInit();
    OpenExtraDevices();
    mIsInitialised = true;
}

void KNyxUserNotification::ClearAccumulator()
{
    if (!mIsInitialised)
        return;
    CloseExtraDevices();
    AccumulatorClear();
    ForgetEntries();
    CloseLog();
    PostTerminate();
    mIsInitialised = false;
}

void KNyxUserNotification::ForgetEntries()
{
    mSequence.clear();
    mEntriesById.clear();
    mEntries.clear();
}

void KNyxUserNotification::CloseLog()
{
    if (!mLogFile)
        return;
    // It hangs there, wherever the host has the messages go.
    mManager->GetMessageEmitter().RemoveListener(*mLogFile);
    mEmitter = nullptr;
    mLogFile.reset();
}

int KNyxUserNotification::AddEntry(int id, const KString& name, const KString& description,
                                   AccumulatorEntry::AEClass entryClass)
{
    KStoredEntry*& entry = mEntriesById[id];
    if (!entry)
        entry = &mEntries.emplace_back(entryClass, name, description);
    return id;
}

int KNyxUserNotification::AddDetail(int id, KString detail)
{
    const auto found = mEntriesById.find(id);
    if (id < 0 || found == mEntriesById.end())
        return -1;
    KStoredEntry& entry = *found->second;
    entry.mIsMuted = false;
    int detailIndex = -1;
    if (!detail.IsEmpty() && !entry.mKnownDetails.contains(detail)) {
        detailIndex = entry.GetDetailsCount();
        entry.mDetails.push_back(std::move(detail));
        entry.mKnownDetails.insert(entry.mDetails.back());
    }
    mSequence.push_back({&entry, detailIndex});
    return int(mSequence.size()) - 1;
}

int KNyxUserNotification::AddDetail(int id, KNyxNode* node)
{
    return AddDetail(id, KString(node ? node->GetName() : nullptr));
}

int KNyxUserNotification::GetNbEntries() const { return mIsInitialised ? int(mEntries.size()) : -1; }
int KNyxUserNotification::GetNbDetails() const { return mIsInitialised ? int(mSequence.size()) : -1; }

AccumulatorEntry* KNyxUserNotification::GetEntry(int id)
{
    const auto found = mEntriesById.find(id);
    return mIsInitialised && found != mEntriesById.end() ? found->second : nullptr;
}

AccumulatorEntry* KNyxUserNotification::GetEntryAt(int index)
{
    return index >= 0 && index < GetNbEntries() ? &mEntries[size_t(index)] : nullptr;
}

int KNyxUserNotification::GetDetail(int index, AccumulatorEntry*& entry) const
{
    entry = nullptr;
    if (!mIsInitialised)
        return 0;
    if (index < 0 || index >= GetNbDetails())
        return -2;
    entry = mSequence[size_t(index)].mEntry;
    return mSequence[size_t(index)].mDetailIndex;
}

std::vector<KNyxUserNotification::AESequence> KNyxUserNotification::GetItems(OutputSource source, int index)
{
    std::vector<AESequence> items;
    if (source == eAccumulatorEntry && index >= 0)
        items.push_back({GetEntryAt(index), -1});
    else if (source == eAccumulatorEntry)
        std::ranges::transform(mEntries, std::back_inserter(items), [](KStoredEntry& entry) {
            return AESequence{&entry, -1};
        });
    else if (index == -1)
        items.assign(mSequence.begin(), mSequence.end());
    else if (index < GetNbDetails())
        items.push_back(mSequence[size_t(index)]);
    return items;
}

bool KNyxUserNotification::IsOutput(OutputSource source, int index) const
{
    return mIsInitialised && index >= -1 && (source == eAccumulatorEntry || source == eSequencedDetails);
}

bool KNyxUserNotification::Output(OutputSource source, int index, bool extraDevicesOnly)
{
    if (!IsOutput(source, index))
        return false;
    std::vector<AESequence> items = GetItems(source, index);
    bool answer = false;
    if (index >= 0) {
        for (const AESequence& item : items)
            answer = SendToExtraDevices(true, item.mEntry, item.mDetailIndex);
    } else if (source == eAccumulatorEntry) {
        KArrayTemplate<AccumulatorEntry*> entries;
        for (const AESequence& item : items)
            entries.Add(item.mEntry);
        answer = SendToExtraDevices(true, entries);
    } else {
        KArrayTemplate<AESequence*> sequence;
        for (AESequence& item : items)
            sequence.Add(&item);
        answer = SendToExtraDevices(true, sequence);
    }
    if (!extraDevicesOnly)
        SendToLog(source, index);
    return answer;
}

bool KNyxUserNotification::OutputById(int id, OutputSource source, bool extraDevicesOnly)
{
    if (!IsOutput(source, -1))
        return false;
    AccumulatorEntry* entry = GetEntry(id);
    bool answer = false;
    if (source == eAccumulatorEntry) {
        answer = SendToExtraDevices(true, entry, -1);
    } else {
        for (const AESequence& item : GetItems(source, -1)) { // a device may add others
            if (item.mEntry == entry)
                answer = SendToExtraDevices(true, entry, item.mDetailIndex);
        }
    }
    if (!extraDevicesOnly)
        SendToLog(entry, -1);
    return answer;
}

bool KNyxUserNotification::Output(const KString& name, const KString& description,
                                  AccumulatorEntry::AEClass entryClass, bool extraDevicesOnly)
{
    const AccumulatorEntry entry(entryClass, name, description, KString(), false);
    return mIsInitialised && SendEntry(&entry, extraDevicesOnly);
}

bool KNyxUserNotification::Output(KNyxUserNotificationFilteredIterator& iterator, bool extraDevicesOnly)
{
    bool answer = false;
    for (const AccumulatorEntry* entry = iterator.First(); entry; entry = iterator.Next())
        answer |= SendEntry(entry, extraDevicesOnly);
    iterator.Reset();
    return answer;
}

bool KNyxUserNotification::SendEntry(const AccumulatorEntry* entry, bool extraDevicesOnly)
{
    const bool answer = SendToExtraDevices(true, entry, -1);
    if (!extraDevicesOnly)
        SendToLog(entry, -1);
    return answer;
}

void KNyxUserNotification::GetLogFilePath(KString& path) { path = kGetTempPath(); }

bool KNyxUserNotification::SendToExtraDevices(bool, const AccumulatorEntry*, int) { return true; }

bool KNyxUserNotification::SendToExtraDevices(bool outputNow, KArrayTemplate<AESequence*>& sequence)
{
    bool answer = true;
    for (int i = 0; outputNow && i < sequence.GetCount(); ++i)
        answer &= SendToExtraDevices(true, sequence[i]->mEntry, sequence[i]->mDetailIndex);
    return answer;
}

bool KNyxUserNotification::SendToExtraDevices(bool outputNow, KArrayTemplate<AccumulatorEntry*>& entries)
{
    bool answer = true;
    for (int i = 0; outputNow && i < entries.GetCount(); ++i)
        answer &= SendToExtraDevices(true, entries[i], -1);
    return answer;
}

void KNyxUserNotification::SendToLog(OutputSource source, int index)
{
    if (!IsOutput(source, index))
        return;
    for (const AESequence& item : GetItems(source, index))
        SendToLog(item.mEntry, item.mDetailIndex);
}

void KNyxUserNotification::SendToLog(const AccumulatorEntry* entry, int detailIndex)
{
    if (!mIsInitialised || !mEmitter || !entry || entry->IsMuted())
        return;
    KString text = KString("[") + GetLabel(entry->mClass) + "] " + entry->mName + " - " + entry->mDescription;
    const int first = std::max(detailIndex, 0);
    const int end = detailIndex < 0 ? entry->GetDetailsCount() : detailIndex + 1;
    for (int i = first; i < end; ++i) {
        if (const KString* detail = entry->GetDetail(i))
            text += " " + *detail;
    }
    mEmitter->LogMessage(MakeMessage(entry->mClass, text));
}

KNyxUserNotificationFilteredIterator::KNyxUserNotificationFilteredIterator(
    KNyxUserNotification& notification, int classMask, KNyxUserNotification::OutputSource source,
    bool noDetails)
    : mClassMask(classMask), mNoDetails(noDetails), mSource(source)
{
    KNyxUserNotificationFilteredIterator::BuildFilteredList(notification);
}

void KNyxUserNotificationFilteredIterator::BuildFilteredList(KNyxUserNotification& notification)
{
    mItems.clear();
    if (!notification.IsOutput(mSource, -1))
        return;
    for (const auto& [entry, detailIndex] : notification.GetItems(mSource, -1)) {
        if (!(entry->GetClass() & mClassMask) || entry->IsMuted())
            continue;
        if (mSource == KNyxUserNotification::eAccumulatorEntry) {
            mItems.emplace_back(*entry, mNoDetails);
        } else {
            const KString* detail = entry->GetDetail(detailIndex);
            mItems.emplace_back(entry->GetClass(), entry->GetName(), entry->GetDescription(),
                                detail ? *detail : KString(), false);
        }
    }
}

AccumulatorEntry* KNyxUserNotificationFilteredIterator::GetCurrent()
{
    return mPosition >= 0 && mPosition < GetNbItems() ? &mItems[size_t(mPosition)] : nullptr;
}

AccumulatorEntry* KNyxUserNotificationFilteredIterator::First()
{
    mPosition = 0;
    return GetCurrent();
}

AccumulatorEntry* KNyxUserNotificationFilteredIterator::Next()
{
    if (mPosition >= 0 && mPosition < GetNbItems())
        ++mPosition;
    return GetCurrent();
}

AccumulatorEntry* KNyxUserNotificationFilteredIterator::Previous()
{
    if (mPosition >= 0 && GetNbItems() > 0)
        --mPosition;
    return GetCurrent();
}

} // namespace nyxsdk_cm_infra
