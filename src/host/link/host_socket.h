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
};

/// Where the daemon puts a session's frames. Whoever fills it closes it when the session must end.
using RouterInbox = base::Channel<ReceivedFrame>;

/// Sends frames for one thread, over UDP or into the outbox of a relay stream. A copy serves another thread.
class HostSender {
 public:
    /// `for_session`: a packet that finds no network is lost like any other, which ends no session.
    HostSender(std::shared_ptr<base::UdpSocket> socket, bool for_session)
        : road_(std::move(socket)), for_session_(for_session) {}
    explicit HostSender(TcpOutboxSender outbox) : road_(std::move(outbox)) {}

    /// On a relay stream the destination plays no part.
    Outcome<HostTransportError> send_frame(const protocol::Frame& frame,
                                           const base::SocketAddress& destination);
    /// Sends the first of some encoded frames at once: one or more, or fails because of the first. Says how
    /// many went out.
    std::expected<std::size_t, HostTransportError> send_packets(std::span<const ByteView> packets,
                                                                const base::SocketAddress& destination);

    /// The bytes that wait in the relay stream's outbox; nothing on UDP.
    std::optional<std::uint64_t> relay_backlog_bytes() const;
    /// All that this sender and its copies have sent.
    std::uint64_t sent_bytes() const { return *sent_bytes_; }

 private:
    friend class HostSocket;
    std::variant<std::shared_ptr<base::UdpSocket>, TcpOutboxSender> road_;
    bool for_session_ = true;
    std::shared_ptr<std::atomic<std::uint64_t>> sent_bytes_ = std::make_shared<std::atomic<std::uint64_t>>(0);
    Bytes encoded_;
};

/// The frames of the daemon or of one of its sessions. Of three kinds:
/// - bind(): a UDP socket that is read here;
/// - a session on the daemon's socket: it sends there, and its frames come through an inbox;
/// - a session on a relay stream: it sends through the stream's outbox, and its frames come through an inbox.
class HostSocket {
 public:
    static std::expected<HostSocket, HostTransportError> bind(const base::SocketAddress& address);
    HostSocket(const std::shared_ptr<base::UdpSocket>& socket, std::shared_ptr<RouterInbox> inbox);
    HostSocket(const base::SocketAddress& local, TcpOutboxSender outbox, std::shared_ptr<RouterInbox> inbox);

    base::SocketAddress local_addr() const { return local_; }
    /// For the UDP kinds only.
    const std::shared_ptr<base::UdpSocket>& udp_socket() const;

    Outcome<HostTransportError> send_frame(const protocol::Frame& frame,
                                           const base::SocketAddress& destination) {
        return sender_.send_frame(frame, destination);
    }
    /// For another thread, such as the video pacer's.
    HostSender sender() const { return sender_; }

    /// is_poll_timeout() knows the error when nothing comes until the deadline. A datagram that isn't a frame
    /// is an error too, one of an unknown kind is skipped.
    std::expected<ReceivedFrame, HostTransportError> recv_frame(
        std::optional<Instant> deadline = std::nullopt);
    /// True when no more frames will come through the inbox.
    bool closed() const { return inbox_ && inbox_->finished(); }

    /// The inbox, if there is one: it can wake a thread that waits for other things too.
    const std::shared_ptr<RouterInbox>& inbox() const { return inbox_; }

    /// True on a relay stream: nothing is lost there, so nothing is repaired.
    bool reliable_ordered() const { return relay_backlog_bytes().has_value(); }
    /// The bytes that wait in the relay stream's outbox; nothing on UDP.
    std::optional<std::uint64_t> relay_backlog_bytes() const { return sender_.relay_backlog_bytes(); }
    /// All that was sent here and by its senders.
    std::uint64_t sent_bytes() const { return sender_.sent_bytes(); }

 private:
    std::expected<ReceivedFrame, HostTransportError> recv_datagram(std::optional<Instant> deadline);

    HostSender sender_;
    base::SocketAddress local_;
    std::shared_ptr<RouterInbox> inbox_;
};

/// True when a receive failed only because nothing came in time.
bool is_poll_timeout(const HostTransportError& error);

}  // namespace quillomar::host
