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

/// The relay may want to see that the controller receives at its address: it answers an empty ClientHello
/// with a token, which must come back. Nothing waits for that: the token is sent back while the controller
/// waits for something else.
class CandidateCookieEcho {
 public:
    static std::expected<CandidateCookieEcho, transport::ConnectError> offer(const base::UdpSocket& socket,
                                                                             const base::SocketAddress& relay,
                                                                             std::uint64_t connection_id);

    /// False when the datagram isn't the relay's challenge.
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

/// The same for a relay that another one has told of, and that isn't asked for anything itself: only who has
/// shown his address hears that a host is busy. Waits a second at most.
void show_address(const base::UdpSocket& socket, const base::SocketAddress& relay,
                  std::uint64_t connection_id);

/// Questions to a relay, each with one answer. Both are datagrams, and the network may lose either.
class RelayTalk {
 public:
    struct Answer {
        std::string_view awaited;  ///< how errors call it while it is awaited
        std::string_view name;
        Duration repeat_after;  ///< the question, as long as there is no answer
    };

    /// `patience`: how long an answer may take. A stop ends it for a relay that hasn't answered at all yet.
    RelayTalk(const base::UdpSocket& socket, const base::SocketAddress& relay, Duration patience,
              std::stop_token stop = {})
        : socket_(socket), relay_(relay), patience_(patience), stop_(std::move(stop)) {}

    /// Gets to see all datagrams first that come from now on, and says which of them were for it.
    using Listener = std::function<bool(ByteView datagram, const base::SocketAddress& source)>;
    void add(Listener listener) { listeners_.push_back(std::move(listener)); }
    /// Until its listeners have heard what they wait for.
    void listen_until(Instant deadline, const std::function<bool()>& heard) const;

    /// The relay's next line. What had come before the question is passed over, and so is everything else.
    std::expected<Bytes, transport::ConnectError> ask(ByteView question, const Answer& answer);

    /// What the relay has taken for its first answer.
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
