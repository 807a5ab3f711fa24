#include "base/tcp_stream.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/native_address.h"

namespace quillomar::base {
namespace {

/// Makes the connection resume within a second after an interruption of the network of up to a minute. By
/// default, the pause between two retransmissions doubles each time, so a connection can stay silent for as
/// long again after the network is back. Linux before 6.15 doesn't support the limit.
void resume_quickly(int fd) {
    constexpr int kRtoMaxMs = 44;  // TCP_RTO_MAX_MS in newer headers
    constexpr int kPauseMs = 1000;
    ::setsockopt(fd, IPPROTO_TCP, kRtoMaxMs, &kPauseMs, sizeof kPauseMs);
    // The system limits the number of retransmissions, so shorter pauses alone would end the connection
    // sooner.
    constexpr int kTimeoutMs = 60'000;
    ::setsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &kTimeoutMs, sizeof kTimeoutMs);
}

/// Returns the result of a non-blocking connect().
Outcome<IoError> pending_error(int fd) {
    int code = 0;
    socklen_t length = sizeof code;
    if (::getsockopt(fd, SOL_SOCKET, SO_ERROR, &code, &length) != 0) return fail(IoError::last());
    if (code != 0) return fail(IoError::os(code));
    return {};
}

}  // namespace

std::expected<TcpStream, IoError> TcpStream::connect(const SocketAddress& peer,
                                                     std::optional<Duration> timeout,
                                                     const std::stop_token& stop) {
    TRY(FileDescriptor fd, open(peer, SOCK_STREAM));
    resume_quickly(fd.get());
    NativeAddress native(peer);
    if (::connect(fd.get(), native.get(), native.length) != 0) {
        if (errno != EINPROGRESS && errno != EINTR) return fail(IoError::last());
        TRY(bool ready, wait_until_ready(fd.get(), POLLOUT, deadline_after(timeout), stop));
        if (!ready) return fail(IoError::fixed(IoErrorKind::TimedOut, "connection timed out"));
        TRY_DO(pending_error(fd.get()));
    }
    return TcpStream(std::move(fd));
}

std::expected<SocketAddress, IoError> TcpStream::peer_address() const {
    NativeAddress native;
    if (::getpeername(fd(), native.get(), &native.length) != 0) return fail(IoError::last());
    return native.address();
}

Outcome<IoError> TcpStream::set_no_delay(bool on) { return set_option(IPPROTO_TCP, TCP_NODELAY, on); }

Outcome<IoError> TcpStream::set_keepalive(std::chrono::seconds idle, std::chrono::seconds interval) {
    TRY_DO(set_option(SOL_SOCKET, SO_KEEPALIVE, 1));
    TRY_DO(set_option(IPPROTO_TCP, TCP_KEEPIDLE, static_cast<int>(idle.count())));
    return set_option(IPPROTO_TCP, TCP_KEEPINTVL, static_cast<int>(interval.count()));
}

std::expected<std::size_t, IoError> TcpStream::read(std::span<std::uint8_t> buffer,
                                                    std::optional<Instant> deadline) const {
    return retry_when_ready(fd(), POLLIN, deadline,
                            [&] { return ::recv(fd(), buffer.data(), buffer.size(), 0); });
}

std::expected<std::size_t, IoError> TcpStream::try_read(std::span<std::uint8_t> buffer) const {
    return retry_interrupted([&] { return ::recv(fd(), buffer.data(), buffer.size(), 0); });
}

Outcome<IoError> TcpStream::read_exact(std::span<std::uint8_t> buffer,
                                       std::optional<Instant> deadline) const {
    while (!buffer.empty()) {
        TRY(std::size_t count, read(buffer, deadline));
        if (count == 0)
            return fail(IoError::fixed(IoErrorKind::UnexpectedEof, "failed to fill whole buffer"));
        buffer = buffer.subspan(count);
    }
    return {};
}

Outcome<IoError> TcpStream::write_all(ByteView bytes, std::optional<Instant> deadline) const {
    while (!bytes.empty()) {
        auto call = [&] { return ::send(fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL); };
        TRY(std::size_t count, retry_when_ready(fd(), POLLOUT, deadline, call));
        bytes = bytes.subspan(count);
    }
    return {};
}

std::expected<std::size_t, IoError> TcpStream::try_write(ByteView bytes) const {
    return retry_interrupted([&] { return ::send(fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL); });
}

void TcpStream::shut_down() const { ::shutdown(fd(), SHUT_RDWR); }
void TcpStream::shut_down_writing() const { ::shutdown(fd(), SHUT_WR); }

std::expected<TcpListener, IoError> TcpListener::bind(const SocketAddress& local) {
    TRY(FileDescriptor fd, open(local, SOCK_STREAM));
    int on = 1;  // a restarted program can use its port again immediately
    ::setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    TRY_DO(bind_to(fd.get(), local));
    if (::listen(fd.get(), SOMAXCONN) != 0) return fail(IoError::last());
    return TcpListener(std::move(fd));
}

std::expected<TcpListener::Accepted, IoError> TcpListener::accept(std::optional<Instant> deadline) const {
    NativeAddress peer;
    auto call = [&] {
        peer.length = sizeof peer.storage;
        return ::accept4(fd(), peer.get(), &peer.length, SOCK_CLOEXEC | SOCK_NONBLOCK);
    };
    TRY(std::size_t stream, retry_when_ready(fd(), POLLIN, deadline, call));
    resume_quickly(static_cast<int>(stream));
    return Accepted{TcpStream(FileDescriptor(static_cast<int>(stream))), peer.address()};
}

}  // namespace quillomar::base
