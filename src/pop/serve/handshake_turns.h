#pragma once

#include <vector>

#include "base/clock.h"
#include "base/socket_address.h"

namespace quillomar::pop {

/// Decides which controller may perform its handshake with a host, which handles one handshake at a time. An
/// address that had its turn without success must wait while other addresses are waiting.
class HandshakeTurns {
 public:
    /// A controller with a proven address requests a turn.
    void wait(const base::IpAddress& who, Instant now);
    /// The host has answered this controller, or had enough time for it.
    void take(const base::IpAddress& who, Instant now);
    bool gives_way(const base::IpAddress& who, Instant now) const;

 private:
    struct Turn {
        base::IpAddress who;
        Instant when;
    };
    bool had_turn(const base::IpAddress& who, Instant now) const;

    std::vector<Turn> turns_;  // newest last
    Instant newcomer_;         // last request of an address that hadn't had a turn
};

}  // namespace quillomar::pop
