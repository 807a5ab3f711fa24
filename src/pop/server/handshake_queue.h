#pragma once

#include <vector>

#include "base/clock.h"
#include "base/socket_address.h"

namespace quillomar::pop {

/// Decides which controller may perform its handshake with a host, which handles one handshake at a time. An
/// address that had its turn without success must wait while other addresses are waiting.
class HandshakeQueue {
 public:
    /// Call this when a controller with a proven address starts a handshake.
    void request_turn(const base::IpAddress& address, Instant now);
    /// Call this when the host has answered this controller, or had enough time for it.
    void end_turn(const base::IpAddress& address, Instant now);
    /// Call this when the host has accepted this controller. Returns true if the queue is no longer needed.
    bool end_with_success(const base::IpAddress& address);
    bool must_wait(const base::IpAddress& address, Instant now) const;

 private:
    struct Turn {
        base::IpAddress address;
        Instant time;
    };
    bool had_recent_turn(const base::IpAddress& address, Instant now) const;

    std::vector<Turn> turns_;  // newest last
    Instant last_newcomer_;    // last request of an address that hadn't had a turn
};

}  // namespace quillomar::pop
