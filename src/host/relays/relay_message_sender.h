#pragma once

#include <memory>

#include "host/link/host_socket.h"
#include "host/relays/relay_clock.h"
#include "protocol/relay/relay_frame.h"
#include "transport/identity.h"

namespace quillomar::host {

/// Signs and sends this host's UDP messages to relays. Not thread-safe. Use only in the daemon's receive
/// loop.
class RelayMessageSender {
 public:
    RelayMessageSender(std::shared_ptr<const transport::DeviceIdentity> host, std::uint64_t connection_id,
                       HostSender sender, std::shared_ptr<RelayClock> clock)
        : host_(std::move(host)),
          connection_id_(connection_id),
          sender_(std::move(sender)),
          clock_(std::move(clock)) {}

    const std::string& host_id() const { return host_->device_id; }
    const crypto::Ed25519PublicKey& public_key() const { return host_->public_key; }
    std::uint64_t connection_id() const { return connection_id_; }
    /// Returns the timestamp for the next message.
    std::uint64_t now_us() { return clock_->now_us(); }

    crypto::Signature sign(ByteView message) const {
        return crypto::default_suite().ed25519_sign(host_->secret_key, message);
    }
    Outcome<HostTransportError> send(Bytes message, const base::SocketAddress& relay) {
        protocol::Frame frame = protocol::relay_frame(connection_id_, std::move(message));
        frame.seq = ++sequence_;
        return sender_.send_frame(frame, relay);
    }

 private:
    std::shared_ptr<const transport::DeviceIdentity> host_;
    std::uint64_t connection_id_;
    HostSender sender_;
    std::shared_ptr<RelayClock> clock_;
    std::uint64_t sequence_ = 0;
};

}  // namespace quillomar::host
