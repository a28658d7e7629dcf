/*
 * Checks the user notification, which collects details under numbered entries and sends them to
 * the log, to a manager's emitter and to devices of the host. The fixture puts a listener on the
 * emitter that joins the formatted texts, and HostNotification records what reaches its device.
 * Details can be put out by entry, in the order they were added or through a filtering iterator.
 * The tests also follow the object's life: who creates it, who ends it, and which emitter it has
 * to leave.
 */
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/user_notification.h"

#include "tests/objects/manager_test.h"
#include "tests/temporary_folder.h"

#include <fstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// Collects the texts of all messages: "WARNING text|".
struct Listener : KNyxMessageListener
{
    void ReceiveLogMessage(KNyxMessage* message) override
    {
        // The cast is not checked, so just log messages may be sent to the emitter in these tests.
        auto* logMessage = static_cast<KNyxLogMsg*>(message);
        char text[1000] = "";
        logMessage->Format(text, sizeof(text), nullptr);
        mTexts += logMessage->GetMessagePrefix() + std::string(" ") + text + "|";
    }
    // Empties the store, so the next check sees just what came later.
    std::string Take() { return std::exchange(mTexts, {}); }

    std::string mTexts;
};

/// A host's own notification: a log in a folder of its own and a device that gets every item.
class HostNotification : public KNyxUserNotification
{
public:
    HostNotification(KNyxSdkManager* manager, const std::string& folder)
        : KNyxUserNotification(manager, "sub/host.log", "Import"), mFolder(folder)
    {}

    std::string mItems;

private:
    using KNyxUserNotification::SendToExtraDevices;
    // The device succeeds if there is an entry. A text that was put out without one gives "none "
    // and false.
    bool SendToExtraDevices(bool, const AccumulatorEntry* entry, int detailIndex) override
    {
        // Ten characters of the name and the index of the detail, such as "Missing ma0"; -1 stands
        // for the entry as a whole.
        mItems += entry ? entry->GetName().Left(10) + detailIndex + " " : KString("none ");
        return entry;
    }
    void GetLogFilePath(KString& path) override { path = mFolder.c_str(); }
    void AccumulatorInit() override
    {
        // 7 is the first free number after the seven built-in entries, 0 to 6.
        AddEntry(7, "Missing material", "None found for", AccumulatorEntry::eAE_INFO);
    }

    std::string mFolder;
};

} // namespace

class UserNotification : public ManagerTest
{
protected:
    UserNotification() { mManager->GetMessageEmitter().AddListener(mListener); }

    Listener mListener;
    KTemporaryFolder mFolder;
};

TEST_F(UserNotification, CollectsDetailsOnce)
{
    KNyxUserNotification* notification = KNyxUserNotification::Create(mManager, "", "");
    // A manager has one notification, so the second call returns the first and ignores its texts.
    EXPECT_EQ(KNyxUserNotification::Create(mManager, "x", "y"), notification);
    EXPECT_EQ(notification->GetNbEntries(), 7);
    EXPECT_TRUE(notification->GetEntry(KNyxUserNotification::eReadWriteFile)->IsMuted());

    // The number is taken: it is returned, but the entry keeps its class WARNING.
    EXPECT_EQ(notification->AddEntry(2, "other", "", AccumulatorEntry::eAE_INFO), 2);
    EXPECT_EQ(notification->GetEntryAt(2)->GetClass(), AccumulatorEntry::eAE_WARNING);
    // The calls are numbered in sequence, repeated and empty details included, so four succeed.
    // The numbers -1 and 99 have no entry and give -1.
    const std::pair<int, const char*> calls[] = {{3, "a"}, {3, "a"}, {3, ""}, {3, "b"}, {-1, "a"}, {99, "a"}};
    const int expected[] = {0, 1, 2, 3, -1, -1};
    for (int i = 0; i < 6; ++i)
        EXPECT_EQ(notification->AddDetail(calls[i].first, calls[i].second), expected[i]);
    EXPECT_EQ(notification->GetNbDetails(), 4);

    AccumulatorEntry* entry = nullptr;
    // The entry itself keeps "a" and "b" once, so call 3 leads to its detail 1. Call 1 repeated
    // "a" and has no detail of its own, hence -1; 4 is past the end, hence -2 and a null entry.
    EXPECT_EQ(notification->GetDetail(3, entry), 1);
    ASSERT_EQ(entry, notification->GetEntry(3));
    EXPECT_STREQ(*entry->GetDetail(1), "b");
    EXPECT_EQ(entry->GetDetail(2), nullptr);
    EXPECT_FALSE(entry->IsMuted());
    EXPECT_EQ(notification->GetDetail(1, entry), -1);
    EXPECT_EQ(notification->GetDetail(4, entry), -2);
    EXPECT_EQ(entry, nullptr);

    // A cleared accumulator answers -1, which differs from having no entries.
    notification->ClearAccumulator();
    EXPECT_EQ(notification->GetNbEntries(), -1);
    EXPECT_EQ(notification->GetEntryAt(0), nullptr);
    EXPECT_FALSE(notification->Output());
}

