#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/rate_limited_log.h"
#include "base/result.h"
#include "base/socket_address.h"
#include "host/link/host_socket.h"
#include "protocol/frame.h"
#include "transport/channel_cipher.h"

namespace quillomar::host {

/// The encrypted connection between a session and its controller. Not thread-safe. Use only on the session's
/// thread.
struct SessionLink {
    HostSocket& listener;
    transport::ChannelCipher send;
    transport::ChannelCipher receive;
    base::SocketAddress peer;
    std::uint64_t connection_id;
    base::RateLimitedLog unauthenticated_log{"session"};
    /// Wakes the session's thread when there is something to do.
    std::shared_ptr<const base::Waker> waker = std::make_shared<const base::Waker>();
    /// Time at which the controller's last authenticated frame was handled.
    Instant last_authenticated = base::monotonic_now();

    /// Numbers and encrypts a frame. The caller has set its type, channel, time and payload.
    Outcome<transport::SessionError> seal(protocol::Frame& frame);

    /// Decrypts a frame. Returns false if that fails, because the frame is a duplicate or comes from an
    /// unknown sender. This is logged, with a limited number of lines per second.
    bool open(protocol::Frame& frame);

    /// Encrypts a frame and sends it to the controller. Errors are messages for the log, such as `encrypt
    /// what: ...` or `send what: ...`.
    Outcome<std::string> send_frame(protocol::Frame& frame, std::string_view what);

    /// Sends an already sent frame two more times, unless the connection is reliable. For the last message of
    /// a session, which the peer can't request again.
    void resend_last_message(const protocol::Frame& sealed);
};

}  // namespace quillomar::host
