#pragma once

#include "base/udp_socket.h"
#include "pop/client_grants.h"
#include "pop/server/control_inbox.h"
#include "pop/server/control_shares.h"
#include "pop/server/relay_table.h"
#include "pop/server/session_reports.h"
#include "pop/server/shutdown.h"

/// The path of a datagram through the relay
///
///                        the UDP socket
///                              |
///                         ReceiveLoop             the main thread: sorts by the first bytes
///                              |
///                  +-----------+-----------+
///                  |                       |
///          frames of sessions       everything else
///                  |                       |
///             RelayTable              ControlInbox     bounded; registered hosts come first
///                  |                       |
///         the peer's address          ControlLoop      a separate thread: checks and signs
///
/// For a frame of a session, the relay looks up the connection id in the header once, and sends the datagram
/// unchanged in the same batch in which it arrived. Nothing is copied, allocated or parsed for it.
///
/// All other datagrams are copied to the control loop, which owns the data about hosts:
///
/// - Registrations: The address of a host is added to the RelayTable, and its rules to the HostBindings,
///   where the TCP relay looks them up. Hosts of version 4 and 5 must first be admitted by their account's
///   trust reader (Admission).
/// - Keepalives: The host confirms the address that the relay has reported to it.
/// - Rendezvous: A controller requests a host by its id. The answer contains the addresses of the host and of
///   this relay, and the host receives an instruction to open its NAT. For hosts in other regions, the
///   request is forwarded to their relay (Federation).
/// - NAT probes, and the messages of other relays.
/// - AddressProofs: Controllers that have proved their address take precedence over forged requests.
///
/// The first frame of a controller over UDP is its ClientHello. RelayTable explains how the controller is
/// assigned to the host. Controllers over TCP don't use this loop.
///
/// Both loops share the RelayTable, which is locked once per batch. So a flood of forged registrations, each
/// of which requires a signature check, doesn't slow down sessions.
namespace quillomar::pop {

/// Measures how quickly datagrams arrive, to decide whether the loop should wait for more of them. Each
/// iteration costs the system as much as forwarding a datagram.
class ArrivalRate {
 public:
    static constexpr Duration kGatherTime = 1ms;  ///< too short to be noticeable

    /// Counts the datagrams that have just arrived. Returns true if the loop should wait for more.
    bool should_wait_for_more(std::size_t datagrams, Instant now);

 private:
    Instant window_start_;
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
        std::vector<base::SocketAddress> peers;  ///< relays of other regions
        bool debug = false;
    };
    explicit ReceiveLoop(const Parts& parts);

    /// Blocks until `end` is requested. Returns an error if the socket fails.
    Outcome<std::string> run(const Shutdown& end);

 private:
    /// Large enough that a busy relay receives several datagrams of each session per batch, and can send them
    /// together.
    static constexpr std::size_t kBatch = 1024;

    enum class Destination { Session, HostMessage, Request, Drop };
    struct Item {
        Destination destination = Destination::Drop;
        ByteView datagram;
        RelayedFrame frame;  ///< frame of a session or a host
        base::SocketAddress source;
        bool verified = false;  ///< the controller has proved its address
        SenderClass sender = SenderClass::Unknown;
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
    ArrivalRate arrival_rate_;
};

}  // namespace quillomar::pop
