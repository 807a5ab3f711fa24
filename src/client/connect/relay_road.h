#pragma once

#include "base/thread.h"
#include "client/connect/roads.h"

namespace quillomar::client {

/// Connects through a relay's TCP port in the background, in case the host doesn't answer directly. Starts
/// after 300 ms, or as soon as the direct connection has failed.
class RelayMeanwhile {
 public:
    /// Keeps a reference to `direct`.
    RelayMeanwhile(Approach& direct, const base::SocketAddress& tcp_relay, const std::string& region);
    ~RelayMeanwhile();
    /// Call this after the direct connection has failed. Blocks until the connection through the relay has
    /// succeeded or failed. Returns std::nullopt if it was cancelled because the host had answered directly.
    std::optional<RoadResult> take();

 private:
    Approach& direct_;
    Approach approach_;
    std::optional<RoadResult> result_;
    std::stop_source direct_ended_;
    base::Thread thread_;  // last, so that it ends before the other members are destroyed
};

/// Connects to the host through the relay, over TCP or, if that fails, over UDP. If `meanwhile` is set, uses
/// the connection that it has started.
RoadResult connect_relay_preferring_tcp(Approach& approach, const base::SocketAddress& relay,
                                        const base::SocketAddress& tcp_relay, const std::string& region,
                                        RelayMeanwhile* meanwhile = nullptr);

/// Connects over UDP to the host at `address`, or to a relay that forwards to it.
RoadResult connect_over_udp(Approach& approach, const base::SocketAddress& address, ConnectionPath path,
                            std::optional<Duration> first_answer = {});

}  // namespace quillomar::client
