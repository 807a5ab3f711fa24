#pragma once

#include <deque>
#include <map>

#include "base/bytes.h"
#include "base/guarded.h"
#include "base/socket_address.h"

namespace quillomar::pop {

/// A datagram that doesn't belong to a session, such as a registration, a keepalive or a request.
struct ControlDatagram {
    Bytes bytes;
    base::SocketAddress source;
};

/// The type of sender, according to its address. The order is that of their priority.
enum class SenderClass {
    Host,       ///< a registered host
    Relay,      ///< relay of another region
    Verified,   ///< has proved that it receives data at this address
    Verifying,  ///< is proving it now
    Unknown
};

/// Queue from the receive loop to the control loop. Never blocks the receive loop. If the control loop is too
/// slow, datagrams are dropped, those of unknown senders first.
class ControlInbox {
 public:
    /// Returns false if the queue is full.
    bool put(ByteView datagram, const base::SocketAddress& source, SenderClass sender);
    /// Wakes a thread that is blocked in take().
    void wake();

    /// Blocks until there are datagrams, until the deadline, or until wake() is called. Returns all datagrams
    /// of registered hosts first, then some of the others, and a few of unknown senders.
    std::deque<ControlDatagram> take(Instant deadline);

 private:
    struct Queues {
        std::map<SenderClass, std::deque<ControlDatagram>> of;
        bool woken = false;
    };
    base::Guarded<Queues> queues_;
};

}  // namespace quillomar::pop
