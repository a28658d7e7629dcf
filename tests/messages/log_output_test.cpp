/*
 * Checks the three listeners that put out log messages: a file, the console and a callback. One
 * emitter feeds them, and the test changes the file and the callback between messages to see which
 * message goes where. WithoutTimes() cuts the time from the lines, so that they can be compared
 * with fixed text.
 */
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/log_output.h"

#include "tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace nyxsdk_cm_infra;

namespace
{

/// The lines of a log without their times, each of which is followed by ": ".
std::string WithoutTimes(const std::string& log)
{
    std::istringstream lines(log);
    std::string result;
    // The time takes 19 characters, so the rest begins with ": ". A line shorter than that makes
    // substr() throw.
    for (std::string line; std::getline(lines, line); result += line.substr(19) + "\n")
        EXPECT_EQ(line.find(": "), 19u) << line;
    return result;
}

// The listener may still have the file open, so a message has to be on the disk as soon as it is
// logged.
std::string ReadLog(const std::string& name)
{
    std::ifstream file(name);
    return WithoutTimes(std::string(std::istreambuf_iterator<char>(file), {}));
}

} // namespace

TEST(LogOutput, WritesLogMessagesAsLines)
{
    KTemporaryFolder folder;
    const std::string name = folder / "a.log";
    KNyxLogFile file;
    KNyxLogConsole console;
    KNyxLogCallback callback;
    KNyxMessageEmitter emitter;
    emitter.AddListener(file);
    emitter.AddListener(console);
    emitter.AddListener(callback);
    int count = 0;
    callback.SetCallback([](KNyxMessage*, void* data) { ++*static_cast<int*>(data); }, &count);

    KNyxLogMsg::RegisterMessagePrefix("KNyxLogMsg:Warning", "WARNING");
    testing::internal::CaptureStderr();
    // The file listener has no file yet and drops this one.
    emitter.LogMessage(KNyxLogMsg::CreateErrorLogMsg("only on the console"));
    file.SetFile(name.c_str(), true);
    emitter.LogMessage(KNyxLogMsg::CreateWarningLogMsg("100%s"));
    // This and the next two give no line, but the callback is still called for them, null
    // included: five calls with the two before.
    emitter.LogMessage(KNyxMessage::Create("KNyxLogMsg:Warning"));
    emitter.LogMessage(KNyxLogMsg::Create("Other"));
    emitter.LogMessage(nullptr);
    EXPECT_EQ(WithoutTimes(testing::internal::GetCapturedStderr()),
              ": LOG: only on the console\n: WARNING: 100%s\n");
    EXPECT_EQ(count, 5);
    EXPECT_EQ(ReadLog(name), ": WARNING: 100%s\n");
    KNyxLogMsg::UnregisterMessagePrefix("KNyxLogMsg:Warning");

    emitter.RemoveListener(console);
    callback.SetCallback(nullptr, nullptr);
    // With false the log is continued; with true, as further down, it starts empty.
    file.SetFile(name.c_str(), false);
    emitter.LogMessage(KNyxLogMsg::CreateInfoLogMsg("appended"));
    EXPECT_EQ(ReadLog(name), ": WARNING: 100%s\n: LOG: appended\n");
    file.SetFile(name.c_str(), true);
    // The text is cut to 1023 characters.
    emitter.LogMessage(KNyxLogMsg::CreateInfoLogMsg(std::string(2000, 'x').c_str()));
    // The folder "no" does not exist, so this file cannot be opened; "nowhere" must not end up in
    // the former log either.
    file.SetFile((folder / "no/b.log").c_str(), false);
    emitter.LogMessage(KNyxLogMsg::CreateInfoLogMsg("nowhere"));
    EXPECT_EQ(ReadLog(name), ": LOG: " + std::string(1023, 'x') + "\n");
    EXPECT_EQ(count, 5);
}
