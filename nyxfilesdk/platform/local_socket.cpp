/*
 * Connects two processes of one user through a Unix stream socket with an abstract name. Accept
 * binds the name, waits for one client and gives the listener up again, while Connect makes a
 * single attempt from the other side. Both check the user at the other end and keep the connection
 * in mDescriptor, where -1 stands for none. The descriptors do not block: Receive and Send return
 * 0 when nothing can move yet, and Wait sleeps until it may be worth another try.
 */
#include "nyxfilesdk/platform/local_socket.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <string>
#include <utility>

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace nyxsdk_cm_infra::platform
{
namespace
{

using KClock = std::chrono::steady_clock;

/// A socket address in the system's own name space, which is apart from files.
struct KAddress
{
    explicit KAddress(std::string_view name)
    {
        // The user's number keeps equal names of different users apart.
        const std::string path = "nyxsdk/" + std::to_string(geteuid()) + "/" + std::string(name);
        // One byte is needed for the leading zero: of the 108 bytes that Linux has here, the path
        // may take 107.
        mIsValid = path.size() < sizeof(mAddress.sun_path); // the first byte is 0
        mAddress.sun_family = AF_UNIX;
        // Only the bytes in use are counted. In an abstract name trailing zeros would be part of
        // the name, so both ends must arrive at the same size.
        mSize = socklen_t(offsetof(sockaddr_un, sun_path) + 1 +
                          path.copy(mAddress.sun_path + 1, sizeof(mAddress.sun_path) - 1));
    }
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&mAddress); }

    sockaddr_un mAddress{};
    socklen_t mSize;
    bool mIsValid;
};

int MakeSocket() { return socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0); }

bool IsSameUser(int descriptor)
{
    ucred peer;
    socklen_t size = sizeof(peer);
    // The system itself records who is at the other end, so the answer does not depend on anything
    // the peer sends.
    return getsockopt(descriptor, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

/// Waits for the events, whatever signals come meanwhile. No events at all are a mere pause.
bool Poll(int descriptor, short events, int milliseconds)
{
    // Fixed before the first wait, so that a signal does not start the time anew. A negative time
    // waits without limit and leaves this unused.
    const KClock::time_point end = KClock::now() + std::chrono::milliseconds(milliseconds);
    pollfd request{descriptor, events, 0};
    int result;
    while ((result = poll(&request, events ? 1 : 0, milliseconds)) < 0 && errno == EINTR) {
        if (milliseconds >= 0) {
            const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - KClock::now());
            milliseconds = int(std::max<int64_t>(left.count(), 0));
        }
    }
    // Also true for an error or a hang-up, which poll reports without being asked. The next call
    // on the descriptor then tells which it was.
    return result > 0;
}

bool IsForLater(int error) { return error == EAGAIN || error == EWOULDBLOCK || error == EINTR; }

} // namespace

bool KLocalSocket::Accept(std::string_view name, int milliseconds)
{
    Close();
    const KAddress address(name);
    if (!address.mIsValid)
        return false;
    const KClock::time_point end = KClock::now() + std::chrono::milliseconds(milliseconds);
    // Never below 0, as poll would take a negative time for an endless one. A negative time given
    // to Accept thus counts as none.
    const auto getTimeLeft = [=] {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - KClock::now());
        return int(std::max<int64_t>(left.count(), 0));
    };

    const int listener = MakeSocket();
    // Another server may wait under the name: it gives it back once its client has come.
    while (bind(listener, address.Get(), address.mSize) != 0) {
        // Only a name in use is worth another try, after a pause of at most 20 milliseconds. Any
        // other error, or the end of the time, gives up.
        if (errno != EADDRINUSE || getTimeLeft() == 0) {
            close(listener);
            return false;
        }
        Poll(-1, 0, std::min(getTimeLeft(), 20));
    }
    // No second client shall wait for a server that takes only one.
    if (listen(listener, 0) == 0) {
        // A client of another user is closed, and the loop goes on with the time that is left. The
        // same happens when accept4 fails because the client has gone again.
        while (!IsOpen() && Poll(listener, POLLIN, getTimeLeft())) {
            mDescriptor = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
            if (IsOpen() && !IsSameUser(mDescriptor))
                Close();
        }
    }
    // This frees the name for the next server. The accepted connection has a descriptor of its own
    // and is not touched.
    close(listener);
    return IsOpen();
}

bool KLocalSocket::Connect(std::string_view name)
{
    Close();
    const KAddress address(name);
    if (!address.mIsValid)
        return false;
    mDescriptor = MakeSocket();
    // As the socket does not block, a server with a full queue makes this fail at once. A failed
    // MakeSocket ends here as well, since connect refuses the descriptor -1.
    if (connect(mDescriptor, address.Get(), address.mSize) != 0 || !IsSameUser(mDescriptor))
        Close();
    return IsOpen();
}

void KLocalSocket::Close()
{
    // The member is reset along with closing, so that a further call, such as the destructor's,
    // cannot close a number that the system has since given to something else.
    if (IsOpen())
        close(std::exchange(mDescriptor, -1));
}

bool KLocalSocket::IsConnected() const
{
    char byte;
    // MSG_PEEK leaves the byte for the next Receive. A count of 0 means that the other end has
    // closed and all its data was taken.
    const ssize_t count = recv(mDescriptor, &byte, 1, MSG_PEEK);
    return count > 0 || (count < 0 && IsForLater(errno));
}

int64_t KLocalSocket::Receive(void* buffer, size_t size) const
{
    const ssize_t count = recv(mDescriptor, buffer, size, 0);
    // recv returns 0 at the end of the stream, which becomes -1 here, while 0 means nothing yet.
    // The size must be above 0, or an empty read would pass for the end.
    return count > 0 ? count : count < 0 && IsForLater(errno) ? 0 : -1;
}

int64_t KLocalSocket::Send(const void* data, size_t size) const
{
    // Without MSG_NOSIGNAL, sending to an end that is gone would raise SIGPIPE, which ends the
    // process by default.
    const ssize_t count = send(mDescriptor, data, size, MSG_NOSIGNAL);
    return count >= 0 ? count : IsForLater(errno) ? 0 : -1;
}

bool KLocalSocket::Wait(int milliseconds, bool alsoForSending) const
{
    return Poll(mDescriptor, short(alsoForSending ? POLLIN | POLLOUT : POLLIN), milliseconds);
}

} // namespace nyxsdk_cm_infra::platform
