#pragma once

#include "base/thread.h"
#include "client/connect/connection_attempt.h"

namespace quillomar::client {

/// Connects through a relay's TCP port in the background, in case the host doesn't answer directly. Starts
/// after 300 ms, or as soon as the direct connection has failed.
class BackgroundRelayConnection {
 public:
    /// Keeps a reference to `direct`.
    BackgroundRelayConnection(ConnectionAttempt& direct, const base::SocketAddress& tcp_relay,
                              const std::string& region);
    ~BackgroundRelayConnection();
    /// Call this after the direct connection has failed. Blocks until the connection through the relay has
    /// succeeded or failed. Returns std::nullopt if it was cancelled because the host had answered directly.
    std::optional<PathResult> take();

 private:
    ConnectionAttempt& direct_;
    ConnectionAttempt attempt_;
    std::optional<PathResult> result_;
    std::stop_source direct_ended_;
    base::Thread thread_;  // last, so that it ends before the other members are destroyed
};

/// Connects to the host through the relay, over TCP or, if that fails, over UDP. If `background_connection`
/// is set, uses the connection that it has started.
PathResult connect_relay_preferring_tcp(ConnectionAttempt& attempt, const base::SocketAddress& relay,
                                        const base::SocketAddress& tcp_relay, const std::string& region,
                                        BackgroundRelayConnection* background_connection = nullptr);

/// Connects over UDP to the host at `address`, or to a relay that forwards to it.
PathResult connect_over_udp(ConnectionAttempt& attempt, const base::SocketAddress& address,
                            ConnectionPath path, std::optional<Duration> first_answer = {});

}  // namespace quillomar::client