TEST_F(UserNotification, SendsItsEntriesToTheLogAndToDevices)
{
    auto* notification = new HostNotification(mManager, mFolder / "");
    // A separate step after construction, since a base constructor could not reach the overridden
    // AccumulatorInit().
    notification->InitAccumulator();
    mManager->SetUserNotification(notification);
    EXPECT_EQ(mListener.Take(), "INFO Import|");

    EXPECT_TRUE(notification->Output()); // all entries are still muted
    EXPECT_EQ(mListener.Take(), "");
    notification->AddDetail(7, "a");
    notification->AddDetail(6, "b");
    notification->AddDetail(7, "c");
    // Without a text this stands for the whole entry and is put out with "a c", its details so
    // far.
    notification->AddDetail(7);
    notification->mItems.clear();

    const std::string materials = "INFO [INFO   ] Missing material - None found for";
    const std::string file =
        "WARNING [WARNING] Reading or writing file. - While reading or writing a file the "
        "following notifications have been raised. b|";
    using enum KNyxUserNotification::OutputSource;
    // In sequence, materials and file alternate as they were added: a, b, c, then the whole entry.
    EXPECT_TRUE(notification->Output(eSequencedDetails));
    EXPECT_EQ(mListener.Take(), materials + " a|" + file + materials + " c|" + materials + " a c|");
    EXPECT_TRUE(notification->Output(eSequencedDetails, 2));
    EXPECT_EQ(mListener.Take(), materials + " c|");
    EXPECT_TRUE(notification->OutputById(6));
    EXPECT_EQ(mListener.Take(), file);
    EXPECT_EQ(notification->mItems,
              "Missing ma0 Reading or0 Missing ma1 Missing ma-1 Missing ma1 Reading or-1 ");
    // Entries go from 0 to 7 and calls from 0 to 3, so 8, 4 and -2 are out of range.
    EXPECT_FALSE(notification->Output(eAccumulatorEntry, 8) || notification->Output(eSequencedDetails, 4) ||
                 notification->Output(eAccumulatorEntry, -2));

    // A sum of classes shows the gravest one, but is sent as an error.
    EXPECT_TRUE(notification->Output("n", "d", AccumulatorEntry::AEClass(6)));
    // With true as the last argument, the text reaches neither the listener nor the log.
    EXPECT_TRUE(notification->Output("n", "d", AccumulatorEntry::eAE_ERROR, true));
    EXPECT_EQ(mListener.Take(), "ERROR [WARNING] n - d|");

    // The log has all that the emitter sent, whoever it came from.
    mManager->SetMessageEmitter(new KNyxMessageEmitter);
    mManager->GetMessageEmitter().LogMessage(KNyxLogMsg::CreateInfoLogMsg("last"));
    // This ends the notification, so "too late" must not be logged.
    KNyxUserNotification::Destroy(mManager);
    mManager->GetMessageEmitter().LogMessage(KNyxLogMsg::CreateInfoLogMsg("too late"));
    std::ifstream stream(mFolder / "sub/host.log");
    const std::string log(std::istreambuf_iterator<char>(stream), {});
    // Import, four details in sequence, one detail by index, one entry by id, the sum of classes
    // and "last": 1 + 4 + 1 + 1 + 1 + 1 = 9.
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 9);
    EXPECT_TRUE(log.ends_with(": INFO: last\n"));
    // 0600 lets the owner read and write and gives nobody else access.
    EXPECT_EQ(std::filesystem::status(mFolder / "sub/host.log").permissions(), std::filesystem::perms(0600));
}

