#include "nyxfilesdk/messages/message_pipe.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_file.h"
#include "nyxfilesdk/manager/sdk_manager.h"
#include "nyxfilesdk/messages/log_message.h"
#include "nyxfilesdk/platform/local_socket.h"

#include <algorithm>
#include <climits>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

constexpr size_t kBlockSize = 1 << 16;

} // namespace

void KNyxMessageSerializer::Serialize(KNyxMessage* message, void*& buffer, unsigned long& size)
{
    buffer = nullptr;
    size = 0;
    KNyx file;
    if (!message || !file.ProjectCreate(nullptr, 0, nullptr, true, false))
        return;
    file.FieldWriteC("ClassName", message->GetClassName());
    for (const auto& [key, value] : message->mProperties) {
        file.FieldWriteBegin("Property");
        file.FieldWriteC(key);
        file.FieldWriteC(value);
        file.FieldWriteEnd();
    }
    file.ProjectClose(&buffer, &size);
    if (file.GetLastErrorID() != KNyx::eNoError) {
        NyxSdkFree(std::exchange(buffer, nullptr));
        size = 0;
    }
}

KNyxMessage* KNyxMessageSerializer::Deserialize(const void* buffer, int size)
{
    KNyx file;
    if (!buffer || size < 1 || !file.ProjectOpen(const_cast<void*>(buffer), (unsigned long)size, nullptr) ||
        !file.FieldReadBegin("ClassName"))
        return nullptr;
    KNyxMessage* message =
        KString::ViewOf(file.FieldReadC()) == "KNyxLogMsg" ? new KNyxLogMsg : new KNyxMessage;
    file.FieldReadEnd();
    while (file.FieldReadBegin("Property")) {
        const KString key = file.FieldReadC();
        message->mProperties.try_emplace(key, file.FieldReadC());
        file.FieldReadEnd();
    }
    return message;
}

struct KNyxNamedPipe::KImpl
{
    size_t GetWaiting() const { return mReceived.size() - mFirst; }
    /// Hands out what waits, at most the size.
    size_t Take(char* buffer, size_t size);
    /// Takes in what has arrived, at most one block. Returns its size, -1 when the other end is gone.
    int64_t Receive();

    platform::KLocalSocket mSocket;
    std::vector<char> mReceived; // from the first byte on not yet handed out
    size_t mFirst = 0;
};

size_t KNyxNamedPipe::KImpl::Take(char* buffer, size_t size)
{
    const size_t count = std::min(size, GetWaiting());
    std::copy_n(mReceived.begin() + ptrdiff_t(mFirst), count, buffer);
    mFirst += count;
    if (GetWaiting() == 0) {
        mReceived.clear();
        mFirst = 0;
    }
    return count;
}

int64_t KNyxNamedPipe::KImpl::Receive()
{
    const size_t oldSize = mReceived.size();
    mReceived.resize(oldSize + kBlockSize);
    const int64_t count = mSocket.Receive(mReceived.data() + oldSize, kBlockSize);
    mReceived.resize(oldSize + size_t(std::max<int64_t>(count, 0)));
    if (count < 0)
        mSocket.Close();
    return count;
}

KNyxNamedPipe::KNyxNamedPipe() : mImpl(std::make_unique<KImpl>()) {}
KNyxNamedPipe::KNyxNamedPipe(const char* name, CommMode mode) : KNyxNamedPipe() { Open(name, mode); }
KNyxNamedPipe::~KNyxNamedPipe() = default;

bool KNyxNamedPipe::Open(const char* name, CommMode mode)
{
    const std::string_view text = KString::ViewOf(name);
    if (text.empty())
        return false;
    Close();
    return mode == eServer ? mImpl->mSocket.Accept(text, 30000) : mImpl->mSocket.Connect(text);
}

void KNyxNamedPipe::Close()
{
    mImpl->mSocket.Close();
    mImpl->mReceived.clear();
    mImpl->mFirst = 0;
}

bool KNyxNamedPipe::IsValid() const { return mImpl->mSocket.IsOpen() || mImpl->GetWaiting() > 0; }

