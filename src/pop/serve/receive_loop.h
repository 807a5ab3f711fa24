#pragma once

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
///   - AddressProofs: whoever has shown its address isn't drowned by forged questions.
///
/// The first frame of a controller that comes over UDP is its ClientHello; RelayTable tells how it gets its
/// place beside the host. Controllers that come over TCP never pass here.
///
/// The two loops share the RelayTable, which is locked once for each batch. So no flood of forged
/// registrations, each of which costs a signature check, takes time from sessions.
namespace quillomar::pop {

/// Tells whether datagrams follow each other so closely that the loop had better let some gather: each of its
/// turns costs the system as much as carrying a datagram.
class Density {
 public:
    static constexpr Duration kGathering = 1ms;  ///< nobody notices it

    /// So many have just come.
    bool pays_to_wait(std::size_t datagrams, Instant now);

 private:
    Instant begun_;
    std::size_t counted_ = 0;
    bool dense_ = false;
};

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
    /// So many that a busy relay finds several datagrams of each session among them, which then leave as one.
    static constexpr std::size_t kBatch = 1024;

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
    void log_handshake(const Item& item) const;
    void log_drop(const Item& item) const;
    RelayTable::Host host_of(const Item& item) const;

    Parts parts_;
    base::DatagramBatch received_{kBatch, protocol::Frame::kMaxLen + 1};
    base::OutgoingBatch outgoing_{kBatch};
    std::vector<Item> items_{kBatch};
    ControlShares shares_;
    Density density_;
};

}  // namespace quillomar::pop
