#pragma once

#include "base/thread.h"
#include "client/connect/connection_attempt.h"

namespace quillomar::client {

/// Connects through a relay's TCP port in the background, in case the host doesn't answer directly. Starts
/// after 300 ms, or as soon as the direct connection has failed.
class BackgroundRelayConnection {
 public:
    /// Keeps a reference to `over_udp`, the attempt that is made at the same time.
    BackgroundRelayConnection(ConnectionAttempt& over_udp, const base::SocketAddress& tcp_relay,
                              const std::string& region);
    ~BackgroundRelayConnection();
    /// Call this after the direct connection has failed, or if there is none. Blocks until the connection has
    /// been in progress for two seconds. Returns true if it still is then, and the host hasn't answered.
    bool is_silent();
    /// Blocks until the connection has succeeded or failed. Returns std::nullopt if it was cancelled because
    /// the host had answered over UDP.
    std::optional<PathResult> take();

 private:
    ConnectionAttempt& over_udp_;
    ConnectionAttempt attempt_;
    const Instant start_;  ///< time at which the connection starts, unless the direct one has failed before
    std::optional<PathResult> result_;
    std::stop_source direct_ended_;
    base::Thread thread_;  // last, so that it ends before the other members are destroyed
};

/// Connects to the host through the relay, over TCP or, if that fails or there is no answer for two
/// seconds, over UDP. Uses the connection that `background_connection` has started.
PathResult connect_relay_preferring_tcp(ConnectionAttempt& attempt, const base::SocketAddress& relay,
                                        const base::SocketAddress& tcp_relay, const std::string& region,
                                        BackgroundRelayConnection& background_connection);

/// Connects over UDP to the host at `address`, or to a relay that forwards to it.
PathResult connect_over_udp(ConnectionAttempt& attempt, const base::SocketAddress& address,
                            ConnectionPath path, std::optional<Duration> first_answer = {});

}  // namespace quillomar::client
