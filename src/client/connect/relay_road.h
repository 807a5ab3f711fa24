#pragma once

#include "base/thread.h"
#include "client/connect/roads.h"

namespace quillomar::client {

/// The way over a relay's TCP port, which is opened while the host doesn't answer directly. By the time that
/// it is open, the host has had 300 ms and two round trips to do so.
class RelayMeanwhile {
 public:
    /// Until `direct` has ended.
    RelayMeanwhile(Approach& direct, const base::SocketAddress& tcp_relay, const std::string& region);
    ~RelayMeanwhile();
    /// What it has come to; nothing when the host has answered directly, and the way was given up.
    std::optional<RoadResult> take();

 private:
    Approach& direct_;
    Approach approach_;
    std::optional<RoadResult> result_;
    std::stop_source direct_ended_;  ///< then there is nothing to wait for before it begins
    base::Thread thread_;            // last: it ends before the rest goes
};

/// Reaches the host through the relay: over its TCP port, and if that fails over UDP. `meanwhile`: what has
/// been done for it already.
RoadResult connect_relay_preferring_tcp(Approach& approach, const base::SocketAddress& relay,
                                        const base::SocketAddress& tcp_relay, const std::string& region,
                                        RelayMeanwhile* meanwhile = nullptr);

/// Reaches the host at this address, or the relay in its place.
RoadResult connect_over_udp(Approach& approach, const base::SocketAddress& address, ConnectionPath path,
                            std::optional<Duration> first_answer = {});

}  // namespace quillomar::client
