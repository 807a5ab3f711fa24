#pragma once

#include <variant>

#include "base/udp_socket.h"
#include "pop/federation/entry_attempts.h"
#include "pop/federation/fed_hosts.h"
#include "pop/federation/home_status_ledger.h"
#include "pop/federation/home_status_producer.h"

namespace quillomar::pop {

/// What all tunnels of a relay share.
struct FederationTables {
    FedHosts& hosts;
    TcpRelay& tcp;
    EntryAttempts& entry;
    HomeStatusLedger& ledger;
    HomeStatusProducer* producer;  ///< when this relay may speak for its hosts
    TunnelConnections& connections;

    // For the answers to controllers.
    const base::UdpSocket& socket;
    crypto::Secret32 signing_key;
    base::SocketAddress entry_tcp_addr;
};

/// Gives what comes through one tunnel to whom it is for. As the relay of the controller's region it takes
/// requests to the home relay and joins the controllers that come with a proof; as the home relay it
/// questions them and joins them to the waiting host. On the tunnel's thread.
class FedDemux {
 public:
    FedDemux(const FederationTables& tables, TunnelConnections::Handle tunnel, TunnelStreams& streams,
             SplicedLegs& legs, Instant now);
    ~FedDemux();

    void handle(TunnelCommand command, Instant now);
    void handle(TunnelEvent event, Instant now);
    void check_timers(Instant now);
    /// Sends some of what the peer doesn't know of this relay's hosts; true when there is more.
    bool tell_home_status(Instant now);

 private:
    /// A controller's request that the home relay hasn't answered yet.
    struct Asked {
        EntryAttempt attempt;
    };
    /// The home relay has answered; the rest is in EntryAttempts until the controller comes.
    struct Awaited {
        FedProofTerms terms;
        base::IpAddress source;
    };
    /// The peer opened the stream and hasn't said for what.
    struct Unasked {};
    struct Handshake {
        StreamRef stream;
        std::variant<Asked, Awaited, Unasked, FedAttempt> state;
    };

    void handle(tunnel_command::OpenAttempt& command, Instant now);
    void handle(tunnel_command::JoinController& command, Instant now);
    void handle(tunnel_command::CloseStream& command, Instant now);
    void handle(tunnel_command::TellHomeStatus&, Instant) {}

    void handle(tunnel_event::PeerOpened& event, Instant now);
    void handle(tunnel_event::StreamData& event, Instant now);
    void handle(tunnel_event::StreamClosed& event, Instant now);
    void handle(tunnel_event::MessageReceived& event, Instant now);

    void make_room(const EntryAttempt& attempt, Instant now);
    void home_answered(StreamRef stream, const EntryAttempt& attempt, ByteView answer, Instant now);
    void answer_controller(const EntryAttempt& attempt, const protocol::FedHomeReply& home);
    Outcome<std::string_view> attempt_opened(StreamRef stream, ByteView message, Instant now);
    Outcome<std::string_view> attempt_proved(StreamRef stream, const FedAttempt& attempt, ByteView proof,
                                             Instant now);
    Outcome<std::string_view> join_host(StreamRef stream, const FedAdmission& admission, Instant now);

    const FederationTables& tables_;
    const TunnelConnections::Handle tunnel_;
    TunnelStreams& streams_;
    SplicedLegs& legs_;
    std::map<std::uint64_t, Handshake> handshakes_;  // by generation; those that are joined have left
    HomeStatusProducer::Reader told_;
};

}  // namespace quillomar::pop
