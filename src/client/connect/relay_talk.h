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
class CandidateCookieEcho {
 public:
    static std::expected<CandidateCookieEcho, transport::ConnectError> offer(const base::UdpSocket& socket,
                                                                             const base::SocketAddress& relay,
                                                                             std::uint64_t connection_id);

    /// Returns false if the datagram isn't the relay's challenge.
    bool answer(ByteView datagram, const base::SocketAddress& source);
    bool completed() const { return completed_; }

 private:
    CandidateCookieEcho(const base::UdpSocket& socket, const base::SocketAddress& relay,
                        std::uint64_t connection_id)
        : socket_(&socket), relay_(relay), connection_id_(connection_id) {}

    const base::UdpSocket* socket_;
    base::SocketAddress relay_;
    std::uint64_t connection_id_;
    bool completed_ = false;
};

/// Proves to `relay` that this controller receives at its address. Needed for a relay that was named by
/// another one and gets no request of its own: it tells only controllers with a proven address that the host
/// is busy. Blocks for up to one second.
void show_address(const base::UdpSocket& socket, const base::SocketAddress& relay,
                  std::uint64_t connection_id);

/// Sends requests to a relay over UDP and waits for the responses. Repeats a request until the response
/// arrives, because either of them can get lost.
class RelayTalk {
 public:
    struct Answer {
        std::string_view awaited;  ///< name of the answer in errors while waiting for it
        std::string_view name;
        Duration repeat_after;  ///< interval at which the request is repeated
    };

    /// `patience` is the maximum time to wait for an answer. A stop request ends the wait early, but only if
    /// the relay hasn't answered any request yet.
    RelayTalk(const base::UdpSocket& socket, const base::SocketAddress& relay, Duration patience,
              std::stop_token stop = {})
        : socket_(socket), relay_(relay), patience_(patience), stop_(std::move(stop)) {}

    /// Receives all datagrams first. Returns true if the datagram was meant for this listener.
    using Listener = std::function<bool(ByteView datagram, const base::SocketAddress& source)>;
    void add(Listener listener) { listeners_.push_back(std::move(listener)); }
    /// Passes datagrams to the listeners until `heard` returns true or the deadline has passed.
    void listen_until(Instant deadline, const std::function<bool()>& heard) const;

    /// Sends a request and returns the relay's answer. Ignores other datagrams, and those that arrived before
    /// the request.
    std::expected<Bytes, transport::ConnectError> ask(ByteView question, const Answer& answer);

    /// Returns the round-trip time of the relay's first answer.
    std::optional<Duration> round_trip() const { return round_trip_; }

 private:
    bool is_for_listener(ByteView datagram, const base::SocketAddress& source) const;
    void read_away_leftovers() const;

    const base::UdpSocket& socket_;
    const base::SocketAddress relay_;
    const Duration patience_;
    std::stop_token stop_;
    std::vector<Listener> listeners_;
    std::optional<Duration> round_trip_;
};

}  // namespace quillomar::client
