/*
 * Checks messages by themselves: their properties, their class names, the Base64 form of their
 * values, and the emitter that passes them to listeners. Values are kept so that they can be read
 * as text or as another type, which the first test goes through type by type. The emitter test has
 * listeners write to one shared vector, so that the order of the calls shows in a single
 * comparison.
 */
#include "nyxfilesdk/messages/message.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

using namespace nyxsdk_cm_infra;

namespace
{

struct Destroyer
{
    void operator()(KNyxMessage* message) { message->Destroy(); }
};
using MessagePtr = std::unique_ptr<KNyxMessage, Destroyer>;

/// Reaches the stored forms, as the sender to another process does.
struct StoredForm : KNyxMessage
{
    using KNyxMessage::Serialize;
    using KNyxMessage::Unserialize;
};

} // namespace

TEST(Message, KeepsTheFirstValueOfAKey)
{
    MessagePtr message(KNyxMessage::Create("KNyxLogMsg:Error"));
    // The second "k" is ignored. An empty key is valid, and null is stored as an empty text.
    message->Add("k", "x").Add("k", "y").Add("n", -7).Add("d", 0.5).Add("b", true).Add("", nullptr);
    // The length counts here, so the zero in the middle is kept. Null data with a length is stored
    // as empty.
    message->Add("raw", "a\0b", 3).Add("bad", nullptr, 3);

    const std::pair<const char*, const char*> texts[] = {
        {"k", "x"}, {"n", "-7"}, {"d", "0.500000"}, {"b", "true"}, {"", ""}, {"raw", "a"}, {"bad", ""}};
    for (auto [key, expected] : texts) {
        // The old text shows that empty values are written too, and not just left out.
        KString text = "old";
        EXPECT_TRUE(message->Get(key, text));
        EXPECT_STREQ(text, expected) << key;
    }

    int number = 0;
    double real = 0;
    bool flag = false;
    EXPECT_TRUE(message->Get("n", number) && message->Get("d", real) && message->Get("b", flag));
    EXPECT_TRUE(number == -7 && real == 0.5 && flag);
    // The keys exist, so the result is true even though the values do not fit: "x" gives 0 and
    // "-7" gives false.
    EXPECT_TRUE(message->Get("k", number) && message->Get("n", flag));
    EXPECT_TRUE(number == 0 && !flag);

    void* data = nullptr;
    EXPECT_TRUE(message->Get("raw", data, number));
    // The bytes come as a new array that the caller has to delete.
    std::unique_ptr<char[]> owned(static_cast<char*>(data));
    EXPECT_EQ(std::string_view(owned.get(), size_t(number)), std::string_view("a\0b", 3));
    EXPECT_FALSE(message->Get("missing", number));
    // The missing key leaves the number at 3, the length from the call before.
    EXPECT_EQ(number, 3);
}

TEST(Message, AnswersToEachPartOfItsClass)
{
    MessagePtr message(KNyxMessage::Create("KNyxLogMsg::Error"));
    // The whole name matches, and so do the parts between "::". Part of a word does not, and
    // neither does a single colon.
    const std::pair<const char*, bool> cases[] = {
        {"KNyxLogMsg::Error", true}, {"KNyxLogMsg", true}, {"Error", true}, {"Log", false},
        {"KNyxLogMsg:Error", false}, {"", false}};
    for (auto [name, expected] : cases)
        EXPECT_EQ(message->IsClass(name), expected) << name;
    EXPECT_TRUE(MessagePtr(KNyxMessage::Create(nullptr))->IsClass(""));
}

TEST(Message, StoresValuesAsBase64)
{
    // An empty string is stored with its final zero, and one zero byte is "AA==".
    EXPECT_STREQ(StoredForm::Serialize(KString()), "AA==");
    // 258 is 0x0102, stored with the low byte first as 02 01 00 00.
    EXPECT_STREQ(StoredForm::Serialize(258), "AgEAAA==");
    double real = 0;
    StoredForm::Unserialize(StoredForm::Serialize(-2.5), real);
    EXPECT_EQ(real, -2.5);
    KString text;
    // "YWJj" is just the three letters, so the reader has to end the text itself.
    StoredForm::Unserialize("YWJj", text); // no final zero
    EXPECT_STREQ(text, "abc");
    // Bad input clears the text instead of leaving "abc" in it.
    StoredForm::Unserialize("not base64", text);
    EXPECT_STREQ(text, "");
}

TEST(Message, ReachesTheListenersInOrder)
{
    struct Listener : KNyxMessageListener
    {
        void ReceiveLogMessage(KNyxMessage* message) override
        {
            // Null is recorded as the negative name, so 1, 2, 3 and -1, -2, -3 tell the two rounds
            // apart.
            mSeen->push_back(message ? mName : -mName);
            // The listener leaves while the emitter is still going through its list.
            if (mLeaves)
                mEmitter->RemoveListener(*this);
        }
        KNyxMessageEmitter* mEmitter;
        std::vector<int>* mSeen;
        int mName;
        bool mLeaves;
    };

    KNyxMessageEmitter emitter;
    std::vector<int> seen;
    Listener listeners[3];
    for (int i = 0; i < 3; ++i) {
        listeners[i].mEmitter = &emitter;
        listeners[i].mSeen = &seen;
        listeners[i].mName = i + 1;
        listeners[i].mLeaves = i == 0;
        emitter.AddListener(listeners[i]);
    }
    emitter.LogMessage(KNyxMessage::Create("KNyxMessage")); // the first leaves, the second misses it
    emitter.LogMessage(nullptr);
    // When listener 1 leaves index 0, listener 2 moves there, and the emitter goes on at index 1
    // with listener 3. The null message then reaches both that remain.
    EXPECT_EQ(seen, (std::vector<int>{1, 3, -2, -3}));
    EXPECT_EQ(emitter.GetListenerCount(), 2);
    EXPECT_EQ(&emitter.GetListener(0), &listeners[1]);
}

TEST(Message, WritesTheTimeStamp)
{
    // 19 characters and the final zero.
    char buffer[20];
    std::string pattern = KNyxMessageListener::GetTimeStamp(buffer, sizeof buffer);
    // With the digits turned to "0", the result does not depend on the clock.
    for (char& character : pattern)
        character = character >= '0' && character <= '9' ? '0' : character;
    EXPECT_EQ(pattern, "0000-00-00 00:00:00");
}