TEST_F(UserNotification, IsWalkedByClass)
{
    KNyxUserNotification* notification = KNyxUserNotification::Create(mManager, "", "");
    notification->AddDetail(6, "a");
    notification->AddDetail(0, "b");
    notification->AddDetail(6, "c");

    using enum KNyxUserNotification::OutputSource;
    // This one walks the details, so entry 6 comes twice, with "a" and then with "c". The next one
    // walks entries of several classes.
    KNyxUserNotificationFilteredIterator warnings(*notification, AccumulatorEntry::eAE_WARNING);
    KNyxUserNotificationFilteredIterator all(*notification, 7, eAccumulatorEntry, false);
    KNyxUserNotificationFilteredIterator none(*notification, AccumulatorEntry::eAE_INFO);
    EXPECT_TRUE(notification->Output(warnings));
    // No detail belongs to an INFO entry, so there is nothing to put out.
    EXPECT_FALSE(notification->Output(none));
    // The iterators are used below, so they must hold copies that outlive the notification.
    KNyxUserNotification::Destroy(mManager);

    // Next() gives nothing until First() has set a position.
    EXPECT_EQ(warnings.Next(), nullptr);
    EXPECT_STREQ(*warnings.First()->GetDetail(0), "a");
    EXPECT_STREQ(*warnings.Next()->GetDetail(0), "c");
    EXPECT_EQ(warnings.Next(), nullptr);
    // From behind the end, Previous() goes back to the last item. Past the first item the walk is
    // over, and Next() does not bring it back.
    EXPECT_STREQ(*warnings.Previous()->GetDetail(0), "c");
    EXPECT_TRUE(warnings.Previous() && !warnings.Previous() && !warnings.Next());
    EXPECT_EQ(all.GetNbItems(), 2);
    // Entries come in the order of their numbers: 0 is first, although 6 got its detail earlier.
    EXPECT_EQ(all.First()->GetClass(), AccumulatorEntry::eAE_ERROR);
    EXPECT_EQ(all.Next()->GetDetailsCount(), 2);
}

TEST_F(UserNotification, LeavesTheEmitterWhenItIsDeleted)
{
    KNyxMessageEmitter& emitter = mManager->GetMessageEmitter();
    KNyxMessageEmitter own; // a host may have the messages go elsewhere
    // The notification is moved to the same emitter, to another one and to none; in each case it
    // has to leave them when deleted.
    for (KNyxMessageEmitter* target : {&emitter, &own, (KNyxMessageEmitter*)nullptr}) {
        auto* notification = new HostNotification(mManager, mFolder / "");
        notification->InitAccumulator();
        notification->SetLogMessageEmitter(target);
        delete notification;
        // What remains is the fixture's own listener. A deleted one still in the list would be
        // called by the next message.
        ASSERT_EQ(emitter.GetListenerCount(), 1);
        emitter.LogMessage(KNyxLogMsg::CreateInfoLogMsg("still works"));
    }

    // Others may have prepared a link where the log would go.
    std::filesystem::remove(mFolder / "sub/host.log");
    std::filesystem::create_symlink(mFolder / "other", mFolder / "sub/host.log");
    // The object dies at the end of this line, which closes its log.
    HostNotification(mManager, mFolder / "").InitAccumulator();
    // The link was not followed, or opening the log would have created its target.
    EXPECT_FALSE(std::filesystem::exists(mFolder / "other"));
}
