/*
 * Tests the timer trace, its table of named ids and the trace output. Events and ids are kept for
 * the whole process, so the first test relies on recording not having started before it.
 */
#include "nyxfilesdk/base/diagnostics.h"

#include <gtest/gtest.h>

#include <string>

using namespace nyxsdk_cm_infra;

TEST(TimerTrace, RecordsEventsUntilItsBufferIsFull)
{
    auto record = [](int link, const char* text, bool isCopied) {
        return KTimerTrace(1, 10, 20, link, 1, 2, 3, text, isCopied);
    };
    EXPECT_EQ(record(-1, "", true), -1);
    EXPECT_EQ(KTimerTrace_GetEventCount(), 0);
    KTimerTrace_Start();
    std::string text(100, 'x');
    EXPECT_EQ(record(-1, text.c_str(), false), 0);
    EXPECT_EQ(record(1, text.c_str(), true), 1); // no earlier event
    // Linking to event 0 works both ways: event 0 gets link 2, the index of this one, and this one
    // gets -2.
    EXPECT_EQ(record(0, nullptr, true), 2);
    EXPECT_EQ(KTimerPrintf(1, 0, 0, -5, 0, 0, 0, "%s", text.c_str()), 3);
    EXPECT_EQ(KTimerTrace_GetEvent(0)->mLink, 2);
    EXPECT_EQ(KTimerTrace_GetEvent(1)->mLink, -1);
    EXPECT_EQ(KTimerTrace_GetEvent(2)->mLink, -2);
    // Text that isn't copied stays the caller's at its full length, while copied or formatted text
    // is cut to 51 characters.
    EXPECT_EQ(KTimerTrace_GetEvent(0)->mText, text.c_str());
    EXPECT_EQ(KTimerTrace_GetEvent(1)->mText, text.substr(0, 51));
    EXPECT_EQ(KTimerTrace_GetEvent(3)->mText, text.substr(0, 51));

    for (int i = 4; i < 163840; ++i)
        record(-1, "", false);
    // The first event past the end still gets a number and the next gets -1, but neither is
    // counted.
    EXPECT_EQ(record(0, "", false), 163840);
    EXPECT_EQ(record(0, "", false), -1);
    EXPECT_EQ(KTimerTrace_GetEventCount(), 163840);
    EXPECT_EQ(KTimerTrace_GetEvent(163840), nullptr);
}

TEST(TimerTrace, NamesAHundredIds)
{
    int load = KTimerTrace_GetId("load");
    EXPECT_EQ(KTimerTrace_GetId("load"), load);
    EXPECT_STREQ(KTimerTrace_GetIdName(load), "load");
    while (KTimerTrace_GetIdCount() < 100)
        KTimerTrace_GetId(std::to_string(KTimerTrace_GetIdCount()).c_str());
    // With 100 ids in use, the answer is 99 even for a name that is already known.
    EXPECT_EQ(KTimerTrace_GetId("load"), 99);
    EXPECT_STREQ(KTimerTrace_GetIdName(100), "");
}

TEST(Diagnostics, TracesToStandardOutput)
{
    testing::internal::CaptureStdout();
    KTraceFnc("%d %s", 5, std::string(3000, 'x').c_str());
    // Output is cut to 2047 characters: "5 " and 2045 of the 3000.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "5 " + std::string(2045, 'x'));
}
