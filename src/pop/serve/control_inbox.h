#pragma once

#include <deque>

#include "base/bytes.h"
#include "base/guarded.h"
#include "base/socket_address.h"

namespace quillomar::pop {

/// A datagram that belongs to no session: a registration, a keepalive, a question.
struct ControlDatagram {
    Bytes bytes;
    base::SocketAddress source;
};

/// The way from the receive loop to the control loop. It never holds the receive loop up: when the control
/// loop can't follow, datagrams are lost, those of strangers first.
class ControlInbox {
 public:
    /// False when there was no room.
    bool put(ByteView datagram, const base::SocketAddress& source, bool from_registered_host);
    /// Ends a take() of another thread.
    void wake();

    /// Waits for datagrams until the deadline or wake(). All of registered hosts come first, then a few of
    /// strangers.
    std::deque<ControlDatagram> take(Instant deadline);

 private:
    struct Queues {
        std::deque<ControlDatagram> hosts;
        std::deque<ControlDatagram> strangers;
        bool woken = false;
    };
    base::Guarded<Queues> queues_;
};

}  // namespace quillomar::pop
