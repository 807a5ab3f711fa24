#pragma once

#include <variant>

#include "base/udp_socket.h"
#include "pop/federation/entry_attempts.h"
#include "pop/federation/fed_hosts.h"
#include "pop/federation/home_status_ledger.h"
#include "pop/federation/home_status_producer.h"

namespace quillomar::pop {

/// Objects that all tunnels of a relay share.
struct FederationTables {
    FedHosts& hosts;
    TcpRelay& tcp;
    EntryAttempts& entry;
    HomeStatusLedger& ledger;
    HomeStatusProducer* producer;  ///< nullptr if this relay may not report about its hosts
    TunnelConnections& connections;

    // For answers to controllers
    const base::UdpSocket& socket;
    crypto::Secret32 signing_key;
    base::SocketAddress entry_tcp_addr;
};

/// Processes all messages of one tunnel. As the relay of the controller's region, forwards requests to the
/// home relay and connects the controllers that present a proof. As the home relay, sends them a challenge
/// and connects them to the waiting host. Use only on the tunnel's thread.
class FedDemux {
 public:
    FedDemux(const FederationTables& tables, TunnelConnections::Handle tunnel, TunnelStreams& streams,
             SplicedLegs& legs, Instant now);
    ~FedDemux();

    void handle(TunnelCommand command, Instant now);
    void handle(TunnelEvent event, Instant now);
    void check_timers(Instant now);
    /// Sends some of the peer's missing information about this relay's hosts. Returns true if there is more.
    bool send_home_status(Instant now);

 private:
    /// A controller's request that the home relay hasn't answered yet.
    struct Requested {
        EntryAttempt attempt;
    };
    /// The home relay has accepted. The rest of the state is in EntryAttempts until the controller connects.
    struct Accepted {
        FedProofTerms terms;
        base::IpAddress source;
    };
    /// The peer has opened the stream but not sent a request yet.
    struct Opened {};
    struct Handshake {
        StreamRef stream;
        std::variant<Requested, Accepted, Opened, FedAttempt> state;
    };

    void handle(tunnel_command::OpenAttempt& command, Instant now);
    void handle(tunnel_command::JoinController& command, Instant now);
    void handle(tunnel_command::CloseStream& command, Instant now);
    void handle(tunnel_command::SendHomeStatus&, Instant) {}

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
    // by generation, without those whose connections are joined
    std::map<std::uint64_t, Handshake> handshakes_;
    HomeStatusProducer::Reader home_status_reader_;
};

}  // namespace quillomar::pop
