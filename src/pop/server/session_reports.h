#pragma once

#include <atomic>

#include "pop/server/control_context.h"

namespace quillomar::pop {

/// Counters of the receive loop since the start.
struct TrafficCounters {
    std::atomic<std::uint64_t> bytes_in = 0;
    std::atomic<std::uint64_t> bytes_out = 0;
    std::atomic<std::uint64_t> datagrams_in = 0;
};

/// Reports the relay's UDP sessions to the reporting API, and sends heartbeats.
class SessionReports {
 public:
    SessionReports(const ControlContext& context, const TcpCounters& tcp, const TrafficCounters& traffic,
                   Instant now);

    /// Reports the changes in the relay table since the last call, and sends the heartbeat when it is due.
    void report(Instant now);

 private:
    using Key = std::pair<std::uint64_t, base::SocketAddress>;
    struct Sample {
        Instant taken;
        std::uint64_t bytes_in = 0;
        std::uint64_t bytes_out = 0;
        std::uint64_t datagrams_in = 0;
    };

    void open(const RelayEvent& event);
    void close(const RelayEvent& event);
    void send_heartbeat(Instant now);
    Sample sample(Instant now) const;

    const ControlContext& context_;
    const TcpCounters& tcp_;
    const TrafficCounters& traffic_;
    const Instant started_;
    Sample last_;  // at the last heartbeat
    std::unordered_map<Key, ReportedSession, KeyedHash> sessions_;
};

}  // namespace quillomar::pop
