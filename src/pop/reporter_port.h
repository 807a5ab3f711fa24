#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/socket_address.h"

/// What the relay tells the reporting API.
namespace quillomar::pop {

/// A session between a controller and a host, as both of its reports name it.
struct ReportedSession {
    std::string key;                     ///< new_session_key()
    std::string_view transport = "udp";  ///< or "tcp"
    std::uint64_t connection_id = 0;
    std::string host_id;
    std::optional<std::string> controller_pubkey_hex;  ///< known over TCP only
    std::string authorized_set_sha16;
    std::uint64_t opened_at_ms = 0;
    base::SocketAddress client_addr;
    base::SocketAddress host_addr;
};

struct SessionOpened {
    ReportedSession session;
};
struct SessionClosed {
    ReportedSession session;
    std::uint64_t closed_at_ms = 0;
    std::uint64_t bytes_host_to_client = 0;
    std::uint64_t bytes_client_to_host = 0;
    std::string_view reason;
};
struct Heartbeat {
    struct Peer {
        std::string region;
        bool ok = false;
    };

    std::string_view version;
    std::uint64_t uptime_s = 0;
    std::string_view wire_mode;
    std::uint64_t active_pairs = 0;
    std::uint64_t active_endpoints = 0;
    std::uint64_t bytes_in_total = 0;
    std::uint64_t bytes_out_total = 0;
    std::uint64_t bps_in = 0;
    std::uint64_t bps_out = 0;
    std::uint64_t udp_pps = 0;
    std::vector<Peer> federation_peers;
    std::uint64_t tcp_candidate_exhausted = 0;
};
using Report = std::variant<SessionOpened, SessionClosed, Heartbeat>;

/// 32 hexadecimal digits that no other session has.
std::string new_session_key();

/// Where reports go, from any thread. This one is for a relay that reports nothing.
class Reporter {
 public:
    virtual ~Reporter() = default;

    /// Where nobody listens, sessions aren't accounted at all.
    virtual bool enabled() const { return false; }
    /// Never waits: when there is no room, the oldest report makes it.
    virtual void send(Report&&) {}
    /// Gives what is queued 5 seconds to get out.
    virtual void shut_down() {}
};

/// What the TCP relay counts for the heartbeat.
struct TcpCounters {
    std::atomic<std::uint64_t> active_pairs = 0;
    std::atomic<std::uint64_t> candidate_exhausted = 0;
};

}  // namespace quillomar::pop
