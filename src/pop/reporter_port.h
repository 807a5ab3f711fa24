#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/socket_address.h"

/// The reports for the reporting API.
namespace quillomar::pop {

/// A session between a controller and a host, as it appears in both reports about it.
struct ReportedSession {
    std::string key;                     ///< from new_session_key()
    std::string_view transport = "udp";  ///< or "tcp"
    std::uint64_t connection_id = 0;
    std::string host_id;
    std::optional<std::string> controller_pubkey_hex;  ///< known only for TCP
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

/// Returns a unique key of 32 hexadecimal digits.
std::string new_session_key();

/// Accepts reports. Thread-safe. This base class is for relays that don't report.
class Reporter {
 public:
    virtual ~Reporter() = default;

    /// If this returns false, sessions needn't be counted.
    virtual bool enabled() const { return false; }
    /// Doesn't block. If the queue is full, drops the oldest report.
    virtual void send(Report&&) {}
    /// Blocks for up to 5 seconds to send the queued reports.
    virtual void shut_down() {}
};

/// Counters of the TCP relay for the heartbeat.
struct TcpCounters {
    std::atomic<std::uint64_t> active_pairs = 0;
    std::atomic<std::uint64_t> candidate_exhausted = 0;
};

}  // namespace quillomar::pop