bool KNyxNamedPipe::IsConnected() const
{
    return mImpl->GetWaiting() > 0 || (mImpl->mSocket.IsOpen() && mImpl->mSocket.IsConnected());
}

bool KNyxNamedPipe::IsDataAvailable(int timeout) const
{
    if (mImpl->GetWaiting() > 0)
        return true;
    return mImpl->mSocket.IsOpen() && mImpl->mSocket.Wait(timeout) && mImpl->Receive() > 0;
}

int KNyxNamedPipe::Read(void* buffer, int size) const
{
    const size_t wanted = size_t(std::max(size, 0));
    char* target = static_cast<char*>(buffer);
    size_t done = mImpl->Take(target, wanted);
    while (done < wanted && mImpl->mSocket.IsOpen()) {
        const int64_t count = mImpl->mSocket.Receive(target + done, wanted - done);
        if (count > 0)
            done += size_t(count);
        else if (count == 0)
            mImpl->mSocket.Wait(-1);
        else
            mImpl->mSocket.Close();
    }
    return int(done);
}

int KNyxNamedPipe::Write(const void* buffer, int size) const
{
    int done = 0;
    while (done < size && mImpl->mSocket.IsOpen()) {
        const int64_t count =
            mImpl->mSocket.Send(static_cast<const char*>(buffer) + done, size_t(size - done));
        if (count > 0) {
            done += int(count);
        } else if (count == 0) {
            // The other end may be waiting for room too: then what it sent has to be taken in first.
            mImpl->mSocket.Wait(-1, true);
            mImpl->Receive();
        } else {
            // Whatever it sent before it went can still be read.
            while (mImpl->Receive() > 0) {
            }
            mImpl->mSocket.Close();
        }
    }
    return done;
}

bool KNyxPipeForwarder::Open(KNyxNamedPipe& pipe)
{
    mPipe = &pipe;
    return IsValid();
}

void KNyxPipeForwarder::ReceiveLogMessage(KNyxMessage* message)
{
    if (mPipe && message)
        WriteOneMessage(*mPipe, *message);
}

bool KNyxPipeForwarder::WriteOneMessage(KNyxNamedPipe& pipe, KNyxMessage& message)
{
    void* body = nullptr;
    unsigned long size = 0;
    if (pipe.IsValid())
        KNyxMessageSerializer::Serialize(&message, body, size);
    const uint32_t length = uint32_t(size);
    const bool isSent = size > 0 && size <= INT_MAX &&
                        pipe.Write(&length, sizeof(length)) == sizeof(length) &&
                        pipe.Write(body, int(size)) == int(size);
    NyxSdkFree(body);
    return isSent;
}

bool KNyxPipeRetransmitter::Open(KNyxNamedPipe& pipe)
{
    mPipe = &pipe;
    return IsValid();
}

bool KNyxPipeRetransmitter::RetransmitPipeMessage(KNyxSdkManager* manager, int timeout)
{
    KNyxMessage* message = manager && mPipe ? ReadOneMessage(*mPipe, timeout) : nullptr;
    if (message)
        manager->GetMessageEmitter().LogMessage(message);
    return message;
}

KNyxMessage* KNyxPipeRetransmitter::ReadOneMessage(KNyxNamedPipe& pipe, int timeout)
{
    int32_t size = 0;
    if (!pipe.IsValid() || (timeout != -1 && !pipe.IsDataAvailable(timeout)) ||
        pipe.Read(&size, sizeof(size)) != sizeof(size))
        return nullptr;
    // The size is only a claim until the bytes have come: the memory grows with them.
    std::vector<char> body;
    while (int(body.size()) < size) {
        const int count = std::min(size - int(body.size()), std::max(int(body.size()), 1 << 20));
        body.resize(body.size() + size_t(count));
        if (pipe.Read(body.data() + body.size() - count, count) != count)
            return nullptr;
    }
    return ReadOneMessage(body.data(), size);
}

KNyxMessage* KNyxPipeRetransmitter::ReadOneMessage(const char* buffer, int size)
{
    return KNyxMessageSerializer::Deserialize(buffer, size);
}

} // namespace nyxsdk_cm_infra
