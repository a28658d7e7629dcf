/*
 * Checks a key curve against results that can be worked out by hand: the memory it records, the
 * order of its keys, what it refuses and which events it sends. AddKeys gives key i the time of i
 * seconds and the value i, so a list from Values shows directly which keys are left. CheckCurve is
 * asked after changes that move keys between blocks. The event tests collect what callbacks hear
 * in KEvents and compare the records once the changes are done.
 */
#include "nyxfilesdk/animation/curves/curve.h"

#include "nyxfilesdk/base/memory/allocation.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

/// Keys a second apart whose values are their places.
void AddKeys(KFCurve& curve, int count)
{
    for (int i = 0; i < count; ++i)
        curve.KeyAppendFast(Seconds(i), float(i));
}

std::vector<float> Values(const KFCurve& curve)
{
    std::vector<float> values;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        values.push_back(curve.KeyGetValue(i));
    return values;
}

} // namespace

TEST(Curve, HoldsKeysInBlocks)
{
    unsigned before = GetRecordingMemory();
    {
        KFCurve curve;
        curve.ResizeKeyBuffer(801);
        // A block of 1024 bytes holds 25 keys, so 801 keys need 32 full blocks and one more. The
        // other part is the table of blocks, which grows from 256 to 512 bytes here.
        EXPECT_EQ(GetRecordingMemory() - before, 512u + 33 * 1024);
        EXPECT_EQ(curve.KeyGetCount(), 0);

        AddKeys(curve, 26);
        curve.KeyShrink();
        EXPECT_EQ(GetRecordingMemory() - before, 256u + 2 * 1024);
        // Both ends are deleted, so 26 keys become 24 and the second block can go.
        curve.Delete(24, 25);
        curve.KeyShrink();
        EXPECT_EQ(GetRecordingMemory() - before, 256u + 1024);
        EXPECT_TRUE(curve.CheckCurve());
        curve.KeyClear();
        EXPECT_EQ(GetRecordingMemory(), before);
        // These keys are not cleared, so the last check shows that the destructor gives back their
        // memory.
        AddKeys(curve, 2000);
    }
    EXPECT_EQ(GetRecordingMemory(), before);
}

TEST(Curve, OutgrowsTheRoomThatWasFirstAskedFor)
{
    const unsigned before = GetRecordingMemory();
    // The counts lie on both sides of the 10 keys asked for and of the 25 that fill a block.
    for (int count : {9, 11, 25, 26}) {
        KFCurve curve, copy;
        curve.ResizeKeyBuffer(10);
        EXPECT_EQ(GetRecordingMemory() - before, 256u + 1024);
        copy.ResizeKeyBuffer(3);
        for (int i = 0; i < count; ++i)
            curve.KeyAppendFast(i, float(i));
        copy.CopyFrom(curve);
        EXPECT_TRUE(curve.CheckCurve() && copy.CheckCurve());
        for (int i = 0; i < count; ++i)
            EXPECT_EQ(copy.KeyGetValue(i), float(i)) << count;
    }
}

TEST(Curve, KeepsTheOrderOfKeysThatComeAndGo)
{
    std::mt19937 random(7);
    KFCurve curve;
    std::vector<float> expected;
    for (int step = 0; step < 3000; ++step) {
        int count = int(expected.size());
        if (random() % 5 < 3) {
            int place = int(random() % (count + 1));
            // The bounds stand in for missing neighbours at either end. A key halfway between its
            // neighbours must land exactly at place.
            int64_t previous = place > 0 ? curve.KeyGetTime(place - 1).Get() : -1'000'000'000'000'000;
            int64_t next = place < count ? curve.KeyGetTime(place).Get() : 1'000'000'000'000'000;
            KFCurveKey key;
            key.Set(0, float(step));
            // With neighbours one tick apart the middle would be the time of the previous key, and
            // KeyAdd would replace that key instead of inserting one.
            if (next - previous > 1) {
                ASSERT_EQ(curve.KeyAdd(previous + (next - previous) / 2, key), place);
                expected.insert(expected.begin() + place, float(step));
            }
        } else if (count > 0) {
            int first = int(random() % count);
            // About one deletion in ten may take up to 60 keys, enough to cross several blocks.
            // The others take a single key.
            int last = std::min(count - 1, first + int(random() % 60) * int(random() % 10 == 0));
            ASSERT_TRUE(curve.Delete(first, last));
            expected.erase(expected.begin() + first, expected.begin() + last + 1);
        }
        ASSERT_TRUE(curve.CheckCurve());
    }
    EXPECT_EQ(Values(curve), expected);
}

