#pragma once

#include <array>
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

/// Who sent it, as far as the address tells.
enum class Sender {
    Host,      ///< a registered one
    Relay,     ///< of another region
    Guest,     ///< has shown that he receives at this address
    Knocking,  ///< is about to
    Stranger
};

/// The way from the receive loop to the control loop. It never holds the receive loop up: when the control
/// loop can't follow, datagrams are lost, those of strangers first.
class ControlInbox {
 public:
    /// False when there was no room.
    bool put(ByteView datagram, const base::SocketAddress& source, Sender sender);
    /// Ends a take() of another thread.
    void wake();

    /// Waits for datagrams until the deadline or wake(). All of registered hosts come first, then some of
    /// the others, and a few of strangers.
    std::deque<ControlDatagram> take(Instant deadline);

 private:
    struct Queues {
        std::array<std::deque<ControlDatagram>, 5> of;  // each Sender
        bool woken = false;
    };
    base::Guarded<Queues> queues_;
};

}  // namespace quillomar::pop
