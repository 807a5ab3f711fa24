#pragma once

#include <vector>

#include "base/clock.h"
#include "base/socket_address.h"

namespace quillomar::pop {

/// Whose turn it is to shake hands with a host, which does so with one controller at a time. An address that
/// had its turn and wasn't accepted gives way as long as others wait for theirs.
class HandshakeTurns {
 public:
    /// A controller knocks that has proved its address.
    void wait(const base::IpAddress& who, Instant now);
    /// The host answers this one, or had the time to.
    void take(const base::IpAddress& who, Instant now);
    bool gives_way(const base::IpAddress& who, Instant now) const;

 private:
    struct Turn {
        base::IpAddress who;
        Instant when;
    };
    bool had_turn(const base::IpAddress& who, Instant now) const;

    std::vector<Turn> turns_;  // the latest last
    Instant newcomer_;         // when somebody knocked who hadn't had a turn
};

}  // namespace quillomar::pop
