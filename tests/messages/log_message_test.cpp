/*
 * Checks how log messages are made, formatted, translated and given a prefix. Format() below runs
 * a message through a buffer of limited size and adds "|" if the message reports that it was not
 * written whole. The first two tests use it on placeholders and translations; the third goes
 * through the makers of several kinds of message, reads their properties and follows their
 * prefixes through the life of a manager.
 */
#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/localization.h"
#include "nyxfilesdk/messages/log_message.h"

#include <gtest/gtest.h>

#include <memory>

using namespace nyxsdk_cm_infra;

namespace
{

// Messages are released through Destroy(), so a unique_ptr needs this in place of delete.
struct Destroyer
{
    void operator()(KNyxMessage* message) { message->Destroy(); }
};
using LogMsgPtr = std::unique_ptr<KNyxLogMsg, Destroyer>;

// The size is what the message is told, and must not exceed the 100 characters of the buffer. The
// buffer starts empty, so a message that writes nothing gives "|".
std::string Format(KNyxLogMsg& message, KNyxLocalization* localization = nullptr, int size = 100)
{
    char buffer[100] = "";
    const bool isWhole = message.Format(buffer, size, localization);
    return buffer + std::string(isWhole ? "" : "|");
}

} // namespace

TEST(LogMessage, FillsItsPropertiesIntoItsText)
{
    // "{}" finds the property with the empty name, while an unknown "{none}" stays as it is. A
    // backslash before "{" yields a plain brace; before "n" it is kept. A brace without its end is
    // ordinary text, and "%s" is not a format. An empty text counts as a failure.
    const std::pair<const char*, const char*> cases[] = {
        {"Saving {file}.", "Saving a.nyx."},
        {"{file}{}{none}{file}", "a.nyxempty{none}a.nyx"},
        {"\\{file} \\n {\\{ {file", "{file} \\n {{ {file"},
        {"{file", "{file"},
        {"%s", "%s"},
        {"", "|"},
    };
    for (auto [text, expected] : cases) {
        LogMsgPtr message(KNyxLogMsg::CreateWarningLogMsg(text));
        message->Add("file", "a.nyx").Add("", "empty");
        EXPECT_EQ(Format(*message), expected) << text;
    }

    LogMsgPtr message(KNyxLogMsg::CreatePluginErrorLogMsg("{KNyxLogMsgMessageCode}!", 42));
    // "42!" needs four characters with its final zero. With three, the text is cut to "42", still
    // ended by a zero, and the result is false.
    EXPECT_EQ(Format(*message, nullptr, 4), "42!");
    EXPECT_EQ(Format(*message, nullptr, 3), "42|");
    EXPECT_EQ(Format(*message, nullptr, 1), "|");
    EXPECT_FALSE(message->Format(nullptr, 9, nullptr));
    char untouched[] = "x";
    // A message without a text must leave the buffer alone.
    EXPECT_FALSE(LogMsgPtr(KNyxLogMsg::Create("KNyxLogMsg:Info"))->Format(untouched, 2, nullptr));
    EXPECT_STREQ(untouched, "x");
}

TEST(LogMessage, TranslatesByIdThenByText)
{
    std::unique_ptr<KNyxLocalization> french(KNyxLocalization::Create("fra"));
    french->AddLocalizedMessage("open", "Open {what}", "Ouvrir {what}");
    // Without an id the text is the key, which serves the second case, whose id "unknown" is not
    // in the table.
    french->AddLocalizedMessage(nullptr, "Close {what}", "Fermer {what}");
    // The value "scene" is itself translated, to "{file}". It must stay so, although the message
    // has a property "file" that could fill it.
    french->AddLocalizedMessage("", "scene", "{file}"); // a value is no place for further properties

    const char* const cases[][3] = {{"Open {what}", "open", "Ouvrir {file}"},
                                    {"Close {what}", "unknown", "Fermer {file}"},
                                    {"Quit {what}", nullptr, "Quit {file}"}};
    for (auto [text, id, expected] : cases) {
        LogMsgPtr message(KNyxLogMsg::CreateInfoLogMsg(text, id));
        message->Add("what", "scene").Add("file", "a.nyx");
        EXPECT_EQ(Format(*message, french.get()), expected);
    }
}

TEST(LogMessage, IsAsItsKindAsks)
{
    KError error;
    error.SetLastErrorString("text");
    // Plain pointers, since the messages have to outlive the manager; the loop at the end destroys
    // them. The checks below use the indexes 2, 3 and 4, so the order matters.
    const std::pair<KNyxLogMsg*, const char*> cases[] = {
        {KNyxLogMsg::CreateDebugLogMsg("text"), "DEBUG"},
        {KNyxLogMsg::CreateErrorLogMsg(error), "ERROR"},
        {KNyxLogMsg::CreateProgressLogMsg("text", 0.5), "PROGRESS"},
        {KNyxLogMsg::CreateBeginOperationLogMsg("text", "id", 0.1, 0.5), "BEGIN-OP"},
        {KNyxLogMsg::CreateInsufficientDiskErrorLogMsg("text"), "LOG"},
    };
    // The prefixes of these kinds depend on a living manager: once it is destroyed, "DEBUG"
    // becomes "LOG".
    KNyxSdkManager* manager = KNyxSdkManager::Create();
    for (auto [message, prefix] : cases) {
        EXPECT_EQ(Format(*message), "text");
        EXPECT_STREQ(message->GetMessagePrefix(), prefix);
    }
    double value = 0;
    EXPECT_TRUE(cases[2].first->Get("progress", value) && value == 0.5);
    EXPECT_TRUE(cases[3].first->Get("granularity", value) && value == 0.1);
    EXPECT_TRUE(cases[3].first->Get("initial_completeness", value) && value == 0.5);

    // The message exists already, so its prefix is looked up when asked for, not fixed when it is
    // made.
    KNyxLogMsg::RegisterMessagePrefix("KNyxLogMsg:InsufficientDisk", "DISK");
    EXPECT_STREQ(cases[4].first->GetMessagePrefix(), "DISK");
    KNyxLogMsg::UnregisterMessagePrefix("KNyxLogMsg:InsufficientDisk");
    manager->Destroy();
    EXPECT_STREQ(cases[0].first->GetMessagePrefix(), "LOG");
    for (auto [message, prefix] : cases)
        message->Destroy();
}
