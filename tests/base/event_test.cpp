/*
 * Tests events sent from an emitter to the listeners bound to it by event class. Handlers write a
 * letter to a shared log, so each expected string shows who was reached and in what order. The
 * harder tests change bindings, destroy listeners or send further events from inside a handler.
 */
#include "nyxfilesdk/base/event.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

using namespace nyxsdk_cm_infra;
using namespace nyxsdk_cm_infra::knyxevents;

namespace
{

struct Opened : KNyxEvent<Opened>
{
    static const char* NyxEventName() { return "Opened"; }
    int mCount = 7;
};
struct Closed : KNyxEvent<Closed>
{
    static const char* NyxEventName() { return "Closed"; }
};

std::string gLog;

struct Listener : KNyxListener
{
    explicit Listener(char name) : mName(name) {}
    void OnOpened(const Opened* event)
    {
        gLog += mName;
        // The event is const, yet handlers can report back through its status.
        event->GetStatus().SetStatus(eEventStatusNone, KString(event->mCount));
    }
    void OnClosed(const Closed*)
    {
        // Turns the name into lower case: 'A' is 65 and 'a' is 97. The letter is logged before
        // mThen runs, so events sent from there show up after it.
        gLog += char(mName + 32);
        if (mThen)
            mThen();
    }

    char mName;
    std::function<void()> mThen;
};

// Clears the log just for the outermost event, so nested ones add to the same string.
std::string Sent(const KNyxEmitter& emitter, const KNyxEventBase& event)
{
    gLog.clear();
    emitter.Emit(event);
    return gLog;
}

} // namespace

TEST(Event, ReachesTheHandlersOfItsClassInOrder)
{
    KNyxEmitter emitter, other;
    Listener a('A'), b('B');
    KNyxEventHandler* first = a.Bind(emitter, &Listener::OnOpened);
    KNyxEventHandler* second = b.Bind(emitter, &Listener::OnOpened);
    EXPECT_EQ(second->GetBoundListener(), &b);

    Opened opened;
    EXPECT_EQ(Sent(emitter, opened), "AB");
    EXPECT_STREQ(opened.GetStatus().GetStatusMessage(), "7");
    EXPECT_EQ(Sent(emitter, Closed()), "");
    EXPECT_EQ(Sent(other, opened), "");

    // A copy has no handlers, and assignment leaves the target its own.
    EXPECT_EQ(Sent(KNyxEmitter(emitter), opened), "");
    emitter = other;
    // Neither call may have an effect: the first handler belongs to another emitter, and the
    // second to another listener.
    other.RemoveListener(*first);
    a.Unbind(second);
    EXPECT_EQ(Sent(emitter, opened), "AB");
    emitter.RemoveListener(*first);
    EXPECT_EQ(Sent(emitter, opened), "B");
}

TEST(Event, HandlersMayEndBindingsAndSendEvents)
{
    KNyxEmitter emitter;
    Listener a('A'), c('C'), d('D');
    auto b = std::make_unique<Listener>('B');
    a.Bind(emitter, &Listener::OnClosed);
    b->Bind(emitter, &Listener::OnClosed);
    KNyxEventHandler* once = c.Bind(emitter, &Listener::OnClosed);
    d.Bind(emitter, &Listener::OnClosed);
    // The first 'a' destroys b and sends a nested event, which gives "acd" and unbinds c. The
    // outer event then finds b and c gone and goes on to d, hence "aacdd".
    a.mThen = [&] {
        if (b) {
            b.reset();
            emitter.Emit(Closed());
        }
    };
    c.mThen = [&] { c.Unbind(once); };
    EXPECT_EQ(Sent(emitter, Closed()), "aacdd");
    EXPECT_EQ(Sent(emitter, Closed()), "ad");
}

TEST(Event, ReachesTheBindingsThatWereThereWhenItWasSent)
{
    KNyxEmitter emitter;
    Listener a('A'), b('B');
    KNyxEventHandler* handler = a.Bind(emitter, &Listener::OnClosed);
    b.Bind(emitter, &Listener::OnClosed);
    int count = 0;
    // The new binding goes to the end, behind b. The nested event therefore logs "ba", and the
    // outer one goes on with b but skips the bindings made since it began: "a", "ba", "b".
    a.mThen = [&] {
        if (++count > 5) // else the test would never end
            return;
        a.Unbind(handler);
        handler = a.Bind(emitter, &Listener::OnClosed);
        if (count == 1)
            emitter.Emit(Closed()); // a new event reaches the new binding
    };
    EXPECT_EQ(Sent(emitter, Closed()), "abab");
    EXPECT_EQ(Sent(emitter, Closed()), "ba");
}

TEST(Event, BindingsEndWithEitherSide)
{
    auto emitter = std::make_unique<KNyxEmitter>();
    Listener stays('A');
    stays.Bind(*emitter, &Listener::OnOpened);
    {
        Listener goes('B');
        // The listener ends first here and must take its binding out of the emitter.
        goes.Bind(*emitter, &Listener::OnOpened);
    }
    EXPECT_EQ(Sent(*emitter, Opened()), "A");
    emitter.reset(); // its handler must be gone when the listener ends
}

TEST(Event, ClassesAreNumberedOnce)
{
    int id = Opened::GetStaticTypeId();
    EXPECT_GE(id, 2);
    EXPECT_NE(Closed().GetTypeId(), id);
    Opened::ForceTypeId(40);
    EXPECT_EQ(Opened().GetTypeId(), 40);
    // Forcing 0 lifts the forced number, and the class has its own again.
    Opened::ForceTypeId(0);
    EXPECT_EQ(Opened().GetTypeId(), id);
    EXPECT_STREQ(Opened().GetEventName(), "Opened");
}
