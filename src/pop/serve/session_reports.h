#pragma once

#include <atomic>

#include "pop/serve/control_context.h"

namespace quillomar::pop {

/// What the receive loop has seen and sent since the start.
struct TrafficCounters {
    std::atomic<std::uint64_t> bytes_in = 0;
    std::atomic<std::uint64_t> bytes_out = 0;
    std::atomic<std::uint64_t> datagrams_in = 0;
};

/// Tells the reporting API which sessions the relay carries over UDP, and that it is alive.
class SessionReports {
 public:
    SessionReports(const ControlContext& context, const TcpCounters& tcp, const TrafficCounters& traffic,
                   Instant now);

    /// Reports what has happened in the relay table since the last call, and the heartbeat when it is due.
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
