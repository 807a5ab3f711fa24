#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <variant>

#include "base/channel.h"
#include "base/udp_socket.h"
#include "host/link/host_error.h"
#include "host/link/tcp_outbox.h"
#include "protocol/frame.h"

namespace quillomar::host {

struct ReceivedFrame {
    protocol::Frame frame;
    base::SocketAddress source;
    /// The session may handle the frame much later, because it encodes video on the same thread.
    Instant received_at = base::monotonic_now();
};

/// Queue of received frames for a session. The daemon closes it to end the session.
using RouterInbox = base::Channel<ReceivedFrame>;

/// Sends frames over UDP, or into the outbox of a relay's TCP connection. Not thread-safe; each thread uses
/// its own copy.
class HostSender {
 public:
    /// If `for_session` is true, packets count as lost if the network is unreachable. Otherwise that is an
    /// error.
    HostSender(std::shared_ptr<base::UdpSocket> socket, bool for_session)
        : path_(std::move(socket)), for_session_(for_session) {}
    explicit HostSender(TcpOutboxSender outbox) : path_(std::move(outbox)) {}

    /// Ignores the destination on a relay's TCP connection.
    Outcome<HostTransportError> send_frame(const protocol::Frame& frame,
                                           const base::SocketAddress& destination);
    /// Sends one or more of these encoded frames, starting with the first one, and returns their number.
    /// Returns an error if the first one can't be sent.
    std::expected<std::size_t, HostTransportError> send_packets(std::span<const ByteView> packets,
                                                                const base::SocketAddress& destination);

    /// Returns the number of bytes in the outbox of the relay's connection. Returns std::nullopt for UDP.
    std::optional<std::uint64_t> relay_backlog_bytes() const;
    /// Returns the number of bytes that this sender and its copies have sent.
    std::uint64_t sent_bytes() const { return *sent_bytes_; }

 private:
    friend class HostSocket;
    std::variant<std::shared_ptr<base::UdpSocket>, TcpOutboxSender> path_;
    bool for_session_ = true;
    std::shared_ptr<std::atomic<std::uint64_t>> sent_bytes_ = std::make_shared<std::atomic<std::uint64_t>>(0);
    Bytes encoded_;
};

/// Sends and receives frames for the daemon or for one of its sessions. There are three kinds:
/// - a UDP socket that is read directly, see bind()
/// - a session on the daemon's UDP socket, which receives its frames through an inbox
/// - a session on a relay's TCP connection, which sends through an outbox and receives through an inbox
class HostSocket {
 public:
    static std::expected<HostSocket, HostTransportError> bind(const base::SocketAddress& address);
    HostSocket(const std::shared_ptr<base::UdpSocket>& socket, std::shared_ptr<RouterInbox> inbox);
    HostSocket(const base::SocketAddress& local, TcpOutboxSender outbox, std::shared_ptr<RouterInbox> inbox);

    base::SocketAddress local_addr() const { return local_; }
    /// Must not be called for a relay's TCP connection.
    const std::shared_ptr<base::UdpSocket>& udp_socket() const;

    Outcome<HostTransportError> send_frame(const protocol::Frame& frame,
                                           const base::SocketAddress& destination) {
        return sender_.send_frame(frame, destination);
    }
    /// Returns a sender for another thread, such as the video pacer's.
    HostSender sender() const { return sender_; }

    /// Blocks until a frame arrives. If the deadline passes, returns an error that is_poll_timeout()
    /// recognizes. An invalid datagram is an error, too. Frames of unknown types are skipped.
    std::expected<ReceivedFrame, HostTransportError> recv_frame(
        std::optional<Instant> deadline = std::nullopt);
    /// Returns true if no more frames will arrive through the inbox.
    bool closed() const { return inbox_ && inbox_->finished(); }

    /// Returns the inbox, or nullptr if there is none. The inbox can wake a thread that also waits for other
    /// events.
    const std::shared_ptr<RouterInbox>& inbox() const { return inbox_; }

    /// Returns true on a relay's TCP connection. Frames don't get lost there, so none are sent again.
    bool reliable_ordered() const { return relay_backlog_bytes().has_value(); }
    /// Returns the number of bytes in the outbox of the relay's connection. Returns std::nullopt for UDP.
    std::optional<std::uint64_t> relay_backlog_bytes() const { return sender_.relay_backlog_bytes(); }
    /// Returns the number of bytes that this socket and its senders have sent.
    std::uint64_t sent_bytes() const { return sender_.sent_bytes(); }

 private:
    std::expected<ReceivedFrame, HostTransportError> recv_datagram(std::optional<Instant> deadline);

    HostSender sender_;
    base::SocketAddress local_;
    std::shared_ptr<RouterInbox> inbox_;
};

/// Returns true if receiving has failed only because nothing arrived in time.
bool is_poll_timeout(const HostTransportError& error);

}  // namespace quillomar::host
