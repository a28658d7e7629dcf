#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace nyxsdk_cm_infra::platform
{

/// One end of a connection between two processes of the same user on this machine. Others are turned away.
/// The names are no files: none is left behind.
class KLocalSocket
{
public:
    KLocalSocket() = default;
    ~KLocalSocket() { Close(); }
    KLocalSocket(const KLocalSocket&) = delete;
    KLocalSocket& operator=(const KLocalSocket&) = delete;

    // Each closes the connection before. A name of more than 90 bytes is refused.

    /// Waits for a client. Until then, the name belongs to this process.
    bool Accept(std::string_view name, int milliseconds);
    /// Does not wait: false when nobody accepts under that name.
    bool Connect(std::string_view name);
    void Close();
    bool IsOpen() const { return mDescriptor >= 0; }
    /// Whether the other end is still there, or left anything to receive.
    bool IsConnected() const;

    // These two move as many bytes as they can at once: maybe none. -1 when the other end is gone.

    int64_t Receive(void* buffer, size_t size) const;
    int64_t Send(const void* data, size_t size) const;
    /// Waits until Receive, or also Send, has something to tell; -1 milliseconds stand for as long as it
    /// takes.
    bool Wait(int milliseconds, bool alsoForSending = false) const;

private:
    int mDescriptor = -1;
};

} // namespace nyxsdk_cm_infra::platform