TEST(Curve, ReplacesKeysAtTheirTimeAlone)
{
    KFCurve curve;
    AddKeys(curve, 5);
    KFCurveKey key;
    key.Set(0, 40);
    EXPECT_EQ(curve.KeyAdd(Seconds(4), key), 4);
    EXPECT_EQ(Values(curve), (std::vector<float>{0, 1, 2, 3, 40}));

    // The key now has the time of key 1, so it fits place 1 alone. At place 0 or 2 two neighbours
    // would share a time.
    key.SetTime(Seconds(1));
    EXPECT_FALSE(curve.KeySet(0, key));
    EXPECT_FALSE(curve.KeySet(2, key));
    EXPECT_TRUE(curve.KeySet(1, key));

    // A tick after a key is another time, however little it is of the way to the next key.
    KFCurve sparse;
    for (int i = 0; i < 3002; ++i)
        sparse.KeyAppendFast(Seconds(10'000.0 * i), 0);
    // The new key goes behind key 3000 and pushes the old last key to 3002.
    EXPECT_EQ(sparse.KeyAdd(sparse.KeyGetTime(3000) + 1, key), 3001);
    EXPECT_EQ(sparse.KeyGetCount(), 3003);
}

TEST(Curve, LeavesItsLastValueBehind)
{
    KFCurve curve;
    AddKeys(curve, 3);
    EXPECT_FALSE(curve.KeyRemove(3));
    EXPECT_FALSE(curve.KeyRemove(-1));
    // One key with the value 2 is left. The curve's own value stays 0 until that last key goes,
    // and then takes over its 2.
    curve.Delete(0, 1);
    EXPECT_EQ(curve.GetValue(), 0);
    EXPECT_TRUE(curve.KeyRemove(0));
    EXPECT_EQ(curve.GetValue(), 2);
    EXPECT_EQ(curve.Evaluate(Seconds(7)), 2);
    EXPECT_FALSE(curve.Delete(0, 0));
}

TEST(Curve, StaysAsItWasWithoutMemory)
{
    KFCurve curve;
    AddKeys(curve, 25);
    KFCurve copy;
    copy.CopyFrom(curve);
    // The 25 keys fill their block, so one more key needs memory that this handler denies. The
    // handler is global and must be put back for the tests that follow.
    SetCallocHandler([](size_t, size_t) -> void* { return nullptr; });
    EXPECT_EQ(curve.KeyAppendFast(Seconds(30), 0), -1);
    EXPECT_EQ(curve.KeyAdd(Seconds(0.5)), -1);
    EXPECT_FALSE(curve.InitBuffers(1000));
    SetCallocHandler(std::calloc);
    EXPECT_EQ(Values(curve), Values(copy));
    EXPECT_TRUE(curve.CheckCurve());
}

TEST(Curve, SelectsAndExtractsKeys)
{
    KFCurve curve;
    AddKeys(curve, 30);
    curve.KeySelectAll();
    curve.KeySetSelected(3, false);
    EXPECT_EQ(curve.KeyGetSelectionCount(), 29);
    curve.KeyUnselectAll();
    EXPECT_EQ(curve.KeyGetSelectionCount(), 0);

    KArrayTemplate<int> indexes;
    curve.ExtractKeysIndex(indexes, -5, 100, 2, 4);
    // A range that ends before it starts adds nothing, and the indexes found by the first call
    // stay in the array.
    curve.ExtractKeysIndex(indexes, 4, 3, 0, 100);
    EXPECT_EQ(std::vector<int>(indexes.begin(), indexes.end()), (std::vector{2, 3, 4}));
}

// ---- Changes

namespace
{

/// What a callback hears.
struct KEvents
{
    struct KRecord
    {
        int type, first, last, count;
        bool operator==(const KRecord&) const = default;
    };

    static void Listen(KFCurve*, KFCurveEvent* event, void* data)
    {
        static_cast<KEvents*>(data)->records.push_back(
            {event->GetType(), event->GetKeyIndexStart(), event->GetKeyIndexStop(), event->GetEventCount()});
    }
    // Leaves the list of callbacks while the curve is still going through it.
    static void ListenOnce(KFCurve* curve, KFCurveEvent* event, void* data)
    {
        curve->CallbackUnregister(ListenOnce, data);
        Listen(curve, event, data);
    }

    std::vector<KRecord> records;
};

} // namespace

TEST(CurveEvents, TellOfChangesOneByOneOrTogether)
{
    KEvents events;
    KFCurve curve;
    AddKeys(curve, 10);
    int updateId = curve.GetUpdateId();
    curve.CallbackRegister(KEvents::Listen, &events);

    curve.KeySetValue(5, 1);
    {
        // Holds events back until the end of the scope. The changes to keys 5, 2 and 9 then arrive
        // as one event with the range 2 to 9 and a count of 3.
        KFCurveModification modification(curve);
        curve.KeySetValue(5, 2);
        curve.KeySetTime(2, Seconds(2));
        curve.KeyRemove(9);
    }
    curve.SetPostExtrapolation(eExtrapolationRepetition);
    EXPECT_EQ(events.records, (std::vector<KEvents::KRecord>{{eEventEditValue | eEventKey, 5, 5, 1},
                                                             {0x7010, 2, 9, 3},
                                                             {eEventEditOther | eEventKey, -1, -1, 1}}));
    // Gathered changes still count one by one: 1 before the scope, 3 within it and 1 for the
    // extrapolation.
    EXPECT_EQ(curve.GetUpdateId(), updateId + 5);

    unsigned valuesId = curve.GetValuesUpdateId();
    // Selection counts in the upper half of the update id and leaves the id of the values alone.
    curve.KeySetSelected(0, true);
    EXPECT_EQ(curve.GetValuesUpdateId(), valuesId);
    EXPECT_EQ(curve.GetUpdateId(), updateId + 5 + 0x10000);
}

TEST(CurveEvents, ReachEveryCallbackThoughSomeLeave)
{
    // These must outlive the curve, whose destructor still sends them an event.
    KEvents first, second, third;
    {
        KFCurve curve;
        curve.CallbackRegister(KEvents::ListenOnce, &first);
        curve.CallbackRegister(KEvents::Listen, &second);
        curve.CallbackRegister(KEvents::Listen, &third);
        curve.CallbackRegister(KEvents::Listen, &third);
        // Takes off one of the two equal registrations, so third hears each event once, like
        // second.
        curve.CallbackUnregister(KEvents::Listen, &third);
        // Listen was never registered with first, so this changes nothing.
        curve.CallbackUnregister(KEvents::Listen, &first);
        curve.SetWasData(1);
        curve.SetPreExtrapolation(0);
        curve.SetPreExtrapolation(1);

        curve.CallbackEnable(false);
        curve.SetPreExtrapolation(2);
        // The callbacks stay registered, as the destroy event still reaches them after this.
        curve.CallbackClear();
        curve.CallbackEnable(true);
        EXPECT_EQ(second.records.size(), 2u);
    }
    EXPECT_EQ(first.records.size(), 1u);
    EXPECT_EQ(second.records, third.records);
    EXPECT_EQ(second.records.back(), (KEvents::KRecord{eEventDestroy, -1, -1, 1}));
}
