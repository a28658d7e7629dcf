/*
 * Checks the way of a message from one process to another: a forwarder listens to an emitter and
 * writes to a named pipe, and a retransmitter reads the other end and emits the message through a
 * manager. Here both ends are in one process, opened by the fixture. Further tests cover the pipe
 * with plain bytes, the serialized form of a message and the local socket.
 */
#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/messages/log_output.h"
#include "nyxfilesdk/messages/message_pipe.h"
#include "nyxfilesdk/platform/local_socket.h"

#include "tests/objects/manager_test.h"

#include <climits>
#include <thread>

#include <unistd.h>

using namespace nyxsdk_cm_infra;

namespace
{

/// Two ends of one pipe.
class MessagePipe : public ManagerTest
{
protected:
    // Opening the server waits for a client, hence the thread. The client tries again until the
    // server is there, and after join() both ends are ready for the test.
    MessagePipe()
    {
        std::thread server([this] { mServer.Open(mName.c_str(), KNyxNamedPipe::eServer); });
        while (!mClient.Open(mName.c_str(), KNyxNamedPipe::eClient))
            std::this_thread::yield();
        server.join();
    }

    // The process id keeps test runs at the same time apart. The slash and the dots check that a
    // name need not be a plain file name.
    std::string mName = "test/../" + std::to_string(getpid());
    KNyxNamedPipe mServer, mClient;
};

} // namespace

TEST_F(MessagePipe, EmitsMessagesInTheOtherProcess)
{
    KNyxMessageEmitter emitter;
    KNyxPipeForwarder forwarder(mServer);
    emitter.AddListener(forwarder);
    KNyxLogMsg* warning = KNyxLogMsg::CreateWarningLogMsg("{a::b} \xC3\xA9");
    // Nobody reads yet, so sending this much has to succeed without a reader. The name "a::b" has
    // to survive the trip.
    warning->Add("a::b", std::string(50000, 'x').c_str());
    emitter.LogMessage(warning);
    emitter.LogMessage(KNyxMessage::Create("KNyxLogMsg:Warning"));
    // Null is not sent: the other end gets two messages and no third.
    emitter.LogMessage(nullptr);
    forwarder.Close();
    emitter.LogMessage(KNyxMessage::Create("lost"));

    std::string heard;
    KNyxLogCallback listener;
    listener.SetCallback(
        [](KNyxMessage* message, void* data) {
            // The text takes 50000 + 1 + 2 characters and a final zero.
            char text[50010] = "";
            KString className;
            message->Get("KNyxMessageClass", className);
            if (auto* logMessage = dynamic_cast<KNyxLogMsg*>(message))
                logMessage->Format(text, sizeof(text), nullptr);
            *static_cast<std::string*>(data) += className.Buffer() + std::string("=") + text + "|";
        },
        &heard);
    mManager->GetMessageEmitter().AddListener(listener);
    KNyxPipeRetransmitter retransmitter(mClient);
    // The refused call must not use up a message, as both are still there for the next two calls.
    EXPECT_FALSE(retransmitter.RetransmitPipeMessage(nullptr, -1));
    EXPECT_TRUE(retransmitter.RetransmitPipeMessage(mManager, -1));
    EXPECT_TRUE(retransmitter.RetransmitPipeMessage(mManager, -1));
    EXPECT_FALSE(retransmitter.RetransmitPipeMessage(mManager, 0));
    EXPECT_EQ(heard, "KNyxLogMsg:Warning=" + std::string(50000, 'x') + " \xC3\xA9|KNyxLogMsg:Warning=|");
}

TEST_F(MessagePipe, MovesDataBothWaysAtOnce)
{
    // Both ends write before they read, and this is far more than a socket usually buffers.
    // Write() therefore has to take in arriving data while it waits, or both would wait for ever.
    const std::string sent(4000000, 'x');
    const auto exchange = [&](const KNyxNamedPipe& pipe) {
        std::string received(sent.size(), 0);
        EXPECT_EQ(pipe.Write(sent.data(), int(sent.size())), int(sent.size()));
        EXPECT_EQ(pipe.Read(received.data(), int(received.size())), int(received.size()));
        EXPECT_EQ(received, sent);
    };
    std::thread server([&] { exchange(mServer); });
    exchange(mClient);
    server.join();
}

TEST_F(MessagePipe, ReadsWhatTheOtherEndLeft)
{
    EXPECT_FALSE(KNyxNamedPipe(mName.c_str(), KNyxNamedPipe::eClient).IsValid()); // a server takes one client
    EXPECT_FALSE(mClient.IsDataAvailable(0));
    // These are read as the lengths of messages: nothing, a negative length, and far more than the
    // four bytes of "rest" that follow.
    const int sizes[] = {0, -1, INT_MAX};
    EXPECT_EQ(mServer.Write(sizes, sizeof(sizes)), 12);
    EXPECT_EQ(mServer.Write("rest", 4), 4);
    // The server closes with this unread, which must not cost the client the data already sent to
    // it.
    EXPECT_EQ(mClient.Write("unread", 6), 6);
    mServer.Close();

    char byte;
    // Writing fails once the other end has gone, but what it left can still be read.
    EXPECT_EQ(mClient.Write("x", 1), 0);
    EXPECT_TRUE(mClient.IsConnected() && mClient.IsDataAvailable(-1));
    for (int i = 0; i < 3; ++i) // each size is followed by no message of that size
        EXPECT_EQ(KNyxPipeRetransmitter::ReadOneMessage(mClient, -1), nullptr);
    // The third reading ran into the end of the data, and that closed the client too.
    EXPECT_FALSE(mClient.IsValid() || mClient.IsConnected() || mClient.IsDataAvailable(-1));
    EXPECT_EQ(mClient.Read(&byte, 1), 0);
}

TEST(MessageSerializer, RefusesWhatIsNoMessage)
{
    void* body = nullptr;
    unsigned long size = 0;
    KNyxMessage* message = KNyxMessage::Create("class");
    KNyxMessageSerializer::Serialize(message, body, size);
    message->Destroy();
    ASSERT_GT(size, 0u);
    // A beginning of the serialized form, whatever its length here, must be refused and not half
    // read.
    for (unsigned long part : {0ul, 1ul, size / 2})
        EXPECT_EQ(KNyxMessageSerializer::Deserialize(body, int(part)), nullptr) << part;
    EXPECT_EQ(KNyxMessageSerializer::Deserialize(nullptr, 10), nullptr);
    // The serialized form belongs to the caller and outlives the message it came from.
    NyxSdkFree(body);
}

TEST(LocalSocket, WaitsNoLongerThanAsked)
{
    platform::KLocalSocket socket;
    const std::string name = std::to_string(getpid());
    EXPECT_FALSE(socket.Accept(name, 0) || socket.Connect(name) || socket.IsOpen());
    // A name of 100 characters is refused at once, even with -1 as the time to wait.
    EXPECT_FALSE(socket.Accept(std::string(100, 'x'), -1) || socket.Connect(std::string(100, 'x')));
    EXPECT_FALSE(KNyxNamedPipe().Open("", KNyxNamedPipe::eServer));
    EXPECT_FALSE(KNyxNamedPipe(nullptr, KNyxNamedPipe::eClient).IsValid());
}
