#pragma once

#include <array>

#include "base/udp_socket.h"
#include "pop/client_grants.h"
#include "pop/serve/control_inbox.h"
#include "pop/serve/control_shares.h"
#include "pop/serve/relay_table.h"
#include "pop/serve/session_reports.h"
#include "pop/serve/shutdown.h"

/// How a datagram travels through the relay
///
///                        the UDP socket
///                              |
///                         ReceiveLoop             the main thread: sorts by the first bytes
///                              |
///                  +-----------+-----------+
///                  |                       |
///          frames of sessions          all else
///                  |                       |
///             RelayTable              ControlInbox     bounded; registered hosts come first
///                  |                       |
///         the peer's address          ControlLoop      a thread of its own: checks and signs
///
/// A frame of a session is looked up once, by the connection id in its header, and leaves in the same batch
/// in which it came, unchanged. Nothing is copied, allocated or parsed for it.
///
/// Everything else is copied to the control loop, which owns what the relay knows of its hosts:
///
///   - Registrations: a host enters the RelayTable with the address that it registered from, and the
///     HostBindings, where the TCP relay looks it up. A host of version 4 or 5 enters when its account's
///     trust reader has admitted it (Admission).
///   - Keepalives: the host has received at that address what the relay told it.
///   - Rendezvous: a controller asks for a host by its id. The answer tells where the host is and where this
///     relay is; the host is told to open its NAT. A host of another region is asked for there (Federation).
///   - NAT probes and the messages of other relays.
///
/// The first frame of a controller that comes over UDP is its ClientHello; RelayTable tells how it gets its
/// place beside the host. Controllers that come over TCP never pass here.
///
/// The two loops share the RelayTable, which is locked once for each batch. So no flood of forged
/// registrations, each of which costs a signature check, takes time from sessions.
namespace quillomar::pop {

class ReceiveLoop {
 public:
    struct Parts {
        const base::UdpSocket& socket;
        base::Guarded<RelayTable>& relay;
        const ClientGrants& grants;
        ControlInbox& control;
        TrafficCounters& traffic;
        std::vector<base::SocketAddress> peers;  ///< the relays of other regions
        bool debug = false;
    };
    explicit ReceiveLoop(const Parts& parts);

    /// Until the end; fails with what is wrong with the socket.
    Outcome<std::string> run(const Shutdown& end);

 private:
    static constexpr std::size_t kBatch = 64;

    enum class Road { Session, HostMessage, Question, Nowhere };
    struct Item {
        Road road = Road::Nowhere;
        ByteView datagram;
        RelayedFrame frame;  ///< of a session or a host
        base::SocketAddress source;
        bool verified = false;  ///< a controller that has proved its address
        Sender sender = Sender::Stranger;
        RelayDecision decision;
    };

    void serve_batch(std::size_t count, Instant now);
    void sort(Item& item, Instant now);
    void decide(RelayTable& relay, Item& item, Instant now) const;
    void dispatch(const Item& item, Instant now);
    void pass_on(const Item& item, Instant now);
    bool is_peer(const base::SocketAddress& source) const;
    void log_drop(const Item& item) const;
    std::string host_text(const Item& item) const;

    Parts parts_;
    base::DatagramBatch received_{kBatch, protocol::Frame::kMaxLen + 1};
    base::OutgoingBatch outgoing_{kBatch};
    std::array<Item, kBatch> items_;
    ControlShares shares_;
};

}  // namespace quillomar::pop
