#pragma once

#include "nyxfilesdk/messages/message.h"

#include <memory>

namespace nyxsdk_cm_infra
{

class KNyxSdkManager;

/// Turns messages into bytes and back: a small binary field file with all properties of the message.
class NYXSDK_API KNyxMessageSerializer
{
public:
    /// The block is to be released with NyxSdkFree. Null with size 0 on failure.
    static void Serialize(KNyxMessage* message, void*& buffer, unsigned long& size);
    /// Null when the bytes are no message.
    static KNyxMessage* Deserialize(const void* buffer, int size);
};

/// A connection to another process of this user on the same machine. For one thread at a time.
class NYXSDK_API KNyxNamedPipe
{
public:
    enum CommMode : int { eServer, eClient };

    KNyxNamedPipe();
    KNyxNamedPipe(const char* name, CommMode mode);
    ~KNyxNamedPipe();
    KNyxNamedPipe(const KNyxNamedPipe&) = delete;
    KNyxNamedPipe& operator=(const KNyxNamedPipe&) = delete;

    /// A server waits 30 seconds for its one client; a client finds its server waiting or fails.
    bool Open(const char* name, CommMode mode);
    void Close();
    /// True until the other end is found to be gone and all that it sent has been read.
    bool IsValid() const;
    bool IsConnected() const;
    /// Waits for data. The time is in milliseconds, -1 for as long as it takes.
    bool IsDataAvailable(int timeout) const;
    // Both go on until all is moved or the other end is gone. They return the bytes moved.
    int Read(void* buffer, int size) const;
    int Write(const void* buffer, int size) const;

private:
    struct KImpl;
    std::unique_ptr<KImpl> mImpl;
};

/// Sends every message that it hears of through a pipe, which has to live as long as it is used here.
class NYXSDK_API KNyxPipeForwarder : public KNyxMessageListener
{
public:
    KNyxPipeForwarder() = default;
    explicit KNyxPipeForwarder(KNyxNamedPipe& pipe) : mPipe(&pipe) {}

    bool Open(KNyxNamedPipe& pipe);
    void Close() { mPipe = nullptr; }
    bool IsValid() const { return mPipe && mPipe->IsValid(); }
    void ReceiveLogMessage(KNyxMessage* message) override;

    /// False unless all of the message was sent.
    static bool WriteOneMessage(KNyxNamedPipe& pipe, KNyxMessage& message);

private:
    KNyxNamedPipe* mPipe = nullptr;
};

/// Emits the messages that come out of a pipe, which has to live as long as it is used here.
class NYXSDK_API KNyxPipeRetransmitter
{
public:
    KNyxPipeRetransmitter() = default;
    explicit KNyxPipeRetransmitter(KNyxNamedPipe& pipe) : mPipe(&pipe) {}

    bool Open(KNyxNamedPipe& pipe);
    void Close() { mPipe = nullptr; }
    bool IsValid() const { return mPipe && mPipe->IsValid(); }

    /// Waits for one message, at most for the time in milliseconds unless that is -1, and hands it to the
    /// manager's emitter. False when none came.
    bool RetransmitPipeMessage(KNyxSdkManager* manager, int timeout);

    // Each returns null when there is no message.
    static KNyxMessage* ReadOneMessage(KNyxNamedPipe& pipe, int timeout);
    static KNyxMessage* ReadOneMessage(const char* buffer, int size);

private:
    KNyxNamedPipe* mPipe = nullptr;
};

} // namespace nyxsdk_cm_infra
