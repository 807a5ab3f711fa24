#pragma once

#include <expected>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/udp_socket.h"
#include "transport/connect_error.h"

namespace quillomar::client {

/// Proves to the relay that this controller receives at its address. The relay answers an empty ClientHello
/// with a token, which must be sent back. This happens while the controller is waiting for other messages.
class RelayAddressProof {
 public:
    static std::expected<RelayAddressProof, transport::ConnectError> offer(const base::UdpSocket& socket,
                                                                           const base::SocketAddress& relay,
                                                                           std::uint64_t connection_id);

    /// Returns false if the datagram isn't the relay's challenge.
    bool answer(ByteView datagram, const base::SocketAddress& source);
    bool completed() const { return completed_; }

 private:
    RelayAddressProof(const base::UdpSocket& socket, const base::SocketAddress& relay,
                      std::uint64_t connection_id)
        : socket_(&socket), relay_(relay), connection_id_(connection_id) {}

    const base::UdpSocket* socket_;
    base::SocketAddress relay_;
    std::uint64_t connection_id_;
    bool completed_ = false;
};

/// Proves to `relay` that this controller receives at its address. Call it if another relay has named this
/// one, because then it receives no request that proves the address. Relays report a busy host only to
/// controllers with a proven address. Blocks for up to one second.
void prove_address(const base::UdpSocket& socket, const base::SocketAddress& relay,
                   std::uint64_t connection_id);

/// Sends requests to a relay over UDP and waits for the responses. Repeats a request until the response
/// arrives, because either of them can get lost.
class RelayClient {
 public:
    struct Answer {
        std::string_view awaited;  ///< name of the answer in errors while waiting for it
        std::string_view name;
        Duration repeat_after;  ///< interval at which the request is repeated
    };

    /// `timeout` is the maximum time to wait for an answer. A stop request ends the wait early, but only if
    /// the relay hasn't answered any request yet.
    RelayClient(const base::UdpSocket& socket, const base::SocketAddress& relay, Duration timeout,
                std::stop_token stop = {})
        : socket_(socket), relay_(relay), timeout_(timeout), stop_(std::move(stop)) {}

    /// Receives all datagrams first. Returns true if the datagram was meant for this listener.
    using Listener = std::function<bool(ByteView datagram, const base::SocketAddress& source)>;
    void add(Listener listener) { listeners_.push_back(std::move(listener)); }
    /// Passes datagrams to the listeners until `is_done` returns true or the deadline has passed.
    void dispatch_until(Instant deadline, const std::function<bool()>& is_done) const;

    /// Returns an error if the relay hasn't signed this datagram as an answer to the request.
    using Verification = std::function<Outcome<transport::ConnectError>(ByteView datagram)>;
    /// Sends a request and returns the relay's answer. Ignores other datagrams, and those that arrived before
    /// the request. Anyone on the network can forge an answer, so an error of `verify` is only returned if no
    /// genuine answer follows within half a second.
    std::expected<Bytes, transport::ConnectError> ask(ByteView request, const Answer& answer,
                                                      const Verification& verify);

    /// Returns the round-trip time of the relay's first answer.
    std::optional<Duration> round_trip() const { return round_trip_; }

 private:
    bool is_for_listener(ByteView datagram, const base::SocketAddress& source) const;
    void discard_pending_datagrams() const;

    const base::UdpSocket& socket_;
    const base::SocketAddress relay_;
    const Duration timeout_;
    std::stop_token stop_;
    std::vector<Listener> listeners_;
    std::optional<Duration> round_trip_;
};

}  // namespace quillomar::client
